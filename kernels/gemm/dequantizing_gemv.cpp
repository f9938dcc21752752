#include "kernels/gemm/dequantizing_gemv.h"

#include "foundation/thread_memory.h"
#include "kernels/gemm/matrix.h"

#include <algorithm>

namespace velt {

int multiply_code_rows(const view& codes, const weight_scales& factors, const view& x, const view& y,
                       const view& bias) {
  constexpr size_t most_inputs = 1 << 14, at_once = 1 << 10;
  struct memory {
    alignas(64) float x[most_inputs], sums[at_once], bias[at_once];
  };
  const size_t rows = codes.size[0], depth = codes.size[1];
  const matrix in(x, x.stride[0], 0), out(y, 1, 0), added(bias, bias.stride[0], 0);
  const bool is_signed = codes.data_type == VELTDataTypeInt8;
  if ((!is_signed && codes.data_type != VELTDataTypeUInt8) || codes.stride[1] != 1 || rows % 8 != 0 || depth % 8 != 0 ||
      depth > most_inputs || !is_gemm_float(in.type) || !is_gemm_float(out.type) ||
      (bias.data && !is_gemm_float(added.type)) || !can_multiply_codes(factors, rows, depth))
    return -1;
  auto& [inputs, sums, more] = thread_memory<memory>();
  read_column(in, 0, 0, depth, inputs);
  const auto kernel = for_this_processor(code_rows_table).multiply[!is_signed];
  for (size_t i = 0, n; i < rows; i += n) {
    n = std::min(rows - i, at_once);
    const char* const first = static_cast<const char*>(codes.data) + static_cast<ptrdiff_t>(i) * codes.stride[0];
    kernel({first, codes.stride[0], n, depth, inputs, sums}, factors.from_row(i, depth));
    if (bias.data) read_column(added, i, 0, n, more);
    for (size_t k = 0; bias.data && k < n; ++k) sums[k] += more[k];
    write_column(out, i, 0, n, sums);
  }
  return 0;
}

}  // namespace velt
