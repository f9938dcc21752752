// Two tensors joined, and a part of the result, in one operation.
#pragma once

#include "graph/compiler/operation.h"

namespace velt::graph_compiler::op {

class concat;
class slice;

// "concat_output" is "input0" and "input1" behind each other along the last dimension; "slice_output" takes
// neighbouring elements of every row of it.
class concat_and_slice : public Operation {
 public:
  int64_t axis = 0;
  int64_t slice_count0 = 0, slice_start0 = 0;    // elements of the slice's rows that come from "input0"
  int64_t slice_count1 = 0, slice_start1 = 0;    // and from "input1"

  // Does the work of both operations, which stay as they are; nothing unless the slice cuts the rows of the concat's
  // result alone, and only them.
  static std::unique_ptr<concat_and_slice> make(const concat& joined, const slice& part);

  std::string to_string() const override;
  int validate() override;
  bool can_use_view(const Tensor&, const Tensor&) const override { return false; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

}  // namespace velt::graph_compiler::op
