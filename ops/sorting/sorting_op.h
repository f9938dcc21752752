// Operations that rank elements: the best of them, all of them, and boxes by their scores.
#pragma once

#include "graph/compiler/operation.h"

namespace velt::graph_compiler::op {

// "output_values", and "output_indices" where the model wants it: the k best elements of "input" along the axis.
class topk : public Operation {
 public:
  int32_t k = 1;
  int32_t axis = -1;                     // no other negative number stands for an axis
  bool ascending = false;                // the smallest

  std::string to_string() const override;
  int validate() override;
  bool moves_elements() const override { return true; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

// "output": the positions of the elements of "input" in their order along the axis.
class argsort : public Operation {
 public:
  int32_t axis = -1;
  bool ascending = false;

  std::string to_string() const override;
  int validate() override;
  bool compares_elements() const override { return true; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

// Takes "boxes" in the order of their best "scores", and leaves out those that overlap a box taken before. Outputs are
// "output_boxes", "output_scores", "output_indices", "n_selected" (with a score threshold only), and two tensors to
// work in, "temp_reduce_max" and "temp_indices".
class non_maximum_suppression : public Operation {
 public:
  float iou_threshold = 0;
  uint64_t max_boxes = 0;
  bool per_class_suppression = false;
  float score_threshold = 0x1p-126f;
  bool has_score_threshold = false;

  std::string to_string() const override;
  int validate() override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

}  // namespace velt::graph_compiler::op
