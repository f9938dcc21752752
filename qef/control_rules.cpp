#include "qef/control_rules.h"

#include "qef/parser.h"

#include <algorithm>

namespace QEF {
namespace {

using TypeSpan = std::span<const IRNamedValueType>;

const IRListValueType& get_list_type(const OperatorCall& call) { return *call.argument_type(0).TryAsListType(); }

// Returns the shape of a tensor that stacks `count` elements of a list: `count`, followed by the sizes of an element.
shape prepend_size(int64_t count, const IRTensorValueType& element) {
  shape sizes{count};
  for (int64_t n : element.GetDimensions()) sizes.add(n);
  return sizes;
}

int64_t get_index_count(const int_span& indices) {
  return indices.size() == 0 ? shape::unknown : static_cast<int64_t>(indices.size());
}

std::string check_list_value_shape(OperatorCall& call, size_t parameter, const shape& expected_shape) {
  const shape& value_shape = call.tensor_shape(parameter);
  if (std::ranges::equal(value_shape.sizes(), expected_shape.sizes(), shape_rules::are_compatible_sizes) ||
      call.has_unknown_rank())
    return {};
  return "value is " + call.argument_type(parameter).ToString() + ", the list holds " +
         get_list_type(call).GetElementType().ToString();
}

// Returns the common type of two values that alternative blocks return. Sizes that differ between `a` and `b` are
// unknown in the result. Returns null if the types are incompatible.
const IRValueType* find_common_type(const IRValueType& a, const IRValueType& b, Storage& storage) {
  if (is_assignable(a, b)) return &b;
  if (is_assignable(b, a)) return &a;
  const IRTensorValueType *tensor_a = a.TryAsTensorType(), *tensor_b = b.TryAsTensorType();
  if (!tensor_a || !tensor_b || tensor_a->GetDataType() != tensor_b->GetDataType() ||
      tensor_a->Rank() != tensor_b->Rank())
    return nullptr;
  shape sizes = tensor_a->GetShape();
  for (size_t i = 0; i < sizes.rank; ++i)
    if (sizes[i] != tensor_b->GetShape()[i]) sizes[i] = shape::unknown;
  return storage.make<IRTensorValueType>(tensor_a->GetDataType(), sizes);
}

std::string describe_mismatch(std::string_view name, const IRValueType& actual, const IRValueType& expected) {
  return std::string(name) + " is " + actual.ToString() + ", not " + expected.ToString();
}

bool is_single_boolean(const IRValueType& type) {
  const IRTensorValueType* tensor = type.TryAsTensorType();
  return tensor && tensor->GetDataType() == IRDataType::Bool &&
         std::ranges::all_of(tensor->GetDimensions(), [](int64_t n) { return n < 0 || n == 1; });
}

// Returns the type of the tensor that a buffer contains. If `type` is a tensor type, returns this type. Returns null
// for all other types.
const IRTensorValueType* get_stored_tensor_type(const IRValueType& type, Storage& storage) {
  const IRMemoryLayoutType* layout = type.TryCastAsMemoryLayoutType();
  if (!layout) return type.TryAsTensorType();
  if (const IRTensorBufferType* buffer = layout->TryAsTensorBufferType()) return &buffer->GetTensorType();
  const IRPixelBufferType& pixels = *layout->TryAsPixelBufferType();
  shape sizes;
  for (int64_t n : pixels.GetDimensions()) sizes.add(n);
  if (pixels.GetChannels() > 0) sizes.add(pixels.GetChannels());
  return storage.make<IRTensorValueType>(pixels.GetDataType(), sizes);
}

}  // namespace

// --- Lists

std::string infer_make_list(OperatorCall& call) {
  const IRListValueType* list = call.results[0].declared_type->TryAsListType();
  if (!list) return "the result is " + call.results[0].declared_type->ToString() + ", not a list";
  const OperatorCall::Arguments sizes = call.arguments(1);
  const std::span<const int64_t> declared = list->GetElementType().GetDimensions();
  if (declared.size() != sizes.size())
    return "elem_shape has " + std::to_string(sizes.size()) + " entries for elements of " +
           list->GetElementType().ToString();
  for (size_t i = 0; i < sizes.size(); ++i) {
    const IRValue* value = sizes[i].TryGetValue();
    const int64_t size = value ? value->GetScalar<int32_t>() : shape::unknown;
    if (declared[i] >= 0 && declared[i] != size)
      return "entry " + std::to_string(i) + " of elem_shape is " +
             (value ? std::to_string(size) : "known only at run time") + ", the elements are " +
             list->GetElementType().ToString();
  }
  call.results[0].type = list;
  return {};
}

std::string infer_list_read(OperatorCall& call) {
  call.results[0].type = &get_list_type(call).GetElementType();
  return {};
}

std::string infer_list_gather(OperatorCall& call) {
  const IRTensorValueType& element = get_list_type(call).GetElementType();
  const int64_t count = get_index_count(call.int_list(1));
  call.results[0].type = call.storage().make<IRTensorValueType>(element.GetDataType(), prepend_size(count, element));
  return {};
}

std::string infer_list_write(OperatorCall& call) {
  call.results[0].type = &call.argument_type(0);
  return check_list_value_shape(call, 2, get_list_type(call).GetElementType().GetShape());
}

std::string infer_list_scatter(OperatorCall& call) {
  call.results[0].type = &call.argument_type(0);
  const int64_t count = get_index_count(call.int_list(1));
  return check_list_value_shape(call, 2, prepend_size(count, get_list_type(call).GetElementType()));
}

std::string infer_scalar(OperatorCall& call) {
  call.result_shapes[0] = {};
  return {};
}

// --- Blocks and calls

std::string infer_cond(OperatorCall& call) {
  const auto branches = call.blocks();
  if (branches.size() != 2) return "two blocks are needed, one for true and one for false";
  const TypeSpan true_outputs = branches[0]->GetOutputs(), false_outputs = branches[1]->GetOutputs();
  if (!branches[0]->GetInputs().empty() || !branches[1]->GetInputs().empty()) return "its blocks take no inputs";
  if (true_outputs.size() != call.results.size() || false_outputs.size() != call.results.size())
    return "there are " + std::to_string(call.results.size()) + " results, the blocks return " +
           std::to_string(true_outputs.size()) + " and " + std::to_string(false_outputs.size());
  for (size_t i = 0; i < call.results.size(); ++i) {
    call.results[i].type = find_common_type(true_outputs[i].GetType(), false_outputs[i].GetType(), call.storage());
    if (!call.results[i].type)
      return "the blocks return " + true_outputs[i].GetType().ToString() + " and " +
             false_outputs[i].GetType().ToString();
  }
  return {};
}

std::string infer_while_loop(OperatorCall& call) {
  const auto blocks = call.blocks();
  if (blocks.size() != 2) return "two blocks are needed, the condition and the body";
  const TypeSpan variables = blocks[1]->GetInputs(), condition_inputs = blocks[0]->GetInputs();
  const TypeSpan next_values = blocks[1]->GetOutputs(), condition_outputs = blocks[0]->GetOutputs();
  const OperatorCall::Arguments initial_values = call.arguments(0);
  if (variables.size() != initial_values.size() || condition_inputs.size() != initial_values.size() ||
      next_values.size() != initial_values.size() || call.results.size() != initial_values.size())
    return "loop_vars, the inputs of both blocks, what the body returns and the results must be equally many";
  if (condition_outputs.size() != 1 || !is_single_boolean(condition_outputs[0].GetType()))
    return "the condition must return one bool";
  for (size_t i = 0; i < initial_values.size(); ++i) {
    const IRValueType& type = variables[i].GetType();
    if (condition_inputs[i].GetType().ToString() != type.ToString())
      return describe_mismatch(condition_inputs[i].GetName(), condition_inputs[i].GetType(), type);
    if (!is_assignable(initial_values[i].GetType(), type))
      return describe_mismatch("loop_vars " + std::to_string(i), initial_values[i].GetType(), type);
    if (!is_assignable(next_values[i].GetType(), type))
      return describe_mismatch(next_values[i].GetName(), next_values[i].GetType(), type);
    call.results[i].type = &type;
  }
  return {};
}

std::string infer_call(OperatorCall& call) {
  for (OperatorCall::InferredResult& result : call.results) result.type = result.declared_type;
  return {};
}

// --- States and buffers

std::string infer_read_state(OperatorCall& call) {
  call.results[0].type =
      get_stored_tensor_type(call.argument_type(0).TryCastAsStateType()->GetWrappedType(), call.storage());
  return {};
}

std::string infer_write_state(OperatorCall& call) {
  const IRTensorValueType& stored_type =
      *get_stored_tensor_type(call.argument_type(0).TryCastAsStateType()->GetWrappedType(), call.storage());
  return is_assignable(call.argument_type(1), stored_type)
             ? std::string()
             : describe_mismatch("data", call.argument_type(1), stored_type);
}

std::string infer_buffer_to_tensor(OperatorCall& call) {
  call.results[0].type = get_stored_tensor_type(call.argument_type(0), call.storage());
  return {};
}

std::string infer_tensor_to_buffer(OperatorCall& call) {
  const IRValueType& declared = *call.results[0].declared_type;
  const IRTensorValueType& input = call.argument_type(0).AsTensorType();
  const IRTensorValueType* stored_type =
      declared.TryCastAsMemoryLayoutType() ? get_stored_tensor_type(declared, call.storage()) : nullptr;
  if (!stored_type) return "the result is " + declared.ToString() + ", not a buffer";
  if (!is_assignable(IRTensorValueType(stored_type->GetDataType(), input.GetShape()), *stored_type))
    return describe_mismatch("input", input, *stored_type);
  if (call.has_argument(1) && call.int_list(1).size() != input.Rank()) return "strides needs one entry per dimension";
  call.results[0].type = &declared;
  return {};
}

}  // namespace QEF
