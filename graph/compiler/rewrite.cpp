#include "graph/compiler/rewrite.h"

#include <algorithm>

namespace velt::graph_compiler {

Operation* sole_user(const Tensor* tensor, std::string_view kind) {
  const Subgraph* block = tensor->owner;
  if (!block || !block->users_of(tensor).has(1) || !block->keeps_to_itself(tensor)) return nullptr;
  Operation* const user = block->users_of(tensor).front();
  // The write of a state is among them when it only waits for the tensor.
  return (kind.empty() || user->kind == kind) && user->reads(tensor) ? user : nullptr;
}

std::optional<float> scalar_constant(const Tensor* tensor) {
  const auto* constant = dynamic_cast<const TensorConstant*>(tensor);
  if (!constant || !constant->source || constant->num_elements() != 1) return {};
  const auto read = [&]<class T>(T value) -> std::optional<float> {
    if (!constant->source->read_into(std::as_writable_bytes(std::span(&value, 1)))) return {};
    return to_float(value);
  };
  switch (constant->data_type) {
    case VELTDataTypeFloat32: return read(float{});
    case VELTDataTypeFloat16: return read(half{});
    case VELTDataTypeBFloat16: return read(bf16{});
    default: return {};
  }
}

std::optional<std::vector<int64_t>> constant_ints(const Tensor* tensor) {
  const auto* constant = dynamic_cast<const TensorConstant*>(tensor);
  if (!constant || !constant->source || !constant->is_contiguous() || constant->num_elements() > 64) return {};
  const auto read = [&]<class T>(T) -> std::optional<std::vector<int64_t>> {
    std::vector<T> values(size_t(constant->num_elements()));
    if (!constant->source->read_into(std::as_writable_bytes(std::span(values)))) return {};
    return std::vector<int64_t>(values.begin(), values.end());
  };
  switch (constant->data_type) {
    case VELTDataTypeInt8: return read(int8_t{});
    case VELTDataTypeInt16: return read(int16_t{});
    case VELTDataTypeInt32: return read(int32_t{});
    default: return {};
  }
}

bool reachable(const Tensor* from, const Tensor* to) {
  const Subgraph* block = from->owner;
  std::vector<const Tensor*> open{from};
  arena_set<const Operation*> passed;
  while (!open.empty()) {
    const Tensor* tensor = open.back();
    open.pop_back();
    if (tensor == to) return true;
    for (const Operation* user : block->users_of(tensor))
      if (passed.insert(user).second)
        for (const auto& [name, output] : user->outputs()) open.push_back(output);
  }
  return false;
}

bool can_fold(const Operation& op) {
  const auto constant = [](const auto& entry) { return entry.second->is_constant(); };
  const auto replaceable = [](const auto& entry) {
    return !entry.second->is_view() && !storage_root(entry.second)->is_function_output;
  };
  return std::all_of(op.inputs().begin(), op.inputs().end(), constant) &&
         std::all_of(op.outputs().begin(), op.outputs().end(), replaceable) && op.can_constexpr_replace();
}

Operation* replace(std::unique_ptr<Operation> op, std::string_view output_name, Tensor* output) {
  Subgraph& block = *output->owner;
  block.drop_operation(block.sole_producer_of(output));
  op->set_output(output_name, output);
  return block.add_operation(std::move(op));
}

std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> replaced_by(const Operation& op,
                                                                      std::unique_ptr<TensorConstant> constant) {
  op.owner->report_message(information, op.location, "Replaced op " + op.to_string() + " with constexpr result",
                           op.qef_op_id);
  std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> replacement;
  replacement.emplace(op.output("output"), std::move(constant));
  return replacement;
}

std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> replaced_by(const Operation& op, const std::string& name,
                                                                      GenerateFunction generate,
                                                                      std::initializer_list<std::string_view> inputs,
                                                                      std::shared_ptr<const GeneratorRecord> record) {
  auto constant = std::make_unique<TensorConstant>(*op.output("output"));
  constant->set_name(name);
  std::vector<ConstantSource::pointer> sources;
  for (const std::string_view input : inputs)
    if (const Tensor* tensor = op.find_input(input))
      sources.push_back(static_cast<const TensorConstant*>(tensor)->source);
  constant->set_generator(generate, std::move(sources), std::move(record));
  return replaced_by(op, std::move(constant));
}

Tensor* add_clone(Subgraph& subgraph, const Tensor& like, std::string name, VELTDataType type) {
  std::unique_ptr<Tensor> clone = like.plain_copy();
  clone->is_function_input = clone->is_function_output = false;
  if (like.is_buffer() || like.as_mutable()) clone->set_shape(clone->shape);     // their strides may lead over groups
  if (!name.empty()) clone->set_name(std::move(name));
  if (type) clone->data_type = type;
  return subgraph.add_tensor(std::move(clone));
}

Tensor* add_scratch(Subgraph& subgraph, const std::string& name, int64_t bytes) {
  auto scratch = std::make_unique<Tensor>(name);
  scratch->data_type = 1;
  scratch->set_shape({bytes});
  return subgraph.add_tensor(std::move(scratch));
}

}  // namespace velt::graph_compiler
