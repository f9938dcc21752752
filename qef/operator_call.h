// The operation that the parser currently checks: its arguments, indexed by the operator's parameters, and its results
// with their declared types. `infer<rule>` passes them to a shape rule, which checks the arguments and infers the
// shapes of the results.
#pragma once

#include "qef/opset.h"
#include "qef/shape_rule_parts.h"
#include "qef/storage.h"

#include <tuple>

namespace QEF {

class OperatorCall {
 public:
  using Arguments = std::span<const IRArgument>;

  // Clears the object for the next operation, but keeps its memory.
  void reset(Storage& storage, const IROperator& definition) {
    storage_ = &storage;
    definition_ = &definition;
    blocks_ = {};
    has_unknown_rank_ = false;
    arguments_.fill({});
    result_shapes.clear();
    results.clear();
  }
  void set_arguments(size_t parameter, Arguments arguments) { arguments_[parameter] = arguments; }
  void set_blocks(std::span<const IRBlock* const> blocks) { blocks_ = blocks; }

  // --- Arguments, by index of the parameter

  Arguments arguments(size_t parameter) const { return arguments_[parameter]; }
  bool has_argument(size_t parameter) const { return !arguments_[parameter].empty(); }
  const IRValueType& argument_type(size_t parameter) const { return arguments_[parameter][0].GetType(); }
  const IRValue* constant_value(size_t parameter) const;      // null if the argument is not constant
  std::span<const IRBlock* const> blocks() const { return blocks_; }
  Storage& storage() const { return *storage_; }

  const shape& tensor_shape(size_t parameter);
  const shape* optional_tensor_shape(size_t parameter) {
    return has_argument(parameter) ? &tensor_shape(parameter) : nullptr;
  }
  shape_rules::shapes tensor_shapes(size_t parameter);
  int_span int_list(size_t parameter);
  int64_t int_value(size_t parameter);                        // returns `unknown_value` if the argument isn't constant
  std::optional<int64_t> optional_int_value(size_t parameter) {
    return has_argument(parameter) ? std::optional(int_value(parameter)) : std::nullopt;
  }
  double float_value(size_t parameter) const;                 // returns NaN if the argument isn't constant
  std::string_view string_value(size_t parameter) const;      // returns an empty text if the argument is missing

  // Whether one of the functions above has read a tensor of unknown rank, or a list of unknown length. In this case,
  // shape rules can't be applied, and the ranks of the results are unknown.
  bool has_unknown_rank() const { return has_unknown_rank_; }

  // --- Results

  struct InferredResult {
    const IRValueType* declared_type = nullptr;               // null if the program declares no type
    const IRValueType* type = nullptr;                        // inferred type; null for a tensor with the shape
                                                              // result_shapes[i]
    const IRValue* value = nullptr;                           // value of the result if it is constant, otherwise null
    std::optional<IRDataType> data_type = {};                 // replaces the data type from the operator's definition
  };
  std::vector<InferredResult> results;
  std::vector<shape> result_shapes;                           // declared shapes, which shape rules replace by the
                                                              // inferred ones

  // Adds a result. `declared_type` is null if the program declares no type.
  void add_result(const IRValueType* declared_type) {
    results.push_back({.declared_type = declared_type});
    const IRTensorValueType* tensor = declared_type ? declared_type->TryAsTensorType() : nullptr;
    result_shapes.push_back(tensor && tensor->HasFixedRank() ? tensor->GetShape() : shape());
  }
  const IRTensorValueType* declared_tensor_type(size_t i) const {
    return results[i].declared_type ? results[i].declared_type->TryAsTensorType() : nullptr;
  }

 private:
  Storage* storage_ = nullptr;
  const IROperator* definition_ = nullptr;
  std::span<const IRBlock* const> blocks_;
  std::array<Arguments, IROperator::max_parameters> arguments_;
  std::vector<shape> tensor_shapes_;
  bool has_unknown_rank_ = false;
};

// Converts argument i of an operation to the type T of parameter i of a shape rule, the function that infers the shapes
// of the results. For example, a rule with the parameters (const shape& x, int64_t axis, shape& result) gets the shape
// of the first argument and the value of the second one. A parameter of type `shape&` or `std::span<shape>` receives
// the results instead.
template <class T> T read_argument(OperatorCall& call, size_t i) {
  if constexpr (std::is_same_v<T, const shape&>) return call.tensor_shape(i);
  else if constexpr (std::is_same_v<T, const shape*>) return call.optional_tensor_shape(i);
  else if constexpr (std::is_same_v<T, shape_rules::shapes>) return call.tensor_shapes(i);
  else if constexpr (std::is_same_v<T, int_span>) return call.int_list(i);
  else if constexpr (std::is_same_v<T, int64_t>) return call.int_value(i);
  else if constexpr (std::is_same_v<T, std::optional<int64_t>>) return call.optional_int_value(i);
  else if constexpr (std::is_same_v<T, bool>) return call.int_value(i) != 0;
  else if constexpr (std::is_same_v<T, double>) return call.float_value(i);
  else if constexpr (std::is_same_v<T, std::string_view>) return call.string_value(i);
  else if constexpr (std::is_same_v<T, shape&>) return call.result_shapes[0];
  else return call.result_shapes;
}

template <class... Parameters>
std::string apply_rule(shape_rules::shape_error (*rule)(Parameters...), OperatorCall& call) {
  return [&]<size_t... parameter>(std::index_sequence<parameter...>) {
    const std::tuple<Parameters...> rule_arguments{read_argument<Parameters>(call, parameter)...};
    return call.has_unknown_rank() ? shape_rules::shape_error() : std::apply(rule, rule_arguments);
  }(std::index_sequence_for<Parameters...>{});
}

// Checks the arguments of an operation, and infers the shapes of its results, with the shape rule `rule`. Has the
// signature that `IROperator::Infer` requires.
template <auto rule> std::string infer(OperatorCall& call) { return apply_rule(rule, call); }

}  // namespace QEF
