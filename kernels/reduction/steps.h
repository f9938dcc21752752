// The steps of reductions. `transform` converts an element to a term, and `combine` folds the term into the
// accumulator. The second argument of `transform` is epsilon for logarithms, the shift for exponentials, and otherwise
// unused.
#pragma once

#include "kernels/simd/double_lanes.h"
#include "kernels/simd/element_lanes.h"
#include "kernels/simd/math.h"

namespace velt::VELT_ISA::steps {

struct sum {
  template <class V> static V transform(V x, lanes) { return x; }
  static double_lanes transform(int_lanes x, lanes) { return to_double(x); }
  template <class V> static V combine(V state, V x) { return state + x; }
  template <class V> static V initial_partial_result(V) { return V(0); }
};
struct squares : sum {
  template <class V> static V transform(V x, lanes) { return x * x; }
  static double_lanes transform(int_lanes x, lanes) { return to_double(x * x); }
};
struct squares_in_bf16 : sum {
  static lanes transform(lanes x, lanes) { return b16::round(x * x); }
};
struct magnitudes : sum {
  template <class V> static V transform(V x, lanes) { return abs(x); }
  static double_lanes transform(int_lanes x, lanes) { return and_not(double_lanes(-0.0), to_double(x)); }
};
struct logarithms : sum {
  static lanes transform(lanes x, lanes epsilon) { return log(x + epsilon); }
  static double_lanes transform(int_lanes x, lanes epsilon) { return to_double(transform(to_lanes(x), epsilon)); }
};
struct exponentials : sum {
  static lanes transform(lanes x, lanes shift) {
    x = x - shift;
    const lanes underflows = x < lanes(-104.0f);         // avoids subnormal results, which are slow on some processors
    return and_not(underflows, exp(and_not(underflows, x))) | is_nan(x);
  }
  static double_lanes transform(int_lanes x, lanes shift) { return to_double(transform(to_lanes(x), shift)); }
};
// Makes a step accumulate its fp32 terms in double precision.
template <class Step> struct precise : Step {
  static double_lanes transform(lanes x, lanes parameter) { return to_double(Step::transform(x, parameter)); }
};
struct product : sum {
  template <class V> static V combine(V state, V x) { return state * x; }
  template <class V> static V initial_partial_result(V) { return V(1); }
};

// Base of steps that may fold elements in any order, and the same element repeatedly.
struct order_independent {
  template <class V> static V transform(V x, lanes) { return x; }
  template <class V> static V initial_partial_result(V state) { return state; }
};
struct maximum : order_independent {
  template <class V> static V combine(V state, V x) { return max(x, state); }   // ignores x if it is NaN
  template <class V> static V is_better(V x, V state) { return x > state; }
  template <class T> static bool is_scalar_better(T x, T state) { return x > state; }
};
struct minimum : order_independent {
  template <class V> static V combine(V state, V x) { return min(x, state); }
  template <class V> static V is_better(V x, V state) { return x < state; }
  template <class T> static bool is_scalar_better(T x, T state) { return x < state; }
};
struct any : order_independent {
  using order_independent::transform;
  static int_lanes transform(lanes x, lanes) { return bits_of(x != lanes(0.0f)) & int_lanes(1); }
  static int_lanes combine(int_lanes state, int_lanes x) { return state | x; }
};
struct all : any {
  static int_lanes combine(int_lanes state, int_lanes x) { return state & x; }
};

}  // namespace velt::VELT_ISA::steps
