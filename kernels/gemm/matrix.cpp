#include "kernels/gemm/matrix.h"

#include <algorithm>
#include <cstring>

namespace velt {

void pack(const matrix& from, gemm_packing how) {
  how.in = from.data, how.u_step = from.stride[1], how.v_step = from.stride[0];
  for_this_processor(gemm_table).of[from.type].pack(how);
}

void read_column(const matrix& from, size_t row, size_t column, size_t n, float* values) {
  pack(from.part(row, column), {.u = 1, .v = n, .out = values});
}

void write_column(const matrix& to, size_t row, size_t column, size_t n, const float* values) {
  const auto narrow = for_this_processor(gemm_table).of[to.type].narrow;
  if (to.stride[0] == 1) return narrow(to.at(row, column), values, n);
  char rounded[256 * sizeof(float)];
  for (size_t done = 0; done < n; done += 256) {
    const size_t count = std::min<size_t>(256, n - done);
    narrow(rounded, values + done, count);
    for (size_t i = 0; i < count; ++i) std::memcpy(to.at(row + done + i, column), rounded + i * to.bytes, to.bytes);
  }
}

}  // namespace velt
