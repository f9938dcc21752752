// Elements of images that move between channels, pixels and the batch; and matrices whose elements far from the
// diagonal become 0.
#pragma once

#include "graph/compiler/operation.h"
#include "ops/data_movement/pad/shuffle.h"

#include <array>

namespace velt::graph_compiler::op {

class shuffle : public Operation {
 public:
  explicit shuffle(std::string_view name);       // one of those in shuffle_kind

  uint32_t mode;                                 // a shuffle_kind
  std::array<uint64_t, 3> factors{};             // of the channels, when their sizes don't say it; of each dimension
  std::vector<int64_t> paddings;                 // of batches: before and after each dimension

  bool has_border() const { return mode == batch_to_space || mode == space_to_batch; }

  std::string to_string() const override;
  int validate() override;
  bool moves_elements() const override { return true; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

class band_part : public Operation {
 public:
  int32_t lower = -1, upper = -1;                // diagonals that stay on each side of the main one; -1: all

  std::string to_string() const override;
  int validate() override;
  bool moves_elements() const override { return true; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

}  // namespace velt::graph_compiler::op
