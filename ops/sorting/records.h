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
  uint8_t ascending, reserved[3];
};
static_assert(sizeof(velt_graph_topk_params) == 16);

struct velt_graph_argsort_params {
  int32_t axis;
  uint8_t ascending, single_thread, reserved[2];
};
static_assert(sizeof(velt_graph_argsort_params) == 8);

// Parameters of a non-maximum suppression. The layout of its tensors depends on `has_score_threshold`. With a
// threshold, dimension 1 has the boxes, and the number of selected boxes is an output. Without a threshold, dimension 2
// has the boxes, and there is no such output.
struct velt_graph_nms_params {
  uint64_t max_boxes;
  float iou_threshold, score_threshold;
  uint8_t has_score_threshold, per_class_suppression, has_n_selected, reserved[5];
};
static_assert(sizeof(velt_graph_nms_params) == 24);

int execute_non_maximum_suppression_op(const OpCall& call);

}  // namespace velt
