#include "kernels/convolution/pixel_kernels.h"

#include "kernels/simd/elementwise.h"
#include "kernels/simd/register_tile.h"

#include <algorithm>
#include <cstring>
#include <span>
#include <utility>

namespace velt::VELT_ISA {
namespace {

// The operands of a partial sum. Prefetches later operands for full panels only, since smaller ones stay in the caches.
template <class Rows> struct pixel_operands {
  const float *vectors, *scalars;

  Rows rows(const term* current) const {
    if constexpr (std::is_same_v<Rows, tile_rows>) {
      const term& next = current[pixel_prefetch_distance];
      prefetch_rows<Rows>(vectors + next.vector_offset);
      __builtin_prefetch(scalars + next.scalar_offset);
    }
    return Rows::load(vectors + current->vector_offset);
  }
  Rows column_value(const term* current, size_t n) const {
    return Rows(scalars[current->scalar_offset + static_cast<ptrdiff_t>(n)]);
  }
};

// Computes the partial sums of N columns. The columns are unrolled by an index sequence, so that the sums stay in
// registers even if there are few terms.
template <class Rows, size_t... N>
void accumulate_tile(const pixel_product_args& args, size_t lane, size_t first, std::index_sequence<N...>) {
  const auto tile_floats = static_cast<ptrdiff_t>(args.columns * panel_width);
  float* const tiles = args.sums + first * panel_width + lane;
  const auto load_column = [](const float* in, size_t n) { return Rows::load(in + n * panel_width); };
  for (const auto& [vector_offset, scalar_offset, first_term, term_count, initial_tile, tile, merged_tiles] :
       std::span(args.partial_sums, args.partial_sum_count)) {
    const float* const initial_sums = tiles + initial_tile * tile_floats;
    Rows sums[] = {initial_tile == no_tile ? Rows(0.0f) : load_column(initial_sums, N)...};
    const pixel_operands<Rows> operands{args.vectors + vector_offset + lane, args.scalars + scalar_offset + first};
    const term* current = args.terms + first_term;
#pragma GCC unroll 2
    for (size_t p = 0; p < term_count; ++p, ++current) {
      const Rows rows = operands.rows(current);
      ((sums[N] = sums[N] + value_barrier(rows * operands.column_value(current, N))), ...);
    }
    float* result = tiles + tile * tile_floats;
    for (size_t i = 0; i < merged_tiles; ++i) {
      result -= tile_floats;
      ((sums[N] = load_column(result, N) + sums[N]), ...);
    }
    (sums[N].store(result + N * panel_width), ...);
  }
}

template <class Rows> void accumulate_lanes(const pixel_product_args& args) {
  for (size_t lane = 0; lane < args.lanes; lane += lane_count<Rows>)
    for_each_tile(args.columns, [&](auto count, size_t first) {
      accumulate_tile<Rows>(args, lane, first, std::make_index_sequence<count>{});
    });
}

void add_outer_products(const pixel_product_args& args) {
  if (args.lanes <= lane_count<lanes>) return accumulate_lanes<lanes>(args);
  if (args.lanes <= lane_count<twice<lanes>>) return accumulate_lanes<twice<lanes>>(args);
  accumulate_lanes<tile_rows>(args);
}

// The number of channels in a vector, and of window rows and sums that fit into the registers.
#ifdef __AVX512F__
using channel_vector = lane_pair;
constexpr size_t max_window_rows = 5, max_window_sums = 25;
#elif defined(__AVX__)
using channel_vector = lanes;
constexpr size_t max_window_rows = 2, max_window_sums = 10;
#else
using channel_vector = lanes;
constexpr size_t max_window_rows = 1, max_window_sums = 5;
#endif
constexpr size_t max_window_columns = 10;               // limited by the registers for addresses

template <size_t Rows, size_t Columns>
[[gnu::noinline]] void accumulate_window_tile(const window_gradient_args& args, size_t row, size_t column) {
  // With few sums, each addition would wait for the previous one. So a sum then has twice as many channels.
  using block = std::conditional_t<2 * Rows * Columns <= max_window_sums, twice<channel_vector>, channel_vector>;
  const window_gradient_args local_args = args;        // stores to the sums can't alias this copy
  if (local_args.image_count == 0) __builtin_unreachable();
  for (size_t lane = 0; lane < panel_width; lane += lane_count<block>) {
    const float *deltas = local_args.deltas + lane, *const inputs =
                                                        local_args.images + row * local_args.row_stride + lane;
    float* const all_sums = local_args.sums + row * panel_width + lane;
    const window_tap* taps = local_args.taps + column;
    for (size_t x = 0; x < local_args.outputs; ++x, taps += local_args.columns, deltas += panel_width) {
      const float *delta = deltas, *columns[Columns];
      float* column_sums[Columns];
      block sums[Rows * Columns];
#pragma GCC unroll 10
      for (size_t c = 0; c < Columns; ++c) {
        columns[c] = inputs + taps[c].input_offset, column_sums[c] = all_sums + taps[c].sum_offset;
#pragma GCC unroll 10
        for (size_t r = 0; r < Rows; ++r) sums[r * Columns + c] = block::load(column_sums[c] + r * panel_width);
      }
      for (size_t i = 0; i < local_args.image_count; ++i, delta += local_args.delta_stride) {
        const block delta_vector = block::load(delta);
#pragma GCC unroll 10
        for (size_t c = 0; c < Columns; ++c) {
          const float* input = columns[c];
          columns[c] += local_args.image_stride;
#pragma GCC unroll 10
          for (size_t r = 0; r < Rows; ++r, input += local_args.row_stride)
            sums[r * Columns + c] = sums[r * Columns + c] + delta_vector * block::load(input);
        }
      }
#pragma GCC unroll 10
      for (size_t c = 0; c < Columns; ++c)
#pragma GCC unroll 10
        for (size_t r = 0; r < Rows; ++r) sums[r * Columns + c].store(column_sums[c] + r * panel_width);
    }
  }
}

void accumulate_windows(const window_gradient_args& args) {
  for_each_tile<max_window_rows>(args.rows, [&](auto rows, size_t row) {
    for_each_tile<std::min(max_window_columns, max_window_sums / rows)>(args.columns, [&](auto columns, size_t column) {
      accumulate_window_tile<rows, columns>(args, row, column);
    });
  });
}

// Loads 8 adjacent columns, 4 columns followed by zeros, or a single column.
template <size_t Count> auto load_columns(const float* in) {
  if constexpr (Count == 1) return *in;
  else if constexpr (Count == 8) return lanes::load(in);
#ifdef __AVX__
  else return lanes(_mm256_zextps128_ps256(_mm_loadu_ps(in)));
#else
  else return lanes(_mm_loadu_ps(in), _mm_setzero_ps());
#endif
}

// Loads the columns of one output channel, or of two output channels.
template <class Sums, size_t Count> Sums load_deltas(const float* first, const float* second) {
  if constexpr (std::is_same_v<Sums, twice<lanes>>) return {load_columns<Count>(first), load_columns<Count>(second)};
  else return load_columns<Count>(first);
}
template <class Sums, size_t Count> Sums load_inputs(const float* in) {
#ifdef __AVX512F__
  if constexpr (std::is_same_v<Sums, twice<lanes>>) return _mm512_broadcast_f32x8(load_columns<Count>(in).v);
#endif
  return load_deltas<Sums, Count>(in, in);
}

// The number of output channel pairs, and of sums, that fit into the registers.
#ifdef __AVX512F__
constexpr size_t max_output_pairs = 4, max_plane_sums = 20;
#elif defined(__AVX__)
constexpr size_t max_output_pairs = 1, max_plane_sums = 6;
#else
constexpr size_t max_output_pairs = 1, max_plane_sums = 3;
#endif
constexpr size_t max_pairs = 6;                        // limited by the registers for addresses

// Accumulates the sums of N pairs of planes. `Sums` is float for a single sum, `lanes` for eight interleaved sums, and
// twice<lanes> for the interleaved sums of two output channels. IsShared: all pairs have the same deltas.
template <class Sums, bool IsShared, size_t Outputs, size_t N>
[[gnu::noinline]] void accumulate_pairs(const plane_pair* pairs, size_t output, const plane_gradient_args& args) {
  constexpr size_t vector_columns = std::is_same_v<Sums, float> ? 1 : 8,
                   vector_outputs = std::is_same_v<Sums, twice<lanes>> ? 2 : 1;
  const plane_gradient_args local_args = args;         // stores to the sums can't alias this copy
  constexpr size_t delta_count = IsShared ? Outputs : N;
  const float *deltas[delta_count][2], *images[N];
  float* pair_sums[N];
  Sums sums[N][Outputs];
#pragma GCC unroll 6
  for (size_t i = 0; i < delta_count; ++i)
    for (size_t k = 0; k < 2; ++k)
      deltas[i][k] =
          pairs[IsShared ? 0 : i].deltas +
          std::min(output + (IsShared ? i * vector_outputs : 0) + k, local_args.outputs - 1) * local_args.output_stride;
#pragma GCC unroll 6
  for (size_t i = 0; i < N; ++i) {
    images[i] = pairs[i].image, pair_sums[i] = pairs[i].sums + output * 8;
#pragma GCC unroll 4
    for (size_t o = 0; o < Outputs; ++o) std::memcpy(&sums[i][o], pair_sums[i] + o * vector_outputs * 8, sizeof(Sums));
  }
  const auto accumulate_columns = [&]<size_t Count>(std::integral_constant<size_t, Count>, plane_offsets offsets,
                                                    size_t count, const plane_offsets& strides) {
    for (; count > 0; --count, offsets.deltas += strides.deltas, offsets.image += strides.image) {
      Sums delta_vectors[delta_count];
#pragma GCC unroll 6
      for (size_t i = 0; i < delta_count; ++i)
        delta_vectors[i] = load_deltas<Sums, Count>(deltas[i][0] + offsets.deltas, deltas[i][1] + offsets.deltas);
#pragma GCC unroll 6
      for (size_t i = 0; i < N; ++i) {
        const auto inputs = load_inputs<Sums, Count>(images[i] + offsets.image);
#pragma GCC unroll 4
        for (size_t o = 0; o < Outputs; ++o) sums[i][o] = sums[i][o] + delta_vectors[IsShared ? o : i] * inputs;
      }
    }
  };
  constexpr std::integral_constant<size_t, vector_columns> full_vector;
  const size_t full_vectors = local_args.columns / vector_columns;
  for (size_t row = 0; row < local_args.rows; ++row) {
    plane_offsets offsets{row * local_args.row_strides.deltas, row * local_args.row_strides.image};
    if (local_args.images == 1) {
      accumulate_columns(full_vector, offsets, full_vectors, {vector_columns, vector_columns});
      offsets.deltas += full_vectors * vector_columns, offsets.image += full_vectors * vector_columns;
    } else {
      for (size_t i = 0; i < full_vectors; ++i, offsets.deltas += vector_columns, offsets.image += vector_columns)
        accumulate_columns(full_vector, offsets, local_args.images, local_args.image_strides);
    }
    if constexpr (vector_columns == 8)
      if (local_args.columns % 8)
        accumulate_columns(std::integral_constant<size_t, 4>{}, offsets, local_args.images, local_args.image_strides);
  }
#pragma GCC unroll 6
  for (size_t i = 0; i < N; ++i)
#pragma GCC unroll 4
    for (size_t o = 0; o < Outputs; ++o) std::memcpy(pair_sums[i] + o * vector_outputs * 8, &sums[i][o], sizeof(Sums));
}

void accumulate_planes(const plane_gradient_args& args) {
  // Merges rows that are contiguous in both planes.
  if (args.rows > 1 && args.images == 1 && args.row_strides.deltas == args.columns &&
      args.row_strides.image == args.columns && (!args.is_interleaved || args.columns % 8 == 0)) {
    plane_gradient_args merged = args;
    merged.columns *= std::exchange(merged.rows, 1);
    return accumulate_planes(merged);
  }
  const auto have_same_deltas = [](const plane_pair* pairs, size_t count) {
    return std::all_of(pairs, pairs + count, [&](const plane_pair& pair) { return pair.deltas == pairs->deltas; });
  };
  if (args.is_interleaved && args.outputs > 1 && have_same_deltas(args.pairs, args.pair_count))
    return for_each_tile<max_output_pairs>((args.outputs + 1) / 2, [&](auto outputs, size_t first) {
      for_each_tile<std::min(max_pairs, max_plane_sums / outputs)>(args.pair_count, [&](auto count, size_t pair) {
        accumulate_pairs<twice<lanes>, true, outputs, count>(args.pairs + pair, 2 * first, args);
      });
    });
  for (size_t output = 0; output < args.outputs; ++output)
    for_each_tile<max_pairs>(args.pair_count, [&](auto count, size_t first) {
      const plane_pair* const pairs = args.pairs + first;
      if (!args.is_interleaved && have_same_deltas(pairs, count))
        accumulate_pairs<float, true, 1, count>(pairs, output, args);
      else if (!args.is_interleaved) accumulate_pairs<float, false, 1, count>(pairs, output, args);
      else if (have_same_deltas(pairs, count)) accumulate_pairs<lanes, true, 1, count>(pairs, output, args);
      else accumulate_pairs<lanes, false, 1, count>(pairs, output, args);
    });
}

}  // namespace

constinit const pixel_kernels pixel_table = {add_outer_products, accumulate_windows, accumulate_planes};

}  // namespace velt::VELT_ISA
