// Kernels of normalizations, for all instruction sets.
#pragma once

#include "foundation/kernel_builds.h"

#include <velt/types.h>

#include <cmath>
#include <cstddef>
#include <cstdint>

namespace velt {

// An operand of a run: one value for each element, or one that is broadcast to all.
struct normalization_operand {
  const void* data = nullptr;
  bool is_broadcast = true;
  ptrdiff_t run_stride = 0;                    // to the operand of the next run
};

// out = ((x - mean) * inverse) * gamma + beta + addend, for runs with a constant stride, such as the channels of an
// image. Every step is rounded. If the operands are fp16, the normalized value is rounded to fp16 before it is
// multiplied by gamma.
struct normalized_runs {
  void* out = nullptr;
  const void* x = nullptr;
  normalization_operand mean, inverse;         // inverse: 1 / deviation
  normalization_operand gamma, beta, addend;
  float upper_bound = 0;                       // clamps results to [0, upper_bound]; 0: no clamping
  size_t run_count = 1;
  ptrdiff_t out_stride = 0, x_stride = 0;      // between runs
  void* x_hat = nullptr;                       // if not null, stores (x - mean) * inverse, in the type of `out`
  ptrdiff_t x_hat_stride = 0;
};
using normalize_runs_kernel = void (*)(const normalized_runs& runs, size_t n);

// Computes the mean and the variance of a group from its sums, and from the variance 1 / sqrt(variance + epsilon) or 1
// / (sqrt(variance) + epsilon).
struct group_statistics {
  float mean_weight = 1, variance_weight = 1;  // 1 / n or 1 / (n - 1)
  float epsilon = 0;
  bool adds_epsilon_to_deviation = false;

  float mean(float sum) const { return sum * mean_weight; }
  float variance(float squares) const { return squares * variance_weight; }
  float inverse_deviation(float variance) const {
    return 1 / (adds_epsilon_to_deviation ? std::sqrt(variance) + epsilon : std::sqrt(variance + epsilon));
  }
};

// Contiguous rows, each of which is a group, with clamping as the only activation.
struct normalized_rows {
  void* out = nullptr;
  const void* x = nullptr;
  ptrdiff_t out_stride = 0, x_stride = 0;      // between rows
  size_t rows = 0, n = 0;
  normalization_operand gamma, beta;
  group_statistics statistics;
  bool is_streaming = false;                   // uses non-temporal stores if rows are aligned to cache lines
  float upper_bound = 0;                       // clamps results to [0, upper_bound]; 0: no clamping
};

// Computes the factor of a row's elements from the sum of their squares: either 1 / sqrt((sum * inverse_count +
// epsilon) + root_epsilon), with each step rounded, or numerator / sqrt(sum), which is NaN for infinite sums.
struct squares_factor {
  bool rounds_each_step = false;
  float inverse_count = 1, epsilon = 0, root_epsilon = 0, numerator = 1;
};

// out = x * factor * scale, with a factor for each row. If `factor_first` is false, x is multiplied by the scale first
// or, if the scale is a single value, by its product with the factor. bf16 is rounded after each step.
struct scaled_rows {
  void* out = nullptr;
  const void* x = nullptr;
  ptrdiff_t out_stride = 0, x_stride = 0;      // between rows
  size_t rows = 0, n = 0;
  normalization_operand scale;
  const float* factors = nullptr;              // readable up to a multiple of 16
  bool factor_first = false;
};

// Kernels for one element type.
struct element_kernels {
  // Adds the sum of each row to sums[row] or, if `means` isn't null, the sum of the squared distances from its mean.
  void (*sum_rows)(float* sums, const void* x, size_t n, size_t rows, ptrdiff_t stride, const float* means);
  // Does the same for columns: adds the elements of column c to sums[c], row by row. `stride` is the distance between
  // rows in elements.
  void (*sum_columns)(float* sums, const void* x, size_t columns, size_t row_count, ptrdiff_t stride,
                      const float* means);

  void (*scale_rows)(const scaled_rows& rows);
  void (*normalize_rows)(const normalized_rows& rows);                 // null for bf16
  // out = x * (sums * alpha * inverse_size + k) ^ -beta. For 16-bit types, the power is rounded, too.
  void (*apply_local_response)(void* out, const void* x, const float* sums, size_t n, float alpha, float inverse_size,
                               float k, float beta);
};

// Gradients of fp32 layers. g is the gradient of the result before the activation, x the normalized input.
struct gradient_sums { float g, gx; };
struct input_delta_run {
  float* out;
  const float *g, *x;
  normalization_operand gamma, g_sum, gx_sum, factor, addend;
};
struct gradient_kernels {
  // Returns the sums of g * gamma and of g * x * gamma.
  gradient_sums (*sum_gradients)(const float* g, const float* x, const normalization_operand& gamma, size_t n);
  // Adds g and g * x to the sums, element by element.
  void (*accumulate_gradients)(float* g_sums, float* gx_sums, const float* g, const float* x, size_t n);
  // out = ((g * (gamma * members) - g_sum) - x * gx_sum) * factor + addend
  void (*compute_input_delta)(const input_delta_run& run, float members, size_t n);
};

struct normalization_kernels {
  element_kernels fp32, fp16, bf16;
  normalize_runs_kernel normalize_fp32, normalize_fp16;  // with fp32 statistics
  normalize_runs_kernel normalize_fp16_in_steps;         // rounds before adding the addend, too
  normalize_runs_kernel normalize_fp16_from_fp16;        // with fp16 statistics
  void (*compute_factors)(float* squares, size_t n, const squares_factor& how);  // overwrites `squares`
  gradient_kernels gradients;
};

VELT_BUILDS(normalization_kernels, normalizations);

// Returns null for types without kernels.
inline const element_kernels* find_element_kernels(VELTDataType type) {
  const normalization_kernels& kernels = for_this_processor(normalizations);
  switch (type) {
    case VELTDataTypeFloat32: return &kernels.fp32;
    case VELTDataTypeFloat16: return &kernels.fp16;
    case VELTDataTypeBFloat16: return &kernels.bf16;
    default: return nullptr;
  }
}

}  // namespace velt
