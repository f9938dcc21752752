#include "ops/activation/classic/activation_tensor.h"

#include "foundation/layout.h"
#include "kernels/activation/activation.h"
#include "ops/activation/classic/activation_filter.h"
#include "ops/activation/classic/softmax_sets.h"

namespace velt {
namespace {

// All channels begin with one slope.
VELTActivation without_channels(VELTActivation activation) {
  if (activation.function == VELTActivationFunctionPReLUPerChannel)
    activation.function = VELTActivationFunctionLeakyReLU;
  return activation;
}

// Calls f(offset, count) for contiguous pieces, on as many threads as they are worth.
template <class F>
void for_each_stretch(const VELTActivation& activation, const view& tensor, size_t threads, F&& f) {
  run_plan<1> plan{canonical_split_contiguous(tensor), {}, {}};
  const activation_function* const function = find_activation_function(activation.function);
  plan.split = split_classic({plan.nest.rows(), 1, plan.nest.run, true}, !function->cheap, threads);
  run_elements(
      plan, [&](const auto& offset, size_t n) { f(offset[0], n); }, threads);
}

// --- Softmax -------------------------------------------------------------------------------------------------

// The dimensions of the view that one set of elements covers.
uint32_t default_axes(VELTDataLayout layout, const view& tensor) {
  if (layout == VELTDataLayoutImageCHW) return softmax_axes_of_image(tensor.size);
  const bool is_first_major = (layout & 0x8001) == 0x8001;
  return is_first_major ? 1u << (layout_rank(layout) - 1) : 1u;
}

activation_operand operand_of(const view& tensor, const void* data) {
  activation_operand operand{tensor, elements_of_type(tensor.data_type)};
  operand.tensor.data = const_cast<void*>(data);
  return operand;
}

}  // namespace

bool check_fused_activation(const VELTActivation& activation, const VELTNDArrayDescriptor& output) {
  if (!check_activation_layer({output, output, activation, 0})) return false;
  switch (activation.function) {
    // Nothing computes these on an output.
    case VELTActivationFunctionIntegerLinearSaturate:
    case VELTActivationFunctionIntegerLinearSaturatePerChannel:
    case VELTActivationFunctionGumbel:
    case VELTActivationFunctionGumbelMax:
      return refuse("VELT Activation Apply: activation function not supported", false);
    default:
      return true;
  }
}

bool is_elementwise_activation(const VELTActivation& activation) {
  return activation.function != VELTActivationFunctionIdentity && !is_softmax(activation.function) &&
         activation.function != VELTActivationFunctionPReLUPerChannel;
}

int apply_fused_activation(const VELTActivation& given, VELTDataLayout layout, const view& output,
                           const filter_parameters& parameters) {
  const VELTActivation activation = without_channels(given);
  if (is_softmax(activation.function))
    return softmax_sets<1>(default_axes(layout, output), {operand_of(output, output.data)})
        .run(parameters, thread_count_of(parameters), true, [&](const auto& rows, size_t n) {
          apply_bias_and_activation(VELTDataTypeFloat32, rows[0], rows[0], activation, n, 0);
        });
  const ptrdiff_t size = static_cast<ptrdiff_t>(element_bytes(output.data_type));
  for_each_stretch(activation, output, thread_count_of(parameters), [&](ptrdiff_t offset, size_t n) {
    std::byte* const data = static_cast<std::byte*>(output.data) + offset * size;
    apply_bias_and_activation(output.data_type, data, data, activation, n, 0);
  });
  return 0;
}

int apply_fused_activation_backward(const VELTActivation& activation, VELTDataLayout layout, const view& output,
                                    const void* out_delta, void* in_delta, const filter_parameters& parameters) {
  if (is_softmax(activation.function))
    return softmax_sets<3>(default_axes(layout, output), {operand_of(output, in_delta), operand_of(output, out_delta),
                                                          operand_of(output, output.data)})
        .run(parameters, thread_count_of(parameters), false, [&](const auto& rows, size_t n) {
          activation_backward_operands operands;
          operands.in_delta = rows[0];
          operands.out_delta = rows[1];
          operands.out = rows[2];
          apply_activation_backward(activation, operands, n);
        });
  const ptrdiff_t size = static_cast<ptrdiff_t>(element_bytes(output.data_type));
  for_each_stretch(activation, output, thread_count_of(parameters), [&](ptrdiff_t offset, size_t n) {
    activation_backward_operands operands;
    operands.data_type = operands.in_delta_type = output.data_type;
    operands.out = static_cast<const std::byte*>(output.data) + offset * size;
    operands.out_delta = static_cast<const std::byte*>(out_delta) + offset * size;
    operands.in_delta = static_cast<std::byte*>(in_delta) + offset * size;
    apply_activation_backward(activation, operands, n);
  });
  return 0;
}

}  // namespace velt
