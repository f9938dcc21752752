// Parameters of activations and softmax, as structs that are stored in serialized graphs.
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

// The parameters of an activation function in a serialized graph. If a shape is dynamic, only `runs.use_dispatch` is
// used of `runs`. It allows several threads. For functions with parameters per channel, the lists in `runs` have two
// more dimensions, the batch and the channels, after the first `non_contig_rank` ones.
struct velt_graph_activation_params {
  VELTDataType data_type;
  VELTActivationFunction function;
  float alpha, beta;                     // 0 if an input supplies the value
  elementwise_runs<2> runs;
};
static_assert(sizeof(velt_graph_activation_params) == 256);

// The parameters of a softmax. If `axis_size` is 0, each softmax covers a row, and there are `outer_size` rows of
// `inner_size` contiguous elements. Otherwise, each softmax covers a column of `axis_size` elements, and there are
// `outer_size` blocks of `inner_size` adjacent columns.
struct velt_graph_softmax_params {
  uint8_t log_softmax, multithreaded, reserved[2];
  VELTDataType compute_type;
  uint64_t inner_size, outer_size, out_outer_stride, in_outer_stride;
  uint64_t axis_size, out_axis_stride, in_axis_stride;
};
static_assert(sizeof(velt_graph_softmax_params) == 64);

struct velt_graph_softmax_dynamic_params {
  uint8_t log_softmax;
  uint8_t multithreaded;                 // 0 in graphs that older versions saved: these use one thread
  uint8_t reserved[2];
  uint32_t axis;                         // dimension along which the softmax is computed; 0 is the outermost one
};
static_assert(sizeof(velt_graph_softmax_dynamic_params) == 8);

bool is_valid_operation(const velt_graph_activation_params& params, const Operands& operands);
bool is_valid_operation(const velt_graph_softmax_params& params, const Operands& operands);
bool is_valid_operation(const velt_graph_softmax_dynamic_params& params, const Operands& operands);

// Whether a softmax is computed by the kernel for contiguous rows instead of the one for columns. For this, its axis
// must be contiguous, and the innermost dimension apart from dimensions of size 1. The two kernels round 16-bit types
// at different steps.
inline bool has_contiguous_softmax_axis(const view& output, const view& input, size_t axis) {
  for (size_t k = axis + 1; k < output.rank; ++k)
    if (output.size[k] != 1) return false;
  return output.stride[axis] == 1 && input.stride[axis] == 1;
}

// Returns the parameters of a softmax along `axis`, to store them in a serialized graph. Returns nullopt if the other
// dimensions can't be merged into the few that the parameters can describe.
std::optional<velt_graph_softmax_params> make_softmax_params(const view& output, const view& input, size_t axis);

// Converts the stored parameters of a softmax to a plan for its execution. For a softmax over contiguous rows,
// `axis_size` is 0, `inner_size` is the length of the rows, and `outer_size` their number. The rows are then the
// adjacent groups of the plan, which may be strided.
inline softmax_plan<2, 1> make_softmax_plan(const velt_graph_softmax_params& params) {
  softmax_plan<2, 1> plan;
  const auto make_strides = [](uint64_t out, uint64_t in) {
    return std::array{static_cast<ptrdiff_t>(out), static_cast<ptrdiff_t>(in)};
  };
  const std::array<ptrdiff_t, 2> outer_strides = make_strides(params.out_outer_stride, params.in_outer_stride);
  const bool covers_rows = params.axis_size == 0;
  if (covers_rows) {
    plan.element_nest.add_dimension(params.inner_size, {1, 1});
    plan.adjacent_group_count = params.outer_size;
    plan.group_stride = outer_strides;
  } else {
    plan.element_nest.add_dimension(params.axis_size, make_strides(params.out_axis_stride, params.in_axis_stride));
    plan.adjacent_group_count = params.inner_size;
    plan.group_stride = {1, 1};
    if (params.outer_size != 1) plan.outer_nest.add_dimension(params.outer_size, outer_strides);
  }
  plan.split = make_single_chunk(plan.outer_nest.run_count(), plan.adjacent_group_count);
  return plan;
}

}  // namespace velt
