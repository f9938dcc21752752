// Shape inference at run time for copies, casts, permutations, reshapes and concatenations, and functions that set the
// strides and offsets of views at run time.
#pragma once

#include "graph/ir/kernel_info.h"
#include "graph/runtime/op_call.h"

namespace velt {

int deduce_copy_shape(const ShapeCall& call);
int deduce_cast_shape(const ShapeCall& call);
int deduce_copy_alias_shape(const ShapeCall& call);
int deduce_permute_shape(const ShapeCall& call);
int deduce_reshape_shape(const ShapeCall& call);
int deduce_reshape_alias_shape(const ShapeCall& call);
int deduce_reshape_like_shape(const ShapeCall& call);
int deduce_flatten2d_shape(const ShapeCall& call);
int deduce_concat_shape(const ShapeCall& call);
int deduce_stack_shape(const ShapeCall& call);
int deduce_sliding_windows_shape(const ShapeCall& call);

// These two operations compute the shape of a reshaped or concatenated tensor when a graph runs, and write it to an
// int32 vector. Their inputs are the shapes of the operands, which are int32 vectors, too.
int execute_shape_deduce_reshape_op(const OpCall& call);
int execute_shape_deduce_concat_op(const OpCall& call);

// Sets the strides and the start of the view `tensor`, which shares the memory of another tensor. The strides are those
// of `layout`, and the start is `offset` elements after the start of the other tensor. The sizes of the view must be
// final. Returns 0 on success, and -1 if the view would exceed the other tensor.
int set_view_layout(const ShapeCall& call, const IR::SerializedTensor& tensor, const view& layout, ptrdiff_t offset);

// Whether `tensor` is a view of `target` whose strides and offset can be set at run time. Operations that create views
// instead of copying require this.
bool is_view_of(const Operands& operands, const IR::SerializedTensor& tensor, const IR::SerializedTensor& target);
enum class created_view { output_of_first_input, second_input_of_output };
// Returns the table entry of an operation that creates a view instead of copying.
template <class Params, created_view created = created_view::output_of_first_input>
constexpr KernelInfo alias_kernel(KernelName name, OperandLimits operand_limits,
                                  int (*deduce_shape)(const ShapeCall&)) {
  KernelInfo kernel_info = kernel<Params>(name, operand_limits, [](const OpCall&) { return 0; }, deduce_shape);
  kernel_info.verify = [](const Operands& operands) {
    return is_valid_operation(op_params<Params>(operands.graph, operands.op), operands) &&
           (created == created_view::second_input_of_output
                ? is_view_of(operands, operands.input(1), operands.output())
                : is_view_of(operands, operands.output(), operands.input()));
  };
  kernel_info.is_alias = true;
  return kernel_info;
}

}  // namespace velt
