// Two products of the same rows become one.
#pragma once

#include "graph/compiler/subgraph.h"

#include <ranges>
#include <string>

namespace velt::graph_compiler::op {

// How the family calls itself, the binding of its weights, and those in the names of tensors.
struct product_names { std::string family; const char *weights, *weights_in_names; };

// How many products of a model one may stand for. Beyond a few there is nothing to gain, while names and weights are
// put together anew every time.
inline constexpr uint32_t most_joined = 16;

// Where to look for another product of the same operand. Thousands may read it: the first ones have to do.
inline auto readers_to_join(const Operation& op, const Tensor* operand) {
  return op.owner->users_of(operand) | std::views::take(4 * most_joined);
}

// `op` computes the columns of `other` as well: the weights lie one behind the other along `axis`, so do both biases,
// and the wider result is cut into the two former ones. `other` is gone then. Constants are joined when the graph is
// written.
void join_products(Operation& op, Operation& other, size_t axis, const product_names& names);

}  // namespace velt::graph_compiler::op
