#include "ops/data_movement/indexed/indexed_exec.h"

#include "foundation/element.h"
#include "graph/runtime/arguments.h"
#include "graph/runtime/execute.h"
#include "graph/runtime/shape_routines.h"
#include "graph/runtime/shapes.h"
#include "ops/data_movement/arrange.h"
#include "ops/data_movement/indexed/records.h"
#include "ops/data_movement/indexed/updater.h"
#include "ops/data_movement/pad/grow.h"
#include "ops/one_thread.h"
#include "qef/shape_rules.h"

#include <algorithm>
#include <array>
#include <memory_resource>
#include <vector>

namespace velt {
namespace {

using QEF::shape;
namespace rules = QEF::shape_rules;

bool is_index_type(VELTDataType type) {
  static constexpr VELTDataType types[] = {VELTDataTypeInt8, VELTDataTypeInt16, VELTDataTypeInt32, VELTDataTypeUInt8,
                                           VELTDataTypeUInt16};
  return std::ranges::count(types, type) != 0;
}

constexpr index_rule rule_of(uint32_t code) {
  constexpr index_rule rules[] = {index_rule::wrap_or_first, index_rule::reject, index_rule::first};
  return rules[code];
}

// The indices of an operation: its second input, or those behind the record.
template <class Record> view indices_of(const OpCall& call, const Record& record) {
  if (!record.has_inline_indices()) return make_tensor_view(call.context, call.input(1));
  view indices;
  indices.rank = record.scalar_indices == 1 ? 0 : 1;
  indices.size[0] = record.inline_count();
  indices.stride[0] = 1;
  indices.data_type = VELTDataTypeInt32;
  indices.data = const_cast<int32_t*>(record.inline_indices());
  return indices;
}
template <class Record> shape index_sizes(const ShapeCall& call, const Record& record) {
  if (!record.has_inline_indices()) return input_sizes(call, 1);
  return record.scalar_indices == 1 ? shape{} : shape{record.inline_count()};
}

std::optional<indexed_access> access(index_form form, const indexed_tensors& tensors, int32_t axis, int32_t batch) {
  // What is negative is larger than any rank.
  const auto at = static_cast<size_t>(axis), shared = static_cast<size_t>(batch);
  return form == index_form::slices     ? access_slices(tensors, at, shared)
         : form == index_form::elements ? access_elements(tensors, at)
                                        : access_tuples(tensors, shared);
}

int report(const OpCall& call, int result, const char* refused, const char* failed) {
  if (result == -1005) log_graph_message(call.context, 1, refused, &call.op);
  else if (result != 0) log_graph_message(call.context, 8, failed, &call.op);
  return result;
}

bool has_data(const view& tensor) { return tensor.data || element_count(tensor) == 0; }

}  // namespace

// --- Gathers -------------------------------------------------------------------------------------------------------

gather_operands read_gather(const OpCall& call) {
  const auto& record = op_params<velt_graph_gather_params>(call);
  gather_operands of{make_tensor_view(call.context, call.output()), make_tensor_view(call.context, call.input()),
                     indices_of(call, record), {}, rule_of(record.rule())};
  if (is_index_type(of.indices.data_type))
    of.access = access(record.form(), {of.from, of.indices, of.to}, record.axis, record.shared_dimensions());
  return of;
}

int execute_gather_op(const OpCall& call) {
  const int64_t bytes = get_tensor_byte_size(call.context, call.output());
  if (bytes <= 0) return static_cast<int>(bytes);
  const gather_operands of = read_gather(call);
  if (!of.to.data || !has_data(of.from) || !has_data(of.indices)) return -1;
  const bool single_thread = op_params<velt_graph_gather_params>(call).single_thread;
  const int result =
      of.access ? copy_indexed(*of.access, {of.from, of.indices, of.to}, of.rule, packed_side, single_thread) : -1;
  return report(call, result, "Gather op failed with out of bound index", "Gather op failed");
}

int deduce_gather_shape(const ShapeCall& call) {
  const auto& record = op_params<velt_graph_gather_params>(call);
  const shape from = input_sizes(call), indices = index_sizes(call, record);
  const int32_t batch = record.shared_dimensions();
  shape result;
  const std::string complaint =
      record.form() == index_form::slices     ? rules::gather(from, indices, record.axis, batch, result)
      : record.form() == index_form::elements ? rules::gather_along_axis(from, indices, record.axis, result)
                                              : rules::gather_nd(from, indices, batch, result);
  return write_sizes(call, complaint, result);
}

// --- Scatters ------------------------------------------------------------------------------------------------------

namespace {

// Rows of a list are replaced, and it may have grown: what is new and not written holds zeros.
int write_rows(const OpCall& call, const view& to, const view& from, const view& indices, view updates) {
  if (from.rank == 0 || to.rank != from.rank || to.size[0] < from.size[0]) return -1;
  std::array<pad_amount, max_rank> grown;
  grown[0].after = to.size[0] - from.size[0];
  const uint64_t zero = 0;
  const bool lies_there = to.data == from.data && to.size[0] == from.size[0];
  if (!lies_there && pad_tensor(to, from, std::span(grown).first(to.rank), pad_constant, &zero) != 0) return -1;
  // Rows without an index are left over.
  if (indices.rank == 1 && updates.rank != 0) updates.size[0] = std::min(updates.size[0], indices.size[0]);
  const indexed_tensors tensors{to, indices, updates};
  const auto found = access_slices(tensors, 0, 0);
  const int result = found && is_index_type(indices.data_type)
                         ? copy_indexed(*found, tensors, index_rule::wrap_or_reject, indexed_side)
                         : -1;
  return report(call, result, "Scatter op failed with out of bound index", "Scatter op failed");
}

}  // namespace

int execute_scatter_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_scatter_params>(call);
  // A list that a loop changes where it lies may have become longer.
  if (record.list_form == 1 && op_has_dynamic_outputs(call.context, call.op) &&
      make_room(writable_context(call), call.op) != 0)
    return -1;
  const int64_t bytes = get_tensor_byte_size(call.context, call.output());
  if (bytes <= 0) return static_cast<int>(bytes);
  const view to = make_tensor_view(call.context, call.output()), from = make_tensor_view(call.context, call.input()),
             indices = indices_of(call, record),
             updates = make_tensor_view(call.context, call.input(record.has_inline_indices() ? 1 : 2));
  if (!to.data || !has_data(from) || !has_data(indices) || !has_data(updates)) return -1;
  if (record.list_form == 1) return write_rows(call, to, from, indices, updates);

  const bool single_thread = keeps_to_one_thread<velt_graph_scatter_params>(call);
  if (to.data != from.data) {
    const auto whole = plan_copy(to, from);
    if (!whole || run_copy(*whole, single_thread, to.data, to.data_type, from.data, from.data_type) != 0) return -1;
  }
  const indexed_tensors tensors{to, indices, updates};
  const auto found = access(record.form(), tensors, record.axis, 0);
  const int result = found && is_index_type(indices.data_type)
                         ? scatter(*found, tensors, rule_of(record.rule()), record.mode(), single_thread)
                         : -1;
  return report(call, result, "Scatter op failed with out of bound index", "Scatter op failed");
}

int deduce_scatter_shape(const ShapeCall& call) {
  const auto& record = op_params<velt_graph_scatter_params>(call);
  if (record.list_form != 1) return deduce_same_shape(call);
  // A list grows as far as its largest index wants it.
  shape result = input_sizes(call);
  const shape count = index_sizes(call, record);
  if (result.rank == 0 || count.rank > 1) return -1;
  if (!record.has_inline_indices() && (!call.has_values(1) || !count.known())) return leave_unknown(call);
  std::array<std::byte, 64> room;
  std::pmr::monotonic_buffer_resource memory(room.data(), room.size());
  std::pmr::vector<int64_t> indices(count.rank == 0 ? 1 : static_cast<size_t>(count[0]), &memory);
  if (record.has_inline_indices()) std::copy_n(record.inline_indices(), indices.size(), indices.begin());
  else if (!indices.empty() && !call.ints(1, indices)) return -1;
  if (result[0] >= 0)
    for (const int64_t index : indices) result[0] = std::max(result[0], index + 1);
  return write_sizes(call, {}, result);
}

int execute_list_length_op(const OpCall& call) {
  const view length = make_tensor_view(call.context, call.output());
  if (!length.data || length.data_type != VELTDataTypeInt32 || element_count(length) == 0 || call.input().rank == 0)
    return -1;
  *static_cast<int32_t*>(length.data) = static_cast<int32_t>(get_tensor_sizes(call.context, call.input())[0]);
  return 0;
}

}  // namespace velt
