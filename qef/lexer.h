// Splits the text of a program into tokens.
#pragma once

#include <cstdint>
#include <span>
#include <stdexcept>
#include <string>
#include <string_view>

namespace QEF {

// Line and column in the text, beginning with 1. Columns count characters, not bytes.
struct position {
  uint32_t line = 1, column = 1;
};

// Aborts parsing. The text says what was expected and what was found.
struct ParseError : std::runtime_error {
  ParseError(position pos, const std::string& text) : std::runtime_error(text), pos(pos) {}
  position pos;
};

struct token {
  enum kind_t : uint8_t { end, word, quoted, integer, decimal, string, symbol };

  kind_t kind = end;
  bool has_escapes = false;         // only for strings
  std::string_view text;            // without the quotes of strings and quoted names
  position pos;

  bool is(char c) const { return kind == symbol && text[0] == c; }
  bool is(std::string_view expected) const { return kind == word && text == expected; }
  std::string describe() const;     // returns the token as it is shown in messages
  std::string unescape() const;
};

// Copying a lexer is cheap. The copy continues at the same position.
class Lexer {
 public:
  explicit Lexer(std::string_view text) : cursor_(text.data()), end_(cursor_ + text.size()), line_start_(cursor_) {}
  token next();

 private:
  position current_position() const { return {line_, static_cast<uint32_t>(cursor_ - line_start_) + 1}; }
  void skip_whitespace();
  void skip_character(const char* what);
  token read_number_token(position pos);
  token read_delimited_token(char delimiter, position pos);

  const char *cursor_, *end_;
  const char* line_start_;          // start of the line, plus the number of UTF-8 continuation bytes in it, so that
                                    // columns count characters
  uint32_t line_ = 1;
};

// Returns a name in backquotes, as it is shown in messages.
inline std::string quote(std::string_view name) { return "`" + std::string(name) + "`"; }

// Whether a text consists of letters, digits and underscores, and doesn't begin with a digit.
bool is_identifier(std::string_view text);
// Returns the keywords. Names that equal a keyword have to be written in backquotes.
std::span<const std::string_view> reserved_words();

}  // namespace QEF
