// Slopes of the activation functions: from the forward input x or the forward output y, times the gradient d of the
// output. a and b are alpha and beta; `none` stands where there is no slope.
#include "kernels/activation/kernel_tables.h"
#include "kernels/simd/each_block.h"
#include "kernels/simd/math.h"
#include "kernels/simd/shuffle.h"

namespace velt::VELT_ISA {
namespace {

template <class V> V between(V low, V x, V high) { return (low < x) & (x < high); }

// Of z * sigmoid(z), without d.
template <class V> V silu_slope(V z, V s) { return s * ((V(1.0f) - s) * z + V(1.0f)); }

// For functions whose gradient needs no input. The first ones find the same there.
template <int code, class V> V slope_at_output(V y, V d, V a, V b, V none) {
  const V zero(0.0f), one(1.0f);
  switch (code) {
    case VELTActivationFunctionReLU: return select(y > zero, d, none);
    case VELTActivationFunctionReLU6: return select(between(zero, y, V(6.0f)), d, none);
    case VELTActivationFunctionLeakyReLU: return select(y > zero, d, a * d);
    case VELTActivationFunctionLinear:
    case VELTActivationFunctionLinearWithBias: return a * d;
    case VELTActivationFunctionClamp: return select((y <= a) | (y >= b) | is_nan(y), none, d);   // a NaN bounds nothing

    case VELTActivationFunctionSigmoid: return y * (one - y) * d;
    case VELTActivationFunctionTanh: return (one - y * y) * d;
    case VELTActivationFunctionScaledTanh: return a * b * (one - y * y / (a * a)) * d;
    case VELTActivationFunctionSigmoidHard: return select(between(zero, y, one), a * d, none);
    case VELTActivationFunctionSoftplus: return a * b * (one - exp(-y / a)) * d;
    case VELTActivationFunctionSoftsign: return (one - abs(y)) * (one - abs(y)) * d;
    case VELTActivationFunctionELU: return select(y > zero, d, (y + a) * d);
    case VELTActivationFunctionSELU: return select(y > zero, V(1.050701f) * d, (y + V(1.7580993f)) * d);
    case VELTActivationFunctionCELU: return select(has_sign(y), (y / a + one) * d, d);
    case VELTActivationFunctionClampedReLU: return select(y >= b, none, select(y > zero, d, a * d));
    case VELTActivationFunctionLogSigmoid: return (one - exp(y)) * d;
    case VELTActivationFunctionHardShrink:
    case VELTActivationFunctionSoftShrink: return select(y != zero, d, none);
    case VELTActivationFunctionThresholdedReLU: return select(y != b, d, none);
    default: return d;
  }
}

template <int code, class V> V slope_at_input(V x, V d, V a, V b, V none) {
  const V zero(0.0f), one(1.0f);
  switch (code) {
    case VELTActivationFunctionAbs: return select(x == zero, none, select(x > zero, d, -d));
    case VELTActivationFunctionSigmoid: return slope_at_output<code>(sigmoid(x), d, a, b, none);
    case VELTActivationFunctionTanh: return slope_at_output<code>(tanh(x), d, a, b, none);
    case VELTActivationFunctionScaledTanh: {
      const V t = tanh(b * x);
      return a * b * (one - t * t) * d;
    }
    case VELTActivationFunctionTanhShrink: {
      const V t = tanh(x);
      return t * t * d;
    }
    case VELTActivationFunctionSigmoidHard: {
      // The ends of the slope change places where alpha is negative.
      const V left = -b / a, right = (one - b) / a;
      return select(between(min(left, right), x, max(left, right)), a * d, none);
    }
    case VELTActivationFunctionSoftplus: return a * b * d / (exp(-b * x) + one);
    case VELTActivationFunctionSoftsign: return d / ((one + abs(x)) * (one + abs(x)));
    case VELTActivationFunctionELU: return select(x > zero, d, a * exp(x) * d);
    case VELTActivationFunctionSELU: return V(1.050701f) * select(x > zero, d, V(1.6732632f) * exp(x) * d);
    case VELTActivationFunctionCELU: return select(has_sign(x), exp(x / a) * d, d);
    case VELTActivationFunctionClampedReLU:
      return select(select(x > zero, x, a * x) >= b, none, select(x > zero, d, a * d));
    case VELTActivationFunctionLogSigmoid: return (one - sigmoid(x)) * d;
    case VELTActivationFunctionHardShrink:
    case VELTActivationFunctionSoftShrink: return select(abs(x) > abs(a), d, none);
    case VELTActivationFunctionThresholdedReLU: return select(x > a, d, none);
    case VELTActivationFunctionHardSwish:
      return select(x <= V(-3.0f), none, select(x >= V(3.0f), d, (V(0.33333334f) * x + V(0.5f)) * d));
    case VELTActivationFunctionSiLU: return silu_slope(x, sigmoid(x)) * d;
    case VELTActivationFunctionGELUApproxSigmoid: return silu_slope(V(1.702f) * x, sigmoid(V(1.702f) * x)) * d;
    case VELTActivationFunctionGELUApproxTanh: {
      const V x2 = x * x, m = tanh(a * x * (one + b * x2));
      const V inner = (V(1.5f) * b * x2 + V(0.5f)) * (a * x * (one - m * m));
      return (inner + V(0.5f) * m + V(0.5f)) * d;
    }
    case VELTActivationFunctionErf: return exp_below(-(x * x)) * V(1.1283792f) * d;
    case VELTActivationFunctionGELU: {
      const V density = exp_below(x * x * V(-0.5f)) * V(0.3989423f);
      return (density * x + V(0.5f) * erfc(V(-0.70710677f) * x)) * d;
    }
    default: return slope_at_output<code>(x, d, a, b, none);
  }
}

template <int code, bool from_output>
void slope(float* g, const float* x, const float* y, const float* d, size_t n, float alpha, float beta, float none) {
  const auto of = [=]<class V>(V s, V delta) {
    if constexpr (from_output) return slope_at_output<code>(s, delta, V(alpha), V(beta), V(none));
    else return slope_at_input<code>(s, delta, V(alpha), V(beta), V(none));
  };
  each_several_blocks<f32>(g, n, of, run<f32>{from_output ? y : x}, run<f32>{d});
}
template <bool from_output> constexpr auto slopes =
    by_code<activation_gradients::gradient>([](auto code) -> activation_gradients::gradient {
      if constexpr (is_elementwise(code) && !(from_output && activation_functions[code].gradient_needs_input))
        return slope<code, from_output>;
      return nullptr;
    });

// The sigmoid is y / x, but for x = 0.
void silu_from_both(float* g, const float* x, const float* y, const float* d, size_t n, float, float, float) {
  const auto of = []<class V>(V in, V out, V delta) {
    const V s = select(in == V(0.0f), V(0.5f), out / in);
    return s * (in - out + V(1.0f)) * delta;
  };
  each_several_blocks<f32>(g, n, of, run<f32>{x}, run<f32>{y}, run<f32>{d});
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
    slopes<false>,
    slopes<true>,
    silu_from_both,
    {widen<f32>, widen<f16>, widen<b16>},
    {write<f32>, write<f16>, write<b16>},
    slope_sum,
    {softmax_gradients<f32>, softmax_gradients<f16>, softmax_gradients<b16>}};

}  // namespace velt::VELT_ISA
