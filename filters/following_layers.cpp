// The two types of layers that can be the second of two fused layers: normalizations and the quantizer.
#include "filters/fused_filter.h"
#include "ops/normalization/classic/normalization_filter.h"
#include "ops/quantization/classic/quantizer.h"

#include <new>

namespace velt {
namespace {

// The cast is unchecked, as in the helpers below. `layer_params` must point to the struct that
// belongs to the layer kind, because a wrong pairing would compile and then read unrelated memory.
const normalization_layer_parameters& as_normalization_parameters(const void* layer_params) {
  return *static_cast<const normalization_layer_parameters*>(layer_params);
}
normalization_filter& as_normalization(void* layer) { return *static_cast<normalization_filter*>(layer); }
const normalization_filter& as_normalization(const void* layer) {
  return *static_cast<const normalization_filter*>(layer);
}

// Function table through which fused filters reach a normalization without knowing its type. Its
// lambdas capture nothing, and each one casts the untyped pointer back, so a layer may only be
// passed to the table whose `create` made it.
constexpr fused_layer_functions normalization_type = {
    .dump_title = "VELT => NORM ",
    .input_descriptor = [](const void* layer_params) -> const VELTNDArrayDescriptor& {
      // The reference points into the caller's `layer_params`, so it is valid only as long as that
      // struct is.
      return as_normalization_parameters(layer_params).i_desc;
    },
    .output_descriptor = [](const void* layer_params) -> const VELTNDArrayDescriptor& {
      return as_normalization_parameters(layer_params).o_desc;
    },
    .create = [](fused_layer_kind kind, const void* layer_params, const filter_parameters* parameters) -> void* {
      // `kind` is passed on because this one table serves every kind except quantization.
      return normalization_filter_create(kind, &as_normalization_parameters(layer_params), parameters);
    },
    .destroy = [](void* layer) { normalization_filter_destroy(static_cast<normalization_filter*>(layer)); },
    .apply =
        [](void* layer, const filter_call& call, bool training) {
          return VELTNormalizationFilterApplyBatch(layer, call.batch_size, call.in, call.in_stride, call.out,
                                                   call.out_stride, training);
        },
    .backward =
        [](void* layer, const filter_call& call, const filter_gradients& gradients,
           const VELTNDArrayDescriptor* beta_delta, const VELTNDArrayDescriptor* gamma_delta) {
          return normalization_filter_apply_backward_batch(as_normalization(layer), call, gradients, beta_delta,
                                                           gamma_delta);
        },
    .has_beta = [](const void* layer) { return as_normalization(layer).has_beta(); },
    .has_gamma = [](const void* layer) { return as_normalization(layer).has_gamma(); },
    .state_size = [](const void* layer) { return normalization_filter_state_size(as_normalization(layer)); },
    .set_state =
        [](void* layer, const void* state) {
          // Here the untyped `state` is a tensor descriptor. It is dereferenced at once, so it
          // must not be null.
          return normalization_filter_set_state(as_normalization(layer),
                                                *static_cast<const VELTNDArrayDescriptor*>(state));
        },
    .describe = [](const void* layer,
                   text<400>& details) { describe_normalization(as_normalization(layer), details); }};

// The second layer of a fused quantization. Quantizers have no layer objects, so this struct stores the quantizer's
// parameters. The data of scale and bias isn't copied: the caller owns it. The struct also has the allocation functions
// with which the struct itself is freed.
struct stored_quantizer {
  quantization_layer_parameters layer_params;
  filter_parameters parameters;
};
const quantization_layer_parameters& as_quantizer_parameters(const void* layer_params) {
  return *static_cast<const quantization_layer_parameters*>(layer_params);
}

// Returns null if the quantizer is rejected or the allocation fails. Validation runs before the
// allocation, so a rejected quantizer leaves nothing to free.
void* create_quantizer(fused_layer_kind, const void* layer_params, const filter_parameters* parameters) {
  const quantization_layer_parameters& layer = as_quantizer_parameters(layer_params);
  constexpr size_t batch_size = 1, unused_stride = 0;
  constexpr bool validate_only = true;
  if (quantization_filter_apply(&layer, batch_size, unused_stride, unused_stride, validate_only) != 0) return nullptr;
  void* const memory = filter_alloc(parameters, sizeof(stored_quantizer));
  if (!memory) return nullptr;
  // Copies both structs, so the caller's may go away after this call. Null `parameters` become a
  // value-initialized struct, which `destroy` later passes to `filter_free`.
  return new (memory)
      stored_quantizer{.layer_params = layer, .parameters = parameters ? *parameters : filter_parameters{}};
}

// The unnamed last argument is the training flag, which has no effect on a quantizer.
int apply_quantizer(void* layer, const filter_call& call, bool) {
  const auto& [layer_params, parameters] = *static_cast<const stored_quantizer*>(layer);
  // The data pointers of a call go into a local copy, so the stored layer stays unchanged and
  // keeps no pointer to a batch. For an in-place filter, `apply_fused_filter` passes the same
  // buffer as input and output.
  quantization_layer_parameters quantizer = layer_params;
  quantizer.i_desc.data = const_cast<void*>(call.in);
  quantizer.o_desc.data = call.out;
  return VELTDirectApplyQuantizer(&quantizer, &parameters, call.batch_size, call.in_stride, call.out_stride);
}

// The null entries are operations that a quantizer doesn't have. Callers must rule out a quantizer
// before they use them, as `VELTFusedFilterApplyBackwardBatch` does when it rejects
// `fused_quantization`.
constexpr fused_layer_functions quantizer_type = {
    .dump_title = "VELT FIRST FILTER => QUANT ",
    .input_descriptor = [](const void* layer_params) -> const VELTNDArrayDescriptor& {
      return as_quantizer_parameters(layer_params).i_desc;
    },
    .output_descriptor = [](const void* layer_params) -> const VELTNDArrayDescriptor& {
      return as_quantizer_parameters(layer_params).o_desc;
    },
    .create = create_quantizer,
    .destroy =
        [](void* layer) {
          // The parameters are copied out first because they lie inside the block that is being
          // freed. No destructor runs, so a member added to `stored_quantizer` must not own
          // resources.
          const filter_parameters parameters = static_cast<const stored_quantizer*>(layer)->parameters;
          filter_free(&parameters, layer);
        },
    .apply = apply_quantizer,
    .backward = nullptr,
    .has_beta = nullptr,
    .has_gamma = nullptr,
    .state_size = nullptr,
    .set_state = nullptr,
    .describe =
        [](const void* layer, text<400>& details) {
          details = quantization_summary(static_cast<const stored_quantizer*>(layer)->layer_params);
        }};

}  // namespace

const fused_layer_functions& get_second_layer_functions(fused_layer_kind kind) {
  // Any kind other than `VELTQuantization` gets the normalization table, so a new kind that isn't
  // a normalization needs its own case here. Both tables have static storage, so the reference
  // stays valid after the call.
  return kind == VELTQuantization ? quantizer_type : normalization_type;
}

}  // namespace velt
