// No-ops that link a view to the tensor whose memory the view shares. Without them, the compiler wouldn't know that an
// operation that writes one of the two tensors must run before operations that read the other.
#pragma once

#include "foundation/small_vector.h"
#include "graph/compiler/operation.h"

namespace velt::graph_compiler {

namespace op {

// Tells the compiler that the tensor "output" is a view of the tensor "input". Does nothing at run time.
class alias_view_of : public nop {
 public:
  std::string to_string() const override;
};

// Tells the compiler that the tensor "input" is a view of the tensor "output". Does nothing at run time.
class alias_target_of : public nop {
 public:
  std::string to_string() const override;
};

}  // namespace op

// Inserts a no-op that links `view` to `target`, the tensor whose memory the view shares. If `view_is_output`, data is
// written to the target and read through the view. Otherwise, data is written through the view and read from the
// target. Messages name the location of `origin` in the model.
Operation* insert_alias_op(const Operation& origin, Tensor* target, Tensor* view, bool view_is_output);

// Returns the outputs of an operation and, if it is an `alias_target_of`, the view of its output. All producers of these
// tensors write the same memory, so they must run in the same partition (see partition.cpp in frontend/passes/).
small_vector<Tensor*, 4> find_written_tensors(const Operation& op);

}  // namespace velt::graph_compiler
