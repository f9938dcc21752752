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

constexpr uint64_t align_size(uint64_t size, uint64_t unit) { return align_up(size, unit); }

struct layer_properties {
  uint64_t inputs, outputs, rows;
  VELTDataType input_type, output_type, bias_type;   // `bias_type` is 0 if there is none
  VELTActivationFunction activation;

  bool is_linear() const { return activation == VELTActivationFunctionIdentity; }
};

uint64_t device_scratch_size(const layer_properties& layer, uint64_t alignment) {
  const VELTDataType compute_type = layer.output_type == fp16 && layer.is_linear() ? fp16 : fp32;
  uint64_t size = align_size(align_size(4 * layer.inputs, 64), alignment);
  if (layer.output_type != compute_type) size += align_size(4 * layer.outputs, alignment);
  if (layer.bias_type != 0 && layer.bias_type != fp16) size += align_size(2 * layer.outputs, alignment);
  if (layer.is_linear())
    size += layer.output_type != fp16 && layer.output_type != fp32 ? align_size(2 * layer.outputs, alignment) : 0;
  else if (layer.output_type != fp32) size += align_size(4 * layer.outputs, alignment);
  return (layer.rows < 2 ? size : 2 * size) + alignment;
}

uint64_t single_row_scratch_size(const layer_properties& layer, bool has_fp32_weights) {
  const uint64_t buffered_row_count = layer.rows < 2 ? 1 : 2;
  const bool can_compute_in_fp16 = layer.output_type == fp16 &&
                                   (layer.bias_type == 0 || layer.bias_type == fp16 || layer.bias_type == fp32) &&
                                   layer.is_linear();
  const VELTDataType compute_type = !has_fp32_weights && can_compute_in_fp16 ? fp16 : fp32;
  uint64_t size = layer.output_type != compute_type ? buffered_row_count * align_size(4 * layer.outputs, 16) : 0;
  if (layer.input_type != (has_fp32_weights ? fp32 : fp16))
    size += has_fp32_weights ? align_size(4 * layer.inputs, 64) : buffered_row_count * align_size(2 * layer.inputs, 16);
  return size;
}

uint64_t batch_scratch_size(const layer_properties& layer, uint32_t encoding_id) {
  if (encoding_id == 0x25CDCF10) {
    const uint64_t bias_size = layer.bias_type != 0 && layer.bias_type != fp16 ? align_size(2 * layer.outputs, 128) : 0;
    const uint64_t output_size = layer.output_type != fp16 ? 256 * layer.outputs : layer.outputs % 32 != 0 ? 4096 : 0;
    return align_size(128 * layer.inputs, 8192) + 127 + bias_size + output_size + 128;
  }
  const uint64_t bias_size = layer.bias_type != 0 && layer.bias_type != fp32 ? align_size(4 * layer.outputs, 128) : 0,
                 input_size = align_size(256 * layer.inputs, 16384) + 127;
  const bool is_softmax =
      layer.activation == VELTActivationFunctionSoftmax || layer.activation == VELTActivationFunctionLogSoftmax;
  const uint64_t output_size = layer.output_type != fp32 ? (is_softmax ? align_size(256 * layer.outputs, 8192) : 4096)
                                                : layer.outputs % 16 != 0 ? 4096 : 0;
  if (encoding_id == 0xDD778FBE) return input_size + output_size + bias_size + 128;
  const uint64_t fp32_output_size =
      layer.output_type != fp16 && layer.output_type != fp32 ? align_size(layer.outputs, 32) * layer.rows * 4 : 0;
  return 2 * input_size + fp32_output_size + 2 * bias_size + output_size + 128;
}

}  // namespace

uint64_t sparse_layer_scratch_size(const fully_connected_layer_parameters& layer, size_t rows) {
  const std::span<const std::byte> encoded_weights = encoded_weights_span(layer.w_desc.data);
  if (encoded_weights.empty()) return 0;
  const layer_properties properties{layer.i_desc.size[0], layer.o_desc.size[0], rows, layer.i_desc.data_type,
                                    layer.o_desc.data_type, layer.bias.data ? layer.bias.data_type : 0,
                                    layer.activation.function};
  const uint32_t encoding_id = buffer_reader(encoded_weights).encoding_id();
  switch (encoding_id) {
    case 0x0B30D0C8: case 0x74E57760: case 0xEDA2A0FD: return device_scratch_size(properties, 128);
    case 0x66DFF2E5: case 0x9F7728B9: return device_scratch_size(properties, 256);
    case 0x25CDCF10: case 0xDD778FBE: case 0xF28D7EEE: return batch_scratch_size(properties, encoding_id);
    default: return single_row_scratch_size(properties, encoding_id == 0x1ACC1790);
  }
}

}  // namespace velt
