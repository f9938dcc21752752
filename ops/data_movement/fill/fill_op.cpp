#include "ops/data_movement/fill/fill_op.h"

#include "graph/compiler/rewrite.h"
#include "graph/compiler/shape_check.h"
#include "ops/data_movement/fill/picked_size.h"
#include "ops/data_movement/fill/records.h"
#include "qef/shape_rules.h"

#include <algorithm>

namespace velt::graph_compiler::op {

// --- fill_base -----------------------------------------------------------------------------------------------------

int fill_base::check_value_type() {
  const VELTDataType type = output("output")->data_type;
  const bool is_supported = value ? numeric_constant::is_supported_type(type) : element_bytes(type) != 0;
  if (!is_supported) return reject(*this, error, "Unsupported dtype");
  if (!value && input("value")->data_type != type)
    return reject(*this, error, kind + " requires value and output types to match");
  return 0;
}

std::string fill_base::format_call(std::string_view name, const std::string& shape_text) const {
  const std::string value_text = value ? value->to_string() : std::string(input("value")->name());
  return output("output")->name() + " = " + std::string(name) + "(" + shape_text + ", value=" + value_text + ")";
}

uint32_t fill_base::get_value_bits() const { return value ? value->to_raw_bits(output("output")->data_type) : 0; }

// --- fill ----------------------------------------------------------------------------------------------------------

std::string fill::to_string() const {
  const Tensor* shape_input = find_input("shape");
  return format_call("fill", "shape=" + (shape_input ? std::string(shape_input->name()) : format_list(shape)));
}

// Checks the shape and the type of the output. The shape is `shape`, or the values of an input, which aren't known yet.
// Returns 0, or logs an error and returns 1.
int fill::validate() {
  const Tensor *out = output("output"), *shape_input = find_input("shape");
  if (out->rank() > max_rank || shape.size() > max_rank)
    return reject(*this, error, "fill op does not support output tensors with rank > " + std::to_string(max_rank));
  if (shape_input && shape_input->has_dynamic_shape())
    return reject(*this, error, "fill op does not support dynamic rank output (indicated by shape argument with "
                               "non-constant size)");
  for (size_t i = 0; i < shape.size(); ++i)
    if (shape[i] <= 0)
      return reject(*this, error, "shape[" + std::to_string(i) + "] is non-positive: needs to be positive");
  const QEF::int_span sizes = shape_input ? QEF::int_span::unknown_values(size_t(shape_input->num_elements()))
                                          : QEF::int_span(shape);
  if (const int status = infer_and_check_shape(*this, *out, QEF::shape_rules::fill, sizes)) return status;
  return check_value_type();
}

// Whether a value is a constant, or the size of a tensor that can be read directly.
static bool is_replaceable_size(const Subgraph& block, const Tensor* size) {
  if (size->num_elements() != 1) return false;
  if (size->is_constant()) return size->data_type == VELTDataTypeInt32;
  const auto size_source = find_shape_element(block, size);
  return size_source && size_source->index->is_constant();
}

// Returns the operation that concatenates the values of the input "shape", if each of them is a constant or the size of
// some tensor. Otherwise returns null.
const Operation* fill::find_replaceable_shape_concat() const {
  const Tensor* shape_input = find_input("shape");
  if (!shape_input || storage_root(shape_input)->is_function_input || shape_input->owner != owner) return nullptr;
  // A `reshape` that follows can absorb this operation instead.
  if (find_sole_user(output("output"), "reshape")) return nullptr;
  const Operation* concatenation = owner->find_sole_producer(shape_input);
  if (!concatenation || concatenation->kind != "concat") return nullptr;
  const size_t size_count = concatenation->inputs().size();
  if (size_count != output("output")->rank() || size_count > max_rank) return nullptr;
  for (const auto& [name, size] : concatenation->inputs())
    if (!is_replaceable_size(*owner, size)) return nullptr;
  return concatenation;
}

// Replaces the `fill` by an operation that reads the output's sizes directly from the concatenated tensors. Requires
// that `find_replaceable_shape_concat` finds such a concatenation, as `find_fusion` has checked.
bool fill::apply_fusion() {
  const Operation* concatenation = find_replaceable_shape_concat();
  auto replacement = make_internal_op<fill_like_concatenated_shapes>("fill_like_concatenated_shapes", location);
  replacement->attributes = attributes;
  replacement->value = value;
  if (!value) replacement->set_input("value", input("value"));
  for (const auto& [name, size] : concatenation->inputs()) {
    const std::string suffix = std::to_string(replacement->from_shape.size());
    // A size of the output is either a constant, or one of the sizes of another tensor.
    replacement->from_shape.push_back(!size->is_constant());
    if (size->is_constant()) {
      replacement->set_input("input" + suffix, size);
      continue;
    }
    const auto size_source = find_shape_element(*owner, size);
    replacement->set_input("input" + suffix, size_source->tensor);
    replacement->set_input("index" + suffix, size_source->index);
  }
  replace_producer(std::move(replacement), "output", output("output"));
  return true;
}

TensorSet fill::shape_input_names() const { return find_inputs(*this, {"shape"}); }

int fill::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  velt_graph_fill_params params{};
  std::ranges::copy(shape, params.shape);
  params.shape_from_input = find_input("shape") ? 1 : 0;
  params.value = get_value_bits();
  params.value_type = output("output")->data_type;
  const uint32_t kernel = value ? KERNEL_MISC_FILL : KERNEL_MISC_FILL_DYNAMIC_VALUE;
  return emit_kernel_call(builder, *this, ir_tensors, kernel, params, {"output"}, {"shape?", "value?"});
}

// --- fill_like -----------------------------------------------------------------------------------------------------

std::string fill_like::to_string() const { return format_call("fill_like", "from=" + input("input")->name()); }

int fill_like::validate() {
  const VELTDataType type = output("output")->data_type;
  if (!is_one_of(type, {VELTDataTypeFloat16, VELTDataTypeFloat32, VELTDataTypeInt32, VELTDataTypeBoolean}))
    return reject(*this, unsupported, "fill_like only supports fp16, fp32, bool and int32 operands");
  if (!value && input("value")->data_type != type)
    return reject(*this, unsupported, "fill_like requires value and output types to match");
  return check_output_has_input_shape(*this);
}

// Adds the operation to the serialized graph. The output has the shape of "input". If this shape is static, it is
// stored in the parameters, and "input" isn't needed at run time. Without a constant value, the input "value" supplies
// it.
int fill_like::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  const Tensor* out = output("output");
  velt_graph_fill_params params{};
  params.value = get_value_bits();
  params.value_type = out->data_type;
  if (out->has_dynamic_shape()) {
    params.shape_from_input = 1;
    return emit_kernel_call(builder, *this, ir_tensors, KERNEL_MISC_FILL_LIKE_DYNAMIC, params, {"output"},
                            {"input", "value?"});
  }
  std::ranges::copy(out->shape, params.shape);
  const uint32_t kernel = value ? KERNEL_MISC_FILL : KERNEL_MISC_FILL_DYNAMIC_VALUE;
  return emit_kernel_call(builder, *this, ir_tensors, kernel, params, {"output"}, {"value?"});
}

// --- fill_like_concatenated_shapes -----------------------------------------------------------------------------------

std::string fill_like_concatenated_shapes::to_string() const {
  std::string sizes;
  for (size_t i = 0; i < from_shape.size(); ++i) {
    const std::string suffix = std::to_string(i);
    const std::string tensor(input("input" + suffix)->name());
    if (i != 0) sizes += ", ";
    if (from_shape[i]) sizes += "shape(" + tensor + ")[" + std::string(input("index" + suffix)->name()) + "]";
    else sizes += tensor;
  }
  return format_call("fill_like", "from=(" + sizes + ")");
}

int fill_like_concatenated_shapes::validate() { return check_value_type(); }

// Adds a `fill` to the serialized graph whose sizes come from several inputs. If from_shape[i] is set, size i of the
// output is a size of the tensor "input<i>", in the dimension that "index<i>" contains. Otherwise, it is the value of
// "input<i>". Without a constant value, the last input supplies it.
int fill_like_concatenated_shapes::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  velt_graph_fill_concat_params params{};
  params.value = get_value_bits();
  params.rank = static_cast<int32_t>(from_shape.size());
  params.value_type = output("output")->data_type;
  params.value_from_input = value ? 0 : 1;
  for (size_t i = 0; i < from_shape.size(); ++i) params.from_shape[i] = from_shape[i] ? 1 : 0;

  // The inputs of the serialized operation: "input0", "input1", ..., then all indices, then the value.
  IR::gen::Operation call = make_kernel_call(*this, ir_tensors, KERNEL_MISC_FILL_LIKE_CONCATTED_SHAPES, {"output"}, {});
  const auto add_input = [&](const std::string& name) { call.inputs.push_back(ir_tensors.at(input(name))); };
  for (size_t i = 0; i < from_shape.size(); ++i) add_input("input" + std::to_string(i));
  for (size_t i = 0; i < from_shape.size(); ++i)
    if (from_shape[i]) add_input("index" + std::to_string(i));
  if (!value) add_input("value");
  call.set_parameters(params);
  builder.add_operation(std::move(call));
  return 0;
}

}  // namespace velt::graph_compiler::op
