#include "kernels/gemm/gemm_kernels.h"

#include "kernels/simd/elementwise.h"
#include "kernels/simd/register_tile.h"
#include "kernels/simd/short_rows.h"
#include "kernels/simd/shuffle.h"

namespace velt::VELT_ISA {
namespace {

// Sizes of the tiles of each build, mostly limited by the number of registers:
//   - columns_while_packing are multiplied while A arrives from memory and is packed. With more of them, fewer of the
//     next loads fit into the out-of-order window, and loading no longer overlaps with multiplying;
//   - tail_column_rows by max_tail_columns is the tile for the last n % 8 columns, with four sums for each element;
//   - max_dot_columns have dot products with eight rows at a time;
//   - outer_products_at_once are added for row_groups_at_once groups of 16 rows.
#ifdef __AVX512F__
using tail_column_rows = tile_rows;
constexpr size_t columns_while_packing = 8, max_tail_columns = 3, max_dot_columns = 7, outer_products_at_once = 8,
                 row_groups_at_once = 2;
#elif defined(__AVX__)
using tail_column_rows = lanes;
constexpr size_t columns_while_packing = 4, max_tail_columns = 3, max_dot_columns = 2, outer_products_at_once = 4,
                 row_groups_at_once = 1;
#else
using tail_column_rows = lanes;
constexpr size_t columns_while_packing = 4, max_tail_columns = 1, max_dot_columns = 1, outer_products_at_once = 4,
                 row_groups_at_once = 1;
#endif

// --- Epilogue ---------------------------------------------------------------------------------------

template <class Rows> void apply_epilogue(const gemm_output& output, size_t i, size_t j, Rows sums) {
  const Rows old_c = output.old_c ? Rows::load(output.old_c + i + j * output.old_ldc) * Rows(output.beta) : Rows(0.0f);
  (old_c + sums + (output.bias ? Rows::load(output.bias + i) : Rows(0.0f))).store(output.c + i + j * output.ldc);
}

void apply_epilogue(const gemm_output& output, size_t i, size_t j, float sum) {
  const float old_c = output.old_c ? output.old_c[i + j * output.old_ldc] * output.beta : 0.0f;
  output.c[i + j * output.ldc] = old_c + sum + (output.bias ? output.bias[i] : 0.0f);
}

// --- Full groups of 8 rows --------------------------------------------------------------------------

const float* packed_a_ptr(const gemm_panel& block, size_t i) {
  return block.a + i / micropanel_rows * block.a_group + i % micropanel_rows;
}

// The operands of `multiply_accumulate`: for each p, some rows of A, and a value from each column of B.
template <class Rows, class Element = f32> struct tile_operands {
  const typename Element::type* a;
  const float* b;
  size_t a_step, a_group, ldb;

  Rows rows() const {
    if constexpr (lane_count<Rows> <= micropanel_rows) return load_rows<Rows>(a);
    else return {load_rows<typename Rows::part>(a), load_rows<typename Rows::part>(a + a_group)};
  }
  float one(size_t n) const { return b[n * ldb]; }
  void next() { a += a_step, ++b; }

 private:
  template <class Part> Part load_rows(const typename Element::type* source) const {
    __builtin_prefetch(source + 16 * a_step);        // panels of A are in L2
    return load_blocks<Part>(contiguous<Element>{source}, 0);
  }
};

// Reads A in place, packs it on the way, and prefetches what lies `prefetch_offset` elements further.
template <class Rows, class Element> struct packing_operands : tile_operands<Rows, Element> {
  ptrdiff_t prefetch_offset;
  float* packed_a;                                   // null if no other columns need it

  Rows rows() const {
    for (size_t i = 0; i < lane_count<Rows>; i += 64 / sizeof(*this->a))
      __builtin_prefetch(this->a + prefetch_offset + i, 0, 2);
    const Rows rows = load_blocks<Rows>(contiguous<Element>{this->a}, 0);
    if (!packed_a) return rows;
    if constexpr (lane_count<Rows> <= micropanel_rows) rows.store(packed_a);
    else rows.lower().store(packed_a), rows.upper().store(packed_a + this->a_group);
    return rows;
  }
  void next() { tile_operands<Rows, Element>::next(), packed_a += packed_a ? micropanel_rows : 0; }
};

// Computes a tile of C: as many rows as Rows holds, by Columns columns. Products are added in the order of p, to the
// old C if `accumulate`, else to 0. Unless Element is void, A is read in place as such elements, and packed on the way.
template <size_t Columns, class Rows, class Element, class Block>
void multiply_tile(const Block& block, size_t i, size_t j, bool accumulate) {
  const gemm_output output = block.output;           // a copy, which results can't alias: it stays in registers
  float* const c = output.c + i + j * output.ldc;
  const float* const old_c = output.old_c ? output.old_c + i + j * output.old_ldc : nullptr;
  for (size_t n = 0; n < Columns; ++n)
    for (size_t line = 0; line < lane_count<Rows>; line += 16) {
      __builtin_prefetch(c + line + n * output.ldc, 1);
      if (old_c && old_c != c) __builtin_prefetch(old_c + line + n * output.old_ldc);
    }
  Rows sums[Columns];
  // Without unrolling, the compiler clears the sums in memory first, which takes longer than some steps of the product.
#pragma GCC unroll 12
  for (size_t n = 0; n < Columns; ++n) sums[n] = Rows(0.0f);
  if (accumulate) [[unlikely]]                       // small products start from 0, without a taken branch
    for (size_t n = 0; n < Columns; ++n) sums[n] = Rows::load(old_c + n * output.old_ldc);
  const float *a = packed_a_ptr(block, i), *b = block.b + j * block.ldb;
  if constexpr (!std::is_void_v<Element>) {
    float* const packed_a = block.n == Columns ? nullptr : block.packed_a + (a - block.a);
    const auto* const unpacked_a = static_cast<const typename Element::type*>(block.unpacked_a) + i;
    const tile_operands<Rows, Element> at{unpacked_a, b, static_cast<size_t>(block.unpacked_a_step), block.a_group,
                                          block.ldb};
    const ptrdiff_t prefetch_offset = static_cast<const typename Element::type*>(block.next_a) + i - unpacked_a;
    multiply_accumulate(sums, block.depth, packing_operands<Rows, Element>{at, prefetch_offset, packed_a});
  } else {
    multiply_accumulate(sums, block.depth, tile_operands<Rows>{a, b, block.a_step, block.a_group, block.ldb});
  }
  // Most tiles need no epilogue, or only the addition of the old C.
  if (accumulate || (!old_c && !output.bias))
    for (size_t n = 0; n < Columns; ++n) sums[n].store(c + n * output.ldc);
  else if (output.beta == 1 && !output.bias)
    for (size_t n = 0; n < Columns; ++n) (Rows::load(old_c + n * output.old_ldc) + sums[n]).store(c + n * output.ldc);
  else
    for (size_t n = 0; n < Columns; ++n) apply_epilogue(output, i, j + n, sums[n]);
}

// Calls f(Rows, i) for all full groups of 8 rows: with as many rows at a time as Widest holds, then with fewer.
template <class Widest, class F> [[gnu::always_inline]] inline void for_each_row_group(size_t m, F f) {
  size_t i = 0;
  for (; m - i >= lane_count<Widest>; i += lane_count<Widest>) f(std::type_identity<Widest>{}, i);
  if constexpr (lane_count<Widest> > 16)
    for (; m - i >= 16; i += 16) f(std::type_identity<twice<lanes>>{}, i);
  if constexpr (lane_count<Widest> > 8)
    if (m - i >= 8) f(std::type_identity<lanes>{}, i);
}

// Multiplies all full groups of rows by a few columns, which stay in L1 meanwhile.
template <size_t Columns, class Element = void, class Block = gemm_panel>
void multiply_tile_column(const Block& block, size_t j, bool accumulate = false) {
  for_each_row_group<tile_rows>(block.m, [&]<class Rows>(std::type_identity<Rows>, size_t i) {
    multiply_tile<Columns, Rows, Element>(block, i, j, accumulate);
  });
}

template <class Element> void multiply_while_packing(const gemm_panel_batch& block) {
  multiply_tile_column<columns_while_packing, Element>(block, 0);
}
constexpr void (*multiply_while_packing_type[])(const gemm_panel_batch&) = {
    multiply_while_packing<f32>, multiply_while_packing<f16>, multiply_while_packing<b16>};

void multiply_all_tiles(const gemm_panel_batch& block, size_t columns) {
  const size_t first = block.packed_a ? columns_while_packing : 0;
  if (first > 0) multiply_while_packing_type[block.unpacked_a_type](block);
  for_each_tile(columns - first, [&](auto count, size_t j) {
    multiply_tile_column<count, void, gemm_panel>(block, first + j);
  });
}

// Multiplies some rows by a few of the last n % 8 columns, with four sums for each element.
template <size_t Columns, class Rows, class Element>
void multiply_tail_columns(const gemm_block& block, tile_operands<Rows, Element> at, size_t i, size_t j) {
  Rows sums[Columns][4];
  for (auto& s : sums)
    for (Rows& x : s) x = Rows(0.0f);
  size_t p = 0;
  for (; block.depth - p >= 4; p += 4)
    for (size_t r = 0; r < 4; ++r, at.next()) {
      const Rows rows = at.rows();
      for (size_t n = 0; n < Columns; ++n) sums[n][r] = sums[n][r] + rows * Rows(at.one(n));
    }
  for (auto& s : sums) s[0] = (s[3] + s[2]) + (s[1] + s[0]);
  for (; p < block.depth; ++p, at.next())
    for (size_t n = 0; n < Columns; ++n) sums[n][0] = sums[n][0] + at.rows() * Rows(at.one(n));
  for (size_t n = 0; n < Columns; ++n) apply_epilogue(block.output, i, j + n, sums[n][0]);
}

// --- The last m % 8 rows ----------------------------------------------------------------------------

// Loads eight elements of each of four rows: the first four, and the last four. Those of 16 bits are permuted before
// they are converted to fp32: half as many registers take fewer steps.
struct row_halves {
  twice<lanes> first, last;
};
template <class Element, class T> row_halves load_row_halves(const T* a, const T* b, const T* c, const T* d) {
#ifdef __AVX512F__
  if constexpr (sizeof(T) == 2) {
    const auto load_two_rows = [](const T* lower, const T* upper) {
      return _mm256_inserti128_si256(_mm256_castsi128_si256(Element::load_raw(lower).v), Element::load_raw(upper).v, 1);
    };
    const __m256i x = load_two_rows(a, c), y = load_two_rows(b, d);
    return {Element::pair_to_fp32(_mm256_unpacklo_epi64(x, y)), Element::pair_to_fp32(_mm256_unpackhi_epi64(x, y))};
  }
#endif
  const twice<lanes> x(Element::load(a), Element::load(b)), y(Element::load(c), Element::load(d));
  return {even_quarters(x, y), odd_quarters(x, y)};
}

// Computes the dot products of eight rows and some columns, from p to `end`. Both are contiguous along p. Each dot
// product has four sums, one for each p % 4: sums[n][r] has those of the rows r, r + 4, r + 2 and r + 6. Prefetches
// what lies `prefetch_offset` elements further in the rows, unless that is 0.
template <class Element, size_t Columns>
void dot_eight_rows(const typename Element::type* a, ptrdiff_t a_step, ptrdiff_t prefetch_offset, const float* b,
                    size_t ldb, size_t p, size_t end, lanes (&totals)[Columns]) {
  using type = typename Element::type;
  twice<lanes> sums[Columns][2];
  for (auto& s : sums) s[0] = s[1] = twice<lanes>(0.0f);
  const auto multiply_add = [&](size_t r, twice<lanes> rows, size_t first_p) {
    for (size_t n = 0; n < Columns; ++n) sums[n][r] = sums[n][r] + rows * load_four_times(b + n * ldb + first_p);
  };
  const auto row_ptr = [&](size_t r) { return a + static_cast<ptrdiff_t>(r) * a_step + p; };
  for (; end - p >= 8; p += 8) {
    for (size_t r = 0; r < 8 && prefetch_offset && p % 16 == 0; ++r) __builtin_prefetch(row_ptr(r) + prefetch_offset);
    for (size_t r = 0; r < 2; ++r) {
      const auto [first, last] = load_row_halves<Element>(row_ptr(r), row_ptr(r + 4), row_ptr(r + 2), row_ptr(r + 6));
      multiply_add(r, first, p);
      multiply_add(r, last, p + 4);
    }
  }
  if (end - p >= 4) {
    const auto load_four = [&](size_t r) { return Element::load(partial<type>(row_ptr(r), 4).raw); };
    for (size_t r = 0; r < 2; ++r)
      multiply_add(r, even_quarters({load_four(r), load_four(r + 4)}, {load_four(r + 2), load_four(r + 6)}), p);
    p += 4;
  }
  for (size_t n = 0; n < Columns; ++n) {
    const auto& [even, odd] = sums[n];
    totals[n] = add_adjacent(add_adjacent(even.lower(), odd.lower()), add_adjacent(even.upper(), odd.upper()));
  }
  for (; p < end; ++p) {
    type elements[8];
    for (size_t r = 0; r < 8; ++r) elements[r] = *row_ptr(r);
    for (size_t n = 0; n < Columns; ++n)
      totals[n] = totals[n] + Element::load(elements) * lanes(b[n * ldb + p]);
  }
}

// Multiplies some of the last m % 8 rows by 8 columns. dot_eight_rows gets the columns as its rows.
template <size_t Rows> void multiply_tail_rows(const gemm_block& block, const float* a_tail_rows, size_t i, size_t j) {
  lanes totals[Rows];
  dot_eight_rows<f32>(block.b + j * block.ldb, static_cast<ptrdiff_t>(block.ldb), 0, a_tail_rows, block_depth, 0,
                      block.depth, totals);
  for (size_t r = 0; r < Rows; ++r) {
    float total[8];
    totals[r].store(total);
    for (size_t n = 0; n < 8; ++n) apply_epilogue(block.output, i + r, j + n, total[n]);
  }
}

// tail_mask(n) selects the last n lanes.
constexpr uint32_t ones = ~0u;
constexpr uint32_t tail_masks[16] = {0, 0, 0, 0, 0, 0, 0, 0, ones, ones, ones, ones, ones, ones, ones, ones};
lanes tail_mask(size_t n) { return lanes::load(reinterpret_cast<const float*>(tail_masks) + n); }

float horizontal_sum(lanes x) {
  float v[8];
  (x + upper_halves(x, x)).store(v);
  return (v[0] + v[2]) + (v[1] + v[3]);
}

// Returns the dot product of contiguous vectors with n >= 8 elements. Blocks of 8 elements are added to four sums in
// turn. The last block ends with the last element, so it may overlap the block before. Elements of both count once: in
// the last block if there are only two, else in the block before.
float sdot_contiguous(size_t n, const float* x, const float* y) {
  const auto product = [&](size_t i) { return lanes::load(x + i) * lanes::load(y + i); };
  if (n == 8) return horizontal_sum(product(0));
  if (n < 16) return horizontal_sum(and_not(tail_mask(16 - n), product(0)) + product(n - 8));
  lanes sums[4] = {product(0), product(n - 8) & tail_mask((n - 1) % 8 + 1), 0.0f, 0.0f};
  size_t i = 8;
  for (; n - i > 32; i += 32)
    for (size_t k = 0; k < 4; ++k) sums[k] = sums[k] + product(i + 8 * k);
  if (n - i > 16) {
    for (size_t k = 0; k < 2; ++k) sums[k] = sums[k] + product(i + 8 * k);
    i += 16;
  }
  if (n - i > 8) sums[0] = sums[0] + product(i);
  return horizontal_sum((sums[0] + sums[1]) + (sums[2] + sums[3]));
}

float sdot(size_t n, const float* x, ptrdiff_t x_stride, const float* y, ptrdiff_t y_stride) {
  if (x_stride == 1 && y_stride == 1 && n >= 8) return sdot_contiguous(n, x, y);
  float sums[4] = {};
  for (size_t i = 0; i < n; ++i, x += x_stride, y += y_stride) sums[i % 4] += *x * *y;
  return (sums[3] + sums[1]) + (sums[0] + sums[2]);
}

// --- One block --------------------------------------------------------------------------------------

// Stores C if there is nothing to multiply, because depth is 0.
void apply_epilogue_only(const gemm_output& output, size_t m, size_t n) {
  for (size_t j = 0; j < n; ++j) {
    size_t i = 0;
    for (; m - i >= 8; i += 8) apply_epilogue(output, i, j, lanes(0.0f));
    for (; i < m; ++i) apply_epilogue(output, i, j, 0.0f);
  }
}

void multiply_block(const gemm_panel_batch& block) {
  if (block.depth == 0) return apply_epilogue_only(block.output, block.m, block.n);
  const size_t full_rows = block.m / 8 * 8, full_columns = block.n / 8 * 8;
  float tail[7 * block_depth];
  const float* const a_tail_rows = block.a_tail_rows ? block.a_tail_rows : tail;
  if (!block.a_tail_rows)
    for (size_t i = full_rows; i < block.m; ++i)
      for (size_t p = 0; p < block.depth; ++p) tail[(i - full_rows) * block_depth + p] = block.a[i + p * block.a_step];
  multiply_all_tiles(block, full_columns);
  for_each_tile<max_tail_columns>(block.n - full_columns, [&](auto count, size_t j) {
    for_each_row_group<tail_column_rows>(full_rows, [&]<class Rows>(std::type_identity<Rows>, size_t i) {
      const float* const b = block.b + (full_columns + j) * block.ldb;
      multiply_tail_columns<count>(
          block, tile_operands<Rows>{packed_a_ptr(block, i), b, block.a_step, block.a_group, block.ldb}, i,
          full_columns + j);
    });
  });
  for_each_tile<max_dot_columns>(block.m - full_rows, [&](auto count, size_t first) {
    for (size_t j = 0; j < full_columns; j += 8)
      multiply_tail_rows<count>(block, a_tail_rows + first * block_depth, full_rows + first, j);
  });
  for (size_t i = full_rows; i < block.m; ++i)
    for (size_t j = full_columns; j < block.n; ++j)
      apply_epilogue(block.output, i, j,
                     sdot(block.depth, a_tail_rows + (i - full_rows) * block_depth, 1, block.b + j * block.ldb, 1));
}

// Calls f(batch) for each product of the batch, with the pointers of that product.
template <class Batch, class F> [[gnu::always_inline]] inline void for_each_batch_item(Batch& batch, F f) {
  for (size_t remaining = batch.batch_count; remaining > 0; --remaining) {
    f(std::as_const(batch));
    batch.output.c += batch.batch_stride[0], batch.a += batch.batch_stride[1], batch.b += batch.batch_stride[2];
    if (batch.output.old_c) batch.output.old_c += batch.batch_stride[0];
  }
}

void multiply(gemm_panel_batch batch) { for_each_batch_item(batch, multiply_block); }

void accumulate(const gemm_panel& block) {
  if (block.depth > 0)
    for_each_tile(block.n, [&](auto count, size_t j) { multiply_tile_column<count>(block, j, block.output.old_c); });
  else if (!block.output.old_c) apply_epilogue_only(block.output, block.m, block.n);
}

// --- Small k ----------------------------------------------------------------------------------------

// Computes eight rows of C, or the last few, with a register of A for each p. Depth is 0 if known only at run time.
template <size_t Depth> class small_k_rows {
 public:
  small_k_rows(const gemm_small_k& args, size_t first)
      : block(args), first_row(first), rows(std::min<size_t>(args.m - first, 8)) {
    const float* source = block.a + static_cast<ptrdiff_t>(first) * block.a_row_stride;
    for (size_t p = 0; p < depth; ++p, source += block.a_step) {
      if (block.a_row_stride == 1) a[p] = partial(source, rows);
      else for (size_t r = 0; r < rows; ++r) a[p].raw[r] = source[static_cast<ptrdiff_t>(r) * block.a_row_stride];
    }
  }

  void compute() const {
    const size_t full_columns = block.n / 8 * 8;
    if (rows == 8) {
      compute_columns(0, full_columns, [&](const float* b) { return sum_in_order(b); });
      return compute_columns(full_columns, block.n, [&](const float* b) { return sum_interleaved(b); });
    }
    if (full_columns > 0) {
      // The call takes as long as the product of two 3 x 3 matrices.
      const size_t first = full_columns < 16 ? 0 : compute_sixteen_columns(full_columns);
      if (depth < 4) {                                 // such as points with two or three coordinates
        // Results can't alias the copy of A, so it stays in registers.
        const auto sum = [copy = *this](const float* b) { return copy.sum_in_order(b); };
        compute_columns(first ? first : compute_contiguous_columns(full_columns, sum), full_columns, sum);
      } else {
        compute_columns(first, full_columns, [&](const float* b) { return sum_interleaved(b); });
      }
    }
    compute_columns(full_columns, block.n, [&](const float* b) { return sum_like_sdot(b); });
  }

 private:
  lanes product(const float* b, size_t p) const {
    return lanes::load(a[p].raw) * lanes(b[static_cast<ptrdiff_t>(p) * b_row_stride]);
  }
  lanes sum_in_order(const float* b) const {
    lanes sum(0.0f);
#pragma GCC unroll 8
    for (size_t p = 0; p < depth; ++p) sum = sum + product(b, p);
    return sum;
  }
  // Four sums, one for each p % 4. Only one starts from 0: the compiler drops additions to -0, which change nothing.
  lanes sum_interleaved(const float* b) const {
    lanes s[4] = {0.0f, -0.0f, -0.0f, -0.0f};
    const size_t end = depth / 4 * 4;
#pragma GCC unroll 2
    for (size_t p = 0; p < end; p += 4)
      for (size_t r = 0; r < 4; ++r) s[r] = s[r] + product(b, p + r);
    lanes total = (s[3] + s[2]) + (s[1] + s[0]);
    for (size_t p = end; p < depth; ++p) total = total + product(b, p);
    return total;
  }
  lanes sum_like_sdot(const float* b) const {
    if (depth < 8) {
      lanes s[4] = {0.0f, -0.0f, -0.0f, -0.0f};
#pragma GCC unroll 8
      for (size_t p = 0; p < depth; ++p) s[p % 4] = s[p % 4] + product(b, p);
      return (s[3] + s[1]) + (s[0] + s[2]);
    }
    lanes s[8];
    for (lanes& x : s) x = lanes(0.0f);
    for (size_t p = 0; p + 8 < depth; ++p) s[p] = product(b, p);
    for (size_t p = 0; p < 8; ++p) s[p] = s[p] + product(b, depth - 8 + p);
    return ((s[0] + s[4]) + (s[2] + s[6])) + ((s[1] + s[5]) + (s[3] + s[7]));
  }

  // For a few rows, if the columns of B and of C are contiguous: sixteen columns of B are transposed, so that each is a
  // lane. Returns the number of columns that were computed, which may be 0.
  [[gnu::noinline]] size_t compute_sixteen_columns([[maybe_unused]] size_t end) const {
    size_t j = 0;
#ifdef __AVX512F__
    if constexpr (Depth != 0)
      if (!block.output.old_c && block.output.ldc == rows && block.ldb == Depth && b_row_stride == 1)
        with_static_length(rows, [&, a = a, b = block.b, c = block.output.c, bias = block.output.bias](auto count) {
          if constexpr (count <= 4)
            for (; end - j >= 16; j += 16) {
              sixteen_rows b_rows[Depth], sums[count];
              transpose_rows(b_rows, b + j * Depth);
              for (size_t r = 0; r < count; ++r) {
                const auto product = [&](size_t p) { return sixteen_rows(a[p].raw[r]) * b_rows[p]; };
                sums[r] = sixteen_rows(0.0f) + product(0);
                if constexpr (Depth == 4) sums[r] = (product(3) + product(2)) + (product(1) + sums[r]);
                else for (size_t p = 1; p < Depth; ++p) sums[r] = sums[r] + product(p);
                if (bias) sums[r] = sums[r] + sixteen_rows(bias[r]);
              }
              store_rows(c + j * count, sums);
            }
        });
#endif
    return j;
  }

  // If the columns of C are contiguous and need no epilogue, stores full registers: the next columns overwrite the
  // excess lanes. Returns the number of columns that were computed: 0, or all but the last few, whose registers would
  // reach beyond `end`.
  template <class F> size_t compute_contiguous_columns(size_t end, F sum) const {
    if (block.output.old_c || block.output.bias || block.output.ldc != rows) return 0;
    const size_t count = end - 7 / rows, c_step = rows;
    const auto ldb = static_cast<ptrdiff_t>(block.ldb);
    const float* b = block.b;
    float* c = block.output.c;
    for (size_t j = 0; j < count; ++j, b += ldb, c += c_step) sum(b).store(c);
    return count;
  }

  template <class F> void compute_columns(size_t begin, size_t end, F sum) const {
    const auto ldb = static_cast<ptrdiff_t>(block.ldb);
    const float* b = block.b + static_cast<ptrdiff_t>(begin) * ldb;
    const gemm_output output = block.output;           // a copy, which results can't alias: it stays in registers
    const auto load_rows = [&](const float* source) { return lanes::load(partial(source, rows).raw); };
    for (size_t j = begin; j < end; ++j, b += ldb) {
      lanes result = sum(b);
      if (output.old_c) result = load_rows(output.old_c + first_row + j * output.old_ldc) * lanes(output.beta) + result;
      if (output.bias) result = result + load_rows(output.bias + first_row);
      float* const c = output.c + first_row + j * output.ldc;
      if (rows == 8) {
        result.store(c);
      } else {
        partial<float> tail;
        result.store(tail.raw);
        tail.copy_to(c, rows);
      }
    }
  }

  const gemm_small_k& block;
  const size_t first_row, rows, depth = Depth ? Depth : block.depth;
  const ptrdiff_t b_row_stride = block.b_row_stride;
  partial<float> a[Depth ? Depth : max_small_k];
};

void multiply_small_k(gemm_small_k batch) {
  const auto compute = [&]<size_t Depth>(std::integral_constant<size_t, Depth>) {
    for_each_batch_item(batch, [](const gemm_small_k& batch_item) {
      for (size_t i = 0; i < batch_item.m; i += 8) small_k_rows<Depth>(batch_item, i).compute();
    });
  };
  switch (batch.depth) {
    case 2: return compute(std::integral_constant<size_t, 2>{});
    case 3: return compute(std::integral_constant<size_t, 3>{});
    case 4: return compute(std::integral_constant<size_t, 4>{});
    default: return compute(std::integral_constant<size_t, 0>{});
  }
}

// --- Fewer than 8 columns ---------------------------------------------------------------------------

// Returns the output of the block that begins with first_p: all but the first one add to C, the last one adds the bias.
gemm_output output_for_block(const gemm_block& block, size_t first_p) {
  gemm_output output = block.output;
  if (first_p > 0)
    output = {.c = output.c, .ldc = output.ldc, .old_c = output.c, .old_ldc = output.ldc, .bias = output.bias};
  if (first_p + block_depth < block.depth) output.bias = nullptr;
  return output;
}

template <class Element> void compute_dot_products(const gemm_unpacked& block) {
  using type = typename Element::type;
  // The hardware prefetcher stops at the end of a page. So prefetch a little ahead in each row, and near its end the
  // beginning of the row that is processed next, eight rows further.
  const size_t distance = std::min(2048 / sizeof(type), block.depth);
  const ptrdiff_t next_offset = 8 * block.a_step - static_cast<ptrdiff_t>(block.depth);
  const auto prefetch_offset = [&](size_t p) {
    return static_cast<ptrdiff_t>(distance) + (p + distance < block.depth ? 0 : next_offset);
  };
  for (size_t i = 0; i < block.m; i += 8)
    for (size_t first_p = 0; first_p == 0 || first_p < block.depth; first_p += block_depth)
      for_each_tile<max_dot_columns>(block.n, [&](auto count, size_t j) {
        lanes totals[count];
        dot_eight_rows<Element>(static_cast<const type*>(block.a) + static_cast<ptrdiff_t>(i) * block.a_step,
                                block.a_step, prefetch_offset(first_p), block.b + j * block.ldb, block.ldb, first_p,
                                std::min(block.depth, first_p + block_depth), totals);
        for (size_t n = 0; n < count; ++n) apply_epilogue(output_for_block(block, first_p), i, j + n, totals[n]);
      });
}

// --- Up to 32 columns -------------------------------------------------------------------------------

using product_rows = std::conditional_t<(lane_count<tile_rows> < micropanel_rows), tile_rows, twice<lanes>>;

// Adds a few outer products to the sums of some groups of 16 rows by n columns.
template <class Element, size_t Groups, size_t Products>
void update_row_groups(const typename Element::type* const (&a_columns)[Products], const float (*b_values)[Products],
                       size_t n, float* sums, bool accumulate) {
  for (size_t half = 0; half < micropanel_rows; half += lane_count<product_rows>) {
    product_rows rows[Groups][Products];
    for (size_t g = 0; g < Groups; ++g)
      for (size_t q = 0; q < Products; ++q)
        rows[g][q] = load_blocks<product_rows>(contiguous<Element>{a_columns[q]}, g * micropanel_rows + half);
    float* column_sums = sums + half;
    for (size_t j = 0; j < n; ++j, column_sums += micropanel_rows) {
      product_rows sum[Groups];
      for (size_t g = 0; g < Groups; ++g)
        sum[g] = accumulate ? product_rows::load(column_sums + g * micropanel_rows * n) : product_rows(0.0f);
      for (size_t q = 0; q < Products; ++q) {
        const product_rows b_value(b_values[j][q]);
        for (size_t g = 0; g < Groups; ++g) sum[g] = sum[g] + value_barrier(rows[g][q] * b_value);
      }
      for (size_t g = 0; g < Groups; ++g) sum[g].store(column_sums + g * micropanel_rows * n);
    }
  }
}

// Adds a few outer products, from p on, to the sums of all rows.
template <class Element, size_t Products>
void update_all_rows(const gemm_outer_products& block, size_t p, bool accumulate) {
  using type = typename Element::type;
  float b_values[max_outer_product_columns][Products];         // contiguous, to take little of L1
  const float* b = block.b + static_cast<ptrdiff_t>(p) * block.b_row_stride;
  for (size_t j = 0; j < block.n; ++j, b += block.ldb)
    for (size_t q = 0; q < Products; ++q) b_values[j][q] = b[static_cast<ptrdiff_t>(q) * block.b_row_stride];
  const type* a_columns[Products];
  for (size_t q = 0; q < Products; ++q)
    a_columns[q] = static_cast<const type*>(block.a) + static_cast<ptrdiff_t>(p + q) * block.a_step;
  // Prefetch a little ahead in each column of A, and near its end in the next columns. After the last columns, the next
  // call will probably read further rows of the first ones.
  constexpr auto distance = static_cast<ptrdiff_t>(1024 / sizeof(type));
  const bool is_last = block.depth - p < 2 * Products;
  const ptrdiff_t next_offset = is_last ? static_cast<ptrdiff_t>(block.m) - static_cast<ptrdiff_t>(p) * block.a_step
                                        : static_cast<ptrdiff_t>(Products) * block.a_step;
  float* sums = block.output.c;
  size_t i = 0;
  const auto add_row_groups = [&](auto groups) {
    constexpr size_t height = groups * micropanel_rows;
    for (; block.m - i >= height; i += height, sums += height * block.n) {
      const auto left = static_cast<ptrdiff_t>(block.m - i);
      const ptrdiff_t offset = left > distance ? distance : next_offset + distance - static_cast<ptrdiff_t>(block.m);
      for (const type* a_column : a_columns)
        for (size_t row = 0; row < height; row += micropanel_rows) __builtin_prefetch(a_column + offset + row);
      update_row_groups<Element, groups>(a_columns, b_values, block.n, sums, accumulate);
      for (const type*& a_column : a_columns) a_column += height;
    }
  };
  add_row_groups(std::integral_constant<size_t, row_groups_at_once>{});
  if constexpr (row_groups_at_once > 1) add_row_groups(std::integral_constant<size_t, 1>{});
  if (i == block.m) return;
  type tail[Products][micropanel_rows];
  for (size_t q = 0; q < Products; ++q) {
    const size_t first_count = std::min<size_t>(block.m - i, 8);
    std::copy_n(partial<type>(a_columns[q], first_count).raw, 8, tail[q]);
    std::copy_n(partial<type>(a_columns[q] + first_count, block.m - i - first_count).raw, 8, tail[q] + 8);
    a_columns[q] = tail[q];
  }
  update_row_groups<Element, 1>(a_columns, b_values, block.n, sums, accumulate);
}

template <class Element> void add_outer_products(const gemm_outer_products& block) {
  const bool accumulate = block.output.old_c;
  size_t p = 0;
  for (; block.depth - p >= outer_products_at_once; p += outer_products_at_once)
    update_all_rows<Element, outer_products_at_once>(block, p, accumulate || p > 0);
  for (; block.depth - p >= 3; p += 3) update_all_rows<Element, 3>(block, p, accumulate || p > 0);
  for (; p < block.depth; ++p) update_all_rows<Element, 1>(block, p, accumulate || p > 0);
  if (block.depth == 0 && !accumulate)
    std::fill_n(block.output.c, (block.m + micropanel_rows - 1) / micropanel_rows * micropanel_rows * block.n, 0.0f);
}

// The four sums of each row stay in registers for all p.
template <class Element> void short_gemv(const gemm_unpacked& block) {
  using widest_rows = std::conditional_t<(lane_count<tile_rows> > micropanel_rows), twice<tile_rows>, tile_rows>;
  for_each_row_group<widest_rows>(block.m, [&]<class Rows>(std::type_identity<Rows>, size_t i) {
    const auto* const a = static_cast<const typename Element::type*>(block.a) + i;
    multiply_tail_columns<1>(
        block, tile_operands<Rows, Element>{a, block.b, static_cast<size_t>(block.a_step), lane_count<Rows> / 2, 0}, i,
        0);
  });
}

void add_four_sums(float* sums, size_t n) {
  for (size_t i = 0; i < n; i += 8) {
    const auto sum = [&](size_t quarter) { return lanes::load(sums + i + quarter * n); };
    ((sum(3) + sum(2)) + (sum(1) + sum(0))).store(sums + i);
  }
}

void store_outer_products(const gemm_output& output, const float* sums, size_t m, size_t n) {
  for (size_t first = 0; first < m; first += micropanel_rows)
    for (size_t j = 0; j < n; ++j, sums += micropanel_rows)
      for (size_t i = first; i < std::min(m, first + micropanel_rows); i += 8)
        apply_epilogue(output, i, j, lanes::load(sums + i - first));
}

// --- Packing ----------------------------------------------------------------------------------------

float* packed_ptr(const gemm_packing& packing, size_t column, size_t row) {
  return packing.out + column / 8 * packing.out_block_stride + column % 8 * packing.out_stride +
         row / micropanel_rows * packing.out_group_stride + row % micropanel_rows;
}

// Packs n <= 8 rows, from `row` on, of all columns from `column` on, element by element.
template <class Element> void pack_elementwise(const gemm_packing& packing, size_t column, size_t row, size_t n) {
  using type = typename Element::type;
  for (; column < packing.columns; ++column) {
    const type* in = static_cast<const type*>(packing.in) + static_cast<ptrdiff_t>(column) * packing.column_stride;
    const bool is_contiguous = packing.row_stride == 1;
    partial<type> raw(in + (is_contiguous ? row : 0), is_contiguous ? n : 0);
    for (size_t k = 0; k < n && !is_contiguous; ++k)
      raw.raw[k] = in[static_cast<ptrdiff_t>(row + k) * packing.row_stride];
    (Element::load(raw.raw) * lanes(packing.scale)).store(packed_ptr(packing, column, row));
  }
}

template <class Element> void pack(const gemm_packing& packing) {
  const auto* in = static_cast<const typename Element::type*>(packing.in);
  const lanes scale(packing.scale);
  const size_t full_rows = packing.rows / 8 * 8;
  if (packing.row_stride == 1) {
    const ptrdiff_t stride = packing.columns > 1 ? packing.column_stride : 0;  // a single column may have any
    // A few rows of eight columns at a time: the hardware prefetcher can follow so many.
    constexpr size_t columns_at_once = 8, rows_at_once = 64;
    for (size_t first = 0; first < packing.columns; first += columns_at_once, in += columns_at_once * stride)
      for (size_t begin = 0; begin < full_rows; begin += rows_at_once) {
        const size_t end = full_rows - begin < rows_at_once ? full_rows : begin + rows_at_once;
        const auto* column = in;
        for (size_t j = first; j < packing.columns && j < first + columns_at_once; ++j, column += stride) {
          float* out = packed_ptr(packing, j, begin);
          size_t i = begin;
          for (; end - i >= 16; i += 16, out += packing.out_group_stride) {
            __builtin_prefetch(column + i + 2 * columns_at_once * stride, 0, 2);
            (load_blocks<twice<lanes>>(contiguous<Element>{column}, i) * twice<lanes>(packing.scale)).store(out);
          }
          if (i < end) (Element::load(column + i) * scale).store(out);
        }
      }
    if (full_rows < packing.rows) pack_elementwise<Element>(packing, 0, full_rows, packing.rows - full_rows);
  } else if (packing.column_stride == 1) {
    for (size_t i = 0; i < packing.rows; i += 8, in += 8 * packing.row_stride) {
      float* out = packed_ptr(packing, 0, i);
      const size_t row_count = std::min<size_t>(8, packing.rows - i);
      const auto transpose_columns = [&](size_t j, auto n) {
        lanes rows[8];
        for (size_t k = 0; k < 8; ++k) {
          const auto* const row = in + static_cast<ptrdiff_t>(k) * packing.row_stride + j;
          __builtin_prefetch(row + 8 * packing.row_stride, 0, 2);
          rows[k] = k < row_count ? Element::load(n == 8 ? row : partial(row, n).raw) * scale : lanes(0.0f);
        }
        transpose(rows);
        for (size_t k = 0; k < n; ++k) rows[k].store(out + k * packing.out_stride);
      };
      size_t j = 0;
      for (; packing.columns - j >= 8; j += 8, out += packing.out_block_stride)
        transpose_columns(j, std::integral_constant<size_t, 8>{});
      if (j < packing.columns) transpose_columns(j, packing.columns - j);
    }
  } else {
    for (size_t i = 0; i < packing.rows; i += 8)
      pack_elementwise<Element>(packing, 0, i, std::min<size_t>(8, packing.rows - i));
  }
}

template <class Element> void convert_from_fp32(void* out, const float* in, size_t n) {
  transform_blocks<Element>(static_cast<typename Element::type*>(out), n, [](lanes x) { return x; },
                            contiguous<f32>{in});
}

template <class Element>
constexpr gemm_element_kernels float_kernels = {pack<Element>, compute_dot_products<Element>,
                                                add_outer_products<Element>, short_gemv<Element>,
                                                convert_from_fp32<Element>};
template <class T>
constexpr gemm_element_kernels integer_kernels = {
    pack<integers_as_lanes<T>>, nullptr, add_outer_products<integers_as_lanes<T>>, nullptr, nullptr};

}  // namespace

constinit const gemm_kernels gemm_table = {
    multiply,
    accumulate,
    multiply_small_k,
    store_outer_products,
    add_four_sums,
    sdot,
    {float_kernels<f32>, float_kernels<f16>, float_kernels<b16>, integer_kernels<int8_t>, integer_kernels<int16_t>}};

}  // namespace velt::VELT_ISA
