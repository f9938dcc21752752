// What a context keeps beside its block, whose size its callers know: memory that follows what runs ask for.
#pragma once

#include "foundation/small_vector.h"
#include "graph/runtime/context.h"
#include "graph/runtime/help_choice.h"

#include <array>
#include <atomic>
#include <memory>
#include <utility>
#include <vector>

namespace velt {

// What an operation has planned, for which sizes. See `SizedPlan`.
struct KeptPlan {
  static constexpr uint64_t for_any_sizes = ~uint64_t{0};     // of others: those of the operation never change
  std::unique_ptr<std::byte[]> plan;
  uint64_t sizes = 0;
};

// What no run can change about the shapes of an operation.
struct OpShapes {
  bool has_dynamic_outputs = false;
  bool are_deduced = false;                    // or those of the operations that it runs
};

// A block for a tensor that has outgrown its place.
struct GrownBlock {
  uint64_t tensor;
  MemoryBlock block;
};

// A block for the outputs that a subgraph writes, or for one that has outgrown its place there.
struct OutputBlock {
  struct Purpose {
    enum : uint8_t { subgraph, tensor } kind;
    uint64_t index;
    bool is_called = false;                    // by a graph: users keep what they got
    friend bool operator==(const Purpose&, const Purpose&) = default;
  };
  Purpose purpose;
  MemoryBlock block;
};

// An allocator of outputs that another one has replaced. The caller may still read its blocks, and it gets them again
// when it comes back.
struct ReplacedAllocator {
  Allocator allocator;
  std::vector<MemoryBlock> outputs;            // by subgraph
  std::vector<OutputBlock> more_outputs;
};

// A workspace's block from an allocator that others have replaced.
struct SpareBlock {
  Allocator allocator;
  std::byte* address;
};

// Where an operand has been found. A later binding may have moved it.
struct FoundPlace {
  void* data;
  uint64_t binding;
};

// An operation as a single call, mostly of a kernel: the rounds of a loop repeat it while sizes and places stay.
struct ReadyCall {
  using function = void (*)(void* out, const void* const* in, size_t n);
  function run;
  std::array<void*, 4> data;                   // the output, then the inputs
  size_t n;
  uint64_t binding, sizes;                     // which it was made for
};

// Where several sizes may come, as from the branches of a conditional, the largest counts. With others, more is left of
// something else: whoever is told sizes hears of the largest that any of these choices leads to.
enum class SizeChoice { largest, first, second };
struct SizeChoices {
  static constexpr uint32_t most = 4;          // the last one stands for all behind it
  bool are_made = false;                       // else the largest sizes count
  uint32_t second = 0;                         // a bit for each choice
  uint32_t met = 0;
  bool are_measured = false;                   // numbers follow from sizes: these may shrink as others grow
  uint32_t ways() const { return 1u << std::min(met, most); }
  bool may_shrink() const { return met != 0 && are_measured; }
  SizeChoice next() {
    const bool is_second = second >> std::min(met++, most - 1) & 1;
    return !are_made ? SizeChoice::largest : is_second ? SizeChoice::second : SizeChoice::first;
  }
};

// How often some context got other weights or callees: sizes in those that run its functions may follow from them.
inline std::atomic<uint64_t> changed_contexts = 0;

// What a context keeps from run to run holds only for the sizes, places and callers that it was made for: a test runs
// every model in a used context, beside a new one.
struct ContextMemory {
  uint64_t binding = 1;                        // grows whenever something gets another place in memory
  std::vector<FoundPlace> places;              // by place in the operand lists
  uint64_t sizes = 1;                          // grows whenever a current size or stride changes
  bool values_told_sizes = false;              // set by deductions that have read what operations computed
  std::vector<bool> estimates;                 // by tensor, once there are any: whether the run may change its sizes
  SizeChoices* choices = nullptr;              // while somebody is told sizes
  bool may_not_run = false;                    // the function whose sizes are deduced: a branch calls it
  bool has_asked_for_too_much = false;         // the same function, for estimates that together exceed all memory
  std::vector<uint32_t> operand_counts;        // by tensor, once somebody has asked
  std::vector<KeptPlan> plans;                 // by operation; none in a brief context
  std::vector<ReadyCall> ready;                // by operation, in graphs that have blocks; some read its plan
  std::vector<HelpChoice> help;                // by function, for the current sizes
  std::vector<OpShapes> op_shapes;             // by operation, where some size is unknown
  std::vector<uint64_t> tensor_capacities;
  std::vector<uint64_t> awaited;               // tensors from around a part that is planned, which it writes itself
  std::vector<uint64_t> left_out;              // operations whose sizes are deduced, if they run as one with the next
  std::pair<const IR::SerializedFunction*, uint64_t> asked;      // for sizes last, after so many changed contexts
  bool elides_results = false;             // of operations that run as one, large ones: see `elide_results`
  std::vector<IR::SerializedTensor> own_tensors;       // of a graph without open sizes that is planned anew for that,
  std::vector<std::byte> own_shape_area;               // and so has none in the context's block
  bool is_called = false;                      // a graph has called what runs, not a user
  std::vector<OutputBlock> more_outputs;       // some wait while an input lies in them
  std::vector<GrownBlock> outgrown_tensors;
  std::vector<ReplacedAllocator> replaced_allocators;
  std::vector<SpareBlock> spare_workspaces;    // of allocators that also gave outputs, and so release nothing yet

  bool is_current(const ReadyCall& call) const {
    return call.binding == binding && (call.sizes == sizes || call.sizes == KeptPlan::for_any_sizes);
  }
};

// A context for one call, which lies where it is made. Only functions whose sizes are known run in it, and nobody
// provides memory for their outputs.
class BriefContext : public GraphInternal {
 public:
  explicit BriefContext(const GraphView& view);
  BriefContext(const BriefContext&) = delete;

 private:
  ContextMemory memory_;
  small_vector<uint64_t, 32> arrays_;
};

// Gives a variable another value, and puts back the one before, which takes no memory.
template <class T> struct Restored {
  T& variable;
  T before;
  Restored(T& variable, T value) : variable(variable), before(std::exchange(variable, std::move(value))) {}
  ~Restored() { variable = std::move(before); }
};

// After arguments, workspaces or tensors were given other memory.
inline void forget_places(GraphInternal& context) {
  ++context.memory->binding;
}

// After a size or stride has changed: what was planned for others is planned anew.
inline void forget_plans(GraphInternal& context) {
  ++context.memory->sizes;
  for (HelpChoice& choice : context.memory->help) choice = {};
}

}  // namespace velt
