// Gradients of a convolution, for tensors of any floating type.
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

class gradients_of {
 public:
  gradients_of(const convolution_filter& filter, const filter_call& call)
      : filter_(filter), call_(call), layer_(filter.layer), shape_(shape_of(filter, call.batch_size)),
        is_transposed_(filter.kind == convolution_kind::transposed), channels_(filter.layer.o_desc.size[2]),
        positions_(filter.layer.o_desc.size[0] * filter.layer.o_desc.size[1]) {}

  // The gradient before the activation.
  void load(const VELTNDArrayDescriptor& out_delta, size_t stride) {
    deltas_ = pack_images(out_delta, out_delta.data, stride, call_.batch_size, shape_.threads);
    if (layer_.activation.function == VELTActivationFunctionIdentity) return;
    const VELTNDArrayDescriptor& image = layer_.o_desc;
    const size_t apart = call_.out_stride ? call_.out_stride : image.size[2] * image.stride[2];    // 0: side by side
    packed_data results = pack_images(image, call_.out, apart, call_.batch_size, shape_.threads);
    if (!deltas_.copy) deltas_.copy = platform::allocate_floats(call_.batch_size * channels_ * positions_);
    // What a softmax covers: the plane of a channel, or all results of a layer that runs as a fully connected one.
    const bool takes_all = filter_.engine.kind == convolution_engine::fully_connected;
    const size_t sets = takes_all ? 1 : channels_, length = takes_all ? channels_ : positions_;
    const VELTActivation activation = with_stored_bounds(layer_.activation, layer_.o_desc);
    parallel_apply(call_.batch_size * sets, shape_.threads, [&](size_t i, size_t) {
      activation_backward_operands operands;
      operands.out = results.data + i * length;
      operands.out_delta = deltas_.data + i * length;
      operands.in_delta = deltas_.copy.get() + i * length;
      apply_activation_backward(activation, operands, length);
    });
    deltas_.data = deltas_.copy.get();
  }

  int input(const VELTNDArrayDescriptor& delta, size_t stride) const {
    const packed_data weights = pack_weights(filter_);
    const size_t* const size = delta.size;
    const size_t each = size[0] * size[1] * size[2];
    const bool adds = accumulates(&delta);
    const platform::float_buffer sums = adds ? platform::allocate_floats(call_.batch_size * each) : nullptr;
    const image_planes given = planes_of(delta, delta.data, stride);
    image_planes to = given;
    if (adds) {
      to = packed_planes(nullptr, size[2], static_cast<int64_t>(size[1]), static_cast<int64_t>(size[0]));
      to.data = sums.get(), to.type = delta.data_type;
    }
    if (add_deltas(weights.data, to)) return refuse_with_errno("VELT Convolution Backward: failed to allocate memory");
    if (!adds) return 0;
    const element_conversion add(delta.data_type, delta.data_type, {.source = {}, .accumulate = true});
    parallel_apply(call_.batch_size * size[2], shape_.threads, [&](size_t i, size_t) {
      for (size_t y = 0; y < size[1]; ++y)
        add.run(size[0], to.at(i / size[2], i % size[2], y, 0), given.at(i / size[2], i % size[2], y, 0));
    });
    return 0;
  }

  int weights(const VELTNDArrayDescriptor& delta) const {
    const packed_data images = pack_images(layer_.i_desc, call_.in, call_.in_stride, call_.batch_size, shape_.threads);
    const float *from = images.data, *deltas = deltas_.data;
    if (is_transposed_) std::swap(from, deltas);
    const bool is_direct = delta.data_type == VELTDataTypeFloat32 && are_weights_in_order(filter_, delta);
    const platform::float_buffer copy = is_direct ? nullptr : platform::allocate_floats(weight_count(filter_));
    float* const result = is_direct ? static_cast<float*>(delta.data) : copy.get();
    if (gather_weight_gradient(shape_, from, deltas, result))
      return refuse_with_errno("VELT Convolution weight delta: malloc failed");
    if (!is_direct) write_weights(filter_, result, delta);
    return 0;
  }

  void bias(const VELTNDArrayDescriptor& delta) const {
    std::vector<float> sums(channels_);
    gather_bias_gradient(call_.batch_size, channels_, positions_, deltas_.data, sums.data(), shape_.threads);
    const element_conversion narrow(VELTDataTypeFloat32, delta.data_type);
    narrow.tile(channels_, 1, sums.data(), channels_, delta.data, std::max<size_t>(delta.stride[0], 1));
  }

 private:
  int add_deltas(const float* weights, const image_planes& to) const {
    convolution of = is_transposed_ ? plan_convolution(shape_) : plan_way_back(shape_);
    of.input = packed_planes(deltas_.data, channels_, static_cast<int64_t>(layer_.o_desc.size[1]),
                             static_cast<int64_t>(layer_.o_desc.size[0]));
    of.output = to;
    of.weights = weights;
    return convolve(of);
  }

  const convolution_filter& filter_;
  const filter_call& call_;
  const conv_layer_parameters& layer_;
  const convolution_shape shape_;
  const bool is_transposed_;
  const size_t channels_, positions_;                  // of the output
  packed_data deltas_;                                 // [image][channel][position]
};

// Whether a layer of columns is seen as one of rows, and may get its gradients so.
bool has_columns(const convolution_filter& filter) {
  conv_layer_parameters turned = filter.layer;
  if (filter.kind == convolution_kind::plain) turn_column(turned);
  return turned.o_desc.size[0] != filter.layer.o_desc.size[0];
}

// Describes a gradient as the layer's own tensor is, if it has the same elements in another shape.
void reshape(VELTNDArrayDescriptor& delta, const VELTNDArrayDescriptor& like, const convolution_filter& filter) {
  ndarray_fill_default_strides(delta);
  const size_t count = ndarray_packed_count(delta);
  if (filter.engine.kind == convolution_engine::fully_connected && count && count == ndarray_packed_count(like)) {
    delta.layout = like.layout;
    std::ranges::copy(like.size, delta.size);
    std::ranges::copy(like.stride, delta.stride);
  } else if (delta.size[1] == 1 && has_columns(filter)) {
    std::swap(delta.size[0], delta.size[1]);
    delta.stride[1] = delta.stride[0];
  }
  if (delta.size[0] == 1) delta.stride[0] = 1;
}

// Rows, channels and kernels may have gaps behind them, but not share elements.
bool is_in_order(const VELTNDArrayDescriptor& delta) {
  size_t least = 1;
  for (size_t k = 0; k < descriptor_rank(delta.layout); ++k) {
    if (delta.size[k] == 1) continue;
    if (delta.stride[k] < least) return false;
    least = delta.size[k] * delta.stride[k];
  }
  return delta.stride[0] == 1;
}

// The gradients that a call gives, as tensors of the layer.
struct layer_deltas { VELTNDArrayDescriptor out, in, weights; };

int describe_deltas(const convolution_filter& filter, const filter_gradients& g, layer_deltas& to) {
  const conv_layer_parameters& layer = filter.layer;
  const auto describe = [&](const char* name, const VELTNDArrayDescriptor* given, const VELTNDArrayDescriptor& like,
                            VELTNDArrayDescriptor& delta) {
    if (!given) return 0;
    delta = *given;
    reshape(delta, like, filter);
    if (!delta.data || delta.layout != like.layout ||
        !std::equal(like.size, like.size + descriptor_rank(like.layout), delta.size))
      return refuse_with_errno("VELT Convolution Backward: a delta descriptor does not match the layer");
    if (is_in_order(delta)) return 0;
    return refuse("VELT Convolution Backward: %s descriptor memory layout is not contiguous", name);
  };
  if (describe("out_delta", g.out_delta, layer.o_desc, to.out) ||
      describe("in_delta", g.in_delta, layer.i_desc, to.in) ||
      describe("weights_delta", g.weights_delta, layer.w_desc, to.weights))
    return -1;
  if (g.bias_delta && (!g.bias_delta->data || g.bias_delta->size[0] != layer.o_desc.size[2]))
    return refuse_with_errno("VELT Convolution Backward: a delta descriptor does not match the layer");
  return 0;
}

// Layers with groups take images that lie one right behind the other.
int check_groups(const convolution_filter& filter, const filter_call& call, const filter_gradients& g) {
  const auto size_of = [](const VELTNDArrayDescriptor& delta) {
    const VELTNDArrayDescriptor filled = ndarray_with_strides(delta);
    return filled.size[2] * filled.stride[2];
  };
  const auto differs = [&](const char* name, size_t stride, const VELTNDArrayDescriptor& delta) {
    return refuse("VELT Convolution Backward: %s_stride [%zu] does not match %s descriptor memory size [%zu]", name,
                  stride, name, size_of(delta));
  };
  if (call.out_stride && call.out_stride != g.out_delta_stride)
    return refuse("VELT Convolution Backward: out_stride and out_delta_stride do not match");
  if (g.out_delta_stride != size_of(*g.out_delta)) return differs("out_delta", g.out_delta_stride, *g.out_delta);
  if (g.in_delta && call.in_stride != g.in_delta_stride)
    return refuse("VELT Convolution Backward: in_stride and in_delta_stride do not match");
  if (g.in_delta && g.in_delta_stride != size_of(*g.in_delta))
    return differs("in_delta", g.in_delta_stride, *g.in_delta);
  if (filter.kind == convolution_kind::transposed)
    return refuse("VELT gradient computation for Transposed Convolution with groups is not supported");
  return 0;
}

}  // namespace

int convolution_backward(const convolution_filter& filter, const filter_call& call, const filter_gradients& given) {
  const conv_layer_parameters& layer = filter.layer;
  filter_gradients g = given;
  if (!g.out_delta) return refuse("VELT Convolution Apply Backward: out_delta is NULL");
  if (!g.in_delta && !g.weights_delta && !g.bias_delta)
    return refuse("Convolution backward: in_delta, weights_delta, bias_delta descriptor pointers are all NULL");
  if (layer.groups > 1) {
    if (check_groups(filter, call, g)) return -1;
    for (const VELTNDArrayDescriptor** each : {&g.in_delta, &g.weights_delta, &g.bias_delta})
      if (*each && !(*each)->data) *each = nullptr;          // not wanted
  }
  if (call.batch_size == 0) return 0;
  if (g.weights_delta && !call.in) return refuse("invalid argument");
  if (accumulates(g.weights_delta) || accumulates(g.bias_delta))
    return refuse_with_errno(
        "VELT Convolution Backward: VELTNDArrayFlagBackpropAccumulate has not yet been implemented for weights_delta "
        "or bias_delta.");
  const auto differs = [](const VELTNDArrayDescriptor* delta, const VELTNDArrayDescriptor& from) {
    return delta && delta->data_type != from.data_type;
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
    gradients_of gradients(filter, call);
    gradients.load(deltas.out, g.out_delta_stride);
    if (g.in_delta && gradients.input(deltas.in, g.in_delta_stride)) return -1;
    if (g.weights_delta && gradients.weights(deltas.weights)) return -1;
    if (g.bias_delta) gradients.bias(*g.bias_delta);
    return 0;
  } catch (const std::bad_alloc&) {
    return refuse_with_errno("VELT Convolution Backward: failed to allocate memory");
  }
}

}  // namespace velt
