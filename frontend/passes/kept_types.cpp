#include "frontend/passes/kept_types.h"

#include "foundation/element.h"
#include "graph/compiler/rewrite.h"
#include "graph/compiler/traversal.h"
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
  const Tensor* const exponents = find_producer_operand(exponentials, "exp");
  const Tensor* const subtrahend = find_producer_operand(exponents, "sub", "input1");
  const bool subtracts_maximum = find_producer_operand(subtrahend, "reduce_max") != nullptr;
  if (!subtracts_maximum) return false;
  const float term_count = float(exponentials->num_elements()) / float(sum.num_elements());
  return term_count <= max_fp16;
}

bool is_elementwise_arithmetic(const Operation& op) {
  return op.forwards_elements() || (op.is_elementwise() && !supports_any_type(op));
}

// Whether the operation is a reduction, or an elementwise operation whose operands are all constants or results of
// reductions.
bool computes_from_reductions(const Operation& op, const TensorSet& reduction_results) {
  if (dynamic_cast<const op::reduce*>(&op)) return !is_softmax_sum(*op.output("output"));
  if (!is_elementwise_arithmetic(op)) return false;
  bool reads_reduction_result = false;
  for (const auto& [name, operand] : op.inputs()) {
    if (reduction_results.contains(operand)) reads_reduction_result = true;
    else if (!operand->is_constant()) return false;
  }
  return reads_reduction_result;
}

// Whether the operation divides, or multiplies by a constant less than 1. For example, a mean may be written as a sum
// times 1 / n.
bool is_division(const Operation& op) {
  const auto is_fraction = [](const auto& operand) {
    return std::abs(read_scalar_constant(operand.second).value_or(1)) < 1;
  };
  return op.kind == "real_div" || (op.kind == "mul" && std::ranges::any_of(op.inputs(), is_fraction));
}

// Whether the operation divides a reduction result. A sum over an image, or a sum of powers, may be infinite in fp16
// even if the quotient would fit.
bool is_quotient_of_reduction(const Operation& op, const TensorSet& reduction_results) {
  if (!is_division(op)) return false;
  if (reduction_results.contains(op.output("output"))) return true;
  // Softmaxes that the model composes of single operations divide exponentials by their sum.
  const bool divides_exponentials = find_producer_operand(op.input("input0"), "exp") != nullptr;
  return divides_exponentials && reduction_results.contains(op.input("input1"));
}

// Why the operands of an operation must be fp32.
enum class fp32_reason {
  none,
  integers,                              // the result is rounded to integers, and a small error could change them
  range,                                 // fp16 can't represent the operands, or isn't precise enough for them
  quotient                               // the operation divides a sum that may exceed the range of fp16
};

fp32_reason find_fp32_reason(const Operation& op, const TensorSet& reduction_results) {
  // The operation casts to integers, such as sizes, indices, or the rounded sums of quantized layers.
  const bool is_copy = dynamic_cast<const op::copy*>(&op) != nullptr;
  if (is_copy && is_multibyte_integer(op.output("output")->data_type)) return fp32_reason::integers;
  // Squares of numbers from 256 on are infinite in fp16, even if their root would fit. Angles from 1024 on are rounded
  // to whole radians.
  if (is_one_of({"cos", "log", "sin"}, op) || computes_root(op)) return fp32_reason::range;
  return is_quotient_of_reduction(op, reduction_results) ? fp32_reason::quotient : fp32_reason::none;
}

// Whether the results of the operation may be too large or too small for fp16 although its operands fit.
bool may_leave_fp16_range(const Operation& op) {
  return is_one_of({"conv", "cumsum", "exp", "linear", "matmul", "mul", "pow", "real_div", "reduce_l1_norm",
                    "reduce_sum", "reduce_sum_square", "sigmoid", "softmax", "square"}, op);
}

// Whether an operation that computes an fp32 `result` can read fp16 operands, because the operands fit into fp16.
bool can_start_fp32_computation(const Operation& op, const Tensor& result, fp32_reason reason) {
  // The operands of these functions may be masks of -1e9. Other operations also read the masks, so the masks must be
  // converted to values that fit into fp16.
  const bool may_read_masks = is_one_of({"exp", "sigmoid", "softmax"}, op);
  if (may_read_masks && reason != fp32_reason::integers) return true;
  if (!may_leave_fp16_range(op) || could_be_shape(result)) return false;
  // The operands of operations that only add or scale may be as large as the result.
  const auto is_constant = [](const auto& operand) { return operand.second->is_constant(); };
  const bool only_adds_or_divides = is_one_of({"cumsum", "real_div", "reduce_l1_norm", "reduce_sum"}, op);
  const bool only_scales = is_one_of({"matmul", "mul"}, op) && std::ranges::any_of(op.inputs(), is_constant);
  return !only_adds_or_divides && !only_scales;
}

// Whether the operation multiplies integers by a factor, such as indices or quantized values that were cast to a
// floating-point type. Returns false for attention masks, which are also computed from integers, but with factors that
// exceed the range of fp16.
bool scales_integers(const Operation& op) {
  if (op.kind != "mul") return false;
  const Tensor& result = *op.output("output");
  bool reads_integers = false;
  for (const auto& [name, operand] : op.inputs()) {
    const float factor = read_scalar_constant(operand).value_or(0);
    const bool fits_fp16 = std::abs(factor) <= max_fp16;
    if (!fits_fp16) return false;
    // fp16 represents 8-bit integers exactly, so only larger ones count, and only if they aren't broadcast.
    const bool was_cast_from_integers = casts_multibyte_integers(op.owner->find_sole_producer(operand));
    if (was_cast_from_integers && operand->shape == result.shape) reads_integers = true;
  }
  return reads_integers;
}

// Finds the operations that must compute in fp32: first those with a reason of their own, then those that compute their
// operands, as far as the operands must be fp32, too.
class fp32_operation_finder {
 public:
  fp32_operation_finder(const Function& function, VELTDataType old_type) : function_(function), old_type_(old_type) {}

  std::set<const Operation*> find_operations() {
    for_each_operation(function_, [&](const Operation& op) { add_if_fp32_is_required(op); });
    while (!worklist_.empty()) {
      const auto [tensor, reason] = worklist_.back();
      worklist_.pop_back();
      for (const Operation* op : function_.find_users_and_producers(tensor))
        if (op->writes(tensor) && can_compute_in_fp32(*op, reason)) add_producer(*op, *tensor, reason);
    }
    return std::move(fp32_operations_);
  }

 private:
  using fp32_request = std::pair<Tensor*, fp32_reason>;

  // Adds the operation to `fp32_operations_` if it must compute in fp32 when the function is converted to fp16. Calls
  // `require_fp32` for operands that earlier operations should then compute in fp32, too:
  // - all operands, if `find_fp32_reason` returns a reason. For example, the operand of a square root may exceed the
  //   range of fp16.
  // - otherwise only operands that are read in fp32, and have so few elements that they could be a shape. fp16 would
  //   round a size of 2049 to 2048, and fp32 costs almost nothing for a few elements.
  void add_if_fp32_is_required(const Operation& op) {
    // Sums may exceed the range of fp16, which matters if they are divided. For example, a mean is a sum times 1 / n.
    // `find_fp32_reason` recognizes this multiplication if its result is in `reduction_results_`, so add that first.
    if (computes_from_reductions(op, reduction_results_))
      for (const auto& [name, result] : op.outputs()) reduction_results_.insert(result);
    const fp32_reason reason = find_fp32_reason(op, reduction_results_);
    if (reason != fp32_reason::none) {
      fp32_operations_.insert(&op);
      for (const auto& [name, input] : op.inputs()) require_fp32(input, reason);
      return;
    }
    // Operations that scale integers read all operands in fp32. Other operations only read some operands in fp32, such
    // as the coordinates of a resampling.
    const bool is_scaling = scales_integers(op);
    if (is_scaling) fp32_operations_.insert(&op);
    for (const auto& [name, input] : op.inputs()) {
      const bool reads_fp32 = is_scaling || op.requires_fp32(name, VELTDataTypeFloat16);
      if (reads_fp32 && could_be_shape(*input)) require_fp32(input, fp32_reason::range);
    }
  }

  bool can_compute_in_fp32(const Operation& op, fp32_reason reason) const {
    // Layers only compute in fp32 if their results are rounded to integers: a small error in fp16 may lead to another
    // integer.
    const bool is_layer = is_one_of({"conv", "linear"}, op);
    if (is_layer && reason == fp32_reason::integers) return true;
    return is_elementwise_arithmetic(op) || computes_from_reductions(op, reduction_results_) ||
           is_one_of({"cumsum", "matmul", "softmax"}, op);
  }

  // Adds an operation because its result must be fp32.
  void add_producer(const Operation& op, const Tensor& result, fp32_reason reason) {
    fp32_operations_.insert(&op);
    const bool can_read_fp16 = can_start_fp32_computation(op, result, reason);
    for (const auto& [name, input] : op.inputs()) {
      const bool is_sum = reduction_results_.contains(input);
      const bool must_be_fp32 = reason == fp32_reason::quotient ? is_sum : !can_read_fp16;
      if (must_be_fp32) require_fp32(input, reason);
    }
  }

  void require_fp32(Tensor* tensor, fp32_reason reason) {
    if (tensor->data_type != old_type_) return;
    const bool is_new = requests_.emplace(tensor, reason).second;
    if (is_new) worklist_.emplace_back(tensor, reason);
  }

  const Function& function_;
  const VELTDataType old_type_;
  TensorSet reduction_results_;                  // results of reductions, and of arithmetic with only such results
  std::set<const Operation*> fp32_operations_;
  std::set<fp32_request> requests_;              // tensors that must be fp32, each with the reason
  std::vector<fp32_request> worklist_;           // requests whose producers haven't been visited
};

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
    for_each_operation(function, [&](const Operation& op) {
      const auto* loop = dynamic_cast<const op::while_loop*>(&op);
      if (loop) add_variables(*loop);
    });
  }

  auto variables_with_value(const Tensor* value) const {
    const auto [begin, end] = variables_.equal_range(value);
    return std::ranges::subrange(begin, end) | std::views::values;
  }

  // Whether the blocks of the loop copy, compare or cast the variable. Returns false if they only compute with it.
  bool is_forwarded_or_compared(const variable& loop_variable) {
    const auto [cached, is_new] = forwarded_or_compared_.try_emplace(loop_variable.loop);
    if (is_new) cached->second = find_forwarded_or_compared_tensors(*loop_variable.loop);
    return cached->second.contains(loop_variable.current);
  }

 private:
  void add_variables(const op::while_loop& loop) {
    for (size_t i = 0; i < loop.body_results.size(); ++i) {
      const variable loop_variable = {
          .loop = &loop,
          .initial = loop.input(op::numbered_name("loop_var", i)),
          .current = loop.output(op::numbered_name("output", i)),
          .next = loop.body_results[i]};
      for (const Tensor* value : {loop_variable.initial, loop_variable.current, loop_variable.next})
        variables_.emplace(value, loop_variable);
    }
  }

  // Returns the tensors whose elements operations of the loop copy, compare or cast, instead of computing with them.
  // Visits the operations from the last to the first, because a copy only counts if its result is copied, compared or
  // cast, too. Doesn't follow copies to the next iteration.
  static TensorSet find_forwarded_or_compared_tensors(const op::while_loop& loop) {
    TensorSet tensors;
    const auto is_found = [&](const auto& operand) { return tensors.contains(operand.second); };
    for (const Subgraph* block : {loop.cond_block, loop.body_block})
      for (const Operation* op : block->dag.dependency_order() | std::views::reverse) {
        const bool copies = op->forwards_elements();
        const bool is_copy_used = copies && std::ranges::any_of(op->outputs(), is_found);
        // Operations that support any type are copies, casts and control flow.
        const bool compares_or_casts = !copies && (op->compares_elements() || supports_any_type(*op));
        if (!is_copy_used && !compares_or_casts) continue;
        for (const auto& [name, input] : op->inputs()) tensors.insert(input);
      }
    return tensors;
  }

  std::multimap<const Tensor*, variable> variables_;   // three entries for each loop variable: for its initial, current
                                                       // and next value
  std::map<const op::while_loop*, TensorSet> forwarded_or_compared_;
};

void unconverted_tensors::collect_unconverted_tensors() {
  loop_variables loops(function_);
  if (conversion_.is_narrowing)
    fp32_operations_ = fp32_operation_finder(function_, conversion_.old_type).find_operations();
  collect_integer_tensors(loops, integer_search::known_integers);
  for (Tensor* output : function_.outputs)
    if (contains(output)) function_.unconverted_outputs->insert(output);
  collect_integer_tensors(loops, integer_search::possible_integers);
}

// Finds tensors that keep their type because they may contain integers, such as class numbers. fp16 only represents
// integers exactly up to 2048.
// - Integers stay fp32 as long as they are only copied or compared. This includes results of blocks, and states.
// - Values that a streaming function reads from its states keep their type, whether fp32 or fp16. If whole states had
//   to be converted, the function couldn't stream.
// - With `possible_integers`, tensors that only possibly contain integers also keep their type. This step comes last.
//   Since such tensors may be large, loop variables that are only used in computations are converted.
void unconverted_tensors::collect_integer_tensors(loop_variables& loops, integer_search search) {
  const bool is_streaming = function_.options()->state_mode == StateMode::streaming;
  if (is_streaming && !conversion_.converts_arguments) keep_values_read_from_states();
  keep_results_with_integers(search);
  keep_types_of_consumers(loops, search);
}

void unconverted_tensors::keep_values_read_from_states() {
  for (const Tensor* input : function_.inputs) {
    const bool is_state = input->as_state() != nullptr;
    if (!is_state) continue;
    for (const Operation* user : function_.users_of(input)) {
      Tensor* const value = user->reads(input) ? user->find_output("output") : nullptr;
      if (value) keep_type(value);
    }
  }
}

void unconverted_tensors::keep_results_with_integers(integer_search search) {
  for_each_operation(function_, [&](const Operation& op) {
    const bool counts_as_integers = search == integer_search::possible_integers && may_return_integers(op);
    for (const auto& [name, result] : op.outputs()) {
      const bool must_stay_fp32 = conversion_.is_narrowing && op.requires_fp32(name, VELTDataTypeFloat16);
      if (counts_as_integers || must_stay_fp32 || returns_unconverted_result(op, name)) keep_type(result);
    }
  });
}

// Lets more tensors keep their type when a function is converted to another floating-point type. `worklist_` has
// tensors that keep it because they contain integers, which the new type may round, or with `possible_integers` because
// they possibly do. Operations that copy their elements or compute in fp32 then have results that keep their type, too.
// If a value of a loop variable keeps its type, so do all values of the variable.
void unconverted_tensors::keep_types_of_consumers(loop_variables& loops, integer_search search) {
  while (!worklist_.empty()) {
    const Tensor* const tensor = worklist_.back();
    worklist_.pop_back();
    for (const Operation* op : function_.find_users_and_producers(tensor)) {
      if (!op->reads(tensor) || !propagates_old_type(*op)) continue;
      for (const auto& [name, result] : op->outputs()) keep_type(result);
    }
    for (const auto& variable : loops.variables_with_value(tensor)) {
      // The initial value possibly contains integers, but these don't matter if the loop only computes with them.
      const bool may_be_converted = search == integer_search::possible_integers && tensor == variable.initial &&
                                    !loops.is_forwarded_or_compared(variable);
      if (may_be_converted) continue;
      keep_type(variable.current);  // also adds the tensor to `worklist_`
      keep_type(variable.next);
    }
  }
}

// Adds a tensor to those that keep their type when the function is converted to another floating-point type. Does
// nothing if the tensor has another type than the one that is converted. All versions of a state have the same type, so
// they are added together.
void unconverted_tensors::keep_type(Tensor* tensor) {
  if (tensor->data_type != conversion_.old_type || contains(tensor)) return;
  MutableTensor* const state = tensor->as_state();
  // If the function's arguments are converted, states and output buffers are converted, too, because they are arguments
  // that the function accesses directly. Other outputs get a cast instead.
  const bool is_accessed_directly = state || (tensor->is_buffer() && tensor->is_function_output);
  if (is_accessed_directly && conversion_.converts_arguments) return;
  if (!state) {
    tensors_.insert(tensor);
    worklist_.push_back(tensor);  // its consumers are visited later
    return;
  }
  for (MutableTensor* version = state->first_version(); version; version = version->next_version()) {
    tensors_.insert(version);
    worklist_.push_back(version);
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

// Whether the operation calls a function, and this result keeps its type in the called function.
bool unconverted_tensors::returns_unconverted_result(const Operation& op, std::string_view result) const {
  const Function* callee = find_callee(op);
  if (!callee || !are_arguments_unconverted(op)) return false;
  const std::vector<std::string>& results = static_cast<const op::call&>(op).results;
  const auto result_index = size_t(std::ranges::find(results, result) - results.begin());
  return callee->unconverted_outputs->contains(callee->output_list[result_index]);
}

// Whether an operation reads or writes the operand `name` in the old type when the function is converted to another
// floating-point type. This is the case if the operation requires fp32 there, or if it copies or compares elements of
// tensors that keep their type. `contains` returns whether a tensor keeps its type.
bool unconverted_tensors::is_operand_unconverted(const Operation& op, std::string_view name) const {
  // The initial value of a loop variable has the type of the current value: "loop_var3" that of "output3".
  constexpr std::string_view initial_value_prefix = "loop_var";
  if (name.starts_with(initial_value_prefix)) {
    const std::string variable_index(name.substr(initial_value_prefix.size()));
    return contains(op.output("output" + variable_index));
  }
  if (conversion_.is_narrowing && op.requires_fp32(name, conversion_.new_type)) return true;
  const auto is_unconverted = [&](const auto& operand) { return contains(operand.second); };
  // Copies can't convert types, and operations that must compute in fp32 also need fp32 operands for fp32 results.
  const bool has_results_of_same_type = op.forwards_elements() || fp32_operations_.contains(&op);
  if (has_results_of_same_type && std::ranges::any_of(op.outputs(), is_unconverted)) return true;
  return op.compares_elements() && std::ranges::any_of(op.inputs(), is_unconverted);
}

}  // namespace velt::graph_compiler
