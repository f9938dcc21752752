// The matrix-vector product as an operation of a graph. It can also multiply a few vectors at a time.
#pragma once

#include "graph/compiler/operation.h"
#include "ops/matvec/back_ends.h"

namespace velt::graph_compiler::op {

class affine_dequantize;

// Computes "output" = "matrix" x "vector" + "bias". If "vector" has several dimensions, it is a batch of vectors, each
// of which extends along the last dimension. The matrix is multiplied by each of them.
class matvec : public Operation {
 public:
  // Products with the same vector may be fused, so `is_compatible_with` must compare new settings.
  // `sparse_encoding_id` isn't compared, because it is only set after all fusions.
  bool transpose = false;                             // the matrix is [K, N], otherwise [N, K]
  bool keep_layout = false;                           // the matrix is too large to store it in another layout
  bool uniform_sums = false;                          // add the terms of each sum in the same order as for a [K, N]
                                                      // matrix
  uint32_t sparse_encoding_id = 0;                    // id of the encoding of sparse weights; 0: dense
  uint32_t product_count = 1;                         // number of products of the model that were fused into this one
  // Operations that are fused with the matrix-vector product. Some devices have kernels for these combinations in
  // recurrent networks.
  enum recurrent_path : uint8_t {
    product_only,
    dense_with_bias,
    sparse_chain,
    sparse_with_bias
  } compute_path = product_only;

  // Adds the operations that the target needs before and after the matrix-vector product. Call this once after you have
  // created the operation.
  void adapt_to_target();

  std::string to_string() const override;
  int validate() override;
  bool can_partition() const override { return false; }
  bool find_fusion() override;
  bool apply_fusion() override;
  SupportedUnits supported_target_units() const override;
  uint64_t get_scratch_size(TargetUnit unit) const override;
  int repack_data(TargetUnit unit) override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;

 private:
  int64_t inner_size() const;                         // length of the input vector (K)
  int64_t outer_size() const;                         // length of the output vector (N)
  matvec_types types() const;
  matvec_sizes sizes() const;                         // all sizes must be static
  uint32_t choose_static_size_kernel(TargetUnit unit) const;
  uint32_t choose_kernel_id(TargetUnit unit) const;
  bool has_dynamic_size() const;
  bool runs_on_host() const;
  bool should_transpose_weights() const;
  uint64_t padded_row_bytes(uint32_t kernel_id, uint64_t weight_count) const;
  std::vector<std::byte> encode_pruned_weights() const;  // empty if the weights aren't sparse
  void replace_pruned_weights();
  void replace_bias_with_addition();
  const affine_dequantize* int8_weights() const;
  void replace_with_int8_matmul(const affine_dequantize& dequantize_op);
  void insert_matrix_transpose();
  Operation* find_output_cast() const;
  Tensor* find_matrix_before_transposition() const;
  matvec* find_fusable_sibling() const;
  bool is_compatible_with(const matvec& other) const;
  bool is_fusion_faster(const matvec& other) const;
  void fuse_sibling(matvec& other);
  // Operations after the product that a kernel can compute together with it. `bias` is the tensor that they add, and
  // `last_op` writes the result. Both are null if only the product is computed.
  struct recurrent_fusion {
    recurrent_path compute_path = product_only;
    Tensor* bias = nullptr;
    const Operation* last_op = nullptr;
  };
  recurrent_fusion find_recurrent_fusion() const;
  recurrent_fusion add_bias_to_fusion(recurrent_path fused_path) const;
  recurrent_fusion find_sparse_chain() const;
  void apply_recurrent_fusion(const recurrent_fusion& fusion);
  uint32_t wavernn_kernel_id() const;               // 0: there is no kernel for this combination
};

// Adds a reshape between `tensor` and a vector with the same elements, and returns the vector. If `tensor` is the
// result `out`, the vector is reshaped to `out`; otherwise `tensor` is reshaped to the vector. All sizes must be
// static.
Tensor* add_vector_reshape(Subgraph& subgraph, const Operation& op, Tensor* tensor, const Tensor* out);

}  // namespace velt::graph_compiler::op
