// The classic multi-head attention layer, 8 heads of 64 values, on all threads: `of_gemm` is the time that as many
// products take in one large matrix product, over the layer's.
#include "bench/support/beside_gemm.h"

#include <velt/attention.h>
#include <velt/filter.h>

#include <benchmark/benchmark.h>

namespace velt {
namespace {

constexpr size_t heads = 8, width = 64, features = heads * width, batch = 4;

struct tensor {
  std::vector<float> data;
  VELTNDArrayDescriptor descriptor{};

  tensor(VELTDataLayout layout, std::vector<size_t> sizes, size_t items = 1) : data(items, 0.01f) {
    descriptor.layout = layout;
    descriptor.data_type = VELTDataTypeFloat32;
    for (size_t k = 0; k < sizes.size(); ++k) data.resize(data.size() * (descriptor.size[k] = sizes[k]), 0.01f);
    descriptor.data = data.data();
    descriptor.stride[2] = sizes.size() == 2 ? sizes[0] * sizes[1] : 0;
  }
};

void attend(benchmark::State& state) {
  const auto length = static_cast<size_t>(state.range(0));
  const bool trains = state.range(1);
  const auto positions = [&] { return tensor(VELTDataLayout2DFirstMajor, {length, features}, batch); };
  const auto projection = [&] { return tensor(VELTDataLayoutHeadsInterleaved3D, {features, width, heads}); };
  tensor x = positions(), y = positions(), x_delta = positions(), y_delta = positions(),
         out = tensor(VELTDataLayout2DFirstMajor, {features, features}), out_delta = out;
  tensor weights[] = {projection(), projection(), projection()}, deltas[] = {projection(), projection(), projection()};
  out_delta.descriptor.data = out_delta.data.data();
  multihead_attention_layer_parameters layer{};
  layer.query = {x.descriptor, weights[0].descriptor, {}};
  layer.key = {x.descriptor, weights[1].descriptor, {}};
  layer.value = {x.descriptor, weights[2].descriptor, {}};
  layer.output = {y.descriptor, out.descriptor, {}};
  const VELTFilter filter = VELTFilterCreateLayerMultiheadAttention(&layer, nullptr);
  const size_t stride = length * features;
  const auto forward = [&](size_t* size, void* cache) {
    return VELTApplyMultiheadAttention(filter, batch, x.data.data(), stride, x.data.data(), stride, nullptr, 0,
                                       x.data.data(), stride, y.data.data(), stride, nullptr, size, cache, nullptr,
                                       nullptr);
  };
  size_t size = 0;
  if (!filter || forward(&size, nullptr) != 0) return state.SkipWithError("the layer cannot be made");
  std::vector<std::byte> cache(trains ? size : 0);
  const multihead_attention_projection of_query{x_delta.descriptor, deltas[0].descriptor, {}},
      of_key{x_delta.descriptor, deltas[1].descriptor, {}}, of_value{x_delta.descriptor, deltas[2].descriptor, {}},
      of_output{y_delta.descriptor, out_delta.descriptor, {}};
  const auto run = [&] {
    if (!trains) return forward(nullptr, nullptr);
    return forward(&size, cache.data()) |
           VELTApplyMultiheadAttentionBackward(filter, batch, x.data.data(), stride, &of_query, x.data.data(), stride,
                                               nullptr, 0, &of_key, x.data.data(), stride, &of_value, nullptr, nullptr,
                                               nullptr, y.data.data(), stride, &of_output, size, cache.data(), nullptr,
                                               nullptr);
  };
  if (run() != 0) return state.SkipWithError("the layer failed");

  // Four projections and two products of the heads; gradients take both factors' share of each.
  const double products = static_cast<double>(batch * length * features) *
                          static_cast<double>(4 * features + 2 * length) * (trains ? 3 : 1);
  bench::compare_with_gemm(state, products, 1024, false, run);
  VELTFilterDestroy(filter);
}
BENCHMARK(attend)
    ->ArgNames({"positions", "trains"})
    ->ArgsProduct({{128, 512, 2048}, {0, 1}})
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace velt
