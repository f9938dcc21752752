// Fused filters whose second layer is defined by the test: it triples its input.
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

// Sets size[0] alone, so callers that need a matrix change the layout and size[1] of the result
// afterwards.
VELTNDArrayDescriptor make_vector(size_t n, const void* data = nullptr, VELTDataType type = VELTDataTypeFloat32) {
  VELTNDArrayDescriptor d = test::describe(type, data);
  d.size[0] = n;
  return d;
}

// Serves both as the description that the tests pass in and as the created layer: create copies
// the description, so as_layer can read either through a void pointer.
struct tripling_layer {
  VELTNDArrayDescriptor in, out;
  // When false, create returns nullptr, which is how a test makes the second layer fail after the
  // pair itself has been accepted.
  bool is_valid = true;
};
// Create raises it and destroy lowers it, so a value other than 0 at the end of a test means a
// second layer was leaked or destroyed twice.
int living_layers = 0;  // number of second layers that exist

const tripling_layer& as_layer(const void* layer) { return *static_cast<const tripling_layer*>(layer); }

// Works for both directions, since tripling has the derivative 3: the table calls it forward with
// the layer itself and backward with a temporary layer made of gradient descriptors. Types and
// length come from the descriptors, pointers and strides from the call.
int apply_tripling(const tripling_layer& layer, const filter_call& call) {
  // A structured binding has to name each member, so is_valid appears here although the loop has
  // no use for it.
  const auto& [in, out, is_valid] = layer;
  for (size_t b = 0; b < call.batch_size; ++b)
    for (size_t i = 0; i < in.size[0]; ++i) {
      // Strides count elements, not bytes, and may exceed the length of a vector. With a stride of
      // 3 and vectors of 2, element 1 of batch 1 is at index 3 + 1 = 4, and index 2 is a gap that
      // is not written.
      const size_t in_index = b * call.in_stride + i, out_index = b * call.out_stride + i;
      // Halves are widened first, so the multiplication is done in float whatever the input type
      // is.
      const float y = 3 * (in.data_type == VELTDataTypeFloat32 ? static_cast<const float*>(call.in)[in_index]
                                                               : to_float(static_cast<const half*>(call.in)[in_index]));
      if (out.data_type == VELTDataTypeFloat32)
        static_cast<float*>(call.out)[out_index] = y;
      else
        static_cast<half*>(call.out)[out_index] = to_half(y);
    }
  return 0;
}

// The hooks through which the fused filter reaches the second layer. Beta is reported as present
// and gamma as absent, so the tests supply a gradient for beta and null for gamma. set_state
// returns the number it is given as its status, which lets a test see that the call and its
// pointer arrived.
const fused_layer_functions tripling_functions = {
    .dump_title = "VELT => NORM ",
    .input_descriptor = [](const void* d) -> const VELTNDArrayDescriptor& { return as_layer(d).in; },
    .output_descriptor = [](const void* d) -> const VELTNDArrayDescriptor& { return as_layer(d).out; },
    .create = [](fused_layer_kind, const void* d, const filter_parameters*) -> void* {
      // The counter goes up only on the valid path, so a failed creation needs no matching
      // destroy. The new layer is a copy and does not depend on the description staying alive.
      return as_layer(d).is_valid ? ++living_layers, new tripling_layer(as_layer(d)) : nullptr;
    },
    .destroy = [](void* layer) { --living_layers, delete static_cast<tripling_layer*>(layer); },
    .apply = [](void* layer, const filter_call& call, bool) { return apply_tripling(as_layer(layer), call); },
    .backward =
        [](void*, const filter_call& call, const filter_gradients& g, const VELTNDArrayDescriptor*,
           const VELTNDArrayDescriptor*) {
          // Input and output trade places: the output gradient is read, tripled and written as the
          // input gradient. The length is that of out_delta, and is_valid keeps its default
          // because only two members are given.
          return apply_tripling({*g.out_delta, *g.in_delta}, {call.batch_size, g.out_delta->data, g.out_delta_stride,
                                                              g.in_delta->data, g.in_delta_stride});
        },
    .has_beta = [](const void*) { return true; },
    .has_gamma = [](const void*) { return false; },
    .state_size = [](const void* layer) { return as_layer(layer).in.size[0]; },
    .set_state = [](void*, const void* state) { return *static_cast<const int*>(state); },
    .describe = [](const void*, text<400>&) {}};

TEST(FusedFilter, RunsBothLayersForwardAndBackward) {
  const float weights[] = {1, 2, 3, 4, 5, 6};
  // The members are input, weights, output, bias and activation. Bias and activation are left
  // empty, so each expected number below is a plain product with the weights.
  fully_connected_layer_parameters first{make_vector(3), make_vector(3, weights), make_vector(2), {}, {}};
  // Makes the weights a matrix with one row of 3 for each output: {1, 2, 3} for output 0 and {4,
  // 5, 6} for output 1.
  first.w_desc.layout = VELTDataLayoutRowMajorMatrix;
  first.w_desc.size[1] = 2;
  // Each pair is the type between the layers and the type of the final output, so halves are
  // exercised on either side of the second layer.
  constexpr VELTDataType types[][2] = {{VELTDataTypeFloat32, VELTDataTypeFloat32},
                                       {VELTDataTypeFloat32, VELTDataTypeFloat16},
                                       {VELTDataTypeFloat16, VELTDataTypeFloat32}};
  for (const auto& [middle_type, type] : types) {
    first.o_desc.data_type = middle_type;
    // Copies first.o_desc, so the middle type has to be set before this line; otherwise the two
    // layers would disagree about the data between them.
    const tripling_layer second{first.o_desc, make_vector(2, nullptr, type)};
    VELTFilter filter =
        create_fused_filter(VELTFullyConnected, &first, VELTLayerNorm, &second, tripling_functions, nullptr);
    ASSERT_TRUE(filter);
    const float x[] = {1, 0, 1, 0, 1, 0};
    // Inputs {1, 0, 1} give 1 + 3 = 4 and 4 + 6 = 10, tripled to 12 and 30. Inputs {0, 1, 0} give
    // 2 and 5, tripled to 6 and 15. The output stride of 3 leaves indices 2 and 5 as gaps.
    values y(6, -1), expected = {12, 30, -1, 6, 15, -1};
    std::vector<half> halves(6);
    void* const out = type == VELTDataTypeFloat32 ? static_cast<void*>(y.data()) : halves.data();
    ASSERT_EQ(VELTFusedFilterApplyBatch(filter, 2, x, 3, out, 3, false), 0);
    // Skips the gaps at 2 and 5. Exact comparison works for halves too, because these small
    // integers are represented exactly in that type.
    for (const size_t i : {0, 1, 3, 4})
      EXPECT_EQ(type == VELTDataTypeFloat32 ? y[i] : to_float(halves[i]), expected[i]);
    // The output gradient selects output 0 in batch 0 and output 1 in batch 1. After tripling, the
    // fully connected layer receives {3, 0} and {0, 3}.
    float x_delta[6], w_delta[6], y_delta[] = {1, 0, 0, 1}, beta = 0;
    VELTNDArrayDescriptor in = make_vector(3, x_delta), w = first.w_desc, b = make_vector(1, &beta),
                          out_delta = make_vector(2, y_delta);
    // The copied descriptor still points at the weights, so it must be redirected before the
    // gradient is written through it.
    w.data = w_delta;
    // The order is weights, bias, beta, gamma. Bias is null because the first layer has none,
    // gamma because has_gamma says false.
    VELTNDArrayDescriptor* deltas[] = {&w, nullptr, &b, nullptr};
    ASSERT_EQ(VELTFusedFilterApplyBackwardBatch(filter, 2, x, 3, &in, 3, y.data(), 3, &out_delta, 2, deltas), 0);
    // Batch 0 gets 3 times the weight row {1, 2, 3} and batch 1 gets 3 times the row {4, 5, 6}.
    EXPECT_EQ(values(x_delta, x_delta + 6), values({3, 6, 9, 12, 15, 18}));
    // Each weight row sums gradient times input over the batch: row 0 is 3 * {1, 0, 1} from batch
    // 0, row 1 is 3 * {0, 1, 0} from batch 1.
    EXPECT_EQ(values(w_delta, w_delta + 6), values({3, 0, 3, 0, 3, 0}));
    // has_beta says true, so leaving out the gradient of beta makes the backward call fail.
    deltas[2] = nullptr;
    EXPECT_EQ(VELTFusedFilterApplyBackwardBatch(filter, 2, x, 3, &in, 3, y.data(), 3, &out_delta, 2, deltas), -1);
    // The call for several inputs is refused when the first layer is fully connected.
    EXPECT_EQ(VELTFusedFilterApplyMultiInputBatch(filter, 1, 1, nullptr, nullptr, out, 0, false), -1);
    const int state = 5;
    // Both calls are answered by the second layer: the size is its input length of 2, and the
    // status 5 is the number stored in state.
    EXPECT_EQ(VELTFilterGetStateSize(filter), 2u);
    EXPECT_EQ(VELTFilterSetState(filter, &state), 5);
    VELTFilterDestroy(filter);
  }
  EXPECT_EQ(living_layers, 0);
}

// Compares the fused filter with the two separate layers. `type` is that of the output.
void expect_normalized_convolutions(VELTDataType type) {
  // Elements per image, 40 in and 36 out. They double as batch strides, so the images lie in
  // memory without gaps.
  constexpr size_t images = 2, in = 5 * 4 * 2, out = 4 * 3 * 3;
  const auto make_image = [](std::vector<size_t> sizes, const void* data = nullptr) {
    VELTNDArrayDescriptor d = make_vector(0, data);
    d.layout = VELTDataLayoutImageCHW;
    std::copy(sizes.begin(), sizes.end(), d.size);
    return d;
  };
  values w(2 * 2 * 2 * 3), x(images * in), y_delta(images * out);
  // Fills the tensors with repeatable whole numbers from -5 to 4. For example, i = 3 gives 9 - 5 =
  // 4 and i = 4 gives 16 % 11 - 5 = 0.
  for (values* const tensor : {&w, &x, &y_delta})
    for (size_t i = 0; i < tensor->size(); ++i) (*tensor)[i] = static_cast<float>(i * i % 11) - 5;
  conv_layer_parameters first{};
  first.i_desc = make_image({5, 4, 2}), first.o_desc = make_image({4, 3, 3}),
  first.w_desc = make_image({2, 2, 2, 3}, w.data());
  // make_image has set the layout of an image, which has to be replaced for the four sizes to be
  // read as weights.
  first.w_desc.layout = VELTDataLayoutConvolutionWeightsOIHW;
  // The slope of a sigmoid follows from its output, so the backward pass depends on the values
  // between the two layers, not just on gradients.
  first.activation.function = VELTActivationFunctionSigmoid;
  normalization_layer_parameters second{};
  second.i_desc = second.o_desc = first.o_desc;
  // Changes the output alone; the input of the normalization keeps the type of the convolution
  // output, as the pair requires.
  second.o_desc.data_type = type;
  second.epsilon = 0.01f;

  const fused_layer_kind kinds[] = {VELTConvolution, VELTInstanceNorm};
  const void* descriptions[] = {&first, &second};
  filter_parameters parameters{};
  parameters.flags = VELTFlagsUseClientPtr;                  // read the weights in place, since training changes them
  VELTFilter fused = VELTFilterCreateFusedLayer(2, kinds, descriptions, &parameters),
             convolution = VELTFilterCreateLayerConvolution(&first, &parameters),
             normalization = VELTFilterCreateLayerNormalization(VELTInstanceNorm, &second, nullptr);
  ASSERT_TRUE(fused && convolution && normalization);

  // The vectors hold floats, which is room enough for half output as well. Both paths write the
  // same type, so comparing the storage compares the results.
  values y(images * out), middle(images * out), expected(images * out);
  ASSERT_EQ(VELTFusedFilterApplyBatch(fused, images, x.data(), in, y.data(), out, true), 0);
  // Keeps the values between the layers, which the separate normalization reads next and the
  // separate convolution needs again on the way back.
  ASSERT_EQ(VELTFilterApplyBatch(convolution, images, x.data(), in, middle.data(), out), 0);
  ASSERT_EQ(
      VELTNormalizationFilterApplyBatch(normalization, images, middle.data(), out, expected.data(), out, true), 0);
  EXPECT_EQ(y, expected);

  values w_delta(w.size()), expected_w_delta(w.size()), x_delta(x.size()), expected_x_delta(x.size()),
      middle_delta(images * out);
  VELTNDArrayDescriptor y_gradient = second.o_desc, x_gradient = make_image({5, 4, 2}, x_delta.data()),
                        w_gradient = first.w_desc, middle_gradient = make_image({4, 3, 3}, middle_delta.data());
  y_gradient.data = y_delta.data(), w_gradient.data = w_delta.data();
  // Just the weights have a gradient here: the convolution has no bias, and the normalization is
  // described without beta or gamma.
  VELTNDArrayDescriptor* deltas[] = {&w_gradient, nullptr, nullptr, nullptr};
  ASSERT_EQ(VELTFusedFilterApplyBackwardBatch(fused, images, x.data(), in, &x_gradient, in, y.data(), out, &y_gradient,
                                              out, deltas),
            0);
  // The same descriptors now point at the expected buffers. Moving this before the fused call
  // would let the separate layers overwrite the results they are compared with.
  x_gradient.data = expected_x_delta.data(), w_gradient.data = expected_w_delta.data();
  // The separate layers run in reverse order, because the normalization writes middle_gradient and
  // the convolution then reads it.
  ASSERT_EQ(VELTNormalizationFilterApplyBackwardBatch(normalization, images, &middle_gradient, out, expected.data(),
                                                      out, &y_gradient, out, nullptr, nullptr),
            0);
  ASSERT_EQ(VELTFilterApplyBackwardBatch(convolution, images, x.data(), in, &x_gradient, in, middle.data(), out,
                                         &middle_gradient, out, &w_gradient, nullptr),
            0);
  EXPECT_EQ(x_delta, expected_x_delta);
  EXPECT_EQ(w_delta, expected_w_delta);
  for (VELTFilter filter : {fused, convolution, normalization}) VELTFilterDestroy(filter);
}

TEST(FusedFilter, NormalizesConvolutions) {
  for (const VELTDataType type : {VELTDataTypeFloat32, VELTDataTypeFloat16}) expect_normalized_convolutions(type);
}

TEST(FusedFilter, TakesSeveralInputsForArithmetic) {
  // Three pairs of descriptor and kind: first input, second input, output. VELTSample marks a
  // tensor that has its own values for each batch element.
  const arithmetic_binary_fields fields{make_vector(2), VELTSample, make_vector(2),
                                        VELTSample, make_vector(2), VELTSample};
  const arithmetic_layer_parameters first{VELTArithmeticMul, &fields, {}};
  const tripling_layer second{make_vector(2), make_vector(2)};
  VELTFilter filter = create_fused_filter(VELTArithmetic, &first, VELTBatchNorm, &second, tripling_functions, nullptr);
  ASSERT_TRUE(filter);
  const float a[] = {1, 2}, b[] = {3, 4};
  const void* in[] = {a, b};
  float y[2], a_delta[2], b_delta[2], y_delta[] = {1, 1}, beta;
  // With a batch of 1 there is no second element to step to, so null input strides and an output
  // stride of 0 will do. The result is 3 * {1 * 3, 2 * 4} = {9, 24}.
  ASSERT_EQ(VELTFusedFilterApplyMultiInputBatch(filter, 1, 2, in, nullptr, y, 0, true), 0);
  EXPECT_EQ(values(y, y + 2), values({9, 24}));
  VELTNDArrayDescriptor a_gradient = make_vector(2, a_delta), b_gradient = make_vector(2, b_delta),
                        beta_gradient = make_vector(1, &beta), y_gradient = make_vector(2, y_delta);
  // Gradients of the inputs and of the second layer's parameters travel in separate arrays. Beta
  // needs an entry because has_beta says true, but its value is not checked.
  VELTNDArrayDescriptor *deltas[] = {&a_gradient, &b_gradient}, *parameters[] = {&beta_gradient, nullptr};
  const size_t stride[] = {2, 2};
  ASSERT_EQ(VELTFusedFilterApplyBackwardMultiInputBatch(filter, 1, 2, in, stride, deltas, stride, y, 2, &y_gradient, 2,
                                                        parameters),
            0);
  // The output gradient {1, 1} becomes {3, 3}. The gradient of a is that times b, {9, 12}, and the
  // gradient of b is that times a, {3, 6}.
  EXPECT_EQ(values(a_delta, a_delta + 2), values({9, 12}));
  EXPECT_EQ(values(b_delta, b_delta + 2), values({3, 6}));
  VELTFilterDestroy(filter);
}

// For a *= b, the gradient of a needs b, but the gradient of b would need the old value of a.
TEST(FusedFilter, GradientsReadNoInputThatTheOutputHasReplaced) {
  for (const VELTDescriptorType type : {VELTConstant, VELTSample}) {
    const arithmetic_binary_fields fields{make_vector(1), VELTSample, make_vector(1), type, make_vector(1), VELTSample};
    const arithmetic_layer_parameters first{VELTArithmeticMul, &fields, {}};
    const tripling_layer second{make_vector(1), make_vector(1)};
    VELTFilter filter =
        create_fused_filter(VELTArithmetic, &first, VELTBatchNorm, &second, tripling_functions, nullptr);
    // One array holds the gradients of a, b, beta and y in that order. The last is the incoming 1,
    // and the zeros show whether a refused call wrote anything.
    float a = 2, b = 4, gradients[] = {0, 0, 0, 1};
    const void* in[] = {&a, &b};
    const size_t stride[] = {1, 1};
    VELTNDArrayDescriptor a_gradient = make_vector(1, gradients), b_gradient = make_vector(1, gradients + 1),
                          beta_gradient = make_vector(1, gradients + 2), y_gradient = make_vector(1, gradients + 3);
    VELTNDArrayDescriptor *deltas[] = {&a_gradient, type == VELTSample ? &b_gradient : nullptr},
                          *parameters[] = {&beta_gradient, nullptr};
    // The output goes to &a, so a changes from 2 to 3 * 2 * 4 = 24 and its old value is lost
    // before the backward call.
    ASSERT_EQ(VELTFusedFilterApplyMultiInputBatch(filter, 1, 2, in, stride, &a, 1, true), 0);
    EXPECT_EQ(VELTFusedFilterApplyBackwardMultiInputBatch(filter, 1, 2, in, stride, deltas, stride, &a, 1, &y_gradient,
                                                          1, parameters),
              type == VELTSample ? -1 : 0);
    // With a constant b just the gradient of a is wanted, 1 * 3 * 4 = 12. With a sample b the call
    // is refused as a whole, so even this computable gradient stays 0.
    EXPECT_EQ(gradients[0], type == VELTSample ? 0 : 12);
    VELTFilterDestroy(filter);
  }
}

// Otherwise an optimizer would apply the gradients of the previous batch again.
TEST(FusedFilter, GradientsOfParametersAreZeroForAnEmptyBatch) {
  // The second input is trainable, so its gradient counts as that of a parameter although it is
  // passed among the inputs.
  const arithmetic_binary_fields fields{make_vector(1), VELTSample, make_vector(1),
                                        VELTTrainable, make_vector(1), VELTSample};
  const arithmetic_layer_parameters first{VELTArithmeticMul, &fields, {}};
  const tripling_layer second{make_vector(1), make_vector(1)};
  VELTFilter product = create_fused_filter(VELTArithmetic, &first, VELTBatchNorm, &second, tripling_functions, nullptr);
  const float one = 1;
  fully_connected_layer_parameters sum{make_vector(1), make_vector(1, &one), make_vector(1), make_vector(1, &one), {}};
  sum.w_desc.layout = VELTDataLayoutRowMajorMatrix;
  sum.w_desc.size[1] = 1;
  VELTFilter fully_connected =
      create_fused_filter(VELTFullyConnected, &sum, VELTBatchNorm, &second, tripling_functions, nullptr);
  // Records with nothing but a type are enough, since an empty batch has no data to run a layer
  // on. They live on the stack and so are left out of the destroy loop.
  filter_record dense{filter_type::fully_connected}, normalization{filter_type::batch_normalization};
  // The 9 stands for a gradient left over from an earlier batch. Each of the twelve descriptors
  // covers one element, so the final comparison shows exactly which ones were cleared.
  values gradients(12, 9);
  VELTNDArrayDescriptor descriptors[12], *delta_pointers[12];
  for (size_t i = 0; i < 12; ++i) descriptors[i] = make_vector(1, &gradients[i]), delta_pointers[i] = &descriptors[i];
  // An accumulating gradient must keep its 9, because adding the contribution of an empty batch
  // changes nothing.
  descriptors[1].flags = VELTNDArrayFlagBackpropAccumulate;
  descriptors[5].size[0] = 0;                  // the layer knows the size of its bias
  EXPECT_EQ(VELTFilterApplyBackwardBatch(&dense, 0, nullptr, 0, nullptr, 0, nullptr, 0, nullptr, 0, &descriptors[0],
                                         &descriptors[1]),
            0);
  EXPECT_EQ(VELTNormalizationFilterApplyBackwardBatch(&normalization, 0, nullptr, 0, nullptr, 0, nullptr, 0,
                                                      &descriptors[2], &descriptors[3]),
            0);
  EXPECT_EQ(VELTFusedFilterApplyBackwardBatch(fully_connected, 0, nullptr, 0, nullptr, 0, nullptr, 0, nullptr, 0,
                                              delta_pointers + 4),
            0);
  EXPECT_EQ(VELTFusedFilterApplyBackwardMultiInputBatch(product, 0, 2, nullptr, nullptr, delta_pointers + 8, nullptr,
                                                        nullptr, 0, nullptr, 0, delta_pointers + 10),
            0);
  // Two elements keep their 9: index 1, which accumulates, and index 8, the gradient of the sample
  // input a. Index 9 is cleared because b is trainable, and indices 7 and 11 are cleared although
  // the second layer has no gamma.
  EXPECT_EQ(gradients, values({0, 9, 0, 0, 0, 0, 0, 0, 9, 0, 0, 0}));
  for (VELTFilter filter : {product, fully_connected}) VELTFilterDestroy(filter);
}

TEST(FusedFilter, RefusesPairsThatDoNotFit) {
  const float weights[] = {1, 2};
  fully_connected_layer_parameters first{make_vector(1), make_vector(1, weights), make_vector(2), {}, {}};
  first.w_desc.layout = VELTDataLayoutRowMajorMatrix;
  first.w_desc.size[1] = 2;
  const tripling_layer matching{make_vector(2), make_vector(2)}, too_long{make_vector(3), make_vector(3)},
      other_type{make_vector(2, nullptr, VELTDataTypeFloat16), make_vector(2)},
      failing{make_vector(2), make_vector(2), false};
  const arithmetic_layer_parameters clip{VELTArithmeticClip, weights, {}};
  // The closure owns copies of both vectors, so their storage lasts until the case runs. It is
  // mutable so that data() yields pointers to non-const elements.
  const auto create = [](uint64_t n, std::vector<fused_layer_kind> kinds, std::vector<const void*> layers) {
    return [=]() mutable {
      return VELTFilterCreateFusedLayer(n, kinds.data(), layers.empty() ? nullptr : layers.data(), nullptr);
    };
  };
  const auto fuse = [&](const tripling_layer& second, fused_layer_kind kind = VELTLayerNorm) {
    // kind is a parameter of the outer lambda and is gone when the closure runs, so it is copied.
    // The second layer is a local of the test that outlives the cases, so a reference is enough.
    return [&, kind]() -> VELTFilter {
      return create_fused_filter(VELTFullyConnected, &first, kind, &second, tripling_functions, nullptr);
    };
  };
  // Each case pairs a delayed creation with a part of the message it must log. The text matters
  // because a bare nullptr would not tell which check refused the pair. A wrong type shares the
  // size message for normalization but has its own for quantization.
  const struct {
    std::function<VELTFilter()> create;
    const char* message;
  } cases[] = {
      {create(3, {}, {}), "number_of_fused_filters is not 2"},
      {create(2, {}, {}), "filter_type is NULL"},
      {create(2, {1, 2}, {}), "layer_params is NULL"},
      {create(2, {2, 2}, {&first, &matching}), "supporting first filter of"},
      {create(2, {1, 6}, {&first, &matching}), "supporting second filter of"},
      {create(2, {1, 2}, {nullptr, &matching}), "layer_params[0] is NULL"},
      {create(2, {1, 2}, {&first, nullptr}), "layer_params[1] is NULL"},
      {create(2, {8, 7}, {&first, &matching}), "VELT Fused Filter: Error unknown fused filter type"},
      {fuse(too_long),
       "VELT Fused Fully Connected and Normalization: Error fully connected output descriptor and normalization "
       "input descriptor must have the same sizes and strides"},
      {fuse(other_type), "must have the same sizes and strides"},
      {fuse(too_long, VELTQuantization),
       "VELT Fused Compute and Quantization: Error Fully Connected output descriptor sizes and "
       "Quantization input descriptor sizes must match"},
      {fuse(other_type, VELTQuantization),
       "Fully Connected output data type and Quantization input data type must match"},
      {fuse(failing), "VELT Fused Fully Connected and Normalization create filter failed"},
      {[&] {
         // Written out because fuse is tied to the fully connected first layer, while this case
         // needs an arithmetic one.
         return create_fused_filter(VELTArithmetic, &clip, VELTLayerNorm, &matching, tripling_functions, nullptr);
       },
       "unsupported arithmetic function"}};
  test::LogCapture log;
  for (const auto& [create, message] : cases) {
    EXPECT_EQ(create(), nullptr) << message;
    // Taking the log after each creation keeps the message of one case from satisfying the next.
    EXPECT_THAT(log.take(), ::testing::HasSubstr(message));
  }
  // A refused pair must not leave a second layer behind, whether the refusal came before its
  // creation or from it.
  EXPECT_EQ(living_layers, 0);
}

}  // namespace
}  // namespace velt
