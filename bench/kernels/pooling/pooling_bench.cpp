// Pools over 64 channels, beside a copy of as many bytes (of_copy) and beside Debian's kernel library for deep learning
// (of_dnnl): both say how many times as long the other one takes.
#include "bench/support/beside_copy.h"
#include "bench/support/dnnl.h"
#include "kernels/pooling/pooling.h"

#include <string>

namespace velt::bench {
namespace {

constexpr int64_t channels = 64;

struct layer {
  const char* name;
  pool_function function;
  int64_t size, window, step, before, out;
};
constexpr layer layers[] = {
    {"max 2x2, step 2", pool_function::maximum, 112, 2, 2, 0, 56},
    {"max 3x3, step 2", pool_function::maximum, 112, 3, 2, 1, 56},
    {"max 3x3", pool_function::maximum, 112, 3, 1, 1, 112},
    {"average 2x2, step 2", pool_function::average, 112, 2, 2, 0, 56},
    {"average 3x3", pool_function::average, 112, 3, 1, 1, 112},
    {"average of all", pool_function::average, 112, 112, 1, 0, 1},
    {"max 5x5", pool_function::maximum, 20, 5, 1, 2, 20},
    {"max 13x13", pool_function::maximum, 20, 13, 1, 6, 20},
    {"max 5x5, large", pool_function::maximum, 112, 5, 1, 2, 112},
    {"max 3x3, step 3", pool_function::maximum, 112, 3, 3, 0, 37},
    {"max of all", pool_function::maximum, 14, 14, 1, 0, 1},
    {"max 3x3, small", pool_function::maximum, 14, 3, 1, 1, 14},
};

#ifdef VELT_BENCH_DNNL
// The two take turns, so that they find the same in the caches.
template <class F> double times_of_dnnl(const layer& l, int64_t batch, float* in, float* out, F&& ours) {
  using dnnl::memory;
  const auto describe = [&](int64_t size) {    // the layout in which that library is fastest
    return memory::desc({batch, channels, size, size}, memory::data_type::f32, memory::format_tag::nChw16c);
  };
  const memory::dim after = (l.out - 1) * l.step + l.window - l.size - l.before;
  const dnnl::pooling_forward::desc pool(
      dnnl::prop_kind::forward_inference,
      l.function.adds ? dnnl::algorithm::pooling_avg_include_padding : dnnl::algorithm::pooling_max,
      describe(l.size), describe(l.out), {l.step, l.step}, {l.window, l.window}, {l.before, l.before},
      {std::max<memory::dim>(0, after), std::max<memory::dim>(0, after)});
  const dnnl::pooling_forward work({pool, dnnl_engine()});
  memory from(describe(l.size), dnnl_engine(), in), to(describe(l.out), dnnl_engine(), out);
  const std::unordered_map<int, memory> operands{{DNNL_ARG_SRC, from}, {DNNL_ARG_DST, to}};
  double best = 1e9, other = 1e9;
  for (int i = 0; i < 50; ++i) {
    best = std::min(best, seconds(ours));
    other = std::min(other, seconds([&] { run_dnnl(work, operands); }));
  }
  return other / best;
}
#endif

void pools(benchmark::State& state, const layer& l, int64_t batch, size_t threads) {
  const window_axis axis{l.size, l.out, l.window, l.step, 1, l.before};
  const pool_planes planes({.function = l.function, .rows = axis, .columns = axis}, VELTDataTypeFloat32,
                           VELTDataTypeFloat32, {.line = l.size, .image = l.size * l.size},
                           {.line = l.out, .image = l.out * l.out});
  const auto images = static_cast<size_t>(batch * channels), from = static_cast<size_t>(l.size * l.size),
             to = static_cast<size_t>(l.out * l.out);
  bench::memory in(images * from * sizeof(float)), out(images * to * sizeof(float));
  const auto run = [&](size_t image, size_t count) {
    planes.run(in.data() + image * from * sizeof(float), out.data() + image * to * sizeof(float), count);
  };
  const auto run_all = [&] {
    if (threads == 1) run(0, images);
    else parallel_apply(images / 8, threads, [&](size_t part, size_t) { run(8 * part, 8); });
  };
  compare_with_copy(state, images * (from + to) * sizeof(float), threads == 1, run_all);
#ifdef VELT_BENCH_DNNL
  omp_set_num_threads(static_cast<int>(threads));
  state.counters["of_dnnl"] = times_of_dnnl(l, batch, reinterpret_cast<float*>(in.data()),
                                            reinterpret_cast<float*>(out.data()), run_all);
#endif
}

const bool registered = [] {
  for (const layer& l : layers)
    for (const int64_t batch : {1, 32})
      for (const size_t threads : {1, 8})
        benchmark::RegisterBenchmark(
            (std::string(l.name) + "/batch:" + std::to_string(batch) + "/threads:" + std::to_string(threads)).c_str(),
            [=](benchmark::State& state) { pools(state, l, batch, threads); })
            ->UseManualTime()
            ->Unit(benchmark::kMicrosecond);
  return true;
}();

}  // namespace
}  // namespace velt::bench
