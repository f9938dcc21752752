#include "kernels/training/optimizers.h"

#include "foundation/message.h"

#include <cmath>
#include <cstring>

namespace velt {

optimizer_rule::optimizer_rule(const optimizer_function& function, const void* fields) : function_(function) {
  if (function.family == optimizer_family::adam) fields_ = optimizer_adam_fields{};
  if (function.family == optimizer_family::rmsprop) fields_ = optimizer_rmsprop_fields{};
  // The caller's record may be unaligned, so it is copied.
  std::visit([=](auto& params) { std::memcpy(&params, fields, sizeof params); }, fields_);
}

size_t optimizer_rule::accumulator_count() const {
  if (const auto* sgd = std::get_if<optimizer_sgd_fields>(&fields_)) return sgd->momentum != 0;
  if (const auto* rmsprop = std::get_if<optimizer_rmsprop_fields>(&fields_))
    return size_t{1} + rmsprop->centered + (rmsprop->momentum != 0);
  return function_.amsgrad ? 3 : 2;
}

float& optimizer_rule::gradient_scale() {
  return std::visit([](auto& fields) -> float& { return fields.gradient_scale; }, fields_);
}

int optimizer_rule::validate_and_prepare() {
  if (const auto* fields = std::get_if<optimizer_sgd_fields>(&fields_)) {
    if (fields->momentum != 0 && (fields->momentum_variant < 0 || fields->momentum_variant > 2))
      return report_failure_with_errno("VELT unsupported sgd variant");
  } else if (const auto* fields = std::get_if<optimizer_adam_fields>(&fields_)) {
    if (fields->beta1 < 0 || fields->beta2 < 0)
      return report_failure("VELT Optimizer Adam Apply: Adam beta1 and beta2 must be positive");
    if (fields->beta1 >= 1 || fields->beta2 >= 1)
      return report_failure("VELT Optimizer Adam Apply: Adam beta1 and beta2 must be strictly less than 1");
    const float beta2_power = std::pow(fields->beta2, fields->time_step),
                beta1_power = std::pow(fields->beta1, fields->time_step);
    factors_ = {std::sqrt(1 - beta2_power) * fields->learning_rate / (1 - beta1_power), function_.decoupled_decay,
                function_.amsgrad};
  } else if (const float alpha = std::get<optimizer_rmsprop_fields>(fields_).alpha; !(alpha >= 0 && alpha <= 1)) {
    return report_failure("VELT Optimizer RMSProp Apply: RMSProp alpha must be in (0,1)");
  }
  return 0;
}

void optimizer_rule::operator()(size_t n, const float* gradients, float* const* parameter_and_state) const {
  const optimizer_kernels& kernels = select_kernels_for_cpu(optimizer_table);
  if (const auto* fields = std::get_if<optimizer_sgd_fields>(&fields_))
    return (fields->momentum != 0 ? kernels.sgd_momentum_step : kernels.sgd_step)(*fields, n, gradients,
                                                                                  parameter_and_state);
  if (const auto* fields = std::get_if<optimizer_adam_fields>(&fields_))
    return kernels.adam_step(*fields, factors_, n, gradients, parameter_and_state);
  const auto& fields = std::get<optimizer_rmsprop_fields>(fields_);
  const bool has_momentum = fields.momentum != 0;
  float* const arrays[] = {parameter_and_state[0], parameter_and_state[1],
                           fields.centered ? parameter_and_state[2] : nullptr,
                           has_momentum ? parameter_and_state[2 + fields.centered] : nullptr};
  kernels.rmsprop_step(fields, n, gradients, arrays);
}

}  // namespace velt
