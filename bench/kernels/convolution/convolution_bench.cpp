// Convolution layers with the shapes of common networks, compared with Debian's kernel library for deep learning
// (`dnnl`).
#include "bench/support/arrays.h"
#include "bench/support/dnnl.h"
#include "kernels/convolution/convolution.h"
#include "kernels/convolution/weights.h"

#include <string>

namespace velt::bench {
namespace {

// Initialized by position, with the window's width before its height: `7, 1, 1, 1` at the end of
// `1x7` means width 7, step 1, one group and height 1. Without a height the window is square. An
// entry with a dilation has to give the height too, as `d12` does.
struct layer {
  const char* name;
  size_t image_size, inputs, outputs, window_width, step, groups, window_height = window_width, dilation = 1;
  size_t tap_count() const { return window_height * window_width; }
  int64_t left_padding() const { return static_cast<int64_t>(window_width / 2 * dilation); }
  int64_t top_padding() const { return static_cast<int64_t>(window_height / 2 * dilation); }
  // Serves for rows and columns, though it uses only the window's width. That holds because images
  // are square and windows have odd sizes, so the padding of each axis makes up for its window.
  // Image 56 with window 3 and step 2 gives (55 + 2 - 2) / 2 + 1 = 28.
  size_t output_size() const {
    return (image_size - 1 + 2 * (window_width / 2) * dilation - (window_width - 1) * dilation) / step + 1;
  }
  // Counts a multiplication and an addition per weight and output position. `3x3 56 64-64` takes 2
  // * 56 * 56 * 64 * 64 * 9 = 231211008 per image.
  double flops(size_t images) const {
    return 2.0 * static_cast<double>(images * output_size() * output_size() * outputs * inputs / groups * tap_count());
  }
};
// `groups` must divide both channel counts, since the functions below work with the quotients. The
// layers named `dw` have as many groups as channels.
constexpr layer layers[] = {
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

// Call this after the loop, when `iterations()` is the number of finished runs. `kIsRate` divides
// by the elapsed time, which `UseRealTime` makes wall time; the CPU time of one thread would leave
// out the work of the others.
void report_flops(benchmark::State& state, const layer& l, size_t images) {
  state.counters["flop/s"] = benchmark::Counter(l.flops(images) * static_cast<double>(state.iterations()),
                                                benchmark::Counter::kIsRate);
}

// Creates the arrays, packs the weights and describes the layer before the loop, so that only
// `convolve` is timed.
void run_velt(benchmark::State& state, const layer& l, size_t images, size_t threads, bool winograd) {
  const size_t in_plane = l.image_size * l.image_size, out_plane = l.output_size() * l.output_size(),
               weights_per_output = l.inputs / l.groups * l.tap_count();
  const array<float> x(images * l.inputs * in_plane, -1, 1), y(images * l.outputs * out_plane, 0, 0),
      w(l.outputs * weights_per_output, -1, 1), bias(l.outputs, -1, 1);
  const size_t outputs = l.outputs / l.groups;
  // The panel width 32 appears in this size, in the call that packs and in the offset of each
  // group. All of them have to stay equal, or the groups could overlap or leave the array.
  const array<float> panels(l.groups * packed_panel_floats(outputs, weights_per_output, 32), 0, 0);
  for (size_t g = 0; g < l.groups; ++g) {
    view v;
    v.rank = 4;
    const size_t sizes[] = {outputs, l.inputs / l.groups, l.window_height, l.window_width};
    // Runs from the last dimension to the first, so that each stride is the product of the sizes
    // after it: 64 x 64 x 3 x 3 weights get the strides 576, 9, 3 and 1.
    for (size_t k = 4, stride = 1; k-- > 0; stride *= sizes[k]) v.size[k] = sizes[k], v.stride[k] = ptrdiff_t(stride);
    v.data_type = VELTDataTypeFloat32;
    v.data = w.data.get() + g * outputs * weights_per_output;
    pack_output_channels(v, 32, panels.data.get() + g * packed_panel_floats(outputs, weights_per_output, 32));
  }
  convolution conv;
  conv.images = images;
  conv.groups = l.groups;
  conv.input_channels = l.inputs / l.groups;
  conv.output_channels = outputs;
  conv.x_axis = {ptrdiff_t(l.image_size), ptrdiff_t(l.output_size()), ptrdiff_t(l.window_width), ptrdiff_t(l.step),
                 ptrdiff_t(l.dilation), l.left_padding()};
  // Images are square, so the rows take over everything from the columns except the two values
  // that depend on the window's height.
  conv.y_axis = conv.x_axis;
  conv.y_axis.window_size = ptrdiff_t(l.window_height), conv.y_axis.padding_before = l.top_padding();
  conv.input = {x.data.get(), VELTDataTypeFloat32, ptrdiff_t(in_plane * l.inputs), ptrdiff_t(in_plane),
                ptrdiff_t(l.image_size), 1};
  conv.output = {y.data.get(), VELTDataTypeFloat32, ptrdiff_t(out_plane * l.outputs), ptrdiff_t(out_plane),
                 ptrdiff_t(l.output_size()), 1};
  // The flag tells which layout `weights` has, so it must agree with the pointer chosen on the
  // next line.
  conv.has_weight_panels = l.groups == 1;
  conv.weights = conv.has_weight_panels ? panels.data.get() : w.data.get();
  conv.bias = bias.data.get();
  conv.activation.function = VELTActivationFunctionReLU;
  conv.threads = threads;
  conv.uses_winograd = winograd;
  for (auto _ : state) convolve(conv);
  report_flops(state, l, images);
}

#ifdef VELT_BENCH_DNNL
// Computes the same kind of layer as `run_velt`, ReLU included, but leaves the layout of the data
// to the library. Data is never converted from or to another layout, so no such cost is measured.
void run_dnnl_layer(benchmark::State& state, const layer& l, size_t images, size_t threads) {
  using namespace dnnl;
  // Set before the plan is made, so that planning and running see the same number of threads.
  omp_set_num_threads(static_cast<int>(threads));
  const auto dim = [](size_t x) { return static_cast<memory::dim>(x); };
  // The library counts the positions skipped between taps, so dilation 1 becomes 0 and 12 becomes
  // 11. With several groups, the weights need a fifth dimension in front for the group.
  const memory::dims in = {dim(images), dim(l.inputs), dim(l.image_size), dim(l.image_size)},
                     out = {dim(images), dim(l.outputs), dim(l.output_size()), dim(l.output_size())},
                     padding = {l.top_padding(), l.left_padding()},
                     dilation = {dim(l.dilation - 1), dim(l.dilation - 1)},
                     weights =
                         l.groups == 1
                             ? memory::dims{dim(l.outputs), dim(l.inputs), dim(l.window_height), dim(l.window_width)}
                             : memory::dims{dim(l.groups), dim(l.outputs / l.groups), dim(l.inputs / l.groups),
                                            dim(l.window_height), dim(l.window_width)};
  // The tag `any` lets the library choose the layout that suits its algorithm. The actual layouts
  // are known only from the plan, so the memory below is created from the plan's descriptions.
  const auto any_layout = [](const memory::dims& sizes) {
    return memory::desc(sizes, memory::data_type::f32, memory::format_tag::any);
  };
  const memory::desc bias({dim(l.outputs)}, memory::data_type::f32, memory::format_tag::a);
  post_ops relu;
#if DNNL_VERSION_MAJOR >= 3
  relu.append_eltwise(algorithm::eltwise_relu, 0, 0);
  primitive_attr attributes;
  attributes.set_post_ops(relu);
  const convolution_forward::primitive_desc plan(dnnl_engine(), prop_kind::forward_inference,
                                                 algorithm::convolution_direct, any(in), any(weights), bias, any(out),
                                                 {dim(l.step), dim(l.step)}, dilation, padding, padding, attributes);
#else
  relu.append_eltwise(1, algorithm::eltwise_relu, 0, 0);
  primitive_attr attributes;
  attributes.set_post_ops(relu);
  const convolution_forward::desc desc(prop_kind::forward_inference, algorithm::convolution_direct, any_layout(in),
                                       any_layout(weights), bias, any_layout(out), {dim(l.step), dim(l.step)}, dilation,
                                       padding, padding);
  const convolution_forward::primitive_desc plan(desc, attributes, dnnl_engine());
#endif
  memory x(plan.src_desc(), dnnl_engine()), w(plan.weights_desc(), dnnl_engine()), b(plan.bias_desc(), dnnl_engine()),
      y(plan.dst_desc(), dnnl_engine());
  // One value everywhere is valid input in whatever layout the library chose. `get_size` counts
  // bytes, hence the division. `y` is left out because it is only written.
  for (memory* m : {&x, &w, &b})
    std::fill_n(static_cast<float*>(m->get_data_handle()), m->get_desc().get_size() / sizeof(float), 0.5f);
  const convolution_forward primitive(plan);
  for (auto _ : state)
    run_dnnl(primitive, {{DNNL_ARG_SRC, x}, {DNNL_ARG_WEIGHTS, w}, {DNNL_ARG_BIAS, b}, {DNNL_ARG_DST, y}});
  report_flops(state, l, images);
}
#endif

const bool registered = [] {
  for (const size_t images : {1, 32})
    for (const size_t threads : {1, 8})
      for (const layer& l : layers) {
        const std::string name = std::string(l.name) + " batch " + std::to_string(images) + " threads " +
                                 std::to_string(threads);
        benchmark::RegisterBenchmark((name + "/velt").c_str(), run_velt, l, images, threads, false)->UseRealTime();
        // In this table, 9 taps mean a 3x3 window. The dilation isn't tested: the layers with
        // dilation 12 and 24 are left out only because their images have size 14, so keep this in
        // mind when adding larger dilated layers.
        if (l.tap_count() == 9 && l.step == 1 && l.groups == 1 && l.image_size >= 28)
          benchmark::RegisterBenchmark((name + "/velt winograd").c_str(), run_velt, l, images, threads, true)
              ->UseRealTime();
#ifdef VELT_BENCH_DNNL
        benchmark::RegisterBenchmark((name + "/dnnl").c_str(), run_dnnl_layer, l, images, threads)->UseRealTime();
#endif
      }
  return true;
}();

}  // namespace
}  // namespace velt::bench
