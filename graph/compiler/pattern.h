// Patterns describe a tensor by the tree of operations that compute it. `Pattern::match` tests whether a tensor is
// computed this way.
//
//   auto x = make_any_pattern("input"), one = make_constant_pattern({}, value_equals(1));
//   auto rest = produced_by("sub", {{"input0", one}, {"input1", x}});
//   auto both = commutative_op("mul", x, rest);                                                        // x * (1 - x)
//
// A pattern that occurs several times in a tree must match the same tensor each time. Intermediate tensors must not
// have users outside the match. Patterns are immutable.
#pragma once

#include "graph/compiler/subgraph.h"

#include <functional>
#include <memory>
#include <string_view>
#include <utility>
#include <vector>

namespace velt::graph_compiler {

// The result of a match, which converts to false if the pattern didn't match. All matched operations belong to one
// subgraph.
class PatternMatchResult {
 public:
  Tensor* root = nullptr;                        // the tensor that was matched; null if the match failed
  std::vector<Operation*> operations;            // the matched operations, producers before their consumers
  std::vector<Tensor*> internal_tensors;         // intermediate results that the rewrite removes
  std::vector<Tensor*> kept_tensors;             // intermediate results that the graph still contains after the rewrite
  std::vector<Tensor*> operands;                 // tensors that the pattern's leaves match, including constants

  explicit operator bool() const { return root; }
  // Returns the last tensor that was recorded under this name, or null.
  Tensor* find(std::string_view name) const;
  Tensor* operator[](std::string_view name) const;       // throws std::out_of_range if no tensor has this name
  void record_name(std::string_view name, Tensor* tensor) { named_tensors_.emplace_back(name, tensor); }

 private:
  friend class PatternMatcher;
  std::vector<std::pair<std::string_view, Tensor*>> named_tensors_;
};

// An additional condition on a tensor whose inputs already match. The predicate may record tensors under names, and may
// add operations that the rewrite replaces, too.
using PatternPredicate = std::function<bool(Tensor& candidate, PatternMatchResult& match)>;

struct Pattern;
using PatternPointer = std::shared_ptr<const Pattern>;

struct PatternOptions {
  std::string_view name = {};          // the matched tensor is recorded under this name; must be a string literal
  // Whether the input patterns may match the operation's inputs in any order. If so, each pattern takes the first
  // unused input that matches, in the order of the inputs' names.
  bool any_order = false;
  // Whether the tensor stays in the graph after the rewrite. Then operations outside the match may use it.
  bool keeps_result = false;
  PatternPredicate predicate = {};
};

struct Pattern {
  using Inputs = std::vector<std::pair<std::string_view, PatternPointer>>;       // sorted by name
  enum class Form { any_tensor, constant_tensor, operation_output } form;
  std::vector<std::string_view> kinds;           // accepted kinds of the operation that produces the tensor
  Inputs inputs;
  PatternOptions options;

  PatternMatchResult match(Tensor* tensor) const;
  // Returns false if the pattern certainly doesn't match. This is a cheap test before `match`: it only compares the
  // kinds of the tensor's producer and of its direct predecessors.
  bool might_match(const Tensor* tensor) const;
};

// Returns a pattern that matches the output of an operation. `kinds` lists the accepted kinds, such as "linear|matmul".
PatternPointer produced_by(std::string_view kinds, Pattern::Inputs inputs, PatternOptions options = {});
// Returns a pattern that matches the output of an operation whose inputs "input0" and "input1" match `a` and `b`, or
// `b` and `a`.
PatternPointer commutative_op(std::string_view kind, PatternPointer a, PatternPointer b, PatternOptions options = {});
PatternPointer make_any_pattern(std::string_view name = {}, PatternPredicate predicate = {});
PatternPointer make_constant_pattern(std::string_view name = {}, PatternPredicate predicate = {});
PatternPointer make_constant_rank_k_pattern(size_t rank, std::string_view name);

// Whether the tensor is a constant with a single element that equals `value`, after rounding `value` to the type of the
// tensor.
bool is_constant(const Tensor& tensor, float value);
PatternPredicate value_equals(float value);

// Returns the operation that produces the tensor. Returns null if there are several producers, none, or one of another
// class than `Op`.
template <class Op> Op* producer_of(const Tensor* tensor) {
  return dynamic_cast<Op*>(tensor->owner->find_sole_producer(tensor));
}

}  // namespace velt::graph_compiler
