// Rewrites of matrix products. Each has two functions. The first one only checks whether the rewrite is possible. The
// second one applies it, or returns false if it has changed nothing. Dead operations are removed later.
#pragma once

#include "ops/matmul/matmul_op.h"

namespace velt::graph_compiler::op {

// If the result of the product is only cast to fp32, makes the product write fp32.
bool matmul_output_cast_fusable(const matmul& op);
bool do_fold_output_copy(matmul& op);

// Fuses two matrix products with the same left operand into one with concatenated weights.
bool matmul_has_input_siblings(const matmul& op);
bool do_fuse_input_mutual_matmul(matmul& op);

// Reads 16-bit constants directly if the model converts them to fp32 for this product. Only applies to graphs that
// should be small.
bool matmul_widened_weights_fusable(const matmul& op);
bool do_skip_widening(matmul& op);

// Keeps int8 weights in graphs that should be small. They are dequantized at run time, in the layout that the product
// reads.
bool matmul_dequantize_repack_fusable(const matmul& op);
bool do_dequantize_weights_repack(matmul& op);

// Keeps int8 weights in graphs that should be small, if the model is compiled with the predefined "Quorlin"
// optimizations. The product dequantizes the weights.
bool matmul_affine_quantize_weight_fusable(const matmul& op);
bool do_use_affine_quantize_weight(matmul& op);

// Packs the 4-bit codes or 3-bit indices of quantized weights for devices with a matrix accelerator (VXA), without
// dequantizing them.
bool matmul_dequant_matvec_fusable(const matmul& op);
bool do_fuse_dequant_matvec(matmul& op);
bool matmul_block_depalettize_fusable(const matmul& op);
bool do_fuse_block_depalettize_matvec(matmul& op);

// Quantizes constant weights to 4 bits for devices with a matrix accelerator (VXA).
bool matmul_int4_matvec_fusable(const matmul& op);
bool do_use_int4_matvec(matmul& op);

// Merges all batch items of the left operand into one matrix if the weights have only two dimensions.
bool matmul_collapse_fusable(const matmul& op);
bool do_collapse_matmul_batch(matmul& op);

// Stops repeating matrices along a batch dimension, such as keys and values that several attention heads share. All
// batch items then read the same matrix.
bool matmul_repeated_matrices_fusable(const matmul& op);
bool do_share_repeated_matrices(matmul& op);

// Splits constant weights with many columns into groups of columns, and stores one group after another.
bool matmul_large_n_repack_fusable(const matmul& op);
bool do_large_n_repack(matmul& op);

// If several products read the same weights transposed, transposes them only once. Skips constant weights.
bool matmul_transposed_weights_shared(const matmul& op);
bool do_share_transposed_weights(matmul& op);

// If an operand is the result of a permutation that nothing else reads, makes the product read the original tensor in
// place.
bool matmul_permute_to_strided_fusable(const matmul& op);
bool do_fold_permute_into_strided_matmul(matmul& op);

// If the result is only used by an addition of one value per column, makes these values the bias of the product.
bool matmul_bias_add_fusable(const matmul& op);
bool do_fold_bias_add(matmul& op);

// If a vector is added to the product, makes it the bias, like `do_fold_bias_add`. Call this before you set
// `preset_kernel_id`: special kernels only support a bias with one dimension, and `matmul_bias_add_fusable` skips
// products with a special kernel.
void fold_vector_bias(matmul& op);

// Returns a constant of at least `bytes` bytes, for packed weights that devices read. Its name contains the names of
// `source` and of the output. It has the shape of the K x N weights, except for the last size.
std::unique_ptr<TensorConstant> make_packed_constant(const matmul& op, const Tensor& source, uint64_t bytes);
// Whether the model is compiled with the predefined "KORV" optimizations, with or without 4-bit weights.
bool has_korv_optimizations(const matmul& op);
int32_t get_vxa_generation(const matmul& op);             // 0: the target has no VXA (matrix accelerator)
bool grouped_int4_input_type_supported(const matmul& op);

}  // namespace velt::graph_compiler::op
