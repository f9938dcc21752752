// Converts elements between types, and transposes matrices. All functions run on the calling thread, write only the
// specified elements, and need only the alignment of the element type.
#pragma once

#include "foundation/element.h"

#include <cstddef>

namespace velt {

// Converts n contiguous elements from one type to another, and returns 0. Supports the twelve types with at least 8
// bits. Returns -1 and writes nothing for other types.
// - Floating-point values are truncated toward zero if the destination is an integer type. Integers wrap.
// - Floating-point results are rounded to nearest even.
// - Source and destination must not overlap. They may only start at the same address if destination elements aren't
//   larger than source elements.
int convert_elements(size_t n, VELTDataType source_type, const void* source,
                     VELTDataType destination_type, void* destination);

// Maps quantized integers to real values: value = scale * integer + bias.
struct quantization { float scale = 1, bias = 0; };

// Converts the real values of n contiguous elements, and returns 0. Integers are dequantized to fp32 when they are
// read, and quantized when they are written: rounded to nearest even and saturated, with 0 for NaN. Returns -1 and
// writes nothing for types that `convert_elements` doesn't support.
int convert_values(size_t n, VELTDataType source_type, const void* source, quantization source_quantization,
                   VELTDataType destination_type, void* destination, quantization destination_quantization);

// Options for copies that compute destination = [destination +] factor * source. The factor is converted to the
// destination type, and each product and sum is rounded to this type. For booleans, the product is AND and the sum is
// OR.
struct copy_options {
  quantization source_quantization;  // used if one of the types is floating-point, and the other one an integer
  float factor = 1;
  bool accumulate = false;
  bool round_product = false; // for fp16 with `accumulate`: also rounds the product to fp16 before the addition
  bool adds_zero = false;     // adds 0 to each product, so that no result is -0
};

// The factor of `copy_options` in the forms that kernels need. Without `accumulate`, kernels add `addend` to each
// product: -0 changes nothing.
struct copy_factor { float as_float = 1; uint64_t as_integer = 1; float addend = -0.0f; };
using convert_kernel = void (*)(void* out, const void* in, size_t n, quantization);
using scale_kernel = void (*)(void* out, const void* in, size_t n, copy_factor, bool accumulate, bool round_product);

// A matrix in memory: element (x, y) is data[y * stride + x], in units of elements.
struct matrix_size { size_t width, height; };
struct source_rows { const void* data; size_t stride; };
struct destination_rows { void* data; size_t stride; };

// A conversion between two types, whose kernels are selected once and used for many runs. Source and destination must
// not overlap, except that `convert` works in place if both types are equal.
class element_conversion {
 public:
  // Creates an empty conversion, which must not be used.
  element_conversion() = default;
  // Selects the kernels. If `convert_elements` doesn't support one of the types, the conversion is empty: operator bool
  // returns false, and the conversion must not be used.
  element_conversion(VELTDataType source_type, VELTDataType destination_type, const copy_options& options = {});
  explicit operator bool() const { return convert_kernel_ != nullptr; }

  // Converts n contiguous elements, with the options of the constructor.
  void convert(size_t n, const void* source, void* destination) const;

  // Converts and transposes a matrix like `transpose_2d`. The size is that of the source.
  void convert_transposed(matrix_size size, source_rows source, destination_rows destination,
                          bool streaming = false) const;

  size_t source_size() const { return source_size_; }
  size_t destination_size() const { return destination_size_; }
  bool is_plain_copy() const { return copies_bits_ && !scale_kernel_; }  // whether elements are copied bit by bit
  bool accumulates() const { return accumulate_; }

 private:
  convert_kernel convert_kernel_ = nullptr;
  scale_kernel scale_kernel_ = nullptr;       // null if there is no factor and nothing to add
  size_t source_size_ = 0, destination_size_ = 0;
  bool copies_bits_ = true, accumulate_ = false, round_product_ = false;
  quantization source_quantization_;
  copy_factor factor_;
};

// Transposes a matrix: element (y, x) of the destination becomes element (x, y) of the source, for x < width and y <
// height. Elements have 1, 2, 4 or 8 bytes. Source and destination must not overlap. `streaming` selects non-temporal
// stores, for results too large for the caches.
//
//   transpose_2d(sizeof(float), {.width = columns, .height = rows}, {in, in_stride}, {out, out_stride});
void transpose_2d(size_t element_size, matrix_size size, source_rows source, destination_rows destination,
                  bool streaming = false);

}  // namespace velt
