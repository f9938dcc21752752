/*
 * Spreads the numbers of one row of windows into a buffer, and then adds that buffer to each row
 * of elements. The buffer must begin with zeros, but needs no clearing between calls for the same
 * object, because each `spread` overwrites the same positions.
 */
#include "kernels/pooling/window_shares.h"

namespace velt {
namespace {

constexpr window_axis without_end(window_axis axis) {
  // With 4 elements, 1 before them and a dilation of 2, at most 4 / 2 + 1 = 3 elements of a window
  // count.
  axis.window = std::min(axis.window, std::max<int64_t>(0, axis.in + axis.before - 1) / axis.dilation + 1);
  return axis;
}
constexpr bool are_apart(const window_axis& axis) { return axis.step >= reach(axis) || axis.out == 1; }
constexpr size_t room_of(const window_axis& axis) {
  return static_cast<size_t>(are_apart(axis) ? axis.in
                                             : reach(axis) + std::max(axis.in + axis.before, axis.out * axis.step));
}

}  // namespace

window_shares::window_shares(const window_axis& columns, VELTDataType sums)
    : columns_(without_end(columns)), are_apart_(are_apart(columns_)), room_(room_of(columns_)),
      add_(sums == VELTDataTypeBFloat16 ? for_this_processor(pool_kernels_of).add_shares_bf16
                                        : for_this_processor(pool_kernels_of).add_shares) {}

void window_shares::spread(const float* of_windows, float* room) const {
  const int64_t step = columns_.step;
  if (!are_apart_) {
    // Shifted so that the windows reaching an element are found from its own position onwards,
    // never before the buffer.
    room += reach(columns_) - 1;
    for (int64_t i = 0; i < columns_.out; ++i) room[i * step] = of_windows[i];
    return;
  }
  for (int64_t k = 0; k < columns_.window; ++k) {
    const int64_t first = k * columns_.dilation - columns_.before;
    // Starts at the first window whose element is inside the row: for `first` = -3 and a step of
    // 2, i = 2 gives element 1.
    for (int64_t i = first < 0 ? (-first - 1) / step + 1 : 0; i < columns_.out && first + i * step < columns_.in; ++i)
      room[first + i * step] = of_windows[i];
  }
}

void window_shares::add(float* row, const float* room) const {
  const auto n = static_cast<size_t>(columns_.in);
  // The shares already lie at their elements, so each element takes just one.
  if (are_apart_) add_({row, room, n, 1, 0});
  else add_({row, room + columns_.before, n, columns_.window, columns_.dilation});
}

}  // namespace velt
