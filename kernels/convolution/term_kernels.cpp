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

// Computes `Columns` columns of outer products. Starts with initial_sums, and stores the totals in result_sums. No
// branch precedes the loop, so that the compiler loads the initial values directly into the registers of the sums.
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
  const size_t chunks = (args.mac_count + max_chunk_macs - 1) / max_chunk_macs;
  outer_product_args chunk = args;
  for (size_t i = 0, first_mac = 0; i < chunks; ++i, first_mac += chunk.mac_count, chunk.accumulate = true) {
    chunk.mac_list = args.mac_list + first_mac;
    chunk.mac_count = (args.mac_count - first_mac) / (chunks - i);
    add_outer_product_chunk(chunk);
  }
}

void apply_epilogue(const epilogue_args& args) {
  const tile_rows zero(0.0f), max_value(args.max_value);
  for (size_t lane = 0; lane < panel_width; lane += lane_count<tile_rows>) {
    const tile_rows bias = tile_rows::load(args.bias + lane);
    float* sums = args.sums + lane;
    for (size_t i = 0; i < args.column_count; ++i, sums += panel_width) {
      const tile_rows sum = tile_rows::load(sums) + bias;
      (args.is_clamped ? min(max(sum, zero), max_value) : sum).store(sums);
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

template <size_t Blocks> void compute_position_blocks(const row_sum_args& args, size_t first_position) {
  using sum_vector = position_vector;
  sum_vector sums[Blocks];
  for (size_t i = 0; i < Blocks; ++i) sums[i] = sum_vector(args.initial_sum);
  if (args.mac_count == 0) __builtin_unreachable();
  for (size_t mac = 0; mac < args.mac_count; ++mac) {
    const float* const in = args.input + first_position + args.mac_list[mac].vector_offset;
    const sum_vector weight(args.weights[args.mac_list[mac].scalar_offset]);
    for (size_t i = 0; i < Blocks; ++i)
      sums[i] = sums[i] + value_barrier(sum_vector::load(in + i * positions_per_block) * weight);
  }
  for (size_t i = 0; i < Blocks; ++i) sums[i].store(args.sums + first_position + i * positions_per_block);
}

template <size_t... N>
void compute_last_blocks(const row_sum_args& args, size_t first_position, size_t block_count,
                         std::index_sequence<N...>) {
  ((block_count == N + 1 && (compute_position_blocks<N + 1>(args, first_position), true)) || ...);
}

void compute_row_sums(const row_sum_args& args) {
  size_t first_position = 0;
  for (; args.result_count - first_position >= max_blocks * positions_per_block;
       first_position += max_blocks * positions_per_block)
    compute_position_blocks<max_blocks>(args, first_position);
  compute_last_blocks(args, first_position,
                      (args.result_count - first_position + positions_per_block - 1) / positions_per_block,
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
inline void compute_row_tile(const fused_row_args& args, const row_tile_ptrs& tile, size_t first_channel) {
  row_vector sums[Channels][vectors_per_tile];
  const float* const weights = args.weights + first_channel;
  const auto for_each_product = [&](const mac_offsets& mac, auto&& add_product) {
    row_vector inputs[vectors_per_tile];
    for (size_t vector = 0; vector < vectors_per_tile; ++vector)
      inputs[vector] = row_vector::load(tile.in[vector] + mac.vector_offset);
#pragma GCC unroll 8
    for (size_t channel = 0; channel < Channels; ++channel) {
      const row_vector weight(weights[mac.scalar_offset + static_cast<ptrdiff_t>(channel)]);
      for (size_t vector = 0; vector < vectors_per_tile; ++vector)
        add_product(sums[channel][vector], inputs[vector] * weight);
    }
  };
  // Sums start with their first product instead of 0. This only makes a difference if the product is -0, and adding a
  // bias of 0 corrects that.
  for_each_product(args.mac_list[0], [](row_vector& sum, row_vector product) { sum = product; });
#pragma GCC unroll 2
  for (size_t i = 1; i < args.mac_count; ++i)
    for_each_product(args.mac_list[i], [](row_vector& sum, row_vector product) { sum = sum + product; });
  const auto store_activated = [&](auto activate) {
    ptrdiff_t offset = static_cast<ptrdiff_t>(first_channel) * args.channel_stride;
#pragma GCC unroll 8
    for (size_t channel = 0; channel < Channels; ++channel, offset += args.channel_stride) {
      const row_vector bias(args.bias[first_channel + channel] + 0.0f);
      for (size_t vector = 0; vector < vectors_per_tile; ++vector)
        activate(sums[channel][vector] + bias).store(tile.out[vector] + offset);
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
  constexpr size_t vector_width = lane_count<row_vector>, max_tiles = 64;
  row_tile_ptrs tiles[max_tiles];
  for (size_t x = 0, y = 0, tile_count; y < args.row_count;) {
    for (tile_count = 0; tile_count < max_tiles && y < args.row_count; ++tile_count)
      for (size_t vector = 0; vector < vectors_per_tile; ++vector) {
        if (y == args.row_count) {                         // repeats the first vector to fill the last tile
          tiles[tile_count].in[vector] = tiles[tile_count].in[0],
          tiles[tile_count].out[vector] = tiles[tile_count].out[0];
          continue;
        }
        // The last vector of a row overlaps the previous one.
        const size_t column = std::min(x, args.row_length - vector_width);
        tiles[tile_count].in[vector] = args.input + y * args.input_row_stride + column;
        tiles[tile_count].out[vector] =
            args.out + static_cast<ptrdiff_t>(y) * args.row_stride + static_cast<ptrdiff_t>(column);
        x += vector_width;
        if (x >= args.row_length) x = 0, ++y;
      }
    for_each_tile<channels_per_tile>(args.channel_count, [&](auto channels, size_t first_channel) {
      for (size_t i = 0; i < tile_count; ++i) compute_row_tile<channels>(args, tiles[i], first_channel);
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

// Loads the elements 0, Step, 2 * Step, ..., or with TakesLast the elements Step - 1, 2 * Step - 1, ...
template <size_t Step, bool TakesLast> position_vector load_strided(const float* in) {
  if constexpr (Step == 1) return position_vector::load(in);
  else {
    position_vector first_elements, last_elements;
    deinterleave(load_strided<Step / 2, TakesLast>(in),
                 load_strided<Step / 2, TakesLast>(in + Step * positions_per_block / 2), first_elements, last_elements);
    return TakesLast ? last_elements : first_elements;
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
    for (size_t mac = 0; mac < MacCount; ++mac)
      weights[mac] = phase_vector(phase_weights[phase_args.mac_list[mac].scalar_offset]),
      offsets[mac] = phase_args.mac_list[mac].vector_offset;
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
  low_half.store(buffer), high_half.store(buffer + lane_count<phase_vector>);
  copy_row(buffer, n, out);
}
#endif

template <size_t EvenMacs, size_t OddMacs> void convolve_phases_with_mac_counts(const phase_pair_args& args) {
  constexpr size_t vector_width = lane_count<phase_vector>, block_width = 2 * vector_width;
  const phase_sum<EvenMacs> even_phase(args.phases[0], args.weights);
  const phase_sum<OddMacs> odd_phase(args.phases[1], args.weights);
  const phase_vector initial_sum(args.initial_sum), final_bias(args.final_bias), zero(0.0f), max_value(args.max_value);
  const bool is_clamped = args.is_clamped;
  const size_t in_row_stride = args.input_row_stride, length = args.row_length, rows = args.row_count;
  const ptrdiff_t out_row_stride = args.row_stride;
  const float *even_phase_rows = args.phases[0].input, *odd_phase_rows = args.phases[1].input;
  float* out_row = args.out;
  phase_vector low_results, high_results;
  const auto compute_block = [&](const float* even_input, const float* odd_input) {
    phase_vector even = even_phase.add_products(even_input, initial_sum) + final_bias,
                 odd = odd_phase.add_products(odd_input, initial_sum) + final_bias;
    if (is_clamped) even = min(max(even, zero), max_value), odd = min(max(odd, zero), max_value);
    interleave(even, odd, low_results, high_results);
  };
  size_t y = 0;
  // Computes two rows at a time if both fit into a vector.
  for (; 2 * in_row_stride == vector_width && length <= vector_width && y + 2 <= rows;
       y += 2, even_phase_rows += vector_width, odd_phase_rows += vector_width) {
    compute_block(even_phase_rows, odd_phase_rows);
    store_first_n(low_results, low_results, length, out_row);
    store_first_n(high_results, high_results, length, out_row + out_row_stride);
    out_row += 2 * out_row_stride;
  }
  for (; y < rows; ++y, even_phase_rows += in_row_stride, odd_phase_rows += in_row_stride, out_row += out_row_stride) {
    const float *even_input = even_phase_rows, *odd_input = odd_phase_rows;
    float* out = out_row;
    size_t remaining = length;
    for (; remaining >= block_width;
         remaining -= block_width, out += block_width, even_input += vector_width, odd_input += vector_width) {
      compute_block(even_input, odd_input);
      low_results.store(out), high_results.store(out + vector_width);
    }
    if (remaining == 0) continue;
    compute_block(even_input, odd_input);
    store_first_n(low_results, high_results, remaining, out);
  }
}

// Computes rows whose even and odd results use different taps. Calls a loop that is specialized for these two numbers
// of taps, or the general loop. The specialized loops are those for kernels with 2 to 5 rows and columns.
void convolve_phase_pairs(const phase_pair_args& args) {
  const auto try_mac_counts = [&]<size_t EvenMacs, size_t OddMacs>(std::index_sequence<EvenMacs, OddMacs>) {
    const bool are_mac_counts_equal = args.phases[0].mac_count == EvenMacs && args.phases[1].mac_count == OddMacs;
    if (are_mac_counts_equal) convolve_phases_with_mac_counts<EvenMacs, OddMacs>(args);
    return are_mac_counts_equal;
  };
  const auto try_all_mac_counts = [&]<class... Counts>(Counts... counts) { return (try_mac_counts(counts) || ...); };
  using std::index_sequence;
  if (!try_all_mac_counts(index_sequence<1, 1>(), index_sequence<1, 2>(), index_sequence<2, 1>(),
                          index_sequence<2, 4>(), index_sequence<4, 2>(), index_sequence<4, 4>(),
                          index_sequence<4, 6>(), index_sequence<6, 4>(), index_sequence<6, 9>(),
                          index_sequence<9, 6>()))
    convolve_phases_with_mac_counts<0, 0>(args);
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
  for (size_t next_position = 0; next_position < n; next_position += positions_per_block) {
    const size_t i = std::min(next_position, n - positions_per_block);
    position_vector phases[Phases];
    deinterleave_block<Phases>(in + i * Phases, phases);
    for (size_t p = 0; p < Phases; ++p) phases[p].store(out + p * phase_stride + i);
  }
}

void copy_rows(const row_copy_args& args) {
  const float* in = args.in;
  float* out = args.out;
  for (size_t r = 0; r < args.row_count; ++r, in += args.row_stride, out += args.out_row_stride) {
    if (args.phase_stride && args.column_stride == 2) deinterleave_row<2>(in, args.row_length, out, args.phase_stride);
    else if (args.phase_stride) deinterleave_row<4>(in, args.row_length, out, args.phase_stride);
    else if (args.column_stride == 1) copy_row(in, args.row_length, out);
    else if (args.column_stride == 2) copy_strided<2>(in, args.row_length, out);
    else if (args.column_stride == 4) copy_strided<4>(in, args.row_length, out);
    else for (size_t i = 0; i < args.row_length; ++i) out[i] = in[static_cast<ptrdiff_t>(i) * args.column_stride];
  }
}

// Packs transposed weights into a panel. Transposes blocks of eight taps and eight channels. One or two remaining taps
// are copied element by element, and so are all taps if there are fewer than eight, or if the number of channels isn't
// a multiple of 8.
void pack_transposed_weights(const transposed_weight_args& args) {
  if (args.channel_count < panel_width) std::fill_n(args.out, args.input_count * args.tap_count * panel_width, 0.0f);
  const float* in = args.in;
  float* first_tap = args.out + (args.tap_count - 1) * panel_width;  // destination of tap 0, which is the last one in
                                                                     // memory
  for (size_t i = 0; i < args.input_count; ++i, in += args.input_stride, first_tap += args.tap_count * panel_width) {
    // Prefetches a later input channel, since the hardware prefetcher doesn't recognize the stride.
    for (size_t k = 0; k < args.channel_count * args.tap_count; k += 16)
      __builtin_prefetch(in + 2 * args.input_stride + k);
    const auto destination = [&](size_t tap, size_t channel) { return first_tap - tap * panel_width + channel; };
    if (args.tap_count == 1) {
      std::copy_n(in, args.channel_count, first_tap);
      continue;
    }
    size_t finished_taps = 0;
    for (size_t tap; finished_taps + 3 <= args.tap_count && args.tap_count >= 8 && args.channel_count % 8 == 0;
         finished_taps = tap + 8) {
      tap = std::min(finished_taps, args.tap_count - 8);
      for (size_t channel = 0; channel < args.channel_count; channel += 8) {
        lanes rows[8];
#pragma GCC unroll 8
        for (size_t r = 0; r < 8; ++r) rows[r] = lanes::load(in + (channel + r) * args.tap_count + tap);
        transpose(rows);
#pragma GCC unroll 8
        for (size_t t = 0; t < 8; ++t) rows[t].store(destination(tap + t, channel));
      }
    }
    for (; finished_taps < args.tap_count; ++finished_taps)
      for (size_t channel = 0; channel < args.channel_count; ++channel)
        *destination(finished_taps, channel) = in[channel * args.tap_count + finished_taps];
  }
}

}  // namespace

constinit const convolution_kernels convolution_table = {add_outer_products, apply_epilogue, compute_row_sums,
                                                         convolve_rows, convolve_phase_pairs, copy_rows,
                                                         pack_transposed_weights};

}  // namespace velt::VELT_ISA
