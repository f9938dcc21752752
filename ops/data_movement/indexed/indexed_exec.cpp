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
  if (!record.has_inline_indices()) return make_tensor_shape_view(call.context, call.input(1));
  view indices;
  indices.rank = record.scalar_indices == 1 ? 0 : 1;
  indices.size[0] = record.inline_count();
  indices.stride[0] = 1;
  indices.data_type = VELTDataTypeInt32;
  return indices;
}
template <class Record> shape index_sizes(const ShapeCall& call, const Record& record) {
  if (!record.has_inline_indices()) return input_sizes(call, 1);
  return record.scalar_indices == 1 ? shape{} : shape{record.inline_count()};
}

std::optional<indexed_access> access(index_form form, const indexed_tensors& tensors, int32_t axis, int32_t batch) {
  if (!is_index_type(tensors.indices.data_type)) return std::nullopt;
  // What is negative is larger than any rank.
  const auto at = static_cast<size_t>(axis), shared = static_cast<size_t>(batch);
  return form == index_form::slices     ? access_slices(tensors, at, shared)
         : form == index_form::elements ? access_elements(tensors, at)
                                        : access_tuples(tensors, shared);
}

// The operands with these numbers, and the indices. How they belong together is found out once, until sizes change; for
// lists, it holds for any length.
template <class Record>
indexed_operands read_operands(const OpCall& call, const Record& record, size_t indexed, size_t packed, int32_t batch,
                               index_rule rule) {
  const bool on_lists = record.list_form == 1;
  const auto make = [&](indexed_operands& made) {
    const auto shape_of = [&](size_t i) {
      return make_tensor_shape_view(call.context, get_op_tensor(call.context, call.op, i));
    };
    made = {shape_of(indexed), indices_of(call, record), shape_of(packed), {}, rule};
    // Rows without an index are left over.
    if (on_lists && indexed == 0 && made.indices.rank == 1 && made.packed.rank != 0)
      made.packed.size[0] = std::min(made.packed.size[0], made.indices.size[0]);
    made.access = access(record.form(), made.tensors(), on_lists ? 0 : record.axis, batch);
    return true;
  };
  indexed_operands of = *SizedPlan<indexed_operands>(call, make, on_lists);
  of.indexed.data = call.data(indexed), of.packed.data = call.data(packed);
  of.indices.data = record.has_inline_indices() ? const_cast<int32_t*>(record.inline_indices())
                                                : call.data(call.output_count() + 1);
  if (on_lists && of.access && of.indexed.rank != 0)
    of.indexed.size[0] = of.access->components[0].size =
        static_cast<size_t>(get_tensor_sizes(call.context, get_op_tensor(call.context, call.op, indexed))[0]);
  return of;
}

int report(const OpCall& call, int result, const char* refused, const char* failed) {
  if (result == -1005) log_graph_message(call.context, 1, refused, &call.op);
  else if (result != 0) log_graph_message(call.context, 8, failed, &call.op);
  return result;
}

}  // namespace

bool indexed_operands::have_data() const {
  return std::ranges::all_of(std::array{&indexed, &indices, &packed},
                             [](const view* each) { return each->data || element_count(*each) == 0; });
}

// --- Gathers -------------------------------------------------------------------------------------------------------

indexed_operands read_gather(const OpCall& call) {
  const auto& record = op_params<velt_graph_gather_params>(call);
  return read_operands(call, record, call.output_count(), 0, record.shared_dimensions(), rule_of(record.rule()));
}

int execute_gather_op(const OpCall& call) {
  const int64_t bytes = get_tensor_byte_size(call.context, call.output());
  if (bytes <= 0) return static_cast<int>(bytes);
  const indexed_operands of = read_gather(call);
  if (!of.have_data()) return -1;
  const bool single_thread = op_params<velt_graph_gather_params>(call).single_thread;
  const int result = of.access ? copy_indexed(*of.access, of.tensors(), of.rule, packed_side, single_thread) : -1;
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

// What isn't written has to be as it was. A list may have grown: there it holds zeros.
bool copy_input_of(const OpCall& call, const view& to, bool is_list, bool single_thread) {
  const bool lies_there = to.data == call.data(call.output_count());
  if (lies_there && !is_list) return true;
  const view from = make_tensor_view(call.context, call.input());
  if (lies_there && to.rank == from.rank && to.size[0] == from.size[0]) return true;
  if (!from.data && element_count(from) != 0) return false;
  if (!is_list) {
    const auto whole = plan_copy(to, from);
    return whole && run_copy(*whole, single_thread, to.data, to.data_type, from.data, from.data_type) == 0;
  }
  if (from.rank == 0 || to.rank != from.rank || to.size[0] < from.size[0]) return false;
  std::array<pad_amount, max_rank> grown;
  grown[0].after = to.size[0] - from.size[0];
  const uint64_t zero = 0;
  return pad_tensor(to, from, std::span(grown).first(to.rank), pad_constant, &zero) == 0;
}

}  // namespace

int execute_scatter_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_scatter_params>(call);
  const bool is_list = record.list_form == 1;
  // A list that a loop changes where it lies may have become longer.
  if (is_list && op_has_dynamic_outputs(call.context, call.op) && make_room(writable_context(call), call.op) != 0)
    return -1;
  const int64_t bytes = get_tensor_byte_size(call.context, call.output());
  if (bytes <= 0) return static_cast<int>(bytes);
  const indexed_operands of =
      read_operands(call, record, 0, call.output_count() + (record.has_inline_indices() ? 1 : 2), 0,
                    is_list ? index_rule::wrap_or_reject : rule_of(record.rule()));
  const bool single_thread = is_list || keeps_to_one_thread<velt_graph_scatter_params>(call);
  if (!of.have_data() || !copy_input_of(call, of.indexed, is_list, single_thread)) return -1;
  const VELTScatterMode mode = is_list ? uint32_t{VELTScatterModeUpdate} : record.mode();
  const int result = of.access ? scatter(*of.access, of.tensors(), of.rule, mode, single_thread) : -1;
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
