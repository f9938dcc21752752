#include "kernels/normalization/kernel_tables.h"
#include "kernels/normalization/operands.h"
#include "kernels/simd/math.h"

#include <limits>

namespace velt::VELT_ISA {
namespace {

// --- Statistics -----------------------------------------------------------------------------------------

// Adds term(x[c], c) to sums[c] for each column c, row by row. Loads and stores each sum only once for eight rows, or
// for more rows if there are few columns.
template <class E, class Term>
void accumulate_columns(float* sums, const void* data, size_t columns, size_t rows, ptrdiff_t stride, Term term) {
  const typename E::type* x = as_elements<E>(data);
  const size_t max_rows = std::max<size_t>(8, 512 / columns);
  for (size_t count; rows != 0; rows -= count, x += static_cast<ptrdiff_t>(count) * stride) {
    count = std::min(max_rows, rows);
    for (size_t c = 0; c < columns; c += 8) {
      const bool is_full = columns - c >= 8;
      const typename E::type* block = x + c;
      lanes total = lanes::load(sums + c);
      for (size_t k = 0; k < count; ++k, block += stride)
        total = total + term(is_full ? E::load(block) : E::load(partial_block(block, columns - c).raw), c);
      total.store(sums + c);
    }
  }
}

template <class E>
void sum_columns(float* sums, const void* x, size_t columns, size_t rows, ptrdiff_t stride, const float* means) {
  if (!means) return accumulate_columns<E>(sums, x, columns, rows, stride, [](lanes v, size_t) { return v; });
  accumulate_columns<E>(sums, x, columns, rows, stride, [=](lanes v, size_t c) {
    const lanes distance = v - lanes::load(means + c);
    return distance * distance;
  });
}

// --- Results --------------------------------------------------------------------------------------------

// Returns the value of an operand that is broadcast during a run. Returns `default_value` if the operand is missing.
template <class E> float load_broadcast_operand(const normalization_operand& operand, size_t run, float default_value) {
  if (!operand.data) return default_value;
  const typename E::type value = as_elements<E>(operand.data)[static_cast<ptrdiff_t>(run) * operand.run_stride];
#ifdef __F16C__
  if constexpr (std::is_same_v<E, f16>) return _cvtsh_ss(value.bits);
#endif
  return to_float(value);
}
template <class E> normalization_operand operand_of_run(const normalization_operand& operand, size_t run) {
  if (!operand.data) return {};
  return {as_elements<E>(operand.data) + static_cast<ptrdiff_t>(run) * operand.run_stride, operand.is_broadcast};
}

template <class V> V normalize(V x, V mean, V inverse) { return (x - mean) * inverse; }

// Operands that have a single value for the whole run.
struct broadcast_operands { float mean, inverse, gamma, beta; };
template <class E, bool stores_x_hat, class Finish, class Addend>
[[gnu::always_inline]] inline void normalize_run(typename E::type* out, typename E::type* x_hat, contiguous<E> x,
                                                 size_t n, broadcast_operands operands, Finish finish, Addend addend) {
  const auto compute_x_hat = [=]<class V>(V x) { return normalize(x, V(operands.mean), V(operands.inverse)); };
  const auto compute_result = [=]<class V>(V x, V addend) {
    return finish(compute_x_hat(x), V(operands.gamma), V(operands.beta), addend);
  };
  if (n < 16) {
    if (stores_x_hat) transform_blocks<E>(x_hat, n, compute_x_hat, x);
    return transform_blocks<E>(out, n, compute_result, x, addend);
  }
  const auto store = [=](size_t i, twice<lanes> block, twice<lanes> addend) {
    if (stores_x_hat) store_blocks<E>(x_hat + i, compute_x_hat(block));
    store_blocks<E>(out + i, compute_result(block, addend));
  };
  // The last block overlaps the previous one. It is loaded before the loop, because results may overwrite x.
  const auto last = load_blocks<twice<lanes>>(x, n - 16), last_addend = load_blocks<twice<lanes>>(addend, n - 16);
  for (size_t i = 0; n - i > 16; i += 16)
    store(i, load_blocks<twice<lanes>>(x, i), load_blocks<twice<lanes>>(addend, i));
  store(n - 16, last, last_addend);
}

// `runs` is passed by value, since stores could alias the arguments otherwise.
template <class E, class Statistic, bool rounds_twice, class Bound>
void normalize_runs(const normalize_runs_args runs, size_t n, Bound bound) {
  const auto finish = [=]<class V>(V x_hat, V gamma, V beta, V addend) {
    const V value = scale_and_shift<E>(x_hat, gamma, beta);
    return bound((rounds_twice ? rounded<E>(value) : value) + addend);
  };
  const bool are_broadcast =
      runs.mean.is_broadcast && runs.inverse.is_broadcast && runs.gamma.is_broadcast && runs.beta.is_broadcast;
  contiguous<E> x{as_elements<E>(runs.x)};
  auto *out = static_cast<typename E::type*>(runs.out), *x_hat = static_cast<typename E::type*>(runs.x_hat);
  for (size_t run = 0; run < runs.run_count;
       ++run, out += runs.out_stride, x.data += runs.x_stride, x_hat += runs.x_hat_stride) {
    // The default of beta and the addend is -0, because adding -0 changes no value.
    if (are_broadcast) {
      const broadcast_operands operands{
          load_broadcast_operand<Statistic>(runs.mean, run, 0), load_broadcast_operand<Statistic>(runs.inverse, run, 1),
          load_broadcast_operand<E>(runs.gamma, run, 1), load_broadcast_operand<E>(runs.beta, run, -0.0f)};
      const auto store = [&](auto addend) {
        if (x_hat) normalize_run<E, true>(out, x_hat, x, n, operands, finish, addend);
        else normalize_run<E, false>(out, x_hat, x, n, operands, finish, addend);
      };
      if (runs.addend.is_broadcast) store(broadcast_value{load_broadcast_operand<E>(runs.addend, run, -0.0f)});
      else store(contiguous<E>{as_elements<E>(operand_of_run<E>(runs.addend, run).data)});
      continue;
    }
    const operand<Statistic> mean(operand_of_run<Statistic>(runs.mean, run), 0.0f),
        inverse(operand_of_run<Statistic>(runs.inverse, run), 1.0f);
    const operand<E> gamma(operand_of_run<E>(runs.gamma, run), 1.0f), beta(operand_of_run<E>(runs.beta, run), -0.0f),
        addend(operand_of_run<E>(runs.addend, run), -0.0f);
    const auto compute_x_hat = []<class V>(V x, V mean, V inverse) { return normalize(x, mean, inverse); };
    const auto compute_result = [=]<class V>(V x, V mean, V inverse, V gamma, V beta, V addend) {
      return finish(normalize(x, mean, inverse), gamma, beta, addend);
    };
    if (x_hat) transform_two_blocks<E>(x_hat, n, compute_x_hat, x, mean, inverse);
    transform_two_blocks<E>(out, n, compute_result, x, mean, inverse, gamma, beta, addend);
  }
}
template <class E, class Statistic, bool rounds_twice = false>
void normalize_clamped_runs(const normalize_runs_args& runs, size_t n) {
  with_clamp(runs.upper_bound, [&](auto bound) { normalize_runs<E, Statistic, rounds_twice>(runs, n, bound); });
}

// --- Sums of squares ------------------------------------------------------------------------------------

template <class E, class V> V round_bf16(V x) {
  if constexpr (std::is_same_v<E, b16>) return rounded<E>(x);
  else return x;
}

void compute_row_factors(float* squares, size_t n, const row_factor_settings& factor) {
  transform_two_blocks<f32>(
      squares, n,
      [&]<class V>(V sum) {
        if (factor.rounds_each_step)
          return V(1.0f) / sqrt((sum * V(factor.inverse_count) + V(factor.epsilon)) + V(factor.root_epsilon));
        const V root = V(1.0f) / sqrt(sum);
        return select(root <= V(0.0f), V(std::numeric_limits<float>::quiet_NaN()), root) * V(factor.numerator);
      },
      contiguous<f32>{squares});
}

template <class E> void scale_rows(const scale_rows_args& rows) {
  const auto round = [](float x) { return std::is_same_v<E, b16> ? to_float(to_bf16(x)) : x; };
  const auto finish = [factor_first = rows.factor_first]<class V>(V x, V factor, V scale) {
    return factor_first ? round_bf16<E>(x * factor) * scale : round_bf16<E>(x * scale) * factor;
  };
  const float single_scale = rows.scale.is_broadcast ? load_broadcast_operand<E>(rows.scale, 0, 1) : 1;
  const bool merges_scale = rows.scale.is_broadcast && !rows.factor_first;
  const auto store = [&](auto scale) {
    const auto* x = as_elements<E>(rows.x);
    auto* out = static_cast<typename E::type*>(rows.out);
    for (size_t k = 0; k < rows.rows; ++k, x += rows.x_stride, out += rows.out_stride) {
      const float factor = merges_scale ? round(round(rows.factors[k]) * single_scale) : round(rows.factors[k]);
      transform_two_blocks<E>(
          out, rows.n, [=]<class V>(V x, V scale) { return finish(x, V(factor), scale); }, contiguous<E>{x}, scale);
    }
  };
  if constexpr (std::is_same_v<E, f32>)
    if (rows.n <= max_short_row_length && rows.x_stride == static_cast<ptrdiff_t>(rows.n) &&
        rows.out_stride == rows.x_stride) {
      float scale[8];
      operand<E>(rows.scale, 1.0f).load(0, rows.n).store(scale);
      if (merges_scale) std::fill_n(scale, 8, 1.0f);
      return with_static_length(rows.n, [&](auto n) {
        for_each_sixteen_rows<n>(as_elements<E>(rows.x), rows.rows, [&](size_t first, auto& x, size_t count) {
          const sixteen_rows factors =
              sixteen_rows::load(rows.factors + first) * sixteen_rows(merges_scale ? single_scale : 1.0f);
          for (size_t k = 0; k < n; ++k) x[k] = finish(x[k], factors, sixteen_rows(scale[k]));
          store_rows(static_cast<float*>(rows.out) + first * n, x, count);
        });
      });
    }
  if (rows.scale.is_broadcast) store(broadcast_value{merges_scale ? 1 : single_scale});
  else store(contiguous<E>{as_elements<E>(rows.scale.data)});
}

template <class E>
void apply_local_response(void* out, const void* x, const float* sums, size_t n, float alpha, float inverse_size,
                          float k, float beta) {
  const auto apply = [&](auto power) {
    const auto finish = [=](lanes v, lanes sum) {
      return v * E::round(power((sum * lanes(alpha)) * lanes(inverse_size) + lanes(k)));
    };
    transform_blocks<E>(static_cast<typename E::type*>(out), n, finish, contiguous<E>{as_elements<E>(x)},
                        contiguous<f32>{sums});
  };
  const auto inverse_root = [](lanes base) { return lanes(1.0f) / sqrt(base); };
  if (beta == 0.75f) apply([=](lanes base) { return inverse_root(base) * sqrt(inverse_root(base)); });
  else if (beta == 0.5f) apply(inverse_root);
  else if (beta == 0.25f) apply([=](lanes base) { return sqrt(inverse_root(base)); });
  else apply([=](lanes base) { return pow<fp32_pow_polynomials>(base, lanes(-beta)); });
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
  return {add_remaining_elements(sums, i, n, scaled, deltas, scale),
          add_remaining_elements(products, i, n, product, deltas, normal, scale)};
}

void accumulate_gradients(float* g_sums, float* gx_sums, const float* g, const float* x, size_t n) {
  transform_blocks<f32>(g_sums, n, [](lanes sum, lanes a) { return sum + a; }, contiguous<f32>{g_sums},
                        contiguous<f32>{g});
  transform_blocks<f32>(gx_sums, n, [](lanes sum, lanes a, lanes b) { return sum + a * b; }, contiguous<f32>{gx_sums},
                        contiguous<f32>{g}, contiguous<f32>{x});
}

void compute_input_delta(const input_delta_args& run, float members, size_t n) {
  const lanes count(members);
  const auto finish = [=](lanes g, lanes x, lanes gamma, lanes g_sum, lanes gx_sum, lanes factor, lanes addend) {
    return ((g * (gamma * count) - g_sum) - x * gx_sum) * factor + addend;
  };
  transform_blocks<f32>(run.out, n, finish, contiguous<f32>{run.g}, contiguous<f32>{run.x},
                        operand<f32>(run.gamma, 1.0f), operand<f32>(run.g_sum, 0.0f), operand<f32>(run.gx_sum, 0.0f),
                        operand<f32>(run.factor, 1.0f), operand<f32>(run.addend, -0.0f));
}

template <class E> constexpr element_kernels make_kernels(void (*normalize_rows)(const normalize_rows_args&)) {
  return {sum_rows<E>, sum_columns<E>, scale_rows<E>, normalize_rows, apply_local_response<E>};
}

}  // namespace

constinit const normalization_kernels normalizations = {
    make_kernels<f32>(normalize_rows<f32>),
    make_kernels<f16>(normalize_rows<f16>),
    make_kernels<b16>(nullptr),
    normalize_clamped_runs<f32, f32>,
    normalize_clamped_runs<f16, f32>,
    normalize_clamped_runs<f16, f32, true>,
    normalize_clamped_runs<f16, f16>,
    compute_row_factors,
    {sum_gradients, accumulate_gradients, compute_input_delta}};

}  // namespace velt::VELT_ISA
