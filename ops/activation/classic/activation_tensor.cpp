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
  return is_first_major_layout(layout) ? 1u << (layout_rank(layout) - 1) : 1u;
}

view with_data(view tensor, const void* data) {
  tensor.data = const_cast<void*>(data);
  return tensor;
}

}  // namespace

bool check_fused_activation(const VELTActivation& activation, const VELTNDArrayDescriptor& output) {
  const activation_layer_parameters layer{
      .input_desc = output, .output_desc = output, .activation = activation, .axis_mask = 0};
  if (!check_activation_layer(layer)) return false;
  // A fused activation must be one of those that kernels can apply to an output.
  const bool is_prelu = activation.function == VELTActivationFunctionPReLUPerChannel;
  if (!is_layer_activation(activation.function) && !is_prelu)
    return report_failure<false>("VELT Activation Apply: activation function not supported");
  return true;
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
  const activation_operand output_operand{.data = output.data, .type = output.data_type};
  const nest_plan<2> plan = plan_classic_activation<2>({output, output}, activation.function, threads);
  run_planned_activation(activation, plan, output_operand, output_operand, threads);
  return 0;
}

// Gradients that are computed from the output compare it with the bounds of the function, to find clamped elements. The
// output was rounded to its type, so the bounds must be rounded, too. The switch needs a case for each function for
// which `gradient_from_output` in backward_kernels.cpp compares the output with alpha or beta.
VELTActivation with_rounded_bounds(VELTActivation activation, const VELTNDArrayDescriptor& output) {
  const VELTNDArrayDescriptor fp32 = type_descriptor(VELTDataTypeFloat32);
  const auto round_to_output_type = [&](float bound) {
    if (std::isnan(bound)) return bound;                 // NaN stands for a missing bound
    constexpr size_t one_element = 1;
    alignas(8) std::byte element[8];                     // has space for any element type
    convert_descriptor_elements(element, output, &bound, fp32, one_element);
    convert_descriptor_elements(&bound, fp32, element, output, one_element);
    return bound;
  };
  switch (activation.function) {
    case VELTActivationFunctionClamp:
      activation.alpha = round_to_output_type(activation.alpha);
      activation.beta = round_to_output_type(activation.beta);
      break;
    case VELTActivationFunctionClampedReLU:
    case VELTActivationFunctionThresholdedReLU:
      activation.beta = round_to_output_type(activation.beta);
      break;
    default: break;
  }
  return activation;
}

// Computes the gradient of the input of an activation that a layer has applied to its output. `output` has the results
// of the activation, from which the derivative is computed. `in_delta` and `out_delta` have the same strides.
int apply_fused_activation_backward(const VELTActivation& activation, VELTDataLayout layout, const view& output,
                                    const void* out_delta, void* in_delta, const filter_parameters& parameters) {
  const size_t threads = layer_thread_count(parameters);
  if (is_softmax(activation.function)) {
    const softmax_gradient gradient{
        .operands = {with_data(output, in_delta), with_data(output, out_delta), output}};
    return apply_softmax_backward(activation, default_softmax_axes(layout, output), gradient, parameters, threads);
  }
  const VELTDataType type = output.data_type;
  const VELTActivation rounded_activation = with_rounded_bounds(activation, type_descriptor(type));
  const auto process_run = [&](const auto& offset, size_t n) {
    const activation_backward_operands operands{.data_type = type,
                                                .out = element_ptr(output.data, type, offset[0]),
                                                .out_delta = element_ptr(out_delta, type, offset[0]),
                                                .in_delta_type = type,
                                                .in_delta = element_ptr(in_delta, type, offset[0])};
    apply_activation_backward(rounded_activation, operands, n);
  };
  parallel_elementwise(plan_classic_activation<1>({output}, activation.function, threads), process_run, threads);
  return 0;
}

}  // namespace velt
