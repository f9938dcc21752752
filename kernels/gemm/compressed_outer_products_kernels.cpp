#include "kernels/gemm/compressed_outer_products.h"
#include "kernels/simd/elementwise.h"

namespace velt::VELT_ISA {
namespace {

// The weights of `rows_at_once` rows and the columns of a vector stay in registers while they are multiplied by all x.
#ifdef __AVX512F__
using column_vector = twice<twice<lanes>>;
constexpr size_t rows_at_once = 8;
#elif defined(__AVX__)
using column_vector = twice<lanes>;
constexpr size_t rows_at_once = 4;
#else
using column_vector = lanes;
constexpr size_t rows_at_once = 4;
#endif

// Returns the weights of a row for the columns of V. The last vector may have fewer columns.
template <class V, class T, bool has_zero_points>
V load_weights(const compressed_outer_products& args, const T* row_codes, size_t column, size_t column_count) {
  using element = std::conditional_t<std::is_same_v<T, float>, f32, integers_as_floats<T>>;
  V weights = load_partial<V>(contiguous_reader<element>{row_codes}, column, column_count);
  if constexpr (std::is_same_v<T, float>) return weights;
  if constexpr (has_zero_points) weights = weights - V::load(args.zero_points + column);
  return weights * V::load(args.scales + column);
}

// Multiplies the columns of V and `rows` rows, from `first_row` on. Adds the products of a row after those of the rows
// before it.
template <class V, class T, size_t rows, bool has_zero_points>
void accumulate_columns(const compressed_outer_products& args, size_t first_row, size_t column, size_t column_count) {
  V weights[rows];
  const T* row_codes = static_cast<const T*>(args.codes) + first_row * args.codes_stride;
  for (size_t row = 0; row < rows; ++row, row_codes += args.codes_stride)
    weights[row] = load_weights<V, T, has_zero_points>(args, row_codes, column, column_count);
  const size_t x_stride = args.x_stride, sums_stride = args.sums_stride, vector_count = args.vector_count;
  const float* x = args.x + first_row;
  float* sums = args.sums + column;
  for (size_t j = 0; j < vector_count; ++j, x += x_stride, sums += sums_stride) {
    V sum = V::load(sums);
    for (size_t row = 0; row < rows; ++row) sum = sum + value_barrier(weights[row] * V(x[row]));
    sum.store(sums);
  }
}

template <class T, size_t rows, bool has_zero_points>
void accumulate_rows(const compressed_outer_products& args, size_t first_row, size_t column, size_t end_column) {
  constexpr size_t wide = lane_count<column_vector>, narrow = lane_count<lanes>;
  for (; end_column - column >= wide; column += wide)
    accumulate_columns<column_vector, T, rows, has_zero_points>(args, first_row, column, wide);
  for (; column < end_column; column += narrow)
    accumulate_columns<lanes, T, rows, has_zero_points>(args, first_row, column, std::min(end_column - column, narrow));
}

// Processes so many columns at a time that their sums stay in L1 until all rows are multiplied.
template <class T, bool has_zero_points = false> void accumulate_all(const compressed_outer_products& args) {
  constexpr size_t max_sums = 8192, column_multiple = 64;
  const size_t columns_at_once = std::max(max_sums / args.vector_count / column_multiple, size_t{1}) * column_multiple;
  for (size_t column = 0; column < args.column_count; column += columns_at_once) {
    const size_t end_column = std::min(args.column_count, column + columns_at_once);
    size_t row = 0;
    for (; args.row_count - row >= rows_at_once; row += rows_at_once)
      accumulate_rows<T, rows_at_once, has_zero_points>(args, row, column, end_column);
    for (; row < args.row_count; ++row) accumulate_rows<T, 1, has_zero_points>(args, row, column, end_column);
  }
}

template <class T> void accumulate(const compressed_outer_products& args) {
  if (args.zero_points) accumulate_all<T, true>(args);
  else accumulate_all<T>(args);
}

}  // namespace

extern constexpr compressed_outer_product_kernels compressed_outer_product_table{
    .accumulate_int8 = accumulate<int8_t>,
    .accumulate_uint8 = accumulate<uint8_t>,
    .accumulate_fp32 = accumulate_all<float>};

}  // namespace velt::VELT_ISA
