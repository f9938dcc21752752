// Small graph edits and questions that local rewrites and passes share.
#pragma once

#include "graph/compiler/subgraph.h"

#include <algorithm>
#include <optional>
#include <span>

namespace velt::graph_compiler {

// The operation that alone reads the tensor, through one binding and in the same subgraph; null when there is
// none, when its kind differs (empty: any), or when the tensor is an output, which somebody outside still reads.
Operation* sole_user(const Tensor* tensor, std::string_view kind = {});

// The value of a one-element constant of fp32, fp16 or bf16.
std::optional<float> scalar_constant(const Tensor* tensor);

// The elements of a small constant of int8, int16 or int32, in the order of their indices.
std::optional<std::vector<int64_t>> constant_ints(const Tensor* tensor);

// How many of a tensor's sizes only a run knows.
inline ptrdiff_t count_open(std::span<const int64_t> sizes) {
  return std::ranges::count_if(sizes, [](int64_t size) { return size < 0; });
}

// Whether a path of operations leads from one tensor to another.
bool reachable(const Tensor* from, const Tensor* to);

// Whether an operation's results can be known now.
bool can_fold(const Operation& op);

// `op` produces `output` from now on, in place of the operation that did, of which nothing else is needed.
Operation* replace(std::unique_ptr<Operation> op, std::string_view output_name, Tensor* output);

// An operation that the compiler makes, and where the one stands that it belongs to.
template <std::derived_from<Operation> Op, class... Arguments>
std::unique_ptr<Op> make_internal(std::string_view kind, const small_string& location = {}, Arguments&&... arguments) {
  auto op = std::make_unique<Op>(std::forward<Arguments>(arguments)...);
  op->kind = kind, op->type = "internal." + std::string(kind), op->location = location;
  return op;
}

// What `constexpr_replace_op` answers when a constant takes the place of "output"; a message tells of it.
std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> replaced_by(const Operation& op,
                                                                      std::unique_ptr<TensorConstant> constant);
// The same for one that is generated from constant inputs when it is written, as far as the operation has them.
std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> replaced_by(
    const Operation& op, const std::string& name, GenerateFunction generate, std::initializer_list<std::string_view> inputs,
    std::shared_ptr<const GeneratorRecord> record = nullptr);

// A tensor shaped like another, added to the subgraph as an ordinary intermediate one; another name and type
// when they are given.
Tensor* add_clone(Subgraph& subgraph, const Tensor& like, std::string name = {}, VELTDataType type = 0);

// Opaque bytes that an operation uses while it runs; a negative size is not known yet.
Tensor* add_scratch(Subgraph& subgraph, const std::string& name, int64_t bytes);

}  // namespace velt::graph_compiler
