// The reduction kernels of all builds: what is folded into a group's state, element by element.
#pragma once

#include "foundation/kernel_builds.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>

namespace velt {

enum class reduction_step : uint8_t {
  sum, squares, squares_in_bf16, logarithms, magnitudes, exponentials, product, maximum, minimum, any, all, argmax,
  argmin
};
inline constexpr size_t reduction_steps = static_cast<size_t>(reduction_step::argmin) + 1;
// What a step's place in this list says.
constexpr bool is_sum(reduction_step step) { return step < reduction_step::product; }
constexpr bool shows_order(reduction_step step) { return step < reduction_step::maximum; }  // of elements, in last bits
constexpr bool finds_place(reduction_step step) { return step >= reduction_step::argmax; }

// Numbers of 16 bits are folded as fp32. Whole numbers are added and multiplied in double precision, and compared as
// they are. The last one is fp32, too, whose sums are kept in double precision.
enum class reduced_element : uint8_t { fp32, fp16, bf16, int32, boolean, fp32_in_fp64 };
inline constexpr size_t reduced_elements = 6;

enum class reduction_state : uint8_t { fp32, fp64, int32 };
constexpr reduction_state state_of(reduction_step step, reduced_element element) {
  if (step == reduction_step::any || step == reduction_step::all) return reduction_state::int32;
  if (element == reduced_element::fp32_in_fp64) return reduction_state::fp64;
  if (element != reduced_element::int32) return reduction_state::fp32;
  return shows_order(step) ? reduction_state::fp64 : reduction_state::int32;
}

inline constexpr size_t most_columns = 1024;       // that kernels take at a time
// Rows of so few elements are turned, so many at a time.
inline constexpr size_t most_split = 8, rows_together = 256;

struct fold_details {
  float epsilon = 0;               // logarithms are taken of x + epsilon
  uint64_t* positions = nullptr;   // of argmax and argmin, one for each state
  uint64_t first = 0;              // the position of the first element
  const float* shifts = nullptr;   // exponentials are taken of x - shift, one for each state; null: of x
  // Columns of several items, each `item_step` > 0 elements behind the one before. Their states follow each other and
  // are all the same. Places that are looked for become the states then, and there are positions for one item.
  size_t items = 1;
  ptrdiff_t item_step = 0;
  // The first ones, whose columns can be read in blocks of 8: others follow for seven elements at least.
  size_t readable_items() const { return items - std::min(items, static_cast<size_t>(6 / item_step + 1)); }

  // What holds for the states from one on.
  fold_details from(size_t state) const {
    fold_details others = *this;
    others.positions += state;
    if (shifts) others.shifts += state;
    return others;
  }
};

// Every state holds the start value, or what was folded into it before. Room for eight states more than there are
// groups must follow; what is left there means nothing. Distances count elements.
struct fold_table {
  // Neighbouring groups: line after line of their members, each state taking its own in order.
  using fold_columns = void (*)(void* states, const void* in, size_t columns, size_t lines, ptrdiff_t line_step,
                                const fold_details&);
  // Groups whose members are neighbours. Eight parts, element i in part i mod 8, become one as ((0 + 4) + (2 + 6)) +
  // ((1 + 5) + (3 + 7)); the last n mod 8 elements follow one by one. Where no order shows there are more parts.
  using fold_rows = void (*)(void* states, const void* in, size_t length, size_t rows, ptrdiff_t row_step,
                             const fold_details&);
  fold_columns columns[reduction_steps][reduced_elements];       // null where a function doesn't have the type
  fold_rows rows[reduction_steps][reduced_elements];

  // Adds rows as `row_sum` does; fp32, fp16 and bf16.
  void (*add_rows[3])(float* sums, const void* in, size_t length, size_t rows, ptrdiff_t row_step);

  // Eight rows as `length` lines of eight, in fp32 or int32.
  void (*turn[reduced_elements])(void* lines, const void* const* rows, size_t length);
};

// Rows of up to `most_split` elements that follow each other, in fp32 or int32.
struct short_rows {
  const float* x = nullptr;        // or the bits of whole numbers
  size_t length = 0, rows = 0;
  float start = 0;                 // of each state
  float share = 1;                 // a result is so much of its state,
  bool takes_root = false;         // or its root
};
struct short_row_kernels {
  // The results, each state taking its elements in order; null for functions of many steps. Places are fp32, too.
  void (*reduce[reduction_steps])(float* results, const short_rows&);
  // Sums as `row_sum` forms them.
  void (*add)(float* results, const short_rows&);
  // Up to `rows_together` rows as `length` lines of so many places.
  void (*split)(float* lines, const short_rows&);
};

// What the gradient g of a result y becomes for an element q of its group, times its weight.
enum class reduction_slope : uint8_t {
  none,                            // there is no gradient
  one,                             // g
  share,                           // g / n
  twice_element,                   // g * 2 q
  reciprocal,                      // g / (q + epsilon)
  sign,                            // g or -g
  where_equal,                     // g for elements that are y
  over_root,                       // g * q / y
  softmax,                         // g * exp(q - y)
  reciprocal_of_sum,               // g * exp(-y), as y is a logarithm
  other_factors                    // g * y / q; whoever calls sees to groups that hold a single 0
};
inline constexpr size_t reduction_slopes = static_cast<size_t>(reduction_slope::other_factors) + 1;
constexpr bool reads_result(reduction_slope slope) { return slope >= reduction_slope::where_equal; }

// Lines of neighbours. Elements, weights and their gradients follow each other; a result stands still along a line, or
// all of them do not.
struct gradient_lines {
  struct operand { float* data = nullptr; ptrdiff_t line = 0; };         // with the distance to the next line
  operand x, w, y, g, dx, dw;      // w, dx and dw may be missing, and so may what a slope doesn't read
  bool results_vary = false;
  bool accumulates = false;        // dx adds to what is there; dw always does
  float parameter = 0;             // n or epsilon
  size_t n = 0, lines = 0;
};

// Sums that run over fp32, fp16 or int32 elements: each takes in what lies behind it. Sums of fp16 are fp32. Two more
// tables keep sums of fp32 and fp16 in double precision, for more than `max_fp32_terms` elements.
struct running_sum_kernels {
  // Neighbouring sums, line after line.
  void (*columns)(void* sums, void* out, const void* in, size_t columns, size_t lines, ptrdiff_t out_step,
                  ptrdiff_t in_step, bool exclusive);
  // Eight sums, each over a row of neighbours; `backwards` from the row's end.
  void (*rows)(void* sums, void* const* out, const void* const* in, size_t length, bool exclusive, bool backwards);
  // Rows of up to `most_split` elements, which follow each other; null for long ones.
  void (*short_rows)(void* out, const void* in, size_t length, size_t rows, bool exclusive, bool backwards);
};

struct gradient_table { void (*of[reduction_slopes])(const gradient_lines&); };          // null for `none`

VELT_BUILDS(short_row_kernels, short_rows_of);
VELT_BUILDS(gradient_table, reduction_gradients_of);
VELT_BUILDS(fold_table, reductions);
VELT_BUILDS(running_sum_kernels, running_sums, [5]);

}  // namespace velt
