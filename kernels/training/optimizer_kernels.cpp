#include "kernels/simd/math.h"
#include "kernels/simd/row_sum.h"
#include "kernels/simd/short_rows.h"
#include "kernels/training/optimizers.h"

#include <array>

namespace velt::VELT_ISA {
namespace {

// rule(g, s) for eight elements after the other: a gradient, and the arrays that it may change.
template <size_t N, class Rule>
void update(size_t n, const float* gradients, const std::array<float*, N>& state, const Rule& rule) {
  const auto one_block = [&](const float* g, const std::array<float*, N>& at) {
    lanes s[N];
    for (size_t k = 0; k < N; ++k) s[k] = lanes::load(at[k]);
    rule(lanes::load(g), s);
    for (size_t k = 0; k < N; ++k) s[k].store(at[k]);
  };
  std::array<float*, N> at = state;
  size_t i = 0;
  for (; n - i >= 8; i += 8) {
    one_block(gradients + i, at);
    for (float*& each : at) each += 8;
  }
  if (i == n) return;
  float last[N + 1][8] = {};
  std::array<float*, N> copies;
  const size_t bytes = (n - i) * sizeof(float);
  std::memcpy(last[N], gradients + i, bytes);
  for (size_t k = 0; k < N; ++k) copies[k] = last[k], std::memcpy(last[k], at[k], bytes);
  one_block(last[N], copies);
  for (size_t k = 0; k < N; ++k) std::memcpy(at[k], last[k], bytes);
}

// What comes before every rule: a gradient is clipped, scaled and regularized.
class preparation {
 public:
  template <class Fields>
  explicit preparation(const Fields& f, bool regularize = true)
      : clips_(f.clip_gradients), is_l1_(regularize && f.regularization_kind == VELTOptimizerRegularizationL1),
        is_l2_(regularize && f.regularization_kind == VELTOptimizerRegularizationL2), low_(f.clip_min),
        high_(f.clip_max), scale_(f.gradient_scale), regularization_(f.regularization_scale) {}

  lanes operator()(lanes g, lanes x) const {
    if (clips_) {
      g = select(is_nan(g) | (low_ > g), low_, g);
      g = select(is_nan(g) | (high_ < g), high_, g);
    }
    g = g * scale_;
    if (is_l2_) g = g + regularization_ * x;
    if (is_l1_) g = g + select(x >= lanes(0.0f), regularization_, -regularization_);
    return g;
  }

 private:
  const bool clips_, is_l1_, is_l2_;
  const lanes low_, high_, scale_, regularization_;
};

void sgd(const optimizer_sgd_fields& f, size_t n, const float* gradients, float* const* state) {
  const preparation prepare(f);
  const lanes rate(f.learning_rate);
  update<1>(n, gradients, {state[0]}, [&](lanes g, lanes* s) { s[0] = s[0] - prepare(g, s[0]) * rate; });
}

void sgd_momentum(const optimizer_sgd_fields& f, size_t n, const float* gradients, float* const* state) {
  const preparation prepare(f);
  const lanes rate(f.learning_rate), momentum(f.momentum);
  const std::array<float*, 2> both = {state[0], state[1]};
  const auto with = [&](auto rule) {
    update(n, gradients, both, [&](lanes g, lanes* s) { rule(prepare(g, s[0]), s[0], s[1]); });
  };
  if (f.momentum_variant == 0)
    return with([&](lanes g, lanes& x, lanes& v) {
      const lanes before = v;
      v = momentum * before - g * rate;
      x = x + (f.nesterov ? v + (v - before) * momentum : v);
    });
  if (f.momentum_variant == 2 && !f.nesterov)
    return with([&](lanes g, lanes& x, lanes& v) {
      v = g * rate + v * momentum;
      x = x - v;
    });
  with([&](lanes g, lanes& x, lanes& v) {
    v = v * momentum + g;
    x = x - (f.nesterov ? v * momentum + g : v) * rate;
  });
}

template <bool AMSGrad>
void adam(const optimizer_adam_fields& f, const adam_factors& factors, size_t n, const float* gradients,
          float* const* state) {
  const preparation prepare(f, !factors.decoupled);
  const lanes beta1(f.beta1), beta2(f.beta2), rest1(1 - f.beta1), rest2(1 - f.beta2), epsilon(f.epsilon),
      step(factors.step), decay(f.learning_rate * f.regularization_scale);
  std::array<float*, AMSGrad ? 4 : 3> all;
  std::copy_n(state, all.size(), all.begin());
  update(n, gradients, all, [&](lanes given, lanes* s) {
    const lanes g = prepare(given, s[0]);
    s[1] = rest1 * g + beta1 * s[1];
    s[2] = rest2 * (g * g) + beta2 * s[2];
    lanes divisor = s[2];
    if constexpr (AMSGrad) divisor = s[3] = max(s[2], s[3]);
    lanes change = s[1] * step / (sqrt(divisor) + epsilon);
    if (factors.decoupled) change = change + decay * s[0];
    s[0] = s[0] - change;
  });
}

void any_adam(const optimizer_adam_fields& f, const adam_factors& factors, size_t n, const float* gradients,
              float* const* state) {
  (factors.amsgrad ? adam<true> : adam<false>)(f, factors, n, gradients, state);
}

template <bool Centered, bool Momentum>
void rmsprop(const optimizer_rmsprop_fields& f, size_t n, const float* gradients, float* const* state) {
  const preparation prepare(f);
  const lanes alpha(f.alpha), rest(1 - f.alpha), epsilon(f.epsilon), rate(f.learning_rate), momentum(f.momentum);
  std::array<float*, 2 + Centered + Momentum> all = {state[0], state[1]};
  if constexpr (Centered) all[2] = state[2];
  if constexpr (Momentum) all[2 + Centered] = state[3];
  update(n, gradients, all, [&](lanes given, lanes* s) {
    const lanes g = prepare(given, s[0]);
    s[1] = g * g * rest + s[1] * alpha;
    lanes variance = s[1];
    if constexpr (Centered) {
      s[2] = rest * g + s[2] * alpha;
      variance = max(lanes(0.0f), s[1] - s[2] * s[2]);       // rounding can bring it below 0
    }
    const lanes factor = lanes(1.0f) / (sqrt(variance) + epsilon) * rate;
    if constexpr (Momentum) {
      lanes& velocity = s[2 + Centered];
      velocity = momentum * velocity - g * factor;
      s[0] = velocity + s[0];
    } else {
      s[0] = s[0] - g * factor;
    }
  });
}

void any_rmsprop(const optimizer_rmsprop_fields& f, size_t n, const float* gradients, float* const* state) {
  const bool has_momentum = f.momentum != 0;
  const auto run = f.centered ? (has_momentum ? rmsprop<true, true> : rmsprop<true, false>)
                              : (has_momentum ? rmsprop<false, true> : rmsprop<false, false>);
  run(f, n, gradients, state);
}

// --- Norms and bounds ---

// Calls for each row would take a fifth of the time.
[[gnu::flatten]] void sum_squares(float* sums, const float* x, size_t n, size_t rows, ptrdiff_t distance) {
  const auto square = [](auto v) { return v * v; };
  if (n == 0 || n > longest_short_row || distance != static_cast<ptrdiff_t>(n)) {
    for (size_t r = 0; r < rows; ++r, x += distance) sums[r] = row_sum(n, square, contiguous<f32>{x});
    return;
  }
  with_static_length(n, [&](auto length) {
    for_each_sixteen_rows<length>(x, rows, [&](size_t first, auto& elements, size_t count) {
      for (sixteen_rows& each : elements) each = square(each);
      const sixteen_rows found = add_rows_to(sixteen_rows(0.0f), elements);
      if (count == 16) return found.store(sums + first);
      float last[16];
      found.store(last);
      std::copy_n(last, count, sums + first);
    });
  });
}

// Some lines together: a sum is loaded and stored once for them.
void add_squares(double* sums, const float* x, size_t columns, size_t lines, ptrdiff_t stride) {
  constexpr size_t several = 8;
  const auto add = [&](size_t count) {
    for (size_t c = 0; c < columns; c += 8) {
      double_lanes total = double_lanes::load(sums + c);
      const float* line = x + c;
      for (size_t k = 0; k < count; ++k, line += stride) {
        const lanes v = columns - c >= 8 ? lanes::load(line) : f32::load(partial(line, columns - c).raw);
        total = total + to_double(v * v);
      }
      store(sums + c, total);
    }
    x += static_cast<ptrdiff_t>(count) * stride;
  };
  for (; lines >= several; lines -= several) add(several);
  add(lines);
}

void take_roots(float* out, const double* sums, size_t n) {
  struct roots {
    const double* of;
    lanes load(size_t i, size_t = 8) const { return to_lanes(sqrt(double_lanes::load(of + i))); }
  };
  transform_blocks<f32>(out, n, [](lanes root) { return root; }, roots{sums});
}

void clamp(float* out, const float* x, size_t n, float low, float high) {
  const lanes least(low), most(high);
  transform_blocks<f32>(out, n, [&](lanes v) { return select(most < v, most, select(least > v, least, v)); },
                        contiguous<f32>{x});
}

void scale(float* out, const float* x, size_t n, float factor) {
  transform_blocks<f32>(out, n, [&](lanes v) { return v * lanes(factor); }, contiguous<f32>{x});
}

void add_scaled(float* out, const float* x, size_t n, float factor) {
  transform_blocks<f32>(out, n, [&](lanes v, lanes sum) { return sum + v * lanes(factor); }, contiguous<f32>{x},
                        contiguous<f32>{out});
}

void scale_each(float* out, const float* x, size_t n, const float* factors) {
  transform_blocks<f32>(out, n, [](lanes v, lanes factor) { return v * factor; }, contiguous<f32>{x},
                        contiguous<f32>{factors});
}

void add_scaled_each(float* out, const float* x, size_t n, const float* factors) {
  transform_blocks<f32>(out, n, [](lanes v, lanes factor, lanes sum) { return sum + v * factor; }, contiguous<f32>{x},
                  contiguous<f32>{factors}, contiguous<f32>{out});
}

}  // namespace

constinit const optimizer_kernels optimizer_table = {
    sgd,        sgd_momentum, any_adam, any_rmsprop, sum_squares, add_squares,
    take_roots, clamp,        scale,    add_scaled,  scale_each,  add_scaled_each};

}  // namespace velt::VELT_ISA
