// The base of every op class: named bindings to tensors, and the questions that the passes ask. A new class
// overrides what differs; the defaults are those of an operation without special rules.
#pragma once

#include "foundation/target.h"
#include "graph/compiler/tensor.h"

#include <cstdio>
#include <functional>
#include <list>
#include <map>
#include <memory>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace velt::graph_compiler {

class Subgraph;
class Operation;

// The units an operation can run on, and whether it would rather use an accelerator.
struct SupportedUnits {
  enum : uint32_t { VXA = 1, SME = 2, Default = 4 };
  uint32_t mask = Default;
  bool prefers_accelerator = false;
};

// How the operands of an operation may share memory.
enum AliasDirection : int {
  no_sharing,
  into_output,     // inputs lie in the output
  both_ways,
  view_of_input    // the output lies in its input
};

// A failed lookup: what the compile entry points report.
[[noreturn]] void throw_key_not_found();

// The IR tensors of a function's tensors, for `generate_ir`.
class TensorMap {
 public:
  IR::gen::Tensor* at(const Tensor* tensor) const;      // throws "map::at:  key not found"
  IR::gen::Tensor* find(const Tensor* tensor) const { return tensor->ir_; }                // or null
  void add(const Tensor* tensor, IR::gen::Tensor* ir) { tensor->ir_ = ir; }
};

class Operation : public arena_allocated {
  // What nearly every walk over a graph reads stands first, in one line of the cache.
  graph_compiler::Bindings inputs_, outputs_;
  heap_optional<std::list<Binding>> order_after_;
  static constexpr uint32_t nowhere = ~uint32_t{0};
  uint32_t slot_ = nowhere;         // among the owner's operations

 public:
  using Bindings = graph_compiler::Bindings;

  virtual ~Operation() = default;
  Operation() = default;
  Operation(const Operation&) = delete;

  TargetUnit target_unit = TargetUnit::None;            // chosen by the scheduler
  Subgraph* owner = nullptr;
  int64_t id = -1;                  // given by the subgraph
  small_string kind;                  // canonical operator name, or a short kind for ops that the compiler makes
  small_string type;                  // as the model spells it; "internal.<kind>" for ops that the compiler makes
  small_string location;              // where it stands in the model, for messages
  heap_optional<std::set<std::string>> attributes;
  VELTDataType compute_type = 0;    // 0: the type of its operands
  uint64_t qef_op_id = ~uint64_t{0};

  // Data bindings in the order of their names, and the tensors whose producers merely have to run before.
  const Bindings& inputs() const { return inputs_; }
  const Bindings& outputs() const { return outputs_; }
  const std::list<Binding>& order_after() const { return *order_after_; }

  // Binding keeps the owner's index in step; a name that is bound already gets the new tensor. Null is refused
  // with an exception.
  void set_input(std::string_view name, Tensor* tensor);
  void set_output(std::string_view name, Tensor* tensor);
  void remove_input(std::string_view name);
  void remove_inputs_if(const std::function<bool(const Tensor*)>& test);      // all at once: there may be thousands
  void add_order_after(Tensor* tensor);                 // once is enough
  // Puts `with` wherever `old` is read (order included) or written.
  void rebind_inputs(const Tensor* old, Tensor* with);
  void rebind_outputs(const Tensor* old, Tensor* with);

  Tensor* input(std::string_view name) const;           // throws "map::at:  key not found"
  Tensor* output(std::string_view name) const;
  Tensor* find_input(std::string_view name) const;      // or null
  Tensor* find_output(std::string_view name) const;
  bool reads(const Tensor* tensor) const;               // as data
  bool writes(const Tensor* tensor) const;

  uint32_t hash() const;
  void debug_print(std::FILE* file, int indent) const;

  // --- What a class answers -----------------------------------------------------------------------
  virtual std::string to_string() const = 0;            // one line

  // Local rewrites: whether one applies here, and applying it where one does (true: the graph changed).
  virtual bool find_fusion() { return false; }
  virtual bool apply_fusion() { return false; }

  virtual int validate();                               // 0, or nonzero after a message

  // Constant folding: old output -> the constant that replaces it.
  virtual bool can_constexpr_replace() const { return false; }
  virtual bool must_constexpr_replace() const { return false; }
  virtual std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> constexpr_replace_op() const { return {}; }

  // Sharing memory between inputs and outputs. `alias_kind` answers an `AliasDirection`. Where that lets a tensor lie
  // in another one, `make_alias_view` says where (null: it can't after all), and `commit_alias` hears that it does.
  virtual bool can_use_view(const Tensor& tensor, const Tensor& view) const;   // in the tensor's place
  virtual int alias_kind() const { return no_sharing; }
  virtual std::unique_ptr<TensorView> make_alias_view(Tensor* /*tensor*/, Tensor* /*target*/) { return nullptr; }
  virtual void commit_alias(Tensor* /*tensor*/, Tensor* /*target*/, TensorView*) {}

  // Memory beside the operands.
  virtual uint64_t get_scratch_size(TargetUnit) const { return 0; }
  virtual Tensor* get_persistent_memory() const { return nullptr; }
  virtual void set_persistent_memory_offset(uint64_t) { __builtin_trap(); }

  // Run-time shapes.
  virtual TensorSet shape_input_names() const { return {}; }   // inputs whose values decide output shapes
  // An operation that computes the output's shape from those of the inputs, and its name for each of them.
  struct ShapeCompanion { std::unique_ptr<Operation> op; std::map<std::string, std::string> inputs; };
  virtual ShapeCompanion make_shape_deduce_op() const { return {}; }
  virtual bool can_partition() const { return true; }    // shape deduction, which has no scratch memory, may run it
  struct Carried { Subgraph* subgraph; std::vector<Tensor*> tensors; };
  virtual std::vector<Carried> carried_tensors() const { return {}; }  // blocks that it runs, and what they read
  virtual TensorSet extra_dependencies() const { return {}; }          // memory that it uses without binding it

  // Code generation.
  virtual SupportedUnits supported_target_units() const { return {}; }
  virtual int finalize_kernel(TargetUnit) { return 0; }     // binds scratch memory; no pass changes the graph later
  virtual int repack_data(TargetUnit) { return 0; }         // brings constants into the order that the kernel reads
  virtual int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) = 0;

  virtual bool is_elementwise() const { return false; }
  virtual bool has_same_attributes(const Operation&) const { return false; }
  // A change of the type that the model computes in is told to every operation. Some inputs and outputs stay fp32 in a
  // narrower model: numbers that count or name places, and all of an operation that doesn't know bf16.
  virtual void set_precision(VELTDataType) {}
  virtual bool knows_bf16() const { return true; }
  virtual bool stays_fp32(std::string_view /*operand*/, VELTDataType narrower) const {
    return narrower == VELTDataTypeBFloat16 && !knows_bf16();
  }
  virtual bool prefers_fp32(std::string_view /*operand*/) const { return false; }   // it takes both
  // Such numbers also stay fp32 where an operation hands elements on as they are, or only compares them.
  virtual bool moves_elements() const { return false; }
  virtual bool compares_elements() const { return false; }
  // Whether each run makes weights from fewer bits: they wait for their reader, as few should lie in memory at once.
  virtual bool restores_weights() const { return false; }
  // The same operation without operands, for one more reader of the weights; null where no reader gets a part of them.
  virtual std::unique_ptr<Operation> restore_again() const { return nullptr; }

  // Rules of single classes.
  virtual const std::string* called_function() const { return nullptr; }   // the name of a function that it calls
  virtual const Subgraph* invoked_part() const { return nullptr; }   // a part of its own function that it runs
  // Whether the output may lie on this input's memory while the operation reads it element by element.
  virtual bool works_in_place_on(std::string_view /*input*/) const { return false; }
  // An operation that updates part of a state finds the state and notes by how much it advances an execution;
  // nonzero after a message.
  virtual int detect_streaming() { return 0; }
  // The same operation, whose result is the state's next version now, may write its part straight into the state's
  // memory instead of the whole: it answers the operations that write there from now on, or nothing to stay as it is.
  // They will run after all readers of `previous`, so `can_wait` has to allow it for each.
  using can_wait = std::function<bool(const Operation&)>;
  virtual std::vector<Operation*> make_in_place(Tensor* /*previous*/, const can_wait&) { return {}; }

 private:
  friend class OperationDAG;
  friend class Subgraph;
};

// The same operations or tensors in the same order. While one is looked at, the memory of those that come soon is
// fetched: in a large program they are long gone from the cache, and waiting for each takes longer than most passes
// need for it.
template <class List> class FetchedAhead {
 public:
  explicit FetchedAhead(const List& list) : list_(list) {}
  explicit FetchedAhead(List&&) = delete;

  struct iterator {
    typename List::const_iterator at, end;
    auto* operator*() const {
      if (end - at > distance) fetch(std::to_address(at[distance]));
      return std::to_address(*at);
    }
    iterator& operator++() { return ++at, *this; }
    bool operator==(const iterator& other) const { return at == other.at; }
  };
  iterator begin() const {
    const auto start = list_.begin(), end = list_.end();
    for (ptrdiff_t i = 0; i < distance && i < end - start; ++i) fetch(std::to_address(start[i]));
    return {start, end};
  }
  iterator end() const { return {list_.end(), list_.end()}; }

 private:
  static constexpr ptrdiff_t distance = 3;
  // The bindings and results of an operation were made right after it, and so lie behind it.
  template <class Object> static void fetch(const Object* object) {
    constexpr size_t size = std::is_same_v<Object, Tensor> ? sizeof(Tensor) : 640;
    for (size_t at = 0; at < size; at += 64) __builtin_prefetch(reinterpret_cast<const std::byte*>(object) + at);
  }
  const List& list_;
};

// The operation's shape inputs, when some output has a dynamic shape.
TensorSet shape_inputs_if_dynamic(const Operation& op);

// --- Helpers for op classes --------------------------------------------------------------------------

// What `validate` answers for an operation that is not sound: 1, after a message with its location and id.
int invalid(const Operation& op, uint32_t level, const std::string& text);

// 0 when every input and output has one of the types, or when no input has a dynamic shape; else 1, after a message that
// something is unsupported.
int check_types(const Operation& op, std::span<const VELTDataType> types, const std::string& text);
int check_static(const Operation& op, const std::string& text = "operation does not support dynamic shaped input");

bool any_operand_dynamic(const Operation& op);          // a shape or a stride

// The effective single-thread setting and target of the function that the operation belongs to.
bool is_single_threaded(const Operation& op);
int32_t target_of(const Operation& op);

// Numbers in descriptions: "[1, 2]".
std::string listed(const auto& numbers, const char* separator = ", ") {
  std::string text = "[";
  for (const auto number : numbers) text += (text.size() > 1 ? separator : "") + std::to_string(number);
  return text + "]";
}

// The tensors of those inputs that are bound.
TensorSet bound_inputs(const Operation& op, std::initializer_list<std::string_view> names);

// Starts the description of a kernel call: outputs, then inputs, named by binding and listed in kernel order; "name?"
// stands for one that may be missing. Debug texts are filled in. Adjust what differs, then hand it to
// `builder.add_operation`. The short form lists all operands in the order of their names.
IR::gen::Operation make_call(const Operation& op, const TensorMap& tensors, uint32_t kernel_id,
                             std::initializer_list<std::string_view> outputs,
                             std::initializer_list<std::string_view> inputs);
IR::gen::Operation make_call(const Operation& op, const TensorMap& tensors, uint32_t kernel_id);

// The whole of most `generate_ir`: one call with a parameter record and nothing special.
template <class Record>
int emit(IR::gen::Builder& builder, const Operation& op, const TensorMap& tensors, uint32_t kernel_id,
         const Record& record, std::initializer_list<std::string_view> outputs,
         std::initializer_list<std::string_view> inputs) {
  IR::gen::Operation call = make_call(op, tensors, kernel_id, outputs, inputs);
  call.set_parameters(record);
  builder.add_operation(std::move(call));
  return 0;
}

// A table from names to codes, and the lookup with its fallback.
struct NamedCode { std::string_view name; uint32_t code; };
inline constexpr uint32_t no_code = 9999999;
constexpr uint32_t code_of_name(std::span<const NamedCode> table, std::string_view name, uint32_t fallback = no_code) {
  for (const NamedCode& row : table)
    if (row.name == name) return row.code;
  return fallback;
}

namespace op {

// No effect and no record; marks a binding.
class nop : public Operation {
 public:
  std::string to_string() const override;
  bool can_use_view(const Tensor&, const Tensor&) const override { return false; }
  int validate() override { return 0; }
  int generate_ir(IR::gen::Builder&, const TensorMap&, TargetUnit) override { return 0; }
};

}  // namespace op
}  // namespace velt::graph_compiler
