#include "kernels/contraction/contraction_kernels.h"

#include "kernels/simd/elementwise.h"

namespace velt::VELT_ISA {
namespace {

// Several registers of sums take turns, because an addition waits for the one before.
template <class Sum, size_t Registers>
void multiply_accumulate(float* sums, const float* x, const float* y, size_t depth, size_t step) {
  lanes sum[Registers];
  for (size_t r = 0; r < Registers; ++r) sum[r] = lanes::load(sums + 8 * r);
  for (size_t p = 0; p < depth; ++p, x += step, y += step)
    for (size_t r = 0; r < Registers; ++r)
      sum[r] = Sum::round(sum[r] + lanes::load(x + 8 * r) * lanes::load(y + 8 * r));
  for (size_t r = 0; r < Registers; ++r) sum[r].store(sums + 8 * r);
}

template <class Sum>
void multiply_accumulate(float* sums, const float* x, const float* y, size_t depth, size_t step, size_t n) {
  size_t i = 0;
  for (; i + 32 <= n; i += 32) multiply_accumulate<Sum, 4>(sums + i, x + i, y + i, depth, step);
  for (; i < n; i += 8) multiply_accumulate<Sum, 1>(sums + i, x + i, y + i, depth, step);
}

template <class X, class Y>
void add_in_order(float* sums, size_t n, strided_factor a, strided_factor b, size_t depth) {
  const auto* x_row = static_cast<const typename X::type*>(a.data);
  const auto* y_row = static_cast<const typename Y::type*>(b.data);
  for (size_t i = 0; i < n; ++i, x_row += a.row, y_row += b.row) {
    const auto* x = x_row;
    const auto* y = y_row;
    float sum = sums[i];
    for (size_t p = 0; p < depth; ++p, x += a.step, y += b.step) sum += to_float(*x) * to_float(*y);
    sums[i] = sum;
  }
}

template <class X, class Y> float dot_product(const void* x_data, const void* y_data, size_t n) {
  const auto* x = static_cast<const typename X::type*>(x_data);
  const auto* y = static_cast<const typename Y::type*>(y_data);
  lanes sums(0.0f);
  size_t i = 0;
  for (; i + 8 <= n; i += 8) sums = sums + X::load(x + i) * Y::load(y + i);
  alignas(32) float s[8];
  sums.store(s);
  float total = ((s[0] + s[4]) + (s[2] + s[6])) + ((s[1] + s[5]) + (s[3] + s[7]));
  for (; i < n; ++i) total += to_float(x[i]) * to_float(y[i]);
  return total;
}

template <class X, class Y> constexpr pair_kernels of = {add_in_order<X, Y>, dot_product<X, Y>};

}  // namespace

constinit const contraction_kernels contraction_table = {
    multiply_accumulate<f32>,
    multiply_accumulate<f16>,
    {{of<f32, f32>, of<f32, f16>, of<f32, b16>},
     {of<f16, f32>, of<f16, f16>, of<f16, b16>},
     {of<b16, f32>, of<b16, f16>, of<b16, b16>}}};

}  // namespace velt::VELT_ISA
