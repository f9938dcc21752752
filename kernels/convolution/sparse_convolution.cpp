// Convolutions with kernels that are mostly zero. Positions are in the SIMD lanes, and each output channel has a list
// of its nonzero weights. Several output rows are summed as one long row. The sums for the padding between two rows are
// discarded.
#include "foundation/checked.h"
#include "foundation/config.h"
#include "foundation/thread_scratch.h"
#include "kernels/activation/activation.h"
#include "kernels/convolution/algorithms.h"
#include "kernels/convolution/rows.h"
#include "kernels/convolution/term_kernels.h"
#include "kernels/sparse_weights/sparse_kernels.h"
#include "platform/parallel.h"

#include <algorithm>
#include <limits>
#include <new>
#include <vector>

namespace velt {
namespace {

constexpr size_t max_sums = size_t{1} << 15;            // maximum sums that are computed at a time
// Maximum input floats for the positions that are summed at a time, so that they stay in the caches while all output
// channels read them.
constexpr size_t max_cached_inputs = size_t{1} << 14;

class sparse_convolution {
 public:
  explicit sparse_convolution(const convolution& conv) : conv_(conv) {
    staged_row_length_ = static_cast<size_t>(conv.x_axis.out_size + window_span(conv.x_axis) - 1);
    chunk_height_ = choose_chunk_height(conv.output_height(), staged_row_length_,
                                        [&](size_t rows) { return conv.input_channels * plane_floats(rows); });
    if (staged_floats() > std::numeric_limits<int32_t>::max()) throw std::bad_alloc();
    list_taps();
  }

  // Splits the output into chunks of rows. If there are too few chunks for all threads, also splits the output
  // channels. Each task copies the input that it needs.
  void run() const {
    constexpr size_t min_chunk_macs = size_t{1} << 18;
    const size_t row_chunks = ceil_div(conv_.output_height(), chunk_height_), chunk_count = conv_.images * row_chunks;
    const size_t chunk_macs = weight_count() * chunk_height_ * staged_row_length_;
    const size_t threads = chunk_count * chunk_macs < min_chunk_macs ? 1 : resolve_thread_count(conv_.threads);
    const size_t max_channel_splits =
        std::min(conv_.output_channels, ceil_div(2 * resolve_thread_count(conv_.threads), chunk_count));
    const size_t channel_splits = std::clamp<size_t>(chunk_macs / min_chunk_macs, 1, max_channel_splits);
    parallel_apply(chunk_count * channel_splits, threads, [&](size_t i, size_t) {
      const auto [image, row_chunk, channel_split] = unravel_index(i, {conv_.images, row_chunks, channel_splits});
      compute_rows(image, row_chunk * chunk_height_, even_chunk(conv_.output_channels, channel_split, channel_splits));
    });
  }

 private:
  size_t weight_count() const { return conv_.sparse->channel_ends[conv_.output_channels - 1]; }

  // Returns the number of input rows that are copied for `output_rows` output rows.
  size_t staged_rows(size_t output_rows) const {
    return output_rows + static_cast<size_t>(window_span(conv_.y_axis)) - 1;
  }
  // Returns the number of floats that are copied of an input channel. For 1 x 1 kernels, it is rounded up so that each
  // copied channel starts at a cache line.
  size_t plane_floats(size_t output_rows) const {
    return round_up(staged_rows(output_rows) * staged_row_length_, conv_.tap_count() == 1 ? positions_per_block : 1);
  }
  size_t staged_floats() const { return conv_.input_channels * plane_floats(chunk_height_); }

  // Lists the weights in the form that the kernels use: with the offset of the element under the weight in the copied
  // input, for the first output.
  void list_taps() {
    const auto row_stride = static_cast<uint32_t>(conv_.y_axis.dilation) * static_cast<uint32_t>(staged_row_length_);
    const auto column_stride = static_cast<uint32_t>(conv_.x_axis.dilation);
    const auto channel_stride = static_cast<uint32_t>(plane_floats(chunk_height_));
    tap_buffer_ = allocate_floats(weight_count() * sizeof(tap) / sizeof(float));
    taps_ = reinterpret_cast<tap*>(tap_buffer_.get());
    for (size_t i = 0; i < weight_count(); ++i) {
      const sparse_weight& weight = conv_.sparse->weights[i];
      taps_[i] = {.offset = weight.input_channel * channel_stride + weight.row * row_stride +
                            weight.column * column_stride,
                  .weight = weight.value};
    }
  }

  // Computes some output rows, as many output channels at a time as have max_sums. All copied input rows are processed
  // as one long row, so there are also unused sums, for the positions between two output rows.
  void compute_rows(size_t image, size_t first_row, range channels) const {
    const size_t row_count = std::min(chunk_height_, conv_.output_height() - first_row);
    // Rounded up to full blocks of positions, since remaining positions would need more vector operations.
    const size_t sums_per_channel =
        round_up((row_count - 1) * staged_row_length_ + conv_.output_width(), positions_per_block);
    const size_t channels_at_once = std::clamp<size_t>(max_sums / sums_per_channel, 1, channels.size());
    const auto [staged, sums] =
        scratch_arrays({staged_floats() + positions_per_block, channels_at_once * sums_per_channel});
    stage_input(image, first_row, staged);
    for (size_t first_channel = channels.begin; first_channel < channels.end; first_channel += channels_at_once) {
      const range group{first_channel, std::min(first_channel + channels_at_once, channels.end)};
      sum_channels(group, staged, sums, sums_per_channel);
      for (size_t channel = group.begin; channel < group.end; ++channel)
        write_results(image, channel, first_row, row_count, sums + (channel - group.begin) * sums_per_channel,
                      sums_per_channel);
    }
  }

  // Computes the sums [channel][position] of some output channels. All channels read the same part of the input before
  // the next part, so that it stays in the caches.
  void sum_channels(range channels, const float* staged, float* sums, size_t sums_per_channel) const {
    constexpr size_t kernel_positions = 64;              // positions that the kernel computes together
    const size_t positions_at_once =
        round_up(std::max<size_t>(max_cached_inputs / conv_.input_channels, 1), kernel_positions);
    const sparse_kernels& kernels = select_kernels_for_cpu(sparse_table);
    const auto sum_taps = conv_.sparse->has_fp16_sums ? kernels.sum_taps_fp16 : kernels.sum_taps;
    std::fill_n(sums, channels.size() * sums_per_channel, 0.0f);
    for (size_t i = 0; i < sums_per_channel; i += positions_at_once) {
      const size_t position_count = std::min(positions_at_once, sums_per_channel - i);
      for (size_t channel = channels.begin; channel < channels.end; ++channel) {
        const size_t first_tap = channel == 0 ? 0 : conv_.sparse->channel_ends[channel - 1];
        const size_t tap_count = conv_.sparse->channel_ends[channel] - first_tap;
        float* const channel_sums = sums + (channel - channels.begin) * sums_per_channel;
        sum_taps(taps_ + first_tap, tap_count, staged + i, position_count, channel_sums + i);
      }
    }
  }

  // Applies bias and activation to the sums of a channel, and stores the results.
  void write_results(size_t image, size_t channel, size_t first_row, size_t row_count, float* sums,
                     size_t sum_count) const {
    apply_bias_and_activation(sums, conv_.activation, sum_count, conv_.bias ? conv_.bias[channel] : 0);
    write_fp32_rows(from_fp32_, sums, staged_row_length_,
                    {.data = conv_.output.element_ptr(image, channel, first_row),
                     .row_stride = conv_.output.row_stride,
                     .column_stride = conv_.output.column_stride,
                     .row_count = row_count,
                     .row_length = conv_.output_width()});
  }

  // Copies the input of some output rows as [input channel][row][column], with zeros for the padding. input_range
  // returns which of the copied rows or columns are inside the input (non_padding), and the input row or column that
  // these begin with.
  void stage_input(size_t image, size_t first_row, float* out) const {
    const padded_range input_rows = input_range(conv_.y_axis, first_row, staged_rows(chunk_height_));
    const padded_range input_columns = input_range(conv_.x_axis, 0, staged_row_length_);
    const range rows = input_rows.non_padding, columns = input_columns.non_padding;
    std::fill_n(out, staged_floats() + positions_per_block, 0.0f);
    if (rows.begin == rows.end || columns.begin == columns.end) return;
    for (size_t c = 0; c < conv_.input_channels; ++c) {
      float* const plane = out + c * plane_floats(chunk_height_);
      const void* const in = conv_.input.element_ptr(image, c, input_rows.first_input, input_columns.first_input);
      read_rows_as_fp32(to_fp32_,
                        {.data = const_cast<void*>(in),
                         .row_stride = conv_.input.row_stride,
                         .column_stride = conv_.input.column_stride,
                         .row_count = rows.size(),
                         .row_length = columns.size()},
                        plane + rows.begin * staged_row_length_ + columns.begin, staged_row_length_);
    }
  }

  const convolution& conv_;
  const element_conversion to_fp32_{conv_.input.type, VELTDataTypeFloat32},
      from_fp32_{VELTDataTypeFloat32, conv_.output.type};
  // staged_row_length_: length of a copied input row. chunk_height_: output rows that are computed together.
  size_t staged_row_length_ = 1, chunk_height_ = 1;
  float_buffer tap_buffer_;
  // The nonzero weights. Their offsets are relative to the start of a window in the copied input.
  tap* taps_ = nullptr;
};

}  // namespace

constexpr convolution_algorithm sparse = {
    .name = "sparse",
    .compute = construct_and_run<sparse_convolution>,
    .supports_shape = [](const convolution& conv) { return conv.sparse != nullptr; }};

}  // namespace velt
