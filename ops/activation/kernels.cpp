// The kernels of activations and softmax, and what their records must say.
#include "graph/runtime/shape_routines.h"
#include "kernels/activation/activation.h"
#include "ops/activation/activation_exec.h"
#include "ops/activation/records.h"
#include "ops/fused.h"

namespace velt {
namespace {

bool same_floating_types(const Operands& operands) {
  const VELTDataType type = operands.type_of(operands.output());
  return operands.output_count() == 1 && is_floating(type) && type == operands.type_of(operands.input());
}

// Parameter tensors hold at least `count` elements of a floating type.
bool has_parameters(const Operands& operands, uint64_t count) {
  for (size_t i = 1; i < operands.input_count(); ++i) {
    const IR::SerializedTensor& tensor = operands.input(i);
    const VELTDataType type = operands.type_of(tensor);
    if (!is_floating(type) || !operands.is_static(tensor) ||
        operands.extent_bytes(tensor) / element_bytes(type) < count)
      return false;
  }
  return true;
}

// A slope per channel makes every record one of the channelwise kind.
bool is_channelwise(const velt_graph_activation_params& record, uint32_t kernel_id) {
  return kernel_id == KERNEL_CHANNELWISE_ACTIVATION || kernel_id == KERNEL_CHANNELWISE_ACTIVATION_DYNAMIC ||
         record.function == VELTActivationFunctionPReLUPerChannel;
}
bool has_known_sizes(uint32_t kernel_id) {
  return kernel_id == KERNEL_ELEMENTWISE_ACTIVATION || kernel_id == KERNEL_CHANNELWISE_ACTIVATION;
}

}  // namespace

bool verify(const velt_graph_activation_params& record, const Operands& operands) {
  if (!same_floating_types(operands) || operands.type_of(operands.output()) != record.data_type) return false;
  const bool channelwise = is_channelwise(record, operands.op.kernel_id),
             dynamic = !has_known_sizes(operands.op.kernel_id);
  const bool softplus = record.function == VELTActivationFunctionSoftplus;
  if (!channelwise && !is_graph_activation(record.function)) return false;
  if (channelwise && ((!softplus && record.function != VELTActivationFunctionPReLUPerChannel) ||
                      operands.input_count() < (softplus ? 3u : 2u)))
    return false;
  if (channelwise && operands.input_count() > 2 &&
      operands.type_of(operands.input(1)) != operands.type_of(operands.input(2)))
    return false;
  if (dynamic && channelwise) return is_floating(operands.type_of(operands.input(1)));
  if (dynamic) return has_parameters(operands, 1);
  if (!operands.is_static(operands.output()) || !operands.is_static(operands.input())) return false;
  const uint64_t size = element_bytes(record.data_type);
  if (!channelwise) return has_parameters(operands, 1) && verify_runs<2>(record.runs, operands, {size, size}, {});
  // The two entries beyond the rank are walked like the others.
  elementwise_runs<2> all = record.runs;
  if (all.contig_size == 0) return true;
  if (all.non_contig_rank > 6) return false;
  const uint64_t *extra = all.non_contig_size + all.non_contig_rank, channels = extra[1];
  if (extra[0] == 0 || extra[1] == 0) return true;
  uint64_t rows = 1;
  for (uint64_t k = 0; k < all.non_contig_rank; ++k)
    if (__builtin_mul_overflow(rows, all.non_contig_size[k], &rows)) return false;
  if (rows != all.num_contiguous_regions || __builtin_mul_overflow(rows, extra[0], &rows) ||
      __builtin_mul_overflow(rows, extra[1], &rows))
    return false;
  all.non_contig_rank += 2;
  all.num_contiguous_regions = rows;
  return has_parameters(operands, channels) && verify_runs<2>(all, operands, {size, size}, {});
}

bool verify(const velt_graph_softmax_params& record, const Operands& operands) {
  if (!same_floating_types(operands) || !operands.is_static(operands.output()) || !operands.is_static(operands.input()))
    return false;
  const auto bits = static_cast<unsigned>(8 * element_bytes(operands.type_of(operands.output())));
  loop_nest<2> nest;
  nest.run_length = record.inner_size;
  const auto add = [&](uint64_t size, uint64_t out_stride, uint64_t in_stride) {
    nest.add(size, {static_cast<ptrdiff_t>(out_stride), static_cast<ptrdiff_t>(in_stride)});
  };
  add(std::max<uint64_t>(record.axis_size, 1), record.out_axis_stride, record.in_axis_stride);
  add(record.outer_size, record.out_outer_stride, record.in_outer_stride);
  return is_nest_in_bounds<2>(nest, {{{operands.reachable_bytes(operands.output()), bits},
                                      {operands.reachable_bytes(operands.input()), bits}}});
}

bool verify(const velt_graph_softmax_dynamic_params& record, const Operands& operands) {
  return same_floating_types(operands) && operands.output().rank <= max_rank && record.axis < operands.output().rank;
}

std::optional<velt_graph_softmax_params> store_softmax(const view& output, const view& input, size_t axis) {
  velt_graph_softmax_params record{};
  if (element_count(output) == 0) return record;
  const softmax_plan<2> plan = plan_softmax<2>(std::array{output, input}, 1u << axis);
  const auto store_outer = [&](size_t size, ptrdiff_t out_stride, ptrdiff_t in_stride) {
    record.outer_size = size;
    record.out_outer_stride = static_cast<uint64_t>(out_stride);
    record.in_outer_stride = static_cast<uint64_t>(in_stride);
  };
  const loop_nest<2>& lines = plan.lines;
  if (takes_rows(output, input, axis)) {
    if (lines.rank > 0) return std::nullopt;
    record.inner_size = input.size[axis];
    // A single row has no neighbour; its strides are those of a packed tensor.
    const auto packed = static_cast<ptrdiff_t>(record.inner_size);
    if (plan.neighbours == 1) store_outer(1, packed, packed);
    else store_outer(plan.neighbours, plan.step[0], plan.step[1]);
    return record;
  }
  record.axis_size = input.size[axis];
  record.out_axis_stride = static_cast<uint64_t>(output.stride[axis]);
  record.in_axis_stride = static_cast<uint64_t>(input.stride[axis]);
  record.inner_size = plan.has_columns() ? plan.neighbours : 1;
  if (lines.rank > (plan.has_columns() ? 1 : 0)) return std::nullopt;
  if (!plan.has_columns()) store_outer(plan.neighbours, plan.step[0], plan.step[1]);
  else if (lines.rank == 0) store_outer(1, 0, 0);
  else store_outer(lines.size[0], lines.stride[0][0], lines.stride[1][0]);
  return record;
}

namespace {

using activation = velt_graph_activation_params;

constexpr KernelRow rows[] = {
    fused(run_fused_arithmetic,
           in_place(kernel<activation>(named<KERNEL_ELEMENTWISE_ACTIVATION>, 1, 1, execute_elementwise_activation_op,
                                       deduce_same_shape))),
    fused(run_fused_arithmetic,
           in_place(kernel<activation>(named<KERNEL_ELEMENTWISE_ACTIVATION_DYNAMIC>, 1, 1,
                                       execute_elementwise_activation_dynamic_op, deduce_same_shape))),
    kernel<activation>(named<KERNEL_CHANNELWISE_ACTIVATION>, 1, 2, execute_channelwise_activation_op,
                       deduce_same_shape),
    kernel<activation>(named<KERNEL_CHANNELWISE_ACTIVATION_DYNAMIC>, 1, 2, execute_channelwise_activation_dynamic_op,
                       deduce_same_shape),
    kernel<velt_graph_softmax_params>(named<KERNEL_SOFTMAX>, 1, 1, execute_softmax_op, deduce_same_shape),
    kernel<velt_graph_softmax_dynamic_params>(named<KERNEL_SOFTMAX_DYNAMIC>, 1, 1, execute_softmax_dynamic_op,
                                              deduce_same_shape),
};

}  // namespace

extern const std::span<const KernelRow> activation_kernels = rows;

}  // namespace velt
