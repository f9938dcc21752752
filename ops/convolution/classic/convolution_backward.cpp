// Computes the gradients of the input, weights and bias of convolution layers in the C interface.
#include "foundation/element.h"
#include "foundation/layout.h"
#include "foundation/message.h"
#include "kernels/activation/activation.h"
#include "kernels/conversion/conversion.h"
#include "ops/activation/classic/activation_tensor.h"
#include "ops/convolution/classic/convolution_filter.h"
#include "ops/convolution/layer.h"
#include "platform/parallel.h"

#include <algorithm>
#include <vector>

namespace velt {
namespace {

// Computes the gradients of a layer. Call `load_output_deltas` first.
class gradient_writer {
 public:
  gradient_writer(const convolution_filter& filter, const filter_call& call)
      : filter_(filter), call_(call), layer_(filter.layer), conv_shape_(shape_of(filter, call.batch_size)),
        is_transposed_(filter.kind == convolution_kind::transposed), output_channels_(filter.layer.o_desc.size[2]),
        output_plane_size_(filter.layer.o_desc.size[0] * filter.layer.o_desc.size[1]) {}

  // Loads the gradient of the output as fp32, and propagates it back through the activation.
  void load_output_deltas(const VELTNDArrayDescriptor& out_delta, size_t delta_batch_stride) {
    output_deltas_ =
        images_as_fp32(out_delta, out_delta.data, delta_batch_stride, call_.batch_size, conv_shape_.threads);
    if (layer_.activation.function != VELTActivationFunctionIdentity) backpropagate_through_activation();
  }

  // Returns 0 on success. Otherwise logs an error and returns -1.
  int write_input_gradient(const VELTNDArrayDescriptor& delta, size_t delta_batch_stride) const {
    const image_planes delta_planes = make_image_planes(delta, delta.data, delta_batch_stride);
    if (is_accumulated_gradient(&delta)) return accumulate_input_gradient(delta, delta_planes);
    return backpropagate_to_input(delta_planes);
  }

  // Computes the gradient of the weights from the input and the gradient of the output. Writes it directly to `delta`
  // if that has the type and the order of the kernels' weights, and otherwise converts it. Returns 0 on success.
  // Otherwise logs an error and returns -1.
  int write_weight_gradient(const VELTNDArrayDescriptor& delta) const {
    const contiguous_fp32 images =
        images_as_fp32(layer_.i_desc, call_.in, call_.in_stride, call_.batch_size, conv_shape_.threads);
    // A transposed layer has the weights of an ordinary convolution from its output to its input.
    const float* const conv_input = is_transposed_ ? output_deltas_.data : images.data;
    const float* const conv_output_deltas = is_transposed_ ? images.data : output_deltas_.data;
    const bool has_kernel_layout = delta.data_type == VELTDataTypeFloat32 && has_kernel_weight_order(filter_, delta);
    const float_buffer packed_gradient = has_kernel_layout ? nullptr : allocate_floats(weight_count(filter_));
    float* const gradient = has_kernel_layout ? static_cast<float*>(delta.data) : packed_gradient.get();
    if (compute_weight_gradient(conv_shape_, conv_input, conv_output_deltas, gradient) != 0)
      return report_failure_with_errno("VELT Convolution weight delta: malloc failed");
    if (!has_kernel_layout) write_weight_tensor(filter_, gradient, delta);
    return 0;
  }

  void write_bias_gradient(const VELTNDArrayDescriptor& delta) const {
    std::vector<float> sums(output_channels_);
    compute_bias_gradient(call_.batch_size, output_channels_, output_plane_size_, output_deltas_.data, sums.data(),
                          conv_shape_.threads);
    const element_conversion from_fp32(VELTDataTypeFloat32, delta.data_type);
    from_fp32.convert_transposed({.width = output_channels_, .height = 1}, {sums.data(), output_channels_},
                                 {delta.data, std::max<size_t>(delta.stride[0], 1)});
  }

 private:
  // Replaces the gradients of the activation's results by those of the sums that it was applied to.
  void backpropagate_through_activation() {
    const VELTNDArrayDescriptor& image = layer_.o_desc;
    const size_t contiguous_batch_stride = image.size[2] * image.stride[2];
    const size_t output_batch_stride = call_.out_stride ? call_.out_stride : contiguous_batch_stride;
    const contiguous_fp32 outputs =
        images_as_fp32(image, call_.out, output_batch_stride, call_.batch_size, conv_shape_.threads);
    if (!output_deltas_.owned_copy)
      output_deltas_.owned_copy = allocate_floats(call_.batch_size * output_channels_ * output_plane_size_);
    // A softmax normalizes each channel's plane. In a layer that is computed as a fully connected one, it normalizes
    // all output channels of an image.
    const bool activates_across_channels = filter_.engine.kind == convolution_engine::fully_connected;
    const size_t vector_count = activates_across_channels ? 1 : output_channels_,
                 vector_length = activates_across_channels ? output_channels_ : output_plane_size_;
    // The outputs were rounded to their type. So the bounds of a clamp must be rounded, too, to be recognized.
    const VELTActivation activation = with_rounded_bounds(layer_.activation, layer_.o_desc);
    parallel_apply(call_.batch_size * vector_count, conv_shape_.threads, [&](size_t vector_index, size_t) {
      const size_t offset = vector_index * vector_length;
      activation_backward_operands operands;
      operands.out = outputs.data + offset;
      operands.out_delta = output_deltas_.data + offset;
      operands.in_delta = output_deltas_.owned_copy.get() + offset;
      apply_activation_backward(activation, operands, vector_length);
    });
    output_deltas_.data = output_deltas_.owned_copy.get();
  }

  // Computes the gradient of the input. Returns 0 on success. If memory is exhausted, logs an error and returns -1.
  int backpropagate_to_input(const image_planes& in_delta) const {
    const contiguous_fp32 weights = weights_as_fp32(filter_);
    convolution conv = is_transposed_ ? plan_convolution(conv_shape_) : plan_transposed_convolution(conv_shape_);
    conv.input =
        make_contiguous_planes(output_deltas_.data, output_channels_, static_cast<int64_t>(layer_.o_desc.size[1]),
                               static_cast<int64_t>(layer_.o_desc.size[0]));
    conv.output = in_delta;
    conv.weights = weights.data;
    if (convolve(conv) == 0) return 0;
    return report_failure_with_errno("VELT Convolution Backward: failed to allocate memory");
  }

  // Computes the gradient of the input in a separate buffer, and adds it to `delta`.
  int accumulate_input_gradient(const VELTNDArrayDescriptor& delta, const image_planes& delta_planes) const {
    const size_t width = delta.size[0], height = delta.size[1], channels = delta.size[2];
    // The buffer has elements of the same type as `delta`, which aren't larger than floats.
    const float_buffer buffer = allocate_floats(call_.batch_size * channels * height * width);
    image_planes gradient = make_contiguous_planes(buffer.get(), channels, static_cast<int64_t>(height),
                                                   static_cast<int64_t>(width));
    gradient.type = delta.data_type;
    if (backpropagate_to_input(gradient) != 0) return -1;
    const element_conversion add_to_delta(delta.data_type, delta.data_type,
                                          {.source_quantization = {}, .accumulate = true});
    parallel_apply(call_.batch_size * channels, conv_shape_.threads, [&](size_t plane_index, size_t) {
      const size_t image = plane_index / channels, channel = plane_index % channels;
      for (size_t y = 0; y < height; ++y)
        add_to_delta.convert(width, gradient.element_ptr(image, channel, y, 0),
                             delta_planes.element_ptr(image, channel, y, 0));
    });
    return 0;
  }

  const convolution_filter& filter_;
  const filter_call& call_;
  const conv_layer_parameters& layer_;
  const convolution_shape conv_shape_;
  const bool is_transposed_;
  const size_t output_channels_, output_plane_size_;
  contiguous_fp32 output_deltas_;                      // contiguous, [image][channel][row][column]
};

// Whether the layer's images have a single column, which kernels process as a row. Callers may then describe the
// gradients as rows, too.
bool is_column_layer(const convolution_filter& filter) {
  conv_layer_parameters row_layer = filter.layer;
  if (filter.kind == convolution_kind::plain) transpose_if_column(row_layer);
  return row_layer.o_desc.size[0] != filter.layer.o_desc.size[0];
}

// Changes the shape of a gradient to that of the layer's tensor in two cases:
// - The layer is computed as a fully connected one, and both tensors have the same number of contiguous elements.
// - The gradient describes the single column of an image as a row.
void reshape_to_layer_tensor(VELTNDArrayDescriptor& delta, const VELTNDArrayDescriptor& layer_tensor,
                             const convolution_filter& filter) {
  ndarray_fill_default_strides(delta);
  const size_t delta_elements = element_count_if_packed(delta);
  const bool has_same_elements = delta_elements != 0 && delta_elements == element_count_if_packed(layer_tensor);
  if (filter.engine.kind == convolution_engine::fully_connected && has_same_elements) {
    delta.layout = layer_tensor.layout;
    std::ranges::copy(layer_tensor.size, delta.size);
    std::ranges::copy(layer_tensor.stride, delta.stride);
  } else if (delta.size[1] == 1 && is_column_layer(filter)) {
    std::swap(delta.size[0], delta.size[1]);
    delta.stride[1] = delta.stride[0];
  }
  if (delta.size[0] == 1) delta.stride[0] = 1;
}

// Whether the elements of a row are contiguous, and the strides are large enough that rows and channels don't overlap.
// Rows and channels may be padded.
bool has_nonoverlapping_rows(const VELTNDArrayDescriptor& delta) {
  size_t min_stride = 1;
  for (size_t k = 0; k < clamped_layout_rank(delta.layout); ++k) {
    if (delta.size[k] == 1) continue;
    if (delta.stride[k] < min_stride) return false;
    min_stride = delta.size[k] * delta.stride[k];
  }
  return delta.stride[0] == 1;
}

constexpr char mismatched_delta_error[] =
    "VELT Convolution Backward: a delta descriptor does not match the layer";

// Sets `delta` to the caller's gradient, with the shape of the layer's tensor. Returns 0 on success. Otherwise logs an
// error and returns -1.
int check_and_reshape_delta(const char* name, const VELTNDArrayDescriptor& caller_delta,
                            const VELTNDArrayDescriptor& layer_tensor, const convolution_filter& filter,
                            VELTNDArrayDescriptor& delta) {
  delta = caller_delta;
  reshape_to_layer_tensor(delta, layer_tensor, filter);
  const size_t rank = clamped_layout_rank(layer_tensor.layout);
  const bool has_same_shape = delta.layout == layer_tensor.layout &&
                              std::equal(layer_tensor.size, layer_tensor.size + rank, delta.size);
  if (!delta.data || !has_same_shape) return report_failure_with_errno(mismatched_delta_error);
  if (!has_nonoverlapping_rows(delta))
    return report_failure("VELT Convolution Backward: %s descriptor memory layout is not contiguous", name);
  return 0;
}

// The caller's gradients, with the shapes of the layer's tensors.
struct checked_deltas { VELTNDArrayDescriptor out, in, weights; };

int check_and_reshape_deltas(const convolution_filter& filter, const filter_gradients& gradients,
                             checked_deltas& checked) {
  const conv_layer_parameters& layer = filter.layer;
  const VELTNDArrayDescriptor &out = *gradients.out_delta, *const in = gradients.in_delta,
                              *const weights = gradients.weights_delta, *const bias = gradients.bias_delta;
  if (check_and_reshape_delta("out_delta", out, layer.o_desc, filter, checked.out)) return -1;
  if (in && check_and_reshape_delta("in_delta", *in, layer.i_desc, filter, checked.in)) return -1;
  if (weights && check_and_reshape_delta("weights_delta", *weights, layer.w_desc, filter, checked.weights)) return -1;
  if (bias && (!bias->data || bias->size[0] != layer.o_desc.size[2]))
    return report_failure_with_errno(mismatched_delta_error);
  return 0;
}

// Returns 0 if the images of the gradients are contiguous, as layers with groups require. Otherwise logs an error and
// returns -1.
int check_grouped_gradients(const convolution_filter& filter, const filter_call& call,
                            const filter_gradients& gradients) {
  const auto elements_per_image = [](const VELTNDArrayDescriptor& delta) {
    const VELTNDArrayDescriptor delta_with_strides = ndarray_with_strides(delta);
    return delta_with_strides.size[2] * delta_with_strides.stride[2];
  };
  const auto report_invalid_batch_stride = [&](const char* name, size_t stride, const VELTNDArrayDescriptor& delta) {
    return report_failure("VELT Convolution Backward: %s_stride [%zu] does not match %s descriptor memory size [%zu]",
                          name, stride, name, elements_per_image(delta));
  };
  if (call.out_stride && call.out_stride != gradients.out_delta_stride)
    return report_failure("VELT Convolution Backward: out_stride and out_delta_stride do not match");
  if (gradients.out_delta_stride != elements_per_image(*gradients.out_delta))
    return report_invalid_batch_stride("out_delta", gradients.out_delta_stride, *gradients.out_delta);
  if (gradients.in_delta && call.in_stride != gradients.in_delta_stride)
    return report_failure("VELT Convolution Backward: in_stride and in_delta_stride do not match");
  if (gradients.in_delta && gradients.in_delta_stride != elements_per_image(*gradients.in_delta))
    return report_invalid_batch_stride("in_delta", gradients.in_delta_stride, *gradients.in_delta);
  if (filter.kind == convolution_kind::transposed)
    return report_failure("VELT gradient computation for Transposed Convolution with groups is not supported");
  return 0;
}

}  // namespace

namespace {

// The following functions check the arguments of a call. They return 0 if the arguments are valid. Otherwise, they log
// an error and return -1.
int check_gradient_types(const conv_layer_parameters& layer, const filter_gradients& gradients) {
  const auto has_other_type = [](const VELTNDArrayDescriptor* delta, const VELTNDArrayDescriptor& expected) {
    return delta && delta->data_type != expected.data_type;
  };
  const VELTNDArrayDescriptor& out_delta = *gradients.out_delta;
  if (!is_floating(out_delta.data_type) || has_other_type(gradients.in_delta, out_delta) ||
      has_other_type(gradients.weights_delta, out_delta) || has_other_type(gradients.bias_delta, out_delta))
    return report_failure_with_errno(
        "VELT Convolution Backward: [out delta/in delta/weight delta/bias delta] - data type check failed. "
        "unsupported data type");
  if (has_other_type(&out_delta, layer.o_desc))
    return report_failure_with_errno("VELT Convolution forward output data type does not match output delta data type");
  if (has_other_type(gradients.in_delta, layer.i_desc))
    return report_failure_with_errno("VELT Convolution forward input data type does not match input delta data type");
  if (has_other_type(gradients.weights_delta, layer.w_desc))
    return report_failure_with_errno(
        "VELT Convolution forward weights data type does not match weights delta data type");
  return 0;
}

// Returns 0 if gradients can be computed for the layer. Otherwise logs an error and returns -1. The layer must read the
// caller's weights in each call, because training changes them. The gradient of its activation must follow from the
// output, since the values before the activation aren't stored.
int check_layer_supports_training(const convolution_filter& filter, const filter_call& call) {
  const conv_layer_parameters& layer = filter.layer;
  if (!(filter.parameters.flags & VELTFlagsUseClientPtr))
    return report_failure_with_errno(
        "VELT Convolution Backward: VELTFlagsUseClientPtr must be enabled during training");
  if (layer.activation.function != VELTActivationFunctionIdentity && !call.out)
    return report_failure("VELT Convolution Backward: invalid argument");
  constexpr bool needs_alpha_delta = false;
  if (activation_backward_needs_input(layer.activation, needs_alpha_delta))    // only the output is known
    return report_failure(
        "VELT Convolution Backward: Fusion of compute with activation is unsupported for given activation function");
  return 0;
}

// Returns 0 if the arguments of a backward call are valid. Otherwise logs an error and returns -1. Only the gradient of
// the weights needs the input.
int check_backward_call(const convolution_filter& filter, const filter_call& call, const filter_gradients& gradients) {
  const conv_layer_parameters& layer = filter.layer;
  if (gradients.weights_delta && !call.in) return report_failure("invalid argument");
  if (is_accumulated_gradient(gradients.weights_delta) || is_accumulated_gradient(gradients.bias_delta))
    return report_failure_with_errno(
        "VELT Convolution Backward: VELTNDArrayFlagBackpropAccumulate has not yet been implemented for weights_delta "
        "or bias_delta.");
  if (check_gradient_types(layer, gradients)) return -1;
  if (weights_pack_width(&layer.w_desc) != 0)
    return report_failure_with_errno("VELT Convolution weight packing is not supported backward");
  const size_t channels = layer.i_desc.size[2], channel_stride = layer.i_desc.stride[2];
  const size_t min_batch_stride = std::max(channels, channel_stride * channels);     // at least 1 element per channel
  const bool do_inputs_overlap = call.batch_size != 1 && call.in_stride < min_batch_stride;
  if (gradients.weights_delta && do_inputs_overlap)
    return report_failure("VELT Convolution Apply: input batch stride doesn't make sense (%zu < %zu x %zu)",
                          call.in_stride, channel_stride, channels);
  return check_layer_supports_training(filter, call);
}

}  // namespace

// Computes the requested gradients of a layer: those of the input, the weights and the bias. Returns 0 on success.
// Otherwise logs an error and returns -1. Checks all arguments first, so that invalid calls write nothing.
int write_convolution_gradients(const convolution_filter& filter, const filter_call& call,
                                const filter_gradients& requested_gradients) {
  filter_gradients gradients = requested_gradients;
  if (!gradients.out_delta) return report_failure("VELT Convolution Apply Backward: out_delta is NULL");
  if (!gradients.in_delta && !gradients.weights_delta && !gradients.bias_delta)
    return report_failure("Convolution backward: in_delta, weights_delta, bias_delta descriptor pointers are all NULL");
  if (filter.layer.groups > 1) {
    if (check_grouped_gradients(filter, call, gradients)) return -1;
    // Callers of layers with groups may pass gradients without data if they don't need them. For other layers, the
    // checks below reject such gradients.
    for (const VELTNDArrayDescriptor** delta : {&gradients.in_delta, &gradients.weights_delta, &gradients.bias_delta})
      if (*delta && !(*delta)->data) *delta = nullptr;
  }
  if (call.batch_size == 0) return 0;
  if (check_backward_call(filter, call, gradients)) return -1;
  checked_deltas deltas;
  if (check_and_reshape_deltas(filter, gradients, deltas)) return -1;
  if (gradients.in_delta && do_images_overlap(deltas.in, call.batch_size, gradients.in_delta_stride))
    return report_failure("VELT Convolution Backward: in_delta batch stride doesn't make sense (%zu < %zu x %zu)",
                          gradients.in_delta_stride, deltas.in.stride[2], deltas.in.size[2]);
  try {
    gradient_writer writer(filter, call);
    writer.load_output_deltas(deltas.out, gradients.out_delta_stride);
    if (gradients.in_delta && writer.write_input_gradient(deltas.in, gradients.in_delta_stride)) return -1;
    if (gradients.weights_delta && writer.write_weight_gradient(deltas.weights)) return -1;
    if (gradients.bias_delta) writer.write_bias_gradient(*gradients.bias_delta);
    return 0;
  } catch (const std::bad_alloc&) {
    return report_failure_with_errno("VELT Convolution Backward: failed to allocate memory");
  }
}

}  // namespace velt
