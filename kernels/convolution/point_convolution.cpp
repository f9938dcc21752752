// 1 x 1 kernels: products of two matrices, which are read in place if possible. Either output channels or positions are
// in the SIMD lanes, whichever leaves fewer lanes unused.
#include "foundation/config.h"
#include "foundation/thread_scratch.h"
#include "foundation/work_split.h"
#include "kernels/convolution/algorithms.h"
#include "kernels/convolution/bands.h"
#include "kernels/convolution/point_kernels.h"
#include "kernels/convolution/rows.h"
#include "kernels/convolution/term_kernels.h"
#include "kernels/convolution/weights.h"
#include "platform/parallel.h"

#include <algorithm>
#include <cmath>

namespace velt {
namespace {

constexpr size_t half_panel = panel_width / 2;           // enough for up to 16 remaining lanes

// Returns the cost of some lanes, in lanes of full tiles. A half tile loads as many scalars as a full one, so it takes
// more than half as long.
size_t lane_cost(size_t lanes) {
  constexpr size_t half_tile_cost = 20;
  const size_t last_lanes = lanes % panel_width;
  return lanes - last_lanes + (last_lanes == 0 ? 0 : last_lanes <= half_panel ? half_tile_cost : panel_width);
}

bool has_contiguous_rows(const image_planes& planes, int64_t width) {
  return planes.column_stride == 1 && planes.row_stride == width;
}

// Whether the rows of each image are contiguous, in input and output.
bool has_mergeable_rows(const convolution& conv) {
  return conv.rows.step == 1 && conv.columns.step == 1 && has_contiguous_rows(conv.input, conv.columns.out) &&
         has_contiguous_rows(conv.output, conv.columns.out);
}
// Returns a convolution in which each image is a single row, if that is possible.
convolution with_merged_rows(const convolution& conv) {
  if (!has_mergeable_rows(conv)) return conv;
  convolution merged = conv;
  merged.columns.in = merged.columns.out = conv.rows.out * conv.columns.out;
  merged.rows = {};
  return merged;
}

bool can_read_points_in_place(const convolution& conv) {
  return conv.input.type == VELTDataTypeFloat32 && conv.input.column_stride == 1 && conv.columns.step == 1 &&
         conv.rows.out == 1;
}

size_t pointwise_threads(const convolution& conv) {
  const auto positions = static_cast<size_t>(conv.rows.out * conv.columns.out);
  const bool is_parallel = conv.images * conv.groups * positions * conv.inputs * conv.outputs >= 2 * min_task_macs;
  return is_parallel ? thread_count_for(conv.threads) : 1;
}

struct pointwise_plan {
  band_plan bands;
  bool has_positions_in_lanes = false;
};

// Finds the plan whose slowest thread has the least work.
class pointwise_planner {
 public:
  explicit pointwise_planner(const convolution& conv)
      : conv_(conv), height_(static_cast<size_t>(conv.rows.out)), width_(static_cast<size_t>(conv.columns.out)),
        panels_(ceil_div(conv.outputs, panel_width)), threads_(available_threads(pointwise_threads(conv))) {
    const size_t max_band_positions =
        std::clamp(max_strip_floats / conv.inputs / panel_width * panel_width, panel_width, max_positions);
    const size_t bands = height_ == 1 ? ceil_div(width_, max_band_positions)
                                      : ceil_div(height_, std::max<size_t>(1, max_band_positions / width_));
    for (const bool positions_in_lanes : {true, false}) {
      consider(positions_in_lanes, bands, max_band_positions);
      for (size_t unit = threads_; threads_ > 1 && unit <= 2 * threads_; unit += threads_)
        consider(positions_in_lanes, round_up(bands, unit), max_band_positions);
    }
  }
  const pointwise_plan& best() const { return best_; }

 private:
  static constexpr size_t max_positions = 448;

  void consider(bool positions_in_lanes, size_t min_bands, size_t max_band_positions) {
    pointwise_plan plan{.bands = {}, .has_positions_in_lanes = positions_in_lanes};
    band_plan& band = plan.bands;
    if (height_ == 1) {
      band.columns = std::min(width_, round_up(ceil_div(width_, min_bands), positions_in_lanes ? panel_width : 1));
    } else {
      band.columns = std::min(width_, max_band_positions);
      band.rows = ceil_div(height_, min_bands);
    }
    if (band.positions() == height_ * width_ && !can_read_points_in_place(conv_))
      band.images = std::clamp<size_t>(max_band_positions / band.positions(), 1, conv_.images);
    const size_t band_count = ceil_div(conv_.images, band.images) * ceil_div(height_, band.rows) *
                              ceil_div(width_, band.columns) * conv_.groups;
    // If a small image has more output than input channels, only the output channels are split: each thread reads the
    // whole input.
    band.splits_panels = positions_in_lanes && conv_.outputs > conv_.inputs && height_ == 1 && band.columns == width_ &&
                         width_ >= panel_width && band.images == 1 && can_store_directly(conv_);
    const size_t max_splits = threads_ == 1        ? 1
                              : band.splits_panels ? std::max(panels_, std::min(threads_, conv_.outputs / 8))
                                                   : panels_;
    for (size_t splits = 1, previous = 0; splits > previous;
         previous = splits, splits = std::min(2 * splits, max_splits)) {
      const size_t outputs_per_band =
          band.splits_panels ? ceil_div(conv_.outputs, splits) : ceil_div(panels_, splits) * panel_width;
      const size_t cost = time_of_chunks(band_count * splits, threads_) * estimate_cost(plan, outputs_per_band);
      if (cost < min_cost_) min_cost_ = cost, best_ = plan, best_.bands.channel_splits = splits;
    }
  }

  // Returns the cost of a band with some of the output channels, in multiply-accumulates, including those of unused
  // lanes.
  size_t estimate_cost(const pointwise_plan& plan, size_t outputs) const {
    // transpose_cost is in input channels, load_cost and staging_cost (of the input) are in output channels,
    // row_start_cost (of a staged row) is in multiply-accumulates, and weight_load_cost is in positions.
    constexpr size_t transpose_cost = 10, load_cost = 4, staging_cost = 16, row_start_cost = 600, weight_load_cost = 3;
    const size_t rows = plan.bands.images * plan.bands.rows;
    // A single thread gains if the last band is smaller.
    const size_t columns = threads_ > 1 ? plan.bands.columns : ceil_div(width_, ceil_div(width_, plan.bands.columns)),
                 positions = rows * columns;
    const size_t input_cost =
        can_read_points_in_place(conv_) ? positions * load_cost : positions * staging_cost + rows * row_start_cost;
    const size_t channels = std::min(outputs, conv_.outputs), lanes = std::max(panel_width, lane_cost(positions));
    // Planes aren't adjacent, which takes 1/16 longer.
    const size_t product_cost =
        plan.has_positions_in_lanes
            ? (lanes + weight_load_cost) * channels * (conv_.inputs + conv_.inputs / 16)
            : (positions + weight_load_cost) * lane_cost(channels) * (conv_.inputs + transpose_cost);
    // If bands end within a cache line of the output, two threads write to this line.
    constexpr size_t shared_line_cost = 3000;  // in multiply-accumulates
    const bool splits_cache_lines =
        threads_ > 1 && positions < height_ * width_ && (positions % 16 != 0 || conv_.output.channel_stride % 16 != 0);
    return product_cost + input_cost * conv_.inputs + (splits_cache_lines ? outputs * shared_line_cost : 0);
  }

  const convolution& conv_;
  const size_t height_, width_, panels_, threads_;
  pointwise_plan best_;
  size_t min_cost_ = SIZE_MAX;
};

class pointwise_convolution : band_convolution {
 public:
  pointwise_convolution(const convolution& conv, const pointwise_plan& plan)
      : band_convolution(conv, plan.bands), has_positions_in_lanes_(plan.has_positions_in_lanes) {}

  void run() const {
    parallel_bands(conv_.inputs, [this](const band& b) { compute(b); });
  }

 private:
  void compute(const band& b) const {
    // Elements after the last position are only read if positions are in the lanes.
    const size_t positions = b.positions(), row_length = round_up(positions, panel_width) + 16,
                 staged_stride = has_positions_in_lanes_ || positions % panel_width == 0 ? row_length : positions,
                 result_floats = row_length * panel_width;
    const bool is_in_place = reads_in_place_ && (!has_positions_in_lanes_ || positions >= panel_width);
    float* const sums =
        static_cast<float*>(thread_scratch((2 * result_floats + row_length + panel_scratch_floats(conv_) +
                                            (is_in_place ? 0 : conv_.inputs * staged_stride)) *
                                           sizeof(float)));
    float *const buffer = sums + result_floats, *const ones = buffer + result_floats,
                 *const panel_scratch = ones + row_length, *const strip = panel_scratch + panel_scratch_floats(conv_);
    std::fill_n(ones, row_length, 1.0f);
    if (!is_in_place) stage_positions(b, strip, staged_stride);
    const pointwise_operand image_operand = {
        is_in_place ? static_cast<const float*>(
                          input_ptr(conv_, b.images.begin, b.group * conv_.inputs, b.rows.begin, b.columns.begin))
                    : strip,
        is_in_place ? conv_.input.channel_stride : static_cast<ptrdiff_t>(staged_stride), ones};
    float* const direct_results = find_direct_results(b);
    // Adjacent bands share cache lines of the output, so they start with different panels.
    const size_t panel_count = b.panels.end - b.panels.begin,
                 rotation = b.rows.begin / plan_.rows + b.columns.begin / plan_.columns;
    for (size_t i = 0; i < panel_count; ++i) {
      const size_t panel = b.panels.begin + (i + rotation) % panel_count;
      const float* const weights = get_or_pack_panel(conv_, b.group, panel, panel_scratch);
      const range channels = {std::max(b.channels.begin, panel * panel_width),
                              std::min(b.channels.end, (panel + 1) * panel_width)};
      if (direct_results) {
        const auto channel_stride = static_cast<size_t>(conv_.output.channel_stride);
        multiply_channels(b, channels, weights, image_operand, conv_.bias, conv_.activation.function, sums,
                          direct_results + channels.begin * channel_stride, channel_stride);
        apply_normalization(conv_, b.group * conv_.outputs + channels.begin,
                            direct_results + channels.begin * channel_stride, positions, channels.end - channels.begin);
      } else {
        const bool is_simple = has_fusible_epilogue(conv_);
        multiply_channels(b, channels, weights, image_operand, is_simple ? conv_.bias : nullptr,
                          is_simple ? conv_.activation.function : VELTActivationFunctionIdentity, sums, buffer,
                          row_length);
        finish_channel_major(b, panel, buffer, row_length, is_simple);
      }
    }
  }

  // Computes the results [output channel][position] for some channels of a panel, with `channel_stride` floats from one
  // channel to the next.
  void multiply_channels(const band& b, range channel_range, const float* panel, const pointwise_operand& image_operand,
                         const float* bias, VELTActivationFunction function, float* sums, float* results,
                         size_t channel_stride) const {
    const size_t channels = channel_range.end - channel_range.begin, positions = b.positions();
    float biases[panel_width] = {};
    if (bias) std::copy_n(bias + b.group * conv_.outputs + channel_range.begin, channels, biases);
    const pointwise_operand weights = {panel + channel_range.begin % panel_width, panel_width, biases};
    if (!has_positions_in_lanes_) {
      // With many positions, prefetching the next panel gains nothing.
      const bool prefetches_next_panel =
          conv_.has_weight_panels && channel_range.end != b.channels.end && positions <= 64;
      multiply_({weights, image_operand, positions, conv_.inputs, sums, panel_width, function, channels,
                 prefetches_next_panel ? panel + conv_.inputs * panel_width : nullptr});
      constexpr size_t chunk = 128;  // so few that cache lines aren't evicted half written
      for (size_t x = 0; x < positions; x += chunk)
        transpose_2d(sizeof(float), channels, std::min(chunk, positions - x), sums + x * panel_width, panel_width,
                     results + x, channel_stride);
      return;
    }
    // The last tile starts earlier, so that it is full or half full.
    const size_t end = std::max(positions, panel_width);
    for (size_t x = 0; x < end; x += panel_width) {
      const size_t lanes = end - x <= half_panel ? half_panel : panel_width, position = std::min(x, end - lanes);
      multiply_({{image_operand.data + position, image_operand.channel_stride, image_operand.bias_term}, weights,
                 channels, conv_.inputs, results + position, channel_stride, function, lanes});
    }
  }

  // Returns where the band's results can be stored directly, from the first channel of the group on, or null.
  float* find_direct_results(const band& b) const {
    const bool is_contiguous = b.images.end - b.images.begin == 1 &&
                               (b.height() == 1 || conv_.output.row_stride == static_cast<ptrdiff_t>(b.width()));
    if (!is_contiguous || !can_store_directly(conv_) || (has_positions_in_lanes_ && b.positions() < panel_width))
      return nullptr;
    return static_cast<float*>(
        output_ptr(conv_, b.images.begin, b.group * conv_.outputs, b.rows.begin, b.columns.begin));
  }

  // Copies the input of a band as [input channel][position].
  void stage_positions(const band& b, float* strip, size_t channel_stride) const {
    const size_t n = b.width(), x = b.columns.begin * static_cast<size_t>(conv_.columns.step);
    const ptrdiff_t column_stride = conv_.columns.step * conv_.input.column_stride;
    float* out = strip;
    for (size_t i = b.images.begin; i < b.images.end; ++i)
      for (size_t y = b.rows.begin; y < b.rows.end; ++y, out += n) {
        const void* const in = input_ptr(conv_, i, b.group * conv_.inputs, y * static_cast<size_t>(conv_.rows.step), x);
        read_rows(to_fp32_, {const_cast<void*>(in), conv_.input.channel_stride, column_stride, conv_.inputs, n}, out,
                  channel_stride);
      }
    for (size_t c = 0; c < conv_.inputs; ++c, strip += channel_stride)
      std::fill(strip + b.positions(), strip + channel_stride, 0.0f);
  }

  const pointwise_kernel multiply_ = for_this_processor(multiply_pointwise);
  const bool reads_in_place_ = can_read_points_in_place(conv_), has_positions_in_lanes_;
};

float pointwise_time(const convolution& conv, const layer_size& size) {
  constexpr float max_cached_results = 1 << 16;  // fit into L2
  const auto lane_cost_of = [](float n) { return static_cast<float>(lane_cost(static_cast<size_t>(n))); };
  const float position_vectors = std::ceil(size.positions / panel_width),
              outputs = size.outputs > 1 ? size.outputs : 8,  // with a single output channel, additions wait for each
                                                              // other
              positions_in_lanes = 1.06f * (std::max<float>(panel_width, lane_cost_of(size.positions)) + 3) * outputs,
              outputs_in_lanes = (size.positions + 3) * lane_cost_of(size.outputs) * (1 + 10 / size.inputs);
  const bool has_positions_in_lanes = positions_in_lanes < outputs_in_lanes,
             needs_conversion = conv.input.type != VELTDataTypeFloat32,
             is_strided = conv.columns.step > 1 || (conv.rows.out > 1 && !has_mergeable_rows(conv)),
             has_few_positions = size.positions < panel_width;
  const float tiles = has_positions_in_lanes ? position_vectors * std::ceil(size.outputs / 12)
                                             : std::ceil(size.positions / 12) * size.panels,
              sum_time = 0.0072f * size.inputs * std::min(positions_in_lanes, outputs_in_lanes) + 31 * tiles,
              copied_rows = is_strided ? size.rows : 1,
              copying_time = copy_time(conv, copied_rows, size.inputs * copied_rows, size.inputs * size.positions),
              write_time = conv.rows.out > 1 && !has_contiguous_rows(conv.output, conv.columns.out)
                               ? size.outputs * (16 * size.rows + 0.05f * size.positions)
                               : 0,
              output_time = needs_conversion || (has_few_positions && (has_positions_in_lanes || conv.images > 1))
                                ? 27 * size.outputs
                                : write_time,
              uncached = std::max(0.0f, size.image_groups * size.outputs * size.positions - max_cached_results),
              time =
                  size.image_groups * (sum_time + (is_strided || needs_conversion ? copying_time : 0) + output_time) +
                  0.06f * uncached;
  constexpr float parallel_gain = 0.75f;  // work is distributed more evenly than by rows
  return pointwise_threads(conv) > 1 ? parallel_gain * time : time;
}

void convolve_pointwise(const convolution& conv) {
  const convolution merged = with_merged_rows(conv);
  pointwise_convolution(merged, pointwise_planner(merged).best()).run();
}

}  // namespace

constexpr convolution_algorithm pointwise{"points", convolve_pointwise,
                                          supports_3d | uses_weight_panels | applies_normalization, pointwise_time,
                                          is_pointwise};

}  // namespace velt
