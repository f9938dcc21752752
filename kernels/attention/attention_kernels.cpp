#include "kernels/attention/attention_kernels.h"

#include "kernels/simd/each_block.h"
#include "kernels/simd/shuffle.h"

namespace velt::VELT_ISA {
namespace {

template <class E>
void rotate(typename E::type* out, const typename E::type* x, const typename E::type* cos,
            const typename E::type* sin, size_t n) {
  constexpr float first_of_each_pair[8] = {-0.0f, 0, -0.0f, 0, -0.0f, 0, -0.0f, 0};
  const lanes sign = lanes::load(first_of_each_pair);
  const auto turned = [=](lanes value, lanes c, lanes s) {
    return E::round(value * c) + E::round((swap_neighbours(value) ^ sign) * s);
  };
  each_block<E>(out, n, turned, run<E>{x}, run<E>{cos}, run<E>{sin});
}

}  // namespace

constinit const attention_kernels attention_table = {rotate<f32>, rotate<f16>};

}  // namespace velt::VELT_ISA
