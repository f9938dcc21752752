// The text format: accepted programs, the positions of errors, and the printer.
#include "tests/qef/parsing.h"

namespace QEF {
namespace {

TEST(Text, SaysWhatIsWrongAndWhere) {
  // A position is that of the word at fault: in `  y: fp32[3] = relu(x: x)` the declared type
  // starts at column 6, and in `  y = matmul(x: x, y: w)` the operator at column 7. Some numbers
  // need arithmetic: 65520 is halfway between 65504, the largest fp16, and 65536, so it rounds to
  // infinity; 20000000 fp32 values take 80000000 bytes, more than the 67108864 of 64 MiB; and 2^31
  // x 2^31 fp32 elements have 2^67 bits. The function `g` stands after main, so a call may precede
  // the definition.
  const std::pair<std::string, std::string_view> cases[] = {
      {"", "1:1: expected `qef`, found the end of the text"},
      {"qef 2", "1:5: expected version 1 of the format, found `2`"},
      {"qef 1 # all that follows\n\n func main", "3:2: expected `function`, found `func`"},
      {"qef 1 function f() opset tza19 { return }", "1:26: there is no opset `tza19`"},
      {"qef 1 function f(x: fp33) opset tza18 { return }", "1:21: expected a type, found `fp33`"},
      {"qef 1 function f(list: fp32) opset tza18 { return }",
       "1:18: `list` is a reserved word; as a name it stands in backquotes"},
      {"qef 1 function f() opset tza18 { return 1 }", "1:41: expected the name of a value, found `1`"},
      {"qef 1 function f() opset tza18 { return int32[2]{1} }",
       "1:41: expected the name of a value, found `int32`"},
      {"qef 1 function f(x: fp32, x: fp32) opset tza18 { return }", "1:27: `x` is defined already"},
      {"qef 1 function f() opset tza18 { return } function f() opset tza18 { return }",
       "1:52: function `f` is defined already"},
      {"qef 1 function f(x: fp32[2) opset tza18 { return }", "1:27: expected `,` or `]`, found `)`"},
      {"qef 1 function f(x: fp32[1,1,1,1,1,1,1,1,1]) opset tza18 { return }",
       "1:42: a tensor has at most 8 dimensions"},
      {"qef 1 function f(x: fp32[2147483648, 2147483648]) opset tza18 { return }",
       "1:21: this tensor has more than 2^62 bits"},
      {"qef 1 function f(x: string) opset tza18 { return }", "1:21: only constants hold strings"},
      {in_main("", "y = relu(x: z)"), "3:13: `z` is not defined"},
      {in_main("x: fp32", "y = relu(x: abs(x: x))"), "3:13: `abs` is an operation: give its result a name first"},
      {in_main("x: fp32", "x = relu(x: x)"), "3:1: `x` is defined already"},
      {in_main("x: fp32", "y = relu(x: x, x: x)"), "3:16: `x` is given already"},
      {in_main("x: fp32[2]", "  y: fp32[3] = relu(x: x)"), "3:6: y is fp32[2], not fp32[3]"},
      {in_main("x: fp32[?]", "y: fp32[3] = relu(x: x)"), "3:4: y is fp32[?], not fp32[3]"},
      {in_main("x: fp32[2]", "y: list(fp32, 2) = cast(x: x)"), "3:4: y is a tensor, not list(fp32, 2)"},
      {in_main("x: fp32[2, 4], w: fp32[3, 3]", "  y = matmul(x: x, y: w)"), "3:7: matmul: x has 4 columns, y 3 rows"},
      {in_main("x: fp32", "y = frob(x: x)"), "3:5: there is no operator `frob`"},
      {in_main("x: fp32", "y = softmx(x: x)"), "3:5: there is no operator `softmx`: did you mean `softmax`?"},
      {in_main("x: fp32", "y = conv2d(x: x)"), "3:5: there is no operator `conv2d`: did you mean `conv`?"},
      {in_main("x: fp32", "y = veltx.kbit_quantise(x: x)"),
       "3:5: there is no operator `veltx.kbit_quantise`: did you mean `veltx.kbit_quantize`?"},
      {in_main("x: fp32", "y = ReLU(x: x)"), "3:5: there is no operator `ReLU`: did you mean `relu`?"},
      {in_main("x: fp32", "y = velta.frob(x: x)"), "3:5: there is no opset `velta`"},
      {in_main("x: fp32", "relu(x: x)"), "3:1: relu has 1 results, not 0"},
      // A byte order mark, and a non-breaking space.
      {"\xef\xbb\xbf" + in_main("x: fp32", "\xc2\xa0y = relu(x: x)"),
       "3:1: `\xc2\xa0` is not ASCII: names with it stand in backquotes"},
      {in_main("", "const a = 3000000000"), "3:11: `3000000000` does not fit int32"},
      {in_main("", "const a = int8[2]{1, -129}"), "3:22: `-129` does not fit int8"},
      {in_main("", "const a = uint3{8}"), "3:17: `8` does not fit uint3"},
      {in_main("", "const a = fp16{65520.0}"), "3:16: `65520.0` does not fit fp16"},
      {in_main("", "const a = fp32[2]{1, 2, 3}"), "3:25: there are more values than the 2 of the type"},
      {in_main("", "const a = fp32[3]{1, 2}"), "3:11: fp32[3] needs 3 values, not 2"},
      {in_main("", "const a = fp32[2]{1, 2,}"), "3:24: expected a value, found `}`"},
      {in_main("", "const a = [1, true]"), "3:15: expected a whole number, found `true`"},
      {in_main("", "const a = 1.e5"), "3:11: `1.e5` is no number"},
      {in_main("", "const a = fp32[?]{1}"), "3:11: a constant needs all its sizes"},
      {in_main("", "const a = fp32[20000000]{0}"),
       "3:11: single values fill more than 64 MiB; put large constants into a file"},
      {in_main("", "const a = \"\\x\""), "3:12: only \\\", \\\\, \\n and \\t are escapes"},
      {in_main("", "const a = \"tab\tinside\""), "3:15: a control character stands in this string"},
      {in_main("", "const a = \"open"), "3:11: this string has no end"},
      {in_main("", "const `\xc3\xa9` = 1 const b = \"\xff\""), "3:26: this string is not UTF-8"},
      {in_main("", "const a = list(1, 2.0)"), "3:19: this is fp32, the list began with int32"},
      {in_main("", "const a = 1 with (k: 1, k: 2)"), "3:25: `k` is given already"},
      {in_main("s: state(fp32)", "") + "}", "4:9: expected `function`, found `}`"},
      {"qef 1 function f(s: state(fp32)) opset tza18 { return s }",
       "1:55: `s` is state(fp32), which no block can return"},
      {in_main("x: fp32", "y: fp32 = call(z: x) with (function: \"g\")") +
           " function g(x: fp32) opset tza18 { return x }",
       "3:11: call: `g` needs x"},
      {in_main("x: fp32", "y: fp16 = call(x: x) with (function: \"g\")") +
           " function g(x: fp32) opset tza18 { return x }",
       "3:11: call: y is fp32, not fp16"},
      {in_main("x: buffer(fp32[2], strides: [2])", "y: fp32[2] = call(x: x) with (function: \"g\")") +
           " function g(x: fp32[2]) opset tza18 { return x }",
       "3:19: call: x takes a tensor or a list, not buffer(fp32[2], strides: [2])"},
  };
  for (const auto& [text, error] : cases) {
    const Parsed parsed = parse(text);
    // A failed expectation does not end the loop, so one run shows all wrong cases, and the
    // appended text tells them apart.
    EXPECT_FALSE(parsed.program) << text;
    // The whole message is compared, so a changed word or column fails as well.
    EXPECT_EQ(parsed.error, "main.qef:" + std::string(error)) << text;
  }
}

// A text in the format of the printer is printed unchanged.
TEST(Text, PrintsWhatItReads) {
  // White space counts, from the first `qef` to the newline after the last brace. Names that are
  // reserved words or contain `/` or a space need backquotes. Numbers must be the shortest that
  // read back as the same value of their type: 65500.0 is stored in fp16 as 65504, and 6e-08 as
  // 2^-24, its smallest positive value. A single value that fills a tensor, as in uint3[1000]{5},
  // must stay single.
  const std::string_view text = R"(qef 1

function `a/b`(x: fp16[?, 4], `list`: list(bf16[2], ?), p: pixels(12, [480, ?]), a: fp32[...], s: state(buffer(fp32[2, 3], interleave: [2, 1], strides: [8, ?], row_alignment: 64))) opset tza18 with (list: "\"\\\n", `odd one`: tuple(dict(1: 2.5), list(), tuple())) loc "here" {
    const c0 = [1, -2, 3]
    const c1 = [1.0, 0.1, 1e+20, -inf, nan, 3.4028235e+38, 1e-45]
    const c2 = int32[0]{7}
    const c3 = fp16[2, 2]{0.1, 65500.0, -0.0, 6e-08}
    const c4 = bf16{0.1}
    const c5 = int4[5]{-8, 7, 0, -1, 3}
    const c6 = uint6[5]{63, 0, 1, 32, 9}
    const c7 = uint3[1000]{5}
    const c8 = ["a", "b"]
    const c9 = uint64{18446744073709551615} with (m2a_attr: list("x", "y")) loc "constant"
    const c10 = int64{-9223372036854775808}
    const c11 = [true, false]
    const c12 = string[0]{}
    const c13 = []
    q: uint8[2, 2], z: fp32[2, 1] = veltx.kbit_quantize(x: fp32[2, 4]{1.0}, bits: 4)
    u: fp32 = `odd/op`(list: x, `odd word`: (x, 1))
    return q, z
}
)";
  const Parsed parsed = parse(text);
  // The assertion ends the test here, because the program is dereferenced below.
  ASSERT_TRUE(parsed.program) << parsed.error;
  std::string expected(text);
  // The one exception to the unchanged text: a tensor without elements cannot keep the 7 that
  // would fill it, and an empty int32 list is printed as `[]`. The 11 is the length of
  // `int32[0]{7}`.
  expected.replace(expected.find("int32[0]{7}"), 11, "[]");
  EXPECT_EQ(Text::PrintProgram(*parsed.program), expected);
}

// Weights that were trained in double precision often contain such values.
TEST(Text, NumbersTooSmallForTheirTypeAreZero) {
  // The smallest positive fp32 is 2^-149, about 1.4e-45. The first two values are less than half
  // of it and round to zero, where the second keeps its sign. 1e-45 is more than half, so it
  // rounds up to 2^-149, whose shortest form is again 1e-45. Values that are too large are errors
  // instead, as the first test shows.
  const Parsed parsed = parse(in_main("", "const a = [9.5e-57, -5e-47, 1e-45]"));
  ASSERT_TRUE(parsed.program) << parsed.error;
  EXPECT_EQ(Text::PrintProgram(*parsed.program),
            "qef 1\n\nfunction main() opset tza18 {\n    const a = [0.0, -0.0, 1e-45]\n    return\n}\n");
}

// The deep texts have 100000 levels, far beyond the limit, so a parser that recursed for each
// level without counting could exhaust its stack before it reported anything.
TEST(Text, LimitsEndInAMessage) {
  const auto repeat = [](std::string_view text, size_t n) {
    std::string all;
    while (n-- > 0) all += text;
    return all;
  };
  // The 63 tuples and the number inside them make exactly 64 levels, the deepest literal that is
  // accepted.
  EXPECT_TRUE(parse(in_main("", "const a = " + repeat("tuple(", 63) + "1" + repeat(")", 63))).program);
  // `const a = ` takes 10 columns and each `tuple(` 6, so the 65th tuple starts at column 10 + 64
  // * 6 + 1 = 395. The missing parentheses do not matter, because the error comes first.
  EXPECT_EQ(parse(in_main("", "const a = " + repeat("tuple(", 100000))).error,
            "main.qef:3:395: literals are nested more than 64 levels deep");
  // Each repetition has 18 characters and ends with its brace, so column 64 * 18 = 1152 is the
  // brace of the 64th `cond`. The body of main takes one level itself, which leaves 63 for blocks
  // inside it.
  EXPECT_EQ(parse(in_main("p: bool", repeat("cond(pred: p) do {", 100000))).error,
            "main.qef:3:1152: blocks are nested more than 64 levels deep");
  std::string functions = "qef 1\n";
  for (int i = 0; i <= 1024; ++i) functions += "function f" + std::to_string(i) + "() opset tza18 { return }\n";
  EXPECT_EQ(parse(functions).error, "main.qef:1026:1: there are more than 1024 functions");

  // The names have equal hashes in a table of this size. So each lookup would search through all previous names.
  std::string constants;
  // Counts only the names that are kept. About one candidate in 4096 qualifies, so the loop tries
  // some six million to find 1500.
  for (size_t i = 0, names = 0; names < 1500; ++i) {
    const std::string name = "n" + std::to_string(i);
    // A multiple of 4096 has zeros in its low 12 bits, so these names share a slot in a table of
    // 4096 entries. This works only while the parser's hash agrees with std::hash.
    if (std::hash<std::string>()(name) % 4096 == 0) constants += "const " + name + " = 1\n", ++names;
  }
  // The error concerns the names together, so it points to the start of the text and not to one
  // constant.
  EXPECT_EQ(parse(in_main("", constants)).error,
            "main.qef:1:1: the names of this program were chosen to have equal hashes");
}

}  // namespace
}  // namespace QEF
