// A contraction as the filter runs it: its indices with what each operand does along them, the road it takes, and the
// workspace that callers ask for.
#pragma once

#include "foundation/memory.h"
#include "foundation/view.h"
#include "kernels/contraction/contraction.h"
#include "ops/data_movement/classic/index_strings.h"

#include <optional>

namespace velt {

// An operand along one index. Where it stands still its stride is 0: it lacks the index, or is broadcast along it.
struct operand_step {
  size_t size = 1;                           // that of the loop, or 1 without the index
  ptrdiff_t stride = 0;
  int8_t dimension = -1;                     // of the operand's own
  bool lacks_index() const { return stride == 0 && size == 1; }
  size_t own_size() const { return stride == 0 ? 1 : size; }
};

struct contraction_index {
  size_t size = 1;
  ptrdiff_t out = 0;                         // 0: all positions add to one element
  operand_step a, b;
};
using contraction_indices = dimension_list<contraction_index>;

struct contraction {
  contraction_indices kept;                  // one for each dimension of the output, in its order
  contraction_indices summed;                // in the order of a's dimensions
  VELTDataType out_type = 0, a_type = 0, b_type = 0;
  float alpha = 1;
  bool accumulate = false;
  bool half_sums = false;
};

// A contraction of fp32 operands as matrix products, one for each position of the other indices:
// out(row, column) = sum over inner of first(row, inner) * second(inner, column).
struct matmul_route : contraction_matrices {
  bool a_is_first = true;
  size_t m = 0, n = 0, depth = 0;            // the sizes of row, column and inner
  bool first_transposed = false, second_transposed = false;
};
std::optional<matmul_route> find_matmul_route(const contraction& c);

// Whether there is a kernel: the output is fp32 or of the inputs' 16-bit type.
bool can_contract(VELTDataType a, VELTDataType b, VELTDataType out);

// 0, or -1 with a message.
int run_contraction(const contraction& c, const std::optional<matmul_route>& route, void* out, const void* a,
                    const void* b, size_t threads);

// What callers who provide memory have to bring, after the first 128 bytes. Nothing is kept there, but the size stands
// in their plans.
uint64_t contraction_workspace(const contraction& c, const std::optional<matmul_route>& route, size_t threads);

}  // namespace velt
