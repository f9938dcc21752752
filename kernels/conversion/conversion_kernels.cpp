#include "kernels/simd/each_block.h"

namespace velt::VELT_ISA {

void widen_half(float* out, const half* in, size_t n) {
  each_block<f32>(out, n, [](lanes x) { return x; }, run<f16>{in});
}

}  // namespace velt::VELT_ISA
