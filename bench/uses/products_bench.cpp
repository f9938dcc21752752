// Products that are small, tall or flat.
#include "bench/uses/uses.h"

namespace velt::bench {

// y[i][j] = sum of x[i][k] w[k][j], for w of equal numbers as the models have it.
static loop product(size_t count, size_t n, size_t m) {
  return [=, w = std::vector<float>(n * m, 0.5f)](float* y, inputs x) {
    for (size_t i = 0; i < count; ++i) {
      for (size_t j = 0; j < m; ++j) y[i * m + j] = 0;
      for (size_t k = 0; k < n; ++k)
        for (size_t j = 0; j < m; ++j) y[i * m + j] += x[0][i * n + k] * w[k * m + j];
    }
  };
}

static const uses products{
    graph("points turned, 4096 x 3 times 3 x 3", "x: fp32[4096, 3]", "matmul(x: x, y: fp32[3, 3]{0.5})",
          product(4096, 3, 3)),
    graph("a head of one number, 64 x 512 times 512 x 1", "x: fp32[64, 512]", "matmul(x: x, y: fp32[512, 1]{0.5})",
          product(64, 512, 1)),
    graph("one row times 512 x 512", "x: fp32[1, 512]", "matmul(x: x, y: fp32[512, 512]{0.5})", product(1, 512, 512)),
    graph("a batch of 64 times 784 x 128", "x: fp32[64, 784]", "matmul(x: x, y: fp32[784, 128]{0.5})",
          product(64, 784, 128)),
    graph("4096 products of 4 x 4", "x: fp32[4096, 4, 4]", "matmul(x: x, y: fp32[4, 4]{0.5})", product(16384, 4, 4)),
};

}  // namespace velt::bench
