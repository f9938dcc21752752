#include "kernels/normalization/kernel_tables.h"
#include "kernels/normalization/operands.h"
#include "kernels/simd/math.h"

#include <utility>

namespace velt::VELT_ISA {
namespace {

// --- Statistics -----------------------------------------------------------------------------------------

// sums[c] += term(x[c], c) for `count` lines in order.
template <class E, class Term>
[[gnu::always_inline]] inline void add_some_lines(float* sums, const typename E::type* x, size_t columns, size_t count,
                                                  ptrdiff_t stride, Term term) {
  for (size_t c = 0; c < columns; c += 8) {
    const typename E::type* block = x + c;
    lanes total = lanes::load(sums + c);
    if (columns - c >= 8)
      for (size_t k = 0; k < count; ++k, block += stride) total = total + term(E::load(block), c);
    else
      for (size_t k = 0; k < count; ++k, block += stride)
        total = total + term(E::load(partial(block, columns - c).raw), c);
    total.store(sums + c);
  }
}

// Eight lines together: a sum is loaded and stored once for them.
template <class E, class Term>
void add_all_lines(float* sums, const void* data, size_t columns, size_t lines, ptrdiff_t stride, Term term) {
  const typename E::type* x = elements<E>(data);
  for (; lines >= 8; lines -= 8, x += 8 * stride) add_some_lines<E>(sums, x, columns, 8, stride, term);
  if (lines) add_some_lines<E>(sums, x, columns, lines, stride, term);
}

template <class E> void add_lines(float* sums, const void* x, size_t columns, size_t lines, ptrdiff_t stride) {
  add_all_lines<E>(sums, x, columns, lines, stride, [](lanes v, size_t) { return v; });
}

template <class E>
void add_squares(float* sums, const void* x, size_t columns, size_t lines, ptrdiff_t stride, const float* mean) {
  add_all_lines<E>(sums, x, columns, lines, stride, [=](lanes v, size_t c) {
    const lanes distance = v - lanes::load(mean + c);
    return distance * distance;
  });
}

// --- Results --------------------------------------------------------------------------------------------

// What a run takes from an operand that has a value for each, or none.
template <class E> class value_of_runs {
 public:
  value_of_runs(const normalization_operand& from, ptrdiff_t step, float absent)
      : next_(elements<E>(from.data)), step_(step), absent_(absent) {}
  float next() {
    if (!next_) return absent_;
    const typename E::type value = *std::exchange(next_, next_ + step_);
#ifdef __F16C__
    if constexpr (std::is_same_v<E, f16>) return _cvtsh_ss(value.bits);
#endif
    return to_float(value);
  }

 private:
  const typename E::type* next_;
  const ptrdiff_t step_;
  const float absent_;
};

template <class E, class Bound> void store_all_channels(const normalized_channels& c, size_t n, Bound bound) {
  const normalized_run& r = c.first;
  value_of_runs<E> means(r.mean, c.mean, 0), inverses(r.inverse, c.inverse, 1), gammas(r.gamma, c.gamma, 1),
      betas(r.beta, c.beta, -0.0f), addends(r.addend, c.addend, -0.0f);
  auto* out = static_cast<typename E::type*>(r.out);
  run<E> x{elements<E>(r.x)}, own{elements<E>(r.addend.data)};
  auto* normal = static_cast<typename E::type*>(c.normal);
  for (size_t k = 0; k < c.runs; ++k, out += c.out, x.data += c.x, normal += c.normal_step) {
    const auto normalize = [mean = means.next(), inverse = inverses.next()]<class V>(V x) {
      return (x - V(mean)) * V(inverse);
    };
    const auto finish = [=, gamma = gammas.next(), beta = betas.next()]<class V>(V x, V addend) {
      constexpr auto rounding = normalization_rounding::normalized;
      return bound(scaled<E, rounding>(normalize(x), V(gamma), V(beta)) + addend);
    };
    const auto store_run = [&](const auto& addend) {
      using sixteen = twice<lanes>;
      size_t i = 0;
      for (; n - i >= 16; i += 16) {
        const auto block = load_blocks<sixteen>(x, i);
        if (c.normal) store_blocks<E>(normal + i, normalize(block));
        store_blocks<E>(out + i, finish(block, load_blocks<sixteen>(addend, i)));
      }
      if (c.normal) each_block<E>(normal + i, n - i, normalize, from_element<run<E>>{x, i});
      each_block<E>(out + i, n - i, finish, from_element<run<E>>{x, i}, from_element{addend, i});
    };
    if (r.addend.is_fixed) {
      store_run(one_value{addends.next()});
    } else {
      store_run(own);
      own.data += c.addend;
    }
  }
}

// f(bound) with what keeps results within their limits, if they have some.
template <class F> void with_bound(const normalized_run& r, F f) {
  if (r.most == 0) return f([](auto x) { return x; });
  f([least = r.least, most = r.most]<class V>(V x) { return min(max(x, V(least)), V(most)); });
}

template <class E> void store_channels(const normalized_channels& c, size_t n) {
  with_bound(c.first, [&](auto bound) { store_all_channels<E>(c, n, bound); });
}

template <class E, class Statistic, normalization_rounding rounding> void store(const normalized_run& r, size_t n) {
  if constexpr (std::is_same_v<E, Statistic>)
    if (r.mean.is_fixed && r.inverse.is_fixed && r.gamma.is_fixed && r.beta.is_fixed)
      // Not by `store_channels`, which reads a copy from memory: small planes would wait for that.
      return with_bound(r, [&](auto bound) { store_all_channels<E>({r}, n, bound); });
  with_bound(r, [&](auto bound) {
    const auto finish = [=]<class V>(V x, V mean, V inverse, V gamma, V beta, V addend) {
      const V value = scaled<E, rounding>((x - mean) * inverse, gamma, beta);
      return bound((rounding == normalization_rounding::each_step ? rounded<E>(value) : value) + addend);
    };
    // -0 is what changes no sum.
    each_two_blocks<E>(static_cast<typename E::type*>(r.out), n, finish, run<E>{elements<E>(r.x)},
                       operand<Statistic>(r.mean, 0.0f), operand<Statistic>(r.inverse, 1.0f),
                       operand<E>(r.gamma, 1.0f), operand<E>(r.beta, -0.0f), operand<E>(r.addend, -0.0f));
  });
}

// --- By sums of squares ---------------------------------------------------------------------------------

template <class E> lanes round_bf16(lanes x) {
  if constexpr (std::is_same_v<E, b16>) return E::round(x);
  else return x;
}

template <class E>
void scale_packed(void* out, const void* x, const normalization_operand& scale, float factor, size_t n) {
  const lanes f = round_bf16<E>(factor);
  const auto finish = [=](lanes v, lanes s) { return round_bf16<E>(v * f) * s; };
  each_block<E>(static_cast<typename E::type*>(out), n, finish, run<E>{elements<E>(x)}, operand<E>(scale, 1.0f));
}

template <class E>
void scale_strided(void* out, const void* x, const normalization_operand& scale, float factor, size_t n) {
  const lanes f = round_bf16<E>(factor);
  const run<E> in{elements<E>(x)};
  const operand<E> s(scale, 1.0f);
  auto* const to = static_cast<typename E::type*>(out);
  if (scale.is_fixed) {
    const lanes both = round_bf16<E>(f * s.load(0));
    each_block<E>(to, n, [=](lanes v) { return v * both; }, in);
  } else {
    each_block<E>(to, n, [=](lanes v, lanes by) { return round_bf16<E>(v * by) * f; }, in, s);
  }
}

template <class E>
void respond(void* out, const void* x, const float* sums, size_t n, float alpha, float share, float k, float beta) {
  const auto apply = [&](auto power) {
    const auto finish = [=](lanes v, lanes sum) {
      return v * E::round(power((sum * lanes(alpha)) * lanes(share) + lanes(k)));
    };
    each_block<E>(static_cast<typename E::type*>(out), n, finish, run<E>{elements<E>(x)}, run<f32>{sums});
  };
  const auto root = [](lanes base) { return lanes(1.0f) / sqrt(base); };
  if (beta == 0.75f) apply([=](lanes base) { return root(base) * sqrt(root(base)); });
  else if (beta == 0.5f) apply(root);
  else if (beta == 0.25f) apply([=](lanes base) { return sqrt(root(base)); });
  else apply([=](lanes base) { return pow<fp32_power>(base, lanes(-beta)); });
}

template <class E> constexpr squares_kernels by_squares{scale_packed<E>, scale_strided<E>, respond<E>};

// --- Gradients ------------------------------------------------------------------------------------------

gradient_sums sum_gradients(const float* g, const float* x, const normalization_operand& gamma, size_t n) {
  const operand<f32> scale(gamma, 1.0f);
  const auto scaled = [](lanes a, lanes s) { return a * s; };
  const auto product = [](lanes a, lanes b, lanes s) { return (b * a) * s; };
  lanes sums[2] = {0.0f, 0.0f}, products[2] = {0.0f, 0.0f};
  size_t i = 0;
  for (; n - i >= 16; i += 16)
    for (size_t k = 0; k < 2; ++k) {
      const lanes a = lanes::load(g + i + 8 * k), b = lanes::load(x + i + 8 * k), s = scale.load(i + 8 * k);
      sums[k] = sums[k] + scaled(a, s);
      products[k] = products[k] + product(a, b, s);
    }
  return {finish_row_sum(sums[0], sums[1], i, n, scaled, run<f32>{g}, scale),
          finish_row_sum(products[0], products[1], i, n, product, run<f32>{g}, run<f32>{x}, scale)};
}

void add_gradients(float* g_sums, float* gx_sums, const float* g, const float* x, size_t n) {
  each_block<f32>(g_sums, n, [](lanes sum, lanes a) { return sum + a; }, run<f32>{g_sums}, run<f32>{g});
  each_block<f32>(gx_sums, n, [](lanes sum, lanes a, lanes b) { return sum + a * b; }, run<f32>{gx_sums}, run<f32>{g},
                  run<f32>{x});
}

void input_delta(const input_delta_run& r, float members, size_t n) {
  const lanes count(members);
  const auto finish = [=](lanes g, lanes x, lanes gamma, lanes g_sum, lanes gx_sum, lanes factor, lanes addend) {
    return ((g * (gamma * count) - g_sum) - x * gx_sum) * factor + addend;
  };
  each_block<f32>(r.out, n, finish, run<f32>{r.g}, run<f32>{r.x}, operand<f32>(r.gamma, 1.0f),
                  operand<f32>(r.g_sum, 0.0f), operand<f32>(r.gx_sum, 0.0f), operand<f32>(r.factor, 1.0f),
                  operand<f32>(r.addend, -0.0f));
}

template <class E> constexpr statistics_kernels statistics{sum<E>, squares<E>, add_lines<E>, add_squares<E>};

}  // namespace

constinit const normalization_kernels normalizations = {
    statistics<f32>,
    statistics<f16>,
    statistics<b16>,
    by_squares<f32>,
    by_squares<f16>,
    by_squares<b16>,
    store<f32, f32, normalization_rounding::once>,
    {store<f16, f32, normalization_rounding::once>, store<f16, f32, normalization_rounding::normalized>,
     store<f16, f32, normalization_rounding::each_step>},
    store<f16, f16, normalization_rounding::normalized>,
    store_channels<f32>,
    store_channels<f16>,
    {sum_gradients, add_gradients, input_delta}};

}  // namespace velt::VELT_ISA
