#include "ops/data_movement/fill/picked_size.h"

#include "ops/data_movement/indexed/indexed_op.h"
#include "ops/data_movement/shape_op.h"

namespace velt::graph_compiler {

// Finds out if `value` is a size of a tensor, which the model computes as gather(shape(tensor), index). Returns the
// tensor and the index, or nullopt for other values.
std::optional<shape_element> find_shape_element(const Subgraph& block, const Tensor* value) {
  if (storage_root(value)->is_function_input) return std::nullopt;
  const auto* gather_op = dynamic_cast<const op::gather*>(block.find_sole_producer(value));
  // The caller replaces the `gather` by an operation that reads the size directly, and treats indices that are out of
  // range like a `gather` without an index check. So other gathers can't be replaced.
  const bool is_replaceable =
      gather_op && gather_op->form != index_form::tuples && gather_op->check == index_check::unspecified;
  if (!is_replaceable) return std::nullopt;
  Tensor* index = gather_op->input("indices");
  if (index->data_type != VELTDataTypeInt32 || index->num_elements() != 1) return std::nullopt;
  const auto* shape_op = dynamic_cast<const op::shape*>(block.find_sole_producer(gather_op->input("input")));
  if (!shape_op) return std::nullopt;
  return shape_element{.tensor = shape_op->input("input"), .index = index};
}

}  // namespace velt::graph_compiler
