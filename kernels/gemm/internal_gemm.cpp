#include "kernels/gemm/internal_gemm.h"

#include "foundation/config.h"
#include "foundation/message.h"
#include "foundation/target.h"
#include "kernels/gemm/gemm.h"

#include <algorithm>

namespace velt {
namespace {

constexpr uint64_t round_down(uint64_t x, uint64_t unit) { return x / unit * unit; }

// Returns the size of the workspace in bytes. It has room for a panel of A and a panel of B, with at most 128 columns
// of A and rows of B. The size is 0 if the panels need at most 64 KiB. Stored graphs contain this size, so the formula
// must not change.
uint64_t workspace_size(uint64_t m, uint64_t n, uint64_t k) {
  const uint64_t block_depth = std::min<uint64_t>(k, 128), block_rows = round_down(std::min<uint64_t>(m, 128), 8);
  uint64_t floats;
  if (get_global_config().has_avx) {
    const uint64_t row_length = align_up(block_depth, uint64_t{8});
    floats =
        block_rows * block_depth + m % 8 * row_length + 8 + round_down(n, 8) * block_depth + n % 8 * row_length + 8;
  } else {
    floats = block_rows * block_depth + m % 8 * align_up(block_depth, uint64_t{4}) +
             2 * (round_down(n, 4) * block_depth + n % 4 * align_up(block_depth, uint64_t{2}));
  }
  return 4 * floats <= 65536 ? 0 : 4 * floats;
}

}  // namespace

int internal_gemm(const gemm_arguments& args) {
  constexpr VELTDataType fp32 = VELTDataTypeFloat32;
  if (args.a.data_type != fp32 || args.b.data_type != fp32 || args.c_type != fp32) {
    constexpr uint64_t mixed_precision = 0x4;
    if (get_target_hardware(args.target).features & mixed_precision)
      return report_failure("Attempted to execute intel computation kernel in unsupported build\n");
    return report_failure_with_errno("internal gemm: unsupported type combination");
  }
  if (args.workspace_size) {
    *args.workspace_size = workspace_size(args.m, args.n, args.k);
    return 0;
  }
  const auto make_view = [](const gemm_buffer& buffer, uint64_t rows, uint64_t columns, uint64_t ld,
                            bool is_transposed) {
    const auto stride = static_cast<ptrdiff_t>(ld);
    return matrix_view(buffer.data, fp32, rows, columns, is_transposed ? stride : 1, is_transposed ? 1 : stride);
  };
  view bias;
  if (args.bias_data.size != 0) bias = matrix_view(args.bias_data.data, args.bias_type, args.m, 1, 1, 0);
  return gemm(make_view(args.a_data, args.m, args.k, args.a.row_bytes / 4, args.transpose_a),
              make_view(args.b_data, args.k, args.n, args.b.row_bytes / 4, args.transpose_b),
              make_view(args.c_data, args.m, args.n, args.ldc, false), bias, args.alpha, args.beta);
}

}  // namespace velt
