// Networks of realistic sizes. Only for these, kernels process rows in blocks, divide sums into partial sums, and
// distribute work among threads. None of this may change results.
#include "tests/support/descriptors.h"
#include "tests/support/networks.h"
#include "tests/support/reference.h"
#include "tests/support/text_model.h"

#include <velt/velt.h>

#include <gtest/gtest.h>

namespace velt::test {
namespace {

using networks::program, networks::size, networks::tensor, networks::network_builder;

// Convolutions at half resolution with more channels, whose result is upsampled and concatenated with the features at
// full resolution. A second output has a lower resolution.
program image(size height) {
  network_builder w(QEF::test_context());
  w.begin({{"x", {1, 3, height, 512}}});
  const auto add_conv_block = [&](tensor x, size in, size out, size kernel, size step = 1, size groups = 1) {
    return w.relu(w.batch_norm(w.conv(x, in, out, kernel, step, groups), out));
  };
  const tensor full_size = add_conv_block("x", 3, 8, 3),
               half_size = w.add("max_pool", {{"x", add_conv_block(full_size, 8, 8, 3)},
                                              {"kernel_sizes", w.integers({2, 2})},
                                              {"strides", w.integers({2, 2})},
                                              {"pad_type", w.constant("valid")}});
  const tensor features = add_conv_block(add_conv_block(add_conv_block(half_size, 8, 8, 3, 1, 8), 8, 40, 1), 40, 6, 3),
               upsampled = w.add("resize_bilinear", {{"x", features},
                                                     {"target_size_height", w.constant(static_cast<int32_t>(height))},
                                                     {"target_size_width", w.constant(512)},
                                                     {"sampling_mode", w.constant("UNALIGN_CORNERS")}}),
               concatenated = w.add("concat", {{"values", {full_size, upsampled}}, {"axis", w.constant(1)}});
  return w.finish({w.add("sigmoid", {{"x", w.conv(concatenated, 14, 2, 3)}}),
                   add_conv_block(add_conv_block(half_size, 8, 32, 5, 2), 32, 128, 3)});
}

program volume(size slices) {
  network_builder w(QEF::test_context());
  w.begin({{"x", {1, 2, slices, 40, 300}}});
  const tensor sums =
      w.add("conv", {{"x", "x"}, {"weight", w.weights({6, 2, 3, 3, 3}, 54)}, {"pad_type", w.constant("same")}});
  return w.finish({w.relu(w.batch_norm(sums, 6))});
}

program words(size count) { return networks::encoder(QEF::test_context(), count, 32, 2, 1); }
program sound(size frames) { return networks::speech(QEF::test_context(), frames, 12, 24, 5); }

std::vector<float> make_random_values(size_t count) {
  std::mt19937 random(7);
  std::vector<float> values(count);
  for (float& value : values) value = static_cast<float>(random()) * 0x1p-31f - 1;
  return values;
}

// Returns the last `sizes[axis]` elements of `x` along an axis.
reference_tensor take_last_elements(const reference_tensor& x, const std::vector<int64_t>& sizes, size_t axis) {
  reference_tensor result(sizes);
  std::vector<int64_t> source;
  for_each_index(sizes, [&](const std::vector<int64_t>& i) {
    source = i;
    source[axis] += x.sizes[axis] - sizes[axis];
    result.at(i) = x.at(source);
  });
  return result;
}

// A network's results have the same bits on one thread, with a separate call of each operation, and without rewrites.
// The end of each result is compared with a plain reference computation, which only gets the end of the input.
TEST(RealSizes, NetworksHaveOneAnswer) {
  const struct {
    const char* name;
    program (*make)(size);
    size length, end;                            // sizes along `axis`: of the input, and of the reference's input
    size_t axis = 0;
    bool needs_rewrites = false;                 // rewrites transpose the weights of recurrent layers
  } cases[] = {{"image", image, 320, 24, 2},
               {"volume", volume, 12, 4, 2},
               {"words", words, 500, 500},
               {"sound", sound, 700, 700, 0, true}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const program network = c.make(c.length), small = c.make(c.end);
    const auto input_of = [](const program& p) {
      const QEF::IRValueType& type = p->FindFunction("main")->GetInputs()[0].GetType();
      const auto sizes = static_cast<const QEF::IRTensorValueType&>(type).GetShape().sizes();
      return reference_tensor({sizes.begin(), sizes.end()});
    };
    reference_tensor x = input_of(network);
    const std::vector<float> numbers = make_random_values(x.values.size());
    std::ranges::copy(numbers, x.values.begin());
    const text_model::arguments inputs{{"x", {x.sizes, numbers}}};

    text_model model(*network), on_one_thread(*network, {.single_thread = true}),
        as_written(*network, {.skipped_passes = {"repeat_until_no_change"}});
    const text_model::arguments results = model.run(inputs);
    ASSERT_FALSE(results.empty()) << model.error;
    EXPECT_EQ(on_one_thread.run(inputs), results) << on_one_thread.error;
    VELTGraphContextEnableSignposts(model.context(), 1);         // signposts need a separate call of each operation
    EXPECT_EQ(model.run(inputs), results) << model.error;
    EXPECT_TRUE(c.needs_rewrites || as_written.run(inputs) == results) << as_written.error;

    const QEF::IRFunction& main = *small->FindFunction("main");
    const std::vector<reference_tensor> wanted =
        reference::run(main, {{"x", take_last_elements(x, input_of(small).sizes, c.axis)}});
    for (size_t k = 0; k < wanted.size(); ++k) {
      const fp32_tensor& result = results.at(std::string(main.GetBlock().GetOutputs()[k].GetName()));
      reference_tensor all(result.sizes);
      std::ranges::copy(result.values, all.values.begin());
      std::vector<int64_t> sizes = wanted[k].sizes;
      sizes[c.axis] /= 2;                        // the first half also depends on elements that `small` doesn't have
      const reference_tensor got = take_last_elements(all, sizes, c.axis),
                             expected = take_last_elements(wanted[k], sizes, c.axis);
      for (size_t i = 0; i < got.values.size(); ++i)
        ASSERT_NEAR(got.values[i], expected.values[i], 1e-4) << "output " << k << ", element " << i;
    }
  }
}

constexpr size_t images = 2;

// A tensor that classic layers read or write, and its gradient.
struct variable {
  size_t count;                                  // elements of one image
  std::vector<float> values, slopes;
  VELTNDArrayDescriptor tensor, delta;

  variable(VELTDataLayout layout, const std::vector<size_t>& sizes)
      : count(std::accumulate(sizes.begin(), sizes.end(), size_t{1}, std::multiplies<>())),
        values(make_random_values(layout == VELTDataLayoutImageCHW ? images * count : count)), slopes(values.size()),
        tensor(shaped(layout, sizes, VELTDataTypeFloat32, values.data())),
        delta(shaped(layout, sizes, VELTDataTypeFloat32, slopes.data())) {}
  variable(const variable&) = delete;

  double worth() const { return std::inner_product(values.begin(), values.end(), slopes.begin(), 0.0); }
};

// Normalizes, convolves and pools images, and computes the gradients of all tensors.
struct trained_layers {
  variable input{VELTDataLayoutImageCHW, {300, 300, 3}}, gamma{VELTDataLayoutVector, {3}},
      beta{VELTDataLayoutVector, {3}}, normal{VELTDataLayoutImageCHW, {300, 300, 3}},
      weights{VELTDataLayoutConvolutionWeightsOIHW, {3, 3, 3, 8}}, maps{VELTDataLayoutImageCHW, {300, 300, 8}},
      pooled{VELTDataLayoutImageCHW, {150, 150, 8}};
  const variable* const all[7] = {&input, &gamma, &beta, &normal, &weights, &maps, &pooled};

  explicit trained_layers(uint64_t threads) {
    const filter_parameters parameters{VELTFlagsUseClientPtr, threads, nullptr, nullptr};
    normalization_layer_parameters normalize{};
    normalize.i_desc = input.tensor, normalize.o_desc = normal.tensor;
    normalize.gamma_desc = gamma.tensor, normalize.beta_desc = beta.tensor;
    conv_layer_parameters convolve{};
    convolve.i_desc = normal.tensor, convolve.w_desc = weights.tensor, convolve.o_desc = maps.tensor;
    convolve.x_padding = convolve.y_padding = 1;
    pooling_layer_parameters pool{};
    pool.i_desc = maps.tensor, pool.o_desc = pooled.tensor;
    pool.kernel_width = pool.kernel_height = pool.stride_x = pool.stride_y = 2;
    const VELTFilter first = VELTFilterCreateLayerNormalization(VELTBatchNorm, &normalize, &parameters),
                     second = VELTFilterCreateLayerConvolution(&convolve, &parameters),
                     third = VELTFilterCreateLayerPooling(&pool, &parameters);

    const auto data = [](variable& v) { return v.values.data(); };
    EXPECT_FALSE(VELTNormalizationFilterApplyBatch(first, images, data(input), input.count, data(normal), normal.count,
                                                   true) ||
                 VELTFilterApplyBatch(second, images, data(normal), normal.count, data(maps), maps.count) ||
                 VELTFilterApplyBatch(third, images, data(maps), maps.count, data(pooled), pooled.count));
    for (size_t i = 0; i < pooled.values.size(); ++i) pooled.slopes[i] = pooled.values[i] * static_cast<float>(i % 3);
    EXPECT_FALSE(VELTPoolingFilterApplyBackwardBatch(third, images, data(maps), maps.count, &maps.delta, maps.count,
                                                     data(pooled), pooled.count, &pooled.delta, pooled.count, nullptr,
                                                     nullptr, 0) ||
                 VELTFilterApplyBackwardBatch(second, images, data(normal), normal.count, &normal.delta, normal.count,
                                              data(maps), maps.count, &maps.delta, maps.count, &weights.delta,
                                              nullptr) ||
                 VELTNormalizationFilterApplyBackwardBatch(first, images, &input.delta, input.count, data(normal),
                                                           normal.count, &normal.delta, normal.count, &beta.delta,
                                                           &gamma.delta));
    for (const VELTFilter layer : {first, second, third}) VELTFilterDestroy(layer);
  }
};

// If the result is proportional to a tensor, the dot product of that tensor and its gradient equals the dot product of
// the result and its gradient. For the input it is 0, since normalization makes the result independent of the input's
// scale.
TEST(RealSizes, GradientsAccountForTheResult) {
  const trained_layers layers(0), on_one_thread(1);
  for (size_t i = 0; i < std::size(layers.all); ++i) {
    EXPECT_EQ(layers.all[i]->values, on_one_thread.all[i]->values) << i;
    EXPECT_EQ(layers.all[i]->slopes, on_one_thread.all[i]->slopes) << i;
  }
  const double result = layers.pooled.worth();
  for (const double worth : {layers.maps.worth(), layers.weights.worth(), layers.normal.worth(),
                             layers.gamma.worth() + layers.beta.worth(), layers.input.worth() + result})
    EXPECT_NEAR(worth / result, 1, 1e-6);
}

}  // namespace
}  // namespace velt::test
