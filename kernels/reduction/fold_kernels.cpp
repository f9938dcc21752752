#include "kernels/reduction/kernel_tables.h"
#include "kernels/reduction/reduction_ops.h"
#include "kernels/simd/elementwise.h"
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

// Transposes eight vectors of eight elements. Always inlined, like `fold_eight_rows`: calls would take up to 10 % of the
// time for short rows.
[[gnu::always_inline]] inline void transpose_lanes(lanes (&x)[8]) { transpose(x); }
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

// Returns for how many of the last rows it isn't safe to load eight elements from column `columns - tail_columns` on,
// because fewer than eight readable elements follow.
inline size_t count_partial_load_rows(size_t tail_columns, size_t rows, ptrdiff_t row_stride) {
  if (tail_columns == 0) return 0;
  if (row_stride <= 0) return rows;
  const auto stride = static_cast<size_t>(row_stride);
  return (7 - tail_columns + stride) / stride;
}

// Splits rows into blocks of eight columns, and calls fold_block(column, row_count, load_row) for each block, where
// load_row(k) returns row k of the block. Blocks have four rows, so that memory is read nearly in order. With 20
// columns and 5 rows, the blocks have these elements, in this order:
//
//   rows 0 to 3: columns 0 to 7, 8 to 15, 16 to 19
//   row 4:       columns 0 to 7, 8 to 15, 16 to 19
//
// With up to eight columns, a single block has all rows. Rows are prefetched at least eight rows and 8 KB ahead, since
// the hardware prefetcher doesn't detect large strides.
//
// The last block, with fewer than eight columns, is loaded like a full one if eight readable elements follow in all of
// its rows. Then all columns are `full_load_columns`. Otherwise, this block is folded separately.
template <class E, class F>
void for_each_column_block(const void* in, size_t columns, size_t rows, ptrdiff_t row_stride, F fold_block) {
  constexpr size_t elements_per_cache_line = 64 / sizeof(typename E::type), min_prefetch_bytes = 0x2000;
  constexpr std::integral_constant<size_t, 4> rows_per_chunk;
  const auto* row = static_cast<const typename E::type*>(in);
  const size_t tail_columns = columns % 8, full_columns = columns - tail_columns;
  const size_t row_bytes = static_cast<size_t>(std::abs(row_stride)) * sizeof(typename E::type);
  const size_t prefetch_rows =
      std::max<size_t>(2 * rows_per_chunk, min_prefetch_bytes / std::max<size_t>(row_bytes, 64));
  // Only in the last `partial_load_rows` rows, a load of eight elements could exceed the readable memory. In other
  // rows, it reads elements of the next row. With a negative stride, all rows need partial loads.
  const size_t partial_load_rows = count_partial_load_rows(tail_columns, rows, row_stride);
  while (rows != 0) {
    const auto element_address = [=](size_t column, size_t k) {
      return row + column + static_cast<ptrdiff_t>(k) * row_stride;
    };
    const auto make_loader = [=](size_t column) {
      return [=](size_t k) { return E::load(element_address(column, k)); };
    };
    const bool has_four_rows = columns > 8 && rows >= rows_per_chunk;      // decides which of the loops below runs
    const size_t chunk_rows = has_four_rows ? rows_per_chunk : rows;
    const size_t full_load_rows = rows - std::min(rows, partial_load_rows);
    const size_t full_load_columns = chunk_rows <= full_load_rows ? columns : full_columns;
    // Folds the columns that can be loaded eight at a time. Only one of these loops runs. The first one has a constant
    // row count, so the compiler unrolls `fold_block`.
    for (size_t c = 0; has_four_rows && c < full_load_columns; c += 8) {
      for (size_t k = 0; c % elements_per_cache_line == 0 && k < rows_per_chunk; ++k)
        __builtin_prefetch(element_address(c, k + prefetch_rows));
      fold_block(c, rows_per_chunk, make_loader(c));
    }
    for (size_t c = 0; !has_four_rows && c < full_load_columns; c += 8) fold_block(c, chunk_rows, make_loader(c));
    // The other columns are an incomplete block, of which some rows need partial loads.
    if (full_load_columns < columns)
      fold_block(full_columns, chunk_rows, [=](size_t k) {
        return k < full_load_rows ? E::load(element_address(full_columns, k))
                                  : load_partial<E>(element_address(full_columns, k), tail_columns);
      });
    rows -= chunk_rows;
    row += static_cast<ptrdiff_t>(chunk_rows) * row_stride;
  }
}

// Splits a matrix into blocks of up to four rows and eight columns, and calls fold_block(column, first_row, row_count,
// load_row) for each block, where load_row(k) returns row k of the block. Always loads eight elements, so at least
// seven readable elements must follow the last column. Prefetches each cache line 8 KB ahead.
template <class E, class F>
void for_each_padded_column_block(const typename E::type* in, size_t columns, size_t rows, ptrdiff_t row_stride,
                                  F fold_block) {
  constexpr size_t prefetch_elements = 0x2000 / sizeof(*in), elements_per_cache_line = 64 / sizeof(*in);
  const auto process_rows = [&](size_t row, auto row_count) {
    const typename E::type* const first_row = in + static_cast<ptrdiff_t>(row) * row_stride;
    for (size_t c = 0; c < columns; c += 8) {
      const auto element_address = [=](size_t k) { return first_row + c + static_cast<ptrdiff_t>(k) * row_stride; };
      if (c % elements_per_cache_line == 0)
        for (size_t k = 0; k < row_count; ++k) __builtin_prefetch(element_address(k) + prefetch_elements);
      fold_block(c, row, row_count, [=](size_t k) { return E::load(element_address(k)); });
    }
  };
  constexpr std::integral_constant<size_t, 4> rows_per_chunk;            // a constant, so that loops are unrolled
  size_t row = 0;
  for (; rows - row >= rows_per_chunk; row += rows_per_chunk) process_rows(row, rows_per_chunk);
  if (row < rows) process_rows(row, rows - row);
}

template <class Op, class E>
void fold_columns(void* accumulators, const void* in, size_t columns, size_t rows, ptrdiff_t row_stride,
                  const fold_args& args);

// Returns the second argument of `transform` for the columns from `first_accumulator` on.
inline lanes load_op_parameter(const fold_args& args, size_t first_accumulator) {
  return args.exp_shifts ? lanes::load(args.exp_shifts + first_accumulator) : lanes(args.epsilon);
}

// Folds `item_count` successive batch items with up to eight columns each, row by row. Stores eight accumulators for
// each item: those after the last column are overwritten by the next item.
template <class Op, class E, size_t item_count, class V>
void fold_narrow_items(scalar<V>* accumulators, const typename E::type* in, size_t first_item, size_t columns,
                       size_t rows, ptrdiff_t row_stride, V initial_accumulators, const fold_args& args) {
  V partial_results[item_count];
  std::fill_n(partial_results, item_count, initial_accumulators);
  // Unrolled, because the loop is so short that its speed would depend on its address.
#pragma GCC unroll 4
  for (size_t k = 0; k < rows; ++k) {
    for (size_t j = 0; j < item_count; ++j) {
      const lanes op_parameter = load_op_parameter(args, (first_item + j) * columns);
      const auto elements = E::load(in + static_cast<ptrdiff_t>(j) * args.batch_stride);
      partial_results[j] = Op::combine(partial_results[j], Op::transform(elements, op_parameter));
    }
    in += row_stride;
  }
  for (size_t j = 0; j < item_count; ++j) store(accumulators + j * columns, partial_results[j]);
}

// Folds the columns of several batch items, in one of these ways:
// - Up to eight columns fit into a vector, so the accumulators of an item stay in a register.
// - Wider items are folded in blocks of eight columns, with accumulators in memory.
// - The last items are folded one by one, because too few elements follow them to load eight at a time.
// Always stores eight accumulators: those after the last column of an item are overwritten by the next item.
template <class Op, class E>
[[gnu::noinline]] void fold_column_batch(void* accumulators, const void* in, size_t columns, size_t rows,
                                         ptrdiff_t row_stride, const fold_args& args) {
  using V = accumulator_vector<Op, E>;
  auto* accumulator = static_cast<scalar<V>*>(accumulators);
  const V initial_accumulators = V::load(accumulator);   // all accumulators start with the same value
  const auto* item_elements = static_cast<const typename E::type*>(in);
  const size_t padded_items = args.padded_item_count();  // items whose columns can all be loaded eight at a time
  size_t item = 0;
  if (columns <= 8) {
    // Interleaving four batch items hides the latency of additions. With few rows, the processor overlaps the items
    // anyway.
    constexpr size_t min_interleaved_rows = 33;
    for (; rows >= min_interleaved_rows && padded_items - item >= 4; item += 4) {
      fold_narrow_items<Op, E, 4>(accumulator, item_elements, item, columns, rows, row_stride, initial_accumulators,
                                  args);
      item_elements += 4 * args.batch_stride;
      accumulator += 4 * columns;
    }
    for (; item < padded_items; ++item) {
      fold_narrow_items<Op, E, 1>(accumulator, item_elements, item, columns, rows, row_stride, initial_accumulators,
                                  args);
      item_elements += args.batch_stride;
      accumulator += columns;
    }
  }
  for (; item < padded_items; ++item) {
    const auto fold_block = [&](size_t column, size_t first_row, auto row_count, auto load_row) {
      const lanes op_parameter = load_op_parameter(args, item * columns + column);
      V partial_result = first_row == 0 ? initial_accumulators : V::load(accumulator + column);
      for (size_t k = 0; k < row_count; ++k)
        partial_result = Op::combine(partial_result, Op::transform(load_row(k), op_parameter));
      store(accumulator + column, partial_result);
    };
    for_each_padded_column_block<E>(item_elements, columns, rows, row_stride, fold_block);
    item_elements += args.batch_stride;
    accumulator += columns;
  }
  for (; item < args.batch_count; ++item) {
    store(accumulator, initial_accumulators);
    fold_args item_args = args.starting_at_group(item * columns);
    item_args.batch_count = 1;
    fold_columns<Op, E>(accumulator, item_elements, columns, rows, row_stride, item_args);
    item_elements += args.batch_stride;
    accumulator += columns;
  }
}

// Describes operations whose terms take much longer to compute than to add: `compute` has the formula of the terms, and
// `sum` adds them. The vectors of `fold_columns` are too short for such formulas.
template <class Op> struct slow_terms { static constexpr bool exist = false; };
template <class Op> struct terms_of_sum {
  static constexpr bool exist = true;
  using compute = Op;
  using sum = reduction_ops::sum;
};
template <> struct slow_terms<sum_of_exps> : terms_of_sum<sum_of_exps> {};
template <> struct slow_terms<sum_of_logs> : terms_of_sum<sum_of_logs> {};
template <class Op> struct slow_terms<precise<Op>> : slow_terms<Op> { using sum = precise<reduction_ops::sum>; };

constexpr size_t max_slow_terms = 4096;          // that are computed at a time, so that they stay in L1
static_assert(max_slow_terms >= max_fold_columns);

template <class Op, class E> void compute_slow_terms(float* terms, const typename E::type* x, size_t n, float epsilon) {
  const auto compute = [=]<class V>(V elements) { return slow_terms<Op>::compute::transform(elements, V(epsilon)); };
  transform_unrolled_blocks<f32>(terms, n, compute, contiguous_reader<E>{x});
}

// Does the same as `fold_columns`, but computes the terms of many contiguous elements before it adds them.
template <class Op, class E>
void sum_slow_terms(void* accumulators, const typename E::type* in, size_t columns, size_t rows, ptrdiff_t row_stride,
                    float epsilon) {
  alignas(64) float terms[max_slow_terms];
  constexpr fold_args single_matrix{};
  const auto packed_stride = static_cast<ptrdiff_t>(columns);
  const size_t max_rows = max_slow_terms / columns;
  for (size_t row = 0; row < rows; row += max_rows) {
    const size_t row_count = std::min(max_rows, rows - row);
    const typename E::type* const first_row = in + static_cast<ptrdiff_t>(row) * row_stride;
    if (row_stride == packed_stride) {
      compute_slow_terms<Op, E>(terms, first_row, row_count * columns, epsilon);
    } else {
      for (size_t k = 0; k < row_count; ++k)
        compute_slow_terms<Op, E>(terms + k * columns, first_row + static_cast<ptrdiff_t>(k) * row_stride, columns,
                                  epsilon);
    }
    fold_columns<typename slow_terms<Op>::sum, f32>(accumulators, terms, columns, row_count, packed_stride,
                                                    single_matrix);
  }
}

// Does the same as `fold_column_batch`. The items must be contiguous in memory, and not empty.
template <class Op, class E>
void sum_slow_terms_of_batch(void* accumulators, const typename E::type* in, size_t columns, size_t rows,
                             const fold_args& args) {
  using V = accumulator_vector<Op, E>;
  auto* accumulator = static_cast<scalar<V>*>(accumulators);
  const V initial_accumulators = V::load(accumulator);   // all accumulators start with the same value
  const auto packed_stride = static_cast<ptrdiff_t>(columns);
  const size_t item_size = rows * columns;
  const size_t max_items = std::max<size_t>(1, max_slow_terms / item_size);
  size_t remaining_items = args.batch_count;
  while (remaining_items != 0) {
    const size_t item_count = std::min(remaining_items, max_items);
    store(accumulator, initial_accumulators);            // the last call may have overwritten seven of them
    if (item_count == 1) {
      sum_slow_terms<Op, E>(accumulator, in, columns, rows, packed_stride, args.epsilon);
    } else {
      alignas(64) float terms[max_slow_terms];
      compute_slow_terms<Op, E>(terms, in, item_count * item_size, args.epsilon);
      const fold_args batch = {.batch_count = item_count, .batch_stride = static_cast<ptrdiff_t>(item_size)};
      fold_columns<typename slow_terms<Op>::sum, f32>(accumulator, terms, columns, rows, packed_stride, batch);
    }
    in += item_count * item_size;
    accumulator += item_count * columns;
    remaining_items -= item_count;
  }
}

// Calls `sum_slow_terms` or `sum_slow_terms_of_batch` if the terms of `Op` are slow to compute, and many of them are
// contiguous. Otherwise does nothing and returns false.
template <class Op, class E>
bool try_sum_slow_terms(void* accumulators, const void* in, size_t columns, size_t rows, ptrdiff_t row_stride,
                        const fold_args& args) {
  if constexpr (slow_terms<Op>::exist && !std::is_same_v<E, integers<int32_t>>) {
    constexpr size_t min_terms = 256, min_strided_columns = 16;          // fewer take longer in this way (measured)
    if (args.exp_shifts || rows * columns * args.batch_count < min_terms) return false;
    const auto* const elements = static_cast<const typename E::type*>(in);
    const bool are_rows_contiguous = row_stride == static_cast<ptrdiff_t>(columns);
    if (args.batch_count > 1) {
      const bool are_items_contiguous =
          are_rows_contiguous && args.batch_stride == static_cast<ptrdiff_t>(rows * columns);
      if (are_items_contiguous) sum_slow_terms_of_batch<Op, E>(accumulators, elements, columns, rows, args);
      return are_items_contiguous;
    }
    if (!are_rows_contiguous && columns < min_strided_columns) return false;
    sum_slow_terms<Op, E>(accumulators, elements, columns, rows, row_stride, args.epsilon);
    return true;
  }
  return false;
}

// Folds each column of a matrix into its accumulator, row by row, and eight columns at a time. `Op::transform` converts
// an element to a term, such as its square, and `Op::combine` adds the term to the accumulator, for example.
// `op_parameter` is the second argument of `transform` (see reduction_ops.h). Always stores eight accumulators at a
// time, so up to seven after the last column are overwritten.
template <class Op, class E>
void fold_columns(void* accumulators, const void* in, size_t columns, size_t rows, ptrdiff_t row_stride,
                  const fold_args& args) {
  if (try_sum_slow_terms<Op, E>(accumulators, in, columns, rows, row_stride, args)) return;
  if (args.batch_count > 1) return fold_column_batch<Op, E>(accumulators, in, columns, rows, row_stride, args);
  using V = accumulator_vector<Op, E>;
  auto* accumulator = static_cast<scalar<V>*>(accumulators);
  for_each_column_block<E>(in, columns, rows, row_stride, [=, &args](size_t column, auto count, auto load_row) {
    const lanes op_parameter = load_op_parameter(args, column);
    V partial_result = V::load(accumulator + column);
    for (size_t k = 0; k < count; ++k)
      partial_result = Op::combine(partial_result, Op::transform(load_row(k), op_parameter));
    store(accumulator + column, partial_result);
  });
}

// Folds a row into eight partial results, one for each lane. The length must be a multiple of 8.
template <class Op, class E, class V = accumulator_vector<Op, E>>
V fold_row_into_lanes(const typename E::type* x, size_t length, V initial, float op_parameter) {
  // Four vectors hide the latency of `combine`. fp32 sums are always added in the order of a single one.
  constexpr size_t vector_count = std::is_same_v<V, lanes> && !std::is_base_of_v<order_independent, Op> ? 1 : 4;
  const auto load = [=](size_t i) { return Op::transform(E::load(x + i), lanes(op_parameter)); };
  V partial_results[vector_count];
  for (V& p : partial_results) p = initial;
  size_t i = 0;
  // Computes many exponentials at a time, and adds them in the same order as the loops below.
  if constexpr (std::is_same_v<V, lanes> && std::is_same_v<Op, sum_of_exps>) {
    constexpr size_t block_length = lane_count<unrolled_lanes>;
    const contiguous_reader<E> elements{x};
    for (; length - i >= block_length; i += block_length) {
      float exponentials[block_length];
      Op::transform(load_blocks<unrolled_lanes>(elements, i), unrolled_lanes(op_parameter)).store(exponentials);
      for (size_t k = 0; k < block_length; k += 8)
        partial_results[0] = partial_results[0] + lanes::load(exponentials + k);
    }
  }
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

// Combines eight vectors as ((0 + 4) + (2 + 6)) + ((1 + 5) + (3 + 7)).
template <class Op, class V> V combine_vectors(V (&x)[8]) {
  for (size_t half_count = 4; half_count != 0; half_count /= 2)
    for (size_t k = 0; k < half_count; ++k) x[k] = Op::combine(x[k], x[k + half_count]);
  return x[0];
}

// Computes the products that are NaN again, one element after another. A NaN may come from multiplying an infinite
// partial product by a partial product that underflowed to 0, although the product of all elements is finite.
// row_ptr(r) returns row r.
template <class E, class RowPtr>
[[gnu::always_inline]] inline lanes recompute_nan_products(lanes row_products, size_t row_count, size_t row_length,
                                                           const RowPtr& row_ptr) {
  float products[8];
  row_products.store(products);
  for (size_t r = 0; r < row_count; ++r) {
    const bool is_nan = products[r] != products[r];
    if (is_nan) products[r] = sequential_product<E>(row_ptr(r), row_length);
  }
  return lanes::load(products);
}

// Folds up to eight rows. For sums of rows with 18 elements, these are the steps:
// 1. The first 16 elements of each row are folded into a vector: lane k gets x[k] + x[k + 8].
// 2. The vectors of all rows are transposed, so that each row is a lane, and then added up.
// 3. The last two elements of all rows are transposed, too, and added one after the other.
// 4. The sums are added to the accumulators. Therefore, partial sums begin with 0, and partial products with 1. Maxima
//    can begin with the accumulator (`initial_partial_result`).
// Lanes without a row repeat the first row, and the function writes eight accumulators.
template <class Op, class E>
[[gnu::always_inline]] inline void fold_eight_rows(scalar<accumulator_vector<Op, E>>* accumulators,
                                                   const typename E::type* in, size_t row_length, size_t row_count,
                                                   ptrdiff_t row_stride, float epsilon, const float* exp_shifts) {
  using V = accumulator_vector<Op, E>;
  const size_t tail_length = row_length % 8, full_length = row_length - tail_length;
  const auto row_ptr = [=](size_t r) { return in + static_cast<ptrdiff_t>(r) * row_stride; };
  const auto op_parameter = [=](size_t r) { return exp_shifts ? exp_shifts[r] : epsilon; };
  const auto fold_full_blocks = [&](size_t r) {
    const V initial_result = Op::initial_partial_result(V(accumulators[r]));
    return fold_row_into_lanes<Op, E>(row_ptr(r), full_length, initial_result, op_parameter(r));
  };
  // `V partial_results[8] = {}` would clear the memory with a string instruction, which takes longer than a short row.
  V partial_results[8];
  partial_results[0] = fold_full_blocks(0);
  for (size_t r = 1; r < 8; ++r) partial_results[r] = r < row_count ? fold_full_blocks(r) : partial_results[0];
  transpose_lanes(partial_results);
  V result = combine_vectors<Op>(partial_results);
  if (tail_length != 0) {
    const auto load_tail = [&](size_t r) {
      return Op::transform(E::load(partial_block(row_ptr(r) + full_length, tail_length).raw), lanes(op_parameter(r)));
    };
    V tail_elements[8];
    tail_elements[0] = load_tail(0);
    for (size_t r = 1; r < 8; ++r) tail_elements[r] = r < row_count ? load_tail(r) : tail_elements[0];
    transpose_lanes(tail_elements);
    for (size_t k = 0; k < tail_length; ++k) result = Op::combine(result, tail_elements[k]);
  }
  // An infinite partial product times one that underflowed to 0 is NaN. In double precision, this hardly ever happens.
  constexpr bool is_fp32_product = std::is_same_v<Op, product> && std::is_same_v<V, lanes>;
  if constexpr (is_fp32_product) result = recompute_nan_products<E>(result, row_count, row_length, row_ptr);
  store(accumulators, Op::combine(V::load(accumulators), result));
}

// Folds each row of contiguous elements into its accumulator, eight rows at a time. `exp_shifts` is null, or has a
// value for each row that is subtracted from its elements before the exponential.
template <class Op, class E>
void fold_rows(void* accumulators, const void* in, size_t row_length, size_t rows, ptrdiff_t row_stride,
               const fold_args& args) {
  auto* accumulator = static_cast<scalar<accumulator_vector<Op, E>>*>(accumulators);
  const auto* elements = static_cast<const typename E::type*>(in);
  const float* exp_shifts = args.exp_shifts;
  while (rows != 0) {
    const size_t row_count = std::min<size_t>(8, rows);
    fold_eight_rows<Op, E>(accumulator, elements, row_length, row_count, row_stride, args.epsilon, exp_shifts);
    accumulator += row_count;
    elements += static_cast<ptrdiff_t>(row_count) * row_stride;
    if (exp_shifts) exp_shifts += row_count;
    rows -= row_count;
  }
}

// --- Argmax and argmin -----------------------------------------------------------------------------------------------

// Updates the best value of each lane and its row number with the rows from `first_row` on. load_row(k) returns row
// first_row + k.
template <class Op, class V, class F>
void update_best(V& best_value, V& best_row, size_t first_row, size_t row_count, F load_row) {
  for (size_t k = 0; k < row_count; ++k) {
    const V x = load_row(k);
    best_row = select(Op::is_better(x, best_value), V(static_cast<scalar<V>>(first_row + k)), best_row);
    best_value = Op::combine(best_value, x);
  }
}

// Finds the index of the maximum or minimum of each column, for up to `max_fold_columns` columns, and writes it to
// `args.indices`. `accumulators` has the best value of each column so far, and the index of a column is only replaced
// if a better value is found. `args.first_index` is the index of the first row.
template <class Op, class E>
void find_extrema_in_item(void* accumulators, const void* in, size_t columns, size_t rows, ptrdiff_t row_stride,
                          const fold_args& args) {
  using V = loaded_vector<E>;
  // Row indices up to this limit are exact in fp32. Longer columns are searched in chunks.
  constexpr size_t max_fp32_index = 1 << 20;
  auto* const best_values = static_cast<scalar<V>*>(accumulators);
  uint64_t first_index = args.first_index;
  scalar<V> best_rows[max_fold_columns + 8];           // -1 if the best value isn't in the current chunk
  while (rows != 0) {
    const size_t chunk_rows = std::min(rows, max_fp32_index);
    std::fill_n(best_rows, columns + 8, scalar<V>(-1));
    size_t first_row = 0;
    for_each_column_block<E>(in, columns, chunk_rows, row_stride, [&](size_t column, auto row_count, auto load_row) {
      V best_value = V::load(best_values + column), best_row = V::load(best_rows + column);
      update_best<Op>(best_value, best_row, first_row, row_count, load_row);
      best_value.store(best_values + column);
      best_row.store(best_rows + column);
      const bool is_last_block_of_rows = column + 8 >= columns;
      if (is_last_block_of_rows) first_row += row_count;
    });
    uint64_t* const out_indices = args.indices;
    for (size_t i = 0; i < columns; ++i) {               // without branches, so that the compiler vectorizes the loop
      const auto row = static_cast<int32_t>(best_rows[i]);
      out_indices[i] = row >= 0 ? first_index + static_cast<uint64_t>(row) : out_indices[i];
    }
    in = static_cast<const typename E::type*>(in) + static_cast<ptrdiff_t>(chunk_rows) * row_stride;
    first_index += chunk_rows;
    rows -= chunk_rows;
  }
}

// Searches the columns of several batch items, and stores the indices in the accumulators. Items are small (see
// `has_small_batch_items`), so fp32 accumulators represent all indices exactly. `args.indices` is a buffer for one
// item.
template <class Op, class E>
void find_extrema_in_batch(void* accumulators, const void* in, size_t columns, size_t rows, ptrdiff_t row_stride,
                           const fold_args& args) {
  using V = loaded_vector<E>;
  auto* accumulator = static_cast<scalar<V>*>(accumulators);
  const V initial_values = V::load(accumulator);
  const auto* item_elements = static_cast<const typename E::type*>(in);
  scalar<V> best_values[max_fold_columns + 8];         // of one batch item
  const size_t padded_items = args.padded_item_count();
  size_t item = 0;
  for (; item < padded_items; ++item) {
    const auto search_block = [&](size_t column, size_t first_row, size_t row_count, auto load_row) {
      V best_value = first_row == 0 ? initial_values : V::load(best_values + column);
      V best_row = first_row == 0 ? V(0) : V::load(accumulator + column);
      update_best<Op>(best_value, best_row, first_row, row_count, load_row);
      best_value.store(best_values + column);
      best_row.store(accumulator + column);
    };
    for_each_padded_column_block<E>(item_elements, columns, rows, row_stride, search_block);
    item_elements += args.batch_stride;
    accumulator += columns;
  }
  // Too few elements follow the last items to load eight at a time.
  for (; item < args.batch_count; ++item) {
    initial_values.store(accumulator);
    std::fill_n(args.indices, columns, 0);
    find_extrema_in_item<Op, E>(accumulator, item_elements, columns, rows, row_stride, {.indices = args.indices});
    std::transform(args.indices, args.indices + columns, accumulator,
                   [](uint64_t index) { return static_cast<scalar<V>>(index); });
    item_elements += args.batch_stride;
    accumulator += columns;
  }
}

template <class Op, class E>
void find_extrema_in_columns(void* accumulators, const void* in, size_t columns, size_t rows, ptrdiff_t row_stride,
                             const fold_args& args) {
  if (args.batch_count > 1) find_extrema_in_batch<Op, E>(accumulators, in, columns, rows, row_stride, args);
  else find_extrema_in_item<Op, E>(accumulators, in, columns, rows, row_stride, args);
}

inline lanes bits_as_lanes(lanes x) { return x; }
inline lanes bits_as_lanes(int_lanes x) { return from_bits(x); }

constexpr size_t min_long_row = 256;

// Returns the index of the first element for which `compare_block` returns true, in a row of less than `min_long_row`
// elements. compare_block(i) compares eight elements from index i on. Compares all elements, from the last to the
// first: stopping at the match would cost a branch misprediction, which takes longer.
template <class F> size_t find_first_match_in_short_row(size_t row_length, F compare_block) {
  constexpr float iota[8] = {0, 1, 2, 3, 4, 5, 6, 7};
  lanes first_matches(min_long_row);
  const auto update_first_matches = [&](size_t i) {
    first_matches = select(compare_block(i), lanes::load(iota) + lanes(static_cast<float>(i)), first_matches);
  };
  update_first_matches(row_length - 8);
  for (size_t block = row_length / 8; block != 0; --block) update_first_matches((block - 1) * 8);
  float lane_indices[8];
  first_matches.store(lane_indices);
  for (size_t half_count = 4; half_count != 0; half_count /= 2)
    for (size_t k = 0; k < half_count; ++k) lane_indices[k] = std::min(lane_indices[k], lane_indices[k + half_count]);
  return static_cast<size_t>(lane_indices[0]);
}

// Returns the index of the first element that equals `value`. The row must contain `value`, and have at least eight
// elements.
template <class E> size_t find_first_equal(const typename E::type* row, size_t row_length, loaded_vector<E> value) {
  const auto compare_block = [=](size_t i) { return bits_as_lanes(E::load(row + i) == value); };
  if (row_length < min_long_row) return find_first_match_in_short_row(row_length, compare_block);
  // Searches from the start until the match, first in steps of four blocks.
  size_t i = 0;
  for (; row_length - i >= 32; i += 32) {
    const lanes matches = (compare_block(i) | compare_block(i + 8)) | (compare_block(i + 16) | compare_block(i + 24));
    if (mask_bits(matches) != 0) break;
  }
  while (true) {
    const size_t block = std::min(i, row_length - 8);    // the last block may overlap the previous one
    const int match_mask = mask_bits(compare_block(block));
    if (match_mask != 0) return block + static_cast<size_t>(std::countr_zero(static_cast<unsigned>(match_mask)));
    i += 8;
  }
}

// Returns the best of eight values.
template <class Op, class T> T find_best_value(T (&values)[8]) {
  for (size_t half_count = 4; half_count != 0; half_count /= 2)
    for (size_t k = 0; k < half_count; ++k) {
      const T other = values[k + half_count];
      if (Op::is_scalar_better(other, values[k])) values[k] = other;
    }
  return values[0];
}

// Finds the maximum or minimum of each row, and then the index of the first element that equals it. Accumulators have
// the best values of earlier calls. They and `args.indices` only change for rows with a better value.
template <class Op, class E>
void find_extrema_in_rows(void* accumulators, const void* in, size_t row_length, size_t rows, ptrdiff_t row_stride,
                          const fold_args& args) {
  using V = loaded_vector<E>;
  auto* const accumulator = static_cast<scalar<V>*>(accumulators);
  const auto* elements = static_cast<const typename E::type*>(in);
  for (size_t row = 0; row < rows; ++row, elements += row_stride) {
    if (row_length < 8) {
      // Searches the row as if it were a single column.
      constexpr size_t column_count = 1;
      constexpr ptrdiff_t element_stride = 1;
      const fold_args row_args = {.indices = args.indices + row, .first_index = args.first_index};
      find_extrema_in_item<Op, E>(accumulator + row, elements, column_count, row_length, element_stride, row_args);
      continue;
    }
    const scalar<V> previous_best = accumulator[row];
    constexpr float unused_op_parameter = 0;
    // The last block of eight elements may overlap the previous one.
    const V partial_results =
        fold_row_into_lanes<Op, E>(elements, row_length / 8 * 8, V(previous_best), unused_op_parameter);
    scalar<V> lane_results[8];
    store(lane_results, Op::combine(partial_results, E::load(elements + row_length - 8)));
    const scalar<V> best = find_best_value<Op>(lane_results);
    if (!Op::is_scalar_better(best, previous_best)) continue;
    accumulator[row] = best;
    args.indices[row] = args.first_index + find_first_equal<E>(elements, row_length, V(best));
  }
}

// Transposes eight rows, and converts their elements to fp32 or int32: transposed[8 * i + k] is element i of row k.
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
    // Always stores all eight vectors: GCC would turn a loop with `count` into a copy with a slow `rep movsq`.
    for (size_t k = 0; k < 8; ++k) block[k].store(out + (i + k) * 8);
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
  constexpr reduction_fold_kernels::fold_columns column_kernels[] = {fold_columns<Op, E>...};
  constexpr reduction_fold_kernels::fold_rows row_kernels[] = {fold_rows<Op, E>...};
  std::ranges::copy(column_kernels, table.columns[static_cast<size_t>(op)]);
  std::ranges::copy(row_kernels, table.rows[static_cast<size_t>(op)]);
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
  constexpr reduction_fold_kernels::fold_columns column_kernels[] = {find_extrema_in_columns<Op, E>...};
  constexpr reduction_fold_kernels::fold_rows row_kernels[] = {find_extrema_in_rows<Op, E>...};
  std::ranges::copy(column_kernels, table.columns[static_cast<size_t>(op)]);
  std::ranges::copy(row_kernels, table.rows[static_cast<size_t>(op)]);
}

// Returns the table of kernels. `add_sum_kernels` also adds kernels that sum in double precision.
constexpr reduction_fold_kernels make_table() {
  reduction_fold_kernels table{
      .columns = {},
      .rows = {},
      .sum_rows = {sum_rows<f32>, sum_rows<f16>, sum_rows<b16>},
      // in the order of `reduction_element_type`, whose last value is `precise_fp32`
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
