// Parses, checks and prints models as text. docs/model-format.md describes the format.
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
  // Whether the operators' validation callbacks run in addition to type checking (default: false).
  void SetValidate(bool validate) { validate_ = validate; }
  // Whether type checking and type inference run (default: true). Without them, the model must state the type of every
  // result. Leave this on: only unit tests of later stages turn it off.
  void SetCheck(bool check) { check_ = check; }

  const std::string& GetPath() const { return path_; }
  bool GetValidate() const { return validate_; }
  bool GetCheck() const { return check_; }

  // Returns the error that ended the last parse, as "file:line:column: text", or an empty string after a success.
  const std::string& GetError() const { return error_; }
  void SetError(std::string error) { error_ = std::move(error); }

 private:
  std::string path_, error_;
  bool validate_ = false, check_ = true;
  [[maybe_unused]] bool reserved_[6] = {};      // for new options: programs allocate these objects with this size
};

namespace Text {

// Parses the file at options.GetPath(). Returns null on failure; options.GetError() has the reason. External data files
// must be in the same directory as the .qef file.
VELT_API std::unique_ptr<IRProgram> ParseProgramFromFile(const std::shared_ptr<const QEFContext>& context,
                                                         ParserOptions& options);

// Parses text in memory. The path of the options appears in messages, and determines the directory of external data
// files.
VELT_API std::unique_ptr<IRProgram> ParseProgram(const std::shared_ptr<const QEFContext>& context,
                                                 ParserOptions& options, std::string_view text);

// Returns the model as text. Parsing this text gives an equal IRProgram. Texts above 1 GiB can't be parsed: put large
// weights into an external data file, and refer to it by ProgramBuilder::Value("fp32[64, 64] from \"w.bin\" at 0").
VELT_API std::string PrintProgram(const IRProgram& program);

}  // namespace Text
}  // namespace QEF
