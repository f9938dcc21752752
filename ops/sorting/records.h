// Parameters of the operations `topk`, `argsort` and `non_maximum_suppression`, as structs that are stored in
// serialized graphs.
#pragma once

#include "graph/ir/kernel_info.h"

namespace velt {

enum : uint32_t {
  KERNEL_TOPK = 0xc00,
  KERNEL_ARGSORT,
  KERNEL_NON_MAXIMUM_SUPPRESSION = 0x1508
};

struct velt_graph_topk_params {
  VELTDataType data_type;                // type of the input's elements
  // `k` is the number of results. `axis` is the axis along which elements are compared; 0 is the outermost one.
  int32_t k, axis;
  uint8_t ascending, reserved[3] = {};
};
static_assert(sizeof(velt_graph_topk_params) == 16);

struct velt_graph_argsort_params {
  int32_t axis;
  uint8_t ascending, single_thread, reserved[2] = {};
};
static_assert(sizeof(velt_graph_argsort_params) == 8);

// Parameters of a non-maximum suppression. The layout of its tensors depends on `has_score_threshold`. With a
// threshold, dimension 1 has the boxes, and the number of selected boxes is an output. Without a threshold, dimension 2
// has the boxes, and there is no such output.
struct velt_graph_nms_params {
  uint64_t max_boxes;
  float iou_threshold, score_threshold;
  uint8_t has_score_threshold, per_class_suppression, has_n_selected, reserved[5] = {};

  size_t box_axis() const { return has_score_threshold ? 1 : 2; }
  size_t column_axis() const { return has_score_threshold ? 2 : 1; }   // of the coordinates or classes
};
static_assert(sizeof(velt_graph_nms_params) == 24);

// Indices of the inputs and outputs of a non-maximum suppression. The last two outputs are scratch tensors with an
// element for each box.
struct nms_operands {
  enum input : size_t { boxes, scores };
  enum output : size_t { out_boxes, out_scores, out_indices, selected_count };   // the last one is optional

  const bool has_selected_count;
  const size_t best_scores = has_selected_count ? 4 : 3;
  const size_t sorted_boxes = best_scores + 1;
  const size_t output_count = best_scores + 2;

  explicit nms_operands(const velt_graph_nms_params& params) : has_selected_count(params.has_n_selected) {}
};

int execute_non_maximum_suppression_op(const OpCall& call);

}  // namespace velt
