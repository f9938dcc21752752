// The matrix product for operations of models that can also be compiled for other devices. One struct has all
// arguments.
#pragma once

#include "foundation/striped_storage.h"

#include <velt/compile.h>
#include <velt/types.h>

#include <cstddef>
#include <cstdint>

namespace velt {

// The type and layout of a matrix: its element type, its leading dimension in bytes (row_bytes), the element size as
// alignment, and an interleave of 1.
using gemm_operand = StorageInfo;

struct gemm_buffer {
  void* data = nullptr;
  uint64_t size = 0;                         // in bytes
};

// The arguments of C = alpha * A * B + beta * C + bias. A is m x k, B is k x n, and C is m x n. The bias has m values,
// which are added to each column. Matrices are column-major: element (i, j) is at i + j * leading dimension. If an
// operand is transposed, element (i, j) is at j + i * leading dimension.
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
  gemm_buffer bias_data = {};                // no bias if the size is 0
  bool allows_fp16_sums = false;             // allows back ends to sum the products of fp16 matrices in fp16
  uint64_t* workspace_size = nullptr;        // if not null, only the size of the workspace in bytes is stored there
  gemm_buffer workspace = {};                // buffer of workspace_size bytes; internal_gemm doesn't use it
};

// Computes the matrix product. If workspace_size isn't null, only stores the size of the workspace there. Returns 0 on
// success. If an element type isn't fp32, logs an error, writes nothing, and returns -1: use `gemm` for other types.
int internal_gemm(const gemm_arguments&);

}  // namespace velt
