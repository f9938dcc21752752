// The classic dropout layer. It doesn't store which elements were dropped: the backward pass draws the same random
// words as the forward pass.
#pragma once

#include "foundation/filter.h"
#include "foundation/loop_nest.h"
#include "foundation/memory.h"
#include "foundation/view.h"
#include "kernels/random/stream.h"

#include <velt/random.h>

namespace velt {

// A dropout layer. Each call advances the layer's streams of random words, so calls must not be concurrent.
struct dropout_filter : filter_record {
  float rate = 0;                              // callers can change the rate
  uint32_t mask_broadcast_dims = 0;            // bit k: all elements along dimension k are dropped together
  // Views of the input and the output. Their dimensions are in the order in which random words are assigned to
  // elements.
  view input = {}, output = {};
  view declared_input = {}, declared_output = {};  // views in the order of the layer's descriptors
  // Callers can save and restore these bytes, so the layout must not change.
  struct streams { pcg32_stream forward{}, backward{}; } state{};
  filter_parameters parameters{};
};

extern const filter_functions dropout_family;

// Creates a dropout layer. Logs an error and returns null if the parameters are invalid.
dropout_filter* create_dropout_filter(const dropout_layer_parameters* layer, const filter_parameters* parameters);

// These functions return 0 on success. If the arguments are invalid, they log an error and return -1, without writing
// elements or advancing a stream of random words.
int dropout_filter_apply(dropout_filter& filter, const filter_call& call);
int dropout_filter_apply_backward(dropout_filter& filter, size_t batch_size, const filter_gradients& gradients);

// Skips `word_count` random words in the streams of the forward and of the backward pass.
void dropout_advance_state(dropout_filter& filter, uint64_t word_count);

}  // namespace velt
