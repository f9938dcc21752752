// What products of a matrix with one row or a few are compiled for. A back end decides the types that operands are
// computed in, how far the lines of weights are padded, and the workspace that a graph reserves. Here all of them
// compute through `fully_connected`, which reads operands as they are and needs no workspace.
#pragma once

#include "ops/matmul/back_end.h"

#include <velt/types.h>

#include <cstdint>

namespace velt {

product_back_end matvec_back_end_of(uint32_t kernel);     // not of the generic ones

struct matvec_types {
  VELTDataType vector = 0, matrix = 0, output = 0;
  VELTDataType bias = 0;                       // 0: none
  VELTDataType compute = 0;                    // 0: follows from the others
};
VELTDataType matvec_compute_type(const matvec_types& types);

// The type that each operand is computed in, and the bytes that its lines are padded to.
struct matvec_operand_config { StorageInfo vector, matrix, output, bias; };
matvec_operand_config matvec_type_config(const matvec_types& types, product_back_end back_end);

struct matvec_sizes {
  uint64_t rows = 1, n = 0, k = 0;
  bool row_major = false;                      // the matrix is [N, K], else [K, N]
};
uint64_t matvec_scratch_size(const matvec_sizes& sizes, const matvec_types& types, product_back_end back_end);

}  // namespace velt
