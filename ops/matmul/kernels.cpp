// Matrix products: executors, shapes, and what their records must say. Sizes and strides are taken from the operands,
// so the record only tells which of them are transposed.
#include "graph/runtime/op_call.h"
#include "kernels/fully_connected/fully_connected.h"
#include "kernels/gemm/gemm.h"
#include "ops/matmul/records.h"
#include "platform/qef/shape_rules.h"

#include <algorithm>

namespace velt {
namespace {

struct product_operands { view out, right, left, bias; };

// The operands of a product, with data unless the result is empty; false when one has an unknown size or no data.
bool load(const OpCall& call, product_operands& operands) {
  const auto shape = [&](const IR::SerializedTensor& tensor, view& v) {
    if (has_unknown_size(call.context, tensor)) return false;
    v = make_tensor_shape_view(call.context, tensor);
    return true;
  };
  if (!shape(call.output(), operands.out) || !shape(call.input(0), operands.right) ||
      !shape(call.input(1), operands.left))
    return false;
  if (call.input_count() > 2 && !shape(call.input(2), operands.bias)) return false;
  if (element_count(operands.out) == 0) return true;
  const auto data = [&](const IR::SerializedTensor& tensor, view& v) {
    v.data = get_tensor_data(call.context, tensor);
    return v.data || element_count(v) == 0;
  };
  return data(call.output(), operands.out) && data(call.input(0), operands.right) &&
         data(call.input(1), operands.left) && (call.input_count() < 3 || data(call.input(2), operands.bias));
}

QEF::shape shape_of(const view& v) {
  QEF::shape shape;
  for (size_t i = 0; i < v.rank; ++i) shape.add(static_cast<int64_t>(v.size[i]));
  return shape;
}

// A matrix of two dimensions of `v`; `from` supplies type and data.
view matrix(const view& from, size_t rows, size_t columns, ptrdiff_t row_stride, ptrdiff_t column_stride) {
  view m = from;
  m.rank = 2;
  m.size[0] = rows, m.size[1] = columns;
  m.stride[0] = row_stride, m.stride[1] = column_stride;
  return m;
}

// Rows of all batch items are rows of one product when only the left operand has a batch and its rows follow on.
void fold_rows(product_operands& o) {
  while (o.out.rank > 2 && o.right.rank == 2 && o.left.rank == o.out.rank) {
    const size_t r = o.out.rank - 2, b = r - 1;
    const auto continues = [&](const view& v) {
      return v.stride[b] == static_cast<ptrdiff_t>(v.size[r]) * v.stride[r];
    };
    if (o.left.size[b] != o.out.size[b] || !continues(o.left) || !continues(o.out)) return;
    for (view* v : {&o.left, &o.out}) {
      v->size[b] *= v->size[r];
      v->stride[b] = v->stride[r];
      v->size[r] = v->size[r + 1];
      v->stride[r] = v->stride[r + 1];
      --v->rank;
    }
  }
}

int multiply(const OpCall& call, bool transpose_x, bool transpose_y, bool single_thread) {
  product_operands o;
  if (!load(call, o)) return -1;
  QEF::shape result;
  if (!QEF::shape_rules::matmul(shape_of(o.left), shape_of(o.right), transpose_x, transpose_y, result).empty() ||
      !(result == shape_of(o.out)))
    return call.fail(8, "matmul op detected incompatible tensor shapes");
  if (element_count(o.out) == 0) return 0;
  const size_t n = o.out.size[o.out.rank - 1];
  if (o.bias.rank && element_count(o.bias) != n)
    return call.fail(8, "matmul op detected incompatible tensor shape for bias");
  if (!transpose_x) fold_rows(o);

  const size_t m = o.out.size[o.out.rank - 2], k = o.left.size[o.left.rank - (transpose_x ? 2 : 1)];
  const auto strides = [](const view& v) { return std::pair(v.stride[v.rank - 2], v.stride[v.rank - 1]); };
  const auto [right_rows, right_columns] = strides(o.right);
  const auto [left_rows, left_columns] = strides(o.left);
  const view c = matrix(o.out, n, m, o.out.stride[o.out.rank - 1], o.out.stride[o.out.rank - 2]);
  const view a =
      transpose_y ? matrix(o.right, n, k, right_rows, right_columns) : matrix(o.right, n, k, right_columns, right_rows);
  const view b =
      transpose_x ? matrix(o.left, k, m, left_rows, left_columns) : matrix(o.left, k, m, left_columns, left_rows);
  loop_nest<3> batch;
  for (size_t i = o.out.rank - 2; i-- > 0;) {
    const auto stride = [&](const view& v) {
      const size_t missing = o.out.rank - v.rank;
      return i < missing || v.size[i - missing] == 1 ? ptrdiff_t{0} : v.stride[i - missing];
    };
    batch.add(o.out.size[i], {o.out.stride[i], stride(o.right), stride(o.left)});
  }
  return gemm_batch(a, b, c, o.bias, 1, 0, batch, single_thread ? 1 : 0);
}

int execute_matmul_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_matmul_params>(call);
  return multiply(call, record.transpose_x, record.transpose_y, record.single_thread);
}

int execute_matmul_dynamic_op(const OpCall& call) {
  const auto& record = op_params<matmul_dynamic_params>(call);
  return multiply(call, record.transpose_x, record.transpose_y, record.single_thread != 0);
}

int execute_matvec_generic_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_matvec_params>(call);
  product_operands o;                                   // input 0 is the vector here, input 1 the matrix
  if (!load(call, o)) return -1;
  const view &x = o.right, &w = o.left;
  const size_t n = w.size[record.keep_layout ? 0 : 1], k = w.size[record.keep_layout ? 1 : 0], rank = x.rank;
  bool fits = rank == o.out.rank && x.size[rank - 1] == k && o.out.size[rank - 1] == n &&
              (!o.bias.rank || element_count(o.bias) == n);
  for (size_t i = 0; fits && i + 1 < rank; ++i) fits = x.size[i] == o.out.size[i];
  if (!fits) return call.fail(8, "matvec op detected unexpected tensor shapes");
  if (element_count(o.out) == 0) return 0;
  const view weights =
      record.keep_layout ? matrix(w, k, n, w.stride[1], w.stride[0]) : matrix(w, k, n, w.stride[0], w.stride[1]);
  // As many rows as lie evenly are one call.
  loop_nest<2> rows;
  for (size_t i = rank - 1; i-- > 0;) rows.add(x.size[i], {o.out.stride[i], x.stride[i]});
  drop_units(rows);
  merge(rows);
  const size_t together = rows.rank ? rows.size[0] : 1;
  const ptrdiff_t out_stride = rows.rank ? rows.stride[0][0] : 0, x_stride = rows.rank ? rows.stride[1][0] : 0;
  if (rows.rank) rows.remove(0);
  int result = 0;
  for_each_run(rows, all_rows(rows), [&](const auto& offset, size_t) {
    view in = matrix(x, k, together, x.stride[rank - 1], x_stride),
         out = matrix(o.out, n, together, o.out.stride[rank - 1], out_stride);
    in.data = static_cast<std::byte*>(in.data) + offset[1] * static_cast<ptrdiff_t>(element_bytes(in.data_type));
    out.data = static_cast<std::byte*>(out.data) + offset[0] * static_cast<ptrdiff_t>(element_bytes(out.data_type));
    const VELTActivation activation{record.activation, record.alpha, record.beta, {}};
    if (result == 0) result = fully_connected(in, weights, o.bias, out, activation, record.single_thread ? 1 : 0);
  });
  return result;
}

// --- Shapes ---

int write_shape(const ShapeCall& call, const QEF::shape& shape) {
  OutputSizes sizes = call.sizes();
  bool fits = shape.rank == sizes.rank();
  for (size_t i = 0; fits && i < shape.rank; ++i) fits = sizes.set(i, shape[i]);
  return fits ? 0 : call.fail(8, "the result of a matrix product has another rank than its output");
}

QEF::shape current_shape(const ShapeCall& call, size_t input) {
  QEF::shape shape;
  const IR::SerializedTensor& tensor = call.input(input);
  for (size_t i = 0; i < tensor.rank; ++i) shape.add(get_tensor_sizes(call.context, tensor)[i]);
  return shape;
}

int deduce_matmul(const ShapeCall& call, bool transpose_x, bool transpose_y) {
  QEF::shape result;
  const std::string problem =
      QEF::shape_rules::matmul(current_shape(call, 1), current_shape(call, 0), transpose_x, transpose_y, result);
  return problem.empty() ? write_shape(call, result) : call.fail(8, problem.c_str());
}

int deduce_matmul_shape(const ShapeCall& call) {
  const auto& record = op_params<velt_graph_matmul_params>(call);
  return deduce_matmul(call, record.transpose_x, record.transpose_y);
}

int deduce_matmul_dynamic_shape(const ShapeCall& call) {
  const auto& record = op_params<matmul_dynamic_params>(call);
  return deduce_matmul(call, record.transpose_x, record.transpose_y);
}

int deduce_matvec_shape(const ShapeCall& call) {
  QEF::shape shape = current_shape(call, 0);
  const QEF::shape matrix = current_shape(call, 1);
  shape[shape.rank - 1] = matrix[op_params<velt_graph_matvec_params>(call).keep_layout ? 0 : 1];
  return write_shape(call, shape);
}

// --- Records ---

VELTDataType type_of(const Operands& operands, const IR::SerializedTensor& tensor) {
  return get_tensor_data_type(operands.graph, tensor);
}

bool all_floating(const Operands& operands) {
  for (size_t i = 0; i < std::min<size_t>(4, operands.outputs() + operands.inputs()); ++i) {
    const VELTDataType type = type_of(operands, get_op_tensor(operands.graph, operands.op, i));
    if (type != VELTDataTypeFloat16 && type != VELTDataTypeFloat32 && type != VELTDataTypeBFloat16) return false;
  }
  return operands.inputs() < 3 || operands.input(2).rank == 1;
}

bool is_product(const Operands& operands) {
  return all_floating(operands) && operands.output().rank >= 2 && operands.input(0).rank >= 2 &&
         operands.input(1).rank >= 2 && operands.outputs() == 1;
}

}  // namespace

bool verify(const velt_graph_matmul_params&, const Operands& operands) { return is_product(operands); }
bool verify(const matmul_dynamic_params&, const Operands& operands) { return is_product(operands); }
bool verify(const velt_graph_matvec_params& record, const Operands& operands) {
  return all_floating(operands) && !record.sparse && record.activation == 0 && operands.output().rank >= 1 &&
         operands.input(0).rank >= 1 && operands.input(1).rank == 2;
}

namespace {

constexpr kernel_row rows[] = {
    kernel<velt_graph_matvec_params>(0xb00, "KERNEL_MATVEC_GENERIC", 1, 2, execute_matvec_generic_op,
                                     deduce_matvec_shape),
    kernel<velt_graph_matmul_params>(0xb02, "KERNEL_MATMUL_INTEL64", 1, 2, execute_matmul_op, deduce_matmul_shape),
    kernel<matmul_dynamic_params>(0xb07, "KERNEL_MATMUL_INTEL64_DYNAMIC", 1, 2, execute_matmul_dynamic_op,
                                  deduce_matmul_dynamic_shape),
};

}  // namespace

extern const std::span<const kernel_row> matmul_kernels;
const std::span<const kernel_row> matmul_kernels = rows;

}  // namespace velt
