/*
 * Checks the gradients that VELTFilterApplyBackwardBatch computes for plain and transposed
 * convolution layers. A Layer supplies the filter, its values and the output weights that serve as
 * the output's delta; gradients go to vectors to which the descriptors point. They are compared
 * with differences, with an equivalent layer or with the same gradient in packed memory. Gradients
 * bundles the arguments of a valid call, and tests then change some of them to describe gaps,
 * other shapes or mistakes.
 */
#include "tests/ops/convolution/layer.h"
#include "tests/support/messages.h"

#include <gmock/gmock.h>

#include <span>

namespace velt::test {
namespace {

TEST(ConvolutionGradients, EqualDifferences) {
  const auto keep_defaults = [](conv_layer_parameters&) {};
  std::vector<Layer> layers;
  layers.emplace_back(std::vector<size_t>{7, 6, 3}, std::vector<size_t>{3, 3, 3, 4}, std::vector<size_t>{5, 4, 4},
                      VELTFilterCreateLayerConvolution, keep_defaults);
  // Four outputs at step 2 with a window of 3 span 3 * 2 + 3 = 9 columns, one more than the input
  // has. With two groups, a window reads 4 / 2 = 2 input channels.
  layers.emplace_back(std::vector<size_t>{8, 7, 4}, std::vector<size_t>{3, 2, 2, 6}, std::vector<size_t>{4, 4, 6},
                      VELTFilterCreateLayerConvolution, [](conv_layer_parameters& p) {
                        p.groups = 2, p.x_stride = p.y_stride = 2, p.x_padding = 1, p.pad[0] = 0, p.y_padding = 1;
                      });
  // Dilation 2 widens the window to 5 columns, and padding of 2 gives 9 + 2 - 5 + 1 = 7 outputs.
  layers.emplace_back(std::vector<size_t>{9, 1, 2}, std::vector<size_t>{3, 1, 2, 3}, std::vector<size_t>{7, 1, 3},
                      VELTFilterCreateLayerConvolution,
                      [](conv_layer_parameters& p) { p.x_dilation = 2, p.pad[0] = 2; });
  // No input element contributes to the last outputs of these layers.
  for (const VELTDataLayout layout : {0x40000, 0x40001, 0x40002, 0x40003})
    layers.emplace_back(std::vector<size_t>{3, 4, 2},
                        layout < 0x40002 ? std::vector<size_t>{3, 2, 2, 3} : std::vector<size_t>{3, 2, 3, 2},
                        std::vector<size_t>{8, 7, 3}, VELTFilterCreateLayerTransposedConvolution,
                        [&](conv_layer_parameters& p) {
                          // Windows reach (3 - 1) * 2 + 3 - 2 = 5 of the 8 output columns and (4 -
                          // 1) + 3 = 6 of the 7 rows.
                          p.w_desc.layout = layout, p.x_stride = 2, p.pad[0] = p.pad[1] = 1, p.y_dilation = 2;
                        });
  for (Layer& layer : layers) {
    ASSERT_TRUE(layer.filter);
    // dx starts at 1 but dw and db at 0, since only the descriptor of dx gets the accumulate flag
    // below.
    std::vector<float> y = layer.apply(), dx(layer.x.size(), 1), dw(layer.w.size()), db(layer.b.size());
    VELTNDArrayDescriptor dx_desc = layer.p.i_desc, dw_desc = layer.p.w_desc, db_desc = layer.p.bias,
                          dy_desc = layer.p.o_desc;
    dx_desc.data = dx.data(), dw_desc.data = dw.data(), db_desc.data = db.data(),
    dy_desc.data = layer.output_weights.data();
    dx_desc.flags = VELTNDArrayFlagBackpropAccumulate;
    const size_t in = Layer::count_elements(layer.p.i_desc), out = Layer::count_elements(layer.p.o_desc);
    ASSERT_EQ(VELTFilterApplyBackwardBatch(layer.filter.get(), layer.image_count, layer.x.data(), in, &dx_desc, in,
                                           y.data(), out, &dy_desc, out, &dw_desc, &db_desc),
              0);
    // The gradient was added to the initial ones. Had the call overwritten dx, the values would
    // now be 1 too small.
    for (float& value : dx) value -= 1;
    layer.expect_gradient(layer.x, dx);
    layer.expect_gradient(layer.w, dw);
    layer.expect_gradient(layer.b, db);
  }
}

// The gradient by the input of a strided layer equals a convolution of the output's gradient, dilated with zeros, with
// flipped weights.
TEST(ConvolutionGradients, OfInputsLeaveZerosOut) {
  // unread: input elements that no window covers
  struct shape { size_t window, step, dilation, pad, unread, out, inputs, outputs; };
  // unread must stay below step, or another window would fit. pad must not exceed span - 1,
  // because the flipped layer's padding subtracts it in unsigned arithmetic.
  for (const shape& s : {shape{3, 2, 1, 1, 1, 9, 40, 5}, {3, 2, 1, 0, 0, 20, 5, 6}, {5, 3, 2, 2, 2, 6, 9, 20},
                         {1, 2, 1, 0, 1, 7, 33, 8}, {4, 2, 2, 3, 0, 5, 17, 7}, {3, 2, 1, 1, 1, 15, 102, 21},
                         {1, 2, 1, 0, 1, 21, 102, 40}, {3, 2, 1, 1, 1, 9, 12, 1}, {5, 1, 1, 2, 0, 9, 12, 1},
                         {3, 1, 1, 1, 0, 28, 64, 64}, {3, 3, 1, 1, 0, 6, 1, 1}}) {
    // For the first shape, span is 3 and in is 8 * 2 + 3 - 2 + 1 = 18. Its 9 outputs, set 2 apart,
    // take 17 columns.
    const size_t span = (s.window - 1) * s.dilation + 1, in = (s.out - 1) * s.step + span - 2 * s.pad + s.unread,
                 expanded_size = (s.out - 1) * s.step + 1, taps = s.window * s.window;
    Layer layer({in, in, s.inputs}, {s.window, s.window, s.inputs, s.outputs}, {s.out, s.out, s.outputs},
                VELTFilterCreateLayerConvolution, [&](conv_layer_parameters& p) {
                  // Without an activation, the gradient by the input depends on the weights and
                  // the output's delta alone, so the calls below pass null for input and output.
                  p.activation = {};
                  p.x_stride = p.y_stride = s.step, p.x_dilation = p.y_dilation = s.dilation;
                  p.x_padding = p.y_padding = s.pad;
                }, 8);
    ASSERT_TRUE(layer.filter);
    std::vector<float> dx(layer.x.size());
    VELTNDArrayDescriptor dx_desc = layer.p.i_desc, dy_desc = layer.p.o_desc;
    dx_desc.data = dx.data(), dy_desc.data = layer.output_weights.data();
    const size_t in_size = Layer::count_elements(dx_desc), out_size = Layer::count_elements(dy_desc);
    // Captures dx_desc by reference, so a new data pointer redirects the result of the next call.
    const auto run = [&](size_t images) {
      return VELTFilterApplyBackwardBatch(layer.filter.get(), images, nullptr, 0, &dx_desc, in_size, nullptr, 0,
                                          &dy_desc, out_size, nullptr, nullptr);
    };
    ASSERT_EQ(run(layer.image_count), 0);
    std::vector<float> single_image(in_size);              // a single image is split among threads in another way
    dx_desc.data = single_image.data();
    ASSERT_EQ(run(1), 0);
    EXPECT_TRUE(std::ranges::equal(single_image, std::span(dx).first(in_size))) << s.window << " step " << s.step;

    Layer flipped({expanded_size, expanded_size, s.outputs}, {s.window, s.window, s.outputs, s.inputs},
                  {in, in, s.inputs}, VELTFilterCreateLayerConvolution, [&](conv_layer_parameters& p) {
                    p.activation = {}, p.bias = {};
                    p.x_dilation = p.y_dilation = s.dilation;
                    // For the first shape this pads by 1 before and 2 after, giving 17 + 3 - 3 + 1
                    // = 18 outputs, as many as the layer's input has. The last one sees only
                    // padding and is the zero gradient of the unread element.
                    p.pad[0] = p.pad[2] = span - 1 - s.pad;
                    p.pad[1] = p.pad[3] = p.pad[0] + s.unread;
                  });
    ASSERT_TRUE(flipped.filter);
    std::ranges::fill(flipped.x, 0.0f);
    // The plane number i / out / out counts through channels and images together. With out = 9 and
    // step = 2, element 10 is row 1, column 1 and goes to row 2, column 2, at 2 * 17 + 2 = 36.
    for (size_t i = 0; i < layer.output_weights.size(); ++i)
      flipped.x[(i / s.out / s.out * expanded_size + i / s.out % s.out * s.step) * expanded_size + i % s.out * s.step] =
          layer.output_weights[i];
    for (size_t i = 0; i < flipped.w.size(); ++i) {
      // Outputs of the flipped layer are the original inputs, so the channel indices trade places.
      // Reading taps from the end turns the window by 180 degrees: of 9 taps, tap 0 comes from 8
      // and tap 4 stays.
      const size_t input = i / taps / s.outputs, output = i / taps % s.outputs;
      flipped.w[i] = layer.w[(output * s.inputs + input) * taps + taps - 1 - i % taps];
    }
    // There is no tolerance, so both ways have to round alike.
    EXPECT_EQ(dx, flipped.apply()) << s.window << " step " << s.step;

    // A transposed layer with the same weights computes the gradient, and its own gradient is the original layer.
    Layer transposed({s.out, s.out, s.outputs}, {s.window, s.window, s.inputs, s.outputs}, {in, in, s.inputs},
                     VELTFilterCreateLayerTransposedConvolution, [&](conv_layer_parameters& p) {
                       // Strides, dilations and padding stay the same. In layout 0x40003 the third
                       // weight size counts output channels, which here are the layer's inputs, so
                       // the weight sizes need no change.
                       p = layer.p;
                       std::swap(p.i_desc, p.o_desc);
                       p.bias = {}, p.w_desc.layout = 0x40003;
                     });
    ASSERT_TRUE(transposed.filter);
    // The gradient of the transposed layer has no constant term, so layer.apply() can only equal
    // it without a bias.
    std::ranges::fill(layer.b, 0.0f);
    std::vector<float> transposed_dx(transposed.x.size());
    // The layer's input now acts as the delta of the transposed output, hence in_size and out_size
    // trade places in the call.
    dx_desc = transposed.p.i_desc, dy_desc = transposed.p.o_desc;
    dx_desc.data = transposed_dx.data(), dy_desc.data = layer.x.data();
    ASSERT_EQ(VELTFilterApplyBackwardBatch(transposed.filter.get(), layer.image_count, nullptr, 0, &dx_desc, out_size,
                                           nullptr, 0, &dy_desc, in_size, nullptr, nullptr),
              0);
    EXPECT_EQ(transposed_dx, layer.apply()) << s.window << " step " << s.step;
  }
}

// The arguments of a backward call. Gradients are packed and contiguous, unless a test changes them.
struct Gradients {
  // Held by reference, so the layer must outlive this object.
  Layer& layer;
  std::vector<float> y, dx, dw, db;
  // Distances between images, in elements. The order of declaration matters: dx_stride and
  // dy_stride are initialized from the two before them.
  size_t in_stride, out_stride, dx_stride, dy_stride;
  VELTNDArrayDescriptor dx_desc, dw_desc, db_desc, dy_desc;

  explicit Gradients(Layer& layer_of_gradients)
      : layer(layer_of_gradients), y(layer_of_gradients.apply()), dx(layer_of_gradients.x.size()),
        dw(layer_of_gradients.w.size()), db(layer_of_gradients.b.size()),
        in_stride(Layer::count_elements(layer_of_gradients.p.i_desc)),
        out_stride(Layer::count_elements(layer_of_gradients.p.o_desc)), dx_stride(in_stride), dy_stride(out_stride),
        dx_desc(layer_of_gradients.p.i_desc), dw_desc(layer_of_gradients.p.w_desc), db_desc(layer_of_gradients.p.bias),
        dy_desc(layer_of_gradients.p.o_desc) {
    // The descriptors point into this object's own vectors. A copy would still point to those of
    // the original, so construct a new object instead.
    dx_desc.data = dx.data(), dw_desc.data = dw.data(), db_desc.data = db.data(),
    dy_desc.data = layer_of_gradients.output_weights.data();
  }
  // Returns the status of the call, 0 on success. x is a parameter so that tests can pass images
  // with gaps, after setting in_stride to match.
  int compute(const std::vector<float>& x, bool with_input = true) {
    return VELTFilterApplyBackwardBatch(layer.filter.get(), layer.image_count, x.data(), in_stride,
                                        with_input ? &dx_desc : nullptr, dx_stride, y.data(), out_stride, &dy_desc,
                                        dy_stride, &dw_desc, &db_desc);
  }
};

// Copies images [image][channel][row] to memory with gaps after rows, channels and images, which contain 99.
std::vector<float> add_gaps(const std::vector<float>& packed, VELTNDArrayDescriptor& d, size_t& image_stride) {
  const size_t width = d.size[0], height = d.size[1], channels = d.size[2];
  // Sets the strides of the caller's descriptor but not its data pointer. A 6 x 5 x 3 image gets
  // row stride 8, channel stride 5 * 8 + 3 = 43 and image stride 3 * 43 + 5 = 134.
  d.stride[0] = 1, d.stride[1] = width + 2, d.stride[2] = height * d.stride[1] + 3;
  image_stride = channels * d.stride[2] + 5;
  std::vector<float> result(packed.size() / (width * height * channels) * image_stride, 99);
  // In that example, element 37 is channel 1, row 1, column 1 of the first image and lands at 43 +
  // 8 + 1 = 52.
  for (size_t i = 0; i < packed.size(); ++i)
    result[i / width / height / channels * image_stride + i / width / height % channels * d.stride[2] +
           i / width % height * d.stride[1] + i % width] = packed[i];
  return result;
}

TEST(ConvolutionGradients, LieAsTheirDescriptorsSay) {
  for (const bool transposed : {false, true})
    for (const VELTNDArrayFlags flags : {VELTNDArrayFlags{0}, VELTNDArrayFlags{VELTNDArrayFlagBackpropAccumulate}}) {
      // Padding of 1 with a window of 3 keeps the size in both kinds of layer, so the same shapes
      // serve both.
      Layer layer({6, 5, 3}, {3, 3, 3, 3}, {6, 5, 3},
                  transposed ? VELTFilterCreateLayerTransposedConvolution : VELTFilterCreateLayerConvolution,
                  [](conv_layer_parameters& p) { p.x_padding = p.y_padding = 1; });
      ASSERT_TRUE(layer.filter);
      Gradients packed(layer), strided(layer);
      ASSERT_EQ(packed.compute(layer.x), 0);
      const std::vector<float> deltas = add_gaps(layer.output_weights, strided.dy_desc, strided.dy_stride);
      // strided.dx holds zeros, so adding to it and overwriting it give the same result, and one
      // expectation serves both flags.
      std::vector<float> dx = add_gaps(strided.dx, strided.dx_desc, strided.dx_stride);
      strided.dy_desc.data = const_cast<float*>(deltas.data()), strided.dx_desc.data = dx.data();
      strided.dx_desc.flags = flags;
      ASSERT_EQ(strided.compute(layer.x), 0);
      EXPECT_EQ(dx, add_gaps(packed.dx, strided.dx_desc, strided.dx_stride));          // including the gaps
      EXPECT_EQ(strided.dw, packed.dw);
      EXPECT_EQ(strided.db, packed.db);
    }
}

TEST(ConvolutionGradients, OfColumnsMayLieAsRows) {
  Layer layer({1, 9, 2}, {1, 3, 2, 3}, {1, 7, 3}, VELTFilterCreateLayerConvolution, [](conv_layer_parameters&) {});
  ASSERT_TRUE(layer.filter);
  Gradients columns(layer), rows(layer);
  // With one side equal to 1, a column and a row have the same order in memory. Only the
  // description changes, such as 1 x 9 to 9 x 1, while the layer keeps its columns.
  for (VELTNDArrayDescriptor* d : {&rows.dx_desc, &rows.dw_desc, &rows.dy_desc}) std::swap(d->size[0], d->size[1]);
  ASSERT_EQ(columns.compute(layer.x), 0);
  ASSERT_EQ(rows.compute(layer.x), 0);
  layer.expect_gradient(layer.x, columns.dx);
  EXPECT_EQ(rows.dx, columns.dx);
  EXPECT_EQ(rows.dw, columns.dw);
}

// With a single output pixel, the layer is a matrix product.
TEST(ConvolutionGradients, OfSinglePixelsMayLieAsVectors) {
  Layer layer({1, 1, 9}, {1, 1, 9, 4}, {1, 1, 4}, VELTFilterCreateLayerConvolution, [](conv_layer_parameters&) {});
  ASSERT_TRUE(layer.filter);
  Gradients pixels(layer), vectors(layer);
  vectors.dx_desc = make_descriptor(VELTDataLayoutVector, {9}, vectors.dx.data());
  vectors.dy_desc = make_descriptor(VELTDataLayoutVector, {4}, layer.output_weights.data());
  ASSERT_EQ(pixels.compute(layer.x), 0);
  ASSERT_EQ(vectors.compute(layer.x), 0);
  layer.expect_gradient(layer.x, pixels.dx);
  EXPECT_EQ(vectors.dx, pixels.dx);
}

TEST(ConvolutionGradients, OfGroupsFindTheirChannelsInImagesThatLieApart) {
  Layer layer({5, 4, 4}, {3, 3, 2, 6}, {3, 2, 6}, VELTFilterCreateLayerConvolution,
              [](conv_layer_parameters& p) { p.groups = 2; });
  ASSERT_TRUE(layer.filter);
  Gradients packed(layer), strided(layer);
  ASSERT_EQ(packed.compute(layer.x), 0);
  // An image has 5 * 4 * 4 = 80 elements, followed here by 20 of value 99, which would spoil the
  // results if a group read past its image.
  std::vector<float> x(2 * 100, 99);
  strided.in_stride = 100;
  for (size_t i = 0; i < 160; ++i) x[i / 80 * 100 + i % 80] = layer.x[i];
  ASSERT_EQ(VELTFilterApplyBatch(layer.filter.get(), 2, x.data(), 100, strided.y.data(), 36), 0);
  EXPECT_EQ(strided.y, packed.y);
  // in_stride is 100 while dx_stride is still 80. That passes only because the input gradient is
  // left out; the table below expects a refusal when it is requested.
  ASSERT_EQ(strided.compute(x, false), 0);
  EXPECT_EQ(strided.dw, packed.dw);

  Gradients partial(layer);
  partial.dw_desc.data = nullptr;                            // not computed
  partial.out_stride = 0;                                    // contiguous images
  ASSERT_EQ(partial.compute(layer.x), 0);
  EXPECT_EQ(partial.dx, packed.dx);
  EXPECT_EQ(partial.db, packed.db);

  // Each entry breaks one rule and names the message it must cause. Five channels make the output
  // delta 3 * 2 * 5 = 30 elements, though images lie 36 apart. Setting both input strides to 100
  // makes them agree with each other, but not with the 80 elements described.
  const std::pair<void (*)(Gradients&), const char*> invalid_calls[] = {
      {[](Gradients& g) { g.dy_stride = 40; }, "out_stride and out_delta_stride do not match"},
      {[](Gradients& g) { g.dy_desc.size[2] = 5; },
       "out_delta_stride [36] does not match out_delta descriptor memory size [30]"},
      {[](Gradients& g) { g.in_stride = 100; }, "in_stride and in_delta_stride do not match"},
      {[](Gradients& g) { g.in_stride = g.dx_stride = 100; },
       "in_delta_stride [100] does not match in_delta descriptor memory size [80]"},
      {[](Gradients& g) { g.dw_desc.stride[0] = 2; }, "weights_delta descriptor memory layout is not contiguous"},
      {[](Gradients& g) { g.db_desc.size[0] = 5; }, "a delta descriptor does not match the layer"}};
  for (const auto& [modify, message] : invalid_calls) {
    Gradients g(layer);
    modify(g);
    LogCapture log;
    EXPECT_EQ(g.compute(x), -1);
    EXPECT_THAT(log.take(), testing::HasSubstr(message));
    // dw began as zeros, and a refused call must not have written to it.
    EXPECT_EQ(g.dw, std::vector<float>(g.dw.size()));
  }
}

TEST(ConvolutionGradients, OfTransposedGroupsAreRefused) {
  Layer layer({3, 3, 4}, {3, 3, 2, 4}, {5, 5, 4}, VELTFilterCreateLayerTransposedConvolution,
              [](conv_layer_parameters& p) { p.groups = 2; });
  ASSERT_TRUE(layer.filter);
  // The filter can be created, and this constructor runs it forward; the refusal concerns the
  // backward call.
  Gradients g(layer);
  LogCapture log;
  EXPECT_EQ(g.compute(layer.x), -1);
  EXPECT_THAT(log.take(), testing::HasSubstr("for Transposed Convolution with groups is not supported"));
}

// With so many images, copying them needs more memory than there is. The call fails before it reads them.
TEST(ConvolutionGradients, FailWithoutMemory) {
  Layer layer({5, 5, 2}, {3, 3, 2, 3}, {3, 3, 3}, VELTFilterCreateLayerConvolution,
              [](conv_layer_parameters& p) { p.activation = {}; });
  ASSERT_TRUE(layer.filter);
  // Each gradient is requested alone, so both have to report the failure themselves.
  for (const bool is_weight_gradient : {false, true}) {
    Gradients g(layer);
    g.dx_desc.flags = VELTNDArrayFlagBackpropAccumulate;
    LogCapture log;
    // 2^41 images of 50 floats would take 400 TiB. The stride of 51 leaves one element between
    // input images, so they are not contiguous.
    EXPECT_EQ(VELTFilterApplyBackwardBatch(layer.filter.get(), size_t{1} << 41, layer.x.data(), 51,
                                           is_weight_gradient ? nullptr : &g.dx_desc, 50, nullptr, 0, &g.dy_desc, 27,
                                           is_weight_gradient ? &g.dw_desc : nullptr, nullptr),
              -1);
    EXPECT_THAT(log.take(), testing::HasSubstr("failed to allocate memory"));
  }
}

}  // namespace
}  // namespace velt::test
