#include "ops/activation/activation_exec.h"

#include "foundation/config.h"
#include "foundation/element.h"
#include "kernels/activation/activation.h"
#include "kernels/data_movement/streaming.h"
#include "ops/activation/records.h"

namespace velt {
namespace {

std::byte* at(void* data, ptrdiff_t elements, size_t size) {
  return static_cast<std::byte*>(data) + elements * static_cast<ptrdiff_t>(size);
}

float element_as_float(const void* data, VELTDataType type, size_t i) {
  switch (type) {
    case VELTDataTypeFloat32: return static_cast<const float*>(data)[i];
    case VELTDataTypeBFloat16: return to_float(static_cast<const bf16*>(data)[i]);
    default: return to_float(static_cast<const half*>(data)[i]);
  }
}

template <class Plan>
void run_activation(VELTDataType type, const VELTActivation& activation, const Plan& plan, void* out, void* in) {
  const size_t size = element_bytes(type);
  const bool streams = out != in && leaves_caches(plan.elements() * size, plan.is_parallel() ? 0 : 1);
  run_elements(plan, [&](const auto& offset, size_t n) {
    std::byte *const to = at(out, offset[0], size), *const from = at(in, offset[1], size);
    if (!streams) return apply_bias_and_activation(type, to, from, activation, n, 0);
    stream_elements(to, size, n, [&](void* results, size_t first, size_t count) {
      apply_bias_and_activation(type, results, from + first * size, activation, count, 0);
    });
  });
}

// The function with its parameters, those that come as inputs included.
VELTActivation activation_of(const OpCall& call, const velt_graph_activation_params& record) {
  VELTActivation activation{record.function, record.alpha, record.beta, {}};
  const auto parameter = [&](size_t input, float& value) {
    if (input < call.input_count()) value = get_tensor_scalar_as_float(call.context, call.input(input)).value_or(value);
  };
  parameter(1, activation.alpha);
  parameter(2, activation.beta);
  return activation;
}

// Once per batch item and channel, with that channel's parameters.
int run_channels(const OpCall& call, const velt_graph_activation_params& record, const run_plan<2>& plan,
                 const loop_nest<2>& channels, void* out, void* in) {
  const size_t size = element_bytes(record.data_type);
  const VELTDataType type = get_tensor_data_type(call.context, call.input(1));
  const void* alpha = get_tensor_data(call.context, call.input(1));
  const void* beta = call.input_count() > 2 ? get_tensor_data(call.context, call.input(2)) : nullptr;
  const bool softplus = record.function == VELTActivationFunctionSoftplus;
  if (!alpha || (softplus && !beta)) return -1;
  size_t row = 0;
  for_each_run(channels, all_rows(channels), [&](const auto& offset, size_t) {
    const size_t channel = row++ % channels.size[0];
    const VELTActivation activation{softplus ? VELTActivationFunctionSoftplus : VELTActivationFunctionLeakyReLU,
                                    element_as_float(alpha, type, channel),
                                    softplus ? element_as_float(beta, type, channel) : 0, {}};
    run_activation(record.data_type, activation, plan, at(out, offset[0], size), at(in, offset[1], size));
  });
  return 0;
}

struct operand_views { view out, in; };

// The operands with their run-time shapes; false when these are unknown or differ.
bool load_views(const OpCall& call, operand_views& views) {
  if (has_unknown_size(call.context, call.output()) || has_unknown_size(call.context, call.input())) return false;
  views = {make_tensor_shape_view(call.context, call.output()), make_tensor_shape_view(call.context, call.input())};
  return views.out.rank == views.in.rank && std::equal(views.out.size, views.out.size + views.out.rank, views.in.size);
}

bool load_data(const OpCall& call, operand_views& views) {
  views.out.data = get_tensor_data(call.context, call.output());
  views.in.data = get_tensor_data(call.context, call.input());
  return views.out.data && views.in.data;
}

// Runs over the dimensions from `first` on, in their own order.
run_plan<2> plan_now(const operand_views& views, size_t first, const velt_graph_activation_params& record) {
  run_plan<2> plan;
  for (size_t d = views.out.rank; d-- > first;)
    plan.nest.add(views.out.size[d], {views.out.stride[d], views.in.stride[d]});
  merge(plan.nest);
  take_run(plan.nest, false);
  plan.split = split_activation(plan.nest.rows(), plan.nest.run, record.function, !record.runs.use_dispatch);
  return plan;
}

// --- Softmax ---

int run_softmax(const velt_graph_softmax_params& record, VELTDataType type, void* out, void* in) {
  const softmax_kind kind = record.log_softmax & 1 ? softmax_kind::log_softmax : softmax_kind::softmax;
  const size_t size = element_bytes(type);
  const auto run = [&](size_t begin, size_t end) {
    for (size_t i = begin; i < end; ++i) {
      void* to = at(out, static_cast<ptrdiff_t>(i * record.out_outer_stride), size);
      void* from = at(in, static_cast<ptrdiff_t>(i * record.in_outer_stride), size);
      if (record.axis_size == 0) softmax_rows(type, kind, to, from, 1, record.inner_size, record.inner_size);
      else
        softmax_columns(type, kind, to, from, record.axis_size, record.inner_size, record.out_axis_stride,
                        record.in_axis_stride);
    }
  };
  const size_t work = std::max<size_t>(record.axis_size, 1) * record.outer_size * record.inner_size;
  const size_t pieces = std::min({work / 65536, static_cast<size_t>(record.outer_size), size_t{1024}});
  const bool parallel =
      record.multithreaded && kind == softmax_kind::softmax && get_global_config().default_thread_count != 1;
  if (!parallel || pieces < 2) return run(0, record.outer_size), 0;
  const size_t chunk = record.outer_size / pieces;
  parallel_apply(pieces, [&](size_t i) { run(i * chunk, i + 1 == pieces ? record.outer_size : (i + 1) * chunk); });
  return 0;
}

}  // namespace

int execute_elementwise_activation_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_activation_params>(call);
  if (record.function == VELTActivationFunctionPReLUPerChannel) return execute_channelwise_activation_op(call);
  if (record.runs.contig_size == 0) return 0;
  void *out = call.data(0), *in = call.data(1);
  if (!out || !in) return -1;
  run_activation(record.data_type, activation_of(call, record), stored_plan<2>{record.runs}, out, in);
  return 0;
}

int execute_elementwise_activation_dynamic_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_activation_params>(call);
  if (record.function == VELTActivationFunctionPReLUPerChannel) return execute_channelwise_activation_dynamic_op(call);
  operand_views views;
  if (!load_views(call, views)) return -1;
  if (element_count(views.out) == 0) return 0;
  if (!load_data(call, views)) return -1;
  run_activation(record.data_type, activation_of(call, record), plan_now(views, 0, record), views.out.data,
                 views.in.data);
  return 0;
}

int execute_channelwise_activation_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_activation_params>(call);
  if (record.runs.contig_size == 0) return 0;
  const run_plan<2> plan = stored_plan<2>{record.runs}.load();
  loop_nest<2> channels;
  for (const size_t entry : {plan.nest.rank + 1, plan.nest.rank})
    channels.add(record.runs.non_contig_size[entry], {static_cast<ptrdiff_t>(record.runs.non_contig_stride[0][entry]),
                                                      static_cast<ptrdiff_t>(record.runs.non_contig_stride[1][entry])});
  if (channels.rows() == 0) return 0;
  void *out = call.data(0), *in = call.data(1);
  return out && in ? run_channels(call, record, plan, channels, out, in) : -1;
}

int execute_channelwise_activation_dynamic_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_activation_params>(call);
  operand_views views;
  if (!load_views(call, views) || views.out.rank < 2) return -1;
  if (element_count(views.out) == 0) return 0;
  const size_t parameter_size = element_bytes(get_tensor_data_type(call.context, call.input(1)));
  const auto parameter_bytes = static_cast<int64_t>(views.out.size[1] * parameter_size);
  for (size_t i = 1; i < std::min<size_t>(3, call.input_count()); ++i)
    if (get_tensor_byte_size(call.context, call.input(i)) < parameter_bytes) return -1;
  if (!load_data(call, views)) return -1;
  loop_nest<2> channels;
  for (const size_t d : {1, 0}) channels.add(views.out.size[d], {views.out.stride[d], views.in.stride[d]});
  return run_channels(call, record, plan_now(views, 2, record), channels, views.out.data, views.in.data);
}

int execute_softmax_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_softmax_params>(call);
  if (record.outer_size == 0 || record.inner_size == 0) return 0;
  void *out = call.data(0), *in = call.data(1);
  return out && in ? run_softmax(record, get_tensor_data_type(call.context, call.output()), out, in) : -1;
}

int execute_softmax_dynamic_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_softmax_dynamic_params>(call);
  operand_views views;
  if (!load_views(call, views) || record.axis >= views.out.rank) return -1;
  if (element_count(views.out) == 0) return 0;
  if (!load_data(call, views)) return -1;
  // The dimensions beside the axis may lie in any way: as many as merge become columns, the rest is walked.
  loop_nest<2> others;
  for (size_t d = views.out.rank; d-- > 0;)
    if (d != record.axis) others.add(views.out.size[d], {views.out.stride[d], views.in.stride[d]});
  drop_units(others);
  sort_by_output(others);
  merge(others);
  const ptrdiff_t out_stride = views.out.stride[record.axis], in_stride = views.in.stride[record.axis];
  const bool rows = out_stride == 1 && in_stride == 1;
  if (!rows) take_run(others, false);
  const size_t length = views.out.size[record.axis], size = element_bytes(views.out.data_type);
  for_each_run(others, all_rows(others), [&](const auto& offset, size_t columns) {
    velt_graph_softmax_params one{record.log_softmax, 0, {}, 0, rows ? length : columns, 1, 0, 0, rows ? 0 : length,
                                  static_cast<uint64_t>(out_stride), static_cast<uint64_t>(in_stride)};
    run_softmax(one, views.out.data_type, at(views.out.data, offset[0], size), at(views.in.data, offset[1], size));
  });
  return 0;
}

}  // namespace velt
