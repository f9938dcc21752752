#include "kernels/convolution/term_kernels.h"

#include "kernels/simd/elementwise.h"
#include "kernels/simd/interleave.h"
#include "kernels/simd/register_tile.h"
#include "kernels/simd/shuffle.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <utility>

namespace velt::VELT_ISA {
namespace {

template <class Rows, size_t Columns> struct listed_operands {
  const float* vectors;
  const float* scalars[Columns];
  const term* current;

  Rows rows() const {
    // Prefetches the vector of a later term, since panels are in L2. If the panel isn't aligned, the vector extends
    // into one more cache line.
    const float* const next_vector = vectors + current[term_prefetch_distance].vector_offset;
    prefetch_rows<Rows>(next_vector);
    __builtin_prefetch(next_vector + lane_count<Rows> - 1);
    return Rows::load(vectors + current->vector_offset);
  }
  float column_value(size_t n) const { return scalars[n][current->scalar_offset]; }
  void advance() { ++current; }
};

// Computes `Columns` columns of outer products. Starts with initial_sums, and stores the totals in result_sums. No
// branch precedes the loop, so that the compiler loads the initial values directly into the registers of the sums.
template <class Rows, size_t Columns>
[[gnu::noinline]] void accumulate_tile(const outer_product_args& args, size_t lane, size_t first,
                                       const float* const* initial_sums, float* const* result_sums) {
  listed_operands<Rows, Columns> operands;
  operands.vectors = args.vectors + lane;
  operands.current = args.terms;
  Rows sums[Columns];
#pragma GCC unroll 16
  for (size_t n = 0; n < Columns; ++n) {
    operands.scalars[n] = args.scalars[first + n];
    sums[n] = Rows::load(initial_sums[n] + lane);
  }
  multiply_accumulate(sums, args.term_count, operands);
#pragma GCC unroll 16
  for (size_t n = 0; n < Columns; ++n) sums[n].store(result_sums[n] + lane);
}

template <class Rows> void accumulate_lanes(const outer_product_args& args) {
  alignas(64) static constexpr float zeros[panel_width] = {};
  const float* zero_sums[tile_columns];
  std::fill_n(zero_sums, tile_columns, zeros);
  for_each_tile(args.columns, [&](auto count, size_t first) {
    float* result_sums[tile_columns];
    for (size_t n = 0; n < count; ++n)
      result_sums[n] = args.column_sums ? args.column_sums[first + n] : args.sums + (first + n) * args.column_stride;
    for (size_t lane = 0; lane < args.lanes; lane += lane_count<Rows>)
      accumulate_tile<Rows, count>(args, lane, first, args.accumulate ? result_sums : zero_sums, result_sums);
  });
}

// Uses half as many lanes for the last panel if it is at most half full.
void accumulate_terms(const outer_product_args& args) {
  if (args.lanes <= panel_width / 2) accumulate_lanes<half_rows>(args);
  else accumulate_lanes<tile_rows>(args);
}

// Splits long lists of terms. Their weights exceed L2, so each part of the weights is used for all columns before the
// next part is loaded.
void add_outer_products(const outer_product_args& args) {
  constexpr size_t max_terms = 2048;
  if (args.term_count <= max_terms) return accumulate_terms(args);
  const size_t chunks = (args.term_count + max_terms - 1) / max_terms;
  outer_product_args chunk = args;
  for (size_t i = 0, first = 0; i < chunks; ++i, first += chunk.term_count, chunk.accumulate = true) {
    chunk.terms = args.terms + first;
    chunk.term_count = (args.term_count - first) / (chunks - i);
    accumulate_terms(chunk);
  }
}

void apply_epilogue(const epilogue_args& args) {
  const tile_rows zero(0.0f), max_value(args.max_value);
  for (size_t lane = 0; lane < panel_width; lane += lane_count<tile_rows>) {
    const tile_rows bias = tile_rows::load(args.bias + lane);
    float* sums = args.sums + lane;
    for (size_t i = 0; i < args.columns; ++i, sums += panel_width) {
      const tile_rows sum = tile_rows::load(sums) + bias;
      (args.is_clamped ? min(max(sum, zero), max_value) : sum).store(sums);
    }
  }
}

// The number of position_vectors that fit into the registers, together with a weight.
#ifdef __AVX512F__
constexpr size_t max_blocks = 8;
#elif defined(__AVX__)
constexpr size_t max_blocks = 4;
#else
constexpr size_t max_blocks = 2;
#endif

using position_vector = twice<lanes>;
static_assert(lane_count<position_vector> == positions_per_block);

template <size_t Blocks> void sum_blocks(const row_sum_args& args, size_t first) {
  using block = position_vector;
  block sums[Blocks];
  for (size_t i = 0; i < Blocks; ++i) sums[i] = block(args.initial_value);
  if (args.term_count == 0) __builtin_unreachable();
  for (size_t t = 0; t < args.term_count; ++t) {
    const float* const in = args.input + first + args.terms[t].vector_offset;
    const block weight(args.weights[args.terms[t].scalar_offset]);
    for (size_t i = 0; i < Blocks; ++i)
      sums[i] = sums[i] + value_barrier(block::load(in + i * positions_per_block) * weight);
  }
  for (size_t i = 0; i < Blocks; ++i) sums[i].store(args.sums + first + i * positions_per_block);
}

template <size_t... N>
void sum_last_blocks(const row_sum_args& args, size_t first, size_t blocks, std::index_sequence<N...>) {
  ((blocks == N + 1 && (sum_blocks<N + 1>(args, first), true)) || ...);
}

void sum_row(const row_sum_args& args) {
  size_t first = 0;
  for (; args.length - first >= max_blocks * positions_per_block; first += max_blocks * positions_per_block)
    sum_blocks<max_blocks>(args, first);
  sum_last_blocks(args, first, (args.length - first + positions_per_block - 1) / positions_per_block,
                  std::make_index_sequence<max_blocks>{});
}

// A register tile: vectors_per_tile vectors of positions, for channels_per_tile channels. The vectors of a tile can be
// in different rows, so that rows of any length fill it.
#ifdef __AVX512F__
using row_vector = lane_pair;
constexpr size_t vectors_per_tile = 3, channels_per_tile = 8;
#elif defined(__AVX__)
using row_vector = lanes;
constexpr size_t vectors_per_tile = 2, channels_per_tile = 6;
#else
using row_vector = lanes;
constexpr size_t vectors_per_tile = 1, channels_per_tile = 6;
#endif

struct row_tile_ptrs {
  const float* in[vectors_per_tile];
  float* out[vectors_per_tile];
};

template <size_t Channels>
inline void compute_row_tile(const fused_row_args& args, const row_tile_ptrs& ptrs, size_t first) {
  row_vector sums[Channels][vectors_per_tile];
  const float* const weights = args.weights + first;
  const auto for_each_product = [&](const term& offsets, auto&& f) {
    row_vector rows[vectors_per_tile];
    for (size_t p = 0; p < vectors_per_tile; ++p) rows[p] = row_vector::load(ptrs.in[p] + offsets.vector_offset);
#pragma GCC unroll 8
    for (size_t n = 0; n < Channels; ++n) {
      const row_vector weight(weights[offsets.scalar_offset + static_cast<ptrdiff_t>(n)]);
      for (size_t p = 0; p < vectors_per_tile; ++p) f(sums[n][p], rows[p] * weight);
    }
  };
  // Sums start with their first product instead of 0. This only makes a difference if the product is -0, and adding a
  // bias of 0 corrects that.
  for_each_product(args.terms[0], [](row_vector& sum, row_vector product) { sum = product; });
#pragma GCC unroll 2
  for (size_t t = 1; t < args.term_count; ++t)
    for_each_product(args.terms[t], [](row_vector& sum, row_vector product) { sum = sum + product; });
  const auto store_activated = [&](auto activate) {
    ptrdiff_t offset = static_cast<ptrdiff_t>(first) * args.channel_stride;
#pragma GCC unroll 8
    for (size_t n = 0; n < Channels; ++n, offset += args.channel_stride) {
      const row_vector bias(args.bias[first + n] + 0.0f);
      for (size_t p = 0; p < vectors_per_tile; ++p) activate(sums[n][p] + bias).store(ptrs.out[p] + offset);
    }
  };
  const row_vector zero(0.0f), max_value(args.max_value);
  if (!args.is_clamped) store_activated([](row_vector x) { return x; });
  else if (args.max_value == std::numeric_limits<float>::infinity())
    store_activated([&](row_vector x) { return max(x, zero); });
  else store_activated([&](row_vector x) { return min(max(x, zero), max_value); });
}

// Computes a few channels for many tiles before the next channels, so that the hardware prefetcher recognizes the
// stores.
void convolve_rows(const fused_row_args& args) {
  constexpr size_t width = lane_count<row_vector>, max_tiles = 64;
  row_tile_ptrs tiles[max_tiles];
  for (size_t x = 0, y = 0, count; y < args.rows;) {
    for (count = 0; count < max_tiles && y < args.rows; ++count)
      for (size_t vector = 0; vector < vectors_per_tile; ++vector) {
        if (y == args.rows) {                              // repeats the first vector to fill the last tile
          tiles[count].in[vector] = tiles[count].in[0], tiles[count].out[vector] = tiles[count].out[0];
          continue;
        }
        const size_t column = std::min(x, args.length - width);  // the last vector of a row overlaps the previous one
        tiles[count].in[vector] = args.input + y * args.input_row_stride + column;
        tiles[count].out[vector] =
            args.out + static_cast<ptrdiff_t>(y) * args.row_stride + static_cast<ptrdiff_t>(column);
        x += width;
        if (x >= args.length) x = 0, ++y;
      }
    for_each_tile<channels_per_tile>(args.channels, [&](auto channels, size_t first) {
      for (size_t i = 0; i < count; ++i) compute_row_tile<channels>(args, tiles[i], first);
    });
  }
}

template <size_t N> void copy_floats(const float* in, float* out) { std::memcpy(out, in, N * sizeof(float)); }

// Copies a row. Optimized for short rows, which take most of the time for small images. The last vector overlaps the
// previous one.
void copy_row(const float* in, size_t n, float* out) {
  if (n >= 16) {
    for (size_t i = 0; i + 16 < n; i += 16) copy_floats<16>(in + i, out + i);
    return copy_floats<16>(in + n - 16, out + n - 16);
  }
  const auto copy_both_ends = [&]<size_t N>(std::integral_constant<size_t, N>) {
    copy_floats<N>(in, out);
    copy_floats<N>(in + n - N, out + n - N);
  };
  if (n >= 8) copy_both_ends(std::integral_constant<size_t, 8>());
  else if (n >= 4) copy_both_ends(std::integral_constant<size_t, 4>());
  else for (size_t i = 0; i < n; ++i) out[i] = in[i];
}

// Loads the elements 0, Step, 2 * Step, ..., or with IsLast the elements Step - 1, 2 * Step - 1, ...
template <size_t Step, bool IsLast> position_vector load_strided(const float* in) {
  if constexpr (Step == 1) return position_vector::load(in);
  else {
    position_vector first, last;
    deinterleave(load_strided<Step / 2, IsLast>(in),
                 load_strided<Step / 2, IsLast>(in + Step * positions_per_block / 2), first, last);
    return IsLast ? last : first;
  }
}

// Copies every `Step`-th element. Reads nothing before the first and after the last of these elements.
template <size_t Step> void copy_strided(const float* in, size_t n, float* out) {
  if (n <= positions_per_block) {
    for (size_t i = 0; i < n; ++i) out[i] = in[i * Step];
    return;
  }
  for (size_t i = 0; i + positions_per_block < n; i += positions_per_block)
    load_strided<Step, false>(in + i * Step).store(out + i);
  const size_t last_block = n - positions_per_block;
  load_strided<Step, true>(in + last_block * Step - (Step - 1)).store(out + last_block);
}

#ifdef __AVX512F__
using phase_vector = lane_pair;
#else
using phase_vector = lanes;
#endif

// Sums the terms of a phase. With Count > 0, the phase has `Count` terms, whose weights stay in registers. With Count =
// 0, it has any number of terms.
template <size_t Count> struct phase_sum {
  const phase_pair_args::phase& phase;
  const float* all_weights;
  phase_vector weights[std::max<size_t>(1, Count)];
  int32_t offsets[std::max<size_t>(1, Count)];

  phase_sum(const phase_pair_args::phase& p, const float* source) : phase(p), all_weights(source) {
#pragma GCC unroll 9
    for (size_t t = 0; t < Count; ++t)
      weights[t] = phase_vector(source[p.terms[t].scalar_offset]), offsets[t] = p.terms[t].vector_offset;
  }
  phase_vector add_products(const float* in, phase_vector sum) const {
    if constexpr (Count == 0)
      for (const term* t = phase.terms; t < phase.terms + phase.term_count; ++t)
        sum = sum + phase_vector::load(in + t->vector_offset) * phase_vector(all_weights[t->scalar_offset]);
#pragma GCC unroll 9
    for (size_t t = 0; t < Count; ++t) sum = sum + phase_vector::load(in + offsets[t]) * weights[t];
    return sum;
  }
};

// Stores the first n elements of a and b.
#ifdef __AVX512F__
inline void store_first_elements(phase_vector a, phase_vector b, size_t n, float* out) {
  const uint32_t mask = (uint32_t{1} << n) - 1;
  _mm512_mask_storeu_ps(out, static_cast<__mmask16>(mask), a.v);
  if (n > 16) _mm512_mask_storeu_ps(out + 16, static_cast<__mmask16>(mask >> 16), b.v);
}
#else
inline void store_first_elements(phase_vector a, phase_vector b, size_t n, float* out) {
  float buffer[2 * lane_count<phase_vector>];
  a.store(buffer), b.store(buffer + lane_count<phase_vector>);
  copy_row(buffer, n, out);
}
#endif

template <size_t LengthA, size_t LengthB> void convolve_pairs_of_length(const phase_pair_args& args) {
  constexpr size_t half = lane_count<phase_vector>, width = 2 * half;
  const phase_sum<LengthA> a(args.phases[0], args.weights);
  const phase_sum<LengthB> b(args.phases[1], args.weights);
  const phase_vector initial(args.initial_value), final_bias(args.final_bias), zero(0.0f), max_value(args.max_value);
  const bool is_clamped = args.is_clamped;
  const size_t in_row_stride = args.input_row_stride, length = args.length, rows = args.rows;
  const ptrdiff_t out_row_stride = args.row_stride;
  const float *rows_a = args.phases[0].input, *rows_b = args.phases[1].input;
  float* out_row = args.out;
  phase_vector first, second;
  const auto compute_block = [&](const float* in_a, const float* in_b) {
    phase_vector even = a.add_products(in_a, initial) + final_bias, odd = b.add_products(in_b, initial) + final_bias;
    if (is_clamped) even = min(max(even, zero), max_value), odd = min(max(odd, zero), max_value);
    interleave(even, odd, first, second);
  };
  size_t y = 0;
  // Computes two rows at a time if both fit into a vector.
  for (; 2 * in_row_stride == half && length <= half && y + 2 <= rows; y += 2, rows_a += half, rows_b += half) {
    compute_block(rows_a, rows_b);
    store_first_elements(first, first, length, out_row);
    store_first_elements(second, second, length, out_row + out_row_stride);
    out_row += 2 * out_row_stride;
  }
  for (; y < rows; ++y, rows_a += in_row_stride, rows_b += in_row_stride, out_row += out_row_stride) {
    const float *in_a = rows_a, *in_b = rows_b;
    float* out = out_row;
    size_t remaining = length;
    for (; remaining >= width; remaining -= width, out += width, in_a += half, in_b += half) {
      compute_block(in_a, in_b);
      first.store(out), second.store(out + half);
    }
    if (remaining == 0) continue;
    compute_block(in_a, in_b);
    store_first_elements(first, second, remaining, out);
  }
}

// Calls a specialized loop for the numbers of terms that kernels with 2 to 5 rows and columns have.
void convolve_phase_pairs(const phase_pair_args& args) {
  const auto try_lengths = [&]<size_t A, size_t B>(std::index_sequence<A, B>) {
    const bool has_lengths = args.phases[0].term_count == A && args.phases[1].term_count == B;
    if (has_lengths) convolve_pairs_of_length<A, B>(args);
    return has_lengths;
  };
  const auto try_all_lengths = [&]<class... Counts>(Counts... counts) { return (try_lengths(counts) || ...); };
  using std::index_sequence;
  if (!try_all_lengths(index_sequence<1, 1>(), index_sequence<1, 2>(), index_sequence<2, 1>(), index_sequence<2, 4>(),
                       index_sequence<4, 2>(), index_sequence<4, 4>(), index_sequence<4, 6>(), index_sequence<6, 4>(),
                       index_sequence<6, 9>(), index_sequence<9, 6>()))
    convolve_pairs_of_length<0, 0>(args);
}

// Distributes contiguous elements to `Phases` vectors in turn.
template <size_t Phases> void deinterleave_block(const float* in, position_vector* phases) {
  if constexpr (Phases == 1) *phases = position_vector::load(in);
  else {
    constexpr size_t half = Phases / 2;
    position_vector first[half], last[half];
    deinterleave_block<half>(in, first);
    deinterleave_block<half>(in + half * positions_per_block, last);
    for (size_t p = 0; p < half; ++p) deinterleave(first[p], last[p], phases[p], phases[half + p]);
  }
}

template <size_t Phases> void deinterleave_row(const float* in, size_t n, float* out, size_t phase_stride) {
  if (n < positions_per_block) {
    for (size_t i = 0; i < n; ++i, in += Phases)
#pragma GCC unroll 4   // without unrolling, the time of this short loop would depend on its alignment
      for (size_t phase = 0; phase < Phases; ++phase) out[phase * phase_stride + i] = in[phase];
    return;
  }
  for (size_t first_unfinished = 0; first_unfinished < n; first_unfinished += positions_per_block) {
    const size_t i = std::min(first_unfinished, n - positions_per_block);
    position_vector phases[Phases];
    deinterleave_block<Phases>(in + i * Phases, phases);
    for (size_t p = 0; p < Phases; ++p) phases[p].store(out + p * phase_stride + i);
  }
}

void copy_rows(const row_copy_args& args) {
  const float* in = args.in;
  float* out = args.out;
  for (size_t r = 0; r < args.rows; ++r, in += args.row_stride, out += args.out_row_stride) {
    if (args.phase_stride && args.column_stride == 2) deinterleave_row<2>(in, args.length, out, args.phase_stride);
    else if (args.phase_stride) deinterleave_row<4>(in, args.length, out, args.phase_stride);
    else if (args.column_stride == 1) copy_row(in, args.length, out);
    else if (args.column_stride == 2) copy_strided<2>(in, args.length, out);
    else if (args.column_stride == 4) copy_strided<4>(in, args.length, out);
    else for (size_t i = 0; i < args.length; ++i) out[i] = in[static_cast<ptrdiff_t>(i) * args.column_stride];
  }
}

// Transposes blocks of eight taps and eight channels. One or two remaining taps are copied element by element.
void pack_transposed_weights(const transposed_weight_args& args) {
  if (args.channels < panel_width) std::fill_n(args.out, args.inputs * args.taps * panel_width, 0.0f);
  const float* in = args.in;
  float* first_tap = args.out + (args.taps - 1) * panel_width;  // tap 0, which is stored last
  for (size_t i = 0; i < args.inputs; ++i, in += args.input_stride, first_tap += args.taps * panel_width) {
    // Prefetches a later input channel, since the hardware prefetcher doesn't recognize the stride.
    for (size_t k = 0; k < args.channels * args.taps; k += 16) __builtin_prefetch(in + 2 * args.input_stride + k);
    const auto destination = [&](size_t tap, size_t channel) { return first_tap - tap * panel_width + channel; };
    if (args.taps == 1) {
      std::copy_n(in, args.channels, first_tap);
      continue;
    }
    size_t finished_taps = 0;
    for (size_t tap; finished_taps + 3 <= args.taps && args.taps >= 8 && args.channels % 8 == 0;
         finished_taps = tap + 8) {
      tap = std::min(finished_taps, args.taps - 8);
      for (size_t channel = 0; channel < args.channels; channel += 8) {
        lanes rows[8];
#pragma GCC unroll 8
        for (size_t r = 0; r < 8; ++r) rows[r] = lanes::load(in + (channel + r) * args.taps + tap);
        transpose(rows);
#pragma GCC unroll 8
        for (size_t t = 0; t < 8; ++t) rows[t].store(destination(tap + t, channel));
      }
    }
    for (; finished_taps < args.taps; ++finished_taps)
      for (size_t channel = 0; channel < args.channels; ++channel)
        *destination(finished_taps, channel) = in[channel * args.taps + finished_taps];
  }
}

}  // namespace

constinit const convolution_kernels convolution_table = {add_outer_products, apply_epilogue, sum_row,   convolve_rows,
                                                         convolve_phase_pairs, copy_rows,   pack_transposed_weights};

}  // namespace velt::VELT_ISA
