// Who computes a matrix product: this processor, or hardware that models are compiled for. Shared by the operations
// that end in one.
#pragma once

#include "foundation/striped_storage.h"
#include "graph/compiler/operation.h"
#include "ops/matmul/devices/gemm.h"
#include "ops/matmul/records.h"

namespace velt {

// The kernels of each, for known sizes, for sizes known at run time, and the latter with dimensions in any order.
struct product_kernels { uint32_t fixed, dynamic, strided_dynamic; };
inline constexpr product_kernels kernels_of_product[] = {
    {KERNEL_MATMUL_INTEL64, KERNEL_MATMUL_INTEL64_DYNAMIC, KERNEL_EINSUM_STRIDED_MATMUL_INTEL64_DYNAMIC},
    {KERNEL_MATMUL_NEON, KERNEL_MATMUL_NEON_DYNAMIC, KERNEL_EINSUM_STRIDED_MATMUL_NEON_DYNAMIC},
    {KERNEL_MATMUL_VXA1, KERNEL_MATMUL_VXA1_DYNAMIC, KERNEL_EINSUM_STRIDED_MATMUL_VXA1_DYNAMIC},
    {KERNEL_MATMUL_VXA2, KERNEL_MATMUL_VXA2_DYNAMIC, KERNEL_EINSUM_STRIDED_MATMUL_VXA2_DYNAMIC},
    {KERNEL_MATMUL_VXA3, KERNEL_MATMUL_VXA3_DYNAMIC, KERNEL_EINSUM_STRIDED_MATMUL_VXA3_DYNAMIC},
    {KERNEL_MATMUL_SME2, KERNEL_MATMUL_SME2_DYNAMIC, KERNEL_EINSUM_STRIDED_MATMUL_SME2_DYNAMIC}};

struct product_types { VELTDataType out = 0, bias = 0; };

// The bytes of workspace that a back end asks for, which stand in the serialized graph. The storage of both operands
// is that of the tensors; row strides of the record hold over it.
uint64_t product_scratch_size(product_back_end back_end, int32_t target, const velt_graph_matmul_params& params,
                              StorageInfo right, StorageInfo left, const product_types& types);
// The same for operands whose sizes are known when the graph runs.
uint64_t product_scratch_size(product_back_end back_end, const velt_graph_matmul_params& params, const view& out,
                              const view& right, const view& left, VELTDataType bias = 0);

// The same for any product; `query` needs no `workspace_size`.
uint64_t gemm_workspace_size(product_back_end back_end, gemm_arguments query);

namespace graph_compiler {

product_back_end choose_back_end(const Operation& op, TargetUnit unit);

// For a product of "input0" (M x K) and "input1" (K x N). `fills_unit`: it is large enough for a VXA.
SupportedUnits units_for_product(const Operation& op, int64_t m, int64_t n, int64_t k, bool fills_unit);

// The type that an operation computes in: that of its result, unless it says another.
VELTDataType computed_type(const Operation& op);

// The record of "output" = "input0" x "input1", with known sizes.
velt_graph_matmul_params matmul_make_params(const Operation& op, const product_dims& dims);

// Binds "scratch"; 0 bytes: nothing, a negative number: known when it runs.
inline constexpr int64_t scratch_at_run_time = std::numeric_limits<int64_t>::min();
void bind_scratch(Operation& op, int64_t bytes);
// The bytes of such a product, with any sizes.
int64_t scratch_size_of(const Operation& op, TargetUnit unit, const product_dims& dims);

// Puts the transposed matrix in the place of a constant input. Its rows are packed, unless they have a stride.
void turn_constant(Operation& op, std::string_view input, int64_t row_stride = 0);

}  // namespace graph_compiler
}  // namespace velt
