#include "kernels/activation/activation.h"
#include "ops/activation/classic/activation_tensor.h"
#include "ops/arithmetic/classic/arithmetic_filter.h"
#include "ops/arithmetic/plan.h"
#include "ops/arithmetic/run_kernel.h"

namespace velt {
namespace {

bool check_data_pointers(const arithmetic_filter& filter, const arithmetic_call& call) {
  const bool has_batch = call.batch_size != 1;
  if (!call.in) return log_error("VELT Arithmetic Filter: in pointer is NULL");
  if (has_batch && !call.in_stride) return log_error("VELT Arithmetic Filter: batch_size>1 and in_stride is 0");
  if (call.input_count != filter.input_count())
    return log_error("VELT Arithmetic Filter: wrong number_of_inputs, number_of_inputs=%zu, expecting %zu",
                    call.input_count, filter.input_count());
  for (size_t i = 0; i < call.input_count; ++i) {
    if (!call.in[i]) return log_error("VELT Arithmetic Filter: in[%zu] is NULL", i);
    if (has_batch && filter.operands[i].type == VELTSample && call.in_stride[i] == 0)
      return log_error("VELT Arithmetic Filter: in_stride[%zu] is 0", i);
  }
  if (!call.out) return log_error("VELT Arithmetic Filter: output pointer is NULL");
  return !has_batch || call.out_stride != 0 || log_error("VELT Arithmetic Filter: batch_size>1 and out_stride is 0");
}

using operand_views = std::array<view, 4>;  // views of the output and the inputs, in this order

// Returns whether all tensors with the same address also have the same descriptor and type. Logs an error if they
// don't.
bool check_forward_aliasing(const arithmetic_filter& filter, const arithmetic_call& call, const operand_views& views) {
  const auto descriptor_type_of = [&](size_t i) { return filter.operands[i].type; };
  const size_t input_count = filter.input_count();
  for (size_t i = 0; i < input_count; ++i)
    for (size_t j = i + 1; j < input_count; ++j) {
      if (call.in[i] != call.in[j]) continue;
      if (!views_equal(views[i + 1], views[j + 1]))
        return log_error(
            "VELT Arithmetic Filter: input%zu and input%zu have the same data pointer, but descriptors are "
            "different",
            i, j);
      if (descriptor_type_of(i) != descriptor_type_of(j))
        return log_error(
            "VELT Arithmetic Filter: input%zu and input%zu have the same data pointer, but different "
            "VELTDescriptorType",
            i, j);
    }
  const bool has_batch = call.batch_size > 1;
  for (size_t i = 0; i < input_count; ++i) {
    if (call.in[i] != call.out) continue;
    if (!views_equal(views[i + 1], views[0]))
      return log_error(
          "VELT Arithmetic Filter: descriptors for input that is being processed in-place and output must "
          "exactly match");
    if (has_batch && descriptor_type_of(i) != descriptor_type_of(input_count))
      return log_error(
          "VELT Arithmetic Filter: input is being processed in-place but input and output descriptor types do "
          "not match");
  }
  for (size_t i = 0; i < input_count && has_batch; ++i)
    if (descriptor_type_of(i) == VELTSample && descriptor_type_of(input_count) != VELTSample)
      return log_error(
          "VELT Arithmetic Filter: output dimension smaller than input is not supported. batch size>1, input "
          "type is VELTSample but out_type is not VELTSample");
  return true;
}

// Computes the output and, if possible, applies the activation in the same loop. Returns false if the caller must still
// apply the activation.
template <size_t N>
bool compute_outputs(const arithmetic_filter& filter, const operand_views& views, const arithmetic_kernel& kernel) {
  const std::span<const view, N> tensors(views.data(), N);
  const kernel_operands<N> operands(tensors);
  const size_t threads = filter.thread_count();
  nest_plan<N> plan = plan_elementwise(tensors, axis_merge_order::first_axis_first);
  plan.split = split_filter_work({plan.nest.run_count(), 1, plan.nest.run_length, true},
                                 filter.function->is_transcendental, threads);
  const bool fuses_activation = is_elementwise_activation(filter.activation) && plan.nest.run_length > 1;
  run_kernel(kernel, plan, operands, threads, fuses_activation ? &filter.activation : nullptr);
  return fuses_activation || filter.activation.function == 0;
}

const arithmetic_kernel* find_forward_kernel(const arithmetic_filter& filter) {
  const VELTDataType type = filter.output().descriptor.data_type;
  const auto get_kernel = filter.input_count() == 1   ? get_unary_arithmetic_kernel
                          : filter.input_count() == 2 ? get_binary_arithmetic_kernel
                                                      : get_ternary_arithmetic_kernel;
  return get_kernel(type, filter.function->code);
}

}  // namespace

int arithmetic_filter_apply_batch(const arithmetic_filter& filter, const arithmetic_call& call) {
  if (call.batch_size == 0)
    return report_failure_if_verbose<0>("VELT Arithmetic Filter Warning: Batch size is 0, nothing to do");
  if (!check_data_pointers(filter, call)) return -1;

  const arithmetic_operand& output = filter.output();
  const size_t rank = clamped_layout_rank(output.descriptor.layout);
  operand_views views;
  const auto make_view = [&](const arithmetic_operand& operand, const void* data, size_t stride, view& operand_view) {
    if (!make_arithmetic_view(operand.descriptor, operand.type, rank, call.batch_size, stride, operand_view))
      return false;
    operand_view.data = const_cast<void*>(data);
    return true;
  };
  for (size_t i = 0; i < filter.input_count(); ++i)
    if (!make_view(filter.operands[i], call.in[i], call.in_stride ? call.in_stride[i] : 0, views[i + 1])) return -1;
  if (!make_view(output, call.out, call.out_stride, views[0]) || !check_forward_aliasing(filter, call, views))
    return -1;
  const arithmetic_kernel* const kernel = find_forward_kernel(filter);
  if (!kernel) return -1;

  constexpr decltype(&compute_outputs<2>) compute_by_input_count[] = {compute_outputs<2>, compute_outputs<3>,
                                                                      compute_outputs<4>};
  if (compute_by_input_count[filter.input_count() - 1](filter, views, *kernel)) return 0;
  return apply_fused_activation(filter.activation, output.descriptor.layout, views[0], filter.parameters);
}

}  // namespace velt
