#include "kernels/recurrent/gru_gates.h"

#include "kernels/simd/bounded.h"
#include "kernels/simd/math.h"

#include <array>
#include <cmath>

namespace velt::VELT_ISA {
namespace {

// --- Activation functions of the gates ----------------------------------------------------------------

// Returns an approximation of the sigmoid, which is about 0 for NaN. The last elements of a row use the exact functions
// below instead.
lanes gate_sigmoid(lanes x) {
  constexpr float max_finite = 88.72284f;          // exp is infinite for larger arguments
  constexpr float min_normal = -87.336555f;        // exp is denormal for smaller arguments
  const lanes is_normal = (x & lanes(infinity)) != lanes(0.0f);
  const lanes clamped = min(max(x & is_normal, lanes(-max_finite)), lanes(-min_normal));
  return lanes(1.0f) / (exp_floor_clamped(-clamped) + lanes(1.0f));
}
lanes gate_tanh(lanes x) {
  const lanes sigmoid_2x = gate_sigmoid(x + x);
  return sigmoid_2x + sigmoid_2x - lanes(1.0f);
}
float gate_sigmoid(float x) { return 1 / (std::exp(-x) + 1); }
float gate_tanh(float x) { return std::tanh(x); }

// --- Passes: each computes one element of all outputs from those of all inputs --------------------------

// The indices of the inputs that `gru_pass` lists for `forward` and `training`.
struct cell_inputs { enum : size_t { input_z, input_r, input_e, recurrent_z, recurrent_r, recurrent_e, state }; };

template <class V> struct gate_values { V r, z, e; };
template <class V> gate_values<V> compute_gates(const V* inputs) {
  const V z = gate_sigmoid(inputs[cell_inputs::input_z] + inputs[cell_inputs::recurrent_z]);
  const V r = gate_sigmoid(inputs[cell_inputs::input_r] + inputs[cell_inputs::recurrent_r]);
  const V e = gate_tanh(inputs[cell_inputs::recurrent_e] * r + inputs[cell_inputs::input_e]);
  return {.r = r, .z = z, .e = e};
}

struct forward {
  static constexpr size_t input_count = gru_input_count(gru_pass::forward);
  static constexpr size_t output_count = gru_output_count(gru_pass::forward);
  template <class V> static std::array<V, output_count> compute(const V* inputs) {
    const auto [r, z, e] = compute_gates(inputs);
    return {inputs[cell_inputs::state] * z + (e - z * e)};
  }
};
struct forward_fp32 : forward {                  // the last elements of a row use another formula for the new state
  using forward::compute;
  static std::array<float, 1> compute(const float* inputs) {
    const auto [r, z, e] = compute_gates(inputs);
    return {(1 - z) * e + z * inputs[cell_inputs::state]};
  }
};
struct training {
  static constexpr size_t input_count = gru_input_count(gru_pass::training);
  static constexpr size_t output_count = gru_output_count(gru_pass::training);
  template <class V> static std::array<V, output_count> compute(const V* inputs) {
    const auto [r, z, e] = compute_gates(inputs);
    const V one_minus_z = V(1.0f) - z;
    return {one_minus_z * e + inputs[cell_inputs::state] * z, r, z, e, one_minus_z};
  }
};
struct update_backward {
  static constexpr size_t input_count = gru_input_count(gru_pass::update_backward);
  static constexpr size_t output_count = gru_output_count(gru_pass::update_backward);
  template <class V> static std::array<V, output_count> compute(const V* inputs) {
    const V e = inputs[0], z = inputs[1], state_delta = inputs[2], state = inputs[3];
    const V sigmoid_slope = (V(1.0f) - z) * z;
    return {sigmoid_slope * ((state - e) * state_delta)};
  }
};
struct reset_backward {
  static constexpr size_t input_count = gru_input_count(gru_pass::reset_backward);
  static constexpr size_t output_count = gru_output_count(gru_pass::reset_backward);
  template <class V> static std::array<V, output_count> compute(const V* inputs) {
    const V e = inputs[0], r = inputs[1], state_delta = inputs[2], one_minus_z = inputs[3], recurrent_e = inputs[4];
    const V tanh_slope = V(1.0f) - e * e, sigmoid_slope = (V(1.0f) - r) * r;
    const V delta_e = tanh_slope * (one_minus_z * state_delta);
    return {sigmoid_slope * (recurrent_e * delta_e), delta_e, r * delta_e};
  }
};

// --- Rows --------------------------------------------------------------------------------------------

// Computes a pass of a GRU cell for up to 8 elements, from element i on. `count` is the constant 8 for full vectors, so
// that the compiler omits the code for shorter ones.
template <class Pass, class Element, class Count>
[[gnu::always_inline]] inline void compute_vector(void* const* out, const void* const* in, size_t i, Count count) {
  using type = typename Element::type;
  lanes inputs[Pass::input_count];
  for (size_t k = 0; k < Pass::input_count; ++k) {
    const contiguous_reader<Element> row{static_cast<const type*>(in[k])};
    inputs[k] = count == 8 ? row.load(i) : row.load(i, count);
  }
  const auto outputs = Pass::compute(inputs);
  for (size_t k = 0; k < Pass::output_count; ++k)
    store_first_lanes<Element>(static_cast<type*>(out[k]) + i, outputs[k], static_cast<int64_t>(count));
}

template <class Pass, class Element> void compute_element(void* const* out, const void* const* in, size_t i) {
  using type = typename Element::type;
  float inputs[Pass::input_count];
  for (size_t k = 0; k < Pass::input_count; ++k) inputs[k] = to_float(static_cast<const type*>(in[k])[i]);
  const auto outputs = Pass::compute(inputs);
  for (size_t k = 0; k < Pass::output_count; ++k) static_cast<type*>(out[k])[i] = from_float<type>(outputs[k]);
}

// Computes a pass of a GRU cell for n elements. The last n % VectorMultiple elements are computed one by one.
template <class Pass, class Element, size_t VectorMultiple>
void compute_pass(void* const* out, const void* const* in, size_t n) {
  const size_t vector_end = n - n % VectorMultiple;
  size_t i = 0;
  for (; vector_end - i >= 8; i += 8) compute_vector<Pass, Element>(out, in, i, std::integral_constant<size_t, 8>{});
  if (i < vector_end) compute_vector<Pass, Element>(out, in, i, vector_end - i);
  for (i = vector_end; i < n; ++i) compute_element<Pass, Element>(out, in, i);
}

}  // namespace

// In the order of `gru_pass`.
constinit const gru_kernels gru_gates[4] = {
    {compute_pass<forward_fp32, f32, 4>, compute_pass<forward, f16, 4>},
    {compute_pass<training, f32, 4>, compute_pass<training, b16, 8>},
    {compute_pass<update_backward, f32, 4>, compute_pass<update_backward, b16, 8>},
    {compute_pass<reset_backward, f32, 4>, compute_pass<reset_backward, b16, 8>}};

}  // namespace velt::VELT_ISA
