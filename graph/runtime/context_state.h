// The part of a context that grows as needed: caches, and memory that was allocated during executions. It is separate
// from the context's block, whose size callers know.
#pragma once

#include "foundation/small_vector.h"
#include "graph/runtime/context.h"
#include "graph/runtime/helper_choice.h"

#include <array>
#include <atomic>
#include <memory>
#include <utility>
#include <vector>

namespace velt {

// The plan that an operation made for the current shapes. See `CachedPlan`.
struct PlanCacheEntry {
  static constexpr uint64_t for_any_sizes = ~uint64_t{0};     // valid for all sizes that the operation can have
  std::unique_ptr<std::byte[]> plan;
  uint64_t shape_version = 0;
};

// Properties of an operation's shapes that no execution can change.
struct OpShapeTraits {
  bool has_dynamic_outputs = false;
  bool needs_deduction = false;                // or operations that it executes need deduction
};

// Memory of a tensor that has become larger than its planned memory.
struct TensorBlock {
  uint64_t tensor;
  MemoryBlock block;
};

// Memory of the outputs that a subgraph writes, or of an output that has become larger than its part of that memory.
struct OutputBlock {
  struct Purpose {
    enum : uint8_t { subgraph, tensor } kind;
    uint64_t index;
    bool called_by_graph = false;              // Separate memory, because users still read the outputs of their own
                                               // calls.
    friend bool operator==(const Purpose&, const Purpose&) = default;
  };
  Purpose purpose;
  MemoryBlock block;
};

// An output allocator that was replaced by another one. The caller may still read its blocks, and they are used again
// if the caller sets the same allocator again.
struct ReplacedAllocator {
  Allocator allocator;
  std::vector<MemoryBlock> subgraph_outputs;   // for each subgraph
  std::vector<OutputBlock> extra_outputs;
};

// A workspace block of an allocator that was replaced.
struct SpareBlock {
  Allocator allocator;
  std::byte* address;
};

// The address of an operand. It is valid as long as `address_version` is that of the context.
struct CachedAddress {
  void* data;
  uint64_t address_version;
};

// A function call, usually of a kernel, that has the same effect as executing an operation again. Loops repeat it in
// their iterations as long as shapes and addresses don't change.
struct CachedCall {
  using function = void (*)(void* out, const void* const* in, size_t n);
  function run;
  std::array<void*, 4> data;                   // output, then inputs
  size_t n;
  uint64_t address_version, shape_version;     // of the context when the call was cached
};

// Which size shape deduction continues with if a dimension can have several sizes, such as those of the two branches of
// a conditional. By default, that is the largest size. But some results grow when other tensors shrink. So to find
// upper bounds for a caller, shapes are also deduced with other combinations of choices.
enum class SizeChoice { largest, first, second };
struct SizeChoices {
  static constexpr uint32_t max_choices = 4;   // all choices after the last one are made like the last one
  bool are_enumerated = false;                 // false: all choices take the largest size
  uint32_t second_mask = 0;                    // bit k: choice k takes its second size
  uint32_t choice_count = 0;
  bool determine_values = false;               // Whether operations compute values from uncertain sizes. Only then can
                                               // a result grow when another size shrinks.
  uint32_t combination_count() const { return 1u << std::min(choice_count, max_choices); }
  bool can_enlarge_results() const { return choice_count != 0 && determine_values; }
  SizeChoice next() {
    const bool is_second = second_mask >> std::min(choice_count++, max_choices - 1) & 1;
    return !are_enumerated ? SizeChoice::largest : is_second ? SizeChoice::second : SizeChoice::first;
  }
};

// Number of times that some context got other weights or called functions. Sizes in the contexts that execute its
// functions may depend on them.
inline std::atomic<uint64_t> context_change_count = 0;

// All caches are only valid for the shapes, addresses and callers that they were made for. A test executes each model
// in a used context and in a new one, and compares the results.
struct ContextState {
  uint64_t address_version = 1;                // incremented when the address of any tensor changes
  std::vector<CachedAddress> address_cache;    // indexed like the operand lists of the graph
  uint64_t shape_version = 1;                  // incremented when any current size or stride changes
  bool shapes_depend_on_values = false;        // set if shape deduction has read results of operations
  std::vector<bool> estimated_tensors;         // for each tensor, whether its sizes or values may still change in the
                                               // execution; empty if none may
  SizeChoices* size_choices = nullptr;         // set while upper bounds are computed for a caller
  bool may_not_run = false;                    // the function whose shapes are deduced is called in a branch
  bool estimates_exceed_memory = false;        // the estimated sizes of this function exceed all memory together
  std::vector<uint32_t> tensor_use_counts;     // for each tensor; empty until needed
  std::vector<PlanCacheEntry> plan_cache;      // for each operation; empty in a temporary context
  std::vector<CachedCall> call_cache;          // for each operation, in graphs with branches or loops; calls may use
                                               // the operation's plan
  std::vector<HelperChoice> helper_choices;    // for each function, for the current shapes
  std::vector<OpShapeTraits> op_shape_traits;  // for each operation, if the graph has dynamic sizes
  std::vector<uint64_t> tensor_capacities;
  std::vector<uint64_t> unwritten_tensors;     // Tensors outside of the subgraph that is being planned, but written by
                                               // it: their values aren't known yet.
  std::vector<uint64_t> elided_operations;     // Operations whose results are elided if they are fused with the next
                                               // operation. Otherwise, their sizes become unknown again.
  // the last function whose sizes were queried, and `context_change_count` at that time
  std::pair<const IR::SerializedFunction*, uint64_t> last_size_query;
  bool elides_results = false;             // whether fused operations elide large results: see `has_elided_results`
  // Storage for `writable_tensors` and `writable_shape_area` of a graph without dynamic sizes, which has none in the
  // context's block. Needed if its memory is planned again because of elided results.
  std::vector<IR::SerializedTensor> tensor_storage;
  std::vector<std::byte> shape_area_storage;
  bool called_by_graph = false;                // a graph calls the executed function, not a user
  std::vector<OutputBlock> extra_outputs;      // Some are unused as long as an input is in them.
  std::vector<TensorBlock> tensor_blocks;
  std::vector<ReplacedAllocator> replaced_allocators;
  std::vector<SpareBlock> spare_workspaces;    // Of allocators that can't be released yet, because they also allocated
                                               // outputs.

  bool is_current(const CachedCall& call) const {
    return call.address_version == address_version &&
           (call.shape_version == shape_version || call.shape_version == PlanCacheEntry::for_any_sizes);
  }
};

// A context for a single call, usually on the stack. It can only execute functions with static shapes, and doesn't
// allocate their outputs.
class TemporaryContext : public GraphInternal {
 public:
  explicit TemporaryContext(const GraphView& view);
  TemporaryContext(const TemporaryContext&) = delete;

 private:
  ContextState state_;
  small_vector<uint64_t, 32> arrays_;
};

// Sets a variable to a value, and restores the previous value at the end of the scope. That allocates no memory.
template <class T> struct ScopedAssignment {
  T& variable;
  T previous;
  ScopedAssignment(T& variable, T value) : variable(variable), previous(std::exchange(variable, std::move(value))) {}
  ~ScopedAssignment() { variable = std::move(previous); }
};

// Call this after the address of an argument, a workspace or a tensor has changed.
inline void invalidate_addresses(GraphInternal& context) {
  ++context.state->address_version;
}

// Call this after a current size or stride has changed: operations will plan again.
inline void invalidate_plans(GraphInternal& context) {
  ++context.state->shape_version;
  for (HelperChoice& choice : context.state->helper_choices) choice = {};
}

}  // namespace velt
