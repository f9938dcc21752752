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

// Transposes planes [channel][element] so that element i of all 16 channels is contiguous, from out + output_offset(i)
// on. From 8 elements on, transposes blocks of 8 x 8, of which the last one overlaps the previous one if necessary.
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

// Transposes n results [element][16 channels] to one plane for each of the first `channels` channels. `stride` is the
// number of floats from one plane to the next. From 8 elements on, transposes blocks of 8 x 8, of which the last one
// overlaps the previous one if necessary.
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

// Whether the weights [tap][16 channels] are finite.
bool are_weights_finite(const float* weights, size_t taps) {
  const channel_vector infinity(std::numeric_limits<float>::infinity());
  channel_vector non_finite(0.0f);
  for (size_t i = 0; i < taps; ++i) {
    const channel_vector exponent_bits = channel_vector::load(weights + i * interleaved_channels) & infinity;
    non_finite = non_finite | (exponent_bits == infinity);
  }
  float flags[interleaved_channels];
  non_finite.store(flags);
  return std::ranges::all_of(flags, [](float x) { return x == 0; });
}

// The windows and the sums of `Outputs` results, for 16 channels.
template <size_t Outputs> struct output_tile {
  const float* windows[Outputs];
  channel_vector sums[Outputs];

  // Adds the products of a tap. `offset` is the offset of the tap's input in the windows.
  [[gnu::always_inline]] void add_tap(const float* weights, ptrdiff_t offset) {
    const channel_vector weight = channel_vector::load(weights);
#pragma GCC unroll 8
    for (size_t n = 0; n < Outputs; ++n)
      sums[n] = sums[n] + value_barrier(channel_vector::load(windows[n] + offset) * weight);
  }

  // Adds the products of two adjacent taps, if the second tap of each window reads the same element as the first tap of
  // the next window. This element is then loaded only once.
  [[gnu::always_inline]] void add_tap_pair(const float* weights, ptrdiff_t offset, ptrdiff_t tap_stride) {
    const channel_vector first_weight = channel_vector::load(weights);
    const channel_vector second_weight = channel_vector::load(weights + interleaved_channels);
    // value_barrier keeps the compiler from loading these inputs twice.
    channel_vector inputs = value_barrier(channel_vector::load(windows[0] + offset));
#pragma GCC unroll 8
    for (size_t n = 0; n < Outputs; ++n) {
      sums[n] = sums[n] + value_barrier(inputs * first_weight);
      inputs = value_barrier(channel_vector::load(windows[n] + offset + tap_stride));
      sums[n] = sums[n] + value_barrier(inputs * second_weight);
    }
  }
};

// Computes `Outputs` results of 16 channels, which are in the SIMD lanes, from result `first_output` on. Only adds the
// products of the kernel rows `rows`, since the others are in the padding. `weights` is [kernel row][kernel
// column][channel]. are_adjacent: a tap of each window reads the same element as the previous tap of the next window.
// Two taps are then computed together, so that this element is loaded only once. The order of the taps determines the
// last bits of the results.
template <size_t Outputs, bool are_adjacent>
void compute_outputs(const interleaved_args& args, const float* weights, row_range rows, size_t first_output,
                     float* out) {
  constexpr auto channels = static_cast<ptrdiff_t>(interleaved_channels);
  output_tile<Outputs> tile;
#pragma GCC unroll 8
  for (size_t n = 0; n < Outputs; ++n) {
    tile.windows[n] = args.staged + args.windows[first_output + n].offset;
    tile.sums[n] = channel_vector::load(args.initial_sums);
  }
  const int64_t width = args.x_axis.window_size;
  const ptrdiff_t tap_stride = args.x_axis.dilation * channels;
  const float* tap_weights = weights + rows.begin * width * channels;
  for (int64_t row = rows.begin; row < rows.end; ++row) {
    ptrdiff_t offset = row * args.y_axis.dilation * args.row_stride;
    int64_t column = 0;
    if constexpr (are_adjacent)
      for (; column + 2 <= width; column += 2) {
        tile.add_tap_pair(tap_weights, offset, tap_stride);
        offset += 2 * tap_stride;
        tap_weights += 2 * channels;
      }
    for (; column < width; ++column) {
      tile.add_tap(tap_weights, offset);
      offset += tap_stride;
      tap_weights += channels;
    }
  }
  const channel_vector final_bias = channel_vector::load(args.final_biases), zero(0.0f), max_value(args.max_value);
#pragma GCC unroll 8
  for (size_t n = 0; n < Outputs; ++n) {
    const channel_vector sum = tile.sums[n] + final_bias;
    const channel_vector result = args.is_clamped ? min(max(sum, zero), max_value) : sum;
    result.store(out + (first_output + n) * interleaved_channels);
  }
}

// Copies the weights to [row][column][channel].
void interleave_weights(const interleaved_args& args, size_t taps, float* out) {
  // Missing channels repeat the last one.
  const float* channel_weights[interleaved_channels];
  for (size_t c = 0; c < interleaved_channels; ++c)
    channel_weights[c] = args.weights + std::min(c, args.channel_count - 1) * taps;
  interleave_channels(channel_weights, taps, out, [taps, is_flipped = args.has_flipped_weights](size_t i) {
    const size_t tap = is_flipped ? taps - 1 - i : i;
    return tap * interleaved_channels;
  });
}

// Convolves up to 16 channels of an image, each with its own kernel. Copies the input and the weights so that the 16
// channels are contiguous, computes a few adjacent results at a time, and then separates the channels again.
// args.windows has the window of each result: where it starts in the copied input, and which kernel rows are inside the
// input.
void convolve_interleaved(const interleaved_args& args) {
  const auto taps = static_cast<size_t>(args.y_axis.window_size * args.x_axis.window_size);
  const size_t output_count = args.windows.size(), width = static_cast<size_t>(args.x_axis.out_size);
  float* const weights = args.scratch;
  float* const results = weights + taps * interleaved_channels;
  interleave_channels(args.in, args.element_offsets.size(), args.staged,
                      [offsets = args.element_offsets.data()](size_t i) { return static_cast<size_t>(offsets[i]); });
  interleave_weights(args, taps, weights);

  // Returns the kernel rows that are inside the input for any of some adjacent results. The last result has the lowest
  // window, so it uses the first of these kernel rows, and the first result uses the last of them.
  const bool skips_padding = args.skips_padding && are_weights_finite(weights, taps);
  const auto find_kernel_rows = [&](size_t first_output, size_t count) -> row_range {
    if (!skips_padding) return {.begin = 0, .end = args.y_axis.window_size};
    return {.begin = args.windows[first_output + count - 1].first_row, .end = args.windows[first_output].end_row};
  };
  const bool do_windows_share_elements = args.x_axis.step == args.x_axis.dilation;
  if (do_windows_share_elements && width >= 4) {
    for (size_t row = 0; row < output_count; row += width)
      for_each_tile<outputs_at_once>(width, [&](auto count, size_t first) {
        compute_outputs<count, true>(args, weights, find_kernel_rows(row, 1), row + first, results);
      });
  } else {
    for_each_tile<outputs_at_once>(output_count, [&](auto count, size_t first) {
      compute_outputs<count, false>(args, weights, find_kernel_rows(first, count), first, results);
    });
  }
  deinterleave_channels(results, output_count, args.out, args.out_channel_stride, args.channel_count);
}

}  // namespace

constinit const interleaved_kernels interleaved_table = {.convolve = convolve_interleaved, .slowdown = slowdown};

}  // namespace velt::VELT_ISA
