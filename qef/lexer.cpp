#include "qef/lexer.h"

#include "platform/process_lock.h"

#include <velt/qef/types.h>

#include <array>
#include <vector>

namespace QEF {
namespace {

enum : uint8_t { letter = 1, digit = 2, sign = 4, blank = 8 };
constexpr uint8_t word_part = letter | digit;

constexpr auto classes = [] {
  std::array<uint8_t, 256> table{};
  for (int c = 'a'; c <= 'z'; ++c) table[c] = table[c - 'a' + 'A'] = letter;
  for (int c = '0'; c <= '9'; ++c) table[c] = digit;
  table['_'] = letter;
  for (char c : std::string_view("(){}[],:=.?")) table[static_cast<uint8_t>(c)] = sign;
  for (char c : std::string_view(" \t\r")) table[static_cast<uint8_t>(c)] = blank;
  return table;
}();

uint8_t class_of(char c) { return classes[static_cast<uint8_t>(c)]; }
bool in_word(char c) { return class_of(c) & word_part; }

// Past all characters of some classes.
const char* skip(const char* at, const char* end, uint8_t wanted) {
  while (at < end && (class_of(*at) & wanted)) ++at;
  return at;
}

bool is_control(char c) { return static_cast<uint8_t>(c) < 0x20 || c == 0x7f; }

// The length of the UTF-8 character at `at`; 0 when it is none.
size_t character_length(const char* at, const char* end) {
  const auto byte = [&](size_t i) { return static_cast<uint8_t>(at[i]); };
  const uint8_t first = byte(0);
  const size_t length = first < 0x80   ? 1
                        : first < 0xc2 ? 0
                        : first < 0xe0 ? 2
                        : first < 0xf0 ? 3
                        : first < 0xf5 ? 4
                                       : 0;
  if (length == 0 || static_cast<size_t>(end - at) < length) return 0;
  for (size_t i = 1; i < length; ++i)
    if ((byte(i) & 0xc0) != 0x80) return 0;
  // Overlong forms, halves of surrogate pairs, and what lies above the last character.
  if ((first == 0xe0 && byte(1) < 0xa0) || (first == 0xed && byte(1) >= 0xa0)) return 0;
  if ((first == 0xf0 && byte(1) < 0x90) || (first == 0xf4 && byte(1) >= 0x90)) return 0;
  return length;
}

}  // namespace

std::span<const std::string_view> reserved_words() {
  return velt::platform::lazy_static<[] {
    std::vector<std::string_view> all = {"qef",  "function", "opset", "const", "return", "do",    "with",
                                         "loc",  "from",     "at",    "true",  "false",  "inf",   "nan",
                                         "list", "tuple",    "dict",  "state", "buffer", "pixels"};
    for (const IRDataTypeInfo& type : data_type_table) all.push_back(type.name);
    return all;
  }>();
}

bool is_plain_word(std::string_view text) {
  if (text.empty() || class_of(text[0]) != letter) return false;
  for (char c : text)
    if (!in_word(c)) return false;
  return true;
}

std::string token::describe() const {
  constexpr size_t longest = 40;
  if (kind == end) return "the end of the text";
  std::string shown(text);
  if (text.size() > longest) {
    size_t cut = longest - 3;
    while ((static_cast<uint8_t>(text[cut]) & 0xc0) == 0x80) --cut;       // between two characters
    shown = shown.substr(0, cut) + "...";
  }
  return kind == string ? '"' + shown + '"' : '`' + shown + '`';
}

std::string token::unescaped() const {
  if (!escaped) return std::string(text);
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

void Lexer::skip_blanks() {
  for (;; ++at_) {
    at_ = skip(at_, end_, blank);
    if (at_ < end_ && *at_ == '#')
      while (at_ < end_ && *at_ != '\n') skip_character("comment");
    if (at_ == end_ || *at_ != '\n') return;
    ++line_;
    line_start_ = at_ + 1;
  }
}

// One character of a comment, string or quoted name.
void Lexer::skip_character(const char* what) {
  const size_t length = character_length(at_, end_);
  if (length == 0) throw ParseError(here(), std::string("this ") + what + " is not UTF-8");
  at_ += length;
  line_start_ += length - 1;
}

token Lexer::next() {
  skip_blanks();
  const position at = here();
  if (at_ >= end_) return {token::end, false, {}, at};
  const char* start = at_;
  const char c = *at_;
  switch (class_of(c)) {
    case letter:
      at_ = skip(at_, end_, word_part);
      return {token::word, false, {start, at_}, at};
    case sign: return {token::sign, false, {start, ++at_}, at};
    case digit: return number(at);
    default: break;
  }
  if (c == '-') return number(at);
  if (c == '"' || c == '`') return delimited(c, at);
  if (is_control(c)) throw ParseError(at, "a control character stands here");
  skip_character("text");
  throw ParseError(at, quote({start, at_}) + (at_ - start > 1 ? " is not ASCII: names with it stand in backquotes"
                                                              : " has no meaning here"));
}

token Lexer::number(position at) {
  const char* start = at_;
  const auto digits = [&] {
    const char* first = at_;
    at_ = skip(at_, end_, digit);
    return at_ != first;
  };
  const auto refuse = [&] {
    while (at_ < end_ && (in_word(*at_) || *at_ == '.')) ++at_;
    return ParseError(at, token{token::word, false, {start, at_}, at}.describe() + " is no number");
  };
  token::kind_t kind = token::integer;
  if (*at_ == '-') ++at_;
  if (std::string_view(at_, end_).substr(0, 3) == "inf") {
    at_ += 3;
    kind = token::decimal;
  } else {
    if (!digits()) throw refuse();
    if (at_ < end_ && *at_ == '.') {
      ++at_;
      kind = token::decimal;
      if (!digits()) throw refuse();
    }
    if (at_ < end_ && (*at_ == 'e' || *at_ == 'E')) {
      ++at_;
      kind = token::decimal;
      if (at_ < end_ && (*at_ == '-' || *at_ == '+')) ++at_;
      if (!digits()) throw refuse();
    }
  }
  if (at_ < end_ && in_word(*at_)) throw refuse();
  return {kind, false, {start, at_}, at};
}

token Lexer::delimited(char delimiter, position at) {
  const char* what = delimiter == '"' ? "string" : "name";
  const char* start = ++at_;
  bool escaped = false;
  for (; at_ < end_ && *at_ != delimiter; skip_character(what)) {
    if (*at_ == '\n') break;
    if (is_control(*at_)) throw ParseError(here(), std::string("a control character stands in this ") + what);
    if (delimiter != '"' || *at_ != '\\') continue;
    escaped = true;
    const position slash = here();
    if (++at_ == end_) break;
    if (std::string_view("\"\\nt").find(*at_) == std::string_view::npos)
      throw ParseError(slash, "only \\\", \\\\, \\n and \\t are escapes");
  }
  if (at_ >= end_ || *at_ == '\n') throw ParseError(at, std::string("this ") + what + " has no end");
  const std::string_view text(start, at_++);
  if (delimiter == '`' && text.empty()) throw ParseError(at, "a name can't be empty");
  return {delimiter == '"' ? token::string : token::quoted, escaped, text, at};
}

}  // namespace QEF
