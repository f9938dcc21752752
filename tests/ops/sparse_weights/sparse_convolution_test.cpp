#include "foundation/element.h"
#include "ops/sparse_weights/convolution_sparsify.h"
#include "tests/support/messages.h"
#include "tests/support/mutation.h"

#include <velt/filter.h>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <memory>
#include <random>
#include <vector>

namespace velt::test {
namespace {

// Elements of a type, seen as floats.
struct numbers {
  VELTDataType type;
  std::vector<std::byte> data;

  numbers(VELTDataType t, size_t n) : type(t), data(n * element_bytes(t)) {}
  size_t size() const { return data.size() / element_bytes(type); }
  void set(size_t i, float x) {
    const half narrow = to_half(x);
    if (type == VELTDataTypeFloat32) std::memcpy(&data[4 * i], &x, 4);
    else std::memcpy(&data[2 * i], &narrow, 2);
  }
  float operator[](size_t i) const {
    float x;
    half narrow;
    if (type == VELTDataTypeFloat32) return std::memcpy(&x, &data[4 * i], 4), x;
    return std::memcpy(&narrow, &data[2 * i], 2), to_float(narrow);
  }
};

struct shape {
  size_t width = 10, height = 7, inputs = 5, outputs = 6, window = 3;
  size_t x_dilation = 1, y_dilation = 1, left = 1, right = 1, top = 1, bottom = 1;
  size_t out_width() const { return width + left + right - x_dilation * (window - 1); }
  size_t out_height() const { return height + top + bottom - y_dilation * (window - 1); }
  size_t positions() const { return inputs * window * window; }
};

// A layer, of which `share` in 1000 weights are not zero.
struct Layer {
  static constexpr size_t images = 2;
  shape s;
  numbers w, b, x;
  conv_layer_parameters p{};

  Layer(const shape& of, VELTDataType type, size_t share)
      : s(of), w(type, s.outputs * s.positions()), b(type, s.outputs), x(type, images * s.inputs * s.height * s.width) {
    std::mt19937 random(5);
    const auto any = [&] { return static_cast<float>(static_cast<int>(random() % 2001) - 1000) / 700; };
    for (size_t i = 0; i < w.size(); ++i)
      if (random() % 1000 < share) w.set(i, any());
    for (numbers* each : {&b, &x})
      for (size_t i = 0; i < each->size(); ++i) each->set(i, any());
    p.i_desc = describe(VELTDataLayoutImageCHW, {s.width, s.height, s.inputs}, type);
    p.o_desc = describe(VELTDataLayoutImageCHW, {s.out_width(), s.out_height(), s.outputs}, type);
    p.w_desc = describe(VELTDataLayoutConvolutionWeightsOIHW, {s.window, s.window, s.inputs, s.outputs}, type);
    p.w_desc.data = w.data.data();
    p.bias = describe(VELTDataLayoutVector, {s.outputs}, type);
    p.bias.data = b.data.data();
    p.x_dilation = s.x_dilation, p.y_dilation = s.y_dilation;
    const size_t pads[] = {s.left, s.right, s.top, s.bottom};
    std::copy(pads, pads + 4, p.pad);
  }
  static VELTNDArrayDescriptor describe(VELTDataLayout layout, std::vector<size_t> sizes, VELTDataType type) {
    VELTNDArrayDescriptor d{};
    d.layout = layout;
    d.data_type = type;
    std::ranges::copy(sizes, d.size);
    return d;
  }

  // Empty when the encoder declines.
  std::vector<std::byte> encode(uint32_t kind) const {
    kernel_lists lists;
    for (uint32_t o = 0, i = 0; o < s.outputs; ++o, lists.ends.push_back(lists.all.size()))
      for (uint32_t c = 0; c < s.inputs; ++c)
        for (uint32_t y = 0; y < s.window; ++y)
          for (uint32_t x_ = 0; x_ < s.window; ++x_, ++i)
            if (w[i] != 0) lists.all.push_back({c, y, x_, w[i]});
    std::vector<std::byte> block(w.data.size() + 100000);
    VELTNDArrayDescriptor out{};
    out.data = block.data();
    const convolution_encoding& as = *find_convolution_encoding(kind);
    sparse_layer layer = sparse_layer_of(p);
    layer.dense_bytes = block.size();
    const bool is_there = as.encode(as, layer, lists, {.out = &out});
    block.resize(is_there ? out.stride[0] : 0);
    return block;
  }

  VELTNDArrayDescriptor with_block(const std::vector<std::byte>& block) const {
    VELTNDArrayDescriptor d = p.w_desc;
    d.layout = VELTDataLayoutConvolutionWeightsSparse;
    d.data = const_cast<std::byte*>(block.data());
    d.stride[0] = block.size();
    return d;
  }

  // In double precision.
  double output(size_t image, size_t o, size_t y, size_t x_) const {
    double sum = b[o];
    for (size_t c = 0, i = o * s.positions(); c < s.inputs; ++c)
      for (size_t r = 0; r < s.window; ++r)
        for (size_t k = 0; k < s.window; ++k, ++i) {
          const size_t row = y + r * s.y_dilation - s.top, column = x_ + k * s.x_dilation - s.left;
          if (row < s.height && column < s.width)
            sum += double{w[i]} * x[((image * s.inputs + c) * s.height + row) * s.width + column];
        }
    return sum;
  }

  // The outputs, from a buffer that was full of another value; empty when the call fails.
  static std::vector<float> run(const conv_layer_parameters& p, const numbers& x, size_t threads = 1) {
    const filter_parameters parameters{0, threads, nullptr, nullptr};
    const std::unique_ptr<void, void (*)(void*)> filter(VELTFilterCreateLayerConvolution(&p, &parameters),
                                                        [](void* f) { VELTFilterDestroy(f); });
    EXPECT_TRUE(filter);
    const size_t in = p.i_desc.size[0] * p.i_desc.size[1] * p.i_desc.size[2],
                 out = p.o_desc.size[0] * p.o_desc.size[1] * p.o_desc.size[2];
    numbers y(p.o_desc.data_type, images * out);
    if (!filter || VELTFilterApplyBatch(filter.get(), images, x.data.data(), in, y.data.data(), out) != 0) return {};
    std::vector<float> result(y.size());
    for (size_t i = 0; i < y.size(); ++i) result[i] = y[i];
    return result;
  }
};

constexpr uint32_t half_kinds[] = {1, 3, 5, 7}, float_kinds[] = {2, 4, 6, 8};

TEST(SparseConvolution, EveryEncodingComputesTheLayer) {
  const shape shapes[] = {{},
                          {.width = 33, .height = 5, .inputs = 3, .outputs = 40, .left = 0, .bottom = 2},
                          {.width = 9, .height = 12, .window = 4, .x_dilation = 2, .y_dilation = 3, .left = 3},
                          {.width = 3, .height = 2, .inputs = 600, .outputs = 17, .window = 1, .left = 0, .right = 0,
                           .top = 0, .bottom = 0},
                          {.width = 70, .height = 40, .inputs = 8, .outputs = 24}};
  for (const shape& s : shapes)
    for (const VELTDataType type : {VELTDataTypeFloat32, VELTDataTypeFloat16})
      for (const uint32_t kind : type == VELTDataTypeFloat32 ? float_kinds : half_kinds) {
        SCOPED_TRACE("kind " + std::to_string(kind) + ", width " + std::to_string(s.width));
        Layer layer(s, type, 100);
        const std::vector<std::byte> block = layer.encode(kind);
        ASSERT_FALSE(block.empty());
        conv_layer_parameters p = layer.p;
        p.w_desc = layer.with_block(block);
        const std::vector<float> y = Layer::run(p, layer.x);
        ASSERT_EQ(y.size(), Layer::images * s.outputs * s.out_height() * s.out_width());
        const double tolerance = type == VELTDataTypeFloat32 ? 2e-6 : 4e-3;
        for (size_t i = 0; i < y.size(); ++i) {
          const size_t row = i / s.out_width(), plane = row / s.out_height();
          const double expected =
              layer.output(plane / s.outputs, plane % s.outputs, row % s.out_height(), i % s.out_width());
          ASSERT_NEAR(y[i], expected, tolerance * (4 + std::abs(expected))) << i;
        }
        EXPECT_EQ(Layer::run(p, layer.x, 8), y);
        // The image is another one, and so is its type.
        p.i_desc.size[0] += 1, p.o_desc.size[0] += 1;
        numbers wider(type, Layer::images * s.inputs * s.height * (s.width + 1));
        EXPECT_EQ(Layer::run(p, wider).empty(), kind <= 2) << "made for one size";
      }
}

TEST(SparseConvolution, TypesOfImagesAreConverted) {
  for (const uint32_t kind : {1, 4, 5, 8}) {
    const VELTDataType own = kind % 4 == 1 ? VELTDataTypeFloat16 : VELTDataTypeFloat32;
    const VELTDataType other = own == VELTDataTypeFloat16 ? VELTDataTypeFloat32 : VELTDataTypeFloat16;
    Layer layer({}, own, 100);
    const std::vector<std::byte> block = layer.encode(kind);
    layer.p.w_desc = layer.with_block(block);
    numbers x(other, layer.x.size());
    for (size_t i = 0; i < x.size(); ++i) {
      x.set(i, layer.x[i]);
      layer.x.set(i, to_float(to_half(x[i])));
    }
    const std::vector<float> expected = Layer::run(layer.p, layer.x);
    layer.p.i_desc.data_type = layer.p.o_desc.data_type = other;
    const std::vector<float> y = Layer::run(layer.p, x);
    ASSERT_EQ(y.size(), expected.size());
    for (size_t i = 0; i < y.size(); ++i) ASSERT_EQ(y[i], to_float(to_half(expected[i]))) << kind << " " << i;
  }
}

TEST(SparseConvolution, ImagesOfIntegersAreWhatTheyStandFor) {
  for (const uint32_t kind : {4, 5}) {
    Layer layer({}, kind == 5 ? VELTDataTypeFloat16 : VELTDataTypeFloat32, 100);
    const std::vector<std::byte> block = layer.encode(kind);
    layer.p.w_desc = layer.with_block(block);
    numbers x(VELTDataTypeInt8, layer.x.size());
    for (size_t i = 0; i < x.size(); ++i) {
      const int whole = static_cast<int>(i % 11) - 5;
      x.data[i] = static_cast<std::byte>(whole);
      layer.x.set(i, 0.5f * static_cast<float>(whole) + 1);
    }
    const std::vector<float> expected = Layer::run(layer.p, layer.x);
    layer.p.i_desc.data_type = VELTDataTypeInt8, layer.p.i_desc.data_scale = 0.5f, layer.p.i_desc.data_bias = 1;
    EXPECT_EQ(Layer::run(layer.p, x), expected) << kind;
  }
}

TEST(SparseConvolution, BiasAndActivationAreThoseOfTheDenseLayer) {
  for (const auto function : {VELTActivationFunctionSoftmax, VELTActivationFunctionPReLUPerChannel}) {
    Layer layer({}, VELTDataTypeFloat32, 100);
    const std::vector<std::byte> block = layer.encode(2);
    layer.p.activation = {function, 0.5f, 0, {}};
    layer.p.bias.data = layer.x.data.data(), layer.p.bias.stride[0] = 3;
    const std::vector<float> dense = Layer::run(layer.p, layer.x);
    layer.p.w_desc = layer.with_block(block);
    EXPECT_THAT(Layer::run(layer.p, layer.x), testing::Pointwise(testing::FloatNear(1e-5f), dense)) << function;
  }
}

TEST(SparseConvolution, NarrowSumsAreRoundedInOrder) {
  Layer layer({.width = 1, .height = 1, .inputs = 200, .outputs = 1, .window = 1, .left = 0, .right = 0, .top = 0,
               .bottom = 0}, VELTDataTypeFloat16, 0);
  for (size_t i = 0; i < layer.x.size(); ++i) layer.x.set(i, 1);
  layer.w.set(3, 2048), layer.w.set(8, 1), layer.w.set(9, 1);
  layer.b.set(0, 0);
  for (const uint32_t kind : half_kinds) {
    const std::vector<std::byte> block = layer.encode(kind);
    conv_layer_parameters p = layer.p;
    p.w_desc = layer.with_block(block);
    EXPECT_EQ(Layer::run(p, layer.x), std::vector<float>(2, kind <= 3 ? 2048 : 2050)) << kind;
  }
}

// --- Blocks --------------------------------------------------------------------------------------------------

template <class T> T read(const std::vector<std::byte>& block, size_t offset) {
  T value;
  std::memcpy(&value, &block.at(offset + sizeof value - 1) + 1 - sizeof value, sizeof value);
  return value;
}

TEST(SparseConvolution, BlocksHaveTheirPlaces) {
  const struct {
    uint32_t kind;
    VELTDataType type;
    size_t total, second, third;
  } cases[] = {{1, VELTDataTypeFloat16, 4386, 2256, 2386},
               {2, VELTDataTypeFloat32, 6386, 4256, 4386},
               {2, VELTDataTypeFloat16, 4386, 2256, 2386},
               {3, VELTDataTypeFloat16, 4386, 4256, 0},
               {4, VELTDataTypeFloat32, 6386, 6256, 0}};
  for (const auto& each : cases) {
    Layer layer({.width = 16, .height = 16, .inputs = 64, .outputs = 64}, each.type, 0);
    for (size_t i = 0; i < 1000; ++i) layer.w.set(i * 36, 1);
    layer.w.set(7, 2), layer.w.set(36, 0);                  // input channel 0, row 2, column 1
    layer.w.set(9, 3), layer.w.set(72, 0);                  // input channel 1, row 0, column 0
    const std::vector<std::byte> block = layer.encode(each.kind);
    ASSERT_EQ(block.size(), each.total);
    EXPECT_EQ(read<uint32_t>(block, 0), each.kind);
    EXPECT_EQ(read<uint32_t>(block, 4), 1000);
    EXPECT_EQ(read<uint32_t>(block, 8), each.total);
    EXPECT_EQ(read<uint64_t>(block, 16), 256);
    EXPECT_EQ(read<uint64_t>(block, 128), each.second);
    EXPECT_EQ(read<uint64_t>(block, 152), each.third);
    EXPECT_EQ(read<uint16_t>(block, each.second), 0);
    EXPECT_EQ(read<uint16_t>(block, each.second + 2), 16);
    const size_t codes = each.third ? each.third : each.second - 2000;
    EXPECT_EQ(read<uint16_t>(block, codes + 2), each.third ? 37 : 0x21);
    EXPECT_EQ(read<uint16_t>(block, codes + 4), each.third ? 287 : 0x100);
  }
}

TEST(SparseConvolution, DistantChannelsAreReachedInSteps) {
  const struct { size_t channel, entries; } cases[] = {{255, 1}, {256, 2}, {510, 2}, {511, 3}};
  for (const auto& [channel, entries] : cases) {
    Layer layer({.inputs = 600, .outputs = 2, .window = 1}, VELTDataTypeFloat32, 0);
    layer.w.set(600 + channel, 1);
    const std::vector<std::byte> block = layer.encode(4);
    EXPECT_EQ(read<uint32_t>(block, 4), entries);
    EXPECT_EQ(read<uint16_t>(block, read<uint64_t>(block, 128) + 4), entries);
    EXPECT_EQ(read<uint16_t>(block, 256 + 4 * entries), 0xff00) << channel;
  }
}

// How many weights the first even positions have, and how far their rows lie apart.
TEST(SparseConvolution, PositionsShareRows) {
  const struct {
    uint32_t kind;
    std::vector<size_t> counts;
    std::vector<uint8_t> advances;
    uint64_t last_mask;
  } cases[] = {{5, {5, 6, 7}, {0, 0, 16}, 0xfffffffff6543210},   {5, {15, 0, 1}, {0, 0, 16}, 0xfffffffffffffff0},
               {5, {10, 5}, {0, 0}, 0xfffffffffffedcba},         {7, {5, 6, 7}, {0, 0, 16}, 0xfffffffff6543210},
               {7, {10, 5}, {0, 16}, 0xfffffffffff43210},        {7, {15, 0}, {16, 16}, ~uint64_t{0}},
               {8, {6, 8, 1}, {0, 0, 16}, 0xfffffffffffffff0},   {8, {16, 3}, {16, 16}, 0xfffffffffffff210},
               {8, {16, 16}, {16, 32}, 0xfedcba9876543210},      {6, {15}, {16}, 0xfedcba9876543210 | 0xfull << 60}};
  for (const auto& each : cases) {
    const bool is_half = each.kind == 5 || each.kind == 7;
    Layer layer({.inputs = 4, .outputs = 40}, is_half ? VELTDataTypeFloat16 : VELTDataTypeFloat32, 0);
    for (size_t i = 0; i < each.counts.size(); ++i)
      for (size_t o = 0; o < each.counts[i]; ++o) layer.w.set(o * layer.s.positions() + 2 * i, 1);
    const std::vector<std::byte> block = layer.encode(each.kind);
    ASSERT_FALSE(block.empty());
    const uint64_t advances = read<uint64_t>(block, 48), masks = read<uint64_t>(block, 64);
    for (size_t i = 0; i < each.advances.size(); ++i)
      EXPECT_EQ(read<uint8_t>(block, advances + 2 * i), each.advances[i]) << each.kind << " " << i;
    const size_t last = 2 * (each.counts.size() - 1);
    EXPECT_EQ(read<uint64_t>(block, masks + last * (is_half ? 16 : 8)), each.last_mask) << each.kind;
  }
  Layer crowded({.inputs = 4, .outputs = 40}, VELTDataTypeFloat16, 0);
  for (size_t o = 0; o < 16; ++o) crowded.w.set(o * crowded.s.positions(), 1);
  EXPECT_TRUE(crowded.encode(5).empty());
  EXPECT_TRUE(crowded.encode(7).empty());
}

// --- The calls that make blocks ------------------------------------------------------------------------------

TEST(SparseConvolution, ChoosesAnEncoding) {
  const struct {
    VELTDataType type;
    uint32_t flags;
    uint8_t options;
    size_t inputs;
    uint32_t kind;
  } cases[] = {{VELTDataTypeFloat32, 0, 0, 64, 2},
               {VELTDataTypeFloat32, 3u << 20, 1, 64, 4},
               {VELTDataTypeFloat32, 0, 0, 700, 4},              // steps would be too long
               {VELTDataTypeFloat16, 3u << 20, 0, 64, 1},
               {VELTDataTypeFloat16, 3u << 20, 1, 64, 3},
               {VELTDataTypeFloat16, 0, 0, 64, 0}};              // images of halves want narrow sums
  for (const auto& each : cases) {
    Layer layer({.width = 30, .height = 30, .inputs = each.inputs, .outputs = 16}, each.type, 0);
    for (size_t o = 0; o < 16; ++o) layer.w.set((o + 1) * layer.s.positions() - 1, 1);
    const filter_parameters parameters{each.flags, 0, nullptr, nullptr};
    VELTNDArrayDescriptor out{};
    EXPECT_EQ(VELTNDArrayConvolutionSparsify(&layer.p, &out, &each.options, 0, nullptr, 0, &parameters),
              each.kind ? 0 : -1);
    EXPECT_EQ(out.stride[1], 16);
    EXPECT_EQ(out.data ? *static_cast<uint32_t*>(out.data) : 0, each.kind);
    std::free(out.data);
  }
}

TEST(SparseConvolution, TakesValuesWithPlaces) {
  Layer layer({.inputs = 16, .outputs = 16}, VELTDataTypeFloat32, 0);
  std::vector<float> values = {1, 2, 0, 3, 4};
  std::vector<int32_t> places = {1, 2, 0, 1, 15, 15, 2, 2, 0, 0, 0, 0, 3, 1, 1, 1, 1, 2, 0, 1};
  VELTNDArrayDescriptor v = Layer::describe(VELTDataLayoutVector, {5}, VELTDataTypeFloat32),
                        i = Layer::describe(VELTDataLayoutVector, {20}, VELTDataTypeInt32), dense{}, listed{};
  v.data = values.data(), i.data = places.data();
  const auto at = [&](size_t o, size_t c, size_t y, size_t x) { return ((o * 16 + c) * 3 + y) * 3 + x; };
  layer.w.set(at(1, 2, 0, 1), 4), layer.w.set(at(15, 15, 2, 2), 2), layer.w.set(at(3, 1, 1, 1), 3);
  ASSERT_EQ(VELTNDArrayConvolutionSparsify(&layer.p, &dense, nullptr, 0, nullptr, 0, nullptr), 0);
  ASSERT_EQ(VELTNDArrayConvolutionSparsifySparseCOO(&layer.p, &i, &v, &listed, nullptr, 0, nullptr, 0, nullptr), 0);
  EXPECT_EQ(listed.stride[1], 3);
  ASSERT_EQ(listed.stride[0], dense.stride[0]);
  EXPECT_EQ(std::memcmp(listed.data, dense.data, dense.stride[0]), 0);
  for (void* const data : {dense.data, std::exchange(listed.data, nullptr)}) std::free(data);
  places[5] = 16;
  EXPECT_EQ(VELTNDArrayConvolutionSparsifySparseCOO(&layer.p, &i, &v, &listed, nullptr, 0, nullptr, 0, nullptr), -1);
}

TEST(SparseConvolution, RefusesWhatDoesNotFit) {
  LogCapture log;
  Layer layer({.inputs = 16, .outputs = 16}, VELTDataTypeFloat32, 0);
  for (size_t i = 0; i < layer.w.size() / 2; ++i) layer.w.set(2 * i, NAN);
  VELTNDArrayDescriptor out{};
  EXPECT_EQ(VELTNDArrayConvolutionSparsify(&layer.p, &out, nullptr, 0, nullptr, 0, nullptr), 0);
  EXPECT_EQ(out.stride[1], layer.w.size() / 2);
  std::free(std::exchange(out.data, nullptr));
  layer.w.set(1, 1);
  EXPECT_EQ(VELTNDArrayConvolutionSparsify(&layer.p, &out, nullptr, 0, nullptr, 0, nullptr), -1);
  EXPECT_THAT(log.take(), ::testing::HasSubstr("weights aren't sparse, most values are non zero"));
  EXPECT_EQ(out.data, nullptr);

  // Gaps between weights make no room for a block that is larger than they are.
  Layer small({.inputs = 1, .outputs = 8, .window = 1}, VELTDataTypeFloat32, 0);
  numbers apart(VELTDataTypeFloat32, 8 * 100);
  for (numbers* const weights : {&small.w, &apart}) {
    small.p.w_desc.data = weights->data.data();
    small.p.w_desc.stride[3] = weights->size() / 8;
    EXPECT_EQ(VELTNDArrayConvolutionSparsify(&small.p, &out, nullptr, 0, nullptr, 0, nullptr), -1);
  }

  Layer few({.inputs = 16, .outputs = 16}, VELTDataTypeFloat32, 50);
  std::byte workspace[64];
  const uint8_t any_size = 1;
  EXPECT_EQ(VELTNDArrayConvolutionSparsify(&few.p, &out, &any_size, 0, workspace, sizeof workspace, nullptr), -1);
  EXPECT_THAT(log.take(), ::testing::HasSubstr("insufficient memory"));

  const std::vector<std::byte> block = few.encode(4);
  few.p.w_desc = few.with_block(block);
  const struct {
    void (*change)(conv_layer_parameters&);
    const char* says;
  } cases[] = {{[](auto& p) { p.groups = 2; }, "groups for Sparse Convolution is not supported"},
               {[](auto& p) { p.x_stride = 2; }, "stride > 1 for Sparse Convolution is not supported"},
               {[](auto& p) { p.o_desc.size[0] += 1; }, "failed to create forward convolution filter"},
               {[](auto& p) { p.w_desc.data = nullptr; }, "failed to create forward convolution filter"}};
  for (const auto& each : cases) {
    conv_layer_parameters p = few.p;
    each.change(p);
    EXPECT_EQ(VELTFilterCreateLayerConvolution(&p, nullptr), nullptr);
    EXPECT_THAT(log.take(), ::testing::HasSubstr(each.says));
  }
}

// Under the sanitizers, also by the million: see mutation.h.
TEST(SparseConvolution, AlteredBlocksDoNoHarm) {
  struct sample { Layer layer; std::vector<std::byte> block; };
  std::vector<sample> samples;
  for (uint32_t kind = 1; kind <= 8; ++kind) {
    samples.push_back(
        {Layer({.inputs = 4, .outputs = 18}, kind % 2 ? VELTDataTypeFloat16 : VELTDataTypeFloat32, 150), {}});
    samples.back().block = samples.back().layer.encode(kind);
  }
  LogCapture log;
  Mutator mutate;
  size_t done = 0;
  const size_t budget = mutation_budget(4000);
  for (size_t round = 0; round < budget; ++round) {
    sample& s = samples[round % samples.size()];
    std::vector<std::byte> block = s.block;
    mutate.words(block, 320);
    // The block ends where it says: what callers give is as long as they say.
    const auto total = read<uint32_t>(block, 8);
    if (total > block.size()) continue;
    block.resize(std::max<size_t>(total, 12));
    block.shrink_to_fit();
    conv_layer_parameters p = s.layer.p;
    p.w_desc = s.layer.with_block(block);
    done += !Layer::run(p, s.layer.x).empty();
    log.take();
  }
  EXPECT_GT(done, budget / 20);
}

}  // namespace
}  // namespace velt::test
