#include "kernels/normalization/kernel_tables.h"
#include "kernels/normalization/operands.h"
#include "kernels/simd/math.h"

#include <limits>

namespace velt::VELT_ISA {
namespace {

// --- Statistics -----------------------------------------------------------------------------------------

// Adds get_term(x[c], c) to sums[c] for each column c, row by row. Loads and stores each sum only once for eight rows,
// or for more rows if there are few columns. `sums` must have space for a multiple of eight columns.
template <class E, class Term>
void accumulate_columns(float* sums, const void* data, size_t columns, size_t rows, ptrdiff_t stride, Term get_term) {
  const typename E::type* x = as_elements<E>(data);
  const size_t max_rows_per_pass = std::max<size_t>(8, 512 / columns);
  while (rows != 0) {
    const size_t row_count = std::min(max_rows_per_pass, rows);
    for (size_t column = 0; column < columns; column += 8) {
      const size_t remaining_columns = columns - column;
      const bool is_full = remaining_columns >= 8;
      const typename E::type* block = x + column;
      lanes column_sums = lanes::load(sums + column);
      for (size_t k = 0; k < row_count; ++k) {
        const lanes elements = is_full ? E::load(block) : E::load(partial_block(block, remaining_columns).raw);
        column_sums = column_sums + get_term(elements, column);
        block += stride;
      }
      column_sums.store(sums + column);
    }
    x += static_cast<ptrdiff_t>(row_count) * stride;
    rows -= row_count;
  }
}

template <class E>
void sum_columns(float* sums, const void* x, size_t columns, size_t rows, ptrdiff_t stride, const float* means) {
  if (!means) return accumulate_columns<E>(sums, x, columns, rows, stride, [](lanes x, size_t) { return x; });
  accumulate_columns<E>(sums, x, columns, rows, stride, [=](lanes x, size_t column) {
    const lanes distance = x - lanes::load(means + column);
    return distance * distance;
  });
}

// --- Results --------------------------------------------------------------------------------------------

// Returns the value of an operand that is broadcast during a run. Returns `default_value` if the operand is missing.
template <class E> float load_broadcast_operand(const normalization_operand& operand, size_t run, float default_value) {
  if (!operand.data) return default_value;
  const typename E::type value = as_elements<E>(operand.data)[static_cast<ptrdiff_t>(run) * operand.run_stride];
  return element_to_fp32(value);
}
// Returns the part of an operand that belongs to a run.
template <class E> normalization_operand select_run(const normalization_operand& operand, size_t run) {
  if (!operand.data) return {};
  return {.data = as_elements<E>(operand.data) + static_cast<ptrdiff_t>(run) * operand.run_stride,
          .is_broadcast = operand.is_broadcast};
}

template <class V> V normalize(V x, V mean, V inv_std) { return (x - mean) * inv_std; }

// Operands that have a single value for the whole run.
struct broadcast_operands { float mean, inv_std, gamma, beta; };

// Normalizes n contiguous elements: out = scale_and_add(x_hat, gamma, beta, addend), where x_hat is
// (x - mean) * inv_std. `inv_std` is 1 / standard deviation. With `stores_x_hat`, also writes x_hat, which training
// needs. `addend` is a reader that returns a value for each element.
template <class E, bool stores_x_hat, class Finish, class Addend>
[[gnu::always_inline]] inline void normalize_run(typename E::type* out, typename E::type* x_hat, contiguous_reader<E> x,
                                                 size_t n, broadcast_operands operands, Finish scale_and_add,
                                                 Addend addend) {
  const auto compute_x_hat = [=]<class V>(V x) { return normalize(x, V(operands.mean), V(operands.inv_std)); };
  const auto compute_result = [=]<class V>(V x, V addend) {
    return scale_and_add(compute_x_hat(x), V(operands.gamma), V(operands.beta), addend);
  };
  if (n < 16) {
    if (stores_x_hat) transform_blocks<E>(x_hat, n, compute_x_hat, x);
    return transform_blocks<E>(out, n, compute_result, x, addend);
  }
  const auto store_block = [=](size_t i, twice<lanes> block, twice<lanes> addend) {
    if (stores_x_hat) store_blocks<E>(x_hat + i, compute_x_hat(block));
    store_blocks<E>(out + i, compute_result(block, addend));
  };
  // The last block overlaps the previous one. It is loaded before the loop, because results may overwrite x.
  const auto last_block = load_blocks<twice<lanes>>(x, n - 16);
  const auto last_addend = load_blocks<twice<lanes>>(addend, n - 16);
  for (size_t i = 0; n - i > 16; i += 16)
    store_block(i, load_blocks<twice<lanes>>(x, i), load_blocks<twice<lanes>>(addend, i));
  store_block(n - 16, last_block, last_addend);
}

// Normalizes the run with the index `run`: n contiguous elements for which the mean, `inv_std`, gamma and beta each
// have a single value. They are loaded only once. scale_and_add(x_hat, gamma, beta, addend) returns a result, given the
// normalized element x_hat, which is also stored unless the pointer `x_hat` is null.
//
// If an operand is missing, a value that changes nothing takes its place. For beta and the addend, this is -0, because
// adding +0 would change -0. Always inlined, because runs can be short.
template <class E, class Statistic, class Finish>
[[gnu::always_inline]] inline void normalize_run_with_single_values(typename E::type* out, typename E::type* x_hat,
                                                                    contiguous_reader<E> x, size_t n,
                                                                    const normalize_runs_args& runs, size_t run,
                                                                    Finish scale_and_add) {
  const broadcast_operands operands = {.mean = load_broadcast_operand<Statistic>(runs.mean, run, 0),
                                       .inv_std = load_broadcast_operand<Statistic>(runs.inv_std, run, 1),
                                       .gamma = load_broadcast_operand<E>(runs.gamma, run, 1),
                                       .beta = load_broadcast_operand<E>(runs.beta, run, -0.0f)};
  const auto normalize_with_addend = [&](auto addend) {
    constexpr bool stores_x_hat = true;
    if (x_hat) normalize_run<E, stores_x_hat>(out, x_hat, x, n, operands, scale_and_add, addend);
    else normalize_run<E, !stores_x_hat>(out, x_hat, x, n, operands, scale_and_add, addend);
  };
  // The addend has a single value for this run, or one for each element.
  if (runs.addend.is_broadcast)
    normalize_with_addend(single_value_reader{load_broadcast_operand<E>(runs.addend, run, -0.0f)});
  else normalize_with_addend(contiguous_reader<E>{as_elements<E>(select_run<E>(runs.addend, run).data)});
}
// Normalizes the run with the index `run`, like `normalize_run_with_single_values`, but any operand may have a value
// for each element. An `operand_reader` returns this value, or the single value for the run. Its last argument takes
// the place of a missing operand.
template <class E, class Statistic, class Finish>
[[gnu::always_inline]] inline void normalize_run_with_arrays(typename E::type* out, typename E::type* x_hat,
                                                             contiguous_reader<E> x, size_t n,
                                                             const normalize_runs_args& runs, size_t run,
                                                             Finish scale_and_add) {
  // Keep the addend first: GCC has no register left for the first pointer, and the addend is rarely an array.
  const operand_reader<E> addend(select_run<E>(runs.addend, run), -0.0f);
  const operand_reader<Statistic> mean(select_run<Statistic>(runs.mean, run), 0.0f);
  const operand_reader<Statistic> inv_std(select_run<Statistic>(runs.inv_std, run), 1.0f);
  const operand_reader<E> gamma(select_run<E>(runs.gamma, run), 1.0f);
  const operand_reader<E> beta(select_run<E>(runs.beta, run), -0.0f);
  const auto compute_x_hat = []<class V>(V x, V mean, V inv_std) { return normalize(x, mean, inv_std); };
  const auto compute_result = [=]<class V>(V x, V mean, V inv_std, V gamma, V beta, V addend) {
    return scale_and_add(normalize(x, mean, inv_std), gamma, beta, addend);
  };
  if (x_hat) transform_two_blocks<E>(x_hat, n, compute_x_hat, x, mean, inv_std);
  transform_two_blocks<E>(out, n, compute_result, x, mean, inv_std, gamma, beta, addend);
}

// Normalizes `run_count` runs of n contiguous elements: out = clamp((x - mean) * inv_std * gamma + beta + addend). Each
// operand has a value for each element or, if `is_broadcast` is set, for each run. With `rounds_twice`, also rounds the
// results to the type of E before the addend is added. Also stores (x - mean) * inv_std, unless the pointer `x_hat` is
// null. `Statistic` is the type of the mean and `inv_std`. `have_single_values` is whether these two, gamma and beta
// all have a value for each run. `runs` is passed by value, since stores could alias the arguments otherwise.
template <class E, class Statistic, bool rounds_twice, bool have_single_values, class Clamp>
void normalize_runs(const normalize_runs_args runs, size_t n, Clamp clamp) {
  const auto scale_and_add = [=]<class V>(V x_hat, V gamma, V beta, V addend) {
    const V value = scale_and_shift<E>(x_hat, gamma, beta);
    return clamp((rounds_twice ? rounded<E>(value) : value) + addend);
  };
  contiguous_reader<E> x{as_elements<E>(runs.x)};
  auto* out = static_cast<typename E::type*>(runs.out);
  auto* x_hat = static_cast<typename E::type*>(runs.x_hat);
  for (size_t run = 0; run < runs.run_count; ++run) {
    if constexpr (have_single_values)
      normalize_run_with_single_values<E, Statistic>(out, x_hat, x, n, runs, run, scale_and_add);
    else normalize_run_with_arrays<E, Statistic>(out, x_hat, x, n, runs, run, scale_and_add);
    out += runs.out_stride;
    x.data += runs.x_stride;
    x_hat += runs.x_hat_stride;
  }
}
template <class E, class Statistic, bool rounds_twice = false>
void normalize_clamped_runs(const normalize_runs_args& runs, size_t n) {
  const bool have_single_values =
      runs.mean.is_broadcast && runs.inv_std.is_broadcast && runs.gamma.is_broadcast && runs.beta.is_broadcast;
  with_clamp(runs.upper_bound, [&](auto clamp) {
    constexpr bool single_values = true;
    if (have_single_values) normalize_runs<E, Statistic, rounds_twice, single_values>(runs, n, clamp);
    else normalize_runs<E, Statistic, rounds_twice, !single_values>(runs, n, clamp);
  });
}

// --- Sums of squares ------------------------------------------------------------------------------------

template <class E, class V> V round_bf16(V x) {
  if constexpr (std::is_same_v<E, b16>) return rounded<E>(x);
  else return x;
}

// Replaces the sum of squares of each group by its inverse norm, the number that the elements are multiplied by:
// - with `rounds_each_step`: 1 / sqrt(mean + epsilon + root_epsilon). Models can contain two such constants, and each
//   is added in a step of its own.
// - otherwise: numerator / sqrt(sum), where the caller has added epsilon to the sum. If the sum is infinite, its root
//   has an inverse of 0, and the result is NaN.
void compute_inverse_norms(float* norms, size_t n, const inverse_norm_settings& settings) {
  const contiguous_reader<f32> sums_of_squares{norms};
  if (settings.rounds_each_step) {
    const auto compute_from_mean = [settings]<class V>(V sum) {
      const V mean = sum * V(settings.inverse_count);
      return V(1.0f) / sqrt((mean + V(settings.epsilon)) + V(settings.root_epsilon));
    };
    return transform_two_blocks<f32>(norms, n, compute_from_mean, sums_of_squares);
  }
  const auto compute_from_sum = [settings]<class V>(V sum) {
    const V inverse_root = V(1.0f) / sqrt(sum);
    const V nan(std::numeric_limits<float>::quiet_NaN());
    return select(inverse_root <= V(0.0f), nan, inverse_root) * V(settings.numerator);
  };
  transform_two_blocks<f32>(norms, n, compute_from_sum, sums_of_squares);
}

template <class E> float round_scalar(float x) { return std::is_same_v<E, b16> ? to_float(to_bf16(x)) : x; }

// Multiplies each row by its inverse norm and the scale. get_result(x, inverse_norm, scale) computes a result.
// `inverse_norm_factor` is multiplied by the inverse norms.
template <class E, class F, class Scale>
void scale_rows_by(const scale_rows_args& args, float inverse_norm_factor, F get_result, Scale scale) {
  const auto* x = as_elements<E>(args.x);
  auto* out = static_cast<typename E::type*>(args.out);
  for (size_t k = 0; k < args.rows; ++k) {
    const float inverse_norm = round_scalar<E>(round_scalar<E>(args.inverse_norms[k]) * inverse_norm_factor);
    transform_two_blocks<E>(
        out, args.n, [=]<class V>(V x, V scale) { return get_result(x, V(inverse_norm), scale); },
        contiguous_reader<E>{x}, scale);
    x += args.x_stride;
    out += args.out_stride;
  }
}

// Does the same for contiguous fp32 rows of up to `max_short_row_length` elements, sixteen rows at a time. `scales` has
// a value for each element of a row.
template <class F>
void scale_short_rows(const scale_rows_args& args, float inverse_norm_factor, F get_result,
                      const float (&scales)[max_short_row_length]) {
  with_static_length(args.n, [&](auto n) {
    for_each_sixteen_rows<n>(as_elements<f32>(args.x), args.rows, [&](size_t first_row, auto& x, size_t count) {
      const sixteen_lanes inverse_norms =
          sixteen_lanes::load(args.inverse_norms + first_row) * sixteen_lanes(inverse_norm_factor);
      for (size_t k = 0; k < n; ++k) x[k] = get_result(x[k], inverse_norms, sixteen_lanes(scales[k]));
      store_columns_as_rows(static_cast<float*>(args.out) + first_row * n, x, count);
    });
  });
}

// Computes one of these, where bf16 values are rounded after each product:
// - with `norm_before_scale`: (x * inverse_norm) * scale
// - with a single scale for the row: x * (inverse_norm * scale)
// - otherwise: (x * scale) * inverse_norm
template <class E> void scale_rows(const scale_rows_args& args) {
  const auto get_result = [norm_before_scale = args.norm_before_scale]<class V>(V x, V inverse_norm, V scale) {
    return norm_before_scale ? round_bf16<E>(x * inverse_norm) * scale : round_bf16<E>(x * scale) * inverse_norm;
  };
  constexpr size_t single_run = 0;
  const float single_scale = args.scale.is_broadcast ? load_broadcast_operand<E>(args.scale, single_run, 1) : 1;
  // Whether the inverse norms are multiplied by the scale. Then x is multiplied by a scale of 1.
  const bool merges_scale = args.scale.is_broadcast && !args.norm_before_scale;
  const float inverse_norm_factor = merges_scale ? single_scale : 1;
  if constexpr (std::is_same_v<E, f32>) {
    const auto n = static_cast<ptrdiff_t>(args.n);
    const bool has_short_rows = args.n <= max_short_row_length && args.x_stride == n && args.out_stride == n;
    if (has_short_rows) {
      float scales[max_short_row_length];
      operand_reader<E>(args.scale, 1.0f).load(0, args.n).store(scales);
      if (merges_scale) std::ranges::fill(scales, 1.0f);
      return scale_short_rows(args, inverse_norm_factor, get_result, scales);
    }
  }
  if (args.scale.is_broadcast)
    scale_rows_by<E>(args, inverse_norm_factor, get_result, single_value_reader{merges_scale ? 1 : single_scale});
  else
    scale_rows_by<E>(args, inverse_norm_factor, get_result, contiguous_reader<E>{as_elements<E>(args.scale.data)});
}

// Computes the local response normalization out = x * (sum * alpha * inverse_size + k) ^ -beta for n elements. `sums`
// has the sum of squares for each element, over a window of channels.
template <class E>
void apply_local_response(void* out, const void* x, const float* sums, size_t n, float alpha, float inverse_size,
                          float k, float beta) {
  // Multiplies x by compute_power(base), which is base ^ -beta.
  const auto apply_with_power = [&](auto compute_power) {
    const auto compute_result = [=](lanes x, lanes sum) {
      const lanes base = (sum * lanes(alpha)) * lanes(inverse_size) + lanes(k);
      return x * E::round(compute_power(base));
    };
    transform_blocks<E>(static_cast<typename E::type*>(out), n, compute_result, contiguous_reader<E>{as_elements<E>(x)},
                        contiguous_reader<f32>{sums});
  };
  // For the usual values of beta, roots are faster than a power.
  const auto inverse_root = [](lanes base) { return lanes(1.0f) / sqrt(base); };
  if (beta == 0.75f) apply_with_power([=](lanes base) { return inverse_root(base) * sqrt(inverse_root(base)); });
  else if (beta == 0.5f) apply_with_power(inverse_root);
  else if (beta == 0.25f) apply_with_power([=](lanes base) { return sqrt(inverse_root(base)); });
  else apply_with_power([=](lanes base) { return pow<fp32_pow_polynomials>(base, lanes(-beta)); });
}

// --- Gradients ------------------------------------------------------------------------------------------

// Returns the sums of dy * gamma and of dy * x_hat * gamma over n elements, from which the gradient of the input is
// computed. dy is the gradient of the result, and x_hat the normalized input.
gradient_sums sum_gradients(const float* dy, const float* x_hat, const normalization_operand& gamma, size_t n) {
  const contiguous_reader<f32> dy_reader{dy}, x_hat_reader{x_hat};
  const operand_reader<f32> gamma_reader(gamma, 1.0f);
  const auto get_dy_term = [](auto dy_block, auto gamma_block) { return dy_block * gamma_block; };
  const auto get_dy_x_hat_term = [](auto dy_block, auto x_hat_block, auto gamma_block) {
    return (x_hat_block * dy_block) * gamma_block;
  };
  twice<lanes> dy_sums(0.0f), dy_x_hat_sums(0.0f);
  size_t i = 0;
  for (; n - i >= 16; i += 16) {
    const auto dy_block = load_blocks<twice<lanes>>(dy_reader, i);
    const auto x_hat_block = load_blocks<twice<lanes>>(x_hat_reader, i);
    const auto gamma_block = gamma_reader.load_pair(i);
    dy_sums = dy_sums + get_dy_term(dy_block, gamma_block);
    dy_x_hat_sums = dy_x_hat_sums + get_dy_x_hat_term(dy_block, x_hat_block, gamma_block);
  }
  return {.dy = add_remaining_elements(dy_sums, i, n, get_dy_term, dy_reader, gamma_reader),
          .dy_x_hat =
              add_remaining_elements(dy_x_hat_sums, i, n, get_dy_x_hat_term, dy_reader, x_hat_reader, gamma_reader)};
}

void accumulate_gradients(float* dy_sums, float* dy_x_hat_sums, const float* dy, const float* x_hat, size_t n) {
  transform_blocks<f32>(dy_sums, n, [](lanes sum, lanes dy) { return sum + dy; }, contiguous_reader<f32>{dy_sums},
                        contiguous_reader<f32>{dy});
  transform_blocks<f32>(
      dy_x_hat_sums, n, [](lanes sum, lanes dy, lanes x_hat) { return sum + dy * x_hat; },
      contiguous_reader<f32>{dy_x_hat_sums}, contiguous_reader<f32>{dy}, contiguous_reader<f32>{x_hat});
}

void compute_input_delta(const input_delta_args& args, float group_size, size_t n) {
  const lanes size(group_size);
  const auto compute_dx = [=](lanes dy, lanes x_hat, lanes gamma, lanes dy_sum, lanes dy_x_hat_sum,
                              lanes inv_std_over_size, lanes addend) {
    return ((dy * (gamma * size) - dy_sum) - x_hat * dy_x_hat_sum) * inv_std_over_size + addend;
  };
  transform_blocks<f32>(args.out, n, compute_dx, contiguous_reader<f32>{args.dy}, contiguous_reader<f32>{args.x_hat},
                        operand_reader<f32>(args.gamma, 1.0f), operand_reader<f32>(args.dy_sum, 0.0f),
                        operand_reader<f32>(args.dy_x_hat_sum, 0.0f), operand_reader<f32>(args.inv_std_over_size, 1.0f),
                        operand_reader<f32>(args.addend, -0.0f));
}

template <class E> constexpr element_kernels make_kernels(void (*normalize_rows)(const normalize_rows_args&)) {
  return {.sum_rows = sum_rows<E>,
          .sum_columns = sum_columns<E>,
          .scale_rows = scale_rows<E>,
          .normalize_rows = normalize_rows,
          .apply_local_response = apply_local_response<E>};
}

constexpr bool rounds_twice = true;

}  // namespace

constinit const normalization_kernels normalizations = {
    .fp32 = make_kernels<f32>(normalize_rows<f32>),
    .fp16 = make_kernels<f16>(normalize_rows<f16>),
    .bf16 = make_kernels<b16>(nullptr),
    .normalize_fp32 = normalize_clamped_runs<f32, f32>,
    .normalize_fp16 = normalize_clamped_runs<f16, f32>,
    .normalize_fp16_rounding_twice = normalize_clamped_runs<f16, f32, rounds_twice>,
    .normalize_fp16_with_fp16_statistics = normalize_clamped_runs<f16, f16>,
    .compute_inverse_norms = compute_inverse_norms,
    .gradients = {.sum_gradients = sum_gradients,
                  .accumulate_gradients = accumulate_gradients,
                  .compute_input_delta = compute_input_delta}};

}  // namespace velt::VELT_ISA
