#include "graph/ir/verify.h"

#include "graph/ir/access.h"
#include "graph/ir/control_flow.h"
#include "graph/ir/kernel_row.h"
#include "graph/ir/lookup.h"

#include <algorithm>
#include <bit>
#include <vector>

namespace velt {
namespace {

using IR::Layout;
using IR::Storage;

constexpr uint64_t persistent_alignment = 256;      // of each function's part
// Blocks and functions that run others, and views of views, take a piece of the stack each. A chain of functions that
// each call the next one twice would run for ever.
constexpr uint32_t most_levels = 1000, most_calls = 1 << 20;
// Functions are looked for by name, and their attributes one by one, again and again.
constexpr uint32_t most_functions = 1 << 14, most_attributes = 64;

// [offset, offset + size) lies inside [0, limit).
constexpr bool inside(uint64_t offset, uint64_t size, uint64_t limit) {
  return offset <= limit && size <= limit - offset;
}
// Larger ones would leave no room for sums of places.
constexpr bool is_alignment(uint64_t value) {
  return value == 0 || (std::has_single_bit(value) && value <= uint64_t{1} << 32);
}

bool is_argument(Storage kind) {
  return kind == Storage::user_output || kind == Storage::user_input || kind == Storage::user_in_out;
}

bool any_negative(const int64_t* values, uint32_t count) {
  return values && std::any_of(values, values + count, [](int64_t value) { return value < 0; });
}

// Takes entries off a name section, each checked before it is used.
class NameCursor {
 public:
  explicit NameCursor(std::span<const std::byte> section) : rest_(section) {}

  std::optional<NameEntry> next() {
    if (rest_.size() < 17) return std::nullopt;
    uint64_t head[2];                                // number, length
    std::memcpy(head, rest_.data(), sizeof head);
    if (head[1] > rest_.size() - 17 || rest_[16 + head[1]] != std::byte{0}) return std::nullopt;
    const NameEntry entry{head[0], {reinterpret_cast<const char*>(rest_.data() + 16), head[1]}};
    rest_ = rest_.subspan(std::min(align_up(head[1] + 17, uint64_t{8}), uint64_t{rest_.size()}));
    return entry;
  }

 private:
  std::span<const std::byte> rest_;
};

class Verifier {
 public:
  Verifier(GraphView& graph, bool unsealed) : graph_(graph), sealed_(!unsealed) {}

  std::optional<ImageFault> run() {
    if (!memory_sizes_add_up()) return ImageFault{"header", 0};
    if (const auto fault = check_functions()) return fault;
    uint64_t index = 0;
    for (const auto& subgraph : graph_.subgraphs)
      if (!check(subgraph, index++)) return ImageFault{"subgraph", index - 1};
    is_run_.resize(graph_.subgraphs.size());
    if (next_operation_ != graph_.operations.size() || top_subgraphs_ != graph_.functions.size())
      return ImageFault{"subgraph", index};
    for (const auto& function : graph_.functions)
      for (index = function.first_tensor; index < function.tensor_end; ++index)
        if (!check(graph_.tensors[index], index, function)) return ImageFault{"tensor", index};
    if (const auto fault = check_names_and_hints()) return fault;
    if (!check_user_data()) return ImageFault{"user data", 0};
    if (!check_debug_info()) return ImageFault{"debug info", 0};
    for (uint32_t i = 0; i < graph_.subgraphs.size(); ++i)
      for (uint64_t op = graph_.subgraphs[i].first_operation; op < graph_.subgraphs[i].operations().end; ++op)
        if (!check(graph_.operations[op], i)) return ImageFault{"operation", op};
    if (!calls_come_to_an_end()) return ImageFault{"calls of function", 0};
    return std::nullopt;
  }

  // Callers ask about one argument after the other: to check the whole graph each time would take quadratic time.
  std::optional<ImageFault> run_for_arguments() {
    if (const auto fault = check_functions()) return fault;
    for (const auto& function : graph_.functions)
      for (uint64_t i = 0; i < function.output_count + function.input_count; ++i)
        if (const uint64_t index = function.first_tensor + i; !check(graph_.tensors[index], index, function))
          return ImageFault{"tensor", index};
    return check_names_and_hints();
  }

 private:
  std::optional<ImageFault> check_functions() {
    if (graph_.functions.size() > most_functions) return ImageFault{"function", most_functions};
    uint64_t index = 0;
    for (const auto& function : graph_.functions)
      if (!check(function, index++)) return ImageFault{"function", index - 1};
    if (next_tensor_ != graph_.tensors.size()) return ImageFault{"function", index};
    return std::nullopt;
  }

  std::optional<ImageFault> check_names_and_hints() const {
    for (const auto& function : graph_.functions)
      if (!check_argument_names(function)) return ImageFault{"argument names of function", function.position};
    if (!check_function_names()) return ImageFault{"function names", 0};
    uint64_t index = 0;
    for (const auto& hint : graph_.shape_hints)
      if (!check(hint)) return ImageFault{"shape hint", index};
      else ++index;
    return std::nullopt;
  }

  // What a context allocates is a sum of these; none of its parts may wrap.
  bool memory_sizes_add_up() const {
    constexpr uint64_t most = INT64_MAX / 2;
    uint64_t total = 0;
    const auto add = [&](uint64_t bytes) {
      total = total >= most || bytes >= most ? most : std::min(most, total + align_up(bytes, persistent_alignment));
    };
    add(graph_.shape_workspace_size);
    add(graph_.graph_size);                         // covers the copies of tensor records and shape area
    for (const auto& function : graph_.functions) {
      add(function.persistent_size);
      add(function.scratch_size);
      if (function.workspace_size != IR::none) add(function.workspace_size);
      else if (!function.has_dynamic_sizes()) return false;
    }
    return total < most;
  }

  bool check(const IR::SerializedFunction& function, uint64_t index) {
    const uint64_t first = next_tensor_;
    if (function.position != index || function.first_tensor != first || function.tensor_end < first ||
        function.tensor_end > graph_.tensors.size() || function.top_subgraph >= graph_.subgraphs.size())
      return false;
    next_tensor_ = function.tensor_end;
    const auto arguments = checked_add(function.output_count, function.input_count);
    return arguments && *arguments <= function.tensor_end - first && function.attribute_count <= most_attributes &&
           function.attribute_offset % 4 == 0 &&
           inside(function.attribute_offset / 4, function.attribute_count, graph_.function_attributes.size()) &&
           function.argument_name_offset % 8 == 0 && function.argument_name_offset <= graph_.argument_names.size();
  }

  // Subgraphs stand in depth-first order: the parent is the innermost one whose nested range is still open.
  // Their operations follow each other without a gap.
  bool check(const IR::SerializedSubgraph& subgraph, uint64_t index) {
    for (; open_ >= 0 && graph_.subgraphs[open_].nested_end < index; --level_) open_ = graph_.subgraphs[open_].parent;
    if (subgraph.parent != open_ || subgraph.nested_end < index) return false;
    if (open_ >= 0) {
      const auto& parent = graph_.subgraphs[open_];
      if (subgraph.nested_end > parent.nested_end || subgraph.function != parent.function) return false;
    } else {
      if (subgraph.nested_end >= graph_.subgraphs.size() || top_subgraphs_ >= graph_.functions.size() ||
          subgraph.function != top_subgraphs_ || graph_.functions[top_subgraphs_].top_subgraph != index)
        return false;
      ++top_subgraphs_;
      levels_.push_back(0);
    }
    open_ = static_cast<int32_t>(index);
    levels_.back() = std::max(levels_.back(), ++level_);
    const auto [begin, end] = subgraph.operations();
    if (begin != next_operation_ || end < begin || end > graph_.operations.size()) return false;
    next_operation_ = end;
    return subgraph.workspace_tensor_count <= graph_.tensors.size();
  }

  bool check_function_names() const {
    NameCursor names(graph_.function_names);
    for (uint64_t i = 0; i < graph_.functions.size(); ++i)
      if (const auto entry = names.next(); !entry || entry->number != i) return false;
    return true;
  }

  bool check_argument_names(const IR::SerializedFunction& function) const {
    NameCursor names(graph_.argument_names.subspan(function.argument_name_offset));
    const uint64_t end = function.first_tensor + function.output_count + function.input_count;
    for (uint64_t i = function.first_tensor; i < end; ++i)
      if (const auto entry = names.next(); !entry || entry->number != graph_.tensors[i].id.word) return false;
    return true;
  }

  bool check(const IR::SerializedTensor& tensor, uint64_t index, const IR::SerializedFunction& function) {
    const Storage kind = tensor.id.storage();
    if (tensor.id.index() != index || kind > Storage::shape_workspace || tensor.layout > Layout::striped_interleaved ||
        tensor.rank > max_rank)
      return false;
    if (!belongs_where_its_kind_says(tensor, index - function.first_tensor, function)) return false;
    const bool is_version = tensor.layout == Layout::mutable_version;
    if (kind == Storage::view || is_version) {
      const uint64_t target = tensor.target().index();
      if (kind != Storage::view || target < function.first_tensor || target >= index ||
          graph_.tensors[target].id != tensor.target())
        return false;
      if (views_.empty()) views_.resize(graph_.tensors.size());
      const view_place& behind = views_[target];
      views_[index] = {behind.level + 1, behind.level ? behind.memory : target};
      if (views_[index].level > most_levels) return false;
      if (is_version &&
          (graph_.tensors[target].layout == Layout::mutable_version || graph_.tensors[target].rank != tensor.rank))
        return false;
    } else if (!is_alignment(tensor.link)) {
      return false;
    }
    return check_shape(tensor, function) && check_extent(tensor, function);
  }

  // Arguments come first: outputs, then inputs. Only data that is kept elsewhere has no subgraph of its own.
  bool belongs_where_its_kind_says(const IR::SerializedTensor& tensor, uint64_t position,
                                   const IR::SerializedFunction& function) const {
    const Storage kind = tensor.id.storage();
    const bool is_output = position < function.output_count;
    const bool is_input = !is_output && position < function.output_count + function.input_count;
    if (is_output != (kind == Storage::user_output) || is_input != (is_argument(kind) && !is_output)) return false;
    if (tensor.subgraph == ~0u) return kind == Storage::no_data || kind == Storage::constant || kind == Storage::view;
    return tensor.subgraph < graph_.subgraphs.size() && graph_.subgraphs[tensor.subgraph].function == function.position;
  }

  bool check_shape(const IR::SerializedTensor& tensor, const IR::SerializedFunction& function) {
    const IR::ShapeBlock block = IR::block_of(tensor.layout, tensor.rank);
    const bool has_advance = tensor.id.storage() == Storage::user_in_out && function_is_streaming(graph_, function);
    const uint64_t size = block.size + (has_advance ? 8 : 0);
    if (tensor.shape_offset % 8 != 0 || !inside(tensor.shape_offset, size, graph_.shape_area.size())) return false;
    // Contexts write sizes into these blocks: no two tensors may share one.
    if (tensor.shape_offset < shapes_end_) return false;
    shapes_end_ = tensor.shape_offset + size;
    if (tensor.layout == Layout::mutable_version) return true;
    const TensorShape shape = read_shape(graph_.shape_area, tensor);
    if (block.stripe && (shape.rank < 2 || shape.stripe_width == 0 || !is_alignment(shape.stripe_alignment) ||
                         any_negative(shape.sizes, shape.rank)))
      return false;
    if (shape.factors &&
        std::any_of(shape.factors, shape.factors + shape.rank, [](uint16_t factor) { return factor == 0; }))
      return false;
    const bool has_data = tensor.id.storage() != Storage::no_data;
    if (has_data && shape.data_type > 1 && !find_element(shape.data_type)) return false;
    if (is_argument(tensor.id.storage()) && shape.data_type == 0) return false;     // callers measure it by its type
    if (!is_conceivable(shape)) return false;
    const bool dynamic = any_negative(shape.sizes, shape.rank) || any_negative(shape.strides, shape.rank);
    return !dynamic || function.has_dynamic_sizes();
  }

  // Data of a known size lies inside the memory that its kind names.
  bool check_extent(const IR::SerializedTensor& tensor, const IR::SerializedFunction& function) {
    const Storage kind = tensor.id.storage();
    if (kind == Storage::no_data) return true;
    const TensorShape shape = get_tensor_shape(graph_, tensor);
    // Elements lie at multiples of their size.
    if (!is_argument(kind) && tensor.data_offset % std::max<size_t>(1, element_bytes(shape.data_type)) != 0)
      return false;
    const int64_t bytes = shape_byte_size(shape);
    const bool is_static = !any_negative(shape.sizes, shape.rank) && !any_negative(shape.strides, shape.rank);
    if (is_static && bytes < 0) return false;          // does not fit into 64 bits
    const uint64_t size = bytes < 0 ? 0 : static_cast<uint64_t>(bytes);
    switch (kind) {
      case Storage::constant: {
        const auto end = checked_add(tensor.data_offset, size);
        if (!is_static || !end) return false;
        graph_.weights_size_needed = std::max(graph_.weights_size_needed, *end);
        return !graph_.data_section.data() || *end <= graph_.data_section.size();
      }
      case Storage::view: {
        const int64_t target = get_tensor_byte_size(graph_, get_tensor(graph_, tensor.target()));
        return bytes < 0 || target < 0 || inside(tensor.data_offset, size, static_cast<uint64_t>(target));
      }
      case Storage::shape_workspace:
        return is_static && (!sealed_ || inside(tensor.data_offset, size, graph_.shape_workspace_size));
      case Storage::workspace:
        return !sealed_ || function.workspace_size == IR::none ||
               (is_static && inside(tensor.data_offset, size, function.workspace_size));
      default: return true;
    }
  }

  bool check(const IR::SerializedShapeHint& hint) const {
    const uint64_t index = hint.tensor.index();
    if (index >= graph_.tensors.size() || graph_.tensors[index].id != hint.tensor) return false;
    const uint64_t values = hint.kind == IR::ShapeHint::range ? 2 : 1;
    return hint.values_offset % 8 == 0 &&
           inside(hint.values_offset, 8 * values * graph_.tensors[index].rank, graph_.shape_area.size());
  }

  bool check_user_data() const {
    const uint64_t count = reinterpret_cast<const IR::SerializedHeader*>(graph_.graph)->user_data_count;
    const uint64_t size = graph_.user_data.size();
    if (count > size / sizeof(IR::SerializedUserData)) return false;
    const std::span records{reinterpret_cast<const IR::SerializedUserData*>(graph_.user_data.data()), count};
    return std::ranges::all_of(records, [&](const auto& record) {
      return inside(record.key_offset, record.key_size, size) && inside(record.value_offset, record.value_size, size);
    });
  }

  bool check_debug_info() const {
    if (graph_.debug_operations.empty() && graph_.debug_tensor_names.empty()) return true;
    const auto offsets_inside = [&](std::span<const std::byte> table, uint64_t count) {
      const std::span offsets{reinterpret_cast<const uint64_t*>(table.data()), count};
      return std::ranges::all_of(offsets, [&](uint64_t offset) { return offset < graph_.debug_strings.size(); });
    };
    return offsets_inside(graph_.debug_operations, 2 * graph_.operations.size()) &&
           offsets_inside(graph_.debug_tensor_names, graph_.tensors.size());
  }

  bool check(const IR::SerializedOperationV3& op, uint32_t subgraph) {
    const IR::SerializedFunction& function = graph_.functions[graph_.subgraphs[subgraph].function];
    const uint64_t operands = uint64_t{op.output_count} + op.input_count;
    if (op.operand_offset % 8 != 0 || !inside(op.operand_offset, 8 * operands, graph_.operand_lists.size()) ||
        !inside(op.layout_offset, operands, graph_.layout_info.size()) ||
        !inside(op.param_offset, op.param_size, graph_.operation_params.size()) ||
        op.scratch_size > function.scratch_size)
      return false;
    // Lists and records that many operations share could be walked for ever.
    if ((operands > 0 && op.operand_offset < operands_end_) || (op.param_size > 0 && op.param_offset < params_end_))
      return false;
    if (operands > 0) operands_end_ = op.operand_offset + 8 * operands;
    if (op.param_size > 0) params_end_ = op.param_offset + op.param_size;
    const KernelRow* row = find_kernel(op.kernel_id);
    for (const IR::TensorId id : get_op_operands(graph_, op)) {
      if (id.index() < function.first_tensor || id.index() >= function.tensor_end ||
          graph_.tensors[id.index()].id != id)
        return false;
      if (!has_place(id, op, subgraph)) return false;
      const Layout layout = resolve_version(graph_, graph_.tensors[id.index()]).layout;
      const bool is_grouped = layout == Layout::interleaved || layout == Layout::interleaved_dynamic;
      if (layout >= Layout::interleaved && !(is_grouped && row && row->reads_groups))
        graph_.hardware_supported = 0;
    }
    if (op.persistent_offset != IR::none && !inside_persistent_memory(op.persistent_offset, function)) return false;
    if (!(row && row->is_alias) && !(outputs_hold_their_elements(graph_, op) && writes_no_constant(op))) return false;

    if (!row) return true;                             // refused when it is executed
    if (op.param_size < row->param_size || op.param_offset % row->param_alignment != 0 ||
        op.output_count < row->outputs || op.input_count < row->inputs)
      return false;
    return !row->verify || row->verify({graph_, op, subgraph, &calls_, &is_run_});
  }

  // What lies behind all views.
  const IR::SerializedTensor& memory_of(IR::TensorId id) const {
    const bool is_view = !views_.empty() && views_[id.index()].level != 0;
    return graph_.tensors[is_view ? views_[id.index()].memory : id.index()];
  }

  // They may lie in a file that can only be read.
  bool writes_no_constant(const IR::SerializedOperationV3& op) const {
    return std::ranges::none_of(get_op_outputs(graph_, op), [&](IR::TensorId id) {
      return memory_of(id).id.storage() == Storage::constant;
    });
  }

  // Workspace tensors are placed when their subgraph is planned: for itself and for those nested in it. Only an operation
  // that runs others knows what is theirs.
  bool has_place(IR::TensorId id, const IR::SerializedOperationV3& op, uint32_t subgraph) const {
    const IR::SerializedTensor& memory = memory_of(id);
    if (memory.id.storage() != Storage::workspace) return true;
    const bool runs_others = op.kernel_id >= KERNEL_SUBGRAPH_IN_ORDER && op.kernel_id <= KERNEL_SUBGRAPH_DYNAMIC_PLANNING;
    return memory.subgraph <= subgraph ? subgraph <= graph_.subgraphs[memory.subgraph].nested_end
                                       : runs_others && memory.subgraph <= graph_.subgraphs[subgraph].nested_end;
  }

  // Operations count from the start of all functions' persistent memory.
  bool inside_persistent_memory(uint64_t offset, const IR::SerializedFunction& function) {
    if (persistent_starts_.empty()) {
      uint64_t start = 0;
      for (const auto& each : graph_.functions) {
        start = align_up(start, persistent_alignment);
        persistent_starts_.push_back(start);
        start += each.persistent_size;
      }
    }
    const uint64_t start = persistent_starts_[function.position];
    return offset >= start && offset - start <= function.persistent_size;
  }

  // A function that reaches itself through calls would never end. Calls are few: take away functions that call
  // nobody (any more) until none is left, or only circles are. Backwards, callers come before those that they call.
  bool calls_come_to_an_end() {
    if (calls_.empty()) return std::ranges::none_of(levels_, [](uint32_t level) { return level > most_levels; });
    std::vector<uint32_t> open_calls(graph_.functions.size());
    for (const FunctionCall& call : calls_) ++open_calls[call.caller];
    std::ranges::sort(calls_, {}, &FunctionCall::callee);
    const auto calls_of = [&](uint32_t callee) {
      return std::ranges::equal_range(calls_, callee, {}, &FunctionCall::callee);
    };
    std::vector<uint32_t> done;
    for (uint32_t i = 0; i < open_calls.size(); ++i)
      if (open_calls[i] == 0) done.push_back(i);
    for (size_t i = 0; i < done.size(); ++i)
      for (const FunctionCall& call : calls_of(done[i]))
        if (--open_calls[call.caller] == 0) done.push_back(call.caller);
    if (done.size() != open_calls.size()) return false;

    std::vector<uint32_t> depth(done.size()), times(done.size(), 1);
    for (size_t i = done.size(); i-- > 0;) {
      const uint32_t function = done[i];
      for (const FunctionCall& call : calls_of(function)) {
        depth[function] = std::max(depth[function], depth[call.caller]);
        if ((times[function] += times[call.caller]) > most_calls) return false;
      }
      if ((depth[function] += levels_[function]) > most_levels) return false;
    }
    return true;
  }

  GraphView& graph_;
  const bool sealed_;
  uint64_t shapes_end_ = 0;                            // of the tensors before
  uint64_t operands_end_ = 0, params_end_ = 0;         // of the operations before
  uint64_t next_operation_ = 0, next_tensor_ = 0, top_subgraphs_ = 0;
  int32_t open_ = -1;                                  // the subgraph whose nested range the next one continues
  uint32_t level_ = 0;                                 // how many are open
  std::vector<uint32_t> levels_;                       // the most of every function
  struct view_place { uint32_t level; uint64_t memory; };       // 0 for what is no view, and where views end
  std::vector<view_place> views_;                      // of every tensor, once there is a view
  std::vector<uint64_t> persistent_starts_;
  std::vector<FunctionCall> calls_;
  std::vector<uint8_t> is_run_;                        // by subgraph
};

}  // namespace

bool is_conceivable(const TensorShape& shape) {
  constexpr int64_t most = int64_t{1} << 56;
  int64_t elements = 1, distance;
  for (uint32_t k = 0; k < shape.rank; ++k) {
    const int64_t size = std::max<int64_t>(shape.sizes[k], 1), step = shape.strides ? shape.strides[k] : 0;
    if (__builtin_mul_overflow(elements, size, &elements)) return false;
    if (step > 0 && (__builtin_mul_overflow(step, size, &distance) || distance > most)) return false;
  }
  return elements <= most;
}

std::optional<ImageFault> verify_image(GraphView& view, bool unsealed) { return Verifier(view, unsealed).run(); }
std::optional<ImageFault> verify_arguments(GraphView& view) { return Verifier(view, false).run_for_arguments(); }

}  // namespace velt
