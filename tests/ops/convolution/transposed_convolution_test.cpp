#include "kernels/conversion/conversion.h"
#include "tests/ops/convolution/layer.h"
#include "tests/support/messages.h"

#include <gmock/gmock.h>

namespace velt::test {
namespace {

constexpr VELTDataType types[] = {VELTDataTypeFloat32, VELTDataTypeFloat16, VELTDataTypeBFloat16,
                                  VELTDataTypeInt8,    VELTDataTypeInt16,   VELTDataTypeInt32,
                                  VELTDataTypeUInt8,   VELTDataTypeUInt16,  VELTDataTypeUInt32};

// Small whole numbers, and the same as elements of a type.
struct tensor {
  std::vector<float> values;
  std::vector<uint32_t> elements;

  tensor(size_t n, unsigned seed, VELTNDArrayDescriptor& d, VELTDataType type) : values(n), elements(n) {
    std::mt19937 random(seed);
    for (float& x : values) x = static_cast<float>(random() % 4);
    convert_elements(n, VELTDataTypeFloat32, values.data(), type, elements.data());
    d.data = elements.data(), d.data_type = type;
    if (!(type & 0x60000)) return;                           // integers stand for scaled numbers
    d.data_scale = 0.5f, d.data_bias = 1;
    for (float& x : values) x = x * 0.5f + 1;
  }
};

// Every element adds its multiples of the kernel to the results under it. Sums are exact, whatever their order.
TEST(TransposedConvolution, SpreadsElementsOfEveryType) {
  struct shape { size_t window, step, dilation, pad, rest, in, out; };     // rest: results that no element reaches
  constexpr size_t side = 4, images = 2;
  for (const shape& s :
       {shape{3, 1, 1, 1, 0, 2, 3}, {3, 2, 1, 0, 1, 3, 9}, {2, 2, 2, 1, 5, 2, 3}, {1, 3, 1, 0, 2, 9, 2}})
    for (size_t i = 0; i < std::size(types); ++i)
      for (const VELTDataType to :
           {VELTDataTypeFloat32, VELTDataTypeFloat16, VELTDataTypeBFloat16, VELTDataTypeInt32}) {
        const size_t size = (side - 1) * s.step + (s.window - 1) * s.dilation + 1 - 2 * s.pad + s.rest,
                     taps = s.window * s.window, all = images * s.out * size * size;
        conv_layer_parameters p{};
        p.i_desc = shaped(VELTDataLayoutImageCHW, {side, side, s.in});
        p.o_desc = shaped(VELTDataLayoutImageCHW, {size, size, s.out});
        const bool is_turned = i % 2;                        // the kernels have their last weight first
        p.w_desc = shaped(is_turned ? VELTDataLayoutConvolutionWeightsOIHrWr : VELTDataLayoutConvolutionWeightsOIHW,
                          {s.window, s.window, s.in, s.out});
        p.bias = shaped(VELTDataLayoutVector, {s.out});
        p.o_desc.data_type = to;
        p.x_stride = p.y_stride = s.step, p.x_dilation = p.y_dilation = s.dilation, p.x_padding = p.y_padding = s.pad;
        const tensor x(images * side * side * s.in, 1, p.i_desc, types[i]),
            w(taps * s.in * s.out, 2, p.w_desc, types[(i + 4) % 9]), b(s.out, 3, p.bias, types[(i + 2) % 9]);

        std::vector<float> sums(all);
        for (size_t k = 0; k < all; ++k) sums[k] = b.values[k / size / size % s.out];
        for (size_t k = 0; k < x.values.size() * s.out * taps; ++k) {
          const size_t at = k / taps / s.out, o = k / taps % s.out, image = at / side / side / s.in,
                       c = at / side / side % s.in, ky = k % taps / s.window, kx = k % s.window,
                       oy = at / side % side * s.step + ky * s.dilation - s.pad,
                       ox = at % side * s.step + kx * s.dilation - s.pad;
          if (oy < size && ox < size)
            sums[((image * s.out + o) * size + oy) * size + ox] +=
                x.values[at] * w.values[(o * s.in + c) * taps + (is_turned ? taps - 1 - k % taps : k % taps)];
        }
        std::vector<uint32_t> expected(all), y(all);
        convert_values(all, VELTDataTypeFloat32, sums.data(), {}, to, expected.data(), {});
        const Filter filter(VELTFilterCreateLayerTransposedConvolution(&p, nullptr));
        ASSERT_TRUE(filter);
        ASSERT_EQ(VELTFilterApplyBatch(filter.get(), images, x.elements.data(), side * side * s.in, y.data(),
                                       size * size * s.out),
                  0);
        ASSERT_EQ(y, expected) << "step " << s.step << ", type " << i << " to " << std::hex << to;
      }
}

// Rows with wide steps: from the bias on, channel by channel, element by element.
TEST(TransposedConvolution, AddsWideKernelsInOrder) {
  constexpr size_t in = 7, inputs = 3, outputs = 5, window = 19, step = 8, out = 61, pad = 4;
  for (const VELTDataLayout order : {VELTDataLayoutConvolutionWeightsOIHW, VELTDataLayoutConvolutionWeightsOIHrWr}) {
    Layer layer({in, 1, inputs}, {window, 1, inputs, outputs}, {out, 1, outputs},
                VELTFilterCreateLayerTransposedConvolution, [&](conv_layer_parameters& p) {
                  p.x_stride = step, p.x_padding = pad, p.w_desc.layout = order;
                  p.activation.function = VELTActivationFunctionReLU;
                });
    ASSERT_TRUE(layer.filter);
    const std::vector<float> y = layer.run();
    for (size_t i = 0; i < y.size(); ++i) {
      const size_t at = i % out + pad, o = i / out % outputs;
      float sum = layer.b[o];
      for (size_t c = 0; c < inputs; ++c)
        for (size_t j = 0; j < in; ++j)
          if (const size_t k = at - j * step; k < window)
            sum += layer.x[(i / out / outputs * inputs + c) * in + j] *
                   layer.w[(o * inputs + c) * window +
                           (order == VELTDataLayoutConvolutionWeightsOIHW ? k : window - 1 - k)];
      ASSERT_EQ(y[i], std::max(sum, 0.0f)) << i;
    }
  }
}

// A layer's own weights outlive the caller's, however these lie.
TEST(TransposedConvolution, KeepsWeightsOfAnyOrder) {
  for (const VELTDataLayout order : std::initializer_list<VELTDataLayout>{
           VELTDataLayoutConvolutionWeightsOIHW, VELTDataLayoutConvolutionWeightsOIHrWr,
           VELTDataLayoutConvolutionWeightsIOHrWr, VELTDataLayoutConvolutionWeightsIOHW})
    for (const size_t outputs : {3, 40}) {
      const bool is_by_input = order >= VELTDataLayoutConvolutionWeightsIOHrWr;
      Layer layer({4, 4, 2}, {3, 3, is_by_input ? outputs : 2, is_by_input ? 2 : outputs}, {9, 9, outputs},
                  VELTFilterCreateLayerTransposedConvolution, [&](conv_layer_parameters& p) {
                    p.x_stride = p.y_stride = 2, p.w_desc.layout = order;
                    if (outputs == 3) p.bias = {};
                  });
      ASSERT_TRUE(layer.filter);
      const std::vector<float> expected = layer.run();
      layer.filter.reset(VELTFilterCreateLayerTransposedConvolution(&layer.p, nullptr));
      ASSERT_TRUE(layer.filter);
      std::ranges::fill(layer.w, 0.0f), std::ranges::fill(layer.b, 0.0f);
      EXPECT_EQ(layer.run(), expected) << std::hex << order;
    }
}

TEST(TransposedConvolution, RefusesLayersThatShareLittleMemory) {
  Layer layer({3, 3, 2}, {3, 3, 2, 2}, {5, 5, 2}, VELTFilterCreateLayerTransposedConvolution,
              [](conv_layer_parameters&) {});
  filter_parameters parameters{};
  parameters.flags = 1u << 18;
  LogCapture log;
  EXPECT_FALSE(VELTFilterCreateLayerTransposedConvolution(&layer.p, &parameters));
  EXPECT_THAT(log.take(), testing::HasSubstr("low-mem isn't supported"));
}

}  // namespace
}  // namespace velt::test
