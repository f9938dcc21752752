#include "kernels/quantization/block_quantizer.h"

#include "foundation/element.h"
#include "kernels/conversion/conversion.h"
#include "kernels/quantization/blocked_loop_nest.h"
#include "kernels/quantization/codes.h"
#include "kernels/quantization/quantization_kernels.h"

namespace velt {
namespace {

constexpr size_t max_chunk_elements = 1024;          // elements that are quantized at a time

// Offsets of a scale block in each operand: the first code, the scale, the zero point, and the first input element.
struct offsets {
  ptrdiff_t codes, scale, zero, in;
  // Returns the offsets after skipping `elements` elements and `blocks` scale blocks along dimension k.
  offsets advanced(const block_quantizer& args, size_t k, size_t elements, size_t blocks) const {
    const auto n = static_cast<ptrdiff_t>(elements), b = static_cast<ptrdiff_t>(blocks);
    return {codes + n * args.codes.stride[k], scale + b * args.scale.stride[k],
            zero + b * args.zero.stride[k], in + n * args.in.stride[k]};
  }
};

class block_encoder {
 public:
  explicit block_encoder(const block_quantizer& args)
      : args_(args), type_(dequantized_types::index_of(args.in.data_type)),
        to_float_(args.in.data_type, VELTDataTypeFloat32), from_float_(VELTDataTypeFloat32, args.in.data_type) {
    if (!has_table()) return;
    float entries[16];
    element_conversion(args.table.data_type, VELTDataTypeFloat32).convert(16, args.table.data, entries);
    for (int i = 0; i < 15; ++i) thresholds_[i] = round_to_type((entries[i + 1] + entries[i]) * 0.5f);
  }

  // Quantizes contiguous scale blocks of n elements each. A partial block is shorter than the others, and rounds ties
  // away from zero like `quantize_columns`.
  void quantize_contiguous_blocks(offsets begin, size_t n, size_t block_count, bool is_partial) {
    const size_t max_blocks = std::max<size_t>(1, max_chunk_elements / n);
    for (size_t count; block_count != 0;
         block_count -= count, begin = begin.advanced(args_, last_dimension(), count * n, count)) {
      count = std::min(max_blocks, block_count);
      float minima[max_chunk_elements], maxima[max_chunk_elements];
      kernels_.find_block_bounds[type_](element_ptr(args_.in, begin.in), n, count, minima, maxima);
      compute_scales(count, minima, maxima, begin);
      const bool has_odd_end = is_partial && n % 2 != 0 && !has_table();
      const size_t elements = n * count - has_odd_end;
      for (size_t i = 0; i < elements; i += max_chunk_elements)
        quantize_chunk(begin.advanced(args_, last_dimension(), i, 0), 1, std::min(max_chunk_elements, elements - i),
                       {n, inverse_scales_, minima_}, is_partial);
      if (has_odd_end) quantize_odd_last_element(begin.advanced(args_, last_dimension(), n - 1, 0));
    }
  }

  // Quantizes n adjacent columns. Each column is a scale block of `rows` elements.
  void quantize_columns(offsets begin, size_t rows, size_t n) {
    for (size_t count; n != 0; n -= count, begin = begin.advanced(args_, last_dimension(), count, count)) {
      count = std::min(max_chunk_elements, n);
      float minima[max_chunk_elements], maxima[max_chunk_elements];
      kernels_.find_column_bounds[type_](element_ptr(args_.in, begin.in), count, rows, args_.in.stride[args_.axis],
                                         minima, maxima);
      compute_scales(count, minima, maxima, begin);
      quantize_chunk(begin, rows, count, {1, inverse_scales_, minima_}, true);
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
  void compute_scales(size_t n, const float* minima, const float* maxima, const offsets& begin) {
    float scales[max_chunk_elements];
    for (size_t i = 0; i < n; ++i) {
      const float range = has_table() ? std::max(-minima[i], maxima[i]) : (maxima[i] - minima[i]) / 15;
      scales[i] = minima[i] <= maxima[i] ? range : 0;                  // the scale is 0 if all elements are NaN
      minima_[i] = has_table() || !(minima[i] <= maxima[i]) ? 0 : minima[i];
    }
    store_converted(n, scales, args_.scale, begin.scale);
    if (!has_table()) store_converted(n, minima_, args_.zero, begin.zero);
    uint32_t bits[max_chunk_elements];
    from_float_.convert(n, scales, bits), to_float_.convert(n, bits, scales);
    for (size_t i = 0; i < n; ++i) inverse_scales_[i] = 1 / scales[i];
  }
  void store_converted(size_t n, const float* values, const view& out, ptrdiff_t begin) const {
    const ptrdiff_t stride = out.stride[last_dimension()];
    if (stride == 1) return from_float_.convert(n, values, element_ptr(out, begin));
    for (size_t i = 0; i < n; ++i)
      from_float_.convert(1, values + i, element_ptr(out, begin + static_cast<ptrdiff_t>(i) * stride));
  }

  // Quantizes `rows` rows of n contiguous elements, where n is at most `max_chunk_elements`. Rows are adjacent along
  // the axis. The codes of several rows are packed at a time.
  void quantize_chunk(offsets begin, size_t rows, size_t n, const block_scales& params, bool rounds_ties_away) const {
    uint8_t codes[max_chunk_elements];
    for (size_t count; rows != 0; rows -= count, begin = begin.advanced(args_, args_.axis, count, 0)) {
      count = std::min(max_chunk_elements / n, rows);
      for (size_t r = 0; r < count; ++r) {
        const std::byte* const x = element_ptr(args_.in, begin.advanced(args_, args_.axis, r, 0).in);
        if (has_table()) kernels_.quantize_by_thresholds[type_](codes + r * n, x, n, params, thresholds_);
        else kernels_.quantize_nibbles[rounds_ties_away][type_](codes + r * n, x, n, params);
      }
      for (size_t r = 0; r < count; ++r) pack_codes(begin.advanced(args_, args_.axis, r, 0).codes, codes + r * n, n);
    }
  }
  void pack_codes(ptrdiff_t offset, const uint8_t* codes, size_t n) const {
    const auto first = static_cast<size_t>(offset), head = first % 2, pairs = (n - head) / 2;
    if (head) write_nibble(args_.codes.data, first, codes[0]);
    kernels_.pack_nibbles(static_cast<uint8_t*>(args_.codes.data) + (first + head) / 2, codes + head, pairs);
    if (head + 2 * pairs < n) write_nibble(args_.codes.data, first + n - 1, codes[n - 1]);
  }
  // Quantizes the last element of a partial block with an odd length. The difference between element and minimum is
  // rounded to the input type first.
  void quantize_odd_last_element(const offsets& offset) const {
    static constexpr float zero = 0;
    float distance;
    to_float_.convert(1, element_ptr(args_.in, offset.in), &distance);
    distance = round_to_type(distance - minima_[0]);
    uint8_t code;
    kernels_.quantize_nibbles[true][dequantized_types::index_of(VELTDataTypeFloat32)](&code, &distance, 1,
                                                                                      {1, inverse_scales_, &zero});
    write_nibble(args_.codes.data, static_cast<size_t>(offset.codes), code);
  }

  const code_kernels& kernels_ = for_this_processor(code_kernel_table);
  const block_quantizer& args_;
  const size_t type_;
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
      (!has_table && !has_element_per_block(args.zero)) ||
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
  const size_t last = in.rank - 1, length = in.size[args.axis],
               block_size = args.block_size == 0 ? length : args.block_size, full_blocks = length / block_size,
               tail_length = length % block_size;
  block_encoder encoder(args);
  // Quantizes `count` scale blocks of n elements along the axis, from block `first` on. Repeats this for all positions
  // in the other dimensions.
  const auto encode_blocks = [&](size_t first, size_t count, size_t n) {
    const offsets start = offsets{}.advanced(args, args.axis, first * block_size, first),
                  step = offsets{}.advanced(args, args.axis, block_size, 1);
    loop_nest<4> blocks;
    blocks.add(count, {step.codes, step.scale, step.zero, step.in});
    for (size_t k = last; k-- > 0;)
      if (k != args.axis && in.size[k] != 1)
        blocks.add(in.size[k], {args.codes.stride[k], args.scale.stride[k], args.zero.stride[k], in.stride[k]});
    if (args.axis == last) merge_dimensions(blocks);
    for_each_inner_loop(blocks, all_runs(blocks), [&](const auto& offset, size_t block_count) {
      offsets begin{start.codes + offset[0], start.scale + offset[1], start.zero + offset[2], start.in + offset[3]};
      if (args.axis == last) return encoder.quantize_contiguous_blocks(begin, n, block_count, n < block_size);
      for (; block_count-- != 0; begin = begin.advanced(args, args.axis, block_size, 1))
        encoder.quantize_columns(begin, n, in.size[last]);
    });
  };
  if (full_blocks != 0) encode_blocks(0, full_blocks, block_size);
  if (tail_length != 0) encode_blocks(full_blocks, 1, tail_length);
  // Code rows may be longer than input rows. The rest is filled with 0.
  if (args.codes.size[last] == in.size[last]) return 0;
  loop_nest<1> rows;
  for (size_t k = last; k-- > 0;) rows.add(in.size[k], {args.codes.stride[k]});
  for_each_run(rows, all_runs(rows), [&](const auto& offset, size_t) {
    for (size_t i = in.size[last]; i < args.codes.size[last]; ++i)
      write_nibble(args.codes.data, static_cast<size_t>(offset[0]) + i, 0);
  });
  return 0;
}

}  // namespace velt
