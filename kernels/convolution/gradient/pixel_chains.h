// In which order the gradient of a weight is summed. The pixels that the weight met are shared out to chains; each
// chain is summed pixel after pixel, and the sums of all chains are added in the end. An order says which chain has
// which pixels, and how they are added.
#pragma once

#include "foundation/loop_nest.h"
#include "foundation/small_vector.h"
#include "kernels/convolution/gradient/weight_gradient.h"

#include <algorithm>
#include <bit>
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
    case gradient_order::blocks_of_single: return 9;
    default: return 11;
  }
}

// Most chains take one image after the other. Those of blocks take a row of all images, then the next row; and `blocks`
// goes through the rows twice: the second time for four more columns, where so many follow those in eights.
constexpr bool walks_rows(gradient_order order) {
  return order == gradient_order::blocks || order == gradient_order::blocks_of_single;
}
constexpr size_t passes_of(gradient_order order) { return order == gradient_order::blocks ? 2 : 1; }
inline constexpr size_t all_passes = 2;                // in place of a pass: one after the other

// Some of the pixels that a weight met. Rows and columns count from the first that it met.
struct pixel_line {
  size_t first, count, step;
  friend bool operator==(const pixel_line&, const pixel_line&) = default;
};
// Those of some rows or columns whose turn it is, of so many.
constexpr pixel_line every(size_t turns, size_t turn, range some) {
  const size_t first = some.begin + (turn + turns - some.begin % turns) % turns;
  return {first, first < some.end ? (some.end - first - 1) / turns + 1 : 0, turns};
}
struct pixel_grid {
  pixel_line rows, columns;
  friend bool operator==(const pixel_grid&, const pixel_grid&) = default;
};

inline constexpr size_t corner = 72;                   // of `large`: this chain begins with the sum of those before it
constexpr size_t kept_chains(gradient_order order) { return std::min(chains_of(order), corner); }   // strip to strip
inline constexpr size_t most_waiting = 8;              // sums that are left at any time, with that of earlier images

// Sums are added in the order of their chains' numbers: to that of a chain, so many are added that were left before it,
// the nearest first.
constexpr size_t joined_with(gradient_order order, size_t chain) {
  const auto in_pairs = [](size_t i) { return static_cast<size_t>(std::countr_one(i)); };
  switch (order) {
    case gradient_order::interleaved_4: return chain == 3 ? 3 : 0;
    case gradient_order::blocks: return chain < 8 ? in_pairs(chain) : chain == 10 ? 3 : 0;
    case gradient_order::blocks_of_single: return chain < 8 ? in_pairs(chain) : 1;
    case gradient_order::large:
      if (chain == corner) return 0;
      return chain < 64 ? in_pairs(chain) : in_pairs((chain - 64) % 9) + (chain == 71 || chain == 80);
    default: return in_pairs(chain);
  }
}

// Which of eight neighbouring columns each chain takes: these are added by fours, then by twos.
inline constexpr size_t by_fours[] = {0, 4, 2, 6, 1, 5, 3, 7};

// Adds what f(i) answers for eight turns.
template <class F> auto sum_in_pairs(F&& f) {
  return ((f(0) + f(1)) + (f(2) + f(3))) + ((f(4) + f(5)) + (f(6) + f(7)));
}

// The same for all chains at once. `sum_of(column)` has the sum of a chain that takes all rows, or those left over, and
// every eighth column; 8: the last columns, which are 8, 9 and 10 where each has a chain. `sum_of_turns(column)` adds
// those of eight chains that take the rows in turn, `with_corner(sum)` the pixels of the chain `corner`.
template <class F, class G, class H>
auto join_sums(gradient_order order, F&& sum_of, G&& sum_of_turns, H&& with_corner) {
  const auto sum_of_columns = [](auto&& f) { return sum_in_pairs([&](size_t i) { return f(by_fours[i]); }); };
  if (order == gradient_order::one_by_one) return sum_of(8);
  const auto sum = sum_of_columns(sum_of);
  if (order == gradient_order::large) return with_corner(sum_of_columns(sum_of_turns) + sum_of_turns(8)) + sum;
  return sum + (order == gradient_order::blocks ? sum_of(8) + (sum_of(9) + sum_of(10)) : sum_of(8));
}

// Which order the weights between some output and some input channels have.
struct gradient_part {
  range outputs, inputs;
  gradient_order order;
  size_t least;              // columns behind the last whole block of so many are left over

  size_t in_blocks(size_t columns) const { return columns / least * least; }
  // Those that go to eight chains in turn.
  range in_turn(size_t columns, size_t pass) const {
    const size_t eights = columns / 8 * 8, all = in_blocks(columns);
    return order != gradient_order::blocks ? range{0, all} : pass == 0 ? range{0, eights} : range{eights, all};
  }
};
std::vector<gradient_part> plan_gradient(const convolution_shape& shape);

// What a chain visits of each image, grid after grid and row by row, in `rows` of all that the weight met.
using pixel_grids = small_vector<pixel_grid, 4>;
pixel_grids grids_of(const gradient_part& part, size_t chain, size_t all_rows, range rows, size_t columns, size_t pass);

// Windows of one element that cover the whole input: orders take each image as a single row, and where they go row by
// row, one image below the other.
bool is_pointwise(const convolution_shape& shape);
convolution_shape with_long_rows(convolution_shape shape, gradient_order order);

}  // namespace velt
