// The compiler's operation for the pooling operators: maxima, averages and L2 norms.
#pragma once

#include "graph/compiler/operation.h"
#include "ops/pooling/functions.h"

namespace velt::graph_compiler::op {

// Computes "output" from "input". Their dimensions are batch, channels, and one to three spatial dimensions.
class pool : public Operation {
 public:
  const pooling_function& function;
  // one value for each spatial dimension
  uint64_t kernel_sizes[3] = {1, 1, 1}, strides[3] = {1, 1, 1};
  uint64_t pads[6] = {};                 // padding before and after each dimension, for the sizes in the model
  uint8_t pad_mode = 0;                  // a `window_padding`
  bool ceil_mode = false;                // rounds the number of outputs up instead of down
  bool include_padding = false;          // averages divide by the size of the window, including padding

  explicit pool(const std::string& name);
  std::string to_string() const override;
  int validate() override;
  bool forwards_elements() const override { return function.code == VELTPoolingFunctionMax; }
  bool can_partition() const override { return false; }
  bool supports_bf16() const override { return false; }
  int finalize_kernel(TargetUnit unit) override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;

 private:
  template <size_t N> int emit_pool(IR::gen::Builder& builder, const TensorMap& ir_tensors) const;
};

}  // namespace velt::graph_compiler::op
