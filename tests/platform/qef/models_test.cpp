#include "tests/platform/qef/parsing.h"

#include <filesystem>

namespace QEF {
namespace {

// Every model of the test suite reads, prints, and reads back as an equal program.
TEST(Models, PrintAndReadBack) {
  size_t count = 0;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(VELT_SOURCE_DIR "/tests/models")) {
    if (entry.path().extension() != ".qef") continue;
    ++count;
    const auto options = ParserOptions::Make();
    options->SetPath(entry.path());
    const auto program = Text::ParseProgramFromFile(test_context(), *options);
    ASSERT_TRUE(program) << options->GetError();
    const std::string printed = Text::PrintProgram(*program);
    const auto again = Text::ParseProgram(test_context(), *options, printed);
    ASSERT_TRUE(again) << options->GetError() << "\n" << printed;
    EXPECT_EQ(Text::PrintProgram(*again), printed);
  }
  EXPECT_GE(count, 3u);
}

}  // namespace
}  // namespace QEF
