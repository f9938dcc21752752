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
template <class Vector> struct pixel_operands {
  const float *vectors, *scalars;

  Vector load_vector(const mac_offsets* mac) const {
    if constexpr (std::is_same_v<Vector, tile_rows>) {
      const mac_offsets& next = mac[pixel_prefetch_distance];
      prefetch_vector<Vector>(vectors + next.vector_offset);
      __builtin_prefetch(scalars + next.scalar_offset);
    }
    return Vector::load(vectors + mac->vector_offset);
  }
  Vector broadcast_scalar(const mac_offsets* mac, size_t column) const {
    return Vector(scalars[mac->scalar_offset + static_cast<ptrdiff_t>(column)]);
  }
};

// Computes the partial sums of several columns, which are channels of the operand `scalars`. A gradient is split into
// partial sums because the order of its additions is fixed: see gradient/partial_sums.h. Tiles store partial sums.
// Each partial sum starts with 0, or continues the sum in its initial tile, and adds the products of its pixels. It is
// then stored in its own tile, or merged with the preceding ones. If sum 3 is merged with 2 tiles, for example, the
// result is tile 1 + (tile 2 + sum 3), and is stored in tile 1.
//
// The columns are unrolled by an index sequence, so that the sums stay in registers even if there are few MACs:
// `(expression, ...)` evaluates the expression for each `Column`, and `{expression...}` lists its values.
template <class Vector, size_t... Column>
void accumulate_tile(const pixel_product_args& args, size_t lane, size_t first_column, std::index_sequence<Column...>) {
  const auto tile_floats = static_cast<ptrdiff_t>(args.column_count * panel_width);
  float* const tiles = args.sums + first_column * panel_width + lane;
  const auto load_column = [](const float* tile, size_t column) { return Vector::load(tile + column * panel_width); };
  for (const partial_sum& sum : std::span(args.partial_sums, args.partial_sum_count)) {
    const float* const initial_tile = tiles + sum.initial_tile_index * tile_floats;
    Vector sums[] = {sum.initial_tile_index == no_tile ? Vector(0.0f) : load_column(initial_tile, Column)...};
    // The operands of the first pixel. The offsets in mac_list are relative to them.
    const pixel_operands<Vector> operands{.vectors = args.vectors + sum.vector_offset + lane,
                                          .scalars = args.scalars + sum.scalar_offset + first_column};
    const mac_offsets* mac = args.mac_list + sum.first_mac;
    const size_t mac_count = sum.mac_count;
#pragma GCC unroll 2
    for (size_t i = 0; i < mac_count; ++i, ++mac) {
      const Vector vector = operands.load_vector(mac);
      // The barrier makes the compiler compute the products of all columns before their sums, for speed.
      ((sums[Column] = sums[Column] + value_barrier(vector * operands.broadcast_scalar(mac, Column))), ...);
    }
    // The preceding tiles have finished sums that this sum is merged with, the nearest one first.
    float* result_tile = tiles + sum.result_tile_index * tile_floats;
    const size_t merged_tile_count = sum.merged_tile_count;
    for (size_t i = 0; i < merged_tile_count; ++i) {
      result_tile -= tile_floats;
      ((sums[Column] = load_column(result_tile, Column) + sums[Column]), ...);
    }
    (sums[Column].store(result_tile + Column * panel_width), ...);
  }
}

template <class Vector> void accumulate_tiles(const pixel_product_args& args) {
  for (size_t lane = 0; lane < args.active_lanes; lane += lane_count<Vector>)
    for_each_tile(args.column_count, [&](auto column_count, size_t first_column) {
      accumulate_tile<Vector>(args, lane, first_column, std::make_index_sequence<column_count>{});
    });
}

void add_outer_products(const pixel_product_args& args) {
  if (args.active_lanes <= lane_count<lanes>) return accumulate_tiles<lanes>(args);
  if (args.active_lanes <= lane_count<twice<lanes>>) return accumulate_tiles<twice<lanes>>(args);
  accumulate_tiles<tile_rows>(args);
}

// channel_vector: a vector of the channels that are computed at a time. max_window_rows, max_window_sums: the numbers
// of window rows and of sums that fit into the registers.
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

// The sums for `Rows` x `Columns` elements of a window, in registers.
template <class SumVector, size_t Rows, size_t Columns> struct window_tile {
  const float* inputs[Columns];          // the inputs under the first row of the tile
  float* column_sums[Columns];           // where the sums of the first row are stored
  SumVector sums[Rows * Columns];

  [[gnu::always_inline]] void load_sums(const window_tap* taps, const float* first_input, float* first_sums) {
#pragma GCC unroll 10
    for (size_t column = 0; column < Columns; ++column) {
      inputs[column] = first_input + taps[column].input_offset;
      column_sums[column] = first_sums + taps[column].sum_offset;
#pragma GCC unroll 10
      for (size_t row = 0; row < Rows; ++row)
        sums[row * Columns + column] = SumVector::load(column_sums[column] + row * panel_width);
    }
  }
  // Adds the products of an output of one image, and moves `inputs` to the next image.
  [[gnu::always_inline]] void add_products(SumVector dy, size_t row_stride, size_t image_stride) {
#pragma GCC unroll 10
    for (size_t column = 0; column < Columns; ++column) {
      const float* input = inputs[column];
      inputs[column] += image_stride;
#pragma GCC unroll 10
      for (size_t row = 0; row < Rows; ++row, input += row_stride)
        sums[row * Columns + column] = sums[row * Columns + column] + dy * SumVector::load(input);
    }
  }
  [[gnu::always_inline]] void store_sums() const {
#pragma GCC unroll 10
    for (size_t column = 0; column < Columns; ++column)
#pragma GCC unroll 10
      for (size_t row = 0; row < Rows; ++row)
        sums[row * Columns + column].store(column_sums[column] + row * panel_width);
  }
};

// Adds the products of all outputs and images to the gradients of `Rows` x `Columns` weights of the window. A product
// is the gradient `dy` of an output, times the input element under the weight. The sums of these weights stay in
// registers while the products of an output are added for all images.
//
// `taps` has an entry for each output and window column: where the input under this column is, and where the sums of
// its weights are. The tile keeps these addresses from load_sums to store_sums.
template <size_t Rows, size_t Columns>
[[gnu::noinline]] void accumulate_window_tile(const window_gradient_args& args, size_t first_row, size_t first_column) {
  // With few sums, each addition would wait for the previous one. So each sum then has twice as many channels.
  using sum_vector = std::conditional_t<2 * Rows * Columns <= max_window_sums, twice<channel_vector>, channel_vector>;
  const window_gradient_args local_args = args;        // a local copy, which stores to the sums can't alias
  if (local_args.image_count == 0) __builtin_unreachable();  // saves a test before the innermost loop
  for (size_t lane = 0; lane < panel_width; lane += lane_count<sum_vector>) {
    const float* output_dy = local_args.dy + lane;
    const float* const first_input = local_args.input + first_row * local_args.row_stride + lane;
    float* const first_sums = local_args.sums + first_row * panel_width + lane;
    const window_tap* taps = local_args.taps + first_column;
    for (size_t output = 0; output < local_args.output_count; ++output) {
      window_tile<sum_vector, Rows, Columns> tile;
      tile.load_sums(taps, first_input, first_sums);
      const float* image_dy = output_dy;
      for (size_t image = 0; image < local_args.image_count; ++image) {
        tile.add_products(sum_vector::load(image_dy), local_args.row_stride, local_args.image_stride);
        image_dy += local_args.dy_stride;
      }
      tile.store_sums();
      taps += local_args.window_columns;
      output_dy += panel_width;
    }
  }
}

void accumulate_window_gradients(const window_gradient_args& args) {
  for_each_tile<max_window_rows>(args.window_rows, [&](auto row_count, size_t first_row) {
    for_each_tile<std::min(max_window_columns, max_window_sums / row_count)>(
        args.window_columns, [&](auto column_count, size_t first_column) {
          accumulate_window_tile<row_count, column_count>(args, first_row, first_column);
        });
  });
}

// Loads 8 adjacent columns, 4 columns followed by zeros, or a single column.
template <size_t Count> auto load_elements(const float* elements) {
  if constexpr (Count == 1) return *elements;
  else if constexpr (Count == 8) return lanes::load(elements);
#ifdef __AVX__
  else return lanes(_mm256_zextps128_ps256(_mm_loadu_ps(elements)));
#else
  else return lanes(_mm_loadu_ps(elements), _mm_setzero_ps());
#endif
}

// Loads the columns of one output channel, or of two output channels.
template <class SumVector, size_t Count> SumVector load_columns(const float* first_output, const float* second_output) {
  if constexpr (std::is_same_v<SumVector, twice<lanes>>)
    return {load_elements<Count>(first_output), load_elements<Count>(second_output)};
  else return load_elements<Count>(first_output);
}
template <class SumVector, size_t Count> SumVector load_inputs(const float* inputs) {
#ifdef __AVX512F__
  if constexpr (std::is_same_v<SumVector, twice<lanes>>) return _mm512_broadcast_f32x8(load_elements<Count>(inputs).v);
#endif
  return load_columns<SumVector, Count>(inputs, inputs);
}

// The number of output channel pairs, and of sums, that fit into the registers.
#ifdef __AVX512F__
constexpr size_t max_output_pairs = 4, max_plane_sums = 20;
#elif defined(__AVX__)
constexpr size_t max_output_pairs = 1, max_plane_sums = 6;
#else
constexpr size_t max_output_pairs = 1, max_plane_sums = 3;
#endif
constexpr size_t max_taps_at_once = 6;                 // limited by the registers for addresses
constexpr size_t sums_per_output = 8;                  // partial sums for each output channel of a tap

// The sums for the weight gradients of `Taps` taps and `OutputVectors` vectors, in registers. A vector has the sums of
// one or two output channels.
// - SumVector: float for a single sum, `lanes` for eight interleaved sums, and twice<lanes> for the interleaved sums of
//   two output channels.
// - TapsShareDy: whether all taps have the same `dy`. Otherwise, OutputVectors is 1.
template <class SumVector, bool TapsShareDy, size_t OutputVectors, size_t Taps> struct tap_tile {
  static constexpr size_t columns_per_vector = std::is_same_v<SumVector, float> ? 1 : 8;
  static constexpr size_t outputs_per_vector = std::is_same_v<SumVector, twice<lanes>> ? 2 : 1;
  static constexpr size_t dy_count = TapsShareDy ? OutputVectors : Taps;

  const float* dy[dy_count][2];          // the planes of the two output channels of a vector
  const float* inputs[Taps];
  float* tap_sums[Taps];
  SumVector sums[Taps][OutputVectors];

  // Loads the sums of some taps (positions in the window, for one input channel) and output channels. A vector has the
  // sums of one or two output channels. Also finds the planes of `dy`, the gradient of the results, for both channels
  // of a vector. If the taps share `dy`, there are dy_count output vectors, and dy[i] has the planes of vector i.
  // Otherwise, there is one output vector and dy_count taps, and dy[i] has the planes for tap i. If the last vector
  // lacks the second channel, repeats the first one.
  [[gnu::always_inline]] tap_tile(const tap_planes* taps, size_t first_output, const plane_gradient_args& args) {
    const size_t last_output = args.output_channels - 1;
#pragma GCC unroll 6
    for (size_t i = 0; i < dy_count; ++i) {
      const size_t output_vector = TapsShareDy ? i : 0, tap = TapsShareDy ? 0 : i;
      for (size_t output_in_vector = 0; output_in_vector < 2; ++output_in_vector) {
        const size_t output = first_output + output_vector * outputs_per_vector + output_in_vector;
        dy[i][output_in_vector] = taps[tap].dy + std::min(output, last_output) * args.output_stride;
      }
    }
#pragma GCC unroll 6
    for (size_t tap = 0; tap < Taps; ++tap) {
      inputs[tap] = taps[tap].input;
      tap_sums[tap] = taps[tap].sums + first_output * sums_per_output;
#pragma GCC unroll 4
      for (size_t i = 0; i < OutputVectors; ++i)
        std::memcpy(&sums[tap][i], tap_sums[tap] + i * outputs_per_vector * sums_per_output, sizeof(SumVector));
    }
  }

  // Adds the products of `ColumnCount` adjacent columns to all sums: sums[tap][i] gets `dy` of output vector i, times
  // the input elements under the tap. `offsets` are those of the columns from the start of the planes. Does this
  // `step_count` times, and moves by `strides` after each time: to the next columns of the row, or to the same columns
  // of the next image. A vector has the columns of one or two output channels, so each `dy` has two planes. If the taps
  // share `dy`, dy[i] is for output vector i. Otherwise, there is only one output vector, and dy[i] is for tap i.
  template <size_t ColumnCount>
  [[gnu::always_inline]] void add_products(plane_offsets offsets, size_t step_count, const plane_offsets& strides) {
    for (; step_count > 0; --step_count) {
      SumVector dy_vectors[dy_count];
#pragma GCC unroll 6
      for (size_t i = 0; i < dy_count; ++i)
        dy_vectors[i] = load_columns<SumVector, ColumnCount>(dy[i][0] + offsets.dy, dy[i][1] + offsets.dy);
#pragma GCC unroll 6
      for (size_t tap = 0; tap < Taps; ++tap) {
        const auto input_vector = load_inputs<SumVector, ColumnCount>(inputs[tap] + offsets.input);
#pragma GCC unroll 4
        for (size_t i = 0; i < OutputVectors; ++i)
          sums[tap][i] = sums[tap][i] + dy_vectors[TapsShareDy ? i : tap] * input_vector;
      }
      offsets.dy += strides.dy;
      offsets.input += strides.input;
    }
  }

  [[gnu::always_inline]] void store_sums() const {
#pragma GCC unroll 6
    for (size_t tap = 0; tap < Taps; ++tap)
#pragma GCC unroll 4
      for (size_t i = 0; i < OutputVectors; ++i)
        std::memcpy(tap_sums[tap] + i * outputs_per_vector * sums_per_output, &sums[tap][i], sizeof(SumVector));
  }
};

// Adds the products of `dy` (the gradient of the results) and the input to the weight gradients of some taps: row by
// row, and in each row a vector of columns for all images, before the next vector. TapsShareDy: whether all taps have
// the same `dy`. OutputVectors: vectors of output channels, from `first_output` on, that are summed at a time.
//
// A weight has a single sum (SumVector is `float`), or eight sums for interleaved columns: column x is added to sum x %
// 8, so a vector has one column for each sum. Rows then have a multiple of 4 columns: see plane_gradient_args.
template <class SumVector, bool TapsShareDy, size_t OutputVectors, size_t Taps>
[[gnu::noinline]] void accumulate_taps(const tap_planes* taps, size_t first_output, const plane_gradient_args& args) {
  const plane_gradient_args local_args = args;         // a local copy, which stores to the sums can't alias
  using tile_type = tap_tile<SumVector, TapsShareDy, OutputVectors, Taps>;
  constexpr size_t vector_columns = tile_type::columns_per_vector;
  tile_type tile(taps, first_output, local_args);
  const size_t full_vectors = local_args.column_count / vector_columns;
  for (size_t row = 0; row < local_args.row_count; ++row) {
    plane_offsets offsets{.dy = row * local_args.row_strides.dy, .input = row * local_args.row_strides.input};
    if (local_args.image_count == 1) {                 // one call for all vectors of a row, instead of all images
      tile.template add_products<vector_columns>(offsets, full_vectors, {vector_columns, vector_columns});
      offsets.dy += full_vectors * vector_columns;
      offsets.input += full_vectors * vector_columns;
    } else {
      for (size_t i = 0; i < full_vectors; ++i) {
        tile.template add_products<vector_columns>(offsets, local_args.image_count, local_args.image_strides);
        offsets.dy += vector_columns;
        offsets.input += vector_columns;
      }
    }
    if constexpr (vector_columns == 8) {
      const bool has_four_more_columns = local_args.column_count % 8 != 0;
      if (has_four_more_columns)
        tile.template add_products<4>(offsets, local_args.image_count, local_args.image_strides);
    }
  }
  tile.store_sums();
}

// Template arguments of accumulate_taps: whether the taps have the same `dy`, and a single vector of output channels.
constexpr bool same_dy = true, separate_dy = false;
constexpr size_t one_output = 1;

bool have_same_dy(const tap_planes* taps, size_t count) {
  return std::all_of(taps, taps + count, [&](const tap_planes& tap) { return tap.dy == taps->dy; });
}

// Processes pairs of output channels, if all taps have the same `dy` and columns are interleaved.
void accumulate_output_pairs(const plane_gradient_args& args) {
  const size_t pair_count = (args.output_channels + 1) / 2;
  for_each_tile<max_output_pairs>(pair_count, [&](auto pairs_at_once, size_t first_pair) {
    constexpr size_t max_taps = std::min(max_taps_at_once, max_plane_sums / pairs_at_once);
    for_each_tile<max_taps>(args.tap_count, [&](auto taps_at_once, size_t first_tap) {
      accumulate_taps<twice<lanes>, same_dy, pairs_at_once, taps_at_once>(args.taps + first_tap, 2 * first_pair, args);
    });
  });
}

// Chooses the register tile: pairs of output channels if possible, and otherwise one output channel after another. If
// columns are interleaved, a weight has eight sums, and column x of each row is added to sum x % 8. Otherwise, it has a
// single sum. The `dy` of a tap begins with the first output that uses the tap, so taps can have the same `dy` or
// different ones.
void accumulate_plane_gradients(const plane_gradient_args& args) {
  // Treats contiguous rows as a single long one, if this adds each column to the same sum as before.
  const bool are_rows_contiguous = args.image_count == 1 && args.row_strides.dy == args.column_count &&
                                   args.row_strides.input == args.column_count;
  const bool keeps_columns_in_sums = !args.is_interleaved || args.column_count % 8 == 0;
  if (args.row_count > 1 && are_rows_contiguous && keeps_columns_in_sums) {
    plane_gradient_args merged_args = args;
    merged_args.column_count = args.row_count * args.column_count;
    merged_args.row_count = 1;
    return accumulate_plane_gradients(merged_args);
  }
  if (args.is_interleaved && args.output_channels > 1 && have_same_dy(args.taps, args.tap_count))
    return accumulate_output_pairs(args);
  for (size_t output = 0; output < args.output_channels; ++output)
    for_each_tile<max_taps_at_once>(args.tap_count, [&](auto tap_count, size_t first_tap) {
      const tap_planes* const taps = args.taps + first_tap;
      const bool have_taps_same_dy = have_same_dy(taps, tap_count);
      if (args.is_interleaved && have_taps_same_dy)
        accumulate_taps<lanes, same_dy, one_output, tap_count>(taps, output, args);
      else if (args.is_interleaved) accumulate_taps<lanes, separate_dy, one_output, tap_count>(taps, output, args);
      else if (have_taps_same_dy) accumulate_taps<float, same_dy, one_output, tap_count>(taps, output, args);
      else accumulate_taps<float, separate_dy, one_output, tap_count>(taps, output, args);
    });
}

}  // namespace

constinit const pixel_kernels pixel_table = {.add_outer_products = add_outer_products,
                                             .accumulate_window_gradients = accumulate_window_gradients,
                                             .accumulate_plane_gradients = accumulate_plane_gradients};

}  // namespace velt::VELT_ISA
