// The matrix product with one argument struct for this machine and for devices that models are only compiled for.
#pragma once

#include "foundation/striped_storage.h"

#include <velt/compile.h>
#include <velt/types.h>

#include <cstddef>
#include <cstdint>

namespace velt {

// One matrix: its element type, its leading dimension in bytes (row_bytes), the size of an element as alignment, and an
// interleave of 1.
using gemm_operand = StorageInfo;

struct gemm_buffer {
  void* data = nullptr;
  uint64_t size = 0;                         // in bytes
};

// C (m x n) = alpha * A (m x k) * B (k x n) + beta * C + bias, where the bias has m values, which are added to every
// column. Matrices are column-major: element (i, j) is at i + j * leading dimension, or at j + i * leading dimension if
// the operand is transposed.
struct gemm_arguments {
  VELTTargetSystem target = VELTTargetSystemLocal;
  bool transpose_a = false, transpose_b = false;
  uint64_t m = 0, n = 0, k = 0;
  float alpha = 1, beta = 0;
  gemm_operand a = {};
  gemm_buffer a_data = {};
  gemm_operand b = {};
  gemm_buffer b_data = {};
  VELTDataType c_type = 0;
  gemm_buffer c_data = {};
  uint64_t ldc = 0;                          // in elements
  VELTDataType bias_type = 0;
  gemm_buffer bias_data = {};                // a size of 0 means no bias
  uint32_t accumulation = 0;                 // 3 lets back ends sum 16-bit products in fp16
  uint64_t* workspace_size = nullptr;        // if not null: only stores the size of the workspace there, in bytes
  gemm_buffer workspace = {};                // from callers that planned one; internal_gemm doesn't use it
};

// Returns 0, or logs an error and returns -1 if a type isn't fp32; then nothing is written, not even the size of the
// workspace. Use `gemm` for other types.
int internal_gemm(const gemm_arguments&);

}  // namespace velt
