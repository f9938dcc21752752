// The product of a matrix with one row or a few: executors, shapes, and what their records must say.
#include "foundation/loop_nest.h"
#include "graph/runtime/shape_routines.h"
#include "kernels/fully_connected/fully_connected.h"
#include "ops/matmul/product.h"
#include "ops/matvec/back_ends.h"
#include "ops/matvec/records.h"

#include <algorithm>

namespace velt {
namespace {

// What the records have in common.
struct matvec_settings {
  VELTActivation activation;
  bool row_major, single_thread;
};
matvec_settings settings_of(const velt_graph_matvec_params& r) {
  return {{r.activation, r.alpha, r.beta, {}}, r.keep_layout != 0, r.single_thread != 0};
}
matvec_settings settings_of(const matvec_variant_dynamic_params& r) {
  return {{r.activation, r.alpha, r.beta, {}}, r.row_major != 0, r.single_thread != 0};
}
matvec_settings settings_of(const velt_graph_matvec_variant_params& r) { return settings_of(r.product); }

// The rows of the vector and of the output are all their dimensions but the last. Nothing when they differ.
std::optional<loop_nest<3>> plan_rows(const view& y, const view& x) {
  loop_nest<3> rows;
  for (size_t i = y.rank - 1, k = x.rank - 1;;) {
    while (i > 0 && y.size[i - 1] == 1) --i;
    while (k > 0 && x.size[k - 1] == 1) --k;
    if (i == 0 && k == 0) return rows;
    if (i == 0 || k == 0 || y.size[i - 1] != x.size[k - 1]) return {};
    --i, --k;
    rows.add(y.size[i], {y.stride[i], 0, x.stride[k]});
  }
}

int multiply(const OpCall& call, const matvec_settings& settings) {
  view y, x, w, bias;
  if (!load(call, {&y, &x, &w, &bias})) return -1;
  const size_t of_n = settings.row_major ? 0 : 1, of_k = 1 - of_n, n = w.size[of_n], k = w.size[of_k];
  std::optional<loop_nest<3>> rows = plan_rows(y, x);
  if (!rows || x.size[x.rank - 1] != k || y.size[y.rank - 1] != n || (bias.rank && element_count(bias) != n))
    return call.fail(8, "matvec: input shape is not compatible with weights matrix");
  if (element_count(y) == 0) return 0;
  // As many rows as lie evenly are one layer.
  merge(*rows);
  size_t together = 1;
  ptrdiff_t y_step = 0, x_step = 0;
  if (rows->rank) {
    together = rows->size[0], y_step = rows->stride[0][0], x_step = rows->stride[2][0];
    rows->remove(0);
  }
  return fully_connected_batch(matrix(x, k, together, x.stride[x.rank - 1], x_step),
                               matrix(w, k, n, w.stride[of_k], w.stride[of_n]), bias,
                               matrix(y, n, together, y.stride[y.rank - 1], y_step), settings.activation, *rows,
                               settings.single_thread ? 1 : 0);
}

template <class Record> int execute_matvec_op(const OpCall& call) {
  return multiply(call, settings_of(op_params<Record>(call)));
}

// --- Shapes ---

template <class Record> int deduce_matvec_shape(const ShapeCall& call) {
  QEF::shape shape = input_sizes(call, 0);
  const size_t of_n = settings_of(op_params<Record>(call)).row_major ? 0 : 1;
  if (shape.rank == call.output().rank) {
    shape[shape.rank - 1] = input_sizes(call, 1)[of_n];
    return write_sizes(call, {}, shape);
  }
  return call.fail(8, "matvec op detected unexpected tensor shapes");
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
  return is_matvec(operands) && !record.sparse;
}
bool verify(const matvec_variant_dynamic_params& record, const Operands& operands) {
  return is_matvec(operands) && (record.has_bias != 0) == (operands.inputs() > 2) &&
         (operands.outputs() < 2 || operands.output(1).rank == 1);
}
bool verify(const velt_graph_matvec_variant_params& record, const Operands& operands) {
  return verify(record.product, operands);
}

namespace {

constexpr kernel_row of_known_sizes(uint32_t id, const char* name) {
  return kernel<velt_graph_matvec_variant_params>(id, name, 1, 2, execute_matvec_op<velt_graph_matvec_variant_params>);
}
constexpr kernel_row of_any_size(uint32_t id, const char* name) {
  return kernel<matvec_variant_dynamic_params>(id, name, 1, 2, execute_matvec_op<matvec_variant_dynamic_params>,
                                               deduce_matvec_variant_shape);
}

constexpr kernel_row rows[] = {
    kernel<velt_graph_matvec_params>(0xb00, "KERNEL_MATVEC_GENERIC", 1, 2, execute_matvec_op<velt_graph_matvec_params>,
                                     deduce_matvec_shape<velt_graph_matvec_params>),
    of_known_sizes(0xb60, "KERNEL_MATVEC_SME2"),
    of_any_size(0xb61, "KERNEL_MATVEC_SME2_DYNAMIC"),
    of_known_sizes(0xb62, "KERNEL_MATVEC_NEON"),
    of_any_size(0xb63, "KERNEL_MATVEC_NEON_DYNAMIC"),
    of_known_sizes(0xb64, "KERNEL_MATVEC_VXA3"),
    of_any_size(0xb65, "KERNEL_MATVEC_VXA3_DYNAMIC"),
    of_known_sizes(0xb66, "KERNEL_MATVEC_VXA2"),
    of_any_size(0xb67, "KERNEL_MATVEC_VXA2_DYNAMIC"),
    of_known_sizes(0xb68, "KERNEL_MATVEC_VXA1"),
    of_any_size(0xb69, "KERNEL_MATVEC_VXA1_DYNAMIC"),
};

}  // namespace

extern const std::span<const kernel_row> matvec_kernels;
const std::span<const kernel_row> matvec_kernels = rows;

}  // namespace velt
