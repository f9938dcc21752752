// Constant weights in the order in which the kernels read them.
#include "foundation/layout.h"
#include "graph/compiler/rewrite.h"
#include "kernels/conversion/conversion.h"
#include "kernels/convolution/weights.h"
#include "ops/convolution/conv_op.h"
#include "ops/quantization/affine_dequantize_op.h"

#include <algorithm>

namespace velt::graph_compiler::op {
namespace {

// Which weights become what.
struct weight_recipe final : ComparableRecord<weight_recipe> {
  weight_format format;
  size_t groups;                         // that are packed one by one
  std::array<size_t, 4> size;            // output and input channels, rows, columns

  weight_recipe(weight_format format, const Tensor& weights, int64_t groups)
      : format(format), groups(packs_each_group(format) ? size_t(groups) : 1), size{1, 1, 1, 1} {
    // A row's kernel has no dimension for its height.
    std::copy_n(weights.shape.begin(), 2, size.begin());
    std::copy_backward(weights.shape.begin() + 2, weights.shape.end(), size.end());
  }
  bool operator==(const weight_recipe&) const = default;

  const weight_order& order() const { return *find_weight_order(format); }
  size_t width() const { return width_of_blocks(order(), size[0] / groups); }
  size_t inputs() const { return size[1] * size[2] * size[3]; }
  size_t elements() const { return repacked_weight_count(format, size[0], groups, inputs()); }
};

view view_of_kernels(const ConstantDescriptor& from, const weight_recipe& recipe) {
  view weights;
  weights.rank = 4;
  weights.data = from.data;
  weights.data_type = from.data_type;
  std::ranges::copy(recipe.size, weights.size);
  for (size_t k = 4, stride = 1; k-- > 0; stride *= weights.size[k]) weights.stride[k] = static_cast<ptrdiff_t>(stride);
  if (from.rank() < 3) return weights;   // a stream of indices
  for (size_t k = 0; k < 2; ++k) weights.stride[k] = from.strides[k];
  weights.stride[3] = from.strides.back();
  if (from.rank() == 4) weights.stride[2] = from.strides[2];
  return weights;
}

bool generate_weights(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                      const GeneratorRecord* record) {
  const auto& recipe = static_cast<const weight_recipe&>(*record);
  const view weights = view_of_kernels(inputs[0], recipe);
  const size_t width = recipe.width(), n = recipe.elements();
  const auto pack_groups = [&](float* panels) {
    view group = weights;
    group.size[0] /= recipe.groups;
    for (size_t g = 0; g < recipe.groups; ++g) {
      group.data = element_ptr(weights, g * group.size[0] * size_t(weights.stride[0]));
      pack_panels(group, width, panels + g * (n / recipe.groups));
    }
  };
  if (recipe.order().type == VELTDataTypeFloat32) return pack_groups(reinterpret_cast<float*>(output.data)), true;
  std::vector<float> panels(n);
  pack_groups(panels.data());
  if (recipe.order().is_paired)
    for (auto block = panels.begin(); block != panels.end(); block += ptrdiff_t(width)) {
      std::vector<float> pairs(width);
      for (size_t lane = 0; lane < width; ++lane)
        pairs[lane % (width / 2) * 2 + lane / (width / 2)] = block[ptrdiff_t(lane)];
      std::ranges::copy(pairs, block);
    }
  return convert_elements(n, VELTDataTypeFloat32, panels.data(), VELTDataTypeFloat16, output.data) == 0;
}

// Two indices in a byte, the first one in its lower half.
bool generate_indices(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                      const GeneratorRecord* record) {
  const auto& recipe = static_cast<const weight_recipe&>(*record);
  const auto [channels, depth, height, width] = recipe.size;
  const size_t lanes = recipe.width();
  for (size_t o = 0; o < channels; ++o)
    for (size_t i = 0; i < recipe.inputs(); ++i) {
      const size_t from = o * recipe.inputs() + i, c = i / (height * width), tap = i % (height * width);
      const size_t to = (o / lanes * recipe.inputs() + tap * depth + c) * lanes + o % lanes;
      const std::byte index = inputs[0].data[from / 2] >> (from % 2 * 4) & std::byte{15};
      output.data[to / 2] |= index << (to % 2 * 4);
    }
  return true;
}

// Quantized weights stay bytes: they are restored in the order that the convolution reads.
bool generate_bytes(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                    const GeneratorRecord* record) {
  const auto& recipe = static_cast<const weight_recipe&>(*record);
  const size_t lanes = recipe.width();
  for (size_t o = 0; o < recipe.size[0]; ++o)
    for (size_t i = 0; i < recipe.inputs(); ++i)
      output.data[(o / lanes * recipe.inputs() + i) * lanes + o % lanes] = inputs[0].data[o * recipe.inputs() + i];
  return true;
}

}  // namespace

static const char* complaint_about(weight_format format, bool are_bytes) {
  const weight_order* const order = find_weight_order(format);
  if (format == weight_format::vxa_special)
    return "VELT Convolution: Repacking to CONV_WEIGHT_REPACK_VXA1 on this hardware is not yet supported\n";
  if (!order || (!order->is_general && !(are_bytes && order->is_paired))) return nullptr;
  return are_bytes ? "VELT Convolution: Unrecognized repack format"
                   : "VELT Convolution: Repacking to CONV_WEIGHT_REPACK_VXA_GENERAL_* on this hardware is not yet "
                     "supported\n";
}

int conv::repack_weights() {
  Tensor& weights = *input("weights");
  const weight_format format = format_of_weights();
  if (format == weight_format::none || (!weights.is_constant() && !restores_weights_)) return 0;
  if (const char* const complaint = complaint_about(format, restores_weights_))
    return invalid(*this, error, complaint), -1;
  const auto recipe = std::make_shared<weight_recipe>(format, weights, groups);
  const VELTDataType type = recipe->order().type;
  weights_layout_ = layout_of_weights(format);
  repack_format_ = format;
  if (!weights.is_constant()) {
    auto& restoring = static_cast<affine_dequantize_weights_repack&>(*owner->sole_producer_of(&weights));
    restoring.repack_for_convolution(static_cast<uint32_t>(format), int64_t(recipe->elements() / recipe->inputs()),
                                     type, generate_bytes, recipe);
    return 0;
  }
  auto packed = std::make_unique<TensorConstant>(
      Tensor("repacked(" + weights.name() + ", for=" + output("output")->name() + ")"));
  packed->data_type = type;
  packed->set_shape({int64_t(recipe->elements())});
  packed->set_generator(format == weight_format::uint4_block64 ? generate_indices : generate_weights,
                        {static_cast<const TensorConstant&>(weights).source}, recipe);
  set_input("weights", owner->add_tensor(std::move(packed)));
  return 0;
}

int conv::repack_data(TargetUnit unit) {
  const int status = repack_weights();
  if (unit != TargetUnit::VXA) return status;
  for (const char* name : {"weights", "bias", "custom_lut"})
    if (Tensor* tensor = find_input(name)) tensor->alignment_hint = 1;
  return status;
}

}  // namespace velt::graph_compiler::op
