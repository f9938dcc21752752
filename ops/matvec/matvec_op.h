// The product of a matrix with one vector, or with a few, as an operation of a graph.
#pragma once

#include "graph/compiler/operation.h"
#include "ops/matvec/back_ends.h"

namespace velt::graph_compiler::op {

class affine_dequantize;

// "output" = "matrix" x "vector" for one row of "vector" or a few, + "bias".
class matvec : public Operation {
 public:
  bool transpose = false;                             // the matrix is [K, N], else [N, K] as layers have it
  bool keep_layout = false;                           // the matrix stays as it lies: another copy would be too large
  bool equal_sums = false;                            // as if the matrix were [K, N], which rounds some N differently
  uint32_t encoding = 0;                              // of the block of sparse weights that the matrix is; 0: dense
  uint32_t joined = 1;                                // how many products of the model it stands for
  // What it does at once in recurrent networks, for which some devices have kernels.
  enum path : uint8_t { product_only, dense_with_bias, sparse_chain, sparse_with_bias } compute_path = product_only;

  // To be called once when a model's operation is complete: adds the operations that its target needs around it.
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
  bool is_better_turned() const;
  uint64_t line_bytes(uint32_t kernel, uint64_t count) const;
  std::vector<std::byte> encoded_weights() const;     // nothing for weights that are as dense as others
  void encode_pruned_weights();
  void split_bias();
  const affine_dequantize* int8_weights() const;
  void become_matmul(const affine_dequantize& affine);
  void transpose_at_run_time();
  Operation* output_cast() const;
  matvec* sibling() const;
  bool has_same_kind(const matvec& other) const;
  bool pays_to_join(const matvec& other) const;
  void join(matvec& other);
  // The operations behind a product that a path does as well: what is added becomes its bias, and it writes the result
  // of the last one. Both are null when it does nothing more.
  struct recurrent_step { path taken = product_only; Tensor* bias = nullptr; const Operation* last = nullptr; };
  recurrent_step find_recurrent_step() const;
  void take(const recurrent_step& step);
  uint32_t recurrent_kernel() const;                  // 0: none
};

// An operand, or the result `out` itself, in one dimension, and the copy between the two; all sizes are known.
Tensor* as_vector(Subgraph& subgraph, const Operation& op, Tensor* tensor, const Tensor* out);

}  // namespace velt::graph_compiler::op
