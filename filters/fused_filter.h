// Fused filters: two layers, of which the second one processes the output of the first one.
#pragma once

#include "foundation/filter.h"

#include <velt/fused.h>

#include <optional>

namespace velt {

// The functions of a layer type that can be the second layer.
struct following_layer {
  const char* dump_title;
  const VELTNDArrayDescriptor& (*input)(const void* description);
  const VELTNDArrayDescriptor& (*output)(const void* description);

  // Creates a layer, which keeps no pointer to the description. If the description is invalid, logs an error and
  // returns null.
  void* (*create)(fused_layer_kind kind, const void* description, const filter_parameters* parameters);
  void (*destroy)(void* layer);
  int (*apply)(void* layer, const filter_call& call, bool training);

  // The following functions are null for layers without a gradient. `call.out` is the output of this layer.
  int (*backward)(void* layer, const filter_call& call, const filter_gradients& gradients,
                  const VELTNDArrayDescriptor* beta_delta, const VELTNDArrayDescriptor* gamma_delta);
  bool (*has_beta)(const void* layer);
  bool (*has_gamma)(const void* layer);
  size_t (*state_size)(const void* layer);
  int (*set_state)(void* layer, const void* state);

  void (*describe)(const void* layer, text<400>& details);
};

// Returns the functions of a normalization or of the quantizer.
const following_layer& find_following_layer(fused_layer_kind kind);

struct fused_filter : filter_record {
  filter_record* first_layer;
  const following_layer* second_type;
  void* second_layer;
  VELTNDArrayDescriptor intermediate;        // descriptor of the first layer's output
  size_t intermediate_stride;                // between batch items of the intermediate tensor, in elements
  bool is_in_place;                          // both layers write to the caller's output
  bool has_bias;
  bool has_activation;                       // of the first layer, so its gradient needs its output
  filter_parameters parameters;
};

extern const filter_family fused_normalization_family, fused_quantization_family;

// Returns the distance between packed batch items in elements, or nullopt if it overflows.
std::optional<size_t> item_stride(const VELTNDArrayDescriptor& descriptor);

// Creates a fused filter. The descriptions must not be null, and the kinds must be supported. Logs an error and returns
// null on failure.
fused_filter* create_fused_filter(fused_layer_kind first_kind, const void* first_description,
                                  fused_layer_kind second_kind, const void* second_description,
                                  const following_layer& second_type, const filter_parameters* parameters);

}  // namespace velt
