#include "graph/runtime/shape_routines.h"
#include "ops/data_movement/copy_exec.h"
#include "ops/data_movement/records.h"

#include <algorithm>

namespace velt {
namespace {

// Copies between tensors with interleaved layouts, in which groups of elements are contiguous along a dimension. Each
// dimension becomes two loops: over the groups, and over the elements of a group. An incomplete last group is copied
// separately. In a dimension that isn't interleaved, groups have one element.
//
// For example, 10 elements in groups of 4 become two complete groups, which are copied together, and a last group of 2.
// With another dimension of this kind, there are four copies: each of these parts with each part of that dimension.
class interleaved_copy {
 public:
  interleaved_copy(const velt_graph_interleave_params& params, const view& out, const view& in)
      : params_(params), out_(out), in_(in) {}

  int run() {
    constexpr size_t first_axis = 0, loop_count = 0;
    constexpr ptrdiff_t out_offset = 0, in_offset = 0;
    return copy_dimensions(first_axis, loop_count, out_offset, in_offset);
  }

 private:
  struct grouped_dimension {
    copy_axis groups, group_elements;            // the loop over the complete groups, and the loop over a group
    size_t last_group_size;                      // 0 if all groups are complete
  };

  // Splits a dimension into two loops: over its groups, and over the elements of a group. The group sizes are the
  // factors of the parameters, where 0 and 1 mean that a tensor isn't interleaved along this dimension. In an
  // interleaved tensor, the elements of a group are contiguous. For example, 10 elements in groups of 4 have two
  // complete groups and a last group of 2.
  grouped_dimension split_into_groups(size_t axis) const {
    const uint64_t out_factor = params_.output_factors[axis], in_factor = params_.input_factors[axis];
    const size_t group_size = std::max({uint64_t{1}, out_factor, in_factor});
    const auto signed_group_size = static_cast<ptrdiff_t>(group_size);
    const size_t size = out_.size[axis];
    const ptrdiff_t out_stride = out_.stride[axis], in_stride = in_.stride[axis];
    // The stride of an interleaved dimension is the distance between groups.
    const bool is_out_interleaved = out_factor > 1, is_in_interleaved = in_factor > 1;
    return {.groups = {.size = size / group_size,
                       .out_stride = is_out_interleaved ? out_stride : out_stride * signed_group_size,
                       .in_stride = is_in_interleaved ? in_stride : in_stride * signed_group_size},
            .group_elements = {.size = group_size,
                               .out_stride = is_out_interleaved ? 1 : out_stride,
                               .in_stride = is_in_interleaved ? 1 : in_stride},
            .last_group_size = size % group_size};
  }

  // Copies the dimensions from `first_axis` on. `loops_` has `loop_count` loops over the dimensions before them. Adds
  // the loops for one dimension, and calls itself for the next ones. An incomplete last group has another size, so it
  // needs a call of its own. The offsets are the positions of the first elements to copy. Returns 0 on success.
  int copy_dimensions(size_t first_axis, size_t loop_count, ptrdiff_t out_offset, ptrdiff_t in_offset) {
    if (first_axis == out_.rank) return run_loops(loop_count, out_offset, in_offset);
    const auto [groups, group_elements, last_group_size] = split_into_groups(first_axis);
    if (groups.size != 0) {
      loops_[loop_count] = groups;
      loops_[loop_count + 1] = group_elements;
      const int status = copy_dimensions(first_axis + 1, loop_count + 2, out_offset, in_offset);
      if (status != 0) return status;
    }
    if (last_group_size == 0) return 0;
    loops_[loop_count] = group_elements;
    loops_[loop_count].size = last_group_size;
    const auto last_group = static_cast<ptrdiff_t>(groups.size);
    return copy_dimensions(first_axis + 1, loop_count + 1, out_offset + last_group * groups.out_stride,
                           in_offset + last_group * groups.in_stride);
  }

  int run_loops(size_t loop_count, ptrdiff_t out_offset, ptrdiff_t in_offset) const {
    const loop_nest<2> nest = plan_copy(std::span(loops_).first(loop_count));
    return run_copy(nest, thread_limit(params_.single_thread), element_ptr(out_, out_offset), out_.data_type,
                    element_ptr(in_, in_offset), in_.data_type);
  }

  const velt_graph_interleave_params& params_;
  const view &out_, &in_;
  std::array<copy_axis, 2 * max_rank> loops_;
};

// Writes the output's strides to the second input, "strides", if one of its elements is -1 (not specified by the
// model), or if `recompute_strides` is set.
int update_strides_operand(const OpCall& call, const view& out) {
  const IR::SerializedTensor& strides_input = resolve_mutable_version(call.context, call.input(1));
  auto* strides = static_cast<int64_t*>(get_tensor_data(call.context, strides_input));
  if (!strides || get_tensor_byte_size(call.context, strides_input) < static_cast<int64_t>(out.rank * sizeof *strides))
    return -1;
  const bool has_unspecified_stride = std::count(strides, strides + out.rank, -1) != 0;
  const bool must_write = has_unspecified_stride || op_params<velt_graph_interleave_params>(call).recompute_strides;
  const bool is_constant = strides_input.id.storage() == IR::Storage::constant;
  if (must_write && !is_constant) std::copy_n(out.stride, out.rank, strides);
  return 0;
}

}  // namespace

int execute_copy_interleave_dynamic_op(const OpCall& call, const view& out, const view& in) {
  if (!have_same_sizes(out, in)) return -1;
  if (call.input_count() > 1 && update_strides_operand(call, out) != 0) return -1;
  return interleaved_copy(op_params<velt_graph_interleave_params>(call), out, in).run();
}

}  // namespace velt
