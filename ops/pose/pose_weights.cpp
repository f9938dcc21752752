#include "ops/pose/pose_weights.h"

#include <algorithm>

namespace velt::graph_compiler {
namespace {

struct SizesRecord : GeneratorRecord {
  explicit SizesRecord(const pose_sizes& sizes) : sizes(sizes) {}
  const pose_sizes sizes;
  bool equals(const GeneratorRecord& other) const override {
    const pose_sizes& theirs = static_cast<const SizesRecord&>(other).sizes;
    return sizes.x == theirs.x && sizes.w == theirs.w && sizes.h == theirs.h && sizes.o == theirs.o;
  }
};

bool pack_weights(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                  const GeneratorRecord* record) {
  const float* tensors[pose_tensor_count];
  for (size_t i = 0; i < pose_tensor_count; ++i) tensors[i] = reinterpret_cast<const float*>(inputs[i].data);
  std::fill_n(output.data, tensor_storage_byte_size(output), std::byte{});
  pose_layout(static_cast<const SizesRecord*>(record)->sizes).pack(tensors, reinterpret_cast<float*>(output.data));
  return true;
}

}  // namespace

std::unique_ptr<TensorConstant> make_pose_weights(const pose_sizes& sizes,
                                                  std::vector<ConstantSource::pointer> tensors) {
  Tensor like("vio_pose_weights");
  like.data_type = VELTDataTypeFloat32;
  const auto width = static_cast<int64_t>(sizes.w), floats = static_cast<int64_t>(pose_layout(sizes).end);
  like.set_shape({width, (floats + width - 1) / width});
  auto constant = std::make_unique<TensorConstant>(like);
  constant->set_generator(pack_weights, std::move(tensors), std::make_shared<SizesRecord>(sizes));
  return constant;
}

}  // namespace velt::graph_compiler
