// Back ends of matrix products. A back end is the hardware that computes them: this processor, or other hardware that
// models are compiled for. All operations that compute matrix products share these functions.
#pragma once

#include "foundation/striped_storage.h"
#include "graph/compiler/operation.h"
#include "ops/matmul/devices/gemm.h"
#include "ops/matmul/records.h"

namespace velt {

// The ids of the kernels with which a back end computes matrix products: for static sizes, for dynamic sizes, and
// (`strided`) for dynamic sizes with operand dimensions in any order.
struct product_kernel_ids { uint32_t static_sizes, dynamic_sizes, strided; };
// Has a row for each `product_back_end`, in the order of this enum.
inline constexpr product_kernel_ids product_kernel_table[] = {
    {KERNEL_MATMUL_INTEL64, KERNEL_MATMUL_INTEL64_DYNAMIC, KERNEL_EINSUM_STRIDED_MATMUL_INTEL64_DYNAMIC},
    {KERNEL_MATMUL_NEON, KERNEL_MATMUL_NEON_DYNAMIC, KERNEL_EINSUM_STRIDED_MATMUL_NEON_DYNAMIC},
    {KERNEL_MATMUL_VXA1, KERNEL_MATMUL_VXA1_DYNAMIC, KERNEL_EINSUM_STRIDED_MATMUL_VXA1_DYNAMIC},
    {KERNEL_MATMUL_VXA2, KERNEL_MATMUL_VXA2_DYNAMIC, KERNEL_EINSUM_STRIDED_MATMUL_VXA2_DYNAMIC},
    {KERNEL_MATMUL_VXA3, KERNEL_MATMUL_VXA3_DYNAMIC, KERNEL_EINSUM_STRIDED_MATMUL_VXA3_DYNAMIC},
    {KERNEL_MATMUL_SME2, KERNEL_MATMUL_SME2_DYNAMIC, KERNEL_EINSUM_STRIDED_MATMUL_SME2_DYNAMIC}};

struct product_types { VELTDataType out = 0, bias = 0; };       // `bias` is 0 if there is no bias

// Returns the size in bytes of the workspace for a matrix product on a back end, as the serialized graph stores it. The
// row strides in `params`, unless they are 0, take precedence over those of `right` and `left`.
uint64_t product_scratch_size(product_back_end back_end, int32_t target, const velt_graph_matmul_params& params,
                              StorageInfo right, StorageInfo left, const product_types& types);
// Returns the size in bytes of the workspace for a matrix product at run time, from the current shapes of the operands.
uint64_t product_scratch_size(product_back_end back_end, const velt_graph_matmul_params& params, const view& out,
                              const view& right, const view& left, VELTDataType bias = 0);

// Returns the size in bytes of the workspace for a matrix product with these arguments. `args.workspace_size` may be
// null.
uint64_t gemm_workspace_size(product_back_end back_end, gemm_arguments args);

namespace graph_compiler {

product_back_end choose_back_end(const Operation& op, TargetUnit unit);

// Returns the hardware units of the target that can multiply "input0" (M x K) by "input1" (K x N). `is_large_enough`
// means that the product is large enough for a matrix accelerator (VXA).
SupportedUnits supported_units_for_product(const Operation& op, int64_t m, int64_t n, int64_t k, bool is_large_enough);

// Returns the type that an operation computes in: `op.compute_type` or, if it is 0, the type of the output.
VELTDataType resolve_compute_type(const Operation& op);

// Returns the serialized parameters of the matrix product "output" = "input0" x "input1" with static sizes.
velt_graph_matmul_params matmul_make_params(const Operation& op, const product_dims& dims);

// Sets the size of the output "scratch". Creates this tensor if it is missing and `bytes` isn't 0. A negative size
// means that the size is only known at run time.
inline constexpr int64_t dynamic_scratch_size = std::numeric_limits<int64_t>::min();
void create_or_resize_scratch(Operation& op, int64_t bytes);
// Returns the size in bytes of the scratch tensor of a matrix product, or `dynamic_scratch_size` if an operand has
// dynamic sizes.
int64_t operation_scratch_size(const Operation& op, TargetUnit unit, const product_dims& dims);

// Replaces a constant input by its transposed matrix. If `row_stride` is 0, the new rows are contiguous.
void transpose_constant_input(Operation& op, std::string_view input_name, int64_t row_stride = 0);

}  // namespace graph_compiler
}  // namespace velt
