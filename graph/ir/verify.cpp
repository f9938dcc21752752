#include "graph/ir/verify.h"

#include "graph/ir/access.h"
#include "graph/ir/control_flow.h"
#include "graph/ir/kernel_info.h"
#include "graph/ir/lookup.h"

#include <algorithm>
#include <bit>
#include <vector>

namespace velt {
namespace {

using IR::Layout;
using IR::Storage;

constexpr uint64_t persistent_alignment = 256;      // alignment of each function's persistent memory
// Limits for the nesting of subgraphs, calls, and views of views, because each level needs stack memory. The number of
// calls is limited because it can grow exponentially: in a chain of functions that each call the next one twice.
constexpr uint32_t max_depth = 1000, max_calls = 1 << 20;
// Limits for lists that are often searched linearly: functions by their name, and attributes of a function.
constexpr uint32_t max_functions = 1 << 14, max_attributes = 64;

// Whether [offset, offset + size) lies inside [0, limit).
constexpr bool is_range_inside(uint64_t offset, uint64_t size, uint64_t limit) {
  return offset <= limit && size <= limit - offset;
}
// Whether the value is 0 or a power of two up to 2^32. With larger alignments, sums of offsets could overflow.
constexpr bool is_valid_alignment(uint64_t value) {
  return value == 0 || (std::has_single_bit(value) && value <= uint64_t{1} << 32);
}

bool is_argument(Storage storage) {
  return storage == Storage::user_output || storage == Storage::user_input || storage == Storage::user_in_out;
}

bool any_negative(const int64_t* values, uint32_t count) {
  return values && std::any_of(values, values + count, [](int64_t value) { return value < 0; });
}

// Reads the entries of a graph section that contains names. Checks the length of each entry before its name is read.
class NameCursor {
 public:
  explicit NameCursor(std::span<const std::byte> section) : remaining_(section) {}

  std::optional<NameEntry> next() {
    if (remaining_.size() < 17) return std::nullopt;
    uint64_t id_and_length[2];                       // the id of the entry, then the length of its name
    std::memcpy(id_and_length, remaining_.data(), sizeof id_and_length);
    if (id_and_length[1] > remaining_.size() - 17 || remaining_[16 + id_and_length[1]] != std::byte{0})
      return std::nullopt;
    const NameEntry entry{id_and_length[0], {reinterpret_cast<const char*>(remaining_.data() + 16), id_and_length[1]}};
    remaining_ =
        remaining_.subspan(std::min(align_up(id_and_length[1] + 17, uint64_t{8}), uint64_t{remaining_.size()}));
    return entry;
  }

 private:
  std::span<const std::byte> remaining_;
};

class Verifier {
 public:
  Verifier(GraphView& graph, bool allow_incomplete) : graph_(graph), is_complete_(!allow_incomplete) {}

  std::optional<InvalidRecord> find_invalid_record() {
    if (!are_memory_sizes_bounded()) return InvalidRecord{"header", 0};
    if (const auto invalid_record = check_functions()) return invalid_record;
    uint64_t index = 0;
    for (const auto& subgraph : graph_.subgraphs)
      if (!check_subgraph(subgraph, index++)) return InvalidRecord{"subgraph", index - 1};
    executed_subgraphs_.resize(graph_.subgraphs.size());
    if (expected_first_operation_ != graph_.operations.size() || top_subgraph_count_ != graph_.functions.size())
      return InvalidRecord{"subgraph", index};
    for (const auto& function : graph_.functions)
      for (index = function.first_tensor; index < function.tensor_end; ++index)
        if (!check_tensor(graph_.tensors[index], index, function)) return InvalidRecord{"tensor", index};
    if (const auto invalid_record = check_names_and_hints()) return invalid_record;
    if (!check_user_data()) return InvalidRecord{"user data", 0};
    if (!check_debug_info()) return InvalidRecord{"debug info", 0};
    for (uint32_t i = 0; i < graph_.subgraphs.size(); ++i)
      for (uint64_t op = graph_.subgraphs[i].first_operation; op < graph_.subgraphs[i].operations().end; ++op)
        if (!check_operation(graph_.operations[op], i)) return InvalidRecord{"operation", op};
    if (!are_calls_bounded()) return InvalidRecord{"calls of function", 0};
    return std::nullopt;
  }

  // Only checks functions and arguments. Callers query one argument after the other, and verifying the whole graph for
  // each query would take quadratic time.
  std::optional<InvalidRecord> find_invalid_argument() {
    if (const auto invalid_record = check_functions()) return invalid_record;
    for (const auto& function : graph_.functions)
      for (uint64_t i = 0; i < function.output_count + function.input_count; ++i)
        if (const uint64_t index = function.first_tensor + i; !check_tensor(graph_.tensors[index], index, function))
          return InvalidRecord{"tensor", index};
    return check_names_and_hints();
  }

 private:
  std::optional<InvalidRecord> check_functions() {
    if (graph_.functions.size() > max_functions) return InvalidRecord{"function", max_functions};
    uint64_t index = 0;
    for (const auto& function : graph_.functions)
      if (!check_function(function, index++)) return InvalidRecord{"function", index - 1};
    if (expected_first_tensor_ != graph_.tensors.size()) return InvalidRecord{"function", index};
    return std::nullopt;
  }

  std::optional<InvalidRecord> check_names_and_hints() const {
    for (const auto& function : graph_.functions)
      if (!check_argument_names(function)) return InvalidRecord{"argument names of function", function.index};
    if (!check_function_names()) return InvalidRecord{"function names", 0};
    uint64_t index = 0;
    for (const auto& hint : graph_.shape_hints)
      if (!check_hint(hint)) return InvalidRecord{"shape hint", index};
      else ++index;
    return std::nullopt;
  }

  // Whether the sum of all memory sizes is small enough that no size computed from them can overflow.
  bool are_memory_sizes_bounded() const {
    constexpr uint64_t max_total_bytes = INT64_MAX / 2;
    uint64_t total_bytes = 0;
    const auto add_bytes = [&](uint64_t bytes) {
      total_bytes = total_bytes >= max_total_bytes || bytes >= max_total_bytes
                        ? max_total_bytes
                        : std::min(max_total_bytes, total_bytes + align_up(bytes, persistent_alignment));
    };
    add_bytes(graph_.shape_workspace_size);
    // A context copies the tensors and their shapes, so include the size of the graph.
    add_bytes(graph_.graph_size);
    for (const auto& function : graph_.functions) {
      add_bytes(function.persistent_size);
      add_bytes(function.scratch_size);
      if (function.workspace_size != IR::none) add_bytes(function.workspace_size);
      else if (!function.has_dynamic_sizes()) return false;
    }
    return total_bytes < max_total_bytes;
  }

  bool check_function(const IR::SerializedFunction& function, uint64_t index) {
    const uint64_t first = expected_first_tensor_;
    if (function.index != index || function.first_tensor != first || function.tensor_end < first ||
        function.tensor_end > graph_.tensors.size() || function.top_subgraph >= graph_.subgraphs.size())
      return false;
    expected_first_tensor_ = function.tensor_end;
    const auto argument_count = checked_add(function.output_count, function.input_count);
    return argument_count && *argument_count <= function.tensor_end - first &&
           function.attribute_count <= max_attributes && function.attribute_offset % 4 == 0 &&
           is_range_inside(function.attribute_offset / 4, function.attribute_count,
                           graph_.function_attributes.size()) &&
           function.argument_name_offset % 8 == 0 && function.argument_name_offset <= graph_.argument_names.size();
  }

  // Checks the next subgraph. Subgraphs are stored in depth-first order, so the parent must be the innermost subgraph
  // that still has nested subgraphs to come. The operations of a subgraph must follow those of the previous subgraph.
  bool check_subgraph(const IR::SerializedSubgraph& subgraph, uint64_t index) {
    for (; enclosing_subgraph_ >= 0 && graph_.subgraphs[enclosing_subgraph_].last_nested < index;
         --nesting_depth_)
      enclosing_subgraph_ = graph_.subgraphs[enclosing_subgraph_].parent;
    if (subgraph.parent != enclosing_subgraph_ || subgraph.last_nested < index) return false;
    if (enclosing_subgraph_ >= 0) {
      const auto& parent = graph_.subgraphs[enclosing_subgraph_];
      if (subgraph.last_nested > parent.last_nested || subgraph.function != parent.function) return false;
    } else {
      if (subgraph.last_nested >= graph_.subgraphs.size() || top_subgraph_count_ >= graph_.functions.size() ||
          subgraph.function != top_subgraph_count_ || graph_.functions[top_subgraph_count_].top_subgraph != index)
        return false;
      ++top_subgraph_count_;
      max_nesting_depths_.push_back(0);
    }
    enclosing_subgraph_ = static_cast<int32_t>(index);
    max_nesting_depths_.back() = std::max(max_nesting_depths_.back(), ++nesting_depth_);
    const auto [begin, end] = subgraph.operations();
    if (begin != expected_first_operation_ || end < begin || end > graph_.operations.size()) return false;
    expected_first_operation_ = end;
    return subgraph.workspace_tensor_count <= graph_.tensors.size();
  }

  bool check_function_names() const {
    NameCursor names(graph_.function_names);
    for (uint64_t i = 0; i < graph_.functions.size(); ++i)
      if (const auto entry = names.next(); !entry || entry->id != i) return false;
    return true;
  }

  bool check_argument_names(const IR::SerializedFunction& function) const {
    NameCursor names(graph_.argument_names.subspan(function.argument_name_offset));
    const uint64_t end = function.first_tensor + function.output_count + function.input_count;
    for (uint64_t i = function.first_tensor; i < end; ++i)
      if (const auto entry = names.next(); !entry || entry->id != graph_.tensors[i].id.word) return false;
    return true;
  }

  bool check_tensor(const IR::SerializedTensor& tensor, uint64_t index, const IR::SerializedFunction& function) {
    const Storage storage = tensor.id.storage();
    if (tensor.id.index() != index || storage > Storage::shape_workspace ||
        tensor.layout > Layout::striped_interleaved || tensor.rank > max_rank)
      return false;
    if (!has_valid_position_and_subgraph(tensor, index - function.first_tensor, function)) return false;
    const bool is_version = tensor.layout == Layout::mutable_version;
    if (storage == Storage::view || is_version) {
      const uint64_t target = tensor.target().index();
      if (storage != Storage::view || target < function.first_tensor || target >= index ||
          graph_.tensors[target].id != tensor.target())
        return false;
      if (view_infos_.empty()) view_infos_.resize(graph_.tensors.size());
      const view_info& target_info = view_infos_[target];
      view_infos_[index] = {target_info.depth + 1, target_info.depth ? target_info.root : target};
      if (view_infos_[index].depth > max_depth) return false;
      if (is_version &&
          (graph_.tensors[target].layout == Layout::mutable_version || graph_.tensors[target].rank != tensor.rank))
        return false;
    } else if (!is_valid_alignment(tensor.target_or_alignment)) {
      return false;
    }
    return check_shape(tensor, function) && check_memory_bounds(tensor, function);
  }

  // Whether the storage of a tensor matches its position in the function: the first tensors must be the outputs, and
  // the next ones the inputs. Only constants, views and tensors without data may belong to no subgraph.
  bool has_valid_position_and_subgraph(const IR::SerializedTensor& tensor, uint64_t index_in_function,
                                       const IR::SerializedFunction& function) const {
    const Storage storage = tensor.id.storage();
    const bool is_output = index_in_function < function.output_count;
    const bool is_input = !is_output && index_in_function < function.output_count + function.input_count;
    if (is_output != (storage == Storage::user_output) || is_input != (is_argument(storage) && !is_output))
      return false;
    if (tensor.subgraph == ~0u)
      return storage == Storage::no_data || storage == Storage::constant || storage == Storage::view;
    return tensor.subgraph < graph_.subgraphs.size() && graph_.subgraphs[tensor.subgraph].function == function.index;
  }

  bool check_shape(const IR::SerializedTensor& tensor, const IR::SerializedFunction& function) {
    const IR::ShapeBlockOffsets block_offsets = IR::shape_block_offsets(tensor.layout, tensor.rank);
    const bool has_streaming_advance =
        tensor.id.storage() == Storage::user_in_out && function_is_streaming(graph_, function);
    const uint64_t size = block_offsets.size + (has_streaming_advance ? 8 : 0);
    if (tensor.shape_offset % 8 != 0 || !is_range_inside(tensor.shape_offset, size, graph_.shape_area.size()))
      return false;
    // Shape blocks must not overlap, because contexts write current sizes into them.
    if (tensor.shape_offset < previous_shape_end_) return false;
    previous_shape_end_ = tensor.shape_offset + size;
    if (tensor.layout == Layout::mutable_version) return true;
    const TensorShape shape = read_shape(graph_.shape_area, tensor);
    if (block_offsets.stripe && (shape.rank < 2 || shape.stripe_width == 0 ||
                                 !is_valid_alignment(shape.stripe_alignment) || any_negative(shape.sizes, shape.rank)))
      return false;
    if (shape.interleave_factors &&
        std::any_of(shape.interleave_factors, shape.interleave_factors + shape.rank,
                    [](uint16_t factor) { return factor == 0; }))
      return false;
    const bool has_data = tensor.id.storage() != Storage::no_data;
    if (has_data && shape.data_type > 1 && !find_element_info(shape.data_type)) return false;
    // Callers of the library need the data type to compute the size of an argument.
    if (is_argument(tensor.id.storage()) && shape.data_type == 0) return false;
    if (!has_addressable_size(shape)) return false;
    const bool dynamic = any_negative(shape.sizes, shape.rank) || any_negative(shape.strides, shape.rank);
    return !dynamic || function.has_dynamic_sizes();
  }

  // Whether the data of a tensor lies inside its memory: the constants, the target of a view, or a workspace. Unknown
  // sizes aren't checked.
  bool check_memory_bounds(const IR::SerializedTensor& tensor, const IR::SerializedFunction& function) {
    const Storage storage = tensor.id.storage();
    if (storage == Storage::no_data) return true;
    const TensorShape shape = get_tensor_shape(graph_, tensor);
    // The offset must be a multiple of the element size.
    if (!is_argument(storage) && tensor.data_offset % std::max<size_t>(1, element_bytes(shape.data_type)) != 0)
      return false;
    const int64_t bytes = compute_byte_size(shape);
    const bool is_static = !any_negative(shape.sizes, shape.rank) && !any_negative(shape.strides, shape.rank);
    if (is_static && bytes < 0) return false;          // the number of bytes exceeds 64 bits
    const uint64_t size = bytes < 0 ? 0 : static_cast<uint64_t>(bytes);
    switch (storage) {
      case Storage::constant: {
        const auto end = checked_add(tensor.data_offset, size);
        if (!is_static || !end) return false;
        graph_.weights_size_needed = std::max(graph_.weights_size_needed, *end);
        return !graph_.data_section.data() || *end <= graph_.data_section.size();
      }
      case Storage::view: {
        const int64_t target_bytes = get_tensor_byte_size(graph_, get_tensor(graph_, tensor.target()));
        return bytes < 0 || target_bytes < 0 ||
               is_range_inside(tensor.data_offset, size, static_cast<uint64_t>(target_bytes));
      }
      case Storage::shape_workspace:
        return is_static && (!is_complete_ || is_range_inside(tensor.data_offset, size, graph_.shape_workspace_size));
      case Storage::workspace:
        return !is_complete_ || function.workspace_size == IR::none ||
               (is_static && is_range_inside(tensor.data_offset, size, function.workspace_size));
      default: return true;
    }
  }

  bool check_hint(const IR::SerializedShapeHint& hint) const {
    const uint64_t index = hint.tensor.index();
    if (index >= graph_.tensors.size() || graph_.tensors[index].id != hint.tensor) return false;
    const uint64_t values_per_dimension = hint.kind == IR::ShapeHint::range ? 2 : 1;
    return hint.values_offset % 8 == 0 &&
           is_range_inside(hint.values_offset, 8 * values_per_dimension * graph_.tensors[index].rank,
                           graph_.shape_area.size());
  }

  bool check_user_data() const {
    const uint64_t entry_count = reinterpret_cast<const IR::SerializedHeader*>(graph_.graph)->user_data_count;
    const uint64_t size = graph_.user_data.size();
    if (entry_count > size / sizeof(IR::SerializedUserData)) return false;
    const std::span entries{reinterpret_cast<const IR::SerializedUserData*>(graph_.user_data.data()), entry_count};
    return std::ranges::all_of(entries, [&](const auto& entry) {
      return is_range_inside(entry.key_offset, entry.key_size, size) &&
             is_range_inside(entry.value_offset, entry.value_size, size);
    });
  }

  bool check_debug_info() const {
    if (graph_.debug_operations.empty() && graph_.debug_tensor_names.empty()) return true;
    const auto are_offsets_inside = [&](std::span<const std::byte> offset_table, uint64_t count) {
      const std::span offsets{reinterpret_cast<const uint64_t*>(offset_table.data()), count};
      return std::ranges::all_of(offsets, [&](uint64_t offset) { return offset < graph_.debug_strings.size(); });
    };
    return are_offsets_inside(graph_.debug_operations, 2 * graph_.operations.size()) &&
           are_offsets_inside(graph_.debug_tensor_names, graph_.tensors.size());
  }

  bool check_operation(const IR::SerializedOperationV3& op, uint32_t subgraph) {
    const IR::SerializedFunction& function = graph_.functions[graph_.subgraphs[subgraph].function];
    const uint64_t operand_count = uint64_t{op.output_count} + op.input_count;
    if (op.operand_offset % 8 != 0 ||
        !is_range_inside(op.operand_offset, 8 * operand_count, graph_.operand_lists.size()) ||
        !is_range_inside(op.layout_offset, operand_count, graph_.layout_info.size()) ||
        !is_range_inside(op.param_offset, op.param_size, graph_.operation_params.size()) ||
        op.scratch_size > function.scratch_size)
      return false;
    // Operations must not share operand lists or parameters. Otherwise, a small graph could contain so many operands
    // that checking them would take extremely long.
    if ((operand_count > 0 && op.operand_offset < previous_operands_end_) ||
        (op.param_size > 0 && op.param_offset < previous_params_end_))
      return false;
    if (operand_count > 0) previous_operands_end_ = op.operand_offset + 8 * operand_count;
    if (op.param_size > 0) previous_params_end_ = op.param_offset + op.param_size;
    const KernelInfo* kernel = find_kernel(op.kernel_id);
    for (const IR::TensorId id : get_op_operands(graph_, op)) {
      if (id.index() < function.first_tensor || id.index() >= function.tensor_end ||
          graph_.tensors[id.index()].id != id)
        return false;
      if (!has_planned_memory(id, op, subgraph)) return false;
      const Layout layout = resolve_mutable_version(graph_, graph_.tensors[id.index()]).layout;
      const bool is_interleaved = layout == Layout::interleaved || layout == Layout::interleaved_dynamic;
      if (layout >= Layout::interleaved && !(is_interleaved && kernel && kernel->reads_interleaved))
        graph_.hardware_supported = 0;
    }
    if (op.persistent_offset != IR::none && !is_inside_persistent_memory(op.persistent_offset, function)) return false;
    if (!(kernel && kernel->is_alias) && !(outputs_have_storage_for_all_elements(graph_, op) && writes_no_constant(op)))
      return false;

    if (!kernel) return true;                          // an unknown kernel only causes an error if it is executed
    if (op.param_size < kernel->param_size || op.param_offset % kernel->param_alignment != 0 ||
        op.output_count < kernel->min_outputs || op.input_count < kernel->min_inputs)
      return false;
    return !kernel->verify || kernel->verify({graph_, op, subgraph, &calls_, &executed_subgraphs_});
  }

  // Returns the tensor that owns the memory of `id`. Takes constant time, even for long chains of views.
  const IR::SerializedTensor& get_storage_root(IR::TensorId id) const {
    const bool is_view = !view_infos_.empty() && view_infos_[id.index()].depth != 0;
    return graph_.tensors[is_view ? view_infos_[id.index()].root : id.index()];
  }

  // Whether no output is a constant. Constants must not be written, since they may be in a file that is mapped
  // read-only.
  bool writes_no_constant(const IR::SerializedOperationV3& op) const {
    return std::ranges::none_of(get_op_outputs(graph_, op), [&](IR::TensorId id) {
      return get_storage_root(id).id.storage() == Storage::constant;
    });
  }

  // Whether a tensor has memory when the operation is executed. A workspace tensor gets memory when its subgraph is
  // planned. It can then be used by the operations of that subgraph and of nested subgraphs. In enclosing subgraphs,
  // only operations that execute subgraphs can use it.
  bool has_planned_memory(IR::TensorId id, const IR::SerializedOperationV3& op, uint32_t subgraph) const {
    const IR::SerializedTensor& root = get_storage_root(id);
    if (root.id.storage() != Storage::workspace) return true;
    const bool executes_subgraphs =
        op.kernel_id >= KERNEL_SUBGRAPH_IN_ORDER && op.kernel_id <= KERNEL_SUBGRAPH_DYNAMIC_PLANNING;
    return root.subgraph <= subgraph ? subgraph <= graph_.subgraphs[root.subgraph].last_nested
                                     : executes_subgraphs && root.subgraph <= graph_.subgraphs[subgraph].last_nested;
  }

  // Whether an offset lies inside the persistent memory of a function. The offset is relative to the persistent memory
  // of all functions, which are stored one after another.
  bool is_inside_persistent_memory(uint64_t offset, const IR::SerializedFunction& function) {
    if (persistent_memory_offsets_.empty()) {
      uint64_t offset_in_memory = 0;
      for (const auto& other_function : graph_.functions) {
        offset_in_memory = align_up(offset_in_memory, persistent_alignment);
        persistent_memory_offsets_.push_back(offset_in_memory);
        offset_in_memory += other_function.persistent_size;
      }
    }
    const uint64_t begin = persistent_memory_offsets_[function.index];
    return offset >= begin && offset - begin <= function.persistent_size;
  }

  // Whether function calls stay within the limits, and no function calls itself, directly or indirectly.
  //
  // `callees_first` lists each function after all functions that it calls. Functions that never get into this list are
  // part of a recursion.
  bool are_calls_bounded() {
    if (calls_.empty())
      return std::ranges::none_of(max_nesting_depths_, [](uint32_t depth) { return depth > max_depth; });
    std::vector<uint32_t> unresolved_call_counts(graph_.functions.size());
    for (const FunctionCall& call : calls_) ++unresolved_call_counts[call.caller];
    std::ranges::sort(calls_, {}, &FunctionCall::callee);
    const auto find_calls_to = [&](uint32_t callee) {
      return std::ranges::equal_range(calls_, callee, {}, &FunctionCall::callee);
    };
    std::vector<uint32_t> callees_first;
    for (uint32_t i = 0; i < unresolved_call_counts.size(); ++i)
      if (unresolved_call_counts[i] == 0) callees_first.push_back(i);
    for (size_t i = 0; i < callees_first.size(); ++i)
      for (const FunctionCall& call : find_calls_to(callees_first[i]))
        if (--unresolved_call_counts[call.caller] == 0) callees_first.push_back(call.caller);
    if (callees_first.size() != unresolved_call_counts.size()) return false;

    std::vector<uint32_t> call_depths(callees_first.size()), execution_counts(callees_first.size(), 1);
    for (size_t i = callees_first.size(); i-- > 0;) {
      const uint32_t function = callees_first[i];
      for (const FunctionCall& call : find_calls_to(function)) {
        call_depths[function] = std::max(call_depths[function], call_depths[call.caller]);
        if ((execution_counts[function] += execution_counts[call.caller]) > max_calls) return false;
      }
      if ((call_depths[function] += max_nesting_depths_[function]) > max_depth) return false;
    }
    return true;
  }

  GraphView& graph_;
  const bool is_complete_;
  uint64_t previous_shape_end_ = 0;                    // end of the shape block of the previous tensor
  uint64_t previous_operands_end_ = 0, previous_params_end_ = 0;  // end of the operand list and of the parameters of
                                                                  // the previous operation
  uint64_t expected_first_operation_ = 0, expected_first_tensor_ = 0, top_subgraph_count_ = 0;
  // Index of the subgraph whose nested subgraphs are being checked, or -1 if there is none.
  int32_t enclosing_subgraph_ = -1;
  uint32_t nesting_depth_ = 0;                         // nesting depth of the current subgraph; 1 for a top subgraph
  std::vector<uint32_t> max_nesting_depths_;           // maximum nesting depth in each function
  // The number of views from this tensor to the owner of the memory (0 if this isn't a view), and the index of the
  // owner.
  struct view_info { uint32_t depth; uint64_t root; };
  std::vector<view_info> view_infos_;                  // for each tensor; empty as long as there are no views
  std::vector<uint64_t> persistent_memory_offsets_;
  std::vector<FunctionCall> calls_;
  std::vector<uint8_t> executed_subgraphs_;            // for each subgraph, whether an operation executes it
};

}  // namespace

bool has_addressable_size(const TensorShape& shape) {
  constexpr int64_t max_elements = int64_t{1} << 56;
  int64_t element_count = 1, dimension_extent;
  for (uint32_t k = 0; k < shape.rank; ++k) {
    const int64_t size = std::max<int64_t>(shape.sizes[k], 1), stride = shape.strides ? shape.strides[k] : 0;
    if (__builtin_mul_overflow(element_count, size, &element_count)) return false;
    if (stride > 0 && (__builtin_mul_overflow(stride, size, &dimension_extent) || dimension_extent > max_elements))
      return false;
  }
  return element_count <= max_elements;
}

std::optional<InvalidRecord> verify_graph(GraphView& view, bool allow_incomplete) {
  return Verifier(view, allow_incomplete).find_invalid_record();
}
std::optional<InvalidRecord> verify_arguments(GraphView& view) { return Verifier(view, false).find_invalid_argument(); }

}  // namespace velt
