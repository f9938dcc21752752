#include "kernels/training/optimizers.h"

#include "foundation/message.h"

#include <cmath>

namespace velt {

int sgd_step(const optimizer_sgd_fields& fields, size_t n, float* parameters, const float* gradients) {
  for_this_processor(optimizer_table).sgd(fields, n, gradients, &parameters);
  return 0;
}

int sgd_momentum_step(const optimizer_sgd_fields& fields, size_t n, float* parameters, const float* gradients,
                      float* velocity) {
  if (fields.momentum_variant < 0 || fields.momentum_variant > 2)
    return refuse_with_errno("VELT unsupported sgd variant");
  float* const state[] = {parameters, velocity};
  for_this_processor(optimizer_table).sgd_momentum(fields, n, gradients, state);
  return 0;
}

adam_factors make_adam_factors(const optimizer_adam_fields& fields, bool decoupled, bool amsgrad) {
  const float power2 = std::pow(fields.beta2, fields.time_step), power1 = std::pow(fields.beta1, fields.time_step);
  return {std::sqrt(1 - power2) * fields.learning_rate / (1 - power1), decoupled, amsgrad};
}

int adam_step(const optimizer_adam_fields& fields, bool decoupled, bool amsgrad, size_t n, float* parameters,
              const float* gradients, float* first_moment, float* second_moment, float* maximum_second_moment) {
  if (fields.beta1 < 0 || fields.beta2 < 0)
    return refuse("VELT Optimizer Adam Apply: Adam beta1 and beta2 must be positive");
  if (fields.beta1 >= 1 || fields.beta2 >= 1)
    return refuse("VELT Optimizer Adam Apply: Adam beta1 and beta2 must be strictly less than 1");
  float* const state[] = {parameters, first_moment, second_moment, maximum_second_moment};
  for_this_processor(optimizer_table).adam(fields, make_adam_factors(fields, decoupled, amsgrad), n, gradients, state);
  return 0;
}

int rmsprop_step(const optimizer_rmsprop_fields& fields, size_t n, float* parameters, const float* gradients,
                 float* mean_square, float* mean_gradient, float* momentum_buffer) {
  if (!(fields.alpha >= 0 && fields.alpha <= 1))
    return refuse("VELT Optimizer RMSProp Apply: RMSProp alpha must be in (0,1)");
  float* const state[] = {parameters, mean_square, mean_gradient, momentum_buffer};
  for_this_processor(optimizer_table).rmsprop(fields, n, gradients, state);
  return 0;
}

}  // namespace velt
