// An operation that concatenates two tensors, and also returns a slice of the result. It replaces a `concat` and a
// `slice`.
#pragma once

#include "graph/compiler/operation.h"

namespace velt::graph_compiler::op {

class concat;
class slice;

// Concatenates "input0" and "input1" along the last dimension, and writes the result to "concat_output". Also copies a
// range of the last dimension of this result to "slice_output".
class concat_and_slice : public Operation {
 public:
  int64_t axis = 0;
  // The ranges that the slice selects in each row of "input0" and of "input1". `slice_start1` is an index in a row of
  // "input1", not in the concatenated row.
  int64_t slice_count0 = 0, slice_start0 = 0;
  int64_t slice_count1 = 0, slice_start1 = 0;

  // Returns an operation that can replace `concat_op` and `slice_op`, which aren't changed. Returns null if `slice_op`
  // isn't a slice of the concatenated tensor that selects a range of the last dimension and all elements of the others.
  static std::unique_ptr<concat_and_slice> make(const concat& concat_op, const slice& slice_op);

  std::string to_string() const override;
  int validate() override;
  bool can_use_view(const Tensor&, const Tensor&) const override { return false; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;
};

}  // namespace velt::graph_compiler::op
