// The loop of gradients of two and three inputs: several gradients in one pass over the run, each stored, added
// to what is there, or summed into one element. The order of sums is fixed and depends on the length alone.
//
//   struct mul_terms : terms<2> {
//     template <size_t j, class E> static lanes of(const places<E>& v);    // the gradient of input j
//   };
#pragma once

#include "kernels/arithmetic/kernel_tables.h"
#include "kernels/simd/bounded.h"

#include <array>
#include <utility>

namespace velt::VELT_ISA {

// The two inputs that a gradient may read, and the output's gradient, at eight places. Raw elements, because
// many gradients are copies; a condition comes as a mask.
template <class E> struct places {
  typename E::raw a, b, delta;
  bool alone = false;                                   // single elements, not part of a longer run
};

// For `inputs` inputs, of which those from `first` to `end` have gradients.
template <size_t inputs, size_t first = 0, size_t end = inputs> struct terms {
  static constexpr size_t count = inputs, first_gradient = first, gradients_end = end;
  static constexpr bool condition = false;              // whether input 0 is one
};
constexpr size_t most_gradients = 3;

// A gradient at eight places: as the type stores it, and as it enters a sum. There fp16 terms come unrounded, or
// products beyond the range of a half would spoil sums within it.
template <class E> struct eight_terms {
  typename E::raw stored;
  lanes summand;

  eight_terms() = default;
  eight_terms(lanes t) : stored(E::narrow(t)), summand(std::is_same_v<E, f16> ? t : rounded()) {}
  eight_terms(words t) : stored(t), summand(rounded()) {}
  lanes rounded() const { return E::widen(stored); }
};

// The elements of a run, or eight copies of one that serves every place.
struct run_operand {
  const void* data;
  size_t step = 1;
  template <class P> auto load(size_t i, size_t n) const {
    const auto* from = static_cast<const typename P::type*>(data) + i * step;
    return n == 8 ? P::load(from) : P::load(partial(from, n).raw);
  }
};
struct run_operands {
  run_operand a, b, delta;
};

// What each function has code of its own for. All else is shared, and compiled once for each type.
template <class E> struct gradient_loops {
  size_t inputs, first, end;                            // as `terms` has them
  bool condition;
  // The terms of up to eight places, for gradients that are wanted.
  void (*find)(const gradient* g, const run_operands& in, size_t i, size_t n, bool alone, eight_terms<E>* t);
  // Stores the gradients of a whole run, as most runs do.
  void (*store)(const gradient* g, const run_operands& in, size_t n);
  // Writes the first `end` places, a multiple of 16, or adds them to sums.
  void (*write)(const gradient* g, const run_operands& in, size_t end, lanes (*sums)[2]);
};

template <class Out, class V> void store_places(typename Out::type* to, V x, size_t n) {
  if (n == 8) return Out::store(to, x);
  partial<typename Out::type> block;
  Out::store(block.raw, x);
  block.copy_to(to, n);
}

template <class E, class Terms> class loops_of {
  using type = typename E::type;
  using first_input = std::conditional_t<Terms::condition, mask_of<E>, raw<E>>;
  static constexpr size_t gradients = Terms::gradients_end;

  static places<E> at(const run_operands& in, size_t i, size_t n = 8) {
    return {in.a.load<first_input>(i, n), in.b.load<raw<E>>(i, n), in.delta.load<raw<E>>(i, n)};
  }
  template <class F> static void each_gradient(F f) {
    [&]<size_t... j>(std::index_sequence<j...>) {
      ([&] { if constexpr (j >= Terms::first_gradient) f(std::integral_constant<size_t, j>{}); }(), ...);
    }(std::make_index_sequence<gradients>{});
  }
  template <size_t j> static auto term(const places<E>& v) { return Terms::template of<j, E>(v); }

  static void find(const gradient* g, const run_operands& in, size_t i, size_t n, bool alone, eight_terms<E>* t) {
    places<E> v = at(in, i, n);
    v.alone = alone;
    each_gradient([&](auto j) {
      if (g[j].data) t[j] = term<j>(v);
    });
  }

  static void store(const gradient* g, const run_operands& given, size_t n) {
    const run_operands in = given;                      // copies stay in registers: no function has their address
    type* to[gradients] = {};
    typename E::raw last[gradients] = {};                 // which are read before anything is written
    const size_t count = std::min<size_t>(8, n), whole = n - count;
    const places<E> end = at(in, whole, count);
    each_gradient([&](auto j) {
      to[j] = static_cast<type*>(g[j].data);
      if (to[j]) last[j] = eight_terms<E>(term<j>(end)).stored;
    });
#pragma GCC unroll 2
    for (size_t i = 0; i < whole; i += 8) {
      const places<E> v = at(in, i);
      each_gradient([&](auto j) {
        if (to[j]) E::store(to[j] + i, term<j>(v));
      });
    }
    each_gradient([&](auto j) {
      if (to[j]) store_places<E>(to[j] + whole, last[j], count);
    });
  }

  // What a loop asks of each gradient: as few questions as possible.
  enum class way : uint8_t { none,
                             store,
                             add,
                             sum,
                             wide };
  static way way_of(const gradient& g) {
    if (!g.data) return way::none;
    if (g.single) return way::sum;
    if (g.wide && !std::is_same_v<E, f32>) return way::wide;
    return g.mode == gradient_mode::store ? way::store : way::add;
  }

  static void write(const gradient* g, const run_operands& operands, size_t end, lanes (*sums)[2]) {
    const run_operands in = operands;
    way ways[gradients] = {};
    void* data[gradients] = {};
    bool adds[gradients] = {}, stores[gradients] = {};
    lanes next[gradients] = {}, other[gradients] = {};  // two sums of each gradient take turns
    each_gradient([&](auto j) {
      ways[j] = way_of(g[j]), data[j] = g[j].data;
      adds[j] = g[j].mode == gradient_mode::add, stores[j] = g[j].mode == gradient_mode::store;
      next[j] = sums[j][0], other[j] = sums[j][1];
    });
#pragma GCC unroll 2
    for (size_t i = 0; i < end; i += 8) {
      const places<E> v = at(in, i);
      each_gradient([&](auto j) {
        if (ways[j] == way::none) return;
        const eight_terms<E> t = term<j>(v);
        type* const to = static_cast<type*>(data[j]) + i;
        if (ways[j] == way::store) {
          E::store(to, t.stored);
        } else if (ways[j] == way::sum) {
          const lanes sum = next[j] + t.summand;
          next[j] = other[j], other[j] = sum;
        } else if (ways[j] == way::add) {
          E::store(to, t.rounded() + (adds[j] ? E::load(to) : lanes(0.0f)));
        } else {
          float* const wide = static_cast<float*>(data[j]) + i;
          if (stores[j]) t.summand.store(wide);
          else (t.summand + (adds[j] ? lanes::load(wide) : lanes(0.0f))).store(wide);
        }
      });
    }
    each_gradient([&](auto j) { sums[j][0] = next[j], sums[j][1] = other[j]; });
  }

 public:
  static constexpr gradient_loops<E> loops = {
      Terms::count, Terms::first_gradient, gradients, Terms::condition, find, store, write};
};

// Writes the first n of eight places. Those outside of `fresh` stay as they are, but for a -0 that something is added
// to. What a buffer that counts as cleared holds in the others means nothing.
template <class E>
void write_terms(const gradient& g, size_t i, size_t n, const eight_terms<E>& t, lanes fresh) {
  const auto write = [&]<class Out>(std::type_identity<Out>, auto stored, lanes term) {
    auto* const at = static_cast<typename Out::type*>(g.data) + i;
    if (g.mode != gradient_mode::store) {
      const lanes old = n == 8 ? Out::load(at) : Out::load(partial(at, n).raw);
      stored = Out::narrow((term & fresh) + (g.mode == gradient_mode::add ? old : and_not(fresh, old)));
    }
    store_places<Out>(at, stored, n);
  };
  if (g.wide) write(std::type_identity<f32>{}, t.summand, t.summand);
  else write(std::type_identity<E>{}, t.stored, t.rounded());
}

// One gradient of a single element, as the type stores it and as it enters a sum.
template <class E> void write_single(const gradient& g, ptrdiff_t i, typename E::type stored, float summand) {
  const auto onto = [&](auto old) { return g.mode == gradient_mode::add ? to_float(old) : 0.0f; };
  if (g.wide) {
    float& at = static_cast<float*>(g.data)[i];
    at = g.mode == gradient_mode::store ? summand : summand + onto(at);
  } else {
    typename E::type& at = static_cast<typename E::type*>(g.data)[i];
    at = g.mode == gradient_mode::store ? stored : from_float<typename E::type>(to_float(stored) + onto(at));
  }
}

// The first `width` partial sums, folded by halves.
template <class E> void write_sum(const gradient& g, const lanes (&sums)[2], size_t width) {
  float s[16];
  sums[0].store(s), sums[1].store(s + 8);
  for (size_t half = width / 2; half; half /= 2)
    for (size_t k = 0; k < half; ++k) s[k] += s[k + half];
  write_single<E>(g, 0, from_float<typename E::type>(s[0]), s[0]);
}

// n runs of one element.
template <class E>
[[gnu::noinline]] void write_singles(const gradient_loops<E>& loops, const gradient* g, const void* const* in,
                                     const void* delta, size_t n, const ptrdiff_t* stride) {
  using type = typename E::type;
  for (ptrdiff_t i = 0, count; i < static_cast<ptrdiff_t>(n); i += count) {
    count = std::min<ptrdiff_t>(8, static_cast<ptrdiff_t>(n) - i);
    boolean condition[8] = {};
    type a[8] = {}, b[8] = {}, d[8] = {};
    const auto gather = [&]<class T>(T(&to)[8], const void* data, ptrdiff_t step) {
      for (ptrdiff_t k = 0; data && k < count; ++k) to[k] = static_cast<const T*>(data)[(i + k) * step];
    };
    if (loops.condition) gather(condition, in[0], stride[loops.inputs]);
    else gather(a, in[0], stride[loops.inputs]);
    gather(b, in[1], stride[loops.inputs + 1]), gather(d, delta, stride[2 * loops.inputs]);
    eight_terms<E> t[most_gradients];
    loops.find(g, {{loops.condition ? static_cast<const void*>(condition) : a}, {b}, {d}}, 0, 8, true, t);
    type stored[most_gradients][8];
    float summands[most_gradients][8];
    for (size_t j = loops.first; j < loops.end; ++j)
      if (g[j].data) E::store(stored[j], t[j].stored), t[j].summand.store(summands[j]);
    for (ptrdiff_t k = 0; k < count; ++k)
      for (size_t j = loops.first; j < loops.end; ++j)
        if (g[j].data) write_single<E>(g[j], (i + k) * stride[j], stored[j][k], summands[j][k]);
  }
}

template <class E>
[[gnu::noinline]] void write_run(const gradient_loops<E>& loops, const gradient* given, const void* const* in,
                                 const void* delta, size_t n) {
  if (n <= 1) {
    static constexpr ptrdiff_t still[7] = {};
    return write_singles(loops, given, in, delta, n, still);
  }
  gradient g[most_gradients];                           // copies that no store can change
  std::copy_n(given, loops.inputs, g);
  boolean condition[8];
  typename E::type copies[3][8];
  const auto read = []<class T>(const void* data, bool single, T(&still)[8]) -> run_operand {
    if (data && !single) return {data};
    std::fill_n(still, 8, data ? *static_cast<const T*>(data) : T{});
    return {still, 0};
  };
  const run_operands operands{
      loops.condition ? read(in[0], g[0].single, condition) : read(in[0], g[0].single, copies[0]),
      read(in[1], g[1].single, copies[1]), read(delta, false, copies[2])};

  bool only_stores = true, has_sums = false;
  for (size_t j = loops.first; j < loops.end; ++j) {
    if (!g[j].data) continue;
    has_sums = has_sums || g[j].single;
    only_stores = only_stores && !g[j].single && g[j].mode == gradient_mode::store &&
                  (!g[j].wide || std::is_same_v<E, f32>);
  }
  if (only_stores) return loops.store(g, operands, n);
  lanes sums[most_gradients][2] = {};
  if (!has_sums && n % 16 == 0) return loops.write(g, operands, n, sums);

  // The last `width` elements are read before anything is written. The loop goes in steps of `width` and stops before
  // the end: `repeated` of them it handles too, and these count as +0 the second time.
  const size_t width = n <= 4 ? 2 : n <= 8 ? 4
                                : n <= 16  ? 8
                                           : 16,
               block = std::min<size_t>(width, 8),
               blocks = width / block, last = n - width, steps_end = width * std::max<size_t>(1, (n - 1) / width);
  const ptrdiff_t repeated = static_cast<ptrdiff_t>(steps_end - last);
  const lanes fresh[2] = {lanes_from(repeated), lanes_from(repeated - 8)};
  eight_terms<E> tail[2][most_gradients], first[most_gradients];
  for (size_t k = 0; k < blocks; ++k) loops.find(g, operands, last + 8 * k, block, false, tail[k]);

  for (size_t j = loops.first; j < loops.end; ++j)
    for (size_t k = 0; k < blocks && g[j].data && g[j].single; ++k) sums[j][k] = tail[k][j].summand & fresh[k];
  if (width == 16) {
    loops.write(g, operands, steps_end, sums);
  } else {
    loops.find(g, operands, 0, block, false, first);
    for (size_t j = loops.first; j < loops.end; ++j) {
      if (!g[j].data) continue;
      if (g[j].single) sums[j][0] = sums[j][0] + first[j].summand;
      else write_terms(g[j], 0, block, first[j], lanes_from(0));
    }
  }
  for (size_t j = loops.first; j < loops.end; ++j) {
    if (!g[j].data) continue;
    if (g[j].single) write_sum<E>(g[j], sums[j], width);
    else
      for (size_t k = 0; k < blocks; ++k) write_terms(g[j], last + 8 * k, block, tail[k][j], fresh[k]);
  }
}

}  // namespace velt::VELT_ISA
