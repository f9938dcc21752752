// Tests how programs become the compiler's graph: error messages with their locations, and attributes of functions.
#include "frontend/parse_program.h"
#include "qef/library_opsets.h"

#include <velt/qef/text.h>

#include <gtest/gtest.h>

namespace velt::graph_compiler {
namespace {

// Reads one program text while it is constructed and keeps the outcome: a program on success, or a
// null pointer and the messages that explain it. The options hold the address of this object as
// the callback's user data, so it has to stay where it was constructed; the tests make it as a
// local variable and never move it.
struct ParsedModel {
  // Declared before program and therefore destroyed after it, so what the source stored stays
  // alive as long as the program that was read from it.
  std::shared_ptr<const void> storage;
  GraphOptionsInternal options;
  std::unique_ptr<Program> program;
  std::string messages;              // one line per message: "level location: text"

  // With an empty function name the choice is left to parse_program. The tests that rely on this
  // pass texts with a single function.
  explicit ParsedModel(const std::string& text, const std::string& function = "") {
    const auto context = QEF::QEFContext::Make();
    RegisterOpsets(*context);
    const auto parser = QEF::ParserOptions::Make();
    parser->SetPath("m.qef");
    const auto source = QEF::Text::ParseProgram(context, *parser, "qef 1\n" + text);
    // On a syntax error the parser's own text becomes the messages, without level or location, and
    // program stays null. Tests that need a program print this text when their assertion fails.
    if (!source) {
      messages = parser->GetError();
      return;
    }
    storage = source->GetStorage();
    // Sets the bits 1, 2, 4 and 8, so that messages of the levels 2, 4 and 8 that the tests expect
    // get through.
    options.message_mask = 15;
    options.message_user_data = this;
    // A callback that is a plain function pointer can't capture anything, so the object arrives
    // through self. A null location becomes an empty string, which gives lines such as "8 : text".
    options.message_callback = [](uint32_t level, const char* message, const char* location, void* self) {
      static_cast<ParsedModel*>(self)->messages +=
          std::to_string(level) + " " + (location ? location : "") + ": " + message + "\n";
    };
    program = parse_program(*source, options, function);
  }
};

// Each row is a program that must fail, with the complete text of its messages. Locations count
// columns from 1 and point at the statement: in the row with the list constant, 35 characters
// precede "const", hence 2:36. An explicit loc replaces the position, as "solver" and "pool" show.
// The sampling_mode row gets a message of level 4 that doesn't stop the reading, so it returns y
// twice to fail after all.
TEST(Reading, RefusesWithAPlaceAndAReason) {
  const struct { const char *text, *message; } cases[] = {
      {"function f(x: fp32) opset tza18 { return x }",
       "8 m.qef:2:1: Function f has tensor x as both an input and output. Inputs and outputs must be distict, please an explicit "
       "identity op.\n"},
      {"function f(x: fp32) opset tza18 { y = identity(x: x) return y, y }",
       "8 func f: Repeated output tensors are not supported\n"},
      {"function f(x: fp16[4, 4]) opset tza18 { y: fp16[4, 4] = veltlinalg.linalg_lstsq(x: x, y: x) loc \"solver\" return y }",
       "2 solver: VELT Graph Compile: Attempted to parse unsupported op 'veltlinalg.linalg_lstsq' (reversed name 'linalg_lstsq')\n\n"},
      {"function f(x: fp32[...]) opset tza18 { y = identity(x: x) return y }",
       "8 m.qef:2:1: 'x': variadic tensors are not supported by VELTGraph\n"},
      {"function f(i: int32) opset tza18 { const l = list([1, 2], [3, 4]) y = list_read(ls: l, index: i) return y }",
       "8 m.qef:2:36: a constant can't be a list: make_list makes those that operations take\n"},
      {"function f(x: fp32[2]) opset tza18 { const w = [1, 2] with (m2a_attr: \"VELT_pruned\") y = identity(x: x) return y }",
       "8 m.qef:2:38: m2a_attr must be a list of strings\n"},
      {"function f(x: buffer(fp32[4], row_alignment: 48)) opset tza18 { y: fp32[4] = tensor_buffer_to_tensor(input: x) return y }",
       "8 m.qef:2:1: 'x': non power of two row_alignment_in_bytes values are not supported by VELTGraph\n"},
      {"function f(x: fp32) opset tza18 with (VELTOptions: dict(\"SingleThread\": \"TRUE\")) { y = identity(x: x) return y }",
       "8 m.qef:2:1: VELT: Failed to parse VELTOptions.SingleThread, unsupported value 'TRUE'. Must be 'true' or 'false'\n"},
      {"function f(x: fp32) opset tza18 with (VELTOptions: dict(\"StateMode\": \"On\")) { y = identity(x: x) return y }",
       "8 m.qef:2:1: VELT: Failed to parse VELTOptions.StateMode, unsupported value 'On'. Must be one of [ Disabled, Enabled, "
       "Streaming ]\n"},
      {"function f(x: fp32[?]) opset tza18 with (FlexibleShapeInformation: tuple(tuple(\"DefaultShapes\", dict(\"x\": [1, 2])))) "
       "{ y = identity(x: x) return y }",
       "8 m.qef:2:1: Input tensor 'x' and its FlexibleShapeInformation default size have different ranks\n"},
      {"function f(x: fp32[1, 1, 10]) opset tza18 { y: fp32[1, 1, 9] = max_pool(x: x, kernel_sizes: [3], strides: [2], "
       "pad_type: \"valid\", ceil_mode: true) loc \"pool\" return y }",
       "8 pool: input size and padding don't have enough elements to generate output\n"},
      {"function f(x: fp32[1, 1, 2, 2]) opset tza18 { y = resize_bilinear(x: x, target_size_height: 4, target_size_width: 4, "
       "sampling_mode: \"HALF_PIXEL\") return y, y }",
       "4 m.qef:2:47: Ignored unsupported sampling_mode 'HALF_PIXEL'\n"
       "8 func f: Repeated output tensors are not supported\n"},
  };
  for (const auto& test : cases) {
    const ParsedModel reading(test.text);
    EXPECT_FALSE(reading.program) << test.text;
    // Compares everything that was reported, so an additional message fails the row just as a lost
    // one does.
    EXPECT_EQ(reading.messages, test.message);
  }
}

// Functions that reach leaf in different ways: once calls it directly, hidden from inside a branch
// of cond, and twice both directly and through once. The function itself is its own callee.
constexpr const char* calls = R"(
function leaf(x: fp32) opset tza18 { y = square(x: x) return y }
function once(x: fp32) opset tza18 { y: fp32 = call(x: x) with (function: "leaf") return y }
function hidden(c: bool, x: fp32) opset tza18 {
  y: fp32 = cond(pred: c) do { a: fp32 = call(x: x) with (function: "leaf") return a } do { return x }
  return y
}
function twice(x: fp32) opset tza18 {
  y: fp32 = call(x: x) with (function: "leaf")
  z: fp32 = call(x: y) with (function: "once")
  return z
}
function itself(x: fp32) opset tza18 { y: fp32 = call(x: x) with (function: "itself") return y }
)";

// Walks from the output back to the input and collects the kind of each operation on the way, so
// the expected list is in reverse program order. The matmul with a constant matrix has to arrive
// as a matvec.
TEST(Reading, OperatorsBecomeOperations) {
  const ParsedModel reading(R"(
function main(x: fp32[2, 4]) opset tza18 {
  const w = fp32[4, 3]{1.0, 0.0, 0.0, 0.0, 1.0, 0.0, 0.0, 0.0, 1.0, 1.0, 1.0, 1.0}
  h = matmul(x: x, y: w)
  s = add(x: h, y: [0.5, -1.0, 0.25])
  y = relu(x: s)
  return y
})");
  ASSERT_TRUE(reading.program) << reading.messages;
  const Function& function = *reading.program->functions[0];
  std::vector<std::string> kinds;
  // Stops at a tensor without a sole producer, at the function's input, or after ten operations,
  // so that a wrongly connected graph can't keep the loop running.
  for (const Tensor* tensor = function.output_list[0]; const Operation* op = function.find_sole_producer(tensor);) {
    const std::string text = op->to_string();       // "result = kind(operands)"
    // In "y = relu(...)" the first "= " is at 2, so the kind begins at 4 and ends before the
    // parenthesis at 8.
    const size_t begin = text.find("= ") + 2;
    kinds.push_back(text.substr(begin, text.find('(', begin) - begin));
    // Follows only the first operand, which must be the one that leads back to x and not the
    // constant beside it.
    tensor = op->inputs().begin()->second;
    if (tensor == function.inputs[0] || kinds.size() > 9) break;
  }
  EXPECT_EQ(kinds, (std::vector<std::string>{"relu", "add", "matvec"}));
}

// Dashes replace bounds that have no effect because of a mask.
TEST(Reading, SlicesSayWhatTheyTake) {
  const ParsedModel reading(
      "function main(x: fp32[?, 5, 6]) opset tza18 { y = slice_by_index(x: x, begin: [0, 1, 2], "
      "end: [0, 2, 4], end_mask: [true, false, false], squeeze_mask: [false, true, false]) return y }");
  ASSERT_TRUE(reading.program) << reading.messages;
  const Function& function = *reading.program->functions[0];
  // The end of the first axis is a dash because of end_mask, and both bounds of the second are
  // dashes because squeeze_mask is set there. Masks are printed as 1 and 0.
  EXPECT_EQ(function.find_sole_producer(function.output_list[0])->to_string(),
            "y = slice_by_index(x=x, begin=[0,-,2], end=[-,-,4], end_mask=[1,0,0], squeeze_mask=[0,1,0])");
}

// Names in a program aren't null-terminated: this one fills its storage completely.
TEST(Reading, SizesOfListsAreNamedAfterThem) {
  const ParsedModel reading("function main(n: int32) opset tza18 { new_list: list(fp32[?], 2) = "
                        "make_list(init_length: 2, elem_shape: n) y = list_read(ls: new_list, index: 0) return y }");
  ASSERT_TRUE(reading.program) << reading.messages;
  const Function& function = *reading.program->functions[0];
  const Operation* read = function.find_sole_producer(function.output_list[0]);
  // The list is reached through the first input of list_read. Its elem_shape operand is printed
  // under a name made from the list's name, not as the n that the program passed.
  EXPECT_EQ(function.find_sole_producer(read->inputs().begin()->second)->to_string(),
            "new_list = make_list( init_length=2, elem_shape=elem_shape(of:new_list), dtype=fp32)");
}

// The requested function comes first in function_names, followed by those it calls, even from a
// nested block. Meeting a function a second time is an error, which also ends recursion: itself is
// refused at its first call. A failure gives two lines, the cause and then the function that was
// requested.
TEST(Reading, FollowsCallsOfTheNamedFunction) {
  const struct { const char* function; std::vector<std::string> read; } good[] = {
      {"leaf", {"leaf"}}, {"once", {"once", "leaf"}}, {"hidden", {"hidden", "leaf"}}};
  for (const auto& test : good) {
    const ParsedModel reading(calls, test.function);
    ASSERT_TRUE(reading.program) << reading.messages;
    EXPECT_EQ(reading.program->function_names, test.read);
  }
  const struct { const char *function, *message; } bad[] = {{"twice",
              "8 : QEF program calls function leaf multiple times. This is not yet supported\n8 : Failed to parse function: twice\n"},
             {"itself",
              "8 : QEF program calls function itself multiple times. This is not yet supported\n8 : Failed to parse function: itself\n"},
             {"absent", "8 : QEF program does not have function: absent\n8 : Failed to parse function: absent\n"}};
  for (const auto& test : bad) {
    const ParsedModel reading(calls, test.function);
    EXPECT_FALSE(reading.program);
    EXPECT_EQ(reading.messages, test.message);
  }
}

// Options, default shapes and ranges belong to the function, while compute type, attributes and id
// belong to the operation.
TEST(Reading, FunctionsHaveOptionsAndShapesOfTheirOwn) {
  const ParsedModel reading(R"(
function f(x: fp32[?, 4], s: buffer(fp16[3, 5], interleave: [2], row_alignment: 64)) opset tza18
    with (VELTOptions: dict("SingleThread": "true", "PredefinedOptimization": "WaveRNN", "StateMode": "Streaming"),
          FlexibleShapeInformation: tuple(tuple("DefaultShapes", dict("x": [1, 4], "z": [1])),
                                          tuple("RangeDims", dict("x": list([1, 64], [4, 4]))))) {
  y = identity(x: x) with (minimum_compute_type: "bf16", m2a_attr: list("a", "b"), qefId: uint64{7})
  return y
})");
  ASSERT_TRUE(reading.program) << reading.messages;
  // The default shape for z matches no input. That is reported at level 4 and the program is still
  // read.
  EXPECT_EQ(reading.messages,
            "4 m.qef:3:1: FlexibleShapeInformation provides DefaultShapes for 'z' but failed to find an input with that name\n");
  const Function& function = *reading.program->functions[0];
  EXPECT_TRUE(function.options()->get_single_thread());
  EXPECT_EQ(function.options()->get_predefined_optimizations(), uint32_t{PredefinedOptimization::WaveRNN});
  EXPECT_EQ(function.options()->state_mode, StateMode::streaming);
  ASSERT_EQ(function.inputs.size(), 2u);
  Tensor *buffer = function.inputs[0], *x = function.inputs[1];       // sorted by name
  EXPECT_EQ(function.default_shapes.at(x), (std::vector<int64_t>{1, 4}));
  // One pair of smallest and largest size for each dimension; the fixed 4 is written as 4 to 4.
  EXPECT_EQ(function.range_dims.at(x), (std::vector<std::pair<int64_t, int64_t>>{{1, 64}, {4, 4}}));
  // Strides count elements. With an interleave of 2, a row of 5 elements takes 10 places of 2
  // bytes, which is 20 bytes; the alignment raises that to 64 bytes, or 32 elements.
  EXPECT_EQ(buffer->strides, (std::vector<int64_t>{32, 2}));
  const Operation& op = *function.find_sole_producer(function.output_list[0]);
  EXPECT_EQ(op.compute_type, VELTDataTypeBFloat16);
  EXPECT_EQ(op.attributes, (std::set<std::string>{"a", "b"}));
  EXPECT_EQ(op.qef_op_id, 7u);
}

}  // namespace
}  // namespace velt::graph_compiler
