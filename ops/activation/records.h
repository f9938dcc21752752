// The parameter records of activations and softmax in the serialized graph.
#pragma once

#include "ops/activation/softmax.h"
#include "ops/arithmetic/records.h"

#include <velt/functions.h>

namespace velt {

enum : uint32_t {
  KERNEL_ELEMENTWISE_ACTIVATION = 0x700,
  KERNEL_ELEMENTWISE_ACTIVATION_DYNAMIC,
  KERNEL_CHANNELWISE_ACTIVATION,
  KERNEL_CHANNELWISE_ACTIVATION_DYNAMIC,
  KERNEL_SOFTMAX = 0x1200,
  KERNEL_SOFTMAX_DYNAMIC
};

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

// Whether a softmax takes its sets as rows: they are the innermost dimension, but for some of size 1. Rows and columns
// are rounded in different places.
inline bool takes_rows(const view& output, const view& input, size_t axis) {
  const bool is_innermost =
      std::all_of(output.size + axis + 1, output.size + output.rank, [](size_t size) { return size == 1; });
  return is_innermost && output.stride[axis] == 1 && input.stride[axis] == 1;
}

// The record of a softmax along `axis`; nothing when the other dimensions don't merge into what it can say.
std::optional<velt_graph_softmax_params> store_softmax(const view& output, const view& input, size_t axis);

// The plan that a record holds.
inline softmax_plan<2, 1> load_softmax(const velt_graph_softmax_params& record) {
  softmax_plan<2, 1> plan;
  const auto strides = [](uint64_t out, uint64_t in) {
    return std::array{static_cast<ptrdiff_t>(out), static_cast<ptrdiff_t>(in)};
  };
  const std::array<ptrdiff_t, 2> outer = strides(record.out_outer_stride, record.in_outer_stride);
  if (record.axis_size == 0) {
    plan.set.add(record.inner_size, {1, 1});
    plan.neighbours = record.outer_size;
    plan.step = outer;
  } else {
    plan.set.add(record.axis_size, strides(record.out_axis_stride, record.in_axis_stride));
    plan.neighbours = record.inner_size;
    plan.step = {1, 1};
    if (record.outer_size != 1) plan.lines.add(record.outer_size, outer);
  }
  plan.split = undivided(plan.lines.run_count(), plan.neighbours);
  return plan;
}

}  // namespace velt
