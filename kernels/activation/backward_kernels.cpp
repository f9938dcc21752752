// Slopes of the activation functions: from the forward input x or the forward output y, times the gradient d of the
// output. a and b are alpha and beta; `none` stands where there is no slope.
#include "kernels/activation/kernel_tables.h"
#include "kernels/simd/each_block.h"
#include "kernels/simd/math.h"
#include "kernels/simd/shuffle.h"

namespace velt::VELT_ISA {
namespace {

template <class V> V one() { return V(1.0f); }
template <class V> V between(V low, V x, V high) { return (low < x) & (x < high); }

// Rules with one form read whichever tensor is given: their condition is the same for both.
struct identity {
  static constexpr int code = VELTActivationFunctionIdentity;
  template <class V> static V of(V, V d, V, V, V) { return d; }
};
struct relu {
  static constexpr int code = VELTActivationFunctionReLU;
  template <class V> static V of(V s, V d, V, V, V none) { return select(s > V(0.0f), d, none); }
};
struct relu6 {
  static constexpr int code = VELTActivationFunctionReLU6;
  template <class V> static V of(V s, V d, V, V, V none) { return select(between(V(0.0f), s, V(6.0f)), d, none); }
};
struct leaky_relu {
  static constexpr int code = VELTActivationFunctionLeakyReLU;
  template <class V> static V of(V s, V d, V a, V, V) { return select(s > V(0.0f), d, a * d); }
};
struct linear {
  static constexpr int code = VELTActivationFunctionLinear;
  template <class V> static V of(V, V d, V a, V, V) { return a * d; }
};
struct linear_with_bias : linear {
  static constexpr int code = VELTActivationFunctionLinearWithBias;
};
struct clamp {  // a bound that is a NaN does not apply
  static constexpr int code = VELTActivationFunctionClamp;
  template <class V> static V of(V s, V d, V a, V b, V none) {
    return select((s <= a) | (s >= b) | is_nan(s), none, d);
  }
};

struct absolute_x {
  static constexpr int code = VELTActivationFunctionAbs;
  template <class V> static V of(V x, V d, V, V, V none) {
    return select(x == V(0.0f), none, select(x > V(0.0f), d, -d));
  }
};
struct sigmoid_y {
  static constexpr int code = VELTActivationFunctionSigmoid;
  template <class V> static V of(V y, V d, V, V, V) { return y * (one<V>() - y) * d; }
};
struct sigmoid_x : sigmoid_y {
  template <class V> static V of(V x, V d, V a, V b, V none) { return sigmoid_y::of(sigmoid(x), d, a, b, none); }
};
struct tanh_y {
  static constexpr int code = VELTActivationFunctionTanh;
  template <class V> static V of(V y, V d, V, V, V) { return (one<V>() - y * y) * d; }
};
struct tanh_x : tanh_y {
  template <class V> static V of(V x, V d, V a, V b, V none) { return tanh_y::of(tanh(x), d, a, b, none); }
};
struct scaled_tanh_y {
  static constexpr int code = VELTActivationFunctionScaledTanh;
  template <class V> static V of(V y, V d, V a, V b, V) { return a * b * (one<V>() - y * y / (a * a)) * d; }
};
struct scaled_tanh_x : scaled_tanh_y {
  template <class V> static V of(V x, V d, V a, V b, V) {
    const V t = tanh(b * x);
    return a * b * (one<V>() - t * t) * d;
  }
};
struct tanh_shrink_x {
  static constexpr int code = VELTActivationFunctionTanhShrink;
  template <class V> static V of(V x, V d, V, V, V) {
    const V t = tanh(x);
    return t * t * d;
  }
};
struct sigmoid_hard_y {
  static constexpr int code = VELTActivationFunctionSigmoidHard;
  template <class V>
  static V of(V y, V d, V a, V, V none) {
    return select(between(V(0.0f), y, one<V>()), a * d, none);
  }
};
struct sigmoid_hard_x : sigmoid_hard_y {
  // The ends of the slope change places where alpha is negative.
  template <class V> static V of(V x, V d, V a, V b, V none) {
    const V left = -b / a, right = (one<V>() - b) / a;
    return select(between(min(left, right), x, max(left, right)), a * d, none);
  }
};
struct softplus_x {
  static constexpr int code = VELTActivationFunctionSoftplus;
  template <class V> static V of(V x, V d, V a, V b, V) { return a * b * d / (exp(-b * x) + one<V>()); }
};
struct softplus_y : softplus_x {
  template <class V> static V of(V y, V d, V a, V b, V) { return a * b * (one<V>() - exp(-y / a)) * d; }
};
struct softsign_x {
  static constexpr int code = VELTActivationFunctionSoftsign;
  template <class V> static V of(V x, V d, V, V, V) {
    const V s = one<V>() + abs(x);
    return d / (s * s);
  }
};
struct softsign_y : softsign_x {
  template <class V> static V of(V y, V d, V, V, V) {
    const V s = one<V>() - abs(y);
    return s * s * d;
  }
};
struct elu_x {
  static constexpr int code = VELTActivationFunctionELU;
  template <class V> static V of(V x, V d, V a, V, V) { return select(x > V(0.0f), d, a * exp(x) * d); }
};
struct elu_y : elu_x {
  template <class V> static V of(V y, V d, V a, V, V) { return select(y > V(0.0f), d, (y + a) * d); }
};
struct selu_x {
  static constexpr int code = VELTActivationFunctionSELU;
  template <class V> static V of(V x, V d, V, V, V) {
    return V(1.050701f) * select(x > V(0.0f), d, V(1.6732632f) * exp(x) * d);
  }
};
struct selu_y : selu_x {
  template <class V> static V of(V y, V d, V, V, V) {
    return select(y > V(0.0f), V(1.050701f) * d, (y + V(1.7580993f)) * d);
  }
};
struct celu_x {
  static constexpr int code = VELTActivationFunctionCELU;
  template <class V> static V of(V x, V d, V a, V, V) { return select(has_sign(x), exp(x / a) * d, d); }
};
struct celu_y : celu_x {
  template <class V> static V of(V y, V d, V a, V, V) { return select(has_sign(y), (y / a + one<V>()) * d, d); }
};
struct clamped_relu_x {
  static constexpr int code = VELTActivationFunctionClampedReLU;
  template <class V> static V of(V x, V d, V a, V b, V none) {
    const V positive = x > V(0.0f);
    return select(select(positive, x, a * x) >= b, none, select(positive, d, a * d));
  }
};
struct clamped_relu_y : clamped_relu_x {
  template <class V> static V of(V y, V d, V a, V b, V none) {
    return select(y >= b, none, select(y > V(0.0f), d, a * d));
  }
};
struct log_sigmoid_x {
  static constexpr int code = VELTActivationFunctionLogSigmoid;
  template <class V> static V of(V x, V d, V, V, V) { return (one<V>() - sigmoid(x)) * d; }
};
struct log_sigmoid_y : log_sigmoid_x {
  template <class V> static V of(V y, V d, V, V, V) { return (one<V>() - exp(y)) * d; }
};
struct hard_shrink_x {
  static constexpr int code = VELTActivationFunctionHardShrink;
  template <class V> static V of(V x, V d, V a, V, V none) { return select(abs(x) > abs(a), d, none); }
};
struct hard_shrink_y : hard_shrink_x {
  template <class V> static V of(V y, V d, V, V, V none) { return select(y != V(0.0f), d, none); }
};
struct soft_shrink_x : hard_shrink_x {
  static constexpr int code = VELTActivationFunctionSoftShrink;
};
struct soft_shrink_y : hard_shrink_y {
  static constexpr int code = VELTActivationFunctionSoftShrink;
};
struct thresholded_relu_x {
  static constexpr int code = VELTActivationFunctionThresholdedReLU;
  template <class V> static V of(V x, V d, V a, V, V none) { return select(x > a, d, none); }
};
struct thresholded_relu_y : thresholded_relu_x {
  template <class V> static V of(V y, V d, V, V b, V none) { return select(y != b, d, none); }
};
struct hard_swish_x {
  static constexpr int code = VELTActivationFunctionHardSwish;
  template <class V> static V of(V x, V d, V, V, V none) {
    const V inner = (V(0.33333334f) * x + V(0.5f)) * d;
    return select(x <= V(-3.0f), none, select(x >= V(3.0f), d, inner));
  }
};

// Of z * sigmoid(z), without d.
template <class V> V silu_slope(V z, V s) { return s * ((one<V>() - s) * z + one<V>()); }
struct silu_x {
  static constexpr int code = VELTActivationFunctionSiLU;
  template <class V> static V of(V x, V d, V, V, V) { return silu_slope(x, sigmoid(x)) * d; }
};
struct gelu_approx_sigmoid_x {
  static constexpr int code = VELTActivationFunctionGELUApproxSigmoid;
  template <class V> static V of(V x, V d, V, V, V) {
    const V z = V(1.702f) * x;
    return silu_slope(z, sigmoid(z)) * d;
  }
};
struct gelu_approx_tanh_x {
  static constexpr int code = VELTActivationFunctionGELUApproxTanh;
  template <class V> static V of(V x, V d, V a, V b, V) {
    const V x2 = x * x, m = tanh(a * x * (one<V>() + b * x2));
    const V inner = (V(1.5f) * b * x2 + V(0.5f)) * (a * x * (one<V>() - m * m));
    return (inner + V(0.5f) * m + V(0.5f)) * d;
  }
};
struct erf_x {
  static constexpr int code = VELTActivationFunctionErf;
  template <class V> static V of(V x, V d, V, V, V) { return exp_below(-(x * x)) * V(1.1283792f) * d; }
};
struct gelu_x {
  static constexpr int code = VELTActivationFunctionGELU;
  template <class V> static V of(V x, V d, V, V, V) {
    const V density = exp_below(x * x * V(-0.5f)) * V(0.3989423f);
    return (density * x + V(0.5f) * erfc(V(-0.70710677f) * x)) * d;
  }
};

template <class Rule, bool from_output>
void slope(float* g, const float* x, const float* y, const float* d, size_t n, float alpha, float beta, float none) {
  const auto of = [=]<class V>(V s, V delta) { return Rule::of(s, delta, V(alpha), V(beta), V(none)); };
  each_several_blocks<f32>(g, n, of, run<f32>{from_output ? y : x}, run<f32>{d});
}

// The sigmoid is y / x, but for x = 0.
void silu_from_both(float* g, const float* x, const float* y, const float* d, size_t n, float, float, float) {
  const auto of = []<class V>(V in, V out, V delta) {
    const V s = select(in == V(0.0f), V(0.5f), out / in);
    return s * (in - out + one<V>()) * delta;
  };
  each_several_blocks<f32>(g, n, of, run<f32>{x}, run<f32>{y}, run<f32>{d});
}

using slopes = decltype(activation_gradients::from_input);
template <bool from_output, class... Rules> constexpr slopes add(slopes table) {
  ((table[Rules::code] = slope<Rules, from_output>), ...);
  return table;
}
template <bool from_output> constexpr slopes common() {
  return add<from_output, identity, relu, relu6, leaky_relu, linear, linear_with_bias, clamp>({});
}

template <class E> void widen(float* out, const void* in, size_t n) {
  each_block<f32>(out, n, [](lanes x) { return x; }, run<E>{static_cast<const typename E::type*>(in)});
}
template <class E> void write(void* out, const float* g, size_t n, bool accumulate) {
  auto* to = static_cast<typename E::type*>(out);
  if (accumulate) each_block<E>(to, n, [](lanes old, lanes x) { return old + x; }, run<E>{to}, run<f32>{g});
  else each_block<E>(to, n, [](lanes x) { return x; }, run<f32>{g});
}

// The sum of f over all elements. Its order depends on n alone.
template <class F, class... In> float sum_of(size_t n, F f, const In&... in) {
  lanes sums(0.0f);
  size_t i = 0;
  for (; n - i >= 8; i += 8) sums = sums + f(in.load(i)...);
  if (i < n) sums = sums + f(in.load(i, n - i)...);     // zeros follow the last element
  float four[8];
  (lower_halves(sums, sums) + upper_halves(sums, sums)).store(four);
  return (four[0] + four[2]) + (four[1] + four[3]);
}

float slope_sum(const float* x, const float* d, size_t n) {
  return sum_of(n, [](lanes a, lanes b) { return b * min(a, lanes(0.0f)); }, run<f32>{x}, run<f32>{d});
}

// --- Softmaxes -----------------------------------------------------------------------------------------------------

float sum(const float* x, size_t n) {
  return sum_of(n, [](lanes v) { return v; }, run<f32>{x});
}
float dot(const float* a, const float* b, size_t n) {
  return sum_of(n, [](lanes x, lanes y) { return x * y; }, run<f32>{a}, run<f32>{b});
}
float largest(const float* x, size_t n, float start) {       // NaNs apart
  lanes most(start);
  size_t i = 0;
  for (; n - i >= 8; i += 8) most = max(lanes::load(x + i), most);
  float each[8];
  most.store(each);
  float result = *std::max_element(each, each + 8);
  for (; i < n; ++i)
    if (x[i] > result) result = x[i];
  return result;
}
void exponentials(float* e, const float* x, float most, size_t n) {
  const auto of = [=]<class V>(V v) { return exp_below(v - V(most)); };
  if (n < lanes_of<several_lanes>) each_block<f32>(e, n, of, run<f32>{x});
  else each_several_blocks<f32>(e, n, of, run<f32>{x});
}

template <class E> const float* floats(const void* data, size_t first, size_t n, float* copies) {
  const auto* from = static_cast<const typename E::type*>(data) + first;
  if constexpr (std::is_same_v<E, f32>) return from;
  widen<E>(copies, from, n);
  return copies;
}

// One vector, computed in fp32 piece by piece. What concerns the whole of it is summed before anything is written, so
// every operand may be overwritten. A softmax that isn't given is formed anew for each pass over several pieces.
template <class E>
[[gnu::always_inline]] inline bool softmax_gradient(const activation_backward_operands& o, bool logarithm, size_t all) {
  constexpr size_t piece = 512;
  float e[piece], wide[piece], most = std::numeric_limits<float>::lowest(), scale = 1, total = 0;
  const auto each_piece = [&](auto f) {
    for (size_t i = 0; i < all; i += piece) f(i, std::min(piece, all - i));
  };
  if (!o.out) {
    each_piece([&](size_t i, size_t n) { most = largest(floats<E>(o.in, i, n, e), n, most); });
    each_piece([&](size_t i, size_t n) {
      exponentials(e, floats<E>(o.in, i, n, e), most, n);
      total += sum(e, n);
    });
    if (total != 0) scale = 1 / total;
  }
  const bool is_sound = o.out || total != 0;
  const auto softmax_of = [&](size_t i, size_t n) -> const float* {
    if (o.out) {
      const float* const y = floats<E>(o.out, i, n, e);
      if (!logarithm) return y;
      exponentials(e, y, 0, n);
      return e;
    }
    if (all > piece) exponentials(e, floats<E>(o.in, i, n, e), most, n);         // those of one piece are there
    const auto round = [](lanes x) { return std::is_same_v<E, b16> ? b16::round(x) : x; };
    each_block<f32>(e, n, [=](lanes x) { return round(round(x) * lanes(scale)); }, run<f32>{e});
    return e;
  };
  total = 0;                                         // of y * d, or of d
  const auto add = [&](const float* y, size_t i, size_t n) {
    const float* const d = floats<E>(o.out_delta, i, n, wide);
    total += logarithm ? sum(d, n) : dot(y, d, n);
  };
  const auto finish = [&](const float* y, size_t i, size_t n) {
    const run<f32> softmax{y}, d{floats<E>(o.out_delta, i, n, wide)};
    float g[piece];
    float* const to = o.in_delta_type == VELTDataTypeFloat32 && !o.accumulate ? static_cast<float*>(o.in_delta) + i : g;
    if (logarithm) each_block<f32>(to, n, [=](lanes a, lanes b) { return b - a * lanes(total); }, softmax, d);
    else each_block<f32>(to, n, [=](lanes a, lanes b) { return a * (b - lanes(total)); }, softmax, d);
    if (to != g) return;
    if (o.in_delta_type == VELTDataTypeFloat32) write<f32>(static_cast<float*>(o.in_delta) + i, g, n, o.accumulate);
    else if (o.in_delta_type == VELTDataTypeFloat16) write<f16>(static_cast<half*>(o.in_delta) + i, g, n, o.accumulate);
    else write<b16>(static_cast<bf16*>(o.in_delta) + i, g, n, o.accumulate);
  };
  if (all <= piece) {
    const float* const y = softmax_of(0, all);
    add(y, 0, all);
    finish(y, 0, all);
  } else {
    each_piece([&](size_t i, size_t n) { add(softmax_of(i, n), i, n); });
    each_piece([&](size_t i, size_t n) { finish(softmax_of(i, n), i, n); });
  }
  return is_sound;
}

template <class E>
bool softmax_gradients(activation_backward_operands o, const softmax_backward_rows& rows, bool logarithm, size_t n) {
  bool is_sound = true;
  const auto move = [](auto*& data, ptrdiff_t bytes) {
    using byte = std::conditional_t<std::is_const_v<std::remove_pointer_t<std::remove_reference_t<decltype(data)>>>,
                                    const std::byte, std::byte>;
    if (data) data = static_cast<byte*>(data) + bytes;
  };
  for (size_t row = 0; row < rows.count; ++row) {
    is_sound &= softmax_gradient<E>(o, logarithm, n);
    move(o.in, rows.forward), move(o.out, rows.forward), move(o.out_delta, rows.out_delta);
    move(o.in_delta, rows.in_delta);
  }
  return is_sound;
}

}  // namespace

constinit const activation_gradients activation_gradients_of = {
    add<false, absolute_x, sigmoid_x, tanh_x, scaled_tanh_x, tanh_shrink_x, sigmoid_hard_x, softplus_x, softsign_x,
        elu_x, selu_x, celu_x, clamped_relu_x, log_sigmoid_x, hard_shrink_x, soft_shrink_x, thresholded_relu_x,
        hard_swish_x, silu_x, gelu_approx_sigmoid_x, gelu_approx_tanh_x, erf_x, gelu_x>(common<false>()),
    add<true, sigmoid_y, tanh_y, scaled_tanh_y, sigmoid_hard_y, softplus_y, softsign_y, elu_y, selu_y, celu_y,
        clamped_relu_y, log_sigmoid_y, hard_shrink_y, soft_shrink_y, thresholded_relu_y>(common<true>()),
    silu_from_both,
    {widen<f32>, widen<f16>, widen<b16>},
    {write<f32>, write<f16>, write<b16>},
    slope_sum,
    {softmax_gradients<f32>, softmax_gradients<f16>, softmax_gradients<b16>}};

}  // namespace velt::VELT_ISA
