#include "kernels/conversion/conversion_table.h"

#include <algorithm>
#include <bit>
#include <cassert>

namespace velt {
namespace {

constexpr size_t piece = 512;            // elements that wait in a buffer between two kernels

const conversion_table& kernels() { return for_this_processor(conversions); }

copy_factor factor_of(VELTDataType type, float x) {
  copy_factor factor{x, x != 0};         // truth values: true, NaN included
  with_type(type, [&]<class T>(std::type_identity<T>) {
    if constexpr (std::is_integral_v<T>) factor.whole = static_cast<std::make_unsigned_t<T>>(truncate_to<T>(x));
    else if constexpr (!std::is_same_v<T, boolean>) factor.real = to_float(from_float<T>(x));
  });
  return factor;
}

}  // namespace

int convert_elements(size_t n, VELTDataType source_type, const void* source,
                     VELTDataType destination_type, void* destination) {
  const element_conversion conversion(source_type, destination_type);
  if (!conversion) return -1;
  conversion.run(n, source, destination);
  return 0;
}

int convert_values(size_t n, VELTDataType source_type, const void* source, quantization source_values,
                   VELTDataType destination_type, void* destination, quantization destination_values) {
  const element_conversion read(source_type, VELTDataTypeFloat32, {.source = source_values});
  const element_conversion shape(VELTDataTypeFloat32, destination_type);
  if (!read || !shape) return -1;
  if (destination_type == VELTDataTypeFloat32) return read.run(n, source, destination), 0;
  const convert_kernel store = kernels().store_values[whole_byte_types::index(destination_type)];
  float values[piece];
  for (size_t i = 0; i < n; i += piece) {
    const size_t count = std::min(piece, n - i);
    read.run(count, static_cast<const std::byte*>(source) + i * read.source_size(), values);
    store(static_cast<std::byte*>(destination) + i * shape.destination_size(), values, count, destination_values);
  }
  return 0;
}

element_conversion::element_conversion(VELTDataType source_type, VELTDataType destination_type, const copy_terms& terms)
    : source_size_(element_bytes(source_type)), destination_size_(element_bytes(destination_type)),
      same_bytes_(source_type == destination_type), accumulate_(terms.accumulate),
      round_product_(terms.round_product), source_values_(terms.source) {
  const size_t from = whole_byte_types::index(source_type), to = whole_byte_types::index(destination_type);
  if (from == whole_byte_types::size || to == whole_byte_types::size) return;
  convert_ = kernels().convert[from][to];
  if (terms.factor == 1 && !terms.accumulate && !terms.from_zero) return;
  update_ = kernels().update[to];
  factor_ = factor_of(destination_type, terms.factor);
  if (terms.from_zero) factor_.begin = 0;
}

void element_conversion::run(size_t n, const void* source, void* destination) const {
  if (!update_) return convert_(destination, source, n, source_values_);
  if (same_bytes_) return update_(destination, source, n, factor_, accumulate_, round_product_);
  alignas(64) std::byte values[piece * sizeof(uint64_t)];
  for (size_t i = 0; i < n; i += piece) {
    const size_t count = std::min(piece, n - i);
    convert_(values, static_cast<const std::byte*>(source) + i * source_size_, count, source_values_);
    update_(static_cast<std::byte*>(destination) + i * destination_size_, values, count, factor_, accumulate_,
            round_product_);
  }
}

// Blocks of the source are turned in a buffer, then converted row by row: long pieces of the destination's rows,
// whole cache lines of the source's. Where the destination's rows are short, such as pixels, they are converted first.
void element_conversion::tile(size_t width, size_t height, const void* source, size_t source_stride,
                              void* destination, size_t destination_stride, bool streaming) const {
  if (moves_bytes())
    return transpose_2d(source_size_, width, height, source, source_stride, destination, destination_stride, streaming);
  constexpr size_t line = 64, area = 256 * line, short_row = 4;
  alignas(line) std::byte turned[area];
  const auto from = [&](size_t x, size_t y) {
    return static_cast<const std::byte*>(source) + (y * source_stride + x) * source_size_;
  };
  const auto to = [&](size_t x, size_t y) {
    return static_cast<std::byte*>(destination) + (x * destination_stride + y) * destination_size_;
  };
  const auto length_of = [](size_t rows, size_t size) { return area / rows / size / line * line; };
  if (height <= short_row && !accumulate_) {
    const size_t length = length_of(short_row, destination_size_);
    for (size_t x = 0; x < width; x += length) {
      const size_t w = std::min(length, width - x);
      for (size_t y = 0; y < height; ++y) run(w, from(x, y), turned + y * length * destination_size_);
      transpose_2d(destination_size_, w, height, turned, length, to(x, 0), destination_stride);
    }
    return;
  }
  const size_t block_width = std::clamp<size_t>(width, 1, line / source_size_),
               length = length_of(block_width, source_size_);
  for (size_t y = 0; y < height; y += length)
    for (size_t x = 0; x < width; x += block_width) {
      const size_t w = std::min(block_width, width - x), h = std::min(length, height - y);
      for (size_t i = 0; i < h && x + w < width; ++i)        // rows lie too far apart for the processor to foresee them
        __builtin_prefetch(from(x, y + i) + line);
      transpose_2d(source_size_, w, h, from(x, y), source_stride, turned, length);
      for (size_t i = 0; i < w; ++i) run(h, turned + i * length * source_size_, to(x + i, y));
    }
}

void transpose_2d(size_t element_size, size_t width, size_t height, const void* source, size_t source_stride,
                  void* destination, size_t destination_stride, bool streaming) {
  assert(std::has_single_bit(element_size) && element_size <= 8);
  const transpose_table& table = for_this_processor(transposes);
  table.by_size[std::countr_zero(element_size)](width, height, static_cast<const std::byte*>(source), source_stride,
                                                static_cast<std::byte*>(destination), destination_stride, streaming);
}

}  // namespace velt
