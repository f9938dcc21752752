// What the compiler hands to the writer: functions, subgraphs, tensors and kernel calls, in record order.
// A test can fill one by hand and get a runnable graph in ten lines.
#pragma once

#include "foundation/block_memory.h"
#include "foundation/rarely.h"
#include "foundation/short_list.h"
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

// The bytes of a constant, produced straight into the image. All sources in one builder are of one class.
class DataSource {
 public:
  virtual ~DataSource() = default;
  // Fills the destination: the first bytes of the data, then zeros. False fails the compilation.
  virtual bool read_into(std::span<std::byte> destination) const = 0;
  // Sources that compare equal produce the same bytes and have the same hash.
  virtual uint64_t hash() const = 0;
  virtual bool equals(const DataSource& other) const = 0;
};

// One tensor of the image. Which fields count follows from `storage`; the layout follows from the fields.
struct Tensor : in_block_memory {
  TensorId id{};                               // given when the image is written
  Storage storage = Storage::no_data;
  bool in_vxa_area = false;                    // constants repacked for the VXA lie in an area of their own
  bool sd_available = false;                   // shape deduction knows the values
  bool has_dynamic_layout = false;             // some size or stride of a given memory layout is dynamic
  VELTDataType data_type = 0;
  uint32_t alignment = 0;
  uint32_t version = 0;                        // mutable version: 1 or more
  Subgraph* owner = nullptr;                   // null: belongs to no subgraph
  size_list sizes;                             // outermost first; negative = dynamic
  rarely<size_list> strides;                   // none: packed
  void set_strides(const size_list& new_strides);  // when the sizes are set; keeps none that follow from them
  const Tensor* target = nullptr;              // view: what it looks into; mutable version: its base
  uint64_t data_offset = 0;                    // view: bytes into its target; constant: given when the image is written
  std::shared_ptr<const DataSource> data;
  rarely<std::string> name;
  rarely<std::vector<uint16_t>> interleave_factors;
  rarely<std::vector<uint64_t>> extra_words;   // `streaming_advance_by`
  // Repacked constants know their size; others have it from their shape.
  struct Stripes {
    uint32_t width = 0, alignment = 0, interleave = 0;
    uint64_t data_size = 0;
    bool operator==(const Stripes&) const = default;
  };
  rarely<Stripes> stripes;
};

Layout choose_layout(const Tensor& tensor);
// Bytes of a constant; nothing when the size does not fit.
std::optional<uint64_t> compute_data_size(const Tensor& tensor);

// How operands use their memory, as far as it differs from `in_use_throughout`.
class LayoutFlags {
 public:
  struct Entry { const Tensor* tensor; uint8_t use; };

  LayoutFlags() = default;
  LayoutFlags(std::initializer_list<Entry> entries) {
    for (const Entry& entry : entries) emplace(entry.tensor, entry.use);
  }
  uint8_t& operator[](const Tensor* tensor) { return find_or_insert(tensor, in_use_throughout)->use; }
  void emplace(const Tensor* tensor, uint8_t use) { find_or_insert(tensor, use); }  // unless it is there already
  uint8_t get(const Tensor* tensor) const {
    const Entry* found = std::ranges::lower_bound(entries_, tensor, std::less<>(), &Entry::tensor);
    return found != entries_.end() && found->tensor == tensor ? found->use : uint8_t{in_use_throughout};
  }

 private:
  Entry* find_or_insert(const Tensor* tensor, uint8_t use) {
    Entry* entry = std::ranges::lower_bound(entries_, tensor, std::less<>(), &Entry::tensor);
    return entry != entries_.end() && entry->tensor == tensor ? entry : entries_.insert(entry, Entry{tensor, use});
  }
  short_list<Entry, 4> entries_;               // by address
};

// One kernel call, as an op class describes it. It is packed as soon as it is added.
struct Operation {
  uint32_t kernel_id = 0;
  bool shape_pass = false;                     // set by `add_operation`
  short_list<std::byte, 400> parameters;
  uint64_t parameter_alignment = 8;
  short_list<Tensor*, 2> outputs;              // in kernel order, as the inputs
  short_list<Tensor*, 4> inputs;
  LayoutFlags layout_flags;
  uint64_t scratch_size = 0;
  uint64_t persistent_offset = none;
  std::string description, name;               // debug info

  // Stores a parameter record.
  template <class Record> void set_parameters(const Record& record) {
    static_assert(std::is_trivially_copyable_v<Record>);
    parameters.resize(sizeof record);
    std::memcpy(parameters.data(), &record, sizeof record);
    // Doesn't compile for a record with padding, which would store whatever lay there before: name it as reserved.
    [[maybe_unused]] constexpr auto bytes = std::bit_cast<std::array<signed char, sizeof(Record)>>(Record{});
    parameter_alignment = alignof(Record);
  }
};

struct Subgraph : in_block_memory {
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
  bool compact = false;                        // favour a small image over aligned data
  int deduplication_mode = 1;                  // 0 none, 1 equal sources, 2 equal bytes too
  bool separate_weights = false;
  bool needs_tensor_names = true;              // else only constants need one, for `inform`

  std::vector<std::unique_ptr<Subgraph>> subgraphs;
  std::vector<std::unique_ptr<Tensor>> tensors;         // record order
  std::vector<Function> functions;
  std::vector<Argument> outputs, inputs;                // function by function
  std::vector<Hint> shape_hints;
  std::map<std::string, std::string> option_user_data, compiler_user_data;
  // Told of every constant that was stored before; may be empty.
  std::function<void(const std::string&)> on_deduplicated;

  Subgraph* current_subgraph = nullptr;                 // where `add_operation` appends

  Tensor* add_tensor(Tensor&& tensor) {
    tensors.push_back(std::make_unique<Tensor>(std::move(tensor)));
    return tensors.back().get();
  }
  // An operation whose outputs are all known to shape deduction is left to it.
  void add_operation(Operation&& operation);
  void add_function_attribute(FunctionAttribute code) { functions.back().attributes.insert(uint32_t(code)); }
};

}  // namespace velt::IR::gen
