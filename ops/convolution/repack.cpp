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
  size_t output_channels, input_channels, height, width;
  size_t outputs_per_block;

  repack_record(weight_format format, const Tensor& weights, int64_t groups)
      : format(format), groups(packs_each_group(format) ? size_t(groups) : 1),
        output_channels(size_t(weights.shape[0])), input_channels(size_t(weights.shape[1])),
        height(weights.rank() == 4 ? size_t(weights.shape[2]) : 1), width(size_t(weights.shape.back())),
        outputs_per_block(channels_per_block(layout(), output_channels / this->groups)) {}
  bool operator==(const repack_record&) const = default;

  const weight_block_layout& layout() const { return *find_weight_layout(format); }
  size_t weights_per_output() const { return input_channels * height * width; }
  size_t packed_element_count() const {
    return repacked_weight_count(format, output_channels, groups, weights_per_output());
  }
  // Returns the index of a packed weight. `position` is the index of the weight in its output channel, in packed order:
  // blocks are [position][output channel of the block], as `pack_output_channels` writes them.
  size_t packed_index(size_t output_channel, size_t position) const {
    const size_t block = output_channel / outputs_per_block, lane = output_channel % outputs_per_block;
    return (block * weights_per_output() + position) * outputs_per_block + lane;
  }
};

// Returns the weights as a tensor [output channel][input channel][row][column].
view weights_view(const ConstantDescriptor& source, const repack_record& record) {
  view weights;
  weights.rank = 4;
  weights.data = source.data;
  weights.data_type = source.data_type;
  std::ranges::copy(std::to_array({record.output_channels, record.input_channels, record.height, record.width}),
                    weights.size);
  size_t packed_stride = 1;
  for (size_t k = 4; k-- > 0;) {
    weights.stride[k] = static_cast<ptrdiff_t>(packed_stride);
    packed_stride *= weights.size[k];
  }
  const bool is_palette_index_array = source.rank() < 3;         // these are one-dimensional and contiguous
  if (is_palette_index_array) return weights;
  weights.stride[0] = source.strides[0];
  weights.stride[1] = source.strides[1];
  if (source.rank() == 4) weights.stride[2] = source.strides[2];
  weights.stride[3] = source.strides.back();
  return weights;
}

// Packs the weights of each group as fp32.
void pack_fp32_blocks(const view& weights, const repack_record& record, float* blocks) {
  view group_weights = weights;
  group_weights.size[0] /= record.groups;
  const size_t group_stride = group_weights.size[0] * size_t(weights.stride[0]),
               packed_group_size = record.packed_element_count() / record.groups;
  for (size_t group = 0; group < record.groups; ++group) {
    group_weights.data = element_ptr(weights, group * group_stride);
    pack_output_channels(group_weights, record.outputs_per_block, blocks + group * packed_group_size);
  }
}

// Reorders `n` weights so that those of the first and the second half alternate.
void interleave_halves(float* weights, size_t n) {
  const std::vector<float> source(weights, weights + n);
  for (size_t i = 0; i < n / 2; ++i) {
    weights[2 * i] = source[i];
    weights[2 * i + 1] = source[n / 2 + i];
  }
}

// The following functions generate the packed constant in `output` from the weights in `inputs[0]`. They return whether
// this succeeded. The compiler calls them when it writes the graph. Before, all bytes of `output` are 0.

// Packs weights in blocks of output channels, as fp32 or fp16. In some fp16 formats, the channels of the first and the
// second half of a block alternate: with 32 channels, their order is 0, 16, 1, 17, 2, 18, ...
bool generate_float_blocks(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                           const GeneratorParams* record) {
  const auto& repack = static_cast<const repack_record&>(*record);
  const view weights = weights_view(inputs[0], repack);
  if (repack.layout().type == VELTDataTypeFloat32) {
    pack_fp32_blocks(weights, repack, reinterpret_cast<float*>(output.data));
    return true;
  }
  std::vector<float> blocks(repack.packed_element_count());
  pack_fp32_blocks(weights, repack, blocks.data());
  if (repack.layout().interleaves_halves)
    for (size_t i = 0; i < blocks.size(); i += repack.outputs_per_block)
      interleave_halves(&blocks[i], repack.outputs_per_block);
  return convert_elements(blocks.size(), VELTDataTypeFloat32, blocks.data(), VELTDataTypeFloat16, output.data) == 0;
}

// Packs 4-bit palette indices in the order [block][row][column][input channel][output channel of the block]. Each byte
// has two of them, with the first one in the low half. All bytes of `output` are 0 at first, so each index is stored by
// `or`. `tap` is the position in the window.
bool generate_palette_index_blocks(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                                   const GeneratorParams* record) {
  const auto& repack = static_cast<const repack_record&>(*record);
  const size_t tap_count = repack.height * repack.width;
  size_t source_index = 0;
  for (size_t output_channel = 0; output_channel < repack.output_channels; ++output_channel)
    for (size_t input_channel = 0; input_channel < repack.input_channels; ++input_channel)
      for (size_t tap = 0; tap < tap_count; ++tap) {
        const size_t packed_index = repack.packed_index(output_channel, tap * repack.input_channels + input_channel);
        const std::byte index = inputs[0].data[source_index / 2] >> (source_index % 2 * 4) & std::byte{15};
        output.data[packed_index / 2] |= index << (packed_index % 2 * 4);
        ++source_index;
      }
  return true;
}

// Packs quantized 8-bit weights. They are dequantized at each execution, in the packed order.
bool generate_8_bit_blocks(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                           const GeneratorParams* record) {
  const auto& repack = static_cast<const repack_record&>(*record);
  const std::byte* source = inputs[0].data;
  for (size_t output_channel = 0; output_channel < repack.output_channels; ++output_channel)
    for (size_t position = 0; position < repack.weights_per_output(); ++position)
      output.data[repack.packed_index(output_channel, position)] = *source++;
  return true;
}

}  // namespace

// Returns an error message if the compiler can't pack weights in this format, or null.
static const char* find_repack_error(weight_format format, bool are_quantized) {
  if (format == weight_format::vxa_special)
    return "VELT Convolution: Repacking to CONV_WEIGHT_REPACK_VXA1 on this hardware is not yet supported\n";
  const weight_block_layout* const layout = find_weight_layout(format);
  if (!layout) return nullptr;
  if (are_quantized && (layout->is_general || layout->interleaves_halves))
    return "VELT Convolution: Unrecognized repack format";
  if (layout->is_general)
    return "VELT Convolution: Repacking to CONV_WEIGHT_REPACK_VXA_GENERAL_* on this hardware is not yet supported\n";
  return nullptr;
}

// Packs the weights in the format that the kernel needs, if any. Constant weights are replaced by a packed constant. If
// `decompresses_weights_` is set, an operation dequantizes the weights at each execution, and gets packed data instead.
// In both cases, the compiler packs the data when it writes the graph: it then calls a generator function with
// `repack`, which describes the format. Returns 0, or logs an error and returns -1.
int conv::repack_weights() {
  Tensor& weights = *input("weights");
  const weight_format format = kernel_weight_format();
  if (format == weight_format::none || (!weights.is_constant() && !decompresses_weights_)) return 0;
  if (const char* const error_text = find_repack_error(format, decompresses_weights_)) {
    reject(*this, error, error_text);
    return -1;
  }
  const auto repack = std::make_shared<repack_record>(format, weights, groups);
  const VELTDataType type = repack->layout().type;
  const auto packed_elements = int64_t(repack->packed_element_count());
  weights_layout_ = weights_layout(format);                // for the serialized parameters
  repack_format_ = format;
  if (!weights.is_constant()) {
    // `try_fuse_dequantization` has set `decompresses_weights_` when it created this operation.
    auto& dequantize = static_cast<affine_dequantize_weights_repack&>(*owner->find_sole_producer(&weights));
    const int64_t padded_output_channels = packed_elements / int64_t(repack->weights_per_output());
    dequantize.repack_for_convolution(static_cast<uint32_t>(format), padded_output_channels, type,
                                      generate_8_bit_blocks, repack);
    return 0;
  }
  auto packed = std::make_unique<TensorConstant>(
      Tensor("repacked(" + weights.name() + ", for=" + output("output")->name() + ")"));
  packed->data_type = type;
  packed->set_shape({packed_elements});
  const bool has_palette_indices = format == weight_format::uint4_block64;
  packed->set_generator(has_palette_indices ? generate_palette_index_blocks : generate_float_blocks,
                        {static_cast<const TensorConstant&>(weights).source}, repack);
  set_input("weights", owner->add_tensor(std::move(packed)));
  return 0;
}

int conv::repack_data(TargetUnit unit) {
  const int status = repack_weights();
  if (unit != TargetUnit::VXA) return status;
  for (const char* name : {"weights", "bias", "custom_lut"})
    if (Tensor* const tensor = find_input(name)) tensor->alignment_hint = 1;
  return status;
}

}  // namespace velt::graph_compiler::op
