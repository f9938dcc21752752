#include "ops/activation/activation_exec.h"

#include "foundation/element.h"
#include "kernels/activation/channelwise.h"
#include "kernels/data_movement/streaming.h"
#include "ops/activation/records.h"
#include "ops/activation/run_activation.h"
#include "ops/arithmetic/run_kernel.h"

namespace velt {

VELTActivation load_activation(const OpCall& call, const velt_graph_activation_params& params) {
  VELTActivation activation{params.function, params.alpha, params.beta, {}};
  const size_t parameter_count = find_activation_function(params.function)->parameter_count;
  const auto load_parameter = [&](size_t input_index, float& value) {
    if (input_index <= parameter_count && input_index < call.input_count())
      value = get_tensor_scalar_as_float(call.context, call.input(input_index)).value_or(value);
  };
  load_parameter(1, activation.alpha);
  load_parameter(2, activation.beta);
  return activation;
}

namespace {

void run_planned_activation(const VELTActivation& activation, const serialized_plan<2>& plan,
                            const activation_operand& out, const activation_operand& in) {
  if (is_single_run(plan) && !exceeds_caches(plan.element_count() * element_bytes(out.type), 1))
    apply_activation(activation, out, in, plan.element_count());
  else
    velt::run_planned_activation(activation, plan.deserialize(), out, in);
}

template <class Plan>
int execute_elementwise(const OpCall& call, const velt_graph_activation_params& params, const Plan& plan) {
  if (plan.element_count() == 0) return 0;
  void *out = call.data(0), *in = call.data(1);
  if (!out || !in) return -1;
  const VELTActivation activation = load_activation(call, params);
  run_planned_activation(activation, plan, {out, params.data_type}, {in, params.data_type});
  return 0;
}

// --- Parameters for each channel ---

// Executes a function with one or two parameters for each channel. The parameters are tensors. The N operands are the
// output, the input and the parameters.
template <size_t N> int execute_channelwise(const OpCall& call, VELTActivationFunction function, bool single_thread) {
  constexpr size_t first_parameter = 2;
  const CachedPlan<nest_plan<N>> plan(call, [&](nest_plan<N>& new_plan) {
    std::array<view, 2> tensors;
    if (!load_operand_shapes(call, tensors) || !have_same_sizes(tensors[0], tensors[1]) || tensors[0].rank < 2)
      return false;
    const size_t parameter_bytes =
        tensors[0].size[1] * element_bytes(get_tensor_data_type(call.context, call.input(1)));
    for (size_t i = 1; i + 1 < N; ++i)
      if (get_tensor_byte_size(call.context, call.input(i)) != static_cast<int64_t>(parameter_bytes)) return false;
    if (element_count(tensors[0]) == 0) return new_plan.nest.run_length = 0, true;
    std::array<view, N> operands;
    operands.fill(make_channel_index_view(tensors[0], 1, 1));
    std::ranges::copy(tensors, operands.begin());
    new_plan = plan_activation<N>(operands, function, single_thread);
    return true;
  });
  if (!plan) return -1;
  if (plan->nest.run_length == 0) return 0;
  kernel_operands<N> operands(get_tensor_data_type(call.context, call.output()));
  for (size_t i = 0; i < N; ++i) {
    if (i >= first_parameter) operands.type[i] = get_tensor_data_type(call.context, call.input(1));
    if (!(operands.data[i] = call.data(i))) return -1;
  }
  run_kernel(get_channelwise_kernel(function, operands.type[0], operands.type[first_parameter]), *plan, operands);
  return 0;
}
int execute_channelwise(const OpCall& call, bool single_thread) {
  const VELTActivationFunction function = op_params<velt_graph_activation_params>(call).function;
  return function == VELTActivationFunctionSoftplus ? execute_channelwise<4>(call, function, single_thread)
                                                    : execute_channelwise<3>(call, function, single_thread);
}

// --- Softmax ---

constexpr size_t softmax_chunk_elements = 0x10000;

// Splits a softmax into up to 1024 chunks of about `softmax_chunk_elements` elements for threads. Each chunk has a
// multiple of `group_multiple` groups.
void split_into_chunks(softmax_plan<2, 1>& plan, size_t group_multiple) {
  const size_t group_count = plan.group_count(), chunk_count = std::min(
        {group_count * plan.group_length() / softmax_chunk_elements, group_count, size_t{1024}});
  if (chunk_count > 1) plan.split_for_threads(((group_count - 1) / chunk_count / group_multiple + 1) * group_multiple);
}

// Computes a softmax. `uses_row_kernel` selects the kernels for rows instead of those for columns, because they round
// 16-bit types at different steps.
template <size_t C>
int compute_softmax(const softmax_plan<2, C>& plan, VELTDataType type, bool is_log, bool uses_row_kernel, void* out,
                    void* in) {
  const softmax_kind kind = is_log ? softmax_kind::log_softmax : softmax_kind::softmax;
  const auto axis_stride = [&](size_t operand) {
    return plan.element_nest.rank ? static_cast<size_t>(plan.element_nest.stride[operand][0]) : 0;
  };
  const auto group_stride = [&](size_t operand) { return static_cast<size_t>(plan.group_stride[operand]); };
  // Passes all columns of a chunk to the kernel in one call, so that the kernel can combine narrow blocks of columns.
  if (!uses_row_kernel && plan.has_interleaved_groups() && plan.outer_nest.rank <= 1) {
    const std::array<ptrdiff_t, 2> outer_strides{plan.outer_nest.stride[0][0], plan.outer_nest.stride[1][0]};
    for_each_chunk(plan.split, plan.adjacent_group_count, 0, [&](range outer_runs, size_t first_column, size_t n) {
      const auto element_at = [&](void* data, size_t operand) {
        return element_ptr(
            data, type,
            static_cast<ptrdiff_t>(outer_runs.begin) * outer_strides[operand] + static_cast<ptrdiff_t>(first_column));
      };
      softmax_columns(type, kind, element_at(out, 0), element_at(in, 1), plan.group_length(), n, axis_stride(0),
                      axis_stride(1), {outer_runs.end - outer_runs.begin, outer_strides[0], outer_strides[1]});
    });
    return 0;
  }
  parallel_softmax(plan, 0, [&](const std::array<ptrdiff_t, 2>& first_offset, size_t n, size_t) {
    std::byte *const out_groups = element_ptr(out, type, first_offset[0]), *const in_groups =
                                                                               element_ptr(in, type, first_offset[1]);
    if (uses_row_kernel)
      return softmax_each_row(type, kind, {out_groups, group_stride(0)}, {in_groups, group_stride(1)}, n,
                              plan.group_length());
    // Process several columns in one call only if they are adjacent.
    const size_t column_count = plan.has_interleaved_groups() ? n : 1;
    for (size_t group = 0; group < n; group += column_count)
      softmax_columns(type, kind, element_ptr(out_groups, type, group * group_stride(0)),
                      element_ptr(in_groups, type, group * group_stride(1)), plan.group_length(), column_count,
                      axis_stride(0), axis_stride(1));
  });
  return 0;
}

}  // namespace

int execute_elementwise_activation_op(const OpCall& call) {
  const auto& params = op_params<velt_graph_activation_params>(call);
  if (params.function == VELTActivationFunctionPReLUPerChannel) return execute_channelwise_activation_op(call);
  return execute_elementwise(call, params, serialized_plan<2>{params.runs});
}

int execute_elementwise_activation_dynamic_op(const OpCall& call) {
  const auto& params = op_params<velt_graph_activation_params>(call);
  if (params.function == VELTActivationFunctionPReLUPerChannel) return execute_channelwise_activation_dynamic_op(call);
  const CachedPlan<nest_plan<2>> plan(call, [&](nest_plan<2>& new_plan) {
    std::array<view, 2> tensors;
    if (!load_operand_shapes(call, tensors) || !have_same_sizes(tensors[0], tensors[1])) return false;
    new_plan = plan_activation<2>(tensors, params.function, !params.runs.use_dispatch);
    return true;
  });
  return plan ? execute_elementwise(call, params, *plan) : -1;
}

int execute_channelwise_activation_op(const OpCall& call) {
  return execute_channelwise(call, op_params<velt_graph_activation_params>(call).runs.single_thread != 0);
}
int execute_channelwise_activation_dynamic_op(const OpCall& call) {
  return execute_channelwise(call, !op_params<velt_graph_activation_params>(call).runs.use_dispatch);
}

int execute_softmax_op(const OpCall& call) {
  const auto& params = op_params<velt_graph_softmax_params>(call);
  if (params.outer_size == 0 || params.inner_size == 0) return 0;
  void *out = call.data(0), *in = call.data(1);
  if (!out || !in) return -1;
  const bool is_log = params.log_softmax & 1, uses_row_kernel = params.axis_size == 0;
  const CachedPlan<softmax_plan<2, 1>> plan(call, [&](softmax_plan<2, 1>& new_plan) {
    new_plan = make_softmax_plan(params);
    if (params.multithreaded && !is_log) split_into_chunks(new_plan, uses_row_kernel ? 1 : 16);
    return true;
  });
  return compute_softmax(*plan, get_tensor_data_type(call.context, call.output()), is_log, uses_row_kernel, out, in);
}

int execute_softmax_dynamic_op(const OpCall& call) {
  const auto& params = op_params<velt_graph_softmax_dynamic_params>(call);
  struct dynamic_softmax {
    softmax_plan<2> plan;
    VELTDataType type;
    bool uses_row_kernel, is_empty;
  };
  const CachedPlan<dynamic_softmax> softmax(call, [&](dynamic_softmax& new_softmax) {
    std::array<view, 2> tensors;
    if (!load_operand_shapes(call, tensors) || !have_same_sizes(tensors[0], tensors[1]) ||
        params.axis >= tensors[0].rank)
      return false;
    new_softmax.type = tensors[0].data_type;
    new_softmax.uses_row_kernel = has_contiguous_softmax_axis(tensors[0], tensors[1], params.axis);
    new_softmax.is_empty = element_count(tensors[0]) == 0;
    if (!new_softmax.is_empty) new_softmax.plan = plan_softmax<2>(tensors, 1u << params.axis);
    return true;
  });
  if (!softmax) return -1;
  if (softmax->is_empty) return 0;
  void *out = call.data(0), *in = call.data(1);
  if (!out || !in) return -1;
  return compute_softmax(softmax->plan, softmax->type, params.log_softmax & 1, softmax->uses_row_kernel, out, in);
}

}  // namespace velt
