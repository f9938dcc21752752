#include "graph/compiler/rewrite.h"

#include <algorithm>

namespace velt::graph_compiler {

Operation* find_sole_user(const Tensor* tensor, std::string_view kind) {
  const Subgraph* subgraph = tensor->owner;
  if (!subgraph || !subgraph->users_of(tensor).has_exactly(1) || !subgraph->is_private(tensor)) return nullptr;
  Operation* const user = subgraph->users_of(tensor).front();
  // An operation that overwrites a state is also a user of tensors that it doesn't read, but only has a control
  // dependency on. Such a user doesn't count.
  return (kind.empty() || user->kind == kind) && user->reads(tensor) ? user : nullptr;
}

std::optional<float> read_scalar_constant(const Tensor* tensor) {
  const auto* constant = dynamic_cast<const TensorConstant*>(tensor);
  if (!constant || !constant->source || constant->num_elements() != 1) return {};
  const auto read_element = [&]<class T>(T value) -> std::optional<float> {
    if (!constant->source->read_into(std::as_writable_bytes(std::span(&value, 1)))) return {};
    return to_float(value);
  };
  switch (constant->data_type) {
    case VELTDataTypeFloat32: return read_element(float{});
    case VELTDataTypeFloat16: return read_element(half{});
    case VELTDataTypeBFloat16: return read_element(bf16{});
    default: return {};
  }
}

std::optional<std::vector<int64_t>> read_constant_ints(const Tensor* tensor) {
  const auto* constant = dynamic_cast<const TensorConstant*>(tensor);
  if (!constant || !constant->source || !constant->is_contiguous() || constant->num_elements() > 64) return {};
  const auto read_elements = [&]<class T>(T) -> std::optional<std::vector<int64_t>> {
    std::vector<T> values(size_t(constant->num_elements()));
    if (!constant->source->read_into(std::as_writable_bytes(std::span(values)))) return {};
    return std::vector<int64_t>(values.begin(), values.end());
  };
  switch (constant->data_type) {
    case VELTDataTypeInt8: return read_elements(int8_t{});
    case VELTDataTypeInt16: return read_elements(int16_t{});
    case VELTDataTypeInt32: return read_elements(int32_t{});
    default: return {};
  }
}

bool has_path(const Tensor* source, const Tensor* destination) {
  const Subgraph* subgraph = source->owner;
  std::vector<const Tensor*> worklist{source};
  arena_set<const Operation*> visited;
  while (!worklist.empty()) {
    const Tensor* tensor = worklist.back();
    worklist.pop_back();
    if (tensor == destination) return true;
    for (const Operation* user : subgraph->users_of(tensor))
      if (visited.insert(user).second)
        for (const auto& [name, output] : user->outputs()) worklist.push_back(output);
  }
  return false;
}

bool can_fold(const Operation& op) {
  const auto is_constant_tensor = [](const auto& entry) { return entry.second->is_constant(); };
  const auto is_replaceable = [](const auto& entry) {
    return !entry.second->is_view() && !storage_root(entry.second)->is_function_output;
  };
  return std::all_of(op.inputs().begin(), op.inputs().end(), is_constant_tensor) &&
         std::all_of(op.outputs().begin(), op.outputs().end(), is_replaceable) && op.can_constexpr_replace();
}

Operation* replace_producer(std::unique_ptr<Operation> op, std::string_view output_name, Tensor* output) {
  Subgraph& subgraph = *output->owner;
  subgraph.discard_operation(subgraph.find_sole_producer(output));
  op->set_output(output_name, output);
  return subgraph.add_operation(std::move(op));
}

std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> fold_to_constant(const Operation& op,
                                                                           std::unique_ptr<TensorConstant> constant) {
  op.owner->report_message(information, op.location, "Replaced op " + op.to_string() + " with constexpr result",
                           op.qef_op_id);
  std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> replacement;
  replacement.emplace(op.output("output"), std::move(constant));
  return replacement;
}

std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> fold_to_constant(
    const Operation& op, const std::string& name, GenerateDataFunction generate_data,
    std::initializer_list<std::string_view> inputs, std::shared_ptr<const GeneratorParams> params) {
  auto constant = std::make_unique<TensorConstant>(*op.output("output"));
  constant->set_name(name);
  std::vector<ConstantSource::pointer> sources;
  for (const std::string_view input : inputs)
    if (const Tensor* tensor = op.find_input(input))
      sources.push_back(static_cast<const TensorConstant*>(tensor)->source);
  constant->set_generator(generate_data, std::move(sources), std::move(params));
  return fold_to_constant(op, std::move(constant));
}

Tensor* add_tensor_like(Subgraph& subgraph, const Tensor& prototype, std::string name, VELTDataType type) {
  std::unique_ptr<Tensor> clone = prototype.copy_as_plain_tensor();
  clone->is_function_input = clone->is_function_output = false;
  // The elements of a buffer or state may be interleaved or padded. Those of the new tensor are contiguous.
  if (prototype.is_buffer() || prototype.as_mutable()) clone->set_shape(clone->shape);
  if (!name.empty()) clone->set_name(std::move(name));
  if (type) clone->data_type = type;
  return subgraph.add_tensor(std::move(clone));
}

Tensor* add_scratch_tensor(Subgraph& subgraph, const std::string& name, int64_t bytes) {
  auto scratch = std::make_unique<Tensor>(name);
  scratch->data_type = 1;
  scratch->set_shape({bytes});
  return subgraph.add_tensor(std::move(scratch));
}

}  // namespace velt::graph_compiler
