/*
 * Implements reference-counted values behind a C-style interface: strings, numbers, booleans,
 * bytes and dictionaries. A maker returns a value with one reference, which the caller gives up
 * with a release. Dictionaries hold a reference of their own to each entry, while lookups return
 * borrowed pointers without retaining them. Getters check the kind of the value and return null,
 * zero or false if it doesn't match. Only the reference count is atomic, so changes to a
 * dictionary need outside synchronization.
 */
#include "foundation/report_exception.h"

#include <velt/dictionary.h>

#include <atomic>
#include <cstddef>
#include <map>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

struct VELTValue {
  using bytes = std::vector<std::byte>;
  struct dictionary {
    // The transparent comparison lets `find` take a string view without building a temporary
    // string.
    std::map<std::string, VELTValue*, std::less<>> by_name;
    std::map<int64_t, VELTValue*> by_number;
  };

  std::variant<std::string, int64_t, bool, bytes, dictionary> content;
  // The initial reference belongs to whoever made the value.
  std::atomic<uint32_t> reference_count = 1;

  // Gives up the references taken by `add_entry`. Nested dictionaries are freed recursively if
  // this was their last reference.
  ~VELTValue() {
    const auto* entries = std::get_if<dictionary>(&content);
    if (!entries) return;
    for (const auto& [key, value] : entries->by_name) VELTValueRelease(value);
    for (const auto& [key, value] : entries->by_number) VELTValueRelease(value);
  }
};

namespace {

// Creates a value that holds T(arguments...). Returns null after logging an error if the allocation fails.
template <class T, class... Arguments> VELTValue* make_value(const Arguments&... arguments) try {
  return new VELTValue{T(arguments...)};
} catch (const std::exception& exception) { return velt::report_exception(exception); }

template <class T>
const T* try_get_content(const VELTValue* value) {
  return value ? std::get_if<T>(&value->content) : nullptr;
}

VELTValue::dictionary* try_get_entries(VELTValue* value) {
  return value ? std::get_if<VELTValue::dictionary>(&value->content) : nullptr;
}

// Adds an entry and retains the value. Changes nothing if the key exists, or if the allocation fails.
template <class Map, class Key> void add_entry(Map& map, const Key& key, VELTValue* value) try {
  // An existing key keeps its old value. Retaining only after a successful insertion leaves the
  // count unchanged if the key is a duplicate or the insertion throws.
  const bool is_added = map.try_emplace(key, value).second;
  if (is_added) VELTValueRetain(value);
} catch (const std::exception& exception) { velt::report_exception(exception); }

template <class Map, class Key> VELTValue* find_entry(const Map& map, const Key& key) {
  const auto found = map.find(key);
  return found == map.end() ? nullptr : found->second;
}

}  // namespace

VELTValue* VELTValueMakeString(const char* text) { return make_value<std::string>(text ? text : ""); }
VELTValue* VELTValueMakeNumber(int64_t number) { return make_value<int64_t>(number); }
VELTValue* VELTValueMakeBoolean(bool boolean) { return make_value<bool>(boolean); }
VELTValue* VELTValueMakeDictionary(void) { return make_value<VELTValue::dictionary>(); }
VELTValue* VELTValueMakeData(const void* data, size_t size) {
  const auto* begin = static_cast<const std::byte*>(data);
  // Copies the bytes, so the caller may free its buffer afterwards.
  return make_value<VELTValue::bytes>(begin, begin + size);
}

VELTValue* VELTValueRetain(VELTValue* value) {
  // Relaxed order is enough, because the caller already holds a reference that keeps the value
  // alive.
  if (value) value->reference_count.fetch_add(1, std::memory_order_relaxed);
  return value;
}
void VELTValueRelease(VELTValue* value) {
  // `fetch_sub` returns the count before the subtraction, so 1 means that this was the last
  // reference. The acquire-release order makes what other threads did before their releases
  // visible to the deleting thread.
  if (value && value->reference_count.fetch_sub(1, std::memory_order_acq_rel) == 1) delete value;
}

const char* VELTValueGetString(const VELTValue* value) {
  const auto* text = try_get_content<std::string>(value);
  // The pointer is only valid as long as the value exists.
  return text ? text->c_str() : nullptr;
}
int64_t VELTValueGetNumber(const VELTValue* value) {
  const auto* number = try_get_content<int64_t>(value);
  return number ? *number : 0;
}
bool VELTValueGetBoolean(const VELTValue* value) {
  const auto* boolean = try_get_content<bool>(value);
  return boolean && *boolean;
}
const void* VELTValueGetData(const VELTValue* value, size_t* size) {
  const auto* data = try_get_content<VELTValue::bytes>(value);
  // The size is also set to 0 when the value holds no data, so the caller never reads an
  // uninitialized size.
  if (size) *size = data ? data->size() : 0;
  return data ? data->data() : nullptr;
}

void VELTDictionaryAdd(VELTValue* dictionary, const char* key, VELTValue* value) {
  // Named and numbered entries are in separate maps, so the keys "1" and 1 can coexist.
  if (auto* entries = try_get_entries(dictionary); entries && key && value)
    add_entry(entries->by_name, key, value);
}
void VELTDictionaryAddNumbered(VELTValue* dictionary, int64_t key, VELTValue* value) {
  if (auto* entries = try_get_entries(dictionary); entries && value)
    add_entry(entries->by_number, key, value);
}
VELTValue* VELTDictionaryGet(const VELTValue* dictionary, const char* key) {
  const auto* entries = try_get_content<VELTValue::dictionary>(dictionary);
  return entries && key ? find_entry(entries->by_name, std::string_view(key)) : nullptr;
}
VELTValue* VELTDictionaryGetNumbered(const VELTValue* dictionary, int64_t key) {
  const auto* entries = try_get_content<VELTValue::dictionary>(dictionary);
  return entries ? find_entry(entries->by_number, key) : nullptr;
}
// Copies keys in ascending order, but returns the number of all numbered entries. With 5 entries
// and a capacity of 3, it copies the 3 smallest keys and returns 5. A capacity of 0 only asks for
// the count, and `keys` may then be null.
size_t VELTDictionaryGetNumbers(const VELTValue* dictionary, size_t capacity, int64_t* keys) {
  const auto* entries = try_get_content<VELTValue::dictionary>(dictionary);
  if (!entries) return 0;
  size_t copied_count = 0;
  for (const auto& [key, value] : entries->by_number) {
    if (copied_count == capacity) break;
    keys[copied_count] = key;
    ++copied_count;
  }
  return entries->by_number.size();
}
