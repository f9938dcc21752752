// The largest elements, the averages, or the roots of summed squares of an image's windows.
#pragma once

#include "graph/compiler/operation.h"
#include "ops/pooling/functions.h"

namespace velt::graph_compiler::op {

// "output" from "input": batch, channels, then up to three spatial dimensions.
class pool : public Operation {
 public:
  const pooling_function& function;
  // By spatial dimension.
  uint64_t kernel_sizes[3] = {1, 1, 1}, strides[3] = {1, 1, 1};
  uint64_t pads[6] = {};                 // in front and behind, as the declared sizes need them
  uint8_t pad_mode = 0;                  // `window_padding`
  bool ceil_mode = false;                // sizes are rounded up
  bool include_padding = false;          // averages divide by the whole window, not by its elements inside the input

  explicit pool(const std::string& name);
  std::string to_string() const override;
  int validate() override;
  bool moves_elements() const override { return function.code == VELTPoolingFunctionMax; }
  bool can_partition() const override { return false; }
  bool knows_bf16() const override { return false; }
  int finalize_kernel(TargetUnit unit) override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;

 private:
  template <size_t N> int emit_pool(IR::gen::Builder& builder, const TensorMap& tensors) const;
};

}  // namespace velt::graph_compiler::op
