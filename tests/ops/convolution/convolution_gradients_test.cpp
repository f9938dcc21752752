#include "tests/ops/convolution/layer.h"
#include "tests/support/messages.h"

#include <gmock/gmock.h>

#include <span>

namespace velt::test {
namespace {

TEST(ConvolutionGradients, EqualDifferences) {
  const auto nothing = [](conv_layer_parameters&) {};
  std::vector<Layer> layers;
  layers.emplace_back(std::vector<size_t>{7, 6, 3}, std::vector<size_t>{3, 3, 3, 4}, std::vector<size_t>{5, 4, 4},
                      VELTFilterCreateLayerConvolution, nothing);
  layers.emplace_back(std::vector<size_t>{8, 7, 4}, std::vector<size_t>{3, 2, 2, 6}, std::vector<size_t>{4, 4, 6},
                      VELTFilterCreateLayerConvolution, [](conv_layer_parameters& p) {
                        p.groups = 2, p.x_stride = p.y_stride = 2, p.x_padding = 1, p.pad[0] = 0, p.y_padding = 1;
                      });
  layers.emplace_back(std::vector<size_t>{9, 1, 2}, std::vector<size_t>{3, 1, 2, 3}, std::vector<size_t>{7, 1, 3},
                      VELTFilterCreateLayerConvolution,
                      [](conv_layer_parameters& p) { p.x_dilation = 2, p.pad[0] = 2; });
  // Their last results are met by nothing.
  for (const VELTDataLayout order : {0x40000, 0x40001, 0x40002, 0x40003})
    layers.emplace_back(std::vector<size_t>{3, 4, 2},
                        order < 0x40002 ? std::vector<size_t>{3, 2, 2, 3} : std::vector<size_t>{3, 2, 3, 2},
                        std::vector<size_t>{8, 7, 3}, VELTFilterCreateLayerTransposedConvolution,
                        [&](conv_layer_parameters& p) {
                          p.w_desc.layout = order, p.x_stride = 2, p.pad[0] = p.pad[1] = 1, p.y_dilation = 2;
                        });
  for (Layer& layer : layers) {
    ASSERT_TRUE(layer.filter);
    std::vector<float> y = layer.run(), dx(layer.x.size(), 1), dw(layer.w.size()), db(layer.b.size());
    VELTNDArrayDescriptor to_x = layer.p.i_desc, to_w = layer.p.w_desc, to_b = layer.p.bias, from_y = layer.p.o_desc;
    to_x.data = dx.data(), to_w.data = dw.data(), to_b.data = db.data(), from_y.data = layer.factors.data();
    to_x.flags = VELTNDArrayFlagBackpropAccumulate;
    const size_t in = Layer::size(layer.p.i_desc), out = Layer::size(layer.p.o_desc);
    ASSERT_EQ(VELTFilterApplyBackwardBatch(layer.filter.get(), layer.images, layer.x.data(), in, &to_x, in, y.data(),
                                           out, &from_y, out, &to_w, &to_b),
              0);
    for (float& each : dx) each -= 1;
    layer.expect_gradient(layer.x, dx);
    layer.expect_gradient(layer.w, dw);
    layer.expect_gradient(layer.b, db);
  }
}

// The gradient of a strided layer's input is what a layer makes of the deltas with zeros between them.
TEST(ConvolutionGradients, OfInputsLeaveZerosOut) {
  struct shape { size_t window, step, dilation, pad, rest, out, inputs, outputs; };        // rest: seen by no window
  for (const shape& s : {shape{3, 2, 1, 1, 1, 9, 40, 5}, {3, 2, 1, 0, 0, 20, 5, 6}, {5, 3, 2, 2, 2, 6, 9, 20},
                         {1, 2, 1, 0, 1, 7, 33, 8}, {4, 2, 2, 3, 0, 5, 17, 7}, {3, 2, 1, 1, 1, 15, 102, 21},
                         {1, 2, 1, 0, 1, 21, 102, 40}, {3, 2, 1, 1, 1, 9, 12, 1}, {5, 1, 1, 2, 0, 9, 12, 1},
                         {3, 1, 1, 1, 0, 28, 64, 64}, {3, 3, 1, 1, 0, 6, 1, 1}}) {
    const size_t reach = (s.window - 1) * s.dilation + 1, in = (s.out - 1) * s.step + reach - 2 * s.pad + s.rest,
                 wide = (s.out - 1) * s.step + 1, taps = s.window * s.window;
    Layer layer({in, in, s.inputs}, {s.window, s.window, s.inputs, s.outputs}, {s.out, s.out, s.outputs},
                VELTFilterCreateLayerConvolution, [&](conv_layer_parameters& p) {
                  p.activation = {};
                  p.x_stride = p.y_stride = s.step, p.x_dilation = p.y_dilation = s.dilation;
                  p.x_padding = p.y_padding = s.pad;
                }, 8);
    ASSERT_TRUE(layer.filter);
    std::vector<float> dx(layer.x.size());
    VELTNDArrayDescriptor to_x = layer.p.i_desc, from_y = layer.p.o_desc;
    to_x.data = dx.data(), from_y.data = layer.factors.data();
    const size_t each = Layer::size(to_x), out = Layer::size(from_y);
    const auto run = [&](size_t images) {
      return VELTFilterApplyBackwardBatch(layer.filter.get(), images, nullptr, 0, &to_x, each, nullptr, 0, &from_y, out,
                                          nullptr, nullptr);
    };
    ASSERT_EQ(run(layer.images), 0);
    std::vector<float> alone(each);                        // a single image is cut among threads in another way
    to_x.data = alone.data();
    ASSERT_EQ(run(1), 0);
    EXPECT_TRUE(std::ranges::equal(alone, std::span(dx).first(each))) << s.window << " step " << s.step;

    Layer turned({wide, wide, s.outputs}, {s.window, s.window, s.outputs, s.inputs}, {in, in, s.inputs},
                 VELTFilterCreateLayerConvolution, [&](conv_layer_parameters& p) {
                   p.activation = {}, p.bias = {};
                   p.x_dilation = p.y_dilation = s.dilation;
                   p.pad[0] = p.pad[2] = reach - 1 - s.pad;
                   p.pad[1] = p.pad[3] = p.pad[0] + s.rest;
                 });
    ASSERT_TRUE(turned.filter);
    std::ranges::fill(turned.x, 0.0f);
    for (size_t i = 0; i < layer.factors.size(); ++i)
      turned.x[(i / s.out / s.out * wide + i / s.out % s.out * s.step) * wide + i % s.out * s.step] =
          layer.factors[i];
    for (size_t i = 0; i < turned.w.size(); ++i) {
      const size_t input = i / taps / s.outputs, output = i / taps % s.outputs;
      turned.w[i] = layer.w[(output * s.inputs + input) * taps + taps - 1 - i % taps];
    }
    EXPECT_EQ(dx, turned.run()) << s.window << " step " << s.step;

    // The transposed layer with the same weights leads back, and its gradient is the layer itself.
    Layer back({s.out, s.out, s.outputs}, {s.window, s.window, s.inputs, s.outputs}, {in, in, s.inputs},
               VELTFilterCreateLayerTransposedConvolution, [&](conv_layer_parameters& p) {
                 p = layer.p;
                 std::swap(p.i_desc, p.o_desc);
                 p.bias = {}, p.w_desc.layout = 0x40003;
               });
    ASSERT_TRUE(back.filter);
    std::ranges::fill(layer.b, 0.0f);
    std::vector<float> deltas(back.x.size());
    to_x = back.p.i_desc, from_y = back.p.o_desc;
    to_x.data = deltas.data(), from_y.data = layer.x.data();
    ASSERT_EQ(VELTFilterApplyBackwardBatch(back.filter.get(), layer.images, nullptr, 0, &to_x, out, nullptr, 0, &from_y,
                                           each, nullptr, nullptr),
              0);
    EXPECT_EQ(deltas, layer.run()) << s.window << " step " << s.step;
  }
}

// Gradients as a call gives them, packed and one right behind the other unless a test says otherwise.
struct Gradients {
  Layer& layer;
  std::vector<float> y, dx, dw, db;
  size_t in, out, dx_stride, dy_stride;
  VELTNDArrayDescriptor to_x, to_w, to_b, from_y;

  explicit Gradients(Layer& of)
      : layer(of), y(of.run()), dx(of.x.size()), dw(of.w.size()), db(of.b.size()), in(Layer::size(of.p.i_desc)),
        out(Layer::size(of.p.o_desc)), dx_stride(in), dy_stride(out), to_x(of.p.i_desc), to_w(of.p.w_desc),
        to_b(of.p.bias), from_y(of.p.o_desc) {
    to_x.data = dx.data(), to_w.data = dw.data(), to_b.data = db.data(), from_y.data = of.factors.data();
  }
  int compute(const std::vector<float>& x, bool with_input = true) {
    return VELTFilterApplyBackwardBatch(layer.filter.get(), layer.images, x.data(), in, with_input ? &to_x : nullptr,
                                        dx_stride, y.data(), out, &from_y, dy_stride, &to_w, &to_b);
  }
};

// Images [image][channel][row] with gaps behind rows, channels and images; the gaps hold 99.
std::vector<float> spread(const std::vector<float>& packed, VELTNDArrayDescriptor& d, size_t& image) {
  const size_t width = d.size[0], height = d.size[1], channels = d.size[2];
  d.stride[0] = 1, d.stride[1] = width + 2, d.stride[2] = height * d.stride[1] + 3;
  image = channels * d.stride[2] + 5;
  std::vector<float> result(packed.size() / (width * height * channels) * image, 99);
  for (size_t i = 0; i < packed.size(); ++i)
    result[i / width / height / channels * image + i / width / height % channels * d.stride[2] +
           i / width % height * d.stride[1] + i % width] = packed[i];
  return result;
}

TEST(ConvolutionGradients, LieAsTheirDescriptorsSay) {
  for (const bool transposed : {false, true})
    for (const VELTNDArrayFlags flags : {VELTNDArrayFlags{0}, VELTNDArrayFlags{VELTNDArrayFlagBackpropAccumulate}}) {
      Layer layer({6, 5, 3}, {3, 3, 3, 3}, {6, 5, 3},
                  transposed ? VELTFilterCreateLayerTransposedConvolution : VELTFilterCreateLayerConvolution,
                  [](conv_layer_parameters& p) { p.x_padding = p.y_padding = 1; });
      ASSERT_TRUE(layer.filter);
      Gradients packed(layer), strided(layer);
      ASSERT_EQ(packed.compute(layer.x), 0);
      const std::vector<float> deltas = spread(layer.factors, strided.from_y, strided.dy_stride);
      std::vector<float> dx = spread(strided.dx, strided.to_x, strided.dx_stride);
      strided.from_y.data = const_cast<float*>(deltas.data()), strided.to_x.data = dx.data();
      strided.to_x.flags = flags;
      ASSERT_EQ(strided.compute(layer.x), 0);
      EXPECT_EQ(dx, spread(packed.dx, strided.to_x, strided.dx_stride));               // the gaps too
      EXPECT_EQ(strided.dw, packed.dw);
      EXPECT_EQ(strided.db, packed.db);
    }
}

TEST(ConvolutionGradients, OfColumnsMayLieAsRows) {
  Layer layer({1, 9, 2}, {1, 3, 2, 3}, {1, 7, 3}, VELTFilterCreateLayerConvolution, [](conv_layer_parameters&) {});
  ASSERT_TRUE(layer.filter);
  Gradients columns(layer), rows(layer);
  for (VELTNDArrayDescriptor* d : {&rows.to_x, &rows.to_w, &rows.from_y}) std::swap(d->size[0], d->size[1]);
  ASSERT_EQ(columns.compute(layer.x), 0);
  ASSERT_EQ(rows.compute(layer.x), 0);
  layer.expect_gradient(layer.x, columns.dx);
  EXPECT_EQ(rows.dx, columns.dx);
  EXPECT_EQ(rows.dw, columns.dw);
}

// One output pixel: the layer is a product with a matrix.
TEST(ConvolutionGradients, OfSinglePixelsMayLieAsVectors) {
  Layer layer({1, 1, 9}, {1, 1, 9, 4}, {1, 1, 4}, VELTFilterCreateLayerConvolution, [](conv_layer_parameters&) {});
  ASSERT_TRUE(layer.filter);
  Gradients pixels(layer), vectors(layer);
  vectors.to_x = shaped(VELTDataLayoutVector, {9}, vectors.dx.data());
  vectors.from_y = shaped(VELTDataLayoutVector, {4}, layer.factors.data());
  ASSERT_EQ(pixels.compute(layer.x), 0);
  ASSERT_EQ(vectors.compute(layer.x), 0);
  layer.expect_gradient(layer.x, pixels.dx);
  EXPECT_EQ(vectors.dx, pixels.dx);
}

TEST(ConvolutionGradients, OfGroupsFindTheirChannelsInImagesThatLieApart) {
  Layer layer({5, 4, 4}, {3, 3, 2, 6}, {3, 2, 6}, VELTFilterCreateLayerConvolution,
              [](conv_layer_parameters& p) { p.groups = 2; });
  ASSERT_TRUE(layer.filter);
  Gradients packed(layer), apart(layer);
  ASSERT_EQ(packed.compute(layer.x), 0);
  std::vector<float> x(2 * 100, 99);
  apart.in = 100;
  for (size_t i = 0; i < 160; ++i) x[i / 80 * 100 + i % 80] = layer.x[i];
  ASSERT_EQ(VELTFilterApplyBatch(layer.filter.get(), 2, x.data(), 100, apart.y.data(), 36), 0);
  EXPECT_EQ(apart.y, packed.y);
  ASSERT_EQ(apart.compute(x, false), 0);
  EXPECT_EQ(apart.dw, packed.dw);

  Gradients some(layer);
  some.to_w.data = nullptr;                                  // not wanted
  some.out = 0;                                              // images follow each other
  ASSERT_EQ(some.compute(layer.x), 0);
  EXPECT_EQ(some.dx, packed.dx);
  EXPECT_EQ(some.db, packed.db);

  const std::pair<void (*)(Gradients&), const char*> refused[] = {
      {[](Gradients& g) { g.dy_stride = 40; }, "out_stride and out_delta_stride do not match"},
      {[](Gradients& g) { g.from_y.size[2] = 5; },
       "out_delta_stride [36] does not match out_delta descriptor memory size [30]"},
      {[](Gradients& g) { g.in = 100; }, "in_stride and in_delta_stride do not match"},
      {[](Gradients& g) { g.in = g.dx_stride = 100; },
       "in_delta_stride [100] does not match in_delta descriptor memory size [80]"},
      {[](Gradients& g) { g.to_w.stride[0] = 2; }, "weights_delta descriptor memory layout is not contiguous"},
      {[](Gradients& g) { g.to_b.size[0] = 5; }, "a delta descriptor does not match the layer"}};
  for (const auto& [change, says] : refused) {
    Gradients g(layer);
    change(g);
    LogCapture log;
    EXPECT_EQ(g.compute(x), -1);
    EXPECT_THAT(log.take(), testing::HasSubstr(says));
    EXPECT_EQ(g.dw, std::vector<float>(g.dw.size()));
  }
}

TEST(ConvolutionGradients, OfTransposedGroupsAreRefused) {
  Layer layer({3, 3, 4}, {3, 3, 2, 4}, {5, 5, 4}, VELTFilterCreateLayerTransposedConvolution,
              [](conv_layer_parameters& p) { p.groups = 2; });
  ASSERT_TRUE(layer.filter);
  Gradients g(layer);
  LogCapture log;
  EXPECT_EQ(g.compute(layer.x), -1);
  EXPECT_THAT(log.take(), testing::HasSubstr("for Transposed Convolution with groups is not supported"));
}

// So many images that no copy of them can be had: the call fails before it reads them.
TEST(ConvolutionGradients, FailWithoutMemory) {
  Layer layer({5, 5, 2}, {3, 3, 2, 3}, {3, 3, 3}, VELTFilterCreateLayerConvolution,
              [](conv_layer_parameters& p) { p.activation = {}; });
  ASSERT_TRUE(layer.filter);
  for (const bool of_weights : {false, true}) {
    Gradients g(layer);
    g.to_x.flags = VELTNDArrayFlagBackpropAccumulate;
    LogCapture log;
    EXPECT_EQ(VELTFilterApplyBackwardBatch(layer.filter.get(), size_t{1} << 41, layer.x.data(), 51,
                                           of_weights ? nullptr : &g.to_x, 50, nullptr, 0, &g.from_y, 27,
                                           of_weights ? &g.to_w : nullptr, nullptr),
              -1);
    EXPECT_THAT(log.take(), testing::HasSubstr("failed to allocate memory"));
  }
}

}  // namespace
}  // namespace velt::test
