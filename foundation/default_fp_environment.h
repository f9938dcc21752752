// Programs choose how their arithmetic rounds, and may ask to be ended by a division by zero or an invalid operation.
#pragma once

#include <immintrin.h>

namespace velt {

// While one lives, this thread and those that help it round to the nearest, as functions are approximated, and nothing
// traps: kernels compute whole registers, and divide what lies behind the end of a tensor, too. Whether tiny numbers
// are zeros stays the program's choice. Each exported function that computes has one, which takes 3 to 5 ns.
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
