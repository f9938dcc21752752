// The copy behind gathers, scatters and lists, in graphs and in classic layers.
//
// An index selects a slice of the `indexed` tensor. The `gathered` tensor holds the selected slices in the order of
// their indices, such as rows 2, 0 and 2 of a table. A gather copies them there, and a scatter copies them back.
#pragma once

#include "foundation/view.h"
#include "ops/data_movement/copy_plan.h"

#include <array>
#include <functional>
#include <optional>
#include <span>

namespace velt {

// What happens to an index that is out of range.
enum class index_rule : uint8_t {
  wrap_or_first,       // adds the dimension's size to a negative index; selects position 0 if it is still out of range
  reject,
  first,               // selects position 0, also for negative indices
  wrap_or_reject
};

struct indexed_access {
  // The loop nest over the indices, or index tuples, with strides in `gathered`, `indexed` and the indices. If a
  // scatter writes to a position several times, the order of the nest determines which update is the last.
  loop_nest<3> index_nest;
  // the dimension that a component of an index tuple refers to
  struct component { size_t size = 0; ptrdiff_t stride = 0; };
  std::array<component, max_rank> components;
  size_t component_count = 1;
  // distance of a tuple's components in the indices
  ptrdiff_t component_stride = 0;
  // `out_stride`: in `gathered`; `in_stride`: in `indexed`
  std::array<copy_axis, max_rank> slice;
  size_t slice_rank = 0;

  std::span<const copy_axis> slice_axes() const { return std::span(slice).first(slice_rank); }
};

struct indexed_tensors { const view &indexed, &indices, &gathered; };

// These functions match the dimensions of the three tensors. They return nullopt if the shapes don't fit each other.
// With `column_major`, the first dimension of the indices is the innermost loop, instead of the last one.
//
// For `plan_slice_access`, an index selects everything at a position of `axis`. `gathered` has the dimensions of
// `indexed` before the axis, then those of the indices, then the remaining ones of `indexed`. The first `batch_rank`
// dimensions are common to all three tensors.
std::optional<indexed_access> plan_slice_access(const indexed_tensors& tensors, size_t axis, size_t batch_rank,
                                                bool column_major = false);
// Each element has its own index along the axis. The other dimensions of `indexed` may be larger than those of the
// indices.
std::optional<indexed_access> plan_element_access(const indexed_tensors& tensors, size_t axis);
// The last dimension of the indices holds tuples, which select a position in several dimensions of `indexed`.
std::optional<indexed_access> plan_tuple_access(const indexed_tensors& tensors, size_t batch_rank,
                                                bool column_major = false);

// The offsets of a slice in both tensors, in elements.
enum index_side : uint8_t { gathered_side, indexed_side };
using slice_offsets = std::array<ptrdiff_t, 2>;

// A range of successive indices that have been resolved to offsets, and are used for each of some rows.
struct resolved_indices {
  std::span<const ptrdiff_t> indexed_offsets;    // of the selected slices in `indexed`, relative to `start`
  ptrdiff_t gathered_stride;                     // from one slice to the next
  slice_offsets start;
  size_t rows;
  slice_offsets row_strides;

  slice_offsets row_start(size_t r) const {
    const auto n = static_cast<ptrdiff_t>(r);
    return {start[gathered_side] + n * row_strides[gathered_side], start[indexed_side] + n * row_strides[indexed_side]};
  }
  slice_offsets offsets_in_row(const slice_offsets& row_offsets, size_t i) const {
    return {row_offsets[gathered_side] + static_cast<ptrdiff_t>(i) * gathered_stride,
            row_offsets[indexed_side] + indexed_offsets[i]};
  }
  template <class F> void for_each(F&& f) const {
    for (size_t r = 0; r < rows; ++r) {
      const auto [gathered, indexed] = row_start(r);
      ptrdiff_t gathered_offset = gathered;
      for (const ptrdiff_t indexed_offset : indexed_offsets)
        f(slice_offsets{gathered_offset, indexed + indexed_offset}), gathered_offset += gathered_stride;
    }
  }
};
class slice_visitor {
 public:
  virtual void visit(const resolved_indices& indices) const = 0;

 protected:
  ~slice_visitor() = default;
};

// Resolves all indices and calls the visitor for ranges of them. Returns
//
// - 0 on success;
// - `index_out_of_range` at the first index that is rejected, or out of range in an empty dimension; all slices before
//   it have been visited;
// - -1 if the indices aren't integers.
int for_each_index(const indexed_access& access, const view& indices, index_rule rule, const slice_visitor& visitor);

// Splits the slices into chunks that write to different positions, and calls function(access, tensors) for each chunk,
// on at most `threads` threads (0: all). Calls it only once if there are few elements, or if an index may be rejected.
// Returns 0, or the error of any chunk.
using access_function = std::function<int(const indexed_access&, const indexed_tensors&)>;
int parallel_access(const indexed_access& access, const indexed_tensors& tensors, index_rule rule, index_side out_side,
                    size_t threads, const access_function& function);

// Copies the selected slices to `out_side`: `gathered_side` gathers, and `indexed_side` scatters. Converts between
// types as `convert_elements` does. Returns the same as `for_each_index`, or -1 if the types can't be converted.
// `threads` has the same meaning as for `parallel_access`.
int copy_indexed(const indexed_access& access, const indexed_tensors& tensors, index_rule rule, index_side out_side,
                 size_t threads = 1);

// Plans the copy of one slice.
loop_nest<2> plan_slice_copy(const indexed_access& access, index_side out_side);

}  // namespace velt
