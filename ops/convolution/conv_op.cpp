#include "ops/convolution/conv_op.h"

#include "foundation/element.h"
#include "foundation/target.h"
#include "graph/compiler/rewrite.h"
#include "graph/compiler/shape_check.h"
#include "graph/ir/options.h"
#include "ops/convolution/conv_kernels.h"
#include "ops/convolution/devices/matrix_extension.h"
#include "ops/convolution/pruned_weights.h"
#include "ops/matmul/back_end.h"
#include "ops/sparse_weights/encoded_constant.h"

#include <algorithm>
#include <ranges>

namespace velt::graph_compiler::op {
std::string format_numbers(std::span<const int64_t> numbers) {
  return format_list(std::views::transform(numbers, [](int64_t n) { return static_cast<uint64_t>(n); }), ",");
}

std::string conv::to_string() const { return format_convolution_call(); }

int conv::validate() {
  constexpr VELTDataType types[] = {VELTDataTypeFloat16, VELTDataTypeFloat32};
  const int status = check_types(*this, types, "conv op only supports fp16 and fp32 operands");
  if (status) return status;
  // The number of input channels may be dynamic if the weights tell it. In this case, it is compared with the weights
  // when the graph runs.
  const bool is_known_from_weights = inputs_per_group >= 0;
  if (is_known_from_weights) return check_static_channels({output("output")});
  return check_static_channels({input("input"), output("output")});
}

// Whether the operation still works if its operand `tensor` is replaced by `view`. Weights and biases have to be
// contiguous. So do the images of transposed convolutions for some device kernels.
bool conv::can_use_view(const Tensor& tensor, const Tensor& view) const {
  if (!Operation::can_use_view(tensor, view)) return false;
  const bool is_constant_operand = &tensor == input("weights") || &tensor == find_input("bias");
  if (is_constant_operand) return view.is_contiguous();
  if (!transposed) return true;
  conv_layer_parameters layer = make_model_layer();
  const bool is_input = &tensor == input("input");
  VELTNDArrayDescriptor& replaced_image = is_input ? layer.i_desc : layer.o_desc;
  replaced_image = make_image_descriptor(view_of(view));
  constexpr bool is_1d = false;          // only decides which of two kernels is chosen
  return choose_conv_transpose_kernel_id(layer, settings(TargetUnit::Default), is_1d) != 0;
}

// Layers list columns before rows, but operations and tensors list rows first. The bias is described as fp32, and the
// caller has to change this if the operation has a bias of another type.
conv_layer_parameters conv_base::make_layer_for_tensors(const Tensor& in, const Tensor& out) const {
  const auto to_uint64 = [](int64_t x) { return static_cast<uint64_t>(x); };
  const int64_t output_channels = out.shape[1];
  const int64_t input_channels = in.shape[1] < 0 ? inputs_per_group : in.shape[1] / groups;
  conv_layer_parameters layer{};
  layer.i_desc = make_image_descriptor(view_of(in));
  layer.o_desc = make_image_descriptor(view_of(out));

  layer.w_desc.layout = VELTDataLayoutConvolutionWeightsOIHW;
  layer.w_desc.data_type = input("weights")->data_type;
  layer.w_desc.data_scale = 1;
  const int64_t weight_sizes[] = {window[1], window[0], input_channels, output_channels};    // contiguous one first
  uint64_t weight_stride = 1;
  for (size_t k = 0; k < 4; ++k) {
    layer.w_desc.size[k] = to_uint64(weight_sizes[k]);
    layer.w_desc.stride[k] = weight_stride;
    weight_stride *= layer.w_desc.size[k];
  }
  layer.bias.layout = VELTDataLayoutVector;
  layer.bias.size[0] = to_uint64(output_channels);
  layer.bias.stride[0] = 1;
  layer.bias.data_type = VELTDataTypeFloat32;

  // Strides have no effect on a single window. With strides of 1, more kernels support the layer.
  const bool has_single_window = layer.o_desc.size[0] == 1 && layer.o_desc.size[1] == 1;
  layer.x_stride = has_single_window ? 1 : to_uint64(strides[1]);
  layer.y_stride = has_single_window ? 1 : to_uint64(strides[0]);
  layer.x_dilation = to_uint64(dilations[1]);
  layer.y_dilation = to_uint64(dilations[0]);
  layer.groups = to_uint64(groups);
  const auto [top, bottom, left, right] = pads;
  set_pads(layer, {left, right, top, bottom});
  return layer;
}

conv_layer_parameters conv::make_model_layer() const {
  conv_layer_parameters layer = make_layer_for_tensors(*input("input"), *output("output"));
  const Tensor* const bias = find_input("bias");
  if (bias) layer.bias.data_type = bias->data_type;
  else layer.bias.size[0] = 0;
  return layer;
}

conv_layer_parameters conv::make_layer_parameters() const {
  conv_layer_parameters layer = make_model_layer();
  layer.w_desc.layout = weights_layout_;
  if (activation) layer.activation = activation->to_activation();
  transpose_if_column(layer);
  return layer;
}

void conv_base::make_pads_symmetric() {
  auto& [top, bottom, left, right] = pads;
  if (bottom > top || right > left) return;
  excess_end_pads = {0, top - bottom, 0, left - right};
  bottom = top;
  right = left;
}

namespace {

// Returns the size of the kernel's scratch memory. If the padding is computed at run time, the size is 0, because the
// kernel then allocates its scratch memory itself.
scratch_requirements required_scratch_of(const conv& op) {
  const auto required_scratch = find_conv_kernel(op.kernel_id()).required_scratch;
  if (!required_scratch || op.pad_type != explicit_padding) return {};
  return required_scratch(op);
}

// Returns the bit mask of the processing units whose kernels an operation may use if it was assigned to `unit`.
uint32_t usable_units(TargetUnit unit) {
  switch (unit) {
    case TargetUnit::None: return ~0u;                     // not assigned yet
    case TargetUnit::SME: return SupportedUnits::SME;
    case TargetUnit::VXA: return SupportedUnits::VXA;
    default: return SupportedUnits::Default;
  }
}

}  // namespace

// --- The kernel -----------------------------------------------------------------------------------------------------

conv_settings conv::settings(TargetUnit unit) const {
  return {.target = target_of(*this),
          .has_bias = find_input("bias") != nullptr,
          .single_thread = has_single_thread_option(*this),
          .compute_type = compute_type,
          .has_constant_weights = input("weights")->is_constant() || decompresses_weights_,
          .decompresses_weights = decompresses_weights_,
          .units = usable_units(unit)};
}

// Whether the SME kernel for transposed convolutions supports the operation. If the columns are dilated, all taps of a
// window row must be in the same vector register.
static bool supports_transposed_sme_kernel(const conv& op) {
  const VELTDataType type = op.output("output")->data_type;
  const auto [row_dilation, column_dilation] = op.dilations;
  if (type != VELTDataTypeFloat32 || row_dilation != 1) return false;
  constexpr int64_t register_bytes = 64;
  const int64_t lanes = register_bytes / int64_t(element_bytes(op.compute_type ? op.compute_type : type));
  const int64_t taps_per_register = (lanes - 1) / column_dilation + 1;
  return column_dilation == 1 || op.window[1] <= taps_per_register;
}

// Returns the kernel id for the processing unit that the operation was assigned to. This is the best of all kernels,
// unless that one needs SME and the operation was assigned to another unit.
uint32_t conv::choose_forward_kernel(TargetUnit unit) const {
  if (input("weights")->has_dynamic_shape()) {
    // Tests the channels and all dimensions after them. The number of images doesn't matter.
    const bool has_dynamic_images = has_dynamic_sizes(input("input"), channel_dimension) ||
                                    has_dynamic_sizes(output("output"), channel_dimension);
    if (has_dynamic_images) return KERNEL_CONV_VERSION_2_DYNAMIC;
    return KERNEL_CONV_VERSION_2;
  }
  const conv_layer_parameters layer = make_layer_parameters();
  const uint32_t best_kernel = choose_conv_kernel_id(layer, settings());
  const bool needs_sme = (find_conv_kernel(best_kernel).units.unit_mask & SupportedUnits::SME) != 0;
  if (!needs_sme || unit == TargetUnit::SME) return best_kernel;
  return choose_conv_kernel_id(layer, settings(unit));
}

uint32_t conv::choose_transposed_kernel(TargetUnit unit) const {
  const Tensor* const x = input("input");
  if (has_dynamic_sizes(x, channel_dimension) || has_dynamic_sizes(output("output"), channel_dimension)) return 0;
  return choose_conv_transpose_kernel_id(make_model_layer(), settings(unit), x->rank() == 3);
}

// Returns the accelerators that have a kernel for the operation. Sparse weights have no such kernel.
SupportedUnits conv::supported_target_units() const {
  if (!transposed) {
    // For SME, `choose_forward_kernel` returns the best kernel of all units. If it is one for SME, the VXA supports the
    // layer, too, and the kernel's `units` contain both.
    const SupportedUnits units = find_conv_kernel(choose_forward_kernel(TargetUnit::SME)).units;
    // Without a kernel for accelerators, the result is the same for sparse weights, so they aren't encoded.
    const bool has_sparse_weights = units.prefers_accelerator && !encode_pruned_weights(*this).empty();
    return has_sparse_weights ? SupportedUnits{} : units;
  }
  const target_hardware hardware = get_target_hardware(target_of(*this));
  if (hardware.matrix_extension == sme2_extension && supports_transposed_sme_kernel(*this))
    return {.unit_mask = SupportedUnits::SME, .prefers_accelerator = true};
  const uint32_t id = choose_transposed_kernel(TargetUnit::Default);     // the best kernel that doesn't need SME
  if (id == KERNEL_CONV_TRANS_VECTOR && hardware.vxa_generation > 0)
    return {.unit_mask = SupportedUnits::VXA, .prefers_accelerator = true};
  return find_conv_kernel(id).units;
}

// Chooses the kernel, and adds the scratch tensor that it needs.
int conv::finalize_kernel(TargetUnit unit) {
  // If most weights are 0, the graph contains only the others, encoded for the sparse kernel.
  const std::vector<std::byte> encoded_weights = encode_pruned_weights(*this);
  if (!encoded_weights.empty()) {
    const auto& dense = static_cast<const TensorConstant&>(*input("weights"));
    const std::string name = "velt_conv_sparse_opaque(" + dense.name() + ", for=" + output("output")->name() + ")";
    set_input("weights", owner->add_tensor(make_encoded_constant(dense, name, encoded_weights)));
    kernel_id_ = KERNEL_CONV_SPARSE_NEON_DYNAMIC;
    return 0;
  }
  kernel_id_ = transposed ? choose_transposed_kernel(unit) : choose_forward_kernel(unit);
  const uint64_t bytes = required_scratch_of(*this).scratch_tensor_bytes;
  if (bytes > uint64_t(INT64_MAX)) {
    reject(*this, error, "the convolution is too large");
    return -1;
  }
  create_or_resize_scratch(*this, int64_t(bytes));
  return 0;
}

uint64_t conv::get_scratch_size(TargetUnit) const { return required_scratch_of(*this).shared_buffer_bytes; }

weight_format conv::kernel_weight_format() const {
  const auto choose_format = find_conv_kernel(kernel_id_).choose_weight_format;
  return choose_format ? choose_format(*this) : weight_format::none;
}

// Writes the call of the chosen kernel to the serialized graph. `write_record` adds the kernel's parameters. Operands
// whose names end in "?" are optional. Returns 0, or logs an error and returns -1.
int conv::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) {
  const auto write_record = find_conv_kernel(kernel_id_).write_record;
  if (!write_record) {
    reject(*this, error, "Failed to determine convolution kernel");
    return -1;
  }
  IR::gen::Operation call = make_kernel_call(*this, ir_tensors, kernel_id_, {"output", "scratch?"},
                                             {"input", "weights", "bias?", "custom_lut?"});
  call.scratch_size = get_scratch_size(unit);
  write_record(*this, call);
  builder.add_operation(std::move(call));
  return 0;
}

}  // namespace velt::graph_compiler::op
