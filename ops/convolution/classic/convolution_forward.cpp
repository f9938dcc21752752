// Executes the forward pass of convolution layers in the C interface.
#include "foundation/element.h"
#include "foundation/layout.h"
#include "foundation/thread_scratch.h"
#include "kernels/activation/activation.h"
#include "kernels/conversion/conversion.h"
#include "kernels/convolution/transposed_convolution.h"
#include "kernels/fully_connected/fully_connected.h"
#include "ops/activation/classic/activation_tensor.h"
#include "ops/convolution/classic/convolution_filter.h"
#include "platform/parallel.h"

#include <algorithm>

namespace velt {
namespace {

// Whether each result of the activation depends on several elements, as with a softmax. Such an activation is applied
// after the whole output is computed. A softmax normalizes each channel's plane, and most layers with a softmax ignore
// the bias (see apply_convolution).
bool depends_on_several_elements(const VELTActivation& activation) {
  return activation.function && !is_elementwise_activation(activation);
}

// Provides memory for the results of a convolution, and later writes the results to the caller's output. Results are
// stored in an fp32 buffer first in two cases: the output has integers, or its rows are strided and the activation
// depends on several elements.
class output_writer {
 public:
  // Chooses where the convolution stores its results: in the caller's output, or first in a contiguous fp32 buffer
  // (staging), which is converted to the caller's type and strides at the end. The buffer is only allocated if the
  // output has integers, or if its rows are strided and the activation depends on several elements, as a softmax does.
  output_writer(const VELTNDArrayDescriptor& caller_image, const filter_call& call, const conv_layer_parameters& layer,
                const filter_parameters& parameters)
      : caller_image_(caller_image), call_(call), activation_(layer.activation), parameters_(parameters),
        staged_image_(caller_image), image_data_(call.out), batch_stride_(call.out_stride) {
    const bool has_strided_rows = caller_image.stride[0] != 1;
    const bool needs_staging = !is_floating(caller_image.data_type) ||
                               (has_strided_rows && depends_on_several_elements(activation_));
    if (!needs_staging) return;
    staged_image_.data_type = VELTDataTypeFloat32;
    std::ranges::fill(staged_image_.stride, size_t{0});
    ndarray_fill_default_strides(staged_image_);
    batch_stride_ = element_count_if_packed(staged_image_);
    staging_buffer_ = allocate_floats(call.batch_size * batch_stride_);
    image_data_ = staging_buffer_.get();
  }
  image_planes planes() const { return make_image_planes(staged_image_, image_data_, batch_stride_); }

  // Returns 0 on success. Otherwise logs an error and returns -1.
  int apply_activation_and_write() const {
    if (depends_on_several_elements(activation_) && apply_activation() != 0) return -1;
    if (staging_buffer_) write_staged_results();
    return 0;
  }

 private:
  void write_staged_results() const {
    const image_planes in = planes(), out = make_image_planes(caller_image_, call_.out, call_.out_stride);
    for_each_channel_chunk(caller_image_, call_.batch_size, layer_thread_count(parameters_),
                           [&](size_t image, range channels) { write_channels(in, out, image, channels); });
  }

  // Converts some channels of an image to the type of the caller's output.
  void write_channels(const image_planes& in, const image_planes& out, size_t image, range channels) const {
    const auto convert_run = [&](size_t n, size_t y, size_t x) {
      convert_values(n, VELTDataTypeFloat32, in.element_ptr(image, channels.begin, y, x), {}, caller_image_.data_type,
                     out.element_ptr(image, channels.begin, y, x), {caller_image_.data_scale, caller_image_.data_bias});
    };
    const size_t width = caller_image_.size[0], height = caller_image_.size[1];
    const bool is_contiguous = caller_image_.stride[0] == 1 && caller_image_.stride[1] == width;
    if (is_contiguous) return convert_run(channels.size() * height * width, 0, 0);
    const size_t run_length = caller_image_.stride[0] == 1 ? width : 1;
    for (size_t y = 0; y < height; ++y)
      for (size_t x = 0; x < width; x += run_length) convert_run(run_length, y, x);
  }

  int apply_activation() const {
    if (is_softmax(activation_.function)) {
      apply_softmax_to_planes();
      return 0;
    }
    view images;
    if (ndarray_to_canonical(staged_image_, images) != 0) return -1;
    images.data = image_data_;
    return apply_fused_activation(activation_, staged_image_.layout,
                                  add_batch_dimension(images, call_.batch_size, batch_stride_), parameters_);
  }

  void apply_softmax_to_planes() const {
    const size_t channels = staged_image_.size[2], width = staged_image_.size[0], height = staged_image_.size[1],
                 row_stride = staged_image_.stride[1];
    constexpr float no_bias = 0;
    const image_planes images = planes();
    parallel_apply(call_.batch_size * channels, layer_thread_count(parameters_), [&](size_t plane_index, size_t) {
      void* const plane = images.element_ptr(plane_index / channels, plane_index % channels, 0, 0);
      apply_activation_to_rows(staged_image_.data_type, plane, activation_, width, height, row_stride, no_bias);
    });
  }

  const VELTNDArrayDescriptor& caller_image_;
  const filter_call& call_;
  const VELTActivation& activation_;
  const filter_parameters& parameters_;
  VELTNDArrayDescriptor staged_image_;
  void* image_data_;
  size_t batch_stride_;
  float_buffer staging_buffer_;
};

// Computes a layer whose window covers the whole input, as one matrix product for all images. A PReLU is computed as a
// leaky ReLU, because the matrix product only supports one slope for all channels.
int apply_fully_connected(const convolution_filter& filter, const filter_call& call,
                          const weights_and_bias& constants) {
  const conv_layer_parameters& layer = filter.layer;
  const size_t output_channels = layer.o_desc.size[2], flat_input_size = weight_count(filter) / output_channels;
  // Each column of these matrices is contiguous: the elements of an image, the weights of an output channel, the bias.
  const auto make_matrix = [](const void* data, VELTDataType type, size_t rows, size_t columns, size_t column_stride) {
    return matrix_view(data, type, rows, columns, 1, static_cast<ptrdiff_t>(column_stride));
  };
  return fully_connected(
      make_matrix(call.in, layer.i_desc.data_type, flat_input_size, call.batch_size, call.in_stride),
      make_matrix(constants.weights.data, VELTDataTypeFloat32, flat_input_size, output_channels, flat_input_size),
      make_matrix(constants.bias.data, VELTDataTypeFloat32, output_channels, 1, 0),
      make_matrix(call.out, layer.o_desc.data_type, output_channels, call.batch_size, call.out_stride),
      with_single_slope(layer.activation), layer_thread_count(filter.parameters));
}

// Sets the input of a convolution to the images of a call. Callers may pass no input data; the input then counts as
// empty, so that windows only cover padding. If `needs_fp32` is set, the convolution reads contiguous fp32 images:
// those of the caller, or a converted copy. The result owns this copy, so it must exist until the convolution is
// computed.
contiguous_fp32 set_input(convolution& conv, const VELTNDArrayDescriptor& image, const filter_call& call,
                          bool needs_fp32) {
  if (!call.in) {
    conv.input = make_image_planes(image, call.out, call.in_stride);     // any address: no element is read
    conv.y_axis.in_size = 0;
    conv.x_axis.in_size = 0;
    return {};
  }
  if (!needs_fp32) {
    conv.input = make_image_planes(image, call.in, call.in_stride);
    return {};
  }
  contiguous_fp32 images = images_as_fp32(image, call.in, call.in_stride, call.batch_size, conv.threads);
  conv.input = make_contiguous_planes(images.data, image.size[2], image.size[1], image.size[0]);
  return images;
}

// Computes the convolution with its bias and activation. An activation that depends on several elements, such as a
// softmax, is applied when the whole output is computed. `constants` has the weights and the bias. Returns 0 on
// success.
int apply_convolution(const convolution_filter& filter, const filter_call& call, const weights_and_bias& constants) {
  const bool is_transposed = filter.kind == convolution_kind::transposed;
  conv_layer_parameters layer = filter.layer;
  if (!is_transposed) transpose_if_column(layer);          // as plan_forward_convolution does
  convolution conv = plan_forward_convolution(filter, call.batch_size);
  const bool needs_fp32_images = is_transposed || !is_floating(layer.i_desc.data_type);
  const contiguous_fp32 fp32_images = set_input(conv, layer.i_desc, call, needs_fp32_images);
  const output_writer output(layer.o_desc, call, layer, filter.parameters);
  conv.output = output.planes();
  conv.weights = constants.weights.data;
  conv.has_weight_panels = constants.has_weight_panels;
  // Layers with a softmax ignore the bias, unless the kernel starts its sums with the bias.
  const bool ignores_bias = is_softmax(layer.activation.function) && conv.initial_sum == sum_start::zero;
  if (!ignores_bias) conv.bias = constants.bias.data;
  if (!depends_on_several_elements(layer.activation)) conv.activation = layer.activation;

  if (filter.engine.kind == convolution_engine::transposed_by_channels) {
    // This kernel needs the axes of the transposed layer, not those of the ordinary convolution that can replace it.
    conv.y_axis = make_y_axis(layer);
    conv.x_axis = make_x_axis(layer);
    convolve_transposed_by_channels(conv);
  } else if (convolve(conv) != 0) {
    return report_failure_with_errno("VELT Convolution Apply: failed to allocate memory");
  }
  return output.apply_activation_and_write();
}

// Whether a layer has the checks and error messages of the general engine, which messages call version 2.
bool has_version_2_engine(const convolution_filter& filter) {
  return filter.engine.kind == convolution_engine::fp32_convolution &&
         filter.engine.accumulation.order != accumulation_order::by_position;
}

// Logs that the images of a batch overlap, because the stride between them is too small. Returns 1 for depthwise
// layers, and for those that the general engine doesn't compute. Otherwise returns -1.
int report_invalid_batch_stride(const convolution_filter& filter, const char* operand_name,
                                const VELTNDArrayDescriptor& image, size_t batch_stride) {
  const char* title = "VELT CONVOLUTIONS VERSION2";
  int result = -1;
  if (filter.kind == convolution_kind::depthwise) {
    title = "VELT DEPTHWISE CONV";
    result = 1;
  } else if (!has_version_2_engine(filter)) {
    title = "VELT Convolution Apply";
    result = 1;
  }
  report_failure("%s: %s batch stride doesn't make sense (%zu < %zu x %zu)", title, operand_name, batch_stride,
                 image.stride[2], image.size[2]);
  return result;
}

// Returns 0 if the arguments of a forward call are valid. Otherwise logs an error, and returns -1 or 1.
int check_forward_call(const convolution_filter& filter, const filter_call& call) {
  const VELTNDArrayDescriptor &in = filter.layer.i_desc, &out = filter.layer.o_desc;
  // The general engine also accepts calls without input data. Their windows only cover padding.
  const bool lacks_input = !call.in && in.size[0] != 0 && in.size[1] != 0;
  const bool may_lack_input = filter.kind == convolution_kind::plain && has_version_2_engine(filter);
  if (!call.out || (lacks_input && !may_lack_input)) return report_failure("invalid argument");
  const bool has_padding_on_no_side = std::ranges::count(pads_of(filter.layer), uint64_t{0}) == 4;
  if (lacks_input && has_padding_on_no_side)
    return report_failure("VELT CONVOLUTIONS VERSION2: NULL input pointer is only allowed with padding");
  if (call.in && do_images_overlap(in, call.batch_size, call.in_stride))
    return report_invalid_batch_stride(filter, "input", in, call.in_stride);
  if (do_images_overlap(out, call.batch_size, call.out_stride))
    return report_invalid_batch_stride(filter, "output", out, call.out_stride);
  return 0;
}

}  // namespace

// Calls the engine that was chosen when the layer was created.
int convolution_filter_apply_batch(const convolution_filter& filter, const filter_call& original_call) {
  const conv_layer_parameters& layer = filter.layer;
  filter_call call = original_call;
  // For plain layers with groups, a batch stride of 0 means contiguous images. Other layers only accept it for a single
  // image.
  if (filter.kind == convolution_kind::plain && layer.groups > 1) {
    if (call.in_stride == 0) call.in_stride = layer.i_desc.size[2] * layer.i_desc.stride[2];
    if (call.out_stride == 0) call.out_stride = layer.o_desc.size[2] * layer.o_desc.stride[2];
  }
  if (call.batch_size == 0 || only_measures_memory(filter.parameters)) return 0;
  if (const int status = check_forward_call(filter, call)) return status;
  const weights_and_bias constants = load_weights_and_bias(filter);
  switch (filter.engine.kind) {
    case convolution_engine::fully_connected: return apply_fully_connected(filter, call, constants);
    case convolution_engine::int8: convolve_8_bit(filter, call, constants.weights.data); return 0;
    default: return apply_convolution(filter, call, constants);
  }
}

}  // namespace velt
