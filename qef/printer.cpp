// Types, values, operations and whole programs as text.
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
  // Brief: one line, without the elements of long literals and the insides of blocks.
  explicit Printer(bool brief) : brief_(brief) {}
  std::string take() { return std::move(out_); }

  void type(const IRValueType& type);
  void literal(const IRValue& value);
  void operation(const IROperation& operation);
  void function(const IRFunction& function);

 private:
  template <class Range, class F> void list(const Range& entries, F&& print) {
    bool first = true;
    for (const auto& entry : entries) {
      if (!std::exchange(first, false)) out_ += ", ";
      print(entry);
    }
  }
  void line(size_t indent) { out_ += '\n' + std::string(indent, ' '); }
  void number(int64_t n) { out_ += std::to_string(n); }
  void size(int64_t n) { n < 0 ? out_ += '?' : out_ += std::to_string(n); }
  void sizes(std::span<const int64_t> sizes) { out_ += '[', list(sizes, [&](int64_t n) { size(n); }), out_ += ']'; }
  void quoted(std::string_view text);
  void name(std::string_view name);
  void word(std::string_view word);             // of parameters and attributes
  void properties(std::string_view name, std::span<const IRProperty> values);
  void tensor(const IRTensorValue& tensor);
  template <class T> void decimal(T value);
  void element(const IRTensorValue& tensor, size_t i);
  void typed(std::span<const IRNamedValueType> values);
  void argument(const IRArgument& argument);
  void notes(const IRObject& object, std::string_view without = {});
  void body(const IRBlock& block, size_t indent);

  std::string out_;
  const bool brief_;
  size_t indent_ = 0;
  const velt::default_fp_environment arithmetic_;
};

// --- Words

void Printer::quoted(std::string_view text) {
  out_ += '"';
  for (char c : text) {
    if (c == '"' || c == '\\') out_ += '\\';
    if (c == '\n') out_ += "\\n";
    else if (c == '\t') out_ += "\\t";
    else out_ += c;
  }
  out_ += '"';
}

void Printer::word(std::string_view word) {
  if (is_plain_word(word)) out_ += word;
  else out_.append("`").append(word) += '`';
}

void Printer::name(std::string_view text) {
  if (std::ranges::find(reserved_words(), text) != reserved_words().end()) out_.append("`").append(text) += '`';
  else word(text);
}

// --- Types

void Printer::properties(std::string_view name, std::span<const IRProperty> values) {
  if (values.empty()) return;
  out_.append(", ").append(name) += ": [";
  list(values, [&](const IRProperty& value) { size(value.TryAsConstant().value_or(shape::unknown)); });
  out_ += ']';
}

void Printer::type(const IRValueType& type) {
  if (const IRTensorValueType* tensor = type.TryAsTensorType()) {
    const IRDataTypeInfo* info = FindDataType(tensor->GetDataType());
    if (info) out_ += info->name;
    else out_.append("type") += std::to_string(static_cast<uint32_t>(tensor->GetDataType()));
    if (!tensor->HasFixedRank()) out_ += "[...]";
    else if (tensor->Rank() > 0) sizes(tensor->GetDimensions());
  } else if (const IRListValueType* list = type.TryAsListType()) {
    out_ += "list(";
    this->type(list->GetElementType());
    out_ += ", ";
    size(list->GetLength());
    out_ += ')';
  } else if (const IRStateValueType* state = type.TryCastAsStateType()) {
    out_ += "state(";
    this->type(state->GetWrappedType());
    out_ += ')';
  } else if (const IRMemoryLayoutType* layout = type.TryCastAsMemoryLayoutType()) {
    if (const IRTensorBufferType* buffer = layout->TryAsTensorBufferType()) {
      out_ += "buffer(";
      this->type(buffer->GetTensorType());
      properties("interleave", buffer->GetInterleaveFactors());
      properties("strides", buffer->GetStrides());
      if (const auto& alignment = buffer->GetRowAlignment()) {
        out_ += ", row_alignment: ";
        size(alignment->TryAsConstant().value_or(shape::unknown));
      }
      out_ += ')';
    } else {
      const IRPixelBufferType& pixels = *layout->TryAsPixelBufferType();
      out_ += "pixels(";
      number(pixels.GetFormat());
      out_ += ", ";
      sizes(pixels.GetDimensions());
      out_ += ')';
    }
  } else {
    out_ += &type == &IRValueType::Tuple() ? "tuple" : "dict";
  }
}

// --- Values

float rounded(float value, const Fp16&) { return velt::to_float(velt::to_half(value)); }
float rounded(float value, const Bf16&) { return velt::to_float(velt::to_bf16(value)); }
float as_float(float value) { return value; }
template <class T> float as_float(const T& value) { return value.GetFloat(); }

// The shortest text that reads back as the same element.
template <class T> void Printer::decimal(T element) {
  const float value = as_float(element);
  char text[64];
  char* end = std::to_chars(text, text + sizeof text, value).ptr;
  if constexpr (!std::is_same_v<T, float>) {
    for (int digits = 1; digits < 9 && std::isfinite(value); ++digits) {
      end = std::to_chars(text, text + sizeof text, value, std::chars_format::general, digits).ptr;
      float nearby = 0;
      std::from_chars(text, end, nearby);
      end = std::to_chars(text, text + sizeof text, nearby).ptr;
      if (rounded(nearby, element) == value) break;
    }
  }
  const std::string_view written(text, static_cast<size_t>(end - text));
  if (std::isnan(value)) out_ += "nan";
  else out_ += written;
  if (std::isfinite(value) && written.find_first_of(".e") == written.npos) out_ += ".0";
}

void Printer::element(const IRTensorValue& tensor, size_t i) {
  const auto packed = [&](const auto& view, unsigned bits, bool is_signed) {
    unsigned value = 0;
    for (unsigned b = 0; b < bits; ++b) {
      const size_t at = i * bits + b;
      value |= (static_cast<unsigned>(view.data()[at / 8]) >> at % 8 & 1) << b;
    }
    const int sign = is_signed ? static_cast<int>(value >> (bits - 1) << bits) : 0;
    number(static_cast<int>(value) - sign);
  };
  switch (tensor.GetDataType()) {
    case IRDataType::Bool: out_ += tensor.GetDataView<bool>()[i] ? "true" : "false"; break;
    case IRDataType::String: quoted(tensor.GetDataView<std::string>()[i]); break;
    case IRDataType::Fp16: decimal(tensor.GetDataView<Fp16>()[i]); break;
    case IRDataType::Fp32: decimal(tensor.GetDataView<float>()[i]); break;
    case IRDataType::Bf16: decimal(tensor.GetDataView<Bf16>()[i]); break;
    case IRDataType::Int8: number(tensor.GetDataView<int8_t>()[i]); break;
    case IRDataType::Int16: number(tensor.GetDataView<int16_t>()[i]); break;
    case IRDataType::Int32: number(tensor.GetDataView<int32_t>()[i]); break;
    case IRDataType::Int64: number(tensor.GetDataView<int64_t>()[i]); break;
    case IRDataType::UInt8: number(tensor.GetDataView<uint8_t>()[i]); break;
    case IRDataType::UInt16: number(tensor.GetDataView<uint16_t>()[i]); break;
    case IRDataType::UInt32: number(tensor.GetDataView<uint32_t>()[i]); break;
    case IRDataType::UInt64: out_ += std::to_string(tensor.GetDataView<uint64_t>()[i]); break;
    case IRDataType::Int4: packed(tensor.GetDataView<Int4>(), 4, true); break;
    case IRDataType::UInt1: packed(tensor.GetDataView<UInt1>(), 1, false); break;
    case IRDataType::UInt2: packed(tensor.GetDataView<UInt2>(), 2, false); break;
    case IRDataType::UInt3: packed(tensor.GetDataView<UInt3>(), 3, false); break;
    case IRDataType::UInt4: packed(tensor.GetDataView<UInt4>(), 4, false); break;
    case IRDataType::UInt6: packed(tensor.GetDataView<UInt6>(), 6, false); break;
  }
}

void Printer::tensor(const IRTensorValue& tensor) {
  const IRTensorValueType& type = tensor.GetType().AsTensorType();
  if (const IRExternal* external = tensor.GetExternal()) {
    this->type(type);
    out_ += " from ";
    quoted(external->path.substr(external->path.rfind('/') + 1));
    out_ += " at " + std::to_string(external->offset);
    return;
  }
  const IRDataType data_type = type.GetDataType();
  const bool bare = data_type == IRDataType::Int32 || data_type == IRDataType::Fp32 || data_type == IRDataType::Bool ||
                    data_type == IRDataType::String;
  if (bare && type.Rank() == 0) return element(tensor, 0);

  const size_t count = tensor.IsFilled() ? 1 : tensor.GetCount();
  const bool hidden = brief_ && tensor.GetCount() > 8;
  const bool plain_list =
      bare && type.Rank() == 1 && !tensor.IsFilled() && !hidden && (count > 0 || data_type == IRDataType::Int32);
  if (!plain_list) this->type(type);
  out_ += plain_list ? '[' : '{';
  if (hidden) out_ += "...";
  for (size_t i = 0; i < count && !hidden; ++i) {
    if (i > 0) out_ += ", ";
    element(tensor, i);
  }
  out_ += plain_list ? ']' : '}';
}

void Printer::literal(const IRValue& value) {
  if (const IRTensorValue* tensor = value.TryAsTensor()) return this->tensor(*tensor);
  if (const IRDictionaryValue* dictionary = value.TryAsDictionary()) {
    out_ += "dict(";
    list(dictionary->GetValues(), [&](const IRDictionaryValue::Entry& entry) {
      literal(*entry.first);
      out_ += ": ";
      literal(*entry.second);
    });
  } else {
    const IRListValue* values = value.TryAsList();
    out_ += values ? "list(" : "tuple(";
    list((values ? values : value.TryAsTuple())->GetValues(), [&](const IRValue* entry) { literal(*entry); });
  }
  out_ += ')';
}

// --- Programs

void Printer::typed(std::span<const IRNamedValueType> values) {
  list(values, [&](const IRNamedValueType& value) {
    name(value.GetName());
    out_ += ": ";
    type(value.GetType());
  });
}

void Printer::notes(const IRObject& object, std::string_view without) {
  bool first = true;
  for (const IRAttribute& attribute : object.GetAttributes()) {
    if (attribute.name == without) continue;
    out_ += std::exchange(first, false) ? " with (" : ", ";
    word(attribute.name);
    out_ += ": ";
    literal(*attribute.value);
  }
  if (!first) out_ += ')';
  if (const std::string_view location = object.GetLocation().GetText(); !location.empty()) {
    out_ += " loc ";
    quoted(location);
  }
}

void Printer::argument(const IRArgument& argument) {
  if (argument.GetName().empty()) literal(*argument.TryGetValue());
  else name(argument.GetName());
}

void Printer::operation(const IROperation& operation) {
  if (operation.GetOperatorName() == "const") {
    out_ += "const ";
    name(operation.GetOutputs()[0].GetName());
    out_ += " = ";
    literal(operation.GetAttribute("val"));
    return notes(operation, "val");
  }
  typed(operation.GetOutputs());
  if (!operation.GetOutputs().empty()) out_ += " = ";
  std::string_view written = operation.GetOperatorName();
  if (const IROpset* opset = operation.GetOpset()) {
    name(opset->GetName());
    out_ += '.';
    written.remove_prefix(opset->GetName().size() + 1);
  }
  name(written);

  // In the order of the operator's parameters: x before its options.
  std::vector<const IRParameterArguments*> parameters;
  if (const IROperator* definition = operation.GetOperator())
    for (const IRParameter& parameter : definition->GetParameters())
      if (const IRParameterArguments* found = operation.GetParameters().find(parameter.name))
        parameters.push_back(found);
  if (parameters.size() != operation.GetParameters().size()) {
    parameters.clear();
    for (const IRParameterArguments& parameter : operation.GetParameters()) parameters.push_back(&parameter);
  }
  out_ += '(';
  list(parameters, [&](const IRParameterArguments* parameter) {
    word(parameter->name);
    out_ += ": ";
    if (parameter->arguments.size() == 1) return argument(parameter->arguments[0]);
    out_ += '(';
    list(parameter->arguments, [&](const IRArgument& value) { argument(value); });
    out_ += ')';
  });
  out_ += ')';
  notes(operation);
  for (const IRBlock* block : operation.GetBlocks()) {
    if (brief_) {
      out_ += " do {...}";
      continue;
    }
    line(indent_ + 4);
    out_ += "do ";
    if (!block->GetInputs().empty()) {
      out_ += '(';
      typed(block->GetInputs());
      out_ += ") ";
    }
    body(*block, indent_ + 4);
  }
}

void Printer::body(const IRBlock& block, size_t indent) {
  const size_t outer = std::exchange(indent_, indent + 4);
  out_ += '{';
  for (const IROperation* operation : block.GetOperations()) {
    line(indent_);
    this->operation(*operation);
  }
  line(indent_);
  out_ += "return";
  for (const IRNamedValueType& value : block.GetOutputs()) {
    out_ += &value == block.GetOutputs().data() ? " " : ", ";
    name(value.GetName());
  }
  line(indent);
  out_ += '}';
  indent_ = outer;
}

void Printer::function(const IRFunction& function) {
  out_ += "\nfunction ";
  name(function.GetName());
  out_ += '(';
  typed(function.GetBlock().GetInputs());
  out_ += ") opset ";
  name(function.GetOpsetName());
  notes(function);
  out_ += ' ';
  body(function.GetBlock(), 0);
  out_ += '\n';
}

}  // namespace

std::string IRValueType::ToString() const {
  Printer printer(true);
  printer.type(*this);
  return printer.take();
}

std::string IRValue::ToString() const {
  Printer printer(false);
  printer.literal(*this);
  return printer.take();
}

std::string IROperation::ToString() const {
  Printer printer(true);
  printer.operation(*this);
  return printer.take();
}

std::string Text::PrintProgram(const IRProgram& program) {
  Printer printer(false);
  for (const auto& [name, function] : program.GetFunctions()) printer.function(*function);
  return "qef 1\n" + printer.take();
}

}  // namespace QEF
