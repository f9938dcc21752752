// Weight gradients of convolution layers, compared with Debian's kernel library for deep learning (`dnnl`).
#include "bench/support/arrays.h"
#include "bench/support/dnnl.h"
#include "kernels/convolution/gradient/weight_gradient.h"

#include <string>

namespace velt::bench {
namespace {

// Times the gradient of convolution weights for a table of layers, on one and on eight threads.
// The lambda at the end registers the layers during static initialization, before the benchmark
// library runs anything. A run allocates its tensors once, repeats only the gradient in the timed
// loop, and then passes the layer to a shared function that turns its operation count into a rate.
// Both libraries use the same count, so their rates compare directly.
struct shape {
  const char* name;
  size_t output_size, inputs, outputs, window, step, images;
  // Counts a multiplication and an addition per weight and output position. The first layer, with
  // 56 x 56 positions, 64 x 64 channels, a 3 x 3 window and 8 images, needs 1,849,688,064
  // operations.
  double flops() const {
    return 2.0 * static_cast<double>(images * output_size * output_size * inputs * outputs * window * window);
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

void report_flops(benchmark::State& state, const shape& s) {
  // Has to follow the timed loop, since the number of iterations is complete only then.
  state.counters["flop/s"] =
      benchmark::Counter(s.flops() * static_cast<double>(state.iterations()), benchmark::Counter::kIsRate);
}

void run_velt(benchmark::State& state, const shape& s, size_t threads) {
  const size_t output_positions = s.images * s.output_size * s.output_size;
  // The input is `step` times as long as the output in both directions: 28 outputs with step 2
  // need 56 x 56 inputs per channel.
  const array<float> x(output_positions * s.step * s.step * s.inputs, -1, 1), y(output_positions * s.outputs, -1, 1),
      w(s.inputs * s.outputs * s.window * s.window, 0, 0);
  const auto size = static_cast<int64_t>(s.output_size), step = static_cast<int64_t>(s.step),
             window = static_cast<int64_t>(s.window);
  // Padding is half the window, rounded down: 0 for window 1, 1 for window 3, and 3 for window 7.
  const window_axis axis{size * step, size, window, step, 1, window / 2};
  const convolution_shape layer{s.images, 1, s.inputs, s.outputs, axis, axis, threads};
  for (auto _ : state) compute_weight_gradient(layer, x.data.get(), y.data.get(), w.data.get());
  report_flops(state, s);
}

#ifdef VELT_BENCH_DNNL
void run_dnnl_gradient(benchmark::State& state, const shape& s, size_t threads) {
  using namespace dnnl;
  omp_set_num_threads(static_cast<int>(threads));
  const auto plan =
      dnnl_convolution{s.images, s.inputs, s.outputs, s.output_size * s.step, s.output_size, s.window, s.step}
          .make_gradient_descriptor<convolution_backward_weights>();
  memory x(plan.src_desc(), dnnl_engine()), y(plan.diff_dst_desc(), dnnl_engine()),
      w(plan.diff_weights_desc(), dnnl_engine());
  // The plan chooses the layouts, so the number of floats comes from its descriptors instead of
  // the shape.
  for (memory* m : {&x, &y})
    std::fill_n(static_cast<float*>(m->get_data_handle()), m->get_desc().get_size() / sizeof(float), 0.5f);
  const convolution_backward_weights primitive(plan);
  for (auto _ : state) run_dnnl(primitive, {{DNNL_ARG_SRC, x}, {DNNL_ARG_DIFF_DST, y}, {DNNL_ARG_DIFF_WEIGHTS, w}});
  report_flops(state, s);
}
#endif

const bool registered = [] {
  for (const size_t threads : {1, 8})
    for (const shape& s : shapes) {
      // The batch belongs in the name, because two shapes are both called "28 128" and differ only
      // in their number of images.
      const std::string name =
          std::string(s.name) + " batch " + std::to_string(s.images) + " threads " + std::to_string(threads);
      benchmark::RegisterBenchmark((name + "/velt").c_str(), run_velt, s, threads)->UseRealTime();
#ifdef VELT_BENCH_DNNL
      benchmark::RegisterBenchmark((name + "/dnnl").c_str(), run_dnnl_gradient, s, threads)->UseRealTime();
#endif
    }
  return true;
}();

}  // namespace
}  // namespace velt::bench
