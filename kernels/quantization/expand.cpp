#include "kernels/quantization/expand.h"

#include "foundation/element.h"
#include "kernels/conversion/conversion.h"
#include "kernels/quantization/codes.h"
#include "kernels/quantization/quantization_kernels.h"

#include <bit>
#include <cstring>
#include <vector>

namespace velt {
namespace {

// One table, and the size of its entries.
class palette {
 public:
  palette(unsigned bits, size_t entry_bytes) : bits_(bits), entry_bytes_(entry_bytes) {}

  // n neighbouring indices, from number `first` on.
  void look_up(std::byte* out, const void* indices, size_t first, size_t n, const std::byte* table) const {
    const auto* const bytes = static_cast<const uint8_t*>(indices);
    if (bits_ == 8) return look_up_bytes(out, bytes + first, n, table);
    constexpr size_t at_once = 1024;
    uint8_t numbers[at_once];
    for (size_t i = 0, count; i < n; i += count) {
      count = std::min(at_once, n - i);
      kernels_.unpack(bits_, indices, first + i, count, numbers);
      look_up_bytes(out + i * entry_bytes_, numbers, count, table);
    }
  }

 private:
  void look_up_bytes(std::byte* out, const uint8_t* numbers, size_t n, const std::byte* table) const {
    if (entry_bytes_ <= 4 && std::has_single_bit(entry_bytes_))
      return kernels_.look_up[std::countr_zero(entry_bytes_)](out, numbers, n, table, size_t{1} << bits_);
    const auto copy = [&](auto bytes) {
      for (size_t i = 0; i < n; ++i) std::memcpy(out + i * bytes, table + numbers[i] * bytes, bytes);
    };
    // A size that the compiler knows takes a move instead of a call.
    if (entry_bytes_ == 8) copy(std::integral_constant<size_t, 8>());
    else if (entry_bytes_ == 16) copy(std::integral_constant<size_t, 16>());
    else copy(entry_bytes_);
  }

  const code_kernels& kernels_ = for_this_processor(code_table);
  const unsigned bits_;
  const size_t entry_bytes_;
};

using table_walk = block_walk<1>;

// Blocks of indices, results counted in entries, and tables.
std::optional<table_walk> plan(const view& out, const view& indices, const view& table, size_t vector) {
  table_walk result;
  if (out.rank == 0) result.add({});
  for (size_t k = 0; k < out.rank; ++k) {
    const size_t size = indices.size[k], blocks = table.size[k];
    const bool is_last = k + 1 == out.rank;
    const auto step = static_cast<ptrdiff_t>(vector);
    if (blocks == 0 || size % blocks != 0 || out.size[k] != size * (is_last ? vector : 1)) return {};
    if (is_last ? vector > 1 && out.stride[k] != 1 : out.size[k] > 1 && out.stride[k] % step != 0) return {};
    result.add({size, size / blocks, {is_last ? out.stride[k] : out.stride[k] / step, indices.stride[k]},
                {table.stride[k]}});
  }
  const table_walk::dimension& last = result.dimensions[result.rank - 1];
  if (last.size > 1 && last.element != std::array<ptrdiff_t, 2>{1, 1}) result.dimensions[result.rank++] = {};
  return result;
}

}  // namespace

std::optional<palettized> read_stream(const view& out, const view& stream, const view& table) {
  const size_t entries = table.size[0], n = element_count(out), rank = out.rank;
  const auto bits = static_cast<unsigned>(std::countr_zero(entries));
  const auto held = packed_bytes(stream.data_type, element_count(stream));
  if (!std::has_single_bit(entries) || bits < 1 || bits > 8 || rank + 2 > std::size(table.size) || !is_packed(out) ||
      !is_packed(stream) || !is_packed(table) || !held || n / 8 * bits + (n % 8 * bits + 7) / 8 > *held)
    return {};
  palettized result{out, table};
  result.indices.data = stream.data, result.indices.data_type = 0x40000 | bits;
  result.table.rank = rank + 2;
  std::fill_n(result.table.size, rank + 2, 1), std::fill_n(result.table.stride, rank + 2, 1);
  result.table.size[rank] = entries;
  return result;
}

int depalettize(const view& out, const view& indices, const view& table) {
  if (element_count(out) == 0) return 0;
  const size_t bytes = element_bytes(out.data_type), rank = indices.rank;
  if (!out.data || !indices.data || !table.data || bytes == 0 || bytes > 4 || table.data_type != out.data_type)
    return -1;
  if (table.rank == 1) {
    const view all = matrix_at(out.data, out.data_type, 1, element_count(out), 1, 1);
    const auto read = read_stream(all, indices, table);
    return read && is_packed(out) ? depalettize(all, read->indices, read->table) : -1;
  }
  const unsigned bits = element_bits(indices.data_type);
  if (bits < 1 || bits > 8 || out.rank != rank || table.rank != rank + 2 || table.size[rank] != size_t{1} << bits)
    return -1;
  const size_t vector = table.size[rank + 1];
  const bool has_packed_entries = (vector < 2 || table.stride[rank + 1] == 1) &&
                                  table.stride[rank] == static_cast<ptrdiff_t>(vector);
  if (vector == 0 || (vector > 1 && rank == 0) || !has_packed_entries) return -1;
  const auto rows = plan(out, indices, table, vector);
  if (!rows) return -1;
  const palette entries(bits, vector * bytes);
  rows->for_each_row([&](const auto& element, const auto& entry, const table_walk::dimension& row) {
    for (size_t i = 0, n; i < row.size; i += n) {
      n = std::min(row.block, row.size - i);
      const ptrdiff_t at = entry[0] + static_cast<ptrdiff_t>(i / row.block) * row.entry[0];
      entries.look_up(element_at(out, (static_cast<size_t>(element[0]) + i) * vector), indices.data,
                      static_cast<size_t>(element[1]) + i, n, element_at(table, at));
    }
  });
  return 0;
}

// Eight codes in a byte each become `bits` bytes: pairs, fours and eights move together.
static uint64_t join_eight(uint64_t codes, unsigned bits) {
  codes = (codes & 0x00ff00ff'00ff00ff) | (codes & 0xff00ff00'ff00ff00) >> (8 - bits);
  codes = (codes & 0x0000ffff'0000ffff) | (codes & 0xffff0000'ffff0000) >> (16 - 2 * bits);
  return (codes & 0xffffffff) | codes >> 32 << 4 * bits;
}

void turn_codes(const code_matrix& of, const void* codes, size_t row, void* to) {
  constexpr size_t panel = 128;                      // rows of the result, which end with a byte
  const code_kernels& kernels = for_this_processor(code_table);
  std::vector<uint8_t> lines(of.rows * panel), turned;
  auto* out = static_cast<uint8_t*>(to);
  for (size_t j = 0; j < of.columns; j += panel) {
    const size_t count = std::min(panel, of.columns - j), all = count * row;
    for (size_t i = 0; i < of.rows; ++i) {
      const size_t first = i * of.row + j;
      if (of.bits < 8) kernels.unpack(of.bits, codes, first, count, &lines[i * panel]);
      else std::memcpy(&lines[i * panel], static_cast<const uint8_t*>(codes) + first, count);
    }
    turned.assign((all + 7) / 8 * 8, 0);
    transpose_2d(1, count, of.rows, lines.data(), panel, turned.data(), row);
    for (size_t i = 0; i < all; i += 8, out += of.bits) {
      uint64_t eight;
      std::memcpy(&eight, &turned[i], sizeof eight);
      eight = join_eight(eight, of.bits);
      std::memcpy(out, &eight, all - i >= 8 ? of.bits : ((all - i) * of.bits + 7) / 8);
    }
  }
}

size_t count_set_bits(const uint8_t* mask, size_t n) {
  size_t set = 0;
  for (size_t i = 0; i < n; i += 8)
    set += static_cast<size_t>(std::popcount(n - i < 8 ? mask[i / 8] & ((1u << (n - i)) - 1) : unsigned{mask[i / 8]}));
  return set;
}

int expand_sparse(const view& out, const view& values, const void* mask, size_t mask_bytes) {
  const size_t bits = element_bits(out.data_type), n = element_count(out);
  if (n == 0) return 0;
  const auto held = packed_bytes(out.data_type, n);
  if (!out.data || !mask || values.data_type != out.data_type || (bits != 4 && bits % 8 != 0) || !held ||
      mask_bytes < (n + 7) / 8 || !is_packed(out) || !is_packed(values))
    return -1;
  const auto* const words = static_cast<const uint8_t*>(mask);
  const size_t set = count_set_bits(words, n);
  if (set > element_count(values) || (set && !values.data)) return -1;

  std::memset(out.data, 0, *held);
  const size_t bytes = bits / 8;
  auto* const to = static_cast<std::byte*>(out.data);
  const auto* const from = static_cast<const std::byte*>(values.data);
  size_t next = 0;
  for (size_t i = 0; i < n; i += 8)
    for (unsigned word = words[i / 8]; word != 0; word &= word - 1) {
      const size_t at = i + static_cast<size_t>(std::countr_zero(word));
      if (at >= n) break;
      if (bytes) std::memcpy(to + at * bytes, from + next * bytes, bytes);
      else write_nibble(to, at, read_code(from, 4, next));
      ++next;
    }
  return 0;
}

}  // namespace velt
