// The loops of elementwise kernels: they compute out[i] = f(in[i]...) for one or several vectors at a time.
#pragma once

#include "kernels/simd/element_lanes.h"
#include "kernels/simd/twice.h"

namespace velt::VELT_ISA {

// Readers load an operand, and hide where its elements come from: load(i) returns the eight elements from i on, and
// load(i, n) does so if only n of them are left.
template <class Element> struct contiguous {
  const typename Element::type* data;
  auto load(size_t i) const { return Element::load(data + i); }
  auto load(size_t i, size_t n) const { return Element::load(partial(data + i, n).raw); }
  auto load_pair(size_t i) const requires requires { Element::load_pair(data); } {
    return Element::load_pair(data + i);
  }
};

template <class Element> struct broadcast {      // one element for all i, loaded once, before any store
  decltype(Element::load(nullptr)) value;
  explicit broadcast(const typename Element::type* data) {
    // Set from a register: a vector load would wait for elements that were just stored.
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

struct zeros {                                   // a missing operand, which counts as 0
  lanes load(size_t) const { return lanes(0.0f); }
  lanes load(size_t, size_t) const { return lanes(0.0f); }
};

// Computes out[i] = f(in[i]...) for i < n, a block of eight elements at a time. `out` may be one of the inputs, since a
// block is read before it is written. n may be 0. No alignment is needed, and none changes a result.
template <class Out, class F, class... In>
void transform_blocks(typename Out::type* out, size_t n, F f, const In&... in) {
  const size_t rest = n % 8, whole = n - rest;
  for (size_t i = 0; i < whole; i += 8) Out::store(out + i, f(in.load(i)...));
  if (rest != 0) {
    partial<typename Out::type> last;
    Out::store(last.raw, f(in.load(whole, rest)...));
    last.copy_to(out + whole, rest);
  }
}

// --- The same for functions of many steps: f takes several blocks side by side -----------------------

template <class V> constexpr size_t lane_count = sizeof(V) / sizeof(float);

template <class V, class In> V load_blocks(const In& in, size_t i) {
  if constexpr (std::is_same_v<V, lanes>) return in.load(i);
  else if constexpr (std::is_same_v<In, contiguous<f32>>) return V::load(in.data + i);
  else if constexpr (std::is_same_v<V, twice<lanes>> && requires { in.load_pair(i); }) return in.load_pair(i);
  else return {load_blocks<typename V::part>(in, i), load_blocks<typename V::part>(in, i + lane_count<V> / 2)};
}
// Always inlined: a call would pass several blocks through memory.
template <class Out, class V> [[gnu::always_inline]] inline void store_blocks(typename Out::type* out, const V& x) {
  if constexpr (std::is_same_v<V, lanes>) {
    Out::store(out, x);
  } else if constexpr (std::is_same_v<Out, f32>) {
    x.store(out);
  } else if constexpr (requires { Out::store_pair(out, x); }) {
    Out::store_pair(out, x);
  } else {
    store_blocks<Out>(out, x.lower());
    store_blocks<Out>(out + lane_count<V> / 2, x.upper());
  }
}

// The n elements of an operand from element i on, its last ones, padded with zeros.
template <class In> struct padded {
  const In& reader;
  padded(const In& in, size_t, size_t) : reader(in) {}
};
template <class Element> struct padded<contiguous<Element>> {
  typename Element::type raw[lane_count<unrolled_lanes>] = {};
  contiguous<Element> reader{raw};
  padded(const contiguous<Element>& in, size_t i, size_t n) { std::memcpy(raw, in.data + i, n * sizeof(raw[0])); }
  padded(const padded&) = delete;
};

// Prefetches the elements 2 KB ahead: the hardware prefetcher stops at the end of each page.
template <size_t n, class In> void fetch_blocks(const In& in, size_t i) {
  if constexpr (requires { in.data; })
    for (size_t k = 0; k < n; k += 64 / sizeof(*in.data)) __builtin_prefetch(in.data + i + 2048 / sizeof(*in.data) + k);
}

template <class V, class Out, class F, class... In>
[[gnu::noinline, gnu::flatten]] void all_blocks(typename Out::type* out, size_t n, F f, const In&... in) {
  for (size_t i = 0; i < n; i += lane_count<V>) {
    (fetch_blocks<lane_count<V>>(in, i), ...);
    store_blocks<Out>(out + i, f(load_blocks<V>(in, i)...));
  }
}

// A reader that begins at element `first` of another reader.
template <class In> struct offset_reader {
  const In& in;
  size_t first;
  auto load(size_t i) const { return in.load(first + i); }
  auto load(size_t i, size_t n) const { return in.load(first + i, n); }
};

// Processes two blocks at a time, which may be one register. This is for functions of one or two steps; those of
// arithmetic kernels are derived from `few_steps`. f has to accept single `lanes`, too.
struct few_steps {};
template <class Out, class F, class... In>
void transform_two_blocks(typename Out::type* out, size_t n, F f, const In&... in) {
  size_t i = 0;
  for (; n - i >= 16; i += 16) store_blocks<Out>(out + i, f(load_blocks<twice<lanes>>(in, i)...));
  transform_blocks<Out>(out + i, n - i, f, offset_reader<In>{in, i}...);
}

template <class Out, class F, class... In>
void transform_unrolled_blocks(typename Out::type* out, size_t n, F f, const In&... in) {
  const size_t rest = n % lane_count<unrolled_lanes>, whole = n - rest;
  if (whole) all_blocks<unrolled_lanes, Out>(out, whole, f, in...);
  if (rest == 0) return;
  typename Out::type last[lane_count<unrolled_lanes>];
  all_blocks<unrolled_lanes, Out>(last, lane_count<unrolled_lanes>, f, padded<In>(in, whole, rest).reader...);
  std::memcpy(out + whole, last, rest * sizeof(last[0]));
}

// Processes twice as many blocks at a time as `transform_unrolled_blocks`: see `twice_unrolled_lanes`. Functions that gain by it are
// derived from `few_registers`.
struct few_registers {};
template <class Out, class F, class Element>
void transform_twice_unrolled_blocks(typename Out::type* out, size_t n, F f, const contiguous<Element>& in) {
  const size_t whole = n - n % lane_count<twice_unrolled_lanes>;
  if (whole) all_blocks<twice_unrolled_lanes, Out>(out, whole, f, in);
  transform_unrolled_blocks<Out>(out + whole, n - whole, f, contiguous<Element>{in.data + whole});
}

}  // namespace velt::VELT_ISA
