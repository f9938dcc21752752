// Parsing for tests: texts in memory, with the library's own opsets.
#pragma once

#include "qef/library_opsets.h"

#include <velt/qef/text.h>

#include <gtest/gtest.h>

#include <fstream>
#include <functional>
#include <sstream>

namespace QEF {

inline std::shared_ptr<const QEFContext> test_context() {
  static const std::shared_ptr<const QEFContext> context = [] {
    auto made = QEFContext::Make();
    velt::RegisterOpsets(*made);
    return made;
  }();
  return context;
}

struct Parsed {
  std::unique_ptr<IRProgram> program;       // null after an error
  std::string error;
};

inline Parsed parse(std::string_view text, const std::function<void(ParserOptions&)>& set = {}) {
  const auto options = ParserOptions::Make();
  options->SetPath("main.qef");
  if (set) set(*options);
  auto program = Text::ParseProgram(test_context(), *options, text);
  return {std::move(program), options->GetError()};
}

inline std::string read_text(const std::string& path) {
  std::ostringstream text;
  text << std::ifstream(path, std::ios::binary).rdbuf();
  return text.str();
}

// The program around some statements.
inline std::string in_main(std::string_view inputs, std::string_view statements, std::string_view opset = "tza18") {
  return "qef 1\nfunction main(" + std::string(inputs) + ") opset " + std::string(opset) + " {\n" +
         std::string(statements) + "\nreturn }";
}

}  // namespace QEF
