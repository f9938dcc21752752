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

uint64_t low_bits_mask(int64_t bit_count) {
  return bit_count <= 0 ? 0 : bit_count >= 64 ? ~uint64_t{0} : (uint64_t{1} << bit_count) - 1;
}
lane_mask lane_range_mask(int64_t first, int64_t end) {
  return static_cast<lane_mask>(low_bits_mask(end) & ~low_bits_mask(first));
}
lane_vector masked_load(const float* in, lane_mask mask) { return _mm512_maskz_loadu_ps(mask, in); }

struct result_writer {                                   // Stores the first `count` lanes of a vector.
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

struct result_writer {                                   // Stores the first `element_count` lanes of a vector.
  int64_t element_count;
  void store(float* out, lane_vector x) const {
    if (element_count >= 8) return x.store(out);
    float buffer[8];
    x.store(buffer);
    const float* remaining_values = buffer;
#pragma GCC unroll 3
    for (int64_t part_size = 4; part_size > 0; part_size /= 2) {
      if (!(element_count & part_size)) continue;
      std::memcpy(out, remaining_values, static_cast<size_t>(part_size) * sizeof(float));
      out += part_size, remaining_values += part_size;
    }
  }
};
#endif

inline lane_vector apply_epilogue(const depthwise_args& args, lane_vector sum, lane_vector final_bias) {
  sum = sum + final_bias;
  return args.is_clamped ? min(max(sum, lane_vector(0.0f)), lane_vector(args.max_value)) : sum;
}

// --- Rows of any length: each input row is loaded once, for all output rows that use it ------------------------------

// Loads the input for a vector of adjacent windows with `Taps` taps and a step of `Step`. `input_begin` and `input_end`
// are the bounds of the input, relative to the first element of the first window. Elements outside of these bounds are
// padding. `load_tap_inputs` sets tap_inputs[k] to the elements under tap k of all windows.
#ifdef __AVX512F__

// Returns lanes N, N + 1, ... of a, followed by the first N lanes of b.
template <int N> lane_pair concat_and_shift(lane_pair a, lane_pair b) {
  return _mm512_castsi512_ps(_mm512_alignr_epi32(_mm512_castps_si512(b.v), _mm512_castps_si512(a.v), N));
}

template <int Taps, int Step> struct window_reader {
  static constexpr int lanes_per_vector = lane_count<lane_pair>;
  lane_mask masks[Step], tail_mask;

  window_reader(int64_t input_begin, int64_t input_end) {
    const uint64_t input_lanes = low_bits_mask(input_end) & ~low_bits_mask(input_begin);
    for (int i = 0; i < Step; ++i) masks[i] = static_cast<lane_mask>(input_lanes >> i * lanes_per_vector);
    tail_mask = input_lanes >> Step * lanes_per_vector & (Taps == 7 ? 255 : 15);
  }
  // Loads the last elements with a short vector, which rarely crosses a cache line.
  lane_pair load_tail(const float* in) const {
    const auto mask = static_cast<__mmask8>(tail_mask);
    if constexpr (Taps == 7) return _mm512_zextps256_ps512(_mm256_maskz_loadu_ps(mask, in));
    else return _mm512_zextps128_ps512(_mm_maskz_loadu_ps(mask, in));
  }
  void load_tap_inputs(const float* in, lane_pair (&tap_inputs)[Taps]) const {
    const lane_pair tail = load_tail(in + Step * lanes_per_vector);
    if constexpr (Step == 1) {
      tap_inputs[0] = masked_load(in, masks[0]);
      tap_inputs[1] = concat_and_shift<1>(tap_inputs[0], tail),
      tap_inputs[2] = concat_and_shift<2>(tap_inputs[0], tail);
      if constexpr (Taps >= 5)
        tap_inputs[3] = concat_and_shift<3>(tap_inputs[0], tail),
        tap_inputs[4] = concat_and_shift<4>(tap_inputs[0], tail);
      if constexpr (Taps == 7)
        tap_inputs[5] = concat_and_shift<5>(tap_inputs[0], tail),
        tap_inputs[6] = concat_and_shift<6>(tap_inputs[0], tail);
    } else {
      lane_pair even_tail, odd_tail;
      deinterleave(tail, tail, even_tail, odd_tail);
      deinterleave(masked_load(in, masks[0]), masked_load(in + lanes_per_vector, masks[1]), tap_inputs[0],
                   tap_inputs[1]);
      tap_inputs[2] = concat_and_shift<1>(tap_inputs[0], even_tail);
      if constexpr (Taps >= 5)
        tap_inputs[3] = concat_and_shift<1>(tap_inputs[1], odd_tail),
        tap_inputs[4] = concat_and_shift<2>(tap_inputs[0], even_tail);
      if constexpr (Taps == 7)
        tap_inputs[5] = concat_and_shift<2>(tap_inputs[1], odd_tail),
        tap_inputs[6] = concat_and_shift<3>(tap_inputs[0], even_tail);
    }
  }
};

#else

template <int Taps, int Step> struct window_reader {
  static constexpr int load_count = Step == 1 ? Taps : (Taps + 1) / 2 * 2;
  bool is_unpadded;
  lane_mask masks[load_count];

  window_reader(int64_t input_begin, int64_t input_end)
      : is_unpadded(input_begin <= 0 && input_end >= load_offset(load_count - 1) + 8) {
    for (int i = 0; i < load_count; ++i)
      masks[i] = lane_range_mask(input_begin - load_offset(i), input_end - load_offset(i));
  }
  static constexpr int load_offset(int i) { return Step == 1 ? i : i / 2 * 2 + i % 2 * 8; }

  void load_tap_inputs(const float* in, lanes (&tap_inputs)[Taps]) const {
    lanes vectors[load_count];
#pragma GCC unroll 8
    for (int i = 0; i < load_count; ++i)
      vectors[i] = is_unpadded ? lanes::load(in + load_offset(i)) : masked_load(in + load_offset(i), masks[i]);
    if constexpr (Step == 2) {
#pragma GCC unroll 8
      for (int i = 0; i < load_count; i += 2) deinterleave(vectors[i], vectors[i + 1], vectors[i], vectors[i + 1]);
    }
#pragma GCC unroll 8
    for (int tap = 0; tap < Taps; ++tap) tap_inputs[tap] = vectors[tap];
  }
};

#endif

// Loads the input for a vector of adjacent windows with dilated columns and a step of 1. `input_begin` and `input_end`
// are the bounds of the input, relative to the first element of the first window.
template <int Taps> struct dilated_window_reader {
  ptrdiff_t tap_stride;
  lane_mask masks[Taps];

  dilated_window_reader(int64_t input_begin, int64_t input_end, int64_t dilation) : tap_stride(dilation) {
    for (int tap = 0; tap < Taps; ++tap)
      masks[tap] = lane_range_mask(input_begin - tap * dilation, input_end - tap * dilation);
  }
  void load_tap_inputs(const float* in, lane_vector (&tap_inputs)[Taps]) const {
#pragma GCC unroll 8
    for (int tap = 0; tap < Taps; ++tap) tap_inputs[tap] = masked_load(in + tap * tap_stride, masks[tap]);
  }
};

// Computes a vector of adjacent columns in all output rows, from column `first_column` on. The function isn't inlined
// and has its own copy of `window_reader`, since the compiler would otherwise reload the masks for each output row.
template <int Taps, int Step, class WindowReader>
[[gnu::noinline]] void convolve_column_vector(const depthwise_args& args, size_t channel, int64_t first_column,
                                              WindowReader window_reader, result_writer writer) {
  constexpr int active_rows = (Taps + Step - 1) / Step;  // output rows that an input row contributes to
  const int64_t first_input = first_column * Step - args.x_axis.padding_before, in_row_stride = args.in_row_stride,
                input_rows = args.y_axis.in_size, output_rows = args.y_axis.out_size;
  const float* const in = args.in + static_cast<ptrdiff_t>(channel) * args.in_channel_stride;
  float* out = args.out + static_cast<ptrdiff_t>(channel) * args.out_channel_stride + first_column;
  const lane_vector initial_sum(args.initial_sum(channel)), final_bias(args.final_bias(channel));
  lane_vector weights[Taps * Taps], sums[active_rows];
#pragma GCC unroll 32
  for (int tap = 0; tap < Taps * Taps; ++tap)
    weights[tap] = lane_vector(args.weights[channel * Taps * Taps + static_cast<size_t>(tap)]);
#pragma GCC unroll 8
  for (lane_vector& sum : sums) sum = initial_sum;
  // Prefetches a part of the next channel for each output row, since the hardware prefetcher doesn't recognize these
  // accesses. The next channel usually starts where the current channel ends.
  const float* next_channel = in + input_rows * in_row_stride + first_column * output_rows * Step * Step;
  int64_t input_row = -args.y_axis.padding_before;
  const float *input_row_data = in + input_row * in_row_stride + first_input, *const zeros = args.zeros + first_input;
  for (int64_t step_index = 0; step_index < output_rows + active_rows - 1; ++step_index) {
#pragma GCC unroll 4
    for (size_t i = 0; i < Step * Step * lane_count<lane_vector>; i += 16) __builtin_prefetch(next_channel + i, 0, 2);
    next_channel += Step * Step * lane_count<lane_vector>;
#pragma GCC unroll 2
    for (int row_in_step = 0; row_in_step < Step; ++row_in_step, ++input_row) {
      lane_vector tap_inputs[Taps];
      window_reader.load_tap_inputs(
          static_cast<uint64_t>(input_row) < static_cast<uint64_t>(input_rows) ? input_row_data : zeros, tap_inputs);
      input_row_data += in_row_stride;
#pragma GCC unroll 8
      for (int tap_column = 0; tap_column < Taps; ++tap_column)
#pragma GCC unroll 8
        for (int active_row = active_rows - 1; active_row >= 0; --active_row)
          if (const int tap_row = row_in_step + Step * active_row; tap_row < Taps) {
            lane_vector product = tap_inputs[tap_column] * weights[tap_row * Taps + tap_column];
            prevent_reordering(product);
            sums[active_row] = sums[active_row] + product;
            prevent_reordering(sums[active_row]);
          }
    }
    if (step_index >= active_rows - 1) {
      writer.store(out, apply_epilogue(args, sums[active_rows - 1], final_bias));
      out += args.out_row_stride;
    }
#pragma GCC unroll 8
    for (int active_row = active_rows - 1; active_row > 0; --active_row) sums[active_row] = sums[active_row - 1];
    sums[0] = initial_sum;
  }
}

#ifdef __AVX512F__

// --- Planes that fit into a register ---------------------------------------------------------------------------------

// Whether a plane fits into a register, and has the same contiguous layout in the input and the output. Then the
// elements under a tap are the plane, shifted by a constant offset, with zeros for the padding.
bool does_plane_fit_register(const depthwise_args& args) {
  const window_axis &y_axis = args.y_axis, &x_axis = args.x_axis;
  return y_axis.in_size == y_axis.out_size && x_axis.in_size == x_axis.out_size &&
         args.in_row_stride == x_axis.in_size && args.out_row_stride == x_axis.in_size &&
         y_axis.in_size * x_axis.in_size <= 16;
}

template <int Taps> void convolve_small_planes(const depthwise_args& args) {
  const window_axis &y_axis = args.y_axis, &x_axis = args.x_axis;
  ptrdiff_t offsets[Taps * Taps];
  lane_mask masks[Taps * Taps];
  for (int tap = 0; tap < Taps * Taps; ++tap) {
    const int64_t row_offset = tap / Taps - y_axis.padding_before,
                  column_offset = tap % Taps * x_axis.dilation - x_axis.padding_before;
    offsets[tap] = row_offset * x_axis.in_size + column_offset;
    const uint64_t row_mask = low_bits_mask(x_axis.in_size - column_offset) & ~low_bits_mask(-column_offset) &
                              low_bits_mask(x_axis.in_size);
    uint64_t plane_mask = 0;
    for (int64_t y = std::max<int64_t>(0, -row_offset); y < std::min(y_axis.in_size, y_axis.in_size - row_offset); ++y)
      plane_mask |= row_mask << y * x_axis.in_size;
    masks[tap] = static_cast<lane_mask>(plane_mask);
  }
  const result_writer writer(y_axis.in_size * x_axis.in_size);
  const float* in = args.in;
  float* out = args.out;
  for (size_t channel = 0; channel < args.channel_count;
       ++channel, in += args.in_channel_stride, out += args.out_channel_stride) {
    const float* const weights = args.weights + channel * Taps * Taps;
    lane_pair sum(args.initial_sum(channel));
#pragma GCC unroll 32
    for (int tap = 0; tap < Taps * Taps; ++tap) {
      lane_pair product = masked_load(in + offsets[tap], masks[tap]) * lane_pair(weights[tap]);
      prevent_reordering(product);
      sum = sum + product;
      prevent_reordering(sum);
    }
    writer.store(out, apply_epilogue(args, sum, lane_pair(args.final_bias(channel))));
  }
}

// --- Short rows: two output rows of up to 8 results in a register, from input rows that fit into one -----------------

// Permutations for computing two output rows in a register. For each kernel column, a permutation gathers the elements
// of two input rows that this column is multiplied by.
template <int Taps> struct window_permutation {
  __m512i indices[Taps];
  lane_mask masks[Taps];

  explicit window_permutation(const window_axis& x_axis) {
    for (int tap_column = 0; tap_column < Taps; ++tap_column) {
      alignas(64) int32_t lane_indices[16] = {};
      uint32_t mask = 0;
      for (int64_t lane = 0; lane < 2 * x_axis.out_size; ++lane) {
        const int64_t input_column =
            lane % x_axis.out_size * x_axis.step + tap_column * x_axis.dilation - x_axis.padding_before;
        if (input_column < 0 || input_column >= x_axis.in_size) continue;
        lane_indices[lane] = static_cast<int32_t>(input_column + lane / x_axis.out_size * 16);
        mask |= 1u << lane;
      }
      indices[tap_column] = _mm512_load_si512(lane_indices);
      masks[tap_column] = static_cast<lane_mask>(mask);
    }
  }
};

// Computes short output rows, two of them in each register. are_rows_contiguous: these two rows are contiguous in the
// output, and are stored at once.
template <int Taps, int Step, bool are_rows_contiguous> void convolve_short_rows(const depthwise_args& args) {
  constexpr int row_pairs = 4, input_rows_per_pair = 2 * Step,
                input_rows = (row_pairs - 1) * input_rows_per_pair + Step + Taps;
  const window_permutation<Taps> windows(args.x_axis);
  const lane_mask row_mask = lane_range_mask(0, args.x_axis.in_size);
  const int64_t width = args.x_axis.out_size, in_row_stride = args.in_row_stride,
                out_row_stride = are_rows_contiguous ? width : args.out_row_stride;
  const lane_mask first_row = lane_range_mask(0, width), second_row = lane_range_mask(width, 2 * width),
                  both_rows = lane_range_mask(0, 2 * width);
  for (int64_t first_output_row = 0; first_output_row < args.y_axis.out_size; first_output_row += 2 * row_pairs) {
    // If the image has at least 8 rows, the last group of 8 rows ends with the last row. It then overlaps the previous
    // group.
    if (first_output_row > 0) first_output_row = std::min(first_output_row, args.y_axis.out_size - 2 * row_pairs);
    const int64_t first_input_row = first_output_row * Step - args.y_axis.padding_before,
                  remaining_rows = args.y_axis.out_size - first_output_row;
    // Bounds of the rows that are inside the input, counted from first_input_row.
    const int64_t first_valid_row = std::max<int64_t>(0, -first_input_row),
                  end_valid_row = args.y_axis.in_size - first_input_row;
    const float* in = args.in + first_input_row * in_row_stride;
    float* out = args.out + first_output_row * out_row_stride;
    for (size_t channel = 0; channel < args.channel_count;
         ++channel, in += args.in_channel_stride, out += args.out_channel_stride) {
      // Rows are loaded as full registers, unless that would read beyond the end of the last channel.
      const int64_t unmasked_end =
          static_cast<ptrdiff_t>(args.channel_count - 1 - channel) * args.in_channel_stride >= 16 ? end_valid_row
                                                                                                  : first_valid_row;
      const auto load_input_row = [&](int input_row) {
        __m512 row;
        if (input_row >= first_valid_row && input_row < unmasked_end) [[likely]]
          row = _mm512_loadu_ps(in + input_row * in_row_stride);
        else if (input_row >= first_valid_row && input_row < end_valid_row)
          row = _mm512_maskz_loadu_ps(row_mask, in + input_row * in_row_stride);
        else row = _mm512_setzero_ps();          // faster than a masked load that loads no lane
        asm volatile("" : "+v"(row));
        return row;
      };
      lane_pair initial_sum(0.0f), final_bias(-0.0f);
      if (args.bias) (args.starts_with_bias ? initial_sum : final_bias) = lane_pair(args.bias[channel]);
      __m512 weights[Taps * Taps], sums[row_pairs], loaded_rows[Step + 1];
#pragma GCC unroll 32
      for (int i = 0; i < Taps * Taps; ++i)
        weights[i] = _mm512_set1_ps(args.weights[channel * Taps * Taps + static_cast<size_t>(i)]);
#pragma GCC unroll 8
      for (int pair = 0; pair < row_pairs; ++pair) sums[pair] = initial_sum.v;
#pragma GCC unroll 8
      for (int input_row = 0; input_row < Step; ++input_row) loaded_rows[input_row] = load_input_row(input_row);
#pragma GCC unroll 32
      for (int i = 0; i + Step < input_rows; ++i) {
        loaded_rows[Step] = load_input_row(i + Step);
#pragma GCC unroll 8
        for (int tap_column = 0; tap_column < Taps; ++tap_column) {
          if (i % input_rows_per_pair >= Taps) break;    // input row that only the second output row of a pair uses
          const __m512 tap_inputs = _mm512_maskz_permutex2var_ps(windows.masks[tap_column], loaded_rows[0],
                                                                 windows.indices[tap_column], loaded_rows[Step]);
#pragma GCC unroll 8
          for (int pair = 0; pair < row_pairs; ++pair)
            if (const int tap_row = i - pair * input_rows_per_pair; tap_row >= 0 && tap_row < Taps) {
              lane_pair product = tap_inputs * weights[tap_row * Taps + tap_column];
              prevent_reordering(product);
              lane_pair sum = sums[pair] + product.v;
              prevent_reordering(sum);
              sums[pair] = sum.v;
            }
        }
#pragma GCC unroll 8
        for (int k = 0; k < Step; ++k) loaded_rows[k] = loaded_rows[k + 1];
      }
#pragma GCC unroll 8
      for (int pair = 0; pair < row_pairs; ++pair) {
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

template <int Taps, int Step> void convolve_channels(const depthwise_args& args) {
#ifdef __AVX512F__
  if (Step == 1 && does_plane_fit_register(args)) return convolve_small_planes<Taps>(args);
  if (args.x_axis.in_size <= 16 && args.x_axis.out_size <= 8)
    return args.out_row_stride == args.x_axis.out_size ? convolve_short_rows<Taps, Step, true>(args)
                                                       : convolve_short_rows<Taps, Step, false>(args);
#endif
  // Computing the masks of a window_reader takes long, so several channels share a reader if planes are small.
  const auto channels_at_once =
      static_cast<size_t>(std::max<int64_t>(1, 4096 / (args.y_axis.out_size * args.x_axis.out_size)));
  for (size_t channel = 0; channel < args.channel_count; channel += channels_at_once)
    for (int64_t first_column = 0; first_column < args.x_axis.out_size; first_column += lane_count<lane_vector>) {
      const int64_t first_input = first_column * Step - args.x_axis.padding_before,
                    inputs_left = args.x_axis.in_size - first_input;
      const result_writer writer{args.x_axis.out_size - first_column};
      const auto convolve_columns = [&](const auto& reader) {
        for (size_t c = channel; c < std::min(args.channel_count, channel + channels_at_once); ++c)
          convolve_column_vector<Taps, Step>(args, c, first_column, reader, writer);
      };
      if (Step == 1 && args.x_axis.dilation > 1)
        convolve_columns(dilated_window_reader<Taps>(-first_input, inputs_left, args.x_axis.dilation));
      else convolve_columns(window_reader<Taps, Step>(-first_input, inputs_left));
    }
}

}  // namespace

constinit const depthwise_kernels depthwise_table = {
    {{convolve_channels<3, 1>, convolve_channels<3, 2>},
     {convolve_channels<5, 1>, convolve_channels<5, 2>},
     {convolve_channels<7, 1>, convolve_channels<7, 2>}},
    has_masks};

}  // namespace velt::VELT_ISA
