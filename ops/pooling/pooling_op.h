// The largest elements, the averages, or the roots of summed squares of an image's windows.
#pragma once

#include "graph/compiler/operation.h"

namespace velt::graph_compiler::op {

// "output" from "input": batch, channels, then up to three spatial dimensions.
class base_pool : public Operation {
 public:
  // By spatial dimension.
  uint64_t kernel_sizes[3] = {1, 1, 1}, strides[3] = {1, 1, 1};
  uint64_t pads[6] = {};                 // in front and behind, as the declared sizes need them
  uint8_t pad_mode = 0;                  // `pool_pad_mode`
  bool ceil_mode = false;                // sizes are rounded up

  std::string to_string() const override;
  int validate() override;
  bool knows_bf16() const override { return false; }
  int finalize_kernel(TargetUnit unit) override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;

 protected:
  struct traits { const char* name; uint32_t kernel, kernel_3d; };
  explicit base_pool(const traits& traits) : traits_(traits) {}
  virtual uint8_t include_padding_flag() const { return 0; }
  // Whether the pads have to follow from the sizes at run time.
  virtual bool keeps_pad_mode() const;

 private:
  template <size_t N> int emit_pool(IR::gen::Builder& builder, const TensorMap& tensors, uint32_t kernel) const;
  const traits& traits_;
};

class max_pool : public base_pool {
 public:
  max_pool();
  bool keeps_pad_mode() const override { return true; }
};

class avg_pool : public base_pool {
 public:
  bool include_padding = true;           // averages divide by the whole window, not by its elements inside the input
  avg_pool();
  uint8_t include_padding_flag() const override { return include_padding; }
};

class l2_pool : public base_pool {
 public:
  l2_pool();
};

}  // namespace velt::graph_compiler::op
