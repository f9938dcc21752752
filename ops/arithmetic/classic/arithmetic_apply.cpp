#include "kernels/activation/activation.h"
#include "ops/activation/classic/activation_tensor.h"
#include "ops/arithmetic/classic/arithmetic_filter.h"
#include "ops/arithmetic/plan.h"
#include "ops/arithmetic/run_kernel.h"

namespace velt {
namespace {

// Checks that the call has pointers to all tensors, and strides if there are several batch items. Operands of the type
// VELTSample have one tensor for each batch item, so they need a stride. All other operands have one for the whole
// batch. Logs an error and returns false if something is missing.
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
  if (has_batch && !call.out_stride) return log_error("VELT Arithmetic Filter: batch_size>1 and out_stride is 0");
  return true;
}

using operand_views = std::array<view, 4>;  // views of the output and the inputs, in this order

// Checks that inputs with the same address also have the same descriptor and type.
bool check_shared_inputs(const arithmetic_filter& filter, const arithmetic_call& call, const operand_views& views) {
  for (size_t i = 0; i < filter.input_count(); ++i)
    for (size_t j = i + 1; j < filter.input_count(); ++j) {
      if (call.in[i] != call.in[j]) continue;
      if (!views_equal(views[i + 1], views[j + 1]))
        return log_error(
            "VELT Arithmetic Filter: input%zu and input%zu have the same data pointer, but descriptors are "
            "different",
            i, j);
      if (filter.operands[i].type != filter.operands[j].type)
        return log_error(
            "VELT Arithmetic Filter: input%zu and input%zu have the same data pointer, but different "
            "VELTDescriptorType",
            i, j);
    }
  return true;
}

// Checks that an input which the output overwrites has the same descriptor and type as the output. Also checks that the
// output has a batch if an input has one.
bool check_output(const arithmetic_filter& filter, const arithmetic_call& call, const operand_views& views) {
  const bool has_batch = call.batch_size > 1;
  const VELTDescriptorType output_type = filter.output().type;
  for (size_t i = 0; i < filter.input_count(); ++i) {
    if (call.in[i] != call.out) continue;
    if (!views_equal(views[i + 1], views[0]))
      return log_error(
          "VELT Arithmetic Filter: descriptors for input that is being processed in-place and output must "
          "exactly match");
    if (has_batch && filter.operands[i].type != output_type)
      return log_error(
          "VELT Arithmetic Filter: input is being processed in-place but input and output descriptor types do "
          "not match");
  }
  if (!has_batch || output_type == VELTSample) return true;
  for (size_t i = 0; i < filter.input_count(); ++i)
    if (filter.operands[i].type == VELTSample)
      return log_error(
          "VELT Arithmetic Filter: output dimension smaller than input is not supported. batch size>1, input "
          "type is VELTSample but out_type is not VELTSample");
  return true;
}

// Sets views of the output and the inputs. Returns false after logging an error.
bool make_forward_views(const arithmetic_filter& filter, const arithmetic_call& call, operand_views& views) {
  const arithmetic_operand& output = filter.output();
  const size_t rank = clamped_layout_rank(output.descriptor.layout);
  const auto make_view = [&](const arithmetic_operand& operand, size_t stride, view& operand_view) {
    return make_arithmetic_view(operand.descriptor, operand.type, rank, call.batch_size, stride, operand_view);
  };
  for (size_t i = 0; i < filter.input_count(); ++i) {
    const size_t stride = call.in_stride ? call.in_stride[i] : 0;
    if (!make_view(filter.operands[i], stride, views[i + 1])) return false;
    views[i + 1].data = const_cast<void*>(call.in[i]);
  }
  if (!make_view(output, call.out_stride, views[0])) return false;
  views[0].data = call.out;
  return true;
}

// Computes the output of a function with N - 1 inputs, and returns whether the output is complete. If possible, this
// includes the activation, which is applied in the same loop. Returns false if the caller must still apply it.
//
// A kernel call processes a run, which is a range of contiguous elements. For the split into threads, each run is a
// group of its own, since no two runs depend on each other.
template <size_t N>
bool compute_outputs(const arithmetic_filter& filter, const operand_views& views, const arithmetic_kernel& kernel) {
  const std::span<const view, N> tensors(views.data(), N);
  const kernel_operands<N> operands(tensors);
  const size_t threads = filter.thread_count();
  nest_plan<N> plan = plan_elementwise(tensors, axis_merge_order::first_axis_first);
  const grouped_runs work = {.group_count = plan.nest.run_count(),
                             .runs_per_group = 1,
                             .run_length = plan.nest.run_length,
                             .can_split_runs = true,
                             .is_transcendental = filter.function->is_transcendental};
  plan.split = split_filter_work(work, threads);
  // `run_kernel` only supports an activation for runs with several elements.
  const bool fuses_activation = is_elementwise_activation(filter.activation) && plan.nest.run_length > 1;
  run_kernel(kernel, plan, operands, threads, fuses_activation ? &filter.activation : nullptr);
  return fuses_activation || filter.activation.function == 0;
}

const arithmetic_kernel* find_forward_kernel(const arithmetic_filter& filter) {
  const VELTDataType type = filter.output().descriptor.data_type;
  const VELTArithmeticFunctionCode code = filter.function->code;
  switch (filter.input_count()) {
    case 1: return get_unary_arithmetic_kernel(type, code);
    case 2: return get_binary_arithmetic_kernel(type, code);
    default: return get_ternary_arithmetic_kernel(type, code);
  }
}

}  // namespace

int arithmetic_filter_apply_batch(const arithmetic_filter& filter, const arithmetic_call& call) {
  if (call.batch_size == 0)
    return report_failure_if_verbose<0>("VELT Arithmetic Filter Warning: Batch size is 0, nothing to do");
  if (!check_data_pointers(filter, call)) return -1;

  operand_views views;
  if (!make_forward_views(filter, call, views)) return -1;
  if (!check_shared_inputs(filter, call, views) || !check_output(filter, call, views)) return -1;
  const arithmetic_kernel* const kernel = find_forward_kernel(filter);
  if (!kernel) return -1;

  bool is_activation_applied = false;
  switch (filter.input_count()) {
    case 1: is_activation_applied = compute_outputs<2>(filter, views, *kernel); break;
    case 2: is_activation_applied = compute_outputs<3>(filter, views, *kernel); break;
    default: is_activation_applied = compute_outputs<4>(filter, views, *kernel); break;
  }
  if (is_activation_applied) return 0;
  return apply_fused_activation(filter.activation, filter.output().descriptor.layout, views[0], filter.parameters);
}

}  // namespace velt
