/*
 * Maps the exact sizes of a layer to the number of a kernel for one of three VXA generations, or
 * to 0 if none fits. The search starts at the newest generation that the device has and falls back
 * to older ones, so a newer kernel wins over an older one for the same sizes. Within a generation,
 * 1 x 1 rows are tried before wide windows. The functions share no state, and the result depends
 * only on the arguments.
 */
#include "ops/convolution/dedicated_kernels.h"

#include <algorithm>
#include <iterator>
#include <span>
#include <utility>

namespace velt {
namespace {

bool is_pointwise_row(const exact_layer& s, uint64_t width) {
  return s.is_row() && s.inputs % 8 == 0 && s.outputs % 64 == 0 && s.window_width == 1 && s.stride == 1 &&
         s.in_width == width && s.out_width == width;
}

// The upper limit for inputs comes before the lower one. For example, {510, 2, 2, 16, 64, 60, 30,
// 93} needs exactly 2 inputs and a multiple of 64 outputs, and (510 - 60) / 30 + 1 gives its 16
// output columns.
struct audio_row {
  uint64_t in_width, most_inputs, least_inputs, out_width, multiple, window, stride;
  uint32_t number;
};
uint32_t match_audio_row(const exact_layer& s, std::span<const audio_row> rows) {
  for (const audio_row& r : rows)
    if (s.is_row() && s.in_width == r.in_width && s.inputs <= r.most_inputs && s.inputs >= r.least_inputs &&
        s.out_width == r.out_width && s.outputs % r.multiple == 0 && s.window_width == r.window && s.stride == r.stride)
      return r.number;
  return 0;
}

uint32_t match_width(const exact_layer& s, std::span<const std::pair<uint64_t, uint32_t>> numbers) {
  for (const auto& [width, number] : numbers)
    if (is_pointwise_row(s, width)) return number;
  return 0;
}

// Other widths yield 0 here and are left to the older generations: a matching row of width 32 gets
// 87 from generation 2.
uint32_t match_generation_3(const exact_layer& s) {
  constexpr std::pair<uint64_t, uint32_t> widths[] = {{16, 94}, {12, 95}};
  return s.is_plain() && s.y_stride == 1 && s.y_padding == 0 ? match_width(s, widths) : 0;
}

uint32_t match_generation_2(const exact_layer& s) {
  constexpr std::pair<uint64_t, uint32_t> widths[] = {{16, 86}, {32, 87}, {128, 88}, {12, 89}};
  constexpr audio_row rows[] = {{520, 5, 0, 12, 64, 80, 40, 90},
                                {1056, 2, 0, 32, 32, 64, 32, 91},
                                {4128, 2, 0, 128, 32, 64, 32, 92},
                                {510, 2, 2, 16, 64, 60, 30, 93}};
  if (!s.is_plain() || s.y_stride != 1 || s.y_padding != 0) return 0;
  const uint32_t number = match_width(s, widths);
  return number ? number : match_audio_row(s, rows);
}

uint32_t match_generation_1(const exact_layer& s) {
  constexpr std::pair<uint64_t, uint32_t> widths[] = {{6, 68}, {8, 69}, {12, 70}, {16, 71}, {32, 72}, {128, 73}};
  constexpr audio_row rows[] = {{280, 5, 0, 6, 64, 80, 40, 80},    {360, 5, 0, 8, 64, 80, 40, 81},
                                {520, 5, 0, 12, 64, 80, 40, 82},   {510, 2, 2, 16, 64, 60, 30, 85},
                                {1056, 2, 0, 32, 32, 64, 32, 83},  {4128, 2, 0, 128, 32, 64, 32, 84}};
  // Vertical padding can't be rejected yet, unlike in generation 2, because the tall windows below
  // allow it.
  if (!s.is_plain() || s.y_stride != 1) return 0;
  if (s.y_padding == 0)
    if (const uint32_t number = match_width(s, widths)) return number;
  const bool tall = s.inputs == 1 && s.out_height % 64 == 0 && s.outputs == 1 && s.window_width == 1 &&
                    s.window_height >= 64 && s.y_padding % 4 == 0 && s.y_padding < s.window_height &&
                    s.out_height >= s.y_padding && s.stride == 1 && s.in_width == s.out_width;
  // The position of a width determines its kernel number, so the order must stay: width 16 has
  // index 3 and gets 74 + 3 = 77.
  constexpr uint64_t tall_widths[] = {6, 8, 12, 16, 32, 128};
  const auto* const found = std::ranges::find(tall_widths, s.out_width);
  if (tall && found != std::end(tall_widths)) return 74 + static_cast<uint32_t>(found - tall_widths);
  return s.y_padding == 0 ? match_audio_row(s, rows) : 0;
}

}  // namespace

// Generations above 3 are treated like 3, and those below 1 get 0.
uint32_t choose_device_kernel(int32_t generation, const exact_layer& s) {
  uint32_t number = generation >= 3 ? match_generation_3(s) : 0;
  if (!number && generation >= 2) number = match_generation_2(s);
  return !number && generation >= 1 ? match_generation_1(s) : number;
}

}  // namespace velt
