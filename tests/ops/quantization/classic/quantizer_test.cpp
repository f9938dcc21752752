// Compares the classic quantizer with simple loops, and tests VELTDequantize, which takes pointers instead of tensors.
#include "foundation/element.h"
#include "tests/support/descriptors.h"
#include "tests/support/messages.h"

#include <gtest/gtest.h>
#include <velt/velt.h>

#include <numeric>
#include <vector>

namespace velt {
namespace {

constexpr uint32_t first_major = 0x8001;

// The number of sizes goes into the upper half of the layout, so three sizes give 0x38000. Places
// along the first size are adjacent in memory. The caller keeps the data alive.
VELTNDArrayDescriptor make_tensor(VELTDataType type, const std::vector<size_t>& sizes, const void* data) {
  VELTNDArrayDescriptor d = test::describe(type, data);
  d.layout = static_cast<VELTDataLayout>(sizes.size() << 16 | 0x8000);
  std::copy(sizes.begin(), sizes.end(), d.size);
  return d;
}
// The descriptor refers to the elements of the vector, so the vector must outlive every call that
// reads them.
VELTNDArrayDescriptor make_vector(const std::vector<float>& values) {
  VELTNDArrayDescriptor d = test::describe(VELTDataTypeFloat32, values.data());
  d.layout = VELTDataLayoutVector;
  d.size[0] = values.size();
  return d;
}

// Quantizes a padded batch and converts it back, with the scales along each axis in turn. Plain
// formulas give the expected values.
TEST(Quantizer, TakesScaleAndBiasOfEachPlace) {
  constexpr size_t batch = 3, padding = 5, n = 4 * 3 * 5, stride = n + padding;
  std::vector<float> in(batch * stride), dequantized(batch * stride);
  // 37 and 101 have no common divisor, so the inputs include all quarters from -12.5 to 12.5. The
  // largest result, 12.5 * 5 + 2 = 64.5, fits into int8.
  for (size_t i = 0; i < in.size(); ++i) in[i] = float(int(i * 37 % 101) - 50) / 4;
  for (uint32_t axis = 0; axis < 5; ++axis) {            // 3 is the batch, 4 means one scale for all
    const size_t sizes[] = {4, 3, 5, batch, 1};
    std::vector<float> scale(sizes[axis]), bias(sizes[axis]);
    for (size_t i = 0; i < scale.size(); ++i) scale[i] = float(i + 1), bias[i] = float(i) - 2;
    std::vector<int8_t> quantized(batch * stride, 99);
    quantization_layer_parameters layer{axis == 4 ? 0 : 1u << axis,
                                        VELTQuantize,
                                        make_tensor(VELTDataTypeFloat32, {4, 3, 5}, in.data()),
                                        make_tensor(VELTDataTypeInt8, {4, 3, 5}, quantized.data()),
                                        make_vector(scale),
                                        make_vector(bias)};
    ASSERT_EQ(VELTDirectApplyQuantizer(&layer, nullptr, batch, stride, stride), 0);
    // Splits an offset into coordinates, and returns the one that selects the scale. For i = 30
    // they are 2, 1 and 2, since 2 + 4 * 1 + 12 * 2 = 30. The last 0 is for the single scale.
    const auto parameter_index = [&](size_t b, size_t i) {
      const size_t coordinates[] = {i % 4, i / 4 % 3, i / 12, b, 0};
      return coordinates[axis];
    };
    for (size_t b = 0; b < batch; ++b)
      for (size_t i = 0; i < stride; ++i) {
        const size_t index = parameter_index(b, i);
        // For the padding, i / 12 is 5, one past the last scale of axis 2. The condition keeps it
        // from being read, and expects the initial 99 there.
        EXPECT_EQ(quantized[b * stride + i],
                  i < n ? round_to<int8_t>(in[b * stride + i] * scale[index] + bias[index]) : 99);
      }
    layer.function = VELTDeQuantize;
    std::swap(layer.i_desc, layer.o_desc);
    // After the swap, the output descriptor points to the inputs, which the comparison below still
    // needs.
    layer.o_desc.data = dequantized.data();
    ASSERT_EQ(VELTDirectApplyQuantizer(&layer, nullptr, batch, stride, stride), 0);
    for (size_t b = 0; b < batch; ++b)
      for (size_t i = 0; i < n; ++i) {
        const size_t index = parameter_index(b, i), offset = b * stride + i;
        EXPECT_EQ(dequantized[offset], (float(quantized[offset]) - bias[index]) / scale[index]);
        // Rounding moves a value by at most 0.5, which is 0.5 / scale after the division. Codes at
        // the ends of int8 are left out, since saturation may move them further.
        EXPECT_TRUE(std::abs(quantized[offset]) > 126 ||
                    std::abs(dequantized[offset] - in[offset]) <= 0.5001f / scale[index]);
      }
  }
}

// Planes of floats become interleaved pixels of bytes, and planes again. Rows are longer than a chunk.
TEST(Quantizer, ConvertsBetweenPlanesAndPixels) {
  constexpr size_t width = 1100, height = 2, channels = 3, n = width * height * channels;
  const std::vector<float> scale{1, 2, 0.5f}, bias{0, 3, 100};
  std::vector<float> planes(n), restored_planes(n);
  for (size_t i = 0; i < n; ++i) planes[i] = static_cast<float>(i * 37 % 83);
  std::vector<uint8_t> pixels(n);
  quantization_layer_parameters layer{1u << 2,
                                      VELTQuantize,
                                      make_tensor(VELTDataTypeFloat32, {width, height, channels}, planes.data()),
                                      make_tensor(VELTDataTypeUInt8, {width, height, channels}, pixels.data()),
                                      make_vector(scale),
                                      make_vector(bias)};
  // The steps between neighbors in a row, between rows and between channels are 3, 3300 and 1.
  // They stay with the descriptor of the pixels when it becomes the input.
  const size_t pixel_strides[] = {channels, channels * width, 1};
  std::ranges::copy(pixel_strides, layer.o_desc.stride);
  ASSERT_EQ(VELTDirectApplyQuantizer(&layer, nullptr, 1, 0, 0), 0);
  layer.function = VELTDeQuantize;
  std::swap(layer.i_desc, layer.o_desc);
  layer.o_desc.data = restored_planes.data();
  ASSERT_EQ(VELTDirectApplyQuantizer(&layer, nullptr, 1, 0, 0), 0);
  for (size_t i = 0; i < n; ++i) {
    // A plane has 2200 elements, so element 2205 is pixel 5 of channel 1. Among the interleaved
    // pixels it is at 5 * 3 + 1 = 16.
    const size_t channel = i / (width * height), pixel = i % (width * height);
    const uint8_t quantized = pixels[pixel * channels + channel];
    ASSERT_EQ(quantized, round_to<uint8_t>(planes[i] * scale[channel] + bias[channel])) << i;
    ASSERT_EQ(restored_planes[i], (static_cast<float>(quantized) - bias[channel]) / scale[channel]) << i;
  }
}

// Converts a single value. The list holds the scale and then the bias, or nothing: then both
// descriptors stay empty.
template <class To, class From>
To convert(VELTQuantizerFunction function, From value, std::vector<float> scale_and_bias = {}) {
  To result{};
  // The negated empty() counts as 1 or 0, so an empty list isn't read past its end. {0.5, 10}
  // gives the scale 0.5 and the bias 10.
  const std::vector<float> scale(scale_and_bias.begin(), scale_and_bias.begin() + !scale_and_bias.empty()),
      bias(scale_and_bias.begin() + !scale_and_bias.empty(), scale_and_bias.end());
  quantization_layer_parameters layer{0, function, make_tensor(data_type_of<From>, {1}, &value),
                                      make_tensor(data_type_of<To>, {1}, &result), {}, {}};
  if (!scale_and_bias.empty()) layer.scale = make_vector(scale), layer.bias = make_vector(bias);
  EXPECT_EQ(VELTDirectApplyQuantizer(&layer, nullptr, 1, 0, 0), 0);
  return result;
}

TEST(Quantizer, SaturatesAndKeepsWholeNumbersExact) {
  EXPECT_EQ(convert<int8_t>(VELTQuantize, 2.5f), 2);
  EXPECT_EQ(convert<int8_t>(VELTQuantize, -200.0f), -128);
  EXPECT_EQ(convert<int8_t>(VELTQuantize, NAN), 0);
  EXPECT_EQ(convert<uint8_t>(VELTQuantize, INFINITY), 255);
  EXPECT_EQ(convert<uint32_t>(VELTQuantize, 5e9f), 4294967295u);
  // 16777217 is 2^24 + 1, the first positive whole number that a float can't hold. Without a scale
  // it must come out unchanged. With the scale and bias of the next check, float precision limits
  // the result to 16777216.
  EXPECT_EQ(convert<int32_t>(VELTQuantize, int32_t{16777217}), 16777217);
  EXPECT_EQ(convert<int32_t>(VELTQuantize, int32_t{16777217}, {1, 0.5f}), 16777216);
  EXPECT_EQ(convert<uint32_t>(VELTQuantize, int32_t{-3}), 0u);
  // one of the elements has the scale 1, the other one has another
  const std::vector<int32_t> in = {16777217, 16777217};
  std::vector<int32_t> out(2);
  const std::vector<float> scale = {1, 2};
  const quantization_layer_parameters layer{1, VELTQuantize, make_tensor(VELTDataTypeInt32, {2}, in.data()),
                                            make_tensor(VELTDataTypeInt32, {2}, out.data()), make_vector(scale), {}};
  EXPECT_EQ(VELTDirectApplyQuantizer(&layer, nullptr, 1, 0, 0), 0);
  // The first element stays exact since its scale is 1. The second one is rounded to 16777216
  // before it is doubled; the exact product would be 33554434.
  EXPECT_EQ(out, (std::vector<int32_t>{16777217, 33554432}));
  EXPECT_EQ(convert<float>(VELTDeQuantize, int8_t{20}, {0.5f, 10}), 20);
  EXPECT_EQ(convert<int32_t>(VELTDeQuantize, uint32_t{4000000000}), 2147483647);
  // 1 / 0 is infinity, which saturates, and 0 / 0 in the next check is NaN, which becomes 0.
  EXPECT_EQ(convert<int32_t>(VELTDeQuantize, int8_t{1}, {0, 0}), 2147483647);
  EXPECT_EQ(convert<int32_t>(VELTDeQuantize, int8_t{0}, {0, 0}), 0);
}

TEST(Quantizer, SaysWhatItDoesNotTake) {
  std::vector<float> in(6), three(3, 1.0f);
  std::vector<int8_t> quantized(6);
  // Each case changes a copy of this layer. It must be valid by itself, or a case could fail for
  // another reason than its own.
  const quantization_layer_parameters valid_layer{1,
                                                  VELTQuantize,
                                                  make_tensor(VELTDataTypeFloat32, {3, 2}, in.data()),
                                                  make_tensor(VELTDataTypeInt8, {3, 2}, quantized.data()),
                                                  make_vector(three),
                                                  {}};
  // Two dimensions use the mask bits 1 and 2, and the batch uses 4, so 8 is too large. The mask 2
  // selects the second dimension, which has 2 places for the 3 scales.
  const struct {
    const char* message;
    void (*change)(quantization_layer_parameters&);
  } cases[] = {
      {"input layout and output layout must match", [](auto& l) { l.o_desc.layout = VELTDataLayoutVector; }},
      {"unsupported input/output layouts", [](auto& l) { l.i_desc.layout = l.o_desc.layout = 0x28001; }},
      {"input descriptor data is NULL", [](auto& l) { l.i_desc.data = nullptr; }},
      {"invalid quantizer function", [](auto& l) { l.function = 2; }},
      {"VELTQuantize function supported for the following input",
       [](auto& l) { l.i_desc.data_type = VELTDataTypeInt8; }},
      {"number of mask set bits must be lower or equal to 1", [](auto& l) { l.axis_mask = 3; }},
      {"axis_mask bits are set beyond batch dimension", [](auto& l) { l.axis_mask = 8; }},
      {"shape of input tensor and output tensor must match", [](auto& l) { l.o_desc.size[0] = 2; }},
      {"scale layout must be VELTDataLayoutVector", [](auto& l) { l.scale.layout = 0x20000; }},
      {"scale size[0]=3, expected 2", [](auto& l) { l.axis_mask = 2; }},
      {"unsupported data type", [](auto& l) { l.scale.data_type = VELTDataTypeInt64; }},
  };
  for (const auto& row : cases) {
    quantization_layer_parameters layer = valid_layer;
    row.change(layer);
    test::LogCapture log;
    EXPECT_EQ(VELTDirectApplyQuantizer(&layer, nullptr, 1, 0, 0), -1) << row.message;
    EXPECT_NE(log.take().find(row.message), std::string::npos) << row.message;
  }
  EXPECT_EQ(VELTDirectApplyQuantizer(&valid_layer, nullptr, 1, 0, 0), 0);
  EXPECT_EQ(VELTDirectApplyQuantizer(&valid_layer, nullptr, 0, 4, 4), 0);
}

TEST(Quantizer, FollowsAFullyConnectedLayer) {
  const std::vector<float> weights = {1, 2, 3, 4, 5, 6}, scale = {2, 4};
  fully_connected_layer_parameters first{make_vector({0, 0, 0}), make_vector(weights), make_vector({0, 0}), {}, {}};
  // The vectors behind these two descriptors were temporaries. Their pointers must be cleared
  // before the descriptor is copied for the second layer; the data comes with the call.
  first.i_desc.data = first.o_desc.data = nullptr;
  first.w_desc.layout = VELTDataLayoutRowMajorMatrix;
  first.w_desc.size[0] = 3, first.w_desc.size[1] = 2;
  VELTNDArrayDescriptor output = first.o_desc;
  output.data_type = VELTDataTypeInt8;
  const quantization_layer_parameters second{1, VELTQuantize, first.o_desc, output, make_vector(scale), {}};
  const fused_layer_kind kinds[] = {VELTFullyConnected, VELTQuantization};
  const void* layers[] = {&first, &second};
  VELTFilter filter = VELTFilterCreateFusedLayer(2, kinds, layers, nullptr);
  ASSERT_TRUE(filter);
  const float x[] = {1, 0, 1, 0, 1, 0};
  int8_t y[] = {0, 0, 0, 0};
  EXPECT_EQ(VELTFusedFilterApplyBatch(filter, 2, x, 3, y, 2, false), 0);
  // The input 1, 0, 1 gives 1 + 3 = 4 and 4 + 6 = 10, and the scales 2 and 4 turn them into 8 and
  // 40. The input 0, 1, 0 selects 2 and 5, which become 4 and 20.
  EXPECT_EQ(std::vector<int8_t>(y, y + 4), (std::vector<int8_t>{8, 40, 4, 20}));
  VELTFilterDestroy(filter);
}

TEST(Dequantize, DecodesPackedCodes) {
  const half lut[16] = {to_half(0.5f), to_half(-2)};
  // The first value is in the lowest bits: 0xe4 is 11 10 01 00 in binary, and gives 0, 1, 2, 3. In
  // the signed 1-bit type, a set bit means -1 and a clear one means 1.
  const struct {
    VELTDataType type;
    uint8_t byte;
    std::vector<float> values;
  } cases[] = {
      {VELTDataTypeInt1, 0x01, {-1, 1, 1, 1, 1, 1, 1, 1}}, {VELTDataTypeUInt2, 0xe4, {0, 1, 2, 3}},
      {VELTDataTypeInt2, 0xe4, {0, 1, -2, -1}},            {VELTDataTypeUInt4, 0x21, {1, 2}},
      {VELTDataTypeInt4, 0x8f, {-1, -8}},                  {VELTDataTypeInt8, 0xff, {-1}},
      {VELTDataTypeUInt8, 0xff, {255}},                    {VELTDataTypeIndexed1, 0x02, {0.5f, -2, 0.5f}},
      {VELTDataTypeIndexed4, 0x10, {0.5f, -2}},
  };
  for (const auto& row : cases)
    for (const size_t repeat_count : {1, 41}) {
      const size_t n = row.values.size() * repeat_count;
      const size_t per_byte = 8 / element_bits(row.type);
      // Repeated bytes repeat the values only if these fill a whole byte. The row with three 1-bit
      // indices leaves five bits unread, so it is tested once.
      if (repeat_count > 1 && row.values.size() != per_byte) continue;
      const std::vector<uint8_t> packed_values(repeat_count, row.byte);
      std::vector<half> out(n);
      // Here the value is multiplied by the scale 2 and the bias 1 is added, whereas
      // VELTDeQuantize subtracts the bias and divides.
      ASSERT_EQ(VELTDequantize(n, row.type, VELTDataTypeFloat16, lut, packed_values.data(), out.data(), 2, 1), 0);
      for (size_t i = 0; i < n; ++i)
        EXPECT_EQ(to_float(out[i]), row.values[i % row.values.size()] * 2 + 1) << row.type << " " << i;
    }
}

TEST(Dequantize, SaysWhatItDoesNotTake) {
  half out[8];
  const uint8_t in[8] = {};
  const auto get_message = [&](VELTDataType type, VELTDataType result_type, const void* lut, void* output) {
    test::LogCapture log;
    EXPECT_EQ(VELTDequantize(8, type, result_type, lut, in, output, 1, 0), -1);
    return log.take();
  };
  const auto contains = [](const std::string& text, const char* expected) {
    return text.find(expected) != std::string::npos;
  };
  constexpr auto fp16 = VELTDataTypeFloat16;
  EXPECT_EQ(VELTDequantize(0, 0, 0, nullptr, nullptr, nullptr, 1, 0), 0);
  EXPECT_TRUE(contains(get_message(VELTDataTypeInt8, fp16, nullptr, nullptr), "input and output can't be null"));
  EXPECT_TRUE(contains(get_message(VELTDataTypeInt8, fp16, nullptr, const_cast<uint8_t*>(in)), "in place conversion"));
  EXPECT_TRUE(contains(get_message(VELTDataTypeInt16, VELTDataTypeFloat32, nullptr, out), "only __fp16 output"));
  // The same type is refused twice: without a table because of the table, and with one because of
  // the type itself.
  EXPECT_TRUE(contains(get_message(0x80003, fp16, nullptr, out), "lut is null"));
  EXPECT_TRUE(contains(get_message(0x80003, fp16, in, out), "input type not supported"));
  EXPECT_TRUE(contains(get_message(VELTDataTypeInt16, fp16, nullptr, out), "input type not supported"));
}

}  // namespace
}  // namespace velt
