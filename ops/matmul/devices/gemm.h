// Matrix hardware that models are compiled for. These functions determine how operands are packed, how a product is
// split into blocks, and the size of the workspace, because tensor sizes in compiled graphs depend on them. They can't
// compute products on this processor: they log "Attempted to invoke ... kernel on unsupported hardware" and return -1.
#pragma once

#include "kernels/gemm/internal_gemm.h"

namespace velt {

// The layouts in which both operands of a matrix product are packed. Rows have `row_bytes` bytes, and blocks are padded
// to `alignment`. For SME2 (a matrix extension of processors), two rows of 16-bit operands are interleaved.
struct gemm_packing_layout {
  StorageInfo a, b;
};

// The size of the blocks that a matrix product is split into. `a_exceeds` and `b_exceeds` mean that the operand is too
// large to be read in place.
struct gemm_blocking {
  bool a_exceeds = false, b_exceeds = false;
  uint64_t m = 0, n = 0, k = 0;
};

struct gemm_problem {
  uint64_t m = 0, n = 0, k = 0;
  bool keep_a = false, keep_b = false;               // constant operand: packed in tiles when the model is compiled
  bool transpose_a = false, transpose_b = false;
  VELTDataType a = 0, b = 0, c = 0;
  VELTDataType accumulation = 0;                     // type of the accumulators
};

// The hardware that computes matrix products. The VXA is a matrix accelerator of some devices; messages call it "ZEK".
// `vxa3` stands for its third generation and all later ones.
enum class product_back_end : uint8_t { intel64, neon, vxa1, vxa2, vxa3, sme2 };

// Returns the layout of the packed operands for a generation of the VXA, a matrix accelerator.
gemm_packing_layout vxa_gemm_packing(product_back_end generation, const gemm_problem& problem);
// Returns the size of the blocks into which the VXA splits a matrix product.
gemm_blocking choose_vxa_gemm_blocking(product_back_end generation, const gemm_problem& problem,
                                       VELTDataType packed_type);
// Returns the layout of the packed operands for SME2, a matrix extension of processors.
gemm_packing_layout sme2_gemm_packing(VELTDataType a, VELTDataType b, uint64_t m, uint64_t n);

// Store the size of the workspace in `*workspace_size`, and return 0. If `workspace_size` is null, the caller wants to
// compute the product: log an error and return -1. Also return -1, without logging an error, for operands that the back
// end doesn't support: if the leading dimension is too short, or if elements or rows have no size.
int arm64_gemm_launcher(const gemm_arguments& arguments);
int vxa_gemm(product_back_end generation, const gemm_arguments& arguments);
int sme2_gemm(const gemm_arguments& arguments);

}  // namespace velt
