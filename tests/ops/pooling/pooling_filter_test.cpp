// Classic pools: places of maxima, layouts with gaps, and gradients.
#include "foundation/element.h"
#include "foundation/memory.h"
#include "ops/pooling/functions.h"
#include "tests/support/messages.h"
#include "tests/support/page_end.h"

#include <gmock/gmock.h>
#include <velt/velt.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <memory>
#include <random>
#include <vector>

namespace velt::test {
namespace {

VELTNDArrayDescriptor image(size_t width, size_t height, size_t channels, VELTDataType type = VELTDataTypeFloat32) {
  VELTNDArrayDescriptor d{};
  d.layout = VELTDataLayoutImageCHW, d.data_type = type;
  d.size[0] = width, d.size[1] = height, d.size[2] = channels;
  return d;
}
VELTNDArrayDescriptor with(VELTNDArrayDescriptor d, void* data) { return d.data = data, d; }

pooling_layer_parameters layer(VELTPoolingFunction function, size_t in, size_t out, size_t channels, size_t window,
                               size_t step, size_t padding = 0) {
  pooling_layer_parameters l{};
  l.i_desc = image(in, in, channels), l.o_desc = image(out, out, channels);
  l.pooling_function = function;
  l.kernel_width = l.kernel_height = window, l.stride_x = l.stride_y = step, l.padding_x = l.padding_y = padding;
  return l;
}

// All that compute results from images alone.
std::vector<VELTPoolingFunction> functions_of_images() {
  std::vector<VELTPoolingFunction> codes;
  for (const pooling_function& row : pooling_functions)
    if (row.kernel) codes.push_back(row.code);
  return codes;
}

TEST(ClassicPooling, PutsMaximaBack) {
  const std::vector<float> x{1, 5, 5, 2, 0, 3, -1, -2, 7, 4, 4, 8, 6, 9, 1, 0};
  std::vector<float> maxima(4), back(16, 9);
  std::vector<uint32_t> places(4);
  const auto max = layer(VELTPoolingFunctionMax, 4, 2, 1, 2, 2), unmax = layer(VELTPoolingFunctionUnMax, 2, 4, 1, 2, 2);
  const VELTFilter down = VELTFilterCreateLayerPooling(&max, nullptr),
                   up = VELTFilterCreateLayerPooling(&unmax, nullptr);
  ASSERT_EQ(VELTPoolingFilterApplyBatchEx(down, 1, x.data(), 0, maxima.data(), 0, VELTDataTypeUInt32, places.data(), 0),
            0);
  EXPECT_EQ(maxima, (std::vector<float>{5, 5, 9, 8}));
  EXPECT_EQ(places, (std::vector<uint32_t>{1, 2, 13, 11}));
  places[3] = 1000;                                   // nowhere
  ASSERT_EQ(
      VELTPoolingFilterApplyBatchEx(up, 1, maxima.data(), 0, back.data(), 0, VELTDataTypeUInt32, places.data(), 0), 0);
  EXPECT_EQ(back, (std::vector<float>{0, 5, 5, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 9, 0, 0}));
  LogCapture log;
  EXPECT_EQ(VELTFilterApply(up, maxima.data(), back.data()), -1);
  EXPECT_EQ(log.take(), "VELT Pooling UnMax: indices array is NULL");
  VELTFilterDestroy(down);
  VELTFilterDestroy(up);
}

// Whether places are asked for or not.
TEST(ClassicPooling, MaximaLeaveOutNaNs) {
  const auto l = layer(VELTPoolingFunctionMax, 3, 2, 1, 2, 1);
  const VELTFilter filter = VELTFilterCreateLayerPooling(&l, nullptr);
  const float nan = std::nanf("");
  const std::vector<float> x{1, nan, 3, nan, nan, 2, 4, nan, nan}, maxima{1, 3, 4, 2};
  std::vector<float> y(4), with_places(4);
  std::vector<uint32_t> places(4);
  ASSERT_EQ(VELTFilterApply(filter, x.data(), y.data()), 0);
  ASSERT_EQ(VELTPoolingFilterApplyBatchEx(filter, 1, x.data(), 0, with_places.data(), 0, VELTDataTypeUInt32,
                                          places.data(), 0), 0);
  EXPECT_EQ(y, maxima);
  EXPECT_EQ(with_places, maxima);
  EXPECT_EQ(places, (std::vector<uint32_t>{0, 2, 6, 5}));
  VELTFilterDestroy(filter);
}

// Windows that lie in the padding have no maximum, and their gradients go nowhere.
TEST(ClassicPooling, PaddingAloneHasNoPlace) {
  const auto l = layer(VELTPoolingFunctionMax, 1, 3, 1, 1, 1, 1);
  const VELTFilter filter = VELTFilterCreateLayerPooling(&l, nullptr);
  const std::vector<float> x{5};
  std::vector<float> y(9), dy(9, 1), dx(1);
  std::vector<uint32_t> places(9);
  ASSERT_EQ(VELTPoolingFilterApplyBatchEx(filter, 1, x.data(), 0, y.data(), 0, VELTDataTypeUInt32, places.data(), 0),
            0);
  EXPECT_EQ(places[4], 0);
  const auto in = with(l.i_desc, dx.data()), out = with(l.o_desc, dy.data());
  for (uint32_t* known : {places.data(), static_cast<uint32_t*>(nullptr)}) {
    ASSERT_EQ(VELTPoolingFilterApplyBackwardBatchEx(filter, 1, x.data(), 0, &in, 0, y.data(), 0, &out, 0, nullptr,
                                                    VELTDataTypeUInt32, known, 0),
              0);
    EXPECT_EQ(dx[0], 1);
  }
  VELTFilterDestroy(filter);
}

// Floats can't tell all distances beyond 2^24, and what 32 bits can't tell is refused.
TEST(ClassicPooling, FarPlacesAreExact) {
  constexpr size_t line = (1 << 23) + 1;
  auto l = layer(VELTPoolingFunctionMax, 3, 1, 1, 3, 1);
  l.i_desc.stride[0] = 1, l.i_desc.stride[1] = line, l.i_desc.stride[2] = 3 * line;
  const std::unique_ptr<float[]> x(new float[3 * line]);      // few of whose pages are touched
  for (size_t i = 0; i < 9; ++i) x[i / 3 * line + i % 3] = i == 7;
  const VELTFilter filter = VELTFilterCreateLayerPooling(&l, nullptr);
  float y = 0;
  uint32_t place = 0;
  ASSERT_EQ(VELTPoolingFilterApplyBatchEx(filter, 1, x.get(), 0, &y, 0, VELTDataTypeUInt32, &place, 0), 0);
  EXPECT_EQ(place, 2 * line + 1);
  VELTFilterDestroy(filter);

  l.i_desc.stride[1] = size_t{1} << 31, l.i_desc.stride[2] = size_t{3} << 31;
  const VELTFilter farther = VELTFilterCreateLayerPooling(&l, nullptr);
  ASSERT_NE(farther, nullptr);
  EXPECT_EQ(VELTPoolingFilterApplyBatchEx(farther, 1, x.get(), 0, &y, 0, VELTDataTypeUInt32, &place, 0), -1);
  VELTFilterDestroy(farther);
}

// Windows with more than 2^24 elements, few of which lie inside the image.
TEST(ClassicPooling, LargeWindowsHaveExactPlaces) {
  const auto l = layer(VELTPoolingFunctionMax, 3, 3, 1, 8193, 1, 4096);
  const VELTFilter filter = VELTFilterCreateLayerPooling(&l, nullptr);
  const std::vector<float> x{1, 5, 2, 0, 3, 0, 4, 0, 0};
  std::vector<float> y(9), dy(9, 1);
  std::vector<uint32_t> places(9);
  ASSERT_EQ(VELTPoolingFilterApplyBatchEx(filter, 1, x.data(), 0, y.data(), 0, VELTDataTypeUInt32, places.data(), 0),
            0);
  EXPECT_EQ(places, std::vector<uint32_t>(9, 1));
  std::vector<float> dx(9);
  const auto in = with(l.i_desc, dx.data()), out = with(l.o_desc, dy.data());
  ASSERT_EQ(VELTFilterApplyBackwardBatch(filter, 1, x.data(), 0, &in, 0, y.data(), 0, &out, 0, nullptr, nullptr), 0);
  EXPECT_EQ(dx, (std::vector<float>{0, 9, 0, 0, 0, 0, 0, 0, 0}));
  VELTFilterDestroy(filter);
}

// The last windows reach behind the image: averages divide by what they cover. Bias and activation follow; elements
// between those of the result stay as they are.
TEST(ClassicPooling, AveragesWithGapsAndActivation) {
  for (const VELTDataType type : {VELTDataTypeFloat32, VELTDataTypeFloat16, VELTDataTypeBFloat16}) {
    auto l = layer(VELTPoolingFunctionAvgI, 5, 3, 1, 2, 2);
    l.i_desc.data_type = l.o_desc.data_type = type;
    l.o_desc.stride[0] = 2, l.o_desc.stride[1] = 7, l.o_desc.stride[2] = 21;
    float bias = -4;
    l.bias.layout = VELTDataLayoutVector, l.bias.size[0] = 1, l.bias.data_type = VELTDataTypeFloat32,
    l.bias.data = &bias;
    l.activation.function = VELTActivationFunctionReLU;
    std::vector<unsigned char> x(25 * 4), y(21 * 4, 0);
    const size_t bytes = element_bytes(type);
    const auto put = [&](size_t i, float value) {
      const uint32_t bits = type == VELTDataTypeFloat32 ? std::bit_cast<uint32_t>(value)
                            : bytes == 2 && type == VELTDataTypeFloat16 ? to_half(value).bits : to_bf16(value).bits;
      std::memcpy(&x[i * bytes], &bits, bytes);
    };
    for (size_t i = 0; i < 25; ++i) put(i, static_cast<float>(i % 5 + i / 5));
    const VELTFilter filter = VELTFilterCreateLayerPooling(&l, nullptr);
    ASSERT_EQ(VELTFilterApply(filter, x.data(), y.data()), 0);
    const float expected[3][3] = {{0, 0, 0.5f}, {0, 1, 2.5f}, {0.5f, 2.5f, 4}};
    for (size_t i = 0; i < 21; ++i) {
      uint32_t bits = 0;
      std::memcpy(&bits, &y[i * bytes], bytes);
      const float found = type == VELTDataTypeFloat32   ? std::bit_cast<float>(bits)
                          : type == VELTDataTypeFloat16 ? to_float(half{uint16_t(bits)})
                                                        : to_float(bf16{uint16_t(bits)});
      EXPECT_EQ(found, i % 7 % 2 == 0 && i % 7 < 6 ? expected[i / 7][i % 7 / 2] : 0) << i;
    }
    VELTFilterDestroy(filter);
  }
}

// Averages of what lies inside the image: those that ask for it, and all of windows with a side beyond 16.
TEST(ClassicPooling, AveragesMayLeavePaddingOut) {
  const struct {
    VELTPoolingFunction function;
    size_t window;
  } cases[] = {{VELTPoolingFunctionAvgE, 3},
               {VELTPoolingFunctionAvgI, 18}};
  for (const auto& [function, window] : cases) {
    const auto l = layer(function, 5, 5, 1, window, 1, window / 2);
    const VELTFilter filter = VELTFilterCreateLayerPooling(&l, nullptr);
    const std::vector<float> x(25, 3);
    std::vector<float> y(25);
    ASSERT_EQ(VELTFilterApply(filter, x.data(), y.data()), 0);
    EXPECT_EQ(y, x) << function;
    VELTFilterDestroy(filter);
  }
}

// Windows that overlap, leave gaps, reach behind the image, lie in the padding altogether, are wider than 16 or so
// dilated that only their first element is in the image.
TEST(ClassicPooling, GradientsAreSlopesForAnyWindow) {
  const struct { size_t in, out, window, step, pads[4], dilation; } cases[] = {
      {6, 5, 2, 1, {}, 1},           {6, 2, 2, 4, {}, 1},           {5, 3, 2, 2, {}, 1}, {5, 8, 2, 1, {2, 2, 2, 2}, 1},
      {4, 3, 3, 3, {3, 2, 1, 3}, 1}, {5, 2, 18, 2, {8, 8, 8, 8}, 1}, {7, 3, 3, 1, {}, 2}, {6, 4, 4, 2, {1, 3, 3, 1}, 1},
      {9, 8, 2, 1, {}, 1},           {4, 4, 16, 1, {}, 0x7fffffff},
  };
  std::mt19937 random(5);
  for (const auto& c : cases)
    for (const VELTPoolingFunction function : functions_of_images()) {
      if (c.dilation > 1 && function != VELTPoolingFunctionMax) continue;
      SCOPED_TRACE(testing::Message() << "case " << &c - cases << ", function " << function);
      auto l = layer(function, c.in, c.out, 1, c.window, c.step);
      std::copy_n(c.pads, 4, l.pad);
      l.dilation_x = l.dilation_y = c.dilation;
      const VELTFilter filter = VELTFilterCreateLayerPooling(&l, nullptr);
      ASSERT_NE(filter, nullptr);
      PageEnd<float> g(c.out * c.out);
      std::vector<float> x(c.in * c.in), delta(x.size(), 7), up(g.size()), down(g.size());
      for (size_t i = 0; i < x.size(); ++i) x[i] = 0.1f * static_cast<float>(i) - 1.55f;
      std::ranges::shuffle(x, random);
      for (size_t i = 0; i < g.size(); ++i) g[i] = 1 + 0.1f * static_cast<float>(i);
      const auto dx = with(l.i_desc, delta.data()), dy = with(l.o_desc, g.data());
      ASSERT_EQ(VELTFilterApplyBackwardBatch(filter, 1, x.data(), 0, &dx, 0, nullptr, 0, &dy, 0, nullptr, nullptr), 0);
      for (size_t i = 0; i < x.size(); ++i) {
        const float old = x[i];
        x[i] = old + 0.01f, VELTFilterApply(filter, x.data(), up.data());
        x[i] = old - 0.01f, VELTFilterApply(filter, x.data(), down.data());
        x[i] = old;
        double slope = 0;
        for (size_t k = 0; k < g.size(); ++k)
          if (up[k] != down[k]) slope += double(g[k]) * (double(up[k]) - double(down[k])) / 0.02;
        EXPECT_NEAR(delta[i], slope, 0.005 * (1 + std::abs(slope))) << "at " << i;
      }
      VELTFilterDestroy(filter);
    }
}

// Gradients against differences, with a fused activation, on 33 channels and 2 threads.
TEST(ClassicPooling, GradientsAreSlopes) {
  constexpr size_t channels = 33, in = 5, batch = 2;
  std::mt19937 random(3);
  const auto number = [&] { return static_cast<float>(random() % 1000) * 0.004f - 2; };
  for (const VELTPoolingFunction function : functions_of_images()) {
    auto l = layer(function, in, 3, channels, 3, 2, 1);
    l.activation.function = VELTActivationFunctionTanh;
    filter_parameters two{};
    two.thread_count = 2;
    const VELTFilter filter = VELTFilterCreateLayerPooling(&l, &two);
    const size_t from = in * in * channels, to = 9 * channels;
    std::vector<float> x(batch * from), y(batch * to), g(batch * to), delta(batch * from, 7), bias(channels);
    for (float& v : x) v = number();
    for (float& v : g) v = number();
    ASSERT_EQ(VELTFilterApplyBatch(filter, batch, x.data(), from, y.data(), to), 0);
    auto dx = with(l.i_desc, delta.data()), dy = with(l.o_desc, g.data());
    VELTNDArrayDescriptor db{};
    db.layout = VELTDataLayoutVector, db.data_type = VELTDataTypeFloat32, db.data = bias.data();
    ASSERT_EQ(VELTPoolingFilterApplyBackwardBatch(filter, batch, x.data(), from, &dx, from, y.data(), to, &dy, to, &db,
                                                  nullptr, 0),
              0);
    EXPECT_EQ(db.size[0], channels);
    double last_bias = 0;
    for (size_t i = 0; i < 9; ++i)
      for (size_t b = 0; b < batch; ++b) {
        const size_t at = b * to + 32 * 9 + i;
        last_bias += double(g[at]) * (1 - double(y[at]) * double(y[at]));
      }
    EXPECT_NEAR(bias[32], last_bias, 1e-3);
    EXPECT_EQ(VELTFilterApplyBackwardBatch(filter, 0, nullptr, 0, nullptr, 0, nullptr, 0, nullptr, 0, nullptr, &db), 0);
    EXPECT_EQ(bias, std::vector<float>(channels));
    std::vector<float> up(y.size()), down(y.size());
    for (size_t i = 0; i < x.size(); i += 97) {
      const float old = x[i];
      x[i] = old + 0.002f, VELTFilterApplyBatch(filter, batch, x.data(), from, up.data(), to);
      x[i] = old - 0.002f, VELTFilterApplyBatch(filter, batch, x.data(), from, down.data(), to);
      x[i] = old;
      double slope = 0;
      for (size_t k = 0; k < y.size(); ++k) slope += double(g[k]) * (double(up[k]) - double(down[k])) / 0.004;
      EXPECT_NEAR(delta[i], slope, 0.02 * (1 + std::abs(slope))) << "function " << function << " at " << i;
    }
    VELTFilterDestroy(filter);
  }
}

// Gradients lie as their descriptors say, not as the layer's images do. Places are for maxima, and don't change theirs.
TEST(ClassicPooling, GradientsHaveStridesOfTheirOwn) {
  constexpr size_t in = 5, out = 3, channels = 2;
  std::vector<float> without_places;
  for (const VELTPoolingFunction function : {VELTPoolingFunctionMax, VELTPoolingFunctionAvgI, VELTPoolingFunctionL2})
    for (const bool has_places : {false, true}) {
      const auto l = layer(function, in, out, channels, 3, 2, 1);
      const VELTFilter filter = VELTFilterCreateLayerPooling(&l, nullptr);
      std::vector<float> x(in * in * channels), y(out * out * channels);
      std::vector<uint64_t> places(y.size());
      for (size_t i = 0; i < x.size(); ++i) x[i] = static_cast<float>(i * 7 % 11) + 1;
      ASSERT_EQ(VELTPoolingFilterApplyBatch(filter, 1, x.data(), 0, y.data(), 0, places.data(), 0), 0);
      const auto gradient = [&](size_t step, size_t more) {   // between elements, and behind each row
        std::vector<float> up(200), down(500, 7), found;
        auto dy = with(l.o_desc, up.data()), dx = with(l.i_desc, down.data());
        for (VELTNDArrayDescriptor* d : {&dy, &dx})
          d->stride[0] = step, d->stride[1] = step * d->size[0] + more, d->stride[2] = d->stride[1] * d->size[1];
        const auto at = [](const VELTNDArrayDescriptor& d, size_t i) {
          return i % d.size[0] * d.stride[0] + i / d.size[0] * d.stride[1];
        };
        for (size_t i = 0; i < y.size(); ++i) up[at(dy, i)] = static_cast<float>(i + 1);
        EXPECT_EQ(VELTPoolingFilterApplyBackwardBatch(filter, 1, x.data(), 0, &dx, 0, y.data(), 0, &dy, 0, nullptr,
                                                      has_places ? places.data() : nullptr, 0), 0);
        for (size_t i = 0; i < x.size(); ++i) found.push_back(down[at(dx, i)]);
        dx.size[0] = in - 1;
        EXPECT_EQ(VELTFilterApplyBackwardBatch(filter, 1, x.data(), 0, &dx, 0, y.data(), 0, &dy, 0, nullptr, nullptr),
                  -1);
        return found;
      };
      if (!has_places) without_places = gradient(1, 0);
      EXPECT_EQ(gradient(1, 0), without_places) << "function " << function;
      EXPECT_EQ(gradient(2, 3), without_places) << "function " << function;
      VELTFilterDestroy(filter);
    }
}

// An image of one column is computed as a line, but gives what the columns of wider ones do, to the last bit.
TEST(ClassicPooling, ColumnsAreAsInWiderImages) {
  const struct { size_t in, out, window, step, padding; } cases[] = {
      {81, 40, 3, 2, 1}, {20, 5, 4, 4, 0}, {140, 5, 19, 20, 9}};
  for (const auto& c : cases)
    for (const VELTPoolingFunction function : functions_of_images()) {
      std::vector<uint32_t> found[2];
      for (const size_t width : {1, 2}) {
        auto l = layer(function, c.in, c.out, 1, c.window, c.step);
        l.i_desc.size[0] = l.o_desc.size[0] = width;
        l.kernel_width = l.stride_x = 1, l.padding_y = c.padding;
        l.activation.function = VELTActivationFunctionTanh;
        const VELTFilter filter = VELTFilterCreateLayerPooling(&l, nullptr);
        std::vector<float> x(c.in * width), y(c.out * width), g(y.size()), delta(x.size(), -0.0f);
        for (size_t i = 0; i < x.size(); ++i) x[i] = std::sin(static_cast<float>(i / width));
        for (size_t i = 0; i < g.size(); ++i) g[i] = std::cos(static_cast<float>(i / width));
        auto dx = with(l.i_desc, delta.data()), dy = with(l.o_desc, g.data());
        dx.flags = VELTNDArrayFlagBackpropAccumulate;
        EXPECT_EQ(VELTFilterApply(filter, x.data(), y.data()), 0);
        EXPECT_EQ(VELTFilterApplyBackwardBatch(filter, 1, x.data(), 0, &dx, 0, y.data(), 0, &dy, 0, nullptr, nullptr),
                  0);
        for (const std::vector<float>& all : {y, delta})
          for (size_t i = 0; i < all.size(); i += width) found[width - 1].push_back(std::bit_cast<uint32_t>(all[i]));
        VELTFilterDestroy(filter);
      }
      EXPECT_EQ(found[0], found[1]) << "case " << &c - cases << ", function " << function;
    }
}

// One element is the largest of 169 windows.
TEST(ClassicPooling, SumsOfBf16KeepGrowing) {
  auto l = layer(VELTPoolingFunctionMax, 27, 27, 1, 13, 1, 6);
  l.i_desc.data_type = l.o_desc.data_type = VELTDataTypeBFloat16;
  const VELTFilter filter = VELTFilterCreateLayerPooling(&l, nullptr);
  std::vector<bf16> x(27 * 27, to_bf16(0)), g(x.size(), to_bf16(0.01f)), delta(x.size());
  x[13 * 27 + 13] = to_bf16(1);
  const auto dx = with(l.i_desc, delta.data()), dy = with(l.o_desc, g.data());
  ASSERT_EQ(VELTFilterApplyBackwardBatch(filter, 1, x.data(), 0, &dx, 0, nullptr, 0, &dy, 0, nullptr, nullptr), 0);
  EXPECT_EQ(to_float(delta[13 * 27 + 13]), to_float(to_bf16(169 * to_float(g[0]))));
  VELTFilterDestroy(filter);
}

// A layer in memory of the caller's claims some for gradients only when it sums bf16 in floats.
TEST(ClassicPooling, GradientsWorkWithoutScratch) {
  for (const VELTFlags wide_sums : {0u, 3u << 20}) {
    const auto l = [] {
      auto made = layer(VELTPoolingFunctionAvgI, 3, 3, 1, 3, 1, 1);
      made.i_desc.data_type = made.o_desc.data_type = VELTDataTypeBFloat16;
      return made;
    }();
    alignas(64) std::byte record[4096];
    prealloc_arena arenas[2] = {};
    arenas[0].base = record, arenas[0].capacity = sizeof(record), arenas[1].measure_only = true;
    kept_filter_parameters parameters{};
    parameters.flags = VELTFlagsPreallocatedMemory | wide_sums, parameters.thread_count = 1;
    parameters.memory_count = 2, parameters.memory = arenas;
    const VELTFilter filter = VELTFilterCreateLayerPooling(&l, &parameters);
    ASSERT_NE(filter, nullptr);
    std::vector<bf16> x(9), g(9, to_bf16(1)), delta(9, to_bf16(7));
    const auto dx = with(l.i_desc, delta.data()), dy = with(l.o_desc, g.data());
    const auto apply = [&] {
      return VELTFilterApplyBackwardBatch(filter, 1, x.data(), 0, &dx, 0, nullptr, 0, &dy, 0, nullptr, nullptr);
    };
    ASSERT_EQ(apply(), 0);
    EXPECT_EQ(arenas[1].used, wide_sums ? 16384 : 0);
    if (!wide_sums) {
      EXPECT_NEAR(to_float(delta[4]), 1, 0.02);
      continue;
    }
    EXPECT_EQ(to_float(delta[4]), 7);
    std::vector<std::byte> scratch(16384);
    arenas[1].measure_only = false, arenas[1].used = 0;
    arenas[1].base = scratch.data(), arenas[1].capacity = scratch.size();
    ASSERT_EQ(apply(), 0);
    EXPECT_EQ(to_float(delta[4]), 1);
  }
}

TEST(ClassicPooling, ReadsABiasWithGaps) {
  auto l = layer(VELTPoolingFunctionMax, 1, 1, 2, 1, 1);
  std::vector<float> bias{1, 100, 2, 100}, x{0, 0}, y(2);
  l.bias.layout = VELTDataLayoutVector, l.bias.data_type = VELTDataTypeFloat32, l.bias.size[0] = 2,
  l.bias.stride[0] = 2, l.bias.data = bias.data();
  const VELTFilter filter = VELTFilterCreateLayerPooling(&l, nullptr);
  ASSERT_EQ(VELTFilterApply(filter, x.data(), y.data()), 0);
  EXPECT_EQ(y, (std::vector<float>{1, 2}));
  VELTFilterDestroy(filter);
}

TEST(ClassicPooling, TakesImagesOfTheFirstGeneration) {
  const image_stack_descriptor in{2, 2, 2, 3, 7, VELTDataTypeFloat32, 1, 0}, out{2, 1, 2, 2, 2, in.data_type, 1, 0};
  const float x[] = {1, 2, 99, 3, -4, 99, 99, 5, 6, 99, 7, 8}, bias[] = {10, 20};
  legacy_pooling_parameters old{1, 2, 0, 0, 1, 2, 2, 2, VELTPoolingFunctionMax, {}, {}};
  old.bias = {bias, VELTDataTypeFloat32, 1, 0, nullptr};
  const VELTFilter filter = VELTFilterCreatePoolingLayer(&in, &out, &old, nullptr);
  std::vector<float> y(4);
  ASSERT_EQ(VELTFilterApply(filter, x, y.data()), 0);
  EXPECT_EQ(y, (std::vector<float>{13, 12, 27, 28}));
  VELTFilterDestroy(filter);
}

TEST(ClassicPooling, RefusesWhatDoesNotFit) {
  LogCapture log;
  const auto refuses = [&](const char* message, auto&& change) {
    auto l = layer(VELTPoolingFunctionMax, 4, 2, 3, 2, 2);
    change(l);
    EXPECT_EQ(VELTFilterCreateLayerPooling(&l, nullptr), nullptr);
    EXPECT_THAT(log.take(), testing::HasSubstr(message));
  };
  float bias[3] = {};
  refuses("channel counts", [](auto& l) { l.o_desc.size[2] = 2; });
  refuses("invalid kernel dimensions", [](auto& l) { l.kernel_width = 0; });
  refuses("output(3 x 2) is larger than input(4 x 4) with padding(0 x 0).\n stride (2 x 2)\n",
          [](auto& l) { l.o_desc.size[0] = 3; });
  refuses("unsupported activation function",
          [](auto& l) { l.activation.function = VELTActivationFunctionPReLUPerChannel; });
  refuses("wraparound", [](auto& l) { l.stride_x = ~uint64_t{0}; });
  for (const size_t values : {2, 3})                   // of no type
    refuses(values == 2 ? "fewer values" : "bias data type", [&](auto& l) {
      l.bias.layout = VELTDataLayoutVector, l.bias.size[0] = values, l.bias.data = bias;
    });
}

}  // namespace
}  // namespace velt::test
