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

  bool load(const OpCall& call) {
    if (!velt::load_operands(call, {&out, &right, &left, &bias})) return false;
    if (bias.rank > 1) {                               // a bias has one value per column
      bias.size[0] = element_count(bias) ? bias.size[bias.rank - 1] : 0;
      bias.stride[0] = bias.stride[bias.rank - 1];
      bias.rank = 1;
    }
    return true;
  }
};

// Whether the operands have the sizes of a matrix product. Batch dimensions of size 1 are broadcast.
bool are_sizes_compatible(const product_dims& dims, const product_operands& operands) {
  const auto size_or_one = [](const view& v, int64_t dim) { return dim < 0 ? 1 : v.size[dim]; };
  for (size_t i = 0; i + 2 < operands.out.rank; ++i) {
    const size_t out_size = size_or_one(operands.out, dims.out_batch[i]),
                 left_size = size_or_one(operands.left, dims.left_batch[i]),
                 right_size = size_or_one(operands.right, dims.right_batch[i]);
    if ((left_size != out_size && left_size != 1) || (right_size != out_size && right_size != 1) ||
        (left_size != out_size && right_size != out_size))
      return false;
  }
  return size_or_one(operands.left, dims.left_row) == size_or_one(operands.out, dims.out_row) &&
         size_or_one(operands.right, dims.right_column) == size_or_one(operands.out, dims.out_column) &&
         size_or_one(operands.left, dims.left_inner) == size_or_one(operands.right, dims.right_inner);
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

std::optional<product_dims> get_product_dims(const matmul_dynamic_params& params, const product_operands& operands) {
  if (operands.out.rank != std::max(operands.left.rank, operands.right.rank)) return {};
  return matmul_dims(operands.right.rank, operands.left.rank, params.transpose_y, params.transpose_x);
}
std::optional<product_dims> get_product_dims(const velt_graph_strided_matmul_params& params, const product_operands&) {
  return params.dims;
}

// A matrix product with the sizes that its operands have in this execution.
struct product_plan {
  product_operands operands;
  velt_graph_matmul_params params;

  // `resolve_params` sets `params`: for static sizes to the parameters of the operation, and otherwise to new ones for
  // the current sizes. It returns an error, whose text is null on success.
  struct plan_error { uint32_t level = 0; const char* text = nullptr; };
  plan_error resolve_params(const velt_graph_matmul_params& op_record) { return params = op_record, plan_error{}; }
  template <class Record> plan_error resolve_params(const Record& op_record) {
    operands.out = split_column_groups(operands.out, operands.right);
    const auto dims = get_product_dims(op_record, operands);
    if (!dims || !are_sizes_compatible(*dims, operands)) return {8, "matmul op detected incompatible tensor shapes"};
    if (!are_all_rows_contiguous(*dims, operands)) return {2, "matmul op requires final dimension to have stride 1"};
    params = matmul_make_params(*dims, operands.out, operands.right, operands.left);
    params.single_thread = op_record.single_thread != 0;
    if (operands.bias.rank && element_count(operands.bias) != params.columns)
      return {8, "matmul op detected incompatible tensor shape for bias"};
    return {};
  }
};

template <class Record, bool as_fully_connected> int execute_matmul_op(const OpCall& call) {
  const CachedPlan<product_plan> plan(call, [&](product_plan& product) {
    if (!product.operands.load(call)) return false;
    const auto plan_error = product.resolve_params(op_params<Record>(call));
    return !plan_error.text || call.fail(plan_error.level, plan_error.text) == 0;
  });
  if (!plan) return -1;
  product_operands operands = plan->operands;
  if (element_count(operands.out) == 0) return 0;
  if (!load_operand_pointers(call, {&operands.out, &operands.right, &operands.left, &operands.bias})) return -1;
  return as_fully_connected
             ? run_as_fully_connected(plan->params, operands.out, operands.right, operands.left, operands.bias)
             : run_product(plan->params, operands.out, operands.right, operands.left, operands.bias);
}

// --- Shapes ---

product_back_end back_end_of_kernel(uint32_t kernel_id) {
  const auto* row = std::ranges::find_if(product_kernel_table, [&](const product_kernel_ids& kernels) {
    return kernels.dynamic_sizes == kernel_id || kernels.strided == kernel_id;
  });
  return row == std::end(product_kernel_table) ? product_back_end::intel64
                                               : product_back_end(row - product_kernel_table);
}

// Returns the shapes of a matrix product's operands and the type of its bias, or nullopt if a size is still unknown.
std::optional<product_operands> load_product_shapes(const GraphInternal& context, const IR::SerializedOperationV3& op) {
  product_operands operands{};
  if (!load_operand_shapes({context, op, {}}, {&operands.out, &operands.right, &operands.left})) return std::nullopt;
  if (op.input_count > 2)
    operands.bias.data_type = get_tensor_data_type(context, get_op_tensor(context, op, op.output_count + 2u));
  return operands;
}

// Returns the number of rows of a product that matrix hardware computes as a matrix-vector product, because it has few
// rows. Returns 0 for all other products.
uint64_t matvec_row_count(const product_operands& operands, const velt_graph_matmul_params& params,
                          product_back_end back_end) {
  const uint64_t max_rows = back_end == product_back_end::intel64 ? 0 : back_end == product_back_end::neon ? 15 : 3;
  if (params.transpose_x || params.rows > max_rows) return 0;
  for (const view* operand : {&operands.right, &operands.left}) {
    const bool has_batches = operand->rank == operands.out.rank;
    if (has_batches ? !std::equal(operands.out.size, operands.out.size + params.batch_rank, operand->size)
                    : operand->rank != 2)
      return 0;
  }
  uint64_t rows = params.rows;
  for (size_t i = 0; i < params.batch_rank && operands.right.rank == 2; ++i) rows *= params.batch_size[i];
  return rows;
}

uint64_t matvec_workspace_size(const product_operands& operands, const velt_graph_matmul_params& params, uint64_t rows,
                               product_back_end back_end) {
  return matvec_scratch_size(
      {.rows = rows, .n = params.columns, .k = params.inner, .row_major = params.transpose_y != 0},
      {operands.left.data_type, operands.right.data_type, operands.out.data_type, operands.bias.data_type,
       params.compute_type},
      back_end);
}

// Sets the size of a matrix product's scratch tensor, which depends on the operand sizes.
template <class Record> int set_scratch_tensor_size(const ShapeCall& call) {
  const auto operands = call.op.output_count < 2 ? std::nullopt : load_product_shapes(call.context, call.op);
  if (!operands) return 0;
  const auto& record = op_params<Record>(call);
  velt_graph_matmul_params params =
      matmul_make_params(*get_product_dims(record, *operands), operands->out, operands->right, operands->left);
  params.compute_type = record.compute_type;
  const product_back_end back_end = back_end_of_kernel(call.op.kernel_id);
  const uint64_t rows =
      std::is_same_v<Record, matmul_dynamic_params> ? matvec_row_count(*operands, params, back_end) : 0;
  const uint64_t bytes = rows ? matvec_workspace_size(*operands, params, rows, back_end)
                              : product_scratch_size(back_end, params, operands->out, operands->right, operands->left,
                                                     operands->bias.data_type);
  call.output_sizes(1).set_if_dynamic(0, static_cast<int64_t>(bytes));
  return 0;
}

int deduce_product_shape(const ShapeCall& call, bool transpose_x, bool transpose_y) {
  QEF::shape result;
  const std::string error_text =
      QEF::shape_rules::matmul(input_sizes(call, 1), input_sizes(call, 0), transpose_x, transpose_y, result);
  return write_output_shape(call, error_text, result);
}

int deduce_matmul_shape(const ShapeCall& call) {
  const auto& params = op_params<velt_graph_matmul_params>(call);
  return deduce_product_shape(call, params.transpose_x, params.transpose_y);
}

int deduce_matmul_dynamic_shape(const ShapeCall& call) {
  const auto& params = op_params<matmul_dynamic_params>(call);
  const int status = deduce_product_shape(call, params.transpose_x, params.transpose_y);
  return status ? status : set_scratch_tensor_size<matmul_dynamic_params>(call);
}

int deduce_matmul_large_n_repack_shape(const ShapeCall& call) {
  const QEF::shape right = input_sizes(call, 0), left = input_sizes(call, 1);
  if (call.output().rank != 2 || right.rank != 3 || left.rank != 2)
    return deduce_product_shape(call, false, false);
  QEF::shape result;
  result.add(left[0]);
  result.add(right[0] * right[2]);
  return write_output_shape(call, {}, result);
}

int deduce_strided_matmul_shape(const ShapeCall& call) {
  const product_dims& dims = op_params<velt_graph_strided_matmul_params>(call).dims;
  const QEF::shape right = input_sizes(call, 0), left = input_sizes(call, 1);
  const auto size_at = [](const QEF::shape& shape, int64_t dim) { return shape[static_cast<size_t>(dim)]; };
  QEF::shape result = left;
  const auto set_size = [&](int64_t dim, int64_t size) { result[static_cast<size_t>(dim)] = size; };
  set_size(dims.out_row, size_at(left, dims.left_row));
  set_size(dims.out_column, size_at(right, dims.right_column));
  for (size_t i = 0; i + 2 < result.rank; ++i) {
    const int64_t left_size = size_at(left, dims.left_batch[i]), right_size = size_at(right, dims.right_batch[i]);
    set_size(dims.out_batch[i], left_size < 0 || right_size < 0 ? QEF::shape::unknown
                                : left_size == 1                ? right_size
                                                                : left_size);
  }
  const int status = write_output_shape(call, {}, result);
  return status ? status : set_scratch_tensor_size<velt_graph_strided_matmul_params>(call);
}

}  // namespace

std::optional<velt_graph_matmul_params> resolve_product(const GraphInternal& context,
                                                        const IR::SerializedOperationV3& op) {
  const auto merge_batch = [](velt_graph_matmul_params product) {
    merge_batch_into_rows(product);
    return product;
  };
  if (op.kernel_id == KERNEL_MATMUL_INTEL64) return merge_batch(op_params<velt_graph_matmul_params>(context, op));
  const bool is_strided = op.kernel_id == KERNEL_EINSUM_STRIDED_MATMUL_INTEL64_DYNAMIC;
  if (!is_strided && op.kernel_id != KERNEL_MATMUL_INTEL64_DYNAMIC) return std::nullopt;
  const auto operands = load_product_shapes(context, op);
  if (!operands) return std::nullopt;
  product_plan product{*operands, {}};
  const auto plan_error = is_strided ? product.resolve_params(op_params<velt_graph_strided_matmul_params>(context, op))
                                     : product.resolve_params(op_params<matmul_dynamic_params>(context, op));
  return plan_error.text ? std::nullopt : std::optional(merge_batch(product.params));
}

namespace {

// --- Records ---

bool has_matrix_operands(const Operands& operands) {
  return has_float_operands(operands, max_rank) && operands.output().rank >= 2 && operands.input(0).rank >= 2 &&
         operands.input(1).rank >= 2;
}

// Whether `dims` and `batch_dims` together contain each dimension of a tensor once.
bool covers_all_dimensions(size_t rank, std::initializer_list<int64_t> dims, const int64_t (&batch_dims)[8]) {
  uint32_t mask = 0;
  const auto add_dimension = [&](int64_t dim) {
    if (dim >= 0 && static_cast<size_t>(dim) < rank) mask |= 1u << dim;
  };
  std::ranges::for_each(dims, add_dimension);
  std::for_each_n(batch_dims, rank - dims.size(), add_dimension);
  return mask == (1u << rank) - 1;
}

}  // namespace

bool is_valid_operation(const velt_graph_matmul_params& params, const Operands& operands) {
  if (!has_matrix_operands(operands) || params.batch_rank > max_rank - 2) return false;
  if (!operands.is_static(operands.output())) return false;
  for (size_t i = 0; i < std::min<size_t>(3, operands.input_count()); ++i)
    if (!operands.is_static(operands.input(i))) return false;
  const auto count_elements = [&](const IR::SerializedTensor& tensor) {
    const auto count = checked_element_count(make_tensor_shape_view(operands.graph, tensor));
    return count.value_or(0);
  };
  const auto last_size = [&](const IR::SerializedTensor& tensor) {
    return make_tensor_shape_view(operands.graph, tensor).size[tensor.rank - 1];
  };
  const auto elements_to_storage_end = [&](const IR::SerializedTensor& tensor) {
    return operands.bytes_to_storage_end(tensor) / element_bytes(operands.type_of(tensor));
  };
  // Whether a tensor contains all elements that the serialized parameters address. They describe a batch of matrices
  // with contiguous rows.
  const auto fits_in_storage = [&](const IR::SerializedTensor& tensor, uint64_t rows, uint64_t row_length,
                                   uint64_t stride, const uint64_t(&batch_stride)[8]) {
    view accessed_matrices;
    const auto add_dimension = [&](uint64_t size, uint64_t dimension_stride) {
      accessed_matrices.size[accessed_matrices.rank] = size;
      accessed_matrices.stride[accessed_matrices.rank++] = static_cast<ptrdiff_t>(dimension_stride);
    };
    add_dimension(rows, stride);
    add_dimension(row_length, 1);
    for (size_t i = 0; i < params.batch_rank; ++i) add_dimension(params.batch_size[i], batch_stride[i]);
    if (params.inner == 0 && &tensor != &operands.output()) return true;
    const auto span = spanned_elements(accessed_matrices);
    return span && *span <= elements_to_storage_end(tensor);
  };
  std::optional<uint64_t> result_count = checked_mul(params.rows, params.columns);
  for (size_t i = 0; i < params.batch_rank && result_count; ++i)
    result_count = checked_mul(*result_count, params.batch_size[i]);
  const IR::SerializedTensor &out = operands.output(), &right = operands.input(0), &left = operands.input(1);
  if (!result_count || *result_count != count_elements(out)) return false;
  if (*result_count == 0) return true;
  return params.inner <= std::max(elements_to_storage_end(left), elements_to_storage_end(right)) &&
         (operands.input_count() < 3 ||
          (last_size(operands.input(2)) == params.columns && count_elements(operands.input(2)) != 0)) &&
         fits_in_storage(out, params.rows, params.columns, params.out_row_stride, params.out_batch_stride) &&
         fits_in_storage(left, params.transpose_x ? params.inner : params.rows,
                         params.transpose_x ? params.rows : params.inner, params.left_row_stride,
                         params.left_batch_stride) &&
         fits_in_storage(right, params.transpose_y ? params.columns : params.inner,
                         params.transpose_y ? params.inner : params.columns, params.right_row_stride,
                         params.right_batch_stride);
}

bool is_valid_operation(const matmul_dynamic_params&, const Operands& operands) {
  return has_matrix_operands(operands);
}

bool is_valid_operation(const velt_graph_strided_matmul_params& params, const Operands& operands) {
  const product_dims& dims = params.dims;
  const size_t rank = operands.output().rank;
  return has_matrix_operands(operands) && operands.input_count() == 2 && operands.input(0).rank == rank &&
         operands.input(1).rank == rank &&
         covers_all_dimensions(rank, {dims.left_row, dims.left_inner}, dims.left_batch) &&
         covers_all_dimensions(rank, {dims.right_column, dims.right_inner}, dims.right_batch) &&
         covers_all_dimensions(rank, {dims.out_row, dims.out_column}, dims.out_batch) && dims.out_row < dims.out_column;
}

namespace {

template <class Record, bool as_fully_connected = false>
constexpr KernelInfo host_kernel(KernelName name, int (*deduce_shape)(const ShapeCall&)) {
  return kernel<Record>(name, 1, 2, execute_matmul_op<Record, as_fully_connected>, deduce_shape);
}

// Kernel table entries for hardware that models can be compiled for, but that this processor lacks.
constexpr KernelInfo device_kernel(KernelName name) {
  return kernel_without_params(name, 0, 0, execute_for_absent_hardware);
}
constexpr KernelInfo dynamic_device_kernel(KernelName name) {
  return kernel<matmul_dynamic_params>(name, 1, 2, execute_for_absent_hardware, deduce_matmul_dynamic_shape);
}
constexpr KernelInfo strided_device_kernel(KernelName name) {
  return kernel<velt_graph_strided_matmul_params>(name, 1, 2, execute_for_absent_hardware,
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
        host_kernel<velt_graph_matmul_params, true>(named<KERNEL_MATMUL_LARGE_N_REPACK>,
                                                    deduce_matmul_large_n_repack_shape),
        host_kernel<matmul_dynamic_params, true>(named<KERNEL_MATMUL_LARGE_N_REPACK_DYNAMIC>,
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
