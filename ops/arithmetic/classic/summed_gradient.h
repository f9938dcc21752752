// Gradients whose elements are sums over a batch or a broadcast dimension. Sums of 16-bit types are computed in fp32,
// and rounded once. Sums with very many terms are accumulated in double precision.
#pragma once

#include "foundation/memory.h"
#include "foundation/precise_sums.h"
#include "foundation/view.h"

#include <optional>

namespace velt {

// Holds the sums of a gradient until all terms have been added.
class summed_gradient {
 public:
  summed_gradient(const view& gradient, const filter_parameters& parameters, bool is_precise);
  const view& values() const { return sums_; }   // packed fp32 sums; no data if memory is exhausted

  void begin(bool accumulate);                   // starts with 0, or with the old gradient
  void flush_sums() const {
    if (precise_sums_) precise_sums_->flush_sums();
  }
  void finish() const;                           // writes the gradient

 private:
  const view gradient_;
  view sums_;
  const size_t count_;
  const call_memory memory_;
  double* const totals_;                         // in double precision, or null
  std::optional<precise_sums> precise_sums_;
};

}  // namespace velt
