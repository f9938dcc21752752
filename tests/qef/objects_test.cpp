// The objects of a parsed program: operations, values, data files and validation.
#include "tests/qef/parsing.h"

#include "qef/slice_rules.h"
#include "tests/support/files.h"

#include <filesystem>

#include <sys/stat.h>

namespace QEF {
namespace {

// The inputs are out of alphabetical order, one constant has a negative axis, and an argument list
// mixes names with an unnamed constant; the expectations below depend on these details.
constexpr std::string_view program_text = R"(qef 1
function main(z: fp32[2, 3], a: state(fp32)) opset tza18 with (VELTOptions: dict("SingleThread": "true", "StateMode": "Enabled")) {
    const axes = [1, -2]
    const w = fp16{0.5}
    s = reduce_sum(x: z, axes: axes, keep_dims: true) with (qefId: uint64{7}, m2a_attr: list("p", "q")) loc "sum"
    t = concat(values: (z, z, fp32[1, 3]{2}), axis: 0)
    u = veltlinalg.linalg_lstsq(x: w, y: w)
    return t, s
})";

TEST(Objects, OperationsAnswerTheirReaders) {
  // States the type of `u`, which the text leaves out.
  const Parsed parsed = parse(std::string(program_text).replace(program_text.find("u ="), 3, "u: fp16 ="));
  ASSERT_TRUE(parsed.program) << parsed.error;
  const IRProgram& program = *parsed.program;
  EXPECT_EQ(program.GetFunctions().size(), 1u);
  EXPECT_FALSE(program.FindFunction("other"));
  const IRFunction& function = *program.FindFunction("main");
  EXPECT_EQ(function.GetInputs()[0].GetName(), "a");               // in ascending order, like a function's arguments
  EXPECT_EQ(function.GetBlock().GetInputs()[0].GetName(), "z");    // in the order of the text
  const IRDictionaryValue* options = function.TryGetAttribute("VELTOptions")->TryAsDictionary();
  // Dictionaries keep the order of the text: `StateMode` is the second key.
  EXPECT_EQ(options->GetValues()[1].first->GetScalar<std::string>(), "StateMode");

  const auto operations = function.GetBlock().GetOperations();
  // Named constants are operations, too, so `axes` and `w` take the places 0 and 1, and `s` comes
  // third.
  const IROperation &constant = *operations[0], &sum = *operations[2], &concat = *operations[3],
                    &lstsq = *operations[4];
  // A constant keeps its value in the attribute `val`.
  EXPECT_EQ(constant.GetAttributes().at("val").value->AsTensor().GetDataView<int32_t>()[1], -2);
  EXPECT_EQ(constant.GetLocation().ToString(), "main.qef:3:5");
  EXPECT_EQ(sum.GetLocation().ToString(), "sum");
  EXPECT_EQ(sum.GetAttribute("qefId").GetScalar<uint64_t>(), 7u);
  EXPECT_EQ(sum.GetAttribute("m2a_attr").AsList().GetValues()[1]->GetScalar<std::string>(), "q");
  EXPECT_EQ(sum.GetAttribute("m2a_attr").AsList().GetValues()[1]->ToString(), "\"q\"");
  // The inferred type is printed even though the text has none. Axes 1 and -2 are both dimensions
  // of fp32[2, 3], and keep_dims leaves each with size 1.
  EXPECT_EQ(sum.ToString(),
            "s: fp32[1, 1] = reduce_sum(x: z, axes: axes, keep_dims: true) with (qefId: uint64{7}, m2a_attr: "
            "list(\"p\", \"q\")) loc \"sum\"");
  EXPECT_EQ(sum.GetArgumentName("axes"), "axes");                  // named constants have values, too
  EXPECT_EQ(sum.GetParameterValue("axes").AsTensor().GetDataView<int32_t>().size(), 2u);
  EXPECT_TRUE(sum.IsParameterSet("x"));
  // `x` is an input of the function, so it is set but its value isn't known.
  // TryGetParameterValue() returns null then, where GetParameterValue() throws.
  EXPECT_FALSE(sum.TryGetParameterValue("x"));
  EXPECT_THROW(sum.GetParameterValue("x"), std::out_of_range);
  EXPECT_THROW(sum.GetAttribute("val"), std::out_of_range);
  EXPECT_EQ(concat.GetArgumentCount("values"), 3u);
  // The third value is a constant written in place, which has no name.
  EXPECT_EQ(concat.GetArgumentName("values", 2), "");
  // A single number in the braces fills the whole tensor, so the last of three elements is 2 as
  // well.
  EXPECT_EQ(concat.GetParameterValue("values", 2).AsTensor().GetDataView<float>()[2], 2.0f);
  // Parameters are in the order of their names, though `values` is written first.
  EXPECT_EQ(concat.GetParameters().begin()->name, "axis");
  EXPECT_EQ(lstsq.GetOperatorName(), "veltlinalg.linalg_lstsq");
  EXPECT_EQ(lstsq.GetOpset()->GetName(), "veltlinalg");
  // Only operators with a prefix such as `veltlinalg.` name an opset of their own.
  EXPECT_EQ(sum.GetOpset(), nullptr);
  // The concatenation along axis 0 has 2 + 2 + 1 = 5 rows.
  EXPECT_EQ(function.GetBlock().FindValueType("t", true)->ToString(), "fp32[5, 3]");
  EXPECT_EQ(function.GetBlock().FindValue("w", true)->GetScalar<Fp16>().GetFloat(), 0.5f);
  // The type of a computed value is known, but not its value.
  EXPECT_EQ(function.GetBlock().FindValue("t", true), nullptr);
}

TEST(Objects, ValuesOutliveTheirProgram) {
  Parsed parsed = parse(in_main("", "const a = uint3[4]{1, 2, 7, 4} const s = \"text\""));
  const auto operations = parsed.program->FindFunction("main")->GetBlock().GetOperations();
  // Share() must come before the program is destroyed; from then on these two pointers alone keep
  // the values alive.
  const auto packed = operations[0]->GetAttribute("val").Share(), text = operations[1]->GetAttribute("val").Share();
  parsed.program.reset();
  const PackedView bits = packed->AsTensor().GetDataView<UInt3>();
  EXPECT_EQ(bits.size(), 4u);
  // Elements of 3 bits are packed from the lowest bit up: 1 + 16 + 448 + 2048 = 2513, which is the
  // bytes 0xD1 and 0x09. The 7 takes bits 6 to 8 and so lies in both bytes.
  EXPECT_EQ(std::to_integer<int>(bits.data()[0]) | std::to_integer<int>(bits.data()[1]) << 8,
            1 | 2 << 3 | 7 << 6 | 4 << 9);
  EXPECT_EQ(*text->TryGetScalar<std::string>(), "text");
  // Asking for the wrong type gives null from TryGetScalar(), but an exception from the calls that
  // return a view or a reference.
  EXPECT_EQ(text->TryGetScalar<float>(), nullptr);
  EXPECT_THROW(text->AsTensor().GetDataView<float>(), std::runtime_error);
  EXPECT_THROW(text->AsList(), std::runtime_error);
}

// Constants in data files are read in place. Files must be in the folder of the program.
TEST(Objects, DataFiles) {
  const velt::test::TemporaryFolder temporary;
  const std::filesystem::path& folder = temporary.path;
  std::filesystem::create_directories(folder / "inside");
  // The length is given because the text contains zeros. Bytes 4 to 7 are the float 1.0, and bytes
  // 8 to 11 are 1, 0, 1 and 2.
  std::ofstream(folder / "w.bin", std::ios::binary).write("\0\0\0\0\0\0\x80\x3f\x01\x00\x01\x02", 12);
  std::filesystem::create_symlink("w.bin", folder / "link");
  // Opening a pipe to read can wait for a writer, so the parser must refuse it without hanging.
  mkfifo((folder / "pipe").c_str(), 0600);
  const auto parse_constant = [&](const std::string& literal) {
    return parse(in_main("", "const w = " + literal),
                 [&](ParserOptions& options) { options.SetPath(folder / "main.qef"); });
  };

  const Parsed parsed = parse_constant("fp32 from \"w.bin\" at 4");
  ASSERT_TRUE(parsed.program) << parsed.error;
  const IRValue& value = *parsed.program->FindFunction("main")->GetBlock().FindValue("w", false);
  EXPECT_EQ(value.GetScalar<float>(), 1.0f);
  EXPECT_EQ(*value.GetExternal(), (IRExternal{(folder / "w.bin").native(), 4, 4}));
  // These three bytes are 1, 0 and 1; a fourth would be the 2 that is refused below.
  EXPECT_TRUE(parse_constant("bool[3] from \"w.bin\" at 8").program);

  // Each message begins with its column. `const w = ` takes ten, so the literal begins at 11, the
  // file's name after `fp32 from ` at 21, and `at` at 29. Nine uint4 elements take 36 bits,
  // rounded up to 5 bytes; with the largest offset the sum no longer fits in a signed 64-bit
  // number, but must still be reported correctly.
  const std::pair<std::string, std::string_view> refused[] = {
      {"bool[4] from \"w.bin\" at 8", "11: w.bin holds other bytes than 0 and 1 here"},
      {"bool from \"w.bin\" const v = bool[2] from \"w.bin\" at 9 const u = bool[7] from \"w.bin\"",
       "75: w.bin holds other bytes than 0 and 1 here"},  // parts that were validated before don't hide it
      {"fp32[4] from \"w.bin\"", "11: w.bin has 12 bytes, 16 are needed"},
      {"fp32 from \"w.bin\" at 2", "29: the offset must be a multiple of 4"},
      {"uint4[9] from \"w.bin\" at 9223372036854775807", "11: w.bin has 12 bytes, 9223372036854775812 are needed"},
      {"fp32 from \"link\"", "21: link: links are not followed"},
      {"fp32 from \"pipe\"", "21: pipe: this is no regular file"},
      {"fp32 from \"inside\"", "21: inside: this is no regular file"},
      {"fp32 from \"inside/../w.bin\"", "21: inside/../w.bin: only the name of a file without its path is allowed"},
      {"fp32 from \"..\"", "21: ..: only the name of a file without its path is allowed"},
      {"fp32 from \"none.bin\"", "21: none.bin: No such file or directory"},
      {"string from \"w.bin\"", "11: strings can't come from a file"},
  };
  for (const auto& [literal, error] : refused)
    EXPECT_EQ(parse_constant(literal).error, "main.qef:3:" + std::string(error));
}

// If the options ask for it, the library's own operators are validated, with the messages of their interface.
TEST(Objects, Validation) {
  // Inputs, a statement, and the end of the expected message, which is empty for valid statements.
  // In the first kbit_dequantize, 16 bytes hold 32 elements of 4 bits, and groups of 16 need two
  // scales in each row. Without a group size, one scale serves the row.
  const std::tuple<std::string_view, std::string_view, std::string_view> cases[] = {
      {"x: bf16[8, 32]", "q, s, z = veltx.kbit_quantize(x: x, bits: 4, axis: 1, group_size: 16)", ""},
      {"x: bf16[8, 32]", "q, s, z = veltx.kbit_quantize(x: x, bits: 4, axis: 1)", ""},
      {"x: bf16[8, 32]", "q, s, z = veltx.kbit_quantize(x: x, bits: 4)",
       "axis specifies a value that is out of range given shape of x"},
      {"x: bf16[8, 32]", "q, s = veltx.kbit_quantize(x: x, bits: 2, axis: 1)",
       "quantized output values shapes does not correspond to that of x"},
      {"x: uint8[8, 16], s: fp16[8, 2]",
       "y = veltx.kbit_dequantize(x: x, scale: s, bits: 4, group_size: 16, output_shape: [8, 32])", ""},
      {"x: uint8[8, 16], s: fp16[8, 1]", "y = veltx.kbit_dequantize(x: x, scale: s, bits: 4, output_shape: [8, 32])",
       ""},
      {"x: uint8[8, 8], s: fp16[8, 1]", "y = veltx.kbit_dequantize(x: x, scale: s, bits: 2, output_shape: [8, 32])",
       "output shape does not correspond to that of x"},
      {"x: fp16[3, 2], y: fp16[3, 2, 1]", "z: fp16[2, 2] = veltlinalg.linalg_lstsq(x: x, y: y)",
       "invalid shapes, operation is not broadcastable"},
      {"x: fp16[3, 2], y: fp16[3, 2]", "z: fp16[2] = veltlinalg.linalg_lstsq(x: x, y: y)",
       "output has different rank to input x"},
  };
  for (const auto& [inputs, statement, problem] : cases) {
    // Without validation all statements are accepted, so an error below can come only from
    // validating.
    EXPECT_EQ(parse(in_main(inputs, statement)).error, "");
    const std::string error =
        parse(in_main(inputs, statement), [](ParserOptions& options) { options.SetValidate(true); }).error;
    // Every text ends with the empty one, so valid statements need the separate test for no error.
    EXPECT_TRUE(problem.empty() ? error.empty() : error.ends_with(problem)) << statement << "\n" << error;
  }
}

TEST(Objects, UncheckedForTests) {
  const auto unchecked = [](ParserOptions& options) { options.SetCheck(false); };
  // An unknown parameter, one without a tensor and a wrong result type all pass without the
  // checks.
  EXPECT_TRUE(parse(in_main("x: fp32[2]", "y: fp32[9] = relu(z: x, x: 1)"), unchecked).program);
  // Without the checks no type is inferred either, so a result must state its own.
  EXPECT_EQ(parse(in_main("x: fp32[2]", "y = relu(x: x)"), unchecked).error,
            "main.qef:3:1: the type of `y` must be written");
}

// --- Slices, as all layers resolve them

TEST(SliceRules, TakeTheElementsThatTheBoundsName) {
  using slice_rules::bound;
  using slice_rules::selected_elements;
  // A bound without a number is an omitted one: the slice extends to that end.
  const bound masked;
  // The expected fields are the lowest selected index, the count, the distance between elements,
  // and whether they are taken backwards. With size 10, begin 100 is clamped to 9 and step -2
  // takes 9, 7, 5, 3 and 1, so the result is {1, 5, 2, true}. A single element is never reversed
  // and has distance 1, even for INT64_MIN, which has no positive counterpart.
  const struct { int64_t size; bound begin, end; int64_t step; selected_elements expected; } cases[] = {
      {5, 1, 4, 1, {1, 3, 1, false}},           {5, -10, 99, 2, {0, 3, 2, false}},
      {5, 3, 3, 2, {3, 0, 2, false}},           {5, 4, 1, 1, {4, 0, 1, false}},
      {10, 100, 0, -2, {1, 5, 2, true}},        {5, masked, masked, -1, {0, 5, 1, true}},
      {5, masked, 3, -1, {4, 1, 1, false}},     {5, 1, 3, -1, {0, 0, 1, false}},
      {0, masked, masked, 3, {0, 0, 3, false}}, {5, -1, masked, INT64_MIN, {4, 1, 1, false}},
  };
  for (const auto& [size, begin, end, step, expected] : cases)
    EXPECT_EQ(slice_rules::select_by_index(size, begin, end, step), expected);
  // A step of 0 would never arrive, so there is no selection.
  EXPECT_FALSE(slice_rules::select_by_index(5, 0, 5, 0));
  // Begin -2 is index 3, and size -1 means up to the end: two elements. Unlike bounds by index,
  // these aren't clamped: 3 + 3 exceeds 5, and -6 and 6 lie outside.
  EXPECT_EQ(slice_rules::select_by_size(5, -2, -1), (selected_elements{3, 2, 1, false}));
  EXPECT_FALSE(slice_rules::select_by_size(5, 3, 3));
  EXPECT_FALSE(slice_rules::select_by_size(5, -6, 1));
  EXPECT_FALSE(slice_rules::select_by_size(5, 6, -1));
  // End -1 is index 4, which is excluded, so step 2 takes 1 and 3.
  EXPECT_EQ(slice_rules::select_in_range(5, 1, -1, 2), (selected_elements{1, 2, 2, false}));
  // A begin equal to the size is refused here, where select_by_index() would clamp it.
  EXPECT_FALSE(slice_rules::select_in_range(5, 5, masked));
  EXPECT_EQ(slice_rules::select_single(5, -1), (selected_elements{4, 1, 1, false}));
  EXPECT_FALSE(slice_rules::select_single(5, 5));
}

}  // namespace
}  // namespace QEF
