/*
 * Checks fully connected layers and their weight gradients against sums computed in the tests or
 * against equivalent calls. A `tensor` owns memory and describes it with a view; tests fill
 * tensors from seeded generators, pass the views to the library and read results back with `get`.
 * Some checks allow rounding errors, others demand equal bits, which also fixes the order in which
 * floats are added. Copying a tensor does not redirect its view, so a copy that the library writes
 * to must first have its view pointed at its own bytes.
 */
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

// A matrix whose first dimension is the fastest, or the second one if `is_transposed`.
struct tensor {
  std::vector<char> bytes;
  view v;
  // `inner` and `outer` are the sizes of dimensions 0 and 1 in both layouts; `is_transposed`
  // changes only the strides. Sizes 300 by 70 with a gap of 3 and a step of 2 give strides of 2
  // and 300 * 2 + 3 = 603 elements.
  tensor(VELTDataType type, size_t inner, size_t outer, bool is_transposed = false, size_t gap = 0,
         ptrdiff_t step = 1) {
    v.rank = 2;
    v.size[0] = inner;
    v.size[1] = outer;
    v.stride[is_transposed] = step;
    v.stride[!is_transposed] = static_cast<ptrdiff_t>((is_transposed ? outer : inner) * step + gap);
    v.data_type = type;
    // The extra element keeps the buffer from being empty when a size is 0. Unused elements start
    // as zeros, so whole buffers of the same shape can be compared.
    bytes.assign((v.stride[!is_transposed] * (is_transposed ? inner : outer) + 1) * element_bytes(type), 0);
    v.data = bytes.data();
  }
  size_t offset(size_t i, size_t j) const { return v.stride[0] * i + v.stride[1] * j; }
  // Reads `bytes` and not `v.data`, so a copied tensor gives its own values even while its view
  // still points at the source.
  float get(size_t i, size_t j) const {
    float x = 0;
    dispatch_by_type(v.data_type, [&]<class T>(std::type_identity<T>) {
      const T raw = reinterpret_cast<const T*>(bytes.data())[offset(i, j)];
      if constexpr (std::is_integral_v<T>) x = static_cast<float>(raw) * v.data_scale + v.data_bias;
      else x = to_float(raw);
    });
    return x;
  }
  // Visits elements by index and not by address, so a generator in the same state gives both
  // layouts the same matrix.
  void fill(std::mt19937& random) {
    std::uniform_real_distribution<float> distribution(-1, 1);
    for (size_t j = 0; j < v.size[1]; ++j)
      for (size_t i = 0; i < v.size[0]; ++i)
        dispatch_by_type(v.data_type, [&]<class T>(std::type_identity<T>) {
          T& x = reinterpret_cast<T*>(bytes.data())[offset(i, j)];
          // Truncation gives integers any bit pattern of their width. Below, `struct bf16` names
          // the type, because the constant `bf16` hides it here.
          if constexpr (std::is_integral_v<T>) x = static_cast<T>(random());
          else if constexpr (std::is_same_v<T, half>) x = to_half(distribution(random));
          else if constexpr (std::is_same_v<T, struct bf16>) x = to_bf16(distribution(random));
          else if constexpr (std::is_same_v<T, float>) x = distribution(random);
        });
  }
};

// Tests list cases by position, so the order of the fields matters. The gap applies to inputs,
// weights and outputs, the step to inputs and outputs only. A `bias` type of 0 means a layer
// without bias.
struct layer_case {
  size_t k, neurons, rows;
  bool neurons_are_contiguous = false;
  VELTDataType x = fp32, w = fp32, y = fp32, bias = 0;
  size_t gap = 0;
  ptrdiff_t step = 1;
  VELTActivation activation = {};
  float x_bias = 0;
};

// Compares each output of a run on one thread with a sum in double, then demands the same bytes
// from runs with more threads. The seed depends only on the shape, so a failing case can be
// repeated alone.
void expect_reference_result(const layer_case& t) {
  std::mt19937 random(static_cast<unsigned>(t.k * 31 + t.neurons * 7 + t.rows));
  tensor x(t.x, t.k, t.rows, false, t.gap, t.step), w(t.w, t.k, t.neurons, t.neurons_are_contiguous, t.gap);
  tensor y(t.y, t.neurons, t.rows, false, t.gap, t.step), bias(t.bias ? t.bias : fp32, t.neurons, 1);
  // The scales bring integers near the range of the float data: -128 / 128 is an input of -1, and
  // -128 / 64 a weight of -2. The 16-bit scales give the same ranges.
  if (element_bits(t.x) == 8) x.v.data_scale = 1 / 128.f;
  if (t.x == int16) x.v.data_scale = 1 / 32768.f;
  if (element_bits(t.w) == 8) w.v.data_scale = 1 / 64.f;
  if (t.w == int16) w.v.data_scale = 1 / 16384.f;
  x.v.data_bias = t.x_bias;
  for (tensor* v : {&x, &w, &bias}) v->fill(random);
  const test::OperandAtPageEnd x_end(x.v), w_end(w.v), bias_end(bias.v);
  ASSERT_EQ(fully_connected(x.v, w.v, t.bias ? bias.v : view{}, y.v, t.activation, 1), 0);
  // Half the relative distance between neighboring values: fp16 has 11 significant bits, bf16 8
  // and fp32 24. It allows for the final rounding to the output type.
  const double unit_roundoff = t.y == fp16 ? 0x1p-11 : t.y == bf16 ? 0x1p-8 : 0x1p-24;
  for (size_t m = 0; m < t.rows; ++m)
    for (size_t n = 0; n < t.neurons; ++n) {
      double sum = 0, magnitude = 0;
      for (size_t k = 0; k < t.k; ++k) {
        const double p = double{x.get(k, m)} * w.get(k, n);
        sum += p;
        // Rounding errors depend on the sizes of the terms, not on a sum in which they may cancel.
        magnitude += std::abs(p);
      }
      if (t.bias) sum += bias.get(n, 0);
      if (t.activation.function == VELTActivationFunctionReLU) sum = std::max(sum, 0.0);
      // The first part allows for errors of the fp32 sums; for 3 inputs it is 8 * 2^-24 *
      // (magnitude + 2). The added 2 leaves room for the bias, which `magnitude` leaves out, and
      // keeps the bound above zero without inputs.
      ASSERT_NEAR(y.get(n, m), sum,
                  0x1p-24 * 4 * std::sqrt(t.k + 1.0) * (magnitude + 2) + unit_roundoff * std::abs(sum))
          << t.k << " to " << t.neurons << " x " << t.rows << ", neuron " << n << " of row " << m;
    }
  for (const size_t threads : {3, 8}) {
    tensor result = y;
    // The copied view still points at `y`; without this line the call would overwrite the bytes it
    // is compared with.
    result.v.data = result.bytes.data();
    ASSERT_EQ(fully_connected(x.v, w.v, t.bias ? bias.v : view{}, result.v, t.activation, threads), 0);
    ASSERT_EQ(result.bytes, y.bytes) << threads << " threads";
  }
}

TEST(FullyConnected, EqualsADoubleReference) {
  const VELTActivation relu = {VELTActivationFunctionReLU, 0, 0, {}};
  // Omitted fields keep their defaults: {3, 2, 1} means 3 inputs, 2 neurons and 1 row in fp32
  // without bias or activation. Cases with 0 inputs expect the bias alone, or zeros without one.
  for (const layer_case& t :
       std::initializer_list<layer_case>{{3, 2, 1},
                                         {1, 1, 1},
                                         {0, 5, 2, false, fp32, fp32, fp32, fp32},
                                         {8, 7, 3},
                                         {300, 1, 70, false, fp16, fp32, fp32, fp16, 3, 2, relu},
                                         {1000, 13, 1},
                                         {1001, 300, 1, true},
                                         {2000, 70, 7, false, fp32, fp32, fp32, fp32, 3},
                                         {5003, 45, 15, false, fp16, fp16, fp16, fp16},
                                         {963, 130, 131, true, fp32, fp32, fp32, fp32, 1, 1, relu},
                                         {100, 33, 5, false, fp16, fp16, fp16, fp32, 0, 2, relu},
                                         {100, 33, 2, true, bf16, bf16, bf16, bf16},
                                         {300, 21, 1, false, int8, int8},
                                         {0, 5, 3, false, int8, int8},
                                         {133, 21, 45, false, int8, int8},
                                         {20000, 9, 5, false, int8, int8, fp32, fp32},
                                         {77, 40, 4, true, int8, int8, bf16},
                                         {300, 21, 1, false, int16, int16},
                                         {1003, 150, 6, true, int16, int16},
                                         {9001, 140, 5, true, int8, int8, bf16},
                                         {5, 1000, 20, true, fp16, fp16, fp32, fp32, 3},
                                         {3003, 9, 2, true, int16, int16},
                                         {300, 21, 3, false, fp32, int8},
                                         {300, 21, 1, false, fp32, int8, fp32, fp32},
                                         {300, 21, 9, true, int8, fp32, fp32, fp32},
                                         {50, 20, 2, false, int8, int8, fp32, 0, 0, 1, {}, 0.5f},
                                         {600, 20, 2, true, VELTDataTypeUInt8, int16},
                                         {3, 5, 3000, false, fp32, fp32, fp32, fp32, 0, 1, relu},
                                         {3, 5, 900, true, fp16, bf16, fp16, fp32},
                                         {0, 5000, 4, false, fp32, fp32, fp32, fp32},
                                         // The most inputs that can be converted at once.
                                         {1 << 17, 9, 1, true, fp16},
                                         {1, 5000, 1, false, fp32, fp32, fp32, fp32}})
    expect_reference_result(t);
}

TEST(FullyConnected, RandomLayers) {
  std::mt19937 random(11);
  const auto pick_one = [&](auto... values) { return std::array{values...}[random() % sizeof...(values)]; };
  for (int repetition = 0; repetition < 250; ++repetition) {
    const VELTDataType integer_type = pick_one(int8, int16);
    // About one layer in four has integers, with the same type for inputs and weights. The braces
    // below evaluate their elements from left to right, so the draws have a fixed order.
    const bool is_integer = random() % 4 == 0;
    expect_reference_result(
        {random() % 1100, 1 + random() % 90, pick_one(1u, 1u, 2u, 3u, 4u, 5u, 6u, 17u), random() % 2 == 1,
         is_integer ? integer_type : pick_one(fp32, fp32, fp16, bf16),
         is_integer ? integer_type : pick_one(fp32, fp32, fp16, bf16), pick_one(fp32, fp32, fp16, bf16),
         pick_one(no_data_type, VELTDataType{fp32}, VELTDataType{fp16}), random() % 3, pick_one(1, 1, 2)});
  }
}

// Returns one element of the result, summed in the order that fully_connected_kernels.h documents.
float reference_sum(const tensor& x, const tensor& w, size_t row, size_t neuron, size_t accumulator_count) {
  // Float addition is not associative, so the order of these steps matters. For k = 27 and two
  // accumulators, products 0 to 2 go one by one to the first lane, 3 to 18 fill both accumulators
  // once, and 19 to 26 go to the lanes of the first.
  const size_t k = x.v.size[0], remainder = k % 8;
  float partial_sums[4][8] = {};
  const auto product = [&](size_t i) { return x.get(i, row) * w.get(i, neuron); };
  for (size_t i = 0; i < remainder; ++i) partial_sums[0][0] += product(i);
  size_t i = remainder;
  for (; k - i >= 8 * accumulator_count; i += 8 * accumulator_count)
    for (size_t s = 0; s < 8 * accumulator_count; ++s) partial_sums[s / 8][s % 8] += product(i + s);
  for (; i < k; ++i) partial_sums[0][(i - remainder) % 8] += product(i);
  float lane_sums[8];
  for (size_t lane = 0; lane < 8; ++lane)
    lane_sums[lane] = (partial_sums[0][lane] + partial_sums[1][lane]) + (partial_sums[2][lane] + partial_sums[3][lane]);
  return ((lane_sums[0] + lane_sums[1]) + (lane_sums[2] + lane_sums[3])) +
         ((lane_sums[4] + lane_sums[5]) + (lane_sums[6] + lane_sums[7]));
}

TEST(FullyConnected, SumsInTheStatedOrder) {
  // An entry holds rows, inputs and neurons, another order than in `layer_case`.
  const std::array<size_t, 3> layers[] = {{1, 1971, 131},   {2, 1971, 131},   {3, 1971, 131}, {4, 1971, 131},
                                          {7, 1971, 131},   {130, 1971, 131}, {3, 27, 5},     {7, 100, 45},
                                          {5003, 27, 5},    {5001, 3, 3},     {9, 5, 3001},   {1, 15, 13},
                                          {1, 17, 7},       {1, 23, 13},      {1, 271, 1001}, {99, 70, 251},
                                          {9, 21, 1024},    {133, 300, 5},    {1, 271, 3},    {7, 271, 1},
                                          {1001, 77, 1}};
  for (const auto& [rows, k, neurons] : layers)
    for (const bool neurons_are_contiguous : {false, true}) {
      std::mt19937 random(4);
      tensor x(fp32, k, rows), w(fp32, k, neurons, neurons_are_contiguous), y(fp32, neurons, rows);
      x.fill(random);
      w.fill(random);
      ASSERT_EQ(fully_connected(x.v, w.v, {}, y.v, {}), 0);
      for (size_t m = 0; m < rows; ++m)
        for (size_t n = 0; n < neurons; ++n) {
          // With 7 rows, 131 neurons and contiguous weights, rows 0 to 3 use one accumulator. In
          // rows 4 and 5 only neuron 130 uses two. In row 6 neurons 128 and 129 use two, and
          // neuron 130 uses four.
          size_t accumulator_count = 1;
          // A single neuron has its weights side by side in both layouts, so both follow the same
          // rule.
          const bool has_contiguous_weights = !neurons_are_contiguous || neurons == 1;
          if (has_contiguous_weights && m >= rows / 4 * 4) {
            const bool is_single_row = rows % 2 && m + 1 == rows;
            if (n + 1 == neurons) accumulator_count = is_single_row ? 4 : 2;
            else if (is_single_row && n >= neurons / 4 * 4) accumulator_count = 2;
          }
          ASSERT_EQ(y.get(n, m), reference_sum(x, w, m, n, accumulator_count))
              << rows << " rows, neuron " << n << " of row " << m;
        }
    }
}

// Each term is the largest product of two signed bytes, -128 * -128 = 16384. Two of them already
// exceed a signed 16-bit integer by one. With 70000 inputs the sum is 1146880000, which fits in 32
// bits and is exact in fp32.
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

// Weights of 4 bits have the same results as their decoded values.
TEST(FullyConnected, CodedWeights) {
  // Two codes share a byte, the lower four bits first. Both sizes are even, so each neuron or
  // input starts at a whole byte in either layout.
  const size_t k = 100, neurons = 70, rows = 5;
  std::mt19937 random(8);
  std::vector<uint8_t> codes(k * neurons / 2);
  for (uint8_t& byte : codes) byte = static_cast<uint8_t>(random());
  const auto read_code = [&](size_t i) { return codes[i / 2] >> (i % 2 * 4) & 15; };
  float table[16];
  for (size_t i = 0; i < 16; ++i) table[i] = static_cast<float>(i * i) / 7 - 3;
  for (const VELTDataType type : {VELTDataTypeInt4, VELTDataTypeIndexed4})
    for (const VELTDataType input : {fp32, int8})
      for (const bool neurons_are_contiguous : {false, true}) {
        tensor x(input, k, rows),
            decoded(input == int8 && type == VELTDataTypeInt4 ? int8 : fp32, k, neurons, neurons_are_contiguous);
        tensor y(fp32, neurons, rows), expected(fp32, neurons, rows);
        x.fill(random);
        for (size_t i = 0; i < k * neurons; ++i) {
          // Codes 8 to 15 are negative in two's complement: 9 becomes 9 - 16 = -7.
          const int code = read_code(i), signed_code = code < 8 ? code : code - 16;
          if (decoded.v.data_type == int8) decoded.bytes[i] = static_cast<char>(signed_code);
          else
            reinterpret_cast<float*>(decoded.bytes.data())[i] =
                type == VELTDataTypeInt4 ? static_cast<float>(signed_code) : table[code];
        }
        view encoded = decoded.v;
        encoded.data = codes.data();
        encoded.data_type = type;
        encoded.table_data = table;
        encoded.table_data_type = fp32;
        ASSERT_EQ(fully_connected(x.v, decoded.v, {}, expected.v, {}), 0);
        ASSERT_EQ(fully_connected(x.v, encoded, {}, y.v, {}), 0);
        for (size_t i = 0; i < neurons * rows; ++i)
          ASSERT_NEAR(y.get(i % neurons, i / neurons), expected.get(i % neurons, i / neurons), 1e-2);
      }
  tensor x(fp32, k, 1), y(fp32, neurons, 1);
  view unreadable = x.v;
  // A weight type that the layer cannot read must be refused. The view still has the 404 bytes of
  // `x`, too few for 7000 weights of even one bit, so the call must fail before reading them.
  unreadable.data_type = VELTDataTypeUInt3;
  unreadable.size[1] = neurons;
  EXPECT_EQ(fully_connected(x.v, unreadable, {}, y.v, {}), -1);
}

// Each gradient is a sum over rows of `x` times `dy`. The comparison is exact, so the library's
// result must equal adding the rows in order from zero, with the old gradient last and one
// rounding to the output type.
TEST(FullyConnected, WeightGradient) {
  for (const bool is_transposed : {false, true})
    for (const VELTDataType type : {fp32, bf16}) {
      const size_t k = 301, neurons = 270, rows = 133;
      std::mt19937 random(9);
      tensor x(type == bf16 ? int8 : fp32, k, rows, false, 1), dy(type, neurons, rows),
          dw(type, k, neurons, is_transposed, 2);
      for (tensor* t : {&x, &dy, &dw}) t->fill(random);
      if (type == bf16) x.v.data_scale = 0.01f;
      const tensor initial = dw;
      // The accumulating call has to come first, while `dw` still equals `initial`. The second
      // call finds old results in `dw` and must replace them.
      for (const bool accumulate : {true, false}) {
        ASSERT_EQ(fully_connected_weight_gradient(x.v, dy.v, dw.v, accumulate, accumulate ? 1 : 4), 0);
        for (size_t n = 0; n < neurons; ++n)
          for (size_t i = 0; i < k; ++i) {
            float sum = 0;
            for (size_t r = 0; r < rows; ++r) sum += x.get(i, r) * dy.get(n, r);
            if (accumulate) sum += initial.get(i, n);
            ASSERT_EQ(dw.get(i, n), type == bf16 ? to_float(to_bf16(sum)) : sum) << i << ", " << n;
          }
      }
    }
}

TEST(FullyConnected, SoftmaxOfFinishedRows) {
  for (const ptrdiff_t step : {1, 2}) {
    // Inputs and weights stay zero, so each row has three equal sums and a softmax of 1 / 3.
    // Neighboring bf16 values are about 0.002 apart there, so rounding stays within the tolerance.
    tensor x(fp32, 1, 2), w(fp32, 1, 3), y(bf16, 3, 2, false, 0, step);
    ASSERT_EQ(fully_connected(x.v, w.v, {}, y.v, {VELTActivationFunctionSoftmax, 0, 0, {}}), 0);
    for (size_t i = 0; i < 6; ++i) EXPECT_NEAR(y.get(i % 3, i / 3), 1 / 3., 0.002);
  }
}

// Kernels round the weights that they dequantize with other code than conversions do. The results must have the same
// bits. Matrix products have another order of sums, so they are compared separately.
TEST(FullyConnected, ReadsCodesLikeTheirValues) {
  // The block size divides the number of inputs, so no block spans two neurons. With 800 inputs
  // and blocks of 32, neuron 1 starts at index 800, in block 25.
  constexpr struct {
    size_t k, neurons, block_size;
  } sizes[] = {{8, 8, 8}, {77, 50, 77}, {136, 16, 136}, {800, 408, 32}};
  std::mt19937 random(3);
  for (const VELTDataType type : {fp32, fp16, bf16})
    for (const VELTDataType code_type : {int8, VELTDataType{VELTDataTypeUInt8}})
      for (const bool has_zeros : {false, true})
        for (const auto& [k, neurons, block_size] : sizes) {
          tensor x(type, k, 1), w(code_type, k, neurons), decoded(type, k, neurons), y(fp32, neurons, 1), expected = y;
          expected.v.data = expected.bytes.data();
          tensor bias = y;
          // `bias` is a copy of `y`, so its view must be moved to its own bytes; for the other two
          // this changes nothing.
          for (tensor* v : {&x, &w, &bias}) v->v.data = v->bytes.data(), v->fill(random);
          std::vector<float> scale(neurons * k / block_size), zero(scale.size());
          // Scales are integers up to 127 in size over a power of two. Times a difference of codes
          // of at most 255 they are exact in fp32 and stay within 32385, below the fp16 maximum of
          // 65504, so a weight is rounded only when converted to `type`.
          for (float& s : scale) s = std::ldexp(static_cast<float>(random() % 255) - 127, -int(random() % 8));
          for (float& z : zero) z = has_zeros ? static_cast<float>(random() % 256) - (code_type == int8 ? 128 : 0) : 0;
          for (size_t n = 0; n < neurons; ++n)
            for (size_t i = 0; i < k; ++i) {
              const size_t block = (n * k + i) / block_size;
              const float value = (w.get(i, n) - zero[block]) * scale[block];
              char* const destination = &decoded.bytes[decoded.offset(i, n) * element_bytes(type)];
              const half as_fp16 = to_half(value);
              const struct bf16 as_bf16 = to_bf16(value);
              const void* const source = type == fp32 ? static_cast<const void*>(&value)
                                                      : type == fp16 ? &as_fp16.bits : &as_bf16.bits;
              std::memcpy(destination, source, element_bytes(type));
            }
          const test::OperandAtPageEnd x_end(x.v), w_end(w.v);
          const weight_scales scales{scale.data(), has_zeros ? zero.data() : nullptr, block_size, type};
          ASSERT_EQ(fully_connected(x.v, decoded.v, {}, expected.v, {}, 1, true), 0);
          ASSERT_EQ(fully_connected(x.v, w.v, scales, {}, y.v, {}), 0);
          EXPECT_EQ(y.bytes, expected.bytes) << k << " to " << neurons << ", type " << type;
          // `dequantizing_gemv` must refuse sizes that are not multiples of 8, here 77 by 50. Then
          // `y` keeps the layer's result without bias, which has to differ from the product with
          // bias.
          const bool has_whole_vectors = k % 8 == 0 && neurons % 8 == 0;
          ASSERT_EQ(gemm(transposed(decoded.v), x.v, expected.v, {.bias = &bias.v, .threads = 1}), 0);
          ASSERT_EQ(dequantizing_gemv(transposed(w.v), scales, x.v, y.v, bias.v), has_whole_vectors ? 0 : -1);
          EXPECT_EQ(y.bytes == expected.bytes, has_whole_vectors) << k << " by " << neurons << ", type " << type;
          // This must follow the comparisons, because `scales` points at the same memory. The
          // value is half of 2^-14, the smallest normal fp16 number.
          scale[0] = 0x1p-15f;                       // products with this scale may underflow in fp16
          EXPECT_EQ(fully_connected(x.v, w.v, scales, {}, y.v, {}), type == fp16 ? -1 : 0);
        }
}

}  // namespace
}  // namespace velt
