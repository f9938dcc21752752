// Tests the kernels and records that the compiler generates for elementwise operations.
#include "graph/runtime/op_call.h"
#include "ops/arithmetic/records.h"
#include "tests/support/text_model.h"

#include <gmock/gmock.h>
#include <velt/arithmetic.h>

namespace velt::test {
namespace {

// Each body must contain its own return statement, since only the signature and the opset are
// added around it.
std::string make_function(const std::string& arguments, const std::string& body) {
  return "function main(" + arguments + ") opset tza18 { " + body + " }";
}

TEST(ArithmeticOps, AreRewritten) {
  // Computes x * clip(x + 3, 0, 6) / 6 from a = x + 3. For x = 1, a, b and c are 4 and y is 0.667.
  // The text ends with return, so each case appends the outputs it needs.
  const std::string hard_swish =
      "b = clip(x: a, alpha: 0.0, beta: 6.0) c = mul(x: b, y: x) y = mul(x: c, y: 0.1666667) return ";
  // The expected kernels are listed in order, separated by spaces. Returning b as well keeps an
  // intermediate result alive, so the chain can't become one activation and its four operations
  // remain.
  const struct { std::string arguments, body, kernels; } cases[] = {
      {"x: fp32[4]", "a = add(x: 3.0, y: x) " + hard_swish + "y", "ELEMENTWISE_ACTIVATION"},
      {"x: fp32[4]", "a = add(x: 3.0, y: x) " + hard_swish + "y, b",
       "ARITHMETIC_BINARY ARITHMETIC_UNARY ARITHMETIC_BINARY ARITHMETIC_BINARY"},
      {"x: fp32[4]", "y = pow(x: x, y: 2.0) return y", "ARITHMETIC_UNARY"},
      {"x: bf16[4]", "y = pow(x: x, y: bf16{2.0}) return y", "ARITHMETIC_UNARY"},
      {"x: fp32[4]", "const two = fp32[1, 1]{2.0} y = pow(x: x, y: two) return y", "ARITHMETIC_BINARY"},
      {"x: int32[4]", "y = mul(x: x, y: x) return y", "ARITHMETIC_BINARY"},
      // Casts from and to fp16 are fused with an addition.
      {"a: fp16[4], b: fp32[4]", "x: fp32[4] = cast(x: a) y = add(x: x, y: b) return y", "ARITHMETIC_UPCONVERT_ADD"},
      {"a: fp16[4], b: fp32[4]", "x: fp32[4] = cast(x: a) y = add(x: x, y: b) return x, y",
       "CAST_GENERIC ARITHMETIC_UPCONVERT_ADD"},
      {"a: fp32[4]", "x = add(x: a, y: a) y: fp16[4] = cast(x: x) return y", "ARITHMETIC_UPCONVERT_ADD"},
      {"a: fp32[4]", "x = add(x: a, y: a) y: fp16[4] = cast(x: x) return x, y", "ARITHMETIC_BINARY CAST_GENERIC"},
      {"a: fp16[?], b: fp32[?]", "x: fp32[?] = cast(x: a) y = add(x: x, y: b) return y",
       "CAST_DYNAMIC ARITHMETIC_BINARY_DYNAMIC"},
  };
  for (const auto& c : cases) {
    const text_model model(make_function(c.arguments, c.body));
    EXPECT_EQ(model.kernels(), c.kernels) << c.body << "\n" << model.error;
  }
}

// Compiles one operation per case and reads the plan stored in its record: the length of
// contiguous runs, the outer dimension around them, and the blocks for threads. In {1024, 1024,
// 0}, the last stride belongs to b, which is repeated for each of the 4 rows. For 0x100001
// elements, blocks of 0x80001 make two parts of 524289 and 524288 elements, while 0x30000 elements
// of pow already make three blocks of 0x10000.
TEST(ArithmeticOps, StoreHowOperandsAreWalked) {
  const struct {
    const char *arguments, *body;
    uint64_t run_length, rank, size, strides[3];
    bool is_broadcast[2], parallel;
    uint64_t rows_per_chunk, columns_per_chunk;
  } cases[] = {
      {"a: fp32[4, 5, 6], b: fp32[4, 5, 6]", "add", 120, 0, 0, {}, {}, false, 1, 120},
      {"a: fp32[4, 1024], b: fp32[1024]", "add", 1024, 1, 4, {1024, 1024, 0}, {}, false, 4, 1024},
      {"a: fp32, b: fp32[8]", "sub", 8, 0, 0, {}, {true, false}, false, 1, 8},
      {"a: fp32[1, 1], b: fp32[1]", "mul", 1, 0, 0, {}, {true, true}, false, 1, 1},
      {"a: fp32[3, 0], b: fp32[3, 1]", "mul", 0, 0, 0, {}, {true, true}, false, 1, 0},
      {"a: fp32[1048577], b: fp32[1048577]", "add", 0x100001, 0, 0, {}, {}, true, 1, 0x80001},
      {"a: fp32[196608], b: fp32[196608]", "pow", 0x30000, 0, 0, {}, {}, true, 1, 0x10000},
      {"a: fp32[1024, 4096], b: fp32[4096]", "add", 4096, 1, 1024, {4096, 4096, 0}, {}, true, 256, 4096},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.arguments);
    const text_model model(make_function(c.arguments, std::string("y = ") + c.body + "(x: a, y: b) return y"));
    GraphView graph;
    init_graph_view(graph, model.graph().data, model.graph().size);
    ASSERT_EQ(graph.operations.size(), 1u) << model.error;
    const auto& params = op_params<velt_graph_arithmetic_binary_params>(graph, graph.operations[0]);
    const elementwise_runs<3>& runs = params.runs;
    // The extra parentheses keep the macro from splitting its argument at the commas within the
    // braces. Without an outer dimension, its size must be stored as 0.
    EXPECT_THAT((std::array{runs.contig_size, runs.non_contig_rank, runs.non_contig_size[0]}),
                testing::ElementsAre(c.run_length, c.rank, c.size));
    for (size_t i = 0; i < 3; ++i) EXPECT_EQ(runs.non_contig_stride[i][0], c.strides[i]) << i;
    EXPECT_THAT(params.input_is_scalar, testing::ElementsAre(c.is_broadcast[0], c.is_broadcast[1]));
    EXPECT_EQ(runs.use_dispatch, c.parallel);
    EXPECT_EQ(runs.regions_per_block, c.rows_per_chunk);
    EXPECT_EQ(runs.elements_per_block, c.columns_per_chunk);
  }
}

TEST(ArithmeticOps, ChooseKernelsOfOtherProcessors) {
  // Fills in only what these choices are tested for: the length of the runs, and whether the
  // second input, which is operand 2 of the plan, is a scalar.
  const auto choose_kernel = [](uint8_t generation, uint8_t extension, uint32_t function, uint64_t run,
                                bool second_is_scalar, VELTDataType type, TargetUnit unit) {
    nest_plan<3> plan;
    plan.nest.run_length = run, plan.is_broadcast[2] = second_is_scalar;
    return arithmetic_binary_device_kernel_id({type, function, 0, generation, extension, 0}, plan, unit);
  };
  EXPECT_EQ(choose_kernel(2, 0, VELTArithmeticMul, 512, true, VELTDataTypeFloat32, TargetUnit::VXA), 0x1000012u);
  // Differs from the case above only in the run, which is one element shorter, and gets the id
  // 0x101 instead. So 512 is the shortest run for that kernel.
  EXPECT_EQ(choose_kernel(2, 0, VELTArithmeticMul, 511, true, VELTDataTypeFloat32, TargetUnit::VXA), 0x101u);
  EXPECT_EQ(choose_kernel(2, 0, VELTArithmeticMul, 512, true, VELTDataTypeFloat16, TargetUnit::VXA), 0x1000018u);
  EXPECT_EQ(choose_kernel(2, 0, VELTArithmeticAdd, 512, false, VELTDataTypeBFloat16, TargetUnit::VXA), 0x101u);
  EXPECT_EQ(choose_kernel(3, 0, VELTArithmeticMul, 1024, false, VELTDataTypeFloat16, TargetUnit::Default), 0x1000017u);
  EXPECT_EQ(choose_kernel(0, 2, VELTArithmeticAdd, 512, true, VELTDataTypeBFloat16, TargetUnit::SME), 0x100007u);
  EXPECT_EQ(choose_kernel(3, 2, VELTArithmeticAdd, 512, true, VELTDataTypeFloat16, TargetUnit::SME), 0x101u);
}

// Kernels of other processors need long runs, and a dynamic size of 1 makes runs short.
TEST(ArithmeticOps, RunShortRunsOfOtherProcessors) {
  // The compiler knows only the inner size of 1, while the 600 rows come with the input. Both
  // targets have to produce 1 + 1 = 2 in each element.
  for (const int32_t target : {2004, 2013}) {
    text_model model("function main(x: fp32[?, 1]) opset tza18 { y = add(x: x, y: x) return y }",
                     {.target = target, .runs_on_other_target = true});
    const fp32_tensor x{{600, 1}, std::vector<float>(600, 1)}, y{{600, 1}, std::vector<float>(600, 2)};
    EXPECT_EQ(model.run({{"x", x}})["y"], y) << target;
  }
}

TEST(ArithmeticOps, RefuseOperatorsThatATypeLacks) {
  // These statements fail while the model is compiled. The literal 0.5 counts as fp32 and 2 as
  // int32, and neither is converted to the type of the tensor. That is why the first test has to
  // write bf16{2.0}.
  const struct { const char *arguments, *statement, *error_text; } cases[] = {
      {"x: fp32[2]", "y = logical_and(x: x, y: x)", "Relational from fp32 , fp32 to bool is not supported"},
      {"x: bool[2]", "y = less(x: x, y: x)", "Relational from bool , bool to bool is not supported"},
      {"x: fp16[2]", "y = greater(x: x, y: 0.5)", "Relational from fp16 , fp32 to bool is not supported"},
      {"x: fp32[2]", "y = mul(x: x, y: 2)", "requires input operands to have same type: fp32 and int32"},
      {"c: bool[2], x: fp32[2]", "y = select(cond: c, a: x, b: 0)",
       "requires operands to have same type: fp32 and int32"}};
  for (const auto& [arguments, statement, error_text] : cases) {
    text_model model(make_function(arguments, statement + std::string(" return y")));
    EXPECT_FALSE(model.ready());
    EXPECT_THAT(model.error, testing::HasSubstr(error_text));
  }
}

TEST(ArithmeticOps, RefuseSizesThatDoNotBroadcast) {
  const struct { const char *statements, *prefix; } cases[] = {
      {"z = add(x: x, y: y) return z", "VELT Arithmetic"},
      {"z = pow(x: x, y: y) return z", "VELT Arithmetic"},
      {"c = less(x: x, y: x) z = select(cond: c, a: x, b: y) return z", "VELT Arithmetic"},
      {"z = less(x: x, y: y) return z", "VELT Compare"}};
  for (const auto& [statements, prefix] : cases) {
    // Unknown sizes compile, so the mismatch of 3 and 4 elements shows only when the model runs:
    // run() then returns no outputs and sets the error.
    text_model model(make_function("x: fp32[?], y: fp32[?]", statements));
    ASSERT_TRUE(model.ready()) << model.error;
    EXPECT_TRUE(model.run({{"x", {{3}, {1, 2, 3}}}, {"y", {{4}, {1, 2, 3, 4}}}}).empty());
    EXPECT_THAT(model.error,
                testing::HasSubstr(prefix + std::string(": input size[0]=3 does not equal output size of 4 or 1")));
  }
}

}  // namespace
}  // namespace velt::test
