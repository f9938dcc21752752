#include "kernels/quantization/scaling.h"

#include "kernels/conversion/conversion.h"
#include "kernels/data_movement/segment_copy.h"
#include "kernels/quantization/codes.h"
#include "kernels/quantization/quantization_kernels.h"
#include "platform/parallel.h"

#include <atomic>
#include <cstring>

namespace velt {
namespace {

constexpr size_t chunk_size = 1024;                  // number of elements in a chunk; small, because the stack holds
                                                     // several chunks
constexpr size_t min_long_block = 16;                // minimum number of elements in a long scale block; in shorter
                                                     // ones, each element gets its own copy of the scale

bool is_nibble(VELTDataType type) { return type == VELTDataTypeInt4 || type == VELTDataTypeUInt4; }
bool is_byte(VELTDataType type) { return type == VELTDataTypeInt8 || type == VELTDataTypeUInt8; }
bool is_supported_type(VELTDataType type) { return is_floating(type) || is_byte(type) || is_nibble(type); }

// Returns the integer that a 4-bit code stands for. `type` is int4 or uint4.
float nibble_to_float(unsigned code, VELTDataType type) {
  const int value = static_cast<int>(code);
  const bool is_negative = type == VELTDataTypeInt4 && value >= 8;
  return static_cast<float>(is_negative ? value - 16 : value);
}

// Tells which scale each element of a chunk has. The scale of a block is repeated for all elements of the block.
// Example: a chunk of 8 elements that begins with the last element of block 2, if blocks have 3 elements, has the
// scales of the blocks 2, 3, 3, 3, 4, 4, 4, 5. Here `first_block` is 2, `block_count` is 4, `first_repeat_count` is 1
// and `repeat_count` is 3.
struct scale_sequence {
  size_t first_block = 0;
  size_t block_count = 1;
  size_t first_repeat_count = 1;                     // how often the first scale is repeated
  size_t repeat_count = 1;                           // how often all other scales are repeated
  size_t period = 1;                                 // number of elements after which the sequence starts again
  size_t length = 1;                                 // number of elements in the chunk
};

// Reads scales or zero points as fp32, and can repeat each of them for all elements of its scale block.
class scale_reader {
 public:
  // `stride` is the distance between the entries of adjacent scale blocks.
  scale_reader(const view& tensor, ptrdiff_t stride, bool returns_reciprocals = false)
      : tensor_(tensor), stride_(stride), returns_reciprocals_(returns_reciprocals),
        to_float_(tensor.data_type, VELTDataTypeFloat32) {}

  // Returns the scale or zero point of each element of a chunk, or of each scale block if `sequence` doesn't repeat
  // them. A chunk is a part of a run, which consists of the elements along the innermost dimension. `run_entry` is the
  // offset of the entry for the first scale block of the run. Recent results are cached, since the next run often needs
  // the same values.
  const float* read_scales(ptrdiff_t run_entry, const scale_sequence& sequence) {
    if (!tensor_.data) return zeros;
    const ptrdiff_t first_entry = run_entry + static_cast<ptrdiff_t>(sequence.first_block) * stride_;
    const bool is_fp32_array = tensor_.data_type == VELTDataTypeFloat32 && stride_ == 1 && !returns_reciprocals_;
    const bool repeats_values = sequence.repeat_count != 1 || sequence.period < sequence.length;
    if (is_fp32_array && !repeats_values) return reinterpret_cast<const float*>(element_ptr(tensor_, first_entry));

    cached_chunk& cached = cache_[static_cast<size_t>(first_entry) / chunk_size % std::size(cache_)];
    // The cached values are the same if these three members are, since `chunk_loops::find_scales` returns the same
    // `repeat_count` and the same period of repeated scales for all chunks. The length needn't be compared:
    // `for_each_chunk` begins each run with its longest chunk, so a cached chunk has enough values.
    const bool is_cached = cached.first_entry == first_entry && cached.block_count == sequence.block_count &&
                           cached.first_repeat_count == sequence.first_repeat_count;
    if (is_cached) return cached.values;
    cached.first_entry = first_entry;
    cached.block_count = sequence.block_count;
    cached.first_repeat_count = sequence.first_repeat_count;
    load_sequence(first_entry, sequence, cached.values);
    return cached.values;
  }

 private:
  // Loads the values for a chunk.
  void load_sequence(ptrdiff_t first_entry, const scale_sequence& sequence, float* values) const {
    if (sequence.repeat_count == 1) {
      load_entries(first_entry, sequence.block_count, values);
    } else {
      float block_values[chunk_size];
      load_entries(first_entry, sequence.block_count, block_values);
      repeat_for_elements(block_values, sequence, values);
    }
    for (size_t i = sequence.period; i < sequence.length; ++i) values[i] = values[i - sequence.period];
  }

  // Loads the entries of adjacent scale blocks.
  void load_entries(ptrdiff_t first_entry, size_t count, float* values) const {
    if (stride_ == 1 && to_float_) {
      to_float_.convert(count, element_ptr(tensor_, first_entry), values);
    } else if (stride_ == 0) {                       // all blocks share the entry
      std::fill_n(values, count, load_entry(first_entry));
    } else {
      for (size_t i = 0; i < count; ++i) values[i] = load_entry(first_entry + static_cast<ptrdiff_t>(i) * stride_);
    }
    if (!returns_reciprocals_) return;
    for (size_t i = 0; i < count; ++i) values[i] = 1 / values[i];
  }

  float load_entry(ptrdiff_t entry) const {
    if (!to_float_) return nibble_to_float(read_code(tensor_.data, 4, static_cast<size_t>(entry)), tensor_.data_type);
    float value;
    to_float_.convert(1, element_ptr(tensor_, entry), &value);
    return value;
  }

  // Repeats the value of each scale block for its elements in the chunk. Stores four copies of a value at a time.
  // Excess copies are overwritten by those of the next value, so `out` needs room for `chunk_size` + 4 values.
  static void repeat_for_elements(const float* block_values, const scale_sequence& sequence, float* out) {
    const float* const end = out + chunk_size;
    size_t repeat_count = sequence.first_repeat_count;
    for (size_t block = 0; block < sequence.block_count; ++block) {
      const float value = block_values[block];
      for (size_t i = 0; i < repeat_count && out + i < end; i += 4) std::fill_n(out + i, 4, value);
      out += repeat_count;
      repeat_count = sequence.repeat_count;
    }
  }

  alignas(64) static constexpr float zeros[chunk_size] = {};
  const view& tensor_;
  const ptrdiff_t stride_;
  const bool returns_reciprocals_;
  const element_conversion to_float_;                // empty for 4-bit types
  struct cached_chunk {
    alignas(64) float values[chunk_size + 4];
    ptrdiff_t first_entry = 0;
    size_t block_count = 0;                          // 0 if nothing is cached yet
    size_t first_repeat_count = 0;
  } cache_[4];
};

// Splits a range of rows into chunks. A row consists of all elements with the same index in the first dimension.
struct chunk_loops : blocked_loop_nest<2> {
  // Indices of strides and offsets in the loop nest.
  enum element_operand : size_t { out_elements, in_elements };
  enum entry_operand : size_t { scale_entries, zero_point_entries };

  static constexpr std::array<ptrdiff_t, 2> unit_strides{1, 1};
  dimension outermost;                               // the first dimension, before it was merged with others
  std::array<ptrdiff_t, 2> chunk_strides = unit_strides;  // strides of output and input elements in a chunk
  size_t scale_period = 0;                           // number of elements after which the scales repeat; 0 if they
                                                     // don't
  size_t max_chunk_elements = chunk_size;            // maximum number of elements in a chunk
  bool has_long_blocks = false;                      // if true, each scale block has a single scale, which isn't
                                                     // repeated for each element

  const dimension& innermost() const { return dimensions[rank - 1]; }
  bool has_contiguous_chunks() const { return chunk_strides == unit_strides; }

  // Starts the loops at a row of the input. The output begins with this row, so its offset stays 0.
  void begin_at_row(size_t row) {
    const auto element_row = static_cast<ptrdiff_t>(row);
    const auto block_row = static_cast<ptrdiff_t>(row / outermost.block_size);
    first_element_offsets[in_elements] = element_row * outermost.element_strides[in_elements];
    for (const size_t i : {scale_entries, zero_point_entries})
      first_entry_offsets[i] = block_row * outermost.entry_strides[i];
  }

  // Makes the elements of the innermost dimension contiguous chunks, or chunks with strides that are gathered.
  void split_off_chunks(VELTDataType in_type) {
    const dimension& last_dimension = innermost();
    if (last_dimension.size == 1 || last_dimension.element_strides == unit_strides) return;
    // Strided 4-bit codes can't be gathered, so each chunk has a single element.
    if (is_nibble(in_type)) dimensions[rank++] = {};
    else chunk_strides = last_dimension.element_strides;
  }

  // Merges short contiguous rows that use the same scales into one long run, which is faster than a loop over the rows.
  // The scales then repeat after `scale_period` elements. Chunks have whole rows, so that each begins with the first
  // scale.
  //
  // Example: 1000 pixels with 3 channels become a run of 3000 elements with a period of 3. Chunks have at most 320
  // pixels, which is a multiple of 64.
  void merge_short_rows() {
    if (rank < 2) return;
    const dimension& row = dimensions[rank - 1];
    dimension& outer = dimensions[rank - 2];
    const auto row_length = static_cast<ptrdiff_t>(row.size);
    const bool are_rows_short = row.size <= chunk_size / 4;
    const bool are_rows_contiguous =
        row.element_strides == unit_strides && outer.element_strides == std::array{row_length, row_length};
    const bool share_scales = outer.block_count() == 1;
    if (!are_rows_short || !are_rows_contiguous || !share_scales) return;

    constexpr size_t row_multiple = 64;              // 64 rows of any length fill whole cache lines
    size_t rows_per_chunk = chunk_size / row.size;
    if (rows_per_chunk > row_multiple) rows_per_chunk -= rows_per_chunk % row_multiple;
    scale_period = row.size;
    max_chunk_elements = rows_per_chunk * row.size;
    // The block size and the strides of the scales remain those of a single row. `find_scales` never goes beyond the
    // first row, since the scales repeat after it.
    outer = {.size = row.size * outer.size,
             .block_size = row.block_size,
             .element_strides = row.element_strides,
             .entry_strides = row.entry_strides};
    --rank;
  }

  // Returns which scale each element of a chunk has. The chunk consists of `chunk_length` elements of the innermost
  // dimension, from element `chunk_begin` on. With blocks of 3 elements, the chunk of 8 elements from element 8 on has
  // the scales of the blocks 2, 3, 3, 3, 4, 4, 4 and 5: the first one is repeated `first_repeat_count` (1) times, and
  // the others `repeat_count` (3) times. For long blocks, there is only one scale for each block.
  scale_sequence find_scales(size_t chunk_begin, size_t chunk_length) const {
    const size_t block_size = innermost().block_size;
    // If the same scales start again after `scale_period` elements, each chunk begins where they do.
    const bool is_periodic = scale_period != 0;
    const size_t position = is_periodic ? 0 : chunk_begin;
    const size_t period = is_periodic ? scale_period : chunk_length;
    const size_t offset_in_block = position % block_size;
    scale_sequence sequence = {.first_block = position / block_size,
                               .block_count = count_blocks(offset_in_block + period, block_size),
                               .period = period,
                               .length = chunk_length};
    if (has_long_blocks) return sequence;
    // The first scale is repeated until its block ends, but not beyond the chunk. Without this limit, chunks within a
    // long block would have different sequences, and wouldn't find the values that were cached for the first one.
    // Example: in a block of 4096 elements, 4096, 3072, 2048 and 1024 elements remain at the start of the four chunks.
    sequence.first_repeat_count = std::min(block_size - offset_in_block, chunk_size);
    sequence.repeat_count = block_size;
    return sequence;
  }
};

// Plans how to split `rows` rows of the operands into chunks, whose elements are contiguous or have a constant stride.
// Returns nullopt if there isn't a scale and a zero point for each scale block. If blocks are long, a chunk has up to
// `chunk_size` blocks instead of elements, since their scales aren't repeated for each element.
std::optional<chunk_loops> plan_chunk_loops(const scaled_operands& args, size_t rows) {
  const view &out = args.out, &in = args.in;
  const bool has_zero_points = args.zero_point.data;
  const auto scale_strides = strides_over_blocks(args.scale, out, args.block_shape);
  const auto zero_point_strides =
      has_zero_points ? strides_over_blocks(args.zero_point, out, args.block_shape) : scale_strides;
  if (!scale_strides || !zero_point_strides) return {};

  const bool has_single_scale =
      element_count(args.scale) == 1 && (!has_zero_points || element_count(args.zero_point) == 1);
  chunk_loops loops;
  if (out.rank == 0) loops.add({});
  for (size_t k = 0; k < out.rank; ++k) {
    const bool is_single_block = has_single_scale || args.block_shape[k] == 0;
    chunk_loops::dimension dimension = {.size = k == 0 ? rows : out.size[k],
                                        .block_size = is_single_block ? out.size[k] : args.block_shape[k],
                                        .element_strides = {out.stride[k], in.stride[k]},
                                        .entry_strides = {(*scale_strides)[k], (*zero_point_strides)[k]}};
    if (k == 0) loops.outermost = dimension;         // keeps the block size, which `begin_at_row` needs
    dimension.block_size = std::min(dimension.block_size, dimension.size);
    loops.add(dimension);
  }
  // Strided elements will be gathered to chunks. Strided 4-bit codes get chunks of a single element instead.
  loops.split_off_chunks(in.data_type);
  loops.merge_short_rows();                          // sets `scale_period` if it merges rows with the same scales

  const size_t block_size = loops.innermost().block_size;
  const bool has_repeated_scales = loops.scale_period != 0;
  // A long block has a single scale, which isn't repeated for each element. This is impossible if the caller needs a
  // scale for each element, if the scales start again in each merged row, or if elements are gathered, since gathered
  // chunks have at most `chunk_size` elements.
  loops.has_long_blocks =
      !args.is_per_element && !has_repeated_scales && loops.has_contiguous_chunks() && block_size >= min_long_block;
  if (loops.has_long_blocks) loops.max_chunk_elements *= block_size;
  return loops;
}

// Calls process_chunk(out_offset, in_offset, n, scales) for each chunk of n elements. `scales` has the scales and zero
// points of these elements. Chunks are parts of runs, which consist of all elements along the innermost dimension. With
// `has_long_blocks`, a scale block has a single scale, and is never split into several chunks. Otherwise, the scale is
// repeated for each element.
template <class F>
void for_each_chunk(const chunk_loops& loops, scale_reader& scales, scale_reader& zero_points, F&& process_chunk) {
  loops.for_each_innermost_run([&](const auto& offsets, const auto& entry_offsets, const chunk_loops::dimension& run) {
    size_t chunk_length;
    for (size_t chunk_begin = 0; chunk_begin < run.size; chunk_begin += chunk_length) {
      chunk_length = std::min(loops.max_chunk_elements, run.size - chunk_begin);
      const scale_sequence sequence = loops.find_scales(chunk_begin, chunk_length);
      const block_scales chunk_scales = {
          .block_length = loops.has_long_blocks ? run.block_size : 1,
          .scales = scales.read_scales(entry_offsets[chunk_loops::scale_entries], sequence),
          .zero_points = zero_points.read_scales(entry_offsets[chunk_loops::zero_point_entries], sequence)};
      const auto first_element = static_cast<ptrdiff_t>(chunk_begin);
      process_chunk(offsets[chunk_loops::out_elements] + first_element * loops.chunk_strides[chunk_loops::out_elements],
                    offsets[chunk_loops::in_elements] + first_element * loops.chunk_strides[chunk_loops::in_elements],
                    chunk_length, chunk_scales);
    }
  });
}

// Calls `process_chunk` for n elements of which the input, the output or both are strided. Gathers a strided input into
// a contiguous buffer before the call, and scatters the results to a strided output afterwards. There are at most
// `chunk_size` elements of up to 4 bytes.
template <class F>
void process_strided_chunk(const scaled_operands& args, const chunk_loops& loops, void* out, const void* in, size_t n,
                           const block_scales& scales, F&& process_chunk) {
  const auto [out_stride, in_stride] = loops.chunk_strides;
  const size_t in_size = element_bytes(args.in.data_type), out_size = element_bytes(args.out.data_type);
  const auto in_step = static_cast<ptrdiff_t>(in_size), out_step = static_cast<ptrdiff_t>(out_size);
  uint32_t gathered[chunk_size], results[chunk_size];
  const void* chunk = in;
  if (in_stride != 1) {
    copy_segments({.bytes = in_size, .count = n}, {static_cast<const std::byte*>(in), in_stride * in_step},
                  {reinterpret_cast<std::byte*>(gathered), in_step});
    chunk = gathered;
  }
  if (out_stride == 1) return process_chunk(out, chunk, 0, n, scales);
  process_chunk(results, chunk, 0, n, scales);
  copy_segments({.bytes = out_size, .count = n}, {reinterpret_cast<const std::byte*>(results), out_step},
                {static_cast<std::byte*>(out), out_stride * out_step});
}

// Splits `rows` rows of each destination into chunks, and calls process_chunk(out, in, first, n, scales) for each chunk
// of n elements. Strided elements are gathered before the call, and their results are scattered afterwards. For 4-bit
// elements, `in` is the start of the tensor, and `first` is the index of the chunk's first element. Their chunks are
// always contiguous: strided ones have a single element. For other types, `in` points to the chunk, and `first` is 0. A
// destination is a buffer with the index of the row at which it begins.
template <class F>
int for_each_chunk_of_rows(const scaled_operands& args, size_t rows, std::span<const row_destination> destinations,
                           F&& process_chunk) {
  auto loops = plan_chunk_loops(args, rows);
  if (!loops) return -1;
  const chunk_loops::dimension& last_dimension = loops->innermost();
  scale_reader scales(args.scale, last_dimension.entry_strides[chunk_loops::scale_entries], args.inverts_scale);
  scale_reader zero_points(args.zero_point, last_dimension.entry_strides[chunk_loops::zero_point_entries]);
  const bool has_nibbles = is_nibble(args.in.data_type);
  for (const row_destination& destination : destinations) {
    loops->begin_at_row(destination.first_row);
    for_each_chunk(*loops, scales, zero_points,
                   [&](ptrdiff_t out_offset, ptrdiff_t in_offset, size_t n, const block_scales& chunk_scales) {
      void* const out = element_ptr(destination.out, args.out.data_type, out_offset);
      if (has_nibbles) return process_chunk(out, args.in.data, static_cast<size_t>(in_offset), n, chunk_scales);
      const void* const in = element_ptr(args.in, in_offset);
      if (loops->has_contiguous_chunks()) return process_chunk(out, in, 0, n, chunk_scales);
      process_strided_chunk(args, *loops, out, in, n, chunk_scales, process_chunk);
    });
  }
  return 0;
}

bool has_supported_types(const dequantizer& args) {
  const bool has_nibbles = is_nibble(args.codes.data_type);
  if (!is_floating(args.out.data_type) || !is_floating(args.scale.data_type)) return false;
  if (!is_supported_type(args.codes.data_type)) return false;
  if (args.zero_point.data && !is_supported_type(args.zero_point.data_type)) return false;
  if (args.adds_zero_point && !has_nibbles) return false;
  if (!args.table.data) return true;
  return has_nibbles && is_floating(args.table.data_type) && element_count(args.table) == 16;
}

}  // namespace

bool has_code_for_each_element(const view& codes, const view& tensor) {
  if (codes.rank != tensor.rank) return false;
  for (size_t k = 0; k < tensor.rank; ++k) {
    const bool may_be_padded = k + 1 == tensor.rank && is_nibble(codes.data_type);
    if (codes.size[k] < tensor.size[k]) return false;
    if (codes.size[k] > tensor.size[k] && !may_be_padded) return false;
  }
  return true;
}

// Returns the strides of `entries`, such as scales or zero points, from one scale block of `tensor` to the next.
// Returns nullopt unless there is one entry for each block, or a single entry, which has strides of 0.
//
// Example: a tensor of 6 x 8 elements with blocks of 2 x 4 elements has 3 x 2 blocks. If their entries are packed, the
// strides are 2 and 1.
std::optional<std::array<ptrdiff_t, max_rank>> strides_over_blocks(const view& entries, const view& tensor,
                                                                   const block_sizes& block_shape) {
  const auto entry_count = checked_element_count(entries);
  if (!entry_count || *entry_count == 0 || tensor.rank > max_rank) return {};
  std::array<ptrdiff_t, max_rank> strides{};
  if (*entry_count == 1) return strides;

  // Count the scale blocks. First assume that the entries are packed.
  size_t total_blocks = 1;
  bool has_size_of_each_dimension = entries.rank == tensor.rank;
  for (size_t k = tensor.rank; k-- > 0;) {
    const size_t block_count = count_blocks(tensor.size[k], block_shape[k]);
    strides[k] = static_cast<ptrdiff_t>(total_blocks);
    const bool has_too_many_blocks = block_count != 0 && total_blocks > *entry_count / block_count;
    if (has_too_many_blocks) return {};
    total_blocks *= block_count;
    if (entries.size[k] != block_count) has_size_of_each_dimension = false;
  }
  if (total_blocks != *entry_count) return {};
  if (has_size_of_each_dimension) std::copy_n(entries.stride, tensor.rank, strides.begin());
  else if (!is_packed(entries)) return {};
  return strides;
}

bool can_dequantize(const dequantizer& args) {
  return args.codes.data && args.scale.data && has_supported_types(args) &&
         has_code_for_each_element(args.codes, args.out);
}

// Returns the integers that the 16 possible codes of type int4 or uint4 stand for.
static nibble_values make_integer_nibble_values(VELTDataType type) {
  nibble_values result = {};
  for (unsigned code = 0; code < std::size(result.values); ++code) result.values[code] = nibble_to_float(code, type);
  return result;
}

nibble_values make_nibble_values(const dequantizer& args) {
  nibble_values result = make_integer_nibble_values(args.codes.data_type);
  result.adds_zero_point = args.adds_zero_point;
  if (args.table.data) {
    const element_conversion to_float(args.table.data_type, VELTDataTypeFloat32);
    to_float.convert(std::size(result.values), args.table.data, result.values);
  }
  return result;
}

void convert_scales_to_fp32(const view& scales, size_t first, size_t count, float* fp32_scales) {
  const element_conversion to_fp32(scales.data_type, VELTDataTypeFloat32);
  if (to_fp32) return to_fp32.convert(count, element_ptr(scales, static_cast<ptrdiff_t>(first)), fp32_scales);
  // Zero points may have 4 bits. They are dequantized as a single block, with a scale of 1.
  constexpr float scale = 1, zero_point = 0;
  const block_scales unscaled = {.block_length = count, .scales = &scale, .zero_points = &zero_point};
  constexpr size_t fp32 = dequantized_types::index_of(VELTDataTypeFloat32);
  select_kernels_for_cpu(code_kernel_table)
      .dequantize_nibbles[fp32](fp32_scales, scales.data, first, count, unscaled,
                                make_integer_nibble_values(scales.data_type));
}

view view_as_nibbles(view bytes) {
  if (!is_byte(bytes.data_type) || bytes.rank == 0) return bytes;
  const size_t last_dimension = bytes.rank - 1;
  bytes.data_type = VELTDataTypeUInt4;
  bytes.size[last_dimension] *= 2;
  for (size_t k = 0; k < last_dimension; ++k) bytes.stride[k] *= 2;
  return bytes;
}

// Dequantizes `rows` rows of the tensor for each destination, a buffer with the index of its first row. The kernels
// process contiguous chunks of n codes. For 4-bit codes, `codes` is the start of the tensor, and the chunk begins with
// code `first_code`. `table` has the values that the 16 possible 4-bit codes stand for.
int dequantize_rows(const dequantizer& args, size_t rows, std::span<const row_destination> destinations) {
  if (!can_dequantize(args)) return -1;
  const code_kernels& kernels = select_kernels_for_cpu(code_kernel_table);
  const nibble_values table = make_nibble_values(args);
  const size_t out_type = dequantized_types::index_of(args.out.data_type);
  const size_t code_type = quantized_types::index_of(args.codes.data_type);
  const bool has_nibbles = is_nibble(args.codes.data_type);
  const auto dequantize_chunk = [&](void* out, const void* codes, size_t first_code, size_t n,
                                    const block_scales& scales) {
    if (has_nibbles) kernels.dequantize_nibbles[out_type](out, codes, first_code, n, scales, table);
    else kernels.dequantize[out_type][code_type](out, codes, n, scales);
  };
  const scaled_operands operands = {.out = args.out,
                                    .in = args.codes,
                                    .scale = args.scale,
                                    .zero_point = args.zero_point,
                                    .block_shape = args.block_shape};
  return for_each_chunk_of_rows(operands, rows, destinations, dequantize_chunk);
}

// Splits all rows into tasks for several threads, and calls process_rows(row_count, destinations) for each task. Each
// task begins with a new scale block, or with any row if a single block contains all rows. Returns -1 if any call
// returns a value other than 0, and otherwise 0. The tensor must not be empty.
template <class F>
static int parallel_row_ranges(const view& out, const block_sizes& block_shape, size_t threads, F&& process_rows) {
  constexpr size_t min_elements_per_task = size_t{1} << 16;
  const size_t row_count = out.rank == 0 ? 1 : out.size[0];
  const ptrdiff_t row_stride = out.rank == 0 ? 0 : out.stride[0];
  const auto process_range = [&](range rows) {
    const row_destination destination = {.first_row = rows.begin,
                                         .out = element_ptr(out, static_cast<ptrdiff_t>(rows.begin) * row_stride)};
    return process_rows(rows.size(), std::span(&destination, 1));
  };

  const size_t rows_per_block = std::clamp<size_t>(block_shape[0], 1, row_count);
  const size_t block_count = count_blocks(row_count, rows_per_block);
  const size_t task_count = threads == 1 ? 1 : std::min(element_count(out) / min_elements_per_task, block_count);
  if (task_count < 2) return process_range({0, row_count});
  std::atomic<int> result = 0;
  parallel_apply(task_count, threads, [&](size_t i, size_t) {
    const range blocks = even_chunk(block_count, i, task_count);
    const range rows{blocks.begin * rows_per_block, std::min(row_count, blocks.end * rows_per_block)};
    if (process_range(rows) != 0) result = -1;
  });
  return result;
}

int dequantize(const dequantizer& args, size_t threads) {
  if (element_count(args.out) == 0) return 0;
  if (!args.out.data) return -1;
  return parallel_row_ranges(args.out, args.block_shape, threads,
                             [&](size_t rows, std::span<const row_destination> destinations) {
    return dequantize_rows(args, rows, destinations);
  });
}

// Checks the operands, and quantizes them in chunks, with the kernel for their types. The kernel multiplies by the
// scale. To divide by it instead, `inverts_scale` passes 1 / scale to the kernel.
int quantize(const quantizer& args, size_t threads) {
  if (element_count(args.codes) == 0) return 0;
  if (!args.codes.data || !args.in.data || !args.scale.data) return -1;
  const size_t in_type = dequantized_types::index_of(args.in.data_type);
  const size_t code_type = byte_types::index_of(args.codes.data_type);
  if (in_type == dequantized_types::size || code_type == byte_types::size) return -1;
  if (!is_floating(args.scale.data_type)) return -1;
  if (args.zero_point.data && !is_supported_type(args.zero_point.data_type)) return -1;
  if (!have_same_sizes(args.codes, args.in)) return -1;
  const scaled_operands operands = {.out = args.codes,
                                    .in = args.in,
                                    .scale = args.scale,
                                    .zero_point = args.zero_point,
                                    .block_shape = args.block_shape,
                                    .inverts_scale = true};
  return for_each_scaled_chunk(operands, select_kernels_for_cpu(code_kernel_table).quantize[code_type][in_type],
                               threads);
}

int for_each_scaled_chunk(const scaled_operands& args, const chunk_function& process_chunk, size_t threads) {
  // The index is only needed for 4-bit elements, which this function doesn't support.
  const auto process_without_index = [&](void* out, const void* in, size_t, size_t n, const block_scales& scales) {
    process_chunk(out, in, n, scales);
  };
  return parallel_row_ranges(args.out, args.block_shape, threads,
                             [&](size_t rows, std::span<const row_destination> destinations) {
    return for_each_chunk_of_rows(args, rows, destinations, process_without_index);
  });
}

}  // namespace velt
