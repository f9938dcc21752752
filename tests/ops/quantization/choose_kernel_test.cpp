/*
 * Checks which kernel a quantization operation gets, first by asking select_quantization_kernel
 * directly, then by compiling small models and looking for kernel names. The model tests paste an
 * operation or its operands into program text, so a case is little more than that piece and the
 * expected kernel or message. Some operands are refused at compile time, while an indivisible
 * number of indices known only at run time, or a scale that isn't a float, makes the run fail.
 */
#include "ops/quantization/choose_kernel.h"
#include "tests/support/text_model.h"

#include <gtest/gtest.h>

namespace velt {
namespace {

constexpr auto fp32 = VELTDataTypeFloat32, fp16 = VELTDataTypeFloat16, int4 = VELTDataTypeInt4,
               uint4 = VELTDataTypeUInt4, int8 = VELTDataTypeInt8, uint8 = VELTDataTypeUInt8;

TEST(QuantizationKernels, FollowSchemesTypesAndBlocks) {
  using enum quantization_scheme;
  constexpr auto along_one_axis = quantization_kernel_query::along_one_axis,
                 along_several_axes = quantization_kernel_query::along_several_axes;
  constexpr auto dequantize = true, quantize = false, kbit = true, affine = false;
  // Several rows differ in one field to show what decides the choice. For symmetric_lut with uint4
  // data, the seventh field alone turns 0x1ec4 into 0, the result where no kernel fits. For
  // asymmetric_scale_outside along several axes, changing the sixth field from fp32 to int4 turns
  // 0x2214 into 0x2300.
  const struct {
    quantization_kernel_query operation;
    uint32_t kernel;
  } cases[] = {
      {{dequantize, affine, symmetric_full, int8, fp32}, 0x1fa8},
      {{dequantize, affine, asymmetric_integer_zero_point, uint8, fp32, uint8, false, along_one_axis}, 0x1fd8},
      {{dequantize, affine, asymmetric_integer_zero_point, uint8, fp32, fp32, false, along_one_axis}, 0x2300},
      {{dequantize, kbit, symmetric_full, uint4, fp16, 0, false, along_one_axis, true}, 0x1ea4},
      {{dequantize, kbit, asymmetric, uint4, fp16, fp16, false, along_one_axis, true}, 0x1e84},
      {{dequantize, kbit, symmetric_lut, uint4, fp16, fp16, true, along_one_axis, true}, 0x1ec4},
      {{dequantize, kbit, symmetric_lut, uint4, fp16, fp16, false, along_one_axis, true}, 0},
      {{dequantize, kbit, symmetric_lut, uint8, fp16, 0, true, along_one_axis, true}, 0},
      {{dequantize, kbit, symmetric_full, int4, fp32, 0, false, along_several_axes}, 0x2204},
      {{dequantize, kbit, asymmetric_scale_outside, int4, fp32, fp32, false, along_one_axis, true}, 0x1ee4},
      {{dequantize, kbit, asymmetric_scale_outside, int4, fp32, fp32, false, along_several_axes}, 0x2214},
      {{dequantize, kbit, asymmetric_scale_outside, int4, fp32, int4, false, along_several_axes}, 0x2300},
      {{dequantize, kbit, symmetric_full, int8, fp32, 0, false, along_one_axis, true}, 0x2300},
      // no other kernel supports this scheme
      {{dequantize, kbit, asymmetric_scale_outside, int8, fp32, int8}, 0x2300},
      // no other kernel supports this scheme
      {{dequantize, affine, asymmetric_integer_zero_point, int4, fp32, fp32}, 0x2300},
      {{dequantize, kbit, symmetric_full, fp16, fp32}, 0x2300},
      {{dequantize, kbit, asymmetric_scale_outside, fp16, fp32, int8}, 0},
      {{dequantize, affine, symmetric_full, VELTDataTypeInt16, fp32}, 0},
      {{quantize, affine, symmetric_full, fp32, int8}, 0x1f28},
      {{quantize, affine, asymmetric_integer_zero_point, fp32, int8, int8, false, along_one_axis}, 0x1f58},
      {{quantize, kbit, asymmetric, fp32, uint4, fp32, false, along_one_axis, true}, 0x1e04},
      {{quantize, kbit, symmetric_restricted, fp32, uint4, 0, false, along_one_axis, true}, 0x1e34},
      {{quantize, kbit, symmetric_lut, fp32, uint4, 0, true, along_one_axis, true}, 0x1e44},
      {{quantize, kbit, asymmetric, fp32, uint8, fp32, false, along_one_axis, true}, 0},
  };
  // The pointer difference is the index of the row, which identifies the failing case.
  for (const auto& row : cases) EXPECT_EQ(select_quantization_kernel(row.operation), row.kernel) << &row - cases;
}

// Constants are dequantized at compile time, unless the graph is optimized for size: then kernels dequantize them.
TEST(QuantizedConstants, StaySmallWhereTheGraphDoes) {
  // The shapes decide the kernel. With 4x64 data, a 4x2 scale makes blocks of 64 / 2 = 32 along
  // one axis, which suits the 1D kernel, but a 2x2 scale also groups the rows in pairs and needs
  // the ND one. In the last row, each uint8 packs two 4-bit values, so 32 bytes give 64 columns.
  const struct {
    const char *operation, *kernel;
  } cases[] = {
      {"constexpr_blockwise_shift_scale(data: int4[4, 64]{1}, scale: fp32[4, 2]{1})",
       "KBIT_DEQUANTIZE_1D_SYMMETRIC_4BIT"},
      {"constexpr_blockwise_shift_scale(data: int4[4, 64]{1}, scale: fp32[2, 2]{1})", "DEQUANTIZE_ND_SYMMETRIC_4BIT"},
      {"constexpr_lut_to_dense(indices: uint3[8, 8]{1}, lut: fp32[1, 1, 8, 1]{1})", "BLOCK_DEPALETTIZE_UINT3_GENERIC"},
      {"constexpr_affine_dequantize() with (axis: int32{0}, quantized_data: int8[8, 8]{1}, scale: fp32{1}, "
       "zero_point: int8{1})",
       "AFFINE_DEQUANTIZE"},
      {"veltx.kbit_dequantize(x: uint8[4, 32]{1}, scale: fp32[4, 2]{1}, bits: 4, group_size: 32, output_shape: [4, "
       "64])",
       "KBIT_DEQUANTIZE_1D_SYMMETRIC_4BIT"},
  };
  for (const auto& row : cases)
    for (const bool prefers_size : {false, true}) {
      const test::text_model model(
          "function main(x: fp32[1]) opset tza18 " +
          std::string(prefers_size ? "with (VELTOptions: dict(\"OptimizationPreference\": \"IRSize\")) " : "") +
          "{\n  q = " + row.operation + "\n  y = add(x: x, y: q)\n  return y\n}");
      ASSERT_TRUE(model.ready()) << model.error;
      // The kernel must be present with the size preference and absent without it, so both halves
      // of the rule are checked.
      EXPECT_EQ(model.kernels().find(row.kernel) != std::string::npos, prefers_size) << model.kernels();
    }
}

// Operands that validation rejects when the model is compiled.
TEST(QuantizationKernels, RefuseOtherOperands) {
  const struct {
    // The result text is pasted in front of the equals sign, so it can also hold whole statements
    // that come first. One row uses this to define v with an unknown number of rows, which can't
    // be shown to be a multiple of 3. In the last row the mask 11 is binary 1011, which has three
    // bits set for two values.
    const char *operation, *message, *result = "q";
  } cases[] = {
      {"constexpr_blockwise_shift_scale(data: int8[4, 6]{1}, scale: fp32[4, 4]{1})",
       "input->size[1] = 6 is not an exact multiple of scale->size[1] = 4"},
      {"constexpr_blockwise_shift_scale(data: v, scale: fp32[3, 1]{1})",
       "input->size[0] = ? is not an exact multiple of scale->size[0] = 3",
       "n = non_zero(x: x)\n  v: int8[?, 1] = cast(x: n)\n  q"},
      {"constexpr_blockwise_shift_scale(data: int8[4, 6]{1}, scale: fp32[4, 6]{1}, offset: fp32[4, 1]{1})",
       "scale->size[1] = 6 is not the same as offset->size[1] = 1"},
      {"dequantize(input: int16[4, 6]{1}, scale: fp32{1})", "unsupported (de)quantization operation"},
      {"veltx.kbit_dequantize(x: uint8[4, 2]{1}, scale: fp32[4, 1]{1}, bits: 4, custom_lut: fp32[8]{1}, "
       "output_shape: [4, 4])", "unsupported (de)quantization operation"},
      {"constexpr_sparse_to_dense(nonzero_data: v, mask: uint8[1]{11})", "mask has 3 bits set, nonzero_data 2 values",
       "v: fp32[2] = constexpr_cast(source_val: fp16[2]{1})\n  q: fp32[4]"},
  };
  for (const auto& row : cases) {
    // The size preference matters here: without it, constants would be dequantized at compile time
    // instead of being left to the kernels.
    const test::text_model model(
        "function main(x: fp32[1]) opset tza18 with (VELTOptions: dict(\"OptimizationPreference\": \"IRSize\")) "
        "{\n  " + std::string(row.result) + " = " + row.operation + "\n  y = reduce_sum(x: q)\n  return y\n}");
    EXPECT_FALSE(model.ready());
    EXPECT_NE(model.error.find(row.message), std::string::npos) << row.operation << ": " << model.error;
  }
}

TEST(QuantizationKernels, DivideADynamicNumberOfIndicesAmongTables) {
  // Each of the three tables repeats one value 256 times, enough for any uint8 index, so the
  // output tells which table was used and not which entry. Six indices make 6 / 3 = 2 per table,
  // hence 5, 5, 6, 6, 7, 7.
  test::text_model model("function main(x: fp32[?, 1]) opset tza18 {\n  indices: uint8[?, 1] = cast(x: x)\n"
                         "  tables = tile(x: fp32[3, 1, 1, 1]{5, 6, 7}, reps: [1, 1, 256, 1])\n"
                         "  y = constexpr_lut_to_dense(indices: indices, lut: tables)\n  return y\n}");
  const test::fp32_tensor x{{6, 1}, {0, 1, 2, 3, 4, 5}}, y{{6, 1}, {5, 5, 6, 6, 7, 7}};
  EXPECT_EQ(model.run({{"x", x}})["y"], y) << model.error;
  // The same model accepts or refuses an input by its size, since the number of indices is known
  // only when it runs.
  EXPECT_TRUE(model.run({{"x", {{4, 1}, {0, 1, 2, 3}}}}).empty()) << "4 isn't a multiple of 3";
}

TEST(QuantizationKernels, SayThatScalesMustBeFloats) {
  // Each row makes one of the two scales an integer literal and leaves the other a float, so both
  // operations are checked separately.
  const struct { const char *quantization_scale, *dequantization_scale; } cases[] = {{"1", "1.0"}, {"1.0", "1"}};
  for (const auto& row : cases) {
    test::text_model model("function main(x: fp32[2]) opset tza18 {\n  q: int8[2] = quantize(input: x, scale: " +
                           std::string(row.quantization_scale) + ")\n  y: fp32[2] = dequantize(input: q, scale: " +
                           row.dequantization_scale + ")\n  return y\n}");
    ASSERT_TRUE(model.ready()) << model.error;
    std::string log;
    // The lambda captures nothing and reaches the log through its last argument, the pointer
    // registered along with it. It appends, so a later message doesn't erase an earlier one.
    const auto append_message = [](uint32_t, const char* message, const char*, void* text) {
      *static_cast<std::string*>(text) += message;
    };
    VELTGraphContextSetMessageLogCallback(model.context(), append_message, &log);
    // The model compiles even with the integer scale; the mistake shows only as a missing result
    // and a logged message, so the callback has to be set before this run.
    EXPECT_FALSE(model.run({{"x", {{2}, {1, 2}}}}).contains("y"));
    EXPECT_NE(log.find("the scale must be a float"), std::string::npos) << log;
  }
}

}  // namespace
}  // namespace velt
