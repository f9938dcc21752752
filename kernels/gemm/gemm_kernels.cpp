#include "kernels/gemm/gemm_kernels.h"

#include "kernels/simd/elementwise.h"
#include "kernels/simd/gather.h"
#include "kernels/simd/register_tile.h"
#include "kernels/simd/short_rows.h"
#include "kernels/simd/shuffle.h"

namespace velt::VELT_ISA {
namespace {

// Sizes of the register tiles for each instruction set, mostly limited by the number of registers.
// - columns_while_packing: columns that are multiplied while A is loaded from memory and packed. With more columns,
//   fewer of the next loads would fit into the out-of-order window, and would no longer overlap with the
//   multiplications.
// - tail_column_vector x max_tail_columns: the tile for the last n % 8 columns, which has four partial sums per
//   element.
// - max_dot_vectors: columns that are multiplied by eight rows at a time with dot products, or rows that are multiplied
//   by eight columns.
// - outer_products_at_once, row_groups_at_once: outer products that are added together, for this many groups of 16
//   rows.
// - min_dot_product_length_per_column: see `gemm_kernels`. Without AVX, packing is never faster.
// - transposed_column_multiple: see `gemm_kernels`. With AVX-512, the product of 8 columns takes as long as that of 16.
#ifdef __AVX512F__
using tail_column_vector = tile_rows;
constexpr size_t columns_while_packing = 8, max_tail_columns = 3, max_dot_vectors = 7, outer_products_at_once = 8,
                 row_groups_at_once = 2, min_dot_product_length_per_column = 4, transposed_column_multiple = 16;
#elif defined(__AVX__)
using tail_column_vector = lanes;
constexpr size_t columns_while_packing = 4, max_tail_columns = 3, max_dot_vectors = 2, outer_products_at_once = 4,
                 row_groups_at_once = 1, min_dot_product_length_per_column = 4, transposed_column_multiple = 1;
#else
using tail_column_vector = lanes;
constexpr size_t columns_while_packing = 4, max_tail_columns = 1, max_dot_vectors = 1, outer_products_at_once = 4,
                 row_groups_at_once = 1, min_dot_product_length_per_column = 0, transposed_column_multiple = 1;
#endif

// --- Epilogue ---------------------------------------------------------------------------------------

// Stores the sums of some rows of a column of C, from element (i, j) on, with the epilogue.
template <class Vector> void apply_epilogue(const gemm_output& output, size_t i, size_t j, Vector sums) {
  const Vector old_c =
      output.old_c ? Vector::load(output.old_c + i + j * output.old_ldc) * Vector(output.beta) : Vector(0.0f);
  const Vector bias = output.bias ? Vector::load(output.bias + i) : Vector(0.0f);
  (old_c + sums + bias).store(output.c + i + j * output.ldc);
}

// Stores the sum of a single element.
void apply_epilogue(const gemm_output& output, size_t i, size_t j, float sum) {
  const float old_c = output.old_c ? output.old_c[i + j * output.old_ldc] * output.beta : 0.0f;
  const float bias = output.bias ? output.bias[i] : 0.0f;
  output.c[i + j * output.ldc] = old_c + sum + bias;
}

// --- Full groups of 8 rows --------------------------------------------------------------------------

const float* packed_a_ptr(const gemm_panel& block, size_t i) {
  return block.a + i / micropanel_rows * block.a_micropanel_stride + i % micropanel_rows;
}

// The operands for `multiply_accumulate`. In each step, these are a column of some rows of A, and a row of some columns
// of B.
template <class Vector, class Element = f32> struct tile_operands {
  const typename Element::type* a;
  const float* b;
  size_t a_k_stride, a_micropanel_stride, ldb;
  // How many elements ahead A is prefetched. By default, this is column p + 16 of a packed panel, which is in L2. If A
  // is read in place, it is a later element of the same column: column p + 16 may be in unmapped memory, and
  // prefetching from there can take several times as long as the product.
  size_t a_prefetch_offset = 16 * micropanel_rows;

  Vector load_row_vector() const {
    if constexpr (lane_count<Vector> <= micropanel_rows) return load_part<Vector>(a);
    else return {load_part<typename Vector::part>(a), load_part<typename Vector::part>(a + a_micropanel_stride)};
  }
  float load_column_value(size_t column) const { return b[column * ldb]; }
  void advance() { a += a_k_stride, ++b; }

 private:
  template <class Part> Part load_part(const typename Element::type* row_data) const {
    __builtin_prefetch(row_data + a_prefetch_offset);
    return load_blocks<Part>(contiguous_reader<Element>{row_data}, 0);
  }
};

// Reads a panel of A in place, because it isn't packed yet, and stores the packed panel. Prefetches the elements of A
// that are `prefetch_offset` elements further.
template <class Vector, class Element> struct packing_operands : tile_operands<Vector, Element> {
  ptrdiff_t prefetch_offset;
  float* packed_a;                                   // buffer for the packed panel; null if no other columns of B need
                                                     // it

  // Loads some rows of the current column of A, and also stores them in the packed panel. `advance` moves on to the
  // next column in both.
  Vector load_row_vector() const {
    constexpr size_t elements_per_cache_line = 64 / sizeof(typename Element::type);
    for (size_t i = 0; i < lane_count<Vector>; i += elements_per_cache_line)
      __builtin_prefetch(this->a + prefetch_offset + i, 0, 2);
    const Vector rows = load_blocks<Vector>(contiguous_reader<Element>{this->a}, 0);
    if (!packed_a) return rows;
    if constexpr (lane_count<Vector> <= micropanel_rows) {
      rows.store(packed_a);
    } else {
      rows.lower().store(packed_a);
      rows.upper().store(packed_a + this->a_micropanel_stride);
    }
    return rows;
  }
  void advance() {
    tile_operands<Vector, Element>::advance();
    if (packed_a) packed_a += micropanel_rows;
  }
};

// Functions for a tile of C, with lane_count<Vector> rows and `Columns` columns from element (i, j) on. Always inlined,
// so that the sums stay in registers, and because GCC drops calls of functions that only prefetch.
template <size_t Columns, class Vector>
[[gnu::always_inline]] inline void prefetch_tile(const gemm_output& output, size_t i, size_t j) {
  const float* const c = output.c + i + j * output.ldc;
  const float* const old_c = output.old_c ? output.old_c + i + j * output.old_ldc : nullptr;
  for (size_t column = 0; column < Columns; ++column) {
    for (size_t cache_line_row = 0; cache_line_row < lane_count<Vector>; cache_line_row += 16) {
      __builtin_prefetch(c + cache_line_row + column * output.ldc, 1);
      if (old_c && old_c != c) __builtin_prefetch(old_c + cache_line_row + column * output.old_ldc);
    }
  }
}

// Returns the operands of a tile: some rows of A from row i on, and some columns of B from column j on. If Element
// isn't void, A isn't packed yet: the operands read elements of this type, and store the packed panel. `Block` is then
// `gemm_panel_batch`, and otherwise `gemm_panel`.
template <size_t Columns, class Vector, class Element, class Block>
[[gnu::always_inline]] inline auto make_tile_operands(const Block& block, size_t i, size_t j) {
  const float *a = packed_a_ptr(block, i), *b = block.b + j * block.ldb;
  if constexpr (std::is_void_v<Element>) {
    return tile_operands<Vector>{.a = a,
                                 .b = b,
                                 .a_k_stride = block.a_k_stride,
                                 .a_micropanel_stride = block.a_micropanel_stride,
                                 .ldb = block.ldb};
  } else {
    // These are the first columns of B. If there are others, they are multiplied by the packed panel. `packed_a` and
    // `a` of the block are the same buffer, so these rows are packed at the position of `a`.
    const bool has_other_columns = block.n != Columns;
    float* const packed_a = has_other_columns ? block.packed_a + (a - block.a) : nullptr;
    const auto* const unpacked_a = static_cast<const typename Element::type*>(block.unpacked_a) + i;
    const tile_operands<Vector, Element> operands = {.a = unpacked_a,
                                                     .b = b,
                                                     .a_k_stride = static_cast<size_t>(block.unpacked_a_k_stride),
                                                     .a_micropanel_stride = block.a_micropanel_stride,
                                                     .ldb = block.ldb};
    // Prefetches the same rows of the panel that the next call multiplies.
    const auto* const next_unpacked_a = static_cast<const typename Element::type*>(block.next_a) + i;
    const ptrdiff_t prefetch_offset = next_unpacked_a - unpacked_a;
    return packing_operands<Vector, Element>{operands, prefetch_offset, packed_a};
  }
}

// Computes a tile of C. Adds the products in the order of the columns of A, either to the old values of C, if
// `accumulate` is true, or to 0. In the first case, there is nothing else to add: only `accumulate_panel_product` sets
// `accumulate`, whose output has no bias and a beta of 1. `make_tile_operands` explains `Element` and `Block`.
//
// The sums are stored in this function, because the compiler keeps those of large tiles in memory if another function
// stores them, even an inlined one.
template <size_t Columns, class Vector, class Element, class Block>
void multiply_tile(const Block& block, size_t i, size_t j, bool accumulate) {
  // A local copy, which stores to C can't alias, so it stays in registers.
  const gemm_output output = block.output;
  prefetch_tile<Columns, Vector>(output, i, j);
  Vector sums[Columns];
  // Unrolled, since the compiler would otherwise clear the sums in memory first. That takes longer than some steps of
  // the product.
#pragma GCC unroll 12
  for (size_t column = 0; column < Columns; ++column) sums[column] = Vector(0.0f);
  if (accumulate) [[unlikely]]                       // unlikely, so that small products run without a taken branch
    for (size_t column = 0; column < Columns; ++column)
      sums[column] = Vector::load(output.old_c + i + (j + column) * output.old_ldc);
  multiply_accumulate(sums, block.k, make_tile_operands<Columns, Vector, Element>(block, i, j));

  float* const c = output.c + i + j * output.ldc;
  const float* const old_c = output.old_c ? output.old_c + i + j * output.old_ldc : nullptr;
  // Most tiles need no epilogue, or only add the old values of C.
  const bool needs_no_epilogue = accumulate || (!old_c && !output.bias);
  const bool adds_only_old_c = output.beta == 1 && !output.bias;
  if (needs_no_epilogue)
    for (size_t column = 0; column < Columns; ++column) sums[column].store(c + column * output.ldc);
  else if (adds_only_old_c)
    for (size_t column = 0; column < Columns; ++column)
      (Vector::load(old_c + column * output.old_ldc) + sums[column]).store(c + column * output.ldc);
  else
    for (size_t column = 0; column < Columns; ++column) apply_epilogue(output, i, j + column, sums[column]);
}

// Calls compute_rows(std::type_identity<Vector>, first row) for all full groups of 8 rows. `Vector` holds the rows of a
// call: as many as fit into WidestVector, and fewer in the last calls.
template <class WidestVector, class F> [[gnu::always_inline]] inline void for_each_row_group(size_t m, F compute_rows) {
  size_t i = 0;
  for (; m - i >= lane_count<WidestVector>; i += lane_count<WidestVector>)
    compute_rows(std::type_identity<WidestVector>{}, i);
  if constexpr (lane_count<WidestVector> > 16)
    for (; m - i >= 16; i += 16) compute_rows(std::type_identity<twice<lanes>>{}, i);
  if constexpr (lane_count<WidestVector> > 8)
    if (m - i >= 8) compute_rows(std::type_identity<lanes>{}, i);
}

// Multiplies all full groups of 8 rows by a few columns, which stay in L1 meanwhile. Aligned, because at some addresses,
// products of vectors and matrices would take 10 % longer.
template <size_t Columns, class Element = void, class Block = gemm_panel>
[[gnu::aligned(32)]] void multiply_tile_column(const Block& block, size_t j, bool accumulate = false) {
  for_each_row_group<tile_rows>(block.m, [&]<class Vector>(std::type_identity<Vector>, size_t i) {
    multiply_tile<Columns, Vector, Element>(block, i, j, accumulate);
  });
}

template <class Element> void multiply_while_packing(const gemm_panel_batch& block) {
  multiply_tile_column<columns_while_packing, Element>(block, 0);
}
constexpr void (*multiply_while_packing_type[])(const gemm_panel_batch&) = {
    multiply_while_packing<f32>, multiply_while_packing<f16>, multiply_while_packing<b16>};

void multiply_all_tiles(const gemm_panel_batch& block, size_t column_count) {
  const size_t finished_columns = block.packed_a ? columns_while_packing : 0;
  if (finished_columns > 0) multiply_while_packing_type[block.unpacked_a_type](block);
  for_each_tile(column_count - finished_columns, [&](auto tile_width, size_t j) {
    multiply_tile_column<tile_width, void, gemm_panel>(block, finished_columns + j);
  });
}

// Multiplies some rows by a few of the last n % 8 columns. Each element of C has four partial sums. For each p,
// `operands` loads column p of A and row p of B, and `advance` moves on to the next p.
template <size_t Columns, class Vector, class Element>
void multiply_tail_columns(const gemm_block& block, tile_operands<Vector, Element> operands, size_t i, size_t j) {
  Vector sums[Columns][4];
  for (auto& column_sums : sums)
    for (Vector& sum : column_sums) sum = Vector(0.0f);
  size_t p = 0;
  for (; block.k - p >= 4; p += 4)
    for (size_t sum_index = 0; sum_index < 4; ++sum_index, operands.advance()) {
      const Vector row_values = operands.load_row_vector();
      for (size_t column = 0; column < Columns; ++column)
        sums[column][sum_index] = sums[column][sum_index] + row_values * Vector(operands.load_column_value(column));
    }
  for (auto& column_sums : sums) column_sums[0] = (column_sums[3] + column_sums[2]) + (column_sums[1] + column_sums[0]);
  for (; p < block.k; ++p, operands.advance())
    for (size_t column = 0; column < Columns; ++column)
      sums[column][0] = sums[column][0] + operands.load_row_vector() * Vector(operands.load_column_value(column));
  for (size_t column = 0; column < Columns; ++column) apply_epilogue(block.output, i, j + column, sums[column][0]);
}

// --- The last m % 8 rows ----------------------------------------------------------------------------

// The first four elements of each of four rows, one row after another, and the last four elements of each row.
struct row_halves {
  twice<lanes> first_halves, last_halves;
};
// Loads eight elements of each of four rows. Returns the first four elements of rows 0 to 3, and then the last four.
// 16-bit elements are put into this order before they are converted to fp32, since they then fill half the registers.
template <class Element, class T>
row_halves load_row_halves(const T* row_0, const T* row_1, const T* row_2, const T* row_3) {
#ifdef __AVX512F__
  if constexpr (sizeof(T) == 2) {
    const auto load_two_rows = [](const T* lower, const T* upper) {
      return _mm256_inserti128_si256(_mm256_castsi128_si256(Element::load_raw(lower).v), Element::load_raw(upper).v, 1);
    };
    const __m256i rows_0_2 = load_two_rows(row_0, row_2), rows_1_3 = load_two_rows(row_1, row_3);
    // Four elements have 64 bits. `unpacklo` returns the first four of rows 0 to 3, and `unpackhi` the last four.
    return {Element::pair_to_fp32(_mm256_unpacklo_epi64(rows_0_2, rows_1_3)),
            Element::pair_to_fp32(_mm256_unpackhi_epi64(rows_0_2, rows_1_3))};
  }
#endif
  // A quarter of these registers has the first four elements of a row (quarters 0 and 2), or the last four (1 and 3).
  const twice<lanes> rows_0_1(Element::load(row_0), Element::load(row_1)),
      rows_2_3(Element::load(row_2), Element::load(row_3));
  return {even_quarters(rows_0_1, rows_2_3), odd_quarters(rows_0_1, rows_2_3)};
}

// The dot products of eight rows with some columns. Each dot product has four partial sums, one for each remainder of
// the element index modulo 4. A vector has the partial sums of four rows, in this order:
//
//   partial_sums[column][0]:   rows 0, 4, 2, 6
//   partial_sums[column][1]:   rows 1, 5, 3, 7
//
// Adding adjacent lanes twice then results in the totals of rows 0 to 7.
template <size_t Columns> struct eight_dot_products {
  twice<lanes> partial_sums[Columns][2];

  // The loops of this struct are unrolled, since the compiler would otherwise keep the sums in memory.
  eight_dot_products() {
#pragma GCC unroll 8
    for (auto& column_sums : partial_sums) column_sums[0] = column_sums[1] = twice<lanes>(0.0f);
  }

  // Multiplies four elements of each even row (if `parity` is 0) or odd row (if it is 1) by four elements of each
  // column.
  void add_products(size_t parity, twice<lanes> row_elements, const float* b, size_t ldb) {
#pragma GCC unroll 8
    for (size_t column = 0; column < Columns; ++column)
      partial_sums[column][parity] =
          partial_sums[column][parity] + row_elements * broadcast_to_quarters(b + column * ldb);
  }

  void store_totals(lanes (&totals)[Columns]) const {
#pragma GCC unroll 8
    for (size_t column = 0; column < Columns; ++column) {
      const auto& [even, odd] = partial_sums[column];
      totals[column] = add_adjacent(add_adjacent(even.lower(), odd.lower()), add_adjacent(even.upper(), odd.upper()));
    }
  }
};

// Computes the dot products of eight rows of `a` with some columns of `b`, from index p to `end`. The elements of the
// rows and columns are contiguous. totals[j] receives the dot products of the eight rows and column j. If
// prefetch_offset isn't 0, also prefetches the elements of the rows that are prefetch_offset elements further.
//
// Each dot product has four partial sums, one for each p % 4. The last products, of which there are fewer than 4, are
// added to the total one by one. Rows are loaded in the order 0, 4, 2, 6 and 1, 5, 3, 7, since adding adjacent lanes
// then results in the totals of rows 0 to 7 (see `eight_dot_products`).
//
// Not inlined, because the loop needs all registers. Flattened (all calls are inlined), because short rows would spend
// much time on calls.
template <class Element, size_t Columns>
[[gnu::noinline, gnu::flatten]] void dot_eight_rows(const typename Element::type* a, ptrdiff_t a_row_stride,
                                                    ptrdiff_t prefetch_offset, const float* b, size_t ldb, size_t p,
                                                    size_t end, lanes (&totals)[Columns]) {
  using type = typename Element::type;
  const auto row_ptr = [&](size_t row) { return a + static_cast<ptrdiff_t>(row) * a_row_stride + p; };
  eight_dot_products<Columns> sums;
  // Adds the products of eight elements of each even row (if `parity` is 0) or odd row (if it is 1).
  const auto add_eight = [&](size_t parity) {
    // Loads eight elements of four rows: elements p to p + 3 of each row, and then elements p + 4 to p + 7.
    const auto [first_four, last_four] = load_row_halves<Element>(row_ptr(parity), row_ptr(parity + 4),
                                                                  row_ptr(parity + 2), row_ptr(parity + 6));
    sums.add_products(parity, first_four, b + p, ldb);
    sums.add_products(parity, last_four, b + p + 4, ldb);
  };
  // The same for four elements. `load_four` loads them into the lower half of a register, and `even_quarters` combines
  // the lower halves of four registers.
  const auto load_four = [&](size_t row) { return Element::load(partial_block<type>(row_ptr(row), 4).raw); };
  const auto add_four = [&](size_t parity) {
    const twice<lanes> first_rows(load_four(parity), load_four(parity + 4));
    const twice<lanes> last_rows(load_four(parity + 2), load_four(parity + 6));
    sums.add_products(parity, even_quarters(first_rows, last_rows), b + p, ldb);
  };
  for (; end - p >= 8; p += 8) {
    const bool should_prefetch = prefetch_offset != 0 && p % 16 == 0;            // 16 floats fill a cache line
    if (should_prefetch)
      for (size_t row = 0; row < 8; ++row) __builtin_prefetch(row_ptr(row) + prefetch_offset);
    add_eight(0);
    add_eight(1);
  }
  if (end - p >= 4) {
    add_four(0);
    add_four(1);
    p += 4;
  }
  sums.store_totals(totals);
  for (; p < end; ++p) {                             // the last products, of which there are fewer than 4
    const lanes elements = gather_eight<Element>([&](size_t row) { return *row_ptr(row); });
    for (size_t column = 0; column < Columns; ++column)
      totals[column] = totals[column] + elements * lanes(b[column * ldb + p]);
  }
}

// Multiplies some of the last m % 8 rows by 8 columns. Exchanges the operands: passes the columns to dot_eight_rows as
// its rows.
template <size_t RowCount>
void multiply_tail_rows(const gemm_block& block, const float* a_tail_rows, size_t i, size_t j) {
  lanes totals[RowCount];
  dot_eight_rows<f32>(block.b + j * block.ldb, static_cast<ptrdiff_t>(block.ldb), 0, a_tail_rows, k_block_size, 0,
                      block.k, totals);
  for (size_t row = 0; row < RowCount; ++row) {
    float row_results[8];
    totals[row].store(row_results);
    for (size_t column = 0; column < 8; ++column)
      apply_epilogue(block.output, i + row, j + column, row_results[column]);
  }
}

// tail_mask(n) returns a mask of the last n lanes.
constexpr uint32_t all_bits = ~0u;
constexpr uint32_t tail_masks[16] = {0, 0, 0, 0, 0, 0, 0, 0,
                                     all_bits, all_bits, all_bits, all_bits, all_bits, all_bits, all_bits, all_bits};
lanes tail_mask(size_t used_lanes) { return lanes::load(reinterpret_cast<const float*>(tail_masks) + used_lanes); }

float horizontal_sum(lanes vector) {
  float values[8];
  (vector + upper_halves(vector, vector)).store(values);
  return (values[0] + values[2]) + (values[1] + values[3]);
}

// Returns the dot product of contiguous vectors with n >= 8 elements. Adds blocks of 8 elements to four partial sums in
// turn. The last block ends with the last element, so it may overlap the previous block. Elements in both blocks are
// only added once: as part of the last block if there are only two blocks, and otherwise as part of the previous one.
// Results depend on this order, so it must not change.
//
// Example: with 11 elements, the blocks begin at elements 0 and 3. The elements 3 to 7 are in both, so the last five
// lanes of the first block are set to 0. tail_mask(n) selects the last n lanes.
float sdot_contiguous(size_t n, const float* x, const float* y) {
  const auto multiply_eight = [&](size_t i) { return lanes::load(x + i) * lanes::load(y + i); };
  if (n == 8) return horizontal_sum(multiply_eight(0));
  const lanes last_block = multiply_eight(n - 8);
  if (n < 16) {
    const size_t overlap = 16 - n;
    return horizontal_sum(and_not(tail_mask(overlap), multiply_eight(0)) + last_block);
  }
  const size_t new_elements = (n - 1) % 8 + 1;       // elements of the last block that aren't in the previous one
  lanes sums[4] = {multiply_eight(0), last_block & tail_mask(new_elements), 0.0f, 0.0f};
  size_t i = 8;
  for (; n - i > 32; i += 32)
    for (size_t sum_index = 0; sum_index < 4; ++sum_index)
      sums[sum_index] = sums[sum_index] + multiply_eight(i + 8 * sum_index);
  if (n - i > 16) {
    for (size_t sum_index = 0; sum_index < 2; ++sum_index)
      sums[sum_index] = sums[sum_index] + multiply_eight(i + 8 * sum_index);
    i += 16;
  }
  if (n - i > 8) sums[0] = sums[0] + multiply_eight(i);
  return horizontal_sum((sums[0] + sums[1]) + (sums[2] + sums[3]));
}

float sdot(size_t n, const float* x, ptrdiff_t x_stride, const float* y, ptrdiff_t y_stride) {
  if (x_stride == 1 && y_stride == 1 && n >= 8) return sdot_contiguous(n, x, y);
  float sums[4] = {};
  for (size_t i = 0; i < n; ++i, x += x_stride, y += y_stride) sums[i % 4] += *x * *y;
  return (sums[3] + sums[1]) + (sums[0] + sums[2]);
}

template <class Element> void pack_contiguous_rows(const gemm_packing& packing);
template <class Element> void pack_as_fp32(const gemm_packing& packing);

// --- One block --------------------------------------------------------------------------------------

// Applies the epilogue to C without multiplying anything, because k is 0.
void apply_epilogue_only(const gemm_output& output, size_t m, size_t n) {
  for (size_t j = 0; j < n; ++j) {
    size_t i = 0;
    for (; m - i >= 8; i += 8) apply_epilogue(output, i, j, lanes(0.0f));
    for (; i < m; ++i) apply_epilogue(output, i, j, 0.0f);
  }
}

// Multiplies the full groups of 8 rows by the columns from `first_column` on, of which there are fewer than 8.
void multiply_last_columns(const gemm_panel_batch& block, size_t full_group_rows, size_t first_column) {
  for_each_tile<max_tail_columns>(block.n - first_column, [&](auto column_count, size_t tail_column) {
    const size_t j = first_column + tail_column;
    const float* const b = block.b + j * block.ldb;
    for_each_row_group<tail_column_vector>(full_group_rows, [&]<class Vector>(std::type_identity<Vector>, size_t i) {
      const float* const a = packed_a_ptr(block, i);
      const tile_operands<Vector> operands{a, b, block.a_k_stride, block.a_micropanel_stride, block.ldb};
      multiply_tail_columns<column_count>(block, operands, i, j);
    });
  });
}

// Multiplies the rows from `first_row` on, of which there are fewer than 8, by all columns. Element (r, p) of these
// rows is at a_tail_rows[r * k_block_size + p], where r is counted from `first_row`. Full groups of 8 columns are
// multiplied by several rows at a time, as many as fit into the registers (`max_dot_vectors`). The last columns are
// multiplied one element of C at a time.
void multiply_last_rows(const gemm_panel_batch& block, const float* a_tail_rows, size_t first_row) {
  const size_t full_group_columns = block.full_group_columns();
  for_each_tile<max_dot_vectors>(block.m - first_row, [&](auto row_count, size_t tail_row) {
    const float* const a_rows = a_tail_rows + tail_row * k_block_size;
    for (size_t j = 0; j < full_group_columns; j += 8)
      multiply_tail_rows<row_count>(block, a_rows, first_row + tail_row, j);
  });
  for (size_t i = first_row; i < block.m; ++i) {
    const float* const a_row = a_tail_rows + (i - first_row) * k_block_size;
    for (size_t j = full_group_columns; j < block.n; ++j)
      apply_epilogue(block.output, i, j, sdot(block.k, a_row, 1, block.b + j * block.ldb, 1));
  }
}

// Computes C for one block of k. The order of additions depends on the part of C, so each has its own function: full
// groups of 8 rows and 8 columns (tiles), the last n % 8 columns, and the last m % 8 rows.
void multiply_block(const gemm_panel_batch& block) {
  if (block.k == 0) return apply_epilogue_only(block.output, block.m, block.n);
  const size_t full_group_rows = block.m / 8 * 8, full_group_columns = block.full_group_columns();
  multiply_all_tiles(block, full_group_columns);
  if (full_group_columns < block.n) multiply_last_columns(block, full_group_rows, full_group_columns);
  if (full_group_rows == block.m) return;
  if (block.a_tail_rows) return multiply_last_rows(block, block.a_tail_rows, full_group_rows);
  // A is read in place, so its last rows are copied first.
  float a_tail_rows[7 * k_block_size];
  const float* const a = block.a + full_group_rows;
  const size_t tail_row_count = block.m - full_group_rows;
  if (tail_row_count == 1) {                         // transposing takes longer than it saves
    for (size_t p = 0; p < block.k; ++p) a_tail_rows[p] = a[p * block.a_k_stride];
  } else {
    pack_contiguous_rows<f32>({.in = a,
                               .column_stride = 1,
                               .row_stride = static_cast<ptrdiff_t>(block.a_k_stride),
                               .columns = tail_row_count,
                               .rows = block.k,
                               .out = a_tail_rows,
                               .out_stride = k_block_size});
  }
  multiply_last_rows(block, a_tail_rows, full_group_rows);
}

// Calls compute_product(batch) for each product of a batch, with pointers to the matrices of this product.
template <class Batch, class F>
[[gnu::always_inline]] inline void for_each_batch_item(Batch& batch, F compute_product) {
  for (size_t remaining = batch.batch_count; remaining > 0; --remaining) {
    compute_product(std::as_const(batch));
    const auto [c_offset, a_offset, b_offset] = batch.batch_stride;
    batch.a += a_offset;
    batch.b += b_offset;
    batch.output.c += c_offset;
    if (batch.output.old_c) batch.output.old_c += c_offset;
  }
}

void multiply_panels(gemm_panel_batch batch) { for_each_batch_item(batch, multiply_block); }

void accumulate_panel_product(const gemm_panel& block) {
  const bool accumulate = block.output.old_c != nullptr;
  if (block.k == 0) {
    if (!accumulate) apply_epilogue_only(block.output, block.m, block.n);      // sets the sums to 0
    return;
  }
  for_each_tile(block.n, [&](auto column_count, size_t j) {
    multiply_tile_column<column_count>(block, j, accumulate);
  });
}

// --- Small k ----------------------------------------------------------------------------------------

// Computes up to eight rows of C. For each column of A, a register has the elements in these rows. K is the number of
// columns, so that all loops over them are unrolled. With `InOrder`, the products of all sums are added one by one.
template <size_t K, bool InOrder> class small_k_rows {
 public:
  small_k_rows(const gemm_small_k& args, size_t first_row_index)
      : block(args), first_row(first_row_index), row_count(std::min<size_t>(args.m - first_row_index, 8)) {
    const float* a_column = block.a + static_cast<ptrdiff_t>(first_row_index) * block.a_row_stride;
    if (block.a_row_stride == 1) {
      for (size_t p = 0; p < K; ++p, a_column += block.a_k_stride) a[p] = partial_block(a_column, row_count);
      return;
    }
    for (size_t p = 0; p < K; ++p, a_column += block.a_k_stride) {
      lanes(0.0f).store(a[p].raw);                   // unused lanes are multiplied, too, and denormals would be slow
      for (size_t row = 0; row < row_count; ++row)
        a[p].raw[row] = a_column[static_cast<ptrdiff_t>(row) * block.a_row_stride];
    }
  }

  void compute_rows() const {
    if constexpr (InOrder) {
      if (row_count == 8) compute_columns(0, block.n, [&](const float* b) { return sum_in_order(b); });
      else compute_columns_of_few_rows(block.n);
      return;
    }
    const size_t full_group_columns = block.full_group_columns();
    if (row_count == 8) {
      compute_columns(0, full_group_columns, [&](const float* b) { return sum_in_order(b); });
      compute_columns(full_group_columns, block.n, [&](const float* b) { return sum_in_four_parts(b); });
      return;
    }
    if (full_group_columns > 0) compute_columns_of_few_rows(full_group_columns);
    const auto compute_sum = [&](const float* b) { return sum_in_sdot_order(b); };
    const size_t next_column =
        block.has_separate_columns ? compute_contiguous_columns(block.n, compute_sum) : full_group_columns;
    compute_columns(next_column, block.n, compute_sum);
  }

 private:
  lanes multiply_a_column(const float* b, size_t p) const {
    return lanes::load(a[p].raw) * lanes(b[static_cast<ptrdiff_t>(p) * b_row_stride]);
  }
  lanes sum_in_order(const float* b) const {
    lanes sum(0.0f);
#pragma GCC unroll 8
    for (size_t p = 0; p < K; ++p) sum = sum + multiply_a_column(b, p);
    return sum;
  }
  // Uses four partial sums, one for each remainder of the column index in A modulo 4. Only the first one starts with 0.
  // The others start with -0, since the compiler omits additions to -0, which change nothing.
  lanes sum_in_four_parts(const float* b) const {
    lanes sums[4] = {0.0f, -0.0f, -0.0f, -0.0f};
    const size_t end = K / 4 * 4;
#pragma GCC unroll 4
    for (size_t p = 0; p < end; p += 4)
      for (size_t sum_index = 0; sum_index < 4; ++sum_index)
        sums[sum_index] = sums[sum_index] + multiply_a_column(b, p + sum_index);
    lanes total = (sums[3] + sums[2]) + (sums[1] + sums[0]);
    for (size_t p = end; p < K; ++p) total = total + multiply_a_column(b, p);
    return total;
  }
  // Adds the products in the same order as `sdot` for contiguous vectors. k is at most `max_small_k`, which is 16.
  //
  // - With k < 8, there are four partial sums, one for each p % 4.
  // - Otherwise, there are eight, which are the lanes of a vector in `sdot`. The first 8 products are added to them,
  //   except for those that are also among the last 8, and then the last 8.
  lanes sum_in_sdot_order(const float* b) const {
    if (K < 8) {
      // The compiler omits additions to -0, which change nothing. One sum starts with 0, so that the total is never -0.
      lanes sums[4] = {0.0f, -0.0f, -0.0f, -0.0f};
#pragma GCC unroll 8
      for (size_t p = 0; p < K; ++p) sums[p % 4] = sums[p % 4] + multiply_a_column(b, p);
      return (sums[3] + sums[1]) + (sums[0] + sums[2]);
    }
    lanes sums[8];
    for (lanes& sum : sums) sum = lanes(0.0f);
    for (size_t p = 0; p + 8 < K; ++p) sums[p] = multiply_a_column(b, p);
    for (size_t p = 0; p < 8; ++p) sums[p] = sums[p] + multiply_a_column(b, K - 8 + p);
    return ((sums[0] + sums[4]) + (sums[2] + sums[6])) + ((sums[1] + sums[5]) + (sums[3] + sums[7]));
  }

  // Whether the sums of fewer than 8 rows are those of `sum_in_four_parts`, at least in full groups of 8 columns.
  static constexpr bool sums_rows_in_four_parts = K >= 4 && !InOrder;

  // Computes the columns before `end` for fewer than 8 rows. `end` is a multiple of 8, unless the sums are in order.
  void compute_columns_of_few_rows(size_t end) const {
    // compute_columns_by_sixteen isn't inlined. Its call takes as long as the product of two 3 x 3 matrices, so it is
    // skipped for few columns.
    const size_t computed_columns = end < 16 ? 0 : compute_columns_by_sixteen(end);
    const auto compute_other_columns = [&](const auto& compute_sum) {
      const size_t next_column = computed_columns > 0 ? computed_columns : compute_contiguous_columns(end, compute_sum);
      compute_columns(next_column, end, compute_sum);
    };
    if (sums_rows_in_four_parts) return compute_other_columns([&](const float* b) { return sum_in_four_parts(b); });
    // With a smaller k, B has for example points with two or three coordinates. Stores to C can't alias this copy of A,
    // so it stays in registers.
    compute_other_columns([copy = *this](const float* b) { return copy.sum_in_order(b); });
  }

  // Computes columns of C before column `end`, sixteen at a time, and returns their number. Transposes sixteen columns
  // of B, so that each column is in a lane. Returns 0 if this isn't supported. It is for few rows, contiguous columns
  // of B and C, and a k of up to `max_short_row_length`. Old values of C can't be added.
  [[gnu::noinline]] size_t compute_columns_by_sixteen([[maybe_unused]] size_t end) const {
#ifdef __AVX512F__
    if constexpr (K <= max_short_row_length) {
      const bool are_columns_contiguous = block.output.ldc == row_count && block.ldb == K && b_row_stride == 1;
      if (!are_columns_contiguous || block.output.old_c) return 0;
      switch (row_count) {
        case 1: return compute_rows_by_sixteen_columns<1>(end);
        case 2: return compute_rows_by_sixteen_columns<2>(end);
        case 3: return compute_rows_by_sixteen_columns<3>(end);
        case 4: return compute_rows_by_sixteen_columns<4>(end);
        default: return 0;
      }
    }
#endif
    return 0;
  }

#ifdef __AVX512F__
  // Computes columns of C before column `end`, sixteen at a time, and returns their number. C has `Rows` rows and
  // contiguous columns, so element (r, j) is at c[r + j * Rows]. a[p] has column p of A. `transpose_rows` reads sixteen
  // columns of B, with K elements each, and stores row p of them in b_rows[p].
  //
  // Adds the products in the same order as `sum_in_order`, or as `sum_in_four_parts` if `sums_rows_in_four_parts`. Both
  // begin with 0, so that a sum is never -0.
  template <size_t Rows> size_t compute_rows_by_sixteen_columns(size_t end) const {
    // Local copies, which stores to C can't alias.
    const small_k_rows copy = *this;
    const float *const b = block.b, *const bias = block.output.bias;
    float* const c = block.output.c;
    size_t j = 0;
    for (; end - j >= 16; j += 16) {
      sixteen_lanes b_rows[K], sums[Rows];
      transpose_rows(b_rows, b + j * K);
      for (size_t r = 0; r < Rows; ++r) {
        const auto multiply = [&](size_t p) { return sixteen_lanes(copy.a[p].raw[r]) * b_rows[p]; };
        sixteen_lanes sum = sixteen_lanes(0.0f) + multiply(0);
        // the number of products that are added to four partial sums
        constexpr size_t grouped_count = sums_rows_in_four_parts ? K / 4 * 4 : 0;
        if constexpr (grouped_count > 0) {
          sixteen_lanes other_sums[] = {multiply(1), multiply(2), multiply(3)};
          if constexpr (grouped_count == 8) {
            sum = sum + multiply(4);
            for (size_t i = 0; i < 3; ++i) other_sums[i] = other_sums[i] + multiply(5 + i);
          }
          sum = (other_sums[2] + other_sums[1]) + (other_sums[0] + sum);
        }
        for (size_t p = std::max<size_t>(grouped_count, 1); p < K; ++p) sum = sum + multiply(p);
        sums[r] = sum;
        if (bias) sums[r] = sums[r] + sixteen_lanes(bias[r]);
      }
      store_columns_as_rows(c + j * Rows, sums);
    }
    return j;
  }
#endif

  // For columns of C that are shorter than a register, stores a full register for each column. The next column
  // overwrites the excess lanes, so the columns have to be contiguous, without an epilogue. Returns the number of
  // computed columns. This is 0 if C isn't suitable. Otherwise, it excludes the last few columns, for which a register
  // would reach beyond column `end`.
  template <class F> size_t compute_contiguous_columns(size_t end, F compute_sum) const {
    if (block.output.old_c || block.output.bias || block.output.ldc != row_count) return 0;
    const size_t column_count = end - std::min(end, 7 / row_count), ldc = row_count;
    const auto ldb = static_cast<ptrdiff_t>(block.ldb);
    const float* b = block.b;
    float* c = block.output.c;
    for (size_t j = 0; j < column_count; ++j, b += ldb, c += ldc) compute_sum(b).store(c);
    return column_count;
  }

  // Computes the columns of C from `begin` to `end`, and applies the epilogue: C = beta * old_c + sum + bias. There are
  // up to eight rows: `row_count` rows, from `first_row` on. compute_sum(b) returns their sums for the column of B at
  // `b`.
  template <class F> void compute_columns(size_t begin, size_t end, F compute_sum) const {
    const auto ldb = static_cast<ptrdiff_t>(block.ldb);
    const float* b = block.b + static_cast<ptrdiff_t>(begin) * ldb;
    // A local copy, which stores to C can't alias, so it stays in registers.
    const gemm_output output = block.output;
    const auto load_rows = [&](const float* source) { return lanes::load(partial_block(source, row_count).raw); };
    for (size_t j = begin; j < end; ++j, b += ldb) {
      lanes result = compute_sum(b);
      if (output.old_c) result = load_rows(output.old_c + first_row + j * output.old_ldc) * lanes(output.beta) + result;
      if (output.bias) result = result + load_rows(output.bias + first_row);
      float* const c = output.c + first_row + j * output.ldc;
      if (row_count == 8) {
        result.store(c);
      } else {
        partial_block<float> tail;
        result.store(tail.raw);
        tail.copy_to(c, row_count);
      }
    }
  }

  const gemm_small_k& block;
  const size_t first_row, row_count;
  const ptrdiff_t b_row_stride = block.b_row_stride;
  partial_block<float> a[K];
};

// Computes all products of a batch. K is the template argument of `small_k_rows`. Aligned to a cache line, because the
// time of the short loops depends on their address by up to 30 %.
template <size_t K, bool InOrder>
[[gnu::noinline, gnu::aligned(64)]] void multiply_small_k_batch(gemm_small_k& batch) {
  for_each_batch_item(batch, [](const gemm_small_k& batch_item) {
    for (size_t i = 0; i < batch_item.m; i += 8) small_k_rows<K, InOrder>(batch_item, i).compute_rows();
  });
}

template <bool InOrder> void multiply_small_k(gemm_small_k batch) {
  static constexpr auto functions = []<size_t... index>(std::index_sequence<index...>) {
    return std::array{multiply_small_k_batch<index + 1, InOrder>...};
  }(std::make_index_sequence<max_small_k>{});
  functions[batch.k - 1](batch);
}

// --- Fewer than 8 columns ---------------------------------------------------------------------------

// Returns where to store the product of the block of k that starts at first_k. Blocks after the first one add their
// sums to C, and only the last block adds the bias.
gemm_output output_for_block(const gemm_block& block, size_t first_k) {
  gemm_output output = block.output;
  if (first_k > 0)
    output = {.c = output.c, .ldc = output.ldc, .old_c = output.c, .old_ldc = output.ldc, .bias = output.bias};
  if (first_k + k_block_size < block.k) output.bias = nullptr;
  return output;
}

// Computes the first `row_count` rows of C, eight at a time. Their number is a multiple of 8. Adds the products of each
// block of k to C before it multiplies the next one.
template <class Element> void multiply_full_row_groups(const gemm_unpacked& block, size_t row_count) {
  using type = typename Element::type;
  // Prefetches a short distance ahead in each row, since the hardware prefetcher stops at the end of a page. Near the
  // end of a row, prefetches the start of the row that is processed next, which is eight rows further.
  const size_t prefetch_distance = std::min(2048 / sizeof(type), block.k);
  const ptrdiff_t next_rows_offset = 8 * block.a_stride - static_cast<ptrdiff_t>(block.k);
  const auto prefetch_offset = [&](size_t p) {
    return static_cast<ptrdiff_t>(prefetch_distance) + (p + prefetch_distance < block.k ? 0 : next_rows_offset);
  };
  for (size_t i = 0; i < row_count; i += 8)
    // Runs once for k = 0, too, since the epilogue must be applied.
    for (size_t first_k = 0; first_k == 0 || first_k < block.k; first_k += k_block_size)
      for_each_tile<max_dot_vectors>(block.n, [&](auto column_count, size_t j) {
        lanes totals[column_count];                  // `column_count` is known at compile time
        dot_eight_rows<Element>(static_cast<const type*>(block.a) + static_cast<ptrdiff_t>(i) * block.a_stride,
                                block.a_stride, prefetch_offset(first_k), block.b + j * block.ldb, block.ldb, first_k,
                                std::min(block.k, first_k + k_block_size), totals);
        for (size_t column = 0; column < column_count; ++column)
          apply_epilogue(output_for_block(block, first_k), i, j + column, totals[column]);
      });
}

// Computes the last m % 8 rows of C, from `first_row` on. Multiplies all of them by a block of B while it is in L1.
template <class Element> void multiply_last_unpacked_rows(const gemm_unpacked& block, size_t first_row) {
  const auto* const a = static_cast<const typename Element::type*>(block.a);
  // Runs once for k = 0, too, since the epilogue must be applied.
  for (size_t first_k = 0; first_k == 0 || first_k < block.k; first_k += k_block_size) {
    const size_t k = std::min(block.k - first_k, k_block_size);
    const auto* const a_rows = a + static_cast<ptrdiff_t>(first_row) * block.a_stride + first_k;
    const float* fp32_rows;
    ptrdiff_t fp32_row_stride;
    [[maybe_unused]] float converted_rows[7 * k_block_size];
    if constexpr (std::is_same_v<Element, f32>) {
      fp32_rows = a_rows;
      fp32_row_stride = block.a_stride;
    } else {
      pack_as_fp32<Element>({.in = a_rows,
                             .column_stride = block.a_stride,
                             .row_stride = 1,
                             .columns = block.m - first_row,
                             .rows = k,
                             .out = converted_rows,
                             .out_stride = k_block_size});
      fp32_rows = converted_rows;
      fp32_row_stride = k_block_size;
    }
    const gemm_output output = output_for_block(block, first_k);
    for (size_t i = first_row; i < block.m; ++i, fp32_rows += fp32_row_stride)
      for (size_t j = 0; j < block.n; ++j)
        apply_epilogue(output, i, j, sdot(k, fp32_rows, 1, block.b + j * block.ldb + first_k, 1));
  }
}

template <class Element> void compute_dot_products(const gemm_unpacked& block) {
  const size_t full_group_rows = block.m / 8 * 8;
  multiply_full_row_groups<Element>(block, full_group_rows);
  if (full_group_rows < block.m) multiply_last_unpacked_rows<Element>(block, full_group_rows);
}

// --- Up to 32 columns -------------------------------------------------------------------------------

using product_vector = std::conditional_t<(lane_count<tile_rows> < micropanel_rows), tile_rows, twice<lanes>>;

// Adds a few outer products to the sums of some groups of 16 rows and n columns. `value_barrier` makes the compiler
// finish the products of all groups before it adds them, so that multipliers and adders stay busy.
template <class Element, size_t Groups, size_t Products>
void add_products_to_row_groups(const typename Element::type* const (&a_columns)[Products],
                                const float (*b_values)[Products], size_t n, float* sums, bool accumulate) {
  for (size_t first_row = 0; first_row < micropanel_rows; first_row += lane_count<product_vector>) {
    product_vector a_vectors[Groups][Products];
    for (size_t group = 0; group < Groups; ++group)
      for (size_t product = 0; product < Products; ++product)
        a_vectors[group][product] = load_blocks<product_vector>(contiguous_reader<Element>{a_columns[product]},
                                                                group * micropanel_rows + first_row);
    float* column_sums = sums + first_row;
    for (size_t j = 0; j < n; ++j, column_sums += micropanel_rows) {
      product_vector group_sums[Groups];
      for (size_t group = 0; group < Groups; ++group)
        group_sums[group] =
            accumulate ? product_vector::load(column_sums + group * micropanel_rows * n) : product_vector(0.0f);
      for (size_t product = 0; product < Products; ++product) {
        const product_vector b_value(b_values[j][product]);
        for (size_t group = 0; group < Groups; ++group)
          group_sums[group] = group_sums[group] + value_barrier(a_vectors[group][product] * b_value);
      }
      for (size_t group = 0; group < Groups; ++group)
        group_sums[group].store(column_sums + group * micropanel_rows * n);
    }
  }
}

// Returns the offset from the `Products` columns of A at index p to those that are processed next. After the last ones,
// the next call will probably read further rows of the first ones.
template <size_t Products> ptrdiff_t next_columns_offset(const gemm_outer_products& block, size_t p) {
  const bool are_last_products = block.k - p < 2 * Products;
  return are_last_products ? static_cast<ptrdiff_t>(block.m) - static_cast<ptrdiff_t>(p) * block.a_stride
                           : static_cast<ptrdiff_t>(Products) * block.a_stride;
}

// Copies up to 16 elements, and pads them with zeros.
template <class T> void copy_padded(const T* elements, size_t count, T (&copy)[micropanel_rows]) {
  const size_t first_count = std::min<size_t>(count, 8);
  std::copy_n(partial_block<T>(elements, first_count).raw, 8, copy);
  std::copy_n(partial_block<T>(elements + first_count, count - first_count).raw, 8, copy + 8);
}

// Adds `Products` outer products to the sums of all rows: column p of A times row p of B, and so on. Processes groups
// of 16 rows, in which the sums of a column are contiguous.
template <class Element, size_t Products>
void add_products_to_all_rows(const gemm_outer_products& block, size_t p, bool accumulate) {
  using type = typename Element::type;
  // Copies the used rows of B. The copy is contiguous, so it takes less space in L1.
  float b_values[max_outer_product_columns][Products];
  const float* b = block.b + static_cast<ptrdiff_t>(p) * block.b_row_stride;
  for (size_t j = 0; j < block.n; ++j, b += block.ldb)
    for (size_t product = 0; product < Products; ++product)
      b_values[j][product] = b[static_cast<ptrdiff_t>(product) * block.b_row_stride];
  const type* a_columns[Products];
  for (size_t product = 0; product < Products; ++product)
    a_columns[product] = static_cast<const type*>(block.a) + static_cast<ptrdiff_t>(p + product) * block.a_stride;

  // Prefetches a short distance ahead in each column of A: row i + distance while row i is processed. If there is no
  // such row, prefetches row i + distance - m of the columns that are processed next, which begin `next_columns_offset`
  // elements after these columns.
  constexpr auto prefetch_distance = static_cast<ptrdiff_t>(1024 / sizeof(type));
  const ptrdiff_t offset_in_next_columns =
      next_columns_offset<Products>(block, p) + prefetch_distance - static_cast<ptrdiff_t>(block.m);
  float* sums = block.output.c;
  size_t i = 0;
  const auto process_row_groups = [&](auto group_count) {
    constexpr size_t group_height = group_count * micropanel_rows;
    for (; block.m - i >= group_height; i += group_height, sums += group_height * block.n) {
      const bool is_near_end = static_cast<ptrdiff_t>(block.m - i) <= prefetch_distance;
      const ptrdiff_t prefetch_offset = is_near_end ? offset_in_next_columns : prefetch_distance;
      for (const type* a_column : a_columns)
        for (size_t row = 0; row < group_height; row += micropanel_rows)
          __builtin_prefetch(a_column + prefetch_offset + row);
      add_products_to_row_groups<Element, group_count>(a_columns, b_values, block.n, sums, accumulate);
      for (const type*& a_column : a_columns) a_column += group_height;
    }
  };
  process_row_groups(std::integral_constant<size_t, row_groups_at_once>{});
  if constexpr (row_groups_at_once > 1) process_row_groups(std::integral_constant<size_t, 1>{});
  const size_t remaining_rows = block.m - i;
  if (remaining_rows == 0) return;
  // The last rows don't fill a group. They are copied, since the memory after them may not be accessible.
  type last_rows[Products][micropanel_rows];
  for (size_t product = 0; product < Products; ++product) {
    copy_padded(a_columns[product], remaining_rows, last_rows[product]);
    a_columns[product] = last_rows[product];
  }
  add_products_to_row_groups<Element, 1>(a_columns, b_values, block.n, sums, accumulate);
}

template <class Element> void add_outer_products(const gemm_outer_products& block) {
  const bool accumulate = block.output.old_c;
  size_t p = 0;
  for (; block.k - p >= outer_products_at_once; p += outer_products_at_once)
    add_products_to_all_rows<Element, outer_products_at_once>(block, p, accumulate || p > 0);
  for (; block.k - p >= 3; p += 3) add_products_to_all_rows<Element, 3>(block, p, accumulate || p > 0);
  for (; p < block.k; ++p) add_products_to_all_rows<Element, 1>(block, p, accumulate || p > 0);
  if (block.k == 0 && !accumulate)
    std::fill_n(block.output.c, (block.m + micropanel_rows - 1) / micropanel_rows * micropanel_rows * block.n, 0.0f);
}

// Multiplies few rows by one column. The four partial sums of each row stay in registers during the whole product.
template <class Element> void compute_short_gemv(const gemm_unpacked& block) {
  using widest_vector = std::conditional_t<(lane_count<tile_rows> > micropanel_rows), twice<tile_rows>, tile_rows>;
  for_each_row_group<widest_vector>(block.m, [&]<class Vector>(std::type_identity<Vector>, size_t i) {
    const auto* const a = static_cast<const typename Element::type*>(block.a) + i;
    // `tile_operands` loads a vector of more than 16 rows as two halves, and expects the distance between them. The
    // halves are adjacent, because A isn't packed.
    const auto a_stride = static_cast<size_t>(block.a_stride);
    const tile_operands<Vector, Element> operands{.a = a,
                                                  .b = block.b,
                                                  .a_k_stride = a_stride,
                                                  .a_micropanel_stride = lane_count<Vector> / 2,
                                                  .ldb = 0,
                                                  .a_prefetch_offset = 16 * a_stride};
    multiply_tail_columns<1>(block, operands, i, 0);
  });
}

void add_four_partial_sums(float* sums, size_t sum_count) {
  for (size_t i = 0; i < sum_count; i += 8) {
    const auto load_quarter = [&](size_t quarter) { return lanes::load(sums + i + quarter * sum_count); };
    ((load_quarter(3) + load_quarter(2)) + (load_quarter(1) + load_quarter(0))).store(sums + i);
  }
}

void store_outer_products(const gemm_output& output, const float* sums, size_t m, size_t n) {
  for (size_t first_row = 0; first_row < m; first_row += micropanel_rows)
    for (size_t j = 0; j < n; ++j, sums += micropanel_rows)
      for (size_t i = first_row; i < std::min(m, first_row + micropanel_rows); i += 8)
        apply_epilogue(output, i, j, lanes::load(sums + i - first_row));
}

void store_transposed(const gemm_output& output, const float* sums, size_t sums_stride, size_t m, size_t n) {
  size_t i = 0;
  for (; m - i >= 8; i += 8, sums += 8 * sums_stride)
    for (size_t first_column = 0; first_column < n; first_column += 8) {
      lanes columns[8];                              // holds the rows of an 8 x 8 block until they are transposed
      for (size_t row = 0; row < 8; ++row) columns[row] = lanes::load(sums + row * sums_stride + first_column);
      transpose(columns);
      const size_t column_count = std::min<size_t>(8, n - first_column);
      for (size_t column = 0; column < column_count; ++column)
        apply_epilogue(output, i, first_column + column, columns[column]);
    }
  for (; i < m; ++i, sums += sums_stride)
    for (size_t j = 0; j < n; ++j) apply_epilogue(output, i, j, sums[j]);
}

// --- Packing ----------------------------------------------------------------------------------------

float* packed_ptr(const gemm_packing& packing, size_t column, size_t row) {
  return packing.out + column / 8 * packing.out_eight_columns_stride + column % 8 * packing.out_stride +
         row / micropanel_rows * packing.out_micropanel_stride + row % micropanel_rows;
}

// Packs up to 8 rows from `first_row` on, element by element, for all columns from `column` on.
template <class Element>
void pack_elementwise(const gemm_packing& packing, size_t column, size_t first_row, size_t row_count) {
  using type = typename Element::type;
  for (; column < packing.columns; ++column) {
    const type* in = static_cast<const type*>(packing.in) + static_cast<ptrdiff_t>(column) * packing.column_stride;
    partial_block<type> elements;
    if (packing.row_stride == 1) {
      elements = partial_block<type>(in + first_row, row_count);
    } else {
      elements = partial_block<type>(in, 0);                   // sets all elements to 0
      for (size_t row_index = 0; row_index < row_count; ++row_index)
        elements.raw[row_index] = in[static_cast<ptrdiff_t>(first_row + row_index) * packing.row_stride];
    }
    (Element::load(elements.raw) * lanes(packing.scale)).store(packed_ptr(packing, column, first_row));
  }
}

// Packs a matrix whose columns are contiguous: copies its columns as fp32, multiplied by `packing.scale`. The result
// consists of micropanels: 16 elements of a column are contiguous, and the next 16 begin `out_micropanel_stride` floats
// further. `packed_ptr` returns where the element in column j and row `begin` is stored.
template <class Element> void pack_contiguous_columns(const gemm_packing& packing) {
  const auto* in = static_cast<const typename Element::type*>(packing.in);
  const size_t rows_rounded_to_8 = packing.rows / 8 * 8;
  // With a single column, packing.column_stride is arbitrary and must not be used.
  const ptrdiff_t column_stride = packing.columns > 1 ? packing.column_stride : 0;
  // Packs eight columns at a time, a few rows of each, since the hardware prefetcher can follow eight streams.
  constexpr size_t columns_at_once = 8, rows_at_once = 64;
  const auto pack_rows_of_column = [&](const auto* column, size_t j, size_t begin, size_t end) {
    float* out = packed_ptr(packing, j, begin);
    size_t i = begin;
    // After the last column, memory may be unmapped. Prefetching from there would take longer than packing.
    const bool has_next_column = j + 2 * columns_at_once < packing.columns;
    const ptrdiff_t prefetch_offset = has_next_column ? 2 * columns_at_once * column_stride : 0;
    for (; end - i >= 16; i += 16, out += packing.out_micropanel_stride) {
      __builtin_prefetch(column + i + prefetch_offset, 0, 2);
      (load_blocks<twice<lanes>>(contiguous_reader<Element>{column}, i) * twice<lanes>(packing.scale)).store(out);
    }
    if (i < end) (Element::load(column + i) * lanes(packing.scale)).store(out);      // `end` is a multiple of 8
  };
  for (size_t first_column = 0; first_column < packing.columns; first_column += columns_at_once) {
    const size_t end_column = std::min(packing.columns, first_column + columns_at_once);
    for (size_t first_row = 0; first_row < rows_rounded_to_8; first_row += rows_at_once) {
      const size_t end_row = std::min(rows_rounded_to_8, first_row + rows_at_once);
      const auto* column = in;
      for (size_t j = first_column; j < end_column; ++j, column += column_stride)
        pack_rows_of_column(column, j, first_row, end_row);
    }
    in += columns_at_once * column_stride;
  }
  if (rows_rounded_to_8 < packing.rows)
    pack_elementwise<Element>(packing, 0, rows_rounded_to_8, packing.rows - rows_rounded_to_8);
}

// Packs up to eight rows of up to eight contiguous elements: transposes them in registers, and stores each column from
// `out` on, as eight floats. Missing rows become zeros. `row_length` is the constant 8 for full blocks, so that the
// compiler unrolls the last loop.
template <class Element, class Width>
[[gnu::always_inline]] inline void pack_transposed(const gemm_packing& packing, const typename Element::type* in,
                                                   size_t row_count, Width row_length, float* out) {
  const lanes scale(packing.scale);
  lanes rows[8];
  for (size_t i = 0; i < 8; ++i) {
    const auto* const row = in + static_cast<ptrdiff_t>(i) * packing.row_stride;
    __builtin_prefetch(row + 8 * packing.row_stride, 0, 2);
    if (i >= row_count) rows[i] = lanes(0.0f);
    else if (row_length == 8) rows[i] = Element::load(row) * scale;
    else rows[i] = Element::load(partial_block(row, row_length).raw) * scale;
  }
  transpose(rows);
  for (size_t column = 0; column < row_length; ++column) rows[column].store(out + column * packing.out_stride);
}

#ifdef __AVX512F__
// Packs eight rows of contiguous elements into half of a micropanel, except for the last row_length % 16 columns.
// Returns the number of packed columns. Transposes 8 x 16 elements at a time.
template <class Element>
size_t pack_half_micropanel(const typename Element::type* in, ptrdiff_t row_stride, size_t row_length, float* out) {
  size_t j = 0;
  for (; row_length - j >= 16; j += 16, out += 16 * micropanel_rows) {
    lane_pair columns[8];                            // holds the rows until they are transposed
    for (size_t i = 0; i < 8; ++i) {
      const auto* const row = in + static_cast<ptrdiff_t>(i) * row_stride;
      __builtin_prefetch(row + 8 * row_stride + j);
      columns[i] = load_blocks<lane_pair>(contiguous_reader<Element>{row}, j);
    }
    transpose(columns);
    for (size_t column = 0; column < 8; ++column) {
      columns[column].lower().store(out + column * micropanel_rows);
      columns[column].upper().store(out + (column + 8) * micropanel_rows);
    }
  }
  return j;
}
#endif

// Packs a matrix whose rows are contiguous: transposes blocks of 8 x 8 elements, or 8 x 16 with AVX-512.
template <class Element> void pack_contiguous_rows(const gemm_packing& packing) {
  const auto* in = static_cast<const typename Element::type*>(packing.in);
  for (size_t i = 0; i < packing.rows; i += 8, in += 8 * packing.row_stride) {
    const size_t row_count = std::min<size_t>(8, packing.rows - i);
    size_t j = 0;
#ifdef __AVX512F__
    const bool is_micropanel = packing.out_stride == micropanel_rows &&
                               packing.out_eight_columns_stride == 8 * micropanel_rows;
    if (is_micropanel && packing.scale == 1 && row_count == 8)
      j = pack_half_micropanel<Element>(in, packing.row_stride, packing.columns, packed_ptr(packing, 0, i));
#endif
    float* out = packed_ptr(packing, j, i);
    for (; packing.columns - j >= 8; j += 8, out += packing.out_eight_columns_stride)
      pack_transposed<Element>(packing, in + j, row_count, std::integral_constant<size_t, 8>{}, out);
    if (j < packing.columns) pack_transposed<Element>(packing, in + j, row_count, packing.columns - j, out);
  }
}

template <class Element> void pack_as_fp32(const gemm_packing& packing) {
  if (packing.row_stride == 1) return pack_contiguous_columns<Element>(packing);
  if (packing.column_stride == 1) return pack_contiguous_rows<Element>(packing);
  for (size_t i = 0; i < packing.rows; i += 8)
    pack_elementwise<Element>(packing, 0, i, std::min<size_t>(8, packing.rows - i));
}

template <class Element> void convert_from_fp32(void* out, const float* in, size_t n) {
  transform_blocks<Element>(static_cast<typename Element::type*>(out), n, [](lanes x) { return x; },
                            contiguous_reader<f32>{in});
}

template <class Element>
constexpr gemm_element_kernels float_kernels = {pack_as_fp32<Element>, compute_dot_products<Element>,
                                                add_outer_products<Element>, compute_short_gemv<Element>,
                                                convert_from_fp32<Element>};
template <class T>
constexpr gemm_element_kernels integer_kernels = {
    pack_as_fp32<integers_as_floats<T>>, nullptr, add_outer_products<integers_as_floats<T>>, nullptr, nullptr};

}  // namespace

constinit const gemm_kernels gemm_table = {
    multiply_panels,
    accumulate_panel_product,
    multiply_small_k<false>,
    multiply_small_k<true>,
    store_outer_products,
    add_four_partial_sums,
    store_transposed,
    sdot,
    transposed_column_multiple,
    min_dot_product_length_per_column,
    {float_kernels<f32>, float_kernels<f16>, float_kernels<b16>, integer_kernels<int8_t>, integer_kernels<int16_t>}};

}  // namespace velt::VELT_ISA
