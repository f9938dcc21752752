// Model programs as text: reading, checking and writing them. docs/model-format.md describes the format.
//
//   auto context = QEF::QEFContext::Make();
//   auto options = QEF::ParserOptions::Make();
//   options->SetPath("model.qef");
//   if (auto program = QEF::Text::ParseProgramFromFile(context, *options)) ...
//   else puts(options->GetError().c_str());              // "model.qef:7:9: matmul: x has 4 columns, y 3 rows"
#pragma once

#include <velt/qef/context.h>
#include <velt/qef/program.h>

namespace QEF {

class ParserOptions {
 public:
  static std::shared_ptr<ParserOptions> Make() { return std::make_shared<ParserOptions>(); }

  void SetPath(std::string path) { path_ = std::move(path); }
  // Runs the validation callbacks of registered operators too.
  void SetValidate(bool validate) { validate_ = validate; }
  // Off: operations are taken as written, their arguments and types unchecked. Only for tests of what stands behind
  // the checks; every result type must then be written.
  void SetCheck(bool check) { check_ = check; }

  const std::string& GetPath() const { return path_; }
  bool GetValidate() const { return validate_; }
  bool GetCheck() const { return check_; }

  // What ended the last parse, as "file:line:column: text"; empty after a good one.
  const std::string& GetError() const { return error_; }
  void SetError(std::string error) { error_ = std::move(error); }

 private:
  std::string path_, error_;
  bool validate_ = false, check_ = true;
};

namespace Text {

// The program in the file of the options, or null and a text for GetError. Data files lie beside it.
VELT_API std::unique_ptr<IRProgram> ParseProgramFromFile(const std::shared_ptr<const QEFContext>& context,
                                                         ParserOptions& options);

// The same for a text in memory; the options' path names it in messages and tells where data files lie.
VELT_API std::unique_ptr<IRProgram> ParseProgram(const std::shared_ptr<const QEFContext>& context,
                                                 ParserOptions& options, std::string_view text);

// The program as text that reads back as an equal program. Texts above 1 GiB are not read: weights of some hundred
// megabytes belong in a data file, which ProgramBuilder::Value takes as `fp32[64, 64] from "w.bin" at 0`.
VELT_API std::string PrintProgram(const IRProgram& program);

}  // namespace Text
}  // namespace QEF
