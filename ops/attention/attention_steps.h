// Attention as a graph spells it out: queries times keys, a scale, a mask, a softmax, times values.
#pragma once

#include "graph/ir/access.h"
#include "ops/matmul/records.h"

#include <span>
#include <vector>

namespace velt {

struct attention_steps {
  velt_graph_matmul_params scores, output;               // the products
  view queries, keys, values, out;                       // with data; their shapes are what the products say
  view place;                                            // of the scores: [..., queries, keys], without gaps or data
  std::span<std::byte> scores_room, weights_room;        // their memory, and that of what the softmax makes of them
  view scale, mask, bias;                                // without data where there is none; masks are added
  bool is_divided = false;                               // by the scale, which else multiplies
  view condition, filling;                               // scores become the filling, a number, where the condition
  bool hides = false;                                    // has this value
  // Rows that the second product computes together: those of several heads that share values.
  size_t joined_rows = 0;
  size_t operations = 0;
};

// Whether a softmax follows in time. Nearly all products are told apart by this, and cost no more.
bool may_be_attention(std::span<const IR::SerializedOperationV3> operations);

// Whether such operations begin with all steps, and nobody else looks at what lies between them. Nothing has data while
// memory `is_planned`.
bool read_steps(const GraphInternal& context, std::span<const IR::SerializedOperationV3> operations,
                attention_steps& steps, bool is_planned = false);

// Where the matrices of a head begin, in elements.
struct attention_head { size_t queries, keys, values, out; };

// Every head of every item, in the order of the scores; empty when the products walk those in another way.
std::vector<attention_head> list_heads(const attention_steps& steps);

}  // namespace velt
