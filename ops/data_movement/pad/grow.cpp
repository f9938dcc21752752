#include "ops/data_movement/pad/grow.h"

#include "foundation/element.h"
#include "foundation/small_vector.h"
#include "foundation/work_split.h"
#include "kernels/data_movement/lines.h"
#include "ops/data_movement/arrange.h"
#include "platform/parallel.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdlib>
#include <numeric>
#include <utility>

namespace velt {
namespace {

// What is done last has the longest runs.
small_vector<size_t, max_rank> innermost_first(const view& tensor) {
  small_vector<size_t, max_rank> order(tensor.rank);
  std::iota(order.begin(), order.end(), size_t{0});
  std::ranges::stable_sort(order, {}, [&](size_t k) { return std::abs(tensor.stride[k]); });
  return order;
}

// Between parts of equal sizes, several times along one more dimension.
loop_nest<2> plan_between(const view& to, const view& from, const axis& repeated = {}) {
  std::array<axis, max_rank + 1> axes;
  for (size_t k = 0; k < to.rank; ++k) axes[k] = {to.size[k], to.stride[k], from.stride[k]};
  axes[to.rank] = repeated;
  return plan_copy(std::span(axes).first(to.rank + 1));
}
int copy(const view& to, const view& from, bool single_thread, const axis& repeated = {}) {
  return run_copy(plan_between(to, from, repeated), single_thread, to.data, to.data_type, from.data, from.data_type);
}

// Calls f(border, inside) for what lies before and behind the inner part along dimension k, and for as many elements
// inside that the border mirrors or repeats; ends with the first answer that is not 0.
template <class F>
int for_each_border(const view& inner, size_t k, const pad_amount& amount, uint32_t mode, F&& f) {
  const ptrdiff_t stride = inner.stride[k], size = static_cast<ptrdiff_t>(inner.size[k]),
                  before = static_cast<ptrdiff_t>(amount.before);
  const auto visit = [&](ptrdiff_t at, uint64_t count, ptrdiff_t source) {
    view border = inner, inside = inner;
    border.size[k] = inside.size[k] = count;
    advance(border, at * stride);
    advance(inside, source * stride);
    inside.stride[k] = mode == pad_replicate ? 0 : -stride;
    return count == 0 ? 0 : f(border, inside);
  };
  const ptrdiff_t edge = mode == pad_reflect;    // a reflection leaves out the outermost element
  const int result = visit(-before, amount.before, mode == pad_replicate ? 0 : before - 1 + edge);
  return result ? result : visit(size, amount.after, size - 1 - edge);
}

bool fits(const view& to, const view& from, std::span<const pad_amount> amounts, uint32_t mode) {
  if (to.rank != from.rank || to.rank != amounts.size()) return false;
  for (size_t k = 0; k < to.rank; ++k) {
    const auto border = checked_add(amounts[k].before, amounts[k].after);
    const auto size = checked_add(border, uint64_t{from.size[k]});
    if (size != to.size[k] || !can_pad(mode, from.size[k], amounts[k])) return false;
  }
  return true;
}

// The centre of a tensor, which a border surrounds.
view inside(view whole, std::span<const pad_amount> amounts) {
  for (size_t k = 0; k < whole.rank; ++k) {
    whole.size[k] -= amounts[k].before + amounts[k].after;
    advance(whole, static_cast<ptrdiff_t>(amounts[k].before) * whole.stride[k]);
  }
  return whole;
}

// Constants round rows that lie in the order of memory, from `first` on: whatever is between two of them is border.
void surround_rows(loop_nest<2> rows, const view& to, std::byte* first, const view& from, const void* value,
                   bool single_thread) {
  const size_t element = element_bytes(to.data_type), elements = rows.run_length, all = rows.run_count();
  const auto size = static_cast<ptrdiff_t>(element);
  const bool has_long_rows = elements * element >= size_t{1} << 16;    // which threads share, and which may stream
  if (has_long_rows) run_copy(rows, single_thread, first, to.data_type, from.data, from.data_type);
  rows.run_length *= element;                           // from here on in bytes
  for (auto& strides : rows.stride)
    for (ptrdiff_t& stride : strides) stride *= size;
  const auto fill = [&](std::byte* begin, const std::byte* end) {
    const size_t count = static_cast<size_t>(end - begin) / element;
    move_line(element, count, static_cast<const std::byte*>(value), 0, begin, size);
  };
  const auto begin_of = [&](size_t row) {
    std::byte* begin = first;
    for_each_run(rows, {row, row + 1}, [&](const auto& offset, size_t) { begin += offset[0]; });
    return begin;
  };
  const auto run = static_cast<ptrdiff_t>(rows.run_length);
  const ptrdiff_t step = rows.rank ? rows.stride[0][0] : run, source_step = rows.rank ? rows.stride[1][0] : 0;
  std::byte constants[256];                      // between the rows of a plane
  const bool has_small_gaps = step - run <= ptrdiff_t{sizeof constants};
  if (has_small_gaps) fill(constants, constants + (step - run));

  work_split split = refined(split_runs(all, elements, single_thread), elements);
  split.columns_per_chunk = elements;
  for_each_chunk(split, elements, size_t{single_thread}, [&](range piece, size_t, size_t) {
    std::byte* done = piece.begin == 0 ? static_cast<std::byte*>(to.data) : begin_of(piece.begin);
    for_each_inner_loop(rows, piece, [&](const auto& offset, size_t count) {
      std::byte* const begin = first + offset[0];
      fill(done, begin);
      if (!has_long_rows)
        move_line(rows.run_length, count, static_cast<const std::byte*>(from.data) + offset[1], source_step, begin,
                  step);
      done = begin + static_cast<ptrdiff_t>(count - 1) * step + run;
      if (has_small_gaps)
        move_line(static_cast<size_t>(step - run), count - 1, constants, 0, begin + run, step);
      else
        for (std::byte* end = begin + run; end < done; end += step) fill(end, end + (step - run));
    });
    fill(done, piece.end == all ? element_ptr(to, element_count(to)) : begin_of(piece.end));
  });
}

int pad_with_constants(const view& to, const view& from, std::span<const pad_amount> amounts, const void* value,
                       bool single_thread) {
  const view centre = inside(to, amounts);
  const loop_nest<2> rows = plan_between(centre, from);
  const bool is_packed = plan_between(to, to).rank == 0;
  constexpr size_t short_row = 32;               // bytes
  if (is_packed && to.data_type == from.data_type && rows.run_length * element_bytes(to.data_type) > short_row) {
    surround_rows(rows, to, static_cast<std::byte*>(centre.data), from, value, single_thread);
    return 0;
  }
  view constants = to;
  std::ranges::fill(constants.stride, 0), constants.data = const_cast<void*>(value);
  const int failure = copy(to, constants, single_thread);
  return failure ? failure : run_copy(rows, single_thread, centre.data, to.data_type, from.data, from.data_type);
}

// The whole padding of tensors that fit each other.
int pad_part(const view& to, const view& from, std::span<const pad_amount> amounts, uint32_t mode, const void* value,
             bool single_thread) {
  // Outermost dimensions without a border are cut, for threads, and so that the centre is still in the cache when its
  // border comes.
  constexpr size_t cached = size_t{1} << 19;
  const size_t bytes = element_count(to) * element_bytes(to.data_type);
  const auto order = innermost_first(to);
  for (size_t i = order.size(); i-- > 0 && bytes > cached && amounts[order[i]] == pad_amount{};) {
    const size_t k = order[i], size = to.size[k], pieces = std::min(size, bytes / cached + 1);
    if (pieces < 2) continue;
    constexpr size_t enough = 8;                 // for all threads
    std::atomic<int> result = 0;
    parallel_apply(pieces, size_t{single_thread}, [&](size_t piece, size_t) {
      const range share = even_chunk(size, piece, pieces);
      view part = to, source = from;
      part.size[k] = source.size[k] = share.end - share.begin;
      advance(part, static_cast<ptrdiff_t>(share.begin) * to.stride[k]);
      if (from.data) advance(source, static_cast<ptrdiff_t>(share.begin) * from.stride[k]);
      if (const int failure = pad_part(part, source, amounts, mode, value, single_thread || pieces >= enough))
        result = failure;
    });
    return result;
  }
  if (mode == pad_constant) return pad_with_constants(to, from, amounts, value, single_thread);

  view done = inside(to, amounts);               // what is written so far: the centre first
  if (const int failure = copy(done, from, single_thread)) return failure;
  for (const size_t k : order) {
    const int result = for_each_border(done, k, amounts[k], mode, [&](const view& border, const view& source) {
      return copy(border, source, single_thread);
    });
    if (result != 0) return result;
    advance(done, -static_cast<ptrdiff_t>(amounts[k].before) * to.stride[k]);
    done.size[k] = to.size[k];
  }
  return 0;
}

}  // namespace

int pad_tensor(const view& to, const view& from, std::span<const pad_amount> amounts, uint32_t mode,
               const void* value, bool single_thread) {
  if (!fits(to, from, amounts, mode)) return -1;
  return element_count(to) == 0 ? 0 : pad_part(to, from, amounts, mode, value, single_thread);
}

int fold_border(const view& whole, std::span<const pad_amount> amounts, uint32_t mode) {
  copy_terms terms;
  terms.accumulate = true;
  const element_conversion sum(whole.data_type, whole.data_type, terms);
  if (!sum) return -1;
  view inner = whole;
  const auto order = innermost_first(whole);
  for (size_t i = order.size(); i-- > 0;) {
    const size_t k = order[i];
    inner.size[k] -= amounts[k].before + amounts[k].after;
    advance(inner, static_cast<ptrdiff_t>(amounts[k].before) * whole.stride[k]);
    for_each_border(inner, k, amounts[k], mode, [&](view& border, view& inside) {
      if (inside.stride[k] < 0)                  // sums are written forwards
        for (view* side : {&border, &inside}) advance(*side, reverse(*side, 1u << k));
      run_copy(plan_between(inside, border), 1, inside.data, border.data, sum);
      return 0;
    });
  }
  return 0;
}

int tile_tensor(const view& to, const view& from, std::span<const int64_t> reps, bool single_thread) {
  if (to.rank != from.rank || to.rank != reps.size()) return -1;
  for (size_t k = 0; k < to.rank; ++k)
    if (reps[k] < 0 || checked_mul(from.size[k], static_cast<size_t>(reps[k])) != to.size[k]) return -1;

  if (element_count(to) == 0) return 0;

  view done = to;                                // one repetition along the dimensions that are still to come
  std::copy_n(from.size, to.rank, done.size);
  bool any_written = false;
  const auto repeat = [&](size_t first, size_t count, ptrdiff_t distance) {
    view part = done;
    advance(part, static_cast<ptrdiff_t>(first) * distance);
    return copy(part, std::exchange(any_written, true) ? done : from, single_thread, {count, distance, 0});
  };
  for (const size_t k : innermost_first(to)) {
    if (reps[k] == 1) continue;
    const size_t there = any_written;
    if (repeat(there, static_cast<size_t>(reps[k]) - there, static_cast<ptrdiff_t>(from.size[k]) * to.stride[k]) != 0)
      return -1;
    done.size[k] = to.size[k];
  }
  return any_written ? 0 : repeat(0, 1, 0);
}

}  // namespace velt
