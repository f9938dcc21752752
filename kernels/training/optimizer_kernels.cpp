#include "kernels/simd/math.h"
#include "kernels/simd/row_sum.h"
#include "kernels/simd/short_rows.h"
#include "kernels/training/optimizers.h"

#include <array>

namespace velt::VELT_ISA {
namespace {

// Updates a parameter and the state that an optimizer keeps for it, which are arrays of n elements. Calls rule(g,
// values) for every eight elements: g has their gradients, and values[k] their values in array k of
// `parameter_and_state`. The rule may change `values`.
template <size_t N, class Rule>
void update_arrays(size_t n, const float* gradients, const std::array<float*, N>& parameter_and_state,
                   const Rule& rule) {
  const auto update_block = [&](const float* g, const std::array<float*, N>& arrays) {
    lanes values[N];
    for (size_t k = 0; k < N; ++k) values[k] = lanes::load(arrays[k]);
    rule(lanes::load(g), values);
    for (size_t k = 0; k < N; ++k) values[k].store(arrays[k]);
  };
  std::array<float*, N> arrays = parameter_and_state;
  size_t i = 0;
  for (; n - i >= 8; i += 8) {
    update_block(gradients + i, arrays);
    for (float*& array : arrays) array += 8;
  }
  if (i == n) return;
  float tail[N + 1][8] = {};
  std::array<float*, N> tail_arrays;
  const size_t bytes = (n - i) * sizeof(float);
  std::memcpy(tail[N], gradients + i, bytes);
  for (size_t k = 0; k < N; ++k) tail_arrays[k] = tail[k], std::memcpy(tail[k], arrays[k], bytes);
  update_block(tail[N], tail_arrays);
  for (size_t k = 0; k < N; ++k) std::memcpy(arrays[k], tail[k], bytes);
}

// Clips, scales and regularizes gradients before an optimizer uses them.
class gradient_preprocessor {
 public:
  template <class Fields>
  explicit gradient_preprocessor(const Fields& fields, bool regularizes = true)
      : clips_(fields.clip_gradients),
        is_l1_(regularizes && fields.regularization_kind == VELTOptimizerRegularizationL1),
        is_l2_(regularizes && fields.regularization_kind == VELTOptimizerRegularizationL2), clip_min_(fields.clip_min),
        clip_max_(fields.clip_max), scale_(fields.gradient_scale), regularization_(fields.regularization_scale) {}

  lanes operator()(lanes g, lanes x) const {
    if (clips_) {
      g = select(is_nan(g) | (clip_min_ > g), clip_min_, g);
      g = select(is_nan(g) | (clip_max_ < g), clip_max_, g);
    }
    g = g * scale_;
    if (is_l2_) g = g + regularization_ * x;
    if (is_l1_) g = g + select(x >= lanes(0.0f), regularization_, -regularization_);
    return g;
  }

 private:
  const bool clips_, is_l1_, is_l2_;
  const lanes clip_min_, clip_max_, scale_, regularization_;
};

void sgd(const optimizer_sgd_fields& fields, size_t n, const float* gradients, float* const* parameter_and_state) {
  const gradient_preprocessor preprocess(fields);
  const lanes learning_rate(fields.learning_rate);
  update_arrays<1>(n, gradients, {parameter_and_state[0]},
                   [&](lanes g, lanes* values) { values[0] = values[0] - preprocess(g, values[0]) * learning_rate; });
}

void sgd_momentum(const optimizer_sgd_fields& fields, size_t n, const float* gradients,
                  float* const* parameter_and_state) {
  const gradient_preprocessor preprocess(fields);
  const lanes learning_rate(fields.learning_rate), momentum(fields.momentum);
  const std::array<float*, 2> arrays = {parameter_and_state[0], parameter_and_state[1]};
  const auto update_with_rule = [&](auto rule) {
    update_arrays(n, gradients, arrays,
                  [&](lanes g, lanes* values) { rule(preprocess(g, values[0]), values[0], values[1]); });
  };
  if (fields.momentum_variant == 0)
    return update_with_rule([&](lanes g, lanes& x, lanes& v) {
      const lanes old_v = v;
      v = momentum * old_v - g * learning_rate;
      x = x + (fields.nesterov ? v + (v - old_v) * momentum : v);
    });
  if (fields.momentum_variant == 2 && !fields.nesterov)
    return update_with_rule([&](lanes g, lanes& x, lanes& v) {
      v = g * learning_rate + v * momentum;
      x = x - v;
    });
  update_with_rule([&](lanes g, lanes& x, lanes& v) {
    v = v * momentum + g;
    x = x - (fields.nesterov ? v * momentum + g : v) * learning_rate;
  });
}

template <bool AMSGrad>
void adam(const optimizer_adam_fields& fields, const adam_factors& factors, size_t n, const float* gradients,
          float* const* parameter_and_state) {
  const gradient_preprocessor preprocess(fields, !factors.decoupled_decay);
  const lanes beta1(fields.beta1), beta2(fields.beta2), one_minus_beta1(1 - fields.beta1),
      one_minus_beta2(1 - fields.beta2), epsilon(fields.epsilon), step(factors.step),
      decay(fields.learning_rate * fields.regularization_scale);
  std::array<float*, AMSGrad ? 4 : 3> arrays;
  std::copy_n(parameter_and_state, arrays.size(), arrays.begin());
  update_arrays(n, gradients, arrays, [&](lanes gradient, lanes* values) {
    const lanes g = preprocess(gradient, values[0]);
    values[1] = one_minus_beta1 * g + beta1 * values[1];
    values[2] = one_minus_beta2 * (g * g) + beta2 * values[2];
    lanes divisor = values[2];
    if constexpr (AMSGrad) divisor = values[3] = max(values[2], values[3]);
    lanes change = values[1] * step / (sqrt(divisor) + epsilon);
    if (factors.decoupled_decay) change = change + decay * values[0];
    values[0] = values[0] - change;
  });
}

void adam_step(const optimizer_adam_fields& fields, const adam_factors& factors, size_t n, const float* gradients,
               float* const* parameter_and_state) {
  (factors.amsgrad ? adam<true> : adam<false>)(fields, factors, n, gradients, parameter_and_state);
}

template <bool Centered, bool Momentum>
void rmsprop(const optimizer_rmsprop_fields& fields, size_t n, const float* gradients,
             float* const* parameter_and_state) {
  const gradient_preprocessor preprocess(fields);
  const lanes alpha(fields.alpha), one_minus_alpha(1 - fields.alpha), epsilon(fields.epsilon),
      learning_rate(fields.learning_rate), momentum(fields.momentum);
  std::array<float*, 2 + Centered + Momentum> arrays = {parameter_and_state[0], parameter_and_state[1]};
  if constexpr (Centered) arrays[2] = parameter_and_state[2];
  if constexpr (Momentum) arrays[2 + Centered] = parameter_and_state[3];
  update_arrays(n, gradients, arrays, [&](lanes gradient, lanes* values) {
    const lanes g = preprocess(gradient, values[0]);
    values[1] = g * g * one_minus_alpha + values[1] * alpha;
    lanes variance = values[1];
    if constexpr (Centered) {
      values[2] = one_minus_alpha * g + values[2] * alpha;
      // Rounding errors could make the difference negative.
      variance = max(lanes(0.0f), values[1] - values[2] * values[2]);
    }
    const lanes factor = lanes(1.0f) / (sqrt(variance) + epsilon) * learning_rate;
    if constexpr (Momentum) {
      lanes& velocity = values[2 + Centered];
      velocity = momentum * velocity - g * factor;
      values[0] = velocity + values[0];
    } else {
      values[0] = values[0] - g * factor;
    }
  });
}

void rmsprop_step(const optimizer_rmsprop_fields& fields, size_t n, const float* gradients,
                  float* const* parameter_and_state) {
  const bool has_momentum = fields.momentum != 0;
  const auto kernel = fields.centered ? (has_momentum ? rmsprop<true, true> : rmsprop<true, false>)
                                      : (has_momentum ? rmsprop<false, true> : rmsprop<false, false>);
  kernel(fields, n, gradients, parameter_and_state);
}

// --- Norms and bounds ---

// Computes the sum of squares of each row. The attribute `flatten` avoids a function call for each row, which would
// take a fifth of the time.
[[gnu::flatten]] void sum_squares(float* sums, const float* x, size_t n, size_t rows, ptrdiff_t row_stride) {
  const auto square = [](auto v) { return v * v; };
  if (n == 0 || n > max_short_row_length || row_stride != static_cast<ptrdiff_t>(n)) {
    for (size_t r = 0; r < rows; ++r, x += row_stride) sums[r] = row_sum(n, square, contiguous_reader<f32>{x});
    return;
  }
  with_static_length(n, [&](auto length) {
    for_each_sixteen_rows<length>(x, rows, [&](size_t first, auto& elements, size_t count) {
      for (sixteen_lanes& element : elements) element = square(element);
      const sixteen_lanes row_sums = add_elements_per_row(sixteen_lanes(0.0f), elements);
      if (count == 16) return row_sums.store(sums + first);
      float tail_sums[16];
      row_sums.store(tail_sums);
      std::copy_n(tail_sums, count, sums + first);
    });
  });
}

// Adds the squares of all rows to one sum for each column. Processes eight rows at a time, so that each sum is loaded
// and stored only once for them.
void add_squares(double* sums, const float* x, size_t columns, size_t rows, ptrdiff_t row_stride) {
  constexpr size_t max_rows = 8;
  const auto add_squared_rows = [&](size_t row_count) {
    for (size_t c = 0; c < columns; c += 8) {
      double_lanes total = double_lanes::load(sums + c);
      const float* row = x + c;
      for (size_t k = 0; k < row_count; ++k, row += row_stride) {
        const lanes v = columns - c >= 8 ? lanes::load(row) : f32::load(partial_block(row, columns - c).raw);
        total = total + to_double(v * v);
      }
      store(sums + c, total);
    }
    x += static_cast<ptrdiff_t>(row_count) * row_stride;
  };
  for (; rows >= max_rows; rows -= max_rows) add_squared_rows(max_rows);
  add_squared_rows(rows);
}

void square_roots(float* out, const double* sums, size_t n) {
  struct roots {
    const double* squares;
    lanes load(size_t i, size_t = 8) const { return to_lanes(sqrt(double_lanes::load(squares + i))); }
  };
  transform_blocks<f32>(out, n, [](lanes root) { return root; }, roots{sums});
}

void clamp(float* out, const float* x, size_t n, float low, float high) {
  const lanes min_value(low), max_value(high);
  transform_blocks<f32>(
      out, n, [&](lanes v) { return select(max_value < v, max_value, select(min_value > v, min_value, v)); },
      contiguous_reader<f32>{x});
}

void scale(float* out, const float* x, size_t n, float factor) {
  transform_blocks<f32>(out, n, [&](lanes v) { return v * lanes(factor); }, contiguous_reader<f32>{x});
}

void add_scaled(float* out, const float* x, size_t n, float factor) {
  transform_blocks<f32>(out, n, [&](lanes v, lanes sum) { return sum + v * lanes(factor); }, contiguous_reader<f32>{x},
                        contiguous_reader<f32>{out});
}

void scale_elementwise(float* out, const float* x, size_t n, const float* factors) {
  transform_blocks<f32>(out, n, [](lanes v, lanes factor) { return v * factor; }, contiguous_reader<f32>{x},
                        contiguous_reader<f32>{factors});
}

void add_scaled_elementwise(float* out, const float* x, size_t n, const float* factors) {
  transform_blocks<f32>(
      out, n, [](lanes v, lanes factor, lanes sum) { return sum + v * factor; }, contiguous_reader<f32>{x},
      contiguous_reader<f32>{factors}, contiguous_reader<f32>{out});
}

}  // namespace

constinit const optimizer_kernels optimizer_table = {
    sgd, sgd_momentum, adam_step, rmsprop_step, sum_squares, add_squares,
    square_roots, clamp, scale, add_scaled, scale_elementwise, add_scaled_elementwise};

}  // namespace velt::VELT_ISA
