// One step of an optimizer over fp32 arrays of `n` elements, and what bounds gradients.
#pragma once

#include "foundation/kernel_builds.h"

#include <velt/training.h>

#include <cstddef>
#include <cstdint>
#include <variant>

namespace velt {

// What the codes mean. With clipping, the fields are those of the longer records.
enum class optimizer_family : uint8_t { sgd, adam, rmsprop };
struct optimizer_function {
  VELTOptimizerFunction code;
  optimizer_family family;
  bool decoupled = false, amsgrad = false;       // of Adam: its weight decay, and the maximum of its second moment
  bool clips = false;
};
inline constexpr optimizer_function optimizer_functions[] = {
    {VELTOptimizerFunctionSGD, optimizer_family::sgd},
    {VELTOptimizerFunctionAdam, optimizer_family::adam},
    {VELTOptimizerFunctionRMSProp, optimizer_family::rmsprop},
    {VELTOptimizerFunctionAdamW, optimizer_family::adam, true},
    {VELTOptimizerFunctionAdamAMSGrad, optimizer_family::adam, false, true},
    {VELTOptimizerFunctionAdamWAMSGrad, optimizer_family::adam, true, true},
    {VELTOptimizerFunctionSGDWithClipping, optimizer_family::sgd, false, false, true},
    {VELTOptimizerFunctionAdamWithClipping, optimizer_family::adam, false, false, true},
    {VELTOptimizerFunctionRMSPropWithClipping, optimizer_family::rmsprop, false, false, true},
    {VELTOptimizerFunctionAdamWWithClipping, optimizer_family::adam, true, false, true},
    {VELTOptimizerFunctionAdamAMSGradWithClipping, optimizer_family::adam, false, true, true},
    {VELTOptimizerFunctionAdamWAMSGradWithClipping, optimizer_family::adam, true, true, true}};

// Null for a code that names no function.
constexpr const optimizer_function* find_optimizer_function(VELTOptimizerFunction code) {
  for (const optimizer_function& row : optimizer_functions)
    if (row.code == code) return &row;
  return nullptr;
}

struct adam_factors { float step; bool decoupled, amsgrad; };

// An optimizer with the fields of its plain record.
class optimizer_rule {
 public:
  optimizer_rule(const optimizer_function& function, const void* fields);

  const optimizer_function& function() const { return function_; }
  size_t accumulators() const;                   // arrays that it keeps beside the parameters
  template <class Fields> Fields& fields() { return std::get<Fields>(fields_); }
  float& gradient_scale();

  int prepare();                                 // before the first step. -1 after a message: a field is out of range
  // `state`: the parameters, then the accumulators.
  void operator()(size_t n, const float* gradients, float* const* state) const;

 private:
  const optimizer_function& function_;
  std::variant<optimizer_sgd_fields, optimizer_adam_fields, optimizer_rmsprop_fields> fields_;
  adam_factors factors_{};
};

// The loops behind it.
struct optimizer_kernels {
  void (*sgd_step)(const optimizer_sgd_fields&, size_t n, const float* gradients, float* const* state);
  void (*sgd_momentum_step)(const optimizer_sgd_fields&, size_t n, const float* gradients, float* const* state);
  void (*adam_step)(const optimizer_adam_fields&, const adam_factors&, size_t n, const float* gradients,
                    float* const* state);
  void (*rmsprop_step)(const optimizer_rmsprop_fields&, size_t n, const float* gradients, float* const* state);

  // The sum for each of `rows` rows of n elements, which begin `distance` elements apart.
  void (*sum_squares)(float* sums, const float* x, size_t n, size_t rows, ptrdiff_t distance);
  // To a sum for each column, line by line. What lies in the seven places behind the sums is lost.
  void (*add_squares)(double* sums, const float* x, size_t columns, size_t lines, ptrdiff_t stride);
  void (*take_roots)(float* out, const double* sums, size_t n);         // reads seven places behind the sums
  void (*clamp)(float* out, const float* x, size_t n, float low, float high);       // a NaN bound bounds nothing
  void (*scale)(float* out, const float* x, size_t n, float factor);
  void (*add_scaled)(float* out, const float* x, size_t n, float factor);           // to what is there
  void (*scale_each)(float* out, const float* x, size_t n, const float* factors);   // the same two, with a factor for
  void (*add_scaled_each)(float* out, const float* x, size_t n, const float* factors);        // each element
};

VELT_BUILDS(optimizer_kernels, optimizer_table);

}  // namespace velt
