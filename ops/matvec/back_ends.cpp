#include "ops/matvec/back_ends.h"

#include "foundation/checked.h"
#include "foundation/layout.h"
#include "ops/matvec/records.h"

namespace velt {
namespace {

using enum product_back_end;
constexpr VELTDataType float16 = VELTDataTypeFloat16, float32 = VELTDataTypeFloat32;
// Matrix hardware is only used for rows and weights within these limits.
constexpr uint64_t min_device_row_bytes = 64, max_device_weight_bytes = 0x1000000;

// Returns the same type for all operands, or 0 for a bias that doesn't exist.
matvec_types uniform_types(VELTDataType type, bool has_bias) {
  return {.vector = type, .matrix = type, .output = type, .bias = has_bias ? type : 0};
}

// `convert_types_for_...` return the types that a back end converts the operands to.
matvec_types convert_types_for_sme2(const matvec_types& types, VELTDataType compute_type) {
  const auto matrix_or_compute_type = [&](VELTDataType type) { return type == types.matrix ? type : compute_type; };
  return {.vector = types.matrix,
          .matrix = types.matrix,
          .output = matrix_or_compute_type(types.output),
          .bias = matrix_or_compute_type(types.bias)};
}

matvec_types convert_types_for_neon(const matvec_types& types, VELTDataType compute_type) {
  constexpr bool has_bias = true;                 // the bias gets a type even if there is none
  if (compute_type == float32 || types.output == float32) return uniform_types(float32, has_bias);
  if (compute_type == float16 || types.output == float16) return uniform_types(float16, has_bias);
  return types;
}

matvec_types convert_types_for_vxa3(const matvec_types& types, VELTDataType compute_type) {
  const bool has_bias = types.bias != 0;
  if (compute_type == float16) return uniform_types(float16, has_bias);
  if (compute_type != float32) return types;
  if (types.vector != types.matrix) return uniform_types(float32, has_bias);
  const auto vector_or_fp32_type = [&](VELTDataType type) { return type == types.vector ? type : float32; };
  return {.vector = types.vector,
          .matrix = types.matrix,
          .output = vector_or_fp32_type(types.output),
          .bias = has_bias ? vector_or_fp32_type(types.bias) : 0};
}

matvec_types choose_converted_types(const matvec_types& types, product_back_end back_end) {
  const VELTDataType compute_type = matvec_compute_type(types);
  switch (back_end) {
    case sme2: return convert_types_for_sme2(types, compute_type);
    case neon: return convert_types_for_neon(types, compute_type);
    case vxa3: return convert_types_for_vxa3(types, compute_type);
    default: return uniform_types(compute_type, types.bias != 0);
  }
}

// The alignment of the rows of each operand, in bytes.
struct operand_alignments { uint32_t vector, matrix, output, bias; };

operand_alignments get_alignments(product_back_end back_end) {
  switch (back_end) {
    case neon: return {.vector = 128, .matrix = 128, .output = 128, .bias = 128};
    case vxa1: return {.vector = 64, .matrix = 64, .output = 64, .bias = 64};
    case sme2: return {.vector = 256, .matrix = 256, .output = 256, .bias = 256};
    default: return {.vector = 64, .matrix = 256, .output = 64, .bias = 256};
  }
}

}  // namespace

product_back_end matvec_back_end(uint32_t kernel_id) {
  // Each back end has a kernel for static and one for dynamic sizes.
  constexpr product_back_end back_ends[] = {sme2, neon, vxa3, vxa2, vxa1};
  return back_ends[(kernel_id - KERNEL_MATVEC_SME2) / 2];
}

VELTDataType matvec_compute_type(const matvec_types& types) {
  if (types.compute) return types.compute;
  if (types.vector != types.matrix || types.output == VELTDataTypeBFloat16) return float32;
  const bool is_output_narrower = get_data_size(types.output) < get_data_size(types.vector);
  return is_output_narrower ? float32 : types.output;
}

matvec_operand_config matvec_type_config(const matvec_types& types, product_back_end back_end) {
  const operand_alignments alignments = get_alignments(back_end);
  const matvec_types converted_types = choose_converted_types(types, back_end);
  return {.vector = {.data_type = converted_types.vector, .alignment = alignments.vector},
          .matrix = {.data_type = converted_types.matrix, .alignment = alignments.matrix},
          .output = {.data_type = converted_types.output, .alignment = alignments.output},
          .bias = {.data_type = converted_types.bias, .alignment = alignments.bias}};
}

// Whether matrix hardware can compute a product. Otherwise, the general-purpose processor (`neon`) computes it.
static bool is_supported_by_device(const matvec_sizes& sizes, const matvec_types& types, product_back_end back_end) {
  const bool has_supported_layout = !sizes.row_major || back_end == sme2;
  return has_supported_layout && sizes.k * get_data_size(types.vector) >= min_device_row_bytes &&
         sizes.n * get_data_size(types.output) >= min_device_row_bytes &&
         sizes.k * sizes.n * get_data_size(types.matrix) <= max_device_weight_bytes;
}

// Returns the size in bytes of the workspace for a product of `rows` vectors with k elements and a k x n matrix. The
// workspace holds the operands that the back end converts to another type, and a copy of weights in an unsupported
// layout.
uint64_t matvec_scratch_size(const matvec_sizes& sizes, const matvec_types& types, product_back_end back_end) {
  if (!is_supported_by_device(sizes, types, back_end)) back_end = neon;
  const auto [rows, n, k, row_major] = sizes;
  const bool has_padded_rows = back_end != neon && back_end != sme2;
  const auto converted_bytes = [&](VELTDataType type, const StorageInfo& storage, uint64_t row_length,
                                   uint64_t row_count) -> uint64_t {
    if (type == storage.data_type) return 0;
    const uint64_t row_bytes = row_length * get_data_size(storage.data_type);
    return (has_padded_rows ? align_up(row_bytes, uint64_t{storage.alignment}) : row_bytes) * row_count;
  };
  const matvec_operand_config storage = matvec_type_config(types, back_end);
  uint64_t bytes = converted_bytes(types.matrix, storage.matrix, n, k) +
                   converted_bytes(types.vector, storage.vector, k, rows) +
                   converted_bytes(types.output, storage.output, n, rows) +
                   converted_bytes(types.bias, storage.bias, n, 1);
  const bool needs_transposed_matrix = back_end == sme2 && row_major;
  if (needs_transposed_matrix) bytes += k * n * get_data_size(types.matrix);
  constexpr uint64_t vxa1_bytes_per_input = 64;        // a buffer of its kernels, for each element of a vector
  if (back_end == vxa1) bytes += k * vxa1_bytes_per_input;
  return bytes;
}

}  // namespace velt
