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

// The operations that read a tensor, as far as one looks for another product there. Thousands may: the first ones have
// to do.
inline auto readers_to_join(const Operation& op, const Tensor* operand) {
  return op.owner->users_of(operand) | std::views::take(4 * most_joined);
}

// Whether a processor gains from joining weights: it has more work for all threads at once then, until it is enough.
// Functions that read them apart, as those for a single row may, need large ones a second time in the graph.
bool pays_to_join(const Tensor& weights, const Tensor& others);

// Whether an operation needs what is computed from the result of another one, but for the operand that both share.
bool waits_for(const Operation& op, std::string_view shared, const Operation& other);

// Whether the sizes of all operands but the shared one are known, as those of what is joined are sums.
bool has_known_sizes(const Operation& op, std::string_view shared);

// Another product that reads the operand `shared` as this one does, and that fits. Neither waits for the other.
template <class Op, class F> Op* find_sibling(const Op& op, std::string_view shared, F&& fits) {
  if (!has_known_sizes(op, shared)) return nullptr;
  for (Operation* user : readers_to_join(op, op.input(shared))) {
    auto* other = dynamic_cast<Op*>(user);
    if (other && other != &op && other->input(shared) == op.input(shared) && op.joined + other->joined <= most_joined &&
        has_known_sizes(*other, shared) && fits(*other) && !waits_for(op, shared, *other) &&
        !waits_for(*other, shared, op))
      return other;
  }
  return nullptr;
}

// `op` computes the columns of `other` as well: the weights lie one behind the other along `axis`, so do both biases,
// and the wider result is cut into the two former ones. `other` is gone then. Constants are joined when the graph is
// written.
void join_products(Operation& op, Operation& other, size_t axis, const product_names& names);

}  // namespace velt::graph_compiler::op
