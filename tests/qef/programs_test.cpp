// Whole programs: those of the tests and of the user's page, and what becomes of them when they are altered.
#include "tests/qef/parsing.h"
#include "tests/support/mutation.h"

#include <algorithm>
#include <filesystem>
#include <regex>

namespace QEF {
namespace {

struct Sample {
  std::string path, text;
};

// Programs in files, and the ones that the user's page shows.
const std::vector<Sample>& samples() {
  static const std::vector<Sample> all = [] {
    std::vector<Sample> found;
    for (const std::string folder : {"tests/models", "tests/qef"})
      for (const auto& entry : std::filesystem::recursive_directory_iterator(folder))
        if (entry.path().extension() == ".qef") found.push_back({entry.path(), read_text(entry.path())});
    const std::string page = read_text("docs/model-format.md");
    for (size_t begin = page.find("```\nqef 1"); begin != page.npos; begin = page.find("```\nqef 1", begin)) {
      begin += 4;
      const size_t end = page.find("```", begin);
      found.push_back({"tests/models/page.qef", page.substr(begin, end - begin)});
      begin = end + 3;
    }
    return found;
  }();
  return all;
}

Parsed parse_sample(std::string_view text, const std::string& path) {
  return parse(text, [&](ParserOptions& options) {
    options.SetPath(path);
    options.SetValidate(true);
  });
}

// An empty text when the program prints as text that reads back as an equal one.
std::string read_back(const IRProgram& program, const std::string& path) {
  const std::string printed = Text::PrintProgram(program);
  const Parsed again = parse_sample(printed, path);
  if (!again.program) return again.error + "\n" + printed;
  return Text::PrintProgram(*again.program) == printed ? "" : "printed differently:\n" + printed;
}

TEST(Programs, PrintAndReadBack) {
  EXPECT_GE(samples().size(), 4u);
  for (const Sample& sample : samples()) {
    const Parsed parsed = parse_sample(sample.text, sample.path);
    ASSERT_TRUE(parsed.program) << parsed.error;
    EXPECT_EQ(read_back(*parsed.program, sample.path), "");
  }
}

// Converts the notation of the page, "axes: int32[]?, groups: int32 = 1", to the notation of the operator table,
// "axes=i[]?, groups=i?1".
std::string in_table_notation(std::string text) {
  const auto replace = [&](const std::string& pattern, const std::string& replacement) {
    text = std::regex_replace(text, std::regex(pattern), replacement);
  };
  replace(": dynamic ", "~");
  replace(": ", "=");
  std::istringstream types(
      "int32 i int64 l uint32 u uint64 U bool b string s int I int_or_uint n number f any e "
      "float F fp16 H uint8 B list L state S buffer M value *");
  for (std::string word, letter; types >> word >> letter;) replace("([=~])" + word + "\\b", "$1" + letter);
  replace("=([LSM*])|=(\\w) tensor", ":$1$2");
  replace("=i = ", "=i?");
  replace("([=~]\\w(\\[\\])?) = [^,]*", "$1?");            // the operator table has no other defaults
  replace(" = \"[^,]*", "=s?");
  replace(" = [^,]*", "=b?");
  return text;
}

// What the user's page says in its tables: the parameters behind each operator's name.
std::map<std::string, std::string> parameters_in_page() {
  std::map<std::string, std::string> found;
  std::istringstream page(read_text("docs/model-format.md"));
  for (std::string line; std::getline(page, line);) {
    const size_t column = line.find(" | `");
    if (!line.starts_with("| `") || column == line.npos) continue;
    const std::string parameters = line.substr(column + 4, line.find('`', column + 4) - column - 4);
    std::istringstream names(line.substr(2, column - 2));
    for (std::string name; names >> name;) found[name.substr(1, name.size() - 2)] = in_table_notation(parameters);
  }
  return found;
}

TEST(Programs, UseAndDocumentEveryOperator) {
  const std::string all = read_text("tests/qef/all_operators.qef");
  const auto page = parameters_in_page();
  for (std::string_view name : {"tza18", "veltx", "veltlinalg"}) {
    const IROpset& opset = *test_context()->GetOpset(name);
    for (const auto& [written, canonical] : opset.GetReversedOperatorNamesMap()) {
      if (written != canonical || canonical == "const") continue;
      EXPECT_NE(all.find(canonical + "("), all.npos) << canonical;
      ASSERT_TRUE(page.contains(canonical)) << canonical;
      const std::vector<IRParameter> documented = IRParameter::Parse(page.at(canonical));
      EXPECT_TRUE(std::ranges::equal(documented, opset.FindOperator(canonical)->GetParameters())) << canonical;
    }
  }
}

// Whatever stands in a file ends in a message with a place, or in a program that reads back as itself.
TEST(Programs, AlteredAtRandom) {
  velt::test::Mutator mutate;
  size_t good = 0;
  for (size_t budget = velt::test::mutation_budget(4000); budget > 0; --budget) {
    const Sample &sample = samples()[mutate.below(samples().size())],
                 &other = samples()[mutate.below(samples().size())];
    const std::string text = mutate.text(sample.text, other.text);
    const Parsed parsed = parse_sample(text, sample.path);
    if (parsed.program) {
      ++good;
      ASSERT_EQ(read_back(*parsed.program, sample.path), "") << text;
    } else {
      ASSERT_NE(parsed.error.find(".qef:"), std::string::npos) << parsed.error << "\n" << text;
    }
  }
  EXPECT_GT(good, 0u);
}

// Operators with arguments that may or may not fit: shapes of all kinds, numbers at the ends of their ranges.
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
  std::string inputs;
  for (size_t i = 0; i < std::size(types); ++i)
    inputs += (i ? ", i" : "i") + std::to_string(i) + ": " + std::string(types[i]);
  velt::test::Mutator random;
  const auto pick = [&](const auto& values) { return std::string(values[random.below(std::size(values))]); };
  const auto value = [&](const IRParameter& parameter) -> std::string {
    using enum IRParameter::Accepts;
    const auto takes = [&](IRDataType type) { return parameter.data_types >> static_cast<uint32_t>(type) & 1; };
    if (random.below(16) == 0) return pick(literals);
    if (parameter.accepts != scalar && parameter.accepts != list)
      return "i" + std::to_string(random.below(std::size(types)));
    if (takes(IRDataType::String)) return pick(words);
    const IRDataType type = takes(IRDataType::Int32)  ? IRDataType::Int32
                            : takes(IRDataType::Bool) ? IRDataType::Bool
                                                      : IRDataType::UInt32;
    const size_t count = parameter.accepts == list ? random.below(6) : 1;
    std::string elements;
    for (size_t i = 0; i < count; ++i)
      elements += (i ? ", " : "") + (type != IRDataType::Bool ? pick(numbers) : random.below(2) ? "true" : "false");
    return std::string(FindDataType(type)->name) + "[" + std::to_string(count) + "]{" + elements + "}";
  };

  std::vector<std::pair<std::string, const IROperator*>> operators;
  for (std::string_view name : {"tza18", "veltx"})
    for (const auto& [written, canonical] : test_context()->GetOpset(name)->GetReversedOperatorNamesMap())
      if (written != canonical && canonical != "const")
        operators.emplace_back(written, test_context()->GetOpset(name)->FindOperator(canonical));
  std::ranges::sort(operators);

  size_t good = 0;
  for (size_t budget = velt::test::mutation_budget(20000); budget > 0; --budget) {
    const auto& [name, definition] = operators[random.below(operators.size())];
    std::string arguments, attributes, results;
    for (const IRParameter& parameter : definition->GetParameters()) {
      if (parameter.name == "*" || (parameter.optional && random.below(2))) continue;
      std::string& list = parameter.attribute ? attributes : arguments;
      list += (list.empty() ? "" : ", ") + std::string(parameter.name) + ": ";
      if (parameter.attribute) list += pick(literals);
      else if (parameter.several) list += "(" + value(parameter) + ", " + value(parameter) + ")";
      else list += value(parameter);
    }
    for (size_t i = 0; i < definition->GetResults().size(); ++i)
      results += (i ? ", r" : "r") + std::to_string(i) + (random.below(2) ? "" : ": " + pick(types));
    const Parsed parsed = parse(in_main(inputs, results + (results.empty() ? "" : " = ") + name + "(" + arguments +
                                                    ")" + (attributes.empty() ? "" : " with (" + attributes + ")")));
    good += parsed.program != nullptr;
    ASSERT_NE(parsed.program != nullptr, !parsed.error.empty());
  }
  EXPECT_GT(good, 0u);
}

}  // namespace
}  // namespace QEF
