#include "ops/convolution/dedicated_kernels.h"

#include "foundation/layout.h"
#include "foundation/target.h"

#include <algorithm>
#include <bit>

namespace velt {
namespace {

// The sizes of a layer, to be compared with the tables of dedicated kernels below.
struct layer_sizes {
  uint64_t in_width, in_height, input_channels, out_width, out_height, output_channels, window_width, window_height,
      x_stride, y_stride, x_dilation, y_dilation, groups, x_padding, y_padding;
  bool has_pads;                         // whether `pad` specifies padding, instead of x_padding and y_padding

  explicit layer_sizes(const conv_layer_parameters& layer)
      : in_width(layer.i_desc.size[0]), in_height(layer.i_desc.size[1]), input_channels(layer.i_desc.size[2]),
        out_width(layer.o_desc.size[0]), out_height(layer.o_desc.size[1]), output_channels(layer.o_desc.size[2]),
        window_width(layer.w_desc.size[0]), window_height(layer.w_desc.size[1]), x_stride(layer.x_stride),
        y_stride(layer.y_stride), x_dilation(layer.x_dilation), y_dilation(layer.y_dilation), groups(layer.groups),
        x_padding(layer.x_padding), y_padding(layer.y_padding),
        has_pads(std::ranges::any_of(layer.pad, [](uint64_t pad) { return pad != 0; })) {}

  bool has_single_row() const { return in_height == 1 && out_height == 1 && window_height == 1; }
  bool has_same_width() const { return in_width == out_width; }
  bool has_one_input_and_output_channel() const { return input_channels == 1 && output_channels == 1; }

  // Whether the layer has no dilation, groups and vertical stride, and no padding except above and below the image.
  bool has_only_x_stride_and_y_padding() const {
    return x_dilation <= 1 && y_dilation <= 1 && y_stride == 1 && groups <= 1 && x_padding == 0 && !has_pads;
  }
};

// Tables of kernels that are dedicated to layers of particular sizes. `vxa_generation` is the generation of the VXA (a
// matrix accelerator of some devices) that a kernel requires, or 0 if it runs on every processor. Serialized graphs
// contain `kernel_number`.

// Kernels for 1 x 1 convolutions of images with a single row.
struct pointwise_row_kernel { int32_t vxa_generation; uint64_t width; uint32_t kernel_number; };
constexpr pointwise_row_kernel pointwise_row_kernels[] = {{1, 6, 68},   {1, 8, 69},   {1, 12, 70}, {1, 16, 71},
                                                          {1, 32, 72}, {1, 128, 73}, {2, 16, 86}, {2, 32, 87},
                                                          {2, 128, 88}, {2, 12, 89}, {3, 16, 94}, {3, 12, 95}};

// Convolution kernels for windows with one column and at least 64 rows, and for one input and one output channel.
struct column_kernel { int32_t vxa_generation; uint64_t width, height_multiple; uint32_t kernel_number; };
constexpr column_kernel column_kernels[] = {{0, 6, 4, 60},   {0, 8, 4, 52},   {0, 12, 4, 12},  {0, 16, 4, 1},
                                            {0, 128, 2, 32}, {0, 32, 2, 43},  {1, 6, 64, 74},  {1, 8, 64, 75},
                                            {1, 12, 64, 76}, {1, 16, 64, 77}, {1, 32, 64, 78}, {1, 128, 64, 79}};
// The number of another kernel of this kind. It only supports images of 24 x 256 elements, with a padding of 128 rows.
constexpr uint32_t column_kernel_24_by_256 = 22;

// A convolution kernel for images with a single row, and for overlapping windows without dilation or padding.
struct row_kernel {
  int32_t vxa_generation;
  uint64_t in_width, out_width, window, stride;
  uint32_t kernel_number;
  // the number of output channels must be a multiple of `output_channel_multiple`
  uint64_t output_channel_multiple = 4, min_input_channels = 0, max_input_channels = ~uint64_t{0};
};
constexpr row_kernel row_kernels[] = {{0, 280, 6, 80, 40, 61},
                                      {0, 360, 8, 80, 40, 53},
                                      {0, 520, 12, 80, 40, 13},
                                      {0, 495, 32, 30, 15, 44},
                                      {0, 500, 24, 40, 20, 23},
                                      {0, 510, 16, 60, 30, 2},
                                      {0, 1056, 32, 64, 32, 45},
                                      {0, 4128, 128, 64, 32, 33},
                                      {1, 280, 6, 80, 40, 80, 64, 0, 5},
                                      {1, 360, 8, 80, 40, 81, 64, 0, 5},
                                      {1, 520, 12, 80, 40, 82, 64, 0, 5},
                                      {1, 510, 16, 60, 30, 85, 64, 2, 2},
                                      {1, 1056, 32, 64, 32, 83, 32, 0, 2},
                                      {1, 4128, 128, 64, 32, 84, 32, 0, 2},
                                      {2, 520, 12, 80, 40, 90, 64, 0, 5},
                                      {2, 1056, 32, 64, 32, 91, 32, 0, 2},
                                      {2, 4128, 128, 64, 32, 92, 32, 0, 2},
                                      {2, 510, 16, 60, 30, 93, 64, 2, 2}};

// Each of the following functions returns the number of the first kernel in a table that supports the layer and
// requires exactly this generation of the VXA, or 0 if there is none.
uint32_t find_pointwise_row_kernel(const layer_sizes& sizes, int32_t vxa_generation) {
  const bool is_pointwise_row = sizes.has_single_row() && sizes.has_only_x_stride_and_y_padding() &&
                                sizes.y_padding == 0 && sizes.has_same_width() && sizes.window_width == 1 &&
                                sizes.x_stride == 1;
  if (!is_pointwise_row || sizes.input_channels % 8 != 0 || sizes.output_channels % 64 != 0) return 0;
  for (const pointwise_row_kernel& kernel : pointwise_row_kernels)
    if (kernel.vxa_generation == vxa_generation && kernel.width == sizes.out_width) return kernel.kernel_number;
  return 0;
}

// Returns the number of the kernel for windows with one column and at least 64 rows, on images with one channel.
// Returns 0 if no kernel for exactly this generation of the VXA (a matrix accelerator) supports the layer.
uint32_t find_column_kernel(const layer_sizes& sizes, int32_t vxa_generation) {
  const bool has_column_window = sizes.window_width == 1 && sizes.window_height >= 64 && sizes.x_stride == 1;
  if (!has_column_window || !sizes.has_same_width()) return 0;
  if (!sizes.has_only_x_stride_and_y_padding() || !sizes.has_one_input_and_output_channel()) return 0;
  // The kernels below only support padding above and below the image that is a multiple of 4 rows.
  const bool has_supported_padding = sizes.y_padding % 4 == 0 && sizes.y_padding < sizes.window_height &&
                                     sizes.y_padding <= sizes.out_height;
  if (!has_supported_padding) return 0;
  for (const column_kernel& kernel : column_kernels)
    if (kernel.vxa_generation == vxa_generation && kernel.width == sizes.out_width &&
        sizes.out_height % kernel.height_multiple == 0)
      return kernel.kernel_number;
  // The remaining kernel isn't in the table, because it supports only a single height and padding.
  const bool is_24_by_256 = sizes.out_width == 24 && sizes.in_height == 256 && sizes.out_height == 256;
  const bool has_special_kernel = vxa_generation == 0 && is_24_by_256 && sizes.y_padding == 128;
  return has_special_kernel ? column_kernel_24_by_256 : 0;
}

// This one is for overlapping windows on images with a single row.
uint32_t find_row_kernel(const layer_sizes& sizes, int32_t vxa_generation) {
  if (!sizes.has_single_row() || !sizes.has_only_x_stride_and_y_padding() || sizes.y_padding != 0) return 0;
  const auto supports_layer = [&](const row_kernel& kernel) {
    return kernel.in_width == sizes.in_width && kernel.out_width == sizes.out_width &&
           kernel.window == sizes.window_width && kernel.stride == sizes.x_stride &&
           sizes.output_channels % kernel.output_channel_multiple == 0 &&
           sizes.input_channels >= kernel.min_input_channels && sizes.input_channels <= kernel.max_input_channels;
  };
  for (const row_kernel& kernel : row_kernels)
    if (kernel.vxa_generation == vxa_generation && supports_layer(kernel)) return kernel.kernel_number;
  return 0;
}

uint32_t find_kernel_of_generation(const layer_sizes& sizes, int32_t vxa_generation) {
  if (const uint32_t kernel_number = find_pointwise_row_kernel(sizes, vxa_generation)) return kernel_number;
  if (const uint32_t kernel_number = find_column_kernel(sizes, vxa_generation)) return kernel_number;
  return find_row_kernel(sizes, vxa_generation);
}

// Returns the number of the kernel for windows of three elements with a dilation of 1, 2, 4, ... on images with a
// single row. Returns 0 if there is none.
uint32_t find_dilated_kernel(const layer_sizes& sizes) {
  // For each width, there are `dilation_count` kernels with consecutive numbers, for the dilations 1, 2, 4, ...
  struct dilated_kernels { uint64_t width, dilation_count; uint32_t first_number; };
  constexpr dilated_kernels kernels_by_width[] = {{6, 6, 62}, {8, 6, 54}, {12, 8, 14}, {16, 9, 3},
                                                  {24, 8, 24}, {32, 6, 46}, {128, 9, 34}};
  if (!sizes.has_single_row() || !sizes.has_one_input_and_output_channel() || sizes.window_width != 3) return 0;
  if (sizes.x_padding != 0 || sizes.y_padding != 0 || sizes.has_pads) return 0;
  if (sizes.x_stride != 1 || sizes.y_stride != 1) return 0;
  const uint64_t dilation = std::max<uint64_t>(1, sizes.x_dilation);
  if (!std::has_single_bit(dilation) || sizes.in_width != sizes.out_width + 2 * dilation) return 0;
  const auto dilation_index = static_cast<uint32_t>(std::countr_zero(dilation));
  for (const dilated_kernels& kernels : kernels_by_width)
    if (kernels.width == sizes.out_width && dilation_index < kernels.dilation_count)
      return kernels.first_number + dilation_index;
  return 0;
}

}  // namespace

// Returns the number of the kernel that is dedicated to layers of exactly these sizes, or 0 if there is none. Such
// kernels are for single-threaded layers with contiguous fp32 tensors and a few output widths.
uint32_t choose_dedicated_kernel(int32_t target, const conv_layer_parameters& layer, uint64_t thread_count) {
  if (thread_count != 1) return 0;
  const auto is_contiguous_fp32 = [](const VELTNDArrayDescriptor& tensor) {
    return tensor.data_type == VELTDataTypeFloat32 && is_dense(tensor);
  };
  if (!is_contiguous_fp32(layer.i_desc) || !is_contiguous_fp32(layer.o_desc) || !is_contiguous_fp32(layer.w_desc))
    return 0;
  if (layer.bias.data && !is_contiguous_fp32(layer.bias)) return 0;
  if (layer.w_desc.layout != VELTDataLayoutConvolutionWeightsOIHW && layer.w_desc.layout != panels_of_32) return 0;
  constexpr uint64_t supported_widths[] = {6, 8, 12, 16, 24, 32, 128};
  if (std::ranges::count(supported_widths, layer.o_desc.size[0]) == 0) return 0;

  const layer_sizes sizes(layer);
  // Newer generations of the VXA also have the kernels of older ones.
  const int32_t newest_generation = std::min(get_target_hardware(target).vxa_generation, 3);
  for (int32_t vxa_generation = newest_generation; vxa_generation >= 0; --vxa_generation)
    if (const uint32_t kernel_number = find_kernel_of_generation(sizes, vxa_generation)) return kernel_number;
  return find_dilated_kernel(sizes);
}

std::optional<accumulation_rules> find_accumulation_rules(uint32_t kernel_number) {
  constexpr uint32_t last_host_kernel = 67;                // the kernels after it need a VXA
  if (kernel_number == 0) return accumulation_rules{};
  if (kernel_number > last_host_kernel) return std::nullopt;
  const auto is_among = [&](const auto& kernels) {
    return std::ranges::any_of(kernels, [&](const auto& kernel) { return kernel.kernel_number == kernel_number; });
  };
  if (is_among(row_kernels))
    return accumulation_rules{.order = accumulation_order::channel_row_column, .start = sum_start::bias_by_channel};
  const bool is_column_kernel = is_among(column_kernels) || kernel_number == column_kernel_24_by_256;
  return accumulation_rules{.start = sum_start::bias, .skips_padding = is_column_kernel};
}

uint64_t dedicated_kernel_scratch_size(uint32_t kernel_number) {
  switch (kernel_number) {               // only kernels in `row_kernels` need scratch memory
    case 80: case 81: case 82: case 90: return 12800;
    case 83: case 91: return 12288;
    case 84: case 92: return 36864;
    case 85: case 93: return 7680;
    case 33: return 16896;
    default: return 0;
  }
}

}  // namespace velt
