// The product with one list of arguments for this machine and for devices that models are merely compiled for.
#pragma once

#include "foundation/striped_storage.h"

#include <velt/compile.h>
#include <velt/types.h>

#include <cstddef>
#include <cstdint>

namespace velt {

// One matrix: its type, the distance of neighbouring lines in bytes, the bytes of an element as alignment, and an
// interleave of 1.
using gemm_operand = StorageInfo;

struct gemm_buffer {
  void* data = nullptr;
  uint64_t size = 0;                         // in bytes
};

// Matrices are column-major: element (i, j) of a plain operand lies at i + j * leading dimension, of a transposed
// one at j + i * leading dimension. C (m x n) = alpha * A (m x k) * B (k x n) + beta * C, then + bias in every column.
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
  uint64_t* workspace_size = nullptr;        // not null: only answer the size of the workspace
  gemm_buffer workspace = {};                // for callers that planned one; nothing is kept in it here
};

// Answers 0, or -1 with a message when a type is not fp32; then nothing is written, the size of the workspace
// included. Use `gemm` for other types.
int internal_gemm(const gemm_arguments&);

}  // namespace velt
