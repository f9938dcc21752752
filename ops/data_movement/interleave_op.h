// Copies from and to interleaved layouts: along one dimension, groups of elements are contiguous, and the stride of the
// dimension is the distance between groups.
#pragma once

#include "graph/compiler/operation.h"

namespace velt::graph_compiler::op {

// Copies "input" to "output", if one of them is a buffer or a state with another layout, in which groups of elements
// are contiguous. The optional input "strides" holds the output strides that the model requests. The operation
// overwrites it with the actual strides if one of the requested strides is -1, or if the strides depend on dynamic
// sizes.
class copy_interleave : public Operation {
 public:
  uint64_t row_alignment = 0;                    // alignment of rows that the model requests, in bytes; 0 if none
  static bool is_interleaved(const Tensor& tensor);  // whether groups of elements are contiguous along a dimension

  std::string to_string() const override;
  int validate() override;
  bool forwards_elements() const override { return true; }
  bool can_use_view(const Tensor&, const Tensor&) const override { return true; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;

 private:
  // Returns the group size for each dimension of a tensor in which groups of elements are contiguous. The group size is
  // 1 for all other dimensions.
  static std::vector<uint64_t> interleave_factors(const Tensor& tensor);
};

}  // namespace velt::graph_compiler::op
