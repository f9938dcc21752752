#include "foundation/checked.h"
#include "foundation/element.h"
#include "platform/process_lock.h"
#include "qef/parser.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>
#include <limits>

namespace QEF {
namespace {

constexpr uint64_t max_tensor_bits = uint64_t{1} << 62;
constexpr size_t max_repeated_value_bytes = size_t{64} << 20;

// Returns the number of bytes that contain so many bits.
constexpr uint64_t bits_to_bytes(uint64_t bits) { return (bits + 7) / 8; }

// Returns the number of elements of a tensor. Unknown sizes, which are negative, count as 1. Returns nullopt if the
// tensor, with elements of `element_bits` bits, would exceed the maximum size.
std::optional<uint64_t> count_elements(const shape& sizes, unsigned element_bits) {
  // Sizes of 0 count as 1 in `total_bits`. It is therefore at least `count`, which can't overflow.
  uint64_t total_bits = std::max(element_bits, 1u);
  uint64_t count = 1;
  for (int64_t n : sizes.sizes()) {
    if (n < 0) continue;
    const uint64_t size = static_cast<uint64_t>(n);
    const auto product = velt::checked_mul(total_bits, std::max<uint64_t>(size, 1));
    if (!product || *product > max_tensor_bits) return std::nullopt;
    total_bits = *product;
    count *= size;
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

// Returns the data type of a number, string or boolean that is written without a type. `Printer::print_tensor` relies
// on these types when it prints values without a type.
IRDataType get_default_type(const token& scalar) {
  if (scalar.kind == token::integer) return IRDataType::Int32;
  if (scalar.kind == token::string) return IRDataType::String;
  return is_number(scalar) ? IRDataType::Fp32 : IRDataType::Bool;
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
  return bits_to_bytes(element_count(type) * FindDataType(type.GetDataType())->bits);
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

// Parses the type of a tensor: `fp32` is a scalar, `fp32[2, ?]` has an unknown size, and `fp32[...]` an unknown rank.
IRTensorValueType Parser::parse_tensor_type() {
  const token element = next_token_;
  const IRDataTypeInfo* info = element.kind == token::word ? FindDataType(element.text) : nullptr;
  if (!info) throw_expected("a type");
  skip_token();
  const bool is_scalar_type = !accept('[');
  if (is_scalar_type) return {info->type, shape()};
  const bool has_unknown_rank = next_token_.is('.');        // [...]
  if (has_unknown_rank) {
    for (char sign : std::string_view("...]")) expect(sign);
    return IRTensorValueType(info->type);
  }
  const shape sizes = parse_sizes();
  if (!is_supported_tensor_size(sizes, info->type))
    throw ParseError(element.pos, "this tensor has more than 2^62 bits");
  return {info->type, sizes};
}

IRTensorValueType Parser::parse_non_string_tensor_type() {
  const position pos = next_token_.pos;
  const IRTensorValueType result = parse_tensor_type();
  if (result.GetDataType() == IRDataType::String) throw ParseError(pos, "only constants hold strings");
  return result;
}

static bool are_equal_types(const IRTensorValueType& a, const IRTensorValueType& b) {
  return a.GetDataType() == b.GetDataType() && a.HasFixedRank() == b.HasFixedRank() && a.GetShape() == b.GetShape();
}

static size_t hash_type(const IRTensorValueType& type) {
  constexpr size_t multiplier = 31;
  size_t hash = static_cast<size_t>(type.GetDataType());
  if (type.HasFixedRank()) ++hash;
  for (int64_t n : type.GetDimensions()) hash = hash * multiplier + static_cast<size_t>(n);
  return hash;
}

// Returns an object for this type. Recently used types are found in the cache, and others are added to it.
const IRTensorValueType& Parser::intern_type(const IRTensorValueType& type) {
  if (type.Rank() == 0) return scalar_type(type.GetDataType());
  const IRTensorValueType*& cached_type = type_cache_[hash_type(type) % type_cache_.size()];
  const bool is_cached = cached_type && are_equal_types(*cached_type, type);
  if (!is_cached) cached_type = storage_->make<IRTensorValueType>(type);
  return *cached_type;
}

const IRValueType& Parser::parse_type() {
  const position pos = next_token_.pos;
  if (next_token_.is("buffer")) return parse_buffer_type();
  if (accept("list")) return parse_list_type(pos);
  if (accept("state")) return parse_state_type();
  if (accept("pixels")) return parse_pixel_type(pos);
  return intern_type(parse_non_string_tensor_type());
}

const IRValueType& Parser::parse_list_type(position pos) {
  expect('(');
  const IRTensorValueType element = parse_non_string_tensor_type();
  if (element.Rank() == shape::capacity) throw ParseError(pos, "the elements of a list have at most 7 dimensions");
  expect(',');
  const int64_t length = parse_size();
  expect(')');
  return *storage_->make<IRListValueType>(element, length);
}

const IRValueType& Parser::parse_state_type() {
  expect('(');
  const IRValueType* wrapped_type = nullptr;
  if (next_token_.is("buffer")) wrapped_type = &parse_buffer_type();
  else wrapped_type = &intern_type(parse_non_string_tensor_type());
  expect(')');
  return *storage_->make<IRStateValueType>(*wrapped_type);
}

const IRValueType& Parser::parse_buffer_type() {
  expect("buffer");
  expect('(');
  const IRTensorValueType tensor = parse_non_string_tensor_type();
  IRTensorBufferType::Layout layout;
  const uint32_t name_list_id = ++last_name_list_id_;
  while (accept(',')) parse_buffer_property(tensor, layout, name_list_id);
  expect(')');
  return *storage_->make<IRTensorBufferType>(tensor, layout);
}

// Parses a property such as `strides: [8, 1]`, and stores it in `layout`.
void Parser::parse_buffer_property(const IRTensorValueType& tensor, IRTensorBufferType::Layout& layout,
                                   uint32_t name_list_id) {
  const token property = next_token_;
  parse_unique_name(name_list_id, "a property: `interleave`, `strides` or `row_alignment`");
  expect(':');
  if (property.text == "row_alignment") {
    layout.row_alignment = parse_size();
  } else if (property.text == "interleave") {
    expect('[');
    const shape factors = parse_sizes();
    std::ranges::copy(factors.sizes(), layout.interleave.begin());
    layout.interleave_count = factors.rank;
    constexpr int64_t max_factor = 255;
    for (int64_t factor : factors.sizes())
      if (factor == 0 || factor > max_factor)
        throw ParseError(property.pos, "interleave factors lie between 1 and 255");
    if (tensor.HasFixedRank() && factors.rank > tensor.Rank())
      throw ParseError(property.pos, "there are more interleave factors than dimensions");
  } else if (property.text == "strides") {
    expect('[');
    const shape strides = parse_sizes();
    std::ranges::copy(strides.sizes(), layout.strides.begin());
    layout.stride_count = strides.rank;
    if (tensor.HasFixedRank() && strides.rank != tensor.Rank())
      throw ParseError(property.pos, "there must be one stride per dimension");
  } else {
    throw ParseError(property.pos, "a buffer has the properties `interleave`, `strides` and `row_alignment`, not " +
                                       property.describe());
  }
}

// Parses the type of a pixel buffer after the word `pixels`, such as `(12, [480, 640])`: the code of a pixel format,
// and the size of the image. Formats with several channels per pixel count as one more dimension. `pos` is the position
// of the type in error messages.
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
  const size_t first_bit = count * type->bits;
  for (unsigned i = 0; i < type->bits; ++i) {
    const size_t bit = first_bit + i;
    const size_t byte_index = bit / 8;
    if (byte_index == bytes.size()) bytes.push_back({});
    const unsigned bit_value = value >> i & 1;
    bytes[byte_index] |= static_cast<std::byte>(bit_value << bit % 8);
  }
}

static ParseError unexpected_element_error(const token& element, const char* expected) {
  return ParseError(element.pos, std::string("expected ") + expected + ", found " + element.describe());
}

static ParseError out_of_range_error(const token& element, const IRDataTypeInfo& type) {
  return ParseError(element.pos, element.describe() + " does not fit " + std::string(type.name));
}

// Parses an integer in [min, max].
template <class T> static T parse_integer(const token& element, const IRDataTypeInfo& type, T min, T max) {
  T value = 0;
  const bool is_in_range = parse_number(element.text, value) && value >= min && value <= max;
  if (!is_in_range) throw out_of_range_error(element, type);
  return value;
}

// Appends an integer from the text of a program to the elements of a constant. `type->bits` is the size of an element,
// 1 to 64 bits. Throws an error if the token isn't an integer, or doesn't fit into the element type.
void Parser::ElementBuffer::append_integer(const token& element) {
  if (element.kind != token::integer) throw unexpected_element_error(element, "a whole number");
  const unsigned unused_bits = 64 - type->bits;
  uint64_t value = 0;
  if (velt::find_element_info(type->velt)->kind == velt::element_class::signed_integer) {
    // The shift leaves the largest value with `type->bits` bits: 127 for int8.
    const int64_t max = std::numeric_limits<int64_t>::max() >> unused_bits;
    value = static_cast<uint64_t>(parse_integer<int64_t>(element, *type, -max - 1, max));
  } else {
    const uint64_t max = std::numeric_limits<uint64_t>::max() >> unused_bits;
    value = parse_integer<uint64_t>(element, *type, 0, max);
  }

  if (type->bits < 8) {
    append_sub_byte_element(static_cast<unsigned>(value));
    return;
  }
  // In little-endian order, the low bytes of `value` are the element.
  const size_t element_size = type->bits / 8;
  const size_t end = bytes.size();
  bytes.resize(end + element_size);
  std::memcpy(bytes.data() + end, &value, element_size);
}

// Parses a number as fp32. Numbers that are too small are rounded to 0 or to a subnormal number.
static float parse_float(const token& element, const IRDataTypeInfo& type) {
  float value = 0;
  if (parse_number(element.text, value)) return value;
  // The number is out of range for fp32. If it is small, fp64 can represent it.
  double value_as_double = 0;
  const bool is_small = parse_number(element.text, value_as_double) && std::abs(value_as_double) <= 1;
  if (!is_small) throw out_of_range_error(element, type);
  return static_cast<float>(value_as_double);
}

void Parser::ElementBuffer::append_float(const token& element) {
  if (!is_number(element)) throw unexpected_element_error(element, "a number");
  const float value = parse_float(element, *type);
  const auto append_rounded = [&](auto rounded) {
    const bool has_overflowed = std::isinf(velt::to_float(rounded)) && !std::isinf(value);
    if (has_overflowed) throw out_of_range_error(element, *type);
    append_bytes(rounded);
  };
  if (type->type == IRDataType::Fp32) append_rounded(value);
  else if (type->type == IRDataType::Fp16) append_rounded(velt::to_half(value));
  else append_rounded(velt::to_bf16(value));
}

// Appends an element from the text of a program to the elements of a constant of type `type`. Strings are collected in
// `strings`, all other elements in `bytes`. Throws an error if the token is no value of this type.
void Parser::ElementBuffer::append(const token& element) {
  const bool is_float = type->type == IRDataType::Fp32 || type->type == IRDataType::Fp16 ||
                        type->type == IRDataType::Bf16;
  if (type->type == IRDataType::String) {
    if (element.kind != token::string) throw unexpected_element_error(element, "a string");
    strings.push_back(element.unescape());
  } else if (type->type == IRDataType::Bool) {
    const bool value = element.is("true");
    if (!value && !element.is("false")) throw unexpected_element_error(element, "`true` or `false`");
    append_bytes(value);
  } else if (is_float) {
    append_float(element);
  } else {
    append_integer(element);
  }
  ++count;
}

// Fills a tensor of `total_count` elements with its first element, which is the only one in the buffer so far. Elements
// of less than 8 bits are packed: `type->bits` is their size.
void Parser::ElementBuffer::repeat_first_element(size_t total_count) {
  if (type->type == IRDataType::String) {
    const std::string first_string = strings[0];
    strings.resize(total_count, first_string);
    count = total_count;
    return;
  }

  // Repeat the element until 8 elements fill whole bytes. These bytes can then be copied.
  if (type->bits < 8) {
    const unsigned value = static_cast<unsigned>(bytes[0]);
    for (; count < 8; ++count) append_sub_byte_element(value);
  }
  // Copy the bytes that are filled already, so that their number doubles in each step.
  size_t filled_size = bytes.size();
  bytes.resize(bits_to_bytes(total_count * type->bits));
  while (filled_size < bytes.size()) {
    const size_t copied_size = std::min(filled_size, bytes.size() - filled_size);
    std::memcpy(bytes.data() + filled_size, bytes.data(), copied_size);
    filled_size += copied_size;
  }

  // Bits after the last element are 0.
  const size_t used_bits_of_last_byte = total_count * type->bits % 8;
  if (used_bits_of_last_byte != 0) bytes.back() &= static_cast<std::byte>((1 << used_bits_of_last_byte) - 1);
  count = total_count;
}

// --- Literals

// Parses a constant, which can be a scalar (`2.5`), a list of scalars (`[1, 2]`), a tensor with its type (`uint8[2] {1,
// 2}`), or a list, tuple or dictionary of other constants. `NestingGuard` throws an error if constants are nested too
// deeply, since this function calls itself.
const IRValue& Parser::parse_literal() {
  const NestingGuard level(literal_depth_, next_token_.pos, "literals");
  if (is_scalar(next_token_)) {
    const IRDataType type = get_default_type(next_token_);
    elements_.reset(type);
    elements_.append(take_token());
    return make_constant(scalar_type(type));
  }
  if (accept('[')) return parse_untyped_list();
  if (accept("list")) return parse_list();
  if (accept("tuple")) return parse_tuple();
  if (accept("dict")) return parse_dictionary();
  if (next_token_.kind != token::word || !FindDataType(next_token_.text)) throw_expected("a value");
  return parse_typed_literal();
}

// Creates a constant with the elements in `elements_`.
const IRValue& Parser::make_constant(const IRTensorValueType& type, bool repeats_one_value) {
  if (type.GetDataType() != IRDataType::String)
    return copy_constant(type, elements_.bytes, elements_.count, repeats_one_value);
  const IRExternal* const external_data = nullptr;
  const std::span<const std::string> texts = storage_->store_strings(std::move(elements_.strings));
  return *storage_->make<IRTensorValue>(*storage_, type, texts.data(), texts.size(), external_data, repeats_one_value);
}

const IRValue& Parser::copy_constant(const IRTensorValueType& type, std::span<const std::byte> bytes, size_t count,
                                     bool repeats_one_value) {
  // Constants are aligned to their size, up to 64 bytes for vector loads, so that small constants waste no memory.
  const size_t alignment = std::clamp(std::bit_ceil(bytes.size()), size_t{8}, Storage::data_alignment);
  const std::span<const std::byte> data = storage_->copy(bytes, alignment);
  const IRExternal* const external_data = nullptr;
  return *storage_->make<IRTensorValue>(*storage_, type, data.data(), count, external_data, repeats_one_value);
}

// Parses a list such as [1, 2.5], after the opening bracket.
const IRValue& Parser::parse_untyped_list() {
  elements_.reset(find_untyped_list_type());
  parse_comma_separated_or_empty(']', [&] {
    if (!is_scalar(next_token_)) throw_expected("a number, a string, `true` or `false`");
    elements_.append(take_token());
  });
  const int64_t length = static_cast<int64_t>(elements_.count);
  return make_constant(intern_type({elements_.type->type, {length}}));
}

// Returns the data type of a list without a declared type, such as `[1, 2.5]`: that of the first element, or fp32 if
// any number is no integer. The next token is the first element. Reads ahead, and then returns to this element.
IRDataType Parser::find_untyped_list_type() {
  const Lexer lexer_at_start = lexer_;
  const token first_token = next_token_;
  const bool is_empty = !is_scalar(first_token);
  IRDataType type = is_empty ? IRDataType::Int32 : get_default_type(first_token);
  while (is_number(next_token_) || next_token_.is(',')) {
    if (is_number(next_token_) && next_token_.kind != token::integer) type = IRDataType::Fp32;
    skip_token();
  }
  lexer_ = lexer_at_start;
  next_token_ = first_token;
  return type;
}

// Parses a constant such as `fp32[2, 2] {1, 2, 3, 4}`. A single value is repeated for all elements.
const IRValue& Parser::parse_typed_literal() {
  const position pos = next_token_.pos;
  const IRTensorValueType parsed_type = parse_tensor_type();
  if (!parsed_type.HasFixedRank() || !parsed_type.GetShape().known())
    throw ParseError(pos, "a constant needs all its sizes");
  const IRTensorValueType& type = intern_type(parsed_type);
  if (accept("from")) return parse_external_data(type, pos);
  if (!accept('{')) throw_expected("`{` or `from`");

  const uint64_t expected_count = element_count(type);
  const uint64_t max_value_count = std::max<uint64_t>(expected_count, 1);     // An empty tensor may have one value.
  elements_.reset(type.GetDataType());
  parse_comma_separated_or_empty('}', [&] {
    if (!is_scalar(next_token_)) throw_expected("a value");
    if (elements_.count == max_value_count)
      throw ParseError(next_token_.pos,
                       "there are more values than the " + std::to_string(expected_count) + " of the type");
    elements_.append(take_token());
  });
  const bool repeats_one_value = elements_.count == 1 && expected_count != 1;
  if (repeats_one_value) repeat_single_value(expected_count, pos);
  if (elements_.count != expected_count)
    throw ParseError(pos, type.ToString() + " needs " + std::to_string(expected_count) + " values, not " +
                              std::to_string(elements_.count));
  return make_constant(type, repeats_one_value && expected_count > 0);
}

// Fills a constant with the only value in `elements_`. Limits the memory of all such constants, because a short program
// could otherwise fill any amount.
void Parser::repeat_single_value(uint64_t total_count, position pos) {
  const bool are_strings = elements_.type->type == IRDataType::String;
  const uint64_t element_bits = are_strings ? 8 * sizeof(std::string) : elements_.type->bits;
  const size_t remaining_bytes = max_repeated_value_bytes - repeated_value_bytes_;
  if (total_count > remaining_bytes * 8 / element_bits)
    throw ParseError(pos, "single values fill more than 64 MiB; put large constants into a file");
  repeated_value_bytes_ += bits_to_bytes(total_count * element_bits);
  elements_.repeat_first_element(total_count);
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
  const size_t element_size = std::max(info.bits / 8, 1u);  // Elements of less than 8 bits can begin at any byte.
  if (offset < 0 || static_cast<size_t>(offset) % element_size != 0)
    throw ParseError(offset_pos, "the offset must be a multiple of " + std::to_string(element_size));

  const uint64_t file_size = file->bytes.size();
  const uint64_t begin = static_cast<uint64_t>(offset);
  const uint64_t data_size = byte_count(type);
  const bool is_inside_file = begin <= file_size && data_size <= file_size - begin;
  if (!is_inside_file)
    throw ParseError(pos, std::string(name.text) + " has " + std::to_string(file_size) + " bytes, " +
                              std::to_string(begin + data_size) + " are needed");
  if (info.type == IRDataType::Bool && !file->contains_only_booleans(begin, begin + data_size))
    throw ParseError(pos, std::string(name.text) + " holds other bytes than 0 and 1 here");

  const auto* external_data =
      storage_->make<IRExternal>(IRExternal{.path = file->path, .offset = begin, .bytes = data_size});
  return *storage_->make<IRTensorValue>(*storage_, type, file->bytes.data() + begin, element_count(type),
                                        external_data);
}

const IRValue& Parser::parse_tuple() {
  std::vector<const IRValue*> values;
  expect('(');
  parse_comma_separated_or_empty(')', [&] { values.push_back(&parse_literal()); });
  const auto elements = storage_->copy(std::span<const IRValue* const>(values));
  return *storage_->make<IRListValue>(*storage_, IRValueType::Tuple(), elements);
}

// Parses a list of tensors after the word `list`, such as `([1, 2], [3])`. `element_type` becomes a type that describes
// all elements: sizes that differ are unknown. An empty list has int32 scalars as its element type.
const IRValue& Parser::parse_list() {
  std::vector<const IRValue*> values;
  const IRTensorValueType* element_type = nullptr;          // the type that describes all elements
  expect('(');
  parse_comma_separated_or_empty(')', [&] {
    const position pos = next_token_.pos;
    const IRValue& value = parse_literal();
    values.push_back(&value);
    const IRTensorValueType* value_type = value.GetType().TryAsTensorType();
    if (!value_type) throw ParseError(pos, "the elements of a list are tensors; a tuple holds anything");
    element_type = element_type ? &find_common_element_type(*element_type, *value_type, pos) : value_type;
  });
  if (!element_type) element_type = &scalar_type(IRDataType::Int32);
  const auto elements = storage_->copy(std::span<const IRValue* const>(values));
  const auto* type = storage_->make<IRListValueType>(*element_type, static_cast<int64_t>(values.size()));
  return *storage_->make<IRListValue>(*storage_, *type, elements);
}

// Returns a type that describes the elements of a list and a new one, which stands at `pos`: sizes that differ are
// unknown.
const IRTensorValueType& Parser::find_common_element_type(const IRTensorValueType& list_type,
                                                          const IRTensorValueType& value_type, position pos) {
  if (value_type.GetDataType() != list_type.GetDataType() || value_type.Rank() != list_type.Rank())
    throw ParseError(pos, "this is " + value_type.ToString() + ", the list began with " + list_type.ToString());
  if (value_type.GetShape() == list_type.GetShape()) return list_type;
  const shape common_shape = shape_rules::find_common_shape(list_type.GetShape(), value_type.GetShape());
  return intern_type({list_type.GetDataType(), common_shape});
}

const IRValue& Parser::parse_dictionary() {
  std::vector<IRDictionaryValue::Entry> entries;
  expect('(');
  parse_comma_separated_or_empty(')', [&] {
    const IRValue& key = parse_literal();
    expect(':');
    const IRValue& value = parse_literal();
    entries.emplace_back(&key, &value);
  });
  const auto stored_entries = storage_->copy(std::span<const IRDictionaryValue::Entry>(entries));
  return *storage_->make<IRDictionaryValue>(*storage_, IRValueType::Dictionary(), stored_entries);
}

}  // namespace QEF
