#include "graph/compiler/pattern.h"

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

// One walk from a root to the leaves. What a branch has found is forgotten when it fails.
class PatternAttempt {
 public:
  PatternMatchResult run(const Pattern& pattern, Tensor* root) {
    root_ = root;
    if (!fits(pattern, root) || has_other_readers()) return {};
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
    if (pattern.kind == "*" || pattern.kind == "const") {
      found_.operands.push_back(tensor);
      return pattern.kind == "*" || tensor->is_constant();
    }
    Operation* producer = tensor->owner ? tensor->owner->sole_producer_of(tensor) : nullptr;
    const auto is_its = [&](std::string_view kind) { return producer->kind == kind; };
    if (!producer || !any_kind(pattern.kind, is_its) || !fit_inputs(pattern, *producer)) return false;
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

  const Tensor* root_ = nullptr;
  PatternMatchResult found_;
  std::vector<std::pair<const Pattern*, const Tensor*>> bound_;
};

PatternMatchResult Pattern::match(Tensor* tensor) const { return PatternAttempt().run(*this, tensor); }

PatternPointer produced_by(std::string_view kind, Pattern::Inputs inputs, PatternDetails details) {
  assert(std::ranges::is_sorted(inputs, {}, &Pattern::Inputs::value_type::first));
  return std::make_shared<const Pattern>(kind, std::move(inputs), std::move(details));
}

PatternPointer either_way(std::string_view kind, PatternPointer a, PatternPointer b, PatternDetails details) {
  details.any_order = true;
  return produced_by(kind, {{"input0", std::move(a)}, {"input1", std::move(b)}}, std::move(details));
}

PatternPointer make_any_pattern(std::string_view name, PatternPredicate predicate) {
  return produced_by("*", {}, {.name = name, .predicate = std::move(predicate)});
}

PatternPointer make_constant_pattern(std::string_view name, PatternPredicate predicate) {
  return produced_by("const", {}, {.name = name, .predicate = std::move(predicate)});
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

}  // namespace velt::graph_compiler
