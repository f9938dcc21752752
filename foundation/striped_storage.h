// The storage format of repacked weights. The columns of a matrix are split into stripes of equal width, which are
// stored one after the other.
#pragma once

#include "foundation/element.h"

namespace velt {

// Describes how the rows of a matrix, or of each stripe of a matrix, are stored.
struct StorageInfo {
  VELTDataType data_type = 0;
  uint64_t row_bytes = 0;          // the size of a row; in striped storage, the width of a stripe
  uint32_t alignment = 0;
  uint8_t interleave = 1;
  friend bool operator==(const StorageInfo&, const StorageInfo&) = default;
};

// Returns the size of a matrix in bytes. Each stripe has `rows` rows of `info.row_bytes` bytes, and is padded to the
// alignment. Returns nullopt if `info.row_bytes` is 0, or after an overflow.
constexpr std::optional<uint64_t> striped_storage_bytes(const StorageInfo& info, uint64_t columns, uint64_t rows) {
  const auto row_size = checked_mul(columns, uint64_t{element_bytes(info.data_type)});
  const auto stripe_bytes = checked_mul(rows, info.row_bytes);
  if (!row_size || !stripe_bytes || info.row_bytes == 0) return std::nullopt;
  uint64_t stripe_count = *row_size / info.row_bytes;
  if (*row_size % info.row_bytes != 0) ++stripe_count;
  const uint64_t alignment = info.alignment ? info.alignment : 1;
  const auto max_padded_stripe_bytes = checked_add(*stripe_bytes, alignment - 1);
  if (!max_padded_stripe_bytes) return std::nullopt;
  const uint64_t padded_stripe_bytes = *max_padded_stripe_bytes / alignment * alignment;
  return checked_mul(stripe_count, padded_stripe_bytes);
}

// The byte offset of an element is column_offset(...) + row_offset(...). Within a stripe, the elements of `interleave`
// successive rows (a power of two) are interleaved.
constexpr uint64_t column_offset(const StorageInfo& info, uint64_t element_bytes, uint64_t rows, uint64_t column) {
  const uint64_t alignment = info.alignment ? info.alignment : 1;
  const uint64_t padded_stripe_bytes = align_up(rows * info.row_bytes, alignment);
  const uint64_t byte_in_row = column * element_bytes;
  const uint64_t stripe = byte_in_row / info.row_bytes;
  const uint64_t byte_in_stripe_row = byte_in_row % info.row_bytes;
  return stripe * padded_stripe_bytes + byte_in_stripe_row * info.interleave;
}
constexpr uint64_t row_offset(const StorageInfo& info, uint64_t element_bytes, uint64_t row) {
  const uint64_t row_in_group = row % info.interleave;
  return info.row_bytes * (row - row_in_group) + element_bytes * row_in_group;
}

}  // namespace velt
