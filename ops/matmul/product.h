// What the families of matrix products share at run time: operands as views, shapes, and the types that they take.
#pragma once

#include "graph/ir/kernel_row.h"
#include "graph/runtime/op_call.h"
#include "foundation/view.h"
#include "platform/qef/shape.h"

#include <initializer_list>

namespace velt {

// The operands in their order, with data unless the first one is empty; those that the call lacks stay as they are.
// False when one has an unknown size or no data.
bool load(const OpCall& call, std::initializer_list<view*> operands);

// A matrix of two dimensions; `from` supplies type and data.
view matrix(const view& from, size_t rows, size_t columns, ptrdiff_t row_stride, ptrdiff_t column_stride);

// Shapes for a shape routine: what an input has now, and what the output gets.
QEF::shape current_shape(const ShapeCall& call, size_t input);
int write_shape(const ShapeCall& call, const QEF::shape& shape);

// For `verify`: whether output 0 and the inputs are of fp32, fp16 or bf16, and input 2, a bias, is a vector.
bool all_floating(const Operands& operands);

}  // namespace velt
