// A matrix of blocks, a tenth of which are there, times a vector: beside a copy of as many bytes.
#include "bench/support/arrays.h"
#include "kernels/sparse_weights/block_matrix.h"

#include <vector>

namespace velt::bench {
namespace {

// 4096 x 4096 elements.
void multiply(benchmark::State& state, size_t block_rows, block_matrix_kernels::function* kernel) {
  const size_t rows = 4096 / block_rows, columns = 4096 * block_rows / values_of_block;
  std::vector<uint32_t> offsets{0};
  std::vector<uint16_t> places;
  for (size_t i = 0; i < rows; ++i) {
    for (size_t c = i % 10; c < columns; c += 10) places.push_back(static_cast<uint16_t>(c));
    offsets.push_back(static_cast<uint32_t>(places.size()));
  }
  const array<half> values(places.size() * values_of_block, -1, 1);
  const array<float> x(4096, -1, 1), y(4096, 0, 0);
  for (auto _ : state) kernel({offsets.data(), places.data(), values.data.get()}, rows, x.data.get(), y.data.get());
  count(state, values.n, sizeof(half));
}
BENCHMARK_CAPTURE(multiply, 4x4, 4, for_this_processor(block_matrix_table).squares);
BENCHMARK_CAPTURE(multiply, 16x1, 16, for_this_processor(block_matrix_table).columns);
BENCHMARK(copy)->Arg(4096 * 4096 / 10 / 4);          // as many bytes, half of them written

}  // namespace
}  // namespace velt::bench
