#include "filters/fused_filter.h"

#include "filters/trace/traced_call.h"
#include "foundation/layout.h"
#include "foundation/memory.h"
#include "foundation/report_exception.h"
#include "ops/arithmetic/classic/arithmetic_filter.h"

#include <velt/convolution.h>
#include <velt/fully_connected.h>

#include <new>

namespace velt {
namespace {

// How error messages refer to the first layer in a fused filter.
struct first_layer_texts {
  const char* error_prefix;    // beginning of all messages if the second layer is a normalization
  const char* name;            // name of the layer in these messages
  const char* quantized_name;  // name of the layer if the second layer is a quantizer
};

// Properties of the first layer in a fused filter, for checks and error messages.
struct first_layer_properties {
  first_layer_texts texts;
  const VELTNDArrayDescriptor* output_descriptor;
  bool has_bias, has_activation;
  VELTFilter (*create)(const void* layer_params, const filter_parameters* parameters);
};

template <class Layer, VELTFilter (*create)(const Layer*, const filter_parameters*)>
VELTFilter create_layer(const void* layer_params, const filter_parameters* parameters) {
  return create(static_cast<const Layer*>(layer_params), parameters);
}

template <class Layer, VELTFilter (*create)(const Layer*, const filter_parameters*)>
first_layer_properties make_weighted_layer_info(const void* layer_params, const first_layer_texts& texts) {
  const auto& layer = *static_cast<const Layer*>(layer_params);
  return {.texts = texts,
          .output_descriptor = &layer.o_desc,
          .has_bias = layer.bias.data != nullptr,
          .has_activation = layer.activation.function != VELTActivationFunctionIdentity,
          .create = create_layer<Layer, create>};
}

template <VELTFilter (*create)(const conv_layer_parameters*, const filter_parameters*)>
first_layer_properties make_convolution_info(const void* layer_params) {
  return make_weighted_layer_info<conv_layer_parameters, create>(
      layer_params, {.error_prefix = "VELT Fused Convolution and Normalization",
                     .name = "convolution",
                     .quantized_name = "Convolution"});
}

// Stores the properties of an arithmetic layer in `info`, which will be the first of two fused layers.
// `arithmetic_function_fields` points to an array with an operand for each input, followed by one for the output. Logs
// an error and returns false if the function isn't supported.
bool read_arithmetic_properties(const arithmetic_layer_parameters& layer, first_layer_properties& info) {
  const bool has_layer = layer.arithmetic_function <= VELTArithmeticErf;   // Later functions only exist in graphs.
  const size_t input_count = has_layer ? arithmetic_function_input_count(layer.arithmetic_function) : 0;
  if (input_count == 0 || !layer.arithmetic_function_fields)
    return log_error("VELT Fused Arithmetic and Normalization: unsupported arithmetic function");
  const auto* const operands = static_cast<const arithmetic_operand*>(layer.arithmetic_function_fields);
  const arithmetic_operand& output = operands[input_count];
  info = {.texts = {.error_prefix = "VELT Fused Arithmetic and Normalization",
                    .name = "arithmetic",
                    .quantized_name = ""},         // a quantizer can't follow an arithmetic layer
          .output_descriptor = &output.descriptor,
          .has_bias = false,
          .has_activation = layer.activation.function != VELTActivationFunctionIdentity,
          .create = create_layer<arithmetic_layer_parameters, VELTFilterCreateLayerArithmetic>};
  return true;
}

// Stores the properties of a layer in `info`: its output, whether it has a bias and an activation, the function that
// creates it, and texts for error messages. The layer will be the first of two fused layers, so `kind` must be one of
// the types that can be. Logs an error and returns false if the parameters are invalid.
bool read_first_layer_properties(fused_layer_kind kind, const void* layer_params, first_layer_properties& info) {
  switch (kind) {
    case VELTConvolution:
      info = make_convolution_info<VELTFilterCreateLayerConvolution>(layer_params);
      return true;
    case VELTTransposedConvolution:
      info = make_convolution_info<VELTFilterCreateLayerTransposedConvolution>(layer_params);
      return true;
    case VELTFullyConnected:
      info = make_weighted_layer_info<fully_connected_layer_parameters, VELTFilterCreateLayerFullyConnected>(
          layer_params, {.error_prefix = "VELT Fused Fully Connected and Normalization",
                         .name = "fully connected",
                         .quantized_name = "Fully Connected"});
      return true;
    default:                                       // VELTArithmetic
      return read_arithmetic_properties(*static_cast<const arithmetic_layer_parameters*>(layer_params), info);
  }
}

// `check_normalization_input` and `check_quantizer_input` return whether the second layer can read the output of the
// first one. Otherwise they log an error and return false.
bool check_normalization_input(const first_layer_properties& info, const VELTNDArrayDescriptor& output,
                               const VELTNDArrayDescriptor& input) {
  if (output.data_type == input.data_type && ndarray_shapes_compatible(output, input)) return true;
  return log_error(
      "%s: Error %s output descriptor and normalization input descriptor must have the same sizes and strides",
      info.texts.error_prefix, info.texts.name);
}
// Whether a quantizer, the second of two fused layers, can read the output of the first layer. Both descriptors must
// have the same layout, type, sizes and strides. Logs an error and returns false if they differ. `info` has the name of
// the first layer for these messages.
bool check_quantizer_input(const first_layer_properties& info, const VELTNDArrayDescriptor& output,
                           const VELTNDArrayDescriptor& input) {
  const auto report_mismatch = [&](const char* properties) {
    return log_error("VELT Fused Compute and Quantization: Error %s %s must match", info.texts.quantized_name,
                     properties);
  };
  if (output.layout != input.layout) return report_mismatch("output layout and Quantization input layout");
  if (output.data_type != input.data_type) return report_mismatch("output data type and Quantization input data type");
  for (size_t k = 0; k < descriptor_size_count(output.layout); ++k) {
    if (output.size[k] != input.size[k])
      return report_mismatch("output descriptor sizes and Quantization input descriptor sizes");
    if (output.stride[k] != input.stride[k])
      return report_mismatch("output descriptor strides and Quantization input descriptor strides");
  }
  return true;
}

void destroy_fused_filter(filter_record* base) {
  auto* const filter = static_cast<fused_filter*>(base);
  const filter_parameters parameters = filter->parameters;
  VELTFilterDestroy(filter->first_layer);
  filter->second_layer_functions->destroy(filter->second_layer);
  filter_free(&parameters, filter);
}

void dump_fused_filter(const filter_record& base, const filter_call& call, const char* call_text) {
  const auto& filter = static_cast<const fused_filter&>(base);
  log_dump_line("VELT FUSED ", "", call_text, &filter.parameters);
  if (filter.type == filter_type::fused_quantization) {
    platform::log("VELT FIRST FILTER:");
    log_filter_call(*filter.first_layer, call, call_text);
  }
  details_text details;
  filter.second_layer_functions->describe(filter.second_layer, details);
  platform::log(text<256>("%s%s", filter.second_layer_functions->dump_title, details.c_str()).c_str());
}

}  // namespace

const filter_functions fused_normalization_family = {
    .destroy = destroy_fused_filter,
    .state_size =
        [](const filter_record& base) {
          const auto& filter = static_cast<const fused_filter&>(base);
          return filter.second_layer_functions->state_size(filter.second_layer);
        },
    .set_state =
        [](filter_record& base, const void* state) {
          auto& filter = static_cast<fused_filter&>(base);
          return filter.second_layer_functions->set_state(filter.second_layer, state);
        },
    .log_call = dump_fused_filter};

const filter_functions fused_quantization_family = {.destroy = destroy_fused_filter, .log_call = dump_fused_filter};

std::optional<size_t> packed_item_stride(const VELTNDArrayDescriptor& descriptor) {
  view tensor;
  if (ndarray_to_canonical(descriptor, tensor) != 0) return std::nullopt;
  size_t stride = 1;
  for (size_t k = 0; k < tensor.rank; ++k) {
    const auto dimension_span = checked_mul(tensor.size[k], static_cast<size_t>(tensor.stride[k]));
    if (!dimension_span) return std::nullopt;
    stride = std::max(stride, *dimension_span);
  }
  return stride;
}

static filter_type get_fused_type(fused_layer_kind first_layer_kind, fused_layer_kind second_layer_kind) {
  if (second_layer_kind == VELTQuantization) return filter_type::fused_quantization;
  if (first_layer_kind == VELTArithmetic) return filter_type::fused_arithmetic;
  return filter_type::fused_normalization;
}

// Creates a layer object that contains two layers, of which the second one processes the output of the first one. The
// second layer is a normalization or a quantizer. Checks first that it can read the output of the first layer. Returns
// null after logging an error.
fused_filter* create_fused_filter(fused_layer_kind first_layer_kind, const void* first_layer_params,
                                  fused_layer_kind second_layer_kind, const void* second_layer_params,
                                  const fused_layer_functions& second_layer_functions,
                                  const filter_parameters* parameters) {
  first_layer_properties info;
  if (!read_first_layer_properties(first_layer_kind, first_layer_params, info)) return nullptr;
  const bool is_quantization = second_layer_kind == VELTQuantization;
  const char* const error_prefix = is_quantization ? "VELT Fused Compute and Quantization" : info.texts.error_prefix;
  const auto report_error = [&](const char* reason) {
    return report_failure_with_errno<nullptr>("%s%s", error_prefix, reason);
  };

  // The first layer writes the intermediate tensor, which is the input of the second layer.
  const VELTNDArrayDescriptor intermediate = ndarray_with_strides(*info.output_descriptor);
  const VELTNDArrayDescriptor input =
      ndarray_with_strides(second_layer_functions.input_descriptor(second_layer_params));
  const VELTNDArrayDescriptor output =
      ndarray_with_strides(second_layer_functions.output_descriptor(second_layer_params));
  const bool is_input_valid = is_quantization ? check_quantizer_input(info, intermediate, input)
                                              : check_normalization_input(info, intermediate, input);
  if (!is_input_valid) return nullptr;
  const std::optional<size_t> intermediate_stride = packed_item_stride(intermediate);
  void* const memory = intermediate_stride ? filter_alloc(parameters, sizeof(fused_filter)) : nullptr;
  if (!memory) return report_error(": Error memory allocation failed");

  auto* const filter = new (memory) fused_filter{};
  filter->type = get_fused_type(first_layer_kind, second_layer_kind);
  filter->second_layer_functions = &second_layer_functions;
  filter->intermediate_descriptor = intermediate;
  filter->intermediate_stride = *intermediate_stride;
  // Normalizations can read and write the same memory. So the first layer writes to the caller's output if the
  // normalization's input and output have the same layout. `check_normalization_input` has made sure that the
  // intermediate tensor has the layout of the input.
  filter->is_in_place =
      !is_quantization && output.data_type == input.data_type && ndarray_shapes_compatible(output, input);
  filter->has_bias = info.has_bias;
  filter->has_activation = info.has_activation;
  if (parameters) filter->parameters = *parameters;

  filter->first_layer = static_cast<filter_record*>(info.create(first_layer_params, parameters));
  const bool has_first_layer = filter->first_layer != nullptr;
  if (has_first_layer)
    filter->second_layer = second_layer_functions.create(second_layer_kind, second_layer_params, parameters);
  if (filter->second_layer) return filter;

  VELTFilterDestroy(filter->first_layer);          // does nothing if the layer is null
  filter_free(parameters, filter);
  // If the first layer was created, the second one has failed. Only a quantizer has a message of its own for this.
  if (has_first_layer && is_quantization) return report_failure_with_errno<nullptr>("VELT Quantization filter failed");
  return report_error(" create filter failed");
}

}  // namespace velt

using namespace velt;

// Creates a layer object that contains two layers, of which the second one processes the output of the first one.
// `filter_type` has the types of both layers, and `layer_params` their parameters. Logs an error and returns null if
// this combination isn't supported.
VELTFilter VELTFilterCreateFusedLayer(uint64_t number_of_fused_filters, const fused_layer_kind* filter_type,
                                      const void** layer_params, const filter_parameters* filter_params) try {
  const default_fp_environment fp_environment;
  const auto report_error = [](const char* reason) {
    return report_failure<nullptr>("VELT Fused Filter: Error %s", reason);
  };
  if (number_of_fused_filters != 2)
    return report_error("number_of_fused_filters is not 2. currently supporting only 2 fused filters");
  if (!filter_type) return report_error("filter_type is NULL");
  if (!layer_params) return report_error("layer_params is NULL");
  const fused_layer_kind first = filter_type[0], second = filter_type[1];
  const bool can_be_first = first == VELTConvolution || first == VELTFullyConnected ||
                            first == VELTTransposedConvolution || first == VELTArithmetic;
  if (!can_be_first)
    return report_error(
        "currently supporting first filter of VELTConvolution, VELTFullyConnected, VELTTransposedConvolution, or "
        "VELTArithmetic type only");
  const bool is_normalization = second >= VELTBatchNorm && second <= VELTGroupNorm;
  if (!is_normalization && second != VELTQuantization)
    return report_error(
        "currently supporting second filter of VELTBatchNorm, VELTInstanceNorm, VELTLayerNorm, VELTGroupNorm and "
        "VELTQuantization types only");
  if (!layer_params[0]) return report_error("layer_params[0] is NULL");
  if (!layer_params[1]) return report_error("layer_params[1] is NULL");
  if (first == VELTArithmetic && second == VELTQuantization) return report_error("unknown fused filter type");
  return create_fused_filter(first, layer_params[0], second, layer_params[1], get_second_layer_functions(second),
                             filter_params);
} catch (const std::exception& exception) { return report_exception(exception); }
