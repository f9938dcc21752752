// Weights of 8 bits, with a scale and a zero point for each place along one axis, or for all.
#pragma once

#include "graph/compiler/operation.h"
#include "ops/quantization/records.h"

namespace velt::graph_compiler::op {

// "output" = ("quantized_data" - "zero_point") * "scale", whenever the graph runs. Models whose graphs may be large get
// a constant instead.
class affine_dequantize : public Operation {
 public:
  uint64_t axis = 0;

  std::string to_string() const override;
  bool can_use_view(const Tensor&, const Tensor&) const override { return false; }
  int validate() override;
  bool knows_bf16() const override { return false; }
  bool restores_weights() const override { return true; }
  std::unique_ptr<Operation> restore_again() const override;
  bool can_constexpr_replace() const override { return true; }
  std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> constexpr_replace_op() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;

  // Whether the rows of a matrix have an int8 zero point and an fp16 scale each: what products read without restoring.
  bool has_int8_rows() const;

  // Turns the matrix "quantized_data" round, and with it "output" and the axis.
  void transpose_quantized_data();
};

// The same for weights that lie as the product or the convolution which reads them wants it.
class affine_dequantize_weights_repack : public affine_dequantize {
 public:
  uint32_t convolution_format = 0;               // 0: for a product

  // "quantized_data" is generated in another order and with the output channels of whole blocks; "output" becomes a row
  // of as many elements.
  void repack_for_convolution(uint32_t format, int64_t channels, VELTDataType type, GenerateFunction generate,
                              std::shared_ptr<const GeneratorRecord> record);
  std::unique_ptr<Operation> restore_again() const override { return nullptr; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

// The constant for a model's operation; a message in place of it for other types.
struct affine_weights { const TensorConstant &quantized_data, &scale, &zero_point; };
const char* complaint_about(VELTDataType output, VELTDataType data, VELTDataType zero_point);
void set_dequantized(TensorConstant& constant, const affine_weights& weights, uint64_t axis);

}  // namespace velt::graph_compiler::op
