// The pooling operators: maxima, averages and L2 norms.
#pragma once

#include "graph/compiler/operation.h"
#include "ops/pooling/functions.h"

namespace velt::graph_compiler::op {

// Computes "output" from "input", whose dimensions are the batch, the channels, and one to three spatial dimensions.
class pool : public Operation {
 public:
  const pooling_function& function;
  // For each spatial dimension.
  uint64_t kernel_sizes[3] = {1, 1, 1}, strides[3] = {1, 1, 1};
  uint64_t pads[6] = {};                 // before and after each dimension, fitted to the declared sizes
  uint8_t pad_mode = 0;                  // a `window_padding`
  bool ceil_mode = false;                // the number of outputs is rounded up
  bool include_padding = false;          // averages divide by the size of the whole window, not by its elements inside
                                         // the input

  explicit pool(const std::string& name);
  std::string to_string() const override;
  int validate() override;
  bool forwards_elements() const override { return function.code == VELTPoolingFunctionMax; }
  bool can_partition() const override { return false; }
  bool supports_bf16() const override { return false; }
  int finalize_kernel(TargetUnit unit) override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;

 private:
  template <size_t N> int emit_pool(IR::gen::Builder& builder, const TensorMap& tensors) const;
};

}  // namespace velt::graph_compiler::op
