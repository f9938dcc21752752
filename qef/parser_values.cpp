#include "foundation/checked.h"
#include "foundation/element.h"
#include "platform/process_lock.h"
#include "qef/parser.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>

namespace QEF {
namespace {

constexpr uint64_t largest_tensor = uint64_t{1} << 62;                  // bits
constexpr size_t most_filled_bytes = size_t{64} << 20;

// The number of elements; none when an element type of this width makes the tensor too large. Unknown sizes count as 1.
std::optional<uint64_t> count_elements(const shape& sizes, unsigned bits) {
  uint64_t total = std::max(bits, 1u), count = 1;
  for (int64_t n : sizes.sizes()) {
    if (n < 0) continue;
    count *= static_cast<uint64_t>(n);                                  // at most the total, which has no factor 0
    const auto product = velt::checked_mul(total, static_cast<uint64_t>(std::max<int64_t>(n, 1)));
    if (!product || *product > largest_tensor) return std::nullopt;
    total = *product;
  }
  return count;
}

// One element per common scalar, so that not every number brings a type of its own.
const IRTensorValueType& scalar_type(IRDataType type) {
  const auto& types = velt::platform::lazy_static<[] {
    std::array<std::optional<IRTensorValueType>, 32> all;
    for (const IRDataTypeInfo& row : data_type_table) all[static_cast<size_t>(row.type)].emplace(row.type, shape());
    return all;
  }>();
  return *types[static_cast<size_t>(type)];
}

bool is_number(const token& t) {
  return t.kind == token::integer || t.kind == token::decimal || t.is("inf") || t.is("nan");
}

bool is_scalar(const token& t) {
  return is_number(t) || t.kind == token::string || t.is("true") || t.is("false");
}

// False where the number is too large for T, or isn't all of the text.
template <class T> bool read_number(std::string_view text, T& value) {
  const char* const end = text.data() + text.size();
  const auto [last, error] = std::from_chars(text.data(), end, value);
  return error == std::errc() && last == end;
}

}  // namespace

bool fits_in_memory(const shape& sizes, IRDataType type) {
  const IRDataTypeInfo* info = FindDataType(type);
  return count_elements(sizes, info ? info->bits : 8).has_value();
}

uint64_t element_count(const IRTensorValueType& type) {
  return *count_elements(type.GetShape(), FindDataType(type.GetDataType())->bits);
}
uint64_t byte_count(const IRTensorValueType& type) {
  return (element_count(type) * FindDataType(type.GetDataType())->bits + 7) / 8;
}

// --- Types

int64_t Parser::whole_number(std::string_view what) {
  int64_t value = 0;
  if (next_.kind != token::integer) expected(what);
  if (!read_number(next_.text, value)) throw ParseError(next_.at, next_.describe() + " is too large");
  advance();
  return value;
}

int64_t Parser::size() {
  if (accept('?')) return shape::unknown;
  const position at = next_.at;
  const int64_t n = whole_number("a size or `?`");
  if (n < 0) throw ParseError(at, "a size can't be negative");
  return n;
}

// Behind the opening bracket.
shape Parser::sizes() {
  shape result;
  entries(']', [&] {
    const position at = next_.at;
    if (!result.add(size())) throw ParseError(at, "a tensor has at most 8 dimensions");
  });
  return result;
}

IRTensorValueType Parser::tensor_type() {
  const token element = next_;
  const IRDataTypeInfo* info = element.kind == token::word ? FindDataType(element.text) : nullptr;
  if (!info) expected("a type");
  advance();
  if (!accept('[')) return {info->type, shape()};
  if (next_.is('.')) {
    for (int i = 0; i < 3; ++i) expect('.');
    expect(']');
    return IRTensorValueType(info->type);
  }
  const shape result = sizes();
  if (!fits_in_memory(result, info->type)) throw ParseError(element.at, "this tensor has more than 2^62 bits");
  return {info->type, result};
}

IRTensorValueType Parser::plain_tensor_type() {
  const position at = next_.at;
  const IRTensorValueType result = tensor_type();
  if (result.GetDataType() == IRDataType::String) throw ParseError(at, "only constants hold strings");
  return result;
}

const IRTensorValueType& Parser::keep(const IRTensorValueType& type) {
  if (type.Rank() == 0) return scalar_type(type.GetDataType());
  size_t hash = static_cast<size_t>(type.GetDataType()) + type.HasFixedRank();
  for (int64_t n : type.GetDimensions()) hash = hash * 31 + static_cast<size_t>(n);
  const IRTensorValueType*& recent = recent_types_[hash % recent_types_.size()];
  const bool same = recent && recent->GetDataType() == type.GetDataType() &&
                    recent->HasFixedRank() == type.HasFixedRank() && recent->GetShape() == type.GetShape();
  if (!same) recent = storage_->make<IRTensorValueType>(type);
  return *recent;
}

const IRValueType& Parser::type() {
  const position at = next_.at;
  if (accept("list")) {
    expect('(');
    const IRTensorValueType element = plain_tensor_type();
    if (element.Rank() == shape::capacity) throw ParseError(at, "the elements of a list have at most 7 dimensions");
    expect(',');
    const int64_t length = size();
    expect(')');
    return *storage_->make<IRListValueType>(element, length);
  }
  if (accept("state")) {
    expect('(');
    const IRValueType& wrapped = next_.is("buffer") ? buffer_type() : keep(plain_tensor_type());
    expect(')');
    return *storage_->make<IRStateValueType>(wrapped);
  }
  if (next_.is("buffer")) return buffer_type();
  if (accept("pixels")) return pixel_type(at);
  return keep(plain_tensor_type());
}

const IRValueType& Parser::buffer_type() {
  expect("buffer");
  expect('(');
  const IRTensorValueType tensor = plain_tensor_type();
  IRTensorBufferType::Layout layout;
  for (const uint32_t list = ++last_list_; accept(',');) {
    const token property = next_;
    listed_name(list, "a property: `interleave`, `strides` or `row_alignment`");
    expect(':');
    const auto copy = [&](std::array<IRProperty, shape::capacity>& values, uint8_t& count) {
      expect('[');
      const shape numbers = sizes();
      std::ranges::copy(numbers.sizes(), values.begin());
      count = numbers.rank;
      return numbers;
    };
    if (property.text == "interleave") {
      const shape factors = copy(layout.interleave, layout.interleave_count);
      for (int64_t factor : factors.sizes())
        if (factor == 0 || factor > 255) throw ParseError(property.at, "interleave factors lie between 1 and 255");
      if (tensor.HasFixedRank() && factors.rank > tensor.Rank())
        throw ParseError(property.at, "there are more interleave factors than dimensions");
    } else if (property.text == "strides") {
      const shape strides = copy(layout.strides, layout.stride_count);
      if (tensor.HasFixedRank() && strides.rank != tensor.Rank())
        throw ParseError(property.at, "there must be one stride per dimension");
    } else if (property.text == "row_alignment") {
      layout.row_alignment = size();
    } else {
      throw ParseError(property.at, "a buffer has the properties `interleave`, `strides` and `row_alignment`, not " +
                                         property.describe());
    }
  }
  expect(')');
  return *storage_->make<IRTensorBufferType>(tensor, layout);
}

const IRValueType& Parser::pixel_type(position at) {
  expect('(');
  const int64_t format = whole_number("the code of a pixel format");
  expect(',');
  expect('[');
  const shape pixels = sizes();
  expect(')');
  const IRPixelBufferType* type = storage_->make<IRPixelBufferType>(format, pixels);
  shape all = pixels;
  if (type->GetChannels() > 0 && !all.add(type->GetChannels()))
    throw ParseError(at, "a pixel buffer has at most 8 dimensions, its channels included");
  if (!fits_in_memory(all, type->GetDataType())) throw ParseError(at, "this buffer has more than 2^62 bits");
  return *type;
}

// --- Elements

void Parser::Elements::start(IRDataType data_type) {
  type = FindDataType(data_type);
  count = 0;
  bytes.clear();
  texts.clear();
}

template <class T> void Parser::Elements::append_bytes(T value) {
  const size_t end = bytes.size();
  bytes.resize(end + sizeof value);
  std::memcpy(bytes.data() + end, &value, sizeof value);
}

// The stream of packed elements: lowest bit of the first byte first.
void Parser::Elements::append_bits(unsigned value) {
  size_t bit = count * type->bits;
  for (unsigned left = type->bits; left > 0; --left, ++bit, value >>= 1) {
    if (bit / 8 == bytes.size()) bytes.push_back({});
    bytes[bit / 8] |= static_cast<std::byte>((value & 1) << bit % 8);
  }
}

void Parser::Elements::append(const token& element) {
  const auto wrong = [&](const char* wanted) {
    return ParseError(element.at, std::string("expected ") + wanted + ", found " + element.describe());
  };
  const auto does_not_fit = [&] {
    return ParseError(element.at, element.describe() + " does not fit " + std::string(type->name));
  };

  if (type->type == IRDataType::String) {
    if (element.kind != token::string) throw wrong("a string");
    texts.push_back(element.unescaped());
  } else if (type->type == IRDataType::Bool) {
    if (!element.is("true") && !element.is("false")) throw wrong("`true` or `false`");
    append_bytes(element.is("true"));
  } else if (velt::find_element(type->velt)->kind == velt::element_class::floating || type->type == IRDataType::Bf16) {
    if (!is_number(element)) throw wrong("a number");
    float value = 0;
    if (!read_number(element.text, value)) {
      double wide = 0;
      if (!read_number(element.text, wide) || std::abs(wide) > 1) throw does_not_fit();
      value = static_cast<float>(wide);                 // 0, which is nearer than the smallest float
    }
    const auto append_rounded = [&](auto rounded) {
      if (std::isinf(velt::to_float(rounded)) && !std::isinf(value)) throw does_not_fit();
      append_bytes(rounded);
    };
    if (type->type == IRDataType::Fp32) append_rounded(value);
    else if (type->type == IRDataType::Fp16) append_rounded(velt::to_half(value));
    else append_rounded(velt::to_bf16(value));
  } else {
    if (element.kind != token::integer) throw wrong("a whole number");
    const auto append_integer = [&]<class T>(T value, uint64_t low, uint64_t high) {
      if (!read_number(element.text, value) || value < static_cast<T>(low) || value > static_cast<T>(high))
        throw does_not_fit();
      if (type->bits < 8) append_bits(static_cast<unsigned>(value));
      else std::memcpy(&*bytes.insert(bytes.end(), type->bits / 8, {}), &value, type->bits / 8);    // little-endian
    };
    const bool is_signed = velt::find_element(type->velt)->kind == velt::element_class::signed_integer;
    const uint64_t all = ~uint64_t{0};
    if (is_signed) append_integer(int64_t{}, all << (type->bits - 1), ~(all << (type->bits - 1)));
    else append_integer(uint64_t{}, 0, all >> (64 - type->bits));
  }
  ++count;
}

void Parser::Elements::repeat(size_t total) {
  if (type->type == IRDataType::String) {
    texts.resize(total, std::string(texts[0]));
  } else {
    // Eight elements fill whole bytes for every width; the pattern then goes on by itself.
    if (type->bits < 8) {
      const unsigned value = static_cast<unsigned>(bytes[0]);
      while (count < 8) append_bits(value), ++count;
    }
    const size_t pattern = bytes.size(), size = (total * type->bits + 7) / 8;
    bytes.resize(size);
    for (size_t i = pattern; i < size; i += std::min(i, size - i))
      std::memcpy(bytes.data() + i, bytes.data(), std::min(i, size - i));
    if (const size_t used = total * type->bits % 8) bytes.back() &= static_cast<std::byte>((1 << used) - 1);
  }
  count = total;
}

// --- Literals

const IRValue& Parser::literal() {
  const Level level(literal_depth_, next_.at, "literals");
  if (is_scalar(next_)) {
    const IRDataType type = next_.kind == token::integer  ? IRDataType::Int32
                            : next_.kind == token::string ? IRDataType::String
                            : is_number(next_)            ? IRDataType::Fp32
                                                          : IRDataType::Bool;
    elements_.start(type);
    elements_.append(take());
    return finish(scalar_type(type));
  }
  if (accept('[')) return plain_list();
  if (accept("list")) return list_or_tuple(false);
  if (accept("tuple")) return list_or_tuple(true);
  if (accept("dict")) return dictionary();
  if (next_.kind != token::word || !FindDataType(next_.text)) expected("a value");
  return typed_literal();
}

// The elements of elements_, moved to where the program keeps them.
const IRValue& Parser::finish(const IRTensorValueType& type, bool filled) {
  if (type.GetDataType() == IRDataType::String) {
    const std::span<const std::string> texts = storage_->keep(std::move(elements_.texts));
    return *storage_->make<IRTensorValue>(*storage_, type, texts.data(), texts.size(), nullptr, filled);
  }
  return copy_elements(type, elements_.bytes, elements_.count, filled);
}

const IRValue& Parser::copy_elements(const IRTensorValueType& type, std::span<const std::byte> bytes, size_t count,
                                     bool filled) {
  // Aligned for vectors, but a single number need not take a cache line.
  const size_t alignment = std::clamp(std::bit_ceil(bytes.size()), size_t{8}, Storage::data_alignment);
  const auto data = storage_->copy(bytes, alignment);
  return *storage_->make<IRTensorValue>(*storage_, type, data.data(), count, nullptr, filled);
}

// Behind the opening bracket. The first pass finds the common type.
const IRValue& Parser::plain_list() {
  const Lexer begin = lexer_;
  const token first = next_;
  IRDataType type = next_.kind == token::string                    ? IRDataType::String
                    : next_.is("true") || next_.is("false")        ? IRDataType::Bool
                                                                   : IRDataType::Int32;
  if (type == IRDataType::Int32)
    for (; is_number(next_) || next_.is(','); take())
      if (is_number(next_) && next_.kind != token::integer) type = IRDataType::Fp32;
  lexer_ = begin;
  next_ = first;

  elements_.start(type);
  entries_or_none(']', [&] {
    if (!is_scalar(next_)) expected("a number, a string, `true` or `false`");
    elements_.append(take());
  });
  return finish(keep({type, {static_cast<int64_t>(elements_.count)}}));
}

const IRValue& Parser::typed_literal() {
  const position at = next_.at;
  const IRTensorValueType parsed = tensor_type();
  if (!parsed.HasFixedRank() || !parsed.GetShape().known()) throw ParseError(at, "a constant needs all its sizes");
  const IRTensorValueType& type = keep(parsed);
  if (accept("from")) return external(type, at);
  if (!next_.is('{')) expected("`{` or `from`");
  advance();

  elements_.start(type.GetDataType());
  const uint64_t wanted = element_count(type);
  entries_or_none('}', [&] {
    if (!is_scalar(next_)) expected("a value");
    if (elements_.count == std::max<uint64_t>(wanted, 1))
      throw ParseError(next_.at, "there are more values than the " + std::to_string(wanted) + " of the type");
    elements_.append(take());
  });
  const bool filled = elements_.count == 1 && wanted != 1;
  if (filled) {
    const uint64_t bits = elements_.type->bits ? elements_.type->bits : 8 * sizeof(std::string);
    if (wanted > (most_filled_bytes - filled_bytes_) * 8 / bits)
      throw ParseError(at, "single values fill more than 64 MiB; put large constants into a file");
    filled_bytes_ += (wanted * bits + 7) / 8;
    elements_.repeat(wanted);
  }
  if (elements_.count != wanted)
    throw ParseError(at, type.ToString() + " needs " + std::to_string(wanted) + " values, not " +
                              std::to_string(elements_.count));
  return finish(type, filled && wanted > 0);           // nothing that is filled is as good as nothing
}

// Behind "from": data that stays where it is.
const IRValue& Parser::external(const IRTensorValueType& type, position at) {
  if (next_.kind != token::string) expected("the name of a file in \"");
  const token name = take();
  const position offset_at = next_.at;
  const int64_t offset = accept("at") ? whole_number("an offset in bytes") : 0;
  const IRDataTypeInfo& info = *FindDataType(type.GetDataType());
  if (info.type == IRDataType::String) throw ParseError(at, "strings can't come from a file");

  std::string error;
  Storage::File* file = storage_->map(folder_, name.unescaped(), error);
  if (!file) throw ParseError(name.at, error);
  const size_t element = std::max(info.bits / 8, 1u);
  if (offset < 0 || static_cast<size_t>(offset) % element != 0)
    throw ParseError(offset_at, "the offset must be a multiple of " + std::to_string(element));
  const uint64_t count = element_count(type), bytes = byte_count(type);
  const uint64_t size = file->bytes.size(), begin = static_cast<uint64_t>(offset);
  if (begin > size || bytes > size - begin)
    throw ParseError(at, std::string(name.text) + " has " + std::to_string(size) + " bytes, " +
                              std::to_string(begin + bytes) + " are needed");
  if (info.type == IRDataType::Bool && !file->holds_truth_values(begin, begin + bytes))
    throw ParseError(at, std::string(name.text) + " holds other bytes than 0 and 1 here");
  const IRExternal* place = storage_->make<IRExternal>(IRExternal{file->path, begin, bytes});
  return *storage_->make<IRTensorValue>(*storage_, type, file->bytes.data() + begin, count, place);
}

const IRValue& Parser::list_or_tuple(bool tuple) {
  std::vector<const IRValue*> values;
  const IRTensorValueType* element = nullptr;
  expect('(');
  entries_or_none(')', [&] {
    const position at = next_.at;
    values.push_back(&literal());
    if (tuple) return;
    const IRTensorValueType* type = values.back()->GetType().TryAsTensorType();
    if (!type) throw ParseError(at, "the elements of a list are tensors; a tuple holds anything");
    if (!element) element = type;
    if (type->GetDataType() != element->GetDataType() || type->Rank() != element->Rank())
      throw ParseError(at, "this is " + type->ToString() + ", the list began with " + element->ToString());
    if (!(type->GetShape() == element->GetShape())) {           // different sizes: unknown to the list
      shape common = element->GetShape();
      for (size_t i = 0; i < common.rank; ++i)
        if (common[i] != type->GetShape()[i]) common[i] = shape::unknown;
      element = &keep({element->GetDataType(), common});
    }
  });
  const auto kept = storage_->copy(std::span<const IRValue* const>(values));
  if (tuple) return *storage_->make<IRListValue>(*storage_, IRValueType::Tuple(), kept);
  if (!element) element = &scalar_type(IRDataType::Int32);
  const auto* type = storage_->make<IRListValueType>(*element, static_cast<int64_t>(values.size()));
  return *storage_->make<IRListValue>(*storage_, *type, kept);
}

const IRValue& Parser::dictionary() {
  std::vector<IRDictionaryValue::Entry> values;
  expect('(');
  entries_or_none(')', [&] {
    const IRValue& key = literal();
    expect(':');
    values.push_back({&key, &literal()});
  });
  return *storage_->make<IRDictionaryValue>(*storage_, IRValueType::Dictionary(),
                                            storage_->copy(std::span<const IRDictionaryValue::Entry>(values)));
}

}  // namespace QEF
