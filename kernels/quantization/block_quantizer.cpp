#include "kernels/quantization/block_quantizer.h"

#include "foundation/element.h"
#include "kernels/conversion/conversion.h"
#include "kernels/quantization/blocked_loop_nest.h"
#include "kernels/quantization/codes.h"
#include "kernels/quantization/quantization_kernels.h"

namespace velt {
namespace {

constexpr size_t max_chunk_elements = 1024;          // maximum number of elements that are quantized at a time

// Locates a scale block by its offset in each operand: those of its first code, its scale, its zero point and its first
// input element.
struct offsets {
  ptrdiff_t codes, scale, zero_point, in;
  // Returns the offsets after skipping `element_count` elements and `block_count` scale blocks along dimension k.
  offsets advanced_by(const block_quantizer& args, size_t dimension, size_t element_count, size_t block_count) const {
    const auto element_distance = static_cast<ptrdiff_t>(element_count),
               block_distance = static_cast<ptrdiff_t>(block_count);
    return {codes + element_distance * args.codes.stride[dimension],
            scale + block_distance * args.scale.stride[dimension],
            zero_point + block_distance * args.zero_point.stride[dimension],
            in + element_distance * args.in.stride[dimension]};
  }
};

class block_encoder {
 public:
  explicit block_encoder(const block_quantizer& args)
      : args_(args), type_index_(dequantized_types::index_of(args.in.data_type)),
        to_float_(args.in.data_type, VELTDataTypeFloat32), from_float_(VELTDataTypeFloat32, args.in.data_type) {
    if (!has_table()) return;
    float entries[16];
    element_conversion(args.table.data_type, VELTDataTypeFloat32).convert(16, args.table.data, entries);
    for (int i = 0; i < 15; ++i) thresholds_[i] = round_to_type((entries[i + 1] + entries[i]) * 0.5f);
  }

  // Quantizes contiguous scale blocks of `block_length` elements each. A partial block is shorter than the others, and
  // rounds ties away from zero like `quantize_columns`.
  void quantize_contiguous_blocks(offsets block_offsets, size_t block_length, size_t block_count,
                                  bool is_partial_block) {
    const size_t max_blocks = std::max<size_t>(1, max_chunk_elements / block_length);
    for (size_t count; block_count != 0;
         block_count -= count,
         block_offsets = block_offsets.advanced_by(args_, last_dimension(), count * block_length, count)) {
      count = std::min(max_blocks, block_count);
      float minima[max_chunk_elements], maxima[max_chunk_elements];
      kernels_.find_block_bounds[type_index_](element_ptr(args_.in, block_offsets.in), block_length, count, minima,
                                              maxima);
      compute_scales(count, minima, maxima, block_offsets);
      const bool has_odd_length = is_partial_block && block_length % 2 != 0 && !has_table();
      const size_t elements = block_length * count - has_odd_length;
      for (size_t i = 0; i < elements; i += max_chunk_elements)
        quantize_chunk(block_offsets.advanced_by(args_, last_dimension(), i, 0), 1,
                       std::min(max_chunk_elements, elements - i), {block_length, inverse_scales_, minima_},
                       is_partial_block);
      if (has_odd_length)
        quantize_odd_last_element(block_offsets.advanced_by(args_, last_dimension(), block_length - 1, 0));
    }
  }

  // Quantizes n adjacent columns. Each column is a scale block of `rows` elements.
  void quantize_columns(offsets block_offsets, size_t rows, size_t n) {
    for (size_t count; n != 0;
         n -= count, block_offsets = block_offsets.advanced_by(args_, last_dimension(), count, count)) {
      count = std::min(max_chunk_elements, n);
      float minima[max_chunk_elements], maxima[max_chunk_elements];
      kernels_.find_column_bounds[type_index_](element_ptr(args_.in, block_offsets.in), count, rows,
                                               args_.in.stride[args_.axis], minima, maxima);
      compute_scales(count, minima, maxima, block_offsets);
      quantize_chunk(block_offsets, rows, count, {1, inverse_scales_, minima_}, true);
    }
  }

 private:
  bool has_table() const { return args_.table.data; }
  size_t last_dimension() const { return args_.in.rank - 1; }

  float round_to_type(float x) const {
    uint32_t bits;
    from_float_.convert(1, &x, &bits), to_float_.convert(1, &bits, &x);
    return x;
  }

  // Computes the scales and zero points of n adjacent scale blocks from their minima and maxima, and stores them.
  void compute_scales(size_t block_count, const float* minima, const float* maxima, const offsets& block_offsets) {
    float scales[max_chunk_elements];
    for (size_t i = 0; i < block_count; ++i) {
      const float range = has_table() ? std::max(-minima[i], maxima[i]) : (maxima[i] - minima[i]) / 15;
      scales[i] = minima[i] <= maxima[i] ? range : 0;                  // the scale is 0 if all elements are NaN
      minima_[i] = has_table() || !(minima[i] <= maxima[i]) ? 0 : minima[i];
    }
    store_converted(block_count, scales, args_.scale, block_offsets.scale);
    if (!has_table()) store_converted(block_count, minima_, args_.zero_point, block_offsets.zero_point);
    uint32_t bits[max_chunk_elements];
    from_float_.convert(block_count, scales, bits), to_float_.convert(block_count, bits, scales);
    for (size_t i = 0; i < block_count; ++i) inverse_scales_[i] = 1 / scales[i];
  }
  void store_converted(size_t n, const float* values, const view& out, ptrdiff_t first_offset) const {
    const ptrdiff_t stride = out.stride[last_dimension()];
    if (stride == 1) return from_float_.convert(n, values, element_ptr(out, first_offset));
    for (size_t i = 0; i < n; ++i)
      from_float_.convert(1, values + i, element_ptr(out, first_offset + static_cast<ptrdiff_t>(i) * stride));
  }

  // Quantizes `rows` rows of n contiguous elements, where n is at most `max_chunk_elements`. Successive rows are
  // adjacent along the axis. The codes of several rows are packed at a time.
  void quantize_chunk(offsets block_offsets, size_t rows, size_t n, const block_scales& scales,
                      bool rounds_ties_away) const {
    uint8_t codes[max_chunk_elements];
    for (size_t count; rows != 0;
         rows -= count, block_offsets = block_offsets.advanced_by(args_, args_.axis, count, 0)) {
      count = std::min(max_chunk_elements / n, rows);
      for (size_t row = 0; row < count; ++row) {
        const std::byte* const x = element_ptr(args_.in, block_offsets.advanced_by(args_, args_.axis, row, 0).in);
        if (has_table()) kernels_.quantize_by_thresholds[type_index_](codes + row * n, x, n, scales, thresholds_);
        else kernels_.quantize_nibbles[rounds_ties_away][type_index_](codes + row * n, x, n, scales);
      }
      for (size_t row = 0; row < count; ++row)
        pack_codes(block_offsets.advanced_by(args_, args_.axis, row, 0).codes, codes + row * n, n);
    }
  }
  void pack_codes(ptrdiff_t offset, const uint8_t* codes, size_t n) const {
    const auto first_code = static_cast<size_t>(offset), head_count = first_code % 2, pair_count = (n - head_count) / 2;
    if (head_count) write_nibble(args_.codes.data, first_code, codes[0]);
    kernels_.pack_nibbles(static_cast<uint8_t*>(args_.codes.data) + (first_code + head_count) / 2, codes + head_count,
                          pair_count);
    if (head_count + 2 * pair_count < n) write_nibble(args_.codes.data, first_code + n - 1, codes[n - 1]);
  }
  // Quantizes the last element of a partial block with an odd length. The difference between the element and the
  // minimum is rounded to the input type first.
  void quantize_odd_last_element(const offsets& element_offsets) const {
    static constexpr float zero = 0;
    float difference_from_minimum;
    to_float_.convert(1, element_ptr(args_.in, element_offsets.in), &difference_from_minimum);
    difference_from_minimum = round_to_type(difference_from_minimum - minima_[0]);
    uint8_t code;
    kernels_.quantize_nibbles[true][dequantized_types::index_of(VELTDataTypeFloat32)](&code, &difference_from_minimum,
                                                                                      1, {1, inverse_scales_, &zero});
    write_nibble(args_.codes.data, static_cast<size_t>(element_offsets.codes), code);
  }

  const code_kernels& kernels_ = select_kernels_for_cpu(code_kernel_table);
  const block_quantizer& args_;
  const size_t type_index_;
  const element_conversion to_float_, from_float_;
  float thresholds_[15] = {};
  float minima_[max_chunk_elements], inverse_scales_[max_chunk_elements];
};

bool has_valid_operands(const block_quantizer& args) {
  const view& in = args.in;
  const bool has_table = args.table.data;
  const auto has_element_per_block = [&](const view& scales) {
    if (!scales.data || scales.data_type != in.data_type || scales.rank != in.rank) return false;
    for (size_t k = 0; k < in.rank; ++k)
      if (scales.size[k] != (k == args.axis ? count_blocks(in.size[k], args.block_size) : in.size[k])) return false;
    return true;
  };
  if (!is_floating(in.data_type) || args.axis >= in.rank || in.stride[in.rank - 1] != 1 || args.codes.rank != in.rank ||
      (args.codes.data_type != VELTDataTypeUInt4 && args.codes.data_type != VELTDataTypeInt4) ||
      args.codes.stride[in.rank - 1] != 1 || !has_element_per_block(args.scale) ||
      (!has_table && !has_element_per_block(args.zero_point)) ||
      (has_table && (!is_floating(args.table.data_type) || element_count(args.table) != 16)))
    return false;
  for (size_t k = 0; k < in.rank; ++k)
    if (k + 1 == in.rank ? args.codes.size[k] < in.size[k] : args.codes.size[k] != in.size[k]) return false;
  return true;
}

}  // namespace

int quantize_blocks(const block_quantizer& args) {
  const view& in = args.in;
  if (element_count(in) == 0) return 0;
  if (!args.codes.data || !in.data || !has_valid_operands(args)) return -1;
  const size_t last_dimension = in.rank - 1, length = in.size[args.axis],
               block_size = args.block_size == 0 ? length : args.block_size, full_block_count = length / block_size,
               partial_block_length = length % block_size;
  block_encoder encoder(args);
  // Quantizes `block_count` scale blocks of `block_length` elements along the axis, from block `first_block` on.
  // Repeats this for all positions in the other dimensions.
  const auto encode_blocks = [&](size_t first_block, size_t block_count, size_t block_length) {
    const offsets start_offsets = offsets{}.advanced_by(args, args.axis, first_block * block_size, first_block),
                  block_strides = offsets{}.advanced_by(args, args.axis, block_size, 1);
    loop_nest<4> block_nest;
    block_nest.add_dimension(block_count,
                             {block_strides.codes, block_strides.scale, block_strides.zero_point, block_strides.in});
    for (size_t k = last_dimension; k-- > 0;)
      if (k != args.axis && in.size[k] != 1)
        block_nest.add_dimension(in.size[k],
                                 {args.codes.stride[k], args.scale.stride[k], args.zero_point.stride[k], in.stride[k]});
    if (args.axis == last_dimension) merge_dimensions(block_nest);
    for_each_inner_loop(block_nest, all_runs(block_nest), [&](const auto& offset, size_t remaining_blocks) {
      offsets block_offsets{start_offsets.codes + offset[0], start_offsets.scale + offset[1],
                            start_offsets.zero_point + offset[2], start_offsets.in + offset[3]};
      if (args.axis == last_dimension)
        return encoder.quantize_contiguous_blocks(block_offsets, block_length, remaining_blocks,
                                                  block_length < block_size);
      for (; remaining_blocks-- != 0; block_offsets = block_offsets.advanced_by(args, args.axis, block_size, 1))
        encoder.quantize_columns(block_offsets, block_length, in.size[last_dimension]);
    });
  };
  if (full_block_count != 0) encode_blocks(0, full_block_count, block_size);
  if (partial_block_length != 0) encode_blocks(full_block_count, 1, partial_block_length);
  // Rows of codes may be longer than input rows, and are padded with 0.
  if (args.codes.size[last_dimension] == in.size[last_dimension]) return 0;
  loop_nest<1> row_nest;
  for (size_t k = last_dimension; k-- > 0;) row_nest.add_dimension(in.size[k], {args.codes.stride[k]});
  for_each_run(row_nest, all_runs(row_nest), [&](const auto& offset, size_t) {
    for (size_t i = in.size[last_dimension]; i < args.codes.size[last_dimension]; ++i)
      write_nibble(args.codes.data, static_cast<size_t>(offset[0]) + i, 0);
  });
  return 0;
}

}  // namespace velt
