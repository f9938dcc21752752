// Executes matrix-vector products in graphs, deduces their shapes, and checks their serialized parameters.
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
matvec_settings get_settings(const velt_graph_matvec_params& params) {
  return {{params.activation, params.alpha, params.beta, {}}, params.keep_layout != 0, params.single_thread != 0,
          params.sparse != 0};
}
matvec_settings get_settings(const matvec_variant_dynamic_params& params) {
  return {{params.activation, params.alpha, params.beta, {}}, params.row_major != 0, params.single_thread != 0, false,
          params.equal_sums != 0};
}
matvec_settings get_settings(const velt_graph_matvec_variant_params& params) { return get_settings(params.product); }

// Adds the batch dimensions of the output y and the input x to `row_nest`, so that the loop nest iterates over single
// rows. Returns false if x and y have different batch dimensions.
bool add_batch_dimensions(const view& y, const view& x, loop_nest<3>& row_nest) {
  for (size_t i = y.rank - 1, k = x.rank - 1;; --i, --k) {
    while (i > 0 && y.size[i - 1] == 1) --i;
    while (k > 0 && x.size[k - 1] == 1) --k;
    if (i == 0 || k == 0) return i == k;
    if (y.size[i - 1] != x.size[k - 1]) return false;
    row_nest.add_dimension(y.size[i - 1], {y.stride[i - 1], 0, x.stride[k - 1]});
  }
}

constexpr const char* size_mismatch_message = "matvec: input shape is not compatible with weights matrix";

// Sets the operands of a matrix-vector product, without their data, for the current sizes. Returns null on success, or
// an error message if the operands are invalid. The message is empty for errors that aren't logged.
const char* plan_layer_and_get_error(const OpCall& call, const matvec_settings& settings, matvec_layer& layer) {
  view y, x, w, bias;
  if (!load_operand_shapes(call, {&y, &x, &w, &bias})) return "";
  const size_t n = y.size[y.rank - 1], k = x.size[x.rank - 1], n_dimension = settings.row_major ? 0 : 1,
               k_dimension = 1 - n_dimension;
  const auto y_rows = find_uniform_rows(y), x_rows = find_uniform_rows(x);
  const bool has_uniform_rows = y_rows && x_rows;
  if ((!settings.sparse && (w.size[k_dimension] != k || w.size[n_dimension] != n)) ||
      (has_uniform_rows ? y_rows->count != x_rows->count : !add_batch_dimensions(y, x, layer.row_nest)))
    return size_mismatch_message;
  const auto make_matrix_view = [&](const view& v, const std::optional<tensor_rows>& rows) {
    return matrix_view(nullptr, v.data_type, v.size[v.rank - 1], has_uniform_rows ? rows->count : 1,
                       v.stride[v.rank - 1], has_uniform_rows ? rows->stride : 0);
  };
  layer.x = make_matrix_view(x, x_rows), layer.y = make_matrix_view(y, y_rows), layer.bias = bias;
  layer.w = matrix_view(nullptr, w.data_type, k, n, w.stride[k_dimension], w.stride[n_dimension]);
  layer.activation = settings.activation, layer.single_thread = settings.single_thread,
  layer.is_sparse = settings.sparse;
  layer.has_uniform_sum_order = settings.has_uniform_sum_order;
  if (element_count(layer.y) == 0) return nullptr;
  if (bias.rank > 0 && bias.size[0] != n) return size_mismatch_message;
  // If both factors are broadcast along the summed dimension, a few bytes of data could cause sums that take years.
  return k > 1 && layer.x.stride[0] == 0 && layer.w.stride[0] == 0 ? "" : nullptr;
}

int apply_sparse_layer(const matvec_layer& layer, uint64_t weight_bytes, size_t threads) {
  const std::span encoded_weights(static_cast<const std::byte*>(layer.w.data), weight_bytes);
  view x = layer.x, y = layer.y;
  int status = 0;
  for_each_run(layer.row_nest, all_runs(layer.row_nest), [&](const auto& offset, size_t) {
    y.data = element_ptr(layer.y, offset[0]);
    x.data = element_ptr(layer.x, offset[2]);
    if (status == 0)
      status = sparse_fully_connected(x, encoded_weights, layer.bias, y, layer.activation, false, threads);
  });
  return status;
}

template <class Record> int execute_matvec_op(const OpCall& call) {
  const CachedPlan<matvec_layer> cached_layer(call, [&](matvec_layer& layer) {
    const char* const error_text = plan_layer_and_get_error(call, get_settings(op_params<Record>(call)), layer);
    if (error_text && *error_text) call.fail(error, error_text);
    return !error_text;
  });
  if (!cached_layer) return -1;
  if (element_count(cached_layer->y) == 0) return 0;
  matvec_layer layer = *cached_layer;
  if (!load_operand_pointers(call, {&layer.y, &layer.x, &layer.w, &layer.bias})) return -1;
  const size_t threads = layer.single_thread ? 1 : 0;
  if (!layer.is_sparse)
    return fully_connected_batch(layer.x, layer.w, layer.bias, layer.y, layer.activation, layer.row_nest, threads,
                                 layer.has_uniform_sum_order);
  const int64_t weight_bytes = get_tensor_byte_size(call.context, call.input(1));
  return weight_bytes < 0 ? -1 : apply_sparse_layer(layer, static_cast<uint64_t>(weight_bytes), threads);
}

}  // namespace

std::optional<matvec_layer> load_matvec_layer(const OpCall& call) {
  const auto load_layer = [&](const matvec_settings& settings) -> std::optional<matvec_layer> {
    matvec_layer layer{};
    if (settings.sparse || plan_layer_and_get_error(call, settings, layer) || layer.row_nest.rank > 0 ||
        element_count(layer.y) == 0 || !load_operand_pointers(call, {&layer.y, &layer.x, &layer.w, &layer.bias}))
      return {};
    return layer;
  };
  switch (call.op.kernel_id) {
    case KERNEL_MATVEC_GENERIC: return load_layer(get_settings(op_params<velt_graph_matvec_params>(call)));
    case KERNEL_MATVEC_NEON: return load_layer(get_settings(op_params<velt_graph_matvec_variant_params>(call)));
    case KERNEL_MATVEC_NEON_DYNAMIC: return load_layer(get_settings(op_params<matvec_variant_dynamic_params>(call)));
    default: return {};
  }
}

namespace {

// --- Shapes ---

template <class Record> int deduce_matvec_shape(const ShapeCall& call) {
  QEF::shape output_shape = input_sizes(call, 0);
  const matvec_settings settings = get_settings(op_params<Record>(call));
  if (output_shape.rank == call.output().rank) {
    // Sparse weights are encoded, so their shape doesn't contain the output size.
    const size_t last_dimension = output_shape.rank - 1u;
    output_shape[last_dimension] = settings.sparse ? get_tensor_shape(call.context, call.output()).sizes[last_dimension]
                                                   : input_sizes(call, 1)[settings.row_major ? 0 : 1];
    return write_output_shape(call, {}, output_shape);
  }
  return call.fail(error, "matvec op detected unexpected tensor shapes");
}

// Deduces the shape of the output, and the size of the workspace, which depends on the number of input rows.
int deduce_matvec_variant_shape(const ShapeCall& call) {
  if (const int status = deduce_matvec_shape<matvec_variant_dynamic_params>(call)) return status;
  if (call.op.output_count < 2) return 0;
  const auto& params = op_params<matvec_variant_dynamic_params>(call);
  const QEF::shape x = input_sizes(call, 0), w = input_sizes(call, 1);
  if (!x.known() || !w.known()) return write_output_shape(call, {}, {QEF::shape::unknown}, 1);
  const auto to_unsigned = [](int64_t n) { return static_cast<uint64_t>(n); };
  const bool row_major = params.row_major;
  matvec_sizes sizes{.n = to_unsigned(w[row_major ? 0 : 1]), .k = to_unsigned(x[x.rank - 1u]), .row_major = row_major};
  for (size_t i = 0; i + 1 < x.rank; ++i) sizes.rows *= to_unsigned(x[i]);
  const auto data_type_of_tensor = [&](const IR::SerializedTensor& tensor) {
    return get_tensor_data_type(call.context, tensor);
  };
  const matvec_types types{.vector = data_type_of_tensor(call.input(0)),
                           .matrix = data_type_of_tensor(call.input(1)),
                           .output = data_type_of_tensor(call.output()),
                           .bias = call.op.input_count > 2 ? data_type_of_tensor(call.input(2)) : 0,
                           .compute = params.compute_type};
  const uint64_t bytes = matvec_scratch_size(sizes, types, matvec_back_end(call.op.kernel_id));
  return write_output_shape(call, {}, {static_cast<int64_t>(bytes)}, 1);
}

// --- Records ---

bool has_matvec_operands(const Operands& operands) {
  return has_float_operands(operands) && operands.output().rank >= 1 && operands.input(0).rank >= 1 &&
         operands.input(1).rank == 2;
}

}  // namespace

bool is_valid_operation(const velt_graph_matvec_params& params, const Operands& operands) {
  return has_matvec_operands(operands) && is_layer_activation(params.activation) &&
         params.sparse == (operands.op.kernel_id == KERNEL_SPARSE_MATVEC_GENERIC);
}
bool is_valid_operation(const matvec_variant_dynamic_params& params, const Operands& operands) {
  return has_matvec_operands(operands) && is_layer_activation(params.activation) &&
         (params.has_bias != 0) == (operands.input_count() > 2) &&
         (operands.output_count() < 2 || operands.output(1).rank == 1);
}
bool is_valid_operation(const velt_graph_matvec_variant_params& params, const Operands& operands) {
  return is_valid_operation(params.product, operands);
}

namespace {

constexpr KernelInfo static_size_kernel(KernelName name) {
  return kernel<velt_graph_matvec_variant_params>(name, 1, 2, execute_matvec_op<velt_graph_matvec_variant_params>);
}
constexpr KernelInfo dynamic_size_kernel(KernelName name) {
  return kernel<matvec_variant_dynamic_params>(name, 1, 2, execute_matvec_op<matvec_variant_dynamic_params>,
                                               deduce_matvec_variant_shape);
}

constexpr KernelInfo matvec_kernel_table[] = {
    kernel<velt_graph_matvec_params>(named<KERNEL_MATVEC_GENERIC>, 1, 2, execute_matvec_op<velt_graph_matvec_params>,
                                     deduce_matvec_shape<velt_graph_matvec_params>),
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
    kernel<velt_graph_matvec_params>(named<KERNEL_SPARSE_MATVEC_GENERIC>, 1, 2,
                                     execute_matvec_op<velt_graph_matvec_params>,
                                     deduce_matvec_shape<velt_graph_matvec_params>),
};

}  // namespace

extern const std::span<const KernelInfo> matvec_kernels = matvec_kernel_table;

}  // namespace velt
