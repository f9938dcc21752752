#include "ops/data_movement/slice/slice_expression_op.h"

#include "graph/compiler/rewrite.h"
#include "graph/compiler/shape_check.h"
#include "ops/data_movement/slice/slice_op.h"
#include "qef/slice_rules.h"

#include <algorithm>

namespace velt::graph_compiler::op {
namespace {

namespace slice_rules = QEF::slice_rules;
using bound_kind = slice_bound_kind;
using bound = slice_expression_base::bound;
using axis_bounds = slice_expression_base::axis_bounds;

// Returns a bound of a slice as text: a number, `default_text` if the bound is omitted, an element like t[2], or a size
// like t.shape[2].
std::string format_bound(const Operation& op, const bound& bound, const char* default_text) {
  const auto tensor_name = [&] {
    return std::string(op.input(slice_expression::bounds_input_name(bound.input_index))->name());
  };
  switch (bound.kind) {
    case bound_kind::constant: return std::to_string(bound.value);
    case bound_kind::omitted: return default_text;
    case bound_kind::input_element: return tensor_name() + "[" + std::to_string(bound.value) + "]";
    case bound_kind::input_size: return tensor_name() + ".shape[" + std::to_string(bound.value) + "]";
    case bound_kind::squeeze: break;
  }
  return "squeeze";
}

bool starts_at_first_element(const bound& begin) {
  return begin.kind == bound_kind::omitted || (begin.is_constant() && begin.value == 0);
}
bool selects_whole_axis(const axis_bounds& axis) {
  return starts_at_first_element(axis.begin) && axis.end.kind == bound_kind::omitted && axis.stride == 1;
}

bound make_constant_bound(int64_t value) { return {.kind = bound_kind::constant, .value = value}; }

// Returns the range that constant bounds select on an axis of `size` elements. Returns nullopt if the size is dynamic,
// if a bound depends on an input, or if the bounds are invalid.
std::optional<slice_rules::selected_elements> resolve_static_bounds(const axis_bounds& axis, int64_t size) {
  const auto get_constant_value = [](const bound& bound) {
    return bound.is_constant() ? slice_rules::bound(bound.value) : std::nullopt;
  };
  if (size < 0 || axis.begin.depends_on_input() || axis.end.depends_on_input()) return std::nullopt;
  const slice_rules::bound begin = get_constant_value(axis.begin), end = get_constant_value(axis.end);
  if (axis.end.kind == bound_kind::squeeze) return slice_rules::select_single(size, begin.value_or(0));
  return slice_rules::select_in_range(size, begin, end, axis.stride);
}

// Merges the bounds of two successive slices along one axis, which the first slice doesn't squeeze. `input_size` is the
// size of the axis before the first slice, and `intermediate_size` its size after the first slice; both are negative if
// unknown. Returns nullopt if a single slice can't select the same elements.
//
// For example, x[2:10][1:4] becomes x[3:6].
std::optional<axis_bounds> compose_bounds(const axis_bounds& first_bounds, const axis_bounds& second_bounds,
                                          int64_t input_size, int64_t intermediate_size) {
  if (selects_whole_axis(second_bounds)) return first_bounds;
  // The elements that the second slice selects from the result of the first one, whose size must be known.
  const auto selection = resolve_static_bounds(second_bounds, intermediate_size);
  if (!selection || selection->count == 0) return std::nullopt;
  const bool is_squeezed = second_bounds.end.kind == bound_kind::squeeze;
  axis_bounds result = first_bounds;
  result.stride = first_bounds.stride * selection->step;
  if (is_squeezed) result.end = {.kind = bound_kind::squeeze};

  if (first_bounds.begin.depends_on_input()) {
    // The begin of the first slice is only known at run time, so no offset can be added to it. The second slice must
    // therefore begin at element 0. It must also keep the end of the first slice, unless it selects a single element.
    const bool keeps_begin = selection->first == 0;
    const bool keeps_end = is_squeezed || selection->count == intermediate_size;
    if (!keeps_begin || !keeps_end) return std::nullopt;
    return result;
  }
  // The begin is constant. The number of selected elements is known, so it determines the end.
  const int64_t first_begin = first_bounds.begin.is_constant() ? first_bounds.begin.value : 0;
  const bool counts_from_unknown_end = first_begin < 0 && input_size < 0;
  if (counts_from_unknown_end) return std::nullopt;
  const int64_t first_index = first_begin < 0 ? first_begin + input_size : first_begin;
  const int64_t begin = first_index + first_bounds.stride * selection->first;
  const int64_t last = begin + (selection->count - 1) * result.stride;
  result.begin = make_constant_bound(begin);
  if (!is_squeezed) result.end = make_constant_bound(last + 1);
  return result;
}

// Converts the constant bounds of a `slice` to those of an equivalent `slice_expression`. Returns an empty list if
// there is no equivalent, or if an input supplies a bound.
std::vector<axis_bounds> convert_static_bounds(const slice& op) {
  // Other slices have a begin and a size, or are one of several equal parts.
  const bool has_begins_and_ends = op.size.empty() && op.split_count == 0;
  if (!has_begins_and_ends) return {};
  for (const std::string_view name : {"begin", "end", "stride", "begin_mask", "end_mask"})
    if (op.find_input(name)) return {};
  std::vector<axis_bounds> axes;
  for (size_t k = 0; k < op.begin.size(); ++k) {
    if (op.stride[k] < 1) return {};
    axis_bounds& axis = axes.emplace_back();
    axis.stride = op.stride[k];
    axis.begin = make_constant_bound(op.begin[k]);
    axis.end = make_constant_bound(op.end[k]);
    if (op.begin_mask[k]) axis.begin = {.kind = bound_kind::omitted};
    if (op.end_mask[k]) axis.end = {.kind = bound_kind::omitted};
    if (op.squeeze_mask[k]) axis.end = {.kind = bound_kind::squeeze};
  }
  return axes;
}

// Returns the bounds of an operation, or nullopt if it isn't a slice.
std::optional<std::vector<axis_bounds>> get_bounds_of_slice(const Operation& op) {
  if (const auto* expression = dynamic_cast<const slice_expression*>(&op)) return expression->axes;
  if (const auto* slice_op = dynamic_cast<const slice*>(&op)) return convert_static_bounds(*slice_op);
  return std::nullopt;
}

}  // namespace

// --- Bounds --------------------------------------------------------------------------------------------------------

slice_expression_base::formatted_bounds slice_expression_base::format_bounds() const {
  formatted_bounds text;
  const auto append = [](std::string& list, const std::string& item) { list += (list.empty() ? "" : ", ") + item; };
  for (const axis_bounds& axis : axes) {
    append(text.begins, format_bound(*this, axis.begin, "0"));
    append(text.ends, format_bound(*this, axis.end, "max"));
    append(text.strides, std::to_string(axis.stride));
  }
  return text;
}

uint8_t slice_expression_base::add_bounds_input(Tensor* tensor) {
  for (uint8_t index = 0;; ++index) {
    const Tensor* bound_tensor = find_input(bounds_input_name(index));
    if (bound_tensor == tensor) return index;
    if (bound_tensor) continue;
    set_input(bounds_input_name(index), tensor);
    return index;
  }
}

// Adds a kernel call to the serialized graph, with the bounds of the slice as parameters. A bound is a constant, an
// element of a tensor or a size of a tensor. These tensors are the inputs "bound0", "bound1" and so on, without gaps,
// and follow the other inputs of the kernel. `encode_kind` returns the kind of a bound and the number of its input.
int slice_expression_base::emit_call_with_bounds(IR::gen::Builder& builder, const TensorMap& ir_tensors,
                                                 uint32_t kernel,
                                                 std::initializer_list<std::string_view> inputs) const {
  velt_graph_slice_expr_params params{};
  params.single_thread = has_single_thread_option(*this);
  for (size_t k = 0; k < axes.size(); ++k) {
    params.begin_kind[k] = axes[k].begin.encode_kind();
    params.end_kind[k] = axes[k].end.encode_kind();
    params.begin[k] = axes[k].begin.value;
    params.end[k] = axes[k].end.value;
    params.stride[k] = axes[k].stride;
  }
  IR::gen::Operation call = make_kernel_call(*this, ir_tensors, kernel, {"output"}, inputs);
  call.set_parameters(params);
  for (size_t i = 0; const Tensor* tensor = find_input(bounds_input_name(i)); ++i)
    call.inputs.push_back(ir_tensors.at(tensor));
  builder.add_operation(std::move(call));
  return 0;
}

// --- slice_expression ----------------------------------------------------------------------------------------------

std::string slice_expression::to_string() const {
  const auto [begins, ends, strides] = format_bounds();
  const bool has_strides = std::ranges::any_of(axes, [](const axis_bounds& axis) { return axis.stride != 1; });
  std::string text = output("output")->name() + " = slice_expression(x=" + input("input")->name();
  text += ", begin=[" + begins + "], end=[" + ends + "]";
  if (has_strides) text += ", stride=[" + strides + "]";
  return text + ")";
}

int slice_expression::validate() {
  const Tensor *in = input("input"), *out = output("output");
  if (!is_floating(out->data_type) && out->data_type != VELTDataTypeInt32)
    return reject(*this, unsupported, "slice_expression only supports fp16, bf16, fp32 and int32 operands");
  if (in->data_type != out->data_type)
    return reject(*this, unsupported, "slice_expression requires input and output types to match");
  if (std::ranges::any_of(axes, [](const axis_bounds& axis) { return axis.stride < 1; }))
    return reject(*this, unsupported, "Negative strides not supported for slice_expression");
  return 0;
}

// --- Fusion with another slice --------------------------------------------------------------------------------------

// Returns the bounds of a single slice that selects the same elements as this one and the slice after it (the
// consumer). Returns an empty list if the only consumer of the result isn't a slice, or if there are no such bounds.
// `is_from_consumer` tells that the bounds of a dimension refer to inputs of the consumer. A squeezed dimension isn't
// in the result of this slice, so the consumer has no bounds for it.
std::vector<slice_expression::fused_axis> slice_expression::fuse_axes_with_consumer() const {
  const Tensor* out = output("output");
  const Operation* consumer = find_sole_user(out);
  if (!consumer || consumer->find_input("input") != out) return {};
  const std::optional<std::vector<axis_bounds>> consumer_axes = get_bounds_of_slice(*consumer);
  if (!consumer_axes || consumer_axes->size() != out->rank()) return {};

  std::vector<fused_axis> fused_axes;
  size_t out_axis = 0;                           // the output dimension that corresponds to k
  for (size_t k = 0; k < axes.size(); ++k) {
    const bool is_squeezed = axes[k].end.kind == bound_kind::squeeze;
    if (is_squeezed) {
      fused_axes.push_back({.bounds = axes[k], .is_from_consumer = false});
      continue;
    }
    // If one of the slices selects all elements of an axis, the bounds of the other one remain.
    const axis_bounds& consumer_axis = (*consumer_axes)[out_axis];
    if (selects_whole_axis(axes[k])) {
      fused_axes.push_back({.bounds = consumer_axis, .is_from_consumer = true});
    } else {
      const auto composed = compose_bounds(axes[k], consumer_axis, input("input")->shape[k], out->shape[out_axis]);
      if (!composed) return {};
      fused_axes.push_back({.bounds = *composed, .is_from_consumer = false});
    }
    ++out_axis;
  }
  return fused_axes;
}

// Merges this slice with the next one, which reads its result (the consumer). `find_fusion` has checked that this is
// possible. A bound can be a value of an input, "bound0", "bound1" and so on. If it comes from the consumer, its input
// is added to this operation, and gets another number.
bool slice_expression::apply_fusion() {
  const std::vector<fused_axis> fused_axes = fuse_axes_with_consumer();
  Operation* consumer = find_sole_user(output("output"));
  for (size_t k = 0; k < axes.size(); ++k) {
    axes[k] = fused_axes[k].bounds;
    if (!fused_axes[k].is_from_consumer) continue;
    // The inputs that supply the consumer's bounds have other numbers in this operation.
    for (bound* axis_bound : {&axes[k].begin, &axes[k].end}) {
      if (!axis_bound->depends_on_input()) continue;
      Tensor* bound_tensor = consumer->input(bounds_input_name(axis_bound->input_index));
      axis_bound->input_index = add_bounds_input(bound_tensor);
    }
  }
  Tensor* result = consumer->output("output");
  owner->discard_operation(consumer);
  set_output("output", result);
  return true;
}

// --- Code generation ------------------------------------------------------------------------------------------------

TensorSet slice_expression::shape_input_names() const {
  TensorSet tensors;
  if (owner->options()->shape_bounding) return tensors;
  for (const axis_bounds& axis : axes)
    for (const bound& axis_bound : {axis.begin, axis.end})
      if (axis_bound.kind == bound_kind::input_element)
        tensors.insert(input(bounds_input_name(axis_bound.input_index)));
  return tensors;
}

int slice_expression::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  return emit_call_with_bounds(builder, ir_tensors, KERNEL_COPY_SLICE_EXPR, {"input"});
}

// --- Conversion of `slice` ------------------------------------------------------------------------------------------

namespace {

// Returns the operation that concatenates the list of bounds `name` of a slice, or null if there is none. All
// concatenated tensors must have static sizes, because it would be unknown otherwise which dimension a bound is for.
const Operation* find_bounds_concat(const slice& op, std::string_view name) {
  const Tensor* bounds_tensor = op.find_input(name);
  if (!bounds_tensor || bounds_tensor->data_type != VELTDataTypeInt32 || bounds_tensor->owner != op.owner)
    return nullptr;
  const Operation* producer = op.owner->find_sole_producer(bounds_tensor);
  if (!producer || producer->kind != "concat") return nullptr;
  const auto is_dynamic = [](const auto& entry) { return entry.second->has_dynamic_shape(); };
  return std::ranges::any_of(producer->inputs(), is_dynamic) ? nullptr : producer;
}

// Sets the begins or the ends of successive axes of a slice, from `first_axis` on, to the elements of `values_tensor`.
// They become constants if the tensor is constant. Otherwise, they refer to elements of the tensor, which becomes an
// input of the slice. Omitted bounds and squeezed axes are kept.
void set_bound_values(slice_expression& expression, bound axis_bounds::*begin_or_end, size_t first_axis,
                      Tensor* values_tensor) {
  const auto constant_values = read_constant_ints(values_tensor);
  const size_t end_axis = std::min(first_axis + size_t(values_tensor->num_elements()), expression.axes.size());
  for (size_t k = first_axis; k < end_axis; ++k) {
    const size_t i = k - first_axis;
    bound& axis_bound = expression.axes[k].*begin_or_end;
    if (!axis_bound.is_constant()) continue;
    if (constant_values) axis_bound = make_constant_bound((*constant_values)[i]);
    else
      axis_bound = {.kind = bound_kind::input_element,
                    .input_index = expression.add_bounds_input(values_tensor),
                    .value = int64_t(i)};
  }
}

// Sets the begins or the ends of `expression`, which replaces the slice `op`. If `op` has an input `name`, it supplies
// them, and otherwise they are `constant_bounds`. If the input is a concatenation, the bounds refer to the concatenated
// tensors instead, so that the concatenation becomes dead.
void set_bound_list(slice_expression& expression, const slice& op, std::string_view name,
                    bound axis_bounds::*begin_or_end, const slice_base::int_list& constant_bounds) {
  Tensor* bounds_tensor = op.find_input(name);
  if (!bounds_tensor) {
    for (size_t k = 0; k < constant_bounds.size(); ++k) {
      bound& axis_bound = expression.axes[k].*begin_or_end;
      if (axis_bound.is_constant()) axis_bound.value = constant_bounds[k];
    }
    return;
  }
  size_t first_axis = 0;
  const Operation* concatenation = find_bounds_concat(op, name);
  if (!concatenation) return set_bound_values(expression, begin_or_end, first_axis, bounds_tensor);
  for (const auto& [input_name, tensor] : concatenation->inputs()) {
    set_bound_values(expression, begin_or_end, first_axis, tensor);
    first_axis += size_t(static_cast<const Tensor*>(tensor)->num_elements());
  }
}

}  // namespace

// Whether a slice reads its begins or ends from a concatenation, which becomes dead if a `slice_expression` reads them
// from the concatenated tensors. Only the optimizations for the model KORV include this.
bool slice_to_expression_applies(const slice& op) {
  const uint32_t optimization = op.owner->options()->get_predefined_optimizations();
  if (optimization != PredefinedOptimization::KORV && optimization != PredefinedOptimization::KORV_noint4) return false;
  const auto is_int32_or_absent = [&](std::string_view name) {
    const Tensor* bounds = op.find_input(name);
    return !bounds || bounds->data_type == VELTDataTypeInt32;
  };
  // Other slices have a begin and a size, or are one of several equal parts.
  const bool has_begins_and_ends = op.size.empty() && op.split_count == 0;
  const bool has_constant_strides_and_masks =
      !op.find_input("stride") && !op.find_input("begin_mask") && !op.find_input("end_mask");
  if (!has_begins_and_ends || !has_constant_strides_and_masks) return false;
  if (std::ranges::any_of(op.stride, [](int64_t step) { return step < 1; })) return false;
  if (!is_int32_or_absent("begin") || !is_int32_or_absent("end")) return false;
  return find_bounds_concat(op, "begin") || find_bounds_concat(op, "end");
}

// Replaces a slice by a `slice_expression`, whose bounds can come from several tensors. Omitted and squeezed bounds are
// set first, because `set_bound_list` keeps them, and only sets the others.
bool slice_to_expression(slice& op) {
  auto expression = make_internal_op<slice_expression>("slice_expression", op.location);
  expression->attributes = op.attributes;
  expression->set_input("input", op.input("input"));
  for (size_t k = 0; k < op.stride.size(); ++k) {
    axis_bounds& axis = expression->axes.emplace_back();
    axis.stride = op.stride[k];
    if (op.begin_mask[k]) axis.begin = {.kind = bound_kind::omitted};
    if (op.end_mask[k]) axis.end = {.kind = bound_kind::omitted};
    if (op.squeeze_mask[k]) axis.end = {.kind = bound_kind::squeeze};
  }
  set_bound_list(*expression, op, "begin", &axis_bounds::begin, op.begin);
  set_bound_list(*expression, op, "end", &axis_bounds::end, op.end);
  Tensor* out = op.output("output");
  replace_producer(std::move(expression), "output", out);
  return true;
}

}  // namespace velt::graph_compiler::op
