// Helpers that parse texts in memory, with the library's opsets.
#pragma once

#include "qef/library_opsets.h"

#include <velt/qef/text.h>

#include <gtest/gtest.h>

#include <fstream>
#include <functional>
#include <sstream>

namespace QEF {

// The context is built once, on the first call, and shared by all tests. The opsets are registered
// before anyone can see it, so veltx and veltlinalg are found as well.
inline std::shared_ptr<const QEFContext> test_context() {
  static const std::shared_ptr<const QEFContext> context = [] {
    auto context_object = QEFContext::Make();
    velt::RegisterOpsets(*context_object);
    return context_object;
  }();
  return context;
}

struct Parsed {
  std::unique_ptr<IRProgram> program;       // null after an error
  std::string error;
};

// The default path is set before set_options runs, so a caller can replace it. The error is read
// from the same options object after parsing, which is why that order matters.
inline Parsed parse(std::string_view text, const std::function<void(ParserOptions&)>& set_options = {}) {
  const auto options = ParserOptions::Make();
  options->SetPath("main.qef");
  if (set_options) set_options(*options);
  auto program = Text::ParseProgram(test_context(), *options, text);
  return {std::move(program), options->GetError()};
}

// Binary mode keeps the line ends as they are. A file that can't be opened gives an empty text and
// no error.
inline std::string read_text(const std::string& path) {
  std::ostringstream text;
  text << std::ifstream(path, std::ios::binary).rdbuf();
  return text.str();
}

// Returns a program with these statements in its main function.
inline std::string in_main(std::string_view inputs, std::string_view statements, std::string_view opset = "tza18") {
  return "qef 1\nfunction main(" + std::string(inputs) + ") opset " + std::string(opset) + " {\n" +
         std::string(statements) + "\nreturn }";
}

}  // namespace QEF
