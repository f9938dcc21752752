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

// Sets and returns the shape of the output. The number of rows is that of the activations, input 1. Batch dimensions
// are broadcast from both inputs. The number of columns is static, so it stays unchanged.
QEF::shape deduce_output_shape(const ShapeCall& call) {
  const QEF::shape weights = input_sizes(call, 0), x = input_sizes(call, 1);
  SizeWriter out = call.output_sizes();
  const size_t rank = out.rank();
  for (size_t i = 0; i + 1 < rank; ++i) {
    const auto size_or_one = [&](const QEF::shape& shape) {
      return i + shape.rank < rank ? 1 : shape[i + shape.rank - rank];
    };
    const int64_t weights_size = i + 2 == rank ? 1 : size_or_one(weights), x_size = size_or_one(x);
    out.set_if_dynamic(i, weights_size < 0 || x_size < 0 ? IR::dynamic_size
                          : weights_size == 1            ? x_size
                                                         : weights_size);
  }
  QEF::shape out_shape;
  for (size_t i = 0; i < rank; ++i) out_shape.add(out[i]);
  return out_shape;
}

int set_scratch_size(const ShapeCall& call, int64_t bytes_or_negative) {
  if (call.op.output_count > 1)
    call.output_sizes(1).set_if_dynamic(0, bytes_or_negative < 0 ? IR::dynamic_size : bytes_or_negative);
  return 0;
}

// The scratch tensor holds partial results: the kernel splits each sum into parts, and stores a result for every part
// except the first.
int deduce_int4_v2_shape(const ShapeCall& call) {
  const QEF::shape out = deduce_output_shape(call), x = input_sizes(call, 1);
  if (!out.known() || !x.known()) return set_scratch_size(call, -1);
  int64_t bytes = static_cast<int64_t>(get_data_size(get_tensor_data_type(call.context, call.output())));
  for (const int64_t size : out.sizes())
    if (__builtin_mul_overflow(bytes, size, &bytes))
      return call.fail(error, "the result of a matrix product is too large");
  return set_scratch_size(call, bytes * (matmul_split_count(10, static_cast<uint64_t>(x[x.rank - 1u])) - 1));
}

int deduce_int4_shape(const ShapeCall& call) {
  const QEF::shape out = deduce_output_shape(call), x = input_sizes(call, 1);
  int64_t weight_count;
  if (!out.known() || !x.known()) return set_scratch_size(call, -1);
  if (__builtin_mul_overflow(x[x.rank - 1u], out[out.rank - 1u], &weight_count))
    return call.fail(error, "the weights of a matrix product are too many");
  return set_scratch_size(call, weight_count / 128 * 64 + 64);
}

int deduce_int3_shape(const ShapeCall& call) {
  const QEF::shape out = deduce_output_shape(call), x = input_sizes(call, 1);
  if (!out.known() || !x.known()) return set_scratch_size(call, -1);
  const auto& params = op_params<matmul_lut_params>(call);
  const VELTDataType type = get_tensor_data_type(call.context, call.input(1));
  const int64_t bytes = three_bit_lut_matvec_scratch_size(
      {type, params.compute_type, static_cast<uint64_t>(out[out.rank - 1u]), static_cast<uint64_t>(x[x.rank - 1u]),
       params.group_size_n, params.group_size_k});
  return bytes < 0 ? -1 : set_scratch_size(call, bytes);
}

// Whether the operands have valid numbers of dimensions. The second output is optional: a scratch tensor with one
// dimension.
bool has_valid_ranks(const Operands& operands) {
  return operands.output().rank >= 2 && operands.input(1).rank >= 1 &&
         (operands.output_count() < 2 || operands.output(1).rank == 1);
}

}  // namespace

bool is_valid_operation(const matmul_lut_params&, const Operands& operands) { return has_valid_ranks(operands); }
bool is_valid_operation(const matmul_grouped_params&, const Operands& operands) { return has_valid_ranks(operands); }

namespace {

constexpr KernelInfo grouped_kernel(KernelName name, int (*deduce_shape)(const ShapeCall&)) {
  return kernel<matmul_grouped_params>(name, 1, 2, execute_grouped_matmul, deduce_shape);
}

constexpr KernelInfo grouped_kernel_table[] = {
    grouped_kernel(named<KERNEL_MATMUL_VXA3_GRP_INT4_V2>, deduce_int4_v2_shape),
    grouped_kernel(named<KERNEL_MATMUL_VXA2_GRP_INT4>, deduce_int4_shape),
    kernel<matmul_lut_params>(named<KERNEL_MATMUL_VXA3_DKM_INT3>, 1, 2, execute_grouped_matmul, deduce_int3_shape),
    grouped_kernel(named<KERNEL_KORV_MATMUL_2x2_INDEXED4_VXA3>, deduce_int4_v2_shape),
};

}  // namespace

extern const std::span<const KernelInfo> grouped_matmul_kernels = grouped_kernel_table;

}  // namespace velt
