// Single-threaded layers for which there are dedicated kernels. Records contain the number of the kernel. Each family
// of kernels has its own order of additions.
#include "ops/convolution/records.h"
#include "tests/ops/convolution/layer.h"
#include "tests/support/hand_made_graph.h"
#include "tests/support/text_model.h"

#include <gtest/gtest.h>

#include <functional>

namespace velt::test {
namespace {

// Values lie between -0.77 and 0.7925 and repeat after 101 indices. Index 3 gives 111 % 101 = 10,
// and 10 / 64 - 0.77 = -0.61375.
float test_value(int64_t i) { return static_cast<float>(i * 37 % 101) / 64 - 0.77f; }

std::string make_constant(std::vector<int64_t> sizes) {
  std::string text = "fp32[";
  int64_t count = 1;
  for (const int64_t size : sizes) text += (text.back() == '[' ? "" : ", ") + std::to_string(size), count *= size;
  text += "]{";
  char number[32];
  for (int64_t i = 0; i < count; ++i) {
    // Nine significant digits bring back the same float, which the expected functions rely on when
    // they call test_value directly.
    std::snprintf(number, sizeof number, "%.9g", static_cast<double>(test_value(i)));
    text += std::string(i ? ", " : "") + number;
  }
  return text + "}";
}

// A layer and the function that recomputes its output. Sizes begin with the outermost, and x has a
// batch of 1, so expected can address its channels from the start of the data.
struct dedicated_layer {
  const char* attributes;                            // that differ between the layers
  uint32_t kernel_number;
  std::vector<int64_t> x, w;
  int64_t outputs, positions;                        // output channels; elements per channel
  std::function<float(const float* x, int64_t channel, int64_t position)> expected;
};

TEST(DedicatedKernels, AddInTheirOrder) {
  const auto expected_row = [](const float* x, int64_t o, int64_t at) {      // 520 columns, 2 channels, stride 40
    float total = 0;
    for (int64_t c = 0; c < 2; ++c) {
      // The bias opens the sum of channel 0. Channel 1 is summed from zero and added at the end,
      // which can round differently from one running sum.
      float sum = c ? 0 : test_value(o);
      for (int64_t t = 0; t < 80; ++t) sum += x[c * 520 + at * 40 + t] * test_value((o * 2 + c) * 80 + t);
      total = c ? total + sum : sum;
    }
    return total;
  };
  const auto expected_column = [](const float* x, int64_t, int64_t at) {     // 8 columns, 70 taps, 8 rows of padding
    // The position splits into row at / 8 and column at % 8. For output row 0, taps 0 to 7 fall
    // into the padding and tap 8 reads input row 0; for row 27, tap 61 is the last one inside.
    float sum = test_value(0);
    for (int64_t t = 0; t < 70; ++t)
      if (const int64_t y = at / 8 + t - 8; y >= 0 && y < 81) sum += x[y * 8 + at % 8] * test_value(t);
    return sum;
  };
  const auto expected_taps = [](const float* x, int64_t o, int64_t at) {     // with dilation 4
    const float* const from = x + o * 20 + at;
    // The parentheses fix the order: the bias joins the first product before the other taps. Three
    // taps 4 apart span 9 of 20 columns, hence 12 positions.
    return ((test_value(3 * o) * from[0] + test_value(o)) + test_value(3 * o + 1) * from[4]) +
           test_value(3 * o + 2) * from[8];
  };
  const dedicated_layer layers[] = {
      {"strides: [40], dilations: [1], pad_type: \"valid\", groups: 1",
       13,
       {1, 2, 520},
       {8, 2, 80},
       8,
       12,
       expected_row},
      {"strides: [1, 1], dilations: [1, 1], pad_type: \"custom\", pad: [8, 8, 0, 0], groups: 1",
       52,
       {1, 1, 81, 8},
       {1, 1, 70, 1},
       1,
       28 * 8,
       expected_column},
      {"strides: [1], dilations: [4], pad_type: \"valid\", groups: 6",
       16,
       {1, 6, 20},
       {6, 1, 3},
       6,
       12,
       expected_taps}};
  model_settings settings;
  settings.single_thread = true;
  for (const dedicated_layer& l : layers)
    for (const bool is_dynamic : {false, true}) {
      // In the dynamic variant, sizes at even indices are unknown, so {1, 2, 520} is written as ?,
      // 2, ?. The tensor itself has the real sizes in both variants.
      std::string sizes;
      for (size_t k = 0; k < l.x.size(); ++k)
        sizes += (k ? ", " : "") + (is_dynamic && k % 2 == 0 ? "?" : std::to_string(l.x[k]));
      fp32_tensor x{l.x, {}};
      const int64_t count = std::accumulate(l.x.begin(), l.x.end(), int64_t{1}, std::multiplies<>());
      for (int64_t i = 0; i < count; ++i) x.values.push_back(test_value(i * 5 + 3));
      text_model model("function main(x: fp32[" + sizes + "]) opset tza18 { const w = " + make_constant(l.w) +
                           " const b = " + make_constant({l.outputs}) + " y = conv(x: x, weight: w, bias: b, " +
                           l.attributes + ") return y }",
                       settings);
      ASSERT_TRUE(model.ready()) << model.error;
      const fp32_tensor y = model.run({{"x", x}}).at("y");
      ASSERT_EQ(y.values.size(), static_cast<size_t>(l.outputs * l.positions));
      for (int64_t o = 0; o < l.outputs; ++o)
        for (int64_t i = 0; i < l.positions; ++i)
          ASSERT_EQ(y.values[static_cast<size_t>(o * l.positions + i)], l.expected(x.values.data(), o, i))
              << l.kernel_number << ": " << o << " " << i;
      GraphView graph;
      init_graph_view(graph, model.graph().data, model.graph().size);
      const IR::SerializedOperationV3& op = graph.operations[0];
      // The record is read for fixed sizes only. For unknown sizes, the values compared above are
      // the whole check.
      EXPECT_EQ(is_dynamic ? l.kernel_number : op_params<conv_version_2_params>(graph, op).kernel_number,
                l.kernel_number);
    }
}

// Stored graphs that request the kernel for 3 x 3 windows. They are only valid if their weights have this size.
TEST(DedicatedKernels, RefuseOtherWindows) {
  for (const uint64_t window : {3, 2}) {
    // A window of 3 leaves 8 - 3 + 1 = 6 positions per side, a window of 2 leaves 7. Both layers
    // are consistent in themselves, so the window alone decides the status.
    const uint64_t out = 9 - window;
    conv_layer_parameters layer{};
    layer.i_desc = make_descriptor(VELTDataLayoutImageCHW, {8, 8, 4});
    layer.o_desc = make_descriptor(VELTDataLayoutImageCHW, {out, out, 4});
    layer.w_desc = make_descriptor(VELTDataLayoutConvolutionWeightsOIHW, {window, window, 4, 4});
    layer.x_stride = layer.y_stride = layer.x_dilation = layer.y_dilation = layer.groups = 1;
    HandMadeGraph graph;
    const auto width = static_cast<int64_t>(window);
    // Tensor sizes begin with the outermost, while those of the descriptors above begin with the
    // width.
    auto* y = graph.output("y", VELTDataTypeFloat32, {1, 4, 9 - width, 9 - width});
    auto* x = graph.input("x", VELTDataTypeFloat32, {1, 4, 8, 8});
    auto* w = graph.input("w", VELTDataTypeFloat32, {4, 4, width, width});
    compact_convolution_params params{};
    params.layer = pack_conv_layer_parameters(layer);
    graph.call(KERNEL_CONV_WINOGRAD, params, {y}, {x, w});
    GraphView view;
    // No kernel runs here; reading the stored graph is enough to set the status.
    init_graph_view(view, graph.image().data, graph.image().size);
    EXPECT_EQ(view.status, window == 3 ? ViewStatus::valid : ViewStatus::invalid) << window;
  }
}

}  // namespace
}  // namespace velt::test
