// Slopes of the activation functions: from the forward input x or the forward output y, times the gradient d of the
// output. a and b are alpha and beta; `none` stands where there is no slope.
#include "kernels/activation/kernel_tables.h"
#include "kernels/activation/softmax_steps.h"
#include "kernels/simd/elementwise.h"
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
    case VELTActivationFunctionIdentity: return d;
  }
  miss_activation_function();
  return d;
}

template <int code, class V> V slope_at_input(V x, V d, V a, V b, V none) {
  const V zero(0.0f), one(1.0f);
  switch (code) {
    case VELTActivationFunctionAbs: return select(x == zero, none, select(x > zero, d, -d));
    case VELTActivationFunctionSigmoid: return slope_at_output<VELTActivationFunctionSigmoid>(sigmoid(x), d, a, b, none);
    case VELTActivationFunctionTanh: return slope_at_output<VELTActivationFunctionTanh>(tanh(x), d, a, b, none);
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
  }
  if constexpr (!activation_functions[code].gradient_needs_input) return slope_at_output<code>(x, d, a, b, none);
  miss_activation_function();
  return d;
}

template <int code, bool from_output>
void slope(float* g, const float* x, const float* y, const float* d, size_t n, float alpha, float beta, float none) {
  const auto of = [=]<class V>(V s, V delta) {
    if constexpr (from_output) return slope_at_output<code>(s, delta, V(alpha), V(beta), V(none));
    else return slope_at_input<code>(s, delta, V(alpha), V(beta), V(none));
  };
  transform_unrolled_blocks<f32>(g, n, of, contiguous<f32>{from_output ? y : x}, contiguous<f32>{d});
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
  transform_unrolled_blocks<f32>(g, n, of, contiguous<f32>{x}, contiguous<f32>{y}, contiguous<f32>{d});
}

template <class E> void widen(float* out, const void* in, size_t n) {
  transform_blocks<f32>(out, n, [](lanes x) { return x; }, contiguous<E>{static_cast<const typename E::type*>(in)});
}
template <class E> void write(void* out, const float* g, size_t n, bool accumulate) {
  auto* to = static_cast<typename E::type*>(out);
  if (accumulate)
    transform_blocks<E>(to, n, [](lanes old, lanes x) { return old + x; }, contiguous<E>{to}, contiguous<f32>{g});
  else transform_blocks<E>(to, n, [](lanes x) { return x; }, contiguous<f32>{g});
}

// The sum of f over all elements, 512 at a time. Its order depends on n alone.
template <class F, class... In> float sum_of(size_t n, F f, const In&... in) {
  float total = 0;
  for (size_t i = 0, end; i < n; i = end) {
    end = std::min<size_t>(n, i + 512);
    lanes sums(0.0f);
    for (; end - i >= 8; i += 8) sums = sums + f(in.load(i)...);
    if (i < end) sums = sums + f(in.load(i, end - i)...);     // zeros follow the last element
    float four[8];
    (lower_halves(sums, sums) + upper_halves(sums, sums)).store(four);
    total += (four[0] + four[2]) + (four[1] + four[3]);
  }
  return total;
}

// A call of its own: as a part of others it would be slower.
[[gnu::noinline]] float slope_sum(const float* x, const float* d, size_t n) {
  return sum_of(n, [](lanes a, lanes b) { return b * min(a, lanes(0.0f)); }, contiguous<f32>{x}, contiguous<f32>{d});
}

void with_slopes(float* g, const float* x, const float* d, size_t n, size_t length, const float* slopes,
                 double* deltas) {
  float repeated[gradient_piece + 8];
  if (length == 1) {
    for (size_t i = 0; deltas && i < n; ++i) deltas[i] += static_cast<double>(d[i] * (x[i] < 0 ? x[i] : 0));
  } else {
    for (size_t i = 0; i < n; i += length, ++slopes) {
      for (size_t k = 0; k < length; k += 8) lanes(*slopes).store(repeated + i + k);
      if (deltas) *deltas++ += static_cast<double>(slope_sum(x + i, d + i, length));
    }
    slopes = repeated;
  }
  if (!g) return;
  transform_blocks<f32>(g, n, [](lanes x, lanes d, lanes a) {
    return slope_at_output<VELTActivationFunctionLeakyReLU>(x, d, a, a, a);
  }, contiguous<f32>{x}, contiguous<f32>{d}, contiguous<f32>{slopes});
}

// --- Softmaxes -----------------------------------------------------------------------------------------------------

void exponentials_of(float* e, const float* x, float most, size_t n) {
  const auto of = [=]<class V>(V v) { return exp_below(v - V(most)); };
  if (n < lane_count<unrolled_lanes>) transform_blocks<f32>(e, n, of, contiguous<f32>{x});
  else transform_unrolled_blocks<f32>(e, n, of, contiguous<f32>{x});
}

// False when the exponentials vanish; they stay then.
bool softmax_of(float* y, const float* x, size_t n) {
  largest of_all;
  of_all.add_row(contiguous<f32>{x}, n);
  exponentials_of(y, x, of_all.value(), n);
  const float sum = sum_of(n, [](lanes e) { return e; }, contiguous<f32>{y});
  if (sum != 0) transform_blocks<f32>(y, n, [=](lanes e) { return e * lanes(1 / sum); }, contiguous<f32>{y});
  return sum != 0;
}

// What concerns the whole of a vector is known before anything of it is written, so every operand may be overwritten.
template <bool logarithm>
bool softmax_gradients(const activation_backward_operands& first, const softmax_backward_rows& rows, size_t n,
                       float* scratch) {
  const auto *forward = static_cast<const float*>(first.out ? first.out : first.in),
             *out_delta = static_cast<const float*>(first.out_delta);
  auto* in_delta = static_cast<float*>(first.in_delta);
  bool is_sound = true;
  for (size_t row = 0; row < rows.count; ++row) {
    if (!first.out) is_sound &= softmax_of(scratch, forward, n);
    else if (logarithm) exponentials_of(scratch, forward, 0, n);
    const contiguous<f32> y{first.out && !logarithm ? forward : scratch}, d{out_delta}, old{in_delta};
    const lanes sum = logarithm ? sum_of(n, [](lanes d) { return d; }, d)
                                : sum_of(n, [](lanes y, lanes d) { return y * d; }, y, d);
    const auto gradient = [=](lanes y, lanes d) { return logarithm ? d - y * sum : y * (d - sum); };
    if (!first.accumulate) transform_blocks<f32>(in_delta, n, gradient, y, d);
    else transform_blocks<f32>(in_delta, n, [=](lanes y, lanes d, lanes old) { return old + gradient(y, d); }, y, d,
                               old);
    forward += rows.forward, out_delta += rows.out_delta, in_delta += rows.in_delta;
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
    with_slopes,
    {softmax_gradients<false>, softmax_gradients<true>}};

}  // namespace velt::VELT_ISA
