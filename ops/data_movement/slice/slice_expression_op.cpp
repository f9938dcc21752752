#include "ops/data_movement/slice/slice_expression_op.h"

#include "graph/compiler/rewrite.h"
#include "graph/compiler/shape_check.h"
#include "ops/data_movement/slice/slice_op.h"
#include "qef/slice_rules.h"

#include <algorithm>

namespace velt::graph_compiler::op {
namespace {

namespace rules = QEF::slice_rules;
using kind = slice_bound_kind;
using bound = bounded_by_expressions::bound;
using axis_bounds = bounded_by_expressions::axis_bounds;

std::string describe(const Operation& op, const bound& bound, const char* whole) {
  const auto tensor = [&] { return std::string(op.input(slice_expression::bound_name(bound.tensor))->name()); };
  switch (bound.kind) {
    case kind::constant: return std::to_string(bound.value);
    case kind::whole: return whole;
    case kind::element: return tensor() + "[" + std::to_string(bound.value) + "]";
    case kind::extent: return tensor() + ".shape[" + std::to_string(bound.value) + "]";
    case kind::squeeze: break;
  }
  return "squeeze";
}

bool is_from_start(const bound& begin) {
  return begin.kind == kind::whole || (begin.is_constant() && begin.value == 0);
}
bool is_whole(const axis_bounds& axis) {
  return is_from_start(axis.begin) && axis.end.kind == kind::whole && axis.stride == 1;
}

// Which elements constant bounds take of an axis of known size.
std::optional<rules::elements> resolve(const axis_bounds& axis, int64_t size) {
  const auto known = [](const bound& bound) { return bound.is_constant() ? rules::bound(bound.value) : std::nullopt; };
  if (size < 0 || axis.begin.refers() || axis.end.refers()) return std::nullopt;
  if (axis.end.kind == kind::squeeze) return rules::single(size, known(axis.begin).value_or(0));
  return rules::inside(size, known(axis.begin), known(axis.end), axis.stride);
}

// The second slice of what the first one took, an axis of `size` elements out of `whole`. Negative sizes are not known.
std::optional<axis_bounds> join(const axis_bounds& first, const axis_bounds& second, int64_t whole, int64_t size) {
  if (is_whole(second)) return first;
  const auto taken = resolve(second, size);
  if (!taken || taken->count == 0) return std::nullopt;
  const bool squeezed = second.end.kind == kind::squeeze;
  axis_bounds joined = first;
  joined.stride = first.stride * taken->step;
  if (squeezed) joined.end = {kind::squeeze};
  if (first.begin.refers())            // only its own value knows where that is
    return taken->first == 0 && (squeezed || taken->count == size) ? std::optional(joined) : std::nullopt;
  int64_t begin = first.begin.is_constant() ? first.begin.value : 0;
  if (begin < 0 && whole < 0) return std::nullopt;
  begin = rules::wrapped(begin, whole) + first.stride * taken->first;
  joined.begin = {kind::constant, 0, begin};
  if (!squeezed) joined.end = {kind::constant, 0, begin + (taken->count - 1) * joined.stride + 1};
  return joined;
}

// A plain slice as an expression; nothing when its bounds come from inputs.
std::vector<axis_bounds> bounds_of(const slice& op) {
  std::vector<axis_bounds> axes;
  const auto one_of = [&](std::string_view name) { return op.find_input(name) != nullptr; };
  if (!op.size.empty() || op.split_count != 0 ||
      std::ranges::any_of(std::initializer_list<std::string_view>{"begin", "end", "stride", "begin_mask", "end_mask"},
                          one_of))
    return axes;
  for (size_t k = 0; k < op.begin.size(); ++k) {
    if (op.stride[k] < 1) return {};
    axis_bounds& axis = axes.emplace_back();
    axis.begin = op.begin_mask[k] ? bound{kind::whole} : bound{kind::constant, 0, op.begin[k]};
    axis.end = op.squeeze_mask[k] ? bound{kind::squeeze}
               : op.end_mask[k]   ? bound{kind::whole}
                                  : bound{kind::constant, 0, op.end[k]};
    axis.stride = op.stride[k];
  }
  return axes;
}

}  // namespace

// --- Bounds --------------------------------------------------------------------------------------------------------

bounded_by_expressions::bounds_text bounded_by_expressions::describe_bounds() const {
  bounds_text text;
  const auto add = [](std::string& list, const std::string& item) { list += (list.empty() ? "" : ", ") + item; };
  for (const axis_bounds& axis : axes) {
    add(text.begins, describe(*this, axis.begin, "0"));
    add(text.ends, describe(*this, axis.end, "max"));
    add(text.strides, std::to_string(axis.stride));
  }
  return text;
}

uint8_t bounded_by_expressions::bound_input(Tensor* tensor) {
  size_t number = 0;
  for (const Tensor* known; (known = find_input(bound_name(number))); ++number)
    if (known == tensor) return static_cast<uint8_t>(number);
  set_input(bound_name(number), tensor);
  return static_cast<uint8_t>(number);
}

int bounded_by_expressions::generate_bounded(IR::gen::Builder& builder, const TensorMap& tensors, uint32_t kernel,
                                             std::initializer_list<std::string_view> inputs) const {
  velt_graph_slice_expr_params record{};
  record.single_thread = is_single_threaded(*this);
  for (size_t k = 0; k < axes.size(); ++k) {
    record.begin_kind[k] = axes[k].begin.word();
    record.end_kind[k] = axes[k].end.word();
    record.begin[k] = axes[k].begin.value;
    record.end[k] = axes[k].end.value;
    record.stride[k] = axes[k].stride;
  }
  IR::gen::Operation call = make_call(*this, tensors, kernel, {"output"}, inputs);
  call.set_parameters(record);
  for (size_t i = 0; const Tensor* tensor = find_input(bound_name(i)); ++i) call.inputs.push_back(tensors.at(tensor));
  builder.add_operation(std::move(call));
  return 0;
}

// --- slice_expression ----------------------------------------------------------------------------------------------

std::string slice_expression::to_string() const {
  const auto [begins, ends, strides] = describe_bounds();
  const bool steps = std::ranges::any_of(axes, [](const axis_bounds& axis) { return axis.stride != 1; });
  return output("output")->name() + " = slice_expression(x=" + input("input")->name() + ", begin=[" + begins +
         "], end=[" + ends + (steps ? "], stride=[" + strides : "") + "])";
}

int slice_expression::validate() {
  const Tensor *from = input("input"), *to = output("output");
  if (!is_floating(to->data_type) && to->data_type != VELTDataTypeInt32)
    return invalid(*this, unsupported, "slice_expression only supports fp16, bf16, fp32 and int32 operands");
  if (from->data_type != to->data_type)
    return invalid(*this, unsupported, "slice_expression requires input and output types to match");
  if (std::ranges::any_of(axes, [](const axis_bounds& axis) { return axis.stride < 1; }))
    return invalid(*this, unsupported, "Negative strides not supported for slice_expression");
  return 0;
}

// --- Joining -------------------------------------------------------------------------------------------------------

std::vector<slice_expression::joined_axis> slice_expression::joined_with_user() const {
  const Tensor* part = output("output");
  const Operation* user = sole_user(part);
  if (!user || user->find_input("input") != part) return {};
  std::vector<axis_bounds> second;
  const auto* expression = dynamic_cast<const slice_expression*>(user);
  if (expression) second = expression->axes;
  else if (const auto* plain = dynamic_cast<const slice*>(user)) second = bounds_of(*plain);
  else return {};
  if (second.size() != part->rank()) return {};

  std::vector<joined_axis> joined;
  size_t kept = 0;
  for (size_t k = 0; k < axes.size(); ++k) {
    joined.push_back({axes[k], false});
    if (axes[k].end.kind == kind::squeeze) continue;
    const axis_bounds& taken = second[kept];
    if (is_whole(axes[k])) {
      joined.back() = {taken, true};
    } else {
      const auto both = join(axes[k], taken, input("input")->shape[k], part->shape[kept]);
      if (!both) return {};
      joined.back().bounds = *both;
    }
    ++kept;
  }
  return joined;
}

bool slice_expression::apply_fusion() {
  const std::vector<joined_axis> joined = joined_with_user();
  Operation* user = sole_user(output("output"));
  for (size_t k = 0; k < axes.size(); ++k) {
    axes[k] = joined[k].bounds;
    for (bound* each : {&axes[k].begin, &axes[k].end})
      if (joined[k].is_users && each->refers()) each->tensor = bound_input(user->input(bound_name(each->tensor)));
  }
  Tensor* result = user->output("output");
  owner->drop_operation(user);
  set_output("output", result);
  return true;
}

// --- Code ----------------------------------------------------------------------------------------------------------

TensorSet slice_expression::shape_input_names() const {
  TensorSet tensors;
  if (owner->options()->shape_bounding) return tensors;
  for (const axis_bounds& axis : axes)
    for (const bound& each : {axis.begin, axis.end})
      if (each.kind == kind::element) tensors.insert(input(bound_name(each.tensor)));
  return tensors;
}

int slice_expression::generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit) {
  return generate_bounded(builder, tensors, KERNEL_COPY_SLICE_EXPR, {"input"});
}

// --- From plain slices -----------------------------------------------------------------------------------------------

namespace {

// What joins bounds of known numbers: only the run would tell to which dimension those behind others belong.
const Operation* joined_bounds(const slice& op, std::string_view name) {
  const Tensor* bounds = op.find_input(name);
  const Operation* producer = bounds && bounds->data_type == VELTDataTypeInt32 && bounds->owner == op.owner
                                  ? op.owner->sole_producer_of(bounds)
                                  : nullptr;
  const auto is_open = [](const auto& part) { return part.second->has_dynamic_shape(); };
  return producer && producer->kind == "concat" && std::ranges::none_of(producer->inputs(), is_open) ? producer
                                                                                                     : nullptr;
}

// Bounds from `first` on, as many as the tensor has.
void read_bounds(slice_expression& expression, bound axis_bounds::*side, size_t first, Tensor* tensor) {
  const auto values = constant_ints(tensor);
  for (size_t i = 0; i < size_t(tensor->num_elements()) && first + i < expression.axes.size(); ++i) {
    bound& each = expression.axes[first + i].*side;
    if (each.kind != kind::constant) continue;   // whole or gone
    each = values ? bound{kind::constant, 0, (*values)[i]}
                  : bound{kind::element, expression.bound_input(tensor), int64_t(i)};
  }
}

void read_bounds(slice_expression& expression, const slice& op, std::string_view name, bound axis_bounds::*side,
                 const slice_base::list& known) {
  Tensor* bounds = op.find_input(name);
  if (!bounds) {
    for (size_t k = 0; k < known.size(); ++k)
      if (bound& each = expression.axes[k].*side; each.is_constant()) each.value = known[k];
  } else if (const Operation* parts = joined_bounds(op, name)) {
    size_t first = 0;
    for (const auto& [part, tensor] : parts->inputs()) {
      read_bounds(expression, side, first, tensor);
      first += size_t(static_cast<const Tensor*>(tensor)->num_elements());
    }
  } else {
    read_bounds(expression, side, 0, bounds);
  }
}

}  // namespace

bool slice_to_expression_applies(const slice& op) {
  const uint32_t wanted = op.owner->options()->get_predefined_optimizations();
  if (wanted != PredefinedOptimization::KORV && wanted != PredefinedOptimization::KORV_noint4) return false;
  const auto is_int32 = [&](std::string_view name) {
    const Tensor* bounds = op.find_input(name);
    return !bounds || bounds->data_type == VELTDataTypeInt32;
  };
  return op.size.empty() && op.split_count == 0 && !op.find_input("stride") && !op.find_input("begin_mask") &&
         !op.find_input("end_mask") && std::ranges::all_of(op.stride, [](int64_t step) { return step >= 1; }) &&
         is_int32("begin") && is_int32("end") && (joined_bounds(op, "begin") || joined_bounds(op, "end"));
}

bool slice_to_expression(slice& op) {
  auto made = make_internal<slice_expression>("slice_expression", op.location);
  made->attributes = op.attributes;
  made->set_input("input", op.input("input"));
  for (size_t k = 0; k < op.stride.size(); ++k) {
    axis_bounds& axis = made->axes.emplace_back();
    axis.stride = op.stride[k];
    if (op.squeeze_mask[k]) axis.end = {kind::squeeze};
    else if (op.end_mask[k]) axis.end = {kind::whole};
    if (op.begin_mask[k]) axis.begin = {kind::whole};
  }
  read_bounds(*made, op, "begin", &axis_bounds::begin, op.begin);
  read_bounds(*made, op, "end", &axis_bounds::end, op.end);
  Tensor* result = op.output("output");
  replace(std::move(made), "output", result);
  return true;
}

}  // namespace velt::graph_compiler::op
