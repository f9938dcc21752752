// What the kernels of normalizations read, and the step that they share.
#pragma once

#include "kernels/normalization/kernel_tables.h"
#include "kernels/simd/rounded.h"
#include "kernels/simd/row_sum.h"

namespace velt::VELT_ISA {

template <class E> const typename E::type* elements(const void* data) {
  return static_cast<const typename E::type*>(data);
}

// Adds the sum of each row, or that of the squares of its distances from its mean.
template <class E>
void add_rows(float* sums, const void* x, size_t n, size_t rows, ptrdiff_t stride, const float* means) {
  const auto add = [=](const float* means, auto f) {
    add_row_sums<E>(sums, elements<E>(x), n, rows, stride, means, f);
  };
  if (means) add(means, [](auto v, auto mean) { return (v - mean) * (v - mean); });
  else add(sums, [](auto v, auto) { return v; });
}

// Elements in a row, or one for all of them.
template <class E> class operand {
 public:
  operand(const normalization_operand& from, float absent)
      : data_(elements<E>(from.data)), value_(from.data && from.is_fixed ? to_float(*data_) : absent),
        is_fixed_(from.is_fixed) {}
  lanes load(size_t i) const { return is_fixed_ ? value_ : E::load(data_ + i); }
  lanes load(size_t i, size_t n) const { return is_fixed_ ? value_ : E::load(partial(data_ + i, n).raw); }
  auto load_pair(size_t i) const {
    using pair = twice<lanes>;
    return is_fixed_ ? pair(value_, value_) : load_blocks<pair>(contiguous<E>{data_}, i);
  }

 private:
  const typename E::type* data_;
  lanes value_;
  bool is_fixed_;
};

struct one_value {
  float value;
  lanes load(size_t) const { return value; }
  lanes load(size_t, size_t) const { return value; }
  twice<lanes> load_pair(size_t) const { return twice<lanes>(value); }
};

template <class E> void normalize_rows(const normalized_rows& rows);      // of row_kernels.cpp, for fp32 and fp16

// The normalized value, scaled and shifted.
template <class E, class V> V scaled(V normal, V gamma, V beta) { return rounded<E>(normal) * gamma + beta; }

// f(bound) with what keeps results between 0 and `most`, if that isn't 0.
template <class F> void with_bound(float most, F f) {
  if (most == 0) f([](auto x) { return x; });
  else f([most]<class V>(V x) { return min(max(x, V(0.0f)), V(most)); });
}

}  // namespace velt::VELT_ISA
