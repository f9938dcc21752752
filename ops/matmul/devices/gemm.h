// Matrix hardware that models are compiled for. On this processor, these functions don't compute products: they log
// "Attempted to invoke ... kernel on unsupported hardware" and return -1. But they return how operands are packed, how
// a product is split into blocks, and the size of the workspace, which determine tensor sizes in compiled graphs.
#pragma once

#include "kernels/gemm/internal_gemm.h"

namespace velt {

// The layout of both packed operands: rows of `row_bytes`, and blocks that are padded to `alignment`. For SME2, 2 rows
// of 16-bit operands are interleaved.
struct gemm_packing_layout {
  StorageInfo a, b;
};

// The size of the blocks that a product is split into, and whether operands are too large to be kept in place.
struct gemm_blocking {
  bool a_exceeds = false, b_exceeds = false;
  uint64_t m = 0, n = 0, k = 0;
};

struct gemm_problem {
  uint64_t m = 0, n = 0, k = 0;
  bool keep_a = false, keep_b = false;               // the operand is already packed in tiles
  bool transpose_a = false, transpose_b = false;
  VELTDataType a = 0, b = 0, c = 0;
  VELTDataType accumulation = 0;                     // type of the sums
};

// Hardware for matrix products. In messages, the VXA is called ZEK. All generations of the VXA after the third count as
// the third.
enum class product_back_end : uint8_t { intel64, neon, vxa1, vxa2, vxa3, sme2 };

// For a generation of the VXA, and for SME2.
gemm_packing_layout vxa_gemm_packing(product_back_end generation, const gemm_problem& problem);
gemm_blocking vxa_gemm_layout(product_back_end generation, const gemm_problem& problem, VELTDataType packed_type);
gemm_packing_layout sme2_gemm_packing(VELTDataType a, VELTDataType b, uint64_t m, uint64_t n);

// Return the workspace size for the arguments of `internal_gemm`. Return -1 without logging an error for operands that
// the back end doesn't support: if the leading dimension is too short, or if elements or rows have no size.
int arm64_gemm_launcher(const gemm_arguments& arguments);
int vxa_gemm(product_back_end generation, const gemm_arguments& arguments);
int sme2_gemm(const gemm_arguments& arguments);

}  // namespace velt
