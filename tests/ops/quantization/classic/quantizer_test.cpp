// The classic quantizer against plain loops, and codes without a tensor.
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

VELTNDArrayDescriptor tensor(VELTDataType type, const std::vector<size_t>& sizes, const void* data) {
  VELTNDArrayDescriptor d = test::describe(type, data);
  d.layout = static_cast<VELTDataLayout>(sizes.size() << 16 | 0x8000);
  std::copy(sizes.begin(), sizes.end(), d.size);
  return d;
}
VELTNDArrayDescriptor vector(const std::vector<float>& values) {
  VELTNDArrayDescriptor d = test::describe(VELTDataTypeFloat32, values.data());
  d.layout = VELTDataLayoutVector;
  d.size[0] = values.size();
  return d;
}

TEST(Quantizer, TakesScaleAndBiasOfEachPlace) {
  constexpr size_t batch = 3, gap = 5, n = 4 * 3 * 5, stride = n + gap;
  std::vector<float> in(batch * stride), back(batch * stride);
  for (size_t i = 0; i < in.size(); ++i) in[i] = float(int(i * 37 % 101) - 50) / 4;
  for (uint32_t axis = 0; axis < 5; ++axis) {            // 3 is the batch, 4 none
    const size_t sizes[] = {4, 3, 5, batch, 1};
    std::vector<float> scale(sizes[axis]), bias(sizes[axis]);
    for (size_t i = 0; i < scale.size(); ++i) scale[i] = float(i + 1), bias[i] = float(i) - 2;
    std::vector<int8_t> codes(batch * stride, 99);
    quantization_layer_parameters layer{axis == 4 ? 0 : 1u << axis, VELTQuantize,
                                        tensor(VELTDataTypeFloat32, {4, 3, 5}, in.data()),
                                        tensor(VELTDataTypeInt8, {4, 3, 5}, codes.data()), vector(scale), vector(bias)};
    ASSERT_EQ(VELTDirectApplyQuantizer(&layer, nullptr, batch, stride, stride), 0);
    const auto place_of = [&](size_t b, size_t i) {
      const size_t places[] = {i % 4, i / 4 % 3, i / 12, b, 0};
      return places[axis];
    };
    for (size_t b = 0; b < batch; ++b)
      for (size_t i = 0; i < stride; ++i) {
        const size_t place = place_of(b, i);
        EXPECT_EQ(codes[b * stride + i],
                  i < n ? round_to<int8_t>(in[b * stride + i] * scale[place] + bias[place]) : 99);
      }
    layer.function = VELTDeQuantize;
    std::swap(layer.i_desc, layer.o_desc);
    layer.o_desc.data = back.data();
    ASSERT_EQ(VELTDirectApplyQuantizer(&layer, nullptr, batch, stride, stride), 0);
    for (size_t b = 0; b < batch; ++b)
      for (size_t i = 0; i < n; ++i) {
        const size_t place = place_of(b, i), at = b * stride + i;
        EXPECT_EQ(back[at], (float(codes[at]) - bias[place]) / scale[place]);
        EXPECT_TRUE(std::abs(codes[at]) > 126 || std::abs(back[at] - in[at]) <= 0.5001f / scale[place]);
      }
  }
}

template <class To, class From> To convert(VELTQuantizerFunction function, From from, std::vector<float> factors = {}) {
  To to{};
  const std::vector<float> scale(factors.begin(), factors.begin() + !factors.empty()),
      bias(factors.begin() + !factors.empty(), factors.end());
  quantization_layer_parameters layer{0,  function, tensor(data_type_of<From>, {1}, &from),
                                      tensor(data_type_of<To>, {1}, &to), {}, {}};
  if (!factors.empty()) layer.scale = vector(scale), layer.bias = vector(bias);
  EXPECT_EQ(VELTDirectApplyQuantizer(&layer, nullptr, 1, 0, 0), 0);
  return to;
}

TEST(Quantizer, SaturatesAndKeepsWholeNumbersExact) {
  EXPECT_EQ(convert<int8_t>(VELTQuantize, 2.5f), 2);
  EXPECT_EQ(convert<int8_t>(VELTQuantize, -200.0f), -128);
  EXPECT_EQ(convert<int8_t>(VELTQuantize, NAN), 0);
  EXPECT_EQ(convert<uint8_t>(VELTQuantize, INFINITY), 255);
  EXPECT_EQ(convert<uint32_t>(VELTQuantize, 5e9f), 4294967295u);
  EXPECT_EQ(convert<int32_t>(VELTQuantize, int32_t{16777217}), 16777217);
  EXPECT_EQ(convert<int32_t>(VELTQuantize, int32_t{16777217}, {1, 0.5f}), 16777216);
  EXPECT_EQ(convert<uint32_t>(VELTQuantize, int32_t{-3}), 0u);
  const std::vector<int32_t> in = {16777217, 16777217};                  // beside another that has a scale
  std::vector<int32_t> out(2);
  const std::vector<float> scale = {1, 2};
  const quantization_layer_parameters layer{1, VELTQuantize, tensor(VELTDataTypeInt32, {2}, in.data()),
                                            tensor(VELTDataTypeInt32, {2}, out.data()), vector(scale), {}};
  EXPECT_EQ(VELTDirectApplyQuantizer(&layer, nullptr, 1, 0, 0), 0);
  EXPECT_EQ(out, (std::vector<int32_t>{16777217, 33554432}));
  EXPECT_EQ(convert<float>(VELTDeQuantize, int8_t{20}, {0.5f, 10}), 20);
  EXPECT_EQ(convert<int32_t>(VELTDeQuantize, uint32_t{4000000000}), 2147483647);
  EXPECT_EQ(convert<int32_t>(VELTDeQuantize, int8_t{1}, {0, 0}), 2147483647);
  EXPECT_EQ(convert<int32_t>(VELTDeQuantize, int8_t{0}, {0, 0}), 0);
}

TEST(Quantizer, SaysWhatItDoesNotTake) {
  std::vector<float> in(6), three(3, 1.0f);
  std::vector<int8_t> codes(6);
  const quantization_layer_parameters good{1, VELTQuantize, tensor(VELTDataTypeFloat32, {3, 2}, in.data()),
                                           tensor(VELTDataTypeInt8, {3, 2}, codes.data()), vector(three), {}};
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
    quantization_layer_parameters layer = good;
    row.change(layer);
    test::LogCapture log;
    EXPECT_EQ(VELTDirectApplyQuantizer(&layer, nullptr, 1, 0, 0), -1) << row.message;
    EXPECT_NE(log.take().find(row.message), std::string::npos) << row.message;
  }
  EXPECT_EQ(VELTDirectApplyQuantizer(&good, nullptr, 1, 0, 0), 0);
  EXPECT_EQ(VELTDirectApplyQuantizer(&good, nullptr, 0, 4, 4), 0);
}

TEST(Quantizer, FollowsAFullyConnectedLayer) {
  const std::vector<float> weights = {1, 2, 3, 4, 5, 6}, scale = {2, 4};
  fully_connected_layer_parameters first{vector({0, 0, 0}), vector(weights), vector({0, 0}), {}, {}};
  first.i_desc.data = first.o_desc.data = nullptr;
  first.w_desc.layout = VELTDataLayoutRowMajorMatrix;
  first.w_desc.size[0] = 3, first.w_desc.size[1] = 2;
  VELTNDArrayDescriptor codes = first.o_desc;
  codes.data_type = VELTDataTypeInt8;
  const quantization_layer_parameters second{1, VELTQuantize, first.o_desc, codes, vector(scale), {}};
  const fused_layer_kind kinds[] = {VELTFullyConnected, VELTQuantization};
  const void* layers[] = {&first, &second};
  VELTFilter filter = VELTFilterCreateFusedLayer(2, kinds, layers, nullptr);
  ASSERT_TRUE(filter);
  const float x[] = {1, 0, 1, 0, 1, 0};
  int8_t y[] = {0, 0, 0, 0};
  EXPECT_EQ(VELTFusedFilterApplyBatch(filter, 2, x, 3, y, 2, false), 0);
  EXPECT_EQ(std::vector<int8_t>(y, y + 4), (std::vector<int8_t>{8, 40, 4, 20}));
  VELTFilterDestroy(filter);
}

TEST(Dequantize, DecodesPackedCodes) {
  const half lut[16] = {to_half(0.5f), to_half(-2)};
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
    for (const size_t repeated : {1, 41}) {
      const size_t n = row.values.size() * repeated;
      const size_t per_byte = 8 / element_bits(row.type);
      if (repeated > 1 && row.values.size() != per_byte) continue;
      const std::vector<uint8_t> codes(repeated, row.byte);
      std::vector<half> out(n);
      ASSERT_EQ(VELTDequantize(n, row.type, VELTDataTypeFloat16, lut, codes.data(), out.data(), 2, 1), 0);
      for (size_t i = 0; i < n; ++i)
        EXPECT_EQ(to_float(out[i]), row.values[i % row.values.size()] * 2 + 1) << row.type << " " << i;
    }
}

TEST(Dequantize, SaysWhatItDoesNotTake) {
  half out[8];
  const uint8_t in[8] = {};
  const auto message_of = [&](VELTDataType type, VELTDataType result, const void* lut, void* to) {
    test::LogCapture log;
    EXPECT_EQ(VELTDequantize(8, type, result, lut, in, to, 1, 0), -1);
    return log.take();
  };
  const auto has = [](const std::string& text, const char* part) { return text.find(part) != std::string::npos; };
  constexpr auto fp16 = VELTDataTypeFloat16;
  EXPECT_EQ(VELTDequantize(0, 0, 0, nullptr, nullptr, nullptr, 1, 0), 0);
  EXPECT_TRUE(has(message_of(VELTDataTypeInt8, fp16, nullptr, nullptr), "input and output can't be null"));
  EXPECT_TRUE(has(message_of(VELTDataTypeInt8, fp16, nullptr, const_cast<uint8_t*>(in)), "in place conversion"));
  EXPECT_TRUE(has(message_of(VELTDataTypeInt16, VELTDataTypeFloat32, nullptr, out), "only __fp16 output"));
  EXPECT_TRUE(has(message_of(0x80003, fp16, nullptr, out), "lut is null"));
  EXPECT_TRUE(has(message_of(0x80003, fp16, in, out), "input type not supported"));
  EXPECT_TRUE(has(message_of(VELTDataTypeInt16, fp16, nullptr, out), "input type not supported"));
}

}  // namespace
}  // namespace velt
