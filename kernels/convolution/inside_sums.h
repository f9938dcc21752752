// Sums of windows that reach beyond the input, without what lies outside.
#pragma once

#include "kernels/convolution/term_lists.h"

#include <array>
#include <vector>

namespace velt {

// Some positions of the output: where their windows begin in the strip, and where their sums lie.
struct position_list {
  static constexpr size_t most = 256;
  size_t count = 0;
  std::array<const float*, most> one;
  std::array<float*, most> sums;
  std::array<size_t, most> rows, columns;

  void add(const float* start, float* to, size_t y, size_t x) {
    one[count] = start, sums[count] = to, rows[count] = y, columns[count] = x;
    ++count;
  }
};

class inside_sums {
 public:
  // For a strip as `plan` says.
  inside_sums(const convolution& of, const band_plan& plan);

  // Whether leaving terms out saves time. The other functions may only be called if it does.
  bool pays() const { return !groups_.empty(); }

  // How many terms the lists have that `list` writes and `add` reads.
  size_t terms() const;
  void list(term* lists) const;

  // The sums of 32 output channels, whose weights are a panel. False, if a weight may be infinite or no number: zeros
  // outside count then, and the sums have to be made anew from whole windows.
  bool add(const position_list& positions, const float* weights, const term* lists) const;

 private:
  // Neighbouring columns of results that see the same places of the kernel, and a row of these.
  struct column_group {
    range columns;
    result_part row;
  };

  void group_columns();

  const convolution& of_;
  const band_plan& plan_;
  const convolution_kernels& kernels_ = for_this_processor(convolution_table);
  std::vector<column_group> groups_;
  std::vector<window_axis::taps> rows_seen_;             // by each row of results
};

}  // namespace velt
