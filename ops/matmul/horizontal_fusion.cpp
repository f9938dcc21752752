#include "ops/matmul/horizontal_fusion.h"

#include "graph/compiler/rewrite.h"
#include "ops/data_movement/concat_op.h"
#include "ops/data_movement/slice/slice_op.h"
#include "ops/data_movement/static_copy.h"

namespace velt::graph_compiler::op {
namespace {

size_list concatenate_shapes(const Tensor& first, const Tensor& second, size_t axis) {
  size_list shape = first.shape;
  shape[axis] += second.shape[axis];
  return shape;
}

// Returns a constant with the data of two constants, which is copied when the graph is written.
Tensor* concatenate_constants(Subgraph& subgraph, std::string name, const TensorConstant& first,
                              const TensorConstant& second, size_t axis) {
  auto result = std::make_unique<TensorConstant>(static_cast<const Tensor&>(first));
  result->set_name(std::move(name));
  result->set_shape(concatenate_shapes(first, second, axis));
  const auto copy_to_index = [&](const TensorConstant& source, int64_t first_index) {
    view target = view_of(*result);
    target.size[axis] = static_cast<size_t>(source.shape[axis]);
    return constant_copy{.source = &source,
                         .nest = plan_static_copy(target, view_of(source)),
                         .out_offset = first_index * result->strides[axis]};
  };
  set_copy_generator(*result, {copy_to_index(first, 0), copy_to_index(second, first.shape[axis])});
  return subgraph.add_tensor(std::move(result));
}

// Returns the concatenation of two tensors. Two constants result in a constant, because constant folding skips concat
// operations in loops. Otherwise adds a concat operation.
Tensor* concatenate_tensors(const Operation& op, std::string name, Tensor* first, Tensor* second, size_t axis) {
  if (first->is_constant() && second->is_constant())
    return concatenate_constants(*op.owner, std::move(name), static_cast<const TensorConstant&>(*first),
                                 static_cast<const TensorConstant&>(*second), axis);
  Tensor* result = add_tensor_like(*op.owner, *first, std::move(name));
  result->set_shape(concatenate_shapes(*first, *second, axis));
  auto concat_op = make_internal_op<concat>("concat", op.location);
  concat_op->axis = static_cast<int64_t>(axis);
  concat_op->set_input("input0", first);
  concat_op->set_input("input1", second);
  concat_op->set_output("output", result);
  op.owner->add(std::move(concat_op));
  return result;
}

// Adds an operation that copies the columns of `output` out of `fused_output`, from `first_column` on. All other
// dimensions are copied completely, from `begin` to `end`. The masks could override these bounds or remove dimensions,
// so they are 0. The `kind` of an operation is its operator, and `type` is only a name for messages and dumps.
void add_column_slice(const Operation& op, const std::string& family, Tensor* fused_output, int64_t first_column,
                      Tensor* output) {
  const size_t rank = output->rank();
  auto slice_op = std::make_unique<slice>();
  slice_op->kind = "slice";
  slice_op->type = family + "_output_slice." + op.kind;
  slice_op->location = op.location;
  slice_op->begin.assign(rank, 0);
  slice_op->begin.back() = first_column;
  slice_op->end.assign(output->shape.begin(), output->shape.end());
  slice_op->end.back() = first_column + output->shape.back();
  slice_op->stride.assign(rank, 1);
  slice_op->begin_mask.assign(rank, 0);
  slice_op->end_mask.assign(rank, 0);
  slice_op->squeeze_mask.assign(rank, 0);
  slice_op->set_input("input", fused_output);
  slice_op->set_output("output", output);
  fused_output->owner->add(std::move(slice_op));
}

}  // namespace

bool is_sibling_fusion_faster(const Tensor& weights, const Tensor& other_weights) {
  constexpr int64_t max_bytes = 1 << 24;
  return weights.data_size_in_bytes() + other_weights.data_size_in_bytes() <= max_bytes;
}

bool has_unshared_dependency(const Operation& op, std::string_view shared_input, const Operation& other) {
  return std::ranges::any_of(op.inputs(), [&](const auto& input) {
    return input.first != shared_input && !input.second->is_constant() &&
           has_path(other.output("output"), input.second);
  });
}

bool has_static_unshared_inputs(const Operation& op, std::string_view shared_input) {
  return std::ranges::none_of(op.inputs(), [&](const auto& input) {
    return input.first != shared_input && input.second->has_dynamic_shape();
  });
}

// Makes `op` compute the columns of `other`, too, and removes `other`. Both are products with the same operand x: x * A
// and x * B become x * [A B]. Slice operations copy the columns of the result to the two original outputs. `axis` is
// the dimension of the weights that belongs to these columns.
void fuse_siblings(Operation& op, Operation& other, size_t axis, const product_names& names) {
  const auto make_tensor_name = [&](const char* operand_label, const Tensor* a, const Tensor* b) {
    return names.family + "_concat_" + operand_label + "(" + a->name() + ", " + b->name() + ")";
  };
  const auto concatenate_inputs = [&](const char* input_name, const char* operand_label, size_t concat_axis) {
    Tensor *own_input = op.input(input_name), *other_input = other.input(input_name);
    std::string name = make_tensor_name(operand_label, own_input, other_input);
    op.set_input(input_name, concatenate_tensors(op, std::move(name), own_input, other_input, concat_axis));
  };
  concatenate_inputs(names.weights, names.weights_label, axis);
  if (const Tensor* bias = op.find_input("bias")) concatenate_inputs("bias", "bias", bias->rank() - 1);

  Tensor *own_output = op.output("output"), *other_output = other.output("output");
  const size_t column_axis = own_output->rank() - 1;
  Tensor* fused_output = add_tensor_like(*op.owner, *own_output, make_tensor_name("output", own_output, other_output));
  fused_output->set_shape(concatenate_shapes(*own_output, *other_output, column_axis));
  op.set_output("output", fused_output);
  op.owner->discard_operation(&other);                   // `other` is only freed when the current pass ends
  constexpr int64_t own_first_column = 0;
  const int64_t other_first_column = own_output->shape.back();
  add_column_slice(op, names.family, fused_output, own_first_column, own_output);
  add_column_slice(other, names.family, fused_output, other_first_column, other_output);
}

}  // namespace velt::graph_compiler::op
