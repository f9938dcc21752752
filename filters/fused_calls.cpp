#include "filters/fused_filter.h"
#include "filters/trace/traced_call.h"
#include "foundation/layout.h"
#include "foundation/memory.h"
#include "foundation/report_exception.h"
#include "ops/arithmetic/classic/arithmetic_filter.h"

#include <velt/arithmetic.h>

#include <algorithm>
#include <cstring>
#include <optional>

namespace velt {
namespace {

// Logs the errors of a C function that computes two fused layers. Messages begin with "VELT Fused Filter" and
// `function_suffix`.
struct error_reporter {
  const char* function_suffix;
  int report_error(const char* reason) const {
    return velt::report_failure("VELT Fused Filter%s%s", function_suffix, reason);
  }
  template <class... T> int report_if_verbose(format_for<T...> reason, T... values) const {
    return velt::report_failure_if_verbose("VELT Fused Filter%s%s", function_suffix,
                                           reason.to_text(values...).c_str());
  }
  int report_empty_batch() const {
    report_if_verbose(" Warning: Batch size is 0, nothing to do");
    return 0;
  }
};
constexpr error_reporter forward_errors{""}, backward_errors{" Backward"}, multi_input_forward_errors{" Multi-Input"},
    multi_input_backward_errors{" Backward Multi-Input"};

constexpr const char* wrong_filter_error =
    ": Error wrong filter, this function should only be used for a filter created with VELTFilterCreateFusedLayer";
constexpr const char* only_arithmetic_error = ": Error - only fused arithmetic and normalization is supported.";

bool is_fused(const filter_record& filter) {
  return filter.type == filter_type::fused_normalization || filter.type == filter_type::fused_quantization ||
         filter.type == filter_type::fused_arithmetic;
}

// The inputs of the first of two fused layers. Only arithmetic layers can have more than one input.
struct fused_inputs {
  size_t count;
  const void** data;
  const size_t* strides;
};

int apply_first_layer(const fused_filter& filter, size_t batch_size, const fused_inputs& inputs, void* out,
                      size_t out_stride) {
  if (filter.type == filter_type::fused_arithmetic)
    return VELTArithmeticFilterApplyBatch(filter.first_layer, batch_size, inputs.count, inputs.data, inputs.strides,
                                          out, out_stride);
  return VELTFilterApplyBatch(filter.first_layer, batch_size, inputs.data[0], inputs.strides[0], out, out_stride);
}

// Logs that the first layer has failed, and returns -1.
int report_first_layer_failure(const fused_filter& filter) {
  if (filter.type == filter_type::fused_arithmetic)
    return multi_input_forward_errors.report_if_verbose(": Error arithmetic filter apply failed");
  return forward_errors.report_if_verbose(": Error first filter apply failed");
}

// Computes two fused layers for a batch. The output of the first one is stored in `out` if the second layer can work in
// place there, otherwise in memory that is only allocated for this call. Returns 0, or a nonzero value after an error.
// `training` is only for the second layer, which may be a normalization. Strides are the distances between batch items,
// in elements.
int apply_fused_filter(const fused_filter& filter, size_t batch_size, const fused_inputs& inputs, void* out,
                       size_t out_stride, bool training) {
  if (!check_batch_size(batch_size, {out_stride})) return -1;
  const auto apply_second_layer = [&](const void* in, size_t in_stride) {
    const filter_call call = {
        .batch_size = batch_size, .in = in, .in_stride = in_stride, .out = out, .out_stride = out_stride};
    return filter.second_layer_functions->apply(filter.second_layer, call, training);
  };
  if (filter.is_in_place) {
    if (apply_first_layer(filter, batch_size, inputs, out, out_stride) != 0) return report_first_layer_failure(filter);
    return apply_second_layer(out, out_stride);
  }
  const size_t intermediate_stride = filter.intermediate_stride;
  const call_scratch intermediate(filter.parameters, checked_mul(batch_size, intermediate_stride),
                                  get_data_size(filter.intermediate_descriptor.data_type));
  if (!intermediate.data) return forward_errors.report_if_verbose(": Error malloc failed");
  if (apply_first_layer(filter, batch_size, inputs, intermediate.data, intermediate_stride) != 0)
    return report_first_layer_failure(filter);
  return apply_second_layer(intermediate.data, intermediate_stride);
}

// Returns the data type for the gradient of the intermediate tensor, which is the output of the first layer. The result
// is the type of the output gradient if the first layer supports it, otherwise the type of the intermediate tensor.
// Only fully connected layers support a gradient whose type differs from that of the tensor, and not if the gradient is
// fp16.
VELTDataType choose_intermediate_delta_type(const fused_filter& filter, VELTDataType out_delta_type) {
  const bool supports_out_delta_type =
      filter.first_layer->type == filter_type::fully_connected && out_delta_type != VELTDataTypeFloat16;
  return supports_out_delta_type ? out_delta_type : filter.intermediate_descriptor.data_type;
}

// The gradient of the intermediate tensor, which is the output of the first layer and the input of the second one.
struct intermediate_delta {
  call_scratch buffer;                   // has no data if the allocation failed
  VELTNDArrayDescriptor descriptor;
  size_t stride;                         // distance between batch items, in elements

  intermediate_delta(const fused_filter& filter, size_t batch_size, const VELTNDArrayDescriptor& out_delta)
      : intermediate_delta(filter, batch_size, out_delta, packed_item_stride(out_delta)) {}

 private:
  // `item_stride` is nullopt after an overflow. The allocation then fails.
  intermediate_delta(const fused_filter& filter, size_t batch_size, const VELTNDArrayDescriptor& out_delta,
                     std::optional<size_t> item_stride)
      : buffer(filter.parameters, checked_mul(item_stride, batch_size),
               get_data_size(choose_intermediate_delta_type(filter, out_delta.data_type))),
        descriptor(out_delta), stride(item_stride.value_or(0)) {
    descriptor.flags = 0;
    descriptor.data = buffer.data;
    descriptor.data_type = choose_intermediate_delta_type(filter, out_delta.data_type);
    if (buffer.data) std::memset(buffer.data, 0, batch_size * stride * get_data_size(descriptor.data_type));
  }
};

// The output of the first of two fused layers, which is needed for the gradient of its activation. The forward call
// doesn't keep this output, so it is computed again. Without an activation, `data` is null.
struct first_layer_output {
  std::optional<call_scratch> buffer;    // only allocated if the first layer has an activation
  const void* data = nullptr;
  size_t stride = 0;
  bool has_succeeded = true;
  first_layer_output(const fused_filter& filter, size_t batch_size, const fused_inputs& inputs) {
    if (!filter.has_activation) return;
    buffer.emplace(filter.parameters, checked_mul(batch_size, filter.intermediate_stride),
                   get_data_size(filter.intermediate_descriptor.data_type));
    data = buffer->data;
    stride = filter.intermediate_stride;
    has_succeeded = data && apply_first_layer(filter, batch_size, inputs, buffer->data, stride) == 0;
  }
};

// Whether the gradient of an arithmetic layer needs an input that the forward call has overwritten with its output.
// With an activation, the gradient needs all inputs.
bool has_overwritten_input(const fused_filter& filter, const fused_inputs& inputs, const void* out) {
  if (!out || !inputs.data) return false;
  const auto& arithmetic = static_cast<const arithmetic_filter&>(*filter.first_layer);
  const size_t input_count = std::min(inputs.count, arithmetic.input_count());
  for (size_t i = 0; i < input_count; ++i) {
    const bool is_overwritten = inputs.data[i] == out;
    const bool is_needed = filter.has_activation || (arithmetic.get_gradient_input_mask() >> i & 1) != 0;
    if (is_overwritten && is_needed) return true;
  }
  return false;
}

// Descriptors for the gradients of a normalization's parameters beta and gamma. A descriptor is null if the caller
// doesn't provide it.
struct second_layer_deltas {
  const VELTNDArrayDescriptor *beta = nullptr, *gamma = nullptr;
};

int report_missing_delta(const error_reporter& reporter, const char* name) {
  return reporter.report_if_verbose(
      ": Error %s delta pointer is NULL. backward computation of all active "
      "parameters must be done in a single function call. ",
      name);
}

int check_normalization_deltas(const error_reporter& reporter, const fused_filter& filter,
                               const second_layer_deltas& deltas) {
  if (!deltas.beta && filter.second_layer_functions->has_beta(filter.second_layer))
    return report_missing_delta(reporter, "normalization beta");
  if (!deltas.gamma && filter.second_layer_functions->has_gamma(filter.second_layer))
    return report_missing_delta(reporter, "normalization gamma");
  return 0;
}

// Sets the gradients of a filter's parameters to 0, which is their value for an empty batch.
void zero_normalization_gradients(const filter_record& base, const VELTNDArrayDescriptor* const* delta_parameters) {
  if (!delta_parameters) return;
  const VELTNDArrayDescriptor* const weights_delta = delta_parameters[0];
  const VELTNDArrayDescriptor* const bias_delta = delta_parameters[1];
  const VELTNDArrayDescriptor* const beta_delta = delta_parameters[2];
  const VELTNDArrayDescriptor* const gamma_delta = delta_parameters[3];
  zero_gradients({weights_delta, beta_delta, gamma_delta});
  zero_bias_gradient(static_cast<const fused_filter&>(base).first_layer, bias_delta);
}
void zero_arithmetic_gradients(const filter_record& base, size_t input_count, VELTNDArrayDescriptor** in_delta,
                               const VELTNDArrayDescriptor* const* delta_parameters) {
  if (delta_parameters) {
    const VELTNDArrayDescriptor* const beta_delta = delta_parameters[0];
    const VELTNDArrayDescriptor* const gamma_delta = delta_parameters[1];
    zero_gradients({beta_delta, gamma_delta});
  }
  // For an empty batch, this function only sets the gradients of trainable inputs to 0.
  constexpr size_t batch_size = 0;
  VELTArithmeticFilterApplyBackwardBatch(static_cast<const fused_filter&>(base).first_layer, batch_size, input_count,
                                         nullptr, nullptr, in_delta, nullptr, nullptr, 0, nullptr, 0);
}
void zero_parameter_gradients(const filter_record& base, size_t input_count, VELTNDArrayDescriptor** in_delta,
                              const VELTNDArrayDescriptor* const* delta_parameters) {
  if (base.type == filter_type::fused_normalization) zero_normalization_gradients(base, delta_parameters);
  if (base.type == filter_type::fused_arithmetic)
    zero_arithmetic_gradients(base, input_count, in_delta, delta_parameters);
}

// Computes the gradients of the second of two fused layers: those of its parameters, and that of its input. The latter
// is the gradient of the intermediate tensor, which is the output of the first layer, and is written to the buffer of
// `intermediate_gradient`. `call` and `gradients` are the arguments for both layers together.
int apply_second_layer_backward(const error_reporter& reporter, const fused_filter& filter, const filter_call& call,
                                const filter_gradients& gradients, const second_layer_deltas& deltas,
                                const intermediate_delta& intermediate_gradient) {
  if (!check_batch_size(call.batch_size, {call.out_stride, gradients.out_delta_stride})) return -1;
  // `second_call` has no input: the forward call has freed the input of the second layer, or overwritten it.
  const filter_call second_call = {
      .batch_size = call.batch_size, .out = call.out, .out_stride = call.out_stride};
  const filter_gradients second_gradients = {.in_delta = &intermediate_gradient.descriptor,
                                             .in_delta_stride = intermediate_gradient.stride,
                                             .out_delta = gradients.out_delta,
                                             .out_delta_stride = gradients.out_delta_stride};
  const int status = filter.second_layer_functions->backward(filter.second_layer, second_call, second_gradients,
                                                             deltas.beta, deltas.gamma);
  if (status != 0) return reporter.report_if_verbose(": Error normalization backward failed");
  return 0;
}

// Computes the gradients of two fused layers: a layer with weights, and a normalization that processes its output.
// First computes those of the normalization. The gradient of its input is that of the first layer's output, from which
// the gradients of the first layer follow. `deltas` are the gradients of the normalization's parameters, and
// `gradients` those of the others.
int apply_fused_normalization_backward(const fused_filter& filter, const filter_call& call,
                                       const filter_gradients& gradients, const second_layer_deltas& deltas) {
  if (!gradients.weights_delta) return report_missing_delta(backward_errors, "Weight");
  if (!gradients.bias_delta && filter.has_bias) return report_missing_delta(backward_errors, "bias");
  if (check_normalization_deltas(backward_errors, filter, deltas) != 0) return -1;
  const intermediate_delta intermediate_gradient(filter, call.batch_size, *gradients.out_delta);
  if (!intermediate_gradient.buffer.data) return -1;
  if (apply_second_layer_backward(backward_errors, filter, call, gradients, deltas, intermediate_gradient) != 0)
    return -1;
  const void* in = call.in;
  const fused_inputs single_input = {.count = 1, .data = &in, .strides = &call.in_stride};
  // Executes the first layer again if it has an activation, whose gradient needs the output.
  const first_layer_output first_output(filter, call.batch_size, single_input);
  if (!first_output.has_succeeded) return -1;
  return VELTFilterApplyBackwardBatch(filter.first_layer, call.batch_size, call.in, call.in_stride, gradients.in_delta,
                                      gradients.in_delta_stride, first_output.data, first_output.stride,
                                      &intermediate_gradient.descriptor, intermediate_gradient.stride,
                                      gradients.weights_delta, gradients.bias_delta);
}

}  // namespace
}  // namespace velt

using namespace velt;

// Computes two fused layers, which `filter` contains, for a batch. The second one is a normalization or a quantizer.
// With `training`, a normalization keeps the intermediate results that the backward call reads. Returns 0, or -1 after
// an error. Strides are the distances between batch items, in elements.
int VELTFusedFilterApplyBatch(VELTFilter filter, size_t batch_size, const void* in, size_t in_stride, void* out,
                              size_t out_stride, bool training) try {
  if (!filter) return forward_errors.report_error(": Error filter is NULL");
  if (batch_size == 0) return forward_errors.report_empty_batch();
  const filter_record& base = *as_filter_base(filter);
  if (!is_fused(base)) return forward_errors.report_if_verbose(wrong_filter_error);
  const filter_call call = {
      .batch_size = batch_size, .in = in, .in_stride = in_stride, .out = out, .out_stride = out_stride};
  log_call_if_verbose(base, call, {}, {.training = training});
  const traced_call trace("Filter", &base, "FWD", batch_size);
  // Arithmetic layers are computed by the function for several inputs, also if they have a single one.
  if (base.type == filter_type::fused_arithmetic)
    return VELTFusedFilterApplyMultiInputBatch(filter, batch_size, 1, &in, &in_stride, out, out_stride, training);
  const fused_inputs single_input = {.count = 1, .data = &in, .strides = &in_stride};
  return apply_fused_filter(static_cast<const fused_filter&>(base), batch_size, single_input, out, out_stride,
                            training);
} catch (const std::exception& exception) { return report_exception(exception); }

int VELTFusedFilterApplyMultiInputBatch(VELTFilter filter, size_t batch_size, size_t number_of_inputs, const void** in,
                                        const size_t* in_stride, void* out, size_t out_stride, bool training) try {
  if (!filter) return multi_input_forward_errors.report_error(": Error filter is NULL");
  const filter_record& base = *as_filter_base(filter);
  const traced_call trace("Filter", &base, "FWD", batch_size);
  if (batch_size == 0) return multi_input_forward_errors.report_empty_batch();
  if (base.type != filter_type::fused_arithmetic)
    return multi_input_forward_errors.report_if_verbose(only_arithmetic_error);
  const fused_inputs inputs = {.count = number_of_inputs, .data = in, .strides = in_stride};
  return apply_fused_filter(static_cast<const fused_filter&>(base), batch_size, inputs, out, out_stride, training);
} catch (const std::exception& exception) { return report_exception(exception); }

// Computes the gradients of two fused layers for a batch. The second one is a normalization. `out_delta` is the
// gradient of its output, and `in_delta` that of the first layer's input. `delta_parameters` has the gradients of
// weights, bias, beta and gamma, in this order. Quantizers have no gradient. Strides are the distances between batch
// items, in elements.
int VELTFusedFilterApplyBackwardBatch(VELTFilter filter, size_t batch_size, const void* in, size_t in_stride,
                                      VELTNDArrayDescriptor* in_delta, size_t in_delta_stride, const void* out,
                                      size_t out_stride, const VELTNDArrayDescriptor* out_delta,
                                      size_t out_delta_stride, VELTNDArrayDescriptor** delta_parameters) try {
  if (!filter) return backward_errors.report_error(": Error filter is NULL");
  const filter_record& base = *as_filter_base(filter);
  if (batch_size == 0) {
    constexpr size_t input_count = 1;
    zero_parameter_gradients(base, input_count, &in_delta, delta_parameters);
    return backward_errors.report_empty_batch();
  }
  if (!out_delta) return backward_errors.report_error(": output delta is NULL");
  if (!delta_parameters) return backward_errors.report_error(": Error delta_parameters is NULL");
  if (base.type == filter_type::fused_quantization)
    return backward_errors.report_if_verbose(": Error - fused compute and quantization gradient is not support ");
  // Arithmetic layers are handled by the function for several inputs. They have no weights, so `delta_parameters` only
  // has the gradients of beta and gamma.
  if (base.type == filter_type::fused_arithmetic)
    return VELTFusedFilterApplyBackwardMultiInputBatch(filter, batch_size, 1, &in, &in_stride, &in_delta,
                                                       &in_delta_stride, out, out_stride, out_delta, out_delta_stride,
                                                       delta_parameters);
  if (base.type != filter_type::fused_normalization) return backward_errors.report_if_verbose(wrong_filter_error);
  const filter_call call = {.batch_size = batch_size,
                            .in = in,
                            .in_stride = in_stride,
                            .out = const_cast<void*>(out),
                            .out_stride = out_stride};
  log_call_if_verbose(base, call, {.in_delta = in_delta});
  const traced_call trace("FusedFilter", &base, "BWD", batch_size);
  const filter_gradients gradients = {.in_delta = in_delta,
                                      .in_delta_stride = in_delta_stride,
                                      .out_delta = out_delta,
                                      .out_delta_stride = out_delta_stride,
                                      .weights_delta = delta_parameters[0],
                                      .bias_delta = delta_parameters[1]};
  const second_layer_deltas deltas = {.beta = delta_parameters[2], .gamma = delta_parameters[3]};
  return apply_fused_normalization_backward(static_cast<const fused_filter&>(base), call, gradients, deltas);
} catch (const std::exception& exception) { return report_exception(exception); }

// Computes the gradients of two fused layers for a batch: an arithmetic layer with one or more inputs, and a
// normalization that processes its output. `in`, `in_stride`, `in_delta` and `in_delta_stride` have an element for each
// input. `delta_parameters` has the gradients of the normalization's beta and gamma. Returns 0 on success. Strides are
// the distances between batch items, in elements.
int VELTFusedFilterApplyBackwardMultiInputBatch(VELTFilter filter, size_t batch_size, size_t number_of_inputs,
                                                const void** in, const size_t* in_stride,
                                                VELTNDArrayDescriptor** in_delta, const size_t* in_delta_stride,
                                                const void* out, size_t out_stride,
                                                const VELTNDArrayDescriptor* out_delta, size_t out_delta_stride,
                                                VELTNDArrayDescriptor** delta_parameters) try {
  const error_reporter& errors = multi_input_backward_errors;
  if (!filter) return errors.report_error(": Error filter is NULL");
  const filter_record& base = *as_filter_base(filter);
  const traced_call trace("Filter", &base, "BWD", batch_size);
  if (batch_size == 0) {
    zero_parameter_gradients(base, number_of_inputs, in_delta, delta_parameters);
    return errors.report_empty_batch();
  }
  if (!out_delta) return errors.report_error(": output delta is NULL");
  if (base.type != filter_type::fused_arithmetic) return errors.report_if_verbose(only_arithmetic_error);

  const auto& fused = static_cast<const fused_filter&>(base);
  second_layer_deltas deltas;
  if (delta_parameters) deltas = {.beta = delta_parameters[0], .gamma = delta_parameters[1]};
  if (check_normalization_deltas(errors, fused, deltas) != 0) return -1;
  const fused_inputs inputs = {.count = number_of_inputs, .data = in, .strides = in_stride};
  if (has_overwritten_input(fused, inputs, out))
    return errors.report_error(": the gradient needs an input which the output has replaced");

  // The normalization comes first. The gradient of its input is that of the arithmetic layer's output.
  const intermediate_delta intermediate_gradient(fused, batch_size, *out_delta);
  if (!intermediate_gradient.buffer.data)
    return report_failure("VELT Arithmetic Backward Multi-Input: failed to allocate memory");
  const filter_call call = {.batch_size = batch_size, .out = const_cast<void*>(out), .out_stride = out_stride};
  const filter_gradients gradients = {.out_delta = out_delta, .out_delta_stride = out_delta_stride};
  if (apply_second_layer_backward(errors, fused, call, gradients, deltas, intermediate_gradient) != 0) return -1;
  // Executes the arithmetic layer again if it has an activation, whose gradient needs the output.
  const first_layer_output first_output(fused, batch_size, inputs);
  if (!first_output.has_succeeded) return -1;
  return VELTArithmeticFilterApplyBackwardBatch(fused.first_layer, batch_size, number_of_inputs, in, in_stride,
                                                in_delta, in_delta_stride, first_output.data, first_output.stride,
                                                &intermediate_gradient.descriptor, intermediate_gradient.stride);
} catch (const std::exception& exception) { return report_exception(exception); }
