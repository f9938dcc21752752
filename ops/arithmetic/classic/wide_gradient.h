// Gradients whose elements are sums over a batch or a broadcast dimension. Those of 16-bit types are formed in fp32 and
// rounded once; those of very many terms come in parts.
#pragma once

#include "foundation/memory.h"
#include "foundation/precise_sums.h"
#include "foundation/view.h"

#include <optional>

namespace velt {

// Stands for a gradient until all its terms are there.
class wide_gradient {
 public:
  wide_gradient(const view& gradient, const filter_parameters& parameters, bool has_parts);
  const view& values() const { return wide_; }   // fp32, without gaps; no data without memory

  void begin(bool accumulate);                   // with 0, or with what the gradient holds
  void flush_sums() const {
    if (parts_) parts_->flush_sums();
  }
  void finish() const;                           // writes the gradient

 private:
  const view narrow_;
  view wide_;
  const size_t count_;
  const call_memory memory_;
  double* const totals_;                         // of the parts, or null
  std::optional<precise_sums> parts_;
};

}  // namespace velt
