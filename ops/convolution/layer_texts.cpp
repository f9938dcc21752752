// What traces say about convolution layers, of graphs and classic ones.
#include "foundation/element.h"
#include "foundation/filter_text.h"
#include "ops/convolution/layer.h"

namespace velt {
namespace {

const char* name_type(const VELTNDArrayDescriptor& tensor) { return element_name(tensor.data_type).data(); }

// Starts with a space, so that dump_convolution can insert the result directly between other
// options. Other layouts give an empty text, so the log doesn't mention them.
const char* name_order(VELTDataLayout weights) {
  switch (weights) {
    case VELTDataLayoutConvolutionWeightsOIHrWr: return " -wl OIHrWr";
    case VELTDataLayoutConvolutionWeightsIOHrWr: return " -wl IOHrWr";
    case VELTDataLayoutConvolutionWeightsIOHW: return " -wl IOHW";
    default: return "";
  }
}

}  // namespace

// Collects the options in one text, which dump_line gets together with the title and the
// parameters. Padding, strides, activation, dilation and groups are written only if they exceed
// their neutral value, so a missing option means 0 or 1.
void dump_convolution(const char* title, const conv_layer_parameters& layer, const char* about,
                      const filter_parameters& parameters) {
  const VELTNDArrayDescriptor& w = layer.w_desc;
  details_text details("%s%s-K %zu %zu", describe_planes("-I", layer.i_desc).c_str(),
                       describe_planes("-O", layer.o_desc).c_str(), w.size[0], w.size[1]);
  const uint64_t* const pad = layer.pad;
  // Symmetric values take precedence: `pad` is read only if both are 0. An x_padding and y_padding
  // of 1 give " -P 1 1", and a `pad` of {0, 1, 0, 1} gives " -PA 0 1 0 1".
  if (layer.x_padding || layer.y_padding) details.append(" -P %zu %zu", layer.x_padding, layer.y_padding);
  else if (pad[0] || pad[1] || pad[2] || pad[3])
    details.append(" -PA %zu %zu %zu %zu", pad[0], pad[1], pad[2], pad[3]);
  if (layer.x_stride > 1 || layer.y_stride > 1) details.append(" -S %zu %zu", layer.x_stride, layer.y_stride);
  // Alpha and beta aren't part of the text, so layers that differ only in these look the same.
  if (const auto function = static_cast<uint32_t>(layer.activation.function)) details.append(" -A %u", function);
  if (layer.x_dilation > 1 || layer.y_dilation > 1) details.append(" -DS %zu %zu", layer.x_dilation, layer.y_dilation);
  if (layer.groups > 1) details.append(" -groups %zu ", layer.groups);
  details.append("%s -ID %s -OD %s -WD %s%s ", name_order(w.layout), name_type(layer.i_desc), name_type(layer.o_desc),
                 name_type(w), describe_bias(layer.bias).c_str());
  dump_line(title, details.c_str(), about, &parameters);
}

// Keeps what `summary` already contains. Strides, padding and groups are left out.
void summarize_convolution(const conv_layer_parameters& layer, text<200>& summary) {
  const auto &i = layer.i_desc.size, &o = layer.o_desc.size, &k = layer.w_desc.size;
  summary.append("I: %zu %zu %zu O: %zu %zu %zu K: %zu %zu TYPE: %s %s %s DILATION: %zu %zu", i[0], i[1], i[2], o[0],
                 o[1], o[2], k[0], k[1], name_type(layer.i_desc), name_type(layer.o_desc), name_type(layer.w_desc),
                 layer.x_dilation, layer.y_dilation);
}

}  // namespace velt
