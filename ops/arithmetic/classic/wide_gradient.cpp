/*
 * Collects a gradient in gap-free fp32 memory and converts it once, at the end. The order is
 * begin, then adding terms to values(), then finish. begin writes through the data pointer of
 * values(), so it must not be called when that is null.
 */
#include "ops/arithmetic/classic/wide_gradient.h"

#include "ops/data_movement/copy_plan.h"

namespace velt {
namespace {

view packed_floats(view v) {
  size_t stride = 1;
  for (size_t k = 0; k < v.rank; stride *= v.size[k++]) v.stride[k] = static_cast<ptrdiff_t>(stride);
  v.data_type = VELTDataTypeFloat32;
  return v;
}

void copy(const view& to, const view& from) {
  axis axes[max_rank + 1];
  for (size_t k = 0; k < to.rank; ++k) axes[k] = {to.size[k], to.stride[k], from.stride[k]};
  run_copy(plan_copy({axes, to.rank}), true, to.data, to.data_type, from.data, from.data_type);
}

}  // namespace

wide_gradient::wide_gradient(const view& gradient, const filter_parameters& parameters, bool has_parts)
    : narrow_(gradient), wide_(packed_floats(gradient)), count_(element_count(gradient)),
      memory_(parameters, checked_element_count(gradient), sizeof(float) + (has_parts ? sizeof(double) : 0)),
      totals_(has_parts ? static_cast<double*>(memory_.data) : nullptr) {
  // The floats lie behind the doubles, where they are aligned as well. Testing `totals_` instead
  // of `has_parts` keeps the pointer null after a failed allocation.
  wide_.data = totals_ ? static_cast<void*>(totals_ + count_) : memory_.data;
}

void wide_gradient::begin(bool accumulate) {
  float* const sums = static_cast<float*>(wide_.data);
  if (accumulate) copy(wide_, narrow_);
  else std::fill_n(sums, count_, 0.0f);
  if (totals_) parts_.emplace(sums, count_, totals_);
}

void wide_gradient::finish() const {
  if (parts_) parts_->finish();
  copy(narrow_, wide_);
}

}  // namespace velt
