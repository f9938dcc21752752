#include "kernels/gemm/internal_gemm.h"

#include "foundation/config.h"
#include "foundation/message.h"
#include "foundation/target.h"
#include "kernels/gemm/gemm.h"

#include <algorithm>

namespace velt {
namespace {

constexpr uint64_t round_down(uint64_t x, uint64_t unit) { return x / unit * unit; }

// Stored graphs carry this size, so it keeps the form that it was first given: two panels of at most 128 values
// of k, which cost nothing up to 64 KiB.
uint64_t workspace_size(uint64_t m, uint64_t n, uint64_t k) {
  const uint64_t depth = std::min<uint64_t>(k, 128), rows = round_down(std::min<uint64_t>(m, 128), 8);
  uint64_t floats;
  if (get_global_config().avx) {
    const uint64_t line = align_up(depth, uint64_t{8});
    floats = rows * depth + m % 8 * line + 8 + round_down(n, 8) * depth + n % 8 * line + 8;
  } else {
    floats = rows * depth + m % 8 * align_up(depth, uint64_t{4}) +
             2 * (round_down(n, 4) * depth + n % 4 * align_up(depth, uint64_t{2}));
  }
  return 4 * floats <= 65536 ? 0 : 4 * floats;
}

}  // namespace

int internal_gemm(const gemm_arguments& g) {
  constexpr VELTDataType fp32 = VELTDataTypeFloat32;
  if (g.a.data_type != fp32 || g.b.data_type != fp32 || g.c_type != fp32) {
    constexpr uint64_t mixed_precision = 0x4;
    if (get_target_hardware(g.target).features & mixed_precision)
      return refuse("Attempted to execute intel computation kernel in unsupported build\n");
    return refuse_with_errno("internal gemm: unsupported type combination");
  }
  if (g.workspace_size) {
    *g.workspace_size = workspace_size(g.m, g.n, g.k);
    return 0;
  }
  const auto operand = [](const gemm_buffer& from, uint64_t rows, uint64_t columns, uint64_t line, bool is_transposed) {
    const auto step = static_cast<ptrdiff_t>(line);
    return matrix_at(from.data, fp32, rows, columns, is_transposed ? step : 1, is_transposed ? 1 : step);
  };
  view bias;
  if (g.bias_data.size != 0) bias = matrix_at(g.bias_data.data, g.bias_type, g.m, 1, 1, 0);
  return gemm(operand(g.a_data, g.m, g.k, g.a.row_bytes / 4, g.transpose_a),
              operand(g.b_data, g.k, g.n, g.b.row_bytes / 4, g.transpose_b),
              operand(g.c_data, g.m, g.n, g.ldc, false), bias, g.alpha, g.beta);
}

}  // namespace velt
