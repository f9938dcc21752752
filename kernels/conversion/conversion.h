// Elements of one type into another, and matrices into their transposes. Everything here runs on the calling
// thread, writes nothing but the elements it is asked for, and needs no alignment beyond that of the elements.
#pragma once

#include "foundation/element.h"

#include <cstddef>

namespace velt {

// Converts n elements in a row between any two of the twelve types of 8 bits and more. Floats are truncated
// toward zero, integers wrap, and a floating result is rounded to nearest even. Source and destination lie
// apart, or start at one address and the destination's elements are not the larger ones.
// Returns 0; -1, with nothing written, for any other type.
int convert_elements(size_t n, VELTDataType source_type, const void* source,
                     VELTDataType destination_type, void* destination);

// Integers that stand for scale * raw + bias.
struct quantization { float scale = 1, bias = 0; };

// The same for the values that elements stand for: integers on both sides are read and written through their
// quantization, rounded to nearest even and kept within their range; a NaN gives 0. Values pass through fp32.
int convert_values(size_t n, VELTDataType source_type, const void* source, quantization source_values,
                   VELTDataType destination_type, void* destination, quantization destination_values);

// What a copy does besides converting: the new element is converted * factor, and the old one is added if it
// accumulates. The factor is converted to the destination's type like an element, and every product and sum is
// rounded to that type. For truth values the product is AND and the sum is OR.
struct copy_terms {
  quantization source;        // counts between floats and integers
  float factor = 1;
  bool accumulate = false;
  bool round_product = false; // fp16 with a factor and a sum: round twice, the product first; else only the sum
  bool from_zero = false;     // the new element is added to 0, which leaves no -0
};

// The kernels behind a conversion. Products are added to `begin`, where nothing is accumulated: -0 leaves all as it is.
struct copy_factor { float real = 1; uint64_t whole = 1; float begin = -0.0f; };
using convert_kernel = void (*)(void* to, const void* from, size_t n, quantization);
using update_kernel = void (*)(void* to, const void* values, size_t n, copy_factor, bool accumulate,
                               bool round_product);

// A conversion that is chosen once and used for many pieces. Source and destination lie apart; a run between equal
// types may also work exactly in place.
class element_conversion {
 public:
  // Moves nothing.
  element_conversion() = default;
  // Any type but the twelve gives a conversion that is false and must not be used.
  element_conversion(VELTDataType source_type, VELTDataType destination_type, const copy_terms& terms = {});
  explicit operator bool() const { return convert_ != nullptr; }

  // destination[i] from source[i] for i < n.
  void run(size_t n, const void* source, void* destination) const;

  // destination[x * destination_stride + y] from source[y * source_stride + x] for x < width, y < height.
  void tile(size_t width, size_t height, const void* source, size_t source_stride,
            void* destination, size_t destination_stride, bool streaming = false) const;

  size_t source_size() const { return source_size_; }
  size_t destination_size() const { return destination_size_; }
  bool moves_bytes() const { return same_bytes_ && !update_; }     // and does nothing else
  bool accumulates() const { return accumulate_; }

 private:
  convert_kernel convert_ = nullptr;
  update_kernel update_ = nullptr;       // null without factor and sum
  size_t source_size_ = 0, destination_size_ = 0;
  bool same_bytes_ = true, accumulate_ = false, round_product_ = false;
  quantization source_values_;
  copy_factor factor_;
};

// destination[x * destination_stride + y] = source[y * source_stride + x] for x < width, y < height: elements
// of 1, 2, 4 or 8 bytes, strides in elements, both sides apart. `streaming` writes past the caches: for results
// that would not stay in them.
void transpose_2d(size_t element_size, size_t width, size_t height, const void* source, size_t source_stride,
                  void* destination, size_t destination_stride, bool streaming = false);

}  // namespace velt
