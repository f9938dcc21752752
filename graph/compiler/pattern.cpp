#include "graph/compiler/fusion.h"

#include "graph/compiler/rewrite.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <ranges>
#include <tuple>

namespace velt::graph_compiler {

Tensor* PatternMatchResult::find(std::string_view name) const {
  for (const auto& [recorded, tensor] : names_ | std::views::reverse)
    if (recorded == name) return tensor;
  return nullptr;
}

Tensor* PatternMatchResult::operator[](std::string_view name) const {
  if (Tensor* tensor = find(name)) return tensor;
  throw_key_not_found();
}

static Operation* producer_for(const Pattern& pattern, const Tensor* tensor) {
  Operation* producer = tensor->owner ? tensor->owner->sole_producer_of(tensor) : nullptr;
  return producer && std::ranges::find(pattern.kinds, std::string_view(producer->kind)) != pattern.kinds.end()
             ? producer
             : nullptr;
}

static bool begins_at(const Pattern& pattern, const Tensor* tensor) {
  switch (pattern.form) {
    case Pattern::Form::any: return true;
    case Pattern::Form::constant: return tensor->is_constant();
    default: return producer_for(pattern, tensor);
  }
}

bool Pattern::seems_to_fit(const Tensor* tensor) const {
  if (form != Form::produced) return begins_at(*this, tensor);
  const Operation* producer = producer_for(*this, tensor);
  return producer && std::ranges::all_of(inputs, [&](const auto& input) {
    const auto begins = [&](const auto& entry) { return begins_at(*input.second, entry.second); };
    if (details.any_order) return std::ranges::any_of(producer->inputs(), begins);
    const auto found = producer->inputs().find(input.first);
    return found != producer->inputs().end() && begins(*found);
  });
}

// One walk from a root to the leaves. What a branch has found is forgotten when it fails.
class PatternAttempt {
 public:
  PatternMatchResult run(const Pattern& pattern, Tensor* root) {
    root_ = root;
    if (!fits(pattern, root) || has_other_readers() || reaches_outside()) return {};
    found_.root = root;
    return std::move(found_);
  }

 private:
  // All that grows along the way, and shrinks again when a branch fails.
  auto lists() {
    return std::tie(found_.operations, found_.internal_tensors, found_.kept_tensors, found_.operands, found_.names_,
                    bound_);
  }

  bool fits(const Pattern& pattern, Tensor* tensor) {
    for (const auto& [met, met_tensor] : bound_)
      if (met == &pattern) return met_tensor == tensor;
    // What an outer subgraph computes is an operand here.
    if (pattern.form == Pattern::Form::produced && tensor->owner != root_->owner) return false;
    if (!begins_at(pattern, tensor)) return false;
    const std::array before = std::apply([](auto&... list) { return std::array{list.size()...}; }, lists());
    if (fits_without_condition(pattern, tensor)) {
      if (!pattern.details.name.empty()) found_.record(pattern.details.name, tensor);
      if (!pattern.details.predicate || pattern.details.predicate(*tensor, found_))
        return bound_.emplace_back(&pattern, tensor), true;
    }
    std::apply([&, i = size_t{0}](auto&... list) mutable { (list.resize(before[i++]), ...); }, lists());
    return false;
  }

  bool fits_without_condition(const Pattern& pattern, Tensor* tensor) {
    if (pattern.form != Pattern::Form::produced) return found_.operands.push_back(tensor), true;
    Operation* producer = producer_for(pattern, tensor);
    if (!fit_inputs(pattern, *producer)) return false;
    found_.operations.push_back(producer);
    if (tensor != root_) (pattern.details.is_kept ? found_.kept_tensors : found_.internal_tensors).push_back(tensor);
    return true;
  }

  bool fit_inputs(const Pattern& pattern, const Operation& producer) {
    if (!pattern.details.any_order)
      return std::ranges::all_of(pattern.inputs, [&](const auto& input) {
        Tensor* tensor = producer.find_input(input.first);
        return tensor && fits(*input.second, tensor);
      });
    uint64_t used = 0;
    for (const auto& [name, input] : pattern.inputs) {
      const size_t count = std::min<size_t>(producer.inputs().size(), 64);
      size_t i = 0;
      while (i < count && ((used >> i & 1) || !fits(*input, producer.inputs().begin()[i].second))) ++i;
      if (i == count) return false;
      used |= uint64_t{1} << i;
    }
    return true;
  }

  bool has_other_readers() const {
    return std::ranges::any_of(found_.internal_tensors, [&](const Tensor* tensor) {
      return storage_root(tensor)->is_function_output || tensor->owner->outputs.contains(const_cast<Tensor*>(tensor)) ||
             std::ranges::any_of(tensor->owner->users_of(tensor), [&](const Operation* user) {
               return std::ranges::count(found_.operations, user) == 0;
             });
    });
  }

  // A condition may have followed an operand into outer subgraphs, and recorded what the block itself doesn't read.
  bool reaches_outside() const {
    const Subgraph* block = root_->owner;
    return std::ranges::any_of(found_.names_, [&](const auto& entry) {
      const Tensor* tensor = entry.second;
      return tensor->owner != block && !tensor->is_constant() && block->users_of(tensor).empty();
    });
  }

  const Tensor* root_ = nullptr;
  PatternMatchResult found_;
  std::vector<std::pair<const Pattern*, const Tensor*>> bound_;
};

PatternMatchResult Pattern::match(Tensor* tensor) const { return PatternAttempt().run(*this, tensor); }

PatternPointer produced_by(std::string_view kinds, Pattern::Inputs inputs, PatternDetails details) {
  assert(std::ranges::is_sorted(inputs, {}, &Pattern::Inputs::value_type::first));
  std::vector<std::string_view> list;
  for (size_t end; (end = kinds.find('|')) != kinds.npos; kinds.remove_prefix(end + 1))
    list.push_back(kinds.substr(0, end));
  list.push_back(kinds);
  return std::make_shared<const Pattern>(Pattern::Form::produced, std::move(list), std::move(inputs),
                                         std::move(details));
}

static PatternPointer make_leaf(Pattern::Form form, std::string_view name, PatternPredicate predicate) {
  return std::make_shared<const Pattern>(form, std::vector<std::string_view>(), Pattern::Inputs(),
                                         PatternDetails{.name = name, .predicate = std::move(predicate)});
}

PatternPointer either_way(std::string_view kind, PatternPointer a, PatternPointer b, PatternDetails details) {
  details.any_order = true;
  return produced_by(kind, {{"input0", std::move(a)}, {"input1", std::move(b)}}, std::move(details));
}

PatternPointer make_any_pattern(std::string_view name, PatternPredicate predicate) {
  return make_leaf(Pattern::Form::any, name, std::move(predicate));
}

PatternPointer make_constant_pattern(std::string_view name, PatternPredicate predicate) {
  return make_leaf(Pattern::Form::constant, name, std::move(predicate));
}

PatternPointer make_constant_rank_k_pattern(size_t rank, std::string_view name) {
  return make_constant_pattern(name, [rank](const Tensor& tensor, auto&) { return tensor.rank() == rank; });
}

bool is_constant(const Tensor& tensor, float value) {
  const std::optional<float> stored = scalar_constant(&tensor);
  if (!stored || !tensor.is_inline_constant()) return false;
  switch (tensor.data_type) {
    case VELTDataTypeFloat16: return *stored == to_float(to_half(value));
    case VELTDataTypeBFloat16: return *stored == to_float(to_bf16(value));
    default: return *stored == value;
  }
}

PatternPredicate constant_is(float value) {
  return [value](const Tensor& tensor, PatternMatchResult&) { return is_constant(tensor, value); };
}

void take_root_place(const PatternMatchResult& match, std::unique_ptr<Operation> op, std::string_view kind) {
  Subgraph& block = *match.root->owner;
  Operation* before = block.sole_producer_of(match.root);
  if (!kind.empty()) {
    op->kind = kind;
    op->type = "internal." + std::string(kind);
  }
  op->location = before->location;
  block.replace_operation(before, std::move(op));
}

}  // namespace velt::graph_compiler
