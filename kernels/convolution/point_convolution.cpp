// Convolutions with 1 x 1 kernels. These are matrix products, whose operands are read in place if possible. Either
// output channels or positions are in the SIMD lanes, whichever leaves fewer lanes unused.
#include "foundation/checked.h"
#include "foundation/config.h"
#include "foundation/thread_scratch.h"
#include "foundation/work_split.h"
#include "kernels/convolution/algorithms.h"
#include "kernels/convolution/base_tiled_convolution.h"
#include "kernels/convolution/point_kernels.h"
#include "kernels/convolution/rows.h"
#include "kernels/convolution/term_kernels.h"
#include "kernels/convolution/weights.h"
#include "platform/parallel.h"

#include <algorithm>
#include <cmath>

namespace velt {
namespace {

constexpr size_t half_panel = panel_width / 2;           // a half tile is enough for up to 16 remaining lanes

// Returns the cost of computing `used_lanes` lanes. The unit is the cost of a lane in a full tile. A half tile takes
// more than half as long as a full tile, since it loads as many scalars.
size_t estimate_lane_cost(size_t used_lanes) {
  constexpr size_t half_tile_cost = 20;
  const size_t remaining_lanes = used_lanes % panel_width, full_tile_lanes = used_lanes - remaining_lanes;
  if (remaining_lanes == 0) return full_tile_lanes;
  return full_tile_lanes + (remaining_lanes <= half_panel ? half_tile_cost : panel_width);
}

bool has_contiguous_rows(const image_planes& planes, int64_t width) {
  return planes.column_stride == 1 && planes.row_stride == width;
}

// Whether the rows of an image are contiguous in the input and the output, and steps are 1.
bool has_mergeable_rows(const convolution& conv) {
  return conv.y_axis.step == 1 && conv.x_axis.step == 1 && has_contiguous_rows(conv.input, conv.x_axis.out_size) &&
         has_contiguous_rows(conv.output, conv.x_axis.out_size);
}
// Returns the convolution with all rows of an image merged into one, if they are contiguous.
convolution merge_image_rows(const convolution& conv) {
  if (!has_mergeable_rows(conv)) return conv;
  const int64_t plane_size = conv.y_axis.out_size * conv.x_axis.out_size;
  convolution merged = conv;
  merged.x_axis.in_size = plane_size;
  merged.x_axis.out_size = plane_size;
  merged.y_axis = {};
  return merged;
}

bool can_read_input_directly(const convolution& conv) {
  return conv.input.type == VELTDataTypeFloat32 && conv.input.column_stride == 1 && conv.x_axis.step == 1 &&
         conv.y_axis.out_size == 1;
}

size_t pointwise_threads(const convolution& conv) {
  const size_t macs =
      conv.images * conv.groups * conv.output_plane_size() * conv.input_channels * conv.output_channels;
  return macs >= 2 * min_task_macs ? resolve_thread_count(conv.threads) : 1;
}

struct pointwise_plan {
  output_tiling tiling;
  bool has_positions_in_lanes = false;                   // otherwise, output channels are in the SIMD lanes
};

// Chooses the tiling with the shortest estimated time, which is that of the thread with the most work.
class pointwise_planner {
 public:
  explicit pointwise_planner(const convolution& conv)
      : conv_(conv), height_(conv.output_height()), width_(conv.output_width()),
        panels_(ceil_div(conv.output_channels, panel_width)), threads_(available_threads(pointwise_threads(conv))) {
    constexpr size_t max_positions = 448;
    const size_t cached_positions = max_tile_input_floats / conv.input_channels;
    max_tile_positions_ = std::clamp(cached_positions / panel_width * panel_width, panel_width, max_positions);
  }

  // Compares tilings with about as few tiles as the cache allows, and with more tiles for several threads. Compares
  // them for output positions in the SIMD lanes, and for output channels.
  pointwise_plan choose_plan() {
    const size_t max_rows = std::max<size_t>(1, max_tile_positions_ / width_);
    const size_t min_tile_count =
        height_ == 1 ? ceil_div(width_, max_tile_positions_) : ceil_div(height_, max_rows);
    for (const bool has_positions_in_lanes : {true, false}) {
      consider_tiling(min_tile_count, has_positions_in_lanes);
      if (threads_ == 1) continue;
      // Multiples of the number of threads, so that all threads get the same number of tiles.
      consider_tiling(round_up(min_tile_count, threads_), has_positions_in_lanes);
      consider_tiling(round_up(min_tile_count, 2 * threads_), has_positions_in_lanes);
    }
    return best_;
  }

 private:
  // Makes a tiling, and compares it with the best one so far. With several threads, also tries to split the output
  // channels of a tile into 2, 4, 8, ... tasks.
  void consider_tiling(size_t min_tile_count, bool has_positions_in_lanes) {
    pointwise_plan plan = {.tiling = make_tiling(min_tile_count, has_positions_in_lanes),
                           .has_positions_in_lanes = has_positions_in_lanes};
    size_t max_splits = panels_;
    // Parts of a panel have at least 8 output channels.
    if (plan.tiling.splits_panels) max_splits = std::max(panels_, std::min(threads_, conv_.output_channels / 8));
    size_t channel_splits = 1;
    consider_channel_splits(plan, channel_splits);
    while (threads_ > 1 && channel_splits < max_splits) {
      channel_splits = std::min(2 * channel_splits, max_splits);
      consider_channel_splits(plan, channel_splits);
    }
  }

  // Returns a tiling that splits an image into about `min_tile_count` tiles.
  output_tiling make_tiling(size_t min_tile_count, bool has_positions_in_lanes) const {
    output_tiling tiling;
    if (height_ == 1) {
      const size_t position_multiple = has_positions_in_lanes ? panel_width : 1;
      tiling.tile_columns = std::min(width_, round_up(ceil_div(width_, min_tile_count), position_multiple));
    } else {
      tiling.tile_columns = std::min(width_, max_tile_positions_);
      tiling.tile_rows = ceil_div(height_, min_tile_count);
    }
    // Several small images are copied next to each other, unless the input is read in place.
    const bool has_whole_images = tiling.position_count() == height_ * width_;
    if (has_whole_images && !can_read_input_directly(conv_))
      tiling.tile_images = std::clamp<size_t>(max_tile_positions_ / tiling.position_count(), 1, conv_.images);
    // A small image is a single tile. If it has more output than input channels, threads share it by its output
    // channels, and each thread reads the whole input. splits_panels allows them to compute only some of the 32
    // channels in a panel. This only works if the kernel stores the results directly in the output, for which it needs
    // at least panel_width positions: see find_contiguous_output.
    const bool has_more_outputs = conv_.output_channels > conv_.input_channels;
    // merge_image_rows has merged contiguous rows, so the height of such images is 1.
    const bool is_single_tile = height_ == 1 && tiling.tile_columns == width_ && tiling.tile_images == 1;
    const bool stores_directly = is_single_tile && width_ >= panel_width && can_store_directly(conv_);
    tiling.splits_panels = has_positions_in_lanes && has_more_outputs && stores_directly;
    return tiling;
  }

  // Keeps the plan if it is faster than the best one so far, with the channels of a tile split into `channel_splits`
  // tasks.
  void consider_channel_splits(const pointwise_plan& plan, size_t channel_splits) {
    const output_tiling& tiling = plan.tiling;
    const size_t tile_count = ceil_div(conv_.images, tiling.tile_images) * ceil_div(height_, tiling.tile_rows) *
                              ceil_div(width_, tiling.tile_columns) * conv_.groups;
    // A task has whole weight panels of 32 output channels, unless the tiling splits panels.
    const size_t outputs_per_task = tiling.splits_panels ? ceil_div(conv_.output_channels, channel_splits)
                                                         : ceil_div(panels_, channel_splits) * panel_width;
    const size_t cost =
        estimate_time_of_chunks(tile_count * channel_splits, threads_) * estimate_cost(plan, outputs_per_task);
    if (cost >= min_cost_) return;
    min_cost_ = cost;
    best_ = plan;
    best_.tiling.channel_splits = channel_splits;
  }

  // Returns the cost of a tile with `outputs` output channels, in multiply-accumulates.
  size_t estimate_cost(const pointwise_plan& plan, size_t outputs) const {
    const output_tiling& tiling = plan.tiling;
    // With a single thread, a smaller last tile is an advantage. With several threads, all tiles cost as much as the
    // largest one.
    const size_t average_columns = ceil_div(width_, ceil_div(width_, tiling.tile_columns));
    const size_t columns = threads_ > 1 ? tiling.tile_columns : average_columns;
    const size_t rows = tiling.tile_images * tiling.tile_rows, position_count = rows * columns;
    // If tiles end within a cache line of the output, two threads write to that line.
    constexpr size_t shared_cache_line_cost = 3000, floats_per_cache_line = 16;
    const bool has_whole_cache_lines =
        position_count % floats_per_cache_line == 0 && conv_.output.channel_stride % floats_per_cache_line == 0;
    const bool splits_cache_lines = threads_ > 1 && position_count < height_ * width_ && !has_whole_cache_lines;
    return estimate_product_cost(plan, position_count, std::min(outputs, conv_.output_channels)) +
           estimate_input_cost(rows, position_count) * conv_.input_channels +
           (splits_cache_lines ? outputs * shared_cache_line_cost : 0);
  }

  // Returns the cost of the products, in multiply-accumulates. Unused lanes count, too.
  size_t estimate_product_cost(const pointwise_plan& plan, size_t position_count, size_t outputs) const {
    constexpr size_t weight_load_cost = 3;               // in positions
    constexpr size_t transpose_cost = 10;                // in input channels
    if (!plan.has_positions_in_lanes)
      return (position_count + weight_load_cost) * estimate_lane_cost(outputs) *
             (conv_.input_channels + transpose_cost);
    const size_t used_lanes = std::max(panel_width, estimate_lane_cost(position_count));
    // The products take 1/16 longer, since the planes of the input aren't adjacent.
    return (used_lanes + weight_load_cost) * outputs * (conv_.input_channels + conv_.input_channels / 16);
  }

  // Returns the cost of reading an input channel, in multiply-accumulates.
  size_t estimate_input_cost(size_t rows, size_t position_count) const {
    constexpr size_t load_cost = 4, staging_cost = 16;   // for an input element
    constexpr size_t row_start_cost = 600;               // for a copied row
    if (can_read_input_directly(conv_)) return position_count * load_cost;
    return position_count * staging_cost + rows * row_start_cost;
  }

  const convolution& conv_;
  const size_t height_, width_, panels_, threads_;
  size_t max_tile_positions_;            // positions whose input stays in L2
  pointwise_plan best_;
  size_t min_cost_ = SIZE_MAX;
};

class pointwise_convolution : tiled_convolution {
 public:
  pointwise_convolution(const convolution& conv, const pointwise_plan& plan)
      : tiled_convolution(conv, plan.tiling), has_positions_in_lanes_(plan.has_positions_in_lanes) {}

  void run() const {
    parallel_tiles(conv_.input_channels, [this](const output_tile& tile) { compute_tile(tile); });
  }

 private:
  // The scratch buffers of a thread for a tile.
  struct tile_buffers {
    size_t row_length;                   // floats for the positions of a tile in `results`, including padding
    float *sums, *results;               // [position][panel_width] and [panel_width][position]
    float* ones;                         // pointwise_operand::bias_factors of the input, for all positions
    float* weight_panel;
    float* staged;                       // copied input [input channel][position], or null if it is read in place
    size_t staged_stride;                // floats from one copied input channel to the next
  };

  // Allocates the buffers for a tile in the scratch memory of the thread. They don't include the input if it is read in
  // place. Kernels with positions in the SIMD lanes read panel_width (32) positions at a time.
  tile_buffers allocate_buffers(const output_tile& tile) const {
    // A row has the positions of a channel. position_padding keeps its length from being a large power of two, which
    // would map all channels to the same cache sets.
    const size_t position_count = tile.position_count();
    const size_t row_length = round_up(position_count, panel_width) + position_padding;
    const size_t result_floats = row_length * panel_width;
    // Copied rows need the padding if the kernel reads full panels, or if their length could be such a power of two.
    const bool needs_padding = has_positions_in_lanes_ || position_count % panel_width == 0;
    const size_t staged_stride = needs_padding ? row_length : position_count;
    // A kernel that reads full panels would read beyond an input with fewer positions.
    const bool reads_tile_directly =
        reads_input_directly_ && (!has_positions_in_lanes_ || position_count >= panel_width);
    const size_t staged_floats = reads_tile_directly ? 0 : conv_.input_channels * staged_stride;
    const auto [sums, results, ones, weight_panel, staged] =
        scratch_arrays({result_floats, result_floats, row_length, panel_scratch_floats(conv_), staged_floats});
    return {.row_length = row_length,
            .sums = sums,
            .results = results,
            .ones = ones,
            .weight_panel = weight_panel,
            .staged = reads_tile_directly ? nullptr : staged,
            .staged_stride = staged_stride};
  }

  // Computes the results of a tile, one weight panel (up to 32 output channels) after another. The kernels store them
  // directly in the output if it is contiguous, and otherwise in a buffer. If they support the activation, they also
  // add the biases: as a last input channel, whose weights are the biases and whose input is 1 (buffers.ones).
  void compute_tile(const output_tile& tile) const {
    const tile_buffers buffers = allocate_buffers(tile);
    std::fill_n(buffers.ones, buffers.row_length, 1.0f);
    const pointwise_operand input = prepare_input(tile, buffers);
    float* const contiguous_output = find_contiguous_output(tile);
    // Adjacent tiles share cache lines of the output. They start with different panels, so that two threads rarely
    // write to the same line at a time.
    const size_t panel_count = tile.panels.size();
    const size_t first_panel_offset =
        tile.rows.begin / tiling_.tile_rows + tile.columns.begin / tiling_.tile_columns;
    for (size_t i = 0; i < panel_count; ++i) {
      const size_t panel = tile.panels.begin + (i + first_panel_offset) % panel_count;
      const float* const weights = get_or_pack_panel(conv_, tile.group, panel, buffers.weight_panel);
      const range channels = {std::max(tile.channels.begin, panel * panel_width),
                              std::min(tile.channels.end, (panel + 1) * panel_width)};
      if (!contiguous_output) {
        multiply_channels(tile, channels, weights, input, buffers.sums, buffers.results, buffers.row_length);
        const bool is_activated = has_fusible_epilogue(conv_);   // whether multiply_channels applied the activation
        write_channel_major_sums(tile, panel, buffers.results, buffers.row_length, is_activated);
        continue;
      }
      // The kernels support the activation, or find_contiguous_output would have returned null.
      const auto channel_stride = static_cast<size_t>(conv_.output.channel_stride);
      float* const results = contiguous_output + channels.begin * channel_stride;
      multiply_channels(tile, channels, weights, input, buffers.sums, results, channel_stride);
      apply_normalization(conv_, tile.group * conv_.output_channels + channels.begin, results, tile.position_count(),
                          channels.size());
    }
  }

  // Returns the input of a tile: in place, or copied to buffers.staged if that isn't null. For each result, the kernel
  // adds the product of two bias_factors: the bias, from those of the weights, and 1, from those of the input.
  pointwise_operand prepare_input(const output_tile& tile, const tile_buffers& buffers) const {
    if (buffers.staged) {
      stage_positions(tile, buffers.staged, buffers.staged_stride);
      return {.data = buffers.staged,
              .channel_stride = static_cast<ptrdiff_t>(buffers.staged_stride),
              .bias_factors = buffers.ones};
    }
    const void* const input = input_ptr(conv_, tile.images.begin, tile.group * conv_.input_channels, tile.rows.begin,
                                        tile.columns.begin);
    return {.data = static_cast<const float*>(input),
            .channel_stride = conv_.input.channel_stride,
            .bias_factors = buffers.ones};
  }

  // Computes the results [output channel][position] of a tile, for some of the output channels in a weight panel.
  // `channel_stride` is the number of floats from one channel to the next. Applies bias and activation if the kernels
  // support the activation.
  //
  // The kernel multiplies vectors by scalars. With positions in the SIMD lanes, the input is the vectors and the
  // weights are the scalars. Otherwise, it is the other way round, and the results are [position][output channel]. They
  // are then stored in the buffer `sums` first, and transposed.
  void multiply_channels(const output_tile& tile, range channels, const float* panel, const pointwise_operand& input,
                         float* sums, float* results, size_t channel_stride) const {
    const bool fuses_epilogue = has_fusible_epilogue(conv_);
    const size_t channel_count = channels.size(), position_count = tile.position_count();
    float biases[panel_width] = {};
    if (fuses_epilogue && conv_.bias)
      std::copy_n(conv_.bias + tile.group * conv_.output_channels + channels.begin, channel_count, biases);
    // The kernel adds the biases, multiplied by the ones in input.bias_factors.
    const pointwise_operand weights = {
        .data = panel + channels.begin % panel_width, .channel_stride = panel_width, .bias_factors = biases};
    const VELTActivationFunction function =
        fuses_epilogue ? conv_.activation.function : VELTActivationFunctionIdentity;
    if (has_positions_in_lanes_)
      return multiply_lane_positions({.vectors = input,
                                      .scalars = weights,
                                      .column_count = channel_count,
                                      .input_channels = conv_.input_channels,
                                      .sums = results,
                                      .column_stride = channel_stride,
                                      .function = function,
                                      .active_lanes = panel_width},  // fewer for the last positions
                                     position_count);

    multiply_({.vectors = weights,
               .scalars = input,
               .column_count = position_count,
               .input_channels = conv_.input_channels,
               .sums = sums,
               .column_stride = panel_width,
               .function = function,
               .active_lanes = channel_count,
               .prefetched_panel = find_prefetched_panel(tile, channels, panel)});
    transpose_sums(sums, position_count, channel_count, results, channel_stride);
  }

  // Returns the weight panel after `panel`, or null if the tile doesn't need it or if prefetching it gains nothing.
  const float* find_prefetched_panel(const output_tile& tile, range channels, const float* panel) const {
    constexpr size_t max_prefetch_positions = 64;        // measured
    const bool has_next_panel = conv_.has_weight_panels && channels.end != tile.channels.end;
    if (!has_next_panel || tile.position_count() > max_prefetch_positions) return nullptr;
    return panel + conv_.input_channels * panel_width;
  }

  // Transposes sums [position][panel_width] to results [output channel][position].
  static void transpose_sums(const float* sums, size_t position_count, size_t channel_count, float* results,
                             size_t channel_stride) {
    // Cache lines of the output are complete before they are evicted.
    constexpr size_t positions_at_once = 128;
    for (size_t x = 0; x < position_count; x += positions_at_once)
      transpose_2d(sizeof(float), {.width = channel_count, .height = std::min(positions_at_once, position_count - x)},
                   {sums + x * panel_width, panel_width}, {results + x, channel_stride});
  }

  // Computes all positions of a tile, panel_width positions at a time. `args` is for the first ones. If the last
  // register tile wouldn't use all lanes, or half of them, it starts earlier and overlaps the previous tile.
  void multiply_lane_positions(const pointwise_args& args, size_t position_count) const {
    const size_t end_position = std::max(position_count, panel_width);
    for (size_t x = 0; x < end_position; x += panel_width) {
      const size_t used_lanes = end_position - x <= half_panel ? half_panel : panel_width;
      const size_t first_position = std::min(x, end_position - used_lanes);
      pointwise_args tile_args = args;
      tile_args.vectors.data += first_position;
      tile_args.sums += first_position;
      tile_args.active_lanes = used_lanes;
      multiply_(tile_args);
    }
  }

  // Returns the address in the output where the kernels can store the results of a tile, for the first channel of the
  // group. Returns null if results have to be copied or converted.
  float* find_contiguous_output(const output_tile& tile) const {
    const bool has_single_image = tile.images.size() == 1;
    const bool has_contiguous_positions =
        tile.height() == 1 || conv_.output.row_stride == static_cast<ptrdiff_t>(tile.width());
    // Kernels with positions in the lanes write all lanes.
    const bool fills_lanes = !has_positions_in_lanes_ || tile.position_count() >= panel_width;
    if (!has_single_image || !has_contiguous_positions || !fills_lanes || !can_store_directly(conv_)) return nullptr;
    return static_cast<float*>(
        output_ptr(conv_, tile.images.begin, tile.group * conv_.output_channels, tile.rows.begin, tile.columns.begin));
  }

  // Copies the input of a tile to the buffer `staged`, as [input channel][position].
  void stage_positions(const output_tile& tile, float* staged, size_t channel_stride) const {
    const size_t first_input_column = tile.columns.begin * static_cast<size_t>(conv_.x_axis.step);
    float* row = staged;
    for (size_t i = tile.images.begin; i < tile.images.end; ++i)
      for (size_t y = tile.rows.begin; y < tile.rows.end; ++y) {
        const void* const in = input_ptr(conv_, i, tile.group * conv_.input_channels,
                                         y * static_cast<size_t>(conv_.y_axis.step), first_input_column);
        // The "rows" of this view are the input channels of an image row.
        const row_view channels = {.data = const_cast<void*>(in),
                                   .row_stride = conv_.input.channel_stride,
                                   .column_stride = conv_.x_axis.step * conv_.input.column_stride,
                                   .row_count = conv_.input_channels,
                                   .row_length = tile.width()};
        read_rows_as_fp32(to_fp32_, channels, row, channel_stride);
        row += tile.width();
      }
    const size_t padding = channel_stride - tile.position_count();
    for (size_t c = 0; c < conv_.input_channels; ++c)
      std::fill_n(staged + c * channel_stride + tile.position_count(), padding, 0.0f);
  }

  const pointwise_kernel multiply_ = select_kernels_for_cpu(multiply_pointwise);
  const bool reads_input_directly_ = can_read_input_directly(conv_), has_positions_in_lanes_;
};

// Returns the estimated time for storing the results of an image.
float estimate_pointwise_write_time(const convolution& conv, const layer_size& size, bool has_positions_in_lanes) {
  const bool has_few_positions = size.output_positions < panel_width;
  const bool copies_few_positions = has_few_positions && (has_positions_in_lanes || conv.images > 1);
  if (conv.input.type != VELTDataTypeFloat32 || copies_few_positions) return 27 * size.output_channels;
  if (conv.y_axis.out_size == 1 || has_contiguous_rows(conv.output, conv.x_axis.out_size)) return 0;
  return size.output_channels * (16 * size.output_rows + 0.05f * size.output_positions);
}

// The estimated time for the products of an image, and whether it has positions in the SIMD lanes instead of output
// channels.
struct pointwise_product_estimate { float time; bool has_positions_in_lanes; };

// Returns the estimate for the faster choice of the SIMD lanes: positions or output channels. Either way, an input
// channel costs positions * output channels. For the factor in the lanes, unused lanes count, too: see
// estimate_lane_cost. Loading a weight costs as much as 3 positions.
//
// With output channels in the lanes, the finished sums have to be transposed for the output. This costs as much as 10
// input channels. Spread over all input channels, it adds 10 / input_channels to the cost of each.
//
// pointwise_planner::estimate_product_cost uses the same costs.
pointwise_product_estimate estimate_pointwise_products(const layer_size& size) {
  // Measured times in nanoseconds: for the product of a lane, and for a register tile.
  constexpr float lane_mac_time = 0.0072f, register_tile_time = 31;
  constexpr float weight_load_cost = 3;                  // in positions
  constexpr float transpose_cost = 10;                   // in input channels
  constexpr float input_plane_slowdown = 1.06f;          // if vectors are loaded from the planes of the input
  const auto lane_cost = [](float n) { return static_cast<float>(estimate_lane_cost(static_cast<size_t>(n))); };
  // With a single output channel, each addition waits for the previous one. This takes as long as 8 channels.
  const float channels = size.output_channels > 1 ? size.output_channels : 8;
  const float lane_positions = std::max<float>(panel_width, lane_cost(size.output_positions));
  const float positions_in_lanes_cost = input_plane_slowdown * (lane_positions + weight_load_cost) * channels;
  const float outputs_in_lanes_cost = (size.output_positions + weight_load_cost) * lane_cost(size.output_channels) *
                                      (1 + transpose_cost / size.input_channels);
  const bool has_positions_in_lanes = positions_in_lanes_cost < outputs_in_lanes_cost;
  constexpr float columns_per_tile = 12;                 // of a register tile, which has panel_width lanes
  const float lane_panels = has_positions_in_lanes ? std::ceil(size.output_positions / panel_width) : size.panels;
  const float columns = has_positions_in_lanes ? size.output_channels : size.output_positions;
  const float register_tiles = lane_panels * std::ceil(columns / columns_per_tile);
  const float time =
      lane_mac_time * size.input_channels * std::min(positions_in_lanes_cost, outputs_in_lanes_cost) +
      register_tile_time * register_tiles;
  return {.time = time, .has_positions_in_lanes = has_positions_in_lanes};
}

// Returns the estimated time in nanoseconds: for the products, for copying the input, and for storing the results. The
// kernel is 1 x 1, so fp32 input with contiguous rows doesn't have to be copied if the step is 1.
float estimate_pointwise_time(const convolution& conv, const layer_size& size) {
  const auto [product_time, has_positions_in_lanes] = estimate_pointwise_products(size);

  const bool needs_conversion = conv.input.type != VELTDataTypeFloat32;
  const bool is_strided = conv.x_axis.step > 1 || (conv.y_axis.out_size > 1 && !has_mergeable_rows(conv));
  // Each call copies a row of all input channels. Contiguous rows are converted as a single one.
  const float copied_rows = is_strided ? size.output_rows : 1;
  const float copying_time = is_strided || needs_conversion
                                 ? estimate_copy_time(conv, copied_rows, size.input_channels * copied_rows,
                                                      size.input_channels * size.output_positions)
                                 : 0;
  const float write_time = estimate_pointwise_write_time(conv, size, has_positions_in_lanes);

  constexpr float max_cached_results = 1 << 16;          // results that fit into L2
  constexpr float uncached_result_time = 0.06f;          // in nanoseconds
  const float result_count = size.images_times_groups * size.output_channels * size.output_positions;
  const float uncached_results = std::max(0.0f, result_count - max_cached_results);
  const float time = size.images_times_groups * (product_time + copying_time + write_time) +
                     uncached_result_time * uncached_results;
  // Tiles distribute the work more evenly to threads than the rows that other algorithms split.
  constexpr float parallel_gain = 0.75f;
  return pointwise_threads(conv) > 1 ? parallel_gain * time : time;
}

void convolve_pointwise(const convolution& conv) {
  const convolution merged = merge_image_rows(conv);
  pointwise_convolution(merged, pointwise_planner(merged).choose_plan()).run();
}

}  // namespace

constexpr convolution_algorithm pointwise = {
    .name = "points",
    .compute = convolve_pointwise,
    .traits = supports_3d | uses_weight_panels | applies_normalization,
    .estimate_time = estimate_pointwise_time,
    .supports_shape = is_pointwise};

}  // namespace velt
