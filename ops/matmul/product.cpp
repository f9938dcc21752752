#include "ops/matmul/product.h"

#include "kernels/fully_connected/fully_connected.h"
#include "kernels/gemm/gemm.h"
#include "ops/arithmetic/run_kernel.h"

#include <algorithm>

namespace velt {

bool load_operands(const OpCall& call, std::initializer_list<view*> operands) {
  view* const* const views = operands.begin();
  return load_operand_views(call, operands) &&
         (element_count(*views[0]) == 0 || operands.size() < 3 || has_memory_for_all_elements(*views[1]) ||
          has_memory_for_all_elements(*views[2]));
}

std::optional<tensor_rows> find_uniform_rows(const view& v) {
  loop_nest<1> nest;
  for (size_t d = v.rank - 1; d-- > 0;) nest.add_dimension(v.size[d], {v.stride[d]});
  remove_unit_dimensions(nest), merge_dimensions(nest);
  if (nest.rank > 1) return std::nullopt;
  return tensor_rows{nest.run_count(), v.size[v.rank - 1], nest.stride[0][0]};
}

void merge_batch_into_rows(velt_graph_matmul_params& params) {
  for (; params.batch_rank > 0 && !params.transpose_x; --params.batch_rank) {
    const uint64_t i = params.batch_rank - 1;
    if (params.batch_size[i] == 1) continue;           // the strides of a single batch item don't matter
    if (params.right_batch_stride[i] != 0 || params.left_batch_stride[i] != params.rows * params.left_row_stride ||
        params.out_batch_stride[i] != params.rows * params.out_row_stride)
      return;
    params.rows *= params.batch_size[i];
  }
}

loop_nest<3> batch_nest(const velt_graph_matmul_params& params) {
  const auto to_signed = [](uint64_t stride) { return static_cast<ptrdiff_t>(stride); };
  loop_nest<3> batch;
  for (size_t i = params.batch_rank; i-- > 0;)
    batch.add_dimension(params.batch_size[i],
                        {to_signed(params.out_batch_stride[i]), to_signed(params.right_batch_stride[i]),
                         to_signed(params.left_batch_stride[i])});
  return batch;
}

// The operands of a column-major product c = a * b. `gemm` computes such products. For row-major data, a is the right
// matrix and b the left one.
struct column_major_operands { view a, b, c; };
static column_major_operands as_column_major(const velt_graph_matmul_params& params, const view& out, const view& right,
                                             const view& left) {
  const auto make_matrix_view = [](const view& operand, size_t rows, size_t columns, uint64_t stride,
                                   bool is_column_major) {
    const auto leading_dimension = static_cast<ptrdiff_t>(stride);
    return matrix_view(operand.data, operand.data_type, rows, columns, is_column_major ? 1 : leading_dimension,
                       is_column_major ? leading_dimension : 1);
  };
  return {make_matrix_view(right, params.columns, params.inner, params.right_row_stride, !params.transpose_y),
          make_matrix_view(left, params.inner, params.rows, params.left_row_stride, !params.transpose_x),
          make_matrix_view(out, params.columns, params.rows, params.out_row_stride, true)};
}

int run_product(velt_graph_matmul_params params, const view& out, const view& right, const view& left, const view& bias,
                float beta) {
  if (element_count(out) == 0) return 0;
  merge_batch_into_rows(params);
  const auto [a, b, c] = as_column_major(params, out, right, left);
  return gemm_batch(a, b, c, bias, 1, beta, batch_nest(params), params.single_thread ? 1 : 0);
}

int run_as_fully_connected(const velt_graph_matmul_params& params, const view& out, const view& right, const view& left,
                           const view& bias) {
  const auto [a, b, c] = as_column_major(params, out, right, left);
  return fully_connected_batch(b, transposed(a), bias, c, {}, batch_nest(params), params.single_thread ? 1 : 0);
}

static bool has_single_term_sums(const contraction_params& params) {
  if (params.matrix_dims || params.accumulate || params.fp16_sums || params.alpha != 1 ||
      params.a_type != params.out_type || params.b_type != params.out_type)
    return false;
  for (size_t k = 0; k < params.sum_nest.rank; ++k)
    if (params.sum_nest.size[k] != 1) return false;
  for (size_t k = 0; k < params.output_nest.rank; ++k)
    if (params.output_nest.stride[0][k] == 0 && params.output_nest.size[k] != 1) return false;
  return true;
}

int contract_or_multiply(const contraction_params& params, void* out, const void* a, const void* b, size_t threads) {
  const arithmetic_kernel* const multiply_add =
      has_single_term_sums(params) ? get_ternary_arithmetic_kernel(params.out_type, VELTArithmeticMultiplyAdd)
                                   : nullptr;
  if (!multiply_add) return contract(params, out, a, b, threads);
  const auto make_view = [&](size_t i, const void* data) {
    view v;
    v.rank = params.output_nest.rank;
    std::copy_n(params.output_nest.size.begin(), v.rank, v.size);
    std::copy_n(params.output_nest.stride[i].begin(), v.rank, v.stride);
    v.data = const_cast<void*>(data);
    v.data_type = params.out_type;
    return v;
  };
  static constexpr float zero = 0;                     // all bits are 0, which is 0 in every type
  view addend;
  addend.data = const_cast<float*>(&zero);
  addend.data_type = params.out_type;
  const std::array<view, 4> operands{make_view(0, out), make_view(1, a), make_view(2, b), addend};
  run_kernel(*multiply_add, plan_elementwise<4>(operands, axis_merge_order::any, false, threads == 1),
             kernel_operands<4>(operands), threads);
  return 0;
}

bool has_float_operands(const Operands& operands, size_t max_bias_rank) {
  const auto is_float = [&](const IR::SerializedTensor& tensor) {
    return is_floating(operands.type_of(tensor));
  };
  if (!is_float(operands.output())) return false;
  for (size_t i = 0; i < std::min<size_t>(3, operands.input_count()); ++i)
    if (!is_float(operands.input(i))) return false;
  return operands.input_count() < 3 || (operands.input(2).rank >= 1 && operands.input(2).rank <= max_bias_rank);
}

}  // namespace velt
