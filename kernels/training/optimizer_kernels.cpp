#include "kernels/simd/math.h"
#include "kernels/simd/row_sum.h"
#include "kernels/simd/short_rows.h"
#include "kernels/training/optimizers.h"

#include <array>

namespace velt::VELT_ISA {
namespace {

// Calls rule(g, values) for eight elements of a parameter and its accumulators: g has their gradients, and values[k]
// their values in arrays[k]. The rule may change `values`. Always inlined, since a function call would pass the values
// through memory.
template <size_t N, class Rule>
[[gnu::always_inline]] inline void update_eight_elements(const float* gradients, const std::array<float*, N>& arrays,
                                                         const Rule& rule) {
  lanes values[N];
  for (size_t k = 0; k < N; ++k) values[k] = lanes::load(arrays[k]);
  rule(lanes::load(gradients), values);
  for (size_t k = 0; k < N; ++k) values[k].store(arrays[k]);
}

// Does the same for the last n elements, where n is less than 8. Copies them to buffers of eight elements first.
template <size_t N, class Rule>
void update_tail(size_t n, const float* gradients, const std::array<float*, N>& arrays, const Rule& rule) {
  const size_t bytes = n * sizeof(float);
  float gradients_buffer[8] = {}, buffers[N][8] = {};
  std::array<float*, N> buffer_pointers;
  std::memcpy(gradients_buffer, gradients, bytes);
  for (size_t k = 0; k < N; ++k) {
    std::memcpy(buffers[k], arrays[k], bytes);
    buffer_pointers[k] = buffers[k];
  }
  update_eight_elements(gradients_buffer, buffer_pointers, rule);
  for (size_t k = 0; k < N; ++k) std::memcpy(arrays[k], buffers[k], bytes);
}

// Updates a parameter and its accumulators, which are arrays of n elements. `rule` computes the new values of eight
// elements (see `update_eight_elements`).
template <size_t N, class Rule>
void update_arrays(size_t n, const float* gradients, std::array<float*, N> arrays, const Rule& rule) {
  size_t i = 0;
  for (; n - i >= 8; i += 8) {
    update_eight_elements(gradients + i, arrays, rule);
    for (float*& array : arrays) array += 8;
  }
  if (i < n) update_tail(n - i, gradients + i, arrays, rule);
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

  // Returns the gradient to use instead of g, where x are the values of the parameter.
  lanes operator()(lanes g, lanes x) const {
    if (clips_) {
      g = select(is_nan(g) | (clip_min_ > g), clip_min_, g);
      g = select(is_nan(g) | (clip_max_ < g), clip_max_, g);     // g is only NaN here if clip_min is NaN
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

// --- SGD: x is the parameter, g the gradient and v the velocity ---

void sgd(const optimizer_sgd_fields& fields, size_t n, const float* gradients, float* const* parameter_and_state) {
  const gradient_preprocessor preprocess(fields);
  const lanes learning_rate(fields.learning_rate);
  const std::array<float*, 1> arrays = {parameter_and_state[0]};
  update_arrays(n, gradients, arrays, [&](lanes gradient, lanes* values) {
    lanes& x = values[0];
    x = x - preprocess(gradient, x) * learning_rate;
  });
}

// Calls rule(g, x, v) for every eight elements. The rule updates x and v.
template <class Rule>
void update_with_velocity(const optimizer_sgd_fields& fields, size_t n, const float* gradients,
                          float* const* parameter_and_state, const Rule& rule) {
  const gradient_preprocessor preprocess(fields);
  const std::array<float*, 2> arrays = {parameter_and_state[0], parameter_and_state[1]};
  update_arrays(n, gradients, arrays, [&](lanes gradient, lanes* values) {
    lanes& x = values[0];
    lanes& v = values[1];
    rule(preprocess(gradient, x), x, v);
  });
}

// The velocity is the step that is added to the parameter.
void accumulate_steps(const optimizer_sgd_fields& fields, size_t n, const float* gradients,
                      float* const* parameter_and_state) {
  const lanes learning_rate(fields.learning_rate), momentum(fields.momentum);
  const bool is_nesterov = fields.nesterov;
  update_with_velocity(fields, n, gradients, parameter_and_state, [&](lanes g, lanes& x, lanes& v) {
    const lanes old_v = v;
    v = momentum * old_v - g * learning_rate;
    x = x + (is_nesterov ? v + (v - old_v) * momentum : v);
  });
}

// The velocity is the step that is subtracted from the parameter.
void accumulate_negative_steps(const optimizer_sgd_fields& fields, size_t n, const float* gradients,
                               float* const* parameter_and_state) {
  const lanes learning_rate(fields.learning_rate), momentum(fields.momentum);
  update_with_velocity(fields, n, gradients, parameter_and_state, [&](lanes g, lanes& x, lanes& v) {
    v = g * learning_rate + v * momentum;
    x = x - v;
  });
}

// The velocity doesn't include the learning rate.
void accumulate_gradients(const optimizer_sgd_fields& fields, size_t n, const float* gradients,
                          float* const* parameter_and_state) {
  const lanes learning_rate(fields.learning_rate), momentum(fields.momentum);
  const bool is_nesterov = fields.nesterov;
  update_with_velocity(fields, n, gradients, parameter_and_state, [&](lanes g, lanes& x, lanes& v) {
    v = v * momentum + g;
    x = x - (is_nesterov ? v * momentum + g : v) * learning_rate;
  });
}

void sgd_momentum(const optimizer_sgd_fields& fields, size_t n, const float* gradients,
                  float* const* parameter_and_state) {
  if (fields.momentum_variant == 0) return accumulate_steps(fields, n, gradients, parameter_and_state);
  if (fields.momentum_variant == 2 && !fields.nesterov)
    return accumulate_negative_steps(fields, n, gradients, parameter_and_state);
  accumulate_gradients(fields, n, gradients, parameter_and_state);
}

// --- Adam ---

template <bool has_amsgrad> struct adam_rule {
  // The parameter, both moments and, for AMSGrad, the maximum of the second moment.
  static constexpr size_t array_count = has_amsgrad ? 4 : 3;

  bool has_decoupled_decay;
  gradient_preprocessor preprocess;
  lanes beta1, one_minus_beta1, beta2, one_minus_beta2, epsilon, step, decay;

  adam_rule(const optimizer_adam_fields& fields, const adam_factors& factors)
      : has_decoupled_decay(factors.decoupled_decay), preprocess(fields, !factors.decoupled_decay), beta1(fields.beta1),
        one_minus_beta1(1 - fields.beta1), beta2(fields.beta2), one_minus_beta2(1 - fields.beta2),
        epsilon(fields.epsilon), step(factors.step), decay(fields.learning_rate * fields.regularization_scale) {}

  // Updates eight elements of a parameter, values[0], and of its accumulators, which follow. The moments are moving
  // averages of the gradient and of its square. `step` is the learning rate with the correction for the first updates,
  // whose averages are too small. With decoupled decay, the parameter also shrinks by a constant proportion.
  void operator()(lanes gradient, lanes* values) const {
    lanes& x = values[0];
    lanes& first_moment = values[1];
    lanes& second_moment = values[2];
    const lanes g = preprocess(gradient, x);
    first_moment = one_minus_beta1 * g + beta1 * first_moment;
    second_moment = one_minus_beta2 * (g * g) + beta2 * second_moment;
    lanes divisor = second_moment;
    if constexpr (has_amsgrad) {
      lanes& max_second_moment = values[3];
      max_second_moment = max(second_moment, max_second_moment);
      divisor = max_second_moment;
    }
    lanes change = first_moment * step / (sqrt(divisor) + epsilon);
    if (has_decoupled_decay) change = change + decay * x;
    x = x - change;
  }
};

template <bool has_amsgrad>
void adam(const optimizer_adam_fields& fields, const adam_factors& factors, size_t n, const float* gradients,
          float* const* parameter_and_state) {
  using rule = adam_rule<has_amsgrad>;
  std::array<float*, rule::array_count> arrays;
  std::copy_n(parameter_and_state, arrays.size(), arrays.begin());
  update_arrays(n, gradients, arrays, rule(fields, factors));
}

void adam_step(const optimizer_adam_fields& fields, const adam_factors& factors, size_t n, const float* gradients,
               float* const* parameter_and_state) {
  const auto kernel = factors.amsgrad ? adam<true> : adam<false>;
  kernel(fields, factors, n, gradients, parameter_and_state);
}

// --- RMSProp ---

template <bool is_centered, bool has_momentum> struct rmsprop_rule {
  // The parameter, the mean squares, and those of the mean gradients and velocities that the fields ask for.
  static constexpr size_t velocity_index = is_centered ? 3 : 2;
  static constexpr size_t array_count = has_momentum ? velocity_index + 1 : velocity_index;

  gradient_preprocessor preprocess;
  lanes alpha, one_minus_alpha, epsilon, learning_rate, momentum;

  explicit rmsprop_rule(const optimizer_rmsprop_fields& fields)
      : preprocess(fields), alpha(fields.alpha), one_minus_alpha(1 - fields.alpha), epsilon(fields.epsilon),
        learning_rate(fields.learning_rate), momentum(fields.momentum) {}

  // Updates eight elements of a parameter, values[0], and of its accumulators, which follow. Divides the gradient by
  // the root of the moving average of its square or, if `is_centered` is set, by its standard deviation. With momentum,
  // the parameter moves by a velocity, which accumulates these steps.
  void operator()(lanes gradient, lanes* values) const {
    lanes& x = values[0];
    lanes& mean_square = values[1];
    const lanes g = preprocess(gradient, x);
    mean_square = g * g * one_minus_alpha + mean_square * alpha;
    lanes variance = mean_square;
    if constexpr (is_centered) {
      lanes& mean_gradient = values[2];
      mean_gradient = one_minus_alpha * g + mean_gradient * alpha;
      // Rounding errors could make the difference negative.
      variance = max(lanes(0.0f), mean_square - mean_gradient * mean_gradient);
    }
    const lanes factor = lanes(1.0f) / (sqrt(variance) + epsilon) * learning_rate;
    if constexpr (has_momentum) {
      lanes& velocity = values[velocity_index];
      velocity = momentum * velocity - g * factor;
      x = velocity + x;
    } else {
      x = x - g * factor;
    }
  }
};

template <bool is_centered, bool has_momentum>
void rmsprop(const optimizer_rmsprop_fields& fields, size_t n, const float* gradients,
             float* const* parameter_and_state) {
  using rule = rmsprop_rule<is_centered, has_momentum>;
  std::array<float*, rule::array_count> arrays = {parameter_and_state[0], parameter_and_state[1]};
  if constexpr (is_centered) arrays[2] = parameter_and_state[2];
  if constexpr (has_momentum) arrays[rule::velocity_index] = parameter_and_state[3];
  update_arrays(n, gradients, arrays, rule(fields));
}

void rmsprop_step(const optimizer_rmsprop_fields& fields, size_t n, const float* gradients,
                  float* const* parameter_and_state) {
  const bool has_momentum = fields.momentum != 0;
  const auto centered_kernel = has_momentum ? rmsprop<true, true> : rmsprop<true, false>;
  const auto plain_kernel = has_momentum ? rmsprop<false, true> : rmsprop<false, false>;
  const auto kernel = fields.centered ? centered_kernel : plain_kernel;
  kernel(fields, n, gradients, parameter_and_state);
}

// --- Norms and bounds ---

constexpr auto square = [](auto v) { return v * v; };

// Computes the sum of squares of each row. The rows are contiguous, and have a length of 1 to 8.
template <size_t length> void sum_squares_of_short_rows(float* sums, const float* x, size_t rows) {
  for_each_sixteen_rows<length>(x, rows, [&](size_t first_row, auto& elements, size_t row_count) {
    for (sixteen_lanes& element : elements) element = square(element);
    const sixteen_lanes row_sums = add_elements_per_row(sixteen_lanes(0.0f), elements);
    if (row_count == 16) return row_sums.store(sums + first_row);
    float tail_sums[16];
    row_sums.store(tail_sums);
    std::copy_n(tail_sums, row_count, sums + first_row);
  });
}

// Computes the sum of squares of each row. The attribute `flatten` avoids a function call for each row, which would
// take a fifth of the time.
[[gnu::flatten]] void sum_squares(float* sums, const float* x, size_t n, size_t rows, ptrdiff_t row_stride) {
  const bool is_short = n > 0 && n <= max_short_row_length;
  const bool is_packed = row_stride == static_cast<ptrdiff_t>(n);
  if (is_short && is_packed)
    return with_static_length(n, [&](auto length) { sum_squares_of_short_rows<length>(sums, x, rows); });
  for (size_t r = 0; r < rows; ++r) {
    sums[r] = row_sum(n, square, contiguous_reader<f32>{x});
    x += row_stride;
  }
}

// Adds the squares of eight columns to their sums. `load_row` loads the elements of a row.
template <class Load>
void add_squares_of_eight_columns(double* sums, const float* x, size_t rows, ptrdiff_t row_stride, Load load_row) {
  double_lanes total = double_lanes::load(sums);
  for (size_t r = 0; r < rows; ++r) {
    const lanes v = load_row(x);
    total = total + to_double(v * v);
    x += row_stride;
  }
  store(sums, total);
}

// Adds the squares of the elements in each column to the sum of this column, for a few rows. The last columns have a
// loop of their own. With a condition in a common loop, GCC would store each sum on the stack before it adds to it.
void add_squares_of_rows(double* sums, const float* x, size_t columns, size_t rows, ptrdiff_t row_stride) {
  const auto load_full = [](const float* row) { return lanes::load(row); };
  size_t c = 0;
  for (; columns - c >= 8; c += 8) add_squares_of_eight_columns(sums + c, x + c, rows, row_stride, load_full);
  const size_t remaining = columns - c;
  if (remaining == 0) return;
  const auto load_remaining = [=](const float* row) { return f32::load(partial_block(row, remaining).raw); };
  add_squares_of_eight_columns(sums + c, x + c, rows, row_stride, load_remaining);
}

// Adds the squares of all rows to one sum for each column. Processes eight rows at a time, so that each sum is loaded
// and stored only once for them.
void add_squares(double* sums, const float* x, size_t columns, size_t rows, ptrdiff_t row_stride) {
  constexpr size_t max_rows = 8;
  for (; rows >= max_rows; rows -= max_rows) {
    add_squares_of_rows(sums, x, columns, max_rows, row_stride);
    x += static_cast<ptrdiff_t>(max_rows) * row_stride;
  }
  if (rows > 0) add_squares_of_rows(sums, x, columns, rows, row_stride);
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
    .sgd_step = sgd,
    .sgd_momentum_step = sgd_momentum,
    .adam_step = adam_step,
    .rmsprop_step = rmsprop_step,
    .sum_squares = sum_squares,
    .add_squares = add_squares,
    .square_roots = square_roots,
    .clamp = clamp,
    .scale = scale,
    .add_scaled = add_scaled,
    .scale_elementwise = scale_elementwise,
    .add_scaled_elementwise = add_scaled_elementwise};

}  // namespace velt::VELT_ISA
