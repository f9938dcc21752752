#include "ops/matmul/devices/three_bit_weights.h"

#include "foundation/message.h"
#include "foundation/target.h"

#include <algorithm>
#include <cstring>

namespace velt {
namespace {

constexpr uint64_t table_size = 16, table_padding = 48, block_columns = 512;

constexpr bool is_multiple(uint64_t n, uint64_t divisor) { return divisor != 0 && n % divisor == 0; }

bool has_supported_types(const three_bit_matrix& m) {
  return m.type == VELTDataTypeBFloat16 && m.compute_type == VELTDataTypeFloat32;
}
bool is_divisible_into_blocks(const three_bit_matrix& m) {
  return is_multiple(m.n, m.n_block) && is_multiple(m.k, m.k_block);
}

// Packed indices of four adjacent columns: a word for each of three rows, with 4 bits per column.
struct packed_words { uint16_t row_words[3] = {}; };

// Returns the bits that the hardware decodes as the index of the fourth row: for the column at bit s, bits s to s + 2.
unsigned decode_fourth_row(const uint16_t (&row_words)[3]) {
  return (row_words[0] >> 3) + (row_words[1] >> 2) + (row_words[2] >> 1);
}

// Packs the 3-bit indices of four rows and four columns, which are 48 bits, into three words of 16 bits. indices[c] has
// the 12 bits of column c, beginning with row 0 in its lowest bits. A packed word has 4 bits for each column: the lower
// three are the index of the word's own row. The three upper bits that a column has in the words encode its index in
// the fourth row. The hardware computes it as the sum (word 0 >> 3) + (word 1 >> 2) + (word 2 >> 1), so the upper bit
// of word i is added to bit i of the index. It is set if the hardware would otherwise decode a wrong bit.
packed_words pack_indices(const uint16_t (&indices)[4]) {
  packed_words words;
  uint16_t(&row_words)[3] = words.row_words;
  for (unsigned column = 0; column < 4; ++column)
    for (unsigned row = 0; row < 3; ++row) {
      const unsigned index = indices[column] >> (3 * row) & 7;
      row_words[row] = static_cast<uint16_t>(row_words[row] | index << (4 * column));
    }
  for (unsigned column = 0; column < 4; ++column)
    for (unsigned bit = 0; bit < 3; ++bit) {
      const unsigned expected_bit = indices[column] >> (9 + bit) & 1;
      const unsigned decoded_bit = decode_fourth_row(row_words) >> (4 * column + bit) & 1;
      // The decoded bits are a sum. The upper bit adds 1 at the position of the decoded bit, so it can't change the
      // lower ones, which are already correct.
      constexpr unsigned upper_bit = 8;
      if (decoded_bit != expected_bit)
        row_words[bit] = static_cast<uint16_t>(row_words[bit] | upper_bit << (4 * column));
    }
  return words;
}

// Returns 12 bits: four adjacent 3-bit indices, beginning with index number `first_index`.
uint16_t read_four_indices(const std::byte* indices, uint64_t first_index) {
  const uint64_t bit_offset = 3 * first_index;
  uint16_t packed_bits;
  std::memcpy(&packed_bits, indices + bit_offset / 8, sizeof packed_bits);
  return packed_bits >> bit_offset % 8 & 0xfff;
}

// Packs the indices of four adjacent columns. `indices` has the k indices of each column one after another, with 3 bits
// each. Four indices of each of the four columns result in three words, one in each of three packed rows. For example,
// 8 indices per column result in 6 packed rows. `packed` points to the word of the four columns in the first packed
// row.
void pack_columns(const three_bit_matrix& matrix, const std::byte* indices, uint64_t first_column, std::byte* packed,
                  uint64_t packed_row_bytes) {
  for (uint64_t k = 0; k < matrix.k; k += 4) {
    uint16_t indices_of_columns[4];
    for (uint64_t i = 0; i < 4; ++i)
      indices_of_columns[i] = read_four_indices(indices, (first_column + i) * matrix.k + k);
    const packed_words words = pack_indices(indices_of_columns);
    for (const uint16_t word : words.row_words) {
      std::memcpy(packed, &word, sizeof word);
      packed += packed_row_bytes;
    }
  }
}

}  // namespace

bool three_bit_lut_matvec_eligible(const three_bit_matrix& m, int32_t target) {
  return get_target_hardware(target).vxa_generation >= 3 && has_supported_types(m) && is_divisible_into_blocks(m) &&
         m.n % 128 == 0 && m.k % 4 == 0 && m.n_block % 128 == 0 && m.k_block % 4 == 0;
}

int64_t three_bit_lut_matvec_indices_size(const three_bit_matrix& m) {
  if (!has_supported_types(m)) return report_failure_with_errno("VELT 3bit matvec unsupported data types");
  if (m.k % 4 != 0) return report_failure_with_errno("VELT 3bit matvec get indices size failed");
  const uint64_t row_bytes = m.n / block_columns * block_columns / 2 + (m.n % block_columns + 1) / 2;
  const uint64_t packed_rows = m.k / 4 * 3;
  return static_cast<int64_t>(row_bytes * packed_rows);
}

int64_t three_bit_lut_matvec_lut_size(const three_bit_matrix& m) {
  if (!has_supported_types(m)) return report_failure_with_errno("VELT 3bit matvec unsupported data types");
  if (!is_divisible_into_blocks(m)) return report_failure_with_errno("VELT 3bit matvec get packed lut size failed");
  return static_cast<int64_t>((m.n / m.n_block) * (m.k / m.k_block) * table_size + table_padding);
}

int64_t three_bit_lut_matvec_scratch_size(const three_bit_matrix& m) {
  if (!has_supported_types(m) || m.n_block == 0 || m.k_block == 0) return -1;
  constexpr uint64_t bytes_per_block = 32;
  constexpr int64_t fixed_bytes = 2112;
  const uint64_t block_count = (m.k / m.k_block) * (m.n / m.n_block);
  return int64_t{static_cast<uint32_t>(block_count * bytes_per_block)} + fixed_bytes;
}

int three_bit_lut_matvec_pack_lut(const three_bit_matrix& matrix, const std::byte* tables, std::byte* packed) {
  if (!has_supported_types(matrix) || !is_divisible_into_blocks(matrix))
    return report_failure_with_errno("VELT 3bit matvec pack lut failed");
  const uint64_t n_blocks = matrix.n / matrix.n_block, k_blocks = matrix.k / matrix.k_block;
  for (uint64_t k_block = 0; k_block < k_blocks; ++k_block)
    for (uint64_t n_block = 0; n_block < n_blocks; ++n_block) {
      std::memcpy(packed, tables + (n_block * k_blocks + k_block) * table_size, table_size);
      packed += table_size;
    }
  std::memset(packed, 0, table_padding);
  return 0;
}

// Packs up to 512 columns (`block_columns`) at a time. Every four rows of 3-bit indices become three packed rows with 4
// bits per column. So a packed row has half as many bytes as there are columns.
int three_bit_lut_matvec_pack_indices(const three_bit_matrix& matrix, const std::byte* indices, std::byte* packed) {
  if (!has_supported_types(matrix) || matrix.n % 4 != 0 || matrix.k % 4 != 0)
    return report_failure_with_errno("VELT 3bit matvec pack indices failed");
  const uint64_t packed_rows = matrix.k / 4 * 3;
  for (uint64_t block_begin = 0; block_begin < matrix.n; block_begin += block_columns) {
    const uint64_t columns = std::min(block_columns, matrix.n - block_begin);
    const uint64_t row_bytes = columns / 2;
    for (uint64_t column = 0; column < columns; column += 4)
      pack_columns(matrix, indices, block_begin + column, packed + column / 2, row_bytes);
    packed += packed_rows * row_bytes;
  }
  return 0;
}

}  // namespace velt
