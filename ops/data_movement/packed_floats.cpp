#include "ops/data_movement/packed_floats.h"

#include "kernels/conversion/conversion.h"
#include "ops/data_movement/arrange.h"

#include <algorithm>
#include <array>

namespace velt {

packed_floats::packed_floats(const view& source, VELTDataType rounding_type, bool single_thread)
    : packed_view_(source) {
  if (rounding_type == source.data_type) rounding_type = 0;
  if (source.data_type == VELTDataTypeFloat32 && is_packed(source) && !rounding_type) return;
  const size_t value_count = element_count(source);
  packed_copy_.reset(new float[value_count]);
  packed_view_.data = packed_copy_.get();
  packed_view_.data_type = VELTDataTypeFloat32;
  for (size_t k = source.rank, stride = 1; k-- > 0; stride *= source.size[k])
    packed_view_.stride[k] = static_cast<ptrdiff_t>(stride);
  run_copy(*plan_copy(packed_view_, source), single_thread, packed_view_.data, packed_view_.data_type, source.data,
           source.data_type);
  std::array<uint16_t, 512> rounded_values;
  for (size_t i = 0; rounding_type && i < value_count; i += rounded_values.size()) {
    const size_t count = std::min(rounded_values.size(), value_count - i);
    convert_elements(count, VELTDataTypeFloat32, data() + i, rounding_type, rounded_values.data());
    convert_elements(count, rounding_type, rounded_values.data(), VELTDataTypeFloat32, data() + i);
  }
}

}  // namespace velt
