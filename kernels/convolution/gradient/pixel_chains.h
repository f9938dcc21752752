// The gradient of a weight is a sum over the pixels that the weight met. Pixels are shared out to chains, which are
// added up in the end: which chain a pixel belongs to is the order of the sum.
#pragma once

#include "foundation/loop_nest.h"
#include "foundation/short_list.h"
#include "kernels/convolution/gradient/weight_gradient.h"

#include <vector>

namespace velt {

enum class gradient_order : uint8_t {
  blocks,              // columns in eights and a last four; the last columns apart
  blocks_of_single,    // the same for a channel on its own: row by row
  interleaved_2,       // columns in turn to 2, 4 or 8 chains
  interleaved_4,
  interleaved_8,
  large,               // image by image: rows and columns in turn to 64 chains
  one_by_one           // the same in a single chain, for weights that lie apart
};
constexpr bool goes_by_image(gradient_order order) { return order >= gradient_order::large; }

// How many chains an order has for each image, or for all of them.
constexpr size_t chains_of(gradient_order order) {
  switch (order) {
    case gradient_order::interleaved_2: return 2;
    case gradient_order::interleaved_4: return 4;
    case gradient_order::interleaved_8: return 8;
    case gradient_order::large: return 81;
    case gradient_order::one_by_one: return 1;
    default: return 11;
  }
}

// Chains go on from image to image; those of blocks from row to row, through all images at once, and `blocks` does so
// twice: the last four columns, if there are so many behind the eights, are the second time's.
constexpr bool walks_rows(gradient_order order) {
  return order == gradient_order::blocks || order == gradient_order::blocks_of_single;
}
constexpr size_t passes_of(gradient_order order) { return order == gradient_order::blocks ? 2 : 1; }
inline constexpr size_t all_passes = 2;                // one behind the other
constexpr range columns_of_pass(size_t pass, size_t columns) {
  return pass == 0 ? range{0, columns} : range{columns / 8 * 8, columns / 4 * 4};
}

// Some of the pixels that meet a tap, counted from the first of them.
struct pixel_line {
  size_t first, count, step;
  friend bool operator==(const pixel_line&, const pixel_line&) = default;
};
struct pixel_grid {
  pixel_line rows, columns;
  friend bool operator==(const pixel_grid&, const pixel_grid&) = default;
};
// What a chain visits of each image, grid after grid and row by row; the other function is for kernels of one element
// that see the whole input: an image is one row then. `in_fours`: for output channels in fours.
using pixel_grids = short_list<pixel_grid, 4>;
pixel_grids grids_of(gradient_order order, size_t chain, size_t rows, size_t columns, size_t pass);
pixel_grids grids_of_points(gradient_order order, size_t chain, size_t points, bool in_fours);

// Chains are numbered as they are joined: a sum takes so many of those before it that are left, the nearest first.
size_t joined_with(gradient_order order, size_t chain);
inline constexpr size_t corner = 72;                   // of `large`: this chain goes on from the sum before it
inline constexpr size_t most_waiting = 8;              // sums that are left at any time, with one from before

// Orders that share rows and columns out in turns of eight: the turn of a chain's pixels, 8 for all that are left. Those
// of `blocks` that follow whole blocks have places of their own, up to 10.
struct block_place { size_t row, column; };
block_place place_of(gradient_order order, size_t chain);

// Which order the weights between some output and some input channels have.
struct gradient_part {
  range outputs, inputs;
  gradient_order order;
  bool in_fours;             // output channels of a group of four
};
std::vector<gradient_part> plan_gradient(const convolution_shape& shape);
bool is_pointwise(const convolution_shape& shape);

}  // namespace velt
