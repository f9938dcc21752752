// Gradients of the classic convolution layers, for all floating-point types.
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

class gradient_calculation {
 public:
  gradient_calculation(const convolution_filter& filter, const filter_call& call)
      : filter_(filter), call_(call), layer_(filter.layer), shape_(shape_of(filter, call.batch_size)),
        is_transposed_(filter.kind == convolution_kind::transposed), channels_(filter.layer.o_desc.size[2]),
        positions_(filter.layer.o_desc.size[0] * filter.layer.o_desc.size[1]) {}

  // Computes the gradient before the activation.
  void load_output_gradient(const VELTNDArrayDescriptor& out_delta, size_t stride) {
    deltas_ = pack_images(out_delta, out_delta.data, stride, call_.batch_size, shape_.threads);
    if (layer_.activation.function == VELTActivationFunctionIdentity) return;
    const VELTNDArrayDescriptor& image = layer_.o_desc;
    const size_t batch_stride =
        call_.out_stride ? call_.out_stride : image.size[2] * image.stride[2];  // 0: contiguous images
    packed_data results = pack_images(image, call_.out, batch_stride, call_.batch_size, shape_.threads);
    if (!deltas_.copy) deltas_.copy = platform::allocate_floats(call_.batch_size * channels_ * positions_);
    // A softmax covers the plane of a channel, or all results of a layer that is computed as a fully connected one.
    const bool covers_all_channels = filter_.engine.kind == convolution_engine::fully_connected;
    const size_t set_count = covers_all_channels ? 1 : channels_, length = covers_all_channels ? channels_ : positions_;
    const VELTActivation activation = with_rounded_bounds(layer_.activation, layer_.o_desc);
    parallel_apply(call_.batch_size * set_count, shape_.threads, [&](size_t i, size_t) {
      activation_backward_operands operands;
      operands.out = results.data + i * length;
      operands.out_delta = deltas_.data + i * length;
      operands.in_delta = deltas_.copy.get() + i * length;
      apply_activation_backward(activation, operands, length);
    });
    deltas_.data = deltas_.copy.get();
  }

  int compute_input_gradient(const VELTNDArrayDescriptor& delta, size_t stride) const {
    const packed_data weights = pack_weights(filter_);
    const size_t* const size = delta.size;
    const size_t image_size = size[0] * size[1] * size[2];
    const bool accumulates_delta = accumulates(&delta);
    const platform::float_buffer sums =
        accumulates_delta ? platform::allocate_floats(call_.batch_size * image_size) : nullptr;
    const image_planes delta_planes = planes_of(delta, delta.data, stride);
    image_planes out = delta_planes;
    if (accumulates_delta) {
      out = make_contiguous_planes(nullptr, size[2], static_cast<int64_t>(size[1]), static_cast<int64_t>(size[0]));
      out.data = sums.get(), out.type = delta.data_type;
    }
    if (convolve_deltas(weights.data, out))
      return refuse_with_errno("VELT Convolution Backward: failed to allocate memory");
    if (!accumulates_delta) return 0;
    const element_conversion accumulate(delta.data_type, delta.data_type, {.source_quantization = {}, .accumulate = true});
    parallel_apply(call_.batch_size * size[2], shape_.threads, [&](size_t i, size_t) {
      for (size_t y = 0; y < size[1]; ++y)
        accumulate.convert(size[0], out.element_ptr(i / size[2], i % size[2], y, 0),
                           delta_planes.element_ptr(i / size[2], i % size[2], y, 0));
    });
    return 0;
  }

  int compute_weight_gradient_tensor(const VELTNDArrayDescriptor& delta) const {
    const packed_data images = pack_images(layer_.i_desc, call_.in, call_.in_stride, call_.batch_size, shape_.threads);
    const float *inputs = images.data, *deltas = deltas_.data;
    if (is_transposed_) std::swap(inputs, deltas);
    const bool is_direct = delta.data_type == VELTDataTypeFloat32 && has_default_weight_order(filter_, delta);
    const platform::float_buffer copy = is_direct ? nullptr : platform::allocate_floats(weight_count(filter_));
    float* const result = is_direct ? static_cast<float*>(delta.data) : copy.get();
    if (compute_weight_gradient(shape_, inputs, deltas, result))
      return refuse_with_errno("VELT Convolution weight delta: malloc failed");
    if (!is_direct) write_weights(filter_, result, delta);
    return 0;
  }

  void compute_bias_gradient_tensor(const VELTNDArrayDescriptor& delta) const {
    std::vector<float> sums(channels_);
    compute_bias_gradient(call_.batch_size, channels_, positions_, deltas_.data, sums.data(), shape_.threads);
    const element_conversion from_fp32(VELTDataTypeFloat32, delta.data_type);
    from_fp32.convert_transposed(channels_, 1, sums.data(), channels_, delta.data, std::max<size_t>(delta.stride[0], 1));
  }

 private:
  int convolve_deltas(const float* weights, const image_planes& out) const {
    convolution conv = is_transposed_ ? plan_convolution(shape_) : plan_transposed_convolution(shape_);
    conv.input = make_contiguous_planes(deltas_.data, channels_, static_cast<int64_t>(layer_.o_desc.size[1]),
                                        static_cast<int64_t>(layer_.o_desc.size[0]));
    conv.output = out;
    conv.weights = weights;
    return convolve(conv);
  }

  const convolution_filter& filter_;
  const filter_call& call_;
  const conv_layer_parameters& layer_;
  const convolution_shape shape_;
  const bool is_transposed_;
  const size_t channels_, positions_;                  // of the output
  packed_data deltas_;                                 // [image][channel][position]
};

// Whether the layer has single-column images, and is computed with single-row ones. Then its gradients may also be
// described as rows.
bool is_column_layer(const convolution_filter& filter) {
  conv_layer_parameters as_row = filter.layer;
  if (filter.kind == convolution_kind::plain) turn_column_into_row(as_row);
  return as_row.o_desc.size[0] != filter.layer.o_desc.size[0];
}

// Describes a gradient like the layer's own tensor, if it has the same elements in another shape.
void reshape(VELTNDArrayDescriptor& delta, const VELTNDArrayDescriptor& layer_tensor,
             const convolution_filter& filter) {
  ndarray_fill_default_strides(delta);
  const size_t count = ndarray_packed_count(delta);
  if (filter.engine.kind == convolution_engine::fully_connected && count &&
      count == ndarray_packed_count(layer_tensor)) {
    delta.layout = layer_tensor.layout;
    std::ranges::copy(layer_tensor.size, delta.size);
    std::ranges::copy(layer_tensor.stride, delta.stride);
  } else if (delta.size[1] == 1 && is_column_layer(filter)) {
    std::swap(delta.size[0], delta.size[1]);
    delta.stride[1] = delta.stride[0];
  }
  if (delta.size[0] == 1) delta.stride[0] = 1;
}

// Whether the dimensions don't overlap, and the elements of a row are contiguous. Rows, channels and kernels may be
// padded.
bool has_ascending_strides(const VELTNDArrayDescriptor& delta) {
  size_t min_stride = 1;
  for (size_t k = 0; k < descriptor_rank(delta.layout); ++k) {
    if (delta.size[k] == 1) continue;
    if (delta.stride[k] < min_stride) return false;
    min_stride = delta.size[k] * delta.stride[k];
  }
  return delta.stride[0] == 1;
}

// The gradients of a call, described like the layer's tensors.
struct layer_deltas { VELTNDArrayDescriptor out, in, weights; };

int describe_deltas(const convolution_filter& filter, const filter_gradients& g, layer_deltas& result) {
  const conv_layer_parameters& layer = filter.layer;
  const auto describe = [&](const char* name, const VELTNDArrayDescriptor* caller_delta,
                            const VELTNDArrayDescriptor& layer_tensor, VELTNDArrayDescriptor& delta) {
    if (!caller_delta) return 0;
    delta = *caller_delta;
    reshape(delta, layer_tensor, filter);
    if (!delta.data || delta.layout != layer_tensor.layout ||
        !std::equal(layer_tensor.size, layer_tensor.size + descriptor_rank(layer_tensor.layout), delta.size))
      return refuse_with_errno("VELT Convolution Backward: a delta descriptor does not match the layer");
    if (has_ascending_strides(delta)) return 0;
    return refuse("VELT Convolution Backward: %s descriptor memory layout is not contiguous", name);
  };
  if (describe("out_delta", g.out_delta, layer.o_desc, result.out) ||
      describe("in_delta", g.in_delta, layer.i_desc, result.in) ||
      describe("weights_delta", g.weights_delta, layer.w_desc, result.weights))
    return -1;
  if (g.bias_delta && (!g.bias_delta->data || g.bias_delta->size[0] != layer.o_desc.size[2]))
    return refuse_with_errno("VELT Convolution Backward: a delta descriptor does not match the layer");
  return 0;
}

// Checks that the images are contiguous, as layers with groups require.
int check_groups(const convolution_filter& filter, const filter_call& call, const filter_gradients& g) {
  const auto memory_size = [](const VELTNDArrayDescriptor& delta) {
    const VELTNDArrayDescriptor filled = ndarray_with_strides(delta);
    return filled.size[2] * filled.stride[2];
  };
  const auto reject_stride = [&](const char* name, size_t stride, const VELTNDArrayDescriptor& delta) {
    return refuse("VELT Convolution Backward: %s_stride [%zu] does not match %s descriptor memory size [%zu]", name,
                  stride, name, memory_size(delta));
  };
  if (call.out_stride && call.out_stride != g.out_delta_stride)
    return refuse("VELT Convolution Backward: out_stride and out_delta_stride do not match");
  if (g.out_delta_stride != memory_size(*g.out_delta))
    return reject_stride("out_delta", g.out_delta_stride, *g.out_delta);
  if (g.in_delta && call.in_stride != g.in_delta_stride)
    return refuse("VELT Convolution Backward: in_stride and in_delta_stride do not match");
  if (g.in_delta && g.in_delta_stride != memory_size(*g.in_delta))
    return reject_stride("in_delta", g.in_delta_stride, *g.in_delta);
  if (filter.kind == convolution_kind::transposed)
    return refuse("VELT gradient computation for Transposed Convolution with groups is not supported");
  return 0;
}

}  // namespace

int convolution_backward(const convolution_filter& filter, const filter_call& call, const filter_gradients& requested) {
  const conv_layer_parameters& layer = filter.layer;
  filter_gradients g = requested;
  if (!g.out_delta) return refuse("VELT Convolution Apply Backward: out_delta is NULL");
  if (!g.in_delta && !g.weights_delta && !g.bias_delta)
    return refuse("Convolution backward: in_delta, weights_delta, bias_delta descriptor pointers are all NULL");
  if (layer.groups > 1) {
    if (check_groups(filter, call, g)) return -1;
    for (const VELTNDArrayDescriptor** delta : {&g.in_delta, &g.weights_delta, &g.bias_delta})
      if (*delta && !(*delta)->data) *delta = nullptr;       // not requested
  }
  if (call.batch_size == 0) return 0;
  if (g.weights_delta && !call.in) return refuse("invalid argument");
  if (accumulates(g.weights_delta) || accumulates(g.bias_delta))
    return refuse_with_errno(
        "VELT Convolution Backward: VELTNDArrayFlagBackpropAccumulate has not yet been implemented for weights_delta "
        "or bias_delta.");
  const auto differs = [](const VELTNDArrayDescriptor* delta, const VELTNDArrayDescriptor& layer_tensor) {
    return delta && delta->data_type != layer_tensor.data_type;
  };
  if (!is_floating(g.out_delta->data_type) || differs(g.in_delta, *g.out_delta) ||
      differs(g.weights_delta, *g.out_delta) || differs(g.bias_delta, *g.out_delta))
    return refuse_with_errno(
        "VELT Convolution Backward: [out delta/in delta/weight delta/bias delta] - data type check failed. "
        "unsupported data type");
  if (differs(g.out_delta, layer.o_desc))
    return refuse_with_errno("VELT Convolution forward output data type does not match output delta data type");
  if (differs(g.in_delta, layer.i_desc))
    return refuse_with_errno("VELT Convolution forward input data type does not match input delta data type");
  if (differs(g.weights_delta, layer.w_desc))
    return refuse_with_errno("VELT Convolution forward weights data type does not match weights delta data type");
  if (weights_pack_width(&layer.w_desc) != 0)
    return refuse_with_errno("VELT Convolution weight packing is not supported backward");
  const size_t channels = layer.i_desc.size[2], plane = layer.i_desc.stride[2];
  if (g.weights_delta && call.batch_size != 1 && call.in_stride < std::max(channels, plane * channels))
    return refuse("VELT Convolution Apply: input batch stride doesn't make sense (%zu < %zu x %zu)", call.in_stride,
                  plane, channels);
  if (!(filter.parameters.flags & VELTFlagsUseClientPtr))
    return refuse_with_errno("VELT Convolution Backward: VELTFlagsUseClientPtr must be enabled during training");
  if (layer.activation.function != VELTActivationFunctionIdentity && !call.out)
    return refuse("VELT Convolution Backward: invalid argument");
  if (activation_backward_needs_input(layer.activation, false))
    return refuse(
        "VELT Convolution Backward: Fusion of compute with activation is unsupported for given activation function");
  layer_deltas deltas;
  if (describe_deltas(filter, g, deltas)) return -1;
  if (g.in_delta && do_images_overlap(deltas.in, call.batch_size, g.in_delta_stride))
    return refuse("VELT Convolution Backward: in_delta batch stride doesn't make sense (%zu < %zu x %zu)",
                  g.in_delta_stride, deltas.in.stride[2], deltas.in.size[2]);
  try {
    gradient_calculation gradients(filter, call);
    gradients.load_output_gradient(deltas.out, g.out_delta_stride);
    if (g.in_delta && gradients.compute_input_gradient(deltas.in, g.in_delta_stride)) return -1;
    if (g.weights_delta && gradients.compute_weight_gradient_tensor(deltas.weights)) return -1;
    if (g.bias_delta) gradients.compute_bias_gradient_tensor(*g.bias_delta);
    return 0;
  } catch (const std::bad_alloc&) {
    return refuse_with_errno("VELT Convolution Backward: failed to allocate memory");
  }
}

}  // namespace velt
