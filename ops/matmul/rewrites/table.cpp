#include "ops/matmul/rewrites/rewrites.h"

namespace velt::graph_compiler::op {
namespace {

constexpr matmul_rewrite rewrites[] = {
    {matmul_output_cast_fusable, do_fold_output_copy},
    {matmul_bias_add_fusable, do_fold_bias_add},
};

}  // namespace

std::span<const matmul_rewrite> matmul_rewrites() { return rewrites; }

}  // namespace velt::graph_compiler::op
