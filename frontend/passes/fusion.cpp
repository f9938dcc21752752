// Runs the fusions of all families.
#include "graph/compiler/fusion.h"

#include "frontend/passes/passes.h"
#include "platform/process_lock.h"

#include <algorithm>

namespace velt::graph_compiler {

// A family per line, here and in `all_fusions`. Where two patterns fit the same operations, the first one has them.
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
  Fusions fusions;
  for (Fusions (*family)() : {attention_block_fusions, attention_fusions, device_fusions, normalization_fusions,
                              matvec_fusions, data_movement_fusions, random_fusions, recurrent_fusions})
    std::ranges::move(family(), std::back_inserter(fusions));
  return fusions;
}

// What a function wants, by the kind of operation that produces the root. Nearly all operations have nothing here.
class wanted_fusions {
 public:
  using list = std::vector<const Fusion*>;

  explicit wanted_fusions(const Function& function) {
    for (const Fusion& fusion : platform::lazy_static<all_fusions>())
      if (fusion.is_wanted(function))
        for (const std::string_view kind : fusion.pattern->kinds) add(kind, fusion);
  }
  const list* find(std::string_view kind) const {
    if (!(marks_ & mark_of(kind))) return nullptr;
    const auto found = fusions_.find(kind);
    return found == fusions_.end() ? nullptr : &found->second;
  }

 private:
  void add(std::string_view kind, const Fusion& fusion) {
    fusions_[kind].push_back(&fusion);
    marks_ |= mark_of(kind);
  }
  static uint64_t mark_of(std::string_view kind) {
    return kind.empty() ? 0 : uint64_t{1} << (size_t(kind.front()) * 7 + size_t(kind.back()) + kind.size()) % 64;
  }

  std::map<std::string_view, list> fusions_;
  uint64_t marks_ = 0;
};

// All matches are found before the first rewrite changes anything.
class fusing {
 public:
  fusing(const Subgraph& block, const wanted_fusions& wanted) : block_(block), wanted_(wanted) {}

  bool run() {
    block_.visit_operations([&](const Operation* op) {
      if (const auto* fusions = wanted_.find(op->kind)) match_outputs(*op, *fusions);
      return 0;
    });
    bool changed = false;
    for (const auto& [fusion, match] : matches_) {
      // An earlier rewrite may have taken some of its operations. What is left has another chance in the next round.
      const auto is_here = [&](const Operation* op) { return block_.owns(op); };
      if (std::ranges::all_of(match.operations, is_here)) changed |= fusion->rewrite(match);
    }
    return changed;
  }

 private:
  void match_outputs(const Operation& op, const wanted_fusions::list& fusions) {
    const auto is_consumed = [&](const Tensor* tensor) { return consumed_.contains(tensor); };
    for (const auto& [name, output] : op.outputs()) {
      if (output->owner != &block_ || is_consumed(output)) continue;
      for (const Fusion* fusion : fusions) {
        if (!fusion->pattern->seems_to_fit(output)) continue;
        PatternMatchResult match = fusion->pattern->match(output);
        if (!match || std::ranges::any_of(match.internal_tensors, is_consumed) || !can_keep(match)) continue;
        consumed_.insert(match.internal_tensors.begin(), match.internal_tensors.end());
        matches_.emplace_back(fusion, std::move(match));
      }
    }
  }

  // One operation will compute the root and the kept tensors: these differ, and none may lead to what it reads. Two
  // matches that overlap in the order of execution could need each other's results, so that the second has to wait for a
  // round.
  bool can_keep(const PatternMatchResult& match) {
    if (match.kept_tensors.empty()) return true;
    const auto is_read = [&](const Tensor* tensor) { return std::ranges::count(match.operands, tensor) != 0; };
    if (TensorSet(match.kept_tensors.begin(), match.kept_tensors.end()).size() != match.kept_tensors.size() ||
        std::ranges::any_of(match.internal_tensors, is_read))
      return false;
    if (places_.empty())
      for (const Operation* op : block_.dag.dependency_order()) places_.emplace(op, places_.size() + 1);
    const size_t end = place_of(match.root);
    std::vector<Tensor*> open = match.kept_tensors;
    const bool overlaps = std::ranges::any_of(open, [&](Tensor* tensor) { return place_of(tensor) <= last_keeping_; });
    if (overlaps) return false;
    arena_set<const Operation*> passed(match.operations.begin(), match.operations.end());
    while (!open.empty()) {
      const Tensor* tensor = open.back();
      open.pop_back();
      if (is_read(tensor)) return false;
      for (const Operation* user : block_.users_of(tensor)) {
        const auto place = places_.find(user);
        if (place == places_.end() || place->second > end || !passed.insert(user).second) continue;
        for (const auto& [name, output] : user->outputs()) open.push_back(output);
      }
    }
    last_keeping_ = end;
    return true;
  }
  size_t place_of(const Tensor* tensor) const { return places_.at(block_.sole_producer_of(tensor)); }

  const Subgraph& block_;
  const wanted_fusions& wanted_;
  arena_map<const Operation*, size_t> places_;         // in the order of execution
  size_t last_keeping_ = 0;                            // the place of the last root that keeps tensors
  arena_set<const Tensor*> consumed_;
  std::vector<std::pair<const Fusion*, PatternMatchResult>> matches_;
};

}  // namespace

int fusion_opt_pass(Program& program) {
  int changed = 0;
  for (const auto& function : program.functions) {
    const wanted_fusions wanted(*function);
    post_order(*function, [&](const Subgraph& block) { return changed |= fusing(block, wanted).run(), true; });
  }
  return changed;
}

}  // namespace velt::graph_compiler
