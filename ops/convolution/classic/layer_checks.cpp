// Checks the parameters of convolution layers in the C interface, and logs errors.
#include "foundation/checked.h"
#include "foundation/element.h"
#include "foundation/layout.h"
#include "foundation/message.h"
#include "ops/convolution/classic/convolution_filter.h"
#include "ops/convolution/general_engine.h"
#include "ops/convolution/layer.h"

#include <algorithm>
#include <span>
#include <utility>

namespace velt {
namespace {

using layer_parameters = conv_layer_parameters;

// One test with the message to log when it fails. The test is a plain function pointer, so lambdas
// in the tables below can't capture anything. Entries that name no `log` use `platform::log`.
struct requirement {
  bool (*is_met)(const layer_parameters&);
  const char* error_text;
  void (*log)(const char*) = platform::log;
};

// Returns true if the layer meets all requirements. Otherwise logs the error of the first one that isn't met. The order
// matters, because requirements may assume that earlier ones are met.
bool check_requirements(const layer_parameters& layer, std::span<const requirement> requirements) {
  // The search stops at the first failure, so later tests never run on a layer that an earlier one
  // has turned down, and one call logs at most one message.
  const auto failed =
      std::ranges::find_if(requirements, [&](const requirement& check) { return !check.is_met(layer); });
  if (failed == requirements.end()) return true;
  failed->log(failed->error_text);
  return false;
}

// `groups` is at least 1 here because `fill_defaults` raises 0 to 1 before the checks run;
// otherwise the remainder would divide by zero.
bool is_input_divisible_by_groups(const layer_parameters& layer) { return layer.i_desc.size[2] % layer.groups == 0; }
bool is_output_divisible_by_groups(const layer_parameters& layer) { return layer.o_desc.size[2] % layer.groups == 0; }
bool has_matching_bias(const layer_parameters& layer) {
  // A single group accepts a bias with more values than needed, several groups don't: with 64
  // output channels, a bias of 70 passes for one group and fails for two.
  const size_t bias_count = layer.bias.size[0], channels = layer.o_desc.size[2];
  return !layer.bias.data || (layer.groups < 2 ? bias_count >= channels : bias_count == channels);
}
bool has_oihw_weights(const layer_parameters& layer) {
  return layer.w_desc.layout == VELTDataLayoutConvolutionWeightsOIHW;
}
bool has_weights(const layer_parameters& layer) {
  return layer.w_desc.data && std::ranges::count(layer.w_desc.size, layer.w_desc.size + 4, size_t{0}) == 0;
}
bool has_matching_channels(const layer_parameters& layer) {
  // Sizes 2 and 3 of the weights are the input channels of one group and all output channels, or
  // output before input channels in input-major layouts. With 64 inputs, 128 outputs and 2 groups,
  // OIHW weights need 32 and 128. The division is exact because the group tables are checked
  // earlier.
  const size_t input_channels = layer.i_desc.size[2], output_channels = layer.o_desc.size[2];
  const bool is_input_first = is_input_major(layer.w_desc.layout);
  return layer.w_desc.size[2] == (is_input_first ? output_channels : input_channels / layer.groups) &&
         layer.w_desc.size[3] == (is_input_first ? input_channels : output_channels);
}
bool has_input_image(const layer_parameters& layer) { return layer.i_desc.layout == VELTDataLayoutImageCHW; }
bool has_output_image(const layer_parameters& layer) { return layer.o_desc.layout == VELTDataLayoutImageCHW; }
// Whether the input's sizes are valid. The input may have no rows or no columns if there is padding in this dimension.
bool has_valid_input(const layer_parameters& layer) {
  const auto pads = pads_of(layer);
  // The bitwise or is nonzero if either side has padding: pads of 0 and 1 allow an input without
  // columns. The last entry is 0 because no padding adds channels.
  const size_t allows_empty_dimension[] = {pads[0] | pads[1], pads[2] | pads[3], 0};
  return validate_ndarray_descriptor(layer.i_desc, allows_empty_dimension) == 0;
}
bool has_valid_output(const layer_parameters& layer) { return validate_ndarray_descriptor(layer.o_desc) == 0; }
// The tensor is a template argument, so each use is a separate function without state, as
// `requirement::is_met` needs.
template <VELTNDArrayDescriptor layer_parameters::*Tensor> bool has_supported_type(const layer_parameters& layer) {
  return is_supported_conv_type((layer.*Tensor).data_type);
}
bool has_supported_bias_type(const layer_parameters& layer) {
  return !layer.bias.data || is_supported_conv_type(layer.bias.data_type);
}

// These come first in `check_plain_layer` since `has_matching_channels` divides the input channels
// by `groups`; 65 channels in 2 groups would otherwise pass for 32 each.
constexpr requirement group_requirements[] = {
    {is_input_divisible_by_groups, "VELT Create Layer Convolution: input channels must be divisible by groups"},
    {is_output_divisible_by_groups, "VELT Create Layer Convolution: output channels must be divisible by groups"},
    {has_matching_bias, "VELT Create Layer Convolution: bias must match output channels"},
    {[](const layer_parameters& layer) { return layer.groups < 2 || has_oihw_weights(layer); },
     "VELT Create Layer Convolution: grouped convolution weight layout must be VELTDataLayoutConvolutionWeightsOIHW"}};

// The order of weights is [O, I, H, W]. They may also be packed in panels of 32 output channels, as by
// `pack_output_channels`.
constexpr requirement weight_layout_requirements[] = {
    {[](const layer_parameters& layer) { return has_oihw_weights(layer) || layer.w_desc.layout == panels_of_32; },
     "VELT Convolution Create: unsupported weight format"}};

// The layout tests stand before the descriptor tests, because `has_valid_input` describes exactly
// three dimensions, as a CHW image has. Plain and transposed layers share this table, so a change
// here affects both.
constexpr requirement tensor_requirements[] = {
    {has_matching_channels,
     "VELT Convolution Create: incompatible numbers of channels between images and convolution parameters"},
    {has_input_image, "VELT Convolution Create: input must be a 3D array\n", log_with_errno},
    {has_valid_input, "VELT Convolution Create: input descriptor is illegal", log_with_errno},
    {has_output_image, "VELT Conv: output must be a 3D array\n", log_with_errno},
    {has_valid_output, "VELT Convolution Create: output descriptor is illegal", log_with_errno},
    {has_weights, "VELT Convolution Create:  weights descriptor is illegal", log_with_errno}};

// Each tensor is judged alone here. Whether the types go together is settled in
// `choose_convolution_engine`.
constexpr requirement type_requirements[] = {
    {has_supported_type<&layer_parameters::i_desc>, "VELT Convolution Create: input data type is not supported"},
    {has_supported_type<&layer_parameters::o_desc>, "VELT Convolution Create: output data type is not supported"},
    {has_supported_type<&layer_parameters::w_desc>, "VELT Convolution Create: weight data type is not supported"},
    {has_supported_bias_type, "VELT Convolution Create: bias data type is not supported"}};

constexpr requirement transposed_group_requirements[] = {
    {is_output_divisible_by_groups, "VELT Transposed Convolution Create: output channels must divide by groups\n"},
    {is_input_divisible_by_groups, "VELT Transposed Convolution Create: input channels must divide by groups\n"},
    {[](const layer_parameters& layer) {
       // Compares the numeric values of the layout constants, so it accepts whatever lies between
       // these two and depends on their order.
       return layer.w_desc.layout >= VELTDataLayoutConvolutionWeightsOIHW &&
              layer.w_desc.layout <= VELTDataLayoutConvolutionWeightsIOHW;
     },
     "VELT Transposed Convolution Create: packed weights aren't supported\n"}};

// `check_transposed_layer` runs this table before `tensor_requirements`, while plain layers have
// their types checked last. A transposed layer with both a bad input type and bad channels
// therefore reports the type.
constexpr requirement transposed_requirements[] = {
    {has_supported_type<&layer_parameters::i_desc>,
     "VELT Transposed Convolution Create: input data type isn't supported"},
    {has_supported_type<&layer_parameters::w_desc>, "VELT Transposed Convolution Create: weight data isn't supported"},
    {[](const layer_parameters& layer) {
       return is_floating(layer.o_desc.data_type) || layer.o_desc.data_type == VELTDataTypeInt32;
     },
     "VELT Transposed Convolution Create: output data type isn't supported"},
    {has_supported_bias_type, "VELT Transposed Convolution Create: bias data type isn't supported"},
    {[](const layer_parameters& layer) { return layer.groups < 2 || !is_input_major(layer.w_desc.layout); },
     "VELT Transposed Convolution Create: transposed convolution groups only supported with "
     "VELTDataLayoutConvolutionWeightsOIHW or VELTDataLayoutConvolutionWeightsOIHrWr layouts"},
    {has_matching_bias, "VELT Create Layer Transposed Convolution: bias must match output channels"}};

constexpr requirement depthwise_requirements[] = {
    {has_oihw_weights, "VELT Create Depthwise Convolution: unsupported weight format"},
    {[](const layer_parameters& layer) {
       // Here size 2 counts the input channels and size 3 the outputs made from each: 32 inputs
       // and a size 3 of 2 need 64 output channels. `groups` plays no part.
       const size_t* const size = layer.w_desc.size;
       return size[2] == layer.i_desc.size[2] && size[2] * size[3] == layer.o_desc.size[2];
     },
     "VELT Create Depthwise Convolution: incompatible numbers of channels between images and convolution parameters"},
    {has_input_image,
     "VELT Create Depthwise Convolution: input must be VELTDataLayoutImageCHW layout \n", log_with_errno},
    {has_valid_input, "VELT Create Depthwise Convolution: input descriptor is illegal", log_with_errno},
    {has_output_image,
     "VELT Create Depthwise Convolution: output must be VELTDataLayoutImageCHW layout \n", log_with_errno},
    {has_valid_output, "VELT Create Depthwise Convolution: output descriptor is illegal", log_with_errno},
    {has_weights, "VELT Depthwise Convolution Create: weights descriptor is illegal"}};

constexpr requirement depthwise_value_requirements[] = {
    {[](const layer_parameters& layer) {
       // Opposite sides must match, but the two axes may differ: pads of 1, 1, 2, 2 pass and 0, 1,
       // 0, 1 fail.
       const auto pads = pads_of(layer);
       return pads[0] == pads[1] && pads[2] == pads[3];
     },
     "VELT Depthwise Convolution Create: does not support asymmetric padding. left and right pad must match, up and "
     "down pad must match"},
    {[](const layer_parameters& layer) {
       constexpr VELTDataType type = VELTDataTypeFloat32;
       return layer.i_desc.data_type == type && layer.o_desc.data_type == type && layer.w_desc.data_type == type;
     },
     "VELT Create Depthwise Convolution: only float32 is supported"},
    {has_supported_bias_type, "VELT Create Depthwise Convolution: bias data type is not supported"},
    {has_matching_bias, "VELT Create Depthwise Convolution: bias must match output channels"}};

// Whether sizes, strides, dilations and padding fit into int32, and the sizes of all tensors in bytes into int64, so
// that later computations don't overflow.
bool has_representable_sizes(const layer_parameters& layer) {
  const auto fits_int32 = [](uint64_t value) { return value <= INT32_MAX; };
  const auto has_representable_size = [&](const VELTNDArrayDescriptor& d) {
    // Counts 4 bytes for each element whatever its type. An overflowing product leaves `bytes`
    // empty, and the final test turns that down as well as products above INT64_MAX: 2^20 x 2^20 x
    // 2^21 elements make 2^63 bytes and fail.
    std::optional<uint64_t> bytes = sizeof(float);
    for (size_t k = 0; k < clamped_layout_rank(d.layout); ++k) {
      if (!fits_int32(d.size[k])) return false;
      bytes = checked_mul(bytes, uint64_t{d.size[k]});
    }
    return bytes && *bytes <= INT64_MAX;
  };
  const uint64_t window_values[] = {layer.x_stride, layer.y_stride, layer.x_dilation, layer.y_dilation, layer.x_padding,
                                    layer.y_padding};
  return has_representable_size(layer.i_desc) && has_representable_size(layer.w_desc) &&
         has_representable_size(layer.o_desc) && std::ranges::all_of(layer.pad, fits_int32) &&
         std::ranges::all_of(window_values, fits_int32);
}

// Logs an error and returns false.
bool report_size_overflow(const layer_parameters& layer) {
  // In a transposed layer, input and output have already been exchanged by
  // `has_valid_output_size`, so the message names them the other way round.
  const size_t *const in = layer.i_desc.size, *const out = layer.o_desc.size;
  text<256> message("VELT Convolution Create: forward pass check (swapping input and output)  - input size computation "
                    "wraparound input (%zu x %zu), output (%zu x %zu), stride (%zu x %zu), ",
                    in[0], in[1], out[0], out[1], layer.x_stride, layer.y_stride);
  const auto [left, right, top, bottom] = layer.pad;
  const bool uses_pad = !layer.x_padding && !layer.y_padding && (left || right || top || bottom);
  if (uses_pad) message.append("asymmetric padding (%zu,%zu,%zu,%zu)", left, right, top, bottom);
  else message.append("padding (%zu x %zu)", layer.x_padding, layer.y_padding);
  return report_failure<false>(message.c_str());
}

// Returns the largest output size for an axis with this padding: the number of windows that fit.
int64_t max_output_size(const window_axis& axis, uint64_t padding_before, uint64_t padding_after) {
  // 5 elements with 1 pad on each side make 7. A window that spans 3 can start at 0 to 4, so with
  // a step of 2 there are 4 / 2 + 1 = 3 outputs.
  const int64_t padded_size = axis.in_size + static_cast<int64_t>(padding_before + padding_after);
  const int64_t last_window_start = padded_size - window_span(axis);
  // A negative start needs its own case because division rounds toward zero: -1 / 2 + 1 would give
  // 1 window where none fits.
  return last_window_start < 0 ? 0 : last_window_start / axis.step + 1;
}

// Whether the output isn't larger than the number of windows that fit on the input. Otherwise logs an error. A
// transposed convolution is checked with its input and output exchanged.
bool has_valid_output_size(layer_parameters layer, convolution_kind kind) {
  // `layer` is a copy, so the exchange doesn't reach the caller. The pointers below are taken
  // after it and see the exchanged sizes.
  if (kind == convolution_kind::transposed) std::swap(layer.i_desc, layer.o_desc);
  const size_t *const in = layer.i_desc.size, *const out = layer.o_desc.size, *const window = layer.w_desc.size;
  // Has to come before the axes are built: `max_output_size` adds sizes and padding as int64 and
  // counts on values that fit into int32. An empty output gets the same message as sizes that are
  // too large.
  if (!has_representable_sizes(layer) || out[0] == 0 || out[1] == 0) return report_size_overflow(layer);
  const auto [left, right, top, bottom] = pads_of(layer);
  const window_axis x_axis = make_x_axis(layer), y_axis = make_y_axis(layer);
  // An output may be smaller than the maximum: if 3 windows fit, sizes 1 to 3 pass and 4 fails.
  const bool has_valid_width = x_axis.out_size <= max_output_size(x_axis, left, right),
             has_valid_height = y_axis.out_size <= max_output_size(y_axis, top, bottom);
  if (has_valid_width && has_valid_height) return true;
  return report_failure<false>(
      "VELT Convolution Create: forward pass check (swapping input and output) - output(%zu x %zu x %zu) is larger "
      "than input(%zu x %zu x %zu) with padding(%zu x %zu).\n kernel (%zu x %zu) and stride (%zu x %zu)\n",
      out[0], out[1], out[2], in[0], in[1], in[2], layer.x_padding, layer.y_padding, window[0], window[1],
      layer.x_stride, layer.y_stride);
}

// Fills in default strides, steps and dilations, and moves symmetric padding from `pad` to x_padding and y_padding.
void fill_defaults(conv_layer_parameters& layer, convolution_kind kind) {
  fill_default_strides(layer);
  // A caller may leave these at 0. The checks divide by `groups` and by the steps of the axes, so
  // they need at least 1.
  for (uint64_t* value : {&layer.x_stride, &layer.y_stride, &layer.x_dilation, &layer.y_dilation, &layer.groups})
    *value = std::max<uint64_t>(*value, 1);

  const auto [left, right, top, bottom] = layer.pad;
  const bool has_symmetric_padding = layer.x_padding != 0 || layer.y_padding != 0;
  // {1, 1, 2, 2} in `pad` becomes an `x_padding` of 1 and a `y_padding` of 2, while {0, 1, 0, 1}
  // stays in `pad`, since the symmetric fields can't express it.
  if (!has_symmetric_padding && left == right && top == bottom) {
    layer.x_padding = left;
    layer.y_padding = top;
    std::ranges::fill(layer.pad, uint64_t{0});
  } else if (has_symmetric_padding && kind != convolution_kind::plain) {
    // x_padding and y_padding take precedence. In plain layers, `pad` still holds for an axis whose padding is 0.
    std::ranges::fill(layer.pad, uint64_t{0});
  }
  // Strides have no effect on a single window. With strides of 1, more algorithms support the layer.
  const bool has_single_window = layer.o_desc.size[0] == 1 && layer.o_desc.size[1] == 1;
  // Transposed layers are left out because their windows are counted by the input, so a 1 x 1
  // output doesn't mean that there is a single window.
  if (kind == convolution_kind::plain && has_single_window) {
    layer.x_stride = 1;
    layer.y_stride = 1;
  }
}

// The following functions return whether a layer of their kind is valid. Otherwise, they log one or two errors.
bool check_plain_layer(const conv_layer_parameters& layer) {
  // A failure here returns at once with a single message; the later checks add the general message
  // below to their own.
  if (!check_requirements(layer, group_requirements)) return false;
  const bool is_valid =
      check_requirements(layer, weight_layout_requirements) && check_requirements(layer, tensor_requirements) &&
      has_valid_output_size(layer, convolution_kind::plain) && check_requirements(layer, type_requirements);
  return is_valid ||
         report_failure<false>("VELT Create Layer Convolution: failed to create forward convolution filter");
}

// Adds no general message, so a failure logs just one. The values come last, after the shapes of
// all tensors and the output size have passed.
bool check_depthwise_layer(const conv_layer_parameters& layer) {
  return check_requirements(layer, depthwise_requirements) &&
         has_valid_output_size(layer, convolution_kind::depthwise) &&
         check_requirements(layer, depthwise_value_requirements);
}

bool check_transposed_layer(const conv_layer_parameters& layer) {
  if (!check_requirements(layer, transposed_group_requirements)) return false;
  const bool is_valid = check_requirements(layer, transposed_requirements) &&
                        check_requirements(layer, tensor_requirements) &&
                        has_valid_output_size(layer, convolution_kind::transposed);
  return is_valid || report_failure<false>("VELT Transposed Convolution Create: failed to create forward path");
}

}  // namespace

bool fill_defaults_and_check_layer(conv_layer_parameters& layer, convolution_kind kind) {
  // Has to come first because the checks rely on the defaults. The caller's layer keeps the
  // filled-in values even if a check fails.
  fill_defaults(layer, kind);
  switch (kind) {
    case convolution_kind::plain: return check_plain_layer(layer);
    case convolution_kind::depthwise: return check_depthwise_layer(layer);
    case convolution_kind::transposed: return check_transposed_layer(layer);
  }
  return false;
}

}  // namespace velt
