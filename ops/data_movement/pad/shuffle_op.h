// Operations that move elements of images between channels, pixels and the batch, or keep a diagonal band of matrices.
#pragma once

#include "graph/compiler/operation.h"
#include "ops/data_movement/pad/records.h"
#include "ops/data_movement/pad/shuffle.h"

#include <array>

namespace velt::graph_compiler::op {

class shuffle : public Operation {
 public:
  explicit shuffle(std::string_view name);       // such as "pixel_shuffle"

  uint32_t mode;                                 // a value of `shuffle_kind`
  // For operations that move pixels to or from the batch: the block size for each image dimension. All other operations
  // only use factors[0], which is 0 if the shapes determine the block size.
  std::array<uint64_t, 3> factors{};
  // For operations that move pixels to or from the batch: paddings[2 * k] and paddings[2 * k + 1] are the numbers of
  // border elements before and after dimension k.
  std::vector<int64_t> paddings;

  bool rearranges_batch() const { return mode == batch_to_space || mode == space_to_batch; }

  std::string to_string() const override;
  int validate() override;
  bool forwards_elements() const override { return true; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;

 private:
  velt_graph_pad_params make_pad_params() const;  // for operations that move pixels to or from the batch
};

class band_part : public Operation {
 public:
  // Number of diagonals that are kept below and above the main diagonal of each matrix; -1 keeps all of them.
  int32_t lower = -1, upper = -1;

  std::string to_string() const override;
  int validate() override;
  bool forwards_elements() const override { return true; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;
};

}  // namespace velt::graph_compiler::op
