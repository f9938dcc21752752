#include "ops/data_movement/copy_shapes.h"

#include "foundation/checked.h"
#include "foundation/element.h"
#include "foundation/message.h"
#include "graph/runtime/shape_routines.h"
#include "ops/data_movement/arrange.h"
#include "ops/data_movement/records.h"
#include "qef/shape_rules.h"
#include "qef/shape_rules_indexed.h"

#include <algorithm>
#include <array>
#include <vector>

namespace velt {
namespace {

using QEF::shape;
namespace rules = QEF::shape_rules;

// The scratch tensor of a reshape between two tensors with gaps; it stays empty when one of them is packed.
int size_scratch(const ShapeCall& call) {
  if (has_unknown_size(call.context, call.output()) || has_unknown_size(call.context, call.input())) {
    if (call.op.output_count > 1) call.sizes(1).set(0, IR::dynamic_size);
    return 0;
  }
  const view to = make_tensor_shape_view(call.context, call.output()),
             from = make_tensor_shape_view(call.context, call.input());
  const bool needed = !is_packed(to) && !is_packed(from);
  if (call.op.output_count > 1) call.sizes(1).set(0, needed ? static_cast<int64_t>(element_count(to)) : 0);
  else if (needed)
    return call.fail(
        error, "Reshape Dynamic: encountered no scratch space needed for non-contiguous inputs and outputs.");
  return 0;
}

int write_reshaped(const ShapeCall& call, const std::string& complaint, const shape& result) {
  const int written = write_sizes(call, complaint, result);
  return written ? written : size_scratch(call);
}

bool is_bound_type(VELTDataType type) {
  return type == VELTDataTypeInt32 || type == VELTDataTypeInt16 || type == VELTDataTypeInt8;
}

// A vector of numbers that another operation computed; more than a tensor has dimensions do not fit.
struct vector_values {
  std::array<int64_t, shape::capacity> values{};
  size_t count = 0;
  std::span<const int64_t> all() const { return std::span(values).first(count); }
};
std::optional<vector_values> read_vector(const GraphInternal& context, const IR::SerializedTensor& tensor) {
  const TensorShape vector = get_tensor_shape(context, tensor);
  if (vector.rank != 1 || vector.sizes[0] < 0 || vector.sizes[0] > static_cast<int64_t>(shape::capacity))
    return std::nullopt;
  vector_values found;
  found.count = static_cast<size_t>(vector.sizes[0]);
  if (found.count != 0 && !read_ints(context, tensor, std::span(found.values).first(found.count))) return std::nullopt;
  return found;
}

int write_shape_vector(const OpCall& call, const std::string& complaint, const shape& result) {
  if (!complaint.empty()) return call.fail(error, complaint.c_str());
  const view to = make_tensor_view(call.context, call.output());
  if (to.data_type != VELTDataTypeInt32 || to.rank != 1 || to.size[0] != result.rank) return -1;
  if (result.rank != 0 && !to.data) return -1;
  for (size_t k = 0; k < result.rank; ++k)
    static_cast<int32_t*>(to.data)[static_cast<ptrdiff_t>(k) * to.stride[0]] = size_value(result[k]);
  return 0;
}

}  // namespace

int place_view(const ShapeCall& call, const IR::SerializedTensor& tensor, const view& seen, ptrdiff_t offset) {
  const CurrentShape current = current_shape(call.context, tensor);
  if (current.strides) std::copy_n(seen.stride, tensor.rank, current.strides);
  else if (!is_packed(seen)) return -1;
  forget_plans(call.context);
  if (has_unknown_size(call.context, tensor)) return 0;
  const bool is_empty = get_tensor_byte_size(call.context, tensor) == 0;
  const auto first = is_empty ? 0 : checked_mul(offset, static_cast<ptrdiff_t>(element_bytes(seen.data_type)));
  if (!first || *first < 0) return -1;
  call.context.own_tensors[tensor.id.index()].data_offset = static_cast<uint64_t>(*first);
  return is_view_in_bounds(call.context, tensor) ? 0 : -1;
}

bool is_placed_in(const Operands& operands, const IR::SerializedTensor& tensor, const IR::SerializedTensor& target) {
  const GraphView& graph = operands.graph;
  return graph.functions[graph.subgraphs[operands.subgraph].function].has_dynamic_sizes() &&
         tensor.id.storage() == IR::Storage::view && tensor.layout != IR::Layout::mutable_version &&
         tensor.target() == target.id;
}

// --- Copies: dimensions of size 1 come and go -----------------------------------------------------------------

namespace {

// Calls f(output dimension, input dimension) for dimensions that belong together. The declared shapes differ by
// dimensions of size 1 at most, of which an inserted one has no partner, and by those that the record drops.
void pair_dimensions(const ShapeCall& call, uint8_t dropped, auto&& f) {
  const TensorShape output = get_tensor_declared_shape(call.context, call.output());
  const TensorShape input = get_tensor_declared_shape(call.context, call.input());
  const auto vanishes = [&](size_t i, size_t j) {
    return dropped ? dropped >> j & 1 : input.rank > output.rank && input.sizes[j] == 1 && output.sizes[i] != 1;
  };
  for (size_t i = 0, j = 0; i < output.rank; ++i) {
    while (j < input.rank && vanishes(i, j)) ++j;
    const bool inserted =
        input.rank <= output.rank && output.sizes[i] == 1 && (j >= input.rank || input.sizes[j] != 1);
    if (!inserted && j < input.rank) f(i, j++);
  }
}

int deduce(const ShapeCall& call, uint8_t dropped) {
  const int64_t* from = get_tensor_sizes(call.context, call.input());
  OutputSizes sizes = call.sizes();
  pair_dimensions(call, dropped, [&](size_t i, size_t j) { sizes.set(i, from[j]); });
  return 0;
}

}  // namespace

int deduce_copy_shape(const ShapeCall& call) { return deduce(call, op_params<copy_dynamic_params>(call).dropped); }
int deduce_cast_shape(const ShapeCall& call) { return deduce(call, 0); }

int deduce_copy_alias_shape(const ShapeCall& call) {
  const uint8_t dropped = op_params<copy_dynamic_params>(call).dropped;
  deduce(call, dropped);
  const view from = make_tensor_shape_view(call.context, call.input());
  view seen = make_tensor_shape_view(call.context, call.output());
  pair_dimensions(call, dropped, [&](size_t i, size_t j) { seen.stride[i] = from.stride[j]; });
  return place_view(call, call.output(), seen, 0);
}

// --- Another order, other sizes ----------------------------------------------------------------------------------

int deduce_permute_shape(const ShapeCall& call) {
  const auto& record = op_params<velt_graph_permute_params>(call);
  const shape from = input_sizes(call);
  shape result = from;
  for (size_t k = 0; k < from.rank; ++k) result[record.output_axis[k]] = from[k];
  return write_sizes(call, {}, result);
}

int deduce_reshape_shape(const ShapeCall& call) {
  std::array<int64_t, shape::capacity> target;
  const std::span wanted = std::span(target).first(call.output().rank);
  if (!is_bound_type(get_tensor_data_type(call.context, call.input(1))))
    return refuse("VELT: Invalid data type for tensor.");
  if (!call.has_values(1) || has_unknown_size(call.context, call.input())) return leave_unknown(call);
  if (!wanted.empty() && !call.ints(1, wanted)) return -1;
  shape result;
  const std::string complaint = rules::reshape(input_sizes(call), {wanted.data(), wanted.size()}, result);
  return write_reshaped(call, complaint, result);
}

int deduce_reshape_alias_shape(const ShapeCall& call) {
  if (const int result = deduce_reshape_shape(call)) return result;
  const view seen = make_tensor_shape_view(call.context, call.output());
  const bool packed = is_packed(make_tensor_shape_view(call.context, call.input())) && is_packed(seen);
  return packed ? place_view(call, call.output(), seen, 0) : -1;
}

// Sizes from begin[i] on, to end[i] or to the last one, of the i-th reference tensor: inputs 4, 5, ...
int deduce_reshape_like_shape(const ShapeCall& call) {
  for (size_t i = 1; i < call.op.input_count; ++i)
    if (i < 4 ? !call.has_values(i) : has_unknown_size(call.context, call.input(i))) return leave_unknown(call);
  const auto wrong = [] { return refuse_with_errno("VELT reshape_like: Error in shape deduction."); };
  const size_t references = call.op.input_count - 4;
  std::vector<int64_t> begin(references), end(references), to_last(references);
  if (references != 0 && !(call.ints(1, begin) && call.ints(2, end) && call.ints(3, to_last))) return -1;
  shape result;
  for (size_t i = 0; i < references; ++i) {
    const shape reference = input_sizes(call, 4 + i);
    const int64_t last = to_last[i] ? reference.rank : end[i];
    if (begin[i] < 0 || last > reference.rank) return wrong();
    for (int64_t k = begin[i]; k < last; ++k)
      if (!result.add(reference[size_t(k)])) return wrong();
  }
  if (result.rank != call.output().rank) return wrong();
  return write_reshaped(call, rules::reshape_like(input_sizes(call), result), result);
}

int deduce_flatten2d_shape(const ShapeCall& call) {
  shape result;
  const std::string complaint = rules::flatten2d(input_sizes(call), op_params<flatten2d_params>(call).axis, result);
  return write_reshaped(call, complaint, result);
}

// --- Joining -------------------------------------------------------------------------------------------------------

static std::vector<shape> all_sizes(const ShapeCall& call) {
  std::vector<shape> inputs;
  for (size_t i = 0; i < call.op.input_count; ++i) inputs.push_back(input_sizes(call, i));
  return inputs;
}

int deduce_concat_shape(const ShapeCall& call) {
  const auto& record = op_params<concat_dynamic_params>(call);
  const std::vector<shape> inputs = all_sizes(call);
  shape result;
  const std::string complaint = rules::concat(inputs, record.axis, false, result);
  if (const int written = write_sizes(call, complaint, result); written || !record.in_place) return written;

  view whole = make_tensor_shape_view(call.context, call.output());
  ptrdiff_t position = 0;
  for (size_t i = 0; i < inputs.size() && inputs[i][record.axis] >= 0; ++i) {
    const ptrdiff_t begin = checked_mul(position, whole.stride[record.axis]).value_or(-1);
    if (record.marks()[i] && place_view(call, call.input(i), whole, begin) != 0) return -1;
    position += inputs[i][record.axis];
  }
  return 0;
}

int deduce_stack_shape(const ShapeCall& call) {
  const auto axis = static_cast<int64_t>(op_params<velt_graph_stack_params>(call).axis);
  return write_result(call, rules::stack, all_sizes(call), axis);
}

int deduce_sliding_windows_shape(const ShapeCall& call) {
  const auto& record = op_params<velt_graph_sliding_windows_params>(call);
  return write_result(call, rules::sliding_windows, input_sizes(call), static_cast<int64_t>(record.axis), record.size,
                      record.stride);
}

// --- Shapes as values ------------------------------------------------------------------------------------------------

int execute_shape_deduce_reshape_op(const OpCall& call) {
  const auto from = read_vector(call.context, call.input(0)), target = read_vector(call.context, call.input(1));
  if (!from || !target) return -1;
  shape result;
  const std::string complaint = rules::reshape(shape::of(from->all()), target->all(), result);
  return write_shape_vector(call, complaint, result);
}

int execute_shape_deduce_concat_op(const OpCall& call) {
  std::vector<shape> inputs;
  for (size_t i = 0; i < call.input_count(); ++i) {
    const auto sizes = read_vector(call.context, call.input(i));
    if (!sizes) return -1;
    inputs.push_back(shape::of(sizes->all()));
  }
  shape result;
  const std::string complaint = rules::concat(inputs, op_params<shape_concat_params>(call).axis, false, result);
  return write_shape_vector(call, complaint, result);
}

}  // namespace velt
