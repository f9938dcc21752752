// Elementwise operations on constants: what the compiler computes instead of the graph.
#pragma once

#include "graph/compiler/constant.h"

namespace velt::graph_compiler {

struct elementwise_generator final : ComparableRecord<elementwise_generator> {
  uint32_t function = 0;
  float epsilon = 0, alpha = 0, beta = 0;

  elementwise_generator(uint32_t function, float epsilon = 0, float alpha = 0, float beta = 0)
      : function(function), epsilon(epsilon), alpha(alpha), beta(beta) {}
  bool operator==(const elementwise_generator&) const = default;
  uint64_t hash() const override { return function; }
};

// Functions that can be folded; the compiler leaves all others to the graph. A generator for one of these fails.
bool folds_binary(uint32_t function);
bool folds_unary(uint32_t function, VELTDataType type);

// Both inputs in double precision, rounded once; integers saturate.
bool generate_binary(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                     const GeneratorRecord* record);
// In single precision, each element on its own.
bool generate_unary(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                    const GeneratorRecord* record);
bool generate_select(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                     const GeneratorRecord* record);

}  // namespace velt::graph_compiler
