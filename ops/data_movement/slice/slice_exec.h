// Executors and shape routines of slices: taken from a tensor, and replaced in one.
#pragma once

#include "graph/runtime/op_call.h"

namespace velt {

int execute_slice_by_index_dynamic_op(const OpCall& call);
int execute_slice_by_size_dynamic_op(const OpCall& call);

int execute_slice_expr_op(const OpCall& call);

int execute_slice_update_op(const OpCall& call);
int execute_slice_update_dynamic_op(const OpCall& call);

int execute_slice_grad_op(const OpCall& call);
int execute_slice_by_index_grad_dynamic_op(const OpCall& call);
int execute_slice_by_size_grad_dynamic_op(const OpCall& call);

// One run of elements anywhere in the output, the rest as it is: between the bounds in two inputs, or those of an
// expression.
int execute_append_slice_between_op(const OpCall& call);
int execute_append_slice_korv_op(const OpCall& call);

int deduce_slice_expr_shape(const ShapeCall& call);
int deduce_slice_grad_shape(const ShapeCall& call);
int deduce_slice_by_index_shape(const ShapeCall& call);
int deduce_slice_by_index_alias_shape(const ShapeCall& call);
int deduce_slice_by_size_shape(const ShapeCall& call);
int deduce_slice_by_size_alias_shape(const ShapeCall& call);

int deduce_slice_update_alias_shape(const ShapeCall& call);      // places the update in the output

}  // namespace velt
