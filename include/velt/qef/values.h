// Constants of a model. Their IRProgram owns them: a plain pointer to a constant is valid as long as the IRProgram.
// Share() returns a shared_ptr that keeps the constant valid beyond that, including memory-mapped data files.
#pragma once

#include <velt/qef/types.h>

#include <memory>
#include <utility>

namespace QEF {

class Storage;
class IRTensorValue;
class IRListValue;
class IRDictionaryValue;

// Bit-packed elements below 8 bits. Element e begins at bit e * width, counted from the lowest bit of the first byte.
struct PackedView {
  const std::byte* data() const { return bytes; }
  size_t size() const { return elements; }

  const std::byte* bytes;
  size_t elements;
};

template <class T> inline constexpr bool is_packed = std::is_empty_v<T>;
template <class T> using DataView = std::conditional_t<is_packed<T>, PackedView, std::span<const T>>;

// The location of a constant in an external data file, in bytes. `path` is the directory of the .qef file with the name
// of the data file. Constants with equal locations have equal data.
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

  // Casts to derived classes. If the value is of another kind, As... throws std::runtime_error, Try... returns null.
  VELT_API const IRTensorValue& AsTensor() const;
  VELT_API const IRTensorValue* TryAsTensor() const;
  VELT_API const IRListValue& AsList() const;
  VELT_API const IRListValue* TryAsList() const;
  VELT_API const IRListValue* TryAsTuple() const;
  VELT_API const IRDictionaryValue* TryAsDictionary() const;

  // Return the element of a tensor with a single element of exactly type T. For any other value, GetScalar throws
  // std::runtime_error, and TryGetScalar returns null.
  template <class T> const T& GetScalar() const;
  template <class T> const T* TryGetScalar() const;

  // Returns the location of the constant in an external data file, or null if it isn't from such a file.
  VELT_API const IRExternal* GetExternal() const;

  VELT_API std::string ToString() const;       // in the syntax of the text format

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
  bool IsFilled() const { return filled_; }             // the model states one value for all elements

  // Return all elements in row-major order. If their type isn't T, GetDataView throws std::runtime_error, and
  // TryGetDataView returns nullopt.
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
