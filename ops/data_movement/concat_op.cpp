#include "ops/data_movement/concat_op.h"

#include "foundation/target.h"
#include "graph/compiler/rewrite.h"
#include "graph/compiler/shape_check.h"
#include "ops/data_movement/static_copy.h"
#include "qef/shape_rules.h"

#include <algorithm>

namespace velt::graph_compiler::op {
namespace {

constexpr std::string_view input_prefix = "input";

// Returns the number of contiguous elements that a tensor has in the dimensions from `axis` on.
int64_t count_contiguous_elements(const Tensor& tensor, size_t axis) {
  int64_t run_length = 1;
  for (size_t k = tensor.rank(); k-- > axis;) {
    const bool is_contiguous = tensor.shape[k] == 1 || tensor.strides[k] == run_length;
    if (!is_contiguous) break;
    run_length *= tensor.shape[k];
  }
  return run_length;
}

// Returns the sizes and strides of the slice of `output` that receives `input`. The view starts at the first element of
// `output`, so callers add the offset of the slice.
view make_output_slice_view(const Tensor& output, const Tensor& input) {
  view slice = view_of(output);
  std::copy(input.shape.begin(), input.shape.end(), slice.size);
  return slice;
}

}  // namespace

std::string describe_concatenation(const Operation& op, std::string_view operator_name, int64_t axis) {
  std::string text = op.output("output")->name() + " = " + std::string(operator_name) + "(values=[";
  for (const auto& [binding, tensor] : op.inputs()) text += (text.back() == '[' ? "" : ",") + tensor->name();
  return text + "], axis=" + std::to_string(axis) + ")";
}

bool can_alias_inputs(const Operation& op) {
  // An input that becomes a view of the output is removed from the list of inputs, which moves all later inputs. This
  // takes quadratic time, which would be noticeable for longer lists.
  constexpr size_t max_inputs = 1024;
  if (op.inputs().size() > max_inputs) return false;
  std::set<const Tensor*> distinct_inputs;
  for (const auto& [name, input] : op.inputs()) distinct_inputs.insert(input);
  return distinct_inputs.size() == op.inputs().size();
}

std::string_view find_input_name(const Operation& op, const Tensor* input) {
  const auto match = std::ranges::find_if(op.inputs(), [&](const auto& entry) { return entry.second == input; });
  if (match == op.inputs().end()) throw_key_not_found();
  return match->first;
}

std::string concat::input_name(size_t index, size_t count) {
  const std::string number = std::to_string(index), last_number = std::to_string(count - 1);
  const std::string padding(last_number.size() - number.size(), '0');
  return std::string(input_prefix) + padding + number;
}
size_t concat::input_index(std::string_view name) {
  return std::stoul(std::string(name.substr(input_prefix.size())));
}

std::string concat::to_string() const { return describe_concatenation(*this, "concat", axis); }

// Checks that all inputs have the output's type, and equal sizes in all dimensions except `axis`. With `interleave`,
// their shapes must be equal. Returns 0, or logs an error and returns 1.
int concat::validate() {
  const Tensor* out = output("output");
  if (!is_floating(out->data_type) && !is_one_of(out->data_type, {VELTDataTypeInt32, VELTDataTypeBoolean}))
    return reject(*this, unsupported, "concat op only supports FP16, BF16, FP32, BOOL and INT32 operands");
  const auto has_shape_of_first_input = [&](const Tensor& input) {
    const Tensor* first_input = inputs().begin()->second;
    return std::ranges::equal(input.shape, first_input->shape, QEF::shape_rules::are_compatible_sizes);
  };
  std::vector<QEF::shape> shapes;
  for (const auto& [name, input] : inputs()) {
    if (interleave && !has_shape_of_first_input(*input))
      return reject(*this, error, "concat with interleave=true requires for all input tensors to match in shapes");
    if (input->data_type != out->data_type)
      return reject(*this, unsupported, "concat op requires output type to match input type");
    shapes.push_back(shape_of(*input));
  }
  if (shapes.empty()) return reject(*this, error, "concat: nothing to join");
  constexpr bool requires_equal_shapes = false;  // has been checked above, if necessary
  return infer_and_check_shape(*this, *out, QEF::shape_rules::concat, shapes, axis, requires_equal_shapes);
}

int64_t concat::find_offset_along_axis(std::string_view input) const {
  if (input_offsets_.empty()) {
    int64_t offset = 0;
    for (const auto& [name, tensor] : inputs()) {
      input_offsets_.emplace(name, offset);
      offset += tensor->shape[size_t(axis)];
    }
  }
  const auto entry = input_offsets_.find(input);
  if (entry == input_offsets_.end()) throw_key_not_found();
  return entry->second;
}

// --- Rewrites -------------------------------------------------------------------------------------------------------

// Whether this `concat` can be removed, because it has a single input with the type, shape and strides of the output.
bool concat::is_identity() const {
  Tensor* out = output("output");
  if (inputs().size() != 1 || storage_root(out)->is_function_output || owner->is_visible_outside(out)) return false;
  const Tensor* in = inputs().begin()->second;
  return in->data_type == out->data_type && in->shape == out->shape && in->strides == out->strides;
}

// Whether an input can be removed because it contributes nothing to the output. An input without elements that has a
// size along `axis` can't be removed, because this size is part of the output's size.
bool concat::is_empty_along_axis(const Tensor* tensor) const {
  return tensor->num_elements() == 0 && tensor->shape[size_t(axis)] == 0;
}

bool concat::find_fusion() {
  return is_identity() ||
         std::ranges::any_of(inputs(), [&](const auto& entry) { return is_empty_along_axis(entry.second); });
}

bool concat::apply_fusion() {
  if (is_identity()) {
    Tensor* in = inputs().begin()->second;
    owner->replace_uses(output("output"), in);
    owner->discard_operation(this);
    return true;
  }
  remove_inputs_if([&](const Tensor* tensor) { return is_empty_along_axis(tensor); });
  return true;
}

// Computes the concatenation at compile time. All inputs are constants. Returns a map from "output" to the constant
// that replaces it. Its elements are copied from the inputs when the compiler writes the graph, one copy for each
// input, which begins at `out_offset` in the result.
std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> concat::constexpr_replace_op() const {
  const Tensor* out = output("output");
  auto constant = std::make_unique<TensorConstant>(*out);
  constant->set_name("constexpr_replaced(" + out->name() + ")");
  std::vector<constant_copy> copies;
  for (const auto& [name, input] : inputs()) {
    const auto* source = static_cast<const TensorConstant*>(static_cast<const Tensor*>(input));
    copies.push_back({.source = source,
                      .nest = plan_static_copy(make_output_slice_view(*out, *source), view_of(*source)),
                      .out_offset = find_offset_along_axis(name) * out->strides[size_t(axis)]});
    // If concatenated weights are marked as sparse, the result is marked, too.
    for (const char* attribute : {"VELT_pruned", "qef_sparse_bitmap"})
      if (source->attribute_strings->contains(attribute)) constant->attribute_strings.get_or_create().insert(attribute);
  }
  set_copy_generator(*constant, copies);
  return fold_to_constant(*this, std::move(constant));
}

// --- Sharing memory -------------------------------------------------------------------------------------------------

AliasDirection concat::alias_direction() const {
  const Tensor* out = output("output");
  const bool is_layout_final =
      !out->has_dynamic_shape() || (!owner->options()->shape_bounding && owner->options()->shared_io.empty());
  // Each input is a contiguous part of the output if all dimensions before `axis` have size 1.
  const bool has_contiguous_inputs =
      std::all_of(out->shape.begin(), out->shape.begin() + axis, [](int64_t size) { return size == 1; });
  return has_contiguous_inputs && is_layout_final && can_alias_inputs(*this) ? inputs_in_output : no_sharing;
}

std::unique_ptr<TensorView> concat::make_alias_view(Tensor* tensor, Tensor* target) {
  auto view = TensorView::make_view_of(*tensor, target);
  view->strides = target->strides;
  if (target->has_dynamic_shape()) return view;          // the offset is set at run time
  const int64_t position = find_offset_along_axis(find_input_name(*this, tensor));
  view->byte_offset += uint64_t(position * target->strides[size_t(axis)]) * element_bytes(tensor->data_type);
  return view;
}

void concat::commit_alias(Tensor* tensor, Tensor*, TensorView* view) {
  if (output("output")->has_dynamic_shape()) return aliased_inputs_.push_back(view);
  remove_input(std::string(find_input_name(*this, tensor)));
  if (inputs().empty()) owner->discard_operation(this);
}

Operation::ShapeDeduction concat::make_shape_deduce_op() const {
  ShapeDeduction deduction{std::make_unique<shape_deduce_concat>(axis), {}};
  for (const auto& [name, input] : inputs()) deduction.inputs[name] = "shape_of_" + name;
  return deduction;
}

// --- Code generation ------------------------------------------------------------------------------------------------

// Returns which units can execute the concatenation: the processor (`Default`), the matrix accelerator (VXA) or the
// processor's matrix extension (SME). Both accelerators are only fast if long runs of contiguous elements are copied.
SupportedUnits concat::supported_target_units() const {
  constexpr uint32_t both_accelerators = SupportedUnits::VXA | SupportedUnits::SME;
  constexpr uint64_t min_accelerator_only_bytes = 8192;    // larger runs don't need the processor as an alternative
  constexpr int64_t min_long_run = 128;                    // in elements
  const uint32_t units = available_accelerators(*this);
  if (!units) return {};
  if (output("output")->has_dynamic_shape()) {
    // The processor is only an alternative if an accelerator is missing.
    const uint32_t processor = units == both_accelerators ? 0u : SupportedUnits::Default;
    return {.unit_mask = units | processor, .prefers_accelerator = true};
  }
  bool has_long_run = false;
  for (const auto& [name, input] : inputs()) {
    const int64_t run_length = count_contiguous_elements(*input, size_t(axis));
    if (uint64_t(run_length) * element_bytes(input->data_type) > min_accelerator_only_bytes)
      return {.unit_mask = units, .prefers_accelerator = true};
    if (run_length >= min_long_run) has_long_run = true;
  }
  if (!has_long_run) return {};
  return {.unit_mask = units | SupportedUnits::Default, .prefers_accelerator = true};
}

int concat::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) {
  if (has_dynamic_operand(*this)) return generate_dynamic_ir(builder, ir_tensors, unit);
  const Tensor* out = output("output");
  for (const auto& [name, input] : inputs())
    emit_copy_into_output(builder, *this, ir_tensors, unit, *input, make_output_slice_view(*out, *input),
                          find_offset_along_axis(name) * out->strides[size_t(axis)]);
  return 0;
}

// Adds an operation that finds the inputs' positions at run time. An input that is a view of the output ("aliased")
// isn't copied. If there are any, a flag for each input follows the parameters, see `concat_dynamic_params`.
int concat::generate_dynamic_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) const {
  const uint32_t kernel = unit == TargetUnit::SME ? KERNEL_COPY_CONCAT_DYNAMIC_SME2_0_OR_NEON
                                                  : KERNEL_COPY_CONCAT_DYNAMIC_VXA_OR_NEON;
  IR::gen::Operation call = make_kernel_call(*this, ir_tensors, kernel, {"output"}, {});
  const bool has_aliased_inputs = !aliased_inputs_.empty();
  call.set_parameters(concat_dynamic_params{
      .axis = uint32_t(axis),
      .padding = 0,
      .single_thread = has_single_thread_option(*this),
      .matrix_unit_generation = static_cast<uint8_t>(get_target_hardware(target_of(*this)).vxa_generation),
      .in_place = has_aliased_inputs});
  for (const auto& [name, input] : inputs()) {
    call.inputs.push_back(ir_tensors.at(input));
    if (!has_aliased_inputs) continue;
    const bool is_aliased = std::ranges::count(aliased_inputs_, static_cast<const Tensor*>(input)) != 0;
    call.parameters.push_back(std::byte{is_aliased});
  }
  builder.add_operation(std::move(call));
  return 0;
}

// --- Shape inference at run time ------------------------------------------------------------------------------------

shape_deduce_concat::shape_deduce_concat(int64_t axis) : axis_(axis) {
  kind = "shape_deduce_concat";
  type = "internal.shape_deduce_concat";
}

std::string shape_deduce_concat::to_string() const {
  return describe_concatenation(*this, "shape_deduce_concat", axis_);
}

int shape_deduce_concat::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  IR::gen::Operation call = make_kernel_call(*this, ir_tensors, KERNEL_SHAPE_DEDUCE_CONCAT);
  call.set_parameters(shape_concat_params{uint32_t(axis_)});
  builder.add_operation(std::move(call));
  return 0;
}

}  // namespace velt::graph_compiler::op
