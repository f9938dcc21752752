// Fuses convolutions with a following batch normalization, activation, or both: each thread updates results right after
// computing them. This is possible if the memory planner has placed the outputs of all these operations at the same
// address, because no other operation reads the intermediate ones.
#include "ops/activation/records.h"
#include "ops/convolution/conv_exec.h"
#include "ops/data_movement/arrange.h"
#include "ops/fused.h"
#include "ops/normalization/normalization_exec.h"

namespace velt {
namespace {

// Whether an operation reads the tensor `intermediate`, and its output is at `address`.
bool updates_in_place(const OpCall& call, const IR::SerializedTensor& intermediate, const void* address) {
  return call.input_count() > 0 && call.input().id == intermediate.id && call.data(0) == address;
}

// Returns the elementwise activation that an operation computes, or function 0 if it is another operation.
VELTActivation read_activation(const OpCall& call) {
  if ((call.op.kernel_id != KERNEL_ELEMENTWISE_ACTIVATION &&
       call.op.kernel_id != KERNEL_ELEMENTWISE_ACTIVATION_DYNAMIC) || call.input_count() > 1)
    return {};
  const auto& params = op_params<velt_graph_activation_params>(call);
  return {params.function, params.alpha, params.beta, {}};
}

// Executes a convolution and its activation together, and returns the number of executed operations: 2, or 0 if they
// can't be fused. Only for fp32 and dynamic sizes: fp16 results must be rounded before the activation, and the compiler
// has already fused activations of convolutions with static sizes.
size_t execute_convolution_and_activation(const OpCall& conv_call, const OpCall& activation_call) {
  if (conv_call.op.kernel_id != KERNEL_CONV_VERSION_2_DYNAMIC ||
      get_tensor_data_type(conv_call.context, conv_call.output()) != VELTDataTypeFloat32)
    return 0;
  const VELTActivation activation = read_activation(activation_call);
  const void* const output_address = activation.function != 0 ? conv_call.data(0) : nullptr;
  if (!output_address || !updates_in_place(activation_call, conv_call.output(), output_address)) return 0;
  return run_convolution(conv_call, {.activation = activation}) == 0 ? 2 : 0;
}

}  // namespace

size_t run_fused_convolution(const OpCall& call, std::span<const IR::SerializedOperationV3> next_operations) {
  const auto next_call = [&](size_t i) {
    return OpCall{call.context, next_operations[i], call.scratch};
  };
  if (next_operations.empty()) return 0;
  const OpCall normalization_call = next_call(0);
  if (!is_batch_norm(next_operations[0].kernel_id)) return execute_convolution_and_activation(call, normalization_call);
  const void* const output_address = call.data(0);
  if (!output_address || !updates_in_place(normalization_call, call.output(), output_address)) return 0;
  std::optional<channel_normalization> normalization = read_batch_norm_in_place(normalization_call);
  if (!normalization) return 0;
  size_t executed_count = 2;
  if (next_operations.size() > 1 && normalization->activation.function == 0 &&
      updates_in_place(next_call(1), normalization_call.output(), output_address)) {
    normalization->activation = read_activation(next_call(1));
    executed_count += normalization->activation.function != 0;
  }
  return run_convolution(call, {.normalization = &*normalization}) == 0 ? executed_count : 0;
}

// Executes the dilation of a transposed layer's input together with the following convolution. Nothing else reads the
// zeros that the dilation inserts, so they are neither stored nor multiplied. Returns the number of executed
// operations, 2 or 0.
size_t run_fused_dilation(const OpCall& call, std::span<const IR::SerializedOperationV3> next_operations) {
  const IR::SerializedTensor& dilated_input = call.output();
  if (next_operations.empty() || (next_operations[0].kernel_id != KERNEL_CONV_VERSION_2 &&
                                  next_operations[0].kernel_id != KERNEL_CONV_VERSION_2_DYNAMIC))
    return 0;
  const OpCall conv_call{call.context, next_operations[0], call.scratch};
  if (conv_call.input().id != dilated_input.id || !can_elide_result(call.context, dilated_input, call.op, 2)) return 0;
  const view in = make_tensor_view(call.context, call.input()), out = make_tensor_view(call.context, dilated_input),
             conv_output = make_tensor_view(call.context, conv_call.output());
  const auto& params = op_params<conv_transpose_expand_params>(call);
  if (!in.data || !out.data || !conv_output.data || element_count(in) == 0 ||
      !has_dilated_sizes(params.factor, out, in))
    return 0;
  // If the convolution's output overlaps the input, first copies the input to the memory that was planned for the
  // dilated input, which isn't stored.
  view undilated_input = in;
  const bool needs_copy = may_overlap(in, conv_output);
  const auto copy_elements = [&](const view& destination, const view& source) {
    const auto plan = plan_copy(destination, source);
    return plan && run_copy(*plan, params.single_thread, destination.data, destination.data_type, source.data,
                            source.data_type) == 0;
  };
  if (needs_copy) {
    undilated_input.data = out.data;
    for (size_t k = undilated_input.rank, stride = 1; k-- > 0; stride *= undilated_input.size[k])
      undilated_input.stride[k] = static_cast<ptrdiff_t>(stride);
    if (!copy_elements(undilated_input, in)) return 0;
  }
  const image_planes planes = make_image_planes(undilated_input);
  const bool is_2d = in.rank == 4;
  const auto dilation = [&](size_t k) { return static_cast<int64_t>(params.factor[k]); };
  if (run_convolution(conv_call, {.undilated_input = &planes,
                                  .input_row_dilation = is_2d ? dilation(0) : 1,
                                  .input_column_dilation = dilation(is_2d)}) == 0)
    return 2;
  if (needs_copy) copy_elements(in, undilated_input);  // restores the input for the unfused operations
  return 0;
}

}  // namespace velt
