// The matrix hardware that models are compiled for. None of it computes here: a call that asks for a product sends
// "Attempted to invoke ... kernel on unsupported hardware" and answers -1. What they do answer is how operands are
// packed, how a problem is cut, and the size of the workspace: these decide tensor sizes in compiled graphs.
#pragma once

#include "kernels/gemm/internal_gemm.h"

namespace velt {

// How both operands are packed: lines of `row_bytes`, blocks rounded up to `alignment`, and 2 interleaved lines for
// 16-bit operands of SME2.
struct gemm_packing_layout {
  StorageInfo a, b;
};

// The blocks that a problem is cut into, and which operands are too large to stay as they are.
struct gemm_blocking {
  bool a_exceeds = false, b_exceeds = false;
  uint64_t m = 0, n = 0, k = 0;
};

struct gemm_problem {
  uint64_t m = 0, n = 0, k = 0;
  bool keep_a = false, keep_b = false;               // the operand is used in its tile layout as it is
  bool transpose_a = false, transpose_b = false;
  VELTDataType a = 0, b = 0, c = 0;
  VELTDataType accumulation = 0;                     // the type of the sums
};

// Who computes a product. Messages call the VXA ZEK; its later generations count as the third.
enum class product_back_end : uint8_t { intel64, neon, vxa1, vxa2, vxa3, sme2 };

// For the generations of the VXA.
gemm_packing_layout vxa_gemm_packing(product_back_end generation, const gemm_problem& problem);
gemm_blocking vxa_gemm_layout(product_back_end generation, const gemm_problem& problem, VELTDataType packed_type);
gemm_packing_layout sme2_gemm_packing(VELTDataType a, VELTDataType b, uint64_t m, uint64_t n);

// Size queries with the arguments of `internal_gemm`. -1 without a message for operands that the back end does not
// take: a leading dimension that is shorter than what it must hold, or an element or line without a size.
int arm64_gemm_launcher(const gemm_arguments& arguments);
int vxa_gemm(product_back_end generation, const gemm_arguments& arguments);
int sme2_gemm(const gemm_arguments& arguments);

}  // namespace velt
