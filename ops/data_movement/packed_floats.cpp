#include "ops/data_movement/packed_floats.h"

#include "kernels/conversion/conversion.h"
#include "ops/data_movement/arrange.h"

#include <algorithm>
#include <array>
#include <span>

namespace velt {

// Rounds fp32 values to `type`, which is fp16 or bf16, and converts them back to fp32.
static void round_to_type(std::span<float> values, VELTDataType type) {
  std::array<uint16_t, 512> rounded_values;
  while (!values.empty()) {
    const size_t count = std::min(rounded_values.size(), values.size());
    convert_elements(count, VELTDataTypeFloat32, values.data(), type, rounded_values.data());
    convert_elements(count, type, rounded_values.data(), VELTDataTypeFloat32, values.data());
    values = values.subspan(count);
  }
}

// Refers to the values of `source` if they are contiguous fp32 values already. Otherwise copies them, and rounds the
// copy to `rounding_type`, for results like those of an operation that reads this type.
packed_floats::packed_floats(const view& source, bool single_thread, VELTDataType rounding_type)
    : packed_view_(source) {
  const bool must_round = rounding_type != no_data_type && rounding_type != source.data_type;
  if (source.data_type == VELTDataTypeFloat32 && is_packed(source) && !must_round) return;
  const size_t value_count = element_count(source);
  packed_copy_ = allocate_floats(value_count);
  packed_view_.data = packed_copy_.get();
  packed_view_.data_type = VELTDataTypeFloat32;
  size_t stride = 1;
  for (size_t k = source.rank; k-- > 0;) {
    packed_view_.stride[k] = static_cast<ptrdiff_t>(stride);
    stride *= source.size[k];
  }
  // Both views have the same sizes, so there is a plan.
  run_copy(*plan_copy(packed_view_, source), thread_limit(single_thread), packed_view_.data, packed_view_.data_type,
           source.data, source.data_type);
  if (must_round) round_to_type({data(), value_count}, rounding_type);
}

}  // namespace velt
