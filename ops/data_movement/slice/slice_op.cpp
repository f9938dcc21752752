#include "ops/data_movement/slice/slice_op.h"

#include "foundation/target.h"
#include "graph/compiler/rewrite.h"
#include "graph/compiler/shape_check.h"
#include "ops/data_movement/copy_op.h"
#include "ops/data_movement/slice/slice_expression_op.h"
#include "ops/data_movement/static_copy.h"
#include "ops/matmul/matmul_op.h"
#include "qef/shape_rules_indexed.h"

#include <algorithm>

namespace velt::graph_compiler::op {
namespace {

using QEF::unknown_value;
namespace slice_rules = QEF::slice_rules;

constexpr std::string_view bound_names[] = {"begin", "end", "stride", "begin_mask", "end_mask", "size"};

bool all_equal(const slice_base::int_list& values, int64_t value) {
  return std::ranges::all_of(values, [&](int64_t element) { return element == value; });
}

slice_rules::bound get_bound(const slice_base::int_list& values, const slice_base::int_list& mask, size_t k) {
  return mask[k] ? slice_rules::bound() : slice_rules::bound(values[k]);
}

// Whether only a matrix product reads the tensor, as its right operand, directly or after `expand_dims` or `squeeze`.
bool is_only_right_operand(const Tensor* tensor) {
  const auto* expansion = dynamic_cast<const copy*>(find_sole_user(tensor));
  if (expansion && !expansion->is_cast()) tensor = expansion->output("output");
  const auto* product = dynamic_cast<const matmul*>(find_sole_user(tensor));
  return product && product->input("input1") == tensor;
}

}  // namespace

// --- Bounds --------------------------------------------------------------------------------------------------------

std::vector<std::string_view> slice_base::dynamic_bound_names() const {
  std::vector<std::string_view> names;
  for (const std::string_view name : bound_names)
    if (find_input(name)) names.push_back(name);
  return names;
}

bool slice_base::is_dynamic() const { return has_dynamic_bounds() || has_dynamic_operand(*this); }

TensorSet slice_base::shape_input_names() const {
  TensorSet tensors;
  if (!owner->options()->shape_bounding)
    for (const std::string_view name : dynamic_bound_names()) tensors.insert(input(name));
  return tensors;
}

void slice_base::normalize_bounds() {
  remove_ineffective_inputs();
  if (is_dynamic()) find_reverse_axes();
  else resolve_static_bounds();
}

// Removes lists of begins or ends that are completely masked, and masks that don't change any bound. The elements of a
// list that an input supplies are `unknown_value`, so they are equal to no bound.
void slice_base::remove_ineffective_inputs() {
  const auto discard_input = [&](const char* name, int_list& values) {
    if (!find_input(name)) return;
    remove_input(name);
    std::ranges::fill(values, 0);
  };
  // A mask whose values are known is a constant and not an input. So it stays as it is, even if the bounds that are set
  // to 0 here meet a condition below.
  if (all_equal(begin_mask, 1)) discard_input("begin", begin);
  if (all_equal(end_mask, 1)) discard_input("end", end);
  // With a negative stride, a masked begin means the last element instead of element 0.
  const bool has_positive_strides = std::ranges::all_of(stride, [](int64_t step) { return step > 0; });
  if (!has_positive_strides) return;
  const Tensor* in = input("input");
  if (all_equal(begin, 0)) discard_input("begin_mask", begin_mask);
  if (end == in->shape && !in->has_dynamic_shape()) discard_input("end_mask", end_mask);
}

void slice_base::find_reverse_axes() {
  int32_t out_axis = 0;                          // the output dimension that corresponds to k
  for (size_t k = 0; k < stride.size(); ++k) {
    if (squeeze_mask[k]) continue;
    if (stride[k] < 0 && stride[k] != unknown_value) reverse_axes.push_back(out_axis);
    ++out_axis;
  }
}

// Replaces static bounds by their final values. For example, in a dimension of 10 elements, a begin of -3 becomes 7. An
// invalid bound, and all later ones, stay as they are, so that `validate` reports the error.
//
// Afterwards, all strides are positive. Dimensions that had a negative one are added to `reverse_axes`, and the reader
// of the model inserts an operation that reverses them.
void slice_base::resolve_static_bounds() {
  int32_t out_axis = 0;                          // the output dimension that corresponds to k
  for (size_t k = 0; k < input("input")->rank(); ++k) {
    const auto selection = select_elements(k);
    if (!selection) return;
    begin[k] = selection->first;
    end[k] = selection->first;
    if (selection->count != 0) end[k] += (selection->count - 1) * selection->step + 1;
    stride[k] = selection->step;
    begin_mask[k] = 0;
    end_mask[k] = 0;
    if (selection->reversed) reverse_axes.push_back(out_axis);
    if (!squeeze_mask[k]) ++out_axis;
  }
  size.clear();
}

std::optional<slice_rules::selected_elements> slice_base::select_elements(size_t axis) const {
  const int64_t axis_size = input("input")->shape[axis];
  if (squeeze_mask[axis]) return slice_rules::select_single(axis_size, begin_mask[axis] ? 0 : begin[axis]);
  if (is_by_size()) return slice_rules::select_by_size(axis_size, begin[axis], size[axis]);
  return slice_rules::select_by_index(axis_size, get_bound(begin, begin_mask, axis), get_bound(end, end_mask, axis),
                                      stride[axis]);
}

std::vector<axis_slice> slice_base::make_axis_slices() const {
  std::vector<axis_slice> slices;
  for (size_t k = 0; k < begin.size(); ++k) {
    if (squeeze_mask[k]) {
      slices.push_back({.first = begin[k], .is_squeezed = true});
      continue;
    }
    const int64_t count = end[k] > begin[k] ? (end[k] - begin[k] - 1) / stride[k] + 1 : 0;
    slices.push_back({.first = begin[k], .count = count, .step = stride[k]});
  }
  return slices;
}

bool slice_base::selects_whole_axis(size_t axis) const {
  const int64_t axis_size = input("input")->shape[axis];
  const auto is_axis_size = [&](int64_t value) { return axis_size >= 0 && value == axis_size; };
  if (is_by_size()) return begin[axis] == 0 && (size[axis] == -1 || is_axis_size(size[axis]));
  return (begin_mask[axis] || begin[axis] == 0) && (end_mask[axis] || is_axis_size(end[axis]));
}

std::optional<slice_rules::selected_elements> slice_base::find_last_axis_range() const {
  const bool selects_ranges = all_equal(stride, 1) && all_equal(squeeze_mask, 0) && split_count == 0;
  if (has_dynamic_bounds() || !selects_ranges) return std::nullopt;
  const Tensor& in = *input("input");
  const size_t last_axis = in.rank() - 1;
  if (in.shape[last_axis] < 0) return std::nullopt;
  for (size_t k = 0; k < last_axis; ++k)
    if (!selects_whole_axis(k)) return std::nullopt;
  return select_elements(last_axis);
}

static bool is_integer_bound_type(VELTDataType type) {
  return type == VELTDataTypeInt32 || type == VELTDataTypeInt16 || type == VELTDataTypeInt8;
}

// Checks the types of all operands. Also checks that no stride is negative if all bounds and shapes are static, because
// `normalize_bounds` has replaced such strides. Returns 0, or logs an error and returns 1.
int slice_base::validate() {
  const Tensor *in = input("input"), *out = output("output");
  if (!supports_data_movement(out->data_type))
    return reject(*this, unsupported, "slice only supports fp16, bf16, fp32 and int32 operands");
  if (in->data_type != out->data_type)
    return reject(*this, unsupported, "slice requires input and output types to match");
  if (!is_dynamic() && std::ranges::any_of(stride, [](int64_t step) { return step < 0; }))
    return reject(*this, error, "Statically-sized slice_by_index encountered negative strides.");
  for (const std::string_view name : dynamic_bound_names()) {
    const VELTDataType type = input(name)->data_type;
    const bool is_mask = name.ends_with("_mask");
    const bool is_supported = is_mask ? type == VELTDataTypeBoolean : is_integer_bound_type(type);
    if (is_supported) continue;
    const std::string supported_types = is_mask ? "bool " : "{int32, int16, int8} ";
    return reject(*this, unsupported, "slice only supports " + supported_types + std::string(name) + " parameter");
  }
  return 0;
}

// --- Code generation ------------------------------------------------------------------------------------------------

SupportedUnits slice_base::supported_target_units() const {
  if (is_dynamic() || dynamic_alias_only)
    return {.unit_mask = SupportedUnits::Default, .prefers_accelerator = true};
  return accelerators_for_run(*this, plan_slice().nest.run_length);
}

// Returns the bounds as parameters for the serialized graph. Each list of bounds is constant, unless an input of the
// same name supplies it. A slice can also be one of several equal parts of a tensor, which the `split_...` fields
// describe.
velt_graph_slice_by_index_params slice_base::make_by_index_params() const {
  velt_graph_slice_by_index_params params{};
  params.single_thread = has_single_thread_option(*this);
  params.begin_is_constant = !find_input("begin");
  params.end_is_constant = !find_input("end");
  params.stride_is_constant = !find_input("stride");
  params.begin_mask_is_constant = !find_input("begin_mask");
  params.end_mask_is_constant = !find_input("end_mask");
  const auto copy_list = []<class T>(const int_list& values, T (&field)[max_rank]) {
    for (size_t k = 0; k < std::min(values.size(), max_rank); ++k) field[k] = static_cast<T>(values[k]);
  };
  copy_list(begin, params.begin);
  copy_list(end, params.end);
  copy_list(stride, params.stride);
  copy_list(begin_mask, params.begin_mask);
  copy_list(end_mask, params.end_mask);
  copy_list(squeeze_mask, params.squeeze_mask);
  params.split_axis = split_axis;
  params.split_index = split_index;
  params.split_count = split_count;
  return params;
}

velt_graph_slice_by_size_params slice_base::make_by_size_params() const {
  velt_graph_slice_by_size_params params{};
  params.single_thread = has_single_thread_option(*this);
  params.begin_is_constant = !find_input("begin");
  params.size_is_constant = !find_input("size");
  for (size_t k = 0; k < std::min(begin.size(), max_rank); ++k) {
    params.begin[k] = int32_t(begin[k]);
    params.size[k] = int32_t(size[k]);
  }
  return params;
}

// --- Functions for slice updates and gradients ----------------------------------------------------------------------

slice_base::slice_copy slice_base::plan_write_to_slice(std::string_view input_name) const {
  view layout = view_of(*output("output"));
  const ptrdiff_t offset = slice_view(layout, make_axis_slices());
  return {plan_static_copy(layout, view_of(*input(input_name))), layout, offset};
}

int slice_base::check_update_shape(std::string_view input_name) {
  const QEF::shape x = shape_of(*input("input")), update = shape_of(*input(input_name));
  const Tensor& out = *output("output");
  if (is_by_size())
    return infer_and_check_shape(*this, out, QEF::shape_rules::slice_by_size_grad, update, x, begin, size);
  return infer_and_check_shape(*this, out, QEF::shape_rules::slice_update, x, update, begin, end, stride, begin_mask,
                               end_mask, squeeze_mask);
}

std::string slice_base::format_bounds() const {
  return ", begin=" + format_list(begin, ",") + ", end=" + format_list(end, ",") +
         ", stride=" + format_list(stride, ",");
}

// --- slice ---------------------------------------------------------------------------------------------------------

// Returns the operation as text, for dumps of the graph. A bound that is ignored is printed as "-", because its mask is
// set or the dimension is squeezed. A list that an input supplies is printed as "<dynamic>".
std::string slice::to_string() const {
  // Omits the bounds that have no effect.
  const auto format_masked_list = [&](const int_list& values, const int_list& mask) {
    std::string text;
    for (size_t k = 0; k < values.size(); ++k) {
      const bool is_omitted = squeeze_mask[k] || mask[k];
      if (k != 0) text += ",";
      text += is_omitted ? "-" : std::to_string(values[k]);
    }
    return "[" + text + "]";
  };
  const auto format_argument = [&](const char* name, const std::string& values) {
    return std::string(", ") + name + "=" + (find_input(name) ? "<dynamic>" : values);
  };
  std::string text = output("output")->name() + " = slice_by_index(x=" + input("input")->name();
  text += format_argument("begin", format_masked_list(begin, begin_mask));
  text += format_argument("end", format_masked_list(end, end_mask));
  const int_list no_mask(begin.size(), 0);
  if (!all_equal(stride, 1)) text += format_argument("stride", format_masked_list(stride, no_mask));
  for (const auto& [name, mask] : {std::pair{"begin_mask", &begin_mask}, std::pair{"end_mask", &end_mask},
                                   std::pair{"squeeze_mask", &squeeze_mask}}) {
    const bool has_effect = find_input(name) || !all_equal(*mask, 0);
    if (has_effect) text += format_argument(name, format_list(*mask, ","));
  }
  return text + ")" + (dynamic_alias_only ? " DYNAMIC_ALIAS_ONLY" : "");
}

int slice::validate() {
  if (const int status = slice_base::validate()) return status;
  const QEF::shape x = shape_of(*input("input"));
  const Tensor& out = *output("output");
  if (is_by_size()) return infer_and_check_shape(*this, out, QEF::shape_rules::slice_by_size, x, begin, size);
  return infer_and_check_shape(*this, out, QEF::shape_rules::slice_by_index, x, begin, end, stride, begin_mask,
                               end_mask, squeeze_mask);
}

// Returns the slice that reads the result of this one, if both can be merged. It must be the only operation that uses
// this result, and the bounds of both slices must be static. Otherwise returns null.
slice* slice::find_mergeable_consumer() const {
  auto* consumer = dynamic_cast<slice*>(find_sole_user(output("output")));
  if (!consumer || consumer->input("input") != output("output")) return nullptr;
  return is_dynamic() || consumer->is_dynamic() ? nullptr : consumer;
}

bool slice::find_fusion() { return find_mergeable_consumer() || slice_to_expression_applies(*this); }

bool slice::apply_fusion() {
  slice* consumer = find_mergeable_consumer();
  if (!consumer) return slice_to_expression(*this);
  merge_consumer(consumer);
  return true;
}

// Merges two slices: this one then selects the elements that `consumer` selects from its result. For example,
// x[2:10][1:4] becomes x[3:6]. The bounds of both slices have been resolved, so they have no masks and no negative
// values. A set `squeeze_mask` means that the result of a slice doesn't have this dimension.
void slice::merge_consumer(slice* consumer) {
  size_t out_axis = 0;                           // the dimension of the intermediate result that corresponds to k
  for (size_t k = 0; k < begin.size(); ++k) {
    if (squeeze_mask[k]) continue;
    end[k] = begin[k] + stride[k] * consumer->end[out_axis];
    begin[k] += stride[k] * consumer->begin[out_axis];
    stride[k] *= consumer->stride[out_axis];
    squeeze_mask[k] = consumer->squeeze_mask[out_axis];
    ++out_axis;
  }
  Tensor* result = consumer->output("output");
  owner->discard_operation(consumer);
  set_output("output", result);
}

// Whether the output can be a view although an input supplies the end of the slice. This is for caches of a fixed size
// that fill up: each step of a language model multiplies the filled part. Other slices with dynamic bounds are copied:
// - A view of an intermediate tensor could keep more memory in use. Arguments and states are in memory anyway.
// - Operations other than matrix products may be slower with a strided view, or add in another order.
// - With `shared_io`, the product may have to overwrite the input of the slice, which it can't do in place.
// - With `shape_bounding`, the list of ends isn't a shape input, so the output could become a view of this list.
bool slice::can_be_view_up_to_dynamic_end() const {
  const Tensor *in = input("input"), *out = output("output");
  const GraphOptionsInternal& options = *owner->options();
  const bool has_constant_begin = std::ranges::all_of(
      dynamic_bound_names(), [](std::string_view name) { return name == "end" || name == "size"; });
  const bool is_only_output_dynamic = out->has_dynamic_shape() && !in->has_dynamic_shape();
  const bool is_in_callers_memory = in->is_function_input || in->as_state();
  return has_constant_begin && is_only_output_dynamic && is_in_callers_memory && is_only_right_operand(out) &&
         options.shared_io.empty() && !options.shape_bounding;
}

// Returns how the slice can avoid a copy. Usually, the output may be a view of the input (`view_of_input`). If the
// memory of the output is fixed, because it belongs to the caller, the input may be a view of the output
// (`inputs_in_output`).
AliasDirection slice::alias_direction() const {
  const Tensor *in = input("input"), *out = output("output");
  const auto has_fixed_storage = [](const Tensor* tensor) {
    const Tensor* root = storage_root(tensor);
    return root->is_function_input || root->is_function_output || tensor->is_constant();
  };
  // With a stride of -1, the slice selects the same elements as with 1, and another operation reverses them. That one
  // can't work in place, so it needs a copy if an output of the function may share the memory of an input.
  const bool can_reverse_view = owner->options()->shared_io.empty();
  const bool selects_ranges = std::ranges::all_of(
      stride, [=](int64_t step) { return step == 1 || (step == -1 && can_reverse_view); });
  if (!selects_ranges) return no_sharing;
  if (has_dynamic_bounds()) return can_be_view_up_to_dynamic_end() ? dynamic_view_of_static_input : no_sharing;
  if (!has_fixed_storage(out)) return view_of_input;
  // The output can't be a view. The input can be a view of the output if its elements all fit there.
  if (has_fixed_storage(in)) return no_sharing;
  const bool selects_all_elements = in->num_elements() == out->num_elements();
  // This leads to a copy, as `no_sharing` would: the pass that creates views leaves the caller's outputs as they are.
  if (!selects_all_elements) return view_of_input;
  return out->has_dynamic_shape() ? no_sharing : inputs_in_output;
}

// Returns a view of `target` that replaces `tensor`, so that the slice needn't be copied. `tensor` is the output of the
// slice and `target` its input, or the reverse if the slice selects all elements. A dimension with a set `squeeze_mask`
// is only in the input. All steps are 1 or -1, or `alias_direction` doesn't permit a view.
std::unique_ptr<TensorView> slice::make_alias_view(Tensor* tensor, Tensor* target) {
  auto view = TensorView::make_view_of(*tensor, target);
  // Whether the output becomes a view of the input, and not the reverse.
  const bool is_output = writes(tensor);
  size_t out_axis = 0;                           // the output dimension that corresponds to dimension k of the input
  for (size_t k = 0; k < begin.size(); ++k) {
    if (squeeze_mask[k]) {
      if (!is_output) view->strides[k] = 1;      // has no effect, since the dimension has size 1
      continue;
    }
    if (is_output) view->strides[out_axis] = target->strides[k];
    else view->strides[k] = target->strides[out_axis];
    ++out_axis;
  }
  if (is_output && !is_dynamic() && tensor->num_elements() != 0) {
    velt::view layout = view_of(*target);
    view->byte_offset += uint64_t(slice_view(layout, make_axis_slices())) * element_bytes(target->data_type);
  }
  if (!has_dynamic_bounds()) return view;
  // A product that reads rows with gaps between them may be slower than a copy and a product of contiguous matrices.
  const size_t rank = view->rank();
  const bool has_contiguous_matrices =
      rank >= 2 && view->strides[rank - 1] == 1 && view->strides[rank - 2] == view->shape[rank - 1];
  return has_contiguous_matrices ? std::move(view) : nullptr;
}

void slice::commit_alias(Tensor*, Tensor*, TensorView*) {
  dynamic_alias_only = output("output")->has_dynamic_shape();
  if (!dynamic_alias_only) owner->discard_operation(this);
}

slice_base::slice_copy slice::plan_slice() const {
  view layout = view_of(*input("input"));
  const ptrdiff_t offset = slice_view(layout, make_axis_slices());
  return {plan_static_copy(view_of(*output("output")), layout), layout, offset};
}

int slice::generate_static_copy(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) const {
  const Tensor *in = input("input"), *out = output("output");
  const auto [nest, layout, offset] = plan_slice();
  const bool begins_at_first_element = offset == 0 || nest.run_count() == 0;
  IR::gen::Tensor* in_view =
      begins_at_first_element ? ir_tensors.at(in) : add_subview(builder, ir_tensors, *in, layout, offset);
  const bool on_accelerator = nest.run_length >= min_accelerator_run;
  emit_copy(builder, *this, unit, nest, out->data_type, ir_tensors.at(out), in_view, on_accelerator);
  return 0;
}

// Adds an operation that copies the slice. With `dynamic_alias_only`, it copies nothing, but makes the output a view of
// the input when the sizes are known.
int slice::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) {
  if (!dynamic_alias_only && !is_dynamic()) return generate_static_copy(builder, ir_tensors, unit);
  if (is_by_size()) {
    const uint32_t kernel =
        dynamic_alias_only ? KERNEL_COPY_SLICE_BY_SIZE_ALIAS_DYNAMIC : KERNEL_COPY_SLICE_BY_SIZE_DYNAMIC;
    velt_graph_slice_by_size_params params = make_by_size_params();
    params.matrix_unit_generation = static_cast<uint8_t>(get_target_hardware(target_of(*this)).vxa_generation);
    return emit_kernel_call(builder, *this, ir_tensors, kernel, params, {"output"}, {"input", "begin?", "size?"});
  }
  const uint32_t kernel =
      dynamic_alias_only ? KERNEL_COPY_SLICE_BY_INDEX_ALIAS_DYNAMIC : KERNEL_COPY_SLICE_BY_INDEX_DYNAMIC;
  return emit_kernel_call(builder, *this, ir_tensors, kernel, make_by_index_params(), {"output"},
                          {"input", "begin?", "end?", "stride?", "begin_mask?", "end_mask?"});
}

}  // namespace velt::graph_compiler::op
