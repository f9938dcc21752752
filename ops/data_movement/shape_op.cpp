#include "ops/data_movement/shape_op.h"

#include "graph/compiler/rewrite.h"
#include "ops/data_movement/fill/fill_op.h"
#include "ops/data_movement/records.h"
#include "ops/data_movement/reshape_op.h"

namespace velt::graph_compiler::op {
namespace {

// The operation of type `Like` that does the work of `op` and takes the sizes from a tensor, not from its shape.
template <class Like> std::unique_ptr<Like> make_like(const Operation& op, const std::string& kind) {
  auto like = std::make_unique<Like>();
  like->kind = kind;
  like->type = "internal." + kind;
  like->location = op.location;
  like->attributes = op.attributes;
  return like;
}

void fill_like_measured(const fill& filled, Tensor* measured) {
  auto like = make_like<fill_like>(filled, "fill_like");
  like->value = filled.value;
  like->set_input("input", measured);
  if (!filled.value) like->set_input("value", filled.input("value"));
  replace(std::move(like), "output", filled.output("output"));
}

void reshape_like_measured(const Operation& reshape, Tensor* measured) {
  Subgraph& block = *reshape.owner;
  auto like = make_like<reshape_like>(reshape, "reshape_like");
  like->set_input("input", reshape.input("input"));
  like->set_input("ref_tensor0", measured);
  const int32_t first[] = {0};
  like->set_input("begins", block.add_tensor(TensorConstant::make_int32("_anon_begins_name", first)));
  like->set_input("ends", block.add_tensor(TensorConstant::make_int32("_anon_ends_name", first)));
  like->set_input("end_masks", block.add_tensor(TensorConstant::make_bool("_anon_end_masks_name", {true})));
  replace(std::move(like), "output", reshape.output("output"));
}

}  // namespace

std::string shape::to_string() const { return output("output")->name() + " = shape(" + input("input")->name() + ")"; }

int shape::validate() {
  return output("output")->data_type == VELTDataTypeInt32
             ? 0
             : invalid(*this, unsupported, "shape only supports int32 outputs");
}

bool shape::can_constexpr_replace() const {
  const Tensor* measured = input("input");
  return !measured->has_dynamic_shape() && !measured->has_dynamic_strides();
}

std::unique_ptr<TensorConstant> shape::known_sizes(const Tensor& measured, const Tensor& result) {
  const std::vector<int32_t> values(measured.shape.begin(), measured.shape.end());
  auto constant = std::make_unique<TensorConstant>(result);
  constant->set_constant_from_bytes(std::as_bytes(std::span(values)));
  return constant;
}

std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> shape::constexpr_replace_op() const {
  std::unique_ptr<TensorConstant> constant = known_sizes(*input("input"), *output("output"));
  constant->set_name("constexpr_replaced(" + constant->name() + ")");
  return replaced_by(*this, std::move(constant));
}

// --- Rewrites ------------------------------------------------------------------------------------------------------

std::vector<Operation*> shape::readers_of_sizes() const {
  const Tensor* sizes = output("output");
  std::vector<Operation*> found;
  if (storage_root(sizes)->is_function_output) return found;
  for (Operation* user : owner->users_of(sizes))
    if ((user->kind == "fill" || user->kind == "reshape") && user->find_input("shape") == sizes) found.push_back(user);
  return found;
}

bool shape::apply_fusion() {
  for (const Operation* reader : readers_of_sizes()) {
    if (const auto* filled = dynamic_cast<const fill*>(reader)) fill_like_measured(*filled, input("input"));
    else reshape_like_measured(*reader, input("input"));
  }
  return true;
}

int shape::generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit) {
  builder.add_operation(make_call(*this, tensors, KERNEL_MISC_SHAPE, {"output"}, {"input"}));
  return 0;
}

}  // namespace velt::graph_compiler::op
