#include "ops/pose/pose_weights.h"

#include <algorithm>
#include <cstring>

namespace velt::graph_compiler {
namespace {

struct PosePackingParams final : ComparableParams<PosePackingParams> {
  PosePackingParams(const pose_sizes& sizes, bool has_vxa_marker) : sizes(sizes), has_vxa_marker(has_vxa_marker) {}
  const pose_sizes sizes;
  const bool has_vxa_marker;
  bool operator==(const PosePackingParams&) const = default;
};

// VXA, a matrix accelerator of some devices, expects this number after the last tensor.
constexpr uint32_t vxa_marker = 0xaab87a74;

// Writes all tensors of the network to one constant, in the layout of `pose_layout`. For devices with a VXA (a matrix
// accelerator), a number follows the last tensor. The host doesn't read it.
bool generate_packed_weights(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                             const GeneratorParams* params) {
  const float* tensors[pose_tensor_count];
  for (size_t i = 0; i < pose_tensor_count; ++i) tensors[i] = reinterpret_cast<const float*>(inputs[i].data);
  std::fill_n(output.data, tensor_storage_byte_size(output), std::byte{});
  const auto& [sizes, has_vxa_marker] = *static_cast<const PosePackingParams*>(params);
  const pose_layout layout(sizes);
  layout.pack_tensors(tensors, reinterpret_cast<float*>(output.data));
  if (has_vxa_marker) {
    const size_t marker_offset = (layout.end - pose_layout::vxa_marker_size) * sizeof(float);
    std::memcpy(output.data + marker_offset, &vxa_marker, sizeof vxa_marker);
  }
  return true;
}

}  // namespace

// Returns a constant with all tensors of the network. Its data is generated when the graph is written. Its shape has no
// relation to those of the tensors: the first dimension only tells the runtime the size of the hidden layers. With
// `has_vxa_marker`, a number follows the tensors that only devices with a VXA (a matrix accelerator) read.
std::unique_ptr<TensorConstant> make_pose_weights(const pose_sizes& sizes,
                                                  std::vector<ConstantSource::pointer> tensors, bool has_vxa_marker) {
  Tensor prototype("vio_pose_weights");
  prototype.data_type = VELTDataTypeFloat32;
  const auto row_length = static_cast<int64_t>(sizes.hidden);
  const auto float_count = static_cast<int64_t>(pose_layout(sizes).end);
  const int64_t row_count = (float_count + row_length - 1) / row_length;
  prototype.set_shape({row_length, row_count});
  auto constant = std::make_unique<TensorConstant>(prototype);
  constant->set_generator(generate_packed_weights, std::move(tensors),
                          std::make_shared<PosePackingParams>(sizes, has_vxa_marker));
  return constant;
}

}  // namespace velt::graph_compiler
