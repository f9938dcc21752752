// Constant weights in the order in which the kernels read them.
#include "graph/compiler/rewrite.h"
#include "kernels/convolution/weights.h"
#include "ops/convolution/conv_op.h"

#include <algorithm>

namespace velt::graph_compiler::op {
namespace {

// A single output channel has no neighbours.
constexpr size_t width_for(size_t outputs) { return outputs == 1 ? 1 : 32; }

bool generate_panels(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                     const GeneratorRecord*) {
  const ConstantDescriptor& from = inputs[0];
  view weights;
  weights.rank = 4;
  weights.data = from.data;
  weights.data_type = from.data_type;
  // A row's kernel has no dimension for its height.
  const bool is_row = from.rank() == 3;
  for (size_t k = 0; k < 4; ++k) {
    const size_t dimension = is_row && k == 3 ? 2 : k;
    const bool is_missing = is_row && k == 2;
    weights.size[k] = is_missing ? 1 : static_cast<size_t>(from.shape[dimension]);
    weights.stride[k] = is_missing ? 0 : from.strides[dimension];
  }
  pack_panels(weights, width_for(weights.size[0]), reinterpret_cast<float*>(output.data));
  return true;
}

}  // namespace

// The engine reads fp32 panels of 32 output channels. A layer with groups takes its weights as they are, and so do the
// small kernels.
int conv::repack_data(TargetUnit) {
  const Tensor& weights = *input("weights");
  const bool takes_panels = kernel_id_ == KERNEL_CONV_VERSION_2 || kernel_id_ == KERNEL_CONV_VERSION_2_DYNAMIC;
  if (!weights.is_constant() || !takes_panels || groups > 1) return 0;
  const uint64_t outputs = uint64_t(weights.shape[0]), each = weights.num_elements() / std::max<uint64_t>(1, outputs);
  const std::string name = "repacked(" + weights.name() + ", for=" + output("output")->name() + ")";
  auto panels = std::make_unique<TensorConstant>(Tensor(name));
  panels->data_type = VELTDataTypeFloat32;
  panels->set_shape({int64_t(panel_elements(outputs, each, width_for(outputs)))});
  panels->set_generator(generate_panels, {static_cast<const TensorConstant&>(weights).source}, nullptr);
  set_input("weights", owner->add_tensor(std::move(panels)));
  weights_layout_ = 0x40010;
  are_weights_repacked_ = true;
  return 0;
}

}  // namespace velt::graph_compiler::op
