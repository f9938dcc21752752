// What matrix products make of their neighbourhood in the graph. A rewrite is a test, which changes nothing, and the
// change itself, which may still decline. What loses its last user is removed later.
#pragma once

#include "ops/matmul/matmul_op.h"

namespace velt::graph_compiler::op {

// A cast of the result to fp32 becomes the product's own output.
bool matmul_output_cast_fusable(const matmul& op);
bool do_fold_output_copy(matmul& op);

// Two products with the same left operand become one.
bool matmul_has_input_siblings(const matmul& op);
bool do_fuse_input_mutual_matmul(matmul& op);

// Constants of 16 bits, widened for this product, are read as they are where the graph is to be small.
bool matmul_widened_weights_fusable(const matmul& op);
bool do_skip_widening(matmul& op);

// Weights that a model quantized and whose graph is to be small: they are restored in the order in which the product
// reads them...
bool matmul_dequantize_repack_fusable(const matmul& op);
bool do_dequantize_weights_repack(matmul& op);

// ... or, for some models, inside of it.
bool matmul_affine_quantize_weight_fusable(const matmul& op);
bool do_use_affine_quantize_weight(matmul& op);

// Codes of 4 bits, and indices of 3 bits, keep their width in the forms that the VXA of devices reads.
bool matmul_dequant_matvec_fusable(const matmul& op);
bool do_fuse_dequant_matvec(matmul& op);
bool matmul_block_depalettize_fusable(const matmul& op);
bool do_fuse_block_depalettize_matvec(matmul& op);

// Constant weights become codes of 4 bits for the VXA of devices.
bool matmul_int4_matvec_fusable(const matmul& op);
bool do_use_int4_matvec(matmul& op);

// With weights of two dimensions, the rows of all batch items belong to one matrix.
bool matmul_collapse_fusable(const matmul& op);
bool do_collapse_matmul_batch(matmul& op);

// Matrices that were repeated, such as keys and values that several heads share, are read where they lie once.
bool matmul_repeated_matrices_fusable(const matmul& op);
bool do_share_repeated_matrices(matmul& op);

// Wide constant weights are stored in groups of columns.
bool matmul_large_n_repack_fusable(const matmul& op);
bool do_large_n_repack(matmul& op);

// Computed weights that several products read transposed are transposed once.
bool matmul_transposed_weights_shared(const matmul& op);
bool do_share_transposed_weights(matmul& op);

// Operands that are permuted for this product alone are read as they lie.
bool matmul_permute_to_strided_fusable(const matmul& op);
bool do_fold_permute_into_strided_matmul(matmul& op);

// An addition of one value per column becomes the bias.
bool matmul_bias_add_fusable(const matmul& op);
bool do_fold_bias_add(matmul& op);

// The same where it can be for products that are about to get a kernel of their own. It is the last occasion, and those
// kernels want a bias of one dimension.
void fold_vector_add(matmul& op);

// For weights that devices read: a constant of `bytes` bytes, named after `stored` and for this product, in the shape
// of its K x N weights but for the last size.
std::unique_ptr<TensorConstant> packed_constant(const matmul& op, const Tensor& stored, uint64_t bytes);
int32_t vxa_generation_of(const matmul& op);              // the generation; 0 for none
bool grouped_int4_input_type_supported(const matmul& op);

}  // namespace velt::graph_compiler::op
