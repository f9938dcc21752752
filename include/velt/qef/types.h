// Element types, and types of the values in a model. Type objects are immutable, and valid as long as the storage of
// their IRProgram (see IRProgram::GetStorage).
#pragma once

#include <velt/qef/shape.h>
#include <velt/types.h>

#include <optional>
#include <string>
#include <string_view>

namespace QEF {

// Type objects may contain codes that aren't listed here. These have no name, and no operator takes them.
enum class IRDataType : uint32_t {
  Bool = 2, String = 3, Fp16 = 4, Fp32 = 5, Bf16 = 7, Int8 = 9, Int16 = 10, Int32 = 11, Int64 = 12, Int4 = 13,
  UInt8 = 14, UInt16 = 15, UInt32 = 16, UInt64 = 17, UInt2 = 19, UInt4 = 20, UInt1 = 21, UInt3 = 22, UInt6 = 23,
};

struct IRDataTypeInfo {
  IRDataType type;
  std::string_view name;            // as written in models
  VELTDataType velt;                // the code in the C interface
  unsigned bits;                    // per element; 0 for strings
};

inline constexpr VELTDataType string_data_type = 2;

inline constexpr IRDataTypeInfo data_type_table[] = {
    {IRDataType::Bool, "bool", VELTDataTypeBoolean, 8},    {IRDataType::String, "string", string_data_type, 0},
    {IRDataType::Fp16, "fp16", VELTDataTypeFloat16, 16},   {IRDataType::Fp32, "fp32", VELTDataTypeFloat32, 32},
    {IRDataType::Bf16, "bf16", VELTDataTypeBFloat16, 16},  {IRDataType::Int8, "int8", VELTDataTypeInt8, 8},
    {IRDataType::Int16, "int16", VELTDataTypeInt16, 16},   {IRDataType::Int32, "int32", VELTDataTypeInt32, 32},
    {IRDataType::Int64, "int64", VELTDataTypeInt64, 64},   {IRDataType::Int4, "int4", VELTDataTypeInt4, 4},
    {IRDataType::UInt8, "uint8", VELTDataTypeUInt8, 8},    {IRDataType::UInt16, "uint16", VELTDataTypeUInt16, 16},
    {IRDataType::UInt32, "uint32", VELTDataTypeUInt32, 32}, {IRDataType::UInt64, "uint64", VELTDataTypeUInt64, 64},
    {IRDataType::UInt2, "uint2", VELTDataTypeUInt2, 2},    {IRDataType::UInt4, "uint4", VELTDataTypeUInt4, 4},
    {IRDataType::UInt1, "uint1", VELTDataTypeUInt1, 1},    {IRDataType::UInt3, "uint3", VELTDataTypeUInt3, 3},
    {IRDataType::UInt6, "uint6", VELTDataTypeUInt6, 6},
};

// Return the table entry of a type, or null for unknown codes and names.
constexpr const IRDataTypeInfo* FindDataType(IRDataType type) {
  for (const IRDataTypeInfo& row : data_type_table)
    if (row.type == type) return &row;
  return nullptr;
}
constexpr const IRDataTypeInfo* FindDataType(std::string_view name) {
  for (const IRDataTypeInfo& row : data_type_table)
    if (row.name == name) return &row;
  return nullptr;
}

// C++ types of tensor elements. Int4 to UInt6 hold no value: GetDataView<Int4>() returns a PackedView of all elements.
struct Fp16 {
  uint16_t bits;
  VELT_API float GetFloat() const;
};
struct Bf16 {
  uint16_t bits;
  VELT_API float GetFloat() const;
};
struct Int4 {};
struct UInt1 {};
struct UInt2 {};
struct UInt3 {};
struct UInt4 {};
struct UInt6 {};

template <class T> inline constexpr IRDataType data_type_of{};
template <> inline constexpr IRDataType data_type_of<bool> = IRDataType::Bool;
template <> inline constexpr IRDataType data_type_of<std::string> = IRDataType::String;
template <> inline constexpr IRDataType data_type_of<Fp16> = IRDataType::Fp16;
template <> inline constexpr IRDataType data_type_of<float> = IRDataType::Fp32;
template <> inline constexpr IRDataType data_type_of<Bf16> = IRDataType::Bf16;
template <> inline constexpr IRDataType data_type_of<int8_t> = IRDataType::Int8;
template <> inline constexpr IRDataType data_type_of<int16_t> = IRDataType::Int16;
template <> inline constexpr IRDataType data_type_of<int32_t> = IRDataType::Int32;
template <> inline constexpr IRDataType data_type_of<int64_t> = IRDataType::Int64;
template <> inline constexpr IRDataType data_type_of<uint8_t> = IRDataType::UInt8;
template <> inline constexpr IRDataType data_type_of<uint16_t> = IRDataType::UInt16;
template <> inline constexpr IRDataType data_type_of<uint32_t> = IRDataType::UInt32;
template <> inline constexpr IRDataType data_type_of<uint64_t> = IRDataType::UInt64;
template <> inline constexpr IRDataType data_type_of<Int4> = IRDataType::Int4;
template <> inline constexpr IRDataType data_type_of<UInt1> = IRDataType::UInt1;
template <> inline constexpr IRDataType data_type_of<UInt2> = IRDataType::UInt2;
template <> inline constexpr IRDataType data_type_of<UInt3> = IRDataType::UInt3;
template <> inline constexpr IRDataType data_type_of<UInt4> = IRDataType::UInt4;
template <> inline constexpr IRDataType data_type_of<UInt6> = IRDataType::UInt6;

class IRTensorValueType;
class IRListValueType;
class IRStateValueType;
class IRMemoryLayoutType;
class IRTensorBufferType;
class IRPixelBufferType;

class IRValueType {
 public:
  // Casts to derived classes. If the type is of another kind, As... throws std::runtime_error, and Try... returns null.
  VELT_API const IRTensorValueType& AsTensorType() const;
  const IRTensorValueType* TryAsTensorType() const;
  const IRListValueType* TryAsListType() const;
  const IRStateValueType* TryCastAsStateType() const;
  const IRMemoryLayoutType* TryCastAsMemoryLayoutType() const;

  // The types of tuples and dictionaries. They are always inferred: the text format has such values, but no syntax for
  // their types.
  VELT_API static const IRValueType& Tuple();
  VELT_API static const IRValueType& Dictionary();

  VELT_API std::string ToString() const;     // in the syntax of the text format

 protected:
  // Programs contain these numbers: new kinds come last.
  enum class Kind : uint8_t { tensor, list, state, buffer, pixels, tuple, dictionary };
  explicit constexpr IRValueType(Kind kind) : kind_(kind) {}
  // Protected, because a copy of this base class alone lacks the sizes. Write `const auto& type`, not `auto type`.
  IRValueType(const IRValueType&) = default;
  const Kind kind_;

  friend class IRValue;
  friend class IRMemoryLayoutType;
};

class IRTensorValueType : public IRValueType {
 public:
  IRTensorValueType(IRDataType type, const shape& sizes)
      : IRValueType(Kind::tensor), fixed_rank_(true), data_type_(type), shape_(sizes) {}
  // A tensor of any rank. GetShape() has one dimension of unknown size, which stands for all dimensions.
  explicit IRTensorValueType(IRDataType type)
      : IRValueType(Kind::tensor), fixed_rank_(false), data_type_(type), shape_{shape::unknown} {}

  IRDataType GetDataType() const { return data_type_; }
  bool HasFixedRank() const { return fixed_rank_; }
  size_t Rank() const { return shape_.rank; }
  std::span<const int64_t> GetDimensions() const { return shape_.sizes(); }   // negative: dynamic
  const shape& GetShape() const { return shape_; }

 private:
  bool fixed_rank_;
  IRDataType data_type_;
  shape shape_;
};

class IRListValueType : public IRValueType {
 public:
  IRListValueType(const IRTensorValueType& element, int64_t length)
      : IRValueType(Kind::list), element_(element), length_(length) {}

  const IRTensorValueType& GetElementType() const { return element_; }
  int64_t GetLength() const { return length_; }                               // negative: dynamic

 private:
  IRTensorValueType element_;
  int64_t length_;
};

class IRStateValueType : public IRValueType {
 public:
  // `wrapped` must stay valid as long as this object.
  explicit IRStateValueType(const IRValueType& wrapped) : IRValueType(Kind::state), wrapped_(&wrapped) {}

  const IRValueType& GetWrappedType() const { return *wrapped_; }             // a tensor or a tensor buffer

 private:
  const IRValueType* wrapped_;
};

// A stride, interleave factor or row alignment of a buffer: a constant, or dynamic.
class IRProperty {
 public:
  constexpr IRProperty(int64_t value = shape::unknown) : value_(value) {}
  std::optional<int64_t> TryAsConstant() const { return value_ < 0 ? std::nullopt : std::optional(value_); }

 private:
  int64_t value_;
};

class IRMemoryLayoutType : public IRValueType {
 public:
  const IRTensorBufferType* TryAsTensorBufferType() const;
  const IRPixelBufferType* TryAsPixelBufferType() const;

 protected:
  using IRValueType::IRValueType;
  IRMemoryLayoutType(const IRMemoryLayoutType&) = default;
};

class IRTensorBufferType : public IRMemoryLayoutType {
 public:
  struct Layout {
    std::array<IRProperty, shape::capacity> strides{}, interleave{};
    uint8_t stride_count = 0, interleave_count = 0;                           // 0: not given
    std::optional<IRProperty> row_alignment;
  };
  IRTensorBufferType(const IRTensorValueType& tensor, const Layout& layout)
      : IRMemoryLayoutType(Kind::buffer), tensor_(tensor), layout_(layout) {}

  const IRTensorValueType& GetTensorType() const { return tensor_; }
  std::span<const IRProperty> GetStrides() const { return {layout_.strides.data(), layout_.stride_count}; }
  std::span<const IRProperty> GetInterleaveFactors() const {
    return {layout_.interleave.data(), layout_.interleave_count};
  }
  const std::optional<IRProperty>& GetRowAlignment() const { return layout_.row_alignment; }

 private:
  IRTensorValueType tensor_;
  Layout layout_;
};

class IRPixelBufferType : public IRMemoryLayoutType {
 public:
  IRPixelBufferType(int64_t format, const shape& sizes)
      : IRMemoryLayoutType(Kind::pixels), format_(format), shape_(sizes) {}

  int64_t GetFormat() const { return format_; }
  IRDataType GetDataType() const { return format_ == 2 || format_ == 14 ? IRDataType::Fp16 : IRDataType::UInt8; }
  // Returns the size of the channel dimension, which comes after GetDimensions(), or 0 if there is none.
  int64_t GetChannels() const { return format_ == 12 || format_ == 14 ? 4 : 0; }
  std::span<const int64_t> GetDimensions() const { return shape_.sizes(); }

 private:
  int64_t format_;
  shape shape_;
};

inline const IRTensorValueType* IRValueType::TryAsTensorType() const {
  return kind_ == Kind::tensor ? static_cast<const IRTensorValueType*>(this) : nullptr;
}
inline const IRListValueType* IRValueType::TryAsListType() const {
  return kind_ == Kind::list ? static_cast<const IRListValueType*>(this) : nullptr;
}
inline const IRStateValueType* IRValueType::TryCastAsStateType() const {
  return kind_ == Kind::state ? static_cast<const IRStateValueType*>(this) : nullptr;
}
inline const IRMemoryLayoutType* IRValueType::TryCastAsMemoryLayoutType() const {
  return kind_ == Kind::buffer || kind_ == Kind::pixels ? static_cast<const IRMemoryLayoutType*>(this) : nullptr;
}
inline const IRTensorBufferType* IRMemoryLayoutType::TryAsTensorBufferType() const {
  return kind_ == Kind::buffer ? static_cast<const IRTensorBufferType*>(this) : nullptr;
}
inline const IRPixelBufferType* IRMemoryLayoutType::TryAsPixelBufferType() const {
  return kind_ == Kind::pixels ? static_cast<const IRPixelBufferType*>(this) : nullptr;
}

}  // namespace QEF
