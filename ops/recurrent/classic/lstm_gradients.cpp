#include "ops/recurrent/classic/lstm_gradients.h"

#include "foundation/element.h"
#include "foundation/element_access.h"
#include "foundation/precise_sums.h"
#include "kernels/gemm/gemm.h"
#include "kernels/gemm/matrix.h"

#include <algorithm>

namespace velt {

void store_gradient(const VELTNDArrayDescriptor& out, size_t offset, const float* row, size_t n, bool accumulate) {
  if (!out.data) return;
  with_type(out.data_type, [&]<class T>(std::type_identity<T>) {
    T* const elements = static_cast<T*>(out.data) + offset;
    for (size_t i = 0; i < n; ++i)
      if constexpr (std::integral<T>)
        elements[i] = truncate_to<T>(accumulate ? static_cast<float>(elements[i]) + row[i] : row[i]);
      else if constexpr (!std::is_same_v<T, boolean>)
        elements[i] = from_float<T>(accumulate ? to_float(elements[i]) + row[i] : row[i]);
  });
}

namespace {

// Computes a weight gradient c, [sources, units]: the sum of source * delta over a range of rows.
int compute_gradient_product(const lstm_call& call, const float* deltas, const source_rows& sources, range rows,
                             const view& gradient) {
  const size_t n = rows.end - rows.begin;
  const view source_columns =
                 fp32_columns(sources.data + rows.begin * sources.stride, gradient.size[0], n, sources.stride),
             delta = fp32_columns(deltas + rows.begin * call.gates_stride(), call.units, n, call.gates_stride());
  return gemm_batch(source_columns, transposed(delta), gradient, {}, 1, 0, {}, call.threads);
}

// Computes a weight gradient of an integer type. It is accumulated and rounded step by step.
int accumulate_integer_gradient(const lstm_call& call, const lstm_matrix& out, const float* deltas,
                                const source_rows& sources, float* buffer) {
  const view product = fp32_columns(buffer, out.sources, out.units, out.sources);
  const size_t bytes = element_bytes(out.tensor.data_type);
  const auto for_each_element = [&](const auto& f) {
    for (size_t j = 0; j < out.units; ++j)
      for (size_t k = 0; k < out.sources; ++k)
        f(out.offset + j * out.tensor.stride[1] + k, buffer[j * out.sources + k]);
  };
  for_each_element(
      [&](size_t offset, float) { std::fill_n(static_cast<char*>(out.tensor.data) + offset * bytes, bytes, 0); });
  for (size_t t = 0; t < call.steps; ++t) {
    if (compute_gradient_product(call, deltas, sources, {call.first_row(t), call.first_row(t + 1)}, product)) return -1;
    for_each_element([&](size_t offset, float x) {
      ndarray_set_float(out.tensor, offset, ndarray_get_float(out.tensor, offset) + x);
    });
  }
  return 0;
}

}  // namespace

int store_weight_gradient(const lstm_call& call, const lstm_matrix& out, const float* deltas,
                          const source_rows& sources, float* buffer) {
  if (out.sources == 0) return 0;
  if (!is_gemm_float(gemm_type_index(out.tensor.data_type)))
    return accumulate_integer_gradient(call, out, deltas, sources, buffer);
  return compute_gradient_product(call, deltas, sources, {0, call.total_row_count()},
                                  transposed(view_for_gemm(out, nullptr)));
}

void store_bias_gradient(const lstm_call& call, const VELTNDArrayDescriptor& bias, lstm_sublayer sublayer,
                         const float* deltas, float* buffer) {
  const auto [out, offset] = find_bias(bias, sublayer);
  if (!out.data) return;
  if (!is_floating(out.data_type)) {
    std::fill_n(buffer, call.units, 0.0f);
    store_gradient(out, offset, buffer, call.units, false);
    for (size_t i = 0; i < call.total_row_count(); ++i)
      store_gradient(out, offset, deltas + i * call.gates_stride(), call.units, true);
    return;
  }
  for (size_t first = 0, n; first < call.units; first += n) {
    n = std::min(max_sums, call.units - first);
    float* const sums = buffer + first;
    accumulate_sums(sums, n, call.total_row_count(), [&](range rows) {
      for (size_t i = rows.begin; i < rows.end; ++i)
        for (size_t j = 0; j < n; ++j) sums[j] += deltas[i * call.gates_stride() + first + j];
    });
  }
  store_gradient(out, offset, buffer, call.units, false);
}

}  // namespace velt
