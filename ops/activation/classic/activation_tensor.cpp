#include "ops/activation/classic/activation_tensor.h"

#include "foundation/layout.h"
#include "kernels/conversion/descriptor_conversion.h"
#include "ops/activation/classic/activation_filter.h"
#include "ops/activation/classic/softmax_groups.h"
#include "ops/activation/run_activation.h"

#include <cmath>

namespace velt {
namespace {

// --- Softmax -------------------------------------------------------------------------------------------------

// Returns a mask of the dimensions that a softmax covers by default.
uint32_t default_softmax_axes(VELTDataLayout layout, const view& tensor) {
  if (layout == VELTDataLayoutImageCHW) return default_softmax_axes_of_image(tensor.size);
  const bool is_first_major = (layout & 0x8001) == 0x8001;
  return is_first_major ? 1u << (layout_rank(layout) - 1) : 1u;
}

view with_data(view tensor, const void* data) {
  tensor.data = const_cast<void*>(data);
  return tensor;
}

}  // namespace

bool check_fused_activation(const VELTActivation& activation, const VELTNDArrayDescriptor& output) {
  if (!check_activation_layer({output, output, activation, 0})) return false;
  // A fused activation must be one of those that kernels can apply to an output.
  return is_layer_activation(activation.function) ||
         activation.function == VELTActivationFunctionPReLUPerChannel ||
         report_failure<false>("VELT Activation Apply: activation function not supported");
}

bool is_elementwise_activation(const VELTActivation& activation) {
  return activation.function != VELTActivationFunctionIdentity && !is_softmax(activation.function) &&
         activation.function != VELTActivationFunctionPReLUPerChannel;
}

VELTActivation with_single_slope(VELTActivation activation) {
  if (activation.function == VELTActivationFunctionPReLUPerChannel)
    activation.function = VELTActivationFunctionLeakyReLU;
  return activation;
}

int apply_fused_activation(const VELTActivation& fused, VELTDataLayout layout, const view& output,
                           const filter_parameters& parameters) {
  const VELTActivation activation = with_single_slope(fused);
  const size_t threads = layer_thread_count(parameters);
  if (is_softmax(activation.function))
    return apply_softmax(activation, default_softmax_axes(layout, output), {output, output}, parameters, threads);
  const activation_operand output_operand{output.data, output.data_type};
  run_planned_activation(activation, plan_classic_activation<2>({output, output}, activation.function, threads),
                         output_operand, output_operand, threads);
  return 0;
}

VELTActivation with_rounded_bounds(VELTActivation activation, const VELTNDArrayDescriptor& output) {
  const VELTNDArrayDescriptor fp32 = type_descriptor(VELTDataTypeFloat32);
  const auto round_to_output_type = [&](float& bound) {
    if (std::isnan(bound)) return;                     // NaN stands for a missing bound
    alignas(8) std::byte element[8];
    convert_descriptor_elements(element, output, &bound, fp32, 1);
    convert_descriptor_elements(&bound, fp32, element, output, 1);
  };
  switch (activation.function) {
    case VELTActivationFunctionClamp: round_to_output_type(activation.alpha); [[fallthrough]];
    case VELTActivationFunctionClampedReLU:
    case VELTActivationFunctionThresholdedReLU: round_to_output_type(activation.beta); break;
    default: break;
  }
  return activation;
}

int apply_fused_activation_backward(const VELTActivation& activation, VELTDataLayout layout, const view& output,
                                    const void* out_delta, void* in_delta, const filter_parameters& parameters) {
  const size_t threads = layer_thread_count(parameters);
  if (is_softmax(activation.function))
    return apply_softmax_backward(activation, default_softmax_axes(layout, output),
                                  {{with_data(output, in_delta), with_data(output, out_delta), output}}, parameters,
                                  threads);
  const VELTDataType type = output.data_type;
  const VELTActivation rounded_activation = with_rounded_bounds(activation, type_descriptor(type));
  parallel_elementwise(plan_classic_activation<1>({output}, activation.function, threads),
                       [&](const auto& offset, size_t n) {
    const auto element_address = [&](auto* data) { return element_ptr(data, type, offset[0]); };
    apply_activation_backward(rounded_activation,
                              {.data_type = type,
                               .out = element_address(output.data),
                               .out_delta = element_address(out_delta),
                               .in_delta_type = type,
                               .in_delta = element_address(in_delta)},
                              n);
  }, threads);
  return 0;
}

}  // namespace velt
