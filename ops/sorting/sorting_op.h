// Operations that sort: top-k, argsort, and non-maximum suppression of boxes.
#pragma once

#include "graph/compiler/operation.h"

namespace velt::graph_compiler::op {

// Writes the k best elements of "input" along the axis to "output_values", and their positions to the optional
// "output_indices".
class topk : public Operation {
 public:
  int32_t k = 1;
  int32_t axis = -1;                     // -1 is the last dimension. Other negative numbers are invalid
  bool ascending = false;                // selects the smallest elements

  std::string to_string() const override;
  int validate() override;
  bool forwards_elements() const override { return true; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

// Writes the positions that would sort "input" along the axis to "output".
class argsort : public Operation {
 public:
  int32_t axis = -1;
  bool ascending = false;

  std::string to_string() const override;
  int validate() override;
  bool compares_elements() const override { return true; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

// Selects "boxes" in the order of their best "scores", and leaves out those that overlap a selected box. The outputs
// are "output_boxes", "output_scores", "output_indices", "n_selected" (only with a score threshold), and the scratch
// tensors "temp_reduce_max" and "temp_indices".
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
