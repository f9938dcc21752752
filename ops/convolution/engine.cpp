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

bool is_packed(const VELTNDArrayDescriptor& d) { return ndarray_packed_count(d) != 0; }
bool is_fp32(const VELTNDArrayDescriptor& d) { return d.data_type == VELTDataTypeFloat32; }
// That stands for itself.
bool is_plain_byte(const VELTNDArrayDescriptor& d) {
  return (d.data_type == VELTDataTypeInt8 || d.data_type == VELTDataTypeUInt8) && d.data_scale == 1 &&
         d.data_bias == 0;
}

// Short rows of many channels in groups, on one thread.
bool is_customized(const conv_layer_parameters& layer, const filter_parameters* parameters) {
  if (!parameters || parameters->flags & (low_memory | VELTFlagsUseClientPtr) || parameters->thread_count != 1)
    return false;
  const VELTNDArrayDescriptor &in = layer.i_desc, &out = layer.o_desc, &w = layer.w_desc;
  constexpr size_t widths[] = {6, 8, 12, 16, 32};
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
  const bool is_half = !is_fp32(out);
  return !has_pads(layer) && is_usual(in) && is_usual(out) && out.size[0] == 1 && out.size[1] == 1 &&
         out.stride[2] == 1 &&
         (layer.bias.data ? !is_half && is_fp32(layer.bias) : !is_half || !layer.activation.function) &&
         is_packed(in) && is_packed(w) && w.size[0] == in.size[0] && w.size[1] == in.size[1] &&
         ((w.size[0] == 1 && w.size[1] == 1) || (layer.x_dilation == 1 && layer.y_dilation == 1)) && layer.groups == 1;
}

// Layers with a padding, and those whose steps only leave elements out.
bool is_variant(const conv_layer_parameters& layer) {
  const bool x_steps = layer.x_stride > 1, y_steps = layer.y_stride > 1;
  return layer.x_padding || layer.y_padding ||
         ((x_steps || y_steps) && (!x_steps || layer.w_desc.size[0] == 1) && (!y_steps || layer.w_desc.size[1] == 1));
}

}  // namespace

std::optional<convolution_engine> choose_convolution_engine(const conv_layer_parameters& layer,
                                                            const filter_parameters* parameters) {
  constexpr int32_t target = VELTTargetSystemLocal;
  if (is_customized(layer, parameters))
    return convolution_engine{.sums = {.start = sum_start::bias}, .name = filter_type::customized_convolution};
  const conv_layer_parameters one = layer_of_one_group(layer);
  const engine_verdict verdict = check_general_engine(one, parameters, false, target);
  if (verdict != engine_verdict::has_kernel && only_measures(copy_filter_parameters(parameters))) return std::nullopt;
  if (verdict == engine_verdict::refused) {
    const bool has_panels = weights_pack_width(&layer.w_desc) != 0;
    if (!has_panels && is_fully_connected(layer))
      return convolution_engine{.kind = convolution_engine::fully_connected, .name = filter_type::fully_connected};
    const char* const refusal =
        layer.x_dilation > 1 || layer.y_dilation > 1 ? "VELT Convolution Create: failed to create dilated convolution"
        : has_panels       ? "VELT Convolution Create: failed to create packed weights convolution"
        : layer.groups > 1 ? "VELT Convolution Create: failed to create grouped convolution"
        : parameters && (parameters->flags & (low_memory | VELTFlagsUseClientPtr)) == low_memory
            ? "VELT Convolution Create: Client needs to support weights ptr with low_mem"
            : nullptr;
    if (refusal) return refuse(refusal), std::nullopt;
  }
  const bool saves_memory = verdict == engine_verdict::refused && parameters && parameters->flags & low_memory;
  const auto named = [&](filter_type usual) { return saves_memory ? filter_type::variant_convolution : usual; };
  switch (choose_sums(target, one, layer.groups, verdict)) {
    case conv_sums::dedicated:
      return convolution_engine{.sums = *rules_of(choose_dedicated_kernel(target, one, parameters->thread_count))};
    case conv_sums::winograd:
      return convolution_engine{.winograd = true, .name = named(filter_type::winograd_convolution)};
    case conv_sums::general: return convolution_engine{};
    case conv_sums::one_channel:
      return convolution_engine{.is_small = true, .name = named(filter_type::specialized_convolution)};
    case conv_sums::any: break;
  }
  const filter_type name = named(is_variant(layer) ? filter_type::variant_convolution : filter_type::convolution);
  if (is_floating(layer.i_desc.data_type) && is_floating(layer.w_desc.data_type) &&
      is_floating(layer.o_desc.data_type))
    return convolution_engine{.sums = {.order = term_order::by_place}, .name = name};
  const auto code = layer.activation.function;
  if (is_plain_byte(layer.i_desc) && is_plain_byte(layer.w_desc) && is_plain_byte(layer.o_desc) && !layer.bias.data &&
      (code == VELTActivationFunctionIdentity || code == VELTActivationFunctionIntegerLinearSaturate))
    return convolution_engine{.kind = convolution_engine::integers, .name = name};
  if (check_general_engine(one, parameters, true, target) == engine_verdict::accepted) return convolution_engine{};
  return refuse("VELT Convolution Create: the types of input, weights, bias and output don't go together"),
         std::nullopt;
}

conv_layer_parameters layer_of(const convolution& of) {
  const window_axis &rows = of.rows, &columns = of.columns;
  const auto describe = [](VELTDataLayout layout, VELTDataType type, std::initializer_list<int64_t> sizes) {
    VELTNDArrayDescriptor d{};
    d.layout = layout;
    d.data_type = type;
    std::ranges::copy(sizes, d.size);
    return d;
  };
  const auto groups = static_cast<int64_t>(of.groups), inputs = static_cast<int64_t>(of.inputs),
             outputs = static_cast<int64_t>(of.outputs);
  conv_layer_parameters layer{};
  layer.i_desc = describe(VELTDataLayoutImageCHW, of.input.type, {columns.in, rows.in, groups * inputs});
  layer.o_desc = describe(VELTDataLayoutImageCHW, of.output.type, {columns.out, rows.out, groups * outputs});
  layer.w_desc = describe(VELTDataLayoutConvolutionWeightsOIHW, VELTDataTypeFloat32,
                          {columns.window, rows.window, inputs, groups * outputs});
  layer.x_stride = static_cast<uint64_t>(columns.step), layer.y_stride = static_cast<uint64_t>(rows.step);
  layer.x_dilation = static_cast<uint64_t>(columns.dilation), layer.y_dilation = static_cast<uint64_t>(rows.dilation);
  layer.groups = of.groups;
  if (columns.before >= 0 && rows.before >= 0)
    set_pads(layer, {columns.before, padding_after(columns), rows.before, padding_after(rows)});
  else {                                 // what the results see, as if it were the input
    layer.i_desc.size[0] = static_cast<size_t>((columns.out - 1) * columns.step + window_span(columns));
    layer.i_desc.size[1] = static_cast<size_t>((rows.out - 1) * rows.step + window_span(rows));
  }
  return layer;
}

namespace {

// But for a single product of a matrix and a vector.
convolution_engine engine_of(const convolution& of, VELTDataType weights) {
  conv_layer_parameters layer = layer_of(of);
  layer.w_desc.data_type = weights;
  fill_default_strides(layer);
  const auto engine = choose_convolution_engine(layer, nullptr);
  if (!engine) return {};
  return engine->kind == convolution_engine::terms ? *engine
                                                   : convolution_engine{.sums = {.order = term_order::by_place}};
}

window_axis turned(const window_axis& axis) {
  return {(axis.out - 1) * axis.step + 1, axis.in, axis.window, 1, axis.dilation, window_span(axis) - 1 - axis.before};
}

convolution plan(const convolution_shape& shape) {
  convolution of{.images = shape.images,
                 .groups = shape.groups,
                 .inputs = shape.inputs,
                 .outputs = shape.outputs,
                 .rows = shape.rows,
                 .columns = shape.columns,
                 .input = {.type = shape.input_type},
                 .output = {.type = shape.output_type},
                 .threads = shape.threads};
  const convolution_engine engine = engine_of(of, shape.weight_type);
  of.order = engine.sums.order, of.is_small = engine.is_small, of.winograd = engine.winograd;
  return of;
}

}  // namespace

convolution plan_convolution(const convolution_shape& shape) {
  convolution of = plan(shape);
  of.is_small = false;                   // gradients of transposed layers have the usual order
  return of;
}

convolution plan_way_back(const convolution_shape& shape) {
  convolution_shape back = shape;
  std::swap(back.inputs, back.outputs), std::swap(back.input_type, back.output_type);
  back.rows = turned(shape.rows), back.columns = turned(shape.columns);
  convolution of = plan(back);
  of.row_gap = shape.rows.step, of.column_gap = shape.columns.step, of.are_turned = true;
  return of;
}

}  // namespace velt
