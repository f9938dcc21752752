// Converts a function to another floating-point type: from fp32 to fp16 or bf16, or from fp16 to fp32. Intermediate
// tensors and constants change their type. The arguments of the function keep their type, so casts are added after
// inputs and before outputs.
#include "foundation/element.h"
#include "foundation/target.h"
#include "frontend/passes/kept_types.h"
#include "frontend/passes/passes.h"
#include "graph/compiler/rewrite.h"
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

// A conversion mode is the new data type, combined with these flags.
constexpr uint32_t convert_arguments = 1u << 31;   // the function's arguments change their type, too
constexpr uint32_t compute_in_fp32 = 1u << 30;     // tensors are stored in the new type, but computed in fp32

// Converts a constant to fp16. Values beyond the range of fp16 become the largest finite number, because a mask of -1e9
// would become infinite, and its product with 0 NaN. With `avoids_zero`, tiny values become the smallest positive
// number instead of 0.
template <bool avoids_zero>
bool round_to_fp16(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                   const GeneratorParams*) {
  const auto* fp32_values = reinterpret_cast<const float*>(inputs[0].data);
  auto* fp16_values = reinterpret_cast<half*>(output.data);
  const size_t count = tensor_storage_byte_size(output) / sizeof *fp16_values;
  if (convert_elements(count, VELTDataTypeFloat32, fp32_values, VELTDataTypeFloat16, fp16_values) != 0) return false;
  for (size_t i = 0; i < count; ++i) {
    const float magnitude = std::abs(fp32_values[i]);
    if (magnitude > max_fp16 && std::isfinite(magnitude))
      fp16_values[i] = to_half(std::copysign(max_fp16, fp32_values[i]));
    if (avoids_zero && magnitude > 0 && magnitude < min_positive_fp16)
      fp16_values[i] = to_half(std::copysign(min_positive_fp16, fp32_values[i]));
  }
  return true;
}

class precision_converter {
 public:
  precision_converter(Function& function, uint32_t mode, bool is_narrowing)
      : function_(function), computes_in_fp32_(is_narrowing && (mode & compute_in_fp32)),
        conversion_{.old_type = is_narrowing ? VELTDataTypeFloat32 : VELTDataTypeFloat16,
                    .new_type = mode & ~(convert_arguments | compute_in_fp32),
                    .is_narrowing = is_narrowing,
                    .converts_arguments = (mode & convert_arguments) != 0} {}

  int convert_function() {
    if (!is_floating(conversion_.new_type)) {
      function_.report_message(error, "func " + function_.name, "Precision can only change to fp16, bf16 or fp32",
                               ~uint64_t{0});
      return -1;
    }
    if (conversion_.new_type == conversion_.old_type) return 0;
    if (!convert_callees()) return -1;
    collect_boundary_tensors();
    unconverted_tensors_.collect_unconverted_tensors();
    const auto is_input_and_output = [](const Tensor* t) {
      return storage_root(t)->is_function_input && storage_root(t)->is_function_output;
    };
    if (std::any_of(boundary_inputs_.begin(), boundary_inputs_.end(), is_input_and_output) ||
        std::any_of(boundary_outputs_.begin(), boundary_outputs_.end(), is_input_and_output))
      return 0;

    if (conversion_.new_type == VELTDataTypeFloat16)
      visit_subgraphs_post_order(function_, [&](Subgraph& block) { return raise_tiny_constants(block), true; });
    visit_subgraphs_post_order(function_, [&](Subgraph& block) {
      block.visit_operations([&](Operation* op) { return convert_operation(block, *op), 0; });
      return true;
    });
    if (conversion_.converts_arguments)
      for (Tensor* input : function_.inputs) try_convert_type(*input);
    else
      for (Tensor* input : boundary_inputs_) cast_input(input);
    for (Tensor* output : boundary_outputs_)
      if (unconverted_tensors_.contains(output) == conversion_.converts_arguments) cast_output(output);
    if (conversion_.is_narrowing || !unconverted_tensors_.empty())
      visit_subgraphs_post_order(function_, [&](Subgraph& block) { return cast_unconverted_operands(block), true; });
    visit_subgraphs_post_order(function_, [&](Subgraph& block) { return cast_call_arguments(block), true; });
    visit_subgraphs_post_order(function_, [&](Subgraph& block) { return cast_around_interleaving(block), true; });
    return 1;
  }

 private:
  using Replacements = std::map<Tensor*, Tensor*, TensorById>;

  std::string conversion_name() const { return conversion_.is_narrowing ? "downconvert" : "upconvert"; }
  std::string reverse_conversion_name() const { return conversion_.is_narrowing ? "upconvert" : "downconvert"; }
  copy_description describe_cast(const std::string& purpose) const {
    return {"cast", "internal.cast", "autogenerated " + purpose};
  }

  bool try_convert_type(Tensor& tensor) const {
    if (tensor.data_type != conversion_.old_type) return false;
    tensor.data_type = conversion_.new_type;
    return true;
  }

  // Whether the tensor is the result of an operation. If a result is copied to an output buffer, it can be cast before
  // the copy. Constants and function inputs may also be copied there, but can't be cast in this way.
  static bool is_computed(const Tensor& tensor) { return !tensor.is_constant() && !tensor.is_function_input; }

  // Converts called functions before this one, because their conversion determines which of their results keep the old
  // type (see kept_types.cpp).
  bool convert_callees() {
    bool succeeded = true;
    visit_subgraphs_pre_order(function_, [&](Subgraph& block) {
      block.visit_operations([&](Operation* op) {
        Function* callee = find_callee(*op);
        return int(callee && !callee->unconverted_outputs && !(succeeded = transform_precision(*callee) >= 0));
      });
      return succeeded;
    });
    return succeeded;
  }

  // Collects the tensors between which the function computes in the new type: its inputs and outputs. Buffers are
  // copied to or from ordinary tensors, which are collected instead. States keep their type, and are converted by the
  // copies that read and write them.
  void collect_boundary_tensors() {
    for (Tensor* input : function_.inputs) {
      if (input->as_mutable()) continue;
      if (!input->is_buffer()) boundary_inputs_.insert(input);
      else
        for (Operation* user : function_.users_of(input))
          if (Tensor* tensor = user->find_output("output")) boundary_inputs_.insert(tensor);
    }
    for (Tensor* output : function_.outputs) {
      if (output->as_mutable()) continue;
      if (!output->is_buffer()) boundary_outputs_.insert(output);
      else
        for (Operation* producer : function_.producers_of(output))
          if (Tensor* tensor = producer->find_input("input"); tensor && is_computed(*tensor))
            boundary_outputs_.insert(tensor);
    }
  }

  bool must_keep_type(Tensor* tensor) const {
    if (unconverted_tensors_.contains(tensor)) return true;
    return !conversion_.converts_arguments &&
           (storage_root(tensor)->is_function_output || storage_root(tensor)->as_mutable() ||
            boundary_inputs_.contains(tensor) || boundary_outputs_.contains(tensor));
  }

  void convert_operation(Subgraph& block, Operation& op) {
    bool changed = false;
    op.set_precision(conversion_.new_type);
    for (const Operation::CarriedTensors& nested : op.carried_tensors()) enclosing_operations_[nested.subgraph] = &op;
    for (const auto& [name, tensor] : op.outputs())
      if (!must_keep_type(tensor)) changed |= try_convert_type(*tensor);
    for (const auto& [name, tensor] : op.inputs())
      if (tensor->is_constant() && tensor->data_type == conversion_.old_type &&
          !unconverted_tensors_.is_operand_unconverted(op, name))
        convert_constant(block, tensor), changed = true;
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
  bool needs_raised_constants(const Subgraph& block, const Operation& op) const {
    Tensor* const result = op.find_output("output");
    const auto needs_nonzero_result = [&](const Operation* reader) {
      return computes_root(*reader) || must_cast_operand(*reader, result);
    };
    return result && result->data_type == conversion_.old_type &&
           (computes_root(op) ||
            (can_keep_result_nonzero(op) && std::ranges::any_of(block.users_of(result), needs_nonzero_result)));
  }

  // Replaces constants that fp16 rounds to 0 by the smallest positive fp16 number. Must be called before constants are
  // converted, because other operations may read the same constants.
  void raise_tiny_constants(Subgraph& block) const {
    block.visit_operations([&](Operation* op) {
      if (!needs_raised_constants(block, *op)) return 0;
      if (auto* unary = dynamic_cast<op::unary_arithmetic*>(op); unary && unary->epsilon > 0)
        unary->epsilon = std::max(unary->epsilon, min_positive_fp16);
      for (const char* name : {"epsilon", "input0", "input1", "input2"}) {
        const Tensor* operand = op->find_input(name);
        if (!operand || !rounds_to_fp16_zero(operand)) continue;
        auto raised_constant = std::make_unique<TensorConstant>(*operand);
        raised_constant->set_constant_from_bytes(std::as_bytes(std::span(&min_positive_fp16, 1)));
        op->set_input(name, block.add_tensor(std::move(raised_constant)));
      }
      return 0;
    });
  }

  void convert_constant(Subgraph& block, Tensor* constant) {
    const auto* source_constant = static_cast<const TensorConstant*>(constant);
    auto converted = std::make_unique<TensorConstant>(*constant);
    converted->set_name(conversion_name() + "(" + constant->name() + ")");
    converted->data_type = conversion_.new_type;
    const auto avoids_zero = [](const Operation* op) { return can_keep_result_nonzero(*op); };
    if (conversion_.new_type != VELTDataTypeFloat16)
      set_copy_generator(*converted,
                         {{source_constant, plan_static_copy(view_of(*converted), view_of(*source_constant))}});
    else if (constant->num_elements() == 1 && std::ranges::any_of(block.users_of(constant), avoids_zero))
      converted->set_generator(round_to_fp16<true>, {source_constant->source});
    else
      converted->set_generator(round_to_fp16<false>, {source_constant->source});
    Tensor* added = block.add_tensor(std::move(converted));
    block.replace_tensor(constant, added, true);
    originals_[added] = constant;
  }

  void cast_input(Tensor* input) {
    if (input->data_type != conversion_.old_type) return;
    Tensor* converted =
        add_tensor_like(function_, *input, input->name() + "_" + conversion_name(), conversion_.new_type);
    function_.replace_uses(input, converted);
    insert_copy(function_, describe_cast(conversion_name()), input, converted);
    originals_[converted] = input;
  }

  void cast_output(Tensor* output) {
    if (output->data_type != conversion_.old_type) return;
    const bool keeps_type = unconverted_tensors_.contains(output);
    Tensor* computed = add_tensor_like(function_, *output, output->name() + "_" + conversion_name(),
                                       keeps_type ? conversion_.old_type : conversion_.new_type);
    if (keeps_type) {
      unconverted_tensors_.add(computed);
      try_convert_type(*output);
    }
    const bool is_function_result = function_.outputs.contains(output);
    function_.replace_tensor(output, computed, true);
    if (is_function_result) function_.outputs.erase(computed), function_.outputs.insert(output);
    insert_copy(function_, describe_cast(reverse_conversion_name()), computed, output);
  }

  // Casts a tensor that keeps its old type (see kept_types.cpp) for operations of a block that compute in the new type.
  // Returns the result of the cast. A tensor from an enclosing block is cast there, once for all iterations and nested
  // blocks, since it may be a large result of a called function. If the tensor was itself cast from integers, the new
  // cast reads these integers directly.
  Tensor* get_or_add_cast(Subgraph& block, Tensor* unconverted_tensor) {
    Tensor*& converted = casts_by_block_[&block][unconverted_tensor];
    if (converted) return converted;
    Operation* enclosing_operation = unconverted_tensor->owner == &block || unconverted_tensor->as_mutable()
                                         ? nullptr
                                         : enclosing_operations_.at(&block);
    if (enclosing_operation && !enclosing_operation->writes(unconverted_tensor)) {
      converted = get_or_add_cast(*block.parent, unconverted_tensor);
      const auto is_captured = [](const auto& operand) { return operand.first.starts_with("input"); };
      if (!enclosing_operation->reads(converted))
        enclosing_operation->set_input(
            op::numbered_name("input", std::ranges::count_if(enclosing_operation->inputs(), is_captured)), converted);
    } else {
      converted = add_tensor_like(block, *unconverted_tensor, unconverted_tensor->name() + "_" + conversion_name(),
                                  conversion_.new_type);
      const Operation* producer = block.find_sole_producer(unconverted_tensor);
      const bool was_cast_from_integers = conversion_.is_narrowing && casts_multibyte_integers(producer);
      insert_copy(block, describe_cast(conversion_name()),
                  was_cast_from_integers ? producer->input("input") : unconverted_tensor, converted);
    }
    return converted;
  }

  // Adds casts where an operation needs an operand in another type than the tensor has. Operations that cast, or prefer
  // fp32 operands, read the tensor from before its conversion if it is available in the block.
  void cast_unconverted_operands(Subgraph& block) {
    Replacements cast_back_tensors;
    block.visit_operations([&](Operation* op) {
      const bool has_converted_operands =
          op->called_function() ? !unconverted_tensors_.are_arguments_unconverted(*op) : !supports_any_type(*op);
      for (const auto& [name, binding] : op->outputs()) {
        Tensor* tensor = binding;
        const bool keeps_old_type = unconverted_tensors_.is_operand_unconverted(*op, name);
        if (unconverted_tensors_.contains(tensor) && has_converted_operands && !keeps_old_type) {
          Tensor* computed =
              add_tensor_like(block, *tensor, tensor->name() + "_" + conversion_name(), conversion_.new_type);
          op->set_output(name, computed);
          insert_copy(block, describe_cast(reverse_conversion_name()), computed, tensor);
        }
        if (tensor->data_type != conversion_.new_type || !keeps_old_type) continue;
        Tensor* original =
            add_tensor_like(block, *tensor, tensor->name() + "_" + reverse_conversion_name(), conversion_.old_type);
        op->set_output(name, original);
        insert_copy(block, describe_cast(conversion_name()), original, tensor);
        originals_[tensor] = original;
      }
      for (const auto& [name, binding] : op->inputs()) {
        Tensor* tensor = binding;
        const bool keeps_old_type = unconverted_tensors_.is_operand_unconverted(*op, name);
        if (unconverted_tensors_.contains(tensor) && !keeps_old_type &&
            (has_converted_operands || name.starts_with("loop_var"))) {
          op->set_input(name, get_or_add_cast(block, tensor));
          continue;
        }
        const bool is_cast =
            dynamic_cast<const op::copy*>(op) && op->output("output")->data_type != conversion_.new_type;
        const bool reads_original = keeps_old_type || is_cast || (conversion_.is_narrowing && op->prefers_fp32(name));
        if (tensor->data_type != conversion_.new_type || !reads_original) continue;
        Tensor* original = find_original(*tensor, block);
        if (!original && keeps_old_type) {
          Tensor*& cast_back = cast_back_tensors[tensor];
          if (!cast_back) {
            cast_back =
                add_tensor_like(block, *tensor, tensor->name() + "_" + reverse_conversion_name(), conversion_.old_type);
            insert_copy(block, describe_cast(reverse_conversion_name()), tensor, cast_back);
          }
          original = cast_back;
        }
        if (original) op->set_input(name, original);
      }
      return 0;
    });
  }

  // Copies to and from interleaved buffers can't convert types. If the types differ, adds a cast before or after the
  // copy.
  void cast_around_interleaving(Subgraph& block) {
    block.visit_operations([&](Operation* op) {
      Tensor *input = op->find_input("input"), *output = op->find_output("output");
      if (!dynamic_cast<const op::copy_interleave*>(op) || input->data_type == output->data_type) return 0;
      if (op::copy_interleave::is_interleaved(*input)) {
        Tensor* deinterleaved = add_tensor_like(block, *output, output->name() + "_from_groups", input->data_type);
        op->set_output("output", deinterleaved);
        insert_copy(block, describe_cast("conversion behind groups"), deinterleaved, output);
      } else {
        Tensor* converted_input = add_tensor_like(block, *input, input->name() + "_for_groups", output->data_type);
        insert_copy(block, describe_cast("conversion for groups"), input, converted_input);
        op->set_input("input", converted_input);
      }
      return 0;
    });
  }

  // Casts the arguments of calls to the types that the called functions expect after their conversion.
  void cast_call_arguments(Subgraph& block) {
    block.visit_operations([&](Operation* op) {
      const Function* callee = find_callee(*op);
      if (!callee) return 0;
      for (const Tensor* argument : callee->inputs) {
        const VELTDataType type = argument->data_type;
        Tensor* operand = op->find_input(argument->name());
        if (!operand || operand->data_type == type) continue;
        Tensor* converted = find_original(*operand, block);
        if (!converted || converted->data_type != type) {
          converted = add_tensor_like(block, *operand, operand->name() + "_for_call", type);
          insert_copy(block, describe_cast("conversion for a call"), operand, converted);
        }
        op->set_input(argument->name(), converted);
      }
      return 0;
    });
  }

  // Returns the tensor from which `converted` was cast. Returns null if there is none, or if the block can't read it.
  Tensor* find_original(Tensor& converted, const Subgraph& block) const {
    const auto found = originals_.find(&converted);
    return found != originals_.end() && (found->second->is_constant() || found->second->owner == &block) ? found->second
                                                                                                         : nullptr;
  }

  Function& function_;
  const bool computes_in_fp32_;
  const type_conversion conversion_;
  unconverted_tensors unconverted_tensors_{function_, conversion_};
  TensorSet boundary_inputs_, boundary_outputs_;
  Replacements originals_;                             // for each converted tensor, the tensor before the conversion
  std::map<const Subgraph*, Replacements> casts_by_block_;          // by the block that reads the casts, and the tensor
                                                                    // that is cast
  std::map<const Subgraph*, Operation*> enclosing_operations_;  // the operation that executes each nested block
};

}  // namespace

int transform_precision(Function& function) {
  if (function.unconverted_outputs) return 0;            // this function was already converted, before a function that
                                                         // calls it
  function.unconverted_outputs.emplace();
  const target_hardware hardware = get_target_hardware(function.target());
  const auto downconvert = uint32_t(function.options()->downconvert_mode);
  auto upconvert = uint32_t(function.options()->upconvert_mode);
  // On processors without instructions that convert fp16, fp32 is faster.
  if (upconvert == 0 && hardware.is_host && !(hardware.features & target_hardware::half_conversion))
    upconvert = VELTDataTypeFloat32;
  if (downconvert == 0 && upconvert == 0) return 0;
  if ((downconvert & ~compute_in_fp32) == VELTDataTypeBFloat16 && hardware.vxa_generation < 3) return 0;
  if (downconvert == 0 && (hardware.features & target_hardware::half_arithmetic)) {
    function.report_message(error, "func " + function.name,
                            "Upconversion to fp32 is only allowed when targeting devices without fp16 support",
                            ~uint64_t{0});
    return -1;
  }
  return precision_converter(function, downconvert ? downconvert : upconvert, downconvert != 0).convert_function();
}

}  // namespace velt::graph_compiler
