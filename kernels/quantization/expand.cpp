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

// Replaces palette indices of `bits` bits by palette entries of `entry_bytes` bytes.
class palette_reader {
 public:
  palette_reader(unsigned bits, size_t entry_bytes) : bits_(bits), entry_bytes_(entry_bytes) {}

  // Copies the entries for n packed indices, from index `first_index` on, to `out`.
  void copy_entries(std::byte* out, const void* indices, size_t first_index, size_t index_count,
                    const std::byte* table) const {
    const auto* const byte_indices = static_cast<const uint8_t*>(indices);
    if (bits_ == 8) return copy_entries_of_bytes(out, byte_indices + first_index, index_count, table);
    constexpr size_t chunk_size = 1024;
    uint8_t unpacked[chunk_size];
    for (size_t i = 0, count; i < index_count; i += count) {
      count = std::min(chunk_size, index_count - i);
      kernels_.unpack_to_bytes(bits_, indices, first_index + i, count, unpacked);
      copy_entries_of_bytes(out + i * entry_bytes_, unpacked, count, table);
    }
  }

 private:
  void copy_entries_of_bytes(std::byte* out, const uint8_t* indices, size_t index_count, const std::byte* table) const {
    if (entry_bytes_ <= 4 && std::has_single_bit(entry_bytes_))
      return kernels_.look_up_entries[std::countr_zero(entry_bytes_)](out, indices, index_count, table,
                                                                      size_t{1} << bits_);
    const auto copy_all_entries = [&](auto entry_size) {
      for (size_t i = 0; i < index_count; ++i)
        std::memcpy(out + i * entry_size, table + indices[i] * entry_size, entry_size);
    };
    // If the size is a constant, the compiler replaces memcpy by a move.
    if (entry_bytes_ == 8) copy_all_entries(std::integral_constant<size_t, 8>());
    else if (entry_bytes_ == 16) copy_all_entries(std::integral_constant<size_t, 16>());
    else copy_all_entries(entry_bytes_);
  }

  const code_kernels& kernels_ = select_kernels_for_cpu(code_kernel_table);
  const unsigned bits_;
  const size_t entry_bytes_;
};

using table_loops = blocked_loop_nest<1>;

// Plans loops over the output and the indices, with one palette for each scale block. Strides of the output are in
// palette entries. Returns nullopt if sizes don't match.
std::optional<table_loops> plan_palette_loops(const view& out, const view& indices, const view& table,
                                              size_t entry_length) {
  table_loops result;
  if (out.rank == 0) result.add({});
  for (size_t k = 0; k < out.rank; ++k) {
    const size_t size = indices.size[k], block_count = table.size[k];
    const bool is_last = k + 1 == out.rank;
    const auto entry_stride = static_cast<ptrdiff_t>(entry_length);
    if (block_count == 0 || size % block_count != 0 || out.size[k] != size * (is_last ? entry_length : 1)) return {};
    if (is_last ? entry_length > 1 && out.stride[k] != 1 : out.size[k] > 1 && out.stride[k] % entry_stride != 0)
      return {};
    result.add({size, size / block_count, {is_last ? out.stride[k] : out.stride[k] / entry_stride, indices.stride[k]},
                {table.stride[k]}});
  }
  const table_loops::dimension& last_dimension = result.dimensions[result.rank - 1];
  if (last_dimension.size > 1 && last_dimension.element_strides != std::array<ptrdiff_t, 2>{1, 1})
    result.dimensions[result.rank++] = {};
  return result;
}

}  // namespace

std::optional<palettized_tensor> view_as_palettized(const view& out, const view& index_stream, const view& table) {
  const size_t entry_count = table.size[0], output_count = element_count(out), rank = out.rank;
  const auto bits = static_cast<unsigned>(std::countr_zero(entry_count));
  const auto stored_bytes = packed_bytes(index_stream.data_type, element_count(index_stream));
  if (!std::has_single_bit(entry_count) || bits < 1 || bits > 8 || rank + 2 > std::size(table.size) ||
      !is_packed(out) || !is_packed(index_stream) || !is_packed(table) || !stored_bytes ||
      output_count / 8 * bits + (output_count % 8 * bits + 7) / 8 > *stored_bytes)
    return {};
  palettized_tensor result{out, table};
  result.indices.data = index_stream.data, result.indices.data_type = 0x40000 | bits;
  result.table.rank = rank + 2;
  std::fill_n(result.table.size, rank + 2, 1), std::fill_n(result.table.stride, rank + 2, 1);
  result.table.size[rank] = entry_count;
  return result;
}

int depalettize(const view& out, const view& indices, const view& table) {
  if (element_count(out) == 0) return 0;
  const size_t element_size = element_bytes(out.data_type), rank = indices.rank;
  if (!out.data || !indices.data || !table.data || element_size == 0 || element_size > 4 ||
      table.data_type != out.data_type)
    return -1;
  if (table.rank == 1) {
    const view flat_out = matrix_view(out.data, out.data_type, 1, element_count(out), 1, 1);
    const auto palettized = view_as_palettized(flat_out, indices, table);
    return palettized && is_packed(out) ? depalettize(flat_out, palettized->indices, palettized->table) : -1;
  }
  const unsigned bits = element_bits(indices.data_type);
  if (bits < 1 || bits > 8 || out.rank != rank || table.rank != rank + 2 || table.size[rank] != size_t{1} << bits)
    return -1;
  const size_t entry_length = table.size[rank + 1];
  const bool has_packed_entries = (entry_length < 2 || table.stride[rank + 1] == 1) &&
                                  table.stride[rank] == static_cast<ptrdiff_t>(entry_length);
  if (entry_length == 0 || (entry_length > 1 && rank == 0) || !has_packed_entries) return -1;
  const auto loops = plan_palette_loops(out, indices, table, entry_length);
  if (!loops) return -1;
  const palette_reader palette(bits, entry_length * element_size);
  loops->for_each_innermost_run([&](const auto& offsets, const auto& entry_offsets, const table_loops::dimension& run) {
    for (size_t i = 0, n; i < run.size; i += n) {
      n = std::min(run.block_size, run.size - i);
      const ptrdiff_t table_offset =
          entry_offsets[0] + static_cast<ptrdiff_t>(i / run.block_size) * run.entry_strides[0];
      palette.copy_entries(element_ptr(out, (static_cast<size_t>(offsets[0]) + i) * entry_length), indices.data,
                           static_cast<size_t>(offsets[1]) + i, n, element_ptr(table, table_offset));
    }
  });
  return 0;
}

// Packs eight codes, which have one byte each, into `bits` bytes. Combines pairs of codes, then groups of four, then
// all eight.
static uint64_t pack_eight_codes(uint64_t codes, unsigned bits) {
  codes = (codes & 0x00ff00ff'00ff00ff) | (codes & 0xff00ff00'ff00ff00) >> (8 - bits);
  codes = (codes & 0x0000ffff'0000ffff) | (codes & 0xffff0000'ffff0000) >> (16 - 2 * bits);
  return (codes & 0xffffffff) | codes >> 32 << 4 * bits;
}

void transpose_codes(const code_matrix& matrix, const void* codes, size_t result_row_stride, void* result) {
  constexpr size_t rows_per_pass = 128;              // rows of the result that are computed per pass; a multiple of 8,
                                                     // so that each pass ends with a whole byte
  const code_kernels& kernels = select_kernels_for_cpu(code_kernel_table);
  std::vector<uint8_t> unpacked(matrix.rows * rows_per_pass), transposed;
  auto* out = static_cast<uint8_t*>(result);
  for (size_t first_column = 0; first_column < matrix.columns; first_column += rows_per_pass) {
    const size_t row_count = std::min(rows_per_pass, matrix.columns - first_column),
                 code_count = row_count * result_row_stride;
    for (size_t row = 0; row < matrix.rows; ++row) {
      const size_t first_code = row * matrix.row_stride + first_column;
      if (matrix.bits < 8)
        kernels.unpack_to_bytes(matrix.bits, codes, first_code, row_count, &unpacked[row * rows_per_pass]);
      else std::memcpy(&unpacked[row * rows_per_pass], static_cast<const uint8_t*>(codes) + first_code, row_count);
    }
    transposed.assign((code_count + 7) / 8 * 8, 0);
    transpose_2d(1, row_count, matrix.rows, unpacked.data(), rows_per_pass, transposed.data(), result_row_stride);
    for (size_t code_index = 0; code_index < code_count; code_index += 8, out += matrix.bits) {
      uint64_t eight_codes;
      std::memcpy(&eight_codes, &transposed[code_index], sizeof eight_codes);
      eight_codes = pack_eight_codes(eight_codes, matrix.bits);
      std::memcpy(out, &eight_codes,
                  code_count - code_index >= 8 ? matrix.bits : ((code_count - code_index) * matrix.bits + 7) / 8);
    }
  }
}

size_t count_set_bits(const uint8_t* mask, size_t n) {
  size_t count = 0;
  for (size_t i = 0; i < n; i += 8)
    count += static_cast<size_t>(
        std::popcount(n - i < 8 ? mask[i / 8] & ((1u << (n - i)) - 1) : unsigned{mask[i / 8]}));
  return count;
}

int expand_sparse(const view& out, const view& values, const void* mask, size_t mask_bytes) {
  const size_t bits = element_bits(out.data_type), output_count = element_count(out);
  if (output_count == 0) return 0;
  const auto out_bytes = packed_bytes(out.data_type, output_count);
  if (!out.data || !mask || values.data_type != out.data_type || (bits != 4 && bits % 8 != 0) || !out_bytes ||
      mask_bytes < (output_count + 7) / 8 || !is_packed(out) || !is_packed(values))
    return -1;
  const auto* const mask_data = static_cast<const uint8_t*>(mask);
  const size_t value_count = count_set_bits(mask_data, output_count);
  if (value_count > element_count(values) || (value_count && !values.data)) return -1;

  std::memset(out.data, 0, *out_bytes);
  const size_t element_size = bits / 8;
  auto* const out_data = static_cast<std::byte*>(out.data);
  const auto* const value_data = static_cast<const std::byte*>(values.data);
  size_t next_value = 0;
  for (size_t i = 0; i < output_count; i += 8)
    for (unsigned mask_byte = mask_data[i / 8]; mask_byte != 0; mask_byte &= mask_byte - 1) {
      const size_t index = i + static_cast<size_t>(std::countr_zero(mask_byte));
      if (index >= output_count) break;
      if (element_size)
        std::memcpy(out_data + index * element_size, value_data + next_value * element_size, element_size);
      else write_nibble(out_data, index, read_code(value_data, 4, next_value));
      ++next_value;
    }
  return 0;
}

}  // namespace velt
