#include "kernels/training/optimizers.h"

#include "foundation/message.h"

#include <cmath>
#include <cstring>

namespace velt {

namespace {

// The functions `validate_fields` return 0 if the fields are valid. Otherwise, they log an error and return -1.

int validate_fields(const optimizer_sgd_fields& fields) {
  const bool has_known_variant = fields.momentum_variant >= 0 && fields.momentum_variant <= 2;
  if (fields.momentum != 0 && !has_known_variant) return report_failure_with_errno("VELT unsupported sgd variant");
  return 0;
}

int validate_fields(const optimizer_adam_fields& fields) {
  if (fields.beta1 < 0 || fields.beta2 < 0)
    return report_failure("VELT Optimizer Adam Apply: Adam beta1 and beta2 must be positive");
  if (fields.beta1 >= 1 || fields.beta2 >= 1)
    return report_failure("VELT Optimizer Adam Apply: Adam beta1 and beta2 must be strictly less than 1");
  return 0;
}

int validate_fields(const optimizer_rmsprop_fields& fields) {
  const bool is_alpha_valid = fields.alpha >= 0 && fields.alpha <= 1;    // false for NaN
  if (!is_alpha_valid) return report_failure("VELT Optimizer RMSProp Apply: RMSProp alpha must be in (0,1)");
  return 0;
}

// Returns Adam's learning rate, with the bias correction of both moments.
float compute_adam_step(const optimizer_adam_fields& fields) {
  const float beta1_power = std::pow(fields.beta1, fields.time_step);
  const float beta2_power = std::pow(fields.beta2, fields.time_step);
  return std::sqrt(1 - beta2_power) * fields.learning_rate / (1 - beta1_power);
}

}  // namespace

optimizer_rule::optimizer_rule(const optimizer_function& function, const void* fields) : function_(function) {
  if (function.family == optimizer_family::adam) fields_ = optimizer_adam_fields{};
  if (function.family == optimizer_family::rmsprop) fields_ = optimizer_rmsprop_fields{};
  // The caller's record may be unaligned, so it is copied.
  std::visit([=](auto& params) { std::memcpy(&params, fields, sizeof params); }, fields_);
}

size_t optimizer_rule::accumulator_count() const {
  if (const auto* sgd = std::get_if<optimizer_sgd_fields>(&fields_)) return sgd->momentum != 0 ? 1 : 0;
  if (function_.family == optimizer_family::adam) return function_.amsgrad ? 3 : 2;
  const auto& rmsprop = std::get<optimizer_rmsprop_fields>(fields_);
  size_t count = 1;                              // the mean squares
  if (rmsprop.centered) ++count;
  if (rmsprop.momentum != 0) ++count;
  return count;
}

float& optimizer_rule::gradient_scale() {
  return std::visit([](auto& fields) -> float& { return fields.gradient_scale; }, fields_);
}

int optimizer_rule::validate_and_prepare() {
  const int status = std::visit([](const auto& fields) { return validate_fields(fields); }, fields_);
  if (status != 0) return status;
  if (const auto* adam = std::get_if<optimizer_adam_fields>(&fields_))
    factors_ = {
        .step = compute_adam_step(*adam), .decoupled_decay = function_.decoupled_decay, .amsgrad = function_.amsgrad};
  return 0;
}

// Updates n elements of a parameter by their gradients. `parameter_and_state` has the parameter, followed by the
// accumulators that the fields ask for, without gaps. The kernel for RMSProp expects null pointers for missing ones.
void optimizer_rule::operator()(size_t n, const float* gradients, float* const* parameter_and_state) const {
  const optimizer_kernels& kernels = select_kernels_for_cpu(optimizer_table);
  if (const auto* sgd = std::get_if<optimizer_sgd_fields>(&fields_)) {
    const auto sgd_step = sgd->momentum != 0 ? kernels.sgd_momentum_step : kernels.sgd_step;
    return sgd_step(*sgd, n, gradients, parameter_and_state);
  }
  if (const auto* adam = std::get_if<optimizer_adam_fields>(&fields_))
    return kernels.adam_step(*adam, factors_, n, gradients, parameter_and_state);

  const auto& rmsprop = std::get<optimizer_rmsprop_fields>(fields_);
  float* const parameter = parameter_and_state[0];
  float* const mean_squares = parameter_and_state[1];
  float* const mean_gradients = rmsprop.centered ? parameter_and_state[2] : nullptr;
  const size_t velocity_index = rmsprop.centered ? 3 : 2;
  float* const velocities = rmsprop.momentum != 0 ? parameter_and_state[velocity_index] : nullptr;
  float* const arrays[] = {parameter, mean_squares, mean_gradients, velocities};
  kernels.rmsprop_step(rmsprop, n, gradients, arrays);
}

}  // namespace velt
