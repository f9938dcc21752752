// Horizontal fusion: two matrix products that share an operand become one product with concatenated weights.
#pragma once

#include "graph/compiler/subgraph.h"

#include <ranges>
#include <string>

namespace velt::graph_compiler::op {

// The names that `fuse_siblings` needs: the family of the operations, such as "matmul", the name of their weights
// input, and a label for weights in the names of new tensors.
struct product_names { std::string family; const char *weights, *weights_label; };

// The maximum number of the model's matrix products that are fused into one. Larger fusions aren't faster, and each
// fusion concatenates names and weights again.
inline constexpr uint32_t max_fused_products = 16;

// Returns the first consumers of a tensor, as candidates for a fusion with `op`. There may be thousands of consumers,
// and checking all of them would take too long.
inline auto fusion_candidates(const Operation& op, const Tensor* operand) {
  return op.owner->users_of(operand) | std::views::take(4 * max_fused_products);
}

// Whether fusing two products makes them faster on x86. A wider product keeps more threads busy. But the graph stores
// the weights twice if another function of the model reads the original weights. For example, a language model may have
// one function for a whole prompt, and one for a single token. So products with more than 16 MB of weights aren't
// fused.
bool is_sibling_fusion_faster(const Tensor& weights, const Tensor& other_weights);

// Whether `op` depends on the result of `other` through any input except for `shared_input`.
bool has_unshared_dependency(const Operation& op, std::string_view shared_input, const Operation& other);

// Whether all inputs except for `shared_input` have static sizes, so that they can be concatenated.
bool has_static_unshared_inputs(const Operation& op, std::string_view shared_input);

// Returns another matrix product that can be fused with `op`, or null. Both read the same tensor as `shared_input`, and
// neither depends on the other.
template <class Op, class F> Op* find_sibling(const Op& op, std::string_view shared_input, F&& is_compatible) {
  if (!has_static_unshared_inputs(op, shared_input)) return nullptr;
  for (Operation* user : fusion_candidates(op, op.input(shared_input))) {
    auto* other = dynamic_cast<Op*>(user);
    if (!other || other == &op || other->input(shared_input) != op.input(shared_input)) continue;
    if (op.product_count + other->product_count > max_fused_products) continue;
    if (!has_static_unshared_inputs(*other, shared_input) || !is_compatible(*other)) continue;
    const bool are_independent =
        !has_unshared_dependency(op, shared_input, *other) && !has_unshared_dependency(*other, shared_input, op);
    if (are_independent) return other;
  }
  return nullptr;
}

// Makes `op` compute the output columns of `other`, too, and removes `other`. Concatenates the weights along `axis`,
// and the biases along their last dimension. Adds slice operations that copy the original outputs out of the fused one.
// If weights or biases are constants, their data is only concatenated when the graph is written.
void fuse_siblings(Operation& op, Operation& other, size_t axis, const product_names& names);

}  // namespace velt::graph_compiler::op
