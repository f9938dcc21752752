// Dequantization, and products with quantized weights. `times_least` is the time of a dequantization divided by the
// minimum that memory allows: the time to read the quantized values and to write the results.
#include "bench/support/arrays.h"
#include "bench/support/beside_copy.h"
#include "kernels/gemm/gemm.h"
#include "kernels/quantization/quantized_product.h"
#include "kernels/quantization/scaling.h"

#include <numeric>

namespace velt::bench {
namespace {

// Measures how fast a 4096 x 4096 matrix of 4-bit or 8-bit values is dequantized, and how fast
// rows are multiplied by such a matrix. Dequantization alternates with a pass that merely reads
// the input and writes the output, and the best times of both give the ratio. The products with
// 8-bit and with fp32 weights are separate benchmarks with the same sizes and threads, so that
// their times can be compared.
constexpr size_t rows = 4096, columns = 4096;

view make_matrix(VELTDataType type, size_t height, size_t width, initialized_buffer& data) {
  view result;
  result.data_type = type, result.data = data.data(), result.rank = 2;
  result.size[0] = height, result.size[1] = width;
  // Strides count elements and not bytes, so they also suit types with less than a byte per
  // element.
  result.stride[0] = static_cast<ptrdiff_t>(width), result.stride[1] = 1;
  return result;
}

void read_and_write(const initialized_buffer& in, initialized_buffer& out) {
  // Reads the input in words of 8 bytes. The sum is handed to the benchmark library, since the
  // compiler could otherwise remove the reads.
  benchmark::DoNotOptimize(std::accumulate(reinterpret_cast<const uint64_t*>(in.bytes.data()),
                                           reinterpret_cast<const uint64_t*>(in.bytes.data()) + in.bytes.size() / 8,
                                           uint64_t{0}));
  std::memset(out.data(), 1, out.bytes.size() - 64);
  benchmark::ClobberMemory();
}

// Dequantizes a matrix with one scale per block of block_height x block_width elements.
void decode(benchmark::State& state, VELTDataType quantized_type, VELTDataType result_type, uint64_t block_height,
            uint64_t block_width) {
  const size_t n = rows * columns;
  // The scales get 4 bytes per element of the matrix, which suffices even for blocks of one
  // element in fp32.
  initialized_buffer in(*packed_bytes(quantized_type, n)), out(*packed_bytes(result_type, n)), scales(n * 4);
  // Has one scale per block, in the type of the result. Blocks of 1 x 32 need 4096 x 128 scales,
  // and blocks of 128 x 1 need 32 x 4096. Block sizes have to divide 4096, or the last elements
  // would have no scale.
  const view scale = make_matrix(result_type, rows / block_height, columns / block_width, scales);
  const dequantizer args{make_matrix(result_type, rows, columns, out), make_matrix(quantized_type, rows, columns, in),
                         scale, {}, {}, {block_height, block_width}};
  // Keeps the fastest time of each, starting from a value that any measurement undercuts.
  double copy_time = 1e9, dequantize_time = 1e9;
  for (auto _ : state) {
    copy_time = std::min(copy_time, measure_seconds([&] { read_and_write(in, out); }));
    const double time = measure_seconds([&] { dequantize(args); });
    dequantize_time = std::min(dequantize_time, time);
    // Reports only the dequantization, which is why these benchmarks use manual time: the pass
    // over memory would otherwise count as well.
    state.SetIterationTime(time);
  }
  state.counters["G/s"] = static_cast<double>(n) * 1e-9 / dequantize_time;
  state.counters["times_least"] = dequantize_time / copy_time;
}

constexpr auto fp32 = VELTDataTypeFloat32, fp16 = VELTDataTypeFloat16, bfloat = VELTDataTypeBFloat16;
BENCHMARK_CAPTURE(decode, uint4_to_fp32_by_32, VELTDataTypeUInt4, fp32, 1, 32)->UseManualTime();
BENCHMARK_CAPTURE(decode, uint4_to_fp32_by_128, VELTDataTypeUInt4, fp32, 1, 128)->UseManualTime();
// Here a block spans 128 rows of a single column, so neighbors in a row have different scales.
BENCHMARK_CAPTURE(decode, uint4_to_fp32_columns, VELTDataTypeUInt4, fp32, 128, 1)->UseManualTime();
BENCHMARK_CAPTURE(decode, uint4_to_fp16_by_32, VELTDataTypeUInt4, fp16, 1, 32)->UseManualTime();
BENCHMARK_CAPTURE(decode, uint4_to_fp16_by_128, VELTDataTypeUInt4, fp16, 1, 128)->UseManualTime();
BENCHMARK_CAPTURE(decode, uint4_to_fp16_columns, VELTDataTypeUInt4, fp16, 128, 1)->UseManualTime();
BENCHMARK_CAPTURE(decode, uint4_to_bf16_by_128, VELTDataTypeUInt4, bfloat, 1, 128)->UseManualTime();
// A block is an entire row, which leaves 4096 scales in one column. The variant for columns has
// them in one row.
BENCHMARK_CAPTURE(decode, int8_to_fp32_rows, VELTDataTypeInt8, fp32, 1, columns)->UseManualTime();
BENCHMARK_CAPTURE(decode, int8_to_fp32_columns, VELTDataTypeInt8, fp32, rows, 1)->UseManualTime();
BENCHMARK_CAPTURE(decode, int8_to_fp16_rows, VELTDataTypeInt8, fp16, 1, columns)->UseManualTime();
BENCHMARK_CAPTURE(decode, int8_to_fp16_by_32, VELTDataTypeInt8, fp16, 1, 32)->UseManualTime();
BENCHMARK_CAPTURE(decode, int8_to_fp16_columns, VELTDataTypeInt8, fp16, rows, 1)->UseManualTime();

// `multiply_bytes` multiplies m rows by a matrix of 8-bit weights, and `multiply_floats` by a matrix of as many fp32
// weights. The number of threads is 0 for all threads.
void multiply_bytes(benchmark::State& state) {
  const auto m = static_cast<size_t>(state.range(0)), threads = static_cast<size_t>(state.range(1));
  // Scales and zero points have one entry per row of the weights, and each such row yields one
  // element of an output row.
  const array<half> x(m * columns, -1, 1), y(m * rows, 0, 0), scales(rows, 0, 1);
  std::vector<int8_t> weights(rows * columns, 3), zero_points(rows, 1);
  const quantized_product product{
      m, rows, columns, x.data.get(), weights.data(), zero_points.data(), scales.data.get(), nullptr, y.data.get()};
  for (auto _ : state) compute_quantized_product(product, threads);
}
void multiply_floats(benchmark::State& state) {
  const auto m = static_cast<size_t>(state.range(0)), threads = static_cast<size_t>(state.range(1));
  const array<float> w(rows * columns, -1, 1), x(m * columns, -1, 1), y(m * rows, 0, 0);
  // Splits the elements into row_count contiguous lines. Transposed, the lines become the columns:
  // 4 rows of x turn into a 4096 x 4 view with strides {1, 4096}.
  const auto make_matrix_view = [](const array<float>& elements, size_t row_count, bool is_transposed) {
    view result = vector_view(elements);
    const size_t length = elements.n / row_count;
    result.rank = 2;
    result.size[is_transposed] = row_count, result.stride[is_transposed] = static_cast<ptrdiff_t>(length);
    result.size[!is_transposed] = length, result.stride[!is_transposed] = 1;
    return result;
  };
  // The weights come first in the product, so inputs and results are transposed: 4096 x 4096 times
  // 4096 x m gives 4096 x m.
  const view a = make_matrix_view(w, rows, false), b = make_matrix_view(x, m, true), c = make_matrix_view(y, m, true);
  for (auto _ : state) gemm(a, b, c, {.threads = threads});
}
void set_sizes(benchmark::internal::Benchmark* bench) {
  // Uses wall-clock time, as the CPU time of the main thread would miss the work of other threads.
  bench->ArgNames({"rows", "threads"})->UseRealTime();
  for (const int m : {1, 4, 64}) bench->Args({m, 1})->Args({m, 0});
}
BENCHMARK(multiply_bytes)->Apply(set_sizes);
BENCHMARK(multiply_floats)->Apply(set_sizes);

}  // namespace
}  // namespace velt::bench
