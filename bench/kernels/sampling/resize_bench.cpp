// Resizes 64 channels from 56 x 56 to 112 x 112 elements. `of_copy` is the time of a copy of as many bytes, and
// `of_dnnl` that of Debian's kernel library for deep learning, both divided by the time of this library.
#include "bench/support/beside_copy.h"
#include "bench/support/dnnl.h"
#include "kernels/sampling/resize.h"

namespace velt::bench {
namespace {

constexpr int64_t channels = 64, in_size = 56, out_size = 112;

#ifdef VELT_BENCH_DNNL
double dnnl_seconds(bool is_nearest, int64_t batch, float* in, float* out) {
  // This layout interleaves groups of 16 channels. As 64 is a multiple of 16, no channels are
  // added as padding, and the images fit exactly into the buffers of the caller.
  const auto describe_images = [&](int64_t size) {
    return dnnl::memory::desc({batch, channels, size, size}, dnnl::memory::data_type::f32,
                              dnnl::memory::format_tag::nChw16c);
  };
  const dnnl::resampling_forward::desc plan(
      dnnl::prop_kind::forward_inference,
      is_nearest ? dnnl::algorithm::resampling_nearest : dnnl::algorithm::resampling_linear, describe_images(in_size),
      describe_images(out_size));
  const dnnl::resampling_forward primitive({plan, dnnl_engine()});
  dnnl::memory source(describe_images(in_size), dnnl_engine(), in),
      result(describe_images(out_size), dnnl_engine(), out);
  const std::unordered_map<int, dnnl::memory> operands{{DNNL_ARG_SRC, source}, {DNNL_ARG_DST, result}};
  double best = 1e9;
  // The minimum of 20 runs leaves out most disturbances, and the slower first run.
  for (int i = 0; i < 20; ++i) best = std::min(best, measure_seconds([&] { run_dnnl(primitive, operands); }));
  return best;
}
#endif

void resizes(benchmark::State& state, bool is_nearest) {
  const int64_t batch = state.range(0);
  const auto threads = static_cast<size_t>(state.range(1)), plane_count = static_cast<size_t>(batch * channels);
  // One set of taps serves both axes, because the images are square.
  const axis_taps taps = is_nearest ? make_nearest_taps(resize_alignment::unaligned, in_size, out_size)
                                 : make_linear_taps(resize_alignment::unaligned, in_size, out_size,
                                                    unaligned_formula::scaled_index);
  const image_resize resize(taps, taps, VELTDataTypeFloat32);
  constexpr size_t in_plane = in_size * in_size, out_plane = out_size * out_size;
  bench::initialized_buffer in(plane_count * in_plane * sizeof(float)), out(plane_count * out_plane * sizeof(float));
  // Each thread has its own scratch memory, chosen by the thread index that `parallel_apply`
  // passes, so that planes resized at the same time don't overwrite each other's intermediate
  // values.
  std::vector<std::vector<float>> scratch(threads, std::vector<float>(resize.scratch_size()));
  auto *const source = reinterpret_cast<float*>(in.data()), *const result = reinterpret_cast<float*>(out.data());
  std::fill_n(source, plane_count * in_plane, 1.5f);  // subnormal numbers would be slow
  // Input and output both count: one image has 64 x (3136 + 12544) x 4 = 4,014,080 bytes.
  const size_t bytes = plane_count * (in_plane + out_plane) * sizeof(float);
  compare_with_copy(state, bytes, threads == 1, [&] {
    // A task resizes 8 planes. The number of planes must be a multiple of 8, or the last ones
    // would be skipped; 64 channels ensure this, with 8 tasks for one image and 256 for 32.
    parallel_apply(plane_count / 8, threads, [&](size_t chunk, size_t thread) {
      for (size_t i = 8 * chunk; i < 8 * chunk + 8; ++i)
        resize.run(source + i * in_plane, {in_size, 1}, result + i * out_plane, {out_size, 1}, scratch[thread].data());
    });
  });
#ifdef VELT_BENCH_DNNL
  omp_set_num_threads(static_cast<int>(threads));
  // Turns the throughput back into seconds, so it must come after `compare_with_copy`. At 8 GB/s,
  // one image takes about 0.5 ms.
  const double velt_seconds = static_cast<double>(bytes) * 1e-9 / state.counters["GB/s"];
  // The other library takes the same input as interleaved channels, without reordering. Since each
  // element is 1.5, the contents are the same in both layouts.
  state.counters["of_dnnl"] = dnnl_seconds(is_nearest, batch, source, result) / velt_seconds;
#endif
}
BENCHMARK_CAPTURE(resizes, linear, false)
    ->ArgsProduct({{1, 32}, {1, 8}})
    ->UseManualTime()
    ->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(resizes, is_nearest, true)
    ->ArgsProduct({{1, 32}, {1, 8}})
    ->UseManualTime()
    ->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace velt::bench
