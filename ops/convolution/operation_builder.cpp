#include "ops/convolution/operation_builder.h"

#include "ops/data_movement/slice/slice_op.h"

namespace velt::graph_compiler::op {

Tensor* operation_builder::add_part(Tensor* from, std::span<const taken> dimensions, std::string name) {
  auto part = std::make_unique<slice>();
  size_list shape = from->shape;
  for (size_t k = 0; k < dimensions.size(); ++k) {
    const auto [begin, end, step] = dimensions[k];
    part->begin.push_back(begin);
    part->end.push_back(end);
    part->stride.push_back(step);
    part->begin_mask.push_back(0);
    part->end_mask.push_back(end == 0);
    part->squeeze_mask.push_back(0);
    const bool is_whole = begin == 0 && end == 0 && step == 1;
    if (shape[k] >= 0) shape[k] = ((end > 0 ? end : shape[k] + end) - begin - 1) / step + 1;
    else if (!is_whole) shape[k] = IR::dynamic_size;
  }
  part->set_input("input", from);
  part->normalize_bounds();
  return add(std::move(part), "slice", *from, std::move(shape), std::move(name));
}

}  // namespace velt::graph_compiler::op
