#include "ops/convolution/layer.h"

#include "foundation/checked.h"
#include "foundation/layout.h"

#include <algorithm>

namespace velt {
namespace {

compact_descriptor pack(const VELTNDArrayDescriptor& d) {
  compact_descriptor record{};
  record.layout = d.layout;
  record.data_type = d.data_type;
  record.table_data_type = d.table_data_type;
  record.data_scale = d.data_scale;
  record.data_bias = d.data_bias;
  std::ranges::copy(d.size, record.size);
  std::ranges::copy(d.stride, record.stride);
  return record;
}

VELTNDArrayDescriptor unpack(const compact_descriptor& record) {
  VELTNDArrayDescriptor d{};
  d.layout = record.layout;
  std::ranges::copy(record.size, d.size);
  std::ranges::copy(record.stride, d.stride);
  d.data_type = record.data_type;
  d.table_data_type = record.table_data_type;
  d.data_scale = record.data_scale;
  d.data_bias = record.data_bias;
  return d;
}

}  // namespace

compact_conv_layer_parameters pack_conv_layer_parameters(const conv_layer_parameters& layer) {
  const auto low = [](uint64_t x) { return static_cast<uint32_t>(x); };
  return {pack(layer.i_desc),
          pack(layer.w_desc),
          pack(layer.o_desc),
          pack(layer.bias),
          static_cast<uint32_t>(layer.activation.function),
          layer.activation.alpha,
          layer.activation.beta,
          low(layer.x_stride),
          low(layer.y_stride),
          low(layer.x_dilation),
          low(layer.y_dilation),
          low(layer.x_padding),
          low(layer.y_padding),
          low(layer.groups),
          {low(layer.pad[0]), low(layer.pad[1]), low(layer.pad[2]), low(layer.pad[3])}};
}

conv_layer_parameters unpack_conv_layer_parameters(const compact_conv_layer_parameters& record) {
  conv_layer_parameters layer{};
  layer.i_desc = unpack(record.i_desc);
  layer.w_desc = unpack(record.w_desc);
  layer.o_desc = unpack(record.o_desc);
  layer.bias = unpack(record.bias);
  layer.activation = {static_cast<VELTActivationFunction>(record.activation), record.alpha, record.beta, {}};
  layer.x_stride = record.x_stride;
  layer.y_stride = record.y_stride;
  layer.x_dilation = record.x_dilation;
  layer.y_dilation = record.y_dilation;
  layer.x_padding = record.x_padding;
  layer.y_padding = record.y_padding;
  layer.groups = record.groups;
  std::ranges::copy(record.pad, layer.pad);
  return layer;
}

VELTNDArrayDescriptor describe_image(const view& tensor) {
  const size_t last = tensor.rank - 1;
  const bool has_rows = tensor.rank == 4;
  const auto stride = [&](size_t k) { return static_cast<size_t>(tensor.stride[k]); };
  const size_t column = tensor.size[last] == 1 ? 1 : stride(last);      // a single one has no neighbour
  VELTNDArrayDescriptor d{};
  d.layout = VELTDataLayoutImageCHW;
  const size_t sizes[] = {tensor.size[last], has_rows ? tensor.size[2] : 1, tensor.size[1]},
               strides[] = {column, has_rows ? stride(2) : column * tensor.size[last], stride(1)};
  std::ranges::copy(sizes, d.size);
  std::ranges::copy(strides, d.stride);
  d.data_type = tensor.data_type;
  return d;
}

void fill_default_strides(conv_layer_parameters& layer) {
  for (VELTNDArrayDescriptor* d : {&layer.i_desc, &layer.w_desc, &layer.o_desc, &layer.bias})
    ndarray_fill_default_strides(*d);
}

conv_layer_parameters layer_of_one_group(conv_layer_parameters layer) {
  if (layer.groups < 2) return layer;
  for (uint64_t* channels : {&layer.i_desc.size[2], &layer.o_desc.size[2], &layer.w_desc.size[3], &layer.bias.size[0]})
    *channels /= layer.groups;
  fill_default_strides(layer);
  return layer;
}

std::array<uint64_t, 4> pads_of(const conv_layer_parameters& layer) {
  const auto [x, y] = std::pair{layer.x_padding, layer.y_padding};
  return {x ? x : layer.pad[0], x ? x : layer.pad[1], y ? y : layer.pad[2], y ? y : layer.pad[3]};
}
bool has_pads(const conv_layer_parameters& layer) {
  return std::ranges::any_of(pads_of(layer), [](uint64_t pad) { return pad != 0; });
}
void set_pads(conv_layer_parameters& layer, const std::array<int64_t, 4>& pads) {
  const auto [left, right, top, bottom] = pads;
  if (left != right || top != bottom) std::ranges::copy(pads, layer.pad);
  else layer.x_padding = static_cast<uint64_t>(left), layer.y_padding = static_cast<uint64_t>(top);
}

namespace {

// A column of a one-column image is a row, if its elements lie side by side.
bool is_column(const VELTNDArrayDescriptor& d) { return d.size[0] == 1 && d.stride[0] == 1 && d.stride[1] == 1; }

}  // namespace

void turn_column(conv_layer_parameters& layer) {
  const auto pads = pads_of(layer);
  if (!is_column(layer.i_desc) || !is_column(layer.o_desc) || layer.o_desc.size[1] < 2 ||
      layer.o_desc.size[1] > static_cast<uint64_t>(INT64_MAX) || layer.w_desc.size[0] != 1 || pads[0] || pads[1] ||
      layer.x_stride != 1 || layer.x_dilation != 1)
    return;
  for (VELTNDArrayDescriptor* d : {&layer.i_desc, &layer.o_desc, &layer.w_desc}) {
    std::swap(d->size[0], d->size[1]);
    d->stride[1] = d->stride[2];
  }
  std::swap(layer.x_stride, layer.y_stride);
  std::swap(layer.x_dilation, layer.y_dilation);
  std::swap(layer.x_padding, layer.y_padding);
  std::swap(layer.pad[0], layer.pad[2]);
  std::swap(layer.pad[1], layer.pad[3]);
}

void flatten_pointwise(conv_layer_parameters& layer) {
  VELTNDArrayDescriptor &in = layer.i_desc, &out = layer.o_desc;
  const auto pads = pads_of(layer);
  if (layer.w_desc.size[0] != 1 || layer.w_desc.size[1] != 1 || layer.x_stride != 1 || layer.y_stride != 1 ||
      in.stride[1] != in.size[0] || out.size[0] != in.size[0] || out.stride[1] != out.size[0] ||
      std::ranges::any_of(pads, [](uint64_t pad) { return pad != 0; }))
    return;
  for (VELTNDArrayDescriptor* d : {&in, &out}) {
    d->size[0] *= d->size[1];
    d->size[1] = 1;
    d->stride[1] = d->stride[2];
  }
}

namespace {

window_axis axis_of(const conv_layer_parameters& layer, size_t k, uint64_t stride, uint64_t dilation, uint64_t before) {
  return {int64_t(layer.i_desc.size[k]), int64_t(layer.o_desc.size[k]),  int64_t(layer.w_desc.size[k]),
          std::max<int64_t>(1, stride),  std::max<int64_t>(1, dilation), int64_t(before)};
}

}  // namespace

window_axis columns_of(const conv_layer_parameters& layer) {
  return axis_of(layer, 0, layer.x_stride, layer.x_dilation, pads_of(layer)[0]);
}
window_axis rows_of(const conv_layer_parameters& layer) {
  return axis_of(layer, 1, layer.y_stride, layer.y_dilation, pads_of(layer)[2]);
}

uint64_t count_elements(const VELTNDArrayDescriptor& image) {
  const bool is_unknown = std::any_of(image.size, image.size + 3, [](size_t n) { return static_cast<int64_t>(n) < 0; });
  return is_unknown ? 0 : capped_product({image.size[0], image.size[1], image.size[2]});
}

uint64_t capped_product(std::initializer_list<uint64_t> factors) {
  if (std::ranges::find(factors, uint64_t{0}) != factors.end()) return 0;
  std::optional<uint64_t> product = 1;
  for (const uint64_t factor : factors) product = checked_mul(product, factor);
  return product.value_or(~uint64_t{0});
}

}  // namespace velt
