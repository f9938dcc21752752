// The compiler's table of convolution kernels that only devices have: their records, packed weights and scratch memory.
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

conv_sme2_params make_sme_record(const conv& op) {
  auto record = make_window_record<conv_sme2_params>(op);
  record.pad_type = op.pad_type;
  record.repack_format = static_cast<uint32_t>(op.repack_format());
  write_activation(record, op);
  return record;
}

conv_transpose_matrix_params make_transposed_record(const conv& op) {
  auto record = make_window_record<conv_transpose_matrix_params>(op);
  if (!record.compute_type) record.compute_type = op.output("output")->data_type;
  return record;
}

conv_kernelpool_params make_kernelpool_record(const conv& op) {
  return conv_kernelpool_make_params(op.kernel_id(), op.make_layer_parameters(), op.settings(),
                                     uint64_t(op.input("input")->shape[0]));
}

// --- Weights ------------------------------------------------------------------------------------------------------

template <weight_format (*Choose)(const conv_layer_parameters&)> weight_format choose_format_by(const conv& op) {
  return Choose(op.make_layer_parameters());
}
weight_format kernelpool_weight_format(const conv& op) { return conv_kernelpool_repack_format(op.kernel_id()); }

// --- Memory -------------------------------------------------------------------------------------------------------

// Returns the scratch memory for all processor clusters that compute the layer, `bytes` for each one.
conv_memory memory_for_all_clusters(uint64_t bytes, const conv_settings& settings) {
  const uint64_t clusters = settings.single_thread ? 1 : get_target_hardware(settings.target).performance_clusters;
  return {.tensor_bytes = saturating_product({bytes, std::max<uint64_t>(1, clusters)})};
}

conv_memory vxa_memory(const conv& op) {
  const conv_settings settings = op.settings();
  return memory_for_all_clusters(conv_a1_scratch_size(settings.target, op.make_layer_parameters(),
                                                      settings.to_filter_parameters(), settings.has_constant_weights),
                                 settings);
}

conv_memory sme_memory(const conv& op) {
  const conv_layer_parameters layer = op.make_layer_parameters();
  const conv_settings settings = op.settings();
  const uint64_t weights =
      settings.has_constant_weights ? 0 : repacked_weight_bytes(conv2d_params_repack_format(layer), layer);
  return memory_for_all_clusters(saturating_sum({conv2d_params_scratch_size(layer), weights}), settings);
}

conv_memory dynamic_memory_size(const conv&) { return {.tensor_bytes = 1}; }

conv_memory matrix_register_memory(const conv& op) {
  const uint64_t element = element_bytes(op.output("output")->data_type), lanes = 64 / element,
                 bytes = lanes * lanes * element;
  return {.tensor_bytes = bytes, .shared_bytes = bytes};
}

// Returns the scratch memory for a matrix product: as for a 3D convolution of volumes with a single slice.
template <product_back_end BackEnd> conv_memory gemm_memory(const conv& op) {
  const auto as_volume = [](const Tensor& image) {
    view volume;
    volume.rank = 5;
    volume.data_type = image.data_type;
    const int64_t rows = image.rank() == 4 ? image.shape[2] : 1,
                  sizes[] = {image.shape[0], image.shape[1], 1, rows, image.shape.back()};
    std::ranges::transform(sizes, volume.size, [](int64_t size) { return size_t(size); });
    return volume;
  };
  view weights;
  weights.data_type = op.input("weights")->data_type;
  velt_graph_conv3d_params record{};
  const uint64_t window[] = {1, uint64_t(op.window[0]), uint64_t(op.window[1])};
  std::ranges::copy(window, record.window);
  record.groups = uint64_t(op.groups);
  return {.tensor_bytes = conv_3d_scratch_bytes(record, true, BackEnd, target_of(op), as_volume(*op.input("input")),
                                                weights, as_volume(*op.output("output")))
                              .value_or(~uint64_t{0})};
}

conv_memory kernelpool_memory(const conv& op) { return {.shared_bytes = conv_kernelpool_scratch_size(op.kernel_id())}; }

// --- The table ----------------------------------------------------------------------------------------------------

constexpr SupportedUnits vxa_units{SupportedUnits::VXA, true},
    vxa_or_sme_units{SupportedUnits::VXA | SupportedUnits::SME, true};
constexpr auto write_compact = write_record<make_compact_record>;
constexpr auto write_sme = write_record<make_sme_record>;
constexpr auto write_transposed = write_record<make_transposed_record>;
constexpr auto write_kernelpool = write_record<make_kernelpool_record, 64>;
constexpr auto vxa_weight_format = choose_format_by<conv_a1_weight_repack_format>;
constexpr auto sme_weight_format = choose_format_by<conv2d_params_repack_format>;

constexpr conv_kernel make_device_kernel(uint32_t id, decltype(conv_kernel::write_record) write_record,
                                         decltype(conv_kernel::choose_weight_format) choose_weight_format,
                                         decltype(conv_kernel::required_memory) required_memory,
                                         SupportedUnits units = {}) {
  return {id, id, write_record, choose_weight_format, required_memory, units};
}

constexpr conv_kernel rows[] = {
    make_device_kernel(KERNEL_CONV_VXA_SPECIAL, write_compact, choose_format_by<conv_special_weight_format>, nullptr,
                       vxa_units),
    make_device_kernel(KERNEL_CONV_VXA, write_compact, vxa_weight_format, vxa_memory, vxa_units),
    make_device_kernel(KERNEL_CONV_VXA_DYNAMIC, write_record<make_dynamic_record>, vxa_weight_format, nullptr,
                       vxa_units),
    make_device_kernel(KERNEL_CONV_SME2, write_sme, sme_weight_format, sme_memory, vxa_or_sme_units),
    make_device_kernel(KERNEL_CONV_SME2_DYNAMIC, write_sme, sme_weight_format, dynamic_memory_size, vxa_or_sme_units),
    make_device_kernel(KERNEL_CONV_TRANS_2D_NEON, write_transposed, nullptr, gemm_memory<product_back_end::neon>),
    make_device_kernel(KERNEL_CONV_TRANS_2D_VXA1, write_transposed, nullptr, gemm_memory<product_back_end::vxa1>,
                       vxa_units),
    make_device_kernel(KERNEL_CONV_TRANS_2D_VXA2, write_transposed, nullptr, gemm_memory<product_back_end::vxa2>,
                       vxa_units),
    make_device_kernel(KERNEL_CONV_TRANS_2D_VXA3, write_transposed, nullptr, gemm_memory<product_back_end::vxa3>,
                       vxa_units),
    make_device_kernel(KERNEL_CONV_TRANS_1D_FP32_FP32_ACCUM_SME2_0, write_sme, nullptr, matrix_register_memory),
    make_device_kernel(KERNEL_CONV_TRANS_2D_FP32_FP32_ACCUM_SME2_0, write_sme, nullptr, matrix_register_memory),
    {first_network_kernel, first_network_kernel + network_ids_per_generation - 1, write_kernelpool,
     kernelpool_weight_format, kernelpool_memory},
    {first_network_kernel + network_ids_per_generation, first_network_kernel + 4 * network_ids_per_generation - 1,
     write_kernelpool, kernelpool_weight_format, kernelpool_memory, vxa_units},
};

}  // namespace

const std::span<const conv_kernel> device_conv_kernels = rows;

}  // namespace velt::graph_compiler::op
