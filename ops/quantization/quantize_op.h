// The operation that quantizes or dequantizes a tensor.
#pragma once

#include "graph/compiler/operation.h"
#include "kernels/quantization/scaling.h"
#include "ops/quantization/choose_kernel.h"

namespace velt::graph_compiler::op {

// Implements the operators `quantize`, `dequantize`, `kbit_quantize`, `kbit_dequantize` and
// `constexpr_blockwise_shift_scale`. Either "input" or "output" contains quantized values (codes), and the other one
// floats. "scale" and "zero_point" are outputs of `kbit_quantize`, and inputs of all other operators. "zero_point" and
// the input "custom_lut", a lookup table, are optional.
class quantize : public Operation {
 public:
  const bool is_dequantize;
  const bool kbit_style;                         // whether the operator is neither `quantize` nor `dequantize`
  // `clone_decompression` must copy each of the following members.
  quantization_scheme scheme = quantization_scheme::symmetric_full;
  // Number of elements along each dimension that share a scale; 0 for all elements along the dimension. If the list is
  // empty, the whole tensor shares a scale.
  std::vector<uint32_t> block_sizes;
  // Number of bits of a quantized value, if the model packs several values in a byte. 0 if each element of the tensor
  // is one value.
  uint32_t packed_bits = 0;

  explicit quantize(const std::string& canonical_name);

  bool has_zero_point() const;                   // whether the scheme has zero points
  struct axis_blocks { uint64_t axis; uint32_t block_size; };
  // Returns the only axis along which several elements share a scale. For `quantize` and `dequantize`, returns the only
  // axis with several scales. Returns nullopt if there is no such axis, or more than one.
  std::optional<axis_blocks> blocked_axis() const;
  bool is_blocked() const;                       // whether there are several blocks, and so several scales
  VELTDataType quantized_type() const;
  uint32_t select_kernel() const;                // returns a kernel id, or 0 if no kernel supports the operands

  std::string to_string() const override;
  bool can_use_view(const Tensor&, const Tensor&) const override { return false; }
  int validate() override;
  bool decompresses_weights() const override { return is_dequantize; }
  std::unique_ptr<Operation> clone_decompression() const override;
  bool can_constexpr_replace() const override;
  // True for constant operands that no kernel can dequantize at run time.
  bool must_constexpr_replace() const override;
  std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> constexpr_replace_op() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;

 private:
  const Tensor& float_operand() const { return *(is_dequantize ? output("output") : input("input")); }
  const Tensor& quantized_operand() const { return *(is_dequantize ? input("input") : output("output")); }
  Tensor* find_operand(std::string_view name) const;     // finds an output or input; null if neither exists
  std::string describe_blocks() const;
  const char* find_block_error() const;                  // returns why no kernel supports the blocks, or null
  bool has_byte_aligned_blocks(size_t k) const;          // whether all blocks along dimension k begin with a whole byte
};

// Parameters of a generator that dequantizes constants when the graph is written. The generator's inputs are quantized
// values, scales, and optional zero points.
struct dequantization_parameters final : ComparableParams<dequantization_parameters> {
  block_sizes blocks{};
  bool has_packed_nibbles = false;

  bool operator==(const dequantization_parameters&) const = default;
};
bool generate_dequantized(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                          const GeneratorParams* generator_params);

}  // namespace velt::graph_compiler::op
