#include "ops/activation/classic/depalettized_tensor.h"

#include "foundation/checked.h"
#include "foundation/element_access.h"
#include "foundation/layout.h"
#include "foundation/loop_nest.h"
#include "foundation/view.h"

#include <algorithm>

namespace velt {

// Converts a batch of palette indices, which can have fewer than 8 bits, to the fp32 values that they stand for. The
// results are contiguous, in memory that the object owns. `descriptor_` describes an fp32 tensor of the same sizes,
// with strides of 0, which stand for contiguous elements.
depalettized_tensor::depalettized_tensor(const filter_parameters& parameters, const VELTNDArrayDescriptor& descriptor,
                                         const void* data, size_t batch_size, size_t batch_stride)
    : data_(data), batch_stride_(batch_stride) {
  descriptor_.layout = descriptor.layout;
  descriptor_.data_type = VELTDataTypeFloat32;
  std::copy_n(descriptor.size, std::size(descriptor.size), descriptor_.size);
  if (!data) return;                             // the caller only needs the descriptor

  VELTNDArrayDescriptor indices = descriptor;
  VELTNDArrayDescriptor fp32 = descriptor_;
  ndarray_fill_default_strides(indices);
  ndarray_fill_default_strides(fp32);
  indices.data = const_cast<void*>(data);
  view in, out;
  is_valid_ = ndarray_to_canonical(indices, in) == 0 && ndarray_to_canonical(fp32, out) == 0;
  if (!is_valid_) return;
  batch_stride_ = element_count(out);            // the items of the converted batch are contiguous
  memory_.emplace(parameters, checked_mul(batch_size, batch_stride_), sizeof(float));
  data_ = memory_->data;
  is_valid_ = data_;
  if (!is_valid_) return;

  loop_nest<2> nest;
  for (size_t k = 0; k < out.rank; ++k) nest.add_dimension(out.size[k], {in.stride[k], out.stride[k]});
  nest.add_dimension(batch_size, {static_cast<ptrdiff_t>(batch_stride), static_cast<ptrdiff_t>(batch_stride_)});
  auto* const values = static_cast<float*>(memory_->data);
  for_each_run(nest, all_runs(nest), [&](const auto& offset, size_t) {
    const auto [in_offset, out_offset] = offset;
    values[out_offset] = ndarray_get_float(indices, static_cast<size_t>(in_offset));
  });
}

}  // namespace velt
