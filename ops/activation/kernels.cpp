// Entries of the graph runtime's kernel table for activations and softmax. The runtime finds in this table how to
// execute an operation, and how to check its parameters in a serialized graph.
#include "foundation/checked.h"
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
bool is_dynamic_kernel(uint32_t kernel_id) {
  return kernel_id == KERNEL_ELEMENTWISE_ACTIVATION_DYNAMIC || kernel_id == KERNEL_CHANNELWISE_ACTIVATION_DYNAMIC;
}
bool have_static_sizes(const Operands& operands) {
  return operands.is_static(operands.output()) && operands.is_static(operands.input());
}

// Whether the loops stay inside the output and the input.
bool are_activation_runs_in_bounds(const elementwise_runs<2>& runs, const Operands& operands,
                                   VELTDataType data_type) {
  const uint64_t element_size = element_bytes(data_type);
  constexpr std::array<bool, 2> no_broadcast{};
  return are_runs_in_bounds<2>(runs, operands, {element_size, element_size}, no_broadcast);
}

// Checks an activation whose parameters are the same for all elements.
bool is_valid_elementwise_activation(const velt_graph_activation_params& params, const Operands& operands) {
  constexpr uint64_t elements_per_parameter = 1;
  if (!is_graph_activation(params.function) || !are_parameters_valid(operands, elements_per_parameter)) return false;
  if (is_dynamic_kernel(operands.op.kernel_id)) return true;
  return have_static_sizes(operands) && are_activation_runs_in_bounds(params.runs, operands, params.data_type);
}

// Whether the function supports parameters for each channel, and all its parameters are operands of the same type.
bool has_channel_parameters(VELTActivationFunction function, const Operands& operands) {
  const bool is_prelu = function == VELTActivationFunctionPReLUPerChannel;
  const bool is_softplus = function == VELTActivationFunctionSoftplus;
  if (!is_prelu && !is_softplus) return false;
  const size_t parameter_count = is_softplus ? 2 : 1;
  if (operands.input_count() < 1 + parameter_count) return false;
  const bool has_second_parameter = operands.input_count() > 2;
  return !has_second_parameter || operands.type_of(operands.input(1)) == operands.type_of(operands.input(2));
}

// Checks the loops of a function with parameters for each channel, and the number of its parameters. `runs` describes a
// single channel of an image: ranges of `contig_size` contiguous elements, and `non_contig_rank` loops over these
// ranges. Two more loops follow in the same lists of sizes and strides, over the batch and over the channels. Here,
// they are added to the others, so that all of them are checked together.
bool are_channelwise_runs_valid(const velt_graph_activation_params& params, const Operands& operands) {
  constexpr uint64_t outer_dimension_count = 2;            // batch and channels
  elementwise_runs<2> runs = params.runs;
  if (runs.contig_size == 0) return true;                  // there is nothing to compute
  if (runs.non_contig_rank > std::size(runs.non_contig_size) - outer_dimension_count) return false;
  const uint64_t batch_size = runs.non_contig_size[runs.non_contig_rank];
  const uint64_t channel_count = runs.non_contig_size[runs.non_contig_rank + 1];
  if (batch_size == 0 || channel_count == 0) return true;

  std::optional<uint64_t> runs_per_channel = 1;
  for (uint64_t k = 0; k < runs.non_contig_rank; ++k)
    runs_per_channel = checked_mul(runs_per_channel, runs.non_contig_size[k]);
  if (runs_per_channel != runs.num_contiguous_regions) return false;
  const std::optional<uint64_t> run_count = checked_mul(checked_mul(runs_per_channel, batch_size), channel_count);
  if (!run_count) return false;

  runs.non_contig_rank += outer_dimension_count;
  runs.num_contiguous_regions = *run_count;
  return are_parameters_valid(operands, channel_count) &&
         are_activation_runs_in_bounds(runs, operands, params.data_type);
}

bool is_valid_channelwise_activation(const velt_graph_activation_params& params, const Operands& operands) {
  if (!has_channel_parameters(params.function, operands)) return false;
  // The sizes of dynamic tensors are checked when the graph runs.
  if (is_dynamic_kernel(operands.op.kernel_id)) return is_floating(operands.type_of(operands.input(1)));
  return have_static_sizes(operands) && are_channelwise_runs_valid(params, operands);
}

}  // namespace

bool is_valid_operation(const velt_graph_activation_params& params, const Operands& operands) {
  if (!have_same_floating_type(operands) || operands.type_of(operands.output()) != params.data_type) return false;
  return is_channelwise(params, operands.op.kernel_id) ? is_valid_channelwise_activation(params, operands)
                                                       : is_valid_elementwise_activation(params, operands);
}

// Whether a softmax has valid types, and the stored loops stay inside the memory of its operands. The loops access
// `outer_size` blocks, in each block `axis_size` rows, and in each row `inner_size` contiguous elements.
bool is_valid_operation(const velt_graph_softmax_params& params, const Operands& operands) {
  if (!have_same_floating_type(operands) || !have_static_sizes(operands)) return false;
  loop_nest<2> nest;
  nest.run_length = params.inner_size;
  const auto add_dimension = [&](uint64_t size, uint64_t out_stride, uint64_t in_stride) {
    nest.add_dimension(size, {static_cast<ptrdiff_t>(out_stride), static_cast<ptrdiff_t>(in_stride)});
  };
  // If `axis_size` is 0, the contiguous elements are the axis, so there is no further dimension for it.
  add_dimension(std::max<uint64_t>(params.axis_size, 1), params.out_axis_stride, params.in_axis_stride);
  add_dimension(params.outer_size, params.out_outer_stride, params.in_outer_stride);

  const auto element_bits = static_cast<unsigned>(8 * element_bytes(operands.type_of(operands.output())));
  const auto memory_of = [&](const IR::SerializedTensor& tensor) {
    return OperandMemory{.bytes = operands.bytes_to_storage_end(tensor), .element_bits = element_bits};
  };
  return is_nest_in_bounds<2>(nest, {memory_of(operands.output()), memory_of(operands.input())});
}

bool is_valid_operation(const velt_graph_softmax_dynamic_params& params, const Operands& operands) {
  return have_same_floating_type(operands) && operands.output().rank <= max_rank &&
         params.axis < operands.output().rank;
}

// --- Parameters of a softmax ---

static void set_outer_loop(velt_graph_softmax_params& params, size_t size, ptrdiff_t out_stride, ptrdiff_t in_stride) {
  params.outer_size = size;
  params.out_outer_stride = static_cast<uint64_t>(out_stride);
  params.in_outer_stride = static_cast<uint64_t>(in_stride);
}

// Returns the parameters of a softmax over contiguous rows, or nullopt if the distance of the rows isn't constant.
static std::optional<velt_graph_softmax_params> make_row_softmax_params(const softmax_plan<2>& plan) {
  if (plan.outer_nest.rank > 0) return std::nullopt;
  velt_graph_softmax_params params{};
  params.inner_size = plan.group_length();
  // If there is only one row, the distance between rows is stored as that of contiguous rows.
  const auto packed_stride = static_cast<ptrdiff_t>(params.inner_size);
  if (plan.adjacent_group_count == 1) set_outer_loop(params, 1, packed_stride, packed_stride);
  else set_outer_loop(params, plan.adjacent_group_count, plan.group_stride[0], plan.group_stride[1]);
  return params;
}

// Returns the parameters that graphs store for a softmax over columns, which extend along the dimension `axis`. They
// describe `outer_size` blocks of `inner_size` adjacent columns. For example, a softmax along dimension 1 of the
// contiguous sizes {2, 3, 4} has 2 blocks of 4 columns, and each column has 3 elements with the stride 4. Returns
// nullopt if more than one loop leads from block to block.
//
// In the plan, each group is a column, and interleaved groups are columns that are adjacent in memory.
static std::optional<velt_graph_softmax_params> make_column_softmax_params(const softmax_plan<2>& plan,
                                                                           const view& output, const view& input,
                                                                           size_t axis) {
  velt_graph_softmax_params params{};
  params.axis_size = input.size[axis];
  params.out_axis_stride = static_cast<uint64_t>(output.stride[axis]);
  params.in_axis_stride = static_cast<uint64_t>(input.stride[axis]);
  const loop_nest<2>& outer = plan.outer_nest;
  if (!plan.has_interleaved_groups()) {
    // No columns are adjacent in memory, so each block has a single column.
    if (outer.rank > 0) return std::nullopt;
    params.inner_size = 1;
    set_outer_loop(params, plan.adjacent_group_count, plan.group_stride[0], plan.group_stride[1]);
    return params;
  }
  if (outer.rank > 1) return std::nullopt;
  params.inner_size = plan.adjacent_group_count;
  if (outer.rank == 0) params.outer_size = 1;
  else set_outer_loop(params, outer.size[0], outer.stride[0][0], outer.stride[1][0]);
  return params;
}

std::optional<velt_graph_softmax_params> make_softmax_params(const view& output, const view& input, size_t axis) {
  if (element_count(output) == 0) return velt_graph_softmax_params{};
  const softmax_plan<2> plan = plan_softmax<2>(std::array{output, input}, 1u << axis);
  if (has_contiguous_softmax_axis(output, input, axis)) return make_row_softmax_params(plan);
  return make_column_softmax_params(plan, output, input, axis);
}

// --- The kernel table ---

namespace {

using activation_params = velt_graph_activation_params;

constexpr KernelInfo activation_kernel_table[] = {
    fused(run_fused_arithmetic,
          in_place(kernel<activation_params>(named<KERNEL_ELEMENTWISE_ACTIVATION>, {.min_inputs = 1},
                                             execute_elementwise_activation_op, deduce_same_shape))),
    fused(run_fused_arithmetic,
          in_place(kernel<activation_params>(named<KERNEL_ELEMENTWISE_ACTIVATION_DYNAMIC>, {.min_inputs = 1},
                                             execute_elementwise_activation_dynamic_op, deduce_same_shape))),
    kernel<activation_params>(named<KERNEL_CHANNELWISE_ACTIVATION>, {.min_inputs = 2},
                              execute_channelwise_activation_op, deduce_same_shape),
    kernel<activation_params>(named<KERNEL_CHANNELWISE_ACTIVATION_DYNAMIC>, {.min_inputs = 2},
                              execute_channelwise_activation_dynamic_op, deduce_same_shape),
    kernel<velt_graph_softmax_params>(named<KERNEL_SOFTMAX>, {.min_inputs = 1}, execute_softmax_op, deduce_same_shape),
    kernel<velt_graph_softmax_dynamic_params>(named<KERNEL_SOFTMAX_DYNAMIC>, {.min_inputs = 1},
                                              execute_softmax_dynamic_op, deduce_same_shape),
};

}  // namespace

extern const std::span<const KernelInfo> activation_kernels = activation_kernel_table;

}  // namespace velt
