// Operators that take or replace a part of a tensor.
#include "frontend/readers/readers.h"
#include "graph/compiler/rewrite.h"
#include "ops/data_movement/permute_op.h"
#include "ops/data_movement/slice/slice_grad_op.h"
#include "ops/data_movement/slice/slice_update_op.h"
#include "qef/shape_rule_parts.h"

namespace velt::graph_compiler {
namespace {

using list = op::slice_base::list;

// Bounds that are constants stand in the list; others become an input of the same name.
template <class Op>
void read_list(Reading<Op>& reading, const char* name, list& values, int64_t absent, bool is_mask = false) {
  const size_t rank = reading->input("input")->rank();
  const QEF::IRValue* given = reading.value(name);
  if (!given) {
    const bool is_set = reading.source.IsParameterSet(name);
    if (is_set) reading.input(name, name);
    values.assign(rank, is_set ? QEF::at_run_time : absent);
    return;
  }
  const QEF::IRDataType type = given->AsTensor().GetDataType();
  const bool wide_only = std::is_same_v<Op, op::slice_grad>;
  const bool fits = is_mask ? type == QEF::IRDataType::Bool
                            : type == QEF::IRDataType::Int32 ||
                                  (!wide_only && (type == QEF::IRDataType::Int8 || type == QEF::IRDataType::Int16));
  const std::string types = is_mask ? "bool" : wide_only ? "int32" : "{int32, int16, int8}";
  if (!fits)
    reading.fail(reading->kind + " only support " + types + " tensors for " + name + " parameter",
                 MessageLevel::unsupported);
  values = reading.ints(name);
}

template <class Op> void read_index_bounds(Reading<Op>& reading) {
  op::slice_base& slice = *reading.op;
  read_list(reading, "begin", slice.begin, 0);
  read_list(reading, "end", slice.end, 0);
  read_list(reading, "stride", slice.stride, 1);
  read_list(reading, "begin_mask", slice.begin_mask, 0, true);
  read_list(reading, "end_mask", slice.end_mask, 0, true);
  if (reading.source.IsParameterSet("squeeze_mask") && !reading.value("squeeze_mask"))
    reading.fail("no support for non-constant squeeze_mask");
  read_list(reading, "squeeze_mask", slice.squeeze_mask, 0, true);
}

void use_no_masks(op::slice_base& slice, size_t rank) {
  slice.stride.assign(rank, 1);
  slice.begin_mask = slice.end_mask = slice.squeeze_mask = list(rank, 0);
}

void read_slice_by_index(Reading<op::slice>& reading) {
  reading.input("input", "x");
  read_index_bounds(reading);
  reading->normalize_bounds();
  if (reading->reverse_axes.empty()) {
    reading.output("output");
    return;
  }
  // The slice takes the elements in ascending order.
  Subgraph& block = reading.context.subgraph();
  Tensor* result = reading.output_now("output", 0);
  Tensor* ascending = add_clone(block, *result, "pre_reverse(of:" + result->name() + ")");
  op::insert_reverse(block, reading->reverse_axes, ascending, result);
  reading->set_output("output", ascending);
}

// What takes the slice's place is written in ascending order.
template <class Op> void turn_round(Reading<Op>& reading, const char* part) {
  if (reading->reverse_axes.empty()) return;
  Subgraph& block = reading.context.subgraph();
  Tensor* given = reading->input(part);
  Tensor* ascending = add_clone(block, *given, "pre_reverse(of:" + given->name() + ")");
  op::insert_reverse(block, reading->reverse_axes, given, ascending);
  reading->set_input(part, ascending);
}

template <class Op> void read_replacement(Reading<Op>& reading, const char* part) {
  reading.input("input", "x");
  reading.input(part, part);
  read_index_bounds(reading);
  reading->normalize_bounds();
  turn_round(reading, part);
  reading.output("output");
}
void read_slice_update(Reading<op::slice_update>& reading) { read_replacement(reading, "update"); }
void read_slice_by_index_grad(Reading<op::slice_grad>& reading) { read_replacement(reading, "dy"); }

template <class Op> void read_size_bounds(Reading<Op>& reading) {
  const size_t rank = reading.input("input", "x").rank();
  use_no_masks(*reading.op, rank);
  read_list(reading, "begin", reading->begin, 0);
  read_list(reading, "size", reading->size, 0);
  reading->end.assign(rank, QEF::at_run_time);
  reading.output("output");
  reading->normalize_bounds();
}
void read_slice_by_size(Reading<op::slice>& reading) { read_size_bounds(reading); }
void read_slice_by_size_grad(Reading<op::slice_grad>& reading) {
  reading.input("dy", "dy");
  read_size_bounds(reading);
}

// One slice for each result.
int parse_split(ParserSubgraphContext& context, const QEF::IROperation& source, const ParseContext& names) {
  return attempt(context, source, [&] {
    int64_t position = 0;
    const size_t count = source.GetOutputs().size();
    for (size_t i = 0; i < count; ++i) {
      Reading<op::slice> reading(context, source, names);
      const Tensor& x = reading.input("input", "x");
      const int64_t axis = reading.axis("axis", x.rank(), 0), length = x.shape[size_t(axis)];
      const std::vector<int64_t> sizes = reading.ints("split_sizes");
      op::slice& slice = *reading.op;
      use_no_masks(slice, x.rank());
      slice.begin = slice.end = list(x.rank(), 0);
      slice.end_mask.assign(x.rank(), 1);
      slice.end_mask[size_t(axis)] = 0;
      int64_t &begin = slice.begin[size_t(axis)], &end = slice.end[size_t(axis)];
      if (sizes.empty() && length < 0) {
        begin = end = QEF::at_run_time;
        slice.split_axis = int32_t(axis);
        slice.split_index = int32_t(i);
        slice.split_count = int32_t(count);
      } else {
        begin = position;
        end = position += sizes.empty() ? length / int64_t(count) : sizes[i];
        // The last piece is all that is left of an axis of unknown size: where that is another number, the run fails.
        slice.end_mask[size_t(axis)] = length < 0 && i + 1 == count;
      }
      reading.output("output", i);
      slice.normalize_bounds();
      reading.finish();
    }
    return 0;
  });
}

}  // namespace

ReaderRows slice_readers() {
  return {{"slice_by_index", reads<op::slice>(read_slice_by_index)},
          {"slice_by_size", reads<op::slice>(read_slice_by_size)},
          {"slice_by_index_grad", reads<op::slice_grad>(read_slice_by_index_grad)},
          {"slice_by_size_grad", reads<op::slice_grad>(read_slice_by_size_grad)},
          {"slice_update", reads<op::slice_update>(read_slice_update)},
          {"split", parse_split}};
}

}  // namespace velt::graph_compiler
