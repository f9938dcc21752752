// The records of `topk`, `argsort` and `non_maximum_suppression` in compiled graphs. A record has an operation's
// parameters.
#pragma once

#include "graph/ir/kernel_info.h"

namespace velt {

enum : uint32_t {
  KERNEL_TOPK = 0xc00,
  KERNEL_ARGSORT,
  KERNEL_NON_MAXIMUM_SUPPRESSION = 0x1508
};

struct velt_graph_topk_params {
  VELTDataType data_type;                // element type of the input
  // Number of results; axis along which elements are compared, with 0 for the outermost.
  int32_t k, axis;
  uint8_t ascending, reserved[3];
};
static_assert(sizeof(velt_graph_topk_params) == 16);

struct velt_graph_argsort_params {
  int32_t axis;
  uint8_t ascending, single_thread, reserved[2];
};
static_assert(sizeof(velt_graph_argsort_params) == 8);

// The layout of the tensors depends on `has_score_threshold`. With a threshold, boxes are dimension 1, and the number
// of selected boxes is an output. Without a threshold, boxes are dimension 2, and there is no such output.
struct velt_graph_nms_params {
  uint64_t max_boxes;
  float iou_threshold, score_threshold;
  uint8_t has_score_threshold, per_class_suppression, has_n_selected, reserved[5];
};
static_assert(sizeof(velt_graph_nms_params) == 24);

int execute_non_maximum_suppression_op(const OpCall& call);

}  // namespace velt
