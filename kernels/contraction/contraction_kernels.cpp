#include "kernels/contraction/contraction_kernels.h"

#include "kernels/simd/elementwise.h"
#include "kernels/simd/shuffle.h"

#include <algorithm>

namespace velt::VELT_ISA {
namespace {

// Adds products to `Registers` registers of sums. Several registers are interleaved, since each addition waits for the
// previous one to the same register.
template <class Accumulator, size_t Registers>
void multiply_accumulate(float* sums, const float* x, const float* y, size_t term_count, size_t term_stride) {
  lanes accumulators[Registers];
  for (size_t r = 0; r < Registers; ++r) accumulators[r] = lanes::load(sums + 8 * r);
  for (size_t term = 0; term < term_count; ++term, x += term_stride, y += term_stride)
    for (size_t r = 0; r < Registers; ++r)
      accumulators[r] = Accumulator::round(accumulators[r] + lanes::load(x + 8 * r) * lanes::load(y + 8 * r));
  for (size_t r = 0; r < Registers; ++r) accumulators[r].store(sums + 8 * r);
}

template <class Accumulator>
void multiply_accumulate(float* sums, const float* x, const float* y, size_t term_count, size_t term_stride,
                         size_t sum_count) {
  size_t i = 0;
  for (; i + 32 <= sum_count; i += 32)
    multiply_accumulate<Accumulator, 4>(sums + i, x + i, y + i, term_count, term_stride);
  for (; i < sum_count; i += 8) multiply_accumulate<Accumulator, 1>(sums + i, x + i, y + i, term_count, term_stride);
}

// Adds the products of corresponding elements to a single sum, in order.
template <class X, class Y>
float add_products(float sum, const typename X::type* x, ptrdiff_t x_stride, const typename Y::type* y,
                   ptrdiff_t y_stride, size_t term_count) {
  for (size_t term = 0; term < term_count; ++term, x += x_stride, y += y_stride) sum += to_float(*x) * to_float(*y);
  return sum;
}

// Adds up to eight dot products of contiguous terms to the sums. Multiplies eight terms of each row at a time, and
// transposes the products, so that each row is a lane, and its products are added in order. Lanes without a row compute
// the last one again. More rows at a time would need so many cache lines that rows of 4096 bytes evict each other. Not
// inlined, because saving registers would slow down calls for a single short row.
template <class X, class Y>
[[gnu::noinline]] void add_contiguous_dot_products(float* sums, size_t row_count, strided_operand a, strided_operand b,
                                                   size_t term_count) {
  const typename X::type* x_rows[8];
  const typename Y::type* y_rows[8];
  alignas(32) float row_sums[8];
  for (size_t r = 0; r < 8; ++r) {
    const size_t row = std::min(r, row_count - 1);
    x_rows[r] = static_cast<const typename X::type*>(a.data) + static_cast<ptrdiff_t>(row) * a.row_stride;
    y_rows[r] = static_cast<const typename Y::type*>(b.data) + static_cast<ptrdiff_t>(row) * b.row_stride;
    row_sums[r] = sums[row];
  }
  lanes lane_sums = lanes::load(row_sums);
  size_t term = 0;
  for (; term + 8 <= term_count; term += 8) {
    lanes products[8];
    for (size_t r = 0; r < 8; ++r) products[r] = X::load(x_rows[r] + term) * Y::load(y_rows[r] + term);
    transpose(products);
    for (const lanes& product : products) lane_sums = lane_sums + product;
  }
  lane_sums.store(row_sums);
  for (size_t r = 0; r < row_count; ++r)
    sums[r] = add_products<X, Y>(row_sums[r], x_rows[r] + term, 1, y_rows[r] + term, 1, term_count - term);
}

template <class X, class Y>
void add_row_dot_products(float* sums, size_t sum_count, strided_operand a, strided_operand b, size_t term_count) {
  // From this number of rows on, eight lanes are faster than adding the products one by one.
#ifdef __AVX__
  // Converting 16-bit elements one by one takes so long that eight lanes are faster even for a single row.
  constexpr bool converts_elements = sizeof(typename X::type) == 2 || sizeof(typename Y::type) == 2;
  constexpr size_t min_rows = converts_elements ? 1 : 2;
#else
  constexpr size_t min_rows = 4;                 // a row has two registers, and converting fp16 takes many instructions
#endif
  const bool has_contiguous_terms = a.term_stride == 1 && b.term_stride == 1 && term_count >= 8;
  const auto* x_row = static_cast<const typename X::type*>(a.data);
  const auto* y_row = static_cast<const typename Y::type*>(b.data);
  size_t i = 0;
  while (has_contiguous_terms && sum_count - i >= min_rows) {
    const size_t row_count = std::min<size_t>(sum_count - i, 8);
    add_contiguous_dot_products<X, Y>(sums + i, row_count, {x_row, a.row_stride, 1}, {y_row, b.row_stride, 1},
                                      term_count);
    i += row_count;
    x_row += static_cast<ptrdiff_t>(row_count) * a.row_stride;
    y_row += static_cast<ptrdiff_t>(row_count) * b.row_stride;
  }
  for (; i < sum_count; ++i, x_row += a.row_stride, y_row += b.row_stride)
    sums[i] = add_products<X, Y>(sums[i], x_row, a.term_stride, y_row, b.term_stride, term_count);
}

// Returns the dot product of two contiguous vectors with n elements. The element policies X and Y convert the elements
// to fp32. Product i is added to lane i % 8 of `sums`, and the last n % 8 products to the total of the lanes. Results
// depend on this order.
template <class X, class Y> float dot_product(const void* x_data, const void* y_data, size_t n) {
  const auto* x = static_cast<const typename X::type*>(x_data);
  const auto* y = static_cast<const typename Y::type*>(y_data);
  lanes sums(0.0f);
  size_t i = 0;
  for (; i + 8 <= n; i += 8) sums = sums + X::load(x + i) * Y::load(y + i);
  alignas(32) float partial_sums[8];
  sums.store(partial_sums);
  const auto& s = partial_sums;
  float total = ((s[0] + s[4]) + (s[2] + s[6])) + ((s[1] + s[5]) + (s[3] + s[7]));
  for (; i < n; ++i) total += to_float(x[i]) * to_float(y[i]);
  return total;
}

template <class X, class Y> constexpr type_pair_kernels kernels_for = {add_row_dot_products<X, Y>, dot_product<X, Y>};

}  // namespace

constinit const contraction_kernels contraction_table = {
    multiply_accumulate<f32>,
    multiply_accumulate<f16>,
    {{kernels_for<f32, f32>, kernels_for<f32, f16>, kernels_for<f32, b16>},
     {kernels_for<f16, f32>, kernels_for<f16, f16>, kernels_for<f16, b16>},
     {kernels_for<b16, f32>, kernels_for<b16, f16>, kernels_for<b16, b16>}}};

}  // namespace velt::VELT_ISA
