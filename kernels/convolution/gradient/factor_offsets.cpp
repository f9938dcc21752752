/*
 * Builds the lists of factor offsets from which the gradient of each window tap is summed, and
 * assigns tiles to the partial sums. build_mac_lists() plans the tiles once per strip layout,
 * build_tap_mac_list() selects the pixels of each partial sum within the strip, and
 * find_or_add_pattern() stores their offsets relative to the first pixel. Partial sums whose
 * pixels have the same arrangement therefore share one list and differ only in their start
 * offsets. The lists are rebuilt only when the layout of the strip changes.
 */
#include "kernels/convolution/gradient/factor_offsets.h"

#include <algorithm>

namespace velt {
namespace {

// Returns the partial sums of a weight's gradient, with the tiles (numbered buffers) that they are stored in and merged
// from. With `adds_to_total`, the first tile has the total of the previous images, and the merged sum is added to it.
std::vector<partial_sum> plan_merged_sums(gradient_order order, bool adds_to_total) {
  std::vector<partial_sum> sums(partial_sum_count(order));
  // Tiles form a stack, and this is its height. The total of the previous images, if there is one,
  // occupies tile 0 from the start.
  size_t next_free_tile = adds_to_total;
  for (size_t i = 0; i < sums.size(); ++i) {
    // The corner sum continues in the topmost occupied tile: it is loaded from there and stored
    // there again, so the stack doesn't grow.
    const bool is_corner = order == gradient_order::interleaved_8x8 && i == corner_sum_index;
    // The last partial sum merges one more tile if there is a previous total, which leaves a
    // single tile with everything.
    const auto result_tile = static_cast<uint16_t>(next_free_tile - is_corner),
               merged_tiles =
                   static_cast<uint16_t>(merged_sum_count(order, i) + (adds_to_total && i + 1 == sums.size()));
    sums[i] = {0, 0, 0, 0, is_corner ? static_cast<int16_t>(result_tile) : no_tile, result_tile, merged_tiles};
    // For example, a result in tile 2 that merges 1 tile leaves a height of 2, so the next partial
    // sum is stored in tile 2 again.
    next_free_tile = result_tile + 1u - merged_tiles;
  }
  return sums;
}

template <class F> void for_each_index(const strided_range& indices, F&& visit_index) {
  for (size_t i = 0; i < indices.count; ++i) visit_index(indices.first + i * indices.step);
}

}  // namespace

// Converts a pair of pixel indices into offsets. It is linear in both indices, so it also converts
// the distances between pixels, and offsets can be added up.
mac_offsets factor_offsets::make_mac_offsets(size_t output_pixel, size_t input_pixel) const {
  // The vector offset belongs to the operand in the lanes. If that is the input, the two indices
  // trade places.
  if (!strides_.are_outputs_in_lanes) std::swap(output_pixel, input_pixel);
  return {static_cast<int32_t>(output_pixel * strides_.vector_stride),
          static_cast<int32_t>(input_pixel * strides_.scalar_stride)};
}

// The strip key contains neither the subset nor the taps. Callers must pass the same ones for the
// lifetime of the object, or lists of other weights would be reused.
void factor_offsets::build_mac_lists(const weight_subset& subset, range taps, const pixel_strip& strip) {
  const pixel_area &outputs = strip.output_area, &inputs = strip.input_area;
  // Keeps the lists of the previous strip of pixels if this strip has the same offsets. In large images, most strips
  // have the same offsets, since rows are distributed to eight partial sums in turn. In small images, all images but
  // the first have the same offsets.
  const window_axis& axis = shape_.y_axis;
  // The number of input rows that the outputs read without padding. With step 2 and a span of 3, 4
  // output rows cover 3 * 2 + 3 = 9 input rows. Fewer rows in the input area mean that the window
  // reaches over an edge.
  const auto covered_rows = (length(outputs.rows) - 1) * static_cast<size_t>(axis.step) +
                            static_cast<size_t>(window_span(axis));
  const bool has_no_padding = length(inputs.rows) == covered_rows;
  const size_t row_period = is_image_major(subset.order) ? 8 : 1;
  // Without padding, only the position of the first row within the period matters: strips that
  // start at rows 8 and 16 have equal keys. With padding, the valid rows depend on the exact row.
  // The first image isn't part of the key, only the number of images.
  const std::array strip_key = {length(outputs.images),
                                has_no_padding ? outputs.rows.begin % row_period : outputs.rows.begin,
                                length(outputs.rows), length(inputs.rows), outputs.columns.begin, outputs.columns.end,
                                strip.pass, size_t{strip.is_first}, size_t{strip.starts_sums},
                                size_t{strip.finishes_sums}};
  if (!tap_ends_.empty() && strip_key == strip_key_) return;
  strip_key_ = strip_key;
  mac_list_.clear(), patterns_.clear(), partial_sums_.clear(), tap_ends_.clear();
  // The plan is the same for all taps, so it is made once and copied for each of them.
  std::vector<partial_sum> partial_sums = plan_merged_sums(subset.order, !strip.is_first);
  // Partial sums that continue in the next strip of pixels are stored in separate tiles, after the total of the
  // previous images. Partial sums that are merged in this strip reuse tiles.
  if (!strip.finishes_sums) partial_sums.resize(persistent_sum_count(subset.order));
  // A strip in the middle loads partial sum i from tile 1 + i and stores it there again without
  // merging. The strip that finishes the sums loads from these tiles too, but keeps the planned
  // result tiles and merges.
  for (size_t i = 0; i < persistent_sum_count(subset.order); ++i) {
    if (!strip.starts_sums) partial_sums[i].initial_tile_index = static_cast<int16_t>(1 + i);
    if (!strip.finishes_sums)
      partial_sums[i].result_tile_index = static_cast<uint16_t>(1 + i), partial_sums[i].merged_tile_count = 0;
  }
  for (size_t tap = taps.begin; tap < taps.end; ++tap) {
    build_tap_mac_list(partial_sums, subset, tap, strip);
    // The partial sums of a tap are contiguous and start at the end of the previous tap.
    tap_ends_.push_back(partial_sums_.size());
  }
}

void factor_offsets::build_tap_mac_list(const std::vector<partial_sum>& partial_sums, const weight_subset& subset,
                                        size_t tap, const pixel_strip& strip) {
  const auto window_width = static_cast<size_t>(shape_.x_axis.window_size);
  const pixel_area &outputs = strip.output_area, &inputs = strip.input_area;
  // Taps are numbered in row-major order: in a window of width 5, tap 7 is in row 1 and column 2.
  // The valid outputs are those for which this tap reads a pixel inside the image.
  const range valid_rows = valid_outputs_for_tap(shape_.y_axis, tap / window_width),
              valid_columns = valid_outputs_for_tap(shape_.x_axis, tap % window_width);
  // Clamping end_row to first_row makes the range empty if the strip has no valid rows. Otherwise,
  // the subtraction below could wrap.
  const size_t first_row = std::max(valid_rows.begin, outputs.rows.begin),
               end_row = std::max(first_row, std::min(valid_rows.end, outputs.rows.end));
  for (size_t sum_index = 0; sum_index < partial_sums.size(); ++sum_index) {
    partial_sum sum = partial_sums[sum_index];
    // Row numbers are relative to the first valid output row of the tap, not to the strip, so they
    // don't depend on where strips begin.
    const pixel_grids grids = pixels_of_partial_sum(subset, sum_index, length(valid_rows),
                                                    {first_row - valid_rows.begin, end_row - valid_rows.begin},
                                                    length(valid_columns), strip.pass);
    if (!grids.empty()) {
      // Grid positions are relative to the valid outputs, so their start is added to get positions
      // in the image.
      const size_t image = outputs.images.begin, first_output_row = valid_rows.begin + grids[0].rows.first,
                   first_output_column = valid_columns.begin + grids[0].columns.first;
      const mac_offsets first_pixel =
          make_mac_offsets(outputs.pixel_index(image, first_output_row, first_output_column),
                           inputs.pixel_index(image, input_index(shape_.y_axis, first_output_row, tap / window_width),
                                              input_index(shape_.x_axis, first_output_column, tap % window_width)));
      // Adding another pattern can invalidate this reference, so its values are copied right away.
      const mac_pattern& shared_pattern = find_or_add_pattern(subset.order, grids, strip);
      sum.vector_offset = first_pixel.vector_offset, sum.scalar_offset = first_pixel.scalar_offset,
      sum.first_mac = shared_pattern.first_mac, sum.mac_count = shared_pattern.mac_count;
    }
    // Empty partial sums are needed in the first strip to initialize their tiles and in the last
    // strip to merge. In other strips, they would store a tile unchanged, so they are skipped.
    if (!grids.empty() || strip.starts_sums || strip.finishes_sums) partial_sums_.push_back(sum);
  }
}

const factor_offsets::mac_pattern& factor_offsets::find_or_add_pattern(gradient_order order, pixel_grids grids,
                                                                       const pixel_strip& strip) {
  const size_t first_row = grids[0].rows.first, first_column = grids[0].columns.first;
  // After this, equal grids mean equal offsets, wherever the partial sum starts. A later grid can
  // start before the first one. The unsigned difference then wraps, and the conversion to int32_t
  // makes it negative again, for example 2 - 6 = -4.
  for (pixel_grid& grid : grids) grid.rows.first -= first_row, grid.columns.first -= first_column;
  const auto existing_pattern =
      std::ranges::find_if(patterns_, [&](const mac_pattern& pattern) { return pattern.grids == grids; });
  if (existing_pattern != patterns_.end()) return *existing_pattern;

  const size_t first_mac = mac_list_.size(), image_count = length(strip.output_area.images);
  size_t mac_count = 0;
  for (const pixel_grid& grid : grids) mac_count += image_count * grid.rows.count * grid.columns.count;
  patterns_.push_back({grids, static_cast<uint32_t>(first_mac), static_cast<uint32_t>(mac_count)});
  // Resizing can move the list, so the pointer is taken afterwards, and patterns store an index
  // instead of a pointer.
  mac_list_.resize(first_mac + mac_count + pixel_prefetch_distance);
  mac_offsets* next_mac = mac_list_.data() + first_mac;
  const pixel_area &outputs = strip.output_area, &inputs = strip.input_area;
  // The distances to the next image, output row and output column. One output row corresponds to
  // `step` input rows, so with step 2 the input offset advances by two packed rows.
  const mac_offsets image_step = make_mac_offsets(outputs.image_stride(), inputs.image_stride()),
                    row_step = make_mac_offsets(outputs.row_stride(),
                                                static_cast<size_t>(shape_.y_axis.step) * inputs.row_stride()),
                    column_step = make_mac_offsets(1, static_cast<size_t>(shape_.x_axis.step));
  const auto multiply_offsets = [](size_t factor, mac_offsets offsets) {
    return mac_offsets{static_cast<int32_t>(factor) * offsets.vector_offset,
                       static_cast<int32_t>(factor) * offsets.scalar_offset};
  };
  const auto add_offsets = [](mac_offsets a, mac_offsets b) {
    return mac_offsets{a.vector_offset + b.vector_offset, a.scalar_offset + b.scalar_offset};
  };
  // Row-major orders visit a pixel in all images before the next pixel, so the outer loop runs
  // once. Other orders finish an image first. With 4 images and 6 pixels, both write 24 offsets.
  const size_t images_at_once = is_row_major(order) ? image_count : 1;
  for (size_t first_image = 0; first_image < image_count; first_image += images_at_once)
    for (const pixel_grid& grid : grids)
      for_each_index(grid.rows, [&](size_t y) {
        const mac_offsets row_start =
            add_offsets(multiply_offsets(first_image, image_step), multiply_offsets(y, row_step));
        for_each_index(grid.columns, [&](size_t x) {
          mac_offsets offsets = add_offsets(row_start, multiply_offsets(x, column_step));
          for (size_t image = 0; image < images_at_once; ++image, offsets = add_offsets(offsets, image_step))
            *next_mac++ = offsets;
        });
      });
  // After its last MAC, a partial sum prefetches the first operands of the next partial sum. In large images, that one
  // usually starts one row further down.
  const mac_offsets next_sum_offset = order == gradient_order::interleaved_8x8 ? row_step : mac_offsets{};
  // Reads only the first mac_count entries, which are already written. If there are fewer than the
  // prefetch distance, the last one is repeated: 3 MACs give the indices 0, 1, 2, 2 and so on.
  // mac_count must be at least 1, since mac_count - 1 would wrap otherwise.
  for (size_t i = 0; i < pixel_prefetch_distance; ++i)
    *next_mac++ = add_offsets(mac_list_[first_mac + std::min(i, mac_count - 1)], next_sum_offset);
  return patterns_.back();
}

}  // namespace velt
