#include "kernels/convolution/interleaved_kernels.h"

#include "kernels/simd/register_tile.h"
#include "kernels/simd/shuffle.h"

#include <algorithm>
#include <limits>

namespace velt::VELT_ISA {
namespace {

using channel_vector = twice<lanes>;

// outputs_at_once: the number of results whose sums fit into the registers, together with a weight.
#ifdef __AVX512F__
constexpr size_t outputs_at_once = 8;
constexpr float slowdown = 1;
#elif defined(__AVX__)
constexpr size_t outputs_at_once = 4;
constexpr float slowdown = 1;
#else
constexpr size_t outputs_at_once = 2;
constexpr float slowdown = 1.8f;
#endif

// Calls visit_block(first channel, first element) for blocks of 8 channels x 8 elements. If element_count isn't a
// multiple of 8, the last block of a channel overlaps the previous one.
template <class F> void for_each_8x8_block(size_t channels, size_t element_count, F&& visit_block) {
  for (size_t first_element = 0; first_element < element_count; first_element += 8)
    for (size_t first_channel = 0; first_channel < channels; first_channel += 8)
      visit_block(first_channel, std::min(first_element, element_count - 8));
}

// Stores element i of all channels contiguously, from out + output_offset(i) on.
template <class F> void interleave_channels(const float* const* channel_ptrs, size_t n, float* out, F output_offset) {
  if (n < 8) {
    for (size_t i = 0; i < n; ++i)
      for (size_t c = 0; c < interleaved_channels; ++c) out[output_offset(i) + c] = channel_ptrs[c][i];
    return;
  }
  for_each_8x8_block(interleaved_channels, n, [=](size_t first_channel, size_t first_element) {
    lanes vectors[8];
#pragma GCC unroll 8
    for (size_t c = 0; c < 8; ++c) vectors[c] = lanes::load(channel_ptrs[first_channel + c] + first_element);
    transpose(vectors);
#pragma GCC unroll 8
    for (size_t i = 0; i < 8; ++i) vectors[i].store(out + output_offset(first_element + i) + first_channel);
  });
}

void deinterleave_channels(const float* in, size_t n, float* out, ptrdiff_t stride, size_t channels) {
  if (n < 8) {
    for (size_t c = 0; c < channels; ++c, out += stride)
      for (size_t i = 0; i < n; ++i) out[i] = in[i * interleaved_channels + c];
    return;
  }
  for_each_8x8_block(channels, n, [=](size_t first_channel, size_t first_element) {
    lanes vectors[8];
#pragma GCC unroll 8
    for (size_t i = 0; i < 8; ++i)
      vectors[i] = lanes::load(in + (first_element + i) * interleaved_channels + first_channel);
    transpose(vectors);
#pragma GCC unroll 8
    for (size_t c = 0; c < 8; ++c)
      if (first_channel + c < channels)
        vectors[c].store(out + static_cast<ptrdiff_t>(first_channel + c) * stride + first_element);
  });
}

// The kernel rows whose products a sum includes.
struct row_range {
  int64_t begin, end;
};

bool are_finite(const float* weights, size_t taps) {
  const channel_vector infinity(std::numeric_limits<float>::infinity());
  channel_vector non_finite(0.0f);
  for (size_t i = 0; i < taps; ++i)
    non_finite = non_finite | ((channel_vector::load(weights + i * interleaved_channels) & infinity) == infinity);
  float flags[interleaved_channels];
  non_finite.store(flags);
  return std::ranges::all_of(flags, [](float x) { return x == 0; });
}

// Computes `Outputs` results of 16 channels. are_adjacent: a tap of each window reads the same element as the previous
// tap of the next window. This element is then loaded only once.
template <size_t Outputs, bool are_adjacent>
void compute_outputs(const interleaved_args& args, const float* weights, row_range rows, size_t first_output,
                     float* out) {
  constexpr size_t channels = interleaved_channels;
  const float* windows[Outputs];
  channel_vector sums[Outputs];
#pragma GCC unroll 8
  for (size_t n = 0; n < Outputs; ++n) {
    windows[n] = args.staged + args.windows[first_output + n].offset;
    sums[n] = channel_vector::load(args.initial_sums);
  }
  const int64_t width = args.x_axis.window_size;
  const ptrdiff_t tap_stride = args.x_axis.dilation * static_cast<ptrdiff_t>(channels);
  weights += rows.begin * width * static_cast<ptrdiff_t>(channels);
  for (int64_t row = rows.begin; row < rows.end; ++row) {
    ptrdiff_t offset = row * args.y_axis.dilation * args.row_stride;
    int64_t column = 0;
    for (; are_adjacent && column + 2 <= width; column += 2, offset += 2 * tap_stride, weights += 2 * channels) {
      const channel_vector weight = channel_vector::load(weights),
                           next_weight = channel_vector::load(weights + channels);
      // value_barrier keeps the compiler from loading these inputs twice
      channel_vector window_inputs = value_barrier(channel_vector::load(windows[0] + offset));
#pragma GCC unroll 8
      for (size_t n = 0; n < Outputs; ++n) {
        sums[n] = sums[n] + value_barrier(window_inputs * weight);
        window_inputs = value_barrier(channel_vector::load(windows[n] + offset + tap_stride));
        sums[n] = sums[n] + value_barrier(window_inputs * next_weight);
      }
    }
    for (; column < width; ++column, offset += tap_stride, weights += channels) {
      const channel_vector weight = channel_vector::load(weights);
#pragma GCC unroll 8
      for (size_t n = 0; n < Outputs; ++n)
        sums[n] = sums[n] + value_barrier(channel_vector::load(windows[n] + offset) * weight);
    }
  }
  const channel_vector final_bias = channel_vector::load(args.final_biases), zero(0.0f), max_value(args.max_value);
#pragma GCC unroll 8
  for (size_t n = 0; n < Outputs; ++n) {
    const channel_vector sum = sums[n] + final_bias;
    (args.is_clamped ? min(max(sum, zero), max_value) : sum).store(out + (first_output + n) * channels);
  }
}

void convolve_interleaved(const interleaved_args& args) {
  const auto taps = static_cast<size_t>(args.y_axis.window_size * args.x_axis.window_size);
  const size_t output_count = args.windows.size(), width = static_cast<size_t>(args.x_axis.out_size);
  float *const weights = args.scratch, *const results = weights + taps * interleaved_channels;
  const int32_t* const offsets = args.element_offsets.data();
  interleave_channels(args.in, args.element_offsets.size(), args.staged,
                      [=](size_t i) { return static_cast<size_t>(offsets[i]); });
  const float* channel_weights[interleaved_channels];
  for (size_t c = 0; c < interleaved_channels; ++c)
    channel_weights[c] = args.weights + std::min(c, args.channel_count - 1) * taps;
  interleave_channels(channel_weights, taps, weights,
                      [last = taps - 1, is_flipped = args.has_flipped_weights](size_t i) {
                        return (is_flipped ? last - i : i) * interleaved_channels;
                      });
  const bool skips_padding = args.skips_padding && are_finite(weights, taps);
  const auto rows_inside = [&](size_t first_output, size_t count) -> row_range {
    if (!skips_padding) return {0, args.y_axis.window_size};
    return {args.windows[first_output + count - 1].first_row, args.windows[first_output].end_row};
  };
  if (args.x_axis.step == args.x_axis.dilation && width >= 4)
    for (size_t row = 0; row < output_count; row += width)
      for_each_tile<outputs_at_once>(width, [&](auto n, size_t first) {
        compute_outputs<n, true>(args, weights, rows_inside(row, 1), row + first, results);
      });
  else
    for_each_tile<outputs_at_once>(output_count, [&](auto n, size_t first) {
      compute_outputs<n, false>(args, weights, rows_inside(first, n), first, results);
    });
  deinterleave_channels(results, output_count, args.out, args.out_channel_stride, args.channel_count);
}

}  // namespace

constinit const interleaved_kernels interleaved_table = {convolve_interleaved, slowdown};

}  // namespace velt::VELT_ISA
