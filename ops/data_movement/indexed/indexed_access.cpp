// How tensors, indices and slices belong together.
#include "ops/data_movement/indexed/indexed_copy.h"

namespace velt {
namespace {

// The dimensions over which indices are walked, with their strides on all sides.
class walk {
 public:
  void add(size_t size, ptrdiff_t packed, ptrdiff_t indexed, ptrdiff_t indices) {
    axes_[count_++] = {size, {packed, indexed, indices}};
  }
  loop_nest<3> nest(bool first_fastest) const {
    loop_nest<3> result;
    for (size_t i = 0; i < count_; ++i) {
      const auto& [size, strides] = axes_[first_fastest ? i : count_ - 1 - i];
      result.add(size, strides);
    }
    drop_units(result);
    merge(result);
    return result;
  }

 private:
  struct dimension { size_t size; std::array<ptrdiff_t, 3> strides; };
  std::array<dimension, max_rank> axes_;
  size_t count_ = 0;
};

}  // namespace

std::optional<indexed_access> access_slices(const indexed_tensors& tensors, size_t axis, size_t batch,
                                            bool first_fastest) {
  const auto& [indexed, indices, packed] = tensors;
  if (axis >= indexed.rank || batch > axis || batch > indices.rank ||
      packed.rank + 1 + batch != indexed.rank + indices.rank)
    return std::nullopt;
  const size_t inner = indices.rank - batch;         // dimensions that take the place of the axis
  for (size_t k = batch; k < indices.rank; ++k)
    if (packed.size[axis + k - batch] != indices.size[k]) return std::nullopt;
  indexed_access access;
  access.components[0] = {indexed.size[axis], indexed.stride[axis]};
  walk positions;
  for (size_t k = 0; k < indexed.rank; ++k) {
    if (k == axis) {
      for (size_t i = batch; i < indices.rank; ++i)
        positions.add(indices.size[i], packed.stride[axis + i - batch], 0, indices.stride[i]);
      continue;
    }
    const size_t at = k < axis ? k : k - 1 + inner;
    if (packed.size[at] != indexed.size[k] || (k < batch && indices.size[k] != indexed.size[k])) return std::nullopt;
    if (k < batch) positions.add(indexed.size[k], packed.stride[at], indexed.stride[k], indices.stride[k]);
    else if (k < axis && !first_fastest)         // rows, so that memory is read and written in order
      positions.add(indexed.size[k], packed.stride[at], indexed.stride[k], 0);
    else access.slice[access.slice_rank++] = {indexed.size[k], packed.stride[at], indexed.stride[k]};
  }
  access.positions = positions.nest(first_fastest);
  return access;
}

std::optional<indexed_access> access_elements(const indexed_tensors& tensors, size_t axis) {
  const auto& [indexed, indices, packed] = tensors;
  if (axis >= indexed.rank || indices.rank != indexed.rank || packed.rank != indexed.rank) return std::nullopt;
  indexed_access access;
  access.components[0] = {indexed.size[axis], indexed.stride[axis]};
  walk positions;
  for (size_t k = 0; k < indexed.rank; ++k) {
    if (packed.size[k] != indices.size[k] || (k != axis && indices.size[k] > indexed.size[k])) return std::nullopt;
    positions.add(indices.size[k], packed.stride[k], k == axis ? 0 : indexed.stride[k], indices.stride[k]);
  }
  access.positions = positions.nest(false);
  return access;
}

std::optional<indexed_access> access_tuples(const indexed_tensors& tensors, size_t batch, bool first_fastest) {
  const auto& [indexed, indices, packed] = tensors;
  if (indices.rank == 0 || batch >= indices.rank) return std::nullopt;
  const size_t last = indices.rank - 1, depth = indices.size[last];
  if (batch > indexed.rank || depth > indexed.rank - batch || packed.rank + depth != last + indexed.rank - batch)
    return std::nullopt;
  indexed_access access;
  access.component_count = depth;
  access.component_stride = indices.stride[last];
  for (size_t c = 0; c < depth; ++c) access.components[c] = {indexed.size[batch + c], indexed.stride[batch + c]};
  walk positions;
  for (size_t k = 0; k < last; ++k) {
    if (packed.size[k] != indices.size[k] || (k < batch && indexed.size[k] != indices.size[k])) return std::nullopt;
    positions.add(indices.size[k], packed.stride[k], k < batch ? indexed.stride[k] : 0, indices.stride[k]);
  }
  for (size_t k = batch + depth, at = last; k < indexed.rank; ++k, ++at) {
    if (packed.size[at] != indexed.size[k]) return std::nullopt;
    access.slice[access.slice_rank++] = {indexed.size[k], packed.stride[at], indexed.stride[k]};
  }
  access.positions = positions.nest(first_fastest);
  return access;
}

}  // namespace velt
