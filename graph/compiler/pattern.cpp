#include "graph/compiler/fusion.h"

#include "graph/compiler/rewrite.h"

#include <algorithm>
#include <bitset>
#include <cassert>
#include <ranges>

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

// Returns the operation that produces the tensor if it is the only one, and the pattern accepts its kind. Otherwise
// returns null.
static Operation* find_producer_of_accepted_kind(const Pattern& pattern, const Tensor* tensor) {
  if (!tensor->owner) return nullptr;
  Operation* producer = tensor->owner->find_sole_producer(tensor);
  if (!producer) return nullptr;
  const bool is_kind_accepted = std::ranges::count(pattern.kinds, std::string_view(producer->kind)) != 0;
  return is_kind_accepted ? producer : nullptr;
}

static bool matches_ignoring_inputs(const Pattern& pattern, const Tensor* tensor) {
  switch (pattern.form) {
    case Pattern::Form::any_tensor: return true;
    case Pattern::Form::constant_tensor: return tensor->is_constant();
    default: return find_producer_of_accepted_kind(pattern, tensor);
  }
}

// Returns false if the pattern certainly doesn't match the tensor. This is a cheap test before the actual match: it
// only compares the kinds of the operation that produces the tensor, and of those that produce its inputs.
bool Pattern::might_match(const Tensor* tensor) const {
  if (form != Form::operation_output) return matches_ignoring_inputs(*this, tensor);
  const Operation* producer = find_producer_of_accepted_kind(*this, tensor);
  if (!producer) return false;
  for (const auto& [name, input_pattern] : inputs) {
    if (options.any_order) {
      const auto might_be_input = [&](const auto& entry) {
        return matches_ignoring_inputs(*input_pattern, entry.second);
      };
      if (!std::ranges::any_of(producer->inputs(), might_be_input)) return false;
    } else {
      const Tensor* input = producer->find_input(name);
      if (!input || !matches_ignoring_inputs(*input_pattern, input)) return false;
    }
  }
  return true;
}

// Matches a pattern recursively, from the root tensor to the inputs. If a subpattern doesn't match, its partial results
// are removed again.
class PatternMatcher {
 public:
  PatternMatchResult match(const Pattern& pattern, Tensor* root) {
    root_ = root;
    if (!match_tensor(pattern, root)) return {};
    if (has_external_users() || uses_uncaptured_tensors()) return {};
    match_.root = root;
    return std::move(match_);
  }

 private:
  // The sizes of the lists that grow while a pattern is matched. If a subpattern doesn't match, the lists are truncated
  // to their previous sizes.
  struct ListSizes { size_t operations, internal_tensors, kept_tensors, operands, named_tensors, matched_patterns; };

  ListSizes get_list_sizes() const {
    return {.operations = match_.operations.size(),
            .internal_tensors = match_.internal_tensors.size(),
            .kept_tensors = match_.kept_tensors.size(),
            .operands = match_.operands.size(),
            .named_tensors = match_.named_tensors_.size(),
            .matched_patterns = matched_patterns_.size()};
  }

  void truncate_lists(const ListSizes& sizes) {
    match_.operations.resize(sizes.operations);
    match_.internal_tensors.resize(sizes.internal_tensors);
    match_.kept_tensors.resize(sizes.kept_tensors);
    match_.operands.resize(sizes.operands);
    match_.named_tensors_.resize(sizes.named_tensors);
    matched_patterns_.resize(sizes.matched_patterns);
  }

  // Matches a tensor with a pattern, which describes the operations that compute the tensor. Adds the matched
  // operations and tensors to `match_`. If the pattern doesn't match, these lists keep their previous contents.
  bool match_tensor(const Pattern& pattern, Tensor* tensor) {
    // A pattern that occurs several times must match the same tensor each time.
    for (const auto& [matched_pattern, matched_tensor] : matched_patterns_)
      if (matched_pattern == &pattern) return matched_tensor == tensor;
    // A tensor that is computed in an enclosing subgraph can only match as an operand, not as an intermediate result.
    if (pattern.form == Pattern::Form::operation_output && tensor->owner != root_->owner) return false;
    if (!matches_ignoring_inputs(pattern, tensor)) return false;
    const ListSizes previous_sizes = get_list_sizes();
    if (!match_structure(pattern, tensor) || !match_options(pattern.options, tensor)) {
      truncate_lists(previous_sizes);
      return false;
    }
    matched_patterns_.emplace_back(&pattern, tensor);
    return true;
  }

  bool match_options(const PatternOptions& options, Tensor* tensor) {
    if (!options.name.empty()) match_.record_name(options.name, tensor);
    return !options.predicate || options.predicate(*tensor, match_);
  }

  // Matches the operation that produces a tensor, and its inputs, with the pattern. A leaf of the pattern stands for an
  // operand, a tensor that any operation may have produced. Adds the tensor and the operation to the result of the
  // match.
  bool match_structure(const Pattern& pattern, Tensor* tensor) {
    const bool is_leaf = pattern.form != Pattern::Form::operation_output;
    if (is_leaf) {
      match_.operands.push_back(tensor);
      return true;
    }
    Operation* producer = find_producer_of_accepted_kind(pattern, tensor);
    const bool do_inputs_match =
        pattern.options.any_order ? match_inputs_in_any_order(pattern, *producer) : match_inputs(pattern, *producer);
    if (!do_inputs_match) return false;
    match_.operations.push_back(producer);
    if (tensor == root_) return true;
    // The rewrite removes intermediate results, unless the pattern keeps them.
    if (pattern.options.keeps_result) match_.kept_tensors.push_back(tensor);
    else match_.internal_tensors.push_back(tensor);
    return true;
  }

  bool match_inputs(const Pattern& pattern, const Operation& producer) {
    for (const auto& [name, input_pattern] : pattern.inputs) {
      Tensor* tensor = producer.find_input(name);
      if (!tensor || !match_tensor(*input_pattern, tensor)) return false;
    }
    return true;
  }

  // Matches the patterns of an operation's inputs with the inputs in any order, for operations such as additions. Each
  // pattern takes the first input that matches and isn't used yet.
  bool match_inputs_in_any_order(const Pattern& pattern, const Operation& producer) {
    std::bitset<64> used_inputs;                       // further inputs can't match
    const size_t input_count = std::min(producer.inputs().size(), used_inputs.size());
    const auto find_unused_match = [&](const Pattern& input_pattern) {
      size_t i = 0;
      for (; i < input_count; ++i)
        if (!used_inputs[i] && match_tensor(input_pattern, producer.inputs().begin()[i].second)) break;
      return i;
    };
    for (const auto& [name, input_pattern] : pattern.inputs) {
      const size_t matched_input = find_unused_match(*input_pattern);
      if (matched_input == input_count) return false;
      used_inputs[matched_input] = true;
    }
    return true;
  }

  // Whether an intermediate result is used outside the match, so that the rewrite can't remove it.
  bool has_external_users() const {
    const auto is_outside_match = [&](const Operation* user) {
      return std::ranges::count(match_.operations, user) == 0;
    };
    for (Tensor* tensor : match_.internal_tensors) {
      const Subgraph& subgraph = *tensor->owner;
      if (storage_root(tensor)->is_function_output || subgraph.outputs.contains(tensor)) return true;
      if (std::ranges::any_of(subgraph.users_of(tensor), is_outside_match)) return true;
    }
    return false;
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

// Returns a pattern that matches a tensor if it is the output of an operation. `kinds` lists the accepted kinds of
// operations, such as "linear|matmul". `inputs` has a pattern for each input that must match, too, sorted by the names
// of the inputs.
PatternPointer produced_by(std::string_view kinds, Pattern::Inputs inputs, PatternOptions options) {
  assert(std::ranges::is_sorted(inputs, {}, &Pattern::Inputs::value_type::first));
  std::vector<std::string_view> kind_list;
  size_t separator = kinds.find('|');
  while (separator != kinds.npos) {
    kind_list.push_back(kinds.substr(0, separator));
    kinds.remove_prefix(separator + 1);
    separator = kinds.find('|');
  }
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
