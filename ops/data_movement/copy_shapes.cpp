#include "ops/data_movement/copy_shapes.h"

#include "foundation/call_memory.h"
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

namespace velt {
namespace {

using QEF::shape;
namespace shape_rules = QEF::shape_rules;

// Sets the size of the scratch tensor of a reshape, which is the second output. Only a reshape whose input and output
// are both strided needs scratch memory. For all others, the tensor is empty or may be absent.
int set_scratch_size(const ShapeCall& call) {
  const bool has_scratch = call.op.output_count > 1;
  const auto write_scratch_size = [&](int64_t element_count) {
    if (has_scratch) call.output_sizes(1).set_if_dynamic(0, element_count);
  };
  if (has_unknown_size(call.context, call.output()) || has_unknown_size(call.context, call.input())) {
    write_scratch_size(IR::dynamic_size);
    return 0;
  }
  const view out = make_tensor_shape_view(call.context, call.output());
  const view in = make_tensor_shape_view(call.context, call.input());
  const bool needs_scratch = !is_packed(out) && !is_packed(in);
  if (needs_scratch && !has_scratch)
    return call.fail(
        error, "Reshape Dynamic: encountered no scratch space needed for non-contiguous inputs and outputs.");
  write_scratch_size(needs_scratch ? static_cast<int64_t>(element_count(out)) : 0);
  return 0;
}

int write_output_and_scratch_sizes(const ShapeCall& call, const std::string& error_text, const shape& result) {
  if (const int status = write_output_shape(call, error_text, result)) return status;
  return set_scratch_size(call);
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

// Returns the elements of a tensor, or nullopt if it isn't a vector of up to `shape::capacity` integers.
std::optional<int_vector> read_int_vector(const GraphInternal& context, const IR::SerializedTensor& tensor) {
  const TensorShape vector_shape = get_tensor_shape(context, tensor);
  if (vector_shape.rank != 1) return std::nullopt;
  const int64_t element_count = vector_shape.sizes[0];
  if (element_count < 0 || element_count > static_cast<int64_t>(shape::capacity)) return std::nullopt;
  int_vector result;
  result.count = static_cast<size_t>(element_count);
  if (result.count == 0) return result;
  if (!read_ints(context, tensor, std::span(result.values).first(result.count))) return std::nullopt;
  return result;
}

// Writes a shape to the output, which must be an int32 vector. If `error_text` isn't empty, logs it and returns -1.
int write_shape_vector(const OpCall& call, const std::string& error_text, const shape& result) {
  if (!error_text.empty()) return call.fail(error, error_text.c_str());
  const view out = make_tensor_view(call.context, call.output());
  if (out.data_type != VELTDataTypeInt32 || out.rank != 1 || out.size[0] != result.rank) return -1;
  if (result.rank != 0 && !out.data) return -1;
  auto* element = static_cast<int32_t*>(out.data);
  for (size_t k = 0; k < result.rank; ++k) {
    *element = encode_size(result[k]);
    element += out.stride[0];
  }
  return 0;
}

}  // namespace

// Sets the strides and the start of the view `tensor`, which shares the memory of another tensor. They are those of
// `layout` and `offset`, in elements. Plans that were cached for the old layout become invalid. Returns 0, or -1 if the
// serialized tensor can't have this layout, or if it would exceed the memory of the other tensor.
int set_view_layout(const ShapeCall& call, const IR::SerializedTensor& tensor, const view& layout, ptrdiff_t offset) {
  const WritableShape view_shape = writable_shape(call.context, tensor);
  // A tensor without stored strides is always packed.
  if (!view_shape.strides && !is_packed(layout)) return -1;
  if (view_shape.strides && !std::equal(layout.stride, layout.stride + tensor.rank, view_shape.strides)) {
    std::copy_n(layout.stride, tensor.rank, view_shape.strides);
    invalidate_plans(call.context);
  }
  if (has_unknown_size(call.context, tensor)) return 0;
  std::optional<ptrdiff_t> byte_offset = 0;
  const bool has_elements = get_tensor_byte_size(call.context, tensor) != 0;
  if (has_elements) byte_offset = checked_mul(offset, static_cast<ptrdiff_t>(element_bytes(layout.data_type)));
  if (!byte_offset || *byte_offset < 0) return -1;
  uint64_t& view_offset = call.context.writable_tensors[tensor.id.index()].data_offset;
  if (view_offset != static_cast<uint64_t>(*byte_offset)) {
    view_offset = static_cast<uint64_t>(*byte_offset);
    invalidate_plans(call.context);
  }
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

constexpr size_t no_axis = ~size_t{0};

// Returns for each dimension of a copy's output the dimension of the input that it comes from. This is `no_axis` for
// dimensions of size 1 that the copy adds. `dropped_axes` is a mask of input dimensions that the output doesn't have.
// If it is 0, the declared shapes tell which dimensions of size 1 are removed or added. For example, the result is {0,
// 2} for a copy from [2, 1, 3] to [2, 3], and {0, no_axis, 1} for the reverse.
std::array<size_t, max_rank> find_input_axes(const ShapeCall& call, uint8_t dropped_axes) {
  const TensorShape output = get_tensor_declared_shape(call.context, call.output());
  const TensorShape input = get_tensor_declared_shape(call.context, call.input());
  const bool may_drop_axes = input.rank > output.rank;
  const auto is_dropped = [&](size_t out_axis, size_t in_axis) -> bool {
    if (dropped_axes != 0) return dropped_axes >> in_axis & 1;
    return may_drop_axes && input.sizes[in_axis] == 1 && output.sizes[out_axis] != 1;
  };
  std::array<size_t, max_rank> input_axes;
  input_axes.fill(no_axis);
  size_t in_axis = 0;
  for (size_t out_axis = 0; out_axis < output.rank; ++out_axis) {
    while (in_axis < input.rank && is_dropped(out_axis, in_axis)) ++in_axis;
    if (in_axis == input.rank) break;
    const bool is_added = !may_drop_axes && output.sizes[out_axis] == 1 && input.sizes[in_axis] != 1;
    if (is_added) continue;
    input_axes[out_axis] = in_axis;
    ++in_axis;
  }
  return input_axes;
}

void copy_dynamic_sizes(const ShapeCall& call, std::span<const size_t> input_axes) {
  const int64_t* in_sizes = get_tensor_sizes(call.context, call.input());
  SizeWriter sizes = call.output_sizes();
  for (size_t k = 0; k < sizes.rank(); ++k)
    if (input_axes[k] != no_axis) sizes.set_if_dynamic(k, in_sizes[input_axes[k]]);
}

}  // namespace

int deduce_copy_shape(const ShapeCall& call) {
  copy_dynamic_sizes(call, find_input_axes(call, op_params<copy_dynamic_params>(call).dropped));
  return 0;
}

int deduce_cast_shape(const ShapeCall& call) {
  constexpr uint8_t dropped_axes = 0;
  copy_dynamic_sizes(call, find_input_axes(call, dropped_axes));
  return 0;
}

int deduce_copy_alias_shape(const ShapeCall& call) {
  const auto input_axes = find_input_axes(call, op_params<copy_dynamic_params>(call).dropped);
  copy_dynamic_sizes(call, input_axes);
  const view in = make_tensor_shape_view(call.context, call.input());
  view layout = make_tensor_shape_view(call.context, call.output());
  for (size_t k = 0; k < layout.rank; ++k)
    if (input_axes[k] != no_axis) layout.stride[k] = in.stride[input_axes[k]];
  constexpr ptrdiff_t offset = 0;
  return set_view_layout(call, call.output(), layout, offset);
}

// --- Permutations and reshapes --------------------------------------------------------------------------------------

int deduce_permute_shape(const ShapeCall& call) {
  const auto& params = op_params<velt_graph_permute_params>(call);
  const shape in = input_sizes(call);
  shape result = in;
  for (size_t k = 0; k < in.rank; ++k) result[params.output_axis[k]] = in[k];
  return write_output_shape(call, no_error, result);
}

// Infers the output shape of a reshape whose second input has the requested sizes. If their values or the shape of the
// first input aren't known yet, marks the output sizes as unknown. Also sets the size of the second output, a scratch
// tensor, which is needed if input and output are strided.
int deduce_reshape_shape(const ShapeCall& call) {
  constexpr size_t sizes_input = 1;              // the input that has the requested sizes
  if (!is_size_type(get_tensor_data_type(call.context, call.input(sizes_input))))
    return report_failure("VELT: Invalid data type for tensor.");
  if (!call.are_input_values_known(sizes_input) || has_unknown_size(call.context, call.input()))
    return mark_sizes_unknown(call);
  std::array<int64_t, shape::capacity> size_buffer;
  const std::span requested_sizes = std::span(size_buffer).first(call.output().rank);
  if (!requested_sizes.empty() && !call.read_input_ints(sizes_input, requested_sizes)) return -1;
  shape result;
  const std::string error_text =
      shape_rules::reshape(input_sizes(call), {requested_sizes.data(), requested_sizes.size()}, result);
  return write_output_and_scratch_sizes(call, error_text, result);
}

int deduce_reshape_alias_shape(const ShapeCall& call) {
  if (const int status = deduce_reshape_shape(call)) return status;
  const view in = make_tensor_shape_view(call.context, call.input());
  const view layout = make_tensor_shape_view(call.context, call.output());
  if (!is_packed(in) || !is_packed(layout)) return -1;
  constexpr ptrdiff_t offset = 0;
  return set_view_layout(call, call.output(), layout, offset);
}

namespace {

// The inputs of `reshape_like`. All inputs from `first_reference` on are reference tensors.
enum reshape_like_input : size_t { reshaped_tensor, begins_list, ends_list, end_masks_list, first_reference };

bool are_reshape_like_inputs_known(const ShapeCall& call) {
  for (const size_t list : {begins_list, ends_list, end_masks_list})
    if (!call.are_input_values_known(list)) return false;
  for (size_t i = first_reference; i < call.op.input_count; ++i)
    if (has_unknown_size(call.context, call.input(i))) return false;
  return true;
}

}  // namespace

// Infers the output shape of `reshape_like`, which consists of sizes of the reference tensors. Reference tensor i
// contributes the sizes of dimensions begins[i] to ends[i] - 1, or of all dimensions from begins[i] on if end_masks[i]
// is set. Also sets the size of the second output, a scratch tensor, which is needed if input and output are strided.
int deduce_reshape_like_shape(const ShapeCall& call) {
  if (!are_reshape_like_inputs_known(call)) return mark_sizes_unknown(call);
  const auto fail = [] { return report_failure_with_errno("VELT reshape_like: Error in shape deduction."); };
  const size_t reference_count = call.op.input_count - first_reference;
  call_vector<int64_t> begins(reference_count), ends(reference_count), end_masks(reference_count);
  if (reference_count != 0) {
    const bool has_read_lists = call.read_input_ints(begins_list, begins) && call.read_input_ints(ends_list, ends) &&
                                call.read_input_ints(end_masks_list, end_masks);
    if (!has_read_lists) return -1;
  }
  shape result;
  for (size_t i = 0; i < reference_count; ++i) {
    const shape reference_shape = input_sizes(call, first_reference + i);
    const int64_t end_axis = end_masks[i] ? reference_shape.rank : ends[i];
    if (begins[i] < 0 || end_axis > reference_shape.rank) return fail();
    for (int64_t k = begins[i]; k < end_axis; ++k) {
      const bool has_capacity = result.add(reference_shape[size_t(k)]);
      if (!has_capacity) return fail();
    }
  }
  if (result.rank != call.output().rank) return fail();
  const std::string error_text = shape_rules::reshape_like(input_sizes(call), result);  // compares element counts
  return write_output_and_scratch_sizes(call, error_text, result);
}

int deduce_flatten2d_shape(const ShapeCall& call) {
  shape result;
  const std::string error_text =
      shape_rules::flatten2d(input_sizes(call), op_params<flatten2d_params>(call).axis, result);
  return write_output_and_scratch_sizes(call, error_text, result);
}

// --- Concatenations -------------------------------------------------------------------------------------------------

static call_vector<shape> collect_input_shapes(const ShapeCall& call) {
  call_vector<shape> input_shapes;
  input_shapes.reserve(call.op.input_count);
  for (size_t i = 0; i < call.op.input_count; ++i) input_shapes.push_back(input_sizes(call, i));
  return input_shapes;
}

// Makes some inputs of a concatenation views of the output, so that they needn't be copied. The parameters have a flag
// for each of these inputs. Each input begins where the previous one ends along the axis. The shape of the output must
// have been written before. Returns 0, or -1 if a view can't be placed there.
static int place_inputs_in_output(const ShapeCall& call, std::span<const shape> input_shapes) {
  const auto& params = op_params<concat_dynamic_params>(call);
  const view out_layout = make_tensor_shape_view(call.context, call.output());
  ptrdiff_t position = 0;                        // where the input begins along the axis
  for (size_t i = 0; i < input_shapes.size(); ++i) {
    const int64_t input_size = input_shapes[i][params.axis];
    const bool is_size_known = input_size >= 0;
    if (!is_size_known) return 0;                // the positions of all later inputs are unknown, too
    if (params.in_place_flags()[i]) {
      constexpr ptrdiff_t invalid_offset = -1;   // `set_view_layout` rejects it, unless the input has no elements
      const ptrdiff_t offset = checked_mul(position, out_layout.stride[params.axis]).value_or(invalid_offset);
      if (set_view_layout(call, call.input(i), out_layout, offset) != 0) return -1;
    }
    position += input_size;
  }
  return 0;
}

// The argument of `shape_rules::concat` for a plain concatenation, which doesn't interleave the inputs' elements.
static constexpr bool not_interleaved = false;

int deduce_concat_shape(const ShapeCall& call) {
  const auto& params = op_params<concat_dynamic_params>(call);
  const call_vector<shape> input_shapes = collect_input_shapes(call);
  shape result;
  const std::string error_text = shape_rules::concat(input_shapes, params.axis, not_interleaved, result);
  if (const int status = write_output_shape(call, error_text, result)) return status;
  return params.in_place ? place_inputs_in_output(call, input_shapes) : 0;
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
  const std::optional<int_vector> in_shape = read_int_vector(call.context, call.input(0));
  const std::optional<int_vector> target_shape = read_int_vector(call.context, call.input(1));
  if (!in_shape || !target_shape) return -1;
  shape result;
  const std::string error_text = shape_rules::reshape(shape::of(in_shape->as_span()), target_shape->as_span(), result);
  return write_shape_vector(call, error_text, result);
}

int execute_shape_deduce_concat_op(const OpCall& call) {
  call_vector<shape> input_shapes;
  input_shapes.reserve(call.input_count());
  for (size_t i = 0; i < call.input_count(); ++i) {
    const auto sizes = read_int_vector(call.context, call.input(i));
    if (!sizes) return -1;
    input_shapes.push_back(shape::of(sizes->as_span()));
  }
  shape result;
  const std::string error_text =
      shape_rules::concat(input_shapes, op_params<shape_concat_params>(call).axis, not_interleaved, result);
  return write_shape_vector(call, error_text, result);
}

}  // namespace velt
