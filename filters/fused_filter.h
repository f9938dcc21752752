// Fused filters: a layer and a second one that processes its output.
#pragma once

#include "foundation/filter.h"

#include <velt/fused.h>

#include <optional>

namespace velt {

// The functions of a kind of layer that can be the second one.
struct following_layer {
  const char* dump_title;
  const VELTNDArrayDescriptor& (*input)(const void* description);
  const VELTNDArrayDescriptor& (*output)(const void* description);

  // Returns null, after a message, for an invalid description. The new layer keeps no pointer to the description.
  void* (*create)(fused_layer_kind kind, const void* description, const filter_parameters* parameters);
  void (*destroy)(void* layer);
  int (*apply)(void* layer, const filter_call& call, bool training);

  // The following functions are null for layers without a gradient. `out` of the call is the layer's own output.
  int (*backward)(void* layer, const filter_call& call, const filter_gradients& gradients,
                  const VELTNDArrayDescriptor* beta_delta, const VELTNDArrayDescriptor* gamma_delta);
  bool (*has_beta)(const void* layer);
  bool (*has_gamma)(const void* layer);
  size_t (*state_size)(const void* layer);
  int (*set_state)(void* layer, const void* state);

  void (*describe)(const void* layer, text<400>& details);
};

// Returns the functions for a kind that can be the second layer: a normalization or the quantizer.
const following_layer& find_following_layer(fused_layer_kind kind);

struct fused_filter : filter_record {
  filter_record* first;
  const following_layer* kind;
  void* second;
  VELTNDArrayDescriptor between;             // the output of the first layer
  size_t between_stride;                     // of its batch items, if they are kept for the second layer
  bool in_place;                             // the second layer works in place on the caller's output
  bool has_bias;
  bool has_activation;                       // of the first layer, whose gradient needs its output
  filter_parameters parameters;
};

extern const filter_family fused_normalization_family, fused_quantization_family;

// Returns the distance between packed batch items in elements, or nullopt after an overflow.
std::optional<size_t> item_stride(const VELTNDArrayDescriptor& descriptor);

// Both descriptions must be given, and their kinds must be fusible. Returns null after a message.
fused_filter* create_fused_filter(fused_layer_kind first, const void* first_description, fused_layer_kind second,
                                  const void* second_description, const following_layer& following,
                                  const filter_parameters* parameters);

}  // namespace velt
