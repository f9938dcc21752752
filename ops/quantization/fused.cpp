// Fuses the decompression of weights with the matrix product or gather that reads them. If a product has few rows, each
// thread decompresses the weights of some columns, and multiplies them while they are in its caches. The workspace has
// memory for all decompressed weights, but each thread only uses a small part of it, so that this part stays in the
// caches. Sums are added in the same order as without fusion, so results are bit-identical.
#include "foundation/config.h"
#include "foundation/work_split.h"
#include "kernels/activation/activation.h"
#include "kernels/conversion/conversion.h"
#include "kernels/gemm/dequantizing_gemv.h"
#include "kernels/quantization/expand.h"
#include "ops/data_movement/arrange.h"
#include "ops/data_movement/indexed/indexed_exec.h"
#include "ops/data_movement/indexed/records.h"
#include "ops/fused.h"
#include "ops/matmul/product.h"
#include "ops/matvec/layer.h"
#include "ops/quantization/read_dequantizer.h"
#include "ops/quantization/records.h"
#include "platform/parallel.h"

#include <algorithm>
#include <atomic>
#include <functional>
#include <numeric>
#include <vector>

namespace velt {
namespace {

// If a matrix product has more rows than this, it is faster to decompress all weights first.
constexpr size_t max_fused_rows = 64;
constexpr size_t lookup_cost_in_elements = 1024;
// Size in bytes of the decompressed weights that a thread processes at a time. For each chunk, the other operand of the
// matrix product is packed again, so small chunks would be slow.
constexpr size_t min_chunk_bytes = 1 << 17, max_chunk_bytes = 1 << 19;

// Weights that can be decompressed row by row. `decompress` writes `rows` contiguous rows to each destination, and
// returns 0 on success. Blocks of `rows_per_block` rows share scales or a palette. To decompress several rows in one
// call, the first row must be the start of a block.
struct compressed_weights {
  view decompressed;                                 // memory for the decompressed weights
  size_t rows_per_block;
  std::function<int(size_t rows, std::span<const row_destination> destinations)> decompress;
  // How to dequantize weights of 8 bits. Null for all other weights.
  const dequantizer* byte_dequantizer = nullptr;

  bool decompress_rows(range rows, void* out) const {
    const row_destination destination{rows.begin, out};
    return decompress(rows.end - rows.begin, {&destination, 1}) == 0;
  }
};

// Whether a matrix product reads the decompressed weights as packed rows, each of which has the weights for one column
// of the result.
bool has_row_layout(const view& weights, size_t columns, size_t row_length, size_t row_stride) {
  return weights.size[0] == columns && weights.size[1] == row_length && row_stride == row_length;
}

bool is_8_bit_integer(VELTDataType type) { return type == VELTDataTypeInt8 || type == VELTDataTypeUInt8; }

// Converts the scales or zero points of some rows to fp32, with `blocks_per_row` values for each row. Supports a single
// value for all weights, or contiguous values for each row. Returns false for other layouts.
bool read_row_scales(const dequantizer& quantized, const view& scale_view, range rows, size_t blocks_per_row,
                     float* fp32_scales) {
  const auto strides = strides_over_blocks(scale_view, quantized.out, quantized.block_shape);
  const element_conversion to_fp32(scale_view.data_type, VELTDataTypeFloat32);
  const size_t scale_count = (rows.end - rows.begin) * blocks_per_row;
  if (!strides || !to_fp32) return false;
  if (element_count(scale_view) == 1) {
    to_fp32.convert(1, scale_view.data, fp32_scales);
    std::fill_n(fp32_scales, scale_count, *fp32_scales);
    return true;
  }
  const auto [row_stride, block_stride] = std::pair((*strides)[0], (*strides)[1]);
  if (quantized.block_shape[0] != 1 || row_stride != static_cast<ptrdiff_t>(blocks_per_row) ||
      (blocks_per_row > 1 && block_stride != 1))
    return false;
  to_fp32.convert(scale_count, element_ptr(scale_view, static_cast<ptrdiff_t>(rows.begin) * row_stride), fp32_scales);
  return true;
}

// Rows of quantized weights that a matrix product can read directly. `read_quantized_rows` returns them with their
// scales, which it stores in `buffer`. This buffer has the size of the decompressed rows. Returns nullopt if the rows
// must be decompressed.
struct quantized_rows { view codes; weight_scales scales; };
std::optional<quantized_rows> read_quantized_rows(const compressed_weights& weights, range rows, void* buffer) {
  if (!weights.byte_dequantizer || rows.begin == rows.end) return {};
  const dequantizer& quantized = *weights.byte_dequantizer;
  const VELTDataType type = quantized.out.data_type;
  const size_t row_length = quantized.out.size[1],
               block_length = quantized.block_shape[1] == 0
                                  ? row_length
                                  : std::min<size_t>(quantized.block_shape[1], row_length),
               row_count = rows.end - rows.begin;
  const bool has_integer_zero_points =
      !quantized.zero_point.data || is_8_bit_integer(quantized.zero_point.data_type);
  // Callers may pass unaligned memory.
  const bool is_aligned = reinterpret_cast<uintptr_t>(buffer) % alignof(float) == 0;
  if (!is_aligned || block_length < 8 || row_length % block_length != 0 ||
      !have_same_sizes(quantized.codes, quantized.out) ||
      (is_fp16_or_bf16(type) && (quantized.scale.data_type != type || !has_integer_zero_points)))
    return {};
  const size_t blocks_per_row = row_length / block_length;
  auto *const scales = static_cast<float*>(buffer),
       *const zero_points = quantized.zero_point.data
                                                                             ? scales + row_count * blocks_per_row
                                                                             : nullptr;
  if (!read_row_scales(quantized, quantized.scale, rows, blocks_per_row, scales) ||
      (zero_points && !read_row_scales(quantized, quantized.zero_point, rows, blocks_per_row, zero_points)))
    return {};
  view codes = quantized.codes;
  codes.size[0] = row_count;
  codes.data = element_ptr(codes, static_cast<ptrdiff_t>(rows.begin) * codes.stride[0]);
  return quantized_rows{codes, {scales, zero_points, block_length, type}};
}

// Computes all columns of a matrix product on several threads, by calling compute_columns(columns, buffer,
// quantized_rows) for ranges of columns. Each column of the result belongs to a row of the weights.
//
// First tries to multiply quantized weights without decompressing them. This is only possible for multiples of
// `quantized_column_multiple` columns, and never if it is 0. If `compute_columns` returns a nonzero value, and for the
// remaining columns, decompresses the weights to `buffer` and passes null for `quantized_rows`. Returns false if this
// fails, too. In this case, some columns may already be written.
template <class F>
bool compute_columns_in_chunks(const compressed_weights& compressed, size_t max_threads,
                               size_t quantized_column_multiple, F&& compute_columns) {
  // If chunks begin at multiples of 16 columns, terms are added in the same order as without chunks.
  constexpr size_t column_alignment = 16;
  const view& weights = compressed.decompressed;
  // Create about eight chunks for each thread, so that all threads finish at about the same time.
  const size_t columns = weights.size[0], row_bytes = weights.size[1] * element_bytes(weights.data_type),
               chunk_multiple = std::lcm(column_alignment, compressed.rows_per_block),
               target_columns = columns / (8 * resolve_thread_count(max_threads)),
               chunk_columns =
                   std::max(std::clamp(target_columns, min_chunk_bytes / row_bytes, max_chunk_bytes / row_bytes) /
                                chunk_multiple,
                            size_t{1}) *
                   chunk_multiple;
  max_threads = std::min(resolve_thread_count(max_threads), columns / chunk_columns);
  if (max_threads == 0) return false;
  std::atomic<bool> has_succeeded = true;
  parallel_apply((columns - 1) / chunk_columns + 1, max_threads, [&](size_t i, size_t thread) {
    range remaining_columns{i * chunk_columns, std::min(columns, (i + 1) * chunk_columns)};
    void* const buffer = static_cast<std::byte*>(weights.data) + thread * chunk_columns * row_bytes;
    const range quantized_columns{
        remaining_columns.begin,
        quantized_column_multiple == 0
            ? remaining_columns.begin
            : remaining_columns.end - (remaining_columns.end - remaining_columns.begin) % quantized_column_multiple};
    if (const auto quantized = read_quantized_rows(compressed, quantized_columns, buffer);
        quantized && compute_columns(quantized_columns, buffer, &*quantized) == 0)
      remaining_columns.begin = quantized_columns.end;
    if (remaining_columns.begin != remaining_columns.end && !(compressed.decompress_rows(remaining_columns, buffer) &&
                                                              compute_columns(remaining_columns, buffer, nullptr) == 0))
      has_succeeded = false;
  });
  return has_succeeded;
}

bool run_fused_matvec(const compressed_weights& weights, const OpCall& product) {
  const auto layer = load_matvec_layer(product);
  if (!layer || layer->x.size[1] > max_fused_rows || is_softmax(layer->activation.function) ||
      layer->w.stride[0] != 1 ||
      !has_row_layout(weights.decompressed, layer->w.size[1], layer->w.size[0],
                      static_cast<size_t>(layer->w.stride[1])))
    return false;
  const auto compute_columns = [&](range columns, void* decompressed_weights, const quantized_rows* quantized) {
    view w = layer->w, y = layer->y, bias = layer->bias;
    w.data = decompressed_weights;
    w.size[1] = y.size[0] = columns.end - columns.begin;
    for (view* vector : {&y, &bias})
      if (vector->data) advance_data(*vector, static_cast<ptrdiff_t>(columns.begin) * vector->stride[0]);
    return quantized ? fully_connected(layer->x, transposed(quantized->codes), quantized->scales, bias, y,
                                       layer->activation, 1)
                     : fully_connected(layer->x, w, bias, y, layer->activation, 1, layer->has_uniform_sum_order);
  };
  const size_t column_multiple = layer->has_uniform_sum_order ? 1 : 4;
  return compute_columns_in_chunks(weights, layer->single_thread, layer->x.size[1] == 1 ? column_multiple : 0,
                                   compute_columns);
}

bool run_fused_matmul(const compressed_weights& weights, const OpCall& product) {
  const auto matmul = resolve_product(product.context, product.op);
  view out, right, left, bias;
  if (!matmul || matmul->rows > max_fused_rows || matmul->batch_rank != 0 || !matmul->transpose_y ||
      !has_row_layout(weights.decompressed, matmul->columns, matmul->inner, matmul->right_row_stride) ||
      !load_operands(product, {&out, &right, &left, &bias}) ||
      (bias.data && (bias.rank != 1 || bias.size[0] != matmul->columns)))
    return false;
  const view left_row = matrix_view(left.data, left.data_type, matmul->inner, 1,
                                  matmul->transpose_x ? static_cast<ptrdiff_t>(matmul->left_row_stride) : 1, 0);
  const auto compute_columns = [&](range columns, void* decompressed_weights, const quantized_rows* quantized) {
    velt_graph_matmul_params params = *matmul;
    params.columns = columns.end - columns.begin;
    params.single_thread = 1;
    view out_columns = out, weights_of_columns = right, bias_of_columns = bias;
    weights_of_columns.data = decompressed_weights;
    advance_data(out_columns, static_cast<ptrdiff_t>(columns.begin));
    if (bias.data) advance_data(bias_of_columns, static_cast<ptrdiff_t>(columns.begin) * bias.stride[0]);
    return quantized ? dequantizing_gemv(quantized->codes, quantized->scales, left_row, out_columns, bias_of_columns)
                     : run_product(params, out_columns, weights_of_columns, left, bias_of_columns);
  };
  return compute_columns_in_chunks(weights, matmul->single_thread, matmul->rows == 1 ? 8 : 0, compute_columns);
}

// Executes a gather that looks up rows of compressed weights, such as an embedding table. Only decompresses these rows,
// directly to the output. Returns false if this isn't supported or fails. In this case, some rows may already be
// written.
bool run_fused_gather(const compressed_weights& weights, const OpCall& gather) {
  const view& table = weights.decompressed;
  const indexed_operands operands = load_gather_operands(gather);
  if (!operands.plan || !operands.gathered.data || !operands.indices.data ||
      operands.gathered.data_type != table.data_type ||
      element_count(operands.indices) > std::max(table.size[0] / 4, element_count(table) / lookup_cost_in_elements))
    return false;
  const auto slice_axes = operands.plan->slice_axes();
  if (operands.plan->tuple_length != 1 || operands.plan->selected_dimensions[0].size != table.size[0] ||
      slice_axes.size() + 1 != table.rank)
    return false;
  size_t row_length = 1;                             // number of elements in a row of the table, which must be
                                                     // contiguous in the output
  for (size_t k = slice_axes.size(); k-- > 0; row_length *= slice_axes[k].size)
    if (slice_axes[k].size != 1 && slice_axes[k].out_stride != static_cast<ptrdiff_t>(row_length)) return false;
  struct row_collector final : slice_visitor {
    view out;
    // Number of elements in a row of the table. The stride can't be used instead, because it is arbitrary if the table
    // has a single row.
    ptrdiff_t row_length = 1;
    mutable std::vector<row_destination> destinations;
    void visit_slices(const resolved_indices& indices) const override {
      indices.for_each_slice([&](const slice_offsets& offsets) {
        destinations.push_back(
            {static_cast<size_t>(offsets[indexed_side] / row_length), element_ptr(out, offsets[gathered_side])});
      });
    }
  } collector;
  collector.out = operands.gathered, collector.row_length = static_cast<ptrdiff_t>(row_length);
  collector.destinations.reserve(element_count(operands.indices));
  if (visit_selected_slices(*operands.plan, operands.indices, operands.index_policy, collector) != 0) return false;
  const auto& params = op_params<velt_graph_gather_params>(gather);
  const size_t threads = available_threads(resolve_thread_count(params.single_thread)),
               task_count = threads == 1 || element_count(operands.gathered) < min_parallel_elements
                                ? 1
                                : std::min(collector.destinations.size(), 4 * threads);
  std::atomic<bool> has_succeeded = true;
  parallel_apply(task_count, threads, [&](size_t i, size_t) {
    const range chunk = even_chunk(collector.destinations.size(), i, task_count);
    if (weights.decompress(1, std::span(collector.destinations).subspan(chunk.begin, chunk.end - chunk.begin)) != 0)
      has_succeeded = false;
  });
  return has_succeeded;
}

// Returns a view of some rows of a tensor. Rows must begin at byte boundaries.
view slice_rows(view weights, range rows) {
  const size_t bits = element_bits(weights.data_type);
  weights.data = static_cast<std::byte*>(weights.data) + rows.begin * static_cast<size_t>(weights.stride[0]) * bits / 8;
  weights.size[0] = rows.end - rows.begin;
  return weights;
}

// Returns palettized weights, or nullopt if their layout isn't supported. All palettes must apply to the same number of
// rows. The result refers to the views, which must outlive it.
std::optional<compressed_weights> make_palettized_weights(const view& out, const view& indices, const view& table) {
  const size_t row_bits = static_cast<size_t>(indices.stride[0]) * element_bits(indices.data_type);
  if (!out.data || element_count(out) == 0 || !indices.data || !table.data || !is_packed(out) || !is_packed(indices) ||
      indices.rank != out.rank || indices.size[0] != out.size[0] || table.rank != indices.rank + 2 ||
      table.size[0] == 0 || indices.size[0] % table.size[0] != 0 || row_bits % 8 != 0)
    return {};
  const size_t rows_per_block = indices.size[0] / table.size[0];
  const auto decompress = [&, rows_per_block](size_t row_count, std::span<const row_destination> destinations) {
    const auto has_failed = [&](const row_destination& destination) {
      const range rows{destination.first_row, destination.first_row + row_count},
          tables{rows.begin / rows_per_block, (rows.end - 1) / rows_per_block + 1};
      view out_rows = slice_rows(out, rows);
      out_rows.data = destination.out;
      return depalettize(out_rows, slice_rows(indices, rows), slice_rows(table, tables)) != 0;
    };
    return std::ranges::any_of(destinations, has_failed) ? -1 : 0;
  };
  return compressed_weights{out, table.size[0] == 1 ? 1 : rows_per_block, decompress};
}

// Whether the output overlaps none of the operands. Memory may overlap because the memory planner assumes that the
// operands aren't read any more after the decompression.
bool are_disjoint(const view& output, std::initializer_list<view> operands) {
  return std::ranges::none_of(operands, [&](const view& operand) { return may_overlap(output, operand); });
}

}  // namespace

size_t run_fused_dequantization(const OpCall& call, std::span<const IR::SerializedOperationV3> next_operations) {
  const IR::SerializedTensor& weights = call.output();
  if (next_operations.empty() || next_operations[0].input_count < 2 || weights.rank < 2) return 0;
  const OpCall consumer{call.context, next_operations[0], call.scratch};
  const bool is_matvec = consumer.input(1).id == weights.id;
  if (consumer.input(is_matvec).id != weights.id || !can_elide_result(call.context, weights, call.op, 2)) return 0;
  const bool is_gather = next_operations[0].kernel_id == KERNEL_GATHER;
  // A gather must read the weights as its first operand.
  if (is_gather ? is_matvec : weights.rank != 2) return 0;
  const view consumer_output = make_tensor_view(call.context, consumer.output());
  const auto run_fused_consumer = [&](const compressed_weights& compressed) -> size_t {
    const bool has_succeeded = is_gather   ? run_fused_gather(compressed, consumer)
                               : is_matvec ? run_fused_matvec(compressed, consumer)
                                           : run_fused_matmul(compressed, consumer);
    return has_succeeded ? 2 : 0;
  };
  if (call.op.kernel_id >= KERNEL_BLOCK_DEPALETTIZE_UINT3_GENERIC &&
      call.op.kernel_id <= KERNEL_BLOCK_DEPALETTIZE_UINT8_GENERIC) {
    const view out = make_tensor_view(call.context, weights);
    view codes = make_tensor_view(call.context, call.input()), table = make_tensor_view(call.context, call.input(1));
    if (table.rank == 1)
      if (const auto palettized = view_as_palettized(out, codes, table))
        codes = palettized->indices, table = palettized->table;
    const auto palettes = make_palettized_weights(out, codes, table);
    return palettes && are_disjoint(consumer_output, {codes, table}) ? run_fused_consumer(*palettes) : 0;
  }
  const dequantizer quantized = read_dequantizer(call);
  if (!quantized.out.data || element_count(quantized.out) == 0 || !is_packed(quantized.out) ||
      !are_disjoint(consumer_output, {quantized.codes, quantized.scale, quantized.zero_point, quantized.table}))
    return 0;
  const size_t rows_per_block = quantized.block_shape[0];
  return run_fused_consumer({quantized.out,
                             rows_per_block < quantized.out.size[0] ? std::max(rows_per_block, size_t{1}) : 1,
                             [&](auto... rows) { return dequantize_rows(quantized, rows...); },
                             is_8_bit_integer(quantized.codes.data_type) ? &quantized : nullptr});
}

}  // namespace velt
