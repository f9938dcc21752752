// The classic dropout layer. It stores no mask: the backward pass draws the same random words as the forward pass.
#pragma once

#include "foundation/filter.h"
#include "foundation/loop_nest.h"
#include "foundation/memory.h"
#include "foundation/view.h"
#include "kernels/random/stream.h"

#include <velt/random.h>

namespace velt {

// Each call advances the streams, so calls must not be concurrent.
struct dropout_filter : filter_record {
  float rate;                                  // callers can change it
  uint32_t shared_dims;                        // bit k: all elements along dimension k are dropped together
  view input, output;                          // dimensions in the order in which elements get random words
  view declared_input, declared_output;        // as in the layer's descriptors
  struct streams { pcg32_stream forward, backward; } state;
  kept_filter_parameters parameters;
};

extern const filter_family dropout_family;

// Logs an error and returns null if the parameters are invalid.
dropout_filter* create_dropout_filter(const dropout_layer_parameters* layer, const filter_parameters* parameters);

// Return 0. On an error, log it and return -1, without writing elements or advancing a stream.
int dropout_filter_apply(dropout_filter& filter, const filter_call& call);
int dropout_filter_apply_backward(dropout_filter& filter, size_t batch_size, const filter_gradients& gradients);

// Advances both streams by `word_count` words.
void dropout_advance_state(dropout_filter& filter, uint64_t word_count);

}  // namespace velt
