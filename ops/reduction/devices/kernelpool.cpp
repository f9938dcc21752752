#include "ops/reduction/devices/kernelpool.h"

#include "foundation/target.h"

#include <algorithm>
#include <array>

namespace velt {
namespace {

struct kernelpool_shape {
  uint32_t reduced_axes;                 // bit k is set for axis k
  bool supports_mean;                    // otherwise only sums
  size_t rank;
  std::array<size_t, 3> size;
};

// The only shape that each kernel supports. The index is the kernel's number. Sizes are listed from the outermost axis.
constexpr kernelpool_shape kernel_shapes[] = {
    {4, false, 3, {32, 240, 256}},
    {1, false, 2, {32, 1344}},
    {3, true, 2, {32, 240}},
    {3, false, 3, {32, 240, 256}},
    {3, false, 3, {32, 240, 224}},
};

// Whether the tensor is packed and has the sizes of the shape, with size 1 for axes in the bit mask `reduced_axes`.
bool has_packed_shape(const reduce_kernelpool_operand& tensor, const kernelpool_shape& shape, uint32_t reduced_axes) {
  if (tensor.layout != first_major_layout(static_cast<uint32_t>(shape.rank))) return false;
  size_t packed_stride = 1;
  for (size_t k = shape.rank; k-- > 0;) {
    const bool is_reduced = reduced_axes >> k & 1;
    const size_t size = is_reduced ? 1 : shape.size[k];
    const size_t stride = tensor.stride[shape.rank - 1 - k];     // strides are listed from the innermost axis
    if (tensor.size[k] != size || stride != packed_stride) return false;
    packed_stride *= size;
  }
  return true;
}

bool can_compute(const kernelpool_shape& shape, const reduce_kernelpool_parameters& reduction) {
  if (reduction.axes != shape.reduced_axes) return false;
  const bool is_supported_mean = reduction.function == VELTReductionMean && shape.supports_mean;
  if (reduction.function != VELTReductionSum && !is_supported_mean) return false;
  constexpr uint32_t no_axes = 0;
  return has_packed_shape(reduction.input, shape, no_axes) &&
         has_packed_shape(reduction.output, shape, shape.reduced_axes);
}

// The kernels exist in several versions. Their ids follow in this order.
enum kernel_version : uint32_t { first_generation_fp32, later_generation_fp32, bf16_version };

// Returns the version of the kernels for an element type and a generation of the accelerator. Returns nullopt if there
// is none.
std::optional<kernel_version> find_kernel_version(VELTDataType type, int32_t vxa_generation) {
  if (type == VELTDataTypeBFloat16 && vxa_generation >= 3) return bf16_version;
  if (type != VELTDataTypeFloat32 || vxa_generation < 1) return std::nullopt;
  return vxa_generation == 1 ? first_generation_fp32 : later_generation_fp32;
}

}  // namespace

// Returns the kernel of the matrix accelerator (VXA) that computes this reduction, or nullopt if there is none. Each
// kernel only supports one of the shapes in `kernel_shapes`, and exists in several versions, for different element
// types and generations of the accelerator. Kernel ids are numbered by version, then by shape. The group in the record
// only depends on the version.
std::optional<reduce_kernelpool_kernel> reduce_kernelpool_choose_kernel(const reduce_kernelpool_parameters& parameters,
                                                                        int32_t target) {
  const VELTDataType type = parameters.input.data_type;
  if (type != parameters.output.data_type) return std::nullopt;
  const auto version = find_kernel_version(type, get_target_hardware(target).vxa_generation);
  if (!version) return std::nullopt;
  for (uint32_t i = 0; i < std::size(kernel_shapes); ++i) {
    if (!can_compute(kernel_shapes[i], parameters)) continue;
    const auto first_id = KERNEL_REDUCE_KERNELPOOL_WAVERNN_REDUCE_BATCH32_KERNEL0_VXA1_FP32 +
                          *version * static_cast<uint32_t>(std::size(kernel_shapes));
    constexpr uint32_t first_group = 512, groups_per_version = 256;
    const uint32_t group = first_group + *version * groups_per_version;
    return reduce_kernelpool_kernel{
        .id = first_id + i, .record = {.group = group, .reserved = 0, .parameters = parameters}};
  }
  return std::nullopt;
}

}  // namespace velt
