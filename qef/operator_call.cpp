#include "qef/operator_call.h"

#include <cmath>

namespace QEF {
namespace {

// Calls f with the elements of a constant of whole numbers or truth values.
template <class F> void with_whole_numbers(const IRTensorValue& value, F&& f) {
  const auto call = [&]<class T>(std::type_identity<T>) {
    if (const auto view = value.TryGetDataView<T>()) f(*view);
  };
  call(std::type_identity<int32_t>{});
  call(std::type_identity<int64_t>{});
  call(std::type_identity<bool>{});
  call(std::type_identity<int8_t>{});
  call(std::type_identity<int16_t>{});
  call(std::type_identity<uint16_t>{});
  call(std::type_identity<uint32_t>{});
  call(std::type_identity<uint64_t>{});
}

}  // namespace

const IRValue* OperatorCall::constant(size_t parameter) const {
  return given(parameter) ? arguments_[parameter][0].TryGetValue() : nullptr;
}

const shape& OperatorCall::tensor(size_t parameter) {
  const IRTensorValueType& tensor = type(parameter).AsTensorType();
  if (!tensor.HasFixedRank()) any_rank_ = true;
  return tensor.GetShape();
}

shape_rules::shapes OperatorCall::tensors(size_t parameter) {
  several_.clear();
  for (const IRArgument& argument : arguments_[parameter]) {
    const IRTensorValueType& tensor = argument.GetType().AsTensorType();
    if (!tensor.HasFixedRank()) any_rank_ = true;
    several_.push_back(tensor.GetShape());
  }
  return several_;
}

ints OperatorCall::list(size_t parameter) {
  if (!given(parameter)) return {};
  if (const IRValue* value = constant(parameter)) {
    ints numbers;
    with_whole_numbers(value->AsTensor(), [&](auto view) { numbers = ints(view); });
    return numbers;
  }
  const IRTensorValueType& tensor = type(parameter).AsTensorType();
  if (tensor.GetShape().known())
    return ints::only_count(tensor.Rank() == 0 ? 1 : static_cast<size_t>(tensor.GetDimensions()[0]));
  any_rank_ = true;
  return ints::only_count(0);
}

int64_t OperatorCall::number(size_t parameter) {
  if (!given(parameter)) return definition_->GetParameters()[parameter].absent;
  int64_t number = at_run_time;
  if (const IRValue* value = constant(parameter))
    with_whole_numbers(value->AsTensor(), [&](auto view) { number = static_cast<int64_t>(view[0]); });
  return number;
}

double OperatorCall::decimal(size_t parameter) const {
  const IRValue* value = constant(parameter);
  double decimal = std::nan("");
  if (!value) return decimal;
  if (const float* fp32 = value->TryGetScalar<float>()) return *fp32;
  if (const Fp16* fp16 = value->TryGetScalar<Fp16>()) return fp16->GetFloat();
  if (const Bf16* bf16 = value->TryGetScalar<Bf16>()) return bf16->GetFloat();
  with_whole_numbers(value->AsTensor(), [&](auto view) { decimal = static_cast<double>(view[0]); });
  return decimal;
}

std::string_view OperatorCall::word(size_t parameter) const {
  const IRValue* value = constant(parameter);
  return value ? std::string_view(value->GetScalar<std::string>()) : std::string_view();
}

}  // namespace QEF
