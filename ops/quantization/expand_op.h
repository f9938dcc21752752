// Decompresses palettized and sparse weights.
#pragma once

#include "graph/compiler/operation.h"

namespace velt::graph_compiler::op {

// "output" contains the entries of the lookup table "lut" for the indices "input". There is one table, or one for each
// block of indices. An entry may be a vector, whose elements are contiguous in the output.
class block_depalettize : public Operation {
 public:
  // How many indices share a table along each dimension. With a single table, the shape of the output.
  std::vector<uint64_t> block_sizes;
  int64_t vector_axis = -1;                      // -1: entries aren't vectors

  std::string to_string() const override;
  bool can_use_view(const Tensor&, const Tensor&) const override { return false; }
  int validate() override;
  bool decompresses_weights() const override { return true; }
  std::unique_ptr<Operation> clone_decompression() const override;
  bool can_constexpr_replace() const override { return true; }
  std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> constexpr_replace_op() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;

 private:
  uint64_t index_bits() const;
  int check_single_table();                      // if there is a single table
  int check_block_tables();
};

// "output" contains the next value of "nonzero_data" wherever a bit of "mask" is set, and 0 elsewhere. All operands
// must be constant.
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
