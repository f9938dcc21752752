// Builds programs with the C++ interface instead of parsing them.
#include "tests/qef/parsing.h"

#include <velt/qef/builder.h>

#include <gmock/gmock.h>

namespace QEF {
namespace {

constexpr IRDataType fp32 = IRDataType::Fp32;

// Makes the same program twice, with calls and from text, and compares how the two print.
TEST(ProgramBuilder, MakesWhatATextSays) {
  ProgramBuilder program(test_context());
  program.BeginFunction("main",
                        {{"x", program.TensorType(fp32, {shape::unknown, 2})}, {"choice", program.Type("bool")}},
                        "tza18", {{"note", program.Value("dict(\"a\": [1, 2])")}});
  constexpr float weight[] = {1, 2, 3, 4};
  const std::string first = "h";
  // An argument is the name of an earlier value, a constant of this program, or a list of both.
  program.Add({first}, "linear", {{"x", "x"}, {"weight", program.Constant<float>({2, 2}, weight)}},
              {.attributes = {{"qefId", program.Constant(uint64_t{7})}}, .location = "the first layer"});
  program.BeginBlock();
  program.Add({"a"}, "exp", {{"x", first}});
  // The block is complete here but belongs to no operation yet. Both blocks must end before the
  // `cond` that takes them, and their order in `.blocks` is that of the `do` parts in the text.
  const IRBlock* then_block = program.EndBlock({"a"});
  program.BeginBlock();
  program.Add({"b"}, "concat", {{"values", {"x", first}}, {"axis", program.Constant(0)}});
  const IRBlock* else_block = program.EndBlock({"b"});
  program.Add({{"y", &program.Type("fp32[?, 2]")}}, "cond", {{"pred", "choice"}}, {.blocks = {then_block, else_block}});
  program.EndFunction({"y"});
  const std::unique_ptr<IRProgram> built = program.Finish();

  const Parsed parsed = parse(R"(qef 1
function main(x: fp32[?, 2], choice: bool) opset tza18 with (note: dict("a": [1, 2])) {
    h = linear(x: x, weight: fp32[2, 2]{1, 2, 3, 4}) with (qefId: uint64{7}) loc "the first layer"
    y: fp32[?, 2] = cond(pred: choice)
        do { a = exp(x: h) return a }
        do { b = concat(values: (x, h), axis: 0) return b }
    return y
})");
  ASSERT_TRUE(parsed.program) << parsed.error;
  EXPECT_EQ(Text::PrintProgram(*built), Text::PrintProgram(*parsed.program));
}

TEST(ProgramBuilder, CopiesTypes) {
  ProgramBuilder program(test_context());
  // The optional gives the type a fixed place in memory, which can be overwritten later while the
  // builder might still point to it.
  std::optional<IRTensorValueType> type(std::in_place, fp32, shape{2});
  program.BeginFunction("main", {{"x", *type}}, "tza18");
  program.Add({{"y", &*type}}, "unknown", {{"x", "x"}});        // nothing is inferred: the stated type stays
  program.EndFunction({"y"});
  // Puts another type in the same place before Finish(). If the builder had kept a pointer, `x` or
  // `y` would now be int8[3].
  type.emplace(IRDataType::Int8, shape{3});
  const std::unique_ptr<IRProgram> built = program.Finish();
  const IRFunction& function = *built->FindFunction("main");
  EXPECT_EQ(function.GetInputs()[0].GetType().ToString(), "fp32[2]");
  EXPECT_EQ(function.GetBlock().FindValueType("y", false)->ToString(), "fp32[2]");
}

TEST(ProgramBuilder, RefusesWhatATextCouldNotSay) {
  ProgramBuilder program(test_context()), other(test_context());
  // A null pointer is no block that ended just, so it must be refused like one from elsewhere.
  const IRBlock* foreign = nullptr;
  const IRValue& two = program.Constant(2);
  const auto add = [&](const char* result, const char* name, const std::vector<ProgramBuilder::Argument>& arguments) {
    program.Add({result}, name, arguments);
  };
  // These calls are only stored here and run in this order once `main` is open. Some rely on
  // earlier refusals: EndBlock() finds no open block because the BeginBlock() before it failed,
  // `y` is undefined because no call could add it, and Finish() finds the function open because
  // EndFunction() failed. The sizes are in bytes: fp32[2, 2] needs 4 * 4 = 16, and one float has
  // 4.
  const struct { std::function<void()> call; const char* message; } cases[] = {
      {[&] { add("y", "exp", {{"x", "z"}}); }, "`z` is not defined"},
      {[&] { add("x", "exp", {{"x", "x"}}); }, "`x` is defined already"},
      {[&] { add("y", "exp", {{"y", "x"}}); }, "exp: there is no parameter `y`; it takes x"},
      {[&] { add("y", "exp", {{"x", "x"}, {"x", "x"}}); }, "`x` is given already"},
      {[&] { add("y", "exp", {{"x", other.Constant(1.0f)}}); }, "this constant is another program's"},
      {[&] { add("y`", "exp", {{"x", "x"}}); }, "no name can be `y``"},
      {[&] { add("", "exp", {{"x", "x"}}); }, "a name can't be empty"},
      {[&] { program.Add({"y", "y"}, "split", {{"x", "x"}, {"num_splits", two}, {"axis", program.Constant(0)}}); },
       "`y` is defined already"},
      {[&] { program.Add({"y"}, "exp", {{"x", "x"}}, {.blocks = {foreign}}); }, "exp takes blocks that ended just"},
      {[&] { program.Constant<float>({2, 2}, std::array{1.0f}); }, "fp32[2, 2] has 16 bytes, not 4"},
      {[&] { program.Constant(IRDataType::Bool, {1}, std::array{std::byte{2}}); }, "truth values are 0 or 1"},
      {[&] { program.TensorType(IRDataType{1}, {}); }, "no tensor has elements of this type"},
      {[&] { program.TensorType(fp32, {1, 2, 3, 4, 5, 6, 7, 8, 9}); }, "a tensor has at most 8 dimensions"},
      {[&] { program.TensorType(fp32, shape::of(std::vector<long>(9, 1))); }, "a tensor has at most 8 dimensions"},
      {[&] { program.Constant("cat\r"); }, "a control character stands in this string"},
      {[&] { program.Type("fp32[2] 3"); }, "expected nothing more"},
      {[&] { program.BeginBlock({{"s", IRTensorValueType(IRDataType::String, {})}}); }, "only constants hold strings"},
      {[&] { program.EndBlock({}); }, "no block is open"},
      {[&] { program.EndFunction({"y"}); }, "`y` is not defined"},
      {[&] { program.Finish(); }, "a function is open"}};
  // Gives the calls an open function, with `x` as the only name that is defined.
  program.BeginFunction("main", {{"x", program.TensorType(fp32, {4})}}, "tza18");
  for (const auto& [call, message] : cases) {
    try {
      call();
      // Reached only if the call was accepted.
      ADD_FAILURE() << message;
    } catch (const std::invalid_argument& error) {
      // The message may say more than the part that is compared.
      EXPECT_THAT(error.what(), testing::HasSubstr(message));
    }
  }
  // Rejected calls don't change the program.
  add("y", "exp", {{"x", "x"}});
  program.EndFunction({"y"});
  // Only the `exp` that was accepted counts. Half-added operations of the refused calls would show
  // here, and had one of them defined `y`, the name would have been taken.
  EXPECT_EQ(program.Finish()->FindFunction("main")->GetBlock().GetOperations().size(), 1u);
  // After Finish() the builder refuses even to make a plain scalar type.
  EXPECT_THROW(program.TensorType(fp32, {}), std::invalid_argument);
}

}  // namespace
}  // namespace QEF
