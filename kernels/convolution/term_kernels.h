// The innermost loop of all convolutions: sums of products whose factors lie wherever a list says. So every order of
// terms, stride, dilation and kernel shape runs at one speed.
#pragma once

#include "foundation/kernel_builds.h"

#include <cstddef>
#include <cstdint>

namespace velt {

inline constexpr size_t panel_width = 32;      // neighbours that are summed together
inline constexpr size_t terms_read_ahead = 24; // behind the last one: repeat it

struct term { int32_t wide, one; };            // floats from the two bases

struct term_sums {
  const float* wide;            // panel_width neighbours at wide + term.wide
  const float* const* one;      // for column i, one value at one[i] + term.one
  size_t columns;
  const term* terms;
  size_t count;                 // of terms, at least 1
  float* sums;                  // [columns][panel_width], unless `column` says more
  bool keep = false;            // go on from what is there; else begin with 0
  size_t column = panel_width;  // floats from the sums of one column to those of the next
  float* const* apart = nullptr;  // instead of `sums`: where those of each column are
  size_t lanes = panel_width;   // that anybody reads: the first ones; others may stay as they are
};                              // sums[i] = sums[i] + wide * one[i] for each term in order, rounded apart

// What sums [column][panel_width] become: each lane's bias is added, then they are kept between 0 and `most`.
struct panel_results {
  float* sums;
  size_t columns;
  const float* bias;            // panel_width of them; -0 changes nothing
  bool is_rectified;            // then a NaN becomes 0
  float most;
};

// The other way round: `count` neighbours in a line of the input, all times one weight.
struct line_sums {
  const float* line;            // neighbours from line + term.wide on; read up to the next multiple of line_unit
  const float* weights;         // a value at weights + term.one
  const term* terms;
  size_t count;                 // of terms, at least 1
  float* sums;                  // written up to the next multiple of line_unit
  size_t length;
  float start = 0;              // of every sum
};
inline constexpr size_t line_unit = 16;

// Results of a panel's channels along some rows, in their places.
struct row_results {
  const float* lines;           // neighbours from lines + term.wide on
  size_t line;                  // floats from one row to the next
  const float* weights;         // those of all channels from weights + term.one on
  const term* terms;
  size_t count;                 // of terms, at least 1
  size_t channels, rows, length;                       // rows are at least line_unit long
  float* to;
  ptrdiff_t plane, row;         // floats from one channel, and one row, to the next
  const float* bias;            // a value for each channel; -0 changes nothing
  bool is_rectified;            // see panel_results
  float most;
};

// Rows whose results meet two parts of the kernel in turn.
struct paired_rows {
  struct part {
    const float* lines;         // neighbours from lines + term.wide on; read up to line_unit behind the last one
    const term* terms;
    size_t count;               // at least 1
  } parts[2];
  const float* weights;         // a value at weights + term.one
  size_t line;                  // floats from the neighbours of one row to those of the next
  size_t rows, length;
  float* to;
  ptrdiff_t row;
  float start, last;            // of every sum, and what is added to it
  bool is_rectified;            // see panel_results
  float most;
};

// Rows into rows that lie apart from them, their elements side by side.
struct row_copies {
  const float* from;
  ptrdiff_t row, column;        // floats from one row, and one element, to the next
  size_t rows, length;
  float* to;
  size_t to_row;
  size_t apart = 0;             // not 0: what lies between these elements, too, goes to lines so many floats further on
};

// Kernels that lead from an input to neighbouring outputs, which become the panel of the way back.
struct kernel_rows {
  const float* from;            // [input][channel][tap], at most panel_width channels
  size_t step;                  // floats from one input to the next
  size_t inputs, channels, taps;
  float* to;                    // [input][tap, the last one first][panel_width], with zeros behind the last channel
};

struct convolution_kernels {
  void (*add_terms)(const term_sums&);
  void (*finish_sums)(const panel_results&);
  void (*add_lines)(const line_sums&);
  void (*add_rows)(const row_results&);
  void (*add_pairs)(const paired_rows&);
  void (*copy_rows)(const row_copies&);
  void (*turn_kernels)(const kernel_rows&);
};

VELT_BUILDS(convolution_kernels, convolution_table);

}  // namespace velt
