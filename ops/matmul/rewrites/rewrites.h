// Fusions and other rewrites of matrix products. Each has a check, which changes nothing, and the rewrite itself, which
// may still return false without changing anything. Dead operations are removed later.
#pragma once

#include "ops/matmul/matmul_op.h"

namespace velt::graph_compiler::op {

// Fuses a cast of the result to fp32.
bool matmul_output_cast_fusable(const matmul& op);
bool do_fold_output_copy(matmul& op);

// Fuses two products with the same left operand.
bool matmul_has_input_siblings(const matmul& op);
bool do_fuse_input_mutual_matmul(matmul& op);

// Reads 16-bit constants directly, instead of a copy that is converted to fp32 for this product. Only if the graph
// should be small.
bool matmul_widened_weights_fusable(const matmul& op);
bool do_skip_widening(matmul& op);

// Keeps quantized weights in graphs that should be small, and dequantizes them in the layout that the product reads.
bool matmul_dequantize_repack_fusable(const matmul& op);
bool do_dequantize_weights_repack(matmul& op);

// Keeps quantized weights in graphs of some models, and dequantizes them inside of the product.
bool matmul_affine_quantize_weight_fusable(const matmul& op);
bool do_use_affine_quantize_weight(matmul& op);

// Packs 4-bit codes and 3-bit indices for the VXA of devices, without dequantizing them.
bool matmul_dequant_matvec_fusable(const matmul& op);
bool do_fuse_dequant_matvec(matmul& op);
bool matmul_block_depalettize_fusable(const matmul& op);
bool do_fuse_block_depalettize_matvec(matmul& op);

// Quantizes constant weights to 4 bits for the VXA of devices.
bool matmul_int4_matvec_fusable(const matmul& op);
bool do_use_int4_matvec(matmul& op);

// Merges all batch items into the rows of one matrix if the weights have only two dimensions.
bool matmul_collapse_fusable(const matmul& op);
bool do_collapse_matmul_batch(matmul& op);

// Reads repeated matrices only once, such as keys and values that several heads share.
bool matmul_repeated_matrices_fusable(const matmul& op);
bool do_share_repeated_matrices(matmul& op);

// Stores wide constant weights in groups of columns.
bool matmul_large_n_repack_fusable(const matmul& op);
bool do_large_n_repack(matmul& op);

// Transposes computed weights once, if several products read them transposed.
bool matmul_transposed_weights_shared(const matmul& op);
bool do_share_transposed_weights(matmul& op);

// Reads operands in place that are only permuted for this product.
bool matmul_permute_to_strided_fusable(const matmul& op);
bool do_fold_permute_into_strided_matmul(matmul& op);

// Fuses an addition of one value per column as bias.
bool matmul_bias_add_fusable(const matmul& op);
bool do_fold_bias_add(matmul& op);

// Fuses such an addition if the bias has one dimension. Call this before a product gets a special kernel: these kernels
// only support such a bias, and the fusion above skips them.
void fold_vector_bias(matmul& op);

// Returns a constant of at least `bytes` bytes for packed weights that devices read. It is named after `source` and the
// product, and has the shape of the K x N weights, except for the last size.
std::unique_ptr<TensorConstant> make_packed_constant(const matmul& op, const Tensor& source, uint64_t bytes);
int32_t get_vxa_generation(const matmul& op);             // 0: the target has no VXA
bool grouped_int4_input_type_supported(const matmul& op);

}  // namespace velt::graph_compiler::op
