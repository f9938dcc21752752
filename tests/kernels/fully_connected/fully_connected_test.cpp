#include "kernels/fully_connected/fully_connected.h"

#include "foundation/element.h"
#include "kernels/gemm/dequantizing_gemv.h"
#include "kernels/gemm/gemm.h"
#include "tests/support/page_end.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <cstring>
#include <random>
#include <vector>

namespace velt {
namespace {

constexpr VELTDataType fp16 = VELTDataTypeFloat16, fp32 = VELTDataTypeFloat32, bf16 = VELTDataTypeBFloat16,
                       int8 = VELTDataTypeInt8, int16 = VELTDataTypeInt16;

// A matrix with its fastest dimension first, or the other way round.
struct tensor {
  std::vector<char> bytes;
  view v;
  tensor(VELTDataType type, size_t inner, size_t outer, bool swapped = false, size_t gap = 0, ptrdiff_t step = 1) {
    v.rank = 2;
    v.size[0] = inner;
    v.size[1] = outer;
    v.stride[swapped] = step;
    v.stride[!swapped] = static_cast<ptrdiff_t>((swapped ? outer : inner) * step + gap);
    v.data_type = type;
    bytes.assign((v.stride[!swapped] * (swapped ? inner : outer) + 1) * element_bytes(type), 0);
    v.data = bytes.data();
  }
  size_t at(size_t i, size_t j) const { return v.stride[0] * i + v.stride[1] * j; }
  float get(size_t i, size_t j) const {
    float x = 0;
    with_type(v.data_type, [&]<class T>(std::type_identity<T>) {
      const T raw = reinterpret_cast<const T*>(bytes.data())[at(i, j)];
      if constexpr (std::is_integral_v<T>) x = static_cast<float>(raw) * v.data_scale + v.data_bias;
      else x = to_float(raw);
    });
    return x;
  }
  void fill(std::mt19937& random) {
    std::uniform_real_distribution<float> real(-1, 1);
    for (size_t j = 0; j < v.size[1]; ++j)
      for (size_t i = 0; i < v.size[0]; ++i)
        with_type(v.data_type, [&]<class T>(std::type_identity<T>) {
          T& x = reinterpret_cast<T*>(bytes.data())[at(i, j)];
          if constexpr (std::is_integral_v<T>) x = static_cast<T>(random());
          else if constexpr (std::is_same_v<T, half>) x = to_half(real(random));
          else if constexpr (std::is_same_v<T, struct bf16>) x = to_bf16(real(random));
          else if constexpr (std::is_same_v<T, float>) x = real(random);
        });
  }
};

struct layer_case {
  size_t k, neurons, rows;
  bool neurons_are_neighbours = false;
  VELTDataType x = fp32, w = fp32, y = fp32, bias = 0;
  size_t gap = 0;
  ptrdiff_t step = 1;
  VELTActivation activation = {};
  float x_bias = 0;
};

void check(const layer_case& t) {
  std::mt19937 random(static_cast<unsigned>(t.k * 31 + t.neurons * 7 + t.rows));
  tensor x(t.x, t.k, t.rows, false, t.gap, t.step), w(t.w, t.k, t.neurons, t.neurons_are_neighbours, t.gap);
  tensor y(t.y, t.neurons, t.rows, false, t.gap, t.step), bias(t.bias ? t.bias : fp32, t.neurons, 1);
  if (element_bits(t.x) == 8) x.v.data_scale = 1 / 128.f;
  if (t.x == int16) x.v.data_scale = 1 / 32768.f;
  if (element_bits(t.w) == 8) w.v.data_scale = 1 / 64.f;
  if (t.w == int16) w.v.data_scale = 1 / 16384.f;
  x.v.data_bias = t.x_bias;
  for (tensor* v : {&x, &w, &bias}) v->fill(random);
  const test::OperandAtPageEnd x_end(x.v), w_end(w.v), bias_end(bias.v);
  ASSERT_EQ(fully_connected(x.v, w.v, t.bias ? bias.v : view{}, y.v, t.activation, 1), 0);
  const double unit = t.y == fp16 ? 0x1p-11 : t.y == bf16 ? 0x1p-8 : 0x1p-24;
  for (size_t m = 0; m < t.rows; ++m)
    for (size_t n = 0; n < t.neurons; ++n) {
      double sum = 0, size = 0;
      for (size_t k = 0; k < t.k; ++k) {
        const double p = double{x.get(k, m)} * w.get(k, n);
        sum += p;
        size += std::abs(p);
      }
      if (t.bias) sum += bias.get(n, 0);
      if (t.activation.function == VELTActivationFunctionReLU) sum = std::max(sum, 0.0);
      ASSERT_NEAR(y.get(n, m), sum, 0x1p-24 * 4 * std::sqrt(t.k + 1.0) * (size + 2) + unit * std::abs(sum))
          << t.k << " to " << t.neurons << " x " << t.rows << ", neuron " << n << " of row " << m;
    }
  for (const size_t threads : {3, 8}) {
    tensor other = y;
    other.v.data = other.bytes.data();
    ASSERT_EQ(fully_connected(x.v, w.v, t.bias ? bias.v : view{}, other.v, t.activation, threads), 0);
    ASSERT_EQ(other.bytes, y.bytes) << threads << " threads";
  }
}

TEST(FullyConnected, EqualsADoubleReference) {
  const VELTActivation relu = {VELTActivationFunctionReLU, 0, 0, {}};
  for (const layer_case& t :
       std::initializer_list<layer_case>{{3, 2, 1},
                                         {1, 1, 1},
                                         {0, 5, 2, false, fp32, fp32, fp32, fp32},
                                         {8, 7, 3},
                                         {1000, 13, 1},
                                         {1001, 300, 1, true},
                                         {2000, 70, 7, false, fp32, fp32, fp32, fp32, 3},
                                         {5003, 45, 15, false, fp16, fp16, fp16, fp16},
                                         {963, 130, 131, true, fp32, fp32, fp32, fp32, 1, 1, relu},
                                         {100, 33, 5, false, fp16, fp16, fp16, fp32, 0, 2, relu},
                                         {100, 33, 2, true, bf16, bf16, bf16, bf16},
                                         {300, 21, 1, false, int8, int8},
                                         {20000, 9, 5, false, int8, int8, fp32, fp32},
                                         {77, 40, 4, true, int8, int8, bf16},
                                         {300, 21, 1, false, int16, int16},
                                         {1003, 150, 6, true, int16, int16},
                                         {9001, 140, 5, true, int8, int8, bf16},
                                         {5, 1000, 20, true, fp16, fp16, fp32, fp32, 3},
                                         {3003, 9, 2, true, int16, int16},
                                         {300, 21, 3, false, fp32, int8},
                                         {300, 21, 9, true, int8, fp32, fp32, fp32},
                                         {50, 20, 2, false, int8, int8, fp32, 0, 0, 1, {}, 0.5f},
                                         {600, 20, 2, true, VELTDataTypeUInt8, int16},
                                         {3, 5, 3000, false, fp32, fp32, fp32, fp32, 0, 1, relu},
                                         {3, 5, 900, true, fp16, bf16, fp16, fp32},
                                         {0, 5000, 4, false, fp32, fp32, fp32, fp32},
                                         {1 << 17, 9, 1, true, fp16},        // as much as has room
                                         {1, 5000, 1, false, fp32, fp32, fp32, fp32}})
    check(t);
}

TEST(FullyConnected, RandomLayers) {
  std::mt19937 random(11);
  const auto pick = [&](auto... values) { return std::array{values...}[random() % sizeof...(values)]; };
  for (int round = 0; round < 250; ++round) {
    const VELTDataType integer = pick(int8, int16);
    const bool is_integer = random() % 4 == 0;
    check({random() % 1100, 1 + random() % 90, pick(1u, 1u, 2u, 3u, 4u, 5u, 6u, 17u), random() % 2 == 1,
           is_integer ? integer : pick(fp32, fp32, fp16, bf16), is_integer ? integer : pick(fp32, fp32, fp16, bf16),
           pick(fp32, fp32, fp16, bf16), pick(VELTDataType{0}, VELTDataType{fp32}, VELTDataType{fp16}), random() % 3,
           pick(1, 1, 2)});
  }
}

// Sums in the order that fully_connected_kernels.h promises.
float in_order(const tensor& x, const tensor& w, size_t row, size_t neuron, size_t sets) {
  const size_t k = x.v.size[0], first = k % 8;
  float p[4][8] = {};
  const auto product = [&](size_t i) { return x.get(i, row) * w.get(i, neuron); };
  for (size_t i = 0; i < first; ++i) p[0][0] += product(i);
  size_t i = first;
  for (; k - i >= 8 * sets; i += 8 * sets)
    for (size_t s = 0; s < 8 * sets; ++s) p[s / 8][s % 8] += product(i + s);
  for (; i < k; ++i) p[0][(i - first) % 8] += product(i);
  float s[8];
  for (size_t part = 0; part < 8; ++part) s[part] = (p[0][part] + p[1][part]) + (p[2][part] + p[3][part]);
  return ((s[0] + s[1]) + (s[2] + s[3])) + ((s[4] + s[5]) + (s[6] + s[7]));
}

TEST(FullyConnected, SumsInTheStatedOrder) {
  const std::array<size_t, 3> layers[] = {{1, 1971, 131},   {2, 1971, 131},   {3, 1971, 131}, {4, 1971, 131},
                                          {7, 1971, 131},   {130, 1971, 131}, {3, 27, 5},     {7, 100, 45},
                                          {5003, 27, 5},    {5001, 3, 3},     {9, 5, 3001},   {1, 15, 13},
                                          {1, 17, 7},       {1, 23, 13}};
  for (const auto& [rows, k, neurons] : layers)
    for (const bool neurons_are_neighbours : {false, true}) {
      std::mt19937 random(4);
      tensor x(fp32, k, rows), w(fp32, k, neurons, neurons_are_neighbours), y(fp32, neurons, rows);
      x.fill(random);
      w.fill(random);
      ASSERT_EQ(fully_connected(x.v, w.v, {}, y.v, {}), 0);
      for (size_t m = 0; m < rows; ++m)
        for (size_t n = 0; n < neurons; ++n) {
          size_t sets = 1;
          if (!neurons_are_neighbours && m >= rows / 4 * 4) {
            const bool single = rows % 2 && m + 1 == rows;
            if (n + 1 == neurons) sets = single ? 4 : 2;
            else if (single && n >= neurons / 4 * 4) sets = 2;
          }
          ASSERT_EQ(y.get(n, m), in_order(x, w, m, n, sets)) << rows << " rows, neuron " << n << " of row " << m;
        }
    }
}

TEST(FullyConnected, ExactBytes) {
  for (const size_t rows : {1, 5})
    for (const size_t k : {100, 70000}) {
      tensor x(int8, k, rows), w(int8, k, 9), y(fp32, 9, rows);
      std::fill(x.bytes.begin(), x.bytes.end(), -128);
      std::fill(w.bytes.begin(), w.bytes.end(), -128);
      ASSERT_EQ(fully_connected(x.v, w.v, {}, y.v, {}), 0);
      EXPECT_EQ(y.get(8, rows - 1), 16384.f * static_cast<float>(k));
    }
}

// Weights of 4 bits give what the values they stand for give.
TEST(FullyConnected, CodedWeights) {
  const size_t k = 100, neurons = 70, rows = 5;
  std::mt19937 random(8);
  std::vector<uint8_t> codes(k * neurons / 2);
  for (uint8_t& byte : codes) byte = static_cast<uint8_t>(random());
  const auto code_at = [&](size_t i) { return codes[i / 2] >> (i % 2 * 4) & 15; };
  float table[16];
  for (size_t i = 0; i < 16; ++i) table[i] = static_cast<float>(i * i) / 7 - 3;
  for (const VELTDataType type : {VELTDataTypeInt4, VELTDataTypeIndexed4})
    for (const VELTDataType input : {fp32, int8})
      for (const bool neurons_are_neighbours : {false, true}) {
        tensor x(input, k, rows),
            plain(input == int8 && type == VELTDataTypeInt4 ? int8 : fp32, k, neurons, neurons_are_neighbours);
        tensor y(fp32, neurons, rows), expected(fp32, neurons, rows);
        x.fill(random);
        for (size_t i = 0; i < k * neurons; ++i) {
          const int code = code_at(i), number = code < 8 ? code : code - 16;
          if (plain.v.data_type == int8) plain.bytes[i] = static_cast<char>(number);
          else
            reinterpret_cast<float*>(plain.bytes.data())[i] =
                type == VELTDataTypeInt4 ? static_cast<float>(number) : table[code];
        }
        view coded = plain.v;
        coded.data = codes.data();
        coded.data_type = type;
        coded.table_data = table;
        coded.table_data_type = fp32;
        ASSERT_EQ(fully_connected(x.v, plain.v, {}, expected.v, {}), 0);
        ASSERT_EQ(fully_connected(x.v, coded, {}, y.v, {}), 0);
        for (size_t i = 0; i < neurons * rows; ++i)
          ASSERT_NEAR(y.get(i % neurons, i / neurons), expected.get(i % neurons, i / neurons), 1e-2);
      }
  tensor x(fp32, k, 1), y(fp32, neurons, 1);
  view unreadable = x.v;
  unreadable.data_type = VELTDataTypeUInt3;
  unreadable.size[1] = neurons;
  EXPECT_EQ(fully_connected(x.v, unreadable, {}, y.v, {}), -1);
}

TEST(FullyConnected, WeightGradient) {
  for (const bool swapped : {false, true})
    for (const VELTDataType type : {fp32, bf16}) {
      const size_t k = 301, neurons = 270, rows = 133;
      std::mt19937 random(9);
      tensor x(type == bf16 ? int8 : fp32, k, rows, false, 1), dy(type, neurons, rows),
          dw(type, k, neurons, swapped, 2);
      for (tensor* t : {&x, &dy, &dw}) t->fill(random);
      if (type == bf16) x.v.data_scale = 0.01f;
      const tensor old = dw;
      for (const bool accumulate : {true, false}) {
        ASSERT_EQ(fully_connected_weight_gradient(x.v, dy.v, dw.v, accumulate, accumulate ? 1 : 4), 0);
        for (size_t n = 0; n < neurons; ++n)
          for (size_t i = 0; i < k; ++i) {
            float sum = 0;
            for (size_t r = 0; r < rows; ++r) sum += x.get(i, r) * dy.get(n, r);
            if (accumulate) sum += old.get(i, n);
            ASSERT_EQ(dw.get(i, n), type == bf16 ? to_float(to_bf16(sum)) : sum) << i << ", " << n;
          }
      }
    }
}

TEST(FullyConnected, SoftmaxOfFinishedRows) {
  for (const ptrdiff_t step : {1, 2}) {
    tensor x(fp32, 1, 2), w(fp32, 1, 3), y(bf16, 3, 2, false, 0, step);
    ASSERT_EQ(fully_connected(x.v, w.v, {}, y.v, {VELTActivationFunctionSoftmax, 0, 0, {}}), 0);
    for (size_t i = 0; i < 6; ++i) EXPECT_NEAR(y.get(i % 3, i / 3), 1 / 3., 0.002);
  }
}

// Rounding takes another way where they are read than in a conversion. Matrix products have another order of sums.
TEST(FullyConnected, ReadsCodesLikeTheirValues) {
  constexpr struct { size_t k, neurons, length; } sizes[] = {{8, 8, 8}, {77, 50, 77}, {136, 16, 136}, {800, 408, 32}};
  std::mt19937 random(3);
  for (const VELTDataType type : {fp32, fp16, bf16})
    for (const VELTDataType codes : {int8, VELTDataType{VELTDataTypeUInt8}})
      for (const bool has_zeros : {false, true})
        for (const auto& [k, neurons, length] : sizes) {
          tensor x(type, k, 1), w(codes, k, neurons), values(type, k, neurons), y(fp32, neurons, 1), expected = y;
          expected.v.data = expected.bytes.data();
          tensor bias = y;
          for (tensor* v : {&x, &w, &bias}) v->v.data = v->bytes.data(), v->fill(random);
          std::vector<float> scale(neurons * k / length), zero(scale.size());
          for (float& s : scale) s = std::ldexp(static_cast<float>(random() % 255) - 127, -int(random() % 8));
          for (float& z : zero) z = has_zeros ? static_cast<float>(random() % 256) - (codes == int8 ? 128 : 0) : 0;
          for (size_t n = 0; n < neurons; ++n)
            for (size_t i = 0; i < k; ++i) {
              const size_t block = (n * k + i) / length;
              const float value = (w.get(i, n) - zero[block]) * scale[block];
              char* const to = &values.bytes[values.at(i, n) * element_bytes(type)];
              const half rounded = to_half(value);
              const struct bf16 cut = to_bf16(value);
              const void* const from = type == fp32 ? static_cast<const void*>(&value)
                                                    : type == fp16 ? &rounded.bits : &cut.bits;
              std::memcpy(to, from, element_bytes(type));
            }
          const test::OperandAtPageEnd x_end(x.v), w_end(w.v);
          const weight_scales factors{scale.data(), has_zeros ? zero.data() : nullptr, length, type};
          ASSERT_EQ(fully_connected(x.v, values.v, {}, expected.v, {}, 1, true), 0);
          ASSERT_EQ(fully_connected(x.v, w.v, factors, {}, y.v, {}), 0);
          EXPECT_EQ(y.bytes, expected.bytes) << k << " to " << neurons << ", type " << type;
          const bool is_whole = k % 8 == 0 && neurons % 8 == 0;
          ASSERT_EQ(gemm(transposed(values.v), x.v, expected.v, bias.v, 1, 0), 0);
          ASSERT_EQ(dequantizing_gemv(transposed(w.v), factors, x.v, y.v, bias.v), is_whole ? 0 : -1);
          EXPECT_EQ(y.bytes == expected.bytes, is_whole) << k << " by " << neurons << ", type " << type;
          scale[0] = 0x1p-15f;                       // whose products may be too small for fp16
          EXPECT_EQ(fully_connected(x.v, w.v, factors, {}, y.v, {}), type == fp16 ? -1 : 0);
        }
}

}  // namespace
}  // namespace velt
