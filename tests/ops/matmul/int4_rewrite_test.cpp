/*
 * Compiles small text models for device targets, then checks which kernels their matrix products
 * become and how the constant weights are packed. A device_model compiles the text and opens a
 * view of the resulting graph, so that tests take kernel names and errors from the model, and
 * operations and constant bytes from the view. The expected bytes come from direct calls of
 * quantize_to_int4 on the same weights, which the test computes with the formula of
 * weight_literal.
 */
#include "graph/ir/options.h"
#include "ops/matmul/devices/int4_weights.h"
#include "tests/support/text_model.h"

#include <gtest/gtest.h>

namespace velt::test {
namespace {

struct device_model {
  explicit device_model(const std::string& text, int32_t target = 2004) : model(text, settings_for(target)) {
    init_graph_view(view, model.graph().data, model.graph().size);
  }
  static model_settings settings_for(int32_t target) {
    model_settings settings;
    settings.target = target;
    settings.predefined_optimizations = PredefinedOptimization::KORV;
    return settings;
  }
  text_model model;
  GraphView view;
};

// Since 7 and 31 have no common factor, the values run through all integers from -15 to 15 before
// they repeat: -15, -8, -1, 6, 13, then 35 % 31 - 15 = -11.
std::string weight_literal(size_t n) {
  std::string text;
  for (size_t i = 0; i < n; ++i) text += (i ? ", " : "") + std::to_string(int(i * 7 % 31) - 15) + ".0";
  return "{" + text + "}";
}

std::string product_model(const std::string& type, const std::string& k, const std::string& n, size_t count) {
  return "function main(x: " + type + "[20, " + k + "], b: " + type + "[" + n + "]) opset tza18 {\n const w = " +
         type + "[" + k + ", " + n + "]" + weight_literal(count) +
         "\n y = matmul(x: x, y: w)\n z = add(x: y, y: b) return z }";
}

TEST(Int4Rewrite, KernelsOfTargets) {
  // The add has no kernel of its own in the first four cases, but remains as ARITHMETIC_BINARY in
  // the last. Each count is k * n.
  const struct { const char *type, *k, *n; size_t count; int32_t target; const char* kernels; } cases[] = {
      {"fp32", "4", "128", 512, 2003, "MATMUL_VXA2_GRP_INT4"},
      {"fp32", "4", "128", 512, 2004, "MATMUL_VXA2_GRP_INT4"},
      {"fp16", "4", "128", 512, 2004, "MATMUL_VXA3_GRP_INT4_V2"},
      {"bf16", "4", "256", 1024, 2004, "MATMUL_VXA3_GRP_INT4_V2"},
      {"bf16", "8", "256", 2048, 2004, "KORV_MATMUL_2x2_INDEXED4_VXA3 ARITHMETIC_BINARY"}};
  for (const auto& c : cases) {
    const device_model device(product_model(c.type, c.k, c.n, c.count), c.target);
    EXPECT_EQ(device.model.kernels(), c.kernels) << c.type << " " << c.k << device.model.error;
  }
}

// The packed constant has the tables of both matrices, each padded to whole chunks, and then the codes of both.
TEST(Int4Rewrite, PacksEveryMatrix) {
  const std::string text = "function main(x: fp32[2, 1, 4]) opset tza18 {\n const w = fp32[2, 4, 128]" +
                           weight_literal(1024) + "\n y = matmul(x: x, y: w) return y }";
  const device_model device(text);
  ASSERT_EQ(device.view.operations.size(), 1u) << device.model.error;
  const IR::SerializedOperationV3& op = device.view.operations[0];
  const IR::SerializedTensor& packed = get_op_tensor(device.view, op, op.output_count);
  const auto* data = static_cast<const std::byte*>(get_constant_data(device.view, packed));
  // A table takes 512 bytes, so the tables start at 0 and 512, and the codes, 4 * 128 / 2 = 256
  // bytes for each matrix, at 1024 and 1280.
  constexpr size_t table = 2 * 64 * sizeof(float), codes = 2 * table;
  ASSERT_GE(get_tensor_byte_size(device.view, packed), int64_t{codes + 512});
  for (size_t i = 0; i < 2; ++i) {
    std::vector<float> weights(512);
    for (size_t j = 0; j < 512; ++j) weights[j] = float(int((i * 512 + j) * 7 % 31) - 15);
    std::vector<std::byte> expected_codes(256), expected_table(table);
    quantize_to_int4(VELTDataTypeFloat32, {128, 4}, weights.data(), 128, expected_codes.data(), expected_table.data());
    EXPECT_TRUE(std::ranges::equal(expected_table, std::span(data + i * table, table))) << i;
    EXPECT_TRUE(std::ranges::equal(expected_codes, std::span(data + codes + i * 256, 256))) << i;
  }
}

}  // namespace
}  // namespace velt::test
