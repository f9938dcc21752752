#include "ops/convolution/conv_op.h"

#include "graph/compiler/rewrite.h"
#include "graph/compiler/shape_check.h"
#include "graph/ir/options.h"

#include <algorithm>

namespace velt::graph_compiler::op {
std::string list_numbers(std::span<const int64_t> numbers) {
  std::string text;
  for (const int64_t n : numbers) text += (text.empty() ? "" : ",") + std::to_string(static_cast<uint64_t>(n));
  return "[" + text + "]";
}

std::string conv::to_string() const { return describe_convolution(); }

int conv::validate() {
  constexpr VELTDataType types[] = {VELTDataTypeFloat16, VELTDataTypeFloat32};
  const int failure = check_types(*this, types, "conv op only supports fp16 and fp32 operands");
  return failure ? failure : check_windows({input("input"), output("output")});
}

conv_layer_parameters conv_base::describe_layer(const Tensor& from, const Tensor& to) const {
  const auto u = [](int64_t x) { return static_cast<uint64_t>(x); };
  conv_layer_parameters layer{};
  layer.i_desc = describe_image(view_of(from));
  layer.o_desc = describe_image(view_of(to));
  layer.w_desc.layout = VELTDataLayoutConvolutionWeightsOIHW;
  const uint64_t sizes[] = {u(kernel[1]), u(kernel[0]), u(from.shape[1]) / u(groups), u(to.shape[1])};
  for (size_t k = 0, packed = 1; k < 4; packed *= sizes[k++]) {
    layer.w_desc.size[k] = sizes[k];
    layer.w_desc.stride[k] = packed;
  }
  layer.w_desc.data_type = input("weights")->data_type;
  layer.w_desc.data_scale = 1;
  layer.bias.layout = VELTDataLayoutVector;
  layer.bias.size[0] = u(to.shape[1]);
  layer.bias.stride[0] = 1;
  layer.bias.data_type = VELTDataTypeFloat32;
  const bool is_point = layer.o_desc.size[0] == 1 && layer.o_desc.size[1] == 1;
  layer.x_stride = is_point ? 1 : u(strides[1]);
  layer.y_stride = is_point ? 1 : u(strides[0]);
  layer.x_dilation = u(dilations[1]);
  layer.y_dilation = u(dilations[0]);
  layer.groups = u(groups);
  const auto [top, bottom, left, right] = pads;
  if (top == bottom && left == right) {
    layer.x_padding = u(left);
    layer.y_padding = u(top);
  } else {
    const uint64_t all[] = {u(left), u(right), u(top), u(bottom)};
    std::ranges::copy(all, layer.pad);
  }
  return layer;
}

conv_layer_parameters conv::describe_own_layer() const {
  conv_layer_parameters layer = describe_layer(*input("input"), *output("output"));
  const Tensor* bias = find_input("bias");
  if (bias) layer.bias.data_type = bias->data_type;
  else layer.bias.size[0] = 0;
  return layer;
}

conv_layer_parameters conv::make_layer_parameters() const {
  conv_layer_parameters layer = describe_own_layer();
  layer.w_desc.layout = weights_layout_;
  if (activation) layer.activation = activation->fused();
  turn_column(layer);
  return layer;
}

void conv::set_precision(VELTDataType type) {
  if (activation) activation->set_precision(type);
}

void conv_base::make_pads_symmetric() {
  if (pads[0] < pads[1] || pads[2] < pads[3]) return;
  end_excess[1] = pads[0] - pads[1];
  end_excess[3] = pads[2] - pads[3];
  pads[1] = pads[0];
  pads[3] = pads[2];
}

}  // namespace velt::graph_compiler::op
