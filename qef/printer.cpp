// Converts types, constants, operations and programs to text.
#include "foundation/default_fp_environment.h"
#include "foundation/element.h"
#include "qef/lexer.h"
#include "qef/opset.h"

#include <velt/qef/text.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <iterator>

namespace QEF {
namespace {

// Brief text has an operation on a single line, without the contents of long constants and of blocks.
enum class level_of_detail { full, brief };

class Printer {
 public:
  explicit Printer(level_of_detail detail) : is_brief_(detail == level_of_detail::brief) {}
  std::string take_text() { return std::move(text_); }

  void print_type(const IRValueType& type);
  void print_literal(const IRValue& value);
  void print_operation(const IROperation& operation);
  void print_function(const IRFunction& function);

 private:
  template <class Range, class F> void print_comma_separated(const Range& entries, F&& print_entry) {
    bool is_first = true;
    for (const auto& entry : entries) {
      if (!std::exchange(is_first, false)) text_ += ", ";
      print_entry(entry);
    }
  }
  void start_line(size_t indent) { text_ += '\n' + std::string(indent, ' '); }
  void print_int(int64_t n) { text_ += std::to_string(n); }
  void print_size(int64_t n) { text_ += n < 0 ? "?" : std::to_string(n); }
  void print_sizes(std::span<const int64_t> sizes) {
    text_ += '[';
    print_comma_separated(sizes, [&](int64_t n) { print_size(n); });
    text_ += ']';
  }
  void print_string(std::string_view text);
  void print_name(std::string_view name);
  void print_parameter_name(std::string_view name);  // also prints names that equal a reserved word without backquotes
  void print_tensor_type(const IRTensorValueType& type);
  void print_buffer_type(const IRTensorBufferType& type);
  void print_properties(std::string_view name, std::span<const IRProperty> values);
  void print_tensor(const IRTensorValue& tensor);
  template <class T> void print_float(T value);
  void print_element(const IRTensorValue& tensor, size_t i);
  void print_elements(const IRTensorValue& tensor, size_t count);
  void print_typed_names(std::span<const IRNamedValueType> values);
  void print_constant(const IROperation& operation);
  void print_operator_name(const IROperation& operation);
  void print_argument(const IRArgument& argument);
  void print_arguments(const IRParameterArguments& parameter);
  void print_annotations(const IRObject& object, std::string_view excluded_attribute = {});
  void print_operation_block(const IRBlock& block);
  void print_block(const IRBlock& block, size_t indent);

  static constexpr size_t indent_width = 4;

  std::string text_;
  const bool is_brief_;
  size_t indent_ = 0;                           // indentation of the current line, in characters
  const velt::default_fp_environment arithmetic_;
};

// --- Words

void Printer::print_string(std::string_view text) {
  text_ += '"';
  for (char c : text) {
    if (c == '"' || c == '\\') text_ += '\\';
    if (c == '\n') text_ += "\\n";
    else if (c == '\t') text_ += "\\t";
    else text_ += c;
  }
  text_ += '"';
}

void Printer::print_parameter_name(std::string_view name) {
  text_ += is_identifier(name) ? std::string(name) : quote(name);
}

void Printer::print_name(std::string_view name) {
  const auto words = reserved_words();
  const bool is_reserved = std::ranges::find(words, name) != words.end();
  if (is_reserved) text_ += quote(name);
  else print_parameter_name(name);
}

// --- Types

void Printer::print_properties(std::string_view name, std::span<const IRProperty> values) {
  if (values.empty()) return;
  text_.append(", ").append(name) += ": [";
  print_comma_separated(values,
                        [&](const IRProperty& value) { print_size(value.TryAsConstant().value_or(shape::unknown)); });
  text_ += ']';
}

void Printer::print_tensor_type(const IRTensorValueType& type) {
  const IRDataTypeInfo* info = FindDataType(type.GetDataType());
  if (info) text_ += info->name;
  else text_ += "type" + std::to_string(static_cast<uint32_t>(type.GetDataType()));
  if (!type.HasFixedRank()) text_ += "[...]";
  else if (type.Rank() > 0) print_sizes(type.GetDimensions());
}

void Printer::print_buffer_type(const IRTensorBufferType& type) {
  text_ += "buffer(";
  print_tensor_type(type.GetTensorType());
  print_properties("interleave", type.GetInterleaveFactors());
  print_properties("strides", type.GetStrides());
  if (const auto& alignment = type.GetRowAlignment()) {
    text_ += ", row_alignment: ";
    print_size(alignment->TryAsConstant().value_or(shape::unknown));
  }
  text_ += ')';
}

// Prints a type as it is written in the text of a program, such as `fp32[2, ?]`, `list(fp32[2], 4)` or
// `state(fp32[4])`. Different types must have different texts, because `is_assignable` and `infer_while_loop` compare
// types by their text.
void Printer::print_type(const IRValueType& type) {
  if (const IRTensorValueType* tensor = type.TryAsTensorType()) return print_tensor_type(*tensor);
  if (const IRListValueType* list = type.TryAsListType()) {
    text_ += "list(";
    print_tensor_type(list->GetElementType());
    text_ += ", ";
    print_size(list->GetLength());
    text_ += ')';
    return;
  }
  if (const IRStateValueType* state = type.TryCastAsStateType()) {
    text_ += "state(";
    print_type(state->GetWrappedType());
    text_ += ')';
    return;
  }
  if (const IRMemoryLayoutType* layout = type.TryCastAsMemoryLayoutType()) {
    if (const IRTensorBufferType* buffer = layout->TryAsTensorBufferType()) return print_buffer_type(*buffer);
    const IRPixelBufferType& pixels = *layout->TryAsPixelBufferType();
    text_ += "pixels(";
    print_int(pixels.GetFormat());
    text_ += ", ";
    print_sizes(pixels.GetDimensions());
    text_ += ')';
    return;
  }
  const bool is_tuple = &type == &IRValueType::Tuple();
  text_ += is_tuple ? "tuple" : "dict";
}

// --- Values

float round_to_type(float value, const Fp16&) { return velt::to_float(velt::to_half(value)); }
float round_to_type(float value, const Bf16&) { return velt::to_float(velt::to_bf16(value)); }
float to_fp32(float value) { return value; }
template <class T> float to_fp32(const T& value) { return value.GetFloat(); }

// Returns the shortest text that is parsed as the same fp32 value.
std::string find_shortest_text(float value) {
  char text[64];
  char* end = std::to_chars(text, std::end(text), value).ptr;
  return std::string(text, end);
}

// Returns the shortest text that is parsed as the same value of type T, which is fp16 or bf16. Such a value needs fewer
// digits than fp32, because the parser rounds the number.
template <class T> std::string find_shortest_text(const T& element) {
  constexpr int max_digits = 8;
  const float value = element.GetFloat();
  for (int digits = 1; digits <= max_digits; ++digits) {
    char text[64];
    const char* end = std::to_chars(text, std::end(text), value, std::chars_format::general, digits).ptr;
    float shortened_value = 0;
    std::from_chars(text, end, shortened_value);
    if (round_to_type(shortened_value, element) == value) return find_shortest_text(shortened_value);
  }
  return find_shortest_text(value);
}

// Prints a float with a point or an exponent, since it would be parsed as an integer otherwise.
template <class T> void Printer::print_float(T element) {
  const float value = to_fp32(element);
  if (std::isnan(value)) {
    text_ += "nan";
    return;
  }
  if (std::isinf(value)) {
    text_ += value < 0 ? "-inf" : "inf";
    return;
  }
  const std::string text = find_shortest_text(element);
  text_ += text;
  const bool looks_like_integer = text.find_first_of(".e") == text.npos;
  if (looks_like_integer) text_ += ".0";
}

// Returns element i of less than 8 bits. Elements are packed without gaps, beginning with the lowest bit of the first
// byte.
unsigned read_sub_byte_element(const std::byte* packed_elements, size_t i, unsigned element_bits) {
  unsigned value = 0;
  for (unsigned k = 0; k < element_bits; ++k) {
    const size_t bit = i * element_bits + k;
    const unsigned bit_value = static_cast<unsigned>(packed_elements[bit / 8]) >> bit % 8 & 1;
    value |= bit_value << k;
  }
  return value;
}

// Prints element i of a constant. Elements of less than 8 bits are packed, so they are extracted from their byte.
void Printer::print_element(const IRTensorValue& tensor, size_t i) {
  const auto print_sub_byte_element = [&](const auto& view, unsigned element_bits) {
    print_int(read_sub_byte_element(view.data(), i, element_bits));
  };
  switch (tensor.GetDataType()) {
    case IRDataType::Bool: text_ += tensor.GetDataView<bool>()[i] ? "true" : "false"; break;
    case IRDataType::String: print_string(tensor.GetDataView<std::string>()[i]); break;
    case IRDataType::Fp16: print_float(tensor.GetDataView<Fp16>()[i]); break;
    case IRDataType::Fp32: print_float(tensor.GetDataView<float>()[i]); break;
    case IRDataType::Bf16: print_float(tensor.GetDataView<Bf16>()[i]); break;
    case IRDataType::Int8: print_int(tensor.GetDataView<int8_t>()[i]); break;
    case IRDataType::Int16: print_int(tensor.GetDataView<int16_t>()[i]); break;
    case IRDataType::Int32: print_int(tensor.GetDataView<int32_t>()[i]); break;
    case IRDataType::Int64: print_int(tensor.GetDataView<int64_t>()[i]); break;
    case IRDataType::UInt8: print_int(tensor.GetDataView<uint8_t>()[i]); break;
    case IRDataType::UInt16: print_int(tensor.GetDataView<uint16_t>()[i]); break;
    case IRDataType::UInt32: print_int(tensor.GetDataView<uint32_t>()[i]); break;
    case IRDataType::UInt64: text_ += std::to_string(tensor.GetDataView<uint64_t>()[i]); break;
    case IRDataType::Int4: {
      const int value = static_cast<int>(read_sub_byte_element(tensor.GetDataView<Int4>().data(), i, 4));
      print_int(value < 8 ? value : value - 16);            // two's complement
      break;
    }
    case IRDataType::UInt1: print_sub_byte_element(tensor.GetDataView<UInt1>(), 1); break;
    case IRDataType::UInt2: print_sub_byte_element(tensor.GetDataView<UInt2>(), 2); break;
    case IRDataType::UInt3: print_sub_byte_element(tensor.GetDataView<UInt3>(), 3); break;
    case IRDataType::UInt4: print_sub_byte_element(tensor.GetDataView<UInt4>(), 4); break;
    case IRDataType::UInt6: print_sub_byte_element(tensor.GetDataView<UInt6>(), 6); break;
  }
}

void Printer::print_elements(const IRTensorValue& tensor, size_t count) {
  for (size_t i = 0; i < count; ++i) {
    if (i > 0) text_ += ", ";
    print_element(tensor, i);
  }
}

// Prints a constant in the shortest syntax: 1, [1, 2] or uint8[2] {1, 2}.
void Printer::print_tensor(const IRTensorValue& tensor) {
  const IRTensorValueType& type = tensor.GetType().AsTensorType();
  if (const IRExternal* external = tensor.GetExternal()) {
    print_tensor_type(type);
    text_ += " from ";
    print_string(external->path.substr(external->path.rfind('/') + 1));
    text_ += " at " + std::to_string(external->offset);
    return;
  }
  // Values of these types are parsed correctly if no type is written.
  const IRDataType data_type = type.GetDataType();
  const bool has_default_type = data_type == IRDataType::Int32 || data_type == IRDataType::Fp32 ||
                                data_type == IRDataType::Bool || data_type == IRDataType::String;
  if (has_default_type && type.Rank() == 0) return print_element(tensor, 0);

  constexpr size_t max_brief_count = 8;
  if (is_brief_ && tensor.GetCount() > max_brief_count) {
    print_tensor_type(type);
    text_ += "{...}";
    return;
  }
  const bool is_empty_int32_list = tensor.GetCount() == 0 && data_type == IRDataType::Int32;      // parsed from []
  const bool is_untyped_list = has_default_type && type.Rank() == 1 && !tensor.IsFilled() &&
                               (tensor.GetCount() > 0 || is_empty_int32_list);
  if (is_untyped_list) {
    text_ += '[';
    print_elements(tensor, tensor.GetCount());
    text_ += ']';
    return;
  }
  print_tensor_type(type);
  text_ += '{';
  print_elements(tensor, tensor.IsFilled() ? 1 : tensor.GetCount());
  text_ += '}';
}

// Prints a constant as it is written in the text of a program: a tensor, `dict(1: 2)`, `list(1, 2)` or `tuple(1, 2)`.
void Printer::print_literal(const IRValue& value) {
  if (const IRTensorValue* tensor = value.TryAsTensor()) return print_tensor(*tensor);
  if (const IRDictionaryValue* dictionary = value.TryAsDictionary()) {
    text_ += "dict(";
    print_comma_separated(dictionary->GetValues(), [&](const IRDictionaryValue::Entry& entry) {
      print_literal(*entry.first);
      text_ += ": ";
      print_literal(*entry.second);
    });
    text_ += ')';
    return;
  }
  const IRListValue* list = value.TryAsList();
  const IRListValue& values = list ? *list : *value.TryAsTuple();
  text_ += list ? "list(" : "tuple(";
  print_comma_separated(values.GetValues(), [&](const IRValue* entry) { print_literal(*entry); });
  text_ += ')';
}

// --- Programs

void Printer::print_typed_names(std::span<const IRNamedValueType> values) {
  print_comma_separated(values, [&](const IRNamedValueType& value) {
    print_name(value.GetName());
    text_ += ": ";
    print_type(value.GetType());
  });
}

// Prints the attributes and the location of an object, if it has any, such as ` with (name: 1) loc "layer 3"`. Leaves
// out the attribute `excluded_attribute`.
void Printer::print_annotations(const IRObject& object, std::string_view excluded_attribute) {
  bool is_first = true;
  for (const IRAttribute& attribute : object.GetAttributes()) {
    if (attribute.name == excluded_attribute) continue;
    text_ += std::exchange(is_first, false) ? " with (" : ", ";
    print_parameter_name(attribute.name);
    text_ += ": ";
    print_literal(*attribute.value);
  }
  if (!is_first) text_ += ')';
  if (const std::string_view location = object.GetLocation().GetText(); !location.empty()) {
    text_ += " loc ";
    print_string(location);
  }
}

void Printer::print_argument(const IRArgument& argument) {
  const bool is_literal = argument.GetName().empty();
  if (is_literal) print_literal(*argument.TryGetValue());
  else print_name(argument.GetName());
}

// Prints the arguments of a parameter, such as `x: a` or `values: (a, b)`.
void Printer::print_arguments(const IRParameterArguments& parameter) {
  print_parameter_name(parameter.name);
  text_ += ": ";
  if (parameter.arguments.size() == 1) return print_argument(parameter.arguments[0]);
  text_ += '(';
  print_comma_separated(parameter.arguments, [&](const IRArgument& argument) { print_argument(argument); });
  text_ += ')';
}

// Returns the arguments of an operation in the order of the operator's parameters, which is easier to read than the
// alphabetical order. Keeps the alphabetical order if the definition doesn't list all of them.
std::vector<const IRParameterArguments*> order_arguments(const IROperation& operation) {
  std::vector<const IRParameterArguments*> ordered;
  if (const IROperator* definition = operation.GetOperator())
    for (const IRParameter& parameter : definition->GetParameters())
      if (const IRParameterArguments* arguments = operation.GetParameters().find(parameter.name))
        ordered.push_back(arguments);
  if (ordered.size() == operation.GetParameters().size()) return ordered;
  ordered.clear();
  for (const IRParameterArguments& arguments : operation.GetParameters()) ordered.push_back(&arguments);
  return ordered;
}

void Printer::print_constant(const IROperation& operation) {
  text_ += "const ";
  print_name(operation.GetOutputs()[0].GetName());
  text_ += " = ";
  print_literal(operation.GetAttribute("val"));
  print_annotations(operation, "val");
}

void Printer::print_operator_name(const IROperation& operation) {
  std::string_view name = operation.GetOperatorName();
  if (const IROpset* opset = operation.GetOpset()) {
    // The name begins with the opset and a point.
    print_name(opset->GetName());
    text_ += '.';
    name.remove_prefix(opset->GetName().size() + 1);
  }
  print_name(name);
}

void Printer::print_operation(const IROperation& operation) {
  if (operation.GetOperatorName() == "const") return print_constant(operation);
  print_typed_names(operation.GetOutputs());
  if (!operation.GetOutputs().empty()) text_ += " = ";
  print_operator_name(operation);
  text_ += '(';
  print_comma_separated(order_arguments(operation),
                        [&](const IRParameterArguments* parameter) { print_arguments(*parameter); });
  text_ += ')';
  print_annotations(operation);
  for (const IRBlock* block : operation.GetBlocks()) print_operation_block(*block);
}

// Prints a block of an operation, such as a loop body, on lines of its own, and in brief texts only `do {...}`.
void Printer::print_operation_block(const IRBlock& block) {
  if (is_brief_) {
    text_ += " do {...}";
    return;
  }
  const size_t block_indent = indent_ + indent_width;
  start_line(block_indent);
  text_ += "do ";
  if (!block.GetInputs().empty()) {
    text_ += '(';
    print_typed_names(block.GetInputs());
    text_ += ") ";
  }
  print_block(block, block_indent);
}

// Prints a block in braces. `indent` is the indentation of the line on which it begins.
void Printer::print_block(const IRBlock& block, size_t indent) {
  const size_t outer_indent = indent_;
  indent_ = indent + indent_width;
  text_ += '{';
  for (const IROperation* operation : block.GetOperations()) {
    start_line(indent_);
    print_operation(*operation);
  }
  start_line(indent_);
  text_ += "return";
  for (const IRNamedValueType& value : block.GetOutputs()) {
    text_ += &value == block.GetOutputs().data() ? " " : ", ";
    print_name(value.GetName());
  }
  start_line(indent);
  text_ += '}';
  indent_ = outer_indent;
}

// Prints a function as it is written in the text of a program. An opset is the version of the set of operators that the
// function uses.
void Printer::print_function(const IRFunction& function) {
  text_ += "\nfunction ";
  print_name(function.GetName());
  text_ += '(';
  print_typed_names(function.GetBlock().GetInputs());
  text_ += ") opset ";
  print_name(function.GetOpsetName());
  print_annotations(function);
  text_ += ' ';
  const size_t indent = 0;
  print_block(function.GetBlock(), indent);
  text_ += '\n';
}

}  // namespace

std::string IRValueType::ToString() const {
  Printer printer(level_of_detail::brief);
  printer.print_type(*this);
  return printer.take_text();
}

std::string IRValue::ToString() const {
  Printer printer(level_of_detail::full);
  printer.print_literal(*this);
  return printer.take_text();
}

std::string IROperation::ToString() const {
  Printer printer(level_of_detail::brief);
  printer.print_operation(*this);
  return printer.take_text();
}

std::string Text::PrintProgram(const IRProgram& program) {
  Printer printer(level_of_detail::full);
  for (const auto& [name, function] : program.GetFunctions()) printer.print_function(*function);
  return "qef 1\n" + printer.take_text();
}

}  // namespace QEF
