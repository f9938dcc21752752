#include "qef/operator_call.h"

#include <cmath>

namespace QEF {
namespace {

// Calls process_elements(view) with a view of a constant's elements if they are integers or booleans. Does nothing for
// other types. `TryGetDataView<T>` only returns a view if T is the type of the elements, so at most one of the calls
// succeeds.
template <class F> void with_int_elements(const IRTensorValue& value, F&& process_elements) {
  const auto process_if_type = [&]<class T>(std::type_identity<T>) {
    if (const auto view = value.TryGetDataView<T>()) process_elements(*view);
  };
  process_if_type(std::type_identity<int32_t>{});
  process_if_type(std::type_identity<int64_t>{});
  process_if_type(std::type_identity<bool>{});
  process_if_type(std::type_identity<int8_t>{});
  process_if_type(std::type_identity<int16_t>{});
  process_if_type(std::type_identity<uint16_t>{});
  process_if_type(std::type_identity<uint32_t>{});
  process_if_type(std::type_identity<uint64_t>{});
}

}  // namespace

const IRValue* OperatorCall::constant_value(size_t parameter) const {
  return has_argument(parameter) ? arguments_[parameter][0].TryGetValue() : nullptr;
}

const shape& OperatorCall::tensor_shape(size_t parameter) {
  const IRTensorValueType& tensor = argument_type(parameter).AsTensorType();
  if (!tensor.HasFixedRank()) has_unknown_rank_ = true;
  return tensor.GetShape();
}

shape_rules::shapes OperatorCall::tensor_shapes(size_t parameter) {
  tensor_shapes_.clear();
  for (const IRArgument& argument : arguments_[parameter]) {
    const IRTensorValueType& tensor = argument.GetType().AsTensorType();
    if (!tensor.HasFixedRank()) has_unknown_rank_ = true;
    tensor_shapes_.push_back(tensor.GetShape());
  }
  return tensor_shapes_;
}

// Returns the argument for a parameter that takes a list of integers. Returns an omitted list if there is no argument.
// If the argument isn't a constant, only the length of the list is known, and all its values are `unknown_value`. Sets
// `has_unknown_rank_` if not even the length is known.
int_span OperatorCall::int_list(size_t parameter) {
  if (!has_argument(parameter)) return {};
  if (const IRValue* value = constant_value(parameter)) {
    int_span list;
    with_int_elements(value->AsTensor(), [&](auto view) { list = int_span(view); });
    return list;
  }
  const IRTensorValueType& tensor = argument_type(parameter).AsTensorType();
  if (!tensor.GetShape().known()) {
    has_unknown_rank_ = true;
    return int_span::unknown_values(0);
  }
  const bool is_scalar = tensor.Rank() == 0;                  // A scalar counts as a list with one element.
  return int_span::unknown_values(is_scalar ? 1 : static_cast<size_t>(tensor.GetDimensions()[0]));
}

int64_t OperatorCall::int_value(size_t parameter) {
  if (!has_argument(parameter)) return definition_->GetParameters()[parameter].default_value;
  int64_t result = unknown_value;
  if (const IRValue* value = constant_value(parameter))
    with_int_elements(value->AsTensor(), [&](auto view) { result = static_cast<int64_t>(view[0]); });
  return result;
}

double OperatorCall::float_value(size_t parameter) const {
  const IRValue* value = constant_value(parameter);
  if (!value) return std::nan("");
  if (const float* fp32 = value->TryGetScalar<float>()) return *fp32;
  if (const Fp16* fp16 = value->TryGetScalar<Fp16>()) return fp16->GetFloat();
  if (const Bf16* bf16 = value->TryGetScalar<Bf16>()) return bf16->GetFloat();
  double result = std::nan("");
  with_int_elements(value->AsTensor(), [&](auto view) { result = static_cast<double>(view[0]); });
  return result;
}

std::string_view OperatorCall::string_value(size_t parameter) const {
  const IRValue* value = constant_value(parameter);
  return value ? std::string_view(value->GetScalar<std::string>()) : std::string_view();
}

}  // namespace QEF
