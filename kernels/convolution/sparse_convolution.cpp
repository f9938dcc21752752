// Convolutions with kernels that are mostly zero. Positions are in the SIMD lanes, and each output channel has a list
// of its nonzero weights. Several output rows are summed as one long row. The sums for the padding between two rows are
// discarded.
#include "foundation/config.h"
#include "foundation/thread_scratch.h"
#include "kernels/activation/activation.h"
#include "kernels/convolution/algorithms.h"
#include "kernels/convolution/rows.h"
#include "kernels/convolution/term_kernels.h"
#include "kernels/sparse_weights/sparse_kernels.h"
#include "platform/large_pages.h"
#include "platform/parallel.h"

#include <algorithm>
#include <limits>
#include <new>
#include <span>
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
    chunk_height_ = choose_chunk_height(static_cast<size_t>(conv.y_axis.out_size), staged_row_length_,
                                        [&](size_t rows) { return chunk_height_ = rows, staged_floats(); });
    if (staged_floats() > std::numeric_limits<int32_t>::max()) throw std::bad_alloc();
    list_taps();
  }

  // Splits the output into chunks of rows. If there are too few chunks for all threads, also splits the output
  // channels. Each task copies the input that it needs.
  void run() const {
    const size_t row_chunks = ceil_div(static_cast<size_t>(conv_.y_axis.out_size), chunk_height_),
                 threads = resolve_thread_count(conv_.threads);
    const size_t chunk_count = conv_.images * row_chunks,
                 macs = conv_.sparse->channel_ends[conv_.output_channels - 1] * chunk_height_ * staged_row_length_;
    constexpr size_t min_chunk_macs = size_t{1} << 18;
    const size_t channel_splits = std::clamp<size_t>(
        macs / min_chunk_macs, 1, std::min(conv_.output_channels, ceil_div(2 * threads, chunk_count)));
    parallel_apply(chunk_count * channel_splits, chunk_count * macs < min_chunk_macs ? 1 : threads,
                   [&](size_t i, size_t) {
                     const size_t channel_split = i % channel_splits, chunk = i / channel_splits;
                     compute_rows(chunk / row_chunks, chunk % row_chunks * chunk_height_,
                                  even_chunk(conv_.output_channels, channel_split, channel_splits));
                   });
  }

 private:
  size_t staged_rows() const { return chunk_height_ + static_cast<size_t>(window_span(conv_.y_axis)) - 1; }
  // Returns the number of floats that are copied of an input channel. For 1 x 1 kernels, it is rounded up so that each
  // copied channel starts at a cache line.
  size_t plane_floats() const {
    return round_up(staged_rows() * staged_row_length_, conv_.tap_count() == 1 ? positions_per_block : 1);
  }
  size_t staged_floats() const { return conv_.input_channels * plane_floats(); }

  void list_taps() {
    const auto row_dilation = static_cast<uint32_t>(conv_.y_axis.dilation),
               column_dilation = static_cast<uint32_t>(conv_.x_axis.dilation),
               channel_stride = static_cast<uint32_t>(plane_floats()),
               row_length = static_cast<uint32_t>(staged_row_length_);
    const std::span weights(conv_.sparse->weights, conv_.sparse->channel_ends[conv_.output_channels - 1]);
    tap_buffer_ = platform::allocate_floats(weights.size() * sizeof(tap) / sizeof(float));
    taps_ = reinterpret_cast<tap*>(tap_buffer_.get());
    tap* next_tap = taps_;
    for (const auto& [input, row, column, value] : weights)
      *next_tap++ = {input * channel_stride + row * row_dilation * row_length + column * column_dilation, value};
  }

  void compute_rows(size_t image, size_t first_row, range channels) const {
    const size_t row_count = std::min(chunk_height_, static_cast<size_t>(conv_.y_axis.out_size) - first_row);
    // Rounded up to full blocks of positions, since remaining positions would need more vector operations.
    const size_t sums_per_channel = round_up(
        (row_count - 1) * staged_row_length_ + static_cast<size_t>(conv_.x_axis.out_size), positions_per_block);
    const size_t channels_at_once = std::clamp<size_t>(max_sums / sums_per_channel, 1, channels.end - channels.begin);
    auto* const staged = static_cast<float*>(
        thread_scratch((staged_floats() + positions_per_block + channels_at_once * sums_per_channel) * sizeof(float)));
    float* const all_sums = staged + staged_floats() + positions_per_block;
    // A multiple of the 64 positions that the kernel computes together.
    const size_t positions_at_once = round_up(std::max<size_t>(max_cached_inputs / conv_.input_channels, 1), 64);
    stage_input(image, first_row, staged);
    const sparse_kernels& kernels = select_kernels_for_cpu(sparse_table);
    const auto sum_taps = conv_.sparse->has_fp16_sums ? kernels.sum_taps_fp16 : kernels.sum_taps;
    for (size_t first_channel = channels.begin, end_channel; first_channel < channels.end;
         first_channel = end_channel) {
      end_channel = std::min(first_channel + channels_at_once, channels.end);
      std::fill_n(all_sums, (end_channel - first_channel) * sums_per_channel, 0.0f);
      for (size_t i = 0; i < sums_per_channel; i += positions_at_once)
        for (size_t channel = first_channel; channel < end_channel; ++channel) {
          const size_t first_tap = channel == 0 ? 0 : conv_.sparse->channel_ends[channel - 1];
          sum_taps(taps_ + first_tap, conv_.sparse->channel_ends[channel] - first_tap, staged + i,
                   std::min(positions_at_once, sums_per_channel - i),
                   all_sums + (channel - first_channel) * sums_per_channel + i);
        }
      for (size_t channel = first_channel; channel < end_channel; ++channel) {
        float* const sums = all_sums + (channel - first_channel) * sums_per_channel;
        apply_bias_and_activation(VELTDataTypeFloat32, sums, sums, conv_.activation, sums_per_channel,
                                  conv_.bias ? conv_.bias[channel] : 0);
        write_fp32_rows(from_fp32_, sums, staged_row_length_,
                        {conv_.output.element_ptr(image, channel, first_row, 0), conv_.output.row_stride,
                         conv_.output.column_stride, row_count, static_cast<size_t>(conv_.x_axis.out_size)});
      }
    }
  }

  void stage_input(size_t image, size_t first_row, float* out) const {
    const padded_range input_rows = input_range(conv_.y_axis, first_row, staged_rows()),
                       input_columns = input_range(conv_.x_axis, 0, staged_row_length_);
    std::fill_n(out, staged_floats() + positions_per_block, 0.0f);
    if (input_rows.non_padding.begin == input_rows.non_padding.end ||
        input_columns.non_padding.begin == input_columns.non_padding.end)
      return;
    const size_t height = input_rows.non_padding.end - input_rows.non_padding.begin,
                 width = input_columns.non_padding.end - input_columns.non_padding.begin;
    out += input_rows.non_padding.begin * staged_row_length_ + input_columns.non_padding.begin;
    for (size_t c = 0; c < conv_.input_channels; ++c, out += plane_floats())
      read_rows_as_fp32(to_fp32_,
                        {conv_.input.element_ptr(image, c, input_rows.first_input, input_columns.first_input),
                         conv_.input.row_stride, conv_.input.column_stride, height, width},
                        out, staged_row_length_);
  }

  const convolution& conv_;
  const element_conversion to_fp32_{conv_.input.type, VELTDataTypeFloat32},
      from_fp32_{VELTDataTypeFloat32, conv_.output.type};
  // staged_row_length_: length of a copied input row. chunk_height_: output rows that are computed together.
  size_t staged_row_length_ = 1, chunk_height_ = 1;
  platform::float_buffer tap_buffer_;
  // The nonzero weights. Their offsets are relative to the start of a window in the copied input.
  tap* taps_ = nullptr;
};

}  // namespace

constexpr convolution_algorithm sparse{"sparse", construct_and_run<sparse_convolution>, 0, nullptr,
                                       [](const convolution& conv) { return conv.sparse != nullptr; }};

}  // namespace velt
