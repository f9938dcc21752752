// Cuts the text of a program into words, numbers, strings and signs.
#pragma once

#include <cstdint>
#include <span>
#include <stdexcept>
#include <string>
#include <string_view>

namespace QEF {

// Both count from 1; columns count characters.
struct position {
  uint32_t line = 1, column = 1;
};

// Ends the parse. The text says what was expected and what was found.
struct ParseError : std::runtime_error {
  ParseError(position at, const std::string& text) : std::runtime_error(text), at(at) {}
  position at;
};

struct token {
  enum kind_t : uint8_t { end, word, quoted, integer, decimal, string, sign };

  kind_t kind = end;
  bool escaped = false;             // a string that holds escapes
  std::string_view text;            // quoted names and strings without their quotes
  position at;

  bool is(char c) const { return kind == sign && text[0] == c; }
  bool is(std::string_view expected) const { return kind == word && text == expected; }
  std::string describe() const;     // for messages
  std::string unescaped() const;
};

// Copies are cheap and go on from the same place.
class Lexer {
 public:
  explicit Lexer(std::string_view text) : at_(text.data()), end_(at_ + text.size()), line_start_(at_) {}
  token next();

 private:
  position here() const { return {line_, static_cast<uint32_t>(at_ - line_start_) + 1}; }
  void skip_blanks();
  void skip_character(const char* what);
  token number(position at);
  token delimited(char delimiter, position at);

  const char *at_, *end_;
  const char* line_start_;          // moved on by the extra bytes of long characters, so that columns count characters
  uint32_t line_ = 1;
};

// A name as messages show it.
inline std::string quote(std::string_view name) { return "`" + std::string(name) + "`"; }

// Letters, digits and _, no digit first.
bool is_plain_word(std::string_view text);
// Those that stand in backquotes when they are names of values.
std::span<const std::string_view> reserved_words();

}  // namespace QEF
