// Helpers for rewrites and passes: queries and small changes of the intermediate representation.
#pragma once

#include "graph/compiler/subgraph.h"

#include <algorithm>
#include <optional>
#include <span>

namespace velt::graph_compiler {

// Returns the operation that reads the tensor if it is the only one. Returns null if
// - the tensor has several users, or none, or one operation reads it twice,
// - the tensor is an output, or is used in another subgraph,
// - the operation is of another kind than `kind`, which may be empty for any kind.
Operation* find_sole_user(const Tensor* tensor, std::string_view kind = {});

// Returns the value of a constant with a single element. Returns nullopt if the tensor isn't such a constant, or isn't
// fp32, fp16 or bf16.
std::optional<float> read_scalar_constant(const Tensor* tensor);

// Returns the elements of a contiguous constant of int8, int16 or int32. Returns nullopt for other tensors, and for
// constants with more than 64 elements.
std::optional<std::vector<int64_t>> read_constant_ints(const Tensor* tensor);

// Returns the number of dynamic sizes.
inline ptrdiff_t count_dynamic_sizes(std::span<const int64_t> sizes) {
  return std::ranges::count_if(sizes, [](int64_t size) { return size < 0; });
}

// Whether `destination` depends on `source`, directly or through operations in the subgraph of `source`.
bool has_path(const Tensor* source, const Tensor* destination);

// Whether constant folding can replace the outputs of the operation: all inputs are constant, no output is a view or an
// output of the function, and the operation's class supports folding.
bool can_fold(const Operation& op);

// Makes `op` the producer of `output`, under the name `output_name`, and removes the old producer. Other outputs of the
// old producer must be unused.
Operation* replace_producer(std::unique_ptr<Operation> op, std::string_view output_name, Tensor* output);

// Creates an operation that the model doesn't contain. `location` should be that of the model operation that it belongs
// to.
template <std::derived_from<Operation> Op, class... Arguments>
std::unique_ptr<Op> make_internal_op(std::string_view kind, const small_string& location = {},
                                     Arguments&&... arguments) {
  auto op = std::make_unique<Op>(std::forward<Arguments>(arguments)...);
  op->kind = kind;
  op->type = "internal." + std::string(kind);
  op->location = location;
  return op;
}

// Returns a map with `constant` as the replacement of the output "output", for `constexpr_replace_op` to return. Also
// reports the replacement.
std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> fold_to_constant(const Operation& op,
                                                                           std::unique_ptr<TensorConstant> constant);
// Returns a map with a new constant as the replacement of the output "output", for `constexpr_replace_op` to return.
// When the graph is written, `generate_data` computes the data of the constant from the tensors that are bound to the
// names in `inputs`. Names without a binding are skipped.
std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> fold_to_constant(
    const Operation& op, const std::string& name, GenerateDataFunction generate_data,
    std::initializer_list<std::string_view> inputs, std::shared_ptr<const GeneratorParams> params = nullptr);

// Adds an intermediate tensor with the shape, name and type of `prototype`. `name` and `type` override those of
// `prototype` if they are set.
Tensor* add_tensor_like(Subgraph& subgraph, const Tensor& prototype, std::string name = {},
                        VELTDataType type = no_data_type);

// Adds a tensor of `bytes` untyped bytes, as scratch memory for an operation. A negative size is dynamic.
Tensor* add_scratch_tensor(Subgraph& subgraph, const std::string& name, int64_t bytes);

}  // namespace velt::graph_compiler
