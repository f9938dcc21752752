// Gradients of weights, as training asks for them, beside the kernel library that a user could install instead.
#include "bench/support/arrays.h"
#include "bench/support/dnnl.h"
#include "ops/convolution/classic/turned.h"

#include <string>

namespace velt::bench {
namespace {

// Times the gradient of the weights of square 3x3 convolutions that keep the image size and the
// number of channels. `ours` calls gather_weight_gradient directly on plain arrays, while `theirs`
// builds a dnnl primitive and lets that library choose its layouts. Both set up everything before
// the loop and pass the iterations to `report`, so the rates rest on the same operation count. The
// initializer of `registered` adds the cases before main runs.
struct shape {
  const char* name;
  size_t size, channels, images;
  // 18 is 2 operations for each of the 3 * 3 weights of a window. "56 64" with 8 images takes 18 *
  // 8 * 56 * 56 * 64 * 64 = 1849688064 per iteration.
  double operations() const { return 18.0 * static_cast<double>(images * size * size * channels * channels); }
};
constexpr shape shapes[] = {{"56 64", 56, 64, 8},    {"28 128", 28, 128, 1}, {"28 128", 28, 128, 32},
                            {"14 256", 14, 256, 32}, {"7 512", 7, 512, 32}};

void report(benchmark::State& state, const shape& s) {
  state.counters["flop/s"] =
      benchmark::Counter(s.operations() * static_cast<double>(state.iterations()), benchmark::Counter::kIsRate);
}

void ours(benchmark::State& state, const shape& s, size_t threads) {
  const size_t elements = s.images * s.channels * s.size * s.size;
  // Input and output gradient have equally many elements because the layer keeps size and
  // channels. The weights are 9 for each pair of channels.
  const array<float> x(elements, -1, 1), y(elements, -1, 1), w(s.channels * s.channels * 9, 0, 0);
  const auto size = static_cast<int64_t>(s.size);
  const window_axis axis{size, size, 3, 1, 1, 1};
  const convolution_shape layer{s.images, 1, s.channels, s.channels, axis, axis, threads};
  for (auto _ : state) gather_weight_gradient(layer, x.data.get(), y.data.get(), w.data.get());
  report(state, s);
}

#ifdef VELT_BENCH_DNNL
void theirs(benchmark::State& state, const shape& s, size_t threads) {
  using namespace dnnl;
  omp_set_num_threads(static_cast<int>(threads));
  // Braced initialization of dims rejects the narrowing from size_t to the signed dim, hence the
  // cast.
  const auto n = [](size_t x) { return static_cast<memory::dim>(x); };
  // `images` serves as both source and destination, and `one` as stride and as padding on both
  // sides: (56 + 2 - 3) / 1 + 1 = 56.
  const memory::dims images = {n(s.images), n(s.channels), n(s.size), n(s.size)},
                     weights = {n(s.channels), n(s.channels), 3, 3}, one = {1, 1};
  // With format_tag::any the library picks the layout, so the buffers must be created from the
  // descriptors of the finished plan, not from these.
  const auto any = [](const memory::dims& d) {
    return memory::desc(d, memory::data_type::f32, memory::format_tag::any);
  };
#if DNNL_VERSION_MAJOR >= 3
  // This forward plan is never run. dnnl wants it as a hint when it creates the descriptor of a
  // backward primitive.
  const convolution_forward::primitive_desc forward(dnnl_engine(), prop_kind::forward_training,
                                                    algorithm::convolution_direct, any(images), any(weights),
                                                    any(images), one, one, one);
  const convolution_backward_weights::primitive_desc plan(dnnl_engine(), algorithm::convolution_direct, any(images),
                                                          any(weights), any(images), one, one, one, forward);
#else
  const convolution_forward::primitive_desc forward({prop_kind::forward_training, algorithm::convolution_direct,
                                                     any(images), any(weights), any(images), one, one, one},
                                                    dnnl_engine());
  const convolution_backward_weights::primitive_desc plan(
      {algorithm::convolution_direct, any(images), any(weights), any(images), one, one, one}, dnnl_engine(), forward);
#endif
  memory x(plan.src_desc(), dnnl_engine()), y(plan.diff_dst_desc(), dnnl_engine()),
      w(plan.diff_weights_desc(), dnnl_engine());
  // Only the two inputs are filled; w receives the result.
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
      // The batch belongs in the name because "28 128" occurs twice, with 1 and with 32 images.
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
