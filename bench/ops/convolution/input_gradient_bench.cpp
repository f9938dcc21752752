// Input gradients of convolution layers, compared with Debian's kernel library for deep learning (`dnnl`).
#include "bench/support/arrays.h"
#include "bench/support/dnnl.h"

#include <velt/convolution.h>
#include <velt/filter.h>

#include <string>

namespace velt::bench {
namespace {

// Times the gradient of a convolution with respect to its input for eight layer shapes, each with
// batches of 1 and 16 on 1 and 8 threads. The initializer of `registered` enters the cases before
// main runs, and both runners get the same layer_shape. Each runner sets up its buffers and its
// filter or primitive first, keeps only the gradient call in the loop, and then lets report_flops
// turn the iteration count into a rate.
struct layer_shape {
  const char* name;
  size_t image_size, inputs, outputs, window, step;
  // Holds for odd windows padded by window / 2 on both sides, as run_velt pads them: 56 pixels at
  // step 2 give 55 / 2 + 1 = 28.
  size_t output_size() const { return (image_size - 1) / step + 1; }
  double flops(size_t images) const {
    // The factor 2 counts a multiplication and an addition per weight and output pixel. One image
    // of "3x3 56 64-64" takes 2 * 56 * 56 * 64 * 64 * 9 = 231211008.
    return 2.0 * static_cast<double>(images * output_size() * output_size() * inputs * outputs * window * window);
  }
};
constexpr layer_shape shapes[] = {
    {"3x3 56 64-64", 56, 64, 64, 3, 1},        {"3x3 14 256-256", 14, 256, 256, 3, 1},
    {"3x3 s2 56 128-128", 56, 128, 128, 3, 2}, {"3x3 s2 28 256-256", 28, 256, 256, 3, 2},
    {"3x3 s2 14 512-512", 14, 512, 512, 3, 2}, {"1x1 56 64-256", 56, 64, 256, 1, 1},
    {"1x1 14 1024-256", 14, 1024, 256, 1, 1},  {"1x1 s2 56 256-512", 56, 256, 512, 1, 2}};

void report_flops(benchmark::State& state, const layer_shape& s, size_t images) {
  // Call this after the loop, when the iteration count is complete. kIsRate divides by the elapsed
  // time, which is wall time because of UseRealTime.
  state.counters["flop/s"] = benchmark::Counter(s.flops(images) * static_cast<double>(state.iterations()),
                                                benchmark::Counter::kIsRate);
}

VELTNDArrayDescriptor make_descriptor(VELTDataLayout layout, std::initializer_list<size_t> sizes, float* data) {
  VELTNDArrayDescriptor d{};
  d.layout = layout;
  d.data_type = VELTDataTypeFloat32;
  // Nothing checks the bounds here, so `sizes` must not be longer than d.size.
  std::copy(sizes.begin(), sizes.end(), d.size);
  d.data = data;
  return d;
}

void run_velt(benchmark::State& state, const layer_shape& s, size_t images, size_t threads) {
  const size_t in = s.image_size * s.image_size * s.inputs, out = s.output_size() * s.output_size() * s.outputs;
  const array<float> dx(images * in, 0, 0), dy(images * out, -1, 1),
      w(s.inputs * s.outputs * s.window * s.window, -1, 1);
  conv_layer_parameters layer{};
  layer.i_desc = make_descriptor(VELTDataLayoutImageCHW, {s.image_size, s.image_size, s.inputs}, dx.data.get());
  layer.o_desc = make_descriptor(VELTDataLayoutImageCHW, {s.output_size(), s.output_size(), s.outputs}, dy.data.get());
  layer.w_desc =
      make_descriptor(VELTDataLayoutConvolutionWeightsOIHW, {s.window, s.window, s.inputs, s.outputs}, w.data.get());
  layer.x_stride = layer.y_stride = s.step;
  // Padding is 1 for the 3x3 windows and 0 for the 1x1 windows, which is what output_size assumes.
  layer.x_padding = layer.y_padding = s.window / 2;
  filter_parameters parameters{};
  parameters.flags = VELTFlagsUseClientPtr;
  parameters.thread_count = threads;
  const VELTFilter filter = VELTFilterCreateLayerConvolution(&layer, &parameters);
  // The descriptors give the size of a single image, while `in` and `out` are the distances
  // between images in floats. The gradient depends on the weights and dy but not on the forward
  // input or output, so those pointers are null.
  for (auto _ : state)
    if (VELTFilterApplyBackwardBatch(filter, images, nullptr, in, &layer.i_desc, in, nullptr, out, &layer.o_desc, out,
                                     nullptr, nullptr))
      state.SkipWithError("no gradient");
  VELTFilterDestroy(filter);
  report_flops(state, s, images);
}

#ifdef VELT_BENCH_DNNL
void run_dnnl_gradient(benchmark::State& state, const layer_shape& s, size_t images, size_t threads) {
  using namespace dnnl;
  omp_set_num_threads(static_cast<int>(threads));
  const auto plan = dnnl_convolution{images, s.inputs, s.outputs, s.image_size, s.output_size(), s.window, s.step}
                        .make_gradient_descriptor<convolution_backward_data>();
  // The buffers take the layouts that the plan chose, so no reordering is needed inside the loop.
  memory dx(plan.diff_src_desc(), dnnl_engine()), dy(plan.diff_dst_desc(), dnnl_engine()),
      w(plan.weights_desc(), dnnl_engine());
  // get_size is in bytes and includes padding that the layout may add, so the fill covers the
  // whole buffer. dx is the result and needs no values.
  for (memory* m : {&dy, &w})
    std::fill_n(static_cast<float*>(m->get_data_handle()), m->get_desc().get_size() / sizeof(float), 0.5f);
  const convolution_backward_data primitive(plan);
  for (auto _ : state) run_dnnl(primitive, {{DNNL_ARG_DIFF_DST, dy}, {DNNL_ARG_WEIGHTS, w}, {DNNL_ARG_DIFF_SRC, dx}});
  report_flops(state, s, images);
}
#endif

const bool registered = [] {
  for (const size_t images : {1, 16})
    for (const size_t threads : {1, 8})
      for (const layer_shape& s : shapes) {
        const std::string name = std::string("input ") + s.name + " batch " + std::to_string(images) + " threads " +
                                 std::to_string(threads);
        // Wall time is needed because the default CPU time would leave out the work of other
        // threads.
        benchmark::RegisterBenchmark((name + "/velt").c_str(), run_velt, s, images, threads)->UseRealTime();
#ifdef VELT_BENCH_DNNL
        benchmark::RegisterBenchmark((name + "/dnnl").c_str(), run_dnnl_gradient, s, images, threads)->UseRealTime();
#endif
      }
  return true;
}();

}  // namespace
}  // namespace velt::bench
