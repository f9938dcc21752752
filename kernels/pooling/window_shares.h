// Gives the elements of a row their shares of what belongs to the windows over it: the gradients of sums and averages.
//
//   const window_shares shares(columns, VELTDataTypeFloat32);
//   std::vector<float> room(shares.room());              // for one thread, and all rows
//   shares.spread(of_windows, room.data());              // a number for each window
//   shares.add(row, room.data());                        // to each row that the windows see
#pragma once

#include "kernels/pooling/pooling_kernels.h"

#include <velt/types.h>

namespace velt {

class window_shares {
 public:
  // Sums are fp32, or rounded to bf16 each time that something is added.
  window_shares(const window_axis& columns, VELTDataType sums);

  size_t room() const { return room_; }                  // in floats, which begin with 0
  void spread(const float* of_windows, float* room) const;
  // An element takes its shares in the order of the windows.
  void add(float* row, const float* room) const;

 private:
  const window_axis columns_;                            // without what lies behind the row in every window
  // Windows side by side write their shares to all of their elements. Others write them once, and each element looks
  // for those that reach it.
  const bool are_apart_;
  const size_t room_;
  void (*const add_)(const pool_shares&);
};

}  // namespace velt
