// Tests of functions that return information about a serialized graph.
#include "tests/support/files.h"
#include "tests/support/hand_made_graph.h"
#include "tests/support/messages.h"

#include <velt/graph.h>

#include <gmock/gmock.h>

using namespace velt;
using namespace velt::test;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

constexpr VELTDataType fp32 = VELTDataTypeFloat32;

// Gives each test a fresh graph with one operation, two outputs, two inputs and a constant. It has
// an unknown size, a scalar and unknown strides, so the queries meet these special cases.
class Query : public testing::Test {
 protected:
  Query() {
    auto* z = made.output("z", fp32, {2, 3, 4});
    auto* x = made.input("x", fp32, {2, -1, 4});
    auto* s = made.input("s", fp32, {});
    auto* rows = made.output("rows", fp32, {3, 5});
    // The shape of this output is known but its strides aren't, which is the case that
    // VELTGraphTensorFillStrides handles.
    rows->strides = {IR::dynamic_size, IR::dynamic_size};
    rows->has_dynamic_layout = true;
    made.call(0x7fff, {z, rows}, {x, s, made.constant<float>({2}, {1, 2})}).description = "adds \"s\" to x";
    // The hint supplies 7 for the unknown size of x. It is used only by queries that ask for it.
    made.builder.shape_hints.push_back({IR::ShapeHint::default_shape, x, {2, 7, 4}});
    made.builder.option_user_data = {{"__default", "hello"}, {"other", ""}};
    made.debug_info = true;
    // Comes last, because the image is made from what was set above.
    graph = made.image();
  }
  HandMadeGraph made;
  velt_graph_t graph;
  // take() returns the text logged since the previous call, so each check sees only the messages
  // of the calls before it.
  LogCapture log;
};

TEST_F(Query, Arguments) {
  EXPECT_EQ(VELTGraphGetFunctionCount(graph), 1);
  EXPECT_EQ(VELTGraphGetOutputCount(graph, "main"), 2u);
  // A null name, an empty one and "main" all select the same function here.
  EXPECT_EQ(VELTGraphGetInputCount(graph, nullptr), 2u);
  EXPECT_EQ(VELTGraphGetArgumentCount(graph, ""), 4u);
  const char* names[4] = {"-", "-", "-", "-"};
  // There is room for three of the four names, so the last element has to keep its "-". Outputs
  // come before inputs.
  EXPECT_EQ(VELTGraphGetArgumentNames(graph, nullptr, 3, names), 0);
  EXPECT_THAT(names,
              ElementsAre(testing::StrEq("z"), testing::StrEq("rows"), testing::StrEq("x"), testing::StrEq("-")));
  EXPECT_EQ(VELTGraphGetInputNames_v2(graph, nullptr, 4, names), 0);
  EXPECT_STREQ(names[1], "s");
  EXPECT_EQ(VELTGraphGetOutputNames_v2(graph, nullptr, 4, names), 0);
  EXPECT_STREQ(names[0], "z");
  // This "x" is left over from the call for all arguments, where it came third.
  EXPECT_STREQ(names[2], "x") << "only two outputs are written";
  int32_t intents[4];
  EXPECT_EQ(VELTGraphGetArgumentIntents(graph, nullptr, 4, intents), 0);
  // 2 marks an output and 1 an input.
  EXPECT_THAT(intents, ElementsAre(2, 2, 1, 1));
  EXPECT_EQ(VELTGraphGetArgumentPosition(graph, nullptr, "s"), 3);
  EXPECT_EQ(log.take(), "");

  EXPECT_EQ(VELTGraphGetArgumentPosition(graph, nullptr, "y"), -1);
  EXPECT_EQ(log.take(), "VELT GraphGetArgPosition: Argument 'y' not found");
  EXPECT_EQ(VELTGraphGetArgumentNames(graph, "other", 3, names), -1);
  EXPECT_EQ(log.take(), "VELT VELTGraphGetArgumentNames: function named 'other' not found");
  // The count is unsigned, so a failure is reported as the largest value instead of -1.
  EXPECT_EQ(VELTGraphGetArgumentCount(graph, "other"), ~uint64_t{0});
}

TEST_F(Query, Shapes) {
  VELTNDArrayDescriptor descriptor;
  ASSERT_EQ(VELTGraphGetTensorDescriptor_v2(graph, nullptr, "z", false, &descriptor), 0);
  EXPECT_EQ(descriptor.layout, VELTDataLayout3DFirstMajor);
  // The strides start at the last dimension: 1, then 4, then 3 * 4 = 12.
  EXPECT_THAT(std::span(descriptor.stride, 3), ElementsAre(1, 4, 12));
  ASSERT_EQ(VELTGraphGetTensorDescriptor_v2(graph, nullptr, "x", false, &descriptor), 0);
  // The unknown size becomes 0 here, and with it the outermost stride, 4 * 0. With hints, as in
  // the next call, it is 7.
  EXPECT_THAT(std::span(descriptor.size, 3), ElementsAre(2, 0, 4));
  EXPECT_THAT(std::span(descriptor.stride, 3), ElementsAre(1, 4, 0));
  ASSERT_EQ(VELTGraphGetTensorDescriptor_v2(graph, nullptr, "x", true, &descriptor), 0);
  EXPECT_THAT(std::span(descriptor.size, 3), ElementsAre(2, 7, 4));
  // A scalar is described as an array of one element.
  ASSERT_EQ(VELTGraphGetTensorDescriptor_v2(graph, nullptr, "s", true, &descriptor), 0);
  EXPECT_EQ(descriptor.layout, VELTDataLayout1DFirstMajor);
  EXPECT_EQ(descriptor.size[0] * descriptor.stride[0], 1u);

  VELTTensor tensor;
  ASSERT_EQ(VELTGraphGetTensor(graph, nullptr, "x", false, &tensor), 0);
  EXPECT_STREQ(tensor.name, "x");
  // Unlike the descriptor, this structure keeps -1 for an unknown size, and its strides are in the
  // order of the dimensions. The first would be 4 times the unknown size, so it is -1 too.
  EXPECT_THAT(std::span(tensor.size, 3), ElementsAre(2, -1, 4));
  EXPECT_THAT(std::span(tensor.stride, 3), ElementsAre(-1, 4, 1));
  ASSERT_EQ(VELTGraphGetTensor(graph, nullptr, "rows", false, &tensor), 0);
  ASSERT_EQ(VELTGraphTensorFillStrides(graph, nullptr, "rows", &tensor), 0);
  // A row has 5 elements, but the stride is rounded up to 16 elements, which are 64 bytes of fp32.
  EXPECT_THAT(std::span(tensor.stride, 2), ElementsAre(16, 1));
  EXPECT_EQ(VELTGraphGetTensor(graph, nullptr, "w", false, &tensor), -1);
  EXPECT_THAT(log.take(), HasSubstr("VELTGraphGetTensor: tensor name not found in graph."));
}

TEST_F(Query, UserDataAndOperations) {
  // The null key finds the entry "__default". Its size doesn't include a terminating zero.
  EXPECT_EQ(VELTGraphGetUserData(graph, nullptr).size, 5u);
  EXPECT_EQ(std::memcmp(VELTGraphGetUserData(graph, "__default").data, "hello", 5), 0);
  EXPECT_EQ(VELTGraphGetUserData(graph, "none").data, nullptr);
  EXPECT_EQ(VELTGraphGetOperationCount(graph), 1u);
  EXPECT_EQ(VELTGraphGetPerformanceDataSize(graph), 16u);
  EXPECT_STREQ(VELTGraphGetOperationTypeName(graph, nullptr, 0), "UNKNOWN");
  EXPECT_STREQ(VELTGraphGetDebugString(graph, nullptr, 0), "adds \"s\" to x");
  // The only operation has index 0, so index 1 is refused with a null pointer and a message.
  EXPECT_EQ(VELTGraphGetDebugString(graph, nullptr, 1), nullptr);
  EXPECT_THAT(log.take(), HasSubstr("VELTGraphGetDebugString called on invalid op_id"));
}

TEST_F(Query, Text) {
  const std::string dump = written_text([&](FILE* out) { VELTGraphDumpIR_v2(graph, out); });
  // In the ids the first hexadecimal digit tells outputs (1), inputs (2) and constants (3) apart,
  // while the low digits count the tensors: z, rows, x, s, constant.
  for (const char* line : {"  .ir_version = 5.0\n", "'main' -> #0\n", "    DYNAMIC_SIZES_PRESENT,\n  }\n",
                           "\n  *** INPUTS ***\n  'x' -> 0x2000000000000002\n",
                           "op    0 UNKNOWN: {0x2000000000000002[layout_flags=3], 0x2000000000000003[layout_flags=3], "
                           "0x3000000000000004[layout_flags=3]} -> {0x1000000000000000[layout_flags=3], "
                           "0x1000000000000001[layout_flags=3]} "
                           "param_offset=0 param_size=0\n  adds \"s\" to x\n\n",
                           "0x2000000000000002: user_input type=fp32, shape=[ 2 ? 4 ]\n  x\n",
                           "0x1000000000000001: user_output stride=[ ? ? ]  type=fp32, shape=[ 3 5 ]\n",
                           "-------> key='__default':\n        'hello'\n"})
    EXPECT_THAT(dump, HasSubstr(line));

  const std::string dot = written_text([&](FILE* out) { VELTGraphIRtoDot_v2(graph, out); });
  // Quotes in the description have to be escaped within a label. The number after `input_` is the
  // id 0x2000000000000002 in decimal.
  for (const char* line : {"strict digraph {\n", "op_0 [label = \"0:UNKNOWN\nadds \\\"s\\\" to x\", shape=\"box\"];\n",
                           "input_2305843009213693954 -> op_0 [label = \"x  [2, dyn, 4]\" ];\n", "op_0 -> output_1;\n"})
    EXPECT_THAT(dot, HasSubstr(line));
}

TEST_F(Query, Sizes) {
  // The workspace can't be computed while a size is unknown, even though there is a hint.
  EXPECT_EQ(VELTGraphGetWorkspaceSize_v2(graph, nullptr), -1);
  EXPECT_THAT(log.take(), HasSubstr("VELT IR describes a graph with dynamic sizes"));
  const std::string sizes = written_text([&](FILE* out) { VELTGraphAnalyzeIRSize(graph, out); });
  // x takes 2 * 7 * 4 * 4 = 224 bytes with the hinted size. The outputs take 96 bytes for z and 60
  // for rows, together 156, without the padding of rows.
  for (const char* line :
       {"  - tensor table        240 B\n", "     - x tensor<fp32, [2, 7, 4] 224 B\n", "    Output Memory : 156 B\n",
        "8 B 0x3000000000000004        tensor<fp32, [2] data_size = 8 B padding = 0 B\n",
        "Total data = 8, Total padding = 0 (0.00%)\n"})
    EXPECT_THAT(sizes, HasSubstr(line));

  HandMadeGraph quantized;
  // Five values of 4 bits need 2.5 bytes, rounded up to 3. Another 5 bytes fill the constant up to
  // 8.
  quantized.call(0x7fff, {quantized.output("y", fp32, {5})},
                 {quantized.constant(VELTDataTypeUInt4, {5}, std::as_bytes(std::span("\1\2\3", 3)))});
  EXPECT_THAT(written_text([&](FILE* out) { VELTGraphAnalyzeIRSize(quantized.image(), out); }),
              HasSubstr("uint4, [5] data_size = 3 B padding = 5 B\n"));
}

TEST_F(Query, RefusedGraphs) {
  // Replaces one 32-bit word in a copy of the graph: word 0 is the magic number and word 1 the
  // version. The copy is made of uint64_t so that it stays aligned to 8 bytes and isn't refused
  // for another reason.
  const auto damaged = [&](size_t word, uint32_t value) {
    std::vector<uint64_t> copy(graph.size / 8 + 1);
    std::memcpy(copy.data(), graph.data, graph.size);
    reinterpret_cast<uint32_t*>(copy.data())[word] = value;
    const int64_t count = VELTGraphGetFunctionCount({copy.data(), graph.size});
    // The user data can still be read if only the version is unknown, but not if the magic number
    // is wrong.
    EXPECT_EQ(VELTGraphGetUserData({copy.data(), graph.size}, nullptr).size, word == 1 ? 5u : 0u)
        << "user data answers any version";
    return count;
  };
  EXPECT_EQ(VELTGraphGetFunctionCount({}), -1);
  // Two messages are logged for one call, and the capture joins them without a separator.
  EXPECT_EQ(log.take(),
            "VELTGraphGetFunctionCount: received NULL graph.VELT VELTGraphGetFunctionCount passed invalid graph");
  EXPECT_EQ(VELTGraphGetOperationCount({graph.data, 199}), ~uint64_t{0});
  EXPECT_EQ(log.take(),
            "VELTGraphGetOperationCount: graph size too small.VELTGraphGetOperationCount passed invalid graph");
  EXPECT_EQ(damaged(0, ~IR::magic), -1);
  EXPECT_THAT(log.take(), HasSubstr("VELT VELTGraphGetFunctionCount passed invalid graph"));
  EXPECT_EQ(damaged(1, 0x40000), -1);
  // The version appears in hexadecimal without a prefix.
  EXPECT_EQ(log.take(), "VELT VELTGraphGetFunctionCount passed graph with unsupported ir_version 40000");

  // The extra words leave room for the shift by 4 bytes. The graph itself is intact, so only its
  // address can be the reason for the refusal.
  std::vector<uint64_t> copy(graph.size / 8 + 2);
  std::memcpy(reinterpret_cast<char*>(copy.data()) + 4, graph.data, graph.size);
  EXPECT_EQ(VELTGraphContextMake({reinterpret_cast<char*>(copy.data()) + 4, graph.size}).data, nullptr);
  EXPECT_THAT(log.take(), HasSubstr("not 8-byte aligned"));
}

}  // namespace
