#include "ops/data_movement/indexed/indexed_exec.h"

#include "foundation/element.h"
#include "graph/runtime/arguments.h"
#include "graph/runtime/execute.h"
#include "graph/runtime/shape_routines.h"
#include "graph/runtime/shapes.h"
#include "ops/data_movement/arrange.h"
#include "ops/data_movement/indexed/records.h"
#include "ops/data_movement/indexed/updater.h"
#include "ops/one_thread.h"
#include "qef/shape_rules_indexed.h"

#include <algorithm>
#include <array>
#include <cstring>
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

// The indices of an operation: its second input, or those behind the record. One number may tell a place in a list, or
// a row of places, whatever rank it has.
template <class Record> view indices_of(const OpCall& call, const Record& record) {
  view indices;
  indices.size[0] = record.inline_count();
  indices.stride[0] = 1;
  indices.data_type = VELTDataTypeInt32;
  if (!record.has_inline_indices()) {
    indices = make_tensor_shape_view(call.context, call.input(1));
    if (record.list_form != 1 || element_count(indices) != 1) return indices;
    indices.size[0] = 1;
  }
  indices.rank = record.scalar_indices == 1 ? 0 : 1;
  return indices;
}
template <class Record> shape index_sizes(const ShapeCall& call, const Record& record) {
  const shape given = record.has_inline_indices() ? shape{record.inline_count()} : input_sizes(call, 1);
  const int64_t count = rules::count(given.sizes());
  if (!record.has_inline_indices() && (record.list_form != 1 || count != 1)) return given;
  return record.scalar_indices == 1 ? shape{} : shape{count};
}

std::optional<indexed_access> access(index_form form, const indexed_tensors& tensors, int32_t axis, int32_t batch) {
  // What is negative is larger than any rank.
  const auto at = static_cast<size_t>(axis), shared = static_cast<size_t>(batch);
  return form == index_form::slices     ? access_slices(tensors, at, shared)
         : form == index_form::elements ? access_elements(tensors, at)
                                        : access_tuples(tensors, shared);
}

// Calls use(of) for the operands with these numbers, and the indices. `find` tells how they belong together: once,
// until sizes change. The length of a list doesn't count: its indices name rows.
template <class Record, class Find, class Use>
auto with_operands(const OpCall& call, const Record& record, size_t indexed, size_t packed, bool is_list, Find&& find,
                   Use&& use) {
  const auto make = [&](indexed_operands& made) {
    const auto shape_of = [&](size_t i) {
      return make_tensor_shape_view(call.context, get_op_tensor(call.context, call.op, i));
    };
    made = {shape_of(indexed), indices_of(call, record), shape_of(packed), {}};
    if (is_index_type(made.indices.data_type)) made.access = find(made.tensors());
    return true;
  };
  const std::array lists{indexed, call.output_count()};
  const SizedPlan<indexed_operands> plan(call, make, std::span(lists).first(is_list ? 2 : 0));
  indexed_operands& of = *plan;
  of.indexed.data = call.data(indexed), of.packed.data = call.data(packed);
  of.indices.data = record.has_inline_indices() ? const_cast<int32_t*>(record.inline_indices())
                                                : call.data(call.output_count() + 1);
  if (of.access && is_list) {
    const int64_t length = get_tensor_sizes(call.context, get_op_tensor(call.context, call.op, indexed))[0];
    of.indexed.size[0] = of.access->components[0].size = static_cast<size_t>(std::max<int64_t>(length, 0));
  }
  return use(of);
}

// What an operation has planned, once more.
template <index_side to> void copy_again(void* plan, const void* const*, size_t threads) {
  const auto& of = *static_cast<const indexed_operands*>(plan);
  copy_indexed(*of.access, of.tensors(), of.rule, to, threads);
}
bool may_refuse(index_rule rule) { return rule == index_rule::reject || rule == index_rule::wrap_or_reject; }

int report(const OpCall& call, int result, const char* refused, const char* failed) {
  if (result == index_out_of_range) log_graph_message(call.context, information, refused, &call.op);
  else if (result != 0) log_graph_message(call.context, error, failed, &call.op);
  return result;
}

bool has_data(const view& tensor) { return tensor.data || element_count(tensor) == 0; }
bool have_data(const indexed_operands& of) {
  return has_data(of.indexed) && has_data(of.indices) && has_data(of.packed);
}

}  // namespace

// --- Gathers -------------------------------------------------------------------------------------------------------

template <class Use> static auto with_gather(const OpCall& call, Use&& use) {
  const auto& record = op_params<velt_graph_gather_params>(call);
  const auto find = [&](const indexed_tensors& tensors) {
    return access(record.form(), tensors, record.axis, record.shared_dimensions());
  };
  const bool is_list = record.list_form == 1 && record.form() == index_form::slices && record.axis == 0;
  return with_operands(call, record, call.output_count(), 0, is_list, find, [&](indexed_operands& of) {
    of.rule = rule_of(record.rule());
    return use(of);
  });
}

indexed_operands read_gather(const OpCall& call) {
  return with_gather(call, [](const indexed_operands& of) { return of; });
}

int execute_gather_op(const OpCall& call) {
  const int64_t bytes = get_tensor_byte_size(call.context, call.output());
  if (bytes <= 0) return static_cast<int>(bytes);
  return with_gather(call, [&](indexed_operands& of) {
    if (!have_data(of)) return -1;
    const bool single_thread = op_params<velt_graph_gather_params>(call).single_thread;
    const int result = of.access ? copy_indexed(*of.access, of.tensors(), of.rule, packed_side, single_thread) : -1;
    if (result == 0 && !may_refuse(of.rule)) call.repeat_by(copy_again<packed_side>, {&of}, single_thread);
    return report(call, result, "Gather op failed with out of bound index", "Gather op failed");
  });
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

int execute_scatter_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_scatter_params>(call);
  if (record.list_form == 1) return execute_list_write(call);
  if (op_has_dynamic_outputs(call.context, call.op))
    propagate_dynamic_sizes(writable_context(call), call.input(), call.output());
  const int64_t bytes = get_tensor_byte_size(call.context, call.output());
  if (bytes <= 0) return static_cast<int>(bytes);
  const auto find = [&](const indexed_tensors& tensors) { return access(record.form(), tensors, record.axis, 0); };
  return with_operands(call, record, 0, call.output_count() + 2, false, find, [&](indexed_operands& of) {
    if (!have_data(of)) return -1;
    of.rule = rule_of(record.rule());
    const bool single_thread = keeps_to_one_thread<velt_graph_scatter_params>(call);
    // What isn't written has to be as it was.
    const bool in_place = &call.output() == &call.input() || of.indexed.data == call.data(call.output_count());
    const auto copy_input = [&] {
      const view &to = of.indexed, from = make_tensor_view(call.context, call.input());
      const auto whole = has_data(from) ? plan_copy(to, from) : std::nullopt;
      return whole && run_copy(*whole, single_thread, to.data, to.data_type, from.data, from.data_type) == 0;
    };
    const int result = of.access && (in_place || copy_input())
                           ? scatter(*of.access, of.tensors(), of.rule, record.mode(), single_thread)
                           : -1;
    if (result == 0 && in_place && record.mode() == VELTScatterModeUpdate && !may_refuse(of.rule))
      call.repeat_by(copy_again<indexed_side>, {&of}, single_thread);
    return report(call, result, "Scatter op failed with out of bound index", "Scatter op failed");
  });
}

// --- Writes to lists -----------------------------------------------------------------------------------------------

namespace {

// Calls use(indices): mostly there is one. Answers -1 where they can't be read.
template <class Use>
int with_list_indices(const GraphInternal& context, const IR::SerializedOperationV3& op, Use&& use) {
  const auto& record = op_params<velt_graph_scatter_params>(context, op);
  size_t n = record.scalar_indices == 1 ? 1 : record.inline_count();
  const IR::SerializedTensor* given = nullptr;
  if (!record.has_inline_indices()) {
    given = &get_op_tensor(context, op, op.output_count + 1);
    const int64_t count = rules::count({get_tensor_sizes(context, *given), given->rank});
    if (count < 0 || (given->rank > 1 && count != 1)) return -1;
    n = static_cast<size_t>(count);
  }
  int64_t one;
  std::vector<int64_t> several(n > 1 ? n : 0);
  const std::span<int64_t> indices(n > 1 ? several.data() : &one, n);
  if (!given) std::copy_n(record.inline_indices(), n, indices.begin());
  else if (n > 0 && !read_ints(context, *given, indices)) return -1;
  return use(std::span<const int64_t>(indices));
}

// A list grows as far as its largest index wants it. False when that is not possible.
bool grow_list(GraphInternal& context, const IR::SerializedOperationV3& op, std::span<const int64_t> indices) {
  const TensorShape list = get_tensor_shape(context, get_op_tensor(context, op, op.output_count));
  int64_t length = list.sizes[0];
  if (length >= 0)
    for (const int64_t index : indices) length = std::max(length, index + 1);
  OutputSizes sizes(context, get_op_tensor(context, op, 0));
  for (size_t k = 0; k < list.rank; ++k) {
    const int64_t size = k == 0 ? length : list.sizes[k];
    sizes.set(k, size);
    if (size >= 0 && sizes[k] != size) return false;
  }
  return true;
}

// A list lies in one piece, row after row.
struct list_rows {
  int64_t bytes;                 // of a row
  bool lie_there;                // a loop changes its list where it lies
};

// How long a row of a list is, or -1 when the rows don't follow each other.
int64_t row_size(const TensorShape& list) {
  TensorShape row = list;
  --row.rank, ++row.sizes;
  if (row.strides) ++row.strides;
  const int64_t bytes = compute_byte_size(row), element = static_cast<int64_t>(element_bytes(list.data_type));
  return !list.strides || (list.strides[0] <= bytes && list.strides[0] * element == bytes) ? bytes : -1;
}

bool plan_rows(const OpCall& call, size_t written, list_rows& rows) {
  const IR::SerializedTensor &before = call.input(), &output = call.output();
  const TensorShape list = get_tensor_shape(call.context, before),
                    value = get_tensor_shape(call.context, call.input(call.input_count() - 1));
  if (list.data_type != value.data_type || element_bytes(list.data_type) == 0) return false;
  const int64_t given = compute_byte_size(value);
  rows = {row_size(list), have_same_address(call.context, output.id, before.id)};
  return rows.bytes >= 0 && rows.bytes == row_size(get_tensor_shape(call.context, output)) && given >= 0 &&
         (rows.bytes == 0 || given / rows.bytes >= static_cast<int64_t>(written));
}

// Makes room for a list that is changed where it lies, or for the new one, to which the old rows are copied.
bool place_list(const OpCall& call, const list_rows& rows, int64_t before, int64_t after) {
  GraphInternal& context = writable_context(call);
  if (!rows.lie_there) {
    if (op_has_dynamic_outputs(context, call.op) && make_room(context, call.output()) != 0) return false;
    void* const to = call.data(0);
    const void* const from = call.data(call.output_count());
    return to && from && (to == from || std::memmove(to, from, static_cast<size_t>(before * rows.bytes)));
  }
  if (after == before) return true;
  const IR::SerializedTensor& memory = get_storage_root(context, call.input().id);
  if (!op_has_dynamic_outputs(context, call.op) || memory.id.storage() != IR::Storage::workspace) return false;
  OutputSizes(context, memory).force(0, after);
  return make_room(context, memory, true) == 0;
}

// What is new and not written holds zeros.
int write_list(const OpCall& call, std::span<const int64_t> indices) {
  const int64_t before = get_tensor_sizes(call.context, call.input())[0];
  if (op_has_dynamic_outputs(call.context, call.op) && !grow_list(writable_context(call), call.op, indices)) return -1;
  const std::array lists{size_t{0}, call.output_count()};
  const auto plan = [&](list_rows& made) { return plan_rows(call, indices.size(), made); };
  const SizedPlan<list_rows> rows(call, plan, lists);
  if (!rows) return -1;
  const int64_t after = get_tensor_sizes(call.context, call.output())[0], row = rows->bytes;
  int64_t bytes;
  if (before < 0 || after < before || __builtin_mul_overflow(after, row, &bytes)) return -1;
  if (bytes == 0) return 0;
  if (!place_list(call, *rows, before, after)) return -1;
  // A list that is no part of another tensor has just got room for the new rows; else the result has to fit.
  const bool is_whole = rows->lie_there && call.input().id.storage() == IR::Storage::workspace;
  auto* const to = static_cast<std::byte*>(call.data(is_whole ? call.output_count() : 0));
  const auto* value = static_cast<const std::byte*>(call.data(call.output_count() + call.input_count() - 1));
  if (!to || !value) return -1;
  // A single index that makes the list longer names its last row.
  const int64_t gap = after - before - (after > before && indices.size() == 1);
  std::memset(to + before * row, 0, static_cast<size_t>(gap * row));
  for (const int64_t index : indices) {
    const int64_t place = index < 0 ? index + after : index;
    if (place < 0 || place >= after) return index_out_of_range;
    std::memcpy(to + place * row, value, static_cast<size_t>(row));
    value += row;
  }
  return 0;
}

}  // namespace

int execute_list_write(const OpCall& call) {
  if (call.input().rank == 0 || call.input().rank != call.output().rank) return -1;
  const int result = with_list_indices(call.context, call.op, [&](auto indices) { return write_list(call, indices); });
  return report(call, result, "Scatter op failed with out of bound index", "Scatter op failed");
}

int deduce_scatter_shape(const ShapeCall& call) {
  const auto& record = op_params<velt_graph_scatter_params>(call);
  if (record.list_form != 1) return deduce_same_shape(call);
  if (call.input().rank == 0 || call.input().rank != call.output().rank) return -1;
  if (!record.has_inline_indices() && (!call.has_values(1) || has_unknown_size(call.context, call.input(1))))
    return leave_unknown(call);
  return with_list_indices(call.context, call.op, [&](auto indices) {
    return grow_list(call.context, call.op, indices)
               ? 0
               : call.fail(error, "the result has another shape than the model says");
  });
}

int execute_list_length_op(const OpCall& call) {
  const view length = make_tensor_view(call.context, call.output());
  if (!length.data || length.data_type != VELTDataTypeInt32 || element_count(length) == 0 || call.input().rank == 0)
    return -1;
  *static_cast<int32_t*>(length.data) = static_cast<int32_t>(get_tensor_sizes(call.context, call.input())[0]);
  return 0;
}

}  // namespace velt
