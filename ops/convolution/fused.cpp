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
  const bool is_activation = call.op.kernel_id == KERNEL_ELEMENTWISE_ACTIVATION ||
                             call.op.kernel_id == KERNEL_ELEMENTWISE_ACTIVATION_DYNAMIC;
  const bool has_parameter_inputs = call.input_count() > 1;
  if (!is_activation || has_parameter_inputs) return {};
  const auto& params = op_params<velt_graph_activation_params>(call);
  VELTActivation activation{};
  activation.function = params.function;
  activation.alpha = params.alpha;
  activation.beta = params.beta;
  return activation;
}

// Executes a convolution and its activation together, and returns the number of executed operations: 2, or 0 if they
// can't be fused. Only for fp32 and dynamic sizes: fp16 results must be rounded before the activation, and the compiler
// has already fused activations of convolutions with static sizes.
size_t execute_convolution_and_activation(const OpCall& conv_call, const OpCall& activation_call) {
  if (conv_call.op.kernel_id != KERNEL_CONV_VERSION_2_DYNAMIC) return 0;
  if (get_tensor_data_type(conv_call.context, conv_call.output()) != VELTDataTypeFloat32) return 0;
  const VELTActivation activation = read_activation(activation_call);
  if (activation.function == 0) return 0;
  const void* const output_address = conv_call.data(0);
  if (!output_address || !updates_in_place(activation_call, conv_call.output(), output_address)) return 0;
  const bool has_failed = run_convolution(conv_call, {.activation = activation}) != 0;
  return has_failed ? 0 : 2;
}

// Executes a convolution and its batch normalization together, and the following activation, too, if there is one.
// Returns the number of executed operations, or 0 if they can't be fused.
size_t execute_convolution_and_normalization(const OpCall& conv_call, const OpCall& normalization_call,
                                             std::span<const IR::SerializedOperationV3> next_operations) {
  const void* const output_address = conv_call.data(0);
  if (!output_address || !updates_in_place(normalization_call, conv_call.output(), output_address)) return 0;
  std::optional<channel_normalization> normalization = read_batch_norm_in_place(normalization_call);
  if (!normalization) return 0;
  size_t operation_count = 2;
  const bool may_add_activation = normalization->activation.function == 0 && !next_operations.empty();
  if (may_add_activation) {
    const OpCall activation_call{conv_call.context, next_operations[0], conv_call.scratch};
    if (updates_in_place(activation_call, normalization_call.output(), output_address))
      normalization->activation = read_activation(activation_call);
    if (normalization->activation.function != 0) ++operation_count;
  }
  const bool has_failed = run_convolution(conv_call, {.normalization = &*normalization}) != 0;
  return has_failed ? 0 : operation_count;
}

}  // namespace

size_t run_fused_convolution(const OpCall& call, std::span<const IR::SerializedOperationV3> next_operations) {
  if (next_operations.empty()) return 0;
  const OpCall next_call{call.context, next_operations[0], call.scratch};
  if (!is_batch_norm(next_operations[0].kernel_id)) return execute_convolution_and_activation(call, next_call);
  return execute_convolution_and_normalization(call, next_call, next_operations.subspan(1));
}

namespace {

// Copies the elements of a tensor. Returns whether this succeeded.
bool copy_tensor(const view& destination, const view& source, bool single_thread) {
  const auto plan = plan_copy(destination, source);
  if (!plan) return false;
  const int status = run_copy(*plan, thread_limit(single_thread), destination.data, destination.data_type, source.data,
                              source.data_type);
  return status == 0;
}

// Returns a contiguous tensor with the sizes of `original` at this address.
view make_contiguous_view(const view& original, void* data) {
  view contiguous = original;
  contiguous.data = data;
  size_t stride = 1;
  for (size_t k = contiguous.rank; k-- > 0;) {
    contiguous.stride[k] = static_cast<ptrdiff_t>(stride);
    stride *= contiguous.size[k];
  }
  return contiguous;
}

// Executes a convolution whose input is `undilated_input`, dilated by `factors`. Returns whether this succeeded.
bool convolve_undilated(const OpCall& conv_call, const view& undilated_input, const uint64_t (&factors)[2]) {
  const image_planes planes = make_image_planes(undilated_input);
  const bool has_rows = undilated_input.rank == 4;
  // The factors are in the order of the tensor's dimensions, so 1D images only use the first one.
  const uint64_t row_dilation = has_rows ? factors[0] : 1, column_dilation = has_rows ? factors[1] : factors[0];
  const fused_conv_operations fused{.undilated_input = &planes,
                                    .input_row_dilation = static_cast<int64_t>(row_dilation),
                                    .input_column_dilation = static_cast<int64_t>(column_dilation)};
  return run_convolution(conv_call, fused) == 0;
}

}  // namespace

// Executes the dilation of a transposed layer's input together with the following convolution. Nothing else reads the
// zeros that the dilation inserts, so they are neither stored nor multiplied. Returns the number of executed
// operations, 2 or 0.
size_t run_fused_dilation(const OpCall& call, std::span<const IR::SerializedOperationV3> next_operations) {
  if (next_operations.empty()) return 0;
  const uint32_t next_kernel = next_operations[0].kernel_id;
  if (next_kernel != KERNEL_CONV_VERSION_2 && next_kernel != KERNEL_CONV_VERSION_2_DYNAMIC) return 0;
  const IR::SerializedTensor& dilated_input = call.output();
  const OpCall conv_call{call.context, next_operations[0], call.scratch};
  constexpr size_t operation_count = 2;
  const bool is_convolved = conv_call.input().id == dilated_input.id;
  if (!is_convolved || !can_elide_result(call.context, dilated_input, call.op, operation_count)) return 0;

  const view in = make_tensor_view(call.context, call.input()), dilated = make_tensor_view(call.context, dilated_input),
             conv_output = make_tensor_view(call.context, conv_call.output());
  const auto& params = op_params<conv_transpose_expand_params>(call);
  if (!in.data || !dilated.data || !conv_output.data || element_count(in) == 0) return 0;
  if (!has_dilated_sizes(params.factor, dilated, in)) return 0;
  if (!may_overlap(in, conv_output)) return convolve_undilated(conv_call, in, params.factor) ? operation_count : 0;

  // The output would overwrite the input, so first copies the input to the memory that was planned for the dilated one.
  const view input_copy = make_contiguous_view(in, dilated.data);
  if (!copy_tensor(input_copy, in, params.single_thread)) return 0;
  if (convolve_undilated(conv_call, input_copy, params.factor)) return operation_count;
  copy_tensor(in, input_copy, params.single_thread);     // restores the input for the unfused operations
  return 0;
}

}  // namespace velt
