// The loop of every kernel that computes each element on its own.
#pragma once

#include "kernels/simd/element_lanes.h"
#include "kernels/simd/twice.h"

namespace velt::VELT_ISA {

// Readers hide where an operand's elements come from.
template <class Element> struct run {            // n elements in a row
  const typename Element::type* data;
  auto load(size_t i) const { return Element::load(data + i); }
  auto load(size_t i, size_t n) const { return Element::load(partial(data + i, n).raw); }
  auto load_pair(size_t i) const requires requires { Element::load_pair(data); } {
    return Element::load_pair(data + i);
  }
};

template <class Element> struct same {           // one element for every i, read once, before any store
  decltype(Element::load(nullptr)) value;
  explicit same(const typename Element::type* data) {
    // A register loaded from elements that were just written has to wait.
    if constexpr (std::is_same_v<decltype(value), lanes> && !std::is_same_v<typename Element::type, boolean>) {
      value = lanes(to_float(*data));
    } else if constexpr (std::is_same_v<decltype(value), words> && sizeof(*data) == sizeof(short)) {
      value = {_mm_set1_epi16(std::bit_cast<short>(*data))};
    } else {
      typename Element::type raw[8];
      std::fill_n(raw, 8, *data);
      value = Element::load(raw);
    }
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
  const size_t rest = n % 8, whole = n - rest;
  for (size_t i = 0; i < whole; i += 8) Out::store(out + i, f(in.load(i)...));
  if (rest != 0) {
    partial<typename Out::type> last;
    Out::store(last.raw, f(in.load(whole, rest)...));
    last.copy_to(out + whole, rest);
  }
}

// --- The same for functions of many steps: f takes several blocks side by side -----------------------

template <class V> constexpr size_t lanes_of = sizeof(V) / sizeof(float);

template <class V, class In> V load_blocks(const In& in, size_t i) {
  if constexpr (std::is_same_v<V, lanes>) return in.load(i);
  else if constexpr (std::is_same_v<In, run<f32>>) return V::load(in.data + i);
  else if constexpr (std::is_same_v<V, twice<lanes>> && requires { in.load_pair(i); }) return in.load_pair(i);
  else return {load_blocks<typename V::part>(in, i), load_blocks<typename V::part>(in, i + lanes_of<V> / 2)};
}
// Inlined by force: for a call, several blocks would go through memory.
template <class Out, class V> [[gnu::always_inline]] inline void store_blocks(typename Out::type* out, const V& x) {
  if constexpr (std::is_same_v<V, lanes>) {
    Out::store(out, x);
  } else if constexpr (std::is_same_v<Out, f32>) {
    x.store(out);
  } else if constexpr (requires { Out::store_pair(out, x); }) {
    Out::store_pair(out, x);
  } else {
    store_blocks<Out>(out, x.lower());
    store_blocks<Out>(out + lanes_of<V> / 2, x.upper());
  }
}

// The end of an operand, from element i on, followed by zeros.
template <class In> struct padded {
  const In& reader;
  padded(const In& in, size_t, size_t) : reader(in) {}
};
template <class Element> struct padded<run<Element>> {
  typename Element::type raw[lanes_of<several_lanes>] = {};
  run<Element> reader{raw};
  padded(const run<Element>& in, size_t i, size_t n) { std::memcpy(raw, in.data + i, n * sizeof(raw[0])); }
  padded(const padded&) = delete;
};

// Memory is asked for in time: the processor's own guesses end with each page.
template <size_t n, class In> void fetch_blocks(const In& in, size_t i) {
  if constexpr (requires { in.data; })
    for (size_t k = 0; k < n; k += 64 / sizeof(*in.data)) __builtin_prefetch(in.data + i + 2048 / sizeof(*in.data) + k);
}

template <class V, class Out, class F, class... In>
[[gnu::noinline, gnu::flatten]] void all_blocks(typename Out::type* out, size_t n, F f, const In&... in) {
  for (size_t i = 0; i < n; i += lanes_of<V>) {
    (fetch_blocks<lanes_of<V>>(in, i), ...);
    store_blocks<Out>(out + i, f(load_blocks<V>(in, i)...));
  }
}

// A reader from some element on.
template <class In> struct from_element {
  const In& in;
  size_t first;
  auto load(size_t i) const { return in.load(first + i); }
  auto load(size_t i, size_t n) const { return in.load(first + i, n); }
};

// Two blocks at a time, which may be one register: for functions of a step or two. f takes lanes, too.
struct brief {};
template <class Out, class F, class... In>
void each_two_blocks(typename Out::type* out, size_t n, F f, const In&... in) {
  size_t i = 0;
  for (; n - i >= 16; i += 16) store_blocks<Out>(out + i, f(load_blocks<twice<lanes>>(in, i)...));
  each_block<Out>(out + i, n - i, f, from_element<In>{in, i}...);
}

template <class Out, class F, class... In>
void each_several_blocks(typename Out::type* out, size_t n, F f, const In&... in) {
  const size_t rest = n % lanes_of<several_lanes>, whole = n - rest;
  if (whole) all_blocks<several_lanes, Out>(out, whole, f, in...);
  if (rest == 0) return;
  typename Out::type last[lanes_of<several_lanes>];
  all_blocks<several_lanes, Out>(last, lanes_of<several_lanes>, f, padded<In>(in, whole, rest).reader...);
  std::memcpy(out + whole, last, rest * sizeof(last[0]));
}

// Twice as many side by side, see `many_lanes`. Functions derived from `light` are worth it.
struct light {};
template <class Out, class F, class Element>
void each_many_blocks(typename Out::type* out, size_t n, F f, const run<Element>& in) {
  const size_t whole = n - n % lanes_of<many_lanes>;
  if (whole) all_blocks<many_lanes, Out>(out, whole, f, in);
  each_several_blocks<Out>(out + whole, n - whole, f, run<Element>{in.data + whole});
}

}  // namespace velt::VELT_ISA
