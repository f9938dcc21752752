// How a scatter combines new elements with those that are there.
#pragma once

#include "kernels/arithmetic/arithmetic.h"
#include "ops/data_movement/indexed/indexed_copy.h"

#include <velt/tensors.h>

namespace velt {

// to[i] = to[i] OP from[i] for a run of elements of one type.
class element_updater {
 public:
  using function = void (*)(void* to, const void* from, size_t count);

  element_updater() = default;
  explicit element_updater(const arithmetic_kernel* kernel) : kernel_(kernel) {}
  explicit element_updater(function plain) : plain_(plain) {}

  explicit operator bool() const { return kernel_ || plain_; }
  const arithmetic_kernel* kernel() const { return kernel_; }          // or null
  void operator()(void* to, const void* from, size_t count) const {
    if (plain_) return plain_(to, from, count);
    const void* in[] = {to, from};
    kernel_->run[0](to, in, count);
  }

 private:
  const arithmetic_kernel* kernel_ = nullptr;
  function plain_ = nullptr;
};

// Empty for types and modes that cannot be combined, replacing among them. Integers of 8 and 16 bits wrap; no division
// traps: x / 0 is the type's largest value for x > 0, else its smallest.
element_updater get_vector_updater(VELTDataType type, VELTScatterMode mode);

// Does work(access, tensors), which adds the packed slices to those that are named. Where fp32 elements get very many
// on average, these come in parts, whose sums are joined in double precision; where fp16 or bf16 ones get more than a
// few, or one of at most 4 million very many, `work` adds to fp32 instead. Answers the first failure, which ends it.
int add_slices(const indexed_access& access, const indexed_tensors& tensors, const indexed_work& work);

// Scatters with any mode; threads share it as `share_indexed` says. Answers as `copy_indexed`, and -1, with nothing
// written, without an updater.
int scatter(const indexed_access& access, const indexed_tensors& tensors, index_rule rule, VELTScatterMode mode,
            size_t threads = 1);

}  // namespace velt
