// Gradients whose elements are sums over a batch or over a broadcast dimension. Sums of 16-bit types are computed in
// fp32, and rounded once. Sums with very many terms are accumulated in double precision.
#pragma once

#include "foundation/memory.h"
#include "foundation/precise_sums.h"
#include "foundation/view.h"

#include <optional>

namespace velt {

// The sums of a gradient, until all terms have been added.
class summed_gradient {
 public:
  summed_gradient(const view& gradient, const filter_parameters& parameters, bool is_precise);
  const view& values() const { return sums_; }   // packed fp32 sums; without data if memory is exhausted

  void initialize_sums(bool accumulate);         // starts from 0, or from the old gradient if `accumulate` is set
  void flush_sums() const {
    if (precise_sums_) precise_sums_->flush_sums();
  }
  void finish() const;                           // writes the sums to the gradient

 private:
  const view gradient_;
  view sums_;
  const size_t count_;
  const call_scratch memory_;
  double* const totals_;                         // sums in double precision, or null
  std::optional<precise_sums> precise_sums_;
};

}  // namespace velt
