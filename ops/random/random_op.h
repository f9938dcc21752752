// The operation that fills a tensor with random values. With the same seed, each execution generates the same values.
#pragma once

#include "graph/compiler/operation.h"
#include "ops/random/generator.h"

namespace velt::graph_compiler::op {

// Fills "output" with random values. If the shape of "output" is dynamic, the input "shape" contains its sizes, or the
// input "shaped_like" has the same shape. If the seed is an input, the other parameters are inputs, too.
class random : public Operation {
 public:
  const random_distribution distribution;
  // Only for categorical distributions: whether "input" has logits; otherwise, it has probabilities.
  bool logits = true;
  // Only for categorical distributions: number of samples for each row of "input".
  int32_t size = 1;
  int32_t seed = 0;
  float low = 0, high = 1, mean = 0, stddev = 1, prob = 0.5f;

  explicit random(const std::string& name);

  std::string to_string() const override;
  bool find_fusion() override { return shape_from_shape_op() || is_constant(); }
  bool apply_fusion() override;
  int validate() override;
  void set_precision(VELTDataType type) override;
  // A categorical distribution generates class indices, and fp16 can't represent all integers above 2048.
  bool requires_fp32(std::string_view, VELTDataType) const override {
    return distribution == random_distribution::categorical;
  }
  TensorSet shape_input_names() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;

 private:
  bool has_seed_input() const { return find_input("seed"); }
  int validate_classes();
  bool is_constant() const;                    // whether all random values are equal
  // Returns the `shape` operation that computes the input "shape", or null if there is no such operation.
  Operation* shape_from_shape_op() const;
  void replace_with_fill();
};

}  // namespace velt::graph_compiler::op
