#include "kernels/recurrent/gru_gates.h"

#include "kernels/simd/bounded.h"
#include "kernels/simd/math.h"

#include <array>
#include <cmath>

namespace velt::VELT_ISA {
namespace {

// --- Activation functions of the gates ----------------------------------------------------------------

// Approximate sigmoid, which returns about 0 for NaN. The last elements of a row use the exact functions below instead.
lanes gate_sigmoid(lanes x) {
  const lanes is_normal = (x & lanes(infinity)) != lanes(0.0f);
  x = min(max(x & is_normal, lanes(-88.72284f)), lanes(87.336555f));
  return lanes(1.0f) / (exp_floor_core(-x) + lanes(1.0f));
}
lanes gate_tanh(lanes x) {
  const lanes s = gate_sigmoid(x + x);
  return s + s - lanes(1.0f);
}
float gate_sigmoid(float x) { return 1 / (std::exp(-x) + 1); }
float gate_tanh(float x) { return std::tanh(x); }

// --- Passes: each computes one element of all outputs from those of all inputs --------------------------

struct gates { enum : size_t { input_z, input_r, input_e, recurrent_z, recurrent_r, recurrent_e, state }; };

template <class V> struct gate_values { V r, z, e; };
template <class V> gate_values<V> compute_gates(const V* x) {
  const V z = gate_sigmoid(x[gates::input_z] + x[gates::recurrent_z]),
          r = gate_sigmoid(x[gates::input_r] + x[gates::recurrent_r]);
  return {r, z, gate_tanh(x[gates::recurrent_e] * r + x[gates::input_e])};
}

struct forward {
  static constexpr size_t input_count = 7, output_count = 1;
  template <class V> static std::array<V, 1> compute(const V* x) {
    const auto [r, z, e] = compute_gates(x);
    return {x[gates::state] * z + (e - z * e)};
  }
};
// For the last elements of a row, the new state is computed by another formula.
struct forward_fp32 : forward {                  // the last elements of a row use another formula for the new state
  using forward::compute;
  static std::array<float, 1> compute(const float* x) {
    const auto [r, z, e] = compute_gates(x);
    return {(1 - z) * e + z * x[gates::state]};
  }
};
struct training {
  static constexpr size_t input_count = 7, output_count = 5;
  template <class V> static std::array<V, 5> compute(const V* x) {
    const auto [r, z, e] = compute_gates(x);
    const V one_minus_z = V(1.0f) - z;
    return {one_minus_z * e + x[gates::state] * z, r, z, e, one_minus_z};
  }
};
struct update_backward {
  static constexpr size_t input_count = 4, output_count = 1;
  template <class V> static std::array<V, 1> compute(const V* x) {
    const V e = x[0], z = x[1], delta = x[2], state = x[3];
    return {((V(1.0f) - z) * z) * ((state - e) * delta)};
  }
};
struct reset_backward {
  static constexpr size_t input_count = 5, output_count = 3;
  template <class V> static std::array<V, 3> compute(const V* x) {
    const V e = x[0], r = x[1], delta = x[2], one_minus_z = x[3], recurrent_e = x[4];
    const V delta_e = (V(1.0f) - e * e) * (one_minus_z * delta);
    return {((V(1.0f) - r) * r) * (recurrent_e * delta_e), delta_e, r * delta_e};
  }
};

// --- Rows --------------------------------------------------------------------------------------------

// Computes a part of the cell for n elements. The last n % ScalarTail elements are computed one by one.
template <class Pass, class Element, size_t ScalarTail>
void compute_pass(void* const* out, const void* const* in, size_t n) {
  using type = typename Element::type;
  const auto input = [&](size_t k) { return static_cast<const type*>(in[k]); };
  const auto output = [&](size_t k) { return static_cast<type*>(out[k]); };
  const size_t vector_end = n - n % ScalarTail;
  size_t i = 0;
  for (size_t count; i < vector_end; i += count) {
    count = std::min<size_t>(8, vector_end - i);
    lanes x[Pass::input_count];
    for (size_t k = 0; k < Pass::input_count; ++k) {
      const contiguous<Element> row{input(k)};
      x[k] = count == 8 ? row.load(i) : row.load(i, count);
    }
    const auto y = Pass::compute(x);
    for (size_t k = 0; k < Pass::output_count; ++k)
      store_first_lanes<Element>(output(k) + i, y[k], static_cast<int64_t>(count));
  }
  for (; i < n; ++i) {
    float x[Pass::input_count];
    for (size_t k = 0; k < Pass::input_count; ++k) x[k] = to_float(input(k)[i]);
    const auto y = Pass::compute(x);
    for (size_t k = 0; k < Pass::output_count; ++k) output(k)[i] = from_float<type>(y[k]);
  }
}

}  // namespace

constinit const gru_kernels gru_gates[4] = {
    {compute_pass<forward_fp32, f32, 4>, compute_pass<forward, f16, 4>},
    {compute_pass<training, f32, 4>, compute_pass<training, b16, 8>},
    {compute_pass<update_backward, f32, 4>, compute_pass<update_backward, b16, 8>},
    {compute_pass<reset_backward, f32, 4>, compute_pass<reset_backward, b16, 8>}};

}  // namespace velt::VELT_ISA
