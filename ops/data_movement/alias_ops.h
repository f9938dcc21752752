// Markers of shared memory. They write no record; they keep the order between those who write the memory under one
// name and those who read it under the other.
#pragma once

#include "graph/compiler/operation.h"

namespace velt::graph_compiler {

namespace op {

// "output" is a view of "input".
class alias_view_of : public nop {
 public:
  std::string to_string() const override;
};

// "input" is a view of "output".
class alias_target_of : public nop {
 public:
  std::string to_string() const override;
};

}  // namespace op

// Marks that `view` lies in `target` because `proposer` allows it; `view_is_output` says which marker it takes.
Operation* insert_alias_op(const Operation& proposer, Tensor* target, Tensor* view, bool view_is_output);

}  // namespace velt::graph_compiler
