#include "kernels/contraction/contraction_kernels.h"

#include "kernels/simd/element_lanes.h"

namespace velt::VELT_ISA {
namespace {

template <class Sum>
void add_products(float* sums, const float* x, const float* y, size_t depth, size_t step, size_t n) {
  for (size_t i = 0; i < n; i += 8) {
    lanes sum = lanes::load(sums + i);
    for (size_t p = 0; p < depth; ++p)
      sum = Sum::round(sum + lanes::load(x + p * step + i) * lanes::load(y + p * step + i));
    sum.store(sums + i);
  }
}

}  // namespace

constinit const contraction_kernels contraction_table = {add_products<f32>, add_products<f16>};

}  // namespace velt::VELT_ISA
