#include "ops/data_movement/pad/pad_op.h"

#include "graph/compiler/rewrite.h"
#include "graph/compiler/shape_check.h"
#include "ops/arithmetic/binary_op.h"
#include "ops/arithmetic/unary_op.h"
#include "ops/data_movement/fill/model_number.h"
#include "ops/data_movement/pad/large_record.h"
#include "ops/data_movement/pad/records.h"
#include "ops/data_movement/static_copy.h"
#include "ops/one_thread.h"
#include "qef/shape_rules.h"

#include <algorithm>

namespace velt::graph_compiler::op {

// --- pad -----------------------------------------------------------------------------------------------------------

pad_amount pad::amount(size_t k) const {
  return {static_cast<uint64_t>(pads[2 * k]), static_cast<uint64_t>(pads[2 * k + 1])};
}

bool pad::is_zero_constant_pad() const {
  return mode == pad_constant && constant_value == 0 && !find_input("pad_value");
}

std::string pad::to_string() const {
  const Tensor* amounts = find_input("pad");
  return output("output")->name() + " = pad(x=" + input("input")->name() + ", pad=" +
         (amounts ? "[" + amounts->name() + "]" : listed(pads, ",")) + ", mode=" +
         (mode == pad_constant ? "constant" : mode == pad_replicate ? "replicate" : "reflect") + ")";
}

int pad::validate() {
  const Tensor *from = input("input"), *to = output("output");
  if (!is_floating(from->data_type) || !is_floating(to->data_type))
    return invalid(*this, unsupported, "pad op only supports FP16 and FP32 operands");
  const QEF::shape sizes = shape_of(*from);
  if (find_input("pad"))
    return check_result(*this, *to, QEF::shape_rules::pad, sizes, QEF::ints::only_count(pads.size()));
  const std::string name = mode == pad_reflect ? "reflect" : "replicate";
  if (mode != pad_constant) {
    for (size_t k = 0; k < from->rank() && 2 * k + 1 < pads.size(); ++k)
      if (from->shape[k] >= 0 && !can_pad(mode, static_cast<uint64_t>(from->shape[k]), amount(k)))
        return invalid(*this, unsupported,
                      "pad size for dim " + std::to_string(k) + " is too big for " + name + " mode");
    if (from->rank() == 0 || pads.size() != 2 * from->rank() || to->rank() != from->rank())
      return invalid(*this, unsupported, name + " pad expects pad length is twice as many as input and output rank");
  }
  return check_result(*this, *to, QEF::shape_rules::pad, sizes, pads);
}

// Two borders are one when their constants agree. Two reflections are one only where they don't meet, and the input has
// to be large enough for what both take from it.
pad* pad::pad_behind() const {
  auto* behind = dynamic_cast<pad*>(sole_user(output("output"), kind));
  if (!behind || behind->mode != mode || behind->pads.size() != pads.size()) return nullptr;
  for (const pad* each : {this, const_cast<const pad*>(behind)})
    if (each->find_input("pad") || each->find_input("pad_value")) return nullptr;
  const Tensor* from = input("input");
  if (from->data_type != output("output")->data_type) return nullptr;
  if (mode == pad_constant) return behind->constant_value == constant_value ? behind : nullptr;
  for (size_t k = 0; k < from->rank(); ++k) {
    const pad_amount first = amount(k), second = behind->amount(k);
    const pad_amount both{first.before + second.before, first.after + second.after};
    const bool meet = (first.before && second.before) || (first.after && second.after);
    const bool fits = both == pad_amount{} ||
                      (from->shape[k] >= 0 && can_pad(mode, static_cast<uint64_t>(from->shape[k]), both));
    if (!fits || (mode == pad_reflect && meet)) return nullptr;
  }
  return behind;
}

bool pad::apply_fusion() {
  pad* behind = pad_behind();
  std::ranges::transform(pads, behind->pads, behind->pads.begin(), std::plus());
  behind->set_input("input", input("input"));
  owner->drop_operation(this);
  return true;
}

TensorSet pad::shape_input_names() const { return bound_inputs(*this, {"pad"}); }

int pad::generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit) {
  const Tensor *from = input("input"), *to = output("output");
  const bool is_dynamic = from->has_dynamic_shape() || to->has_dynamic_shape();
  const bool has_value = find_input("pad_value");
  std::vector<pad_amount> amounts;
  for (size_t k = 0; k < from->rank(); ++k) amounts.push_back(amount(k));
  const uint32_t value = has_value ? 0 : model_number(constant_value).element(to->data_type);
  velt_graph_pad_params record = pad_make_params(mode, value, view_of(*to), view_of(*from), amounts, !is_dynamic);
  record.has_pad_value = has_value;
  record.single_thread = is_single_threaded(*this);
  const uint32_t kernel = mode == pad_replicate               ? KERNEL_PAD_REPLICATE
                          : is_dynamic || find_input("pad") ? KERNEL_PAD_DYNAMIC_GENERIC
                                                            : KERNEL_PAD_GENERIC;
  IR::gen::Operation call = make_call(*this, tensors, kernel, {"output"}, {"input", "pad?", "pad_value?"});
  set_large_record(call, record);
  builder.add_operation(std::move(call));
  return 0;
}

// --- tile ----------------------------------------------------------------------------------------------------------

std::string tile::to_string() const {
  return output("output")->name() + " = tile(" + input("input")->name() + ", reps=" + listed(reps) + ")";
}

int tile::validate() {
  const auto wrong = [&](uint32_t level, const char* text) { return invalid(*this, level, text), -1; };
  const Tensor *from = input("input"), *to = output("output");
  if (from->rank() != to->rank()) return wrong(error, "tile requires input and output ranks to match");
  if (from->rank() > max_rank) return wrong(unsupported, "tile rank exceeds maximum supported dimension");
  if (from->data_type != to->data_type) return wrong(error, "tile requires input and output types to match");
  if (element_bytes(from->data_type) == 0) return wrong(unsupported, "tile only supports operands of whole bytes");
  if (find_input("reps")) return 0;
  for (size_t k = 0; k < reps.size(); ++k) {
    if (reps[k] < 1) return wrong(error, "tile requires reps >= 1");
    QEF::shape expected;
    (void)QEF::shape_rules::tile(shape_of(*from), reps, expected);
    if (to->shape[k] >= 0 && expected[k] >= 0 && to->shape[k] != expected[k])
      return wrong(error, "tile output size inconsistent with inputs");
  }
  if (std::ranges::none_of(reps, [](int32_t n) { return n > 1; }))
    return wrong(error, "tile should have been replaced with copy");
  return 0;
}

// Elementwise operations repeat a last dimension of size 1 themselves, when another operand has the full one.
bool tile::find_fusion() {
  const Tensor *from = input("input"), *to = output("output");
  const Operation* user = sole_user(to);
  if (!dynamic_cast<const binary_arithmetic*>(user) && !dynamic_cast<const ternary_arithmetic*>(user)) return false;
  if (from->data_type != to->data_type || from->rank() == 0 || from->shape.back() != 1 || find_input("reps") ||
      reps.back() < 2 || std::ranges::count(reps, 1) + 1 != static_cast<ptrdiff_t>(reps.size()))
    return false;
  return std::ranges::any_of(user->inputs(), [&](const auto& entry) {
    const Tensor* other = entry.second;
    return other != to && other->rank() != 0 && other->shape.back() == to->shape.back();
  });
}

bool tile::apply_fusion() {
  sole_user(output("output"))->rebind_inputs(output("output"), input("input"));
  owner->drop_operation(this);
  return true;
}

TensorSet tile::shape_input_names() const { return bound_inputs(*this, {"reps"}); }

Operation::ShapeCompanion tile::make_shape_deduce_op() const {
  Tensor* counts = find_input("reps");
  if (!counts) return {};
  auto companion = make_internal<binary_arithmetic>("shape_deduce_tile", {}, "mul");
  companion->set_input("input0", counts);
  return {std::move(companion), {{"input", "input1"}}};
}

int tile::generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit) {
  velt_graph_tile_params record{};
  if (!find_input("reps")) std::ranges::copy(reps, record.reps);
  IR::gen::Operation call = make_call(*this, tensors, KERNEL_TILE_GENERIC, {"output"}, {"input", "reps?"});
  set_record(call, *this, record);
  builder.add_operation(std::move(call));
  return 0;
}

}  // namespace velt::graph_compiler::op
