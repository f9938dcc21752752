#include "foundation/filter_text.h"

#include "foundation/element.h"
#include "foundation/layout.h"

#include <algorithm>
#include <cstdlib>

namespace velt {
namespace {

template <class T> void append_values(details_text& description, const char* format, const T* values, size_t count) {
  for (size_t k = 0; k < count; ++k) description.append(format, static_cast<size_t>(values[k]));
}

}  // namespace

// Describes a tensor for the log with a text such as "-I 3 4 -IS 1 8 -ID fp16 ", for the prefix "-I": the sizes, the
// strides if the tensor isn't packed, and the type unless it is fp32.
details_text describe_tensor(const char* prefix, const VELTNDArrayDescriptor& descriptor) {
  const size_t rank = descriptor_size_count(descriptor.layout);
  details_text description("%s ", prefix);
  append_values(description, "%zu ", descriptor.size, rank);
  // A stride of 0 stands for the default, that of a packed tensor. So the tensor is packed if its strides, with
  // defaults in place of zeros, equal those of a descriptor without any strides.
  VELTNDArrayDescriptor packed_descriptor = descriptor;
  std::fill_n(packed_descriptor.stride, max_rank, 0);
  ndarray_fill_default_strides(packed_descriptor);
  const VELTNDArrayDescriptor strided_descriptor = ndarray_with_strides(descriptor);
  const bool is_packed =
      std::equal(packed_descriptor.stride, packed_descriptor.stride + rank, strided_descriptor.stride);
  if (!is_packed) {
    description.append("%sS ", prefix);
    append_values(description, "%zu ", descriptor.stride, rank);
  }
  if (descriptor.data_type != VELTDataTypeFloat32)
    description.append("%sD %s ", prefix, element_name(descriptor.data_type).data());
  return description;
}

// Describes a tensor for the log with a text such as "-I 3 4 -IS 1 8 -IDfp16 ", for the prefix "-I": the sizes, the
// strides unless all of them are 0, and the type unless it is fp32.
details_text describe_tensor(const char* prefix, const view& tensor) {
  details_text description("%s ", prefix);
  append_values(description, "%zu ", tensor.size, tensor.rank);
  bool has_strides = false;
  for (size_t k = 0; k < tensor.rank; ++k)
    if (tensor.size[k] != 0 && tensor.stride[k] != 0) has_strides = true;
  if (has_strides) {
    description.append("%sS ", prefix);
    append_values(description, "%zu ", tensor.stride, tensor.rank);
  }
  if (tensor.data_type != VELTDataTypeFloat32)
    description.append("%sD%s ", prefix, element_name(tensor.data_type).data());
  return description;
}

details_text describe_image_planes(const char* prefix, const VELTNDArrayDescriptor& image, size_t size_count) {
  details_text description("%s ", prefix);
  append_values(description, "%zu ", image.size, size_count);
  if (image.stride[1] != image.size[0]) description.append("%sRS %zu ", prefix, static_cast<size_t>(image.stride[1]));
  if (image.stride[2] != image.stride[1] * image.size[1])
    description.append("%sIS %zu ", prefix, static_cast<size_t>(image.stride[2]));
  return description;
}

details_text describe_fields(const view& tensor) {
  details_text description("{ .ndim = %zu, .size = {", tensor.rank);
  append_values(description, " %zu", tensor.size, tensor.rank);
  description.append(" }, .stride = {");
  append_values(description, " %zu", tensor.stride, tensor.rank);
  return description.append(" }, .data_type = %d } ", static_cast<int>(tensor.data_type));
}

details_text format_sizes(const VELTNDArrayDescriptor& descriptor) {
  details_text description;
  append_values(description, " %zu", descriptor.size, descriptor_size_count(descriptor.layout));
  return description;
}

text<100> describe_bias(const VELTNDArrayDescriptor& bias) {
  return bias.data ? text<100>(" -bias -BD %s", element_name(bias.data_type).data()) : text<100>();
}

// Returns the parameters of a layer for the log, in the form of command-line options, or an empty text for null.
// - `-LPA 3` allows the layer to accumulate sums of 16-bit elements in 16 bits.
// - `-clientptr=on` means that the layer reads the caller's weights in place. The environment variable turns this off:
//   some layers then copy the weights.
text<100> describe_parameters(const filter_parameters* parameters) {
  constexpr unsigned accumulation_shift = 20;              // the position of the two `narrow_accumulation_flags`
  constexpr VELTFlags low_memory_flag = 0x40000;
  text<100> description;
  if (!parameters) return description;
  const VELTFlags flags = parameters->flags;
  const VELTFlags accumulation = (flags & narrow_accumulation_flags) >> accumulation_shift;
  if (accumulation) description.append(" -LPA %u", accumulation);
  if (parameters->thread_count) description.append(" -nt %zu", static_cast<size_t>(parameters->thread_count));
  const bool uses_client_data = (flags & VELTFlagsUseClientPtr) && !std::getenv("SOLVANE_DB267B4233C11");
  description.append(uses_client_data ? " -clientptr=on" : " -clientptr=off");
  if (flags & low_memory_flag) description.append(" -low-mem");
  return description;
}

// Returns the properties of a layer call for the log, in the form of command-line options: the batch size, the distance
// between batch items of the input and of the output, whether the output overwrites the input, and which gradients are
// computed.
text<100> describe_call(const filter_call& call, const filter_gradients& gradients, call_properties properties) {
  text<100> description;
  if (call.batch_size > 1)
    description.append(" -B %zu -IS %zu -OS %zu", call.batch_size, call.in_stride, call.out_stride);
  if (call.in && call.in == call.out) description.append(" -inplace");
  if (gradients.in_delta) {
    description.append(" -Idelta");
    if (gradients.in_delta->flags & VELTNDArrayFlagBackpropAccumulate) description.append(" -sum_input_delta");
  }
  if (gradients.weights_delta) description.append(" -Wdelta");
  if (gradients.bias_delta) description.append(" -Bdelta");
  if (properties.training) description.append(" -training");
  if (properties.has_no_layer_object) description.append(" -CDS 2");
  return description;
}

void log_dump_line(const char* title, const char* details, const char* call_text, const filter_parameters* parameters) {
  platform::log(text<256>("%s%s%s%s", title, details, call_text, describe_parameters(parameters).c_str()).c_str());
}

}  // namespace velt
