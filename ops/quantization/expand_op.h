// Weights that a model stores in fewer elements: palettes and bitmaps.
#pragma once

#include "graph/compiler/operation.h"

namespace velt::graph_compiler::op {

// "output" = the entries of "lut" at the indices "input". There is one table, or one for each block of indices;
// an entry may be a vector, which lies along the last dimension of the output.
class block_depalettize : public Operation {
 public:
  std::vector<uint64_t> block_sizes;  // indices along each dimension; of the output where one table serves all
  int64_t vector_axis = -1;                      // none

  std::string to_string() const override;
  bool can_use_view(const Tensor&, const Tensor&) const override { return false; }
  int validate() override;
  bool restores_weights() const override { return true; }
  std::unique_ptr<Operation> restore_again() const override;
  bool can_constexpr_replace() const override { return true; }
  std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> constexpr_replace_op() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;

 private:
  uint64_t index_bits() const;
  int check_stream();                            // for one table
  int check_blocks();
};

// "output" = the values "nonzero_data" in their order where the bits of "mask" are set, and else 0. All are constants.
class sparse_to_dense : public Operation {
 public:
  std::string to_string() const override;
  bool can_use_view(const Tensor&, const Tensor&) const override { return false; }
  int validate() override;
  bool can_constexpr_replace() const override { return true; }
  bool must_constexpr_replace() const override;
  std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> constexpr_replace_op() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

}  // namespace velt::graph_compiler::op
