// Operators that copy, join and arrange tensors.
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

// The result's type says which dimensions are gone, as long as their size is known to be 1.
void read_squeezed_axes(Reading<op::copy>& reading) {
  const size_list& sizes = reading->input("input")->shape;
  uint8_t squeezed = 0;
  bool any_unknown = false;
  for (int64_t axis : reading.ints("axes")) {
    if (axis < 0) axis += int64_t(sizes.size());
    squeezed |= uint8_t(1u << axis);
    any_unknown |= sizes[size_t(axis)] < 0;
  }
  if (any_unknown) reading->dropped = squeezed;
}

// The sizes come from the result's type; where any is unknown, the run has to be told.
void read_shape(Reading<op::reshape>& reading) {
  if (any_operand_dynamic(*reading.op)) reading.input("shape", "shape");
}

void read_reference_shapes(Reading<op::reshape_like>& reading) {
  if (!any_operand_dynamic(*reading.op)) return;
  for (size_t i = 0; i < reading.source.GetArgumentCount("ref_tensors"); ++i)
    reading.input("ref_tensor" + std::to_string(i), "ref_tensors", i);
  for (const char* name : {"begins", "ends", "end_masks"}) reading.input(name, name);
}

void read_perm(Reading<op::permute>& reading) {
  reading->perm = reading.ints("perm");
  for (int64_t& axis : reading->perm)
    if (axis < 0) axis += int64_t(reading->perm.size());
}

void read_reversed_axes(Reading<op::reverse>& reading) {
  const auto rank = int32_t(reading->input("input")->rank());
  if (reading.value("axes")) {
    for (const int64_t axis : reading.ints("axes")) reading->axes.push_back(int32_t(axis < 0 ? axis + rank : axis));
  } else {
    reading->axes.resize(size_t(rank));
    std::iota(reading->axes.begin(), reading->axes.end(), 0);
  }
}

// --- concat ---

// Elements of the inputs alternate along the axis: they are joined along a new dimension behind it, which then merges.
void join_alternating(Reading<op::concat>& reading, std::vector<Tensor*> values, int64_t axis) {
  ParserSubgraphContext& context = reading.context;
  const auto with = [&](std::vector<int64_t> sizes, int64_t behind_axis) {
    sizes.insert(sizes.begin() + axis + 1, behind_axis);
    return sizes;
  };
  std::vector<int64_t> sizes = values[0]->shape;         // of all: open where those of one value are
  for (const Tensor* value : values)
    for (size_t k = 0; k < sizes.size(); ++k) sizes[k] = std::min(sizes[k], value->shape[k]);
  for (size_t i = 0; i < values.size(); ++i) {
    Tensor* expanded = add_like(context, *values[i], "expand_dims(of:" + values[i]->name() + ")",
                                with(values[i]->shape, 1));
    add_between<op::copy>(context, *reading.op, "expand_dims", values[i], expanded);
    reading->set_input(op::concat::input_name(i, values.size()), expanded);
  }
  reading->axis = axis + 1;
  Tensor* result = reading.output_now("output", 0);
  Tensor* joined = add_like(context, *result, "concat(of:" + result->name() + ")", with(sizes, int64_t(values.size())));
  reading->set_output("output", joined);

  Tensor* shape = nullptr;
  if (joined->has_dynamic_shape() || result->has_dynamic_shape()) {
    // All sizes stay, but for the two that merge. A 0 keeps the size that stands as far from the end, and the result
    // has one dimension less than what is reshaped: so the merged tensor gets a dimension of size 1 first.
    std::vector<int32_t> target(joined->rank(), 0);
    target[size_t(axis)] = -1;
    target[size_t(axis) + 1] = 1;
    shape = context.add_tensor(TensorConstant::make_int32("shape of( " + result->name() + " )", target));
    Tensor* merged = add_like(context, *result, "reshape(of" + result->name() + ")", [&] {
      std::vector<int64_t> merged_sizes = result->shape;
      merged_sizes.insert(merged_sizes.begin() + axis + 1, 1);
      return merged_sizes;
    }());
    add_between<op::reshape>(context, *reading.op, "reshape", joined, merged, shape);
    add_between<op::copy>(context, *reading.op, "squeeze", merged, result);
  } else {
    add_between<op::reshape>(context, *reading.op, "reshape", joined, result);
  }
}

template <class Op> std::vector<Tensor*> read_all_values(const Reading<Op>& reading) {
  std::vector<Tensor*> values;
  for (size_t i = 0; i < std::max<size_t>(1, reading.source.GetArgumentCount("values")); ++i) {
    values.push_back(read_tensor_argument(reading.context, reading.source, "values", i));
    if (!values.back()) reading.fail("Failed to parse x argument");
  }
  return values;
}

void read_stacked(Reading<op::stack>& reading) {
  const std::vector<Tensor*> values = read_all_values(reading);
  for (size_t i = 0; i < values.size(); ++i) reading->set_input(op::concat::input_name(i, values.size()), values[i]);
  reading->axis = reading.axis("axis", values[0]->rank() + 1, 0);
}

void read_values(Reading<op::concat>& reading) {
  std::vector<Tensor*> values = read_all_values(reading);
  for (Tensor*& value : values) {
    if (value->rank() != 0) continue;
    Tensor* vector = add_like(reading.context, *value, "expand_dims(of:" + value->name() + ")", {1});
    add_between<op::copy>(reading.context, *reading.op, "expand_dims", value, vector);
    value = vector;
  }
  const int64_t axis = reading.axis("axis", values[0]->rank(), 0);
  reading->interleave = reading.constant<bool>("interleave", false);
  if (reading->interleave && values[0]->rank() > 0) return join_alternating(reading, std::move(values), axis);
  reading->axis = axis;
  for (size_t i = 0; i < values.size(); ++i) reading->set_input(op::concat::input_name(i, values.size()), values[i]);
  reading.output("output");
}

}  // namespace

ReaderRows data_movement_readers() {
  ReaderRows rows;
  // The type and shape of the result say what each of these does.
  add_rows(rows, {"cast", "expand_dims", "identity"}, reads<op::copy>(in("input", "x"), out()));
  add_rows(rows, {"squeeze"}, reads<op::copy>(in("input", "x"), read_squeezed_axes, out()));
  add_rows(rows, {"concat"}, reads<op::concat>(read_values));
  add_rows(rows, {"flatten2d"}, reads<op::flatten2d>(in("input", "x"), number(&op::flatten2d::axis, "axis", 1), out()));
  add_rows(rows, {"reshape"}, reads<op::reshape>(in("input", "x"), out(), read_shape));
  add_rows(rows, {"reshape_like"}, reads<op::reshape_like>(in("input", "x"), out(), read_reference_shapes));
  add_rows(rows, {"reverse"}, reads<op::reverse>(in("input", "x"), read_reversed_axes, out()));
  add_rows(rows, {"reverse_sequence"},
           reads<op::reverse_sequence>(in("input", "x"), in("lengths", "lengths"),
                                       axis(&op::reverse_sequence::seq_axis, "seq_axis", 0),
                                       axis(&op::reverse_sequence::batch_axis, "batch_axis", 0), out()));
  add_rows(rows, {"sliding_windows"},
           reads<op::sliding_windows>(in("input", "x"), axis(&op::sliding_windows::axis, "axis", 0),
                                      number(&op::sliding_windows::size, "size", 1),
                                      number(&op::sliding_windows::stride, "stride", 1), out()));
  add_rows(rows, {"stack"}, reads<op::stack>(read_stacked, out()));
  add_rows(rows, {"transpose"}, reads<op::permute>(in("input", "x"), read_perm, out()));
  return rows;
}

}  // namespace velt::graph_compiler
