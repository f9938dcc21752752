// Functions that the patterns of transformer blocks share.
#pragma once

#include "graph/compiler/fusion.h"

namespace velt::graph_compiler {

PatternPointer reshaped(PatternPointer source);

// Whether the result is a product of static fp16 matrices that a fused block can compute, such as a linear layer.
bool is_fp16_linear_layer(const Tensor& result, PatternMatchResult&);
// Returns a pattern for a linear layer with constant weights. `names` are those under which a match records the
// product, its bias and its weights.
struct layer_names { std::string_view product, bias, weights; };
PatternPointer linear_layer_pattern(PatternPointer x, const layer_names& names,
                                    PatternPredicate predicate = is_fp16_linear_layer);

// Adds an fp16 scratch tensor with a slot for each core of the target, but at most `max_slots`.
Tensor* add_scratch_slots(const PatternMatchResult& match, const std::string& name, int64_t elements,
                          int64_t max_slots);

}  // namespace velt::graph_compiler
