#include "ops/convolution/dedicated_kernels.h"

#include "foundation/layout.h"
#include "foundation/target.h"

#include <algorithm>
#include <iterator>
#include <span>

namespace velt {
namespace {

bool is_dense(const VELTNDArrayDescriptor& d) {
  if (weights_pack_width(&d)) return d.size[0] && d.size[1] && d.size[2];
  view v;
  if (ndarray_to_last_major(d, v) != 0) return false;
  size_t packed = 1;
  for (size_t k = 0; k < v.rank; packed *= v.size[k++])
    if (v.size[k] == 0 || v.stride[k] != static_cast<ptrdiff_t>(packed)) return false;
  return true;
}

// A column of 64 values and more, its window all on one side.
uint32_t match_tall_column(const exact_layer& s) {
  struct row { uint64_t width, multiple; uint32_t number; };
  constexpr row rows[] = {{6, 4, 60}, {8, 4, 52}, {12, 4, 12}, {16, 4, 1}, {128, 2, 32}, {32, 2, 43}};
  if (s.inputs != 1 || s.outputs != 1 || s.window_width != 1 || !s.is_plain() || s.stride != 1 || s.y_stride != 1 ||
      s.y_padding % 4 != 0 || s.y_padding >= s.window_height || s.out_height < s.y_padding)
    return 0;
  for (const auto& [width, multiple, number] : rows)
    if (s.out_width == width && s.out_height % multiple == 0) return number;
  return s.out_width == 24 && s.in_height == 256 && s.out_height == 256 && s.y_padding == 128 ? 22 : 0;
}

// Windows that overlap by half, over one row.
uint32_t match_strided_row(const exact_layer& s) {
  struct row { uint64_t in_width, out_width, stride; uint32_t number; };
  constexpr row rows[] = {{280, 6, 40, 61},   {360, 8, 40, 53},  {520, 12, 40, 13},  {495, 32, 15, 44},
                          {500, 24, 20, 23},  {510, 16, 30, 2},  {1056, 32, 32, 45}, {4128, 128, 32, 33}};
  if (!s.is_row() || s.outputs % 4 != 0 || !s.is_plain() || s.y_padding != 0 || s.y_stride != 1) return 0;
  for (const auto& [in_width, out_width, stride, number] : rows)
    if (s.in_width == in_width && s.out_width == out_width && s.stride == stride && s.window_width == 2 * stride)
      return number;
  return 0;
}

// Three taps, 1, 2, 4, ... apart: as many numbers in a row as there are dilations.
uint32_t match_dilated_taps(const exact_layer& s) {
  struct row { uint64_t width, dilations; uint32_t first; };
  constexpr row rows[] = {{6, 6, 62}, {8, 6, 54}, {12, 8, 14}, {16, 9, 3}, {24, 8, 24}, {32, 6, 46}, {128, 9, 34}};
  if (!s.is_row() || s.inputs != 1 || s.outputs != 1 || s.window_width != 3 || s.x_padding || s.y_padding ||
      s.has_pads || s.stride != 1 || s.y_stride != 1)
    return 0;
  const uint64_t dilation = std::max<uint64_t>(1, s.dilation);
  for (const auto& [width, dilations, first] : rows)
    for (uint32_t i = 0; i < dilations; ++i)
      if (s.out_width == width && dilation == uint64_t{1} << i && s.in_width == width + 2 * dilation) return first + i;
  return 0;
}

}  // namespace

uint32_t choose_dedicated_kernel(int32_t target, const conv_layer_parameters& layer, uint64_t thread_count) {
  const auto is_float = [](const VELTNDArrayDescriptor& d) { return d.data_type == VELTDataTypeFloat32; };
  const bool has_bias = layer.bias.data;
  if (thread_count != 1 || !is_float(layer.i_desc) || !is_float(layer.w_desc) || !is_float(layer.o_desc) ||
      (has_bias && !is_float(layer.bias)))
    return 0;
  if (!is_dense(layer.i_desc) || !is_dense(layer.o_desc) || !is_dense(layer.w_desc) ||
      (has_bias && !is_dense(layer.bias)))
    return 0;
  if (layer.w_desc.layout != VELTDataLayoutConvolutionWeightsOIHW && layer.w_desc.layout != 0x40010) return 0;
  const exact_layer s(layer);
  constexpr uint64_t widths[] = {6, 8, 12, 16, 24, 32, 128};
  if (std::ranges::find(widths, s.out_width) == std::end(widths)) return 0;
  uint32_t number = choose_device_kernel(get_target_hardware(target).vxa_generation, s);
  if (!number && s.window_height >= 64 && s.in_width == s.out_width) number = match_tall_column(s);
  if (!number && s.stride >= 2) number = match_strided_row(s);
  return number ? number : match_dilated_taps(s);
}

dedicated_kernels family_of_kernel(uint32_t kernel_number) {
  constexpr uint32_t columns[] = {1, 12, 22, 32, 43, 52, 60}, rows[] = {2, 13, 23, 33, 44, 45, 53, 61};
  const auto is_among = [&](std::span<const uint32_t> numbers) {
    return std::ranges::find(numbers, kernel_number) != numbers.end();
  };
  return kernel_number == 0  ? dedicated_kernels::none
         : kernel_number > 67 ? dedicated_kernels::absent
         : is_among(columns)  ? dedicated_kernels::tall_column
         : is_among(rows)     ? dedicated_kernels::strided_row
                              : dedicated_kernels::dilated_taps;
}

sum_rules rules_of(dedicated_kernels kernels) {
  switch (kernels) {
    case dedicated_kernels::none: return {};
    case dedicated_kernels::strided_row: return {term_order::channel_row_column, sum_start::bias_by_channel};
    default: return {.start = sum_start::bias, .skips_outside = kernels == dedicated_kernels::tall_column};
  }
}

uint64_t dedicated_kernel_scratch(uint32_t kernel_number) {
  switch (kernel_number) {
    case 80: case 81: case 82: case 90: return 12800;
    case 83: case 91: return 12288;
    case 84: case 92: return 36864;
    case 85: case 93: return 7680;
    case 33: return 16896;
    default: return 0;
  }
}

}  // namespace velt
