#include "kernels/gemm/compressed_outer_products.h"
#include "kernels/simd/elementwise.h"
#include "kernels/simd/rounded.h"

#include <cstring>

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

// --- Formats of weights ----------------------------------------------------------------------------------------------

// load<V>(args, row, column, column_count) returns the values of a row, which begins at `row`, for the columns of V.
// The last vector may have fewer columns.

// Integers with whole bytes.
template <class T> struct whole_bytes {
  template <class V>
  static V load(const compressed_outer_products&, const std::byte* row, size_t column, size_t column_count) {
    const contiguous_reader<integers_as_floats<T>> codes = {reinterpret_cast<const T*>(row)};
    return load_partial<V>(codes, column, column_count);
  }
};

// Unpacks 16 codes of 4 bits to one byte each. If `count` is less than 16, only reads the bytes of the first `count`
// codes.
__m128i unpack_nibbles(const std::byte* nibbles, size_t count) {
  uint64_t packed_codes = 0;
  if (count == 16) std::memcpy(&packed_codes, nibbles, 8);
  else if (count == 8) std::memcpy(&packed_codes, nibbles, 4);
  else std::memcpy(&packed_codes, nibbles, (count + 1) / 2);
  const __m128i packed = _mm_cvtsi64_si128(static_cast<int64_t>(packed_codes)), low_half = _mm_set1_epi8(15);
  return _mm_unpacklo_epi8(_mm_and_si128(packed, low_half), _mm_and_si128(_mm_srli_epi16(packed, 4), low_half));
}

// Returns the values of 16 codes, which have one byte each.
twice<lanes> look_up(const nibble_table& table, __m128i codes) {
#ifdef __AVX512F__
  return _mm512_permutexvar_ps(_mm512_cvtepu8_epi32(codes), _mm512_load_ps(table.values));
#else
  const auto look_up_bytes = [&](size_t k) {
    return _mm_shuffle_epi8(_mm_loadu_si128(reinterpret_cast<const __m128i*>(table.value_bytes[k])), codes);
  };
  const __m128i bytes[4] = {look_up_bytes(0), look_up_bytes(1), look_up_bytes(2), look_up_bytes(3)};
  const auto join_bytes = [](__m128i low_words, __m128i high_words) -> lanes {
    return from_bits({_mm_unpacklo_epi16(low_words, high_words), _mm_unpackhi_epi16(low_words, high_words)});
  };
  return {join_bytes(_mm_unpacklo_epi8(bytes[0], bytes[1]), _mm_unpacklo_epi8(bytes[2], bytes[3])),
          join_bytes(_mm_unpackhi_epi8(bytes[0], bytes[1]), _mm_unpackhi_epi8(bytes[2], bytes[3]))};
#endif
}

// Codes of 4 bits, or indices into a palette.
struct nibbles {
  template <class V>
  static V load(const compressed_outer_products& args, const std::byte* row, size_t column, size_t column_count) {
    const auto load_sixteen = [&](size_t i) {
      return look_up(*args.nibbles, unpack_nibbles(row + (column + i) / 2, std::min<size_t>(column_count - i, 16)));
    };
    if constexpr (std::is_same_v<V, lanes>) return load_sixteen(0).lower();
    else if constexpr (std::is_same_v<V, twice<lanes>>) return load_sixteen(0);
    else return {load_sixteen(0), load_sixteen(16)};
  }
};

// Codes with scales. The weights are rounded to the type of the element policy `Weight`.
template <class Codes, class Weight, bool has_zero_points> struct scaled {
  template <class V>
  static V load(const compressed_outer_products& args, const std::byte* row, size_t column, size_t column_count) {
    V codes = Codes::template load<V>(args, row, column, column_count);
    if constexpr (has_zero_points) codes = codes - V::load(args.zero_points + column);
    return rounded<Weight>(codes * V::load(args.scales + column));
  }
};

// --- Products --------------------------------------------------------------------------------------------------------

// Multiplies the columns of V and `rows` rows, from `first_row` on. Adds the products of a row after those of the rows
// before it.
template <class V, class Format, size_t rows>
void accumulate_columns(const compressed_outer_products& args, size_t first_row, size_t column, size_t column_count) {
  V weights[rows];
  const std::byte* row_codes = static_cast<const std::byte*>(args.codes) + first_row * args.codes_stride;
  for (size_t row = 0; row < rows; ++row, row_codes += args.codes_stride)
    weights[row] = Format::template load<V>(args, row_codes, column, column_count);
  const size_t x_stride = args.x_stride, sums_stride = args.sums_stride, vector_count = args.vector_count;
  const float* x = args.x + first_row;
  float* sums = args.sums + column;
  for (size_t j = 0; j < vector_count; ++j, x += x_stride, sums += sums_stride) {
    V sum = V::load(sums);
    for (size_t row = 0; row < rows; ++row) sum = sum + value_barrier(weights[row] * V(x[row]));
    sum.store(sums);
  }
}

// Flattened (all calls are inlined), since calls would pass vectors through memory.
template <class Format, size_t rows>
[[gnu::flatten]] void accumulate_rows(const compressed_outer_products& args, size_t first_row, size_t column,
                                      size_t end_column) {
  constexpr size_t wide = lane_count<column_vector>, narrow = lane_count<lanes>;
  for (; end_column - column >= wide; column += wide)
    accumulate_columns<column_vector, Format, rows>(args, first_row, column, wide);
  for (; column < end_column; column += narrow)
    accumulate_columns<lanes, Format, rows>(args, first_row, column, std::min(end_column - column, narrow));
}

// Processes so many columns at a time that their sums stay in L1 until all rows are multiplied.
template <class Format> void accumulate_all(const compressed_outer_products& args) {
  constexpr size_t max_sums = 8192, column_multiple = 64;
  const size_t columns_at_once = std::max(max_sums / args.vector_count / column_multiple, size_t{1}) * column_multiple;
  for (size_t column = 0; column < args.column_count; column += columns_at_once) {
    const size_t end_column = std::min(args.column_count, column + columns_at_once);
    size_t row = 0;
    for (; args.row_count - row >= rows_at_once; row += rows_at_once)
      accumulate_rows<Format, rows_at_once>(args, row, column, end_column);
    for (; row < args.row_count; ++row) accumulate_rows<Format, 1>(args, row, column, end_column);
  }
}

template <class Codes, class Weight> void accumulate_scaled(const compressed_outer_products& args) {
  if (args.zero_points) accumulate_all<scaled<Codes, Weight, true>>(args);
  else accumulate_all<scaled<Codes, Weight, false>>(args);
}
template <class Weight>
constexpr compressed_outer_product_kernels::code_kernels kernels_for = {
    .int8_codes = accumulate_scaled<whole_bytes<int8_t>, Weight>,
    .uint8_codes = accumulate_scaled<whole_bytes<uint8_t>, Weight>,
    .nibbles = accumulate_scaled<nibbles, Weight>};

}  // namespace

extern constexpr compressed_outer_product_kernels compressed_outer_product_table{
    .fp32 = kernels_for<f32>,
    .fp16 = kernels_for<f16>,
    .palette_indices = accumulate_all<nibbles>,
    .max_fast_products = max_fast_products};

}  // namespace velt::VELT_ISA
