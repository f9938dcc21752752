#include "kernels/reduction/kernel_tables.h"
#include "kernels/reduction/steps.h"
#include "kernels/simd/row_sum.h"

#include <bit>

namespace velt::VELT_ISA {
namespace {

using namespace steps;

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
template <class Step, class E> using accumulator_vector = decltype(Step::transform(loaded_vector<E>(), lanes()));

// Loads the first n elements, and sets the others to 0. Not inlined, because the compiler would duplicate the loops
// around its branches.
template <class E> [[gnu::noinline]] loaded_vector<E> load_partial(const typename E::type* x, size_t n) {
  return E::load(partial_block(x, n).raw);
}

// Calls fold(column, count, load) for blocks of eight columns and `count` rows, where load(k) loads row k of the block.
// Blocks have four rows, so that memory is read nearly in order. With up to eight columns, a single block has all rows.
// Rows are prefetched at least eight rows and 8 KB ahead, since the hardware prefetcher doesn't detect large strides.
template <class E, class F>
void for_each_column_block(const void* in, size_t columns, size_t rows, ptrdiff_t row_stride, F fold) {
  constexpr size_t elements_per_cache_line = 64 / sizeof(typename E::type);
  constexpr std::integral_constant<size_t, 4> rows_per_chunk;
  const auto* row = static_cast<const typename E::type*>(in);
  const size_t tail_columns = columns % 8, full_columns = columns - tail_columns;
  const size_t row_bytes = static_cast<size_t>(std::abs(row_stride)) * sizeof(typename E::type),
               prefetch_rows = std::max<size_t>(2 * rows_per_chunk, 0x2000 / std::max<size_t>(row_bytes, 64));
  // The last columns may be fewer than eight. Loading eight elements is still safe if enough elements of later rows
  // follow, which is not the case in the last `unpadded_rows` rows.
  const size_t unpadded_rows = tail_columns == 0 ? 0
                               : row_stride <= 0 ? rows
                                                 : (7 - tail_columns + size_t(row_stride)) / size_t(row_stride);
  for (size_t count; rows != 0; rows -= count, row += static_cast<ptrdiff_t>(count) * row_stride) {
    const auto element_address = [=](size_t column, size_t k) {
      return row + column + static_cast<ptrdiff_t>(k) * row_stride;
    };
    const auto make_loader = [=](size_t column) {
      return [=](size_t k) { return E::load(element_address(column, k)); };
    };
    const bool is_chunked = columns > 8 && rows >= rows_per_chunk;
    count = is_chunked ? rows_per_chunk : rows;
    const size_t padded_rows = rows - std::min(rows, unpadded_rows),
                 readable_columns = count <= padded_rows ? columns : full_columns;
    for (size_t c = 0; is_chunked && c < readable_columns; c += 8) {
      for (size_t k = 0; c % elements_per_cache_line == 0 && k < rows_per_chunk; ++k)
        __builtin_prefetch(element_address(c, k + prefetch_rows));
      fold(c, rows_per_chunk, make_loader(c));
    }
    for (size_t c = 0; !is_chunked && c < readable_columns; c += 8) fold(c, count, make_loader(c));
    if (readable_columns < columns)
      fold(full_columns, count, [=](size_t k) {
        return k < padded_rows ? E::load(element_address(full_columns, k))
                               : load_partial<E>(element_address(full_columns, k), tail_columns);
      });
  }
}

// Like `for_each_column_block`, but passes the row, too: fold(column, row, count, load). At least seven readable
// elements must follow the last column, since eight elements are always loaded.
template <class E, class F>
void for_each_padded_column_block(const typename E::type* in, size_t columns, size_t rows, ptrdiff_t row_stride,
                                  F fold) {
  constexpr size_t rows_per_chunk = 4, prefetch_elements = 0x2000 / sizeof(*in),
                   elements_per_cache_line = 64 / sizeof(*in);
  for (size_t row = 0; row < rows; row += rows_per_chunk, in += rows_per_chunk * row_stride) {
    const size_t count = std::min(rows_per_chunk, rows - row);
    for (size_t c = 0; c < columns; c += 8) {
      for (size_t k = 0; k < count && c % elements_per_cache_line == 0; ++k)
        __builtin_prefetch(in + c + static_cast<ptrdiff_t>(k) * row_stride + prefetch_elements);
      fold(c, row, count, [=](size_t k) { return E::load(in + c + static_cast<ptrdiff_t>(k) * row_stride); });
    }
  }
}

template <class Step, class E>
void fold_columns(void* accumulators, const void* in, size_t columns, size_t rows, ptrdiff_t row_stride,
                  const fold_args& args);

// Folds the columns of several batch items. Accumulators are stored eight at a time. Values stored after the last
// column of an item are overwritten by the next item.
template <class Step, class E>
[[gnu::noinline]] void fold_column_batch(void* accumulators, const void* in, size_t columns, size_t rows,
                                         ptrdiff_t row_stride, const fold_args& args) {
  using V = accumulator_vector<Step, E>;
  auto* accumulator = static_cast<scalar<V>*>(accumulators);
  const V initial = V::load(accumulator);
  const auto* item = static_cast<const typename E::type*>(in);
  const auto step_parameter = [&](size_t i, size_t column) -> lanes {
    return args.shifts ? lanes::load(args.shifts + i * columns + column) : args.epsilon;
  };
  size_t i = 0;
  const auto fold_interleaved = [&](auto item_count) {
    V partial[item_count];
    std::fill_n(partial, item_count, initial);
    for (size_t k = 0; k < rows; ++k)
      for (size_t j = 0; j < item_count; ++j) {
        const ptrdiff_t offset = static_cast<ptrdiff_t>(j) * args.batch_stride + static_cast<ptrdiff_t>(k) * row_stride;
        partial[j] = Step::combine(partial[j], Step::transform(E::load(item + offset), step_parameter(i + j, 0)));
      }
    for (size_t j = 0; j < item_count; ++j, accumulator += columns) store(accumulator, partial[j]);
    i += item_count, item += static_cast<ptrdiff_t>(item_count) * args.batch_stride;
  };
  const size_t padded_count = args.padded_batch_count();
  // Interleaving four batch items hides the latency of additions. With few rows, the processor overlaps the items
  // anyway.
  while (columns <= 8 && rows > 32 && padded_count - i >= 4) fold_interleaved(std::integral_constant<size_t, 4>{});
  while (columns <= 8 && i < padded_count) fold_interleaved(std::integral_constant<size_t, 1>{});
  for (; i < padded_count; ++i, item += args.batch_stride, accumulator += columns)
    for_each_padded_column_block<E>(item, columns, rows, row_stride,
                                    [&](size_t column, size_t first_row, size_t count, auto load) {
                                      V partial = first_row == 0 ? initial : V::load(accumulator + column);
                                      for (size_t k = 0; k < count; ++k)
                                        partial =
                                            Step::combine(partial, Step::transform(load(k), step_parameter(i, column)));
                                      store(accumulator + column, partial);
                                    });
  for (; i < args.batch_count; ++i, item += args.batch_stride, accumulator += columns) {
    store(accumulator, initial);
    fold_args item_args = args.starting_at(i * columns);
    item_args.batch_count = 1;
    fold_columns<Step, E>(accumulator, item, columns, rows, row_stride, item_args);
  }
}

template <class Step, class E>
void fold_columns(void* accumulators, const void* in, size_t columns, size_t rows, ptrdiff_t row_stride,
                  const fold_args& args) {
  using V = accumulator_vector<Step, E>;
  auto* accumulator = static_cast<scalar<V>*>(accumulators);
  if (args.batch_count > 1) return fold_column_batch<Step, E>(accumulators, in, columns, rows, row_stride, args);
  for_each_column_block<E>(in, columns, rows, row_stride, [=, &args](size_t column, auto count, auto load) {
    const lanes parameter = args.shifts ? lanes::load(args.shifts + column) : lanes(args.epsilon);
    V partial = V::load(accumulator + column);
    for (size_t k = 0; k < count; ++k) partial = Step::combine(partial, Step::transform(load(k), parameter));
    store(accumulator + column, partial);
  });
}

// Folds a row into eight partial results, one for each lane. The length must be a multiple of 8.
template <class Step, class E, class V = accumulator_vector<Step, E>>
V fold_row_into_lanes(const typename E::type* x, size_t length, V initial, lanes parameter) {
  constexpr size_t vector_count = std::is_same_v<V, lanes> && !std::is_base_of_v<order_independent, Step> ? 1 : 4;
  const auto load = [=](size_t i) { return Step::transform(E::load(x + i), parameter); };
  V partials[vector_count];
  for (V& p : partials) p = initial;
  size_t i = 0;
  for (; length - i >= 8 * vector_count; i += 8 * vector_count)
    for (size_t k = 0; k < vector_count; ++k) partials[k] = Step::combine(partials[k], load(i + 8 * k));
  for (size_t k = 1; k < vector_count; ++k) partials[0] = Step::combine(partials[0], partials[k]);
  for (; i < length; i += 8) partials[0] = Step::combine(partials[0], load(i));
  return partials[0];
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
template <class Step, class E>
void fold_rows(void* accumulators, const void* in, size_t row_length, size_t rows, ptrdiff_t row_stride,
               const fold_args& args) {
  using V = accumulator_vector<Step, E>;
  const size_t tail = row_length % 8, full_length = row_length - tail;
  auto* accumulator = static_cast<scalar<V>*>(accumulators);
  const float* shifts = args.shifts;
  const auto* elements = static_cast<const typename E::type*>(in);
  for (size_t n; rows != 0; rows -= n, accumulator += n, elements += static_cast<ptrdiff_t>(n) * row_stride) {
    n = std::min<size_t>(8, rows);
    const auto row_ptr = [=](size_t r) { return elements + static_cast<ptrdiff_t>(r) * row_stride; };
    V partials[8], tail_elements[8];
    for (size_t r = 0; r < 8; ++r) {
      const lanes parameter = shifts && r < n ? shifts[r] : args.epsilon;
      partials[r] = r < n ? fold_row_into_lanes<Step, E>(row_ptr(r), full_length,
                                                         Step::initial_partial_result(V(accumulator[r])), parameter)
                          : partials[0];
      if (tail)
        tail_elements[r] = r < n
                               ? Step::transform(E::load(partial_block(row_ptr(r) + full_length, tail).raw), parameter)
                               : tail_elements[0];
    }
    if (shifts) shifts += n;
    transpose_lanes(partials);
    for (size_t half = 4; half != 0; half /= 2)
      for (size_t k = 0; k < half; ++k) partials[k] = Step::combine(partials[k], partials[k + half]);
    V result = partials[0];
    if (tail) transpose_lanes(tail_elements);
    for (size_t k = 0; k < tail; ++k) result = Step::combine(result, tail_elements[k]);
    // A NaN may come from multiplying an infinite partial product by a partial product that underflowed to 0. The
    // product of all elements may be finite nevertheless, so it is computed again, one element after another.
    if constexpr (std::is_same_v<Step, product> && std::is_same_v<V, lanes>) {
      float products[8];
      result.store(products);
      for (size_t r = 0; r < n; ++r)
        if (products[r] != products[r]) products[r] = sequential_product<E>(row_ptr(r), row_length);
      result = V::load(products);
    }
    store(accumulator, Step::combine(V::load(accumulator), result));
  }
}

// --- Argmax and argmin -----------------------------------------------------------------------------------------------

// Finds the index of the maximum or minimum of each column, for up to `max_fold_columns` columns.
template <class Step, class E>
void find_best_in_columns(void* accumulators, const void* in, size_t columns, size_t rows, ptrdiff_t row_stride,
                          const fold_args& args) {
  using V = loaded_vector<E>;
  auto* const best = static_cast<scalar<V>*>(accumulators);
  uint64_t first_index = args.first_index;
  scalar<V> indices[max_fold_columns + 8];
  const auto update_best = [](V& value, V& index, size_t row, size_t count, auto load) {
    for (size_t k = 0; k < count; ++k) {
      const V x = load(k);
      index = select(Step::is_better(x, value), V(static_cast<scalar<V>>(row + k)), index);
      value = Step::combine(value, x);
    }
  };
  if (args.batch_count > 1) {                // Like `fold_column_batch`, for several batch items, but stores the
                                             // indices in the accumulators.
    const auto* item = static_cast<const typename E::type*>(in);
    const V initial = V::load(best);
    scalar<V>* accumulator = best;
    const size_t padded_count = args.padded_batch_count();
    size_t i = 0;
    for (; i < padded_count; ++i, item += args.batch_stride, accumulator += columns)
      for_each_padded_column_block<E>(item, columns, rows, row_stride,
                                      [&](size_t column, size_t row, size_t count, auto load) {
                                        V value = row == 0 ? initial : V::load(indices + column),
                                          index = row == 0 ? V(0) : V::load(accumulator + column);
                                        update_best(value, index, row, count, load);
                                        value.store(indices + column);
                                        index.store(accumulator + column);
                                      });
    for (; i < args.batch_count; ++i, item += args.batch_stride, accumulator += columns) {
      initial.store(accumulator);
      std::fill_n(args.indices, columns, 0);
      find_best_in_columns<Step, E>(accumulator, item, columns, rows, row_stride, {0, args.indices, 0});
      std::transform(args.indices, args.indices + columns, accumulator,
                     [](uint64_t index) { return static_cast<scalar<V>>(index); });
    }
    return;
  }
  constexpr size_t max_fp32_index = 1 << 20;  // Row numbers below this limit are exact in fp32, so more rows are
                                              // searched in chunks.
  for (; rows != 0;) {
    const size_t chunk_rows = std::min(rows, max_fp32_index);
    std::fill_n(indices, columns + 8, scalar<V>(-1));
    size_t row = 0;
    for_each_column_block<E>(in, columns, chunk_rows, row_stride, [&](size_t column, auto count, auto load) {
      V value = V::load(best + column), index = V::load(indices + column);
      update_best(value, index, row, count, load);
      value.store(best + column);
      index.store(indices + column);
      if (column + 8 >= columns) row += count;
    });
    uint64_t* const out_indices = args.indices;
    for (size_t i = 0; i < columns; ++i) {               // has no branches, so that the compiler vectorizes it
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
template <class E> size_t find_first_equal(const typename E::type* row, size_t row_length, loaded_vector<E> x) {
  const auto is_equal = [=](size_t i) { return bits_as_lanes(E::load(row + i) == x); };
  constexpr size_t min_long_row = 256;
  if (row_length < min_long_row) {
    constexpr float iota[8] = {0, 1, 2, 3, 4, 5, 6, 7};
    lanes indices(min_long_row);
    const auto compare = [&](size_t i) {
      indices = select(is_equal(i), lanes::load(iota) + lanes(static_cast<float>(i)), indices);
    };
    compare(row_length - 8);
    for (size_t i = row_length / 8 * 8; i != 0;) compare(i -= 8);
    float first[8];
    indices.store(first);
    for (size_t half = 4; half != 0; half /= 2)
      for (size_t k = 0; k < half; ++k) first[k] = std::min(first[k], first[k + half]);
    return static_cast<size_t>(first[0]);
  }
  size_t i = 0;
  while (row_length - i >= 32 &&
         mask_bits((is_equal(i) | is_equal(i + 8)) | (is_equal(i + 16) | is_equal(i + 24))) == 0)
    i += 32;
  for (i = std::min(i, row_length - 8);; i = std::min(i + 8, row_length - 8))
    if (const int found = mask_bits(is_equal(i))) return i + static_cast<size_t>(std::countr_zero(unsigned(found)));
}

// Finds the maximum or minimum of each row first, in any order, and then searches for its index.
template <class Step, class E>
void find_best_in_rows(void* accumulators, const void* in, size_t row_length, size_t rows, ptrdiff_t row_stride,
                       const fold_args& args) {
  using V = loaded_vector<E>;
  auto* best = static_cast<scalar<V>*>(accumulators);
  const auto* elements = static_cast<const typename E::type*>(in);
  for (size_t row = 0; row < rows; ++row, ++best, elements += row_stride) {
    if (row_length < 8) {
      find_best_in_columns<Step, E>(best, elements, 1, row_length, 1, {0, args.indices + row, args.first_index});
      continue;
    }
    // The last block of eight elements may overlap the previous one.
    const V partials = fold_row_into_lanes<Step, E>(elements, row_length / 8 * 8, V(*best), 0.0f);
    scalar<V> values[8];
    store(values, Step::combine(partials, E::load(elements + row_length - 8)));
    for (size_t half = 4; half != 0; half /= 2)
      for (size_t k = 0; k < half; ++k)
        values[k] = Step::is_scalar_better(values[k + half], values[k]) ? values[k + half] : values[k];
    if (!Step::is_scalar_better(values[0], *best)) continue;
    *best = values[0];
    args.indices[row] = args.first_index + find_first_equal<E>(elements, row_length, V(values[0]));
  }
}

template <class E> void transpose_eight_rows(void* transposed, const void* const* rows, size_t row_length) {
  auto* out = static_cast<float*>(transposed);  // the elements have 32 bits; int32 elements are moved as floats, too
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

// Enters the kernels of a step into the table, for the element types E, which are in the order of `reduction_element`.
template <class Step, class... E> constexpr void add_fold_kernels(reduction_fold_kernels& table, reduction_step step) {
  size_t element = 0;
  ((table.columns[static_cast<size_t>(step)][element] = fold_columns<Step, E>,
    table.rows[static_cast<size_t>(step)][element++] = fold_rows<Step, E>),
   ...);
}
template <class Step> constexpr void add_arithmetic_kernels(reduction_fold_kernels& table, reduction_step step) {
  add_fold_kernels<Step, f32, f16, b16, integers<int32_t>>(table, step);
}
template <class Step> constexpr void add_sum_kernels(reduction_fold_kernels& table, reduction_step step) {
  constexpr auto element = static_cast<size_t>(reduction_element::precise_fp32);
  add_arithmetic_kernels<Step>(table, step);
  table.columns[static_cast<size_t>(step)][element] = fold_columns<precise<Step>, f32>;
  table.rows[static_cast<size_t>(step)][element] = fold_rows<precise<Step>, f32>;
}
template <class Step, class... E> constexpr void add_index_kernels(reduction_fold_kernels& table, reduction_step step) {
  size_t element = 0;
  ((table.columns[static_cast<size_t>(step)][element] = find_best_in_columns<Step, E>,
    table.rows[static_cast<size_t>(step)][element++] = find_best_in_rows<Step, E>), ...);
}

constexpr reduction_fold_kernels make_table() {
  reduction_fold_kernels table{
      .columns = {},
      .rows = {},
      .sum_rows = {sum_rows<f32>, sum_rows<f16>, sum_rows<b16>},
      .transpose_eight_rows = {transpose_eight_rows<f32>, transpose_eight_rows<f16>, transpose_eight_rows<b16>,
                               transpose_eight_rows<integers<int32_t>>, transpose_eight_rows<boolean_bytes>,
                               transpose_eight_rows<f32>}};
  add_sum_kernels<sum>(table, reduction_step::sum);
  add_sum_kernels<squares>(table, reduction_step::squares);
  add_fold_kernels<squares_in_bf16, f32, f16, b16>(table, reduction_step::squares_in_bf16);
  add_sum_kernels<logarithms>(table, reduction_step::logarithms);
  add_sum_kernels<magnitudes>(table, reduction_step::magnitudes);
  add_sum_kernels<exponentials>(table, reduction_step::exponentials);
  add_arithmetic_kernels<product>(table, reduction_step::product);
  add_arithmetic_kernels<maximum>(table, reduction_step::maximum);
  add_arithmetic_kernels<minimum>(table, reduction_step::minimum);
  add_fold_kernels<any, f32, f16, b16, integers<int32_t>, boolean_bytes>(table, reduction_step::any);
  add_fold_kernels<all, f32, f16, b16, integers<int32_t>, boolean_bytes>(table, reduction_step::all);
  add_index_kernels<maximum, f32, f16, b16, integers<int32_t>>(table, reduction_step::argmax);
  add_index_kernels<minimum, f32, f16, b16, integers<int32_t>>(table, reduction_step::argmin);
  return table;
}

}  // namespace

constinit const reduction_fold_kernels reduction_fold_table = make_table();

}  // namespace velt::VELT_ISA
