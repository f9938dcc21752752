#include "ops/activation/activation_exec.h"

#include "foundation/element.h"
#include "kernels/activation/channelwise.h"
#include "kernels/data_movement/streaming.h"
#include "ops/activation/records.h"
#include "ops/activation/run_activation.h"
#include "ops/arithmetic/run_kernel.h"

namespace velt {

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

namespace {

void run_activation(const VELTActivation& activation, const stored_plan<2>& plan, const activation_elements& out,
                    const activation_elements& in) {
  if (is_single_run(plan) && !leaves_caches(plan.elements() * element_bytes(out.type), 1))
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
template <size_t N> int run_channels(const OpCall& call, VELTActivationFunction function, bool single_thread) {
  constexpr size_t first = 2;                    // parameter
  const SizedPlan<nest_plan<N>> plan(call, [&](nest_plan<N>& made) {
    std::array<view, 2> tensors;
    if (!load_shapes(call, tensors) || !same_sizes(tensors[0], tensors[1]) || tensors[0].rank < 2) return false;
    const size_t bytes = tensors[0].size[1] * element_bytes(get_tensor_data_type(call.context, call.input(1)));
    for (size_t i = 1; i + 1 < N; ++i)
      if (get_tensor_byte_size(call.context, call.input(i)) != static_cast<int64_t>(bytes)) return false;
    if (element_count(tensors[0]) == 0) return made.nest.run_length = 0, true;
    std::array<view, N> operands;
    operands.fill(count_channels(tensors[0], 1, 1));
    std::ranges::copy(tensors, operands.begin());
    made = plan_activation<N>(operands, function, single_thread);
    return true;
  });
  if (!plan) return -1;
  if (plan->nest.run_length == 0) return 0;
  kernel_operands<N> operands(get_tensor_data_type(call.context, call.output()));
  for (size_t i = 0; i < N; ++i) {
    if (i >= first) operands.type[i] = get_tensor_data_type(call.context, call.input(1));
    if (!(operands.data[i] = call.data(i))) return -1;
  }
  run_kernel(channelwise_kernel(function, operands.type[0], operands.type[first]), *plan, operands);
  return 0;
}
int run_channels(const OpCall& call, bool single_thread) {
  const VELTActivationFunction function = op_params<velt_graph_activation_params>(call).function;
  return function == VELTActivationFunctionSoftplus ? run_channels<4>(call, function, single_thread)
                                                    : run_channels<3>(call, function, single_thread);
}

// --- Softmax ---

constexpr size_t softmax_piece = 0x10000;

// Pieces of about as many elements, at most 1024. `together` neighbours stay in one piece.
void divide(softmax_plan<2, 1>& plan, size_t together) {
  const size_t sets = plan.sets(), pieces = std::min({sets * plan.length() / softmax_piece, sets, size_t{1024}});
  if (pieces > 1) plan.divide(((sets - 1) / pieces / together + 1) * together);
}

// Rows and columns are rounded in different places.
template <size_t C>
int run_softmax_kernel(const softmax_plan<2, C>& plan, VELTDataType type, bool logarithm, bool rows, void* out,
                       void* in) {
  const softmax_kind kind = logarithm ? softmax_kind::log_softmax : softmax_kind::softmax;
  const auto axis_stride = [&](size_t i) { return plan.set.rank ? static_cast<size_t>(plan.set.stride[i][0]) : 0; };
  const auto step = [&](size_t i) { return static_cast<size_t>(plan.step[i]); };
  // Lines of neighbouring columns are one call, which joins short ones.
  if (!rows && plan.has_columns() && plan.lines.rank <= 1) {
    const std::array<ptrdiff_t, 2> stride{plan.lines.stride[0][0], plan.lines.stride[1][0]};
    for_each_chunk(plan.split, plan.neighbours, 0, [&](range lines, size_t column, size_t n) {
      const auto place = [&](void* data, size_t i) {
        return element_ptr(data, type,
                           static_cast<ptrdiff_t>(lines.begin) * stride[i] + static_cast<ptrdiff_t>(column));
      };
      softmax_columns(type, kind, place(out, 0), place(in, 1), plan.length(), n, axis_stride(0), axis_stride(1),
                      {lines.end - lines.begin, stride[0], stride[1]});
    });
    return 0;
  }
  run_softmax(plan, 0, [&](const std::array<ptrdiff_t, 2>& first, size_t n, size_t) {
    std::byte *const to = element_ptr(out, type, first[0]), *const from = element_ptr(in, type, first[1]);
    if (rows) return softmax_each_row(type, kind, {to, step(0)}, {from, step(1)}, n, plan.length());
    // Neighbouring columns are taken together, others one by one.
    const size_t together = plan.has_columns() ? n : 1;
    for (size_t set = 0; set < n; set += together)
      softmax_columns(type, kind, element_ptr(to, type, set * step(0)), element_ptr(from, type, set * step(1)),
                      plan.length(), together, axis_stride(0), axis_stride(1));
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
  const SizedPlan<nest_plan<2>> plan(call, [&](nest_plan<2>& made) {
    std::array<view, 2> tensors;
    if (!load_shapes(call, tensors) || !same_sizes(tensors[0], tensors[1])) return false;
    made = plan_activation<2>(tensors, record.function, !record.runs.use_dispatch);
    return true;
  });
  return plan ? run_elementwise(call, record, *plan) : -1;
}

int execute_channelwise_activation_op(const OpCall& call) {
  return run_channels(call, op_params<velt_graph_activation_params>(call).runs.single_thread != 0);
}
int execute_channelwise_activation_dynamic_op(const OpCall& call) {
  return run_channels(call, !op_params<velt_graph_activation_params>(call).runs.use_dispatch);
}

int execute_softmax_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_softmax_params>(call);
  if (record.outer_size == 0 || record.inner_size == 0) return 0;
  void *out = call.data(0), *in = call.data(1);
  if (!out || !in) return -1;
  const bool logarithm = record.log_softmax & 1, rows = record.axis_size == 0;
  const SizedPlan<softmax_plan<2, 1>> plan(call, [&](softmax_plan<2, 1>& made) {
    made = load_softmax(record);
    if (record.multithreaded && !logarithm) divide(made, rows ? 1 : 16);
    return true;
  });
  return run_softmax_kernel(*plan, get_tensor_data_type(call.context, call.output()), logarithm, rows, out, in);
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
