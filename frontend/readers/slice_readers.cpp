// Converts operators that read or replace a slice of a tensor to the compiler's operations.
#include "frontend/readers/readers.h"
#include "graph/compiler/rewrite.h"
#include "ops/data_movement/permute_op.h"
#include "ops/data_movement/slice/slice_grad_op.h"
#include "ops/data_movement/slice/slice_update_op.h"
#include "qef/shape_rule_parts.h"

#include <algorithm>

namespace velt::graph_compiler {
namespace {

using int_list = op::slice_base::int_list;

// Reads an argument with a number for each dimension of the input, such as the begin of a slice. If the argument is
// missing, all numbers are `default_value`. If it isn't constant, binds it as an input with the same name, and marks
// the numbers as unknown. Fails if the constant has another type than the supported ones, which `type_names` lists for
// the message.
template <class Op>
void read_int_list(OperationParser<Op>& parser, const char* name, int_list& values, int64_t default_value,
                   std::initializer_list<QEF::IRDataType> supported_types, const std::string& type_names) {
  const size_t rank = parser->input("input")->rank();
  if (!parser.qef_op.IsParameterSet(name)) {
    values.assign(rank, default_value);
    return;
  }
  const QEF::IRValue* constant = parser.find_constant_value(name);
  if (!constant) {
    parser.read_input(name, name);
    values.assign(rank, QEF::unknown_value);
    return;
  }
  const QEF::IRDataType type = constant->AsTensor().GetDataType();
  if (std::ranges::find(supported_types, type) == supported_types.end())
    fail_reading(parser->kind + " only support " + type_names + " tensors for " + name + " parameter",
                 MessageLevel::unsupported);
  values = parser.read_ints(name);
}

template <class Op>
void read_bounds(OperationParser<Op>& parser, const char* name, int_list& bounds, int64_t default_value = 0) {
  using enum QEF::IRDataType;
  if constexpr (std::is_same_v<Op, op::slice_grad>)
    read_int_list(parser, name, bounds, default_value, {Int32}, "int32");
  else
    read_int_list(parser, name, bounds, default_value, {Int32, Int16, Int8}, "{int32, int16, int8}");
}

template <class Op> void read_mask(OperationParser<Op>& parser, const char* name, int_list& mask) {
  constexpr int64_t unset = 0;
  read_int_list(parser, name, mask, unset, {QEF::IRDataType::Bool}, "bool");
}

template <class Op> void read_index_bounds(OperationParser<Op>& parser) {
  op::slice_base& slice = *parser.op;
  read_bounds(parser, "begin", slice.begin);
  read_bounds(parser, "end", slice.end);
  read_bounds(parser, "stride", slice.stride, 1);
  read_mask(parser, "begin_mask", slice.begin_mask);
  read_mask(parser, "end_mask", slice.end_mask);
  const bool has_dynamic_squeeze_mask =
      parser.qef_op.IsParameterSet("squeeze_mask") && !parser.find_constant_value("squeeze_mask");
  if (has_dynamic_squeeze_mask) fail_reading("no support for non-constant squeeze_mask");
  read_mask(parser, "squeeze_mask", slice.squeeze_mask);
}

void reset_strides_and_masks(op::slice_base& slice, size_t rank) {
  slice.stride.assign(rank, 1);
  slice.begin_mask = slice.end_mask = slice.squeeze_mask = int_list(rank, 0);
}

// Reads the operator `slice_by_index`, which selects elements by a begin, an end and a stride for each dimension.
// `parser` reads the operation of the model, and `parser->` accesses the new operation of the compiler.
void read_slice_by_index(OperationParser<op::slice>& parser) {
  parser.read_input("input", "x");
  read_index_bounds(parser);
  parser->normalize_bounds();
  if (parser->reverse_axes.empty()) {
    parser.create_output("output");
    return;
  }
  // Kernels only support positive strides. So the slice is read in ascending order, and then reversed. `add_output`
  // adds the result to the block at once, because the reversal writes it, and not the slice operation.
  Subgraph& block = parser.context.subgraph();
  Tensor* result = parser.add_output("output");
  Tensor* ascending_slice = add_tensor_like(block, *result, "pre_reverse(of:" + result->name() + ")");
  op::insert_reverse(block, parser->reverse_axes, ascending_slice, result);
  parser->set_output("output", ascending_slice);
}

// Reverses the tensor that replaces a slice along all axes with a negative stride, because kernels only write slices
// with positive strides.
template <class Op> void reverse_replacement(OperationParser<Op>& parser, const char* name) {
  if (parser->reverse_axes.empty()) return;
  Subgraph& block = parser.context.subgraph();
  Tensor* replacement = parser->input(name);
  Tensor* ascending_slice = add_tensor_like(block, *replacement, "pre_reverse(of:" + replacement->name() + ")");
  op::insert_reverse(block, parser->reverse_axes, replacement, ascending_slice);
  parser->set_input(name, ascending_slice);
}

template <class Op> void read_slice_and_replacement(OperationParser<Op>& parser, const char* replacement_name) {
  parser.read_input("input", "x");
  parser.read_input(replacement_name, replacement_name);
  read_index_bounds(parser);
  parser->normalize_bounds();
  reverse_replacement(parser, replacement_name);
  parser.create_output("output");
}
void read_slice_update(OperationParser<op::slice_update>& parser) { read_slice_and_replacement(parser, "update"); }
void read_slice_by_index_grad(OperationParser<op::slice_grad>& parser) { read_slice_and_replacement(parser, "dy"); }

template <class Op> void read_begin_and_size(OperationParser<Op>& parser) {
  const size_t rank = parser.read_input("input", "x").rank();
  reset_strides_and_masks(*parser.op, rank);
  read_bounds(parser, "begin", parser->begin);
  read_bounds(parser, "size", parser->size);
  parser->end.assign(rank, QEF::unknown_value);
  parser.create_output("output");
  parser->normalize_bounds();
}
void read_slice_by_size(OperationParser<op::slice>& parser) { read_begin_and_size(parser); }
void read_slice_by_size_grad(OperationParser<op::slice_grad>& parser) {
  parser.read_input("dy", "dy");
  read_begin_and_size(parser);
}

// Selects the elements from `begin` to `end` along the axis, and all elements along other dimensions.
void select_range(op::slice& slice, size_t rank, size_t axis, int64_t begin, int64_t end) {
  reset_strides_and_masks(slice, rank);
  slice.begin.assign(rank, 0);
  slice.end.assign(rank, 0);
  slice.end_mask.assign(rank, 1);
  slice.begin[axis] = begin;
  slice.end[axis] = end;
  slice.end_mask[axis] = 0;
}

// Makes the runtime select part `index` of `count` equal parts of an axis whose size is dynamic.
void select_part_at_run_time(op::slice& slice, size_t rank, size_t axis, size_t index, size_t count) {
  select_range(slice, rank, axis, QEF::unknown_value, QEF::unknown_value);
  slice.split_axis = int32_t(axis);
  slice.split_index = int32_t(index);
  slice.split_count = int32_t(count);
}

// Reads the operator `split`, which splits a tensor into parts along an axis. Adds one slice operation for each part.
// Without an argument "split_sizes", all parts have the same size. `parser` reads the operation of the model, and
// `parser->` accesses the new operation of the compiler.
void parse_split(ParserSubgraphContext& context, const QEF::IROperation& qef_op, const ParseContext& opsets) {
  const size_t part_count = qef_op.GetOutputs().size();
  int64_t begin = 0;
  for (size_t i = 0; i < part_count; ++i) {
    OperationParser<op::slice> parser(context, qef_op, opsets);
    const Tensor& x = parser.read_input("input", "x");
    const auto axis = size_t(parser.read_axis("axis", x.rank()));
    const std::vector<int64_t> sizes = parser.read_ints("split_sizes");
    const int64_t length = x.shape[axis];
    const bool has_dynamic_length = length < 0;
    if (sizes.empty() && has_dynamic_length) {
      select_part_at_run_time(*parser.op, x.rank(), axis, i, part_count);  // part i of `part_count` equal parts
    } else {
      const int64_t end = begin + (sizes.empty() ? length / int64_t(part_count) : sizes[i]);
      select_range(*parser.op, x.rank(), axis, begin, end);
      // If the size of the axis is dynamic, the last slice extends to the end of the axis. The execution fails if this
      // isn't the declared number of elements.
      const bool is_last = i + 1 == part_count;
      if (has_dynamic_length && is_last) parser->end_mask[axis] = 1;
      begin = end;
    }
    parser.create_output("output", i);
    parser->normalize_bounds();
    parser.add_operation_to_block();
  }
}

}  // namespace

NamedReaders slice_readers() {
  return {{"slice_by_index", make_reader<op::slice>(read_slice_by_index)},
          {"slice_by_size", make_reader<op::slice>(read_slice_by_size)},
          {"slice_by_index_grad", make_reader<op::slice_grad>(read_slice_by_index_grad)},
          {"slice_by_size_grad", make_reader<op::slice_grad>(read_slice_by_size_grad)},
          {"slice_update", make_reader<op::slice_update>(read_slice_update)},
          {"split", parse_split}};
}

}  // namespace velt::graph_compiler
