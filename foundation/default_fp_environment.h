// Sets the floating-point environment that the library needs. A program may have chosen another rounding mode, or have
// unmasked floating-point exceptions, so that a division by zero would terminate it.
#pragma once

#include <immintrin.h>

namespace velt {

// Sets rounding to nearest and masks floating-point exceptions, for this thread and its helper threads, until the end
// of the scope. The approximations in the kernels need this rounding mode. Exceptions must be masked because kernels
// compute whole vector registers, and may divide by zero after the end of a tensor. Whether denormals are flushed to
// zero doesn't change. Each exported function that computes begins with such an object, which takes 3 to 5 ns.
class default_fp_environment {
 public:
  default_fp_environment() {
    if (must_restore_) _mm_setcsr((saved_mxcsr_ & ~unsigned{_MM_ROUND_MASK}) | _MM_MASK_MASK);
  }
  ~default_fp_environment() {
    if (must_restore_) _mm_setcsr(saved_mxcsr_);
  }
  default_fp_environment(const default_fp_environment&) = delete;

 private:
  const unsigned saved_mxcsr_ = _mm_getcsr();
  const bool must_restore_ = (saved_mxcsr_ & (_MM_ROUND_MASK | _MM_MASK_MASK)) != _MM_MASK_MASK;
};

}  // namespace velt
