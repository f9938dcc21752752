// Two tensors that share memory are connected by one of these operations. It does nothing when the graph runs, but the
// compiler sees by it that whoever writes one tensor has to come before those who read the other.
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

// Connects `view` to the tensor `target` in whose memory it lies. The view reads what the target holds when
// `view_is_output`, else it is written there. Messages name the place of `proposer` in the model.
Operation* insert_alias_op(const Operation& proposer, Tensor* target, Tensor* view, bool view_is_output);

}  // namespace velt::graph_compiler
