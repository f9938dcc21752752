#include "kernels/quantization/scaling.h"

#include "kernels/conversion/conversion.h"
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

bool is_signed(VELTDataType type) { return (type & 0xffff000) == 0x20000; }
bool is_nibble(VELTDataType type) { return type == VELTDataTypeInt4 || type == VELTDataTypeUInt4; }
bool is_byte(VELTDataType type) { return type == VELTDataTypeInt8 || type == VELTDataTypeUInt8; }
bool is_supported_type(VELTDataType type) { return is_floating(type) || is_byte(type) || is_nibble(type); }

// Reads scales or zero points as fp32, and can repeat each of them for all elements of its scale block.
class scale_reader {
 public:
  scale_reader(const view& tensor, ptrdiff_t stride, bool returns_reciprocals = false)
      : tensor_(tensor), stride_(stride), returns_reciprocals_(returns_reciprocals),
        to_float_(tensor.data_type, VELTDataTypeFloat32) {}

  // Returns the values of `block_count` scale blocks, from entry `first_entry` on. The first value is repeated
  // `first_repeat_count` times, and all others `repeat_count` times. The sequence starts again after `period` elements,
  // until there are `length` elements. Recent results are cached, since the next run often needs the same values.
  const float* read_scales(ptrdiff_t first_entry, size_t block_count, size_t first_repeat_count, size_t repeat_count,
                           size_t period, size_t length) {
    if (!tensor_.data) return zeros;
    if (tensor_.data_type == VELTDataTypeFloat32 && repeat_count == 1 && stride_ == 1 && !returns_reciprocals_ &&
        period >= length)
      return reinterpret_cast<const float*>(element_ptr(tensor_, first_entry));
    cached_chunk& cached = cache_[static_cast<size_t>(first_entry) / chunk_size % std::size(cache_)];
    if (cached.first_entry == first_entry && cached.block_count == block_count &&
        cached.first_repeat_count == first_repeat_count)
      return cached.values;
    cached.first_entry = first_entry, cached.block_count = block_count, cached.first_repeat_count = first_repeat_count;
    float scratch[chunk_size], *const block_values = repeat_count == 1 ? cached.values : scratch;
    if (stride_ == 1 && to_float_) to_float_.convert(block_count, element_ptr(tensor_, first_entry), block_values);
    else for (size_t i = 0; i < block_count; ++i, first_entry += stride_) block_values[i] = load_float(first_entry);
    for (size_t i = 0; returns_reciprocals_ && i < block_count; ++i) block_values[i] = 1 / block_values[i];
    float* out = cached.values;
    const float* const end = out + chunk_size;
    // Stores four copies of a value at a time. Excess copies are overwritten by those of the next value.
    for (size_t i = 0; i < block_count && repeat_count != 1;
         out += first_repeat_count, first_repeat_count = repeat_count, ++i)
      for (size_t k = 0; k < first_repeat_count && out + k < end; k += 4) std::fill_n(out + k, 4, block_values[i]);
    for (size_t i = period; i < length; ++i) cached.values[i] = cached.values[i - period];
    return cached.values;
  }

 private:
  float load_float(ptrdiff_t i) const {
    float value = 0;
    if (to_float_) {
      to_float_.convert(1, element_ptr(tensor_, i), &value);
    } else {
      const int code = static_cast<int>(read_code(tensor_.data, 4, static_cast<size_t>(i)));
      value = static_cast<float>(is_signed(tensor_.data_type) ? (code ^ 8) - 8 : code);
    }
    return value;
  }

  alignas(64) static constexpr float zeros[chunk_size] = {};
  const view& tensor_;
  const ptrdiff_t stride_;
  const bool returns_reciprocals_;
  const element_conversion to_float_;
  struct cached_chunk {
    alignas(64) float values[chunk_size + 4];
    ptrdiff_t first_entry = 0;
    size_t block_count = 0, first_repeat_count = 0;
  } cache_[4];
};

nibble_values make_nibble_values(const dequantizer& args) {
  nibble_values result{{}, args.adds_zero_point};
  for (int code = 0; code < 16; ++code)
    result.values[code] = static_cast<float>(is_signed(args.codes.data_type) ? (code ^ 8) - 8 : code);
  if (args.table.data)
    element_conversion(args.table.data_type, VELTDataTypeFloat32).convert(16, args.table.data, result.values);
  return result;
}

// Splits a range of rows into chunks. A row consists of all elements with the same index in the first dimension.
struct chunk_loops : blocked_loop_nest<2> {
  static constexpr std::array<ptrdiff_t, 2> unit_strides{1, 1};
  dimension outermost;                               // the first dimension, before it was merged with others
  std::array<ptrdiff_t, 2> chunk_strides = unit_strides;  // strides of output and input elements in a chunk
  size_t scale_period = 0;                           // number of elements after which the scales repeat; 0 if they
                                                     // don't
  size_t max_chunk_elements = chunk_size;            // maximum number of elements in a chunk
  bool has_long_blocks = false;                      // if true, each scale block has a single scale, which isn't
                                                     // repeated for each element

  void begin_at_row(size_t row) {
    const auto offset_of = [&](size_t i, ptrdiff_t stride) { return static_cast<ptrdiff_t>(i) * stride; };
    start_offsets.element_strides[1] = offset_of(row, outermost.element_strides[1]);
    for (size_t i = 0; i < 2; ++i)
      start_offsets.entry_strides[i] = offset_of(row / outermost.block_size, outermost.entry_strides[i]);
  }

  // Merges short contiguous rows that use the same scales, such as the channels of pixels, into one long run.
  void merge_short_rows() {
    if (rank < 2) return;
    const dimension& row = dimensions[rank - 1];
    dimension& outer = dimensions[rank - 2];
    const auto length = static_cast<ptrdiff_t>(row.size);
    if (row.size > chunk_size / 4 || row.element_strides != unit_strides || outer.block_count() != 1 ||
        outer.element_strides != std::array{length, length})
      return;
    constexpr size_t row_multiple = 64;              // 64 rows of any length fill whole cache lines
    scale_period = row.size, max_chunk_elements = chunk_size / scale_period;
    if (max_chunk_elements > row_multiple) max_chunk_elements -= max_chunk_elements % row_multiple;
    max_chunk_elements *= scale_period;
    outer = {row.size * outer.size, row.block_size, row.element_strides, row.entry_strides};
    --rank;
  }
};

std::optional<chunk_loops> plan_chunk_loops(const scaled_operands& args, size_t rows) {
  const auto& [out, in, scale, zero_point, block_shape, inverts_scale, is_per_element] = args;
  const auto scale_strides = strides_over_blocks(scale, out, block_shape),
             zero_point_strides = zero_point.data ? strides_over_blocks(zero_point, out, block_shape) : scale_strides;
  if (!scale_strides || !zero_point_strides) return {};
  chunk_loops result;
  const bool has_single_scale = element_count(scale) == 1 && (!zero_point.data || element_count(zero_point) == 1);
  if (out.rank == 0) result.add({});
  for (size_t k = 0; k < out.rank; ++k) {
    const size_t block_size = has_single_scale || block_shape[k] == 0 ? out.size[k] : block_shape[k],
                 size = k == 0 ? rows : out.size[k];
    chunk_loops::dimension dimension{
        size, block_size, {out.stride[k], in.stride[k]}, {(*scale_strides)[k], (*zero_point_strides)[k]}};
    if (k == 0) result.outermost = dimension;
    dimension.block_size = std::min(block_size, size);
    result.add(dimension);
  }
  const chunk_loops::dimension& last_dimension = result.dimensions[result.rank - 1];
  if (last_dimension.size != 1 && last_dimension.element_strides != chunk_loops::unit_strides) {
    // Strided 4-bit codes can't be gathered, so each chunk has a single element.
    if (is_nibble(in.data_type)) result.dimensions[result.rank++] = {};
    else result.chunk_strides = last_dimension.element_strides;
  }
  result.merge_short_rows();
  const size_t block_size = result.dimensions[result.rank - 1].block_size;
  result.has_long_blocks = !is_per_element && result.scale_period == 0 &&
                           result.chunk_strides == chunk_loops::unit_strides && block_size >= min_long_block;
  if (result.has_long_blocks) result.max_chunk_elements *= block_size;
  return result;
}

// Calls process_chunk(out_offset, in_offset, n, scales) for each chunk of n elements. `scales` has the scales and zero
// points of these elements.
template <class F>
void for_each_chunk(const chunk_loops& loops, scale_reader& scales, scale_reader& zero_points, F&& process_chunk) {
  loops.for_each_innermost_run([&](const auto& offsets, const auto& entry_offsets, const chunk_loops::dimension& run) {
    for (size_t chunk_begin = 0, chunk_length; chunk_begin < run.size; chunk_begin += chunk_length) {
      chunk_length = std::min(loops.max_chunk_elements, run.size - chunk_begin);
      const size_t position_in_period = loops.scale_period ? 0 : chunk_begin,
                   scale_period = loops.scale_period ? loops.scale_period : chunk_length,
                   offset_in_block = position_in_period % run.block_size,
                   block_count = count_blocks(offset_in_block + scale_period, run.block_size),
                   repeat_count = loops.has_long_blocks ? 1 : run.block_size,
                   first_repeat_count =
                       loops.has_long_blocks ? 1 : std::min(run.block_size - offset_in_block, chunk_size);
      const auto element_index = static_cast<ptrdiff_t>(chunk_begin);
      const auto read_block_scales = [&](scale_reader& reader, size_t operand_index) {
        const ptrdiff_t first_entry =
            entry_offsets[operand_index] +
            static_cast<ptrdiff_t>(position_in_period / run.block_size) * run.entry_strides[operand_index];
        return reader.read_scales(first_entry, block_count, first_repeat_count, repeat_count, scale_period,
                                  chunk_length);
      };
      process_chunk(offsets[0] + element_index * loops.chunk_strides[0],
                    offsets[1] + element_index * loops.chunk_strides[1], chunk_length,
                    block_scales{loops.has_long_blocks ? run.block_size : 1, read_block_scales(scales, 0),
                                 read_block_scales(zero_points, 1)});
    }
  });
}

// Splits `rows` rows of each destination into chunks, and calls process_chunk(out, in, first, n, scales) for each chunk
// of n elements. Strided elements are gathered before the call, and their results are scattered afterwards. For 4-bit
// elements, `in` is the start of the tensor, and `first` is the index of the chunk's first element. For other types,
// `in` points to the chunk, and `first` is 0.
template <class F>
int for_each_chunk_of_rows(const scaled_operands& args, size_t rows, std::span<const row_destination> destinations,
                           F&& process_chunk) {
  auto loops = plan_chunk_loops(args, rows);
  if (!loops) return -1;
  const chunk_loops::dimension& last_dimension = loops->dimensions[loops->rank - 1];
  scale_reader scales(args.scale, last_dimension.entry_strides[0], args.inverts_scale),
      zero_points(args.zero_point, last_dimension.entry_strides[1]);
  const size_t out_element_size = element_bytes(args.out.data_type), in_element_size = element_bytes(args.in.data_type);
  for (const row_destination& destination : destinations) {
    loops->begin_at_row(destination.first_row);
    for_each_chunk(*loops, scales, zero_points,
                   [&](ptrdiff_t out_offset, ptrdiff_t in_offset, size_t n, const block_scales& params) {
                     void* const out_data = element_ptr(destination.out, args.out.data_type, out_offset);
                     const void* const in_data = element_ptr(args.in, in_offset);
                     if (in_element_size == 0)
                       return process_chunk(out_data, in_data, static_cast<size_t>(in_offset), n, params);
                     if (loops->chunk_strides == chunk_loops::unit_strides)
                       return process_chunk(out_data, in_data, 0, n, params);
                     uint32_t gathered[chunk_size], results[chunk_size];
                     const auto get_stride = [&](size_t operand) {
                       return static_cast<size_t>(loops->chunk_strides[operand]);
                     };
                     transpose_2d(in_element_size, 1, n, in_data, get_stride(1), gathered, n);
                     process_chunk(results, gathered, 0, n, params);
                     transpose_2d(out_element_size, n, 1, results, n, out_data, get_stride(0));
                   });
  }
  return 0;
}

bool has_supported_types(const dequantizer& args) {
  const bool has_nibbles = is_nibble(args.codes.data_type);
  return is_floating(args.out.data_type) && is_supported_type(args.codes.data_type) &&
         is_floating(args.scale.data_type) && (!args.zero_point.data || is_supported_type(args.zero_point.data_type)) &&
         (has_nibbles || !args.adds_zero_point) &&
         (!args.table.data || (has_nibbles && is_floating(args.table.data_type) && element_count(args.table) == 16));
}

// Whether `codes` has a code for each element of `out`. Rows of 4-bit codes may be longer than rows of `out`, because
// models can pad them to whole bytes.
bool has_code_for_each_element(const view& codes, const view& out) {
  if (codes.rank != out.rank) return false;
  for (size_t k = 0; k < out.rank; ++k)
    if (k + 1 == out.rank && is_nibble(codes.data_type) ? codes.size[k] < out.size[k] : codes.size[k] != out.size[k])
      return false;
  return true;
}

}  // namespace

std::optional<std::array<ptrdiff_t, max_rank>> strides_over_blocks(const view& entries, const view& tensor,
                                                                   const block_sizes& block_shape) {
  std::array<ptrdiff_t, max_rank> strides{};
  const auto entry_count = checked_element_count(entries);
  if (!entry_count || *entry_count == 0 || tensor.rank > max_rank) return {};
  if (*entry_count == 1) return strides;
  size_t expected_count = 1;
  bool has_tensor_layout = entries.rank == tensor.rank;
  for (size_t k = tensor.rank; k-- > 0;) {
    const size_t block_count = count_blocks(tensor.size[k], block_shape[k]);
    strides[k] = static_cast<ptrdiff_t>(expected_count);
    if (block_count != 0 && expected_count > *entry_count / block_count) return {};
    expected_count *= block_count;
    has_tensor_layout = has_tensor_layout && entries.size[k] == block_count;
  }
  if (expected_count != *entry_count || !(has_tensor_layout || is_packed(entries))) return {};
  if (has_tensor_layout) std::copy_n(entries.stride, tensor.rank, strides.begin());
  return strides;
}

view view_as_nibbles(view bytes) {
  if (!is_byte(bytes.data_type) || bytes.rank == 0) return bytes;
  bytes.data_type = VELTDataTypeUInt4;
  bytes.size[bytes.rank - 1] *= 2;
  for (size_t k = 0; k + 1 < bytes.rank; ++k) bytes.stride[k] *= 2;
  return bytes;
}

int dequantize_rows(const dequantizer& args, size_t rows, std::span<const row_destination> destinations) {
  if (!args.codes.data || !args.scale.data || !has_supported_types(args) ||
      !has_code_for_each_element(args.codes, args.out))
    return -1;
  const code_kernels& kernels = select_kernels_for_cpu(code_kernel_table);
  const nibble_values table = make_nibble_values(args);
  const size_t out_type = dequantized_types::index_of(args.out.data_type),
               code_type = quantized_types::index_of(args.codes.data_type);
  const auto dequantize_chunk = [&](void* out, const void* codes, size_t first_code, size_t n,
                                    const block_scales& params) {
    if (code_type < quantized_types::size) kernels.dequantize[out_type][code_type](out, codes, n, params);
    else kernels.dequantize_nibbles[out_type](out, codes, first_code, n, params, table);
  };
  return for_each_chunk_of_rows({args.out, args.codes, args.scale, args.zero_point, args.block_shape}, rows,
                                destinations, dequantize_chunk);
}

// Splits all rows into tasks for several threads, and calls process_rows(row_count, destinations) for each task. Each
// task begins with a new scale block. Returns -1 if any call returns a value other than 0, and otherwise 0.
template <class F>
static int parallel_row_ranges(const view& out, const block_sizes& block_shape, size_t threads, F&& process_rows) {
  constexpr size_t min_elements_per_task = size_t{1} << 16;
  const auto process_range = [&](range rows) {
    const ptrdiff_t first_offset = out.rank == 0 ? 0 : static_cast<ptrdiff_t>(rows.begin) * out.stride[0];
    const row_destination destination{rows.begin, element_ptr(out, first_offset)};
    return process_rows(rows.end - rows.begin, std::span(&destination, 1));
  };
  const size_t rows = out.rank == 0 ? 1 : out.size[0], block_size = std::clamp<size_t>(block_shape[0], 1, rows),
               block_count = count_blocks(rows, block_size),
               task_count = threads == 1 ? 1 : std::min(element_count(out) / min_elements_per_task, block_count);
  if (task_count < 2) return process_range({0, rows});
  std::atomic<int> result = 0;
  parallel_apply(task_count, threads, [&](size_t i, size_t) {
    const range task_blocks = even_chunk(block_count, i, task_count);
    if (process_range({task_blocks.begin * block_size, std::min(rows, task_blocks.end * block_size)}) != 0) result = -1;
  });
  return result;
}

int dequantize(const dequantizer& args, size_t threads) {
  if (element_count(args.out) == 0) return 0;
  if (!args.out.data) return -1;
  return parallel_row_ranges(args.out, args.block_shape, threads, [&](auto... row_count_and_destinations) {
    return dequantize_rows(args, row_count_and_destinations...);
  });
}

int quantize(const quantizer& args, size_t threads) {
  if (element_count(args.codes) == 0) return 0;
  const size_t in_type = dequantized_types::index_of(args.in.data_type);
  if (!args.codes.data || !args.in.data || !args.scale.data || in_type == dequantized_types::size ||
      !is_byte(args.codes.data_type) || !is_floating(args.scale.data_type) ||
      (args.zero_point.data && !is_supported_type(args.zero_point.data_type)) || !have_same_sizes(args.codes, args.in))
    return -1;
  const auto kernel =
      select_kernels_for_cpu(code_kernel_table).quantize[args.codes.data_type == VELTDataTypeUInt8][in_type];
  return for_each_scaled_chunk({args.codes, args.in, args.scale, args.zero_point, args.block_shape, true}, kernel,
                               threads);
}

int for_each_scaled_chunk(const scaled_operands& args, const chunk_function& process_chunk, size_t threads) {
  const auto drop_element_index = [&](void* out, const void* in, size_t, auto... size_and_scales) {
    process_chunk(out, in, size_and_scales...);
  };
  return parallel_row_ranges(args.out, args.block_shape, threads, [&](auto... row_count_and_destinations) {
    return for_each_chunk_of_rows(args, row_count_and_destinations..., drop_element_index);
  });
}

}  // namespace velt
