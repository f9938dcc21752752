// The compiler's table of convolution kernels for the host, and the serialized parameters that host and device kernels
// share.
#include "ops/convolution/conv_kernels.h"

#include "foundation/layout.h"
#include "foundation/target.h"
#include "graph/compiler/rewrite.h"
#include "kernels/convolution/convolution.h"
#include "ops/convolution/general_engine.h"
#include "ops/convolution/pruned_weights.h"

namespace velt::graph_compiler::op {

bool targets_host(const conv& op) { return get_target_hardware(target_of(op)).is_host; }

compact_convolution_params make_compact_record(const conv& op) {
  const conv_settings settings = op.settings();
  compact_convolution_params params{};
  write_settings(params, settings);
  params.layer = pack_conv_layer_parameters(op.make_layer_parameters());
  params.is_complete = 1;
  if (settings.has_constant_weights) return params;
  const weight_format format = op.kernel_weight_format();
  params.layer.w_desc.layout = weights_layout(format);
  params.repack_format = static_cast<uint32_t>(format);
  return params;
}

// Returns the serialized parameters of a kernel for dynamic sizes.
conv_dynamic_params make_dynamic_record(const conv& op) {
  const conv_layer_parameters layer = op.make_layer_parameters();
  auto params = make_window_record<conv_dynamic_params>(op);
  write_pads(params, op.pads);           // the symmetric padding that kernels need
  // The output doesn't cover the part of this padding that isn't in the model.
  const auto [excess_top, excess_bottom, excess_left, excess_right] = op.excess_end_pads;
  params.width_excess = uint64_t(excess_left + excess_right);
  params.height_excess = uint64_t(excess_top + excess_bottom);
  params.pad_type = op.pad_type;
  params.weights_type = layer.w_desc.data_type;
  params.weights_layout = layer.w_desc.layout;
  params.bias_type = layer.bias.data_type;
  params.inputs = layer.groups * layer.w_desc.size[2];
  params.outputs = layer.w_desc.size[3];
  return params;
}

namespace {

conv_version_2_params make_general_engine_record(const conv& op) {
  const conv_layer_parameters layer = op.make_layer_parameters();
  const conv_settings settings = op.settings();
  filter_parameters parameters = settings.to_filter_parameters();
  if (layer.w_desc.layout == panels_of_32) parameters.flags |= VELTFlagsUseClientPtr;
  conv_version_2_params params = plan_general_engine(layer, parameters, settings.has_bias, settings.target);
  write_settings(params.given, settings);
  params.given.is_complete = 1;
  return params;
}

conv_transpose_vector_params make_transposed_row_record(const conv& op) {
  conv_transpose_vector_params params{};
  write_settings(params, op.settings());
  params.layer = pack_conv_layer_parameters(op.make_model_layer());
  // The layer has a stride of 1 if there is a single output column, but several input columns may contribute to it.
  params.layer.x_stride = static_cast<uint32_t>(op.strides[1]);
  params.layer.w_desc.layout = VELTDataLayoutConvolutionWeightsIOHW;
  return params;
}

// --- Weights and memory -------------------------------------------------------------------------------------------

// Whether to store fp16 weights unpacked, to keep the graph small. Packing would convert the weights to fp32 and double
// their size.
bool keeps_fp16_weights(const conv& op) {
  const Tensor& weights = *op.input("weights");
  const bool has_fp16_constants = weights.is_constant() && weights.data_type == VELTDataTypeFloat16;
  if (!has_fp16_constants || !op.owner->options()->wants_small_graph() || !targets_host(op)) return false;
  // Some single-threaded layers with fp32 images have a dedicated kernel with its own order of additions. It requires
  // fp32 weights.
  const bool may_need_fp32_weights =
      has_single_thread_option(op) && op.input("input")->data_type != VELTDataTypeFloat16;
  return !may_need_fp32_weights;
}

weight_format choose_fp32_format(const conv& op) {
  return op.input("weights")->data_type == VELTDataTypeFloat32 ? weight_format::none : weight_format::fp32_dense;
}
// Whether the operation has static sizes with which the host's kernels are faster if the weights are unpacked.
bool is_faster_with_unpacked_weights(const conv& op, const conv_layer_parameters& layer) {
  const bool has_static_sizes = static_element_count(layer.i_desc) != 0 && static_element_count(layer.o_desc) != 0;
  if (!has_static_sizes || !targets_host(op)) return false;
  return prefers_unpacked_weights({.input_channels = layer.w_desc.size[2],
                                   .output_channels = layer.w_desc.size[3],
                                   .y_axis = make_y_axis(layer),
                                   .x_axis = make_x_axis(layer)});
}

// Returns the format in which constant weights are packed, or `none` if they stay as they are. Weights with groups are
// never packed.
weight_format choose_panel_format(const conv& op) {
  if (op.groups > 1 || keeps_fp16_weights(op)) return weight_format::none;
  const conv_layer_parameters layer = op.make_layer_parameters();
  if (is_faster_with_unpacked_weights(op, layer)) return choose_fp32_format(op);
  const filter_parameters parameters = op.settings().to_filter_parameters();
  return has_fp16_engine(target_of(op), layer, &parameters) ? weight_format::fp16_block32
                                                            : weight_format::fp32_block32;
}

// Return the scratch memory of the general convolution algorithm and of Winograd's. It is 0 for the host, whose kernels
// allocate their scratch memory themselves.
scratch_requirements general_engine_scratch(const conv& op) {
  if (targets_host(op)) return {};
  return {.scratch_tensor_bytes = make_general_engine_record(op).scratch_bytes};
}
scratch_requirements winograd_scratch(const conv& op) {
  if (targets_host(op)) return {};
  return {.shared_buffer_bytes = winograd_scratch_size(target_of(op), op.make_layer_parameters())};
}
scratch_requirements shared_scratch_of_unknown_size(const conv&) { return {.shared_buffer_bytes = 1}; }

constexpr conv_kernel host_kernel_table[] = {
    // Any layer with static sizes
    {.first_id = KERNEL_CONV_VERSION_2,
     .write_record = write_record<make_general_engine_record, 64>,
     .choose_weight_format = choose_panel_format,
     .required_scratch = general_engine_scratch},
    // Any layer with dynamic sizes
    {.first_id = KERNEL_CONV_VERSION_2_DYNAMIC,
     .write_record = write_record<make_dynamic_record>,
     .choose_weight_format = choose_panel_format,
     .required_scratch = shared_scratch_of_unknown_size},
    // 3 x 3 windows and many channels
    {.first_id = KERNEL_CONV_WINOGRAD,
     .write_record = write_record<make_compact_record>,
     .required_scratch = winograd_scratch},
    // One input and one output channel
    {.first_id = KERNEL_CONV_SPECIAL,
     .write_record = write_record<make_compact_record>,
     .choose_weight_format = choose_fp32_format},
    // Constant weights that are mostly zeros
    {.first_id = KERNEL_CONV_SPARSE_NEON_DYNAMIC, .write_record = write_record<make_pruned_record>},
    // Transposed convolutions of 1D images with wide windows
    {.first_id = KERNEL_CONV_TRANS_VECTOR, .write_record = write_record<make_transposed_row_record>},
};

}  // namespace

const std::span<const conv_kernel> host_conv_kernels = host_kernel_table;

const conv_kernel& find_conv_kernel(uint32_t id) {
  static constexpr conv_kernel empty_row{};
  for (const std::span<const conv_kernel> kernels : {host_conv_kernels, device_conv_kernels})
    for (const conv_kernel& kernel : kernels)
      if (id >= kernel.first_id && id <= kernel.last_id) return kernel;
  return empty_row;
}

}  // namespace velt::graph_compiler::op
