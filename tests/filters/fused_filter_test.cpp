// Fused filters with a layer of the test's own behind the first one: it triples its input.
#include "filters/fused_filter.h"
#include "tests/support/descriptors.h"
#include "tests/support/messages.h"

#include "foundation/element.h"

#include <velt/velt.h>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>
#include <vector>

namespace velt {
namespace {

using values = std::vector<float>;

VELTNDArrayDescriptor vector(size_t n, const void* data = nullptr, VELTDataType type = VELTDataTypeFloat32) {
  VELTNDArrayDescriptor d = test::describe(type, data);
  d.size[0] = n;
  return d;
}

struct tripling {
  VELTNDArrayDescriptor in, out;
  bool is_sound = true;
};
int layers = 0;  // alive

const tripling& as_layer(const void* layer) { return *static_cast<const tripling*>(layer); }

int triple(const tripling& layer, const filter_call& call) {
  const auto& [in, out, sound] = layer;
  for (size_t b = 0; b < call.batch_size; ++b)
    for (size_t i = 0; i < in.size[0]; ++i) {
      const size_t from = b * call.in_stride + i, at = b * call.out_stride + i;
      const float y = 3 * (in.data_type == VELTDataTypeFloat32 ? static_cast<const float*>(call.in)[from]
                                                               : to_float(static_cast<const half*>(call.in)[from]));
      if (out.data_type == VELTDataTypeFloat32)
        static_cast<float*>(call.out)[at] = y;
      else
        static_cast<half*>(call.out)[at] = to_half(y);
    }
  return 0;
}

const following_layer triples = {
    .dump_title = "VELT => NORM ",
    .input = [](const void* d) -> const VELTNDArrayDescriptor& { return as_layer(d).in; },
    .output = [](const void* d) -> const VELTNDArrayDescriptor& { return as_layer(d).out; },
    .create = [](fused_layer_kind, const void* d, const filter_parameters*) -> void* {
      return as_layer(d).is_sound ? ++layers, new tripling(as_layer(d)) : nullptr;
    },
    .destroy = [](void* layer) { --layers, delete static_cast<tripling*>(layer); },
    .apply = [](void* layer, const filter_call& call, bool) { return triple(as_layer(layer), call); },
    .backward =
        [](void*, const filter_call& call, const filter_gradients& g, const VELTNDArrayDescriptor*,
           const VELTNDArrayDescriptor*) {
          return triple({*g.out_delta, *g.in_delta},
                        {call.batch_size, g.out_delta->data, g.out_delta_stride, g.in_delta->data, g.in_delta_stride});
        },
    .has_beta = [](const void*) { return true; },
    .has_gamma = [](const void*) { return false; },
    .state_size = [](const void* layer) { return as_layer(layer).in.size[0]; },
    .set_state = [](void*, const void* state) { return *static_cast<const int*>(state); },
    .describe = [](const void*, text<400>&) {}};

TEST(FusedFilter, RunsBothLayersForwardAndBackward) {
  const float weights[] = {1, 2, 3, 4, 5, 6};
  fully_connected_layer_parameters first{vector(3), vector(3, weights), vector(2), {}, {}};
  first.w_desc.layout = VELTDataLayoutRowMajorMatrix;
  first.w_desc.size[1] = 2;
  constexpr VELTDataType types[][2] = {{VELTDataTypeFloat32, VELTDataTypeFloat32},
                                       {VELTDataTypeFloat32, VELTDataTypeFloat16},
                                       {VELTDataTypeFloat16, VELTDataTypeFloat32}};
  for (const auto& [middle, type] : types) {
    first.o_desc.data_type = middle;
    const tripling second{first.o_desc, vector(2, nullptr, type)};
    VELTFilter filter = create_fused_filter(VELTFullyConnected, &first, VELTLayerNorm, &second, triples, nullptr);
    ASSERT_TRUE(filter);
    const float x[] = {1, 0, 1, 0, 1, 0};
    values y(6, -1), expected = {12, 30, -1, 6, 15, -1};
    std::vector<half> halves(6);
    void* const out = type == VELTDataTypeFloat32 ? static_cast<void*>(y.data()) : halves.data();
    ASSERT_EQ(VELTFusedFilterApplyBatch(filter, 2, x, 3, out, 3, false), 0);
    for (const size_t i : {0, 1, 3, 4})
      EXPECT_EQ(type == VELTDataTypeFloat32 ? y[i] : to_float(halves[i]), expected[i]);
    float x_delta[6], w_delta[6], y_delta[] = {1, 0, 0, 1}, beta = 0;
    VELTNDArrayDescriptor in = vector(3, x_delta), w = first.w_desc, b = vector(1, &beta), from = vector(2, y_delta);
    w.data = w_delta;
    VELTNDArrayDescriptor* deltas[] = {&w, nullptr, &b, nullptr};
    ASSERT_EQ(VELTFusedFilterApplyBackwardBatch(filter, 2, x, 3, &in, 3, y.data(), 3, &from, 2, deltas), 0);
    EXPECT_EQ(values(x_delta, x_delta + 6), values({3, 6, 9, 12, 15, 18}));
    EXPECT_EQ(values(w_delta, w_delta + 6), values({3, 0, 3, 0, 3, 0}));
    deltas[2] = nullptr;
    EXPECT_EQ(VELTFusedFilterApplyBackwardBatch(filter, 2, x, 3, &in, 3, y.data(), 3, &from, 2, deltas), -1);
    EXPECT_EQ(VELTFusedFilterApplyMultiInputBatch(filter, 1, 1, nullptr, nullptr, out, 0, false), -1);
    const int state = 5;
    EXPECT_EQ(VELTFilterGetStateSize(filter), 2u);
    EXPECT_EQ(VELTFilterSetState(filter, &state), 5);
    VELTFilterDestroy(filter);
  }
  EXPECT_EQ(layers, 0);
}

// Against the two layers one after the other; `type` is that of the output.
void expect_normalized_convolutions(VELTDataType type) {
  constexpr size_t images = 2, in = 5 * 4 * 2, out = 4 * 3 * 3;
  const auto image = [](std::vector<size_t> sizes, const void* data = nullptr) {
    VELTNDArrayDescriptor d = vector(0, data);
    d.layout = VELTDataLayoutImageCHW;
    std::copy(sizes.begin(), sizes.end(), d.size);
    return d;
  };
  values w(2 * 2 * 2 * 3), x(images * in), y_delta(images * out);
  for (values* const each : {&w, &x, &y_delta})
    for (size_t i = 0; i < each->size(); ++i) (*each)[i] = static_cast<float>(i * i % 11) - 5;
  conv_layer_parameters first{};
  first.i_desc = image({5, 4, 2}), first.o_desc = image({4, 3, 3}), first.w_desc = image({2, 2, 2, 3}, w.data());
  first.w_desc.layout = VELTDataLayoutConvolutionWeightsOIHW;
  first.activation.function = VELTActivationFunctionSigmoid;
  normalization_layer_parameters second{};
  second.i_desc = second.o_desc = first.o_desc;
  second.o_desc.data_type = type;
  second.epsilon = 0.01f;

  const fused_layer_kind kinds[] = {VELTConvolution, VELTInstanceNorm};
  const void* descriptions[] = {&first, &second};
  filter_parameters parameters{};
  parameters.flags = VELTFlagsUseClientPtr;                  // weights that are trained
  VELTFilter fused = VELTFilterCreateFusedLayer(2, kinds, descriptions, &parameters),
             convolution = VELTFilterCreateLayerConvolution(&first, &parameters),
             normalization = VELTFilterCreateLayerNormalization(VELTInstanceNorm, &second, nullptr);
  ASSERT_TRUE(fused && convolution && normalization);

  values y(images * out), middle(images * out), expected(images * out);
  ASSERT_EQ(VELTFusedFilterApplyBatch(fused, images, x.data(), in, y.data(), out, true), 0);
  ASSERT_EQ(VELTFilterApplyBatch(convolution, images, x.data(), in, middle.data(), out), 0);
  ASSERT_EQ(
      VELTNormalizationFilterApplyBatch(normalization, images, middle.data(), out, expected.data(), out, true), 0);
  EXPECT_EQ(y, expected);

  values w_delta(w.size()), expected_w_delta(w.size()), x_delta(x.size()), expected_x_delta(x.size()),
      middle_delta(images * out);
  VELTNDArrayDescriptor from_y = second.o_desc, to_x = image({5, 4, 2}, x_delta.data()), to_w = first.w_desc,
                        to_middle = image({4, 3, 3}, middle_delta.data());
  from_y.data = y_delta.data(), to_w.data = w_delta.data();
  VELTNDArrayDescriptor* deltas[] = {&to_w, nullptr, nullptr, nullptr};
  ASSERT_EQ(VELTFusedFilterApplyBackwardBatch(fused, images, x.data(), in, &to_x, in, y.data(), out, &from_y, out,
                                              deltas),
            0);
  to_x.data = expected_x_delta.data(), to_w.data = expected_w_delta.data();
  ASSERT_EQ(VELTNormalizationFilterApplyBackwardBatch(normalization, images, &to_middle, out, expected.data(), out,
                                                      &from_y, out, nullptr, nullptr),
            0);
  ASSERT_EQ(VELTFilterApplyBackwardBatch(convolution, images, x.data(), in, &to_x, in, middle.data(), out, &to_middle,
                                         out, &to_w, nullptr),
            0);
  EXPECT_EQ(x_delta, expected_x_delta);
  EXPECT_EQ(w_delta, expected_w_delta);
  for (VELTFilter each : {fused, convolution, normalization}) VELTFilterDestroy(each);
}

TEST(FusedFilter, NormalizesConvolutions) {
  for (const VELTDataType type : {VELTDataTypeFloat32, VELTDataTypeFloat16}) expect_normalized_convolutions(type);
}

TEST(FusedFilter, TakesSeveralInputsForArithmetic) {
  const arithmetic_binary_fields fields{vector(2), VELTSample, vector(2), VELTSample, vector(2), VELTSample};
  const arithmetic_layer_parameters first{VELTArithmeticMul, &fields, {}};
  const tripling second{vector(2), vector(2)};
  VELTFilter filter = create_fused_filter(VELTArithmetic, &first, VELTBatchNorm, &second, triples, nullptr);
  ASSERT_TRUE(filter);
  const float a[] = {1, 2}, b[] = {3, 4};
  const void* in[] = {a, b};
  float y[2], a_delta[2], b_delta[2], y_delta[] = {1, 1}, beta;
  ASSERT_EQ(VELTFusedFilterApplyMultiInputBatch(filter, 1, 2, in, nullptr, y, 0, true), 0);
  EXPECT_EQ(values(y, y + 2), values({9, 24}));
  VELTNDArrayDescriptor of_a = vector(2, a_delta), of_b = vector(2, b_delta), of_beta = vector(1, &beta),
                        from = vector(2, y_delta);
  VELTNDArrayDescriptor *deltas[] = {&of_a, &of_b}, *parameters[] = {&of_beta, nullptr};
  const size_t stride[] = {2, 2};
  ASSERT_EQ(
      VELTFusedFilterApplyBackwardMultiInputBatch(filter, 1, 2, in, stride, deltas, stride, y, 2, &from, 2, parameters),
      0);
  EXPECT_EQ(values(a_delta, a_delta + 2), values({9, 12}));
  EXPECT_EQ(values(b_delta, b_delta + 2), values({3, 6}));
  VELTFilterDestroy(filter);
}

// a *= b: the gradient of a reads b, but that of b would read a.
TEST(FusedFilter, GradientsReadNoInputThatTheOutputHasReplaced) {
  for (const VELTDescriptorType type : {VELTConstant, VELTSample}) {
    const arithmetic_binary_fields fields{vector(1), VELTSample, vector(1), type, vector(1), VELTSample};
    const arithmetic_layer_parameters first{VELTArithmeticMul, &fields, {}};
    const tripling second{vector(1), vector(1)};
    VELTFilter filter = create_fused_filter(VELTArithmetic, &first, VELTBatchNorm, &second, triples, nullptr);
    float a = 2, b = 4, d[] = {0, 0, 0, 1};
    const void* in[] = {&a, &b};
    const size_t stride[] = {1, 1};
    VELTNDArrayDescriptor of_a = vector(1, d), of_b = vector(1, d + 1), of_beta = vector(1, d + 2),
                          from = vector(1, d + 3);
    VELTNDArrayDescriptor *deltas[] = {&of_a, type == VELTSample ? &of_b : nullptr},
                          *parameters[] = {&of_beta, nullptr};
    ASSERT_EQ(VELTFusedFilterApplyMultiInputBatch(filter, 1, 2, in, stride, &a, 1, true), 0);
    EXPECT_EQ(VELTFusedFilterApplyBackwardMultiInputBatch(filter, 1, 2, in, stride, deltas, stride, &a, 1, &from, 1,
                                                          parameters),
              type == VELTSample ? -1 : 0);
    EXPECT_EQ(d[0], type == VELTSample ? 0 : 12);
    VELTFilterDestroy(filter);
  }
}

// Else an optimizer would take the last batch's step again.
TEST(FusedFilter, GradientsOfParametersAreZeroForAnEmptyBatch) {
  const arithmetic_binary_fields fields{vector(1), VELTSample, vector(1), VELTTrainable, vector(1), VELTSample};
  const arithmetic_layer_parameters first{VELTArithmeticMul, &fields, {}};
  const tripling second{vector(1), vector(1)};
  VELTFilter product = create_fused_filter(VELTArithmetic, &first, VELTBatchNorm, &second, triples, nullptr);
  const float one = 1;
  fully_connected_layer_parameters sum{vector(1), vector(1, &one), vector(1), vector(1, &one), {}};
  sum.w_desc.layout = VELTDataLayoutRowMajorMatrix;
  sum.w_desc.size[1] = 1;
  VELTFilter both = create_fused_filter(VELTFullyConnected, &sum, VELTBatchNorm, &second, triples, nullptr);
  filter_record dense{filter_type::fully_connected}, normalization{filter_type::batch_normalization};
  values held(12, 9);
  VELTNDArrayDescriptor d[12], *deltas[12];
  for (size_t i = 0; i < 12; ++i) d[i] = vector(1, &held[i]), deltas[i] = &d[i];
  d[1].flags = VELTNDArrayFlagBackpropAccumulate;
  d[5].size[0] = 0;                            // the layer knows how long its bias is
  EXPECT_EQ(VELTFilterApplyBackwardBatch(&dense, 0, nullptr, 0, nullptr, 0, nullptr, 0, nullptr, 0, &d[0], &d[1]), 0);
  EXPECT_EQ(VELTNormalizationFilterApplyBackwardBatch(&normalization, 0, nullptr, 0, nullptr, 0, nullptr, 0, &d[2],
                                                      &d[3]),
            0);
  EXPECT_EQ(VELTFusedFilterApplyBackwardBatch(both, 0, nullptr, 0, nullptr, 0, nullptr, 0, nullptr, 0, deltas + 4), 0);
  EXPECT_EQ(VELTFusedFilterApplyBackwardMultiInputBatch(product, 0, 2, nullptr, nullptr, deltas + 8, nullptr, nullptr,
                                                        0, nullptr, 0, deltas + 10),
            0);
  EXPECT_EQ(held, values({0, 9, 0, 0, 0, 0, 0, 0, 9, 0, 0, 0}));
  for (VELTFilter each : {product, both}) VELTFilterDestroy(each);
}

TEST(FusedFilter, RefusesPairsThatDoNotFit) {
  const float weights[] = {1, 2};
  fully_connected_layer_parameters first{vector(1), vector(1, weights), vector(2), {}, {}};
  first.w_desc.layout = VELTDataLayoutRowMajorMatrix;
  first.w_desc.size[1] = 2;
  const tripling fits{vector(2), vector(2)}, longer{vector(3), vector(3)},
      other{vector(2, nullptr, VELTDataTypeFloat16), vector(2)}, unsound{vector(2), vector(2), false};
  const arithmetic_layer_parameters clip{VELTArithmeticClip, weights, {}};
  const auto create = [](uint64_t n, std::vector<fused_layer_kind> kinds, std::vector<const void*> layers) {
    return [=]() mutable {
      return VELTFilterCreateFusedLayer(n, kinds.data(), layers.empty() ? nullptr : layers.data(), nullptr);
    };
  };
  const auto fuse = [&](const tripling& second, fused_layer_kind kind = VELTLayerNorm) {
    return [&, kind]() -> VELTFilter {
      return create_fused_filter(VELTFullyConnected, &first, kind, &second, triples, nullptr);
    };
  };
  const struct {
    std::function<VELTFilter()> create;
    const char* message;
  } cases[] = {
      {create(3, {}, {}), "number_of_fused_filters is not 2"},
      {create(2, {}, {}), "filter_type is NULL"},
      {create(2, {1, 2}, {}), "layer_params is NULL"},
      {create(2, {2, 2}, {&first, &fits}), "supporting first filter of"},
      {create(2, {1, 6}, {&first, &fits}), "supporting second filter of"},
      {create(2, {1, 2}, {nullptr, &fits}), "layer_params[0] is NULL"},
      {create(2, {1, 2}, {&first, nullptr}), "layer_params[1] is NULL"},
      {create(2, {8, 7}, {&first, &fits}), "VELT Fused Filter: Error unknown fused filter type"},
      {fuse(longer),
       "VELT Fused Fully Connected and Normalization: Error fully connected output descriptor and normalization "
       "input descriptor must have the same sizes and strides"},
      {fuse(other), "must have the same sizes and strides"},
      {fuse(longer, VELTQuantization),
       "VELT Fused Compute and Quantization: Error Fully Connected output descriptor sizes and "
       "Quantization input descriptor sizes must match"},
      {fuse(other, VELTQuantization), "Fully Connected output data type and Quantization input data type must match"},
      {fuse(unsound), "VELT Fused Fully Connected and Normalization create filter failed"},
      {[&] { return create_fused_filter(VELTArithmetic, &clip, VELTLayerNorm, &fits, triples, nullptr); },
       "unsupported arithmetic function"}};
  test::LogCapture log;
  for (const auto& [create, message] : cases) {
    EXPECT_EQ(create(), nullptr) << message;
    EXPECT_THAT(log.take(), ::testing::HasSubstr(message));
  }
  EXPECT_EQ(layers, 0);
}

}  // namespace
}  // namespace velt
