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

constexpr uint64_t max_tensor_bits = uint64_t{1} << 62;
constexpr size_t max_repeated_value_bytes = size_t{64} << 20;

// Returns the number of elements of a tensor. Unknown sizes count as 1. Returns nullopt if the tensor, with elements of
// `element_bits` bits, would exceed the maximum size.
std::optional<uint64_t> count_elements(const shape& sizes, unsigned element_bits) {
  uint64_t total_bits = std::max(element_bits, 1u), count = 1;
  for (int64_t n : sizes.sizes()) {
    if (n < 0) continue;
    // `count` can't overflow: it is at most `total_bits`, in which sizes of 0 count as 1.
    count *= static_cast<uint64_t>(n);
    const auto product = velt::checked_mul(total_bits, static_cast<uint64_t>(std::max<int64_t>(n, 1)));
    if (!product || *product > max_tensor_bits) return std::nullopt;
    total_bits = *product;
  }
  return count;
}

// Returns the type of scalars with this data type. All programs share these objects.
const IRTensorValueType& scalar_type(IRDataType type) {
  const auto& types = velt::platform::lazy_static<[] {
    std::array<std::optional<IRTensorValueType>, 32> scalar_types;
    for (const IRDataTypeInfo& type_info : data_type_table)
      scalar_types[static_cast<size_t>(type_info.type)].emplace(type_info.type, shape());
    return scalar_types;
  }>();
  return *types[static_cast<size_t>(type)];
}

bool is_number(const token& t) {
  return t.kind == token::integer || t.kind == token::decimal || t.is("inf") || t.is("nan");
}

bool is_scalar(const token& t) {
  return is_number(t) || t.kind == token::string || t.is("true") || t.is("false");
}

// Parses a number that takes up the whole text. Returns false if the text is no number, or out of range for T.
template <class T> bool parse_number(std::string_view text, T& value) {
  const char* const end = text.data() + text.size();
  const auto [last, error] = std::from_chars(text.data(), end, value);
  return error == std::errc() && last == end;
}

}  // namespace

bool is_supported_tensor_size(const shape& sizes, IRDataType type) {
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

int64_t Parser::parse_int(std::string_view expected) {
  int64_t value = 0;
  if (next_token_.kind != token::integer) throw_expected(expected);
  if (!parse_number(next_token_.text, value))
    throw ParseError(next_token_.pos, next_token_.describe() + " is too large");
  skip_token();
  return value;
}

int64_t Parser::parse_size() {
  if (accept('?')) return shape::unknown;
  const position pos = next_token_.pos;
  const int64_t n = parse_int("a size or `?`");
  if (n < 0) throw ParseError(pos, "a size can't be negative");
  return n;
}

// Parses the sizes of a tensor, after the opening bracket.
shape Parser::parse_sizes() {
  shape result;
  parse_comma_separated(']', [&] {
    const position pos = next_token_.pos;
    if (!result.add(parse_size())) throw ParseError(pos, "a tensor has at most 8 dimensions");
  });
  return result;
}

IRTensorValueType Parser::parse_tensor_type() {
  const token element = next_token_;
  const IRDataTypeInfo* info = element.kind == token::word ? FindDataType(element.text) : nullptr;
  if (!info) throw_expected("a type");
  skip_token();
  if (!accept('[')) return {info->type, shape()};
  if (next_token_.is('.')) {
    for (int i = 0; i < 3; ++i) expect('.');
    expect(']');
    return IRTensorValueType(info->type);
  }
  const shape result = parse_sizes();
  if (!is_supported_tensor_size(result, info->type))
    throw ParseError(element.pos, "this tensor has more than 2^62 bits");
  return {info->type, result};
}

IRTensorValueType Parser::parse_non_string_tensor_type() {
  const position pos = next_token_.pos;
  const IRTensorValueType result = parse_tensor_type();
  if (result.GetDataType() == IRDataType::String) throw ParseError(pos, "only constants hold strings");
  return result;
}

const IRTensorValueType& Parser::intern_type(const IRTensorValueType& type) {
  if (type.Rank() == 0) return scalar_type(type.GetDataType());
  size_t hash = static_cast<size_t>(type.GetDataType()) + type.HasFixedRank();
  for (int64_t n : type.GetDimensions()) hash = hash * 31 + static_cast<size_t>(n);
  const IRTensorValueType*& cached_type = type_cache_[hash % type_cache_.size()];
  const bool is_cached = cached_type && cached_type->GetDataType() == type.GetDataType() &&
                         cached_type->HasFixedRank() == type.HasFixedRank() &&
                         cached_type->GetShape() == type.GetShape();
  if (!is_cached) cached_type = storage_->make<IRTensorValueType>(type);
  return *cached_type;
}

const IRValueType& Parser::parse_type() {
  const position pos = next_token_.pos;
  if (accept("list")) {
    expect('(');
    const IRTensorValueType element = parse_non_string_tensor_type();
    if (element.Rank() == shape::capacity) throw ParseError(pos, "the elements of a list have at most 7 dimensions");
    expect(',');
    const int64_t length = parse_size();
    expect(')');
    return *storage_->make<IRListValueType>(element, length);
  }
  if (accept("state")) {
    expect('(');
    const IRValueType& wrapped =
        next_token_.is("buffer") ? parse_buffer_type() : intern_type(parse_non_string_tensor_type());
    expect(')');
    return *storage_->make<IRStateValueType>(wrapped);
  }
  if (next_token_.is("buffer")) return parse_buffer_type();
  if (accept("pixels")) return parse_pixel_type(pos);
  return intern_type(parse_non_string_tensor_type());
}

const IRValueType& Parser::parse_buffer_type() {
  expect("buffer");
  expect('(');
  const IRTensorValueType tensor = parse_non_string_tensor_type();
  IRTensorBufferType::Layout layout;
  for (const uint32_t list_id = ++last_name_list_id_; accept(',');) {
    const token property = next_token_;
    parse_unique_name(list_id, "a property: `interleave`, `strides` or `row_alignment`");
    expect(':');
    const auto parse_property_values = [&](std::array<IRProperty, shape::capacity>& values, uint8_t& count) {
      expect('[');
      const shape numbers = parse_sizes();
      std::ranges::copy(numbers.sizes(), values.begin());
      count = numbers.rank;
      return numbers;
    };
    if (property.text == "interleave") {
      const shape factors = parse_property_values(layout.interleave, layout.interleave_count);
      for (int64_t factor : factors.sizes())
        if (factor == 0 || factor > 255) throw ParseError(property.pos, "interleave factors lie between 1 and 255");
      if (tensor.HasFixedRank() && factors.rank > tensor.Rank())
        throw ParseError(property.pos, "there are more interleave factors than dimensions");
    } else if (property.text == "strides") {
      const shape strides = parse_property_values(layout.strides, layout.stride_count);
      if (tensor.HasFixedRank() && strides.rank != tensor.Rank())
        throw ParseError(property.pos, "there must be one stride per dimension");
    } else if (property.text == "row_alignment") {
      layout.row_alignment = parse_size();
    } else {
      throw ParseError(property.pos, "a buffer has the properties `interleave`, `strides` and `row_alignment`, not " +
                                          property.describe());
    }
  }
  expect(')');
  return *storage_->make<IRTensorBufferType>(tensor, layout);
}

const IRValueType& Parser::parse_pixel_type(position pos) {
  expect('(');
  const int64_t format = parse_int("the code of a pixel format");
  expect(',');
  expect('[');
  const shape pixels = parse_sizes();
  expect(')');
  const IRPixelBufferType* type = storage_->make<IRPixelBufferType>(format, pixels);
  shape sizes_with_channels = pixels;
  if (type->GetChannels() > 0 && !sizes_with_channels.add(type->GetChannels()))
    throw ParseError(pos, "a pixel buffer has at most 8 dimensions, its channels included");
  if (!is_supported_tensor_size(sizes_with_channels, type->GetDataType()))
    throw ParseError(pos, "this buffer has more than 2^62 bits");
  return *type;
}

// --- Elements

void Parser::ElementBuffer::reset(IRDataType data_type) {
  type = FindDataType(data_type);
  count = 0;
  bytes.clear();
  strings.clear();
}

template <class T> void Parser::ElementBuffer::append_bytes(T value) {
  const size_t end = bytes.size();
  bytes.resize(end + sizeof value);
  std::memcpy(bytes.data() + end, &value, sizeof value);
}

// Appends an element of less than 8 bits. Elements are packed without gaps, beginning with the lowest bit of the first
// byte.
void Parser::ElementBuffer::append_sub_byte_element(unsigned value) {
  size_t bit = count * type->bits;
  for (unsigned remaining_bits = type->bits; remaining_bits > 0; --remaining_bits, ++bit, value >>= 1) {
    if (bit / 8 == bytes.size()) bytes.push_back({});
    bytes[bit / 8] |= static_cast<std::byte>((value & 1) << bit % 8);
  }
}

void Parser::ElementBuffer::append(const token& element) {
  const auto expected_error = [&](const char* expected) {
    return ParseError(element.pos, std::string("expected ") + expected + ", found " + element.describe());
  };
  const auto range_error = [&] {
    return ParseError(element.pos, element.describe() + " does not fit " + std::string(type->name));
  };

  if (type->type == IRDataType::String) {
    if (element.kind != token::string) throw expected_error("a string");
    strings.push_back(element.unescape());
  } else if (type->type == IRDataType::Bool) {
    if (!element.is("true") && !element.is("false")) throw expected_error("`true` or `false`");
    append_bytes(element.is("true"));
  } else if (velt::find_element_info(type->velt)->kind == velt::element_class::floating ||
             type->type == IRDataType::Bf16) {
    if (!is_number(element)) throw expected_error("a number");
    float value = 0;
    if (!parse_number(element.text, value)) {
      double value_as_double = 0;
      if (!parse_number(element.text, value_as_double) || std::abs(value_as_double) > 1) throw range_error();
      value = static_cast<float>(value_as_double);      // the value underflows as a float, and is rounded
    }
    const auto append_float = [&](auto rounded) {
      if (std::isinf(velt::to_float(rounded)) && !std::isinf(value)) throw range_error();
      append_bytes(rounded);
    };
    if (type->type == IRDataType::Fp32) append_float(value);
    else if (type->type == IRDataType::Fp16) append_float(velt::to_half(value));
    else append_float(velt::to_bf16(value));
  } else {
    if (element.kind != token::integer) throw expected_error("a whole number");
    const auto append_integer = [&]<class T>(T value, uint64_t min, uint64_t max) {
      if (!parse_number(element.text, value) || value < static_cast<T>(min) || value > static_cast<T>(max))
        throw range_error();
      if (type->bits < 8) append_sub_byte_element(static_cast<unsigned>(value));
      // Copies the low bytes of `value`, which assumes little-endian order.
      else std::memcpy(&*bytes.insert(bytes.end(), type->bits / 8, {}), &value, type->bits / 8);
    };
    const bool is_signed = velt::find_element_info(type->velt)->kind == velt::element_class::signed_integer;
    const uint64_t all_bits = ~uint64_t{0};
    if (is_signed) append_integer(int64_t{}, all_bits << (type->bits - 1), ~(all_bits << (type->bits - 1)));
    else append_integer(uint64_t{}, 0, all_bits >> (64 - type->bits));
  }
  ++count;
}

void Parser::ElementBuffer::repeat_first_element(size_t total_count) {
  if (type->type == IRDataType::String) {
    strings.resize(total_count, std::string(strings[0]));
  } else {
    // Repeat the element until 8 elements fill whole bytes. These bytes can then be copied.
    if (type->bits < 8) {
      const unsigned value = static_cast<unsigned>(bytes[0]);
      while (count < 8) append_sub_byte_element(value), ++count;
    }
    const size_t pattern_size = bytes.size(), total_size = (total_count * type->bits + 7) / 8;
    bytes.resize(total_size);
    for (size_t i = pattern_size; i < total_size; i += std::min(i, total_size - i))
      std::memcpy(bytes.data() + i, bytes.data(), std::min(i, total_size - i));
    if (const size_t used_bits = total_count * type->bits % 8)
      bytes.back() &= static_cast<std::byte>((1 << used_bits) - 1);
  }
  count = total_count;
}

// --- Literals

const IRValue& Parser::parse_literal() {
  const NestingGuard level(literal_depth_, next_token_.pos, "literals");
  if (is_scalar(next_token_)) {
    const IRDataType type = next_token_.kind == token::integer  ? IRDataType::Int32
                            : next_token_.kind == token::string ? IRDataType::String
                            : is_number(next_token_)            ? IRDataType::Fp32
                                                                : IRDataType::Bool;
    elements_.reset(type);
    elements_.append(take_token());
    return make_constant(scalar_type(type));
  }
  if (accept('[')) return parse_untyped_list();
  if (accept("list")) return parse_list_or_tuple(false);
  if (accept("tuple")) return parse_list_or_tuple(true);
  if (accept("dict")) return parse_dictionary();
  if (next_token_.kind != token::word || !FindDataType(next_token_.text)) throw_expected("a value");
  return parse_typed_literal();
}

// Creates a constant with the elements in `elements_`.
const IRValue& Parser::make_constant(const IRTensorValueType& type, bool repeats_one_value) {
  if (type.GetDataType() == IRDataType::String) {
    const std::span<const std::string> texts = storage_->store_strings(std::move(elements_.strings));
    return *storage_->make<IRTensorValue>(*storage_, type, texts.data(), texts.size(), nullptr, repeats_one_value);
  }
  return copy_constant(type, elements_.bytes, elements_.count, repeats_one_value);
}

const IRValue& Parser::copy_constant(const IRTensorValueType& type, std::span<const std::byte> bytes, size_t count,
                                     bool repeats_one_value) {
  // Constants are aligned to their size, up to 64 bytes for vector loads, so that small constants waste no memory.
  const size_t alignment = std::clamp(std::bit_ceil(bytes.size()), size_t{8}, Storage::data_alignment);
  const auto data = storage_->copy(bytes, alignment);
  return *storage_->make<IRTensorValue>(*storage_, type, data.data(), count, nullptr, repeats_one_value);
}

// Parses a list such as [1, 2.5], after the opening bracket. A first pass over the tokens determines the data type.
const IRValue& Parser::parse_untyped_list() {
  const Lexer first_element = lexer_;
  const token first_token = next_token_;
  IRDataType type = next_token_.kind == token::string                    ? IRDataType::String
                    : next_token_.is("true") || next_token_.is("false")        ? IRDataType::Bool
                                                                               : IRDataType::Int32;
  if (type == IRDataType::Int32)
    for (; is_number(next_token_) || next_token_.is(','); take_token())
      if (is_number(next_token_) && next_token_.kind != token::integer) type = IRDataType::Fp32;
  lexer_ = first_element;
  next_token_ = first_token;

  elements_.reset(type);
  parse_comma_separated_or_empty(']', [&] {
    if (!is_scalar(next_token_)) throw_expected("a number, a string, `true` or `false`");
    elements_.append(take_token());
  });
  return make_constant(intern_type({type, {static_cast<int64_t>(elements_.count)}}));
}

const IRValue& Parser::parse_typed_literal() {
  const position pos = next_token_.pos;
  const IRTensorValueType parsed_type = parse_tensor_type();
  if (!parsed_type.HasFixedRank() || !parsed_type.GetShape().known())
    throw ParseError(pos, "a constant needs all its sizes");
  const IRTensorValueType& type = intern_type(parsed_type);
  if (accept("from")) return parse_external_data(type, pos);
  if (!next_token_.is('{')) throw_expected("`{` or `from`");
  skip_token();

  elements_.reset(type.GetDataType());
  const uint64_t expected_count = element_count(type);
  parse_comma_separated_or_empty('}', [&] {
    if (!is_scalar(next_token_)) throw_expected("a value");
    if (elements_.count == std::max<uint64_t>(expected_count, 1))
      throw ParseError(next_token_.pos,
                       "there are more values than the " + std::to_string(expected_count) + " of the type");
    elements_.append(take_token());
  });
  const bool repeats_one_value = elements_.count == 1 && expected_count != 1;
  if (repeats_one_value) {
    const uint64_t bits = elements_.type->bits ? elements_.type->bits : 8 * sizeof(std::string);
    if (expected_count > (max_repeated_value_bytes - repeated_value_bytes_) * 8 / bits)
      throw ParseError(pos, "single values fill more than 64 MiB; put large constants into a file");
    repeated_value_bytes_ += (expected_count * bits + 7) / 8;
    elements_.repeat_first_element(expected_count);
  }
  if (elements_.count != expected_count)
    throw ParseError(pos, type.ToString() + " needs " + std::to_string(expected_count) + " values, not " +
                               std::to_string(elements_.count));
  return make_constant(type, repeats_one_value && expected_count > 0);
}

// Creates a constant whose data is in a file, after the keyword "from". The file is mapped into memory, not copied.
const IRValue& Parser::parse_external_data(const IRTensorValueType& type, position pos) {
  if (next_token_.kind != token::string) throw_expected("the name of a file in \"");
  const token name = take_token();
  const position offset_pos = next_token_.pos;
  const int64_t offset = accept("at") ? parse_int("an offset in bytes") : 0;
  const IRDataTypeInfo& info = *FindDataType(type.GetDataType());
  if (info.type == IRDataType::String) throw ParseError(pos, "strings can't come from a file");

  std::string error;
  Storage::File* file = storage_->map_file(folder_, name.unescape(), error);
  if (!file) throw ParseError(name.pos, error);
  const size_t element_size = std::max(info.bits / 8, 1u);
  if (offset < 0 || static_cast<size_t>(offset) % element_size != 0)
    throw ParseError(offset_pos, "the offset must be a multiple of " + std::to_string(element_size));
  const uint64_t count = element_count(type), byte_size = byte_count(type);
  const uint64_t file_size = file->bytes.size(), begin_offset = static_cast<uint64_t>(offset);
  if (begin_offset > file_size || byte_size > file_size - begin_offset)
    throw ParseError(pos, std::string(name.text) + " has " + std::to_string(file_size) + " bytes, " +
                               std::to_string(begin_offset + byte_size) + " are needed");
  if (info.type == IRDataType::Bool && !file->contains_only_booleans(begin_offset, begin_offset + byte_size))
    throw ParseError(pos, std::string(name.text) + " holds other bytes than 0 and 1 here");
  const IRExternal* external_data = storage_->make<IRExternal>(IRExternal{file->path, begin_offset, byte_size});
  return *storage_->make<IRTensorValue>(*storage_, type, file->bytes.data() + begin_offset, count, external_data);
}

const IRValue& Parser::parse_list_or_tuple(bool is_tuple) {
  std::vector<const IRValue*> values;
  const IRTensorValueType* element_type = nullptr;
  expect('(');
  parse_comma_separated_or_empty(')', [&] {
    const position pos = next_token_.pos;
    values.push_back(&parse_literal());
    if (is_tuple) return;
    const IRTensorValueType* value_type = values.back()->GetType().TryAsTensorType();
    if (!value_type) throw ParseError(pos, "the elements of a list are tensors; a tuple holds anything");
    if (!element_type) element_type = value_type;
    if (value_type->GetDataType() != element_type->GetDataType() || value_type->Rank() != element_type->Rank())
      throw ParseError(pos, "this is " + value_type->ToString() + ", the list began with " + element_type->ToString());
    // If the sizes of the elements differ, the list's type has an unknown size.
    if (!(value_type->GetShape() == element_type->GetShape())) {
      shape common_shape = element_type->GetShape();
      for (size_t i = 0; i < common_shape.rank; ++i)
        if (common_shape[i] != value_type->GetShape()[i]) common_shape[i] = shape::unknown;
      element_type = &intern_type({element_type->GetDataType(), common_shape});
    }
  });
  const auto elements = storage_->copy(std::span<const IRValue* const>(values));
  if (is_tuple) return *storage_->make<IRListValue>(*storage_, IRValueType::Tuple(), elements);
  if (!element_type) element_type = &scalar_type(IRDataType::Int32);
  const auto* type = storage_->make<IRListValueType>(*element_type, static_cast<int64_t>(values.size()));
  return *storage_->make<IRListValue>(*storage_, *type, elements);
}

const IRValue& Parser::parse_dictionary() {
  std::vector<IRDictionaryValue::Entry> values;
  expect('(');
  parse_comma_separated_or_empty(')', [&] {
    const IRValue& key = parse_literal();
    expect(':');
    values.push_back({&key, &parse_literal()});
  });
  return *storage_->make<IRDictionaryValue>(*storage_, IRValueType::Dictionary(),
                                            storage_->copy(std::span<const IRDictionaryValue::Entry>(values)));
}

}  // namespace QEF
