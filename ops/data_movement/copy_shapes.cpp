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
namespace shape_rules = QEF::shape_rules;

// Sets the size of the scratch tensor of a reshape. Only a reshape whose input and output are both strided needs
// scratch memory. For all others, the tensor is empty or may be absent.
int set_scratch_size(const ShapeCall& call) {
  if (has_unknown_size(call.context, call.output()) || has_unknown_size(call.context, call.input())) {
    if (call.op.output_count > 1) call.output_sizes(1).set_if_dynamic(0, IR::dynamic_size);
    return 0;
  }
  const view out = make_tensor_shape_view(call.context, call.output()),
             in = make_tensor_shape_view(call.context, call.input());
  const bool needs_scratch = !is_packed(out) && !is_packed(in);
  if (call.op.output_count > 1)
    call.output_sizes(1).set_if_dynamic(0, needs_scratch ? static_cast<int64_t>(element_count(out)) : 0);
  else if (needs_scratch)
    return call.fail(
        error, "Reshape Dynamic: encountered no scratch space needed for non-contiguous inputs and outputs.");
  return 0;
}

int write_output_and_scratch_sizes(const ShapeCall& call, const std::string& error_text, const shape& result) {
  const int status = write_output_shape(call, error_text, result);
  return status ? status : set_scratch_size(call);
}

bool is_size_type(VELTDataType type) {
  return type == VELTDataTypeInt32 || type == VELTDataTypeInt16 || type == VELTDataTypeInt8;
}

// A short vector of integers that an operation has computed, such as the shape of a tensor.
struct int_vector {
  std::array<int64_t, shape::capacity> values{};
  size_t count = 0;
  std::span<const int64_t> as_span() const { return std::span(values).first(count); }
};
std::optional<int_vector> read_int_vector(const GraphInternal& context, const IR::SerializedTensor& tensor) {
  const TensorShape vector_shape = get_tensor_shape(context, tensor);
  if (vector_shape.rank != 1 || vector_shape.sizes[0] < 0 ||
      vector_shape.sizes[0] > static_cast<int64_t>(shape::capacity))
    return std::nullopt;
  int_vector result;
  result.count = static_cast<size_t>(vector_shape.sizes[0]);
  if (result.count != 0 && !read_ints(context, tensor, std::span(result.values).first(result.count)))
    return std::nullopt;
  return result;
}

int write_shape_vector(const OpCall& call, const std::string& error_text, const shape& result) {
  if (!error_text.empty()) return call.fail(error, error_text.c_str());
  const view out = make_tensor_view(call.context, call.output());
  if (out.data_type != VELTDataTypeInt32 || out.rank != 1 || out.size[0] != result.rank) return -1;
  if (result.rank != 0 && !out.data) return -1;
  for (size_t k = 0; k < result.rank; ++k)
    static_cast<int32_t*>(out.data)[static_cast<ptrdiff_t>(k) * out.stride[0]] = encode_size(result[k]);
  return 0;
}

}  // namespace

int set_view_layout(const ShapeCall& call, const IR::SerializedTensor& tensor, const view& layout, ptrdiff_t offset) {
  const WritableShape view_shape = writable_shape(call.context, tensor);
  if (view_shape.strides) std::copy_n(layout.stride, tensor.rank, view_shape.strides);
  else if (!is_packed(layout)) return -1;
  invalidate_plans(call.context);
  if (has_unknown_size(call.context, tensor)) return 0;
  const bool is_empty = get_tensor_byte_size(call.context, tensor) == 0;
  const auto byte_offset = is_empty ? 0 : checked_mul(offset, static_cast<ptrdiff_t>(element_bytes(layout.data_type)));
  if (!byte_offset || *byte_offset < 0) return -1;
  call.context.writable_tensors[tensor.id.index()].data_offset = static_cast<uint64_t>(*byte_offset);
  return is_view_in_bounds(call.context, tensor) ? 0 : -1;
}

bool is_view_of(const Operands& operands, const IR::SerializedTensor& tensor, const IR::SerializedTensor& target) {
  const GraphView& graph = operands.graph;
  return graph.functions[graph.subgraphs[operands.subgraph].function].has_dynamic_sizes() &&
         tensor.id.storage() == IR::Storage::view && tensor.layout != IR::Layout::mutable_version &&
         tensor.target() == target.id;
}

// --- Copies: dimensions of size 1 are added or removed --------------------------------------------------------------

namespace {

// Calls visit_axes(out_axis, in_axis) for each dimension that both the output and the input of a copy have.
// `dropped_axes` is a mask of input dimensions that the output doesn't have. If it is 0, the declared shapes tell which
// dimensions of size 1 are removed or added.
void for_each_matching_axis(const ShapeCall& call, uint8_t dropped_axes, auto&& visit_axes) {
  const TensorShape output = get_tensor_declared_shape(call.context, call.output());
  const TensorShape input = get_tensor_declared_shape(call.context, call.input());
  const auto is_dropped = [&](size_t out_axis, size_t in_axis) {
    return dropped_axes ? dropped_axes >> in_axis & 1
                        : input.rank > output.rank && input.sizes[in_axis] == 1 && output.sizes[out_axis] != 1;
  };
  for (size_t out_axis = 0, in_axis = 0; out_axis < output.rank; ++out_axis) {
    while (in_axis < input.rank && is_dropped(out_axis, in_axis)) ++in_axis;
    const bool is_inserted = input.rank <= output.rank && output.sizes[out_axis] == 1 &&
                             (in_axis >= input.rank || input.sizes[in_axis] != 1);
    if (!is_inserted && in_axis < input.rank) visit_axes(out_axis, in_axis++);
  }
}

int copy_matching_sizes(const ShapeCall& call, uint8_t dropped_axes) {
  const int64_t* in_sizes = get_tensor_sizes(call.context, call.input());
  SizeWriter sizes = call.output_sizes();
  for_each_matching_axis(call, dropped_axes,
                         [&](size_t out_axis, size_t in_axis) { sizes.set_if_dynamic(out_axis, in_sizes[in_axis]); });
  return 0;
}

}  // namespace

int deduce_copy_shape(const ShapeCall& call) {
  return copy_matching_sizes(call, op_params<copy_dynamic_params>(call).dropped);
}
int deduce_cast_shape(const ShapeCall& call) { return copy_matching_sizes(call, 0); }

int deduce_copy_alias_shape(const ShapeCall& call) {
  const uint8_t dropped_axes = op_params<copy_dynamic_params>(call).dropped;
  copy_matching_sizes(call, dropped_axes);
  const view in = make_tensor_shape_view(call.context, call.input());
  view layout = make_tensor_shape_view(call.context, call.output());
  for_each_matching_axis(call, dropped_axes,
                         [&](size_t out_axis, size_t in_axis) { layout.stride[out_axis] = in.stride[in_axis]; });
  return set_view_layout(call, call.output(), layout, 0);
}

// --- Permutations and reshapes --------------------------------------------------------------------------------------

int deduce_permute_shape(const ShapeCall& call) {
  const auto& params = op_params<velt_graph_permute_params>(call);
  const shape in = input_sizes(call);
  shape result = in;
  for (size_t k = 0; k < in.rank; ++k) result[params.output_axis[k]] = in[k];
  return write_output_shape(call, {}, result);
}

int deduce_reshape_shape(const ShapeCall& call) {
  std::array<int64_t, shape::capacity> size_buffer;
  const std::span requested_sizes = std::span(size_buffer).first(call.output().rank);
  if (!is_size_type(get_tensor_data_type(call.context, call.input(1))))
    return report_failure("VELT: Invalid data type for tensor.");
  if (!call.are_input_values_known(1) || has_unknown_size(call.context, call.input())) return mark_sizes_unknown(call);
  if (!requested_sizes.empty() && !call.read_input_ints(1, requested_sizes)) return -1;
  shape result;
  const std::string error_text =
      shape_rules::reshape(input_sizes(call), {requested_sizes.data(), requested_sizes.size()}, result);
  return write_output_and_scratch_sizes(call, error_text, result);
}

int deduce_reshape_alias_shape(const ShapeCall& call) {
  if (const int status = deduce_reshape_shape(call)) return status;
  const view layout = make_tensor_shape_view(call.context, call.output());
  const bool are_packed = is_packed(make_tensor_shape_view(call.context, call.input())) && is_packed(layout);
  return are_packed ? set_view_layout(call, call.output(), layout, 0) : -1;
}

// Infers the output shape of `reshape_like`, which consists of sizes of reference tensors. Reference tensor i is input
// 4 + i. It contributes the sizes of dimensions begins[i] to ends[i] - 1, or of all dimensions from begins[i] on if
// end_masks[i] is set.
int deduce_reshape_like_shape(const ShapeCall& call) {
  for (size_t i = 1; i < call.op.input_count; ++i)
    if (i < 4 ? !call.are_input_values_known(i) : has_unknown_size(call.context, call.input(i)))
      return mark_sizes_unknown(call);
  const auto fail = [] { return report_failure_with_errno("VELT reshape_like: Error in shape deduction."); };
  const size_t reference_count = call.op.input_count - 4;
  std::vector<int64_t> begins(reference_count), ends(reference_count), end_masks(reference_count);
  if (reference_count != 0 &&
      !(call.read_input_ints(1, begins) && call.read_input_ints(2, ends) && call.read_input_ints(3, end_masks)))
    return -1;
  shape result;
  for (size_t i = 0; i < reference_count; ++i) {
    const shape reference_shape = input_sizes(call, 4 + i);
    const int64_t end_axis = end_masks[i] ? reference_shape.rank : ends[i];
    if (begins[i] < 0 || end_axis > reference_shape.rank) return fail();
    for (int64_t k = begins[i]; k < end_axis; ++k)
      if (!result.add(reference_shape[size_t(k)])) return fail();
  }
  if (result.rank != call.output().rank) return fail();
  return write_output_and_scratch_sizes(call, shape_rules::reshape_like(input_sizes(call), result), result);
}

int deduce_flatten2d_shape(const ShapeCall& call) {
  shape result;
  const std::string error_text =
      shape_rules::flatten2d(input_sizes(call), op_params<flatten2d_params>(call).axis, result);
  return write_output_and_scratch_sizes(call, error_text, result);
}

// --- Concatenations -------------------------------------------------------------------------------------------------

static std::vector<shape> collect_input_shapes(const ShapeCall& call) {
  std::vector<shape> input_shapes;
  for (size_t i = 0; i < call.op.input_count; ++i) input_shapes.push_back(input_sizes(call, i));
  return input_shapes;
}

int deduce_concat_shape(const ShapeCall& call) {
  const auto& params = op_params<concat_dynamic_params>(call);
  const std::vector<shape> input_shapes = collect_input_shapes(call);
  shape result;
  const std::string error_text = shape_rules::concat(input_shapes, params.axis, false, result);
  if (const int status = write_output_shape(call, error_text, result); status || !params.in_place) return status;

  view out_layout = make_tensor_shape_view(call.context, call.output());
  ptrdiff_t axis_offset = 0;
  for (size_t i = 0; i < input_shapes.size() && input_shapes[i][params.axis] >= 0; ++i) {
    const ptrdiff_t offset = checked_mul(axis_offset, out_layout.stride[params.axis]).value_or(-1);
    if (params.in_place_flags()[i] && set_view_layout(call, call.input(i), out_layout, offset) != 0) return -1;
    axis_offset += input_shapes[i][params.axis];
  }
  return 0;
}

int deduce_stack_shape(const ShapeCall& call) {
  const auto axis = static_cast<int64_t>(op_params<velt_graph_stack_params>(call).axis);
  return infer_output_shape(call, shape_rules::stack, collect_input_shapes(call), axis);
}

int deduce_sliding_windows_shape(const ShapeCall& call) {
  const auto& params = op_params<velt_graph_sliding_windows_params>(call);
  return infer_output_shape(call, shape_rules::sliding_windows, input_sizes(call), static_cast<int64_t>(params.axis),
                            params.size, params.stride);
}

// --- Shapes as values -----------------------------------------------------------------------------------------------

int execute_shape_deduce_reshape_op(const OpCall& call) {
  const auto in_shape = read_int_vector(call.context, call.input(0)),
             target_shape = read_int_vector(call.context, call.input(1));
  if (!in_shape || !target_shape) return -1;
  shape result;
  const std::string error_text = shape_rules::reshape(shape::of(in_shape->as_span()), target_shape->as_span(), result);
  return write_shape_vector(call, error_text, result);
}

int execute_shape_deduce_concat_op(const OpCall& call) {
  std::vector<shape> input_shapes;
  for (size_t i = 0; i < call.input_count(); ++i) {
    const auto sizes = read_int_vector(call.context, call.input(i));
    if (!sizes) return -1;
    input_shapes.push_back(shape::of(sizes->as_span()));
  }
  shape result;
  const std::string error_text =
      shape_rules::concat(input_shapes, op_params<shape_concat_params>(call).axis, false, result);
  return write_shape_vector(call, error_text, result);
}

}  // namespace velt
