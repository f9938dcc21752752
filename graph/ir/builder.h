// What the compiler passes to the writer: functions, subgraphs, tensors and kernel calls, in the order of their
// records. A test can fill a builder by hand, and gets a graph that runs in ten lines.
#pragma once

#include "foundation/arena.h"
#include "foundation/heap_optional.h"
#include "foundation/small_vector.h"
#include "graph/ir/call_list.h"

#include <velt/types.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <type_traits>
#include <vector>

namespace velt::IR::gen {

struct Subgraph;

// Produces the bytes of a constant directly in the image. All sources of a builder have the same class.
class DataSource {
 public:
  virtual ~DataSource() = default;
  // Writes the data to the start of `destination`, and zeros to the rest. Returning false makes the compilation fail.
  virtual bool read_into(std::span<std::byte> destination) const = 0;
  // Equal sources must produce the same bytes and have the same hash.
  virtual uint64_t hash() const = 0;
  virtual bool equals(const DataSource& other) const = 0;
};

// A tensor of the image. `storage` determines which fields are used, and the fields determine the layout.
struct Tensor : arena_allocated {
  TensorId id{};                               // set when the image is written
  Storage storage = Storage::no_data;
  bool in_vxa_area = false;                    // a constant repacked for the VXA, stored in a separate area
  bool sd_available = false;                   // the elements are known when shapes are deduced
  bool has_dynamic_layout = false;             // the model gives the layout, with a dynamic size or stride
  VELTDataType data_type = 0;
  uint32_t alignment = 0;
  uint32_t version = 0;                        // 0, or the number of a mutable version
  Subgraph* owner = nullptr;                   // null if the tensor belongs to no subgraph
  size_list sizes;                             // outermost dimension first; negative if dynamic
  heap_optional<size_list> strides;                   // empty if packed
  void set_strides(const size_list& new_strides);  // call it after setting the sizes; packed strides aren't stored
  const Tensor* target = nullptr;              // of a view; or the base of a mutable version
  uint64_t data_offset = 0;                    // view: bytes into its target; constant: set when the image is written
  std::shared_ptr<const DataSource> data;
  heap_optional<std::string> name;
  heap_optional<std::vector<uint16_t>> interleave_factors;
  heap_optional<std::vector<uint64_t>> extra_words;   // stored after the shape: `streaming_advance_by`
  // The storage of a repacked constant, which states its size. The size of others follows from their shape.
  struct Stripes {
    uint32_t width = 0, alignment = 0, interleave = 0;
    uint64_t data_size = 0;
    bool operator==(const Stripes&) const = default;
  };
  heap_optional<Stripes> stripes;
};

Layout choose_layout(const Tensor& tensor);
// Returns the size of a constant in bytes, or nullopt if it doesn't fit into 64 bits.
std::optional<uint64_t> compute_data_size(const Tensor& tensor);

// The `OperandUse` of operands. Those that aren't listed are `in_use_throughout`.
class LayoutFlags {
 public:
  struct Entry { const Tensor* tensor; uint8_t use; };

  LayoutFlags() = default;
  LayoutFlags(std::initializer_list<Entry> entries) {
    for (const Entry& entry : entries) emplace(entry.tensor, entry.use);
  }
  uint8_t& operator[](const Tensor* tensor) { return find_or_insert(tensor, in_use_throughout)->use; }
  void emplace(const Tensor* tensor, uint8_t use) { find_or_insert(tensor, use); }  // keeps an existing entry
  uint8_t get(const Tensor* tensor) const {
    const Entry* found = std::ranges::lower_bound(entries_, tensor, std::less<>(), &Entry::tensor);
    return found != entries_.end() && found->tensor == tensor ? found->use : uint8_t{in_use_throughout};
  }

 private:
  Entry* find_or_insert(const Tensor* tensor, uint8_t use) {
    Entry* entry = std::ranges::lower_bound(entries_, tensor, std::less<>(), &Entry::tensor);
    return entry != entries_.end() && entry->tensor == tensor ? entry : entries_.insert(entry, Entry{tensor, use});
  }
  small_vector<Entry, 4> entries_;               // sorted by address
};

// One kernel call, as an op class describes it. `add_operation` packs it.
struct Operation {
  uint32_t kernel_id = 0;
  bool shape_pass = false;                     // set by `add_operation`
  small_vector<std::byte, 400> parameters;
  uint64_t parameter_alignment = 8;
  small_vector<Tensor*, 2> outputs;              // in the order that the kernel expects, like the inputs
  small_vector<Tensor*, 4> inputs;
  LayoutFlags layout_flags;
  uint64_t scratch_size = 0;
  uint64_t persistent_offset = none;
  std::string description, name;               // debug information

  // Copies a parameter record.
  template <class Record> void set_parameters(const Record& record) {
    static_assert(std::is_trivially_copyable_v<Record>);
    parameters.resize(sizeof record);
    std::memcpy(parameters.data(), &record, sizeof record);
    // Fails to compile if the record has padding, whose bytes would be undefined in the image. Declare it as a field.
    [[maybe_unused]] constexpr auto bytes = std::bit_cast<std::array<signed char, sizeof(Record)>>(Record{});
    parameter_alignment = alignof(Record);
  }
};

struct Subgraph : arena_allocated {
  Subgraph* parent = nullptr;
  std::vector<Subgraph*> children;
  uint32_t index = ~0u, last_nested = ~0u;
  bool is_control_flow_body = false;
  CallList operations;
};

struct Function {
  std::string name;
  uint64_t top_subgraph = 0, input_count = 0, output_count = 0;
  uint64_t persistent_size = 0, scratch_size = 0;
  bool dynamic_sizes = false, unbounded_sizes = false;
  uint64_t first_tensor = 0;
  std::set<uint32_t> attributes;
};

struct Argument { std::string name; Tensor* tensor; };
struct Hint { ShapeHint kind; const Tensor* tensor; std::vector<uint64_t> values; };

class Builder {
 public:
  bool compact = false;                        // align tensors less, for a smaller image
  int deduplication_mode = 1;                  // 0: off; 1: equal sources are stored once; 2: equal bytes, too
  bool separate_weights = false;
  bool needs_tensor_names = true;              // if false, only constants need names, for `on_deduplicated`

  std::vector<std::unique_ptr<Subgraph>> subgraphs;
  std::vector<std::unique_ptr<Tensor>> tensors;         // in the order of their records
  std::vector<Function> functions;
  std::vector<Argument> outputs, inputs;                // of all functions, one after the other
  std::vector<Hint> shape_hints;
  std::map<std::string, std::string> option_user_data, compiler_user_data;
  // Called with a message for each constant that isn't stored again. May be empty.
  std::function<void(const std::string&)> on_deduplicated;

  Subgraph* current_subgraph = nullptr;                 // to which `add_operation` appends

  Tensor* add_tensor(Tensor&& tensor) {
    tensors.push_back(std::make_unique<Tensor>(std::move(tensor)));
    return tensors.back().get();
  }
  // Appends an operation to the current subgraph. If all its outputs are `sd_available`, shape deduction runs it.
  void add_operation(Operation&& operation);
  void add_function_attribute(FunctionAttribute code) { functions.back().attributes.insert(uint32_t(code)); }
};

}  // namespace velt::IR::gen
