#include "ops/data_movement/indexed/indexed_copy.h"

#include "foundation/element.h"
#include "kernels/data_movement/lines.h"

#include <algorithm>
#include <cstring>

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

// With fewer indices than this, whole slices are moved at once; with more, one part after the other, so that memory is
// read and written in order.
constexpr size_t few_indices = 16;

}  // namespace

std::optional<indexed_access> access_slices(const indexed_tensors& tensors, size_t axis, size_t batch,
                                            bool first_fastest) {
  const auto& [indexed, indices, packed] = tensors;
  if (axis >= indexed.rank || batch > axis || batch > indices.rank ||
      packed.rank + 1 + batch != indexed.rank + indices.rank)
    return std::nullopt;
  const size_t inner = indices.rank - batch;         // dimensions that take the place of the axis
  size_t index_count = 1;
  for (size_t k = batch; k < indices.rank; ++k) {
    if (packed.size[axis + k - batch] != indices.size[k]) return std::nullopt;
    index_count *= indices.size[k];
  }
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
    else if (k < axis && index_count >= few_indices && !first_fastest)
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

// --- Indices -------------------------------------------------------------------------------------------------------

namespace {

// The position that an index names, or `size` when there is none.
template <std::integral Index> size_t resolve(Index index, size_t size, index_rule rule) {
  if (std::cmp_greater_equal(index, 0) && std::cmp_less(index, size)) return static_cast<size_t>(index);
  const bool wraps = rule == index_rule::wrap_or_first || rule == index_rule::wrap_or_reject;
  if constexpr (std::is_signed_v<Index>)
    if (const int64_t wrapped = int64_t{index} + static_cast<int64_t>(size); wraps && index < 0 && wrapped >= 0)
      return static_cast<size_t>(wrapped);
  return rule == index_rule::reject || rule == index_rule::wrap_or_reject ? size : 0;
}

template <std::integral Index>
int walk_indices(const indexed_access& access, const std::byte* indices, index_rule rule, const slice_mover& mover) {
  std::array<index_place, 64> places;
  size_t found = 0;
  bool refused = false;
  const auto& stride = access.positions.stride;
  const auto place_of = [&](const std::byte* tuple, index_place& place) {
    for (size_t c = 0; c < access.component_count; ++c) {
      Index index;
      std::memcpy(&index, tuple + static_cast<ptrdiff_t>(c) * access.component_stride * ptrdiff_t{sizeof index},
                  sizeof index);
      const auto& [size, distance] = access.components[c];
      const size_t position = resolve(index, size, rule);
      if (position >= size) return false;
      place[indexed_side] += static_cast<ptrdiff_t>(position) * distance;
    }
    return true;
  };
  for_each_line(access.positions, all_rows(access.positions), [&](const auto& offset, size_t count) {
    index_place place{offset[packed_side], offset[indexed_side]};
    const std::byte* tuple = indices + offset[2] * ptrdiff_t{sizeof(Index)};
    for (size_t i = 0; i < count && !refused; ++i) {
      places[found] = place;
      if (!place_of(tuple, places[found])) {
        refused = true;
        break;
      }
      if (++found == places.size()) mover.move(places), found = 0;
      place[packed_side] += stride[packed_side][0];
      place[indexed_side] += stride[indexed_side][0];
      tuple += stride[2][0] * ptrdiff_t{sizeof(Index)};
    }
  });
  if (found != 0) mover.move(std::span(places).first(found));
  return refused ? -1005 : 0;
}

}  // namespace

int for_each_index(const indexed_access& access, const view& indices, index_rule rule, const slice_mover& mover) {
  int result = -1;
  with_type(indices.data_type, [&]<class Index>(std::type_identity<Index>) {
    if constexpr (std::is_integral_v<Index>)
      result = walk_indices<Index>(access, static_cast<const std::byte*>(indices.data), rule, mover);
  });
  return result;
}

// --- Copies --------------------------------------------------------------------------------------------------------

namespace {

// Both sides of a copy and the sizes of their elements.
struct copied_side {
  index_side to;
  std::byte* target;
  const std::byte* source;
  ptrdiff_t target_element, source_element;

  std::byte* target_at(const index_place& place) const { return target + place[to] * target_element; }
  const std::byte* source_at(const index_place& place) const { return source + place[1 - to] * source_element; }
};

template <size_t Bytes> void move_words(const copied_side& side, std::span<const index_place> places) {
  for (const index_place& place : places) std::memcpy(side.target_at(place), side.source_at(place), Bytes);
}

// Rows at random places wait for memory: they are fetched a few indices ahead.
void move_rows(const copied_side& side, std::span<const index_place> places, size_t bytes) {
  constexpr size_t ahead = 8, line = 64, longest = 1024;
  const size_t fetched = std::min(bytes, longest);
  for (size_t i = 0; i < places.size(); ++i) {
    if (i + ahead < places.size())
      for (size_t at = 0; at < fetched; at += line) __builtin_prefetch(side.source_at(places[i + ahead]) + at);
    std::memcpy(side.target_at(places[i]), side.source_at(places[i]), bytes);
  }
}

// Copies slices as they are.
struct byte_mover final : slice_mover {
  copied_side side;
  loop_nest<2> slice;

  byte_mover(const copied_side& side, const loop_nest<2>& slice) : side(side), slice(slice) {}

  void move(std::span<const index_place> places) const override {
    const size_t bytes = slice.run * static_cast<size_t>(side.target_element);
    if (slice.rank != 0) {
      for (const index_place& place : places) move_lines(side.target_at(place), side.source_at(place), bytes);
      return;
    }
    switch (bytes) {
      case 1: return move_words<1>(side, places);
      case 2: return move_words<2>(side, places);
      case 4: return move_words<4>(side, places);
      case 8: return move_words<8>(side, places);
      default: return move_rows(side, places, bytes);
    }
  }

  void move_lines(std::byte* to, const std::byte* from, size_t bytes) const {
    const ptrdiff_t size = side.target_element;
    for_each_line(slice, all_rows(slice), [&](const auto& offset, size_t count) {
      move_line(bytes, count, from + offset[1] * size, slice.stride[1][0] * size, to + offset[0] * size,
                slice.stride[0][0] * size);
    });
  }
};

struct converting_mover final : slice_mover {
  copied_side side;
  loop_nest<2> slice;
  const element_conversion& conversion;

  converting_mover(const copied_side& side, const loop_nest<2>& slice, const element_conversion& conversion)
      : side(side), slice(slice), conversion(conversion) {}

  void move(std::span<const index_place> places) const override {
    for (const index_place& place : places)
      run_copy(slice, 1, side.target_at(place), side.source_at(place), conversion);
  }
};

}  // namespace

loop_nest<2> plan_slice(const indexed_access& access, index_side to) {
  std::array<axis, max_rank> axes = access.slice;
  if (to == indexed_side)
    for (axis& each : axes) std::swap(each.to, each.from);
  return plan_copy(std::span(axes).first(access.slice_rank));
}

int copy_indexed(const indexed_access& access, const indexed_tensors& tensors, index_rule rule, index_side to) {
  const loop_nest<2> slice = plan_slice(access, to);
  if (slice.rows() == 0 || access.positions.rows() == 0) return 0;
  const view &target = to == packed_side ? tensors.packed : tensors.indexed,
             &source = to == packed_side ? tensors.indexed : tensors.packed;
  const copied_side side{to, static_cast<std::byte*>(target.data), static_cast<const std::byte*>(source.data),
                         static_cast<ptrdiff_t>(element_bytes(target.data_type)),
                         static_cast<ptrdiff_t>(element_bytes(source.data_type))};
  if (target.data_type == source.data_type && side.target_element != 0)
    return for_each_index(access, tensors.indices, rule, byte_mover(side, slice));
  const element_conversion conversion(source.data_type, target.data_type);
  return conversion ? for_each_index(access, tensors.indices, rule, converting_mover(side, slice, conversion)) : -1;
}

}  // namespace velt
