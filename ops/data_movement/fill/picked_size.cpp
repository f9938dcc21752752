#include "ops/data_movement/fill/picked_size.h"

#include "ops/data_movement/indexed/indexed_op.h"
#include "ops/data_movement/shape_op.h"

namespace velt::graph_compiler {

std::optional<picked_size> find_picked_size(const Subgraph& block, const Tensor* value) {
  if (storage_root(value)->is_function_input) return std::nullopt;
  const auto* picked = dynamic_cast<const op::gather*>(block.sole_producer_of(value));
  // Indices outside are read as the default has it.
  if (!picked || picked->form == index_form::tuples || picked->check != index_check::unspecified) return std::nullopt;
  Tensor* index = picked->input("indices");
  if (index->data_type != VELTDataTypeInt32 || index->num_elements() != 1) return std::nullopt;
  const auto* shape = dynamic_cast<const op::shape*>(block.sole_producer_of(picked->input("input")));
  return shape ? std::optional(picked_size{shape->input("input"), index}) : std::nullopt;
}

}  // namespace velt::graph_compiler
