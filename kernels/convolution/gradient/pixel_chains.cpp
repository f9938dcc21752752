/*
 * Picks the order in which a gradient's products are added, and turns a chain number into the
 * pixels that this chain visits. plan_gradient divides the weights into parts by output and input
 * channels; grids_of works on one such part, and its numbering has to agree with joined_with,
 * which adds sums by chain number. As floating-point addition isn't associative, another limit or
 * turn can change the last bits of a result.
 */
#include "kernels/convolution/gradient/pixel_chains.h"

#include "kernels/convolution/gradient/arranged_pixels.h"

#include <algorithm>

namespace velt {
namespace {

// As `by_fours`, for columns that are added by fours, twos and ones.
constexpr size_t side_by_side[] = {0, 4, 1, 5, 2, 6, 3, 7};

// The turn of an interleaved chain.
size_t turn_of(gradient_order order, size_t chain) {
  if (order == gradient_order::interleaved_2) return chain;
  // Four chains have the turns 0, 3, 2, 1: joined_with starts at chain 3, so the columns are added
  // as ((1 + 2) + 3) + 0.
  return order == gradient_order::interleaved_4 ? (4 - chain) % 4 : side_by_side[chain];
}

}  // namespace

pixel_grids grids_of(const gradient_part& part, size_t chain, size_t all_rows, range rows, size_t columns,
                     size_t pass) {
  const size_t eights = columns / 8 * 8, whole = part.in_blocks(columns), low = all_rows / 8 * 8;
  // `low` comes from all rows, not from this strip, so a row belongs to the same chain however the
  // strips are cut. A range may end before it begins: `every` then counts 0, and `add` drops the
  // grid.
  const range top{rows.begin, std::min(rows.end, low)}, bottom{std::max(rows.begin, low), rows.end};
  const pixel_line all = every(1, 0, rows), last = every(1, 0, {eights, columns});
  pixel_grids grids;
  const auto add = [&](const pixel_line& in_rows, const pixel_line& in_columns) {
    if (in_rows.count && in_columns.count) grids.push_back({in_rows, in_columns});
  };
  switch (part.order) {
    case gradient_order::large:                        // blocks of 8 x 8, the last columns, the corner, the last rows
      // Chain 13, for example, takes rows 5, 13, ... and, as by_fours[1] is 4, columns 4, 12, ...
      if (chain < 64) add(every(8, chain % 8, top), every(8, by_fours[chain / 8], {0, eights}));
      else if (chain < corner) add(every(8, chain - 64, top), last);
      else add(every(1, 0, bottom), chain == corner ? last : every(8, by_fours[chain - 73], {0, eights}));
      break;
    case gradient_order::one_by_one: add(all, every(1, 0, {0, columns})); break;
    case gradient_order::blocks:
      if (pass != 1)
        add(all, chain < 8 ? every(8, by_fours[chain], {0, eights}) : every(4, chain - 8, {whole, columns}));
      // all_passes is 2 and meets both conditions, so a chain gets both grids. Of 15 columns,
      // chain 4 takes 1 in the first pass and 9 in the second; chains 8 to 10 take 12, 13 and 14.
      if (pass != 0 && chain < 8) add(all, every(8, by_fours[chain], {eights, whole}));
      break;
    case gradient_order::blocks_of_single:
      add(all, chain < 8 ? every(8, by_fours[chain], {0, whole}) : every(1, 0, {whole, columns}));
      break;
    default:                                           // blocks of 8, 4 and 2, the first as wide as there are chains
      for (size_t each = chains_of(part.order), first = 0, end = 0; each > 0; each /= 2, first = end) {
        // With 15 columns, eight chains and a `least` of 2, the blocks end at 8, 12, 14 and 15.
        // With a `least` of 4, the block of two is empty, and chain 0 adds columns 12 to 14.
        end = each == 1 ? columns : std::min(columns / each * each, whole);
        if (const size_t turn = turn_of(part.order, chain); turn < each) add(all, every(each, turn, {first, end}));
      }
  }
  return grids;
}

// --- Which order -----------------------------------------------------------------------------------------------------

namespace {

constexpr size_t cache = 0x40000;              // bytes that a slice of output channels works in

// Input channels that are copied for it at a time, in eights; 0: none are. The quotient is taken in single precision.
size_t copied_channels(const convolution_shape& shape) {
  const size_t inputs = shape.inputs, plane = 4 * shape.images * shape.in_plane(), eights = inputs / 8 * 8;
  if (plane * eights <= cache) return eights;
  const auto all = static_cast<float>(plane * inputs);
  // 64 channels of 16384 bytes each give 0.25 * 64 = 16. Planes of more than 32768 bytes give less
  // than 8, and so 0.
  return static_cast<size_t>(static_cast<float>(cache) / all * static_cast<float>(inputs)) / 8 * 8;
}

}  // namespace

bool is_pointwise(const convolution_shape& shape) {
  const window_axis &rows = shape.rows, &columns = shape.columns;
  return shape.taps() == 1 && rows.step == 1 && columns.step == 1 && rows.before == 0 && columns.before == 0 &&
         rows.in == rows.out && columns.in == columns.out;
}

convolution_shape with_long_rows(convolution_shape shape, gradient_order order) {
  if (!is_pointwise(shape) || goes_by_image(order)) return shape;
  // Both are read before the axes are overwritten, since out_plane() depends on these.
  const auto points = static_cast<int64_t>(shape.out_plane()), images = static_cast<int64_t>(shape.images);
  shape.columns = {points, points}, shape.rows = {};
  if (walks_rows(order)) shape.rows = {images, images}, shape.images = 1;
  return shape;
}

std::vector<gradient_part> plan_gradient(const convolution_shape& shape) {
  const size_t inputs = shape.inputs, outputs = shape.outputs;
  if (!shape.are_weights_packed) return {{{0, outputs}, {0, inputs}, gradient_order::one_by_one, SIZE_MAX}};
  const bool has_steps = shape.rows.step != 1 || shape.columns.step != 1;
  if (!has_steps && shape.rows.out >= 52 && shape.columns.out >= 52)
    return {{{0, outputs}, {0, inputs}, gradient_order::large, 8}};
  const bool is_point = is_pointwise(shape);
  const bool copies = is_point ? outputs >= 4 && inputs >= 8 && shape.out_plane() <= 195 : !has_steps && inputs >= 9;
  // With 28 inputs, 16 at a time, 12 are left: no multiple of 8, so only the first 16 are copied.
  // With 24, the last 8 are copied too.
  const size_t each = copies ? copied_channels(shape) : 0, left = each ? inputs % each : 0,
               copied = each == 0 ? 0 : left % 8 ? inputs - left : inputs;               // the last ones only in eights

  // Slices of 16 channels and more, the larger ones last; each in fours, a pair and a single one.
  std::vector<gradient_part> parts;
  const size_t slices = std::clamp<size_t>(outputs / 16, 1, 16);
  for (const range some : {range{0, copied}, range{copied, inputs}})
    for (size_t slice = 0, first = 0, end = 0; slice < slices && length(some) > 0; ++slice, first = end) {
      // 37 outputs make slices of 18 and 19. The second is divided into 18 to 33, 34 to 35, and
      // 36.
      end = first + outputs / slices + (slice >= slices - outputs % slices);
      const size_t pair = first + (end - first) / 4 * 4, single = first + (end - first) / 2 * 2;
      const auto add = [&](range channels, gradient_order order, size_t least, gradient_order of_copied) {
        gradient_part part{channels, some, order, least};
        if (some.end == copied) part.order = of_copied, part.least = is_point ? 4 : 2;
        // Adjacent slices with the same order become one part. The two input ranges never merge,
        // as the second starts again at output 0.
        const bool goes_on = !parts.empty() && parts.back().outputs.end == channels.begin &&
                             parts.back().order == part.order && parts.back().least == part.least;
        if (goes_on) parts.back().outputs.end = channels.end;
        else if (length(channels) > 0) parts.push_back(part);
      };
      const gradient_order several = is_point ? gradient_order::blocks_of_single : gradient_order::blocks;
      add({first, pair}, several, is_point ? 8 : 4, gradient_order::interleaved_2);
      add({pair, single}, several, 4, gradient_order::interleaved_4);
      add({single, end}, gradient_order::blocks_of_single, 4, gradient_order::interleaved_8);
    }
  return parts;
}

}  // namespace velt
