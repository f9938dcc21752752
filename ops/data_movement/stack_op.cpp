#include "ops/data_movement/stack_op.h"

#include "graph/compiler/shape_check.h"
#include "graph/compiler/subgraph.h"
#include "ops/data_movement/concat_op.h"
#include "ops/data_movement/static_copy.h"
#include "qef/shape_rules.h"

namespace velt::graph_compiler::op {

std::string stack::to_string() const { return describe_concatenation(*this, "stack", axis); }

// Checks that all inputs have the output's type and equal shapes, and that the output has one more dimension, `axis`.
// Returns 0, or logs an error and returns 1.
int stack::validate() {
  const Tensor* out = output("output");
  if (!is_floating(out->data_type) && !is_one_of(out->data_type, {VELTDataTypeInt32, VELTDataTypeBoolean}))
    return reject(*this, unsupported, "stack op only supports bool, int32, fp32, bf16, fp16");
  std::vector<QEF::shape> shapes;
  for (const auto& [name, input] : inputs()) {
    const Tensor* first_input = inputs().begin()->second;
    if (input->rank() != first_input->rank())
      return reject(*this, error, "stack requires for all input tensors to match in shapes");
    if (input->data_type != out->data_type)
      return reject(*this, error, "stack requires for input and output data types to match");
    shapes.push_back(shape_of(*input));
  }
  return infer_and_check_shape(*this, *out, QEF::shape_rules::stack, shapes, axis);
}

// Uses the number in the name of the input as its index along `axis`. This number stays valid after other inputs were
// removed.
stack::output_slice stack::find_output_slice(std::string_view input) const {
  output_slice result{view_of(*output("output")), 0};
  result.offset = select_index(result.layout, size_t(axis), concat::input_index(input));
  return result;
}

AliasDirection stack::alias_direction() const {
  return !output("output")->has_dynamic_shape() && can_alias_inputs(*this) ? inputs_in_output : no_sharing;
}

std::unique_ptr<TensorView> stack::make_alias_view(Tensor* tensor, Tensor* target) {
  const output_slice slice = find_output_slice(find_input_name(*this, tensor));
  auto view = TensorView::make_view_of(*tensor, target);
  view->strides = size_list(slice.layout.stride, slice.layout.stride + slice.layout.rank);
  view->byte_offset += uint64_t(slice.offset) * element_bytes(tensor->data_type);
  return view;
}

void stack::commit_alias(Tensor* tensor, Tensor*, TensorView*) {
  remove_input(std::string(find_input_name(*this, tensor)));
  if (inputs().empty()) owner->discard_operation(this);
}

// Adds the stack to the serialized graph. If all shapes are known, there is a copy for each input, to its slice of the
// output. Otherwise, a single operation finds the slices at run time.
int stack::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) {
  if (has_dynamic_operand(*this)) {
    IR::gen::Operation call = make_kernel_call(*this, ir_tensors, KERNEL_COPY_STACK_DYNAMIC);
    call.set_parameters(velt_graph_stack_params{.single_thread = has_single_thread_option(*this),
                                                .padding = {},
                                                .axis = uint64_t(axis),
                                                .input_count = inputs().size()});
    builder.add_operation(std::move(call));
    return 0;
  }
  for (const auto& [name, input] : inputs()) {
    const output_slice slice = find_output_slice(name);
    emit_copy_into_output(builder, *this, ir_tensors, unit, *input, slice.layout, slice.offset);
  }
  return 0;
}

}  // namespace velt::graph_compiler::op
