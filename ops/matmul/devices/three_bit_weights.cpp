#include "ops/matmul/devices/three_bit_weights.h"

#include "foundation/message.h"
#include "foundation/target.h"

#include <algorithm>
#include <cstring>

namespace velt {
namespace {

constexpr uint64_t table_bytes = 16, padding = 48, columns_together = 512;

constexpr bool is_multiple(uint64_t n, uint64_t of) { return of != 0 && n % of == 0; }

bool is_supported(const three_bit_matrix& m) {
  return m.type == VELTDataTypeBFloat16 && m.compute_type == VELTDataTypeFloat32;
}
bool has_whole_blocks(const three_bit_matrix& m) { return is_multiple(m.n, m.n_block) && is_multiple(m.k, m.k_block); }

// Four neighbouring columns of three rows, 4 bits each.
struct packed_words { uint16_t row[3] = {}; };

// `indices`: for every column those of four rows, 3 bits each. Those of the first three rows lie in the lower bits. The
// fourth one is what bits s to s + 2 of (W0 >> 3) + (W1 >> 2) + (W2 >> 1) say for the column at bit s: an upper bit is
// set where the sum would say otherwise without it.
packed_words pack(const uint16_t (&indices)[4]) {
  packed_words words;
  auto& w = words.row;
  for (unsigned column = 0; column < 4; ++column)
    for (unsigned row = 0; row < 3; ++row)
      w[row] = static_cast<uint16_t>(w[row] | (indices[column] >> (3 * row) & 7) << (4 * column));
  for (unsigned column = 0; column < 4; ++column)
    for (unsigned bit = 0; bit < 3; ++bit) {
      const unsigned sum = (w[0] >> 3) + (w[1] >> 2) + (w[2] >> 1), wanted = indices[column] >> (9 + bit) & 1;
      if ((sum >> (4 * column + bit) & 1) != wanted) w[bit] = static_cast<uint16_t>(w[bit] | 8 << (4 * column));
    }
  return words;
}

}  // namespace

bool three_bit_lut_matvec_eligible(const three_bit_matrix& m, int32_t target) {
  return get_target_hardware(target).vxa_generation >= 3 && is_supported(m) && has_whole_blocks(m) &&
         m.n % 128 == 0 && m.k % 4 == 0 && m.n_block % 128 == 0 && m.k_block % 4 == 0;
}

int64_t three_bit_lut_matvec_indices_size(const three_bit_matrix& m) {
  if (!is_supported(m)) return refuse_with_errno("VELT 3bit matvec unsupported data types");
  if (m.k % 4 != 0) return refuse_with_errno("VELT 3bit matvec get indices size failed");
  const uint64_t line = m.n / columns_together * columns_together / 2 + (m.n % columns_together + 1) / 2;
  return static_cast<int64_t>(line * (m.k / 4 * 3));
}

int64_t three_bit_lut_matvec_lut_size(const three_bit_matrix& m) {
  if (!is_supported(m)) return refuse_with_errno("VELT 3bit matvec unsupported data types");
  if (!has_whole_blocks(m)) return refuse_with_errno("VELT 3bit matvec get packed lut size failed");
  return static_cast<int64_t>((m.n / m.n_block) * (m.k / m.k_block) * table_bytes + padding);
}

int64_t three_bit_lut_matvec_scratch_size(const three_bit_matrix& m) {
  if (!is_supported(m) || m.n_block == 0 || m.k_block == 0) return -1;
  return int64_t{static_cast<uint32_t>((m.k / m.k_block) * (m.n / m.n_block) * 32)} + 2112;
}

int three_bit_lut_matvec_pack_lut(const three_bit_matrix& m, const std::byte* tables, std::byte* packed) {
  if (!is_supported(m) || !has_whole_blocks(m)) return refuse_with_errno("VELT 3bit matvec pack lut failed");
  const uint64_t n_blocks = m.n / m.n_block, k_blocks = m.k / m.k_block;
  for (uint64_t j = 0; j < k_blocks; ++j)
    for (uint64_t i = 0; i < n_blocks; ++i, packed += table_bytes)
      std::memcpy(packed, tables + (i * k_blocks + j) * table_bytes, table_bytes);
  std::memset(packed, 0, padding);
  return 0;
}

int three_bit_lut_matvec_pack_indices(const three_bit_matrix& m, const std::byte* indices, std::byte* packed) {
  if (!is_supported(m) || m.n % 4 != 0 || m.k % 4 != 0)
    return refuse_with_errno("VELT 3bit matvec pack indices failed");
  const uint64_t rows = m.k / 4 * 3;
  for (uint64_t begin = 0; begin < m.n; begin += columns_together) {
    const uint64_t columns = std::min(columns_together, m.n - begin), line = columns / 2;
    for (uint64_t column = 0; column < columns; column += 4)
      for (uint64_t k = 0; k < m.k; k += 4) {
        uint16_t four_rows[4];                         // 12 bits begin with a byte, or in its middle
        for (uint64_t i = 0; i < 4; ++i) {
          const uint64_t bit = 3 * ((begin + column + i) * m.k + k);
          uint16_t bytes;
          std::memcpy(&bytes, indices + bit / 8, sizeof bytes);
          four_rows[i] = bytes >> bit % 8 & 0xfff;
        }
        const packed_words words = pack(four_rows);
        for (uint64_t row = 0; row < 3; ++row)
          std::memcpy(packed + (k / 4 * 3 + row) * line + column / 2, &words.row[row], sizeof words.row[row]);
      }
    packed += rows * line;
  }
  return 0;
}

}  // namespace velt
