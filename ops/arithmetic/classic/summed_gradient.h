// Computes gradients whose elements are sums over a batch or over a broadcast dimension. Sums of 16-bit types are
// computed in fp32, and rounded once. Sums with very many terms are accumulated in double precision.
#pragma once

#include "foundation/memory.h"
#include "foundation/precise_sums.h"
#include "foundation/view.h"

#include <optional>

namespace velt {

// Holds the sums that become the elements of a gradient, until all terms have been added.
class summed_gradient {
 public:
  summed_gradient(const view& gradient, const filter_parameters& parameters, bool is_precise);
  // Returns the sums as a contiguous fp32 tensor. The tensor has no data if memory is exhausted.
  const view& sums() const { return fp32_sums_; }

  void initialize_sums(bool accumulate);              // sets the sums to 0, or to the old gradient if `accumulate`
  void flush_sums() const {
    if (precise_sums_) precise_sums_->add_sums_to_totals();
  }
  void write_gradient() const;                   // converts the sums to the type of the gradient, and writes them there

 private:
  const view gradient_;
  view fp32_sums_;
  const size_t element_count_;
  const call_scratch scratch_;
  double* const double_totals_;                  // sums in double precision, or null
  std::optional<precise_sums> precise_sums_;
};

}  // namespace velt
