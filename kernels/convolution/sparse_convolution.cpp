// Kernels that are mostly zero. Positions are in the SIMD lanes, and each output channel has a list of its nonzero
// weights. Sums continue from one row to the next, across the padding between them, whose results are discarded.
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

constexpr size_t max_sums = size_t{1} << 15;            // computed at a time
constexpr size_t max_cached_inputs = size_t{1} << 14;    // floats that all output channels read in turn

class sparse_convolution {
 public:
  explicit sparse_convolution(const convolution& conv) : conv_(conv) {
    row_length_ = static_cast<size_t>(conv.columns.out + window_span(conv.columns) - 1);
    band_height_ = choose_band_height(static_cast<size_t>(conv.rows.out), row_length_,
                                      [&](size_t rows) { return band_height_ = rows, strip_floats(); });
    if (strip_floats() > std::numeric_limits<int32_t>::max()) throw std::bad_alloc();
    list_taps();
  }

  // Splits the output into bands of rows. If there are few bands, also splits the output channels; then each task
  // stages the input for itself.
  void run() const {
    const size_t bands = ceil_div(static_cast<size_t>(conv_.rows.out), band_height_),
                 threads = thread_count_for(conv_.threads);
    const size_t bands_of_images = conv_.images * bands,
                 macs = conv_.sparse->channel_ends[conv_.outputs - 1] * band_height_ * row_length_;
    constexpr size_t min_chunk_products = size_t{1} << 18;
    const size_t channel_splits = std::clamp<size_t>(macs / min_chunk_products, 1,
                                                     std::min(conv_.outputs, ceil_div(2 * threads, bands_of_images)));
    parallel_apply(bands_of_images * channel_splits, bands_of_images * macs < min_chunk_products ? 1 : threads,
                   [&](size_t i, size_t) {
                     const size_t split = i % channel_splits, band = i / channel_splits;
                     compute(band / bands, band % bands * band_height_,
                             even_chunk(conv_.outputs, split, channel_splits));
                   });
  }

 private:
  size_t strip_rows() const { return band_height_ + static_cast<size_t>(window_span(conv_.rows)) - 1; }
  // Returns the size of a staged input channel. For 1 x 1 kernels, each channel starts at a cache line.
  size_t plane_floats() const {
    return round_up(strip_rows() * row_length_, conv_.taps() == 1 ? position_block : 1);
  }
  size_t strip_floats() const { return conv_.inputs * plane_floats(); }

  void list_taps() {
    const auto row_dilation = static_cast<uint32_t>(conv_.rows.dilation),
               column_dilation = static_cast<uint32_t>(conv_.columns.dilation),
               channel_stride = static_cast<uint32_t>(plane_floats()), row_length = static_cast<uint32_t>(row_length_);
    const std::span weights(conv_.sparse->weights, conv_.sparse->channel_ends[conv_.outputs - 1]);
    memory_ = platform::allocate_floats(weights.size() * sizeof(tap) / sizeof(float));
    taps_ = reinterpret_cast<tap*>(memory_.get());
    tap* out = taps_;
    for (const auto& [input, row, column, value] : weights)
      *out++ = {input * channel_stride + row * row_dilation * row_length + column * column_dilation, value};
  }

  void compute(size_t image, size_t first_row, range outputs) const {
    const size_t rows = std::min(band_height_, static_cast<size_t>(conv_.rows.out) - first_row);
    // Full blocks of positions, so that the last ones need fewer and wider vectors.
    const size_t length = round_up((rows - 1) * row_length_ + static_cast<size_t>(conv_.columns.out), position_block);
    const size_t channels_at_once = std::clamp<size_t>(max_sums / length, 1, outputs.end - outputs.begin);
    auto* const staged = static_cast<float*>(
        thread_scratch((strip_floats() + position_block + channels_at_once * length) * sizeof(float)));
    float* const all_sums = staged + strip_floats() + position_block;
    // A multiple of what the kernel computes at a time.
    const size_t positions_at_once = round_up(std::max<size_t>(max_cached_inputs / conv_.inputs, 1), 64);
    stage_input(image, first_row, staged);
    const sparse_kernels& kernels = for_this_processor(sparse_table);
    const auto sum_taps = conv_.sparse->has_fp16_sums ? kernels.sum_taps_fp16 : kernels.sum_taps;
    for (size_t begin = outputs.begin, end; begin < outputs.end; begin = end) {
      end = std::min(begin + channels_at_once, outputs.end);
      std::fill_n(all_sums, (end - begin) * length, 0.0f);
      for (size_t i = 0; i < length; i += positions_at_once)
        for (size_t o = begin; o < end; ++o) {
          const size_t first_tap = o == 0 ? 0 : conv_.sparse->channel_ends[o - 1];
          sum_taps(taps_ + first_tap, conv_.sparse->channel_ends[o] - first_tap, staged + i,
                   std::min(positions_at_once, length - i), all_sums + (o - begin) * length + i);
        }
      for (size_t o = begin; o < end; ++o) {
        float* const sums = all_sums + (o - begin) * length;
        apply_bias_and_activation(VELTDataTypeFloat32, sums, sums, conv_.activation, length,
                                  conv_.bias ? conv_.bias[o] : 0);
        write_rows(from_fp32_, sums, row_length_,
                   {conv_.output.element_ptr(image, o, first_row, 0), conv_.output.row_stride,
                    conv_.output.column_stride, rows, static_cast<size_t>(conv_.columns.out)});
      }
    }
  }

  void stage_input(size_t image, size_t first_row, float* out) const {
    const padded_range y = input_range(conv_.rows, first_row, strip_rows()),
                       x = input_range(conv_.columns, 0, row_length_);
    std::fill_n(out, strip_floats() + position_block, 0.0f);
    if (y.inside.begin == y.inside.end || x.inside.begin == x.inside.end) return;
    const size_t height = y.inside.end - y.inside.begin, width = x.inside.end - x.inside.begin;
    out += y.inside.begin * row_length_ + x.inside.begin;
    for (size_t c = 0; c < conv_.inputs; ++c, out += plane_floats())
      read_rows(to_fp32_,
                {conv_.input.element_ptr(image, c, y.begin, x.begin), conv_.input.row_stride, conv_.input.column_stride,
                 height, width},
                out, row_length_);
  }

  const convolution& conv_;
  const element_conversion to_fp32_{conv_.input.type, VELTDataTypeFloat32},
      from_fp32_{VELTDataTypeFloat32, conv_.output.type};
  size_t row_length_ = 1, band_height_ = 1;  // of a staged row; output rows that are computed together
  platform::float_buffer memory_;
  tap* taps_ = nullptr;                  // offsets are relative to the first position's window
};

}  // namespace

constexpr convolution_algorithm sparse{"sparse", construct_and_run<sparse_convolution>, 0, nullptr,
                                       [](const convolution& conv) { return conv.sparse != nullptr; }};

}  // namespace velt
