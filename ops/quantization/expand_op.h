// Operations that decompress palettized and sparse weights.
#pragma once

#include "graph/compiler/operation.h"

namespace velt::graph_compiler::op {

// Replaces the indices in "input" by entries of the lookup table "lut". There is one table for all indices, or one for
// each block of indices. An entry may be a vector, whose elements are adjacent along the last dimension of "output".
class block_depalettize : public Operation {
 public:
  // `clone_decompression` must copy each of the following members.

  // Number of indices along each dimension that share a lookup table. If there is a single table, this is the shape of
  // the output.
  std::vector<uint64_t> block_sizes;
  int64_t vector_axis = -1;                      // -1 if the model states no axis, so that table entries are scalars

  std::string to_string() const override;
  bool can_use_view(const Tensor&, const Tensor&) const override { return false; }
  int validate() override;
  bool decompresses_weights() const override { return true; }
  std::unique_ptr<Operation> clone_decompression() const override;
  bool can_constexpr_replace() const override { return true; }
  std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> constexpr_replace_op() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;

 private:
  uint64_t index_bits() const;
  int check_single_table();                      // validates the operands if there is a single lookup table
  int check_block_tables();
};

// Expands sparse weights: writes the next value of "nonzero_data" for each 1 in the bitmap "mask", and 0 for each 0.
// All operands must be constant.
class sparse_to_dense : public Operation {
 public:
  std::string to_string() const override;
  bool can_use_view(const Tensor&, const Tensor&) const override { return false; }
  int validate() override;
  bool can_constexpr_replace() const override { return true; }
  bool must_constexpr_replace() const override;
  std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> constexpr_replace_op() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;
};

}  // namespace velt::graph_compiler::op
