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
  const uint64_t attributes_end = header.attribute_count > header.total_file_size / 4
                                      ? IR::none : sizeof header + 4 * header.attribute_count;
  const bool has_data = header.data_section_offset != IR::none, has_debug = header.debug_info_offset != 0;
  uint64_t previous_end = attributes_end;
  for (const uint64_t offset :
       {header.subgraph_offset, header.function_offset, header.function_attribute_offset, header.function_name_offset,
        header.argument_name_offset, header.operation_offset, header.operand_offset, header.layout_info_table_offset,
        header.tensor_offset, header.shape_hint_offset, header.shape_area_offset, header.operation_param_section_offset,
        has_data ? header.data_section_offset : header.operation_param_section_offset, header.user_data_offset,
        has_debug ? header.debug_info_offset : header.user_data_offset}) {
    if (offset < previous_end || offset % 8 != 0) return false;
    previous_end = offset;
  }
  return previous_end <= header.total_file_size;
}

// Reduces a section to `count` records, since padding at its end could be mistaken for further records. Returns false
// if there are fewer records.
template <class T> bool truncate_records(std::span<T>& records, uint64_t count) {
  if (count > records.size()) return false;
  return records = records.first(count), true;
}

bool init_debug_sections(GraphView& view, const std::byte* graph, const IR::SerializedHeader& header) {
  const uint64_t debug_offset = header.debug_info_offset, graph_size = header.total_file_size;
  if (debug_offset == 0) return true;
  if (graph_size - debug_offset < 24) return false;
  // The debug information has three sections: the offsets of the operations' texts, the offsets of the tensors' names,
  // and the characters of all texts.
  uint64_t section_offsets[3];
  std::memcpy(section_offsets, graph + debug_offset, sizeof section_offsets);
  if (section_offsets[0] < debug_offset + 24 || section_offsets[0] % 8 != 0 ||
      section_offsets[1] < section_offsets[0] || section_offsets[1] % 8 != 0 ||
      section_offsets[2] < section_offsets[1] || section_offsets[2] > graph_size)
    return false;
  view.debug_operations = get_section<const std::byte>(graph, section_offsets[0], section_offsets[1]);
  view.debug_tensor_names = get_section<const std::byte>(graph, section_offsets[1], section_offsets[2]);
  view.debug_strings = get_section<const std::byte>(graph, section_offsets[2], graph_size);
  return view.debug_operations.size() / 16 >= header.operation_count &&
         view.debug_tensor_names.size() / 8 >= header.tensor_count &&
         (view.debug_strings.empty() || view.debug_strings.back() == std::byte{0});
}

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
  const bool has_data = header.data_section_offset != IR::none;
  view.operation_params = get_section<const std::byte>(graph, header.operation_param_section_offset,
                                                       has_data ? header.data_section_offset : header.user_data_offset);
  if (has_data)
    view.data_section = get_section<const std::byte>(graph, header.data_section_offset, header.user_data_offset);
  view.user_data = get_section<const std::byte>(
      graph, header.user_data_offset, header.debug_info_offset ? header.debug_info_offset : header.total_file_size);
  if (!truncate_records(view.subgraphs, header.subgraph_count) ||
      !truncate_records(view.functions, header.function_count) ||
      !truncate_records(view.operations, header.operation_count) ||
      !truncate_records(view.tensors, header.tensor_count) ||
      !truncate_records(view.shape_hints, header.shape_hint_count) || !init_debug_sections(view, graph, header))
    return false;
  view.declared_tensors = view.tensors;
  view.declared_shape_area = view.shape_area;
  return true;
}

// Reads what hardware and features the functions require. This library supports neither Arm processors nor the VXA, a
// matrix accelerator.
void read_function_attributes(GraphView& view) {
  for (const IR::SerializedFunction& function : view.functions)
    for (const uint32_t code : get_function_attributes(view, function))
      switch (static_cast<IR::FunctionAttribute>(code)) {
        case IR::FunctionAttribute::arm64:
        case IR::FunctionAttribute::vxa1:
        case IR::FunctionAttribute::vxa2:
        case IR::FunctionAttribute::vxa3: view.hardware_supported = 0; break;
        case IR::FunctionAttribute::task_runner_p_clusters:
        case IR::FunctionAttribute::task_runner_p_cores: break;
        case IR::FunctionAttribute::streaming: view.streaming = 1; break;
        case IR::FunctionAttribute::shape_bounding: view.shape_bounding = 1; break;
        case IR::FunctionAttribute::experimental_inout_support: break;
      }
}

void reject_graph(GraphView& view, ViewStatus status, const char* message) {
  platform::log(message);
  view = GraphView{};
  view.status = status;
}

}  // namespace

void init_graph_sections(GraphView& view, const void* data, size_t size, bool allow_incomplete) {
  const auto* graph = static_cast<const std::byte*>(data);
  view = GraphView{};
  view.status = ViewStatus::valid;
  view.hardware_supported = 1;
  view.graph = graph;
  view.graph_size = size;

  struct { uint32_t magic, version; } prefix{};
  if (graph && size >= sizeof prefix) std::memcpy(&prefix, graph, sizeof prefix);
  if (prefix.magic != IR::magic && !(allow_incomplete && prefix.magic == ~IR::magic))
    return reject_graph(view, ViewStatus::invalid, "VELT Graph: Invalid representation");
  if (prefix.version > IR::version)
    return reject_graph(view, ViewStatus::unsupported_version, "VELT Graph: Unsupported VELT IR Version");
  if (size < sizeof(IR::SerializedHeader) || !is_aligned(graph, 8))
    return reject_graph(view, ViewStatus::invalid, "VELT Graph: Invalid representation");
  view.ir_version = prefix.version;
  if (reinterpret_cast<const IR::SerializedHeader*>(graph)->total_file_size > size)
    return reject_graph(view, ViewStatus::invalid, "VELT Graph: Supplied velt_graph_t is smaller than expected size");
  if (!init_sections(view, graph)) reject_graph(view, ViewStatus::invalid, "VELT Graph: Invalid representation");
}

// Calls `find_invalid_record`, and rejects the graph if this function returns a record. Returns whether the view is
// valid.
template <class FindInvalidRecord>
static bool verify_or_reject(GraphView& view, FindInvalidRecord&& find_invalid_record) {
  if (view.status != ViewStatus::valid) return false;
  const std::optional<InvalidRecord> invalid_record = find_invalid_record();
  if (!invalid_record) return true;
  const text<256> message("VELT Graph: Invalid representation: %s %llu", invalid_record->record_kind,
                          (unsigned long long)invalid_record->index);
  reject_graph(view, ViewStatus::invalid, message.c_str());
  return false;
}

void init_graph_view(GraphView& view, const void* graph, size_t size, bool allow_incomplete) {
  init_graph_sections(view, graph, size, allow_incomplete);
  if (verify_or_reject(view, [&] { return verify_graph(view, allow_incomplete); })) read_function_attributes(view);
}

void init_argument_view(GraphView& view, const void* graph, size_t size) {
  init_graph_sections(view, graph, size);
  verify_or_reject(view, [&] { return verify_arguments(view); });
}

}  // namespace velt
