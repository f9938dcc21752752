// Whole programs: those of the tests and of the user's page, and what becomes of them when they are altered.
#include "tests/platform/qef/parsing.h"
#include "tests/support/mutation.h"

#include <algorithm>
#include <filesystem>

namespace QEF {
namespace {

struct Sample {
  std::string path, text;
};

// Programs in files, and the ones that the user's page shows.
const std::vector<Sample>& samples() {
  static const std::vector<Sample> all = [] {
    std::vector<Sample> found;
    for (const std::string folder : {"/tests/models", "/tests/platform/qef"})
      for (const auto& entry : std::filesystem::recursive_directory_iterator(VELT_SOURCE_DIR + folder))
        if (entry.path().extension() == ".qef") found.push_back({entry.path(), read_text(entry.path())});
    const std::string page = read_text(VELT_SOURCE_DIR "/docs/model-format.md");
    for (size_t begin = page.find("```\nqef 1"); begin != page.npos; begin = page.find("```\nqef 1", begin)) {
      begin += 4;
      const size_t end = page.find("```", begin);
      found.push_back({VELT_SOURCE_DIR "/tests/models/page.qef", page.substr(begin, end - begin)});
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

// What the user's page says in its tables: the parameters behind each operator's name.
std::map<std::string, std::string> parameters_in_page() {
  std::map<std::string, std::string> found;
  std::istringstream page(read_text(VELT_SOURCE_DIR "/docs/model-format.md"));
  for (std::string line; std::getline(page, line);) {
    const size_t column = line.find(" | `");
    if (!line.starts_with("| `") || column == line.npos) continue;
    const std::string parameters = line.substr(column + 4, line.find('`', column + 4) - column - 4);
    std::istringstream names(line.substr(2, column - 2));
    for (std::string name; names >> name;) found[name.substr(1, name.size() - 2)] = parameters;
  }
  return found;
}

TEST(Programs, UseAndDocumentEveryOperator) {
  const std::string all = read_text(VELT_SOURCE_DIR "/tests/platform/qef/all_operators.qef");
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
  velt::testing::Mutator mutate;
  size_t good = 0;
  for (size_t budget = velt::testing::mutation_budget(4000); budget > 0; --budget) {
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

}  // namespace
}  // namespace QEF
