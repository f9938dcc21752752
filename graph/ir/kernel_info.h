// The tables of kernels. Each family of operations has a table in `ops/<family>/kernels.cpp`. For each kernel, a table
// has a `KernelInfo` with the functions that execute an operation, deduce its shapes, verify its parameters and print
// them.
#pragma once

#include "graph/ir/access.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <limits>
#include <span>
#include <string_view>
#include <utility>
#include <vector>

namespace velt {

struct GraphInternal;
struct OpCall;
struct ShapeCall;

struct FunctionCall { uint32_t caller, callee; };

// An operation that is being verified, with access to its operands. The records and declared shapes of the operands are
// valid already. The parameters of the operation may be invalid.
struct Operands {
  const GraphView& graph;
  const IR::SerializedOperationV3& op;
  uint32_t subgraph;                             // subgraph that contains the operation
  // Function calls that the operation makes. `verify` adds them to this list, which is searched for recursion later.
  std::vector<FunctionCall>* calls;
  std::vector<uint8_t>* executed_subgraphs = nullptr;  // for each subgraph, whether an operation executes it

  size_t output_count() const { return op.output_count; }
  size_t input_count() const { return op.input_count; }
  // Returns operand i. The outputs come first, then the inputs.
  const IR::SerializedTensor& operator[](size_t i) const { return get_op_tensor(graph, op, i); }
  const IR::SerializedTensor& output(size_t i = 0) const { return (*this)[i]; }
  const IR::SerializedTensor& input(size_t i = 0) const { return (*this)[op.output_count + i]; }
  VELTDataType type_of(const IR::SerializedTensor& tensor) const { return get_tensor_data_type(graph, tensor); }
  VELTDataType type_of(size_t i) const { return type_of((*this)[i]); }
  bool is_static(const IR::SerializedTensor& tensor) const { return !has_unknown_size(graph, tensor); }
  // Returns the size of a tensor in bytes, or 0 if it is unknown. Accesses to the tensor must not exceed this size.
  uint64_t byte_size_or_zero(const IR::SerializedTensor& tensor) const {
    const int64_t bytes = get_tensor_byte_size(graph, tensor);
    return bytes < 0 ? 0 : static_cast<uint64_t>(bytes);
  }
  // Returns the number of bytes from the first element of a tensor to the end of the tensor that owns the memory. For a
  // view, this is the last target in a chain of views, and the offsets of all views add up. Kernels with strides of
  // their own must not access more. Returns 0 if a size is unknown.
  uint64_t bytes_to_storage_end(const IR::SerializedTensor& tensor) const {
    const IR::SerializedTensor* root = &resolve_mutable_version(graph, tensor);
    uint64_t offset_in_root = 0;
    while (root->id.storage() == IR::Storage::view) {
      const IR::SerializedTensor& target = get_tensor(graph, root->target());
      const uint64_t target_bytes = byte_size_or_zero(target);
      if (target_bytes < offset_in_root || target_bytes - offset_in_root < root->data_offset) return 0;
      offset_in_root += root->data_offset;
      root = &target;
    }
    const uint64_t root_bytes = byte_size_or_zero(*root);
    return root_bytes < offset_in_root ? 0 : root_bytes - offset_in_root;
  }
};

struct KernelName {
  uint32_t id = 0;
  const char* name = nullptr;                    // null if the id has no name
};

// Returns the name of an enumerator, taken from the end of this function's own name: "... velt::KERNEL_X]".
template <auto Kernel> constexpr auto make_enumerator_name() {
  constexpr std::string_view pretty_function = __PRETTY_FUNCTION__;
  constexpr size_t begin = pretty_function.rfind(':') + 1;
  // The array has one character more than the name, for the terminating NUL.
  std::array<char, pretty_function.size() - begin> text{};
  std::copy(pretty_function.begin() + begin, pretty_function.end() - 1, text.begin());
  return text;
}
template <auto Kernel> inline constexpr auto enumerator_name = make_enumerator_name<Kernel>();

// A kernel id with its name, which is that of the enumerator.
template <auto Kernel> inline constexpr KernelName named = {Kernel, enumerator_name<Kernel>.data()};

// The result of planning the fusion of consecutive operations, before their memory is planned.
struct FusedMemory {
  size_t operation_count = 0;                    // number of fused operations: at least 2, or 0 if they can't be fused
  // Size in bytes of the buffer that the fused operations share. It takes the place of the first result. The other
  // intermediate results need no memory.
  uint64_t first_result_bytes = 0;
};

// The minimum numbers of operands of an operation. Most operations have one output.
struct OperandLimits {
  uint8_t min_outputs = 1;
  uint8_t min_inputs;
};
inline constexpr OperandLimits any_operand_count = {.min_outputs = 0, .min_inputs = 0};

struct KernelInfo : KernelName {
  int (*execute)(const OpCall&) = nullptr;       // null if the library can't execute the operation
  int (*deduce_shapes)(const ShapeCall&) = nullptr;  // null if the operation has no shape function
  bool (*verify)(const Operands&) = nullptr;     // whether the parameters are valid for the operands
  uint32_t param_size = 0;                       // minimum size of the parameters in bytes
  uint8_t param_alignment = 1;
  OperandLimits operand_limits = any_operand_count;
  void (*dump)(const std::byte* parameters, std::FILE* out) = nullptr;   // prints the parameters
  // Initializes the persistent memory of an operation in a new context. Returns 0 on success.
  int (*reset_state)(const GraphInternal&, const IR::SerializedOperationV3&) = nullptr;
  // Whether each output element only depends on the element with the same index in the first input. In this case, the
  // output may overwrite this input. If `works_in_place` or `sets_output_sizes` is set, `operand_limits` must require
  // an input, because the first input is accessed without a check.
  bool works_in_place = false;
  // Whether the kernel also sets the sizes of its output when it is executed, provided that the output has the address
  // of the first input.
  bool sets_output_sizes = false;
  // Whether the operation only marks one operand as a view of another one, and writes no elements.
  bool is_alias = false;
  // How many inputs, from the first one on, are only copied. Their elements may be unknown while shapes are deduced.
  uint8_t copied_inputs = 0;
  // Whether the operation supports interleaved operands, or passes them only to operations that it executes.
  bool reads_interleaved = false;
  // Whether the operation is also fused while times are measured, because the following one would take several times as
  // long otherwise.
  bool is_measured_fused = false;
  // Executes the operation together with some of the following ones, if this is faster than executing them one by one.
  // The results are the same in both cases. All sizes must be final. Returns the number of executed operations, or 0 if
  // they can't be fused.
  size_t (*run_fused)(const OpCall&, std::span<const IR::SerializedOperationV3> following_operations) = nullptr;
  // Plans the memory of the fused operations when all sizes are final. Only set for fusions that don't write large
  // intermediate results to memory.
  FusedMemory (*plan_fused)(const GraphInternal&, std::span<const IR::SerializedOperationV3> operations) = nullptr;
};
// The following functions set a property of a `KernelInfo`, and return the changed object.
constexpr KernelInfo in_place(KernelInfo info) {
  info.works_in_place = true;
  return info;
}
constexpr KernelInfo copies_first_input(KernelInfo info) {
  info.copied_inputs = 1;
  return info;
}
constexpr KernelInfo copies_all_inputs(KernelInfo info) {
  info.copied_inputs = std::numeric_limits<uint8_t>::max();
  return info;
}
constexpr KernelInfo reads_interleaved(KernelInfo info) {
  info.reads_interleaved = true;
  return info;
}
constexpr KernelInfo verified_by(bool (*verify)(const Operands&), KernelInfo info) {
  info.verify = verify;
  return info;
}
constexpr KernelInfo fused(decltype(KernelInfo::run_fused) run_fused, KernelInfo info,
                            decltype(KernelInfo::plan_fused) plan_fused = nullptr) {
  info.run_fused = run_fused;
  info.plan_fused = plan_fused;
  return info;
}

constexpr KernelInfo measured_fused(KernelInfo info) {
  info.is_measured_fused = true;
  return info;
}

// Returns the table entry of a kernel without parameters.
constexpr KernelInfo kernel_without_params(KernelName name, OperandLimits operand_limits, int (*execute)(const OpCall&),
                                           int (*deduce_shapes)(const ShapeCall&) = nullptr) {
  KernelInfo info{name};
  info.execute = execute;
  info.deduce_shapes = deduce_shapes;
  info.operand_limits = operand_limits;
  return info;
}

// Returns the table entry of a kernel with parameters of type `Record`. Calls the function
// `bool is_valid_operation(const Record&, const Operands&)` to verify an operation. This function must reject all
// parameters with which the kernel would access invalid memory.
template <class Record>
constexpr KernelInfo kernel(KernelName name, OperandLimits operand_limits, int (*execute)(const OpCall&),
                            int (*deduce_shapes)(const ShapeCall&) = nullptr) {
  static_assert(alignof(Record) <= 8, "a caller's copy of a graph is aligned to 8 bytes, not more");
  static_assert(requires(const Record& record, const Operands& operands) { is_valid_operation(record, operands); },
                "declare is_valid_operation in the namespace of the record, not in an anonymous namespace");
  KernelInfo info = kernel_without_params(name, operand_limits, execute, deduce_shapes);
  info.verify = [](const Operands& operands) {
    return is_valid_operation(op_params<Record>(operands.graph, operands.op), operands);
  };
  info.param_size = sizeof(Record);
  info.param_alignment = alignof(Record);
  return info;
}

// Returns a table of the kernels from `FirstKernel` to `LastKernel`, whose ids must be consecutive.
template <auto FirstKernel, auto LastKernel> constexpr auto make_kernel_table(KernelInfo (*make_info)(KernelName)) {
  return [&]<uint32_t... I>(std::integer_sequence<uint32_t, I...>) {
    return std::array{make_info(named<static_cast<decltype(FirstKernel)>(FirstKernel + I)>)...};
  }(std::make_integer_sequence<uint32_t, LastKernel - FirstKernel + 1>());
}

template <size_t... N> constexpr auto concatenate_tables(const std::array<KernelInfo, N>&... tables) {
  std::array<KernelInfo, (N + ...)> combined;
  auto* end = combined.begin();
  const auto append_table = [&](const auto& table) { end = std::ranges::copy(table, end).out; };
  (append_table(tables), ...);
  return combined;
}

// Returns the table entry of a kernel id, or null. The tables are listed in ops/kernels.cpp.
const KernelInfo* find_kernel(uint32_t id);

// Returns the name of a kernel id for dumps, traces and queries, or "UNKNOWN".
const char* get_kernel_name(uint32_t id);

// Whether the memory of each output is large enough for all its elements, as far as the sizes are known.
inline bool outputs_have_storage_for_all_elements(const GraphView& graph, const IR::SerializedOperationV3& op) {
  const auto has_storage = [&](IR::TensorId id) {
    const IR::SerializedTensor& tensor = get_tensor(graph, id);
    return has_storage_for_all_elements(get_tensor_shape(graph, tensor),
                                        get_tensor_declared_shape(graph, tensor).strides);
  };
  return std::ranges::all_of(get_op_outputs(graph, op), has_storage);
}

// Returns the kernel tables of all families.
std::span<const std::span<const KernelInfo>> get_kernel_tables();

}  // namespace velt
