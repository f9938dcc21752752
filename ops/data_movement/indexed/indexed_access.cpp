// Plans gathers and scatters: matches the dimensions of the indexed tensor, of the indices and of the gathered slices,
// and builds loop nests for them.
#include "ops/data_movement/indexed/indexed_copy.h"

namespace velt {
namespace {

// Builds the loop nest over the indices of a gather or scatter. Each loop has a stride in `gathered`, in `indexed` and
// in the indices.
class index_nest_builder {
 public:
  void add(size_t size, ptrdiff_t gathered_stride, ptrdiff_t indexed_stride, ptrdiff_t index_stride) {
    dimensions_[count_++] = {size, {gathered_stride, indexed_stride, index_stride}};
  }
  loop_nest<3> make_nest(bool column_major) const {
    loop_nest<3> result;
    for (size_t i = 0; i < count_; ++i) {
      const auto& [size, strides] = dimensions_[column_major ? i : count_ - 1 - i];
      result.add_dimension(size, strides);
    }
    remove_unit_dimensions(result);
    merge_dimensions(result);
    return result;
  }

 private:
  struct dimension { size_t size; std::array<ptrdiff_t, 3> strides; };
  std::array<dimension, max_rank> dimensions_;
  size_t count_ = 0;
};

}  // namespace

std::optional<access_plan> plan_slice_access(const indexed_tensors& tensors, size_t axis, size_t batch_rank,
                                             bool column_major) {
  const auto& [indexed, indices, gathered] = tensors;
  if (axis >= indexed.rank || batch_rank > axis || batch_rank > indices.rank ||
      gathered.rank + 1 + batch_rank != indexed.rank + indices.rank)
    return std::nullopt;
  const size_t index_rank = indices.rank - batch_rank;  // number of dimensions that replace `axis` in `gathered`
  for (size_t k = batch_rank; k < indices.rank; ++k)
    if (gathered.size[axis + k - batch_rank] != indices.size[k]) return std::nullopt;
  access_plan plan;
  plan.selected_dimensions[0] = {indexed.size[axis], indexed.stride[axis]};
  index_nest_builder nest_builder;
  for (size_t k = 0; k < indexed.rank; ++k) {
    if (k == axis) {
      for (size_t i = batch_rank; i < indices.rank; ++i)
        nest_builder.add(indices.size[i], gathered.stride[axis + i - batch_rank], 0, indices.stride[i]);
      continue;
    }
    const size_t gathered_axis = k < axis ? k : k - 1 + index_rank;
    if (gathered.size[gathered_axis] != indexed.size[k] || (k < batch_rank && indices.size[k] != indexed.size[k]))
      return std::nullopt;
    if (k < batch_rank)
      nest_builder.add(indexed.size[k], gathered.stride[gathered_axis], indexed.stride[k], indices.stride[k]);
    // Dimensions before `axis` become loops around the indices, instead of dimensions of a slice. Then memory is
    // accessed in order.
    else if (k < axis && !column_major)
      nest_builder.add(indexed.size[k], gathered.stride[gathered_axis], indexed.stride[k], 0);
    else
      plan.slice_dimensions[plan.slice_rank++] = {indexed.size[k], gathered.stride[gathered_axis],
                                                  indexed.stride[k]};
  }
  plan.index_nest = nest_builder.make_nest(column_major);
  return plan;
}

std::optional<access_plan> plan_element_access(const indexed_tensors& tensors, size_t axis) {
  const auto& [indexed, indices, gathered] = tensors;
  if (axis >= indexed.rank || indices.rank != indexed.rank || gathered.rank != indexed.rank) return std::nullopt;
  access_plan plan;
  plan.selected_dimensions[0] = {indexed.size[axis], indexed.stride[axis]};
  index_nest_builder nest_builder;
  for (size_t k = 0; k < indexed.rank; ++k) {
    if (gathered.size[k] != indices.size[k] || (k != axis && indices.size[k] > indexed.size[k])) return std::nullopt;
    nest_builder.add(indices.size[k], gathered.stride[k], k == axis ? 0 : indexed.stride[k], indices.stride[k]);
  }
  plan.index_nest = nest_builder.make_nest(false);
  return plan;
}

std::optional<access_plan> plan_tuple_access(const indexed_tensors& tensors, size_t batch_rank, bool column_major) {
  const auto& [indexed, indices, gathered] = tensors;
  if (indices.rank == 0 || batch_rank >= indices.rank) return std::nullopt;
  const size_t last_axis = indices.rank - 1, tuple_length = indices.size[last_axis];
  if (batch_rank > indexed.rank || tuple_length > indexed.rank - batch_rank ||
      gathered.rank + tuple_length != last_axis + indexed.rank - batch_rank)
    return std::nullopt;
  access_plan plan;
  plan.tuple_length = tuple_length;
  plan.tuple_component_stride = indices.stride[last_axis];
  for (size_t c = 0; c < tuple_length; ++c)
    plan.selected_dimensions[c] = {indexed.size[batch_rank + c], indexed.stride[batch_rank + c]};
  index_nest_builder nest_builder;
  for (size_t k = 0; k < last_axis; ++k) {
    if (gathered.size[k] != indices.size[k] || (k < batch_rank && indexed.size[k] != indices.size[k]))
      return std::nullopt;
    nest_builder.add(indices.size[k], gathered.stride[k], k < batch_rank ? indexed.stride[k] : 0, indices.stride[k]);
  }
  for (size_t k = batch_rank + tuple_length, gathered_axis = last_axis; k < indexed.rank; ++k, ++gathered_axis) {
    if (gathered.size[gathered_axis] != indexed.size[k]) return std::nullopt;
    plan.slice_dimensions[plan.slice_rank++] = {indexed.size[k], gathered.stride[gathered_axis], indexed.stride[k]};
  }
  plan.index_nest = nest_builder.make_nest(column_major);
  return plan;
}

}  // namespace velt
