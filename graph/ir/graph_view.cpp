#include "graph/ir/graph_view.h"

#include "foundation/message.h"
#include "graph/ir/access.h"
#include "graph/ir/verify.h"

#include <cstring>

namespace velt {
namespace {

// Returns the records between two offsets of the serialized graph.
template <class T> std::span<T> get_section(const std::byte* graph, uint64_t begin, uint64_t end) {
  return {reinterpret_cast<T*>(graph + begin), (end - begin) / sizeof(T)};
}

bool is_aligned(const void* pointer, uintptr_t alignment) {
  return reinterpret_cast<uintptr_t>(pointer) % alignment == 0;
}

// Whether the sections are 8-byte aligned, don't overlap, and lie inside the serialized graph.
bool are_sections_in_order(const IR::SerializedHeader& header) {
  constexpr uint64_t attribute_size = sizeof(uint32_t);
  if (header.attribute_count > header.total_file_size / attribute_size) return false;
  uint64_t previous_offset = sizeof header + attribute_size * header.attribute_count;
  const auto check_next_offset = [&](uint64_t offset) {
    if (offset < previous_offset || offset % 8 != 0) return false;
    previous_offset = offset;
    return true;
  };
  const uint64_t offsets_before_constants[] = {
      header.subgraph_offset, header.function_offset, header.function_attribute_offset, header.function_name_offset,
      header.argument_name_offset, header.operation_offset, header.operand_offset, header.layout_info_table_offset,
      header.tensor_offset, header.shape_hint_offset, header.shape_area_offset, header.operation_param_section_offset};
  for (const uint64_t offset : offsets_before_constants)
    if (!check_next_offset(offset)) return false;
  if (header.has_constants() && !check_next_offset(header.data_section_offset)) return false;
  if (!check_next_offset(header.user_data_offset)) return false;
  if (header.has_debug_info() && !check_next_offset(header.debug_info_offset)) return false;
  return previous_offset <= header.total_file_size;
}

// Reduces a section to `count` records, since padding at its end could be mistaken for further records. Returns false
// if there are fewer records.
template <class T> bool truncate_records(std::span<T>& records, uint64_t count) {
  if (count > records.size()) return false;
  records = records.first(count);
  return true;
}

// Sets the sections of the debug information, if the graph has any: the offsets of each operation's description and
// name, the offset of each tensor's name, and all these texts. Returns false if a section is too small or lies outside
// the graph.
bool init_debug_sections(GraphView& view, const std::byte* graph, const IR::SerializedHeader& header) {
  if (!header.has_debug_info()) return true;
  const uint64_t graph_size = header.total_file_size;
  if (graph_size - header.debug_info_offset < sizeof(IR::SerializedDebugInfo)) return false;
  IR::SerializedDebugInfo debug_info;
  std::memcpy(&debug_info, graph + header.debug_info_offset, sizeof debug_info);

  const uint64_t operations_begin = debug_info.operations_offset;
  const uint64_t tensor_names_begin = debug_info.tensor_names_offset;
  const uint64_t strings_begin = debug_info.strings_offset;
  const bool are_in_order = header.debug_info_offset + sizeof debug_info <= operations_begin &&
                            operations_begin <= tensor_names_begin && tensor_names_begin <= strings_begin &&
                            strings_begin <= graph_size;
  if (!are_in_order || operations_begin % 8 != 0 || tensor_names_begin % 8 != 0) return false;
  view.debug_operations = get_section<const std::byte>(graph, operations_begin, tensor_names_begin);
  view.debug_tensor_names = get_section<const std::byte>(graph, tensor_names_begin, strings_begin);
  view.debug_strings = get_section<const std::byte>(graph, strings_begin, graph_size);

  constexpr size_t bytes_per_operation = 2 * sizeof(uint64_t), bytes_per_tensor = sizeof(uint64_t);
  const bool is_last_text_terminated = view.debug_strings.empty() || view.debug_strings.back() == std::byte{0};
  return view.debug_operations.size() / bytes_per_operation >= header.operation_count &&
         view.debug_tensor_names.size() / bytes_per_tensor >= header.tensor_count && is_last_text_terminated;
}

// Sets the sections of a graph view, which are the parts of the serialized graph. The header contains the offset of
// each section, and a section ends where the next one begins. Returns false if the header is invalid.
bool init_sections(GraphView& view, const std::byte* graph) {
  const auto& header = *reinterpret_cast<const IR::SerializedHeader*>(graph);
  if (!are_sections_in_order(header)) return false;
  view.shape_workspace_size = header.shape_workspace_size;

  view.subgraphs = get_section<const IR::SerializedSubgraph>(graph, header.subgraph_offset, header.function_offset);
  view.functions =
      get_section<const IR::SerializedFunction>(graph, header.function_offset, header.function_attribute_offset);
  view.function_attributes =
      get_section<const uint32_t>(graph, header.function_attribute_offset, header.function_name_offset);
  view.function_names = get_section<const std::byte>(graph, header.function_name_offset, header.argument_name_offset);
  view.argument_names = get_section<const std::byte>(graph, header.argument_name_offset, header.operation_offset);
  view.operations = get_section<const IR::SerializedOperationV3>(graph, header.operation_offset, header.operand_offset);
  view.operand_lists = get_section<const std::byte>(graph, header.operand_offset, header.layout_info_table_offset);
  view.layout_info = get_section<const std::byte>(graph, header.layout_info_table_offset, header.tensor_offset);
  view.tensors = get_section<const IR::SerializedTensor>(graph, header.tensor_offset, header.shape_hint_offset);
  view.shape_hints =
      get_section<const IR::SerializedShapeHint>(graph, header.shape_hint_offset, header.shape_area_offset);
  view.shape_area =
      get_section<const std::byte>(graph, header.shape_area_offset, header.operation_param_section_offset);
  const uint64_t params_end = header.has_constants() ? header.data_section_offset : header.user_data_offset;
  view.operation_params = get_section<const std::byte>(graph, header.operation_param_section_offset, params_end);
  if (header.has_constants())
    view.data_section = get_section<const std::byte>(graph, header.data_section_offset, header.user_data_offset);
  const uint64_t user_data_end = header.has_debug_info() ? header.debug_info_offset : header.total_file_size;
  view.user_data = get_section<const std::byte>(graph, header.user_data_offset, user_data_end);

  // Sections may end with padding, so cut them off after the number of records that the header states.
  const bool has_all_records = truncate_records(view.subgraphs, header.subgraph_count) &&
                               truncate_records(view.functions, header.function_count) &&
                               truncate_records(view.operations, header.operation_count) &&
                               truncate_records(view.tensors, header.tensor_count) &&
                               truncate_records(view.shape_hints, header.shape_hint_count);
  if (!has_all_records || !init_debug_sections(view, graph, header)) return false;
  view.declared_tensors = view.tensors;
  view.declared_shape_area = view.shape_area;
  return true;
}

// Reads what hardware and features the functions require, and sets the flags of the graph. This library supports
// neither Arm processors nor the VXA, a matrix accelerator.
void read_function_attributes(GraphView& view) {
  using enum IR::FunctionAttribute;
  for (const IR::SerializedFunction& function : view.functions)
    for (const uint32_t code : get_function_attributes(view, function)) {
      switch (static_cast<IR::FunctionAttribute>(code)) {
        case arm64:
        case vxa1:
        case vxa2:
        case vxa3: view.hardware_supported = 0; break;
        case task_runner_p_clusters:
        case task_runner_p_cores: break;
        case streaming: view.streaming = 1; break;
        case shape_bounding: view.shape_bounding = 1; break;
        case experimental_inout_support: break;
      }
    }
}

void reject_graph(GraphView& view, ViewStatus status, const char* message) {
  platform::log(message);
  view = GraphView{};
  view.status = status;
}

}  // namespace

// Opens a serialized graph: checks its header, and lets `view` refer to its sections. Sets `view.status` to the result.
// Until the compiler has written everything, `magic`, the first number of the graph, is inverted. Such a graph is only
// accepted with `allow_incomplete`.
void init_graph_sections(GraphView& view, const void* data, size_t size, bool allow_incomplete) {
  const auto* graph = static_cast<const std::byte*>(data);
  view = GraphView{};
  view.status = ViewStatus::valid;
  view.hardware_supported = 1;
  view.graph = graph;
  view.graph_size = size;

  struct { uint32_t magic, version; } prefix{};
  if (graph && size >= sizeof prefix) std::memcpy(&prefix, graph, sizeof prefix);
  const bool is_complete = prefix.magic == IR::magic;
  const bool is_incomplete = prefix.magic == ~IR::magic;
  if (!is_complete && !(is_incomplete && allow_incomplete))
    return reject_graph(view, ViewStatus::invalid, "VELT Graph: Invalid representation");
  if (prefix.version > IR::version)
    return reject_graph(view, ViewStatus::unsupported_version, "VELT Graph: Unsupported VELT IR Version");
  if (!is_aligned(graph, alignof(IR::SerializedHeader)))
    return reject_graph(view, ViewStatus::invalid, "VELT Graph: Invalid representation: not 8-byte aligned");
  if (size < sizeof(IR::SerializedHeader))
    return reject_graph(view, ViewStatus::invalid, "VELT Graph: Invalid representation");
  view.ir_version = prefix.version;
  if (reinterpret_cast<const IR::SerializedHeader*>(graph)->total_file_size > size)
    return reject_graph(view, ViewStatus::invalid, "VELT Graph: Supplied velt_graph_t is smaller than expected size");
  if (!init_sections(view, graph)) reject_graph(view, ViewStatus::invalid, "VELT Graph: Invalid representation");
}

static void reject_invalid_record(GraphView& view, const InvalidRecord& record) {
  const text<256> message("VELT Graph: Invalid representation: %s %llu", record.record_kind,
                          (unsigned long long)record.index);
  reject_graph(view, ViewStatus::invalid, message.c_str());
}

void init_graph_view(GraphView& view, const void* graph, size_t size, bool allow_incomplete) {
  init_graph_sections(view, graph, size, allow_incomplete);
  if (view.status != ViewStatus::valid) return;
  const std::optional<InvalidRecord> invalid_record = verify_graph(view, allow_incomplete);
  if (invalid_record) return reject_invalid_record(view, *invalid_record);
  read_function_attributes(view);
}

void init_argument_view(GraphView& view, const void* graph, size_t size) {
  init_graph_sections(view, graph, size);
  if (view.status != ViewStatus::valid) return;
  const std::optional<InvalidRecord> invalid_record = verify_arguments(view);
  if (invalid_record) reject_invalid_record(view, *invalid_record);
}

}  // namespace velt
