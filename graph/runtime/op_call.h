// What an executor and a shape routine receive. Both answer 0 for success; anything else stops the execution,
// with a message through `log_graph_message` where the reason is worth one.
#pragma once

#include "graph/runtime/context_memory.h"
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
  ContextMemory* memory = context.memory;      // for what rounds repeat; null while tensors have no places yet

  const IR::SerializedTensor& output(size_t i = 0) const { return get_op_tensor(context, op, i); }
  const IR::SerializedTensor& input(size_t i = 0) const { return get_op_tensor(context, op, op.output_count + i); }
  // `get_tensor_data` of an operand, outputs first: found once for all rounds of a loop.
  void* data(size_t operand) const {
    if (!memory) return find_data(operand, nullptr);
    FoundPlace& place = memory->places[op.operand_offset / sizeof(IR::TensorId) + operand];
    return place.binding == memory->binding ? place.data : find_data(operand, &place);
  }
  // Tells that run(data[0], &data[1], n) does the same again and cannot fail: the next rounds of a loop call only that.
  void repeat_by(ReadyCall::function run, const std::array<void*, 4>& data, size_t n) const {
    if (memory && !memory->ready.empty()) note_ready({run, data, n, 0, 0});
  }
  size_t output_count() const { return op.output_count; }
  size_t input_count() const { return op.input_count; }
  template <class... T> int fail(uint32_t level, format_for<T...> format, T... values) const {
    return log_graph_message(context, level, format.with(values...).c_str(), &op), -1;
  }

 private:
  void* find_data(size_t operand, FoundPlace* noted) const;
  void note_ready(ReadyCall call) const;
};

template <class Record> const Record& op_params(const OpCall& call) { return op_params<Record>(call.context, call.op); }

// An executor, for a row of kernels, that calls execute(call, to, from) with the first output and the first input. They
// have data, if they have elements. Without any in the output there is nothing to do.
template <auto execute> int with_views(const OpCall& call) {
  const int64_t bytes = get_tensor_byte_size(call.context, call.output());
  if (bytes <= 0) return static_cast<int>(bytes);
  const view to = make_tensor_view(call.context, call.output()), from = make_tensor_view(call.context, call.input());
  return to.data && (from.data || element_count(from) == 0) ? execute(call, to, from) : -1;
}

// The first operands, outputs first, with the sizes they have now and their data: what operations with sizes known
// only at run time plan from. False when a size is unknown or data is missing. Without elements in the first output
// there is nothing to do, and no data is asked for. `load_shapes` never does.
bool load_shapes(const OpCall& call, std::span<view> views);
bool load_views(const OpCall& call, std::span<view> views);
// The same for the first output and the inputs; those that the operation lacks stay as they are. Inputs without
// elements need no data.
bool load_shapes(const OpCall& call, std::initializer_list<view*> operands);
bool load_views(const OpCall& call, std::initializer_list<view*> operands);
// The same for views that were loaded before, of which only the data may have moved.
bool find_data(const OpCall& call, std::initializer_list<view*> operands);

// Whether two operands with data may share memory.
bool overlap(const view& a, const view& b);

// Whether no run can change the sizes and strides of the operands, but for the first size of `lists`.
bool has_fixed_shapes(const OpCall& call, std::span<const size_t> lists);

// What an operation with unknown sizes plans for those that it has now: plain data without places in memory. A context
// keeps it until some size changes, so that unknown sizes cost as little as known ones from the second run on.
template <class Plan> class SizedPlan {
  static_assert(std::is_trivially_copyable_v<Plan> && alignof(Plan) <= alignof(std::max_align_t));

 public:
  // `make(plan)` fills it, and answers whether it could. It serves for any first size of the operands in `lists`.
  template <class Make> SizedPlan(const OpCall& call, Make&& make, std::span<const size_t> lists = {}) {
    ContextMemory* const memory = call.context.memory;
    if (memory->plans.empty()) {
      plan_ = make(own_.emplace()) ? &*own_ : nullptr;
      return;
    }
    KeptPlan* const kept = &memory->plans[get_op_index(call.context, call.op)];
    if (kept->sizes != memory->sizes && kept->sizes != KeptPlan::for_any_sizes) {
      const bool is_first = !kept->plan;         // only then is it open whether sizes can change
      if (is_first) kept->plan = std::make_unique<std::byte[]>(sizeof(Plan));
      if (!make(*new (kept->plan.get()) Plan{})) return;
      kept->sizes = is_first && has_fixed_shapes(call, lists) ? KeptPlan::for_any_sizes : memory->sizes;
    }
    plan_ = reinterpret_cast<Plan*>(kept->plan.get());
  }
  SizedPlan(const SizedPlan&) = delete;
  explicit operator bool() const { return plan_; }
  // Places in memory may be noted there for the call.
  Plan& operator*() const { return *plan_; }
  Plan* operator->() const { return plan_; }

 private:
  std::optional<Plan> own_;                      // where nothing is kept
  Plan* plan_ = nullptr;
};

// How often operations read or write each tensor, or a part of it.
std::vector<uint32_t> count_operands(const GraphView& context);

// Whether the function reads or writes a tensor, or a part of it, also outside of `count` operations from `first` on.
bool is_used_elsewhere(const GraphInternal& context, const IR::SerializedTensor& tensor,
                       const IR::SerializedOperationV3& first, size_t count);

// Whether these operations may run as one that leaves out a result of theirs: a single operand reads it or a part of it.
bool is_read_once(const GraphInternal& context, const IR::SerializedTensor& result,
                  const IR::SerializedOperationV3& first, size_t count);

// Values that shape deduction computes may follow from sizes that only the run finds. Such elements are made of this
// byte, whatever their type: no size is.
inline constexpr uint8_t unknown_byte = 0x80;
inline int32_t size_value(int64_t size) { return static_cast<int32_t>(size < 0 ? 0x80808080 : size); }
bool has_unknown_elements(const GraphInternal& context, const IR::SerializedTensor& tensor);
// What shape deduction computes for a tensor; nothing for others.
std::span<uint8_t> deduced_bytes(const GraphInternal& context, const IR::SerializedTensor& tensor);

// The first n integers of a tensor, of any integer type or truth values; false when it holds fewer or has no data.
bool read_ints(const GraphInternal& context, const IR::SerializedTensor& tensor, std::span<int64_t> values);

// Writes the current sizes of a tensor: everybody who changes one does it here. Strides follow when it goes out of
// scope. Those of inputs are the caller's, who has memory for them: an operation that writes there changes none.
class OutputSizes {
 public:
  OutputSizes(GraphInternal& context, const IR::SerializedTensor& tensor, bool by_caller = false);
  ~OutputSizes();
  OutputSizes(const OutputSizes&) = delete;
  size_t rank() const { return tensor_.rank; }
  int64_t operator[](size_t k) const { return current_[k]; }
  // Both answer false when the output has no such dimension, or cannot change it. A negative size is one that is not
  // known yet.
  // Writes where the declared size is dynamic.
  bool set(size_t k, int64_t size) { return k < rank() && (declared_[k] >= 0 || force(k, size)); }
  // Writes always.
  bool force(size_t k, int64_t size) {
    if (k >= rank()) return false;
    if (current_[k] == size) return true;
    if (is_kept_) return false;
    // Without unknown sizes there is no copy to write into, only the caller's graph.
    if (context_.own_shape_area.empty()) return false;
    current_[k] = size;
    return changed_ = true;
  }
  bool is_unknown(size_t k) const { return declared_[k] < 0; }

 private:
  GraphInternal& context_;
  const IR::SerializedTensor& tensor_;
  const int64_t* declared_;
  int64_t* current_;
  const bool is_kept_;
  bool changed_ = false;
};

// A shape routine writes the sizes of the operation's outputs. It answers a negative value when that is impossible,
// 0 when the sizes are final, and 2 while they depend on values that will be known only when the operation runs.
struct ShapeCall {
  GraphInternal& context;
  const IR::SerializedOperationV3& op;
  bool executing;      // the operation is about to run: its inputs are final
  bool is_uncertain;   // the run may give it other sizes, or never reach it

  const IR::SerializedTensor& output(size_t i = 0) const { return get_op_tensor(context, op, i); }
  const IR::SerializedTensor& input(size_t i = 0) const { return get_op_tensor(context, op, op.output_count + i); }
  OutputSizes sizes(size_t i = 0) const { return {context, output(i)}; }
  // Whether the values of an input are there already: constants, what shape deduction computes itself, results of
  // an earlier part of the function, and everything once the operation runs.
  bool has_values(size_t input) const;
  // `read_ints` of such an input.
  bool ints(size_t i, std::span<int64_t> values) const { return read_ints(context, input(i), values); }
  // What to go on with where several sizes may come.
  SizeChoice choose_size() const;
  // The same where anything may come, up to the largest size.
  bool may_be_empty() const { return choose_size() == SizeChoice::second; }
  // Estimates and upper bounds need not fit each other. The sizes themselves are judged when the operation runs.
  bool is_estimate() const { return is_uncertain || (context.shape_bounding && !executing); }
  template <class... T> int fail(uint32_t level, format_for<T...> format, T... values) const {
    if (!is_estimate()) log_graph_message(context, level, format.with(values...).c_str(), &op);
    return -1;
  }
};
template <class Record>
const Record& op_params(const ShapeCall& call) {
  return op_params<Record>(call.context, call.op);
}

}  // namespace velt
