// Loops of elementwise kernels, which compute out[i] = f(in[i]...) for i < n. The loops differ in the number of vectors
// that they process at a time.
#pragma once

#include "kernels/simd/element_lanes.h"
#include "kernels/simd/twice.h"

#include <memory>

namespace velt::VELT_ISA {

// Readers load the elements of an operand, so that elementwise functions are independent of the operand's layout.
// load(i) returns the eight elements from i on. load(i, n) returns the last n elements of the operand, from i on, where
// n is less than 8.
template <class Element> struct contiguous_reader {
  const typename Element::type* data;
  auto load(size_t i) const { return Element::load(data + i); }
  auto load(size_t i, size_t n) const { return Element::load(partial_block(data + i, n).raw); }
  auto load_pair(size_t i) const requires requires { Element::load_pair(data); } {
    return Element::load_pair(data + i);
  }
};

// Reader that returns the same element for all i. Loads the element only once, before the first store.
template <class Element> struct broadcast_reader {
  decltype(Element::load(nullptr)) value;
  // Copies the element at `data` to all lanes of `value`.
  explicit broadcast_reader(const typename Element::type* data) {
    // Broadcasts from a register. Copying the element to memory and loading eight copies would stall, since store
    // forwarding fails. `lanes` are floats, and `word_lanes` are 16-bit integers. Booleans become masks, which only
    // their `load` creates.
    if constexpr (std::is_same_v<decltype(value), lanes> && !std::is_same_v<typename Element::type, boolean>) {
      value = lanes(to_float(*data));
    } else if constexpr (std::is_same_v<decltype(value), word_lanes> && sizeof(*data) == sizeof(short)) {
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

struct zero_reader {                             // reader for a missing operand, which counts as 0
  lanes load(size_t) const { return lanes(0.0f); }
  lanes load(size_t, size_t) const { return lanes(0.0f); }
};

// Computes out[i] = f(in[i]...) for i < n, in blocks of eight elements. n may be 0. `out` may be one of the inputs,
// since each block is read before it is written. Operands need no alignment, and results don't depend on it.
template <class Out, class F, class... In>
void transform_blocks(typename Out::type* out, size_t n, F f, const In&... in) {
  const size_t tail = n % 8, full_size = n - tail;
  for (size_t i = 0; i < full_size; i += 8) Out::store(out + i, f(in.load(i)...));
  if (tail != 0) {
    partial_block<typename Out::type> tail_block;
    Out::store(tail_block.raw, f(in.load(full_size, tail)...));
    tail_block.copy_to(out + full_size, tail);
  }
}

// --- Loops over several blocks at a time, for functions of many steps -----------------------------------------------

template <class V> constexpr size_t lane_count = sizeof(V) / sizeof(float);

// Returns the elements from i on, one for each lane of V.
template <class V, class In> V load_blocks(const In& in, size_t i) {
  if constexpr (std::is_same_v<V, lanes>) return in.load(i);
  else if constexpr (std::is_same_v<In, contiguous_reader<f32>>) return V::load(in.data + i);
  else if constexpr (std::is_same_v<V, twice<lanes>> && requires { in.load_pair(i); }) return in.load_pair(i);
  else return {load_blocks<typename V::part>(in, i), load_blocks<typename V::part>(in, i + lane_count<V> / 2)};
}
// Stores all lanes of x. Always inlined, since a function call would pass the blocks through memory.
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

// Prefetches the n elements that are 2 KB after element i, because the hardware prefetcher stops at the end of each
// page.
template <size_t n, class In> void prefetch_blocks(const In& in, size_t i) {
  if constexpr (requires { in.data; }) {
    constexpr size_t element_size = sizeof(*in.data);
    constexpr size_t elements_per_cache_line = 64 / element_size, distance = 2048 / element_size;
    for (size_t k = 0; k < n; k += elements_per_cache_line) __builtin_prefetch(in.data + i + distance + k);
  }
}

// Processes lane_count<V> elements at a time. n must be a multiple of it. Readers are passed by value: if they were in
// memory, stores could alias them, and each iteration would load them again.
template <class V, class Out, class F, class... In>
[[gnu::noinline, gnu::flatten]] void transform_full_blocks(typename Out::type* out, size_t n, F f, In... in) {
  for (size_t i = 0; i < n; i += lane_count<V>) {
    (prefetch_blocks<lane_count<V>>(in, i), ...);
    store_blocks<Out>(out + i, f(load_blocks<V>(in, i)...));
  }
}

// Reader that skips the first `first` elements of another reader.
template <class In> struct offset_reader {
  const In& in;
  size_t first;
  auto load(size_t i) const { return in.load(first + i); }
  auto load(size_t i, size_t n) const { return in.load(first + i, n); }
};

// Processes two blocks of eight elements at a time, which share a register with AVX-512. For functions of one or two
// steps: arithmetic functors that are derived from `few_steps` use this loop. f must accept both `twice<lanes>` and
// `lanes`.
struct few_steps {};
template <class Out, class F, class... In>
void transform_two_blocks(typename Out::type* out, size_t n, F f, const In&... in) {
  size_t i = 0;
  for (; n - i >= 16; i += 16) store_blocks<Out>(out + i, f(load_blocks<twice<lanes>>(in, i)...));
  transform_blocks<Out>(out + i, n - i, f, offset_reader<In>{in, i}...);
}

// Load and store the first n elements of a vector. When a contiguous operand is loaded, the other lanes become 0.
template <class V, class In> V load_partial(const In& in, size_t i, size_t) { return load_blocks<V>(in, i); }
template <class V, class Element> V load_partial(const contiguous_reader<Element>& in, size_t i, size_t n) {
  if (n == lane_count<V>) return load_blocks<V>(in, i);
  const partial_block<typename Element::type, lane_count<V>> block(in.data + i, n);
  return load_blocks<V>(contiguous_reader<Element>{block.raw}, 0);
}
template <class Out, class V> void store_partial(typename Out::type* out, size_t n, const V& x) {
  if (n == lane_count<V>) return store_blocks<Out>(out, x);
  partial_block<typename Out::type, lane_count<V>> block;
  store_blocks<Out>(block.raw, x);
  block.copy_to(out, n);
}

// Processes the elements from `first` to n, lane_count<V> at a time. The last vector may be partial.
template <class V, class Out, class F, class... In>
[[gnu::noinline, gnu::flatten]] void transform_tail(typename Out::type* out, size_t first, size_t n, F f, In... in) {
  for (size_t i = first; i < n; i += lane_count<V>) {
    const size_t count = std::min(n - i, lane_count<V>);
    store_partial<Out>(out + i, count, f(load_partial<V>(in, i, count)...));
  }
}

// The longest vector that fits into a register.
#ifdef __AVX512F__
using register_lanes = twice<lanes>;
#else
using register_lanes = lanes;
#endif

// Buffer for a block of `unrolled_lanes`, of which only the first n elements exist. The constructor sets the missing
// elements to 0, and copy_to doesn't write them. Each part is a register, so that store forwarding works (see
// `partial_block`). Lengths are `int`, because GCC computes minima of `size_t` in vector registers, which is slow.
template <class T> struct padded_block {
  static constexpr int part_length = lane_count<register_lanes>, part_count = lane_count<unrolled_lanes> / part_length;
  alignas(64) partial_block<T, part_length> parts[part_count];
  padded_block() = default;
  T* data() { return reinterpret_cast<T*>(parts); }
  [[gnu::noinline]] padded_block(const T* p, int n) {
    for (int i = 0; i < part_count; ++i) std::construct_at(parts + i, p + i * part_length, existing_count(i, n));
  }
  [[gnu::noinline]] void copy_to(T* p, int n) const {
    for (int i = 0; i < part_count; ++i) parts[i].copy_to(p + i * part_length, existing_count(i, n));
  }

 private:
  // Returns how many elements of a part exist.
  static size_t existing_count(int part, int n) {
    const int remaining = n - part * part_length;
    if (remaining <= 0) return 0;
    return remaining < part_length ? remaining : part_length;
  }
};

// Reader for the last n elements of an operand, from element i on. Contiguous elements are copied to a padded block.
template <class In> struct padded_tail {
  const In& reader;
  padded_tail(const In& in, size_t, size_t) : reader(in) {}
};
template <class Element> struct padded_tail<contiguous_reader<Element>> {
  padded_block<typename Element::type> block;
  contiguous_reader<Element> reader{block.data()};
  padded_tail(const contiguous_reader<Element>& in, size_t i, size_t n) : block(in.data + i, static_cast<int>(n)) {}
  padded_tail(const padded_tail&) = delete;
};

// Processes as many blocks at a time as fit into the registers. For functions of many steps. A tail of up to half as
// many elements is processed a register at a time. A longer one is padded, because the processor can't overlap the
// steps of more than two registers that are processed one after the other.
template <class Out, class F, class... In>
void transform_unrolled_blocks(typename Out::type* out, size_t n, F f, const In&... in) {
  constexpr size_t block_length = lane_count<unrolled_lanes>;
  const size_t tail = n % block_length, full_size = n - tail;
  if (full_size != 0) transform_full_blocks<unrolled_lanes, Out>(out, full_size, f, in...);
  if (tail == 0) return;
  if (tail <= block_length / 2) return transform_tail<register_lanes, Out>(out, full_size, n, f, in...);
  padded_block<typename Out::type> results;
  transform_full_blocks<unrolled_lanes, Out>(results.data(), block_length, f,
                                             padded_tail<In>(in, full_size, tail).reader...);
  results.copy_to(out + full_size, static_cast<int>(tail));
}

// Like `transform_unrolled_blocks`, but processes the tail eight elements at a time. For functions that compute in
// double precision or divide, which takes longer for sixteen elements: arithmetic functors that are derived from
// `narrow_tail` use this loop.
struct narrow_tail {};
template <class Out, class F, class... In>
void transform_with_narrow_tail(typename Out::type* out, size_t n, F f, const In&... in) {
  const size_t full_size = n - n % lane_count<unrolled_lanes>;
  if (full_size != 0) transform_full_blocks<unrolled_lanes, Out>(out, full_size, f, in...);
  if (full_size != n) transform_tail<lanes, Out>(out, full_size, n, f, in...);
}

// Processes twice as many blocks at a time as `transform_unrolled_blocks` (see `twice_unrolled_lanes`). For functions
// that need few registers: arithmetic functors that are derived from `few_registers` use this loop.
struct few_registers {};
template <class Out, class F, class Element>
void transform_twice_unrolled_blocks(typename Out::type* out, size_t n, F f, const contiguous_reader<Element>& in) {
  const size_t full_size = n - n % lane_count<twice_unrolled_lanes>;
  if (full_size) transform_full_blocks<twice_unrolled_lanes, Out>(out, full_size, f, in);
  transform_unrolled_blocks<Out>(out + full_size, n - full_size, f, contiguous_reader<Element>{in.data + full_size});
}

}  // namespace velt::VELT_ISA
