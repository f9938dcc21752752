// Convolutions with output channels in the SIMD lanes. Sums 32 output channels for a few positions at a time. The input
// is first copied (staged) to a buffer in which the channels of a position are contiguous.
#include "foundation/checked.h"
#include "foundation/config.h"
#include "foundation/thread_scratch.h"
#include "foundation/work_split.h"
#include "kernels/convolution/algorithms.h"
#include "kernels/convolution/base_tiled_convolution.h"
#include "kernels/convolution/weights.h"
#include "platform/parallel.h"

#include <algorithm>
#include <atomic>
#include <cmath>

namespace velt {
namespace {

constexpr size_t max_subset_positions = 256;           // maximum positions that are summed at a time, if positions use
                                                       // different weights
// The maximum input of a tile, in floats. This is twice what fits into L2: the input is read slowly enough to be loaded
// from L3 again, whereas smaller tiles would copy more input rows twice, and use each loaded weight for fewer
// positions.
constexpr size_t max_staged_tile_floats = 2 * max_tile_input_floats;

// --- Tiles -------------------------------------------------------------------------------------------

// Returns the number of input elements from the first window of `outputs` adjacent outputs to the end of the last one.
size_t input_span(const window_axis& axis, size_t outputs, int64_t input_dilation) {
  const int64_t dilated_span = (static_cast<int64_t>(outputs) - 1) * axis.step + window_span(axis);
  return ceil_div(static_cast<size_t>(dilated_span), static_cast<size_t>(input_dilation));
}

// Returns a tiling with tiles of `images` x `rows` x `columns` output positions, and the size of the input that is
// copied for a tile: all rows and columns under its windows. If padding is skipped, the copy has no more rows and
// columns than the input.
output_tiling make_tiling(const convolution& conv, size_t images, size_t rows, size_t columns, bool skips_padding) {
  const auto staged_span = [&](const window_axis& axis, size_t outputs, int64_t input_dilation) {
    const size_t length = input_span(axis, outputs, input_dilation);
    return skips_padding ? std::min(length, static_cast<size_t>(axis.in_size)) : length;
  };
  return {.tile_images = images,
          .tile_rows = rows,
          .tile_columns = columns,
          .staged_rows = staged_span(conv.y_axis, rows, conv.input_row_dilation),
          .staged_columns = staged_span(conv.x_axis, columns, conv.input_column_dilation),
          .position_stride = padded_position_stride(conv.input_channels),
          .skips_padding = skips_padding};
}

// Returns the maximum number of floats that are copied from the input for a tile. The remaining floats in the buffer
// are padding, which is rarely read if there is much of it.
size_t staged_input_floats(const convolution& conv, const output_tiling& tiling) {
  const auto input_height = static_cast<size_t>(undilated_length(conv.y_axis, conv.input_row_dilation));
  const auto input_width = static_cast<size_t>(undilated_length(conv.x_axis, conv.input_column_dilation));
  return tiling.tile_images * std::min(tiling.staged_rows, input_height) *
         std::min(tiling.staged_columns, input_width) * tiling.position_stride;
}

// Returns the average number of products per result, without products with the zeros of dilated input.
size_t average_macs_per_output(const convolution& conv) {
  const int64_t phases_per_window = std::min(conv.input_row_dilation, conv.y_axis.window_size) *
                                    std::min(conv.input_column_dilation, conv.x_axis.window_size);
  return ceil_div(conv.weights_per_output(), static_cast<size_t>(phases_per_window));
}

// Returns the estimated time of a thread for a tile: for copying the input, adding products and storing results. The
// unit is the time of 32 multiply-accumulates.
size_t estimate_tile_cost(const convolution& conv, const output_tiling& tiling, size_t panels) {
  constexpr size_t packed_weight_cost = 3, unpacked_weight_cost = 10;  // for loading a weight for the first time
  constexpr size_t position_write_cost = 16;
  constexpr size_t shared_plane_cost = 400;              // if other threads write other rows of an output plane
  const size_t weight_cost = conv.has_weight_panels ? packed_weight_cost : unpacked_weight_cost;
  const size_t panel_cost = weight_cost * conv.weights_per_output() +
                            tiling.position_count() * (average_macs_per_output(conv) + position_write_cost);
  const bool splits_images = tiling.tile_rows < conv.output_height();
  const size_t sharing_cost = splits_images ? panels * panel_width * shared_plane_cost : 0;
  return tiling.staged_floats() / 3 + sharing_cost + panels * panel_cost;
}

// Returns the number of images in a tile: several if images are small. Several images must not have more than
// max_subset_positions positions together: count_rows_at_once ignores the number of images, so the arrays in
// compute_subset_sums would overflow.
size_t images_per_tile(const convolution& conv) {
  return std::min(conv.images, ceil_div(max_tile_positions / 2, conv.output_plane_size()));
}

size_t useful_thread_count(const convolution& conv) {
  const size_t results = conv.images * conv.all_output_channels() * conv.output_plane_size();
  const bool is_parallel = results * average_macs_per_output(conv) >= 2 * min_task_macs;
  return is_parallel ? available_threads(resolve_thread_count(conv.threads)) : 1;
}

// Chooses the size of the tiles so that all threads finish at the same time, and few input rows are copied for two
// tiles.
class tiling_planner {
 public:
  tiling_planner(const convolution& conv, bool skips_padding)
      : conv_(conv), skips_padding_(skips_padding), threads_(useful_thread_count(conv)),
        panels_(ceil_div(conv.output_channels, panel_width)), tile_columns_(choose_tile_columns()) {}

  // Compares tiles of several images, of a whole image, and of ever fewer rows.
  output_tiling choose_tiling() {
    const size_t height = conv_.output_height();
    for (size_t images = images_per_tile(conv_); images > 1; --images) consider_tiles(images, height);
    size_t previous_rows = 0;
    for (size_t row_splits = 1; row_splits <= height; ++row_splits) {
      // With more tiles than that, only more input rows would be copied twice. But tiles have to fit into the caches,
      // and min_cost_ is SIZE_MAX until they do.
      const bool has_enough_tiles = row_splits > 4 * threads_;
      if (has_enough_tiles && min_cost_ != SIZE_MAX) break;
      const size_t tile_rows = ceil_div(height, row_splits);
      if (tile_rows != previous_rows) consider_tiles(1, tile_rows);
      previous_rows = tile_rows;
    }
    return best_;
  }

 private:
  size_t choose_tile_columns() const {
    const size_t width = conv_.output_width();
    size_t columns = ceil_div(width, ceil_div(width, max_tile_positions));
    const auto fits_cache = [&] {
      return staged_input_floats(conv_, make_tiling(conv_, 1, 1, columns, skips_padding_)) <= max_staged_tile_floats;
    };
    while (columns > narrow_tile_columns && !fits_cache()) columns = (columns + 1) / 2;
    return columns;
  }

  void consider_tiles(size_t images, size_t tile_rows) {
    const output_tiling tiling = make_tiling(conv_, images, tile_rows, tile_columns_, skips_padding_);
    const bool can_be_smaller = images > 1 || tile_rows > 1;
    if (can_be_smaller && staged_input_floats(conv_, tiling) > max_staged_tile_floats) return;
    size_t panels_per_task = panels_;
    consider_tasks(tiling, panels_per_task);
    // Several threads can compute different panels of the same tile.
    while (threads_ > 1 && panels_per_task > 1) {
      panels_per_task = (panels_per_task + 1) / 2;
      consider_tasks(tiling, panels_per_task);
    }
  }

  void consider_tasks(const output_tiling& tiling, size_t panels_per_task) {
    const size_t tile_count = ceil_div(conv_.images, tiling.tile_images) *
                              ceil_div(conv_.output_height(), tiling.tile_rows) *
                              ceil_div(conv_.output_width(), tiling.tile_columns) * conv_.groups;
    const size_t channel_splits = ceil_div(panels_, panels_per_task);
    const size_t cost = estimate_time_of_chunks(tile_count * channel_splits, threads_) *
                        estimate_tile_cost(conv_, tiling, panels_per_task);
    if (cost >= min_cost_) return;
    min_cost_ = cost;
    best_ = tiling;
    best_.channel_splits = channel_splits;
  }

  const convolution& conv_;
  const bool skips_padding_;
  const size_t threads_, panels_, tile_columns_;
  output_tiling best_;
  size_t min_cost_ = SIZE_MAX;
};

// --- Positions that use the same weights -------------------------------------------------------------

// Output positions whose sums use the same weights. All positions are a single subset, unless the input is dilated or
// padding is skipped.
struct position_subset {
  output_subset row_subset, column_subset;
  size_t mac_count;                      // products that are added for a result
};
call_vector<position_subset> combine_subsets(const convolution& conv, const call_vector<output_subset>& row_subsets,
                                             const call_vector<output_subset>& column_subsets) {
  call_vector<position_subset> subsets;
  for (const output_subset& rows : row_subsets)
    for (const output_subset& columns : column_subsets) {
      const auto taps = static_cast<size_t>(rows.axis.window_size * columns.axis.window_size);
      subsets.push_back({.row_subset = rows, .column_subset = columns, .mac_count = conv.input_channels * taps});
    }
  return subsets;
}

// The output positions, grouped by the weights that they use if products with padding are skipped. `subsets` is empty
// if skipping these products isn't faster.
struct unpadded_subsets {
  call_vector<position_subset> subsets;
  call_vector<size_t> unused_taps;       // taps that are in the padding for all positions
};

// Whether skipping padding can be faster. With few input channels, listing the MACs takes longer than skipping padding
// saves.
bool can_skip_padding(const convolution& conv) {
  return conv.input_channels >= 32 && !has_input_dilation(conv) && conv.initial_sum == sum_start::zero;
}

// Returns the taps that no subset of the output positions uses, because they are in the padding for all positions. Tap
// i is in row i / width and column i % width of the kernel.
call_vector<size_t> find_unused_taps(const convolution& conv, const call_vector<position_subset>& subsets) {
  call_vector<bool> used_taps(conv.tap_count());
  for (const position_subset& subset : subsets) {
    const output_subset &rows = subset.row_subset, &columns = subset.column_subset;
    for (int64_t k = 0; k < rows.axis.window_size; ++k) {
      // The taps of a subset are adjacent, since the input isn't dilated: see can_skip_padding.
      const size_t first_tap = rows.tap_index(k) * conv.kernel_width() + columns.first_tap;
      std::fill_n(used_taps.begin() + static_cast<ptrdiff_t>(first_tap), columns.axis.window_size, true);
    }
  }
  call_vector<size_t> unused_taps;
  for (size_t tap = 0; tap < used_taps.size(); ++tap)
    if (!used_taps[tap]) unused_taps.push_back(tap);
  return unused_taps;
}

// Whether skipping padding has a shorter estimated time. The unit is the time of 32 multiply-accumulates (MACs).
bool is_faster_without_padding(const convolution& conv, const unpadded_subsets& unpadded) {
  // Each kernel call takes as long as if each position had 32 more MACs, and as if there were two more positions. There
  // is a call for each subset in each chunk of positions.
  constexpr size_t call_macs = 32, call_positions = 2;
  // Listing a MAC, or checking an unused weight, takes as long as computing three MACs.
  constexpr size_t listed_mac_cost = 3;
  const size_t images = images_per_tile(conv), position_count = images * conv.output_plane_size();
  const size_t position_chunks = ceil_div(position_count, max_tile_positions);
  const size_t unused_weights = unpadded.unused_taps.size() * conv.input_channels;
  size_t panel_time = listed_mac_cost * unused_weights, listed_mac_count = 0;
  for (const auto& [rows, columns, mac_count] : unpadded.subsets) {
    const size_t positions = images * static_cast<size_t>(rows.axis.out_size * columns.axis.out_size);
    panel_time += (mac_count + call_macs) * (positions + call_positions * position_chunks);
    listed_mac_count += mac_count;
  }
  const size_t planes = ceil_div(conv.images, images) * conv.groups;
  const size_t panels = planes * ceil_div(conv.output_channels, panel_width);
  // Each tile lists the MACs of all subsets, and each thread has at least one tile.
  const size_t list_count = std::max(planes, useful_thread_count(conv));
  const size_t time_without_padding = panels * panel_time + listed_mac_cost * list_count * listed_mac_count;
  const size_t time_with_padding =
      conv.weights_per_output() * (panels * position_count + listed_mac_cost * list_count);
  return time_without_padding < time_with_padding;
}

// Groups the output positions by the weights that they use if padding is skipped. Returns no subsets if skipping
// padding isn't faster.
unpadded_subsets find_unpadded_subsets(const convolution& conv) {
  if (!can_skip_padding(conv)) return {};
  // If the kernel rows are the outermost loop of a sum, each kernel row can have its own subsets. A position then
  // belongs to several subsets, each of which adds the products of one kernel row to its sum. Such subsets are larger.
  // The subsets have to stay in the order of the kernel rows, since their products are added in this order.
  const bool adds_row_by_row = conv.accumulation != accumulation_order::channel_row_column;
  const call_vector<output_subset> row_subsets =
      adds_row_by_row ? group_outputs_for_each_tap(conv.y_axis) : group_outputs_by_valid_taps(conv.y_axis);
  unpadded_subsets unpadded;
  unpadded.subsets = combine_subsets(conv, row_subsets, group_outputs_by_valid_taps(conv.x_axis));
  if (unpadded.subsets.empty()) return {};
  unpadded.unused_taps = find_unused_taps(conv, unpadded.subsets);
  if (!is_faster_without_padding(conv, unpadded)) return {};
  return unpadded;
}

// --- Results -----------------------------------------------------------------------------------------

// The scratch buffers of a thread for a tile.
struct tile_scratch {
  // The copied input, and a buffer for packing a weight panel, unless the weights are packed already.
  float *staged, *weight_panel;
  float *sums, *sum_scratch;             // sum_scratch: a second buffer with the size of `sums`
  mac_offsets* mac_list;                 // multiply-accumulates of all position subsets, one subset after another
  const float** window_ptrs;             // for each position, the start of its window in the copied input
  // number of window_ptrs per position subset, or 0 if all subsets share them
  size_t window_ptr_stride;
};

class panel_convolution : tiled_convolution {
 public:
  // `unpadded` has the position subsets for skipping padding, or no subsets if padding isn't skipped. All positions of
  // a subset use the same weights. Without skipping, there is a subset for each phase of dilated input, or a single
  // one.
  //
  // Also lists the weights that no position uses, since they are only multiplied by padding. If one of them is infinite
  // or NaN, its product with the padding would be NaN, so detect_non_finite_unused_weights multiplies all of them by
  // the same 0. Their offsets are relative to a panel [input channel][tap][32 output channels].
  panel_convolution(const convolution& conv, const unpadded_subsets& unpadded)
      : tiled_convolution(conv, tiling_planner(conv, !unpadded.subsets.empty()).choose_tiling()),
        subsets_(tiling_.skips_padding ? unpadded.subsets
                                       : combine_subsets(conv, split_into_phases(conv.y_axis, conv.input_row_dilation),
                                                         split_into_phases(conv.x_axis, conv.input_column_dilation))) {
    if (unpadded.unused_taps.empty()) return;
    for (const size_t tap : unpadded.unused_taps)
      for (size_t c = 0; c < conv.input_channels; ++c) {
        const size_t weight_offset = (c * conv.tap_count() + tap) * panel_width;
        unused_weight_macs_.push_back({.vector_offset = static_cast<int32_t>(weight_offset), .scalar_offset = 0});
      }
    pad_for_prefetching(unused_weight_macs_);
  }

  // Computes the convolution. Returns false if the results are invalid, because padding was skipped although a weight
  // is infinite or NaN.
  bool try_run() {
    parallel_tiles(average_macs_per_output(conv_), [this](const output_tile& tile) { compute_tile(tile); });
    return are_results_finite_;
  }

 private:
  // Computes the output channels of a tile, one weight panel (32 channels) after another. For each panel, computes as
  // many rows at a time as have their sums in L1. All panels share the copied input, and the lists of
  // multiply-accumulates (MACs). There is a list for each subset of the positions, whose sums use the same weights. All
  // positions are a single subset, unless the input is dilated or padding is skipped.
  void compute_tile(const output_tile& tile) {
    const size_t rows_at_once = count_rows_at_once(tile);
    const tile_scratch scratch = allocate_scratch(tile, tile.position_count() / tile.height() * rows_at_once);
    mac_offsets* mac_list = scratch.mac_list;
    for (const position_subset& subset : subsets_) {
      build_mac_list(subset, mac_list);
      mac_list += subset.mac_count + mac_prefetch_distance;
    }
    stage_windows(tile, scratch);
    const bool is_first_tile = tile.images.begin == 0 && tile.rows.begin == 0 && tile.columns.begin == 0;
    for (size_t panel = tile.panels.begin; panel < tile.panels.end; ++panel) {
      const float* const weights = get_or_pack_panel(conv_, tile.group, panel, scratch.weight_panel);
      // Weights that are always in the padding are only checked: their products would be NaN if they aren't finite.
      if (is_first_tile && !unused_weight_macs_.empty()) detect_non_finite_unused_weights(weights);
      for (size_t y = tile.rows.begin; y < tile.rows.end; y += rows_at_once) {
        output_tile chunk = tile;
        chunk.rows = {y, std::min(y + rows_at_once, tile.rows.end)};
        const float* const* const window_ptrs = scratch.window_ptrs + (y - tile.rows.begin) * tile.width();
        compute_sums(chunk, panel, weights, window_ptrs, scratch);
        write_position_major_sums(chunk, panel, scratch.sums, scratch.sum_scratch);
      }
    }
  }

  // Returns the number of tile rows that are summed together. Each position subset is summed separately, and should
  // have enough positions to fill the registers. So there are more rows if there are several subsets. But the positions
  // of the largest subset, which may have one more row than the others, have to fit into an array of
  // max_subset_positions.
  size_t count_rows_at_once(const output_tile& tile) const {
    const auto row_dilation = static_cast<size_t>(conv_.input_row_dilation);
    const auto column_dilation = static_cast<size_t>(conv_.input_column_dilation);
    const size_t subset_count = std::min(row_dilation, tile.height()) * std::min(column_dilation, tile.width());
    const size_t max_positions = max_tile_positions * std::min<size_t>(subset_count, 4);
    const size_t max_rows_per_subset = max_subset_positions / ceil_div(tile.width(), column_dilation);
    const size_t max_rows =
        std::clamp<size_t>(max_positions / tile.width(), 1, max_rows_per_subset * row_dilation);
    const size_t chunk_count = ceil_div(tile.height(), max_rows);
    return ceil_div(tile.height(), chunk_count);
  }

  // Lists the multiply-accumulates (MACs) for a result at a position of the subset, whose results all use the same
  // weights. The kernel multiplies the 32 output channels of a weight by an input element. So a MAC has the offset of a
  // weight in its panel [input channel][kernel row][kernel column][32], and the offset of the element from the start of
  // the window, in the copied input [row][column][channel]. Repeats the last MAC mac_prefetch_distance times.
  void build_mac_list(const position_subset& subset, mac_offsets* next_mac) const {
    const output_subset &rows = subset.row_subset, &columns = subset.column_subset;
    convolution subset_conv = conv_;
    subset_conv.y_axis.window_size = rows.axis.window_size;
    subset_conv.x_axis.window_size = columns.axis.window_size;
    // Locals, since the compiler would reload members after each store.
    const size_t kernel_height = conv_.kernel_height(), kernel_width = conv_.kernel_width();
    const size_t position_stride = tiling_.position_stride;
    const size_t tap_row_stride = static_cast<size_t>(rows.axis.dilation) * tiling_.staged_columns;
    const auto tap_column_stride = static_cast<size_t>(columns.axis.dilation);
    const auto window_slices = static_cast<size_t>(conv_.z_axis.window_size);
    const size_t channels_per_slice = conv_.input_channels / window_slices;
    for_each_weight(subset_conv, conv_.accumulation, [&](size_t c, size_t tap_row, size_t tap_column) {
      const size_t kernel_row = rows.first_tap + tap_row * rows.tap_stride;
      const size_t kernel_column = columns.first_tap + tap_column * columns.tap_stride;
      const size_t weight_index = (c * kernel_height + kernel_row) * kernel_width + kernel_column;
      const size_t staged_position = tap_row * tap_row_stride + tap_column * tap_column_stride;
      // The copied input has all channels of a slice before those of the next slice.
      const size_t staged_channel =
          window_slices == 1 ? c : c % window_slices * channels_per_slice + c / window_slices;
      *next_mac = {.vector_offset = static_cast<int32_t>(weight_index * panel_width),
                   .scalar_offset = static_cast<int32_t>(staged_position * position_stride + staged_channel)};
      ++next_mac;
    });
    std::fill_n(next_mac, mac_prefetch_distance, next_mac[-1]);
  }

  // Allocates the buffers for a tile, with sums for `position_count` positions. window_ptrs has the address of each
  // position's window in the copied input. If padding is skipped, a position can belong to several subsets (positions
  // that use the same weights), whose windows begin with different taps. So each subset then has its own window_ptrs.
  tile_scratch allocate_scratch(const output_tile& tile, size_t position_count) const {
    const size_t sum_floats = position_count * panel_width;
    const size_t window_ptr_stride = tiling_.skips_padding ? tile.position_count() : 0;
    const size_t window_ptr_count = std::max(tile.position_count(), subsets_.size() * window_ptr_stride);
    size_t mac_count = 0;
    for (const position_subset& subset : subsets_) mac_count += subset.mac_count + mac_prefetch_distance;
    const auto [staged, weight_panel, sums, sum_scratch, mac_list, window_ptrs] =
        scratch_arrays({tiling_.staged_floats(), panel_scratch_floats(conv_), sum_floats, sum_floats,
                        mac_count * sizeof(mac_offsets) / sizeof(float),
                        window_ptr_count * sizeof(float*) / sizeof(float)});
    return {.staged = staged,
            .weight_panel = weight_panel,
            .sums = sums,
            .sum_scratch = sum_scratch,
            .mac_list = reinterpret_cast<mac_offsets*>(mac_list),
            .window_ptrs = reinterpret_cast<const float**>(window_ptrs),
            .window_ptr_stride = window_ptr_stride};
  }

  // Computes the sums of the output channels in a weight panel, for all positions of a tile. `window_ptrs` has the
  // address of each position's window in the copied input, beginning with the first position of `tile`. A result is a
  // single sum, or has a partial sum for each input channel: see for_each_partial_sum. The second and further partial
  // sums are computed in scratch.sum_scratch, and added to the first one.
  void compute_sums(const output_tile& tile, size_t panel, const float* weights, const float* const* window_ptrs,
                    const tile_scratch& scratch) {
    if (has_input_dilation(conv_) || tiling_.skips_padding)
      return compute_subset_sums(tile, panel, weights, window_ptrs, scratch);
    const size_t sum_floats = tile.position_count() * panel_width, active_lanes = channels_in_panel(panel);
    // Initial values also clear the unused lanes.
    const bool has_initial_value = conv_.initial_sum != sum_start::zero || active_lanes < panel_width;
    if (has_initial_value) initialize_sums(tile, panel, scratch.sums);
    for_each_partial_sum(conv_, subsets_.front().mac_count, [&](size_t first_mac, size_t mac_count) {
      const bool is_first_sum = first_mac == 0;
      kernels_.add_outer_products({.vectors = weights,
                                   .scalars = window_ptrs,
                                   .column_count = tile.position_count(),
                                   .mac_list = scratch.mac_list + first_mac,
                                   .mac_count = mac_count,
                                   .sums = is_first_sum ? scratch.sums : scratch.sum_scratch,
                                   .accumulate = is_first_sum && has_initial_value,
                                   .active_lanes = active_lanes});
      if (is_first_sum) return;
      for (size_t i = 0; i < sum_floats; ++i) scratch.sums[i] += scratch.sum_scratch[i];
    });
  }

  // Computes the sums of the output channels in a weight panel like compute_sums, but one subset of the positions after
  // another, since each subset uses other weights. If padding is skipped, a position can be in several subsets, and its
  // window begins with another tap in each of them. So each subset has window_ptrs of its own then.
  void compute_subset_sums(const output_tile& tile, size_t panel, const float* weights, const float* const* window_ptrs,
                           const tile_scratch& scratch) {
    // Positions whose windows contain no input are in no subset, and keep these initial values.
    initialize_sums(tile, panel, scratch.sums);
    // The multiply-accumulates (MACs) for a result of the first subset. Those of the next subsets follow.
    const mac_offsets* mac_list = scratch.mac_list;
    for (const position_subset& subset : subsets_) {
      // For each position of the subset, the start of its window in the copied input, and its 32 sums.
      const float* scalars[max_subset_positions];
      float* sums[max_subset_positions];
      size_t position_count = 0;
      for_each_position(tile, subset, [&](size_t index_in_tile, size_t /*row*/, size_t /*column*/) {
        scalars[position_count] = window_ptrs[index_in_tile];
        sums[position_count] = scratch.sums + index_in_tile * panel_width;
        ++position_count;
      });
      if (position_count > 0) {
        kernels_.add_outer_products({.vectors = weights,
                                     .scalars = scalars,
                                     .column_count = position_count,
                                     .mac_list = mac_list,
                                     .mac_count = subset.mac_count,
                                     .sums = nullptr,  // replaced by column_sums, since positions may not be adjacent
                                     .accumulate = true,
                                     .column_sums = sums,
                                     .active_lanes = channels_in_panel(panel)});
        // All positions of the subset use the same weights, so the first sums show if one is infinite or NaN. The layer
        // is then computed again with padding.
        if (tiling_.skips_padding) detect_non_finite_sums(sums[0]);
      }
      // Each list ends with copies of its last MAC, because the kernel prefetches the operands of later MACs.
      mac_list += subset.mac_count + mac_prefetch_distance;
      window_ptrs += scratch.window_ptr_stride;          // 0 if all subsets share the window_ptrs
    }
  }

  // Marks the results as invalid if a sum is infinite or NaN. If a weight is infinite or NaN, so are all sums that use
  // it.
  void detect_non_finite_sums(const float* sums) {
    if (!std::all_of(sums, sums + panel_width, [](float sum) { return std::isfinite(sum); }))
      are_results_finite_ = false;
  }

  // Marks the results as invalid if a weight that is always in the padding is infinite or NaN. Multiplies these weights
  // by 0 and checks the sum. Called for the first tile only.
  void detect_non_finite_unused_weights(const float* weights) {
    const float zero = 0;
    const float* const scalars = &zero;
    float sums[panel_width];
    kernels_.add_outer_products({.vectors = weights,
                                 .scalars = &scalars,
                                 .column_count = 1,
                                 .mac_list = unused_weight_macs_.data(),
                                 .mac_count = unused_weight_macs_.size() - mac_prefetch_distance,
                                 .sums = sums});
    detect_non_finite_sums(sums);
  }

  // Calls visit_position(index in the tile, row, column) for all positions of a tile that belong to a subset. A subset
  // has the positions whose sums use the same weights, such as every second row and column of the output.
  template <class F>
  static void for_each_position(const output_tile& tile, const position_subset& subset, F&& visit_position) {
    const output_subset &rows = subset.row_subset, &columns = subset.column_subset;
    const size_t first_row = rows.first_output_at_or_after(tile.rows.begin);
    const size_t first_column = columns.first_output_at_or_after(tile.columns.begin);
    const size_t end_row = std::min(tile.rows.end, rows.end_output());
    const size_t end_column = std::min(tile.columns.end, columns.end_output());
    size_t first_position = 0;           // of an image
    for (size_t image = tile.images.begin; image < tile.images.end; ++image) {
      for (size_t y = first_row; y < end_row; y += rows.output_stride)
        for (size_t x = first_column; x < end_column; x += columns.output_stride)
          visit_position(first_position + (y - tile.rows.begin) * tile.width() + x - tile.columns.begin, y, x);
      first_position += tile.height() * tile.width();
    }
  }

  // Sets the sums of all positions to the initial values of the channels in a panel, and those of unused lanes to 0.
  void initialize_sums(const output_tile& tile, size_t panel, float* sums) const {
    const size_t first_channel = tile.group * conv_.output_channels + panel * panel_width;
    std::fill_n(sums, panel_width, 0.0f);
    for (size_t c = 0; c < channels_in_panel(panel); ++c) sums[c] = channel_initial_sum(conv_, first_channel + c);
    for (size_t i = 1; i < tile.position_count(); ++i) std::copy_n(sums, panel_width, sums + i * panel_width);
  }

  // Copies the input of a tile to the buffer `staged`, and stores the address of each position's window in window_ptrs:
  // where the first element of the window is in the copied input.
  void stage_windows(const output_tile& tile, const tile_scratch& scratch) const {
    const size_t image_floats = tiling_.staged_floats() / tiling_.tile_images;
    const size_t positions_per_image = tile.height() * tile.width();
    for (size_t i = tile.images.begin; i < tile.images.end; ++i)
      stage_input(tile, i, tiling_.staged_rows, tiling_.staged_columns,
                  scratch.staged + (i - tile.images.begin) * image_floats);
    // The first copied input row and column. They are negative if the copy begins with padding.
    const size_t first_row = tile.rows.begin, first_column = tile.columns.begin;
    const int64_t first_input_row = first_input_index(without_skipped_padding(conv_.y_axis, first_row), first_row,
                                                      conv_.input_row_dilation);
    const int64_t first_input_column = first_input_index(without_skipped_padding(conv_.x_axis, first_column),
                                                         first_column, conv_.input_column_dilation);
    const float** window_ptrs = scratch.window_ptrs;
    for (const position_subset& subset : subsets_) {
      for_each_position(tile, subset, [&](size_t i, size_t y, size_t x) {
        const auto row = static_cast<size_t>(window_start(subset.row_subset, y) - first_input_row);
        const auto column = static_cast<size_t>(window_start(subset.column_subset, x) - first_input_column);
        const size_t staged_position = row * tiling_.staged_columns + column;
        window_ptrs[i] =
            scratch.staged + i / positions_per_image * image_floats + staged_position * tiling_.position_stride;
      });
      window_ptrs += scratch.window_ptr_stride;          // 0 if each position is in a single subset
    }
  }

  // Returns the first input element under the window of an output, which is an index in the original axis.
  static int64_t window_start(const output_subset& subset, size_t output) {
    return first_input_index(subset.axis, (output - subset.first_output) / subset.output_stride);
  }

  const convolution_kernels& kernels_ = select_kernels_for_cpu(convolution_table);
  const call_vector<position_subset> subsets_;
  call_vector<mac_offsets> unused_weight_macs_;  // multiply-accumulates of the weights in unpadded_subsets::unused_taps
  std::atomic<bool> are_results_finite_ = true;
};

// --- Estimated times ---------------------------------------------------------------------------------

// Both fractions are 1, unless padding is skipped and windows are mostly padding. taps: the average fraction of a
// window's taps that are inside the input, which have to be multiplied. weights: the fraction of the weights that at
// least one window uses, which have to be loaded. With 20 taps, 1 input element and 3 results, for example, each window
// has 1 of 20 taps in the input, but the 3 windows use 3 of 20 weights.
struct non_padding_fractions { float taps = 1, weights = 1; };
non_padding_fractions find_non_padding_fractions(const convolution& conv) {
  non_padding_fractions fractions;
  if (!can_skip_padding(conv) || !is_mostly_padding(conv)) return fractions;
  for (const window_axis& axis : {conv.y_axis, conv.x_axis}) {
    if (axis.window_size <= axis.in_size || axis.in_size < 1) continue;
    const auto used_taps = static_cast<float>(axis.in_size + axis.out_size - 1);
    const auto window_length = static_cast<float>(axis.window_size * axis.dilation);
    fractions.taps *= estimate_non_padding_tap_fraction(axis);
    fractions.weights *= std::min(1.0f, used_taps / window_length);
  }
  return fractions;
}

// Returns the estimated time in nanoseconds: for copying the input, and for the products, position by position and
// weight panel by weight panel.
float estimate_many_outputs_time(const convolution& conv, const layer_size& size) {
  // Measured times in nanoseconds. Those for a position are for 32 output channels. With dilated input, most positions
  // in the windows are zeros, which are neither copied nor multiplied.
  constexpr float row_staging_time = 32, element_staging_time = 0.13f, weight_packing_time = 0.08f;
  constexpr float position_write_time = 11, image_time = 350, layer_time = 175;
  const auto dilation = static_cast<float>(conv.input_row_dilation * conv.input_column_dilation);
  const auto rows = static_cast<float>(conv.y_axis.in_size), columns = static_cast<float>(conv.x_axis.in_size);
  const float staging_time =
      row_staging_time * rows + element_staging_time * size.input_channels * rows * columns / dilation;

  const non_padding_fractions non_padding = find_non_padding_fractions(conv);
  float mac_time = 0.31f, weight_load_time = 0;
  // find_non_padding_fractions returns 1 for layers with less padding.
  const bool are_windows_mostly_padding = non_padding.taps < 1;
  if (are_windows_mostly_padding) {
    // Each position has other taps inside the input, so loaded weights aren't reused for several positions.
    constexpr float max_cached_weights = 2048;           // per output channel, for which panels stay in the caches
    mac_time = 0.7f;
    constexpr float uncached_weight_time = 3.8f;
    const float uncached_weights =
        std::max(0.0f, non_padding.weights * size.weights_per_output - max_cached_weights);
    weight_load_time = uncached_weight_time * uncached_weights;
  }
  const float position_time =
      mac_time * non_padding.taps * size.weights_per_output / dilation + position_write_time;
  const float panel_time = size.output_positions * position_time + weight_load_time;
  return size.images_times_groups * (staging_time + size.panels * panel_time + image_time) +
         weight_packing_time * size.floats_to_pack + layer_time;
}

// Computes a convolution without the products with padding. Returns false if that isn't faster, or if the results are
// invalid because a weight is infinite or NaN.
bool try_convolve_unpadded(const convolution& conv) {
  const unpadded_subsets unpadded = find_unpadded_subsets(conv);
  return !unpadded.subsets.empty() && panel_convolution(conv, unpadded).try_run();
}
void convolve_padded(const convolution& conv) { panel_convolution(conv, {}).try_run(); }
void convolve_dilation_phase(const convolution& conv) {
  if (!try_convolve_unpadded(conv)) convolve_padded(conv);
}

void convolve_many_outputs(const convolution& conv) {
  // If the input of a whole image fits into a tile, skips padding in the whole convolution. Splitting dilated rows into
  // several convolutions first would only load the weights more often.
  constexpr size_t images = 1;
  constexpr bool skips_padding = true;
  const output_tiling image_tiling =
      make_tiling(conv, images, conv.output_height(), conv.output_width(), skips_padding);
  const bool fits_into_tile = staged_input_floats(conv, image_tiling) <= max_staged_tile_floats;
  if (!fits_into_tile) return convolve_dilation_phases(conv, convolve_dilation_phase);
  if (!try_convolve_unpadded(conv)) convolve_dilation_phases(conv, convolve_padded);
}

}  // namespace

constexpr convolution_algorithm many_outputs = {
    .name = "many outputs",
    .compute = convolve_many_outputs,
    .traits = supports_all | uses_weight_panels | applies_normalization,
    .estimate_time = estimate_many_outputs_time};

}  // namespace velt
