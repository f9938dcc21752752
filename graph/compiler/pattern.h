// Small trees that say how several operations compute a tensor, and the search for tensors that are computed so.
//
//   auto x = make_any_pattern("input"), one = make_constant_pattern({}, constant_is(1));
//   auto rest = produced_by("sub", {{"input0", one}, {"input1", x}});
//   auto both = either_way("mul", x, rest);                                                        // x * (1 - x)
//
// A pattern that stands in several places means one tensor in all of them. What lies between the operations must have
// no other reader. Patterns never change once they are made.
#pragma once

#include "graph/compiler/subgraph.h"

#include <functional>
#include <memory>
#include <string_view>
#include <utility>
#include <vector>

namespace velt::graph_compiler {

// What an attempt has found; false when it found nothing. Its operations and tensors are those of one subgraph.
class PatternMatchResult {
 public:
  Tensor* root = nullptr;                        // the tensor whose computation was described
  std::vector<Operation*> operations;            // which compute it, inputs first
  std::vector<Tensor*> internal_tensors;         // between them: a rewrite leaves these without readers,
  std::vector<Tensor*> kept_tensors;             // and goes on producing these
  std::vector<Tensor*> operands;                 // where the description ends; constants too

  explicit operator bool() const { return root; }
  Tensor* find(std::string_view name) const;             // as recorded last, or null
  Tensor* operator[](std::string_view name) const;       // throws "map::at:  key not found"
  void record(std::string_view name, Tensor* tensor) { names_.emplace_back(name, tensor); }

 private:
  friend class PatternAttempt;
  std::vector<std::pair<std::string_view, Tensor*>> names_;
};

// A condition on a tensor whose inputs fit already. It may record names, and add operations that a rewrite replaces
// too.
using PatternPredicate = std::function<bool(Tensor& candidate, PatternMatchResult& match)>;

struct Pattern;
using PatternPointer = std::shared_ptr<const Pattern>;

struct PatternDetails {
  std::string_view name = {};          // under which the tensor is recorded; this and all names are literals
  bool any_order = false;              // each input pattern takes the first operand, by name, that fits and is left
  bool is_kept = false;                // others may read it, since the rewrite goes on producing it
  PatternPredicate predicate = {};
};

struct Pattern {
  using Inputs = std::vector<std::pair<std::string_view, PatternPointer>>;       // in the order of their names
  enum class Form { any, constant, produced } form;
  std::vector<std::string_view> kinds;           // of the operation that produces the tensor: one of them
  Inputs inputs;
  PatternDetails details;

  PatternMatchResult match(Tensor* tensor) const;
  // Whether the operation that produces the tensor, and those before it, are of the right kinds. Costs next to nothing.
  bool seems_to_fit(const Tensor* tensor) const;
};

// By an operation of this kind, or of one of several: "linear|matmul".
PatternPointer produced_by(std::string_view kinds, Pattern::Inputs inputs, PatternDetails details = {});
// An operation on "input0" and "input1", whichever is which.
PatternPointer either_way(std::string_view kind, PatternPointer a, PatternPointer b, PatternDetails details = {});
PatternPointer make_any_pattern(std::string_view name = {}, PatternPredicate predicate = {});
PatternPointer make_constant_pattern(std::string_view name = {}, PatternPredicate predicate = {});
PatternPointer make_constant_rank_k_pattern(size_t rank, std::string_view name);

// A constant with one element of this value, as its type rounds it.
bool is_constant(const Tensor& tensor, float value);
PatternPredicate constant_is(float value);

// The operation that alone produces a tensor; null when it is of another class.
template <class Op> Op* producer_of(const Tensor* tensor) {
  return dynamic_cast<Op*>(tensor->owner->sole_producer_of(tensor));
}

}  // namespace velt::graph_compiler
