// A matrix of compressed weights that is multiplied by a few vectors without being decompressed as a whole. So the
// product takes less time than writing and reading the decompressed weights.
#pragma once

#include "graph/runtime/op_call.h"
#include "kernels/gemm/compressed_outer_products.h"
#include "kernels/gemm/packed_matrix.h"
#include "kernels/quantization/scaling.h"

namespace velt {

// The weights that an operation of a graph would decompress. They are quantized values with scales, or indices into
// palettes.
class compressed_matrix {
 public:
  // Reads the operands of the operation. If they aren't supported, the matrix can't be multiplied.
  explicit compressed_matrix(const OpCall& decompression);
  bool is_supported() const { return is_supported_; }
  // The memory that the operation would write. `accumulate_product` uses it as a buffer.
  const void* data() const { return decompressed_.data; }

  // Adds the product of some columns of the matrix and of `vector_count` vectors to `sums`. There is a sum for each of
  // these columns, with padding up to a multiple of 8, and the sums of two vectors are `sums_stride` floats apart.
  // Products are added one by one, in the order of the rows.
  //
  // columns.begin must be a multiple of `column_multiple`. Threads may multiply different columns at the same time.
  void accumulate_product(range columns, const packed_columns& vectors, size_t vector_count, float* sums,
                          size_t sums_stride) const;
  size_t column_multiple() const { return column_multiple_; }
  // Returns how many products with a single vector take less time than decompressing the matrix first.
  size_t max_fast_products() const;

 private:
  // A matrix with an entry for each block of the weights: a quantized value, a scale, a zero point or a palette.
  struct block_entries {
    view entries;                                // without data if there are none
    size_t block_rows = 1, block_columns = 1;    // of the weights that share an entry
    view slice(range rows, range columns) const;
  };
  void read_scaled_weights(const OpCall& decompression);
  void read_palettized_weights(const OpCall& decompression);
  bool read_scales(const view& scales, block_entries& result);
  void restrict_tiles(const block_entries& blocks);
  bool can_dequantize_in_registers() const;
  size_t count_tile_rows(size_t column_count) const;

  compressed_outer_product_kernels::kernel select_kernel() const;
  compressed_outer_products read_codes(range rows, range columns, float* buffer) const;
  compressed_outer_products decompress_tile(range rows, range columns, void* buffer) const;
  bool decompress(range rows, range columns, void* out) const;

  view decompressed_;
  dequantizer dequantizer_;                      // describes the whole matrix
  block_entries codes_, scales_, zero_points_, palettes_;
  size_t row_multiple_ = 1, column_multiple_ = 1;  // tiles begin at multiples of these
  bool is_supported_ = false, dequantizes_in_registers_ = false;
};

}  // namespace velt
