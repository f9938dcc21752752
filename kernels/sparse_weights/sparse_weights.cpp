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

// Those for fp16 weights in the order in which they are tried. Any other weights become windows of floats.
constexpr const sparse_encoding* matrix_encodings[] = {
    &unit_half_slices, &unit_float_slices, &unit_float_slices_and_singles, &unit3_14_16, &unit3_12_16, &unit2_14_16,
    &unit2_12_16, &unit2_streams, &structured_14_16, &structured_13_16, &structured_6_8, &structured_5_8, &blocks_4x4,
    &half_windows, &float_windows};

// Matrices of K inputs and N outputs; nothing for sizes that can't be, and after a message for strides that can't.
std::optional<dense_weights> dense_weights_of(const VELTNDArrayDescriptor& d) {
  const bool is_column_major = d.layout == VELTDataLayoutColumnMajorMatrix;
  dense_weights result{.w = {}, .inputs = d.size[is_column_major], .outputs = d.size[!is_column_major]};
  const size_t step = std::max<size_t>(d.stride[0], 1);
  const auto packed = checked_mul<size_t>(step, d.size[0]);
  if (!d.data || !packed || !checked_mul<size_t>(result.inputs, result.outputs)) return std::nullopt;
  if (step > 1 && d.size[1] > 1 && d.stride[1] != 0 && d.stride[1] < d.size[0])
    return refuse("VELT Fully Connected Sparsify: stride[1] is too small"), std::nullopt;
  const size_t stride[] = {step, d.stride[1] == 0 ? *packed : std::max(d.stride[1], d.size[0])};
  view& w = result.w;
  w = matrix_view(d.data, d.data_type, result.inputs, result.outputs, static_cast<ptrdiff_t>(stride[is_column_major]),
                static_cast<ptrdiff_t>(stride[!is_column_major]));
  w.table_data = d.table_data;
  w.table_data_type = d.table_data_type;
  w.data_scale = d.data_scale == 0 ? 1 : d.data_scale;
  w.data_bias = d.data_bias;
  VELTNDArrayDescriptor matrix = d;
  matrix.layout = is_column_major ? VELTDataLayoutColumnMajorMatrix : VELTDataLayoutRowMajorMatrix;
  result.bytes = ndarray_data_size(matrix);
  return result;
}

bool is_dense(const dense_weights& w) {
  std::vector<float> row(w.inputs);
  for (size_t output = 0; output < w.outputs; ++output) {
    w.read({output, output + 1}, row.data());
    if (!std::ranges::all_of(row, [](float weight) { return is_nonzero(weight); })) return false;
  }
  return true;
}

bool encode(const dense_weights& w, const encode_request& request) {
  const bool wants_halves =
      request.parameters && keeps_narrow_sums(*request.parameters) && w.w.data_type == VELTDataTypeFloat16;
  if (!wants_halves) return float_windows.encode(w, request);
  return std::ranges::any_of(matrix_encodings, [&](const sparse_encoding* encoding) {
    return encoding != &float_windows && encoding->vxa_generation == 0 && encoding->encode(w, request);
  });
}

}  // namespace

void read_columns(const view& from, range columns, float* to) {
  const size_t count = columns.end - columns.begin, rows = from.size[0];
  element_codes codes;
  operand source(from, from.stride[0], from.stride[1]);
  if (element_codes::are_used_by(from.data_type)) {
    codes = element_codes(from, false);
    source.codes = &codes;
  }
  if (!source.is_readable()) {
    std::fill_n(to, count * rows, 0.0f);
  } else if (from.stride[0] == 1 || count == 1) {
    read_values(source, {{0, rows}, columns}, to);
  } else {
    std::vector<float> turned(count * rows);
    read_values(source, {{0, rows}, columns}, turned.data());
    transpose_2d(sizeof(float), count, rows, turned.data(), count, to, rows);
  }
}

void dense_weights::read(range of_outputs, float* to) const { read_columns(w, of_outputs, to); }

void dense_weights::read(range of_outputs, uint16_t* to) const {
  const auto* const from = static_cast<const uint16_t*>(w.data);
  for (size_t o = of_outputs.begin; o < of_outputs.end; ++o)
    for (size_t i = 0; i < inputs; ++i)
      *to++ = from[static_cast<ptrdiff_t>(o) * w.stride[1] + static_cast<ptrdiff_t>(i) * w.stride[0]];
}

bool write_block(block_sections& block, uint32_t id, const dense_weights& from, const encode_request& request,
                 uint64_t dense_bytes) {
  constexpr size_t alignment = 16384;
  if (block.size() >= dense_bytes)
    return refuse<false>(
        "VELT Fully Conneceted Sparsify: Sparse data is greater than dense prune, developer should use dense "
        "prune");
  block.set(0, id);
  block.set(fully_connected_total, static_cast<uint32_t>(block.size()));
  void* const memory = block.write(request.out.data, request.parameters, alignment,
                                   "VELT Fully Conneceted Sparsify: output allocation failed");
  if (!memory) return false;
  request.out.data = memory;
  request.out.data_type = from.w.data_type;
  request.out.layout = VELTDataLayoutFullyConnectedSparse;
  request.out.stride[0] = block.size();
  return true;
}

void log_weights(const char* kind, size_t weights, size_t operations, const dense_weights& from,
                 const encode_request& request) {
  log_when_dumping(text<256>("VELT Fully Connected Sparse Info: %s %zu * %zu, num nonzero %zu, number of neon fma %zu, "
                             "sparsify size in bytes: %zu",
                             kind, from.inputs, from.outputs, weights, operations, request.out.stride[0]).c_str());
}

const sparse_encoding* find_sparse_encoding(uint32_t id) {
  const auto found = std::ranges::find(matrix_encodings, id, &sparse_encoding::id);
  return found == std::end(matrix_encodings) ? nullptr : *found;
}

int sparsify_weights(const VELTNDArrayDescriptor* in, VELTNDArrayDescriptor* out, const sparse_request& request) {
  if (!in) return refuse("VELT Fully Connected Sparsify: in descriptor can't be NULL");
  if (!out) return refuse("VELT Fully Connected Sparsify: out descriptor can't be NULL");
  const auto weights = dense_weights_of(*in);
  if (!weights) return -1;
  if (!is_readable(weights->w)) return refuse("VELT Fully Connected Sparsify: data type of weights isn't supported");
  constexpr size_t large_batch = 5;
  try {
    if (request.batch_size >= large_batch && is_dense(*weights)) return -1;
    return encode(*weights, {request, *out}) ? 0 : -1;
  } catch (const std::bad_alloc&) {
    return refuse("VELT Fully Connected Sparsify: failed to allocate workspace\n");
  }
}

std::span<const std::byte> sparse_weights_at(const void* data) {
  const auto* const block = static_cast<const std::byte*>(data);
  if (!block || !find_sparse_encoding(value_at<uint32_t>(block))) return {};
  return {block, value_at<uint32_t>(block + fully_connected_total)};
}

std::unique_ptr<weights_reader> read_weights(const block_reader& block, size_t inputs, size_t outputs) {
  const sparse_encoding* const encoding = block ? find_sparse_encoding(block.id()) : nullptr;
  std::unique_ptr<weights_reader> reader = encoding ? encoding->read(block, inputs, outputs) : nullptr;
  return reader && reader->is_sound ? std::move(reader) : nullptr;
}

bool are_sparse_weights(std::span<const std::byte> bytes, size_t inputs, size_t outputs) {
  try {
    const std::unique_ptr<weights_reader> reader = read_weights(block_reader(bytes), inputs, outputs);
    part_place place;
    while (reader && place.outputs.end < outputs)
      if (!reader->find_next(place)) return false;
    return reader != nullptr;
  } catch (const std::bad_alloc&) {
    return false;
  }
}

}  // namespace velt
