#include "graph/compiler/fusion.h"

#include "graph/compiler/rewrite.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <ranges>
#include <tuple>

namespace velt::graph_compiler {

Tensor* PatternMatchResult::find(std::string_view name) const {
  for (const auto& [recorded_name, tensor] : named_tensors_ | std::views::reverse)
    if (recorded_name == name) return tensor;
  return nullptr;
}

Tensor* PatternMatchResult::operator[](std::string_view name) const {
  if (Tensor* tensor = find(name)) return tensor;
  throw_key_not_found();
}

static Operation* find_producer_of_accepted_kind(const Pattern& pattern, const Tensor* tensor) {
  Operation* producer = tensor->owner ? tensor->owner->find_sole_producer(tensor) : nullptr;
  return producer && std::ranges::find(pattern.kinds, std::string_view(producer->kind)) != pattern.kinds.end()
             ? producer
             : nullptr;
}

static bool matches_ignoring_inputs(const Pattern& pattern, const Tensor* tensor) {
  switch (pattern.form) {
    case Pattern::Form::any_tensor: return true;
    case Pattern::Form::constant_tensor: return tensor->is_constant();
    default: return find_producer_of_accepted_kind(pattern, tensor);
  }
}

bool Pattern::might_match(const Tensor* tensor) const {
  if (form != Form::operation_output) return matches_ignoring_inputs(*this, tensor);
  const Operation* producer = find_producer_of_accepted_kind(*this, tensor);
  return producer && std::ranges::all_of(inputs, [&](const auto& input) {
    const auto matches_input = [&](const auto& entry) { return matches_ignoring_inputs(*input.second, entry.second); };
    if (options.any_order) return std::ranges::any_of(producer->inputs(), matches_input);
    const auto named_input = producer->inputs().find(input.first);
    return named_input != producer->inputs().end() && matches_input(*named_input);
  });
}

// Matches a pattern recursively, from the root tensor to the inputs. If a subpattern doesn't match, its partial results
// are removed again.
class PatternMatcher {
 public:
  PatternMatchResult match(const Pattern& pattern, Tensor* root) {
    root_ = root;
    if (!match_tensor(pattern, root) || has_external_users() || uses_uncaptured_tensors()) return {};
    match_.root = root;
    return std::move(match_);
  }

 private:
  // The lists that grow while a pattern is matched. If a subpattern fails, they are truncated to their previous sizes.
  auto partial_result_lists() {
    return std::tie(match_.operations, match_.internal_tensors, match_.kept_tensors, match_.operands,
                    match_.named_tensors_, matched_patterns_);
  }

  bool match_tensor(const Pattern& pattern, Tensor* tensor) {
    for (const auto& [matched_pattern, matched_tensor] : matched_patterns_)
      if (matched_pattern == &pattern) return matched_tensor == tensor;
    // A tensor that is computed in an enclosing subgraph can only match as an operand, not as an intermediate result.
    if (pattern.form == Pattern::Form::operation_output && tensor->owner != root_->owner) return false;
    if (!matches_ignoring_inputs(pattern, tensor)) return false;
    const std::array previous_list_sizes =
        std::apply([](auto&... list) { return std::array{list.size()...}; }, partial_result_lists());
    if (match_structure(pattern, tensor)) {
      if (!pattern.options.name.empty()) match_.record_name(pattern.options.name, tensor);
      if (!pattern.options.predicate || pattern.options.predicate(*tensor, match_))
        return matched_patterns_.emplace_back(&pattern, tensor), true;
    }
    std::apply([&, i = size_t{0}](auto&... list) mutable { (list.resize(previous_list_sizes[i++]), ...); },
               partial_result_lists());
    return false;
  }

  bool match_structure(const Pattern& pattern, Tensor* tensor) {
    if (pattern.form != Pattern::Form::operation_output) return match_.operands.push_back(tensor), true;
    Operation* producer = find_producer_of_accepted_kind(pattern, tensor);
    if (!match_inputs(pattern, *producer)) return false;
    match_.operations.push_back(producer);
    if (tensor != root_)
      (pattern.options.keeps_result ? match_.kept_tensors : match_.internal_tensors).push_back(tensor);
    return true;
  }

  bool match_inputs(const Pattern& pattern, const Operation& producer) {
    if (!pattern.options.any_order)
      return std::ranges::all_of(pattern.inputs, [&](const auto& input) {
        Tensor* tensor = producer.find_input(input.first);
        return tensor && match_tensor(*input.second, tensor);
      });
    uint64_t used_input_mask = 0;
    for (const auto& [name, input_pattern] : pattern.inputs) {
      const size_t input_count = std::min<size_t>(producer.inputs().size(), 64);
      size_t i = 0;
      while (i < input_count &&
             ((used_input_mask >> i & 1) || !match_tensor(*input_pattern, producer.inputs().begin()[i].second)))
        ++i;
      if (i == input_count) return false;
      used_input_mask |= uint64_t{1} << i;
    }
    return true;
  }

  bool has_external_users() const {
    return std::ranges::any_of(match_.internal_tensors, [&](const Tensor* tensor) {
      return storage_root(tensor)->is_function_output || tensor->owner->outputs.contains(const_cast<Tensor*>(tensor)) ||
             std::ranges::any_of(tensor->owner->users_of(tensor), [&](const Operation* user) {
               return std::ranges::count(match_.operations, user) == 0;
             });
    });
  }

  // Whether a predicate has recorded a tensor of an enclosing subgraph that no operation of this subgraph uses yet. A
  // rewrite that uses such a tensor would add a new input to the subgraph.
  bool uses_uncaptured_tensors() const {
    const Subgraph* subgraph = root_->owner;
    return std::ranges::any_of(match_.named_tensors_, [&](const auto& entry) {
      const Tensor* tensor = entry.second;
      return tensor->owner != subgraph && !tensor->is_constant() && subgraph->users_of(tensor).empty();
    });
  }

  const Tensor* root_ = nullptr;
  PatternMatchResult match_;
  std::vector<std::pair<const Pattern*, const Tensor*>> matched_patterns_;
};

PatternMatchResult Pattern::match(Tensor* tensor) const { return PatternMatcher().match(*this, tensor); }

PatternPointer produced_by(std::string_view kinds, Pattern::Inputs inputs, PatternOptions options) {
  assert(std::ranges::is_sorted(inputs, {}, &Pattern::Inputs::value_type::first));
  std::vector<std::string_view> kind_list;
  for (size_t separator; (separator = kinds.find('|')) != kinds.npos; kinds.remove_prefix(separator + 1))
    kind_list.push_back(kinds.substr(0, separator));
  kind_list.push_back(kinds);
  return std::make_shared<const Pattern>(Pattern::Form::operation_output, std::move(kind_list), std::move(inputs),
                                         std::move(options));
}

static PatternPointer make_leaf_pattern(Pattern::Form form, std::string_view name, PatternPredicate predicate) {
  return std::make_shared<const Pattern>(form, std::vector<std::string_view>(), Pattern::Inputs(),
                                         PatternOptions{.name = name, .predicate = std::move(predicate)});
}

PatternPointer commutative_op(std::string_view kind, PatternPointer a, PatternPointer b, PatternOptions options) {
  options.any_order = true;
  return produced_by(kind, {{"input0", std::move(a)}, {"input1", std::move(b)}}, std::move(options));
}

PatternPointer make_any_pattern(std::string_view name, PatternPredicate predicate) {
  return make_leaf_pattern(Pattern::Form::any_tensor, name, std::move(predicate));
}

PatternPointer make_constant_pattern(std::string_view name, PatternPredicate predicate) {
  return make_leaf_pattern(Pattern::Form::constant_tensor, name, std::move(predicate));
}

PatternPointer make_constant_rank_k_pattern(size_t rank, std::string_view name) {
  return make_constant_pattern(name, [rank](const Tensor& tensor, auto&) { return tensor.rank() == rank; });
}

bool is_constant(const Tensor& tensor, float value) {
  const std::optional<float> tensor_value = read_scalar_constant(&tensor);
  if (!tensor_value || !tensor.is_inline_constant()) return false;
  switch (tensor.data_type) {
    case VELTDataTypeFloat16: return *tensor_value == to_float(to_half(value));
    case VELTDataTypeBFloat16: return *tensor_value == to_float(to_bf16(value));
    default: return *tensor_value == value;
  }
}

PatternPredicate value_equals(float value) {
  return [value](const Tensor& tensor, PatternMatchResult&) { return is_constant(tensor, value); };
}

void replace_root_producer(const PatternMatchResult& match, std::unique_ptr<Operation> new_producer,
                           std::string_view kind) {
  Subgraph& subgraph = *match.root->owner;
  Operation* old_producer = subgraph.find_sole_producer(match.root);
  if (!kind.empty()) {
    new_producer->kind = kind;
    new_producer->type = "internal." + std::string(kind);
  }
  new_producer->location = old_producer->location;
  subgraph.replace_operation(old_producer, std::move(new_producer));
}

}  // namespace velt::graph_compiler
