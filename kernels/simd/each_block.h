// The loop of every kernel that computes each element on its own.
#pragma once

#include "kernels/simd/element_lanes.h"

namespace velt::VELT_ISA {

// Readers hide where an operand's elements come from.
template <class Element> struct run {            // n elements in a row
  const typename Element::type* data;
  auto load(size_t i) const { return Element::load(data + i); }
  auto load(size_t i, size_t n) const { return Element::load(partial(data + i, n).raw); }
};

template <class Element> struct same {           // one element for every i, read once, before any store
  decltype(Element::load(nullptr)) value;
  explicit same(const typename Element::type* data) {
    typename Element::type raw[8];
    std::fill_n(raw, 8, *data);
    value = Element::load(raw);
  }
  auto load(size_t) const { return value; }
  auto load(size_t, size_t) const { return value; }
};

struct zeros {                                   // a missing operand
  lanes load(size_t) const { return lanes(0.0f); }
  lanes load(size_t, size_t) const { return lanes(0.0f); }
};

// out[i] = f(in[i]...) for i < n. Works exactly in place: a block is read before it is written. n = 0 does
// nothing; no alignment is needed, and none changes a result.
template <class Out, class F, class... In>
void each_block(typename Out::type* out, size_t n, F f, const In&... in) {
  size_t i = 0;
  for (; n - i >= 8; i += 8) Out::store(out + i, f(in.load(i)...));
  if (i < n) {
    partial<typename Out::type> last;
    Out::store(last.raw, f(in.load(i, n - i)...));
    std::memcpy(out + i, last.raw, (n - i) * sizeof(last.raw[0]));
  }
}

}  // namespace velt::VELT_ISA
