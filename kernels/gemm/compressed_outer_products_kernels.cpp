#include "kernels/gemm/compressed_outer_products.h"
#include "kernels/quantization/register_table.h"
#include "kernels/quantization/weight_dequantizer.h"
#include "kernels/simd/elementwise.h"
#include "kernels/simd/rounded.h"

#include <algorithm>

namespace velt::VELT_ISA {
namespace {

// The weights of `rows_at_once` rows and the columns of a vector stay in registers while they are multiplied by all x.
#ifdef __AVX512F__
using column_vector = twice<twice<lanes>>;
constexpr size_t rows_at_once = 8, max_fast_products = 16;
#elif defined(__AVX__)
using column_vector = twice<lanes>;
constexpr size_t rows_at_once = 4, max_fast_products = 4;
#else
using column_vector = lanes;
constexpr size_t rows_at_once = 4, max_fast_products = 4;
#endif

// --- Weights ---------------------------------------------------------------------------------------------------------

// The values of the 16 possible 4-bit codes.
#ifdef __AVX512F__
using contiguous_code_table = code_value_table;
#else
// Unlike `code_value_table`, looks up 16 codes at a time. This is faster if all of them are contiguous.
class contiguous_code_table {
 public:
  explicit contiguous_code_table(const float* values) : values_(reinterpret_cast<const uint32_t*>(values)) {}
  lanes look_up_eight(const code_pair* codes) const { return look_up(_mm_loadu_si32(codes)).lower(); }
  twice<lanes> look_up_sixteen(const code_pair* codes) const { return look_up(_mm_loadu_si64(codes)); }

 private:
  twice<lanes> look_up(__m128i pairs) const {
    const __m128i low_half = _mm_set1_epi8(15);
    const __m128i first_codes = _mm_and_si128(pairs, low_half);
    const __m128i second_codes = _mm_and_si128(_mm_srli_epi16(pairs, 4), low_half);
    return values_.look_up_floats(_mm_unpacklo_epi8(first_codes, second_codes));
  }
  register_table<uint32_t> values_;
};
#endif

// Readers of codes. load<V>(row, column, column_count) returns the values of a row's codes for the columns of V. The
// last vector may have fewer columns.
template <class T> struct code_reader {
  explicit code_reader(const compressed_outer_products&) {}
  template <class V> V load(const std::byte* row, size_t column, size_t column_count) const {
    const contiguous_reader<integers_as_floats<T>> codes = {reinterpret_cast<const T*>(row)};
    return load_partial<V>(codes, column, column_count);
  }
};
template <> struct code_reader<code_pair> {
  contiguous_code_table values;
  explicit code_reader(const compressed_outer_products& args) : values(args.code_values) {}
  template <class V> V load(const std::byte* row, size_t column, size_t column_count) const {
    const auto* const codes = reinterpret_cast<const code_pair*>(row) + column / 2;
    if constexpr (std::is_same_v<V, lanes>) {
      if (column_count == 8) return values.look_up_eight(codes);
      return values.look_up_eight(partial_block<code_pair>(codes, (column_count + 1) / 2).raw);
    } else if constexpr (std::is_same_v<V, twice<lanes>>) {
      return values.look_up_sixteen(codes);
    } else {
      return {values.look_up_sixteen(codes), values.look_up_sixteen(codes + 8)};
    }
  }
};

// Dequantizes weights, and rounds them to the type of the element policy `Weight`.
template <class Code, class Weight, bool has_zero_points> struct weight_reader {
  const compressed_outer_products& args;
  code_reader<Code> codes{args};
  template <class V> V load(const std::byte* row, size_t column, size_t column_count) const {
    V values = codes.template load<V>(row, column, column_count);
    if constexpr (has_zero_points) values = values - V::load(args.zero_points + column);
    return rounded<Weight>(values * V::load(args.scales + column));
  }
};

// --- Products --------------------------------------------------------------------------------------------------------

// Multiplies the columns of V and `rows` rows, from `first_row` on. Adds the products of a row after those of the rows
// before it.
template <class V, size_t rows, class Reader>
void accumulate_columns(const compressed_outer_products& args, const Reader& reader, size_t first_row, size_t column,
                        size_t column_count) {
  V weights[rows];
  const std::byte* row_codes = static_cast<const std::byte*>(args.codes) + first_row * args.codes_stride;
  for (size_t row = 0; row < rows; ++row, row_codes += args.codes_stride)
    weights[row] = reader.template load<V>(row_codes, column, column_count);
  const size_t x_stride = args.x_stride, sums_stride = args.sums_stride, vector_count = args.vector_count;
  const float* x = args.x + first_row;
  float* sums = args.sums + column;
  for (size_t j = 0; j < vector_count; ++j, x += x_stride, sums += sums_stride) {
    V sum = V::load(sums);
    for (size_t row = 0; row < rows; ++row) sum = sum + value_barrier(weights[row] * V(x[row]));
    sum.store(sums);
  }
}

// Flattened (all calls are inlined), since calls would pass vectors through memory. Not inlined itself, since the loops
// need all registers.
template <size_t rows, class Reader>
[[gnu::noinline, gnu::flatten]] void accumulate_rows(const compressed_outer_products& args, const Reader& reader,
                                                     size_t first_row, size_t column, size_t end_column) {
  constexpr size_t wide = lane_count<column_vector>, narrow = lane_count<lanes>;
  for (; end_column - column >= wide; column += wide)
    accumulate_columns<column_vector, rows>(args, reader, first_row, column, wide);
  for (; column < end_column; column += narrow)
    accumulate_columns<lanes, rows>(args, reader, first_row, column, std::min(end_column - column, narrow));
}

// Processes so many columns at a time that their sums stay in L1 until all rows are multiplied.
template <class Reader> void accumulate_all(const compressed_outer_products& args, const Reader& reader) {
  constexpr size_t max_sums = 8192, column_multiple = 64;
  const size_t columns_at_once = std::max(max_sums / args.vector_count / column_multiple, size_t{1}) * column_multiple;
  for (size_t column = 0; column < args.column_count; column += columns_at_once) {
    const size_t end_column = std::min(args.column_count, column + columns_at_once);
    size_t row = 0;
    for (; args.row_count - row >= rows_at_once; row += rows_at_once)
      accumulate_rows<rows_at_once>(args, reader, row, column, end_column);
    for (; row < args.row_count; ++row) accumulate_rows<1>(args, reader, row, column, end_column);
  }
}

template <class Code, class Weight> void accumulate_weights(const compressed_outer_products& args) {
  if (args.zero_points) accumulate_all(args, weight_reader<Code, Weight, true>{args});
  else accumulate_all(args, weight_reader<Code, Weight, false>{args});
}
void accumulate_palettized(const compressed_outer_products& args) {
  accumulate_all(args, code_reader<code_pair>(args));
}
template <class Weight>
constexpr compressed_outer_product_kernels::code_kernels kernels_for = {
    .int8_codes = accumulate_weights<int8_t, Weight>,
    .uint8_codes = accumulate_weights<uint8_t, Weight>,
    .nibbles = accumulate_weights<code_pair, Weight>};

}  // namespace

extern constexpr compressed_outer_product_kernels compressed_outer_product_table{
    .fp32 = kernels_for<f32>,
    .fp16 = kernels_for<f16>,
    .palette_indices = accumulate_palettized,
    .max_fast_products = max_fast_products};

}  // namespace velt::VELT_ISA
