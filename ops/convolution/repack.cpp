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

// How to pack constant weights. The functions below generate the packed constant from this description.
struct repack_record final : ComparableParams<repack_record> {
  weight_format format;
  size_t groups;                         // number of groups that are packed separately
  std::array<size_t, 4> weight_sizes;    // output channels, input channels, rows, columns

  repack_record(weight_format format, const Tensor& weights, int64_t groups)
      : format(format), groups(packs_each_group(format) ? size_t(groups) : 1), weight_sizes{1, 1, 1, 1} {
    // Windows of 1D convolutions have no dimension for rows, so weight_sizes[2] stays 1.
    std::copy_n(weights.shape.begin(), 2, weight_sizes.begin());
    std::copy_backward(weights.shape.begin() + 2, weights.shape.end(), weight_sizes.end());
  }
  bool operator==(const repack_record&) const = default;

  const weight_block_layout& layout() const { return *find_weight_layout(format); }
  size_t outputs_per_block() const { return channels_per_block(layout(), weight_sizes[0] / groups); }
  size_t weights_per_output() const { return weight_sizes[1] * weight_sizes[2] * weight_sizes[3]; }
  size_t packed_element_count() const {
    return repacked_weight_count(format, weight_sizes[0], groups, weights_per_output());
  }
};

view weights_view(const ConstantDescriptor& source, const repack_record& record) {
  view weights;
  weights.rank = 4;
  weights.data = source.data;
  weights.data_type = source.data_type;
  std::ranges::copy(record.weight_sizes, weights.size);
  for (size_t k = 4, stride = 1; k-- > 0; stride *= weights.size[k]) weights.stride[k] = static_cast<ptrdiff_t>(stride);
  if (source.rank() < 3) return weights;  // palette indices are a one-dimensional, contiguous array
  for (size_t k = 0; k < 2; ++k) weights.stride[k] = source.strides[k];
  weights.stride[3] = source.strides.back();
  if (source.rank() == 4) weights.stride[2] = source.strides[2];
  return weights;
}

bool generate_float_blocks(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                           const GeneratorParams* record) {
  const auto& repack = static_cast<const repack_record&>(*record);
  const view weights = weights_view(inputs[0], repack);
  const size_t outputs_per_block = repack.outputs_per_block(), packed_count = repack.packed_element_count();
  const auto pack_groups = [&](float* blocks) {
    view group_weights = weights;
    group_weights.size[0] /= repack.groups;
    for (size_t group_index = 0; group_index < repack.groups; ++group_index) {
      group_weights.data = element_ptr(weights, group_index * group_weights.size[0] * size_t(weights.stride[0]));
      pack_output_channels(group_weights, outputs_per_block, blocks + group_index * (packed_count / repack.groups));
    }
  };
  if (repack.layout().type == VELTDataTypeFloat32) return pack_groups(reinterpret_cast<float*>(output.data)), true;
  std::vector<float> blocks(packed_count);
  pack_groups(blocks.data());
  if (repack.layout().interleaves_halves)
    for (auto block = blocks.begin(); block != blocks.end(); block += ptrdiff_t(outputs_per_block)) {
      std::vector<float> interleaved(outputs_per_block);
      for (size_t lane = 0; lane < outputs_per_block; ++lane)
        interleaved[lane % (outputs_per_block / 2) * 2 + lane / (outputs_per_block / 2)] = block[ptrdiff_t(lane)];
      std::ranges::copy(interleaved, block);
    }
  return convert_elements(packed_count, VELTDataTypeFloat32, blocks.data(), VELTDataTypeFloat16, output.data) == 0;
}

// Packs 4-bit palette indices. Each byte has two of them, with the first one in the low half.
bool generate_palette_index_blocks(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                                   const GeneratorParams* record) {
  const auto& repack = static_cast<const repack_record&>(*record);
  const auto [output_channels, input_channels, height, width] = repack.weight_sizes;
  const size_t outputs_per_block = repack.outputs_per_block();
  for (size_t output_channel = 0; output_channel < output_channels; ++output_channel)
    for (size_t weight_index = 0; weight_index < repack.weights_per_output(); ++weight_index) {
      const size_t in_index = output_channel * repack.weights_per_output() + weight_index,
                   input_channel = weight_index / (height * width), tap = weight_index % (height * width);
      const size_t out_index =
          (output_channel / outputs_per_block * repack.weights_per_output() + tap * input_channels + input_channel) *
              outputs_per_block +
          output_channel % outputs_per_block;
      const std::byte index = inputs[0].data[in_index / 2] >> (in_index % 2 * 4) & std::byte{15};
      output.data[out_index / 2] |= index << (out_index % 2 * 4);
    }
  return true;
}

// Packs quantized 8-bit weights. They are dequantized at each execution, in the packed order.
bool generate_8_bit_blocks(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                           const GeneratorParams* record) {
  const auto& repack = static_cast<const repack_record&>(*record);
  const size_t outputs_per_block = repack.outputs_per_block();
  for (size_t output_channel = 0; output_channel < repack.weight_sizes[0]; ++output_channel)
    for (size_t weight_index = 0; weight_index < repack.weights_per_output(); ++weight_index)
      output
          .data[(output_channel / outputs_per_block * repack.weights_per_output() + weight_index) * outputs_per_block +
                output_channel % outputs_per_block] =
          inputs[0].data[output_channel * repack.weights_per_output() + weight_index];
  return true;
}

}  // namespace

static const char* find_repack_error(weight_format format, bool are_quantized) {
  const weight_block_layout* const layout = find_weight_layout(format);
  if (format == weight_format::vxa_special)
    return "VELT Convolution: Repacking to CONV_WEIGHT_REPACK_VXA1 on this hardware is not yet supported\n";
  if (!layout || (!layout->is_general && !(are_quantized && layout->interleaves_halves))) return nullptr;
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
    auto& dequantize = static_cast<affine_dequantize_weights_repack&>(*owner->find_sole_producer(&weights));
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
