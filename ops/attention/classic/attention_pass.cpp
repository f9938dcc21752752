#include "ops/attention/classic/attention_pass.h"

#include "foundation/element.h"
#include "kernels/contraction/contraction.h"
#include "kernels/conversion/conversion.h"
#include "kernels/gemm/gemm.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace velt {

attention_cache::attention_cache(const multihead_attention_filter& filter, size_t batch_size, std::byte* base,
                                 size_t capacity)
    : workspace_bytes(filter.workspace_bytes) {
  for (size_t tensor = 0; tensor < attention_tensor_count; ++tensor) {
    const size_t item_bytes = filter.bytes_per_item(static_cast<attention_tensor>(tensor));
    const auto size = checked_mul(item_bytes, batch_size);
    if (item_bytes == 0 || !size || *size > capacity - bytes) continue;
    if (base) data[tensor] = base + bytes;               // null if callers only ask for sizes
    bytes += *size;
    // Reduces `workspace_bytes` by the number of elements of a head, not by its bytes. This is odd, but callers rely on
    // the size.
    const size_t element_size = element_bytes(filter.tensor_type(static_cast<attention_tensor>(tensor)));
    if (tensor == head_outputs) workspace_bytes -= item_bytes;
    else if (tensor != dropped_attention && tensor != dropout_states)
      workspace_bytes -= item_bytes / filter.heads / element_size;
  }
}

view matrix_slice(const view& tensor, size_t i) {
  return matrix_view(element_ptr(tensor, i * static_cast<size_t>(tensor.stride[2])), tensor.data_type, tensor.size[0],
                     tensor.size[1], tensor.stride[0], tensor.stride[1]);
}

view merged_matrices(const view& tensor) {
  view merged = matrix_slice(tensor, 0);
  merged.size[1] *= tensor.size[2];
  return merged;
}

view head_matrix(const multihead_attention_filter& filter, attention_tensor tensor, const void* data, VELTDataType type,
                 size_t head) {
  const auto [positions, columns] = filter.slot_size(tensor);
  return matrix_view(element_ptr(data, type, head * positions * columns), type, positions, columns, 1,
                   static_cast<ptrdiff_t>(positions));
}

view select_rows(view matrix, range rows) {
  matrix.data = element_ptr(matrix, rows.begin);
  matrix.size[0] = rows.end - rows.begin;
  return matrix;
}

int multiply_matrices(const view& a, const view& b, const view& c, float alpha, bool accumulate,
                      const loop_nest<3>& batch, size_t threads) {
  const auto is_contiguous_along = [&](size_t d) { return c.stride[d] == 1 || c.size[d] == 1; };
  if (is_contiguous_along(0)) {
    view column_major_c = c;
    column_major_c.stride[0] = 1;
    return gemm_batch(a, b, column_major_c, {}, alpha, accumulate ? 1 : 0, batch, threads);
  }
  if (is_contiguous_along(1)) {
    loop_nest<3> transposed_batch = batch;
    std::swap(transposed_batch.stride[1], transposed_batch.stride[2]);
    return multiply_matrices(transposed(b), transposed(a), transposed(c), alpha, accumulate, transposed_batch, threads);
  }
  contraction_params params;
  params.output_nest.add_dimension(c.size[0], {c.stride[0], a.stride[0], 0});
  params.output_nest.add_dimension(c.size[1], {c.stride[1], 0, b.stride[1]});
  for (size_t k = 0; k < batch.rank; ++k)
    params.output_nest.add_dimension(batch.size[k], {batch.stride[0][k], batch.stride[1][k], batch.stride[2][k]});
  params.sum_nest.add_dimension(a.size[1], {a.stride[1], b.stride[0]});
  params.out_type = c.data_type, params.a_type = a.data_type, params.b_type = b.data_type;
  params.alpha = alpha;
  params.accumulate = accumulate;
  return contract(params, c.data, a.data, b.data, threads);
}

float load_element(const view& tensor, size_t i, size_t j) {
  const size_t offset = i * static_cast<size_t>(tensor.stride[0]) + j * static_cast<size_t>(tensor.stride[1]);
  float value = 0;
  convert_elements(1, tensor.data_type, element_ptr(tensor, offset), VELTDataTypeFloat32, &value);
  return value;
}

void fill_with_bias(const view& matrix, const view& bias, size_t head) {
  dispatch_by_type(matrix.data_type, [&]<class T>(std::type_identity<T>) {
    if constexpr (std::is_same_v<T, float> || std::is_same_v<T, half> || std::is_same_v<T, bf16>) {
      T* const data = static_cast<T*>(matrix.data);
      // If the columns aren't contiguous but the rows are, fill the first row, and copy it to all others.
      const bool copies_first_row = matrix.stride[0] != 1 && matrix.stride[1] == 1;
      const size_t rows = copies_first_row ? 1 : matrix.size[0];
      for (size_t j = 0; j < matrix.size[1]; ++j) {
        const T value = from_float<T>(load_element(bias, j, head));
        T* const column = data + static_cast<ptrdiff_t>(j) * matrix.stride[1];
        for (size_t i = 0; i < rows; ++i) column[static_cast<ptrdiff_t>(i) * matrix.stride[0]] = value;
      }
      for (size_t i = rows; i < matrix.size[0]; ++i)
        std::copy_n(data, matrix.size[1], data + static_cast<ptrdiff_t>(i) * matrix.stride[0]);
    }
  });
}

}  // namespace velt
