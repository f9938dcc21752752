// Classic pooling layers: indices of maxima, layouts with gaps, and gradients.
#include "foundation/element.h"
#include "foundation/memory.h"
#include "ops/pooling/functions.h"
#include "tests/support/messages.h"
#include "tests/support/page_end.h"

#include <gmock/gmock.h>
#include <velt/velt.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <memory>
#include <random>
#include <vector>

namespace velt::test {
namespace {

// Tests pooling through the public functions: a filter is created from a layer, applied forward or
// backward, and destroyed. Expected values are worked out by hand or derived from other calls,
// such as slopes from two forward passes with slightly changed inputs. Sizes and strides are in
// the order x, y, channels, and strides left at zero mean a dense image. Backward passes take
// gradients as descriptors with a data pointer, which with_data adds to a copy of the layer's
// descriptor. Many gradient buffers start with 7, so that elements that were not written stand
// out.
VELTNDArrayDescriptor describe_image(size_t width, size_t height, size_t channels,
                                     VELTDataType type = VELTDataTypeFloat32) {
  VELTNDArrayDescriptor d{};
  d.layout = VELTDataLayoutImageCHW, d.data_type = type;
  d.size[0] = width, d.size[1] = height, d.size[2] = channels;
  return d;
}
// `d` is a copy, so the descriptor of the layer stays without data. The buffer isn't owned and
// must outlive the passes that use it.
VELTNDArrayDescriptor with_data(VELTNDArrayDescriptor d, void* data) { return d.data = data, d; }

// Images and windows are square. Fields that aren't set remain zero, so there is no bias or
// activation. Tests change them before they create the filter.
pooling_layer_parameters make_layer(VELTPoolingFunction function, size_t in, size_t out, size_t channels, size_t window,
                                    size_t step, size_t padding = 0) {
  pooling_layer_parameters l{};
  l.i_desc = describe_image(in, in, channels), l.o_desc = describe_image(out, out, channels);
  l.pooling_function = function;
  l.kernel_width = l.kernel_height = window, l.stride_x = l.stride_y = step, l.padding_x = l.padding_y = padding;
  return l;
}

// Returns the functions whose only input is an image.
std::vector<VELTPoolingFunction> get_image_functions() {
  std::vector<VELTPoolingFunction> functions;
  // A function added to the table with a reduction is thus covered by the gradient tests without
  // further changes.
  for (const pooling_function& row : pooling_functions)
    if (row.reduction) functions.push_back(row.code);
  return functions;
}

TEST(ClassicPooling, PutsMaximaBack) {
  const std::vector<float> x{1, 5, 5, 2, 0, 3, -1, -2, 7, 4, 4, 8, 6, 9, 1, 0};
  // `unpooled` starts at 9, so the zeros expected below prove that unpooling clears what it
  // doesn't fill.
  std::vector<float> maxima(4), unpooled(16, 9);
  std::vector<uint32_t> indices(4);
  const auto max_layer = make_layer(VELTPoolingFunctionMax, 4, 2, 1, 2, 2),
             unmax_layer = make_layer(VELTPoolingFunctionUnMax, 2, 4, 1, 2, 2);
  const VELTFilter max_filter = VELTFilterCreateLayerPooling(&max_layer, nullptr),
                   unmax_filter = VELTFilterCreateLayerPooling(&unmax_layer, nullptr);
  ASSERT_EQ(VELTPoolingFilterApplyBatchEx(max_filter, 1, x.data(), 0, maxima.data(), 0, VELTDataTypeUInt32,
                                          indices.data(), 0),
            0);
  // Indices count elements of the whole image, not of the window. The third window has 7, 4, 6 and
  // 9, and its maximum is in row 3, column 1: 3 * 4 + 1 = 13.
  EXPECT_EQ(maxima, (std::vector<float>{5, 5, 9, 8}));
  EXPECT_EQ(indices, (std::vector<uint32_t>{1, 2, 13, 11}));
  // The maximum 8 belongs to this index and is dropped without an error.
  indices[3] = 1000;                                  // outside of the image
  ASSERT_EQ(VELTPoolingFilterApplyBatchEx(unmax_filter, 1, maxima.data(), 0, unpooled.data(), 0, VELTDataTypeUInt32,
                                          indices.data(), 0),
            0);
  EXPECT_EQ(unpooled, (std::vector<float>{0, 5, 5, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 9, 0, 0}));
  LogCapture log;
  // The plain call can't pass indices, so it fails although the filter itself is valid.
  EXPECT_EQ(VELTFilterApply(unmax_filter, maxima.data(), unpooled.data()), -1);
  EXPECT_EQ(log.take(), "VELT Pooling UnMax: indices array is NULL");
  VELTFilterDestroy(max_filter);
  VELTFilterDestroy(unmax_filter);
}

// Both with and without indices.
TEST(ClassicPooling, MaximaLeaveOutNaNs) {
  const auto l = make_layer(VELTPoolingFunctionMax, 3, 2, 1, 2, 1);
  const VELTFilter filter = VELTFilterCreateLayerPooling(&l, nullptr);
  const float nan = std::nanf("");
  // The first window starts with its number and the other three with NaN, so a NaN must neither
  // replace a maximum nor remain one.
  const std::vector<float> x{1, nan, 3, nan, nan, 2, 4, nan, nan}, maxima{1, 3, 4, 2};
  std::vector<float> y(4), maxima_with_indices(4);
  std::vector<uint32_t> indices(4);
  ASSERT_EQ(VELTFilterApply(filter, x.data(), y.data()), 0);
  ASSERT_EQ(VELTPoolingFilterApplyBatchEx(filter, 1, x.data(), 0, maxima_with_indices.data(), 0, VELTDataTypeUInt32,
                                          indices.data(), 0), 0);
  EXPECT_EQ(y, maxima);
  EXPECT_EQ(maxima_with_indices, maxima);
  EXPECT_EQ(indices, (std::vector<uint32_t>{0, 2, 6, 5}));
  VELTFilterDestroy(filter);
}

// Windows inside the padding have no maximum, so their gradients aren't added to any element.
TEST(ClassicPooling, PaddingAloneHasNoPlace) {
  // One element with padding around it gives 3 x 3 windows of one element. Only the middle one,
  // number 4, is inside the image.
  const auto l = make_layer(VELTPoolingFunctionMax, 1, 3, 1, 1, 1, 1);
  const VELTFilter filter = VELTFilterCreateLayerPooling(&l, nullptr);
  const std::vector<float> x{5};
  std::vector<float> y(9), dy(9, 1), dx(1);
  std::vector<uint32_t> indices(9);
  ASSERT_EQ(VELTPoolingFilterApplyBatchEx(filter, 1, x.data(), 0, y.data(), 0, VELTDataTypeUInt32, indices.data(), 0),
            0);
  EXPECT_EQ(indices[4], 0);
  const auto dx_desc = with_data(l.i_desc, dx.data()), dy_desc = with_data(l.o_desc, dy.data());
  // First with the indices of the forward pass, then without, so that maxima have to be found
  // again in x.
  for (uint32_t* known_indices : {indices.data(), static_cast<uint32_t*>(nullptr)}) {
    ASSERT_EQ(VELTPoolingFilterApplyBackwardBatchEx(filter, 1, x.data(), 0, &dx_desc, 0, y.data(), 0, &dy_desc, 0,
                                                    nullptr, VELTDataTypeUInt32, known_indices, 0),
              0);
    // This would be 9 if windows in the padding counted. It is still 1 after the second pass,
    // because gradients replace the content of dx unless accumulation is requested.
    EXPECT_EQ(dx[0], 1);
  }
  VELTFilterDestroy(filter);
}

// Indices above 2^24 aren't exact in fp32. Those that exceed 32 bits are an error.
TEST(ClassicPooling, FarPlacesAreExact) {
  // The maximum is in row 2, column 1, at 2 * (2^23 + 1) + 1 = 16777219. In this range fp32 only
  // has even numbers, so the index would become 16777220.
  constexpr size_t row_stride = (1 << 23) + 1;
  auto l = make_layer(VELTPoolingFunctionMax, 3, 1, 1, 3, 1);
  l.i_desc.stride[0] = 1, l.i_desc.stride[1] = row_stride, l.i_desc.stride[2] = 3 * row_stride;
  // This form of new leaves the elements unset, whereas a vector would write about 100 MB of
  // zeros.
  const std::unique_ptr<float[]> x(new float[3 * row_stride]);  // only few pages are accessed
  for (size_t i = 0; i < 9; ++i) x[i / 3 * row_stride + i % 3] = i == 7;
  const VELTFilter filter = VELTFilterCreateLayerPooling(&l, nullptr);
  float y = 0;
  uint32_t index = 0;
  ASSERT_EQ(VELTPoolingFilterApplyBatchEx(filter, 1, x.get(), 0, &y, 0, VELTDataTypeUInt32, &index, 0), 0);
  EXPECT_EQ(index, 2 * row_stride + 1);
  VELTFilterDestroy(filter);

  // Row 2 now starts at 2^32, which doesn't fit into a 32-bit index. x is far too small for these
  // strides, so the call must fail before it reads the later rows.
  l.i_desc.stride[1] = size_t{1} << 31, l.i_desc.stride[2] = size_t{3} << 31;
  const VELTFilter larger_filter = VELTFilterCreateLayerPooling(&l, nullptr);
  ASSERT_NE(larger_filter, nullptr);
  EXPECT_EQ(VELTPoolingFilterApplyBatchEx(larger_filter, 1, x.get(), 0, &y, 0, VELTDataTypeUInt32, &index, 0), -1);
  VELTFilterDestroy(larger_filter);
}

// Windows have more than 2^24 elements, but only few inside the image.
TEST(ClassicPooling, LargeWindowsHaveExactPlaces) {
  // With this padding, each of the nine windows covers the whole image. In the first one, the
  // maximum is element 4096 * 8193 + 4097 = 33562625. There fp32 only has multiples of 4, so a
  // place derived from it would be one column off.
  const auto l = make_layer(VELTPoolingFunctionMax, 3, 3, 1, 8193, 1, 4096);
  const VELTFilter filter = VELTFilterCreateLayerPooling(&l, nullptr);
  const std::vector<float> x{1, 5, 2, 0, 3, 0, 4, 0, 0};
  std::vector<float> y(9), dy(9, 1);
  std::vector<uint32_t> indices(9);
  ASSERT_EQ(VELTPoolingFilterApplyBatchEx(filter, 1, x.data(), 0, y.data(), 0, VELTDataTypeUInt32, indices.data(), 0),
            0);
  EXPECT_EQ(indices, std::vector<uint32_t>(9, 1));
  std::vector<float> dx(9);
  const auto dx_desc = with_data(l.i_desc, dx.data()), dy_desc = with_data(l.o_desc, dy.data());
  ASSERT_EQ(
      VELTFilterApplyBackwardBatch(filter, 1, x.data(), 0, &dx_desc, 0, y.data(), 0, &dy_desc, 0, nullptr, nullptr), 0);
  // All nine windows share one maximum, and each adds its gradient of 1 to it.
  EXPECT_EQ(dx, (std::vector<float>{0, 9, 0, 0, 0, 0, 0, 0, 0}));
  VELTFilterDestroy(filter);
}

// The last windows extend past the image, and averages only count the elements inside. They are followed by a bias and
// an activation. Elements between the results must not change.
TEST(ClassicPooling, AveragesWithGapsAndActivation) {
  for (const VELTDataType type : {VELTDataTypeFloat32, VELTDataTypeFloat16, VELTDataTypeBFloat16}) {
    auto l = make_layer(VELTPoolingFunctionAvgI, 5, 3, 1, 2, 2);
    l.i_desc.data_type = l.o_desc.data_type = type;
    // Results are at elements 0, 2 and 4 of each row of 7. The others are gaps.
    l.o_desc.stride[0] = 2, l.o_desc.stride[1] = 7, l.o_desc.stride[2] = 21;
    float bias = -4;
    l.bias.layout = VELTDataLayoutVector, l.bias.size[0] = 1, l.bias.data_type = VELTDataTypeFloat32,
    l.bias.data = &bias;
    l.activation.function = VELTActivationFunctionReLU;
    // Both buffers are sized for fp32. The types of two bytes use only the first half.
    std::vector<unsigned char> x(25 * 4), y(21 * 4, 0);
    const size_t bytes = element_bytes(type);
    const auto store_input = [&](size_t i, float value) {
      // Types of two bytes are in the low half of `bits`, which comes first in memory only on
      // little-endian machines.
      const uint32_t bits = type == VELTDataTypeFloat32 ? std::bit_cast<uint32_t>(value)
                            : bytes == 2 && type == VELTDataTypeFloat16 ? to_half(value).bits : to_bf16(value).bits;
      std::memcpy(&x[i * bytes], &bits, bytes);
    };
    for (size_t i = 0; i < 25; ++i) store_input(i, static_cast<float>(i % 5 + i / 5));
    const VELTFilter filter = VELTFilterCreateLayerPooling(&l, nullptr);
    ASSERT_EQ(VELTFilterApply(filter, x.data(), y.data()), 0);
    // Inputs are row + column. The first window has a mean of 1, and 1 - 4 is raised to 0 by the
    // activation. The third has only 4 and 5 inside the image, which gives 4.5 - 4 = 0.5. The last
    // window has only 8 inside, which gives 4.
    const float expected[3][3] = {{0, 0, 0.5f}, {0, 1, 2.5f}, {0.5f, 2.5f, 4}};
    for (size_t i = 0; i < 21; ++i) {
      uint32_t bits = 0;
      std::memcpy(&bits, &y[i * bytes], bytes);
      const float value = type == VELTDataTypeFloat32   ? std::bit_cast<float>(bits)
                          : type == VELTDataTypeFloat16 ? to_float(half{uint16_t(bits)})
                                                        : to_float(bf16{uint16_t(bits)});
      // Element 6 of a row has an even number too, but is a gap, hence the second condition.
      EXPECT_EQ(value, i % 7 % 2 == 0 && i % 7 < 6 ? expected[i / 7][i % 7 / 2] : 0) << i;
    }
    VELTFilterDestroy(filter);
  }
}

// Padding isn't counted by functions that exclude it, or if windows are larger than 16.
TEST(ClassicPooling, AveragesMayLeavePaddingOut) {
  const struct {
    VELTPoolingFunction function;
    size_t window;
  } cases[] = {{VELTPoolingFunctionAvgE, 3},
               {VELTPoolingFunctionAvgI, 18}};
  for (const auto& [function, window] : cases) {
    const auto l = make_layer(function, 5, 5, 1, window, 1, window / 2);
    const VELTFilter filter = VELTFilterCreateLayerPooling(&l, nullptr);
    const std::vector<float> x(25, 3);
    std::vector<float> y(25);
    ASSERT_EQ(VELTFilterApply(filter, x.data(), y.data()), 0);
    // A constant image is only preserved if padding isn't counted. Otherwise, the corners would be
    // 4 * 3 / 9 with windows of 3.
    EXPECT_EQ(y, x) << function;
    VELTFilterDestroy(filter);
  }
}

// Covers windows
// - that overlap, or have gaps between them;
// - that extend past the image, or are inside the padding;
// - that are larger than 16;
// - whose dilation leaves only the first element inside the image.
TEST(ClassicPooling, GradientsAreSlopesForAnyWindow) {
  // The largest dilation puts the last of 16 elements at 15 * (2^31 - 1), so positions within a
  // window can exceed 32 bits.
  const struct { size_t in, out, window, step, pads[4], dilation; } cases[] = {
      {6, 5, 2, 1, {}, 1},           {6, 2, 2, 4, {}, 1},           {5, 3, 2, 2, {}, 1}, {5, 8, 2, 1, {2, 2, 2, 2}, 1},
      {4, 3, 3, 3, {3, 2, 1, 3}, 1}, {5, 2, 18, 2, {8, 8, 8, 8}, 1}, {7, 3, 3, 1, {}, 2}, {6, 4, 4, 2, {1, 3, 3, 1}, 1},
      {9, 8, 2, 1, {}, 1},           {4, 4, 16, 1, {}, 0x7fffffff},
  };
  std::mt19937 random(5);
  for (const auto& c : cases)
    for (const VELTPoolingFunction function : get_image_functions()) {
      if (c.dilation > 1 && function != VELTPoolingFunctionMax) continue;
      // `c` must remain a reference, since the number of the case is computed from its address.
      SCOPED_TRACE(testing::Message() << "case " << &c - cases << ", function " << function);
      auto l = make_layer(function, c.in, c.out, 1, c.window, c.step);
      // Replaces the padding set by make_layer with four values that can differ from side to side.
      std::copy_n(c.pads, 4, l.pad);
      l.dilation_x = l.dilation_y = c.dilation;
      const VELTFilter filter = VELTFilterCreateLayerPooling(&l, nullptr);
      ASSERT_NE(filter, nullptr);
      PageEnd<float> dy(c.out * c.out);
      std::vector<float> x(c.in * c.in), dx(x.size(), 7), upper_y(dy.size()), lower_y(dy.size());
      // Values are 0.1 apart and at least 0.05 away from zero. A change by 0.01 therefore alters
      // neither their order nor a sign, where the slope would no longer match the gradient.
      for (size_t i = 0; i < x.size(); ++i) x[i] = 0.1f * static_cast<float>(i) - 1.55f;
      std::ranges::shuffle(x, random);
      // The weights differ, so that a gradient taken from the wrong window shows.
      for (size_t i = 0; i < dy.size(); ++i) dy[i] = 1 + 0.1f * static_cast<float>(i);
      const auto dx_desc = with_data(l.i_desc, dx.data()), dy_desc = with_data(l.o_desc, dy.data());
      // Neither y nor indices are passed, so what the gradient needs of them has to be derived
      // from x.
      ASSERT_EQ(
          VELTFilterApplyBackwardBatch(filter, 1, x.data(), 0, &dx_desc, 0, nullptr, 0, &dy_desc, 0, nullptr, nullptr),
          0);
      for (size_t i = 0; i < x.size(); ++i) {
        const float original = x[i];
        x[i] = original + 0.01f, VELTFilterApply(filter, x.data(), upper_y.data());
        x[i] = original - 0.01f, VELTFilterApply(filter, x.data(), lower_y.data());
        x[i] = original;
        double slope = 0;
        // Sums the change of each result, weighted by its dy. Equal results are skipped because a
        // window without elements may give an infinity, and the difference of two infinities is
        // NaN.
        for (size_t k = 0; k < dy.size(); ++k)
          if (upper_y[k] != lower_y[k]) slope += double(dy[k]) * (double(upper_y[k]) - double(lower_y[k])) / 0.02;
        EXPECT_NEAR(dx[i], slope, 0.005 * (1 + std::abs(slope))) << "at " << i;
      }
      VELTFilterDestroy(filter);
    }
}

// Compares gradients with finite differences, for a fused activation, 33 channels and 2 threads.
TEST(ClassicPooling, GradientsAreSlopes) {
  constexpr size_t channels = 33, in = 5, batch = 2;
  std::mt19937 random(3);
  // Different values are at least 0.004 apart, so the changes by 0.002 below can't reverse their
  // order.
  const auto random_value = [&] { return static_cast<float>(random() % 1000) * 0.004f - 2; };
  for (const VELTPoolingFunction function : get_image_functions()) {
    auto l = make_layer(function, in, 3, channels, 3, 2, 1);
    l.activation.function = VELTActivationFunctionTanh;
    filter_parameters two_threads{};
    two_threads.thread_count = 2;
    const VELTFilter filter = VELTFilterCreateLayerPooling(&l, &two_threads);
    const size_t in_size = in * in * channels, out_size = 9 * channels;
    std::vector<float> x(batch * in_size), y(batch * out_size), dy(batch * out_size), dx(batch * in_size, 7),
        bias_gradient(channels);
    for (float& v : x) v = random_value();
    for (float& v : dy) v = random_value();
    // This pass has to come first, as y is an input of the backward pass. The derivative of tanh
    // is 1 - y * y.
    ASSERT_EQ(VELTFilterApplyBatch(filter, batch, x.data(), in_size, y.data(), out_size), 0);
    auto dx_desc = with_data(l.i_desc, dx.data()), dy_desc = with_data(l.o_desc, dy.data());
    // The size is left at zero because the backward pass sets it to the number of channels. The
    // layer has no bias, but the gradient is computed nevertheless.
    VELTNDArrayDescriptor bias_desc{};
    bias_desc.layout = VELTDataLayoutVector, bias_desc.data_type = VELTDataTypeFloat32,
    bias_desc.data = bias_gradient.data();
    ASSERT_EQ(VELTPoolingFilterApplyBackwardBatch(filter, batch, x.data(), in_size, &dx_desc, in_size, y.data(),
                                                  out_size, &dy_desc, out_size, &bias_desc, nullptr, 0),
              0);
    EXPECT_EQ(bias_desc.size[0], channels);
    double expected_bias_gradient = 0;
    for (size_t i = 0; i < 9; ++i)
      for (size_t b = 0; b < batch; ++b) {
        // Channel 32 is the last one, after 32 * 9 = 288 other results. In the second image, its
        // first result is at 297 + 288 = 585.
        const size_t index = b * out_size + 32 * 9 + i;
        expected_bias_gradient += double(dy[index]) * (1 - double(y[index]) * double(y[index]));
      }
    EXPECT_NEAR(bias_gradient[32], expected_bias_gradient, 1e-3);
    // An empty batch accepts null images, but still overwrites the gradient of the bias with
    // zeros.
    EXPECT_EQ(
        VELTFilterApplyBackwardBatch(filter, 0, nullptr, 0, nullptr, 0, nullptr, 0, nullptr, 0, nullptr, &bias_desc),
        0);
    EXPECT_EQ(bias_gradient, std::vector<float>(channels));
    std::vector<float> upper_y(y.size()), lower_y(y.size());
    // Testing every 97th element limits the number of forward passes, but still reaches both
    // images of 825 elements.
    for (size_t i = 0; i < x.size(); i += 97) {
      const float original = x[i];
      x[i] = original + 0.002f, VELTFilterApplyBatch(filter, batch, x.data(), in_size, upper_y.data(), out_size);
      x[i] = original - 0.002f, VELTFilterApplyBatch(filter, batch, x.data(), in_size, lower_y.data(), out_size);
      x[i] = original;
      double slope = 0;
      for (size_t k = 0; k < y.size(); ++k) slope += double(dy[k]) * (double(upper_y[k]) - double(lower_y[k])) / 0.004;
      EXPECT_NEAR(dx[i], slope, 0.02 * (1 + std::abs(slope))) << "function " << function << " at " << i;
    }
    VELTFilterDestroy(filter);
  }
}

// Gradients can have other strides than the images of the layer. Indices are only used for maxima, and don't change the
// result.
TEST(ClassicPooling, GradientsHaveStridesOfTheirOwn) {
  constexpr size_t in = 34, out = 17, channels = 2;
  // Set by a case without indices and compared in the next case, which has them, so the order of
  // the pairs below matters.
  std::vector<float> without_indices;
  for (const VELTPoolingFunction function : {VELTPoolingFunctionMax, VELTPoolingFunctionAvgI, VELTPoolingFunctionL2})
    for (const auto& [window, has_indices] : {std::pair(size_t{2}, false), {2, true}, {3, false}, {3, true}}) {
      // Windows of 2 get no padding and windows of 3 get one element, so both give 17 results per
      // row.
      const auto l = make_layer(function, in, out, channels, window, 2, window - 2);
      const VELTFilter filter = VELTFilterCreateLayerPooling(&l, nullptr);
      std::vector<float> x(in * in * channels), y(out * out * channels);
      std::vector<uint64_t> indices(y.size());
      // The values 1 to 5 repeat, so some windows have two equal maxima. With and without indices,
      // the gradient must go to the same one.
      for (size_t i = 0; i < x.size(); ++i) x[i] = static_cast<float>(i * 7 % 5) + 1;
      ASSERT_EQ(VELTPoolingFilterApplyBatch(filter, 1, x.data(), 0, y.data(), 0, indices.data(), 0), 0);
      const auto compute_gradient = [&](size_t element_stride, size_t row_gap) {
        // Large enough for the widest layout used below. Its rows have 2 * 34 + 3 = 71 elements in
        // dx and 37 in dy, which makes 71 * 34 * 2 = 4828 and 37 * 17 * 2 = 1258.
        std::vector<float> dy(1300), dx(5000, 7), gradient;
        auto dy_desc = with_data(l.o_desc, dy.data()), dx_desc = with_data(l.i_desc, dx.data());
        for (VELTNDArrayDescriptor* d : {&dy_desc, &dx_desc})
          d->stride[0] = element_stride, d->stride[1] = element_stride * d->size[0] + row_gap,
          d->stride[2] = d->stride[1] * d->size[1];
        // Counts rows across channels, which works because the channel stride is exactly the row
        // stride times the height. With strides of 2 and 71, element 35 is at 1 * 2 + 1 * 71 = 73.
        const auto element_offset = [](const VELTNDArrayDescriptor& d, size_t i) {
          return i % d.size[0] * d.stride[0] + i / d.size[0] * d.stride[1];
        };
        for (size_t i = 0; i < y.size(); ++i) dy[element_offset(dy_desc, i)] = static_cast<float>(i + 1);
        EXPECT_EQ(VELTPoolingFilterApplyBackwardBatch(filter, 1, x.data(), 0, &dx_desc, 0, y.data(), 0, &dy_desc, 0,
                                                      nullptr, has_indices ? indices.data() : nullptr, 0),
                  0);
        for (size_t i = 0; i < x.size(); ++i) gradient.push_back(dx[element_offset(dx_desc, i)]);
        // A gradient narrower than the layer's image must be refused. This comes last, because
        // element_offset reads the same descriptor.
        dx_desc.size[0] = in - 1;
        EXPECT_EQ(VELTFilterApplyBackwardBatch(filter, 1, x.data(), 0, &dx_desc, 0, y.data(), 0, &dy_desc, 0, nullptr,
                                               nullptr),
                  -1);
        return gradient;
      };
      if (!has_indices) without_indices = compute_gradient(1, 0);
      EXPECT_EQ(compute_gradient(1, 0), without_indices) << "function " << function;
      EXPECT_EQ(compute_gradient(2, 3), without_indices) << "function " << function;
      VELTFilterDestroy(filter);
    }
}

// An image of one column is processed like a row, with results identical to those of columns in wider images.
TEST(ClassicPooling, ColumnsAreAsInWiderImages) {
  const struct { size_t in, out, window, step, padding; } cases[] = {
      {81, 40, 3, 2, 1}, {20, 5, 4, 4, 0}, {140, 5, 19, 20, 9}};
  for (const auto& c : cases)
    for (const VELTPoolingFunction function : get_image_functions()) {
      std::vector<uint32_t> results[2];
      for (const size_t width : {1, 2}) {
        auto l = make_layer(function, c.in, c.out, 1, c.window, c.step);
        l.i_desc.size[0] = l.o_desc.size[0] = width;
        // Windows are one column wide, so neighbouring columns don't mix, and the first of two
        // must equal a single one.
        l.kernel_width = l.stride_x = 1, l.padding_y = c.padding;
        l.activation.function = VELTActivationFunctionTanh;
        const VELTFilter filter = VELTFilterCreateLayerPooling(&l, nullptr);
        // Gradients are added to dx. Adding to -0 preserves each value and even the sign of a
        // zero, whereas 0 + -0 would give 0.
        std::vector<float> x(c.in * width), y(c.out * width), dy(y.size()), dx(x.size(), -0.0f);
        // `i / width` is the row, so columns of the wider image have the same content.
        for (size_t i = 0; i < x.size(); ++i) x[i] = std::sin(static_cast<float>(i / width));
        for (size_t i = 0; i < dy.size(); ++i) dy[i] = std::cos(static_cast<float>(i / width));
        auto dx_desc = with_data(l.i_desc, dx.data()), dy_desc = with_data(l.o_desc, dy.data());
        dx_desc.flags = VELTNDArrayFlagBackpropAccumulate;
        EXPECT_EQ(VELTFilterApply(filter, x.data(), y.data()), 0);
        EXPECT_EQ(VELTFilterApplyBackwardBatch(filter, 1, x.data(), 0, &dx_desc, 0, y.data(), 0, &dy_desc, 0, nullptr,
                                               nullptr),
                  0);
        // Takes the first column only. Bits are compared because == doesn't distinguish 0 from -0,
        // and finds NaN unequal to itself.
        for (const std::vector<float>& values : {y, dx})
          for (size_t i = 0; i < values.size(); i += width)
            results[width - 1].push_back(std::bit_cast<uint32_t>(values[i]));
        VELTFilterDestroy(filter);
      }
      EXPECT_EQ(results[0], results[1]) << "case " << &c - cases << ", function " << function;
    }
}

// One element is the maximum of 169 windows.
TEST(ClassicPooling, SumsOfBf16KeepGrowing) {
  auto l = make_layer(VELTPoolingFunctionMax, 27, 27, 1, 13, 1, 6);
  l.i_desc.data_type = l.o_desc.data_type = VELTDataTypeBFloat16;
  const VELTFilter filter = VELTFilterCreateLayerPooling(&l, nullptr);
  std::vector<bf16> x(27 * 27, to_bf16(0)), dy(x.size(), to_bf16(0.01f)), dx(x.size());
  // Windows reach 6 elements to each side, so 13 * 13 of them include the centre. From 1 to 2,
  // bf16 values are 1 / 128 apart, so adding 0.01 to a sum kept in bf16 would only add 0.0078 each
  // time.
  x[13 * 27 + 13] = to_bf16(1);
  const auto dx_desc = with_data(l.i_desc, dx.data()), dy_desc = with_data(l.o_desc, dy.data());
  ASSERT_EQ(
      VELTFilterApplyBackwardBatch(filter, 1, x.data(), 0, &dx_desc, 0, nullptr, 0, &dy_desc, 0, nullptr, nullptr), 0);
  EXPECT_EQ(to_float(dx[13 * 27 + 13]), to_float(to_bf16(169 * to_float(dy[0]))));
  VELTFilterDestroy(filter);
}

// With preallocated memory, backpropagation needs scratch memory only if bf16 gradients are summed in fp32.
TEST(ClassicPooling, GradientsWorkWithoutScratch) {
  for (const VELTFlags fp32_sum_flags : {0u, 3u << 20}) {
    const auto l = [] {
      auto parameters = make_layer(VELTPoolingFunctionAvgI, 3, 3, 1, 3, 1, 1);
      parameters.i_desc.data_type = parameters.o_desc.data_type = VELTDataTypeBFloat16;
      return parameters;
    }();
    alignas(64) std::byte record[4096];
    prealloc_arena arenas[2] = {};
    // Arena 0 has real memory, while arena 1 at first only measures how much would be taken from
    // it.
    arenas[0].base = record, arenas[0].capacity = sizeof(record), arenas[1].measure_only = true;
    stored_filter_parameters parameters{};
    parameters.flags = VELTFlagsPreallocatedMemory | fp32_sum_flags, parameters.thread_count = 1;
    parameters.memory_count = 2, parameters.memory = arenas;
    const VELTFilter filter = VELTFilterCreateLayerPooling(&l, &parameters);
    ASSERT_NE(filter, nullptr);
    std::vector<bf16> x(9), dy(9, to_bf16(1)), dx(9, to_bf16(7));
    const auto dx_desc = with_data(l.i_desc, dx.data()), dy_desc = with_data(l.o_desc, dy.data());
    const auto apply = [&] {
      return VELTFilterApplyBackwardBatch(filter, 1, x.data(), 0, &dx_desc, 0, nullptr, 0, &dy_desc, 0, nullptr,
                                          nullptr);
    };
    ASSERT_EQ(apply(), 0);
    EXPECT_EQ(arenas[1].used, fp32_sum_flags ? 16384 : 0);
    if (!fp32_sum_flags) {
      // Nine windows pass on 1 / 9 each. bf16 rounds this, so the sum is only close to 1.
      EXPECT_NEAR(to_float(dx[4]), 1, 0.02);
      continue;
    }
    // While the arena only measures, the pass reports success but leaves dx as it was.
    EXPECT_EQ(to_float(dx[4]), 7);
    std::vector<std::byte> scratch(16384);
    // The arena now gets exactly the measured size. `used` still holds the measurement and must be
    // reset, or no space would be left.
    arenas[1].measure_only = false, arenas[1].used = 0;
    arenas[1].base = scratch.data(), arenas[1].capacity = scratch.size();
    ASSERT_EQ(apply(), 0);
    EXPECT_EQ(to_float(dx[4]), 1);
  }
}

TEST(ClassicPooling, ReadsABiasWithGaps) {
  auto l = make_layer(VELTPoolingFunctionMax, 1, 1, 2, 1, 1);
  // x is zero, so the results are the bias values themselves, and a 100 would come from a gap.
  std::vector<float> bias{1, 100, 2, 100}, x{0, 0}, y(2);
  l.bias.layout = VELTDataLayoutVector, l.bias.data_type = VELTDataTypeFloat32, l.bias.size[0] = 2,
  l.bias.stride[0] = 2, l.bias.data = bias.data();
  const VELTFilter filter = VELTFilterCreateLayerPooling(&l, nullptr);
  ASSERT_EQ(VELTFilterApply(filter, x.data(), y.data()), 0);
  EXPECT_EQ(y, (std::vector<float>{1, 2}));
  VELTFilterDestroy(filter);
}

TEST(ClassicPooling, TakesImagesOfTheFirstGeneration) {
  // Rows of the input start 3 elements apart and channels 7 apart, which makes the 99s in x gaps.
  const image_stack_descriptor in{2, 2, 2, 3, 7, VELTDataTypeFloat32, 1, 0}, out{2, 1, 2, 2, 2, in.data_type, 1, 0};
  const float x[] = {1, 2, 99, 3, -4, 99, 99, 5, 6, 99, 7, 8}, bias[] = {10, 20};
  legacy_pooling_parameters parameters{1, 2, 0, 0, 1, 2, 2, 2, VELTPoolingFunctionMax, {}, {}};
  parameters.bias = {bias, VELTDataTypeFloat32, 1, 0, nullptr};
  const VELTFilter filter = VELTFilterCreatePoolingLayer(&in, &out, &parameters, nullptr);
  std::vector<float> y(4);
  ASSERT_EQ(VELTFilterApply(filter, x, y.data()), 0);
  // Windows are one column wide and two rows high. The first result is max(1, 3) + 10 = 13, the
  // last is max(6, 8) + 20 = 28.
  EXPECT_EQ(y, (std::vector<float>{13, 12, 27, 28}));
  VELTFilterDestroy(filter);
}

TEST(ClassicPooling, RefusesWhatDoesNotFit) {
  LogCapture log;
  // Starts from a layer that fits, so an error can only stem from what `modify` changes.
  const auto expect_error = [&](const char* message, auto&& modify) {
    auto l = make_layer(VELTPoolingFunctionMax, 4, 2, 3, 2, 2);
    modify(l);
    EXPECT_EQ(VELTFilterCreateLayerPooling(&l, nullptr), nullptr);
    EXPECT_THAT(log.take(), testing::HasSubstr(message));
  };
  float bias[3] = {};
  expect_error("channel counts", [](auto& l) { l.o_desc.size[2] = 2; });
  expect_error("invalid kernel dimensions", [](auto& l) { l.kernel_width = 0; });
  // Windows may extend past the image, but a third one would start at column 4 and be entirely
  // outside.
  expect_error("output(3 x 2) is larger than input(4 x 4) with padding(0 x 0).\n stride (2 x 2)\n",
               [](auto& l) { l.o_desc.size[0] = 3; });
  expect_error("unsupported activation function",
               [](auto& l) { l.activation.function = VELTActivationFunctionPReLUPerChannel; });
  // The second window would start at 2^64 - 1, so adding its width overflows.
  expect_error("wraparound", [](auto& l) { l.stride_x = ~uint64_t{0}; });
  // Two values are too few for three channels, which is reported before the data type is. With
  // three values, the absent type is the only error left.
  for (const size_t bias_size : {2, 3})                // without a data type
    expect_error(bias_size == 2 ? "fewer values" : "bias data type", [&](auto& l) {
      l.bias.layout = VELTDataLayoutVector, l.bias.size[0] = bias_size, l.bias.data = bias;
    });
}

}  // namespace
}  // namespace velt::test
