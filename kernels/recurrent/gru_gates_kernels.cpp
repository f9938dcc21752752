#include "kernels/recurrent/gru_gates.h"

#include "kernels/simd/bounded.h"
#include "kernels/simd/math.h"

#include <array>
#include <cmath>

namespace velt::VELT_ISA {
namespace {

// --- The functions of gates --------------------------------------------------------------------------

// 0 for NaN. The last elements of a row get the exact functions instead.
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

// --- Passes: from the elements of all rows that are read to those that are written ----------------------

struct gates { enum : size_t { input_u, input_r, input_e, recurrent_u, recurrent_r, recurrent_e, state }; };

template <class V> struct opened { V r, z, e; };
template <class V> opened<V> open_gates(const V* x) {
  const V z = gate_sigmoid(x[gates::input_u] + x[gates::recurrent_u]),
          r = gate_sigmoid(x[gates::input_r] + x[gates::recurrent_r]);
  return {r, z, gate_tanh(x[gates::recurrent_e] * r + x[gates::input_e])};
}

struct forward {
  static constexpr size_t reads = 7, writes = 1;
  template <class V> static std::array<V, 1> compute(const V* x) {
    const auto [r, z, e] = open_gates(x);
    return {x[gates::state] * z + (e - z * e)};
  }
};
struct forward_fp32 : forward {                  // whose last elements are blended in another way
  using forward::compute;
  static std::array<float, 1> compute(const float* x) {
    const auto [r, z, e] = open_gates(x);
    return {(1 - z) * e + z * x[gates::state]};
  }
};
struct training {
  static constexpr size_t reads = 7, writes = 5;
  template <class V> static std::array<V, 5> compute(const V* x) {
    const auto [r, z, e] = open_gates(x);
    const V rest = V(1.0f) - z;
    return {rest * e + x[gates::state] * z, r, z, e, rest};
  }
};
struct update_backward {
  static constexpr size_t reads = 4, writes = 1;
  template <class V> static std::array<V, 1> compute(const V* x) {
    const V e = x[0], z = x[1], delta = x[2], state = x[3];
    return {((V(1.0f) - z) * z) * ((state - e) * delta)};
  }
};
struct reset_backward {
  static constexpr size_t reads = 5, writes = 3;
  template <class V> static std::array<V, 3> compute(const V* x) {
    const V e = x[0], r = x[1], delta = x[2], rest = x[3], recurrent = x[4];
    const V candidate = (V(1.0f) - e * e) * (rest * delta);
    return {((V(1.0f) - r) * r) * (recurrent * candidate), candidate, r * candidate};
  }
};

// --- Rows --------------------------------------------------------------------------------------------

// The last n % Single elements are computed one by one.
template <class Pass, class Element, size_t Single> void run_rows(void* const* out, const void* const* in, size_t n) {
  using type = typename Element::type;
  const auto from = [&](size_t k) { return static_cast<const type*>(in[k]); };
  const auto to = [&](size_t k) { return static_cast<type*>(out[k]); };
  const size_t whole = n - n % Single;
  size_t i = 0;
  for (size_t count; i < whole; i += count) {
    count = std::min<size_t>(8, whole - i);
    lanes x[Pass::reads];
    for (size_t k = 0; k < Pass::reads; ++k) {
      const contiguous<Element> row{from(k)};
      x[k] = count == 8 ? row.load(i) : row.load(i, count);
    }
    const auto y = Pass::compute(x);
    for (size_t k = 0; k < Pass::writes; ++k) store_first<Element>(to(k) + i, y[k], static_cast<int64_t>(count));
  }
  for (; i < n; ++i) {
    float x[Pass::reads];
    for (size_t k = 0; k < Pass::reads; ++k) x[k] = to_float(from(k)[i]);
    const auto y = Pass::compute(x);
    for (size_t k = 0; k < Pass::writes; ++k) to(k)[i] = from_float<type>(y[k]);
  }
}

}  // namespace

constinit const gru_kernels gru_gates[4] = {{run_rows<forward_fp32, f32, 4>, run_rows<forward, f16, 4>},
                                            {run_rows<training, f32, 4>, run_rows<training, b16, 8>},
                                            {run_rows<update_backward, f32, 4>, run_rows<update_backward, b16, 8>},
                                            {run_rows<reset_backward, f32, 4>, run_rows<reset_backward, b16, 8>}};

}  // namespace velt::VELT_ISA
