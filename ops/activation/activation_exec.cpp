#include "ops/activation/activation_exec.h"

#include "foundation/config.h"
#include "foundation/element.h"
#include "kernels/activation/channelwise.h"
#include "kernels/data_movement/streaming.h"
#include "ops/activation/records.h"
#include "ops/activation/run_activation.h"
#include "ops/arithmetic/plan.h"
#include "ops/arithmetic/run_kernel.h"

namespace velt {
namespace {

// The function with its parameters, those that come as inputs included.
VELTActivation activation_of(const OpCall& call, const velt_graph_activation_params& record) {
  VELTActivation activation{record.function, record.alpha, record.beta, {}};
  const size_t parameters = find_activation_function(record.function)->parameters;
  const auto parameter = [&](size_t input, float& value) {
    if (input <= parameters && input < call.input_count())
      value = get_tensor_scalar_as_float(call.context, call.input(input)).value_or(value);
  };
  parameter(1, activation.alpha);
  parameter(2, activation.beta);
  return activation;
}

void run_activation(const VELTActivation& activation, const stored_plan<2>& plan, const activation_elements& out,
                    const activation_elements& in) {
  if (plan.is_single_run() && !leaves_caches(plan.elements() * element_bytes(out.type), 1))
    activate(activation, out, in, plan.elements());
  else
    velt::run_activation(activation, plan.load(), out, in);
}

template <class Plan>
int run_elementwise(const OpCall& call, const velt_graph_activation_params& record, const Plan& plan) {
  if (plan.elements() == 0) return 0;
  void *out = call.data(0), *in = call.data(1);
  if (!out || !in) return -1;
  const VELTActivation activation = activation_of(call, record);
  run_activation(activation, plan, {out, record.data_type}, {in, record.data_type});
  return 0;
}

// --- Parameters for each channel ---

// Functions whose parameters are inputs with an element for each channel: the result, x, and one or two of them.
template <size_t N>
int run_channels(const OpCall& call, const velt_graph_activation_params& record, const run_plan<N>& plan, void* out,
                 void* in) {
  constexpr size_t first = 2;                    // parameter
  kernel_operands<N> operands(record.data_type);
  operands.data = {out, in};
  for (size_t i = first; i < N; ++i) {
    operands.type[i] = get_tensor_data_type(call.context, call.input(1));
    if (!(operands.data[i] = get_tensor_data(call.context, call.input(i - 1)))) return -1;
  }
  run_kernel(channelwise_kernel(record.function, record.data_type, operands.type[first]), plan, operands);
  return 0;
}

// The stored plan is that of one channel; behind it lie the batch and the channels.
template <size_t N> run_plan<N> load_channels(const velt_graph_activation_params& record) {
  const elementwise_runs<2>& runs = record.runs;
  run_plan<N> plan;
  loop_nest<N>& nest = plan.nest;
  nest.run = runs.contig_size;
  const auto add = [&](size_t k, ptrdiff_t channel) {
    std::array<ptrdiff_t, N> strides;
    strides.fill(channel);
    for (size_t i = 0; i < 2; ++i) strides[i] = static_cast<ptrdiff_t>(runs.non_contig_stride[i][k]);
    nest.add(runs.non_contig_size[k], strides);
  };
  const size_t batch = runs.non_contig_rank, channels = batch + 1;
  for (size_t k = 0; k < batch; ++k) add(k, 0);
  add(channels, 1);
  add(batch, 0);
  std::fill(plan.fixed.begin() + 2, plan.fixed.end(), true);
  if (nest.run == 1) {                           // then the channels are neighbours, or nothing is
    drop_units(nest);
    plan.fixed = take_run(nest, false);
  }
  plan.split = split_activation(nest.rows(), nest.run, record.function, runs.single_thread != 0);
  return plan;
}

template <size_t N> int run_stored_channels(const OpCall& call, const velt_graph_activation_params& record) {
  const run_plan<N> plan = load_channels<N>(record);
  if (plan.elements() == 0) return 0;
  void *out = call.data(0), *in = call.data(1);
  return out && in ? run_channels(call, record, plan, out, in) : -1;
}

template <size_t N>
int plan_and_run_channels(const OpCall& call, const velt_graph_activation_params& record,
                          const std::array<view, 2>& tensors) {
  std::array<view, N> operands;
  operands.fill(count_channels(tensors[0], 1, 1));
  std::ranges::copy(tensors, operands.begin());
  run_plan<N> plan = plan_elementwise<N>(operands, run_rule::longest);
  plan.split = split_activation(plan.nest.rows(), plan.nest.run, record.function, !record.runs.use_dispatch);
  return run_channels(call, record, plan, tensors[0].data, tensors[1].data);
}

// A softplus has two parameters.
bool has_two_parameters(const velt_graph_activation_params& record) {
  return record.function == VELTActivationFunctionSoftplus;
}

// --- Softmax ---

constexpr size_t softmax_piece = 0x10000;

// Pieces of about as many elements, at most 1024. `together` neighbours stay in one piece.
void divide(softmax_plan<2, 1>& plan, size_t together) {
  const size_t sets = plan.sets(), pieces = std::min({sets * plan.length() / softmax_piece, sets, size_t{1024}});
  if (pieces > 1) plan.divide(((sets - 1) / pieces / together + 1) * together);
}

// Neighbouring sets. Strides are those of the output and the input.
struct softmax_line {
  VELTDataType type;
  softmax_kind kind;
  bool rows;
  size_t length;                                 // of a set
  std::array<ptrdiff_t, 2> axis, step;           // from element to element, and from set to set

  void run(void* out, const void* in, size_t sets) const {
    const auto axis_stride = [&](size_t i) { return static_cast<size_t>(axis[i]); };
    if (rows)
      return softmax_each_row(type, kind, {out, static_cast<size_t>(step[0])}, {in, static_cast<size_t>(step[1])},
                              sets, length);
    if (step == std::array<ptrdiff_t, 2>{1, 1})
      return softmax_columns(type, kind, out, in, length, sets, axis_stride(0), axis_stride(1));
    // A single set may have any step: then it only meets a 0.
    for (ptrdiff_t set = 0; set < static_cast<ptrdiff_t>(sets); ++set)
      softmax_columns(type, kind, element_at(out, type, set * step[0]), element_at(in, type, set * step[1]), length, 1,
                      axis_stride(0), axis_stride(1));
  }
};

softmax_kind kind_of(bool logarithm) { return logarithm ? softmax_kind::log_softmax : softmax_kind::softmax; }

template <size_t C>
int run_softmax_kernel(const softmax_plan<2, C>& plan, VELTDataType type, bool logarithm, bool rows, void* out,
                       void* in) {
  const auto axis_stride = [&](size_t i) { return plan.set.rank ? plan.set.stride[i][0] : 0; };
  const softmax_line line{type, kind_of(logarithm), rows, plan.length(), {axis_stride(0), axis_stride(1)}, plan.step};
  run_softmax(plan, 0, [&](const std::array<ptrdiff_t, 2>& first, size_t n, size_t) {
    line.run(element_at(out, type, first[0]), element_at(in, type, first[1]), n);
  });
  return 0;
}

}  // namespace

int execute_elementwise_activation_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_activation_params>(call);
  if (record.function == VELTActivationFunctionPReLUPerChannel) return execute_channelwise_activation_op(call);
  return run_elementwise(call, record, stored_plan<2>{record.runs});
}

int execute_elementwise_activation_dynamic_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_activation_params>(call);
  if (record.function == VELTActivationFunctionPReLUPerChannel) return execute_channelwise_activation_dynamic_op(call);
  const SizedPlan<run_plan<2>> plan(call, [&](run_plan<2>& made) {
    std::array<view, 2> tensors;
    if (!load_shapes(call, tensors) || !same_sizes(tensors[0], tensors[1])) return false;
    made = plan_elementwise<2>(tensors, run_rule::longest);
    if (made.nest.run != 0)
      made.split = split_activation(made.nest.rows(), made.nest.run, record.function, !record.runs.use_dispatch);
    return true;
  });
  return plan ? run_elementwise(call, record, *plan) : -1;
}

int execute_channelwise_activation_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_activation_params>(call);
  if (record.runs.contig_size == 0) return 0;
  return has_two_parameters(record) ? run_stored_channels<4>(call, record) : run_stored_channels<3>(call, record);
}

int execute_channelwise_activation_dynamic_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_activation_params>(call);
  std::array<view, 2> tensors;
  if (!load_views(call, tensors) || !same_sizes(tensors[0], tensors[1]) || tensors[0].rank < 2) return -1;
  if (element_count(tensors[0]) == 0) return 0;
  const size_t parameter_size = element_bytes(get_tensor_data_type(call.context, call.input(1)));
  const auto parameter_bytes = static_cast<int64_t>(tensors[0].size[1] * parameter_size);
  for (size_t i = 1; i < std::min<size_t>(3, call.input_count()); ++i)
    if (get_tensor_byte_size(call.context, call.input(i)) < parameter_bytes) return -1;
  return has_two_parameters(record) ? plan_and_run_channels<4>(call, record, tensors)
                                    : plan_and_run_channels<3>(call, record, tensors);
}

int execute_softmax_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_softmax_params>(call);
  if (record.outer_size == 0 || record.inner_size == 0) return 0;
  void *out = call.data(0), *in = call.data(1);
  if (!out || !in) return -1;
  const bool logarithm = record.log_softmax & 1, rows = record.axis_size == 0;
  const VELTDataType type = get_tensor_data_type(call.context, call.output());
  // The usual small ones need no plan.
  if ((rows || record.outer_size == 1) &&
      record.inner_size * record.outer_size * std::max<size_t>(record.axis_size, 1) < 2 * softmax_piece) {
    const auto strides = [](uint64_t out, uint64_t in) {
      return std::array{static_cast<ptrdiff_t>(out), static_cast<ptrdiff_t>(in)};
    };
    softmax_line line{type, kind_of(logarithm), rows, rows ? record.inner_size : record.axis_size, {}, {1, 1}};
    if (rows) line.step = strides(record.out_outer_stride, record.in_outer_stride);
    else line.axis = strides(record.out_axis_stride, record.in_axis_stride);
    line.run(out, in, rows ? record.outer_size : record.inner_size);
    return 0;
  }
  softmax_plan<2, 1> plan = load_softmax(record);
  if (record.multithreaded && !logarithm && get_global_config().default_thread_count != 1) divide(plan, rows ? 1 : 16);
  return run_softmax_kernel(plan, type, logarithm, rows, out, in);
}

int execute_softmax_dynamic_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_softmax_dynamic_params>(call);
  struct sized_softmax {
    softmax_plan<2> plan;
    VELTDataType type;
    bool rows, empty;
  };
  const SizedPlan<sized_softmax> sized(call, [&](sized_softmax& made) {
    std::array<view, 2> tensors;
    if (!load_shapes(call, tensors) || !same_sizes(tensors[0], tensors[1]) || record.axis >= tensors[0].rank)
      return false;
    made.type = tensors[0].data_type;
    made.rows = takes_rows(tensors[0], tensors[1], record.axis);
    made.empty = element_count(tensors[0]) == 0;
    if (!made.empty) made.plan = plan_softmax<2>(tensors, 1u << record.axis);
    return true;
  });
  if (!sized) return -1;
  if (sized->empty) return 0;
  void *out = call.data(0), *in = call.data(1);
  if (!out || !in) return -1;
  return run_softmax_kernel(sized->plan, sized->type, record.log_softmax & 1, sized->rows, out, in);
}

}  // namespace velt
