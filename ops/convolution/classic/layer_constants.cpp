// Converts the weights and biases of convolution layers in the C interface, and makes the copies that layers own.
#include "foundation/checked.h"
#include "foundation/element.h"
#include "foundation/element_access.h"
#include "foundation/layout.h"
#include "foundation/work_split.h"
#include "kernels/conversion/conversion.h"
#include "kernels/convolution/weights.h"
#include "ops/convolution/classic/convolution_filter.h"
#include "ops/data_movement/copy_plan.h"
#include "platform/parallel.h"

#include <algorithm>
#include <span>
#include <utility>

namespace velt {
namespace {

constexpr size_t any_image_count = 1;    // weights don't depend on the number of images

constexpr bool is_flipped(VELTDataLayout layout) {
  return layout == VELTDataLayoutConvolutionWeightsOIHrWr || layout == VELTDataLayoutConvolutionWeightsIOHrWr;
}

// Returns the conversion from the type of `source` to fp32. Integers are dequantized: value * data_scale + data_bias.
element_conversion to_fp32_conversion(const VELTNDArrayDescriptor& source) {
  return {source.data_type, VELTDataTypeFloat32, {.source_quantization = {source.data_scale, source.data_bias}}};
}

// Converts contiguous elements on several threads.
void convert_in_parallel(const element_conversion& conversion, size_t count, const void* in, void* out,
                         size_t threads) {
  const size_t chunks = ceil_div(count, min_parallel_elements);
  parallel_apply(chunks, threads, [&](size_t i, size_t) {
    const auto [begin, end] = even_chunk(count, i, chunks);
    conversion.convert(end - begin, static_cast<const std::byte*>(in) + begin * conversion.source_size(),
                       static_cast<std::byte*>(out) + begin * conversion.destination_size());
  });
}

contiguous_fp32 convert_to_fp32(const VELTNDArrayDescriptor& source, size_t count, size_t threads) {
  if (source.data_type == VELTDataTypeFloat32) return {static_cast<const float*>(source.data)};
  float_buffer copy = allocate_floats(count);
  convert_in_parallel(to_fp32_conversion(source), count, source.data, copy.get(), threads);
  return {copy.get(), std::move(copy)};
}

// Returns the caller's bias, which may be strided, as contiguous fp32 values.
contiguous_fp32 load_bias(const VELTNDArrayDescriptor& bias, size_t count) {
  const size_t stride = bias.stride[0];
  constexpr size_t single_thread = 1;
  if (stride < 2) return convert_to_fp32(bias, count, single_thread);
  float_buffer copy = allocate_floats(count);
  for (size_t i = 0; i < count; ++i) copy.get()[i] = ndarray_get_float(bias, i * stride);
  return {copy.get(), std::move(copy)};
}

// The strides of a weight tensor, for the axes of the kernels' order (see `copy_weights`).
struct weight_strides { ptrdiff_t column = 0, row = 0, input_channel = 0, output_channel = 0, group = 0; };

// Returns the strides of `tensor` for the axes of `shape`. Strides 0 and 1 are those of columns and rows. The other two
// belong to the channels, in this order:
// - In plain layers, stride 2 is that of input channels, and stride 3 that of output channels.
// - Transposed layers compute the convolution `shape` from output to input, so what `shape` calls its input channels
//   are the layer's output channels. With weights [output channel][input channel], the strides are therefore exchanged.
//   In an input-major layout, [input channel][output channel], they aren't.
// - In depthwise layers, stride 2 is that of channels, each of which is a group, and stride 3 that of the windows for
//   the same channel.
// In plain and transposed layers, groups are successive ranges of the outermost channels, which have stride 3. So the
// stride of groups is the number of these channels in a group, multiplied by stride 3.
weight_strides find_weight_strides(const convolution_filter& filter, const convolution_shape& shape,
                                   const VELTNDArrayDescriptor& tensor) {
  const auto stride = [&](size_t k) { return static_cast<ptrdiff_t>(tensor.stride[k]); };
  weight_strides strides{.column = stride(0), .row = stride(1)};
  // `shape` describes the convolution from output to input of a transposed layer, so its channels are exchanged.
  const bool has_exchanged_channels = filter.kind == convolution_kind::transposed && !is_input_major(tensor.layout);
  if (has_exchanged_channels) {
    strides.input_channel = stride(3);
    strides.output_channel = stride(2);
    strides.group = static_cast<ptrdiff_t>(shape.input_channels) * stride(3);
  } else {
    strides.input_channel = stride(2);
    strides.output_channel = stride(3);
    strides.group = static_cast<ptrdiff_t>(shape.output_channels) * stride(3);
  }
  const bool is_group_per_channel = filter.kind == convolution_kind::depthwise;
  if (is_group_per_channel) strides.group = stride(2);
  return strides;
}

enum class copy_direction : uint8_t { to_kernel_order, to_tensor_order };

// Copies weights from a tensor to the order of the kernels, [group][output channel][input channel][row][column], or
// from that order to a tensor. The channels are those of `shape`, which describes a transposed layer as the convolution
// from its output to its input.
void copy_weights(const convolution_filter& filter, const VELTNDArrayDescriptor& tensor, copy_direction direction,
                  const void* in, void* out, const element_conversion& conversion) {
  const convolution_shape shape = shape_of(filter, any_image_count);
  const weight_strides strides = find_weight_strides(filter, shape, tensor);
  // The loops over the weights, innermost first. At first, the input is the tensor, and the output is contiguous.
  copy_axis axes[] = {{.size = tensor.size[0], .in_stride = strides.column},
                      {.size = tensor.size[1], .in_stride = strides.row},
                      {.size = shape.input_channels, .in_stride = strides.input_channel},
                      {.size = shape.output_channels, .in_stride = strides.output_channel},
                      {.size = shape.groups, .in_stride = strides.group}};
  ptrdiff_t packed_stride = 1;
  for (copy_axis& axis : axes) {
    axis.out_stride = packed_stride;
    packed_stride *= static_cast<ptrdiff_t>(axis.size);
  }
  if (direction == copy_direction::to_tensor_order)
    for (copy_axis& axis : axes) std::swap(axis.out_stride, axis.in_stride);

  // If the tensor has the rows and columns of each window in reverse order, reads the input backwards. This reverses
  // them in both directions, whether the tensor is the input or the output.
  ptrdiff_t first_element = 0;
  if (is_flipped(tensor.layout))
    for (copy_axis& axis : std::span(axes).first(2)) {
      first_element += static_cast<ptrdiff_t>(axis.size - 1) * axis.in_stride;
      axis.in_stride = -axis.in_stride;
    }
  const void* const first_address =
      static_cast<const std::byte*>(in) + first_element * static_cast<ptrdiff_t>(conversion.source_size());
  run_copy(plan_copy(axes), layer_thread_count(filter.parameters), out, first_address, conversion);
}

// Whether the caller's weights are packed in panels. With a single output channel, weights are never packed, even if
// their layout is that of panels.
bool has_caller_panels(const convolution_filter& filter) {
  return weights_pack_width(&filter.layer.w_desc) != 0 && filter.layer.o_desc.size[2] > 1;
}

// Whether forward calls read the caller's weights, instead of a copy.
bool reads_caller_weights(const convolution_filter& filter, const filter_parameters* parameters) {
  if (!parameters) return false;
  if (parameters->flags & VELTFlagsUseClientPtr) return true;
  if (!(parameters->flags & low_memory)) return false;
  // To save memory, these layers convert the weights in each call.
  const bool has_fp32_convolution =
      filter.engine.kind == convolution_engine::fp32_convolution && !filter.engine.uses_winograd;
  const bool has_packed_weights = weights_pack_width(&filter.layer.w_desc) != 0;
  return filter.kind == convolution_kind::plain && has_fp32_convolution && !has_packed_weights &&
         filter.layer.o_desc.size[2] > 1;
}

// Returns the number of floats of the caller's weights, which are packed in panels.
size_t caller_panel_floats(const convolution_filter& filter) {
  constexpr size_t channels_per_panel = 32;
  const size_t* const size = filter.layer.w_desc.size;
  return packed_panel_floats(filter.layer.o_desc.size[2], size[0] * size[1] * size[2], channels_per_panel);
}

}  // namespace

size_t weight_count(const convolution_filter& filter) {
  const size_t* const size = filter.layer.w_desc.size;
  return size[0] * size[1] * size[2] * size[3];
}

bool has_kernel_weight_order(const convolution_filter& filter, const VELTNDArrayDescriptor& w) {
  if (is_flipped(w.layout) || element_count_if_packed(w) == 0) return false;
  switch (filter.kind) {
    case convolution_kind::transposed: return is_input_major(w.layout);
    case convolution_kind::depthwise: return w.size[3] == 1;           // one window for each channel
    default: return true;
  }
}

contiguous_fp32 weights_as_fp32(const convolution_filter& filter) {
  const VELTNDArrayDescriptor& w = filter.layer.w_desc;
  const size_t count = weight_count(filter);
  if (has_kernel_weight_order(filter, w)) return convert_to_fp32(w, count, layer_thread_count(filter.parameters));
  float_buffer copy = allocate_floats(count);
  copy_weights(filter, w, copy_direction::to_kernel_order, w.data, copy.get(), to_fp32_conversion(w));
  return {copy.get(), std::move(copy)};
}

void write_weight_tensor(const convolution_filter& filter, const float* weights, const VELTNDArrayDescriptor& out) {
  copy_weights(filter, out, copy_direction::to_tensor_order, weights, out.data, {VELTDataTypeFloat32, out.data_type});
}

// Returns the weights and the bias for a forward call as fp32 values: the layer's own copies, or otherwise the caller's
// data, which is converted if necessary. The weights may be packed in panels: a panel has 32 output channels, whose
// weights for the same input channel and tap are contiguous.
weights_and_bias load_weights_and_bias(const convolution_filter& filter) {
  weights_and_bias constants;
  if (filter.weights) {
    constants.has_weight_panels = filter.has_weight_panels;
    constants.weights.data = filter.weights;
  } else if (has_caller_panels(filter)) {
    constants.has_weight_panels = true;
    constants.weights =
        convert_to_fp32(filter.layer.w_desc, caller_panel_floats(filter), layer_thread_count(filter.parameters));
  } else {
    constants.weights = weights_as_fp32(filter);
  }
  const VELTNDArrayDescriptor& bias = filter.layer.bias;
  if (filter.bias) constants.bias.data = filter.bias;
  else if (bias.data) constants.bias = load_bias(bias, filter.layer.o_desc.size[2]);
  return constants;
}

namespace {

// How a layer stores its own copy of the weights.
struct weight_copy_plan {
  size_t floats = 0;                     // size of the copy; 0: the layer reads the caller's weights
  bool has_panels = false;               // whether the copy consists of panels of output channels
  bool packs_panels = false;             // whether the panels have to be packed, because the caller's weights aren't
};

weight_copy_plan plan_weight_copy(const convolution_filter& filter, const convolution& conv) {
  if (has_caller_panels(filter)) return {.floats = caller_panel_floats(filter), .has_panels = true};
  const bool may_pack = filter.engine.kind == convolution_engine::fp32_convolution;
  const size_t packed_floats = may_pack ? packed_weight_floats(conv) : 0;       // 0: unpacked weights are faster
  if (packed_floats != 0) return {.floats = packed_floats, .has_panels = true, .packs_panels = true};
  return {.floats = weight_count(filter)};
}

}  // namespace

// Copies the weights and the bias into the layer, unless forward calls read the caller's data. Returns false and logs
// an error if memory is exhausted. The copies are in one block of memory: first the weights, then the bias. The weights
// may be packed in panels of output channels. Layers that read the caller's weights usually read the caller's bias,
// too. Only depthwise layers always have a copy of the bias.
bool copy_weights_and_bias_if_needed(convolution_filter& filter, const filter_parameters* parameters) {
  const size_t bias_floats = filter.layer.bias.data ? filter.layer.o_desc.size[2] : 0;
  const bool keeps_caller_weights = reads_caller_weights(filter, parameters);
  const bool keeps_caller_bias = filter.kind != convolution_kind::depthwise || bias_floats == 0;
  if (keeps_caller_weights && keeps_caller_bias) return true;

  convolution conv = plan_forward_convolution(filter, any_image_count);
  const weight_copy_plan plan = keeps_caller_weights ? weight_copy_plan{} : plan_weight_copy(filter, conv);
  constexpr size_t floats_per_cache_line = 16;             // the bias starts at a cache line
  const size_t bias_offset = round_up(plan.floats, floats_per_cache_line);
  owned_filter_memory memory(filter_alloc(parameters, (bias_offset + bias_floats) * sizeof(float)), {parameters});
  if (!memory)
    return log_error("VELT Create Layer Convolution: failed to allocate memory to copy weights and bias");
  auto* const buffer = static_cast<float*>(memory.get());
  const weights_and_bias constants = load_weights_and_bias(filter);
  if (plan.packs_panels) {               // the copy has panels, but the caller's weights don't
    conv.weights = constants.weights.data;
    pack_weight_panels(conv, buffer);
  } else {
    std::copy_n(constants.weights.data, plan.floats, buffer);
  }
  std::copy_n(constants.bias.data, bias_floats, buffer + bias_offset);
  memory.release();                      // the layer frees the copies
  if (bias_floats != 0) filter.bias = buffer + bias_offset;
  if (keeps_caller_weights) return true;
  filter.weights = buffer;
  filter.has_weight_panels = plan.has_panels;
  filter.layer.w_desc.data = nullptr;      // calls must not read the caller's weights, which may be freed now
  return true;
}

}  // namespace velt
