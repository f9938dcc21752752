// Sampling of the next word, and top-k searches.
#include "bench/uses/uses.h"

#include <algorithm>
#include <cmath>
#include <vector>

namespace velt::bench {

// Reference loops for choosing from scores, next to the models they are compared with. sample_word
// turns scores into weights and walks along their running total to a fixed point; top_k_loop
// copies each group of candidates into a buffer, sorts it and writes the largest values in
// descending order.
static void sample_word(float* y, inputs x) {
  constexpr size_t words = 128256;
  // Static, as half a megabyte is much for a stack. Calls share it, so they can't overlap.
  static float weights[words];
  const float max_score = *std::max_element(x[0], x[0] + words);
  double sum = 0;
  for (size_t i = 0; i < words; ++i) sum += weights[i] = std::exp(x[0][i] - max_score);
  // A fixed 0.37 stands where a random number would be. Weights {1, 1, 2} give 1.48, then 0.48,
  // then -0.52, so word 1 is chosen. The bound in the loop keeps the last word if rounding leaves
  // a remainder.
  double remaining = 0.37 * sum;
  size_t word = 0;
  while (word + 1 < words && (remaining -= weights[word]) >= 0) ++word;
  *y = static_cast<float>(word);
}

// Candidates are `columns` elements apart: 1 for a search along rows, 64 for axis 0 of a 10000 x
// 64 input, which is passed as a single row group.
static reference_loop top_k_loop(size_t rows, size_t n, size_t columns, size_t result_count) {
  return [=](float* y, inputs x) {
    std::vector<float> values(n);
    for (size_t r = 0; r < rows; ++r)
      for (size_t c = 0; c < columns; ++c) {
        for (size_t i = 0; i < n; ++i) values[i] = x[0][(r * n + i) * columns + c];
        // partial_sort orders only the first result_count values, which must not exceed n.
        if (result_count == n) std::ranges::sort(values, std::greater{});
        else
          std::partial_sort(values.begin(), values.begin() + static_cast<ptrdiff_t>(result_count), values.end(),
                            std::greater{});
        for (size_t i = 0; i < result_count; ++i) y[(r * result_count + i) * columns + c] = values[i];
      }
  };
}

static const use_case_list choices{
    graph_case("the next of 128256 words", "x: fp32[1, 128256]", "random_categorical(x: x, seed: 7)", sample_word),
    graph_case("two of eight experts, 4096 words", "x: fp32[4096, 8]", "topk(x: x, k: 2)", top_k_loop(4096, 8, 1, 2)),
    graph_case("the 100 best of 10000, 64 rows", "x: fp32[64, 10000]", "topk(x: x, k: 100)",
               top_k_loop(64, 10000, 1, 100)),
    graph_case("the 100 best of 10000, 64 columns", "x: fp32[10000, 64]", "topk(x: x, k: 100, axis: 0)",
               top_k_loop(1, 10000, 64, 100)),
    graph_case("the 1000 best of 10000, 64 columns", "x: fp32[10000, 64]", "topk(x: x, k: 1000, axis: 0)",
               top_k_loop(1, 10000, 64, 1000)),
    graph_case("all of 1024 in their order, 64 rows", "x: fp32[64, 1024]", "topk(x: x, k: 1024)",
               top_k_loop(64, 1024, 1, 1024)),
    graph_case("all of 1024 in their order, 1024 columns", "x: fp32[1024, 1024]", "topk(x: x, k: 1024, axis: 0)",
               top_k_loop(1, 1024, 1024, 1024)),
};

}  // namespace velt::bench
