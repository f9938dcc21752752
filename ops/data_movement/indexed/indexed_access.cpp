// Plans gathers and scatters: matches the dimensions of the indexed tensor, of the indices and of the gathered slices,
// and builds loop nests for them.
#include "ops/data_movement/indexed/indexed_copy.h"

#include <algorithm>

namespace velt {
namespace {

// A loop over the indices of a gather or scatter, with its stride in each of the three tensors.
struct index_loop {
  size_t size;
  ptrdiff_t gathered_stride, indexed_stride, index_stride;
};

class index_nest_builder {
 public:
  // Adds a loop inside the previous ones.
  void add(const index_loop& loop) { loops_[count_++] = loop; }

  // Returns the loop nest. With `column_major`, the loops are nested in reverse order.
  loop_nest<3> make_nest(bool column_major = false) const {
    loop_nest<3> result;
    for (size_t i = 0; i < count_; ++i) {
      // A loop nest begins with its innermost loop.
      const index_loop& loop = loops_[column_major ? i : count_ - 1 - i];
      result.add_dimension(loop.size, {loop.gathered_stride, loop.indexed_stride, loop.index_stride});
    }
    remove_unit_dimensions(result);
    merge_dimensions(result);
    return result;
  }

 private:
  std::array<index_loop, max_rank> loops_;
  size_t count_ = 0;
};

bool sizes_match(const size_t* a, const size_t* b, size_t count) { return std::equal(a, a + count, b); }

}  // namespace

// The dimensions of the tensors are
//
//   indexed:   batch, outer dimensions, `axis`, inner dimensions
//   indices:   batch, index dimensions
//   gathered:  batch, outer dimensions, index dimensions, inner dimensions
std::optional<access_plan> plan_slice_access(const indexed_tensors& tensors, size_t axis, size_t batch_rank,
                                             bool column_major) {
  const auto& [indexed, indices, gathered] = tensors;
  if (axis >= indexed.rank || batch_rank > axis || batch_rank > indices.rank) return std::nullopt;
  const size_t index_rank = indices.rank - batch_rank;
  if (gathered.rank + 1 != indexed.rank + index_rank) return std::nullopt;
  const size_t first_inner_axis = axis + 1;
  const size_t gathered_inner_axis = axis + index_rank;  // the dimension of `gathered` for `first_inner_axis`
  const size_t inner_rank = indexed.rank - first_inner_axis;
  if (!sizes_match(indexed.size, indices.size, batch_rank) || !sizes_match(indexed.size, gathered.size, axis) ||
      !sizes_match(indices.size + batch_rank, gathered.size + axis, index_rank) ||
      !sizes_match(indexed.size + first_inner_axis, gathered.size + gathered_inner_axis, inner_rank))
    return std::nullopt;

  access_plan plan;
  plan.selected_dimensions[0] = {.size = indexed.size[axis], .stride = indexed.stride[axis]};
  index_nest_builder nest_builder;
  for (size_t k = 0; k < batch_rank; ++k)
    nest_builder.add({.size = indexed.size[k],
                      .gathered_stride = gathered.stride[k],
                      .indexed_stride = indexed.stride[k],
                      .index_stride = indices.stride[k]});
  // In row-major order, the outer dimensions become loops around the indices, instead of dimensions of a slice. Then
  // memory is accessed in order.
  for (size_t k = batch_rank; k < axis; ++k) {
    if (column_major)
      plan.add_slice_dimension(
          {.size = indexed.size[k], .out_stride = gathered.stride[k], .in_stride = indexed.stride[k]});
    else
      nest_builder.add({.size = indexed.size[k],
                        .gathered_stride = gathered.stride[k],
                        .indexed_stride = indexed.stride[k],
                        .index_stride = 0});
  }
  for (size_t i = 0; i < index_rank; ++i)
    nest_builder.add({.size = indices.size[batch_rank + i],
                      .gathered_stride = gathered.stride[axis + i],
                      .indexed_stride = 0,
                      .index_stride = indices.stride[batch_rank + i]});
  for (size_t i = 0; i < inner_rank; ++i)
    plan.add_slice_dimension({.size = indexed.size[first_inner_axis + i],
                              .out_stride = gathered.stride[gathered_inner_axis + i],
                              .in_stride = indexed.stride[first_inner_axis + i]});
  plan.index_nest = nest_builder.make_nest(column_major);
  return plan;
}

std::optional<access_plan> plan_element_access(const indexed_tensors& tensors, size_t axis) {
  const auto& [indexed, indices, gathered] = tensors;
  if (axis >= indexed.rank || indices.rank != indexed.rank || !have_same_sizes(gathered, indices)) return std::nullopt;
  access_plan plan;
  plan.selected_dimensions[0] = {.size = indexed.size[axis], .stride = indexed.stride[axis]};
  index_nest_builder nest_builder;
  for (size_t k = 0; k < indexed.rank; ++k) {
    if (k != axis && indices.size[k] > indexed.size[k]) return std::nullopt;
    nest_builder.add({.size = indices.size[k],
                      .gathered_stride = gathered.stride[k],
                      .indexed_stride = k == axis ? 0 : indexed.stride[k],
                      .index_stride = indices.stride[k]});
  }
  plan.index_nest = nest_builder.make_nest();
  return plan;
}

// The dimensions of the tensors are
//
//   indexed:   batch, dimensions in which a tuple selects a position, inner dimensions
//   indices:   batch, index dimensions, length of the tuples
//   gathered:  batch, index dimensions, inner dimensions
std::optional<access_plan> plan_tuple_access(const indexed_tensors& tensors, size_t batch_rank, bool column_major) {
  const auto& [indexed, indices, gathered] = tensors;
  if (batch_rank >= indices.rank || batch_rank > indexed.rank) return std::nullopt;
  const size_t tuple_axis = indices.rank - 1;
  const size_t tuple_length = indices.size[tuple_axis];
  if (tuple_length > indexed.rank - batch_rank) return std::nullopt;
  const size_t first_inner_axis = batch_rank + tuple_length;
  const size_t gathered_inner_axis = tuple_axis;         // the dimension of `gathered` for `first_inner_axis`
  const size_t inner_rank = indexed.rank - first_inner_axis;
  if (gathered.rank != gathered_inner_axis + inner_rank) return std::nullopt;
  if (!sizes_match(indexed.size, indices.size, batch_rank) || !sizes_match(indices.size, gathered.size, tuple_axis) ||
      !sizes_match(indexed.size + first_inner_axis, gathered.size + gathered_inner_axis, inner_rank))
    return std::nullopt;

  access_plan plan;
  plan.tuple_length = tuple_length;
  plan.tuple_component_stride = indices.stride[tuple_axis];
  for (size_t c = 0; c < tuple_length; ++c)
    plan.selected_dimensions[c] = {.size = indexed.size[batch_rank + c], .stride = indexed.stride[batch_rank + c]};
  index_nest_builder nest_builder;
  for (size_t k = 0; k < tuple_axis; ++k)
    nest_builder.add({.size = indices.size[k],
                      .gathered_stride = gathered.stride[k],
                      .indexed_stride = k < batch_rank ? indexed.stride[k] : 0,
                      .index_stride = indices.stride[k]});
  for (size_t i = 0; i < inner_rank; ++i)
    plan.add_slice_dimension({.size = indexed.size[first_inner_axis + i],
                              .out_stride = gathered.stride[gathered_inner_axis + i],
                              .in_stride = indexed.stride[first_inner_axis + i]});
  plan.index_nest = nest_builder.make_nest(column_major);
  return plan;
}

}  // namespace velt
