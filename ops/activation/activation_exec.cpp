#include "ops/activation/activation_exec.h"

#include "foundation/checked.h"
#include "foundation/element.h"
#include "kernels/activation/channelwise.h"
#include "kernels/data_movement/streaming.h"
#include "ops/activation/records.h"
#include "ops/activation/run_activation.h"
#include "ops/arithmetic/run_kernel.h"

namespace velt {

VELTActivation load_activation(const OpCall& call, const velt_graph_activation_params& params) {
  const size_t parameter_count = find_activation_function(params.function)->parameter_count;
  const auto load_parameter = [&](size_t input_index, float constant) {
    const bool is_input = input_index <= parameter_count && input_index < call.input_count();
    if (!is_input) return constant;
    return get_tensor_scalar_as_float(call.context, call.input(input_index)).value_or(constant);
  };
  return {.function = params.function,
          .alpha = load_parameter(1, params.alpha),
          .beta = load_parameter(2, params.beta),
          .integer_parameters = {}};
}

namespace {

// Indices of the operands of an activation. Parameters for each channel are operands, too.
enum operand_index : size_t { output_index, input_index, first_parameter_index };

// Loads the shapes of the output and the input. Returns false if a size is unknown or the sizes differ.
bool load_equal_shapes(const OpCall& call, std::array<view, 2>& tensors) {
  return load_operand_shapes(call, tensors) && have_same_sizes(tensors[output_index], tensors[input_index]);
}

// --- The same parameters for all elements ---

// Executes a plan from a serialized graph. Most of these plans need a single kernel call, so they aren't deserialized.
void run_planned_activation(const VELTActivation& activation, const serialized_plan<2>& plan,
                            const activation_operand& out, const activation_operand& in) {
  constexpr size_t thread_count = 1;
  const size_t result_bytes = plan.element_count() * element_bytes(out.type);
  if (is_single_run(plan) && !exceeds_caches(result_bytes, thread_count)) {
    apply_activation(activation, out, in, plan.element_count());
    return;
  }
  velt::run_planned_activation(activation, plan.deserialize(), out, in);
}

// `Plan` is serialized_plan<2> or nest_plan<2>.
template <class Plan>
int execute_elementwise(const OpCall& call, const velt_graph_activation_params& params, const Plan& plan) {
  if (plan.element_count() == 0) return 0;
  void* const out = call.data(output_index);
  void* const in = call.data(input_index);
  if (!out || !in) return -1;
  const activation_operand out_operand{.data = out, .type = params.data_type};
  const activation_operand in_operand{.data = in, .type = params.data_type};
  run_planned_activation(load_activation(call, params), plan, out_operand, in_operand);
  return 0;
}

// --- Parameters for each channel ---

// Whether the N - 2 parameters of a function have one element for each channel.
template <size_t N> bool have_parameters_for_each_channel(const OpCall& call, size_t channel_count) {
  const size_t parameter_bytes = channel_count * element_bytes(get_tensor_data_type(call.context, call.input(1)));
  for (size_t i = 1; i <= N - 2; ++i)
    if (get_tensor_byte_size(call.context, call.input(i)) != static_cast<int64_t>(parameter_bytes)) return false;
  return true;
}

// Plans a function with N operands: the output, the input, and N - 2 parameters for each channel. Returns false if the
// shapes are unknown or invalid. If the tensors are empty, the run length of the plan is 0.
template <size_t N>
bool plan_channelwise(const OpCall& call, VELTActivationFunction function, bool single_thread, nest_plan<N>& plan) {
  constexpr size_t channel_axis = 1;
  std::array<view, 2> tensors;
  if (!load_equal_shapes(call, tensors)) return false;
  const view& output = tensors[output_index];
  if (output.rank <= channel_axis) return false;
  if (!have_parameters_for_each_channel<N>(call, output.size[channel_axis])) return false;
  if (element_count(output) == 0) {
    plan.nest.run_length = 0;
    return true;
  }
  // The parameters are broadcast along all dimensions except that of the channels.
  constexpr ptrdiff_t parameter_stride = 1;
  std::array<view, N> operands;
  operands.fill(make_channel_index_view(output, channel_axis, parameter_stride));
  operands[output_index] = output;
  operands[input_index] = tensors[input_index];
  plan = plan_activation<N>(operands, function, single_thread);
  return true;
}

// Executes a function with N - 2 parameters for each channel, which are tensors. The other two of the N operands are
// the output and the input.
template <size_t N> int execute_channelwise(const OpCall& call, VELTActivationFunction function, bool single_thread) {
  const CachedPlan<nest_plan<N>> plan(
      call, [&](nest_plan<N>& new_plan) { return plan_channelwise<N>(call, function, single_thread, new_plan); });
  if (!plan) return -1;
  if (plan->nest.run_length == 0) return 0;
  const VELTDataType type = get_tensor_data_type(call.context, call.output());
  const VELTDataType parameter_type = get_tensor_data_type(call.context, call.input(1));
  kernel_operands<N> operands(type);
  for (size_t i = 0; i < N; ++i) {
    if (i >= first_parameter_index) operands.type[i] = parameter_type;
    operands.data[i] = call.data(i);
    if (!operands.data[i]) return -1;
  }
  run_kernel(get_channelwise_kernel(function, type, parameter_type), *plan, operands);
  return 0;
}

int execute_channelwise(const OpCall& call, bool single_thread) {
  const VELTActivationFunction function = op_params<velt_graph_activation_params>(call).function;
  // Softplus has the parameters alpha and beta, and PReLU has only a slope.
  if (function == VELTActivationFunctionSoftplus) return execute_channelwise<4>(call, function, single_thread);
  return execute_channelwise<3>(call, function, single_thread);
}

// --- Softmax ---

constexpr size_t all_cores = 0;                  // as a number of threads

// The operands of a softmax.
struct softmax_operands {
  VELTDataType type;
  softmax_kind kind;
  void* out;
  void* in;

  std::byte* out_at(ptrdiff_t offset) const { return element_ptr(out, type, offset); }
  std::byte* in_at(ptrdiff_t offset) const { return element_ptr(in, type, offset); }
};

softmax_kind softmax_kind_of(uint8_t log_softmax) {
  return log_softmax & 1 ? softmax_kind::log_softmax : softmax_kind::softmax;
}

// Splits a softmax for threads into up to 1024 chunks of about 65536 elements. A group consists of the elements that
// one softmax covers. The kernel for columns computes adjacent groups together in vectors, so its chunks have a multiple
// of 16 groups.
template <size_t C> void split_into_chunks(softmax_plan<2, C>& plan, bool uses_row_kernel) {
  constexpr size_t chunk_elements = 0x10000, max_chunks = 1024, columns_per_vector = 16;
  const size_t group_multiple = uses_row_kernel ? 1 : columns_per_vector;
  const size_t group_count = plan.group_count();
  const size_t chunk_count = std::min({group_count * plan.group_length() / chunk_elements, group_count, max_chunks});
  if (chunk_count <= 1) return;
  const size_t min_groups_per_chunk = (group_count - 1) / chunk_count + 1;
  plan.split_for_threads(align_up(min_groups_per_chunk, group_multiple));
}

// Returns the distance between the elements that one softmax covers. It is 0 if there is only one element.
template <size_t C> size_t axis_stride(const softmax_plan<2, C>& plan, operand_index operand) {
  return plan.element_nest.rank == 0 ? 0 : static_cast<size_t>(plan.element_nest.stride[operand][0]);
}

// Computes a softmax for each row of contiguous elements.
template <size_t C> void compute_softmax_of_rows(const softmax_plan<2, C>& plan, const softmax_operands& operands) {
  const auto out_row_stride = static_cast<size_t>(plan.group_stride[output_index]);
  const auto in_row_stride = static_cast<size_t>(plan.group_stride[input_index]);
  parallel_softmax(plan, [&](const std::array<ptrdiff_t, 2>& offset, size_t row_count, size_t) {
    softmax_each_row(operands.type, operands.kind, {operands.out_at(offset[output_index]), out_row_stride},
                     {operands.in_at(offset[input_index]), in_row_stride}, row_count, plan.group_length());
  });
}

// Computes a softmax for each column of a batch of matrices. The plan calls a column a group. Columns must be adjacent
// in memory, and the only dimension of `outer_nest` is the batch. A chunk is the work that a thread gets at a time: the
// same columns of several items. It takes a single kernel call, which is faster if the items have few columns.
template <size_t C>
void compute_softmax_of_column_batch(const softmax_plan<2, C>& plan, const softmax_operands& operands) {
  const ptrdiff_t out_item_stride = plan.outer_nest.stride[output_index][0];
  const ptrdiff_t in_item_stride = plan.outer_nest.stride[input_index][0];
  const auto compute_chunk = [&](range items, size_t first_column, size_t column_count) {
    const auto first_item = static_cast<ptrdiff_t>(items.begin);
    const auto column_offset = static_cast<ptrdiff_t>(first_column);
    softmax_columns(
        operands.type, operands.kind, operands.out_at(first_item * out_item_stride + column_offset),
        operands.in_at(first_item * in_item_stride + column_offset), plan.group_length(), column_count,
        axis_stride(plan, output_index), axis_stride(plan, input_index),
        {.count = items.size(), .out_stride = out_item_stride, .in_stride = in_item_stride});
  };
  for_each_chunk(plan.split, plan.adjacent_group_count, all_cores, compute_chunk);
}

// Computes a softmax for each column, which is a group of the plan. The columns can have any strides.
template <size_t C> void compute_softmax_of_columns(const softmax_plan<2, C>& plan, const softmax_operands& operands) {
  parallel_softmax(plan, [&](const std::array<ptrdiff_t, 2>& first_offset, size_t column_count, size_t) {
    // A kernel call can only process several columns if they are adjacent in memory.
    const size_t columns_per_call = plan.has_interleaved_groups() ? column_count : 1;
    for (size_t column = 0; column < column_count; column += columns_per_call) {
      const auto column_index = static_cast<ptrdiff_t>(column);
      softmax_columns(operands.type, operands.kind,
                      operands.out_at(first_offset[output_index] + column_index * plan.group_stride[output_index]),
                      operands.in_at(first_offset[input_index] + column_index * plan.group_stride[input_index]),
                      plan.group_length(), columns_per_call, axis_stride(plan, output_index),
                      axis_stride(plan, input_index));
    }
  });
}

// `uses_row_kernel` selects the kernels for rows instead of those for columns, because they round 16-bit types at
// different steps.
template <size_t C>
void compute_softmax(const softmax_plan<2, C>& plan, const softmax_operands& operands, bool uses_row_kernel) {
  if (uses_row_kernel) compute_softmax_of_rows(plan, operands);
  else if (plan.has_interleaved_groups() && plan.outer_nest.rank <= 1) compute_softmax_of_column_batch(plan, operands);
  else compute_softmax_of_columns(plan, operands);
}

// The plan of a softmax with dynamic shapes.
struct dynamic_softmax_plan {
  softmax_plan<2> plan;
  VELTDataType type;
  bool uses_row_kernel;
  bool is_empty;                                 // whether the tensors have no elements; `plan` isn't set then
};

// Returns false if the shapes are unknown or invalid.
bool plan_dynamic_softmax(const OpCall& call, const velt_graph_softmax_dynamic_params& params,
                          dynamic_softmax_plan& softmax) {
  std::array<view, 2> tensors;
  if (!load_equal_shapes(call, tensors)) return false;
  const view& output = tensors[output_index];
  if (params.axis >= output.rank) return false;
  softmax.type = output.data_type;
  softmax.uses_row_kernel = has_contiguous_softmax_axis(output, tensors[input_index], params.axis);
  softmax.is_empty = element_count(output) == 0;
  if (softmax.is_empty) return true;
  softmax.plan = plan_softmax<2>(tensors, 1u << params.axis);
  if (params.multithreaded) split_into_chunks(softmax.plan, softmax.uses_row_kernel);
  return true;
}

}  // namespace

int execute_elementwise_activation_op(const OpCall& call) {
  const auto& params = op_params<velt_graph_activation_params>(call);
  if (params.function == VELTActivationFunctionPReLUPerChannel) return execute_channelwise_activation_op(call);
  return execute_elementwise(call, params, serialized_plan<2>{.runs = params.runs});
}

// Applies an activation to a tensor whose shape is dynamic. The plan has the loops over the elements, and is cached
// until a shape changes.
int execute_elementwise_activation_dynamic_op(const OpCall& call) {
  const auto& params = op_params<velt_graph_activation_params>(call);
  if (params.function == VELTActivationFunctionPReLUPerChannel) return execute_channelwise_activation_dynamic_op(call);
  const CachedPlan<nest_plan<2>> plan(call, [&](nest_plan<2>& new_plan) {
    std::array<view, 2> tensors;
    if (!load_equal_shapes(call, tensors)) return false;
    const bool single_thread = !params.runs.use_dispatch;   // the only field of `runs` that dynamic shapes use
    new_plan = plan_activation<2>(tensors, params.function, single_thread);
    return true;
  });
  if (!plan) return -1;
  return execute_elementwise(call, params, *plan);
}

int execute_channelwise_activation_op(const OpCall& call) {
  return execute_channelwise(call, op_params<velt_graph_activation_params>(call).runs.single_thread != 0);
}
int execute_channelwise_activation_dynamic_op(const OpCall& call) {
  return execute_channelwise(call, !op_params<velt_graph_activation_params>(call).runs.use_dispatch);
}

// Executes a softmax with static shapes. It covers rows of contiguous elements if the stored `axis_size` is 0, and
// columns otherwise.
int execute_softmax_op(const OpCall& call) {
  const auto& params = op_params<velt_graph_softmax_params>(call);
  if (params.outer_size == 0 || params.inner_size == 0) return 0;
  void* const out = call.data(output_index);
  void* const in = call.data(input_index);
  if (!out || !in) return -1;
  const softmax_kind kind = softmax_kind_of(params.log_softmax);
  const bool uses_row_kernel = params.axis_size == 0;
  const CachedPlan<softmax_plan<2, 1>> plan(call, [&](softmax_plan<2, 1>& new_plan) {
    new_plan = make_softmax_plan(params);
    if (params.multithreaded) split_into_chunks(new_plan, uses_row_kernel);
    return true;
  });
  const VELTDataType type = get_tensor_data_type(call.context, call.output());
  compute_softmax(*plan, {.type = type, .kind = kind, .out = out, .in = in}, uses_row_kernel);
  return 0;
}

// Executes a softmax whose shapes are dynamic. The plan has the loops, and is cached until a shape changes. There are
// two kinds of kernels, for contiguous rows and for columns.
int execute_softmax_dynamic_op(const OpCall& call) {
  const auto& params = op_params<velt_graph_softmax_dynamic_params>(call);
  const CachedPlan<dynamic_softmax_plan> softmax(
      call, [&](dynamic_softmax_plan& new_plan) { return plan_dynamic_softmax(call, params, new_plan); });
  if (!softmax) return -1;
  if (softmax->is_empty) return 0;
  void* const out = call.data(output_index);
  void* const in = call.data(input_index);
  if (!out || !in) return -1;
  const softmax_kind kind = softmax_kind_of(params.log_softmax);
  compute_softmax(softmax->plan, {.type = softmax->type, .kind = kind, .out = out, .in = in},
                  softmax->uses_row_kernel);
  return 0;
}

}  // namespace velt
