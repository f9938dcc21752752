// Converts types, constants, operations and programs to text.
#include "foundation/default_fp_environment.h"
#include "foundation/element.h"
#include "qef/lexer.h"
#include "qef/opset.h"

#include <velt/qef/text.h>

#include <algorithm>
#include <charconv>
#include <cmath>

namespace QEF {
namespace {

class Printer {
 public:
  // With `is_brief`, an operation is printed on a single line, without the contents of long constants and of blocks.
  explicit Printer(bool is_brief) : is_brief_(is_brief) {}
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
  void print_size(int64_t n) { n < 0 ? text_ += '?' : text_ += std::to_string(n); }
  void print_sizes(std::span<const int64_t> sizes) {
    text_ += '[', print_comma_separated(sizes, [&](int64_t n) { print_size(n); }), text_ += ']';
  }
  void print_string(std::string_view text);
  void print_name(std::string_view name);
  void print_parameter_name(std::string_view name);  // also prints names that equal a reserved word without backquotes
  void print_properties(std::string_view name, std::span<const IRProperty> values);
  void print_tensor(const IRTensorValue& tensor);
  template <class T> void print_float(T value);
  void print_element(const IRTensorValue& tensor, size_t i);
  void print_typed_names(std::span<const IRNamedValueType> values);
  void print_argument(const IRArgument& argument);
  void print_annotations(const IRObject& object, std::string_view excluded_attribute = {});
  void print_block(const IRBlock& block, size_t indent);

  std::string text_;
  const bool is_brief_;
  size_t indent_ = 0;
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
  if (is_identifier(name)) text_ += name;
  else text_.append("`").append(name) += '`';
}

void Printer::print_name(std::string_view text) {
  if (std::ranges::find(reserved_words(), text) != reserved_words().end()) text_.append("`").append(text) += '`';
  else print_parameter_name(text);
}

// --- Types

void Printer::print_properties(std::string_view name, std::span<const IRProperty> values) {
  if (values.empty()) return;
  text_.append(", ").append(name) += ": [";
  print_comma_separated(values,
                        [&](const IRProperty& value) { print_size(value.TryAsConstant().value_or(shape::unknown)); });
  text_ += ']';
}

void Printer::print_type(const IRValueType& type) {
  if (const IRTensorValueType* tensor = type.TryAsTensorType()) {
    const IRDataTypeInfo* info = FindDataType(tensor->GetDataType());
    if (info) text_ += info->name;
    else text_.append("type") += std::to_string(static_cast<uint32_t>(tensor->GetDataType()));
    if (!tensor->HasFixedRank()) text_ += "[...]";
    else if (tensor->Rank() > 0) print_sizes(tensor->GetDimensions());
  } else if (const IRListValueType* list = type.TryAsListType()) {
    text_ += "list(";
    this->print_type(list->GetElementType());
    text_ += ", ";
    print_size(list->GetLength());
    text_ += ')';
  } else if (const IRStateValueType* state = type.TryCastAsStateType()) {
    text_ += "state(";
    this->print_type(state->GetWrappedType());
    text_ += ')';
  } else if (const IRMemoryLayoutType* layout = type.TryCastAsMemoryLayoutType()) {
    if (const IRTensorBufferType* buffer = layout->TryAsTensorBufferType()) {
      text_ += "buffer(";
      this->print_type(buffer->GetTensorType());
      print_properties("interleave", buffer->GetInterleaveFactors());
      print_properties("strides", buffer->GetStrides());
      if (const auto& alignment = buffer->GetRowAlignment()) {
        text_ += ", row_alignment: ";
        print_size(alignment->TryAsConstant().value_or(shape::unknown));
      }
      text_ += ')';
    } else {
      const IRPixelBufferType& pixels = *layout->TryAsPixelBufferType();
      text_ += "pixels(";
      print_int(pixels.GetFormat());
      text_ += ", ";
      print_sizes(pixels.GetDimensions());
      text_ += ')';
    }
  } else {
    text_ += &type == &IRValueType::Tuple() ? "tuple" : "dict";
  }
}

// --- Values

float round_to_type(float value, const Fp16&) { return velt::to_float(velt::to_half(value)); }
float round_to_type(float value, const Bf16&) { return velt::to_float(velt::to_bf16(value)); }
float to_fp32(float value) { return value; }
template <class T> float to_fp32(const T& value) { return value.GetFloat(); }

// Prints the shortest number that is parsed as the same value of type T.
template <class T> void Printer::print_float(T element) {
  const float value = to_fp32(element);
  char text[64];
  char* end = std::to_chars(text, text + sizeof text, value).ptr;
  if constexpr (!std::is_same_v<T, float>) {
    for (int digits = 1; digits < 9 && std::isfinite(value); ++digits) {
      end = std::to_chars(text, text + sizeof text, value, std::chars_format::general, digits).ptr;
      float rounded_value = 0;
      std::from_chars(text, end, rounded_value);
      end = std::to_chars(text, text + sizeof text, rounded_value).ptr;
      if (round_to_type(rounded_value, element) == value) break;
    }
  }
  const std::string_view digits(text, static_cast<size_t>(end - text));
  if (std::isnan(value)) text_ += "nan";
  else text_ += digits;
  if (std::isfinite(value) && digits.find_first_of(".e") == digits.npos) text_ += ".0";
}

void Printer::print_element(const IRTensorValue& tensor, size_t i) {
  const auto print_sub_byte_element = [&](const auto& view, unsigned bits, bool is_signed) {
    unsigned value = 0;
    for (unsigned bit_index = 0; bit_index < bits; ++bit_index) {
      const size_t bit_position = i * bits + bit_index;
      value |= (static_cast<unsigned>(view.data()[bit_position / 8]) >> bit_position % 8 & 1) << bit_index;
    }
    const int sign = is_signed ? static_cast<int>(value >> (bits - 1) << bits) : 0;
    print_int(static_cast<int>(value) - sign);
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
    case IRDataType::Int4: print_sub_byte_element(tensor.GetDataView<Int4>(), 4, true); break;
    case IRDataType::UInt1: print_sub_byte_element(tensor.GetDataView<UInt1>(), 1, false); break;
    case IRDataType::UInt2: print_sub_byte_element(tensor.GetDataView<UInt2>(), 2, false); break;
    case IRDataType::UInt3: print_sub_byte_element(tensor.GetDataView<UInt3>(), 3, false); break;
    case IRDataType::UInt4: print_sub_byte_element(tensor.GetDataView<UInt4>(), 4, false); break;
    case IRDataType::UInt6: print_sub_byte_element(tensor.GetDataView<UInt6>(), 6, false); break;
  }
}

void Printer::print_tensor(const IRTensorValue& tensor) {
  const IRTensorValueType& type = tensor.GetType().AsTensorType();
  if (const IRExternal* external = tensor.GetExternal()) {
    this->print_type(type);
    text_ += " from ";
    print_string(external->path.substr(external->path.rfind('/') + 1));
    text_ += " at " + std::to_string(external->offset);
    return;
  }
  const IRDataType data_type = type.GetDataType();
  const bool has_default_type = data_type == IRDataType::Int32 || data_type == IRDataType::Fp32 ||
                                data_type == IRDataType::Bool || data_type == IRDataType::String;
  if (has_default_type && type.Rank() == 0) return print_element(tensor, 0);

  const size_t count = tensor.IsFilled() ? 1 : tensor.GetCount();
  const bool is_abbreviated = is_brief_ && tensor.GetCount() > 8;
  const bool is_untyped_list = has_default_type && type.Rank() == 1 && !tensor.IsFilled() && !is_abbreviated &&
                               (count > 0 || data_type == IRDataType::Int32);
  if (!is_untyped_list) this->print_type(type);
  text_ += is_untyped_list ? '[' : '{';
  if (is_abbreviated) text_ += "...";
  for (size_t i = 0; i < count && !is_abbreviated; ++i) {
    if (i > 0) text_ += ", ";
    print_element(tensor, i);
  }
  text_ += is_untyped_list ? ']' : '}';
}

void Printer::print_literal(const IRValue& value) {
  if (const IRTensorValue* tensor = value.TryAsTensor()) return this->print_tensor(*tensor);
  if (const IRDictionaryValue* dictionary = value.TryAsDictionary()) {
    text_ += "dict(";
    print_comma_separated(dictionary->GetValues(), [&](const IRDictionaryValue::Entry& entry) {
      print_literal(*entry.first);
      text_ += ": ";
      print_literal(*entry.second);
    });
  } else {
    const IRListValue* values = value.TryAsList();
    text_ += values ? "list(" : "tuple(";
    print_comma_separated((values ? values : value.TryAsTuple())->GetValues(),
                          [&](const IRValue* entry) { print_literal(*entry); });
  }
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
  if (argument.GetName().empty()) print_literal(*argument.TryGetValue());
  else print_name(argument.GetName());
}

void Printer::print_operation(const IROperation& operation) {
  if (operation.GetOperatorName() == "const") {
    text_ += "const ";
    print_name(operation.GetOutputs()[0].GetName());
    text_ += " = ";
    print_literal(operation.GetAttribute("val"));
    return print_annotations(operation, "val");
  }
  print_typed_names(operation.GetOutputs());
  if (!operation.GetOutputs().empty()) text_ += " = ";
  std::string_view operator_name = operation.GetOperatorName();
  if (const IROpset* opset = operation.GetOpset()) {
    print_name(opset->GetName());
    text_ += '.';
    operator_name.remove_prefix(opset->GetName().size() + 1);
  }
  print_name(operator_name);

  // Print arguments in the order of the operator's parameters, which is easier to read than the alphabetical order.
  std::vector<const IRParameterArguments*> parameters;
  if (const IROperator* definition = operation.GetOperator())
    for (const IRParameter& parameter : definition->GetParameters())
      if (const IRParameterArguments* arguments = operation.GetParameters().find(parameter.name))
        parameters.push_back(arguments);
  if (parameters.size() != operation.GetParameters().size()) {
    parameters.clear();
    for (const IRParameterArguments& parameter : operation.GetParameters()) parameters.push_back(&parameter);
  }
  text_ += '(';
  print_comma_separated(parameters, [&](const IRParameterArguments* parameter) {
    print_parameter_name(parameter->name);
    text_ += ": ";
    if (parameter->arguments.size() == 1) return print_argument(parameter->arguments[0]);
    text_ += '(';
    print_comma_separated(parameter->arguments, [&](const IRArgument& value) { print_argument(value); });
    text_ += ')';
  });
  text_ += ')';
  print_annotations(operation);
  for (const IRBlock* block : operation.GetBlocks()) {
    if (is_brief_) {
      text_ += " do {...}";
      continue;
    }
    start_line(indent_ + 4);
    text_ += "do ";
    if (!block->GetInputs().empty()) {
      text_ += '(';
      print_typed_names(block->GetInputs());
      text_ += ") ";
    }
    print_block(*block, indent_ + 4);
  }
}

void Printer::print_block(const IRBlock& block, size_t indent) {
  const size_t outer_indent = std::exchange(indent_, indent + 4);
  text_ += '{';
  for (const IROperation* operation : block.GetOperations()) {
    start_line(indent_);
    this->print_operation(*operation);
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

void Printer::print_function(const IRFunction& function) {
  text_ += "\nfunction ";
  print_name(function.GetName());
  text_ += '(';
  print_typed_names(function.GetBlock().GetInputs());
  text_ += ") opset ";
  print_name(function.GetOpsetName());
  print_annotations(function);
  text_ += ' ';
  print_block(function.GetBlock(), 0);
  text_ += '\n';
}

}  // namespace

std::string IRValueType::ToString() const {
  Printer printer(true);
  printer.print_type(*this);
  return printer.take_text();
}

std::string IRValue::ToString() const {
  Printer printer(false);
  printer.print_literal(*this);
  return printer.take_text();
}

std::string IROperation::ToString() const {
  Printer printer(true);
  printer.print_operation(*this);
  return printer.take_text();
}

std::string Text::PrintProgram(const IRProgram& program) {
  Printer printer(false);
  for (const auto& [name, function] : program.GetFunctions()) printer.print_function(*function);
  return "qef 1\n" + printer.take_text();
}

}  // namespace QEF
