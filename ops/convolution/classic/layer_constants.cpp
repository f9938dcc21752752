// Converts the weights and biases of convolution layers in the C interface, and makes the copies that layers own.
#include "foundation/element.h"
#include "foundation/element_access.h"
#include "foundation/layout.h"
#include "foundation/thread_scratch.h"
#include "foundation/work_split.h"
#include "kernels/conversion/conversion.h"
#include "kernels/convolution/weights.h"
#include "ops/convolution/classic/convolution_filter.h"
#include "ops/data_movement/copy_plan.h"
#include "platform/parallel.h"

#include <algorithm>
#include <new>
#include <span>
#include <utility>

namespace velt {
namespace {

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
  platform::float_buffer copy = platform::allocate_floats(count);
  convert_in_parallel(to_fp32_conversion(source), count, source.data, copy.get(), threads);
  return {copy.get(), std::move(copy)};
}

// Returns the caller's bias, which may be strided, as contiguous fp32 values.
contiguous_fp32 load_bias(const VELTNDArrayDescriptor& bias, size_t count) {
  const size_t stride = bias.stride[0];
  if (stride < 2) return convert_to_fp32(bias, count, 1);
  platform::float_buffer copy = platform::allocate_floats(count);
  for (size_t i = 0; i < count; ++i) copy.get()[i] = ndarray_get_float(bias, i * stride);
  return {copy.get(), std::move(copy)};
}

// Copies weights from a tensor to the order of the kernels, [group][output channel][input channel][row][column] with
// the channels of shape_of, or from that order to a tensor.
enum class copy_direction : uint8_t { to_kernel_order, to_tensor_order };
void copy_weights(const convolution_filter& filter, const VELTNDArrayDescriptor& tensor, copy_direction direction,
                  const void* in, void* out, const element_conversion& conversion) {
  const convolution_shape shape = shape_of(filter, 1);
  const auto stride_of = [&](size_t k, size_t step_count = 1) {
    return static_cast<ptrdiff_t>(step_count * tensor.stride[k]);
  };
  copy_axis weight_axes[] = {{tensor.size[0], 1, stride_of(0)},
                             {tensor.size[1], 1, stride_of(1)},
                             {shape.input_channels, 1, stride_of(2)},
                             {shape.output_channels, 1, stride_of(3)},
                             {shape.groups, 1, stride_of(3, shape.output_channels)}};
  if (filter.kind == convolution_kind::depthwise) weight_axes[4].in_stride = stride_of(2);
  else if (filter.kind == convolution_kind::transposed && !is_input_major(tensor.layout))
    weight_axes[2].in_stride = stride_of(3), weight_axes[3].in_stride = stride_of(2),
    weight_axes[4].in_stride = stride_of(3, shape.input_channels);
  ptrdiff_t packed_stride = 1, first_element = 0;
  for (copy_axis& axis : weight_axes) {
    axis.out_stride = std::exchange(packed_stride, packed_stride * static_cast<ptrdiff_t>(axis.size));
    if (direction == copy_direction::to_tensor_order) std::swap(axis.out_stride, axis.in_stride);
  }
  // The tensor has the rows and columns of each window in reverse order.
  if (is_flipped(tensor.layout))
    for (copy_axis& axis : std::span(weight_axes).first(2))
      first_element += static_cast<ptrdiff_t>(axis.size - 1) * axis.in_stride, axis.in_stride = -axis.in_stride;
  run_copy(plan_copy(weight_axes), layer_thread_count(filter.parameters), out,
           static_cast<const std::byte*>(in) + first_element * static_cast<ptrdiff_t>(conversion.source_size()),
           conversion);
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
  return parameters->flags & low_memory && filter.kind == convolution_kind::plain &&
         filter.engine.kind == convolution_engine::fp32_convolution && !filter.engine.uses_winograd &&
         filter.layer.o_desc.size[2] > 1 && !weights_pack_width(&filter.layer.w_desc);
}

}  // namespace

size_t weight_count(const convolution_filter& filter) {
  const size_t* const size = filter.layer.w_desc.size;
  return size[0] * size[1] * size[2] * size[3];
}

bool has_kernel_weight_order(const convolution_filter& filter, const VELTNDArrayDescriptor& w) {
  const bool has_output_channels_first = filter.kind == convolution_kind::transposed  ? is_input_major(w.layout)
                                         : filter.kind == convolution_kind::depthwise ? w.size[3] == 1
                                                                                      : true;
  return has_output_channels_first && !is_flipped(w.layout) && element_count_if_packed(w);
}

contiguous_fp32 weights_as_fp32(const convolution_filter& filter) {
  const VELTNDArrayDescriptor& w = filter.layer.w_desc;
  const size_t count = weight_count(filter);
  if (has_kernel_weight_order(filter, w)) return convert_to_fp32(w, count, layer_thread_count(filter.parameters));
  platform::float_buffer copy = platform::allocate_floats(count);
  copy_weights(filter, w, copy_direction::to_kernel_order, w.data, copy.get(), to_fp32_conversion(w));
  return {copy.get(), std::move(copy)};
}

void write_weight_tensor(const convolution_filter& filter, const float* weights, const VELTNDArrayDescriptor& out) {
  copy_weights(filter, out, copy_direction::to_tensor_order, weights, out.data, {VELTDataTypeFloat32, out.data_type});
}

weights_and_bias load_weights_and_bias(const convolution_filter& filter) {
  const VELTNDArrayDescriptor &w = filter.layer.w_desc, &b = filter.layer.bias;
  const size_t output_channels = filter.layer.o_desc.size[2];
  weights_and_bias constants;
  constants.has_weight_panels = filter.weights ? filter.has_weight_panels : has_caller_panels(filter);
  if (filter.weights) constants.weights.data = filter.weights;
  else if (!constants.has_weight_panels) constants.weights = weights_as_fp32(filter);
  else
    constants.weights = convert_to_fp32(w, packed_panel_floats(output_channels, w.size[0] * w.size[1] * w.size[2], 32),
                                        layer_thread_count(filter.parameters));
  if (filter.bias) constants.bias.data = filter.bias;
  else if (b.data) constants.bias = load_bias(b, output_channels);
  return constants;
}

bool copy_weights_and_bias_if_needed(convolution_filter& filter, const filter_parameters* parameters) {
  VELTNDArrayDescriptor& w = filter.layer.w_desc;
  const bool keeps_caller_weights = reads_caller_weights(filter, parameters);
  const size_t output_channels = filter.layer.o_desc.size[2],
               bias_floats = filter.layer.bias.data ? output_channels : 0;
  // Depthwise layers always copy the bias.
  if (keeps_caller_weights && (filter.kind != convolution_kind::depthwise || !bias_floats)) return true;
  const char* const no_memory = "VELT Create Layer Convolution: failed to allocate memory to copy weights and bias";
  const bool caller_has_panels = has_caller_panels(filter);
  convolution conv = plan_forward_convolution(filter, 1);
  const size_t panel_floats = keeps_caller_weights ? 0
                              : caller_has_panels
                                  ? packed_panel_floats(output_channels, w.size[0] * w.size[1] * w.size[2], 32)
                              : filter.engine.kind == convolution_engine::fp32_convolution ? packed_weight_floats(conv)
                                                                                           : 0,
               weight_floats =
                   keeps_caller_weights ? 0 : round_up(panel_floats ? panel_floats : weight_count(filter), 16);
  auto* const buffer = static_cast<float*>(filter_alloc(parameters, (weight_floats + bias_floats) * sizeof(float)));
  if (!buffer) return log_error(no_memory);
  try {
    const weights_and_bias constants = load_weights_and_bias(filter);
    if (panel_floats && !caller_has_panels) {
      conv.weights = constants.weights.data;
      pack_weight_panels(conv, buffer);
    } else if (weight_floats) {
      std::copy_n(constants.weights.data, panel_floats ? panel_floats : weight_count(filter), buffer);
    }
    std::copy_n(constants.bias.data, bias_floats, buffer + weight_floats);
  } catch (const std::bad_alloc&) {
    filter_free(parameters, buffer);
    return log_error(no_memory);
  }
  filter.has_weight_panels = panel_floats != 0;
  if (bias_floats) filter.bias = buffer + weight_floats;
  if (!weight_floats) return true;
  filter.weights = buffer;
  w.data = nullptr;                        // calls must not read the caller's weights, which may be freed now
  return true;
}

}  // namespace velt
