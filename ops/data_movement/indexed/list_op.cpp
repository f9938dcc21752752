#include "ops/data_movement/indexed/list_op.h"

#include "foundation/view.h"
#include "graph/compiler/subgraph.h"
#include "ops/data_movement/fill/records.h"
#include "ops/data_movement/indexed/records.h"

#include <velt/tensors.h>

#include <algorithm>

namespace velt::graph_compiler::op {
namespace {

constexpr VELTDataType element_types[] = {VELTDataTypeBoolean, VELTDataTypeInt32, VELTDataTypeFloat32,
                                          VELTDataTypeFloat16};
bool is_element_type(VELTDataType type) { return std::ranges::count(element_types, type) != 0; }

}  // namespace

// --- make_list -----------------------------------------------------------------------------------------------------

std::string make_list::to_string() const {
  const Tensor* length_input = find_input("init_length");
  const Tensor* shape_input = find_input("elem_shape");
  const Tensor* out = output("output");
  const std::string length = length_input ? std::string(length_input->name()) : std::to_string(init_length);
  const std::string element_shape = shape_input ? std::string(shape_input->name()) : format_list(elem_shape);
  const std::string type =
      is_element_type(out->data_type) ? std::string(element_name(out->data_type)) : "UNSUPPORTED DTYPE";
  return out->name() + " = make_list( init_length=" + length + ", elem_shape=" + element_shape + ", dtype=" + type +
         ")";
}

// Checks an operation that creates a list of tensors. The length of the list and the shape of its elements are
// constants or inputs. Only constants are checked here. Returns 0, or logs an error and returns 1.
int make_list::validate() {
  const Tensor* shape_input = find_input("elem_shape");
  const Tensor* out = output("output");
  if (out->rank() > max_rank || elem_shape.size() > max_rank - 1)
    return reject(*this, error, "make_list op does not support output tensors with rank > 8");
  if (!is_element_type(out->data_type)) return reject(*this, error, "Unsupported dtype");
  if (!find_input("init_length") && init_length < 1)
    return reject(*this, error, "init_length is non-positive: needs to be positive");
  if (shape_input) {
    if (!shape_input->has_dynamic_shape()) return 0;
    return reject(*this, error,
                  "make_list op does not support dynamic rank output (indicated by elem_shape argument with "
                  "non-constant size)");
  }
  return check_static_element_shape();
}

// Checks the shape of a list, which is a tensor whose first dimension is the length. The other dimensions must be those
// of `elem_shape`. Returns 0, or logs an error and returns 1.
int make_list::check_static_element_shape() const {
  const Tensor* out = output("output");
  if (elem_shape.size() + 1 != out->rank())
    return reject(*this, error, "elem_shape does not match expected output dimension for make_list op");
  for (size_t i = 0; i < elem_shape.size(); ++i) {
    if (elem_shape[i] < 1)
      return reject(*this, error, "elem_shape[" + std::to_string(i) + "] is non-positive: needs to be positive");
    const int64_t out_size = out->shape[i + 1];
    const bool is_static_size = out_size >= 0;
    if (is_static_size && out_size != elem_shape[i])
      return reject(*this, error,
                    "shape of output at dimension " + std::to_string(i + 1) + " is " + std::to_string(out_size) +
                        " but expected shape[" + std::to_string(i) + "] = " + std::to_string(elem_shape[i]));
  }
  return 0;
}

TensorSet make_list::shape_input_names() const { return find_inputs(*this, {"init_length", "elem_shape"}); }

int make_list::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  velt_graph_fill_params params{};
  params.init_length_from_input = find_input("init_length") != nullptr;
  params.elem_shape_from_input = find_input("elem_shape") != nullptr;
  if (!params.init_length_from_input) params.init_length = init_length;
  if (!params.elem_shape_from_input) std::ranges::copy(elem_shape, params.elem_shape);
  params.is_list = 1;
  params.value_type = output("output")->data_type;
  return emit_kernel_call(builder, *this, ir_tensors, KERNEL_MISC_FILL, params, {"output"},
                          {"init_length?", "elem_shape?"});
}

// --- Access --------------------------------------------------------------------------------------------------------

list_access::list_access(std::string_view name) : is_single_element(name == "list_read" || name == "list_write") {}

int list_access::check_list_types(VELTDataType type) const {
  const std::string name(kind);
  if (!is_element_type(type)) {
    const char* const reason = is_single_element ? " only supports int32, bool, fp16, and fp32 inputs and outputs"
                                                 : " op only supports bool, int32, fp32, fp16";
    return reject(*this, unsupported, name + reason);
  }
  const Tensor* index_tensor = find_input(index_input_name());
  if (index_tensor && index_tensor->data_type != VELTDataTypeInt32)
    return reject(*this, unsupported, name + " only supports int32 " + index_input_name());
  return 0;
}

// Adds an operation to the serialized graph that reads or writes elements of a list. A list is a tensor whose first
// dimension is the length of the list. The inputs are the list, then the indices unless they are constants, then the
// written value. Constant indices are stored after the parameters.
template <class Params>
int list_access::emit_list_access(IR::gen::Builder& builder, const TensorMap& ir_tensors, uint32_t kernel,
                                  const Params& params) const {
  IR::gen::Operation call = make_kernel_call(*this, ir_tensors, kernel, {"output"}, {"ls"});
  for (const char* name : {index_input_name(), "value"})
    if (const Tensor* tensor = find_input(name)) call.inputs.push_back(ir_tensors.at(tensor));
  // With these flags, the output of a write may reuse the memory of the old list "ls", if no later operation reads
  // "ls". `in_use_by_size` excludes this if the lists have different sizes, as after an element was appended.
  const bool is_write = kernel == KERNEL_SCATTER;
  if (is_write)
    call.layout_flags = {{call.outputs[0], IR::in_use_after_operation}, {call.inputs[0], IR::in_use_by_size}};
  call.set_parameters(params);
  for (const std::byte byte : std::as_bytes(std::span(indices))) call.parameters.push_back(byte);
  builder.add_operation(std::move(call));
  return 0;
}

int list_read::validate() {
  const VELTDataType type = output("output")->data_type;
  if (input("ls")->data_type != type)
    return reject(*this, unsupported, std::string(kind) + " requires input type to match output type");
  return check_list_types(type);
}

int list_read::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  velt_graph_gather_params params{};
  params.kind = encode_gather_kind(index_form::slices, index_check::unspecified);
  params.list_form = 1;
  params.index_from_input = find_input(index_input_name()) != nullptr;
  params.scalar_indices = is_single_element;
  params.single_thread = has_single_thread_option(*this);
  params.batch_dims = static_cast<int32_t>(indices.size());
  return emit_list_access(builder, ir_tensors, KERNEL_GATHER, params);
}

int list_write::validate() {
  const VELTDataType type = output("output")->data_type;
  if (input("ls")->data_type != type || input("value")->data_type != type)
    return reject(*this, unsupported, std::string(kind) + " requires input and value type to match output type");
  return check_list_types(type);
}

TensorSet list_write::shape_input_names() const { return find_inputs(*this, {index_input_name()}); }

int list_write::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  velt_graph_scatter_params params{};
  params.kind_and_mode = encode_scatter_kind(index_form::slices, index_check::unspecified, VELTScatterModeUpdate);
  params.list_form = 1;
  params.is_list_write = is_single_element;
  params.index_from_input = find_input(index_input_name()) != nullptr;
  params.scalar_indices = is_single_element;
  params.count = static_cast<uint32_t>(indices.size());
  return emit_list_access(builder, ir_tensors, KERNEL_SCATTER, params);
}

// --- list_length ---------------------------------------------------------------------------------------------------

int list_length::validate() {
  if (output("output")->data_type == VELTDataTypeInt32) return 0;
  return reject(*this, unsupported, "list_length op only supports int32 type");
}

int list_length::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  builder.add_operation(make_kernel_call(*this, ir_tensors, KERNEL_MISC_LIST_LENGTH, {"output"}, {"ls"}));
  return 0;
}

}  // namespace velt::graph_compiler::op
