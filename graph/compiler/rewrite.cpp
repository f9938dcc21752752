#include "graph/compiler/rewrite.h"

#include <algorithm>

namespace velt::graph_compiler {

Operation* find_sole_user(const Tensor* tensor, std::string_view kind) {
  const Subgraph* subgraph = tensor->owner;
  if (!subgraph || !subgraph->users_of(tensor).has_exactly(1) || !subgraph->is_private(tensor)) return nullptr;
  Operation* const user = subgraph->users_of(tensor).front();
  if (!kind.empty() && user->kind != kind) return nullptr;
  // An operation that overwrites a state is also a user of tensors that it doesn't read, but only has a control
  // dependency on. Such a user doesn't count.
  return user->reads(tensor) ? user : nullptr;
}

// Reads the first elements of a constant, as many as `values` has. Returns false if the data can't be computed.
template <class T> static bool read_elements(const TensorConstant& constant, std::span<T> values) {
  return constant.source->read_into(std::as_writable_bytes(values));
}

template <class T> static std::optional<float> read_first_element(const TensorConstant& constant) {
  T value;
  if (!read_elements(constant, std::span(&value, 1))) return std::nullopt;
  return to_float(value);
}

std::optional<float> read_scalar_constant(const Tensor* tensor) {
  const auto* constant = dynamic_cast<const TensorConstant*>(tensor);
  if (!constant || !constant->source || constant->num_elements() != 1) return std::nullopt;
  switch (constant->data_type) {
    case VELTDataTypeFloat32: return read_first_element<float>(*constant);
    case VELTDataTypeFloat16: return read_first_element<half>(*constant);
    case VELTDataTypeBFloat16: return read_first_element<bf16>(*constant);
    default: return std::nullopt;
  }
}

template <class T> static std::optional<std::vector<int64_t>> read_all_ints(const TensorConstant& constant) {
  std::vector<T> values(size_t(constant.num_elements()));
  if (!read_elements(constant, std::span(values))) return std::nullopt;
  return std::vector<int64_t>(values.begin(), values.end());
}

std::optional<std::vector<int64_t>> read_constant_ints(const Tensor* tensor) {
  constexpr int64_t max_element_count = 64;
  const auto* constant = dynamic_cast<const TensorConstant*>(tensor);
  if (!constant || !constant->source) return std::nullopt;
  if (!constant->is_contiguous() || constant->num_elements() > max_element_count) return std::nullopt;
  switch (constant->data_type) {
    case VELTDataTypeInt8: return read_all_ints<int8_t>(*constant);
    case VELTDataTypeInt16: return read_all_ints<int16_t>(*constant);
    case VELTDataTypeInt32: return read_all_ints<int32_t>(*constant);
    default: return std::nullopt;
  }
}

// Whether `destination` depends on `source`, directly or through operations in the subgraph of `source`.
bool has_path(const Tensor* source, const Tensor* destination) {
  const Subgraph* subgraph = source->owner;
  std::vector<const Tensor*> tensors_to_visit{source};
  arena_set<const Operation*> visited_operations;
  while (!tensors_to_visit.empty()) {
    const Tensor* tensor = tensors_to_visit.back();
    tensors_to_visit.pop_back();
    if (tensor == destination) return true;
    for (const Operation* user : subgraph->users_of(tensor)) {
      const bool is_first_visit = visited_operations.insert(user).second;
      if (!is_first_visit) continue;
      for (const auto& [name, output] : user->outputs()) tensors_to_visit.push_back(output);
    }
  }
  return false;
}

bool can_fold(const Operation& op) {
  for (const auto& [name, tensor] : op.inputs())
    if (!tensor->is_constant()) return false;
  for (const auto& [name, tensor] : op.outputs())
    if (tensor->is_view() || storage_root(tensor)->is_function_output) return false;
  return op.can_constexpr_replace();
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
  clone->is_function_input = false;
  clone->is_function_output = false;
  // The elements of a buffer or state may be interleaved or padded. Those of the new tensor are contiguous.
  if (prototype.is_buffer() || prototype.as_state()) clone->set_shape(clone->shape);
  if (!name.empty()) clone->set_name(std::move(name));
  if (type != no_data_type) clone->data_type = type;
  return subgraph.add_tensor(std::move(clone));
}

Tensor* add_scratch_tensor(Subgraph& subgraph, const std::string& name, int64_t bytes) {
  auto scratch = std::make_unique<Tensor>(name);
  scratch->data_type = untyped_bytes;
  scratch->set_shape({bytes});
  return subgraph.add_tensor(std::move(scratch));
}

}  // namespace velt::graph_compiler
