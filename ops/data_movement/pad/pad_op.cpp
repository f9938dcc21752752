#include "ops/data_movement/pad/pad_op.h"

#include "graph/compiler/rewrite.h"
#include "graph/compiler/shape_check.h"
#include "ops/arithmetic/binary_op.h"
#include "ops/arithmetic/unary_op.h"
#include "ops/data_movement/fill/numeric_constant.h"
#include "ops/data_movement/pad/large_record.h"
#include "ops/data_movement/pad/records.h"
#include "ops/data_movement/static_copy.h"
#include "ops/one_thread.h"
#include "qef/shape_rules.h"

#include <algorithm>

namespace velt::graph_compiler::op {

// --- pad -----------------------------------------------------------------------------------------------------------

pad_amount pad::get_pad_amount(size_t k) const {
  return {.before = static_cast<uint64_t>(pads[2 * k]), .after = static_cast<uint64_t>(pads[2 * k + 1])};
}

bool pad::is_zero_constant_pad() const {
  return mode == pad_constant && constant_value == 0 && !find_input("pad_value");
}

std::string pad::to_string() const {
  const Tensor* amounts = find_input("pad");
  const std::string amounts_text = amounts ? "[" + amounts->name() + "]" : format_list(pads, ",");
  const char* mode_name = "reflect";
  if (mode == pad_constant) mode_name = "constant";
  if (mode == pad_replicate) mode_name = "replicate";
  return output("output")->name() + " = pad(x=" + input("input")->name() + ", pad=" + amounts_text +
         ", mode=" + mode_name + ")";
}

int pad::validate() {
  const Tensor *in = input("input"), *out = output("output");
  if (!is_floating(in->data_type) || !is_floating(out->data_type))
    return reject(*this, unsupported, "pad op only supports FP16 and FP32 operands");
  const QEF::shape sizes = shape_of(*in);
  if (find_input("pad"))
    return infer_and_check_shape(*this, *out, QEF::shape_rules::pad, sizes, QEF::int_span::unknown_values(pads.size()));
  if (mode != pad_constant) {
    if (const int status = check_copied_border()) return status;
  }
  return infer_and_check_shape(*this, *out, QEF::shape_rules::pad, sizes, pads);
}

// Checks a border that mirrors or repeats elements. `pads` has the sizes of the border before and after each dimension,
// which must be long enough for the border. Returns 0, or logs an error and returns 1.
int pad::check_copied_border() {
  const Tensor *in = input("input"), *out = output("output");
  const std::string mode_name = mode == pad_reflect ? "reflect" : "replicate";
  for (size_t k = 0; k < in->rank() && 2 * k + 1 < pads.size(); ++k) {
    const bool is_static = in->shape[k] >= 0;
    if (is_static && !can_pad(mode, static_cast<uint64_t>(in->shape[k]), get_pad_amount(k)))
      return reject(*this, unsupported,
                   "pad size for dim " + std::to_string(k) + " is too big for " + mode_name + " mode");
  }
  if (in->rank() == 0 || pads.size() != 2 * in->rank() || out->rank() != in->rank())
    return reject(*this, unsupported, mode_name + " pad expects pad length is twice as many as input and output rank");
  return 0;
}

// Whether two borders that mirror or repeat elements can be merged along a dimension of `size` elements. The size is
// negative if it is dynamic.
static bool can_merge_copied_borders(int64_t size, const pad_amount& first, const pad_amount& second, uint32_t mode) {
  const pad_amount combined = {.before = first.before + second.before, .after = first.after + second.after};
  if (combined == pad_amount{}) return true;
  const bool extend_same_side =
      (first.before != 0 && second.before != 0) || (first.after != 0 && second.after != 0);
  if (mode == pad_reflect && extend_same_side) return false;
  return size >= 0 && can_pad(mode, static_cast<uint64_t>(size), combined);
}

// Two successive pads can be merged if
//
// - both borders are constant and have the same constant, or
// - both mirror or repeat elements in the same mode, and the input is long enough for the sum of both borders. Two
//   reflections on the same side can't be merged, since the second one would mirror the first border.
pad* pad::find_mergeable_consumer() const {
  auto* consumer = dynamic_cast<pad*>(find_sole_user(output("output"), kind));
  if (!consumer || consumer->mode != mode || consumer->pads.size() != pads.size()) return nullptr;
  for (const pad* op : {this, const_cast<const pad*>(consumer)})
    if (op->find_input("pad") || op->find_input("pad_value")) return nullptr;
  const Tensor* in = input("input");
  if (in->data_type != output("output")->data_type) return nullptr;
  if (mode == pad_constant) return consumer->constant_value == constant_value ? consumer : nullptr;
  for (size_t k = 0; k < in->rank(); ++k)
    if (!can_merge_copied_borders(in->shape[k], get_pad_amount(k), consumer->get_pad_amount(k), mode)) return nullptr;
  return consumer;
}

bool pad::apply_fusion() {
  pad* consumer = find_mergeable_consumer();
  std::ranges::transform(pads, consumer->pads, consumer->pads.begin(), std::plus());
  consumer->set_input("input", input("input"));
  owner->discard_operation(this);
  return true;
}

TensorSet pad::shape_input_names() const { return find_inputs(*this, {"pad"}); }

// Adds the operation to the serialized graph, as a kernel call. The sizes of the border and the constant are
// parameters, unless the inputs "pad" and "pad_value" supply them.
int pad::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  const Tensor *in = input("input"), *out = output("output");
  const bool is_static = !in->has_dynamic_shape() && !out->has_dynamic_shape();
  const bool has_value_input = find_input("pad_value");
  std::vector<pad_amount> amounts;
  for (size_t k = 0; k < in->rank(); ++k) amounts.push_back(get_pad_amount(k));
  const uint32_t value = has_value_input ? 0 : numeric_constant(constant_value).to_raw_bits(out->data_type);
  velt_graph_pad_params params = pad_make_params(mode, value, view_of(*out), view_of(*in), amounts, is_static);
  params.has_pad_value = has_value_input;
  params.single_thread = has_single_thread_option(*this);

  // All three kernels support dynamic shapes and the input "pad". They have the same executor.
  uint32_t kernel = KERNEL_PAD_GENERIC;
  if (!is_static || find_input("pad")) kernel = KERNEL_PAD_DYNAMIC_GENERIC;
  if (mode == pad_replicate) kernel = KERNEL_PAD_REPLICATE;
  IR::gen::Operation call = make_kernel_call(*this, ir_tensors, kernel, {"output"}, {"input", "pad?", "pad_value?"});
  set_params_without_inlining(call, params);     // inlined, such large parameters would cause a compiler warning
  builder.add_operation(std::move(call));
  return 0;
}

// --- tile ----------------------------------------------------------------------------------------------------------

std::string tile::to_string() const {
  return output("output")->name() + " = tile(" + input("input")->name() + ", reps=" + format_list(reps) + ")";
}

// Checks the operation, which repeats the input reps[k] times along dimension k. Returns 0, or logs an error and
// returns 1. If an input supplies the repetitions, they are checked at run time. Negative sizes are dynamic, and match
// any size.
int tile::validate() {
  const Tensor *in = input("input"), *out = output("output");
  if (in->rank() != out->rank()) return reject(*this, error, "tile requires input and output ranks to match");
  if (in->rank() > max_rank) return reject(*this, unsupported, "tile rank exceeds maximum supported dimension");
  if (in->data_type != out->data_type) return reject(*this, error, "tile requires input and output types to match");
  if (element_bytes(in->data_type) == 0)
    return reject(*this, unsupported, "tile only supports operands of whole bytes");
  if (find_input("reps")) return 0;
  // An invalid number of repetitions is reported below.
  QEF::shape expected;
  (void)QEF::shape_rules::tile(shape_of(*in), reps, expected);
  for (size_t k = 0; k < reps.size(); ++k) {
    if (reps[k] < 1) return reject(*this, error, "tile requires reps >= 1");
    if (out->shape[k] >= 0 && expected[k] >= 0 && out->shape[k] != expected[k])
      return reject(*this, error, "tile output size inconsistent with inputs");
  }
  if (std::ranges::none_of(reps, [](int32_t n) { return n > 1; }))
    return reject(*this, error, "tile should have been replaced with copy");
  return 0;
}

// Returns whether the operation can be removed, because its result is the operand of an elementwise operation that can
// broadcast "input" instead. This requires that the last dimension of "input" has size 1, that no other dimension is
// repeated, and that another operand has the full size.
bool tile::find_fusion() {
  const Tensor *in = input("input"), *out = output("output");
  const Operation* consumer = find_sole_user(out);
  const bool can_consumer_broadcast =
      dynamic_cast<const binary_arithmetic*>(consumer) || dynamic_cast<const ternary_arithmetic*>(consumer);
  if (!can_consumer_broadcast || in->data_type != out->data_type || find_input("reps")) return false;
  if (in->rank() == 0 || in->shape.back() != 1) return false;
  const auto unrepeated_dimensions = static_cast<size_t>(std::ranges::count(reps, 1));
  const bool repeats_only_last_dimension = reps.back() > 1 && unrepeated_dimensions + 1 == reps.size();
  if (!repeats_only_last_dimension) return false;
  return std::ranges::any_of(consumer->inputs(), [&](const auto& entry) {
    const Tensor* operand = entry.second;
    return operand != out && operand->rank() != 0 && operand->shape.back() == out->shape.back();
  });
}

bool tile::apply_fusion() {
  find_sole_user(output("output"))->rebind_inputs(output("output"), input("input"));
  owner->discard_operation(this);
  return true;
}

TensorSet tile::shape_input_names() const { return find_inputs(*this, {"reps"}); }

Operation::ShapeDeduction tile::make_shape_deduce_op() const {
  Tensor* reps_tensor = find_input("reps");
  if (!reps_tensor) return {};
  auto shape_op = make_internal_op<binary_arithmetic>("shape_deduce_tile", {}, "mul");
  shape_op->set_input("input0", reps_tensor);
  return {std::move(shape_op), {{"input", "input1"}}};
}

int tile::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  velt_graph_tile_params params{};
  if (!find_input("reps")) std::ranges::copy(reps, params.reps);
  IR::gen::Operation call = make_kernel_call(*this, ir_tensors, KERNEL_TILE_GENERIC, {"output"}, {"input", "reps?"});
  set_kernel_params(call, *this, params);
  builder.add_operation(std::move(call));
  return 0;
}

}  // namespace velt::graph_compiler::op
