// Which layers the hardware units of devices support, which weight layouts they use, and their scratch sizes.
#include "ops/convolution/devices/matrix_extension.h"
#include "ops/convolution/devices/vxa.h"

#include <gtest/gtest.h>

namespace velt::test {
namespace {

constexpr VELTDataType fp16 = VELTDataTypeFloat16, fp32 = VELTDataTypeFloat32, bf16 = VELTDataTypeBFloat16;
// The two sets differ only in their flags, so a pair of cases with the same layer and target shows
// what the flags change.
constexpr filter_parameters default_parameters{},
    fp16_sum_parameters{.flags = 0x300000, .thread_count = 0, .allocate = nullptr, .release = nullptr};

struct layer_shape {
  size_t in[3];                          // width, height, channels
  size_t window[2], outputs;
  size_t stride = 1, dilation = 1, groups = 1, pad = 0;
};

// Describes a layer without any data, since the functions tested here decide by shapes, types and
// parameters. The number of groups must divide the input channels.
conv_layer_parameters make_layer(const layer_shape& s, VELTDataType type) {
  conv_layer_parameters layer{};
  layer.i_desc.layout = layer.o_desc.layout = VELTDataLayoutImageCHW;
  layer.w_desc.layout = VELTDataLayoutConvolutionWeightsOIHW;
  layer.i_desc.data_type = layer.o_desc.data_type = layer.w_desc.data_type = type;
  const size_t weights[] = {s.window[0], s.window[1], s.in[2] / s.groups, s.outputs};
  // The division rounds down, so a window that doesn't fit completely gives no output. With 40
  // elements, a window of 9, and stride and dilation 2, this is (40 - 16 - 1) / 2 + 1 = 12.
  for (size_t k = 0; k < 2; ++k)
    layer.o_desc.size[k] = (s.in[k] + 2 * s.pad - (s.window[k] - 1) * s.dilation - 1) / s.stride + 1;
  layer.o_desc.size[2] = s.outputs;
  std::copy_n(s.in, 3, layer.i_desc.size);
  std::copy_n(weights, 4, layer.w_desc.size);
  layer.x_stride = layer.y_stride = s.stride;
  layer.x_dilation = layer.y_dilation = s.dilation;
  layer.x_padding = layer.y_padding = s.pad;
  layer.groups = s.groups;
  // Comes after all sizes are filled in, as the strides of a dense array follow from them.
  fill_default_strides(layer);
  return layer;
}

TEST(Vxa, TakesLayersByTypeAndWindow) {
  // Neighboring cases differ in few properties, to show where a limit lies. The 9 by 9 window with
  // dilation 2 spans (9 - 1) * 2 + 1 = 17 elements. It is refused with stride 2 but taken with
  // stride 1, or with the other flags. The layer of 17000 elements is refused for target 2000, but
  // taken for 2004 with default parameters.
  const struct {
    layer_shape s;
    VELTDataType type;
    int32_t target;
    filter_parameters parameters;
    bool is_supported;
  } cases[] = {{{{40, 40, 8}, {9, 9}, 8, 2, 2}, fp16, 2000, default_parameters, false},  // the window spans 17 elements
               {{{40, 40, 8}, {9, 9}, 8, 1, 2}, fp16, 2000, default_parameters, true},
               {{{40, 40, 8}, {9, 9}, 8, 2, 2}, fp16, 2000, fp16_sum_parameters, true},
               {{{40, 40, 8}, {3, 3}, 8, 3}, fp32, 2000, default_parameters, true},  // with fp32 kernels, any stride
               {{{40, 40, 8}, {3, 3}, 8, 3}, fp32, 1009, default_parameters, false},
               {{{40, 40, 8}, {3, 3}, 8, 2, 2}, fp32, 1009, default_parameters, false},  // either dilation or strides
               {{{40, 40, 8}, {3, 3}, 8, 2, 2}, bf16, 2004, default_parameters, true},
               {{{18, 100, 10}, {1, 1}, 1}, fp16, 2000, fp16_sum_parameters, true},  // one output from 18000 elements
               {{{17, 100, 10}, {1, 1}, 1}, fp16, 2000, fp16_sum_parameters, false},
               {{{17, 100, 10}, {1, 1}, 1}, fp16, 2004, default_parameters, true},
               {{{40, 40, 8}, {1, 1}, 8, 1, 1, 8}, fp16, 2000, fp16_sum_parameters, false}};
  for (const auto& c : cases)
    EXPECT_EQ(convolution_a1_check(c.target, make_layer(c.s, c.type), c.parameters), c.is_supported)
        << c.type << " " << c.target << " " << c.s.stride << " " << c.s.dilation;
}

TEST(Vxa, ReadsWeightsInBlocksThatFit) {
  // The format depends on the size of the output image, among others. For fp32, 18 - 2 = 16 gives
  // 16 by 16 outputs and format 11, but 17 by 17 outputs lead to format 2. For fp16, 32 by 32
  // outputs get format 7 with 64 channels, but format 1 with 63. Fewer input channels can change
  // it too, as the two images of 128 by 128 show.
  const struct { layer_shape s; VELTDataType type; uint32_t format; } cases[] = {
      {{{18, 18, 8}, {3, 3}, 64}, fp32, 11},         {{{19, 19, 8}, {3, 3}, 64}, fp32, 2},
      {{{34, 34, 8}, {3, 3}, 64}, fp16, 7},          {{{34, 34, 8}, {3, 3}, 63}, fp16, 1},
      {{{18, 18, 8}, {3, 3}, 1}, fp32, 6},           {{{18, 18, 8}, {3, 3}, 64, 1, 1, 2}, fp16, 263},
      {{{128, 128, 64}, {3, 3}, 64}, fp16, 5},       {{{128, 128, 32}, {3, 3}, 64}, fp16, 1},
      {{{514, 513, 8}, {3, 3}, 64, 2}, fp32, 6}};    // so large that it is processed in halves
  for (const auto& c : cases)
    EXPECT_EQ(static_cast<uint32_t>(conv_a1_weight_repack_format(make_layer(c.s, c.type))), c.format)
        << c.s.in[0] << " " << c.s.outputs;
}

TEST(Vxa, WantsMemoryForWhatItArranges) {
  // The expected sizes are products in bytes. A padded image counts with its borders: 30 + 2 = 32
  // columns, 40 + 2 = 42 rows, 8 channels and 2 bytes per fp16 element. The last case has no
  // padding, and needs 3 rows of 128 elements in 64 channels. Without padding or conflicts the
  // result is 0.
  const struct { layer_shape s; VELTDataType type; int32_t target; filter_parameters parameters; uint64_t bytes;
  } cases[] = {{{{40, 40, 8}, {3, 3}, 8}, fp16, 2000, fp16_sum_parameters, 0},
               // narrow images with padding
               {{{30, 40, 8}, {3, 3}, 8, 1, 1, 1, 1}, fp16, 2000, fp16_sum_parameters, 32 * 42 * 8 * 2},
               {{{40, 40, 8}, {3, 3}, 8, 1, 1, 1, 1}, fp32, 2000, default_parameters, 42 * 42 * 8 * 4},
               // cache conflicts between channels
               {{{128, 128, 64}, {3, 3}, 8}, fp16, 2000, fp16_sum_parameters, 64 * 128 * 3 * 2}};
  for (const auto& c : cases)
    EXPECT_EQ(conv_a1_scratch_size(c.target, make_layer(c.s, c.type), c.parameters, true), c.bytes) << c.s.in[0];
}

TEST(MatrixExtension, TurnsLayersAndCountsTheirPhases) {
  const layer_shape pointwise{{7, 7, 8}, {1, 1}, 64}, stride_3{{30, 30, 8}, {3, 3}, 8, 3},
      column{{1, 70, 8}, {1, 3}, 64}, deep{{128, 128, 64}, {1, 1}, 64};
  // The output has (30 - 2 - 1) / 3 + 1 = 10 elements per side. Each of the 9 taps of the window
  // needs such an image, with 8 channels of 2 bytes.
  EXPECT_EQ(conv2d_params_scratch_size(make_layer(stride_3, fp16)), 9 * 10 * 10 * 8 * 2u);
  EXPECT_EQ(conv2d_params_scratch_size(make_layer(deep, fp16)), 64 * 64u);
  // An image of 49 pixels or a column of 68 pixels is processed as a single row. This is too long for blocks of 64.
  EXPECT_EQ(conv2d_params_repack_format(make_layer(pointwise, fp16)), weight_format::fp16_block32);
  EXPECT_EQ(conv2d_params_repack_format(make_layer(column, fp16)), weight_format::fp16_block32);
  // This image has 128 * 128 = 16384 pixels, and its layer gets the general format instead of
  // blocks of 32.
  EXPECT_EQ(conv2d_params_repack_format(make_layer(deep, fp16)), weight_format::vxa_general_fp16);
  // The next two checks differ only in the flags, which are enough to rule the layer out.
  EXPECT_TRUE(conv_sme2_applicable(2013, make_layer(pointwise, fp16), default_parameters));
  EXPECT_FALSE(conv_sme2_applicable(2013, make_layer(pointwise, fp16), fp16_sum_parameters));
  // Both target and type differ from the accepted case, so this doesn't show which of them
  // decides.
  EXPECT_FALSE(conv_sme2_applicable(2011, make_layer(pointwise, fp32), default_parameters));
}

}  // namespace
}  // namespace velt::test
