// The kernels that run here, and what all records have in common.
#include "ops/convolution/conv_kernels.h"

#include "foundation/layout.h"
#include "foundation/target.h"
#include "graph/compiler/rewrite.h"
#include "kernels/convolution/convolution.h"
#include "ops/convolution/general_engine.h"
#include "ops/convolution/pruned_weights.h"

namespace velt::graph_compiler::op {

bool runs_here(const conv& op) { return get_target_hardware(target_of(op)).host; }

compact_convolution_params make_compact_record(const conv& op) {
  const conv_choice given = op.choice();
  compact_convolution_params record{};
  write_choice(record, given);
  record.layer = pack_conv_layer_parameters(op.make_layer_parameters());
  record.is_complete = 1;
  if (given.constant_weights) return record;
  const weight_format format = op.format_of_weights();
  record.layer.w_desc.layout = layout_of_weights(format);
  record.repack_format = static_cast<uint32_t>(format);
  return record;
}

conv_dynamic_params make_dynamic_record(const conv& op) {
  const conv_layer_parameters layer = op.make_layer_parameters();
  auto record = begin_record<conv_dynamic_params>(op, true);
  record.pad_type = op.pad_type;
  record.weights_type = layer.w_desc.data_type;
  record.weights_layout = layer.w_desc.layout;
  record.bias_type = layer.bias.data_type;
  record.inputs = layer.groups * layer.w_desc.size[2];
  record.outputs = layer.w_desc.size[3];
  record.width_excess = uint64_t(op.end_excess[2] + op.end_excess[3]);
  record.height_excess = uint64_t(op.end_excess[0] + op.end_excess[1]);
  return record;
}

namespace {

conv_version_2_params make_general_record(const conv& op) {
  const conv_layer_parameters layer = op.make_layer_parameters();
  const conv_choice given = op.choice();
  filter_parameters parameters = given.parameters();
  if (layer.w_desc.layout == panels_of_32) parameters.flags |= VELTFlagsUseClientPtr;
  conv_version_2_params record = plan_general_engine(layer, parameters, given.has_bias, given.target);
  write_choice(record.given, given);
  record.given.is_complete = 1;
  return record;
}

conv_transpose_vector_params make_row_record(const conv& op) {
  conv_transpose_vector_params record{};
  write_choice(record, op.choice());
  record.layer = pack_conv_layer_parameters(op.describe_own_layer());
  record.layer.w_desc.layout = VELTDataLayoutConvolutionWeightsIOHW;
  return record;
}

// --- Weights and memory -------------------------------------------------------------------------------------------

// Panels of floats take twice as many bytes, which no small graph wants. But a single thread may add terms of floats in
// an order of its own.
bool keeps_halves(const conv& op) {
  const Tensor& weights = *op.input("weights");
  return op.owner->options()->wants_small_graph() && runs_here(op) && weights.is_constant() &&
         weights.data_type == VELTDataTypeFloat16 &&
         (!is_single_threaded(op) || op.input("input")->data_type == VELTDataTypeFloat16);
}

weight_format floats(const conv& op) {
  return op.input("weights")->data_type == VELTDataTypeFloat32 ? weight_format::none : weight_format::fp32_dense;
}
// A layer with groups takes its weights as they are.
weight_format panels(const conv& op) {
  const filter_parameters parameters = op.choice().parameters();
  if (op.groups > 1 || keeps_halves(op)) return weight_format::none;
  const conv_layer_parameters layer = op.make_layer_parameters();
  if (const bool is_known = count_elements(layer.i_desc) && count_elements(layer.o_desc);
      is_known && runs_here(op) && sees_few_elements({.inputs = layer.w_desc.size[2],
                                                      .outputs = layer.w_desc.size[3],
                                                      .rows = rows_of(layer),
                                                      .columns = columns_of(layer)}))
    return floats(op);
  return has_half_engine(target_of(op), layer, &parameters) ? weight_format::fp16_block32
                                                            : weight_format::fp32_block32;
}

// Devices that have the same kernels give them what they ask for.
conv_memory general_memory(const conv& op) {
  return {.own = runs_here(op) ? 0 : make_general_record(op).scratch_bytes};
}
conv_memory winograd_memory(const conv& op) {
  return {.shared = runs_here(op) ? 0 : winograd_scratch_size(target_of(op), op.make_layer_parameters())};
}
conv_memory dynamic_memory(const conv&) { return {.shared = 1}; }

constexpr conv_kernel row(uint32_t id, decltype(conv_kernel::write_record) write,
                          decltype(conv_kernel::weights) weights = nullptr,
                          decltype(conv_kernel::memory) memory = nullptr) {
  return {id, id, write, weights, memory};
}

constexpr conv_kernel rows[] = {
    // Any layer, of known sizes and of others
    row(KERNEL_CONV_VERSION_2, write_record<make_general_record, 64>, panels, general_memory),
    row(KERNEL_CONV_VERSION_2_DYNAMIC, write_record<make_dynamic_record>, panels, dynamic_memory),
    // 3 x 3 with many channels; one channel to one
    row(KERNEL_CONV_WINOGRAD, write_record<make_compact_record>, nullptr, winograd_memory),
    row(KERNEL_CONV_SPECIAL, write_record<make_compact_record>, floats),
    // Weights that are mostly zero
    row(KERNEL_CONV_SPARSE_NEON_DYNAMIC, write_record<make_pruned_record>),
    // Transposed rows with wide windows
    row(KERNEL_CONV_TRANS_VECTOR, write_record<make_row_record>),
};

}  // namespace

const std::span<const conv_kernel> kernels_of_this_machine = rows;

const conv_kernel& find_conv_kernel(uint32_t id) {
  static constexpr conv_kernel none{};
  for (const std::span<const conv_kernel> all : {kernels_of_this_machine, kernels_of_devices})
    for (const conv_kernel& kernel : all)
      if (id >= kernel.first && id <= kernel.last) return kernel;
  return none;
}

}  // namespace velt::graph_compiler::op
