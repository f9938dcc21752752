#include "ops/convolution/operation_builder.h"

#include "ops/data_movement/slice/slice_op.h"

namespace velt::graph_compiler::op {

// Adds an operation that selects a range of each dimension, and returns its output. In each range, `begin` is an index
// in the dimension, `end` is the index after the last element, or 0 or less to count from the end of the dimension, and
// `step` is positive. In the masks of the operation, 1 means that a range starts at the first element (`begin_mask`) or
// reaches the end (`end_mask`), or that the dimension is removed (`squeeze_mask`).
Tensor* operation_builder::add_slice(Tensor* in, std::span<const slice_range> dimensions, std::string name) {
  auto slice_op = std::make_unique<slice>();
  size_list shape = in->shape;
  for (size_t k = 0; k < dimensions.size(); ++k) {
    const auto [begin, end, step] = dimensions[k];
    const bool reaches_end = end == 0;
    slice_op->begin.push_back(begin);
    slice_op->end.push_back(end);
    slice_op->stride.push_back(step);
    slice_op->begin_mask.push_back(0);
    slice_op->end_mask.push_back(reaches_end ? 1 : 0);
    slice_op->squeeze_mask.push_back(0);
    const bool keeps_dimension = begin == 0 && reaches_end && step == 1;
    if (keeps_dimension) continue;
    if (shape[k] < 0) {
      shape[k] = IR::dynamic_size;
      continue;
    }
    const int64_t absolute_end = end > 0 ? end : shape[k] + end;
    shape[k] = (absolute_end - begin - 1) / step + 1;
  }
  slice_op->set_input("input", in);
  slice_op->normalize_bounds();
  return add(std::move(slice_op), "slice", *in, std::move(shape), std::move(name));
}

}  // namespace velt::graph_compiler::op
