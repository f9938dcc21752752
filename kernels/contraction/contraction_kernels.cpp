#include "kernels/contraction/contraction_kernels.h"

#include "kernels/simd/elementwise.h"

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

template <class X, class Y>
void add_row_dot_products(float* sums, size_t sum_count, strided_operand a, strided_operand b, size_t term_count) {
  const auto* x_row = static_cast<const typename X::type*>(a.data);
  const auto* y_row = static_cast<const typename Y::type*>(b.data);
  for (size_t i = 0; i < sum_count; ++i, x_row += a.row_stride, y_row += b.row_stride) {
    const auto* x = x_row;
    const auto* y = y_row;
    float sum = sums[i];
    for (size_t term = 0; term < term_count; ++term, x += a.term_stride, y += b.term_stride)
      sum += to_float(*x) * to_float(*y);
    sums[i] = sum;
  }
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
