// output = softmax(queries x turned keys, scaled or masked) x values, in half precision: 64 queries at a time, by as
// many threads as there are slots of scratch memory.
#include "foundation/loop_nest.h"
#include "foundation/thread_scratch.h"
#include "ops/attention/executors.h"
#include "ops/attention/panels.h"
#include "platform/parallel.h"

#include <algorithm>
#include <optional>

namespace velt {
namespace {

// What an item of the batch has of each operand: matrices [rows, columns].
struct operands {
  view out, scratch, queries, keys, values, other;       // the last one: a mask, one scale, or nothing
  loop_nest<5> items;                                    // strides of all but the scratch tensor

  size_t rows() const { return queries.size[queries.rank - 2]; }
  size_t depth() const { return queries.size[queries.rank - 1]; }
  size_t keys_count() const { return keys.size[keys.rank - 1]; }
  bool has_scale() const { return other.data && (other.rank == 0 || (other.rank == 1 && other.size[0] == 1)); }
  const half* mask() const { return has_scale() ? nullptr : static_cast<const half*>(other.data); }
};

// False for matrices that don't fit each other, or whose columns are no neighbours.
bool load(const OpCall& call, operands& o) {
  view* const all[] = {&o.out, &o.scratch, &o.queries, &o.keys, &o.values, &o.other};
  for (size_t i = 0; i < std::min<size_t>(6, call.output_count() + call.input_count()); ++i) {
    const IR::SerializedTensor& tensor = get_op_tensor(call.context, call.op, i);
    if (has_unknown_size(call.context, tensor)) return false;
    *all[i] = make_tensor_shape_view(call.context, tensor);
    all[i]->data = call.data(i);
    if (!all[i]->data && element_count(*all[i]) > 0) return false;
  }
  const size_t rank = o.queries.rank;
  const auto has_shape = [&](const view& v, size_t rows, size_t columns) {
    return v.rank == rank && std::equal(v.size, v.size + rank - 2, o.queries.size) && v.size[rank - 2] == rows &&
           v.size[rank - 1] == columns && (v.stride[rank - 1] == 1 || columns < 2);
  };
  if (rank < 2 || !has_shape(o.queries, o.rows(), o.depth()) || !has_shape(o.out, o.rows(), o.depth()) ||
      o.keys.rank != rank || !has_shape(o.keys, o.depth(), o.keys_count()) ||
      !has_shape(o.values, o.keys_count(), o.depth()) ||
      (o.mask() && !has_shape(o.other, o.rows(), o.keys_count())))
    return false;
  for (size_t d = rank - 2; d-- > 0;)
    o.items.add(o.queries.size[d], {o.out.stride[d], o.queries.stride[d], o.keys.stride[d], o.values.stride[d],
                                    o.mask() ? o.other.stride[d] : 0});
  return true;
}

// Queries from `first` on. `at` has the item's place in every operand.
void attend(const operands& o, const std::array<ptrdiff_t, 5>& at, size_t first, size_t count, const float* scale) {
  const size_t depth = o.depth(), keys = o.keys_count(), rank = o.queries.rank;
  const auto row_step = [&](const view& v) { return v.stride[rank - 2]; };
  const auto data = [&](const view& v, size_t operand) { return static_cast<half*>(v.data) + at[operand]; };
  const auto from_first = [&](const view& v, size_t operand) {
    return data(v, operand) + static_cast<ptrdiff_t>(first) * row_step(v);
  };
  const size_t longest = round_up(depth, 8);
  float* const queries = static_cast<float*>(thread_scratch(panel_rows * (2 * longest + keys) * sizeof(float)));
  float *const rows = queries + panel_rows * longest, *const scores = rows + panel_rows * longest;
  load_panel(from_first(o.queries, 1), row_step(o.queries), count, depth, queries);
  if (o.mask()) load_panel(from_first(o.other, 4), row_step(o.other), count, keys, scores);
  multiply_panel(queries, depth, panel_factor::plain(data(o.keys, 2), row_step(o.keys), 1), keys, scores, o.mask());
  for_this_processor(panel_table).softmax(scores, keys, scale);
  multiply_panel(scores, keys, panel_factor::plain(data(o.values, 3), row_step(o.values), 1), depth, queries, false);
  store_panel(queries, count, depth, VELTDataTypeFloat16, from_first(o.out, 0), row_step(o.out), rows);
}

}  // namespace

int execute_matmul_softmax_matmul_op(const OpCall& call) {
  operands o;
  if (!load(call, o)) return -1;
  if (element_count(o.out) == 0) return 0;
  const float scale = o.has_scale() ? to_float(*static_cast<const half*>(o.other.data)) : 1;
  const size_t tiles = (o.rows() - 1) / panel_rows + 1;
  parallel_apply(o.items.run_count() * tiles, o.scratch.size[0], [&](size_t i, size_t) {
    const size_t first = i % tiles * panel_rows;
    for_each_run(o.items, {i / tiles, i / tiles + 1}, [&](const auto& at, size_t) {
      attend(o, at, first, std::min(panel_rows, o.rows() - first), o.has_scale() ? &scale : nullptr);
    });
  });
  return 0;
}

}  // namespace velt
