// Optimizers, which update fp32 parameters by their gradients, and kernels that clip gradients.
#pragma once

#include "foundation/kernel_builds.h"

#include <velt/training.h>

#include <cstddef>
#include <cstdint>
#include <variant>

namespace velt {

// The algorithm that an optimizer function uses. Functions that also clip gradients take a struct with more fields.
enum class optimizer_family : uint8_t { sgd, adam, rmsprop };
struct optimizer_function {
  VELTOptimizerFunction code;
  optimizer_family family;
  // These are only set for variants of Adam: `decoupled_decay` for AdamW, and `amsgrad` if the maximum of the second
  // moment is used.
  bool decoupled_decay, amsgrad;
  bool clips_gradients;
};
// Each row has a function's code, its family, and its values of `decoupled_decay`, `amsgrad` and `clips_gradients`.
inline constexpr optimizer_function optimizer_functions[] = {
    {VELTOptimizerFunctionSGD, optimizer_family::sgd, false, false, false},
    {VELTOptimizerFunctionAdam, optimizer_family::adam, false, false, false},
    {VELTOptimizerFunctionRMSProp, optimizer_family::rmsprop, false, false, false},
    {VELTOptimizerFunctionAdamW, optimizer_family::adam, true, false, false},
    {VELTOptimizerFunctionAdamAMSGrad, optimizer_family::adam, false, true, false},
    {VELTOptimizerFunctionAdamWAMSGrad, optimizer_family::adam, true, true, false},
    {VELTOptimizerFunctionSGDWithClipping, optimizer_family::sgd, false, false, true},
    {VELTOptimizerFunctionAdamWithClipping, optimizer_family::adam, false, false, true},
    {VELTOptimizerFunctionRMSPropWithClipping, optimizer_family::rmsprop, false, false, true},
    {VELTOptimizerFunctionAdamWWithClipping, optimizer_family::adam, true, false, true},
    {VELTOptimizerFunctionAdamAMSGradWithClipping, optimizer_family::adam, false, true, true},
    {VELTOptimizerFunctionAdamWAMSGradWithClipping, optimizer_family::adam, true, true, true}};

// Returns the properties of an optimizer function, or null if no function has this code.
constexpr const optimizer_function* find_optimizer_function(VELTOptimizerFunction code) {
  for (const optimizer_function& function : optimizer_functions)
    if (function.code == code) return &function;
  return nullptr;
}

struct adam_factors {
  float step = 0;                                // the learning rate, with the bias correction of both moments
  bool decoupled_decay = false, amsgrad = false;
};

// An optimizer function, and the parameters that the caller has passed for it, except those for clipping by norms.
class optimizer_rule {
 public:
  optimizer_rule(const optimizer_function& function, const void* fields);

  const optimizer_function& function() const { return function_; }
  size_t accumulator_count() const;              // number of accumulators for each parameter
  template <class Fields> Fields& fields() { return std::get<Fields>(fields_); }
  template <class Fields> const Fields& fields() const { return std::get<Fields>(fields_); }
  float& gradient_scale();

  // Checks the fields, and computes constants for the updates. Must be called before the first update. Returns 0 on
  // success. If a field is out of range, logs an error and returns -1.
  int validate_and_prepare();
  // Updates n elements of a parameter. `parameter_and_state` has the parameter, followed by its accumulators.
  void operator()(size_t n, const float* gradients, float* const* parameter_and_state) const;

 private:
  const optimizer_function& function_;
  std::variant<optimizer_sgd_fields, optimizer_adam_fields, optimizer_rmsprop_fields> fields_;
  adam_factors factors_;
};

// The kernels for `optimizer_rule`, and for functions that clip values and norms.
struct optimizer_kernels {
  // Update n elements of a parameter. `parameter_and_state` has the parameter, followed by its accumulators. For
  // `rmsprop_step`, these are always the mean squares, the mean gradients and the velocities, of which the last two are
  // null if the fields don't ask for them.
  void (*sgd_step)(const optimizer_sgd_fields&, size_t n, const float* gradients, float* const* parameter_and_state);
  void (*sgd_momentum_step)(const optimizer_sgd_fields&, size_t n, const float* gradients,
                            float* const* parameter_and_state);
  void (*adam_step)(const optimizer_adam_fields&, const adam_factors&, size_t n, const float* gradients,
                    float* const* parameter_and_state);
  void (*rmsprop_step)(const optimizer_rmsprop_fields&, size_t n, const float* gradients,
                       float* const* parameter_and_state);

  // Computes the sum of squares of each row of n elements.
  void (*sum_squares)(float* sums, const float* x, size_t n, size_t rows, ptrdiff_t row_stride);
  // Adds the squares of the elements in each column to the sum of this column. Up to seven values after the last sum
  // are overwritten.
  void (*add_squares)(double* sums, const float* x, size_t columns, size_t rows, ptrdiff_t row_stride);
  // Computes the square roots of n sums. Up to seven values after the last sum may be read.
  void (*square_roots)(float* out, const double* sums, size_t n);
  void (*clamp)(float* out, const float* x, size_t n, float low, float high);       // a limit that is NaN is ignored
  void (*scale)(float* out, const float* x, size_t n, float factor);
  // Adds x * factor to `out`.
  void (*add_scaled)(float* out, const float* x, size_t n, float factor);
  // `scale_elementwise` stores x[i] * factors[i] in out[i], and `add_scaled_elementwise` adds it to out[i].
  void (*scale_elementwise)(float* out, const float* x, size_t n, const float* factors);
  void (*add_scaled_elementwise)(float* out, const float* x, size_t n, const float* factors);
};

VELT_BUILDS(optimizer_kernels, optimizer_table);

}  // namespace velt
