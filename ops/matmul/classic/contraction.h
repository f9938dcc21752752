// Tensor contractions of the C interface: how their indices iterate over the operands, their computation as matrix
// products, and the size of the workspace that callers have to provide.
#pragma once

#include "foundation/memory.h"
#include "foundation/view.h"
#include "kernels/contraction/contraction.h"
#include "ops/data_movement/classic/index_strings.h"

#include <optional>

namespace velt {

// How an index of a contraction iterates over one operand. The stride is 0 if the operand lacks the index or is
// broadcast along it.
struct operand_axis {
  size_t size = 1;                           // number of iterations; 1 if the operand lacks the index
  ptrdiff_t stride = 0;
  int8_t dimension = -1;                     // number of the operand's dimension; -1 if there is none
  bool lacks_index() const { return stride == 0 && size == 1; }
  size_t unbroadcast_size() const { return stride == 0 ? 1 : size; }
};

struct contraction_index {
  size_t size = 1;
  ptrdiff_t out_stride = 0;                  // 0: the results for all values of the index are added up in one element
  operand_axis a = {}, b = {};
};
using contraction_indices = dimension_list<contraction_index>;

struct contraction {
  contraction_indices output_indices;        // one index for each dimension of the output, in the same order
  contraction_indices summed_indices;        // indices that the output lacks, in the order of a's dimensions
  VELTDataType out_type = 0, a_type = 0, b_type = 0;
  float alpha = 1;
  bool accumulate = false;
  bool fp16_sums = false;
};

// An fp32 contraction as a batch of matrix products: out(row, column) = sum over inner of first(row, inner) *
// second(inner, column). All other indices iterate over the batch.
struct matmul_plan : matrix_dimensions {
  bool a_is_first = true;
  size_t m = 0, n = 0, depth = 0;            // number of rows, columns, and terms of a sum
  bool first_transposed = false, second_transposed = false;
};
std::optional<matmul_plan> plan_matmul(const contraction& definition);

// Whether there is a kernel for these types. Inputs may be fp32 and one 16-bit type. The output must be fp32 or have
// the 16-bit type of the inputs. If both inputs are fp32, it may have any floating-point type.
bool supports_contraction_types(VELTDataType a, VELTDataType b, VELTDataType out);

// Computes a contraction, as matrix products if `matmul` has a value. Returns 0, or -1 after logging an error.
int run_contraction(const contraction& definition, const std::optional<matmul_plan>& matmul, void* out, const void* a,
                    const void* b, size_t threads);

// Returns the size in bytes of the workspace that callers have to provide, without its first 128 bytes. The library
// doesn't use this workspace, but callers rely on its size.
uint64_t contraction_workspace_size(const contraction& definition, const std::optional<matmul_plan>& matmul,
                                    size_t threads);

}  // namespace velt
