#include "kernels/quantization/block_quantizer.h"

#include "foundation/element.h"
#include "kernels/conversion/conversion.h"
#include "kernels/quantization/codes.h"
#include "kernels/quantization/quantization_kernels.h"
#include "kernels/quantization/scaling.h"

namespace velt {
namespace {

constexpr size_t max_chunk_elements = 1024;          // maximum number of elements that are quantized at a time
constexpr size_t table_size = 16;                    // number of values that 4-bit codes can stand for

// The offsets of a scale block in each operand: of its first code, its scale, its zero point and its first input
// element.
struct block_offsets {
  ptrdiff_t codes = 0, scale = 0, zero_point = 0, in = 0;

  // Returns the offsets after skipping elements of a scale block along a dimension.
  block_offsets skip_elements(const block_quantizer& args, size_t dimension, size_t element_count) const {
    const auto distance = static_cast<ptrdiff_t>(element_count);
    return {.codes = codes + distance * args.codes.stride[dimension],
            .scale = scale,
            .zero_point = zero_point,
            .in = in + distance * args.in.stride[dimension]};
  }
  // Returns the offsets after skipping scale blocks along a dimension. Each has `block_length` elements along it.
  block_offsets skip_blocks(const block_quantizer& args, size_t dimension, size_t block_count,
                            size_t block_length) const {
    const auto distance = static_cast<ptrdiff_t>(block_count);
    block_offsets next = skip_elements(args, dimension, block_count * block_length);
    next.scale += distance * args.scale.stride[dimension];
    next.zero_point += distance * args.zero_point.stride[dimension];
    return next;
  }
  block_offsets skip_block(const block_quantizer& args, size_t dimension, size_t block_length) const {
    return skip_blocks(args, dimension, 1, block_length);
  }
};

// Quantizes scale blocks, and stores their codes, scales and zero points.
class block_encoder {
 public:
  explicit block_encoder(const block_quantizer& args)
      : args_(args),
        last_dimension_(args.in.rank - 1),
        type_index_(dequantized_types::index_of(args.in.data_type)),
        to_float_(args.in.data_type, VELTDataTypeFloat32),
        from_float_(VELTDataTypeFloat32, args.in.data_type) {
    if (!has_table()) return;
    float entries[table_size];
    element_conversion(args.table.data_type, VELTDataTypeFloat32).convert(table_size, args.table.data, entries);
    // A value belongs to the next code if it is closer to the next entry.
    for (size_t i = 0; i + 1 < table_size; ++i) thresholds_[i] = round_to_type((entries[i + 1] + entries[i]) * 0.5f);
  }

  // Quantizes successive scale blocks along the last dimension, with `block_length` elements each.
  void quantize_contiguous_blocks(block_offsets offsets, size_t block_length, size_t block_count) {
    const size_t max_blocks = std::max<size_t>(1, max_chunk_elements / block_length);
    while (block_count != 0) {
      const size_t count = std::min(max_blocks, block_count);
      compute_contiguous_scales(offsets, block_length, count);
      quantize_contiguous_elements(offsets, block_length * count, block_length, ties_to_even);
      offsets = offsets.skip_blocks(args_, last_dimension_, count, block_length);
      block_count -= count;
    }
  }

  // Quantizes a scale block along the last dimension that is shorter than the others. Ties are rounded away from zero,
  // as in `quantize_columns`.
  void quantize_partial_block(const block_offsets& offsets, size_t block_length) {
    compute_contiguous_scales(offsets, block_length, 1);
    const bool has_odd_last_element = block_length % 2 != 0 && !has_table();
    const size_t element_count = has_odd_last_element ? block_length - 1 : block_length;
    quantize_contiguous_elements(offsets, element_count, block_length, ties_away_from_zero);
    if (has_odd_last_element) quantize_odd_last_element(offsets.skip_elements(args_, last_dimension_, element_count));
  }

  // Quantizes adjacent columns. Each column is a scale block of `rows` elements.
  void quantize_columns(block_offsets offsets, size_t rows, size_t column_count) {
    while (column_count != 0) {
      const size_t count = std::min(max_chunk_elements, column_count);
      float minima[max_chunk_elements], maxima[max_chunk_elements];
      kernels_.find_column_bounds[type_index_](element_ptr(args_.in, offsets.in), count, rows,
                                               args_.in.stride[args_.axis], minima, maxima);
      compute_scales(offsets, count, minima, maxima);
      quantize_rows(offsets, rows, count, scales_of_blocks(1), ties_away_from_zero);
      offsets = offsets.skip_blocks(args_, last_dimension_, count, 1);
      column_count -= count;
    }
  }

 private:
  bool has_table() const { return args_.table.data; }
  block_scales scales_of_blocks(size_t block_length) const {
    return {.block_length = block_length, .scales = inverse_scales_, .zero_points = zero_points_};
  }

  float round_to_type(float x) const {
    uint32_t bits;                                   // an element of the input type
    from_float_.convert(1, &x, &bits);
    to_float_.convert(1, &bits, &x);
    return x;
  }

  void compute_contiguous_scales(const block_offsets& offsets, size_t block_length, size_t block_count) {
    float minima[max_chunk_elements], maxima[max_chunk_elements];
    kernels_.find_block_bounds[type_index_](element_ptr(args_.in, offsets.in), block_length, block_count, minima,
                                            maxima);
    compute_scales(offsets, block_count, minima, maxima);
  }

  // Computes the scales and zero points of successive scale blocks from their minima and maxima, and stores them. Also
  // sets `zero_points_` and `inverse_scales_`, with which the elements are quantized. With a table, blocks have no zero
  // points. `to_float_` and `from_float_` convert between the type of the input and fp32.
  void compute_scales(const block_offsets& offsets, size_t block_count, const float* minima, const float* maxima) {
    constexpr float max_code = 15;
    const bool uses_table = has_table();
    float scales[max_chunk_elements];
    for (size_t i = 0; i < block_count; ++i) {
      const bool has_numbers = minima[i] <= maxima[i];               // otherwise, all elements are NaN
      const float scale = uses_table ? std::max(-minima[i], maxima[i]) : (maxima[i] - minima[i]) / max_code;
      scales[i] = has_numbers ? scale : 0;
      zero_points_[i] = has_numbers && !uses_table ? minima[i] : 0;
    }
    store_converted(block_count, scales, args_.scale, offsets.scale);
    if (!uses_table) store_converted(block_count, zero_points_, args_.zero_point, offsets.zero_point);
    // Divide by the scales that were stored, which are rounded to the input type.
    uint32_t rounded_scales[max_chunk_elements];
    from_float_.convert(block_count, scales, rounded_scales);
    to_float_.convert(block_count, rounded_scales, scales);
    // If all elements of a block are equal, its scale can be 0. Their codes are then 0, because 0 * infinity is NaN.
    for (size_t i = 0; i < block_count; ++i) inverse_scales_[i] = 1 / scales[i];
  }
  void store_converted(size_t count, const float* values, const view& out, ptrdiff_t first_offset) const {
    const ptrdiff_t stride = out.stride[last_dimension_];
    if (stride == 1) return from_float_.convert(count, values, element_ptr(out, first_offset));
    for (size_t i = 0; i < count; ++i)
      from_float_.convert(1, values + i, element_ptr(out, first_offset + static_cast<ptrdiff_t>(i) * stride));
  }

  // Quantizes contiguous elements of successive scale blocks, whose scales have been computed.
  void quantize_contiguous_elements(const block_offsets& offsets, size_t element_count, size_t block_length,
                                    tie_rounding ties) {
    for (size_t i = 0; i < element_count; i += max_chunk_elements) {
      const size_t row_length = std::min(max_chunk_elements, element_count - i);
      quantize_rows(offsets.skip_elements(args_, last_dimension_, i), 1, row_length, scales_of_blocks(block_length),
                    ties);
    }
  }

  // Quantizes rows of up to `max_chunk_elements` contiguous elements, whose scales have been computed. Successive rows
  // are adjacent along the axis `args_.axis`. For as many rows at a time as fit into the buffer, computes codes of one
  // byte each, and then packs them. `ties` tells how values are rounded that lie exactly between two codes.
  void quantize_rows(block_offsets offsets, size_t row_count, size_t row_length, const block_scales& scales,
                     tie_rounding ties) {
    const size_t max_rows = max_chunk_elements / row_length;
    while (row_count != 0) {
      const size_t count = std::min(max_rows, row_count);
      for (size_t row = 0; row < count; ++row)
        compute_codes(offsets.skip_elements(args_, args_.axis, row).in, row_length, scales, ties,
                      codes_ + row * row_length);
      for (size_t row = 0; row < count; ++row)
        store_codes(offsets.skip_elements(args_, args_.axis, row).codes, codes_ + row * row_length, row_length);
      offsets = offsets.skip_elements(args_, args_.axis, count);
      row_count -= count;
    }
  }

  // Computes the codes of contiguous elements, with one byte for each code.
  void compute_codes(ptrdiff_t in_offset, size_t count, const block_scales& scales, tie_rounding ties,
                     uint8_t* codes) const {
    const std::byte* const in = element_ptr(args_.in, in_offset);
    if (has_table()) kernels_.quantize_by_thresholds[type_index_](codes, in, count, scales, thresholds_);
    else kernels_.quantize_nibbles[ties][type_index_](codes, in, count, scales);
  }

  // Stores codes with 4 bits each. The first and the last one may share a byte with codes of other blocks, which keep
  // their values.
  void store_codes(ptrdiff_t offset, const uint8_t* codes, size_t count) const {
    auto* const packed = static_cast<uint8_t*>(args_.codes.data);
    auto first_code = static_cast<size_t>(offset);
    if (first_code % 2 != 0) {
      write_nibble(packed, first_code, *codes);
      ++first_code;
      ++codes;
      --count;
    }
    kernels_.pack_nibbles(packed + first_code / 2, codes, count / 2);
    if (count % 2 != 0) write_nibble(packed, first_code + count - 1, codes[count - 1]);
  }

  // Quantizes the last element of a partial block with an odd length. The difference between the element and the
  // minimum is rounded to the input type first.
  void quantize_odd_last_element(const block_offsets& offsets) const {
    static constexpr float zero = 0;
    const block_scales scale = {.scales = inverse_scales_, .zero_points = &zero};
    float element;
    to_float_.convert(1, element_ptr(args_.in, offsets.in), &element);
    const float difference = round_to_type(element - zero_points_[0]);
    uint8_t code;
    kernels_.quantize_nibbles[ties_away_from_zero][dequantized_types::index_of(VELTDataTypeFloat32)](
        &code, &difference, 1, scale);
    write_nibble(args_.codes.data, static_cast<size_t>(offsets.codes), code);
  }

  const code_kernels& kernels_ = select_kernels_for_cpu(code_kernel_table);
  const block_quantizer& args_;
  const size_t last_dimension_;
  const size_t type_index_;                          // index of the input type in kernel tables
  const element_conversion to_float_, from_float_;   // between the input type and fp32
  float thresholds_[table_size - 1] = {};            // between the entries of the table
  // The zero points and reciprocal scales of the current blocks, and the codes of some rows, with one byte for each.
  // The unused elements after the scales move the codes by half a page. Otherwise, loads of scales and zero points
  // would wait for codes that were stored at the same offset in another page.
  static constexpr size_t floats_per_half_page = 512;
  float zero_points_[max_chunk_elements], inverse_scales_[max_chunk_elements + floats_per_half_page];
  uint8_t codes_[max_chunk_elements];
};

// A loop nest whose operands are the members of `block_offsets`.
using block_nest = loop_nest<4>;
block_offsets make_block_offsets(const std::array<ptrdiff_t, 4>& offsets) {
  return {.codes = offsets[0], .scale = offsets[1], .zero_point = offsets[2], .in = offsets[3]};
}

// Adds loops over all dimensions except the axis and the last dimension.
void add_outer_loops(const block_quantizer& args, block_nest& loops) {
  for (size_t k = args.in.rank - 1; k-- > 0;) {
    if (k == args.axis || args.in.size[k] == 1) continue;
    loops.add_dimension(args.in.size[k],
                        {args.codes.stride[k], args.scale.stride[k], args.zero_point.stride[k], args.in.stride[k]});
  }
}

// Quantizes a tensor whose last dimension is split into scale blocks. First quantizes all full blocks, and then the
// last block of each row if it is shorter.
void quantize_rows_of_blocks(const block_quantizer& args, size_t block_size) {
  const size_t row_length = args.in.size[args.axis];
  const size_t full_block_count = row_length / block_size, partial_block_length = row_length % block_size;
  block_encoder encoder(args);
  if (full_block_count != 0) {
    const block_offsets strides = block_offsets{}.skip_block(args, args.axis, block_size);
    block_nest loops;
    loops.add_dimension(full_block_count, {strides.codes, strides.scale, strides.zero_point, strides.in});
    add_outer_loops(args, loops);
    merge_dimensions(loops);                         // the blocks of successive rows may be contiguous
    for_each_inner_loop(loops, all_runs(loops), [&](const auto& offsets, size_t block_count) {
      encoder.quantize_contiguous_blocks(make_block_offsets(offsets), block_size, block_count);
    });
  }
  if (partial_block_length != 0) {
    block_nest rows;
    add_outer_loops(args, rows);
    for_each_run(rows, all_runs(rows), [&](const auto& offsets, size_t) {        // each run is a single row
      const block_offsets first_block = make_block_offsets(offsets);
      encoder.quantize_partial_block(first_block.skip_blocks(args, args.axis, full_block_count, block_size),
                                     partial_block_length);
    });
  }
}

// Quantizes a tensor in which another dimension than the last one is split into scale blocks. It is quantized as
// matrices of the dimensions `args.axis` and the last one, for each position in all other dimensions. Adjacent columns
// belong to different blocks. For example, a tensor of 64 x 100 elements with blocks of 32 elements along the first
// dimension has 2 x 100 blocks. Each call of `quantize_columns` quantizes 100 of them.
void quantize_columns_of_blocks(const block_quantizer& args, size_t block_size) {
  const size_t column_length = args.in.size[args.axis], column_count = args.in.size[args.in.rank - 1];
  block_encoder encoder(args);
  block_nest loops;
  add_outer_loops(args, loops);
  for_each_run(loops, all_runs(loops), [&](const auto& offsets, size_t) {        // each run is a single matrix
    block_offsets block = make_block_offsets(offsets);
    for (size_t first_row = 0; first_row < column_length; first_row += block_size) {
      encoder.quantize_columns(block, std::min(block_size, column_length - first_row), column_count);
      block = block.skip_block(args, args.axis, block_size);
    }
  });
}

// Sets the codes after the last element of each row to 0.
void clear_padding(const view& codes, const view& in) {
  const size_t last_dimension = in.rank - 1;
  if (codes.size[last_dimension] == in.size[last_dimension]) return;
  loop_nest<1> rows;
  for (size_t k = last_dimension; k-- > 0;) rows.add_dimension(in.size[k], {codes.stride[k]});
  for_each_run(rows, all_runs(rows), [&](const auto& offsets, size_t) {
    const auto row = static_cast<size_t>(offsets[0]);
    for (size_t i = in.size[last_dimension]; i < codes.size[last_dimension]; ++i) write_nibble(codes.data, row + i, 0);
  });
}

// Whether `scales`, which may also be zero points, has an element of the input type for each scale block.
bool has_element_for_each_block(const view& scales, const block_quantizer& args) {
  const view& in = args.in;
  if (!scales.data || scales.data_type != in.data_type || scales.rank != in.rank) return false;
  for (size_t k = 0; k < in.rank; ++k) {
    const size_t block_count = k == args.axis ? count_blocks(in.size[k], args.block_size) : in.size[k];
    if (scales.size[k] != block_count) return false;
  }
  return true;
}

bool has_valid_operands(const block_quantizer& args) {
  const view &in = args.in, &codes = args.codes, &table = args.table;
  if (!in.data || !is_floating(in.data_type) || args.axis >= in.rank) return false;
  if (!codes.data || !is_one_of(codes.data_type, {VELTDataTypeUInt4, VELTDataTypeInt4})) return false;
  if (!has_code_for_each_element(codes, in)) return false;
  const size_t last_dimension = in.rank - 1;
  const bool has_contiguous_rows = in.stride[last_dimension] == 1 && codes.stride[last_dimension] == 1;
  if (!has_contiguous_rows || !has_element_for_each_block(args.scale, args)) return false;
  if (!table.data) return has_element_for_each_block(args.zero_point, args);
  return is_floating(table.data_type) && element_count(table) == table_size;
}

}  // namespace

int quantize_blocks(const block_quantizer& args) {
  if (element_count(args.in) == 0) return 0;
  if (!has_valid_operands(args)) return -1;
  const size_t block_size = args.block_size == 0 ? args.in.size[args.axis] : args.block_size;
  const bool has_contiguous_blocks = args.axis == args.in.rank - 1;
  if (has_contiguous_blocks) quantize_rows_of_blocks(args, block_size);
  else quantize_columns_of_blocks(args, block_size);
  clear_padding(args.codes, args.in);
  return 0;
}

}  // namespace velt
