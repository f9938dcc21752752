// Conversions between element types, and transposes of matrices. All functions run on the calling thread, and write
// nothing but the specified elements. These only need the alignment of their type.
#pragma once

#include "foundation/element.h"

#include <cstddef>

namespace velt {

// Converts n contiguous elements between any two of the twelve types with at least 8 bits, and returns 0.
// Floating-point values are truncated toward zero, integers wrap, and floating-point results are rounded to nearest
// even. Source and destination must not overlap, or must start at the same address and have destination elements that
// aren't larger. Returns -1, with nothing written, for other types.
int convert_elements(size_t n, VELTDataType source_type, const void* source,
                     VELTDataType destination_type, void* destination);

// Parameters of quantized integers, which represent scale * integer + bias.
struct quantization { float scale = 1, bias = 0; };

// Converts the values that elements represent, through fp32. Integers are dequantized if they are the source, and
// quantized if they are the destination: rounded to nearest even and saturated, with 0 for NaN. Otherwise like
// `convert_elements`.
int convert_values(size_t n, VELTDataType source_type, const void* source, quantization source_quantization,
                   VELTDataType destination_type, void* destination, quantization destination_quantization);

// What a copy does besides converting elements: it multiplies them by a factor, and adds them to the old ones if it
// accumulates. The factor is converted to the type of the destination like an element, and every product and sum is
// rounded to that type. For booleans, the product is AND and the sum is OR.
struct copy_options {
  quantization source_quantization;  // between floating-point and integer types
  float factor = 1;
  bool accumulate = false;
  bool round_product = false; // fp16 with factor and sum: rounds the product, too, and not only the sum
  bool adds_zero = false;     // adds elements to 0, so that no result is -0
};

// The kernels of a conversion. If they don't accumulate, they add products to `addend`, where -0 changes nothing.
struct copy_factor { float as_float = 1; uint64_t as_integer = 1; float addend = -0.0f; };
using convert_kernel = void (*)(void* out, const void* in, size_t n, quantization);
using update_kernel = void (*)(void* out, const void* in, size_t n, copy_factor, bool accumulate,
                               bool round_product);

// A conversion that is chosen once, and used for many runs. Source and destination must not overlap, except that
// `convert` also works in place if both types are the same.
class element_conversion {
 public:
  // Creates a conversion that must not be used.
  element_conversion() = default;
  // If one of the types isn't one of the twelve, the conversion is false and must not be used.
  element_conversion(VELTDataType source_type, VELTDataType destination_type, const copy_options& options = {});
  explicit operator bool() const { return convert_ != nullptr; }

  // Converts n contiguous elements.
  void convert(size_t n, const void* source, void* destination) const;

  // Converts and transposes a matrix: source[y * source_stride + x] becomes destination[x * destination_stride + y],
  // for x < width and y < height.
  void convert_transposed(size_t width, size_t height, const void* source, size_t source_stride,
                          void* destination, size_t destination_stride, bool streaming = false) const;

  size_t source_size() const { return source_size_; }
  size_t destination_size() const { return destination_size_; }
  bool is_plain_copy() const { return has_same_type_ && !update_; }  // without any other step
  bool accumulates() const { return accumulate_; }

 private:
  convert_kernel convert_ = nullptr;
  update_kernel update_ = nullptr;       // null without a factor and a sum
  size_t source_size_ = 0, destination_size_ = 0;
  bool has_same_type_ = true, accumulate_ = false, round_product_ = false;
  quantization source_quantization_;
  copy_factor factor_;
};

// Transposes a matrix: destination[x * destination_stride + y] = source[y * source_stride + x], for x < width and y <
// height. Elements have 1, 2, 4 or 8 bytes, strides are in elements, and both sides must not overlap. `streaming` uses
// non-temporal stores, for results that would not stay in the caches.
void transpose_2d(size_t element_size, size_t width, size_t height, const void* source, size_t source_stride,
                  void* destination, size_t destination_stride, bool streaming = false);

}  // namespace velt
