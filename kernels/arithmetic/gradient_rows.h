// The loop of gradients of two and three inputs: several gradients in one pass over the run, each stored, added
// to what is there, or summed into one element. The order of sums is fixed and depends on the length alone.
//
//   struct mul_terms : terms<2> {
//     template <size_t j, class E> static lanes of(const places<E>& v);    // the gradient of input j
//   };
#pragma once

#include "kernels/arithmetic/kernel_tables.h"
#include "kernels/simd/each_block.h"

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

template <class E, class Terms> class gradient_rows {
  using type = typename E::type;
  using first_input = std::conditional_t<Terms::condition, mask_of<E>, raw<E>>;
  static constexpr size_t inputs = Terms::count, gradients = Terms::gradients_end;

  // A run, one element for every place, or nothing, which reads as zeros. `still` is where such elements go.
  template <class P> class operand {
    const typename P::type* data_;
    size_t step_ = 1;

   public:
    operand(const void* data, bool single, typename P::type (&still)[8])
        : data_(static_cast<const typename P::type*>(data)) {
      if (data_ && !single) return;
      std::fill_n(still, 8, data_ ? *data_ : typename P::type{});
      data_ = still;
      step_ = 0;
    }
    auto load(size_t i, size_t n) const {
      const auto* from = data_ + i * step_;
      return n == 8 ? P::load(from) : P::load(partial(from, n).raw);
    }
  };

  template <size_t j> static auto term(const places<E>& v) { return Terms::template of<j, E>(v); }
  template <class F> static void each_gradient(F f) {
    [&]<size_t... j>(std::index_sequence<j...>) {
      ([&] { if constexpr (j >= Terms::first_gradient) f(std::integral_constant<size_t, j>{}); }(), ...);
    }(std::make_index_sequence<gradients>{});
  }

  // A term as it is added to one element, and as it enters a sum: there fp16 terms come unrounded, or products
  // beyond the range of a half would spoil sums within it.
  static lanes rounded(lanes t) { return E::round(t); }
  static lanes rounded(words t) { return E::widen(t); }
  static lanes summand(lanes t) { return std::is_same_v<E, f16> ? t : E::round(t); }
  static lanes summand(words t) { return E::widen(t); }

  template <class Out, class V> static void store(typename Out::type* to, V x, size_t n) {
    if (n == 8) return Out::store(to, x);
    partial<typename Out::type> block;
    Out::store(block.raw, x);
    block.copy_to(to, n);
  }
  template <class Out> static lanes old(const typename Out::type* at, size_t n, gradient_mode mode) {
    if (mode != gradient_mode::add) return lanes(0.0f);
    return n == 8 ? Out::load(at) : Out::load(partial(at, n).raw);
  }

  template <class V> static void store_at(const gradient& g, size_t i, size_t n, V t) {
    if (g.wide) store<f32>(static_cast<float*>(g.data) + i, summand(t), n);
    else store<E>(static_cast<type*>(g.data) + i, t, n);
  }
  // Lanes outside of the mask stay as they are. A buffer that counts as cleared is not read in the others.
  template <class V> static void add_at(const gradient& g, size_t i, size_t n, V t, gradient_mode mode, lanes mask) {
    const auto add = [&]<class Out>(std::type_identity<Out>, typename Out::type* at, lanes term) {
      const lanes before = old<Out>(at, n, mode);
      store<Out>(at, (term & mask) + (g.mode == gradient_mode::add ? before : and_not(mask, before)), n);
    };
    if (g.wide) add(std::type_identity<f32>{}, static_cast<float*>(g.data) + i, summand(t));
    else add(std::type_identity<E>{}, static_cast<type*>(g.data) + i, rounded(t));
  }

  // All ones from lane `from` on.
  static lanes lanes_from(ptrdiff_t from) {
    static constexpr int32_t steps[] = {0, 0, 0, 0, 0, 0, 0, 0, -1, -1, -1, -1, -1, -1, -1, -1};
    return from_bits(int_lanes::load(steps + 8 - std::clamp<ptrdiff_t>(from, 0, 8)));
  }

  // The first `width` partial sums, folded by halves.
  static float folded(const lanes (&sums)[2], size_t width) {
    float s[16];
    sums[0].store(s);
    if (width == 16) sums[1].store(s + 8);
    for (size_t half = width / 2; half; half /= 2)
      for (size_t k = 0; k < half; ++k) s[k] += s[k + half];
    return s[0];
  }

  // One gradient of a single element.
  static void put(const gradient& g, ptrdiff_t i, type stored, float added, float summed) {
    const auto onto = [&](auto old) { return g.mode == gradient_mode::add ? to_float(old) : 0.0f; };
    if (g.wide) {
      float& at = static_cast<float*>(g.data)[i];
      at = g.mode == gradient_mode::store ? summed : summed + onto(at);
    } else {
      type& at = static_cast<type*>(g.data)[i];
      at = g.mode == gradient_mode::store ? stored : from_float<type>(added + onto(at));
    }
  }
  static void put_sum(const gradient& g, float sum) {
    const type stored = from_float<type>(sum);
    put(g, 0, stored, to_float(stored), sum);
  }

 public:
  static void run(const gradient* given, const void* const* in, const void* delta, size_t n) {
    if (n <= 1) {
      static constexpr ptrdiff_t still[7] = {};
      return singles(given, in, delta, n, still);
    }
    std::array<gradient, inputs> g;                     // a copy that no store can change
    std::copy_n(given, inputs, g.begin());
    typename first_input::type still_a[8];
    type still_b[8], no_delta[8];
    const operand<first_input> a(in[0], g[0].single, still_a);
    const operand<raw<E>> b(in[1], g[1].single, still_b), d(delta, false, no_delta);
    const size_t width = n <= 4 ? 2 : n <= 8 ? 4 : n <= 16 ? 8 : 16, block = std::min<size_t>(width, 8);
    const auto at = [&](size_t i) { return places<E>{a.load(i, block), b.load(i, block), d.load(i, block)}; };

    // The last `width` elements are read before anything is written. The loop goes in steps of `width` and stops
    // before the end: `repeated` of them it handles too, and these count as +0 the second time.
    const size_t last = n - width, steps_end = width * std::max<size_t>(1, (n - 1) / width);
    const ptrdiff_t repeated = static_cast<ptrdiff_t>(steps_end - last);
    const places<E> tail[2] = {at(last), width == 16 ? at(last + 8) : places<E>{}};
    const lanes fresh[2] = {lanes_from(repeated), lanes_from(repeated - 8)};

    lanes sums[gradients][2] = {};
    each_gradient([&](auto j) {
      if (g[j].data && g[j].single)
        for (size_t half = 0; half < width / block; ++half) sums[j][half] = summand(term<j>(tail[half])) & fresh[half];
    });
    // Most runs are plain: nothing is widened. Where all gradients are simply stored, no question is left in the loop.
    bool is_plain = block == 8, only_stores = width == 16;
    each_gradient([&](auto j) {
      const bool widens = g[j].wide && !std::is_same_v<E, f32>;
      if (g[j].data && !g[j].single) is_plain = is_plain && !widens;
      only_stores = only_stores && g[j].data && !g[j].single && !widens && g[j].mode == gradient_mode::store;
    });
    const auto steps = [&]<size_t... half>(std::index_sequence<half...>, size_t block, auto write)
        __attribute__((always_inline)) {
      // Copies stay in registers, since no function has their address.
      lanes own[gradients][2];
      each_gradient([&](auto j) { ((own[j][half] = sums[j][half]), ...); });
      const auto to = g;
      const auto x = a;
      const auto y = b, delta = d;
      const auto step = [&](auto h, size_t i) __attribute__((always_inline)) {
        const places<E> v{x.load(i, block), y.load(i, block), delta.load(i, block)};
        each_gradient([&](auto j) {
          if constexpr (std::is_null_pointer_v<decltype(write)>) {
            E::store(static_cast<type*>(to[j].data) + i, term<j>(v));
          } else if (to[j].data) {
            const auto t = term<j>(v);
            if (to[j].single) own[j][h] = own[j][h] + summand(t);
            else write(to[j], i, t);
          }
        });
      };
      for (size_t i = 0; i < steps_end; i += sizeof...(half) * block)
        (step(std::integral_constant<size_t, half>{}, i + half * block), ...);
      each_gradient([&](auto j) { ((sums[j][half] = own[j][half]), ...); });
    };
    const auto all_steps = [&](auto write) {
      if (width == 16) steps(std::make_index_sequence<2>{}, 8, write);
      else steps(std::make_index_sequence<1>{}, block, write);
    };
    if (only_stores)
      steps(std::make_index_sequence<2>{}, 8, nullptr);
    else if (is_plain)
      all_steps([](const gradient& to, size_t i, auto t) __attribute__((always_inline)) {
        type* const element = static_cast<type*>(to.data) + i;
        if (to.mode == gradient_mode::store) E::store(element, t);
        else E::store(element, rounded(t) + (to.mode == gradient_mode::add ? E::load(element) : lanes(0.0f)));
      });
    else
      all_steps([&](const gradient& to, size_t i, auto t) {
        if (to.mode == gradient_mode::store) store_at(to, i, block, t);
        else add_at(to, i, block, t, to.mode, lanes_from(0));
      });
    each_gradient([&](auto j) {
      if (!g[j].data) return;
      if (g[j].single) return put_sum(g[j], folded(sums[j], width));
      for (size_t half = 0; half < width / block; ++half) {
        const size_t i = last + 8 * half;
        const auto t = term<j>(tail[half]);
        if (g[j].mode == gradient_mode::store) store_at(g[j], i, block, t);
        else add_at(g[j], i, block, t, gradient_mode::add, fresh[half]);
      }
    });
  }

  static void singles(const gradient* g, const void* const* in, const void* delta, size_t n, const ptrdiff_t* stride) {
    const auto gather = [&]<class P>(std::type_identity<P>, const void* data, ptrdiff_t i, ptrdiff_t count,
                                     ptrdiff_t step) {
      partial<typename P::type> block{};
      for (ptrdiff_t k = 0; data && k < count; ++k)
        block.raw[k] = static_cast<const typename P::type*>(data)[(i + k) * step];
      return P::load(block.raw);
    };
    const std::type_identity<raw<E>> element{};
    for (ptrdiff_t i = 0, count; i < static_cast<ptrdiff_t>(n); i += count) {
      count = std::min<ptrdiff_t>(8, static_cast<ptrdiff_t>(n) - i);
      const places<E> v = {gather(std::type_identity<first_input>{}, in[0], i, count, stride[inputs]),
                           gather(element, in[1], i, count, stride[inputs + 1]),
                           gather(element, delta, i, count, stride[2 * inputs]), true};
      partial<type> stored[gradients];
      float added[gradients][8], summed[gradients][8];
      each_gradient([&](auto j) {
        if (!g[j].data) return;
        const auto t = term<j>(v);
        E::store(stored[j].raw, t);
        rounded(t).store(added[j]);
        summand(t).store(summed[j]);
      });
      for (ptrdiff_t k = 0; k < count; ++k)
        each_gradient([&](auto j) {
          if (g[j].data) put(g[j], (i + k) * stride[j], stored[j].raw[k], added[j][k], summed[j][k]);
        });
    }
  }
};

}  // namespace velt::VELT_ISA
