// Changes the floating-point type that a function computes in: an fp32 model runs in half precision, or an fp16 model
// in fp32. Intermediate tensors get the new type, constants are converted when they are written, and casts keep the
// types of the function's arguments.
#include "foundation/element.h"
#include "foundation/target.h"
#include "frontend/passes/passes.h"
#include "graph/compiler/rewrite.h"
#include "kernels/conversion/conversion.h"
#include "ops/arithmetic/unary_op.h"
#include "ops/control/control_op.h"
#include "ops/data_movement/copy_op.h"
#include "ops/data_movement/insert_copy.h"
#include "ops/data_movement/interleave_op.h"
#include "ops/data_movement/static_copy.h"
#include "ops/reduction/reduce_op.h"

#include <algorithm>
#include <cmath>
#include <ranges>

namespace velt::graph_compiler {
namespace {

// A mode is a data type with two flags.
constexpr uint32_t convert_arguments = 1u << 31;   // arguments change their types too
constexpr uint32_t compute_in_fp32 = 1u << 30;     // only storage gets smaller

// Operators in which a single tiny number mostly keeps others from 0, and so must not become it.
constexpr std::string_view guarding[] = {"add", "maximum", "real_div", "sub"};

constexpr float largest = 65504, smallest = 0x1p-24f;      // numbers of fp16

// Operators whose results soon are beyond fp16, and those that bring such numbers back or turn with them.
constexpr std::string_view growing[] = {"conv", "exp", "linear", "matmul", "mul", "pow", "square"};
constexpr std::string_view returning[] = {"cos", "log", "rsqrt", "sin", "sqrt"};

bool is_one_of(std::span<const std::string_view> kinds, const Operation& op) {
  return std::ranges::find(kinds, std::string_view(op.kind)) != kinds.end();
}

// Blocks, what closes them, called functions and copies.
bool takes_any_type(const Operation& op) {
  return dynamic_cast<const op::control_flow*>(&op) || dynamic_cast<const op::copy*>(&op);
}

// What fp16 has no number for takes the nearest one: masks of -1e9 would become infinite, and their products with 0 no
// numbers.
template <bool keeps_from_0>
bool round_to_fp16(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                   const GeneratorRecord*) {
  const auto* wide = reinterpret_cast<const float*>(inputs[0].data);
  auto* narrow = reinterpret_cast<half*>(output.data);
  const size_t count = tensor_storage_byte_size(output) / sizeof *narrow;
  if (convert_elements(count, VELTDataTypeFloat32, wide, VELTDataTypeFloat16, narrow) != 0) return false;
  for (size_t i = 0; i < count; ++i) {
    const float size = std::abs(wide[i]);
    if (size > largest && std::isfinite(size)) narrow[i] = to_half(std::copysign(largest, wide[i]));
    if (keeps_from_0 && size > 0 && size < smallest) narrow[i] = to_half(std::copysign(smallest, wide[i]));
  }
  return true;
}

class precision_change {
 public:
  precision_change(Function& function, uint32_t mode, bool down)
      : function_(function), mode_(mode), down_(down), from_(down ? VELTDataTypeFloat32 : VELTDataTypeFloat16),
        to_(mode & ~(convert_arguments | compute_in_fp32)) {}

  int run() {
    if (!is_floating(to_)) {
      function_.report_message(error, "func " + function_.name, "Precision can only change to fp16, bf16 or fp32",
                               ~uint64_t{0});
      return -1;
    }
    if (to_ == from_) return 0;
    if (!settle_callees()) return -1;
    find_boundary();
    find_loop_variables();
    if (down_) find_exact_operations();
    find_counts(false);
    for (Tensor* output : function_.outputs)
      if (counts_.contains(output)) function_.counts->insert(output);
    find_counts(true);
    const auto is_both = [](const Tensor* t) {
      return storage_root(t)->is_function_input && storage_root(t)->is_function_output;
    };
    if (std::any_of(inputs_.begin(), inputs_.end(), is_both) || std::any_of(outputs_.begin(), outputs_.end(), is_both))
      return 0;

    post_order(function_, [&](Subgraph& block) { return raise_bounds(block), true; });
    post_order(function_, [&](Subgraph& block) {
      block.visit_operations([&](Operation* op) { return convert(block, *op), 0; });
      return true;
    });
    const bool keeps_arguments = !(mode_ & convert_arguments);
    if (keeps_arguments)
      for (Tensor* input : inputs_) cast_input(input);
    else
      for (Tensor* input : function_.inputs) retype(*input);
    for (Tensor* output : outputs_)
      if (counts_.contains(output) != keeps_arguments) cast_output(output);
    if (down_ || !counts_.empty()) post_order(function_, [&](Subgraph& block) { return keep_types(block), true; });
    post_order(function_, [&](Subgraph& block) { return match_calls(block), true; });
    post_order(function_, [&](Subgraph& block) { return cast_beside_groups(block), true; });
    return 1;
  }

 private:
  using Replacements = std::map<Tensor*, Tensor*, TensorById>;
  struct loop_variable {
    const op::while_loop* loop;
    Tensor *first, *variable, *next;               // values
  };

  std::string verb() const { return down_ ? "downconvert" : "upconvert"; }
  std::string reverse_verb() const { return down_ ? "upconvert" : "downconvert"; }
  copy_description cast(const std::string& what) const { return {"cast", "internal.cast", "autogenerated " + what}; }

  bool retype(Tensor& tensor) const {
    if (tensor.data_type != from_) return false;
    tensor.data_type = to_;
    return true;
  }

  // What is copied into a buffer may be a constant or an input, which no result can be cast into.
  static bool is_computed(const Tensor& tensor) { return !tensor.is_constant() && !tensor.is_function_input; }

  // Called functions come first, as they know which of their results are class numbers.
  bool settle_callees() {
    bool settled = true;
    pre_order(function_, [&](Subgraph& block) {
      block.visit_operations([&](Operation* op) {
        Function* callee = callee_of(*op);
        return int(callee && !callee->counts && !(settled = transform_precision(*callee) >= 0));
      });
      return settled;
    });
    return settled;
  }
  Function* callee_of(const Operation& op) const {               // null where the program lacks it: validation tells
    const std::string* name = op.called_function();
    return name ? function_.program()->find_function(*name) : nullptr;
  }

  // Where the function's own type begins. A buffer is copied into a tensor of its type first, and out of one last; a
  // state keeps its type, and the copies that read and write it convert.
  void find_boundary() {
    for (Tensor* input : function_.inputs) {
      if (input->as_mutable()) continue;
      if (!input->is_buffer()) inputs_.insert(input);
      else
        for (Operation* user : function_.users_of(input))
          if (Tensor* plain = user->find_output("output")) inputs_.insert(plain);
    }
    for (Tensor* output : function_.outputs) {
      if (output->as_mutable()) continue;
      if (!output->is_buffer()) outputs_.insert(output);
      else
        for (Operation* producer : function_.producers_of(output))
          if (Tensor* plain = producer->find_input("input"); plain && is_computed(*plain)) outputs_.insert(plain);
    }
  }

  static bool counts_far(VELTDataType type) { return element_bytes(type) > 1 && !is_floating(type); }

  // What computes sizes, such as half of the rows, and what leads to whole numbers, roots, logarithms and sines: squares
  // are infinite in fp16 from 256 on, and angles lie a radian apart from 1024 on. It begins where computed numbers are
  // multiplied, for whole numbers also at the last layer. What scales integers belongs to it, too. Masks of -1e9 before
  // `exp` do not, as others would read them as infinite.
  void find_exact_operations() {
    using wanted = std::pair<const Tensor*, bool>;       // and whether it becomes whole numbers
    std::set<wanted> known;
    std::vector<wanted> found;
    const auto add = [&](const Tensor* tensor, bool is_whole) {
      if (tensor->data_type == from_ && known.emplace(tensor, is_whole).second) found.emplace_back(tensor, is_whole);
    };
    const auto is_size = [](const Tensor& tensor) { return uint64_t(tensor.num_elements()) <= max_rank; };
    const auto is_constant = [](const auto& operand) { return operand.second->is_constant(); };
    post_order(function_, [&](const Subgraph& block) {
      block.visit_operations([&](const Operation* op) {
        const bool makes_whole = dynamic_cast<const op::copy*>(op) && counts_far(op->output("output")->data_type),
                   scales = scales_integers(block, *op);
        if (scales) exact_operations_.insert(op);
        for (const auto& [name, input] : op->inputs())
          if (makes_whole || is_one_of(returning, *op) ||
              (is_size(*input) && (scales || op->stays_fp32(name, VELTDataTypeFloat16))))
            add(input, makes_whole);
        return 0;
      });
      return true;
    });
    while (!found.empty()) {
      const auto [tensor, is_whole] = found.back();
      found.pop_back();
      for (const Operation* op : function_.bound_by(tensor)) {
        const bool multiplies = op->kind == "mul" || op->kind == "matmul", grows = is_one_of(growing, *op),
                   computes = (op->is_elementwise() && !takes_any_type(*op)) || dynamic_cast<const op::reduce*>(op);
        if (!op->writes(tensor) || stays_below_1(*op) ||
            !(op->moves_elements() || computes || multiplies || (is_whole && grows)))
          continue;
        exact_operations_.insert(op);
        if (!grows || (is_size(*tensor) && (is_whole || op->kind != "exp")) ||
            (multiplies && std::ranges::any_of(op->inputs(), is_constant)))
          for (const auto& [name, input] : op->inputs()) add(input, is_whole);
      }
    }
  }
  // Written-out softmaxes subtract the largest number before `exp`.
  static bool stays_below_1(const Operation& op) {
    const auto producer = [](const Tensor* tensor, std::string_view kind) {
      const Operation* const maker = tensor->owner ? tensor->owner->sole_producer_of(tensor) : nullptr;
      return maker && maker->kind == kind ? maker : nullptr;
    };
    const Operation* const rest = op.kind == "exp" ? producer(op.input("input"), "sub") : nullptr;
    return rest && producer(rest->input("input1"), "reduce_max");
  }
  // Masks are made of integers as well, by factors that fp16 has no number for.
  static bool scales_integers(const Subgraph& block, const Operation& op) {
    const auto fits = [](const auto& operand) {
      return std::abs(scalar_constant(operand.second).value_or(0)) <= largest;
    };
    const auto was_integer = [&](const auto& operand) {
      const auto* cast = dynamic_cast<const op::copy*>(block.sole_producer_of(operand.second));
      return cast && counts_far(cast->input("input")->data_type) && operand.second->shape == op.output("output")->shape;
    };
    return op.kind == "mul" && std::ranges::all_of(op.inputs(), fits) && std::ranges::any_of(op.inputs(), was_integer);
  }
  // Whether an operation hands numbers on as they are, or computes with them exactly.
  bool keeps_numbers(const Operation& op) const { return op.moves_elements() || exact_operations_.contains(&op); }
  // By a number that fp16 would round to 0.
  bool keeps_from_0(const Operation& op) const {
    return to_ == VELTDataTypeFloat16 && is_one_of(guarding, op) &&
           std::ranges::any_of(op.inputs(), [](const auto& operand) { return is_tiny(operand.second); });
  }
  static bool is_tiny(const Tensor* tensor) {
    const float number = scalar_constant(tensor).value_or(0);
    return number != 0 && std::abs(number) < smallest;
  }
  // In fp16 the reciprocal of the root of 1e-12 is infinite, and a row of zeros that is scaled by it no numbers. What
  // stays fp32 for a logarithm would be 0 for a division. This comes before constants are converted, which other
  // operations may read, too.
  void raise_bounds(Subgraph& block) const {
    const auto is_root = [](const Operation* op) { return op->kind == "sqrt" || op->kind == "rsqrt"; };
    block.visit_operations([&](Operation* op) {
      Tensor* const result = op->find_output("output");
      const auto needs_more = [&](const Operation* reader) {
        return is_root(reader) || (counts_.contains(result) && !keeps_type_of(*reader, ""));
      };
      if (!result || result->data_type != from_ || to_ != VELTDataTypeFloat16 ||
          !(is_root(op) || (is_one_of(guarding, *op) && std::ranges::any_of(block.users_of(result), needs_more))))
        return 0;
      if (auto* root = dynamic_cast<op::unary_arithmetic*>(op); root && root->epsilon > 0)
        root->epsilon = std::max(root->epsilon, smallest);
      for (const char* name : {"epsilon", "input0", "input1"}) {
        const Tensor* given = op->find_input(name);
        if (!given || !is_tiny(given)) continue;
        auto bound = std::make_unique<TensorConstant>(*given);
        bound->set_constant_from_bytes(std::as_bytes(std::span(&smallest, 1)));
        op->set_input(name, block.add_tensor(std::move(bound)));
      }
      return 0;
    });
  }

  // fp16 counts to 2048. Numbers of classes stay fp32 where they are merely moved or compared, also out of a block, and
  // from run to run in a state. What a streaming function reads from its states keeps its type, too, fp32 or fp16: they
  // would not stream if all of them had to be converted. So does what may be such numbers. As it may also be large, it
  // comes last: variables of loops that only compute with it take the new type.
  void find_counts(bool with_possible) {
    std::vector<Tensor*> found;                    // whose readers are still to be looked at
    // States and resulting buffers are arguments themselves; other results are cast from what computes them.
    const auto changes = [&](const Tensor& tensor) {
      return mode_ & convert_arguments && (tensor.as_mutable() || (tensor.is_buffer() && tensor.is_function_output));
    };
    const auto add = [&](Tensor* tensor) {
      if (tensor->data_type != from_ || counts_.contains(tensor) || changes(*tensor)) return;
      MutableTensor* state = tensor->as_mutable();
      if (!state) counts_.insert(tensor), found.push_back(tensor);
      else
        for (state = state->first(); state; state = state->next()) counts_.insert(state), found.push_back(state);
    };
    if (function_.options()->state_mode == StateMode::streaming && !(mode_ & convert_arguments))
      for (const Tensor* input : function_.inputs)
        if (input->as_mutable())
          for (Operation* user : function_.users_of(input))
            if (Tensor* read = user->reads(input) ? user->find_output("output") : nullptr) add(read);
    post_order(function_, [&](Subgraph& block) {
      block.visit_operations([&](Operation* op) {
        for (const auto& [name, tensor] : op->outputs())
          if ((with_possible && may_count(*op)) || (down_ && op->stays_fp32(name, VELTDataTypeFloat16)) ||
              returns_count(*op, name))
            add(tensor);
        return 0;
      });
      return true;
    });
    while (!found.empty()) {
      const Tensor* count = found.back();
      found.pop_back();
      for (const Operation* reader : function_.bound_by(count))
        if (keeps_numbers(*reader) && reader->reads(count) &&
            (exact_operations_.contains(reader) || !keeps_from_0(*reader)))
          for (const auto& [name, result] : reader->outputs()) add(result);
      const auto [begin, end] = loop_variables_.equal_range(count);
      for (const auto& [tensor, of] : std::ranges::subrange(begin, end))
        if (count != of.first || !with_possible || needed_values(*of.loop).contains(of.variable))
          add(of.variable), add(of.next);
    }
  }
  void find_loop_variables() {
    post_order(function_, [&](const Subgraph& block) {
      block.visit_operations([&](const Operation* op) {
        const auto* loop = dynamic_cast<const op::while_loop*>(op);
        for (size_t i = 0; loop && i < loop->body_results.size(); ++i) {
          const loop_variable of{loop, op->input(op::numbered("loop_var", i)), op->output(op::numbered("output", i)),
                                 loop->body_results[i]};
          for (const Tensor* tensor : {of.first, of.variable, of.next}) loop_variables_.emplace(tensor, of);
        }
        return 0;
      });
      return true;
    });
  }
  // What the blocks of a loop hand on, compare or cast, rather than only compute with it.
  const TensorSet& needed_values(const op::while_loop& loop) {
    const auto [known, is_new] = needed_.try_emplace(&loop);
    TensorSet& needed = known->second;
    if (!is_new) return needed;
    const auto is_needed = [&](const auto& operand) { return needed.contains(operand.second); };
    for (const Subgraph* block : {loop.cond_block, loop.body_block})
      for (const Operation* op : block->dag.dependency_order() | std::views::reverse)
        if (op->moves_elements() ? std::ranges::any_of(op->outputs(), is_needed)
                                 : op->compares_elements() || takes_any_type(*op))
          for (const auto& [name, input] : op->inputs()) needed.insert(input);
    return needed;
  }
  // Another function may take the place of a called one, and whole numbers were exact before a cast.
  bool may_count(const Operation& op) const {
    const auto* cast = dynamic_cast<const op::copy*>(&op);
    const VELTDataType type = cast && down_ ? cast->input("input")->data_type : 0;
    return keeps_types_of_call(op) || counts_far(type) || (exact_operations_.contains(&op) && is_one_of(growing, op));
  }
  bool keeps_types_of_call(const Operation& op) const {
    return op.called_function() && !(mode_ & convert_arguments);
  }
  bool returns_count(const Operation& op, std::string_view result) const {
    const Function* callee = callee_of(op);
    if (!callee || !keeps_types_of_call(op)) return false;
    const auto& results = static_cast<const op::call&>(op).results;
    return callee->counts->contains(callee->output_list[size_t(std::ranges::find(results, result) - results.begin())]);
  }
  bool has_counts(const Operation::Bindings& operands) const {
    return std::ranges::any_of(operands, [&](const auto& operand) { return counts_.contains(operand.second); });
  }

  // Whether an operation takes or gives an operand in its old type.
  bool keeps_type_of(const Operation& op, std::string_view operand) const {
    constexpr std::string_view first_value = "loop_var";           // which becomes the output of this number
    if (operand.starts_with(first_value))
      return counts_.contains(op.output("output" + std::string(operand.substr(first_value.size()))));
    const bool is_exact = op.compares_elements() || (down_ && is_one_of(returning, op));
    return (keeps_numbers(op) && has_counts(op.outputs())) || (is_exact && has_counts(op.inputs())) ||
           (down_ && op.stays_fp32(operand, to_));
  }

  bool keeps_type(Tensor* tensor) const {
    if (counts_.contains(tensor)) return true;
    return !(mode_ & convert_arguments) &&
           (storage_root(tensor)->is_function_output || storage_root(tensor)->as_mutable() ||
            inputs_.contains(tensor) || outputs_.contains(tensor));
  }

  void convert(Subgraph& block, Operation& op) {
    bool changed = false;
    op.set_precision(to_);
    for (const Operation::Carried& part : op.carried_tensors()) runners_[part.subgraph] = &op;
    for (const auto& [name, tensor] : op.outputs())
      if (!keeps_type(tensor)) changed |= retype(*tensor);
    for (const auto& [name, tensor] : op.inputs())
      if (tensor->is_constant() && tensor->data_type == from_ && !keeps_type_of(op, name))
        convert_constant(block, tensor), changed = true;
    if (down_ && (mode_ & compute_in_fp32) && changed) op.compute_type = VELTDataTypeFloat32;
  }

  void convert_constant(Subgraph& block, Tensor* old) {
    const auto* source = static_cast<const TensorConstant*>(old);
    auto converted = std::make_unique<TensorConstant>(*old);
    converted->set_name(verb() + "(" + old->name() + ")");
    converted->data_type = to_;
    const auto guards = [](const Operation* op) { return is_one_of(guarding, *op); };
    if (to_ != VELTDataTypeFloat16)
      set_copies(*converted, {{source, copy_between(view_of(*converted), view_of(*source))}});
    else if (old->num_elements() == 1 && std::ranges::any_of(block.users_of(old), guards))
      converted->set_generator(round_to_fp16<true>, {source->source});
    else
      converted->set_generator(round_to_fp16<false>, {source->source});
    Tensor* added = block.add_tensor(std::move(converted));
    block.replace_tensor(old, added, true);
    originals_[added] = old;
  }

  void cast_input(Tensor* input) {
    if (input->data_type != from_) return;
    Tensor* converted = add_clone(function_, *input, input->name() + "_" + verb(), to_);
    function_.replace_uses(input, converted);
    insert_copy(function_, cast(verb()), input, converted);
    originals_[converted] = input;
  }

  void cast_output(Tensor* output) {
    if (output->data_type != from_) return;
    const bool counts = counts_.contains(output);
    Tensor* computed = add_clone(function_, *output, output->name() + "_" + verb(), counts ? from_ : to_);
    if (counts) {
      counts_.insert(computed);
      retype(*output);
    }
    const bool is_result = function_.outputs.contains(output);
    function_.replace_tensor(output, computed, true);
    if (is_result) function_.outputs.erase(computed), function_.outputs.insert(output);
    insert_copy(function_, cast(reverse_verb()), computed, output);
  }

  // What a block computes with in place of a count. Results of called functions may be large: what comes from outside
  // is converted there, once for all rounds and blocks. Whole numbers are cast at once.
  Tensor* rounded(Subgraph& block, Tensor* count) {
    Tensor*& found = rounded_[&block][count];
    if (found) return found;
    Operation* runner = count->owner == &block || count->as_mutable() ? nullptr : runners_.at(&block);
    if (runner && !runner->writes(count)) {
      found = rounded(*block.parent, count);
      const auto is_captured = [](const auto& operand) { return operand.first.starts_with("input"); };
      if (!runner->reads(found))
        runner->set_input(op::numbered("input", std::ranges::count_if(runner->inputs(), is_captured)), found);
    } else {
      found = add_clone(block, *count, count->name() + "_" + verb(), to_);
      const auto* made = dynamic_cast<const op::copy*>(block.sole_producer_of(count));
      insert_copy(block, cast(verb()), made && may_count(*made) ? made->input("input") : count, found);
    }
    return found;
  }

  // Gives the operands that keep their type what they need. Casts to other types read it, too, where it is at hand, and
  // so do operands that prefer fp32.
  void keep_types(Subgraph& block) {
    Replacements widened;
    block.visit_operations([&](Operation* op) {
      const bool is_open = op->called_function() ? !keeps_types_of_call(*op) : !takes_any_type(*op);
      for (const auto& [name, binding] : op->outputs()) {
        Tensor* narrow = binding;
        const bool stays = keeps_type_of(*op, name);
        if (counts_.contains(narrow) && is_open && !stays) {
          Tensor* computed = add_clone(block, *narrow, narrow->name() + "_" + verb(), to_);
          op->set_output(name, computed);
          insert_copy(block, cast(reverse_verb()), computed, narrow);
        }
        if (narrow->data_type != to_ || !stays) continue;
        Tensor* wide = add_clone(block, *narrow, narrow->name() + "_" + reverse_verb(), from_);
        op->set_output(name, wide);
        insert_copy(block, cast(verb()), wide, narrow);
        originals_[narrow] = wide;
      }
      for (const auto& [name, binding] : op->inputs()) {
        Tensor* narrow = binding;
        const bool stays = keeps_type_of(*op, name);
        if (counts_.contains(narrow) && !stays && (is_open || name.starts_with("loop_var"))) {
          op->set_input(name, rounded(block, narrow));
          continue;
        }
        const bool is_cast = dynamic_cast<const op::copy*>(op) && op->output("output")->data_type != to_;
        if (narrow->data_type != to_ || !(stays || is_cast || (down_ && op->prefers_fp32(name)))) continue;
        Tensor* original = original_of(*narrow, block);
        if (!original && stays) {
          Tensor*& wide = widened[narrow];
          if (!wide) {
            wide = add_clone(block, *narrow, narrow->name() + "_" + reverse_verb(), from_);
            insert_copy(block, cast(reverse_verb()), narrow, wide);
          }
          original = wide;
        }
        if (original) op->set_input(name, original);
      }
      return 0;
    });
  }

  // Copies into groups of neighbours, and out of them, change no type.
  void cast_beside_groups(Subgraph& block) {
    block.visit_operations([&](Operation* op) {
      Tensor *from = op->find_input("input"), *to = op->find_output("output");
      if (!dynamic_cast<const op::copy_interleave*>(op) || from->data_type == to->data_type) return 0;
      if (op::copy_interleave::has_groups(*from)) {
        Tensor* read = add_clone(block, *to, to->name() + "_from_groups", from->data_type);
        op->set_output("output", read);
        insert_copy(block, cast("conversion behind groups"), read, to);
      } else {
        Tensor* written = add_clone(block, *from, from->name() + "_for_groups", to->data_type);
        insert_copy(block, cast("conversion for groups"), from, written);
        op->set_input("input", written);
      }
      return 0;
    });
  }

  // A called function has types of its own: those of its arguments, which may have changed already.
  void match_calls(Subgraph& block) {
    block.visit_operations([&](Operation* op) {
      const Function* callee = callee_of(*op);
      if (!callee) return 0;
      for (const Tensor* argument : callee->inputs) {
        const VELTDataType type = argument->data_type;
        Tensor* given = op->find_input(argument->name());
        if (!given || given->data_type == type) continue;
        Tensor* fitting = original_of(*given, block);
        if (!fitting || fitting->data_type != type) {
          fitting = add_clone(block, *given, given->name() + "_for_call", type);
          insert_copy(block, cast("conversion for a call"), given, fitting);
        }
        op->set_input(argument->name(), fitting);
      }
      return 0;
    });
  }

  // What a narrowed tensor was made from, where the block can read that.
  Tensor* original_of(Tensor& narrow, const Subgraph& block) const {
    const auto found = originals_.find(&narrow);
    return found != originals_.end() && (found->second->is_constant() || found->second->owner == &block) ? found->second
                                                                                                         : nullptr;
  }

  Function& function_;
  const uint32_t mode_;
  const bool down_;
  const VELTDataType from_, to_;
  TensorSet inputs_, outputs_;
  TensorSet counts_;                                   // that keep their type
  std::set<const Operation*> exact_operations_;        // that compute with such tensors in fp32
  std::multimap<const Tensor*, loop_variable> loop_variables_;   // by each of their values
  std::map<const op::while_loop*, TensorSet> needed_;  // by the blocks of a loop
  Replacements originals_;                             // by what they became
  std::map<const Subgraph*, Replacements> rounded_;    // counts, for the operations of each block
  std::map<const Subgraph*, Operation*> runners_;      // of the blocks
};

}  // namespace

int transform_precision(Function& function) {
  if (function.counts) return 0;                         // a caller had to know
  function.counts.emplace();
  const target_hardware hardware = get_target_hardware(function.target());
  const auto down = uint32_t(function.options()->downconvert_mode);
  auto up = uint32_t(function.options()->upconvert_mode);
  // Without its conversion instructions a processor is faster in fp32.
  if (up == 0 && hardware.host && !(hardware.features & target_hardware::half_conversion)) up = VELTDataTypeFloat32;
  if (down == 0 && up == 0) return 0;
  if ((down & ~compute_in_fp32) == VELTDataTypeBFloat16 && hardware.vxa_generation < 3) return 0;
  if (down == 0 && (hardware.features & target_hardware::full_record)) {
    function.report_message(error, "func " + function.name,
                            "Upconversion to fp32 is only allowed when targeting devices without fp16 support",
                            ~uint64_t{0});
    return -1;
  }
  return precision_change(function, down ? down : up, down != 0).run();
}

}  // namespace velt::graph_compiler
