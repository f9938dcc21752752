// What a model decides: the next word, the best of many.
#include "bench/uses/uses.h"

#include <algorithm>
#include <cmath>
#include <vector>

namespace velt::bench {

static void next_word(float* y, inputs x) {
  constexpr size_t words = 128256;
  static float weights[words];
  const float most = *std::max_element(x[0], x[0] + words);
  double sum = 0;
  for (size_t i = 0; i < words; ++i) sum += weights[i] = std::exp(x[0][i] - most);
  double rest = 0.37 * sum;
  size_t chosen = 0;
  while (chosen + 1 < words && (rest -= weights[chosen]) >= 0) ++chosen;
  *y = static_cast<float>(chosen);
}

static loop best_of(size_t rows, size_t n, size_t columns, size_t wanted) {
  return [=](float* y, inputs x) {
    std::vector<float> all(n);
    for (size_t r = 0; r < rows; ++r)
      for (size_t c = 0; c < columns; ++c) {
        for (size_t i = 0; i < n; ++i) all[i] = x[0][(r * n + i) * columns + c];
        if (wanted == n) std::ranges::sort(all, std::greater{});
        else std::partial_sort(all.begin(), all.begin() + static_cast<ptrdiff_t>(wanted), all.end(), std::greater{});
        for (size_t i = 0; i < wanted; ++i) y[(r * wanted + i) * columns + c] = all[i];
      }
  };
}

static const uses choices{
    graph("the next of 128256 words", "x: fp32[1, 128256]", "random_categorical(x: x, seed: 7)", next_word),
    graph("two of eight experts, 4096 words", "x: fp32[4096, 8]", "topk(x: x, k: 2)", best_of(4096, 8, 1, 2)),
    graph("the 100 best of 10000, 64 rows", "x: fp32[64, 10000]", "topk(x: x, k: 100)", best_of(64, 10000, 1, 100)),
    graph("the 100 best of 10000, 64 columns", "x: fp32[10000, 64]", "topk(x: x, k: 100, axis: 0)",
          best_of(1, 10000, 64, 100)),
    graph("the 1000 best of 10000, 64 columns", "x: fp32[10000, 64]", "topk(x: x, k: 1000, axis: 0)",
          best_of(1, 10000, 64, 1000)),
    graph("all of 1024 in their order, 64 rows", "x: fp32[64, 1024]", "topk(x: x, k: 1024)",
          best_of(64, 1024, 1, 1024)),
};

}  // namespace velt::bench
