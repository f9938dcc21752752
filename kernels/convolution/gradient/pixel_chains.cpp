#include "kernels/convolution/gradient/pixel_chains.h"

#include <algorithm>

namespace velt {
namespace {

// As `by_fours`, for columns that are added by fours, twos and ones.
constexpr size_t side_by_side[] = {0, 4, 1, 5, 2, 6, 3, 7};

pixel_line every(size_t step, size_t first, size_t end) {
  return {first, first < end ? (end - first - 1) / step + 1 : 0, step};
}

// The turn of an interleaved chain.
size_t turn_of(gradient_order order, size_t chain) {
  if (order == gradient_order::interleaved_2) return chain;
  return order == gradient_order::interleaved_4 ? (4 - chain) % 4 : side_by_side[chain];
}

// Without empty ones.
pixel_grids grids_in(std::initializer_list<pixel_grid> all) {
  pixel_grids grids;
  for (const pixel_grid& grid : all)
    if (grid.rows.count && grid.columns.count) grids.push_back(grid);
  return grids;
}

// Whole blocks of 8 x 8, the last columns, the corner and the last rows.
pixel_grid large_grid(size_t chain, size_t rows, size_t columns) {
  const size_t low = rows / 8 * 8, left = columns / 8 * 8;
  if (chain < 64) return {every(8, chain % 8, low), every(8, by_fours[chain / 8], left)};
  if (chain < corner) return {every(8, chain - 64, low), every(1, left, columns)};
  return {every(1, low, rows), chain == corner ? every(1, left, columns) : every(8, by_fours[chain - 73], left)};
}

// Columns in blocks of 8, 4, 2 and 1, as many as fit; the first ones as wide as there are chains.
pixel_grids interleaved_grids(gradient_order order, size_t chain, const pixel_line& rows, size_t columns) {
  const size_t turn = turn_of(order, chain), most = chains_of(order);
  const auto in_blocks_of = [&](size_t each) {
    const size_t first = each < most ? columns / (2 * each) * (2 * each) : 0;
    return pixel_grid{rows, every(each, first + turn, turn < each && each <= most ? columns / each * each : 0)};
  };
  return grids_in({in_blocks_of(8), in_blocks_of(4), in_blocks_of(2), in_blocks_of(1)});
}

}  // namespace

pixel_grids grids_of(gradient_order order, size_t chain, size_t rows, size_t columns, size_t pass) {
  const size_t eights = columns / 8 * 8, fours = columns / 4 * 4;
  const pixel_line all = every(1, 0, rows), none = every(1, 0, 0);
  switch (order) {
    case gradient_order::large: return grids_in({large_grid(chain, rows, columns)});
    case gradient_order::one_by_one: return grids_in({{all, every(1, 0, columns)}});
    case gradient_order::blocks:
      return grids_in(
          {{pass == 1 ? none : all,
            chain < 8 ? every(8, by_fours[chain], eights) : every(4, fours + chain - 8, columns)},
           {pass == 0 ? none : all, every(8, chain < 8 ? eights + by_fours[chain] : fours, fours)}});
    case gradient_order::blocks_of_single:
      return grids_in({{all, chain < 8 ? every(8, by_fours[chain], fours) : every(1, fours, columns)}});
    default: return interleaved_grids(order, chain, all, columns);
  }
}

pixel_grids grids_of_points(gradient_order order, size_t chain, size_t points, bool in_fours) {
  const size_t eights = points / 8 * 8, fours = points / 4 * 4;
  const pixel_line row = every(1, 0, 1);
  if (walks_rows(order)) {
    const size_t end = in_fours ? eights : fours;
    return grids_in({{row, chain < 8 ? every(8, by_fours[chain], end) : every(1, chain == 8 ? end : points, points)}});
  }
  // Blocks of 8 for a single channel, then of 4 for all, then point by point.
  const size_t turn = turn_of(order, chain), first = order == gradient_order::interleaved_8 ? eights : 0;
  return grids_in({{row, every(8, turn, first)},
                   {row, every(order == gradient_order::interleaved_2 ? 2 : 4, first + turn, turn < 4 ? fours : 0)},
                   {row, every(1, fours, chain == 0 ? points : 0)}});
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

convolution_shape images_as_rows(convolution_shape shape) {
  const auto points = static_cast<int64_t>(shape.out_plane()), count = static_cast<int64_t>(shape.images);
  shape.columns = {points, points}, shape.rows = {count, count}, shape.images = 1;
  return shape;
}

std::vector<gradient_part> plan_gradient(const convolution_shape& shape) {
  const size_t inputs = shape.inputs, outputs = shape.outputs;
  if (!shape.are_weights_packed) return {{{0, outputs}, {0, inputs}, gradient_order::one_by_one, false}};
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
