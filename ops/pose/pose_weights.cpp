#include "ops/pose/pose_weights.h"

#include <algorithm>
#include <cstring>

namespace velt::graph_compiler {
namespace {

struct PackedPose final : ComparableRecord<PackedPose> {
  PackedPose(const pose_sizes& sizes, bool is_marked) : sizes(sizes), is_marked(is_marked) {}
  const pose_sizes sizes;
  const bool is_marked;
  bool operator==(const PackedPose&) const = default;
};

// Behind the last layer, where the VXA looks for it.
constexpr uint32_t mark = 0xaab87a74;

bool pack_weights(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                  const GeneratorRecord* record) {
  const float* tensors[pose_tensor_count];
  for (size_t i = 0; i < pose_tensor_count; ++i) tensors[i] = reinterpret_cast<const float*>(inputs[i].data);
  std::fill_n(output.data, tensor_storage_byte_size(output), std::byte{});
  const auto& [sizes, is_marked] = *static_cast<const PackedPose*>(record);
  const pose_layout layout(sizes);
  layout.pack(tensors, reinterpret_cast<float*>(output.data));
  if (is_marked) std::memcpy(output.data + (layout.end - 4) * sizeof(float), &mark, sizeof mark);
  return true;
}

}  // namespace

std::unique_ptr<TensorConstant> make_pose_weights(const pose_sizes& sizes,
                                                  std::vector<ConstantSource::pointer> tensors, bool is_marked) {
  Tensor like("vio_pose_weights");
  like.data_type = VELTDataTypeFloat32;
  const auto width = static_cast<int64_t>(sizes.w), floats = static_cast<int64_t>(pose_layout(sizes).end);
  like.set_shape({width, (floats + width - 1) / width});
  auto constant = std::make_unique<TensorConstant>(like);
  constant->set_generator(pack_weights, std::move(tensors), std::make_shared<PackedPose>(sizes, is_marked));
  return constant;
}

}  // namespace velt::graph_compiler
