/*
 * Runs top-k and argsort calls with the parameters stored in their records. Both functions wrap
 * the tensors of the call in views, check that the sizes fit together, and return 0 or -1. An
 * empty tensor counts as success before the data pointers are tested. Top-k is a single kernel
 * call, while argsort sorts row by row, on several threads if that pays off.
 */
#include "ops/sorting/sorting_exec.h"

#include "foundation/loop_nest.h"
#include "kernels/sorting/sort_indices.h"
#include "kernels/sorting/top_k.h"
#include "ops/sorting/records.h"
#include "platform/parallel.h"

#include <algorithm>
#include <atomic>

namespace velt {

int execute_topk_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_topk_params>(call);
  const view values = make_tensor_view(call.context, call.output());
  if (element_count(values) == 0) return 0;
  const bool wants_indices = call.output_count() > 1;
  const view input = make_tensor_view(call.context, call.input());
  const view indices = wants_indices ? make_tensor_view(call.context, call.output(1)) : view{};
  if (!input.data || !values.data || (wants_indices && !indices.data)) return -1;
  // For an input of 4 x 10 and k = 3 along axis 1, each output must be 4 x 3.
  view wanted = input;
  wanted.size[record.axis] = static_cast<size_t>(record.k);
  if (!same_sizes(values, wanted) || (wants_indices && !same_sizes(indices, wanted))) return -1;
  return top_k(input, values, indices, static_cast<size_t>(record.axis), record.ascending) ? 0 : -1;
}

int execute_argsort_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_argsort_params>(call);
  const view to = make_tensor_view(call.context, call.output()), from = make_tensor_view(call.context, call.input());
  const auto axis = static_cast<size_t>(record.axis);
  if (!std::equal(from.size, from.size + from.rank, to.size)) return -1;
  if (element_count(from) == 0) return 0;
  if (!to.data || !from.data) return -1;
  loop_nest<2> rows;
  for (size_t k = 0; k < from.rank; ++k)
    if (k != axis) rows.add(from.size[k], {to.stride[k], from.stride[k]});
  const size_t n = from.size[axis];
  // Several threads may store -1 here. Nothing sets it back to 0, so one failed row fails the
  // call.
  std::atomic<int> status = 0;
  const auto sort_rows = [&](range part) {
    for_each_run(rows, part, [&](const auto& offset, size_t) {
      if (!sort_indices(from.data_type, n, element_at(from, offset[1]), from.stride[axis],
                        static_cast<int32_t*>(to.data) + offset[0], to.stride[axis], record.ascending))
        status = -1;
    });
  };
  // A single row can't be split, so it stays on the calling thread, as do rows of up to 50
  // elements.
  if (rows.rows() < 2 || n <= 50 || record.single_thread) sort_rows(all_rows(rows));
  else parallel_apply(rows.rows(), [&](size_t row) { sort_rows({row, row + 1}); });
  return status;
}

}  // namespace velt
