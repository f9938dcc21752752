// What layers with sparse weights claim from the arenas of callers who bring their own memory. The layer itself works
// in memory of its threads; the sizes are those that callers have measured and reserved.
#include "foundation/checked.h"
#include "foundation/element.h"
#include "kernels/sparse_weights/block.h"
#include "kernels/sparse_weights/sparse_weights.h"
#include "ops/fully_connected/classic/fully_connected_filter.h"

namespace velt {
namespace {

constexpr VELTDataType fp16 = VELTDataTypeFloat16, fp32 = VELTDataTypeFloat32;

constexpr uint64_t up(uint64_t size, uint64_t unit) { return align_up(size, unit); }

struct layer_sizes {
  uint64_t inputs, outputs, rows;
  VELTDataType input, output, bias;                  // bias: 0 without one
  VELTActivationFunction activation;

  bool is_linear() const { return activation == VELTActivationFunctionIdentity; }
};

uint64_t for_vxa(const layer_sizes& l, uint64_t unit) {
  const VELTDataType computed = l.output == fp16 && l.is_linear() ? fp16 : fp32;
  uint64_t size = up(up(4 * l.inputs, 64), unit);
  if (l.output != computed) size += up(4 * l.outputs, unit);
  if (l.bias != 0 && l.bias != fp16) size += up(2 * l.outputs, unit);
  if (l.is_linear()) size += l.output != fp16 && l.output != fp32 ? up(2 * l.outputs, unit) : 0;
  else if (l.output != fp32) size += up(4 * l.outputs, unit);
  return (l.rows < 2 ? size : 2 * size) + unit;
}

uint64_t for_single_rows(const layer_sizes& l, bool is_fp32) {
  const uint64_t most = l.rows < 2 ? 1 : 2;
  const bool stays_half = l.output == fp16 && (l.bias == 0 || l.bias == fp16 || l.bias == fp32) && l.is_linear();
  const VELTDataType computed = !is_fp32 && stays_half ? fp16 : fp32;
  uint64_t size = l.output != computed ? most * up(4 * l.outputs, 16) : 0;
  if (l.input != (is_fp32 ? fp32 : fp16)) size += is_fp32 ? up(4 * l.inputs, 64) : most * up(2 * l.inputs, 16);
  return size;
}

uint64_t for_batches(const layer_sizes& l, uint32_t id) {
  if (id == 0x25CDCF10) {
    const uint64_t bias = l.bias != 0 && l.bias != fp16 ? up(2 * l.outputs, 128) : 0;
    const uint64_t results = l.output != fp16 ? 256 * l.outputs : l.outputs % 32 != 0 ? 4096 : 0;
    return up(128 * l.inputs, 8192) + 127 + bias + results + 128;
  }
  const uint64_t bias = l.bias != 0 && l.bias != fp32 ? up(4 * l.outputs, 128) : 0, x = up(256 * l.inputs, 16384) + 127;
  const bool needs_rows =
      l.activation == VELTActivationFunctionSoftmax || l.activation == VELTActivationFunctionLogSoftmax;
  const uint64_t results = l.output != fp32 ? (needs_rows ? up(256 * l.outputs, 8192) : 4096)
                                            : l.outputs % 16 != 0 ? 4096 : 0;
  if (id == 0xDD778FBE) return x + results + bias + 128;
  const uint64_t all_rows = l.output != fp16 && l.output != fp32 ? up(l.outputs, 32) * l.rows * 4 : 0;
  return 2 * x + all_rows + 2 * bias + results + 128;
}

}  // namespace

uint64_t sparse_scratch_size(const fully_connected_layer_parameters& layer, size_t rows) {
  const std::span<const std::byte> block = sparse_weights_at(layer.w_desc.data);
  if (block.empty()) return 0;
  const layer_sizes sizes{layer.i_desc.size[0], layer.o_desc.size[0], rows, layer.i_desc.data_type,
                          layer.o_desc.data_type, layer.bias.data ? layer.bias.data_type : 0,
                          layer.activation.function};
  const uint32_t id = block_reader(block).id();
  switch (id) {
    case 0x0B30D0C8: case 0x74E57760: case 0xEDA2A0FD: return for_vxa(sizes, 128);
    case 0x66DFF2E5: case 0x9F7728B9: return for_vxa(sizes, 256);
    case 0x25CDCF10: case 0xDD778FBE: case 0xF28D7EEE: return for_batches(sizes, id);
    default: return for_single_rows(sizes, id == 0x1ACC1790);
  }
}

}  // namespace velt
