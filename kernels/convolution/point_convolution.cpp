// Convolutions with 1 x 1 kernels. These are matrix products, whose operands are read in place if possible. Either
// output channels or positions are in the SIMD lanes, whichever leaves fewer lanes unused.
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
  const size_t remaining_lanes = used_lanes % panel_width;
  return used_lanes - remaining_lanes +
         (remaining_lanes == 0            ? 0
          : remaining_lanes <= half_panel ? half_tile_cost
                                          : panel_width);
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
  convolution merged = conv;
  merged.x_axis.in_size = merged.x_axis.out_size = conv.y_axis.out_size * conv.x_axis.out_size;
  merged.y_axis = {};
  return merged;
}

bool can_read_input_directly(const convolution& conv) {
  return conv.input.type == VELTDataTypeFloat32 && conv.input.column_stride == 1 && conv.x_axis.step == 1 &&
         conv.y_axis.out_size == 1;
}

size_t pointwise_threads(const convolution& conv) {
  const auto position_count = static_cast<size_t>(conv.y_axis.out_size * conv.x_axis.out_size);
  const bool is_parallel =
      conv.images * conv.groups * position_count * conv.input_channels * conv.output_channels >= 2 * min_task_macs;
  return is_parallel ? resolve_thread_count(conv.threads) : 1;
}

struct pointwise_plan {
  output_tiling tiling;
  bool has_positions_in_lanes = false;
};

// Chooses the tiling with the shortest estimated time, which is that of the thread with the most work.
class pointwise_planner {
 public:
  explicit pointwise_planner(const convolution& conv)
      : conv_(conv), height_(static_cast<size_t>(conv.y_axis.out_size)),
        width_(static_cast<size_t>(conv.x_axis.out_size)), panels_(ceil_div(conv.output_channels, panel_width)),
        threads_(available_threads(pointwise_threads(conv))) {
    const size_t max_positions_per_tile = std::clamp(
        max_tile_input_floats / conv.input_channels / panel_width * panel_width, panel_width, max_pointwise_positions);
    const size_t min_tile_count = height_ == 1
                                      ? ceil_div(width_, max_positions_per_tile)
                                      : ceil_div(height_, std::max<size_t>(1, max_positions_per_tile / width_));
    for (const bool has_positions_in_lanes : {true, false}) {
      consider_tiling(has_positions_in_lanes, min_tile_count, max_positions_per_tile);
      for (size_t thread_multiple = threads_; threads_ > 1 && thread_multiple <= 2 * threads_;
           thread_multiple += threads_)
        consider_tiling(has_positions_in_lanes, round_up(min_tile_count, thread_multiple), max_positions_per_tile);
    }
  }
  const pointwise_plan& best_plan() const { return best_; }

 private:
  static constexpr size_t max_pointwise_positions = 448;

  void consider_tiling(bool has_positions_in_lanes, size_t min_tile_count, size_t max_positions_per_tile) {
    pointwise_plan plan{.tiling = {}, .has_positions_in_lanes = has_positions_in_lanes};
    output_tiling& tiling = plan.tiling;
    if (height_ == 1) {
      tiling.tile_columns =
          std::min(width_, round_up(ceil_div(width_, min_tile_count), has_positions_in_lanes ? panel_width : 1));
    } else {
      tiling.tile_columns = std::min(width_, max_positions_per_tile);
      tiling.tile_rows = ceil_div(height_, min_tile_count);
    }
    if (tiling.position_count() == height_ * width_ && !can_read_input_directly(conv_))
      tiling.tile_images = std::clamp<size_t>(max_positions_per_tile / tiling.position_count(), 1, conv_.images);
    const size_t tile_count = ceil_div(conv_.images, tiling.tile_images) * ceil_div(height_, tiling.tile_rows) *
                              ceil_div(width_, tiling.tile_columns) * conv_.groups;
    // If a small image has more output than input channels, splits only the output channels. Each thread then reads the
    // whole input.
    tiling.splits_panels = has_positions_in_lanes && conv_.output_channels > conv_.input_channels && height_ == 1 &&
                           tiling.tile_columns == width_ && width_ >= panel_width && tiling.tile_images == 1 &&
                           can_store_directly(conv_);
    const size_t max_splits = threads_ == 1          ? 1
                              : tiling.splits_panels ? std::max(panels_, std::min(threads_, conv_.output_channels / 8))
                                                     : panels_;
    for (size_t splits = 1, previous_splits = 0; splits > previous_splits;
         previous_splits = splits, splits = std::min(2 * splits, max_splits)) {
      const size_t outputs_per_tile =
          tiling.splits_panels ? ceil_div(conv_.output_channels, splits) : ceil_div(panels_, splits) * panel_width;
      const size_t cost =
          estimate_time_of_chunks(tile_count * splits, threads_) * estimate_cost(plan, outputs_per_tile);
      if (cost < min_cost_) min_cost_ = cost, best_ = plan, best_.tiling.channel_splits = splits;
    }
  }

  // Returns the cost of a tile with `outputs` output channels, in multiply-accumulates. Unused lanes count, too.
  size_t estimate_cost(const pointwise_plan& plan, size_t outputs) const {
    // Units: transpose_cost is in input channels. load_cost and staging_cost, for an input element, are in output
    // channels. row_start_cost, for a copied input row, is in multiply-accumulates. weight_load_cost is in positions.
    constexpr size_t transpose_cost = 10, load_cost = 4, staging_cost = 16, row_start_cost = 600, weight_load_cost = 3;
    const size_t rows = plan.tiling.tile_images * plan.tiling.tile_rows;
    // With a single thread, a smaller last tile is an advantage. With several threads, all tiles cost as much as the
    // largest one.
    const size_t columns = threads_ > 1 ? plan.tiling.tile_columns
                                        : ceil_div(width_, ceil_div(width_, plan.tiling.tile_columns)),
                 position_count = rows * columns;
    const size_t input_cost = can_read_input_directly(conv_) ? position_count * load_cost
                                                             : position_count * staging_cost + rows * row_start_cost;
    const size_t channels = std::min(outputs, conv_.output_channels),
                 used_lanes = std::max(panel_width, estimate_lane_cost(position_count));
    // With positions in the lanes, the products take 1/16 longer, since the planes of the input aren't adjacent.
    const size_t product_cost =
        plan.has_positions_in_lanes
            ? (used_lanes + weight_load_cost) * channels * (conv_.input_channels + conv_.input_channels / 16)
            : (position_count + weight_load_cost) * estimate_lane_cost(channels) *
                  (conv_.input_channels + transpose_cost);
    // If tiles end within a cache line of the output, two threads write to that line.
    constexpr size_t shared_cache_line_cost = 3000;  // in multiply-accumulates
    const bool splits_cache_lines = threads_ > 1 && position_count < height_ * width_ &&
                                    (position_count % 16 != 0 || conv_.output.channel_stride % 16 != 0);
    return product_cost + input_cost * conv_.input_channels +
           (splits_cache_lines ? outputs * shared_cache_line_cost : 0);
  }

  const convolution& conv_;
  const size_t height_, width_, panels_, threads_;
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
  void compute_tile(const output_tile& tile) const {
    // Rows are padded to full panels for the kernels that have positions in the lanes. Other kernels don't read the
    // padding.
    const size_t position_count = tile.position_count(), row_length = round_up(position_count, panel_width) + 16,
                 staged_stride =
                     has_positions_in_lanes_ || position_count % panel_width == 0 ? row_length : position_count,
                 result_floats = row_length * panel_width;
    const bool reads_tile_directly =
        reads_input_directly_ && (!has_positions_in_lanes_ || position_count >= panel_width);
    float* const sums =
        static_cast<float*>(thread_scratch((2 * result_floats + row_length + panel_scratch_floats(conv_) +
                                            (reads_tile_directly ? 0 : conv_.input_channels * staged_stride)) *
                                           sizeof(float)));
    float *const transposed_sums = sums + result_floats, *const ones = transposed_sums + result_floats,
                 *const panel_scratch = ones + row_length, *const staged = panel_scratch + panel_scratch_floats(conv_);
    std::fill_n(ones, row_length, 1.0f);
    if (!reads_tile_directly) stage_positions(tile, staged, staged_stride);
    const pointwise_operand image_operand = {
        reads_tile_directly
            ? static_cast<const float*>(input_ptr(conv_, tile.images.begin, tile.group * conv_.input_channels,
                                                  tile.rows.begin, tile.columns.begin))
            : staged,
        reads_tile_directly ? conv_.input.channel_stride : static_cast<ptrdiff_t>(staged_stride), ones};
    float* const contiguous_output = find_contiguous_output(tile);
    // Adjacent tiles share cache lines of the output. They start with different panels, so that two threads rarely
    // write to the same line at a time.
    const size_t panel_count = tile.panels.end - tile.panels.begin,
                 first_panel_offset = tile.rows.begin / tiling_.tile_rows + tile.columns.begin / tiling_.tile_columns;
    for (size_t i = 0; i < panel_count; ++i) {
      const size_t panel = tile.panels.begin + (i + first_panel_offset) % panel_count;
      const float* const weights = get_or_pack_panel(conv_, tile.group, panel, panel_scratch);
      const range channels = {std::max(tile.channels.begin, panel * panel_width),
                              std::min(tile.channels.end, (panel + 1) * panel_width)};
      if (contiguous_output) {
        const auto channel_stride = static_cast<size_t>(conv_.output.channel_stride);
        multiply_channels(tile, channels, weights, image_operand, conv_.bias, conv_.activation.function, sums,
                          contiguous_output + channels.begin * channel_stride, channel_stride);
        apply_normalization(conv_, tile.group * conv_.output_channels + channels.begin,
                            contiguous_output + channels.begin * channel_stride, position_count,
                            channels.end - channels.begin);
      } else {
        const bool fuses_epilogue = has_fusible_epilogue(conv_);
        multiply_channels(tile, channels, weights, image_operand, fuses_epilogue ? conv_.bias : nullptr,
                          fuses_epilogue ? conv_.activation.function : VELTActivationFunctionIdentity, sums,
                          transposed_sums, row_length);
        write_channel_major_sums(tile, panel, transposed_sums, row_length, fuses_epilogue);
      }
    }
  }

  // Computes the results [output channel][position] of a tile, for some of the output channels in a weight panel.
  // `channel_stride` is the number of floats from one channel to the next.
  void multiply_channels(const output_tile& tile, range channel_range, const float* panel,
                         const pointwise_operand& image_operand, const float* bias, VELTActivationFunction function,
                         float* sums, float* results, size_t channel_stride) const {
    const size_t channels = channel_range.end - channel_range.begin, position_count = tile.position_count();
    float biases[panel_width] = {};
    if (bias) std::copy_n(bias + tile.group * conv_.output_channels + channel_range.begin, channels, biases);
    const pointwise_operand weights = {panel + channel_range.begin % panel_width, panel_width, biases};
    if (!has_positions_in_lanes_) {
      // With more positions, prefetching the next weight panel gains nothing.
      const bool prefetches_next_panel =
          conv_.has_weight_panels && channel_range.end != tile.channels.end && position_count <= 64;
      multiply_({weights, image_operand, position_count, conv_.input_channels, sums, panel_width, function, channels,
                 prefetches_next_panel ? panel + conv_.input_channels * panel_width : nullptr});
      constexpr size_t chunk = 128;  // positions that are transposed at a time, so that cache lines of the output are
                                     // complete before they are evicted
      for (size_t x = 0; x < position_count; x += chunk)
        transpose_2d(sizeof(float), channels, std::min(chunk, position_count - x), sums + x * panel_width, panel_width,
                     results + x, channel_stride);
      return;
    }
    // If the last register tile wouldn't use all lanes, or half of them, it starts earlier and overlaps the previous
    // tile.
    const size_t end_position = std::max(position_count, panel_width);
    for (size_t x = 0; x < end_position; x += panel_width) {
      const size_t used_lanes = end_position - x <= half_panel ? half_panel : panel_width,
                   position = std::min(x, end_position - used_lanes);
      multiply_({{image_operand.data + position, image_operand.channel_stride, image_operand.bias_factors}, weights,
                 channels, conv_.input_channels, results + position, channel_stride, function, used_lanes});
    }
  }

  // Returns the address in the output where the kernels can store the results of a tile, for the first channel of the
  // group. Returns null if results have to be copied or converted.
  float* find_contiguous_output(const output_tile& tile) const {
    const bool is_contiguous = tile.images.end - tile.images.begin == 1 &&
                               (tile.height() == 1 || conv_.output.row_stride == static_cast<ptrdiff_t>(tile.width()));
    if (!is_contiguous || !can_store_directly(conv_) ||
        (has_positions_in_lanes_ && tile.position_count() < panel_width))
      return nullptr;
    return static_cast<float*>(
        output_ptr(conv_, tile.images.begin, tile.group * conv_.output_channels, tile.rows.begin, tile.columns.begin));
  }

  // Copies the input of a tile to the buffer `staged`, as [input channel][position].
  void stage_positions(const output_tile& tile, float* staged, size_t channel_stride) const {
    const size_t column_count = tile.width(),
                 first_input_column = tile.columns.begin * static_cast<size_t>(conv_.x_axis.step);
    const ptrdiff_t column_stride = conv_.x_axis.step * conv_.input.column_stride;
    float* out = staged;
    for (size_t i = tile.images.begin; i < tile.images.end; ++i)
      for (size_t y = tile.rows.begin; y < tile.rows.end; ++y, out += column_count) {
        const void* const in = input_ptr(conv_, i, tile.group * conv_.input_channels,
                                         y * static_cast<size_t>(conv_.y_axis.step), first_input_column);
        read_rows_as_fp32(
            to_fp32_,
            {const_cast<void*>(in), conv_.input.channel_stride, column_stride, conv_.input_channels, column_count}, out,
            channel_stride);
      }
    for (size_t c = 0; c < conv_.input_channels; ++c, staged += channel_stride)
      std::fill(staged + tile.position_count(), staged + channel_stride, 0.0f);
  }

  const pointwise_kernel multiply_ = select_kernels_for_cpu(multiply_pointwise);
  const bool reads_input_directly_ = can_read_input_directly(conv_), has_positions_in_lanes_;
};

float estimate_pointwise_time(const convolution& conv, const layer_size& size) {
  constexpr float max_cached_results = 1 << 16;  // results that fit into L2
  const auto lane_cost = [](float n) { return static_cast<float>(estimate_lane_cost(static_cast<size_t>(n))); };
  const float position_vectors = std::ceil(size.output_positions / panel_width),
              // With a single output channel, each addition waits for the previous one.
      channels = size.output_channels > 1 ? size.output_channels : 8,
              positions_in_lanes_time =
                  1.06f * (std::max<float>(panel_width, lane_cost(size.output_positions)) + 3) * channels,
              outputs_in_lanes_time =
                  (size.output_positions + 3) * lane_cost(size.output_channels) * (1 + 10 / size.input_channels);
  const bool has_positions_in_lanes = positions_in_lanes_time < outputs_in_lanes_time,
             needs_conversion = conv.input.type != VELTDataTypeFloat32,
             is_strided = conv.x_axis.step > 1 || (conv.y_axis.out_size > 1 && !has_mergeable_rows(conv)),
             has_few_positions = size.output_positions < panel_width;
  const float register_tiles = has_positions_in_lanes ? position_vectors * std::ceil(size.output_channels / 12)
                                                      : std::ceil(size.output_positions / 12) * size.panels,
              mac_time = 0.0072f * size.input_channels * std::min(positions_in_lanes_time, outputs_in_lanes_time) +
                         31 * register_tiles,
              copied_rows = is_strided ? size.output_rows : 1,
              copying_time = estimate_copy_time(conv, copied_rows, size.input_channels * copied_rows,
                                                size.input_channels * size.output_positions),
              write_time = conv.y_axis.out_size > 1 && !has_contiguous_rows(conv.output, conv.x_axis.out_size)
                               ? size.output_channels * (16 * size.output_rows + 0.05f * size.output_positions)
                               : 0,
              output_time = needs_conversion || (has_few_positions && (has_positions_in_lanes || conv.images > 1))
                                ? 27 * size.output_channels
                                : write_time,
              uncached_results = std::max(
                  0.0f, size.images_times_groups * size.output_channels * size.output_positions - max_cached_results),
              time = size.images_times_groups *
                         (mac_time + (is_strided || needs_conversion ? copying_time : 0) + output_time) +
                     0.06f * uncached_results;
  // Tiles distribute the work more evenly to threads than the rows that other algorithms split.
  constexpr float parallel_gain = 0.75f;
  return pointwise_threads(conv) > 1 ? parallel_gain * time : time;
}

void convolve_pointwise(const convolution& conv) {
  const convolution merged = merge_image_rows(conv);
  pointwise_convolution(merged, pointwise_planner(merged).best_plan()).run();
}

}  // namespace

constexpr convolution_algorithm pointwise{"points", convolve_pointwise,
                                          supports_3d | uses_weight_panels | applies_normalization,
                                          estimate_pointwise_time, is_pointwise};

}  // namespace velt
