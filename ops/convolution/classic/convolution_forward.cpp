// Forward calls of the classic convolution layers.
#include "foundation/element.h"
#include "foundation/layout.h"
#include "foundation/thread_scratch.h"
#include "kernels/activation/activation.h"
#include "kernels/conversion/conversion.h"
#include "kernels/convolution/spread_convolution.h"
#include "kernels/fully_connected/fully_connected.h"
#include "ops/activation/classic/activation_tensor.h"
#include "ops/convolution/classic/convolution_filter.h"
#include "platform/parallel.h"

#include <algorithm>
#include <new>

namespace velt {
namespace {

constexpr char no_memory[] = "VELT Convolution Apply: failed to allocate memory";

// Functions of many elements wait for all of them. Softmax takes the plane of each channel, and no bias.
bool is_late(const VELTActivation& activation) {
  return activation.function && !is_elementwise_activation(activation);
}

// Where results are written. Integers are floats first, and so are results with gaps that wait for a function of many.
class result_images {
 public:
  result_images(const VELTNDArrayDescriptor& image, const filter_call& call, const conv_layer_parameters& layer,
                const filter_parameters& parameters)
      : image_(image), call_(call), activation_(layer.activation), parameters_(parameters), staged_(image),
        data_(call.out), stride_(call.out_stride) {
    if (is_floating(image.data_type) && (image.stride[0] == 1 || !is_late(activation_))) return;
    staged_.data_type = VELTDataTypeFloat32;
    std::ranges::fill(staged_.stride, size_t{0});
    ndarray_fill_default_strides(staged_);
    stride_ = ndarray_packed_count(staged_);
    memory_ = platform::allocate_floats(call.batch_size * stride_);
    data_ = memory_.get();
  }
  image_planes planes() const { return planes_of(staged_, data_, stride_); }

  int finish() const {
    if (is_late(activation_) && activate()) return -1;
    if (!memory_) return 0;
    const image_planes from = planes(), to = planes_of(image_, call_.out, call_.out_stride);
    const size_t width = image_.size[0], height = image_.size[1], channels = image_.size[2],
                 together = planes_together(image_), runs = ceil_div(channels, together);
    const bool is_run = image_.stride[0] == 1 && image_.stride[1] == width;
    parallel_apply(call_.batch_size * runs, thread_count_of(parameters_), [&](size_t i, size_t) {
      const size_t image = i / runs, channel = i % runs * together;
      const auto write = [&](size_t n, size_t y, size_t x) {
        convert_values(n, VELTDataTypeFloat32, from.at(image, channel, y, x), {}, image_.data_type,
                       to.at(image, channel, y, x), {image_.data_scale, image_.data_bias});
      };
      if (is_run) return write(std::min(together, channels - channel) * height * width, 0, 0);
      const size_t each = to.column == 1 ? width : 1;
      for (size_t y = 0; y < height; ++y)
        for (size_t x = 0; x < width; x += each) write(each, y, x);
    });
    return 0;
  }

 private:
  int activate() const {
    if (!is_softmax(activation_.function)) {
      view images;
      if (ndarray_to_canonical(staged_, images)) return -1;
      images.data = data_;
      return apply_fused_activation(activation_, staged_.layout, with_batch(images, call_.batch_size, stride_),
                                    parameters_);
    }
    const size_t channels = image_.size[2];
    parallel_apply(call_.batch_size * channels, thread_count_of(parameters_), [&](size_t i, size_t) {
      apply_activation_to_rows(staged_.data_type, planes().at(i / channels, i % channels, 0, 0), activation_,
                               staged_.size[0], staged_.size[1], staged_.stride[1], 0);
    });
    return 0;
  }

  const VELTNDArrayDescriptor& image_;
  const filter_call& call_;
  const VELTActivation& activation_;
  const filter_parameters& parameters_;
  VELTNDArrayDescriptor staged_;
  void* data_;
  size_t stride_;
  platform::float_buffer memory_;
};

int apply_fully_connected(const convolution_filter& filter, const filter_call& call, const layer_constants& constants) {
  const conv_layer_parameters& layer = filter.layer;
  const size_t outputs = layer.o_desc.size[2], inputs = weight_count(filter) / outputs;
  const auto s = [](size_t stride) { return static_cast<ptrdiff_t>(stride); };
  return fully_connected(matrix_view(call.in, layer.i_desc.data_type, inputs, call.batch_size, 1, s(call.in_stride)),
                         matrix_view(constants.weights.data, VELTDataTypeFloat32, inputs, outputs, 1, s(inputs)),
                         matrix_view(constants.bias.data, VELTDataTypeFloat32, outputs, 1, 1, 0),
                         matrix_view(call.out, layer.o_desc.data_type, outputs, call.batch_size, 1, s(call.out_stride)),
                         without_channels(layer.activation), thread_count_of(filter.parameters));
}

int apply_terms(const convolution_filter& filter, const filter_call& call, const layer_constants& constants) {
  const bool is_transposed = filter.kind == convolution_kind::transposed;
  conv_layer_parameters layer = filter.layer;
  if (!is_transposed) turn_column(layer);
  const VELTNDArrayDescriptor& in = layer.i_desc;
  convolution of = convolution_of(filter, call.batch_size);
  of.input = planes_of(in, call.in ? call.in : call.out, call.in_stride);
  packed_data images;
  if (!call.in) of.rows.in = of.columns.in = 0;            // and windows see nothing but padding
  else if (is_transposed || !is_floating(in.data_type)) {
    images = pack_images(in, call.in, call.in_stride, call.batch_size, of.threads);
    of.input = packed_planes(images.data, in.size[2], in.size[1], in.size[0]);
  }
  const result_images output(layer.o_desc, call, layer, filter.parameters);
  of.output = output.planes();
  of.weights = constants.weights.data, of.are_panels = constants.has_panels;
  // Softmax takes no bias, but sums may have begun with it.
  if (of.start != sum_start::zero || !is_softmax(layer.activation.function)) of.bias = constants.bias.data;
  if (!is_late(layer.activation)) of.activation = layer.activation;
  if (filter.engine.kind == convolution_engine::spread_by_channels) {
    of.rows = rows_of(layer), of.columns = columns_of(layer);
    spread_by_channels(of);
  } else if (convolve(of)) {
    return refuse_with_errno(no_memory);
  }
  return output.finish();
}

bool is_version_2(const convolution_filter& filter) {
  return filter.engine.kind == convolution_engine::terms && filter.engine.sums.order != term_order::by_place;
}

int refuse_stride(const convolution_filter& filter, const char* which, const VELTNDArrayDescriptor& image,
                  size_t batch_stride) {
  const bool is_depthwise = filter.kind == convolution_kind::depthwise, is_direct = !is_version_2(filter);
  refuse("%s: %s batch stride doesn't make sense (%zu < %zu x %zu)",
         is_depthwise ? "VELT DEPTHWISE CONV"
         : is_direct  ? "VELT Convolution Apply"
                      : "VELT CONVOLUTIONS VERSION2",
         which, batch_stride, image.stride[2], image.size[2]);
  return is_depthwise || is_direct ? 1 : -1;
}

}  // namespace

int convolution_filter_apply_batch(const convolution_filter& filter, const filter_call& given) {
  const conv_layer_parameters& layer = filter.layer;
  filter_call call = given;
  if (filter.kind == convolution_kind::plain && layer.groups > 1) {      // 0: images follow each other
    if (call.in_stride == 0) call.in_stride = layer.i_desc.size[2] * layer.i_desc.stride[2];
    if (call.out_stride == 0) call.out_stride = layer.o_desc.size[2] * layer.o_desc.stride[2];
  }
  if (call.batch_size == 0 || only_measures(filter.parameters)) return 0;
  const size_t* const in = layer.i_desc.size;
  const bool is_missing = !call.in && in[0] && in[1];
  if (!call.out || (is_missing && (filter.kind != convolution_kind::plain || !is_version_2(filter))))
    return refuse("invalid argument");
  if (is_missing && std::ranges::count(pads_of(filter.layer), uint64_t{0}) == 4)
    return refuse("VELT CONVOLUTIONS VERSION2: NULL input pointer is only allowed with padding");
  if (call.in && do_images_overlap(layer.i_desc, call.batch_size, call.in_stride))
    return refuse_stride(filter, "input", layer.i_desc, call.in_stride);
  if (do_images_overlap(layer.o_desc, call.batch_size, call.out_stride))
    return refuse_stride(filter, "output", layer.o_desc, call.out_stride);
  try {
    const layer_constants constants = constants_of(filter);
    switch (filter.engine.kind) {
      case convolution_engine::fully_connected: return apply_fully_connected(filter, call, constants);
      case convolution_engine::integers: return convolve_integers(filter, call, constants.weights.data), 0;
      default: return apply_terms(filter, call, constants);
    }
  } catch (const std::bad_alloc&) {
    return refuse_with_errno(no_memory);
  }
}

}  // namespace velt
