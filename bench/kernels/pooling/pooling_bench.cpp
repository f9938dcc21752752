// Pooling of images with 64 channels. `of_copy` is the time of a copy of as many bytes, and `of_dnnl` that of Debian's
// kernel library for deep learning, both divided by the time of this library.
#include "bench/support/beside_copy.h"
#include "bench/support/dnnl.h"
#include "kernels/pooling/pooling.h"

#include <string>

namespace velt::bench {
namespace {

// Measures maximum and average pooling of square images for batches of 1 and 32, on one and on
// eight threads. A static initializer registers the combinations, and each benchmark plans the
// pooling of a plane once, then applies it to all planes of the batch. The same function is timed
// first beside a copy and then, if the other library is available, in turns with that library on
// the same two buffers.
constexpr int64_t channels = 64;

struct layer {
  const char* name;
  pool_reduction function;
  int64_t in, window, step, padding, out;
};
constexpr layer layers[] = {
    {"max 2x2, step 2", pool_reduction::maximum, 112, 2, 2, 0, 56},
    {"max 3x3, step 2", pool_reduction::maximum, 112, 3, 2, 1, 56},
    {"max 3x3", pool_reduction::maximum, 112, 3, 1, 1, 112},
    {"average 2x2, step 2", pool_reduction::average, 112, 2, 2, 0, 56},
    {"average 3x3", pool_reduction::average, 112, 3, 1, 1, 112},
    {"average of all", pool_reduction::average, 112, 112, 1, 0, 1},
    {"max 5x5", pool_reduction::maximum, 20, 5, 1, 2, 20},
    {"max 13x13", pool_reduction::maximum, 20, 13, 1, 6, 20},
    {"max 5x5, large", pool_reduction::maximum, 112, 5, 1, 2, 112},
    {"max 3x3, step 3", pool_reduction::maximum, 112, 3, 3, 0, 37},
    {"max of all", pool_reduction::maximum, 14, 14, 1, 0, 1},
    {"max 3x3, small", pool_reduction::maximum, 14, 3, 1, 1, 14},
};

#ifdef VELT_BENCH_DNNL
// Returns the time of the other library divided by that of this one. The libraries take turns, so that the caches hold
// the same data for both.
template <class F> double compare_with_dnnl(const layer& l, int64_t batch, float* in, float* out, F&& run_velt) {
  using dnnl::memory;
  // The layout groups 16 channels. As 64 channels fill 4 groups exactly, images take as many
  // floats as in separate planes, and the buffers of the caller are large enough.
  const auto describe_images = [&](int64_t size) {  // in the fastest layout of the other library
    return memory::desc({batch, channels, size, size}, memory::data_type::f32, memory::format_tag::nChw16c);
  };
  // Padding that the last window needs behind the image: 111 * 1 + 3 - 112 - 1 = 1 for "max 3x3".
  // For "max 3x3, step 3" it is 36 * 3 + 3 - 112 - 0 = -1, as the last input is unused, hence the
  // limit of 0 below.
  const memory::dim end_padding = (l.out - 1) * l.step + l.window - l.in - l.padding;
  const dnnl::pooling_forward::desc pool(
      dnnl::prop_kind::forward_inference,
      l.function.is_sum ? dnnl::algorithm::pooling_avg_include_padding : dnnl::algorithm::pooling_max,
      describe_images(l.in), describe_images(l.out), {l.step, l.step}, {l.window, l.window}, {l.padding, l.padding},
      {std::max<memory::dim>(0, end_padding), std::max<memory::dim>(0, end_padding)});
  const dnnl::pooling_forward primitive({pool, dnnl_engine()});
  memory source(describe_images(l.in), dnnl_engine(), in), target(describe_images(l.out), dnnl_engine(), out);
  const std::unordered_map<int, memory> operands{{DNNL_ARG_SRC, source}, {DNNL_ARG_DST, target}};
  // Start values above any real time, so that the first run replaces them. Taking the minimum of
  // 50 runs suppresses interruptions by other processes.
  double velt_time = 1e9, dnnl_time = 1e9;
  for (int i = 0; i < 50; ++i) {
    velt_time = std::min(velt_time, measure_seconds(run_velt));
    dnnl_time = std::min(dnnl_time, measure_seconds([&] { run_dnnl(primitive, operands); }));
  }
  return dnnl_time / velt_time;
}
#endif

void measure_pool(benchmark::State& state, const layer& l, int64_t batch, size_t threads) {
  const window_axis axis{l.in, l.out, l.window, l.step, 1, l.padding};
  // Rows and images are contiguous, so their strides are the side and the area of a plane. The
  // plan is made once, outside the measured time.
  const pooling_plan planes({.reduction = l.function, .y_axis = axis, .x_axis = axis}, VELTDataTypeFloat32,
                            VELTDataTypeFloat32, {.row = l.in, .image = l.in * l.in},
                            {.row = l.out, .image = l.out * l.out});
  const auto plane_count = static_cast<size_t>(batch * channels), in_plane = static_cast<size_t>(l.in * l.in),
             out_plane = static_cast<size_t>(l.out * l.out);
  bench::initialized_buffer in(plane_count * in_plane * sizeof(float)), out(plane_count * out_plane * sizeof(float));
  const auto run_planes = [&](size_t first_plane, size_t count) {
    // Offsets are in bytes, hence the factor sizeof(float), while the strides of the plan count
    // elements.
    planes.run(in.data() + first_plane * in_plane * sizeof(float), out.data() + first_plane * out_plane * sizeof(float),
               count);
  };
  const auto run_all = [&] {
    // Threads receive chunks of 8 planes: 8 chunks for one image and 256 for 32. The number of
    // channels must remain a multiple of 8, because the division would drop the planes of an
    // incomplete chunk.
    if (threads == 1) run_planes(0, plane_count);
    else parallel_apply(plane_count / 8, threads, [&](size_t chunk, size_t) { run_planes(8 * chunk, 8); });
  };
  compare_with_copy(state, plane_count * (in_plane + out_plane) * sizeof(float), threads == 1, run_all);
#ifdef VELT_BENCH_DNNL
  // Has to precede the creation of the primitive in compare_with_dnnl, which may plan for this
  // number of threads.
  omp_set_num_threads(static_cast<int>(threads));
  state.counters["of_dnnl"] = compare_with_dnnl(l, batch, reinterpret_cast<float*>(in.data()),
                                                reinterpret_cast<float*>(out.data()), run_all);
#endif
}

const bool registered = [] {
  // The benchmarks run long after these loops, so the lambda copies the layer, the batch and the
  // number of threads. Twelve layers make 48 benchmarks.
  for (const layer& l : layers)
    for (const int64_t batch : {1, 32})
      for (const size_t threads : {1, 8})
        benchmark::RegisterBenchmark(
            (std::string(l.name) + "/batch:" + std::to_string(batch) + "/threads:" + std::to_string(threads)).c_str(),
            [=](benchmark::State& state) { measure_pool(state, l, batch, threads); })
            ->UseManualTime()
            ->Unit(benchmark::kMicrosecond);
  return true;
}();

}  // namespace
}  // namespace velt::bench
