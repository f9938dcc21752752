// Dequantizes weights of 8 bits with a scale and a zero point for each index along one axis, or for all elements.
#pragma once

#include "graph/compiler/operation.h"
#include "ops/quantization/records.h"

namespace velt::graph_compiler::op {

// "output" = ("quantized_data" - "zero_point") * "scale". Computed at each execution if graphs are optimized for size.
// Otherwise the weights are dequantized by the compiler.
class affine_dequantize : public Operation {
 public:
  uint64_t axis = 0;

  std::string to_string() const override;
  bool can_use_view(const Tensor&, const Tensor&) const override { return false; }
  int validate() override;
  bool supports_bf16() const override { return false; }
  bool decompresses_weights() const override { return true; }
  std::unique_ptr<Operation> clone_decompression() const override;
  bool can_constexpr_replace() const override { return true; }
  std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> constexpr_replace_op() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;

  // Whether the weights are a matrix with an int8 zero point and an fp16 scale for each row. Matrix products can read
  // such weights without dequantizing them first.
  bool has_int8_rows() const;

  // Transposes the matrix "quantized_data", and changes "output" and the axis accordingly.
  void transpose_quantized_data();
};

// Does the same with weights that are repacked for a matrix product or a convolution.
class affine_dequantize_weights_repack : public affine_dequantize {
 public:
  uint32_t convolution_format = 0;               // 0: repacked for a matrix product

  // Repacks "quantized_data" by a generator, and pads the output channels to `channels`. "output" becomes a vector with
  // the same number of elements.
  void repack_for_convolution(uint32_t format, int64_t channels, VELTDataType type, GenerateFunction generate,
                              std::shared_ptr<const GeneratorRecord> record);
  std::unique_ptr<Operation> clone_decompression() const override { return nullptr; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

// The operands of an affine dequantization by the compiler. `find_type_error` returns a message if these types aren't
// supported, otherwise null. `set_dequantized` makes the constant dequantize the weights when it is written.
struct affine_weights { const TensorConstant &quantized_data, &scale, &zero_point; };
const char* find_type_error(VELTDataType output, VELTDataType data, VELTDataType zero_point);
void set_dequantized(TensorConstant& constant, const affine_weights& weights, uint64_t axis);

}  // namespace velt::graph_compiler::op
