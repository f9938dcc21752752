// Products with quantized weights have the same results as products with the dequantized weights.
#include "ops/matmul/devices/int4_weights.h"
#include "ops/matmul/devices/three_bit_weights.h"
#include "tests/support/text_model.h"

#include <gtest/gtest.h>

namespace velt::test {
namespace {

// Tests that compare results compile a model without and with this option. Without it, the
// compiler dequantizes the weights; with it, they stay in their stored form in the graph and are
// converted or read directly at execution.
constexpr const char* small_ir_options = "with (VELTOptions: dict(\"OptimizationPreference\": \"IRSize\")) ";

// Element i is (i * 7 % modulus - offset) * step. Modulus 5, offset -1 and step 0.125 give 0.125,
// 0.375, 0.625 and so on; the negative offset keeps all of these values above zero.
std::string float_literal(size_t n, int modulus, int offset, float step = 1) {
  std::string text = "{";
  for (size_t i = 0; i < n; ++i)
    text += (i ? ", " : "") + std::to_string(float(int(i * 7 % size_t(modulus)) - offset) * step);
  return text + "}";
}
// The modulus and offset must keep the values inside the type of the literal: 251 and 124 give
// -124 to 126 for int8, and 16 and 8 give -8 to 7 for int4.
std::string integer_literal(size_t n, int modulus, int offset) {
  std::string text = "{";
  for (size_t i = 0; i < n; ++i) text += (i ? ", " : "") + std::to_string(int(i * 7 % size_t(modulus)) - offset);
  return text + "}";
}

// The values are multiples of 1/8 from -0.75 to 0.75, which fp16 represents exactly, so a cast of
// the input loses nothing.
fp32_tensor input_rows(int64_t m, int64_t k) {
  fp32_tensor x{{m, k}, {}};
  for (int64_t i = 0; i < m * k; ++i) x.values.push_back(float(i * 5 % 13) / 8 - 0.75f);
  return x;
}

// The layer is computed in fp16. Casts surround it, since text_model has fp32 inputs and outputs.
std::string affine_model(const std::string& options, const std::string& product, const std::string& m) {
  // The text of the product must define y from h and w. With axis 0, each of the 9 rows of w has
  // its own scale, between 0.125 and 0.625, and its own zero point.
  return "function main(x: fp32[" + m + ", 67]) opset tza18 " + options + "{\n  h: fp16[" + m +
         ", 67] = cast(x: x)\n  w = constexpr_affine_dequantize() with (axis: int32{0}, quantized_data: " +
         "int8[9, 67]" + integer_literal(9 * 67, 251, 124) + ", scale: fp16[9]" + float_literal(9, 5, -1, 0.125f) +
         ", zero_point: int8[9]" + integer_literal(9, 11, 5) + ")\n" + product + "\n  z: fp32[" + m +
         ", 9] = cast(x: y)\n  return z\n}";
}

TEST(QuantizedWeights, StayInBytesAndGiveTheSameProduct) {
  const std::string linear = "  y = linear(x: h, weight: w)",
                    linear_of_split = "  two = concat(values: (h, h), axis: 1)\n"
                              "  a, b = split(x: two, axis: 1, num_splits: 2)\n  y = linear(x: b, weight: w)",
                    with_bias = "  y = linear(x: h, weight: w, bias: fp16[9]" + float_literal(9, 7, 3) + ")";
  // The first three cases expect a kernel that reads the bytes directly. The others expect a
  // separate dequantization, because upconvert_mode is fp32 or the predefined optimizations are 0.
  // The struct only refers to the strings above, so they have to be variables that outlive it.
  const struct {
    const std::string& product;
    uint32_t predefined;
    const char* kernel;
    int32_t upconvert_mode = 0, target = VELTTargetSystemLocal;
  } cases[] = {{linear, 0x69B992F7, "MATMUL_WITH_AFFINE_QUANTIZE_WEIGHT"},
               {with_bias, 0x69B992F7, "MATMUL_WITH_AFFINE_QUANTIZE_WEIGHT"},
               {linear_of_split, 0x69B992F7, "MATMUL_WITH_AFFINE_QUANTIZE_WEIGHT"},
               {linear, 0x69B992F7, "AFFINE_DEQUANTIZE", VELTDataTypeFloat32},
               {linear, 0x69B992F7, "AFFINE_DEQUANTIZE", VELTDataTypeFloat32, 1003},
               {linear, 0, "AFFINE_DEQUANTIZE"}};
  // Each number of rows is compiled as a constant and as an unknown size, and both models then run
  // with the same input.
  for (const auto& row : cases)
    for (const int64_t m : {1, 5, 23})
      for (const std::string& declared_rows : {std::to_string(m), std::string("?")}) {
        // Matrix products for other targets can run here only with few rows, whose number is known.
        if (row.target != VELTTargetSystemLocal && (m > 15 || declared_rows == "?")) continue;
        // The reference has default settings and no options, so the settings of a case affect only
        // the second model.
        text_model dense(affine_model("", row.product, declared_rows));
        model_settings settings;
        settings.predefined_optimizations = row.predefined;
        settings.upconvert_mode = row.upconvert_mode;
        settings.target = row.target, settings.runs_on_other_target = true;
        text_model quantized(affine_model(small_ir_options, row.product, declared_rows), settings);
        ASSERT_TRUE(dense.ready() && quantized.ready()) << dense.error << quantized.error;
        // Results alone can't show whether the weights stayed in bytes, since they are nearly the
        // same either way.
        EXPECT_NE(quantized.kernels().find(row.kernel), std::string::npos) << quantized.kernels();
        const fp32_tensor expected = dense.run({{"x", input_rows(m, 67)}}).at("z"),
                          actual = quantized.run({{"x", input_rows(m, 67)}}).at("z");
        // The sizes must agree before the loop indexes both arrays.
        ASSERT_EQ(actual.sizes, expected.sizes) << quantized.error;
        // The bound is absolute near zero and relative for large values: 0.002 at 0 and 0.008 at
        // 3. Sums in fp16 depend on the order of the additions, so equal bits aren't required.
        for (size_t i = 0; i < actual.values.size(); ++i)
          EXPECT_NEAR(actual.values[i], expected.values[i], 2e-3f * (1 + std::abs(expected.values[i]))) << i;
      }
}

// In graphs that are optimized for size, weights of few bits are dequantized at each execution. The results have the
// same bits as with weights that the compiler dequantized.
TEST(QuantizedWeights, OfFewBitsGiveTheSameProduct) {
  // Each table has 16 entries, one for each value of a 4-bit index, and the number of tables must
  // divide the neurons evenly.
  const auto lut_weights = [](size_t neurons, size_t tables) {
    return "constexpr_lut_to_dense(indices: uint4[" + std::to_string(neurons) + ", 64]" +
           integer_literal(neurons * 64, 16, 0) + ", lut: fp32[" + std::to_string(tables) + ", 1, 16, 1]" +
           float_literal(tables * 16, 47, 9) + ")";
  };
  // Axis 0 needs 1109 scales, one for each neuron, and axis 1 needs 64, one for each input. The
  // scales run from -1.2 to 1.2 and include 0.
  const auto affine_weights = [](const char* axis, size_t scales) {
    const std::string n = std::to_string(scales);
    return "constexpr_affine_dequantize() with (axis: int32{" + std::string(axis) +
           "}, quantized_data: int8[1109, 64]" + integer_literal(1109 * 64, 251, 124) + ", scale: fp32[" + n + "]" +
           float_literal(scales, 9, 4, 0.3f) + ", zero_point: int8[" + n + "]" + integer_literal(scales, 11, 5) + ")";
  };
  // The int4 weights have two scales in a row, one for each 32 inputs. The tza17 form gets its
  // indices as plain bytes with two indices each, hence 1109 * 64 / 2 = 35488 bytes.
  const struct { const char* kernel; std::string weights; const char* opset = "tza18"; } cases[] = {
      {"KBIT_DEQUANTIZE_1D_SYMMETRIC_4BIT", "constexpr_blockwise_shift_scale(data: int4[10, 64]" +
                                                integer_literal(640, 16, 8) + ", scale: fp32[10, 2]" +
                                                float_literal(20, 9, 4, 0.3f) + ")"},
      {"BLOCK_DEPALETTIZE_UINT4_GENERIC", lut_weights(1109, 1)},
      {"BLOCK_DEPALETTIZE_UINT4_GENERIC", lut_weights(1200, 3)},  // one table for every 400 neurons
      {"BLOCK_DEPALETTIZE_UINT4_GENERIC",
       "constexpr_lut_to_dense() with (indices: uint8[35488]" + integer_literal(35488, 256, 0) + ", lut: fp32[16]" +
           float_literal(16, 47, 9) + ", shape: uint32[2]{1109, 64})",
       "tza17"},
      {"AFFINE_DEQUANTIZE", affine_weights("0", 1109)},
      {"AFFINE_DEQUANTIZE", affine_weights("1", 64)},
  };
  for (const auto& [kernel, weights, opset] : cases)
    for (const char* m : {"1", "20", "?"}) {
      const auto model = [&](const char* options) {
        return "function main(x: fp32[" + std::string(m) + ", 64]) opset " + opset + " " + options + "{\n  w = " +
               weights + "\n  y = linear(x: x, weight: w)\n  return y\n}";
      };
      text_model dense(model("")), quantized(model(small_ir_options));
      ASSERT_TRUE(dense.ready() && quantized.ready()) << dense.error << quantized.error;
      EXPECT_NE(quantized.kernels().find(kernel), std::string::npos);
      // An unknown size runs with 20 rows, so this case differs from the one before only in what
      // the compiler knows.
      const int64_t row_count = *m == '1' ? 1 : 20;
      EXPECT_EQ(dense.run({{"x", input_rows(row_count, 64)}}).at("y"),
                quantized.run({{"x", input_rows(row_count, 64)}}).at("y"));
    }
}

// Weights of 16 bits aren't even converted to fp32: all products read them directly.
TEST(QuantizedWeights, OfHalfTheWidthAreReadAsTheyAre) {
  // The recurrent layers take the rows of x as a sequence with batch size 1. A case appends the
  // call of its layer, which gives y and the last state.
  const std::string recurrent_prefix = "s = reshape(x: x, shape: [-1, 1, 64])\n  y, last = ";
  // The weights occur as right and left operand, transposed, in two products at once and in
  // recurrent layers. The gru has 16 hidden units and three sets of weights, so v and u have 3 *
  // 16 = 48 rows; the rnn uses the same v with 48 units.
  const struct {
    const char* type;
    std::string product;
  } cases[] = {{"fp16", "y = linear(x: x, weight: w)"},
               {"bf16", "y = linear(x: x, weight: w)"},
               {"fp16", "y: fp16[?, 1109] = linear(x: x, weight: w)"},
               {"fp16", "t = transpose(x: w, perm: [1, 0])\n  y = matmul(x: x, y: t)"},
               {"fp16", "y = matmul(x: w, y: x, transpose_y: true)"},
               {"fp16", "a = linear(x: x, weight: w)\n  y = matmul(x: a, y: w)"},
               {"fp16", recurrent_prefix + "gru(x: s, initial_h: fp32[1, 16]{0.5}, weight_ih: v, weight_hh: u)"},
               {"bf16", recurrent_prefix +
                            "rnn(x: s, initial_h: fp32[1, 48]{0.5}, weight_ih: v, weight_hh: fp32[48, 48]{0.1})"}};
  for (const auto& [type, product] : cases)
    for (const char* m : {"1", "20", "?"}) {
      // Both models hold the same literal of 16 bits, so the rounding of its decimals can't make
      // their results differ.
      const auto weights = [&](const char* name, const std::string& sizes, size_t count) {
        return "  " + std::string(name) + ": fp32" + sizes + " = constexpr_cast(source_val: " + type + sizes +
               float_literal(count, 251, 124, 0.01f) + ")\n";
      };
      const auto model = [&](const char* options) {
        return "function main(x: fp32[" + std::string(m) + ", 64]) opset tza18 " + options + "{\n" +
               weights("w", "[1109, 64]", 1109 * 64) + weights("v", "[48, 64]", 48 * 64) +
               weights("u", "[48, 16]", 48 * 16) + "  " + product + "\n  return y\n}";
      };
      text_model dense(model("")), stored(model(small_ir_options));
      ASSERT_TRUE(dense.ready() && stored.ready()) << dense.error << stored.error;
      // The search also matches parts of names, so no kernel with CAST anywhere in its name may
      // remain.
      EXPECT_EQ(stored.kernels().find("CAST"), std::string::npos) << product;
      const fp32_tensor x = input_rows(*m == '1' ? 1 : 20, 64);
      EXPECT_EQ(dense.run({{"x", x}}).at("y"), stored.run({{"x", x}}).at("y")) << product;
    }
}

// A gather from weights of 16 bits converts only the rows that it reads. The weights are stored once for all
// operations.
TEST(QuantizedWeights, OfHalfTheWidthServeGathers) {
  for (const char* product : {"linear(x: s, weight: w)", "matmul(x: s, y: w)"}) {
    const auto model = [&](const char* options) {
      // The difference of rows 7 and 9 is added to x, so a wrong gather changes y, while the
      // product reads the same w.
      return "function main(x: fp32[1, 200]) opset tza18 " + std::string(options) +
             "{\n  w: fp32[200, 200] = constexpr_cast(source_val: fp16[200, 200]" + float_literal(40000, 251, 124) +
             ")\n  g = gather(x: w, indices: [7])\n  h = gather(x: w, indices: [9])\n  r = sub(x: g, y: h)\n  "
             "s = add(x: x, y: r)\n  y = " +
             product + "\n  return y\n}";
    };
    text_model dense(model("")), stored(model(small_ir_options));
    ASSERT_TRUE(dense.ready() && stored.ready()) << dense.error << stored.error;
    // The gather is the first kernel, so nothing converts the weights before it.
    EXPECT_TRUE(stored.kernels().starts_with("GATHER")) << stored.kernels();
    // 40000 weights of 16 bits take 80000 bytes. The limit leaves no room for a second copy or for
    // fp32 weights, which would take 160000.
    EXPECT_LT(stored.graph().size, 100000u);
    EXPECT_EQ(dense.run({{"x", input_rows(1, 200)}}).at("y"), stored.run({{"x", input_rows(1, 200)}}).at("y"));
  }
}

// A gather from quantized weights dequantizes only the rows that it reads.
TEST(QuantizedWeights, OfFewBitsGiveTheSameRows) {
  // One scale covers 3 rows and 3 columns of the int8 weights, and one lookup table covers 100
  // rows.
  for (const std::string& table :
       {"constexpr_blockwise_shift_scale(data: int8[300, 6]" + integer_literal(1800, 251, 124) +
            ", scale: fp32[100, 2]" + float_literal(200, 9, 4, 0.3f) + ")",
        "constexpr_lut_to_dense(indices: uint4[300, 6]" + integer_literal(1800, 16, 0) + ", lut: fp32[3, 1, 16, 1]" +
            float_literal(48, 47, 9) + ")"}) {
    const auto model = [&](const char* options) {
      return "function main(x: fp32[70, 1]) opset tza18 " + std::string(options) +
             "{\n  i: int32[70, 1] = cast(x: x)\n  w = " + table +
             "\n  y = gather(x: w, indices: i, axis: 0)\n  return y\n}";
    };
    text_model dense(model("")), quantized(model(small_ir_options));
    ASSERT_TRUE(dense.ready() && quantized.ready()) << dense.error << quantized.error;
    // Different kernels show that the option had an effect. With equal ones, the comparison of the
    // rows would say nothing.
    EXPECT_NE(quantized.kernels(), dense.kernels());
    fp32_tensor indices{{70, 1}, {}};
    // As 77 and 300 have no common factor, the 70 rows are all different and out of order: 0, 77,
    // 154, 231, 8 and so on.
    for (int i = 0; i < 70; ++i) indices.values.push_back(float(i * 77 % 300));
    EXPECT_EQ(dense.run({{"x", indices}}).at("y"), quantized.run({{"x", indices}}).at("y"));
  }
}

// A graph for a device with a single matrix product, and the packed weights of this product.
struct device_product {
  // The weights are the first input of the product, and inputs follow the outputs in its list of
  // tensors. packed doesn't own its bytes and stays empty if no kernel matches, so tests check its
  // size before they take parts of it.
  device_product(const std::string& text) : model(text, settings()) {
    init_graph_view(view, model.graph().data, model.graph().size);
    for (const IR::SerializedOperationV3& op : view.operations)
      if (std::string(get_kernel_name(op.kernel_id)).starts_with("KERNEL_MATMUL")) {
        const IR::SerializedTensor& weights = get_op_tensor(view, op, op.output_count);
        packed = {static_cast<const std::byte*>(get_constant_data(view, weights)),
                  size_t(get_tensor_byte_size(view, weights))};
      }
  }
  static model_settings settings() {
    model_settings settings;
    settings.target = 2004;
    settings.predefined_optimizations = 0x08F68E39;
    return settings;
  }
  text_model model;
  GraphView view;
  std::span<const std::byte> packed;
};

TEST(QuantizedWeights, KeepFourBitsOnDevices) {
  constexpr uint64_t n = 256, k = 6;
  // The same numbers, 1 to 9, serve as scales and offsets. Six rows with 256 / 128 = 2 groups each
  // need 12 of them.
  const std::string scales = float_literal(k * n / 128, 9, -1);
  const device_product device("function main(x: fp32[20, 6], b: fp32[256]) opset tza18 " +
                              std::string(small_ir_options) +
                              "{\n  w = constexpr_blockwise_shift_scale(data: uint4[6, 256]" +
                              integer_literal(n * k, 16, 0) + ", scale: fp32[6, 2]" + scales + ", offset: fp32[6, 2]" +
                              scales + ")\n  p = matmul(x: x, y: w)\n  y = add(x: p, y: b)\n  return y\n}");
  ASSERT_EQ(device.model.kernels(), "MATMUL_VXA2_GRP_INT4") << device.model.error;
  std::vector<std::byte> stored(n * k / 2), expected_codes(n * k / 2), table(2 * 64 * sizeof(float));
  // The codes and, below, the scales are rebuilt from the formulas of the literals in the model,
  // with the even code in the low half of a byte.
  for (size_t i = 0; i < n * k; ++i) stored[i / 2] |= std::byte(i * 7 % 16 << (i % 2 * 4));
  std::vector<float> scale;
  for (size_t i = 0; i < k * n / 128; ++i) scale.push_back(float(i * 7 % 9) + 1);
  const int4_matrix matrix{n, k, 1024};
  pack_int4_codes(matrix, false, stored.data(), expected_codes.data());
  // The whole table is compared, including the bytes that the 12 groups don't fill, which start as
  // zeros here.
  pack_int4_table(matrix, {VELTDataTypeFloat32, scale.data(), scale.data(), false, true}, table.data());
  // The calls of first and subspan require that many elements, so the size is asserted before
  // them.
  ASSERT_GE(device.packed.size(), table.size() + expected_codes.size());
  EXPECT_TRUE(std::ranges::equal(table, device.packed.first(table.size())));
  EXPECT_TRUE(std::ranges::equal(expected_codes, device.packed.subspan(table.size(), expected_codes.size())));
}

TEST(QuantizedWeights, KeepThreeBitsOnDevices) {
  constexpr uint64_t n = 128, k = 16;
  const device_product device("function main(x: bf16[20, 16]) opset tza18 " + std::string(small_ir_options) +
                              "{\n  w = constexpr_lut_to_dense(indices: uint3[128, 16]" + integer_literal(n * k, 8, 0) +
                              ", lut: bf16[1, 2, 8, 1]" + float_literal(16, 16, 8) +
                              ")\n  y = linear(x: x, weight: w) with (minimum_compute_type: \"fp32\")\n  return y\n}");
  ASSERT_EQ(device.model.kernels(), "MATMUL_VXA3_DKM_INT3") << device.model.error;
  // The lookup tables have the shape [1, 2, 8, 1]: one block of 128 outputs and two blocks of 8
  // inputs, each with 8 entries of bf16. These entries take 2 * 16 bytes, yet the indices begin
  // only at byte 256 of the packed weights.
  const three_bit_matrix matrix{VELTDataTypeBFloat16, VELTDataTypeFloat32, n, k, 128, 8};
  std::vector<std::byte> stored(n * k * 3 / 8 + 2), tables(256),
      indices(size_t(three_bit_lut_matvec_indices_size(matrix)));
  // Repeats the indices of the model text, i * 7 % 8, as a stream of bits: index 5 is 3 and has
  // bits 15 to 17, so it begins in byte 1 and ends in byte 2.
  for (size_t i = 0; i < n * k; ++i)
    for (size_t bit = 0; bit < 3; ++bit)
      stored[(3 * i + bit) / 8] |= std::byte((i * 7 % 8 >> bit & 1) << (3 * i + bit) % 8);
  std::vector<bf16> entries;
  for (size_t i = 0; i < 16; ++i) entries.push_back(to_bf16(float(int(i * 7 % 16) - 8)));
  ASSERT_EQ(three_bit_lut_matvec_pack_lut(matrix, std::as_bytes(std::span(entries)).data(), tables.data()), 0);
  ASSERT_EQ(three_bit_lut_matvec_pack_indices(matrix, stored.data(), indices.data()), 0);
  ASSERT_GE(device.packed.size(), 256 + indices.size());
  EXPECT_TRUE(std::ranges::equal(tables, device.packed.first(256)));
  EXPECT_TRUE(std::ranges::equal(indices, device.packed.subspan(256, indices.size())));
}

}  // namespace
}  // namespace velt::test
