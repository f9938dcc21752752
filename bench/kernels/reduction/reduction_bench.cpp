// Reductions of the rows and the columns of a matrix, compared in the same run with a plain read of the matrix and with
// Debian's kernel library for deep learning. `of_read` is the time of the read divided by that of the reduction: 1
// means that memory bandwidth is the limit.
#include "bench/support/beside_copy.h"
#include "kernels/reduction/reduction.h"
#include "kernels/reduction/running_sum.h"

#include <benchmark/benchmark.h>
#include <immintrin.h>

#ifdef VELT_BENCH_DNNL
#include <oneapi/dnnl/dnnl.hpp>
#endif
#ifdef VELT_BENCH_OPENMP
#include <omp.h>
#endif

namespace velt {
namespace {

using namespace bench;

// Reads all bytes of an array, on several threads.
void read_bytes(const std::byte* data, size_t size, size_t threads) {
  // The division of size by chunk_size below rounds down, so bytes after the last full MiB are not
  // read. The fp32 matrix of 8192 x 4096 elements has 128 MiB, thus exactly 128 chunks, and the
  // fp16 matrix has 64.
  constexpr size_t chunk_size = size_t{1} << 20;
  const auto read_chunk = [&](size_t i, size_t) {
    // The aligned loads below need data at a multiple of 16 bytes.
    const auto* vectors = reinterpret_cast<const __m128i*>(data + i * chunk_size);
    // Eight independent accumulators let several loads be in flight at once. A single one would
    // make each step wait for the one before it, and the loop would measure that latency rather
    // than memory bandwidth.
    __m128i sums[8] = {};
    for (size_t k = 0; k < chunk_size / 16; k += 8)
      for (size_t j = 0; j < 8; ++j) sums[j] = _mm_or_si128(sums[j], _mm_load_si128(vectors + k + j));
    // Without a use of the results, the compiler could remove the loads.
    for (__m128i sum : sums) benchmark::DoNotOptimize(sum);
  };
  parallel_apply(size / chunk_size, threads, read_chunk);
}

// Bit k of reduced_axes stands for axis k. The benchmarks of rows pass 2, which reduces axis 1 and
// leaves one value per row; those of columns pass 1.
void measure(benchmark::State& state, VELTReductionFunction function, VELTDataType type, uint32_t reduced_axes) {
  const auto threads = static_cast<size_t>(state.range(0)), rows = static_cast<size_t>(state.range(1)),
             columns = static_cast<size_t>(state.range(2)), bytes = rows * columns * element_bytes(type);
  // The output has room for either result, since the larger dimension is taken and four bytes per
  // element suffice for fp32 and fp16.
  initialized_buffer input(bytes), output(std::max(rows, columns) * sizeof(float));
  view in, out;
  in.rank = out.rank = 2;
  in.size[0] = out.size[0] = rows;
  in.size[1] = out.size[1] = columns;
  in.stride[0] = static_cast<ptrdiff_t>(columns);
  in.stride[1] = 1;
  // The reduced axis gets size 1 and the other one stride 1, so that the results are adjacent. A
  // mask of 2 gives the output sizes {8192, 1}, with stride 1 along the rows.
  for (size_t k = 0; k < 2; ++k) {
    if (reduced_axes >> k & 1) out.size[k] = 1;
    else out.stride[k] = 1;
  }
  in.data = input.data();
  out.data = output.data();
  in.data_type = out.data_type = type;
  const reduction args{function, 0, summation_order::graph, innermost_axis::last, reduced_axes, in, out, {}, threads};
  // The value 1e9 means "not measured yet". The time of the other library keeps it when that
  // library is not run, and the counter at the end is then left out.
  double read_time = 1e9, reduce_time = 1e9, dnnl_time = 1e9;
#ifdef VELT_BENCH_DNNL
#ifdef VELT_BENCH_OPENMP
  omp_set_num_threads(static_cast<int>(threads));
#endif
  const auto row_dim = static_cast<dnnl::memory::dim>(rows), column_dim = static_cast<dnnl::memory::dim>(columns);
  const dnnl::engine engine(dnnl::engine::kind::cpu, 0);
  dnnl::stream stream(engine);
  const dnnl::memory::desc source({row_dim, column_dim}, dnnl::memory::data_type::f32, dnnl::memory::format_tag::ab);
  // Applies the same mask as the view above: a mask of 2 gives {8192, 1}.
  const dnnl::memory::desc target({reduced_axes & 1 ? 1 : row_dim, reduced_axes & 2 ? 1 : column_dim},
                                  dnnl::memory::data_type::f32, dnnl::memory::format_tag::ab);
  const dnnl::reduction reduction(dnnl::reduction::primitive_desc(
      dnnl::reduction::desc(dnnl::algorithm::reduction_sum, source, target, 0, 0), engine));
  // These objects wrap the existing buffers, so both libraries read the same input, and each
  // overwrites the output of the other.
  dnnl::memory source_memory(source, engine, input.data()), target_memory(target, engine, output.data());
#endif
  for (auto _ : state) {
    // The read and the reduction alternate, so that a change in clock speed or load affects both.
    // Just the reduction counts as the time of the iteration.
    read_time = std::min(read_time, measure_seconds([&] { read_bytes(input.data(), bytes, threads); }));
    const double time = measure_seconds([&] { reduce(args); });
    reduce_time = std::min(reduce_time, time);
    state.SetIterationTime(time);
  }
#ifdef VELT_BENCH_DNNL
  // Runs after all other measurements, since the threads of the other library spin for a while after each call.
  for (int i = 0; i < 3 && function == VELTReductionSum && type == VELTDataTypeFloat32; ++i)
    dnnl_time = std::min(dnnl_time, measure_seconds([&] {
      reduction.execute(stream, {{DNNL_ARG_SRC, source_memory}, {DNNL_ARG_DST, target_memory}});
      // The call of execute may return before the work is done, so the wait belongs in the
      // measured time.
      stream.wait();
    }));
#endif
  // Counts the bytes of the input alone: 134 MB of fp32 in 13.4 ms are 10 GB/s.
  state.counters["GB/s"] = static_cast<double>(bytes) * 1e-9 / reduce_time;
  state.counters["of_read"] = read_time / reduce_time;
  if (dnnl_time < 1e9) state.counters["of_dnnl"] = dnnl_time / reduce_time;
}

// Manual time is needed because `measure` reports its own times. The order of the arguments must
// match the indices that it passes to `range`.
void set_sizes(benchmark::internal::Benchmark* bench) {
  bench->UseManualTime()->ArgNames({"threads", "rows", "columns"});
  for (const int64_t threads : {1, 8}) bench->Args({threads, 8192, 4096});
}

BENCHMARK_CAPTURE(measure, sum_of_rows, VELTReductionSum, VELTDataTypeFloat32, 2)->Apply(set_sizes);
BENCHMARK_CAPTURE(measure, sum_of_columns, VELTReductionSum, VELTDataTypeFloat32, 1)->Apply(set_sizes);
BENCHMARK_CAPTURE(measure, sum_of_rows_fp16, VELTReductionSum, VELTDataTypeFloat16, 2)->Apply(set_sizes);
BENCHMARK_CAPTURE(measure, sum_of_columns_fp16, VELTReductionSum, VELTDataTypeFloat16, 1)->Apply(set_sizes);
BENCHMARK_CAPTURE(measure, max_of_rows, VELTReductionMax, VELTDataTypeFloat32, 2)->Apply(set_sizes);
BENCHMARK_CAPTURE(measure, argmax_of_rows, VELTReductionArgMax, VELTDataTypeFloat32, 2)->Apply(set_sizes);
BENCHMARK_CAPTURE(measure, argmax_of_columns, VELTReductionArgMax, VELTDataTypeFloat32, 1)->Apply(set_sizes);

// With axis 1 the sum runs over adjacent elements of a row. With axis 0 it runs down a column,
// where neighbors are 4096 elements apart.
void cumulate(benchmark::State& state, size_t axis) {
  const auto threads = static_cast<size_t>(state.range(0));
  const size_t rows = 4096, columns = 4096, bytes = rows * columns * sizeof(float);
  initialized_buffer input(bytes), output(bytes);
  view in;
  in.rank = 2;
  in.size[0] = rows;
  in.size[1] = in.stride[0] = columns;
  in.stride[1] = 1;
  in.data_type = VELTDataTypeFloat32;
  // Copied before the data pointers are set, so that the output shares the shape, strides and type
  // of the input but gets its own buffer.
  view out = in;
  in.data = input.data();
  out.data = output.data();
  // Twice the size of the matrix, since the sum reads 64 MiB and writes as many.
  compare_with_copy(state, 2 * bytes, threads == 1,
                    [&] { compute_running_sum({axis, false, false, threads}, out, in); });
}
BENCHMARK_CAPTURE(cumulate, along_rows, 1)->UseManualTime()->Arg(1)->Arg(8);
BENCHMARK_CAPTURE(cumulate, along_columns, 0)->UseManualTime()->Arg(1)->Arg(8);

}  // namespace
}  // namespace velt
