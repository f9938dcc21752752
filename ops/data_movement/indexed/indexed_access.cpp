// Plans gathers and scatters: matches the dimensions of the indexed tensor, of the indices and of the gathered slices,
// and builds loop nests for them.
#include "ops/data_movement/indexed/indexed_copy.h"

namespace velt {
namespace {

constexpr size_t absent = ~size_t{0};

// `count` successive dimensions of the gathered tensor that other tensors have, too. `gathered`, `indexed` and
// `indices` are the numbers of the first of these dimensions in each tensor, or `absent`.
struct common_dimensions {
  size_t count;
  size_t gathered, indexed = absent, indices = absent;
};

bool have_matching_sizes(const indexed_tensors& tensors, const common_dimensions& dimensions) {
  for (size_t i = 0; i < dimensions.count; ++i) {
    const size_t size = tensors.gathered.size[dimensions.gathered + i];
    if (dimensions.indexed != absent && tensors.indexed.size[dimensions.indexed + i] != size) return false;
    if (dimensions.indices != absent && tensors.indices.size[dimensions.indices + i] != size) return false;
  }
  return true;
}

// Makes the dimensions a part of each slice that an index selects.
void add_slice_dimensions(access_plan& plan, const indexed_tensors& tensors, const common_dimensions& dimensions) {
  for (size_t i = 0; i < dimensions.count; ++i)
    plan.add_slice_dimension({.size = tensors.gathered.size[dimensions.gathered + i],
                              .out_stride = tensors.gathered.stride[dimensions.gathered + i],
                              .in_stride = tensors.indexed.stride[dimensions.indexed + i]});
}

// Builds the loop nest over the indices.
class index_nest_builder {
 public:
  explicit index_nest_builder(const indexed_tensors& tensors) : tensors_(tensors) {}

  // Adds a loop for each dimension, inside the previous loops.
  void add_loops(const common_dimensions& dimensions) {
    for (size_t i = 0; i < dimensions.count; ++i) {
      const auto get_stride = [&](const view& tensor, size_t first) {
        return first == absent ? 0 : tensor.stride[first + i];
      };
      loops_[loop_count_] = {.size = tensors_.gathered.size[dimensions.gathered + i],
                             .strides = {get_stride(tensors_.gathered, dimensions.gathered),
                                         get_stride(tensors_.indexed, dimensions.indexed),
                                         get_stride(tensors_.indices, dimensions.indices)}};
      ++loop_count_;
    }
  }

  // Returns the loop nest. With `column_major`, the loops are nested in reverse order.
  loop_nest<3> make_nest(bool column_major = false) const {
    loop_nest<3> result;
    for (size_t i = 0; i < loop_count_; ++i) {
      // A loop nest begins with its innermost loop.
      const loop& next_loop = loops_[column_major ? i : loop_count_ - 1 - i];
      result.add_dimension(next_loop.size, next_loop.strides);
    }
    remove_unit_dimensions(result);
    merge_dimensions(result);
    return result;
  }

 private:
  struct loop { size_t size; std::array<ptrdiff_t, 3> strides; };

  const indexed_tensors& tensors_;
  std::array<loop, max_rank> loops_;
  size_t loop_count_ = 0;
};

}  // namespace

// Plans a gather or scatter in which an index selects all elements at one position of `axis`. The dimensions of the
// tensors are
//
//   indexed:   batch, outer dimensions, `axis`, inner dimensions
//   indices:   batch, index dimensions
//   gathered:  batch, outer dimensions, index dimensions, inner dimensions
//
// For example, 3 indices along axis 1 of a tensor [4, 100, 8] select a tensor [4, 3, 8]. The plan has a loop nest over
// the indices, and the dimensions of the slice that each index selects.
std::optional<access_plan> plan_slice_access(const indexed_tensors& tensors, size_t axis, size_t batch_rank,
                                             bool column_major) {
  const auto& [indexed, indices, gathered] = tensors;
  if (axis >= indexed.rank || batch_rank > axis || batch_rank > indices.rank) return std::nullopt;
  const size_t index_rank = indices.rank - batch_rank;
  const size_t inner_rank = indexed.rank - axis - 1;
  if (gathered.rank != axis + index_rank + inner_rank) return std::nullopt;

  const common_dimensions batch = {.count = batch_rank, .gathered = 0, .indexed = 0, .indices = 0};
  const common_dimensions outer = {.count = axis - batch_rank, .gathered = batch_rank, .indexed = batch_rank};
  const common_dimensions index = {.count = index_rank, .gathered = axis, .indices = batch_rank};
  const common_dimensions inner = {.count = inner_rank, .gathered = axis + index_rank, .indexed = axis + 1};
  if (!have_matching_sizes(tensors, batch) || !have_matching_sizes(tensors, outer)) return std::nullopt;
  if (!have_matching_sizes(tensors, index) || !have_matching_sizes(tensors, inner)) return std::nullopt;

  access_plan plan;
  plan.selected_dimensions[0] = {.size = indexed.size[axis], .stride = indexed.stride[axis]};
  index_nest_builder nest_builder(tensors);
  nest_builder.add_loops(batch);
  // In row-major order, the outer dimensions become loops around the indices, instead of dimensions of a slice. Then
  // memory is accessed in order.
  if (column_major) add_slice_dimensions(plan, tensors, outer);
  else nest_builder.add_loops(outer);
  nest_builder.add_loops(index);
  add_slice_dimensions(plan, tensors, inner);
  plan.index_nest = nest_builder.make_nest(column_major);
  return plan;
}

// Plans a gather or scatter in which each element has its own index along `axis`. In all other dimensions, it has the
// same position in both tensors. For example, with axis 1, gathered[i, j] corresponds to indexed[i, indices[i, j]].
std::optional<access_plan> plan_element_access(const indexed_tensors& tensors, size_t axis) {
  const auto& [indexed, indices, gathered] = tensors;
  if (axis >= indexed.rank || indices.rank != indexed.rank || !have_same_sizes(gathered, indices)) return std::nullopt;
  for (size_t k = 0; k < indexed.rank; ++k)
    if (k != axis && indices.size[k] > indexed.size[k]) return std::nullopt;

  access_plan plan;
  plan.selected_dimensions[0] = {.size = indexed.size[axis], .stride = indexed.stride[axis]};
  index_nest_builder nest_builder(tensors);
  const size_t next_axis = axis + 1;
  nest_builder.add_loops({.count = axis, .gathered = 0, .indexed = 0, .indices = 0});
  // Along `axis`, the indices determine the positions in `indexed`.
  nest_builder.add_loops({.count = 1, .gathered = axis, .indices = axis});
  nest_builder.add_loops(
      {.count = indexed.rank - next_axis, .gathered = next_axis, .indexed = next_axis, .indices = next_axis});
  plan.index_nest = nest_builder.make_nest();
  return plan;
}

// Plans a gather or scatter in which a tuple of indices selects a position in several dimensions. The dimensions of the
// tensors are
//
//   indexed:   batch, dimensions in which a tuple selects a position, inner dimensions
//   indices:   batch, index dimensions, length of the tuples
//   gathered:  batch, index dimensions, inner dimensions
//
// For example, 10 tuples of 2 indices, which are a tensor [10, 2], select 10 vectors of a tensor [5, 6, 7], which are a
// tensor [10, 7]. With `column_major`, the first dimension is the innermost loop, instead of the last one.
std::optional<access_plan> plan_tuple_access(const indexed_tensors& tensors, size_t batch_rank, bool column_major) {
  const auto& [indexed, indices, gathered] = tensors;
  if (batch_rank >= indices.rank || batch_rank > indexed.rank) return std::nullopt;
  const size_t tuple_axis = indices.rank - 1;
  const size_t tuple_length = indices.size[tuple_axis];
  if (tuple_length > indexed.rank - batch_rank) return std::nullopt;
  const size_t first_inner_axis = batch_rank + tuple_length;
  const size_t inner_rank = indexed.rank - first_inner_axis;
  if (gathered.rank != tuple_axis + inner_rank) return std::nullopt;

  const common_dimensions batch = {.count = batch_rank, .gathered = 0, .indexed = 0, .indices = 0};
  // The indexed tensor doesn't have the index dimensions, so `.indexed` is left out.
  const common_dimensions index = {
      .count = tuple_axis - batch_rank, .gathered = batch_rank, .indices = batch_rank};
  const common_dimensions inner = {.count = inner_rank, .gathered = tuple_axis, .indexed = first_inner_axis};
  if (!have_matching_sizes(tensors, batch) || !have_matching_sizes(tensors, index)) return std::nullopt;
  if (!have_matching_sizes(tensors, inner)) return std::nullopt;

  access_plan plan;
  plan.tuple_length = tuple_length;
  plan.tuple_component_stride = indices.stride[tuple_axis];
  for (size_t c = 0; c < tuple_length; ++c)
    plan.selected_dimensions[c] = {.size = indexed.size[batch_rank + c], .stride = indexed.stride[batch_rank + c]};
  index_nest_builder nest_builder(tensors);
  nest_builder.add_loops(batch);
  nest_builder.add_loops(index);
  add_slice_dimensions(plan, tensors, inner);
  plan.index_nest = nest_builder.make_nest(column_major);
  return plan;
}

}  // namespace velt
