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

view matrix_view(const gemm_buffer& buffer, VELTDataType type, uint64_t rows, uint64_t columns, uint64_t line,
                 bool transposed) {
  view v;
  v.rank = 2;
  v.size[0] = rows;
  v.size[1] = columns;
  v.stride[transposed] = 1;
  v.stride[!transposed] = static_cast<ptrdiff_t>(line);
  v.data = buffer.data;
  v.data_type = type;
  return v;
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
  view bias;
  if (g.bias_data.size != 0) bias = matrix_view(g.bias_data, g.bias_type, g.m, 1, g.m, false);
  return gemm(matrix_view(g.a_data, fp32, g.m, g.k, g.a.row_bytes / 4, g.transpose_a),
              matrix_view(g.b_data, fp32, g.k, g.n, g.b.row_bytes / 4, g.transpose_b),
              matrix_view(g.c_data, fp32, g.m, g.n, g.ldc, false), bias, g.alpha, g.beta);
}

}  // namespace velt
