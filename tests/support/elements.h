// An array of fp32, fp16 or bf16 elements that are read and written as floats.
#pragma once

#include "foundation/element.h"

#include <bit>
#include <cstring>
#include <limits>
#include <vector>

namespace velt::test {

constexpr float inf = std::numeric_limits<float>::infinity(), nan = std::numeric_limits<float>::quiet_NaN();
inline constexpr VELTDataType floating_types[] = {VELTDataTypeFloat32, VELTDataTypeFloat16, VELTDataTypeBFloat16};

class elements {
 public:
  // `type` is an index of floating_types, which has the same order as the kernel tables.
  elements(size_t type, const std::vector<float>& values) : type_(type), data_(values.size() * size()) {
    for (size_t i = 0; i < values.size(); ++i) set(i, values[i]);
  }
  size_t size() const { return element_bytes(floating_types[type_]); }
  unsigned char* data(size_t i = 0) { return data_.data() + i * size(); }
  void set(size_t i, float x) {
    const uint32_t bits = type_ == 0 ? std::bit_cast<uint32_t>(x) : type_ == 1 ? to_half(x).bits : to_bf16(x).bits;
    std::memcpy(data(i), &bits, size());
  }
  float operator[](size_t i) const {
    uint32_t bits = 0;
    std::memcpy(&bits, &data_[i * size()], size());
    const auto low = static_cast<uint16_t>(bits);
    return type_ == 0 ? std::bit_cast<float>(bits) : type_ == 1 ? to_float(half{low}) : to_float(bf16{low});
  }
  bool operator==(const elements&) const = default;

 private:
  size_t type_;
  std::vector<unsigned char> data_;
};

// Whether two floats are equal, where 0 and -0 are different, and all NaNs are equal.
inline bool same_bits(float a, float b) {
  return (a != a && b != b) || std::bit_cast<uint32_t>(a) == std::bit_cast<uint32_t>(b);
}

}  // namespace velt::test
