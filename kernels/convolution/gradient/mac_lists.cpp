#include "kernels/convolution/gradient/mac_lists.h"

#include <algorithm>

namespace velt {
namespace {

// Returns the partial sums of a weight's gradient, with the tiles (numbered buffers) that they are stored in and merged
// from. With `adds_to_total`, the first tile has the total of the previous images, and the merged sum is added to it.
//
// The tiles are used like a stack: a finished sum is stored in the next free tile. If it is merged, the kernel adds the
// last merged_tile_count tiles to it instead, and stores the total in the first of them. For example, sum 0 is stored
// in tile 0. Sum 1 has result_tile_index 1 and merged_tile_count 1, so the total of both sums is stored in tile 0, and
// tile 1 stays free. Sums without an initial_tile_index start with 0.
//
// No order may need more than max_unmerged_sums tiles: weight_summation only allocates that many if it merges the sums
// of each strip.
call_vector<partial_sum> plan_merged_sums(gradient_order order, bool adds_to_total) {
  call_vector<partial_sum> sums(partial_sum_count(order));
  size_t next_free_tile = adds_to_total ? 1 : 0;
  for (size_t i = 0; i < sums.size(); ++i) {
    const bool continues_total = order == gradient_order::interleaved_8x8 && i == corner_sum_index;
    if (continues_total) {
      // This order adds the pixels of the corner one by one to the total of all sums so far. The total is in the last
      // tile, which is then free for the result.
      --next_free_tile;
      sums[i].initial_tile_index = static_cast<int16_t>(next_free_tile);
    }
    size_t merged_tile_count = merged_sum_count(order, i);
    const bool is_last = i + 1 == sums.size();
    if (is_last && adds_to_total) ++merged_tile_count;
    sums[i].result_tile_index = static_cast<uint16_t>(next_free_tile);
    sums[i].merged_tile_count = static_cast<uint16_t>(merged_tile_count);
    next_free_tile = next_free_tile + 1 - merged_tile_count;  // one more tile is used, and merged ones are free again
  }
  return sums;
}

// Returns the partial sums of a weight's gradient for a strip of pixels, with the tiles (numbered buffers) that store
// them. Sums that are merged in this strip reuse tiles: see plan_merged_sums. Persistent sums, which can continue in
// another strip, have their own tiles until then: sum i has tile 1 + i, since tile 0 has the total of the previous
// images. The strip that finishes the sums reads one after another from these tiles, and merges them. It stores sum i
// in tile 1 + i or before, so it only overwrites tiles that it has read already.
call_vector<partial_sum> plan_strip_sums(gradient_order order, const pixel_strip& strip) {
  call_vector<partial_sum> sums = plan_merged_sums(order, strip.adds_to_total);
  const size_t persistent_count = persistent_sum_count(order);
  if (!strip.finishes_sums) {
    sums.resize(persistent_count);                     // the other sums only have pixels in the last strip of an image
    for (size_t i = 0; i < persistent_count; ++i) {
      sums[i].result_tile_index = static_cast<uint16_t>(1 + i);
      sums[i].merged_tile_count = 0;
    }
  }
  if (!strip.starts_sums)
    for (size_t i = 0; i < persistent_count; ++i) sums[i].initial_tile_index = static_cast<int16_t>(1 + i);
  return sums;
}

mac_offsets operator+(mac_offsets a, mac_offsets b) {
  return {.vector_offset = a.vector_offset + b.vector_offset, .scalar_offset = a.scalar_offset + b.scalar_offset};
}
mac_offsets operator*(size_t factor, mac_offsets offsets) {
  const auto signed_factor = static_cast<int32_t>(factor);
  return {.vector_offset = signed_factor * offsets.vector_offset,
          .scalar_offset = signed_factor * offsets.scalar_offset};
}

}  // namespace

mac_offsets mac_lists::make_mac_offsets(size_t output_pixel, size_t input_pixel) const {
  const size_t vector_pixel = strides_.are_outputs_in_lanes ? output_pixel : input_pixel;
  const size_t scalar_pixel = strides_.are_outputs_in_lanes ? input_pixel : output_pixel;
  return {.vector_offset = static_cast<int32_t>(vector_pixel * strides_.vector_stride),
          .scalar_offset = static_cast<int32_t>(scalar_pixel * strides_.scalar_stride)};
}

// Returns what the lists of a strip (some rows or images) depend on. If the previous strip had the same key, its lists
// are used again. In large images, most strips have the same key, since rows are distributed to eight partial sums in
// turn. In small images, all images but the first have the same key.
mac_lists::strip_key mac_lists::make_strip_key(const pixel_strip& strip) const {
  const pixel_area& outputs = strip.output_area;
  const window_axis& axis = shape_.y_axis;
  const size_t row_count = outputs.rows.size(), input_row_count = strip.input_area.rows.size();
  const size_t rows_in_windows =
      (row_count - 1) * static_cast<size_t>(axis.step) + static_cast<size_t>(window_span(axis));
  const bool has_padding = input_row_count != rows_in_windows;  // the input area has no rows in the padding
  // Without padding, the first row only matters because it determines to which partial sums the rows are distributed.
  const size_t row_period = is_image_major(subset_.order) ? 8 : 1;
  return {.image_count = outputs.images.size(),
          .first_row = has_padding ? outputs.rows.begin : outputs.rows.begin % row_period,
          .row_count = row_count,
          .input_row_count = input_row_count,
          .first_column = outputs.columns.begin,
          .end_column = outputs.columns.end,
          .pass = strip.pass,
          .adds_to_total = strip.adds_to_total,
          .starts_sums = strip.starts_sums,
          .finishes_sums = strip.finishes_sums};
}

// Lists the partial sums for each tap of the window, and the multiply-accumulates of each partial sum, for the pixels
// in a strip (some rows or images). partial_sums_ has those of the first tap, then those of the next one, and so on,
// and tap_ends_ says where each tap ends. Keeps the lists of the previous strip if they are the same for this one.
void mac_lists::build(const pixel_strip& strip) {
  const strip_key key = make_strip_key(strip);
  if (strip_key_ == key) return;                       // the lists of the previous strip stay valid
  strip_key_ = key;
  macs_.clear();
  patterns_.clear();
  partial_sums_.clear();
  tap_ends_.clear();
  const call_vector<partial_sum> partial_sums = plan_strip_sums(subset_.order, strip);
  partial_sums_.reserve(taps_.size() * partial_sums.size());
  tap_ends_.reserve(taps_.size());
  for (size_t tap = taps_.begin; tap < taps_.end; ++tap) {
    add_tap(partial_sums, tap, strip);
    tap_ends_.push_back(partial_sums_.size());
  }
}

// Adds the partial sums of a tap (a position in the window), with the pixels of the strip at which the tap was used.
// Each partial sum only adds some of these pixels: `grids` has their rows and columns. A partial sum has the offsets of
// its first pixel, and a list of MACs relative to it, which other partial sums with the same pattern of pixels share.
void mac_lists::add_tap(const call_vector<partial_sum>& partial_sums, size_t tap, const pixel_strip& strip) {
  const auto window_width = static_cast<size_t>(shape_.x_axis.window_size);
  const size_t window_row = tap / window_width, window_column = tap % window_width;
  const range valid_rows = valid_outputs_for_tap(shape_.y_axis, window_row);
  const range valid_columns = valid_outputs_for_tap(shape_.x_axis, window_column);
  const pixel_area& outputs = strip.output_area;
  const pixel_area& inputs = strip.input_area;
  // The output rows of the strip that use the tap. Like valid_rows, they count from the first output row of the layer.
  const size_t first_row = std::max(valid_rows.begin, outputs.rows.begin);
  const size_t end_row = std::max(first_row, std::min(valid_rows.end, outputs.rows.end));
  // strip_rows, and the rows and columns in `grids`, count from the first output that uses the tap.
  const weight_outputs used_outputs{.row_count = valid_rows.size(),
                                    .column_count = valid_columns.size(),
                                    .strip_rows = {first_row - valid_rows.begin, end_row - valid_rows.begin},
                                    .pass = strip.pass};
  for (size_t sum_index = 0; sum_index < partial_sums.size(); ++sum_index) {
    partial_sum sum = partial_sums[sum_index];
    const pixel_grids grids = pixels_of_partial_sum(subset_, sum_index, used_outputs);
    if (grids.empty()) {
      // A sum without pixels still has to be initialized, or merged.
      if (strip.starts_sums || strip.finishes_sums) partial_sums_.push_back(sum);
      continue;
    }
    // The first pixel that the partial sum adds, as an output, and its input element.
    const size_t image = outputs.images.begin;
    const size_t row = valid_rows.begin + grids[0].rows.first, column = valid_columns.begin + grids[0].columns.first;
    const size_t input_row = input_index(shape_.y_axis, row, window_row);
    const size_t input_column = input_index(shape_.x_axis, column, window_column);
    const mac_offsets first_pixel = make_mac_offsets(outputs.pixel_index(image, row, column),
                                                     inputs.pixel_index(image, input_row, input_column));
    const mac_pattern& pattern = find_or_add_pattern(grids, strip);
    sum.vector_offset = first_pixel.vector_offset;
    sum.scalar_offset = first_pixel.scalar_offset;
    sum.first_mac = pattern.first_mac;
    sum.mac_count = pattern.mac_count;
    partial_sums_.push_back(sum);
  }
}

// Returns the list of multiply-accumulates (MACs) for the pixels that a partial sum adds. `grids` has the rows and
// columns of these pixels. The offsets in the list are relative to the first pixel, so partial sums whose pixels have
// the same distances from it share a list. Only writes a new list if there is none yet.
const mac_lists::mac_pattern& mac_lists::find_or_add_pattern(pixel_grids grids, const pixel_strip& strip) {
  const size_t first_row = grids[0].rows.first, first_column = grids[0].columns.first;
  for (pixel_grid& grid : grids) {                     // makes the indices relative to the first pixel
    grid.rows.first -= first_row;
    grid.columns.first -= first_column;
  }
  const auto existing_pattern = std::ranges::find(patterns_, grids, &mac_pattern::grids);
  if (existing_pattern != patterns_.end()) return *existing_pattern;

  size_t mac_count = 0;
  for (const pixel_grid& grid : grids) mac_count += grid.rows.count * grid.columns.count;
  mac_count *= strip.output_area.images.size();
  const size_t first_mac = macs_.size();
  macs_.resize(first_mac + mac_count + pixel_prefetch_distance);
  write_macs(grids, strip, std::span(macs_).subspan(first_mac));
  patterns_.push_back({.grids = grids,
                       .first_mac = static_cast<uint32_t>(first_mac),
                       .mac_count = static_cast<uint32_t>(mac_count)});
  return patterns_.back();
}

// Writes the multiply-accumulates (MACs) of a pattern of pixels, which has at least one pixel. A MAC has the offsets of
// a pixel in both packed operands: the gradient of the output, and the input element under the weight. They are
// relative to the first pixel. The last pixel_prefetch_distance elements of `macs` are for those that are only
// prefetched.
void mac_lists::write_macs(const pixel_grids& grids, const pixel_strip& strip, std::span<mac_offsets> macs) const {
  const pixel_area& outputs = strip.output_area;
  const pixel_area& inputs = strip.input_area;
  // The steps from one output to the next one, and between the inputs under the same tap of their windows.
  const auto input_row_step = static_cast<size_t>(shape_.y_axis.step);
  const auto input_column_step = static_cast<size_t>(shape_.x_axis.step);
  const mac_offsets image_step = make_mac_offsets(outputs.image_stride(), inputs.image_stride());
  const mac_offsets row_step = make_mac_offsets(outputs.row_stride(), input_row_step * inputs.row_stride());
  const mac_offsets column_step = make_mac_offsets(1, input_column_step);

  // Row-major orders add a pixel of all images before the next pixel. Other orders add one image after another.
  const size_t image_count = outputs.images.size(), images_at_once = is_row_major(subset_.order) ? image_count : 1;
  size_t mac_count = 0;
  for (size_t first_image = 0; first_image < image_count; first_image += images_at_once)
    for (const pixel_grid& grid : grids)
      for (size_t row = 0; row < grid.rows.count; ++row) {
        const mac_offsets row_start = first_image * image_step + grid.rows[row] * row_step;
        for (size_t column = 0; column < grid.columns.count; ++column) {
          mac_offsets pixel = row_start + grid.columns[column] * column_step;
          for (size_t image = 0; image < images_at_once; ++image) {
            macs[mac_count] = pixel;
            ++mac_count;
            pixel = pixel + image_step;
          }
        }
      }

  // After its last MAC, a partial sum prefetches the first operands of the next partial sum. In large images, that one
  // usually starts one row further down.
  const mac_offsets next_sum_offset = subset_.order == gradient_order::interleaved_8x8 ? row_step : mac_offsets{};
  for (size_t i = 0; i < pixel_prefetch_distance; ++i)
    macs[mac_count + i] = macs[std::min(i, mac_count - 1)] + next_sum_offset;
}

}  // namespace velt
