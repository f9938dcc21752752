#include "qef/lexer.h"

#include "platform/process_lock.h"

#include <velt/qef/types.h>

#include <array>
#include <vector>

namespace QEF {
namespace {

enum : uint8_t { letter = 1, digit = 2, symbol = 4, blank = 8 };
constexpr uint8_t word_part = letter | digit;

constexpr auto character_classes = [] {
  std::array<uint8_t, 256> table{};
  for (int c = 'a'; c <= 'z'; ++c) table[c] = letter;
  for (int c = 'A'; c <= 'Z'; ++c) table[c] = letter;
  for (int c = '0'; c <= '9'; ++c) table[c] = digit;
  table['_'] = letter;
  for (char c : std::string_view("(){}[],:=.?")) table[static_cast<uint8_t>(c)] = symbol;
  for (char c : std::string_view(" \t\r")) table[static_cast<uint8_t>(c)] = blank;
  return table;
}();

uint8_t get_character_class(char c) { return character_classes[static_cast<uint8_t>(c)]; }
bool is_word_character(char c) { return get_character_class(c) & word_part; }

// Returns a pointer to the next character that is in none of the classes `skipped_classes`.
const char* skip_character_classes(const char* cursor, const char* end, uint8_t skipped_classes) {
  while (cursor < end && (get_character_class(*cursor) & skipped_classes)) ++cursor;
  return cursor;
}

bool is_control(char c) {
  constexpr char delete_character = 0x7f;
  return static_cast<uint8_t>(c) < ' ' || c == delete_character;
}

// Whether a byte is part of a UTF-8 character, but not its first byte.
bool is_utf8_continuation(uint8_t byte) { return (byte & 0xc0) == 0x80; }

// Returns the length in bytes of the UTF-8 characters that begin with this byte, or 0 if there are none.
size_t utf8_length_by_first_byte(uint8_t first_byte) {
  if (first_byte < 0x80) return 1;
  if (first_byte < 0xc2) return 0;      // a continuation byte, or the start of an overlong encoding
  if (first_byte < 0xe0) return 2;
  if (first_byte < 0xf0) return 3;
  if (first_byte < 0xf5) return 4;
  return 0;                             // would encode a code point above U+10FFFF
}

// Returns the length of a UTF-8 character in bytes, or 0 if its encoding is invalid.
size_t utf8_length(const char* character, const char* end) {
  const auto byte = [&](size_t i) { return static_cast<uint8_t>(character[i]); };
  const uint8_t first_byte = byte(0);
  const size_t length = utf8_length_by_first_byte(first_byte);
  if (length == 0 || static_cast<size_t>(end - character) < length) return 0;
  for (size_t i = 1; i < length; ++i)
    if (!is_utf8_continuation(byte(i))) return 0;

  // After these first bytes, some second bytes are invalid.
  if (first_byte == 0xe0 && byte(1) < 0xa0) return 0;       // overlong encoding
  if (first_byte == 0xed && byte(1) >= 0xa0) return 0;      // surrogate
  if (first_byte == 0xf0 && byte(1) < 0x90) return 0;       // overlong encoding
  if (first_byte == 0xf4 && byte(1) >= 0x90) return 0;      // code point above U+10FFFF
  return length;
}

}  // namespace

std::span<const std::string_view> reserved_words() {
  return velt::platform::lazy_static<[] {
    std::vector<std::string_view> words = {"qef",  "function", "opset", "const", "return", "do",    "with",
                                           "loc",  "from",     "at",    "true",  "false",  "inf",   "nan",
                                           "list", "tuple",    "dict",  "state", "buffer", "pixels"};
    for (const IRDataTypeInfo& type : data_type_table) words.push_back(type.name);
    return words;
  }>();
}

bool is_identifier(std::string_view text) {
  if (text.empty() || get_character_class(text[0]) != letter) return false;
  for (char c : text)
    if (!is_word_character(c)) return false;
  return true;
}

// Returns the token in quotation marks, for error messages. Long tokens are cut off after 40 bytes.
std::string token::describe() const {
  if (kind == end) return "the end of the text";
  constexpr size_t max_length = 40;
  constexpr std::string_view ellipsis = "...";
  std::string shortened(text);
  if (text.size() > max_length) {
    size_t cut_position = max_length - ellipsis.size();
    // Don't cut a UTF-8 character in two.
    while (is_utf8_continuation(static_cast<uint8_t>(text[cut_position]))) --cut_position;
    shortened.resize(cut_position);
    shortened += ellipsis;
  }
  return kind == string ? '"' + shortened + '"' : quote(shortened);
}

// Returns the value of a string in the text of a program: replaces the escapes \n, \t, \" and \\ by the characters that
// they stand for.
std::string token::unescape() const {
  if (!has_escapes) return std::string(text);
  std::string result;
  result.reserve(text.size());
  for (size_t i = 0; i < text.size(); ++i) {
    if (text[i] != '\\') {
      result += text[i];
      continue;
    }
    ++i;
    switch (text[i]) {
      case 'n': result += '\n'; break;
      case 't': result += '\t'; break;
      default: result += text[i]; break;          // a quotation mark or a backslash
    }
  }
  return result;
}

// Skips blanks, line ends and comments.
void Lexer::skip_whitespace() {
  while (true) {
    cursor_ = skip_character_classes(cursor_, end_, blank);
    if (cursor_ == end_) return;
    if (*cursor_ == '#') {
      while (cursor_ < end_ && *cursor_ != '\n') skip_character("comment");
    } else if (*cursor_ == '\n') {
      ++cursor_;
      ++line_;
      line_start_ = cursor_;
    } else {
      return;
    }
  }
}

// Skips one UTF-8 character. `context` names the surrounding text in error messages: "comment", "string" or "name".
void Lexer::skip_character(std::string_view context) {
  const size_t length = utf8_length(cursor_, end_);
  if (length == 0) throw ParseError(current_position(), "this " + std::string(context) + " is not UTF-8");
  cursor_ += length;
  line_start_ += length - 1;
}

// Returns the next token of a program's text: a word, a sign, a number, or a text in quotation marks or backquotes.
// Returns a token of the kind `end` at the end of the text. Throws a ParseError if no token begins with the next
// character.
token Lexer::next_token() {
  skip_whitespace();
  const position pos = current_position();
  if (cursor_ >= end_) return {.kind = token::end, .pos = pos};
  const char* start = cursor_;
  const char first_character = *cursor_;
  switch (get_character_class(first_character)) {
    case letter:
      cursor_ = skip_character_classes(cursor_, end_, word_part);
      return {.kind = token::word, .text = {start, cursor_}, .pos = pos};
    case symbol:
      ++cursor_;
      return {.kind = token::symbol, .text = {start, cursor_}, .pos = pos};
    case digit: return read_number_token(pos);
    default: break;
  }
  if (first_character == '-') return read_number_token(pos);
  if (first_character == '"' || first_character == '`') return read_delimited_token(first_character, pos);

  // No token begins with this character.
  if (is_control(first_character)) throw ParseError(pos, "a control character stands here");
  skip_character("text");
  const std::string_view character(start, cursor_);
  const bool is_ascii = character.size() == 1;
  throw ParseError(pos, quote(character) + (is_ascii ? " has no meaning here"
                                                     : " is not ASCII: names with it stand in backquotes"));
}

// Skips the next character if it is c. Returns whether it was skipped.
bool Lexer::accept(char c) {
  if (cursor_ == end_ || *cursor_ != c) return false;
  ++cursor_;
  return true;
}

// Skips all digits up to the next other character. Returns false if there is none.
bool Lexer::skip_digits() {
  const char* first_digit = cursor_;
  cursor_ = skip_character_classes(cursor_, end_, digit);
  return cursor_ != first_digit;
}

// Skips a number: an optional minus sign, then "inf", or digits with an optional fraction and exponent. Returns its
// kind, or nullopt if digits are missing.
std::optional<token::kind_t> Lexer::skip_number() {
  constexpr std::string_view infinity = "inf";
  accept('-');
  if (std::string_view(cursor_, end_).starts_with(infinity)) {
    cursor_ += infinity.size();
    return token::decimal;
  }

  token::kind_t kind = token::integer;
  if (!skip_digits()) return std::nullopt;
  if (accept('.')) {
    kind = token::decimal;
    if (!skip_digits()) return std::nullopt;
  }
  if (accept('e') || accept('E')) {
    kind = token::decimal;
    if (!accept('-')) accept('+');
    if (!skip_digits()) return std::nullopt;
  }
  return kind;
}

token Lexer::read_number_token(position pos) {
  const char* start = cursor_;
  const std::optional<token::kind_t> kind = skip_number();
  const bool is_followed_by_word = cursor_ < end_ && is_word_character(*cursor_);
  if (kind && !is_followed_by_word) return {.kind = *kind, .text = {start, cursor_}, .pos = pos};

  // The error message contains the text up to the next blank or symbol.
  while (cursor_ < end_ && (is_word_character(*cursor_) || *cursor_ == '.')) ++cursor_;
  const token invalid_number{.kind = token::word, .text = {start, cursor_}, .pos = pos};
  throw ParseError(pos, invalid_number.describe() + " is no number");
}

// Reads a string, or a name in backquotes. `delimiter` is the quotation mark or backquote at its begin and end.
token Lexer::read_delimited_token(char delimiter, position pos) {
  const bool is_string = delimiter == '"';
  const std::string token_name = is_string ? "string" : "name";
  ++cursor_;
  const char* start = cursor_;
  bool has_escapes = false;
  while (cursor_ < end_ && *cursor_ != delimiter && *cursor_ != '\n') {
    if (is_control(*cursor_)) throw ParseError(current_position(), "a control character stands in this " + token_name);
    if (is_string && *cursor_ == '\\') {
      has_escapes = true;
      const position escape_pos = current_position();
      ++cursor_;
      if (cursor_ == end_) break;
      const bool is_known_escape = std::string_view("\"\\nt").find(*cursor_) != std::string_view::npos;
      if (!is_known_escape) throw ParseError(escape_pos, "only \\\", \\\\, \\n and \\t are escapes");
    }
    skip_character(token_name);
  }
  if (cursor_ == end_ || *cursor_ == '\n') throw ParseError(pos, "this " + token_name + " has no end");

  const std::string_view text(start, cursor_);
  ++cursor_;
  if (!is_string && text.empty()) throw ParseError(pos, "a name can't be empty");
  return {.kind = is_string ? token::string : token::quoted, .has_escapes = has_escapes, .text = text, .pos = pos};
}

}  // namespace QEF
