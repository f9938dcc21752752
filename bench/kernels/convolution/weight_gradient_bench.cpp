// Gradients of weights, as training asks for them, beside the kernel library that a user could install instead.
#include "bench/support/arrays.h"
#include "bench/support/dnnl.h"
#include "kernels/convolution/gradient/weight_gradient.h"

#include <string>

namespace velt::bench {
namespace {

struct shape {
  const char* name;
  size_t size, inputs, outputs, window, step, images;                  // size: of the output
  double operations() const {
    return 2.0 * static_cast<double>(images * size * size * inputs * outputs * window * window);
  }
};
constexpr shape shapes[] = {{"56 64", 56, 64, 64, 3, 1, 8},
                            {"28 128", 28, 128, 128, 3, 1, 1},
                            {"28 128", 28, 128, 128, 3, 1, 32},
                            {"14 256", 14, 256, 256, 3, 1, 32},
                            {"7 512", 7, 512, 512, 3, 1, 32},
                            {"28 128 step 2", 28, 128, 128, 3, 2, 32},
                            {"14 256 step 2", 14, 256, 256, 3, 2, 32},
                            {"56 256 to 64 points", 56, 256, 64, 1, 1, 8},
                            {"14 256 to 1024 points", 14, 256, 1024, 1, 1, 32},
                            {"28 256 to 512 points step 2", 28, 256, 512, 1, 2, 8},
                            {"112 3 to 64 window 7 step 2", 112, 3, 64, 7, 2, 8},
                            {"640 3 to 3", 640, 3, 3, 3, 1, 1},
                            {"256 64", 256, 64, 64, 3, 1, 1}};

void report(benchmark::State& state, const shape& s) {
  state.counters["flop/s"] =
      benchmark::Counter(s.operations() * static_cast<double>(state.iterations()), benchmark::Counter::kIsRate);
}

void ours(benchmark::State& state, const shape& s, size_t threads) {
  const size_t plane = s.images * s.size * s.size;
  const array<float> x(plane * s.step * s.step * s.inputs, -1, 1), y(plane * s.outputs, -1, 1),
      w(s.inputs * s.outputs * s.window * s.window, 0, 0);
  const auto size = static_cast<int64_t>(s.size), step = static_cast<int64_t>(s.step),
             window = static_cast<int64_t>(s.window);
  const window_axis axis{size * step, size, window, step, 1, window / 2};
  const convolution_shape layer{s.images, 1, s.inputs, s.outputs, axis, axis, threads};
  for (auto _ : state) gather_weight_gradient(layer, x.data.get(), y.data.get(), w.data.get());
  report(state, s);
}

#ifdef VELT_BENCH_DNNL
void theirs(benchmark::State& state, const shape& s, size_t threads) {
  using namespace dnnl;
  omp_set_num_threads(static_cast<int>(threads));
  const auto plan = dnnl_layer{s.images, s.inputs, s.outputs, s.size * s.step, s.size, s.window, s.step}
                        .plan<convolution_backward_weights>();
  memory x(plan.src_desc(), dnnl_engine()), y(plan.diff_dst_desc(), dnnl_engine()),
      w(plan.diff_weights_desc(), dnnl_engine());
  for (memory* m : {&x, &y})
    std::fill_n(static_cast<float*>(m->get_data_handle()), m->get_desc().get_size() / sizeof(float), 0.5f);
  const convolution_backward_weights work(plan);
  for (auto _ : state) run_dnnl(work, {{DNNL_ARG_SRC, x}, {DNNL_ARG_DIFF_DST, y}, {DNNL_ARG_DIFF_WEIGHTS, w}});
  report(state, s);
}
#endif

const bool registered = [] {
  for (const size_t threads : {1, 8})
    for (const shape& s : shapes) {
      const std::string name =
          std::string(s.name) + " batch " + std::to_string(s.images) + " threads " + std::to_string(threads);
      benchmark::RegisterBenchmark((name + "/velt").c_str(), ours, s, threads)->UseRealTime();
#ifdef VELT_BENCH_DNNL
      benchmark::RegisterBenchmark((name + "/dnnl").c_str(), theirs, s, threads)->UseRealTime();
#endif
    }
  return true;
}();

}  // namespace
}  // namespace velt::bench
