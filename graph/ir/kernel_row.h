// Kernel ids. Every family lists its kernels in one table of rows (`ops/<family>/kernels.cpp`); dispatch, shape
// deduction, verification and names all come from there.
#pragma once

#include "graph/ir/access.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <span>
#include <string_view>
#include <utility>
#include <vector>

namespace velt {

struct GraphInternal;
struct OpCall;
struct ShapeCall;

struct FunctionCall { uint32_t caller, callee; };

// The operands of an operation that is being verified: records and declared shapes are safe to read, nothing
// else of the operation is.
struct Operands {
  const GraphView& graph;
  const IR::SerializedOperationV3& op;
  uint32_t subgraph;                             // that the operation belongs to
  std::vector<FunctionCall>* calls;              // every call is noted here: none may lead back to its caller
  std::vector<uint8_t>* executed_subgraphs = nullptr;  // by subgraph: whether some operation runs it

  size_t output_count() const { return op.output_count; }
  size_t input_count() const { return op.input_count; }
  const IR::SerializedTensor& operator[](size_t i) const { return get_op_tensor(graph, op, i); }   // outputs first
  const IR::SerializedTensor& output(size_t i = 0) const { return (*this)[i]; }
  const IR::SerializedTensor& input(size_t i = 0) const { return (*this)[op.output_count + i]; }
  VELTDataType type_of(const IR::SerializedTensor& tensor) const { return get_tensor_data_type(graph, tensor); }
  VELTDataType type_of(size_t i) const { return type_of((*this)[i]); }
  bool is_static(const IR::SerializedTensor& tensor) const { return !has_unknown_size(graph, tensor); }
  // Bytes that a tensor of known shape owns: an access must end there. 0 while a size is unknown.
  uint64_t extent_bytes(const IR::SerializedTensor& tensor) const {
    const int64_t bytes = get_tensor_byte_size(graph, tensor);
    return bytes < 0 ? 0 : static_cast<uint64_t>(bytes);
  }
  // Bytes from a tensor's first element to the end of the memory behind its views: the limit for records that
  // address an operand with strides of their own. 0 while a size is unknown.
  uint64_t reachable_bytes(const IR::SerializedTensor& tensor) const {
    const IR::SerializedTensor* root = &resolve_mutable_version(graph, tensor);
    uint64_t offset = 0;
    for (; root->id.storage() == IR::Storage::view; root = &get_tensor(graph, root->target())) {
      const uint64_t target_bytes = extent_bytes(get_tensor(graph, root->target()));
      if (target_bytes < offset || target_bytes - offset < root->data_offset) return 0;
      offset += root->data_offset;
    }
    const uint64_t root_bytes = extent_bytes(*root);
    return root_bytes < offset ? 0 : root_bytes - offset;
  }
};

struct KernelName {
  uint32_t id = 0;
  const char* name = nullptr;                    // null: an id without a name
};

// An enumerator's name as text: the compiler spells it at the end of this function's own name, "... velt::KERNEL_X]".
template <auto Kernel> constexpr auto make_enumerator_name() {
  constexpr std::string_view pretty_function = __PRETTY_FUNCTION__;
  constexpr size_t begin = pretty_function.rfind(':') + 1;
  std::array<char, pretty_function.size() - begin> text{};     // a zero takes the place of the bracket
  std::copy(pretty_function.begin() + begin, pretty_function.end() - 1, text.begin());
  return text;
}
template <auto Kernel> inline constexpr auto enumerator_name = make_enumerator_name<Kernel>();

// An id and its name, both from the enumerator.
template <auto Kernel> inline constexpr KernelName named = {Kernel, enumerator_name<Kernel>.data()};

// What the first of some operations that run as one needs to know before they have memory.
struct JoinedRoom {
  size_t operations = 0;                         // 0: each runs on its own
  uint64_t bytes = 0;                            // in the place of the first result. Others between them need none
};

struct KernelRow : KernelName {
  int (*execute)(const OpCall&) = nullptr;       // null: the id has no executor
  int (*deduce_shapes)(const ShapeCall&) = nullptr;  // null: shapes are never deduced
  bool (*verify)(const Operands&) = nullptr;     // the parameter record against the operands
  uint32_t param_size = 0;                       // at least
  uint8_t param_alignment = 1;
  uint8_t min_outputs = 0, min_inputs = 0;       // at least
  void (*dump)(const std::byte* parameters, std::FILE* out) = nullptr;   // adds the record to a readable dump
  // For kernels with persistent memory: its content in a new context. 0 or a failure.
  int (*reset_state)(const GraphInternal&, const IR::SerializedOperationV3&) = nullptr;
  // Every element of the output follows from the element at the same place of the first input, whose memory the output
  // may be.
  bool works_in_place = false;
  // Tells the sizes of an output that lies in its first input when it runs. Nobody has to plan for that.
  bool sets_output_sizes = false;
  // Only places an operand inside another one's memory, and writes nothing.
  bool is_alias = false;
  // So many of the inputs, from the first one on, only hand on elements: some may be unknown while sizes are deduced.
  uint8_t copied_inputs = 0;
  // Finds elements also where channels lie in groups, or leaves them to the operations that it runs; all others go by
  // strides alone.
  bool reads_interleaved = false;
  // Runs the operation and some of those behind it as one, where that is faster, with the same results: all sizes are
  // final. Answers how many; 0: none, each is to be executed on its own.
  size_t (*join)(const OpCall&, std::span<const IR::SerializedOperationV3> behind) = nullptr;
  // For those that leave out large results: what they need instead, once sizes are final.
  JoinedRoom (*plan_join)(const GraphInternal&, std::span<const IR::SerializedOperationV3> operations) = nullptr;
};
constexpr KernelRow in_place(KernelRow row) {
  row.works_in_place = true;
  return row;
}
constexpr KernelRow copies_inputs(uint8_t count, KernelRow row) {
  row.copied_inputs = count;
  return row;
}
constexpr KernelRow reads_interleaved(KernelRow row) {
  row.reads_interleaved = true;
  return row;
}
constexpr KernelRow joined(decltype(KernelRow::join) join, KernelRow row,
                           decltype(KernelRow::plan_join) plan_join = nullptr) {
  row.join = join;
  row.plan_join = plan_join;
  return row;
}

// A row whose parameter record is `Record`. `bool verify(const Record&, const Operands&)`, which mostly stands in the
// row's file, makes everything that the executor reads from it safe.
template <class Record>
constexpr KernelRow kernel(KernelName name, uint8_t min_outputs, uint8_t min_inputs, int (*execute)(const OpCall&),
                           int (*deduce_shapes)(const ShapeCall&) = nullptr) {
  static_assert(alignof(Record) <= 8, "a caller's copy of a graph is aligned to 8 bytes, not more");
  return {name, execute, deduce_shapes,
          [](const Operands& operands) {
            return verify(op_params<Record>(operands.graph, operands.op), operands);
          },
          sizeof(Record), alignof(Record), min_outputs, min_inputs};
}

// A row without a parameter record.
constexpr KernelRow kernel_without_params(KernelName name, uint8_t min_outputs, uint8_t min_inputs,
                                          int (*execute)(const OpCall&),
                                          int (*deduce_shapes)(const ShapeCall&) = nullptr) {
  return {name, execute, deduce_shapes, nullptr, 0, 1, min_outputs, min_inputs};
}

// A row for each enumerator from `First` to `Last`, which have no gaps, as `make` writes it.
template <auto First, auto Last> constexpr auto make_rows(KernelRow (*make_row)(KernelName)) {
  return [&]<uint32_t... I>(std::integer_sequence<uint32_t, I...>) {
    return std::array{make_row(named<static_cast<decltype(First)>(First + I)>)...};
  }(std::make_integer_sequence<uint32_t, Last - First + 1>());
}

template <size_t... N> constexpr auto concatenate_tables(const std::array<KernelRow, N>&... tables) {
  std::array<KernelRow, (N + ...)> combined;
  auto* next = combined.begin();
  ((next = std::ranges::copy(tables, next).out), ...);
  return combined;
}

// The row of an id, or null. The families' tables are listed in ops/kernels.cpp.
const KernelRow* find_kernel(uint32_t id);

// The name that dumps, traces and queries show for an id: "UNKNOWN" without one.
const char* get_kernel_name(uint32_t id);

// Whether an operation's outputs have room for all their elements, as far as their sizes are known.
inline bool outputs_hold_their_elements(const GraphView& graph, const IR::SerializedOperationV3& op) {
  const auto holds = [&](IR::TensorId id) {
    return holds_its_elements(get_tensor_shape(graph, get_tensor(graph, id)));
  };
  return std::ranges::all_of(get_op_outputs(graph, op), holds);
}

// All rows, family by family.
std::span<const std::span<const KernelRow>> get_kernel_tables();

}  // namespace velt
