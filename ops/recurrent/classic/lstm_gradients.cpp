#include "ops/recurrent/classic/lstm_gradients.h"

#include "foundation/element.h"
#include "foundation/element_access.h"
#include "foundation/precise_sums.h"
#include "kernels/gemm/gemm.h"
#include "kernels/gemm/matrix.h"

#include <algorithm>

namespace velt {

namespace {

template <class T> float gradient_to_float(T x) {
  if constexpr (std::integral<T>) return static_cast<float>(x);
  else return to_float(x);
}
template <class T> T float_to_gradient(float x) {
  if constexpr (std::integral<T>) return truncate_to<T>(x);
  else return from_float<T>(x);
}

template <class T> void update_elements(T* elements, const float* values, size_t count, gradient_update update) {
  const bool accumulates = update == gradient_update::accumulate;
  for (size_t i = 0; i < count; ++i) {
    const float x = accumulates ? gradient_to_float(elements[i]) + values[i] : values[i];
    elements[i] = float_to_gradient<T>(x);
  }
}

}  // namespace

void store_gradient(const VELTNDArrayDescriptor& gradient, size_t offset, const float* values, size_t count,
                    gradient_update update) {
  if (!gradient.data) return;
  dispatch_by_type(gradient.data_type, [&]<class T>(std::type_identity<T>) {
    if constexpr (!std::is_same_v<T, boolean>)
      update_elements(static_cast<T*>(gradient.data) + offset, values, count, update);
  });
}

namespace {

// Computes a weight gradient with the shape [inputs, units]: the sum of input * delta over a range of rows.
int compute_gradient_product(const lstm_call& call, const float* deltas, const input_rows& inputs, range rows,
                             const view& gradient) {
  const size_t row_count = rows.size(), input_count = gradient.size[0];
  const view input_columns =
      fp32_columns(inputs.data + rows.begin * inputs.stride, input_count, row_count, inputs.stride);
  const view delta_columns =
      fp32_columns(deltas + rows.begin * call.gates_stride(), call.units, row_count, call.gates_stride());
  return gemm(input_columns, transposed(delta_columns), gradient, {.threads = call.threads});
}

void clear_integer_gradient(const lstm_matrix& gradient) {
  const size_t row_bytes = gradient.input_count * element_bytes(gradient.tensor.data_type);
  for (size_t unit = 0; unit < gradient.units; ++unit) {
    const size_t row_offset = gradient.offset + unit * gradient.tensor.stride[1];
    std::fill_n(element_ptr(gradient.tensor, row_offset), row_bytes, std::byte{0});
  }
}

// Adds a packed matrix [units, inputs] to a gradient, and rounds the sums.
void add_to_integer_gradient(const lstm_matrix& gradient, const float* addend) {
  for (size_t unit = 0; unit < gradient.units; ++unit) {
    const size_t row_offset = gradient.offset + unit * gradient.tensor.stride[1];
    const float* const addend_row = addend + unit * gradient.input_count;
    for (size_t i = 0; i < gradient.input_count; ++i) {
      const float old_value = ndarray_get_float(gradient.tensor, row_offset + i);
      ndarray_set_float(gradient.tensor, row_offset + i, old_value + addend_row[i]);
    }
  }
}

// Computes a weight gradient of an integer type. It is accumulated and rounded step by step. `buffer` holds the
// gradient of a step.
int accumulate_integer_gradient(const lstm_call& call, const lstm_matrix& weight_gradient, const float* deltas,
                                const input_rows& inputs, float* buffer) {
  const view step_gradient =
      fp32_columns(buffer, weight_gradient.input_count, weight_gradient.units, weight_gradient.input_count);
  clear_integer_gradient(weight_gradient);
  for (size_t step = 0; step < call.steps; ++step) {
    const range rows = {call.first_row(step), call.first_row(step + 1)};
    if (compute_gradient_product(call, deltas, inputs, rows, step_gradient) != 0) return -1;
    add_to_integer_gradient(weight_gradient, buffer);
  }
  return 0;
}

// Sums the rows of `deltas` for at most `max_sums` units.
void sum_delta_rows(const lstm_call& call, const float* deltas, range units, float* sums) {
  const size_t unit_count = units.size();
  accumulate_sums(sums, unit_count, call.total_row_count(), [&](range rows) {
    for (size_t row = rows.begin; row < rows.end; ++row) {
      const float* const row_deltas = deltas + row * call.gates_stride() + units.begin;
      for (size_t i = 0; i < unit_count; ++i) sums[i] += row_deltas[i];
    }
  });
}

}  // namespace

int store_weight_gradient(const lstm_call& call, const lstm_matrix& weight_gradient, const float* deltas,
                          const input_rows& inputs, float* buffer) {
  if (weight_gradient.input_count == 0) return 0;
  if (!is_gemm_float(gemm_type_index(weight_gradient.tensor.data_type)))
    return accumulate_integer_gradient(call, weight_gradient, deltas, inputs, buffer);
  const view gradient = transposed(view_for_gemm(weight_gradient, nullptr));  // needs no buffer for these types
  return compute_gradient_product(call, deltas, inputs, {0, call.total_row_count()}, gradient);
}

// Stores the gradient of a gate's bias: the sum of the gate's gradients over all sequences of all steps. Each of them
// has a row of `call.units` values in `deltas`, and rows are `gates_stride()` floats apart, since the other gates are
// stored between them. `buffer` holds the sums.
void store_bias_gradient(const lstm_call& call, const VELTNDArrayDescriptor& bias, lstm_sublayer sublayer,
                         const float* deltas, float* buffer) {
  const auto [gradient, offset] = find_bias(bias, sublayer);
  if (!gradient.data) return;
  if (is_floating(gradient.data_type)) {
    for_each_subrange({0, call.units}, max_sums,
                      [&](range units) { sum_delta_rows(call, deltas, units, buffer + units.begin); });
    store_gradient(gradient, offset, buffer, call.units);
    return;
  }
  // Gradients of integer types are rounded after each addition.
  std::fill_n(buffer, call.units, 0.0f);
  store_gradient(gradient, offset, buffer, call.units);
  for (size_t row = 0; row < call.total_row_count(); ++row)
    store_gradient(gradient, offset, deltas + row * call.gates_stride(), call.units, gradient_update::accumulate);
}

}  // namespace velt
