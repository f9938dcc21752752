// Depthwise convolutions with small kernels. The input is read in place if input and output are fp32 and the
// instruction set has masked loads, and copied otherwise.
#include "foundation/checked.h"
#include "foundation/config.h"
#include "foundation/element.h"
#include "foundation/thread_scratch.h"
#include "kernels/activation/activation.h"
#include "kernels/convolution/algorithms.h"
#include "kernels/convolution/depthwise_kernels.h"
#include "kernels/convolution/rows.h"
#include "kernels/convolution/term_kernels.h"
#include "platform/parallel.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace velt {
namespace {

constexpr size_t min_parallel_macs = size_t{1} << 16, max_task_macs = size_t{1} << 20;
// max_outputs_at_once limits the results of a kernel call. max_copied_floats limits the input of a channel that is
// copied at a time.
constexpr size_t max_outputs_at_once = size_t{1} << 13, max_copied_floats = size_t{1} << 14;
// Input planes of up to 2 MB are read by a single kernel call. Of larger ones, a call reads about 256 KB, or
// more if rows are long. Both limits are lower if the rows map to the same cache sets.
constexpr size_t max_whole_plane_floats = size_t{1} << 19, min_part_floats = size_t{1} << 16;

// A view of fp32 rows in adjacent channels. Strides are in floats.
struct channel_rows {
  float* data;
  ptrdiff_t row_stride, channel_stride;

  float* row_ptr(size_t channel, size_t row) const {
    return data + static_cast<ptrdiff_t>(channel) * channel_stride + static_cast<ptrdiff_t>(row) * row_stride;
  }
};

// Some output rows of adjacent channels. If several output channels share an input channel, there is only one channel.
struct depthwise_chunk {
  size_t image, first_channel, channel_count;
  range rows;

  size_t height() const { return rows.size(); }
};

// Returns how many elements of an input row kernels without masked loads may read, from the first input element on:
// they load the input for full vectors of 8 results.
int64_t vector_access_length(const window_axis& axis) {
  constexpr int64_t vector_length = 8;
  const int64_t last_window_begin = (axis.out_size + vector_length - 1) * axis.step - axis.padding_before;
  return last_window_begin + window_span(axis) + vector_length - axis.window_size;
}

// Applies an activation to sums that had the order of small kernels. Unlike in other layers, ReLU keeps results of -0.
void apply_small_kernel_activation(const VELTActivation& activation, float* sums, size_t n) {
  if (activation.function != VELTActivationFunctionReLU) return apply_bias_and_activation(sums, activation, n, no_bias);
  for (size_t i = 0; i < n; ++i) sums[i] = sums[i] >= 0 ? sums[i] : 0;   // replaces NaN by 0
}

class depthwise_convolution {
 public:
  explicit depthwise_convolution(const convolution& conv) : conv_(conv) {
    if (!kernels_.has_masked_loads) {
      left_padding_ = static_cast<size_t>(std::max<int64_t>(0, conv.x_axis.padding_before));
      const int64_t padded_length = std::max(conv.x_axis.in_size, vector_access_length(conv.x_axis));
      staged_row_stride_ = left_padding_ + static_cast<size_t>(padded_length);
    }
    // `zeros_` needs a valid address even if rows are empty.
    staged_row_stride_ = std::max<size_t>(1, staged_row_stride_);
    zeros_.resize(staged_row_stride_);
    if (conv.has_transposed_weights) flip_weights();
  }

  // Splits the output planes of all images and channels into tasks.
  void run() const {
    const size_t channels = conv_.all_output_channels(), plane_count = conv_.images * channels;
    const size_t macs_per_plane = conv_.output_plane_size() * conv_.tap_count(), macs = plane_count * macs_per_plane;
    const size_t threads = macs < min_parallel_macs ? 1 : available_threads(resolve_thread_count(conv_.threads));
    const size_t row_splits = count_row_splits(plane_count, macs_per_plane, threads);
    const size_t row_chunk_count = plane_count * row_splits;
    // In large layers, each thread gets several tasks: if one thread is delayed, the other threads take over some of
    // its tasks.
    const size_t tasks_per_thread = 1 + macs / threads / max_task_macs;
    const size_t task_count = std::min(row_chunk_count, threads * tasks_per_thread);
    parallel_apply(task_count, threads, [&](size_t task, size_t) {
      compute_row_chunks(even_chunk(row_chunk_count, task, task_count), row_splits);
    });
  }

 private:
  // Returns how many chunks of rows each plane is split into. If there are few planes, this is the smallest number with
  // which all threads get equally many chunks, unless the chunks would be too small for a thread. For example, 6 planes
  // and 4 threads need 2 chunks per plane.
  size_t count_row_splits(size_t plane_count, size_t macs_per_plane, size_t threads) const {
    const bool has_many_planes = plane_count >= 4 * threads;
    if (has_many_planes) return 1;
    const size_t even_splits = threads / std::gcd(plane_count, threads);
    const size_t max_splits = std::clamp<size_t>(macs_per_plane / min_parallel_macs, 1, conv_.output_height());
    return std::min(even_splits, max_splits);
  }

  // Stores transposed weights in the usual order of rows and columns.
  void flip_weights() {
    const size_t taps = conv_.tap_count();
    flipped_weights_.resize(conv_.all_output_channels() * taps);
    for (size_t i = 0; i < flipped_weights_.size(); i += taps)
      std::reverse_copy(conv_.weights + i, conv_.weights + i + taps, &flipped_weights_[i]);
  }

  // Computes some of the row chunks [image][channel][row split]: each plane is split into `row_splits` chunks of rows.
  // Computes whole planes of several channels together.
  void compute_row_chunks(range row_chunks, size_t row_splits) const {
    const size_t channels = conv_.all_output_channels();
    // Only merges channels that have their own input channel. Limits the results of a kernel call, so that they are
    // still in L1 when they are normalized.
    const bool can_merge_channels = conv_.output_channels == 1 && row_splits == 1;
    const size_t channels_at_once =
        can_merge_channels ? std::max<size_t>(1, max_outputs_at_once / conv_.output_plane_size()) : 1;
    size_t row_chunk = row_chunks.begin;
    while (row_chunk < row_chunks.end) {
      const size_t plane = row_chunk / row_splits, row_split = row_chunk % row_splits;
      const size_t image = plane / channels, channel = plane % channels;
      const size_t channel_count = std::min({channels_at_once, row_chunks.end - row_chunk, channels - channel});
      convolve_channels({.image = image,
                         .first_channel = channel,
                         .channel_count = channel_count,
                         .rows = even_chunk(conv_.output_height(), row_split, row_splits)});
      row_chunk += channel_count;
    }
  }

  // Returns how many output rows are computed at a time. If the input has to be copied to a buffer, the buffer limits
  // their number.
  //
  // Kernels compute all rows of some columns before the next columns. The rows of a large plane don't stay in L2 and in
  // the TLB that long, so each call only gets a part of them. Successive calls read the same input rows where their
  // windows overlap. To keep this overlap small, a part is many times as high as a window. 7 x 7 kernels need the
  // highest parts, because they spend most of their time on arithmetic.
  size_t count_rows_at_once() const {
    const auto step = static_cast<size_t>(conv_.y_axis.step);
    const auto input_height = static_cast<size_t>(conv_.y_axis.in_size);
    const auto input_width = static_cast<size_t>(conv_.x_axis.in_size);
    if (stages_input_) return std::max<size_t>(1, max_copied_floats / (staged_row_stride_ * step));
    // Rows with a stride of n * 2 KB map to the same cache sets, so fewer of them stay in the caches. Parts for larger
    // kernels overlap more, so they have to be higher. Both divisors are measured.
    const bool has_cache_conflicts = conv_.input.row_stride % 512 == 0;
    const size_t conflict_divisor = conv_.y_axis.window_size == 3 ? 4 : 2;
    const size_t part_floats = has_cache_conflicts ? min_part_floats / conflict_divisor : min_part_floats;
    const size_t max_plane_floats = has_cache_conflicts ? 2 * part_floats : max_whole_plane_floats;
    if (input_height * input_width <= max_plane_floats) return conv_.output_height();
    const size_t min_windows = conv_.y_axis.window_size == 7 ? 24 : 8;
    const size_t min_rows = min_windows * static_cast<size_t>(window_span(conv_.y_axis));
    return std::max(min_rows, part_floats / (input_width * step));
  }

  // Computes and normalizes a chunk.
  void convolve_channels(const depthwise_chunk& chunk) const {
    const size_t rows_at_once = count_rows_at_once();
    for (size_t first_row = chunk.rows.begin; first_row < chunk.rows.end; first_row += rows_at_once) {
      depthwise_chunk part = chunk;
      part.rows = {first_row, std::min(chunk.rows.end, first_row + rows_at_once)};
      convolve_rows(part);
    }
    apply_normalization(conv_, chunk.first_channel, first_result_ptr(chunk), chunk.height() * conv_.output_width(),
                        chunk.channel_count);
  }

  void* first_result_ptr(const depthwise_chunk& chunk) const {
    return conv_.output.element_ptr(chunk.image, chunk.first_channel, chunk.rows.begin);
  }
  // Returns the output rows of a chunk, if the output is fp32.
  channel_rows fp32_output_rows(const depthwise_chunk& chunk) const {
    return {.data = static_cast<float*>(first_result_ptr(chunk)),
            .row_stride = conv_.output.row_stride,
            .channel_stride = conv_.output.channel_stride};
  }

  // Computes output rows. Copies the input rows to a scratch buffer first, unless they can be read in place.
  void convolve_rows(const depthwise_chunk& chunk) const {
    // The input rows from the first window of the chunk to its last one. Some of them may be padding.
    const window_axis& y_axis = conv_.y_axis;
    const auto height = static_cast<int64_t>(chunk.height());
    const int64_t row_count = (height - 1) * y_axis.step + window_span(y_axis);
    const padded_range input_rows = input_range(y_axis, chunk.rows.begin, static_cast<size_t>(row_count));
    // The chunk is computed like an image that only has these rows.
    const window_axis chunk_axis = {.in_size = static_cast<int64_t>(input_rows.non_padding.size()),
                                    .out_size = height,
                                    .window_size = y_axis.window_size,
                                    .step = y_axis.step,
                                    .dilation = y_axis.dilation,
                                    .padding_before = static_cast<int64_t>(input_rows.non_padding.begin)};

    const size_t input_channel = chunk.first_channel / conv_.output_channels;
    void* const input = conv_.input.element_ptr(chunk.image, input_channel, input_rows.first_input);
    if (stages_input_) return convolve_staged_rows(chunk, chunk_axis, input);
    const channel_rows in = {.data = static_cast<float*>(input),
                             .row_stride = conv_.input.row_stride,
                             .channel_stride = conv_.input.channel_stride};
    convolve_dilated(chunk, chunk_axis, in, fp32_output_rows(chunk));
  }

  // Computes output rows from an fp32 copy of the input rows, which begin at `input`. If the output isn't fp32, also
  // stores the results in a buffer first, and then converts them.
  void convolve_staged_rows(const depthwise_chunk& chunk, const window_axis& y_axis, void* input) const {
    const size_t width = conv_.output_width(), input_height = static_cast<size_t>(y_axis.in_size);
    const size_t staged_floats = chunk.channel_count * input_height * staged_row_stride_;
    const size_t result_floats = stages_output_ ? chunk.channel_count * chunk.height() * width : 0;
    const auto [staged, result_buffer] = scratch_arrays({staged_floats, result_floats});
    const channel_rows in = {.data = staged + left_padding_,
                             .row_stride = static_cast<ptrdiff_t>(staged_row_stride_),
                             .channel_stride = static_cast<ptrdiff_t>(input_height * staged_row_stride_)};
    // Without masked loads, the kernel also reads the padding at both ends of the rows, which has to be 0.
    if (!kernels_.has_masked_loads) std::fill_n(staged, staged_floats, 0.0f);
    const row_view input_rows = {.data = input,
                                 .row_stride = conv_.input.row_stride,
                                 .column_stride = conv_.input.column_stride,
                                 .row_count = input_height,
                                 .row_length = static_cast<size_t>(conv_.x_axis.in_size)};
    for_each_channel_copy(input_rows, conv_.input, chunk.channel_count, [&](size_t channel, const row_view& rows) {
      read_rows_as_fp32(to_fp32_, rows, in.row_ptr(channel, 0), staged_row_stride_);
    });
    if (!stages_output_) return convolve_dilated(chunk, y_axis, in, fp32_output_rows(chunk));

    const channel_rows results = {.data = result_buffer,
                                  .row_stride = static_cast<ptrdiff_t>(width),
                                  .channel_stride = static_cast<ptrdiff_t>(chunk.height() * width)};
    convolve_dilated(chunk, y_axis, in, results);
    const row_view output = {.data = first_result_ptr(chunk),
                             .row_stride = conv_.output.row_stride,
                             .column_stride = conv_.output.column_stride,
                             .row_count = chunk.height(),
                             .row_length = width};
    for_each_channel_copy(output, conv_.output, chunk.channel_count, [&](size_t channel, const row_view& rows) {
      write_fp32_rows(from_fp32_, results.row_ptr(channel, 0), width, rows);
    });
  }

  // Calls copy_rows(channel, rows) for each of `channel_count` adjacent channels. `rows` are those of the first
  // channel. If all rows of all channels have the same distance, calls copy_rows only once, for the rows of all
  // channels.
  template <class F>
  static void for_each_channel_copy(row_view rows, const image_planes& planes, size_t channel_count, F&& copy_rows) {
    if (planes.channel_stride == static_cast<ptrdiff_t>(rows.row_count) * planes.row_stride) {
      rows.row_count *= channel_count;
      return copy_rows(size_t{0}, rows);
    }
    const ptrdiff_t channel_bytes = planes.channel_stride * static_cast<ptrdiff_t>(element_bytes(planes.type));
    for (size_t c = 0; c < channel_count; ++c) {
      copy_rows(c, rows);
      rows.data = static_cast<std::byte*>(rows.data) + channel_bytes;
    }
  }

  // Makes `dilation` kernel calls, each for every `dilation`-th output row. These rows read every `dilation`-th input
  // row, like a convolution without row dilation.
  void convolve_dilated(const depthwise_chunk& chunk, const window_axis& y_axis, const channel_rows& in,
                        const channel_rows& out) const {
    const int64_t dilation = y_axis.dilation;
    for (int64_t phase = 0; phase < std::min(dilation, y_axis.out_size); ++phase) {
      const auto [phase_axis, first_input] = extract_undilated_phase(y_axis, phase);
      const channel_rows phase_in = {.data = in.data + first_input * in.row_stride,
                                     .row_stride = in.row_stride * dilation,
                                     .channel_stride = in.channel_stride};
      const channel_rows phase_out = {.data = out.data + phase * out.row_stride,
                                      .row_stride = out.row_stride * dilation,
                                      .channel_stride = out.channel_stride};
      convolve_undilated(chunk, phase_axis, phase_in, phase_out);
    }
    if (!fused_activation_.is_supported) activate(chunk.channel_count, static_cast<size_t>(y_axis.out_size), out);
  }

  // Calls the kernel for the size and step of the window. It applies the activation if it supports it.
  void convolve_undilated(const depthwise_chunk& chunk, const window_axis& y_axis, const channel_rows& in,
                          const channel_rows& out) const {
    const float* const weights = conv_.has_transposed_weights ? flipped_weights_.data() : conv_.weights;
    const int64_t size_index = (conv_.x_axis.window_size - 3) / 2, step_index = conv_.x_axis.step - 1;
    const auto convolve_kernel = conv_.has_small_kernel_order ? kernels_.convolve_small[size_index][step_index]
                                                              : kernels_.convolve[size_index][step_index];
    // Kernels read `zeros` instead of input rows that are in the padding. Like a copied input row, it begins with
    // left_padding_ floats for the padding at the left.
    convolve_kernel({.in = in.data,
                     .zeros = zeros_.data() + left_padding_,
                     .out = out.data,
                     .in_row_stride = in.row_stride,
                     .out_row_stride = out.row_stride,
                     .in_channel_stride = in.channel_stride,
                     .out_channel_stride = out.channel_stride,
                     .y_axis = y_axis,
                     .x_axis = conv_.x_axis,
                     .channel_count = chunk.channel_count,
                     .weights = weights + chunk.first_channel * conv_.tap_count(),
                     .bias = conv_.bias ? conv_.bias + chunk.first_channel : nullptr,
                     .starts_with_bias = conv_.has_small_kernel_order || conv_.initial_sum != sum_start::zero,
                     .is_clamped = fused_activation_.is_clamped,
                     .max_value = fused_activation_.max_value});
  }

  // Returns how kernels apply the activation. With the order of small kernels, ReLU keeps results of -0, which the
  // kernels would replace by 0.
  kernel_activation choose_fused_activation() const {
    if (!conv_.has_small_kernel_order) return kernel_activation_of(conv_.activation);
    return {.is_supported = conv_.activation.function == VELTActivationFunctionIdentity};
  }

  // Whether kernels can read or write the rows in place.
  static bool has_fp32_rows(const image_planes& planes) {
    return planes.type == VELTDataTypeFloat32 && planes.column_stride == 1;
  }

  // Applies the activation to output rows. Contiguous rows and channels are activated together: in short rows, most of
  // a block of vectors would be empty. A softmax normalizes each row separately.
  void activate(size_t channel_count, size_t row_count, const channel_rows& out) const {
    size_t length = conv_.output_width();
    const bool can_merge_rows = !is_softmax(conv_.activation.function);
    if (can_merge_rows && out.row_stride == static_cast<ptrdiff_t>(length)) {
      length *= row_count;
      row_count = 1;
    }
    if (can_merge_rows && row_count == 1 && out.channel_stride == static_cast<ptrdiff_t>(length)) {
      length *= channel_count;
      channel_count = 1;
    }
    for (size_t c = 0; c < channel_count; ++c)
      for (size_t y = 0; y < row_count; ++y) {
        float* const results = out.row_ptr(c, y);
        if (conv_.has_small_kernel_order) apply_small_kernel_activation(conv_.activation, results, length);
        else apply_bias_and_activation(results, conv_.activation, length, no_bias);
      }
  }

  const convolution& conv_;
  const depthwise_kernels& kernels_ = select_kernels_for_cpu(depthwise_table);
  const kernel_activation fused_activation_ = choose_fused_activation();
  const element_conversion to_fp32_{conv_.input.type, VELTDataTypeFloat32},
      from_fp32_{VELTDataTypeFloat32, conv_.output.type};
  const bool stages_output_ = !has_fp32_rows(conv_.output),
             stages_input_ = stages_output_ || !kernels_.has_masked_loads || !has_fp32_rows(conv_.input);
  size_t left_padding_ = 0;              // floats before the data of a copied input row
  // floats from one copied input row to the next
  size_t staged_row_stride_ = static_cast<size_t>(conv_.x_axis.in_size);
  call_vector<float> zeros_;             // a row of padding
  call_vector<float> flipped_weights_;   // transposed weights in the usual order of rows and columns
};

// Whether there is a kernel for the window: square, with 3, 5 or 7 rows, and a step of 1 or 2.
bool has_depthwise_window(const convolution& conv) {
  const int64_t window_size = conv.x_axis.window_size, step = conv.x_axis.step;
  const auto is_supported = [&](const window_axis& axis) {
    const bool is_square = axis.window_size == window_size && axis.step == step;
    // Dilated rows are split by extract_undilated_phase, and dilated columns have a window reader of their own. Both
    // only support a step of 1.
    return is_square && (axis.dilation == 1 || step == 1);
  };
  if (step > 2 || !is_supported(conv.y_axis) || !is_supported(conv.x_axis)) return false;
  if (window_size == 3 || window_size == 5) return true;
  // Instruction sets without masked loads have too few registers for the sums of 7 x 7 kernels.
  return window_size == 7 && select_kernels_for_cpu(depthwise_table).has_masked_loads;
}

// Whether `depthwise` supports the layer.
bool has_depthwise_kernel(const convolution& conv) {
  const bool has_contiguous_rows = conv.input.column_stride == 1 && conv.output.column_stride == 1;
  return conv.input_channels == 1 && has_contiguous_rows && has_depthwise_window(conv);
}

// Whether kernels for AVX-512 process several rows at a time. convolve_channels in depthwise_kernels.cpp has the same
// condition.
bool has_short_rows(const convolution& conv) { return conv.x_axis.in_size <= 16 && conv.x_axis.out_size <= 8; }

// Returns the estimated time for the sums of a plane with short rows. They are summed in registers: a whole plane if it
// fits into a register, or groups of 8 rows.
float estimate_short_row_time(const convolution& conv, const layer_size& size) {
  const bool fits_into_register = conv.x_axis.step == 1 && conv.y_axis.in_size * conv.x_axis.in_size <= 16;
  // Measured, in nanoseconds. A tap takes longer in larger kernels.
  const float tap_time = (fits_into_register ? 0.9f : 1.4f) + 0.018f * size.weights_per_output;
  return std::ceil(size.output_rows / 8) * size.weights_per_output * tap_time;
}

// Returns the estimated time for the sums of a plane with longer rows. It includes a cost for the first and last input
// rows, which contribute to few results.
float estimate_long_row_time(const convolution& conv, const layer_size& size) {
  constexpr size_t vector_length = 16;
  const auto step = static_cast<float>(conv.x_axis.step), window = static_cast<float>(conv.x_axis.window_size);
  const auto vectors_per_row = static_cast<float>(ceil_div(conv.output_width(), vector_length));
  return 0.13f * (1 + step) * (size.output_rows + window / step) * vectors_per_row * (size.weights_per_output + 4);
}

// Returns the estimated time in nanoseconds, for the three cases in depthwise_kernels.cpp: planes in a register, short
// rows and longer rows.
float estimate_depthwise_time(const convolution& conv, const layer_size& size) {
  // Measured times in nanoseconds.
  constexpr float element_conversion_time = 0.06f, long_row_call_time = 45, layer_time = 120;
  constexpr float short_row_call_time = 60, window_mask_time = 5;
  const bool shares_input = conv.output_channels > 1;
  const float sum_time =
      has_short_rows(conv) ? estimate_short_row_time(conv, size) : estimate_long_row_time(conv, size);
  const float input_reads = shares_input ? 1.4f : 1;     // each output channel reads its input again
  const float conversion_time = conv.input.type != VELTDataTypeFloat32
                                    ? element_conversion_time *
                                          static_cast<float>(conv.y_axis.in_size * conv.x_axis.in_size)
                                    : 0;
  const float planes = size.images_times_groups * size.output_channels;

  // A call computes several planes if they are small.
  const float calls_per_plane = std::min(1.0f, size.output_positions / max_outputs_at_once);
  const float kernel_calls =
      shares_input ? planes : std::max(static_cast<float>(conv.images), size.images_times_groups * calls_per_plane);
  const auto dilation_phases = static_cast<float>(std::min(conv.y_axis.dilation, conv.y_axis.out_size));
  // With short rows, each kernel call first computes masks for the taps.
  const float call_time =
      has_short_rows(conv) ? short_row_call_time + window_mask_time * size.weights_per_output : long_row_call_time;
  return planes * (input_reads * sum_time + conversion_time) + dilation_phases * kernel_calls * call_time + layer_time;
}

}  // namespace

constexpr convolution_algorithm depthwise = {
    .name = "depthwise",
    .compute = construct_and_run<depthwise_convolution>,
    .traits = supports_initial_bias | supports_transposed_weights | applies_normalization,
    .estimate_time = estimate_depthwise_time,
    .supports_shape = has_depthwise_kernel};
constexpr convolution_algorithm small_kernels = {
    .name = "small kernels",
    .compute = construct_and_run<depthwise_convolution>,
    .traits = supports_transposed_weights | applies_normalization,
    .supports_shape = [](const convolution& conv) {
      return conv.has_small_kernel_order && has_depthwise_window(conv);
    }};

}  // namespace velt
