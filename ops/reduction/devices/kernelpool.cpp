#include "ops/reduction/devices/kernelpool.h"

#include "foundation/target.h"

#include <algorithm>
#include <array>

namespace velt {
namespace {

struct kernelpool_shape {
  uint32_t axes;
  bool supports_mean;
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
  size_t stride = 1;
  for (size_t k = shape.rank; k-- > 0;) {
    const size_t size = reduced_axes >> k & 1 ? 1 : shape.size[k];
    if (tensor.size[k] != size || tensor.stride[shape.rank - 1 - k] != stride) return false;
    stride *= size;
  }
  return true;
}

}  // namespace

std::optional<reduce_kernelpool_kernel> reduce_kernelpool_choose_kernel(const reduce_kernelpool_parameters& parameters,
                                                                        int32_t target) {
  const int32_t generation = get_target_hardware(target).vxa_generation;
  const VELTDataType type = parameters.input.data_type;
  const bool is_bf16 = type == VELTDataTypeBFloat16;
  if (type != parameters.output.data_type || generation < (is_bf16 ? 3 : 1) ||
      (!is_bf16 && type != VELTDataTypeFloat32))
    return std::nullopt;
  const auto* const shape = std::ranges::find_if(kernel_shapes, [&](const kernelpool_shape& candidate) {
    return parameters.axes == candidate.axes &&
           (parameters.function == VELTReductionSum ||
            (candidate.supports_mean && parameters.function == VELTReductionMean)) &&
           has_packed_shape(parameters.input, candidate, 0) &&
           has_packed_shape(parameters.output, candidate, candidate.axes);
  });
  if (shape == std::end(kernel_shapes)) return std::nullopt;
  const uint32_t target_index = is_bf16 ? 2 : generation > 1 ? 1 : 0;
  const auto kernel_index = static_cast<uint32_t>(shape - kernel_shapes);
  return reduce_kernelpool_kernel{
      KERNEL_REDUCE_KERNELPOOL_WAVERNN_REDUCE_BATCH32_KERNEL0_VXA1_FP32 + 5 * target_index + kernel_index,
      {512 + 256 * target_index, 0, parameters}};
}

}  // namespace velt
