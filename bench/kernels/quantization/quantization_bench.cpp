// Decoding beside the least that it can take: reading the codes and writing as many results.
#include "bench/support/arrays.h"
#include "bench/support/beside_copy.h"
#include "kernels/gemm/gemm.h"
#include "kernels/quantization/quantized_product.h"
#include "kernels/quantization/scaling.h"

#include <numeric>

namespace velt::bench {
namespace {

constexpr size_t rows = 4096, columns = 4096;

view matrix(VELTDataType type, size_t height, size_t width, memory& data) {
  view result;
  result.data_type = type, result.data = data.data(), result.rank = 2;
  result.size[0] = height, result.size[1] = width;
  result.stride[0] = static_cast<ptrdiff_t>(width), result.stride[1] = 1;
  return result;
}

void read_and_write(const memory& in, memory& out) {
  benchmark::DoNotOptimize(std::accumulate(reinterpret_cast<const uint64_t*>(in.bytes.data()),
                                           reinterpret_cast<const uint64_t*>(in.bytes.data()) + in.bytes.size() / 8,
                                           uint64_t{0}));
  std::memset(out.data(), 1, out.bytes.size() - 64);
  benchmark::ClobberMemory();
}

// Rows and columns of a block.
void decode(benchmark::State& state, VELTDataType codes, VELTDataType results, uint64_t height, uint64_t width) {
  const size_t n = rows * columns;
  memory in(*packed_bytes(codes, n)), out(*packed_bytes(results, n)), scales(n * 4);
  const view scale = matrix(results, rows / height, columns / width, scales);
  const dequantizer work{matrix(results, rows, columns, out), matrix(codes, rows, columns, in), scale, {}, {},
                         {height, width}};
  double least = 1e9, best = 1e9;
  for (auto _ : state) {
    least = std::min(least, seconds([&] { read_and_write(in, out); }));
    const double time = seconds([&] { dequantize(work); });
    best = std::min(best, time);
    state.SetIterationTime(time);
  }
  state.counters["G/s"] = static_cast<double>(n) * 1e-9 / best;
  state.counters["times_least"] = best / least;
}

constexpr auto fp32 = VELTDataTypeFloat32, fp16 = VELTDataTypeFloat16, bfloat = VELTDataTypeBFloat16;
BENCHMARK_CAPTURE(decode, uint4_to_fp32_by_32, VELTDataTypeUInt4, fp32, 1, 32)->UseManualTime();
BENCHMARK_CAPTURE(decode, uint4_to_fp32_by_128, VELTDataTypeUInt4, fp32, 1, 128)->UseManualTime();
BENCHMARK_CAPTURE(decode, uint4_to_fp32_columns, VELTDataTypeUInt4, fp32, 128, 1)->UseManualTime();
BENCHMARK_CAPTURE(decode, uint4_to_fp16_by_32, VELTDataTypeUInt4, fp16, 1, 32)->UseManualTime();
BENCHMARK_CAPTURE(decode, uint4_to_fp16_by_128, VELTDataTypeUInt4, fp16, 1, 128)->UseManualTime();
BENCHMARK_CAPTURE(decode, uint4_to_fp16_columns, VELTDataTypeUInt4, fp16, 128, 1)->UseManualTime();
BENCHMARK_CAPTURE(decode, uint4_to_bf16_by_128, VELTDataTypeUInt4, bfloat, 1, 128)->UseManualTime();
BENCHMARK_CAPTURE(decode, int8_to_fp32_rows, VELTDataTypeInt8, fp32, 1, columns)->UseManualTime();
BENCHMARK_CAPTURE(decode, int8_to_fp32_columns, VELTDataTypeInt8, fp32, rows, 1)->UseManualTime();
BENCHMARK_CAPTURE(decode, int8_to_fp16_rows, VELTDataTypeInt8, fp16, 1, columns)->UseManualTime();
BENCHMARK_CAPTURE(decode, int8_to_fp16_by_32, VELTDataTypeInt8, fp16, 1, 32)->UseManualTime();
BENCHMARK_CAPTURE(decode, int8_to_fp16_columns, VELTDataTypeInt8, fp16, rows, 1)->UseManualTime();

// Rows times a matrix that stays in 8 bits, and the same with its decoded twin. 0 threads are all.
void multiply_bytes(benchmark::State& state) {
  const auto m = static_cast<size_t>(state.range(0)), threads = static_cast<size_t>(state.range(1));
  const array<half> x(m * columns, -1, 1), y(m * rows, 0, 0), scale(rows, 0, 1);
  std::vector<int8_t> codes(rows * columns, 3), zero(rows, 1);
  const quantized_product product{m, rows, columns, x.data.get(), codes.data(), zero.data(), scale.data.get(), nullptr,
                                  y.data.get()};
  for (auto _ : state) multiply(product, threads);
}
void multiply_floats(benchmark::State& state) {
  const auto m = static_cast<size_t>(state.range(0)), threads = static_cast<size_t>(state.range(1));
  const array<float> w(rows * columns, -1, 1), x(m * columns, -1, 1), y(m * rows, 0, 0);
  const auto lines = [](const array<float>& of, size_t count, bool is_turned) {
    view result = row_of(of);
    const size_t length = of.n / count;
    result.rank = 2;
    result.size[is_turned] = count, result.stride[is_turned] = static_cast<ptrdiff_t>(length);
    result.size[!is_turned] = length, result.stride[!is_turned] = 1;
    return result;
  };
  const view a = lines(w, rows, false), b = lines(x, m, true), c = lines(y, m, true);
  loop_nest<3> once;
  for (auto _ : state) gemm_batch(a, b, c, {}, 1, 0, once, threads);
}
void sizes(benchmark::internal::Benchmark* of) {
  of->ArgNames({"rows", "threads"})->UseRealTime();
  for (const int m : {1, 4, 64}) of->Args({m, 1})->Args({m, 0});
}
BENCHMARK(multiply_bytes)->Apply(sizes);
BENCHMARK(multiply_floats)->Apply(sizes);

}  // namespace
}  // namespace velt::bench
