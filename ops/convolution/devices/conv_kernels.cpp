// The compiler's table of convolution kernels that only devices have: their serialized parameters, packed weights and
// scratch memory.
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
  auto params = make_window_record<conv_sme2_params>(op);
  params.pad_type = op.pad_type;
  params.repack_format = static_cast<uint32_t>(op.repack_format());
  write_activation(params, op);
  return params;
}

conv_transpose_matrix_params make_transposed_record(const conv& op) {
  auto params = make_window_record<conv_transpose_matrix_params>(op);
  if (!params.compute_type) params.compute_type = op.output("output")->data_type;
  return params;
}

conv_kernelpool_params make_network_kernel_record(const conv& op) {
  return conv_kernelpool_make_params(op.kernel_id(), op.make_layer_parameters(), op.settings(),
                                     uint64_t(op.input("input")->shape[0]));
}

// --- Weights ------------------------------------------------------------------------------------------------------

template <weight_format (*ChooseFormat)(const conv_layer_parameters&)> weight_format choose_format_by(const conv& op) {
  return ChooseFormat(op.make_layer_parameters());
}
weight_format network_kernel_weight_format(const conv& op) { return conv_kernelpool_repack_format(op.kernel_id()); }

// --- Memory -------------------------------------------------------------------------------------------------------

// Returns the scratch memory for all processor clusters that compute the layer, `bytes_per_cluster` for each one.
scratch_requirements scratch_for_all_clusters(uint64_t bytes_per_cluster, const conv_settings& settings) {
  const uint64_t clusters = settings.single_thread ? 1 : get_target_hardware(settings.target).performance_clusters;
  return {.scratch_tensor_bytes = saturating_product({bytes_per_cluster, std::max<uint64_t>(1, clusters)})};
}

scratch_requirements vxa_scratch(const conv& op) {
  const conv_settings settings = op.settings();
  return scratch_for_all_clusters(conv_a1_scratch_size(settings.target, op.make_layer_parameters(),
                                                       settings.to_filter_parameters(), settings.has_constant_weights),
                                  settings);
}

scratch_requirements sme_scratch(const conv& op) {
  const conv_layer_parameters layer = op.make_layer_parameters();
  const conv_settings settings = op.settings();
  const uint64_t weight_bytes =
      settings.has_constant_weights ? 0 : repacked_weight_bytes(conv2d_params_repack_format(layer), layer);
  return scratch_for_all_clusters(saturating_sum({conv2d_params_scratch_size(layer), weight_bytes}), settings);
}

scratch_requirements scratch_tensor_of_unknown_size(const conv&) { return {.scratch_tensor_bytes = 1}; }

scratch_requirements matrix_register_scratch(const conv& op) {
  const uint64_t element_size = element_bytes(op.output("output")->data_type), lanes = 64 / element_size,
                 bytes = lanes * lanes * element_size;
  return {.scratch_tensor_bytes = bytes, .shared_buffer_bytes = bytes};
}

// Returns the scratch memory of a convolution that is computed as a matrix product. It is that of a 3D convolution of
// volumes with a single slice.
template <product_back_end BackEnd> scratch_requirements gemm_scratch(const conv& op) {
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
  velt_graph_conv3d_params params{};
  const uint64_t window[] = {1, uint64_t(op.window[0]), uint64_t(op.window[1])};
  std::ranges::copy(window, params.window);
  params.groups = uint64_t(op.groups);
  return {.scratch_tensor_bytes =
              conv_3d_scratch_bytes(params, true, BackEnd, target_of(op), as_volume(*op.input("input")), weights,
                                    as_volume(*op.output("output")))
                  .value_or(~uint64_t{0})};
}

scratch_requirements network_kernel_scratch(const conv& op) {
  return {.shared_buffer_bytes = conv_kernelpool_scratch_size(op.kernel_id())};
}

// --- The table ----------------------------------------------------------------------------------------------------

constexpr SupportedUnits vxa_units{SupportedUnits::VXA, true},
    vxa_or_sme_units{SupportedUnits::VXA | SupportedUnits::SME, true};
constexpr auto write_compact_record = write_record<make_compact_record>;
constexpr auto write_sme_record = write_record<make_sme_record>;
constexpr auto write_transposed_record = write_record<make_transposed_record>;
constexpr auto write_network_kernel_record = write_record<make_network_kernel_record, 64>;
constexpr auto vxa_weight_format = choose_format_by<conv_a1_weight_repack_format>;
constexpr auto sme_weight_format = choose_format_by<conv2d_params_repack_format>;

constexpr conv_kernel make_device_kernel(uint32_t id, decltype(conv_kernel::write_record) write_record,
                                         decltype(conv_kernel::choose_weight_format) choose_weight_format,
                                         decltype(conv_kernel::required_scratch) required_scratch,
                                         SupportedUnits units = {}) {
  return {id, id, write_record, choose_weight_format, required_scratch, units};
}

constexpr conv_kernel device_kernel_table[] = {
    make_device_kernel(KERNEL_CONV_VXA_SPECIAL, write_compact_record, choose_format_by<conv_special_weight_format>,
                       nullptr, vxa_units),
    make_device_kernel(KERNEL_CONV_VXA, write_compact_record, vxa_weight_format, vxa_scratch, vxa_units),
    make_device_kernel(KERNEL_CONV_VXA_DYNAMIC, write_record<make_dynamic_record>, vxa_weight_format, nullptr,
                       vxa_units),
    make_device_kernel(KERNEL_CONV_SME2, write_sme_record, sme_weight_format, sme_scratch, vxa_or_sme_units),
    make_device_kernel(KERNEL_CONV_SME2_DYNAMIC, write_sme_record, sme_weight_format, scratch_tensor_of_unknown_size,
                       vxa_or_sme_units),
    make_device_kernel(KERNEL_CONV_TRANS_2D_NEON, write_transposed_record, nullptr,
                       gemm_scratch<product_back_end::neon>),
    make_device_kernel(KERNEL_CONV_TRANS_2D_VXA1, write_transposed_record, nullptr,
                       gemm_scratch<product_back_end::vxa1>, vxa_units),
    make_device_kernel(KERNEL_CONV_TRANS_2D_VXA2, write_transposed_record, nullptr,
                       gemm_scratch<product_back_end::vxa2>, vxa_units),
    make_device_kernel(KERNEL_CONV_TRANS_2D_VXA3, write_transposed_record, nullptr,
                       gemm_scratch<product_back_end::vxa3>, vxa_units),
    make_device_kernel(KERNEL_CONV_TRANS_1D_FP32_FP32_ACCUM_SME2_0, write_sme_record, nullptr, matrix_register_scratch),
    make_device_kernel(KERNEL_CONV_TRANS_2D_FP32_FP32_ACCUM_SME2_0, write_sme_record, nullptr, matrix_register_scratch),
    {first_network_kernel_id, first_network_kernel_id + network_ids_per_generation - 1, write_network_kernel_record,
     network_kernel_weight_format, network_kernel_scratch},
    {first_network_kernel_id + network_ids_per_generation, first_network_kernel_id + 4 * network_ids_per_generation - 1,
     write_network_kernel_record, network_kernel_weight_format, network_kernel_scratch, vxa_units},
};

}  // namespace

const std::span<const conv_kernel> device_conv_kernels = device_kernel_table;

}  // namespace velt::graph_compiler::op
