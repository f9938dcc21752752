// Tensors quantized, and back.
#pragma once

#include "graph/compiler/operation.h"
#include "kernels/quantization/scaling.h"
#include "ops/quantization/choose_kernel.h"

namespace velt::graph_compiler::op {

// Five operators of models. "input" and "output" are floats on one side and codes on the other; "scale", and perhaps
// "zero_point", are results where the operation finds them itself, and else operands. "custom_lut" is an operand.
class quantize : public Operation {
 public:
  const bool is_dequantize;
  const bool kbit_style;                         // 4 bits, or blocks: what `block_sizes` lists is longer than 1
  quantization_scheme scheme = quantization_scheme::symmetric_full;
  // Elements that share a scale, for each dimension of the floats; 0: all along this dimension. Empty: all of the
  // tensor.
  std::vector<uint32_t> block_sizes;
  // Of codes that a model packs into bytes, which other operations may move; 0: codes have the tensor's own type.
  uint32_t packed_bits = 0;

  explicit quantize(const std::string& canonical_name);

  bool has_zero_point() const;                   // whether the scheme has one
  struct blocked { uint64_t axis; uint32_t block_size; };
  // The one dimension with blocks, or with scales of its own; nothing when there is none, or more than one.
  std::optional<blocked> blocked_axis() const;
  bool is_blocked() const;                       // whether there is more than one block
  VELTDataType code_type() const;
  uint32_t select_kernel() const;                // 0: none for these operands

  std::string to_string() const override;
  bool can_use_view(const Tensor&, const Tensor&) const override { return false; }
  int validate() override;
  bool restores_weights() const override { return is_dequantize; }
  std::unique_ptr<Operation> restore_again() const override;
  bool can_constexpr_replace() const override;
  bool must_constexpr_replace() const override;          // constants that no kernel restores at run time
  std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> constexpr_replace_op() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;

 private:
  const Tensor& floats() const { return *(is_dequantize ? output("output") : input("input")); }
  const Tensor& codes() const { return *(is_dequantize ? input("input") : output("output")); }
  Tensor* find_factor(std::string_view name) const;      // an output or an input, or null
  std::string blocks_text() const;
  const char* limit_of_kernel() const;                   // why none takes these blocks when the graph runs, or null
};

// How constants are restored from codes, scales and perhaps zero points.
struct dequantization final : ComparableRecord<dequantization> {
  block_sizes blocks{};
  bool has_packed_nibbles = false;

  bool operator==(const dequantization&) const = default;
};
bool generate_dequantized(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                          const GeneratorRecord* record);

}  // namespace velt::graph_compiler::op
