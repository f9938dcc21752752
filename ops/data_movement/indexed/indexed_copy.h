// The one loop for everything that moves by index: gathers, scatters and lists, in graphs and in the classic interface.
//
// An index names a slice of the `indexed` tensor. In the `packed` tensor the named slices follow each other in the
// order of their indices: rows 2, 0 and 2 of a table, say. A gather copies them there, a scatter copies them back.
#pragma once

#include "foundation/view.h"
#include "ops/data_movement/copy_plan.h"

#include <array>
#include <functional>
#include <optional>
#include <span>

namespace velt {

// What becomes of an index that lies outside its dimension.
enum class index_rule : uint8_t {
  wrap_or_first,       // a negative one counts from the end, once; what still doesn't fit means position 0
  reject,
  first,               // position 0, without counting from the end
  wrap_or_reject
};

struct indexed_access {
  // One index (or tuple of them) each. Strides of the packed tensor, the indexed one and the indices; the order decides
  // which of several updates of one place comes last.
  loop_nest<3> positions;
  struct component { size_t size = 0; ptrdiff_t stride = 0; };         // of the dimension that it names
  std::array<component, max_rank> components;
  size_t component_count = 1;
  ptrdiff_t component_stride = 0;                                      // in the indices
  std::array<axis, max_rank> slice;                                    // `to`: packed, `from`: indexed
  size_t slice_rank = 0;

  std::span<const axis> slice_axes() const { return std::span(slice).first(slice_rank); }
};

struct indexed_tensors { const view &indexed, &indices, &packed; };

// How the tensors belong together, or nothing when their shapes don't. With `first_fastest` the indices are walked from
// their first dimension on, else from their last one.
//
// A position along an axis names all that lies there: packed has the dimensions of indexed before the axis, then those
// of the indices, then the rest. The first `batch` dimensions belong to all three.
std::optional<indexed_access> access_slices(const indexed_tensors& tensors, size_t axis, size_t batch,
                                            bool first_fastest = false);
// Every element has an index of its own along the axis. Other dimensions of indexed may be larger.
std::optional<indexed_access> access_elements(const indexed_tensors& tensors, size_t axis);
// The last dimension of the indices holds tuples, which name positions in as many dimensions of indexed.
std::optional<indexed_access> access_tuples(const indexed_tensors& tensors, size_t batch, bool first_fastest = false);

// Where a slice lies on both sides, in elements.
enum index_side : uint8_t { packed_side, indexed_side };
using index_place = std::array<ptrdiff_t, 2>;

// Some neighbouring indices, which name a place each, in as many rows.
struct named_places {
  std::span<const ptrdiff_t> named;              // on the indexed side, from `first` on
  ptrdiff_t packed_step;                         // from one to the next
  index_place first;
  size_t rows;
  index_place row_step;

  index_place row(size_t r) const {
    const auto n = static_cast<ptrdiff_t>(r);
    return {first[packed_side] + n * row_step[packed_side], first[indexed_side] + n * row_step[indexed_side]};
  }
  index_place in_row(const index_place& start, size_t i) const {
    return {start[packed_side] + static_cast<ptrdiff_t>(i) * packed_step, start[indexed_side] + named[i]};
  }
  template <class F> void for_each(F&& f) const {
    for (size_t r = 0; r < rows; ++r) {
      const auto [packed, indexed] = row(r);
      ptrdiff_t at = packed;
      for (const ptrdiff_t place : named) f(index_place{at, indexed + place}), at += packed_step;
    }
  }
};
class slice_mover {
 public:
  virtual void move(const named_places& places) const = 0;

 protected:
  ~slice_mover() = default;
};

// Finds the places of all indices, some at a time, and lets them be moved. Answers 0; `index_out_of_range` at the first
// that is refused or has nothing to name, when all before it are moved; -1 for indices that are no whole numbers.
int for_each_index(const indexed_access& access, const view& indices, index_rule rule, const slice_mover& mover);

// Calls work(access, tensors) for parts that write different places, on at most `threads` threads (0: as many as there
// are), or once for everything: where there is little, and by rules that may refuse an index. Answers a failure of any
// part, else 0.
using indexed_work = std::function<int(const indexed_access&, const indexed_tensors&)>;
int share_indexed(const indexed_access& access, const indexed_tensors& tensors, index_rule rule, index_side to,
                  size_t threads, const indexed_work& work);

// Copies the named slices to one side from the other: `packed_side` gathers, `indexed_side` scatters. Different types
// are converted as `convert_elements` does. Answers as `for_each_index`, and -1 for types without a conversion. Threads
// share it as `share_indexed` says.
int copy_indexed(const indexed_access& access, const indexed_tensors& tensors, index_rule rule, index_side to,
                 size_t threads = 1);

// The copy of one slice.
loop_nest<2> plan_slice(const indexed_access& access, index_side to);

}  // namespace velt
