#include "ops/convolution/layer.h"

#include "foundation/checked.h"
#include "foundation/element.h"
#include "foundation/filter_text.h"
#include "foundation/layout.h"

#include <algorithm>

namespace velt {
namespace {

// Copies a tensor descriptor between conv_layer_parameters and its serialized form, which has the same fields with
// smaller types.
template <class To> To copy_descriptor(const auto& source) {
  To result{};
  result.layout = source.layout;
  std::ranges::copy(source.size, result.size);
  std::ranges::copy(source.stride, result.stride);
  result.data_type = source.data_type;
  result.table_data_type = source.table_data_type;
  result.data_scale = source.data_scale;
  result.data_bias = source.data_bias;
  return result;
}

// Copies the parameters of a layer between `conv_layer_parameters` and its serialized form,
// `compact_conv_layer_parameters`, which has the same fields with smaller types. Doesn't copy the activation.
template <class To> To copy_layer(const auto& source) {
  To result{};
  result.i_desc = copy_descriptor<decltype(result.i_desc)>(source.i_desc);
  result.w_desc = copy_descriptor<decltype(result.w_desc)>(source.w_desc);
  result.o_desc = copy_descriptor<decltype(result.o_desc)>(source.o_desc);
  result.bias = copy_descriptor<decltype(result.bias)>(source.bias);
  const auto copy_value = [](auto& field, uint64_t value) {
    field = static_cast<std::decay_t<decltype(field)>>(value);
  };
  copy_value(result.x_stride, source.x_stride);
  copy_value(result.y_stride, source.y_stride);
  copy_value(result.x_dilation, source.x_dilation);
  copy_value(result.y_dilation, source.y_dilation);
  copy_value(result.x_padding, source.x_padding);
  copy_value(result.y_padding, source.y_padding);
  copy_value(result.groups, source.groups);
  for (size_t k = 0; k < 4; ++k) copy_value(result.pad[k], source.pad[k]);
  return result;
}

}  // namespace

compact_conv_layer_parameters pack_conv_layer_parameters(const conv_layer_parameters& layer) {
  auto params = copy_layer<compact_conv_layer_parameters>(layer);
  params.activation = static_cast<uint32_t>(layer.activation.function);
  params.alpha = layer.activation.alpha;
  params.beta = layer.activation.beta;
  return params;
}

conv_layer_parameters unpack_conv_layer_parameters(const compact_conv_layer_parameters& params) {
  auto layer = copy_layer<conv_layer_parameters>(params);
  layer.activation.function = static_cast<VELTActivationFunction>(params.activation);
  layer.activation.alpha = params.alpha;
  layer.activation.beta = params.beta;
  return layer;
}

// Returns a descriptor of an image tensor [N, C, H, W] or [N, C, W]. Its sizes are width, height and channels. Without
// H, the height is 1.
VELTNDArrayDescriptor make_image_descriptor(const view& tensor) {
  const size_t last_dimension = tensor.rank - 1;
  const size_t width = tensor.size[last_dimension], channels = tensor.size[1];
  const auto stride = [&](size_t k) { return static_cast<size_t>(tensor.stride[k]); };
  // With a single column, the column stride is never used, so it may be 1.
  const size_t column_stride = width == 1 ? 1 : stride(last_dimension);
  const bool has_rows = tensor.rank == 4;
  const size_t height = has_rows ? tensor.size[2] : 1, row_stride = has_rows ? stride(2) : width * column_stride;
  VELTNDArrayDescriptor descriptor{};
  descriptor.layout = VELTDataLayoutImageCHW;
  descriptor.data_type = tensor.data_type;
  std::ranges::copy(std::to_array({width, height, channels}), descriptor.size);
  std::ranges::copy(std::to_array({column_stride, row_stride, stride(1)}), descriptor.stride);
  return descriptor;
}

bool is_dense(const VELTNDArrayDescriptor& tensor) {
  return weights_pack_width(&tensor) || element_count_if_packed(tensor);
}

void fill_default_strides(conv_layer_parameters& layer) {
  for (VELTNDArrayDescriptor* d : {&layer.i_desc, &layer.w_desc, &layer.o_desc, &layer.bias})
    ndarray_fill_default_strides(*d);
}

conv_layer_parameters make_single_group_layer(conv_layer_parameters layer) {
  if (layer.groups < 2) return layer;
  for (uint64_t* channels : {&layer.i_desc.size[2], &layer.o_desc.size[2], &layer.w_desc.size[3], &layer.bias.size[0]})
    *channels /= layer.groups;
  fill_default_strides(layer);
  return layer;
}

std::array<uint64_t, 4> pads_of(const conv_layer_parameters& layer) {
  const uint64_t x_padding = layer.x_padding, y_padding = layer.y_padding;
  const auto [left, right, top, bottom] = layer.pad;
  return {x_padding ? x_padding : left, x_padding ? x_padding : right, y_padding ? y_padding : top,
          y_padding ? y_padding : bottom};
}
bool has_pads(const conv_layer_parameters& layer) {
  return std::ranges::any_of(pads_of(layer), [](uint64_t pad) { return pad != 0; });
}
void set_pads(conv_layer_parameters& layer, const std::array<int64_t, 4>& pads) {
  const auto [left, right, top, bottom] = pads;
  const bool is_symmetric = left == right && top == bottom;
  if (!is_symmetric) {
    std::ranges::copy(pads, layer.pad);
    return;
  }
  layer.x_padding = static_cast<uint64_t>(left);
  layer.y_padding = static_cast<uint64_t>(top);
}

namespace {

// Whether the image is a single contiguous column, so that it could also be described as a row.
bool is_contiguous_column(const VELTNDArrayDescriptor& d) {
  return d.size[0] == 1 && d.stride[0] == 1 && d.stride[1] == 1;
}

}  // namespace

// Converts images and windows with a single column to ones with a single row, because kernels are faster for long rows.
// Changes nothing if this isn't possible. The elements stay where they are: only the sizes, strides and padding of rows
// and columns are exchanged.
void transpose_if_column(conv_layer_parameters& layer) {
  if (!is_contiguous_column(layer.i_desc) || !is_contiguous_column(layer.o_desc)) return;
  const uint64_t output_height = layer.o_desc.size[1];
  const bool has_dynamic_height = output_height > static_cast<uint64_t>(INT64_MAX);  // negative as a signed number
  if (output_height < 2 || has_dynamic_height) return;
  const auto [left, right, top, bottom] = pads_of(layer);
  const bool has_column_window = layer.w_desc.size[0] == 1 && left == 0 && right == 0 && layer.x_stride == 1 &&
                                 layer.x_dilation == 1;
  if (!has_column_window) return;
  for (VELTNDArrayDescriptor* d : {&layer.i_desc, &layer.o_desc, &layer.w_desc}) {
    std::swap(d->size[0], d->size[1]);
    d->stride[1] = d->stride[2];         // there is only one row, so the next one would begin at the next channel
  }
  std::swap(layer.x_stride, layer.y_stride);
  std::swap(layer.x_dilation, layer.y_dilation);
  std::swap(layer.x_padding, layer.y_padding);
  std::swap(layer.pad[0], layer.pad[2]);
  std::swap(layer.pad[1], layer.pad[3]);
}

void flatten_pointwise(conv_layer_parameters& layer) {
  VELTNDArrayDescriptor &in = layer.i_desc, &out = layer.o_desc;
  const bool has_1x1_window = layer.w_desc.size[0] == 1 && layer.w_desc.size[1] == 1 && layer.x_stride == 1 &&
                              layer.y_stride == 1 && !has_pads(layer);
  const bool has_contiguous_rows = in.stride[1] == in.size[0] && out.stride[1] == out.size[0];
  if (!has_1x1_window || !has_contiguous_rows || in.size[0] != out.size[0]) return;
  for (VELTNDArrayDescriptor* d : {&in, &out}) {
    d->size[0] *= d->size[1];
    d->size[1] = 1;
    d->stride[1] = d->stride[2];
  }
}

namespace {

enum descriptor_dimension : size_t { columns, rows };

window_axis make_window_axis(const conv_layer_parameters& layer, descriptor_dimension dimension, uint64_t stride,
                             uint64_t dilation, uint64_t padding_before) {
  return {.in_size = int64_t(layer.i_desc.size[dimension]),
          .out_size = int64_t(layer.o_desc.size[dimension]),
          .window_size = int64_t(layer.w_desc.size[dimension]),
          .step = std::max<int64_t>(1, stride),
          .dilation = std::max<int64_t>(1, dilation),
          .padding_before = int64_t(padding_before)};
}

}  // namespace

window_axis make_x_axis(const conv_layer_parameters& layer) {
  return make_window_axis(layer, columns, layer.x_stride, layer.x_dilation, pads_of(layer)[0]);
}
window_axis make_y_axis(const conv_layer_parameters& layer) {
  return make_window_axis(layer, rows, layer.y_stride, layer.y_dilation, pads_of(layer)[2]);
}

bool has_dynamic_sizes(const VELTNDArrayDescriptor& image) {
  return std::any_of(image.size, image.size + 3, [](size_t size) { return static_cast<int64_t>(size) < 0; });
}
uint64_t static_element_count(const VELTNDArrayDescriptor& image) {
  return has_dynamic_sizes(image) ? 0 : saturating_product({image.size[0], image.size[1], image.size[2]});
}

uint64_t saturating_product(std::initializer_list<uint64_t> factors) {
  if (std::ranges::find(factors, uint64_t{0}) != factors.end()) return 0;
  std::optional<uint64_t> product = 1;
  for (const uint64_t factor : factors) product = checked_mul(product, factor);
  return product.value_or(~uint64_t{0});
}
uint64_t saturating_sum(std::initializer_list<uint64_t> terms) {
  std::optional<uint64_t> sum = 0;
  for (const uint64_t term : terms) sum = checked_add(sum, term);
  return sum.value_or(~uint64_t{0});
}

// --- Texts ----------------------------------------------------------------------------------------------------------

namespace {

const char* type_name(const VELTNDArrayDescriptor& tensor) { return element_name(tensor.data_type).data(); }

const char* layout_option(VELTDataLayout layout) {
  switch (layout) {
    case VELTDataLayoutConvolutionWeightsOIHrWr: return " -wl OIHrWr";
    case VELTDataLayoutConvolutionWeightsIOHrWr: return " -wl IOHrWr";
    case VELTDataLayoutConvolutionWeightsIOHW: return " -wl IOHW";
    default: return "";
  }
}

const char* dump_title(filter_type type) {
  switch (type) {
    case filter_type::convolution_v2: return "VELT CONVOLUTION VERS2: -one_line ";
    case filter_type::customized_convolution: return "VELT CONVOLUTION CUSTOMIZED: -one_line ";
    case filter_type::sparse_convolution: return "VELT SPARSE CONVOLUTION: -one_line ";
    case filter_type::transposed_convolution: return "VELT TRANSPOSED CONVOLUTION: -one_line -trans ";
    case filter_type::vector_transposed_convolution: return "VELT VECTOR TRANSPOSED CONVOLUTION: -one_line -trans ";
    case filter_type::winograd_convolution: return "VELT WINOGRAD CONVOLUTION PARAMETERS: -one_line ";
    default: return "VELT CONVOLUTION PARAMETERS: -one_line ";
  }
}

}  // namespace

// Logs a call of a layer with its parameters, which are written as options, such as "-S 2 2" for the strides. Most
// options are left out if they have their default values. `call_text` has the options of the call, such as "-B 8 ..."
// for a batch of 8 images.
void dump_convolution(filter_type type, const conv_layer_parameters& original, const char* call_text,
                      const filter_parameters& parameters) {
  // Logs of these two layer types describe a single group, and always contain padding and strides.
  const bool dumps_single_group =
      type == filter_type::variant_convolution || type == filter_type::winograd_convolution;
  const conv_layer_parameters layer = dumps_single_group ? make_single_group_layer(original) : original;
  const VELTNDArrayDescriptor &in = layer.i_desc, &out = layer.o_desc, &weights = layer.w_desc;
  details_text details("%s%s-K %zu %zu", describe_image_planes("-I", in).c_str(),
                       describe_image_planes("-O", out).c_str(), weights.size[0], weights.size[1]);

  const auto [left, right, top, bottom] = layer.pad;
  if (dumps_single_group || layer.x_padding || layer.y_padding)
    details.append(" -P %zu %zu", layer.x_padding, layer.y_padding);
  else if (left || right || top || bottom) details.append(" -PA %zu %zu %zu %zu", left, right, top, bottom);
  if (dumps_single_group || layer.x_stride > 1 || layer.y_stride > 1)
    details.append(" -S %zu %zu", layer.x_stride, layer.y_stride);
  const auto activation_code = static_cast<uint32_t>(layer.activation.function);
  if (activation_code != 0) details.append(" -A %u", activation_code);
  if (layer.x_dilation > 1 || layer.y_dilation > 1) details.append(" -DS %zu %zu", layer.x_dilation, layer.y_dilation);
  if (!dumps_single_group && layer.groups > 1) details.append(" -groups %zu ", layer.groups);
  details.append("%s -ID %s -OD %s -WD %s%s ", layout_option(weights.layout), type_name(in), type_name(out),
                 type_name(weights), describe_bias(layer.bias).c_str());
  log_dump_line(dump_title(type), details.c_str(), call_text, &parameters);
}

void summarize_convolution(const conv_layer_parameters& layer, text<200>& summary) {
  const auto &input_size = layer.i_desc.size, &output_size = layer.o_desc.size, &window_size = layer.w_desc.size;
  summary.append("I: %zu %zu %zu O: %zu %zu %zu K: %zu %zu TYPE: %s %s %s DILATION: %zu %zu", input_size[0],
                 input_size[1], input_size[2], output_size[0], output_size[1], output_size[2], window_size[0],
                 window_size[1], type_name(layer.i_desc), type_name(layer.o_desc), type_name(layer.w_desc),
                 layer.x_dilation, layer.y_dilation);
}

}  // namespace velt
