// Computes scatters that combine updates with the selected elements, for example by adding them.
#pragma once

#include "kernels/arithmetic/arithmetic.h"
#include "ops/data_movement/indexed/indexed_copy.h"

#include <velt/tensors.h>

namespace velt {

// Updates contiguous elements in place: out[i] = out[i] OP in[i]. The type of the elements and the mode of a scatter
// determine the operator OP.
class element_updater {
 public:
  using function = void (*)(void* to, const void* from, size_t count);

  element_updater() = default;
  explicit element_updater(const arithmetic_kernel* kernel) : arithmetic_kernel_(kernel) {}
  explicit element_updater(function update) : update_function_(update) {}

  explicit operator bool() const { return arithmetic_kernel_ || update_function_; }
  const arithmetic_kernel* kernel() const { return arithmetic_kernel_; }  // null if the updater is a function
  void operator()(void* out, const void* in, size_t count) const {
    if (update_function_) return update_function_(out, in, count);
    const void* operands[] = {out, in};
    arithmetic_kernel_->compute_elements[0](out, operands, count);
  }

 private:
  const arithmetic_kernel* arithmetic_kernel_ = nullptr;
  function update_function_ = nullptr;
};

// Returns the function that combines updates with old elements of this type. It is empty if there is none, as for
// VELTScatterModeUpdate. Integers of 8 and 16 bits wrap around. Integer division by 0 doesn't trap: x / 0 is the type's
// maximum if x > 0, and its minimum otherwise.
element_updater get_vector_updater(VELTDataType type, VELTScatterMode mode);

// Adds gathered slices to the elements that the indices select, and avoids rounding errors in long sums.
// `add_chunk(plan, tensors)` does the additions. How it is called depends on the number of terms:
//
// - If fp32 elements receive very many terms on average, `add_chunk` is called for chunks of the indices. The sums of
//   the chunks are added in double precision.
// - If fp16 or bf16 elements receive more than a few terms on average, `add_chunk` adds to an fp32 copy of the tensor.
//   This is also the case if a single element receives very many terms, and the tensor has at most 4 million elements.
//
// Returns 0 on success. Otherwise returns the first error, after which no further chunk is processed.
int add_slices_precisely(const access_plan& plan, const indexed_tensors& tensors,
                         const process_chunk_function& add_chunk);

// Executes a scatter in any mode, on at most `threads` threads (0: all). Returns the result of `copy_selected_slices`.
// If the type doesn't support the mode, returns -1 and writes nothing.
int scatter(const access_plan& plan, const indexed_tensors& tensors, invalid_index_policy index_policy,
            VELTScatterMode mode, size_t threads = 1);

}  // namespace velt
