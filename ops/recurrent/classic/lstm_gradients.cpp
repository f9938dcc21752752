#include "ops/recurrent/classic/lstm_gradients.h"

#include "foundation/element.h"
#include "foundation/element_access.h"
#include "foundation/precise_sums.h"
#include "kernels/gemm/gemm.h"
#include "kernels/gemm/matrix.h"

#include <algorithm>

namespace velt {

void write_gradient(const VELTNDArrayDescriptor& to, size_t offset, const float* row, size_t n, bool adds) {
  if (!to.data) return;
  with_type(to.data_type, [&]<class T>(std::type_identity<T>) {
    T* const at = static_cast<T*>(to.data) + offset;
    for (size_t i = 0; i < n; ++i)
      if constexpr (std::integral<T>) at[i] = truncate_to<T>(adds ? static_cast<float>(at[i]) + row[i] : row[i]);
      else if constexpr (!std::is_same_v<T, boolean>) at[i] = from_float<T>(adds ? to_float(at[i]) + row[i] : row[i]);
  });
}

namespace {

// c (sources x units) = the sum over `rows` of source times delta.
int multiply(const lstm_run& run, const float* deltas, const met_rows& sources, range rows, const view& c) {
  const size_t n = rows.end - rows.begin;
  const view met = float_columns(sources.data + rows.begin * sources.stride, c.size[0], n, sources.stride),
             delta = float_columns(deltas + rows.begin * run.gates_row(), run.units, n, run.gates_row());
  return gemm_batch(met, transposed(delta), c, {}, 1, 0, {}, run.threads);
}

// Every step adds to integers, and each sum is rounded.
int add_step_by_step(const lstm_run& run, const lstm_matrix& to, const float* deltas, const met_rows& sources,
                     float* memory) {
  const view product = float_columns(memory, to.sources, to.units, to.sources);
  const size_t bytes = element_bytes(to.tensor.data_type);
  const auto for_each_element = [&](const auto& f) {
    for (size_t j = 0; j < to.units; ++j)
      for (size_t k = 0; k < to.sources; ++k) f(to.first + j * to.tensor.stride[1] + k, memory[j * to.sources + k]);
  };
  for_each_element([&](size_t at, float) { std::fill_n(static_cast<char*>(to.tensor.data) + at * bytes, bytes, 0); });
  for (size_t t = 0; t < run.steps; ++t) {
    if (multiply(run, deltas, sources, {run.first_row(t), run.first_row(t + 1)}, product)) return -1;
    for_each_element([&](size_t at, float x) {
      ndarray_set_float(to.tensor, at, ndarray_get_float(to.tensor, at) + x);
    });
  }
  return 0;
}

}  // namespace

int write_weight_gradient(const lstm_run& run, const lstm_matrix& to, const float* deltas, const met_rows& sources,
                          float* memory) {
  if (to.sources == 0) return 0;
  if (!is_gemm_float(gemm_type_index(to.tensor.data_type))) return add_step_by_step(run, to, deltas, sources, memory);
  return multiply(run, deltas, sources, {0, run.all_rows()}, transposed(as_floats(to, nullptr)));
}

void write_bias_gradient(const lstm_run& run, const VELTNDArrayDescriptor& bias, lstm_place place, const float* deltas,
                         float* memory) {
  const auto [to, offset] = find_bias(bias, place);
  if (!to.data) return;
  if (!is_floating(to.data_type)) {
    std::fill_n(memory, run.units, 0.0f);
    write_gradient(to, offset, memory, run.units, false);
    for (size_t i = 0; i < run.all_rows(); ++i)
      write_gradient(to, offset, deltas + i * run.gates_row(), run.units, true);
    return;
  }
  for (size_t first = 0, n; first < run.units; first += n) {
    n = std::min(max_sums, run.units - first);
    float* const sums = memory + first;
    accumulate_sums(sums, n, run.all_rows(), [&](range rows) {
      for (size_t i = rows.begin; i < rows.end; ++i)
        for (size_t j = 0; j < n; ++j) sums[j] += deltas[i * run.gates_row() + first + j];
    });
  }
  write_gradient(to, offset, memory, run.units, false);
}

}  // namespace velt
