#include "ops/matmul/product.h"

#include "kernels/fully_connected/fully_connected.h"
#include "kernels/gemm/gemm.h"
#include "ops/arithmetic/run_kernel.h"

#include <algorithm>

namespace velt {

bool load_operands(const OpCall& call, std::initializer_list<view*> operands) {
  if (!load_operand_views(call, operands)) return false;
  if (operands.size() < 3) return true;
  view* const* const views = operands.begin();
  const view &out = *views[0], &first_matrix = *views[1], &second_matrix = *views[2];
  return element_count(out) == 0 || has_memory_for_all_elements(first_matrix) ||
         has_memory_for_all_elements(second_matrix);
}

std::optional<tensor_rows> find_uniform_rows(const view& v) {
  const size_t last_dimension = v.rank - 1;
  loop_nest<1> rows;
  for (size_t d = last_dimension; d-- > 0;) rows.add_dimension(v.size[d], {v.stride[d]});
  remove_unit_dimensions(rows);
  merge_dimensions(rows);
  if (rows.rank > 1) return std::nullopt;
  return tensor_rows{.count = rows.run_count(), .length = v.size[last_dimension], .stride = rows.stride[0][0]};
}

// Merges the batch items of a matrix product into a single matrix with more rows, if all of them are multiplied by the
// same right matrix. For example, 8 batch items with 16 rows each become a matrix with 128 rows. Begins with the
// innermost dimension of the batch, and stops at the first one that can't be merged.
void merge_batch_into_rows(velt_graph_matmul_params& params) {
  if (params.transpose_x) return;                      // a transposed matrix isn't stored row by row
  for (; params.batch_rank > 0; --params.batch_rank) {
    const uint64_t innermost = params.batch_rank - 1;
    if (params.batch_size[innermost] == 1) continue;   // the strides of a single batch item don't matter
    const bool is_right_matrix_shared = params.right_batch_stride[innermost] == 0;
    const bool have_rows_common_stride =
        params.left_batch_stride[innermost] == params.rows * params.left_row_stride &&
        params.out_batch_stride[innermost] == params.rows * params.out_row_stride;
    if (!is_right_matrix_shared || !have_rows_common_stride) return;
    params.rows *= params.batch_size[innermost];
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

enum class storage_order { row_major, column_major };

// `leading_dimension` is the distance between rows of a row-major matrix, or between columns of a column-major one.
static view make_matrix(const view& operand, storage_order order, size_t rows, size_t columns,
                        uint64_t leading_dimension) {
  const bool is_row_major = order == storage_order::row_major;
  const auto stride = static_cast<ptrdiff_t>(leading_dimension);
  const ptrdiff_t row_stride = is_row_major ? stride : 1, column_stride = is_row_major ? 1 : stride;
  return matrix_view(operand.data, operand.data_type, rows, columns, row_stride, column_stride);
}

static column_major_operands as_column_major(const velt_graph_matmul_params& params, const view& out, const view& right,
                                             const view& left) {
  const auto right_order = params.transpose_y ? storage_order::row_major : storage_order::column_major;
  const auto left_order = params.transpose_x ? storage_order::row_major : storage_order::column_major;
  return {.a = make_matrix(right, right_order, params.columns, params.inner, params.right_row_stride),
          .b = make_matrix(left, left_order, params.inner, params.rows, params.left_row_stride),
          .c = make_matrix(out, storage_order::column_major, params.columns, params.rows, params.out_row_stride)};
}

int run_product(velt_graph_matmul_params params, const view& out, const view& right, const view& left, const view& bias,
                float beta) {
  if (element_count(out) == 0) return 0;
  merge_batch_into_rows(params);
  const auto [a, b, c] = as_column_major(params, out, right, left);
  const loop_nest<3> batch = batch_nest(params);
  return gemm(a, b, c, {.beta = beta, .bias = &bias, .batch = &batch, .threads = thread_limit(params.single_thread)});
}

int run_as_fully_connected(const velt_graph_matmul_params& params, const view& out, const view& right, const view& left,
                           const view& bias) {
  const auto [a, b, c] = as_column_major(params, out, right, left);
  constexpr VELTActivation no_activation{};
  return fully_connected_batch(b, transposed(a), bias, c, no_activation, batch_nest(params),
                               thread_limit(params.single_thread));
}

// Whether the contraction only computes out = a * b, with one product for each output element.
static bool is_elementwise_product(const contraction_params& params) {
  if (params.matrix_dims || params.accumulate || params.fp16_sums || params.alpha != 1) return false;
  if (params.a_type != params.out_type || params.b_type != params.out_type) return false;
  for (size_t k = 0; k < params.sum_nest.rank; ++k)
    if (params.sum_nest.size[k] != 1) return false;
  // Along a dimension where the output has stride 0, all results would be added to the same element.
  const auto& out_strides = params.output_nest.stride[0];
  for (size_t k = 0; k < params.output_nest.rank; ++k)
    if (out_strides[k] == 0 && params.output_nest.size[k] != 1) return false;
  return true;
}

// Plans out = a * b + 0 for a contraction that is an elementwise product.
static nest_plan<4> plan_product(const contraction_params& params, bool single_thread) {
  const auto make_view = [&](const auto& strides) {
    view v;
    v.rank = params.output_nest.rank;
    std::copy_n(params.output_nest.size.begin(), v.rank, v.size);
    std::copy_n(strides.begin(), v.rank, v.stride);
    return v;
  };
  const auto& [out_strides, a_strides, b_strides] = params.output_nest.stride;
  const std::array<view, 4> operands{make_view(out_strides), make_view(a_strides), make_view(b_strides), view()};
  return plan_elementwise<4>(operands, axis_merge_order::any, {.single_thread = single_thread});
}

planned_contraction::planned_contraction(const contraction_params& params, bool single_thread)
    : is_elementwise_(is_elementwise_product(params) &&
                      get_ternary_arithmetic_kernel(params.out_type, VELTArithmeticMultiplyAdd)),
      type_(params.out_type), product_plan_(is_elementwise_ ? plan_product(params, single_thread) : nest_plan<4>()),
      contraction_plan_(is_elementwise_ ? contraction_plan() : plan_contraction(params)) {}

int planned_contraction::compute(void* out, const void* a, const void* b, size_t threads) const {
  if (!is_elementwise_) return contract(contraction_plan_, out, a, b, threads);
  static constexpr float zero = 0;                     // all bits are 0, which is 0 in every type
  kernel_operands<4> operands(type_);
  operands.data = {out, const_cast<void*>(a), const_cast<void*>(b), const_cast<float*>(&zero)};
  // computes x * y + z
  run_kernel(*get_ternary_arithmetic_kernel(type_, VELTArithmeticMultiplyAdd), product_plan_, operands, threads);
  return 0;
}

bool has_float_operands(const Operands& operands, size_t max_bias_rank) {
  const auto is_float = [&](const IR::SerializedTensor& tensor) {
    return is_floating(operands.type_of(tensor));
  };
  if (!is_float(operands.output())) return false;
  for (size_t i = 0; i < std::min<size_t>(3, operands.input_count()); ++i)
    if (!is_float(operands.input(i))) return false;
  const bool has_bias = operands.input_count() >= 3;
  if (!has_bias) return true;
  const size_t bias_rank = operands.input(2).rank;
  return bias_rank >= 1 && bias_rank <= max_bias_rank;
}

}  // namespace velt
