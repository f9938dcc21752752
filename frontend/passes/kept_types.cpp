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

bool is_multibyte_integer(VELTDataType type) { return element_bytes(type) > 1 && !is_floating(type); }

bool could_be_shape(const Tensor& tensor) { return uint64_t(tensor.num_elements()) <= max_rank; }

// --- Operations that must compute in fp32 -----------------------------------------------------------
// Some computations have results that fit into fp16, but intermediate values that don't. Such intermediate values stay
// fp32. `find_fp32_reason` returns why the operands of an operation must be fp32, and `can_start_fp32_computation`
// whether fp16 operands suffice. Operands with few elements stay fp32 more often, since that costs almost nothing.

// Returns operand `operand_name` of the operation that produces `result`. Returns null if the operation isn't of kind
// `producer_kind`, or if `result` has several producers.
const Tensor* find_producer_operand(const Tensor* result, std::string_view producer_kind,
                                    const char* operand_name = "input") {
  const Operation* const producer = result && result->owner ? result->owner->find_sole_producer(result) : nullptr;
  return producer && producer->kind == producer_kind ? producer->find_input(operand_name) : nullptr;
}

// Whether the tensor is the sum of a softmax that the model composes of single operations. The maximum is subtracted
// before `exp`, so no term exceeds 1, and sums of up to 65504 terms fit into fp16.
bool is_softmax_sum(const Tensor& sum) {
  const Tensor* const exponentials = find_producer_operand(&sum, "reduce_sum");
  return find_producer_operand(find_producer_operand(find_producer_operand(exponentials, "exp"), "sub", "input1"),
                               "reduce_max") &&
         float(exponentials->num_elements()) / float(sum.num_elements()) <= max_fp16;
}

bool is_elementwise_arithmetic(const Operation& op) {
  return op.forwards_elements() || (op.is_elementwise() && !supports_any_type(op));
}

// Whether the operation is a reduction, or an elementwise operation whose operands are all constants or results of
// reductions.
bool computes_from_reductions(const Operation& op, const TensorSet& reduction_results) {
  const auto is_reduction_result = [&](const auto& operand) { return reduction_results.contains(operand.second); };
  const auto is_reduction_result_or_constant = [&](const auto& operand) {
    return is_reduction_result(operand) || operand.second->is_constant();
  };
  if (dynamic_cast<const op::reduce*>(&op)) return !is_softmax_sum(*op.output("output"));
  return is_elementwise_arithmetic(op) && std::ranges::any_of(op.inputs(), is_reduction_result) &&
         std::ranges::all_of(op.inputs(), is_reduction_result_or_constant);
}

// Whether the operation divides, or multiplies by a constant less than 1. For example, a mean may be written as a sum
// times 1 / n.
bool is_division(const Operation& op) {
  const auto is_fraction = [](const auto& operand) {
    return std::abs(read_scalar_constant(operand.second).value_or(1)) < 1;
  };
  return op.kind == "real_div" || (op.kind == "mul" && std::ranges::any_of(op.inputs(), is_fraction));
}

enum class fp32_reason { none, integers, range, quotient };

fp32_reason find_fp32_reason(const Operation& op, const TensorSet& reduction_results) {
  // The operation casts to integers, such as sizes, indices, or the rounded sums of quantized layers.
  if (dynamic_cast<const op::copy*>(&op) && is_multibyte_integer(op.output("output")->data_type))
    return fp32_reason::integers;
  // Squares of numbers from 256 on are infinite in fp16, even if their root would fit. Angles from 1024 on are rounded
  // to whole radians.
  if (is_one_of({"cos", "log", "sin"}, op) || computes_root(op)) return fp32_reason::range;
  // A sum over an image, or a sum of powers, may be infinite in fp16 even if the quotient would fit.
  const bool is_quotient =
      is_division(op) &&
      (reduction_results.contains(op.output("output")) ||
       (reduction_results.contains(op.input("input1")) && find_producer_operand(op.input("input0"), "exp")));
  return is_quotient ? fp32_reason::quotient : fp32_reason::none;
}

// Whether the results of the operation may be too large or too small for fp16 although its operands fit.
bool may_leave_fp16_range(const Operation& op) {
  return is_one_of({"conv", "cumsum", "exp", "linear", "matmul", "mul", "pow", "real_div", "reduce_l1_norm",
                    "reduce_sum", "reduce_sum_square", "sigmoid", "softmax", "square"}, op);
}

// Whether an operation that computes an fp32 `result` can read fp16 operands, because the operands fit into fp16.
//
// Returns false for operations that only add or scale, and for results that may be a shape. Returns true for `exp` and
// similar functions, whose operands may be masks of -1e9. Other operations also read the masks, so the masks must be
// converted to values that fit into fp16.
bool can_start_fp32_computation(const Operation& op, const Tensor& result, fp32_reason reason) {
  const auto is_constant = [](const auto& operand) { return operand.second->is_constant(); };
  const bool adds_or_divides = is_one_of({"cumsum", "real_div", "reduce_l1_norm", "reduce_sum"}, op),
             scales_by_constant = is_one_of({"matmul", "mul"}, op) && std::ranges::any_of(op.inputs(), is_constant),
             may_read_masks = reason != fp32_reason::integers && is_one_of({"exp", "sigmoid", "softmax"}, op);
  return may_read_masks ||
         (may_leave_fp16_range(op) && !adds_or_divides && !scales_by_constant && !could_be_shape(result));
}

// Whether the operation scales integers, such as indices or quantized values. Returns false for attention masks, which
// are also computed from integers, but with factors that exceed the range of fp16.
bool scales_integers(const Operation& op) {
  const auto is_in_range = [](const auto& operand) {
    return std::abs(read_scalar_constant(operand.second).value_or(0)) <= max_fp16;
  };
  const auto was_integer = [&](const auto& operand) {
    return casts_multibyte_integers(op.owner->find_sole_producer(operand.second)) &&
           operand.second->shape == op.output("output")->shape;
  };
  return op.kind == "mul" && std::ranges::all_of(op.inputs(), is_in_range) &&
         std::ranges::any_of(op.inputs(), was_integer);
}

}  // namespace

bool can_keep_result_nonzero(const Operation& op) {
  return is_one_of({"add", "maximum", "real_div", "select", "sub"}, op);
}

bool computes_root(const Operation& op) {
  return is_one_of({"rsqrt", "sqrt"}, op) ||
         (op.kind == "pow" && std::abs(read_scalar_constant(op.input("input1")).value_or(1)) < 1);
}

bool rounds_to_fp16_zero(const Tensor* operand) {
  const float value = read_scalar_constant(operand).value_or(0);
  return value != 0 && std::abs(value) < min_positive_fp16;
}

bool casts_multibyte_integers(const Operation* op) {
  const auto* cast = dynamic_cast<const op::copy*>(op);
  return cast && is_multibyte_integer(cast->input("input")->data_type);
}

bool supports_any_type(const Operation& op) {
  return dynamic_cast<const op::control_flow*>(&op) || dynamic_cast<const op::copy*>(&op);
}

Function* find_callee(const Operation& op) {
  const std::string* name = op.called_function();
  return name ? op.owner->program()->find_function(*name) : nullptr;
}

// The loop variables of a function. Each one has three values: the initial value, the current value in the blocks, and
// the next value. When the function is converted to another floating-point type, either all three keep their type, or
// none.
class unconverted_tensors::loop_variables {
 public:
  struct variable {
    const op::while_loop* loop;
    Tensor *initial, *current, *next;
  };

  explicit loop_variables(const Function& function) {
    visit_subgraphs_post_order(function, [&](const Subgraph& block) {
      block.visit_operations([&](const Operation* op) {
        const auto* loop = dynamic_cast<const op::while_loop*>(op);
        for (size_t i = 0; loop && i < loop->body_results.size(); ++i) {
          const variable loop_variable{loop, op->input(op::numbered_name("loop_var", i)),
                                       op->output(op::numbered_name("output", i)), loop->body_results[i]};
          for (const Tensor* value : {loop_variable.initial, loop_variable.current, loop_variable.next})
            variables_.emplace(value, loop_variable);
        }
        return 0;
      });
      return true;
    });
  }

  auto variables_with_value(const Tensor* value) const {
    const auto [begin, end] = variables_.equal_range(value);
    return std::ranges::subrange(begin, end) | std::views::values;
  }

  // Whether the blocks of the loop copy, compare or cast the variable. Returns false if they only compute with it.
  bool is_forwarded_or_compared(const variable& loop_variable) {
    const auto [cached, is_new] = forwarded_or_compared_.try_emplace(loop_variable.loop);
    TensorSet& forwarded_or_compared = cached->second;
    const auto is_forwarded_or_compared_later = [&](const auto& operand) {
      return forwarded_or_compared.contains(operand.second);
    };
    if (is_new)
      for (const Subgraph* block : {loop_variable.loop->cond_block, loop_variable.loop->body_block})
        for (const Operation* op : block->dag.dependency_order() | std::views::reverse)
          if (op->forwards_elements() ? std::ranges::any_of(op->outputs(), is_forwarded_or_compared_later)
                                      : op->compares_elements() || supports_any_type(*op))
            for (const auto& [name, input] : op->inputs()) forwarded_or_compared.insert(input);
    return forwarded_or_compared.contains(loop_variable.current);
  }

 private:
  std::multimap<const Tensor*, variable> variables_;   // three entries for each loop variable: for its initial, current
                                                       // and next value
  std::map<const op::while_loop*, TensorSet> forwarded_or_compared_;
};

void unconverted_tensors::collect_unconverted_tensors() {
  loop_variables loops(function_);
  if (conversion_.is_narrowing) find_fp32_operations();
  collect_integer_tensors(loops, false);
  for (Tensor* output : function_.outputs)
    if (contains(output)) function_.unconverted_outputs->insert(output);
  collect_integer_tensors(loops, true);
}

void unconverted_tensors::find_fp32_operations() {
  using fp32_request = std::pair<Tensor*, fp32_reason>;
  std::set<fp32_request> visited;
  std::vector<fp32_request> worklist;
  TensorSet reduction_results;
  const auto require_fp32 = [&](Tensor* tensor, fp32_reason reason) {
    if (tensor->data_type == conversion_.old_type && visited.emplace(tensor, reason).second)
      worklist.emplace_back(tensor, reason);
  };
  visit_subgraphs_post_order(function_, [&](const Subgraph& block) {
    block.visit_operations([&](const Operation* op) {
      if (computes_from_reductions(*op, reduction_results))
        for (const auto& [name, result] : op->outputs()) reduction_results.insert(result);
      const fp32_reason reason = find_fp32_reason(*op, reduction_results);
      const bool is_scaling = scales_integers(*op);    // its operands that could be shapes also stay fp32
      if (reason != fp32_reason::none || is_scaling) fp32_operations_.insert(op);
      for (const auto& [name, input] : op->inputs())
        if (reason != fp32_reason::none) require_fp32(input, reason);
        else if (could_be_shape(*input) && (is_scaling || op->requires_fp32(name, VELTDataTypeFloat16)))
          require_fp32(input, fp32_reason::range);
      return 0;
    });
    return true;
  });
  while (!worklist.empty()) {
    const auto [tensor, reason] = worklist.back();
    worklist.pop_back();
    for (const Operation* op : function_.find_users_and_producers(tensor)) {
      // Layers only compute in fp32 if their results are rounded to integers: a small error in fp16 may lead to another
      // integer.
      const bool can_compute_in_fp32 = is_elementwise_arithmetic(*op) ||
                                       computes_from_reductions(*op, reduction_results) ||
                                       is_one_of({"cumsum", "matmul", "softmax"}, *op) ||
                                       (reason == fp32_reason::integers && is_one_of({"conv", "linear"}, *op));
      if (!op->writes(tensor) || !can_compute_in_fp32) continue;
      fp32_operations_.insert(op);
      for (const auto& [name, input] : op->inputs())
        if (reason == fp32_reason::quotient ? reduction_results.contains(input)
                                            : !can_start_fp32_computation(*op, *tensor, reason))
          require_fp32(input, reason);
    }
  }
}

// Finds tensors that keep their type because they may contain integers, such as class numbers. fp16 only represents
// integers exactly up to 2048.
// - Integers stay fp32 as long as they are only copied or compared. This includes results of blocks, and states.
// - Values that a streaming function reads from its states keep their type, whether fp32 or fp16. If whole states had
//   to be converted, the function couldn't stream.
// - With `include_possible_integers`, tensors that only possibly contain integers also keep their type. This step comes
//   last. Since such tensors may be large, loop variables that are only used in computations are converted.
void unconverted_tensors::collect_integer_tensors(loop_variables& loops, bool include_possible_integers) {
  std::vector<Tensor*> worklist;                   // unconverted tensors whose consumers haven't been visited
  // If the function's arguments are converted, states and output buffers are converted, too, because they are arguments
  // themselves. Other outputs get a cast instead.
  const auto is_converted_argument = [&](const Tensor& tensor) {
    return conversion_.converts_arguments && (tensor.as_mutable() || (tensor.is_buffer() && tensor.is_function_output));
  };
  const auto keep_type = [&](Tensor* tensor) {
    if (tensor->data_type != conversion_.old_type || contains(tensor) || is_converted_argument(*tensor)) return;
    MutableTensor* state = tensor->as_mutable();
    if (!state) tensors_.insert(tensor), worklist.push_back(tensor);
    else
      for (state = state->first_version(); state; state = state->next_version())
        tensors_.insert(state), worklist.push_back(state);
  };
  if (function_.options()->state_mode == StateMode::streaming && !conversion_.converts_arguments)
    for (const Tensor* input : function_.inputs)
      if (input->as_mutable())
        for (Operation* user : function_.users_of(input))
          if (Tensor* read = user->reads(input) ? user->find_output("output") : nullptr) keep_type(read);
  visit_subgraphs_post_order(function_, [&](Subgraph& block) {
    block.visit_operations([&](Operation* op) {
      for (const auto& [name, tensor] : op->outputs())
        if ((include_possible_integers && may_return_integers(*op)) ||
            (conversion_.is_narrowing && op->requires_fp32(name, VELTDataTypeFloat16)) ||
            returns_unconverted_result(*op, name))
          keep_type(tensor);
      return 0;
    });
    return true;
  });
  while (!worklist.empty()) {
    const Tensor* unconverted_tensor = worklist.back();
    worklist.pop_back();
    for (const Operation* reader : function_.find_users_and_producers(unconverted_tensor))
      if (propagates_old_type(*reader) && reader->reads(unconverted_tensor))
        for (const auto& [name, result] : reader->outputs()) keep_type(result);
    for (const auto& variable : loops.variables_with_value(unconverted_tensor))
      if (unconverted_tensor != variable.initial || !include_possible_integers ||
          loops.is_forwarded_or_compared(variable))
        keep_type(variable.current), keep_type(variable.next);
  }
}

// Whether the results of the operation keep their type if an operand does. Returns false for the maximum of a divisor
// and a tiny constant, which keeps the divisor from being 0. The constant is rounded up in the new type, so the divisor
// can be converted.
bool unconverted_tensors::propagates_old_type(const Operation& op) const {
  const auto is_tiny_constant = [](const auto& operand) { return rounds_to_fp16_zero(operand.second); };
  const bool keeps_divisor_nonzero = conversion_.new_type == VELTDataTypeFloat16 && op.kind == "maximum" &&
                                     std::ranges::any_of(op.inputs(), is_tiny_constant);
  return fp32_operations_.contains(&op) || (op.forwards_elements() && !keeps_divisor_nonzero);
}

// Whether a result may contain integers that fp16 can't represent. This includes results of called functions, which the
// caller of the graph may replace, and integers that are cast.
bool unconverted_tensors::may_return_integers(const Operation& op) const {
  return are_arguments_unconverted(op) || (conversion_.is_narrowing && casts_multibyte_integers(&op)) ||
         (fp32_operations_.contains(&op) && (may_leave_fp16_range(op) || reads_function_input(op)));
}

// Whether the operation reads an argument of the function before the argument is converted to the new type. Arguments
// may be ids or amounts, which the conversion would round. Nested blocks read converted arguments.
bool unconverted_tensors::reads_function_input(const Operation& op) const {
  const auto is_argument = [](const auto& operand) { return operand.second->is_function_input; };
  return !conversion_.converts_arguments && op.owner == &function_ && std::ranges::any_of(op.inputs(), is_argument);
}

bool unconverted_tensors::returns_unconverted_result(const Operation& op, std::string_view result) const {
  const Function* callee = find_callee(op);
  if (!callee || !are_arguments_unconverted(op)) return false;
  const auto& results = static_cast<const op::call&>(op).results;
  return callee->unconverted_outputs->contains(
      callee->output_list[size_t(std::ranges::find(results, result) - results.begin())]);
}

bool unconverted_tensors::is_operand_unconverted(const Operation& op, std::string_view name) const {
  constexpr std::string_view loop_var_prefix = "loop_var";         // the current value of "loop_var3" is "output3"
  if (name.starts_with(loop_var_prefix))
    return contains(op.output("output" + std::string(name.substr(loop_var_prefix.size()))));
  const auto is_unconverted = [&](const auto& other) { return contains(other.second); };
  const bool propagates = op.forwards_elements() || fp32_operations_.contains(&op);
  return (propagates && std::ranges::any_of(op.outputs(), is_unconverted)) ||
         (op.compares_elements() && std::ranges::any_of(op.inputs(), is_unconverted)) ||
         (conversion_.is_narrowing && op.requires_fp32(name, conversion_.new_type));
}

}  // namespace velt::graph_compiler
