#include "kernels/quantization/expand.h"

#include "foundation/call_memory.h"
#include "foundation/element.h"
#include "kernels/conversion/conversion.h"
#include "kernels/quantization/codes.h"
#include "kernels/quantization/quantization_kernels.h"

#include <bit>
#include <cstring>

namespace velt {
namespace {

// Replaces palette indices of `bits` bits by palette entries of `entry_bytes` bytes.
class palette_reader {
 public:
  palette_reader(unsigned bits, size_t entry_bytes) : bits_(bits), entry_bytes_(entry_bytes) {}

  // Copies the palette entries for packed indices, from index `first_index` on, to `out`.
  void copy_entries(std::byte* out, const void* indices, size_t first_index, size_t index_count,
                    const std::byte* table) const {
    if (bits_ == 8) {
      const auto* const byte_indices = static_cast<const uint8_t*>(indices);
      return copy_entries_of_bytes(out, byte_indices + first_index, index_count, table);
    }
    constexpr size_t chunk_size = 1024;
    uint8_t unpacked[chunk_size];
    for (size_t i = 0; i < index_count; i += chunk_size) {
      const size_t count = std::min(chunk_size, index_count - i);
      kernels_.unpack_to_bytes(bits_, indices, first_index + i, count, unpacked);
      copy_entries_of_bytes(out + i * entry_bytes_, unpacked, count, table);
    }
  }

 private:
  // Copies the palette entries for indices that have one byte each.
  void copy_entries_of_bytes(std::byte* out, const uint8_t* indices, size_t index_count, const std::byte* table) const {
    const bool has_kernel = entry_bytes_ == 1 || entry_bytes_ == 2 || entry_bytes_ == 4;
    if (has_kernel) {
      const size_t entry_count = size_t{1} << bits_;
      return kernels_.look_up_entries[std::countr_zero(entry_bytes_)](out, indices, index_count, table, entry_count);
    }
    const auto copy_all_entries = [&](auto entry_size) {
      for (size_t i = 0; i < index_count; ++i)
        std::memcpy(out + i * entry_size, table + indices[i] * entry_size, entry_size);
    };
    // If the size is a constant, the compiler replaces memcpy by moves. Entries often have 3, 4 or 8 fp16 values.
    switch (entry_bytes_) {
      case 6: return copy_all_entries(std::integral_constant<size_t, 6>());
      case 8: return copy_all_entries(std::integral_constant<size_t, 8>());
      case 16: return copy_all_entries(std::integral_constant<size_t, 16>());
      default: return copy_all_entries(entry_bytes_);
    }
  }

  const code_kernels& kernels_ = select_kernels_for_cpu(code_kernel_table);
  const unsigned bits_;
  const size_t entry_bytes_;
};

using table_loops = blocked_loop_nest<1>;

// Returns the output's stride along dimension k in palette entries. The elements of an entry must be adjacent along the
// last dimension. Returns nullopt if they aren't, or if the stride isn't a whole number of entries.
std::optional<ptrdiff_t> find_entry_stride(const view& out, size_t k, size_t entry_length) {
  const ptrdiff_t stride = out.stride[k];
  const bool is_last = k + 1 == out.rank;
  if (is_last) {
    const bool has_whole_entries = entry_length == 1 || stride == 1;
    return has_whole_entries ? std::optional(stride) : std::nullopt;
  }
  const auto elements_per_entry = static_cast<ptrdiff_t>(entry_length);
  const bool has_whole_entries = out.size[k] == 1 || stride % elements_per_entry == 0;
  return has_whole_entries ? std::optional(stride / elements_per_entry) : std::nullopt;
}

// Plans loops over the output and the indices, in which each scale block has its own palette. Each index stands for a
// palette entry of `entry_length` elements, which are adjacent along the last dimension of the output. Strides of the
// output are in entries. Returns nullopt if sizes don't match.
//
// Example: 4 x 6 indices with entries of 2 elements have an output of 4 x 12 elements. If `table` has the sizes 2 x 1 x
// ..., there are two palettes, one for each 2 x 6 indices.
std::optional<table_loops> plan_palette_loops(const view& out, const view& indices, const view& table,
                                              size_t entry_length) {
  table_loops loops;
  if (out.rank == 0) loops.add({});
  for (size_t k = 0; k < out.rank; ++k) {
    const size_t index_count = indices.size[k], block_count = table.size[k];
    if (block_count == 0 || index_count % block_count != 0) return {};
    const bool is_last = k + 1 == out.rank;
    const size_t expected_size = is_last ? index_count * entry_length : index_count;
    const auto entry_stride = find_entry_stride(out, k, entry_length);
    if (out.size[k] != expected_size || !entry_stride) return {};
    loops.add({.size = index_count,
               .block_size = index_count / block_count,
               .element_strides = {*entry_stride, indices.stride[k]},
               .entry_strides = {table.stride[k]}});
  }
  // A run consists of the elements along the innermost dimension. If indices or entries aren't contiguous, each run has
  // a single element: a dimension with the default size 1 becomes the innermost one. `add` would leave it out.
  const table_loops::dimension& last_dimension = loops.dimensions[loops.rank - 1];
  const bool is_contiguous = last_dimension.element_strides == std::array<ptrdiff_t, 2>{1, 1};
  if (last_dimension.size > 1 && !is_contiguous) loops.dimensions[loops.rank++] = {};
  return loops;
}

// Implements `depalettize` for a single palette and a packed stream of indices.
int depalettize_stream(const view& out, const view& index_stream, const view& table) {
  if (!is_packed(out)) return -1;
  const auto count = static_cast<ptrdiff_t>(element_count(out));
  const view flat_out = matrix_view(out.data, out.data_type, 1, element_count(out), count, 1);
  const auto palettized = view_as_palettized(flat_out, index_stream, table);
  if (!palettized) return -1;
  return depalettize(flat_out, palettized->indices, palettized->table);
}

}  // namespace

// `index_stream` is a tensor of bytes that contains one index of `bits` bits for each element of `out`, without
// padding. Returns the same data as a tensor with the sizes of `out` and elements of `bits` bits. `table`, a vector of
// 2^bits elements, gets the sizes [1, ..., 1, 2^bits, 1]: one palette for the whole tensor.
std::optional<palettized_tensor> view_as_palettized(const view& out, const view& index_stream, const view& table) {
  const size_t entry_count = table.size[0], rank = out.rank;
  const auto bits = static_cast<unsigned>(std::countr_zero(entry_count));
  if (!std::has_single_bit(entry_count) || bits < 1 || bits > 8) return {};
  if (rank + 2 > std::size(table.size)) return {};
  if (!is_packed(out) || !is_packed(index_stream) || !is_packed(table)) return {};
  const auto stored_bytes = packed_bytes(index_stream.data_type, element_count(index_stream));
  if (!stored_bytes || *stored_bytes < packed_code_bytes(element_count(out), bits)) return {};

  constexpr VELTDataType unsigned_integer = 0x40000;           // type code of unsigned integers, without their bits
  palettized_tensor result = {.indices = out, .table = table};
  result.indices.data = index_stream.data;
  result.indices.data_type = unsigned_integer | bits;
  // One block with `entry_count` entries of one element.
  result.table.rank = rank + 2;
  std::fill_n(result.table.size, rank + 2, 1);
  std::fill_n(result.table.stride, rank + 2, 1);
  result.table.size[rank] = entry_count;
  return result;
}

// Replaces each index by an entry of its palette. `table` has the sizes [blocks along each dimension of `indices`...,
// entries, elements of an entry]: each block of indices has its own palette. If `table` has a single dimension, all
// indices share a palette, and `indices` is a packed stream of bits.
int depalettize(const view& out, const view& indices, const view& table) {
  if (element_count(out) == 0) return 0;
  const size_t element_size = element_bytes(out.data_type);
  if (!out.data || !indices.data || !table.data) return -1;
  if (table.data_type != out.data_type || element_size == 0 || element_size > 4) return -1;
  if (table.rank == 1) return depalettize_stream(out, indices, table);

  const size_t rank = indices.rank;
  const unsigned bits = element_bits(indices.data_type);
  if (bits < 1 || bits > 8 || out.rank != rank || table.rank != rank + 2) return -1;
  const size_t entry_count = table.size[rank], entry_length = table.size[rank + 1];
  if (entry_count != size_t{1} << bits || entry_length == 0) return -1;
  if (entry_length > 1 && (rank == 0 || table.stride[rank + 1] != 1)) return -1;
  if (table.stride[rank] != static_cast<ptrdiff_t>(entry_length)) return -1;
  const auto loops = plan_palette_loops(out, indices, table, entry_length);
  if (!loops) return -1;

  const palette_reader palette(bits, entry_length * element_size);
  loops->for_each_innermost_run([&](const auto& offsets, const auto& table_offsets, const table_loops::dimension& run) {
    // The run begins with this palette entry of the output, and with this index.
    const auto first_entry = static_cast<size_t>(offsets[0]), first_index = static_cast<size_t>(offsets[1]);
    ptrdiff_t table_offset = table_offsets[0];       // of the palette for the first block of the run
    for (size_t i = 0; i < run.size; i += run.block_size) {
      palette.copy_entries(element_ptr(out, (first_entry + i) * entry_length), indices.data, first_index + i,
                           std::min(run.block_size, run.size - i), element_ptr(table, table_offset));
      table_offset += run.entry_strides[0];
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

// Packs codes, which have one byte each. Reads them in groups of eight, so up to seven bytes after the last code must
// be readable, and must be 0.
static void pack_codes(const uint8_t* codes, size_t code_count, unsigned bits, uint8_t* packed) {
  for (size_t i = 0; i < code_count; i += 8) {
    uint64_t group;
    std::memcpy(&group, codes + i, sizeof group);
    group = pack_eight_codes(group, bits);
    const size_t remaining_codes = code_count - i;
    std::memcpy(packed, &group, remaining_codes >= 8 ? bits : packed_code_bytes(remaining_codes, bits));
    packed += bits;
  }
}

// Transposes a matrix of packed codes, such as 4-bit integers. In each pass, unpacks 128 columns to one byte for each
// code, transposes the bytes, and packs them as 128 rows of the result. Strides are in codes.
void transpose_codes(const code_matrix& matrix, const void* codes, size_t result_row_stride, void* result) {
  constexpr size_t rows_per_pass = 128;              // rows of the result that are computed per pass; a multiple of 8,
                                                     // so that each pass ends with a whole byte
  const code_kernels& kernels = select_kernels_for_cpu(code_kernel_table);
  call_vector<uint8_t> unpacked(matrix.rows * rows_per_pass), transposed;
  for (size_t first_column = 0; first_column < matrix.columns; first_column += rows_per_pass) {
    const size_t column_count = std::min(rows_per_pass, matrix.columns - first_column);
    for (size_t row = 0; row < matrix.rows; ++row) {
      uint8_t* const unpacked_row = &unpacked[row * rows_per_pass];
      const size_t first_code = row * matrix.row_stride + first_column;
      if (matrix.bits == 8) std::memcpy(unpacked_row, static_cast<const uint8_t*>(codes) + first_code, column_count);
      else kernels.unpack_to_bytes(matrix.bits, codes, first_code, column_count, unpacked_row);
    }
    const size_t code_count = column_count * result_row_stride;
    transposed.assign((code_count + 7) / 8 * 8, 0);
    transpose_2d(sizeof(uint8_t), {.width = column_count, .height = matrix.rows}, {unpacked.data(), rows_per_pass},
                 {transposed.data(), result_row_stride});
    const size_t first_byte = first_column * result_row_stride / 8 * matrix.bits;
    pack_codes(transposed.data(), code_count, matrix.bits, static_cast<uint8_t*>(result) + first_byte);
  }
}

size_t count_set_bits(const uint8_t* mask, size_t n) {
  size_t count = 0;
  for (size_t i = 0; i < n / 8; ++i) count += static_cast<size_t>(std::popcount(mask[i]));
  const size_t remaining_bits = n % 8;
  if (remaining_bits == 0) return count;
  const unsigned last_byte = mask[n / 8] & ((1u << remaining_bits) - 1);
  return count + static_cast<size_t>(std::popcount(last_byte));
}

// Calls process_bit(i, k) for each set bit among the first n bits, where i is its index, and k the number of set bits
// before it.
template <class F> static void for_each_set_bit(const uint8_t* mask, size_t n, F&& process_bit) {
  size_t set_bits = 0;
  for (size_t first_bit = 0; first_bit < n; first_bit += 8) {
    for (unsigned byte = mask[first_bit / 8]; byte != 0; byte &= byte - 1) {     // clears the lowest set bit
      const size_t i = first_bit + static_cast<size_t>(std::countr_zero(byte));
      if (i >= n) return;
      process_bit(i, set_bits);
      ++set_bits;
    }
  }
}

// Expands a sparse tensor: each 1 in the bit mask stands for the next element of `values`, and each 0 for a 0. First
// checks that the operands are contiguous, and that there are enough values.
int expand_sparse(const view& out, const view& values, const void* mask, size_t mask_bytes) {
  const size_t bits = element_bits(out.data_type), output_count = element_count(out);
  if (output_count == 0) return 0;
  if (!out.data || !mask || mask_bytes < packed_code_bytes(output_count, 1)) return -1;
  const auto out_bytes = packed_bytes(out.data_type, output_count);
  if (values.data_type != out.data_type || (bits != 4 && bits % 8 != 0) || !out_bytes) return -1;
  if (!is_packed(out) || !is_packed(values)) return -1;
  const auto* const mask_data = static_cast<const uint8_t*>(mask);
  const size_t value_count = count_set_bits(mask_data, output_count);
  if (value_count > element_count(values) || (value_count != 0 && !values.data)) return -1;

  std::memset(out.data, 0, *out_bytes);
  if (bits == 4) {
    for_each_set_bit(mask_data, output_count, [codes = out.data, nonzero_codes = values.data](size_t i, size_t k) {
      write_nibble(codes, i, read_code(nonzero_codes, 4, k));
    });
  } else {
    const size_t element_size = bits / 8;
    auto* const elements = static_cast<std::byte*>(out.data);
    const auto* const nonzero_values = static_cast<const std::byte*>(values.data);
    for_each_set_bit(mask_data, output_count, [=](size_t i, size_t value_index) {
      std::memcpy(elements + i * element_size, nonzero_values + value_index * element_size, element_size);
    });
  }
  return 0;
}

}  // namespace velt
