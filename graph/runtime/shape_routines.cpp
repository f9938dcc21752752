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
    if (call.output(i).rank) call.sizes(i).set(0, size);
  return 0;
}

int deduce_broadcast_shape(const ShapeCall& call) {
  OutputSizes sizes = call.sizes();
  for (size_t k = 0; k < sizes.rank(); ++k) {
    // Dimensions are aligned at the last one. A size that is there and 0 makes the result empty; an unknown one
    // leaves it unknown.
    int64_t size = 0;
    bool is_empty = false, is_unknown = false;
    for (size_t i = 0; i < call.op.input_count; ++i) {
      const IR::SerializedTensor& input = call.input(i);
      if (k + input.rank < sizes.rank()) continue;
      const int64_t given = get_tensor_sizes(call.context, input)[k + input.rank - sizes.rank()];
      is_empty |= given == 0;
      is_unknown |= given < 0;
      size = std::max(size, given);
    }
    sizes.set(k, is_unknown ? IR::dynamic_size : is_empty ? 0 : size);
  }
  return 0;
}

QEF::shape input_sizes(const ShapeCall& call, size_t input) {
  const TensorShape shape = get_tensor_shape(call.context, call.input(input));
  return QEF::shape::of(std::span(shape.sizes, shape.rank));
}

int write_sizes(const ShapeCall& call, const std::string& complaint, const QEF::shape& result, size_t output) {
  // Upper bounds need not fit each other. The sizes themselves are compared when the operation runs.
  const auto refuse = [&](const char* why) {
    return call.is_estimate() ? leave_unknown(call, output) : call.fail(error, why);
  };
  if (!complaint.empty()) return refuse(complaint.c_str());
  bool fits;
  {
    OutputSizes sizes = call.sizes(output);
    fits = result.rank == sizes.rank();
    for (size_t k = 0; fits && k < sizes.rank(); ++k) {
      sizes.set(k, result[k] < 0 ? IR::dynamic_size : result[k]);
      fits = result[k] < 0 || sizes[k] == result[k];
    }
  }
  return fits ? 0 : refuse("the result has another shape than the model says");
}

int leave_unknown(const ShapeCall& call, size_t output) {
  OutputSizes sizes = call.sizes(output);
  for (size_t k = 0; k < sizes.rank(); ++k) sizes.set(k, IR::dynamic_size);
  return 2;
}

}  // namespace velt
