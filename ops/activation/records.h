// The parameter records of activations and softmax in the serialized graph.
#pragma once

#include "ops/arithmetic/records.h"

#include <velt/functions.h>

namespace velt {

// With run-time shapes only the head counts, and `use_dispatch`: whether threads may share the work. Channelwise
// functions keep the batch and the channel dimension behind the others, beyond the rank.
struct velt_graph_activation_params {
  VELTDataType data_type;
  VELTActivationFunction function;
  float alpha, beta;                     // 0 when the value comes as an input
  elementwise_runs<2> runs;
};
static_assert(sizeof(velt_graph_activation_params) == 256);

// Row form (axis_size 0): outer_size rows of inner_size neighbouring elements. Strided form: every outer position
// holds inner_size neighbouring columns of axis_size elements.
struct velt_graph_softmax_params {
  uint8_t log_softmax, multithreaded, reserved[2];
  VELTDataType compute_type;
  uint64_t inner_size, outer_size, out_outer_stride, in_outer_stride;
  uint64_t axis_size, out_axis_stride, in_axis_stride;
};
static_assert(sizeof(velt_graph_softmax_params) == 64);

struct velt_graph_softmax_dynamic_params {
  uint8_t log_softmax, reserved[3];
  uint32_t axis;                         // 0 is the outermost dimension
};
static_assert(sizeof(velt_graph_softmax_dynamic_params) == 8);

bool verify(const velt_graph_activation_params& record, const Operands& operands);
bool verify(const velt_graph_softmax_params& record, const Operands& operands);
bool verify(const velt_graph_softmax_dynamic_params& record, const Operands& operands);

// Transcendental functions are cut into pieces of about 65536 elements, the others never.
work_split split_activation(size_t rows, size_t run, VELTActivationFunction function, bool single_thread);

// The record of a softmax along `axis`; nothing when the other dimensions don't merge into what it can say.
std::optional<velt_graph_softmax_params> plan_softmax(const view& output, const view& input, size_t axis);

}  // namespace velt
