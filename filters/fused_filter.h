// A fused filter is a layer object of the C interface that contains two layers. The second layer processes the output
// of the first one.
#pragma once

#include "foundation/filter.h"

#include <velt/fused.h>

#include <optional>

namespace velt {

// The functions that a type of layers must have to be the second of two fused layers.
struct fused_layer_functions {
  const char* dump_title;
  const VELTNDArrayDescriptor& (*input_descriptor)(const void* layer_params);
  const VELTNDArrayDescriptor& (*output_descriptor)(const void* layer_params);

  // Creates the second layer. Logs an error and returns null if `layer_params` are invalid. The layer doesn't refer to
  // `layer_params` after the call.
  void* (*create)(fused_layer_kind kind, const void* layer_params, const filter_parameters* parameters);
  void (*destroy)(void* layer);
  int (*apply)(void* layer, const filter_call& call, bool training);

  // Computes the gradients of the second layer's input and parameters. `call.out` is the output of the second layer.
  // Quantizers have no gradient, so this pointer and the following ones, up to `set_state`, are null for them.
  int (*backward)(void* layer, const filter_call& call, const filter_gradients& gradients,
                  const VELTNDArrayDescriptor* beta_delta, const VELTNDArrayDescriptor* gamma_delta);
  bool (*has_beta)(const void* layer);
  bool (*has_gamma)(const void* layer);
  size_t (*state_size)(const void* layer);
  int (*set_state)(void* layer, const void* state);

  void (*describe)(const void* layer, text<400>& details);
};

// Returns the functions of the second layer, which is a normalization or the quantizer.
const fused_layer_functions& get_second_layer_functions(fused_layer_kind kind);

struct fused_filter : filter_record {
  filter_record* first_layer;
  const fused_layer_functions* second_layer_functions;
  void* second_layer;
  VELTNDArrayDescriptor intermediate_descriptor;  // output of the first layer, without data
  size_t intermediate_stride;                // distance between batch items of the intermediate tensor, in elements
  bool is_in_place;                          // whether the first layer, too, writes to the caller's output
  bool has_bias;
  bool has_activation;                       // whether the first layer has an activation
  filter_parameters parameters;
};

extern const filter_functions fused_normalization_family, fused_quantization_family;

// Returns the number of elements from one item of a packed batch to the next, or nullopt after an overflow.
std::optional<size_t> packed_item_stride(const VELTNDArrayDescriptor& descriptor);

// Creates a fused filter. The parameters of both layers must not be null, and fused filters must support both kinds of
// layers. If a layer can't be created, logs an error and returns null.
fused_filter* create_fused_filter(fused_layer_kind first_layer_kind, const void* first_layer_params,
                                  fused_layer_kind second_layer_kind, const void* second_layer_params,
                                  const fused_layer_functions& second_layer_functions,
                                  const filter_parameters* parameters);

}  // namespace velt
