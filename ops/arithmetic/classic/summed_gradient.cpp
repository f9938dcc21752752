/*
 * Gathers the terms of a gradient in a packed fp32 tensor, and copies the result to the gradient's
 * own layout and type. Callers check that sums() has data, call initialize_sums, add their terms
 * to sums(), and call write_gradient last.
 */
#include "ops/arithmetic/classic/summed_gradient.h"

#include "ops/data_movement/copy_plan.h"

namespace velt {
namespace {

// Returns a contiguous fp32 view with the sizes of `v`, and with dimension 0 as the innermost one.
view packed_fp32_view(view v) {
  // Sizes 3, 4 and 2 get the strides 1, 3 and 12.
  size_t stride = 1;
  for (size_t k = 0; k < v.rank; ++k) {
    v.stride[k] = static_cast<ptrdiff_t>(stride);
    stride *= v.size[k];
  }
  v.data_type = VELTDataTypeFloat32;
  return v;
}

void copy_elements(const view& destination, const view& source) {
  copy_axis axes[max_rank + 1];
  for (size_t k = 0; k < destination.rank; ++k)
    axes[k] = {destination.size[k], destination.stride[k], source.stride[k]};
  constexpr size_t single_thread = 1;
  run_copy(plan_copy({axes, destination.rank}), single_thread, destination.data, destination.data_type, source.data,
           source.data_type);
}

}  // namespace

summed_gradient::summed_gradient(const view& gradient, const filter_parameters& parameters, bool is_precise)
    : gradient_(gradient), fp32_sums_(packed_fp32_view(gradient)), element_count_(element_count(gradient)),
      scratch_(parameters, checked_element_count(gradient), sizeof(float) + (is_precise ? sizeof(double) : 0)),
      double_totals_(is_precise ? static_cast<double*>(scratch_.data) : nullptr) {
  // The doubles come first, which keeps both arrays aligned: for 100 elements, the fp32 sums start
  // at byte 800. If the allocation failed, `double_totals_` is null too, and the sums get a null
  // pointer.
  fp32_sums_.data = double_totals_ ? static_cast<void*>(double_totals_ + element_count_) : scratch_.data;
}

void summed_gradient::initialize_sums(bool accumulate) {
  float* const sums = static_cast<float*>(fp32_sums_.data);
  if (accumulate) copy_elements(fp32_sums_, gradient_);
  else std::fill_n(sums, element_count_, 0.0f);
  if (double_totals_) precise_sums_.emplace(sums, element_count_, double_totals_);
}

void summed_gradient::write_gradient() const {
  if (precise_sums_) precise_sums_->store_totals();
  copy_elements(gradient_, fp32_sums_);
}

}  // namespace velt
