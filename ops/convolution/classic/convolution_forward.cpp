// Forward calls of the classic convolution layers.
#include "foundation/element.h"
#include "foundation/layout.h"
#include "kernels/activation/activation.h"
#include "kernels/conversion/conversion.h"
#include "kernels/convolution/weights.h"
#include "kernels/fully_connected/fully_connected.h"
#include "ops/activation/classic/activation_tensor.h"
#include "ops/convolution/classic/convolution_filter.h"
#include "ops/convolution/classic/integer_convolution.h"

#include <algorithm>
#include <array>
#include <new>
#include <vector>

namespace velt {
namespace {

constexpr char no_memory[] = "VELT Convolution Apply: failed to allocate memory";

// The caller's weights may be panels already; those of a single output channel are in plain order nevertheless.
bool is_given_panels(const convolution_filter& filter) {
  return weights_pack_width(&filter.layer.w_desc) != 0 && filter.layer.o_desc.size[2] > 1;
}

// A few output channels are summed along lines, and read their weights as they come.
bool takes_panels(const convolution_filter& filter) {
  return is_given_panels(filter) ||
         (filter.kind == convolution_kind::plain && filter.engine.kind == convolution_engine::terms &&
          filter.layer.o_desc.size[2] / filter.layer.groups >= 8);
}

size_t panels_of_group(const convolution_filter& filter) {
  const size_t* const size = filter.layer.w_desc.size;
  return panel_elements(size[3] / filter.layer.groups, size[0] * size[1] * size[2], 32);
}

// As 4-byte words, without the bias.
size_t prepared_weights(const convolution_filter& filter) {
  return takes_panels(filter) ? filter.layer.groups * panels_of_group(filter) : weight_count(filter);
}

void prepare_panels(const convolution_filter& filter, float* to) {
  const VELTNDArrayDescriptor& w = filter.layer.w_desc;
  if (is_given_panels(filter)) {
    const element_conversion widen(w.data_type, VELTDataTypeFloat32, {.source = {w.data_scale, w.data_bias}});
    return widen.run(panels_of_group(filter), w.data, to);
  }
  view group;
  group.rank = 4;
  group.data_type = w.data_type;
  group.data_scale = w.data_scale;
  group.data_bias = w.data_bias;
  for (size_t k = 0; k < 4; ++k) {
    group.size[k] = w.size[3 - k];
    group.stride[k] = static_cast<ptrdiff_t>(w.stride[3 - k]);
  }
  group.size[0] /= filter.layer.groups;
  for (size_t g = 0; g < filter.layer.groups; ++g, to += panels_of_group(filter)) {
    group.data = static_cast<std::byte*>(w.data) + g * group.size[0] * w.stride[3] * element_bytes(w.data_type);
    pack_panels(group, 32, to);
  }
}

// Where results are written: integers are floats first.
class result_images {
 public:
  result_images(const VELTNDArrayDescriptor& image, const filter_call& call)
      : image_(image), call_(call), planes_(planes_of(image, call.out, call.out_stride)) {
    if (is_floating(image.data_type)) return;
    const size_t* const size = image.size;
    values_.resize(call.batch_size * size[0] * size[1] * size[2]);
    planes_ = packed_planes(values_.data(), size[2], static_cast<int64_t>(size[1]), static_cast<int64_t>(size[0]));
  }
  const image_planes& planes() const { return planes_; }

  void finish() const {
    if (values_.empty()) return;
    const image_planes to = planes_of(image_, call_.out, call_.out_stride);
    const float* next = values_.data();
    for (size_t b = 0; b < call_.batch_size; ++b)
      for (size_t c = 0; c < image_.size[2]; ++c)
        for (size_t y = 0; y < image_.size[1]; ++y, next += image_.size[0])
          convert_values(image_.size[0], VELTDataTypeFloat32, next, {}, image_.data_type, to.at(b, c, y, 0),
                         {image_.data_scale, image_.data_bias});
  }

 private:
  const VELTNDArrayDescriptor& image_;
  const filter_call& call_;
  image_planes planes_;
  std::vector<float> values_;
};

// Functions of many elements wait for all of them. Softmax takes the plane of each channel, and no bias.
bool is_late(const VELTActivation& activation) {
  return activation.function && !is_elementwise_activation(activation);
}
int apply_late_activation(const convolution_filter& filter, const filter_call& call) {
  const VELTActivation& activation = filter.layer.activation;
  const VELTNDArrayDescriptor& out = filter.layer.o_desc;
  if (!is_softmax(activation.function)) {
    view images;
    if (ndarray_to_canonical(out, images)) return -1;
    images.data = call.out;
    return apply_fused_activation(activation, out.layout, with_batch(images, call.batch_size, call.out_stride),
                                  filter.parameters);
  }
  const image_planes planes = planes_of(out, call.out, call.out_stride);
  for (size_t b = 0; b < call.batch_size; ++b)
    for (size_t c = 0; c < out.size[2]; ++c)
      apply_activation_to_rows(out.data_type, planes.at(b, c, 0, 0), activation, out.size[0], out.size[1],
                               out.stride[1], 0);
  return 0;
}

int apply_fully_connected(const convolution_filter& filter, const filter_call& call, const float* weights,
                          const float* bias) {
  const conv_layer_parameters& layer = filter.layer;
  const size_t outputs = layer.o_desc.size[2], inputs = weight_count(filter) / outputs;
  const auto s = [](size_t stride) { return static_cast<ptrdiff_t>(stride); };
  const float_layer product{.k = inputs,
                            .neurons = outputs,
                            .rows = call.batch_size,
                            .x = {const_cast<void*>(call.in), layer.i_desc.data_type, {1, s(call.in_stride)}},
                            .w = {const_cast<float*>(weights), VELTDataTypeFloat32, {s(inputs), 1}},
                            .y = {call.out, layer.o_desc.data_type, {1, s(call.out_stride)}},
                            .bias = {const_cast<float*>(bias), VELTDataTypeFloat32, {1, 0}}};
  return fully_connected(product, layer.activation, thread_count_of(filter.parameters));
}

int apply_terms(const convolution_filter& filter, const filter_call& call, const float* weights, const float* bias) {
  conv_layer_parameters layer = filter.layer;
  turn_column(layer);                      // seen from the side, but in the same order
  const convolution_engine& engine = filter.engine;
  const VELTNDArrayDescriptor& in = layer.i_desc;
  image_planes input = planes_of(in, call.in, call.in_stride);
  packed_data floats;                      // for integers
  if (!is_floating(in.data_type)) {
    floats = pack_images(in, call.in, call.in_stride, call.batch_size, thread_count_of(filter.parameters));
    input = packed_planes(floats.data, in.size[2], static_cast<int64_t>(in.size[1]), static_cast<int64_t>(in.size[0]));
  }
  const result_images output(layer.o_desc, call);
  const convolution of{.images = call.batch_size,
                       .groups = layer.groups,
                       .inputs = layer.i_desc.size[2] / layer.groups,
                       .outputs = layer.o_desc.size[2] / layer.groups,
                       .rows = rows_of(layer),
                       .columns = columns_of(layer),
                       .input = input,
                       .output = output.planes(),
                       .weights = weights,
                       .are_panels = takes_panels(filter),
                       .bias = is_softmax(layer.activation.function) ? nullptr : bias,
                       .activation = is_late(layer.activation) ? VELTActivation{} : layer.activation,
                       .order = engine.order,
                       .start = engine.start,
                       .is_small = engine.is_small,
                       .winograd = engine.winograd,
                       .skips_outside = engine.skips_outside,
                       .threads = thread_count_of(filter.parameters)};
  if (convolve(of)) return refuse_with_errno(no_memory);
  output.finish();
  return is_late(layer.activation) ? apply_late_activation(filter, call) : 0;
}

int apply_transposed(const convolution_filter& filter, const filter_call& call) {
  const conv_layer_parameters& layer = filter.layer;
  const convolution_shape shape = shape_of(filter, call.batch_size);
  const size_t outputs = layer.o_desc.size[2];
  const packed_data weights = pack_weights(filter),
                    images = pack_images(layer.i_desc, call.in, call.in_stride, call.batch_size, shape.threads);
  std::vector<float> bias(outputs);
  if (layer.bias.data)
    convert_elements(outputs, layer.bias.data_type, layer.bias.data, VELTDataTypeFloat32, bias.data());
  const bool has_bias = layer.bias.data && !is_softmax(layer.activation.function);
  if (convolve_back(shape, weights.data, images.data, planes_of(layer.o_desc, call.out, call.out_stride),
                    has_bias ? bias.data() : nullptr, is_late(layer.activation) ? VELTActivation{} : layer.activation))
    return refuse_with_errno(no_memory);
  return is_late(layer.activation) ? apply_late_activation(filter, call) : 0;
}

// Whether images of a batch share elements. They may lie between each other's channels or rows.
bool do_images_overlap(const VELTNDArrayDescriptor& image, size_t images, size_t batch_stride) {
  struct dimension { size_t stride, size; };
  std::array<dimension, 4> all{{{batch_stride, images}}};
  for (size_t k = 0; k < 3; ++k) all[k + 1] = {image.stride[k], image.size[k]};
  std::ranges::sort(all, {}, &dimension::stride);
  size_t covered = 1;
  for (const auto& [stride, size] : all) {
    if (size > 1 && stride < covered) return true;
    covered += (size - 1) * stride;
  }
  return false;
}

int refuse_output_stride(const convolution_filter& filter, size_t batch_stride) {
  const bool is_depthwise = filter.kind == convolution_kind::depthwise,
             is_direct = filter.engine.kind == convolution_engine::integers ||
                         filter.engine.order == term_order::by_place;
  const VELTNDArrayDescriptor& out = filter.layer.o_desc;
  const text<256> message("%s: output batch stride doesn't make sense (%zu < %zu x %zu)",
                          is_depthwise ? "VELT DEPTHWISE CONV"
                          : is_direct  ? "VELT Convolution Apply"
                                       : "VELT CONVOLUTIONS VERSION2",
                          batch_stride, out.stride[2], out.size[2]);
  return refuse(message.c_str(), is_depthwise || is_direct ? 1 : -1);
}

}  // namespace

size_t prepared_bytes(const convolution_filter& filter) {
  return (prepared_weights(filter) + filter.layer.o_desc.size[2]) * sizeof(float);
}

void prepare_weights(const convolution_filter& filter, void* prepared) {
  const VELTNDArrayDescriptor& bias = filter.layer.bias;
  float* const weights = static_cast<float*>(prepared);
  if (takes_panels(filter)) prepare_panels(filter, weights);
  else if (filter.engine.kind != convolution_engine::integers) read_weights(filter, weights);
  else {
    convolution_filter raw = filter;       // the integers themselves, not what they stand for
    raw.layer.w_desc.data_scale = 1;
    raw.layer.w_desc.data_bias = 0;
    read_weights(raw, weights);
    convert_elements(weight_count(filter), VELTDataTypeFloat32, weights, VELTDataTypeInt16, weights);
  }
  if (bias.data)
    convert_values(filter.layer.o_desc.size[2], bias.data_type, bias.data, {bias.data_scale, bias.data_bias},
                   VELTDataTypeFloat32, weights + prepared_weights(filter), {});
}

int convolution_filter_apply_batch(const convolution_filter& filter, const filter_call& call) {
  if (call.batch_size == 0) return 0;
  if (!call.in || !call.out) return refuse("invalid argument");
  if (do_images_overlap(filter.layer.o_desc, call.batch_size, call.out_stride))
    return refuse_output_stride(filter, call.out_stride);
  try {
    if (filter.kind == convolution_kind::transposed) return apply_transposed(filter, call);
    const call_memory memory(filter.parameters, filter.owned ? 0 : prepared_bytes(filter), 1);
    const void* const prepared = filter.owned ? filter.owned : memory.data;
    if (!prepared) return refuse_with_errno("VELT Convolution Apply: failed to allocate weights in apply\n");
    if (!filter.owned) prepare_weights(filter, memory.data);
    const auto* const weights = static_cast<const float*>(prepared);
    const float* const bias = filter.layer.bias.data ? weights + prepared_weights(filter) : nullptr;
    switch (filter.engine.kind) {
      case convolution_engine::terms: return apply_terms(filter, call, weights, bias);
      case convolution_engine::fully_connected: return apply_fully_connected(filter, call, weights, bias);
      case convolution_engine::integers:
        return convolve_integers(filter.layer, static_cast<const int16_t*>(prepared), call,
                                 thread_count_of(filter.parameters))
                   ? refuse_with_errno(no_memory)
                   : 0;
    }
    return -1;
  } catch (const std::bad_alloc&) {
    return refuse_with_errno(no_memory);
  }
}

}  // namespace velt
