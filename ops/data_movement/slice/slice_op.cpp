#include "ops/data_movement/slice/slice_op.h"

#include "foundation/target.h"
#include "graph/compiler/rewrite.h"
#include "graph/compiler/shape_check.h"
#include "ops/data_movement/slice/slice_expression_op.h"
#include "ops/data_movement/static_copy.h"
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
  const Tensor* in = input("input");
  const auto discard_input = [&](const char* name, int_list& values) {
    if (find_input(name)) remove_input(name), std::ranges::fill(values, 0);
  };
  // Removes lists of begins or ends that are completely masked, and masks that don't change any bound. A masked begin
  // means the last element if the stride is negative. So masks may only be removed if all strides are positive.
  const bool has_positive_strides = std::ranges::all_of(stride, [](int64_t step) { return step > 0; });
  if (all_equal(begin_mask, 1)) discard_input("begin", begin);
  if (all_equal(end_mask, 1)) discard_input("end", end);
  if (has_positive_strides && all_equal(begin, 0)) discard_input("begin_mask", begin_mask);
  if (has_positive_strides && end == in->shape && !in->has_dynamic_shape()) discard_input("end_mask", end_mask);

  int32_t out_axis = 0;                              // the output dimension that corresponds to k
  if (is_dynamic()) {
    for (size_t k = 0; k < stride.size(); ++k) {
      if (squeeze_mask[k]) continue;
      if (stride[k] < 0 && stride[k] != unknown_value) reverse_axes.push_back(out_axis);
      ++out_axis;
    }
    return;
  }
  // Replaces static bounds by their final values: no negative indices, masks or negative strides. Invalid bounds stay
  // as they are, so that `validate` reports them.
  for (size_t k = 0; k < in->rank(); ++k) {
    const int64_t length = in->shape[k];
    const auto selection = squeeze_mask[k] ? slice_rules::select_single(length, begin_mask[k] ? 0 : begin[k])
                           : is_by_size() ? slice_rules::select_by_size(length, begin[k], size[k])
                                           : slice_rules::select_by_index(length, get_bound(begin, begin_mask, k),
                                                                    get_bound(end, end_mask, k), stride[k]);
    if (!selection) return;
    begin[k] = selection->first;
    end[k] = selection->count == 0 ? selection->first : selection->first + (selection->count - 1) * selection->step + 1;
    stride[k] = selection->step;
    begin_mask[k] = end_mask[k] = 0;
    if (selection->reversed) reverse_axes.push_back(out_axis);
    if (!squeeze_mask[k]) ++out_axis;
  }
  size.clear();
}

std::vector<axis_slice> slice_base::make_axis_slices() const {
  std::vector<axis_slice> slices;
  for (size_t k = 0; k < begin.size(); ++k) {
    const int64_t count = end[k] > begin[k] ? (end[k] - begin[k] - 1) / stride[k] + 1 : 0;
    slices.push_back(squeeze_mask[k] ? axis_slice{begin[k], 1, 1, true}
                                     : axis_slice{begin[k], count, stride[k], false});
  }
  return slices;
}

std::optional<slice_rules::selected_elements> slice_base::find_last_axis_range() const {
  const Tensor& in = *input("input");
  const size_t last_axis = in.rank() - 1;
  const auto selects_all_elements_of_axis = [&](size_t k) {
    if (is_by_size()) return begin[k] == 0 && (size[k] == -1 || (in.shape[k] >= 0 && size[k] == in.shape[k]));
    return (begin_mask[k] || begin[k] == 0) && (end_mask[k] || (in.shape[k] >= 0 && end[k] == in.shape[k]));
  };
  if (has_dynamic_bounds() || split_count != 0 || !all_equal(stride, 1) || !all_equal(squeeze_mask, 0) ||
      in.shape[last_axis] < 0)
    return std::nullopt;
  for (size_t k = 0; k < last_axis; ++k)
    if (!selects_all_elements_of_axis(k)) return std::nullopt;
  if (is_by_size()) return slice_rules::select_by_size(in.shape[last_axis], begin[last_axis], size[last_axis]);
  return slice_rules::select_by_index(in.shape[last_axis], get_bound(begin, begin_mask, last_axis),
                                get_bound(end, end_mask, last_axis));
}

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
    const bool is_supported = is_mask
                                  ? type == VELTDataTypeBoolean
                                  : type == VELTDataTypeInt32 || type == VELTDataTypeInt16 || type == VELTDataTypeInt8;
    if (!is_supported)
      return reject(*this, unsupported,
                   std::string("slice only supports ") + (is_mask ? "bool " : "{int32, int16, int8} ") +
                       std::string(name) + " parameter");
  }
  return 0;
}

// --- Code generation ------------------------------------------------------------------------------------------------

SupportedUnits slice_base::supported_target_units() const {
  return is_dynamic() || dynamic_alias_only ? SupportedUnits{SupportedUnits::Default, true}
                                            : accelerators_for_run(*this, plan_slice().nest.run_length);
}

velt_graph_slice_by_index_params slice_base::make_by_index_params() const {
  velt_graph_slice_by_index_params params{};
  params.single_thread = has_single_thread_option(*this);
  params.begin_is_constant = !find_input("begin");
  params.end_is_constant = !find_input("end");
  params.stride_is_constant = !find_input("stride");
  params.begin_mask_is_constant = !find_input("begin_mask");
  params.end_mask_is_constant = !find_input("end_mask");
  const auto copy_list = []<class T>(const int_list& values, T (&field)[8]) {
    for (size_t k = 0; k < std::min<size_t>(values.size(), 8); ++k) field[k] = static_cast<T>(values[k]);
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
  for (size_t k = 0; k < std::min<size_t>(begin.size(), 8); ++k) {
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

std::string slice::to_string() const {
  const auto format_masked_list = [&](const int_list& values, const int_list& mask) {
    std::string text;
    for (size_t k = 0; k < values.size(); ++k)
      text += (k ? "," : "") + (squeeze_mask[k] || mask[k] ? "-" : std::to_string(values[k]));
    return "[" + text + "]";
  };
  const int_list no_mask(begin.size(), 0);
  const auto format_bound_list = [&](const char* name, const int_list& values, const int_list& mask) {
    return std::string(", ") + name + "=" + (find_input(name) ? "<dynamic>" : format_masked_list(values, mask));
  };
  std::string text = output("output")->name() + " = slice_by_index(x=" + input("input")->name() +
                     format_bound_list("begin", begin, begin_mask) + format_bound_list("end", end, end_mask);
  if (!all_equal(stride, 1)) text += format_bound_list("stride", stride, no_mask);
  for (const auto& [name, mask] : {std::pair{"begin_mask", &begin_mask}, std::pair{"end_mask", &end_mask},
                                   std::pair{"squeeze_mask", &squeeze_mask}})
    if (find_input(name) || !all_equal(*mask, 0))
      text += std::string(", ") + name + "=" + (find_input(name) ? "<dynamic>" : format_list(*mask, ","));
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
  return consumer && consumer->input("input") == output("output") && !is_dynamic() && !consumer->is_dynamic() ? consumer
                                                                                                              : nullptr;
}

bool slice::find_fusion() { return find_mergeable_consumer() || slice_to_expression_applies(*this); }

bool slice::apply_fusion() {
  slice* consumer = find_mergeable_consumer();
  if (!consumer) return slice_to_expression(*this);
  for (size_t k = 0, i = 0; k < begin.size(); ++k) {
    if (squeeze_mask[k]) continue;
    end[k] = begin[k] + stride[k] * consumer->end[i];
    begin[k] += stride[k] * consumer->begin[i];
    stride[k] *= consumer->stride[i];
    squeeze_mask[k] = consumer->squeeze_mask[i++];
  }
  Tensor* result = consumer->output("output");
  owner->discard_operation(consumer);
  set_output("output", result);
  return true;
}

int slice::alias_kind() const {
  const Tensor *in = input("input"), *out = output("output");
  const auto has_fixed_storage = [](const Tensor* tensor) {
    const Tensor* root = storage_root(tensor);
    return root->is_function_input || root->is_function_output || tensor->is_constant();
  };
  if (has_dynamic_bounds() || !all_equal(stride, 1) || (has_fixed_storage(in) && has_fixed_storage(out)))
    return no_sharing;
  if (has_fixed_storage(out) && in->num_elements() == out->num_elements())
    return out->has_dynamic_shape() ? no_sharing : inputs_in_output;
  return view_of_input;
}

std::unique_ptr<TensorView> slice::make_alias_view(Tensor* tensor, Tensor* target) {
  auto view = TensorView::make_view_of(*tensor, target);
  // `tensor` becomes a view of `target`. `tensor` is either the output of the slice, or its input if the slice selects
  // all elements.
  const bool is_output = writes(tensor);
  for (size_t k = 0, i = 0; k < begin.size(); ++k) {
    if (squeeze_mask[k] && !is_output) view->strides[k] = 1;
    if (squeeze_mask[k]) continue;
    if (is_output) view->strides[i] = target->strides[k];
    else view->strides[k] = target->strides[i];
    ++i;
  }
  if (is_output && !is_dynamic() && tensor->num_elements() != 0) {
    velt::view layout = view_of(*target);
    view->byte_offset += uint64_t(slice_view(layout, make_axis_slices())) * element_bytes(target->data_type);
  }
  return view;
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

int slice::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) {
  const Tensor *in = input("input"), *out = output("output");
  if (!dynamic_alias_only && !is_dynamic()) {
    const auto [nest, layout, offset] = plan_slice();
    IR::gen::Tensor* in_view = offset == 0 || nest.run_count() == 0
                                   ? ir_tensors.at(in)
                                   : add_subview(builder, ir_tensors, *in, layout, offset);
    emit_copy(builder, *this, unit, nest, out->data_type, ir_tensors.at(out), in_view,
              nest.run_length >= min_accelerator_run);
    return 0;
  }
  if (is_by_size()) {
    velt_graph_slice_by_size_params params = make_by_size_params();
    params.matrix_unit_generation = static_cast<uint8_t>(get_target_hardware(target_of(*this)).vxa_generation);
    return emit_kernel_call(
        builder, *this, ir_tensors,
        dynamic_alias_only ? KERNEL_COPY_SLICE_BY_SIZE_ALIAS_DYNAMIC : KERNEL_COPY_SLICE_BY_SIZE_DYNAMIC, params,
        {"output"}, {"input", "begin?", "size?"});
  }
  return emit_kernel_call(
      builder, *this, ir_tensors,
      dynamic_alias_only ? KERNEL_COPY_SLICE_BY_INDEX_ALIAS_DYNAMIC : KERNEL_COPY_SLICE_BY_INDEX_DYNAMIC,
      make_by_index_params(), {"output"},
                          {"input", "begin?", "end?", "stride?", "begin_mask?", "end_mask?"});
}

}  // namespace velt::graph_compiler::op
