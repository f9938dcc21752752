// Converts the operations of a graph that decompress weights to the arguments of `dequantize` and `depalettize`.
#pragma once

#include "graph/runtime/op_call.h"
#include "kernels/quantization/scaling.h"

namespace velt {

// Returns the arguments of `dequantize` for a dequantization operation. Supports all such operations except those with
// repacked weights. If an operand has no data, neither does its view in the result.
dequantizer read_dequantizer(const OpCall& call);

// Weights that are indices into palettes. `table` has the sizes [palettes along each dimension of `indices`...,
// entries, elements of an entry].
struct palettized_weights {
  view out, indices, table;
  size_t rows_per_palette() const { return indices.size[0] / table.size[0]; }
};
// Returns the operands of a depalettizing operation. If all indices share a palette, they may be a packed stream of
// bits, which is then described as a tensor with the shape of the weights.
palettized_weights read_palettized_weights(const OpCall& call);
// Weights with a single palette of 16 floats are 4-bit codes with a lookup table. Returns nullopt for other weights,
// and for those that `depalettize` would reject.
std::optional<dequantizer> view_as_quantized(const palettized_weights& weights);

}  // namespace velt
