// Operations of reductions. `transform` converts an element to a term, and `combine` folds the term into the
// accumulator. The second argument of `transform` is epsilon for logarithms, the subtracted value for exponentials, and
// otherwise unused.
#pragma once

#include "kernels/simd/double_lanes.h"
#include "kernels/simd/element_lanes.h"
#include "kernels/simd/math.h"

namespace velt::VELT_ISA::reduction_ops {

struct sum {
  template <class V> static V transform(V x, lanes) { return x; }
  static double_lanes transform(int_lanes x, lanes) { return to_double(x); }
  template <class V> static V combine(V accumulator, V x) { return accumulator + x; }
  template <class V> static V initial_partial_result(V) { return V(0); }
};
struct sum_of_squares : sum {
  template <class V> static V transform(V x, lanes) { return x * x; }
  static double_lanes transform(int_lanes x, lanes) { return to_double(x * x); }
};
struct sum_of_bf16_squares : sum {
  static lanes transform(lanes x, lanes) { return b16::round(x * x); }
};
struct sum_of_magnitudes : sum {
  template <class V> static V transform(V x, lanes) { return abs(x); }
  static double_lanes transform(int_lanes x, lanes) { return and_not(double_lanes(-0.0), to_double(x)); }
};
struct sum_of_logs : sum {
  template <class V> static V transform(V x, V epsilon) { return log(x + epsilon); }
  static double_lanes transform(int_lanes x, lanes epsilon) { return to_double(transform(to_lanes(x), epsilon)); }
};
struct sum_of_exps : sum {
  template <class V> static V transform(V x, V exp_shift) {
    x = x - exp_shift;
    const V underflows = x < V(-104.0f);                 // avoids subnormal results, which are slow on some processors
    return and_not(underflows, exp(and_not(underflows, x))) | is_nan(x);
  }
  static double_lanes transform(int_lanes x, lanes exp_shift) { return to_double(transform(to_lanes(x), exp_shift)); }
};
// Accumulates the fp32 terms of an operation in double precision.
template <class Op> struct precise : Op {
  static double_lanes transform(lanes x, lanes parameter) { return to_double(Op::transform(x, parameter)); }
};
struct product : sum {
  template <class V> static V combine(V accumulator, V x) { return accumulator * x; }
  template <class V> static V initial_partial_result(V) { return V(1); }
};

// Base of operations that may fold elements in any order, and the same element repeatedly.
struct order_independent {
  template <class V> static V transform(V x, lanes) { return x; }
  template <class V> static V initial_partial_result(V accumulator) { return accumulator; }
};
struct maximum : order_independent {
  template <class V> static V combine(V accumulator, V x) { return max(x, accumulator); }  // ignores x if it is NaN
  template <class V> static V is_better(V x, V accumulator) { return x > accumulator; }
  template <class T> static bool is_scalar_better(T x, T accumulator) { return x > accumulator; }
};
struct minimum : order_independent {
  template <class V> static V combine(V accumulator, V x) { return min(x, accumulator); }
  template <class V> static V is_better(V x, V accumulator) { return x < accumulator; }
  template <class T> static bool is_scalar_better(T x, T accumulator) { return x < accumulator; }
};
struct any : order_independent {
  using order_independent::transform;
  static int_lanes transform(lanes x, lanes) { return bits_of(x != lanes(0.0f)) & int_lanes(1); }
  static int_lanes combine(int_lanes accumulator, int_lanes x) { return accumulator | x; }
};
struct all : any {
  static int_lanes combine(int_lanes accumulator, int_lanes x) { return accumulator & x; }
};

}  // namespace velt::VELT_ISA::reduction_ops
