// Products that share their left operand, as queries, keys and values do, are one product of joined weights. Two at a
// time; a third one joins when the graph is looked at again.
#include "graph/compiler/rewrite.h"
#include "ops/data_movement/concat_op.h"
#include "ops/data_movement/slice_op.h"
#include "ops/data_movement/static_copy.h"
#include "ops/matmul/rewrites/rewrites.h"

#include <algorithm>

namespace velt::graph_compiler::op {
namespace {

bool is_plain(const matmul& op) {
  return !op.preset_kernel_id && !op.large_n_repack && !op.input("input0")->has_dynamic_shape() &&
         !op.input("input1")->has_dynamic_shape();
}

// Equal but for the last two sizes.
bool have_equal_batches(const Tensor& a, const Tensor& b) {
  return a.rank() == b.rank() && a.data_type == b.data_type && std::equal(a.shape.begin(), a.shape.end() - 2, b.shape.begin());
}

bool biases_join(const Tensor* a, const Tensor* b) {
  if (!a || !b) return a == b;
  return a->data_type == b->data_type && a->rank() == b->rank() && !a->is_same_as(*b);
}

// Whether the joined product would need what is computed from its own result.
bool needs(const matmul& op, const matmul& result_of) {
  const Tensor* result = result_of.output("output");
  return std::ranges::any_of(op.inputs(), [&](const auto& input) {
    return !input.second->is_constant() && input.first != "input0" && reachable(result, input.second);
  });
}

matmul* sibling_of(const matmul& op) {
  if (!is_plain(op)) return nullptr;
  const Tensor &x = *op.input("input0"), &weights = *op.input("input1"), &out = *op.output("output");
  for (Operation* user : op.owner->users_of(&x)) {
    auto* other = dynamic_cast<matmul*>(user);
    if (!other || other == &op || other->input("input0") != &x || !is_plain(*other)) continue;
    const Tensor& other_weights = *other->input("input1");
    if (&other_weights != &weights && other_weights.is_constant() == weights.is_constant() &&
        other->transpose_x == op.transpose_x && other->transpose_y == op.transpose_y &&
        other->compute_type == op.compute_type && have_equal_batches(out, *other->output("output")) &&
        have_equal_batches(weights, other_weights) && biases_join(op.find_input("bias"), other->find_input("bias")) &&
        !needs(op, *other) && !needs(*other, op))
      return other;
  }
  return nullptr;
}

std::unique_ptr<Tensor> longer(const Tensor& like, size_t axis, int64_t by, std::string name) {
  std::unique_ptr<Tensor> result = like.plain_copy();
  result->is_function_input = result->is_function_output = false;
  result->set_name(std::move(name));
  size_list shape = like.shape;
  shape[axis] += by;
  result->set_shape(std::move(shape));
  return result;
}

// One tensor behind the other: a constant of constants, else the result of a concat.
Tensor* join(const matmul& op, Tensor* first, Tensor* second, size_t axis, const char* name) {
  std::unique_ptr<Tensor> both =
      longer(*first, axis, second->shape[axis], name + first->name() + ", " + second->name() + ")");
  if (first->is_constant() && second->is_constant()) {
    auto constant = std::make_unique<TensorConstant>(*both);
    const auto part = [&](Tensor* source, ptrdiff_t offset) {
      view place = view_of(*constant);
      place.size[axis] = static_cast<size_t>(source->shape[axis]);
      return constant_copy{static_cast<TensorConstant*>(source), copy_between(place, view_of(*source)), offset};
    };
    set_copies(*constant, {part(first, 0), part(second, first->shape[axis] * constant->strides[axis])});
    return op.owner->add_tensor(std::move(constant));
  }
  Tensor* result = op.owner->add_tensor(std::move(both));
  auto joining = std::make_unique<concat>();
  joining->kind = "concat";
  joining->type = "internal.concat";
  joining->location = op.location;
  joining->axis = static_cast<int64_t>(axis);
  joining->set_input(concat::input_name(0, 2), first);
  joining->set_input(concat::input_name(1, 2), second);
  joining->set_output("output", result);
  op.owner->add(std::move(joining));
  return result;
}

// `part` becomes the columns of `whole` from `first` on.
void cut_columns(const Operation& of, Tensor* whole, Tensor* part, int64_t first) {
  auto cut = std::make_unique<slice>();
  cut->kind = "slice";
  cut->type = "matmul_output_slice." + of.kind;
  cut->location = of.location;
  cut->set_input("input", whole);
  cut->begin.assign(part->rank(), 0);
  cut->begin.back() = first;
  cut->end.assign(part->shape.begin(), part->shape.end());
  cut->end.back() += first;
  cut->stride.assign(part->rank(), 1);
  cut->begin_mask = cut->end_mask = cut->squeeze_mask = slice::list(part->rank(), 0);
  cut->set_output("output", part);
  whole->owner->add(std::move(cut));
}

}  // namespace

bool matmul_has_input_siblings(const matmul& op) { return sibling_of(op); }

bool do_fuse_input_mutual_matmul(matmul& op) {
  matmul* sibling = sibling_of(op);
  Tensor *weights = op.input("input1"), *first = op.output("output"), *second = sibling->output("output");
  op.set_input("input1", join(op, weights, sibling->input("input1"), weights->rank() - (op.transpose_y ? 2 : 1),
                              "matmul_concat_weight("));
  if (Tensor* bias = op.find_input("bias"))
    op.set_input("bias", join(op, bias, sibling->find_input("bias"), bias->rank() - 1, "matmul_concat_bias("));
  const int64_t columns = first->shape.back();
  Tensor* both = op.owner->add_tensor(longer(*first, first->rank() - 1, second->shape.back(),
                                             "matmul_concat_output(" + first->name() + ", " + second->name() + ")"));
  op.set_output("output", both);
  op.owner->drop_operation(sibling);
  cut_columns(op, both, first, 0);
  cut_columns(*sibling, both, second, columns);
  return true;
}

}  // namespace velt::graph_compiler::op
