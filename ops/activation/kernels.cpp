// The kernels of activations and softmax, and what their records must say.
#include "graph/runtime/shape_routines.h"
#include "kernels/activation/activation.h"
#include "ops/activation/activation_exec.h"
#include "ops/activation/records.h"

namespace velt {
namespace {

VELTDataType type_of(const Operands& operands, const IR::SerializedTensor& tensor) {
  return get_tensor_data_type(operands.graph, tensor);
}

bool same_floating_types(const Operands& operands) {
  const VELTDataType type = type_of(operands, operands.output());
  return operands.outputs() == 1 && is_floating(type) && type == type_of(operands, operands.input());
}

// Parameter tensors hold at least `count` elements of a floating type.
bool has_parameters(const Operands& operands, uint64_t count) {
  for (size_t i = 1; i < operands.inputs(); ++i) {
    const IR::SerializedTensor& tensor = operands.input(i);
    const VELTDataType type = type_of(operands, tensor);
    if (!is_floating(type) || !operands.is_static(tensor) ||
        operands.extent_bytes(tensor) / element_bytes(type) < count)
      return false;
  }
  return true;
}

bool is_elementwise(VELTActivationFunction function) {
  const activation_function* row = find_activation_function(function);
  return row && function != 0 && std::string_view(row->name) != "undefined";
}

// A slope per channel makes every record one of the channelwise kind.
bool is_channelwise(const velt_graph_activation_params& record, uint32_t kernel_id) {
  return kernel_id >= 0x702 || record.function == VELTActivationFunctionPReLUPerChannel;
}

}  // namespace

work_split split_activation(size_t rows, size_t run, VELTActivationFunction function, bool single_thread) {
  const activation_function* row = find_activation_function(function);
  return split_elementwise(rows, run, true, single_thread || !row || row->cheap);
}

bool verify(const velt_graph_activation_params& record, const Operands& operands) {
  if (!same_floating_types(operands) || type_of(operands, operands.output()) != record.data_type) return false;
  const bool channelwise = is_channelwise(record, operands.op.kernel_id), dynamic = operands.op.kernel_id & 1;
  const bool softplus = record.function == VELTActivationFunctionSoftplus;
  if (!channelwise && !is_elementwise(record.function)) return false;
  if (channelwise && ((!softplus && record.function != VELTActivationFunctionPReLUPerChannel) ||
                      operands.inputs() < (softplus ? 3u : 2u)))
    return false;
  if (channelwise && operands.inputs() > 2 &&
      type_of(operands, operands.input(1)) != type_of(operands, operands.input(2)))
    return false;
  if (dynamic && channelwise) return is_floating(type_of(operands, operands.input(1)));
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
  const auto bits = static_cast<unsigned>(8 * element_bytes(type_of(operands, operands.output())));
  loop_nest<2> nest;
  nest.run = record.inner_size;
  const auto add = [&](uint64_t size, uint64_t out_stride, uint64_t in_stride) {
    nest.add(size, {static_cast<ptrdiff_t>(out_stride), static_cast<ptrdiff_t>(in_stride)});
  };
  add(std::max<uint64_t>(record.axis_size, 1), record.out_axis_stride, record.in_axis_stride);
  add(record.outer_size, record.out_outer_stride, record.in_outer_stride);
  return is_walkable<2>(nest, {{{operands.reachable_bytes(operands.output()), bits},
                                {operands.reachable_bytes(operands.input()), bits}}});
}

bool verify(const velt_graph_softmax_dynamic_params& record, const Operands& operands) {
  return same_floating_types(operands) && operands.output().rank <= max_rank && record.axis < operands.output().rank;
}

std::optional<velt_graph_softmax_params> plan_softmax(const view& output, const view& input, size_t axis) {
  velt_graph_softmax_params record{};
  const auto u = [](int64_t x) { return static_cast<uint64_t>(x); };
  const size_t rank = input.rank;
  loop_nest<2> others;
  for (size_t d = 0; d < rank; ++d)
    if (d != axis) others.add(input.size[d], {output.stride[d], input.stride[d]});
  drop_units(others);
  if (others.run == 0 || input.size[axis] == 0) return record;
  sort_by_output(others);
  merge(others);
  const bool rows = axis + 1 == rank && input.stride[axis] == 1 && output.stride[axis] == 1;
  if (rows) {
    record.inner_size = input.size[axis];
  } else {
    take_run(others, false);
    record.inner_size = others.run;
    record.axis_size = input.size[axis];
    record.out_axis_stride = u(output.stride[axis]);
    record.in_axis_stride = u(input.stride[axis]);
  }
  if (others.rank > 1) return std::nullopt;
  record.outer_size = others.rank ? others.size[0] : 1;
  // A single row has no neighbour; its strides are those of a packed tensor.
  const uint64_t alone = rows ? record.inner_size : 0;
  record.out_outer_stride = others.rank ? u(others.stride[0][0]) : alone;
  record.in_outer_stride = others.rank ? u(others.stride[1][0]) : alone;
  return record;
}

namespace {

using activation = velt_graph_activation_params;

constexpr kernel_row rows[] = {
    kernel<activation>(0x700, "KERNEL_ELEMENTWISE_ACTIVATION", 1, 1, execute_elementwise_activation_op,
                       deduce_same_shape),
    kernel<activation>(0x701, "KERNEL_ELEMENTWISE_ACTIVATION_DYNAMIC", 1, 1, execute_elementwise_activation_dynamic_op,
                       deduce_same_shape),
    kernel<activation>(0x702, "KERNEL_CHANNELWISE_ACTIVATION", 1, 2, execute_channelwise_activation_op,
                       deduce_same_shape),
    kernel<activation>(0x703, "KERNEL_CHANNELWISE_ACTIVATION_DYNAMIC", 1, 2, execute_channelwise_activation_dynamic_op,
                       deduce_same_shape),
    kernel<velt_graph_softmax_params>(0x1200, "KERNEL_SOFTMAX", 1, 1, execute_softmax_op, deduce_same_shape),
    kernel<velt_graph_softmax_dynamic_params>(0x1201, "KERNEL_SOFTMAX_DYNAMIC", 1, 1, execute_softmax_dynamic_op,
                                              deduce_same_shape),
};

}  // namespace

extern const std::span<const kernel_row> activation_kernels;
const std::span<const kernel_row> activation_kernels = rows;

}  // namespace velt
