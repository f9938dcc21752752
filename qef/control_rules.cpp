#include "qef/control_rules.h"

#include "qef/parser.h"

#include <algorithm>

namespace QEF {
namespace {

using TypeSpan = std::span<const IRNamedValueType>;

const IRListValueType& list_type(const OperatorCall& call) { return *call.type(0).TryAsListType(); }

// The shape of elements of a list, behind one more size.
shape with_count(int64_t count, const IRTensorValueType& element) {
  shape sizes{count};
  for (int64_t n : element.GetDimensions()) sizes.add(n);
  return sizes;
}

int64_t count_of_list(const ints& indices) {
  return indices.size() == 0 ? shape::unknown : static_cast<int64_t>(indices.size());
}

std::string check_value(OperatorCall& call, size_t parameter, const shape& wanted) {
  const shape& value = call.tensor(parameter);
  if (std::ranges::equal(value.sizes(), wanted.sizes(), shape_rules::may_equal) || call.any_rank()) return {};
  return "value is " + call.type(parameter).ToString() + ", the list holds " +
         list_type(call).GetElementType().ToString();
}

// The type that two values share: sizes that differ are unknown. Null when they have none in common.
const IRValueType* shared_type(const IRValueType& a, const IRValueType& b, Storage& storage) {
  if (fits(a, b)) return &b;
  if (fits(b, a)) return &a;
  const IRTensorValueType *x = a.TryAsTensorType(), *y = b.TryAsTensorType();
  if (!x || !y || x->GetDataType() != y->GetDataType() || x->Rank() != y->Rank()) return nullptr;
  shape sizes = x->GetShape();
  for (size_t i = 0; i < sizes.rank; ++i)
    if (sizes[i] != y->GetShape()[i]) sizes[i] = shape::unknown;
  return storage.make<IRTensorValueType>(x->GetDataType(), sizes);
}

std::string mismatch(std::string_view name, const IRValueType& found, const IRValueType& wanted) {
  return std::string(name) + " is " + found.ToString() + ", not " + wanted.ToString();
}

bool is_truth_value(const IRValueType& type) {
  const IRTensorValueType* tensor = type.TryAsTensorType();
  return tensor && tensor->GetDataType() == IRDataType::Bool &&
         std::ranges::all_of(tensor->GetDimensions(), [](int64_t n) { return n < 0 || n == 1; });
}

// What a state or a buffer holds, as a plain tensor. Null when nothing is known about it.
const IRTensorValueType* tensor_inside(const IRValueType& type, Storage& storage) {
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
  const IRListValueType* list = call.results[0].declared->TryAsListType();
  if (!list) return "the result is " + call.results[0].declared->ToString() + ", not a list";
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
  call.results[0].type = &list_type(call).GetElementType();
  return {};
}

std::string infer_list_gather(OperatorCall& call) {
  const IRTensorValueType& element = list_type(call).GetElementType();
  const int64_t count = count_of_list(call.list(1));
  call.results[0].type = call.storage().make<IRTensorValueType>(element.GetDataType(), with_count(count, element));
  return {};
}

std::string infer_list_write(OperatorCall& call) {
  call.results[0].type = &call.type(0);
  return check_value(call, 2, list_type(call).GetElementType().GetShape());
}

std::string infer_list_scatter(OperatorCall& call) {
  call.results[0].type = &call.type(0);
  const int64_t count = count_of_list(call.list(1));
  return check_value(call, 2, with_count(count, list_type(call).GetElementType()));
}

std::string infer_scalar(OperatorCall& call) {
  call.sizes[0] = {};
  return {};
}

// --- Blocks and calls

std::string infer_cond(OperatorCall& call) {
  const auto blocks = call.blocks();
  if (blocks.size() != 2) return "two blocks are needed, one for true and one for false";
  const TypeSpan if_true = blocks[0]->GetOutputs(), if_false = blocks[1]->GetOutputs();
  if (!blocks[0]->GetInputs().empty() || !blocks[1]->GetInputs().empty()) return "its blocks take no inputs";
  if (if_true.size() != call.results.size() || if_false.size() != call.results.size())
    return "there are " + std::to_string(call.results.size()) + " results, the blocks return " +
           std::to_string(if_true.size()) + " and " + std::to_string(if_false.size());
  for (size_t i = 0; i < call.results.size(); ++i) {
    call.results[i].type = shared_type(if_true[i].GetType(), if_false[i].GetType(), call.storage());
    if (!call.results[i].type)
      return "the blocks return " + if_true[i].GetType().ToString() + " and " + if_false[i].GetType().ToString();
  }
  return {};
}

std::string infer_while_loop(OperatorCall& call) {
  const auto blocks = call.blocks();
  if (blocks.size() != 2) return "two blocks are needed, the condition and the body";
  const TypeSpan variables = blocks[1]->GetInputs(), tested = blocks[0]->GetInputs();
  const TypeSpan next = blocks[1]->GetOutputs(), condition = blocks[0]->GetOutputs();
  const OperatorCall::Arguments first = call.arguments(0);
  if (variables.size() != first.size() || tested.size() != first.size() || next.size() != first.size() ||
      call.results.size() != first.size())
    return "loop_vars, the inputs of both blocks, what the body returns and the results must be equally many";
  if (condition.size() != 1 || !is_truth_value(condition[0].GetType())) return "the condition must return one bool";
  for (size_t i = 0; i < first.size(); ++i) {
    const IRValueType& type = variables[i].GetType();
    if (tested[i].GetType().ToString() != type.ToString())
      return mismatch(tested[i].GetName(), tested[i].GetType(), type);
    if (!fits(first[i].GetType(), type)) return mismatch("loop_vars " + std::to_string(i), first[i].GetType(), type);
    if (!fits(next[i].GetType(), type)) return mismatch(next[i].GetName(), next[i].GetType(), type);
    call.results[i].type = &type;
  }
  return {};
}

std::string infer_call(OperatorCall& call) {
  for (OperatorCall::Result& result : call.results) result.type = result.declared;
  return {};
}

// --- States and buffers

std::string infer_read_state(OperatorCall& call) {
  call.results[0].type = tensor_inside(call.type(0).TryCastAsStateType()->GetWrappedType(), call.storage());
  return {};
}

std::string infer_write_state(OperatorCall& call) {
  const IRTensorValueType& held = *tensor_inside(call.type(0).TryCastAsStateType()->GetWrappedType(), call.storage());
  return fits(call.type(1), held) ? std::string() : mismatch("data", call.type(1), held);
}

std::string infer_buffer_to_tensor(OperatorCall& call) {
  call.results[0].type = tensor_inside(call.type(0), call.storage());
  return {};
}

std::string infer_tensor_to_buffer(OperatorCall& call) {
  const IRValueType& declared = *call.results[0].declared;
  const IRTensorValueType& input = call.type(0).AsTensorType();
  const IRTensorValueType* held =
      declared.TryCastAsMemoryLayoutType() ? tensor_inside(declared, call.storage()) : nullptr;
  if (!held) return "the result is " + declared.ToString() + ", not a buffer";
  if (!fits(IRTensorValueType(held->GetDataType(), input.GetShape()), *held)) return mismatch("input", input, *held);
  if (call.given(1) && call.list(1).size() != input.Rank()) return "strides needs one entry per dimension";
  call.results[0].type = &declared;
  return {};
}

}  // namespace QEF
