// Patterns describe a tensor by the tree of operations that compute it. `Pattern::match` tests whether a tensor is
// computed this way.
//
//   auto x = make_any_pattern("input"), one = make_constant_pattern({}, constant_is(1));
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

// The result of a match; converts to false if the pattern didn't match. All operations and tensors belong to one
// subgraph.
class PatternMatchResult {
 public:
  Tensor* root = nullptr;                        // the tensor that the pattern describes
  std::vector<Operation*> operations;            // operations that compute the root, inputs first
  std::vector<Tensor*> internal_tensors;         // intermediate results that a rewrite removes
  std::vector<Tensor*> kept_tensors;             // intermediate results that a rewrite still produces
  std::vector<Tensor*> operands;                 // tensors at the leaves of the pattern, including constants

  explicit operator bool() const { return root; }
  Tensor* find(std::string_view name) const;             // the last one recorded under this name, or null
  Tensor* operator[](std::string_view name) const;       // throws "map::at:  key not found"
  void record(std::string_view name, Tensor* tensor) { names_.emplace_back(name, tensor); }

 private:
  friend class PatternMatcher;
  std::vector<std::pair<std::string_view, Tensor*>> names_;
};

// A condition on a tensor whose inputs already match. May record names, and add further operations that the rewrite
// replaces.
using PatternPredicate = std::function<bool(Tensor& candidate, PatternMatchResult& match)>;

struct Pattern;
using PatternPointer = std::shared_ptr<const Pattern>;

struct PatternDetails {
  std::string_view name = {};          // recorded for the tensor; must be a string literal, like all names in patterns
  bool any_order = false;              // operands may be in any order; each input pattern takes the first free operand
                                       // that matches, by name
  bool is_kept = false;                // may have users outside the match, since the rewrite still produces it
  PatternPredicate predicate = {};
};

struct Pattern {
  using Inputs = std::vector<std::pair<std::string_view, PatternPointer>>;       // sorted by name
  enum class Form { any, constant, produced } form;
  std::vector<std::string_view> kinds;           // allowed kinds of the operation that produces the tensor
  Inputs inputs;
  PatternDetails details;

  PatternMatchResult match(Tensor* tensor) const;
  // Compares only the kinds of the tensor's producer and of the producers of its inputs. A cheap test before `match`.
  bool might_match(const Tensor* tensor) const;
};

// Matches the output of an operation. `kinds` lists the allowed kinds, such as "linear|matmul".
PatternPointer produced_by(std::string_view kinds, Pattern::Inputs inputs, PatternDetails details = {});
// Matches the output of an operation on "input0" and "input1", in either order.
PatternPointer commutative_op(std::string_view kind, PatternPointer a, PatternPointer b, PatternDetails details = {});
PatternPointer make_any_pattern(std::string_view name = {}, PatternPredicate predicate = {});
PatternPointer make_constant_pattern(std::string_view name = {}, PatternPredicate predicate = {});
PatternPointer make_constant_rank_k_pattern(size_t rank, std::string_view name);

// Whether the tensor is a constant with one element that equals `value`, rounded to the tensor's type.
bool is_constant(const Tensor& tensor, float value);
PatternPredicate constant_is(float value);

// Returns the only operation that produces the tensor, or null if there isn't exactly one or it isn't an `Op`.
template <class Op> Op* producer_of(const Tensor* tensor) {
  return dynamic_cast<Op*>(tensor->owner->sole_producer_of(tensor));
}

}  // namespace velt::graph_compiler
