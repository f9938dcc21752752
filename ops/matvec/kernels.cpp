// The product of a matrix with one row or a few: executor, shapes, and what the record must say.
#include "foundation/loop_nest.h"
#include "kernels/fully_connected/fully_connected.h"
#include "ops/matmul/product.h"
#include "ops/matvec/records.h"

namespace velt {
namespace {

int execute_matvec_generic_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_matvec_params>(call);
  view y, x, w, bias;
  if (!load(call, {&y, &x, &w, &bias})) return -1;
  const size_t n = w.size[record.keep_layout ? 0 : 1], k = w.size[record.keep_layout ? 1 : 0], rank = x.rank;
  bool fits = rank == y.rank && x.size[rank - 1] == k && y.size[rank - 1] == n &&
              (!bias.rank || element_count(bias) == n);
  for (size_t i = 0; fits && i + 1 < rank; ++i) fits = x.size[i] == y.size[i];
  if (!fits) return call.fail(8, "matvec op detected unexpected tensor shapes");
  if (element_count(y) == 0) return 0;
  const view weights =
      record.keep_layout ? matrix(w, k, n, w.stride[1], w.stride[0]) : matrix(w, k, n, w.stride[0], w.stride[1]);
  // As many rows as lie evenly are one call.
  loop_nest<2> rows;
  for (size_t i = rank - 1; i-- > 0;) rows.add(x.size[i], {y.stride[i], x.stride[i]});
  drop_units(rows);
  merge(rows);
  const size_t together = rows.rank ? rows.size[0] : 1;
  const ptrdiff_t out_stride = rows.rank ? rows.stride[0][0] : 0, x_stride = rows.rank ? rows.stride[1][0] : 0;
  if (rows.rank) rows.remove(0);
  int result = 0;
  for_each_run(rows, all_rows(rows), [&](const auto& offset, size_t) {
    view in = matrix(x, k, together, x.stride[rank - 1], x_stride),
         out = matrix(y, n, together, y.stride[rank - 1], out_stride);
    in.data = static_cast<std::byte*>(in.data) + offset[1] * static_cast<ptrdiff_t>(element_bytes(in.data_type));
    out.data = static_cast<std::byte*>(out.data) + offset[0] * static_cast<ptrdiff_t>(element_bytes(out.data_type));
    const VELTActivation activation{record.activation, record.alpha, record.beta, {}};
    if (result == 0) result = fully_connected(in, weights, bias, out, activation, record.single_thread ? 1 : 0);
  });
  return result;
}

int deduce_matvec_shape(const ShapeCall& call) {
  QEF::shape shape = current_shape(call, 0);
  const QEF::shape matrix = current_shape(call, 1);
  shape[shape.rank - 1] = matrix[op_params<velt_graph_matvec_params>(call).keep_layout ? 0 : 1];
  return write_shape(call, shape);
}

}  // namespace

bool verify(const velt_graph_matvec_params& record, const Operands& operands) {
  return all_floating(operands) && !record.sparse && record.activation == 0 && operands.output().rank >= 1 &&
         operands.input(0).rank >= 1 && operands.input(1).rank == 2;
}

namespace {

constexpr kernel_row rows[] = {
    kernel<velt_graph_matvec_params>(0xb00, "KERNEL_MATVEC_GENERIC", 1, 2, execute_matvec_generic_op,
                                     deduce_matvec_shape),
};

}  // namespace

extern const std::span<const kernel_row> matvec_kernels;
const std::span<const kernel_row> matvec_kernels = rows;

}  // namespace velt
