#include "graph/runtime/shape_routines.h"

#include "graph/runtime/shapes.h"

#include <algorithm>

namespace velt {

int deduce_same_shape(const ShapeCall& call) {
  propagate_dynamic_sizes(call.context, call.input(), call.output());
  return 0;
}

int deduce_leading_dimension(const ShapeCall& call) {
  if (call.op.input_count == 0 || call.input().rank == 0) return -1;
  const int64_t size = get_tensor_sizes(call.context, call.input())[0];
  for (size_t i = 0; i < call.op.output_count; ++i)
    if (call.output(i).rank) call.output_sizes(i).set_if_dynamic(0, size);
  return 0;
}

int deduce_broadcast_shape(const ShapeCall& call) {
  SizeWriter sizes = call.output_sizes();
  for (size_t k = 0; k < sizes.rank(); ++k) {
    // Shapes are aligned at the innermost dimension. The output size is unknown if any input size is unknown, 0 if any
    // input size is 0, and otherwise the largest input size.
    int64_t size = 0;
    bool is_empty = false, is_unknown = false;
    for (size_t i = 0; i < call.op.input_count; ++i) {
      const IR::SerializedTensor& input = call.input(i);
      if (k + input.rank < sizes.rank()) continue;
      const int64_t input_size = get_tensor_sizes(call.context, input)[k + input.rank - sizes.rank()];
      is_empty |= input_size == 0;
      is_unknown |= input_size < 0;
      size = std::max(size, input_size);
    }
    sizes.set_if_dynamic(k, is_unknown ? IR::dynamic_size : is_empty ? 0 : size);
  }
  return 0;
}

QEF::shape input_sizes(const ShapeCall& call, size_t input) {
  const TensorShape shape = get_tensor_shape(call.context, call.input(input));
  return QEF::shape::of(std::span(shape.sizes, shape.rank));
}

int write_output_shape(const ShapeCall& call, const std::string& error_text, const QEF::shape& inferred_shape,
                       size_t output) {
  // Contradictions aren't errors as long as the sizes are estimates or upper bounds. The actual sizes are checked when
  // the operation is executed.
  const auto reject_shape = [&](const char* reason) {
    return call.is_estimating_sizes() ? mark_sizes_unknown(call, output) : call.fail(error, reason);
  };
  if (!error_text.empty()) return reject_shape(error_text.c_str());
  bool matches_declared_shape;
  {
    SizeWriter sizes = call.output_sizes(output);
    matches_declared_shape = inferred_shape.rank == sizes.rank();
    for (size_t k = 0; matches_declared_shape && k < sizes.rank(); ++k) {
      sizes.set_if_dynamic(k, inferred_shape[k] < 0 ? IR::dynamic_size : inferred_shape[k]);
      matches_declared_shape = inferred_shape[k] < 0 || sizes[k] == inferred_shape[k];
    }
  }
  return matches_declared_shape ? 0 : reject_shape("the result has another shape than the model says");
}

int mark_sizes_unknown(const ShapeCall& call, size_t output) {
  SizeWriter sizes = call.output_sizes(output);
  for (size_t k = 0; k < sizes.rank(); ++k) sizes.set_if_dynamic(k, IR::dynamic_size);
  return 2;
}

}  // namespace velt
