#include "kernels/convolution/depthwise_kernels.h"

#include "kernels/simd/elementwise.h"
#include "kernels/simd/interleave.h"

#include <algorithm>
#include <cstring>

namespace velt::VELT_ISA {
namespace {

// lane_vector: contiguous elements of a row. lane_mask: the lanes that masked_load loads. The other lanes become 0, and
// their memory isn't accessed. Without masked loads, all lanes are loaded, so the input needs zeros around its rows.
#ifdef __AVX512F__
using lane_vector = lane_pair;
constexpr bool has_masks = true;
using lane_mask = __mmask16;

uint64_t low_bits_mask(int64_t n) { return n <= 0 ? 0 : n >= 64 ? ~uint64_t{0} : (uint64_t{1} << n) - 1; }
lane_mask lane_range_mask(int64_t first, int64_t end) {
  return static_cast<lane_mask>(low_bits_mask(end) & ~low_bits_mask(first));
}
lane_vector masked_load(const float* in, lane_mask mask) { return _mm512_maskz_loadu_ps(mask, in); }

struct result_writer {                                   // stores the first `count` lanes of a vector
  lane_mask mask;
  explicit result_writer(int64_t count) : mask(lane_range_mask(0, count)) {}
  void store(float* out, lane_vector x) const { _mm512_mask_storeu_ps(out, mask, x.v); }
};

// Keeps the compiler from moving all additions to a sum next to each other, since each addition would wait for the
// previous one.
inline void prevent_reordering(lane_vector& x) { asm volatile("" : "+v"(x.v)); }
#else
using lane_vector = lanes;

#ifdef __AVX__
constexpr bool has_masks = true;
using lane_mask = __m256i;

lane_mask lane_range_mask(int64_t first, int64_t end) {
  const auto clamp_to_lanes = [](int64_t x) { return lanes(static_cast<float>(std::clamp<int64_t>(x, 0, 8))); };
  const lanes lane_indices = _mm256_set_ps(7, 6, 5, 4, 3, 2, 1, 0);
  return _mm256_castps_si256(((lane_indices >= clamp_to_lanes(first)) & (lane_indices < clamp_to_lanes(end))).v);
}
lane_vector masked_load(const float* in, lane_mask mask) { return _mm256_maskload_ps(in, mask); }
inline void prevent_reordering(lane_vector& x) { asm volatile("" : "+x"(x.v)); }
#else
constexpr bool has_masks = false;
struct lane_mask {};

lane_mask lane_range_mask(int64_t, int64_t) { return {}; }
lane_vector masked_load(const float* in, lane_mask) { return lane_vector::load(in); }
inline void prevent_reordering(lane_vector& x) { asm volatile("" : "+x"(x.lo), "+x"(x.hi)); }
#endif

struct result_writer {                                   // stores the first `count` lanes of a vector
  int64_t count;
  void store(float* out, lane_vector x) const {
    if (count >= 8) return x.store(out);
    float buffer[8];
    x.store(buffer);
    const float* in = buffer;
#pragma GCC unroll 3
    for (int64_t size = 4; size > 0; size /= 2) {
      if (!(count & size)) continue;
      std::memcpy(out, in, static_cast<size_t>(size) * sizeof(float));
      out += size, in += size;
    }
  }
};
#endif

inline lane_vector apply_epilogue(const depthwise_args& args, lane_vector sum, lane_vector final_bias) {
  sum = sum + final_bias;
  return args.is_clamped ? min(max(sum, lane_vector(0.0f)), lane_vector(args.max_value)) : sum;
}

// --- Rows of any length: each input row is loaded once, for all output rows that use it ------------------------------

// Loads the input for a vector of adjacent windows with K taps and a step of S. `first` and `end` are the bounds of the
// input, relative to the first element of the first window. Elements outside of these bounds are padding. `read` sets
// x[k] to the elements under tap k of all windows.
#ifdef __AVX512F__

// Returns lanes N, N + 1, ... of a, followed by the first N lanes of b.
template <int N> lane_pair concat_and_shift(lane_pair a, lane_pair b) {
  return _mm512_castsi512_ps(_mm512_alignr_epi32(_mm512_castps_si512(b.v), _mm512_castps_si512(a.v), N));
}

template <int K, int S> struct window_reader {
  static constexpr int n = lane_count<lane_pair>;
  lane_mask masks[S], tail_mask;

  window_reader(int64_t first, int64_t end) {
    const uint64_t bits = low_bits_mask(end) & ~low_bits_mask(first);
    for (int i = 0; i < S; ++i) masks[i] = static_cast<lane_mask>(bits >> i * n);
    tail_mask = bits >> S * n & (K == 7 ? 255 : 15);
  }
  lane_pair load_tail(const float* in) const {           // loads few elements, which rarely cross a cache line
    const auto mask = static_cast<__mmask8>(tail_mask);
    if constexpr (K == 7) return _mm512_zextps256_ps512(_mm256_maskz_loadu_ps(mask, in));
    else return _mm512_zextps128_ps512(_mm_maskz_loadu_ps(mask, in));
  }
  void read(const float* in, lane_pair (&x)[K]) const {
    const lane_pair tail = load_tail(in + S * n);
    if constexpr (S == 1) {
      x[0] = masked_load(in, masks[0]);
      x[1] = concat_and_shift<1>(x[0], tail), x[2] = concat_and_shift<2>(x[0], tail);
      if constexpr (K >= 5) x[3] = concat_and_shift<3>(x[0], tail), x[4] = concat_and_shift<4>(x[0], tail);
      if constexpr (K == 7) x[5] = concat_and_shift<5>(x[0], tail), x[6] = concat_and_shift<6>(x[0], tail);
    } else {
      lane_pair even, odd;
      deinterleave(tail, tail, even, odd);
      deinterleave(masked_load(in, masks[0]), masked_load(in + n, masks[1]), x[0], x[1]);
      x[2] = concat_and_shift<1>(x[0], even);
      if constexpr (K >= 5) x[3] = concat_and_shift<1>(x[1], odd), x[4] = concat_and_shift<2>(x[0], even);
      if constexpr (K == 7) x[5] = concat_and_shift<2>(x[1], odd), x[6] = concat_and_shift<3>(x[0], even);
    }
  }
};

#else

template <int K, int S> struct window_reader {
  static constexpr int load_count = S == 1 ? K : (K + 1) / 2 * 2;
  bool is_inside;
  lane_mask masks[load_count];

  window_reader(int64_t first, int64_t end) : is_inside(first <= 0 && end >= offset_of(load_count - 1) + 8) {
    for (int i = 0; i < load_count; ++i) masks[i] = lane_range_mask(first - offset_of(i), end - offset_of(i));
  }
  static constexpr int offset_of(int i) { return S == 1 ? i : i / 2 * 2 + i % 2 * 8; }

  void read(const float* in, lanes (&x)[K]) const {
    lanes loaded[load_count];
#pragma GCC unroll 8
    for (int i = 0; i < load_count; ++i)
      loaded[i] = is_inside ? lanes::load(in + offset_of(i)) : masked_load(in + offset_of(i), masks[i]);
    if constexpr (S == 2) {
#pragma GCC unroll 8
      for (int i = 0; i < load_count; i += 2) deinterleave(loaded[i], loaded[i + 1], loaded[i], loaded[i + 1]);
    }
#pragma GCC unroll 8
    for (int k = 0; k < K; ++k) x[k] = loaded[k];
  }
};

#endif

// Loads the input for adjacent dilated windows, with a step of 1. See window_reader.
template <int K> struct dilated_window_reader {
  ptrdiff_t tap_stride;
  lane_mask masks[K];

  dilated_window_reader(int64_t first, int64_t end, int64_t dilation) : tap_stride(dilation) {
    for (int k = 0; k < K; ++k) masks[k] = lane_range_mask(first - k * dilation, end - k * dilation);
  }
  void read(const float* in, lane_vector (&x)[K]) const {
#pragma GCC unroll 8
    for (int k = 0; k < K; ++k) x[k] = masked_load(in + k * tap_stride, masks[k]);
  }
};

// Computes a vector of adjacent columns in all output rows, from column `first` on. The function isn't inlined and has
// its own copy of `windows`, since the compiler would otherwise reload the masks for each output row.
template <int K, int S, class Windows>
[[gnu::noinline]] void convolve_column_vector(const depthwise_args& args, size_t channel, int64_t first,
                                              Windows windows, result_writer writer) {
  constexpr int unfinished_rows = (K + S - 1) / S;       // output rows whose sums are incomplete at the same time
  const int64_t begin = first * S - args.columns.padding_before, in_row_stride = args.in_row_stride,
                input_rows = args.rows.in, output_rows = args.rows.out;
  const float* const in = args.in + static_cast<ptrdiff_t>(channel) * args.in_channel_stride;
  float* out = args.out + static_cast<ptrdiff_t>(channel) * args.out_channel_stride + first;
  const lane_vector initial(args.initial_value(channel)), final_bias(args.final_bias(channel));
  lane_vector weights[K * K], sums[unfinished_rows];
#pragma GCC unroll 32
  for (int i = 0; i < K * K; ++i) weights[i] = lane_vector(args.weights[channel * K * K + static_cast<size_t>(i)]);
#pragma GCC unroll 8
  for (lane_vector& sum : sums) sum = initial;
  // Prefetches a part of the next channel for each output row, since the hardware prefetcher doesn't recognize these
  // accesses. The next channel usually starts at the end of this one.
  const float* next_channel = in + input_rows * in_row_stride + first * output_rows * S * S;
  int64_t input_row = -args.rows.padding_before;
  const float *row_data = in + input_row * in_row_stride + begin, *const zeros = args.zeros + begin;
  for (int64_t row = 0; row < output_rows + unfinished_rows - 1; ++row) {
#pragma GCC unroll 4
    for (size_t i = 0; i < S * S * lane_count<lane_vector>; i += 16) __builtin_prefetch(next_channel + i, 0, 2);
    next_channel += S * S * lane_count<lane_vector>;
#pragma GCC unroll 2
    for (int j = 0; j < S; ++j, ++input_row) {
      lane_vector x[K];
      windows.read(static_cast<uint64_t>(input_row) < static_cast<uint64_t>(input_rows) ? row_data : zeros, x);
      row_data += in_row_stride;
#pragma GCC unroll 8
      for (int k = 0; k < K; ++k)
#pragma GCC unroll 8
        for (int i = unfinished_rows - 1; i >= 0; --i)
          if (const int tap = j + S * i; tap < K) {
            lane_vector product = x[k] * weights[tap * K + k];
            prevent_reordering(product);
            sums[i] = sums[i] + product;
            prevent_reordering(sums[i]);
          }
    }
    if (row >= unfinished_rows - 1) {
      writer.store(out, apply_epilogue(args, sums[unfinished_rows - 1], final_bias));
      out += args.out_row_stride;
    }
#pragma GCC unroll 8
    for (int i = unfinished_rows - 1; i > 0; --i) sums[i] = sums[i - 1];
    sums[0] = initial;
  }
}

#ifdef __AVX512F__

// --- Planes that fit into a register ---------------------------------------------------------------------------------

// Whether a plane fits into a register, and has the same contiguous layout in the input and the output. Then the
// elements under a tap are the plane, shifted by a constant offset, with zeros for the padding.
bool fits_into_register(const depthwise_args& args) {
  const window_axis &rows = args.rows, &columns = args.columns;
  return rows.in == rows.out && columns.in == columns.out && args.in_row_stride == columns.in &&
         args.out_row_stride == columns.in && rows.in * columns.in <= 16;
}

template <int K> void convolve_small_planes(const depthwise_args& args) {
  const window_axis &rows = args.rows, &columns = args.columns;
  ptrdiff_t offsets[K * K];
  lane_mask masks[K * K];
  for (int tap = 0; tap < K * K; ++tap) {
    const int64_t row_offset = tap / K - rows.padding_before,
                  column_offset = tap % K * columns.dilation - columns.padding_before;
    offsets[tap] = row_offset * columns.in + column_offset;
    const uint64_t row_mask =
        low_bits_mask(columns.in - column_offset) & ~low_bits_mask(-column_offset) & low_bits_mask(columns.in);
    uint64_t plane_mask = 0;
    for (int64_t y = std::max<int64_t>(0, -row_offset); y < std::min(rows.in, rows.in - row_offset); ++y)
      plane_mask |= row_mask << y * columns.in;
    masks[tap] = static_cast<lane_mask>(plane_mask);
  }
  const result_writer writer(rows.in * columns.in);
  const float* in = args.in;
  float* out = args.out;
  for (size_t channel = 0; channel < args.channels;
       ++channel, in += args.in_channel_stride, out += args.out_channel_stride) {
    const float* const weights = args.weights + channel * K * K;
    lane_pair sum(args.initial_value(channel));
#pragma GCC unroll 32
    for (int tap = 0; tap < K * K; ++tap) {
      lane_pair product = masked_load(in + offsets[tap], masks[tap]) * lane_pair(weights[tap]);
      prevent_reordering(product);
      sum = sum + product;
      prevent_reordering(sum);
    }
    writer.store(out, apply_epilogue(args, sum, lane_pair(args.final_bias(channel))));
  }
}

// --- Short rows: two output rows of up to 8 results in a register, from input rows that fit into one -----------------

// For each kernel column, the permutation that gathers the elements under it from two input rows, for two output rows.
template <int K> struct window_permutation {
  __m512i indices[K];
  lane_mask masks[K];

  explicit window_permutation(const window_axis& columns) {
    for (int k = 0; k < K; ++k) {
      alignas(64) int32_t lane_indices[16] = {};
      uint32_t mask = 0;
      for (int64_t lane = 0; lane < 2 * columns.out; ++lane) {
        const int64_t x = lane % columns.out * columns.step + k * columns.dilation - columns.padding_before;
        if (x < 0 || x >= columns.in) continue;
        lane_indices[lane] = static_cast<int32_t>(x + lane / columns.out * 16);
        mask |= 1u << lane;
      }
      indices[k] = _mm512_load_si512(lane_indices);
      masks[k] = static_cast<lane_mask>(mask);
    }
  }
};

// are_rows_contiguous: the two output rows in a register are contiguous in the output, and are stored at once.
template <int K, int S, bool are_rows_contiguous> void convolve_short_rows(const depthwise_args& args) {
  constexpr int pairs = 4, pair_step = 2 * S, input_rows = (pairs - 1) * pair_step + S + K;
  const window_permutation<K> windows(args.columns);
  const lane_mask row_mask = lane_range_mask(0, args.columns.in);
  const int64_t width = args.columns.out, in_row_stride = args.in_row_stride,
                out_row_stride = are_rows_contiguous ? width : args.out_row_stride;
  const lane_mask first_row = lane_range_mask(0, width), second_row = lane_range_mask(width, 2 * width),
                  both_rows = lane_range_mask(0, 2 * width);
  for (int64_t top = 0; top < args.rows.out; top += 2 * pairs) {
    // The last group of 8 rows starts earlier if the image has at least 8 rows. Some rows are then computed twice.
    if (top > 0) top = std::min(top, args.rows.out - 2 * pairs);
    const int64_t first_input_row = top * S - args.rows.padding_before, remaining_rows = args.rows.out - top;
    const int64_t first = std::max<int64_t>(0, -first_input_row),
                  end = args.rows.in - first_input_row;  // `first` and `end`: bounds of the rows inside the input
    const float* in = args.in + first_input_row * in_row_stride;
    float* out = args.out + top * out_row_stride;
    for (size_t channel = 0; channel < args.channels;
         ++channel, in += args.in_channel_stride, out += args.out_channel_stride) {
      // Rows are loaded as full registers, unless that would read beyond the end of the last channel.
      const int64_t unmasked_end =
          static_cast<ptrdiff_t>(args.channels - 1 - channel) * args.in_channel_stride >= 16 ? end : first;
      const auto load_input_row = [&](int i) {
        __m512 x;
        if (i >= first && i < unmasked_end) [[likely]] x = _mm512_loadu_ps(in + i * in_row_stride);
        else if (i >= first && i < end) x = _mm512_maskz_loadu_ps(row_mask, in + i * in_row_stride);
        else x = _mm512_setzero_ps();                    // faster than a masked load without lanes
        asm volatile("" : "+v"(x));
        return x;
      };
      lane_pair initial(0.0f), final_bias(-0.0f);
      if (args.bias) (args.starts_with_bias ? initial : final_bias) = lane_pair(args.bias[channel]);
      __m512 weights[K * K], sums[pairs], x[S + 1];
#pragma GCC unroll 32
      for (int i = 0; i < K * K; ++i)
        weights[i] = _mm512_set1_ps(args.weights[channel * K * K + static_cast<size_t>(i)]);
#pragma GCC unroll 8
      for (int pair = 0; pair < pairs; ++pair) sums[pair] = initial.v;
#pragma GCC unroll 8
      for (int i = 0; i < S; ++i) x[i] = load_input_row(i);
#pragma GCC unroll 32
      for (int i = 0; i + S < input_rows; ++i) {
        x[S] = load_input_row(i + S);
#pragma GCC unroll 8
        for (int k = 0; k < K; ++k) {
          if (i % pair_step >= K) break;                 // input row that only the second output row of a pair uses
          const __m512 element = _mm512_maskz_permutex2var_ps(windows.masks[k], x[0], windows.indices[k], x[S]);
#pragma GCC unroll 8
          for (int pair = 0; pair < pairs; ++pair)
            if (const int tap = i - pair * pair_step; tap >= 0 && tap < K) {
              lane_pair product = element * weights[tap * K + k];
              prevent_reordering(product);
              lane_pair sum = sums[pair] + product.v;
              prevent_reordering(sum);
              sums[pair] = sum.v;
            }
        }
#pragma GCC unroll 8
        for (int k = 0; k < S; ++k) x[k] = x[k + 1];
      }
#pragma GCC unroll 8
      for (int pair = 0; pair < pairs; ++pair) {
        if (2 * pair >= remaining_rows) break;
        float* const pair_out = out + 2 * pair * out_row_stride;
        const __m512 results = apply_epilogue(args, sums[pair], final_bias).v;
        const bool is_single = 2 * pair + 1 == remaining_rows;
        _mm512_mask_storeu_ps(pair_out, is_single || !are_rows_contiguous ? first_row : both_rows, results);
        if (!is_single && !are_rows_contiguous)
          _mm512_mask_storeu_ps(pair_out + out_row_stride - width, second_row, results);
      }
    }
  }
}

#endif

template <int K, int S> void convolve_channels(const depthwise_args& args) {
#ifdef __AVX512F__
  if (S == 1 && fits_into_register(args)) return convolve_small_planes<K>(args);
  if (args.columns.in <= 16 && args.columns.out <= 8)
    return args.out_row_stride == args.columns.out ? convolve_short_rows<K, S, true>(args)
                                                   : convolve_short_rows<K, S, false>(args);
#endif
  // Small planes are computed several channels at a time, which share the masks.
  const auto channels_at_once = static_cast<size_t>(std::max<int64_t>(1, 4096 / (args.rows.out * args.columns.out)));
  for (size_t channel = 0; channel < args.channels; channel += channels_at_once)
    for (int64_t first = 0; first < args.columns.out; first += lane_count<lane_vector>) {
      const int64_t begin = first * S - args.columns.padding_before, end = args.columns.in - begin;
      const result_writer writer{args.columns.out - first};
      const auto convolve_columns = [&](const auto& windows) {
        for (size_t c = channel; c < std::min(args.channels, channel + channels_at_once); ++c)
          convolve_column_vector<K, S>(args, c, first, windows, writer);
      };
      if (S == 1 && args.columns.dilation > 1)
        convolve_columns(dilated_window_reader<K>(-begin, end, args.columns.dilation));
      else convolve_columns(window_reader<K, S>(-begin, end));
    }
}

}  // namespace

constinit const depthwise_kernels depthwise_table = {
    {{convolve_channels<3, 1>, convolve_channels<3, 2>},
     {convolve_channels<5, 1>, convolve_channels<5, 2>},
     {convolve_channels<7, 1>, convolve_channels<7, 2>}},
    has_masks};

}  // namespace velt::VELT_ISA
