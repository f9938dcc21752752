// Readers for the operands of normalization kernels, and steps that several kernels share.
#pragma once

#include "kernels/normalization/kernel_tables.h"
#include "kernels/simd/rounded.h"
#include "kernels/simd/row_sum.h"

namespace velt::VELT_ISA {

template <class E> const typename E::type* as_elements(const void* data) {
  return static_cast<const typename E::type*>(data);
}

// Adds the sum of each row to sums[row]. If `means` isn't null, adds the sum of squared distances from means[row]
// instead.
template <class E>
void sum_rows(float* sums, const void* x, size_t n, size_t rows, ptrdiff_t stride, const float* means) {
  const auto add_terms = [=](const float* means, auto get_term) {
    add_row_sums<E>(sums, as_elements<E>(x), n, rows, stride, means, get_term);
  };
  if (means) add_terms(means, [](auto x, auto mean) { return (x - mean) * (x - mean); });
  else add_terms(sums, [](auto x, auto) { return x; });
}

// Reader for an operand with one value for each element of a row, or a single value for all elements.
template <class E> class operand_reader {
 public:
  operand_reader(const normalization_operand& source, float default_value)
      : data_(as_elements<E>(source.data)),
        value_(source.data && source.is_broadcast ? to_float(*data_) : default_value),
        is_broadcast_(source.is_broadcast) {}
  lanes load(size_t i) const { return is_broadcast_ ? value_ : E::load(data_ + i); }
  lanes load(size_t i, size_t n) const { return is_broadcast_ ? value_ : E::load(partial_block(data_ + i, n).raw); }
  auto load_pair(size_t i) const {
    using pair = twice<lanes>;
    return is_broadcast_ ? pair(value_, value_) : load_blocks<pair>(contiguous_reader<E>{data_}, i);
  }

 private:
  const typename E::type* data_;
  lanes value_;
  bool is_broadcast_;
};

struct single_value_reader {
  float value;
  lanes load(size_t) const { return value; }
  lanes load(size_t, size_t) const { return value; }
  twice<lanes> load_pair(size_t) const { return twice<lanes>(value); }
};

// Normalizes contiguous rows, as `normalize_rows_args` describes. Defined for fp32 and fp16, in row_kernels.cpp.
template <class E> void normalize_rows(const normalize_rows_args& rows);

template <class E, class V> V scale_and_shift(V x_hat, V gamma, V beta) { return rounded<E>(x_hat) * gamma + beta; }

// Calls call_with_clamp(clamp), where clamp(x) returns x clamped to [0, upper_bound], or x itself if `upper_bound` is
// 0.
template <class F> void with_clamp(float upper_bound, F call_with_clamp) {
  if (upper_bound == 0) call_with_clamp([](auto x) { return x; });
  else call_with_clamp([upper_bound]<class V>(V x) { return min(max(x, V(0.0f)), V(upper_bound)); });
}

}  // namespace velt::VELT_ISA
