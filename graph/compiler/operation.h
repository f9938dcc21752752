// The base class of all operations in the compiler. It holds named bindings to tensors, and virtual functions that the
// passes call. Derived classes override what differs: the defaults suit an operation without special rules.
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

// The processing units that an operation supports, and whether it prefers an accelerator.
struct SupportedUnits {
  enum : uint32_t { VXA = 1, SME = 2, Default = 4 };
  uint32_t mask = Default;
  bool prefers_accelerator = false;
};

// How the inputs and the output of an operation may share memory.
enum AliasDirection : int {
  no_sharing,
  inputs_in_output,   // inputs may be views of the output
  both_directions,
  view_of_input       // the output may be a view of an input
};

// Throws the error that the functions of the compile interface report for a failed lookup.
[[noreturn]] void throw_key_not_found();

// Maps the tensors of a function to their descriptions for the serialized graph, while `generate_ir` runs.
class TensorMap {
 public:
  IR::gen::Tensor* at(const Tensor* tensor) const;      // throws "map::at:  key not found"
  IR::gen::Tensor* find(const Tensor* tensor) const { return tensor->ir_; }                // or null
  void add(const Tensor* tensor, IR::gen::Tensor* ir) { tensor->ir_ = ir; }
};

class Operation : public arena_allocated {
  // Members that almost every traversal of a graph reads come first, so that they share a cache line.
  graph_compiler::Bindings inputs_, outputs_;
  heap_optional<std::list<Binding>> control_dependencies_;
  static constexpr uint32_t no_slot = ~uint32_t{0};
  uint32_t slot_ = no_slot;         // index among the owner's operations

 public:
  using Bindings = graph_compiler::Bindings;

  virtual ~Operation() = default;
  Operation() = default;
  Operation(const Operation&) = delete;

  TargetUnit target_unit = TargetUnit::None;            // chosen by the scheduler
  Subgraph* owner = nullptr;
  int64_t id = -1;                  // assigned by the subgraph
  // `kind` is the canonical operator name, and `type` its spelling in the model. Operations that the compiler creates
  // have a short name as their kind, and the type "internal.<kind>".
  small_string kind;
  small_string type;
  small_string location;            // position in the model, for messages
  heap_optional<std::set<std::string>> attributes;
  VELTDataType compute_type = 0;    // 0: the data type of the operands
  uint64_t qef_op_id = ~uint64_t{0};

  // The inputs and outputs, sorted by name. `control_dependencies` are tensors whose producers must run before this
  // operation, though it doesn't read them.
  const Bindings& inputs() const { return inputs_; }
  const Bindings& outputs() const { return outputs_; }
  const std::list<Binding>& control_dependencies() const { return *control_dependencies_; }

  // Bind a tensor to an input or output, in place of the tensor that this name may have had. The owner's lists of users
  // and producers are updated, too. Throw if `tensor` is null.
  void set_input(std::string_view name, Tensor* tensor);
  void set_output(std::string_view name, Tensor* tensor);
  void remove_input(std::string_view name);
  void remove_inputs_if(const std::function<bool(const Tensor*)>& predicate);  // in one step: there may be thousands
  void add_control_dependency(Tensor* tensor);          // does nothing if it exists
  // Replace `old` by `replacement` in all inputs and control dependencies, or in all outputs.
  void rebind_inputs(const Tensor* old, Tensor* replacement);
  void rebind_outputs(const Tensor* old, Tensor* replacement);

  Tensor* input(std::string_view name) const;           // throws "map::at:  key not found"
  Tensor* output(std::string_view name) const;
  Tensor* find_input(std::string_view name) const;      // or null
  Tensor* find_output(std::string_view name) const;
  bool reads(const Tensor* tensor) const;               // as an input; control dependencies don't count
  bool writes(const Tensor* tensor) const;

  uint32_t hash() const;
  void debug_print(std::FILE* file, int indent) const;

  // --- Functions that classes override ------------------------------------------------------------
  virtual std::string to_string() const = 0;            // without a line break

  // Local rewrites of the graph around this operation. `find_fusion` returns whether one applies. `apply_fusion`
  // applies it, and returns whether the graph changed.
  virtual bool find_fusion() { return false; }
  virtual bool apply_fusion() { return false; }

  virtual int validate();                               // returns 0, or logs an error and returns a nonzero value

  // Constant folding. `constexpr_replace_op` returns the constant that replaces each output.
  virtual bool can_constexpr_replace() const { return false; }
  virtual bool must_constexpr_replace() const { return false; }
  virtual std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> constexpr_replace_op() const { return {}; }

  // Sharing of memory between inputs and outputs:
  // - `alias_kind` returns an `AliasDirection`.
  // - `make_alias_view` returns a view of `target` that can replace `tensor`, or null if they can't share memory after
  //   all.
  // - `commit_alias` is called before the view replaces the tensor.
  // - `can_use_view` returns whether a view of other memory can replace a tensor that the operation uses.
  virtual bool can_use_view(const Tensor& tensor, const Tensor& view) const;
  virtual int alias_kind() const { return no_sharing; }
  virtual std::unique_ptr<TensorView> make_alias_view(Tensor* /*tensor*/, Tensor* /*target*/) { return nullptr; }
  virtual void commit_alias(Tensor* /*tensor*/, Tensor* /*target*/, TensorView*) {}

  // Memory in addition to that of the operands.
  virtual uint64_t get_scratch_size(TargetUnit) const { return 0; }
  virtual Tensor* get_persistent_memory() const { return nullptr; }
  virtual void set_persistent_memory_offset(uint64_t) { __builtin_trap(); }

  // Shapes that are only known at run time.
  virtual TensorSet shape_input_names() const { return {}; }   // inputs whose values determine output shapes
  // An operation that computes the shape of the output from the shapes of the inputs. `inputs` maps the names of this
  // operation's inputs to those of the new operation.
  struct ShapeDeduction { std::unique_ptr<Operation> op; std::map<std::string, std::string> inputs; };
  virtual ShapeDeduction make_shape_deduce_op() const { return {}; }
  // Whether shape deduction may execute the operation. It has no scratch memory.
  virtual bool can_partition() const { return true; }
  struct NestedBlock { Subgraph* subgraph; std::vector<Tensor*> tensors; };
  // Returns the blocks that the operation executes, with the tensors that they read.
  virtual std::vector<NestedBlock> carried_tensors() const { return {}; }
  virtual TensorSet extra_dependencies() const { return {}; }          // tensors whose memory it uses without a binding

  // Code generation.
  virtual SupportedUnits supported_target_units() const { return {}; }
  virtual int finalize_kernel(TargetUnit) { return 0; }     // binds scratch memory; later passes don't change the graph
  virtual int repack_data(TargetUnit) { return 0; }         // packs constants into the layout that the kernel reads
  virtual int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) = 0;

  virtual bool is_elementwise() const { return false; }
  virtual bool has_same_attributes(const Operation&) const { return false; }
  // Conversion of a model to another floating-point type. `set_precision` is called for every operation.
  // `requires_fp32` returns whether an operand stays fp32 if the model is converted to a narrower type: a count, an
  // index, or any operand of an operation that doesn't support bf16.
  virtual void set_precision(VELTDataType) {}
  virtual bool supports_bf16() const { return true; }
  virtual bool requires_fp32(std::string_view /*operand*/, VELTDataType narrower) const {
    return narrower == VELTDataTypeBFloat16 && !supports_bf16();
  }
  // Whether the operand should stay fp32 in this case, though the operation also supports the narrower type.
  virtual bool prefers_fp32(std::string_view /*operand*/) const { return false; }
  // Whether output elements are unmodified input elements, and whether the operation compares elements. Counts and
  // indices also stay fp32 in the operands of such operations.
  virtual bool forwards_elements() const { return false; }
  virtual bool compares_elements() const { return false; }
  // Whether the operation decompresses constant weights at each execution. It is scheduled right before its consumer,
  // so that few decompressed weights are in memory at a time.
  virtual bool decompresses_weights() const { return false; }
  // Returns a copy without operands, so that another consumer gets its own decompressed weights. Returns null if a
  // consumer can't decompress just a part of the weights.
  virtual std::unique_ptr<Operation> clone_decompression() const { return nullptr; }

  // Functions that only a few classes override.
  virtual const std::string* called_function() const { return nullptr; }   // the name of the function that it calls
  // Returns the partition of the function that the operation executes.
  virtual const Subgraph* invoked_partition() const { return nullptr; }
  // Whether the result is still correct if the output has the same memory as this input, which it overwrites.
  virtual bool can_overwrite_input(std::string_view /*input*/) const { return false; }
  // Finds the state of which this operation updates a part, and stores by how many bytes each execution advances it.
  // Returns a nonzero value after logging an error.
  virtual int detect_streaming() { return 0; }
  // Called for an operation that updates a part of a state, when its result has become the next version of the state.
  // Makes the operation write only this part, directly into the memory of the state. Returns the operations that write
  // there from now on, or an empty list if nothing changed. They must run after all users of `previous`: `CanDelay`
  // returns whether an operation can.
  using CanDelay = std::function<bool(const Operation&)>;
  virtual std::vector<Operation*> make_in_place(Tensor* /*previous*/, const CanDelay&) { return {}; }

 private:
  friend class OperationDAG;
  friend class Subgraph;
};

// Iterates over a list of operations or tensors, and prefetches the next ones. In a large program they aren't in the
// cache any more, and waiting for them would take longer than the work of most passes.
template <class List> class PrefetchedList {
 public:
  explicit PrefetchedList(const List& list) : list_(list) {}
  explicit PrefetchedList(List&&) = delete;

  struct iterator {
    typename List::const_iterator position, end;
    auto* operator*() const {
      if (end - position > prefetch_distance) prefetch(std::to_address(position[prefetch_distance]));
      return std::to_address(*position);
    }
    iterator& operator++() { return ++position, *this; }
    bool operator==(const iterator& other) const { return position == other.position; }
  };
  iterator begin() const {
    const auto start = list_.begin(), end = list_.end();
    for (ptrdiff_t i = 0; i < prefetch_distance && i < end - start; ++i) prefetch(std::to_address(start[i]));
    return {start, end};
  }
  iterator end() const { return {list_.end(), list_.end()}; }

 private:
  static constexpr ptrdiff_t prefetch_distance = 3;
  // The bindings and outputs of an operation are usually allocated right after it, so they are prefetched, too.
  template <class Object> static void prefetch(const Object* object) {
    constexpr size_t size = std::is_same_v<Object, Tensor> ? sizeof(Tensor) : 640;
    for (size_t offset = 0; offset < size; offset += 64)
      __builtin_prefetch(reinterpret_cast<const std::byte*>(object) + offset);
  }
  const List& list_;
};

// Returns the shape inputs of the operation if an output has a dynamic shape, otherwise an empty set.
TensorSet shape_inputs_if_dynamic(const Operation& op);

// --- Helpers for operation classes -------------------------------------------------------------------

// Logs a message with the location and id of an invalid operation. Returns 1, the result for `validate`.
int reject(const Operation& op, uint32_t level, const std::string& text);

// Return 0, or log `text` as unsupported and return 1. `check_types` requires that each operand has one of the types,
// and `check_static_shapes` that no input has a dynamic shape.
int check_types(const Operation& op, std::span<const VELTDataType> types, const std::string& text);
int check_static_shapes(const Operation& op,
                        const std::string& text = "operation does not support dynamic shaped input");

bool has_dynamic_operand(const Operation& op);          // whether any shape or stride is dynamic

// Return the single-thread option and the compile target of the function that the operation belongs to.
bool is_single_threaded(const Operation& op);
int32_t target_of(const Operation& op);

// Formats numbers for descriptions of operations: "[1, 2]".
std::string format_list(const auto& numbers, const char* separator = ", ") {
  std::string text = "[";
  for (const auto value : numbers) text += (text.size() > 1 ? separator : "") + std::to_string(value);
  return text + "]";
}

// Returns the tensors of those inputs that are bound.
TensorSet bound_inputs(const Operation& op, std::initializer_list<std::string_view> names);

// Returns a kernel call for the serialized graph, which the caller completes and passes to `builder.add_operation`.
// Lists the outputs and inputs in the order that the kernel expects, by the names of their bindings. A name that ends
// in "?" may be unbound. Without names, all operands are listed in the order of their names. Adds texts for debugging
// if the options ask for them.
IR::gen::Operation make_call(const Operation& op, const TensorMap& tensors, uint32_t kernel_id,
                             std::initializer_list<std::string_view> outputs,
                             std::initializer_list<std::string_view> inputs);
IR::gen::Operation make_call(const Operation& op, const TensorMap& tensors, uint32_t kernel_id);

// Adds a kernel call with a parameter record to the serialized graph: all that most `generate_ir` functions do.
template <class Record>
int emit_call(IR::gen::Builder& builder, const Operation& op, const TensorMap& tensors, uint32_t kernel_id,
              const Record& record, std::initializer_list<std::string_view> outputs,
              std::initializer_list<std::string_view> inputs) {
  IR::gen::Operation call = make_call(op, tensors, kernel_id, outputs, inputs);
  call.set_parameters(record);
  builder.add_operation(std::move(call));
  return 0;
}

// A table of names and their codes. `code_of_name` returns `fallback` for a name that the table lacks.
struct NamedCode { std::string_view name; uint32_t code; };
inline constexpr uint32_t no_code = 9999999;
constexpr uint32_t code_of_name(std::span<const NamedCode> table, std::string_view name, uint32_t fallback = no_code) {
  for (const NamedCode& row : table)
    if (row.name == name) return row.code;
  return fallback;
}

namespace op {

// An operation that does nothing and has no kernel: only its bindings matter.
class nop : public Operation {
 public:
  std::string to_string() const override;
  bool can_use_view(const Tensor&, const Tensor&) const override { return false; }
  int validate() override { return 0; }
  int generate_ir(IR::gen::Builder&, const TensorMap&, TargetUnit) override { return 0; }
};

}  // namespace op
}  // namespace velt::graph_compiler
