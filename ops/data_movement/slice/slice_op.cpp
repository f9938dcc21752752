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

using QEF::at_run_time;
namespace rules = QEF::slice_rules;

constexpr std::string_view bound_names[] = {"begin", "end", "stride", "begin_mask", "end_mask", "size"};

bool all_are(const slice_base::list& values, int64_t value) {
  return std::ranges::all_of(values, [&](int64_t each) { return each == value; });
}

rules::bound bound_of(const slice_base::list& values, const slice_base::list& mask, size_t k) {
  return mask[k] ? rules::bound() : rules::bound(values[k]);
}

}  // namespace

// --- Bounds --------------------------------------------------------------------------------------------------------

std::vector<std::string_view> slice_base::dynamic_inputs() const {
  std::vector<std::string_view> names;
  for (const std::string_view name : bound_names)
    if (find_input(name)) names.push_back(name);
  return names;
}

bool slice_base::is_dynamic() const { return has_dynamic_bounds() || any_operand_dynamic(*this); }

TensorSet slice_base::shape_input_names() const {
  TensorSet tensors;
  if (!owner->options()->shape_bounding)
    for (const std::string_view name : dynamic_inputs()) tensors.insert(input(name));
  return tensors;
}

void slice_base::normalize_bounds() {
  const Tensor* x = input("input");
  const auto make_constant = [&](const char* name, list& values) {
    if (find_input(name)) remove_input(name), std::ranges::fill(values, 0);
  };
  // A bound that is masked everywhere, and a mask that changes no bound. Backwards, a mask means the last element.
  const bool ascending = std::ranges::all_of(stride, [](int64_t step) { return step > 0; });
  if (all_are(begin_mask, 1)) make_constant("begin", begin);
  if (all_are(end_mask, 1)) make_constant("end", end);
  if (ascending && all_are(begin, 0)) make_constant("begin_mask", begin_mask);
  if (ascending && end == x->shape && !x->has_dynamic_shape()) make_constant("end_mask", end_mask);

  int32_t kept = 0;                                  // dimensions of the part so far
  if (is_dynamic()) {
    for (size_t k = 0; k < stride.size(); ++k) {
      if (squeeze_mask[k]) continue;
      if (stride[k] < 0 && stride[k] != at_run_time) reverse_axes.push_back(kept);
      ++kept;
    }
    return;
  }
  // What cannot be resolved stays as it is: validation tells why.
  for (size_t k = 0; k < x->rank(); ++k) {
    const int64_t length = x->shape[k];
    const auto taken =
        squeeze_mask[k] ? rules::single(length, begin_mask[k] ? 0 : begin[k])
        : is_by_size() ? rules::by_size(length, begin[k], size[k])
                       : rules::by_index(length, bound_of(begin, begin_mask, k), bound_of(end, end_mask, k), stride[k]);
    if (!taken) return;
    begin[k] = taken->first;
    end[k] = taken->count == 0 ? taken->first : taken->first + (taken->count - 1) * taken->step + 1;
    stride[k] = taken->step;
    begin_mask[k] = end_mask[k] = 0;
    if (taken->reversed) reverse_axes.push_back(kept);
    if (!squeeze_mask[k]) ++kept;
  }
  size.clear();
}

std::vector<axis_slice> slice_base::slices() const {
  std::vector<axis_slice> result;
  for (size_t k = 0; k < begin.size(); ++k) {
    const int64_t count = end[k] > begin[k] ? (end[k] - begin[k] - 1) / stride[k] + 1 : 0;
    result.push_back(squeeze_mask[k] ? axis_slice{begin[k], 1, 1, true}
                                     : axis_slice{begin[k], count, stride[k], false});
  }
  return result;
}

std::optional<rules::elements> slice_base::part_of_rows() const {
  const Tensor& whole = *input("input");
  const size_t last = whole.rank() - 1;
  const auto takes_all = [&](size_t k) {
    if (is_by_size()) return begin[k] == 0 && (size[k] == -1 || (whole.shape[k] >= 0 && size[k] == whole.shape[k]));
    return (begin_mask[k] || begin[k] == 0) && (end_mask[k] || (whole.shape[k] >= 0 && end[k] == whole.shape[k]));
  };
  if (has_dynamic_bounds() || split_count != 0 || !all_are(stride, 1) || !all_are(squeeze_mask, 0) ||
      whole.shape[last] < 0)
    return std::nullopt;
  for (size_t k = 0; k < last; ++k)
    if (!takes_all(k)) return std::nullopt;
  if (is_by_size()) return rules::by_size(whole.shape[last], begin[last], size[last]);
  return rules::by_index(whole.shape[last], bound_of(begin, begin_mask, last), bound_of(end, end_mask, last));
}

int slice_base::validate() {
  const Tensor *x = input("input"), *to = output("output");
  if (!is_arranged_type(to->data_type))
    return invalid(*this, unsupported, "slice only supports fp16, bf16, fp32 and int32 operands");
  if (x->data_type != to->data_type)
    return invalid(*this, unsupported, "slice requires input and output types to match");
  if (!is_dynamic() && std::ranges::any_of(stride, [](int64_t step) { return step < 0; }))
    return invalid(*this, error, "Statically-sized slice_by_index encountered negative strides.");
  for (const std::string_view name : dynamic_inputs()) {
    const VELTDataType type = input(name)->data_type;
    const bool is_mask = name.ends_with("_mask");
    const bool fits = is_mask ? type == VELTDataTypeBoolean
                              : type == VELTDataTypeInt32 || type == VELTDataTypeInt16 || type == VELTDataTypeInt8;
    if (!fits)
      return invalid(*this, unsupported,
                    std::string("slice only supports ") + (is_mask ? "bool " : "{int32, int16, int8} ") +
                        std::string(name) + " parameter");
  }
  return 0;
}

// --- Code ----------------------------------------------------------------------------------------------------------

SupportedUnits slice_base::supported_target_units() const {
  return is_dynamic() || dynamic_alias_only ? SupportedUnits{SupportedUnits::Default, true}
                                            : units_for_run(*this, plan().nest.run_length);
}

velt_graph_slice_by_index_params slice_base::index_record() const {
  velt_graph_slice_by_index_params record{};
  record.single_thread = is_single_threaded(*this);
  record.begin_is_constant = !find_input("begin");
  record.end_is_constant = !find_input("end");
  record.stride_is_constant = !find_input("stride");
  record.begin_mask_is_constant = !find_input("begin_mask");
  record.end_mask_is_constant = !find_input("end_mask");
  const auto store = []<class T>(const list& values, T (&stored)[8]) {
    for (size_t k = 0; k < std::min<size_t>(values.size(), 8); ++k) stored[k] = static_cast<T>(values[k]);
  };
  store(begin, record.begin);
  store(end, record.end);
  store(stride, record.stride);
  store(begin_mask, record.begin_mask);
  store(end_mask, record.end_mask);
  store(squeeze_mask, record.squeeze_mask);
  record.split_axis = split_axis;
  record.split_index = split_index;
  record.split_count = split_count;
  return record;
}

velt_graph_slice_by_size_params slice_base::size_record() const {
  velt_graph_slice_by_size_params record{};
  record.single_thread = is_single_threaded(*this);
  record.begin_is_constant = !find_input("begin");
  record.size_is_constant = !find_input("size");
  for (size_t k = 0; k < std::min<size_t>(begin.size(), 8); ++k) {
    record.begin[k] = int32_t(begin[k]);
    record.size[k] = int32_t(size[k]);
  }
  return record;
}

// --- Classes that put something in the slice's place ---------------------------------------------------------------

slice_base::placed_copy slice_base::plan_into_output(std::string_view replacement) const {
  view part = view_of(*output("output"));
  const ptrdiff_t offset = cut(part, slices());
  return {copy_between(part, view_of(*input(replacement))), part, offset};
}

int slice_base::check_replaced_part(std::string_view replacement) {
  const QEF::shape x = shape_of(*input("input")), part = shape_of(*input(replacement));
  const Tensor& to = *output("output");
  if (is_by_size()) return check_result(*this, to, QEF::shape_rules::slice_by_size_grad, part, x, begin, size);
  return check_result(*this, to, QEF::shape_rules::slice_update, x, part, begin, end, stride, begin_mask, end_mask,
                      squeeze_mask);
}

std::string slice_base::list_bounds() const {
  return ", begin=" + listed(begin, ",") + ", end=" + listed(end, ",") + ", stride=" + listed(stride, ",");
}

// --- slice ---------------------------------------------------------------------------------------------------------

std::string slice::to_string() const {
  const auto list_known = [&](const list& values, const list& mask) {
    std::string text;
    for (size_t k = 0; k < values.size(); ++k)
      text += (k ? "," : "") + (squeeze_mask[k] || mask[k] ? "-" : std::to_string(values[k]));
    return "[" + text + "]";
  };
  const list none(begin.size(), 0);
  const auto bounds = [&](const char* name, const list& values, const list& mask) {
    return std::string(", ") + name + "=" + (find_input(name) ? "<dynamic>" : list_known(values, mask));
  };
  std::string text = output("output")->name() + " = slice_by_index(x=" + input("input")->name() +
                     bounds("begin", begin, begin_mask) + bounds("end", end, end_mask);
  if (!all_are(stride, 1)) text += bounds("stride", stride, none);
  for (const auto& [name, mask] : {std::pair{"begin_mask", &begin_mask}, std::pair{"end_mask", &end_mask},
                                   std::pair{"squeeze_mask", &squeeze_mask}})
    if (find_input(name) || !all_are(*mask, 0))
      text += std::string(", ") + name + "=" + (find_input(name) ? "<dynamic>" : listed(*mask, ","));
  return text + ")" + (dynamic_alias_only ? " DYNAMIC_ALIAS_ONLY" : "");
}

int slice::validate() {
  if (const int refused = slice_base::validate()) return refused;
  const QEF::shape x = shape_of(*input("input"));
  const Tensor& to = *output("output");
  if (is_by_size()) return check_result(*this, to, QEF::shape_rules::slice_by_size, x, begin, size);
  return check_result(*this, to, QEF::shape_rules::slice_by_index, x, begin, end, stride, begin_mask, end_mask,
                      squeeze_mask);
}

// A slice of the slice, when nobody else needs what lies between them.
slice* slice::slice_behind() const {
  auto* user = dynamic_cast<slice*>(sole_user(output("output")));
  return user && user->input("input") == output("output") && !is_dynamic() && !user->is_dynamic() ? user : nullptr;
}

bool slice::find_fusion() { return slice_behind() || slice_to_expression_applies(*this); }

bool slice::apply_fusion() {
  slice* second = slice_behind();
  if (!second) return slice_to_expression(*this);
  for (size_t k = 0, i = 0; k < begin.size(); ++k) {
    if (squeeze_mask[k]) continue;
    end[k] = begin[k] + stride[k] * second->end[i];
    begin[k] += stride[k] * second->begin[i];
    stride[k] *= second->stride[i];
    squeeze_mask[k] = second->squeeze_mask[i++];
  }
  Tensor* result = second->output("output");
  owner->drop_operation(second);
  set_output("output", result);
  return true;
}

int slice::alias_kind() const {
  const Tensor *from = input("input"), *to = output("output");
  const auto is_fixed = [](const Tensor* tensor) {
    const Tensor* root = storage_root(tensor);
    return root->is_function_input || root->is_function_output || tensor->is_constant();
  };
  if (has_dynamic_bounds() || !all_are(stride, 1) || (is_fixed(from) && is_fixed(to))) return no_sharing;
  if (is_fixed(to) && from->num_elements() == to->num_elements())
    return to->has_dynamic_shape() ? no_sharing : into_output;
  return view_of_input;
}

std::unique_ptr<TensorView> slice::make_alias_view(Tensor* tensor, Tensor* target) {
  auto view = TensorView::make_view_of(*tensor, target);
  const bool is_result = writes(tensor);             // else the input lies in an output of the same elements
  for (size_t k = 0, i = 0; k < begin.size(); ++k) {
    if (squeeze_mask[k] && !is_result) view->strides[k] = 1;
    if (squeeze_mask[k]) continue;
    if (is_result) view->strides[i] = target->strides[k];
    else view->strides[k] = target->strides[i];
    ++i;
  }
  if (is_result && !is_dynamic() && tensor->num_elements() != 0) {
    velt::view part = view_of(*target);
    view->byte_offset += uint64_t(cut(part, slices())) * element_bytes(target->data_type);
  }
  return view;
}

void slice::commit_alias(Tensor*, Tensor*, TensorView*) {
  dynamic_alias_only = output("output")->has_dynamic_shape();
  if (!dynamic_alias_only) owner->drop_operation(this);
}

slice_base::placed_copy slice::plan() const {
  view part = view_of(*input("input"));
  const ptrdiff_t offset = cut(part, slices());
  return {copy_between(view_of(*output("output")), part), part, offset};
}

int slice::generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) {
  const Tensor *from = input("input"), *to = output("output");
  if (!dynamic_alias_only && !is_dynamic()) {
    const auto [nest, part, offset] = plan();
    IR::gen::Tensor* source =
        offset == 0 || nest.run_count() == 0 ? tensors.at(from) : add_part(builder, tensors, *from, part, offset);
    emit_copy(builder, *this, unit, nest, to->data_type, tensors.at(to), source, nest.run_length >= accelerator_run);
    return 0;
  }
  if (is_by_size()) {
    velt_graph_slice_by_size_params record = size_record();
    record.matrix_unit_generation = static_cast<uint8_t>(get_target_hardware(target_of(*this)).vxa_generation);
    return emit(builder, *this, tensors,
                dynamic_alias_only ? KERNEL_COPY_SLICE_BY_SIZE_ALIAS_DYNAMIC : KERNEL_COPY_SLICE_BY_SIZE_DYNAMIC,
                record, {"output"}, {"input", "begin?", "size?"});
  }
  return emit(builder, *this, tensors,
              dynamic_alias_only ? KERNEL_COPY_SLICE_BY_INDEX_ALIAS_DYNAMIC : KERNEL_COPY_SLICE_BY_INDEX_DYNAMIC,
              index_record(), {"output"}, {"input", "begin?", "end?", "stride?", "begin_mask?", "end_mask?"});
}

}  // namespace velt::graph_compiler::op
