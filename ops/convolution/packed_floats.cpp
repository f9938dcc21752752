/*
 * Provides the elements of a view as contiguous fp32 values, optionally rounded to a lower
 * precision. Packed fp32 data that needs no rounding is used in place and must outlive the object;
 * other data is converted into a buffer that the object owns.
 */
#include "ops/convolution/packed_floats.h"

#include "kernels/conversion/conversion.h"
#include "ops/data_movement/arrange.h"

#include <algorithm>
#include <array>

namespace velt {

packed_floats::packed_floats(const view& from, VELTDataType precision, bool single_thread)
    : data_(static_cast<float*>(from.data)) {
  if (precision == from.data_type) precision = 0;
  if (from.data_type == VELTDataTypeFloat32 && is_packed(from) && !precision) return;
  const size_t n = element_count(from);
  copy_.reset(new float[n]);
  data_ = copy_.get();
  view to = from;
  // Row-major strides, from the last dimension: sizes of 2, 3 and 4 give 12, 4 and 1.
  for (size_t k = to.rank, stride = 1; k-- > 0; stride *= to.size[k]) to.stride[k] = static_cast<ptrdiff_t>(stride);
  const auto plan = plan_copy(to, from);
  run_copy(*plan, single_thread, data_, VELTDataTypeFloat32, from.data, from.data_type);
  std::array<uint16_t, 512> rounded;
  // Converting to `precision` and back rounds the values in place. 1000 elements take two parts,
  // of 512 and 488.
  for (size_t i = 0; precision && i < n; i += rounded.size()) {
    const size_t part = std::min(rounded.size(), n - i);
    convert_elements(part, VELTDataTypeFloat32, data_ + i, precision, rounded.data());
    convert_elements(part, precision, rounded.data(), VELTDataTypeFloat32, data_ + i);
  }
}

}  // namespace velt
