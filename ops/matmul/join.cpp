/*
 * Merges two products that share an operand into one wider product. `join_products` gives the
 * first one concatenated weights and biases and a wider output, removes the second, and lets two
 * slices fill the original output tensors, so their readers stay as they are. The three predicates
 * change nothing. They have to be asked beforehand, because `join_products` doesn't check their
 * conditions itself.
 */
#include "ops/matmul/join.h"

#include "graph/compiler/rewrite.h"
#include "ops/data_movement/concat_op.h"
#include "ops/data_movement/slice/slice_op.h"
#include "ops/data_movement/static_copy.h"

namespace velt::graph_compiler::op {
namespace {

// A constant of constants, because nobody folds a concat inside a loop; else the result of a concat.
Tensor* joined(const Operation& op, std::string name, Tensor* first, Tensor* second, size_t axis) {
  size_list shape = first->shape;
  shape[axis] += second->shape[axis];
  if (first->is_constant() && second->is_constant()) {
    auto both = std::make_unique<TensorConstant>(*first);
    both->set_name(std::move(name));
    both->set_shape(std::move(shape));
    const auto copy_of = [&](const Tensor& part, int64_t begin) {
      view place = view_of(*both);
      // `place` keeps the strides of the whole result and shrinks only along `axis`, which leaves
      // room for the other part. With 3 and 5 columns, the second part starts 3 strides in.
      place.size[axis] = static_cast<size_t>(part.shape[axis]);
      return constant_copy{&static_cast<const TensorConstant&>(part), copy_between(place, view_of(part)),
                           begin * both->strides[axis]};
    };
    set_copies(*both, {copy_of(*first, 0), copy_of(*second, first->shape[axis])});
    return op.owner->add_tensor(std::move(both));
  }
  Tensor* both = add_clone(*op.owner, *first, std::move(name));
  both->set_shape(std::move(shape));
  auto joining = make_internal<concat>("concat", op.location);
  joining->axis = static_cast<int64_t>(axis);
  joining->set_input("input0", first);
  joining->set_input("input1", second);
  joining->set_output("output", both);
  op.owner->add(std::move(joining));
  return both;
}

// `part` becomes the columns of `whole` from `first` on.
void cut_columns(const Operation& of, const std::string& family, Tensor* whole, int64_t first, Tensor* part) {
  auto columns = std::make_unique<slice>();
  columns->kind = "slice";
  columns->type = family + "_output_slice." + of.kind;
  columns->location = of.location;
  columns->begin.assign(part->rank(), 0);
  columns->end.assign(part->shape.begin(), part->shape.end());
  columns->stride.assign(part->rank(), 1);
  columns->begin_mask = columns->end_mask = columns->squeeze_mask = slice::list(part->rank(), 0);
  columns->begin.back() = first;
  // `end` is a bound within `whole`, not a width: 5 columns from column 3 on end at 8.
  columns->end.back() = first + part->shape.back();
  columns->set_input("input", whole);
  columns->set_output("output", part);
  whole->owner->add(std::move(columns));
}

}  // namespace

bool pays_to_join(const Tensor& weights, const Tensor& others) {
  // The limit applies to the sum and is inclusive: 10 MiB and 6 MiB may still be joined.
  constexpr int64_t enough = 1 << 24;                // bytes
  return weights.data_size_in_bytes() + others.data_size_in_bytes() <= enough;
}

// This looks in one direction only, so callers ask twice with the operations swapped. If either
// product waited for the other, the joined one would need its own result. `shared` can be skipped:
// `other` reads it, so it can't depend on `other` in a graph without cycles.
bool waits_for(const Operation& op, std::string_view shared, const Operation& other) {
  return std::ranges::any_of(op.inputs(), [&](const auto& input) {
    return input.first != shared && !input.second->is_constant() && reachable(other.output("output"), input.second);
  });
}

bool has_known_sizes(const Operation& op, std::string_view shared) {
  return std::ranges::none_of(op.inputs(), [&](const auto& input) {
    return input.first != shared && input.second->has_dynamic_shape();
  });
}

void join_products(Operation& op, Operation& other, size_t axis, const product_names& names) {
  const auto name = [&](const char* what, const Tensor* a, const Tensor* b) {
    return names.family + "_concat_" + what + "(" + a->name() + ", " + b->name() + ")";
  };
  const auto join_inputs = [&](const char* binding, const char* what, size_t along) {
    Tensor *ours = op.input(binding), *theirs = other.input(binding);
    op.set_input(binding, joined(op, name(what, ours, theirs), ours, theirs, along));
  };
  join_inputs(names.weights, names.weights_in_names, axis);
  // Only `op` is asked for a bias, so both products must have one or neither.
  if (const Tensor* bias = op.find_input("bias")) join_inputs("bias", "bias", bias->rank() - 1);
  // Both outputs are fetched before `set_output` below replaces that of `op`, because the slices
  // still have to write them.
  Tensor *ours = op.output("output"), *theirs = other.output("output");
  Tensor* both = add_clone(*op.owner, *ours, name("output", ours, theirs));
  size_list shape = ours->shape;
  shape.back() += theirs->shape.back();
  both->set_shape(std::move(shape));
  op.set_output("output", both);
  // The second slice reads the kind and location of `other` after this call, so the object must
  // outlive its removal from the graph.
  op.owner->drop_operation(&other);
  cut_columns(op, names.family, both, 0, ours);
  cut_columns(other, names.family, both, ours->shape.back(), theirs);
}

}  // namespace velt::graph_compiler::op
