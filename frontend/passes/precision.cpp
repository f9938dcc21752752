// Converts a function to another floating-point type: from fp32 to fp16 or bf16, or from fp16 to fp32. Intermediate
// tensors and constants change their type. The arguments of the function keep their type, so casts are added after
// inputs and before outputs.
#include "foundation/element.h"
#include "foundation/target.h"
#include "frontend/passes/kept_types.h"
#include "frontend/passes/passes.h"
#include "graph/compiler/rewrite.h"
#include "graph/compiler/traversal.h"
#include "kernels/conversion/conversion.h"
#include "ops/arithmetic/unary_op.h"
#include "ops/control/control_op.h"
#include "ops/data_movement/copy_op.h"
#include "ops/data_movement/insert_copy.h"
#include "ops/data_movement/interleave_op.h"
#include "ops/data_movement/static_copy.h"

#include <algorithm>
#include <cmath>
#include <ranges>

namespace velt::graph_compiler {
namespace {

// A conversion mode, as the compile options state it, is the new data type combined with these flags.
constexpr uint32_t convert_arguments = 1u << 31;   // the function's arguments change their type, too
constexpr uint32_t compute_in_fp32 = 1u << 30;     // tensors are stored in the new type, but computed in fp32

// Computes a constant in fp16 from the same constant in fp32. `inputs[0]` has the fp32 values, and the fp16 values are
// written to `output`. Values beyond the range of fp16 become the largest finite number, because a mask of -1e9 would
// become infinite, and its product with 0 NaN. With `avoids_zero`, tiny values become the smallest positive number
// instead of 0, with their sign.
template <bool avoids_zero>
bool round_to_fp16(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                   const GeneratorParams*) {
  const auto* fp32_values = reinterpret_cast<const float*>(inputs[0].data);
  auto* fp16_values = reinterpret_cast<half*>(output.data);
  const size_t count = tensor_storage_byte_size(output) / sizeof *fp16_values;
  if (convert_elements(count, VELTDataTypeFloat32, fp32_values, VELTDataTypeFloat16, fp16_values) != 0) return false;
  for (size_t i = 0; i < count; ++i) {
    const float value = fp32_values[i];
    const float magnitude = std::abs(value);
    const bool is_too_large = magnitude > max_fp16 && std::isfinite(magnitude);
    const bool is_too_small = magnitude > 0 && magnitude < min_positive_fp16;
    if (is_too_large) fp16_values[i] = to_half(std::copysign(max_fp16, value));
    if (is_too_small && avoids_zero) fp16_values[i] = to_half(std::copysign(min_positive_fp16, value));
  }
  return true;
}

// Converts the tensors and constants of a function. Then adds casts where an operand still has another type than the
// operation expects.
class precision_converter {
 public:
  // Converts from fp32 to a narrower type, or from fp16 to fp32.
  precision_converter(Function& function, VELTDataType old_type, uint32_t mode)
      : function_(function),
        conversion_{.old_type = old_type,
                    .new_type = mode & ~(convert_arguments | compute_in_fp32),
                    .is_narrowing = old_type == VELTDataTypeFloat32,
                    .converts_arguments = (mode & convert_arguments) != 0},
        computes_in_fp32_(conversion_.is_narrowing && (mode & compute_in_fp32) != 0) {}

  // Converts the tensors and constants of the function to another floating-point type, and adds casts where an operand
  // must keep the old type. Returns 1 if the function was converted, and 0 if it didn't change. Reports an error and
  // returns -1 if the new type isn't supported.
  int convert_function() {
    if (!is_floating(conversion_.new_type)) {
      function_.report_message(error, "func " + function_.name, "Precision can only change to fp16, bf16 or fp32",
                               no_model_operation);
      return -1;
    }
    if (conversion_.new_type == conversion_.old_type) return 0;
    if (!convert_callees()) return -1;
    collect_boundary_tensors();
    unconverted_tensors_.collect_unconverted_tensors();
    if (returns_own_input()) return 0;                 // such functions aren't converted

    // Some constants, such as an epsilon in a denominator, must not become 0 in fp16.
    if (conversion_.new_type == VELTDataTypeFloat16)
      for_each_operation(function_, [&](Operation& op) { raise_tiny_constants(op); });
    for_each_operation(function_, [&](Operation& op) { convert_operation(op); });
    convert_or_cast_arguments();
    // After narrowing, some operations still need fp32 operands. After widening, only tensors that keep their type can
    // differ from what operations expect.
    if (conversion_.is_narrowing || !unconverted_tensors_.empty())
      for_each_operation(function_, [&](Operation& op) { cast_operands(op); });
    // Called functions may expect other types, and copies of interleaved buffers can't convert types.
    for_each_operation(function_, [&](Operation& op) { cast_call_arguments(op); });
    for_each_operation(function_, [&](Operation& op) { cast_around_interleaving(op); });
    return 1;
  }

 private:
  using Replacements = std::map<Tensor*, Tensor*, TensorById>;

  // --- Helpers for casts ---

  std::string conversion_name() const { return conversion_.is_narrowing ? "downconvert" : "upconvert"; }
  std::string reverse_conversion_name() const { return conversion_.is_narrowing ? "upconvert" : "downconvert"; }
  static copy_description describe_cast(const std::string& purpose) {
    return {.kind = "cast", .type = "internal.cast", .location = "autogenerated " + purpose};
  }

  // Add a tensor for the elements of `tensor` in the new or the old type.
  Tensor* add_tensor_in_new_type(Subgraph& block, const Tensor& tensor) const {
    return add_tensor_like(block, tensor, tensor.name() + "_" + conversion_name(), conversion_.new_type);
  }
  Tensor* add_tensor_in_old_type(Subgraph& block, const Tensor& tensor) const {
    return add_tensor_like(block, tensor, tensor.name() + "_" + reverse_conversion_name(), conversion_.old_type);
  }
  // Add a cast between two existing tensors. `output` has the new or the old type.
  void insert_cast_to_new_type(Subgraph& block, Tensor* input, Tensor* output) const {
    insert_copy(block, describe_cast(conversion_name()), input, output);
  }
  void insert_cast_to_old_type(Subgraph& block, Tensor* input, Tensor* output) const {
    insert_copy(block, describe_cast(reverse_conversion_name()), input, output);
  }

  bool try_convert_type(Tensor& tensor) const {
    if (tensor.data_type != conversion_.old_type) return false;
    tensor.data_type = conversion_.new_type;
    return true;
  }

  // --- Converting tensors ---

  // Whether the tensor is the result of an operation. If a result is copied to an output buffer, it can be cast before
  // the copy. Constants and function inputs may also be copied there, but can't be cast in this way.
  static bool is_computed(const Tensor& tensor) { return !tensor.is_constant() && !tensor.is_function_input; }

  // Converts called functions before this one, because their conversion determines which of their results keep the old
  // type (see kept_types.cpp).
  bool convert_callees() {
    for (const Operation* call : find_calls(function_)) {
      Function* const callee = find_callee(*call);
      const bool was_converted = callee && callee->unconverted_outputs;
      if (!callee || was_converted) continue;
      if (transform_precision(*callee) < 0) return false;
    }
    return true;
  }

  // Collects the inputs and outputs of the function, at which tensors are cast from or to the type of the caller.
  // Buffers, which have a memory layout of their own, are copied to or from ordinary tensors, so these are collected
  // instead. States, which keep their values between executions, aren't collected: they are converted by the copies
  // that read and write them.
  void collect_boundary_tensors() {
    for (Tensor* input : function_.inputs) {
      const bool is_state = input->as_state() != nullptr;
      if (is_state) continue;
      if (!input->is_buffer()) {
        boundary_inputs_.insert(input);
        continue;
      }
      for (const Operation* reader : function_.users_of(input)) {
        Tensor* const copied_input = reader->find_output("output");
        if (copied_input) boundary_inputs_.insert(copied_input);
      }
    }
    for (Tensor* output : function_.outputs) {
      const bool is_state = output->as_state() != nullptr;
      if (is_state) continue;
      if (!output->is_buffer()) {
        boundary_outputs_.insert(output);
        continue;
      }
      for (const Operation* producer : function_.producers_of(output)) {
        Tensor* const copied_tensor = producer->find_input("input");
        if (copied_tensor && is_computed(*copied_tensor)) boundary_outputs_.insert(copied_tensor);
      }
    }
  }

  bool returns_own_input() const {
    const auto is_input_and_output = [](const Tensor* tensor) {
      const Tensor* root = storage_root(tensor);
      return root->is_function_input && root->is_function_output;
    };
    return std::ranges::any_of(boundary_inputs_, is_input_and_output) ||
           std::ranges::any_of(boundary_outputs_, is_input_and_output);
  }

  // Whether the tensor itself keeps its old type: because of its values, or because callers of the function access it.
  bool must_keep_type(Tensor* tensor) const {
    if (unconverted_tensors_.contains(tensor)) return true;
    if (conversion_.converts_arguments) return false;
    const Tensor* root = storage_root(tensor);
    if (root->is_function_output || root->as_state()) return true;
    return boundary_inputs_.contains(tensor) || boundary_outputs_.contains(tensor);
  }

  // Changes the type of an operation's results, and of the constants that it reads, to the new floating-point type.
  // Tensors that must keep the old type are skipped. `cast_operands` later adds casts where an operand still has
  // another type than the operation needs.
  void convert_operation(Operation& op) {
    op.set_precision(conversion_.new_type);            // for operations that store the type of their results themselves
    // `get_or_add_cast` needs the operations that execute nested blocks.
    for (const Operation::NestedSubgraph& nested : op.nested_subgraphs()) enclosing_operations_[nested.subgraph] = &op;
    bool changed = false;
    for (const auto& [name, output] : op.outputs())
      if (!must_keep_type(output) && try_convert_type(*output)) changed = true;
    for (const auto& [name, binding] : op.inputs()) {
      Tensor* const input = binding;
      const bool has_old_type = input->data_type == conversion_.old_type;
      if (!input->is_constant() || !has_old_type || unconverted_tensors_.is_operand_unconverted(op, name)) continue;
      convert_constant(*op.owner, input);
      changed = true;
    }
    // The operation reads and writes the new type, but its kernel computes in fp32.
    if (computes_in_fp32_ && changed) op.compute_type = VELTDataTypeFloat32;
  }

  // Whether the tensor keeps its old type, but the operation reads it in the new type.
  bool must_cast_operand(const Operation& op, Tensor* tensor) const {
    const auto is_read_in_new_type = [&](const auto& operand) {
      return operand.second == tensor && !unconverted_tensors_.is_operand_unconverted(op, operand.first);
    };
    return unconverted_tensors_.contains(tensor) && std::ranges::any_of(op.inputs(), is_read_in_new_type);
  }

  // Whether constants that keep a result from being 0, such as the epsilon of a normalization, must be raised because
  // fp16 rounds them to 0. For example, the reciprocal root of 1e-12 is infinite in fp16, and its product with a row of
  // zeros is NaN. The constants are also raised if the result stays fp32, but another operation reads it in fp16.
  bool needs_raised_constants(const Operation& op) const {
    Tensor* const result = op.find_output("output");
    if (!result || result->data_type != conversion_.old_type) return false;
    if (computes_root(op)) return true;
    if (!can_keep_result_nonzero(op)) return false;
    return std::ranges::any_of(op.owner->users_of(result), [&](const Operation* reader) {
      return computes_root(*reader) || must_cast_operand(*reader, result);
    });
  }

  // Replaces constants that fp16 rounds to 0 by the smallest positive fp16 number. Must be called before constants are
  // converted, because other operations may read the same constants.
  void raise_tiny_constants(Operation& op) const {
    if (!needs_raised_constants(op)) return;
    auto* unary = dynamic_cast<op::unary_arithmetic*>(&op);
    if (unary && unary->epsilon > 0) unary->epsilon = std::max(unary->epsilon, min_positive_fp16);
    for (const char* name : {"epsilon", "input0", "input1", "input2"}) {
      const Tensor* operand = op.find_input(name);
      if (!operand || !rounds_to_fp16_zero(operand)) continue;
      auto raised_constant = std::make_unique<TensorConstant>(*operand);
      raised_constant->set_constant_from_bytes(std::as_bytes(std::span(&min_positive_fp16, 1)));
      op.set_input(name, op.owner->add_tensor(std::move(raised_constant)));
    }
  }

  // Replaces a constant by one of the new type in the whole block.
  void convert_constant(Subgraph& block, Tensor* constant) {
    auto converted = std::make_unique<TensorConstant>(*constant);
    converted->set_name(conversion_name() + "(" + constant->name() + ")");
    converted->data_type = conversion_.new_type;
    const auto needs_nonzero_constant = [](const Operation* user) { return can_keep_result_nonzero(*user); };
    const bool avoids_zero =
        constant->num_elements() == 1 && std::ranges::any_of(block.users_of(constant), needs_nonzero_constant);
    set_converted_data(*converted, static_cast<const TensorConstant&>(*constant), avoids_zero);
    Tensor* const added_constant = block.add_tensor(std::move(converted));
    block.replace_tensor(constant, added_constant);
    originals_[added_constant] = constant;
  }

  // Sets a function that computes the data of `converted` from those of `original` when the graph is written.
  static void set_converted_data(TensorConstant& converted, const TensorConstant& original, bool avoids_zero) {
    if (converted.data_type != VELTDataTypeFloat16)
      set_copy_generator(converted, {{&original, plan_static_copy(view_of(converted), view_of(original))}});
    else if (avoids_zero) converted.set_generator(round_to_fp16<true>, {original.source});
    else converted.set_generator(round_to_fp16<false>, {original.source});
  }

  // --- Arguments of the function ---

  void convert_or_cast_arguments() {
    if (conversion_.converts_arguments)
      for (Tensor* input : function_.inputs) try_convert_type(*input);
    else
      for (Tensor* input : boundary_inputs_) cast_function_input(input);
    for (Tensor* output : boundary_outputs_) {
      const bool is_computed_in_new_type = !unconverted_tensors_.contains(output);
      const bool is_returned_in_new_type = conversion_.converts_arguments;
      if (is_computed_in_new_type != is_returned_in_new_type) cast_function_output(output);
    }
  }

  // Lets all operations that read the input read a tensor of the new type instead, to which the input is cast.
  void cast_function_input(Tensor* input) {
    if (input->data_type != conversion_.old_type) return;
    Tensor* const converted = add_tensor_in_new_type(function_, *input);
    function_.replace_uses(input, converted);
    insert_cast_to_new_type(function_, input, converted);
    originals_[converted] = input;
  }

  // Adds a cast before an output of the function, because the function returns another type than it computes in. The
  // operation that computes the output then writes a new tensor, which is cast to the output.
  //
  // Usually, the function computes in the new type and returns the old one. The opposite is the case if the value must
  // keep its old type, but arguments are converted. The names of tensor and cast are the same in both cases.
  void cast_function_output(Tensor* output) {
    if (output->data_type != conversion_.old_type) return;
    const bool is_computed_in_old_type = unconverted_tensors_.contains(output);
    const VELTDataType computed_type = is_computed_in_old_type ? conversion_.old_type : conversion_.new_type;
    Tensor* const computed =
        add_tensor_like(function_, *output, output->name() + "_" + conversion_name(), computed_type);
    if (is_computed_in_old_type) {
      unconverted_tensors_.add(computed);
      output->data_type = conversion_.new_type;
    }
    const bool is_function_result = function_.outputs.contains(output);
    function_.replace_tensor(output, computed);
    // `replace_tensor` has also replaced the result of the function, which must still be `output`. Tensors that are
    // copied to an output buffer aren't results themselves.
    if (is_function_result) {
      function_.outputs.erase(computed);
      function_.outputs.insert(output);
    }
    insert_copy(function_, describe_cast(reverse_conversion_name()), computed, output);
  }

  // --- Operands that keep their type ---

  // Casts a tensor that keeps its old type (see kept_types.cpp) for operations of a block that compute in the new type.
  // Returns the result of the cast. A tensor from an enclosing block is cast there, once for all iterations and nested
  // blocks, since it may be a large result of a called function.
  Tensor* get_or_add_cast(Subgraph& block, Tensor* tensor) {
    // The reference stays valid while casts are added in enclosing blocks, since a std::map doesn't move entries.
    Tensor*& converted = casts_by_block_[&block][tensor];
    if (converted) return converted;
    const bool belongs_to_block = tensor->owner == &block || tensor->as_state();
    Operation* const enclosing_operation = belongs_to_block ? nullptr : enclosing_operations_.at(&block);
    const bool is_from_enclosing_block = enclosing_operation && !enclosing_operation->writes(tensor);
    if (is_from_enclosing_block) converted = cast_in_enclosing_block(*enclosing_operation, tensor);
    else converted = add_cast(block, tensor);
    return converted;
  }

  // Casts a tensor in the block of `enclosing_operation`, and passes the result to the blocks that the operation
  // executes.
  Tensor* cast_in_enclosing_block(Operation& enclosing_operation, Tensor* tensor) {
    Tensor* const converted = get_or_add_cast(*enclosing_operation.owner, tensor);
    if (enclosing_operation.reads(converted)) return converted;
    const auto is_captured = [](const auto& operand) { return operand.first.starts_with("input"); };
    const auto captured_count = size_t(std::ranges::count_if(enclosing_operation.inputs(), is_captured));
    enclosing_operation.set_input(op::numbered_name("input", captured_count), converted);
    return converted;
  }

  Tensor* add_cast(Subgraph& block, Tensor* tensor) const {
    Tensor* const converted = add_tensor_in_new_type(block, *tensor);
    // If the tensor was itself cast from integers, the new cast reads these integers directly.
    const Operation* producer = block.find_sole_producer(tensor);
    const bool was_cast_from_integers = conversion_.is_narrowing && casts_multibyte_integers(producer);
    Tensor* const source = was_cast_from_integers ? producer->input("input") : tensor;
    insert_cast_to_new_type(block, source, converted);
    return converted;
  }

  // The floating-point type in which an operation reads or writes an operand.
  enum class expected_type { old_type, new_type, any };

  // Adds casts where an operation reads or writes an operand in another floating-point type than the tensor has. The
  // function has been converted from an old type to a new one, but some tensors and operations keep the old type.
  void cast_operands(Operation& op) {
    // Control flow and copies accept operands of any type. Other operations expect the new type.
    const bool has_converted_operands =
        op.called_function() ? !unconverted_tensors_.are_arguments_unconverted(op) : !supports_any_type(op);
    const expected_type usual_type = has_converted_operands ? expected_type::new_type : expected_type::any;
    const auto find_expected_type = [&](std::string_view name) {
      return unconverted_tensors_.is_operand_unconverted(op, name) ? expected_type::old_type : usual_type;
    };
    for (const auto& [name, output] : op.outputs()) cast_output(op, name, output, find_expected_type(name));
    for (const auto& [name, input] : op.inputs()) {
      expected_type type = find_expected_type(name);
      // The initial value of a loop variable must have the type of the variable.
      const bool is_initial_value = name.starts_with("loop_var");
      if (is_initial_value && type == expected_type::any) type = expected_type::new_type;
      cast_input(op, name, input, type);
    }
  }

  // Adds a cast after an operation if it writes the output `name` in another floating-point type than `tensor` has. The
  // operation then writes a new tensor, which is cast to `tensor`. The function is being converted from an old type to
  // a new one, but some tensors and operations keep the old type.
  void cast_output(Operation& op, std::string_view name, Tensor* tensor, expected_type written_type) {
    Subgraph& block = *op.owner;
    const bool was_converted = tensor->data_type == conversion_.new_type;
    if (written_type == expected_type::old_type && was_converted) {
      Tensor* const written_tensor = add_tensor_in_old_type(block, *tensor);
      op.set_output(name, written_tensor);
      insert_cast_to_new_type(block, written_tensor, tensor);
      originals_[tensor] = written_tensor;             // operations that need the old type read this tensor
    }
    if (written_type == expected_type::new_type && unconverted_tensors_.contains(tensor)) {
      Tensor* const written_tensor = add_tensor_in_new_type(block, *tensor);
      op.set_output(name, written_tensor);
      insert_cast_to_old_type(block, written_tensor, tensor);
    }
  }

  // Adds a cast before an operation if it reads the input `name` in another floating-point type than `tensor` has. The
  // function is being converted from an old type to a new one, but some tensors and operations keep the old type.
  // `read_type` is the type that the operation needs, or `any`.
  void cast_input(Operation& op, std::string_view name, Tensor* tensor, expected_type read_type) {
    Subgraph& block = *op.owner;
    if (read_type == expected_type::new_type && unconverted_tensors_.contains(tensor)) {
      op.set_input(name, get_or_add_cast(block, tensor));
      return;
    }
    const bool was_converted = tensor->data_type == conversion_.new_type;
    if (!was_converted) return;
    // If the tensor was itself cast from the old type, the operation can read the source of this cast. It does so if it
    // needs the old type, is a cast itself, or is more precise with fp32 operands.
    const bool needs_old_type = read_type == expected_type::old_type;
    const bool reads_original = needs_old_type || prefers_original(op, name);
    Tensor* const original = reads_original ? find_original(*tensor, block) : nullptr;
    if (original) op.set_input(name, original);
    else if (needs_old_type) op.set_input(name, get_or_add_reverse_cast(block, tensor));
  }

  // Whether the operation should read an operand from before its conversion if possible: the operation is a cast, or is
  // more precise with fp32 operands.
  bool prefers_original(const Operation& op, std::string_view name) const {
    const bool is_cast =
        dynamic_cast<const op::copy*>(&op) && op.output("output")->data_type != conversion_.new_type;
    return is_cast || (conversion_.is_narrowing && op.prefers_fp32(name));
  }

  // Casts a converted tensor back to the old type. Returns the result of the cast.
  Tensor* get_or_add_reverse_cast(Subgraph& block, Tensor* converted) {
    Tensor*& cast_back = reverse_casts_by_block_[&block][converted];
    if (cast_back) return cast_back;
    cast_back = add_tensor_in_old_type(block, *converted);
    insert_cast_to_old_type(block, converted, cast_back);
    return cast_back;
  }

  // Adds a cast before or after a copy to or from an interleaved buffer if its input and output have different types,
  // because such a copy can't convert types. An interleaved buffer stores several elements along a dimension next to
  // each other. The cast is always on the side of the ordinary tensor.
  static void cast_around_interleaving(Operation& op) {
    if (!dynamic_cast<const op::copy_interleave*>(&op)) return;
    Subgraph& block = *op.owner;
    Tensor* const input = op.input("input");
    Tensor* const output = op.output("output");
    if (input->data_type == output->data_type) return;
    if (op::copy_interleave::is_interleaved(*input)) {
      Tensor* const deinterleaved = add_tensor_like(block, *output, output->name() + "_from_groups", input->data_type);
      op.set_output("output", deinterleaved);
      insert_copy(block, describe_cast("conversion behind groups"), deinterleaved, output);
    } else {
      Tensor* const converted_input = add_tensor_like(block, *input, input->name() + "_for_groups", output->data_type);
      insert_copy(block, describe_cast("conversion for groups"), input, converted_input);
      op.set_input("input", converted_input);
    }
  }

  // Casts the arguments of a call to the types that the called function expects. This function and the called one are
  // converted to another floating-point type, but some tensors keep the old type. `find_original` returns the tensor
  // from which another one was cast.
  void cast_call_arguments(Operation& op) const {
    const Function* callee = find_callee(op);
    if (!callee) return;
    Subgraph& block = *op.owner;
    for (const Tensor* parameter : callee->inputs) {
      const VELTDataType expected_type = parameter->data_type;
      Tensor* const argument = op.find_input(parameter->name());
      if (!argument || argument->data_type == expected_type) continue;
      // The argument may itself have been cast from the expected type.
      Tensor* converted = find_original(*argument, block);
      if (!converted || converted->data_type != expected_type) {
        converted = add_tensor_like(block, *argument, argument->name() + "_for_call", expected_type);
        insert_copy(block, describe_cast("conversion for a call"), argument, converted);
      }
      op.set_input(parameter->name(), converted);
    }
  }

  // Returns the tensor from which `converted` was cast. Returns null if there is none, or if the block can't read it.
  Tensor* find_original(Tensor& converted, const Subgraph& block) const {
    const auto found = originals_.find(&converted);
    if (found == originals_.end()) return nullptr;
    Tensor* const original = found->second;
    const bool can_block_read_original = original->is_constant() || original->owner == &block;
    return can_block_read_original ? original : nullptr;
  }

  Function& function_;
  const type_conversion conversion_;
  const bool computes_in_fp32_;
  unconverted_tensors unconverted_tensors_{function_, conversion_};
  TensorSet boundary_inputs_, boundary_outputs_;
  Replacements originals_;                             // for each converted tensor, the tensor before the conversion
  // The results of casts to the new type and back: by the block that reads them, and the tensor that is cast.
  std::map<const Subgraph*, Replacements> casts_by_block_, reverse_casts_by_block_;
  std::map<const Subgraph*, Operation*> enclosing_operations_;  // the operation that executes each nested block
};

}  // namespace

// Converts the function to the floating-point type that the compile options ask for: from fp32 to fp16 or bf16
// (narrowing), or from fp16 to fp32 (widening). Each option is 0, or the new type combined with flags such as
// `compute_in_fp32`. Returns 1 if the function changed, 0 if it didn't, and -1 after an error.
int transform_precision(Function& function) {
  // The conversion of another function that calls this one may have converted it already.
  const bool was_converted = function.unconverted_outputs.has_value();
  if (was_converted) return 0;
  function.unconverted_outputs.emplace();
  const target_hardware hardware = get_target_hardware(function.target());
  const auto narrowing_mode = uint32_t(function.options()->downconvert_mode);
  if (narrowing_mode != 0) {
    const bool is_bf16 = (narrowing_mode & ~compute_in_fp32) == VELTDataTypeBFloat16;
    const bool supports_bf16 = hardware.vxa_generation >= 3;  // the VXA is a matrix accelerator
    if (is_bf16 && !supports_bf16) return 0;
    return precision_converter(function, VELTDataTypeFloat32, narrowing_mode).convert_function();
  }

  auto widening_mode = uint32_t(function.options()->upconvert_mode);
  // On processors without instructions that convert fp16, fp32 is faster.
  const bool can_convert_fp16 = (hardware.features & target_hardware::half_conversion) != 0;
  if (widening_mode == 0 && hardware.is_host && !can_convert_fp16) widening_mode = VELTDataTypeFloat32;
  if (widening_mode == 0) return 0;
  const bool computes_fp16 = (hardware.features & target_hardware::half_arithmetic) != 0;
  if (computes_fp16) {
    function.report_message(error, "func " + function.name,
                            "Upconversion to fp32 is only allowed when targeting devices without fp16 support",
                            no_model_operation);
    return -1;
  }
  return precision_converter(function, VELTDataTypeFloat16, widening_mode).convert_function();
}

}  // namespace velt::graph_compiler
