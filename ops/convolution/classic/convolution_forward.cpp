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
#include <new>

namespace velt {
namespace {

constexpr char out_of_memory_error[] = "VELT Convolution Apply: failed to allocate memory";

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
  output_writer(const VELTNDArrayDescriptor& caller_image, const filter_call& call, const conv_layer_parameters& layer,
                const filter_parameters& parameters)
      : caller_image_(caller_image), call_(call), activation_(layer.activation), parameters_(parameters),
        staged_image_(caller_image), image_data_(call.out), batch_stride_(call.out_stride) {
    if (is_floating(caller_image.data_type) &&
        (caller_image.stride[0] == 1 || !depends_on_several_elements(activation_)))
      return;
    staged_image_.data_type = VELTDataTypeFloat32;
    std::ranges::fill(staged_image_.stride, size_t{0});
    ndarray_fill_default_strides(staged_image_);
    batch_stride_ = element_count_if_packed(staged_image_);
    staging_buffer_ = platform::allocate_floats(call.batch_size * batch_stride_);
    image_data_ = staging_buffer_.get();
  }
  image_planes planes() const { return make_image_planes(staged_image_, image_data_, batch_stride_); }

  int apply_activation_and_write() const {
    if (depends_on_several_elements(activation_) && apply_activation()) return -1;
    if (!staging_buffer_) return 0;
    const image_planes in = planes(), out = make_image_planes(caller_image_, call_.out, call_.out_stride);
    const size_t width = caller_image_.size[0], height = caller_image_.size[1], channels = caller_image_.size[2],
                 planes_per_chunk = planes_per_conversion(caller_image_),
                 chunks_per_image = ceil_div(channels, planes_per_chunk);
    const bool is_contiguous = caller_image_.stride[0] == 1 && caller_image_.stride[1] == width;
    parallel_apply(call_.batch_size * chunks_per_image, layer_thread_count(parameters_),
                   [&](size_t chunk_index, size_t) {
                     const size_t image = chunk_index / chunks_per_image,
                                  first_channel = chunk_index % chunks_per_image * planes_per_chunk;
                     const auto convert_run = [&](size_t n, size_t y, size_t x) {
                       convert_values(n, VELTDataTypeFloat32, in.element_ptr(image, first_channel, y, x), {},
                                      caller_image_.data_type, out.element_ptr(image, first_channel, y, x),
                                      {caller_image_.data_scale, caller_image_.data_bias});
                     };
                     if (is_contiguous)
                       return convert_run(std::min(planes_per_chunk, channels - first_channel) * height * width, 0, 0);
                     const size_t run_length = out.column_stride == 1 ? width : 1;
                     for (size_t y = 0; y < height; ++y)
                       for (size_t x = 0; x < width; x += run_length) convert_run(run_length, y, x);
                   });
    return 0;
  }

 private:
  int apply_activation() const {
    if (!is_softmax(activation_.function)) {
      view images;
      if (ndarray_to_canonical(staged_image_, images)) return -1;
      images.data = image_data_;
      return apply_fused_activation(activation_, staged_image_.layout,
                                    add_batch_dimension(images, call_.batch_size, batch_stride_), parameters_);
    }
    const size_t channels = caller_image_.size[2];
    parallel_apply(call_.batch_size * channels, layer_thread_count(parameters_), [&](size_t plane_index, size_t) {
      apply_activation_to_rows(staged_image_.data_type,
                               planes().element_ptr(plane_index / channels, plane_index % channels, 0, 0), activation_,
                               staged_image_.size[0], staged_image_.size[1], staged_image_.stride[1], 0);
    });
    return 0;
  }

  const VELTNDArrayDescriptor& caller_image_;
  const filter_call& call_;
  const VELTActivation& activation_;
  const filter_parameters& parameters_;
  VELTNDArrayDescriptor staged_image_;
  void* image_data_;
  size_t batch_stride_;
  platform::float_buffer staging_buffer_;
};

int apply_fully_connected(const convolution_filter& filter, const filter_call& call,
                          const weights_and_bias& constants) {
  const conv_layer_parameters& layer = filter.layer;
  const size_t output_channels = layer.o_desc.size[2], flat_input_size = weight_count(filter) / output_channels;
  const auto to_signed = [](size_t stride) { return static_cast<ptrdiff_t>(stride); };
  return fully_connected(
      matrix_view(call.in, layer.i_desc.data_type, flat_input_size, call.batch_size, 1, to_signed(call.in_stride)),
      matrix_view(constants.weights.data, VELTDataTypeFloat32, flat_input_size, output_channels, 1,
                  to_signed(flat_input_size)),
      matrix_view(constants.bias.data, VELTDataTypeFloat32, output_channels, 1, 1, 0),
      matrix_view(call.out, layer.o_desc.data_type, output_channels, call.batch_size, 1, to_signed(call.out_stride)),
      with_single_slope(layer.activation), layer_thread_count(filter.parameters));
}

int apply_convolution(const convolution_filter& filter, const filter_call& call, const weights_and_bias& constants) {
  const bool is_transposed = filter.kind == convolution_kind::transposed;
  conv_layer_parameters layer = filter.layer;
  if (!is_transposed) transpose_if_column(layer);
  const VELTNDArrayDescriptor& in = layer.i_desc;
  convolution conv = plan_forward_convolution(filter, call.batch_size);
  conv.input = make_image_planes(in, call.in ? call.in : call.out, call.in_stride);
  contiguous_fp32 fp32_images;
  if (!call.in) conv.y_axis.in_size = conv.x_axis.in_size = 0;  // without input data, windows only cover padding
  else if (is_transposed || !is_floating(in.data_type)) {
    fp32_images = images_as_fp32(in, call.in, call.in_stride, call.batch_size, conv.threads);
    conv.input = make_contiguous_planes(fp32_images.data, in.size[2], in.size[1], in.size[0]);
  }
  const output_writer output(layer.o_desc, call, layer, filter.parameters);
  conv.output = output.planes();
  conv.weights = constants.weights.data, conv.has_weight_panels = constants.has_weight_panels;
  // Layers with a softmax ignore the bias, unless the kernel starts its sums with the bias.
  if (conv.initial_sum != sum_start::zero || !is_softmax(layer.activation.function)) conv.bias = constants.bias.data;
  if (!depends_on_several_elements(layer.activation)) conv.activation = layer.activation;
  if (filter.engine.kind == convolution_engine::transposed_by_channels) {
    conv.y_axis = make_y_axis(layer), conv.x_axis = make_x_axis(layer);
    convolve_transposed_by_channels(conv);
  } else if (convolve(conv)) {
    return report_failure_with_errno(out_of_memory_error);
  }
  return output.apply_activation_and_write();
}

bool has_version_2_engine(const convolution_filter& filter) {
  return filter.engine.kind == convolution_engine::fp32_convolution &&
         filter.engine.accumulation.order != accumulation_order::by_position;
}

int report_invalid_batch_stride(const convolution_filter& filter, const char* operand_name,
                                const VELTNDArrayDescriptor& image, size_t batch_stride) {
  const bool is_depthwise = filter.kind == convolution_kind::depthwise,
             lacks_version_2_engine = !has_version_2_engine(filter);
  report_failure("%s: %s batch stride doesn't make sense (%zu < %zu x %zu)",
                 is_depthwise       ? "VELT DEPTHWISE CONV"
                 : lacks_version_2_engine ? "VELT Convolution Apply"
                                  : "VELT CONVOLUTIONS VERSION2",
                 operand_name, batch_stride, image.stride[2], image.size[2]);
  return is_depthwise || lacks_version_2_engine ? 1 : -1;
}

}  // namespace

int convolution_filter_apply_batch(const convolution_filter& filter, const filter_call& original_call) {
  const conv_layer_parameters& layer = filter.layer;
  filter_call call = original_call;
  if (filter.kind == convolution_kind::plain && layer.groups > 1) {      // a batch stride of 0 means contiguous images
    if (call.in_stride == 0) call.in_stride = layer.i_desc.size[2] * layer.i_desc.stride[2];
    if (call.out_stride == 0) call.out_stride = layer.o_desc.size[2] * layer.o_desc.stride[2];
  }
  if (call.batch_size == 0 || only_measures_memory(filter.parameters)) return 0;
  const size_t* const in = layer.i_desc.size;
  const bool lacks_input = !call.in && in[0] && in[1];
  if (!call.out || (lacks_input && (filter.kind != convolution_kind::plain || !has_version_2_engine(filter))))
    return report_failure("invalid argument");
  if (lacks_input && std::ranges::count(pads_of(filter.layer), uint64_t{0}) == 4)
    return report_failure("VELT CONVOLUTIONS VERSION2: NULL input pointer is only allowed with padding");
  if (call.in && do_images_overlap(layer.i_desc, call.batch_size, call.in_stride))
    return report_invalid_batch_stride(filter, "input", layer.i_desc, call.in_stride);
  if (do_images_overlap(layer.o_desc, call.batch_size, call.out_stride))
    return report_invalid_batch_stride(filter, "output", layer.o_desc, call.out_stride);
  try {
    const weights_and_bias constants = load_weights_and_bias(filter);
    switch (filter.engine.kind) {
      case convolution_engine::fully_connected: return apply_fully_connected(filter, call, constants);
      case convolution_engine::int8: return convolve_8_bit(filter, call, constants.weights.data), 0;
      default: return apply_convolution(filter, call, constants);
    }
  } catch (const std::bad_alloc&) {
    return report_failure_with_errno(out_of_memory_error);
  }
}

}  // namespace velt
