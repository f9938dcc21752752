// Operations that rearrange images between channels, pixels and the batch, or keep a diagonal band of matrices.
#pragma once

#include "graph/compiler/operation.h"
#include "ops/data_movement/pad/shuffle.h"

#include <array>

namespace velt::graph_compiler::op {

class shuffle : public Operation {
 public:
  explicit shuffle(std::string_view name);       // the name of a shuffle_kind

  uint32_t mode;                                 // a shuffle_kind
  std::array<uint64_t, 3> factors{};             // for channels, factors[0], or 0 if the shapes determine it; for
                                                 // batches, the block size of each dimension
  std::vector<int64_t> paddings;                 // for batches: before and after each dimension

  bool has_border() const { return mode == batch_to_space || mode == space_to_batch; }

  std::string to_string() const override;
  int validate() override;
  bool forwards_elements() const override { return true; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

class band_part : public Operation {
 public:
  int32_t lower = -1, upper = -1;                // number of diagonals to keep below and above the main one; -1: all

  std::string to_string() const override;
  int validate() override;
  bool forwards_elements() const override { return true; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

}  // namespace velt::graph_compiler::op
