// Copies the slices of a tensor that indices select. Gathers, scatters and lists use these functions, in graphs and in
// the C interface.
//
// An index selects a slice of the `indexed` tensor. The `gathered` tensor holds the selected slices in the order of the
// indices. For example, the indices 2, 0, 2 select three rows of a table. A gather copies slices from `indexed` to
// `gathered`, and a scatter copies them from `gathered` to `indexed`.
#pragma once

#include "foundation/view.h"
#include "ops/data_movement/copy_plan.h"

#include <array>
#include <functional>
#include <optional>
#include <span>

namespace velt {

// What to do with an index that is out of range.
enum class invalid_index_policy : uint8_t {
  // Adds the size of the dimension to a negative index. If the index is still out of range, selects position 0.
  wrap_or_use_first,
  reject,
  use_first,           // selects position 0, also for negative indices
  wrap_or_reject
};
constexpr bool can_reject_indices(invalid_index_policy policy) {
  return policy == invalid_index_policy::reject || policy == invalid_index_policy::wrap_or_reject;
}
constexpr bool can_wrap_indices(invalid_index_policy policy) {
  return policy == invalid_index_policy::wrap_or_use_first || policy == invalid_index_policy::wrap_or_reject;
}

// How a gather or scatter finds the slices that its indices select.
struct access_plan {
  // The loop nest over all indices, or over all index tuples, which select a position in several dimensions at once.
  // Each loop has a stride in `gathered`, in `indexed` and in the indices; `index_side` and `indices_operand` are the
  // numbers of these operands. If a scatter writes to a position several times, the order of this nest determines which
  // update remains.
  loop_nest<3> index_nest;
  // The dimensions of `indexed` in which an index tuple selects a position. An index that isn't part of a tuple counts
  // as a tuple of length 1.
  struct selected_dimension { size_t size = 0; ptrdiff_t stride = 0; };
  std::array<selected_dimension, max_rank> selected_dimensions;
  size_t tuple_length = 1;
  // The distance between the indices of a tuple, in elements.
  ptrdiff_t tuple_component_stride = 0;
  // Dimensions of a slice; `out_stride` is the stride in `gathered`, `in_stride` in `indexed`.
  std::array<copy_axis, max_rank> slice_dimensions;
  size_t slice_rank = 0;

  std::span<const copy_axis> slice_axes() const { return std::span(slice_dimensions).first(slice_rank); }
  void add_slice_dimension(const copy_axis& dimension) { slice_dimensions[slice_rank++] = dimension; }
};

struct indexed_tensors { const view &indexed, &indices, &gathered; };

// The `plan_..._access` functions plan a gather or scatter. They return nullopt if the shapes of the three tensors
// don't match. With `column_major`, the first dimension of the indices is the innermost loop, instead of the last
// dimension.
//
// In `plan_slice_access`, an index selects all elements at one position of dimension `axis`. `gathered` has the
// dimensions of `indexed`, with those of the indices in place of `axis`. The first `batch_rank` dimensions are common
// to all three tensors.
std::optional<access_plan> plan_slice_access(const indexed_tensors& tensors, size_t axis, size_t batch_rank,
                                             bool column_major = false);
// Plans a gather or scatter in which each element of `gathered` has its own index along `axis`. In all other
// dimensions, `indexed` may be larger than the indices.
std::optional<access_plan> plan_element_access(const indexed_tensors& tensors, size_t axis);
// Plans a gather or scatter in which the last dimension of the indices contains tuples. A tuple selects a position in
// several dimensions of `indexed` at once.
std::optional<access_plan> plan_tuple_access(const indexed_tensors& tensors, size_t batch_rank,
                                             bool column_major = false);

// The offsets of a slice from the start of `gathered` and of `indexed`, in elements. An `index_side` selects one of
// these two tensors, and its offset in the array.
enum index_side : uint8_t { gathered_side, indexed_side };
using slice_offsets = std::array<ptrdiff_t, 2>;
constexpr index_side opposite_side(index_side side) { return side == gathered_side ? indexed_side : gathered_side; }
// The operands of `access_plan::index_nest` are the tensors of both sides, and the indices.
inline constexpr size_t indices_operand = 2;

// The offsets of the slices that a sequence of indices selects in each of `row_count` rows. For example, a gather of
// columns 3 and 1 of a matrix [10, 4] has slices of a single element. Then `indexed_offsets` is {3, 1},
// `gathered_stride` is 1, `row_count` is 10, and `row_strides` is {2, 4}. All offsets and strides are in elements.
struct resolved_indices {
  // Offsets of the selected slices in `indexed`, relative to `first_row_offsets`.
  std::span<const ptrdiff_t> indexed_offsets;
  ptrdiff_t gathered_stride;                     // distance between successive slices in `gathered`
  slice_offsets first_row_offsets;
  size_t row_count;
  slice_offsets row_strides;

  slice_offsets offsets_of_row(size_t r) const {
    const auto row = static_cast<ptrdiff_t>(r);
    return {first_row_offsets[gathered_side] + row * row_strides[gathered_side],
            first_row_offsets[indexed_side] + row * row_strides[indexed_side]};
  }
  slice_offsets offsets_of_slice(const slice_offsets& row_offsets, size_t i) const {
    return {row_offsets[gathered_side] + static_cast<ptrdiff_t>(i) * gathered_stride,
            row_offsets[indexed_side] + indexed_offsets[i]};
  }
  template <class F> void for_each_slice(F&& visit_slice) const {
    for (size_t r = 0; r < row_count; ++r) {
      const auto [gathered_start, indexed_start] = offsets_of_row(r);
      ptrdiff_t gathered_offset = gathered_start;
      for (const ptrdiff_t indexed_offset : indexed_offsets) {
        visit_slice(slice_offsets{gathered_offset, indexed_start + indexed_offset});
        gathered_offset += gathered_stride;
      }
    }
  }
};
class slice_visitor {
 public:
  virtual void visit_slices(const resolved_indices& indices) const = 0;

 protected:
  ~slice_visitor() = default;
};

// Finds the slices that the indices select, and passes many of them at a time to visitor.visit_slices(). Returns
//
// - 0 on success;
// - `index_out_of_range` at the first index that is rejected, or that refers to an empty dimension. The slices of all
//   indices before it have been visited;
// - -1 if the indices aren't integers.
int visit_selected_slices(const access_plan& plan, const view& indices, invalid_index_policy index_policy,
                          const slice_visitor& visitor);

// A part of a gather or scatter that is processed separately.
struct access_chunk {
  access_plan plan;
  view indexed, indices, gathered;

  indexed_tensors tensors() const { return {indexed, indices, gathered}; }
};
// Returns the chunk that consists of the iterations in `iterations` of one loop of the index nest.
access_chunk make_index_chunk(const access_plan& plan, const indexed_tensors& tensors, size_t loop, range iterations);

// Splits a gather or scatter into chunks, and calls process_chunk(plan, tensors) for each, on at most `threads`
// threads (0: all). Different chunks write to different positions. There is only one chunk if there are few elements,
// or if an index may be rejected. Returns 0 if all chunks succeed, and otherwise the error of any chunk.
//
// Pass lambdas as std::ref(lambda). Otherwise, std::function allocates memory for what they capture.
using process_chunk_function = std::function<int(const access_plan&, const indexed_tensors&)>;
int process_chunks_in_parallel(const access_plan& plan, const indexed_tensors& tensors,
                               invalid_index_policy index_policy, index_side out_side, size_t threads,
                               const process_chunk_function& process_chunk);

// Copies the slices that the indices select: from `indexed` to `gathered` if `out_side` is `gathered_side` (a gather),
// and from `gathered` to `indexed` if it is `indexed_side` (a scatter). Converts between types like `convert_elements`.
// Returns the result of `visit_selected_slices`, or -1 if the types can't be converted. Uses at most `threads` threads
// (0: all).
int copy_selected_slices(const access_plan& plan, const indexed_tensors& tensors, invalid_index_policy index_policy,
                         index_side out_side, size_t threads = 1);

// Returns the loop nest that copies a single slice.
loop_nest<2> plan_slice_copy(const access_plan& plan, index_side out_side);

}  // namespace velt
