// Products with int8 weights: the result of a row has the same bits in all builds, no matter which other rows are
// computed at the same time.
#include "kernels/quantization/quantized_product.h"
#include "tests/support/each_build.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>

namespace velt::test {
namespace {

// The sse build multiplies the rows one at a time and is checked against a plain sum in double.
// Its output is then the exact reference for every runnable build, which gets the six rows in one
// call.
TEST(QuantizedProduct, GivesARowTheSameBitsBesideOthers) {
  constexpr size_t rows = 6, neurons = 9;
  for (const size_t inner : {0, 5, 37, 64}) {
    std::vector<half> x, scale, bias;
    std::vector<int8_t> codes, zero;
    for (size_t i = 0; i < rows * inner; ++i) x.push_back(to_half(float(i * 7 % 31) / 9 - 1.3f));
    // 89 is odd, so the codes run through all 256 byte values before one repeats.
    for (size_t i = 0; i < neurons * inner; ++i) codes.push_back(int8_t(i * 89 % 256));
    for (size_t i = 0; i < neurons; ++i)
      zero.push_back(int8_t(i * 31)), scale.push_back(to_half(0.01f * float(i + 1))), bias.push_back(to_half(float(i)));
    std::vector<half> batched(rows * neurons), separate(rows * neurons);
    const quantized_product all_rows{rows, neurons, inner, x.data(), codes.data(),
                                     zero.data(), scale.data(), bias.data(), batched.data()};
    for (size_t row = 0; row < rows; ++row) {
      quantized_product single_row = all_rows;
      single_row.rows = 1, single_row.x += row * inner, single_row.y = separate.data() + row * neurons;
      multiply_quantized.sse(single_row, 0, neurons, nullptr);
      for (size_t n = 0; n < neurons; ++n) {
        // The bias of neuron n is n, so with inner 0 the sum is just that.
        double sum = double(n);
        for (size_t i = 0; i < inner; ++i)
          sum += double(to_float(single_row.x[i])) * (codes[n * inner + i] - zero[n]) * double(to_float(scale[n]));
        EXPECT_NEAR(to_float(single_row.y[n]), sum, 1e-3 * (1 + std::abs(sum)));
      }
    }
    // The extra element keeps buffer.data() from being null when inner is 0, so the loop below
    // still tries one call with a buffer and one without.
    std::vector<float> buffer(neurons_per_tile * inner + 1);
    for (const auto* kernel : get_runnable_tables(multiply_quantized))
      for (float* const dequantized : {buffer.data(), static_cast<float*>(nullptr)}) {
        // Clearing drops the output of the previous call, so a kernel that leaves an element
        // unwritten cannot pass on old results.
        std::ranges::fill(batched, half{});
        (*kernel)(all_rows, 0, neurons, dequantized);
        EXPECT_EQ(std::memcmp(batched.data(), separate.data(), batched.size() * sizeof(half)), 0) << inner;
      }
  }
}

}  // namespace
}  // namespace velt::test
