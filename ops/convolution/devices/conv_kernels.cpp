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
  const uint64_t bytes = conv_a1_scratch_size(settings.target, op.make_layer_parameters(),
                                              settings.to_filter_parameters(), settings.has_constant_weights);
  return scratch_for_all_clusters(bytes, settings);
}

scratch_requirements sme_scratch(const conv& op) {
  const conv_layer_parameters layer = op.make_layer_parameters();
  const conv_settings settings = op.settings();
  const uint64_t weight_bytes =
      settings.has_constant_weights ? 0 : repacked_weight_bytes(conv2d_params_repack_format(layer), layer);
  return scratch_for_all_clusters(saturating_sum({conv2d_params_scratch_size(layer), weight_bytes}), settings);
}

scratch_requirements scratch_tensor_of_unknown_size(const conv&) { return {.scratch_tensor_bytes = 1}; }

// Returns the scratch memory for one of SME's matrix registers, which has as many rows as a vector register has lanes.
scratch_requirements matrix_register_scratch(const conv& op) {
  constexpr uint64_t vector_register_bytes = 64;
  const uint64_t element_size = element_bytes(op.output("output")->data_type),
                 lanes = vector_register_bytes / element_size, bytes = lanes * lanes * element_size;
  return {.scratch_tensor_bytes = bytes, .shared_buffer_bytes = bytes};
}

// Returns the image as a volume with a single slice, without data.
view make_volume_view(const Tensor& image) {
  view volume;
  volume.rank = 5;
  volume.data_type = image.data_type;
  const int64_t rows = image.rank() == 4 ? image.shape[2] : 1, columns = image.shape.back();
  const int64_t sizes[] = {image.shape[0], image.shape[1], 1, rows, columns};
  std::ranges::transform(sizes, volume.size, [](int64_t size) { return size_t(size); });
  return volume;
}

// Returns the scratch memory of a transposed convolution that is computed as a matrix product. It is that of a 3D
// convolution of volumes with a single slice. If the size overflows, returns UINT64_MAX, and the compiler rejects the
// operation.
template <product_back_end BackEnd> scratch_requirements gemm_scratch(const conv& op) {
  view weights;
  weights.data_type = op.input("weights")->data_type;
  velt_graph_conv3d_params params{};
  params.window[0] = 1;
  params.window[1] = uint64_t(op.window[0]);
  params.window[2] = uint64_t(op.window[1]);
  params.groups = uint64_t(op.groups);
  constexpr bool is_transposed = true;
  const std::optional<uint64_t> bytes =
      conv_3d_scratch_bytes(params, is_transposed, BackEnd, target_of(op), make_volume_view(*op.input("input")),
                            weights, make_volume_view(*op.output("output")));
  return {.scratch_tensor_bytes = bytes.value_or(UINT64_MAX)};
}

scratch_requirements network_kernel_scratch(const conv& op) {
  return {.shared_buffer_bytes = conv_kernelpool_scratch_size(op.kernel_id())};
}

// --- The table ----------------------------------------------------------------------------------------------------

constexpr SupportedUnits vxa_units{.unit_mask = SupportedUnits::VXA, .prefers_accelerator = true},
    vxa_or_sme_units{.unit_mask = SupportedUnits::VXA | SupportedUnits::SME, .prefers_accelerator = true};
constexpr auto vxa_weight_format = choose_format_by<conv_a1_weight_repack_format>;
constexpr auto sme_weight_format = choose_format_by<conv2d_params_repack_format>;

// Returns the row of a kernel that computes transposed convolutions as matrix products.
template <product_back_end BackEnd> constexpr conv_kernel make_gemm_kernel(uint32_t id, SupportedUnits units = {}) {
  return {.first_id = id,
          .write_record = write_record<make_transposed_record>,
          .required_scratch = gemm_scratch<BackEnd>,
          .units = units};
}

// Returns the row of an SME kernel for transposed convolutions.
constexpr conv_kernel make_transposed_sme_kernel(uint32_t id) {
  return {.first_id = id,
          .write_record = write_record<make_sme_record>,
          .required_scratch = matrix_register_scratch};
}

// Returns the row of all kernels for particular networks whose ids begin with `first_id`, for a number of generations
// of the VXA.
constexpr conv_kernel make_network_kernels(uint32_t first_id, uint32_t generation_count, SupportedUnits units = {}) {
  return {.first_id = first_id,
          .last_id = first_id + generation_count * network_ids_per_generation - 1,
          .write_record = write_record<make_network_kernel_record, 64>,
          .choose_weight_format = network_kernel_weight_format,
          .required_scratch = network_kernel_scratch,
          .units = units};
}

constexpr conv_kernel device_kernel_table[] = {
    {.first_id = KERNEL_CONV_VXA_SPECIAL,
     .write_record = write_record<make_compact_record>,
     .choose_weight_format = choose_format_by<conv_special_weight_format>,
     .units = vxa_units},
    {.first_id = KERNEL_CONV_VXA,
     .write_record = write_record<make_compact_record>,
     .choose_weight_format = vxa_weight_format,
     .required_scratch = vxa_scratch,
     .units = vxa_units},
    {.first_id = KERNEL_CONV_VXA_DYNAMIC,
     .write_record = write_record<make_dynamic_record>,
     .choose_weight_format = vxa_weight_format,
     .units = vxa_units},
    {.first_id = KERNEL_CONV_SME2,
     .write_record = write_record<make_sme_record>,
     .choose_weight_format = sme_weight_format,
     .required_scratch = sme_scratch,
     .units = vxa_or_sme_units},
    {.first_id = KERNEL_CONV_SME2_DYNAMIC,
     .write_record = write_record<make_sme_record>,
     .choose_weight_format = sme_weight_format,
     .required_scratch = scratch_tensor_of_unknown_size,
     .units = vxa_or_sme_units},
    make_gemm_kernel<product_back_end::neon>(KERNEL_CONV_TRANS_2D_NEON),
    make_gemm_kernel<product_back_end::vxa1>(KERNEL_CONV_TRANS_2D_VXA1, vxa_units),
    make_gemm_kernel<product_back_end::vxa2>(KERNEL_CONV_TRANS_2D_VXA2, vxa_units),
    make_gemm_kernel<product_back_end::vxa3>(KERNEL_CONV_TRANS_2D_VXA3, vxa_units),
    make_transposed_sme_kernel(KERNEL_CONV_TRANS_1D_FP32_FP32_ACCUM_SME2_0),
    make_transposed_sme_kernel(KERNEL_CONV_TRANS_2D_FP32_FP32_ACCUM_SME2_0),
    make_network_kernels(first_network_kernel_id, 1),                    // for devices without a VXA
    make_network_kernels(first_network_kernel_id + network_ids_per_generation, 3, vxa_units),
};

}  // namespace

const std::span<const conv_kernel> device_conv_kernels = device_kernel_table;

}  // namespace velt::graph_compiler::op
