// Shape functions that several families of operations use, and helpers to write others.
#pragma once

#include "graph/runtime/op_call.h"

#include <velt/qef/shape.h>

#include <string>

namespace velt {

// Sets the shape of the output to that of the first input.
int deduce_same_shape(const ShapeCall& call);

// Sets the first size of every output to that of the first input. The other sizes are static.
int deduce_leading_dimension(const ShapeCall& call);

// Sets the shape of the output to the broadcast shape of all inputs.
int deduce_broadcast_shape(const ShapeCall& call);

// --- Helpers for operations whose shapes are deduced by a function in `QEF::shape_rules` ---

inline QEF::shape shape_of(const view& tensor) { return QEF::shape::of(std::span(tensor.size, tensor.rank)); }

// Returns the sizes of an input. For dynamic dimensions, these are the sizes that were deduced or set last.
QEF::shape input_sizes(const ShapeCall& call, size_t input = 0);

// Writes an inferred shape to the dynamic sizes of an output, and compares it with the static ones. Returns 0 on
// success. If `error_text` isn't empty or a size differs, logs an error and returns -1. If the shape is only an
// estimate, marks the output sizes as unknown instead, and returns `shapes_incomplete`.
int write_output_shape(const ShapeCall& call, const std::string& error_text, const QEF::shape& inferred_shape,
                       size_t output = 0);
inline constexpr char no_error[] = "";       // for shapes that aren't inferred by a function that returns errors
// Calls `infer_shape`, a function of `QEF::shape_rules`, with these arguments, and writes the inferred shape to the
// first output.
template <class Rule, class... Arguments>
int infer_output_shape(const ShapeCall& call, Rule infer_shape, const Arguments&... arguments) {
  QEF::shape inferred_shape;
  const std::string error_text = infer_shape(arguments..., inferred_shape);
  return write_output_shape(call, error_text, inferred_shape);
}

// Marks the dynamic sizes of an output as unknown until the operation is executed. Returns `shapes_incomplete`.
int mark_sizes_unknown(const ShapeCall& call, size_t output = 0);

}  // namespace velt
