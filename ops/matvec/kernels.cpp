// The product of a matrix with one row or a few: executors, shapes, and what their records must say.
#include "graph/runtime/shape_routines.h"
#include "kernels/activation/activation.h"
#include "kernels/fully_connected/fully_connected.h"
#include "kernels/sparse_weights/sparse_weights.h"
#include "ops/matmul/product.h"
#include "ops/matvec/back_ends.h"
#include "ops/matvec/layer.h"

namespace velt {
namespace {

// What the records have in common.
struct matvec_settings {
  VELTActivation activation;
  bool row_major, single_thread, sparse = false, equal_sums = false;
};
matvec_settings settings_of(const velt_graph_matvec_params& r) {
  return {{r.activation, r.alpha, r.beta, {}}, r.keep_layout != 0, r.single_thread != 0, r.sparse != 0};
}
matvec_settings settings_of(const matvec_variant_dynamic_params& r) {
  return {{r.activation, r.alpha, r.beta, {}}, r.row_major != 0, r.single_thread != 0, false, r.equal_sums != 0};
}
matvec_settings settings_of(const velt_graph_matvec_variant_params& r) { return settings_of(r.product); }

// Places of single rows; false when the tensors have other dimensions.
bool list_rows(const view& y, const view& x, loop_nest<3>& rows) {
  for (size_t i = y.rank - 1, k = x.rank - 1;; --i, --k) {
    while (i > 0 && y.size[i - 1] == 1) --i;
    while (k > 0 && x.size[k - 1] == 1) --k;
    if (i == 0 || k == 0) return i == k;
    if (y.size[i - 1] != x.size[k - 1]) return false;
    rows.add(y.size[i - 1], {y.stride[i - 1], 0, x.stride[k - 1]});
  }
}

constexpr const char* sizes_differ = "matvec: input shape is not compatible with weights matrix";

// Plans a layer for the sizes that its operands have now, without data. Answers a message, perhaps an empty one, where
// there is none.
const char* plan_layer(const OpCall& call, const matvec_settings& settings, matvec_layer& made) {
  view y, x, w, bias;
  if (!load_shapes(call, {&y, &x, &w, &bias})) return "";
  const size_t n = y.size[y.rank - 1], k = x.size[x.rank - 1], of_n = settings.row_major ? 0 : 1, of_k = 1 - of_n;
  const auto y_rows = even_rows(y), x_rows = even_rows(x);
  const bool is_even = y_rows && x_rows;
  if ((!settings.sparse && (w.size[of_k] != k || w.size[of_n] != n)) ||
      (is_even ? y_rows->count != x_rows->count : !list_rows(y, x, made.each)))
    return sizes_differ;
  const auto rows_of = [&](const view& v, const std::optional<tensor_rows>& rows) {
    return matrix_view(nullptr, v.data_type, v.size[v.rank - 1], is_even ? rows->count : 1, v.stride[v.rank - 1],
                     is_even ? rows->stride : 0);
  };
  made.x = rows_of(x, x_rows), made.y = rows_of(y, y_rows), made.bias = bias;
  made.w = matrix_view(nullptr, w.data_type, k, n, w.stride[of_k], w.stride[of_n]);
  made.activation = settings.activation, made.single_thread = settings.single_thread, made.is_sparse = settings.sparse;
  made.equal_sums = settings.equal_sums;
  if (element_count(made.y) == 0) return nullptr;
  if (bias.rank > 0 && bias.size[0] != n) return sizes_differ;
  // One number that stands for all of both factors makes sums that could take years.
  return k > 1 && made.x.stride[0] == 0 && made.w.stride[0] == 0 ? "" : nullptr;
}

int multiply_sparse(const matvec_layer& layer, uint64_t bytes, size_t threads) {
  const std::span block(static_cast<const std::byte*>(layer.w.data), bytes);
  view x = layer.x, y = layer.y;
  int status = 0;
  for_each_run(layer.each, all_runs(layer.each), [&](const auto& offset, size_t) {
    y.data = element_ptr(layer.y, offset[0]);
    x.data = element_ptr(layer.x, offset[2]);
    if (status == 0) status = sparse_fully_connected(x, block, layer.bias, y, layer.activation, false, threads);
  });
  return status;
}

template <class Record> int execute_matvec_op(const OpCall& call) {
  const SizedPlan<matvec_layer> planned(call, [&](matvec_layer& made) {
    const char* const problem = plan_layer(call, settings_of(op_params<Record>(call)), made);
    if (problem && *problem) call.fail(error, problem);
    return !problem;
  });
  if (!planned) return -1;
  if (element_count(planned->y) == 0) return 0;
  matvec_layer l = *planned;
  if (!find_data(call, {&l.y, &l.x, &l.w, &l.bias})) return -1;
  const size_t threads = l.single_thread ? 1 : 0;
  if (!l.is_sparse) return fully_connected_batch(l.x, l.w, l.bias, l.y, l.activation, l.each, threads, l.equal_sums);
  const int64_t bytes = get_tensor_byte_size(call.context, call.input(1));
  return bytes < 0 ? -1 : multiply_sparse(l, static_cast<uint64_t>(bytes), threads);
}

}  // namespace

std::optional<matvec_layer> find_layer(const OpCall& call) {
  const auto read = [&](const matvec_settings& settings) -> std::optional<matvec_layer> {
    matvec_layer found{};
    if (settings.sparse || plan_layer(call, settings, found) || found.each.rank > 0 || element_count(found.y) == 0 ||
        !find_data(call, {&found.y, &found.x, &found.w, &found.bias}))
      return {};
    return found;
  };
  switch (call.op.kernel_id) {
    case KERNEL_MATVEC_GENERIC: return read(settings_of(op_params<velt_graph_matvec_params>(call)));
    case KERNEL_MATVEC_NEON: return read(settings_of(op_params<velt_graph_matvec_variant_params>(call)));
    case KERNEL_MATVEC_NEON_DYNAMIC: return read(settings_of(op_params<matvec_variant_dynamic_params>(call)));
    default: return {};
  }
}

namespace {

// --- Shapes ---

template <class Record> int deduce_matvec_shape(const ShapeCall& call) {
  QEF::shape shape = input_sizes(call, 0);
  const matvec_settings settings = settings_of(op_params<Record>(call));
  if (shape.rank == call.output().rank) {
    const size_t last = shape.rank - 1u;             // a block of sparse weights doesn't tell it
    shape[last] = settings.sparse ? get_tensor_shape(call.context, call.output()).sizes[last]
                                  : input_sizes(call, 1)[settings.row_major ? 0 : 1];
    return write_sizes(call, {}, shape);
  }
  return call.fail(error, "matvec op detected unexpected tensor shapes");
}

// The workspace that the back end reserves changes with the number of rows.
int deduce_matvec_variant_shape(const ShapeCall& call) {
  if (const int status = deduce_matvec_shape<matvec_variant_dynamic_params>(call)) return status;
  if (call.op.output_count < 2) return 0;
  const auto& record = op_params<matvec_variant_dynamic_params>(call);
  const QEF::shape x = input_sizes(call, 0), w = input_sizes(call, 1);
  if (!x.known() || !w.known()) return write_sizes(call, {}, {QEF::shape::unknown}, 1);
  const auto size = [](int64_t n) { return static_cast<uint64_t>(n); };
  const bool row_major = record.row_major;
  matvec_sizes sizes{.n = size(w[row_major ? 0 : 1]), .k = size(x[x.rank - 1u]), .row_major = row_major};
  for (size_t i = 0; i + 1 < x.rank; ++i) sizes.rows *= size(x[i]);
  const auto type = [&](const IR::SerializedTensor& tensor) { return get_tensor_data_type(call.context, tensor); };
  const matvec_types types{.vector = type(call.input(0)),
                           .matrix = type(call.input(1)),
                           .output = type(call.output()),
                           .bias = call.op.input_count > 2 ? type(call.input(2)) : 0,
                           .compute = record.compute_type};
  const uint64_t bytes = matvec_scratch_size(sizes, types, matvec_back_end_of(call.op.kernel_id));
  return write_sizes(call, {}, {static_cast<int64_t>(bytes)}, 1);
}

// --- Records ---

bool is_matvec(const Operands& operands) {
  return all_floating(operands) && operands.output().rank >= 1 && operands.input(0).rank >= 1 &&
         operands.input(1).rank == 2;
}

}  // namespace

bool verify(const velt_graph_matvec_params& record, const Operands& operands) {
  return is_matvec(operands) && is_layer_activation(record.activation) &&
         record.sparse == (operands.op.kernel_id == KERNEL_SPARSE_MATVEC_GENERIC);
}
bool verify(const matvec_variant_dynamic_params& record, const Operands& operands) {
  return is_matvec(operands) && is_layer_activation(record.activation) &&
         (record.has_bias != 0) == (operands.input_count() > 2) &&
         (operands.output_count() < 2 || operands.output(1).rank == 1);
}
bool verify(const velt_graph_matvec_variant_params& record, const Operands& operands) {
  return verify(record.product, operands);
}

namespace {

constexpr KernelRow of_known_sizes(KernelName name) {
  return kernel<velt_graph_matvec_variant_params>(name, 1, 2, execute_matvec_op<velt_graph_matvec_variant_params>);
}
constexpr KernelRow of_any_size(KernelName name) {
  return kernel<matvec_variant_dynamic_params>(name, 1, 2, execute_matvec_op<matvec_variant_dynamic_params>,
                                               deduce_matvec_variant_shape);
}

constexpr KernelRow rows[] = {
    kernel<velt_graph_matvec_params>(named<KERNEL_MATVEC_GENERIC>, 1, 2, execute_matvec_op<velt_graph_matvec_params>,
                                     deduce_matvec_shape<velt_graph_matvec_params>),
    of_known_sizes(named<KERNEL_MATVEC_SME2>),
    of_any_size(named<KERNEL_MATVEC_SME2_DYNAMIC>),
    of_known_sizes(named<KERNEL_MATVEC_NEON>),
    of_any_size(named<KERNEL_MATVEC_NEON_DYNAMIC>),
    of_known_sizes(named<KERNEL_MATVEC_VXA3>),
    of_any_size(named<KERNEL_MATVEC_VXA3_DYNAMIC>),
    of_known_sizes(named<KERNEL_MATVEC_VXA2>),
    of_any_size(named<KERNEL_MATVEC_VXA2_DYNAMIC>),
    of_known_sizes(named<KERNEL_MATVEC_VXA1>),
    of_any_size(named<KERNEL_MATVEC_VXA1_DYNAMIC>),
    kernel<velt_graph_matvec_params>(named<KERNEL_SPARSE_MATVEC_GENERIC>, 1, 2,
                                     execute_matvec_op<velt_graph_matvec_params>,
                                     deduce_matvec_shape<velt_graph_matvec_params>),
};

}  // namespace

extern const std::span<const KernelRow> matvec_kernels = rows;

}  // namespace velt
