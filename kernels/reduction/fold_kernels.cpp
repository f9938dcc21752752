#include "kernels/reduction/kernel_tables.h"
#include "kernels/reduction/reduction_ops.h"
#include "kernels/simd/row_sum.h"

#include <bit>

namespace velt::VELT_ISA {
namespace {

using namespace reduction_ops;

// --- Accumulators ----------------------------------------------------------------------------------------------------

template <class V> struct scalar_type;
template <> struct scalar_type<lanes> { using type = float; };
template <> struct scalar_type<double_lanes> { using type = double; };
template <> struct scalar_type<int_lanes> { using type = int32_t; };
template <class V> using scalar = typename scalar_type<V>::type;

inline void store(float* out, lanes x) { x.store(out); }
inline void store(int32_t* out, int_lanes x) { x.store(out); }

// Transposes eight vectors of eight elements.
inline void transpose_lanes(lanes (&x)[8]) { transpose(x); }
template <class V> void transpose_lanes(V (&x)[8]) {
  scalar<V> rows[8][8], columns[8][8];
  for (size_t r = 0; r < 8; ++r) store(rows[r], x[r]);
  for (size_t k = 0; k < 8; ++k)
    for (size_t r = 0; r < 8; ++r) columns[k][r] = rows[r][k];
  for (size_t k = 0; k < 8; ++k) x[k] = V::load(columns[k]);
}

struct boolean_bytes : integers<uint8_t> {};
template <class E> using loaded_vector = decltype(E::load(nullptr));
template <class Op, class E> using accumulator_vector = decltype(Op::transform(loaded_vector<E>(), lanes()));

// Loads the first n elements, and sets the others to 0. Not inlined, because the compiler would duplicate the loops
// around its branches.
template <class E> [[gnu::noinline]] loaded_vector<E> load_partial(const typename E::type* x, size_t element_count) {
  return E::load(partial_block(x, element_count).raw);
}

// Splits rows into blocks of eight columns, and calls fold_block(column, row_count, load_row) for each block, where
// load_row(k) returns row k of the block. Blocks have four rows, so that memory is read nearly in order. With up to
// eight columns, a single block has all rows. Rows are prefetched at least eight rows and 8 KB ahead, since the
// hardware prefetcher doesn't detect large strides.
template <class E, class F>
void for_each_column_block(const void* in, size_t columns, size_t rows, ptrdiff_t row_stride, F fold_block) {
  constexpr size_t elements_per_cache_line = 64 / sizeof(typename E::type);
  constexpr std::integral_constant<size_t, 4> rows_per_chunk;
  const auto* row = static_cast<const typename E::type*>(in);
  const size_t tail_columns = columns % 8, full_columns = columns - tail_columns;
  const size_t row_bytes = static_cast<size_t>(std::abs(row_stride)) * sizeof(typename E::type),
               prefetch_rows = std::max<size_t>(2 * rows_per_chunk, 0x2000 / std::max<size_t>(row_bytes, 64));
  // The last block may have fewer than eight columns. Loading eight elements is still safe if enough elements of later
  // rows follow, which is not the case in the last `partial_load_rows` rows.
  const size_t partial_load_rows = tail_columns == 0 ? 0
                                   : row_stride <= 0 ? rows
                                                     : (7 - tail_columns + size_t(row_stride)) / size_t(row_stride);
  for (size_t chunk_rows; rows != 0; rows -= chunk_rows, row += static_cast<ptrdiff_t>(chunk_rows) * row_stride) {
    const auto element_address = [=](size_t column, size_t k) {
      return row + column + static_cast<ptrdiff_t>(k) * row_stride;
    };
    const auto make_loader = [=](size_t column) {
      return [=](size_t k) { return E::load(element_address(column, k)); };
    };
    const bool is_chunked = columns > 8 && rows >= rows_per_chunk;
    chunk_rows = is_chunked ? rows_per_chunk : rows;
    const size_t full_load_rows = rows - std::min(rows, partial_load_rows),
                 full_load_columns = chunk_rows <= full_load_rows ? columns : full_columns;
    for (size_t c = 0; is_chunked && c < full_load_columns; c += 8) {
      for (size_t k = 0; c % elements_per_cache_line == 0 && k < rows_per_chunk; ++k)
        __builtin_prefetch(element_address(c, k + prefetch_rows));
      fold_block(c, rows_per_chunk, make_loader(c));
    }
    for (size_t c = 0; !is_chunked && c < full_load_columns; c += 8) fold_block(c, chunk_rows, make_loader(c));
    if (full_load_columns < columns)
      fold_block(full_columns, chunk_rows, [=](size_t k) {
        return k < full_load_rows ? E::load(element_address(full_columns, k))
                                  : load_partial<E>(element_address(full_columns, k), tail_columns);
      });
  }
}

// Splits rows into blocks of up to four rows and eight columns, and calls fold_block(column, first_row, row_count,
// load_row) for each block, where load_row(k) returns row k of the block. Always loads eight elements, so at least
// seven readable elements must follow the last column.
template <class E, class F>
void for_each_padded_column_block(const typename E::type* in, size_t columns, size_t rows, ptrdiff_t row_stride,
                                  F fold_block) {
  constexpr size_t rows_per_chunk = 4, prefetch_elements = 0x2000 / sizeof(*in),
                   elements_per_cache_line = 64 / sizeof(*in);
  for (size_t row = 0; row < rows; row += rows_per_chunk, in += rows_per_chunk * row_stride) {
    const size_t chunk_rows = std::min(rows_per_chunk, rows - row);
    for (size_t c = 0; c < columns; c += 8) {
      for (size_t k = 0; k < chunk_rows && c % elements_per_cache_line == 0; ++k)
        __builtin_prefetch(in + c + static_cast<ptrdiff_t>(k) * row_stride + prefetch_elements);
      fold_block(c, row, chunk_rows,
                 [=](size_t k) { return E::load(in + c + static_cast<ptrdiff_t>(k) * row_stride); });
    }
  }
}

template <class Op, class E>
void fold_columns(void* accumulators, const void* in, size_t columns, size_t rows, ptrdiff_t row_stride,
                  const fold_args& args);

// Folds the columns of several batch items. Always stores eight accumulators: those after the last column of an item
// are overwritten by the next item.
template <class Op, class E>
[[gnu::noinline]] void fold_column_batch(void* accumulators, const void* in, size_t columns, size_t rows,
                                         ptrdiff_t row_stride, const fold_args& args) {
  using V = accumulator_vector<Op, E>;
  auto* accumulator = static_cast<scalar<V>*>(accumulators);
  const V initial_accumulators = V::load(accumulator);
  const auto* item_elements = static_cast<const typename E::type*>(in);
  const auto op_parameter = [&](size_t i, size_t column) -> lanes {
    return args.exp_shifts ? lanes::load(args.exp_shifts + i * columns + column) : args.epsilon;
  };
  size_t item = 0;
  const auto fold_interleaved = [&](auto item_count) {
    V partial_results[item_count];
    std::fill_n(partial_results, item_count, initial_accumulators);
    for (size_t k = 0; k < rows; ++k)
      for (size_t j = 0; j < item_count; ++j) {
        const ptrdiff_t offset = static_cast<ptrdiff_t>(j) * args.batch_stride + static_cast<ptrdiff_t>(k) * row_stride;
        partial_results[j] =
            Op::combine(partial_results[j], Op::transform(E::load(item_elements + offset), op_parameter(item + j, 0)));
      }
    for (size_t j = 0; j < item_count; ++j, accumulator += columns) store(accumulator, partial_results[j]);
    item += item_count, item_elements += static_cast<ptrdiff_t>(item_count) * args.batch_stride;
  };
  const size_t padded_items = args.padded_item_count();
  // Interleaving four batch items hides the latency of additions. With few rows, the processor overlaps the items
  // anyway.
  while (columns <= 8 && rows > 32 && padded_items - item >= 4) fold_interleaved(std::integral_constant<size_t, 4>{});
  while (columns <= 8 && item < padded_items) fold_interleaved(std::integral_constant<size_t, 1>{});
  for (; item < padded_items; ++item, item_elements += args.batch_stride, accumulator += columns)
    for_each_padded_column_block<E>(
        item_elements, columns, rows, row_stride, [&](size_t column, size_t first_row, size_t count, auto load_row) {
          V partial_result = first_row == 0 ? initial_accumulators : V::load(accumulator + column);
          for (size_t k = 0; k < count; ++k)
            partial_result = Op::combine(partial_result, Op::transform(load_row(k), op_parameter(item, column)));
          store(accumulator + column, partial_result);
        });
  for (; item < args.batch_count; ++item, item_elements += args.batch_stride, accumulator += columns) {
    store(accumulator, initial_accumulators);
    fold_args item_args = args.starting_at_group(item * columns);
    item_args.batch_count = 1;
    fold_columns<Op, E>(accumulator, item_elements, columns, rows, row_stride, item_args);
  }
}

template <class Op, class E>
void fold_columns(void* accumulators, const void* in, size_t columns, size_t rows, ptrdiff_t row_stride,
                  const fold_args& args) {
  using V = accumulator_vector<Op, E>;
  auto* accumulator = static_cast<scalar<V>*>(accumulators);
  if (args.batch_count > 1) return fold_column_batch<Op, E>(accumulators, in, columns, rows, row_stride, args);
  for_each_column_block<E>(in, columns, rows, row_stride, [=, &args](size_t column, auto count, auto load_row) {
    const lanes op_parameter = args.exp_shifts ? lanes::load(args.exp_shifts + column) : lanes(args.epsilon);
    V partial_result = V::load(accumulator + column);
    for (size_t k = 0; k < count; ++k)
      partial_result = Op::combine(partial_result, Op::transform(load_row(k), op_parameter));
    store(accumulator + column, partial_result);
  });
}

// Folds a row into eight partial results, one for each lane. The length must be a multiple of 8.
template <class Op, class E, class V = accumulator_vector<Op, E>>
V fold_row_into_lanes(const typename E::type* x, size_t length, V initial, lanes op_parameter) {
  constexpr size_t vector_count = std::is_same_v<V, lanes> && !std::is_base_of_v<order_independent, Op> ? 1 : 4;
  const auto load = [=](size_t i) { return Op::transform(E::load(x + i), op_parameter); };
  V partial_results[vector_count];
  for (V& p : partial_results) p = initial;
  size_t i = 0;
  for (; length - i >= 8 * vector_count; i += 8 * vector_count)
    for (size_t k = 0; k < vector_count; ++k) partial_results[k] = Op::combine(partial_results[k], load(i + 8 * k));
  for (size_t k = 1; k < vector_count; ++k) partial_results[0] = Op::combine(partial_results[0], partial_results[k]);
  for (; i < length; i += 8) partial_results[0] = Op::combine(partial_results[0], load(i));
  return partial_results[0];
}

// Returns the product of all elements, computed one by one in double precision, which hardly ever overflows.
template <class E> float sequential_product(const typename E::type* x, size_t length) {
  double product = 1;
  for (size_t i = 0; i < length; i += 8) {
    const size_t count = std::min<size_t>(8, length - i);
    float factors[8];
    load_partial<E>(x + i, count).store(factors);
    for (size_t k = 0; k < count; ++k) product *= static_cast<double>(factors[k]);
  }
  return static_cast<float>(product);
}

// Folds eight rows at a time. First, each row is folded into eight partial results. The partial results and the last
// row_length % 8 elements are then transposed, so that each row is a lane, and folded.
template <class Op, class E>
void fold_rows(void* accumulators, const void* in, size_t row_length, size_t rows, ptrdiff_t row_stride,
               const fold_args& args) {
  using V = accumulator_vector<Op, E>;
  const size_t tail_length = row_length % 8, full_length = row_length - tail_length;
  auto* accumulator = static_cast<scalar<V>*>(accumulators);
  const float* shifts = args.exp_shifts;
  const auto* elements = static_cast<const typename E::type*>(in);
  for (size_t row_count; rows != 0;
       rows -= row_count, accumulator += row_count, elements += static_cast<ptrdiff_t>(row_count) * row_stride) {
    row_count = std::min<size_t>(8, rows);
    const auto row_ptr = [=](size_t r) { return elements + static_cast<ptrdiff_t>(r) * row_stride; };
    V partial_results[8], tail_elements[8];
    for (size_t r = 0; r < 8; ++r) {
      const lanes op_parameter = shifts && r < row_count ? shifts[r] : args.epsilon;
      partial_results[r] = r < row_count
                               ? fold_row_into_lanes<Op, E>(row_ptr(r), full_length,
                                                            Op::initial_partial_result(V(accumulator[r])), op_parameter)
                               : partial_results[0];
      if (tail_length)
        tail_elements[r] =
            r < row_count
                ? Op::transform(E::load(partial_block(row_ptr(r) + full_length, tail_length).raw), op_parameter)
                : tail_elements[0];
    }
    if (shifts) shifts += row_count;
    transpose_lanes(partial_results);
    for (size_t half_count = 4; half_count != 0; half_count /= 2)
      for (size_t k = 0; k < half_count; ++k)
        partial_results[k] = Op::combine(partial_results[k], partial_results[k + half_count]);
    V result = partial_results[0];
    if (tail_length) transpose_lanes(tail_elements);
    for (size_t k = 0; k < tail_length; ++k) result = Op::combine(result, tail_elements[k]);
    // A NaN may come from multiplying an infinite partial product by a partial product that underflowed to 0. The
    // product of all elements may be finite nevertheless, so it is computed again, one element after another.
    if constexpr (std::is_same_v<Op, product> && std::is_same_v<V, lanes>) {
      float products[8];
      result.store(products);
      for (size_t r = 0; r < row_count; ++r)
        if (products[r] != products[r]) products[r] = sequential_product<E>(row_ptr(r), row_length);
      result = V::load(products);
    }
    store(accumulator, Op::combine(V::load(accumulator), result));
  }
}

// --- Argmax and argmin -----------------------------------------------------------------------------------------------

// Finds the index of the maximum or minimum of each column, for up to `max_fold_columns` columns.
template <class Op, class E>
void find_extrema_in_columns(void* accumulators, const void* in, size_t columns, size_t rows, ptrdiff_t row_stride,
                             const fold_args& args) {
  using V = loaded_vector<E>;
  auto* const best_values = static_cast<scalar<V>*>(accumulators);
  uint64_t first_index = args.first_index;
  scalar<V> indices[max_fold_columns + 8];
  const auto update_best = [](V& best_value, V& best_index, size_t row, size_t count, auto load_row) {
    for (size_t k = 0; k < count; ++k) {
      const V x = load_row(k);
      best_index = select(Op::is_better(x, best_value), V(static_cast<scalar<V>>(row + k)), best_index);
      best_value = Op::combine(best_value, x);
    }
  };
  if (args.batch_count > 1) {                // searches several batch items, and stores the indices in the accumulators
    const auto* item_elements = static_cast<const typename E::type*>(in);
    const V initial_values = V::load(best_values);
    scalar<V>* accumulator = best_values;
    const size_t padded_items = args.padded_item_count();
    size_t i = 0;
    for (; i < padded_items; ++i, item_elements += args.batch_stride, accumulator += columns)
      for_each_padded_column_block<E>(item_elements, columns, rows, row_stride,
                                      [&](size_t column, size_t row, size_t count, auto load_row) {
                                        V best_value = row == 0 ? initial_values : V::load(indices + column),
                                          best_index = row == 0 ? V(0) : V::load(accumulator + column);
                                        update_best(best_value, best_index, row, count, load_row);
                                        best_value.store(indices + column);
                                        best_index.store(accumulator + column);
                                      });
    for (; i < args.batch_count; ++i, item_elements += args.batch_stride, accumulator += columns) {
      initial_values.store(accumulator);
      std::fill_n(args.indices, columns, 0);
      find_extrema_in_columns<Op, E>(accumulator, item_elements, columns, rows, row_stride, {0, args.indices, 0});
      std::transform(args.indices, args.indices + columns, accumulator,
                     [](uint64_t index) { return static_cast<scalar<V>>(index); });
    }
    return;
  }
  constexpr size_t max_fp32_index = 1 << 20;  // Row indices up to this limit are exact in fp32. Longer columns are
                                              // searched in chunks.
  for (; rows != 0;) {
    const size_t chunk_rows = std::min(rows, max_fp32_index);
    std::fill_n(indices, columns + 8, scalar<V>(-1));
    size_t row = 0;
    for_each_column_block<E>(in, columns, chunk_rows, row_stride, [&](size_t column, auto count, auto load_row) {
      V best_value = V::load(best_values + column), best_index = V::load(indices + column);
      update_best(best_value, best_index, row, count, load_row);
      best_value.store(best_values + column);
      best_index.store(indices + column);
      if (column + 8 >= columns) row += count;
    });
    uint64_t* const out_indices = args.indices;
    for (size_t i = 0; i < columns; ++i) {               // without branches, so that the compiler vectorizes the loop
      const auto index = static_cast<int32_t>(indices[i]);
      out_indices[i] = index >= 0 ? first_index + static_cast<uint64_t>(index) : out_indices[i];
    }
    in = static_cast<const typename E::type*>(in) + static_cast<ptrdiff_t>(chunk_rows) * row_stride;
    first_index += chunk_rows;
    rows -= chunk_rows;
  }
}

inline lanes bits_as_lanes(lanes x) { return x; }
inline lanes bits_as_lanes(int_lanes x) { return from_bits(x); }

// Returns the index of the first element that equals x. The row must contain x, and have at least eight elements. In a
// short row, all elements are compared, from the last to the first: stopping at the match would cost a branch
// misprediction, which takes longer. Long rows are searched from the start until the match.
template <class E> size_t find_first_equal(const typename E::type* row, size_t row_length, loaded_vector<E> value) {
  const auto is_equal = [=](size_t i) { return bits_as_lanes(E::load(row + i) == value); };
  constexpr size_t min_long_row = 256;
  if (row_length < min_long_row) {
    constexpr float iota[8] = {0, 1, 2, 3, 4, 5, 6, 7};
    lanes first_matches(min_long_row);
    const auto update_first_matches = [&](size_t i) {
      first_matches = select(is_equal(i), lanes::load(iota) + lanes(static_cast<float>(i)), first_matches);
    };
    update_first_matches(row_length - 8);
    for (size_t i = row_length / 8 * 8; i != 0;) update_first_matches(i -= 8);
    float lane_indices[8];
    first_matches.store(lane_indices);
    for (size_t half_count = 4; half_count != 0; half_count /= 2)
      for (size_t k = 0; k < half_count; ++k) lane_indices[k] = std::min(lane_indices[k], lane_indices[k + half_count]);
    return static_cast<size_t>(lane_indices[0]);
  }
  size_t i = 0;
  while (row_length - i >= 32 &&
         mask_bits((is_equal(i) | is_equal(i + 8)) | (is_equal(i + 16) | is_equal(i + 24))) == 0)
    i += 32;
  for (i = std::min(i, row_length - 8);; i = std::min(i + 8, row_length - 8))
    if (const int match_mask = mask_bits(is_equal(i)))
      return i + static_cast<size_t>(std::countr_zero(unsigned(match_mask)));
}

// Finds the maximum or minimum of each row, and then the index of the first element that equals it.
template <class Op, class E>
void find_extrema_in_rows(void* accumulators, const void* in, size_t row_length, size_t rows, ptrdiff_t row_stride,
                          const fold_args& args) {
  using V = loaded_vector<E>;
  auto* best_value = static_cast<scalar<V>*>(accumulators);
  const auto* elements = static_cast<const typename E::type*>(in);
  for (size_t row = 0; row < rows; ++row, ++best_value, elements += row_stride) {
    if (row_length < 8) {
      find_extrema_in_columns<Op, E>(best_value, elements, 1, row_length, 1, {0, args.indices + row, args.first_index});
      continue;
    }
    // The last block of eight elements may overlap the previous one.
    const V partial_results = fold_row_into_lanes<Op, E>(elements, row_length / 8 * 8, V(*best_value), 0.0f);
    scalar<V> lane_results[8];
    store(lane_results, Op::combine(partial_results, E::load(elements + row_length - 8)));
    for (size_t half_count = 4; half_count != 0; half_count /= 2)
      for (size_t k = 0; k < half_count; ++k)
        lane_results[k] = Op::is_scalar_better(lane_results[k + half_count], lane_results[k])
                              ? lane_results[k + half_count]
                              : lane_results[k];
    if (!Op::is_scalar_better(lane_results[0], *best_value)) continue;
    *best_value = lane_results[0];
    args.indices[row] = args.first_index + find_first_equal<E>(elements, row_length, V(lane_results[0]));
  }
}

template <class E> void transpose_eight_rows(void* transposed, const void* const* rows, size_t row_length) {
  auto* out = static_cast<float*>(transposed);  // loaded elements have 32 bits; int32 elements are moved as floats, too
  for (size_t i = 0; i < row_length; i += 8) {
    const size_t count = std::min<size_t>(8, row_length - i);
    lanes block[8];
    for (size_t k = 0; k < 8; ++k) {
      const auto* row = static_cast<const typename E::type*>(rows[k]) + i;
      block[k] = bits_as_lanes(count == 8 ? E::load(row) : load_partial<E>(row, count));
    }
    transpose(block);
    for (size_t k = 0; k < count; ++k) block[k].store(out + (i + k) * 8);
  }
}

// --- Row sums in the order of `row_sum` ------------------------------------------------------------------------------

template <class E> void sum_rows(float* sums, const void* in, size_t row_length, size_t rows, ptrdiff_t row_stride) {
  add_row_sums<E>(sums, static_cast<const typename E::type*>(in), row_length, rows, row_stride, sums,
                  [](auto x, auto) { return x; });
}

// --- Table of kernels ------------------------------------------------------------------------------------------------

// Adds the kernels of a reduction operation to the table. The element types E must be in the order of
// `reduction_element_type`.
template <class Op, class... E> constexpr void add_fold_kernels(reduction_fold_kernels& table, reduction_op op) {
  size_t type_index = 0;
  ((table.columns[static_cast<size_t>(op)][type_index] = fold_columns<Op, E>,
    table.rows[static_cast<size_t>(op)][type_index++] = fold_rows<Op, E>),
   ...);
}
template <class Op> constexpr void add_arithmetic_kernels(reduction_fold_kernels& table, reduction_op op) {
  add_fold_kernels<Op, f32, f16, b16, integers<int32_t>>(table, op);
}
template <class Op> constexpr void add_sum_kernels(reduction_fold_kernels& table, reduction_op op) {
  constexpr auto element_type = static_cast<size_t>(reduction_element_type::precise_fp32);
  add_arithmetic_kernels<Op>(table, op);
  table.columns[static_cast<size_t>(op)][element_type] = fold_columns<precise<Op>, f32>;
  table.rows[static_cast<size_t>(op)][element_type] = fold_rows<precise<Op>, f32>;
}
template <class Op, class... E> constexpr void add_index_kernels(reduction_fold_kernels& table, reduction_op op) {
  size_t type_index = 0;
  ((table.columns[static_cast<size_t>(op)][type_index] = find_extrema_in_columns<Op, E>,
    table.rows[static_cast<size_t>(op)][type_index++] = find_extrema_in_rows<Op, E>), ...);
}

constexpr reduction_fold_kernels make_table() {
  reduction_fold_kernels table{
      .columns = {},
      .rows = {},
      .sum_rows = {sum_rows<f32>, sum_rows<f16>, sum_rows<b16>},
      .transpose_eight_rows = {transpose_eight_rows<f32>, transpose_eight_rows<f16>, transpose_eight_rows<b16>,
                               transpose_eight_rows<integers<int32_t>>, transpose_eight_rows<boolean_bytes>,
                               transpose_eight_rows<f32>}};
  add_sum_kernels<sum>(table, reduction_op::sum);
  add_sum_kernels<sum_of_squares>(table, reduction_op::sum_of_squares);
  add_fold_kernels<sum_of_bf16_squares, f32, f16, b16>(table, reduction_op::sum_of_bf16_squares);
  add_sum_kernels<sum_of_logs>(table, reduction_op::sum_of_logs);
  add_sum_kernels<sum_of_magnitudes>(table, reduction_op::sum_of_magnitudes);
  add_sum_kernels<sum_of_exps>(table, reduction_op::sum_of_exps);
  add_arithmetic_kernels<product>(table, reduction_op::product);
  add_arithmetic_kernels<maximum>(table, reduction_op::maximum);
  add_arithmetic_kernels<minimum>(table, reduction_op::minimum);
  add_fold_kernels<any, f32, f16, b16, integers<int32_t>, boolean_bytes>(table, reduction_op::any);
  add_fold_kernels<all, f32, f16, b16, integers<int32_t>, boolean_bytes>(table, reduction_op::all);
  add_index_kernels<maximum, f32, f16, b16, integers<int32_t>>(table, reduction_op::argmax);
  add_index_kernels<minimum, f32, f16, b16, integers<int32_t>>(table, reduction_op::argmin);
  return table;
}

}  // namespace

constinit const reduction_fold_kernels reduction_fold_table = make_table();

}  // namespace velt::VELT_ISA
