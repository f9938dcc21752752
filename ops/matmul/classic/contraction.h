// The contraction that a filter computes: its indices and their dimensions in the operands, its form as a matrix
// product, and the workspace that callers have to provide.
#pragma once

#include "foundation/memory.h"
#include "foundation/view.h"
#include "kernels/contraction/contraction.h"
#include "ops/data_movement/classic/index_strings.h"

#include <optional>

namespace velt {

// The dimension of an operand that belongs to an index. The stride is 0 if the operand lacks the index or is broadcast
// along it.
struct operand_axis {
  size_t size = 1;                           // of the loop; 1 if the operand lacks the index
  ptrdiff_t stride = 0;
  int8_t dimension = -1;                     // of the operand; -1: none
  bool lacks_index() const { return stride == 0 && size == 1; }
  size_t own_size() const { return stride == 0 ? 1 : size; }
};

struct contraction_index {
  size_t size = 1;
  ptrdiff_t out_stride = 0;                  // 0: all positions add to the same element
  operand_axis a, b;
};
using contraction_indices = dimension_list<contraction_index>;

struct contraction {
  contraction_indices output_indices;        // one for each dimension of the output, in this order
  contraction_indices summed_indices;        // in the order of a's dimensions
  VELTDataType out_type = 0, a_type = 0, b_type = 0;
  float alpha = 1;
  bool accumulate = false;
  bool fp16_sums = false;
};

// An fp32 contraction as matrix products, one for each position of the other indices: out(row, column) = sum over inner
// of first(row, inner) * second(inner, column).
struct matmul_plan : matrix_dimensions {
  bool a_is_first = true;
  size_t m = 0, n = 0, depth = 0;            // sizes of row, column and inner
  bool first_transposed = false, second_transposed = false;
};
std::optional<matmul_plan> plan_matmul(const contraction& c);

// Whether there is a kernel for these types. The output has to be fp32 or have the 16-bit type of the inputs.
bool can_contract(VELTDataType a, VELTDataType b, VELTDataType out);

// Returns 0, or -1 after logging an error.
int run_contraction(const contraction& c, const std::optional<matmul_plan>& matmul, void* out, const void* a,
                    const void* b, size_t threads);

// Returns the size in bytes of the workspace that callers have to provide, without its first 128 bytes. The workspace
// isn't used, but callers have planned its size.
uint64_t contraction_workspace(const contraction& c, const std::optional<matmul_plan>& matmul, size_t threads);

}  // namespace velt
