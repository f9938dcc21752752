/*
 * Resolves requests for a tensor's shape while the graph is compiled where possible, and by a
 * kernel call at run time otherwise. A static input shape becomes an int32 constant. For a dynamic
 * one, the rewrite looks for fills and reshapes that take their sizes from the shape vector, and
 * rebuilds each as an operation that reads the sizes from the original tensor. Both rewrite steps
 * get their consumers from the same search, so they agree on what can be replaced.
 */
#include "ops/data_movement/shape_op.h"

#include "graph/compiler/rewrite.h"
#include "ops/data_movement/fill/fill_op.h"
#include "ops/data_movement/records.h"
#include "ops/data_movement/reshape_op.h"

namespace velt::graph_compiler::op {
namespace {

// Returns a new `fill_like` or `reshape_like` operation that can replace `op`. It has the shape of a reference tensor,
// so it needs no vector with the sizes. The caller sets its inputs.
template <class LikeOp> std::unique_ptr<LikeOp> make_like_operation(const Operation& op, const std::string& kind) {
  auto result = std::make_unique<LikeOp>();
  result->kind = kind;
  result->type = "internal." + kind;
  result->location = op.location;
  result->attributes = op.attributes;
  return result;
}

// The fill value is either stored in the operation or read from the input "value". That input is
// connected only in the second case.
void replace_by_fill_like(const fill& fill_op, Tensor* reference) {
  auto replacement = make_like_operation<fill_like>(fill_op, "fill_like");
  replacement->value = fill_op.value;
  replacement->set_input("input", reference);
  if (!fill_op.value) replacement->set_input("value", fill_op.input("value"));
  replace_producer(std::move(replacement), "output", fill_op.output("output"));
}

void replace_by_reshape_like(const Operation& reshape_op, Tensor* reference) {
  Subgraph& block = *reshape_op.owner;
  auto replacement = make_like_operation<reshape_like>(reshape_op, "reshape_like");
  replacement->set_input("input", reshape_op.input("input"));
  replacement->set_input("ref_tensor0", reference);
  // One reference tensor needs lists of one element. With begin 0 and the end mask set, the range
  // runs to the last dimension and the end value 0 has no effect: a reference of shape [4, 7]
  // gives the output shape [4, 7].
  const int32_t zero[] = {0};
  replacement->set_input("begins", block.add_tensor(TensorConstant::make_int32("_anon_begins_name", zero)));
  replacement->set_input("ends", block.add_tensor(TensorConstant::make_int32("_anon_ends_name", zero)));
  replacement->set_input("end_masks", block.add_tensor(TensorConstant::make_bool("_anon_end_masks_name", {true})));
  replace_producer(std::move(replacement), "output", reshape_op.output("output"));
}

}  // namespace

std::string shape::to_string() const { return output("output")->name() + " = shape(" + input("input")->name() + ")"; }

int shape::validate() {
  return output("output")->data_type == VELTDataTypeInt32
             ? 0
             : reject(*this, unsupported, "shape only supports int32 outputs");
}

bool shape::can_constexpr_replace() const {
  const Tensor* in = input("input");
  return !in->has_dynamic_shape() && !in->has_dynamic_strides();
}

// The bytes are written as int32, which matches `result` because `validate` accepts no other
// output type. A shape [2, 3] gives 8 bytes. All sizes must be static.
std::unique_ptr<TensorConstant> shape::make_shape_constant(const Tensor& tensor, const Tensor& result) {
  const std::vector<int32_t> values(tensor.shape.begin(), tensor.shape.end());
  auto constant = std::make_unique<TensorConstant>(result);
  constant->set_constant_from_bytes(std::as_bytes(std::span(values)));
  return constant;
}

std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> shape::constexpr_replace_op() const {
  std::unique_ptr<TensorConstant> constant = make_shape_constant(*input("input"), *output("output"));
  constant->set_name("constexpr_replaced(" + constant->name() + ")");
  return fold_to_constant(*this, std::move(constant));
}

// --- Rewrites ------------------------------------------------------------------------------------------------------

std::vector<Operation*> shape::find_shape_consumers() const {
  const Tensor* shape_vector = output("output");
  std::vector<Operation*> consumers;
  // A vector that leaves the function is still needed as a result, so no consumers are reported
  // and `find_fusion` returns false.
  if (storage_root(shape_vector)->is_function_output) return consumers;
  // A reshape may also use the vector as its data, in "input". Its output shape then comes from
  // elsewhere, so only a use as "shape" counts.
  for (Operation* user : owner->users_of(shape_vector))
    if ((user->kind == "fill" || user->kind == "reshape") && user->find_input("shape") == shape_vector)
      consumers.push_back(user);
  return consumers;
}

bool shape::apply_fusion() {
  for (const Operation* consumer : find_shape_consumers()) {
    // The search admits only the kinds "fill" and "reshape", so whatever isn't a fill here is a
    // reshape.
    if (const auto* fill_op = dynamic_cast<const fill*>(consumer)) replace_by_fill_like(*fill_op, input("input"));
    else replace_by_reshape_like(*consumer, input("input"));
  }
  return true;
}

int shape::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  builder.add_operation(make_kernel_call(*this, ir_tensors, KERNEL_MISC_SHAPE, {"output"}, {"input"}));
  return 0;
}

}  // namespace velt::graph_compiler::op
