// The base class of all operations in the compiler's intermediate representation. An operation has named bindings to
// tensors, and virtual functions that the passes call. The default implementations suit an operation without special
// requirements.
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

// The processing units that can execute an operation, and whether an accelerator should be preferred.
struct SupportedUnits {
  enum : uint32_t { VXA = 1, SME = 2, Default = 4 };
  uint32_t unit_mask = Default;
  bool prefers_accelerator = false;
};

// How an operation may share memory between its inputs and its output.
enum AliasDirection : int {
  no_sharing,
  inputs_in_output,   // the inputs may be views of the output
  both_directions,
  view_of_input,      // the output may be a view of an input
  dynamic_view_of_static_input  // the same, even if only the output has a dynamic shape
};

// Throws std::out_of_range for a failed lookup. The functions of the compile interface report the text of this
// exception.
[[noreturn]] void throw_key_not_found();

// Maps the tensors of a function to their descriptions in the serialized graph, while the graph is written.
class TensorMap {
 public:
  IR::gen::Tensor* at(const Tensor* tensor) const;      // throws std::out_of_range if the tensor isn't in the map
  // returns null if the tensor isn't in the map
  IR::gen::Tensor* find(const Tensor* tensor) const { return tensor->ir_tensor_; }
  void add(const Tensor* tensor, IR::gen::Tensor* ir_tensor) { tensor->ir_tensor_ = ir_tensor; }
};

class Operation : public arena_allocated {
  // Members that almost every traversal of a graph reads come first, so that they share a cache line.
  graph_compiler::OperandBindings inputs_, outputs_;
  heap_optional<std::list<OperandBinding>> control_dependencies_;
  static constexpr uint32_t not_owned = ~uint32_t{0};
  uint32_t index_in_owner_ = not_owned;  // index in the owner's list of operations, or `not_owned`
  bool is_owned() const { return index_in_owner_ != not_owned; }

 public:
  using Bindings = graph_compiler::OperandBindings;

  virtual ~Operation() = default;
  Operation() = default;
  Operation(const Operation&) = delete;

  TargetUnit target_unit = TargetUnit::None;            // assigned by the scheduler
  Subgraph* owner = nullptr;
  int64_t id = -1;                  // assigned when the operation is added to a subgraph
  // `kind` is the canonical operator name, and `type` its spelling in the model. Operations that the compiler creates
  // have a short name as their kind, and the type "internal.<kind>".
  small_string kind;
  small_string type;
  small_string location;            // position in the source text of the model, for messages
  heap_optional<std::set<std::string>> attributes;
  VELTDataType compute_type = 0;    // if 0, the operation computes in the data type of its operands
  uint64_t qef_op_id = ~uint64_t{0};

  // The input and output tensors, sorted by name. `control_dependencies` are tensors that the operation doesn't read,
  // but whose producers must run before it.
  const Bindings& inputs() const { return inputs_; }
  const Bindings& outputs() const { return outputs_; }
  const std::list<OperandBinding>& control_dependencies() const { return *control_dependencies_; }

  // These functions bind a tensor to the input or output of this name, and replace the previous tensor if there is one.
  // They also update the owner's lists of users and producers, and throw if `tensor` is null.
  void set_input(std::string_view name, Tensor* tensor);
  void set_output(std::string_view name, Tensor* tensor);
  void remove_input(std::string_view name);
  // removes all inputs in one pass, since an operation may have thousands
  void remove_inputs_if(const std::function<bool(const Tensor*)>& predicate);
  void add_control_dependency(Tensor* tensor);          // does nothing if the operation already has this dependency
  // Replace the tensor `old` by `replacement`: `rebind_inputs` in all inputs and control dependencies, `rebind_outputs`
  // in all outputs.
  void rebind_inputs(const Tensor* old, Tensor* replacement);
  void rebind_outputs(const Tensor* old, Tensor* replacement);

  Tensor* input(std::string_view name) const;           // throws std::out_of_range if no tensor is bound to the name
  Tensor* output(std::string_view name) const;
  Tensor* find_input(std::string_view name) const;      // returns null if no tensor is bound to the name
  Tensor* find_output(std::string_view name) const;
  bool reads(const Tensor* tensor) const;               // whether the tensor is an input, not only a control dependency
  bool writes(const Tensor* tensor) const;

  uint32_t hash() const;
  void debug_print(std::FILE* file, int indent) const;

  // --- Functions that classes override ------------------------------------------------------------
  virtual std::string to_string() const = 0;            // returns one line of text, without a line break

  // Local rewrites, such as a fusion with the producer or the consumer of this operation. `find_fusion` returns whether
  // one is possible. `apply_fusion` applies it, and returns whether the graph has changed.
  virtual bool find_fusion() { return false; }
  virtual bool apply_fusion() { return false; }

  virtual int validate();                               // returns 0, or a nonzero value after logging an error

  // Constant folding:
  // - `can_constexpr_replace` returns whether the outputs can be replaced by constants if all inputs are constant.
  // - `must_constexpr_replace` returns whether they must be replaced, however large the constants are, and even if an
  //   input isn't constant.
  // - `constexpr_replace_op` returns a map from each output to the constant that replaces the output.
  virtual bool can_constexpr_replace() const { return false; }
  virtual bool must_constexpr_replace() const { return false; }
  virtual std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> constexpr_replace_op() const { return {}; }

  // The following functions let inputs and outputs share memory:
  // - `alias_direction` returns which operands may become views of others.
  // - `make_alias_view` returns a view of `target` that can replace `tensor`, or null if the two can't share memory in
  //   this case.
  // - `commit_alias` is called before the view replaces the tensor.
  // - `can_use_view` returns whether the operation still works if its operand `tensor` is replaced by `view`, a view of
  //   other memory.
  virtual bool can_use_view(const Tensor& tensor, const Tensor& view) const;
  virtual AliasDirection alias_direction() const { return no_sharing; }
  virtual std::unique_ptr<TensorView> make_alias_view(Tensor* /*tensor*/, Tensor* /*target*/) { return nullptr; }
  virtual void commit_alias(Tensor* /*tensor*/, Tensor* /*target*/, TensorView*) {}

  // Memory that the operation needs in addition to its operands: scratch memory during an execution, and persistent
  // memory that keeps its contents between executions.
  virtual uint64_t get_scratch_size(TargetUnit) const { return 0; }
  virtual Tensor* get_persistent_memory() const { return nullptr; }
  virtual void set_persistent_memory_offset(uint64_t) { __builtin_trap(); }

  // The following functions describe how dynamic output shapes are inferred at run time.
  virtual TensorSet shape_input_names() const { return {}; }   // inputs whose values determine output shapes
  // `op` computes the output shape of this operation from its input shapes. `inputs` maps the names of this operation's
  // inputs to the names of the inputs of `op`.
  struct ShapeDeduction { std::unique_ptr<Operation> op; std::map<std::string, std::string> inputs; };
  virtual ShapeDeduction make_shape_deduce_op() const { return {}; }
  // Whether the operation can be executed during shape inference, when there is no scratch memory.
  virtual bool can_partition() const { return true; }
  // A subgraph that the operation executes, such as a branch or a loop body, and the tensors that are passed to it in
  // addition to the operation's inputs.
  struct NestedSubgraph { Subgraph* subgraph; std::vector<Tensor*> passed_tensors; };
  virtual std::vector<NestedSubgraph> nested_subgraphs() const { return {}; }
  // Returns tensors whose memory the operation uses although they are neither inputs nor outputs.
  virtual TensorSet extra_dependencies() const { return {}; }

  // After all passes that change the graph, the compiler calls the following functions to write the operation as a
  // kernel call.
  virtual SupportedUnits supported_target_units() const { return {}; }
  virtual int finalize_kernel(TargetUnit) { return 0; }     // prepares the operation for this unit, mainly by adding
                                                            // scratch tensors
  virtual int repack_data(TargetUnit) { return 0; }         // packs constants for the kernel
  virtual int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) = 0;

  // Whether each output element is computed from the corresponding input elements. Unlike the functions above, passes
  // that change the graph call this function.
  virtual bool is_elementwise() const { return false; }
  virtual bool has_same_attributes(const Operation&) const { return false; }   // not called; no need to override it
  // The following functions are used when a model is converted to another floating-point type, such as fp16.
  // `set_precision` is called for each operation. `requires_fp32` returns whether an operand must stay fp32: a count,
  // an index, or any operand of an operation that doesn't support bf16.
  virtual void set_precision(VELTDataType) {}
  virtual bool supports_bf16() const { return true; }
  virtual bool requires_fp32(std::string_view /*operand*/, VELTDataType narrower_type) const {
    return narrower_type == VELTDataTypeBFloat16 && !supports_bf16();
  }
  // Whether the operand should stay fp32 for better precision when the model is converted to a narrower type, though
  // the operation supports this type, too.
  virtual bool prefers_fp32(std::string_view /*operand*/) const { return false; }
  // Whether output elements are unmodified input elements (`forwards_elements`), and whether the operation compares
  // elements (`compares_elements`). If operands of such operations hold counts or indices, they stay fp32 when the
  // model is converted to a narrower type.
  virtual bool forwards_elements() const { return false; }
  virtual bool compares_elements() const { return false; }
  // Whether the operation decompresses its inputs in each execution. If these are constant weights, the compiler delays
  // the operation until the other operands of its consumer are available, so that few decompressed weights are in
  // memory at the same time.
  virtual bool decompresses_weights() const { return false; }
  // For an operation that decompresses weights: returns a copy without operands, so that each consumer can have its own
  // decompressed weights. Returns null if a consumer can't decompress just a part of the weights.
  virtual std::unique_ptr<Operation> clone_decompression() const { return nullptr; }

  // Only a few classes override the following functions.
  //
  // Returns the name of the function that the operation calls, or null.
  virtual const std::string* called_function() const { return nullptr; }
  // Returns the partition that the operation executes, or null. A partition is a subgraph that is planned at run time,
  // because its shapes depend on computed values.
  virtual const Subgraph* invoked_partition() const { return nullptr; }
  // Whether the result is still correct if the output overwrites the memory of this input.
  virtual bool can_overwrite_input(std::string_view /*input*/) const { return false; }
  // For streaming: finds the state that this operation updates, and stores in it by how many bytes each execution
  // advances the state. Returns a nonzero value after logging an error.
  virtual int detect_streaming() { return 0; }
  // Called for an operation whose output was replaced by the next version of a state. If the operation changes only a
  // slice of the state, makes it write only this slice, into the memory of the state. `previous` is the version before
  // the change.
  //
  // Returns the operations that write to the state from now on, or an empty list if nothing changed. They must run
  // after all operations that read `previous`. `CanDelay` returns whether an operation can run that late.
  using CanDelay = std::function<bool(const Operation&)>;
  virtual std::vector<Operation*> make_in_place(Tensor* /*previous*/, const CanDelay&) { return {}; }

 private:
  friend class OperationDAG;
  friend class Subgraph;
};

// Iterates over a list of operations or tensors, and prefetches the next objects of the list. In a large program they
// aren't in the cache any more, and the cache misses would take longer than the work of most passes.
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
    iterator& operator++() {
      ++position;
      return *this;
    }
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
  // For an operation, also prefetches the memory after the object, where its bindings and outputs usually are.
  template <class Object> static void prefetch(const Object* object) {
    constexpr size_t cache_line_bytes = 64, operation_bytes = 640;
    constexpr size_t prefetched_bytes = std::is_same_v<Object, Tensor> ? sizeof(Tensor) : operation_bytes;
    for (size_t offset = 0; offset < prefetched_bytes; offset += cache_line_bytes)
      __builtin_prefetch(reinterpret_cast<const std::byte*>(object) + offset);
  }
  const List& list_;
};

// Returns the inputs whose values determine the output shapes if an output has a dynamic shape, otherwise an empty set.
TensorSet shape_inputs_if_dynamic(const Operation& op);

// --- Helpers for operation classes -------------------------------------------------------------------

// Logs a message with the location and the id of an invalid operation. Always returns 1, so that `validate` can return
// the result.
int reject(const Operation& op, uint32_t level, const std::string& text);

// Return 0, or log `error_text` and return 1:
// - `check_types` requires that each input and output has one of the accepted types.
// - `check_static_shapes` requires that no input has a dynamic shape.
int check_types(const Operation& op, std::span<const VELTDataType> accepted_types, const std::string& error_text);
int check_static_shapes(const Operation& op,
                        const std::string& error_text = "operation does not support dynamic shaped input");

bool has_dynamic_operand(const Operation& op);          // whether the shape or the strides of any operand are dynamic

// Whether the function that contains the operation is compiled for a single thread.
bool has_single_thread_option(const Operation& op);
// Returns the compile target of the program that contains the operation.
int32_t target_of(const Operation& op);

// Returns a text such as "[1, 2]", for descriptions of operations.
std::string format_list(const auto& numbers, const char* separator = ", ") {
  std::string text = "[";
  for (const auto value : numbers) text += (text.size() > 1 ? separator : "") + std::to_string(value);
  return text + "]";
}

// Returns the tensors that are bound to these inputs. Skips names without a binding.
TensorSet find_inputs(const Operation& op, std::initializer_list<std::string_view> names);

// Returns a kernel call for the serialized graph. The caller sets the parameters, and passes the call to
// `builder.add_operation`. `outputs` and `inputs` name the operands in the order that the kernel expects. A name that
// ends in "?" may be unbound. The version without names passes all operands, sorted by name. After
// `make_kernel_call_without_operands`, the caller adds the operands.
IR::gen::Operation make_kernel_call(const Operation& op, const TensorMap& ir_tensors, uint32_t kernel_id,
                                    std::initializer_list<std::string_view> outputs,
                                    std::initializer_list<std::string_view> inputs);
IR::gen::Operation make_kernel_call(const Operation& op, const TensorMap& ir_tensors, uint32_t kernel_id);
IR::gen::Operation make_kernel_call_without_operands(const Operation& op, uint32_t kernel_id);

// Adds a kernel call with the parameters `params` to the serialized graph. Most `generate_ir` functions only call this
// function.
template <class Record>
int emit_kernel_call(IR::gen::Builder& builder, const Operation& op, const TensorMap& ir_tensors, uint32_t kernel_id,
                     const Record& params, std::initializer_list<std::string_view> outputs,
                     std::initializer_list<std::string_view> inputs) {
  IR::gen::Operation call = make_kernel_call(op, ir_tensors, kernel_id, outputs, inputs);
  call.set_parameters(params);
  builder.add_operation(std::move(call));
  return 0;
}

// An entry of a table that maps names to codes. `find_code` returns `fallback` if the table doesn't contain the name.
struct NamedCode { std::string_view name; uint32_t code; };
inline constexpr uint32_t no_code = 9999999;
constexpr uint32_t find_code(std::span<const NamedCode> table, std::string_view name, uint32_t fallback = no_code) {
  for (const NamedCode& entry : table)
    if (entry.name == name) return entry.code;
  return fallback;
}

namespace op {

// An operation that computes nothing and has no kernel. It keeps its input tensors alive, and makes their producers run
// before the users of its output.
class nop : public Operation {
 public:
  std::string to_string() const override;
  bool can_use_view(const Tensor&, const Tensor&) const override { return false; }
  int validate() override { return 0; }
  int generate_ir(IR::gen::Builder&, const TensorMap&, TargetUnit) override { return 0; }
};

}  // namespace op
}  // namespace velt::graph_compiler
