#include "ops/data_movement/copy_exec.h"

#include "ops/data_movement/records.h"

namespace velt {
namespace {

constexpr auto as_they_are = [](const view& to, const view& from) { return plan_copy(to, from); };

// Runs a record that was checked when the graph was opened.
int run_record(const OpCall& call, const loop_nest<2>& nest, bool single_thread, VELTDataType to_type,
               VELTDataType from_type) {
  if (nest.rows() == 0) return 0;
  void* const to = get_tensor_data(call.context, resolve_version(call.context, call.output()));
  const void* const from = get_tensor_data(call.context, resolve_version(call.context, call.input()));
  return to && from ? run_copy(nest, single_thread, to, to_type, from, from_type) : -1;
}

// Where neither side is packed, the elements go through the scratch tensor that is the second output.
int reshape(const OpCall& call, bool single_thread) {
  const int64_t bytes = get_tensor_byte_size(call.context, call.output());
  if (bytes <= 0) return static_cast<int>(bytes);
  const view to = make_tensor_view(call.context, call.output()), from = make_tensor_view(call.context, call.input());
  const auto copy = [&](const view& destination, const view& source) {
    const auto nest = plan_reshape(destination, source);
    return nest && destination.data && source.data
               ? run_copy(*nest, single_thread, destination.data, destination.data_type, source.data, source.data_type)
               : -1;
  };
  if (is_packed(to) || is_packed(from)) return copy(to, from);
  if (call.output_count() < 2)
    return call.fail(8, "Dynamic Reshape: Found no scratch space, which is necessary for non-contiguous outputs.");
  const view scratch = make_tensor_view(call.context, call.output(1));
  if (copy(scratch, from) != 0 || copy(to, scratch) != 0)
    return call.fail(
        8, "Dynamic Reshape: An error occurred while copying from non-contiguous input to contiguous scratch.");
  return 0;
}

}  // namespace

int execute_copy_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_copy_params>(call);
  return run_record(call, copy_nest(record), !record.use_dispatch, record.dest_type ? record.dest_type : record.type,
                    record.type);
}

int execute_copy_dynamic_op(const OpCall& call) {
  return copy_input(call, op_params<copy_dynamic_params>(call).single_thread, as_they_are);
}
int execute_cast_dynamic_op(const OpCall& call) {
  return copy_input(call, op_params<cast_dynamic_params>(call).single_thread, as_they_are);
}

int execute_transpose2d_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_transpose_params>(call);
  loop_nest<2> nest = copy_nest(record);
  drop_units(nest);                    // a matrix with one row or column is a plain copy
  take_run(nest, false);
  return run_record(call, nest, !record.use_dispatch, record.data_type, record.data_type);
}

int execute_permute_dynamic_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_permute_params>(call);
  return copy_input(call, record.single_thread, [&](const view& to, view& from) {
    permute(from, record.output_axis);
    return plan_copy(to, from);
  });
}

int execute_reshape_dynamic_op(const OpCall& call) {
  return reshape(call, op_params<copy_dynamic_params>(call).single_thread);
}
int execute_flatten2d_dynamic_op(const OpCall& call) { return reshape(call, true); }

int execute_reverse_op(const OpCall& call) {
  const uint32_t axes = op_params<reverse_params>(call).axes;
  return copy_input(call, true, [&](const view& to, view& from) {
    advance(from, reverse(from, axes));
    return plan_copy(to, from);
  });
}

int execute_concat_dynamic_op(const OpCall& call) {
  const auto& record = op_params<concat_dynamic_params>(call);
  const int64_t bytes = get_tensor_byte_size(call.context, call.output());
  if (bytes <= 0) return static_cast<int>(bytes);
  const view whole = make_tensor_view(call.context, call.output());
  if (!whole.data || record.axis >= whole.rank) return -1;
  const size_t length = whole.size[record.axis];
  size_t position = 0;
  for (size_t i = 0; i < call.input_count(); ++i) {
    const view from = make_tensor_view(call.context, call.input(i));
    if (from.rank != whole.rank || from.size[record.axis] > length - position) return -1;
    view part = whole;
    part.size[record.axis] = from.size[record.axis];
    advance(part, static_cast<ptrdiff_t>(position) * whole.stride[record.axis]);
    position += from.size[record.axis];
    if (element_count(from) == 0 || (record.in_place && record.marks()[i])) continue;
    const auto nest = from.data ? plan_copy(part, from) : std::nullopt;
    if (!nest || run_copy(*nest, record.single_thread, part.data, part.data_type, from.data, from.data_type) != 0)
      return call.fail(8, "error while executing dynamic concat.");
  }
  return position == length ? 0 : -1;
}

int execute_alias_op(const OpCall&) { return 0; }

}  // namespace velt
