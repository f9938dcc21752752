// Convolution layers as networks have them, beside the kernel library that a user could install instead.
#include "bench/support/arrays.h"
#include "bench/support/dnnl.h"
#include "kernels/convolution/convolution.h"
#include "kernels/convolution/weights.h"

#include <string>

namespace velt::bench {
namespace {

struct shape {
  const char* name;
  size_t size, inputs, outputs, window, step, groups, height = window, dilation = 1; // height: of the window
  size_t taps() const { return height * window; }
  int64_t before() const { return static_cast<int64_t>(window / 2 * dilation); }
  int64_t above() const { return static_cast<int64_t>(height / 2 * dilation); }
  size_t out() const { return (size - 1 + 2 * (window / 2) * dilation - (window - 1) * dilation) / step + 1; }
  double operations(size_t images) const {
    return 2.0 * static_cast<double>(images * out() * out() * outputs * inputs / groups * taps());
  }
};
constexpr shape shapes[] = {
    {"3x3 56 64-64", 56, 64, 64, 3, 1, 1},         {"3x3 28 128-128", 28, 128, 128, 3, 1, 1},
    {"3x3 14 256-256", 14, 256, 256, 3, 1, 1},     {"3x3 7 512-512", 7, 512, 512, 3, 1, 1},
    {"3x3 d12 14 256-256", 14, 256, 256, 3, 1, 1, 3, 12},
    {"3x3 d24 14 256-256", 14, 256, 256, 3, 1, 1, 3, 24},
    {"1x7 17 192-192", 17, 192, 192, 7, 1, 1, 1},  {"7x1 17 192-192", 17, 192, 192, 1, 1, 1, 7},
    {"3x3 35 96-96", 35, 96, 96, 3, 1, 1},         {"3x3 35 64-96", 35, 64, 96, 3, 1, 1},
    {"1x1 17 768-192", 17, 768, 192, 1, 1, 1},     {"1x1 35 288-64", 35, 288, 64, 1, 1, 1},
    {"3x3 s2 56 128-128", 56, 128, 128, 3, 2, 1},  {"7x7 s2 224 3-64", 224, 3, 64, 7, 2, 1},
    {"3x3 s2 224 3-32", 224, 3, 32, 3, 2, 1},      {"3x3 224 3-64", 224, 3, 64, 3, 1, 1},
    {"3x3 128 1-32", 128, 1, 32, 3, 1, 1},         {"5x5 28 1-32", 28, 1, 32, 5, 1, 1},
    {"1x1 56 64-256", 56, 64, 256, 1, 1, 1},       {"1x1 28 512-128", 28, 512, 128, 1, 1, 1},
    {"1x1 14 1024-256", 14, 1024, 256, 1, 1, 1},   {"1x1 7 2048-512", 7, 2048, 512, 1, 1, 1},
    {"1x1 112 32-16", 112, 32, 16, 1, 1, 1},       {"1x1 56 24-144", 56, 24, 144, 1, 1, 1},
    {"1x1 56 144-24", 56, 144, 24, 1, 1, 1},       {"1x1 28 192-32", 28, 192, 32, 1, 1, 1},
    {"1x1 14 384-96", 14, 384, 96, 1, 1, 1},       {"1x1 7 320-1280", 7, 320, 1280, 1, 1, 1},
    {"1x1 s2 56 256-512", 56, 256, 512, 1, 2, 1},
    {"3x3 dw 112 32", 112, 32, 32, 3, 1, 32},      {"3x3 dw 56 128", 56, 128, 128, 3, 1, 128},
    {"3x3 dw s2 56 128", 56, 128, 128, 3, 2, 128}, {"3x3 dw 14 512", 14, 512, 512, 3, 1, 512},
    {"3x3 dw 7 1024", 7, 1024, 1024, 3, 1, 1024},
    {"5x5 dw 14 672", 14, 672, 672, 5, 1, 672},    {"5x5 dw s2 56 72", 56, 72, 72, 5, 2, 72},
    {"5x5 dw 7 960", 7, 960, 960, 5, 1, 960},
};

void report(benchmark::State& state, const shape& s, size_t images) {
  state.counters["flop/s"] = benchmark::Counter(s.operations(images) * static_cast<double>(state.iterations()),
                                                benchmark::Counter::kIsRate);
}

void ours(benchmark::State& state, const shape& s, size_t images, size_t threads, bool winograd) {
  const size_t in = s.size * s.size, out = s.out() * s.out(), each = s.inputs / s.groups * s.taps();
  const array<float> x(images * s.inputs * in, -1, 1), y(images * s.outputs * out, 0, 0), w(s.outputs * each, -1, 1),
      bias(s.outputs, -1, 1);
  const size_t outputs = s.outputs / s.groups;
  const array<float> panels(s.groups * panel_elements(outputs, each, 32), 0, 0);
  for (size_t g = 0; g < s.groups; ++g) {
    view v;
    v.rank = 4;
    const size_t sizes[] = {outputs, s.inputs / s.groups, s.height, s.window};
    for (size_t k = 4, stride = 1; k-- > 0; stride *= sizes[k]) v.size[k] = sizes[k], v.stride[k] = ptrdiff_t(stride);
    v.data_type = VELTDataTypeFloat32;
    v.data = w.data.get() + g * outputs * each;
    pack_panels(v, 32, panels.data.get() + g * panel_elements(outputs, each, 32));
  }
  convolution of;
  of.images = images;
  of.groups = s.groups;
  of.inputs = s.inputs / s.groups;
  of.outputs = outputs;
  of.columns = {ptrdiff_t(s.size), ptrdiff_t(s.out()), ptrdiff_t(s.window), ptrdiff_t(s.step), ptrdiff_t(s.dilation),
                s.before()};
  of.rows = of.columns;
  of.rows.window = ptrdiff_t(s.height), of.rows.before = s.above();
  of.input = {x.data.get(), VELTDataTypeFloat32, ptrdiff_t(in * s.inputs), ptrdiff_t(in), ptrdiff_t(s.size), 1};
  of.output = {y.data.get(), VELTDataTypeFloat32, ptrdiff_t(out * s.outputs), ptrdiff_t(out), ptrdiff_t(s.out()), 1};
  of.are_panels = s.groups == 1;
  of.weights = of.are_panels ? panels.data.get() : w.data.get();
  of.bias = bias.data.get();
  of.activation.function = VELTActivationFunctionReLU;
  of.threads = threads;
  of.winograd = winograd;
  for (auto _ : state) convolve(of);
  report(state, s, images);
}

#ifdef VELT_BENCH_DNNL
void theirs(benchmark::State& state, const shape& s, size_t images, size_t threads) {
  using namespace dnnl;
  omp_set_num_threads(static_cast<int>(threads));
  const auto n = [](size_t x) { return static_cast<memory::dim>(x); };
  const memory::dims in = {n(images), n(s.inputs), n(s.size), n(s.size)},
                     out = {n(images), n(s.outputs), n(s.out()), n(s.out())}, pad = {s.above(), s.before()},
                     apart = {n(s.dilation - 1), n(s.dilation - 1)},
                     weights = s.groups == 1
                                   ? memory::dims{n(s.outputs), n(s.inputs), n(s.height), n(s.window)}
                                   : memory::dims{n(s.groups), n(s.outputs / s.groups), n(s.inputs / s.groups),
                                                  n(s.height), n(s.window)};
  const auto any = [](const memory::dims& d) {
    return memory::desc(d, memory::data_type::f32, memory::format_tag::any);
  };
  const memory::desc bias({n(s.outputs)}, memory::data_type::f32, memory::format_tag::a);
  post_ops relu;
#if DNNL_VERSION_MAJOR >= 3
  relu.append_eltwise(algorithm::eltwise_relu, 0, 0);
  primitive_attr attributes;
  attributes.set_post_ops(relu);
  const convolution_forward::primitive_desc plan(dnnl_engine(), prop_kind::forward_inference,
                                                 algorithm::convolution_direct, any(in), any(weights), bias, any(out),
                                                 {n(s.step), n(s.step)}, apart, pad, pad, attributes);
#else
  relu.append_eltwise(1, algorithm::eltwise_relu, 0, 0);
  primitive_attr attributes;
  attributes.set_post_ops(relu);
  const convolution_forward::desc layer(prop_kind::forward_inference, algorithm::convolution_direct, any(in),
                                        any(weights), bias, any(out), {n(s.step), n(s.step)}, apart, pad, pad);
  const convolution_forward::primitive_desc plan(layer, attributes, dnnl_engine());
#endif
  memory x(plan.src_desc(), dnnl_engine()), w(plan.weights_desc(), dnnl_engine()), b(plan.bias_desc(), dnnl_engine()),
      y(plan.dst_desc(), dnnl_engine());
  for (memory* m : {&x, &w, &b})
    std::fill_n(static_cast<float*>(m->get_data_handle()), m->get_desc().get_size() / sizeof(float), 0.5f);
  const convolution_forward work(plan);
  for (auto _ : state)
    run_dnnl(work, {{DNNL_ARG_SRC, x}, {DNNL_ARG_WEIGHTS, w}, {DNNL_ARG_BIAS, b}, {DNNL_ARG_DST, y}});
  report(state, s, images);
}
#endif

const bool registered = [] {
  for (const size_t images : {1, 32})
    for (const size_t threads : {1, 8})
      for (const shape& s : shapes) {
        const std::string name = std::string(s.name) + " batch " + std::to_string(images) + " threads " +
                                 std::to_string(threads);
        benchmark::RegisterBenchmark((name + "/velt").c_str(), ours, s, images, threads, false)->UseRealTime();
        if (s.taps() == 9 && s.step == 1 && s.groups == 1 && s.size >= 28)
          benchmark::RegisterBenchmark((name + "/velt winograd").c_str(), ours, s, images, threads, true)
              ->UseRealTime();
#ifdef VELT_BENCH_DNNL
        benchmark::RegisterBenchmark((name + "/dnnl").c_str(), theirs, s, images, threads)->UseRealTime();
#endif
      }
  return true;
}();

}  // namespace
}  // namespace velt::bench
