// Computes fully connected layers with encoded weights. The weights are split into panels of adjacent outputs. One
// thread first finds where each panel begins in the buffer, because in most encodings, this depends on all panels
// before. Several threads then decode the panels and multiply them by the input.
#include "foundation/call_memory.h"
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

// A call of a layer: the arguments of `sparse_fully_connected`, and what follows from them.

struct layer_call {
  const view &x, &y;
  const VELTActivation& activation;
  const sparse_encoding& encoding;
  const weights_reader& reader;
  bool uses_fp16 = false;                            // whether inputs and sums are rounded to fp16
  bool has_fp16_bias = false;
  call_vector<float> bias = {};                      // one value for each output; empty without a bias

  bool starts_from_bias() const { return !bias.empty() && encoding.accumulation >= accumulation_mode::bias_first; }
  sparse_kernels::sum_taps_function* select_tap_kernel() const {
    const sparse_kernels& kernels = select_kernels_for_cpu(sparse_table);
    if (encoding.accumulation == accumulation_mode::bias_first_pairs) return kernels.sum_tap_pairs;
    if (encoding.accumulation == accumulation_mode::bias_first_quads) return kernels.sum_tap_quads;
    return uses_fp16 ? kernels.sum_taps_fp16 : kernels.sum_taps;
  }
};

// Converts n values to the type of y, and writes them to the outputs from `output` on in a row.
void write_values(const view& y, size_t output, size_t row, size_t n, const float* values) {
  const matrix out(y, y.stride[0], y.stride[1]);
  const bool is_float = out.type_index < gemm_type_count && is_gemm_float(out.type_index);
  if (is_float) return write_column(out, {.column = row, .first_row = output, .length = n}, values);
  const quantization unscaled = {}, quantized = {y.data_scale, y.data_bias};
  const size_t run_length = y.stride[0] == 1 ? n : 1;
  for (size_t i = 0; i < n; i += run_length)
    convert_values(run_length, VELTDataTypeFloat32, values + i, unscaled, y.data_type, out.element_ptr(output + i, row),
                   quantized);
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
  call_vector<float> memory_;
};

// Input rows, converted to fp32. The kernels for few rows and those for many rows need different layouts.
class input_rows {
 public:
  input_rows(const layer_call& layer, range row_range)
      : layer_(layer), rows_(row_range), row_stride_(layer.x.size[0] + max_window_size),
        panel_rows_(std::min(max_panel_rows, std::bit_ceil(std::max<size_t>(count(), 8)))) {}

  size_t first_row() const { return rows_.begin; }
  size_t count() const { return rows_.size(); }

  // Stores one row after another, for kernels that process few rows. Each row is followed by zeros, since windows can
  // extend past its end.
  void pack_row_major() {
    row_major_.resize(count() * row_stride_);
    for (size_t r = 0; r < count(); ++r) {
      const size_t row = rows_.begin + r;
      read_as_fp32({row, row + 1}, &row_major_[r * row_stride_]);
    }
  }
  bool has_row_major() const { return !row_major_.empty(); }
  const float* row_major() const { return row_major_.data(); }
  size_t row_stride() const { return row_stride_; }

  // Stores panels of interleaved rows, for kernels that process many rows. They are indexed as [panel][input][row].
  void pack_panels(size_t threads) {
    const size_t input_count = layer_.x.size[0];
    panels_ = panel_memory_.allocate(round_up(count(), panel_rows_) * row_stride_);
    if (input_count == 0) return;
    constexpr size_t rows_per_task = 8;
    parallel_apply(ceil_div(count(), rows_per_task), threads, [&](size_t task, size_t) {
      const size_t first_row = task * rows_per_task;
      pack_rows_of_panel({first_row, std::min(first_row + rows_per_task, count())});
    });
  }
  size_t panel_rows() const { return panel_rows_; }
  // Returns the panel that begins with this row.
  const float* input_panel(size_t row) const { return panels_ + row * row_stride_; }

 private:
  // Stores some rows of a panel. Indices of rows are relative to the first row.
  void pack_rows_of_panel(range rows) {
    const size_t input_count = layer_.x.size[0], row_count = rows.size();
    auto* const contiguous_rows = static_cast<float*>(thread_scratch(input_count * row_count * sizeof(float)));
    read_as_fp32({rows_.begin + rows.begin, rows_.begin + rows.end}, contiguous_rows);
    const size_t row_in_panel = rows.begin % panel_rows_, first_row_of_panel = rows.begin - row_in_panel;
    float* const panel = panels_ + first_row_of_panel * row_stride_;
    transpose_2d(sizeof(float), {.width = input_count, .height = row_count}, {contiguous_rows, input_count},
                 {panel + row_in_panel, panel_rows_});
  }

  void read_as_fp32(range rows, float* out) const {
    read_columns(layer_.x, rows, out);
    if (layer_.uses_fp16 && layer_.x.data_type != VELTDataTypeFloat16)
      round_to_fp16(out, rows.size() * layer_.x.size[0]);
  }

  const layer_call& layer_;
  const range rows_;
  const size_t row_stride_;                          // inputs of a row, and space for windows that extend past them
  call_vector<float> row_major_;
  const size_t panel_rows_;                          // rows in a panel: 8, 16, 32 or 64
  aligned_buffer panel_memory_;
  float* panels_ = nullptr;
};

// Computes the outputs of a panel of weights for all input rows.
class panel_worker {
 public:
  panel_worker(const layer_call& layer, const input_rows& inputs) : layer_(layer), inputs_(inputs) {}

  // Returns false if the buffer with the weights is invalid.
  bool compute_panel(const panel_position& position) {
    panel_.outputs = position.outputs;
    // Inputs are interleaved, so the offset of an input is its index, multiplied by the number of rows.
    if (!layer_.reader.read_panel(position, panel_, inputs_.panel_rows())) return false;
    if (inputs_.has_row_major() && panel_.has_few_rows_kernel()) multiply_few_rows();
    else multiply_input_panels();
    return true;
  }

 private:
  size_t output_count() const { return panel_.outputs.size(); }

  // Multiplies a panel of weights by all input rows, with a kernel for few rows.
  void multiply_few_rows() {
    const size_t lane_count = std::max<size_t>(panel_.interleaved_matrix.lane_count, 8);
    float* const sums = sums_.allocate(inputs_.count() * lane_count);
    const auto kernel = select_few_rows_kernel();
    kernel(panel_.interleaved_matrix, inputs_.row_major(), inputs_.row_stride(), inputs_.count(), sums, lane_count);
    const bool has_partial_sums = panel_.is_interleaved() && panel_.partial_sums_per_output > 1;
    for (size_t r = 0; r < inputs_.count(); ++r) {
      float* const row_sums = sums + r * lane_count;
      if (has_partial_sums) add_upper_half(row_sums, lane_count / 2);
      store_results(r, row_sums);
    }
  }
  sparse_kernels::few_rows_function* select_few_rows_kernel() const {
    const sparse_kernels& kernels = select_kernels_for_cpu(sparse_table);
    if (panel_.format == weight_panel::as_blocks)
      return layer_.uses_fp16 ? kernels.multiply_4x4_blocks_fp16 : kernels.multiply_4x4_blocks;
    const auto& kernels_by_format = layer_.uses_fp16 ? kernels.multiply_few_rows_fp16 : kernels.multiply_few_rows;
    return kernels_by_format[panel_.interleaved_matrix.codes_format];
  }

  // Multiplies the weights of the current panel, which is a range of outputs, by all input rows. The input is stored in
  // panels, too, which consist of `panel_rows` interleaved rows. For each of them, the sums of all outputs are computed
  // and transposed. Then `store_results` adds the bias, and applies the activation. An output may have several partial
  // sums.
  void multiply_input_panels() {
    const size_t panel_rows = inputs_.panel_rows(), outputs = output_count();
    // There is no kernel that multiplies many rows by blocks of weights.
    if (panel_.format == weight_panel::as_blocks) convert_blocks_to_taps(panel_, panel_rows);
    const size_t sum_count = panel_.is_interleaved() ? panel_.interleaved_matrix.lane_count
                                                     : outputs * panel_.partial_sums_per_output;
    float* const sums = sums_.allocate(sum_count * panel_rows);      // indexed as [sum][row]
    transposed_sums_.resize(outputs * panel_rows);
    for (size_t first_row = 0; first_row < inputs_.count(); first_row += panel_rows) {
      initialize_sums(sums, sum_count);
      accumulate_products(inputs_.input_panel(first_row), sums, sum_count);
      const size_t output_stride = merge_partial_sums(sums, sum_count);
      const size_t rows = std::min(panel_rows, inputs_.count() - first_row);
      transpose_2d(sizeof(float), {.width = rows, .height = outputs}, {sums, output_stride},
                   {transposed_sums_.data(), outputs});
      for (size_t r = 0; r < rows; ++r) store_results(first_row + r, &transposed_sums_[r * outputs]);
    }
  }

  void initialize_sums(float* sums, size_t sum_count) const {
    const size_t panel_rows = inputs_.panel_rows();
    if (!layer_.starts_from_bias()) {
      std::fill_n(sums, sum_count * panel_rows, 0.0f);
      return;
    }
    // With encodings whose sums start with the bias, each output has a single sum.
    for (size_t output = 0; output < output_count(); ++output)
      std::fill_n(sums + output * panel_rows, panel_rows, layer_.bias[panel_.outputs.begin + output]);
  }

  // Multiplies the weights of the current panel of outputs by `panel_rows` input rows, and adds the products to the
  // sums. The rows are interleaved: input i of row r is x[i * panel_rows + r]. The panel has either interleaved
  // weights, or a list of taps for each sum. A tap is a weight with the offset of its input.
  void accumulate_products(const float* x, float* sums, size_t sum_count) const {
    const size_t panel_rows = inputs_.panel_rows();
    if (panel_.is_interleaved()) {
      const sparse_kernels& kernels = select_kernels_for_cpu(sparse_table);
      const auto& kernels_by_format = layer_.uses_fp16 ? kernels.multiply_many_rows_fp16 : kernels.multiply_many_rows;
      kernels_by_format[panel_.interleaved_matrix.codes_format](panel_.interleaved_matrix, x, panel_rows, sums);
      return;
    }
    sparse_kernels::sum_taps_function* const kernel = layer_.select_tap_kernel();
    for (size_t list = 0; list < sum_count; ++list) {
      const std::span<const tap> taps = panel_.taps[list];
      kernel(taps.data(), taps.size(), x, panel_rows, sums + list * panel_rows);
    }
  }

  // Adds up the partial sums of each output. Depending on the format of the weights, an output has one, two or four of
  // them. Each partial sum has a value for each of `panel_rows` input rows. Returns the distance between the sums of
  // successive outputs, in elements.
  size_t merge_partial_sums(float* sums, size_t sum_count) const {
    const size_t panel_rows = inputs_.panel_rows(), partial_sums = panel_.partial_sums_per_output;
    if (panel_.is_interleaved()) {                   // the second partial sums of all outputs follow the first ones
      if (partial_sums > 1) add_upper_half(sums, sum_count * panel_rows / 2);
      return panel_rows;
    }
    // The partial sums of an output are adjacent. Four sums are added as (0 + 2) + (1 + 3), as in
    // `multiply_4x4_blocks`.
    const size_t output_stride = partial_sums * panel_rows;
    for (size_t output = 0; output < output_count(); ++output)
      for (size_t half_size = output_stride / 2; half_size >= panel_rows; half_size /= 2)
        add_upper_half(sums + output * output_stride, half_size);
    return output_stride;
  }
  void add_upper_half(float* sums, size_t half_size) const {
    for (size_t i = 0; i < half_size; ++i) sums[i] += sums[half_size + i];
    if (layer_.uses_fp16) round_to_fp16(sums, half_size);
  }

  // Adds the bias to the sums of an input row, applies the activation unless it is a softmax, and writes the results.
  void store_results(size_t row, float* sums) const {
    if (!layer_.starts_from_bias()) add_bias(sums);
    // The sums already include the bias.
    if (!is_softmax(layer_.activation.function))
      apply_bias_and_activation(sums, layer_.activation, output_count());
    write_values(layer_.y, panel_.outputs.begin, inputs_.first_row() + row, output_count(), sums);
  }
  void add_bias(float* sums) const {
    if (layer_.bias.empty()) {
      // Zero sums are -0 in some kernels and +0 in others. Adding 0 makes them +0.
      for (size_t output = 0; output < output_count(); ++output) sums[output] += 0.0f;
    } else {
      const float* const bias = &layer_.bias[panel_.outputs.begin];
      for (size_t output = 0; output < output_count(); ++output) sums[output] += bias[output];
    }
    if (layer_.uses_fp16 && layer_.has_fp16_bias) round_to_fp16(sums, output_count());
  }

  const layer_call& layer_;
  const input_rows& inputs_;
  weight_panel panel_;
  aligned_buffer sums_;
  call_vector<float> transposed_sums_;
};

// Finds the positions of all panels. Returns an empty vector if the buffer with the weights is invalid.
call_vector<panel_position> find_panels(const weights_reader& reader, size_t output_count) {
  call_vector<panel_position> positions;
  panel_position position;
  while (position.outputs.end < output_count) {
    if (!reader.find_next_panel(position)) return {};
    positions.push_back(position);
  }
  return positions;
}

// Computes the outputs of a fully connected layer with sparse weights for a range of input rows. Returns false if the
// buffer with the weights is invalid.
//
// The weights are split into panels, which are ranges of adjacent outputs, and each panel is multiplied by all input
// rows. Some panels have a kernel for a few input rows, which reads one row after another. All other kernels read
// interleaved rows, which `pack_panels` stores. Both layouts are needed if there are few rows, but not all panels have
// a kernel for them.
bool compute_rows(const layer_call& layer, range rows, size_t threads) {
  input_rows inputs(layer, rows);
  const bool has_few_rows = inputs.count() <= select_kernels_for_cpu(sparse_table).max_few_rows;
  if (has_few_rows) inputs.pack_row_major();
  if (!has_few_rows || !layer.reader.has_few_rows_kernel) inputs.pack_panels(threads);

  const call_vector<panel_position> positions = find_panels(layer.reader, layer.y.size[0]);
  if (positions.empty()) return false;
  // Each task computes several panels of outputs with the same `panel_worker`, so that its buffers are reused.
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

// Computes a fully connected layer with a softmax for a range of input rows. The softmax needs all outputs of a row,
// but `compute_rows` computes them in parts, which are ranges of outputs. So it only stores the sums with the bias, and
// the softmax is applied to whole rows here. Returns false if the buffer with the weights is invalid.
bool compute_softmax_rows(const layer_call& layer, range rows, size_t threads) {
  const size_t output_count = layer.y.size[0], count = rows.size();
  call_vector<float> results(output_count * count);
  // `compute_rows` writes to the rows from `rows.begin` on, which is where `results` begins.
  const view y = matrix_view(results.data() - rows.begin * output_count, VELTDataTypeFloat32, output_count,
                             layer.y.size[1], 1, static_cast<ptrdiff_t>(output_count));
  const layer_call linear_call = {.x = layer.x,
                                  .y = y,
                                  .activation = layer.activation,
                                  .encoding = layer.encoding,
                                  .reader = layer.reader,
                                  .uses_fp16 = layer.uses_fp16,
                                  .has_fp16_bias = layer.has_fp16_bias,
                                  .bias = layer.bias};
  if (!compute_rows(linear_call, rows, threads)) return false;
  for (size_t r = 0; r < count; ++r) {
    float* const row = &results[r * output_count];
    // `results` already includes the bias.
    apply_bias_and_activation(row, layer.activation, output_count);
    write_values(layer.y, 0, rows.begin + r, output_count, row);
  }
  return true;
}

// Computes all rows in several passes, each with a limited number of rows. Returns false if the buffer with the weights
// is invalid.
bool compute_in_passes(const layer_call& layer, size_t rows, size_t threads) {
  constexpr size_t max_packed_inputs = 1 << 22;      // number of input elements that are converted at a time
  const size_t max_panels = max_packed_inputs / (layer.x.size[0] + 1) / max_panel_rows,
               rows_per_pass = std::max<size_t>(max_panels, 1) * max_panel_rows;
  const auto compute_pass = is_softmax(layer.activation.function) ? compute_softmax_rows : compute_rows;
  for (size_t row = 0; row < rows; row += rows_per_pass)
    if (!compute_pass(layer, {row, std::min(row + rows_per_pass, rows)}, threads)) return false;
  return true;
}

// Converts the bias to fp32. If sums are fp16, some encodings also round the bias to fp16.
void read_bias(const view& bias, layer_call& layer) {
  const size_t output_count = layer.y.size[0];
  layer.bias.resize(output_count);
  view column = bias;
  column.size[0] = output_count;
  read_columns(column, {0, 1}, layer.bias.data());
  if (layer.uses_fp16 && layer.encoding.accumulation == accumulation_mode::fp16_with_fp16_bias) {
    round_to_fp16(layer.bias.data(), output_count);
    layer.has_fp16_bias = true;
  }
}

void log_number_of_rows(size_t rows) {
  platform::log(text<200>("VELT Fully Connected Sparse: using batch single compute for batch_size %zu, will be "
                          "probably better to use batch_multi code path", rows).c_str());
}

}  // namespace

// Computes y = activation(w * x + bias) with sparse weights, which the buffer `w` contains in encoded form. Dimension 0
// of x and y is the input and the output, and dimension 1 the row of the batch. If `fp16_sums` is true, sums may be
// rounded to fp16. If `threads` is 0, the number of threads depends on the size of the layer. Returns 0, or -1 after an
// error.
//
// Some encodings were made for the VXA, a matrix accelerator that no processor with this library has. Their weights are
// computed by the same functions as all others. But if y.size[1] is 0, they compute no row, and the others a single
// one.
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
    const bool is_for_vxa = encoding.vxa_generation != 0;
    const size_t rows = y.size[1] == 0 && !is_for_vxa ? 1 : y.size[1];
    if (output_count == 0 || rows == 0) return 0;
    // The encodings that aren't for the VXA were designed for a few rows, so the verbose log mentions a larger number.
    constexpr size_t many_rows = 5;
    if (rows >= many_rows && !is_for_vxa && get_global_config().verbose) log_number_of_rows(rows);

    const bool supports_fp16_sums = encoding.accumulation == accumulation_mode::fp16 ||
                                    encoding.accumulation == accumulation_mode::fp16_with_fp16_bias;
    layer_call layer = {.x = x,
                        .y = y,
                        .activation = activation,
                        .encoding = encoding,
                        .reader = *reader,
                        .uses_fp16 = fp16_sums && supports_fp16_sums,
                        .has_fp16_bias = bias.data_type == VELTDataTypeFloat16};
    if (bias.data) read_bias(bias, layer);
    if (threads == 0) threads = fully_connected_thread_count(input_count, output_count, rows);
    return compute_in_passes(layer, rows, std::min(threads, output_count)) ? 0 : -1;
  } catch (const std::bad_alloc&) {
    return report_failure("VELT Fully Connected Apply: failed to allocated scratch memory");
  }
}

}  // namespace velt
