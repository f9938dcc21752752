#include "frontend/passes/kept_types.h"

#include "foundation/element.h"
#include "graph/compiler/rewrite.h"
#include "ops/control/control_op.h"
#include "ops/data_movement/copy_op.h"
#include "ops/reduction/reduce_op.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <ranges>

namespace velt::graph_compiler {
namespace {

bool is_one_of(std::initializer_list<std::string_view> kinds, const Operation& op) {
  return std::ranges::find(kinds, std::string_view(op.kind)) != kinds.end();
}

bool counts_far(VELTDataType type) { return element_bytes(type) > 1 && !is_floating(type); }

bool is_size(const Tensor& tensor) { return uint64_t(tensor.num_elements()) <= max_rank; }

// --- Exact operands --------------------------------------------------------------------------------------------------
// Where fp16 has room for a result but not for all that leads to it, that is made in the old type: `reason_of` tells
// which operations need it, and `is_beginning` how far back. Few numbers cost nothing.

// What an operation reads, if it is of this kind and alone makes a tensor.
const Tensor* operand_behind(const Tensor* result, std::string_view kind, const char* name = "input") {
  const Operation* const maker = result && result->owner ? result->owner->sole_producer_of(result) : nullptr;
  return maker && maker->kind == kind ? maker->find_input(name) : nullptr;
}

// Written-out softmaxes subtract the largest number before `exp`: fp16 has room for the sum of up to 65504 powers.
bool sums_softmax(const Tensor& sum) {
  const Tensor* const powers = operand_behind(&sum, "reduce_sum");
  return operand_behind(operand_behind(operand_behind(powers, "exp"), "sub", "input1"), "reduce_max") &&
         float(powers->num_elements()) / float(sum.num_elements()) <= largest_fp16;
}

bool computes_elements(const Operation& op) {
  return op.moves_elements() || (op.is_elementwise() && !takes_any_type(op));
}

// Reductions, and what computes with their results alone.
bool makes_few(const Operation& op, const TensorSet& few) {
  const auto is_few = [&](const auto& operand) { return few.contains(operand.second); };
  const auto fits = [&](const auto& operand) { return is_few(operand) || operand.second->is_constant(); };
  if (dynamic_cast<const op::reduce*>(&op)) return !sums_softmax(*op.output("output"));
  return computes_elements(op) && std::ranges::any_of(op.inputs(), is_few) && std::ranges::all_of(op.inputs(), fits);
}

// Also as a product: a mean may be written as a sum times 1 / n.
bool divides(const Operation& op) {
  const auto is_share = [](const auto& operand) { return std::abs(scalar_constant(operand.second).value_or(1)) < 1; };
  return op.kind == "real_div" || (op.kind == "mul" && std::ranges::any_of(op.inputs(), is_share));
}

enum class reason { none, whole_numbers, range, quotient };

reason reason_of(const Operation& op, const TensorSet& few) {
  // Sizes, places, and the rounded sums of quantized layers.
  if (dynamic_cast<const op::copy*>(&op) && counts_far(op.output("output")->data_type)) return reason::whole_numbers;
  // Squares are infinite in fp16 from 256 on, though their roots are not. Angles lie a radian apart from 1024 on.
  if (is_one_of({"cos", "log", "sin"}, op) || takes_root(op)) return reason::range;
  // Sums over images are infinite, and those of powers, though their quotients are not.
  const bool is_quotient =
      divides(op) && (few.contains(op.output("output")) ||
                      (few.contains(op.input("input1")) && operand_behind(op.input("input0"), "exp")));
  return is_quotient ? reason::quotient : reason::none;
}

// What soon is too large or too small for fp16, though nothing is that it reads.
bool grows(const Operation& op) {
  return is_one_of({"conv", "cumsum", "exp", "linear", "matmul", "mul", "pow", "real_div", "reduce_l1_norm",
                    "reduce_sum", "reduce_sum_square", "sigmoid", "softmax", "square"}, op);
}

// What grows begins with numbers that fp16 has room for, unless it only adds up or scales them, or computes a size.
// Masks of -1e9 before `exp` and its like have to stay in that room for their other readers.
bool is_beginning(const Operation& op, const Tensor& result, reason why) {
  const auto is_constant = [](const auto& operand) { return operand.second->is_constant(); };
  const bool adds_or_divides = is_one_of({"cumsum", "real_div", "reduce_l1_norm", "reduce_sum"}, op),
             scales = is_one_of({"matmul", "mul"}, op) && std::ranges::any_of(op.inputs(), is_constant),
             reads_masks = why != reason::whole_numbers && is_one_of({"exp", "sigmoid", "softmax"}, op);
  return reads_masks || (grows(op) && !adds_or_divides && !scales && !is_size(result));
}

// Such as places and quantized numbers. Masks are made of integers as well, by factors that fp16 has no number for.
bool scales_integers(const Operation& op) {
  const auto fits = [](const auto& operand) {
    return std::abs(scalar_constant(operand.second).value_or(0)) <= largest_fp16;
  };
  const auto was_integer = [&](const auto& operand) {
    return casts_integers(op.owner->sole_producer_of(operand.second)) &&
           operand.second->shape == op.output("output")->shape;
  };
  return op.kind == "mul" && std::ranges::all_of(op.inputs(), fits) && std::ranges::any_of(op.inputs(), was_integer);
}

}  // namespace

bool can_keep_from_0(const Operation& op) { return is_one_of({"add", "maximum", "real_div", "select", "sub"}, op); }

bool takes_root(const Operation& op) {
  return is_one_of({"rsqrt", "sqrt"}, op) ||
         (op.kind == "pow" && std::abs(scalar_constant(op.input("input1")).value_or(1)) < 1);
}

bool is_tiny(const Tensor* operand) {
  const float number = scalar_constant(operand).value_or(0);
  return number != 0 && std::abs(number) < smallest_fp16;
}

bool casts_integers(const Operation* op) {
  const auto* cast = dynamic_cast<const op::copy*>(op);
  return cast && counts_far(cast->input("input")->data_type);
}

bool takes_any_type(const Operation& op) {
  return dynamic_cast<const op::control_flow*>(&op) || dynamic_cast<const op::copy*>(&op);
}

Function* callee_of(const Operation& op) {
  const std::string* name = op.called_function();
  return name ? op.owner->program()->find_function(*name) : nullptr;
}

// The values that a loop's variables have one after the other: all of them keep their type, or none.
class kept_types::loop_variables {
 public:
  struct variable {
    const op::while_loop* loop;
    Tensor *first, *inside, *next;
  };

  explicit loop_variables(const Function& function) {
    post_order(function, [&](const Subgraph& block) {
      block.visit_operations([&](const Operation* op) {
        const auto* loop = dynamic_cast<const op::while_loop*>(op);
        for (size_t i = 0; loop && i < loop->body_results.size(); ++i) {
          const variable of{loop, op->input(op::numbered("loop_var", i)), op->output(op::numbered("output", i)),
                            loop->body_results[i]};
          for (const Tensor* value : {of.first, of.inside, of.next}) variables_.emplace(value, of);
        }
        return 0;
      });
      return true;
    });
  }

  auto with_value(const Tensor* value) const {
    const auto [begin, end] = variables_.equal_range(value);
    return std::ranges::subrange(begin, end) | std::views::values;
  }

  // Whether the loop's blocks hand a variable on, compare or cast it, rather than only compute with it.
  bool is_needed(const variable& of) {
    const auto [known, is_new] = needed_.try_emplace(of.loop);
    TensorSet& needed = known->second;
    const auto is_needed = [&](const auto& operand) { return needed.contains(operand.second); };
    if (is_new)
      for (const Subgraph* block : {of.loop->cond_block, of.loop->body_block})
        for (const Operation* op : block->dag.dependency_order() | std::views::reverse)
          if (op->moves_elements() ? std::ranges::any_of(op->outputs(), is_needed)
                                   : op->compares_elements() || takes_any_type(*op))
            for (const auto& [name, input] : op->inputs()) needed.insert(input);
    return needed.contains(of.inside);
  }

 private:
  std::multimap<const Tensor*, variable> variables_;   // by each of their values
  std::map<const op::while_loop*, TensorSet> needed_;
};

void kept_types::find() {
  loop_variables loops(function_);
  if (change_.down) find_exact_operations();
  find_tensors(loops, false);
  for (Tensor* output : function_.outputs)
    if (contains(output)) function_.counts->insert(output);
  find_tensors(loops, true);
}

void kept_types::find_exact_operations() {
  using wanted = std::pair<Tensor*, reason>;
  std::set<wanted> known;
  std::vector<wanted> found;
  TensorSet few;
  const auto add = [&](Tensor* tensor, reason why) {
    if (tensor->data_type == change_.from && known.emplace(tensor, why).second) found.emplace_back(tensor, why);
  };
  post_order(function_, [&](const Subgraph& block) {
    block.visit_operations([&](const Operation* op) {
      if (makes_few(*op, few))
        for (const auto& [name, result] : op->outputs()) few.insert(result);
      const reason why = reason_of(*op, few);
      const bool scales = scales_integers(*op);        // by factors that are exact where they are few
      if (why != reason::none || scales) exact_operations_.insert(op);
      for (const auto& [name, input] : op->inputs())
        if (why != reason::none) add(input, why);
        else if (is_size(*input) && (scales || op->stays_fp32(name, VELTDataTypeFloat16))) add(input, reason::range);
      return 0;
    });
    return true;
  });
  while (!found.empty()) {
    const auto [tensor, why] = found.back();
    found.pop_back();
    for (const Operation* op : function_.bound_by(tensor)) {
      // Whole numbers may change with the last bits of a layer.
      const bool can_be_exact = computes_elements(*op) || makes_few(*op, few) ||
                                is_one_of({"cumsum", "matmul", "softmax"}, *op) ||
                                (why == reason::whole_numbers && is_one_of({"conv", "linear"}, *op));
      if (!op->writes(tensor) || !can_be_exact) continue;
      exact_operations_.insert(op);
      for (const auto& [name, input] : op->inputs())
        if (why == reason::quotient ? few.contains(input) : !is_beginning(*op, *tensor, why)) add(input, why);
    }
  }
}

// fp16 counts to 2048. Numbers of classes stay fp32 where they are merely moved or compared, also out of a block, and
// from run to run in a state. What a streaming function reads from its states keeps its type, too, fp32 or fp16: they
// would not stream if all of them had to be converted. So does what may be such numbers. As it may also be large, it
// comes last: variables of loops that only compute with it take the new type.
void kept_types::find_tensors(loop_variables& loops, bool with_possible) {
  std::vector<Tensor*> found;                      // whose readers are still to be looked at
  // States and resulting buffers are arguments themselves; other results are cast from what computes them.
  const auto changes = [&](const Tensor& tensor) {
    return change_.with_arguments && (tensor.as_mutable() || (tensor.is_buffer() && tensor.is_function_output));
  };
  const auto add = [&](Tensor* tensor) {
    if (tensor->data_type != change_.from || contains(tensor) || changes(*tensor)) return;
    MutableTensor* state = tensor->as_mutable();
    if (!state) tensors_.insert(tensor), found.push_back(tensor);
    else
      for (state = state->first(); state; state = state->next()) tensors_.insert(state), found.push_back(state);
  };
  if (function_.options()->state_mode == StateMode::streaming && !change_.with_arguments)
    for (const Tensor* input : function_.inputs)
      if (input->as_mutable())
        for (Operation* user : function_.users_of(input))
          if (Tensor* read = user->reads(input) ? user->find_output("output") : nullptr) add(read);
  post_order(function_, [&](Subgraph& block) {
    block.visit_operations([&](Operation* op) {
      for (const auto& [name, tensor] : op->outputs())
        if ((with_possible && may_count(*op)) || (change_.down && op->stays_fp32(name, VELTDataTypeFloat16)) ||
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
      if (hands_on(*reader) && reader->reads(count))
        for (const auto& [name, result] : reader->outputs()) add(result);
    for (const auto& variable : loops.with_value(count))
      if (count != variable.first || !with_possible || loops.is_needed(variable))
        add(variable.inside), add(variable.next);
  }
}

// Divisors that a tiny number keeps from 0 get the new type, in which that number is rounded up.
bool kept_types::hands_on(const Operation& op) const {
  const auto is_bound = [](const auto& operand) { return is_tiny(operand.second); };
  const bool is_divisor =
      change_.to == VELTDataTypeFloat16 && op.kind == "maximum" && std::ranges::any_of(op.inputs(), is_bound);
  return exact_operations_.contains(&op) || (op.moves_elements() && !is_divisor);
}

// Another function may take the place of a called one, and whole numbers were exact before a cast.
bool kept_types::may_count(const Operation& op) const {
  return contains_arguments_of(op) || (change_.down && casts_integers(&op)) ||
         (exact_operations_.contains(&op) && (grows(op) || reads_argument(op)));
}

// Such as ids and amounts, which nothing has rounded yet. Blocks get them as they are rounded.
bool kept_types::reads_argument(const Operation& op) const {
  const auto is_argument = [](const auto& operand) { return operand.second->is_function_input; };
  return !change_.with_arguments && op.owner == &function_ && std::ranges::any_of(op.inputs(), is_argument);
}

bool kept_types::returns_count(const Operation& op, std::string_view result) const {
  const Function* callee = callee_of(op);
  if (!callee || !contains_arguments_of(op)) return false;
  const auto& results = static_cast<const op::call&>(op).results;
  return callee->counts->contains(callee->output_list[size_t(std::ranges::find(results, result) - results.begin())]);
}

bool kept_types::contains_operand(const Operation& op, std::string_view name) const {
  constexpr std::string_view first_value = "loop_var";             // which becomes the output of this number
  if (name.starts_with(first_value))
    return contains(op.output("output" + std::string(name.substr(first_value.size()))));
  const auto is_kept = [&](const auto& other) { return contains(other.second); };
  const bool hands_them_on = op.moves_elements() || exact_operations_.contains(&op);
  return (hands_them_on && std::ranges::any_of(op.outputs(), is_kept)) ||
         (op.compares_elements() && std::ranges::any_of(op.inputs(), is_kept)) ||
         (change_.down && op.stays_fp32(name, change_.to));
}

}  // namespace velt::graph_compiler
