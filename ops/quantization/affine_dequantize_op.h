// Operations that dequantize 8-bit weights with scales and zero points: one pair for each index along an axis, or one
// pair for all elements.
#pragma once

#include "graph/compiler/operation.h"
#include "ops/quantization/records.h"

namespace velt::graph_compiler::op {

// Computes ("quantized_data" - "zero_point") * "scale". The compiler usually replaces this operation by dequantized
// weights. It is only executed at run time if the graph is optimized for size.
class affine_dequantize : public Operation {
 public:
  // `clone_decompression` must copy each of the following members.
  uint64_t axis = 0;

  std::string to_string() const override;
  bool can_use_view(const Tensor&, const Tensor&) const override { return false; }
  int validate() override;
  bool supports_bf16() const override { return false; }
  bool decompresses_weights() const override { return true; }
  std::unique_ptr<Operation> clone_decompression() const override;
  bool can_constexpr_replace() const override { return true; }
  std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> constexpr_replace_op() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;

  // Whether the weights are an int8 matrix with an int8 zero point and an fp16 scale for each row. Matrix products can
  // read such weights without a separate dequantization.
  bool has_scaled_int8_rows() const;

  // Transposes the matrix "quantized_data", and adapts the quantization axis (`axis`) and the shape of "output".
  void transpose_quantized_data();
};

// Dequantizes weights that were repacked for a matrix product or a convolution.
class affine_dequantize_weights_repack : public affine_dequantize {
 public:
  uint32_t convolution_format = 0;               // format of the repacked weights; 0 for a matrix product

  // Replaces "quantized_data" by weights that are repacked for a convolution. `generate` computes them when the graph
  // is written. Output channels are padded to `channels`. "output" becomes a vector with the same number of elements.
  void repack_for_convolution(uint32_t format, int64_t channels, VELTDataType type, GenerateDataFunction generate,
                              std::shared_ptr<const GeneratorParams> record);
  std::unique_ptr<Operation> clone_decompression() const override { return nullptr; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;
};

// The constant operands of an affine dequantization that the compiler computes.
struct affine_weights { const TensorConstant &quantized_data, &scale, &zero_point; };
// Returns an error message if the compiler can't dequantize weights of these types, otherwise null.
const char* find_affine_type_error(VELTDataType output, VELTDataType data, VELTDataType zero_point);
// Makes `constant` compute its data from the quantized weights when the graph is written.
void set_dequantization_generator(TensorConstant& constant, const affine_weights& weights, uint64_t axis);

}  // namespace velt::graph_compiler::op
