// Computes how much scratch memory layers with sparse weights claim from the arenas of callers. Callers have measured
// and reserved these sizes, so they must not change. The layers don't use this memory, but scratch buffers of their
// threads.
#include "foundation/checked.h"
#include "foundation/element.h"
#include "kernels/sparse_weights/buffer.h"
#include "kernels/sparse_weights/sparse_weights.h"
#include "ops/fully_connected/classic/fully_connected_filter.h"

namespace velt {
namespace {

constexpr VELTDataType fp16 = VELTDataTypeFloat16, fp32 = VELTDataTypeFloat32;

// Ids of encodings, named as in kernels/sparse_weights/encodings/encodings.h. All other encodings need the same sizes.
enum encoding_id : uint32_t {
  fp32_windows = 0x1ACC1790,
  vxa2_12_16 = 0x0B30D0C8,
  vxa2_14_16 = 0x74E57760,
  vxa2_streams = 0xEDA2A0FD,
  vxa3_12_16 = 0x9F7728B9,
  vxa3_14_16 = 0x66DFF2E5,
  vxa_fp16_slices = 0x25CDCF10,
  vxa_fp32_slices = 0xF28D7EEE,
  vxa_fp32_slices_and_singles = 0xDD778FBE
};

struct layer_properties {
  uint64_t inputs = 0, outputs = 0, rows = 0;
  VELTDataType input_type = 0, output_type = 0;
  VELTDataType bias_type = 0;                    // 0 if there is no bias
  VELTActivationFunction activation = 0;

  bool is_linear() const { return activation == VELTActivationFunctionIdentity; }
  bool has_bias_of_other_type(VELTDataType type) const { return bias_type != no_data_type && bias_type != type; }
};

// The functions below return sizes in bytes: the sum of the buffers that a layer once needed to convert its operands.
// fp16 values have 2 bytes, and fp32 values 4 bytes. Callers still reserve these sizes, so no term may change.

// Returns the size in bytes that callers reserve for layers that once computed one or two rows at a time on a VXA, a
// matrix accelerator. It is the sum of the buffers in which inputs, bias and outputs were converted, whose elements
// have 2 or 4 bytes. Nothing uses this memory anymore, but its size must not change. Which buffers a layer needed was
// decided by kernels that no longer exist, so the conditions can't be derived from today's code.
uint64_t vxa_scratch_size(const layer_properties& layer, uint64_t alignment) {
  const uint64_t fp32_inputs_size = align_up(4 * layer.inputs, alignment);
  const uint64_t fp32_outputs_size = align_up(4 * layer.outputs, alignment);
  const uint64_t fp16_outputs_size = align_up(2 * layer.outputs, alignment);
  const bool has_fp16_output = layer.output_type == fp16, has_fp32_output = layer.output_type == fp32;
  uint64_t row_size = fp32_inputs_size;
  if (layer.has_bias_of_other_type(fp16)) row_size += fp16_outputs_size;
  // Linear layers needed no buffers for fp16 and fp32 outputs, and layers with an activation none for fp32 outputs.
  if (layer.is_linear()) {
    if (!has_fp16_output && !has_fp32_output) row_size += fp32_outputs_size + fp16_outputs_size;
  } else if (!has_fp32_output) {
    row_size += 2 * fp32_outputs_size;
  }
  return (layer.rows < 2 ? row_size : 2 * row_size) + alignment;
}

// Returns the size in bytes that callers reserve for layers that once computed one or two rows at a time on a CPU, in
// fp16 or fp32. Inputs and results of other types were converted in buffers. fp32 inputs were only buffered for a
// single row. Nothing uses this memory anymore, but its size must not change.
uint64_t single_row_scratch_size(const layer_properties& layer, bool has_fp32_weights) {
  const bool has_float_or_no_bias = !layer.has_bias_of_other_type(fp16) || layer.bias_type == fp32;
  const bool computes_in_fp16 =
      !has_fp32_weights && layer.output_type == fp16 && layer.is_linear() && has_float_or_no_bias;
  const bool converts_output = !computes_in_fp16 && layer.output_type != fp32;
  const bool converts_input = layer.input_type != (has_fp32_weights ? fp32 : fp16);
  const uint64_t buffered_rows = layer.rows < 2 ? 1 : 2;
  uint64_t size = 0;
  if (converts_output) size += buffered_rows * align_up(4 * layer.outputs, uint64_t{16});
  if (converts_input && has_fp32_weights) size += align_up(4 * layer.inputs, uint64_t{64});
  if (converts_input && !has_fp32_weights) size += buffered_rows * align_up(2 * layer.inputs, uint64_t{16});
  return size;
}

// Layers with these encodings compute tiles of outputs. A tile has 64 rows of 64 bytes.
constexpr uint64_t tile_rows = 64, tile_size = tile_rows * 64;
constexpr uint64_t buffer_alignment = 128;
constexpr uint64_t max_padding = buffer_alignment - 1;         // before the first aligned address of a buffer

// Returns the size that callers reserve for layers that once computed tiles in fp16.
uint64_t fp16_batch_scratch_size(const layer_properties& layer) {
  const uint64_t input_size = align_up(tile_rows * 2 * layer.inputs, uint64_t{8192}) + max_padding;
  const uint64_t bias_size = layer.has_bias_of_other_type(fp16) ? align_up(2 * layer.outputs, buffer_alignment) : 0;
  uint64_t output_size = 0;
  if (layer.output_type != fp16) output_size = tile_rows * 4 * layer.outputs;
  else if (layer.outputs % 32 != 0) output_size = tile_size;
  return input_size + bias_size + output_size + buffer_alignment;
}

// Returns the size in bytes that callers reserve for layers that once computed tiles in fp32. It is the sum of the
// buffers that were needed for input, bias and output. Nothing uses this memory anymore, but its size must not change.
// `has_single_weights` tells whether the encoding is `vxa_fp32_slices_and_singles`.
uint64_t fp32_batch_scratch_size(const layer_properties& layer, bool has_single_weights) {
  constexpr uint64_t input_alignment = 16384, softmax_alignment = 8192;
  const uint64_t input_size = align_up(tile_rows * 4 * layer.inputs, input_alignment) + max_padding;
  const uint64_t bias_size = layer.has_bias_of_other_type(fp32) ? align_up(4 * layer.outputs, buffer_alignment) : 0;
  const bool is_softmax =
      layer.activation == VELTActivationFunctionSoftmax || layer.activation == VELTActivationFunctionLogSoftmax;
  uint64_t output_size = 0;
  if (layer.output_type == fp32) output_size = layer.outputs % 16 != 0 ? tile_size : 0;
  else output_size = is_softmax ? align_up(tile_rows * 4 * layer.outputs, softmax_alignment) : tile_size;
  if (has_single_weights) return input_size + bias_size + output_size + buffer_alignment;

  // Without single weights, input and bias are buffered twice, and outputs may be converted from fp32.
  const bool converts_output = layer.output_type != fp16 && layer.output_type != fp32;
  const uint64_t fp32_output_size = converts_output ? align_up(layer.outputs, uint64_t{32}) * layer.rows * 4 : 0;
  return 2 * input_size + 2 * bias_size + output_size + fp32_output_size + buffer_alignment;
}

}  // namespace

// Returns how many bytes of scratch memory a layer with sparse weights claims from the caller. The layer doesn't use
// this memory anymore. But each encoding of the weights once had its own kernel, which needed other buffers, and
// callers still reserve these sizes.
uint64_t sparse_layer_scratch_size(const fully_connected_layer_parameters& layer, size_t rows) {
  const std::span<const std::byte> encoded_weights = encoded_weights_span(layer.w_desc.data);
  if (encoded_weights.empty()) return 0;
  const layer_properties properties = {.inputs = layer.i_desc.size[0],
                                       .outputs = layer.o_desc.size[0],
                                       .rows = rows,
                                       .input_type = layer.i_desc.data_type,
                                       .output_type = layer.o_desc.data_type,
                                       .bias_type = layer.bias.data ? layer.bias.data_type : 0,
                                       .activation = layer.activation.function};
  constexpr uint64_t vxa2_alignment = 128, vxa3_alignment = 256;
  const uint32_t encoding = buffer_reader(encoded_weights).encoding_id();
  switch (encoding) {
    case vxa2_12_16: case vxa2_14_16: case vxa2_streams: return vxa_scratch_size(properties, vxa2_alignment);
    case vxa3_12_16: case vxa3_14_16: return vxa_scratch_size(properties, vxa3_alignment);
    case vxa_fp16_slices: return fp16_batch_scratch_size(properties);
    case vxa_fp32_slices: case vxa_fp32_slices_and_singles:
      return fp32_batch_scratch_size(properties, encoding == vxa_fp32_slices_and_singles);
    default: return single_row_scratch_size(properties, encoding == fp32_windows);
  }
}

}  // namespace velt
