// Sums over the rows and the columns of a matrix beside plain reading of its memory and beside Debian's kernel library
// for deep learning, all in one run. `of_read` is 1 where memory binds.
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

// Touches every line of some memory.
void read_bytes(const std::byte* from, size_t n, size_t threads) {
  constexpr size_t piece = size_t{1} << 20;
  const auto read = [&](size_t i, size_t) {
    const auto* line = reinterpret_cast<const __m128i*>(from + i * piece);
    __m128i all[8] = {};
    for (size_t k = 0; k < piece / 16; k += 8)
      for (size_t j = 0; j < 8; ++j) all[j] = _mm_or_si128(all[j], _mm_load_si128(line + k + j));
    for (__m128i part : all) benchmark::DoNotOptimize(part);
  };
  parallel_apply(n / piece, threads, read);
}

void measure(benchmark::State& state, VELTReductionFunction function, VELTDataType type, uint32_t covered) {
  const auto threads = static_cast<size_t>(state.range(0)), rows = static_cast<size_t>(state.range(1)),
             columns = static_cast<size_t>(state.range(2)), bytes = rows * columns * element_bytes(type);
  memory from(bytes), to(std::max(rows, columns) * sizeof(float));
  view in, out;
  in.rank = out.rank = 2;
  in.size[0] = out.size[0] = rows;
  in.size[1] = out.size[1] = columns;
  in.stride[0] = static_cast<ptrdiff_t>(columns);
  in.stride[1] = 1;
  for (size_t k = 0; k < 2; ++k) {
    if (covered >> k & 1) out.size[k] = 1;
    else out.stride[k] = 1;
  }
  in.data = from.data();
  out.data = to.data();
  in.data_type = out.data_type = type;
  const reduction work{function, 0, reduction_order::graph, fastest::last, covered, in, out, {}, threads};
  double read = 1e9, best = 1e9, other = 1e9;
#ifdef VELT_BENCH_DNNL
#ifdef VELT_BENCH_OPENMP
  omp_set_num_threads(static_cast<int>(threads));
#endif
  const auto r = static_cast<dnnl::memory::dim>(rows), c = static_cast<dnnl::memory::dim>(columns);
  const dnnl::engine engine(dnnl::engine::kind::cpu, 0);
  dnnl::stream stream(engine);
  const dnnl::memory::desc source({r, c}, dnnl::memory::data_type::f32, dnnl::memory::format_tag::ab);
  const dnnl::memory::desc target({covered & 1 ? 1 : r, covered & 2 ? 1 : c}, dnnl::memory::data_type::f32,
                                  dnnl::memory::format_tag::ab);
  const dnnl::reduction reduction(dnnl::reduction::primitive_desc(
      dnnl::reduction::desc(dnnl::algorithm::reduction_sum, source, target, 0, 0), engine));
  dnnl::memory source_memory(source, engine, from.data()), target_memory(target, engine, to.data());
#endif
  for (auto _ : state) {
    read = std::min(read, seconds([&] { read_bytes(from.data(), bytes, threads); }));
    const double time = seconds([&] { reduce(work); });
    best = std::min(best, time);
    state.SetIterationTime(time);
  }
#ifdef VELT_BENCH_DNNL
  // Its threads stay busy for a while after each call, so that it has its turn at the end.
  for (int i = 0; i < 3 && function == VELTReductionSum && type == VELTDataTypeFloat32; ++i)
    other = std::min(other, seconds([&] {
      reduction.execute(stream, {{DNNL_ARG_SRC, source_memory}, {DNNL_ARG_DST, target_memory}});
      stream.wait();
    }));
#endif
  state.counters["GB/s"] = static_cast<double>(bytes) * 1e-9 / best;
  state.counters["of_read"] = read / best;
  if (other < 1e9) state.counters["of_dnnl"] = other / best;
}

void shapes(benchmark::internal::Benchmark* bench) {
  bench->UseManualTime()->ArgNames({"threads", "rows", "columns"});
  for (const int64_t threads : {1, 8}) bench->Args({threads, 8192, 4096});
}

BENCHMARK_CAPTURE(measure, sum_of_rows, VELTReductionSum, VELTDataTypeFloat32, 2)->Apply(shapes);
BENCHMARK_CAPTURE(measure, sum_of_columns, VELTReductionSum, VELTDataTypeFloat32, 1)->Apply(shapes);
BENCHMARK_CAPTURE(measure, sum_of_rows_fp16, VELTReductionSum, VELTDataTypeFloat16, 2)->Apply(shapes);
BENCHMARK_CAPTURE(measure, sum_of_columns_fp16, VELTReductionSum, VELTDataTypeFloat16, 1)->Apply(shapes);
BENCHMARK_CAPTURE(measure, max_of_rows, VELTReductionMax, VELTDataTypeFloat32, 2)->Apply(shapes);
BENCHMARK_CAPTURE(measure, argmax_of_rows, VELTReductionArgMax, VELTDataTypeFloat32, 2)->Apply(shapes);
BENCHMARK_CAPTURE(measure, argmax_of_columns, VELTReductionArgMax, VELTDataTypeFloat32, 1)->Apply(shapes);

void cumulate(benchmark::State& state, size_t axis) {
  const auto threads = static_cast<size_t>(state.range(0));
  const size_t rows = 4096, columns = 4096, bytes = rows * columns * sizeof(float);
  memory from(bytes), to(bytes);
  view in;
  in.rank = 2;
  in.size[0] = rows;
  in.size[1] = in.stride[0] = columns;
  in.stride[1] = 1;
  in.data_type = VELTDataTypeFloat32;
  view out = in;
  in.data = from.data();
  out.data = to.data();
  compare_with_copy(state, 2 * bytes, threads == 1,
                    [&] { run_running_sum({axis, false, false, threads}, out, in); });
}
BENCHMARK_CAPTURE(cumulate, along_rows, 1)->UseManualTime()->Arg(1)->Arg(8);
BENCHMARK_CAPTURE(cumulate, along_columns, 0)->UseManualTime()->Arg(1)->Arg(8);

}  // namespace
}  // namespace velt
