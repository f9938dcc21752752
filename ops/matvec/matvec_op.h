// The product of a matrix with one vector, or with a few, as an operation of a graph.
#pragma once

#include "graph/compiler/operation.h"
#include "ops/matvec/back_ends.h"

namespace velt::graph_compiler::op {

class affine_dequantize;

// "output" = "matrix" x "vector" for each row of "vector", + "bias".
class matvec : public Operation {
 public:
  bool transpose = false;                             // the matrix is [K, N], otherwise [N, K] as in layers
  bool keep_layout = false;                           // don't store the matrix in another layout: it is too large
  bool uniform_sums = false;                          // round all N as if the matrix were [K, N]
  uint32_t encoding = 0;                              // id of the sparse block that the matrix is; 0: dense
  uint32_t product_count = 1;                         // how many products of the model were fused into this one
  // Operations of recurrent networks that are fused with the product. Some devices have kernels for them.
  enum path : uint8_t { product_only, dense_with_bias, sparse_chain, sparse_with_bias } compute_path = product_only;

  // Adds the operations that the target needs before and after the product. Call this once after creating the
  // operation.
  void prepare_constants();

  std::string to_string() const override;
  int validate() override;
  bool can_partition() const override { return false; }
  bool find_fusion() override;
  bool apply_fusion() override;
  SupportedUnits supported_target_units() const override;
  uint64_t get_scratch_size(TargetUnit unit) const override;
  int repack_data(TargetUnit unit) override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;

 private:
  int64_t inner_size() const;                         // K
  int64_t outer_size() const;                         // N
  matvec_types types() const;
  uint32_t kernel_for(TargetUnit unit) const;
  bool has_dynamic_size() const;
  bool runs_on_host() const;
  bool should_transpose_weights() const;
  uint64_t padded_row_bytes(uint32_t kernel, uint64_t count) const;
  std::vector<std::byte> make_sparse_block() const;   // empty if the weights aren't sparse
  void replace_pruned_weights();
  void split_bias();
  const affine_dequantize* int8_weights() const;
  void replace_with_matmul(const affine_dequantize& affine);
  void insert_transpose();
  Operation* find_output_cast() const;
  matvec* find_fusable_sibling() const;
  bool is_same_kind(const matvec& other) const;
  bool is_fusion_faster(const matvec& other) const;
  void fuse(matvec& other);
  // The consumers that a kernel can fuse with the product. `bias` is what they add, and `last_op` writes the result.
  // Both are null if there are no consumers to fuse.
  struct recurrent_fusion {
    path compute_path = product_only;
    Tensor* bias = nullptr;
    const Operation* last_op = nullptr;
  };
  recurrent_fusion find_recurrent_fusion() const;
  void apply_recurrent_fusion(const recurrent_fusion& fusion);
  uint32_t recurrent_kernel() const;                  // 0: none
};

// Reshapes an operand to one dimension. For the result `out`, returns a new vector that is reshaped to `out`. All sizes
// must be known.
Tensor* reshape_to_vector(Subgraph& subgraph, const Operation& op, Tensor* tensor, const Tensor* out);

}  // namespace velt::graph_compiler::op
