#include "graph/ir/verify.h"

#include "graph/ir/access.h"
#include "graph/ir/control_flow.h"
#include "graph/ir/kernel_info.h"
#include "graph/ir/lookup.h"

#include <algorithm>
#include <bit>
#include <ranges>
#include <vector>

namespace velt {
namespace {

using IR::Layout;
using IR::Storage;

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
bool has_dynamic_size_or_stride(const TensorShape& shape) {
  return any_negative(shape.sizes, shape.rank) || any_negative(shape.strides, shape.rank);
}

// Reads the entries of a graph section that contains names. Checks the length of each entry before its name is read.
class NameCursor {
 public:
  explicit NameCursor(std::span<const std::byte> section) : remaining_(section) {}

  // Returns the next entry of a section that contains names, or nullopt if it is invalid. An entry has a header with an
  // id and the length of the name, then the name, which ends with NUL. It is padded to 8 bytes.
  std::optional<NameEntry> next() {
    constexpr size_t size_without_name = sizeof(NameEntryHeader) + 1;          // the name ends with NUL
    if (remaining_.size() < size_without_name) return std::nullopt;
    NameEntryHeader header;
    std::memcpy(&header, remaining_.data(), sizeof header);
    if (header.name_length > remaining_.size() - size_without_name) return std::nullopt;
    const std::byte* const name = remaining_.data() + sizeof header;
    const bool is_terminated = name[header.name_length] == std::byte{0};
    if (!is_terminated) return std::nullopt;
    // The section may end before the padding of the last entry.
    remaining_ = remaining_.subspan(std::min<uint64_t>(header.entry_size(), remaining_.size()));
    return NameEntry{.id = header.id, .name = {reinterpret_cast<const char*>(name), header.name_length}};
  }

 private:
  std::span<const std::byte> remaining_;
};

class Verifier {
 public:
  Verifier(GraphView& graph, bool allow_incomplete) : graph_(graph), is_complete_(!allow_incomplete) {}

  // Records are checked in an order that lets each check rely on the previous ones.
  std::optional<InvalidRecord> find_invalid_record() {
    if (!are_memory_sizes_bounded()) return InvalidRecord{"header", 0};
    if (const auto invalid_function = find_invalid_function()) return invalid_function;
    if (const auto invalid_subgraph = find_invalid_subgraph()) return invalid_subgraph;
    if (const auto invalid_tensor = find_invalid_tensor()) return invalid_tensor;
    if (const auto invalid_record = find_invalid_name_or_hint()) return invalid_record;
    if (!check_user_data()) return InvalidRecord{"user data", 0};
    if (!check_debug_info()) return InvalidRecord{"debug info", 0};
    if (const auto invalid_operation = find_invalid_operation()) return invalid_operation;
    if (!are_calls_bounded()) return InvalidRecord{"calls of function", 0};
    return std::nullopt;
  }

  // Only checks functions, arguments, names and shape hints. Callers query one argument after the other, and verifying
  // the whole graph for each query would take quadratic time.
  std::optional<InvalidRecord> find_invalid_argument() {
    if (const auto invalid_function = find_invalid_function()) return invalid_function;
    for (const auto& function : graph_.functions) {
      const uint64_t arguments_end = function.first_tensor + function.output_count + function.input_count;
      for (uint64_t i = function.first_tensor; i < arguments_end; ++i)
        if (!check_tensor(graph_.tensors[i], i, function)) return InvalidRecord{"tensor", i};
    }
    return find_invalid_name_or_hint();
  }

 private:
  std::optional<InvalidRecord> find_invalid_function() {
    const uint64_t function_count = graph_.functions.size();
    if (function_count > max_functions) return InvalidRecord{"function", max_functions};
    for (uint64_t i = 0; i < function_count; ++i)
      if (!check_function(graph_.functions[i], i)) return InvalidRecord{"function", i};
    const bool owns_all_tensors = expected_first_tensor_ == graph_.tensors.size();
    if (!owns_all_tensors) return InvalidRecord{"function", function_count};
    return std::nullopt;
  }

  std::optional<InvalidRecord> find_invalid_subgraph() {
    const uint64_t subgraph_count = graph_.subgraphs.size();
    for (uint64_t i = 0; i < subgraph_count; ++i)
      if (!check_subgraph(graph_.subgraphs[i], i)) return InvalidRecord{"subgraph", i};
    const bool owns_all_operations = expected_first_operation_ == graph_.operations.size();
    const bool has_all_functions = top_subgraph_count_ == graph_.functions.size();
    if (!owns_all_operations || !has_all_functions) return InvalidRecord{"subgraph", subgraph_count};
    return std::nullopt;
  }

  std::optional<InvalidRecord> find_invalid_tensor() {
    for (const auto& function : graph_.functions)
      for (uint64_t i = function.first_tensor; i < function.tensor_end; ++i)
        if (!check_tensor(graph_.tensors[i], i, function)) return InvalidRecord{"tensor", i};
    return std::nullopt;
  }

  std::optional<InvalidRecord> find_invalid_operation() {
    executed_subgraphs_.resize(graph_.subgraphs.size());
    for (uint32_t subgraph = 0; subgraph < graph_.subgraphs.size(); ++subgraph)
      for (const IR::SerializedOperationV3& op : get_subgraph_operations(graph_, subgraph))
        if (!check_operation(op, subgraph)) return InvalidRecord{"operation", get_op_index(graph_, op)};
    return std::nullopt;
  }

  std::optional<InvalidRecord> find_invalid_name_or_hint() const {
    for (const auto& function : graph_.functions)
      if (!check_argument_names(function)) return InvalidRecord{"argument names of function", function.index};
    if (!check_function_names()) return InvalidRecord{"function names", 0};
    for (uint64_t i = 0; i < graph_.shape_hints.size(); ++i)
      if (!check_hint(graph_.shape_hints[i])) return InvalidRecord{"shape hint", i};
    return std::nullopt;
  }

  // Whether the sum of all memory sizes in the graph is small enough that no size computed from them can overflow. A
  // workspace (memory for intermediate tensors) may only lack a size if the function has dynamic sizes.
  bool are_memory_sizes_bounded() const {
    constexpr uint64_t max_total_bytes = INT64_MAX / 2;
    uint64_t total_bytes = 0;                          // stays at `max_total_bytes` once it is reached
    const auto add_bytes = [&](uint64_t bytes) {
      const uint64_t aligned_bytes =
          bytes < max_total_bytes ? align_up(bytes, persistent_alignment) : max_total_bytes;
      total_bytes = std::min(max_total_bytes, total_bytes + aligned_bytes);
    };
    add_bytes(graph_.shape_workspace_size);
    // A context copies the tensors and their shapes, so include the size of the graph.
    add_bytes(graph_.graph_size);
    for (const auto& function : graph_.functions) {
      add_bytes(function.persistent_size);
      add_bytes(function.scratch_size);
      const bool is_workspace_planned = function.workspace_size != IR::none;
      if (is_workspace_planned) add_bytes(function.workspace_size);
      else if (!function.has_dynamic_sizes()) return false;
    }
    return total_bytes < max_total_bytes;
  }

  // Checks the record of the next function. Its tensors must follow those of the previous function, which end at
  // `expected_first_tensor_`, and begin with its arguments. The attributes and the names of the arguments must lie
  // inside their sections of the graph.
  bool check_function(const IR::SerializedFunction& function, uint64_t index) {
    if (function.index != index || function.top_subgraph >= graph_.subgraphs.size()) return false;
    if (function.first_tensor != expected_first_tensor_ || function.tensor_end < function.first_tensor ||
        function.tensor_end > graph_.tensors.size())
      return false;
    expected_first_tensor_ = function.tensor_end;
    const auto argument_count = checked_add(function.output_count, function.input_count);
    if (!argument_count || *argument_count > function.tensor_end - function.first_tensor) return false;

    constexpr uint64_t attribute_size = sizeof(uint32_t);
    const bool has_valid_attributes =
        function.attribute_count <= max_attributes && function.attribute_offset % attribute_size == 0 &&
        is_range_inside(function.attribute_offset / attribute_size, function.attribute_count,
                        graph_.function_attributes.size());
    const bool has_valid_name_offset =
        function.argument_name_offset % 8 == 0 && function.argument_name_offset <= graph_.argument_names.size();
    return has_valid_attributes && has_valid_name_offset;
  }

  // Checks the next subgraph, the operations of a function, branch or loop body. Subgraphs are stored in depth-first
  // order, and `last_nested` is the index of the last one inside a subgraph. So the parent must be the innermost
  // subgraph that still has nested subgraphs to come. The operations of a subgraph must follow those of the previous
  // subgraph.
  bool check_subgraph(const IR::SerializedSubgraph& subgraph, uint64_t index) {
    // Leave the subgraphs that end before this one.
    while (enclosing_subgraph_ >= 0 && graph_.subgraphs[enclosing_subgraph_].last_nested < index) {
      enclosing_subgraph_ = graph_.subgraphs[enclosing_subgraph_].parent;
      --nesting_depth_;
    }
    if (subgraph.parent != enclosing_subgraph_ || subgraph.last_nested < index) return false;
    const bool is_top_subgraph = enclosing_subgraph_ < 0;
    if (is_top_subgraph) {
      if (!check_top_subgraph(subgraph, index)) return false;
    } else {
      const IR::SerializedSubgraph& parent = graph_.subgraphs[enclosing_subgraph_];
      if (subgraph.last_nested > parent.last_nested || subgraph.function != parent.function) return false;
    }
    enclosing_subgraph_ = static_cast<int32_t>(index);
    ++nesting_depth_;
    max_nesting_depths_.back() = std::max(max_nesting_depths_.back(), nesting_depth_);
    const auto [begin, end] = subgraph.operations();
    if (begin != expected_first_operation_ || end < begin || end > graph_.operations.size()) return false;
    expected_first_operation_ = end;
    return subgraph.workspace_tensor_count <= graph_.tensors.size();
  }

  // Checks a top subgraph, which must be that of the next function.
  bool check_top_subgraph(const IR::SerializedSubgraph& subgraph, uint64_t index) {
    const uint64_t function = top_subgraph_count_;
    if (function >= graph_.functions.size() || subgraph.function != function) return false;
    if (graph_.functions[function].top_subgraph != index) return false;
    if (subgraph.last_nested >= graph_.subgraphs.size()) return false;
    ++top_subgraph_count_;
    max_nesting_depths_.push_back(0);
    return true;
  }

  bool check_function_names() const {
    NameCursor names(graph_.function_names);
    for (uint64_t i = 0; i < graph_.functions.size(); ++i) {
      const std::optional<NameEntry> entry = names.next();
      if (!entry || entry->id != i) return false;
    }
    return true;
  }

  bool check_argument_names(const IR::SerializedFunction& function) const {
    NameCursor names(graph_.argument_names.subspan(function.argument_name_offset));
    const uint64_t arguments_end = function.first_tensor + function.output_count + function.input_count;
    for (uint64_t i = function.first_tensor; i < arguments_end; ++i) {
      const std::optional<NameEntry> entry = names.next();
      if (!entry || entry->id != graph_.tensors[i].id.word) return false;
    }
    return true;
  }

  // Checks the next tensor. The targets of views must be checked before the views.
  bool check_tensor(const IR::SerializedTensor& tensor, uint64_t index, const IR::SerializedFunction& function) {
    const Storage storage = tensor.id.storage();
    if (tensor.id.index() != index || storage > Storage::shape_workspace ||
        tensor.layout > Layout::striped_interleaved || tensor.rank > max_rank)
      return false;
    if (!has_valid_position_and_subgraph(tensor, index - function.first_tensor, function)) return false;
    const bool has_target = storage == Storage::view || tensor.layout == Layout::mutable_version;
    const bool is_valid_target_or_alignment =
        has_target ? check_target(tensor, function) : is_valid_alignment(tensor.target_or_alignment);
    if (!is_valid_target_or_alignment) return false;
    return check_shape(tensor, function) && check_memory_bounds(tensor, function);
  }

  // Checks the target of a view, the tensor whose memory the view uses. The target must be an earlier tensor of the
  // same function, so chains of views can't be circular. A modified version of a state also has the storage of a view,
  // and its target must be the first version. `view_infos_` stores the length of each chain and the tensor at its end.
  bool check_target(const IR::SerializedTensor& tensor, const IR::SerializedFunction& function) {
    const uint64_t index = tensor.id.index(), target_index = tensor.target().index();
    if (tensor.id.storage() != Storage::view || target_index < function.first_tensor || target_index >= index)
      return false;
    const IR::SerializedTensor& target = graph_.tensors[target_index];
    if (target.id != tensor.target()) return false;

    if (view_infos_.empty()) view_infos_.resize(graph_.tensors.size());
    const view_info& target_info = view_infos_[target_index];
    const bool is_target_view = target_info.depth != 0;
    view_infos_[index] = {.depth = target_info.depth + 1, .root = is_target_view ? target_info.root : target_index};
    if (view_infos_[index].depth > max_depth) return false;
    const bool is_state_version = tensor.layout == Layout::mutable_version;
    return !is_state_version || (target.layout != Layout::mutable_version && target.rank == tensor.rank);
  }

  // Whether the storage of a tensor matches its position in the function: the first tensors must be the outputs, and
  // the next ones the inputs. Only constants, views and tensors without data may belong to no subgraph.
  bool has_valid_position_and_subgraph(const IR::SerializedTensor& tensor, uint64_t index_in_function,
                                       const IR::SerializedFunction& function) const {
    const Storage storage = tensor.id.storage();
    const bool is_output = storage == Storage::user_output;
    const bool is_input = is_argument(storage) && !is_output;
    const bool is_output_position = index_in_function < function.output_count;
    const bool is_input_position =
        !is_output_position && index_in_function < function.output_count + function.input_count;
    if (is_output != is_output_position || is_input != is_input_position) return false;
    if (tensor.subgraph == IR::SerializedTensor::no_subgraph)
      return storage == Storage::no_data || storage == Storage::constant || storage == Storage::view;
    return tensor.subgraph < graph_.subgraphs.size() && graph_.subgraphs[tensor.subgraph].function == function.index;
  }

  bool check_shape(const IR::SerializedTensor& tensor, const IR::SerializedFunction& function) {
    if (!check_shape_block_position(tensor, function)) return false;
    if (tensor.layout == Layout::mutable_version) return true;         // the block only contains the version number
    const TensorShape shape = read_shape(graph_.shape_area, tensor);
    if (!has_valid_layout(tensor, shape) || !has_valid_data_type(tensor, shape) || !has_addressable_size(shape))
      return false;
    return function.has_dynamic_sizes() || !has_dynamic_size_or_stride(shape);
  }

  // Checks that the shape block of a tensor lies inside the shape area, and doesn't overlap that of another tensor,
  // because contexts write current sizes into the blocks.
  bool check_shape_block_position(const IR::SerializedTensor& tensor, const IR::SerializedFunction& function) {
    const bool has_streaming_advance =
        tensor.id.storage() == Storage::user_in_out && function_is_streaming(graph_, function);
    uint64_t block_size = IR::shape_block_offsets(tensor.layout, tensor.rank).size;
    if (has_streaming_advance) block_size += sizeof(int64_t);
    if (tensor.shape_offset % 8 != 0 || tensor.shape_offset < previous_shape_end_ ||
        !is_range_inside(tensor.shape_offset, block_size, graph_.shape_area.size()))
      return false;
    previous_shape_end_ = tensor.shape_offset + block_size;
    return true;
  }

  static bool has_valid_layout(const IR::SerializedTensor& tensor, const TensorShape& shape) {
    const bool is_striped = tensor.layout == Layout::striped || tensor.layout == Layout::striped_interleaved;
    if (is_striped) {
      if (shape.rank < 2 || shape.stripe_width == 0 || !is_valid_alignment(shape.stripe_alignment)) return false;
      if (any_negative(shape.sizes, shape.rank)) return false;
    }
    const uint16_t* const factors = shape.interleave_factors;
    return !factors || std::none_of(factors, factors + shape.rank, [](uint16_t factor) { return factor == 0; });
  }

  static bool has_valid_data_type(const IR::SerializedTensor& tensor, const TensorShape& shape) {
    // Callers of the library need the data type to compute the size of an argument.
    const Storage storage = tensor.id.storage();
    if (shape.data_type == no_data_type) return !is_argument(storage);
    return storage == Storage::no_data || shape.data_type == untyped_bytes || find_element_info(shape.data_type);
  }

  // Whether the data of a tensor lies inside its memory: the constants, the target of a view, or a workspace (memory
  // for intermediate tensors). Unknown sizes aren't checked. In a graph that the compiler hasn't completed yet
  // (`is_complete_` is false), workspaces aren't planned.
  bool check_memory_bounds(const IR::SerializedTensor& tensor, const IR::SerializedFunction& function) {
    const Storage storage = tensor.id.storage();
    if (storage == Storage::no_data) return true;
    const TensorShape shape = get_tensor_shape(graph_, tensor);
    const size_t element_size = std::max<size_t>(1, element_bytes(shape.data_type));
    if (!is_argument(storage) && tensor.data_offset % element_size != 0) return false;
    const int64_t bytes = compute_byte_size(shape);
    const bool is_static = !has_dynamic_size_or_stride(shape);
    const bool is_too_large = is_static && bytes < 0;          // the number of bytes exceeds 64 bits
    if (is_too_large) return false;
    const uint64_t known_bytes = bytes < 0 ? 0 : static_cast<uint64_t>(bytes);
    switch (storage) {
      case Storage::constant: return is_static && check_constant_bounds(tensor.data_offset, known_bytes);
      case Storage::view: return bytes < 0 || is_inside_target(tensor, known_bytes);
      case Storage::shape_workspace:
        if (!is_static) return false;
        return !is_complete_ || is_range_inside(tensor.data_offset, known_bytes, graph_.shape_workspace_size);
      case Storage::workspace: {
        const bool is_planned = is_complete_ && function.workspace_size != IR::none;
        if (!is_planned) return true;
        return is_static && is_range_inside(tensor.data_offset, known_bytes, function.workspace_size);
      }
      default: return true;
    }
  }

  // Whether a view of known size lies inside its target. Returns true if the size of the target is unknown.
  bool is_inside_target(const IR::SerializedTensor& view, uint64_t bytes) const {
    const int64_t target_bytes = get_tensor_byte_size(graph_, get_tensor(graph_, view.target()));
    return target_bytes < 0 || is_range_inside(view.data_offset, bytes, static_cast<uint64_t>(target_bytes));
  }

  // Checks the position of a constant. If the weights are separate and not set yet, only stores the required size.
  bool check_constant_bounds(uint64_t offset, uint64_t size) {
    const std::optional<uint64_t> end = checked_add(offset, size);
    if (!end) return false;
    graph_.weights_size_needed = std::max(graph_.weights_size_needed, *end);
    return !graph_.data_section.data() || *end <= graph_.data_section.size();
  }

  bool check_hint(const IR::SerializedShapeHint& hint) const {
    const uint64_t index = hint.tensor.index();
    if (index >= graph_.tensors.size() || graph_.tensors[index].id != hint.tensor) return false;
    const uint64_t values_per_dimension = hint.kind == IR::ShapeHint::range ? 2 : 1;
    const uint64_t values_size = values_per_dimension * graph_.tensors[index].rank * sizeof(int64_t);
    return hint.values_offset % 8 == 0 && is_range_inside(hint.values_offset, values_size, graph_.shape_area.size());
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

  // Whether all offsets in the debug information lie inside its texts.
  bool check_debug_info() const {
    const bool has_debug_info = !graph_.debug_operations.empty() || !graph_.debug_tensor_names.empty();
    if (!has_debug_info) return true;
    const auto are_offsets_inside = [&](std::span<const std::byte> offset_table, uint64_t count) {
      const std::span offsets{reinterpret_cast<const uint64_t*>(offset_table.data()), count};
      return std::ranges::all_of(offsets, [&](uint64_t offset) { return offset < graph_.debug_strings.size(); });
    };
    const uint64_t texts_per_operation = 2;            // description and name
    return are_offsets_inside(graph_.debug_operations, texts_per_operation * graph_.operations.size()) &&
           are_offsets_inside(graph_.debug_tensor_names, graph_.tensors.size());
  }

  // Checks an operation of a graph that isn't trusted: its parameters and operands must lie inside their sections, its
  // outputs must have memory for all elements, and the kernel must accept its parameters. `scratch_size` and
  // `persistent_offset` concern memory that operations use during the execution, and that they keep between executions.
  bool check_operation(const IR::SerializedOperationV3& op, uint32_t subgraph) {
    if (!check_section_ranges(op) || !check_operands(op, subgraph)) return false;
    const IR::SerializedFunction& function = get_subgraph_function(graph_, subgraph);
    if (op.scratch_size > function.scratch_size) return false;
    if (op.persistent_offset != IR::none && !is_inside_persistent_memory(op.persistent_offset, function)) return false;

    const KernelInfo* kernel = find_kernel(op.kernel_id);
    const bool writes_outputs = !kernel || !kernel->is_alias;
    if (writes_outputs && !(outputs_have_storage_for_all_elements(graph_, op) && writes_no_constant(op))) return false;
    if (!kernel) return true;                          // an unknown kernel only causes an error if it is executed
    if (op.param_size < kernel->param_size || op.param_offset % kernel->param_alignment != 0) return false;
    if (op.output_count < kernel->operand_limits.min_outputs || op.input_count < kernel->operand_limits.min_inputs)
      return false;
    if (!kernel->verify) return true;
    // `verify` also records which functions and subgraphs the operation executes, for later checks.
    return kernel->verify({.graph = graph_, .op = op, .subgraph = subgraph, .calls = &calls_,
                           .executed_subgraphs = &executed_subgraphs_});
  }

  // Checks that the operands and parameters of an operation lie inside their sections.
  //
  // Operations must not share operand lists or parameters. Otherwise, a small graph could contain so many operands that
  // checking them would take extremely long.
  bool check_section_ranges(const IR::SerializedOperationV3& op) {
    const uint64_t operand_count = uint64_t{op.output_count} + op.input_count;
    const uint64_t operand_list_size = operand_count * sizeof(IR::TensorId);
    if (op.operand_offset % 8 != 0 ||
        !is_range_inside(op.operand_offset, operand_list_size, graph_.operand_lists.size()) ||
        !is_range_inside(op.layout_offset, operand_count, graph_.layout_info.size()) ||
        !is_range_inside(op.param_offset, op.param_size, graph_.operation_params.size()))
      return false;
    if (operand_count > 0) {
      if (op.operand_offset < previous_operands_end_) return false;
      previous_operands_end_ = op.operand_offset + operand_list_size;
    }
    if (op.param_size > 0) {
      if (op.param_offset < previous_params_end_) return false;
      previous_params_end_ = op.param_offset + op.param_size;
    }
    return true;
  }

  // Checks that the operands of an operation belong to the function and have memory. An operand in an unusual memory
  // layout, interleaved or striped, isn't an error, but marks the graph as unsupported if the kernel can't read it.
  // Returns false if an operand is invalid.
  bool check_operands(const IR::SerializedOperationV3& op, uint32_t subgraph) {
    const IR::SerializedFunction& function = get_subgraph_function(graph_, subgraph);
    const KernelInfo* kernel = find_kernel(op.kernel_id);
    for (const IR::TensorId id : get_op_operands(graph_, op)) {
      const uint64_t index = id.index();
      if (index < function.first_tensor || index >= function.tensor_end || graph_.tensors[index].id != id) return false;
      if (!has_planned_memory(id, op, subgraph)) return false;
      const Layout layout = resolve_mutable_version(graph_, graph_.tensors[index]).layout;
      const bool is_interleaved = layout == Layout::interleaved || layout == Layout::interleaved_dynamic;
      const bool is_supported = layout < Layout::interleaved || (is_interleaved && kernel && kernel->reads_interleaved);
      if (!is_supported) graph_.hardware_supported = 0;
    }
    return true;
  }

  // Returns the tensor that owns the memory of `id`. Takes constant time, even for long chains of views.
  const IR::SerializedTensor& get_storage_root(IR::TensorId id) const {
    const uint64_t index = id.index();
    const bool is_view = !view_infos_.empty() && view_infos_[index].depth != 0;
    return graph_.tensors[is_view ? view_infos_[index].root : index];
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
    const bool is_in_nested_subgraph = root.subgraph > subgraph;
    if (is_in_nested_subgraph)
      return uses_subgraphs(op.kernel_id) && root.subgraph <= graph_.subgraphs[subgraph].last_nested;
    return subgraph <= graph_.subgraphs[root.subgraph].last_nested;
  }

  // Whether an offset lies inside the persistent memory of a function. The offset is relative to the persistent memory
  // of all functions, which are stored one after another.
  bool is_inside_persistent_memory(uint64_t offset, const IR::SerializedFunction& function) {
    if (persistent_memory_offsets_.empty()) persistent_memory_offsets_ = compute_persistent_memory_offsets();
    const uint64_t begin = persistent_memory_offsets_[function.index];
    return offset >= begin && offset - begin <= function.persistent_size;
  }

  // Returns where the persistent memory of each function begins.
  std::vector<uint64_t> compute_persistent_memory_offsets() const {
    std::vector<uint64_t> offsets;
    uint64_t end = 0;
    for (const auto& function : graph_.functions) {
      const uint64_t begin = align_up(end, persistent_alignment);
      offsets.push_back(begin);
      end = begin + function.persistent_size;
    }
    return offsets;
  }

  // Whether function calls stay within the limits, and no function calls itself, directly or indirectly. `calls_` lists
  // all calls as pairs of caller and callee. The limits concern the depth of nested subgraphs (branches and loop
  // bodies) and calls, since each level needs stack memory, and the number of executions, which can grow exponentially.
  bool are_calls_bounded() {
    if (calls_.empty())
      return std::ranges::none_of(max_nesting_depths_, [](uint32_t depth) { return depth > max_depth; });
    std::ranges::sort(calls_, {}, &FunctionCall::callee);
    const std::vector<uint32_t> callees_first = sort_callees_first();
    const bool has_recursion = callees_first.size() != graph_.functions.size();
    if (has_recursion) return false;

    // Visit callers before their callees. The depth of a function includes that of all enclosing calls.
    std::vector<uint32_t> depths(graph_.functions.size());
    // How often each function is executed if all functions are called once from outside.
    std::vector<uint32_t> execution_counts(graph_.functions.size(), 1);
    for (const uint32_t function : callees_first | std::views::reverse) {
      for (const FunctionCall& call : find_calls_to(function)) {
        depths[function] = std::max(depths[function], depths[call.caller]);
        execution_counts[function] += execution_counts[call.caller];
        if (execution_counts[function] > max_calls) return false;
      }
      depths[function] += max_nesting_depths_[function];
      if (depths[function] > max_depth) return false;
    }
    return true;
  }

  // Sorts the functions so that each one comes after all functions that it calls. Leaves out functions that are part of
  // a recursion, and those that call them. Begins with the functions that call no others. Each sorted function reduces
  // the number of unresolved calls of its callers, and a caller follows when it has none left.
  std::vector<uint32_t> sort_callees_first() const {
    std::vector<uint32_t> unresolved_call_counts(graph_.functions.size());     // calls of functions not sorted yet
    for (const FunctionCall& call : calls_) ++unresolved_call_counts[call.caller];
    std::vector<uint32_t> callees_first;
    for (uint32_t i = 0; i < unresolved_call_counts.size(); ++i)
      if (unresolved_call_counts[i] == 0) callees_first.push_back(i);
    for (size_t i = 0; i < callees_first.size(); ++i)
      for (const FunctionCall& call : find_calls_to(callees_first[i])) {
        --unresolved_call_counts[call.caller];
        if (unresolved_call_counts[call.caller] == 0) callees_first.push_back(call.caller);
      }
    return callees_first;
  }

  // Returns the calls of a function. `calls_` must be sorted.
  std::span<const FunctionCall> find_calls_to(uint32_t callee) const {
    return std::ranges::equal_range(calls_, callee, {}, &FunctionCall::callee);
  }

  GraphView& graph_;
  const bool is_complete_;
  uint64_t previous_shape_end_ = 0;                    // end of the shape block of the previous tensor
  uint64_t previous_operands_end_ = 0, previous_params_end_ = 0;  // end of the operand list and of the parameters of
                                                                  // the previous operation
  uint64_t expected_first_operation_ = 0;              // of the next subgraph
  uint64_t expected_first_tensor_ = 0;                 // of the next function
  uint64_t top_subgraph_count_ = 0;                    // number of functions whose top subgraph was checked
  // Index of the subgraph whose nested subgraphs are being checked, or -1 if there is none.
  int32_t enclosing_subgraph_ = -1;
  uint32_t nesting_depth_ = 0;                         // nesting depth of the current subgraph; 1 for a top subgraph
  std::vector<uint32_t> max_nesting_depths_;           // maximum nesting depth in each function
  struct view_info {
    uint32_t depth;                                    // number of views from this tensor to the owner of the memory
    uint64_t root;                                     // index of the owner; only set for views
  };
  std::vector<view_info> view_infos_;                  // for each tensor; empty as long as there are no views
  std::vector<uint64_t> persistent_memory_offsets_;
  std::vector<FunctionCall> calls_;
  std::vector<uint8_t> executed_subgraphs_;            // for each subgraph, whether an operation executes it
};

}  // namespace

// Whether the size of a tensor can be computed without overflow: neither the number of elements nor the product of a
// stride and its size may exceed 2^56. Sizes that are 0 or unknown count as 1, because kernels multiply sizes and
// strides before they find out that a tensor is empty.
bool has_addressable_size(const TensorShape& shape) {
  constexpr int64_t max_elements = int64_t{1} << 56;
  std::optional<int64_t> element_count = 1;
  for (uint32_t k = 0; k < shape.rank; ++k) {
    const int64_t size = std::max<int64_t>(shape.sizes[k], 1);
    element_count = checked_mul(element_count, size);
    const int64_t stride = shape.strides ? shape.strides[k] : 0;
    if (stride <= 0) continue;
    const std::optional<int64_t> extent = checked_mul(stride, size);
    if (!extent || *extent > max_elements) return false;
  }
  return element_count && *element_count <= max_elements;
}

std::optional<InvalidRecord> verify_graph(GraphView& view, bool allow_incomplete) {
  return Verifier(view, allow_incomplete).find_invalid_record();
}
std::optional<InvalidRecord> verify_arguments(GraphView& view) { return Verifier(view, false).find_invalid_argument(); }

}  // namespace velt
