// What matrix products make of their neighbourhood in the graph. A rewrite is a test, which changes nothing, and the
// change itself, which may still decline. What loses its last user is removed later.
#pragma once

#include "ops/matmul/matmul_op.h"

#include <span>

namespace velt::graph_compiler::op {

struct matmul_rewrite {
  bool (*fits)(const matmul& op);
  bool (*apply)(matmul& op);               // false: nothing changed, and the next rewrite is asked
};

// In the order in which they are asked.
std::span<const matmul_rewrite> matmul_rewrites();

// A cast of the result to fp32 becomes the product's own output.
bool matmul_output_cast_fusable(const matmul& op);
bool do_fold_output_copy(matmul& op);

// An addition of one value per column becomes the bias.
bool matmul_bias_add_fusable(const matmul& op);
bool do_fold_bias_add(matmul& op);

}  // namespace velt::graph_compiler::op
