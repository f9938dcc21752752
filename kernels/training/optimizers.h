// One step of an optimizer over fp32 arrays of `n` elements, and what bounds gradients. Accumulators that a record
// leaves out are not touched. Nothing is kept between calls.
#pragma once

#include "foundation/kernel_builds.h"

#include <velt/training.h>

#include <cstddef>

namespace velt {

// 0; -1, with a message and nothing written, for a value of the record that is out of range.
int sgd_step(const optimizer_sgd_fields& fields, size_t n, float* parameters, const float* gradients);
int sgd_momentum_step(const optimizer_sgd_fields& fields, size_t n, float* parameters, const float* gradients,
                      float* velocity);
int adam_step(const optimizer_adam_fields& fields, bool decoupled, bool amsgrad, size_t n, float* parameters,
              const float* gradients, float* first_moment, float* second_moment, float* maximum_second_moment);
int rmsprop_step(const optimizer_rmsprop_fields& fields, size_t n, float* parameters, const float* gradients,
                 float* mean_square, float* mean_gradient, float* momentum_buffer);

// The loops behind them: ranges are checked already. `state` is the parameters, then the accumulators.
struct adam_factors { float step; bool decoupled, amsgrad; };
adam_factors make_adam_factors(const optimizer_adam_fields& fields, bool decoupled, bool amsgrad);
struct optimizer_kernels {
  void (*sgd)(const optimizer_sgd_fields&, size_t n, const float* gradients, float* const* state);
  void (*sgd_momentum)(const optimizer_sgd_fields&, size_t n, const float* gradients, float* const* state);
  void (*adam)(const optimizer_adam_fields&, const adam_factors&, size_t n, const float* gradients,
               float* const* state);
  void (*rmsprop)(const optimizer_rmsprop_fields&, size_t n, const float* gradients, float* const* state);

  float (*sum_squares)(const float* x, size_t n);
  void (*clamp)(float* out, const float* x, size_t n, float low, float high);       // a NaN bound bounds nothing
  void (*scale)(float* out, const float* x, size_t n, float factor);
  void (*add_scaled)(float* out, const float* x, size_t n, float factor);           // to what is there
};

namespace sse { extern const optimizer_kernels optimizer_table; }
namespace avx { extern const optimizer_kernels optimizer_table; }
namespace avx512 { extern const optimizer_kernels optimizer_table; }
inline constexpr builds optimizer_table{sse::optimizer_table, avx::optimizer_table, avx512::optimizer_table};

}  // namespace velt
