// Functions of three inputs.
#include "kernels/arithmetic/forward.h"

namespace velt::VELT_ISA {
namespace {

// Product and sum are rounded apart; the product of bf16 elements even to bf16.
template <class E> struct multiply_add_op : few_steps {
  static constexpr uint32_t code = VELTArithmeticMultiplyAdd;
  template <class V> static V each(V a, V b, V c) {
    if constexpr (!std::is_same_v<E, b16>) return a * b + c;
    else if constexpr (std::is_same_v<V, lanes>) return E::round(a * b) + c;
    else return {each(a.lower(), b.lower(), c.lower()), each(a.upper(), b.upper(), c.upper())};
  }
};

struct select_op {
  template <class Raw> static Raw each(Raw condition, Raw a, Raw b) { return select(condition, a, b); }
};

template <class E> struct functions {
  static constexpr function_row<arithmetic_kernel> rows[] = {
      {VELTArithmeticMultiplyAdd, forward<E, multiply_add_op<E>, E, E, E>::kernel}};
};
template <class E>
constexpr arithmetic_kernel select_kernel = forward<E, select_op, mask_of<E>, raw<E>, raw<E>>::kernel;

}  // namespace

constinit const arithmetic_kernels ternary_kernels = {functions<f32>::rows, functions<f16>::rows, functions<b16>::rows};
constinit const arithmetic_kernel select_kernels[3] = {select_kernel<b8>, select_kernel<f16>, select_kernel<f32>};

}  // namespace velt::VELT_ISA
