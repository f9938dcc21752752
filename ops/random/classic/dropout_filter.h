// The classic dropout layer. No mask is kept: gradients meet the same words as the elements before them.
#pragma once

#include "foundation/filter.h"
#include "foundation/loop_nest.h"
#include "foundation/memory.h"
#include "foundation/view.h"
#include "kernels/random/stream.h"

#include <velt/random.h>

namespace velt {

// Calls move its streams: one at a time.
struct dropout_filter : filter_record {
  float rate;                                  // callers may change it
  uint32_t shared;                             // dimensions whose elements share their fate
  view input, output;                          // their dimensions in the order of the words
  view given_input, given_output;              // as the layer's descriptors have them
  struct streams { pcg32_stream forward, backward; } state;
  kept_filter_parameters parameters;
};

extern const filter_family dropout_family;

// Null, with a message, for a layer that is not sound.
dropout_filter* create_dropout_filter(const dropout_layer_parameters* layer, const filter_parameters* parameters);

// 0; -1, with a message and nothing written or drawn.
int dropout_filter_apply(dropout_filter& filter, const filter_call& call);
int dropout_filter_apply_backward(dropout_filter& filter, size_t batch_size, const filter_gradients& gradients);

// Moves both streams as `draws` decisions would.
void dropout_advance_state(dropout_filter& filter, uint64_t draws);

}  // namespace velt
