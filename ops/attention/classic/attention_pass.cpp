#include "ops/attention/classic/attention_pass.h"

#include "foundation/element.h"
#include "kernels/contraction/contraction.h"
#include "kernels/conversion/conversion.h"
#include "kernels/gemm/gemm.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace velt {

// Assigns memory in the caller's cache, which begins at `base` and has `capacity` bytes, to each tensor that fits. The
// size of a tensor is 0 if the layer doesn't need it. The workspace needs no memory for tensors in the cache, so
// `workspace_bytes` is reduced for each of them.
attention_cache::attention_cache(const multihead_attention_filter& filter, size_t batch_size, std::byte* base,
                                 size_t capacity)
    : workspace_bytes(filter.workspace_bytes) {
  for (size_t i = 0; i < attention_tensor_count; ++i) {
    const auto tensor = static_cast<attention_tensor>(i);
    const size_t item_bytes = filter.bytes_per_item(tensor);
    const auto size = checked_mul(item_bytes, batch_size);
    const bool fits = size && *size <= capacity - bytes;
    if (item_bytes == 0 || !fits) continue;
    if (base) data[tensor] = base + bytes;               // null if callers only ask for sizes
    bytes += *size;

    if (tensor == head_outputs) workspace_bytes -= item_bytes;
    const bool is_in_workspace = tensor != dropped_attention && tensor != dropout_states;
    if (tensor == head_outputs || !is_in_workspace) continue;
    // Only `head_outputs` reduces `workspace_bytes` by its size. All other tensors in the workspace reduce it by the
    // number of elements of a head, not by its bytes. This is odd, but callers rely on the size.
    const size_t elements_per_head = item_bytes / filter.heads / element_bytes(filter.tensor_type(tensor));
    workspace_bytes -= elements_per_head;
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
  matrix.size[0] = rows.size();
  return matrix;
}

// Computes a product like `multiply_matrices`, for matrices c with any strides. Describes it as loops over the rows and
// columns of c and over the batch, with the strides of c, a and b, and a loop over the summed dimension, with those of
// a and b. A stride of 0 means that the operand doesn't depend on the loop.
static int multiply_strided_matrices(const view& a, const view& b, const view& c, const matrix_product_options& options,
                                     const loop_nest<3>& batch) {
  contraction_params params;
  params.output_nest.add_dimension(c.size[0], {c.stride[0], a.stride[0], 0});
  params.output_nest.add_dimension(c.size[1], {c.stride[1], 0, b.stride[1]});
  for (size_t k = 0; k < batch.rank; ++k)
    params.output_nest.add_dimension(batch.size[k], {batch.stride[0][k], batch.stride[1][k], batch.stride[2][k]});
  params.sum_nest.add_dimension(a.size[1], {a.stride[1], b.stride[0]});
  params.out_type = c.data_type;
  params.a_type = a.data_type;
  params.b_type = b.data_type;
  params.alpha = options.alpha;
  params.accumulate = options.accumulate;
  return contract(params, c.data, a.data, b.data, options.threads);
}

// Computes c = alpha * a * b, or adds this to c, for every position of `batch`, which has the strides of c, a and b.
// `gemm` requires that the columns of c are contiguous, so other matrices are transposed, or multiplied by the slower
// general function.
int multiply_matrices(const view& a, const view& b, const view& c, const matrix_product_options& options,
                      const loop_nest<3>& batch) {
  const bool has_contiguous_columns = c.stride[0] == 1 || c.size[0] == 1;
  if (has_contiguous_columns) {
    view column_major_c = c;
    column_major_c.stride[0] = 1;
    const float beta = options.accumulate ? 1 : 0;
    return gemm(a, b, column_major_c,
                {.alpha = options.alpha, .beta = beta, .batch = &batch, .threads = options.threads});
  }
  const bool has_contiguous_rows = c.stride[1] == 1 || c.size[1] == 1;
  if (has_contiguous_rows) {
    // Computes the transposed c, which is the product of the transposed b and the transposed a.
    loop_nest<3> transposed_batch = batch;
    std::swap(transposed_batch.stride[1], transposed_batch.stride[2]);
    return multiply_matrices(transposed(b), transposed(a), transposed(c), options, transposed_batch);
  }
  return multiply_strided_matrices(a, b, c, options, batch);
}

static void* get_element_ptr(const view& matrix, size_t i, size_t j) {
  return element_ptr(matrix, i * static_cast<size_t>(matrix.stride[0]) + j * static_cast<size_t>(matrix.stride[1]));
}

float load_element(const view& matrix, size_t i, size_t j) {
  float value = 0;
  convert_elements(1, matrix.data_type, get_element_ptr(matrix, i, j), VELTDataTypeFloat32, &value);
  return value;
}

void store_element(const view& matrix, size_t i, size_t j, float value) {
  convert_elements(1, VELTDataTypeFloat32, &value, matrix.data_type, get_element_ptr(matrix, i, j));
}

// Sets all elements of column j in the first `row_count` rows of a matrix to element (j, head) of `bias`.
template <class T>
static void fill_rows_with_bias(const view& matrix, size_t row_count, const view& bias, size_t head) {
  for (size_t j = 0; j < matrix.size[1]; ++j) {
    const T value = from_float<T>(load_element(bias, j, head));
    T* const column = static_cast<T*>(matrix.data) + static_cast<ptrdiff_t>(j) * matrix.stride[1];
    for (size_t i = 0; i < row_count; ++i) column[static_cast<ptrdiff_t>(i) * matrix.stride[0]] = value;
  }
}

template <class T> static void copy_first_row_to_others(const view& matrix) {
  T* const data = static_cast<T*>(matrix.data);
  for (size_t i = 1; i < matrix.size[0]; ++i)
    std::copy_n(data, matrix.size[1], data + static_cast<ptrdiff_t>(i) * matrix.stride[0]);
}

void fill_with_bias(const view& matrix, const view& bias, size_t head) {
  dispatch_by_type(matrix.data_type, [&]<class T>(std::type_identity<T>) {
    if constexpr (std::is_same_v<T, float> || std::is_same_v<T, half> || std::is_same_v<T, bf16>) {
      const bool has_contiguous_rows = matrix.stride[0] != 1 && matrix.stride[1] == 1;
      fill_rows_with_bias<T>(matrix, has_contiguous_rows ? 1 : matrix.size[0], bias, head);
      if (has_contiguous_rows) copy_first_row_to_others<T>(matrix);
    }
  });
}

}  // namespace velt
