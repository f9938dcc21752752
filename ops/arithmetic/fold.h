// Constant folding of elementwise operations.
#pragma once

#include "graph/compiler/constant.h"

namespace velt::graph_compiler {

struct folded_elementwise_params final : ComparableParams<folded_elementwise_params> {
  uint32_t function = 0;
  float epsilon = 0, alpha = 0, beta = 0;

  folded_elementwise_params(uint32_t function, float epsilon = 0, float alpha = 0, float beta = 0)
      : function(function), epsilon(epsilon), alpha(alpha), beta(beta) {}
  bool operator==(const folded_elementwise_params&) const = default;
  uint64_t hash() const override { return function; }
};

// Whether an operation with this function can be folded. If not, the `fold_...` functions return false.
bool can_fold_binary(uint32_t function);
bool can_fold_unary(uint32_t function, VELTDataType type);

// Computes in double precision, and rounds the result once. Integer results saturate.
bool fold_binary(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                 const GeneratorParams* params);
// Computes a function of one input in fp32, element by element.
bool fold_unary(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                const GeneratorParams* params);
bool fold_select(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                 const GeneratorParams* params);

}  // namespace velt::graph_compiler
