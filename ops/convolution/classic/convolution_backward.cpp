// Gradients of a convolution, for tensors of any floating type.
#include "foundation/element.h"
#include "foundation/layout.h"
#include "kernels/activation/activation.h"
#include "kernels/conversion/conversion.h"
#include "ops/convolution/classic/convolution_filter.h"
#include "ops/convolution/classic/turned.h"
#include "ops/convolution/layer.h"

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

  // The gradient before the activation, packed: [image][channel][row][column].
  void load(const VELTNDArrayDescriptor& out_delta, size_t stride) {
    slopes_.resize(call_.batch_size * channels_ * positions_);
    read_images(out_delta, out_delta.data, stride, call_.batch_size, slopes_.data());
    if (layer_.activation.function == VELTActivationFunctionIdentity) return;
    std::vector<float> results(slopes_.size());
    read_images(layer_.o_desc, call_.out, call_.out_stride, call_.batch_size, results.data());
    activation_backward_operands operands;
    operands.out = results.data();
    operands.out_delta = operands.in_delta = slopes_.data();
    apply_activation_backward(layer_.activation, operands, slopes_.size());
  }

  int input(const VELTNDArrayDescriptor& in_delta, size_t stride) const {
    std::vector<float> weights(weight_count(filter_)), result(input_size());
    read_weights(filter_, weights.data());
    const image_planes to = packed_planes(result.data(), layer_.i_desc.size[2],
                                          static_cast<int64_t>(layer_.i_desc.size[1]),
                                          static_cast<int64_t>(layer_.i_desc.size[0]));
    const int failure = is_transposed_ ? convolve({.images = shape_.images,
                                                   .groups = shape_.groups,
                                                   .inputs = shape_.inputs,
                                                   .outputs = shape_.outputs,
                                                   .rows = shape_.rows,
                                                   .columns = shape_.columns,
                                                   .input = packed_planes(slopes_.data(), channels_, shape_.rows.in,
                                                                          shape_.columns.in),
                                                   .output = to,
                                                   .weights = weights.data(),
                                                   .threads = shape_.threads})
                                       : convolve_back(shape_, weights.data(), slopes_.data(), to);
    if (failure) return refuse_with_errno("VELT Convolution Backward: failed to allocate memory");
    write(in_delta, stride, result);
    return 0;
  }

  int weights(const VELTNDArrayDescriptor& weights_delta) const {
    std::vector<float> images(input_size()), result(weight_count(filter_));
    read_images(layer_.i_desc, call_.in, call_.in_stride, call_.batch_size, images.data());
    const float *from = images.data(), *slopes = slopes_.data();
    if (is_transposed_) std::swap(from, slopes);
    if (gather_weight_gradient(shape_, from, slopes, result.data()))
      return refuse_with_errno("VELT Convolution weight delta: malloc failed");
    write_weights(filter_, result.data(), weights_delta);
    return 0;
  }

  void bias(const VELTNDArrayDescriptor& bias_delta) const {
    std::vector<float> sums(channels_);
    for (size_t b = 0; b < call_.batch_size; ++b)
      for (size_t c = 0; c < channels_; ++c) {
        const float* const plane = slopes_.data() + (b * channels_ + c) * positions_;
        double sum = 0;
        for (size_t i = 0; i < positions_; ++i) sum += plane[i];
        sums[c] += static_cast<float>(sum);
      }
    convert_elements(channels_, VELTDataTypeFloat32, sums.data(), bias_delta.data_type, bias_delta.data);
  }

 private:
  size_t input_size() const {
    const size_t* const size = layer_.i_desc.size;
    return call_.batch_size * size[0] * size[1] * size[2];
  }

  void write(const VELTNDArrayDescriptor& delta, size_t stride, const std::vector<float>& from) const {
    const element_conversion widen(delta.data_type, VELTDataTypeFloat32), narrow(VELTDataTypeFloat32, delta.data_type);
    const image_planes planes = planes_of(delta, delta.data, stride);
    const size_t width = delta.size[0];
    std::vector<float> line(width);
    const float* next = from.data();
    for (size_t b = 0; b < call_.batch_size; ++b)
      for (size_t c = 0; c < delta.size[2]; ++c)
        for (size_t y = 0; y < delta.size[1]; ++y, next += width) {
          void* const to = planes.at(b, c, y, 0);
          if (!accumulates(&delta)) {
            narrow.run(width, next, to);
            continue;
          }
          widen.run(width, to, line.data());
          for (size_t x = 0; x < width; ++x) line[x] += next[x];
          narrow.run(width, line.data(), to);
        }
  }

  const convolution_filter& filter_;
  const filter_call& call_;
  const conv_layer_parameters& layer_;
  const convolution_shape shape_;
  const bool is_transposed_;
  const size_t channels_, positions_;                  // of the output
  std::vector<float> slopes_;
};

// A gradient with its strides, or null for one that doesn't lie as `like` does.
const VELTNDArrayDescriptor* fitted(const VELTNDArrayDescriptor& given, const VELTNDArrayDescriptor& like,
                                    VELTNDArrayDescriptor& filled) {
  filled = given;
  ndarray_fill_default_strides(filled);
  const size_t rank = descriptor_rank(like.layout);
  return filled.data && filled.layout == like.layout && is_floating(filled.data_type) && filled.stride[0] == 1 &&
                 std::equal(like.size, like.size + rank, filled.size)
             ? &filled
             : nullptr;
}

}  // namespace

int convolution_backward(const convolution_filter& filter, const filter_call& call, const filter_gradients& g) {
  const conv_layer_parameters& layer = filter.layer;
  if (!g.out_delta) return refuse_with_errno("VELT Convolution Apply Backward: out_delta is NULL");
  if (!g.in_delta && !g.weights_delta && !g.bias_delta)
    return refuse_with_errno(
        "Convolution backward: in_delta, weights_delta, bias_delta descriptor pointers are all NULL");
  if (accumulates(g.weights_delta) || accumulates(g.bias_delta))
    return refuse_with_errno(
        "VELT Convolution Backward: VELTNDArrayFlagBackpropAccumulate has not yet been implemented "
        "for weights and bias");
  if (!(filter.parameters.flags & VELTFlagsUseClientPtr))
    return refuse_with_errno("VELT Convolution Backward: VELTFlagsUseClientPtr must be enabled during training");
  const bool has_activation = layer.activation.function != VELTActivationFunctionIdentity;
  if ((has_activation && !call.out) || (g.weights_delta && !call.in))
    return refuse_with_errno("VELT Convolution Backward: invalid argument");
  if (has_activation && activation_backward_needs_input(layer.activation, false))
    return refuse_with_errno("VELT Convolution Backward: Fusion of compute with activation is not supported");
  VELTNDArrayDescriptor out_delta, in_delta, weights_delta;
  const auto is_wrong = [&](const VELTNDArrayDescriptor* given, const VELTNDArrayDescriptor& like,
                            VELTNDArrayDescriptor& filled) { return given && !fitted(*given, like, filled); };
  if (is_wrong(g.out_delta, layer.o_desc, out_delta) || is_wrong(g.in_delta, layer.i_desc, in_delta) ||
      is_wrong(g.weights_delta, layer.w_desc, weights_delta) ||
      (g.bias_delta && (!g.bias_delta->data || !is_floating(g.bias_delta->data_type) ||
                        g.bias_delta->size[0] != layer.o_desc.size[2])))
    return refuse_with_errno("VELT Convolution Backward: a delta descriptor does not match the layer");
  try {
    gradients_of gradients(filter, call);
    gradients.load(out_delta, g.out_delta_stride);
    if (g.in_delta && gradients.input(in_delta, g.in_delta_stride)) return -1;
    if (g.weights_delta && gradients.weights(weights_delta)) return -1;
    if (g.bias_delta) gradients.bias(*g.bias_delta);
    return 0;
  } catch (const std::bad_alloc&) {
    return refuse_with_errno("VELT Convolution Backward: failed to allocate memory");
  }
}

}  // namespace velt
