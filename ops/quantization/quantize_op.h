// Quantizes and dequantizes tensors.
#pragma once

#include "graph/compiler/operation.h"
#include "kernels/quantization/scaling.h"
#include "ops/quantization/choose_kernel.h"

namespace velt::graph_compiler::op {

// Implements five operators. One of "input" and "output" contains floats and the other one codes. "scale" and
// "zero_point" are outputs if the operation computes them, otherwise inputs. "zero_point" is optional. "custom_lut" is
// an input.
class quantize : public Operation {
 public:
  const bool is_dequantize;
  const bool kbit_style;                         // quantizes to 4 bits, or has blocks of several elements
  quantization_scheme scheme = quantization_scheme::symmetric_full;
  // How many elements share a scale along each dimension. 0: all elements along this dimension. An empty list: the
  // whole tensor.
  std::vector<uint32_t> block_sizes;
  // Number of bits of a code if the model packs several codes in a byte, so that other operations can copy them. 0:
  // codes have the type of the tensor.
  uint32_t packed_bits = 0;

  explicit quantize(const std::string& canonical_name);

  bool has_zero_point() const;                   // depends on the scheme
  struct axis_blocks { uint64_t axis; uint32_t block_size; };
  // Returns the dimension that has blocks or scales of its own, or nullopt if there is none or more than one.
  std::optional<axis_blocks> blocked_axis() const;
  bool is_blocked() const;                       // whether there is more than one block
  VELTDataType code_type() const;
  uint32_t select_kernel() const;                // or 0 if no kernel supports these operands

  std::string to_string() const override;
  bool can_use_view(const Tensor&, const Tensor&) const override { return false; }
  int validate() override;
  bool decompresses_weights() const override { return is_dequantize; }
  std::unique_ptr<Operation> clone_decompression() const override;
  bool can_constexpr_replace() const override;
  bool must_constexpr_replace() const override;          // true for constants that no kernel can dequantize at run time
  std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> constexpr_replace_op() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;

 private:
  const Tensor& floats() const { return *(is_dequantize ? output("output") : input("input")); }
  const Tensor& codes() const { return *(is_dequantize ? input("input") : output("output")); }
  Tensor* find_operand(std::string_view name) const;     // returns an output, an input or null
  std::string blocks_text() const;
  const char* find_kernel_limit() const;                 // why no kernel supports these blocks, or null
};

// The parameters for dequantizing constants. The inputs of the generator are codes, scales and optional zero points.
struct dequantization final : ComparableRecord<dequantization> {
  block_sizes blocks{};
  bool has_packed_nibbles = false;

  bool operator==(const dequantization&) const = default;
};
bool generate_dequantized(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                          const GeneratorRecord* record);

}  // namespace velt::graph_compiler::op
