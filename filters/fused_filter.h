// Fused filters: a layer and what follows it.
#pragma once

#include "foundation/filter.h"

#include <velt/fused.h>

#include <optional>

namespace velt {

// What can follow.
struct following_layer {
  const char* dump_title;
  const VELTNDArrayDescriptor& (*input)(const void* description);
  const VELTNDArrayDescriptor& (*output)(const void* description);

  // Null, with a message, for a description that is not sound. What is created keeps no pointer to the description.
  void* (*create)(fused_layer_kind kind, const void* description, const filter_parameters* parameters);
  void (*destroy)(void* layer);
  int (*apply)(void* layer, const filter_call& call, bool training);

  // From here on null for layers without a gradient. `out` of the call is the layer's own output.
  int (*backward)(void* layer, const filter_call& call, const filter_gradients& gradients,
                  const VELTNDArrayDescriptor* beta_delta, const VELTNDArrayDescriptor* gamma_delta);
  bool (*has_beta)(const void* layer);
  bool (*has_gamma)(const void* layer);
  size_t (*state_size)(const void* layer);
  int (*set_state)(void* layer, const void* state);

  void (*describe)(const void* layer, text<400>& details);
};

// For a kind that can follow: a normalization or the quantizer.
const following_layer& find_following_layer(fused_layer_kind kind);

struct fused_filter : filter_record {
  filter_record* first;
  const following_layer* kind;
  void* second;
  VELTNDArrayDescriptor between;             // the output of the first layer
  size_t between_stride;                     // of its items, where they are kept for the second one
  bool in_place;                             // the second one runs on the caller's output
  bool has_bias;
  bool has_activation;                       // of the first layer, whose gradient needs its output
  filter_parameters parameters;
};

extern const filter_family fused_normalization_family, fused_quantization_family;

// Elements from one item of a batch to the next, without gaps. Nothing when they cannot be counted.
std::optional<size_t> item_stride(const VELTNDArrayDescriptor& descriptor);

// Both descriptions are there and their kinds may be fused. Null, with a message.
fused_filter* create_fused_filter(fused_layer_kind first, const void* first_description, fused_layer_kind second,
                                  const void* second_description, const following_layer& following,
                                  const filter_parameters* parameters);

}  // namespace velt
