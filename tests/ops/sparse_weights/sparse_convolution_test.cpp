/*
 * Checks convolutions with sparse weights in eight encodings, from the bytes of the encoded blocks
 * to the outputs of whole filters. Layer holds a random dense layer; encode() turns its weights
 * into one of the encodings, describe_encoded() wraps the bytes in a descriptor that replaces the
 * dense one, and apply() runs a filter with it. Results are compared with expected_output() or
 * with another run of the layer. The later tests cover the public functions that choose an
 * encoding, what is refused, and encoded bytes that were altered at random.
 */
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

// An array of any type. Elements of fp32 and fp16 arrays are accessed as floats.
struct element_array {
  // Types other than fp32 are treated as fp16 by set() and operator[], so arrays of int8 have to
  // be filled through `data`. New arrays consist of zero bytes.
  VELTDataType type;
  std::vector<std::byte> data;

  element_array(VELTDataType t, size_t n) : type(t), data(n * element_bytes(t)) {}
  size_t size() const { return data.size() / element_bytes(type); }
  void set(size_t i, float x) {
    const half fp16_value = to_half(x);
    if (type == VELTDataTypeFloat32) std::memcpy(&data[4 * i], &x, 4);
    else std::memcpy(&data[2 * i], &fp16_value, 2);
  }
  float operator[](size_t i) const {
    float x;
    half fp16_value;
    if (type == VELTDataTypeFloat32) return std::memcpy(&x, &data[4 * i], 4), x;
    return std::memcpy(&fp16_value, &data[2 * i], 2), to_float(fp16_value);
  }
};

// Convolutions here have a stride of 1, so an output is as large as the padded input less the
// reach of the window. The defaults keep the size: 10 + 1 + 1 - 1 * (3 - 1) = 10 columns. The
// window must fit into the padded image, or the unsigned results wrap around.
struct convolution_shape {
  size_t width = 10, height = 7, inputs = 5, outputs = 6, window = 3;
  size_t x_dilation = 1, y_dilation = 1, pad_left = 1, pad_right = 1, pad_top = 1, pad_bottom = 1;
  size_t out_width() const { return width + pad_left + pad_right - x_dilation * (window - 1); }
  size_t out_height() const { return height + pad_top + pad_bottom - y_dilation * (window - 1); }
  size_t weights_per_output() const { return inputs * window * window; }
};

// A convolution with random weights, of which `nonzeros_per_1000` are nonzero on average.
struct Layer {
  static constexpr size_t images = 2;
  // Has to be declared before the arrays, whose initializers compute their sizes from it.
  convolution_shape s;
  element_array w, b, x;
  conv_layer_parameters p{};

  Layer(const convolution_shape& layer_shape, VELTDataType type, size_t nonzeros_per_1000)
      : s(layer_shape), w(type, s.outputs * s.weights_per_output()), b(type, s.outputs),
        x(type, images * s.inputs * s.height * s.width) {
    std::mt19937 random(5);
    // Values are multiples of 1/700 between about -1.43 and 1.43. The fixed seed above makes each
    // run of the tests use the same layer.
    const auto random_value = [&] { return static_cast<float>(static_cast<int>(random() % 2001) - 1000) / 700; };
    for (size_t i = 0; i < w.size(); ++i)
      if (random() % 1000 < nonzeros_per_1000) w.set(i, random_value());
    for (element_array* array : {&b, &x})
      for (size_t i = 0; i < array->size(); ++i) array->set(i, random_value());
    // Sizes are listed from the one that varies fastest, so weights are ordered by output, input
    // channel, row and column. The other functions of Layer count on this order.
    p.i_desc = describe(VELTDataLayoutImageCHW, {s.width, s.height, s.inputs}, type);
    p.o_desc = describe(VELTDataLayoutImageCHW, {s.out_width(), s.out_height(), s.outputs}, type);
    p.w_desc = describe(VELTDataLayoutConvolutionWeightsOIHW, {s.window, s.window, s.inputs, s.outputs}, type);
    // Points into this object's own array. That stays right if the Layer is moved, because the
    // vector keeps its memory, but a copy would refer to the weights of the original.
    p.w_desc.data = w.data.data();
    p.bias = describe(VELTDataLayoutVector, {s.outputs}, type);
    p.bias.data = b.data.data();
    p.x_dilation = s.x_dilation, p.y_dilation = s.y_dilation;
    const size_t pads[] = {s.pad_left, s.pad_right, s.pad_top, s.pad_bottom};
    std::copy(pads, pads + 4, p.pad);
  }
  static VELTNDArrayDescriptor describe(VELTDataLayout layout, std::vector<size_t> sizes, VELTDataType type) {
    VELTNDArrayDescriptor d{};
    d.layout = layout;
    d.data_type = type;
    std::ranges::copy(sizes, d.size);
    return d;
  }

  // Returns the encoded weights, or an empty buffer if the encoder fails.
  std::vector<std::byte> encode(uint32_t kind) const {
    // Lists the nonzero weights in the order of the dense array. After each output, output_ends
    // receives the number of entries so far, so an output without weights repeats the previous
    // end.
    weight_lists lists;
    for (uint32_t o = 0, i = 0; o < s.outputs; ++o, lists.output_ends.push_back(lists.entries.size()))
      for (uint32_t c = 0; c < s.inputs; ++c)
        for (uint32_t row = 0; row < s.window; ++row)
          for (uint32_t column = 0; column < s.window; ++column, ++i)
            if (w[i] != 0) lists.entries.push_back({c, row, column, w[i]});
    // Leaves 100000 bytes more than the dense weights take. Small layers need them, since the
    // blocks begin with a header that can be larger than all their weights.
    std::vector<std::byte> encoded(w.data.size() + 100000);
    VELTNDArrayDescriptor out{};
    out.data = encoded.data();
    // The result is dereferenced unchecked, so `kind` must be one that exists, from 1 to 8.
    const convolution_encoding& encoding = *find_convolution_encoding(kind);
    sparse_convolution_traits layer = sparse_convolution_traits_of(p);
    layer.dense_bytes = encoded.size();
    const bool is_encoded = encoding.encode(encoding, layer, lists, {.out = &out});
    // The encoder returns the number of bytes in stride[0], and describe_encoded() passes it on in
    // the same place.
    encoded.resize(is_encoded ? out.stride[0] : 0);
    return encoded;
  }

  VELTNDArrayDescriptor describe_encoded(const std::vector<std::byte>& encoded) const {
    // Keeps the sizes of the dense weights and replaces only what tells how they are stored. The
    // descriptor doesn't own the bytes: `encoded` must live as long as a filter uses them.
    VELTNDArrayDescriptor d = p.w_desc;
    d.layout = VELTDataLayoutConvolutionWeightsSparse;
    d.data = const_cast<std::byte*>(encoded.data());
    d.stride[0] = encoded.size();
    return d;
  }

  // Returns an output, computed in double precision.
  double expected_output(size_t image, size_t o, size_t out_row, size_t out_column) const {
    double sum = b[o];
    // The index i advances with every weight, including those that fall on padding, so it stays in
    // step with the loops.
    for (size_t c = 0, i = o * s.weights_per_output(); c < s.inputs; ++c)
      for (size_t r = 0; r < s.window; ++r)
        for (size_t k = 0; k < s.window; ++k, ++i) {
          // Positions before the image wrap around to huge unsigned numbers. With a padding of 1,
          // row 0 - 1 becomes 2^64 - 1, so the single comparison with the height excludes the
          // padding on both sides.
          const size_t row = out_row + r * s.y_dilation - s.pad_top,
                       column = out_column + k * s.x_dilation - s.pad_left;
          if (row < s.height && column < s.width)
            sum += double{w[i]} * x[((image * s.inputs + c) * s.height + row) * s.width + column];
        }
    return sum;
  }

  // Returns the outputs for all images, or an empty vector if the layer can't be created or executed.
  static std::vector<float> apply(const conv_layer_parameters& p, const element_array& x, size_t threads = 1) {
    const filter_parameters parameters{0, threads, nullptr, nullptr};
    const std::unique_ptr<void, void (*)(void*)> filter(VELTFilterCreateLayerConvolution(&p, &parameters),
                                                        [](void* f) { VELTFilterDestroy(f); });
    // Creating the filter must succeed in all tests that call this function. Those that expect an
    // empty result rely on VELTFilterApplyBatch to refuse the layer, not on the creation.
    EXPECT_TRUE(filter);
    const size_t in_size = p.i_desc.size[0] * p.i_desc.size[1] * p.i_desc.size[2],
                 out_size = p.o_desc.size[0] * p.o_desc.size[1] * p.o_desc.size[2];
    element_array y(p.o_desc.data_type, images * out_size);
    if (!filter || VELTFilterApplyBatch(filter.get(), images, x.data.data(), in_size, y.data.data(), out_size) != 0)
      return {};
    std::vector<float> result(y.size());
    for (size_t i = 0; i < y.size(); ++i) result[i] = y[i];
    return result;
  }
};

constexpr uint32_t fp16_kinds[] = {1, 3, 5, 7}, fp32_kinds[] = {2, 4, 6, 8};

TEST(SparseConvolution, EveryEncodingComputesTheLayer) {
  // The third shape has different dilations and uneven padding: its outputs have 9 + 3 + 1 - 2 * 3
  // = 7 columns and 12 + 1 + 1 - 3 * 3 = 5 rows. The fourth has many channels and a window of a
  // single weight.
  const convolution_shape shapes[] = {
      {},
      {.width = 33, .height = 5, .inputs = 3, .outputs = 40, .pad_left = 0, .pad_bottom = 2},
      {.width = 9, .height = 12, .window = 4, .x_dilation = 2, .y_dilation = 3, .pad_left = 3},
      {.width = 3, .height = 2, .inputs = 600, .outputs = 17, .window = 1, .pad_left = 0, .pad_right = 0,
       .pad_top = 0, .pad_bottom = 0},
      {.width = 70, .height = 40, .inputs = 8, .outputs = 24}};
  for (const convolution_shape& s : shapes)
    for (const VELTDataType type : {VELTDataTypeFloat32, VELTDataTypeFloat16})
      for (const uint32_t kind : type == VELTDataTypeFloat32 ? fp32_kinds : fp16_kinds) {
        SCOPED_TRACE("kind " + std::to_string(kind) + ", width " + std::to_string(s.width));
        Layer layer(s, type, 100);
        const std::vector<std::byte> encoded = layer.encode(kind);
        ASSERT_FALSE(encoded.empty());
        conv_layer_parameters p = layer.p;
        p.w_desc = layer.describe_encoded(encoded);
        const std::vector<float> y = Layer::apply(p, layer.x);
        ASSERT_EQ(y.size(), Layer::images * s.outputs * s.out_height() * s.out_width());
        // Relative to 4 plus the size of the result, so that results near 0 are allowed an
        // absolute error: 8e-6 for fp32 and 0.016 for fp16.
        const double tolerance = type == VELTDataTypeFloat32 ? 2e-6 : 4e-3;
        for (size_t i = 0; i < y.size(); ++i) {
          // Takes the index apart from the fastest dimension on. With the default shape, output
          // 500 is in row 50 of all rows and so in plane 50 / 7 = 7, which is output channel 1 of
          // image 1, at row 1 and column 0.
          const size_t row = i / s.out_width(), plane = row / s.out_height();
          const double expected =
              layer.expected_output(plane / s.outputs, plane % s.outputs, row % s.out_height(), i % s.out_width());
          ASSERT_NEAR(y[i], expected, tolerance * (4 + std::abs(expected))) << i;
        }
        // Eight threads must give the very same bits as one.
        EXPECT_EQ(Layer::apply(p, layer.x, 8), y);
        // The first two encodings support only the image size that they were made for.
        p.i_desc.size[0] += 1, p.o_desc.size[0] += 1;
        // Its zeros don't matter, since only success or failure is checked.
        element_array wider_input(type, Layer::images * s.inputs * s.height * (s.width + 1));
        EXPECT_EQ(Layer::apply(p, wider_input).empty(), kind <= 2) << "made for one size";
      }
}

TEST(SparseConvolution, TypesOfImagesAreConverted) {
  for (const uint32_t kind : {1, 4, 5, 8}) {
    const VELTDataType weight_type = kind % 4 == 1 ? VELTDataTypeFloat16 : VELTDataTypeFloat32;
    const VELTDataType image_type = weight_type == VELTDataTypeFloat16 ? VELTDataTypeFloat32 : VELTDataTypeFloat16;
    Layer layer({}, weight_type, 100);
    const std::vector<std::byte> encoded = layer.encode(kind);
    layer.p.w_desc = layer.describe_encoded(encoded);
    element_array x(image_type, layer.x.size());
    for (size_t i = 0; i < x.size(); ++i) {
      // The image is first rounded to its new type and then written back, so both arrays hold the
      // same numbers and only the conversion inside of the filter is tested.
      x.set(i, layer.x[i]);
      layer.x.set(i, to_float(to_half(x[i])));
    }
    // Has to run before the types of the images are changed below. The bias keeps the type of the
    // weights in both runs.
    const std::vector<float> expected = Layer::apply(layer.p, layer.x);
    layer.p.i_desc.data_type = layer.p.o_desc.data_type = image_type;
    const std::vector<float> y = Layer::apply(layer.p, x);
    ASSERT_EQ(y.size(), expected.size());
    // Conversion may round the result once, at the end: outputs equal those of the unconverted
    // layer after rounding to fp16. If the weights are fp16, the expected values already are, and
    // this rounding changes nothing.
    for (size_t i = 0; i < y.size(); ++i) ASSERT_EQ(y[i], to_float(to_half(expected[i]))) << kind << " " << i;
  }
}

TEST(SparseConvolution, ImagesOfIntegersAreWhatTheyStandFor) {
  for (const uint32_t kind : {4, 5}) {
    Layer layer({}, kind == 5 ? VELTDataTypeFloat16 : VELTDataTypeFloat32, 100);
    const std::vector<std::byte> encoded = layer.encode(kind);
    layer.p.w_desc = layer.describe_encoded(encoded);
    element_array x(VELTDataTypeInt8, layer.x.size());
    for (size_t i = 0; i < x.size(); ++i) {
      const int integer = static_cast<int>(i % 11) - 5;
      // Written to the bytes directly, because set() would store an fp16 value of two bytes.
      x.data[i] = static_cast<std::byte>(integer);
      // An integer n stands for 0.5 * n + 1, so -5 to 5 become -1.5 to 3.5. Both fp16 and fp32
      // represent these exactly, which permits the comparison for equality below.
      layer.x.set(i, 0.5f * static_cast<float>(integer) + 1);
    }
    const std::vector<float> expected = Layer::apply(layer.p, layer.x);
    layer.p.i_desc.data_type = VELTDataTypeInt8, layer.p.i_desc.data_scale = 0.5f, layer.p.i_desc.data_bias = 1;
    EXPECT_EQ(Layer::apply(layer.p, x), expected) << kind;
  }
}

TEST(SparseConvolution, BiasAndActivationAreThoseOfTheDenseLayer) {
  for (const auto function : {VELTActivationFunctionSoftmax, VELTActivationFunctionPReLUPerChannel}) {
    Layer layer({}, VELTDataTypeFloat32, 100);
    const std::vector<std::byte> encoded = layer.encode(2);
    layer.p.activation = {function, 0.5f, 0, {}};
    // Takes the bias from the data of the image with a stride of 3, so that a filter that ignores
    // the stride gets other values.
    layer.p.bias.data = layer.x.data.data(), layer.p.bias.stride[0] = 3;
    // The reference, computed while the descriptor still refers to the dense weights.
    const std::vector<float> dense = Layer::apply(layer.p, layer.x);
    layer.p.w_desc = layer.describe_encoded(encoded);
    EXPECT_THAT(Layer::apply(layer.p, layer.x), testing::Pointwise(testing::FloatNear(1e-5f), dense)) << function;
  }
}

TEST(SparseConvolution, NarrowSumsAreRoundedInOrder) {
  Layer layer({.width = 1, .height = 1, .inputs = 200, .outputs = 1, .window = 1, .pad_left = 0, .pad_right = 0,
               .pad_top = 0, .pad_bottom = 0}, VELTDataTypeFloat16, 0);
  for (size_t i = 0; i < layer.x.size(); ++i) layer.x.set(i, 1);
  // Neighbouring fp16 values are 2 apart from 2048 on, so 2048 + 1 is rounded back to 2048, and so
  // is the second addition. Kinds 1 and 3 must show this rounding after each step, while kinds 5
  // and 7 must reach 2050. Had the two ones been added first, fp16 sums would give 2050 too.
  layer.w.set(3, 2048), layer.w.set(8, 1), layer.w.set(9, 1);
  layer.b.set(0, 0);
  for (const uint32_t kind : fp16_kinds) {
    const std::vector<std::byte> encoded = layer.encode(kind);
    conv_layer_parameters p = layer.p;
    p.w_desc = layer.describe_encoded(encoded);
    EXPECT_EQ(Layer::apply(p, layer.x), std::vector<float>(2, kind <= 3 ? 2048 : 2050)) << kind;
  }
}

// --- Encoded weights -----------------------------------------------------------------------------------------

template <class T> T read(const std::vector<std::byte>& encoded, size_t offset) {
  T value;
  // Asks at() for the last byte of the value and steps back to the first, so a value that doesn't
  // lie fully inside of the buffer raises an exception instead of being read.
  std::memcpy(&value, &encoded.at(offset + sizeof value - 1) + 1 - sizeof value, sizeof value);
  return value;
}

TEST(SparseConvolution, BlocksHaveTheirPlaces) {
  // Sizes follow from 1000 weights and 64 outputs. Kind 1 has 256 bytes before its values, which
  // end at 256 + 2000 = 2256; 65 ends of 2 bytes lead to 2386, and 1000 codes of 2 bytes to 4386.
  // Kinds 3 and 4 have the codes before the ends: for kind 4 these start at 256 + 4000 + 2000 =
  // 6256.
  const struct {
    uint32_t kind;
    VELTDataType type;
    size_t size, second_offset, third_offset;
  } cases[] = {{1, VELTDataTypeFloat16, 4386, 2256, 2386},
               {2, VELTDataTypeFloat32, 6386, 4256, 4386},
               {2, VELTDataTypeFloat16, 4386, 2256, 2386},
               {3, VELTDataTypeFloat16, 4386, 4256, 0},
               {4, VELTDataTypeFloat32, 6386, 6256, 0}};
  for (const auto& c : cases) {
    Layer layer({.width = 16, .height = 16, .inputs = 64, .outputs = 64}, c.type, 0);
    // Every 36th weight is the first of a window, in every fourth input channel. This gives 16
    // weights to each of the first 62 outputs. The two lines below move weights within output 0,
    // so the counts stay at 16 and 1000.
    for (size_t i = 0; i < 1000; ++i) layer.w.set(i * 36, 1);
    layer.w.set(7, 2), layer.w.set(36, 0);                  // input channel 0, row 2, column 1
    layer.w.set(9, 3), layer.w.set(72, 0);                  // input channel 1, row 0, column 0
    const std::vector<std::byte> encoded = layer.encode(c.kind);
    ASSERT_EQ(encoded.size(), c.size);
    EXPECT_EQ(read<uint32_t>(encoded, 0), c.kind);
    EXPECT_EQ(read<uint32_t>(encoded, 4), 1000);
    EXPECT_EQ(read<uint32_t>(encoded, 8), c.size);
    EXPECT_EQ(read<uint64_t>(encoded, 16), 256);
    EXPECT_EQ(read<uint64_t>(encoded, 128), c.second_offset);
    EXPECT_EQ(read<uint64_t>(encoded, 152), c.third_offset);
    EXPECT_EQ(read<uint16_t>(encoded, c.second_offset), 0);
    // The first end is the 0 before output 0, and the second is the number of entries after it.
    EXPECT_EQ(read<uint16_t>(encoded, c.second_offset + 2), 16);
    const size_t codes_offset = c.third_offset ? c.third_offset : c.second_offset - 2000;
    // Kinds 1 and 2 store distances within the padded image of 18 x 18: row 2, column 1 is at 2 *
    // 18 + 1 = 37, and the next channel starts at 324, which is 287 further. Kinds 3 and 4 store
    // the step in channels in the high byte, then the row and the column with 4 bits each: 0x21
    // and 0x100.
    EXPECT_EQ(read<uint16_t>(encoded, codes_offset + 2), c.third_offset ? 37 : 0x21);
    EXPECT_EQ(read<uint16_t>(encoded, codes_offset + 4), c.third_offset ? 287 : 0x100);
  }
}

TEST(SparseConvolution, DistantChannelsAreReachedInSteps) {
  // The step in channels has 8 bits, so an entry advances by at most 255 channels. Channel 510 is
  // reached by 255 + 255, and channel 511 needs a third entry.
  const struct { size_t channel, entries; } cases[] = {{255, 1}, {256, 2}, {510, 2}, {511, 3}};
  for (const auto& [channel, entries] : cases) {
    Layer layer({.inputs = 600, .outputs = 2, .window = 1}, VELTDataTypeFloat32, 0);
    // Output 0 stays empty. The weight belongs to output 1, whose end is the third 16-bit number
    // of the ends.
    layer.w.set(600 + channel, 1);
    const std::vector<std::byte> encoded = layer.encode(4);
    EXPECT_EQ(read<uint32_t>(encoded, 4), entries);
    EXPECT_EQ(read<uint16_t>(encoded, read<uint64_t>(encoded, 128) + 4), entries);
    // Codes follow the fp32 values, so they start 4 bytes per entry after offset 256. The first
    // code is the largest step, 255 channels, in row 0 and column 0.
    EXPECT_EQ(read<uint16_t>(encoded, 256 + 4 * entries), 0xff00) << channel;
  }
}

// Successive positions of the kernel share rows of 16 values. `counts` are the nonzero weights at the first even
// positions, `advances` the distances between the rows of successive positions, and `last_mask` has the indices of the
// last position's weights.
TEST(SparseConvolution, PositionsShareRows) {
  // In the first case of kind 5, the 5 and 6 weights share a row, but 7 more would make 18, so the
  // third position starts a new one. With 10 and 5 weights they fit, and the second position uses
  // the indices 10 to 14, or a to e in its mask.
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
  for (const auto& c : cases) {
    const bool is_half = c.kind == 5 || c.kind == 7;
    Layer layer({.inputs = 4, .outputs = 40}, is_half ? VELTDataTypeFloat16 : VELTDataTypeFloat32, 0);
    // The weight 2 * i of an output is at the i-th even position of input channel 0. The first
    // c.counts[i] outputs get one there, and the odd positions between them stay empty.
    for (size_t i = 0; i < c.counts.size(); ++i)
      for (size_t o = 0; o < c.counts[i]; ++o) layer.w.set(o * layer.s.weights_per_output() + 2 * i, 1);
    const std::vector<std::byte> encoded = layer.encode(c.kind);
    ASSERT_FALSE(encoded.empty());
    const uint64_t advances_offset = read<uint64_t>(encoded, 48), masks_offset = read<uint64_t>(encoded, 64);
    for (size_t i = 0; i < c.advances.size(); ++i)
      EXPECT_EQ(read<uint8_t>(encoded, advances_offset + 2 * i), c.advances[i]) << c.kind << " " << i;
    const size_t last_position = 2 * (c.counts.size() - 1);
    // A mask has 4 bits per output, with output 0 in the lowest, and f where an output has no
    // weight. Masks take 16 bytes per position for fp16 and 8 for fp32. The first 8 bytes, for 16
    // outputs, are compared.
    EXPECT_EQ(read<uint64_t>(encoded, masks_offset + last_position * (is_half ? 16 : 8)), c.last_mask) << c.kind;
  }
  // With 16 weights at one position for 16 neighbouring outputs, kinds 5 and 7 can't encode the
  // layer. The cases above show that 15 still work.
  Layer crowded({.inputs = 4, .outputs = 40}, VELTDataTypeFloat16, 0);
  for (size_t o = 0; o < 16; ++o) crowded.w.set(o * crowded.s.weights_per_output(), 1);
  EXPECT_TRUE(crowded.encode(5).empty());
  EXPECT_TRUE(crowded.encode(7).empty());
}

// --- Functions that encode weights ---------------------------------------------------------------------------

TEST(SparseConvolution, ChoosesAnEncoding) {
  const struct {
    VELTDataType type;
    uint32_t flags;
    // With 1, the encoded weights have to work for images of any size, which rules out kinds 1 and
    // 2.
    uint8_t options;
    size_t inputs;
    uint32_t kind;
  } cases[] = {{VELTDataTypeFloat32, 0, 0, 64, 2},
               {VELTDataTypeFloat32, 3u << 20, 1, 64, 4},
               {VELTDataTypeFloat32, 0, 0, 700, 4},              // distances exceed 16 bits
               {VELTDataTypeFloat16, 3u << 20, 0, 64, 1},
               {VELTDataTypeFloat16, 3u << 20, 1, 64, 3},
               {VELTDataTypeFloat16, 0, 0, 64, 0}};              // fp16 images require VELTFlagsNarrowSums
  for (const auto& c : cases) {
    Layer layer({.width = 30, .height = 30, .inputs = c.inputs, .outputs = 16}, c.type, 0);
    // Sets only the last weight of each output. With 64 channels it is 63 * 1024 + 66 = 64578
    // elements into the padded image of 32 x 32, which fits in 16 bits; with 700 channels it is at
    // 715842.
    for (size_t o = 0; o < 16; ++o) layer.w.set((o + 1) * layer.s.weights_per_output() - 1, 1);
    const filter_parameters parameters{c.flags, 0, nullptr, nullptr};
    VELTNDArrayDescriptor out{};
    EXPECT_EQ(VELTNDArrayConvolutionSparsify(&layer.p, &out, &c.options, 0, nullptr, 0, &parameters),
              c.kind ? 0 : -1);
    // Counts the nonzero weights, not the entries: with 700 channels, additional entries are
    // needed to reach them. The count is also set in the case that is refused.
    EXPECT_EQ(out.stride[1], 16);
    EXPECT_EQ(out.data ? *static_cast<uint32_t*>(out.data) : 0, c.kind);
    // The function allocated the block and the caller has to free it. After a refusal the pointer
    // is null, which free() accepts.
    std::free(out.data);
  }
}

TEST(SparseConvolution, TakesValuesWithPlaces) {
  Layer layer({.inputs = 16, .outputs = 16}, VELTDataTypeFloat32, 0);
  std::vector<float> values = {1, 2, 0, 3, 4};
  // Four indices per value: output, input channel, row and column. The order isn't sorted, the
  // third value is 0 and gets dropped, and the first and the last have the same place, where the
  // last one, 4, wins. Three weights are left.
  std::vector<int32_t> indices = {1, 2, 0, 1, 15, 15, 2, 2, 0, 0, 0, 0, 3, 1, 1, 1, 1, 2, 0, 1};
  VELTNDArrayDescriptor value_desc = Layer::describe(VELTDataLayoutVector, {5}, VELTDataTypeFloat32),
                        index_desc = Layer::describe(VELTDataLayoutVector, {20}, VELTDataTypeInt32), from_dense{},
                        from_coo{};
  value_desc.data = values.data(), index_desc.data = indices.data();
  const auto weight_index = [&](size_t o, size_t c, size_t y, size_t x) { return ((o * 16 + c) * 3 + y) * 3 + x; };
  layer.w.set(weight_index(1, 2, 0, 1), 4), layer.w.set(weight_index(15, 15, 2, 2), 2),
      layer.w.set(weight_index(3, 1, 1, 1), 3);
  ASSERT_EQ(VELTNDArrayConvolutionSparsify(&layer.p, &from_dense, nullptr, 0, nullptr, 0, nullptr), 0);
  ASSERT_EQ(VELTNDArrayConvolutionSparsifySparseCOO(&layer.p, &index_desc, &value_desc, &from_coo, nullptr, 0, nullptr,
                                                    0, nullptr),
            0);
  EXPECT_EQ(from_coo.stride[1], 3);
  ASSERT_EQ(from_coo.stride[0], from_dense.stride[0]);
  EXPECT_EQ(std::memcmp(from_coo.data, from_dense.data, from_dense.stride[0]), 0);
  // Resets the pointer of from_coo, which is passed once more below.
  for (void* const data : {from_dense.data, std::exchange(from_coo.data, nullptr)}) std::free(data);
  // Input channel 16 of the second value, where 15 is the last that exists.
  indices[5] = 16;
  EXPECT_EQ(VELTNDArrayConvolutionSparsifySparseCOO(&layer.p, &index_desc, &value_desc, &from_coo, nullptr, 0, nullptr,
                                                    0, nullptr),
            -1);
}

TEST(SparseConvolution, RefusesWhatDoesNotFit) {
  LogCapture log;
  Layer layer({.inputs = 16, .outputs = 16}, VELTDataTypeFloat32, 0);
  // NaN counts as nonzero. Exactly half of the 2304 weights are set, which is still accepted; the
  // one that is added below makes them the majority.
  for (size_t i = 0; i < layer.w.size() / 2; ++i) layer.w.set(2 * i, NAN);
  VELTNDArrayDescriptor out{};
  EXPECT_EQ(VELTNDArrayConvolutionSparsify(&layer.p, &out, nullptr, 0, nullptr, 0, nullptr), 0);
  EXPECT_EQ(out.stride[1], layer.w.size() / 2);
  std::free(std::exchange(out.data, nullptr));
  layer.w.set(1, 1);
  EXPECT_EQ(VELTNDArrayConvolutionSparsify(&layer.p, &out, nullptr, 0, nullptr, 0, nullptr), -1);
  EXPECT_THAT(log.take(), ::testing::HasSubstr("weights aren't sparse, most values are non zero"));
  EXPECT_EQ(out.data, nullptr);

  // The encoded weights must be smaller than the dense ones, whose size doesn't include the gaps between them.
  Layer small({.inputs = 1, .outputs = 8, .window = 1}, VELTDataTypeFloat32, 0);
  element_array strided_weights(VELTDataTypeFloat32, 8 * 100);
  for (element_array* const weights : {&small.w, &strided_weights}) {
    small.p.w_desc.data = weights->data.data();
    small.p.w_desc.stride[3] = weights->size() / 8;
    EXPECT_EQ(VELTNDArrayConvolutionSparsify(&small.p, &out, nullptr, 0, nullptr, 0, nullptr), -1);
  }

  Layer sparse({.inputs = 16, .outputs = 16}, VELTDataTypeFloat32, 50);
  // Far too small, to show that a workspace from the caller is not silently replaced by a larger
  // allocation.
  std::byte workspace[64];
  const uint8_t any_size_options = 1;
  EXPECT_EQ(VELTNDArrayConvolutionSparsify(&sparse.p, &out, &any_size_options, 0, workspace, sizeof workspace, nullptr),
            -1);
  EXPECT_THAT(log.take(), ::testing::HasSubstr("insufficient memory"));

  const std::vector<std::byte> encoded = sparse.encode(4);
  sparse.p.w_desc = sparse.describe_encoded(encoded);
  const struct {
    void (*modify)(conv_layer_parameters&);
    const char* message;
  } cases[] = {{[](auto& p) { p.groups = 2; }, "groups for Sparse Convolution is not supported"},
               {[](auto& p) { p.x_stride = 2; }, "stride > 1 for Sparse Convolution is not supported"},
               {[](auto& p) { p.o_desc.size[0] += 1; }, "failed to create forward convolution filter"},
               {[](auto& p) { p.bias.stride[0] = -size_t{2}; }, "could not allocate"},
               {[](auto& p) { p.w_desc.data = nullptr; }, "failed to create forward convolution filter"}};
  for (const auto& c : cases) {
    // A fresh copy for each case, so that changes don't add up. It shares the weights and the bias
    // with `sparse`.
    conv_layer_parameters p = sparse.p;
    c.modify(p);
    EXPECT_EQ(VELTFilterCreateLayerConvolution(&p, nullptr), nullptr);
    EXPECT_THAT(log.take(), ::testing::HasSubstr(c.message));
  }
}

// Run it with sanitizers, and with millions of mutations: see mutation.h.
TEST(SparseConvolution, AlteredBlocksDoNoHarm) {
  // Layer and bytes stay together because the layer's descriptors point into its arrays. Moving a
  // sample into the vector, or within it when it grows, keeps them valid.
  struct sample { Layer layer; std::vector<std::byte> encoded; };
  std::vector<sample> samples;
  for (uint32_t kind = 1; kind <= 8; ++kind) {
    samples.push_back(
        {Layer({.inputs = 4, .outputs = 18}, kind % 2 ? VELTDataTypeFloat16 : VELTDataTypeFloat32, 150), {}});
    samples.back().encoded = samples.back().layer.encode(kind);
  }
  LogCapture log;
  Mutator mutate;
  size_t success_count = 0;
  const size_t budget = mutation_budget(4000);
  for (size_t round = 0; round < budget; ++round) {
    sample& s = samples[round % samples.size()];
    // Alterations start from the intact bytes in each round and don't accumulate.
    std::vector<std::byte> encoded = s.encoded;
    mutate.words(encoded, 320);
    // Callers have to provide as many bytes as the header states.
    const auto encoded_size = read<uint32_t>(encoded, 8);
    if (encoded_size > encoded.size()) continue;
    // Keeps at least 12 bytes, so that the size at offset 8, which was just read, stays part of
    // the buffer even if it states less.
    encoded.resize(std::max<size_t>(encoded_size, 12));
    // Gives back the spare capacity, so that sanitizers notice a read past the stated size.
    encoded.shrink_to_fit();
    conv_layer_parameters p = s.layer.p;
    p.w_desc = s.layer.describe_encoded(encoded);
    // Both outcomes are fine for a single round: altered blocks may be computed or refused.
    success_count += !Layer::apply(p, s.layer.x).empty();
    log.take();
  }
  // More than 1 in 20 rounds must get through, 200 of 4000, or the test would exercise little
  // besides the refusals. Skipped rounds count as failures here.
  EXPECT_GT(success_count, budget / 20);
}

}  // namespace
}  // namespace velt::test
