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
  const bool is_single_threaded = parameters && parameters->thread_count == 1;
  if (!is_single_threaded || is_softmax(layer.activation.function)) return false;
  const bool keeps_copy_of_weights = (parameters->flags & (low_memory | VELTFlagsUseClientPtr)) == 0;
  if (!keeps_copy_of_weights) return false;

  const VELTNDArrayDescriptor &in = layer.i_desc, &out = layer.o_desc, &weights = layer.w_desc;
  if (!is_fp32(in) || !is_fp32(out) || !is_fp32(weights)) return false;
  if (layer.bias.data && !is_fp32(layer.bias)) return false;
  if (!is_packed(in) || !is_packed(out) || !is_packed(weights)) return false;

  const bool has_single_row = in.size[1] == 1 && out.size[1] == 1;
  const bool is_pointwise = weights.size[0] == 1 && weights.size[1] == 1 && !has_pads(layer) && layer.x_stride == 1 &&
                            layer.y_stride == 1 && layer.x_dilation == 1 && layer.y_dilation == 1;
  if (!has_single_row || !is_pointwise || out.size[0] != in.size[0]) return false;
  constexpr size_t supported_widths[] = {6, 8, 12, 16, 32};
  if (std::ranges::count(supported_widths, in.size[0]) == 0) return false;
  return layer.groups >= 2 && out.size[2] / layer.groups % 16 == 0;
}

// Whether the window covers the whole input, so that the output of an image is one matrix-vector product.
bool is_fully_connected(const conv_layer_parameters& layer) {
  const VELTNDArrayDescriptor &in = layer.i_desc, &out = layer.o_desc, &weights = layer.w_desc;
  const auto is_fp32_or_fp16 = [](const VELTNDArrayDescriptor& d) {
    return is_fp32(d) || d.data_type == VELTDataTypeFloat16;
  };
  if (!is_fp32_or_fp16(in) || !is_fp32_or_fp16(out) || !is_packed(in) || !is_packed(weights)) return false;
  if (layer.bias.data && !is_fp32(layer.bias)) return false;
  const bool has_epilogue = layer.bias.data || layer.activation.function;
  if (has_epilogue && !is_fp32(out)) return false;

  // The output has a single position, and its channels are contiguous.
  const bool has_single_output = out.size[0] == 1 && out.size[1] == 1 && out.stride[2] == 1;
  const bool covers_input = weights.size[0] == in.size[0] && weights.size[1] == in.size[1] && !has_pads(layer);
  const bool has_single_tap = weights.size[0] == 1 && weights.size[1] == 1;
  const bool is_dilated = !has_single_tap && (layer.x_dilation != 1 || layer.y_dilation != 1);
  return has_single_output && covers_input && !is_dilated && layer.groups == 1;
}

// Whether logs call the layer "variant". They do if it has padding, or if strides are larger than 1 only in dimensions
// in which the window has one element.
bool is_variant_in_dumps(const conv_layer_parameters& layer) {
  if (layer.x_padding || layer.y_padding) return true;
  const bool has_x_stride = layer.x_stride > 1, has_y_stride = layer.y_stride > 1;
  if (!has_x_stride && !has_y_stride) return false;
  const size_t* const window_size = layer.w_desc.size;
  return (!has_x_stride || window_size[0] == 1) && (!has_y_stride || window_size[1] == 1);
}

// Returns the error message for a layer that only the general engine could compute, but that this engine doesn't
// support. Returns null for other layers.
const char* find_layer_error_without_general_engine(const conv_layer_parameters& layer,
                                                    const filter_parameters* parameters) {
  if (layer.x_dilation > 1 || layer.y_dilation > 1)
    return "VELT Convolution Create: failed to create dilated convolution";
  if (weights_pack_width(&layer.w_desc) != 0)
    return "VELT Convolution Create: failed to create packed weights convolution";
  if (layer.groups > 1) return "VELT Convolution Create: failed to create grouped convolution";
  if (parameters && (parameters->flags & (low_memory | VELTFlagsUseClientPtr)) == low_memory)
    return "VELT Convolution Create: Client needs to support weights ptr with low_mem";
  return nullptr;
}

// Whether all values are 8-bit integers without scales, and the layer only computes sums and shifts of them.
bool has_exact_8_bit_sums(const conv_layer_parameters& layer) {
  const auto activation = layer.activation.function;
  return is_unscaled_8_bit(layer.i_desc) && is_unscaled_8_bit(layer.w_desc) && is_unscaled_8_bit(layer.o_desc) &&
         !layer.bias.data &&
         (activation == VELTActivationFunctionIdentity || activation == VELTActivationFunctionIntegerLinearSaturate);
}

// Returns the type that logs report for a layer that a classic engine computes.
filter_type find_reported_type(classic_engine engine, const conv_layer_parameters& layer,
                               const filter_parameters* parameters) {
  const bool has_low_memory_flag = parameters && (parameters->flags & low_memory) != 0;
  if (has_low_memory_flag) return filter_type::variant_convolution;
  if (engine == classic_engine::winograd) return filter_type::winograd_convolution;
  if (engine == classic_engine::single_channel) return filter_type::specialized_convolution;
  return is_variant_in_dumps(layer) ? filter_type::variant_convolution : filter_type::convolution;
}

// Returns the engine of a layer: the algorithm, the order in which it adds products, and its name in logs
// (`reported_type`). Only for layers that don't need the general engine, an algorithm for nearly all layers. If
// `engine_use` is `optional`, the general engine is the last choice. If it is `invalid`, the general engine doesn't
// support the layer. `group_layer` is a single group of the layer. Returns nullopt and logs an error if there is no
// engine.
std::optional<convolution_engine> choose_common_engine(const conv_layer_parameters& layer,
                                                       const conv_layer_parameters& group_layer,
                                                       const filter_parameters* parameters,
                                                       general_engine_use engine_use) {
  if (weights_pack_width(&layer.w_desc) == 0 && is_fully_connected(layer))
    return convolution_engine{.kind = convolution_engine::fully_connected,
                              .reported_type = filter_type::fully_connected};
  if (const char* const error_text = find_layer_error_without_general_engine(layer, parameters)) {
    report_failure(error_text);
    return std::nullopt;
  }

  const classic_engine engine = choose_classic_engine(VELTTargetSystemLocal, group_layer, layer.groups, engine_use);
  const filter_type reported_type = find_reported_type(engine, layer, parameters);
  if (engine == classic_engine::winograd)
    return convolution_engine{.uses_winograd = true, .reported_type = reported_type};
  // Layers with a single channel and small windows have an order of additions of their own (see depthwise_kernels.cpp).
  if (engine == classic_engine::single_channel)
    return convolution_engine{.has_small_kernel_order = true, .reported_type = reported_type};
  const bool has_floating_types = is_floating(layer.i_desc.data_type) && is_floating(layer.w_desc.data_type) &&
                                  is_floating(layer.o_desc.data_type);
  if (has_floating_types)
    return convolution_engine{.accumulation = {.order = accumulation_order::by_position},
                              .reported_type = reported_type};
  if (has_exact_8_bit_sums(layer))
    return convolution_engine{.kind = convolution_engine::int8, .reported_type = reported_type};
  constexpr convolution_engine general_engine{};
  if (engine_use == general_engine_use::optional) return general_engine;
  report_failure("VELT Convolution Create: the types of input, weights, bias and output don't go together");
  return std::nullopt;
}

}  // namespace

// Returns the engine of a layer: the algorithm, the order in which it adds products, and its name in logs
// (`reported_type`). The order determines the last bits of the results. Kernels for particular sizes come first, then
// the algorithms for common layers. The general engine, an algorithm for nearly all layers, comes last.
std::optional<convolution_engine> choose_convolution_engine(const conv_layer_parameters& layer,
                                                            const filter_parameters* parameters) {
  constexpr int32_t target = VELTTargetSystemLocal;
  if (is_grouped_pointwise_row(layer, parameters))
    return convolution_engine{.accumulation = {.start = sum_start::bias},
                              .reported_type = filter_type::customized_convolution};
  const conv_layer_parameters group_layer = make_single_group_layer(layer);
  const general_engine_use engine_use = decide_general_engine_use(group_layer, parameters, target);
  if (engine_use == general_engine_use::has_dedicated_kernel) {
    // `parameters` isn't null: dedicated kernels need a single thread, which only `parameters` can request. There are
    // accumulation rules for all kernels except those for a VXA (a matrix accelerator), which hosts don't have.
    const uint32_t kernel_number = choose_dedicated_kernel(target, group_layer, parameters->thread_count);
    return convolution_engine{.accumulation = *find_accumulation_rules(kernel_number)};
  }
  if (only_measures_memory(copy_filter_parameters(parameters))) return std::nullopt;       // no layer is created
  const bool needs_general_engine = engine_use == general_engine_use::required;
  if (!needs_general_engine) return choose_common_engine(layer, group_layer, parameters, engine_use);
  // Winograd's algorithm also supports some of these layers.
  if (choose_classic_engine(target, group_layer, layer.groups, engine_use) == classic_engine::winograd)
    return convolution_engine{.uses_winograd = true, .reported_type = filter_type::winograd_convolution};
  constexpr convolution_engine general_engine{};
  return general_engine;
}

// Returns the parameters that a layer of the C interface would have to compute this convolution. They are used to
// choose an algorithm, and to describe the convolution in logs. The caller adds what these need besides the sizes, such
// as strides.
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
  layer.x_stride = static_cast<uint64_t>(x_axis.step);
  layer.y_stride = static_cast<uint64_t>(y_axis.step);
  layer.x_dilation = static_cast<uint64_t>(x_axis.dilation);
  layer.y_dilation = static_cast<uint64_t>(y_axis.dilation);
  layer.groups = conv.groups;
  const bool is_cropped = x_axis.padding_before < 0 || y_axis.padding_before < 0;
  if (!is_cropped) {
    set_pads(layer, {x_axis.padding_before, padding_after(x_axis), y_axis.padding_before, padding_after(y_axis)});
    return layer;
  }
  // With negative padding on an axis, the layer has no padding at all: its input is the part that windows cover. On the
  // other axis, this part includes the padding.
  const auto covered_size = [](const window_axis& axis) {
    return static_cast<size_t>((axis.out_size - 1) * axis.step + window_span(axis));
  };
  layer.i_desc.size[0] = covered_size(x_axis);
  layer.i_desc.size[1] = covered_size(y_axis);
  return layer;
}

namespace {

// Returns the algorithm that a layer of the C interface would use for this convolution, if that is an fp32 convolution.
// Otherwise returns an fp32 convolution that adds products by position.
convolution_engine choose_fp32_engine(const convolution& conv, VELTDataType weight_type) {
  conv_layer_parameters layer = to_layer_parameters(conv);
  layer.w_desc.data_type = weight_type;
  fill_default_strides(layer);
  constexpr const filter_parameters* default_parameters = nullptr;
  const auto engine = choose_convolution_engine(layer, default_parameters);
  if (!engine) return {};
  if (engine->kind == convolution_engine::fp32_convolution) return *engine;
  return {.accumulation = {.order = accumulation_order::by_position}};
}

// Returns the axis of the convolution from output to input. The output is dilated by the step of the original axis.
window_axis transposed_convolution_axis(const window_axis& axis) {
  return {.in_size = (axis.out_size - 1) * axis.step + 1,
          .out_size = axis.in_size,
          .window_size = axis.window_size,
          .step = 1,
          .dilation = axis.dilation,
          .padding_before = window_span(axis) - 1 - axis.padding_before};
}

// Returns a convolution with the sizes and types of `shape`. It has the algorithm and the order of additions that a
// layer of the C interface (a classic layer) of these sizes has. The caller has to set the data of all tensors.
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
  // Only the kernels for single-threaded layers start sums with the bias or skip padding. They aren't chosen here, so
  // only the order of the accumulation rules matters.
  const convolution_engine engine = choose_fp32_engine(conv, shape.weight_type);
  conv.accumulation = engine.accumulation.order;
  conv.has_small_kernel_order = engine.has_small_kernel_order;
  conv.uses_winograd = engine.uses_winograd;
  return conv;
}

}  // namespace

convolution plan_convolution(const convolution_shape& shape) {
  convolution conv = make_convolution_with_chosen_engine(shape);
  // The gradients of transposed layers don't add products in the order for small kernels.
  conv.has_small_kernel_order = false;
  return conv;
}

convolution plan_transposed_convolution(const convolution_shape& shape) {
  convolution_shape transposed = shape;
  std::swap(transposed.input_channels, transposed.output_channels);
  std::swap(transposed.input_type, transposed.output_type);
  transposed.y_axis = transposed_convolution_axis(shape.y_axis);
  transposed.x_axis = transposed_convolution_axis(shape.x_axis);
  convolution conv = make_convolution_with_chosen_engine(transposed);
  conv.input_row_dilation = shape.y_axis.step;
  conv.input_column_dilation = shape.x_axis.step;
  conv.has_transposed_weights = true;
  return conv;
}

}  // namespace velt
