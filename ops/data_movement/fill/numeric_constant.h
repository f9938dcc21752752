// A numeric constant of a model, such as the value of a `fill`. The constant is converted to the output's type when the
// graph is written, because compiler passes may change that type.
#pragma once

#include "foundation/decimal.h"
#include "foundation/element.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <string>
#include <variant>

namespace velt::graph_compiler {

class numeric_constant {
 public:
  numeric_constant() : value_(int32_t{0}) {}
  numeric_constant(float value) : value_(value) {}
  numeric_constant(int32_t value) : value_(value) {}

  bool is_integer() const { return std::holds_alternative<int32_t>(value_); }
  float as_float() const { return std::visit([](auto value) { return static_cast<float>(value); }, value_); }
  int32_t as_int32() const {
    return is_integer() ? std::get<int32_t>(value_) : truncate_to_int32(std::get<float>(value_));
  }

  // Whether `to_raw_bits` supports a type: fp16, bf16, fp32, int32 or bool.
  static constexpr bool is_supported_type(VELTDataType type) {
    return is_floating(type) || type == VELTDataTypeInt32 || type == VELTDataTypeBoolean;
  }
  // Converts the number to `type`, and returns the bits of the result in the lower bytes. Finite numbers that are too
  // large for fp16 become the largest fp16 value instead of infinity. Attention masks of -1e9 need this: infinity times
  // 0 would be NaN.
  uint32_t to_raw_bits(VELTDataType type) const {
    const float number = as_float();
    switch (type) {
      case VELTDataTypeFloat16: {
        constexpr float max_fp16 = 65504;
        return to_half(std::isinf(number) ? number : std::clamp(number, -max_fp16, max_fp16)).bits;
      }
      case VELTDataTypeBFloat16: return to_bf16(number).bits;
      case VELTDataTypeFloat32: return std::bit_cast<uint32_t>(number);
      case VELTDataTypeBoolean: return number != 0 ? 1 : 0;
      default: return static_cast<uint32_t>(as_int32());
    }
  }

  std::string to_string() const { return is_integer() ? std::to_string(as_int32()) : format_decimal(as_float()); }

 private:
  std::variant<float, int32_t> value_;
};

}  // namespace velt::graph_compiler
