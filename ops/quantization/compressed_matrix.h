// A matrix of quantized weights that is multiplied by a few vectors without being decompressed to memory. So the
// product takes less time than writing and reading the decompressed weights.
#pragma once

#include "graph/runtime/op_call.h"
#include "kernels/gemm/compressed_outer_products.h"
#include "kernels/gemm/packed_matrix.h"
#include "kernels/quantization/quantization_kernels.h"
#include "kernels/quantization/scaling.h"

namespace velt {

// The weights that an operation of a graph would decompress: integers of 4 or 8 bits with scales, or 4-bit indices into
// a single palette.
class compressed_matrix {
 public:
  // Reads the operands of the operation. If they aren't supported, the matrix can't be multiplied.
  explicit compressed_matrix(const OpCall& decompression);
  bool is_supported() const { return is_supported_; }
  // The memory to which the operation would write the weights. Other operations refer to the weights by this address.
  const void* data() const { return decompressed_.data; }

  // Adds the product of some columns of the matrix and of `vector_count` vectors to `sums`. There is a sum for each of
  // these columns, with padding up to a multiple of 8, and the sums of two vectors are `sums_stride` floats apart.
  // Products are added one by one, in the order of the rows. columns.begin must be a multiple of `column_multiple`.
  void accumulate_product(range columns, const packed_columns& vectors, size_t vector_count, float* sums,
                          size_t sums_stride) const;
  // Two 4-bit codes share a byte.
  size_t column_multiple() const { return element_bits(codes_.data_type) == 4 ? 2 : 1; }
  // Returns how many products with a single vector take less time than decompressing the matrix first.
  size_t max_fast_products() const;

 private:
  // Scales or zero points: one for all columns, or one for each. `tile_stride` is the distance to those of the next
  // tile, or 0 if all rows share them.
  struct column_values {
    view values;
    size_t tile_stride = 0;
  };
  bool read_operands(const dequantizer& weights);
  bool read_codes(const dequantizer& weights);
  bool choose_tile_rows(const dequantizer& weights);
  bool read_column_values(const dequantizer& weights, const view& values, column_values& result) const;
  const float* load_column_values(const column_values& source, size_t first_row, range columns, float* out) const;
  compressed_outer_product_kernels::kernel select_kernel() const;

  view decompressed_, codes_;
  column_values scales_, zero_points_;           // without data if there are none
  nibble_values code_values_{};                  // the values that 4-bit codes stand for
  size_t rows_per_tile_ = k_block_size;          // rows that are multiplied at a time; divides `k_block_size`
  bool is_palettized_ = false;                   // the values of the codes are the weights, so they need no scales
  bool is_supported_ = false;
};

}  // namespace velt
