#include "kernels/convolution/depthwise_kernels.h"

#include "foundation/loop_nest.h"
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
  if (bit_count <= 0) return 0;
  return bit_count >= 64 ? ~uint64_t{0} : (uint64_t{1} << bit_count) - 1;
}
// Returns a mask with bits first, first + 1, ..., end - 1. Both may be outside of 0 .. 64.
uint64_t bit_range_mask(int64_t first, int64_t end) { return low_bits_mask(end) & ~low_bits_mask(first); }
lane_mask lane_range_mask(int64_t first, int64_t end) { return static_cast<lane_mask>(bit_range_mask(first, end)); }
lane_vector masked_load(const float* in, lane_mask mask) { return _mm512_maskz_loadu_ps(mask, in); }

struct result_writer {                                   // Stores the first `count` lanes of a vector.
  lane_mask mask;
  explicit result_writer(int64_t count) : mask(lane_range_mask(0, count)) {}
  void store(float* out, lane_vector x) const { _mm512_mask_storeu_ps(out, mask, x.v); }
};

// Keeps the compiler from moving all additions to a sum next to each other, since each addition would wait for the
// previous one. Pass local variables only: the compiler would keep the elements of a member array in memory.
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
      out += part_size;
      remaining_values += part_size;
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

// Loads `Step` full vectors, and a short one for the elements after them, which only the last windows contain.
template <int Taps, int Step> struct window_reader {
  static constexpr int lanes_per_vector = lane_count<lane_pair>, tail_lanes = Taps == 7 ? 8 : 4;
  lane_mask masks[Step], tail_mask;

  window_reader(int64_t input_begin, int64_t input_end) {
    const uint64_t input_lanes = bit_range_mask(input_begin, input_end);
    for (int i = 0; i < Step; ++i) masks[i] = static_cast<lane_mask>(input_lanes >> i * lanes_per_vector);
    tail_mask = static_cast<lane_mask>(input_lanes >> Step * lanes_per_vector & low_bits_mask(tail_lanes));
  }
  // Loads the last elements with a short vector, which rarely crosses a cache line.
  lane_pair load_tail(const float* in) const {
    const auto mask = static_cast<__mmask8>(tail_mask);
    if constexpr (tail_lanes == 8) return _mm512_zextps256_ps512(_mm256_maskz_loadu_ps(mask, in));
    else return _mm512_zextps128_ps512(_mm_maskz_loadu_ps(mask, in));
  }
  void load_tap_inputs(const float* in, lane_pair (&tap_inputs)[Taps]) const {
    const lane_pair tail = load_tail(in + Step * lanes_per_vector);
    if constexpr (Step == 1) shift_adjacent_inputs(masked_load(in, masks[0]), tail, tap_inputs);
    else
      shift_alternate_inputs(masked_load(in, masks[0]), masked_load(in + lanes_per_vector, masks[1]), tail,
                             tap_inputs);
  }

 private:
  // With a step of 1, the elements under tap k are those under tap 0, shifted by k lanes. `tail` has the elements after
  // `inputs`.
  static void shift_adjacent_inputs(lane_pair inputs, lane_pair tail, lane_pair (&tap_inputs)[Taps]) {
    tap_inputs[0] = inputs;
    tap_inputs[1] = concat_and_shift<1>(inputs, tail);
    tap_inputs[2] = concat_and_shift<2>(inputs, tail);
    if constexpr (Taps >= 5) {
      tap_inputs[3] = concat_and_shift<3>(inputs, tail);
      tap_inputs[4] = concat_and_shift<4>(inputs, tail);
    }
    if constexpr (Taps == 7) {
      tap_inputs[5] = concat_and_shift<5>(inputs, tail);
      tap_inputs[6] = concat_and_shift<6>(inputs, tail);
    }
  }
  // With a step of 2, adjacent windows are two elements apart. So tap 0 has the elements 0, 2, 4, ..., tap 1 has 1, 3,
  // 5, ..., and tap 2 has 2, 4, 6, ..., which are those of tap 0, shifted by one lane. `tail` has the elements after
  // `next_inputs`.
  static void shift_alternate_inputs(lane_pair first_inputs, lane_pair next_inputs, lane_pair tail,
                                     lane_pair (&tap_inputs)[Taps]) {
    lane_pair even, odd, even_tail, odd_tail;
    deinterleave(first_inputs, next_inputs, even, odd);
    deinterleave(tail, tail, even_tail, odd_tail);
    tap_inputs[0] = even;
    tap_inputs[1] = odd;
    tap_inputs[2] = concat_and_shift<1>(even, even_tail);
    if constexpr (Taps >= 5) {
      tap_inputs[3] = concat_and_shift<1>(odd, odd_tail);
      tap_inputs[4] = concat_and_shift<2>(even, even_tail);
    }
    if constexpr (Taps == 7) {
      tap_inputs[5] = concat_and_shift<2>(odd, odd_tail);
      tap_inputs[6] = concat_and_shift<3>(even, even_tail);
    }
  }
};

#else

// Loads a vector for each tap. With a step of 2, loads a pair of adjacent vectors for each pair of taps, and splits it
// into even and odd elements.
template <int Taps, int Step> struct window_reader {
  static constexpr int load_count = Step == 1 ? Taps : (Taps + 1) / 2 * 2;
  bool is_unpadded;
  lane_mask masks[load_count];

  window_reader(int64_t input_begin, int64_t input_end)
      : is_unpadded(input_begin <= 0 && input_end >= load_offset(load_count - 1) + 8) {
    for (int i = 0; i < load_count; ++i)
      masks[i] = lane_range_mask(input_begin - load_offset(i), input_end - load_offset(i));
  }
  // Returns the offset of vector i. With a step of 2, these are 0, 8, 2, 10, 4, 12, ...
  static constexpr int load_offset(int i) {
    if (Step == 1) return i;
    const int first_of_pair = i / 2 * 2, vector_in_pair = i % 2;
    return first_of_pair + 8 * vector_in_pair;
  }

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

// The order in which the products of a result are added, which determines its last bits. `columns` lists the kernel
// columns in the order of addition. There are two kinds of orders:
// - By default, a single sum adds one kernel row after another.
// - With `sums_columns`, each kernel column has a sum of its own, which adds the column from top to bottom. The result
//   is the sum of the first three columns in the list, plus the sum of the other two, if there are five.
struct summation_order {
  int columns[7];
  bool sums_columns = false;
  bool skips_padding_rows = false;       // omits products of kernel rows in the padding, instead of adding 0 * weight
};
constexpr summation_order usual_order = {.columns = {0, 1, 2, 3, 4, 5, 6}};

// The sums of a vector of adjacent columns, for the output rows that an input row contributes to. sums[0] has the
// newest output row, and sums[i] has the one that was started i rows earlier. For example, with a 3 x 3 kernel and a
// step of 1, each input row is multiplied by kernel row 0 for sums[0], by kernel row 1 for sums[1], and by kernel row 2
// for sums[2].
template <int Taps, int Step, summation_order Order> struct active_row_sums {
  static constexpr int row_count = (Taps + Step - 1) / Step, sums_per_row = Order.sums_columns ? Taps : 1;
  lane_vector weights[Taps * Taps], initial_sum, sums[row_count][sums_per_row];

  [[gnu::always_inline]] active_row_sums(const float* channel_weights, lane_vector initial_value)
      : initial_sum(initial_value) {
#pragma GCC unroll 32
    for (int tap = 0; tap < Taps * Taps; ++tap) weights[tap] = lane_vector(channel_weights[tap]);
#pragma GCC unroll 8
    for (auto& row_sums : sums)
#pragma GCC unroll 8
      for (int i = 0; i < sums_per_row; ++i) row_sums[i] = start_of_sum(i);
  }

  // Adds the products of an input row to the sums of all output rows whose windows contain it. tap_inputs[k] has the
  // elements under column k of the windows. A new output row starts every `Step` input rows, and `row_in_step` counts
  // the input rows since then. So for the newest output row, sums[0], the input row is multiplied by kernel row
  // row_in_step. The window of sums[i] started i * Step input rows earlier, so there it is kernel row row_in_step +
  // i * Step.
  //
  // prevent_reordering only matters for the speed.
  [[gnu::always_inline]] void add_products(const lane_vector (&tap_inputs)[Taps], int row_in_step) {
#pragma GCC unroll 8
    for (int i = 0; i < Taps; ++i) {
      const int tap_column = Order.columns[i];
#pragma GCC unroll 8
      for (int row = row_count - 1; row >= 0; --row) {
        const int tap_row = row_in_step + Step * row;
        if (tap_row >= Taps) continue;                 // the window of this output row ended before the input row
        lane_vector product = tap_inputs[tap_column] * weights[tap_row * Taps + tap_column];
        prevent_reordering(product);
        lane_vector& row_sum = sums[row][Order.sums_columns ? i : 0];
        lane_vector sum = row_sum + product;
        prevent_reordering(sum);
        row_sum = sum;
      }
    }
  }

  // Returns the results of the oldest output row.
  [[gnu::always_inline]] lane_vector finished_row() const {
    const auto& row_sums = sums[row_count - 1];
    if constexpr (sums_per_row == 1) return row_sums[0];
    else {
      const lane_vector first_columns = row_sums[0] + row_sums[1] + row_sums[2];
      if constexpr (sums_per_row == 3) return first_columns;
      else return first_columns + (row_sums[3] + row_sums[4]);
    }
  }

  // Removes the oldest output row, and starts a new one: the sums of each row move to the next element of `sums`.
  [[gnu::always_inline]] void start_next_row() {
#pragma GCC unroll 8
    for (int i = 0; i < sums_per_row; ++i) {
#pragma GCC unroll 8
      for (int row = row_count - 1; row > 0; --row) sums[row][i] = sums[row - 1][i];
      sums[0][i] = start_of_sum(i);
    }
  }

 private:
  // Adding a product to -0 doesn't change the product.
  [[gnu::always_inline]] lane_vector start_of_sum(int i) const { return i == 0 ? initial_sum : lane_vector(-0.0f); }
};

// Prefetches the next channel into L2, since the hardware prefetcher doesn't recognize these accesses. The next channel
// usually starts where the current one ends, and has about Step * Step inputs per result. So each vector of results
// prefetches so many vectors.
template <int Step> struct next_channel_prefetcher {
  const float* next;

  [[gnu::always_inline]] void prefetch_for_vector() {
    constexpr size_t floats_per_line = 16, prefetched_floats = Step * Step * lane_count<lane_vector>;
#pragma GCC unroll 4
    for (size_t i = 0; i < prefetched_floats; i += floats_per_line) __builtin_prefetch(next + i, 0, 2);
    next += prefetched_floats;
  }
};

// Computes a vector of adjacent columns in all output rows of a channel, from column `first_column` on. Loads each
// input row only once, and adds its products to all output rows that use it.
//
// Step s reads the next `Step` input rows. It starts output row s, in active_rows.sums[0], and finishes output row
// s - oldest_row, in active_rows.sums[oldest_row]. With 3 x 3 kernels and a step of 1, for example, oldest_row is 2:
// step 2 is the first one that finishes an output row, row 0. So the steps before that store nothing.
//
// The function isn't inlined and has its own copy of `window_reader`, since the compiler would otherwise reload the
// masks for each output row.
template <int Taps, int Step, summation_order Order, class WindowReader>
[[gnu::noinline]] void convolve_column_vector(const depthwise_args& args, size_t channel, int64_t first_column,
                                              WindowReader window_reader, result_writer writer) {
  const int64_t first_input = first_column * Step - args.x_axis.padding_before, in_row_stride = args.in_row_stride;
  const int64_t input_row_count = args.y_axis.in_size, output_row_count = args.y_axis.out_size;
  const float* const in = args.in + static_cast<ptrdiff_t>(channel) * args.in_channel_stride;
  float* out = args.out + static_cast<ptrdiff_t>(channel) * args.out_channel_stride + first_column;
  const lane_vector final_bias(args.final_bias(channel));
  using row_sums = active_row_sums<Taps, Step, Order>;
  row_sums active_rows(args.weights + channel * Taps * Taps, lane_vector(args.initial_sum(channel)));
  // The calls for the previous columns have prefetched the beginning of the next channel.
  next_channel_prefetcher<Step> prefetcher{in + input_row_count * in_row_stride +
                                           first_column * output_row_count * Step * Step};
  int64_t input_row = -args.y_axis.padding_before;
  const float* input_row_data = in + input_row * in_row_stride + first_input;
  // Replaces input rows above and below the input. Has the same offset as their data, which can be negative, since the
  // reader masks the same columns as padding (or, without masks, finds zeros around all rows).
  const float* const zeros = args.zeros + first_input;
  constexpr int64_t oldest_row = row_sums::row_count - 1;
  for (int64_t step_index = 0; step_index < output_row_count + oldest_row; ++step_index) {
    prefetcher.prefetch_for_vector();
#pragma GCC unroll 2
    for (int row_in_step = 0; row_in_step < Step; ++row_in_step) {
      const bool is_inside_input = static_cast<uint64_t>(input_row) < static_cast<uint64_t>(input_row_count);
      lane_vector tap_inputs[Taps];
      window_reader.load_tap_inputs(is_inside_input ? input_row_data : zeros, tap_inputs);
      if (!Order.skips_padding_rows || is_inside_input) active_rows.add_products(tap_inputs, row_in_step);
      ++input_row;
      input_row_data += in_row_stride;
    }
    if (step_index >= oldest_row) {
      writer.store(out, apply_epilogue(args, active_rows.finished_row(), final_bias));
      out += args.out_row_stride;
    }
    active_rows.start_next_row();
  }
}

#ifdef __AVX512F__

// --- Planes that fit into a register ---------------------------------------------------------------------------------

// Whether a plane fits into a register, and has the same contiguous layout in the input and the output. Then the
// elements under a tap are the plane, shifted by a constant offset, with zeros for the padding.
bool does_plane_fit_register(const depthwise_args& args) {
  const window_axis& y_axis = args.y_axis;
  const window_axis& x_axis = args.x_axis;
  return y_axis.in_size == y_axis.out_size && x_axis.in_size == x_axis.out_size &&
         args.in_row_stride == x_axis.in_size && args.out_row_stride == x_axis.in_size &&
         y_axis.in_size * x_axis.in_size <= 16;
}

// Returns the lanes of the results for which an element is inside the plane, if it is `offset` rows further down.
uint64_t results_with_row_in_plane(const depthwise_args& args, int64_t offset) {
  const int64_t height = args.y_axis.in_size, width = args.x_axis.in_size;
  return bit_range_mask(-offset * width, (height - offset) * width) & low_bits_mask(height * width);
}
// The same for an element that is `offset` columns further to the right.
uint64_t results_with_column_in_plane(const depthwise_args& args, int64_t offset) {
  const int64_t height = args.y_axis.in_size, width = args.x_axis.in_size;
  const uint64_t row_mask = bit_range_mask(-offset, width - offset) & low_bits_mask(width);
  uint64_t plane_mask = 0;
  for (int64_t y = 0; y < height; ++y) plane_mask |= row_mask << y * width;
  return plane_mask;
}

// For each tap of the kernel: the offset of its element from a result, and the lanes of the results for which this
// element is inside the plane instead of the padding.
template <int Taps> struct plane_shifts {
  ptrdiff_t offsets[Taps * Taps];
  lane_mask masks[Taps * Taps];

  // For each tap, sets the offset of its element from the result, and the lanes whose element is inside the plane. All
  // results of the plane are in the lanes of a register, row by row. The element under a tap is `row_offset` rows and
  // `column_offset` columns away from the result. In a plane with 4 columns, for example, the next column of the next
  // row has an offset of 5. Rows aren't dilated: the caller has split dilated rows into phases.
  explicit plane_shifts(const depthwise_args& args) {
    uint64_t column_masks[Taps];
    for (int column = 0; column < Taps; ++column)
      column_masks[column] =
          results_with_column_in_plane(args, column * args.x_axis.dilation - args.x_axis.padding_before);
    for (int row = 0; row < Taps; ++row) {
      const int64_t row_offset = row - args.y_axis.padding_before;
      const uint64_t row_mask = results_with_row_in_plane(args, row_offset);
      for (int column = 0; column < Taps; ++column) {
        const int64_t column_offset = column * args.x_axis.dilation - args.x_axis.padding_before;
        offsets[row * Taps + column] = row_offset * args.x_axis.in_size + column_offset;
        masks[row * Taps + column] = static_cast<lane_mask>(row_mask & column_masks[column]);
      }
    }
  }
};

// Computes planes that fit into a register. The step is 1, and the input and output planes have the same size: see
// does_plane_fit_register. Adds up the plane of a channel once for each tap: shifted, so that each lane has the element
// under the tap of its result, and multiplied by the weight. The order of the taps determines the last bits of the
// results. prevent_reordering only matters for the speed.
template <int Taps> void convolve_small_planes(const depthwise_args& args) {
  const plane_shifts<Taps> shifts(args);
  const result_writer writer(args.y_axis.in_size * args.x_axis.in_size);  // output planes are as large as input planes
  const float* in = args.in;
  float* out = args.out;
  for (size_t channel = 0; channel < args.channel_count; ++channel) {
    const float* const weights = args.weights + channel * Taps * Taps;
    lane_pair sum(args.initial_sum(channel));
#pragma GCC unroll 32
    for (int tap = 0; tap < Taps * Taps; ++tap) {
      lane_pair product = masked_load(in + shifts.offsets[tap], shifts.masks[tap]) * lane_pair(weights[tap]);
      prevent_reordering(product);
      sum = sum + product;
      prevent_reordering(sum);
    }
    writer.store(out, apply_epilogue(args, sum, lane_pair(args.final_bias(channel))));
    in += args.in_channel_stride;
    out += args.out_channel_stride;
  }
}

// --- Short rows: two output rows of up to 8 results in a register, from input rows that fit into one -----------------

// Permutations for computing two output rows in a register, which has all columns of the first row and then those of
// the second one. For each kernel column, a permutation gathers the elements that this column is multiplied by, from
// the two input rows that the output rows need. With 3 columns, a step of 1 and no padding, kernel column 1 gathers
// columns 1, 2 and 3 of the first input row, and then the same columns of the second one.
template <int Taps> struct window_permutation {
  __m512i indices[Taps];                               // 0 to 15: the first input row; 16 to 31: the second one
  lane_mask masks[Taps];                               // lanes whose element isn't padding

  // Finds the input column under each kernel column, for two adjacent output rows in the lanes of a register. With 5
  // columns, for example, lanes 0 to 4 have the first output row, and lanes 5 to 9 the second one. `indices` selects
  // from two input rows: 0 to 15 are the elements of the first one, and 16 to 31 those of the second one. Lanes whose
  // column is padding are masked. Output rows have up to 8 columns, and input rows up to 16: see convolve_channels.
  explicit window_permutation(const window_axis& x_axis) {
    for (int tap_column = 0; tap_column < Taps; ++tap_column) {
      alignas(64) int32_t lane_indices[16] = {};
      uint32_t mask = 0;
      for (int64_t lane = 0; lane < 2 * x_axis.out_size; ++lane) {
        const int64_t output_column = lane % x_axis.out_size, row_in_pair = lane / x_axis.out_size;
        const int64_t input_column =
            output_column * x_axis.step + tap_column * x_axis.dilation - x_axis.padding_before;
        if (input_column < 0 || input_column >= x_axis.in_size) continue;
        lane_indices[lane] = static_cast<int32_t>(input_column + row_in_pair * 16);
        mask |= 1u << lane;
      }
      indices[tap_column] = _mm512_load_si512(lane_indices);
      masks[tap_column] = static_cast<lane_mask>(mask);
    }
  }
};

// Loads input rows of up to 16 elements. Rows are numbered from the first one under the window of the first output row.
// Rows and elements outside of the input are 0.
struct short_row_reader {
  const float* first_row;
  ptrdiff_t row_stride;
  lane_mask row_mask;
  int64_t first_valid_row, end_valid_row;              // rows inside the input
  int64_t unmasked_end;                                // rows before this one are loaded as full registers

  [[gnu::always_inline]] lane_pair load(int row) const {
    lane_pair elements;
    if (row >= first_valid_row && row < unmasked_end) [[likely]]
      elements = _mm512_loadu_ps(first_row + row * row_stride);
    else if (row >= first_valid_row && row < end_valid_row)
      elements = _mm512_maskz_loadu_ps(row_mask, first_row + row * row_stride);
    else elements = _mm512_setzero_ps();               // faster than a masked load that loads no lane
    prevent_reordering(elements);
    return elements;
  }
};

// The sums of 8 short output rows of a channel. Each register has a pair of rows: sums[0] has rows 0 and 1, sums[1] has
// rows 2 and 3, and so on. The window of the second row of a pair starts `Step` input rows below that of the first row.
// So when a kernel row is multiplied by input row r for the first row of a pair, it is multiplied by input row r + Step
// for the second one.
template <int Taps, int Step> struct row_pair_sums {
  static constexpr int pair_count = 4, input_rows_per_pair = 2 * Step;
  lane_pair sums[pair_count];

  // Computes the sums. Loads each input row once, and adds its products to all pairs of output rows that use it.
  [[gnu::always_inline]] row_pair_sums(const window_permutation<Taps>& windows, const short_row_reader& input,
                                       const float* channel_weights, lane_pair initial_sum) {
    lane_pair weights[Taps * Taps];
#pragma GCC unroll 32
    for (int tap = 0; tap < Taps * Taps; ++tap) weights[tap] = lane_pair(channel_weights[tap]);
#pragma GCC unroll 8
    for (lane_pair& sum : sums) sum = initial_sum;
    lane_pair loaded_rows[Step + 1];                   // the input rows `row` to `row` + Step
#pragma GCC unroll 8
    for (int row = 0; row < Step; ++row) loaded_rows[row] = input.load(row);
    constexpr int row_count = (pair_count - 1) * input_rows_per_pair + Taps;
#pragma GCC unroll 32
    for (int row = 0; row < row_count; ++row) {
      loaded_rows[Step] = input.load(row + Step);
      // Multiplies input row `row` for the first output row of a pair, and `row` + Step for the second one, whose
      // window starts `Step` rows further down. With a step of 2 and 3 x 3 kernels, the windows of the first rows have
      // the input rows 0 to 2, 4 to 6, ..., and those of the second rows have 2 to 4, 6 to 8, ... So there is nothing
      // to add if `row` is 3, 7, ...
      const bool is_in_window_of_first_row = row % input_rows_per_pair < Taps;
      if (is_in_window_of_first_row) add_products(windows, weights, row, loaded_rows[0], loaded_rows[Step]);
#pragma GCC unroll 8
      for (int i = 0; i < Step; ++i) loaded_rows[i] = loaded_rows[i + 1];
    }
  }

 private:
  // Adds the products of two input rows to all pairs of output rows whose windows contain them. `first_inputs` is
  // `input_row`, for the first output row of a pair, and `second_inputs` is the input row for the second output row.
  // `input_row` counts from the first input row under the window of sums[0]. The window of the next pair starts
  // input_rows_per_pair rows further down. For each kernel column, `windows` gathers the elements under it: those of
  // the first output row, followed by those of the second one.
  //
  // Each sum adds its products kernel row by kernel row, from left to right. This order determines its last bits.
  // prevent_reordering only matters for the speed.
  [[gnu::always_inline]] void add_products(const window_permutation<Taps>& windows,
                                           const lane_pair (&weights)[Taps * Taps], int input_row,
                                           lane_pair first_inputs, lane_pair second_inputs) {
#pragma GCC unroll 8
    for (int tap_column = 0; tap_column < Taps; ++tap_column) {
      const lane_pair tap_inputs = _mm512_maskz_permutex2var_ps(windows.masks[tap_column], first_inputs.v,
                                                                windows.indices[tap_column], second_inputs.v);
#pragma GCC unroll 8
      for (int pair = 0; pair < pair_count; ++pair) {
        const int tap_row = input_row - pair * input_rows_per_pair;
        if (tap_row < 0 || tap_row >= Taps) continue;
        lane_pair product = tap_inputs * weights[tap_row * Taps + tap_column];
        prevent_reordering(product);
        lane_pair sum = sums[pair] + product;
        prevent_reordering(sum);
        sums[pair] = sum;
      }
    }
  }
};

// Stores pairs of short output rows, each of which is in one register.
template <bool are_rows_contiguous> struct row_pair_writer {
  ptrdiff_t row_stride;
  int64_t width;
  lane_mask first_row, second_row, both_rows;

  explicit row_pair_writer(const depthwise_args& args)
      : row_stride(args.out_row_stride), width(args.x_axis.out_size), first_row(lane_range_mask(0, width)),
        second_row(lane_range_mask(width, 2 * width)), both_rows(lane_range_mask(0, 2 * width)) {}

  [[gnu::always_inline]] void store(float* out, lane_pair results, bool has_second_row) const {
    const bool stores_both_rows = are_rows_contiguous && has_second_row;
    _mm512_mask_storeu_ps(out, stores_both_rows ? both_rows : first_row, results.v);
    if (has_second_row && !are_rows_contiguous)
      _mm512_mask_storeu_ps(out + row_stride - width, second_row, results.v);
  }
};

// Computes 8 short output rows of all channels, from `first_row` on, or fewer if the image ends before. A register has
// the sums of a pair of output rows, so there are 4 pairs. `windows` selects the input elements under each kernel
// column for both rows of a pair. Input rows are numbered from the first one under the window of `first_row`. Rows
// above or below the input are read as zeros.
template <int Taps, int Step, bool are_rows_contiguous>
void convolve_eight_short_rows(const depthwise_args& args, const window_permutation<Taps>& windows,
                               const row_pair_writer<are_rows_contiguous>& writer, int64_t first_row) {
  using pair_sums = row_pair_sums<Taps, Step>;
  const int64_t remaining_rows = args.y_axis.out_size - first_row;
  const int64_t first_input_row = first_row * Step - args.y_axis.padding_before;
  const lane_mask input_mask = lane_range_mask(0, args.x_axis.in_size);
  const int64_t first_valid_row = std::max<int64_t>(0, -first_input_row);
  const int64_t end_valid_row = args.y_axis.in_size - first_input_row;
  const float* in = args.in + first_input_row * args.in_row_stride;
  float* out = args.out + first_row * args.out_row_stride;
  for (size_t channel = 0; channel < args.channel_count; ++channel) {
    // Full registers of 16 floats also load what follows a short row, so 16 floats have to follow this channel.
    // Otherwise, unmasked_end is the first row, so that all rows are loaded with a mask.
    const auto channels_after = static_cast<ptrdiff_t>(args.channel_count - 1 - channel);
    const bool can_load_full_registers = channels_after * args.in_channel_stride >= 16;
    const short_row_reader input{.first_row = in,
                                 .row_stride = args.in_row_stride,
                                 .row_mask = input_mask,
                                 .first_valid_row = first_valid_row,
                                 .end_valid_row = end_valid_row,
                                 .unmasked_end = can_load_full_registers ? end_valid_row : first_valid_row};
    const pair_sums pairs(windows, input, args.weights + channel * Taps * Taps, lane_pair(args.initial_sum(channel)));
    const lane_pair final_bias(args.final_bias(channel));
#pragma GCC unroll 8
    for (int pair = 0; pair < pair_sums::pair_count; ++pair) {
      const int first_row_of_pair = 2 * pair;
      if (first_row_of_pair >= remaining_rows) break;
      const bool has_second_row = first_row_of_pair + 1 < remaining_rows;
      writer.store(out + first_row_of_pair * args.out_row_stride, apply_epilogue(args, pairs.sums[pair], final_bias),
                   has_second_row);
    }
    in += args.in_channel_stride;
    out += args.out_channel_stride;
  }
}

// Computes short output rows, two of them in each register. are_rows_contiguous: these two rows are contiguous in the
// output, and are stored at once.
template <int Taps, int Step, bool are_rows_contiguous> void convolve_short_rows(const depthwise_args& args) {
  constexpr int64_t rows_at_once = 2 * row_pair_sums<Taps, Step>::pair_count;
  const window_permutation<Taps> windows(args.x_axis);
  const row_pair_writer<are_rows_contiguous> writer(args);
  const int64_t row_count = args.y_axis.out_size;
  for (int64_t next_row = 0; next_row < row_count; next_row += rows_at_once) {
    // If the image has at least 8 rows, the last group of 8 rows ends with the last row. It then overlaps the previous
    // group.
    const int64_t first_row = next_row == 0 ? 0 : std::min(next_row, row_count - rows_at_once);
    convolve_eight_short_rows<Taps, Step>(args, windows, writer, first_row);
  }
}

#endif

// Computes up to a vector of adjacent columns in all output rows of some channels, from column `first_column` on.
template <int Taps, int Step, summation_order Order>
void convolve_columns(const depthwise_args& args, range channels, int64_t first_column, int64_t column_count) {
  // the bounds of the input, relative to the start of the first window
  const int64_t input_begin = args.x_axis.padding_before - first_column * Step;
  const int64_t input_end = input_begin + args.x_axis.in_size;
  const result_writer writer{column_count};
  const auto convolve_with_reader = [&](const auto& reader) {
    for (size_t channel = channels.begin; channel < channels.end; ++channel)
      convolve_column_vector<Taps, Step, Order>(args, channel, first_column, reader, writer);
  };
  // Only layers with a step of 1 can be dilated: see has_depthwise_kernel.
  if (Step == 1 && args.x_axis.dilation > 1)
    convolve_with_reader(dilated_window_reader<Taps>(input_begin, input_end, args.x_axis.dilation));
  else convolve_with_reader(window_reader<Taps, Step>(input_begin, input_end));
}

// Computes rows of any length: a vector of adjacent columns at a time, from the first to the last output row.
template <int Taps, int Step, summation_order Order> void convolve_long_rows(const depthwise_args& args) {
  // Computing the masks of a window_reader takes long, so several channels share a reader if planes are small.
  constexpr int64_t min_results_per_reader = 4096;
  const int64_t plane_size = args.y_axis.out_size * args.x_axis.out_size;
  const auto channels_at_once = static_cast<size_t>(std::max<int64_t>(1, min_results_per_reader / plane_size));
  for (size_t first_channel = 0; first_channel < args.channel_count; first_channel += channels_at_once) {
    const range channels = {first_channel, std::min(args.channel_count, first_channel + channels_at_once)};
    for (int64_t column = 0; column < args.x_axis.out_size; column += lane_count<lane_vector>)
      convolve_columns<Taps, Step, Order>(args, channels, column, args.x_axis.out_size - column);
  }
}

// --- Small kernels between a single input and a single output channel ------------------------------------------------

// Layers with convolution::has_small_kernel_order have summation orders of their own. Except for 3 x 3 kernels with a
// step of 1, the first results of each row have another order than the others. The template parameters of by_row and
// by_column are summation_order::columns.
template <int... Columns>
constexpr summation_order by_row = {.columns = {Columns...}, .skips_padding_rows = true};
template <int... Columns>
constexpr summation_order by_column = {.columns = {Columns...}, .sums_columns = true, .skips_padding_rows = true};

// Computes all results in the order `Order`, and then the first `PrefixLength` results of each row again, in the order
// `PrefixOrder`.
template <int Taps, int Step, summation_order Order, int64_t PrefixLength, summation_order PrefixOrder>
void convolve_small_kernel(const depthwise_args& args) {
  convolve_long_rows<Taps, Step, Order>(args);
  constexpr range single_channel = {0, 1};
  convolve_columns<Taps, Step, PrefixOrder>(args, single_channel, 0, std::min(PrefixLength, args.x_axis.out_size));
}

// With a step of 1, the order of the first results depends on the width of the input.
void convolve_small_5x5(const depthwise_args& args) {
  constexpr summation_order order = by_row<0, 1, 2, 3, 4>;
  switch (args.x_axis.in_size) {
    case 8: return convolve_small_kernel<5, 1, order, 8, by_row<2, 0, 4, 1, 3>>(args);
    case 9: return convolve_small_kernel<5, 1, order, 8, by_row<2, 1, 0, 3, 4>>(args);
    default: return convolve_small_kernel<5, 1, order, 8, by_row<2, 0, 1, 3, 4>>(args);
  }
}

// --- Choice of the kernel --------------------------------------------------------------------------------------------

template <int Taps, int Step> void convolve_channels(const depthwise_args& args) {
#ifdef __AVX512F__
  if (Step == 1 && does_plane_fit_register(args)) return convolve_small_planes<Taps>(args);
  const bool has_short_rows = args.x_axis.in_size <= 16 && args.x_axis.out_size <= 8;
  const bool are_rows_contiguous = args.out_row_stride == args.x_axis.out_size;
  if (has_short_rows && are_rows_contiguous) return convolve_short_rows<Taps, Step, true>(args);
  if (has_short_rows) return convolve_short_rows<Taps, Step, false>(args);
#endif
  convolve_long_rows<Taps, Step, usual_order>(args);
}

}  // namespace

constinit const depthwise_kernels depthwise_table = {
    .convolve = {{convolve_channels<3, 1>, convolve_channels<3, 2>},
                 {convolve_channels<5, 1>, convolve_channels<5, 2>},
                 {convolve_channels<7, 1>, convolve_channels<7, 2>}},
    .convolve_small = {{convolve_long_rows<3, 1, by_column<0, 1, 2>>,
                        convolve_small_kernel<3, 2, by_column<0, 1, 2>, 8, by_column<1, 2, 0>>},
                       {convolve_small_5x5,
                        convolve_small_kernel<5, 2, by_column<0, 1, 4, 2, 3>, 4, by_column<2, 3, 4, 0, 1>>}},
    .has_masked_loads = has_masks};

}  // namespace velt::VELT_ISA
