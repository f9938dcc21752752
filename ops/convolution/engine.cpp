#include "ops/convolution/engine.h"

#include "foundation/element.h"
#include "foundation/layout.h"
#include "foundation/message.h"
#include "kernels/activation/activation.h"
#include "ops/convolution/choice.h"
#include "ops/convolution/dedicated_kernels.h"
#include "ops/convolution/general_engine.h"

#include <velt/compile.h>

#include <algorithm>
#include <iterator>

namespace velt {
namespace {

bool is_packed(const VELTNDArrayDescriptor& d) { return element_count_if_packed(d) != 0; }
bool is_fp32(const VELTNDArrayDescriptor& d) { return d.data_type == VELTDataTypeFloat32; }
// Whether a tensor has 8-bit integers that stand for themselves: their scale is 1, and their bias 0.
bool is_unscaled_8_bit(const VELTNDArrayDescriptor& d) {
  return (d.data_type == VELTDataTypeInt8 || d.data_type == VELTDataTypeUInt8) && d.data_scale == 1 &&
         d.data_bias == 0;
}

// Whether this is a 1 x 1 convolution with groups, on images with a single short row, for a single thread. Logs call
// these layers "customized", and their sums start with the bias.
bool is_grouped_pointwise_row(const conv_layer_parameters& layer, const filter_parameters* parameters) {
  if (!parameters || parameters->flags & (low_memory | VELTFlagsUseClientPtr) || parameters->thread_count != 1)
    return false;
  const VELTNDArrayDescriptor &in = layer.i_desc, &out = layer.o_desc, &weights = layer.w_desc;
  constexpr size_t supported_widths[] = {6, 8, 12, 16, 32};
  return !is_softmax(layer.activation.function) && is_fp32(in) && is_fp32(out) && is_fp32(weights) &&
         (!layer.bias.data || is_fp32(layer.bias)) && is_packed(in) && is_packed(out) && is_packed(weights) &&
         std::ranges::find(supported_widths, in.size[0]) != std::end(supported_widths) && layer.groups >= 2 &&
         in.size[1] == 1 && out.size[1] == 1 && weights.size[0] == 1 && weights.size[1] == 1 && !has_pads(layer) &&
         layer.x_stride == 1 && layer.y_stride == 1 && layer.x_dilation == 1 && layer.y_dilation == 1 &&
         out.size[2] / layer.groups % 16 == 0 && out.size[0] == in.size[0];
}

// Whether the window covers the whole input, so that the output of an image is one matrix-vector product.
bool is_fully_connected(const conv_layer_parameters& layer) {
  const VELTNDArrayDescriptor &in = layer.i_desc, &out = layer.o_desc, &weights = layer.w_desc;
  const auto is_fp32_or_fp16 = [](const VELTNDArrayDescriptor& d) {
    return is_fp32(d) || d.data_type == VELTDataTypeFloat16;
  };
  const bool is_fp16_output = !is_fp32(out);
  return !has_pads(layer) && is_fp32_or_fp16(in) && is_fp32_or_fp16(out) && out.size[0] == 1 && out.size[1] == 1 &&
         out.stride[2] == 1 &&
         (layer.bias.data ? !is_fp16_output && is_fp32(layer.bias) : !is_fp16_output || !layer.activation.function) &&
         is_packed(in) && is_packed(weights) && weights.size[0] == in.size[0] && weights.size[1] == in.size[1] &&
         ((weights.size[0] == 1 && weights.size[1] == 1) || (layer.x_dilation == 1 && layer.y_dilation == 1)) &&
         layer.groups == 1;
}

// Whether logs call the layer "variant". They do if it has padding, or if strides are larger than 1 only in dimensions
// in which the window has one element.
bool is_variant_in_dumps(const conv_layer_parameters& layer) {
  const bool has_x_stride = layer.x_stride > 1, has_y_stride = layer.y_stride > 1;
  return layer.x_padding || layer.y_padding ||
         ((has_x_stride || has_y_stride) && (!has_x_stride || layer.w_desc.size[0] == 1) &&
          (!has_y_stride || layer.w_desc.size[1] == 1));
}

}  // namespace

std::optional<convolution_engine> choose_convolution_engine(const conv_layer_parameters& layer,
                                                            const filter_parameters* parameters) {
  constexpr int32_t target = VELTTargetSystemLocal;
  if (is_grouped_pointwise_row(layer, parameters))
    return convolution_engine{.accumulation = {.start = sum_start::bias},
                              .reported_type = filter_type::customized_convolution};
  const conv_layer_parameters group_layer = make_single_group_layer(layer);
  const general_engine_use engine_use = decide_general_engine_use(group_layer, parameters, false, target);
  if (engine_use != general_engine_use::has_dedicated_kernel &&
      only_measures_memory(copy_filter_parameters(parameters)))
    return std::nullopt;
  if (engine_use == general_engine_use::unused) {
    const bool has_weight_panels = weights_pack_width(&layer.w_desc) != 0;
    if (!has_weight_panels && is_fully_connected(layer))
      return convolution_engine{.kind = convolution_engine::fully_connected,
                                .reported_type = filter_type::fully_connected};
    const char* const error_text =
        layer.x_dilation > 1 || layer.y_dilation > 1 ? "VELT Convolution Create: failed to create dilated convolution"
        : has_weight_panels       ? "VELT Convolution Create: failed to create packed weights convolution"
        : layer.groups > 1 ? "VELT Convolution Create: failed to create grouped convolution"
        : parameters && (parameters->flags & (low_memory | VELTFlagsUseClientPtr)) == low_memory
            ? "VELT Convolution Create: Client needs to support weights ptr with low_mem"
            : nullptr;
    if (error_text) return report_failure(error_text), std::nullopt;
  }
  const bool has_low_memory_flag =
      engine_use == general_engine_use::unused && parameters && parameters->flags & low_memory;
  const auto reported_type_or_variant = [&](filter_type default_type) {
    return has_low_memory_flag ? filter_type::variant_convolution : default_type;
  };
  switch (choose_classic_engine(target, group_layer, layer.groups, engine_use)) {
    case classic_engine::dedicated:
      return convolution_engine{.accumulation = *find_accumulation_rules(
                                    choose_dedicated_kernel(target, group_layer, parameters->thread_count))};
    case classic_engine::winograd:
      return convolution_engine{.uses_winograd = true,
                                .reported_type = reported_type_or_variant(filter_type::winograd_convolution)};
    case classic_engine::general: return convolution_engine{};
    case classic_engine::single_channel:
      return convolution_engine{.has_small_kernel_order = true,
                                .reported_type = reported_type_or_variant(filter_type::specialized_convolution)};
    case classic_engine::unspecified: break;
  }
  const filter_type reported_type = reported_type_or_variant(
      is_variant_in_dumps(layer) ? filter_type::variant_convolution : filter_type::convolution);
  if (is_floating(layer.i_desc.data_type) && is_floating(layer.w_desc.data_type) &&
      is_floating(layer.o_desc.data_type))
    return convolution_engine{.accumulation = {.order = accumulation_order::by_position},
                              .reported_type = reported_type};
  const auto activation = layer.activation.function;
  if (is_unscaled_8_bit(layer.i_desc) && is_unscaled_8_bit(layer.w_desc) && is_unscaled_8_bit(layer.o_desc) &&
      !layer.bias.data &&
      (activation == VELTActivationFunctionIdentity || activation == VELTActivationFunctionIntegerLinearSaturate))
    return convolution_engine{.kind = convolution_engine::int8, .reported_type = reported_type};
  if (decide_general_engine_use(group_layer, parameters, true, target) == general_engine_use::optional)
    return convolution_engine{};
  return report_failure("VELT Convolution Create: the types of input, weights, bias and output don't go together"),
         std::nullopt;
}

conv_layer_parameters to_layer_parameters(const convolution& conv) {
  const window_axis &y_axis = conv.y_axis, &x_axis = conv.x_axis;
  const auto make_descriptor = [](VELTDataLayout layout, VELTDataType type, std::initializer_list<int64_t> sizes) {
    VELTNDArrayDescriptor d{};
    d.layout = layout;
    d.data_type = type;
    std::ranges::copy(sizes, d.size);
    return d;
  };
  const auto groups = static_cast<int64_t>(conv.groups), input_channels = static_cast<int64_t>(conv.input_channels),
             output_channels = static_cast<int64_t>(conv.output_channels);
  conv_layer_parameters layer{};
  layer.i_desc = make_descriptor(VELTDataLayoutImageCHW, conv.input.type,
                                 {x_axis.in_size, y_axis.in_size, groups * input_channels});
  layer.o_desc = make_descriptor(VELTDataLayoutImageCHW, conv.output.type,
                                 {x_axis.out_size, y_axis.out_size, groups * output_channels});
  layer.w_desc = make_descriptor(VELTDataLayoutConvolutionWeightsOIHW, VELTDataTypeFloat32,
                                 {x_axis.window_size, y_axis.window_size, input_channels, groups * output_channels});
  layer.x_stride = static_cast<uint64_t>(x_axis.step), layer.y_stride = static_cast<uint64_t>(y_axis.step);
  layer.x_dilation = static_cast<uint64_t>(x_axis.dilation), layer.y_dilation = static_cast<uint64_t>(y_axis.dilation);
  layer.groups = conv.groups;
  if (x_axis.padding_before >= 0 && y_axis.padding_before >= 0)
    set_pads(layer, {x_axis.padding_before, padding_after(x_axis), y_axis.padding_before, padding_after(y_axis)});
  else {                                 // negative padding: the layer's input is only the part that windows cover
    layer.i_desc.size[0] = static_cast<size_t>((x_axis.out_size - 1) * x_axis.step + window_span(x_axis));
    layer.i_desc.size[1] = static_cast<size_t>((y_axis.out_size - 1) * y_axis.step + window_span(y_axis));
  }
  return layer;
}

namespace {

// Returns the algorithm that a layer of the C interface would use for this convolution, if that is an fp32 convolution.
// Otherwise returns an fp32 convolution that adds products by position.
convolution_engine choose_fp32_engine(const convolution& conv, VELTDataType weight_type) {
  conv_layer_parameters layer = to_layer_parameters(conv);
  layer.w_desc.data_type = weight_type;
  fill_default_strides(layer);
  const auto engine = choose_convolution_engine(layer, nullptr);
  if (!engine) return {};
  return engine->kind == convolution_engine::fp32_convolution
             ? *engine
             : convolution_engine{.accumulation = {.order = accumulation_order::by_position}};
}

window_axis transposed_convolution_axis(const window_axis& axis) {
  return {(axis.out_size - 1) * axis.step + 1,
          axis.in_size,
          axis.window_size,
          1,
          axis.dilation,
          window_span(axis) - 1 - axis.padding_before};
}

convolution make_convolution_with_chosen_engine(const convolution_shape& shape) {
  convolution conv{.images = shape.images,
                   .groups = shape.groups,
                   .input_channels = shape.input_channels,
                   .output_channels = shape.output_channels,
                   .y_axis = shape.y_axis,
                   .x_axis = shape.x_axis,
                   .input = {.type = shape.input_type},
                   .output = {.type = shape.output_type},
                   .threads = shape.threads};
  const convolution_engine engine = choose_fp32_engine(conv, shape.weight_type);
  conv.accumulation = engine.accumulation.order, conv.has_small_kernel_order = engine.has_small_kernel_order,
  conv.uses_winograd = engine.uses_winograd;
  return conv;
}

}  // namespace

convolution plan_convolution(const convolution_shape& shape) {
  convolution conv = make_convolution_with_chosen_engine(shape);
  conv.has_small_kernel_order = false;   // the gradients of transposed layers don't add products in the order for small
                                         // kernels
  return conv;
}

convolution plan_transposed_convolution(const convolution_shape& shape) {
  convolution_shape transposed = shape;
  std::swap(transposed.input_channels, transposed.output_channels),
      std::swap(transposed.input_type, transposed.output_type);
  transposed.y_axis = transposed_convolution_axis(shape.y_axis),
  transposed.x_axis = transposed_convolution_axis(shape.x_axis);
  convolution conv = make_convolution_with_chosen_engine(transposed);
  conv.input_row_dilation = shape.y_axis.step, conv.input_column_dilation = shape.x_axis.step,
  conv.has_transposed_weights = true;
  return conv;
}

}  // namespace velt
