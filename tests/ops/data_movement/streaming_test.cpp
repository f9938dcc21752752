// Streaming states: each execution appends new elements.
#include "tests/support/text_model.h"

#include <gmock/gmock.h>

namespace velt::test {
namespace {

// A weighted sum of three adjacent elements, for the two new elements of an execution.
constexpr const char* weighted_sum = R"(
    a = slice_by_index(x: all, begin: [0], end: [-2])
    b = slice_by_index(x: all, begin: [1], end: [-1])
    c = slice_by_index(x: all, begin: [2], end: [0], end_mask: [true])
    c2 = mul(x: c, y: 100.0)
    b2 = mul(x: b, y: 10.0)
    ab = add(x: a, y: b2)
    y = add(x: ab, y: c2)
    return y
}
)";

// Each output element is s[i] + 10 * s[i + 1] + 100 * s[i + 2]. The step function sees a window of
// four elements: two from the previous execution and two new ones. The slice update by itself
// leaves the first two elements as they are, so the results match those for the whole sequence
// only if streaming moves the window by two elements per execution.
TEST(Streaming, EqualsTheWholeSequence) {
  const std::string head = "with (VELTOptions: dict(\"StateMode\": \"Streaming\")) {", text = R"(
function step(x: fp32[2], s: state(fp32[4])) opset tza18 )" + head + R"(
    old = read_state(input: s)
    new = slice_update(x: old, update: x, begin: [2], end: [4])
    write_state(input: s, data: new)
    all = read_state(input: s)
)" + weighted_sum + "function whole(all: fp32[?]) opset tza18 {" + weighted_sum;
  const std::string text_in_halves = R"(
function step(x: fp32[2], s: state(fp16[4])) opset tza18 )" +
                                     head + R"(
    added: fp16[2] = cast(x: x)
    old = read_state(input: s)
    new = slice_update(x: old, update: added, begin: [2], end: [4])
    write_state(input: s, data: new)
    halves = read_state(input: s)
    all: fp32[4] = cast(x: halves)
)" + weighted_sum;
  // The second model is written in fp32 and converted down to fp16, the third has an fp16 state
  // and is converted up to fp32. Elements are at most 16, so a weighted sum is at most 16 * 111 =
  // 1776. fp16 represents all integers up to 2048, which is why the results can be compared
  // exactly.
  model_settings settings, downconverted, upconverted;
  settings.streaming = downconverted.streaming = upconverted.streaming = "step";
  downconverted.downconvert_mode = VELTDataTypeFloat16;
  upconverted.upconvert_mode = VELTDataTypeFloat32;
  text_model stream(text, settings), downconverted_stream(text, downconverted),
      upconverted_stream(text_in_halves, upconverted), model(text);
  ASSERT_TRUE(stream.ready() && downconverted_stream.ready() && upconverted_stream.ready() && model.ready())
      << stream.error << downconverted_stream.error << upconverted_stream.error;

  fp32_tensor sequence{{202}, std::vector<float>(202)};
  // The first two elements stay 0, as they stand for the state before the first execution.
  for (size_t i = 2; i < 202; ++i) sequence.values[i] = float(i * i % 17);
  const fp32_tensor expected = model.run({{"all", sequence}}, "whole").at("y");
  for (size_t i = 0; i < 200; i += 2) {
    // For i = 0, x is {4, 9} and the window is {0, 0, 4, 9}, which gives 400 and 0 + 40 + 900 =
    // 940.
    const fp32_tensor x{{2}, {sequence.values[i + 2], sequence.values[i + 3]}};
    for (text_model* streaming_model : {&stream, &downconverted_stream, &upconverted_stream}) {
      const auto results = streaming_model->run({{"x", x}}, "step");
      ASSERT_FALSE(results.empty()) << streaming_model->error;
      ASSERT_THAT(results.at("y").values, testing::ElementsAre(expected.values[i], expected.values[i + 1])) << i;
    }
  }
}

TEST(Streaming, IsRefusedWhereTheStepIsNotClear) {
  const auto compile_error = [](const std::string& state, const std::string& update, const std::string& operations) {
    return text_model("function main(x: " + update + ", s: state(" + state + ")) opset tza18 " +
                      "with (VELTOptions: dict(\"StateMode\": \"Streaming\")) { old = read_state(input: s)\n" +
                      operations + "\nreturn old }")
        .error;
  };
  using testing::HasSubstr;
  const std::string write = "write_state(input: s, data: new)";
  // The update is smaller than the state in both dimensions, so either could be the streaming
  // axis.
  EXPECT_THAT(compile_error("fp32[4, 4]", "fp32[2, 2]",
                            "new = slice_update(x: old, update: x, begin: [0, 0], end: [2, 2])\n" + write),
              HasSubstr("StateMode=Streaming cannot determine streaming size and/or axis"));
  EXPECT_THAT(compile_error("buffer(int8[4], strides: [?])", "int8[1]",
                            "new = slice_update(x: old, update: x, begin: [3], end: [4])\n" + write),
              HasSubstr("StateMode=Streaming cannot determine streaming size"));
  // Here add replaces the whole state, and no slice tells how many of its elements are new.
  EXPECT_THAT(compile_error("fp32[4]", "fp32[4]", "new = add(x: old, y: x)\n" + write),
              HasSubstr("Failed to determine streaming size for state s"));
}

}  // namespace
}  // namespace velt::test
