// Operations that sort or select elements: top-k, argsort, and non-maximum suppression.
#pragma once

#include "graph/compiler/operation.h"

namespace velt::graph_compiler::op {

// Writes the k largest elements of "input" along the axis to "output_values", and their positions to "output_indices",
// which is optional.
class topk : public Operation {
 public:
  int32_t k = 1;
  int32_t axis = -1;                     // -1 for the last dimension; other negative values are invalid
  bool ascending = false;                // selects the k smallest elements instead of the largest

  std::string to_string() const override;
  int validate() override;
  bool forwards_elements() const override { return true; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;
};

// Writes the positions of the sorted elements of "input" to "output", separately for each row along the axis.
class argsort : public Operation {
 public:
  int32_t axis = -1;
  bool ascending = false;

  std::string to_string() const override;
  int validate() override;
  bool compares_elements() const override { return true; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;
};

// Selects the boxes with the best scores, but skips boxes that overlap a selected box. Inputs: "boxes", "scores".
// Outputs: "output_boxes", "output_scores", "output_indices", and "n_selected" if there is a score threshold.
// "temp_reduce_max" and "temp_indices" are scratch tensors.
class non_maximum_suppression : public Operation {
 public:
  float iou_threshold = 0;
  uint64_t max_boxes = 0;
  bool per_class_suppression = false;
  float score_threshold = 0x1p-126f;
  bool has_score_threshold = false;

  std::string to_string() const override;
  int validate() override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;
};

}  // namespace velt::graph_compiler::op
