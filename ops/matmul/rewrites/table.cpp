/*
 * Collects the rewrites of matrix products in one constant table and hands it out as a read-only
 * view.
 */
#include "ops/matmul/rewrites/rewrites.h"

namespace velt::graph_compiler::op {
namespace {

// Call the second function of a pair only right after its check has returned true:
// `do_fuse_input_mutual_matmul`, for one, dereferences the sibling it finds without testing for
// null.
constexpr matmul_rewrite rewrites[] = {
    {matmul_output_cast_fusable, do_fold_output_copy},
    {matmul_has_input_siblings, do_fuse_input_mutual_matmul},
    {matmul_dequantize_repack_fusable, do_dequantize_weights_repack},
    {matmul_int4_matvec_fusable, do_use_int4_matvec},
    {matmul_dequant_matvec_fusable, do_fuse_dequant_matvec},
    {matmul_block_depalettize_fusable, do_fuse_block_depalettize_matvec},
    {matmul_collapse_fusable, do_collapse_matmul_batch},
    {matmul_large_n_repack_fusable, do_large_n_repack},
    {matmul_transposed_weights_shared, do_share_transposed_weights},
    {matmul_affine_quantize_weight_fusable, do_use_affine_quantize_weight},
    {matmul_permute_to_strided_fusable, do_fold_permute_into_strided_matmul},
    {matmul_bias_add_fusable, do_fold_bias_add},
};

}  // namespace

// The span stays valid because the array has static storage.
std::span<const matmul_rewrite> matmul_rewrites() { return rewrites; }

}  // namespace velt::graph_compiler::op
