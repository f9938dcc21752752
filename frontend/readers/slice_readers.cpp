// Converts operators that read or replace a slice of a tensor to the compiler's operations.
#include "frontend/readers/readers.h"
#include "graph/compiler/rewrite.h"
#include "ops/data_movement/permute_op.h"
#include "ops/data_movement/slice/slice_grad_op.h"
#include "ops/data_movement/slice/slice_update_op.h"
#include "qef/shape_rule_parts.h"

namespace velt::graph_compiler {
namespace {

using int_list = op::slice_base::int_list;

// Reads the bounds or the masks of a slice for all dimensions. If the argument isn't constant, binds it as an input
// with the same name, and marks the values as unknown.
template <class Op>
void read_bounds_or_mask(OperationParser<Op>& parser, const char* name, int_list& values, int64_t default_value,
                         bool is_mask = false) {
  const size_t rank = parser->input("input")->rank();
  const QEF::IRValue* value = parser.find_constant_value(name);
  if (!value) {
    const bool is_set = parser.qef_op.IsParameterSet(name);
    if (is_set) parser.read_input(name, name);
    values.assign(rank, is_set ? QEF::unknown_value : default_value);
    return;
  }
  const QEF::IRDataType type = value->AsTensor().GetDataType();
  const bool int32_only = std::is_same_v<Op, op::slice_grad>;
  const bool is_supported =
      is_mask ? type == QEF::IRDataType::Bool
              : type == QEF::IRDataType::Int32 ||
                    (!int32_only && (type == QEF::IRDataType::Int8 || type == QEF::IRDataType::Int16));
  const std::string supported_types = is_mask ? "bool" : int32_only ? "int32" : "{int32, int16, int8}";
  if (!is_supported)
    parser.fail(parser->kind + " only support " + supported_types + " tensors for " + name + " parameter",
                MessageLevel::unsupported);
  values = parser.read_ints(name);
}

template <class Op> void read_index_bounds(OperationParser<Op>& parser) {
  op::slice_base& slice = *parser.op;
  read_bounds_or_mask(parser, "begin", slice.begin, 0);
  read_bounds_or_mask(parser, "end", slice.end, 0);
  read_bounds_or_mask(parser, "stride", slice.stride, 1);
  read_bounds_or_mask(parser, "begin_mask", slice.begin_mask, 0, true);
  read_bounds_or_mask(parser, "end_mask", slice.end_mask, 0, true);
  if (parser.qef_op.IsParameterSet("squeeze_mask") && !parser.find_constant_value("squeeze_mask"))
    parser.fail("no support for non-constant squeeze_mask");
  read_bounds_or_mask(parser, "squeeze_mask", slice.squeeze_mask, 0, true);
}

void reset_strides_and_masks(op::slice_base& slice, size_t rank) {
  slice.stride.assign(rank, 1);
  slice.begin_mask = slice.end_mask = slice.squeeze_mask = int_list(rank, 0);
}

void read_slice_by_index(OperationParser<op::slice>& parser) {
  parser.read_input("input", "x");
  read_index_bounds(parser);
  parser->normalize_bounds();
  if (parser->reverse_axes.empty()) {
    parser.create_output("output");
    return;
  }
  // Kernels only support positive strides. So the slice is read in ascending order, and then reversed.
  Subgraph& block = parser.context.subgraph();
  Tensor* result = parser.add_output("output", 0);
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
  read_bounds_or_mask(parser, "begin", parser->begin, 0);
  read_bounds_or_mask(parser, "size", parser->size, 0);
  parser->end.assign(rank, QEF::unknown_value);
  parser.create_output("output");
  parser->normalize_bounds();
}
void read_slice_by_size(OperationParser<op::slice>& parser) { read_begin_and_size(parser); }
void read_slice_by_size_grad(OperationParser<op::slice_grad>& parser) {
  parser.read_input("dy", "dy");
  read_begin_and_size(parser);
}

// Adds one slice operation for each output of `split`.
int parse_split(ParserSubgraphContext& context, const QEF::IROperation& qef_op, const ParseContext& opsets) {
  return catch_read_failure(context, qef_op, [&] {
    int64_t next_begin = 0;
    const size_t count = qef_op.GetOutputs().size();
    for (size_t i = 0; i < count; ++i) {
      OperationParser<op::slice> parser(context, qef_op, opsets);
      const Tensor& x = parser.read_input("input", "x");
      const int64_t axis = parser.read_axis("axis", x.rank(), 0), length = x.shape[size_t(axis)];
      const std::vector<int64_t> sizes = parser.read_ints("split_sizes");
      op::slice& slice = *parser.op;
      reset_strides_and_masks(slice, x.rank());
      slice.begin = slice.end = int_list(x.rank(), 0);
      slice.end_mask.assign(x.rank(), 1);
      slice.end_mask[size_t(axis)] = 0;
      int64_t &begin = slice.begin[size_t(axis)], &end = slice.end[size_t(axis)];
      if (sizes.empty() && length < 0) {
        begin = end = QEF::unknown_value;
        slice.split_axis = int32_t(axis);
        slice.split_index = int32_t(i);
        slice.split_count = int32_t(count);
      } else {
        begin = next_begin;
        end = next_begin += sizes.empty() ? length / int64_t(count) : sizes[i];
        // If the size of the axis is dynamic, the last slice extends to the end of the axis. The execution fails if
        // this isn't the declared number of elements.
        slice.end_mask[size_t(axis)] = length < 0 && i + 1 == count;
      }
      parser.create_output("output", i);
      slice.normalize_bounds();
      parser.add_operation_to_block();
    }
    return 0;
  });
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
