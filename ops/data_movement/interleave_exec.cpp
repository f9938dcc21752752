#include "graph/runtime/shape_routines.h"
#include "ops/data_movement/copy_exec.h"
#include "ops/data_movement/records.h"

#include <algorithm>

namespace velt {
namespace {

// Copies between sides that group the neighbours along some dimensions. Such a dimension is two: the groups, and what
// lies in each; the last, unfinished group is a copy of its own.
class grouped_copy {
 public:
  grouped_copy(const velt_graph_interleave_params& record, const view& to, const view& from)
      : record_(record), to_(to), from_(from) {}

  int run(size_t k = 0, size_t count = 0, ptrdiff_t to_offset = 0, ptrdiff_t from_offset = 0) {
    if (k == to_.rank) return copy(count, to_offset, from_offset);
    const uint64_t to_factor = record_.output_factors[k], from_factor = record_.input_factors[k];
    const auto factor = static_cast<ptrdiff_t>(std::max({uint64_t{1}, to_factor, from_factor}));
    const size_t group = static_cast<size_t>(factor), groups = to_.size[k] / group, rest = to_.size[k] % group;
    const axis inside{group, to_factor > 1 ? 1 : to_.stride[k], from_factor > 1 ? 1 : from_.stride[k]},
        between{groups, (to_factor > 1 ? 1 : factor) * to_.stride[k], (from_factor > 1 ? 1 : factor) * from_.stride[k]};
    if (groups != 0) {
      axes_[count] = between;
      if (group > 1) axes_[count + 1] = inside;
      if (const int result = run(k + 1, count + (group > 1 ? 2 : 1), to_offset, from_offset)) return result;
    }
    if (rest == 0) return 0;
    axes_[count] = {rest, inside.to, inside.from};
    const auto behind = static_cast<ptrdiff_t>(groups);
    return run(k + 1, count + 1, to_offset + behind * between.to, from_offset + behind * between.from);
  }

 private:
  int copy(size_t count, ptrdiff_t to_offset, ptrdiff_t from_offset) const {
    view to = to_, from = from_;
    advance(to, to_offset);
    advance(from, from_offset);
    return run_copy(plan_copy(std::span(axes_).first(count)), record_.single_thread, to.data, to.data_type, from.data,
                    from.data_type);
  }

  const velt_graph_interleave_params& record_;
  const view &to_, &from_;
  std::array<axis, max_rank + 1> axes_;
};

// Tells the strides that the output has to who left them open.
int write_strides(const OpCall& call, const view& to) {
  const IR::SerializedTensor& asked = resolve_mutable_version(call.context, call.input(1));
  auto* strides = static_cast<int64_t*>(get_tensor_data(call.context, asked));
  if (!strides || get_tensor_byte_size(call.context, asked) < static_cast<int64_t>(to.rank * sizeof *strides))
    return -1;
  const bool is_unknown = op_params<velt_graph_interleave_params>(call).recompute_strides ||
                          std::count(strides, strides + to.rank, -1) != 0;
  if (is_unknown && asked.id.storage() != IR::Storage::constant) std::copy_n(to.stride, to.rank, strides);
  return 0;
}

}  // namespace

int execute_copy_interleave_dynamic_op(const OpCall& call, const view& to, const view& from) {
  if (!same_sizes(to, from)) return -1;
  if (call.input_count() > 1 && write_strides(call, to) != 0) return -1;
  return grouped_copy(op_params<velt_graph_interleave_params>(call), to, from).run();
}

}  // namespace velt
