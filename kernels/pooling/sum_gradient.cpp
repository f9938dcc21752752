#include "kernels/pooling/sum_gradient.h"

#include "foundation/element.h"
#include "foundation/thread_scratch.h"

#include <numeric>

namespace velt {
namespace {

// The same windows inside the image, without what lies behind it in each. A single one may have any step.
constexpr window_axis trimmed(window_axis axis) {
  axis.window = std::min(axis.window, axis.in + axis.before);
  if (axis.out == 1) axis.step = std::max<int64_t>(1, axis.window);
  return axis;
}

// Blocks whose elements lie in the same places of their windows differ by the first of these alone.
std::vector<block_windows> find_windows(const window_axis& columns) {
  std::vector<block_windows> blocks(static_cast<size_t>((columns.in - 1) / pool_block + 1));
  const int64_t apart = columns.step / std::gcd(columns.step, int64_t{pool_block});  // blocks
  for (int64_t i = 0; i < std::ssize(blocks); ++i) {
    block_windows& block = blocks[static_cast<size_t>(i)];
    const int64_t begin = i * pool_block + columns.before;
    if (i >= apart && begin + pool_block <= columns.out * columns.step) {
      block = blocks[static_cast<size_t>(i - apart)];
      block.first += static_cast<int32_t>(apart * pool_block / columns.step);
      continue;
    }
    for (int64_t k = 0; k < pool_block; ++k) {
      const int64_t window = std::min((begin + k) / columns.step, columns.out - 1);
      if (k == 0) block.first = static_cast<int32_t>(window);
      block.further[k] = static_cast<int32_t>(window) - block.first;
      block.seen |= uint32_t{begin + k - window * columns.step < columns.window} << k;
    }
  }
  return blocks;
}

}  // namespace

sum_gradient::sum_gradient(const window_axis& rows, const window_axis& columns, float nothing)
    : rows_(trimmed(rows)), columns_(trimmed(columns)), nothing_(nothing) {
  if (rows_.step >= rows_.window && columns_.step >= columns_.window) blocks_ = find_windows(columns_);
}

void sum_gradient::add_to_row(float* row, const float* spread, bool rounds) const {
  const auto add = for_this_processor(pool_gradients_of).add_shares;
  const auto n = static_cast<size_t>(columns_.in);
  if (!rounds) return add(row, spread, n, columns_.window);
  for (int64_t k = 0; k < columns_.window; ++k) {
    add(row, spread + k, n, 1);
    for (size_t x = 0; x < n; ++x) row[x] = to_float(to_bf16(row[x]));
  }
}

void sum_gradient::give(const float* of_windows, float factor, float* plane, ptrdiff_t line, bool adds,
                        bool rounds) const {
  if (!blocks_.empty())
    return for_this_processor(pool_gradients_of)
        .repeat({of_windows, plane, line, rows_, columns_, blocks_.data(), adds, factor});
  for (int64_t y = 0; y < rows_.in && !adds; ++y) std::fill_n(plane + y * line, columns_.in, 0.0f);
  // Numbers of a line are spread out as their windows are. Each element then finds those that reach it side by side.
  const int64_t before = columns_.window - 1, out = columns_.out, step = columns_.step,
                room = before + std::max(columns_.in + columns_.before, out * step);
  auto* const spread = static_cast<float*>(thread_scratch(static_cast<size_t>(room) * sizeof(float)));
  std::fill_n(spread, room, nothing_);
  for (int64_t y = 0; y < rows_.out; ++y, of_windows += out) {
    for (int64_t i = 0; i < out; ++i) spread[before + i * step] = of_windows[i] * factor;
    const window_axis::taps rows = taps_inside(rows_, y);
    for (int64_t i = 0; i < rows.count; ++i)
      add_to_row(plane + (rows.position + i) * line, spread + columns_.before, rounds);
  }
}

}  // namespace velt
