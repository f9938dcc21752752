// Fuses the decompression of weights with the matrix product or gather that reads them. If a product has few rows, each
// thread decompresses the weights of some columns, and multiplies them while they are in its caches. The workspace has
// memory for all decompressed weights, but each thread only uses a small part of it, so that this part stays in the
// caches. Sums are added in the same order as without fusion, so results are bit-identical.
#include "foundation/call_memory.h"
#include "foundation/config.h"
#include "foundation/work_split.h"
#include "kernels/activation/activation.h"
#include "kernels/conversion/conversion.h"
#include "kernels/gemm/dequantizing_gemv.h"
#include "kernels/quantization/expand.h"
#include "kernels/quantization/quantization_kernels.h"
#include "ops/data_movement/arrange.h"
#include "ops/data_movement/indexed/indexed_exec.h"
#include "ops/data_movement/indexed/records.h"
#include "ops/fused.h"
#include "ops/matmul/product.h"
#include "ops/matvec/layer.h"
#include "ops/quantization/choose_kernel.h"
#include "ops/quantization/read_dequantizer.h"
#include "ops/quantization/records.h"
#include "platform/parallel.h"

#include <algorithm>
#include <atomic>
#include <functional>
#include <numeric>

namespace velt {
namespace {

// If a matrix product has more rows than this, it is faster to decompress all weights first.
constexpr size_t max_fused_rows = 64;
// Size in bytes of the decompressed weights that a thread processes at a time. For each chunk, the other operand of the
// matrix product is packed again, so small chunks would be slow.
constexpr size_t min_chunk_bytes = 1 << 17, max_chunk_bytes = 1 << 19;

// Weights that can be decompressed row by row. `decompress` writes `rows` contiguous rows to each destination, and
// returns 0 on success. Blocks of `rows_per_block` rows share scales or a palette. To decompress several rows in one
// call, the first row must be the start of a block.
struct compressed_weights {
  view decompressed;                                 // packed memory for all decompressed weights; products only use
                                                     // parts of it, as buffers
  size_t rows_per_block;
  std::function<int(size_t rows, std::span<const row_destination> destinations)> decompress;
  // The arguments of `dequantize`. Null for palettized weights, except those that `view_as_quantized` supports.
  const dequantizer* quantized = nullptr;
  // The values that the codes of 4-bit weights stand for. Null for weights of 8 bits.
  const float* code_values = nullptr;

  bool decompress_rows(range rows, void* out) const {
    const row_destination destination = {.first_row = rows.begin, .out = out};
    return decompress(rows.size(), {&destination, 1}) == 0;
  }
};

// --- Quantized weights that products read directly -------------------------------------------------------------------

// Converts the scales or zero points of some rows to fp32, with `blocks_per_row` values for each row. Supports a single
// value for all weights, or contiguous values for each row. Returns false for other layouts.
bool read_row_scales(const dequantizer& quantized, const view& scales, range rows, size_t blocks_per_row,
                     float* fp32_scales) {
  const auto strides = strides_over_blocks(scales, quantized.out, quantized.block_shape);
  if (!strides) return false;
  const size_t scale_count = rows.size() * blocks_per_row;
  if (element_count(scales) == 1) {
    convert_scales_to_fp32(scales, 0, 1, fp32_scales);
    std::fill_n(fp32_scales, scale_count, *fp32_scales);
    return true;
  }
  const ptrdiff_t row_stride = (*strides)[0], block_stride = (*strides)[1];
  const bool are_rows_contiguous = blocks_per_row == 1 || block_stride == 1;
  const bool are_rows_adjacent = row_stride == static_cast<ptrdiff_t>(blocks_per_row);
  if (quantized.block_shape[0] != 1 || !are_rows_contiguous || !are_rows_adjacent) return false;
  convert_scales_to_fp32(scales, rows.begin * blocks_per_row, scale_count, fp32_scales);
  return true;
}

// Whether matrix products can read the quantized weights, as far as the types and the formula are concerned.
bool can_multiply_without_decompression(const dequantizer& quantized) {
  const bool has_integer_codes = element_bits(quantized.codes.data_type) <= 8;
  if (!has_integer_codes || quantized.adds_zero_point) return false;
  const VELTDataType type = quantized.out.data_type;
  if (!is_fp16_or_bf16(type)) return true;
  const bool has_integer_zero_points =
      !quantized.zero_point.data || element_bits(quantized.zero_point.data_type) <= 8;
  return quantized.scale.data_type == type && has_integer_zero_points && !quantized.table.data;
}

// Rows of quantized weights that a matrix product can read directly.
struct quantized_rows { view codes; weight_scales scales; };
// Returns rows of quantized weights with their scales, which are stored in `buffer`. This buffer has the size of the
// decompressed rows. Returns nullopt if the rows must be decompressed.
std::optional<quantized_rows> read_quantized_rows(const compressed_weights& weights, range rows, void* buffer) {
  if (!weights.quantized || rows.begin == rows.end) return {};
  const dequantizer& quantized = *weights.quantized;
  if (!can_multiply_without_decompression(quantized) || !have_same_sizes(quantized.codes, quantized.out)) return {};
  const size_t row_length = quantized.out.size[1], block_size = quantized.block_shape[1];
  const size_t block_length = block_size == 0 ? row_length : std::min(block_size, row_length);
  // Products load eight weights at a time, which must share a scale. This also ensures that the scales and zero points
  // fit into the buffer.
  constexpr size_t min_block_length = 8;
  if (block_length < min_block_length || row_length % block_length != 0) return {};
  const bool is_aligned = reinterpret_cast<uintptr_t>(buffer) % alignof(float) == 0;
  if (!is_aligned) return {};                        // callers may pass unaligned memory

  const size_t row_count = rows.size(), blocks_per_row = row_length / block_length;
  auto* const scales = static_cast<float*>(buffer);
  if (!read_row_scales(quantized, quantized.scale, rows, blocks_per_row, scales)) return {};
  float* zero_points = nullptr;
  if (quantized.zero_point.data) {
    zero_points = scales + row_count * blocks_per_row;
    if (!read_row_scales(quantized, quantized.zero_point, rows, blocks_per_row, zero_points)) return {};
  }
  view codes = quantized.codes;
  if (weights.code_values) {                         // products expect bytes that contain two codes each
    if (codes.stride[0] % 2 != 0) return {};
    codes.data_type = VELTDataTypeUInt8;
    codes.stride[0] /= 2;
  }
  codes.size[0] = row_count;
  codes.data = element_ptr(codes, static_cast<ptrdiff_t>(rows.begin) * codes.stride[0]);
  return quantized_rows{.codes = codes,
                        .scales = {.scales = scales,
                                   .zero_points = zero_points,
                                   .block_length = block_length,
                                   .type = quantized.out.data_type,
                                   .code_values = weights.code_values}};
}

// --- Matrix products -------------------------------------------------------------------------------------------------

// Whether a matrix product reads the decompressed weights as packed rows, each of which has the weights for one column
// of the result.
bool has_row_layout(const view& weights, size_t columns, size_t row_length, size_t row_stride) {
  return weights.size[0] == columns && weights.size[1] == row_length && row_stride == row_length;
}

// Returns a view that begins with element `first` of the first dimension. Its size stays unchanged.
view skip_to(view operand, size_t first) {
  if (operand.data) advance_data(operand, static_cast<ptrdiff_t>(first) * operand.stride[0]);
  return operand;
}

constexpr size_t single_thread = 1;                  // chunks are computed on several threads, but each on one

// A matrix-vector product that can be computed in chunks of columns. `multiply` and `multiply_quantized` compute a
// chunk, and return 0 on success.
struct fused_matvec {
  const matvec_layer& layer;

  // Quantized weights are only supported for multiples of this number of columns, and not at all if it is 0.
  size_t quantized_column_multiple() const {
    if (layer.x.size[1] > max_quantized_layer_rows()) return 0;
    // Without a uniform order, some of the last columns % 4 sums have an order that quantized weights don't support.
    return layer.has_uniform_sum_order ? 1 : 4;
  }
  int multiply_quantized(range columns, const quantized_rows& weights) const {
    return fully_connected(layer.x, transposed(weights.codes), weights.scales, skip_to(layer.bias, columns.begin),
                           find_output(columns), layer.activation, single_thread);
  }
  int multiply(range columns, void* decompressed_weights) const {
    view w = layer.w;
    w.data = decompressed_weights;
    w.size[1] = columns.size();
    return fully_connected(layer.x, w, skip_to(layer.bias, columns.begin), find_output(columns), layer.activation,
                           single_thread, layer.has_uniform_sum_order);
  }

 private:
  view find_output(range columns) const {
    view y = skip_to(layer.y, columns.begin);
    y.size[0] = columns.size();
    return y;
  }
};

// A matrix product that can be computed in chunks of columns, with the same functions as `fused_matvec`.
struct fused_matmul {
  const velt_graph_matmul_params& params;
  view out, weights, left, bias;

  size_t quantized_column_multiple() const { return params.rows == 1 ? 8 : 0; }
  int multiply_quantized(range columns, const quantized_rows& quantized) const {
    const ptrdiff_t stride = params.transpose_x ? static_cast<ptrdiff_t>(params.left_row_stride) : 1;
    const view left_row = matrix_view(left.data, left.data_type, params.inner, 1, stride, 0);
    return dequantizing_gemv(quantized.codes, quantized.scales, left_row, find_output(columns),
                             skip_to(bias, columns.begin));
  }
  int multiply(range columns, void* decompressed_weights) const {
    velt_graph_matmul_params chunk_params = params;
    chunk_params.columns = columns.size();
    chunk_params.single_thread = 1;
    view chunk_weights = weights;
    chunk_weights.data = decompressed_weights;
    return run_product(chunk_params, find_output(columns), chunk_weights, left, skip_to(bias, columns.begin));
  }

 private:
  view find_output(range columns) const {
    view chunk = out;
    advance_data(chunk, static_cast<ptrdiff_t>(columns.begin));
    return chunk;
  }
};

// Returns how many columns of a matrix product a thread computes at a time. Each column belongs to a row of the
// weights.
size_t choose_chunk_columns(const compressed_weights& compressed, size_t thread_count) {
  // If chunks begin at multiples of 16 columns, terms are added in the same order as without chunks.
  constexpr size_t column_alignment = 16;
  // With several chunks for each thread, all threads finish at about the same time.
  constexpr size_t chunks_per_thread = 8;
  const view& weights = compressed.decompressed;
  const size_t row_bytes = weights.size[1] * element_bytes(weights.data_type);
  const size_t target_columns = weights.size[0] / (chunks_per_thread * thread_count);
  const size_t columns = std::clamp(target_columns, min_chunk_bytes / row_bytes, max_chunk_bytes / row_bytes);
  const size_t multiple = std::lcm(column_alignment, compressed.rows_per_block);
  return std::max(columns / multiple, size_t{1}) * multiple;
}

// Whether `compute_columns_in_chunks` would reject the weights because they fit into one chunk. Checking this first
// saves half of the time of small products. Chunks can have as few as half of `min_chunk_bytes`, because their columns
// are rounded down.
bool fit_into_one_chunk(const view& weights) {
  return element_count(weights) * element_bytes(weights.data_type) < min_chunk_bytes / 2;
}

// Computes some columns of a matrix product. First tries to multiply quantized weights without decompressing them. If
// this isn't possible, and for the remaining columns, decompresses the weights to `buffer`.
template <class Product>
bool compute_columns(const Product& product, const compressed_weights& weights, range columns, void* buffer) {
  if (const size_t multiple = product.quantized_column_multiple()) {
    const size_t remaining_columns = columns.size() % multiple;
    const range quantized_columns{columns.begin, columns.end - remaining_columns};
    const auto quantized = read_quantized_rows(weights, quantized_columns, buffer);
    if (quantized && product.multiply_quantized(quantized_columns, *quantized) == 0)
      columns.begin = quantized_columns.end;
  }
  if (columns.begin == columns.end) return true;
  return weights.decompress_rows(columns, buffer) && product.multiply(columns, buffer) == 0;
}

// Computes all columns of a matrix product on several threads. Returns false if this isn't supported or fails. In this
// case, some columns may already be written. Each column of the result needs one row of the weights. So each thread
// only has a buffer for the rows of a chunk, which it reuses for the next one.
template <class Product>
bool compute_columns_in_chunks(const Product& product, const compressed_weights& compressed, size_t max_threads) {
  const view& weights = compressed.decompressed;
  const size_t columns = weights.size[0], row_bytes = weights.size[1] * element_bytes(weights.data_type);
  const size_t thread_count = resolve_thread_count(max_threads);
  const size_t chunk_columns = choose_chunk_columns(compressed, thread_count);
  // Each thread has a buffer for a chunk, in the memory for the decompressed weights.
  const size_t buffer_count = columns / chunk_columns;
  if (buffer_count == 0) return false;
  const size_t chunk_count = (columns - 1) / chunk_columns + 1;
  std::atomic<bool> has_succeeded = true;
  parallel_apply(chunk_count, std::min(thread_count, buffer_count), [&](size_t i, size_t thread) {
    const range chunk{i * chunk_columns, std::min(columns, (i + 1) * chunk_columns)};
    void* const buffer = static_cast<std::byte*>(weights.data) + thread * chunk_columns * row_bytes;
    if (!compute_columns(product, compressed, chunk, buffer)) has_succeeded = false;
  });
  return has_succeeded;
}

bool run_fused_matvec(const compressed_weights& weights, const OpCall& product) {
  const auto layer = load_matvec_layer(product);
  if (!layer || layer->x.size[1] > max_fused_rows || is_softmax(layer->activation.function)) return false;
  const view& w = layer->w;
  const bool has_supported_weights =
      w.stride[0] == 1 &&
      has_row_layout(weights.decompressed, w.size[1], w.size[0], static_cast<size_t>(w.stride[1]));
  if (!has_supported_weights) return false;
  const size_t max_threads = thread_limit(layer->single_thread);
  return compute_columns_in_chunks(fused_matvec{*layer}, weights, max_threads);
}

bool run_fused_matmul(const compressed_weights& weights, const OpCall& product) {
  const auto params = resolve_product(product.context, product.op);
  if (params && params->rows == 0) return true;      // no token has chosen this expert, for example
  if (!params || params->rows > max_fused_rows || params->batch_rank != 0 || !params->transpose_y) return false;
  if (!has_row_layout(weights.decompressed, params->columns, params->inner, params->right_row_stride)) return false;
  fused_matmul matmul = {.params = *params, .out = {}, .weights = {}, .left = {}, .bias = {}};
  if (!load_operands(product, {&matmul.out, &matmul.weights, &matmul.left, &matmul.bias})) return false;
  const view& bias = matmul.bias;
  const bool has_unsupported_bias = bias.data && (bias.rank != 1 || bias.size[0] != params->columns);
  if (has_unsupported_bias) return false;
  const size_t max_threads = thread_limit(params->single_thread);
  return compute_columns_in_chunks(matmul, weights, max_threads);
}

// --- Gathers ---------------------------------------------------------------------------------------------------------

// Collects the row of the table and the destination for each index of a gather.
struct row_collector final : slice_visitor {
  view out;
  // Number of elements in a row of the table. The stride can't be used instead, because it is arbitrary if the table
  // has a single row.
  ptrdiff_t row_length = 1;
  mutable call_vector<row_destination> destinations;

  void visit_slices(const resolved_indices& indices) const override {
    indices.for_each_slice([&](const slice_offsets& offsets) {
      destinations.push_back({.first_row = static_cast<size_t>(offsets[indexed_side] / row_length),
                              .out = element_ptr(out, offsets[gathered_side])});
    });
  }
};

// Returns the number of elements in a row of a gather's table, or nullopt if the gather doesn't copy whole rows to
// contiguous memory. It copies whole rows if each index selects a position in the first dimension, and the slice that
// is copied for it has all other dimensions.
std::optional<size_t> find_gathered_row_length(const access_plan& plan, const view& table) {
  const auto row_axes = plan.slice_axes();
  const bool selects_rows =
      plan.tuple_length == 1 && plan.selected_dimensions[0].size == table.size[0] && row_axes.size() + 1 == table.rank;
  if (!selects_rows) return {};
  size_t row_length = 1;
  for (size_t k = row_axes.size(); k-- > 0;) {
    const bool is_contiguous = row_axes[k].size == 1 || row_axes[k].out_stride == static_cast<ptrdiff_t>(row_length);
    if (!is_contiguous) return {};
    row_length *= row_axes[k].size;
  }
  return row_length;
}

// Whether a gather looks up so few rows that decompressing only these rows is faster than decompressing the table.
bool is_fast_lookup(size_t index_count, const view& table) {
  constexpr size_t lookup_cost_in_elements = 1024;
  return index_count <= std::max(table.size[0] / 4, element_count(table) / lookup_cost_in_elements);
}

// Executes a gather that looks up rows of compressed weights, such as an embedding table. Only decompresses these rows,
// directly to the output. Returns false if this isn't supported or fails. In this case, some rows may already be
// written.
bool run_fused_gather(const compressed_weights& weights, const OpCall& gather) {
  const view& table = weights.decompressed;
  const indexed_operands operands = load_gather_operands(gather);
  if (!operands.plan || !operands.gathered.data || !operands.indices.data) return false;
  if (operands.gathered.data_type != table.data_type) return false;
  const size_t index_count = element_count(operands.indices);
  const auto row_length = find_gathered_row_length(*operands.plan, table);
  if (!row_length || !is_fast_lookup(index_count, table)) return false;

  // For each index, `collector` adds a destination: the row of the table that the index selects, and its address in the
  // output.
  row_collector collector;
  collector.out = operands.gathered;
  collector.row_length = static_cast<ptrdiff_t>(*row_length);
  collector.destinations.reserve(index_count);
  if (visit_selected_slices(*operands.plan, operands.indices, operands.index_policy, collector) != 0) return false;

  const std::span<const row_destination> destinations = collector.destinations;
  const auto& params = op_params<velt_graph_gather_params>(gather);
  const size_t requested_threads = params.single_thread;         // 0 (not set) means all cores
  const size_t threads = available_threads(resolve_thread_count(requested_threads));
  const bool is_parallel = threads != 1 && element_count(operands.gathered) >= min_parallel_elements;
  const size_t task_count = is_parallel ? std::min(destinations.size(), 4 * threads) : 1;
  std::atomic<bool> has_succeeded = true;
  parallel_apply(task_count, threads, [&](size_t i, size_t) {
    const range chunk = even_chunk(destinations.size(), i, task_count);
    if (weights.decompress(1, destinations.subspan(chunk.begin, chunk.size())) != 0) has_succeeded = false;
  });
  return has_succeeded;
}

// --- Palettized weights ----------------------------------------------------------------------------------------------

// Returns a view of some rows of a tensor. Rows must begin at byte boundaries.
view slice_rows(view weights, range rows) {
  const size_t row_bits = static_cast<size_t>(weights.stride[0]) * element_bits(weights.data_type);
  weights.data = static_cast<std::byte*>(weights.data) + rows.begin * row_bits / 8;
  weights.size[0] = rows.size();
  return weights;
}

// Writes `row_count` rows of palettized weights to each destination. Returns 0 on success.
int depalettize_rows(const palettized_weights& weights, size_t row_count,
                     std::span<const row_destination> destinations) {
  const size_t rows_per_palette = weights.rows_per_palette();
  for (const row_destination& destination : destinations) {
    const range rows{destination.first_row, destination.first_row + row_count};
    const range palettes{rows.begin / rows_per_palette, (rows.end - 1) / rows_per_palette + 1};
    view out_rows = slice_rows(weights.out, rows);
    out_rows.data = destination.out;
    if (depalettize(out_rows, slice_rows(weights.indices, rows), slice_rows(weights.table, palettes)) != 0) return -1;
  }
  return 0;
}

// Returns how to decompress palettized weights, or nullopt if their layout isn't supported. All palettes must apply to
// the same number of rows. The result refers to `weights`, which must outlive it.
std::optional<compressed_weights> make_compressed_weights(const palettized_weights& weights) {
  const auto& [out, indices, table] = weights;
  if (!out.data || element_count(out) == 0 || !indices.data || !table.data) return {};
  if (!is_packed(out) || !is_packed(indices)) return {};
  if (indices.rank != out.rank || indices.size[0] != out.size[0] || table.rank != indices.rank + 2) return {};
  if (table.size[0] == 0 || indices.size[0] % table.size[0] != 0) return {};
  const size_t row_bits = static_cast<size_t>(indices.stride[0]) * element_bits(indices.data_type);
  if (row_bits % 8 != 0) return {};
  const bool has_single_palette = table.size[0] == 1;          // decompression can then begin at any row
  return compressed_weights{
      .decompressed = out,
      .rows_per_block = has_single_palette ? 1 : weights.rows_per_palette(),
      // A single reference fits into an std::function without an allocation.
      .decompress = [&weights](size_t row_count, std::span<const row_destination> destinations) {
        return depalettize_rows(weights, row_count, destinations);
      }};
}

// --- Operations ------------------------------------------------------------------------------------------------------

// Whether the output overlaps none of the operands. Memory may overlap because the memory planner assumes that the
// operands aren't read any more after the decompression.
bool are_disjoint(const view& output, std::initializer_list<view> operands) {
  return std::ranges::none_of(operands, [&](const view& operand) { return may_overlap(output, operand); });
}

// The operations that can read compressed weights.
enum class weight_consumer { none, gather, matvec, matmul };

// Returns how an operation uses the result of a decompression. A `matvec` reads its weights as the second input, and
// the others read them as the first one.
weight_consumer find_weight_consumer(const OpCall& operation, const IR::SerializedTensor& weights) {
  if (operation.input_count() < 2) return weight_consumer::none;
  const bool is_first_input = operation.input(0).id == weights.id;
  const bool is_second_input = operation.input(1).id == weights.id;
  if (operation.op.kernel_id == KERNEL_GATHER)
    return is_first_input && !is_second_input ? weight_consumer::gather : weight_consumer::none;
  if (weights.rank != 2) return weight_consumer::none;
  if (is_second_input) return weight_consumer::matvec;
  return is_first_input ? weight_consumer::matmul : weight_consumer::none;
}

// Executes the operation that reads the weights. Returns false if it can't be fused, or fails. Both operations are then
// executed separately. The same holds for the next two functions.
bool run_consumer(weight_consumer kind, const OpCall& consumer, const compressed_weights& weights) {
  switch (kind) {
    case weight_consumer::gather: return run_fused_gather(weights, consumer);
    case weight_consumer::matvec: return run_fused_matvec(weights, consumer);
    case weight_consumer::matmul: return run_fused_matmul(weights, consumer);
    case weight_consumer::none: break;
  }
  return false;
}

// Executes the consumer of weights that have scales and zero points, without decompressing all weights first. `kind`
// tells whether the consumer is a matrix product or a gather. Returns false if this isn't supported.
bool run_with_quantized_weights(const dequantizer& quantized, weight_consumer kind, const OpCall& consumer) {
  const view& out = quantized.out;
  // Matrix products have their buffers in `out`, so `out` needs memory although it doesn't receive all weights.
  if (!out.data || element_count(out) == 0 || !is_packed(out) || !can_dequantize(quantized)) return false;
  const view consumer_output = make_tensor_view(consumer.context, consumer.output());
  if (!are_disjoint(consumer_output, {quantized.codes, quantized.scale, quantized.zero_point, quantized.table}))
    return false;
  const bool has_nibbles = element_bits(quantized.codes.data_type) == 4;
  const nibble_values code_values = has_nibbles ? make_nibble_values(quantized) : nibble_values{};
  const compressed_weights weights = {
      .decompressed = out,
      // With a single block, dequantization can begin at any row.
      .rows_per_block = quantized.has_several_blocks_of_rows() ? quantized.block_shape[0] : 1,
      .decompress = [&](size_t rows, std::span<const row_destination> destinations) {
        return dequantize_rows(quantized, rows, destinations);
      },
      .quantized = &quantized,
      .code_values = has_nibbles ? code_values.values : nullptr};
  return run_consumer(kind, consumer, weights);
}

// Executes the consumer of weights that are indices into palettes, without decompressing all weights first. `kind`
// tells whether the consumer is a matrix product or a gather. Returns false if this isn't supported.
bool run_with_palettized_weights(const OpCall& decompression, weight_consumer kind, const OpCall& consumer) {
  const palettized_weights palettized = read_palettized_weights(decompression);
  if (const auto quantized = view_as_quantized(palettized))
    return run_with_quantized_weights(*quantized, kind, consumer);
  const auto weights = make_compressed_weights(palettized);
  if (!weights) return false;
  const view consumer_output = make_tensor_view(consumer.context, consumer.output());
  return are_disjoint(consumer_output, {palettized.indices, palettized.table}) &&
         run_consumer(kind, consumer, *weights);
}

}  // namespace

// Executes an operation that decompresses weights together with the next one, if this is a matrix product or a gather
// and the only consumer of the weights. The weights are then decompressed in small parts, or never. Returns the number
// of executed operations: 2, or 0 if the operations can't be fused.
size_t run_fused_dequantization(const OpCall& call, std::span<const IR::SerializedOperationV3> next_operations) {
  constexpr size_t fused_operation_count = 2;        // the decompression and its consumer
  const IR::SerializedTensor& weights = call.output();
  if (next_operations.empty() || weights.rank < 2) return 0;
  if (const size_t fused_count = run_fused_recurrent_step(call, next_operations)) return fused_count;
  const OpCall consumer = {.context = call.context, .op = next_operations[0], .scratch = call.scratch};
  const weight_consumer kind = find_weight_consumer(consumer, weights);
  if (kind == weight_consumer::none) return 0;
  const bool is_product = kind != weight_consumer::gather;
  if (is_product && fit_into_one_chunk(make_tensor_view(call.context, weights))) return 0;
  if (!can_elide_result(call.context, weights, call.op, fused_operation_count)) return 0;

  const bool has_run = is_depalettizing_kernel(call.op.kernel_id)
                           ? run_with_palettized_weights(call, kind, consumer)
                           : run_with_quantized_weights(read_dequantizer(call), kind, consumer);
  return has_run ? fused_operation_count : 0;
}

}  // namespace velt
