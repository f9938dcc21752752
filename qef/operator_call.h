// An operation that is being checked: its arguments, indexed like the operator's parameters, and its results as
// declared by the program. `parser_operators.cpp` checks the arguments. Shape rules, which `infer<rule>` adapts to this
// class, check and infer the shapes of the results.
#pragma once

#include "qef/opset.h"
#include "qef/shape_rule_parts.h"
#include "qef/storage.h"

#include <tuple>

namespace QEF {

class OperatorCall {
 public:
  using Arguments = std::span<const IRArgument>;

  // Prepares the object for the next operation, with the memory of the last one.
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
  const IRValue* constant_value(size_t parameter) const;      // null if the argument is missing or isn't constant
  std::span<const IRBlock* const> blocks() const { return blocks_; }
  Storage& storage() const { return *storage_; }

  const shape& tensor_shape(size_t parameter);
  const shape* optional_tensor_shape(size_t parameter) {
    return has_argument(parameter) ? &tensor_shape(parameter) : nullptr;
  }
  shape_rules::shapes tensor_shapes(size_t parameter);
  ints int_list(size_t parameter);
  int64_t int_value(size_t parameter);                        // `unknown_value` if it isn't constant
  std::optional<int64_t> optional_int_value(size_t parameter) {
    return has_argument(parameter) ? std::optional(int_value(parameter)) : std::nullopt;
  }
  double float_value(size_t parameter) const;
  std::string_view string_value(size_t parameter) const;      // empty if it is missing

  // Whether a shape or list that was read has an unknown rank or length. Then no rule can infer the shapes of the
  // results.
  bool has_unknown_rank() const { return has_unknown_rank_; }

  // --- Results

  struct Result {
    const IRValueType* declared_type = nullptr;               // null if the program declares no type
    const IRValueType* type = nullptr;                        // set by rules whose results aren't plain tensors
    const IRValue* value = nullptr;                           // set by rules that know it, so that the result is a
                                                              // constant
    std::optional<IRDataType> data_type;                      // set if the operator's definition doesn't determine it
  };
  std::vector<Result> results;
  std::vector<shape> result_shapes;                           // for each result; at first, the declared shapes

  const IRTensorValueType* declared_tensor(size_t i) const {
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

// Reads argument i as the type of a shape rule's parameter. The last parameters of a rule receive the results.
template <class T> T read_argument(OperatorCall& call, size_t i) {
  if constexpr (std::is_same_v<T, const shape&>) return call.tensor_shape(i);
  else if constexpr (std::is_same_v<T, const shape*>) return call.optional_tensor_shape(i);
  else if constexpr (std::is_same_v<T, shape_rules::shapes>) return call.tensor_shapes(i);
  else if constexpr (std::is_same_v<T, ints>) return call.int_list(i);
  else if constexpr (std::is_same_v<T, int64_t>) return call.int_value(i);
  else if constexpr (std::is_same_v<T, std::optional<int64_t>>) return call.optional_int_value(i);
  else if constexpr (std::is_same_v<T, bool>) return call.int_value(i) != 0;
  else if constexpr (std::is_same_v<T, double>) return call.float_value(i);
  else if constexpr (std::is_same_v<T, std::string_view>) return call.string_value(i);
  else if constexpr (std::is_same_v<T, shape&>) return call.result_shapes[0];
  else return call.result_shapes;
}

template <class... Parameters>
std::string apply_rule(shape_rules::problem (*rule)(Parameters...), OperatorCall& call) {
  return [&]<size_t... place>(std::index_sequence<place...>) {
    const std::tuple<Parameters...> values{read_argument<Parameters>(call, place)...};
    return call.has_unknown_rank() ? shape_rules::problem() : std::apply(rule, values);
  }(std::index_sequence_for<Parameters...>{});
}

// Makes an `IROperator::Infer` function of a shape rule.
template <auto rule> std::string infer(OperatorCall& call) { return apply_rule(rule, call); }

}  // namespace QEF
