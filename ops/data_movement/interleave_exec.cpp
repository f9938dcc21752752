#include "graph/runtime/shape_routines.h"
#include "ops/data_movement/copy_exec.h"
#include "ops/data_movement/records.h"

#include <algorithm>

namespace velt {
namespace {

// Copies between tensors with interleaved layouts, in which groups of elements are contiguous along a dimension. Each
// interleaved dimension becomes two loops: over the groups, and over the elements of a group. An incomplete last group
// is copied separately.
class interleaved_copy {
 public:
  interleaved_copy(const velt_graph_interleave_params& params, const view& out, const view& in)
      : params_(params), out_(out), in_(in) {}

  int collect_loops_and_copy(size_t axis = 0, size_t loop_count = 0, ptrdiff_t out_offset = 0,
                             ptrdiff_t in_offset = 0) {
    if (axis == out_.rank) return run_collected_loops(loop_count, out_offset, in_offset);
    const uint64_t out_factor = params_.output_factors[axis], in_factor = params_.input_factors[axis];
    const auto signed_group_size = static_cast<ptrdiff_t>(std::max({uint64_t{1}, out_factor, in_factor}));
    const size_t group_size = static_cast<size_t>(signed_group_size), group_count = out_.size[axis] / group_size,
                 last_group_size = out_.size[axis] % group_size;
    const copy_axis within_group{group_size, out_factor > 1 ? 1 : out_.stride[axis],
                                 in_factor > 1 ? 1 : in_.stride[axis]},
        across_groups{group_count, (out_factor > 1 ? 1 : signed_group_size) * out_.stride[axis],
                      (in_factor > 1 ? 1 : signed_group_size) * in_.stride[axis]};
    if (group_count != 0) {
      loops_[loop_count] = across_groups;
      if (group_size > 1) loops_[loop_count + 1] = within_group;
      if (const int result =
              collect_loops_and_copy(axis + 1, loop_count + (group_size > 1 ? 2 : 1), out_offset, in_offset))
        return result;
    }
    if (last_group_size == 0) return 0;
    loops_[loop_count] = {last_group_size, within_group.out_stride, within_group.in_stride};
    const auto signed_group_count = static_cast<ptrdiff_t>(group_count);
    return collect_loops_and_copy(axis + 1, loop_count + 1, out_offset + signed_group_count * across_groups.out_stride,
                                  in_offset + signed_group_count * across_groups.in_stride);
  }

 private:
  int run_collected_loops(size_t loop_count, ptrdiff_t out_offset, ptrdiff_t in_offset) const {
    view out = out_, in = in_;
    advance_data(out, out_offset);
    advance_data(in, in_offset);
    return run_copy(plan_copy(std::span(loops_).first(loop_count)), params_.single_thread, out.data, out.data_type,
                    in.data, in.data_type);
  }

  const velt_graph_interleave_params& params_;
  const view &out_, &in_;
  std::array<copy_axis, max_rank + 1> loops_;
};

// Writes the output's strides to the second input, "strides", if one of its elements is -1 (not specified by the
// model), or if `recompute_strides` is set.
int update_strides_operand(const OpCall& call, const view& out) {
  const IR::SerializedTensor& strides_input = resolve_mutable_version(call.context, call.input(1));
  auto* strides = static_cast<int64_t*>(get_tensor_data(call.context, strides_input));
  if (!strides || get_tensor_byte_size(call.context, strides_input) < static_cast<int64_t>(out.rank * sizeof *strides))
    return -1;
  const bool must_write = op_params<velt_graph_interleave_params>(call).recompute_strides ||
                          std::count(strides, strides + out.rank, -1) != 0;
  if (must_write && strides_input.id.storage() != IR::Storage::constant) std::copy_n(out.stride, out.rank, strides);
  return 0;
}

}  // namespace

int execute_copy_interleave_dynamic_op(const OpCall& call, const view& out, const view& in) {
  if (!have_same_sizes(out, in)) return -1;
  if (call.input_count() > 1 && update_strides_operand(call, out) != 0) return -1;
  return interleaved_copy(op_params<velt_graph_interleave_params>(call), out, in).collect_loops_and_copy();
}

}  // namespace velt
