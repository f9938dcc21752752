#include "frontend/arguments.h"

#include "foundation/message.h"
#include "frontend/value_type.h"

#include <cstdio>

namespace velt::graph_compiler {
namespace {

// Calls visitor(x) with the scalar as a C++ value of its own type, and returns the result. Scalars of type fp16 and
// bf16 are passed as float.
template <class F> auto visit_scalar(const QEF::IRValue& value, F&& visitor) -> decltype(visitor(0.0f)) {
  if (const auto* x = value.TryGetScalar<float>()) return visitor(*x);
  if (const auto* x = value.TryGetScalar<QEF::Fp16>()) return visitor(x->GetFloat());
  if (const auto* x = value.TryGetScalar<QEF::Bf16>()) return visitor(x->GetFloat());
  if (const auto* x = value.TryGetScalar<int32_t>()) return visitor(*x);
  if (const auto* x = value.TryGetScalar<uint16_t>()) return visitor(*x);
  if (const auto* x = value.TryGetScalar<uint64_t>()) return visitor(*x);
  if (const auto* x = value.TryGetScalar<bool>()) return visitor(*x);
  std::fputs("Can't cast this scalar :(\n", stderr);
  fail_reading("unsupported type of a scalar argument");
}

// Returns the address of the tensor's data if its elements have the type T, otherwise null.
template <class T> const void* get_data_if_type_is(const QEF::IRTensorValue& value) {
  const auto typed_data = value.TryGetDataView<T>();
  return typed_data ? typed_data->data() : nullptr;
}

// Returns the address of the tensor's data. Returns null if the data type is none of T, or if the tensor is empty.
template <class... T> const void* get_data_if_type_is_one_of(const QEF::IRTensorValue& value) {
  for (const void* data : {get_data_if_type_is<T>(value)...})
    if (data) return data;
  return nullptr;
}

// Reads the type in which an operation should at least compute. Returns 0 after logging an error if the type isn't
// supported.
VELTDataType read_compute_type(const QEF::IRValue& attribute) {
  const std::string& name = attribute.GetScalar<std::string>();
  const QEF::IRDataTypeInfo* type_info = QEF::FindDataType(name);
  if (type_info) {
    // Types of less than 8 bits are only for storage, so operations can't compute in them.
    const bool is_storage_type = type_info->bits < 8 && type_info->type != QEF::IRDataType::String;
    if (!is_storage_type && type_info->velt) return type_info->velt;
  }
  platform::log(text<256>("VELT Graph Compile: Unsupported data type '%s'\n", name.c_str()).c_str());
  return 0;
}

// Adds a constant with the value of a literal argument or an attribute of a model operation, and returns it. Returns
// null after reporting an error, or if the value is a list.
Tensor* add_literal_constant(ParserSubgraphContext& context, const std::string& name, const QEF::IRValue& value,
                             const QEF::IRLocation& location) {
  const std::unique_ptr<Tensor> declared_tensor =
      read_value_type(name, value.GetType(), location, context.get_options());
  if (!declared_tensor || !value.TryAsTensor()) return nullptr;
  if (declared_tensor->has_dynamic_shape()) {
    context.report_message(MessageLevel::error, location.ToString(), "no support for dynamic shaped literal tensors",
                           no_qef_op_id);
    return nullptr;
  }
  auto constant = std::make_unique<TensorConstant>(*declared_tensor);
  set_constant_from_qef_value(*constant, value.AsTensor());
  return context.subgraph().add_tensor(std::move(constant));
}

}  // namespace

uint64_t qef_op_id(const QEF::IROperation& qef_op) {
  const QEF::IRValue* id_attribute = qef_op.TryGetAttribute("qefId");
  const uint64_t* id_value = id_attribute ? id_attribute->TryGetScalar<uint64_t>() : nullptr;
  return id_value ? *id_value : no_qef_op_id;
}

std::set<std::string> read_string_set_attribute(const QEF::IRObject& object) {
  std::set<std::string> strings;
  const QEF::IRValue* const attribute = object.TryGetAttribute("m2a_attr");
  if (!attribute) return strings;
  if (!attribute->TryAsList()) fail_reading("m2a_attr must be a list of strings");
  for (const QEF::IRValue* value : attribute->AsList().GetValues()) strings.insert(value->GetScalar<std::string>());
  return strings;
}

void read_operation_common(Operation& op, const QEF::IROperation& qef_op, const ParseContext& opsets) {
  op.type = qef_op.GetOperatorName();
  op.kind = opsets.canonical_operator_name(qef_op);
  op.location = qef_op.GetLocation().ToString();
  op.attributes = read_string_set_attribute(qef_op);
  const QEF::IRValue* compute_type = qef_op.TryGetAttribute("minimum_compute_type");
  if (compute_type) op.compute_type = read_compute_type(*compute_type);
  op.qef_op_id = qef_op_id(qef_op);
}

std::string anonymous_argument_name(const QEF::IROperation& qef_op, std::string_view parameter) {
  const auto outputs = qef_op.GetOutputs();
  std::string name = "anon(for_op:";
  if (!outputs.empty()) name += outputs[0].GetName();
  return name.append(", arg:").append(parameter).append(")");
}

void set_constant_from_qef_value(TensorConstant& constant, const QEF::IRTensorValue& value) {
  const void* data = get_data_if_type_is_one_of<bool, QEF::Fp16, float, QEF::Bf16, int8_t, int16_t, int32_t, int64_t,
                                                uint8_t, uint16_t, uint32_t, uint64_t, QEF::Int4, QEF::UInt1,
                                                QEF::UInt2, QEF::UInt3, QEF::UInt4, QEF::UInt6>(value);
  const bool is_empty = value.GetCount() == 0;
  if (!data && !is_empty) fail_reading("Unsupported QEF data type");
  std::optional<WeightFilePosition> file_position;
  if (const QEF::IRExternal* external = value.GetExternal())
    file_position = {std::string(external->path), external->offset};
  constant.source = ConstantSource::from_memory({value.Share(), static_cast<const std::byte*>(data)},
                                                ConstantDescriptor::from_tensor(constant), std::move(file_position));
}

Tensor* read_tensor_attribute(ParserSubgraphContext& context, const QEF::IROperation& qef_op,
                              std::string_view name) {
  const QEF::IRValue* value = qef_op.TryGetAttribute(std::string(name));
  if (!value) return nullptr;
  return add_literal_constant(context, anonymous_argument_name(qef_op, name), *value, qef_op.GetLocation());
}

Tensor* read_tensor_argument(ParserSubgraphContext& context, const QEF::IROperation& qef_op,
                             std::string_view parameter, size_t index) {
  if (index >= qef_op.GetArgumentCount(parameter)) return nullptr;
  const std::string_view tensor_name = qef_op.GetArgumentName(parameter, index);
  if (!tensor_name.empty()) return context.find_tensor(tensor_name);
  // The argument is a literal. Its index is inserted before the closing parenthesis of the generated name.
  std::string literal_name = anonymous_argument_name(qef_op, parameter);
  literal_name.insert(literal_name.size() - 1, "[" + std::to_string(index) + "]");
  return add_literal_constant(context, literal_name, qef_op.GetParameterValue(parameter, index),
                              qef_op.GetLocation());
}

Tensor* read_optional_tensor_argument(ParserSubgraphContext& context, const QEF::IROperation& qef_op,
                                      std::string_view parameter) {
  if (!qef_op.IsParameterSet(parameter)) return nullptr;
  if (!qef_op.GetArgumentName(parameter).empty()) return read_tensor_argument(context, qef_op, parameter);
  return add_literal_constant(context, anonymous_argument_name(qef_op, parameter),
                              qef_op.GetParameterValue(parameter), qef_op.GetLocation());
}

float scalar_to_float(const QEF::IRValue& value) {
  return visit_scalar(value, [](auto x) { return static_cast<float>(x); });
}

int32_t scalar_to_int32(const QEF::IRValue& value) {
  return visit_scalar(value, [](auto x) {
    if constexpr (std::is_same_v<decltype(x), float>) return truncate_to_int32(x);
    else return static_cast<int32_t>(x);
  });
}

half scalar_to_half(const QEF::IRValue& value) { return to_half(scalar_to_float(value)); }

bool scalar_to_bool(const QEF::IRValue& value) {
  return visit_scalar(value, [](auto x) { return x != decltype(x){}; });
}

}  // namespace velt::graph_compiler
