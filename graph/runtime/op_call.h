// The arguments of executors (`OpCall`) and of shape functions (`ShapeCall`). Executors and shape functions return 0 on
// success. During an execution, any other result stops the graph. If the reason is useful to users, the functions log
// an error with `log_graph_message`.
#pragma once

#include "graph/runtime/context_state.h"
#include "graph/runtime/tensors.h"
#include "platform/parallel.h"

#include <cstddef>
#include <initializer_list>
#include <memory>
#include <optional>
#include <span>
#include <type_traits>
#include <vector>

namespace velt {

struct OpCall {
  const GraphInternal& context;
  const IR::SerializedOperationV3& op;
  std::span<std::byte> scratch;
  // The caches of the context, such as addresses for the iterations of a loop. Null if the tensors have no addresses
  // yet.
  ContextState* state = context.state;

  const IR::SerializedTensor& output(size_t i = 0) const { return get_op_tensor(context, op, i); }
  const IR::SerializedTensor& input(size_t i = 0) const { return get_op_tensor(context, op, op.output_count + i); }
  // Returns the data of an operand, as `get_tensor_data` does. Outputs come first. The address is cached for later
  // executions of the operation, for example in a loop.
  void* data(size_t operand_index) const {
    if (!state) return look_up_data(operand_index, nullptr);
    CachedAddress& entry = state->address_cache[op.operand_offset / sizeof(IR::TensorId) + operand_index];
    return entry.address_version == state->address_version ? entry.data : look_up_data(operand_index, &entry);
  }
  // Declares that run(data[0], &data[1], n) has the same effect as executing the operation again, and can't fail.
  // Further iterations of a loop then only make this call.
  void cache_call(CachedCall::function run, const std::array<void*, 4>& data, size_t n) const {
    if (!state || state->call_cache.empty()) return;
    // `store_cached_call` sets the versions.
    store_cached_call({.run = run, .operand_data = data, .n = n, .address_version = 0, .shape_version = 0});
  }
  size_t output_count() const { return op.output_count; }
  size_t input_count() const { return op.input_count; }
  template <class... T> int fail(uint32_t level, format_for<T...> format, T... values) const {
    return log_graph_message(context, level, format.to_text(values...).c_str(), &op), -1;
  }

 private:
  void* look_up_data(size_t operand_index, CachedAddress* cache_entry) const;
  void store_cached_call(CachedCall call) const;
};

template <class Record> const Record& op_params(const OpCall& call) { return op_params<Record>(call.context, call.op); }

// Executes a kernel by calling execute(call, output, input) with the first output and the first input. Both have data
// if they have elements. If the output has no elements, `execute` isn't called. Kernel tables contain this function as
// `KernelInfo::execute`.
template <auto execute> int execute_with_views(const OpCall& call) {
  const int64_t bytes = get_tensor_byte_size(call.context, call.output());
  if (bytes < 0) return -1;
  if (bytes == 0) return 0;
  const view output = make_tensor_view(call.context, call.output());
  const view input = make_tensor_view(call.context, call.input());
  const bool has_input_data = input.data || element_count(input) == 0;
  if (!output.data || !has_input_data) return -1;
  return execute(call, output, input);
}

// Set `views` to the first operands of an operation, outputs before inputs, with their current sizes.
// `load_operand_views` also sets the data pointers. Operations with dynamic sizes make their plans from these views.
// Return false if a size is unknown or data is missing. If the first output has no elements, there is nothing to
// compute, so no data is needed.
bool load_operand_shapes(const OpCall& call, std::span<view> views);
bool load_operand_views(const OpCall& call, std::span<view> views);
// Set the views to the first output and the inputs of an operation. If there are more views than operands, the
// remaining ones stay unchanged. Inputs without elements need no data.
bool load_operand_shapes(const OpCall& call, std::initializer_list<view*> operands);
bool load_operand_views(const OpCall& call, std::initializer_list<view*> operands);
// Only sets the data pointers of the views. Their shapes must have been loaded before.
bool load_operand_pointers(const OpCall& call, std::initializer_list<view*> operands);

// Whether the memory ranges of two operands overlap. False if one of them has no data.
bool may_overlap(const view& a, const view& b);

// Whether the sizes and strides of all operands are the same in all executions. The first size of the operands in
// `resizable_operands` may change.
bool has_static_shapes(const OpCall& call, std::span<const size_t> resizable_operands);

// The plan of an operation for its current, possibly dynamic sizes. A plan tells how to iterate over the operands. It
// must be trivially copyable and not contain addresses. It is cached in the context until a size changes, so from the
// second execution on, dynamic sizes cost no more than static ones. An operation must always use the same type `Plan`,
// since the cached memory is untyped and has the size of the first plan.
template <class Plan> class CachedPlan {
  static_assert(std::is_trivially_copyable_v<Plan> && alignof(Plan) <= alignof(std::max_align_t));

 public:
  // Uses the cached plan of an operation if it is valid. A plan tells how to iterate over the operands, and depends on
  // their sizes. `shape_version` is incremented whenever a size changes, so a plan is valid if it has the current
  // version, or if no size that matters can change (`any_shape_version`).
  //
  // Otherwise calls make_plan(plan), which returns whether it succeeded. The plan must be valid for any first size of
  // the operands in `resizable_operands`.
  template <class MakePlan>
  CachedPlan(const OpCall& call, MakePlan&& make_plan, std::span<const size_t> resizable_operands = {}) {
    ContextState* const state = call.context.state;
    const bool has_cache = !state->plan_cache.empty();       // a temporary context has none
    if (!has_cache) {
      Plan& plan = uncached_plan_.emplace();
      if (make_plan(plan)) plan_ = &plan;
      return;
    }
    PlanCacheEntry& entry = state->plan_cache[get_op_index(call.context, call.op)];
    const bool is_valid =
        entry.shape_version == state->shape_version || entry.shape_version == PlanCacheEntry::any_shape_version;
    if (!is_valid) {
      // Whether sizes can change is the same for all plans of an operation, so only check this for the first plan.
      const bool is_first_plan = !entry.plan;
      if (is_first_plan) entry.plan = std::make_unique<std::byte[]>(sizeof(Plan));
      Plan& plan = *new (entry.plan.get()) Plan{};
      if (!make_plan(plan)) return;
      const bool is_valid_for_all_sizes = is_first_plan && has_static_shapes(call, resizable_operands);
      entry.shape_version = is_valid_for_all_sizes ? PlanCacheEntry::any_shape_version : state->shape_version;
    }
    plan_ = reinterpret_cast<Plan*>(entry.plan.get());
  }
  CachedPlan(const CachedPlan&) = delete;
  explicit operator bool() const { return plan_; }
  // An executor may store addresses in the plan while it runs, but the next execution must not read them.
  Plan& operator*() const { return *plan_; }
  Plan* operator->() const { return plan_; }

 private:
  std::optional<Plan> uncached_plan_;            // used if the context has no cache
  Plan* plan_ = nullptr;
};

// Returns for each tensor how many operands refer to the tensor or to a view of it.
std::vector<uint32_t> count_tensor_uses(const GraphView& graph);

// Whether any operation uses the tensor or a view of it, apart from the `fused_op_count` operations from
// `first_fused_op` on.
bool is_used_by_other_operations(const GraphInternal& context, const IR::SerializedTensor& tensor,
                                 const IR::SerializedOperationV3& first_fused_op, size_t fused_op_count);

// Whether the `fused_op_count` operations from `first_fused_op` on can be fused without writing `result` to memory.
// This requires that `result` is in the workspace, and that exactly one operand of these operations, and no other
// operation, reads `result` or a view of it.
bool can_elide_result(const GraphInternal& context, const IR::SerializedTensor& result,
                      const IR::SerializedOperationV3& first_fused_op, size_t fused_op_count);

// Marks unknown elements. Shape deduction executes some operations, such as arithmetic on sizes. If a result depends on
// a size that is only known during the execution, all bytes of the element are set to this value. No valid size has
// such bytes.
inline constexpr uint8_t unknown_value_byte = 0x80;
inline constexpr auto unknown_int32 = static_cast<int32_t>(0x80808080);
inline int32_t encode_size(int64_t size) { return size < 0 ? unknown_int32 : static_cast<int32_t>(size); }
bool has_unknown_elements(const GraphInternal& context, const IR::SerializedTensor& tensor);
// Returns the memory of a tensor whose values are computed by shape deduction. Empty for other tensors.
std::span<uint8_t> get_shape_workspace_data(const GraphInternal& context, const IR::SerializedTensor& tensor);

// Reads the first elements of a tensor of integers or booleans, as many as `values` has. Returns false if the tensor
// has fewer elements, another type, or no data.
bool read_ints(const GraphInternal& context, const IR::SerializedTensor& tensor, std::span<int64_t> values);

// Who sets sizes. Only the user can change the sizes of a function's inputs, since the caller owns their memory.
enum class SetBy { operation, user };

// Writes the current sizes of a tensor. All code that changes sizes must use this class, because its destructor updates
// the strides and invalidates plans.
class SizeWriter {
 public:
  SizeWriter(GraphInternal& context, const IR::SerializedTensor& tensor, SetBy set_by = SetBy::operation);
  ~SizeWriter();
  SizeWriter(const SizeWriter&) = delete;
  size_t rank() const { return tensor_.rank; }
  int64_t operator[](size_t k) const { return current_sizes_[k]; }
  // Set the size of dimension k. A negative size means that the size is unknown. Return false if the dimension doesn't
  // exist or can't be changed.
  // - `set_if_dynamic` does nothing and returns true if the dimension is static.
  // - `set_size` also changes static dimensions.
  bool set_if_dynamic(size_t k, int64_t size) { return k < rank() && (declared_sizes_[k] >= 0 || set_size(k, size)); }
  bool set_size(size_t k, int64_t size) {
    if (k >= rank()) return false;
    if (current_sizes_[k] == size) return true;
    if (is_read_only_) return false;
    // Graphs without dynamic sizes have no writable copy of the shapes.
    if (context_.writable_shape_area.empty()) return false;
    current_sizes_[k] = size;
    return has_changed_sizes_ = true;
  }
  bool is_dynamic(size_t k) const { return declared_sizes_[k] < 0; }

 private:
  GraphInternal& context_;
  const IR::SerializedTensor& tensor_;
  const int64_t* declared_sizes_;
  int64_t* current_sizes_;
  const bool is_read_only_;
  bool has_changed_sizes_ = false;
};

// The result of a shape function if sizes depend on values that are only known when the operation is executed.
inline constexpr int shapes_incomplete = 2;

// The arguments of a shape function, which writes the sizes of an operation's outputs. The function returns
// - 0 if the sizes are final,
// - `shapes_incomplete`, or another positive value, if they aren't,
// - a negative value on failure.
struct ShapeCall {
  GraphInternal& context;
  const IR::SerializedOperationV3& op;
  bool is_executing;   // whether the operation is executed next, so that all its inputs have their final values
  bool is_speculative;  // whether the operation may be executed with other sizes, or not at all

  const IR::SerializedTensor& output(size_t i = 0) const { return get_op_tensor(context, op, i); }
  const IR::SerializedTensor& input(size_t i = 0) const { return get_op_tensor(context, op, op.output_count + i); }
  SizeWriter output_sizes(size_t i = 0) const { return {context, output(i)}; }
  // Whether the elements of an input are known already. This is the case
  // - if the input is a constant or a result of shape deduction,
  // - if a part of the function that was executed before has computed the input,
  // - always if `is_executing`.
  bool are_input_values_known(size_t input) const;
  // Calls `read_ints` for an input. The elements of this input must be known (see `are_input_values_known`).
  bool read_input_ints(size_t i, std::span<int64_t> values) const { return read_ints(context, input(i), values); }
  // Returns which size to assume if a dimension can have several sizes.
  AssumedSize choose_assumed_size() const;
  // If a dimension can have any size up to a maximum, returns whether to assume size 0, not the maximum.
  bool should_assume_empty() const { return choose_assumed_size() == AssumedSize::second; }
  // Whether the sizes are estimates or upper bounds. Such sizes may contradict each other, so failures aren't logged.
  // The final sizes are checked when the operation is executed.
  bool is_estimating_sizes() const { return is_speculative || (context.shape_bounding && !is_executing); }
  template <class... T> int fail(uint32_t level, format_for<T...> format, T... values) const {
    if (!is_estimating_sizes()) log_graph_message(context, level, format.to_text(values...).c_str(), &op);
    return -1;
  }
};
template <class Record>
const Record& op_params(const ShapeCall& call) {
  return op_params<Record>(call.context, call.op);
}

}  // namespace velt
