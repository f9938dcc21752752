#include "kernels/normalization/kernel_tables.h"
#include "kernels/normalization/operands.h"
#include "kernels/simd/math.h"

#include <limits>

namespace velt::VELT_ISA {
namespace {

// --- Statistics -----------------------------------------------------------------------------------------

// sums[c] += term(x[c], c) for all lines in order. A sum is loaded and stored once for eight of them, or for as many as
// stay in the cache.
template <class E, class Term>
void add_all_lines(float* sums, const void* data, size_t columns, size_t lines, ptrdiff_t stride, Term term) {
  const typename E::type* x = elements<E>(data);
  const size_t most = std::max<size_t>(8, 512 / columns);
  for (size_t count; lines != 0; lines -= count, x += static_cast<ptrdiff_t>(count) * stride) {
    count = std::min(most, lines);
    for (size_t c = 0; c < columns; c += 8) {
      const bool is_whole = columns - c >= 8;
      const typename E::type* block = x + c;
      lanes total = lanes::load(sums + c);
      for (size_t k = 0; k < count; ++k, block += stride)
        total = total + term(is_whole ? E::load(block) : E::load(partial(block, columns - c).raw), c);
      total.store(sums + c);
    }
  }
}

template <class E>
void add_lines(float* sums, const void* x, size_t columns, size_t lines, ptrdiff_t stride, const float* means) {
  if (!means) return add_all_lines<E>(sums, x, columns, lines, stride, [](lanes v, size_t) { return v; });
  add_all_lines<E>(sums, x, columns, lines, stride, [=](lanes v, size_t c) {
    const lanes distance = v - lanes::load(means + c);
    return distance * distance;
  });
}

// --- Results --------------------------------------------------------------------------------------------

// What an operand has for run k, or the value that changes nothing.
template <class E> float value_for(const normalization_operand& from, size_t k, float absent) {
  if (!from.data) return absent;
  const typename E::type value = elements<E>(from.data)[static_cast<ptrdiff_t>(k) * from.step];
#ifdef __F16C__
  if constexpr (std::is_same_v<E, f16>) return _cvtsh_ss(value.bits);
#endif
  return to_float(value);
}
template <class E> normalization_operand operand_for(const normalization_operand& from, size_t k) {
  if (!from.data) return {};
  return {elements<E>(from.data) + static_cast<ptrdiff_t>(k) * from.step, from.is_fixed};
}

template <class V> V normalize(V x, V mean, V inverse) { return (x - mean) * inverse; }

// A run whose operands stand still, but for the addend.
struct fixed_operands { float mean, inverse, gamma, beta; };
template <class E, bool keeps_normal, class Finish, class Addend>
[[gnu::always_inline]] inline void store_run(typename E::type* out, typename E::type* normal, contiguous<E> x, size_t n,
                                             fixed_operands by, Finish finish, Addend addend) {
  const auto normalize_run = [=]<class V>(V x) { return normalize(x, V(by.mean), V(by.inverse)); };
  const auto finish_run = [=]<class V>(V x, V addend) {
    return finish(normalize_run(x), V(by.gamma), V(by.beta), addend);
  };
  if (n < 16) {
    if (keeps_normal) transform_blocks<E>(normal, n, normalize_run, x);
    return transform_blocks<E>(out, n, finish_run, x, addend);
  }
  const auto store = [=](size_t i, twice<lanes> block, twice<lanes> addend) {
    if (keeps_normal) store_blocks<E>(normal + i, normalize_run(block));
    store_blocks<E>(out + i, finish_run(block, addend));
  };
  // The last block overlaps the one before, whose results may take its place: it is read first.
  const auto last = load_blocks<twice<lanes>>(x, n - 16), last_addend = load_blocks<twice<lanes>>(addend, n - 16);
  for (size_t i = 0; n - i > 16; i += 16)
    store(i, load_blocks<twice<lanes>>(x, i), load_blocks<twice<lanes>>(addend, i));
  store(n - 16, last, last_addend);
}

template <class E, class Statistic, bool in_steps, class Bound>
void store_runs(const normalized_runs r, size_t n, Bound bound) {        // a copy, which no result can change
  const auto finish = [=]<class V>(V normal, V gamma, V beta, V addend) {
    const V value = scaled<E>(normal, gamma, beta);
    return bound((in_steps ? rounded<E>(value) : value) + addend);
  };
  const bool is_fixed = r.mean.is_fixed && r.inverse.is_fixed && r.gamma.is_fixed && r.beta.is_fixed;
  contiguous<E> x{elements<E>(r.x)};
  auto *out = static_cast<typename E::type*>(r.out), *normal = static_cast<typename E::type*>(r.normal);
  for (size_t k = 0; k < r.runs; ++k, out += r.out_step, x.data += r.x_step, normal += r.normal_step) {
    // -0 is what changes no sum.
    if (is_fixed) {
      const fixed_operands by{value_for<Statistic>(r.mean, k, 0), value_for<Statistic>(r.inverse, k, 1),
                              value_for<E>(r.gamma, k, 1), value_for<E>(r.beta, k, -0.0f)};
      const auto store = [&](auto addend) {
        if (normal) store_run<E, true>(out, normal, x, n, by, finish, addend);
        else store_run<E, false>(out, normal, x, n, by, finish, addend);
      };
      if (r.addend.is_fixed) store(one_value{value_for<E>(r.addend, k, -0.0f)});
      else store(contiguous<E>{elements<E>(operand_for<E>(r.addend, k).data)});
      continue;
    }
    const operand<Statistic> mean(operand_for<Statistic>(r.mean, k), 0.0f),
        inverse(operand_for<Statistic>(r.inverse, k), 1.0f);
    const operand<E> gamma(operand_for<E>(r.gamma, k), 1.0f), beta(operand_for<E>(r.beta, k), -0.0f),
        addend(operand_for<E>(r.addend, k), -0.0f);
    const auto normalize_run = []<class V>(V x, V mean, V inverse) { return normalize(x, mean, inverse); };
    const auto finish_run = [=]<class V>(V x, V mean, V inverse, V gamma, V beta, V addend) {
      return finish(normalize(x, mean, inverse), gamma, beta, addend);
    };
    if (normal) transform_two_blocks<E>(normal, n, normalize_run, x, mean, inverse);
    transform_two_blocks<E>(out, n, finish_run, x, mean, inverse, gamma, beta, addend);
  }
}
template <class E, class Statistic, bool in_steps = false> void store(const normalized_runs& r, size_t n) {
  with_bound(r.most, [&](auto bound) { store_runs<E, Statistic, in_steps>(r, n, bound); });
}

// --- By sums of squares ---------------------------------------------------------------------------------

template <class E, class V> V round_bf16(V x) {
  if constexpr (std::is_same_v<E, b16>) return rounded<E>(x);
  else return x;
}

void find_factors(float* squares, size_t n, const squares_factor& how) {
  transform_two_blocks<f32>(squares, n, [&]<class V>(V sum) {
    if (how.rounds_each_step) return V(1.0f) / sqrt((sum * V(how.share) + V(how.epsilon)) + V(how.root_epsilon));
    const V root = V(1.0f) / sqrt(sum);
    return select(root <= V(0.0f), V(std::numeric_limits<float>::quiet_NaN()), root) * V(how.root);
  }, contiguous<f32>{squares});
}

template <class E> void scale(const scaled_rows& r) {
  const auto round = [](float x) { return std::is_same_v<E, b16> ? to_float(to_bf16(x)) : x; };
  const auto finish = [first = r.factor_first]<class V>(V x, V factor, V by) {
    return first ? round_bf16<E>(x * factor) * by : round_bf16<E>(x * by) * factor;
  };
  const float single = r.scale.is_fixed ? value_for<E>(r.scale, 0, 1) : 1;
  const bool joins = r.scale.is_fixed && !r.factor_first;
  const auto store = [&](auto by) {
    const auto* x = elements<E>(r.x);
    auto* out = static_cast<typename E::type*>(r.out);
    for (size_t k = 0; k < r.rows; ++k, x += r.x_stride, out += r.out_stride) {
      const float factor = joins ? round(round(r.factors[k]) * single) : round(r.factors[k]);
      transform_two_blocks<E>(out, r.n, [=]<class V>(V x, V by) { return finish(x, V(factor), by); }, contiguous<E>{x},
                              by);
    }
  };
  if constexpr (std::is_same_v<E, f32>)
    if (r.n <= longest_short_row && r.x_stride == static_cast<ptrdiff_t>(r.n) && r.out_stride == r.x_stride) {
      float by[8];
      operand<E>(r.scale, 1.0f).load(0, r.n).store(by);
      if (joins) std::fill_n(by, 8, 1.0f);
      return with_static_length(r.n, [&](auto n) {
        for_each_sixteen_rows<n>(elements<E>(r.x), r.rows, [&](size_t first, auto& x, size_t count) {
          const sixteen_rows factors = sixteen_rows::load(r.factors + first) * sixteen_rows(joins ? single : 1.0f);
          for (size_t k = 0; k < n; ++k) x[k] = finish(x[k], factors, sixteen_rows(by[k]));
          store_rows(static_cast<float*>(r.out) + first * n, x, count);
        });
      });
    }
  if (r.scale.is_fixed) store(one_value{joins ? 1 : single});
  else store(contiguous<E>{elements<E>(r.scale.data)});
}

template <class E>
void respond(void* out, const void* x, const float* sums, size_t n, float alpha, float share, float k, float beta) {
  const auto apply = [&](auto power) {
    const auto finish = [=](lanes v, lanes sum) {
      return v * E::round(power((sum * lanes(alpha)) * lanes(share) + lanes(k)));
    };
    transform_blocks<E>(static_cast<typename E::type*>(out), n, finish, contiguous<E>{elements<E>(x)},
                        contiguous<f32>{sums});
  };
  const auto root = [](lanes base) { return lanes(1.0f) / sqrt(base); };
  if (beta == 0.75f) apply([=](lanes base) { return root(base) * sqrt(root(base)); });
  else if (beta == 0.5f) apply(root);
  else if (beta == 0.25f) apply([=](lanes base) { return sqrt(root(base)); });
  else apply([=](lanes base) { return pow<fp32_power>(base, lanes(-beta)); });
}

// --- Gradients ------------------------------------------------------------------------------------------

gradient_sums sum_gradients(const float* g, const float* x, const normalization_operand& gamma, size_t n) {
  const contiguous<f32> deltas{g}, normal{x};
  const operand<f32> scale(gamma, 1.0f);
  const auto scaled = [](auto a, auto s) { return a * s; };
  const auto product = [](auto a, auto b, auto s) { return (b * a) * s; };
  twice<lanes> sums(0.0f), products(0.0f);
  size_t i = 0;
  for (; n - i >= 16; i += 16) {
    const auto a = load_blocks<twice<lanes>>(deltas, i), b = load_blocks<twice<lanes>>(normal, i),
               s = scale.load_pair(i);
    sums = sums + scaled(a, s);
    products = products + product(a, b, s);
  }
  return {finish_row_sum(sums, i, n, scaled, deltas, scale),
          finish_row_sum(products, i, n, product, deltas, normal, scale)};
}

void add_gradients(float* g_sums, float* gx_sums, const float* g, const float* x, size_t n) {
  transform_blocks<f32>(g_sums, n, [](lanes sum, lanes a) { return sum + a; }, contiguous<f32>{g_sums},
                        contiguous<f32>{g});
  transform_blocks<f32>(gx_sums, n, [](lanes sum, lanes a, lanes b) { return sum + a * b; }, contiguous<f32>{gx_sums},
                        contiguous<f32>{g}, contiguous<f32>{x});
}

void input_delta(const input_delta_run& r, float members, size_t n) {
  const lanes count(members);
  const auto finish = [=](lanes g, lanes x, lanes gamma, lanes g_sum, lanes gx_sum, lanes factor, lanes addend) {
    return ((g * (gamma * count) - g_sum) - x * gx_sum) * factor + addend;
  };
  transform_blocks<f32>(r.out, n, finish, contiguous<f32>{r.g}, contiguous<f32>{r.x}, operand<f32>(r.gamma, 1.0f),
                  operand<f32>(r.g_sum, 0.0f), operand<f32>(r.gx_sum, 0.0f), operand<f32>(r.factor, 1.0f),
                  operand<f32>(r.addend, -0.0f));
}

template <class E> constexpr element_kernels make_kernels(void (*normalize_rows)(const normalized_rows&)) {
  return {add_rows<E>, add_lines<E>, scale<E>, normalize_rows, respond<E>};
}

}  // namespace

constinit const normalization_kernels normalizations = {
    make_kernels<f32>(normalize_rows<f32>),
    make_kernels<f16>(normalize_rows<f16>),
    make_kernels<b16>(nullptr),
    store<f32, f32>,
    store<f16, f32>,
    store<f16, f32, true>,
    store<f16, f16>,
    find_factors,
    {sum_gradients, add_gradients, input_delta}};

}  // namespace velt::VELT_ISA
