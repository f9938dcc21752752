// Member functions of types, values and the objects of a program.
#include "foundation/element.h"
#include "qef/storage.h"

#include <velt/qef/program.h>

#include <algorithm>

namespace QEF {

// --- Types

float Fp16::GetFloat() const { return velt::to_float(velt::half{bits}); }
float Bf16::GetFloat() const { return velt::to_float(velt::bf16{bits}); }

// Throws if the type is of another kind, so a caller that isn't sure of the kind uses
// TryAsTensorType, which gives null instead.
const IRTensorValueType& IRValueType::AsTensorType() const {
  if (const IRTensorValueType* tensor = TryAsTensorType()) return *tensor;
  throw std::runtime_error(ToString() + " is no tensor type");
}

// All callers get the same object, which is created on the first call and lives until the program
// exits. It records only the kind, so it says nothing about the elements of a tuple.
const IRValueType& IRValueType::Tuple() {
  static const IRValueType type(Kind::tuple);
  return type;
}
const IRValueType& IRValueType::Dictionary() {
  static const IRValueType type(Kind::dictionary);
  return type;
}

// --- Values

std::shared_ptr<const IRValue> IRValue::Share() const { return {storage_->shared_from_this(), this}; }

// The kind in the value's type decides the cast, without a check at run time. A value whose type
// has the kind `tensor` must therefore really be an IRTensorValue; the same rule holds for the
// list, tuple and dictionary casts below.
const IRTensorValue* IRValue::TryAsTensor() const {
  return type_->kind_ == IRValueType::Kind::tensor ? static_cast<const IRTensorValue*>(this) : nullptr;
}
const IRTensorValue& IRValue::AsTensor() const {
  if (const IRTensorValue* tensor = TryAsTensor()) return *tensor;
  throw std::runtime_error("the value is no tensor");
}
const IRListValue* IRValue::TryAsList() const {
  return type_->kind_ == IRValueType::Kind::list ? static_cast<const IRListValue*>(this) : nullptr;
}
const IRListValue& IRValue::AsList() const {
  if (const IRListValue* list = TryAsList()) return *list;
  throw std::runtime_error("the value is no list");
}
// Tuples and lists share the class IRListValue and differ only in their kind. A list gives null
// here, and a tuple gives null in TryAsList.
const IRListValue* IRValue::TryAsTuple() const {
  return type_->kind_ == IRValueType::Kind::tuple ? static_cast<const IRListValue*>(this) : nullptr;
}
const IRDictionaryValue* IRValue::TryAsDictionary() const {
  return type_->kind_ == IRValueType::Kind::dictionary ? static_cast<const IRDictionaryValue*>(this) : nullptr;
}
const IRExternal* IRValue::GetExternal() const {
  const IRTensorValue* tensor = TryAsTensor();
  return tensor ? tensor->external_ : nullptr;
}

// Never returns normally. `requested` must be a type that FindDataType knows, because its result
// is dereferenced for the message.
void IRTensorValue::RefuseView(IRDataType requested) const {
  throw std::runtime_error("the value is " + GetType().ToString() + ", not " +
                           std::string(FindDataType(requested)->name));
}

// --- Program objects

std::string IRLocation::GetPosition() const {
  return std::string(file_) + ":" + std::to_string(line_) + ":" + std::to_string(column_);
}
std::string IRLocation::ToString() const { return text_.empty() ? GetPosition() : std::string(text_); }

// Gives null both for a parameter that isn't set and for an index past its arguments: with two
// arguments, index 2 gives null. The other lookups by parameter and index rely on this and need no
// range check.
const IRArgument* IROperation::FindArgument(std::string_view parameter, size_t index) const {
  const IRParameterArguments* found = parts_.parameters.find(parameter);
  return found && index < found->arguments.size() ? &found->arguments[index] : nullptr;
}
size_t IROperation::GetArgumentCount(std::string_view parameter) const {
  const IRParameterArguments* found = parts_.parameters.find(parameter);
  return found ? found->arguments.size() : 0;
}
// Null can mean that the argument is absent or that it has no constant value. GetParameterValue
// turns both cases into an exception.
const IRValue* IROperation::TryGetParameterValue(std::string_view parameter, size_t index) const {
  const IRArgument* argument = FindArgument(parameter, index);
  return argument ? argument->TryGetValue() : nullptr;
}
const IRValue& IROperation::GetParameterValue(std::string_view parameter, size_t index) const {
  if (const IRValue* value = TryGetParameterValue(parameter, index)) return *value;
  throw std::out_of_range(std::string(GetOperatorName()) + " has no constant " + std::string(parameter));
}
std::string_view IROperation::GetArgumentName(std::string_view parameter, size_t index) const {
  const IRArgument* argument = FindArgument(parameter, index);
  return argument ? argument->GetName() : std::string_view();
}

// Inputs come first, then the outputs in the order of the operations, then the enclosing blocks.
// The first match wins, so a name in this block hides the same name further out.
const IRNamedValueType* IRBlock::Find(std::string_view name, bool outer) const {
  const auto find = [&](std::span<const IRNamedValueType> values) -> const IRNamedValueType* {
    // The result points to the element behind the span, not into the lambda's own copy of the
    // span, so it stays usable after the return.
    const auto found = std::ranges::find(values, name, &IRNamedValueType::GetName);
    return found == values.end() ? nullptr : &*found;
  };
  if (const IRNamedValueType* input = find(inputs_)) return input;
  for (const IROperation* operation : operations_)
    if (const IRNamedValueType* output = find(operation->GetOutputs())) return output;
  // Passing true continues the search through all enclosing blocks, until one has no outer block.
  return outer && outer_ ? outer_->Find(name, true) : nullptr;
}
const IRValueType* IRBlock::FindValueType(std::string_view name, bool outer) const {
  const IRNamedValueType* found = Find(name, outer);
  return found ? &found->GetType() : nullptr;
}
// Null doesn't prove that the name is unknown: a value that is found but has no constant gives
// null, too. Find tells the two apart.
const IRValue* IRBlock::FindValue(std::string_view name, bool outer) const {
  const IRNamedValueType* found = Find(name, outer);
  return found ? found->TryGetValue() : nullptr;
}

const IRFunction* IRProgram::FindFunction(std::string_view name) const {
  const auto found = functions_.find(name);
  return found == functions_.end() ? nullptr : found->second;
}

}  // namespace QEF
