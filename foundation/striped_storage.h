// Matrices whose columns are split into stripes: the storage format of repacked weights.
#pragma once

#include "foundation/element.h"

namespace velt {

// How the rows of a tensor, or of the stripes of repacked weights, are stored.
struct StorageInfo {
  VELTDataType data_type = 0;
  uint64_t row_bytes = 0;          // a stripe's width for striped storage
  uint32_t alignment = 0;
  uint8_t interleave = 1;
  friend bool operator==(const StorageInfo&, const StorageInfo&) = default;
};

// Returns the size in bytes of ceil(columns * element bytes / width) stripes of `rows` rows, each of which is padded to
// the alignment. Returns nullopt if the width is 0, or after an overflow.
constexpr std::optional<uint64_t> striped_storage_bytes(const StorageInfo& info, uint64_t columns, uint64_t rows) {
  const auto row = checked_mul(columns, uint64_t{element_bytes(info.data_type)});
  const auto stripe = checked_mul(rows, info.row_bytes);
  if (!row || !stripe || info.row_bytes == 0) return std::nullopt;
  const uint64_t alignment = info.alignment ? info.alignment : 1;
  const auto padded = checked_add(*stripe, alignment - 1);
  if (!padded) return std::nullopt;
  return checked_mul(*row / info.row_bytes + (*row % info.row_bytes != 0), *padded / alignment * alignment);
}

// The offset of element (column, row) in bytes is the sum of both functions. Inside a stripe, the elements of
// `interleave` rows (a power of two) are interleaved.
constexpr uint64_t column_offset(const StorageInfo& info, uint64_t element_bytes, uint64_t rows, uint64_t column) {
  const uint64_t stripe = align_up(rows * info.row_bytes, uint64_t{info.alignment ? info.alignment : 1});
  const uint64_t byte = column * element_bytes;
  return byte / info.row_bytes * stripe + byte % info.row_bytes * info.interleave;
}
constexpr uint64_t row_offset(const StorageInfo& info, uint64_t element_bytes, uint64_t row) {
  const uint64_t turn = row % info.interleave;
  return info.row_bytes * (row - turn) + element_bytes * turn;
}

}  // namespace velt
