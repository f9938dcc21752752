/*
 * Picks the way a convolution layer is computed, or returns an empty optional if there is none.
 * `choose_convolution_engine` puts the layer through a chain of tests, and the first that settles
 * the matter returns, so each later test relies on what the earlier ones have ruled out. The
 * helpers above it read only the layer's description and the filter's parameters.
 * `dedicated_engine` turns the family of a dedicated kernel into the order in which terms are
 * added and the value that sums start from.
 */
#include "ops/convolution/classic/engine.h"

#include "foundation/element.h"
#include "foundation/layout.h"
#include "foundation/message.h"
#include "kernels/activation/activation.h"
#include "ops/convolution/choice.h"
#include "ops/convolution/version_2.h"

#include <velt/compile.h>

#include <algorithm>
#include <iterator>

namespace velt {
namespace {

bool has_pads(const conv_layer_parameters& layer) {
  return std::ranges::any_of(pads_of(layer), [](uint64_t pad) { return pad != 0; });
}
bool is_packed(const VELTNDArrayDescriptor& d) { return ndarray_packed_count(d) != 0; }
bool is_fp32(const VELTNDArrayDescriptor& d) { return d.data_type == VELTDataTypeFloat32; }
bool is_byte(const VELTNDArrayDescriptor& d) {
  return d.data_type == VELTDataTypeInt8 || d.data_type == VELTDataTypeUInt8;
}

// Short rows of many channels in groups, on one thread.
bool is_customized(const conv_layer_parameters& layer, const filter_parameters* parameters) {
  // Either flag alone rules this path out, unlike the test in `choose_convolution_engine`, which
  // looks for low memory without the client's pointer.
  if (!parameters || parameters->flags & (low_memory | VELTFlagsUseClientPtr) || parameters->thread_count != 1)
    return false;
  const VELTNDArrayDescriptor &in = layer.i_desc, &out = layer.o_desc, &w = layer.w_desc;
  constexpr size_t widths[] = {6, 8, 12, 16, 32};
  // The output channels of a group must be a multiple of 16: 64 channels in 2 groups give 32 and
  // pass, 48 in 2 groups give 24 and don't.
  return !is_softmax(layer.activation.function) && is_fp32(in) && is_fp32(out) && is_fp32(w) &&
         (!layer.bias.data || is_fp32(layer.bias)) && is_packed(in) && is_packed(out) && is_packed(w) &&
         std::ranges::find(widths, in.size[0]) != std::end(widths) && layer.groups >= 2 && in.size[1] == 1 &&
         out.size[1] == 1 && w.size[0] == 1 && w.size[1] == 1 && !has_pads(layer) && layer.x_stride == 1 &&
         layer.y_stride == 1 && layer.x_dilation == 1 && layer.y_dilation == 1 &&
         out.size[2] / layer.groups % 16 == 0 && out.size[0] == in.size[0];
}

// A kernel that covers its input: one product of a matrix and a vector for each image.
bool is_fully_connected(const conv_layer_parameters& layer) {
  const VELTNDArrayDescriptor &in = layer.i_desc, &out = layer.o_desc, &w = layer.w_desc;
  const auto is_usual = [](const VELTNDArrayDescriptor& d) {
    return is_fp32(d) || d.data_type == VELTDataTypeFloat16;
  };
  // Means fp16 only together with `is_usual(out)` below. With a bias, output and bias must both be
  // fp32; without one, an fp16 output is taken only if the activation's function is 0.
  const bool is_half = !is_fp32(out);
  return !has_pads(layer) && is_usual(in) && is_usual(out) && out.size[0] == 1 && out.size[1] == 1 &&
         out.stride[2] == 1 &&
         (layer.bias.data ? !is_half && is_fp32(layer.bias) : !is_half || !layer.activation.function) &&
         is_packed(in) && is_packed(w) && w.size[0] == in.size[0] && w.size[1] == in.size[1] &&
         ((w.size[0] == 1 && w.size[1] == 1) || (layer.x_dilation == 1 && layer.y_dilation == 1)) && layer.groups == 1;
}

convolution_engine dedicated_engine(dedicated_kernels kernels) {
  convolution_engine engine;
  engine.start = sum_start::bias;
  engine.skips_outside = kernels == dedicated_kernels::tall_column;
  if (kernels == dedicated_kernels::strided_row) {
    engine.order = term_order::channel_row_column;
    engine.start = sum_start::bias_by_channel;
  }
  return engine;
}

}  // namespace

std::optional<convolution_engine> choose_convolution_engine(const conv_layer_parameters& layer,
                                                            const filter_parameters* parameters) {
  constexpr int32_t target = VELTTargetSystemLocal;
  if (is_customized(layer, parameters)) return convolution_engine{.start = sum_start::bias};
  // The kernel checks see the layer of one group, while `layer` keeps the real number of groups
  // for the tests below.
  const conv_layer_parameters one = layer_of_one_group(layer);
  const version_2_verdict verdict = conv_version_2_check(&one, parameters, false, target);
  if (verdict == version_2_verdict::has_kernel)
    return dedicated_engine(
        conv_version_2_kernel_family(choose_conv_version_2_kernel(target, one, parameters->thread_count)));
  if (only_measures(copy_filter_parameters(parameters))) return std::nullopt;
  const bool is_dilated = layer.x_dilation > 1 || layer.y_dilation > 1, has_winograd = winograd_applicable(target, one);
  const bool has_panels = weights_pack_width(&layer.w_desc) != 0;
  // A single group with plain weights gets an engine without Winograd here even if Winograd
  // applies. With several groups or with panels, Winograd is chosen if it applies and nothing is
  // dilated.
  if (verdict == version_2_verdict::needed)
    return convolution_engine{.winograd = !is_dilated && has_winograd && (layer.groups > 1 || has_panels)};
  if (!has_panels && is_fully_connected(layer)) return convolution_engine{convolution_engine::fully_connected};
  // The first matching reason is reported: a layer with dilation 2 and 4 groups gets the message
  // on dilation. Layers that pass have one group, plain weights and no dilation above 1, so the
  // tests below needn't ask again.
  const char* const refusal = is_dilated   ? "VELT Convolution Create: failed to create dilated convolution"
                              : has_panels ? "VELT Convolution Create: failed to create packed weights convolution"
                              : layer.groups > 1 ? "VELT Convolution Create: failed to create grouped convolution"
                                                 : nullptr;
  if (refusal) return refuse<std::optional<convolution_engine>>(refusal, std::nullopt);
  // True only for low memory without the client's pointer; with both flags set, the layer goes on.
  if (parameters && (parameters->flags & (low_memory | VELTFlagsUseClientPtr)) == low_memory)
    return refuse<std::optional<convolution_engine>>(
        "VELT Convolution Create: Client needs to support weights ptr with low_mem", std::nullopt);
  if (has_winograd) return convolution_engine{.winograd = true};
  if (conv_specialized_kernel_applicable(layer)) return convolution_engine{.is_small = true};
  if (is_floating(layer.i_desc.data_type) && is_floating(layer.w_desc.data_type) &&
      is_floating(layer.o_desc.data_type))
    return convolution_engine{.order = term_order::by_place};
  const auto code = layer.activation.function;
  // Signed and unsigned bytes may be mixed, but a layer with a bias or another activation goes on
  // to the last check.
  if (is_byte(layer.i_desc) && is_byte(layer.w_desc) && is_byte(layer.o_desc) && !layer.bias.data &&
      (code == VELTActivationFunctionIdentity || code == VELTActivationFunctionIntegerLinearSaturate))
    return convolution_engine{convolution_engine::integers};
  if (conv_version_2_check(&one, parameters, true, target) == version_2_verdict::accepted) return convolution_engine{};
  return refuse<std::optional<convolution_engine>>(
      "VELT Convolution Create: the types of input, weights, bias and output don't go together", std::nullopt);
}

}  // namespace velt
