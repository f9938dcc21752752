// Loops inside of models, which keep what they have found so far.
#include "bench/uses/uses.h"

#include <algorithm>

namespace velt::bench {
namespace {

// `step` changes the variable c of a type in each of `rounds`, by the number k of the round and the input x.
std::string loop_of(size_t rounds, const std::string& first, const std::string& type, const std::string& step) {
  const std::string head = " do (k: int32, c: " + type + ") {\n";
  return "n, filled = while_loop(loop_vars: (0, " + first + "))" + head + "more = less(x: k, y: " +
         std::to_string(rounds) + ")\nreturn more\n}" + head + step + "\nk1 = add(x: k, y: 1)\nreturn k1, c1\n}\n";
}

// The cache of a text generator gets another row in each round.
use cache(size_t rows) {
  constexpr size_t rounds = 1000, width = 128;
  const std::string type = "fp32[" + std::to_string(rows) + ", 128]";
  return graph("a cache with a new row 1000 times, " + std::to_string(rows) + " x 128", "x: fp32[1, 128], z: " + type,
               loop_of(rounds, "z", type,
                       "place = expand_dims(x: k, axes: [0])\n"
                       "c1 = scatter(data: c, indices: place, updates: x, axis: 0, mode: \"update\")") +
                   "y = identity(x: filled)",
               [=](float* y, inputs x) {
                 std::copy_n(x[1], rows * width, y);
                 for (size_t i = 0; i < rounds; ++i) std::copy_n(x[0], width, y + i * width);
               });
}

use list(size_t length) {
  constexpr size_t width = 128;
  return graph("a list filled in a loop, " + std::to_string(length) + " x 128", "x: fp32[128]",
               "empty: list(fp32[128], ?) = make_list(init_length: 1, elem_shape: 128, dtype: \"fp32\")\n" +
                   loop_of(length, "empty", "list(fp32[128], ?)", "c1 = list_write(ls: c, index: k, value: x)") +
                   "places = range_1d(start: 0, end: " + std::to_string(length) +
                   ", step: 1)\ny = list_gather(ls: filled, indices: places)",
               [=, all = std::vector<float>()](float* y, inputs x) mutable {
                 all.clear();
                 for (size_t i = 0; i < length; ++i) all.insert(all.end(), x[0], x[0] + width);
                 std::ranges::copy(all, y);
               });
}

// Each row follows from the one before it, as in dynamic programming.
use rows_from_rows(size_t rows) {
  constexpr size_t rounds = 1000, width = 128;
  const std::string type = "fp32[" + std::to_string(rows) + ", 128]";
  return graph("rows that follow from the last one, 1000 of " + std::to_string(rows) + " x 128",
               "x: fp32[1, 128], z: " + type,
               loop_of(rounds, "z", type,
                       "place = expand_dims(x: k, axes: [0])\nbehind = add(x: place, y: 1)\n"
                       "last = gather(x: c, indices: place, axis: 0)\nrow = maximum(x: last, y: x)\n"
                       "c1 = scatter(data: c, indices: behind, updates: row, axis: 0, mode: \"update\")") +
                   "y = identity(x: filled)",
               [=](float* y, inputs x) {
                 std::copy_n(x[1], rows * width, y);
                 for (size_t i = 0; i < rounds * width; ++i) y[i + width] = std::max(y[i], x[0][i % width]);
               });
}

use elements_from_elements(size_t length) {
  constexpr size_t width = 128;
  return graph("list elements that follow from the last one, " + std::to_string(length) + " x 128", "x: fp32[128]",
               "empty: list(fp32[128], ?) = make_list(init_length: 1, elem_shape: 128, dtype: \"fp32\")\n"
               "first: list(fp32[128], ?) = list_write(ls: empty, index: 0, value: x)\n" +
                   loop_of(length - 1, "first", "list(fp32[128], ?)",
                           "last = list_read(ls: c, index: k)\nnext = add(x: last, y: x)\nbehind = add(x: k, y: 1)\n"
                           "c1 = list_write(ls: c, index: behind, value: next)") +
                   "places = range_1d(start: 0, end: " + std::to_string(length) +
                   ", step: 1)\ny = list_gather(ls: filled, indices: places)",
               [=](float* y, inputs x) {
                 std::copy_n(x[0], width, y);
                 for (size_t i = width; i < length * width; ++i) y[i] = y[i - width] + x[0][i % width];
               });
}

const uses loops{
    cache(16384),
    cache(65536),
    list(1000),
    list(4000),
    rows_from_rows(16384),
    elements_from_elements(4000),
};

}  // namespace
}  // namespace velt::bench
