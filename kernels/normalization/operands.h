// What the kernels of normalizations read, and the step that they share.
#pragma once

#include "kernels/normalization/kernel_tables.h"
#include "kernels/simd/row_sum.h"

namespace velt::VELT_ISA {

template <class E> const typename E::type* elements(const void* data) {
  return static_cast<const typename E::type*>(data);
}

// The sum of a row, and that of the squares of its distances from a mean.
template <class E> float sum(const void* x, size_t n) {
  return row_sum(n, [](lanes v) { return v; }, run<E>{elements<E>(x)});
}

template <class E> float squares(const void* x, size_t n, float mean) {
  const lanes middle(mean);
  return row_sum(n, [=](lanes v) { return (v - middle) * (v - middle); }, run<E>{elements<E>(x)});
}

// Elements in a row, or one for all of them.
template <class E> class operand {
 public:
  operand(const normalization_operand& from, float absent)
      : data_(elements<E>(from.data)), value_(from.data && from.is_fixed ? to_float(*data_) : absent),
        is_fixed_(from.is_fixed) {}
  lanes load(size_t i) const { return is_fixed_ ? value_ : E::load(data_ + i); }
  lanes load(size_t i, size_t n) const { return is_fixed_ ? value_ : E::load(partial(data_ + i, n).raw); }

 private:
  const typename E::type* data_;
  lanes value_;
  bool is_fixed_;
};

struct one_value {
  float value;
  lanes load(size_t) const { return value; }
  lanes load(size_t, size_t) const { return value; }
};

// The normalized value, scaled and shifted.
template <class E, normalization_rounding rounding, class V> V scaled(V normal, V gamma, V beta) {
  if constexpr (!std::is_same_v<E, f32> && rounding != normalization_rounding::once) {
    if constexpr (std::is_same_v<V, lanes>) {
      normal = E::round(normal);
    } else if constexpr (requires { E::store_pair(nullptr, normal); }) {
      typename E::type rounded[lanes_of<V>];               // which stay in a register
      E::store_pair(rounded, normal);
      normal = E::load_pair(rounded);
    } else {
      normal = V(E::round(normal.lower()), E::round(normal.upper()));
    }
  }
  return normal * gamma + beta;
}

}  // namespace velt::VELT_ISA
