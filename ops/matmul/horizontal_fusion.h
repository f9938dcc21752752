// Horizontal fusion: two products with a common operand become one product.
#pragma once

#include "graph/compiler/subgraph.h"

#include <ranges>
#include <string>

namespace velt::graph_compiler::op {

// The family of the operation, the name of its weights input, and the word for weights in tensor names.
struct product_names { std::string family; const char *weights, *weights_in_names; };

// How many products of a model can be fused into one. More gain nothing, and names and weights are concatenated again
// for each of them.
inline constexpr uint32_t max_fused_products = 16;

// Returns the first consumers of a tensor. There may be thousands, and checking all of them would take too long.
inline auto fusion_candidates(const Operation& op, const Tensor* operand) {
  return op.owner->users_of(operand) | std::views::take(4 * max_fused_products);
}

// Whether fusion is faster on a processor. Larger products have more work for all threads, up to a limit. But if other
// functions read the weights separately, such as those for a single row, the graph contains these weights twice. So
// large weights aren't fused.
bool is_sibling_fusion_faster(const Tensor& weights, const Tensor& other_weights);

// Whether an operation depends on the result of another one, except through the operand that both share.
bool depends_on(const Operation& op, std::string_view shared, const Operation& other);

// Whether all operands except for the shared one have static sizes, which are added up when operands are concatenated.
bool has_static_sizes(const Operation& op, std::string_view shared);

// Returns another compatible product with the same operand `shared`, or null. Neither product depends on the other.
template <class Op, class F> Op* find_sibling(const Op& op, std::string_view shared, F&& is_compatible) {
  if (!has_static_sizes(op, shared)) return nullptr;
  for (Operation* user : fusion_candidates(op, op.input(shared))) {
    auto* other = dynamic_cast<Op*>(user);
    if (other && other != &op && other->input(shared) == op.input(shared) &&
        op.product_count + other->product_count <= max_fused_products && has_static_sizes(*other, shared) &&
        is_compatible(*other) && !depends_on(op, shared, *other) && !depends_on(*other, shared, op))
      return other;
  }
  return nullptr;
}

// Makes `op` compute the columns of `other`, too, and removes `other`. Weights are concatenated along `axis`, biases
// along their last dimension, and the wider result is split into the two original ones. Constants are concatenated when
// the graph is written.
void fuse_siblings(Operation& op, Operation& other, size_t axis, const product_names& names);

}  // namespace velt::graph_compiler::op
