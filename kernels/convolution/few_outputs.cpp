// Convolutions with output positions in the SIMD lanes. The input is first copied (staged) to a buffer. If the step is
// n, the copy of a row consists of n phases, and phase i has the elements i, i + n, i + 2n, ... So the elements under a
// kernel tap are contiguous for adjacent output positions.
#include "foundation/config.h"
#include "foundation/thread_scratch.h"
#include "kernels/activation/activation.h"
#include "kernels/convolution/algorithms.h"
#include "kernels/convolution/rows.h"
#include "kernels/convolution/small_kernel.h"
#include "kernels/convolution/term_kernels.h"
#include "kernels/convolution/weights.h"
#include "platform/parallel.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <new>
#include <utility>
#include <vector>

namespace velt {
namespace {

constexpr size_t min_row_length = 1 << 8;              // minimum output positions in each part, if a row is split
constexpr size_t min_chunk_macs = size_t{1} << 17;     // minimum multiply-accumulates that are worth another thread
// Maximum number of output channels that are summed at a time, and share the loads of the input.
constexpr size_t max_channels_at_once = 12;

// The layout of the copied input along an axis, for `output_count` output positions. With a step of n, phase i has the
// elements i, i + n, i + 2n, ... There are `phase_count` phases with `phase_length` elements each.
struct phased_axis {
  size_t phase_count = 1, phase_length = 1;

  phased_axis() = default;
  phased_axis(const window_axis& axis, size_t output_count) : phase_count(static_cast<size_t>(axis.step)) {
    phase_length = output_count + (static_cast<size_t>(window_span(axis)) - 1) / phase_count;
    phase_count = std::min(phase_count, static_cast<size_t>(window_span(axis)));  // omits phases that no window uses
  }
};

// A chunk of the output: some rows and columns of an image, for the output channels of a group.
struct output_chunk {
  size_t image, group;
  range rows, columns;

  size_t height() const { return rows.end - rows.begin; }
  size_t width() const { return columns.end - columns.begin; }
};

// Whether all output rows can be computed as a single long row. This is so if windows don't overlap, since no window
// then reads the elements of the next row.
bool can_merge_rows(const convolution& conv) {
  return window_span(conv.x_axis) <= conv.x_axis.step && conv.output.row_stride == conv.x_axis.out_size;
}

// Whether the kernels can read the input in place, without copying it first. The kernel has to be 1 x 1, the input fp32
// with contiguous rows, and the number of positions that are summed together a multiple of panel_width.
bool can_read_input_directly(const convolution& conv) {
  const image_planes& in = conv.input;
  const auto width = static_cast<size_t>(conv.x_axis.out_size),
             plane_size = static_cast<size_t>(conv.y_axis.out_size) * width;
  return is_pointwise(conv) && !is_3d(conv) && conv.y_axis.step == 1 && conv.x_axis.step == 1 &&
         in.type == VELTDataTypeFloat32 && in.column_stride == 1 && in.row_stride == conv.x_axis.out_size &&
         in.channel_stride >= 0 &&
         (conv.input_channels * plane_size <= max_staged_floats ? plane_size : width) % panel_width == 0 &&
         conv.input_channels * static_cast<size_t>(in.channel_stride) <= std::numeric_limits<int32_t>::max();
}

class few_outputs_convolution {
 public:
  few_outputs_convolution(const convolution& conv, bool fuses_epilogue) : conv_(conv), fuses_epilogue_(fuses_epilogue) {
    const auto height = static_cast<size_t>(conv.y_axis.out_size);
    set_chunk_width(static_cast<size_t>(conv.x_axis.out_size));
    // If there are few images, splits them into enough chunks for all threads. With a fused epilogue, there are twice
    // as many chunks, so that threads finish together even if one is delayed. Splits rows only if an image has fewer
    // rows than chunks.
    const size_t threads = available_threads(resolve_thread_count(conv.threads)),
                 min_chunks =
                     ceil_div(fuses_epilogue_ && threads > 1 ? 2 * threads : threads, conv.images * conv.groups),
                 macs_per_column = conv_.weights_per_output() * conv.output_channels,
                 min_rows = ceil_div(min_chunk_macs, macs_per_column * staged_x_axis_.phase_length);
    if (fuses_epilogue_ && min_chunks > height)
      set_chunk_width(
          std::min(chunk_width_, std::max({min_row_length / 2, ceil_div(chunk_width_, ceil_div(min_chunks, height)),
                                           ceil_div(min_chunk_macs, macs_per_column)})));
    const size_t max_rows = std::min(height, std::max(min_rows, ceil_div(height, min_chunks)));
    const auto fit_height_and_measure_staging = [&] {
      chunk_height_ = choose_chunk_height(max_rows, staged_x_axis_.phase_length, [&](size_t rows) {
        return staged_y_axis_ = phased_axis(conv.y_axis, rows), staged_floats();
      });
      return static_cast<float>(staged_floats()) / static_cast<float>(chunk_height_ * chunk_width_);
    };
    // Narrower chunks with several rows may need less input per result than chunks of a single long row.
    size_t best_chunk_width = chunk_width_;
    float min_staged_per_output = fit_height_and_measure_staging();
    for (size_t width = chunk_width_;
         !conv.has_small_kernel_order && chunk_height_ < max_rows && width >= min_row_length;) {
      set_chunk_width(width = (width + 1) / 2);
      if (const float staged = fit_height_and_measure_staging(); staged < 0.8f * min_staged_per_output)
        min_staged_per_output = staged, best_chunk_width = width;
    }
    set_chunk_width(best_chunk_width);
    fit_height_and_measure_staging();
    while (!conv.has_small_kernel_order && staged_floats() > max_staged_floats && chunk_width_ > min_row_length)
      set_chunk_width((chunk_width_ + 1) / 2);
    // the offsets in mac_offsets have 32 bits
    if (staged_floats() > std::numeric_limits<int32_t>::max()) throw std::bad_alloc();
    reads_input_directly_ = !fuses_epilogue && can_read_input_directly(conv) &&
                            chunk_width_ == static_cast<size_t>(conv.x_axis.out_size) &&
                            (chunk_height_ == height || chunk_width_ % panel_width == 0);
    if (!conv.has_small_kernel_order && conv.initial_sum != sum_start::bias_by_channel)
      channels_at_once_ = ceil_div(conv.output_channels, ceil_div(conv.output_channels, max_channels_at_once));
    build_mac_list();
  }

  void set_chunk_width(size_t width) {
    chunk_width_ = width;
    staged_x_axis_ = phased_axis(conv_.x_axis, width);
    used_staged_row_length_ = staged_x_axis_.phase_length;
    // Copied input rows that start at a cache line span fewer cache lines.
    if (fuses_epilogue_ && !can_merge_rows(conv_))
      staged_x_axis_.phase_length = round_up(used_staged_row_length_, positions_per_block);
  }

  void build_mac_list() {
    const convolution& conv = conv_;
    const auto height = static_cast<size_t>(conv.y_axis.window_size),
               width = static_cast<size_t>(conv.x_axis.window_size);
    mac_list_.reserve(conv_.weights_per_output() + mac_prefetch_distance);
    struct staged_position { size_t phase, index_in_phase; };
    const auto find_staged_position = [](const window_axis& axis, size_t tap) -> staged_position {
      const size_t input_offset = tap * static_cast<size_t>(axis.dilation), step = static_cast<size_t>(axis.step);
      // Avoids divisions, which would dominate the time of small layers.
      if (step == 1) return {0, input_offset};
      return {input_offset % step, input_offset / step};
    };
    for_each_weight(conv, conv.accumulation, [&](size_t c, size_t y, size_t x) {
      const staged_position row = find_staged_position(conv.y_axis, y), column = find_staged_position(conv.x_axis, x);
      const size_t phase_plane_index =
          (c * staged_y_axis_.phase_count + row.phase) * staged_x_axis_.phase_count + column.phase;
      const size_t vector_offset =
          reads_input_directly_
              ? c * static_cast<size_t>(conv.input.channel_stride)
              : (phase_plane_index * staged_y_axis_.phase_length + row.index_in_phase) * staged_x_axis_.phase_length +
                    column.index_in_phase;
      const ptrdiff_t scalar_offset = fuses_epilogue_
                                          ? static_cast<ptrdiff_t>(((c * height + y) * width + x) * panel_width)
                                          : &weight_at(conv, 0, 0, c, y * width + x) - &weight_at(conv, 0, 0, 0, 0);
      mac_list_.push_back({static_cast<int32_t>(vector_offset), static_cast<int32_t>(scalar_offset)});
    });
    mac_list_.insert(mac_list_.end(), mac_prefetch_distance, mac_offsets(mac_list_.back()));
  }

  void run() {
    const auto height = static_cast<size_t>(conv_.y_axis.out_size), width = static_cast<size_t>(conv_.x_axis.out_size);
    const size_t row_chunks = ceil_div(height, chunk_height_), column_chunks = ceil_div(width, chunk_width_),
                 threads = resolve_thread_count(conv_.threads),
                 chunks = conv_.images * conv_.groups * row_chunks * column_chunks;
    const size_t chunk_macs =
        conv_.weights_per_output() * conv_.output_channels * chunk_height_ * staged_x_axis_.phase_length;
    // Computes several adjacent chunks in each task if the chunks are small.
    const size_t chunks_per_task = std::clamp<size_t>(min_chunk_macs / std::max<size_t>(chunk_macs, 1), 1, chunks);
    parallel_apply(ceil_div(chunks, chunks_per_task), chunks * chunk_macs < 2 * min_chunk_macs ? 1 : threads,
                   [&](size_t task, size_t) {
                     const size_t end = std::min(chunks, (task + 1) * chunks_per_task);
                     for (size_t chunk = task * chunks_per_task; chunk < end; ++chunk) {
                       const size_t image_and_group = chunk / column_chunks / row_chunks,
                                    y = chunk / column_chunks % row_chunks * chunk_height_;
                       compute_chunk({image_and_group / conv_.groups, image_and_group % conv_.groups,
                                      {y, std::min(y + chunk_height_, height)},
                                      even_chunk(width, chunk % column_chunks, column_chunks)});
                     }
                   });
  }

 private:
  size_t staged_floats() const {
    return conv_.input_channels * staged_y_axis_.phase_count * staged_x_axis_.phase_count *
           staged_y_axis_.phase_length * staged_x_axis_.phase_length;
  }

  // Computes the results of a chunk with a kernel that applies the bias and the activation in registers. The kernel
  // stores fp32 results directly in the output. Results of other types are first stored in `row_buffer`, as many rows
  // as fit into L1, and then converted.
  void compute_fused_rows(const output_chunk& chunk, const float* staged, float* panel_scratch,
                          float* row_buffer) const {
    const kernel_activation activation = kernel_activation_of(conv_.activation);
    const bool writes_directly = from_fp32_.is_plain_copy();
    const size_t width = chunk.width(), rows_at_once = writes_directly ? chunk.height() : buffered_row_count();
    const bool is_single_row = can_merge_rows(conv_) && width == static_cast<size_t>(conv_.x_axis.out_size);
    const ptrdiff_t row_stride = writes_directly ? conv_.output.row_stride : static_cast<ptrdiff_t>(width),
                    channel_stride =
                        writes_directly ? conv_.output.channel_stride : static_cast<ptrdiff_t>(rows_at_once * width);
    for (size_t panel = 0; panel < ceil_div(conv_.output_channels, panel_width); ++panel) {
      const float* const weights = get_or_pack_panel(conv_, chunk.group, panel, panel_scratch);
      const size_t first_output = panel * panel_width,
                   first_channel = chunk.group * conv_.output_channels + first_output,
                   channel_count = std::min(panel_width, conv_.output_channels - first_output);
      float bias[panel_width];
      for (size_t c = 0; c < channel_count; ++c) bias[c] = final_bias(conv_, first_channel + c);
      for (size_t first_row = 0; first_row < chunk.height(); first_row += rows_at_once) {
        const size_t rows = std::min(rows_at_once, chunk.height() - first_row);
        const auto output_data = [&](size_t c) {
          return output_ptr(conv_, chunk.image, first_channel + c, chunk.rows.begin + first_row, chunk.columns.begin);
        };
        float* const out = writes_directly ? static_cast<float*>(output_data(0)) : row_buffer;
        kernels_.convolve_rows({.input = staged + first_row * staged_x_axis_.phase_length,
                                .input_row_stride = staged_x_axis_.phase_length,
                                .weights = weights,
                                .mac_list = mac_list_.data(),
                                .mac_count = conv_.weights_per_output(),
                                .channel_count = channel_count,
                                .row_count = is_single_row ? 1 : rows,
                                .row_length = is_single_row ? rows * width : width,
                                .out = out,
                                .channel_stride = channel_stride,
                                .row_stride = row_stride,
                                .bias = bias,
                                .is_clamped = activation.is_clamped,
                                .max_value = activation.max_value});
        for (size_t c = 0; !activation.is_supported && c < channel_count; ++c)
          apply_activation(out + static_cast<ptrdiff_t>(c) * channel_stride, row_stride, rows, width);
        for (size_t c = 0; !writes_directly && c < channel_count; ++c)
          write_fp32_rows(from_fp32_, row_buffer + c * rows_at_once * width, width,
                          {output_data(c), conv_.output.row_stride, 1, rows, width});
        normalize_rows(first_channel, output_data(0), rows, width, channel_count);
      }
    }
  }

  // Calls visit_row(offset, width) for each row of results, or once if the rows are contiguous.
  template <class F> static void for_each_row(ptrdiff_t row_stride, size_t row_count, size_t width, F&& visit_row) {
    if (row_stride == static_cast<ptrdiff_t>(width)) width *= std::exchange(row_count, 1);
    for (size_t y = 0; y < row_count; ++y) visit_row(static_cast<ptrdiff_t>(y) * row_stride, width);
  }

  void apply_activation(float* results, ptrdiff_t row_stride, size_t row_count, size_t width) const {
    for_each_row(row_stride, row_count, width, [&](ptrdiff_t offset, size_t n) {
      apply_bias_and_activation(VELTDataTypeFloat32, results + offset, results + offset, conv_.activation, n, -0.0f);
    });
  }

  size_t buffered_row_count() const { return std::clamp<size_t>(min_row_length / chunk_width_, 1, chunk_height_); }

  // Adjacent output channels that are summed together. All copied input rows are processed as one long row, so there
  // are also unused sums, for the positions between two rows.
  struct channel_group {
    const output_chunk& chunk;
    const float* staged_input;
    size_t first_channel, channel_count;  // first_channel: index in the group
    // channel_stride: floats from the sums of one channel to the next
    size_t sums_per_channel, channel_stride;
  };

  void compute_chunk(const output_chunk& chunk) const {
    const size_t sums_per_channel = (chunk.height() - 1) * staged_x_axis_.phase_length + chunk.width();
    constexpr size_t staged_padding = panel_width;       // floats that kernels may access after the last position
    const size_t channel_stride = round_up(sums_per_channel + staged_padding, positions_per_block),
                 scratch_rows = conv_.has_small_kernel_order ? 4 : channels_at_once_ + 1,
                 buffered_floats = panel_width * buffered_row_count() * chunk_width_,
                 scratch_floats =
                     fuses_epilogue_ ? panel_scratch_floats(conv_) + buffered_floats : scratch_rows * channel_stride;
    float* const staged =
        static_cast<float*>(thread_scratch((staged_floats() + staged_padding + scratch_floats) * sizeof(float)));
    float *const sums = staged + staged_floats() + staged_padding, *const partial_sums =
                                                                       sums + channels_at_once_ * channel_stride;
    const float* input = staged;
    if (reads_input_directly_)
      input = static_cast<float*>(
          conv_.input.element_ptr(chunk.image, chunk.group * conv_.input_channels, chunk.rows.begin, 0));
    else stage_input(chunk, staged);
    if (fuses_epilogue_) return compute_fused_rows(chunk, staged, sums, sums + panel_scratch_floats(conv_));
    for (size_t first_channel = 0, channel_count; first_channel < conv_.output_channels;
         first_channel += channel_count) {
      channel_count = std::min(channels_at_once_, conv_.output_channels - first_channel);
      const channel_group channels = {chunk, input, first_channel, channel_count, sums_per_channel, channel_stride};
      if (conv_.has_small_kernel_order)
        convolve_small_kernel({conv_, mac_list_, staged, &weight_at(conv_, chunk.group, first_channel, 0, 0), sums,
                               partial_sums, channel_stride, staged_x_axis_.phase_length, chunk.rows.begin,
                               chunk.height()});
      else if (conv_.initial_sum == sum_start::bias_by_channel) sum_per_input_channel(channels, sums, partial_sums);
      else compute_channel_sums(channels, sums);
      const size_t channel = chunk.group * conv_.output_channels + first_channel;
      for (size_t i = 0; i < channel_count; ++i)
        write_results(chunk, channel + i, sums + i * channel_stride, sums_per_channel);
      normalize_rows(channel, output_ptr(conv_, chunk.image, channel, chunk.rows.begin, chunk.columns.begin),
                     chunk.height(), chunk.width(), channel_count);
    }
  }

  void write_results(const output_chunk& chunk, size_t channel, float* sums, size_t sum_count) const {
    if (!conv_.has_small_kernel_order)
      apply_bias_and_activation(VELTDataTypeFloat32, sums, sums, conv_.activation, sum_count,
                                final_bias(conv_, channel));
    void* const out = output_ptr(conv_, chunk.image, channel, chunk.rows.begin, chunk.columns.begin);
    write_fp32_rows(from_fp32_, sums, staged_x_axis_.phase_length,
                    {out, conv_.output.row_stride, conv_.output.column_stride, chunk.height(), chunk.width()});
  }

  void normalize_rows(size_t channel, void* results, size_t row_count, size_t width, size_t channels) const {
    const auto element_size = static_cast<ptrdiff_t>(from_fp32_.destination_size());
    if (conv_.normalization)
      for_each_row(conv_.output.row_stride, row_count, width, [&](ptrdiff_t offset, size_t n) {
        apply_normalization(conv_, channel, static_cast<std::byte*>(results) + offset * element_size, n, channels);
      });
  }

  void compute_channel_sums(const channel_group& args, float* sums) const {
    // With fewer channels, compute_row_sums is faster than outer products, since it sums more positions at a time.
    constexpr size_t min_outer_product_channels = 3;
    const size_t group = args.chunk.group, channel = group * conv_.output_channels + args.first_channel;
    const float* weights[max_channels_at_once];
    for (size_t i = 0; i < args.channel_count; ++i) {
      weights[i] = &weight_at(conv_, group, args.first_channel + i, 0, 0);
      const float initial = channel_initial_sum(conv_, channel + i);
      if (args.channel_count < min_outer_product_channels)
        kernels_.compute_row_sums({args.staged_input, weights[i], mac_list_.data(), conv_.weights_per_output(),
                                   sums + i * args.channel_stride, args.sums_per_channel, initial});
      else if (conv_.initial_sum != sum_start::zero)
        std::fill_n(sums + i * args.channel_stride, args.channel_stride, initial);
    }
    for (size_t x = 0; args.channel_count >= min_outer_product_channels && x < args.sums_per_channel;
         x += panel_width)
      kernels_.add_outer_products({.vectors = args.staged_input + x,
                                   .scalars = weights,
                                   .column_count = args.channel_count,
                                   .mac_list = mac_list_.data(),
                                   .mac_count = conv_.weights_per_output(),
                                   .sums = sums + x,
                                   .accumulate = conv_.initial_sum != sum_start::zero,
                                   .column_stride = args.channel_stride});
  }

  // Computes an output channel with sum_start::bias_by_channel: one partial sum for each input channel.
  void sum_per_input_channel(const channel_group& args, float* sums, float* partial_sums) const {
    const float* const weights = &weight_at(conv_, args.chunk.group, args.first_channel, 0, 0);
    for_each_partial_sum(conv_, conv_.weights_per_output(), [&](size_t first_mac, size_t mac_count) {
      kernels_.compute_row_sums(
          {args.staged_input, weights, mac_list_.data() + first_mac, mac_count, first_mac ? partial_sums : sums,
           args.sums_per_channel,
           first_mac ? 0 : channel_initial_sum(conv_, args.chunk.group * conv_.output_channels + args.first_channel)});
      for (size_t i = 0; first_mac && i < args.sums_per_channel; ++i) sums[i] += partial_sums[i];
    });
  }

  void stage_input(const output_chunk& chunk, float* out) const {
    const auto row_step = static_cast<size_t>(conv_.y_axis.step), column_step = static_cast<size_t>(conv_.x_axis.step);
    const padded_range input_rows = input_range(conv_.y_axis, chunk.rows.begin, staged_y_axis_.phase_length * row_step),
                       input_columns =
                           input_range(conv_.x_axis, chunk.columns.begin, staged_x_axis_.phase_length * column_step);
    // The copied input has `column_step` phases, each with every `column_step`-th element of a row. If all phases have
    // the same number of elements, a single copy_rows call copies them together.
    const bool can_deinterleave =
        (column_step == 2 || column_step == 4) && staged_x_axis_.phase_count == column_step &&
        input_columns.non_padding.begin % column_step == 0 && input_columns.non_padding.end % column_step == 0 &&
        to_fp32_.is_plain_copy() && conv_.input.column_stride == 1;
    for (size_t c = 0; c < conv_.input_channels; ++c)
      for (size_t row_phase = 0; row_phase < staged_y_axis_.phase_count; ++row_phase)
        for (size_t column_phase = 0; column_phase < staged_x_axis_.phase_count;
             ++column_phase, out += staged_y_axis_.phase_length * staged_x_axis_.phase_length) {
          const range non_padding_rows = non_padding_indices_in_phase(input_rows.non_padding, row_phase, row_step,
                                                                      staged_y_axis_.phase_length),
                      non_padding_columns = non_padding_indices_in_phase(input_columns.non_padding, column_phase,
                                                                         column_step, staged_x_axis_.phase_length);
          const bool has_input_elements =
              non_padding_rows.begin < non_padding_rows.end && non_padding_columns.begin < non_padding_columns.end;
          const void* const in = has_input_elements
                                     ? input_ptr(conv_, chunk.image, chunk.group * conv_.input_channels + c,
                                                 input_rows.first_input + non_padding_rows.begin * row_step +
                                                     row_phase - input_rows.non_padding.begin,
                                                 input_columns.first_input + non_padding_columns.begin * column_step +
                                                     column_phase - input_columns.non_padding.begin)
                                     : nullptr;
          fill_padding_with_zeros(in ? non_padding_rows : range{0, 0}, non_padding_columns, out);
          if (!in || (can_deinterleave && column_phase > 0)) continue;
          const ptrdiff_t row_stride = conv_.input.row_stride * conv_.y_axis.step,
                          column_stride = conv_.input.column_stride * conv_.x_axis.step;
          const size_t row_count = non_padding_rows.end - non_padding_rows.begin,
                       row_length = non_padding_columns.end - non_padding_columns.begin;
          float* const first_element_out =
              out + non_padding_rows.begin * staged_x_axis_.phase_length + non_padding_columns.begin;
          if (can_deinterleave)
            kernels_.copy_rows({static_cast<const float*>(in), row_stride, column_stride, row_count, row_length,
                                first_element_out, staged_x_axis_.phase_length,
                                staged_y_axis_.phase_length * staged_x_axis_.phase_length});
          else
            read_rows_as_fp32(to_fp32_, {const_cast<void*>(in), row_stride, column_stride, row_count, row_length},
                              first_element_out, staged_x_axis_.phase_length);
        }
  }

  // Sets the padding to 0 in a phase of the copied input. A phase has every n-th element, if the step is n.
  void fill_padding_with_zeros(range non_padding_rows, range non_padding_columns, float* out) const {
    const size_t row_length = staged_x_axis_.phase_length;
    std::fill_n(out, non_padding_rows.begin * row_length, 0.0f);
    std::fill(out + non_padding_rows.end * row_length, out + staged_y_axis_.phase_length * row_length, 0.0f);
    for (const range padding :
         {range{0, non_padding_columns.begin}, range{non_padding_columns.end, used_staged_row_length_}})
      for (size_t x = padding.begin; x < padding.end; ++x)
        for (size_t y = non_padding_rows.begin; y < non_padding_rows.end; ++y) out[y * row_length + x] = 0;
  }

  // A phase of the copied input has the elements phase, phase + phase_stride, phase + 2 * phase_stride, ... Returns
  // which of them are in `non_padding_elements`, as a range of indices in the phase.
  static range non_padding_indices_in_phase(range non_padding_elements, size_t phase, size_t phase_stride,
                                            size_t phase_length) {
    const auto count_elements_before = [&](size_t end) {
      return end <= phase ? 0 : std::min((end - phase - 1) / phase_stride + 1, phase_length);
    };
    return {count_elements_before(non_padding_elements.begin), count_elements_before(non_padding_elements.end)};
  }

  const convolution_kernels& kernels_ = select_kernels_for_cpu(convolution_table);
  const convolution& conv_;
  const element_conversion to_fp32_{conv_.input.type, VELTDataTypeFloat32},
      from_fp32_{VELTDataTypeFloat32, conv_.output.type};
  phased_axis staged_y_axis_, staged_x_axis_;
  const bool fuses_epilogue_;            // whether bias and activation are applied while the sums are in registers
  size_t used_staged_row_length_ = 1;    // elements of a copied input row that windows use; the others align the next
                                         // row
  size_t chunk_height_ = 1, chunk_width_ = 1;  // output rows and columns of a chunk
  size_t channels_at_once_ = 1;          // output channels that are summed together
  bool reads_input_directly_ = false;
  // The multiply-accumulates for a result. Vector offsets refer to the copied input, and scalar offsets to the weights
  // of an output channel.
  std::vector<mac_offsets> mac_list_;
};

// Returns the estimated time for copying the input to a buffer. Input rows that two adjacent chunks of the output need
// are copied twice.
float estimate_staging_time(const convolution& conv, const layer_size& size, const phased_axis& staged_x_axis,
                            float row_length) {
  const phased_axis y_axis(conv.y_axis, 1);
  const auto phase_planes = static_cast<float>(conv.input_channels * y_axis.phase_count * staged_x_axis.phase_count),
             overlapping_rows = static_cast<float>(y_axis.phase_length - 1);
  const float floats_per_row = phase_planes * row_length,
              row_chunks =
                  std::max(1.0f, size.output_rows * floats_per_row /
                                     std::max(floats_per_row, max_staged_floats - overlapping_rows * floats_per_row)),
              staged_rows = size.output_rows + row_chunks * overlapping_rows;
  return size.images_times_groups *
         estimate_copy_time(conv, phase_planes * row_chunks, phase_planes * staged_rows, floats_per_row * staged_rows);
}

// Returns the number of floats that a kernel reads repeatedly: the copied input for an output row, up to
// max_staged_floats, and a weight panel. With more floats, more loads miss L1.
float estimate_working_set_floats(const convolution& conv, const layer_size& size, const phased_axis& staged_x_axis,
                                  float row_length) {
  const phased_axis y_axis(conv.y_axis, 1);
  const float staged_floats =
      static_cast<float>(conv.input_channels * y_axis.phase_count * y_axis.phase_length * staged_x_axis.phase_count) *
      row_length;
  return std::min<float>(staged_floats, max_staged_floats) + panel_width * size.weights_per_output;
}

float estimate_few_outputs_time(const convolution& conv, const layer_size& size) {
  const phased_axis staged_x_axis(conv.x_axis, static_cast<size_t>(conv.x_axis.out_size));
  const auto row_length = static_cast<float>(staged_x_axis.phase_length),
             width = static_cast<float>(conv.x_axis.out_size);
  const float sums_per_channel = (size.output_rows - 1) * row_length + width,
              channel_tiles = size.output_channels < 3 ? size.output_channels
                                                       : std::ceil(size.output_channels / max_channels_at_once),
              cache_penalty = 1 + 1e-6f * estimate_working_set_floats(conv, size, staged_x_axis, row_length),
              mac_time = 0.31f * std::ceil(sums_per_channel / panel_width) * size.weights_per_output *
                         (size.output_channels + 3 * channel_tiles) * cache_penalty;
  return size.images_times_groups * (mac_time + 0.28f * (sums_per_channel + 128) * size.output_channels) +
         (can_read_input_directly(conv) ? 0 : estimate_staging_time(conv, size, staged_x_axis, row_length)) + 250;
}

// Whether results can be stored as full blocks of positions: output rows have to be contiguous, and at least as long as
// a block.
bool has_long_contiguous_rows(const convolution& conv) {
  return conv.output.column_stride == 1 && conv.output.channel_stride >= 0 &&
         conv.x_axis.out_size >= int64_t{positions_per_block};
}

float estimate_fused_time(const convolution& conv, const layer_size& size) {
  const phased_axis staged_x_axis(conv.x_axis, static_cast<size_t>(conv.x_axis.out_size));
  const auto width = static_cast<size_t>(conv.x_axis.out_size), height = static_cast<size_t>(conv.y_axis.out_size),
             position_blocks = can_merge_rows(conv) ? ceil_div(height * width, positions_per_block)
                                                    : height * ceil_div(width, positions_per_block);
  const auto position_tiles = static_cast<float>(ceil_div(position_blocks, 3)),
             channel_blocks = static_cast<float>(ceil_div(conv.output_channels, 8)),
             row_length = static_cast<float>(round_up(staged_x_axis.phase_length, positions_per_block)),
             cache_penalty = 1 + 2.7e-6f * estimate_working_set_floats(conv, size, staged_x_axis, row_length),
             mac_time = position_tiles * (2.15f * channel_blocks * (size.weights_per_output + 8) +
                                          0.185f * size.output_channels * size.weights_per_output),
             conversion_time =
                 conv.output.type != VELTDataTypeFloat32 ? 0.08f * size.output_channels * size.output_positions : 0;
  return size.images_times_groups * (cache_penalty * mac_time + conversion_time) +
         estimate_staging_time(conv, size, staged_x_axis, row_length) + 0.47f * size.floats_to_pack + 240;
}

template <bool FusesEpilogue> void convolve_few_outputs(const convolution& conv) {
  convolve_dilation_phases(
      conv, [](const convolution& phase_conv) { few_outputs_convolution(phase_conv, FusesEpilogue).run(); });
}

}  // namespace

constexpr convolution_algorithm small_kernels{"small kernels", convolve_few_outputs<false>,
                                              supports_weight_panels | applies_normalization, nullptr,
                                              [](const convolution& conv) { return conv.has_small_kernel_order; }};
constexpr convolution_algorithm few_outputs{
    "lines", convolve_few_outputs<false>,
    supports_3d | supports_initial_bias | supports_weight_panels | applies_normalization, estimate_few_outputs_time};
constexpr convolution_algorithm few_outputs_fused{"finished rows", convolve_few_outputs<true>,
                                                  supports_3d | uses_weight_panels | applies_normalization,
                                                  estimate_fused_time, has_long_contiguous_rows};

}  // namespace velt
