// 64 channels from 56 x 56 to 112 x 112, beside a copy of as many bytes (of_copy) and beside Debian's kernel library
// for deep learning (of_dnnl): both say how many times as long the other one takes.
#include "bench/support/beside_copy.h"
#include "bench/support/dnnl.h"
#include "kernels/sampling/resize.h"

namespace velt::bench {
namespace {

constexpr int64_t channels = 64, from = 56, to = 112;

#ifdef VELT_BENCH_DNNL
double dnnl_seconds(bool nearest, int64_t batch, float* in, float* out) {
  const auto describe = [&](int64_t size) {
    return dnnl::memory::desc({batch, channels, size, size}, dnnl::memory::data_type::f32,
                              dnnl::memory::format_tag::nChw16c);
  };
  const dnnl::resampling_forward::desc plan(
      dnnl::prop_kind::forward_inference,
      nearest ? dnnl::algorithm::resampling_nearest : dnnl::algorithm::resampling_linear, describe(from), describe(to));
  const dnnl::resampling_forward work({plan, dnnl_engine()});
  dnnl::memory source(describe(from), dnnl_engine(), in), result(describe(to), dnnl_engine(), out);
  const std::unordered_map<int, dnnl::memory> operands{{DNNL_ARG_SRC, source}, {DNNL_ARG_DST, result}};
  double best = 1e9;
  for (int i = 0; i < 20; ++i) best = std::min(best, seconds([&] { run_dnnl(work, operands); }));
  return best;
}
#endif

void resizes(benchmark::State& state, bool nearest) {
  const int64_t batch = state.range(0);
  const auto threads = static_cast<size_t>(state.range(1)), images = static_cast<size_t>(batch * channels);
  const axis_taps taps =
      nearest ? nearest_taps(corners::unaligned, from, to) : linear_taps(corners::unaligned, from, to, true);
  const image_resize resize(taps, taps, VELTDataTypeFloat32);
  constexpr size_t in_plane = from * from, out_plane = to * to;
  bench::memory in(images * in_plane * sizeof(float)), out(images * out_plane * sizeof(float));
  std::vector<std::vector<float>> work(threads, std::vector<float>(resize.work_size()));
  auto *const source = reinterpret_cast<float*>(in.data()), *const result = reinterpret_cast<float*>(out.data());
  std::fill_n(source, images * in_plane, 1.5f);       // not subnormal, which would be slow
  const size_t bytes = images * (in_plane + out_plane) * sizeof(float);
  compare_with_copy(state, bytes, threads == 1, [&] {
    parallel_apply(images / 8, threads, [&](size_t part, size_t worker) {
      for (size_t i = 8 * part; i < 8 * part + 8; ++i)
        resize.run(source + i * in_plane, {from, 1}, result + i * out_plane, {to, 1}, work[worker].data());
    });
  });
#ifdef VELT_BENCH_DNNL
  omp_set_num_threads(static_cast<int>(threads));
  const double best = static_cast<double>(bytes) * 1e-9 / state.counters["GB/s"];
  state.counters["of_dnnl"] = dnnl_seconds(nearest, batch, source, result) / best;
#endif
}
BENCHMARK_CAPTURE(resizes, linear, false)
    ->ArgsProduct({{1, 32}, {1, 8}})
    ->UseManualTime()
    ->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(resizes, nearest, true)
    ->ArgsProduct({{1, 32}, {1, 8}})
    ->UseManualTime()
    ->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace velt::bench
