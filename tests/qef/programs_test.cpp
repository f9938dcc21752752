// Parses whole programs: those of the tests and of the documentation, and random variations.
#include "tests/qef/parsing.h"
#include "tests/support/mutation.h"

#include <algorithm>
#include <filesystem>
#include <regex>

namespace QEF {
namespace {

// The path goes to the parser together with the text and shows up in error messages.
struct Sample {
  std::string path, text;
};

// Returns the programs in files, and the examples in the documentation.
const std::vector<Sample>& samples() {
  static const std::vector<Sample> all = [] {
    std::vector<Sample> programs;
    // The folders are relative, so the tests must run from the root of the repository.
    for (const std::string folder : {"tests/models", "tests/qef"})
      for (const auto& entry : std::filesystem::recursive_directory_iterator(folder))
        if (entry.path().extension() == ".qef") programs.push_back({entry.path(), read_text(entry.path())});
    for (const auto& entry : std::filesystem::directory_iterator("docs")) {
      const std::string page = read_text(entry.path());
      for (size_t begin = page.find("```\nqef 1"); begin != page.npos; begin = page.find("```\nqef 1", begin)) {
        // Skips the opening fence and its line end, 4 characters, so that the text starts at "qef
        // 1" and the next search finds the closing fence.
        begin += 4;
        const size_t end = page.find("```", begin);
        // Examples get a made-up path. It has to end in .qef, since AlteredAtRandom looks for
        // ".qef:" in the errors.
        programs.push_back({"tests/models/page.qef", page.substr(begin, end - begin)});
        begin = end + 3;
      }
    }
    return programs;
  }();
  return all;
}

// Turns validation on, which parse leaves at its default. The path set here replaces main.qef.
Parsed parse_sample(std::string_view text, const std::string& path) {
  return parse(text, [&](ParserOptions& options) {
    options.SetPath(path);
    options.SetValidate(true);
  });
}

// Checks that the printed program parses as an equal one. Returns an empty text, or a description of the error.
std::string check_round_trip(const IRProgram& program, const std::string& path) {
  // The first printed text is compared with the second, not with the source, whose spacing or
  // comments may differ from the printer's.
  const std::string printed = Text::PrintProgram(program);
  const Parsed again = parse_sample(printed, path);
  if (!again.program) return again.error + "\n" + printed;
  return Text::PrintProgram(*again.program) == printed ? "" : "printed differently:\n" + printed;
}

TEST(Programs, PrintAndReadBack) {
  // Without this, an empty list of samples would let the loop pass without checking anything.
  EXPECT_GE(samples().size(), 4u);
  for (const Sample& sample : samples()) {
    const Parsed parsed = parse_sample(sample.text, sample.path);
    ASSERT_TRUE(parsed.program) << parsed.error;
    EXPECT_EQ(check_round_trip(*parsed.program, sample.path), "");
  }
}

// Converts the notation of docs/operators.md, "axes: int32[]?, groups: int32 = 1", to that of the operator table,
// "axes=i[]?, groups=i?1".
std::string to_table_notation(std::string text) {
  // The replacements build on each other, so their order matters. The dynamic parameters come
  // first, because the next step removes the colon that marks them.
  const auto replace = [&](const std::string& pattern, const std::string& replacement) {
    text = std::regex_replace(text, std::regex(pattern), replacement);
  };
  replace(": dynamic ", "~");
  replace(": ", "=");
  std::istringstream types(
      "int32 i int64 l uint32 u uint64 U bool b string s int I int_or_uint n number f any e "
      "float F fp16 H uint8 B list L state S buffer M value *");
  // The sign in front and the word boundary behind keep a type from matching inside a longer word
  // or a parameter's name: "=int32[]?" becomes "=i[]?".
  for (std::string word, letter; types >> word >> letter;) replace("([=~])" + word + "\\b", "$1" + letter);
  replace("=([LSM*])|=(\\w) tensor", ":$1$2");
  // Integer defaults keep their value, "=i = 1" becoming "=i?1". This has to come before the next
  // step, which drops the values of all defaults that are left after a type letter.
  replace("=i = ", "=i?");
  replace("([=~]\\w(\\[\\])?) = [^,]*", "$1?");            // the operator table has no other default values
  // What is left are defaults without a written type. A quote means a string; the last step takes
  // the others as bool.
  replace(" = \"[^,]*", "=s?");
  replace(" = [^,]*", "=b?");
  return text;
}

// Returns the parameters of each operator, as listed in the tables of docs/operators.md.
std::map<std::string, std::string> read_documented_parameters() {
  std::map<std::string, std::string> documented;
  std::istringstream page(read_text("docs/operators.md"));
  for (std::string line; std::getline(page, line);) {
    // A row looks like "| `name` `other` | `parameters` |". The names are separated by spaces and
    // share the parameters, and lines of another form are passed over.
    const size_t column = line.find(" | `");
    if (!line.starts_with("| `") || column == line.npos) continue;
    const std::string parameters = line.substr(column + 4, line.find('`', column + 4) - column - 4);
    std::istringstream names(line.substr(2, column - 2));
    for (std::string name; names >> name;) documented[name.substr(1, name.size() - 2)] = to_table_notation(parameters);
  }
  return documented;
}

TEST(Programs, UseAndDocumentEveryOperator) {
  const std::string all = read_text("tests/qef/all_operators.qef");
  const auto page = read_documented_parameters();
  for (std::string_view name : {"tza18", "veltx", "veltlinalg"}) {
    const IROpset& opset = *test_context()->GetOpset(name);
    for (const auto& [written, canonical] : opset.GetReversedOperatorNamesMap()) {
      // The map also holds spellings such as tza18.dequantize, so only the entries that map to
      // themselves are taken. The operator const is left out.
      if (written != canonical || canonical == "const") continue;
      EXPECT_NE(all.find(canonical + "("), all.npos) << canonical;
      ASSERT_TRUE(page.contains(canonical)) << canonical;
      // Both sides are compared as parsed parameters, in order, so spacing makes no difference but
      // a changed default or position does.
      const std::vector<IRParameter> documented = IRParameter::Parse(page.at(canonical));
      EXPECT_TRUE(std::ranges::equal(documented, opset.FindOperator(canonical)->GetParameters())) << canonical;
    }
  }
}

// Any text results in an error message with a position, or in a program that can be printed and parsed again.
TEST(Programs, AlteredAtRandom) {
  velt::test::Mutator mutate;
  size_t parsed_count = 0;
  for (size_t budget = velt::test::mutation_budget(4000); budget > 0; --budget) {
    // The second sample gives the mutator foreign text to work with. The path stays that of the
    // first.
    const Sample &sample = samples()[mutate.below(samples().size())],
                 &other = samples()[mutate.below(samples().size())];
    const std::string text = mutate.text(sample.text, other.text);
    const Parsed parsed = parse_sample(text, sample.path);
    if (parsed.program) {
      ++parsed_count;
      ASSERT_EQ(check_round_trip(*parsed.program, sample.path), "") << text;
    } else {
      ASSERT_NE(parsed.error.find(".qef:"), std::string::npos) << parsed.error << "\n" << text;
    }
  }
  // If every altered text were refused, the round trip would never have been tested.
  EXPECT_GT(parsed_count, 0u);
}

// Operators with random arguments, valid or not: shapes of all kinds, and the limits of integer types.
TEST(Programs, AnyArguments) {
  constexpr std::string_view types[] = {"fp32",
                                        "fp32[1]",
                                        "fp32[4]",
                                        "fp32[2, 4]",
                                        "fp32[1, 4, 8]",
                                        "fp32[2, 4, 8, 8]",
                                        "fp32[4, 4, 3, 3]",
                                        "fp32[?, 4]",
                                        "fp32[...]",
                                        "fp32[0, 4]",
                                        "fp32[2147483648, 65536]",
                                        "int32[2]",
                                        "int32[?]",
                                        "bool",
                                        "uint8[8, 4]",
                                        "fp32[1, 1, 1, 1, 1, 1, 1, 2]",
                                        "list(fp32[4], ?)",
                                        "state(fp32[4])",
                                        "buffer(fp32[2, 4])"};
  // Repeated entries are drawn more often: 1 and 2 come up in 2 of 11 draws each, which lets more
  // operations pass the checks of axes and sizes.
  constexpr std::string_view numbers[] = {"1", "1", "2", "2", "0", "3", "4", "-1", "8", "2147483647", "-2147483648"};
  constexpr std::string_view words[] = {"\"same\"",          "\"valid\"",    "\"custom\"",
                                        "\"bidirectional\"", "\"ab,bc->ac\"", "\"ab->ba\""};
  constexpr std::string_view literals[] = {"0.5",
                                           "1e38",
                                           "nan",
                                           "[]",
                                           "uint1[8]{1}",
                                           "uint4[2, 4]{3}",
                                           "fp16[1, 1, 2, 1]{1}",
                                           "[true, false]",
                                           "uint32[2]{4294967295}",
                                           "tuple(1, 2)"};
  // Each type becomes an input of main, named by its position: "i0: fp32, i1: fp32[1]" and so on.
  std::string inputs;
  for (size_t i = 0; i < std::size(types); ++i)
    inputs += (i ? ", i" : "i") + std::to_string(i) + ": " + std::string(types[i]);
  velt::test::Mutator random;
  const auto pick_random = [&](const auto& values) { return std::string(values[random.below(std::size(values))]); };
  const auto random_value = [&](const IRParameter& parameter) -> std::string {
    using enum IRParameter::Accepts;
    // The accepted types are a bit set, with the enum value as the number of the bit.
    const auto accepts_type = [&](IRDataType type) { return parameter.data_types >> static_cast<uint32_t>(type) & 1; };
    // One value in 16 is a literal that ignores what the parameter accepts.
    if (random.below(16) == 0) return pick_random(literals);
    if (parameter.accepts != scalar && parameter.accepts != list)
      return "i" + std::to_string(random.below(std::size(types)));
    if (accepts_type(IRDataType::String)) return pick_random(words);
    // UInt32 is the fallback, also for parameters that accept none of the three types, so these
    // get an unsuitable value.
    const IRDataType type = accepts_type(IRDataType::Int32)  ? IRDataType::Int32
                            : accepts_type(IRDataType::Bool) ? IRDataType::Bool
                                                             : IRDataType::UInt32;
    // Lists have 0 to 5 elements. A scalar is written as a list of one, as in int32[1]{-1}.
    const size_t count = parameter.accepts == list ? random.below(6) : 1;
    std::string elements;
    for (size_t i = 0; i < count; ++i)
      elements += (i ? ", " : "") + (type != IRDataType::Bool ? pick_random(numbers)
                                     : random.below(2)        ? "true"
                                                              : "false");
    return std::string(FindDataType(type)->name) + "[" + std::to_string(count) + "]{" + elements + "}";
  };

  std::vector<std::pair<std::string, const IROperator*>> operators;
  for (std::string_view name : {"tza18", "veltx"})
    for (const auto& [written, canonical] : test_context()->GetOpset(name)->GetReversedOperatorNamesMap())
      if (written != canonical && canonical != "const")
        operators.emplace_back(written, test_context()->GetOpset(name)->FindOperator(canonical));
  // With a fixed order, a random index stands for the same operator, whatever order the maps are
  // walked in.
  std::ranges::sort(operators);

  size_t parsed_count = 0;
  for (size_t budget = velt::test::mutation_budget(20000); budget > 0; --budget) {
    const auto& [name, definition] = operators[random.below(operators.size())];
    std::string arguments, attributes, results;
    for (const IRParameter& parameter : definition->GetParameters()) {
      // Optional parameters are left out half of the time, so required and optional ones meet in
      // many combinations.
      if (parameter.name == "*" || (parameter.is_optional && random.below(2))) continue;
      std::string& list = parameter.is_attribute ? attributes : arguments;
      list += (list.empty() ? "" : ", ") + std::string(parameter.name) + ": ";
      if (parameter.is_attribute) list += pick_random(literals);
      else if (parameter.is_variadic) list += "(" + random_value(parameter) + ", " + random_value(parameter) + ")";
      else list += random_value(parameter);
    }
    // The definition sets the number of results. Half of them get a random written type, which may
    // contradict the deduced one.
    for (size_t i = 0; i < definition->GetResults().size(); ++i)
      results += (i ? ", r" : "r") + std::to_string(i) + (random.below(2) ? "" : ": " + pick_random(types));
    const Parsed parsed = parse(in_main(inputs, results + (results.empty() ? "" : " = ") + name + "(" + arguments +
                                                    ")" + (attributes.empty() ? "" : " with (" + attributes + ")")));
    parsed_count += parsed.program != nullptr;
    // Exactly one of the two must be there: a program without an error, or an error without a
    // program. Both or neither fails.
    ASSERT_NE(parsed.program != nullptr, !parsed.error.empty());
  }
  EXPECT_GT(parsed_count, 0u);
}

}  // namespace
}  // namespace QEF
