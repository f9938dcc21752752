// Normalizations beside a plain copy of the tensor, and beside Debian's kernel library for deep learning. `of_copy` is
// the copy's time divided by ours: 1 is the speed of memory. Names are kind/rows/channels/positions/threads.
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

// [rows, channels, positions]; parameters have a value per channel, or per position when there are no channels.
struct layer {
  size_t rows, channels, positions;
  memory x{count() * 4}, y{count() * 4}, gamma{2 * parameters() * 4}, beta{parameters() * 4}, mean{parameters() * 4},
      inverse{parameters() * 4};

  explicit layer(const benchmark::State& state)
      : rows(static_cast<size_t>(state.range(0))), channels(static_cast<size_t>(state.range(1))),
        positions(static_cast<size_t>(state.range(2))) {
    auto* values = reinterpret_cast<float*>(x.data());
    for (size_t i = 0; i < count(); ++i) values[i] = static_cast<float>(i * 7919 % 1000) * 0.01f;
    // The other library finds beta behind gamma.
    for (const auto& [each, n] :
         {std::pair(&gamma, 2), std::pair(&beta, 1), std::pair(&mean, 1), std::pair(&inverse, 1)})
      std::fill_n(reinterpret_cast<float*>(each->data()), n * parameters(), 1.5f);
  }
  size_t count() const { return rows * channels * positions; }
  size_t parameters() const { return channels == 1 ? positions : channels; }

  view whole(memory& data) const {
    view v;
    v.rank = 3;
    v.data = data.data();
    const size_t sizes[] = {rows, channels, positions};
    for (size_t k = 3, stride = 1; k-- > 0; stride *= sizes[k]) {
      v.size[k] = sizes[k];
      v.stride[k] = static_cast<ptrdiff_t>(stride);
    }
    return v;
  }
  view parameter(memory& data) const {
    view v = whole(data);
    for (size_t k = 0; k < 3; ++k) v.stride[k] = k == (channels == 1 ? 2u : 1u) ? 1 : 0;
    return v;
  }
};

template <class F> void measure(benchmark::State& state, F&& normalize_layer) {
  layer data(state);
  normalization how;
  how.epsilon = 1e-5f;
  how.threads = state.range(3) == 1 ? 1 : 0;
  compare_with_copy(state, data.count() * 8, how.threads == 1, [&] { normalize_layer(data, how); });
}

void layer_norm(benchmark::State& state) {
  measure(state, [](layer& d, const normalization& how) {
    normalize(how, {d.whole(d.x), d.whole(d.y), d.parameter(d.gamma), d.parameter(d.beta), {}}, 4);
  });
}
void channel_norm(benchmark::State& state) {
  measure(state, [](layer& d, const normalization& how) {
    normalize(how, {d.whole(d.x), d.whole(d.y), d.parameter(d.gamma), d.parameter(d.beta), {}}, 2);
  });
}
void batch_norm(benchmark::State& state) {
  measure(state, [](layer& d, const normalization& how) {
    const normalization_tensors tensors{d.whole(d.x), d.whole(d.y), d.parameter(d.gamma), d.parameter(d.beta), {},
                                        d.parameter(d.mean), d.parameter(d.inverse)};
    normalization_data data;
    std::ranges::transform(tensors, data.begin(), &view::data);
    normalize_by(how, plan_normalization_by(tensors, how.threads), data);
  });
}

constexpr auto rows = [](benchmark::internal::Benchmark* b) {
  for (const int threads : {1, 8})
    for (const int length : {256, 768, 1024, 4096}) b->Args({(1 << 24) / length, 1, length, threads});
  b->UseManualTime();
};
constexpr auto images = [](benchmark::internal::Benchmark* b) {
  for (const int threads : {1, 8}) b->Args({32, 64, 56 * 56, threads})->Args({32, 512, 7 * 7 * 8, threads});
  b->UseManualTime();
};
BENCHMARK(layer_norm)->Apply(rows);
BENCHMARK(batch_norm)->Apply(images);
BENCHMARK(channel_norm)->Args({8, 512, 1024, 1})->Args({8, 512, 1024, 8})->UseManualTime();

#ifdef VELT_BENCH_DNNL

dnnl::memory given(const dnnl::memory::desc& shape, const dnnl::engine& engine, memory& data) {
  return {shape, engine, data.data()};
}

template <class Forward>
void run_dnnl(benchmark::State& state, dnnl::memory::dims sizes, dnnl::normalization_flags flags) {
  layer data(state);
  const bool single_thread = state.range(3) == 1;
  omp_set_num_threads(single_thread ? 1 : static_cast<int>(get_global_config().default_thread_count));
  const dnnl::engine engine(dnnl::engine::kind::cpu, 0);
  dnnl::stream stream(engine);
  const auto tag = sizes.size() == 2 ? dnnl::memory::format_tag::ab : dnnl::memory::format_tag::abcd;
  const dnnl::memory::desc shape(sizes, dnnl::memory::data_type::f32, tag);
  flags |= dnnl::normalization_flags::use_scale_shift;
  const typename Forward::primitive_desc description({dnnl::prop_kind::forward_inference, shape, 1e-5f, flags}, engine);
  std::unordered_map<int, dnnl::memory> arguments{
      {DNNL_ARG_SRC, given(shape, engine, data.x)},
      {DNNL_ARG_DST, given(shape, engine, data.y)},
      {DNNL_ARG_SCALE_SHIFT, given(description.weights_desc(), engine, data.gamma)}};
  if (sizes.size() == 4) {
    arguments.emplace(DNNL_ARG_MEAN, given(description.mean_desc(), engine, data.mean));
    arguments.emplace(DNNL_ARG_VARIANCE, given(description.variance_desc(), engine, data.inverse));
  }
  const Forward forward(description);
  compare_with_copy(state, data.count() * 8, single_thread, [&] { forward.execute(stream, arguments), stream.wait(); });
}

void layer_norm_dnnl(benchmark::State& state) {
  run_dnnl<dnnl::layer_normalization_forward>(state, {state.range(0), state.range(2)}, {});
}
void batch_norm_dnnl(benchmark::State& state) {
  run_dnnl<dnnl::batch_normalization_forward>(state, {state.range(0), state.range(1), state.range(2), 1},
                                              dnnl::normalization_flags::use_global_stats);
}
BENCHMARK(layer_norm_dnnl)->Apply(rows);
BENCHMARK(batch_norm_dnnl)->Apply(images);

#endif

}  // namespace
}  // namespace velt
