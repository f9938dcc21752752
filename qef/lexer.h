// Splits the text of a program, which describes a model, into tokens.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <stdexcept>
#include <string>
#include <string_view>

namespace QEF {

// A position in the text. Lines and columns begin with 1, and columns count characters, not bytes.
struct position {
  uint32_t line = 1, column = 1;
};

// Thrown to abort parsing. The text is the error message, without the position.
struct ParseError : std::runtime_error {
  ParseError(position pos, const std::string& text) : std::runtime_error(text), pos(pos) {}
  position pos;
};

struct token {
  enum kind_t : uint8_t { end, word, quoted, integer, decimal, string, symbol };

  kind_t kind = end;
  bool has_escapes = false;         // whether a string contains backslashes
  std::string_view text = {};       // text of the token, without quotation marks or backquotes
  position pos;

  bool is(char c) const { return kind == symbol && text[0] == c; }
  bool is(std::string_view expected) const { return kind == word && text == expected; }
  bool is_name() const { return kind == word || kind == quoted; }       // true for reserved words, too
  std::string describe() const;     // returns the quoted token for error messages
  std::string unescape() const;
};

// Splits a text into tokens. A copy is cheap, and continues at the same position of the text.
class Lexer {
 public:
  explicit Lexer(std::string_view text) : cursor_(text.data()), end_(cursor_ + text.size()), line_start_(cursor_) {}
  token next_token();

 private:
  position current_position() const { return {line_, static_cast<uint32_t>(cursor_ - line_start_) + 1}; }
  void skip_whitespace();
  void skip_character(std::string_view context);
  bool accept(char c);
  bool skip_digits();
  std::optional<token::kind_t> skip_number();
  token read_number_token(position pos);
  token read_delimited_token(char delimiter, position pos);

  const char *cursor_, *end_;
  // Start of the current line, moved forward by the number of UTF-8 continuation bytes in the line, so that `cursor_ -
  // line_start_` counts characters.
  const char* line_start_;
  uint32_t line_ = 1;
};

// Returns a name in backquotes, for error messages.
inline std::string quote(std::string_view name) { return "`" + std::string(name) + "`"; }

// Whether a text consists of letters, digits and underscores, and doesn't begin with a digit.
bool is_identifier(std::string_view text);
// Returns the reserved words. Names that equal a reserved word must be written in backquotes.
std::span<const std::string_view> reserved_words();

}  // namespace QEF
