// Matrix products: executors, shapes, and what their records must say. Sizes and strides are taken from the operands,
// so the record only tells which of them are transposed.
#include "graph/runtime/op_call.h"
#include "kernels/gemm/gemm.h"
#include "ops/matmul/product.h"
#include "ops/matmul/records.h"
#include "platform/qef/shape_rules.h"

namespace velt {
namespace {

struct product_operands { view out, right, left, bias; };

QEF::shape shape_of(const view& v) {
  QEF::shape shape;
  for (size_t i = 0; i < v.rank; ++i) shape.add(static_cast<int64_t>(v.size[i]));
  return shape;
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
  if (!load(call, {&o.out, &o.right, &o.left, &o.bias})) return -1;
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

// --- Shapes ---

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

// --- Records ---

bool is_product(const Operands& operands) {
  return all_floating(operands) && operands.output().rank >= 2 && operands.input(0).rank >= 2 &&
         operands.input(1).rank >= 2 && operands.outputs() == 1;
}

}  // namespace

bool verify(const velt_graph_matmul_params&, const Operands& operands) { return is_product(operands); }
bool verify(const matmul_dynamic_params&, const Operands& operands) { return is_product(operands); }
namespace {

constexpr kernel_row rows[] = {
    kernel<velt_graph_matmul_params>(0xb02, "KERNEL_MATMUL_INTEL64", 1, 2, execute_matmul_op, deduce_matmul_shape),
    kernel<matmul_dynamic_params>(0xb07, "KERNEL_MATMUL_INTEL64_DYNAMIC", 1, 2, execute_matmul_dynamic_op,
                                  deduce_matmul_dynamic_shape),
};

}  // namespace

extern const std::span<const kernel_row> matmul_kernels;
const std::span<const kernel_row> matmul_kernels = rows;

}  // namespace velt
