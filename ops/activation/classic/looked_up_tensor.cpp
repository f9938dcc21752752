/*
 * Expands a batch of table indices into packed fp32 values, in memory that the object holds. The
 * constructor does all the work, and the accessors only hand out its results. Without data there
 * is nothing to convert, so they return the caller's null pointer and stride.
 */
#include "ops/activation/classic/looked_up_tensor.h"

#include "foundation/checked.h"
#include "foundation/element_access.h"
#include "foundation/layout.h"
#include "foundation/loop_nest.h"
#include "foundation/view.h"

#include <algorithm>

namespace velt {

looked_up_tensor::looked_up_tensor(const filter_parameters& parameters, const VELTNDArrayDescriptor& descriptor,
                                   const void* data, size_t batch_size, size_t batch_stride)
    : data_(data), batch_stride_(batch_stride) {
  values_.layout = descriptor.layout;
  values_.data_type = VELTDataTypeFloat32;
  std::copy_n(descriptor.size, std::size(descriptor.size), values_.size);
  if (!data) return;

  VELTNDArrayDescriptor indices = descriptor, floats = values_;
  ndarray_fill_default_strides(indices);
  ndarray_fill_default_strides(floats);
  indices.data = const_cast<void*>(data);
  view from, to;
  is_good_ = ndarray_to_canonical(indices, from) == 0 && ndarray_to_canonical(floats, to) == 0;
  if (!is_good_) return;
  // Replaces the caller's stride, since converted items lie back to back: sizes 5 and 3 give 15.
  batch_stride_ = element_count(to);
  memory_.emplace(parameters, checked_mul(batch_size, batch_stride_), sizeof(float));
  data_ = memory_->data;
  is_good_ = data_;
  if (!is_good_) return;
  loop_nest<2> nest;
  for (size_t k = 0; k < to.rank; ++k) nest.add(to.size[k], {from.stride[k], to.stride[k]});
  // The parameter still holds the caller's stride between indices, while the member already holds
  // the packed one.
  nest.add(batch_size, {static_cast<ptrdiff_t>(batch_stride), static_cast<ptrdiff_t>(batch_stride_)});
  for_each_run(nest, all_runs(nest), [&](const auto& offset, size_t) {
    static_cast<float*>(memory_->data)[offset[1]] = ndarray_get_float(indices, static_cast<size_t>(offset[0]));
  });
}

}  // namespace velt
