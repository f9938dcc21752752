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

// Returns the size of dimension k if the shapes of all inputs are broadcast together. Shapes are aligned at the
// innermost dimension, and the result has `rank` dimensions. For example, the inputs [4, 1] and [3] have the broadcast
// shape [4, 3]. Returns `dynamic_size` if the size is unknown.
static int64_t broadcast_size(const ShapeCall& call, size_t k, size_t rank) {
  int64_t max_size = 0;
  bool is_empty = false;
  for (size_t i = 0; i < call.op.input_count; ++i) {
    const IR::SerializedTensor& input = call.input(i);
    const bool lacks_dimension = k + input.rank < rank;
    if (lacks_dimension) continue;
    const int64_t size = get_tensor_sizes(call.context, input)[k + input.rank - rank];
    if (size < 0) return IR::dynamic_size;
    if (size == 0) is_empty = true;
    max_size = std::max(max_size, size);
  }
  return is_empty ? 0 : max_size;
}

int deduce_broadcast_shape(const ShapeCall& call) {
  SizeWriter sizes = call.output_sizes();
  for (size_t k = 0; k < sizes.rank(); ++k) sizes.set_if_dynamic(k, broadcast_size(call, k, sizes.rank()));
  return 0;
}

QEF::shape input_sizes(const ShapeCall& call, size_t input) {
  const TensorShape shape = get_tensor_shape(call.context, call.input(input));
  return QEF::shape::of(std::span(shape.sizes, shape.rank));
}

// Writes an inferred shape to the dynamic sizes of an output. Returns false if the rank or a static size differs.
static bool write_inferred_sizes(const ShapeCall& call, const QEF::shape& inferred_shape, size_t output) {
  SizeWriter sizes = call.output_sizes(output);
  if (inferred_shape.rank != sizes.rank()) return false;
  for (size_t k = 0; k < sizes.rank(); ++k) {
    const int64_t size = inferred_shape[k];
    const bool is_unknown = size < 0;
    sizes.set_if_dynamic(k, is_unknown ? IR::dynamic_size : size);
    if (!is_unknown && sizes[k] != size) return false;
  }
  return true;
}

int write_output_shape(const ShapeCall& call, const std::string& error_text, const QEF::shape& inferred_shape,
                       size_t output) {
  const char* failure = nullptr;
  if (!error_text.empty()) failure = error_text.c_str();
  else if (!write_inferred_sizes(call, inferred_shape, output))
    failure = "the result has another shape than the model says";
  if (!failure) return 0;
  // Contradictions aren't errors as long as the sizes are estimates or upper bounds. The actual sizes are checked when
  // the operation is executed.
  if (call.is_estimating_sizes()) return mark_sizes_unknown(call, output);
  return call.fail(error, failure);
}

int mark_sizes_unknown(const ShapeCall& call, size_t output) {
  SizeWriter sizes = call.output_sizes(output);
  for (size_t k = 0; k < sizes.rank(); ++k) sizes.set_if_dynamic(k, IR::dynamic_size);
  return shapes_incomplete;
}

}  // namespace velt
