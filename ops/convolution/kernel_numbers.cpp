// Kernels that are written for one exact layer each. Their numbers stand in stored graphs.
#include "foundation/layout.h"
#include "foundation/target.h"
#include "ops/convolution/version_2.h"

#include <algorithm>
#include <iterator>
#include <span>

namespace velt {
namespace {

// A layer in the few numbers that the rules compare.
struct shape {
  // `stride` and `dilation` without a prefix are the horizontal ones. Values are copied as the
  // layer has them, so a dilation or group count of 0 can occur beside 1, and the rules have to
  // accept both.
  uint64_t in_width, in_height, inputs, out_width, out_height, outputs, kernel_width, kernel_height, stride, y_stride,
      dilation, y_dilation, groups, x_padding, y_padding;
  bool has_pads;

  explicit shape(const conv_layer_parameters& l)
      : in_width(l.i_desc.size[0]), in_height(l.i_desc.size[1]), inputs(l.i_desc.size[2]), out_width(l.o_desc.size[0]),
        out_height(l.o_desc.size[1]), outputs(l.o_desc.size[2]), kernel_width(l.w_desc.size[0]),
        kernel_height(l.w_desc.size[1]), stride(l.x_stride), y_stride(l.y_stride), dilation(l.x_dilation),
        y_dilation(l.y_dilation), groups(l.groups), x_padding(l.x_padding), y_padding(l.y_padding),
        has_pads(std::ranges::any_of(l.pad, [](uint64_t pad) { return pad != 0; })) {}

  // Leaves out `y_padding` and both strides, because the tall columns allow vertical padding and
  // the strided rows need a stride. Callers have to test those themselves.
  bool is_plain() const { return dilation <= 1 && y_dilation <= 1 && groups <= 1 && x_padding == 0 && !has_pads; }
  bool is_row() const { return in_height == 1 && out_height == 1 && kernel_height == 1; }
};

// Whether elements lie without gaps and no dimension is empty. Each stride has to be the product
// of the sizes before it: sizes 4, 3, 2 need strides 1, 4, 12. Weights in panels are only tested
// for empty dimensions.
bool is_dense(const VELTNDArrayDescriptor& d) {
  if (weights_pack_width(&d)) return d.size[0] && d.size[1] && d.size[2];
  view v;
  if (ndarray_to_last_major(d, v) != 0) return false;
  size_t packed = 1;
  // `k` advances in the loop's last expression, so `packed` is multiplied by the size that was
  // just tested.
  for (size_t k = 0; k < v.rank; packed *= v.size[k++])
    if (v.size[k] == 0 || v.stride[k] != static_cast<ptrdiff_t>(packed)) return false;
  return true;
}

// A column of 64 values and more, its window all on one side.
uint32_t match_tall_column(const shape& s) {
  struct row { uint64_t width, multiple; uint32_t number; };
  // Output width, the number that the output height must be a multiple of, and the kernel number.
  // The caller has already made sure that the window has at least 64 rows and that input and
  // output are equally wide.
  constexpr row rows[] = {{6, 4, 60}, {8, 4, 52}, {12, 4, 12}, {16, 4, 1}, {128, 2, 32}, {32, 2, 43}};
  if (s.inputs != 1 || s.outputs != 1 || s.kernel_width != 1 || !s.is_plain() || s.stride != 1 || s.y_stride != 1 ||
      s.y_padding % 4 != 0 || s.y_padding >= s.kernel_height || s.out_height < s.y_padding)
    return 0;
  for (const auto& [width, multiple, number] : rows)
    if (s.out_width == width && s.out_height % multiple == 0) return number;
  // Width 24 isn't in the table because its kernel takes just one height and padding.
  return s.out_width == 24 && s.in_height == 256 && s.out_height == 256 && s.y_padding == 128 ? 22 : 0;
}

// Windows that overlap by half, over one row.
uint32_t match_strided_row(const shape& s) {
  struct row { uint64_t in_width, out_width, stride; uint32_t number; };
  // With a window of two strides and no padding, the input has (out_width + 1) * stride columns:
  // (6 + 1) * 40 = 280. A new row has to keep to this.
  constexpr row rows[] = {{280, 6, 40, 61},   {360, 8, 40, 53},  {520, 12, 40, 13},  {495, 32, 15, 44},
                          {500, 24, 20, 23},  {510, 16, 30, 2},  {1056, 32, 32, 45}, {4128, 128, 32, 33}};
  if (!s.is_row() || s.outputs % 4 != 0 || !s.is_plain() || s.y_padding != 0 || s.y_stride != 1) return 0;
  for (const auto& [in_width, out_width, stride, number] : rows)
    if (s.in_width == in_width && s.out_width == out_width && s.stride == stride && s.kernel_width == 2 * stride)
      return number;
  return 0;
}

// Three taps, 1, 2, 4, ... apart: as many numbers in a row as there are dilations.
uint32_t match_dilated_taps(const shape& s) {
  struct row { uint64_t width, dilations; uint32_t first; };
  // Each width owns a run of consecutive numbers, one for each power of two. Width 16 has 9
  // dilations from 1 to 256, which are the numbers 3 to 11.
  constexpr row rows[] = {{6, 6, 62}, {8, 6, 54}, {12, 8, 14}, {16, 9, 3}, {24, 8, 24}, {32, 6, 46}, {128, 9, 34}};
  // `is_plain` can't be used here, as it rejects the dilations that this function looks for.
  if (!s.is_row() || s.inputs != 1 || s.outputs != 1 || s.kernel_width != 3 || s.x_padding || s.y_padding ||
      s.has_pads || s.stride != 1 || s.y_stride != 1)
    return 0;
  const uint64_t dilation = std::max<uint64_t>(1, s.dilation);
  // The input is wider by the reach of the three taps. For width 16 and dilation 4, it needs 16 +
  // 2 * 4 = 24 columns; i is 2, and the number is 3 + 2 = 5.
  for (const auto& [width, dilations, first] : rows)
    for (uint32_t i = 0; i < dilations; ++i)
      if (s.out_width == width && dilation == uint64_t{1} << i && s.in_width == width + 2 * dilation) return first + i;
  return 0;
}

// --- Devices with a matrix unit -----------------------------------------------------------------------------------

bool is_pointwise_row(const shape& s, uint64_t width) {
  return s.is_row() && s.inputs % 8 == 0 && s.outputs % 64 == 0 && s.kernel_width == 1 && s.stride == 1 &&
         s.in_width == width && s.out_width == width;
}

// Both limits for the inputs are inclusive, and `multiple` applies to the output channels.
struct audio_row {
  uint64_t in_width, most_inputs, least_inputs, out_width, multiple, kernel, stride;
  uint32_t number;
};
// Doesn't look at padding, dilation, groups or the vertical stride, so callers must have ruled
// them out.
uint32_t match_audio_row(const shape& s, std::span<const audio_row> rows) {
  for (const audio_row& r : rows)
    if (s.is_row() && s.in_width == r.in_width && s.inputs <= r.most_inputs && s.inputs >= r.least_inputs &&
        s.out_width == r.out_width && s.outputs % r.multiple == 0 && s.kernel_width == r.kernel && s.stride == r.stride)
      return r.number;
  return 0;
}

uint32_t match_width(const shape& s, std::span<const std::pair<uint64_t, uint32_t>> numbers) {
  for (const auto& [width, number] : numbers)
    if (is_pointwise_row(s, width)) return number;
  return 0;
}

uint32_t match_generation_3(const shape& s) {
  constexpr std::pair<uint64_t, uint32_t> widths[] = {{16, 94}, {12, 95}};
  return s.is_plain() && s.y_stride == 1 && s.y_padding == 0 ? match_width(s, widths) : 0;
}

uint32_t match_generation_2(const shape& s) {
  constexpr std::pair<uint64_t, uint32_t> widths[] = {{16, 86}, {32, 87}, {128, 88}, {12, 89}};
  constexpr audio_row rows[] = {{520, 5, 0, 12, 64, 80, 40, 90},
                                {1056, 2, 0, 32, 32, 64, 32, 91},
                                {4128, 2, 0, 128, 32, 64, 32, 92},
                                {510, 2, 2, 16, 64, 60, 30, 93}};
  if (!s.is_plain() || s.y_stride != 1 || s.y_padding != 0) return 0;
  const uint32_t number = match_width(s, widths);
  return number ? number : match_audio_row(s, rows);
}

// Vertical padding can't be rejected at the start as in the other generations, because the tall
// columns allow it. The other two kinds of rows test it separately.
uint32_t match_generation_1(const shape& s) {
  constexpr std::pair<uint64_t, uint32_t> widths[] = {{6, 68}, {8, 69}, {12, 70}, {16, 71}, {32, 72}, {128, 73}};
  constexpr audio_row rows[] = {{280, 5, 0, 6, 64, 80, 40, 80},    {360, 5, 0, 8, 64, 80, 40, 81},
                                {520, 5, 0, 12, 64, 80, 40, 82},   {510, 2, 2, 16, 64, 60, 30, 85},
                                {1056, 2, 0, 32, 32, 64, 32, 83},  {4128, 2, 0, 128, 32, 64, 32, 84}};
  if (!s.is_plain() || s.y_stride != 1) return 0;
  if (s.y_padding == 0)
    if (const uint32_t number = match_width(s, widths)) return number;
  const bool tall = s.inputs == 1 && s.out_height % 64 == 0 && s.outputs == 1 && s.kernel_width == 1 &&
                    s.kernel_height >= 64 && s.y_padding % 4 == 0 && s.y_padding < s.kernel_height &&
                    s.out_height >= s.y_padding && s.stride == 1 && s.in_width == s.out_width;
  constexpr uint64_t tall_widths[] = {6, 8, 12, 16, 32, 128};
  const auto* const found = std::ranges::find(tall_widths, s.out_width);
  // The position in `tall_widths` gives the number, so the order of that array is fixed: width 12
  // is at index 2 and gets 76.
  if (tall && found != std::end(tall_widths)) return 74 + static_cast<uint32_t>(found - tall_widths);
  return s.y_padding == 0 ? match_audio_row(s, rows) : 0;
}

}  // namespace

// Returns 0 if no kernel fits. The thread count has to be exactly 1; 0, which sets no limit,
// doesn't qualify.
uint32_t choose_conv_version_2_kernel(int32_t target, const conv_layer_parameters& layer, uint64_t thread_count) {
  const auto is_float = [](const VELTNDArrayDescriptor& d) { return d.data_type == VELTDataTypeFloat32; };
  const bool has_bias = layer.bias.data;
  if (thread_count != 1 || !is_float(layer.i_desc) || !is_float(layer.w_desc) || !is_float(layer.o_desc) ||
      (has_bias && !is_float(layer.bias)))
    return 0;
  if (!is_dense(layer.i_desc) || !is_dense(layer.o_desc) || !is_dense(layer.w_desc) ||
      (has_bias && !is_dense(layer.bias)))
    return 0;
  if (layer.w_desc.layout != VELTDataLayoutConvolutionWeightsOIHW && layer.w_desc.layout != 0x40010) return 0;
  const shape s(layer);
  // Contains the output widths of all tables above. A width that is added to one of them is never
  // found unless it is added here, too.
  constexpr uint64_t widths[] = {6, 8, 12, 16, 24, 32, 128};
  if (std::ranges::find(widths, s.out_width) == std::end(widths)) return 0;
  const int32_t generation = get_target_hardware(target).matrix_unit_generation;
  // Newer generations fall back to the kernels of older ones. A pointwise row of width 16 gets 94
  // in generation 3, 86 in generation 2 and 71 in generation 1, while width 32 gets 87 even in
  // generation 3.
  uint32_t number = generation >= 3 ? match_generation_3(s) : 0;
  if (!number && generation >= 2) number = match_generation_2(s);
  if (!number && generation >= 1) number = match_generation_1(s);
  // Also reached with a matrix unit, for instance if the output height is 100, which is a multiple
  // of 4 but not of 64.
  if (!number && s.kernel_height >= 64 && s.in_width == s.out_width) number = match_tall_column(s);
  if (!number && s.stride >= 2) number = match_strided_row(s);
  return number ? number : match_dilated_taps(s);
}

// The tables for tall columns, strided rows and dilated taps share the numbers 1 to 67 without
// gaps, so what is in neither list belongs to the taps. A new column or row kernel must be listed
// here.
dedicated_kernels conv_version_2_kernel_family(uint32_t kernel_number) {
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

// Kernels for the same layer in generations 1 and 2 need the same size, such as 82 and 90. Numbers
// that aren't listed get 0.
uint64_t conv_version_2_kernel_scratch(uint32_t kernel_number) {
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
