// Operations that connect two tensors that share memory. They do nothing at run time, but make the compiler order the
// operation that writes one tensor before those that read the other.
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

// Inserts the operation that connects `view` to `target`, the tensor whose memory it shares. If `view_is_output`, the
// view reads what the target holds, otherwise the target receives what is written to the view. Messages give the
// location of `origin` in the model.
Operation* insert_alias_op(const Operation& origin, Tensor* target, Tensor* view, bool view_is_output);

}  // namespace velt::graph_compiler
