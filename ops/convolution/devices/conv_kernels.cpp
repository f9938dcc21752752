// The kernels that only devices have. The compiler chooses them, packs their weights and plans their memory.
#include "ops/convolution/conv_kernels.h"

#include "foundation/element.h"
#include "foundation/target.h"
#include "graph/compiler/rewrite.h"
#include "ops/convolution/devices/matrix_extension.h"
#include "ops/convolution/devices/vxa.h"
#include "ops/convolution/devices/network_kernels.h"
#include "ops/convolution/devices/records.h"
#include "ops/convolution/volumes/volume.h"

#include <algorithm>

namespace velt::graph_compiler::op {
namespace {

// --- Records ------------------------------------------------------------------------------------------------------

conv_sme2_params make_extension_record(const conv& op) {
  auto record = begin_record<conv_sme2_params>(op);
  record.pad_type = op.pad_type;
  record.repack_format = static_cast<uint32_t>(op.repack_format());
  write_activation(record, op);
  return record;
}

conv_transpose_matrix_params make_transposed_record(const conv& op) {
  auto record = begin_record<conv_transpose_matrix_params>(op);
  if (!record.compute_type) record.compute_type = op.output("output")->data_type;
  return record;
}

conv_kernelpool_params make_network_record(const conv& op) {
  return conv_kernelpool_make_params(op.kernel_id(), op.make_layer_parameters(), op.choice(),
                                     uint64_t(op.input("input")->shape[0]));
}

// --- Weights ------------------------------------------------------------------------------------------------------

template <weight_format (*Choose)(const conv_layer_parameters&)> weight_format weights_by(const conv& op) {
  return Choose(op.make_layer_parameters());
}
weight_format network_weights(const conv& op) { return conv_kernelpool_repack_format(op.kernel_id()); }

// --- Memory -------------------------------------------------------------------------------------------------------

// Every cluster of processors has a part.
conv_memory for_each_cluster(uint64_t bytes, const conv_choice& given) {
  const uint64_t clusters = given.single_thread ? 1 : get_target_hardware(given.target).performance_clusters;
  return {.own = capped_product({bytes, std::max<uint64_t>(1, clusters)})};
}

conv_memory unit_memory(const conv& op) {
  const conv_choice given = op.choice();
  return for_each_cluster(conv_a1_scratch_size(given.target, op.make_layer_parameters(), given.parameters(),
                                               given.constant_weights),
                          given);
}

conv_memory extension_memory(const conv& op) {
  const conv_layer_parameters layer = op.make_layer_parameters();
  const conv_choice given = op.choice();
  const uint64_t weights =
      given.constant_weights ? 0 : repacked_weight_bytes(conv2d_params_repack_format(layer), layer);
  return for_each_cluster(capped_sum({conv2d_params_scratch_size(layer), weights}), given);
}

conv_memory memory_at_run_time(const conv&) { return {.own = 1}; }

conv_memory matrix_register(const conv& op) {
  const uint64_t element = element_bytes(op.output("output")->data_type), lanes = 64 / element,
                 bytes = lanes * lanes * element;
  return {.own = bytes, .shared = bytes};
}

// Products of matrices lay out what they make as those of volumes do that are one slice deep.
template <product_back_end BackEnd> conv_memory product_memory(const conv& op) {
  const auto slice_of = [](const Tensor& image) {
    view slice;
    slice.rank = 5;
    slice.data_type = image.data_type;
    const int64_t rows = image.rank() == 4 ? image.shape[2] : 1,
                  sizes[] = {image.shape[0], image.shape[1], 1, rows, image.shape.back()};
    std::ranges::transform(sizes, slice.size, [](int64_t size) { return size_t(size); });
    return slice;
  };
  view weights;
  weights.data_type = op.input("weights")->data_type;
  velt_graph_conv3d_params record{};
  const uint64_t window[] = {1, uint64_t(op.window[0]), uint64_t(op.window[1])};
  std::ranges::copy(window, record.window);
  record.groups = uint64_t(op.groups);
  return {.own = volume_scratch_bytes(record, true, BackEnd, target_of(op), slice_of(*op.input("input")), weights,
                                      slice_of(*op.output("output"))).value_or(~uint64_t{0})};
}

conv_memory network_memory(const conv& op) { return {.shared = conv_kernelpool_scratch_size(op.kernel_id())}; }

// --- The table ----------------------------------------------------------------------------------------------------

constexpr SupportedUnits unit{SupportedUnits::VXA, true},
    unit_or_extension{SupportedUnits::VXA | SupportedUnits::SME, true};
constexpr auto compact = write_record<make_compact_record>;
constexpr auto extension = write_record<make_extension_record>;
constexpr auto transposed = write_record<make_transposed_record>;
constexpr auto network = write_record<make_network_record, 64>;
constexpr auto unit_weights = weights_by<conv_a1_weight_repack_format>;
constexpr auto extension_weights = weights_by<conv2d_params_repack_format>;

constexpr conv_kernel row(uint32_t id, decltype(conv_kernel::write_record) write,
                          decltype(conv_kernel::weights) weights, decltype(conv_kernel::memory) memory,
                          SupportedUnits units = {}) {
  return {id, id, write, weights, memory, units};
}

constexpr conv_kernel rows[] = {
    row(KERNEL_CONV_VXA_SPECIAL, compact, weights_by<conv_special_weight_format>, nullptr, unit),
    row(KERNEL_CONV_VXA, compact, unit_weights, unit_memory, unit),
    row(KERNEL_CONV_VXA_DYNAMIC, write_record<make_dynamic_record>, unit_weights, nullptr, unit),
    row(KERNEL_CONV_SME2, extension, extension_weights, extension_memory, unit_or_extension),
    row(KERNEL_CONV_SME2_DYNAMIC, extension, extension_weights, memory_at_run_time, unit_or_extension),
    row(KERNEL_CONV_TRANS_2D_NEON, transposed, nullptr, product_memory<product_back_end::neon>),
    row(KERNEL_CONV_TRANS_2D_VXA1, transposed, nullptr, product_memory<product_back_end::vxa1>, unit),
    row(KERNEL_CONV_TRANS_2D_VXA2, transposed, nullptr, product_memory<product_back_end::vxa2>, unit),
    row(KERNEL_CONV_TRANS_2D_VXA3, transposed, nullptr, product_memory<product_back_end::vxa3>, unit),
    row(KERNEL_CONV_TRANS_1D_FP32_FP32_ACCUM_SME2_0, extension, nullptr, matrix_register),
    row(KERNEL_CONV_TRANS_2D_FP32_FP32_ACCUM_SME2_0, extension, nullptr, matrix_register),
    {first_network_kernel, first_network_kernel + network_ids - 1, network, network_weights, network_memory},
    {first_network_kernel + network_ids, first_network_kernel + 4 * network_ids - 1, network, network_weights,
     network_memory, unit},
};

}  // namespace

const std::span<const conv_kernel> kernels_of_devices = rows;

}  // namespace velt::graph_compiler::op
