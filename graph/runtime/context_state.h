// Data of a context that grows as needed: caches, and memory that was allocated during executions. It isn't in the
// context's own block, because callers know the size of that block.
#pragma once

#include "foundation/small_vector.h"
#include "graph/runtime/context.h"
#include "graph/runtime/helper_choice.h"

#include <array>
#include <atomic>
#include <memory>
#include <span>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

namespace velt {

// The plan that an operation has made for its current shapes, in untyped memory. It tells how to iterate over the
// operands. `CachedPlan` gives access to it.
struct PlanCacheEntry {
  // Value of `shape_version` for a plan that is valid for all sizes that can occur.
  static constexpr uint64_t any_shape_version = ~uint64_t{0};
  std::unique_ptr<std::byte[]> plan;
  uint64_t shape_version = 0;
};

// Properties of an operation that are the same in all executions.
struct OpShapeTraits {
  bool has_dynamic_outputs = false;
  bool needs_shape_deduction = false;          // whether shapes of the operation, or of operations that it executes,
                                               // are deduced at run time
};

// A separate block of memory for a tensor that has outgrown its planned memory.
struct TensorBlock {
  uint64_t tensor;
  MemoryBlock block;
};

// A block of memory for outputs: for all outputs that a subgraph writes, or for a single output that has outgrown its
// part of such a block.
struct OutputBlock {
  struct Purpose {
    enum : uint8_t { subgraph, tensor } kind;
    uint64_t index;
    // Calls from a graph use other blocks than calls from the user, who may still read the outputs of earlier calls.
    bool called_by_graph = false;
    friend bool operator==(const Purpose&, const Purpose&) = default;
  };
  Purpose purpose;
  MemoryBlock block;
};

// An output allocator that the caller has replaced by another one. Its blocks are kept, because the caller may still
// read them. They are used again if the caller sets the same allocator again.
struct ReplacedAllocator {
  Allocator allocator;
  std::vector<MemoryBlock> subgraph_outputs;   // one block for each subgraph
  std::vector<OutputBlock> extra_output_blocks;
};

// A workspace block of an allocator that the caller has replaced. It is used again if the caller sets the same
// allocator again.
struct SpareBlock {
  Allocator allocator;
  std::byte* address;
};

// The cached address of an operand. Valid as long as `address_version` equals that of the `ContextState`.
struct CachedAddress {
  void* data;
  uint64_t address_version;
};

// A function call, usually of a kernel, that does the same as executing an operation again. The iterations of a loop
// only make this call as long as shapes and addresses don't change.
struct CachedCall {
  using function = void (*)(void* out, const void* const* in, size_t n);
  function run;
  std::array<void*, 4> operand_data;           // address of the output, then those of the inputs
  size_t n;
  uint64_t address_version, shape_version;     // versions of the `ContextState` when the call was cached

  void repeat() const { run(operand_data[0], &operand_data[1], n); }
};

// The last call of a function by a graph: its arguments, and the `address_version` of the caller and of the function.
// As long as the arguments and the caller's version stay the same, so do all addresses in the function.
struct LastGraphCall {
  std::vector<velt_graph_argument_t> arguments;
  uint64_t caller_version = 0, function_version = 0;
};

// Which size shape deduction assumes if a dimension can have several sizes, for example because the branches of a
// conditional return different ones. By default, this is the largest size.
//
// But some results grow when other tensors shrink. So to find upper bounds for a caller, shapes are also deduced with
// combinations of the first and second possible sizes.
enum class AssumedSize { largest, first, second };
struct SizeAssumptions {
  static constexpr uint32_t max_independent_assumptions = 4;  // all later ones use bit 3 of `combination`
  bool uses_combination = false;          // if false, all assumptions take the largest size
  // If bit k is set, shape deduction uses the second possible size for assumption k, otherwise the first.
  uint32_t combination = 0;
  uint32_t assumption_count = 0;
  // Whether operations compute values from sizes that may still change. Only then can a result grow when another size
  // shrinks.
  bool affect_computed_values = false;
  uint32_t combination_count() const { return 1u << std::min(assumption_count, max_independent_assumptions); }
  bool can_enlarge_results() const { return assumption_count != 0 && affect_computed_values; }
  AssumedSize choose_next_assumed_size() {
    const uint32_t bit = std::min(assumption_count, max_independent_assumptions - 1);
    ++assumption_count;
    if (!uses_combination) return AssumedSize::largest;
    const bool takes_second_size = combination >> bit & 1;
    return takes_second_size ? AssumedSize::second : AssumedSize::first;
  }
};

// Lists of nested scopes, one after another in a vector. It keeps its memory, so repeated scopes allocate nothing.
struct NestedLists {
  std::vector<uint64_t> elements;
  size_t innermost_begin = 0;            // where the list of the innermost scope begins
  std::span<const uint64_t> innermost_list() const { return std::span(elements).subspan(innermost_begin); }
};

// Gives a scope an empty list, and restores that of the enclosing scope at the end.
class ScopedList {
 public:
  explicit ScopedList(NestedLists& lists)
      : lists_(lists), previous_begin_(std::exchange(lists.innermost_begin, lists.elements.size())) {}
  ScopedList(const ScopedList&) = delete;
  ~ScopedList() {
    lists_.elements.resize(lists_.innermost_begin);
    lists_.innermost_begin = previous_begin_;
  }

 private:
  NestedLists& lists_;
  size_t previous_begin_;
};

// Counts how often any context has got new weights or replaced functions. This may change the output sizes of its
// functions, which other contexts may call.
inline std::atomic<uint64_t> context_change_count = 0;

// The caches in this struct are only valid for the shapes, addresses and callers that they were made for. A test
// executes each model in a used context and in a new one, and compares the results.
struct ContextState {
  // A number for the current addresses of all tensors. When an address changes, it becomes a new number. When a graph
  // has called a function, the caller gets back its own.
  uint64_t address_version = 1;
  uint64_t newest_address_version = 1;
  std::vector<LastGraphCall> last_graph_calls; // for each function, as far as graphs have called them
  std::vector<CachedAddress> address_cache;    // for each operand of each operation, in the order of the graph's
                                               // operand lists
  uint64_t shape_version = 1;                  // incremented when any current size or stride changes
  // The last function whose sizes the user has set, if all its shapes were known then, and `shape_version` at that time.
  // Null after a change of settings that could lead to another memory plan for the same sizes.
  std::pair<const IR::SerializedFunction*, uint64_t> last_final_shapes;
  bool shapes_depend_on_values = false;        // set if shapes depend on elements that operations have computed
  // For each tensor, whether its sizes or values are estimates that the execution may change. Empty if there are none.
  std::vector<bool> estimated_tensors;
  // Null, unless upper bounds of output sizes are being computed for a caller.
  SizeAssumptions* size_assumptions = nullptr;
  // Set while shapes are deduced for operations that may never be executed, such as those of a function that a branch
  // calls.
  bool may_be_skipped = false;
  // Set if the estimated sizes of all tensors of a function together exceed the physical memory.
  bool estimates_exceed_memory = false;
  std::vector<uint32_t> tensor_use_counts;     // result of `count_tensor_uses`; empty until needed
  std::vector<PlanCacheEntry> plan_cache;      // for each operation; empty in a temporary context
  // All functions of the graph. Empty in a temporary context, and if the graph has only one function.
  std::unordered_map<std::string_view, const IR::SerializedFunction*> functions_by_name;
  // For each operation that calls a function of the graph, this function. Empty in a temporary context, and if the graph
  // has only one function.
  std::vector<const IR::SerializedFunction*> called_functions;
  // For each operation, a function call that does the same as executing the operation again. Only used in graphs with
  // branches or loops. The operand data of a call may be in the operation's cached plan.
  std::vector<CachedCall> call_cache;
  struct ChoiceForShapes { HelperThreadChoice choice; uint64_t shape_version = 0; };
  std::vector<ChoiceForShapes> helper_thread_choices;     // for each function; see `get_helper_thread_choice`
  std::vector<OpShapeTraits> op_shape_traits;  // for each operation, if the graph has dynamic sizes
  std::vector<uint64_t> tensor_capacities;
  // Indices of tensors that the subgraph being planned writes, but that belong to an enclosing subgraph. Their values
  // aren't known yet.
  NestedLists tensors_without_values;
  // Indices of operations whose results need no memory, because the operation will be fused with the next one. If the
  // operations aren't fused after all, the sizes of these results are marked as unknown.
  NestedLists elided_operations;
  // the last function whose sizes were queried, and `context_change_count` at that time
  std::pair<const IR::SerializedFunction*, uint64_t> last_size_query;
  bool elides_results = false;             // whether fusion saves the memory of large results: see `can_elide_results`
  // Storage for `writable_tensors` and `writable_shape_area` if the graph has only static sizes, but its memory is
  // planned again because fusion saves some of it. With dynamic sizes, the storage is in the context's block instead.
  std::vector<IR::SerializedTensor> tensor_storage;
  std::vector<std::byte> shape_area_storage;
  bool has_replaced_functions = false;         // whether `function_contexts` may contain other contexts
  bool has_output_blocks = false;              // whether the library has ever allocated outputs for the caller
  bool called_by_graph = false;                // whether the current function was called by a graph, not by the user
  // Output blocks that aren't in `subgraph_outputs`. Some can't be used at present, because they contain an input that
  // the caller has passed.
  std::vector<OutputBlock> extra_output_blocks;
  std::vector<TensorBlock> tensor_blocks;
  // Workspaces that called functions share. Functions at the same depth of a call tree never run at the same time, so
  // there is one block for each depth. The first one is for the functions that the outermost function calls.
  std::vector<MemoryBlock> callee_workspaces;
  std::vector<ReplacedAllocator> replaced_allocators;
  // Workspace blocks of replaced allocators. These allocators can't be released yet, because they have also allocated
  // outputs.
  std::vector<SpareBlock> spare_workspaces;

  // Returns the choice for a function. It starts anew if a shape has changed since the last call.
  HelperThreadChoice& get_helper_thread_choice(const IR::SerializedFunction& function) {
    ChoiceForShapes& entry = helper_thread_choices[function.index];
    if (entry.shape_version != shape_version) entry = {.choice = {}, .shape_version = shape_version};
    return entry.choice;
  }
  bool is_current(const CachedCall& call) const {
    return call.address_version == address_version &&
           (call.shape_version == shape_version || call.shape_version == PlanCacheEntry::any_shape_version);
  }
};

// A context for a single call, usually on the stack. It can only execute functions with static shapes, and doesn't
// allocate their outputs.
class TemporaryContext : public GraphInternal {
 public:
  explicit TemporaryContext(const GraphView& graph);
  TemporaryContext(const TemporaryContext&) = delete;

 private:
  ContextState state_;
  small_vector<uint64_t, 32> arrays_;
};

// Sets a variable to a value, and restores the previous value at the end of the scope. Restoring allocates no memory,
// so it can't fail.
template <class T> struct ScopedAssignment {
  T& variable;
  T previous;
  ScopedAssignment(T& variable, T value) : variable(variable), previous(std::exchange(variable, std::move(value))) {}
  ~ScopedAssignment() { variable = std::move(previous); }
};

// Invalidates all cached addresses. Call this after the address of an argument, a workspace or a tensor has changed.
inline void invalidate_addresses(GraphInternal& context) {
  context.state->address_version = ++context.state->newest_address_version;
}

// Makes all operations plan again. Call this after a current size or stride has changed.
inline void invalidate_plans(GraphInternal& context) { ++context.state->shape_version; }

}  // namespace velt
