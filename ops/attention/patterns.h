// Building blocks for patterns that match parts of transformers.
#pragma once

#include "graph/compiler/fusion.h"

namespace velt::graph_compiler {

PatternPointer make_reshape_pattern(PatternPointer source);

// Whether a tensor is the product of static fp16 matrices, such as in a linear layer, without options that fused blocks
// don't support.
bool is_fp16_linear_layer(const Tensor& result, PatternMatchResult&);
// Returns a pattern for a linear layer with constant weights. `names` has the names under which a match stores the
// product, the bias and the weights.
struct layer_names { std::string_view product, bias, weights; };
PatternPointer make_linear_layer_pattern(PatternPointer x, const layer_names& names,
                                         PatternPredicate predicate = is_fp16_linear_layer);

// Adds an fp16 scratch tensor with a row for each core of the target, but not more than `max_threads` rows. Its name
// contains `user`, the operation that needs it.
Tensor* add_scratch_per_thread(const PatternMatchResult& match, const std::string& user, int64_t elements_per_thread,
                               int64_t max_threads);

}  // namespace velt::graph_compiler
