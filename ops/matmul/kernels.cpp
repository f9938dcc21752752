// Executes matrix products in graphs, deduces their shapes, and checks their serialized parameters.
#include "graph/runtime/shape_routines.h"
#include "ops/absent_hardware/absent.h"
#include "ops/fused.h"
#include "ops/matmul/back_end.h"
#include "ops/matmul/product.h"
#include "ops/matvec/back_ends.h"
#include "qef/shape_rules_layers.h"

#include <velt/compile.h>

#include <algorithm>
#include <iterator>

namespace velt {
namespace {

struct product_operands {
  view out, right, left, bias;

  // Returns false if the operands can't be loaded (see `velt::load_operands`).
  bool load(const OpCall& call) {
    if (!velt::load_operands(call, {&out, &right, &left, &bias})) return false;
    if (bias.rank > 1) flatten_bias();
    return true;
  }

 private:
  // Removes all dimensions of the bias but the last one, because a bias has one value per column.
  void flatten_bias() {
    const size_t last_dimension = bias.rank - 1;
    bias.size[0] = element_count(bias) == 0 ? 0 : bias.size[last_dimension];
    bias.stride[0] = bias.stride[last_dimension];
    bias.rank = 1;
  }
};

// Whether the output has the size that results from the sizes of both inputs in a batch dimension. Inputs of size 1 are
// broadcast.
bool is_broadcast_size(size_t out_size, size_t left_size, size_t right_size) {
  if (left_size == out_size) return right_size == out_size || right_size == 1;
  return left_size == 1 && right_size == out_size;
}

// Whether the operands have the sizes of a matrix product.
bool are_sizes_compatible(const product_dims& dims, const product_operands& operands) {
  const view &out = operands.out, &left = operands.left, &right = operands.right;
  const auto size_or_one = [](const view& v, int64_t dim) { return dim < 0 ? 1 : v.size[dim]; };
  for (size_t i = 0; i + 2 < out.rank; ++i)
    if (!is_broadcast_size(size_or_one(out, dims.out_batch[i]), size_or_one(left, dims.left_batch[i]),
                           size_or_one(right, dims.right_batch[i])))
      return false;
  return size_or_one(left, dims.left_row) == size_or_one(out, dims.out_row) &&
         size_or_one(right, dims.right_column) == size_or_one(out, dims.out_column) &&
         size_or_one(left, dims.left_inner) == size_or_one(right, dims.right_inner);
}

// Whether the rows of a matrix are contiguous, as the serialized parameters require. `dim` and `other_dim` are the two
// dimensions of the matrix.
bool has_contiguous_rows(const view& v, int64_t dim, int64_t other_dim) {
  const int64_t last_matrix_dim = std::max(dim, other_dim);
  return v.stride[last_matrix_dim] == 1 || v.size[last_matrix_dim] < 2;
}

bool are_all_rows_contiguous(const product_dims& dims, const product_operands& operands) {
  return has_contiguous_rows(operands.out, dims.out_row, dims.out_column) &&
         has_contiguous_rows(operands.left, dims.left_row, dims.left_inner) &&
         has_contiguous_rows(operands.right, dims.right_column, dims.right_inner);
}

// Return which dimensions of the operands are rows, columns and so on. Return nullopt if the output has an unexpected
// rank.
std::optional<product_dims> get_product_dims(const matmul_dynamic_params& params, const product_operands& operands) {
  if (operands.out.rank != std::max(operands.left.rank, operands.right.rank)) return std::nullopt;
  return matmul_dims(operands.right.rank, operands.left.rank, params.transpose_y, params.transpose_x);
}
std::optional<product_dims> get_product_dims(const velt_graph_strided_matmul_params& params, const product_operands&) {
  return params.dims;
}

// An error that the caller has to log. The text is null on success.
struct plan_error { uint32_t level = 0; const char* text = nullptr; };

// A matrix product with the sizes that its operands have in this execution.
struct product_plan {
  product_operands operands;
  velt_graph_matmul_params params;

  // Sets `params` for static sizes, which the operation already contains.
  plan_error resolve_params(const velt_graph_matmul_params& op_record) {
    params = op_record;
    return {};
  }
  // Sets `params` for the current sizes of the operands. `op_record` has the serialized parameters, which don't contain
  // any sizes. `dims` tells which dimensions of the operands are rows, columns and so on. Returns an error if the
  // operands don't match.
  template <class Record> plan_error resolve_params(const Record& op_record) {
    // A rewrite may have stored the right matrix in groups of columns, as [groups, K, columns per group]. These groups
    // are batch items of the product, so the columns of the output are split in the same way.
    operands.out = split_column_groups(operands.out, operands.right);
    const auto dims = get_product_dims(op_record, operands);
    if (!dims || !are_sizes_compatible(*dims, operands))
      return {error, "matmul op detected incompatible tensor shapes"};
    if (!are_all_rows_contiguous(*dims, operands))
      return {unsupported, "matmul op requires final dimension to have stride 1"};
    params = matmul_make_params(*dims, operands.out, operands.right, operands.left);
    params.single_thread = op_record.single_thread != 0;
    const bool has_bias = operands.bias.rank != 0;
    if (has_bias && element_count(operands.bias) != params.columns)
      return {error, "matmul op detected incompatible tensor shape for bias"};
    return {};
  }
};

// The order in which the products of a sum are added: that of `gemm`, or that of a fully connected layer.
enum class sum_order { gemm, fully_connected };

// Executes a matrix product out = left * right + bias. `Record` is the type of its serialized parameters, and `order`
// the order in which the products of a sum are added. The context keeps the operands' shapes and the parameters for the
// next execution, but their data may be elsewhere each time.
template <class Record, sum_order order> int execute_matmul_op(const OpCall& call) {
  const CachedPlan<product_plan> plan(call, [&](product_plan& new_plan) {
    if (!new_plan.operands.load(call)) return false;
    const plan_error failure = new_plan.resolve_params(op_params<Record>(call));
    if (failure.text) call.fail(failure.level, failure.text);
    return !failure.text;
  });
  if (!plan) return -1;
  auto [out, right, left, bias] = plan->operands;
  if (element_count(out) == 0) return 0;
  if (!load_operand_pointers(call, {&out, &right, &left, &bias})) return -1;
  if constexpr (order == sum_order::fully_connected)
    return run_as_fully_connected(plan->params, out, right, left, bias);
  else return run_product(plan->params, out, right, left, bias);
}

// --- Shapes ---

// Returns the back end of a kernel for dynamic sizes. Kernels that aren't in `product_kernel_table` run on this
// processor.
product_back_end back_end_of_kernel(uint32_t kernel_id) {
  const auto has_kernel = [&](const product_kernel_ids& row) {
    return row.dynamic_sizes == kernel_id || row.strided == kernel_id;
  };
  const auto* const row = std::ranges::find_if(product_kernel_table, has_kernel);
  if (row == std::end(product_kernel_table)) return product_back_end::intel64;
  return product_back_end(row - product_kernel_table);
}

// Returns the shapes of a matrix product's operands and the type of its bias, or nullopt if a size is still unknown.
std::optional<product_operands> load_product_shapes(const GraphInternal& context, const IR::SerializedOperationV3& op) {
  product_operands operands{};
  if (!load_operand_shapes({context, op, {}}, {&operands.out, &operands.right, &operands.left})) return std::nullopt;
  if (op.input_count > 2)
    operands.bias.data_type = get_tensor_data_type(context, get_op_tensor(context, op, op.output_count + 2u));
  return operands;
}

// Returns the maximum number of rows for which a back end computes matrix products as matrix-vector products.
uint64_t max_matvec_rows(product_back_end back_end) {
  switch (back_end) {
    case product_back_end::intel64: return 0;
    case product_back_end::neon: return 15;
    default: return 3;
  }
}

// Returns the number of rows of a product that the back end computes as a matrix-vector product, because it has few
// rows. If all batch items share the right matrix, their rows are counted together. Returns 0 for all other products.
uint64_t matvec_row_count(const product_operands& operands, const velt_graph_matmul_params& params,
                          product_back_end back_end) {
  if (params.transpose_x || params.rows > max_matvec_rows(back_end)) return 0;
  const view& out = operands.out;
  for (const view* operand : {&operands.right, &operands.left}) {
    const bool is_single_matrix = operand->rank == 2;
    const bool has_batch_of_output =
        operand->rank == out.rank && std::equal(out.size, out.size + params.batch_rank, operand->size);
    if (!is_single_matrix && !has_batch_of_output) return 0;
  }
  uint64_t rows = params.rows;
  if (operands.right.rank == 2)
    for (size_t i = 0; i < params.batch_rank; ++i) rows *= params.batch_size[i];
  return rows;
}

uint64_t matvec_workspace_size(const product_operands& operands, const velt_graph_matmul_params& params, uint64_t rows,
                               product_back_end back_end) {
  const matvec_sizes sizes{
      .rows = rows, .n = params.columns, .k = params.inner, .row_major = params.transpose_y != 0};
  const matvec_types types{.vector = operands.left.data_type,
                           .matrix = operands.right.data_type,
                           .output = operands.out.data_type,
                           .bias = operands.bias.data_type,
                           .compute = params.compute_type};
  return matvec_scratch_size(sizes, types, back_end);
}

// Sets the size of a matrix product's scratch tensor, which depends on the operand sizes. Does nothing if the product
// has no scratch tensor, or if a size is still unknown. The back end may compute a `matmul` with few rows as a
// matrix-vector product, which needs another size, but never an einsum (`velt_graph_strided_matmul_params`).
template <class Record> void set_scratch_tensor_size(const ShapeCall& call) {
  const bool has_scratch_tensor = call.op.output_count >= 2;
  if (!has_scratch_tensor) return;
  const std::optional<product_operands> operands = load_product_shapes(call.context, call.op);
  if (!operands) return;
  const auto& record = op_params<Record>(call);
  const auto& [out, right, left, bias] = *operands;
  velt_graph_matmul_params params = matmul_make_params(*get_product_dims(record, *operands), out, right, left);
  params.compute_type = record.compute_type;
  const product_back_end back_end = back_end_of_kernel(call.op.kernel_id);

  constexpr bool may_run_as_matvec = std::is_same_v<Record, matmul_dynamic_params>;
  const uint64_t matvec_rows = may_run_as_matvec ? matvec_row_count(*operands, params, back_end) : 0;
  const uint64_t bytes = matvec_rows != 0
                             ? matvec_workspace_size(*operands, params, matvec_rows, back_end)
                             : product_scratch_size(back_end, params, out, right, left, bias.data_type);
  call.output_sizes(1).set_if_dynamic(0, static_cast<int64_t>(bytes));
}

int deduce_product_shape(const ShapeCall& call, bool transpose_x, bool transpose_y) {
  const QEF::shape left = input_sizes(call, 1), right = input_sizes(call, 0);
  return infer_output_shape(call, QEF::shape_rules::matmul, left, right, transpose_x, transpose_y);
}

int deduce_matmul_shape(const ShapeCall& call) {
  const auto& params = op_params<velt_graph_matmul_params>(call);
  return deduce_product_shape(call, params.transpose_x, params.transpose_y);
}

int deduce_matmul_dynamic_shape(const ShapeCall& call) {
  const auto& params = op_params<matmul_dynamic_params>(call);
  if (const int status = deduce_product_shape(call, params.transpose_x, params.transpose_y)) return status;
  set_scratch_tensor_size<matmul_dynamic_params>(call);
  return 0;
}

// Deduces the shape for a right matrix that is stored in groups of columns, as [groups, K, columns per group].
int deduce_matmul_large_n_repack_shape(const ShapeCall& call) {
  const QEF::shape right = input_sizes(call, 0), left = input_sizes(call, 1);
  const bool has_column_groups = call.output().rank == 2 && right.rank == 3 && left.rank == 2;
  if (!has_column_groups) {
    constexpr bool transpose_x = false, transpose_y = false;
    return deduce_product_shape(call, transpose_x, transpose_y);
  }
  const int64_t group_count = right[0], columns_per_group = right[2];
  const bool has_unknown_columns = group_count < 0 || columns_per_group < 0;
  const int64_t rows = left[0], columns = has_unknown_columns ? QEF::shape::unknown : group_count * columns_per_group;
  return write_output_shape(call, no_error, {rows, columns});
}

// Returns the output size that results from the sizes of both inputs in a batch dimension.
int64_t broadcast_sizes(int64_t left_size, int64_t right_size) {
  if (left_size < 0 || right_size < 0) return QEF::shape::unknown;
  return left_size == 1 ? right_size : left_size;
}

// Deduces the shape of a matrix product whose operands have their dimensions in any order. `dims` tells which dimension
// of each operand is the row, the column or a batch dimension. The output has the rows of the left matrix and the
// columns of the right one, which is the first input. All operands have the same rank.
int deduce_strided_matmul_shape(const ShapeCall& call) {
  const product_dims& dims = op_params<velt_graph_strided_matmul_params>(call).dims;
  const QEF::shape right = input_sizes(call, 0), left = input_sizes(call, 1);
  const auto size_at = [](const QEF::shape& shape, int64_t dim) { return shape[static_cast<size_t>(dim)]; };
  QEF::shape result = left;
  const auto set_size = [&](int64_t dim, int64_t size) { result[static_cast<size_t>(dim)] = size; };
  set_size(dims.out_row, size_at(left, dims.left_row));
  set_size(dims.out_column, size_at(right, dims.right_column));
  for (size_t i = 0; i + 2 < result.rank; ++i)
    set_size(dims.out_batch[i],
             broadcast_sizes(size_at(left, dims.left_batch[i]), size_at(right, dims.right_batch[i])));
  if (const int status = write_output_shape(call, no_error, result)) return status;
  set_scratch_tensor_size<velt_graph_strided_matmul_params>(call);
  return 0;
}

}  // namespace

// Returns the parameters of a matrix product for the current sizes of its operands. If batch items share the right
// matrix, they are merged into the rows. With static sizes, the operation contains the parameters already. With dynamic
// sizes, `resolve_params` computes them. Returns nullopt for other operations, and if the sizes don't match.
std::optional<velt_graph_matmul_params> resolve_product(const GraphInternal& context,
                                                        const IR::SerializedOperationV3& op) {
  const auto merge_batch = [](velt_graph_matmul_params product) {
    merge_batch_into_rows(product);
    return product;
  };
  if (op.kernel_id == KERNEL_MATMUL_INTEL64) return merge_batch(op_params<velt_graph_matmul_params>(context, op));
  const bool is_strided = op.kernel_id == KERNEL_EINSUM_STRIDED_MATMUL_INTEL64_DYNAMIC;
  if (!is_strided && op.kernel_id != KERNEL_MATMUL_INTEL64_DYNAMIC) return std::nullopt;

  const std::optional<product_operands> operands = load_product_shapes(context, op);
  if (!operands) return std::nullopt;
  product_plan product{.operands = *operands, .params = {}};
  const plan_error failure = is_strided
                                 ? product.resolve_params(op_params<velt_graph_strided_matmul_params>(context, op))
                                 : product.resolve_params(op_params<matmul_dynamic_params>(context, op));
  if (failure.text) return std::nullopt;
  return merge_batch(product.params);
}

namespace {

// --- Records ---

bool has_matrix_operands(const Operands& operands) {
  return has_float_operands(operands, max_rank) && operands.output().rank >= 2 && operands.input(0).rank >= 2 &&
         operands.input(1).rank >= 2;
}

// Whether `dims` and `batch_dims` together contain each dimension of a tensor once.
bool covers_all_dimensions(size_t rank, std::initializer_list<int64_t> dims, const int64_t (&batch_dims)[8]) {
  uint32_t covered_dimensions = 0;                     // a bit for each dimension
  const auto add_dimension = [&](int64_t dim) {
    if (dim >= 0 && static_cast<size_t>(dim) < rank) covered_dimensions |= 1u << dim;
  };
  std::ranges::for_each(dims, add_dimension);
  std::for_each_n(batch_dims, rank - dims.size(), add_dimension);
  const uint32_t all_dimensions = (1u << rank) - 1;
  return covered_dimensions == all_dimensions;
}

// Returns the number of elements from the first element of a tensor to the end of its storage.
uint64_t elements_to_storage_end(const Operands& operands, const IR::SerializedTensor& tensor) {
  return operands.bytes_to_storage_end(tensor) / element_bytes(operands.type_of(tensor));
}

// The matrices of an operand, as the serialized parameters describe them. Rows are contiguous.
struct matrix_batch {
  uint64_t rows, columns, row_stride;
  const uint64_t* batch_stride;                        // `params.batch_rank` strides
};

// Whether a tensor contains all elements of the matrices, which must not be empty.
bool contains_matrices(const Operands& operands, const IR::SerializedTensor& tensor,
                       const velt_graph_matmul_params& params, const matrix_batch& matrices) {
  constexpr ptrdiff_t column_stride = 1;
  view accessed = matrix_view(nullptr, operands.type_of(tensor), matrices.rows, matrices.columns,
                              static_cast<ptrdiff_t>(matrices.row_stride), column_stride);
  for (size_t i = 0; i < params.batch_rank; ++i)
    accessed = add_batch_dimension(accessed, params.batch_size[i], matrices.batch_stride[i]);
  const std::optional<size_t> accessed_elements = spanned_elements(accessed);
  return accessed_elements && *accessed_elements <= elements_to_storage_end(operands, tensor);
}

// Returns the number of output elements that the parameters describe, or nullopt after an overflow.
std::optional<uint64_t> count_results(const velt_graph_matmul_params& params) {
  std::optional<uint64_t> count = checked_mul(params.rows, params.columns);
  for (size_t i = 0; i < params.batch_rank; ++i) count = checked_mul(count, params.batch_size[i]);
  return count;
}

// Returns the number of elements of a tensor, or 0 after an overflow.
uint64_t count_elements(const Operands& operands, const IR::SerializedTensor& tensor) {
  return checked_element_count(make_tensor_shape_view(operands.graph, tensor)).value_or(0);
}

// Whether the product has no bias, or one with a value for each column.
bool has_valid_bias(const velt_graph_matmul_params& params, const Operands& operands) {
  if (operands.input_count() < 3) return true;
  const IR::SerializedTensor& bias = operands.input(2);
  const uint64_t last_size = make_tensor_shape_view(operands.graph, bias).size[bias.rank - 1];
  return last_size == params.columns && count_elements(operands, bias) != 0;
}

bool are_operands_static(const Operands& operands) {
  if (!operands.is_static(operands.output())) return false;
  for (size_t i = 0; i < std::min<size_t>(3, operands.input_count()); ++i)
    if (!operands.is_static(operands.input(i))) return false;
  return true;
}

}  // namespace

// Whether all matrices that the parameters describe are within the memory of the operands.
bool is_valid_operation(const velt_graph_matmul_params& params, const Operands& operands) {
  if (!has_matrix_operands(operands) || !are_operands_static(operands)) return false;
  if (params.batch_rank > max_rank - 2) return false;
  const IR::SerializedTensor &out = operands.output(), &right = operands.input(0), &left = operands.input(1);
  const std::optional<uint64_t> result_count = count_results(params);
  if (!result_count || *result_count != count_elements(operands, out)) return false;
  if (*result_count == 0) return true;
  const matrix_batch out_matrices{.rows = params.rows,
                                  .columns = params.columns,
                                  .row_stride = params.out_row_stride,
                                  .batch_stride = params.out_batch_stride};
  if (!contains_matrices(operands, out, params, out_matrices) || !has_valid_bias(params, operands)) return false;
  if (params.inner == 0) return true;                  // the product reads no element of the matrices

  // If both matrices were broadcast along the inner dimension, a few bytes could describe sums that take years.
  if (params.inner > std::max(elements_to_storage_end(operands, left), elements_to_storage_end(operands, right)))
    return false;
  matrix_batch left_matrices{.rows = params.rows,
                             .columns = params.inner,
                             .row_stride = params.left_row_stride,
                             .batch_stride = params.left_batch_stride};
  matrix_batch right_matrices{.rows = params.inner,
                              .columns = params.columns,
                              .row_stride = params.right_row_stride,
                              .batch_stride = params.right_batch_stride};
  if (params.transpose_x) std::swap(left_matrices.rows, left_matrices.columns);
  if (params.transpose_y) std::swap(right_matrices.rows, right_matrices.columns);
  return contains_matrices(operands, left, params, left_matrices) &&
         contains_matrices(operands, right, params, right_matrices);
}

bool is_valid_operation(const matmul_dynamic_params&, const Operands& operands) {
  return has_matrix_operands(operands);
}

bool is_valid_operation(const velt_graph_strided_matmul_params& params, const Operands& operands) {
  const IR::SerializedTensor &out = operands.output(), &right = operands.input(0), &left = operands.input(1);
  if (!has_matrix_operands(operands) || operands.input_count() != 2) return false;
  if (right.rank != out.rank || left.rank != out.rank) return false;
  const product_dims& dims = params.dims;
  return covers_all_dimensions(out.rank, {dims.left_row, dims.left_inner}, dims.left_batch) &&
         covers_all_dimensions(out.rank, {dims.right_column, dims.right_inner}, dims.right_batch) &&
         covers_all_dimensions(out.rank, {dims.out_row, dims.out_column}, dims.out_batch) &&
         dims.out_row < dims.out_column;
}

namespace {

// A product has an output and two matrices. The scratch tensor and the bias are optional.
constexpr OperandLimits product_operand_limits = {.min_inputs = 2};

template <class Record, sum_order order = sum_order::gemm>
constexpr KernelInfo host_kernel(KernelName name, int (*deduce_shape)(const ShapeCall&)) {
  return kernel<Record>(name, product_operand_limits, execute_matmul_op<Record, order>, deduce_shape);
}

// Kernel table entries for hardware that models can be compiled for, but that this processor lacks.
constexpr KernelInfo device_kernel(KernelName name) {
  return kernel_without_params(name, any_operand_count, execute_for_absent_hardware);
}
constexpr KernelInfo dynamic_device_kernel(KernelName name) {
  return kernel<matmul_dynamic_params>(name, product_operand_limits, execute_for_absent_hardware,
                                       deduce_matmul_dynamic_shape);
}
constexpr KernelInfo strided_device_kernel(KernelName name) {
  return kernel<velt_graph_strided_matmul_params>(name, product_operand_limits, execute_for_absent_hardware,
                                                  deduce_strided_matmul_shape);
}

constexpr KernelInfo with_fused_attention(KernelInfo row) {
  return fused(run_fused_attention, row, plan_fused_attention);
}

constexpr auto matmul_kernel_table = concatenate_tables(
    std::to_array<KernelInfo>({
        with_fused_attention(host_kernel<velt_graph_matmul_params>(named<KERNEL_MATMUL_INTEL64>, deduce_matmul_shape)),
        with_fused_attention(
            host_kernel<matmul_dynamic_params>(named<KERNEL_MATMUL_INTEL64_DYNAMIC>, deduce_matmul_dynamic_shape)),
        with_fused_attention(host_kernel<velt_graph_strided_matmul_params>(
            named<KERNEL_EINSUM_STRIDED_MATMUL_INTEL64_DYNAMIC>, deduce_strided_matmul_shape)),
        // The weights of these kernels are stored in groups of columns. Each group is computed like a fully connected
        // layer.
        host_kernel<velt_graph_matmul_params, sum_order::fully_connected>(named<KERNEL_MATMUL_LARGE_N_REPACK>,
                                                                          deduce_matmul_large_n_repack_shape),
        host_kernel<matmul_dynamic_params, sum_order::fully_connected>(named<KERNEL_MATMUL_LARGE_N_REPACK_DYNAMIC>,
                                                                       deduce_matmul_large_n_repack_shape),
        device_kernel(named<KERNEL_MATMUL_SME2>),
        dynamic_device_kernel(named<KERNEL_MATMUL_SME2_DYNAMIC>),
    }),
    make_kernel_table<KERNEL_MATMUL_NEON, KERNEL_MATMUL_VXA3>(device_kernel),
    make_kernel_table<KERNEL_MATMUL_NEON_DYNAMIC, KERNEL_MATMUL_VXA3_DYNAMIC>(dynamic_device_kernel),
    make_kernel_table<KERNEL_EINSUM_STRIDED_MATMUL_NEON_DYNAMIC, KERNEL_EINSUM_STRIDED_MATMUL_SME2_DYNAMIC>(
        strided_device_kernel));

}  // namespace

extern const std::span<const KernelInfo> matmul_kernels = matmul_kernel_table;

}  // namespace velt
