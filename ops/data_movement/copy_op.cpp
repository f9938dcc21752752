#include "ops/data_movement/copy_op.h"

#include "graph/compiler/subgraph.h"
#include "kernels/conversion/conversion.h"
#include "ops/data_movement/records.h"

#include <algorithm>
#include <cstring>

namespace velt::graph_compiler {

bool input_output_tensors_match(const Operation& op) {
  const Tensor *input = op.input("input"), *output = op.output("output");
  return input->data_type == output->data_type && input->shape == output->shape;
}

namespace {

bool is_floating(VELTDataType type) {
  return type == VELTDataTypeFloat16 || type == VELTDataTypeFloat32 || type == VELTDataTypeBFloat16;
}

}  // namespace

bool copy_constant_generate(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                            const GeneratorRecord*) {
  const ConstantDescriptor& input = inputs[0];
  const uint64_t to = tensor_storage_byte_size(output), from = tensor_storage_byte_size(input);
  if (output.data_type == input.data_type) {
    if (from) std::memcpy(output.data, input.data, std::min(to, from));
    return true;
  }
  const size_t to_size = element_bytes(output.data_type), from_size = element_bytes(input.data_type);
  return to_size && from_size && convert_elements(std::min(to / to_size, from / from_size), input.data_type, input.data,
                                                  output.data_type, output.data) == 0;
}

namespace op {

std::string copy::to_string() const {
  return output("output")->name() + " = copy(from=" + input("input")->name() + ")" +
         (dynamic_alias_only ? " DYNAMIC_ALIAS_ONLY" : "");
}

int copy::validate() {
  static constexpr VELTDataType types[] = {
      VELTDataTypeFloat16, VELTDataTypeBFloat16, VELTDataTypeFloat32, VELTDataTypeBoolean, VELTDataTypeUInt1,
      VELTDataTypeUInt2, VELTDataTypeUInt3, VELTDataTypeUInt4, VELTDataTypeInt4, VELTDataTypeUInt6, VELTDataTypeUInt8,
      VELTDataTypeInt8, VELTDataTypeUInt16, VELTDataTypeInt16, VELTDataTypeUInt32, VELTDataTypeInt32};
  const Tensor *from = input("input"), *to = output("output");
  const auto knows = [](VELTDataType type) { return std::find(std::begin(types), std::end(types), type) != std::end(types); };
  const bool packed = element_bytes(from->data_type) == 0 || element_bytes(to->data_type) == 0;
  const bool both_half = is_cast() && element_bits(from->data_type) == 16 && element_bits(to->data_type) == 16 &&
                         is_floating(from->data_type) && is_floating(to->data_type);
  if (!knows(from->data_type) || !knows(to->data_type) || both_half || (packed && is_cast()))
    return refuse(*this, unsupported, "copy from " + std::string(element_name(from->data_type)) + " to " +
                                          std::string(element_name(to->data_type)) + " is not supported"), -1;
  if (packed && !(from->is_contiguous() && to->is_contiguous()))
    return refuse(*this, unsupported, "copy on sub-byte types only supports contiguous memory layouts"), -1;
  return 0;
}

bool copy::can_constexpr_replace() const {
  return is_cast() || !storage_root(output("output"))->is_function_output;
}

std::map<Tensor*, std::unique_ptr<TensorConstant>, by_id> copy::constexpr_replace_op() const {
  Tensor* to = output("output");
  auto constant = std::make_unique<TensorConstant>(*to);
  constant->set_name("cast_literal(of:" + to->name() + ")");
  constant->set_generator(copy_constant_generate, {static_cast<const TensorConstant*>(input("input"))->source});
  owner->report_message(information, location, "Replaced op " + to_string() + " with constexpr result", qef_op_id);
  std::map<Tensor*, std::unique_ptr<TensorConstant>, by_id> result;
  result.emplace(to, std::move(constant));
  return result;
}

int copy::alias_kind() const {
  if (no_alias || is_cast()) return 0;
  return output("output")->has_dynamic_shape() ? 3 : 2;
}

// A view shaped like `tensor` over the memory of `target`; the two differ by dimensions of size 1 at most.
std::unique_ptr<TensorView> copy::make_alias_view(Tensor* tensor, Tensor* target) {
  auto view = TensorView::make_view_of(*tensor, target);
  if (view->rank() == target->rank()) {
    view->strides = target->strides;
    return view;
  }
  size_t next = 0;
  view->strides.assign(view->rank(), 0);
  for (size_t i = 0; i < view->rank(); ++i) {
    while (next < target->rank() && target->shape[next] != view->shape[i] && target->rank() > view->rank()) ++next;
    if (next < target->rank() && target->shape[next] == view->shape[i]) view->strides[i] = target->strides[next++];
  }
  for (size_t i = view->rank(); i-- > 0;)
    if (view->strides[i] == 0) view->strides[i] = i + 1 == view->rank() ? 1 : view->strides[i + 1] * view->shape[i + 1];
  return view;
}

void copy::commit_alias(Tensor*, Tensor*, TensorView*) {
  dynamic_alias_only = input("input")->has_dynamic_shape() || output("output")->has_dynamic_shape();
  if (!dynamic_alias_only) owner->drop_operation(this);
}

int copy::generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit) {
  const uint8_t single_thread = is_single_threaded(*this);
  const VELTDataType from = input("input")->data_type, to = output("output")->data_type;
  if (is_cast()) return emit(builder, *this, tensors, KERNEL_CAST_DYNAMIC, cast_dynamic_params{single_thread, {}, from, to},
                             {"output"}, {"input"});
  return emit(builder, *this, tensors, dynamic_alias_only ? KERNEL_COPY_ALIAS_DYNAMIC : KERNEL_COPY_DYNAMIC,
              copy_dynamic_params{single_thread, 0, 0, 0, to}, {"output"}, {"input"});
}

}  // namespace op
}  // namespace velt::graph_compiler
