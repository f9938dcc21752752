#include "ops/convolution/conv_op.h"

#include "foundation/element.h"
#include "graph/compiler/rewrite.h"
#include "graph/compiler/shape_check.h"
#include "graph/ir/options.h"
#include "ops/convolution/pool.h"

#include <algorithm>

namespace velt::graph_compiler::op {
namespace {

// An image tensor as layers describe it: width, height, channels. A row is an image of height 1.
VELTNDArrayDescriptor describe_image(const Tensor& tensor) {
  const size_t last = tensor.rank() - 1;
  const bool has_rows = tensor.rank() == 4;
  VELTNDArrayDescriptor d{};
  d.layout = VELTDataLayoutImageCHW;
  const auto size = [&](size_t k) { return static_cast<size_t>(tensor.shape[k]); };
  const auto stride = [&](size_t k) { return static_cast<size_t>(tensor.strides[k]); };
  const size_t sizes[] = {size(last), has_rows ? size(2) : 1, size(1)},
               strides[] = {stride(last), has_rows ? stride(2) : stride(last) * size(last), stride(1)};
  std::copy_n(sizes, 3, d.size);
  std::copy_n(strides, 3, d.stride);
  d.data_type = tensor.data_type;
  return d;
}

}  // namespace

std::string list_numbers(std::span<const int64_t> numbers) {
  std::string text;
  for (const int64_t n : numbers) text += (text.empty() ? "" : ",") + std::to_string(static_cast<uint64_t>(n));
  return "[" + text + "]";
}

std::string conv::to_string() const { return describe_convolution(); }

int conv::validate() {
  constexpr VELTDataType types[] = {VELTDataTypeFloat16, VELTDataTypeFloat32};
  return check_types(*this, types, "conv op only supports fp16 and fp32 operands");
}

conv_layer_parameters conv_base::describe_layer(const Tensor& from, const Tensor& to) const {
  const auto u = [](int64_t x) { return static_cast<uint64_t>(x); };
  conv_layer_parameters layer{};
  layer.i_desc = describe_image(from);
  layer.o_desc = describe_image(to);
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

conv_layer_parameters conv::make_layer_parameters() const {
  conv_layer_parameters layer = describe_layer(*input("input"), *output("output"));
  layer.w_desc.layout = weights_layout_;
  const Tensor* bias = find_input("bias");
  if (bias) layer.bias.data_type = bias->data_type;
  else layer.bias.size[0] = 0;
  if (activation) layer.activation = activation->fused();
  turn_column(layer);
  return layer;
}

conv_choice conv::choice() const {
  return {target_of(*this), find_input("bias") != nullptr, is_single_threaded(*this), compute_type,
          input("weights")->is_constant()};
}

// --- Kernel and weights ----------------------------------------------------------------------------------------------

SupportedUnits conv::supported_target_units() const {
  if (transposed) return {};
  const uint32_t kernel = choose_conv_kernel_id(make_layer_parameters(), choice());
  return runs_on_matrix_unit(kernel) ? SupportedUnits{SupportedUnits::VXA, true} : SupportedUnits{};
}

int conv::finalize_kernel(TargetUnit) {
  kernel_id_ =
      transposed ? uint32_t{KERNEL_CONV_TRANS_VECTOR} : choose_conv_kernel_id(make_layer_parameters(), choice());
  return 0;
}

uint64_t conv::get_scratch_size(TargetUnit) const {
  if (pad_type != conv_pad_type::given) return 0;
  if (is_pool_kernel(kernel_id_)) return pool_scratch_bytes(kernel_id_);
  return kernel_id_ == KERNEL_CONV_VERSION_2_DYNAMIC ? 1 : 0;
}

int conv::generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) {
  if (!kernel_id_) return invalid(*this, error, "Failed to determine convolution kernel"), -1;
  if (kernel_id_ == KERNEL_CONV_SPARSE_NEON_DYNAMIC)
    return find_input("bias") ? emit(builder, *this, tensors, kernel_id_, make_sparse_params(), {"output"},
                                     {"input", "weights", "bias"})
                              : emit(builder, *this, tensors, kernel_id_, make_sparse_params(), {"output"},
                                     {"input", "weights"});
  const conv_layer_parameters layer = make_layer_parameters();
  const conv_choice given = choice();
  const Tensor* bias = find_input("bias");
  const auto call = [&](uint32_t kernel) {
    IR::gen::Operation made = bias ? make_call(*this, tensors, kernel, {"output"}, {"input", "weights", "bias"})
                                   : make_call(*this, tensors, kernel, {"output"}, {"input", "weights"});
    if (const Tensor* table = find_input("custom_lut")) made.inputs.push_back(tensors.at(table));
    made.scratch_size = get_scratch_size(unit);
    return made;
  };
  const auto u = [](int64_t x) { return static_cast<uint64_t>(x); };
  const bool is_open = kernel_id_ == KERNEL_CONV_VERSION_2_DYNAMIC;
  IR::gen::Operation made = call(kernel_id_);
  if (is_open) {
    conv_dynamic_params record{};
    record.has_bias = given.has_bias;
    record.single_thread = given.single_thread;
    record.pad_type = pad_type;
    record.compute_type = compute_type;
    record.weights_type = layer.w_desc.data_type;
    record.weights_layout = layer.w_desc.layout;
    record.bias_type = layer.bias.data_type;
    record.inputs = layer.groups * layer.w_desc.size[2];
    record.outputs = layer.w_desc.size[3];
    for (size_t k = 0; k < 2; ++k) {
      record.kernel[k] = u(kernel[1 - k]);
      record.stride[k] = u(strides[1 - k]);
      record.dilation[k] = u(dilations[1 - k]);
    }
    const uint64_t all[] = {u(pads[2]), u(pads[3]), u(pads[0]), u(pads[1])};
    std::ranges::copy(all, record.pad);
    record.width_excess = u(end_excess[2] + end_excess[3]);
    record.height_excess = u(end_excess[0] + end_excess[1]);
    record.groups = layer.groups;
    made.set_parameters(record);
  } else if (transposed) {
    conv_transpose_vector_params record{};
    record.layer = pack_conv_layer_parameters(describe_layer(*input("input"), *output("output")));
    record.layer.w_desc.layout = 0x40003;            // begins with the input channels
    record.has_bias = given.has_bias;
    record.single_thread = given.single_thread;
    record.compute_type = compute_type;
    made.set_parameters(record);
  } else if (is_pool_kernel(kernel_id_)) {
    made.set_parameters(make_pool_params(kernel_id_, layer, given, u(input("input")->shape[0])));
    made.parameter_alignment = 64;
  } else if (kernel_id_ == KERNEL_CONV_VERSION_2) {
    filter_parameters parameters = given.parameters();
    if (layer.w_desc.layout == 0x40010) parameters.flags |= VELTFlagsUseClientPtr;
    conv_version_2_params record = make_conv_version_2_params(layer, parameters, given.has_bias, given.target);
    record.has_bias = given.has_bias;
    record.single_thread = given.single_thread;
    record.compute_type = compute_type;
    record.is_complete = 1;
    made.set_parameters(record);
    made.parameter_alignment = 64;
  } else {
    compact_convolution_params record{};
    record.layer = pack_conv_layer_parameters(layer);
    record.has_bias = given.has_bias;
    record.single_thread = given.single_thread;
    record.compute_type = compute_type;
    record.is_complete = 1;
    made.set_parameters(record);
  }
  builder.add_operation(std::move(made));
  return 0;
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
