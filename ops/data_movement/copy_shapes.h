// Shapes at run time of operations that move whole tensors, and the places of tensors that are views of others.
#pragma once

#include "graph/ir/kernel_row.h"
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

// Executors that compute the shape of a result from the shapes of the operands, as int32 vectors.
int execute_shape_deduce_reshape_op(const OpCall& call);
int execute_shape_deduce_concat_op(const OpCall& call);

// Gives a view, whose sizes are final, the strides of `seen` and a first element that lies `offset` elements behind
// that of the tensor it looks into. 0, or -1 when it would leave that tensor.
int place_view(const ShapeCall& call, const IR::SerializedTensor& tensor, const view& seen, ptrdiff_t offset);

// Where an operation moves nothing, the run places one of its operands inside another: it has to be a view of that,
// with a description that can be written.
bool is_placed_in(const Operands& operands, const IR::SerializedTensor& tensor, const IR::SerializedTensor& target);
// The row of such an operation: the output lies in the first input, or the second input in the output.
template <class Record, bool places_input = false>
constexpr KernelRow alias(KernelName name, uint8_t inputs, int (*shapes)(const ShapeCall&)) {
  KernelRow row = kernel<Record>(name, 1, inputs, [](const OpCall&) { return 0; }, shapes);
  row.verify = [](const Operands& operands) {
    return verify(op_params<Record>(operands.graph, operands.op), operands) &&
           (places_input ? is_placed_in(operands, operands.input(1), operands.output())
                         : is_placed_in(operands, operands.output(), operands.input()));
  };
  row.is_alias = true;
  return row;
}

}  // namespace velt
