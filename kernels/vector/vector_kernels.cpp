/*
 * Scales a vector, or adds the scaled vector to y, block by block through `each_block`. The code
 * is compiled into the namespace VELT_ISA, and its kernels are gathered in one table.
 */
#include "kernels/simd/each_block.h"
#include "kernels/vector/vector_table.h"

namespace velt::VELT_ISA {
namespace {

template <class E> using element = typename E::type;

template <class E> void scale(const element<E>* x, element<E>* y, size_t n, element<E> a) {
  each_block<E>(y, n, [](lanes v, lanes factor) { return v * factor; }, run<E>{x}, same<E>(&a));
}

template <class E> void axpy(const element<E>* x, element<E>* y, size_t n, element<E> a) {
  // The lambda's parameters follow the order of the operands below: x, y, then the repeated
  // scalar.
  each_block<E>(y, n, [](lanes v, lanes sum, lanes factor) {
    const lanes product = v * factor;
    return sum + (std::is_same_v<E, b16> ? E::round(product) : product);
  }, run<E>{x}, run<E>{y}, same<E>(&a));
}

template <class E> constexpr vector_kernels<element<E>> kernels = {scale<E>, axpy<E>};

}  // namespace

// The order must match the members of `vector_table`.
extern const vector_table vectors = {kernels<f32>, kernels<f16>, kernels<b16>};

}  // namespace velt::VELT_ISA
