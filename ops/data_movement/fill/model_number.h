// A number as the model gives it. Its type may change until it is written, with the tensor that it goes into.
#pragma once

#include "foundation/decimal.h"
#include "foundation/element.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <string>
#include <variant>

namespace velt::graph_compiler {

class model_number {
 public:
  model_number() : value_(int32_t{0}) {}
  model_number(float value) : value_(value) {}
  model_number(int32_t value) : value_(value) {}

  bool is_whole() const { return value_.index() == 1; }
  float as_float() const { return std::visit([](auto value) { return static_cast<float>(value); }, value_); }
  int32_t as_int32() const { return is_whole() ? std::get<1>(value_) : truncate_to_int32(std::get<0>(value_)); }

  // The types that the 4 bytes of a record hold: fp16, bf16, fp32, int32 and bool.
  static constexpr bool fits(VELTDataType type) {
    return is_floating(type) || type == VELTDataTypeInt32 || type == VELTDataTypeBoolean;
  }
  // An element of one of them, in the first bytes. fp16 gets the nearest number that it has: masks of -1e9 would become
  // infinite, and their products with 0 no numbers.
  uint32_t element(VELTDataType type) const {
    const float number = as_float(), most = 65504;
    switch (type) {
      case VELTDataTypeFloat16: return to_half(std::isinf(number) ? number : std::clamp(number, -most, most)).bits;
      case VELTDataTypeBFloat16: return to_bf16(number).bits;
      case VELTDataTypeFloat32: return std::bit_cast<uint32_t>(number);
      case VELTDataTypeBoolean: return number != 0;
      default: return static_cast<uint32_t>(as_int32());
    }
  }

  std::string to_string() const { return is_whole() ? std::to_string(as_int32()) : decimal(as_float()); }

 private:
  std::variant<float, int32_t> value_;
};

}  // namespace velt::graph_compiler
