// Matrix-vector products on the hardware that models are compiled for. The back end determines the types that operands
// are converted to, the padding of weight rows, and the size of the workspace that a graph reserves. On this processor,
// all back ends call `fully_connected`, which reads the operands in place and needs no workspace.
#pragma once

#include "ops/matmul/back_end.h"

#include <velt/types.h>

#include <cstdint>

namespace velt {

product_back_end matvec_back_end(uint32_t kernel_id);     // not for generic kernels, which have no back end

struct matvec_types {
  VELTDataType vector = 0, matrix = 0, output = 0;
  VELTDataType bias = 0;                       // 0: there is no bias
  VELTDataType compute = 0;                    // 0: `matvec_compute_type` derives it from the other types
};
VELTDataType matvec_compute_type(const matvec_types& types);

// The type that a back end converts each operand to, and the alignment of the operand's rows in bytes.
struct matvec_operand_config { StorageInfo vector, matrix, output, bias; };
matvec_operand_config matvec_type_config(const matvec_types& types, product_back_end back_end);

struct matvec_sizes {
  uint64_t rows = 1, n = 0, k = 0;
  bool row_major = false;                      // the matrix is [N, K], otherwise [K, N]
};
uint64_t matvec_scratch_size(const matvec_sizes& sizes, const matvec_types& types, product_back_end back_end);

}  // namespace velt
