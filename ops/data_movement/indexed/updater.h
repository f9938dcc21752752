// Arithmetic of scatters, which combine updates with the elements that they select.
#pragma once

#include "kernels/arithmetic/arithmetic.h"
#include "ops/data_movement/indexed/indexed_copy.h"

#include <velt/tensors.h>

namespace velt {

// Computes out[i] = out[i] OP in[i] for contiguous elements of one type.
class element_updater {
 public:
  using function = void (*)(void* to, const void* from, size_t count);

  element_updater() = default;
  explicit element_updater(const arithmetic_kernel* kernel) : kernel_(kernel) {}
  explicit element_updater(function update) : function_(update) {}

  explicit operator bool() const { return kernel_ || function_; }
  const arithmetic_kernel* kernel() const { return kernel_; }          // or null
  void operator()(void* out, const void* in, size_t count) const {
    if (function_) return function_(out, in, count);
    const void* operands[] = {out, in};
    kernel_->run[0](out, operands, count);
  }

 private:
  const arithmetic_kernel* kernel_ = nullptr;
  function function_ = nullptr;
};

// Returns an empty updater for unsupported types and modes, including VELTScatterModeUpdate. 8-bit and 16-bit integers
// wrap around. Integer division by 0 doesn't trap: x / 0 is the type's maximum if x > 0, and its minimum otherwise.
element_updater get_vector_updater(VELTDataType type, VELTScatterMode mode);

// Calls function(access, tensors), which adds the gathered slices to those that are selected, in a way that keeps the
// sums precise:
//
// - If fp32 elements get very many terms on average, it is called for parts, whose sums are added in double precision.
// - If fp16 or bf16 elements get more than a few terms, or a single one gets very many and the tensor has at most 4
//   million elements, the function adds to fp32 values instead.
//
// Returns the first error, after which no other part is processed.
int add_slices(const indexed_access& access, const indexed_tensors& tensors, const access_function& function);

// Scatters with any mode. `threads` has the same meaning as for `parallel_access`. Returns the same as `copy_indexed`,
// or -1 if the mode isn't supported for the type. Then nothing is written.
int scatter(const indexed_access& access, const indexed_tensors& tensors, index_rule rule, VELTScatterMode mode,
            size_t threads = 1);

}  // namespace velt
