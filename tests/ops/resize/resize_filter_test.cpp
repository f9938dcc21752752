// Classic resize layers and crops, with their gradients.
#include "tests/support/messages.h"

#include <gmock/gmock.h>
#include <velt/velt.h>

#include <vector>

namespace velt::test {
namespace {

// The descriptor starts out zeroed, so strides and flags stay 0. Without `data` it describes a
// shape alone, which is what creating a layer takes. The sizes are copied unchecked, so there must
// be no more than `size` has room for.
VELTNDArrayDescriptor tensor(VELTDataLayout layout, std::vector<size_t> sizes, void* data = nullptr) {
  VELTNDArrayDescriptor d{};
  d.layout = layout, d.data_type = VELTDataTypeFloat32, d.data = data;
  std::copy(sizes.begin(), sizes.end(), d.size);
  return d;
}

struct resize_case {
  const char* name;
  int method;
  bool aligned;
  VELTDataLayout layout;
  std::vector<size_t> in, out;
  std::vector<float> x, y, x_delta;                    // the gradient of 1, 2, 3, ...
};

TEST(ClassicResize, GoesBothWays) {
  constexpr VELTDataLayout vector = VELTDataLayoutVector, last = VELTDataLayout2DLastMajor,
                           first = VELTDataLayout2DFirstMajor;
  // In "2 to 4" the outputs lie at -0.25, 0.25, 0.75 and 1.25, limited to 0 and 1, so {0, 4} gives
  // 0, 1, 3, 4. Backwards, each output's gradient goes to its sources with the same weights: the
  // first input gets 1 + 2 * 0.75 + 3 * 0.25.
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
    // `delta` starts at 9 to show that the gradient replaces what was there, also with the zeros
    // of columns that no output reads.
    std::vector<float> y(c.y.size()), g(c.y.size()), delta(c.x.size(), 9);
    ASSERT_EQ(VELTFilterApply(filter, c.x.data(), y.data()), 0);
    EXPECT_EQ(y, c.y);
    for (size_t i = 0; i < g.size(); ++i) g[i] = static_cast<float>(i + 1);
    const auto dx = tensor(c.layout, c.in, delta.data()), dy = tensor(c.layout, c.out, g.data());
    ASSERT_EQ(VELTFilterApplyBackwardBatch(filter, 1, nullptr, 0, &dx, 0, nullptr, 0, &dy, 0, nullptr, nullptr), 0);
    EXPECT_EQ(delta, c.x_delta);
    VELTFilterDestroy(filter);
  }
}

TEST(ClassicResize, RefusesBothDirectionsAtOnce) {
  // The first axis grows from 2 to 4 while the second shrinks from 4 to 2.
  const resize_layer_parameters layer{0, tensor(VELTDataLayout2DLastMajor, {2, 4}),
                                      tensor(VELTDataLayout2DLastMajor, {4, 2}), 0};
  LogCapture log;
  EXPECT_EQ(VELTFilterCreateLayerResize(&layer, nullptr), nullptr);
  EXPECT_THAT(log.take(), testing::HasSubstr("(request 1 downsample and 1 upsample)"));
}

// Rows 1 and 2 of the second image; a box of an image that isn't there leaves its part alone.
TEST(CropResize, CutsAndAdds) {
  std::vector<float> x{0, 0, 0, 0, 0, 0, 1, 2, 3, 4, 5, 6}, y(8, 7), g{1, 2, 3, 4, 5, 6, 7, 8}, delta(12, 9);
  std::vector<float> boxes{1, 1, 0, 2, 1, 5, 0, 0, 1, 1};
  const crop_resize_parameters crop{0, 1, 0, 1, 0, 1};
  auto in = tensor(VELTDataLayout4DFirstMajor, {2, 1, 3, 2}, x.data()),
       out = tensor(VELTDataLayout5DFirstMajor, {2, 1, 1, 2, 2}, y.data());
  const auto regions = tensor(VELTDataLayout2DFirstMajor, {2, 5}, boxes.data());
  ASSERT_EQ(VELTCropResize(&crop, &in, &regions, &out), 0);
  EXPECT_EQ(y, (std::vector<float>{3, 4, 5, 6, 7, 7, 7, 7}));
  // The backward pass takes the same descriptors with the roles turned round: `out` supplies the
  // gradient and `in` receives it.
  in.data = delta.data(), out.data = g.data();
  ASSERT_EQ(VELTCropResizeBackward(&crop, &in, &regions, &out), 0);
  EXPECT_EQ(delta, (std::vector<float>{0, 0, 0, 0, 0, 0, 0, 0, 1, 2, 3, 4}));
  // Now the same gradient is added: the last element goes from 4 to 8.
  in.flags = VELTNDArrayFlagBackpropAccumulate;
  ASSERT_EQ(VELTCropResizeBackward(&crop, &in, &regions, &out), 0);
  EXPECT_EQ(delta[11], 8);
  // Each of these boxes names its image and so yields one image; two in the output don't fit.
  out.size[1] = 2;
  EXPECT_EQ(VELTCropResize(&crop, &in, &regions, &out), -1);
}

// Half of the way to the right, where the last column is repeated.
TEST(AffineGridSample, RepeatsTheBorder) {
  // Each transform is two rows of three numbers, the third being the shift. Coordinates from -1 to
  // 1 span the two steps between three columns, so a shift of 1 is one pixel: columns 1, 2 and 3
  // are wanted, and 3 becomes 2.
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
