// Which kernel a convolution gets, on which unit, and with how much memory beside its operands.
#include "foundation/checked.h"
#include "foundation/element.h"
#include "foundation/target.h"
#include "graph/compiler/rewrite.h"
#include "ops/convolution/conv_op.h"
#include "ops/convolution/devices/matrix_extension.h"
#include "ops/convolution/devices/matrix_unit.h"
#include "ops/convolution/devices/network_kernels.h"
#include "ops/convolution/volumes/volume.h"

#include <algorithm>

namespace velt::graph_compiler::op {
namespace {

// Tells which units can run a kernel. Of the cases listed, only the two SME2 kernels name more
// than one unit, and `choose_kernel` uses the SME bit to see whether a kernel has to be chosen
// again for another unit.
SupportedUnits units_of(uint32_t kernel) {
  switch (kernel) {
    case KERNEL_CONV_VXA_SPECIAL:
    case KERNEL_CONV_VXA:
    case KERNEL_CONV_VXA_DYNAMIC:
    case KERNEL_CONV_TRANS_2D_VXA1:
    case KERNEL_CONV_TRANS_2D_VXA2:
    case KERNEL_CONV_TRANS_2D_VXA3: return {SupportedUnits::VXA, true};
    case KERNEL_CONV_SME2:
    case KERNEL_CONV_SME2_DYNAMIC: return {SupportedUnits::VXA | SupportedUnits::SME, true};
    default: return runs_on_matrix_unit(kernel) ? SupportedUnits{SupportedUnits::VXA, true} : SupportedUnits{};
  }
}

}  // namespace

// Gathers what the choice of a kernel depends on besides the layer. Weights that are restored
// count as constant. `TargetUnit::None` sets all bits of `units`, so it excludes no unit.
conv_choice conv::choice(TargetUnit unit) const {
  return {.target = target_of(*this),
          .has_bias = find_input("bias") != nullptr,
          .single_thread = is_single_threaded(*this),
          .compute_type = compute_type,
          .constant_weights = input("weights")->is_constant() || restores_weights_,
          .restores_weights = restores_weights_,
          .units = unit == TargetUnit::None  ? ~0u
                   : unit == TargetUnit::SME ? SupportedUnits::SME
                   : unit == TargetUnit::VXA ? SupportedUnits::VXA
                                             : SupportedUnits::Default};
}

// The one that the scheduler counted on; only those of the matrix extension have others in their place.
uint32_t conv::choose_kernel(TargetUnit unit) const {
  // Weights of unknown shape leave only the version 2 kernels, and the dynamic one is needed as
  // soon as the input or the output has an unknown size too.
  if (input("weights")->has_dynamic_shape())
    return input("input")->has_dynamic_shape() || output("output")->has_dynamic_shape()
               ? KERNEL_CONV_VERSION_2_DYNAMIC
               : KERNEL_CONV_VERSION_2;
  const conv_layer_parameters layer = make_layer_parameters();
  const uint32_t kernel = choose_conv_kernel_id(layer, choice());
  // The first choice doesn't depend on `unit`. It stands if the unit is SME or if the kernel can't
  // use SME anyway. Otherwise a second choice is limited to the given unit: an SME2 kernel that is
  // scheduled on VXA, for example, is chosen again among the kernels for VXA.
  return unit == TargetUnit::SME || !(units_of(kernel).mask & SupportedUnits::SME)
             ? kernel
             : choose_conv_kernel_id(layer, choice(unit));
}

uint32_t conv::choose_transposed_kernel(TargetUnit unit) const {
  const Tensor &x = *input("input"), &y = *output("output");
  const auto is_open = [](const Tensor& tensor) {
    // The batch size is skipped, so [-1, 8, 32, 32] is still closed, while [1, 8, -1, 32] is open.
    return std::any_of(tensor.shape.begin() + 1, tensor.shape.end(), [](int64_t size) { return size < 0; });
  };
  if (is_open(x) || is_open(y)) return 0;
  return choose_conv_transpose_kernel_id(describe_own_layer(), choice(unit), x.rank() == 3);
}

SupportedUnits conv::supported_target_units() const {
  if (!transposed) {
    // Asking for SME returns the first choice of `choose_kernel` unchanged, so the scheduler sees
    // all units of that kernel.
    const SupportedUnits units = units_of(choose_kernel(TargetUnit::SME));
    // `finalize_kernel` tries pruned weights before it chooses a kernel, so a convolution that can
    // encode them must not be scheduled for the accelerator.
    return units.prefers_accelerator && !encode_pruned_weights().empty() ? SupportedUnits{} : units;
  }
  const target_hardware hardware = get_target_hardware(target_of(*this));
  const VELTDataType type = output("output")->data_type;
  // The number of elements in 64 bytes: 16 for fp32, 32 for fp16. An explicit compute type takes
  // precedence over the output's type.
  const int64_t lanes = 64 / int64_t(element_bytes(compute_type ? compute_type : type));
  const auto [tall, wide] = dilations;
  // The quotient is the number of dilated columns that fit in one vector. With 16 lanes and a
  // dilation of 4, it is (4 + 15) / 4 = 4: four columns span 13 lanes, but five would span 17.
  // Rows must not be dilated at all.
  if (hardware.matrix_extension == 0x20000000 && type == VELTDataTypeFloat32 && tall == 1 &&
      (wide == 1 || (wide + lanes - 1) / wide >= kernel[1]))
    return {SupportedUnits::SME, true};
  const uint32_t id = choose_transposed_kernel(TargetUnit::Default);
  // `units_of` has no case for the vector kernel, because its unit depends on the hardware as well
  // as on the kernel.
  return id == KERNEL_CONV_TRANS_VECTOR && hardware.matrix_unit_generation > 0
             ? SupportedUnits{SupportedUnits::VXA, true}
             : units_of(id);
}

int conv::finalize_kernel(TargetUnit unit) {
  if (take_pruned_weights()) return 0;
  // Both functions for scratch sizes read `kernel_id_`, so it must be set before they are called.
  kernel_id_ = transposed ? choose_transposed_kernel(unit) : choose_kernel(unit);
  const auto bytes = transposed ? get_transposed_scratch_size() : get_own_scratch_size();
  // No value means that the size overflowed. The second test is needed because `bind_scratch`
  // takes a signed size.
  if (!bytes || *bytes > uint64_t(INT64_MAX)) return invalid(*this, error, "the convolution is too large"), -1;
  return bind_scratch(*this, int64_t(*bytes)), 0;
}

// --- Memory ----------------------------------------------------------------------------------------------------------

// The kernels of this library find their memory themselves; those of devices are given what they ask for.
bool conv::runs_here() const { return get_target_hardware(target_of(*this)).host; }

// What the kernel keeps in a tensor of its own. Every cluster of processors has a part.
std::optional<uint64_t> conv::get_own_scratch_size() const {
  if (pad_type != conv_pad_type::given) return 0;
  if (kernel_id_ == KERNEL_CONV_SME2_DYNAMIC) return 1;            // until its sizes are known
  if (kernel_id_ == KERNEL_CONV_VERSION_2 && !runs_here()) return make_version_2_params().scratch_bytes;
  if (kernel_id_ != KERNEL_CONV_VXA && kernel_id_ != KERNEL_CONV_SME2) return 0;
  const conv_layer_parameters layer = make_layer_parameters();
  const conv_choice given = choice();
  std::optional<uint64_t> each;
  if (kernel_id_ == KERNEL_CONV_VXA) {
    each = conv_a1_scratch_size(given.target, layer, given.parameters(), given.constant_weights);
  } else {
    const uint64_t* const window = layer.w_desc.size;
    // Only weights that change between executions need room for a repacked copy.
    const uint64_t weights = given.constant_weights
                                 ? 0
                                 : repacked_weight_count(conv2d_params_repack_format(layer), window[3], layer.groups,
                                                         capped_product({window[0], window[1], window[2]}));
    each = checked_add(conv2d_params_scratch_size(layer), weights * element_bytes(layer.w_desc.data_type));
  }
  // A single thread works on one cluster, so it needs one part. With two clusters, a kernel that
  // needs 1 MiB gets 2 MiB.
  const uint64_t clusters = given.single_thread ? 1 : get_target_hardware(given.target).performance_clusters;
  // The maximum keeps a target that reports 0 clusters from getting no memory.
  return each ? checked_mul(*each, std::max<uint64_t>(1, clusters)) : each;
}

// Returns the size of a square of lanes by lanes elements. For fp32 it is 16 * 16 * 4 = 1024
// bytes, and for fp16 32 * 32 * 2 = 2048 bytes.
static constexpr uint64_t matrix_register_bytes(VELTDataType type) {
  const uint64_t element = element_bytes(type), lanes = 64 / element;
  return lanes * lanes * element;
}

// Products of matrices lay out what they make as those of volumes do that are one slice deep.
std::optional<uint64_t> conv::get_transposed_scratch_size() const {
  const Tensor &x = *input("input"), &y = *output("output");
  product_back_end back_end = product_back_end::neon;
  switch (kernel_id_) {
    case KERNEL_CONV_TRANS_1D_SME2:
    case KERNEL_CONV_TRANS_2D_SME2: return matrix_register_bytes(y.data_type);
    case KERNEL_CONV_TRANS_2D_NEON: break;
    case KERNEL_CONV_TRANS_2D_VXA1: back_end = product_back_end::vxa1; break;
    case KERNEL_CONV_TRANS_2D_VXA2: back_end = product_back_end::vxa2; break;
    case KERNEL_CONV_TRANS_2D_VXA3: back_end = product_back_end::vxa3; break;
    // This includes the id 0 for open shapes, so `finalize_kernel` succeeds for them.
    default: return 0;
  }
  // Adds a depth of 1, and a height of 1 if the image has none: [2, 8, 32] becomes [2, 8, 1, 1,
  // 32].
  const auto slice_of = [](const Tensor& image) {
    view slice;
    slice.rank = 5;
    slice.data_type = image.data_type;
    const int64_t rows = image.rank() == 4 ? image.shape[2] : 1,
                  sizes[] = {image.shape[0], image.shape[1], 1, rows, image.shape.back()};
    std::ranges::transform(sizes, slice.size, [](int64_t size) { return size_t(size); });
    return slice;
  };
  // Only the type of the weights is set. Their window and groups are passed in the record.
  view weights;
  weights.data_type = input("weights")->data_type;
  velt_graph_conv3d_params record{};
  const uint64_t window[] = {1, uint64_t(kernel[0]), uint64_t(kernel[1])};
  std::ranges::copy(window, record.kernel_size);
  record.groups = uint64_t(groups);
  return volume_scratch_bytes(record, true, back_end, target_of(*this), slice_of(x), weights, slice_of(y));
}

// Returns the size of the memory that `generate_ir` requests with the call, in addition to the
// scratch tensor.
uint64_t conv::get_scratch_size(TargetUnit) const {
  // This test comes before the one for padding, so these kernels get their memory with every
  // padding mode.
  if (kernel_id_ == KERNEL_CONV_TRANS_1D_SME2 || kernel_id_ == KERNEL_CONV_TRANS_2D_SME2)
    return matrix_register_bytes(output("output")->data_type);
  if (pad_type != conv_pad_type::given) return 0;
  if (is_pool_kernel(kernel_id_)) return pool_scratch_bytes(kernel_id_);
  if (kernel_id_ == KERNEL_CONV_WINOGRAD && !runs_here())
    return winograd_scratch_size(target_of(*this), make_layer_parameters());
  // The sizes of the images aren't known yet, so the dynamic kernel only gets a nominal byte.
  return kernel_id_ == KERNEL_CONV_VERSION_2_DYNAMIC ? 1 : 0;
}

}  // namespace velt::graph_compiler::op
