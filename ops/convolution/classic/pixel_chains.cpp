#include "ops/convolution/classic/pixel_chains.h"

#include <algorithm>
#include <bit>

namespace velt {
namespace {

// The eight columns of a block, added by fours, then by twos: 0 4, 2 6, 1 5, 3 7.
constexpr size_t by_fours[] = {0, 4, 2, 6, 1, 5, 3, 7};
// The same by fours, twos and ones: 0 4, 1 5, 2 6, 3 7.
constexpr size_t side_by_side[] = {0, 2, 4, 6, 1, 3, 5, 7};

class sharing {
 public:
  sharing(gradient_order order, const pixel_counts& met) : met_(met), chains_(chains_of(order)) {
    for (std::vector<pixel>& chain : chains_) chain.reserve(met.images * met.rows * met.columns / 8 + 1);
  }

  // Eights and what is left over all rows, then the last four.
  void blocks(size_t pass) {
    const size_t eights = met_.columns / 8 * 8, fours = met_.columns / 4 * 4;
    if (pass == 1) return add(eights, fours, [&](size_t x) { return by_fours[x - eights]; });
    add(0, eights, [](size_t x) { return by_fours[x % 8]; });
    add(fours, met_.columns, [&](size_t x) { return 8 + x - fours; });
  }
  void rows_of_blocks() {
    const size_t fours = met_.columns / 4 * 4;
    add(0, met_.columns, [&](size_t x) { return x < fours ? by_fours[x % 8] : 8; });
  }

  // Columns in blocks of these widths, as many as fit, each width over all rows of an image.
  void interleave(gradient_order order, std::initializer_list<size_t> widths) {
    for (size_t image = 0; image < met_.images; ++image) {
      size_t first = 0;
      for (const size_t each : widths) {
        const size_t end = first + (met_.columns - first) / each * each;
        for (size_t row = 0; row < met_.rows; ++row)
          for (size_t x = first; x < end; ++x) put(interleaved_chain(order, (x - first) % each), image, row, x);
        first = end;
      }
    }
  }

  // Whole blocks of 8 x 8, the last columns, the corner and the last rows.
  void large() {
    const size_t low = met_.rows / 8 * 8, left = met_.columns / 8 * 8;
    for (size_t y = 0; y < met_.rows; ++y)
      for (size_t x = 0; x < met_.columns; ++x)
        put(y < low ? (x < left ? by_fours[x % 8] * 8 + y % 8 : 64 + y % 8) : x < left ? 73 + by_fours[x % 8] : corner,
            0, y, x);
  }

  // An image is one row: blocks of 8 for a single channel, then of 4 for all, then point by point.
  void points(gradient_order order, bool in_fours) {
    const size_t points = met_.rows * met_.columns, fours = points / 4 * 4, eights = points / 8 * 8,
                 first = order == gradient_order::interleaved_8 ? eights : 0;
    const bool has_blocks = order == gradient_order::blocks || order == gradient_order::blocks_of_single;
    const auto chain_of = [&](size_t point) {
      if (has_blocks) return point < (in_fours ? eights : fours) ? by_fours[point % 8] : 8;
      return interleaved_chain(order, point < first ? point % 8 : point < fours ? (point - first) % 4 : 0);
    };
    for (size_t image = 0; image < met_.images; ++image)
      for (size_t row = 0, point = 0; row < met_.rows; ++row)
        for (size_t x = 0; x < met_.columns; ++x, ++point) put(chain_of(point), image, row, x);
  }

  std::vector<std::vector<pixel>> take() { return std::move(chains_); }

 private:
  static size_t interleaved_chain(gradient_order order, size_t turn) {
    if (order == gradient_order::interleaved_2) return turn % 2;
    return order == gradient_order::interleaved_4 ? (4 - turn % 4) % 4 : side_by_side[turn];
  }
  void put(size_t chain, size_t image, size_t row, size_t column) {
    chains_[chain].push_back(
        {static_cast<uint32_t>(image), static_cast<uint32_t>(row), static_cast<uint32_t>(column)});
  }
  // Columns from `first` to `end`, row by row, of all images in turn.
  template <class F> void add(size_t first, size_t end, F&& chain_of) {
    for (size_t row = 0; row < met_.rows; ++row)
      for (size_t x = first; x < end; ++x)
        for (size_t image = 0; image < met_.images; ++image) put(chain_of(x), image, row, x);
  }

  const pixel_counts& met_;
  std::vector<std::vector<pixel>> chains_;
};

}  // namespace

std::vector<std::vector<pixel>> share_out(gradient_order order, const pixel_counts& met, size_t pass) {
  sharing pixels(order, met);
  switch (order) {
    case gradient_order::blocks: pixels.blocks(pass); break;
    case gradient_order::blocks_of_single: pixels.rows_of_blocks(); break;
    case gradient_order::interleaved_2: pixels.interleave(order, {2, 1}); break;
    case gradient_order::interleaved_4: pixels.interleave(order, {4, 2, 1}); break;
    case gradient_order::interleaved_8: pixels.interleave(order, {8, 4, 2, 1}); break;
    case gradient_order::large: pixels.large(); break;
  }
  return pixels.take();
}

std::vector<std::vector<pixel>> share_out_points(gradient_order order, const pixel_counts& met, bool in_fours) {
  sharing pixels(order, met);
  pixels.points(order, in_fours);
  return pixels.take();
}

size_t joined_with(gradient_order order, size_t chain) {
  const auto in_pairs = [](size_t i) { return static_cast<size_t>(std::countr_one(i)); };
  switch (order) {
    case gradient_order::interleaved_4: return chain == 3 ? 3 : 0;
    case gradient_order::blocks:
    case gradient_order::blocks_of_single: return chain < 8 ? in_pairs(chain) : chain == 10 ? 3 : 0;
    case gradient_order::large:
      if (chain == corner) return 0;
      return chain < 64 ? in_pairs(chain) : in_pairs((chain - 64) % 9) + (chain == 71 || chain == 80);
    default: return in_pairs(chain);
  }
}

// --- Which order -----------------------------------------------------------------------------------------------------

namespace {

constexpr size_t cache = 0x40000;              // bytes that a slice of output channels works in

// Input channels that are copied for it at a time, in eights; 0: none are. The quotient is taken in single precision.
size_t copied_channels(const convolution_shape& shape) {
  const size_t inputs = shape.inputs, plane = 4 * shape.images * shape.in_plane(), eights = inputs / 8 * 8;
  if (plane * eights <= cache) return eights;
  const auto all = static_cast<float>(plane * inputs);
  return static_cast<size_t>(static_cast<float>(cache) / all * static_cast<float>(inputs)) / 8 * 8;
}

}  // namespace

bool is_pointwise(const convolution_shape& shape) {
  const window_axis &rows = shape.rows, &columns = shape.columns;
  return shape.taps() == 1 && rows.step == 1 && columns.step == 1 && rows.before == 0 && columns.before == 0 &&
         rows.in == rows.out && columns.in == columns.out;
}

std::vector<gradient_part> plan_gradient(const convolution_shape& shape) {
  const size_t inputs = shape.inputs, outputs = shape.outputs;
  const bool has_steps = shape.rows.step != 1 || shape.columns.step != 1;
  if (!has_steps && shape.rows.out >= 52 && shape.columns.out >= 52)
    return {{{0, outputs}, {0, inputs}, gradient_order::large, false}};
  const bool copies = is_pointwise(shape) ? outputs >= 4 && inputs >= 8 && shape.out_plane() <= 195
                                          : !has_steps && inputs >= 9;
  const size_t each = copies ? copied_channels(shape) : 0, left = each ? inputs % each : 0,
               copied = each == 0 ? 0 : left % 8 ? inputs - left : inputs;               // the last ones only in eights

  // Slices of 16 channels and more, the larger ones last; each in fours, a pair and a single one.
  std::vector<gradient_part> parts;
  const size_t slices = std::clamp<size_t>(outputs / 16, 1, 16);
  for (size_t slice = 0, first = 0; slice < slices; ++slice) {
    const size_t end = first + outputs / slices + (slice >= slices - outputs % slices);
    const size_t pair = first + (end - first) / 4 * 4, single = first + (end - first) / 2 * 2;
    const auto add_part = [&](const gradient_part& part) {             // neighbours of one order are one part
      const auto before = std::ranges::find_if(parts, [&](const gradient_part& other) {
        return other.outputs.end == part.outputs.begin && other.inputs.begin == part.inputs.begin &&
               other.order == part.order && other.in_fours == part.in_fours;
      });
      if (before == parts.end()) parts.push_back(part);
      else before->outputs.end = part.outputs.end;
    };
    const auto add = [&](range channels, gradient_order order, gradient_order of_copied, bool in_fours) {
      if (channels.begin == channels.end) return;
      if (copied) add_part({channels, {0, copied}, of_copied, in_fours});
      if (copied < inputs) add_part({channels, {copied, inputs}, order, in_fours});
    };
    add({first, pair}, gradient_order::blocks, gradient_order::interleaved_2, true);
    add({pair, single}, gradient_order::blocks, gradient_order::interleaved_4, false);
    add({single, end}, gradient_order::blocks_of_single, gradient_order::interleaved_8, false);
    first = end;
  }
  return parts;
}

}  // namespace velt
