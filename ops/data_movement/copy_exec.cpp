#include "ops/data_movement/copy_exec.h"

#include "ops/data_movement/copy_plan.h"
#include "ops/data_movement/records.h"

#include <algorithm>
#include <vector>

namespace velt {
namespace {

// Calls f(output dimension, input dimension) for dimensions that belong together. The two shapes differ by dimensions
// of size 1 at most: -1 stands for one that the input lacks.
void pair_dimensions(size_t output_rank, size_t input_rank, auto&& output_size, auto&& input_size, auto&& f) {
  size_t i = 0, j = 0;
  for (; i < output_rank; ++i) {
    while (input_rank > output_rank && j < input_rank && input_size(j) == 1 && output_size(i) != 1) ++j;
    const bool inserted = input_rank <= output_rank && output_size(i) == 1 && (j >= input_rank || input_size(j) != 1);
    f(i, inserted || j >= input_rank ? -1 : int(j++));
  }
}

int copy(const OpCall& call, bool single_thread) {
  const view to = make_tensor_view(call.context, call.output()), from = make_tensor_view(call.context, call.input());
  if (!to.data || !from.data) return get_tensor_byte_size(call.context, call.output()) == 0 ? 0 : -1;
  std::vector<axis> axes;
  bool fits = element_count(to) == element_count(from);
  pair_dimensions(to.rank, from.rank, [&](size_t i) { return to.size[i]; }, [&](size_t j) { return from.size[j]; },
                  [&](size_t i, int j) {
                    fits &= to.size[i] == (j < 0 ? 1 : from.size[j]);
                    axes.push_back({to.size[i], to.stride[i], j < 0 ? 0 : from.stride[j]});
                  });
  if (!fits) return -1;
  return run_copy(plan_copy(axes), single_thread, to.data, to.data_type, from.data, from.data_type);
}

// The output takes the sizes of the input; as a view of it, the strides too.
int deduce(const ShapeCall& call, bool alias) {
  const TensorShape output = get_tensor_declared_shape(call.context, call.output());
  const TensorShape input = get_tensor_declared_shape(call.context, call.input());
  const view now = make_tensor_shape_view(call.context, call.input());
  const int64_t* sizes = get_tensor_sizes(call.context, call.input());
  std::vector<int64_t> strides(output.rank, 1);
  {
    OutputSizes result = call.sizes();
    pair_dimensions(output.rank, input.rank, [&](size_t i) { return output.sizes[i]; }, [&](size_t j) { return input.sizes[j]; },
                    [&](size_t i, int j) {
                      if (j < 0) return;
                      result.set(i, sizes[j]);
                      strides[i] = now.stride[j];
                    });
  }
  if (const int64_t* written = get_tensor_strides(call.context, call.output()); alias && written)
    std::copy(strides.begin(), strides.end(), const_cast<int64_t*>(written));
  return 0;
}

}  // namespace

int execute_copy_dynamic_op(const OpCall& call) { return copy(call, op_params<copy_dynamic_params>(call).single_thread); }
int execute_cast_dynamic_op(const OpCall& call) { return copy(call, op_params<cast_dynamic_params>(call).single_thread); }
int execute_copy_alias_op(const OpCall&) { return 0; }

int deduce_copy_shape(const ShapeCall& call) { return deduce(call, false); }
int deduce_copy_alias_shape(const ShapeCall& call) { return deduce(call, true); }

}  // namespace velt
