// Products of a vector and a block-sparse matrix with a tenth of its blocks, compared with a copy of as many bytes.
#include "bench/support/arrays.h"
#include "kernels/sparse_weights/block_matrix.h"

#include <vector>

namespace velt::bench {
namespace {

// Multiplies a matrix of 4096 x 4096 elements. Blocks have `block_rows` rows.
void multiply(benchmark::State& state, size_t block_rows, block_matrix_kernels::multiply_function* kernel) {
  const size_t rows = 4096 / block_rows, columns = 4096 * block_rows / values_per_block;
  std::vector<uint32_t> row_offsets{0};
  std::vector<uint16_t> column_indices;
  for (size_t i = 0; i < rows; ++i) {
    for (size_t c = i % 10; c < columns; c += 10) column_indices.push_back(static_cast<uint16_t>(c));
    row_offsets.push_back(static_cast<uint32_t>(column_indices.size()));
  }
  const array<half> values(column_indices.size() * values_per_block, -1, 1);
  const array<float> x(4096, -1, 1), y(4096, 0, 0);
  for (auto _ : state)
    kernel({row_offsets.data(), column_indices.data(), values.data.get()}, rows, x.data.get(), y.data.get());
  report_throughput(state, values.n, sizeof(half));
}
BENCHMARK_CAPTURE(multiply, 4x4, 4, select_kernels_for_cpu(block_matrix_table).multiply_4x4_blocks);
BENCHMARK_CAPTURE(multiply, 16x1, 16, select_kernels_for_cpu(block_matrix_table).multiply_16x1_blocks);
BENCHMARK(copy)->Arg(4096 * 4096 / 10 / 4);          // the copy reads half of the bytes, and writes the other half

}  // namespace
}  // namespace velt::bench
