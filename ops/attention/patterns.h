// What the patterns of transformer blocks share.
#pragma once

#include "graph/compiler/fusion.h"

namespace velt::graph_compiler {

PatternPointer reshaped(PatternPointer of);

// Whether a product is one in fp16, of matrices of known sizes, with a bias, and nothing unusual.
bool is_fp16_layer(const Tensor& result, PatternMatchResult&);
// Such a product with constant weights, and the names under which it and its operands are recorded.
struct layer_names { std::string_view product, bias, weights; };
PatternPointer layer_of(PatternPointer x, const layer_names& names, PatternPredicate predicate = is_fp16_layer);

// Scratch memory in fp16 for each worker that the target has, but for no more than there is work for.
Tensor* add_slots(const PatternMatchResult& match, const std::string& name, int64_t elements, int64_t most);

}  // namespace velt::graph_compiler
