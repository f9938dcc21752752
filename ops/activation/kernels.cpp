// Entries of the graph runtime's kernel table for activations and softmax. The runtime finds in this table how to
// execute an operation, and how to check its parameters in a serialized graph.
#include "graph/runtime/shape_routines.h"
#include "kernels/activation/activation.h"
#include "ops/activation/activation_exec.h"
#include "ops/activation/records.h"
#include "ops/fused.h"

namespace velt {
namespace {

bool have_same_floating_type(const Operands& operands) {
  const VELTDataType type = operands.type_of(operands.output());
  return operands.output_count() == 1 && is_floating(type) && type == operands.type_of(operands.input());
}

// Whether all parameters that are inputs have a floating-point type and at least `min_elements` elements.
bool are_parameters_valid(const Operands& operands, uint64_t min_elements) {
  for (size_t i = 1; i < operands.input_count(); ++i) {
    const IR::SerializedTensor& tensor = operands.input(i);
    const VELTDataType type = operands.type_of(tensor);
    if (!is_floating(type) || !operands.is_static(tensor) ||
        operands.byte_size_or_zero(tensor) / element_bytes(type) < min_elements)
      return false;
  }
  return true;
}

// Whether the function has parameters for each channel. This is always the case for PReLU per channel, which
// elementwise kernels also accept.
bool is_channelwise(const velt_graph_activation_params& params, uint32_t kernel_id) {
  return kernel_id == KERNEL_CHANNELWISE_ACTIVATION || kernel_id == KERNEL_CHANNELWISE_ACTIVATION_DYNAMIC ||
         params.function == VELTActivationFunctionPReLUPerChannel;
}
bool has_static_sizes(uint32_t kernel_id) {
  return kernel_id == KERNEL_ELEMENTWISE_ACTIVATION || kernel_id == KERNEL_CHANNELWISE_ACTIVATION;
}

}  // namespace

bool is_valid_operation(const velt_graph_activation_params& params, const Operands& operands) {
  if (!have_same_floating_type(operands) || operands.type_of(operands.output()) != params.data_type) return false;
  const bool has_channel_parameters = is_channelwise(params, operands.op.kernel_id),
             is_dynamic = !has_static_sizes(operands.op.kernel_id);
  const bool is_softplus = params.function == VELTActivationFunctionSoftplus;
  if (!has_channel_parameters && !is_graph_activation(params.function)) return false;
  if (has_channel_parameters && ((!is_softplus && params.function != VELTActivationFunctionPReLUPerChannel) ||
                                 operands.input_count() < (is_softplus ? 3u : 2u)))
    return false;
  if (has_channel_parameters && operands.input_count() > 2 &&
      operands.type_of(operands.input(1)) != operands.type_of(operands.input(2)))
    return false;
  if (is_dynamic && has_channel_parameters) return is_floating(operands.type_of(operands.input(1)));
  if (is_dynamic) return are_parameters_valid(operands, 1);
  if (!operands.is_static(operands.output()) || !operands.is_static(operands.input())) return false;
  const uint64_t element_size = element_bytes(params.data_type);
  if (!has_channel_parameters)
    return are_parameters_valid(operands, 1) &&
           are_runs_in_bounds<2>(params.runs, operands, {element_size, element_size}, {});
  // The lists in `runs` also contain the dimensions of batch and channels, after the last regular dimension. They are
  // verified like all others.
  elementwise_runs<2> runs = params.runs;
  if (runs.contig_size == 0) return true;
  if (runs.non_contig_rank > 6) return false;
  const uint64_t *batch_and_channels = runs.non_contig_size + runs.non_contig_rank, channels = batch_and_channels[1];
  if (batch_and_channels[0] == 0 || batch_and_channels[1] == 0) return true;
  uint64_t run_count = 1;
  for (uint64_t k = 0; k < runs.non_contig_rank; ++k)
    if (__builtin_mul_overflow(run_count, runs.non_contig_size[k], &run_count)) return false;
  if (run_count != runs.num_contiguous_regions ||
      __builtin_mul_overflow(run_count, batch_and_channels[0], &run_count) ||
      __builtin_mul_overflow(run_count, batch_and_channels[1], &run_count))
    return false;
  runs.non_contig_rank += 2;
  runs.num_contiguous_regions = run_count;
  return are_parameters_valid(operands, channels) &&
         are_runs_in_bounds<2>(runs, operands, {element_size, element_size}, {});
}

bool is_valid_operation(const velt_graph_softmax_params& params, const Operands& operands) {
  if (!have_same_floating_type(operands) || !operands.is_static(operands.output()) ||
      !operands.is_static(operands.input()))
    return false;
  const auto bits = static_cast<unsigned>(8 * element_bytes(operands.type_of(operands.output())));
  loop_nest<2> nest;
  nest.run_length = params.inner_size;
  const auto add_dimension = [&](uint64_t size, uint64_t out_stride, uint64_t in_stride) {
    nest.add_dimension(size, {static_cast<ptrdiff_t>(out_stride), static_cast<ptrdiff_t>(in_stride)});
  };
  add_dimension(std::max<uint64_t>(params.axis_size, 1), params.out_axis_stride, params.in_axis_stride);
  add_dimension(params.outer_size, params.out_outer_stride, params.in_outer_stride);
  return is_nest_in_bounds<2>(nest, {{{operands.bytes_to_storage_end(operands.output()), bits},
                                      {operands.bytes_to_storage_end(operands.input()), bits}}});
}

bool is_valid_operation(const velt_graph_softmax_dynamic_params& params, const Operands& operands) {
  return have_same_floating_type(operands) && operands.output().rank <= max_rank &&
         params.axis < operands.output().rank;
}

std::optional<velt_graph_softmax_params> make_softmax_params(const view& output, const view& input, size_t axis) {
  velt_graph_softmax_params params{};
  if (element_count(output) == 0) return params;
  const softmax_plan<2> plan = plan_softmax<2>(std::array{output, input}, 1u << axis);
  const auto store_outer_loop = [&](size_t size, ptrdiff_t out_stride, ptrdiff_t in_stride) {
    params.outer_size = size;
    params.out_outer_stride = static_cast<uint64_t>(out_stride);
    params.in_outer_stride = static_cast<uint64_t>(in_stride);
  };
  const loop_nest<2>& outer = plan.outer_nest;
  if (has_contiguous_softmax_axis(output, input, axis)) {
    if (outer.rank > 0) return std::nullopt;
    params.inner_size = input.size[axis];
    // If there is only one row, the distance between rows is stored as that of contiguous rows.
    const auto packed_stride = static_cast<ptrdiff_t>(params.inner_size);
    if (plan.adjacent_group_count == 1) store_outer_loop(1, packed_stride, packed_stride);
    else store_outer_loop(plan.adjacent_group_count, plan.group_stride[0], plan.group_stride[1]);
    return params;
  }
  params.axis_size = input.size[axis];
  params.out_axis_stride = static_cast<uint64_t>(output.stride[axis]);
  params.in_axis_stride = static_cast<uint64_t>(input.stride[axis]);
  params.inner_size = plan.has_interleaved_groups() ? plan.adjacent_group_count : 1;
  if (outer.rank > (plan.has_interleaved_groups() ? 1 : 0)) return std::nullopt;
  if (!plan.has_interleaved_groups())
    store_outer_loop(plan.adjacent_group_count, plan.group_stride[0], plan.group_stride[1]);
  else if (outer.rank == 0) store_outer_loop(1, 0, 0);
  else store_outer_loop(outer.size[0], outer.stride[0][0], outer.stride[1][0]);
  return params;
}

namespace {

using activation_params = velt_graph_activation_params;

constexpr KernelInfo activation_kernel_table[] = {
    fused(run_fused_arithmetic,
          in_place(kernel<activation_params>(named<KERNEL_ELEMENTWISE_ACTIVATION>, 1, 1,
                                             execute_elementwise_activation_op, deduce_same_shape))),
    fused(run_fused_arithmetic,
          in_place(kernel<activation_params>(named<KERNEL_ELEMENTWISE_ACTIVATION_DYNAMIC>, 1, 1,
                                             execute_elementwise_activation_dynamic_op, deduce_same_shape))),
    kernel<activation_params>(named<KERNEL_CHANNELWISE_ACTIVATION>, 1, 2, execute_channelwise_activation_op,
                              deduce_same_shape),
    kernel<activation_params>(named<KERNEL_CHANNELWISE_ACTIVATION_DYNAMIC>, 1, 2,
                              execute_channelwise_activation_dynamic_op, deduce_same_shape),
    kernel<velt_graph_softmax_params>(named<KERNEL_SOFTMAX>, 1, 1, execute_softmax_op, deduce_same_shape),
    kernel<velt_graph_softmax_dynamic_params>(named<KERNEL_SOFTMAX_DYNAMIC>, 1, 1, execute_softmax_dynamic_op,
                                              deduce_same_shape),
};

}  // namespace

extern const std::span<const KernelInfo> activation_kernels = activation_kernel_table;

}  // namespace velt
