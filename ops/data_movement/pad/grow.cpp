#include "ops/data_movement/pad/grow.h"

#include "foundation/short_list.h"
#include "ops/data_movement/arrange.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <numeric>
#include <utility>

namespace velt {
namespace {

// What is done last has the longest runs.
short_list<size_t, max_rank> innermost_first(const view& tensor) {
  short_list<size_t, max_rank> order(tensor.rank);
  std::iota(order.begin(), order.end(), size_t{0});
  std::ranges::stable_sort(order, {}, [&](size_t k) { return std::abs(tensor.stride[k]); });
  return order;
}

// Copies between parts of equal sizes, several times along one more dimension.
int copy(const view& to, const view& from, const axis& repeated = {}) {
  std::array<axis, max_rank + 1> axes;
  for (size_t k = 0; k < to.rank; ++k) axes[k] = {to.size[k], to.stride[k], from.stride[k]};
  axes[to.rank] = repeated;
  const loop_nest<2> nest = plan_copy(std::span(axes).first(to.rank + 1));
  return run_copy(nest, true, to.data, to.data_type, from.data, from.data_type);
}

bool fits(const view& to, const view& from, std::span<const pad_amount> amounts, uint32_t mode) {
  if (to.rank != from.rank || to.rank != amounts.size()) return false;
  for (size_t k = 0; k < to.rank; ++k) {
    const auto border = checked_add(amounts[k].before, amounts[k].after);
    const auto size = border ? checked_add(*border, uint64_t{from.size[k]}) : border;
    if (size != to.size[k] || !can_pad(mode, from.size[k], amounts[k])) return false;
  }
  return true;
}

}  // namespace

int pad_tensor(const view& to, const view& from, std::span<const pad_amount> amounts, uint32_t mode,
               const void* value) {
  if (!fits(to, from, amounts, mode)) return -1;
  view done = to;                                // what is written so far: the centre first
  for (size_t k = 0; k < to.rank; ++k) {
    done.size[k] = from.size[k];
    advance(done, static_cast<ptrdiff_t>(amounts[k].before) * to.stride[k]);
  }
  if (const int failure = copy(done, from)) return failure;

  for (const size_t k : innermost_first(to)) {
    // `count` elements from position `at` on, counted from the first one that is written; those of a mirror or a copied
    // edge begin at `source`.
    const auto write = [&](ptrdiff_t at, uint64_t count, ptrdiff_t source) {
      view part = done, like = done;
      part.size[k] = count;
      advance(part, at * to.stride[k]);
      if (mode == pad_constant) {
        std::ranges::fill(like.stride, 0);
        like.data = const_cast<void*>(value);
      } else {
        advance(like, source * to.stride[k]);
        like.stride[k] = mode == pad_replicate ? 0 : -to.stride[k];
      }
      return copy(part, like);
    };
    const auto size = static_cast<ptrdiff_t>(from.size[k]), before = static_cast<ptrdiff_t>(amounts[k].before);
    const ptrdiff_t edge = mode == pad_reflect;  // a reflection leaves out the outermost element
    if (write(-before, amounts[k].before, mode == pad_replicate ? 0 : before - 1 + edge) != 0 ||
        write(size, amounts[k].after, size - 1 - edge) != 0)
      return -1;
    advance(done, -before * to.stride[k]);
    done.size[k] = to.size[k];
  }
  return 0;
}

int tile_tensor(const view& to, const view& from, std::span<const int64_t> reps) {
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
    return copy(part, std::exchange(any_written, true) ? done : from, {count, distance, 0});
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
