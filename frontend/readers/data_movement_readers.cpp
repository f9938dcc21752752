// Converts operators that copy, concatenate or permute tensors to the compiler's operations.
#include "frontend/readers/readers.h"
#include "ops/data_movement/concat_op.h"
#include "ops/data_movement/copy_op.h"
#include "ops/data_movement/permute_op.h"
#include "ops/data_movement/reshape_op.h"
#include "ops/data_movement/stack_op.h"
#include "ops/data_movement/windows_op.h"

#include <algorithm>
#include <numeric>

namespace velt::graph_compiler {
namespace {

// Reads the axes that `squeeze` removes. The operation only needs them if one has a dynamic size. Otherwise, the shape
// of the result is sufficient.
void read_squeezed_axes(OperationParser<op::copy>& parser) {
  const size_list& sizes = parser->input("input")->shape;
  uint8_t squeezed_mask = 0;             // a bit for each axis
  bool has_dynamic_size = false;
  for (const int64_t axis : parser.read_axes("axes", sizes.size())) {
    squeezed_mask |= uint8_t(1u << axis);
    if (sizes[size_t(axis)] < 0) has_dynamic_size = true;
  }
  if (has_dynamic_size) parser->dropped_axes = squeezed_mask;
}

// Binds the target shape as an input if a tensor has dynamic sizes. Otherwise, the shape of the result is sufficient.
void read_dynamic_shape(OperationParser<op::reshape>& parser) {
  if (has_dynamic_operand(*parser.op)) parser.read_input("shape", "shape");
}

void read_dynamic_reference_shapes(OperationParser<op::reshape_like>& parser) {
  if (!has_dynamic_operand(*parser.op)) return;
  for (size_t i = 0; i < parser.qef_op.GetArgumentCount("ref_tensors"); ++i)
    parser.read_input("ref_tensor" + std::to_string(i), "ref_tensors", {.index = i});
  for (const char* name : {"begins", "ends", "end_masks"}) parser.read_input(name, name);
}

void read_permutation(OperationParser<op::permute>& parser) {
  parser->perm = parser.read_axes("perm", parser->input("input")->rank());
}

// Reads the axes to reverse. Without this argument, all axes are reversed.
void read_reversed_axes(OperationParser<op::reverse>& parser) {
  const size_t rank = parser->input("input")->rank();
  if (parser.find_constant_value("axes")) {
    for (const int64_t axis : parser.read_axes("axes", rank)) parser->axes.push_back(int32_t(axis));
    return;
  }
  parser->axes.resize(rank);
  std::iota(parser->axes.begin(), parser->axes.end(), 0);
}

// --- concat ---

std::vector<int64_t> insert_size_after(std::vector<int64_t> sizes, int64_t axis, int64_t inserted_size) {
  sizes.insert(sizes.begin() + axis + 1, inserted_size);
  return sizes;
}

// Merges dimensions `axis` and `axis + 1` of `concatenated` by a reshape, and writes the result to `result`. For
// example, a tensor [2, 3, 4] becomes [6, 4] if `axis` is 0.
void merge_with_next_axis(const OperationParser<op::concat>& parser, Tensor* concatenated, Tensor* result,
                          int64_t axis) {
  ParserSubgraphContext& context = parser.context;
  if (!concatenated->has_dynamic_shape() && !result->has_dynamic_shape()) {
    add_internal_op<op::reshape>(context, *parser.op, "reshape", concatenated, result);
    return;
  }
  // In the target shape of the reshape, -1 is the merged dimension, and 0 copies a size of the input: the one at the
  // same distance from the last dimension. Merging removes a dimension, which would shift the copied sizes. So a
  // dimension of size 1 is inserted, and removed afterwards.
  std::vector<int32_t> target_shape(concatenated->rank(), 0);
  target_shape[size_t(axis)] = -1;
  target_shape[size_t(axis) + 1] = 1;
  Tensor* target_shape_tensor =
      context.add_tensor(TensorConstant::make_int32("shape of( " + result->name() + " )", target_shape));
  Tensor* result_with_unit_dimension = add_intermediate_tensor(context, *result, "reshape(of" + result->name() + ")",
                                                               insert_size_after(result->shape, axis, 1));
  add_internal_op<op::reshape>(context, *parser.op, "reshape", concatenated, result_with_unit_dimension,
                               target_shape_tensor);
  add_internal_op<op::copy>(context, *parser.op, "squeeze", result_with_unit_dimension, result);
}

// Concatenates tensors so that their elements alternate along the axis: a0, b0, a1, b1. For this, inserts a dimension
// of size 1 after the axis of each tensor, concatenates along this new dimension, and merges it with the axis. Two
// tensors [3, 4] with axis 0 become [3, 1, 4], then [3, 2, 4], and finally [6, 4].
void interleave_values(OperationParser<op::concat>& parser, const std::vector<Tensor*>& values, int64_t axis) {
  ParserSubgraphContext& context = parser.context;
  // Common sizes of the tensors. A size is dynamic, and thus negative, if it is dynamic in any of them.
  std::vector<int64_t> common_sizes = values[0]->shape;
  for (const Tensor* value : values)
    for (size_t k = 0; k < common_sizes.size(); ++k) common_sizes[k] = std::min(common_sizes[k], value->shape[k]);
  for (size_t i = 0; i < values.size(); ++i) {
    Tensor* value_with_new_axis = add_intermediate_tensor(
        context, *values[i], "expand_dims(of:" + values[i]->name() + ")", insert_size_after(values[i]->shape, axis, 1));
    add_internal_op<op::copy>(context, *parser.op, "expand_dims", values[i], value_with_new_axis);
    parser->set_input(op::concat::input_name(i, values.size()), value_with_new_axis);
  }
  parser->axis = axis + 1;
  Tensor* result = parser.add_output("output");
  Tensor* concatenated = add_intermediate_tensor(context, *result, "concat(of:" + result->name() + ")",
                                                 insert_size_after(common_sizes, axis, int64_t(values.size())));
  parser->set_output("output", concatenated);
  merge_with_next_axis(parser, concatenated, result, axis);
}

template <class Op> std::vector<Tensor*> read_value_arguments(const OperationParser<Op>& parser) {
  std::vector<Tensor*> values;
  for (size_t i = 0; i < parser.qef_op.GetArgumentCount("values"); ++i) {
    Tensor* value = read_tensor_argument(parser.context, parser.qef_op, "values", i);
    if (!value) fail_reading("Failed to parse x argument");
    values.push_back(value);
  }
  if (values.empty()) fail_reading("Failed to parse x argument");
  return values;
}

template <class Op> void bind_values(OperationParser<Op>& parser, const std::vector<Tensor*>& values) {
  for (size_t i = 0; i < values.size(); ++i) parser->set_input(op::concat::input_name(i, values.size()), values[i]);
}

void read_stack(OperationParser<op::stack>& parser) {
  const std::vector<Tensor*> values = read_value_arguments(parser);
  bind_values(parser, values);
  const size_t result_rank = values[0]->rank() + 1;
  parser->axis = parser.read_axis("axis", result_rank);
}

// Reads the operator `concat`, which concatenates tensors along an axis. With the argument "interleave", the elements
// of the tensors alternate along the axis, which `interleave_values` handles. `parser` reads the operation of the
// model, and `parser->` accesses the new operation of the compiler.
void read_concat(OperationParser<op::concat>& parser) {
  std::vector<Tensor*> values = read_value_arguments(parser);
  // Scalars become vectors with one element.
  for (Tensor*& value : values) {
    if (value->rank() != 0) continue;
    Tensor* vector = add_intermediate_tensor(parser.context, *value, "expand_dims(of:" + value->name() + ")", {1});
    add_internal_op<op::copy>(parser.context, *parser.op, "expand_dims", value, vector);
    value = vector;
  }
  const int64_t axis = parser.read_axis("axis", values[0]->rank());
  parser->interleave = parser.read_constant<bool>("interleave");
  if (parser->interleave) return interleave_values(parser, values, axis);
  parser->axis = axis;
  bind_values(parser, values);
  parser.create_output("output");
}

}  // namespace

// Returns the functions that convert operators of the model that copy, concatenate or permute tensors to the compiler's
// operations. Each entry lists the names of operators, the class of the operation that is created, and the steps that
// initialize it. For example, store_input("input", "x") binds argument "x" of the operator to the input "input" of the
// operation, and `store_output` creates its output.
NamedReaders data_movement_readers() {
  NamedReaders readers;
  // These operators have no parameters: the type and shape of the result determine the copy.
  add_readers(readers, {"cast", "expand_dims", "identity"},
              make_reader<op::copy>(store_input("input", "x"), store_output()));
  add_readers(readers, {"squeeze"},
              make_reader<op::copy>(store_input("input", "x"), read_squeezed_axes, store_output()));
  add_readers(readers, {"concat"}, make_reader<op::concat>(read_concat));
  add_readers(readers, {"flatten2d"},
              make_reader<op::flatten2d>(store_input("input", "x"), store_constant(&op::flatten2d::axis, "axis", 1),
                                         store_output()));
  add_readers(readers, {"reshape"},
              make_reader<op::reshape>(store_input("input", "x"), store_output(), read_dynamic_shape));
  add_readers(readers, {"reshape_like"},
              make_reader<op::reshape_like>(store_input("input", "x"), store_output(), read_dynamic_reference_shapes));
  add_readers(readers, {"reverse"},
              make_reader<op::reverse>(store_input("input", "x"), read_reversed_axes, store_output()));
  add_readers(readers, {"reverse_sequence"},
              make_reader<op::reverse_sequence>(store_input("input", "x"), store_input("lengths", "lengths"),
                                                store_axis(&op::reverse_sequence::seq_axis, "seq_axis"),
                                                store_axis(&op::reverse_sequence::batch_axis, "batch_axis"),
                                                store_output()));
  add_readers(
      readers, {"sliding_windows"},
      make_reader<op::sliding_windows>(store_input("input", "x"), store_axis(&op::sliding_windows::axis, "axis"),
                                       store_constant(&op::sliding_windows::size, "size", 1),
                                       store_constant(&op::sliding_windows::stride, "stride", 1), store_output()));
  add_readers(readers, {"stack"}, make_reader<op::stack>(read_stack, store_output()));
  add_readers(readers, {"transpose"},
              make_reader<op::permute>(store_input("input", "x"), read_permutation, store_output()));
  return readers;
}

}  // namespace velt::graph_compiler
