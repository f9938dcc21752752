// Computes fully connected layers with encoded weights. The weights are split into panels of adjacent outputs. One
// thread first finds where each panel begins in the buffer, because in most encodings, this depends on all panels
// before. Several threads then decode the panels and multiply them by the input.
#include "foundation/config.h"
#include "foundation/message.h"
#include "foundation/thread_scratch.h"
#include "kernels/activation/activation.h"
#include "kernels/fully_connected/fully_connected.h"
#include "kernels/fully_connected/operand.h"
#include "kernels/sparse_weights/encodings/encodings.h"
#include "kernels/sparse_weights/sparse_weights.h"
#include "platform/parallel.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <limits>
#include <new>

namespace velt {
namespace {

constexpr size_t max_panel_rows = 64;                // maximum number of input rows that are multiplied by a list of
                                                     // taps at a time

void round_to_fp16(float* values, size_t n) {
  half rounded[512];
  for (size_t i = 0; i < n; i += std::size(rounded)) {
    const size_t count = std::min(n - i, std::size(rounded));
    convert_elements(count, VELTDataTypeFloat32, values + i, VELTDataTypeFloat16, rounded);
    convert_elements(count, VELTDataTypeFloat16, rounded, VELTDataTypeFloat32, values + i);
  }
}

struct layer_call {
  const view &x, &y;
  const VELTActivation& activation;
  const sparse_encoding& encoding;
  const weights_reader& reader;
  bool uses_fp16 = false;                            // whether inputs and sums are rounded to fp16
  bool has_fp16_bias = false;
  std::vector<float> bias;                           // one value for each output; empty without a bias

  bool starts_from_bias() const { return !bias.empty() && encoding.accumulation >= accumulation_mode::bias_first; }
  sparse_kernels::sum_taps_function* select_tap_kernel() const {
    const sparse_kernels& kernels = select_kernels_for_cpu(sparse_table);
    if (encoding.accumulation == accumulation_mode::bias_first_pairs) return kernels.sum_tap_pairs;
    if (encoding.accumulation == accumulation_mode::bias_first_quads) return kernels.sum_tap_quads;
    return uses_fp16 ? kernels.sum_taps_fp16 : kernels.sum_taps;
  }
};

void write_values(const view& y, size_t output, size_t row, size_t n, const float* values) {
  const matrix out(y, y.stride[0], y.stride[1]);
  if (out.type_index < gemm_type_count && is_gemm_float(out.type_index))
    return write_column(out, output, row, n, values);
  const size_t run_length = y.stride[0] == 1 ? n : 1;
  for (size_t i = 0; i < n; i += run_length)
    convert_values(run_length, VELTDataTypeFloat32, values + i, {}, y.data_type, out.element_ptr(output + i, row),
                   {y.data_scale, y.data_bias});
}

// A buffer aligned to cache lines, because vector loads that cross cache lines are slower.
class aligned_buffer {
 public:
  float* allocate(size_t n) {
    constexpr size_t line_floats = 64 / sizeof(float);
    if (memory_.size() < n + line_floats) memory_.resize(n + line_floats);
    return memory_.data() + (-reinterpret_cast<uintptr_t>(memory_.data()) / sizeof(float) & (line_floats - 1));
  }

 private:
  std::vector<float> memory_;
};

// Input rows, converted to fp32. The kernels for few rows and those for many rows need different layouts.
struct input_rows {
  range rows;
  std::vector<float> row_major;                      // for kernels that process few rows: one row after another
  size_t row_stride = 0;
  aligned_buffer panels;                             // for kernels that process many rows: panels of `panel_rows`
                                                     // interleaved rows, indexed as [panel][input][row]
  const float* panel_data = nullptr;
  size_t panel_rows = 0;                             // rows in a panel: 8, 16, 32 or 64

  size_t count() const { return rows.size(); }
  const float* input_panel(size_t row) const { return panel_data + row * row_stride; }

  input_rows(const layer_call& layer, range row_range, bool needs_row_major, bool needs_panels, size_t threads)
      : rows(row_range) {
    const size_t input_count = layer.x.size[0];
    row_stride = input_count + max_window_size;      // each row is followed by zeros, since windows can extend past its
                                                     // end
    if (needs_row_major) row_major.resize(count() * row_stride);
    for (size_t r = 0; needs_row_major && r < count(); ++r)
      read_as_fp32(layer, rows.begin + r, 1, &row_major[r * row_stride]);
    panel_rows = std::min(max_panel_rows, std::bit_ceil(std::max<size_t>(count(), 8)));
    if (!needs_panels) return;
    float* const interleaved_rows = panels.allocate(round_up(count(), panel_rows) * row_stride);
    panel_data = interleaved_rows;
    const auto pack_eight_rows = [&](size_t task, size_t) {
      const size_t row = task * 8, row_count = std::min<size_t>(8, count() - row), panel_row = row % panel_rows;
      float* const contiguous_rows = static_cast<float*>(thread_scratch(input_count * row_count * sizeof(float)));
      read_as_fp32(layer, rows.begin + row, row_count, contiguous_rows);
      transpose_2d(sizeof(float), {.width = input_count, .height = row_count}, {contiguous_rows, input_count},
                   {interleaved_rows + (row - panel_row) * row_stride + panel_row, panel_rows});
    };
    if (input_count > 0) parallel_apply(ceil_div(count(), 8), threads, pack_eight_rows);
  }

 private:
  static void read_as_fp32(const layer_call& layer, size_t row, size_t row_count, float* out) {
    read_columns(layer.x, {row, row + row_count}, out);
    if (layer.uses_fp16 && layer.x.data_type != VELTDataTypeFloat16) round_to_fp16(out, row_count * layer.x.size[0]);
  }
};

// Computes the outputs of a panel of weights for all input rows.
class panel_worker {
 public:
  panel_worker(const layer_call& layer, const input_rows& inputs) : layer_(layer), inputs_(inputs) {}

  bool compute_panel(const panel_position& position) {
    panel_.outputs = position.outputs;
    if (!layer_.reader.read_panel(position, panel_, inputs_.panel_rows)) return false;
    if (!inputs_.row_major.empty() && panel_.has_few_rows_kernel()) multiply_interleaved_weights();
    else multiply_input_panels();
    return true;
  }

 private:
  size_t output_count() const { return panel_.outputs.size(); }

  void multiply_interleaved_weights() {
    const sparse_kernels& kernels = select_kernels_for_cpu(sparse_table);
    const auto& kernels_by_format = layer_.uses_fp16 ? kernels.multiply_few_rows_fp16 : kernels.multiply_few_rows;
    const auto kernel = panel_.format == weight_panel::as_blocks
                            ? (layer_.uses_fp16 ? kernels.multiply_4x4_blocks_fp16 : kernels.multiply_4x4_blocks)
                            : kernels_by_format[panel_.interleaved_matrix.codes_format];
    const size_t lane_count = std::max<size_t>(panel_.interleaved_matrix.lane_count, 8);
    float* const sums = sums_.allocate(inputs_.count() * lane_count);
    kernel(panel_.interleaved_matrix, inputs_.row_major.data(), inputs_.row_stride, inputs_.count(), sums, lane_count);
    for (size_t r = 0; r < inputs_.count(); ++r) {
      if (panel_.partial_sums_per_output > 1 && panel_.is_interleaved())
        add_upper_half(sums + r * lane_count, lane_count / 2);
      store_results(r, sums + r * lane_count);
    }
  }

  // Multiplies a panel of weights by all panels of input rows.
  void multiply_input_panels() {
    const size_t panel_rows = inputs_.panel_rows, outputs = output_count();
    if (panel_.format == weight_panel::as_blocks) convert_blocks_to_taps(panel_, panel_rows);
    const size_t adjacent_sums_per_output = panel_.is_interleaved() ? 1 : panel_.partial_sums_per_output,
                 sum_count = panel_.is_interleaved() ? panel_.interleaved_matrix.lane_count
                                                     : outputs * adjacent_sums_per_output;
    float* const sums = sums_.allocate(sum_count * panel_rows);
    transposed_sums_.resize(outputs * panel_rows);
    for (size_t row = 0; row < inputs_.count(); row += panel_rows) {
      const size_t rows = std::min(panel_rows, inputs_.count() - row);
      if (!layer_.starts_from_bias()) std::fill_n(sums, sum_count * panel_rows, 0.0f);
      else                                           // With encodings whose sums start with the bias, each output has a
                                                     // single sum.
        for (size_t output = 0; output < outputs; ++output)
          std::fill_n(sums + output * panel_rows, panel_rows, layer_.bias[panel_.outputs.begin + output]);
      accumulate_products(inputs_.input_panel(row), sum_count, sums);
      if (adjacent_sums_per_output > 1) merge_sums_per_output(sums);
      else if (panel_.partial_sums_per_output > 1) add_upper_half(sums, sum_count * panel_rows / 2);
      transpose_2d(sizeof(float), {.width = rows, .height = outputs}, {sums, adjacent_sums_per_output * panel_rows},
                   {transposed_sums_.data(), outputs});
      for (size_t r = 0; r < rows; ++r) store_results(row + r, &transposed_sums_[r * outputs]);
    }
  }

  void accumulate_products(const float* x, size_t sum_count, float* sums) const {
    const size_t panel_rows = inputs_.panel_rows;
    const sparse_kernels& kernels = select_kernels_for_cpu(sparse_table);
    if (panel_.is_interleaved())
      return (layer_.uses_fp16 ? kernels.multiply_many_rows_fp16
                               : kernels.multiply_many_rows)[panel_.interleaved_matrix.codes_format](
          panel_.interleaved_matrix, x, panel_rows, sums);
    sparse_kernels::sum_taps_function* const kernel = layer_.select_tap_kernel();
    for (size_t list = 0; list < sum_count; ++list) {
      const std::span<const tap> taps = panel_.taps[list];
      kernel(taps.data(), taps.size(), x, panel_rows, sums + list * panel_rows);
    }
  }

  void add_upper_half(float* sums, size_t half_size) const {
    for (size_t i = 0; i < half_size; ++i) sums[i] += sums[half_size + i];
    if (layer_.uses_fp16) round_to_fp16(sums, half_size);
  }
  // Each output has two or four lists of weights. Adds up the sums of these lists, four sums as (0 + 2) + (1 + 3).
  void merge_sums_per_output(float* sums) const {
    const size_t panel_rows = inputs_.panel_rows;
    for (size_t output = 0; output < output_count(); ++output, sums += panel_.partial_sums_per_output * panel_rows)
      for (size_t half_size = panel_.partial_sums_per_output * panel_rows / 2; half_size >= panel_rows; half_size /= 2)
        add_upper_half(sums, half_size);
  }

  void store_results(size_t row, float* sums) const {
    if (!layer_.starts_from_bias()) {
      // Without a bias, adds 0: zero sums are -0 in some kernels and +0 in others, and adding 0 makes them +0.
      const float* const bias = layer_.bias.empty() ? nullptr : &layer_.bias[panel_.outputs.begin];
      for (size_t output = 0; output < output_count(); ++output) sums[output] += bias ? bias[output] : 0.0f;
      if (layer_.uses_fp16 && layer_.has_fp16_bias) round_to_fp16(sums, output_count());
    }
    if (!is_softmax(layer_.activation.function))
      apply_bias_and_activation(VELTDataTypeFloat32, sums, sums, layer_.activation, output_count(), 0);
    write_values(layer_.y, panel_.outputs.begin, inputs_.rows.begin + row, output_count(), sums);
  }

  const layer_call& layer_;
  const input_rows& inputs_;
  weight_panel panel_;
  aligned_buffer sums_;
  std::vector<float> transposed_sums_;
};

// Computes the outputs for a range of input rows. Returns false if the buffer with the weights is invalid.
bool compute_rows(const layer_call& layer, range rows, size_t threads) {
  const size_t output_count = layer.y.size[0], count = rows.size();
  const sparse_kernels& kernels = select_kernels_for_cpu(sparse_table);
  const bool has_few_rows = count <= kernels.max_few_rows;
  const input_rows inputs(layer, rows, has_few_rows, !has_few_rows || !layer.reader.has_few_rows_kernel, threads);

  std::vector<panel_position> positions;
  for (panel_position position; position.outputs.end < output_count; positions.push_back(position))
    if (!layer.reader.find_next_panel(position)) return false;
  // Each task computes several panels with the same `panel_worker`, so that its buffers are reused.
  const size_t chunk_count = std::min(positions.size(), threads == 1 ? 1 : 4 * threads);
  std::atomic<bool> is_valid = true;
  const auto compute_chunk = [&](size_t chunk, size_t) {
    panel_worker worker(layer, inputs);
    const range positions_of_chunk = even_chunk(positions.size(), chunk, chunk_count);
    for (size_t i = positions_of_chunk.begin; i < positions_of_chunk.end; ++i)
      if (!worker.compute_panel(positions[i])) is_valid = false;
  };
  parallel_apply(chunk_count, threads, compute_chunk);
  return is_valid;
}

// Computes softmax layers. The softmax needs all outputs of a row, so these are computed first, without an activation.
bool compute_softmax_rows(const layer_call& layer, range rows, size_t threads) {
  const size_t output_count = layer.y.size[0], count = rows.size();
  std::vector<float> results(output_count * count);
  const view y = matrix_view(results.data() - rows.begin * output_count, VELTDataTypeFloat32, output_count,
                             layer.y.size[1], 1, static_cast<ptrdiff_t>(output_count));
  const layer_call linear_call{
      layer.x, y, layer.activation, layer.encoding, layer.reader, layer.uses_fp16, layer.has_fp16_bias, layer.bias};
  if (!compute_rows(linear_call, rows, threads)) return false;
  for (size_t r = 0; r < count; ++r) {
    float* const row = &results[r * output_count];
    apply_bias_and_activation(VELTDataTypeFloat32, row, row, layer.activation, output_count, 0);
    write_values(layer.y, 0, rows.begin + r, output_count, row);
  }
  return true;
}

}  // namespace

int sparse_fully_connected(const view& x, std::span<const std::byte> w, const view& bias, const view& y,
                           const VELTActivation& activation, bool fp16_sums, size_t threads) {
  const size_t input_count = x.size[0], output_count = y.size[0];
  if (element_bytes(y.data_type) == 0 || !find_element_info(y.data_type) || !check_float_activation(activation))
    return -1;
  // The offset of a tap has 32 bits, which limits the number of inputs.
  if (input_count > std::numeric_limits<uint32_t>::max() / max_panel_rows - max_window_size) return -1;
  try {
    const buffer_reader buffer(w);
    const std::unique_ptr<weights_reader> reader = read_weights(buffer, input_count, output_count);
    if (!reader) return -1;
    const sparse_encoding& encoding = *find_sparse_encoding(buffer.encoding_id());
    const size_t rows = y.size[1] == 0 && encoding.vxa_generation == 0 ? 1 : y.size[1];
    if (output_count == 0 || rows == 0) return 0;
    if (rows >= 5 && encoding.vxa_generation == 0 && get_global_config().verbose)
      platform::log(text<200>("VELT Fully Connected Sparse: using batch single compute for batch_size %zu, will be "
                              "probably better to use batch_multi code path", rows).c_str());
    const bool supports_fp16_sums = encoding.accumulation == accumulation_mode::fp16 ||
                                    encoding.accumulation == accumulation_mode::fp16_with_fp16_bias;
    layer_call layer{
        x, y, activation, encoding, *reader, fp16_sums && supports_fp16_sums, bias.data_type == VELTDataTypeFloat16,
        {}};
    if (threads == 0) threads = fully_connected_thread_count(input_count, output_count, rows);
    if (bias.data) {
      layer.bias.resize(output_count);
      view column = bias;
      column.size[0] = output_count;
      read_columns(column, {0, 1}, layer.bias.data());
      if (layer.uses_fp16 && encoding.accumulation == accumulation_mode::fp16_with_fp16_bias) {
        round_to_fp16(layer.bias.data(), output_count);
        layer.has_fp16_bias = true;
      }
    }
    constexpr size_t max_packed_inputs = 1 << 22;    // number of input elements that are converted at a time
    const size_t rows_per_pass =
        std::max(max_panel_rows, max_packed_inputs / (input_count + 1) / max_panel_rows * max_panel_rows);
    const auto compute_pass = is_softmax(activation.function) ? compute_softmax_rows : compute_rows;
    for (size_t row = 0; row < rows; row += rows_per_pass)
      if (!compute_pass(layer, {row, std::min(row + rows_per_pass, rows)}, std::min(threads, output_count))) return -1;
  } catch (const std::bad_alloc&) {
    return report_failure("VELT Fully Connected Apply: failed to allocated scratch memory");
  }
  return 0;
}

}  // namespace velt
