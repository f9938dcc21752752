#include "filters/fused_filter.h"
#include "filters/trace/traced_call.h"
#include "foundation/layout.h"
#include "foundation/memory.h"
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
  int report_empty_batch() const { return report_if_verbose(" Warning: Batch size is 0, nothing to do"), 0; }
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
  return filter.type == filter_type::fused_arithmetic
             ? VELTArithmeticFilterApplyBatch(filter.first_layer, batch_size, inputs.count, inputs.data, inputs.strides,
                                              out, out_stride)
             : VELTFilterApplyBatch(filter.first_layer, batch_size, *inputs.data, *inputs.strides, out, out_stride);
}

int apply_fused_filter(const fused_filter& filter, size_t batch_size, const fused_inputs& inputs, void* out,
                       size_t out_stride, bool training) {
  if (!check_batch_size(batch_size, {out_stride})) return -1;
  const bool is_arithmetic = filter.type == filter_type::fused_arithmetic;
  const auto run_first_layer = [&](void* first_out, size_t first_out_stride) {
    if (apply_first_layer(filter, batch_size, inputs, first_out, first_out_stride) == 0) return true;
    is_arithmetic ? multi_input_forward_errors.report_if_verbose(": Error arithmetic filter apply failed")
                  : forward_errors.report_if_verbose(": Error first filter apply failed");
    return false;
  };
  if (filter.is_in_place) {
    if (!run_first_layer(out, out_stride)) return -1;
    return filter.second_layer_functions->apply(filter.second_layer, {batch_size, out, out_stride, out, out_stride},
                                                training);
  }
  const size_t intermediate_stride = filter.intermediate_stride;
  const call_scratch intermediate_buffer(filter.parameters, checked_mul(batch_size, intermediate_stride),
                                         get_data_size(filter.intermediate_descriptor.data_type));
  if (!intermediate_buffer.data) return forward_errors.report_if_verbose(": Error malloc failed");
  if (!run_first_layer(intermediate_buffer.data, intermediate_stride)) return -1;
  return filter.second_layer_functions->apply(
      filter.second_layer, {batch_size, intermediate_buffer.data, intermediate_stride, out, out_stride}, training);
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
  std::optional<size_t> stride;
  call_scratch buffer;
  VELTNDArrayDescriptor descriptor;
  intermediate_delta(const fused_filter& filter, size_t batch_size, const VELTNDArrayDescriptor& out_delta)
      : stride(packed_item_stride(out_delta)),
        buffer(filter.parameters, checked_mul(stride, batch_size),
               get_data_size(choose_intermediate_delta_type(filter, out_delta.data_type))),
        descriptor(out_delta) {
    descriptor.flags = 0;
    descriptor.data = buffer.data;
    descriptor.data_type = choose_intermediate_delta_type(filter, out_delta.data_type);
    if (buffer.data) std::memset(buffer.data, 0, batch_size * *stride * get_data_size(descriptor.data_type));
  }
};

// The output of the first of two fused layers, which is needed for the gradient of its activation. The forward call
// doesn't keep this output, so it is computed again.
struct first_layer_output {
  std::optional<call_scratch> buffer;    // only allocated if the first layer has an activation
  const void* data = nullptr;
  size_t stride = 0;
  bool has_succeeded = true;
  first_layer_output(const fused_filter& filter, size_t batch_size, const fused_inputs& inputs) {
    if (!filter.has_activation) return;
    buffer.emplace(filter.parameters, checked_mul(batch_size, filter.intermediate_stride),
                   get_data_size(filter.intermediate_descriptor.data_type));
    data = buffer->data, stride = filter.intermediate_stride;
    has_succeeded = data && apply_first_layer(filter, batch_size, inputs, buffer->data, stride) == 0;
  }
};

// Whether the gradient of an arithmetic layer needs an input that the forward call has overwritten with its output.
// With an activation, the gradient needs all inputs.
bool has_overwritten_input(const fused_filter& filter, const fused_inputs& inputs, const void* out) {
  const auto& arithmetic = static_cast<const arithmetic_filter&>(*filter.first_layer);
  for (size_t i = 0; out && inputs.data && i < std::min(inputs.count, arithmetic.input_count()); ++i)
    if (inputs.data[i] == out && (filter.has_activation || arithmetic.get_gradient_input_mask() >> i & 1)) return true;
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

// Sets the gradients of all parameters to 0, which is their value for an empty batch.
void zero_parameter_gradients(const filter_record& base, size_t input_count, VELTNDArrayDescriptor** in_delta,
                              const VELTNDArrayDescriptor* const* delta_parameters) {
  const bool is_arithmetic = base.type == filter_type::fused_arithmetic;
  if (delta_parameters && is_arithmetic) zero_gradients({delta_parameters[0], delta_parameters[1]});
  if (delta_parameters && base.type == filter_type::fused_normalization) {
    zero_gradients({delta_parameters[0], delta_parameters[2], delta_parameters[3]});
    zero_bias_gradient(static_cast<const fused_filter&>(base).first_layer, delta_parameters[1]);
  }
  if (is_arithmetic)
    VELTArithmeticFilterApplyBackwardBatch(static_cast<const fused_filter&>(base).first_layer, 0, input_count,
                                           nullptr, nullptr, in_delta, nullptr, nullptr, 0, nullptr, 0);
}

int apply_second_layer_backward(const error_reporter& reporter, const fused_filter& filter, size_t batch_size,
                                const void* out, size_t out_stride, const VELTNDArrayDescriptor& out_delta,
                                size_t out_delta_stride, const second_layer_deltas& deltas,
                                const intermediate_delta& intermediate_gradient) {
  if (!check_batch_size(batch_size, {out_stride, out_delta_stride})) return -1;
  const filter_call second_call{batch_size, nullptr, 0, const_cast<void*>(out), out_stride};
  const filter_gradients gradients{
      &intermediate_gradient.descriptor, *intermediate_gradient.stride, &out_delta, out_delta_stride, nullptr, nullptr};
  if (filter.second_layer_functions->backward(filter.second_layer, second_call, gradients, deltas.beta, deltas.gamma) ==
      0)
    return 0;
  return reporter.report_if_verbose(": Error normalization backward failed");
}

}  // namespace
}  // namespace velt

using namespace velt;

int VELTFusedFilterApplyBatch(VELTFilter filter, size_t batch_size, const void* in, size_t in_stride, void* out,
                              size_t out_stride, bool training) {
  if (!filter) return forward_errors.report_error(": Error filter is NULL");
  if (batch_size == 0) return forward_errors.report_empty_batch();
  const filter_record& base = *as_filter_base(filter);
  if (!is_fused(base)) return forward_errors.report_if_verbose(wrong_filter_error);
  log_call_if_verbose(base, {batch_size, in, in_stride, out, out_stride}, {}, {.training = training});
  const traced_call trace("Filter", &base, "FWD", batch_size);
  if (base.type == filter_type::fused_arithmetic)
    return VELTFusedFilterApplyMultiInputBatch(filter, batch_size, 1, &in, &in_stride, out, out_stride, training);
  return apply_fused_filter(static_cast<const fused_filter&>(base), batch_size, {1, &in, &in_stride}, out, out_stride,
                            training);
}

int VELTFusedFilterApplyMultiInputBatch(VELTFilter filter, size_t batch_size, size_t number_of_inputs, const void** in,
                                        const size_t* in_stride, void* out, size_t out_stride, bool training) {
  if (!filter) return multi_input_forward_errors.report_error(": Error filter is NULL");
  const filter_record& base = *as_filter_base(filter);
  const traced_call trace("Filter", &base, "FWD", batch_size);
  if (batch_size == 0) return multi_input_forward_errors.report_empty_batch();
  if (base.type != filter_type::fused_arithmetic)
    return multi_input_forward_errors.report_if_verbose(only_arithmetic_error);
  return apply_fused_filter(static_cast<const fused_filter&>(base), batch_size, {number_of_inputs, in, in_stride},
                            out, out_stride, training);
}

int VELTFusedFilterApplyBackwardBatch(VELTFilter filter, size_t batch_size, const void* in, size_t in_stride,
                                      VELTNDArrayDescriptor* in_delta, size_t in_delta_stride, const void* out,
                                      size_t out_stride, const VELTNDArrayDescriptor* out_delta,
                                      size_t out_delta_stride, VELTNDArrayDescriptor** delta_parameters) {
  if (!filter) return backward_errors.report_error(": Error filter is NULL");
  const filter_record& base = *as_filter_base(filter);
  if (batch_size == 0)
    return zero_parameter_gradients(base, 1, &in_delta, delta_parameters), backward_errors.report_empty_batch();
  if (!out_delta) return backward_errors.report_error(": output delta is NULL");
  if (!delta_parameters) return backward_errors.report_error(": Error delta_parameters is NULL");
  if (base.type == filter_type::fused_quantization)
    return backward_errors.report_if_verbose(": Error - fused compute and quantization gradient is not support ");
  if (base.type == filter_type::fused_arithmetic)
    return VELTFusedFilterApplyBackwardMultiInputBatch(filter, batch_size, 1, &in, &in_stride, &in_delta,
                                                       &in_delta_stride, out, out_stride, out_delta, out_delta_stride,
                                                       delta_parameters);
  if (base.type != filter_type::fused_normalization) return backward_errors.report_if_verbose(wrong_filter_error);
  log_call_if_verbose(base, {batch_size, in, in_stride, const_cast<void*>(out), out_stride}, {in_delta});
  const traced_call trace("FusedFilter", &base, "BWD", batch_size);

  const auto& fused = static_cast<const fused_filter&>(base);
  VELTNDArrayDescriptor *const weights_delta = delta_parameters[0], *const bias_delta = delta_parameters[1];
  const second_layer_deltas deltas{delta_parameters[2], delta_parameters[3]};
  if (!weights_delta) return report_missing_delta(backward_errors, "Weight");
  if (!bias_delta && fused.has_bias) return report_missing_delta(backward_errors, "bias");
  if (check_normalization_deltas(backward_errors, fused, deltas) != 0) return -1;
  const intermediate_delta intermediate_gradient(fused, batch_size, *out_delta);
  if (!intermediate_gradient.buffer.data ||
      apply_second_layer_backward(backward_errors, fused, batch_size, out, out_stride, *out_delta, out_delta_stride,
                                  deltas, intermediate_gradient) != 0)
    return -1;
  const first_layer_output first_output(fused, batch_size, {1, &in, &in_stride});
  if (!first_output.has_succeeded) return -1;
  return VELTFilterApplyBackwardBatch(fused.first_layer, batch_size, in, in_stride, in_delta, in_delta_stride,
                                      first_output.data, first_output.stride, &intermediate_gradient.descriptor,
                                      *intermediate_gradient.stride, weights_delta, bias_delta);
}

int VELTFusedFilterApplyBackwardMultiInputBatch(VELTFilter filter, size_t batch_size, size_t number_of_inputs,
                                                const void** in, const size_t* in_stride,
                                                VELTNDArrayDescriptor** in_delta, const size_t* in_delta_stride,
                                                const void* out, size_t out_stride,
                                                const VELTNDArrayDescriptor* out_delta, size_t out_delta_stride,
                                                VELTNDArrayDescriptor** delta_parameters) {
  if (!filter) return multi_input_backward_errors.report_error(": Error filter is NULL");
  const filter_record& base = *as_filter_base(filter);
  const traced_call trace("Filter", &base, "BWD", batch_size);
  if (batch_size == 0)
    return zero_parameter_gradients(base, number_of_inputs, in_delta, delta_parameters),
           multi_input_backward_errors.report_empty_batch();
  if (!out_delta) return multi_input_backward_errors.report_error(": output delta is NULL");
  if (base.type != filter_type::fused_arithmetic)
    return multi_input_backward_errors.report_if_verbose(only_arithmetic_error);

  const auto& fused = static_cast<const fused_filter&>(base);
  second_layer_deltas deltas;
  if (delta_parameters) deltas = {delta_parameters[0], delta_parameters[1]};
  if (check_normalization_deltas(multi_input_backward_errors, fused, deltas) != 0) return -1;
  if (has_overwritten_input(fused, {number_of_inputs, in, in_stride}, out))
    return multi_input_backward_errors.report_error(": the gradient needs an input which the output has replaced");
  const intermediate_delta intermediate_gradient(fused, batch_size, *out_delta);
  if (!intermediate_gradient.buffer.data)
    return report_failure("VELT Arithmetic Backward Multi-Input: failed to allocate memory");
  if (apply_second_layer_backward(multi_input_backward_errors, fused, batch_size, out, out_stride, *out_delta,
                                  out_delta_stride, deltas, intermediate_gradient) != 0)
    return -1;
  const first_layer_output first_output(fused, batch_size, {number_of_inputs, in, in_stride});
  if (!first_output.has_succeeded) return -1;
  return VELTArithmeticFilterApplyBackwardBatch(fused.first_layer, batch_size, number_of_inputs, in, in_stride,
                                                in_delta, in_delta_stride, first_output.data, first_output.stride,
                                                &intermediate_gradient.descriptor, *intermediate_gradient.stride);
}
