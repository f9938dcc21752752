#include "kernels/reduction/kernel_tables.h"
#include "kernels/simd/double_lanes.h"
#include "kernels/simd/elementwise.h"
#include "kernels/simd/shuffle.h"

#include <utility>

namespace velt::VELT_ISA {
namespace {

inline void transpose_block(lanes (&block)[8]) { transpose(block); }
inline void transpose_block(int_lanes (&block)[8]) {
  lanes bits[8];
  for (size_t k = 0; k < 8; ++k) bits[k] = from_bits(block[k]);
  transpose(bits);
  for (size_t k = 0; k < 8; ++k) block[k] = bits_of(bits[k]);
}

// Eight running sums in double precision, for fp32 elements.
struct precise_lanes {
  double_lanes v;
  void store(double* sums) const { velt::VELT_ISA::store(sums, v); }
};
inline lanes load_sums(const float* sums) { return lanes::load(sums); }
inline int_lanes load_sums(const int32_t* sums) { return int_lanes::load(sums); }
inline precise_lanes load_sums(const double* sums) { return {double_lanes::load(sums)}; }

// Adds x to the running sum. Returns the new sum or, if `exclusive`, the previous one.
template <class V> V add_to_running_sum(V& sum, V x, bool exclusive) {
  if (exclusive) return std::exchange(sum, sum + x);
  return sum = sum + x;
}
inline lanes add_to_running_sum(precise_lanes& sum, lanes x, bool exclusive) {
  const double_lanes previous = std::exchange(sum.v, sum.v + to_double(x));
  return to_lanes(exclusive ? previous : sum.v);
}

// Load and store up to eight elements. Missing elements are loaded as 0.
template <class E> auto load_block(const typename E::type* x, size_t element_count) {
  return element_count == 8 ? E::load(x) : E::load(partial_block(x, element_count).raw);
}
template <class E, class V> void store_block(typename E::type* out, V x, size_t element_count) {
  if (element_count == 8) {
    E::store(out, x);
    return;
  }
  partial_block<typename E::type> partial;
  E::store(partial.raw, x);
  partial.copy_to(out, element_count);
}

// Computes the cumulative sums of `row_count` rows and `block_count` blocks of 8 columns. A single block may have fewer
// columns: `block_width`. Loads all elements before it stores results, because row strides are often multiples of 4 KB:
// loads would wait for earlier stores whose addresses have the same low 12 bits. Always inlined, like
// `prefix_sum_few_rows`: calls for a few rows would take up to 20 % of the time.
template <class E, size_t row_count, size_t block_count, bool exclusive, class Sum>
[[gnu::always_inline]] inline void prefix_sum_blocks(Sum* sums, typename E::type* out, const typename E::type* in,
                                                     size_t block_width, ptrdiff_t out_stride, ptrdiff_t in_stride) {
  using V = decltype(E::load(nullptr));
  V x[row_count][block_count];
  for (size_t k = 0; k < row_count; ++k) {
    for (size_t b = 0; b < block_count; ++b) x[k][b] = load_block<E>(in + 8 * b, block_width);
    in += in_stride;
  }
  for (size_t b = 0; b < block_count; ++b) {
    auto running_sums = load_sums(sums + 8 * b);
    for (size_t k = 0; k < row_count; ++k) x[k][b] = add_to_running_sum(running_sums, x[k][b], exclusive);
    running_sums.store(sums + 8 * b);
  }
  for (size_t k = 0; k < row_count; ++k) {
    for (size_t b = 0; b < block_count; ++b) store_block<E>(out + 8 * b, x[k][b], block_width);
    out += out_stride;
  }
}

template <class E> constexpr size_t elements_per_cache_line = 64 / sizeof(typename E::type);

// Whether the rows of a matrix are shorter than a cache line. Such matrices have functions of their own, because
// preparing the loop over whole cache lines would take up to 20 % of the time of a few short rows.
enum class row_width { below_cache_line, any };

// Computes the cumulative sums of the columns of a matrix with `row_count` rows, a cache line of each row at a time.
// `sums` has the sum of each column so far, and is updated.
template <class E, size_t row_count, bool exclusive, row_width width, class Sum>
[[gnu::always_inline]] inline void prefix_sum_few_rows(Sum* sums, typename E::type* out, const typename E::type* in,
                                                       size_t columns, ptrdiff_t out_stride, ptrdiff_t in_stride) {
  constexpr size_t blocks_per_cache_line = elements_per_cache_line<E> / 8, single_block = 1;
  size_t column = 0;
  if constexpr (width == row_width::any) {
    for (; columns - column >= elements_per_cache_line<E>; column += elements_per_cache_line<E>) {
      constexpr size_t block_width = 8;
      prefix_sum_blocks<E, row_count, blocks_per_cache_line, exclusive>(sums + column, out + column, in + column,
                                                                        block_width, out_stride, in_stride);
    }
  }
  for (; column < columns; column += 8) {
    const size_t block_width = std::min<size_t>(8, columns - column);
    prefix_sum_blocks<E, row_count, single_block, exclusive>(sums + column, out + column, in + column, block_width,
                                                             out_stride, in_stride);
  }
}

// Computes the cumulative sums of each column of a matrix. `sums` has the sum of each column so far. Processes four
// rows at a time, so that the sums are only loaded and stored once for four rows.
template <class E, class Sum, bool exclusive, row_width width>
void prefix_sum_columns(Sum* sums, typename E::type* out, const typename E::type* in, size_t columns, size_t rows,
                        ptrdiff_t out_stride, ptrdiff_t in_stride) {
  for (; rows >= 4; rows -= 4) {
    prefix_sum_few_rows<E, 4, exclusive, width>(sums, out, in, columns, out_stride, in_stride);
    in += 4 * in_stride;
    out += 4 * out_stride;
  }
  for (; rows != 0; --rows) {
    prefix_sum_few_rows<E, 1, exclusive, width>(sums, out, in, columns, out_stride, in_stride);
    in += in_stride;
    out += out_stride;
  }
}
// Returns the function above whose loops are compiled for the value of `exclusive`: testing it in the loops would take
// up to 18 % longer.
template <class E, class Sum, row_width width> auto select_column_function(bool exclusive) {
  return exclusive ? prefix_sum_columns<E, Sum, true, width> : prefix_sum_columns<E, Sum, false, width>;
}
template <class E, class Sum>
void prefix_sum_columns(void* sums, void* out, const void* in, size_t columns, size_t rows, ptrdiff_t out_stride,
                        ptrdiff_t in_stride, bool exclusive) {
  const auto sum_columns = columns < elements_per_cache_line<E>
                               ? select_column_function<E, Sum, row_width::below_cache_line>(exclusive)
                               : select_column_function<E, Sum, row_width::any>(exclusive);
  sum_columns(static_cast<Sum*>(sums), static_cast<typename E::type*>(out), static_cast<const typename E::type*>(in),
              columns, rows, out_stride, in_stride);
}

inline float add(float a, float b) { return a + b; }
inline double add(double a, double b) { return a + b; }
inline int32_t add(int32_t a, int32_t b) { return static_cast<int32_t>(uint32_t(a) + uint32_t(b)); }

// Computes the cumulative sums of a single row. The latency of the additions limits the speed.
template <class Sum, class T>
Sum prefix_sum_row(Sum sum, T* out, const T* in, size_t row_length, bool exclusive, bool reverse) {
  const ptrdiff_t direction = reverse ? -1 : 1;
  ptrdiff_t i = reverse ? static_cast<ptrdiff_t>(row_length) - 1 : 0;
  for (; row_length != 0; --row_length, i += direction) {
    const Sum previous = std::exchange(sum, add(sum, Sum{in[i]}));
    out[i] = static_cast<T>(exclusive ? previous : sum);
  }
  return sum;
}
// Computes the cumulative sums of a row of 16-bit elements. Converts chunks of the row to fp32, and their sums back.
template <class E, class Sum>
Sum prefix_sum_fp16_row(Sum sum, typename E::type* out, const typename E::type* in, size_t row_length, bool exclusive,
                        bool reverse) {
  constexpr size_t max_chunk_length = 512;
  const auto convert = [](lanes x) { return x; };
  for (size_t summed_count = 0; summed_count < row_length; summed_count += max_chunk_length) {
    const size_t count = std::min(max_chunk_length, row_length - summed_count);
    const size_t first_element = reverse ? row_length - summed_count - count : summed_count;
    float fp32_row[max_chunk_length];
    transform_blocks<f32>(fp32_row, count, convert, contiguous_reader<E>{in + first_element});
    sum = prefix_sum_row(sum, fp32_row, fp32_row, count, exclusive, reverse);
    transform_blocks<E>(out + first_element, count, convert, contiguous_reader<f32>{fp32_row});
  }
  return sum;
}

// Computes the cumulative sums of eight rows. Callers with fewer rows repeat the first one. So if out[1] equals out[0],
// there is only one row, which is summed without the steps for eight rows.
//
// Otherwise, loads blocks of eight elements per row and transposes them: block[k] has element k of each row. This
// vector is added to `running_sums`, which has the sum of each row so far. If `reverse` is true, starts with the last
// block, and with the last element of each block.
template <class E, class Sum>
void prefix_sum_eight_rows(void* sums, void* const* out, const void* const* in, size_t row_length, bool exclusive,
                           bool reverse) {
  using T = typename E::type;
  const bool is_single_row = out[1] == out[0];
  if (is_single_row) {
    Sum& sum = *static_cast<Sum*>(sums);
    T* const out_row = static_cast<T*>(out[0]);
    const T* const in_row = static_cast<const T*>(in[0]);
    if constexpr (sizeof(T) == sizeof(float))
      sum = prefix_sum_row(sum, out_row, in_row, row_length, exclusive, reverse);
    else sum = prefix_sum_fp16_row<E>(sum, out_row, in_row, row_length, exclusive, reverse);
    return;
  }
  auto running_sums = load_sums(static_cast<Sum*>(sums));
  for (size_t summed_count = 0; summed_count < row_length; summed_count += 8) {
    const size_t count = std::min<size_t>(8, row_length - summed_count);
    const size_t first_element = reverse ? row_length - summed_count - count : summed_count;
    decltype(E::load(nullptr)) block[8];
    for (size_t k = 0; k < 8; ++k) block[k] = load_block<E>(static_cast<const T*>(in[k]) + first_element, count);
    transpose_block(block);
    // Missing elements are 0, and don't change the sums. Loops with constant indices keep the block in registers.
    if (reverse)
      for (size_t k = 8; k-- != 0;) block[k] = add_to_running_sum(running_sums, block[k], exclusive);
    else
      for (auto& x : block) x = add_to_running_sum(running_sums, x, exclusive);
    transpose_block(block);
    for (size_t k = 0; k < 8; ++k) store_block<E>(static_cast<T*>(out[k]) + first_element, block[k], count);
  }
  running_sums.store(static_cast<Sum*>(sums));
}

template <class Sum, size_t length>
void prefix_sum_rows_of_length(Sum* __restrict out, const Sum* __restrict in, size_t rows, bool exclusive,
                               bool reverse) {
  for (size_t row = 0; row < rows; ++row, out += length, in += length) {
    Sum sum = 0;
    for (size_t k = 0; k < length; ++k) {
      const size_t i = reverse ? length - 1 - k : k;
      const Sum previous = std::exchange(sum, add(sum, in[i]));
      out[i] = exclusive ? previous : sum;
    }
  }
}
// Computes the cumulative sums of adjacent rows of 1 to 8 elements. There is a function for each length, in which the
// compiler unrolls the loop over the elements.
template <class E, class Sum>
void prefix_sum_short_rows(void* out, const void* in, size_t row_length, size_t rows, bool exclusive, bool reverse) {
  using kernel = void (*)(Sum*, const Sum*, size_t rows, bool exclusive, bool reverse);
  constexpr kernel kernels_by_length[] = {
      nullptr,
      prefix_sum_rows_of_length<Sum, 1>,
      prefix_sum_rows_of_length<Sum, 2>,
      prefix_sum_rows_of_length<Sum, 3>,
      prefix_sum_rows_of_length<Sum, 4>,
      prefix_sum_rows_of_length<Sum, 5>,
      prefix_sum_rows_of_length<Sum, 6>,
      prefix_sum_rows_of_length<Sum, 7>,
      prefix_sum_rows_of_length<Sum, 8>};
  const kernel sum_rows = kernels_by_length[row_length];
  if constexpr (sizeof(typename E::type) == sizeof(Sum)) {
    sum_rows(static_cast<Sum*>(out), static_cast<const Sum*>(in), rows, exclusive, reverse);
  } else {
    // Converts chunks of 16-bit elements to fp32, and their sums back.
    const auto convert = [](lanes x) { return x; };
    auto* const out_elements = static_cast<typename E::type*>(out);
    const auto* const in_elements = static_cast<const typename E::type*>(in);
    for (size_t first_row = 0; first_row < rows; first_row += short_rows_per_call) {
      const size_t row_count = std::min(short_rows_per_call, rows - first_row);
      const size_t first_element = first_row * row_length, element_count = row_count * row_length;
      Sum fp32_elements[short_rows_per_call * max_short_row_elements];
      Sum prefix_sums[short_rows_per_call * max_short_row_elements];
      transform_blocks<f32>(fp32_elements, element_count, convert, contiguous_reader<E>{in_elements + first_element});
      sum_rows(prefix_sums, fp32_elements, row_count, exclusive, reverse);
      transform_blocks<E>(out_elements + first_element, element_count, convert, contiguous_reader<f32>{prefix_sums});
    }
  }
}

template <class E, class Sum>
constexpr running_sum_kernels kernels = {
    .sum_columns = prefix_sum_columns<E, Sum>,
    .sum_eight_rows = prefix_sum_eight_rows<E, Sum>,
    .sum_short_rows = prefix_sum_short_rows<E, Sum>};
template <class E>
constexpr running_sum_kernels precise_kernels = {
    .sum_columns = prefix_sum_columns<E, double>,
    .sum_eight_rows = prefix_sum_eight_rows<E, double>,
    .sum_short_rows = nullptr};

}  // namespace

constinit const running_sum_kernels running_sum_tables[5] = {kernels<f32, float>, kernels<f16, float>,
                                                             kernels<integers<int32_t>, int32_t>, precise_kernels<f32>,
                                                             precise_kernels<f16>};

}  // namespace velt::VELT_ISA
