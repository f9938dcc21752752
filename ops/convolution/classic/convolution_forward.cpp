// Forward calls of the classic convolution layers.
#include "foundation/element.h"
#include "foundation/layout.h"
#include "kernels/activation/activation.h"
#include "kernels/conversion/conversion.h"
#include "kernels/convolution/spread_convolution.h"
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

// Functions of many elements wait for all of them. Softmax takes the plane of each channel, and no bias.
bool is_late(const VELTActivation& activation) {
  return activation.function && !is_elementwise_activation(activation);
}

// Where results are written: integers are floats first.
class result_images {
 public:
  result_images(const VELTNDArrayDescriptor& image, const filter_call& call)
      : image_(image), call_(call), floats_(image), data_(call.out), stride_(call.out_stride) {
    if (is_floating(image.data_type)) return;
    floats_.data_type = VELTDataTypeFloat32;
    std::ranges::fill(floats_.stride, size_t{0});
    ndarray_fill_default_strides(floats_);
    stride_ = ndarray_packed_count(floats_);
    values_.resize(call.batch_size * stride_);
    data_ = values_.data();
  }
  image_planes planes() const { return planes_of(floats_, data_, stride_); }

  int finish(const VELTActivation& activation, const filter_parameters& parameters) const {
    if (is_late(activation) && activate(activation, parameters)) return -1;
    if (values_.empty()) return 0;
    const image_planes from = planes(), to = planes_of(image_, call_.out, call_.out_stride);
    for_each_plane([&](size_t b, size_t c) {
      for (size_t y = 0; y < image_.size[1]; ++y)
        convert_values(image_.size[0], VELTDataTypeFloat32, from.at(b, c, y, 0), {}, image_.data_type,
                       to.at(b, c, y, 0), {image_.data_scale, image_.data_bias});
    });
    return 0;
  }

 private:
  template <class F> void for_each_plane(F&& f) const {
    for (size_t b = 0; b < call_.batch_size; ++b)
      for (size_t c = 0; c < image_.size[2]; ++c) f(b, c);
  }

  int activate(const VELTActivation& activation, const filter_parameters& parameters) const {
    if (!is_softmax(activation.function)) {
      view images;
      if (ndarray_to_canonical(floats_, images)) return -1;
      images.data = data_;
      return apply_fused_activation(activation, floats_.layout, with_batch(images, call_.batch_size, stride_),
                                    parameters);
    }
    const image_planes at = planes();
    for_each_plane([&](size_t b, size_t c) {
      apply_activation_to_rows(floats_.data_type, at.at(b, c, 0, 0), activation, floats_.size[0], floats_.size[1],
                               floats_.stride[1], 0);
    });
    return 0;
  }

  const VELTNDArrayDescriptor& image_;
  const filter_call& call_;
  VELTNDArrayDescriptor floats_;
  void* data_;
  size_t stride_;
  std::vector<float> values_;
};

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
  if (!call.in) layer.i_desc.size[0] = layer.i_desc.size[1] = 0;         // and windows see nothing but padding
  const convolution_engine& engine = filter.engine;
  const VELTNDArrayDescriptor& in = layer.i_desc;
  image_planes input = planes_of(in, call.in ? call.in : call.out, call.in_stride);
  packed_data floats;                      // for integers
  if (!is_floating(in.data_type)) {
    floats = pack_images(in, call.in, call.in_stride, call.batch_size, thread_count_of(filter.parameters));
    input = packed_planes(floats.data, in.size[2], static_cast<int64_t>(in.size[1]), static_cast<int64_t>(in.size[0]));
  }
  const result_images output(layer.o_desc, call);
  // Softmax takes none, but sums may have begun with it.
  const bool has_bias = engine.start != sum_start::zero || !is_softmax(layer.activation.function);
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
                       .bias = has_bias ? bias : nullptr,
                       .activation = is_late(layer.activation) ? VELTActivation{} : layer.activation,
                       .order = engine.order,
                       .start = engine.start,
                       .is_small = engine.is_small,
                       .winograd = engine.winograd,
                       .skips_outside = engine.skips_outside,
                       .threads = thread_count_of(filter.parameters)};
  if (convolve(of)) return refuse_with_errno(no_memory);
  return output.finish(layer.activation, filter.parameters);
}

int apply_transposed(const convolution_filter& filter, const filter_call& call) {
  const conv_layer_parameters& layer = filter.layer;
  const convolution_shape shape = shape_of(filter, call.batch_size);
  const packed_data weights = pack_weights(filter),
                    images = pack_images(layer.i_desc, call.in, call.in_stride, call.batch_size, shape.threads);
  std::vector<float> values(layer.o_desc.size[2]);
  if (layer.bias.data)
    convert_values(values.size(), layer.bias.data_type, layer.bias.data, {layer.bias.data_scale, layer.bias.data_bias},
                   VELTDataTypeFloat32, values.data(), {});
  const float* const bias = layer.bias.data && !is_softmax(layer.activation.function) ? values.data() : nullptr;
  const VELTActivation activation = is_late(layer.activation) ? VELTActivation{} : layer.activation;
  const result_images output(layer.o_desc, call);
  if (filter.engine.kind == convolution_engine::spread_rows) {
    window_axis rows = shape.rows, columns = shape.columns;
    std::swap(rows.in, rows.out), std::swap(columns.in, columns.out);
    spread_rows({.images = shape.images,
                 .inputs = shape.outputs,
                 .outputs = shape.inputs,
                 .rows = rows,
                 .columns = columns,
                 .input = packed_planes(images.data, shape.outputs, rows.in, columns.in),
                 .output = output.planes(),
                 .weights = weights.data,
                 .threads = shape.threads},
                bias, activation);
  } else if (convolve_back(shape, weights.data, images.data, output.planes(), bias, activation)) {
    return refuse_with_errno(no_memory);
  }
  return output.finish(layer.activation, filter.parameters);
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

bool is_version_2(const convolution_filter& filter) {
  return filter.engine.kind == convolution_engine::terms && filter.engine.order != term_order::by_place;
}

int refuse_output_stride(const convolution_filter& filter, size_t batch_stride) {
  const bool is_depthwise = filter.kind == convolution_kind::depthwise, is_direct = !is_version_2(filter);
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
  if (call.batch_size == 0 || only_measures(filter.parameters)) return 0;
  const size_t* const in = filter.layer.i_desc.size;
  const bool is_missing = !call.in && in[0] && in[1];
  if (!call.out || (is_missing && (filter.kind != convolution_kind::plain || !is_version_2(filter))))
    return refuse("invalid argument");
  if (is_missing && std::ranges::count(pads_of(filter.layer), uint64_t{0}) == 4)
    return refuse("VELT CONVOLUTIONS VERSION2: NULL input pointer is only allowed with padding");
  if (do_images_overlap(filter.layer.o_desc, call.batch_size, call.out_stride))
    return refuse_output_stride(filter, call.out_stride);
  try {
    if (filter.kind == convolution_kind::transposed) return apply_transposed(filter, call);
    const call_memory memory(filter.parameters, filter.prepared ? 0 : prepared_bytes(filter), 1);
    const void* const prepared = filter.prepared ? filter.prepared : memory.data;
    if (!prepared) return refuse_with_errno("VELT Convolution Apply: failed to allocate weights in apply\n");
    if (!filter.prepared) prepare_weights(filter, memory.data);
    const auto* const weights = static_cast<const float*>(prepared);
    const float* const bias = filter.layer.bias.data ? weights + prepared_weights(filter) : nullptr;
    switch (filter.engine.kind) {
      case convolution_engine::terms: return apply_terms(filter, call, weights, bias);
      case convolution_engine::fully_connected: return apply_fully_connected(filter, call, weights, bias);
      case convolution_engine::integers:
        convolve_integers(filter.layer, static_cast<const int16_t*>(prepared), call,
                          thread_count_of(filter.parameters));
        return 0;
      case convolution_engine::spread_rows: break;           // of transposed layers
    }
    return -1;
  } catch (const std::bad_alloc&) {
    return refuse_with_errno(no_memory);
  }
}

}  // namespace velt
