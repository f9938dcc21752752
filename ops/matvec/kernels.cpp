// Executes matrix-vector products in graphs, deduces their shapes, and checks their serialized parameters.
#include "foundation/small_vector.h"
#include "graph/runtime/shape_routines.h"
#include "kernels/activation/activation.h"
#include "kernels/fully_connected/fully_connected.h"
#include "kernels/sparse_weights/sparse_weights.h"
#include "ops/matmul/product.h"
#include "ops/matvec/back_ends.h"
#include "ops/matvec/layer.h"

namespace velt {
namespace {

// The parameters that all kinds of matrix-vector products in a graph have in common.
struct matvec_settings {
  VELTActivation activation;
  bool row_major, single_thread, sparse = false, has_uniform_sum_order = false;
};

template <class Record> VELTActivation get_activation(const Record& params) {
  return {.function = params.activation, .alpha = params.alpha, .beta = params.beta, .integer_parameters = {}};
}

matvec_settings get_settings(const velt_graph_matvec_params& params) {
  return {.activation = get_activation(params),
          .row_major = params.keep_layout != 0,
          .single_thread = params.single_thread != 0,
          .sparse = params.sparse != 0};
}
matvec_settings get_settings(const matvec_variant_dynamic_params& params) {
  return {.activation = get_activation(params),
          .row_major = params.row_major != 0,
          .single_thread = params.single_thread != 0,
          .has_uniform_sum_order = params.equal_sums != 0};
}
matvec_settings get_settings(const velt_graph_matvec_variant_params& params) { return get_settings(params.product); }

// Returns the batch dimensions of a tensor, from the last one on. Dimensions of size 1 are left out.
small_vector<size_t, max_rank> find_batch_dimensions(const view& v) {
  small_vector<size_t, max_rank> dimensions;
  for (size_t d = v.rank - 1; d-- > 0;)
    if (v.size[d] != 1) dimensions.push_back(d);
  return dimensions;
}

// Adds the batch dimensions of the output y and the input x to `row_nest`, so that the loop nest iterates over single
// rows. Returns false if x and y have different batch dimensions.
bool add_batch_dimensions(const view& y, const view& x, loop_nest<3>& row_nest) {
  const auto y_dimensions = find_batch_dimensions(y), x_dimensions = find_batch_dimensions(x);
  if (y_dimensions.size() != x_dimensions.size()) return false;
  for (size_t i = 0; i < y_dimensions.size(); ++i) {
    const size_t y_dimension = y_dimensions[i], x_dimension = x_dimensions[i];
    if (y.size[y_dimension] != x.size[x_dimension]) return false;
    constexpr ptrdiff_t weights_stride = 0;
    row_nest.add_dimension(y.size[y_dimension], {y.stride[y_dimension], weights_stride, x.stride[x_dimension]});
  }
  return true;
}

// Returns a matrix with a column for each row of the tensor, without its data.
view make_column_view(const view& v, size_t row_count, ptrdiff_t row_stride) {
  const size_t last_dimension = v.rank - 1;
  return matrix_view(nullptr, v.data_type, v.size[last_dimension], row_count, v.stride[last_dimension], row_stride);
}

// Sets the views of the input x and the output y. If their rows have a common stride, a single product computes all
// rows. Otherwise, the loop nest iterates over single rows. Returns false if x and y have different batch dimensions.
bool set_rows(const view& y, const view& x, matvec_layer& layer) {
  const std::optional<tensor_rows> y_rows = find_uniform_rows(y), x_rows = find_uniform_rows(x);
  if (y_rows && x_rows) {
    layer.y = make_column_view(y, y_rows->count, y_rows->stride);
    layer.x = make_column_view(x, x_rows->count, x_rows->stride);
    return y_rows->count == x_rows->count;
  }
  constexpr size_t single_row = 1;
  constexpr ptrdiff_t unused_stride = 0;
  layer.y = make_column_view(y, single_row, unused_stride);
  layer.x = make_column_view(x, single_row, unused_stride);
  return add_batch_dimensions(y, x, layer.row_nest);
}

enum class plan_status {
  planned,
  size_mismatch,                               // the caller should log an error
  failed
};

// Sets the operands of a matrix-vector product y = w * x + bias for their current sizes, without their data. x has k
// elements in a row, y has n, and w is a matrix [k, n] or, if it is row-major, [n, k].
plan_status plan_layer(const OpCall& call, const matvec_settings& settings, matvec_layer& layer) {
  view y, x, w, bias;
  if (!load_operand_shapes(call, {&y, &x, &w, &bias})) return plan_status::failed;
  const size_t n = y.size[y.rank - 1], k = x.size[x.rank - 1];
  const size_t n_dimension = settings.row_major ? 0 : 1, k_dimension = settings.row_major ? 1 : 0;
  // Sparse weights are encoded, so they have no matrix shape.
  const bool has_matching_weights = settings.sparse || (w.size[k_dimension] == k && w.size[n_dimension] == n);
  if (!has_matching_weights || !set_rows(y, x, layer)) return plan_status::size_mismatch;
  layer.w = matrix_view(nullptr, w.data_type, k, n, w.stride[k_dimension], w.stride[n_dimension]);
  layer.bias = bias;
  layer.activation = settings.activation;
  layer.single_thread = settings.single_thread;
  layer.is_sparse = settings.sparse;
  layer.has_uniform_sum_order = settings.has_uniform_sum_order;
  if (element_count(layer.y) == 0) return plan_status::planned;
  const bool has_bias = bias.rank > 0;
  if (has_bias && bias.size[0] != n) return plan_status::size_mismatch;
  // If both factors are broadcast along the summed dimension, a few bytes of data could cause sums that take years.
  const bool are_factors_broadcast = layer.x.stride[0] == 0 && layer.w.stride[0] == 0;
  return k > 1 && are_factors_broadcast ? plan_status::failed : plan_status::planned;
}

// Computes a product with sparse weights, which are stored in an encoding of `weight_bytes` bytes. If the rows of x and
// y have no common stride, `row_nest` iterates over single rows. Its operands are y, the weights and x, so offset[0]
// and offset[2] are the offsets of a row in y and x. Otherwise, it has a single iteration.
int apply_sparse_layer(const matvec_layer& layer, uint64_t weight_bytes, size_t threads) {
  const std::span encoded_weights(static_cast<const std::byte*>(layer.w.data), weight_bytes);
  constexpr bool fp16_sums = false;
  int status = 0;
  for_each_run(layer.row_nest, all_runs(layer.row_nest), [&](const auto& offset, size_t) {
    if (status != 0) return;
    view x = layer.x, y = layer.y;
    y.data = element_ptr(layer.y, offset[0]);
    x.data = element_ptr(layer.x, offset[2]);
    status = sparse_fully_connected(x, encoded_weights, layer.bias, y, layer.activation, fp16_sums, threads);
  });
  return status;
}

// Executes a matrix-vector product y = w * x + bias, followed by an activation function. The plan, which has the shapes
// of the operands, is kept until a size changes. The data of the operands may be elsewhere in each execution, so it is
// loaded each time.
template <class Record> int execute_matvec_op(const OpCall& call) {
  const CachedPlan<matvec_layer> cached_layer(call, [&](matvec_layer& layer) {
    const plan_status status = plan_layer(call, get_settings(op_params<Record>(call)), layer);
    if (status == plan_status::size_mismatch)
      call.fail(error, "matvec: input shape is not compatible with weights matrix");
    return status == plan_status::planned;
  });
  if (!cached_layer) return -1;
  if (element_count(cached_layer->y) == 0) return 0;
  matvec_layer layer = *cached_layer;
  if (!load_operand_pointers(call, {&layer.y, &layer.x, &layer.w, &layer.bias})) return -1;
  const size_t threads = thread_limit(layer.single_thread);
  if (!layer.is_sparse)
    return fully_connected_batch(layer.x, layer.w, layer.bias, layer.y, layer.activation, layer.row_nest, threads,
                                 layer.has_uniform_sum_order);
  const int64_t weight_bytes = get_tensor_byte_size(call.context, call.input(1));
  if (weight_bytes < 0) return -1;
  return apply_sparse_layer(layer, static_cast<uint64_t>(weight_bytes), threads);
}

template <class Record> std::optional<matvec_layer> load_layer(const OpCall& call) {
  const matvec_settings settings = get_settings(op_params<Record>(call));
  if (settings.sparse) return std::nullopt;
  matvec_layer layer{};
  if (plan_layer(call, settings, layer) != plan_status::planned) return std::nullopt;
  const bool have_rows_common_stride = layer.row_nest.rank == 0;
  if (!have_rows_common_stride || element_count(layer.y) == 0) return std::nullopt;
  if (!load_operand_pointers(call, {&layer.y, &layer.x, &layer.w, &layer.bias})) return std::nullopt;
  return layer;
}

}  // namespace

std::optional<matvec_layer> load_matvec_layer(const OpCall& call) {
  switch (call.op.kernel_id) {
    case KERNEL_MATVEC_GENERIC: return load_layer<velt_graph_matvec_params>(call);
    case KERNEL_MATVEC_NEON: return load_layer<velt_graph_matvec_variant_params>(call);
    case KERNEL_MATVEC_NEON_DYNAMIC: return load_layer<matvec_variant_dynamic_params>(call);
    default: return std::nullopt;
  }
}

namespace {

// --- Shapes ---

// Deduces the shape of the output: that of the input vectors, with the number of outputs as the last size. This number
// is the first size of a row-major matrix, and the second size of another one.
template <class Record> int deduce_matvec_shape(const ShapeCall& call) {
  QEF::shape output_shape = input_sizes(call, 0);
  if (output_shape.rank != call.output().rank)
    return call.fail(error, "matvec op detected unexpected tensor shapes");
  const matvec_settings settings = get_settings(op_params<Record>(call));
  const size_t last_dimension = output_shape.rank - 1u;
  if (settings.sparse) {
    // Sparse weights are encoded, so their shape doesn't contain the output size.
    output_shape[last_dimension] = get_tensor_shape(call.context, call.output()).sizes[last_dimension];
  } else {
    const QEF::shape weights_shape = input_sizes(call, 1);
    output_shape[last_dimension] = weights_shape[settings.row_major ? 0 : 1];
  }
  return write_output_shape(call, no_error, output_shape);
}

// Deduces the shape of the output, and the size of the workspace, which depends on the number of input rows.
int deduce_matvec_variant_shape(const ShapeCall& call) {
  if (const int status = deduce_matvec_shape<matvec_variant_dynamic_params>(call)) return status;
  constexpr size_t workspace_output = 1;
  if (call.op.output_count <= workspace_output) return 0;
  const QEF::shape x = input_sizes(call, 0), w = input_sizes(call, 1);
  if (!x.known() || !w.known()) return write_output_shape(call, no_error, {QEF::shape::unknown}, workspace_output);

  const auto& params = op_params<matvec_variant_dynamic_params>(call);
  const bool row_major = params.row_major != 0;
  matvec_sizes sizes{.n = static_cast<uint64_t>(w[row_major ? 0 : 1]),
                     .k = static_cast<uint64_t>(x[x.rank - 1u]),
                     .row_major = row_major};
  for (size_t i = 0; i + 1 < x.rank; ++i) sizes.rows *= static_cast<uint64_t>(x[i]);
  const auto type_of = [&](const IR::SerializedTensor& tensor) { return get_tensor_data_type(call.context, tensor); };
  const matvec_types types{.vector = type_of(call.input(0)),
                           .matrix = type_of(call.input(1)),
                           .output = type_of(call.output()),
                           .bias = call.op.input_count > 2 ? type_of(call.input(2)) : 0,
                           .compute = params.compute_type};
  const uint64_t bytes = matvec_scratch_size(sizes, types, matvec_back_end(call.op.kernel_id));
  return write_output_shape(call, no_error, {static_cast<int64_t>(bytes)}, workspace_output);
}

// --- Records ---

bool has_matvec_operands(const Operands& operands) {
  return has_float_operands(operands) && operands.output().rank >= 1 && operands.input(0).rank >= 1 &&
         operands.input(1).rank == 2;
}

}  // namespace

bool is_valid_operation(const velt_graph_matvec_params& params, const Operands& operands) {
  const bool is_sparse_kernel = operands.op.kernel_id == KERNEL_SPARSE_MATVEC_GENERIC;
  return has_matvec_operands(operands) && is_layer_activation(params.activation) &&
         params.sparse == (is_sparse_kernel ? 1 : 0);
}
bool is_valid_operation(const matvec_variant_dynamic_params& params, const Operands& operands) {
  const bool has_bias = operands.input_count() > 2;
  const bool has_valid_workspace = operands.output_count() < 2 || operands.output(1).rank == 1;
  return has_matvec_operands(operands) && is_layer_activation(params.activation) &&
         (params.has_bias != 0) == has_bias && has_valid_workspace;
}
bool is_valid_operation(const velt_graph_matvec_variant_params& params, const Operands& operands) {
  return is_valid_operation(params.product, operands);
}

namespace {

// A product has an output, a vector and a matrix. The workspace and the bias are optional.
constexpr OperandLimits product_operand_limits = {.min_inputs = 2};

constexpr KernelInfo generic_kernel(KernelName name) {
  return kernel<velt_graph_matvec_params>(name, product_operand_limits, execute_matvec_op<velt_graph_matvec_params>,
                                          deduce_matvec_shape<velt_graph_matvec_params>);
}
constexpr KernelInfo static_size_kernel(KernelName name) {
  return kernel<velt_graph_matvec_variant_params>(name, product_operand_limits,
                                                  execute_matvec_op<velt_graph_matvec_variant_params>);
}
constexpr KernelInfo dynamic_size_kernel(KernelName name) {
  return kernel<matvec_variant_dynamic_params>(
      name, product_operand_limits, execute_matvec_op<matvec_variant_dynamic_params>, deduce_matvec_variant_shape);
}

constexpr KernelInfo matvec_kernel_table[] = {
    generic_kernel(named<KERNEL_MATVEC_GENERIC>),
    static_size_kernel(named<KERNEL_MATVEC_SME2>),
    dynamic_size_kernel(named<KERNEL_MATVEC_SME2_DYNAMIC>),
    static_size_kernel(named<KERNEL_MATVEC_NEON>),
    dynamic_size_kernel(named<KERNEL_MATVEC_NEON_DYNAMIC>),
    static_size_kernel(named<KERNEL_MATVEC_VXA3>),
    dynamic_size_kernel(named<KERNEL_MATVEC_VXA3_DYNAMIC>),
    static_size_kernel(named<KERNEL_MATVEC_VXA2>),
    dynamic_size_kernel(named<KERNEL_MATVEC_VXA2_DYNAMIC>),
    static_size_kernel(named<KERNEL_MATVEC_VXA1>),
    dynamic_size_kernel(named<KERNEL_MATVEC_VXA1_DYNAMIC>),
    generic_kernel(named<KERNEL_SPARSE_MATVEC_GENERIC>),
};

}  // namespace

extern const std::span<const KernelInfo> matvec_kernels = matvec_kernel_table;

}  // namespace velt
