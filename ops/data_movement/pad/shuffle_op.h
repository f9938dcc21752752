// Operations that rearrange images between channels, pixels and the batch, or keep a diagonal band of matrices.
#pragma once

#include "graph/compiler/operation.h"
#include "ops/data_movement/pad/shuffle.h"

#include <array>

namespace velt::graph_compiler::op {

class shuffle : public Operation {
 public:
  explicit shuffle(std::string_view name);       // `name` is that of a `shuffle_kind`

  uint32_t mode;                                 // a value of `shuffle_kind`
  // Block sizes of the dimensions, for modes that move pixels to or from the batch. The other modes only use
  // factors[0], which is 0 if the shapes determine it.
  std::array<uint64_t, 3> factors{};
  // Border elements before and after each dimension, for modes that move pixels to or from the batch.
  std::vector<int64_t> paddings;

  bool has_border() const { return mode == batch_to_space || mode == space_to_batch; }

  std::string to_string() const override;
  int validate() override;
  bool forwards_elements() const override { return true; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

class band_part : public Operation {
 public:
  // Number of diagonals to keep below and above the main diagonal; -1: all.
  int32_t lower = -1, upper = -1;

  std::string to_string() const override;
  int validate() override;
  bool forwards_elements() const override { return true; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

}  // namespace velt::graph_compiler::op
