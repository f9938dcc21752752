#include "qef/control_rules.h"

#include "qef/parser.h"

#include <algorithm>

namespace QEF {
namespace {

using TypeSpan = std::span<const IRNamedValueType>;

// The parameters of the operators on lists, in the order of the operator table. The index is a list of indices in
// `list_gather` and `list_scatter`.
constexpr size_t list_parameter = 0, index_parameter = 1, value_parameter = 2;

const IRListValueType& get_list_type(const OperatorCall& call) {
  return *call.argument_type(list_parameter).TryAsListType();
}

// Returns the shape of a tensor that stacks elements of a list: the number of indices, followed by the sizes of an
// element.
shape infer_stacked_shape(OperatorCall& call) {
  const int_span indices = call.int_list(index_parameter);
  const bool is_count_known = indices.size() > 0;
  shape stacked{is_count_known ? static_cast<int64_t>(indices.size()) : shape::unknown};
  shape_rules::append_sizes(stacked, get_list_type(call).GetElementType().GetDimensions());
  return stacked;
}

std::string check_list_value_shape(OperatorCall& call, const shape& expected_shape) {
  const bool is_valid = shape_rules::are_compatible_shapes(call.tensor_shape(value_parameter), expected_shape);
  if (is_valid || call.has_unknown_rank()) return {};
  return "value is " + call.argument_type(value_parameter).ToString() + ", the list holds " +
         get_list_type(call).GetElementType().ToString();
}

// Returns the common type of two values that alternative blocks return. Sizes that differ between `a` and `b` are
// unknown in the result. Returns null if the types are incompatible.
const IRValueType* find_common_type(const IRValueType& a, const IRValueType& b, Storage& storage) {
  if (is_assignable(a, b)) return &b;
  if (is_assignable(b, a)) return &a;
  const IRTensorValueType* tensor_a = a.TryAsTensorType();
  const IRTensorValueType* tensor_b = b.TryAsTensorType();
  if (!tensor_a || !tensor_b) return nullptr;
  if (tensor_a->GetDataType() != tensor_b->GetDataType() || tensor_a->Rank() != tensor_b->Rank()) return nullptr;
  const shape common_shape = shape_rules::find_common_shape(tensor_a->GetShape(), tensor_b->GetShape());
  return storage.make<IRTensorValueType>(tensor_a->GetDataType(), common_shape);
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
  const bool has_channel_dimension = pixels.GetChannels() > 0;
  shape sizes;
  shape_rules::append_sizes(sizes, pixels.GetDimensions());
  if (has_channel_dimension) sizes.add(pixels.GetChannels());
  return storage.make<IRTensorValueType>(pixels.GetDataType(), sizes);
}

}  // namespace

// --- Lists

// Checks the operator `make_list`, which creates a list of tensors. The program must declare the type of the list. The
// argument `elem_shape` has one value for each dimension of an element. Where the declared element has a fixed size,
// this value must be a constant with the same size. Returns an error text, or an empty text on success.
std::string infer_make_list(OperatorCall& call) {
  constexpr size_t elem_shape = 1;
  const IRValueType& declared_type = *call.results[0].declared_type;
  const IRListValueType* list = declared_type.TryAsListType();
  if (!list) return "the result is " + declared_type.ToString() + ", not a list";
  const IRTensorValueType& element = list->GetElementType();
  const std::span<const int64_t> declared_sizes = element.GetDimensions();
  const OperatorCall::Arguments sizes = call.arguments(elem_shape);
  if (declared_sizes.size() != sizes.size())
    return "elem_shape has " + std::to_string(sizes.size()) + " entries for elements of " + element.ToString();
  for (size_t i = 0; i < sizes.size(); ++i) {
    if (declared_sizes[i] < 0) continue;
    const auto describe_error = [&](const std::string& size) {
      return "entry " + std::to_string(i) + " of elem_shape is " + size + ", the elements are " + element.ToString();
    };
    const IRValue* value = sizes[i].TryGetValue();
    if (!value) return describe_error("known only at run time");
    const int32_t size = value->GetScalar<int32_t>();
    if (size != declared_sizes[i]) return describe_error(std::to_string(size));
  }
  call.results[0].type = list;
  return {};
}

std::string infer_list_read(OperatorCall& call) {
  call.results[0].type = &get_list_type(call).GetElementType();
  return {};
}

std::string infer_list_gather(OperatorCall& call) {
  const IRDataType data_type = get_list_type(call).GetElementType().GetDataType();
  call.results[0].type = call.storage().make<IRTensorValueType>(data_type, infer_stacked_shape(call));
  return {};
}

std::string infer_list_write(OperatorCall& call) {
  call.results[0].type = &call.argument_type(list_parameter);
  return check_list_value_shape(call, get_list_type(call).GetElementType().GetShape());
}

std::string infer_list_scatter(OperatorCall& call) {
  call.results[0].type = &call.argument_type(list_parameter);
  return check_list_value_shape(call, infer_stacked_shape(call));
}

std::string infer_scalar(OperatorCall& call) {
  call.result_shapes[0] = {};
  return {};
}

// --- Blocks and calls

// Infers the results of `cond`, which executes one of two blocks of operations. Both blocks must return as many values
// as the operation has results. The type of a result covers the values of both blocks: sizes that differ between them
// are unknown. Returns an error text, or an empty text on success.
std::string infer_cond(OperatorCall& call) {
  const auto blocks = call.blocks();
  if (blocks.size() != 2) return "two blocks are needed, one for true and one for false";
  const IRBlock &true_block = *blocks[0], &false_block = *blocks[1];
  if (!true_block.GetInputs().empty() || !false_block.GetInputs().empty()) return "its blocks take no inputs";
  const TypeSpan true_outputs = true_block.GetOutputs();
  const TypeSpan false_outputs = false_block.GetOutputs();
  const size_t result_count = call.results.size();
  if (true_outputs.size() != result_count || false_outputs.size() != result_count)
    return "there are " + std::to_string(result_count) + " results, the blocks return " +
           std::to_string(true_outputs.size()) + " and " + std::to_string(false_outputs.size());
  for (size_t i = 0; i < result_count; ++i) {
    const IRValueType& true_type = true_outputs[i].GetType();
    const IRValueType& false_type = false_outputs[i].GetType();
    call.results[i].type = find_common_type(true_type, false_type, call.storage());
    if (!call.results[i].type)
      return "the blocks return " + true_type.ToString() + " and " + false_type.ToString();
  }
  return {};
}

// Infers the results of `while_loop`. The loop variables begin with the values `loop_vars`. As long as the first block,
// the condition, returns true for them, the second block, the body, returns their next values. The results are the last
// values. So all these lists must have the same length and matching types. Returns an error text, or an empty text on
// success.
std::string infer_while_loop(OperatorCall& call) {
  constexpr size_t loop_vars = 0;
  const auto blocks = call.blocks();
  if (blocks.size() != 2) return "two blocks are needed, the condition and the body";
  const IRBlock &condition = *blocks[0], &body = *blocks[1];
  const OperatorCall::Arguments initial_values = call.arguments(loop_vars);
  const TypeSpan variables = body.GetInputs();
  const TypeSpan next_values = body.GetOutputs();
  const TypeSpan condition_inputs = condition.GetInputs();
  const TypeSpan condition_outputs = condition.GetOutputs();
  for (size_t count : {variables.size(), condition_inputs.size(), next_values.size(), call.results.size()})
    if (count != initial_values.size())
      return "loop_vars, the inputs of both blocks, what the body returns and the results must be equally many";
  if (condition_outputs.size() != 1 || !is_single_boolean(condition_outputs[0].GetType()))
    return "the condition must return one bool";

  // The inputs of the body determine the types of all other values.
  for (size_t i = 0; i < variables.size(); ++i) {
    const IRValueType& type = variables[i].GetType();
    // The condition gets the same variable as the body, so its type must be equal.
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

// Returns the type of the tensor in the state that is the first argument.
static const IRTensorValueType& get_state_tensor_type(OperatorCall& call) {
  const IRStateValueType& state = *call.argument_type(0).TryCastAsStateType();
  return *get_stored_tensor_type(state.GetWrappedType(), call.storage());
}

std::string infer_read_state(OperatorCall& call) {
  call.results[0].type = &get_state_tensor_type(call);
  return {};
}

std::string infer_write_state(OperatorCall& call) {
  const IRTensorValueType& state_type = get_state_tensor_type(call);
  const IRValueType& data_type = call.argument_type(1);
  if (!is_assignable(data_type, state_type)) return describe_mismatch("data", data_type, state_type);
  return {};
}

std::string infer_buffer_to_tensor(OperatorCall& call) {
  call.results[0].type = get_stored_tensor_type(call.argument_type(0), call.storage());
  return {};
}

// Checks the operator `tensor_to_buffer`, which stores a tensor in a buffer with a memory layout of its own. The
// program must declare the buffer's type as that of the result. Its shape must accept the input, and the list
// `strides`, if it isn't omitted, needs one entry for each dimension. Returns an error text, or an empty text on
// success.
std::string infer_tensor_to_buffer(OperatorCall& call) {
  constexpr size_t input_parameter = 0, strides_parameter = 1;
  const IRValueType& declared_type = *call.results[0].declared_type;
  const bool is_buffer = declared_type.TryCastAsMemoryLayoutType() != nullptr;
  if (!is_buffer) return "the result is " + declared_type.ToString() + ", not a buffer";
  const IRTensorValueType& stored_type = *get_stored_tensor_type(declared_type, call.storage());
  const IRTensorValueType& input = call.argument_type(input_parameter).AsTensorType();
  // Only the shapes are compared, not the data types.
  const IRTensorValueType expected_type(stored_type.GetDataType(), input.GetShape());
  if (!is_assignable(expected_type, stored_type)) return describe_mismatch("input", input, stored_type);
  if (call.has_argument(strides_parameter) && call.int_list(strides_parameter).size() != input.Rank())
    return "strides needs one entry per dimension";
  call.results[0].type = &declared_type;
  return {};
}

}  // namespace QEF
