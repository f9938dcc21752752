// A graph before serialization: functions, subgraphs, tensors and kernel calls, in the order in which their records are
// written. The compiler fills a `Builder` and passes it to the writer. Tests can fill one by hand in a few lines.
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

// The data of a constant, which is written directly into the serialized graph. All data sources of a builder must have
// the same class, so that they can be compared.
class DataSource {
 public:
  virtual ~DataSource() = default;
  // Writes the data to the start of `destination`, and fills the rest with zeros. If this returns false, the
  // compilation fails.
  virtual bool read_into(std::span<std::byte> destination) const = 0;
  // Equal sources must have the same hash and produce the same bytes.
  virtual uint64_t hash() const = 0;
  virtual bool equals(const DataSource& other) const = 0;
};

// A tensor of the serialized graph. `storage` determines which fields are used. `choose_layout` derives the memory
// layout from the fields.
struct Tensor : arena_allocated {
  TensorId id{};                               // assigned when the graph is written
  Storage storage = Storage::no_data;
  // Whether this is a constant that was repacked for the VXA (a matrix accelerator), and is stored in a separate area.
  bool in_vxa_area = false;
  bool sd_available = false;                   // whether the elements are known to shape deduction
  bool has_dynamic_layout = false;             // whether the model specifies the layout, with a dynamic size or stride
  VELTDataType data_type = 0;
  uint32_t alignment = 0;
  uint32_t version = 0;                        // version number of a modified state, otherwise 0
  Subgraph* owner = nullptr;                   // null if the tensor belongs to no subgraph
  size_list sizes;                             // outermost dimension first; negative if dynamic
  heap_optional<size_list> strides;                   // empty if the tensor is contiguous
  // Call this after setting the sizes. Doesn't store the strides if the tensor is contiguous.
  void set_strides(const size_list& new_strides);
  const Tensor* target = nullptr;              // target of a view, or first version of a modified state
  // Offset of a view in its target, in bytes; offset of a constant, set when the graph is written.
  uint64_t data_offset = 0;
  std::shared_ptr<const DataSource> data;
  heap_optional<std::string> name;
  heap_optional<std::vector<uint16_t>> interleave_factors;
  heap_optional<std::vector<uint64_t>> extra_words;   // words that are written after the shape, for example the
                                                      // distance by which a streaming state advances
  // The memory layout and size of a repacked constant. The size of other constants follows from their shape.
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

// Stores when the memory of each operand of a kernel call is in use, as an `OperandUse`. Operands without an entry are
// `in_use_throughout`.
class OperandUses {
 public:
  struct Entry { const Tensor* tensor; uint8_t use; };

  OperandUses() = default;
  OperandUses(std::initializer_list<Entry> entries) {
    for (const Entry& entry : entries) emplace(entry.tensor, entry.use);
  }
  uint8_t& operator[](const Tensor* tensor) { return find_or_insert(tensor, in_use_throughout)->use; }
  // does nothing if the tensor has an entry already
  void emplace(const Tensor* tensor, uint8_t use) { find_or_insert(tensor, use); }
  uint8_t get(const Tensor* tensor) const {
    const Entry* entry = std::ranges::lower_bound(entries_, tensor, std::less<>(), &Entry::tensor);
    return entry != entries_.end() && entry->tensor == tensor ? entry->use : uint8_t{in_use_throughout};
  }

 private:
  Entry* find_or_insert(const Tensor* tensor, uint8_t use) {
    Entry* entry = std::ranges::lower_bound(entries_, tensor, std::less<>(), &Entry::tensor);
    if (entry != entries_.end() && entry->tensor == tensor) return entry;
    return entries_.insert(entry, {.tensor = tensor, .use = use});
  }
  small_vector<Entry, 4> entries_;               // sorted by the address of the tensor
};

// A kernel call. `generate_ir` of an operation fills it in, and `add_operation` adds it to the graph in packed form.
struct Operation {
  uint32_t kernel_id = 0;
  bool shape_pass = false;                     // whether shape deduction executes the operation; set by `add_operation`
  small_vector<std::byte, 400> parameters;
  uint64_t parameter_alignment = 8;
  small_vector<Tensor*, 2> outputs;              // outputs and inputs must be in the order that the kernel expects
  small_vector<Tensor*, 4> inputs;
  OperandUses layout_flags;
  uint64_t scratch_size = 0;
  uint64_t persistent_offset = none;
  std::string description, name;               // texts for the debug information

  // Copies the parameters of the kernel.
  template <class Params> void set_parameters(const Params& params) {
    static_assert(std::is_trivially_copyable_v<Params>);
    parameters.resize(sizeof params);
    std::memcpy(parameters.data(), &params, sizeof params);
    // Doesn't compile if the struct has padding bytes, because these would be undefined in the serialized graph.
    // Declare padding as a field.
    [[maybe_unused]] constexpr auto bytes_without_padding =
        std::bit_cast<std::array<signed char, sizeof(Params)>>(Params{});
    parameter_alignment = alignof(Params);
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
  bool minimize_size = false;                  // whether to align tensors less, for a smaller graph
  // Which constants are stored only once: 0: none, 1: those with equal sources, 2: also those with equal bytes.
  int deduplication_mode = 1;
  bool separate_weights = false;
  bool needs_tensor_names = true;              // Whether all tensors need names. Otherwise, only constants do, for the
                                               // messages of `on_deduplicated`.

  std::vector<std::unique_ptr<Subgraph>> subgraphs;
  std::vector<std::unique_ptr<Tensor>> tensors;         // in the order in which their records are written
  std::vector<Function> functions;
  std::vector<Argument> outputs, inputs;                // arguments of all functions, in the order of the functions
  std::vector<Hint> shape_hints;
  std::map<std::string, std::string> option_user_data, compiler_user_data;
  // Called with a message for each constant that shares the data of another one. May be empty.
  std::function<void(const std::string&)> on_deduplicated;

  Subgraph* current_subgraph = nullptr;                 // the subgraph to which `add_operation` appends

  Tensor* add_tensor(Tensor&& tensor) {
    tensors.push_back(std::make_unique<Tensor>(std::move(tensor)));
    return tensors.back().get();
  }
  // Appends an operation to the current subgraph. If all outputs are `sd_available`, shape deduction executes the
  // operation.
  void add_operation(Operation&& operation);
  void add_function_attribute(FunctionAttribute code) { functions.back().attributes.insert(uint32_t(code)); }
};

}  // namespace velt::IR::gen
