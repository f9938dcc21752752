// Queries and small changes of the intermediate representation, for rewrites and passes.
#pragma once

#include "graph/compiler/subgraph.h"

#include <algorithm>
#include <optional>
#include <span>

namespace velt::graph_compiler {

// Returns the only operation that reads the tensor, through a single binding and in the same subgraph. Returns null if
// there is none, if it isn't of this kind (empty: any kind), or if the tensor is also used outside, as an output.
Operation* sole_user(const Tensor* tensor, std::string_view kind = {});

// Returns the value of a constant with one element of fp32, fp16 or bf16.
std::optional<float> scalar_constant(const Tensor* tensor);

// Returns the elements of a contiguous constant with up to 64 elements of int8, int16 or int32.
std::optional<std::vector<int64_t>> constant_ints(const Tensor* tensor);

// Returns the number of dynamic sizes.
inline ptrdiff_t count_dynamic_sizes(std::span<const int64_t> sizes) {
  return std::ranges::count_if(sizes, [](int64_t size) { return size < 0; });
}

// Whether `destination` is computed from `source`, in the subgraph of `source`.
bool has_path(const Tensor* source, const Tensor* destination);

// Whether the operation can be replaced by constants: all inputs are constant, and the class supports it.
bool can_fold(const Operation& op);

// Adds `op` as the producer of `output`, and removes the old producer, whose other outputs must be unused.
Operation* replace_producer(std::unique_ptr<Operation> op, std::string_view output_name, Tensor* output);

// Creates an operation that the model doesn't contain. `location` is the position in the model of the operation that it
// was created for.
template <std::derived_from<Operation> Op, class... Arguments>
std::unique_ptr<Op> make_internal_op(std::string_view kind, const small_string& location = {},
                                     Arguments&&... arguments) {
  auto op = std::make_unique<Op>(std::forward<Arguments>(arguments)...);
  op->kind = kind, op->type = "internal." + std::string(kind), op->location = location;
  return op;
}

// Returns the result of `constexpr_replace_op` if `constant` replaces the output "output", and reports the replacement.
std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> fold_to_constant(const Operation& op,
                                                                           std::unique_ptr<TensorConstant> constant);
// Does the same with a constant that is generated from constant inputs when it is written. Inputs that the operation
// doesn't have are skipped.
std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> fold_to_constant(
    const Operation& op, const std::string& name, GenerateFunction generate, std::initializer_list<std::string_view> inputs,
    std::shared_ptr<const GeneratorRecord> record = nullptr);

// Adds an intermediate tensor with the shape of `prototype`. Also copies its name and type unless other ones are given.
Tensor* add_tensor_like(Subgraph& subgraph, const Tensor& prototype, std::string name = {}, VELTDataType type = 0);

// Adds a tensor of opaque bytes as scratch memory for an operation. A negative size is dynamic.
Tensor* add_scratch(Subgraph& subgraph, const std::string& name, int64_t bytes);

}  // namespace velt::graph_compiler
