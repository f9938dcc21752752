// The floating-point environment in which the library computes. Programs may choose another rounding mode, or have a
// division by zero or an invalid operation end them.
#pragma once

#include <immintrin.h>

namespace velt {

// As long as the object exists, this thread and its helper threads round to nearest, which the approximations of
// functions need, and floating-point exceptions don't trap: kernels compute whole registers, and so may divide by zero
// after the end of a tensor. Whether denormals are flushed to zero stays the program's choice. Each exported function
// that computes begins with such an object, which takes 3 to 5 ns.
class default_fp_environment {
 public:
  default_fp_environment() {
    if (is_other_) _mm_setcsr((before_ & ~unsigned{_MM_ROUND_MASK}) | _MM_MASK_MASK);
  }
  ~default_fp_environment() {
    if (is_other_) _mm_setcsr(before_);
  }
  default_fp_environment(const default_fp_environment&) = delete;

 private:
  const unsigned before_ = _mm_getcsr();
  const bool is_other_ = (before_ & (_MM_ROUND_MASK | _MM_MASK_MASK)) != _MM_MASK_MASK;
};

}  // namespace velt
