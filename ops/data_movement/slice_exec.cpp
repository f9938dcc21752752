/*
 * Resolves the bounds of a slice from its record and inputs, then either copies the selected
 * elements or deduces the output's sizes. Both paths start with `read_bounds` and use `cut` to
 * narrow a view of the input to the slice. The functions at the end only choose the record type
 * and, for shapes, whether the output is a view of the input.
 */
#include "ops/data_movement/slice_exec.h"

#include "foundation/message.h"
#include "graph/runtime/shape_routines.h"
#include "ops/data_movement/copy_exec.h"
#include "ops/data_movement/copy_shapes.h"
#include "ops/data_movement/slice_bounds.h"

namespace velt {
namespace {

std::span<const int64_t> current_sizes(const GraphInternal& context, const IR::SerializedTensor& tensor) {
  return {get_tensor_sizes(context, tensor), tensor.rank};
}

template <class Record> int execute(const OpCall& call) {
  const auto& record = op_params<Record>(call);
  int failure = -1;
  // The callback returns a plan or nullopt, so an error code can only leave it through `failure`.
  const int result =
      copy_input(call, record.single_thread, [&](const view& to, view& from) -> std::optional<loop_nest<2>> {
        slice_bounds bounds;
        failure = read_bounds(call, record, current_sizes(call.context, call.input()), 1, bounds);
        if (failure != 0) return std::nullopt;
        advance(from, cut(from, bounds.all()));
        // The bounds are resolved, so `failure` goes back from 0 to -1. Otherwise, a size mismatch
        // below would be returned as success.
        failure = -1;
        for (size_t k = 0; k < to.rank && k < from.rank; ++k)
          if (to.size[k] != from.size[k])
            return call.fail(8, text<128>("Slice: output.shape[%zu] = %zu, where it was expected to be %zu", k,
                                          to.size[k], from.size[k])
                                    .c_str()),
                   std::nullopt;
        return plan_copy(to, from);
      });
  return result == 0 ? 0 : failure;
}

// The sizes of the output; where it is a view of the input, its place too.
template <class Record> int deduce(const ShapeCall& call, bool alias) {
  slice_bounds bounds;
  if (const int failure =
          read_bounds(call, op_params<Record>(call), current_sizes(call.context, call.input()), 1, bounds))
    return failure;
  QEF::shape result;
  // A squeezed dimension adds no size: counts 1 (squeezed) and 3 give the shape {3}.
  for (const axis_slice& slice : bounds.all())
    if (!slice.squeezed) result.add(slice.count);
  if (const int failure = write_sizes(call, {}, result)) return failure;
  // Strides and offset depend on the input's sizes, so the view is only placed once these are all
  // known.
  if (alias && !has_unknown_size(call.context, call.input())) {
    view seen = make_tensor_shape_view(call.context, call.input());
    const ptrdiff_t offset = cut(seen, bounds.all());
    if (place_view(call, call.output(), seen, offset) != 0) return -1;
  }
  // 2 tells the caller that sizes were written but may still shrink.
  return bounds.provisional ? 2 : 0;
}

}  // namespace

int execute_slice_by_index_dynamic_op(const OpCall& call) { return execute<velt_graph_slice_by_index_params>(call); }
int execute_slice_by_size_dynamic_op(const OpCall& call) { return execute<velt_graph_slice_by_size_params>(call); }

int deduce_slice_by_index_shape(const ShapeCall& call) { return deduce<velt_graph_slice_by_index_params>(call, false); }
int deduce_slice_by_index_alias_shape(const ShapeCall& call) {
  return deduce<velt_graph_slice_by_index_params>(call, true);
}
int deduce_slice_by_size_shape(const ShapeCall& call) { return deduce<velt_graph_slice_by_size_params>(call, false); }
int deduce_slice_by_size_alias_shape(const ShapeCall& call) {
  return deduce<velt_graph_slice_by_size_params>(call, true);
}

}  // namespace velt
