// What an element gives to its group's state, and how the state takes it. Two steps have a parameter.
#pragma once

#include "kernels/simd/double_lanes.h"
#include "kernels/simd/element_lanes.h"
#include "kernels/simd/math.h"

namespace velt::VELT_ISA::steps {

struct sum {
  template <class V> static V of(V x, lanes) { return x; }
  static double_lanes of(int_lanes x, lanes) { return to_double(x); }
  template <class V> static V join(V state, V x) { return state + x; }
  template <class V> static V start(V) { return V(0); }
};
struct squares : sum {
  template <class V> static V of(V x, lanes) { return x * x; }
  static double_lanes of(int_lanes x, lanes) { return to_double(x * x); }
};
struct squares_in_bf16 : sum {
  static lanes of(lanes x, lanes) { return b16::round(x * x); }
};
struct magnitudes : sum {
  template <class V> static V of(V x, lanes) { return abs(x); }
  static double_lanes of(int_lanes x, lanes) { return and_not(double_lanes(-0.0), to_double(x)); }
};
struct logarithms : sum {
  static lanes of(lanes x, lanes epsilon) { return log(x + epsilon); }
  static double_lanes of(int_lanes x, lanes epsilon) { return to_double(of(to_lanes(x), epsilon)); }
};
struct exponentials : sum {
  static lanes of(lanes x, lanes shift) {
    x = x - shift;
    const lanes vanishes = x < lanes(-104.0f);           // where processors take their time for subnormal results
    return and_not(vanishes, exp(and_not(vanishes, x))) | is_nan(x);
  }
  static double_lanes of(int_lanes x, lanes shift) { return to_double(of(to_lanes(x), shift)); }
};
// Sums of fp32 terms in double precision.
template <class Step> struct exact : Step {
  static double_lanes of(lanes x, lanes parameter) { return to_double(Step::of(x, parameter)); }
};
struct product : sum {
  template <class V> static V join(V state, V x) { return state * x; }
  template <class V> static V start(V) { return V(1); }
};

// Any order gives the same results, and so does an element that is taken twice.
struct free_order {
  template <class V> static V of(V x, lanes) { return x; }
  template <class V> static V start(V state) { return state; }
};
struct maximum : free_order {
  template <class V> static V join(V state, V x) { return max(x, state); }      // a NaN never gets in
  template <class V> static V better(V x, V state) { return x > state; }
  template <class T> static bool beyond(T x, T state) { return x > state; }
};
struct minimum : free_order {
  template <class V> static V join(V state, V x) { return min(x, state); }
  template <class V> static V better(V x, V state) { return x < state; }
  template <class T> static bool beyond(T x, T state) { return x < state; }
};
struct any : free_order {
  using free_order::of;
  static int_lanes of(lanes x, lanes) { return bits_of(x != lanes(0.0f)) & int_lanes(1); }
  static int_lanes join(int_lanes state, int_lanes x) { return state | x; }
};
struct all : any {
  static int_lanes join(int_lanes state, int_lanes x) { return state & x; }
};

}  // namespace velt::VELT_ISA::steps
