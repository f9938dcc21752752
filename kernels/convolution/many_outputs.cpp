// Convolutions with output channels in the SIMD lanes. Sums 32 output channels for a few positions at a time. The input
// is first copied (staged) to a buffer in which the channels of a position are contiguous.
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
#include <utility>
#include <vector>

namespace velt {
namespace {

constexpr size_t max_subset_positions = 256;           // maximum positions that are summed at a time, if positions use
                                                       // different weights
// The maximum input of a tile, in floats. This is twice what fits into L2: the input is read slowly enough to be loaded
// from L3 again, whereas smaller tiles would copy more input rows twice, and use each loaded weight for fewer
// positions.
constexpr size_t max_staged_tile_floats = 2 * max_tile_input_floats;

size_t input_span(const window_axis& axis, size_t outputs, int64_t input_dilation) {
  return ceil_div((outputs - 1) * static_cast<size_t>(axis.step) + static_cast<size_t>(window_span(axis)),
                   static_cast<size_t>(input_dilation));
}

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
          // Avoids distances that are a multiple of 1024 bytes, which would map all positions to the same cache sets.
          .position_stride = conv.input_channels % 256 ? conv.input_channels : conv.input_channels + 16,
          .skips_padding = skips_padding};
}

// Returns the maximum number of floats that are copied from the input for a tile. The remaining floats in the buffer
// are padding, which is rarely read if there is much of it.
size_t staged_input_floats(const convolution& conv, const output_tiling& tiling) {
  const auto input_length = [](const window_axis& axis, int64_t input_dilation) {
    return static_cast<size_t>(undilated_length(axis, input_dilation));
  };
  return tiling.tile_images * std::min(tiling.staged_rows, input_length(conv.y_axis, conv.input_row_dilation)) *
         std::min(tiling.staged_columns, input_length(conv.x_axis, conv.input_column_dilation)) *
         tiling.position_stride;
}

// Returns the average number of products per result, without products with the zeros of dilated input.
size_t average_macs_per_output(const convolution& conv) {
  const auto phases_per_window = std::min(conv.input_row_dilation, conv.y_axis.window_size) *
                             std::min(conv.input_column_dilation, conv.x_axis.window_size);
  return ceil_div(conv.weights_per_output(), static_cast<size_t>(phases_per_window));
}

// Returns the estimated time of a thread for a tile: for copying the input, adding products and storing results. The
// unit is the time of 32 multiply-accumulates.
// - A weight costs as much as three positions when it is loaded for the first time, or as much as ten if it has to be
//   packed.
// - An output plane costs 400 units if other threads write other rows of it.
size_t estimate_tile_cost(const convolution& conv, const output_tiling& tiling, size_t panels) {
  const bool splits_images = tiling.tile_rows < static_cast<size_t>(conv.y_axis.out_size);
  return tiling.staged_floats() / 3 + splits_images * panels * panel_width * 400 +
         panels * ((conv.has_weight_panels ? 3 : 10) * conv.weights_per_output() +
                   tiling.position_count() * (average_macs_per_output(conv) + 16));
}

// Returns the number of images in a tile: several if images are small.
size_t images_per_tile(const convolution& conv) {
  return std::min(conv.images,
                  ceil_div(max_tile_positions / 2, static_cast<size_t>(conv.y_axis.out_size * conv.x_axis.out_size)));
}

size_t useful_thread_count(const convolution& conv) {
  const size_t results = conv.images * conv.groups * conv.output_channels *
                         static_cast<size_t>(conv.y_axis.out_size * conv.x_axis.out_size);
  return results * average_macs_per_output(conv) < 2 * min_task_macs
             ? 1
             : available_threads(resolve_thread_count(conv.threads));
}

// Chooses the size of the tiles so that all threads finish at the same time, and few input rows are copied for two
// tiles.
output_tiling plan_tiling(const convolution& conv, bool skips_padding) {
  const auto height = static_cast<size_t>(conv.y_axis.out_size), width = static_cast<size_t>(conv.x_axis.out_size);
  const size_t panels = ceil_div(conv.output_channels, panel_width), threads = useful_thread_count(conv);
  size_t columns = width <= max_tile_positions ? width : ceil_div(width, ceil_div(width, max_tile_positions));
  while (staged_input_floats(conv, make_tiling(conv, 1, 1, columns, skips_padding)) > max_staged_tile_floats &&
         columns > 12)
    columns = (columns + 1) / 2;
  const size_t tiles_per_row = ceil_div(width, columns);
  output_tiling best;
  size_t min_cost = SIZE_MAX;
  const auto consider_tile = [&](size_t images, size_t tile_rows) {
    output_tiling tiling = make_tiling(conv, images, tile_rows, columns, skips_padding);
    if (staged_input_floats(conv, tiling) > max_staged_tile_floats && (images > 1 || tile_rows > 1)) return;
    const size_t tile_count = ceil_div(conv.images, images) * ceil_div(height, tile_rows) * tiles_per_row * conv.groups;
    for (size_t panels_per_split = panels, previous_panels = 0; panels_per_split != previous_panels;
         previous_panels = panels_per_split,
                panels_per_split = threads > 1 ? (panels_per_split + 1) / 2 : panels_per_split) {
      const size_t splits = ceil_div(panels, panels_per_split),
                   cost = estimate_time_of_chunks(tile_count * splits, threads) *
                          estimate_tile_cost(conv, tiling, panels_per_split);
      if (cost < min_cost) min_cost = cost, best = tiling, best.channel_splits = splits;
    }
  };
  for (size_t images = images_per_tile(conv); images > 1; --images) consider_tile(images, height);
  // Stops when there are enough tiles for all threads, since smaller tiles would only copy more input rows twice.
  for (size_t row_splits = 1, tile_rows = 0;
       row_splits <= height && (row_splits <= 4 * threads || min_cost == SIZE_MAX); ++row_splits)
    if (std::exchange(tile_rows, ceil_div(height, row_splits)) != ceil_div(height, row_splits))
      consider_tile(1, tile_rows);
  return best;
}

// Output positions whose sums use the same weights. All positions are a single subset, unless the input is dilated or
// padding is skipped.
struct position_subset {
  output_subset row_subset, column_subset;
  size_t mac_count;                      // products that are added for a result
};
std::vector<position_subset> combine_subsets(const convolution& conv, const std::vector<output_subset>& row_subsets,
                                             const std::vector<output_subset>& column_subsets) {
  std::vector<position_subset> subsets;
  for (const output_subset& row_subset : row_subsets)
    for (const output_subset& column_subset : column_subsets)
      subsets.push_back(
          {row_subset, column_subset,
           conv.input_channels * static_cast<size_t>(row_subset.axis.window_size * column_subset.axis.window_size)});
  return subsets;
}

// The output positions, grouped by the weights that they use if products with padding are skipped. `subsets` is empty
// if skipping these products isn't faster.
struct unpadded_subsets {
  std::vector<position_subset> subsets;
  std::vector<size_t> unused_taps;       // taps that are in the padding for all positions
};

// Whether skipping padding can be faster. With few input channels, listing the MACs takes longer than skipping padding
// saves.
bool can_skip_padding(const convolution& conv) {
  return conv.input_channels >= 32 && !has_input_dilation(conv) && conv.initial_sum == sum_start::zero;
}

// Groups the output positions by the weights that they use if padding is skipped. Returns no subsets if skipping
// padding has a longer estimated time. A subset costs as much as two more positions per chunk, and as 32 more MACs.
// Each tile also has to list the MACs of all subsets: listing a MAC costs as much as computing three.
unpadded_subsets find_unpadded_subsets(const convolution& conv) {
  if (!can_skip_padding(conv)) return {};
  const size_t images = images_per_tile(conv),
               position_count = images * static_cast<size_t>(conv.y_axis.out_size * conv.x_axis.out_size),
               position_chunks = ceil_div(position_count, max_tile_positions),
               width = static_cast<size_t>(conv.x_axis.window_size);
  // If the kernel rows are the outermost loop of a sum, positions can be split separately for each kernel row, which
  // results in larger subsets.
  const bool adds_row_by_row = conv.accumulation != accumulation_order::channel_row_column;
  unpadded_subsets unpadded{combine_subsets(conv, group_outputs_by_valid_taps(conv.y_axis, adds_row_by_row),
                                            group_outputs_by_valid_taps(conv.x_axis, false)),
                            {}};
  std::vector<bool> used_taps(conv.tap_count());
  size_t mac_time = 0, listed_mac_count = 0;
  for (const auto& [rows, columns, mac_count] : unpadded.subsets) {
    mac_time +=
        (mac_count + 32) *
            (images * static_cast<size_t>(rows.axis.out_size * columns.axis.out_size) + 2 * position_chunks);
    listed_mac_count += mac_count;
    for (int64_t k = 0; k < rows.axis.window_size; ++k)
      std::fill_n(used_taps.begin() + static_cast<ptrdiff_t>(rows.tap_index(k) * width + columns.first_tap),
                  columns.axis.window_size, true);
  }
  for (size_t tap = 0; tap < used_taps.size(); ++tap)
    if (!used_taps[tap]) unpadded.unused_taps.push_back(tap);
  mac_time += 3 * unpadded.unused_taps.size() * conv.input_channels;
  const size_t planes = ceil_div(conv.images, images) * conv.groups,
               panels = planes * ceil_div(conv.output_channels, panel_width),
               mac_list_cost = 3 * std::max(planes, useful_thread_count(conv));
  if (unpadded.subsets.empty() || panels * mac_time + mac_list_cost * listed_mac_count >=
                                      conv.weights_per_output() * (panels * position_count + mac_list_cost))
    return {};
  return unpadded;
}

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
  // `unpadded` has the position subsets for skipping padding, or no subsets if padding isn't skipped.
  panel_convolution(const convolution& conv, const unpadded_subsets& unpadded)
      : tiled_convolution(conv, plan_tiling(conv, !unpadded.subsets.empty())),
        subsets_(tiling_.skips_padding ? unpadded.subsets
                                       : combine_subsets(conv, split_into_phases(conv.y_axis, conv.input_row_dilation),
                                                         split_into_phases(conv.x_axis, conv.input_column_dilation))) {
    if (unpadded.unused_taps.empty()) return;
    for (const size_t tap : unpadded.unused_taps)
      for (size_t c = 0; c < conv.input_channels; ++c)
        unused_weight_macs_.push_back({static_cast<int32_t>((c * conv.tap_count() + tap) * panel_width), 0});
    unused_weight_macs_.insert(unused_weight_macs_.end(), mac_prefetch_distance,
                               mac_offsets(unused_weight_macs_.back()));
  }

  // Computes the convolution. Returns false if the results are invalid, because padding was skipped although a weight
  // is infinite or NaN.
  bool try_run() {
    parallel_tiles(average_macs_per_output(conv_), [this](const output_tile& tile) { compute_tile(tile); });
    return are_results_finite_;
  }

 private:
  void compute_tile(const output_tile& tile) {
    // Each position subset is summed separately, and should have enough positions to fill the registers. So a chunk of
    // rows has more positions if there are several subsets. But the positions of the largest subset, which may have one
    // more row than the others, have to fit into an array of max_subset_positions.
    const auto row_dilation = static_cast<size_t>(conv_.input_row_dilation),
               column_dilation = static_cast<size_t>(conv_.input_column_dilation);
    const size_t subset_count = std::min(row_dilation, tile.height()) * std::min(column_dilation, tile.width()),
                 max_chunk_positions = max_tile_positions * std::min<size_t>(subset_count, 4),
                 max_listed_rows = max_subset_positions / ceil_div(tile.width(), column_dilation) * row_dilation,
                 max_rows = std::clamp<size_t>(max_chunk_positions / tile.width(), 1, max_listed_rows),
                 chunk_rows = ceil_div(tile.height(), ceil_div(tile.height(), max_rows));
    const tile_scratch scratch = allocate_scratch(tile, tile.position_count() / tile.height() * chunk_rows);
    mac_offsets* mac_list = scratch.mac_list;
    for (const position_subset& subset : subsets_) {
      build_mac_list(subset, mac_list);
      mac_list += subset.mac_count + mac_prefetch_distance;
    }
    stage_windows(tile, scratch);
    for (size_t panel = tile.panels.begin; panel < tile.panels.end; ++panel) {
      const float* const weights = get_or_pack_panel(conv_, tile.group, panel, scratch.weight_panel);
      if (!unused_weight_macs_.empty() && tile.images.begin + tile.rows.begin + tile.columns.begin == 0)
        detect_non_finite_unused_weights(weights);
      for (size_t y = tile.rows.begin; y < tile.rows.end; y += chunk_rows) {
        output_tile chunk = tile;
        chunk.rows = {y, std::min(y + chunk_rows, tile.rows.end)};
        compute_sums(chunk, panel, weights, scratch.window_ptrs + (y - tile.rows.begin) * tile.width(), scratch);
        write_position_major_sums(chunk, panel, scratch.sums, scratch.sum_scratch);
      }
    }
  }

  // Lists the MACs for the results at a subset of the positions, and repeats the last MAC mac_prefetch_distance times.
  // Weight offsets are relative to the start of a panel, and input offsets to the start of a window.
  void build_mac_list(const position_subset& subset, mac_offsets* next_mac) const {
    const output_subset &row_subset = subset.row_subset, &column_subset = subset.column_subset;
    const auto height = static_cast<size_t>(conv_.y_axis.window_size),
               width = static_cast<size_t>(conv_.x_axis.window_size),
               row_dilation = static_cast<size_t>(row_subset.axis.dilation),
               column_dilation = static_cast<size_t>(column_subset.axis.dilation),
               window_slices = static_cast<size_t>(conv_.z_axis.window_size),
               channels_per_slice = conv_.input_channels / window_slices;
    convolution subset_conv = conv_;
    subset_conv.y_axis.window_size = row_subset.axis.window_size,
    subset_conv.x_axis.window_size = column_subset.axis.window_size;
    for_each_weight(subset_conv, conv_.accumulation,
                    [&, position_stride = tiling_.position_stride, row_length = tiling_.staged_columns](
                        size_t c, size_t tap_row, size_t tap_column) {
                      const size_t weight_index =
                                       (c * height + row_subset.first_tap + tap_row * row_subset.tap_stride) * width +
                                       column_subset.first_tap + tap_column * column_subset.tap_stride,
                                   staged_position = tap_row * row_dilation * row_length + tap_column * column_dilation,
                                   // The index of the channel in the copied input.
                          channel = window_slices == 1 ? c : c % window_slices * channels_per_slice + c / window_slices;
                      *next_mac++ = {static_cast<int32_t>(weight_index * panel_width),
                                     static_cast<int32_t>(staged_position * position_stride + channel)};
                    });
    std::fill_n(next_mac, mac_prefetch_distance, next_mac[-1]);
  }

  tile_scratch allocate_scratch(const output_tile& tile, size_t position_count) const {
    const size_t staged_floats = round_up(tiling_.staged_floats(), 16), panel_floats = panel_scratch_floats(conv_),
                 sum_floats = position_count * panel_width;
    const size_t window_ptr_stride = tiling_.skips_padding ? tile.position_count() : 0,
                 window_ptr_count = std::max(tile.position_count(), subsets_.size() * window_ptr_stride);
    size_t mac_count = 0;
    for (const position_subset& subset : subsets_) mac_count += subset.mac_count + mac_prefetch_distance;
    auto* const scratch_memory =
        static_cast<float*>(thread_scratch((staged_floats + panel_floats + 2 * sum_floats) * sizeof(float) +
                                           mac_count * sizeof(mac_offsets) + window_ptr_count * sizeof(float*)));
    float* const sums = scratch_memory + staged_floats + panel_floats;
    auto* const mac_list = reinterpret_cast<mac_offsets*>(sums + 2 * sum_floats);
    return {scratch_memory, scratch_memory + staged_floats, sums, sums + sum_floats, mac_list,
            reinterpret_cast<const float**>(mac_list + mac_count), window_ptr_stride};
  }

  // Computes the sums of the output channels in a weight panel, for all positions of a tile. `window_ptrs` points to
  // the window of each position, beginning with the first position of `tile`.
  void compute_sums(const output_tile& tile, size_t panel, const float* weights, const float* const* window_ptrs,
                    const tile_scratch& scratch) {
    if (has_input_dilation(conv_) || tiling_.skips_padding)
      return compute_subset_sums(tile, panel, weights, window_ptrs, scratch);
    const size_t sum_floats = tile.position_count() * panel_width, active_lanes = channels_in_panel(panel);
    // Initial values also clear the unused lanes.
    const bool has_initial_value = conv_.initial_sum != sum_start::zero || active_lanes < panel_width;
    if (has_initial_value) initialize_sums(tile, panel, scratch.sums);
    for_each_partial_sum(conv_, subsets_.front().mac_count, [&](size_t first_mac, size_t mac_count) {
      kernels_.add_outer_products({.vectors = weights,
                                   .scalars = window_ptrs,
                                   .column_count = tile.position_count(),
                                   .mac_list = scratch.mac_list + first_mac,
                                   .mac_count = mac_count,
                                   .sums = first_mac ? scratch.sum_scratch : scratch.sums,
                                   .accumulate = !first_mac && has_initial_value,
                                   .active_lanes = active_lanes});
      for (size_t i = 0; first_mac && i < sum_floats; ++i) scratch.sums[i] += scratch.sum_scratch[i];
    });
  }

  // Computes the sums of the output channels in a weight panel like compute_sums, but one subset of the positions after
  // another, since each subset uses other weights.
  void compute_subset_sums(const output_tile& tile, size_t panel, const float* weights, const float* const* window_ptrs,
                           const tile_scratch& scratch) {
    // Positions whose windows contain no input are in no subset, and keep these initial values.
    initialize_sums(tile, panel, scratch.sums);
    const mac_offsets* next_mac_list = scratch.mac_list;
    for (const position_subset& subset : subsets_) {
      const float* scalars[max_subset_positions];
      float* sums[max_subset_positions];
      size_t position_count = 0;
      for_each_position(tile, subset, [&](size_t i, size_t, size_t) {
        scalars[position_count] = window_ptrs[i], sums[position_count++] = scratch.sums + i * panel_width;
      });
      window_ptrs += scratch.window_ptr_stride;
      const mac_offsets* const mac_list =
          std::exchange(next_mac_list, next_mac_list + subset.mac_count + mac_prefetch_distance);
      if (position_count == 0) continue;
      kernels_.add_outer_products({.vectors = weights,
                                   .scalars = scalars,
                                   .column_count = position_count,
                                   .mac_list = mac_list,
                                   .mac_count = subset.mac_count,
                                   .sums = nullptr,
                                   .accumulate = true,
                                   .column_sums = sums,
                                   .active_lanes = channels_in_panel(panel)});
      if (tiling_.skips_padding) detect_non_finite_sums(sums[0]);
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
    const float zero = 0, *const scalars = &zero;
    float sums[panel_width];
    kernels_.add_outer_products({.vectors = weights,
                                 .scalars = &scalars,
                                 .column_count = 1,
                                 .mac_list = unused_weight_macs_.data(),
                                 .mac_count = unused_weight_macs_.size() - mac_prefetch_distance,
                                 .sums = sums});
    detect_non_finite_sums(sums);
  }

  // Calls visit_position(index in the tile, row, column) for all positions of a tile that belong to a subset.
  template <class F>
  static void for_each_position(const output_tile& tile, const position_subset& subset, F&& visit_position) {
    const size_t end_row = std::min(tile.rows.end, subset.row_subset.end_output()),
                 end_column = std::min(tile.columns.end, subset.column_subset.end_output());
    size_t first_position = 0;
    for (size_t i = tile.images.begin; i < tile.images.end; ++i, first_position += tile.height() * tile.width())
      for (size_t y = subset.row_subset.first_output_at_or_after(tile.rows.begin); y < end_row;
           y += subset.row_subset.output_stride)
        for (size_t x = subset.column_subset.first_output_at_or_after(tile.columns.begin); x < end_column;
             x += subset.column_subset.output_stride)
          visit_position(first_position + (y - tile.rows.begin) * tile.width() + x - tile.columns.begin, y, x);
  }

  size_t channels_in_panel(size_t panel) const {
    return std::min(panel_width, conv_.output_channels - panel * panel_width);
  }

  void initialize_sums(const output_tile& tile, size_t panel, float* sums) const {
    const size_t first_channel = panel * panel_width, channels = channels_in_panel(panel);
    std::fill_n(sums, panel_width, 0.0f);
    for (size_t c = 0; c < channels; ++c)
      sums[c] = channel_initial_sum(conv_, tile.group * conv_.output_channels + first_channel + c);
    for (size_t i = 1; i < tile.position_count(); ++i) std::copy_n(sums, panel_width, sums + i * panel_width);
  }

  // Copies the input of a tile to the buffer `staged`, and stores the address of each position's window.
  void stage_windows(const output_tile& tile, const tile_scratch& scratch) const {
    const size_t image_floats = tiling_.staged_floats() / tiling_.tile_images,
                 positions_per_image = tile.height() * tile.width();
    for (size_t i = tile.images.begin; i < tile.images.end; ++i)
      stage_input(tile, i, tiling_.staged_rows, tiling_.staged_columns,
                  scratch.staged + (i - tile.images.begin) * image_floats);
    const int64_t first_input_row = first_input_index(staged_axis(conv_.y_axis, tile.rows.begin), tile.rows.begin,
                                                      conv_.input_row_dilation),
                  first_input_column = first_input_index(staged_axis(conv_.x_axis, tile.columns.begin),
                                                         tile.columns.begin, conv_.input_column_dilation);
    const auto window_start = [](const output_subset& subset, size_t output, int64_t first_input) {
      return static_cast<size_t>(first_input_index(subset.axis, (output - subset.first_output) / subset.output_stride) -
                                 first_input);
    };
    const float** window_ptrs = scratch.window_ptrs;
    for (const position_subset& subset : subsets_) {
      for_each_position(tile, subset, [&](size_t i, size_t y, size_t x) {
        window_ptrs[i] = scratch.staged + i / positions_per_image * image_floats +
                         (window_start(subset.row_subset, y, first_input_row) * tiling_.staged_columns +
                          window_start(subset.column_subset, x, first_input_column)) *
                             tiling_.position_stride;
      });
      window_ptrs += scratch.window_ptr_stride;
    }
  }

  const convolution_kernels& kernels_ = select_kernels_for_cpu(convolution_table);
  const std::vector<position_subset> subsets_;
  std::vector<mac_offsets> unused_weight_macs_;  // multiply-accumulates of the weights in unpadded_subsets::unused_taps
  std::atomic<bool> are_results_finite_ = true;
};

// Both fractions are 1, unless padding is skipped and windows are mostly padding. taps: the average fraction of a
// window's taps that are inside the input. weights: the fraction of the weights that at least one window uses.
struct non_padding_fractions { float taps = 1, weights = 1; };
non_padding_fractions find_non_padding_fractions(const convolution& conv) {
  non_padding_fractions fractions;
  if (!can_skip_padding(conv) || !is_mostly_padding(conv)) return fractions;
  for (const window_axis& axis : {conv.y_axis, conv.x_axis}) {
    if (axis.window_size <= axis.in_size || axis.in_size < 1) continue;
    fractions.taps *= estimate_non_padding_tap_fraction(axis);
    fractions.weights *= std::min(1.0f, static_cast<float>(axis.in_size + axis.out_size - 1) /
                                            static_cast<float>(axis.window_size * axis.dilation));
  }
  return fractions;
}

float estimate_many_outputs_time(const convolution& conv, const layer_size& size) {
  // Maximum number of weights per output channel for which panels stay in the caches.
  constexpr float max_cached_weights = 2048;
  const auto dilation = static_cast<float>(conv.input_row_dilation * conv.input_column_dilation),
             rows = static_cast<float>(conv.y_axis.in_size);
  const non_padding_fractions non_padding = find_non_padding_fractions(conv);
  // Whether each position uses other weights, so that loaded weights aren't reused for several positions.
  const bool has_distinct_windows = non_padding.taps < 1;
  const float staging_time =
                  32 * rows + 0.13f * size.input_channels * rows * static_cast<float>(conv.x_axis.in_size) / dilation,
              position_time =
                  (has_distinct_windows ? 0.7f : 0.31f) * non_padding.taps * size.weights_per_output / dilation + 11,
              weight_load_time =
                  has_distinct_windows
                      ? 3.8f * std::max(0.0f, non_padding.weights * size.weights_per_output - max_cached_weights)
                      : 0;
  return size.images_times_groups *
             (staging_time + size.panels * (size.output_positions * position_time + weight_load_time) + 350) +
         0.08f * size.floats_to_pack + 175;
}

// Computes a convolution without the products with padding. Returns false if that isn't faster, or if the results are
// invalid because a weight is infinite or NaN.
bool try_convolve_unpadded(const convolution& conv) {
  const unpadded_subsets unpadded = find_unpadded_subsets(conv);
  return !unpadded.subsets.empty() && panel_convolution(conv, unpadded).try_run();
}
void convolve_padded(const convolution& conv) { panel_convolution(conv, {}).try_run(); }

void convolve_many_outputs(const convolution& conv) {
  // If the input of a whole image fits into a tile, skips padding in the whole convolution. Splitting dilated rows into
  // several convolutions first would only load the weights more often.
  const output_tiling image_tiling =
      make_tiling(conv, 1, static_cast<size_t>(conv.y_axis.out_size), static_cast<size_t>(conv.x_axis.out_size), true);
  if (staged_input_floats(conv, image_tiling) <= max_staged_tile_floats) {
    if (!try_convolve_unpadded(conv)) convolve_dilation_phases(conv, convolve_padded);
    return;
  }
  convolve_dilation_phases(conv, [](const convolution& phase_conv) {
    if (!try_convolve_unpadded(phase_conv)) convolve_padded(phase_conv);
  });
}

}  // namespace

constexpr convolution_algorithm many_outputs{"many outputs", convolve_many_outputs,
                                             supports_all | uses_weight_panels | applies_normalization,
                                             estimate_many_outputs_time};

}  // namespace velt
