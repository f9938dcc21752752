// Replaces groups of operations that match a pattern by faster operations. The patterns are defined in
// ops/<family>/patterns.cpp.
#include "graph/compiler/fusion.h"

#include "frontend/passes/passes.h"
#include "graph/compiler/traversal.h"
#include "platform/process_lock.h"

#include <algorithm>

namespace velt::graph_compiler {

// Functions that return the fusions of each family. If several patterns match the same operations, the first one in the
// order of `all_fusions` is applied.
Fusions attention_block_fusions();
Fusions attention_fusions();
Fusions device_fusions();
Fusions normalization_fusions();
Fusions matvec_fusions();
Fusions data_movement_fusions();
Fusions random_fusions();
Fusions recurrent_fusions();

namespace {

Fusions all_fusions() {
  using get_fusions = Fusions (*)();
  constexpr get_fusions families[] = {
      attention_block_fusions, attention_fusions, device_fusions, normalization_fusions,
      matvec_fusions, data_movement_fusions, random_fusions, recurrent_fusions};
  Fusions fusions;
  for (const get_fusions get_family_fusions : families)
    std::ranges::move(get_family_fusions(), std::back_inserter(fusions));
  return fusions;
}

// The fusions that are enabled for a function, grouped by the kind of the last operation in their patterns. For most
// kinds of operations, there is no fusion. A bit mask excludes nearly all of these kinds without a lookup.
class enabled_fusions {
 public:
  using fusion_list = std::vector<const Fusion*>;

  explicit enabled_fusions(const Function& function) {
    for (const Fusion& fusion : platform::lazy_static<all_fusions>()) {
      if (!fusion.is_enabled(function)) continue;
      for (const std::string_view kind : fusion.pattern->kinds) add_fusion(kind, fusion);
    }
  }
  // Returns the fusions for a kind of operations, or null if there are none.
  const fusion_list* find(std::string_view kind) const {
    if ((kind_filter_ & filter_bit(kind)) == 0) return nullptr;
    const auto found = fusions_.find(kind);
    return found == fusions_.end() ? nullptr : &found->second;
  }

 private:
  void add_fusion(std::string_view kind, const Fusion& fusion) {
    fusions_[kind].push_back(&fusion);
    kind_filter_ |= filter_bit(kind);
  }
  // Returns a hash of the kind: a number with one of 64 bits set.
  static uint64_t filter_bit(std::string_view kind) {
    if (kind.empty()) return 0;
    const size_t hash = size_t(kind.front()) * 7 + size_t(kind.back()) + kind.size();
    return uint64_t{1} << hash % 64;
  }

  std::map<std::string_view, fusion_list> fusions_;
  uint64_t kind_filter_ = 0;                   // the bits of all kinds that have fusions
};

// Finds all matches in a block, and only then rewrites the matched operations.
class fusion_matcher {
 public:
  fusion_matcher(const Subgraph& block, const enabled_fusions& fusions) : block_(block), enabled_fusions_(fusions) {}

  // Searches for groups of operations that match a pattern, and replaces each group by a faster operation. Returns
  // whether the block changed. `match_outputs` adds the matches to `matches_`.
  bool apply_matches() {
    for_each_operation_in_block(block_, [&](const Operation& op) {
      const enabled_fusions::fusion_list* fusions = enabled_fusions_.find(op.kind);
      if (fusions) match_outputs(op, *fusions);
    });
    bool changed = false;
    for (const auto& [fusion, match] : matches_) {
      // An earlier rewrite may have removed an operation of this match. Remaining matches are found when the pass is
      // repeated.
      const auto still_exists = [&](const Operation* op) { return block_.owns(op); };
      if (!std::ranges::all_of(match.operations, still_exists)) continue;
      changed |= fusion->rewrite(match);
    }
    return changed;
  }

 private:
  // Searches for groups of operations that end with `op` and that a faster operation can replace. Each fusion has a
  // pattern that describes such a group. Adds the matches to `matches_`. Matches must not have intermediate results in
  // common. Kept tensors are intermediate results that operations outside the match also read.
  void match_outputs(const Operation& op, const enabled_fusions::fusion_list& fusions) {
    for (const auto& [name, output] : op.outputs()) {
      if (output->owner != &block_ || matched_internal_tensors_.contains(output)) continue;
      for (const Fusion* fusion : fusions) {
        if (!fusion->pattern->might_match(output)) continue;  // a fast test
        PatternMatchResult match = fusion->pattern->match(output);
        if (!match || overlaps_earlier_match(match) || !can_produce_kept_tensors(match)) continue;
        matched_internal_tensors_.insert(match.internal_tensors.begin(), match.internal_tensors.end());
        if (!match.kept_tensors.empty()) last_kept_match_position_ = position_of(match.root);
        matches_.emplace_back(fusion, std::move(match));
      }
    }
  }

  bool overlaps_earlier_match(const PatternMatchResult& match) const {
    return std::ranges::any_of(match.internal_tensors, [&](const Tensor* tensor) {
      return matched_internal_tensors_.contains(tensor);
    });
  }

  // Whether a single operation can replace the matched ones, and compute all of their results that are needed: the
  // result of the last operation (`root`), and the kept tensors. Kept tensors are intermediate results that operations
  // outside the match also read. They must differ from each other, and no operand of the new operation may depend on
  // them.
  bool can_produce_kept_tensors(const PatternMatchResult& match) {
    if (match.kept_tensors.empty()) return true;
    const TensorSet distinct_tensors(match.kept_tensors.begin(), match.kept_tensors.end());
    if (distinct_tensors.size() != match.kept_tensors.size()) return false;
    const auto is_operand = [&](const Tensor* tensor) { return contains_tensor(match.operands, tensor); };
    if (std::ranges::any_of(match.internal_tensors, is_operand)) return false;

    if (positions_.empty()) number_operations();
    // Two matches with kept tensors must not overlap in the order of execution, because each could need a result of the
    // other. The second match is then left for the next repetition of the pass.
    const auto precedes_end_of_last_match = [&](const Tensor* tensor) {
      return position_of(tensor) <= last_kept_match_position_;
    };
    if (std::ranges::any_of(match.kept_tensors, precedes_end_of_last_match)) return false;
    return !has_operand_that_depends_on_kept_tensor(match);
  }

  // Whether an operand of the matched operations is computed from a kept tensor, which is an intermediate result that
  // operations outside the match also read. The matched operations couldn't be replaced by a single one then, since it
  // would need its own result. Searches the consumers of the kept tensors, their consumers, and so on, until the last
  // matched operation (`root`). Operands can't be computed later.
  bool has_operand_that_depends_on_kept_tensor(const PatternMatchResult& match) const {
    const size_t root_position = position_of(match.root);
    std::vector<Tensor*> worklist = match.kept_tensors;
    arena_set<const Operation*> visited(match.operations.begin(), match.operations.end());
    while (!worklist.empty()) {
      const Tensor* tensor = worklist.back();
      worklist.pop_back();
      if (contains_tensor(match.operands, tensor)) return true;
      for (const Operation* user : block_.users_of(tensor)) {
        const auto position = positions_.find(user);
        const bool is_dead = position == positions_.end();
        if (is_dead || position->second > root_position) continue;
        const bool is_new = visited.insert(user).second;
        if (!is_new) continue;
        for (const auto& [name, output] : user->outputs()) worklist.push_back(output);
      }
    }
    return false;
  }

  static bool contains_tensor(const std::vector<Tensor*>& tensors, const Tensor* tensor) {
    return std::ranges::find(tensors, tensor) != tensors.end();
  }
  void number_operations() {
    for (const Operation* op : block_.dag.dependency_order()) positions_.emplace(op, positions_.size() + 1);
  }
  // Returns the position of the operation that computes the tensor.
  size_t position_of(const Tensor* tensor) const { return positions_.at(block_.find_sole_producer(tensor)); }

  const Subgraph& block_;
  const enabled_fusions& enabled_fusions_;
  arena_map<const Operation*, size_t> positions_;      // position in the order of execution, from 1
  size_t last_kept_match_position_ = 0;                // position of the latest match with kept tensors
  arena_set<const Tensor*> matched_internal_tensors_;  // intermediate results that the matches remove
  std::vector<std::pair<const Fusion*, PatternMatchResult>> matches_;
};

}  // namespace

int fusion_opt_pass(Program& program) {
  int changed = 0;
  for (const auto& function : program.functions) {
    const enabled_fusions function_fusions(*function);
    for (const Subgraph* block : nested_blocks_first(*function))
      if (fusion_matcher(*block, function_fusions).apply_matches()) changed = 1;
  }
  return changed;
}

}  // namespace velt::graph_compiler
