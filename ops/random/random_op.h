// Tensors of random numbers. An operation has its seed, and gives the same numbers each time it runs.
#pragma once

#include "graph/compiler/operation.h"
#include "ops/random/generator.h"

namespace velt::graph_compiler::op {

// Its shape is that of its output; open ones come from the vector "shape", or are those of "shaped_like". With the
// input "seed" the other parameters are inputs, too.
class random : public Operation {
 public:
  const random_distribution drawn;
  bool logits = true;                          // the input of categorical: else probabilities
  int32_t size = 1;                            // categorical: choices from a row
  int32_t seed = 0;
  float low = 0, high = 1, mean = 0, stddev = 1, prob = 0.5f;

  explicit random(const std::string& name);

  std::string to_string() const override;
  bool find_fusion() override { return shape_from_shape_op() || is_constant(); }
  bool apply_fusion() override;
  int validate() override;
  void set_precision(VELTDataType type) override;
  // The numbers of classes: fp16 counts to 2048.
  bool stays_fp32(std::string_view, VELTDataType) const override { return drawn == random_distribution::categorical; }
  TensorSet shape_input_names() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;

 private:
  bool has_seed_input() const { return find_input("seed"); }
  bool is_constant() const;                    // all numbers are one
  Operation* shape_from_shape_op() const;      // that gives "shape"
  void replace_with_fill();
};

}  // namespace velt::graph_compiler::op
