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

matvec_types uniform_types(VELTDataType type, bool has_bias = true) { return {type, type, type, has_bias ? type : 0}; }

matvec_types choose_converted_types(const matvec_types& types, product_back_end back_end) {
  const VELTDataType compute_type = matvec_compute_type(types);
  const bool has_bias = types.bias != 0;
  if (back_end == sme2) {
    const auto matrix_or_compute_type = [&](VELTDataType type) { return type == types.matrix ? type : compute_type; };
    return {types.matrix, types.matrix, matrix_or_compute_type(types.output), matrix_or_compute_type(types.bias)};
  }
  if (back_end == neon) {                         // the bias gets a type even if there is none
    for (const VELTDataType type : {float32, float16})
      if (compute_type == type || types.output == type) return uniform_types(type);
    return types;
  }
  if (back_end != vxa3) return uniform_types(compute_type, has_bias);
  if (compute_type == float16) return uniform_types(float16, has_bias);
  if (compute_type != float32) return types;
  if (types.vector != types.matrix) return uniform_types(float32, has_bias);
  const auto vector_or_fp32_type = [&](VELTDataType type) { return type == types.vector ? type : float32; };
  return {types.vector, types.matrix, vector_or_fp32_type(types.output),
          has_bias ? vector_or_fp32_type(types.bias) : 0};
}

}  // namespace

product_back_end matvec_back_end(uint32_t kernel_id) {
  constexpr product_back_end back_ends[] = {sme2, neon, vxa3, vxa2, vxa1};
  return back_ends[(kernel_id - KERNEL_MATVEC_SME2) / 2];
}

VELTDataType matvec_compute_type(const matvec_types& types) {
  if (types.compute) return types.compute;
  if (types.vector != types.matrix || types.output == VELTDataTypeBFloat16) return float32;
  return get_data_size(types.output) < get_data_size(types.vector) ? float32 : types.output;
}

matvec_operand_config matvec_type_config(const matvec_types& types, product_back_end back_end) {
  struct alignments { uint32_t vector, matrix, output, bias; };
  const alignments alignment = back_end == neon   ? alignments{128, 128, 128, 128}
                               : back_end == vxa1 ? alignments{64, 64, 64, 64}
                               : back_end == sme2 ? alignments{256, 256, 256, 256}
                                                  : alignments{64, 256, 64, 256};
  const matvec_types converted_types = choose_converted_types(types, back_end);
  return {{converted_types.vector, 0, alignment.vector, 1},
          {converted_types.matrix, 0, alignment.matrix, 1},
          {converted_types.output, 0, alignment.output, 1},
          {converted_types.bias, 0, alignment.bias, 1}};
}

uint64_t matvec_scratch_size(const matvec_sizes& sizes, const matvec_types& types, product_back_end back_end) {
  const auto [rows, n, k, row_major] = sizes;
  const uint64_t weight_bytes = k * n * get_data_size(types.matrix);
  if (k * get_data_size(types.vector) < min_device_row_bytes ||
      n * get_data_size(types.output) < min_device_row_bytes || weight_bytes > max_device_weight_bytes ||
      (row_major && back_end != sme2))
    back_end = neon;
  const bool has_padded_rows = back_end != neon && back_end != sme2;
  const matvec_operand_config operand_storage = matvec_type_config(types, back_end);

  uint64_t bytes = 0;                          // memory for operands that are converted to another type
  const auto add_converted_operand = [&](VELTDataType type, const StorageInfo& storage, uint64_t row_length,
                                         uint64_t row_count) {
    if (type == storage.data_type) return;
    const uint64_t row_bytes = row_length * get_data_size(storage.data_type);
    bytes += (has_padded_rows ? align_up(row_bytes, uint64_t{storage.alignment}) : row_bytes) * row_count;
  };
  add_converted_operand(types.matrix, operand_storage.matrix, n, k);
  add_converted_operand(types.vector, operand_storage.vector, k, rows);
  add_converted_operand(types.output, operand_storage.output, n, rows);
  add_converted_operand(types.bias, operand_storage.bias, n, 1);
  if (back_end == sme2 && row_major) bytes += weight_bytes;          // memory for a transposed copy of the matrix
  if (back_end == vxa1) bytes += k * 64;
  return bytes;
}

}  // namespace velt
