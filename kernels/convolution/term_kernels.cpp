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

template <class Vector, size_t Columns> struct mac_operands {
  const float* vectors;
  const float* scalars[Columns];
  const mac_offsets* mac;

  Vector load_row_vector() const {
    // Prefetches the vector of a later multiply-accumulate, since weight panels are in L2. If the panel isn't aligned,
    // the vector extends into one more cache line.
    const float* const next_vector = vectors + mac[mac_prefetch_distance].vector_offset;
    prefetch_vector<Vector>(next_vector);
    __builtin_prefetch(next_vector + lane_count<Vector> - 1);
    return Vector::load(vectors + mac->vector_offset);
  }
  float load_column_value(size_t column) const { return scalars[column][mac->scalar_offset]; }
  void advance() { ++mac; }
};

// Computes `Columns` columns of outer products, for the lanes of a `Vector` from `lane` on. A column has the sums of a
// position, one for each output channel in the lanes. Starts with initial_sums, and stores the totals in result_sums.
// No branch precedes the loop, so that the compiler loads the initial values directly into the registers of the sums.
template <class Vector, size_t Columns>
[[gnu::noinline]] void accumulate_tile(const outer_product_args& args, size_t lane, size_t first_column,
                                       const float* const* initial_sums, float* const* result_sums) {
  mac_operands<Vector, Columns> operands;
  operands.vectors = args.vectors + lane;
  operands.mac = args.mac_list;
  Vector sums[Columns];
#pragma GCC unroll 16
  for (size_t column = 0; column < Columns; ++column) {
    operands.scalars[column] = args.scalars[first_column + column];
    sums[column] = Vector::load(initial_sums[column] + lane);
  }
  multiply_accumulate(sums, args.mac_count, operands);
#pragma GCC unroll 16
  for (size_t column = 0; column < Columns; ++column) sums[column].store(result_sums[column] + lane);
}

// Computes all columns of outer products, in tiles of as many columns as have their sums in registers. A column usually
// has the sums of an output position, one for each output channel in the lanes. Its sums start with 0, or with their
// previous values if args.accumulate is set. They are at args.column_sums[column] if that isn't null, and otherwise at
// column * args.column_stride.
template <class Vector> void accumulate_tiles(const outer_product_args& args) {
  alignas(64) static constexpr float zeros[panel_width] = {};
  const float* zero_sums[tile_columns];
  std::fill_n(zero_sums, tile_columns, zeros);
  for_each_tile(args.column_count, [&](auto tile_width, size_t first_column) {
    float* result_sums[tile_columns];
    for (size_t column = 0; column < tile_width; ++column)
      result_sums[column] = args.column_sums ? args.column_sums[first_column + column]
                                             : args.sums + (first_column + column) * args.column_stride;
    for (size_t lane = 0; lane < args.active_lanes; lane += lane_count<Vector>)
      accumulate_tile<Vector, tile_width>(args, lane, first_column, args.accumulate ? result_sums : zero_sums,
                                          result_sums);
  });
}

// Uses half as many SIMD lanes if at most half of a panel's channels are used.
void add_outer_product_chunk(const outer_product_args& args) {
  if (args.active_lanes <= panel_width / 2) accumulate_tiles<half_rows>(args);
  else accumulate_tiles<tile_rows>(args);
}

// Splits long lists of multiply-accumulates. Their weights exceed L2, so each part of the weights is used for all
// columns before the next part is loaded.
void add_outer_products(const outer_product_args& args) {
  constexpr size_t max_chunk_macs = 2048;
  if (args.mac_count <= max_chunk_macs) return add_outer_product_chunk(args);
  const size_t chunk_count = (args.mac_count + max_chunk_macs - 1) / max_chunk_macs;
  outer_product_args chunk = args;
  size_t first_mac = 0;
  for (size_t i = 0; i < chunk_count; ++i) {
    chunk.mac_list = args.mac_list + first_mac;
    chunk.mac_count = (args.mac_count - first_mac) / (chunk_count - i);
    add_outer_product_chunk(chunk);
    first_mac += chunk.mac_count;
    chunk.accumulate = true;
  }
}

void apply_epilogue(const epilogue_args& args) {
  const tile_rows zero(0.0f), max_value(args.max_value);
  for (size_t lane = 0; lane < panel_width; lane += lane_count<tile_rows>) {
    const tile_rows bias = tile_rows::load(args.bias + lane);
    float* sums = args.sums + lane;
    for (size_t i = 0; i < args.column_count; ++i, sums += panel_width) {
      const tile_rows sum = tile_rows::load(sums) + bias;
      const tile_rows result = args.is_clamped ? min(max(sum, zero), max_value) : sum;
      result.store(sums);
    }
  }
}

// The number of position_vectors whose sums fit into the registers, together with a weight.
#ifdef __AVX512F__
constexpr size_t max_blocks = 8;
#elif defined(__AVX__)
constexpr size_t max_blocks = 4;
#else
constexpr size_t max_blocks = 2;
#endif

using position_vector = twice<lanes>;
static_assert(lane_count<position_vector> == positions_per_block);

// Computes the sums of `Blocks` blocks of positions_per_block positions.
template <size_t Blocks> void compute_position_blocks(const row_sum_args& args, size_t first_position) {
  position_vector sums[Blocks];
  for (size_t i = 0; i < Blocks; ++i) sums[i] = position_vector(args.initial_sum);
  if (args.mac_count == 0) __builtin_unreachable();
  for (size_t mac = 0; mac < args.mac_count; ++mac) {
    const float* const in = args.input + first_position + args.mac_list[mac].vector_offset;
    const position_vector weight(args.weights[args.mac_list[mac].scalar_offset]);
    for (size_t i = 0; i < Blocks; ++i)
      sums[i] = sums[i] + value_barrier(position_vector::load(in + i * positions_per_block) * weight);
  }
  for (size_t i = 0; i < Blocks; ++i) sums[i].store(args.sums + first_position + i * positions_per_block);
}

void compute_row_sums(const row_sum_args& args) {
  const size_t block_count = (args.result_count + positions_per_block - 1) / positions_per_block;
  for_each_tile<max_blocks>(block_count, [&](auto blocks_at_once, size_t first_block) {
    compute_position_blocks<blocks_at_once>(args, first_block * positions_per_block);
  });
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

// The sums of a register tile: sums[channel][vector] has the results of a channel at the positions of a vector.
template <size_t Channels> struct row_tile_sums {
  row_vector sums[Channels][vectors_per_tile];

  // Multiplies the inputs of all positions by a weight of each channel, and adds the products to the sums. `mac` has
  // the offsets of these inputs and weights. With `StartsSums`, the products replace the sums.
  template <bool StartsSums>
  [[gnu::always_inline]] void add_products(const row_tile_ptrs& tile, const float* weights, const mac_offsets& mac) {
    row_vector inputs[vectors_per_tile];
    for (size_t vector = 0; vector < vectors_per_tile; ++vector)
      inputs[vector] = row_vector::load(tile.in[vector] + mac.vector_offset);
#pragma GCC unroll 8
    for (size_t channel = 0; channel < Channels; ++channel) {
      const row_vector weight(weights[mac.scalar_offset + static_cast<ptrdiff_t>(channel)]);
      for (size_t vector = 0; vector < vectors_per_tile; ++vector) {
        const row_vector product = inputs[vector] * weight;
        sums[channel][vector] = StartsSums ? product : sums[channel][vector] + product;
      }
    }
  }

  // Adds the biases, and stores the results of activate(sum).
  template <class F>
  [[gnu::always_inline]] void store(const fused_row_args& args, const row_tile_ptrs& tile, size_t first_channel,
                                    F&& activate) const {
    ptrdiff_t offset = static_cast<ptrdiff_t>(first_channel) * args.channel_stride;
#pragma GCC unroll 8
    for (size_t channel = 0; channel < Channels; ++channel, offset += args.channel_stride) {
      const row_vector bias(args.bias[first_channel + channel] + 0.0f);
      for (size_t vector = 0; vector < vectors_per_tile; ++vector)
        activate(sums[channel][vector] + bias).store(tile.out[vector] + offset);
    }
  }
};

// Computes the results of `Channels` output channels, from `first_channel` on, at the positions of a tile, including
// bias and activation. A tile has up to 3 vectors of adjacent positions, whose sums stay in registers. `tile` has the
// addresses of their input and output.
template <size_t Channels>
inline void compute_row_tile(const fused_row_args& args, const row_tile_ptrs& tile, size_t first_channel) {
  row_tile_sums<Channels> sums;
  const float* const weights = args.weights + first_channel;
  // Sums start with their first product instead of 0. This only makes a difference if the product is -0, and adding a
  // bias of 0 corrects that.
  sums.template add_products<true>(tile, weights, args.mac_list[0]);
#pragma GCC unroll 2
  for (size_t i = 1; i < args.mac_count; ++i) sums.template add_products<false>(tile, weights, args.mac_list[i]);

  const row_vector zero(0.0f), max_value(args.max_value);
  const bool has_maximum = args.max_value != std::numeric_limits<float>::infinity();
  if (!args.is_clamped) sums.store(args, tile, first_channel, [](row_vector x) { return x; });
  else if (!has_maximum) sums.store(args, tile, first_channel, [&](row_vector x) { return max(x, zero); });
  else sums.store(args, tile, first_channel, [&](row_vector x) { return min(max(x, zero), max_value); });
}

struct row_position { size_t row = 0, column = 0; };

// Returns the next tile: pointers to the input and output of vectors_per_tile vectors of positions. The first one
// starts at `position`, and the others follow it in the same row or the next rows. Moves `position` to the end of the
// tile.
inline row_tile_ptrs take_next_tile(const fused_row_args& args, row_position& position) {
  constexpr size_t vector_width = lane_count<row_vector>;
  row_tile_ptrs tile;
  for (size_t vector = 0; vector < vectors_per_tile; ++vector) {
    if (position.row == args.row_count) {              // repeats the first vector to fill the last tile
      tile.in[vector] = tile.in[0];
      tile.out[vector] = tile.out[0];
      continue;
    }
    // The last vector of a row overlaps the previous one. No row is shorter than a vector: see fused_row_args.
    const size_t column = std::min(position.column, args.row_length - vector_width);
    tile.in[vector] = args.input + position.row * args.input_row_stride + column;
    tile.out[vector] =
        args.out + static_cast<ptrdiff_t>(position.row) * args.row_stride + static_cast<ptrdiff_t>(column);
    position.column += vector_width;
    if (position.column >= args.row_length) position = {.row = position.row + 1, .column = 0};
  }
  return tile;
}

// Computes output rows in register tiles. Computes a few channels for many tiles before the next channels, so that the
// hardware prefetcher recognizes the stores.
void convolve_rows(const fused_row_args& args) {
  constexpr size_t max_tiles = 64;
  row_tile_ptrs tiles[max_tiles];
  row_position position;
  while (position.row < args.row_count) {
    size_t tile_count = 0;
    while (tile_count < max_tiles && position.row < args.row_count) {
      tiles[tile_count] = take_next_tile(args, position);
      ++tile_count;
    }
    for_each_tile<channels_per_tile>(args.channel_count, [&](auto channels, size_t first_channel) {
      for (size_t i = 0; i < tile_count; ++i) compute_row_tile<channels>(args, tiles[i], first_channel);
    });
  }
}

template <size_t N> void copy_floats(const float* in, float* out) { std::memcpy(out, in, N * sizeof(float)); }

// Copies the first N and the last N of n elements, which may overlap.
template <size_t N> void copy_both_ends(const float* in, size_t n, float* out) {
  copy_floats<N>(in, out);
  copy_floats<N>(in + n - N, out + n - N);
}

// Copies a row. Optimized for short rows, which take most of the time for small images. The last vector overlaps the
// previous one.
void copy_row(const float* in, size_t n, float* out) {
  if (n >= 16) {
    for (size_t i = 0; i + 16 < n; i += 16) copy_floats<16>(in + i, out + i);
    return copy_floats<16>(in + n - 16, out + n - 16);
  }
  if (n >= 8) copy_both_ends<8>(in, n, out);
  else if (n >= 4) copy_both_ends<4>(in, n, out);
  else for (size_t i = 0; i < n; ++i) out[i] = in[i];
}

// Loads the elements 0, Step, 2 * Step, ..., or with TakesLast the elements Step - 1, 2 * Step - 1, ...
template <size_t Step, bool TakesLast> position_vector load_strided(const float* in) {
  if constexpr (Step == 1) {
    return position_vector::load(in);
  } else {
    const position_vector first_half = load_strided<Step / 2, TakesLast>(in);
    const position_vector second_half = load_strided<Step / 2, TakesLast>(in + Step / 2 * positions_per_block);
    position_vector even_elements, odd_elements;
    deinterleave(first_half, second_half, even_elements, odd_elements);
    return TakesLast ? odd_elements : even_elements;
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

// Sums the products for the even results of a row, or for the odd ones. With MacCount > 0, each result has MacCount
// products, and their weights stay in registers. With MacCount = 0, it has any number of products.
template <size_t MacCount> struct phase_sum {
  const phase_pair_args::phase& phase;
  const float* all_weights;
  phase_vector weights[std::max<size_t>(1, MacCount)];
  int32_t offsets[std::max<size_t>(1, MacCount)];

  phase_sum(const phase_pair_args::phase& phase_args, const float* phase_weights)
      : phase(phase_args), all_weights(phase_weights) {
#pragma GCC unroll 9
    for (size_t mac = 0; mac < MacCount; ++mac) {
      weights[mac] = phase_vector(phase_weights[phase_args.mac_list[mac].scalar_offset]);
      offsets[mac] = phase_args.mac_list[mac].vector_offset;
    }
  }
  phase_vector add_products(const float* in, phase_vector sum) const {
    if constexpr (MacCount == 0)
      for (const mac_offsets* mac = phase.mac_list; mac < phase.mac_list + phase.mac_count; ++mac)
        sum = sum + phase_vector::load(in + mac->vector_offset) * phase_vector(all_weights[mac->scalar_offset]);
#pragma GCC unroll 9
    for (size_t mac = 0; mac < MacCount; ++mac) sum = sum + phase_vector::load(in + offsets[mac]) * weights[mac];
    return sum;
  }
};

// Concatenates both halves, and stores the first n elements.
#ifdef __AVX512F__
inline void store_first_n(phase_vector low_half, phase_vector high_half, size_t n, float* out) {
  const uint32_t mask = (uint32_t{1} << n) - 1;
  _mm512_mask_storeu_ps(out, static_cast<__mmask16>(mask), low_half.v);
  if (n > 16) _mm512_mask_storeu_ps(out + 16, static_cast<__mmask16>(mask >> 16), high_half.v);
}
#else
inline void store_first_n(phase_vector low_half, phase_vector high_half, size_t n, float* out) {
  float buffer[2 * lane_count<phase_vector>];
  low_half.store(buffer);
  high_half.store(buffer + lane_count<phase_vector>);
  copy_row(buffer, n, out);
}
#endif

// Computes adjacent results: even ones from phase 0, and odd ones from phase 1. A block has as many results as two
// vectors.
template <size_t EvenMacs, size_t OddMacs> struct phase_pair_sum {
  struct block { phase_vector low_half, high_half; };

  const phase_sum<EvenMacs> even_phase;
  const phase_sum<OddMacs> odd_phase;
  const phase_vector initial_sum, final_bias, max_value;
  const bool is_clamped;

  explicit phase_pair_sum(const phase_pair_args& args)
      : even_phase(args.phases[0], args.weights), odd_phase(args.phases[1], args.weights),
        initial_sum(args.initial_sum), final_bias(args.final_bias), max_value(args.max_value),
        is_clamped(args.is_clamped) {}

  [[gnu::always_inline]] block compute_block(const float* even_input, const float* odd_input) const {
    phase_vector even = even_phase.add_products(even_input, initial_sum) + final_bias;
    phase_vector odd = odd_phase.add_products(odd_input, initial_sum) + final_bias;
    if (is_clamped) {
      const phase_vector zero(0.0f);
      even = min(max(even, zero), max_value);
      odd = min(max(odd, zero), max_value);
    }
    block results;
    interleave(even, odd, results.low_half, results.high_half);
    return results;
  }

  // Computes a row of `result_count` results. Even and odd results use different taps. The window of the first even
  // result starts at `even_input`, and that of the first odd result at `odd_input`. compute_block returns two vectors
  // with the next results, in which even and odd ones alternate.
  [[gnu::always_inline]] void compute_row(const float* even_input, const float* odd_input, size_t result_count,
                                          float* out) const {
    constexpr size_t vector_width = lane_count<phase_vector>, block_width = 2 * vector_width;
    while (result_count >= block_width) {
      const auto [low_half, high_half] = compute_block(even_input, odd_input);
      low_half.store(out);
      high_half.store(out + vector_width);
      even_input += vector_width;
      odd_input += vector_width;
      out += block_width;
      result_count -= block_width;
    }
    if (result_count == 0) return;
    const auto [low_half, high_half] = compute_block(even_input, odd_input);
    store_first_n(low_half, high_half, result_count, out);
  }
};

// Computes rows with `EvenMacs` products for each even result, and `OddMacs` for each odd one. With 0, the numbers of
// products are those in `args`.
template <size_t EvenMacs, size_t OddMacs> void convolve_phases(const phase_pair_args& args) {
  constexpr size_t vector_width = lane_count<phase_vector>;
  const phase_pair_sum<EvenMacs, OddMacs> sum(args);
  const size_t in_row_stride = args.input_row_stride, row_length = args.row_length, row_count = args.row_count;
  const ptrdiff_t out_row_stride = args.row_stride;
  const float* even_row = args.phases[0].input;
  const float* odd_row = args.phases[1].input;
  float* out_row = args.out;
  size_t y = 0;
  // If a vector has exactly two input rows, a block has the results of two output rows, one in each half.
  const bool do_two_rows_fit_vector = 2 * in_row_stride == vector_width && row_length <= vector_width;
  if (do_two_rows_fit_vector)
    for (; y + 2 <= row_count; y += 2) {
      const auto [first_row, second_row] = sum.compute_block(even_row, odd_row);
      // A row fits into a vector, so nothing is stored from the second vector that store_first_n gets.
      store_first_n(first_row, first_row, row_length, out_row);
      store_first_n(second_row, second_row, row_length, out_row + out_row_stride);
      even_row += vector_width;
      odd_row += vector_width;
      out_row += 2 * out_row_stride;
    }
  for (; y < row_count; ++y) {
    sum.compute_row(even_row, odd_row, row_length, out_row);
    even_row += in_row_stride;
    odd_row += in_row_stride;
    out_row += out_row_stride;
  }
}

// Computes rows whose even and odd results use different taps. Calls a loop that is specialized for these two numbers
// of taps, or the general loop.
//
// The specialized loops are those for square kernels of 2 to 5 rows if the input is dilated by 2. A result then uses
// every second row and column of the kernel. With 3 x 3 taps, for example, these are one or two rows, and one or two
// columns. So output rows that use two kernel rows have 2 * 2 MACs for the even results and 2 * 1 for the odd ones, or
// the other way round, and the other output rows have half as many.
void convolve_phase_pairs(const phase_pair_args& args) {
  struct specialized_loop {
    size_t even_macs, odd_macs;
    void (*convolve)(const phase_pair_args&);
  };
  static constexpr specialized_loop loops[] = {
      {1, 1, convolve_phases<1, 1>}, {1, 2, convolve_phases<1, 2>}, {2, 1, convolve_phases<2, 1>},
      {2, 4, convolve_phases<2, 4>}, {4, 2, convolve_phases<4, 2>}, {4, 4, convolve_phases<4, 4>},
      {4, 6, convolve_phases<4, 6>}, {6, 4, convolve_phases<6, 4>}, {6, 9, convolve_phases<6, 9>},
      {9, 6, convolve_phases<9, 6>}};
  for (const specialized_loop& loop : loops)
    if (args.phases[0].mac_count == loop.even_macs && args.phases[1].mac_count == loop.odd_macs)
      return loop.convolve(args);
  convolve_phases<0, 0>(args);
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

// Distributes the elements of a row to `Phases` rows in turn. Each of them has n elements. For example, with two
// phases, 0 1 2 3 4 5 becomes 0 2 4 and 1 3 5.
template <size_t Phases> void deinterleave_row(const float* in, size_t n, float* out, size_t phase_stride) {
  if (n < positions_per_block) {
    for (size_t i = 0; i < n; ++i, in += Phases)
#pragma GCC unroll 4   // without unrolling, the time of this short loop would depend on its alignment
      for (size_t phase = 0; phase < Phases; ++phase) out[phase * phase_stride + i] = in[phase];
    return;
  }
  for (size_t next_position = 0; next_position < n; next_position += positions_per_block) {
    const size_t i = std::min(next_position, n - positions_per_block);  // the last block overlaps the previous one
    position_vector phases[Phases];
    deinterleave_block<Phases>(in + i * Phases, phases);
    for (size_t phase = 0; phase < Phases; ++phase) phases[phase].store(out + phase * phase_stride + i);
  }
}

// Copies rows with the loop for their stride, which is a constant there. With a phase_stride, also copies the elements
// between the strided ones, to rows that are phase_stride floats apart. The column stride is 2 or 4 then.
void copy_rows(const row_copy_args& args) {
  const float* in = args.in;
  float* out = args.out;
  for (size_t row = 0; row < args.row_count; ++row, in += args.row_stride, out += args.out_row_stride) {
    if (args.phase_stride && args.column_stride == 2) deinterleave_row<2>(in, args.row_length, out, args.phase_stride);
    else if (args.phase_stride) deinterleave_row<4>(in, args.row_length, out, args.phase_stride);
    else if (args.column_stride == 1) copy_row(in, args.row_length, out);
    else if (args.column_stride == 2) copy_strided<2>(in, args.row_length, out);
    else if (args.column_stride == 4) copy_strided<4>(in, args.row_length, out);
    else for (size_t i = 0; i < args.row_length; ++i) out[i] = in[static_cast<ptrdiff_t>(i) * args.column_stride];
  }
}

// Packs eight taps of all channels: see pack_transposed_weights. `in` and `out` are the data of the first of these
// taps. In `out`, the next taps are before it.
void pack_eight_taps(const transposed_weight_args& args, const float* in, float* out) {
  for (size_t channel = 0; channel < args.channel_count; channel += 8) {
    lanes rows[8];
#pragma GCC unroll 8
    for (size_t i = 0; i < 8; ++i) rows[i] = lanes::load(in + (channel + i) * args.tap_count);
    transpose(rows);
#pragma GCC unroll 8
    for (size_t tap = 0; tap < 8; ++tap) rows[tap].store(out - tap * panel_width + channel);
  }
}

// Packs transposed weights into a panel. Their layout has the taps of a kernel in reverse order, and panels don't. So
// the first tap in `args.in`, which is called tap 0 here, becomes the last one in the panel.
//
// Transposes blocks of eight taps and eight channels. One or two remaining taps are copied element by element, and so
// are all taps if there are fewer than eight, or if the number of channels isn't a multiple of 8.
void pack_transposed_weights(const transposed_weight_args& args) {
  const size_t channels = args.channel_count, taps = args.tap_count;
  if (channels < panel_width) std::fill_n(args.out, args.input_count * taps * panel_width, 0.0f);
  const bool can_transpose = taps >= 8 && channels % 8 == 0;
  for (size_t i = 0; i < args.input_count; ++i) {
    const float* const in = args.in + i * args.input_stride;
    // The destination of tap 0: the last tap of this input channel in the panel.
    float* const first_tap = args.out + ((i + 1) * taps - 1) * panel_width;
    // Prefetches a later input channel, since the hardware prefetcher doesn't recognize the stride.
    for (size_t k = 0; k < channels * taps; k += 16) __builtin_prefetch(in + 2 * args.input_stride + k);
    if (taps == 1) {
      std::copy_n(in, channels, first_tap);
      continue;
    }
    size_t finished_taps = 0;
    // Three or more remaining taps are transposed as a block of eight.
    while (can_transpose && finished_taps + 3 <= taps) {
      const size_t tap = std::min(finished_taps, taps - 8);  // the last block overlaps the previous one
      pack_eight_taps(args, in + tap, first_tap - tap * panel_width);
      finished_taps = tap + 8;
    }
    for (size_t tap = finished_taps; tap < taps; ++tap)
      for (size_t channel = 0; channel < channels; ++channel)
        *(first_tap - tap * panel_width + channel) = in[channel * taps + tap];
  }
}

}  // namespace

constinit const convolution_kernels convolution_table = {.add_outer_products = add_outer_products,
                                                         .apply_epilogue = apply_epilogue,
                                                         .compute_row_sums = compute_row_sums,
                                                         .convolve_rows = convolve_rows,
                                                         .convolve_phase_pairs = convolve_phase_pairs,
                                                         .copy_rows = copy_rows,
                                                         .pack_transposed_weights = pack_transposed_weights};

}  // namespace velt::VELT_ISA
