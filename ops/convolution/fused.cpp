// Convolutions that are fused with a batch normalization, an activation, or both after them: each thread updates the
// results that it has just computed. This is possible if the memory planner has put the results of all these operations
// at the same address, because nothing else reads the intermediate ones.
#include "ops/activation/records.h"
#include "ops/convolution/conv_exec.h"
#include "ops/data_movement/arrange.h"
#include "ops/fused.h"
#include "ops/normalization/normalization_exec.h"

namespace velt {
namespace {

// Whether the operation updates these results in place.
bool updates_in_place(const OpCall& call, const IR::SerializedTensor& results, const void* data) {
  return call.input_count() > 0 && call.input().id == results.id && call.data(0) == data;
}

// Returns the activation that an operation applies to all elements; function 0 if it does something else.
VELTActivation read_activation(const OpCall& call) {
  if ((call.op.kernel_id != KERNEL_ELEMENTWISE_ACTIVATION &&
       call.op.kernel_id != KERNEL_ELEMENTWISE_ACTIVATION_DYNAMIC) || call.input_count() > 1)
    return {};
  const auto& record = op_params<velt_graph_activation_params>(call);
  return {record.function, record.alpha, record.beta, {}};
}

// Convolutions with static sizes have been fused with their activation by the compiler. fp16 results are rounded before
// the activation, so they can't be fused here. Returns the number of operations that were executed.
size_t execute_with_activation(const OpCall& conv_call, const OpCall& activation_call) {
  if (conv_call.op.kernel_id != KERNEL_CONV_VERSION_2_DYNAMIC ||
      get_tensor_data_type(conv_call.context, conv_call.output()) != VELTDataTypeFloat32)
    return 0;
  const VELTActivation activation = read_activation(activation_call);
  const void* const data = activation.function != 0 ? conv_call.data(0) : nullptr;
  if (!data || !updates_in_place(activation_call, conv_call.output(), data)) return 0;
  return run_convolution(conv_call, {.activation = activation}) == 0 ? 2 : 0;
}

}  // namespace

size_t run_fused_convolution(const OpCall& call, std::span<const IR::SerializedOperationV3> behind) {
  const auto following_call = [&](size_t i) {
    return OpCall{call.context, behind[i], call.scratch};
  };
  if (behind.empty()) return 0;
  const OpCall normalization_call = following_call(0);
  if (!is_batch_norm(behind[0].kernel_id)) return execute_with_activation(call, normalization_call);
  const void* const data = call.data(0);
  if (!data || !updates_in_place(normalization_call, call.output(), data)) return 0;
  std::optional<channel_normalization> normalization = read_batch_norm_in_place(normalization_call);
  if (!normalization) return 0;
  size_t executed_count = 2;
  if (behind.size() > 1 && normalization->activation.function == 0 &&
      updates_in_place(following_call(1), normalization_call.output(), data)) {
    normalization->activation = read_activation(following_call(1));
    executed_count += normalization->activation.function != 0;
  }
  return run_convolution(call, {.normalization = &*normalization}) == 0 ? executed_count : 0;
}

// Computes the convolution of a transposed layer together with the dilation of its input. Nothing else reads the zeros
// between the elements, so these are neither written nor multiplied.
size_t run_fused_expansion(const OpCall& call, std::span<const IR::SerializedOperationV3> behind) {
  const IR::SerializedTensor& dilated_input = call.output();
  if (behind.empty() || (behind[0].kernel_id != KERNEL_CONV_VERSION_2 &&
                         behind[0].kernel_id != KERNEL_CONV_VERSION_2_DYNAMIC))
    return 0;
  const OpCall conv_call{call.context, behind[0], call.scratch};
  if (conv_call.input().id != dilated_input.id || !can_elide_result(call.context, dilated_input, call.op, 2)) return 0;
  const view in = make_tensor_view(call.context, call.input()), out = make_tensor_view(call.context, dilated_input),
             results = make_tensor_view(call.context, conv_call.output());
  const auto& record = op_params<conv_transpose_expand_params>(call);
  if (!in.data || !out.data || !results.data || element_count(in) == 0 || !has_dilated_sizes(record.factor, out, in))
    return 0;
  // The results may overlap the undilated input, which isn't needed afterwards. Then the input is first copied to the
  // memory for the dilated one.
  view undilated_input = in;
  const bool is_copied = may_overlap(in, results);
  const auto copy = [&](const view& a, const view& b) {
    const auto plan = plan_copy(a, b);
    return plan && run_copy(*plan, record.single_thread, a.data, a.data_type, b.data, b.data_type) == 0;
  };
  if (is_copied) {
    undilated_input.data = out.data;
    for (size_t k = undilated_input.rank, stride = 1; k-- > 0; stride *= undilated_input.size[k])
      undilated_input.stride[k] = static_cast<ptrdiff_t>(stride);
    if (!copy(undilated_input, in)) return 0;
  }
  const image_planes planes = planes_of(undilated_input);
  const bool has_rows = in.rank == 4;
  const auto dilation = [&](size_t k) { return static_cast<int64_t>(record.factor[k]); };
  if (run_convolution(conv_call, {.undilated_input = &planes,
                                  .input_row_dilation = has_rows ? dilation(0) : 1,
                                  .input_column_dilation = dilation(has_rows)}) == 0)
    return 2;
  if (is_copied) copy(in, undilated_input);  // restored for the separate operations
  return 0;
}

}  // namespace velt
