// Functions that compute elementwise operations on constants at compile time.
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

// These functions return whether elementwise operations with this function can be computed at compile time. If not, the
// `fold_...` functions return false.
bool can_fold_binary(uint32_t function);
bool can_fold_unary(uint32_t function, VELTDataType type);

// Computes an operation with two inputs at compile time, in double precision. Rounds the result once. Integer results
// saturate.
bool fold_binary(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                 const GeneratorParams* params);
// Computes an operation with one input at compile time, element by element in fp32.
bool fold_unary(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                const GeneratorParams* params);
bool fold_select(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                 const GeneratorParams* params);

}  // namespace velt::graph_compiler
