// Constant values. They live in the storage of their program: a plain pointer is good as long as the program,
// Share() keeps the storage, mapped files included, for as long as the shared pointer lives.
#pragma once

#include <velt/qef/types.h>

#include <memory>
#include <utility>

namespace QEF {

class Storage;
class IRTensorValue;
class IRListValue;
class IRDictionaryValue;

// Elements below 8 bits: element e takes the bits from e * width on, lowest bit of the first byte first.
struct PackedView {
  const std::byte* data() const { return bytes; }
  size_t size() const { return elements; }

  const std::byte* bytes;
  size_t elements;
};

template <class T> inline constexpr bool is_packed = std::is_empty_v<T>;
template <class T> using DataView = std::conditional_t<is_packed<T>, PackedView, std::span<const T>>;

// Data that lies in a file beside the program. Equal places hold equal data.
struct IRExternal {
  std::string_view path;
  uint64_t offset, bytes;
  friend bool operator==(const IRExternal&, const IRExternal&) = default;
};

class IRValue {
 public:
  IRValue(const IRValue&) = delete;

  VELT_API std::shared_ptr<const IRValue> Share() const;
  const IRValueType& GetType() const { return *type_; }

  // As: throws runtime_error for a value of another kind. Try: null.
  VELT_API const IRTensorValue& AsTensor() const;
  VELT_API const IRTensorValue* TryAsTensor() const;
  VELT_API const IRListValue& AsList() const;
  VELT_API const IRListValue* TryAsList() const;
  VELT_API const IRListValue* TryAsTuple() const;
  VELT_API const IRDictionaryValue* TryAsDictionary() const;

  // The element of a tensor that has one, of exactly type T; throws runtime_error or gives null for others.
  template <class T> const T& GetScalar() const;
  template <class T> const T* TryGetScalar() const;

  // Where the data lies, when it lies in a file of its own.
  VELT_API const IRExternal* GetExternal() const;

  VELT_API std::string ToString() const;       // the literal

 protected:
  IRValue(Storage& storage, const IRValueType& type) : storage_(&storage), type_(&type) {}

 private:
  Storage* storage_;
  const IRValueType* type_;
};

class IRTensorValue : public IRValue {
 public:
  IRTensorValue(Storage& storage, const IRTensorValueType& type, const void* data, size_t count,
                const IRExternal* external = nullptr, bool filled = false)
      : IRValue(storage, type), data_(data), count_(count), external_(external), filled_(filled) {}

  IRDataType GetDataType() const { return static_cast<const IRTensorValueType&>(GetType()).GetDataType(); }
  size_t GetCount() const { return count_; }
  bool IsFilled() const { return filled_; }             // the program gives one value for all elements

  // All elements, outermost dimension first. Another T throws runtime_error, or gives nothing.
  template <class T> DataView<T> GetDataView() const {
    if (auto view = TryGetDataView<T>()) return *view;
    RefuseView(data_type_of<T>);
  }
  template <class T> std::optional<DataView<T>> TryGetDataView() const {
    if (GetDataType() != data_type_of<T>) return std::nullopt;
    using element = std::conditional_t<is_packed<T>, std::byte, T>;
    return DataView<T>{static_cast<const element*>(data_), count_};
  }

 private:
  friend class IRValue;
  [[noreturn]] VELT_API void RefuseView(IRDataType wanted) const;

  const void* data_;
  size_t count_;
  const IRExternal* external_;
  bool filled_;
};

// A list or a tuple.
class IRListValue : public IRValue {
 public:
  IRListValue(Storage& storage, const IRValueType& type, std::span<const IRValue* const> values)
      : IRValue(storage, type), values_(values) {}
  std::span<const IRValue* const> GetValues() const { return values_; }

 private:
  std::span<const IRValue* const> values_;
};

class IRDictionaryValue : public IRValue {
 public:
  using Entry = std::pair<const IRValue*, const IRValue*>;      // key and value
  IRDictionaryValue(Storage& storage, const IRValueType& type, std::span<const Entry> entries)
      : IRValue(storage, type), entries_(entries) {}
  std::span<const Entry> GetValues() const { return entries_; } // in text order

 private:
  std::span<const Entry> entries_;
};

template <class T> const T* IRValue::TryGetScalar() const {
  static_assert(!is_packed<T>);
  const IRTensorValue* tensor = TryAsTensor();
  if (!tensor || tensor->GetCount() != 1) return nullptr;
  const auto view = tensor->TryGetDataView<T>();
  return view ? view->data() : nullptr;
}

template <class T> const T& IRValue::GetScalar() const {
  if (const T* scalar = TryGetScalar<T>()) return *scalar;
  throw std::runtime_error("the value is no scalar of this type");
}

}  // namespace QEF
