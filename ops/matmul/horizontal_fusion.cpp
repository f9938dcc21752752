#include "ops/matmul/horizontal_fusion.h"

#include "graph/compiler/rewrite.h"
#include "ops/data_movement/concat_op.h"
#include "ops/data_movement/slice/slice_op.h"
#include "ops/data_movement/static_copy.h"

namespace velt::graph_compiler::op {
namespace {

// Returns the concatenation of two tensors. Two constants result in a constant, because constant folding skips concat
// operations in loops. Otherwise adds a concat operation.
Tensor* concatenate_tensors(const Operation& op, std::string name, Tensor* first, Tensor* second, size_t axis) {
  size_list shape = first->shape;
  shape[axis] += second->shape[axis];
  if (first->is_constant() && second->is_constant()) {
    auto result = std::make_unique<TensorConstant>(*first);
    result->set_name(std::move(name));
    result->set_shape(std::move(shape));
    const auto make_copy = [&](const Tensor& source, int64_t first_index) {
      view target = view_of(*result);
      target.size[axis] = static_cast<size_t>(source.shape[axis]);
      return constant_copy{&static_cast<const TensorConstant&>(source), plan_static_copy(target, view_of(source)),
                           first_index * result->strides[axis]};
    };
    set_copy_generator(*result, {make_copy(*first, 0), make_copy(*second, first->shape[axis])});
    return op.owner->add_tensor(std::move(result));
  }
  Tensor* result = add_tensor_like(*op.owner, *first, std::move(name));
  result->set_shape(std::move(shape));
  auto concat_op = make_internal_op<concat>("concat", op.location);
  concat_op->axis = static_cast<int64_t>(axis);
  concat_op->set_input("input0", first);
  concat_op->set_input("input1", second);
  concat_op->set_output("output", result);
  op.owner->add(std::move(concat_op));
  return result;
}

// Adds an operation that copies the columns of `output` out of `fused_output`, from `first_column` on.
void add_column_slice(const Operation& op, const std::string& family, Tensor* fused_output, int64_t first_column,
                      Tensor* output) {
  auto slice_op = std::make_unique<slice>();
  slice_op->kind = "slice";
  slice_op->type = family + "_output_slice." + op.kind;
  slice_op->location = op.location;
  slice_op->begin.assign(output->rank(), 0);
  slice_op->end.assign(output->shape.begin(), output->shape.end());
  slice_op->stride.assign(output->rank(), 1);
  slice_op->begin_mask = slice_op->end_mask = slice_op->squeeze_mask = slice::int_list(output->rank(), 0);
  slice_op->begin.back() = first_column;
  slice_op->end.back() = first_column + output->shape.back();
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

void fuse_siblings(Operation& op, Operation& other, size_t axis, const product_names& names) {
  const auto make_tensor_name = [&](const char* operand_label, const Tensor* a, const Tensor* b) {
    return names.family + "_concat_" + operand_label + "(" + a->name() + ", " + b->name() + ")";
  };
  const auto concatenate_inputs = [&](const char* input_name, const char* operand_label, size_t concat_axis) {
    Tensor *own_input = op.input(input_name), *other_input = other.input(input_name);
    op.set_input(input_name, concatenate_tensors(op, make_tensor_name(operand_label, own_input, other_input), own_input,
                                                 other_input, concat_axis));
  };
  concatenate_inputs(names.weights, names.weights_label, axis);
  if (const Tensor* bias = op.find_input("bias")) concatenate_inputs("bias", "bias", bias->rank() - 1);
  Tensor *own_output = op.output("output"), *other_output = other.output("output");
  Tensor* fused_output = add_tensor_like(*op.owner, *own_output, make_tensor_name("output", own_output, other_output));
  size_list shape = own_output->shape;
  shape.back() += other_output->shape.back();
  fused_output->set_shape(std::move(shape));
  op.set_output("output", fused_output);
  op.owner->discard_operation(&other);
  add_column_slice(op, names.family, fused_output, 0, own_output);
  add_column_slice(other, names.family, fused_output, own_output->shape.back(), other_output);
}

}  // namespace velt::graph_compiler::op
