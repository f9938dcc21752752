// Declares the table of normalization kernels, and their arguments.
#pragma once

#include "foundation/kernel_builds.h"

#include <velt/types.h>

#include <cmath>
#include <cstddef>
#include <cstdint>

namespace velt {

// An operand of a run: either a value for each element, or a single value for all elements.
struct normalization_operand {
  const void* data = nullptr;
  bool is_broadcast = true;
  ptrdiff_t run_stride = 0;                    // stride from the operand of one run to that of the next, in elements
};

// Arguments for computing out = ((x - mean) * inv_std) * gamma + beta + addend, for several runs with a constant
// stride, such as the channels of an image. Every step is rounded to fp32. fp16 kernels also round (x - mean) * inv_std
// to fp16 before they multiply it by gamma.
struct normalize_runs_args {
  void* out = nullptr;
  const void* x = nullptr;
  normalization_operand mean, inv_std;         // `inv_std` is 1 / standard deviation
  normalization_operand gamma, beta, addend;
  float upper_bound = 0;                       // clamps results to [0, upper_bound]; 0: doesn't clamp
  size_t run_count = 1;
  ptrdiff_t out_stride = 0, x_stride = 0;      // stride of the runs, in elements
  void* x_hat = nullptr;               // if not null, receives (x - mean) * inv_std, in the type of `out`
  ptrdiff_t x_hat_stride = 0;
};
using normalize_runs_kernel = void (*)(const normalize_runs_args& runs, size_t n);

// Computes the statistics of a group from sums: the mean, the variance, and `inv_std`, which is 1 / sqrt(variance +
// epsilon) or 1 / (sqrt(variance) + epsilon).
struct group_statistics {
  float mean_weight = 1, variance_weight = 1;  // 1 / n for groups of n elements; variance_weight can also be 1 / (n -
                                               // 1)
  float epsilon = 0;
  bool adds_epsilon_to_deviation = false;

  float mean_from_sum(float sum) const { return sum * mean_weight; }
  float variance_from_squares(float squares) const { return squares * variance_weight; }
  float inv_std_from_variance(float variance) const {
    return 1 / (adds_epsilon_to_deviation ? std::sqrt(variance) + epsilon : std::sqrt(variance + epsilon));
  }
};

// Arguments for normalizing contiguous rows. Each row is a group. Clamping is the only supported activation.
struct normalize_rows_args {
  void* out = nullptr;
  const void* x = nullptr;
  ptrdiff_t out_stride = 0, x_stride = 0;      // stride of the rows, in elements
  size_t rows = 0, n = 0;
  normalization_operand gamma, beta;
  group_statistics statistics;
  bool is_streaming = false;                   // whether to use non-temporal stores if rows are aligned to cache lines
  float upper_bound = 0;                       // clamps results to [0, upper_bound]; 0: doesn't clamp
};

// Settings for computing the inverse norm of a row from the sum of the squares of its elements:
// - with `rounds_each_step`: 1 / sqrt((sum * inverse_count + epsilon) + root_epsilon), where each step is rounded
// - otherwise: numerator / sqrt(sum), or NaN if the sum is infinite
struct inverse_norm_settings {
  bool rounds_each_step = false;
  float inverse_count = 1, epsilon = 0, root_epsilon = 0, numerator = 1;
};

// Arguments for computing out = x * inverse_norm * scale, with one inverse norm for each row. If `norm_before_scale` is
// false, x is multiplied by the scale first. A single scale is then multiplied by the inverse norm before x. bf16
// values are rounded after each step.
struct scale_rows_args {
  void* out = nullptr;
  const void* x = nullptr;
  ptrdiff_t out_stride = 0, x_stride = 0;      // stride of the rows, in elements
  size_t rows = 0, n = 0;
  normalization_operand scale;
  const float* inverse_norms = nullptr;        // kernels may read up to the next multiple of 16 elements
  bool norm_before_scale = false;
};

// Kernels for elements of one type.
struct element_kernels {
  // Adds the sum of each row to sums[row]. If `means` isn't null, adds the sum of squared distances from means[row]
  // instead.
  void (*sum_rows)(float* sums, const void* x, size_t n, size_t rows, ptrdiff_t stride, const float* means);
  // Adds the elements of each column c to sums[c], row by row. If `means` isn't null, adds the squared distances from
  // means[c] instead. `stride` is the stride of the rows in elements.
  void (*sum_columns)(float* sums, const void* x, size_t columns, size_t row_count, ptrdiff_t stride,
                      const float* means);

  void (*scale_rows)(const scale_rows_args& rows);
  void (*normalize_rows)(const normalize_rows_args& rows);             // null for bf16
  // Computes the local response normalization out = x * (sums * alpha * inverse_size + k) ^ -beta, where `sums` has
  // sums of squares. For 16-bit types, the power is rounded, too.
  void (*apply_local_response)(void* out, const void* x, const float* sums, size_t n, float alpha, float inverse_size,
                               float k, float beta);
};

// Gradients of normalizations of fp32 elements. dy is the gradient of the result before the activation, and x_hat the
// normalized input.
struct gradient_sums { float dy, dy_x_hat; };
struct input_delta_args {
  float* out = nullptr;
  const float *dy = nullptr, *x_hat = nullptr;
  normalization_operand gamma = {}, dy_sum = {}, dy_x_hat_sum = {}, inv_std_over_size = {}, addend = {};
};
struct gradient_kernels {
  // Returns the sums of dy * gamma and of dy * x_hat * gamma over n elements, where dy is the gradient of the result,
  // and x_hat the normalized input.
  gradient_sums (*sum_gradients)(const float* dy, const float* x_hat, const normalization_operand& gamma, size_t n);
  // For each of n elements, adds dy[i] to dy_sums[i], and dy[i] * x_hat[i] to dy_x_hat_sums[i]. dy is the gradient of
  // the result, and x_hat the normalized input.
  void (*accumulate_gradients)(float* dy_sums, float* dy_x_hat_sums, const float* dy, const float* x_hat, size_t n);
  // Computes the gradient of the input: out = ((dy * (gamma * group_size) - dy_sum) - x_hat * dy_x_hat_sum) *
  // inv_std_over_size + addend.
  void (*compute_input_delta)(const input_delta_args& args, float group_size, size_t n);
};

struct normalization_kernels {
  element_kernels fp32, fp16, bf16;
  normalize_runs_kernel normalize_fp32, normalize_fp16;  // statistics are fp32
  normalize_runs_kernel normalize_fp16_rounding_twice;   // rounds the result before and after adding the addend
  normalize_runs_kernel normalize_fp16_with_fp16_statistics;  // statistics are fp16, too
  // replaces sums of squares by inverse norms
  void (*compute_inverse_norms)(float* norms, size_t n, const inverse_norm_settings& settings);
  gradient_kernels gradients;
};

VELT_BUILDS(normalization_kernels, normalizations);

// Returns the kernels for elements of this type, or null if there are none.
inline const element_kernels* find_normalization_kernels(VELTDataType type) {
  const normalization_kernels& kernels = select_kernels_for_cpu(normalizations);
  switch (type) {
    case VELTDataTypeFloat32: return &kernels.fp32;
    case VELTDataTypeFloat16: return &kernels.fp16;
    case VELTDataTypeBFloat16: return &kernels.bf16;
    default: return nullptr;
  }
}

}  // namespace velt
