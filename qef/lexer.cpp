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
  for (int c = 'a'; c <= 'z'; ++c) table[c] = table[c - 'a' + 'A'] = letter;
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

bool is_control(char c) { return static_cast<uint8_t>(c) < 0x20 || c == 0x7f; }

// Returns the length of a UTF-8 character in bytes, or 0 if its encoding is invalid.
size_t utf8_length(const char* character, const char* end) {
  const auto byte = [&](size_t i) { return static_cast<uint8_t>(character[i]); };
  const uint8_t first_byte = byte(0);
  const size_t length = first_byte < 0x80   ? 1
                        : first_byte < 0xc2 ? 0
                        : first_byte < 0xe0 ? 2
                        : first_byte < 0xf0 ? 3
                        : first_byte < 0xf5 ? 4
                                            : 0;
  if (length == 0 || static_cast<size_t>(end - character) < length) return 0;
  for (size_t i = 1; i < length; ++i)
    if ((byte(i) & 0xc0) != 0x80) return 0;
  // Reject overlong encodings, surrogates, and code points above U+10FFFF.
  if ((first_byte == 0xe0 && byte(1) < 0xa0) || (first_byte == 0xed && byte(1) >= 0xa0)) return 0;
  if ((first_byte == 0xf0 && byte(1) < 0x90) || (first_byte == 0xf4 && byte(1) >= 0x90)) return 0;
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

std::string token::describe() const {
  constexpr size_t max_length = 40;
  if (kind == end) return "the end of the text";
  std::string shortened(text);
  if (text.size() > max_length) {
    size_t cut_position = max_length - 3;
    // Don't cut a UTF-8 character in two.
    while ((static_cast<uint8_t>(text[cut_position]) & 0xc0) == 0x80) --cut_position;
    shortened = shortened.substr(0, cut_position) + "...";
  }
  return kind == string ? '"' + shortened + '"' : '`' + shortened + '`';
}

std::string token::unescape() const {
  if (!has_escapes) return std::string(text);
  std::string result;
  result.reserve(text.size());
  for (size_t i = 0; i < text.size(); ++i) {
    char c = text[i];
    if (c == '\\') {
      c = text[++i];
      if (c == 'n') c = '\n';
      if (c == 't') c = '\t';
    }
    result += c;
  }
  return result;
}

void Lexer::skip_whitespace() {
  for (;; ++cursor_) {
    cursor_ = skip_character_classes(cursor_, end_, blank);
    if (cursor_ < end_ && *cursor_ == '#')
      while (cursor_ < end_ && *cursor_ != '\n') skip_character("comment");
    if (cursor_ == end_ || *cursor_ != '\n') return;
    ++line_;
    line_start_ = cursor_ + 1;
  }
}

// Skips one UTF-8 character. `context` names the surrounding text in error messages: "comment", "string" or "name".
void Lexer::skip_character(const char* context) {
  const size_t length = utf8_length(cursor_, end_);
  if (length == 0) throw ParseError(current_position(), std::string("this ") + context + " is not UTF-8");
  cursor_ += length;
  line_start_ += length - 1;
}

token Lexer::next_token() {
  skip_whitespace();
  const position pos = current_position();
  if (cursor_ >= end_) return {token::end, false, {}, pos};
  const char* start = cursor_;
  const char c = *cursor_;
  switch (get_character_class(c)) {
    case letter:
      cursor_ = skip_character_classes(cursor_, end_, word_part);
      return {token::word, false, {start, cursor_}, pos};
    case symbol: return {token::symbol, false, {start, ++cursor_}, pos};
    case digit: return read_number_token(pos);
    default: break;
  }
  if (c == '-') return read_number_token(pos);
  if (c == '"' || c == '`') return read_delimited_token(c, pos);
  if (is_control(c)) throw ParseError(pos, "a control character stands here");
  skip_character("text");
  throw ParseError(
      pos, quote({start, cursor_}) +
               (cursor_ - start > 1 ? " is not ASCII: names with it stand in backquotes" : " has no meaning here"));
}

token Lexer::read_number_token(position pos) {
  const char* start = cursor_;
  const auto skip_digits = [&] {
    const char* first = cursor_;
    cursor_ = skip_character_classes(cursor_, end_, digit);
    return cursor_ != first;
  };
  const auto make_error = [&] {
    while (cursor_ < end_ && (is_word_character(*cursor_) || *cursor_ == '.')) ++cursor_;
    return ParseError(pos, token{token::word, false, {start, cursor_}, pos}.describe() + " is no number");
  };
  token::kind_t kind = token::integer;
  if (*cursor_ == '-') ++cursor_;
  if (std::string_view(cursor_, end_).substr(0, 3) == "inf") {
    cursor_ += 3;
    kind = token::decimal;
  } else {
    if (!skip_digits()) throw make_error();
    if (cursor_ < end_ && *cursor_ == '.') {
      ++cursor_;
      kind = token::decimal;
      if (!skip_digits()) throw make_error();
    }
    if (cursor_ < end_ && (*cursor_ == 'e' || *cursor_ == 'E')) {
      ++cursor_;
      kind = token::decimal;
      if (cursor_ < end_ && (*cursor_ == '-' || *cursor_ == '+')) ++cursor_;
      if (!skip_digits()) throw make_error();
    }
  }
  if (cursor_ < end_ && is_word_character(*cursor_)) throw make_error();
  return {kind, false, {start, cursor_}, pos};
}

token Lexer::read_delimited_token(char delimiter, position pos) {
  const char* token_name = delimiter == '"' ? "string" : "name";
  const char* start = ++cursor_;
  bool has_escapes = false;
  for (; cursor_ < end_ && *cursor_ != delimiter; skip_character(token_name)) {
    if (*cursor_ == '\n') break;
    if (is_control(*cursor_))
      throw ParseError(current_position(), std::string("a control character stands in this ") + token_name);
    if (delimiter != '"' || *cursor_ != '\\') continue;
    has_escapes = true;
    const position escape_pos = current_position();
    if (++cursor_ == end_) break;
    if (std::string_view("\"\\nt").find(*cursor_) == std::string_view::npos)
      throw ParseError(escape_pos, "only \\\", \\\\, \\n and \\t are escapes");
  }
  if (cursor_ >= end_ || *cursor_ == '\n') throw ParseError(pos, std::string("this ") + token_name + " has no end");
  const std::string_view text(start, cursor_++);
  if (delimiter == '`' && text.empty()) throw ParseError(pos, "a name can't be empty");
  return {delimiter == '"' ? token::string : token::quoted, has_escapes, text, pos};
}

}  // namespace QEF
