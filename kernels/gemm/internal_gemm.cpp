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
// must not change. Products don't use a workspace anymore, so the formula can't be derived from today's code.
uint64_t workspace_size(uint64_t m, uint64_t n, uint64_t k) {
  const uint64_t depth = std::min<uint64_t>(k, 128);
  const uint64_t full_rows = round_down(std::min<uint64_t>(m, 128), 8);
  uint64_t a_panel_floats, b_panel_floats;
  if (get_global_config().has_avx) {
    const uint64_t padded_depth = align_up(depth, uint64_t{8});
    a_panel_floats = full_rows * depth + m % 8 * padded_depth + 8;
    b_panel_floats = round_down(n, 8) * depth + n % 8 * padded_depth + 8;
  } else {
    a_panel_floats = full_rows * depth + m % 8 * align_up(depth, uint64_t{4});
    b_panel_floats = 2 * (round_down(n, 4) * depth + n % 4 * align_up(depth, uint64_t{2}));
  }
  constexpr uint64_t max_internal_bytes = 64 * 1024;
  const uint64_t bytes = sizeof(float) * (a_panel_floats + b_panel_floats);
  return bytes <= max_internal_bytes ? 0 : bytes;
}

// Returns the view of an fp32 operand with the given size after it is transposed, if `is_transposed` is set.
view operand_view(const gemm_buffer& buffer, const gemm_operand& layout, uint64_t rows, uint64_t columns,
                  bool is_transposed) {
  const auto ld = static_cast<ptrdiff_t>(layout.row_bytes / sizeof(float));
  if (is_transposed) return matrix_view(buffer.data, VELTDataTypeFloat32, rows, columns, ld, 1);
  return matrix_view(buffer.data, VELTDataTypeFloat32, rows, columns, 1, ld);
}

}  // namespace

// Describes the operands, which are column-major, by views, and multiplies them with `gemm` on the calling thread. All
// matrices must be fp32. If `workspace_size` is set, only stores the size of the workspace.
int internal_gemm(const gemm_arguments& args) {
  constexpr VELTDataType fp32 = VELTDataTypeFloat32;
  if (args.a.data_type != fp32 || args.b.data_type != fp32 || args.c_type != fp32) {
    // Hardware with mixed precision supports other types, but not in this build.
    constexpr uint64_t mixed_precision = 0x4;
    if (get_target_hardware(args.target).features & mixed_precision)
      return report_failure("Attempted to execute intel computation kernel in unsupported build\n");
    return report_failure_with_errno("internal gemm: unsupported type combination");
  }
  // Only a query. Stored graphs contain this size, although products don't use a workspace anymore.
  if (args.workspace_size) {
    *args.workspace_size = workspace_size(args.m, args.n, args.k);
    return 0;
  }
  const view a = operand_view(args.a_data, args.a, args.m, args.k, args.transpose_a);
  const view b = operand_view(args.b_data, args.b, args.k, args.n, args.transpose_b);
  const view c = matrix_view(args.c_data.data, fp32, args.m, args.n, 1, static_cast<ptrdiff_t>(args.ldc));
  view bias;                                         // without data, no bias is added
  if (args.bias_data.size != 0) bias = matrix_view(args.bias_data.data, args.bias_type, args.m, 1, 1, 0);
  return gemm(a, b, c, {.alpha = args.alpha, .beta = args.beta, .bias = &bias, .threads = 1});
}

}  // namespace velt
