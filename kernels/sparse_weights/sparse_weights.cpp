#include "kernels/sparse_weights/sparse_weights.h"

#include "foundation/checked.h"
#include "foundation/filter.h"
#include "foundation/layout.h"
#include "kernels/fully_connected/operand.h"
#include "kernels/sparse_weights/encodings/encodings.h"

#include <algorithm>
#include <new>
#include <optional>

namespace velt {
namespace {

// All encodings. If a layer may accumulate in 16 bits, its fp16 weights are encoded by the first encoding that supports
// them. All other weights are encoded by `fp32_windows`.
constexpr const sparse_encoding* matrix_encodings[] = {
    &vxa_fp16_slices, &vxa_fp32_slices, &vxa_fp32_slices_and_singles, &vxa3_14_16, &vxa3_12_16, &vxa2_14_16,
    &vxa2_12_16, &vxa2_streams, &structured_14_16, &structured_13_16, &structured_6_8, &structured_5_8, &blocks_4x4,
    &fp16_windows, &fp32_windows};

// Returns a view of the weights of a fully connected layer, with the inputs as dimension 0 and the outputs as dimension
// 1. Returns nullopt if there is no data, or if the size overflows.
//
// stride[1] of the descriptor is the distance between rows, or 0 if they are packed. It can be too small, which means
// less than the number of elements in a row. If the elements of a row are contiguous, the rows then count as packed. If
// they are strided (stride[0] > 1) and there are several rows, this is an error, which is logged.
std::optional<dense_weights> describe_dense_weights(const VELTNDArrayDescriptor& descriptor) {
  const size_t row_length = descriptor.size[0], row_count = descriptor.size[1];
  const size_t element_stride = std::max<size_t>(descriptor.stride[0], 1);
  const auto packed_row_stride = checked_mul(element_stride, row_length);
  if (!descriptor.data || !packed_row_stride || !checked_mul(row_length, row_count)) return std::nullopt;
  const bool has_row_stride = descriptor.stride[1] != 0, has_strided_elements = element_stride > 1;
  if (has_row_stride && has_strided_elements && row_count > 1 && descriptor.stride[1] < row_length) {
    report_failure("VELT Fully Connected Sparsify: stride[1] is too small");
    return std::nullopt;
  }
  const size_t row_stride = has_row_stride ? std::max(descriptor.stride[1], row_length) : *packed_row_stride;

  // A row has the weights of an output, or those of an input in column-major matrices.
  const view rows = matrix_view(descriptor.data, descriptor.data_type, row_length, row_count,
                                static_cast<ptrdiff_t>(element_stride), static_cast<ptrdiff_t>(row_stride));
  const bool is_column_major = descriptor.layout == VELTDataLayoutColumnMajorMatrix;
  dense_weights weights;
  weights.matrix = is_column_major ? transposed(rows) : rows;
  weights.matrix.table_data = descriptor.table_data;
  weights.matrix.table_data_type = descriptor.table_data_type;
  weights.matrix.data_scale = descriptor.data_scale == 0 ? 1 : descriptor.data_scale;
  weights.matrix.data_bias = descriptor.data_bias;
  weights.input_count = weights.matrix.size[0];
  weights.output_count = weights.matrix.size[1];
  VELTNDArrayDescriptor matrix_descriptor = descriptor;      // other layouts count as row-major
  matrix_descriptor.layout = is_column_major ? VELTDataLayoutColumnMajorMatrix : VELTDataLayoutRowMajorMatrix;
  weights.byte_size = ndarray_data_size(matrix_descriptor);
  return weights;
}

bool has_no_zeros(const dense_weights& weights) {
  std::vector<float> row(weights.input_count);
  for (size_t output = 0; output < weights.output_count; ++output) {
    weights.copy_weights({output, output + 1}, row.data());
    if (!std::ranges::all_of(row, [](float weight) { return is_nonzero(weight); })) return false;
  }
  return true;
}

bool encode_weights(const dense_weights& weights, const encode_request& request) {
  const bool allows_fp16_sums = request.parameters && accumulates_in_16_bits(*request.parameters);
  if (!allows_fp16_sums || weights.matrix.data_type != VELTDataTypeFloat16)
    return fp32_windows.encode(weights, request);
  for (const sparse_encoding* encoding : matrix_encodings) {
    const bool needs_vxa = encoding->vxa_generation != 0;
    if (needs_vxa || encoding == &fp32_windows) continue;
    if (encoding->encode(weights, request)) return true;
  }
  return false;
}

}  // namespace

// Copies columns of a matrix to `out`, converted to fp32. Dimension 0 of the matrix is the row, and `out` gets one
// column after another. Palettes are tables of values, whose indices the matrix stores. Writes zeros if the type can't
// be read.
//
// `convert_tile_to_fp32` already writes one column after another if the elements of a column are contiguous. Otherwise,
// it writes one row after another, so the result must be transposed.
void read_columns(const view& matrix, range columns, float* out) {
  const size_t column_count = columns.size(), rows = matrix.size[0];
  value_table table;
  operand source(matrix, matrix.stride[0], matrix.stride[1]);
  if (value_table::is_used_for(matrix.data_type)) {
    constexpr bool is_unscaled = false;              // integers are dequantized with the matrix's scale and bias
    table = value_table(matrix, is_unscaled);
    source.table = &table;
  }
  if (!source.is_readable()) {
    std::fill_n(out, column_count * rows, 0.0f);
    return;
  }
  const matrix_tile tile = {.rows = {0, rows}, .columns = columns};
  const bool are_columns_contiguous = matrix.stride[0] == 1 || column_count == 1;
  if (are_columns_contiguous) {
    convert_tile_to_fp32(source, tile, out);
    return;
  }
  std::vector<float> row_major(column_count * rows);
  convert_tile_to_fp32(source, tile, row_major.data());
  transpose_2d(sizeof(float), {.width = column_count, .height = rows}, {row_major.data(), column_count}, {out, rows});
}

void dense_weights::copy_weights(range output_range, float* out) const { read_columns(matrix, output_range, out); }

void dense_weights::copy_weights(range output_range, uint16_t* out) const {
  const auto* const bits = static_cast<const uint16_t*>(matrix.data);
  const ptrdiff_t input_stride = matrix.stride[0], output_stride = matrix.stride[1];
  for (size_t output = output_range.begin; output < output_range.end; ++output) {
    const uint16_t* weight = bits + static_cast<ptrdiff_t>(output) * output_stride;
    for (size_t input = 0; input < input_count; ++input) {
      *out = *weight;
      ++out;
      weight += input_stride;
    }
  }
}

// Writes a buffer with encoded weights, and describes it in `request.out`. `id` identifies the encoding, and
// `dense_bytes` is the size of the dense weights. If `request.out` has no memory, it is allocated. Returns false if the
// buffer can't be written, or isn't smaller than the dense weights.
bool write_encoded_weights(buffer_writer& buffer, uint32_t id, const dense_weights& weights,
                           const encode_request& request, uint64_t dense_bytes) {
  constexpr size_t alignment = 16384;
  if (buffer.size() >= dense_bytes)
    return report_failure<false>(
        "VELT Fully Conneceted Sparsify: Sparse data is greater than dense prune, developer should use dense "
        "prune");
  buffer.set_field(0, id);
  buffer.set_field(fully_connected_size_offset, static_cast<uint32_t>(buffer.size()));
  void* const memory = buffer.write(request.out.data, request.parameters, alignment,
                                    "VELT Fully Conneceted Sparsify: output allocation failed");
  if (!memory) return false;
  request.out.data = memory;
  request.out.data_type = weights.matrix.data_type;
  request.out.layout = VELTDataLayoutFullyConnectedSparse;
  request.out.stride[0] = buffer.size();
  return true;
}

void log_encoding_statistics(const char* format_name, size_t nonzero_count, size_t operation_count,
                             const dense_weights& dense, const encode_request& request) {
  log_verbose_message(
      text<256>("VELT Fully Connected Sparse Info: %s %zu * %zu, num nonzero %zu, number of neon fma %zu, "
                "sparsify size in bytes: %zu",
                format_name, dense.input_count, dense.output_count, nonzero_count, operation_count,
                request.out.stride[0])
          .c_str());
}

const sparse_encoding* find_sparse_encoding(uint32_t id) {
  const auto entry = std::ranges::find(matrix_encodings, id, &sparse_encoding::id);
  return entry == std::end(matrix_encodings) ? nullptr : *entry;
}

// Encodes the nonzero weights of the dense matrix `in`, and writes them to `out`. Returns 0, or -1 after an error, or
// if the weights can't be encoded. For large batches, weights without any zero aren't encoded.
int sparsify_weights(const VELTNDArrayDescriptor* in, VELTNDArrayDescriptor* out, const sparsify_settings& request) {
  if (!in) return report_failure("VELT Fully Connected Sparsify: in descriptor can't be NULL");
  if (!out) return report_failure("VELT Fully Connected Sparsify: out descriptor can't be NULL");
  const auto weights = describe_dense_weights(*in);
  if (!weights) return -1;
  if (!is_readable(weights->matrix))
    return report_failure("VELT Fully Connected Sparsify: data type of weights isn't supported");
  constexpr size_t large_batch = 5;
  try {
    if (request.batch_size >= large_batch && has_no_zeros(*weights)) return -1;
    return encode_weights(*weights, encode_request{request, *out}) ? 0 : -1;
  } catch (const std::bad_alloc&) {
    return report_failure("VELT Fully Connected Sparsify: failed to allocate workspace\n");
  }
}

std::span<const std::byte> encoded_weights_span(const void* data) {
  const auto* const buffer = static_cast<const std::byte*>(data);
  if (!buffer || !find_sparse_encoding(load_unaligned<uint32_t>(buffer))) return {};
  return {buffer, load_unaligned<uint32_t>(buffer + fully_connected_size_offset)};
}

std::unique_ptr<weights_reader> read_weights(const buffer_reader& buffer, size_t input_count, size_t output_count) {
  const sparse_encoding* const encoding = buffer ? find_sparse_encoding(buffer.encoding_id()) : nullptr;
  std::unique_ptr<weights_reader> reader = encoding ? encoding->read(buffer, input_count, output_count) : nullptr;
  return reader && reader->is_valid ? std::move(reader) : nullptr;
}

bool are_valid_encoded_weights(std::span<const std::byte> buffer, size_t input_count, size_t output_count) {
  const std::unique_ptr<weights_reader> reader = read_weights(buffer_reader(buffer), input_count, output_count);
  panel_position position;
  while (reader && position.outputs.end < output_count)
    if (!reader->find_next_panel(position)) return false;
  return reader != nullptr;
}

}  // namespace velt
