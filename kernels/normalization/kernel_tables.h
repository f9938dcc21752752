// The kernels of normalizations, in all builds.
#pragma once

#include "foundation/kernel_builds.h"

#include <velt/types.h>

#include <cmath>
#include <cstddef>
#include <cstdint>

namespace velt {

// What the elements of a run meet on their way: as many values as there are elements, or one for all.
struct normalization_operand {
  const void* data = nullptr;
  bool is_fixed = true;
  ptrdiff_t step = 0;                          // to what the next run meets
};

// out = ((x - mean) * inverse) * gamma + beta + addend, every step rounded, for runs at equal distances, such as the
// channels of images. What fp16 normalizes is rounded before gamma.
struct normalized_runs {
  void* out = nullptr;
  const void* x = nullptr;
  normalization_operand mean, inverse;         // of the deviation
  normalization_operand gamma, beta, addend;
  float most = 0;                              // of a result, which 0 bounds as well; 0: there are no bounds
  size_t runs = 1;
  ptrdiff_t out_step = 0, x_step = 0;          // from run to run
  void* normal = nullptr;                      // where (x - mean) * inverse is kept, too, in the type of the results
  ptrdiff_t normal_step = 0;
};
using store_normalized = void (*)(const normalized_runs& runs, size_t n);

// From the sums of a group to its mean and its variance, and from there to 1 / sqrt(variance + epsilon), or to
// 1 / (sqrt(variance) + epsilon).
struct group_statistics {
  float mean_share = 1, variance_share = 1;    // of one element
  float epsilon = 0;
  bool adds_epsilon_to_deviation = false;

  float mean(float sum) const { return sum * mean_share; }
  float variance(float squares) const { return squares * variance_share; }
  float inverse_deviation(float variance) const {
    return 1 / (adds_epsilon_to_deviation ? std::sqrt(variance) + epsilon : std::sqrt(variance + epsilon));
  }
};

// Whole rows, each a group of its own, that nothing more happens to but being bounded.
struct normalized_rows {
  void* out = nullptr;
  const void* x = nullptr;
  ptrdiff_t out_stride = 0, x_stride = 0;      // from row to row
  size_t rows = 0, n = 0;
  normalization_operand gamma, beta;
  group_statistics statistics;
  bool streams = false;                        // past the caches, where lines of memory allow it
  float most = 0;                              // of a result, which 0 bounds as well; 0: there are no bounds
};

// From the sum of a row's squares to the factor of its elements: 1 / sqrt((squares * share + epsilon) + root_epsilon),
// each step rounded, or root / sqrt(squares), which infinite sums make NaN.
struct squares_factor {
  bool rounds_each_step = false;
  float share = 1, epsilon = 0, root_epsilon = 0, root = 1;
};

// out = x * factor * scale, with a factor for each row. It comes first, or the scale, with which a single one is
// joined; bf16 rounds after each step.
struct scaled_rows {
  void* out = nullptr;
  const void* x = nullptr;
  ptrdiff_t out_stride = 0, x_stride = 0;      // from row to row
  size_t rows = 0, n = 0;
  normalization_operand scale;
  const float* factors = nullptr;              // with room up to a multiple of 16
  bool factor_first = false;
};

// For elements of one type.
struct element_kernels {
  // Adds the sum of each row, or that of the squares of its distances from its mean, if `means` aren't null.
  void (*add_rows)(float* sums, const void* x, size_t n, size_t rows, ptrdiff_t stride, const float* means);
  // The same for columns: sums[c] takes the elements of column c, line after line; `stride` elements lie between the
  // lines.
  void (*add_lines)(float* sums, const void* x, size_t columns, size_t lines, ptrdiff_t stride, const float* means);

  void (*scale)(const scaled_rows& rows);
  void (*normalize_rows)(const normalized_rows& rows);                 // null for bf16
  // out = x * (sums * alpha * share + k) ^ -beta; 16-bit types round the power too.
  void (*respond)(void* out, const void* x, const float* sums, size_t n, float alpha, float share, float k, float beta);
};

// Gradients of fp32 layers: g is that of the result before the activation, x the normalized input.
struct gradient_sums { float g, gx; };
struct input_delta_run {
  float* out;
  const float *g, *x;
  normalization_operand gamma, g_sum, gx_sum, factor, addend;
};
struct gradient_kernels {
  gradient_sums (*sum)(const float* g, const float* x, const normalization_operand& gamma, size_t n);  // with gamma
  void (*add_line)(float* g_sums, float* gx_sums, const float* g, const float* x, size_t n);     // element by element
  // out = ((g * (gamma * members) - g_sum) - x * gx_sum) * factor + addend
  void (*input_delta)(const input_delta_run& run, float members, size_t n);
};

struct normalization_kernels {
  element_kernels fp32, fp16, bf16;
  store_normalized store_fp32, store_fp16;     // statistics are fp32
  store_normalized store_fp16_in_steps;        // rounds before the addend, too
  store_normalized store_fp16_from_fp16;       // so are mean and inverse
  void (*find_factors)(float* squares, size_t n, const squares_factor& how);     // in their place
  gradient_kernels gradients;
};

VELT_BUILDS(normalization_kernels, normalizations);

// Null for types that have no kernels of their own.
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
