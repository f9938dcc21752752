// Matrix products with grouped weights, where each group has its own lookup table or scale. Only devices can compute
// them. This processor can load graphs with these products and deduce their shapes.
#include "foundation/layout.h"
#include "foundation/target.h"
#include "graph/runtime/shape_routines.h"
#include "ops/matmul/devices/three_bit_weights.h"
#include "ops/matmul/records.h"

namespace velt {
namespace {

int execute_grouped_matmul(const OpCall& call) {
  return call.fail(error, "Model was compiled for hardware not available on this device");
}

// Returns the size that results from two sizes of a batch dimension, where 1 is broadcast.
int64_t broadcast_batch_sizes(int64_t weights_size, int64_t x_size) {
  if (weights_size < 0 || x_size < 0) return IR::dynamic_size;
  return weights_size == 1 ? x_size : weights_size;
}

// Sets and returns the shape of the output. The number of rows is that of the activations, input 1. Batch dimensions
// are broadcast from both inputs. The number of columns is static, so it stays unchanged.
QEF::shape deduce_output_shape(const ShapeCall& call) {
  const QEF::shape weights = input_sizes(call, 0), x = input_sizes(call, 1);
  SizeWriter out = call.output_sizes();
  const size_t rank = out.rank(), row_dimension = rank - 2;
  // Aligns the dimensions of an input with those of the output from the last one on.
  const auto size_or_one = [&](const QEF::shape& shape, size_t out_dimension) {
    const bool lacks_dimension = out_dimension + shape.rank < rank;
    return lacks_dimension ? 1 : shape[out_dimension + shape.rank - rank];
  };
  for (size_t i = 0; i < row_dimension; ++i)
    out.set_if_dynamic(i, broadcast_batch_sizes(size_or_one(weights, i), size_or_one(x, i)));
  const int64_t rows = size_or_one(x, row_dimension);
  out.set_if_dynamic(row_dimension, rows < 0 ? IR::dynamic_size : rows);
  QEF::shape out_shape;
  for (size_t i = 0; i < rank; ++i) out_shape.add(out[i]);
  return out_shape;
}

// Sets the size of the scratch tensor, if the operation has one. Returns 0.
int set_scratch_size(const ShapeCall& call, int64_t bytes) {
  if (call.op.output_count > 1) call.output_sizes(1).set_if_dynamic(0, bytes);
  return 0;
}

// The scratch tensor holds partial results: the kernel splits each sum into parts, and stores a result for every part
// except the first.
int deduce_int4_v2_shape(const ShapeCall& call) {
  const QEF::shape out = deduce_output_shape(call), x = input_sizes(call, 1);
  if (!out.known() || !x.known()) return set_scratch_size(call, IR::dynamic_size);
  int64_t output_bytes = static_cast<int64_t>(get_data_size(get_tensor_data_type(call.context, call.output())));
  for (const int64_t size : out.sizes())
    if (__builtin_mul_overflow(output_bytes, size, &output_bytes))
      return call.fail(error, "the result of a matrix product is too large");
  const auto k = static_cast<uint64_t>(x[x.rank - 1u]);
  const int64_t split_count = matmul_split_count(VELTTargetSystemLocal, k);
  return set_scratch_size(call, output_bytes * (split_count - 1));
}

int deduce_int4_shape(const ShapeCall& call) {
  const QEF::shape out = deduce_output_shape(call), x = input_sizes(call, 1);
  if (!out.known() || !x.known()) return set_scratch_size(call, IR::dynamic_size);
  const int64_t k = x[x.rank - 1u], n = out[out.rank - 1u];
  int64_t weight_count;
  if (__builtin_mul_overflow(k, n, &weight_count))
    return call.fail(error, "the weights of a matrix product are too many");
  constexpr int64_t group_size = 128;
  return set_scratch_size(call, (weight_count / group_size + 1) * 64);
}

// Deduces the shape of the output, and the size of the scratch tensor, for weights that are 3-bit indices into lookup
// tables. The size stays unknown as long as a size of the operands is.
int deduce_int3_shape(const ShapeCall& call) {
  const QEF::shape out = deduce_output_shape(call), x = input_sizes(call, 1);
  if (!out.known() || !x.known()) return set_scratch_size(call, IR::dynamic_size);
  const auto& params = op_params<matmul_lut_params>(call);
  const int64_t bytes =
      three_bit_lut_matvec_scratch_size({.type = get_tensor_data_type(call.context, call.input(1)),
                                         .compute_type = params.compute_type,
                                         .n = static_cast<uint64_t>(out[out.rank - 1u]),
                                         .k = static_cast<uint64_t>(x[x.rank - 1u]),
                                         .n_block = params.group_size_n,
                                         .k_block = params.group_size_k});
  return bytes < 0 ? -1 : set_scratch_size(call, bytes);
}

// Whether the operands have valid numbers of dimensions. The second output is optional: a scratch tensor with one
// dimension.
bool has_valid_ranks(const Operands& operands) {
  const bool has_valid_scratch_tensor = operands.output_count() < 2 || operands.output(1).rank == 1;
  return operands.output().rank >= 2 && operands.input(1).rank >= 1 && has_valid_scratch_tensor;
}

}  // namespace

bool is_valid_operation(const matmul_lut_params&, const Operands& operands) { return has_valid_ranks(operands); }
bool is_valid_operation(const matmul_grouped_params&, const Operands& operands) { return has_valid_ranks(operands); }

namespace {

constexpr KernelInfo grouped_kernel(KernelName name, int (*deduce_shape)(const ShapeCall&)) {
  return kernel<matmul_grouped_params>(name, {.min_inputs = 2}, execute_grouped_matmul, deduce_shape);
}

constexpr KernelInfo grouped_kernel_table[] = {
    grouped_kernel(named<KERNEL_MATMUL_VXA3_GRP_INT4_V2>, deduce_int4_v2_shape),
    grouped_kernel(named<KERNEL_MATMUL_VXA2_GRP_INT4>, deduce_int4_shape),
    kernel<matmul_lut_params>(named<KERNEL_MATMUL_VXA3_DKM_INT3>, {.min_inputs = 2}, execute_grouped_matmul,
                              deduce_int3_shape),
    grouped_kernel(named<KERNEL_KORV_MATMUL_2x2_INDEXED4_VXA3>, deduce_int4_v2_shape),
};

}  // namespace

extern const std::span<const KernelInfo> grouped_matmul_kernels = grouped_kernel_table;

}  // namespace velt
