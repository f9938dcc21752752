// One use of an operator while it is checked: its arguments in the order of the operator's parameters, and the results
// as far as the program states them. `parser_operators.cpp` judges the arguments; shape rules, which are bound to it
// with infer<rule>, judge the results.
#pragma once

#include "qef/opset.h"
#include "qef/shape_rule_parts.h"
#include "qef/storage.h"

#include <tuple>

namespace QEF {

class OperatorCall {
 public:
  using Arguments = std::span<const IRArgument>;

  // Reused for one operation after the other.
  void start(Storage& storage, const IROperator& definition) {
    storage_ = &storage;
    definition_ = &definition;
    blocks_ = {};
    any_rank_ = false;
    arguments_.fill({});
    sizes.clear();
    results.clear();
  }
  void set_arguments(size_t parameter, Arguments arguments) { arguments_[parameter] = arguments; }
  void set_blocks(std::span<const IRBlock* const> blocks) { blocks_ = blocks; }

  // --- Arguments, by the parameter's place

  Arguments arguments(size_t parameter) const { return arguments_[parameter]; }
  bool given(size_t parameter) const { return !arguments_[parameter].empty(); }
  const IRValueType& type(size_t parameter) const { return arguments_[parameter][0].GetType(); }
  const IRValue* constant(size_t parameter) const;            // null when absent or known only at run time
  std::span<const IRBlock* const> blocks() const { return blocks_; }
  Storage& storage() const { return *storage_; }

  const shape& tensor(size_t parameter);
  const shape* optional_tensor(size_t parameter) { return given(parameter) ? &tensor(parameter) : nullptr; }
  shape_rules::shapes tensors(size_t parameter);
  ints list(size_t parameter);
  int64_t number(size_t parameter);                           // at_run_time when not constant
  std::optional<int64_t> optional_number(size_t parameter) {
    return given(parameter) ? std::optional(number(parameter)) : std::nullopt;
  }
  double decimal(size_t parameter) const;
  std::string_view word(size_t parameter) const;              // empty when absent

  // Whether one of the shapes or lists that were asked for has any number of dimensions or entries: no rule can tell
  // the results' shapes then.
  bool any_rank() const { return any_rank_; }

  // --- Results

  struct Result {
    const IRValueType* declared = nullptr;                    // as the program states it
    const IRValueType* type = nullptr;                        // set by rules whose results are no plain tensors
    const IRValue* value = nullptr;                           // set by rules that know it: a constant from there on
    std::optional<IRDataType> data_type;                      // set where the operator's row can't tell
  };
  std::vector<Result> results;
  std::vector<shape> sizes;                                   // one per result; holds the declared sizes at first

  const IRTensorValueType* declared_tensor(size_t i) const {
    return results[i].declared ? results[i].declared->TryAsTensorType() : nullptr;
  }

 private:
  Storage* storage_ = nullptr;
  const IROperator* definition_ = nullptr;
  std::span<const IRBlock* const> blocks_;
  std::array<Arguments, IROperator::max_parameters> arguments_;
  std::vector<shape> several_;
  bool any_rank_ = false;
};

// Each parameter of a shape rule reads the operator's next parameter; the last one receives the results.
template <class T> T read(OperatorCall& call, size_t i) {
  if constexpr (std::is_same_v<T, const shape&>) return call.tensor(i);
  else if constexpr (std::is_same_v<T, const shape*>) return call.optional_tensor(i);
  else if constexpr (std::is_same_v<T, shape_rules::shapes>) return call.tensors(i);
  else if constexpr (std::is_same_v<T, ints>) return call.list(i);
  else if constexpr (std::is_same_v<T, int64_t>) return call.number(i);
  else if constexpr (std::is_same_v<T, std::optional<int64_t>>) return call.optional_number(i);
  else if constexpr (std::is_same_v<T, bool>) return call.number(i) != 0;
  else if constexpr (std::is_same_v<T, double>) return call.decimal(i);
  else if constexpr (std::is_same_v<T, std::string_view>) return call.word(i);
  else if constexpr (std::is_same_v<T, shape&>) return call.sizes[0];
  else return call.sizes;
}

template <class... Parameters>
std::string apply_rule(shape_rules::problem (*rule)(Parameters...), OperatorCall& call) {
  return [&]<size_t... place>(std::index_sequence<place...>) {
    const std::tuple<Parameters...> values{read<Parameters>(call, place)...};
    return call.any_rank() ? shape_rules::problem() : std::apply(rule, values);
  }(std::index_sequence_for<Parameters...>{});
}

// An operator's Infer from its shape rule.
template <auto rule> std::string infer(OperatorCall& call) { return apply_rule(rule, call); }

}  // namespace QEF
