// Classic resize layers and crops, with their gradients.
#include "tests/support/messages.h"

#include <gmock/gmock.h>
#include <velt/velt.h>

#include <limits>
#include <memory>
#include <random>
#include <vector>

namespace velt::test {
namespace {

// Strides and flags stay 0 unless a test sets them. `size` is filled in the order in which the
// layout lists its axes: entry 0 is the innermost axis of a LastMajor layout and the outermost of
// a FirstMajor one.
VELTNDArrayDescriptor tensor(VELTDataLayout layout, std::vector<size_t> sizes, void* data = nullptr) {
  VELTNDArrayDescriptor d{};
  d.layout = layout, d.data_type = VELTDataTypeFloat32, d.data = data;
  std::copy(sizes.begin(), sizes.end(), d.size);
  return d;
}

// Multiples of 0.004 from -2 to 1.996. The generator's sequence is fixed by the standard, so a
// seed gives the same numbers in each run.
std::vector<float> random_values(size_t n, unsigned seed) {
  std::mt19937 random(seed);
  std::vector<float> x(n);
  for (float& v : x) v = static_cast<float>(random() % 1000) * 0.004f - 2;
  return x;
}

// Compares `gradient` with differences of the sum of g * y. run(x, y) is linear, so any step gives the exact slope.
template <class Run>
void expect_gradients(std::vector<float> x, const std::vector<float>& g, const std::vector<float>& gradient,
                      Run&& run) {
  // Element i is raised by 1, and the change of the weighted sum is what `gradient[i]` has to be.
  // Elements that run() doesn't write stay 0 in both vectors, and a constant in y cancels in the
  // difference, so gaps and padded samples need no exception.
  std::vector<float> before(g.size()), after(g.size());
  run(x, before);
  for (size_t i = 0; i < x.size(); ++i) {
    // The element is put back before the next is tried, as `before` is computed only once.
    x[i] += 1, run(x, after), x[i] -= 1;
    double slope = 0;
    for (size_t k = 0; k < g.size(); ++k) slope += double(g[k]) * (double(after[k]) - double(before[k]));
    ASSERT_NEAR(gradient[i], slope, 1e-4) << "at " << i;
  }
}

struct resize_case {
  const char* name;
  int method;
  bool aligned;
  VELTDataLayout layout;
  std::vector<size_t> in, out;
  std::vector<float> x, y, x_delta;                    // `x_delta`: the gradient for an output gradient of 1, 2, 3, ...
};

TEST(ClassicResize, GoesBothWays) {
  constexpr VELTDataLayout vector = VELTDataLayoutVector, last = VELTDataLayout2DLastMajor,
                           first = VELTDataLayout2DFirstMajor;
  // In "4 to 2" the outputs lie at 0.5 and 2.5, halfway between two inputs: {0, 2, 4, 6} gives 1
  // and 5, and each input gets half of its output's gradient, 0.5 of 1 or 1 of 2. In "columns
  // shrink" only columns 0 and 2 are read, so the gradient of the others is 0.
  const resize_case cases[] = {
      {"2 to 4", 1, false, vector, {2}, {4}, {0, 4}, {0, 1, 3, 4}, {1 + 1.5f + 0.75f, 0.5f + 2.25f + 4}},
      {"aligned", 1, true, vector, {2}, {3}, {0, 4}, {0, 2, 4}, {2, 4}},
      {"4 to 2", 1, false, vector, {4}, {2}, {0, 2, 4, 6}, {1, 5}, {0.5f, 0.5f, 1, 1}},
      {"to a single one", 1, true, vector, {4}, {1}, {5, 2, 4, 6}, {5}, {1, 0, 0, 0}},
      {"nearest", 0, false, last, {2, 1}, {4, 2}, {3, 5}, {3, 3, 5, 5, 3, 3, 5, 5}, {1 + 2 + 5 + 6, 3 + 4 + 7 + 8}},
      {"columns shrink",
       0,
       false,
       first,
       {2, 4},
       {2, 2},
       {1, 2, 3, 4, 5, 6, 7, 8},
       {1, 3, 5, 7},
       {1, 0, 2, 0, 3, 0, 4, 0}},
      {"as it is", 1, false, last, {2, 2}, {2, 2}, {1, 2, 3, 4}, {1, 2, 3, 4}, {1, 2, 3, 4}},
  };
  for (const resize_case& c : cases) {
    SCOPED_TRACE(c.name);
    const resize_layer_parameters layer{c.method, tensor(c.layout, c.in), tensor(c.layout, c.out), c.aligned};
    const VELTFilter filter = VELTFilterCreateLayerResize(&layer, nullptr);
    // The 9 has to be gone afterwards: without the accumulate flag, the gradient replaces what
    // `delta` held, also where it is 0.
    std::vector<float> y(c.y.size()), g(c.y.size()), delta(c.x.size(), 9);
    ASSERT_EQ(VELTFilterApply(filter, c.x.data(), y.data()), 0);
    EXPECT_EQ(y, c.y);
    for (size_t i = 0; i < g.size(); ++i) g[i] = static_cast<float>(i + 1);
    const auto dx = tensor(c.layout, c.in, delta.data()), dy = tensor(c.layout, c.out, g.data());
    // The input and output values are null, as the gradient of a linear function doesn't depend on
    // them.
    ASSERT_EQ(VELTFilterApplyBackwardBatch(filter, 1, nullptr, 0, &dx, 0, nullptr, 0, &dy, 0, nullptr, nullptr), 0);
    EXPECT_EQ(delta, c.x_delta);
    VELTFilterDestroy(filter);
  }
}

TEST(ClassicResize, GradientsAreSlopes) {
  constexpr VELTDataLayout last = VELTDataLayout2DLastMajor, first = VELTDataLayout2DFirstMajor,
                           planes = VELTDataLayout3DLastMajor, channels_last = VELTDataLayout3DFirstMajor;
  // `methods` counts the methods tried, starting with 0. The cases with 1 change all three axes
  // and leave out linear interpolation.
  const struct { VELTDataLayout layout; std::vector<size_t> in, out; int methods; } cases[] = {
      {VELTDataLayoutVector, {5}, {20}, 2}, {last, {6, 4}, {12, 8}, 2},     {last, {3, 5}, {7, 11}, 2},
      {last, {9, 7}, {4, 2}, 2},            {first, {3, 5}, {7, 11}, 2},    {first, {9, 7}, {4, 2}, 2},
      {first, {6, 5}, {6, 3}, 2},           {planes, {4, 3, 2}, {8, 7, 2}, 2}, {planes, {2, 3, 4}, {2, 7, 9}, 2},
      {planes, {4, 3, 2}, {9, 3, 5}, 2},    {channels_last, {3, 4, 2}, {6, 5, 2}, 2}, {planes, {2, 3, 2}, {4, 5, 3}, 1},
      {planes, {3, 1, 2}, {3, 4, 2}, 2},    {planes, {16, 2, 1}, {33, 3, 2}, 1},
  };
  for (const auto& c : cases)
    for (int method = 0; method < c.methods; ++method)
      for (const uint8_t aligned : {0, 1}) {
        SCOPED_TRACE(testing::Message() << "case " << &c - cases << ", method " << method << ", aligned "
                                        << int(aligned));
        VELTNDArrayDescriptor in = tensor(c.layout, c.in), out = tensor(c.layout, c.out);
        // Two images with gaps between their rows. Strides are listed from the innermost axis on.
        const auto set_padded_strides = [&](VELTNDArrayDescriptor& d) {
          // Each stride is one more than the previous axis takes up. Sizes {6, 4} of a LastMajor
          // layout get strides 1 and 7, and the next image begins 29 elements on. Odd layouts list
          // the innermost size last, so {3, 5} gets 1 and 6, then 19.
          const size_t rank = c.in.size();
          size_t stride = 1;
          for (size_t i = 0; i < rank; ++i)
            d.stride[i] = stride, stride = stride * d.size[c.layout & 1 ? rank - 1 - i : i] + 1;
          return stride;
        };
        const size_t in_stride = set_padded_strides(in), out_stride = set_padded_strides(out);
        const resize_layer_parameters layer{method, in, out, aligned};
        const VELTFilter filter = VELTFilterCreateLayerResize(&layer, nullptr);
        ASSERT_NE(filter, nullptr);
        // Gaps in `delta` start at 0 and must stay so: changing a gap element of the input changes
        // no output, so its slope is 0. Gaps in `g` hold random values, which must not reach the
        // gradient.
        std::vector<float> g = random_values(2 * out_stride, 1), delta(2 * in_stride, 0);
        in.data = delta.data(), out.data = g.data();
        ASSERT_EQ(VELTFilterApplyBackwardBatch(filter, 2, nullptr, 0, &in, in_stride, nullptr, 0, &out, out_stride,
                                               nullptr, nullptr),
                  0);
        expect_gradients(random_values(2 * in_stride, 2), g, delta, [&](const auto& x, auto& y) {
          ASSERT_EQ(VELTFilterApplyBatch(filter, 2, x.data(), in_stride, y.data(), out_stride), 0);
        });
        VELTFilterDestroy(filter);
      }
}

// One pixel is the source of 4096 output pixels, or of 49 output pixels in each of 100 boxes. Running sums in 16 bits
// would stop growing.
TEST(ClassicResize, SumsIn16BitsKeepGrowing) {
  constexpr VELTDataType bf16 = VELTDataTypeBFloat16, half = VELTDataTypeFloat16;
  const auto typed = [](VELTDataType type, VELTDataLayout layout, std::vector<size_t> sizes, void* data) {
    VELTNDArrayDescriptor d = tensor(layout, std::move(sizes), data);
    return d.data_type = type, d;
  };
  // 0x3c00 is 1 in fp16. As all outputs have the same single source, its gradient is their number.
  // A running fp16 sum would stop at 2048, as 2049 rounds back to it. The boxes are all zeros, so
  // each of their samples falls on the only pixel.
  std::vector<uint16_t> ones(4096, 0x3c00), boxes(400);
  uint16_t delta = 0;
  const auto in = typed(half, VELTDataLayout2DLastMajor, {1, 1}, &delta),
             out = typed(half, VELTDataLayout2DLastMajor, {64, 64}, ones.data());
  const resize_layer_parameters layer{1, in, out, 0};
  const VELTFilter filter = VELTFilterCreateLayerResize(&layer, nullptr);
  ASSERT_EQ(VELTFilterApplyBackwardBatch(filter, 1, nullptr, 0, &in, 0, nullptr, 0, &out, 0, nullptr, nullptr), 0);
  EXPECT_EQ(delta, 0x6c00);                            // 4096
  VELTFilterDestroy(filter);

  // 0x3f80 is 1 in bf16, where a running sum would stop at 256. `delta` still holds the first
  // result, which the crop's gradient has to replace.
  ones.assign(4900, 0x3f80);
  const auto image = typed(bf16, VELTDataLayout4DFirstMajor, {1, 1, 1, 1}, &delta),
             regions = typed(bf16, VELTDataLayout2DFirstMajor, {100, 4}, boxes.data()),
             parts = typed(bf16, VELTDataLayout5DFirstMajor, {100, 1, 1, 7, 7}, ones.data());
  const crop_resize_parameters crop{0, 1, 0, 1, 0, 1};
  ASSERT_EQ(VELTCropResizeBackward(&crop, &image, &regions, &parts), 0);
  // From 4096 to 8192, bf16 numbers are 32 apart: 4096 + 25 * 32 = 4896.
  EXPECT_EQ(delta, 0x4599);                            // 4896, the bf16 number nearest to 4900
}

// Elements that are the source of 2^18 outputs. A running fp32 sum of so many terms has a relative error of 1e-3 or
// more.
TEST(ClassicResize, GradientsAreSumsOfVeryMany) {
  const struct { VELTDataLayout layout; std::vector<size_t> in, out; } cases[] = {
      {VELTDataLayout3DLastMajor, {1, 1, 2}, {512, 512, 2}}, {VELTDataLayout2DLastMajor, {1, 2}, {1 << 18, 2}}};
  std::vector<float> out_delta(1 << 19, 0.1f);
  for (const auto& c : cases) {
    std::vector<float> delta(2);
    auto in = tensor(c.layout, c.in, delta.data());
    const auto out = tensor(c.layout, c.out, out_delta.data());
    for (const int method : {0, 1}) {
      const resize_layer_parameters layer{method, in, out, 0};
      const VELTFilter filter = VELTFilterCreateLayerResize(&layer, nullptr);
      ASSERT_EQ(VELTFilterApplyBackwardBatch(filter, 1, nullptr, 0, &in, 0, nullptr, 0, &out, 0, nullptr, nullptr), 0);
      VELTFilterDestroy(filter);
      // Method 0 gives 2^18 * 0.1 = 26214.4. The flag set below makes method 1 add the same
      // amount, so twice that is expected. An error of 1e-3 would be 26 and exceed the tolerance
      // of 5.
      for (const float x : delta) EXPECT_NEAR(x, 26214.4 * (method + 1), 5);
      in.flags = VELTNDArrayFlagBackpropAccumulate;
    }
  }
}

TEST(ClassicResize, RefusesDeltasOfAnotherType) {
  const VELTNDArrayDescriptor side = tensor(VELTDataLayoutVector, {4});
  const resize_layer_parameters layer{1, side, side, 0};
  const VELTFilter filter = VELTFilterCreateLayerResize(&layer, nullptr);
  std::vector<float> g(4, 1), delta(4, 9);
  auto dx = tensor(VELTDataLayoutVector, {4}, delta.data()), dy = tensor(VELTDataLayoutVector, {4}, g.data());
  // Only the type of the input gradient differs from the layer's. The call must fail before it
  // writes, so `delta` keeps its 9s.
  dx.data_type = VELTDataTypeFloat16;
  LogCapture log;
  EXPECT_EQ(VELTFilterApplyBackwardBatch(filter, 1, nullptr, 0, &dx, 0, nullptr, 0, &dy, 0, nullptr, nullptr), -1);
  EXPECT_THAT(log.take(), testing::HasSubstr("input_delta must have the data type of input"));
  EXPECT_EQ(delta, std::vector<float>(4, 9));
  VELTFilterDestroy(filter);
}

TEST(ClassicResize, RefusesBothDirectionsAtOnce) {
  // One axis would double and the other halve. Creation gives null and logs how many axes go each
  // way.
  const resize_layer_parameters layer{0, tensor(VELTDataLayout2DLastMajor, {2, 4}),
                                      tensor(VELTDataLayout2DLastMajor, {4, 2}), 0};
  LogCapture log;
  EXPECT_EQ(VELTFilterCreateLayerResize(&layer, nullptr), nullptr);
  EXPECT_THAT(log.take(), testing::HasSubstr("(request 1 downsample and 1 upsample)"));
}

// The box covers rows 1 and 2 of the second image. A box whose image doesn't exist leaves its output unchanged.
TEST(CropResize, CutsAndAdds) {
  std::vector<float> x{0, 0, 0, 0, 0, 0, 1, 2, 3, 4, 5, 6}, y(8, 7), g{1, 2, 3, 4, 5, 6, 7, 8}, delta(12, 9);
  // A box is an image number, then first row, first column, last row and last column. The second
  // box asks for image 5 of 2, so its four outputs keep their 7.
  std::vector<float> boxes{1, 1, 0, 2, 1, 5, 0, 0, 1, 1};
  const crop_resize_parameters crop{0, 1, 0, 1, 0, 1};
  auto in = tensor(VELTDataLayout4DFirstMajor, {2, 1, 3, 2}, x.data()),
       out = tensor(VELTDataLayout5DFirstMajor, {2, 1, 1, 2, 2}, y.data());
  const auto regions = tensor(VELTDataLayout2DFirstMajor, {2, 5}, boxes.data());
  ASSERT_EQ(VELTCropResize(&crop, &in, &regions, &out), 0);
  EXPECT_EQ(y, (std::vector<float>{3, 4, 5, 6, 7, 7, 7, 7}));
  in.data = delta.data(), out.data = g.data();
  // The first box's gradients land in the last four elements and all others become 0. Those of the
  // second box, 5 to 8, have no image to go to and are dropped.
  ASSERT_EQ(VELTCropResizeBackward(&crop, &in, &regions, &out), 0);
  EXPECT_EQ(delta, (std::vector<float>{0, 0, 0, 0, 0, 0, 0, 0, 1, 2, 3, 4}));
  in.flags = VELTNDArrayFlagBackpropAccumulate;
  ASSERT_EQ(VELTCropResizeBackward(&crop, &in, &regions, &out), 0);
  EXPECT_EQ(delta[11], 8);
  // A box that names its image yields just one, so a second axis of 2 is refused.
  out.size[1] = 2;
  EXPECT_EQ(VELTCropResize(&crop, &in, &regions, &out), -1);
}

// Rows of eight pixels with a gap of two elements.
TEST(CropResize, LeavesGapsAlone) {
  std::vector<float> x{1, 2, 3, 4}, box{0, 0, 1, 1}, y(20, 7);
  const crop_resize_parameters crop{0, 1, 0, 1, 0, 1};
  const auto in = tensor(VELTDataLayout4DFirstMajor, {1, 1, 2, 2}, x.data()),
             regions = tensor(VELTDataLayout2DFirstMajor, {1, 4}, box.data());
  auto out = tensor(VELTDataLayout5DFirstMajor, {1, 1, 1, 2, 8}, y.data());
  // Strides go from the innermost axis outwards: pixels 1 apart, rows 10 apart for 8 pixels. The
  // outer axes have size 1.
  out.stride[0] = 1, out.stride[1] = 10, out.stride[2] = out.stride[3] = out.stride[4] = 20;
  ASSERT_EQ(VELTCropResize(&crop, &in, &regions, &out), 0);
  // The ends of each row are exact pixels of the image. Elements 8, 9, 18 and 19 lie in the gaps
  // and keep their 7.
  EXPECT_EQ((std::vector<float>{y[0], y[7], y[8], y[9], y[10], y[17], y[18], y[19]}),
            (std::vector<float>{1, 2, 7, 7, 3, 4, 7, 7}));
}

// Boxes may exceed the image, be mirrored or contain NaN.
TEST(CropResize, PadsWhatLiesOutside) {
  // Infinity as the padding value shows whether padding is kept apart: mixed into a sample with
  // any weight, even 0, it would leave infinity or NaN instead of a finite number.
  constexpr float outside = std::numeric_limits<float>::infinity(), nan = std::numeric_limits<float>::quiet_NaN();
  // Five samples are spread evenly from `begin` to `end`: -1 to 7 gives -1, 1, 3, 5, 7, of which
  // only 1 and 3 lie within the pixels 0 to 3. An infinite end leaves no sample inside, not even
  // the first.
  const struct {
    float begin, end;
    std::vector<float> y;
  } cases[] = {
      {-1, 7, {outside, 1, 3, outside, outside}},
      {3, -1, {3, 2, 1, 0, outside}},
      {0.5f, 2.5f, {0.5f, 1, 1.5f, 2, 2.5f}},
      {3, 3.5f, {3, outside, outside, outside, outside}},
      {nan, 2, std::vector<float>(5, outside)},
      {0, outside, std::vector<float>(5, outside)},
  };
  std::vector<float> x{0, 1, 2, 3};
  const crop_resize_parameters crop{0, 1, outside, 1, 0, 1};
  for (const auto& c : cases)
    for (const bool is_column : {false, true}) {
      std::vector<float> box{0, c.begin, 0, c.end}, y(5, 7);
      // The same line is laid along a row and along a column, so both axes get the same checks.
      if (is_column) box = {c.begin, 0, c.end, 0};
      const auto make_line = [=](size_t leading_axes, size_t n, VELTDataLayout layout, std::vector<float>& data) {
        std::vector<size_t> sizes(leading_axes + 2, 1);
        // The last axis for a row, the one before it for a column; all others keep size 1.
        sizes[leading_axes + !is_column] = n;
        return tensor(layout, sizes, data.data());
      };
      const auto in = make_line(2, 4, VELTDataLayout4DFirstMajor, x),
                 out = make_line(3, 5, VELTDataLayout5DFirstMajor, y),
                 regions = tensor(VELTDataLayout2DFirstMajor, {1, 4}, box.data());
      ASSERT_EQ(VELTCropResize(&crop, &in, &regions, &out), 0);
      EXPECT_EQ(y, c.y) << c.begin << " to " << c.end;
    }
}

// At this length, fp32 can't represent all positions: one behind the last element may be rounded to the last element.
// The kernel must not read the element behind it.
TEST(CropResize, EndsWithVeryLongLines) {
  // From 2^24 on, fp32 holds only even numbers. The last index, n - 1 = 2^24 + 3, rounds to n, so
  // a box at n seems to lie on the last pixel and not behind it.
  constexpr size_t n = (1 << 24) + 4;
  const std::unique_ptr<float[]> x(new float[n + 1]);
  // One element more is allocated than the image has, so a read behind its end yields a visible 2.
  x[n - 1] = 1, x[n] = 2;
  std::vector<float> box{0, n, 0, n}, y(1);
  const crop_resize_parameters crop{0, 1, 0, 1, 0, 1};
  const auto in = tensor(VELTDataLayout4DFirstMajor, {1, 1, 1, n}, x.get()),
             regions = tensor(VELTDataLayout2DFirstMajor, {1, 4}, box.data()),
             out = tensor(VELTDataLayout5DFirstMajor, {1, 1, 1, 1, 1}, y.data());
  ASSERT_EQ(VELTCropResize(&crop, &in, &regions, &out), 0);
  EXPECT_EQ(y[0], 1);
}

TEST(CropResize, GradientsAreSlopes) {
  // The number of the image, then corners, or a centre and sizes. The boxes exceed the image.
  std::vector<float> boxes{1, 0.5f, 0.25f, 2.5f, 3.75f, 0, 1, 2, 3, 2, 1, -1, 1, 2, 5}, all_images;
  // Drops the image number, leaving four numbers per box. Without it, each box is applied to both
  // images.
  for (size_t i = 0; i < boxes.size(); ++i)
    if (i % 5 != 0) all_images.push_back(boxes[i]);
  for (uint32_t mode = 0; mode < 40; ++mode) {
    // The 40 modes are 5 samplings, 4 kinds of coordinates, and boxes without and with an image
    // number: mode 27 is sampling 2, coordinates 1, with a number.
    const uint32_t sampling = mode % 5, coordinates = mode / 5 % 4;
    const bool has_items = mode >= 20;
    SCOPED_TRACE(mode);
    const crop_resize_parameters crop{coordinates == 1, coordinates == 1 ? 0.3f : 1, 0.5f, sampling, coordinates, 1};
    const size_t images = has_items ? 1 : 2;
    // The 9s have to disappear even at pixels that no box reaches, where the slope is 0.
    std::vector<float> g = random_values(3 * images * 2 * 4 * 3, 3), delta(2 * 2 * 4 * 5, 9);
    const auto regions = has_items ? tensor(VELTDataLayout2DFirstMajor, {3, 5}, boxes.data())
                                   : tensor(VELTDataLayout2DFirstMajor, {3, 4}, all_images.data());
    auto in = tensor(VELTDataLayout4DFirstMajor, {2, 2, 4, 5}, delta.data()),
         out = tensor(VELTDataLayout5DFirstMajor, {3, images, 2, 4, 3}, g.data());
    ASSERT_EQ(VELTCropResizeBackward(&crop, &in, &regions, &out), 0);
    expect_gradients(random_values(delta.size(), 4), g, delta, [&](auto& x, auto& y) {
      in.data = x.data(), out.data = y.data();
      ASSERT_EQ(VELTCropResize(&crop, &in, &regions, &out), 0);
    });
  }
}

// More planes of 4 KB than the kernel adds to at a time.
TEST(CropResize, AddsToAllPlanes) {
  // The box is a single point at (0, 0), so plane i gets g[i] in its first element, 32 * 32 = 1024
  // elements after that of the plane before.
  std::vector<float> g{1, 2, 3, 4, 5, 6, 7, 8, 9}, delta(9 * 1024), box(4);
  const auto in = tensor(VELTDataLayout4DFirstMajor, {1, 9, 32, 32}, delta.data()),
             regions = tensor(VELTDataLayout2DFirstMajor, {1, 4}, box.data()),
             out = tensor(VELTDataLayout5DFirstMajor, {1, 1, 9, 1, 1}, g.data());
  const crop_resize_parameters crop{0, 1, 0, 1, 0, 1};
  ASSERT_EQ(VELTCropResizeBackward(&crop, &in, &regions, &out), 0);
  for (size_t i = 0; i < g.size(); ++i) EXPECT_EQ(delta[1024 * i], g[i]);
}

// Two interleaved channels of three pixels. The box covers the last two pixels.
TEST(CropResize, AddsToPixelsIn16Bits) {
  // In bf16 these are the gradients 1, 2, 3, 4 and a box from column 1 to column 2 of row 0.
  std::vector<uint16_t> g{0x3f80, 0x4000, 0x4040, 0x4080}, box{0, 0x3f80, 0, 0x4000}, delta(6, 9);
  const auto typed = [](VELTDataLayout layout, std::vector<size_t> sizes, std::vector<uint16_t>& data) {
    VELTNDArrayDescriptor d = tensor(layout, std::move(sizes), data.data());
    return d.data_type = VELTDataTypeBFloat16, d;
  };
  auto in = typed(VELTDataLayout4DFirstMajor, {1, 2, 1, 3}, delta);
  // Channels are 1 apart and columns 2, which interleaves the channels. The gradient comes channel
  // by channel, so g[0] and g[2] meet in the middle pixel.
  in.stride[0] = 2, in.stride[1] = 6, in.stride[2] = 1, in.stride[3] = 6;
  const auto regions = typed(VELTDataLayout2DFirstMajor, {1, 4}, box),
             out = typed(VELTDataLayout5DFirstMajor, {1, 1, 2, 1, 2}, g);
  const crop_resize_parameters crop{0, 1, 0, 1, 0, 1};
  ASSERT_EQ(VELTCropResizeBackward(&crop, &in, &regions, &out), 0);
  EXPECT_EQ(delta, (std::vector<uint16_t>{0, 0, g[0], g[2], g[1], g[3]}));
}

// The second transform moves the image by half of its width. The last column is repeated.
TEST(AffineGridSample, RepeatsTheBorder) {
  // The third number of each row of a transform is its shift. As -1 to 1 spans the two steps
  // between three columns, a shift of 1 is one pixel. The first row {1, 2, 3} becomes {2, 3, 3}.
  std::vector<float> x{1, 2, 3, 4, 5, 6}, t{1, 0, 0, 0, 1, 0, 1, 0, 1, 0, 1, 0}, y(12);
  const affine_grid_sample_parameters sampling{1, 1};
  const auto in = tensor(VELTDataLayout4DFirstMajor, {1, 1, 2, 3}, x.data()),
             out = tensor(VELTDataLayout4DFirstMajor, {2, 1, 2, 3}, y.data()),
             transform = tensor(VELTDataLayout2DFirstMajor, {2, 6}, t.data());
  ASSERT_EQ(VELTAffineGridSample(&sampling, &in, &transform, &out, nullptr), 0);
  EXPECT_EQ(y, (std::vector<float>{1, 2, 3, 4, 5, 6, 2, 3, 3, 5, 6, 6}));
}

}  // namespace
}  // namespace velt::test
