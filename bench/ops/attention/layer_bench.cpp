// The classic multi-head attention layer with 8 heads of 64 features, on all threads. `of_gemm` is the time of as many
// multiply-accumulates in one large matrix product, divided by the time of the layer.
#include "bench/support/beside_gemm.h"

#include <velt/attention.h>
#include <velt/filter.h>

#include <benchmark/benchmark.h>

namespace velt {
namespace {

// Times a self-attention layer, either its forward pass alone or together with the backward pass.
// A first call of `forward` without a buffer asks for the size of the cache that training needs;
// after the allocation a trial run checks for errors, and only then does the comparison with
// `gemm` start. The filter is used by each of these steps and is destroyed after the last.
constexpr size_t heads = 8, width = 64, features = heads * width, batch = 4;

// Owns the elements that its descriptor points to. A copy gets its own vector, but its descriptor
// still points to the elements of the source, so `descriptor.data` must be set again after
// copying.
struct tensor {
  std::vector<float> data;
  VELTNDArrayDescriptor descriptor{};

  tensor(VELTDataLayout layout, std::vector<size_t> sizes, size_t batch_size = 1) : data(batch_size, 0.01f) {
    descriptor.layout = layout;
    descriptor.data_type = VELTDataTypeFloat32;
    // Each size multiplies the length of the vector. A batch of 4 with sizes 128 and 512 grows
    // from 4 to 512 to 262144 elements. The descriptor gets only the sizes of one sequence,
    // without the batch.
    for (size_t k = 0; k < sizes.size(); ++k) data.resize(data.size() * (descriptor.size[k] = sizes[k]), 0.01f);
    descriptor.data = data.data();
    descriptor.stride[2] = sizes.size() == 2 ? sizes[0] * sizes[1] : 0;
  }
};

void attend(benchmark::State& state) {
  const auto length = static_cast<size_t>(state.range(0));
  const bool is_training = state.range(1);
  const auto make_sequence = [&] { return tensor(VELTDataLayout2DFirstMajor, {length, features}, batch); };
  const auto make_projection = [&] { return tensor(VELTDataLayoutHeadsInterleaved3D, {features, width, heads}); };
  tensor x = make_sequence(), y = make_sequence(), x_gradient = make_sequence(), y_gradient = make_sequence(),
         output_weights = tensor(VELTDataLayout2DFirstMajor, {features, features}),
         output_weight_gradient = output_weights;
  tensor weights[] = {make_projection(), make_projection(), make_projection()},
         weight_gradients[] = {make_projection(), make_projection(), make_projection()};
  // The gradient was copied from the weights and would otherwise be written over them.
  output_weight_gradient.descriptor.data = output_weight_gradient.data.data();
  multihead_attention_layer_parameters layer{};
  // Query, key and value all read `x`, each through weights of its own. The empty third member
  // leaves out the bias.
  layer.query = {x.descriptor, weights[0].descriptor, {}};
  layer.key = {x.descriptor, weights[1].descriptor, {}};
  layer.value = {x.descriptor, weights[2].descriptor, {}};
  layer.output = {y.descriptor, output_weights.descriptor, {}};
  const VELTFilter filter = VELTFilterCreateLayerMultiheadAttention(&layer, nullptr);
  // Elements from one sequence of the batch to the next: 65536 for 128 positions.
  const size_t stride = length * features;
  // Serves three purposes: with a size but no cache it asks for the size, with both it fills the
  // cache for training, and with neither it only infers.
  const auto forward = [&](size_t* cache_size, void* cache) {
    return VELTApplyMultiheadAttention(filter, batch, x.data.data(), stride, x.data.data(), stride, nullptr, 0,
                                       x.data.data(), stride, y.data.data(), stride, nullptr, cache_size, cache,
                                       nullptr, nullptr);
  };
  size_t cache_size = 0;
  // The test of `filter` comes first, so a filter that couldn't be created is never applied.
  if (!filter || forward(&cache_size, nullptr) != 0) return state.SkipWithError("the layer cannot be made");
  std::vector<std::byte> cache(is_training ? cache_size : 0);
  // The three projections share one input gradient, as they share `x`, but have separate weight
  // gradients.
  const multihead_attention_projection query_gradients{x_gradient.descriptor, weight_gradients[0].descriptor, {}},
      key_gradients{x_gradient.descriptor, weight_gradients[1].descriptor, {}},
      value_gradients{x_gradient.descriptor, weight_gradients[2].descriptor, {}},
      output_gradients{y_gradient.descriptor, output_weight_gradient.descriptor, {}};
  // The result is zero only if both passes return zero, since the bits of either error survive the
  // `|`.
  const auto run_layer = [&] {
    if (!is_training) return forward(nullptr, nullptr);
    return forward(&cache_size, cache.data()) |
           VELTApplyMultiheadAttentionBackward(filter, batch, x.data.data(), stride, &query_gradients, x.data.data(),
                                               stride, nullptr, 0, &key_gradients, x.data.data(), stride,
                                               &value_gradients, nullptr, nullptr, nullptr, y.data.data(), stride,
                                               &output_gradients, cache_size, cache.data(), nullptr, nullptr);
  };
  if (run_layer() != 0) return state.SkipWithError("the layer failed");

  // The forward pass has four projections and two products per head. The backward pass has two products for each of
  // them: the gradients of both operands.
  const double macs = static_cast<double>(batch * length * features) *
                      static_cast<double>(4 * features + 2 * length) * (is_training ? 3 : 1);
  // For 128 positions, inference has 4 * 128 * 512 * (2048 + 256) = 604 million
  // multiply-accumulates: 2048 from the four projections and 256 from the two products, whose
  // heads together have 512 features. Training counts three times that, one part forward and two
  // backward.
  bench::compare_with_gemm(state, macs, 1024, false, run_layer);
  VELTFilterDestroy(filter);
}
BENCHMARK(attend)
    ->ArgNames({"positions", "trains"})
    ->ArgsProduct({{128, 512, 2048}, {0, 1}})
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace velt
