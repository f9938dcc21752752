// Normalizations, compared with a copy of the tensor and with Debian's kernel library for deep learning. `of_copy` is
// the time of the copy divided by that of the normalization: 1 means that memory bandwidth is the limit. The names of
// benchmarks are kind/rows/channels/positions/threads.
#include "bench/support/beside_copy.h"
#include "kernels/normalization/normalization.h"

#include "foundation/config.h"

#ifdef VELT_BENCH_DNNL
#include <dnnl.hpp>
#include <omp.h>
#endif

namespace velt {
namespace {

using namespace bench;

// Tensors of shape [rows, channels, positions]. Each parameter has a value per channel, or per position if there is
// only one channel.
struct layer {
  // These have to stay in front of the buffers. Members are initialized in the order of their
  // declaration, and the sizes of the buffers depend on these three.
  size_t rows, channels, positions;
  initialized_buffer x{element_count() * 4}, y{element_count() * 4}, gamma{2 * parameter_count() * 4},
      beta{parameter_count() * 4}, mean{parameter_count() * 4}, inverse{parameter_count() * 4};

  // Takes the shape from the first three arguments of the benchmark. The fourth, the number of
  // threads, is read by the measuring functions.
  explicit layer(const benchmark::State& state)
      : rows(static_cast<size_t>(state.range(0))), channels(static_cast<size_t>(state.range(1))),
        positions(static_cast<size_t>(state.range(2))) {
    auto* values = reinterpret_cast<float*>(x.data());
    // Yields values from 0 to 9.99 in a scattered order: 0, 9.19, 8.38 and so on. As 7919 and 1000
    // have no common factor, the sequence repeats only after 1000 elements.
    for (size_t i = 0; i < element_count(); ++i) values[i] = static_cast<float>(i * 7919 % 1000) * 0.01f;
    // The other library expects beta behind gamma in one buffer, so gamma has twice the size.
    for (const auto& [buffer, copies] :
         {std::pair(&gamma, 2), std::pair(&beta, 1), std::pair(&mean, 1), std::pair(&inverse, 1)})
      std::fill_n(reinterpret_cast<float*>(buffer->data()), copies * parameter_count(), 1.5f);
  }
  size_t element_count() const { return rows * channels * positions; }
  // Has to agree with parameter_view, which steps along the same dimension: 64 values for [32, 64,
  // 3136], but 256 for [65536, 1, 256].
  size_t parameter_count() const { return channels == 1 ? positions : channels; }

  view tensor_view(initialized_buffer& data) const {
    view v;
    v.rank = 3;
    v.data = data.data();
    const size_t sizes[] = {rows, channels, positions};
    // Runs from the last dimension to the first, and the stride grows by each size it passes. For
    // [32, 64, 3136], the strides become 200704, 3136 and 1.
    for (size_t k = 3, stride = 1; k-- > 0; stride *= sizes[k]) {
      v.size[k] = sizes[k];
      v.stride[k] = static_cast<ptrdiff_t>(stride);
    }
    return v;
  }
  // Keeps the sizes of the tensor but sets the stride to 0 wherever a parameter is shared, so the
  // same value is read again. The strides are {0, 1, 0} with several channels and {0, 0, 1} with
  // one.
  view parameter_view(initialized_buffer& data) const {
    view v = tensor_view(data);
    for (size_t k = 0; k < 3; ++k) v.stride[k] = k == (channels == 1 ? 2u : 1u) ? 1 : 0;
    return v;
  }
};

template <class F> void measure(benchmark::State& state, F&& normalize_layer) {
  layer data(state);
  normalization settings;
  settings.epsilon = 1e-5f;
  // Any number of threads other than 1 turns into 0, so the 8 in the name of a benchmark isn't
  // passed on.
  settings.threads = state.range(3) == 1 ? 1 : 0;
  // Each element counts 8 bytes, 4 for reading x and 4 for writing y.
  compare_with_copy(state, data.element_count() * 8, settings.threads == 1, [&] { normalize_layer(data, settings); });
}

void layer_norm(benchmark::State& state) {
  measure(state, [](layer& l, const normalization& settings) {
    normalize(settings,
              {l.tensor_view(l.x), l.tensor_view(l.y), l.parameter_view(l.gamma), l.parameter_view(l.beta), {}}, 4);
  });
}
// Differs from layer_norm only in the last argument, and in having parameters per channel, since
// its shapes have 512 channels.
void channel_norm(benchmark::State& state) {
  measure(state, [](layer& l, const normalization& settings) {
    normalize(settings,
              {l.tensor_view(l.x), l.tensor_view(l.y), l.parameter_view(l.gamma), l.parameter_view(l.beta), {}}, 2);
  });
}
void batch_norm(benchmark::State& state) {
  measure(state, [](layer& l, const normalization& settings) {
    const normalization_tensors tensors{l.tensor_view(l.x), l.tensor_view(l.y), l.parameter_view(l.gamma),
                                        l.parameter_view(l.beta), {}, l.parameter_view(l.mean),
                                        l.parameter_view(l.inverse)};
    normalization_data data;
    // Collects the data pointers in the order of the tensors, so both arrays have to list their
    // entries alike, including the empty one between beta and mean. This and the plan are part of
    // the measured time.
    std::ranges::transform(tensors, data.begin(), &view::data);
    normalize_with_statistics(settings, plan_with_statistics(tensors, settings.threads), data);
  });
}

constexpr auto set_row_sizes = [](benchmark::internal::Benchmark* b) {
  for (const int threads : {1, 8})
    for (const int length : {256, 768, 1024, 4096}) b->Args({(1 << 24) / length, 1, length, threads});
  b->UseManualTime();
};
constexpr auto set_image_sizes = [](benchmark::internal::Benchmark* b) {
  // Both shapes have 6,422,528 elements, once with few channels and many positions, and once the
  // other way round.
  for (const int threads : {1, 8}) b->Args({32, 64, 56 * 56, threads})->Args({32, 512, 7 * 7 * 8, threads});
  b->UseManualTime();
};
BENCHMARK(layer_norm)->Apply(set_row_sizes);
BENCHMARK(batch_norm)->Apply(set_image_sizes);
BENCHMARK(channel_norm)->Args({8, 512, 1024, 1})->Args({8, 512, 1024, 8})->UseManualTime();

#ifdef VELT_BENCH_DNNL

// The result refers to the buffer without owning it, so the layer has to outlive it.
dnnl::memory wrap_buffer(const dnnl::memory::desc& shape, const dnnl::engine& engine, initialized_buffer& data) {
  return {shape, engine, data.data()};
}

// The number of dimensions selects the kind of normalization: two for rows of features, four for
// images, which also receive a mean and a variance.
template <class Forward>
void measure_dnnl(benchmark::State& state, dnnl::memory::dims sizes, dnnl::normalization_flags flags) {
  layer data(state);
  const bool single_thread = state.range(3) == 1;
  // Configures OpenMP before the primitive is created, so that the library plans for the number of
  // threads it will run with.
  omp_set_num_threads(single_thread ? 1 : static_cast<int>(get_global_config().default_thread_count));
  const dnnl::engine engine(dnnl::engine::kind::cpu, 0);
  dnnl::stream stream(engine);
  const auto tag = sizes.size() == 2 ? dnnl::memory::format_tag::ab : dnnl::memory::format_tag::abcd;
  const dnnl::memory::desc shape(sizes, dnnl::memory::data_type::f32, tag);
  flags |= dnnl::normalization_flags::use_scale_shift;
  const typename Forward::primitive_desc description({dnnl::prop_kind::forward_inference, shape, 1e-5f, flags}, engine);
  std::unordered_map<int, dnnl::memory> arguments{
      {DNNL_ARG_SRC, wrap_buffer(shape, engine, data.x)},
      {DNNL_ARG_DST, wrap_buffer(shape, engine, data.y)},
      {DNNL_ARG_SCALE_SHIFT, wrap_buffer(description.weights_desc(), engine, data.gamma)}};
  if (sizes.size() == 4) {
    arguments.emplace(DNNL_ARG_MEAN, wrap_buffer(description.mean_desc(), engine, data.mean));
    arguments.emplace(DNNL_ARG_VARIANCE, wrap_buffer(description.variance_desc(), engine, data.inverse));
  }
  const Forward forward(description);
  // Execution may be asynchronous, so the wait has to be inside the measured function.
  compare_with_copy(state, data.element_count() * 8, single_thread,
                    [&] { forward.execute(stream, arguments), stream.wait(); });
}

void layer_norm_dnnl(benchmark::State& state) {
  // Leaves out the dimension of the channels, which is 1 for these shapes.
  measure_dnnl<dnnl::layer_normalization_forward>(state, {state.range(0), state.range(2)}, {});
}
void batch_norm_dnnl(benchmark::State& state) {
  // Positions become the height of images with width 1. With global statistics, mean and variance
  // are inputs and aren't computed from the tensor.
  measure_dnnl<dnnl::batch_normalization_forward>(state, {state.range(0), state.range(1), state.range(2), 1},
                                                  dnnl::normalization_flags::use_global_stats);
}
BENCHMARK(layer_norm_dnnl)->Apply(set_row_sizes);
BENCHMARK(batch_norm_dnnl)->Apply(set_image_sizes);

#endif

}  // namespace
}  // namespace velt
