#include "ops/matvec/back_ends.h"

#include "foundation/checked.h"
#include "foundation/layout.h"
#include "ops/matvec/records.h"

namespace velt {
namespace {

using enum product_back_end;
constexpr VELTDataType float16 = VELTDataTypeFloat16, float32 = VELTDataTypeFloat32;
constexpr uint64_t least_line = 64, most_weights = 0x1000000;        // bytes that matrix hardware is used for

matvec_types all(VELTDataType type, bool has_bias = true) { return {type, type, type, has_bias ? type : 0}; }

matvec_types types_on(const matvec_types& given, product_back_end back_end) {
  const VELTDataType computed = matvec_compute_type(given);
  const bool has_bias = given.bias != 0;
  if (back_end == sme2) {
    const auto like_matrix = [&](VELTDataType type) { return type == given.matrix ? type : computed; };
    return {given.matrix, given.matrix, like_matrix(given.output), like_matrix(given.bias)};
  }
  if (back_end == neon) {                         // also for a bias that is missing
    for (const VELTDataType type : {float32, float16})
      if (computed == type || given.output == type) return all(type);
    return given;
  }
  if (back_end != vxa3) return all(computed, has_bias);
  if (computed == float16) return all(float16, has_bias);
  if (computed != float32) return given;
  if (given.vector != given.matrix) return all(float32, has_bias);
  const auto like_vector = [&](VELTDataType type) { return type == given.vector ? type : float32; };
  return {given.vector, given.matrix, like_vector(given.output), has_bias ? like_vector(given.bias) : 0};
}

}  // namespace

product_back_end matvec_back_end_of(uint32_t kernel) {
  constexpr product_back_end by_pair[] = {sme2, neon, vxa3, vxa2, vxa1};
  return by_pair[(kernel - KERNEL_MATVEC_SME2) / 2];
}

VELTDataType matvec_compute_type(const matvec_types& t) {
  if (t.compute) return t.compute;
  if (t.vector != t.matrix || t.output == VELTDataTypeBFloat16) return float32;
  return get_data_size(t.output) < get_data_size(t.vector) ? float32 : t.output;
}

matvec_operand_config matvec_type_config(const matvec_types& types, product_back_end back_end) {
  struct blocks { uint32_t vector, matrix, output, bias; };
  const blocks block = back_end == neon   ? blocks{128, 128, 128, 128}
                       : back_end == vxa1 ? blocks{64, 64, 64, 64}
                       : back_end == sme2 ? blocks{256, 256, 256, 256}
                                          : blocks{64, 256, 64, 256};
  const matvec_types used = types_on(types, back_end);
  return {{used.vector, 0, block.vector, 1},
          {used.matrix, 0, block.matrix, 1},
          {used.output, 0, block.output, 1},
          {used.bias, 0, block.bias, 1}};
}

uint64_t matvec_scratch_size(const matvec_sizes& sizes, const matvec_types& types, product_back_end back_end) {
  const auto [rows, n, k, row_major] = sizes;
  const uint64_t weights = k * n * get_data_size(types.matrix);
  if (k * get_data_size(types.vector) < least_line || n * get_data_size(types.output) < least_line ||
      weights > most_weights || (row_major && back_end != sme2))
    back_end = neon;
  const bool pads_lines = back_end != neon && back_end != sme2;
  const matvec_operand_config config = matvec_type_config(types, back_end);

  uint64_t bytes = 0;                          // of the operands that have to change their type
  const auto add = [&](VELTDataType type, const StorageInfo& as, uint64_t length, uint64_t lines) {
    if (type == as.data_type) return;
    const uint64_t line = length * get_data_size(as.data_type);
    bytes += (pads_lines ? align_up(line, uint64_t{as.alignment}) : line) * lines;
  };
  add(types.matrix, config.matrix, n, k);
  add(types.vector, config.vector, k, rows);
  add(types.output, config.output, n, rows);
  add(types.bias, config.bias, n, 1);
  if (back_end == sme2 && row_major) bytes += weights;               // transposed
  if (back_end == vxa1) bytes += k * 64;
  return bytes;
}

}  // namespace velt
