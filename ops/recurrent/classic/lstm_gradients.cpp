#include "ops/recurrent/classic/lstm_gradients.h"

#include "foundation/element.h"
#include "foundation/element_access.h"
#include "foundation/precise_sums.h"
#include "kernels/gemm/gemm.h"
#include "kernels/gemm/matrix.h"

#include <algorithm>

namespace velt {

void store_gradient(const VELTNDArrayDescriptor& gradient, size_t offset, const float* values, size_t count,
                    bool accumulate) {
  if (!gradient.data) return;
  dispatch_by_type(gradient.data_type, [&]<class T>(std::type_identity<T>) {
    T* const elements = static_cast<T*>(gradient.data) + offset;
    for (size_t i = 0; i < count; ++i)
      if constexpr (std::integral<T>)
        elements[i] = truncate_to<T>(accumulate ? static_cast<float>(elements[i]) + values[i] : values[i]);
      else if constexpr (!std::is_same_v<T, boolean>)
        elements[i] = from_float<T>(accumulate ? to_float(elements[i]) + values[i] : values[i]);
  });
}

namespace {

// Computes a weight gradient with the shape [inputs, units]: the sum of input * delta over a range of rows.
int compute_gradient_product(const lstm_call& call, const float* deltas, const input_rows& inputs, range rows,
                             const view& gradient) {
  const size_t row_count = rows.end - rows.begin;
  const view input_columns =
                 fp32_columns(inputs.data + rows.begin * inputs.stride, gradient.size[0], row_count, inputs.stride),
             delta =
                 fp32_columns(deltas + rows.begin * call.gates_stride(), call.units, row_count, call.gates_stride());
  return gemm_batch(input_columns, transposed(delta), gradient, {}, 1, 0, {}, call.threads);
}

// Computes a weight gradient of an integer type. It is accumulated and rounded step by step.
int accumulate_integer_gradient(const lstm_call& call, const lstm_matrix& weight_gradient, const float* deltas,
                                const input_rows& inputs, float* buffer) {
  const view product =
      fp32_columns(buffer, weight_gradient.input_count, weight_gradient.units, weight_gradient.input_count);
  const size_t element_size = element_bytes(weight_gradient.tensor.data_type);
  const auto for_each_element = [&](const auto& process_element) {
    for (size_t j = 0; j < weight_gradient.units; ++j)
      for (size_t k = 0; k < weight_gradient.input_count; ++k)
        process_element(weight_gradient.offset + j * weight_gradient.tensor.stride[1] + k,
                        buffer[j * weight_gradient.input_count + k]);
  };
  for_each_element([&](size_t offset, float) {
    std::fill_n(static_cast<char*>(weight_gradient.tensor.data) + offset * element_size, element_size, 0);
  });
  for (size_t step = 0; step < call.steps; ++step) {
    if (compute_gradient_product(call, deltas, inputs, {call.first_row(step), call.first_row(step + 1)}, product))
      return -1;
    for_each_element([&](size_t offset, float x) {
      ndarray_set_float(weight_gradient.tensor, offset, ndarray_get_float(weight_gradient.tensor, offset) + x);
    });
  }
  return 0;
}

}  // namespace

int store_weight_gradient(const lstm_call& call, const lstm_matrix& weight_gradient, const float* deltas,
                          const input_rows& inputs, float* buffer) {
  if (weight_gradient.input_count == 0) return 0;
  if (!is_gemm_float(gemm_type_index(weight_gradient.tensor.data_type)))
    return accumulate_integer_gradient(call, weight_gradient, deltas, inputs, buffer);
  return compute_gradient_product(call, deltas, inputs, {0, call.total_row_count()},
                                  transposed(view_for_gemm(weight_gradient, nullptr)));
}

void store_bias_gradient(const lstm_call& call, const VELTNDArrayDescriptor& bias, lstm_sublayer sublayer,
                         const float* deltas, float* buffer) {
  const auto [bias_gradient, offset] = find_bias(bias, sublayer);
  if (!bias_gradient.data) return;
  if (!is_floating(bias_gradient.data_type)) {
    std::fill_n(buffer, call.units, 0.0f);
    store_gradient(bias_gradient, offset, buffer, call.units, false);
    for (size_t i = 0; i < call.total_row_count(); ++i)
      store_gradient(bias_gradient, offset, deltas + i * call.gates_stride(), call.units, true);
    return;
  }
  for (size_t first_unit = 0, unit_count; first_unit < call.units; first_unit += unit_count) {
    unit_count = std::min(max_sums, call.units - first_unit);
    float* const sums = buffer + first_unit;
    accumulate_sums(sums, unit_count, call.total_row_count(), [&](range rows) {
      for (size_t i = rows.begin; i < rows.end; ++i)
        for (size_t j = 0; j < unit_count; ++j) sums[j] += deltas[i * call.gates_stride() + first_unit + j];
    });
  }
  store_gradient(bias_gradient, offset, buffer, call.units, false);
}

}  // namespace velt
