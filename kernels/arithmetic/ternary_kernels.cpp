// Kernels of functions with three inputs.
#include "kernels/arithmetic/forward.h"

namespace velt::VELT_ISA {
namespace {

// Computes a * b + c, and rounds the product before the addition: to bf16 for bf16 elements, and otherwise to fp32.
template <class E> struct multiply_add_op : few_steps {
  static constexpr uint32_t code = VELTArithmeticMultiplyAdd;
  template <class V> static V apply(V a, V b, V c) {
    if constexpr (!std::is_same_v<E, b16>) return a * b + c;
    else if constexpr (std::is_same_v<V, lanes>) return E::round(a * b) + c;
    else return {apply(a.lower(), b.lower(), c.lower()), apply(a.upper(), b.upper(), c.upper())};
  }
};

struct select_op : few_steps {
  template <class Raw> static Raw apply(Raw condition, Raw a, Raw b) { return select(condition, a, b); }
};

template <class E> struct functions {
  static constexpr function_entry<arithmetic_kernel> entries[] = {
      {VELTArithmeticMultiplyAdd, forward_kernel<E, multiply_add_op<E>, E, E, E>::kernel}};
};
template <class E>
constexpr arithmetic_kernel select_kernel = forward_kernel<E, select_op, mask_of<E>, raw<E>, raw<E>>::kernel;

}  // namespace

constinit const arithmetic_kernels ternary_kernels = {functions<f32>::entries, functions<f16>::entries,
                                                      functions<b16>::entries};
constinit const arithmetic_kernel select_kernels[3] = {select_kernel<b8>, select_kernel<f16>, select_kernel<f32>};

}  // namespace velt::VELT_ISA
