// Packs constant weights in the compiler, in the layouts that kernels read.
#include "foundation/layout.h"
#include "graph/compiler/rewrite.h"
#include "kernels/conversion/conversion.h"
#include "kernels/convolution/weights.h"
#include "ops/convolution/conv_op.h"
#include "ops/quantization/affine_dequantize_op.h"

#include <algorithm>

namespace velt::graph_compiler::op {
namespace {

// The sizes and the format of weights that are packed. The functions below generate the packed constant from them.
struct repack_record final : ComparableRecord<repack_record> {
  weight_format format;
  size_t groups;                         // number of groups that are packed separately
  std::array<size_t, 4> size;            // output channels, input channels, rows, columns

  repack_record(weight_format format, const Tensor& weights, int64_t groups)
      : format(format), groups(packs_each_group(format) ? size_t(groups) : 1), size{1, 1, 1, 1} {
    // Windows of 1D convolutions have no dimension for rows, so size[2] stays 1.
    std::copy_n(weights.shape.begin(), 2, size.begin());
    std::copy_backward(weights.shape.begin() + 2, weights.shape.end(), size.end());
  }
  bool operator==(const repack_record&) const = default;

  const weight_block_layout& layout() const { return *find_weight_layout(format); }
  size_t outputs_per_block() const { return block_width(layout(), size[0] / groups); }
  size_t weights_per_output() const { return size[1] * size[2] * size[3]; }
  size_t packed_element_count() const { return repacked_weight_count(format, size[0], groups, weights_per_output()); }
};

view weights_view(const ConstantDescriptor& source, const repack_record& record) {
  view weights;
  weights.rank = 4;
  weights.data = source.data;
  weights.data_type = source.data_type;
  std::ranges::copy(record.size, weights.size);
  for (size_t k = 4, stride = 1; k-- > 0; stride *= weights.size[k]) weights.stride[k] = static_cast<ptrdiff_t>(stride);
  if (source.rank() < 3) return weights;  // palette indices, described as a one-dimensional array
  for (size_t k = 0; k < 2; ++k) weights.stride[k] = source.strides[k];
  weights.stride[3] = source.strides.back();
  if (source.rank() == 4) weights.stride[2] = source.strides[2];
  return weights;
}

bool generate_float_blocks(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                           const GeneratorRecord* record) {
  const auto& repack = static_cast<const repack_record&>(*record);
  const view weights = weights_view(inputs[0], repack);
  const size_t width = repack.outputs_per_block(), n = repack.packed_element_count();
  const auto pack_groups = [&](float* panels) {
    view group = weights;
    group.size[0] /= repack.groups;
    for (size_t g = 0; g < repack.groups; ++g) {
      group.data = element_ptr(weights, g * group.size[0] * size_t(weights.stride[0]));
      pack_output_channels(group, width, panels + g * (n / repack.groups));
    }
  };
  if (repack.layout().type == VELTDataTypeFloat32) return pack_groups(reinterpret_cast<float*>(output.data)), true;
  std::vector<float> panels(n);
  pack_groups(panels.data());
  if (repack.layout().is_paired)
    for (auto block = panels.begin(); block != panels.end(); block += ptrdiff_t(width)) {
      std::vector<float> interleaved(width);
      for (size_t lane = 0; lane < width; ++lane)
        interleaved[lane % (width / 2) * 2 + lane / (width / 2)] = block[ptrdiff_t(lane)];
      std::ranges::copy(interleaved, block);
    }
  return convert_elements(n, VELTDataTypeFloat32, panels.data(), VELTDataTypeFloat16, output.data) == 0;
}

// Packs 4-bit palette indices. Each byte has two of them, with the first one in the low half.
bool generate_palette_index_blocks(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                                   const GeneratorRecord* record) {
  const auto& repack = static_cast<const repack_record&>(*record);
  const auto [channels, depth, height, width] = repack.size;
  const size_t lanes = repack.outputs_per_block();
  for (size_t o = 0; o < channels; ++o)
    for (size_t i = 0; i < repack.weights_per_output(); ++i) {
      const size_t in_index = o * repack.weights_per_output() + i, c = i / (height * width), tap = i % (height * width);
      const size_t out_index = (o / lanes * repack.weights_per_output() + tap * depth + c) * lanes + o % lanes;
      const std::byte index = inputs[0].data[in_index / 2] >> (in_index % 2 * 4) & std::byte{15};
      output.data[out_index / 2] |= index << (out_index % 2 * 4);
    }
  return true;
}

// Packs quantized 8-bit weights. They are dequantized at each execution, in the packed order.
bool generate_8_bit_blocks(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                           const GeneratorRecord* record) {
  const auto& repack = static_cast<const repack_record&>(*record);
  const size_t lanes = repack.outputs_per_block();
  for (size_t o = 0; o < repack.size[0]; ++o)
    for (size_t i = 0; i < repack.weights_per_output(); ++i)
      output.data[(o / lanes * repack.weights_per_output() + i) * lanes + o % lanes] =
          inputs[0].data[o * repack.weights_per_output() + i];
  return true;
}

}  // namespace

static const char* find_repack_error(weight_format format, bool are_quantized) {
  const weight_block_layout* const layout = find_weight_layout(format);
  if (format == weight_format::vxa_special)
    return "VELT Convolution: Repacking to CONV_WEIGHT_REPACK_VXA1 on this hardware is not yet supported\n";
  if (!layout || (!layout->is_general && !(are_quantized && layout->is_paired))) return nullptr;
  return are_quantized ? "VELT Convolution: Unrecognized repack format"
                       : "VELT Convolution: Repacking to CONV_WEIGHT_REPACK_VXA_GENERAL_* on this hardware is not yet "
                         "supported\n";
}

int conv::repack_weights() {
  Tensor& weights = *input("weights");
  const weight_format format = kernel_weight_format();
  if (format == weight_format::none || (!weights.is_constant() && !decompresses_weights_)) return 0;
  if (const char* const error_text = find_repack_error(format, decompresses_weights_))
    return reject(*this, error, error_text), -1;
  const auto repack = std::make_shared<repack_record>(format, weights, groups);
  const VELTDataType type = repack->layout().type;
  weights_layout_ = weights_layout(format);
  repack_format_ = format;
  if (!weights.is_constant()) {
    auto& dequantize = static_cast<affine_dequantize_weights_repack&>(*owner->sole_producer_of(&weights));
    dequantize.repack_for_convolution(static_cast<uint32_t>(format),
                                      int64_t(repack->packed_element_count() / repack->weights_per_output()), type,
                                      generate_8_bit_blocks, repack);
    return 0;
  }
  auto packed = std::make_unique<TensorConstant>(
      Tensor("repacked(" + weights.name() + ", for=" + output("output")->name() + ")"));
  packed->data_type = type;
  packed->set_shape({int64_t(repack->packed_element_count())});
  packed->set_generator(format == weight_format::uint4_block64 ? generate_palette_index_blocks : generate_float_blocks,
                        {static_cast<const TensorConstant&>(weights).source}, repack);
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
