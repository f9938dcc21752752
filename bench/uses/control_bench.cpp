// Loops in models that update a cache or a list in each iteration.
#include "bench/uses/uses.h"

#include <algorithm>

namespace velt::bench {
namespace {

// Returns a while loop in the model format. `step` computes the new value c1 of the loop variable c, whose type is
// `type`, from c, the iteration k and the inputs of the model.
std::string while_loop_text(size_t rounds, const std::string& initial, const std::string& type,
                            const std::string& step) {
  // The condition and the body take the same two parameters, so one header serves both blocks.
  const std::string block_header = " do (k: int32, c: " + type + ") {\n";
  // The counter starts at 0 and the body runs while k < rounds, so `step` sees k from 0 to rounds
  // - 1. It has to define c1, which the body returns as the next c. The final value is called
  // `filled`, the name that the text after the loop uses.
  return "n, filled = while_loop(loop_vars: (0, " + initial + "))" + block_header +
         "more = less(x: k, y: " + std::to_string(rounds) + ")\nreturn more\n}" + block_header + step +
         "\nk1 = add(x: k, y: 1)\nreturn k1, c1\n}\n";
}

// Writes a row to the cache of a text generator in each iteration.
use_case update_cache(size_t rows) {
  // The model text repeats the width as 128. `rows` has to be at least `rounds`, since iteration k
  // writes row k.
  constexpr size_t rounds = 1000, width = 128;
  const std::string type = "fp32[" + std::to_string(rows) + ", 128]";
  return graph_case("a cache with a new row 1000 times, " + std::to_string(rows) + " x 128",
                    "x: fp32[1, 128], z: " + type,
                    while_loop_text(rounds, "z", type,
                                    "place = expand_dims(x: k, axes: [0])\n"
                                    "c1 = scatter(data: c, indices: place, updates: x, axis: 0, mode: \"update\")") +
                        "y = identity(x: filled)",
                    [=](float* y, inputs x) {
                      // The inputs are x[0] = x, the new row, and x[1] = z, the initial cache. The
                      // cache is copied once, 8 MiB for 16384 rows, and then changed in place;
                      // rows from 1000 on keep the values of z.
                      std::copy_n(x[1], rows * width, y);
                      for (size_t i = 0; i < rounds; ++i) std::copy_n(x[0], width, y + i * width);
                    });
}

// The list starts with a length of 1 and is written at 0 to length - 1, so it has to grow during
// the loop. Gathering all places at the end turns it into one tensor.
use_case fill_list(size_t length) {
  constexpr size_t width = 128;
  return graph_case(
      "a list filled in a loop, " + std::to_string(length) + " x 128", "x: fp32[128]",
      "empty: list(fp32[128], ?) = make_list(init_length: 1, elem_shape: 128, dtype: \"fp32\")\n" +
          while_loop_text(length, "empty", "list(fp32[128], ?)", "c1 = list_write(ls: c, index: k, value: x)") +
          "places = range_1d(start: 0, end: " + std::to_string(length) +
          ", step: 1)\ny = list_gather(ls: filled, indices: places)",
      [=, elements = std::vector<float>()](float* y, inputs x) mutable {
        // clear() keeps the memory of the vector, so only the first run pays for its growth. That
        // is why the vector belongs to the lambda, which is mutable for it.
        elements.clear();
        for (size_t i = 0; i < length; ++i) elements.insert(elements.end(), x[0], x[0] + width);
        std::ranges::copy(elements, y);
      });
}

// Computes each row from the previous one, as in dynamic programming.
use_case dependent_rows(size_t rows) {
  // Iteration k reads row k and writes row k + 1, so 1000 iterations need at least 1001 rows. Row
  // 0 keeps the values of z.
  constexpr size_t rounds = 1000, width = 128;
  const std::string type = "fp32[" + std::to_string(rows) + ", 128]";
  return graph_case("rows that follow from the last one, 1000 of " + std::to_string(rows) + " x 128",
                    "x: fp32[1, 128], z: " + type,
                    while_loop_text(rounds, "z", type,
                                    "place = expand_dims(x: k, axes: [0])\nbehind = add(x: place, y: 1)\n"
                                    "last = gather(x: c, indices: place, axis: 0)\nrow = maximum(x: last, y: x)\n"
                                    "c1 = scatter(data: c, indices: behind, updates: row, axis: 0, mode: \"update\")") +
                        "y = identity(x: filled)",
                    [=](float* y, inputs x) {
                      std::copy_n(x[1], rows * width, y);
                      // The order matters: each row has to be finished before the next one reads
                      // it. i = 0 writes y[128], which i = 128 reads to write y[256].
                      for (size_t i = 0; i < rounds * width; ++i) y[i + width] = std::max(y[i], x[0][i % width]);
                    });
}

// Element 0 is written before the loop, because each iteration reads element k to make element k +
// 1. So length - 1 iterations fill the list: for 4000 elements, the last one has k = 3998 and
// writes element 3999.
use_case dependent_elements(size_t length) {
  constexpr size_t width = 128;
  return graph_case(
      "list elements that follow from the last one, " + std::to_string(length) + " x 128", "x: fp32[128]",
      "empty: list(fp32[128], ?) = make_list(init_length: 1, elem_shape: 128, dtype: \"fp32\")\n"
      "first: list(fp32[128], ?) = list_write(ls: empty, index: 0, value: x)\n" +
          while_loop_text(length - 1, "first", "list(fp32[128], ?)",
                          "last = list_read(ls: c, index: k)\nnext = add(x: last, y: x)\nbehind = add(x: k, y: 1)\n"
                          "c1 = list_write(ls: c, index: behind, value: next)") +
          "places = range_1d(start: 0, end: " + std::to_string(length) +
          ", step: 1)\ny = list_gather(ls: filled, indices: places)",
      [=](float* y, inputs x) {
        std::copy_n(x[0], width, y);
        // Starts at the second row, as the first is a copy of x. Row r ends up as x added r + 1
        // times.
        for (size_t i = width; i < length * width; ++i) y[i] = y[i - width] + x[0][i % width];
      });
}

const use_case_list loops{
    update_cache(16384),
    update_cache(65536),
    fill_list(1000),
    fill_list(4000),
    dependent_rows(16384),
    dependent_elements(4000),
};

}  // namespace
}  // namespace velt::bench
