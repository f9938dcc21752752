// Two products of the same rows become one.
#pragma once

#include "graph/compiler/operation.h"

#include <string>

namespace velt::graph_compiler::op {

// How the family calls itself, the binding of its weights, and those in the names of tensors.
struct product_names { std::string family; const char *weights, *weights_in_names; };

// `op` computes the columns of `other` as well: the weights lie one behind the other along `axis`, so do both biases,
// and the wider result is cut into the two former ones. `other` is gone then. Constants are joined when the graph is
// written.
void join_products(Operation& op, Operation& other, size_t axis, const product_names& names);

}  // namespace velt::graph_compiler::op
