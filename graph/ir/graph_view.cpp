#include "graph/ir/graph_view.h"

#include "foundation/config.h"
#include "foundation/message.h"
#include "graph/ir/access.h"
#include "graph/ir/kernel_row.h"
#include "graph/ir/options.h"
#include "graph/ir/verify.h"

#include <cstring>

namespace velt {
namespace {

// Records between two offsets of the image.
template <class T> std::span<T> section(const std::byte* graph, uint64_t begin, uint64_t end) {
  return {reinterpret_cast<T*>(const_cast<std::byte*>(graph + begin)), (end - begin) / sizeof(T)};
}

bool is_aligned(const void* pointer, uintptr_t alignment) {
  return reinterpret_cast<uintptr_t>(pointer) % alignment == 0;
}

// Every section starts 8-aligned, where the one before it ends or later, and inside the image.
bool sections_in_order(const IR::SerializedHeader& header) {
  const uint64_t attributes_end = header.attribute_count > header.total_file_size / 4
                                      ? IR::none : sizeof header + 4 * header.attribute_count;
  const bool has_data = header.data_section_offset != IR::none, has_debug = header.debug_info_offset != 0;
  uint64_t previous = attributes_end;
  for (const uint64_t offset :
       {header.subgraph_offset, header.function_offset, header.function_attribute_offset, header.function_name_offset,
        header.argument_name_offset, header.operation_offset, header.operand_offset, header.layout_info_table_offset,
        header.tensor_offset, header.shape_hint_offset, header.shape_area_offset, header.operation_param_section_offset,
        has_data ? header.data_section_offset : header.operation_param_section_offset, header.user_data_offset,
        has_debug ? header.debug_info_offset : header.user_data_offset}) {
    if (offset < previous || offset % 8 != 0) return false;
    previous = offset;
  }
  return previous <= header.total_file_size;
}

bool records_fit(const GraphInternal& view) {
  return view.subgraph_count <= view.subgraphs.size() && view.function_count <= view.functions.size() &&
         view.operation_count <= view.operations.size() && view.tensor_count <= view.tensors.size() &&
         view.shape_hint_count <= view.shape_hints.size();
}

bool open_debug_info(GraphInternal& view, const std::byte* graph, const IR::SerializedHeader& header) {
  const uint64_t start = header.debug_info_offset, total = header.total_file_size;
  if (start == 0) return true;
  if (total - start < 24) return false;
  uint64_t offsets[3];                        // operations, tensor names, strings
  std::memcpy(offsets, graph + start, sizeof offsets);
  if (offsets[0] < start + 24 || offsets[0] % 8 != 0 || offsets[1] < offsets[0] || offsets[1] % 8 != 0 ||
      offsets[2] < offsets[1] || offsets[2] > total)
    return false;
  view.debug_operations = section<const std::byte>(graph, offsets[0], offsets[1]);
  view.debug_tensor_names = section<const std::byte>(graph, offsets[1], offsets[2]);
  view.debug_strings = section<const std::byte>(graph, offsets[2], total);
  return view.debug_operations.size() / 16 >= header.operation_count &&
         view.debug_tensor_names.size() / 8 >= header.tensor_count &&
         (view.debug_strings.empty() || view.debug_strings.back() == std::byte{0});
}

bool open_sections(GraphInternal& view, const std::byte* graph) {
  const auto& header = *reinterpret_cast<const IR::SerializedHeader*>(graph);
  if (!sections_in_order(header)) return false;
  view.subgraph_count = header.subgraph_count;
  view.function_count = header.function_count;
  view.operation_count = header.operation_count;
  view.tensor_count = header.tensor_count;
  view.shape_hint_count = header.shape_hint_count;
  view.shape_workspace_size = header.shape_workspace_size;

  view.subgraphs = section<const IR::SerializedSubgraph>(graph, header.subgraph_offset, header.function_offset);
  view.functions =
      section<const IR::SerializedFunction>(graph, header.function_offset, header.function_attribute_offset);
  view.function_attributes =
      section<const uint32_t>(graph, header.function_attribute_offset, header.function_name_offset);
  view.function_names = section<const std::byte>(graph, header.function_name_offset, header.argument_name_offset);
  view.argument_names = section<const std::byte>(graph, header.argument_name_offset, header.operation_offset);
  view.operations = section<const IR::SerializedOperationV3>(graph, header.operation_offset, header.operand_offset);
  view.operand_lists = section<const std::byte>(graph, header.operand_offset, header.layout_info_table_offset);
  view.layout_info = section<const std::byte>(graph, header.layout_info_table_offset, header.tensor_offset);
  view.tensors = section<IR::SerializedTensor>(graph, header.tensor_offset, header.shape_hint_offset);
  view.shape_hints = section<const IR::SerializedShapeHint>(graph, header.shape_hint_offset, header.shape_area_offset);
  view.shape_area = section<std::byte>(graph, header.shape_area_offset, header.operation_param_section_offset);
  const bool has_data = header.data_section_offset != IR::none;
  view.operation_params = section<const std::byte>(graph, header.operation_param_section_offset,
                                                   has_data ? header.data_section_offset : header.user_data_offset);
  if (has_data)
    view.data_section = section<const std::byte>(graph, header.data_section_offset, header.user_data_offset);
  view.user_data = section<const std::byte>(
      graph, header.user_data_offset, header.debug_info_offset ? header.debug_info_offset : header.total_file_size);
  if (!records_fit(view) || !open_debug_info(view, graph, header)) return false;

  // Padding may leave room for a record more than there are.
  view.subgraphs = view.subgraphs.first(view.subgraph_count);
  view.functions = view.functions.first(view.function_count);
  view.operations = view.operations.first(view.operation_count);
  view.tensors = view.tensors.first(view.tensor_count);
  view.shape_hints = view.shape_hints.first(view.shape_hint_count);
  view.declared_tensors = view.tensors;
  view.declared_shape_area = view.shape_area;
  return true;
}

// What the functions ask of whoever runs them. This library's processors have no VXA and are no Arm ones.
void read_function_attributes(GraphInternal& view) {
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

void reject(GraphInternal& view, ViewStatus status, const char* message) {
  platform::log(message);
  view = GraphInternal{};
  view.status = status;
}

}  // namespace

void init_graph_sections(GraphInternal& view, const void* data, size_t size, bool unsealed) {
  const auto* graph = static_cast<const std::byte*>(data);
  view = GraphInternal{};
  view.status = ViewStatus::valid;
  view.hardware_supported = 1;
  view.graph = graph;
  view.graph_size = size;

  struct { uint32_t magic, version; } start{};
  if (graph && size >= sizeof start) std::memcpy(&start, graph, sizeof start);
  if (start.magic != IR::magic && !(unsealed && start.magic == ~IR::magic))
    return reject(view, ViewStatus::invalid, "VELT Graph: Invalid representation");
  if (start.version > IR::version)
    return reject(view, ViewStatus::unsupported_version, "VELT Graph: Unsupported VELT IR Version");
  if (size < sizeof(IR::SerializedHeader) || !is_aligned(graph, 8))
    return reject(view, ViewStatus::invalid, "VELT Graph: Invalid representation");
  view.ir_version = start.version;
  if (reinterpret_cast<const IR::SerializedHeader*>(graph)->total_file_size > size)
    return reject(view, ViewStatus::invalid, "VELT Graph: Supplied velt_graph_t is smaller than expected size");
  if (!open_sections(view, graph)) reject(view, ViewStatus::invalid, "VELT Graph: Invalid representation");
}

// Whether the view passes `check`; else it is rejected.
template <class Check> static bool passes(GraphInternal& view, Check&& check) {
  if (view.status != ViewStatus::valid) return false;
  const std::optional<ImageFault> fault = check();
  if (!fault) return true;
  const text<256> message("VELT Graph: Invalid representation: %s %llu", fault->record,
                          (unsigned long long)fault->index);
  reject(view, ViewStatus::invalid, message.c_str());
  return false;
}

void init_graph_view(GraphInternal& view, const void* graph, size_t size, bool unsealed) {
  init_graph_sections(view, graph, size, unsealed);
  if (passes(view, [&] { return verify_image(view, unsealed); })) read_function_attributes(view);
}

void init_argument_view(GraphInternal& view, const void* graph, size_t size) {
  init_graph_sections(view, graph, size);
  passes(view, [&] { return verify_arguments(view); });
}

// --- Messages ---------------------------------------------------------------------------------------

static thread_local uint64_t sent_by_this_thread = 0;
uint64_t messages_sent() { return sent_by_this_thread; }

int fail_operation(const GraphInternal& context, const IR::SerializedOperationV3& op, int result, uint64_t sent) {
  if (sent != messages_sent()) return result;
  const KernelRow* const kernel = find_kernel(op.kernel_id);
  const text<256> message("%s can't work with the sizes or values that it got",
                          kernel && kernel->name ? kernel->name : "the operation");
  return log_graph_message(context, error, message.c_str(), &op), result;
}

void log_graph_message(const GraphInternal& context, uint32_t level, const char* message,
                       const IR::SerializedOperationV3* operation) {
  if (level & ContextSettings().message_mask) ++sent_by_this_thread;
  const auto send = [&](uint32_t mask, VELTGraphMessageCallback callback, void* user_data) {
    if (!(level & mask) || !callback) return;
    if (!operation) return callback(level, message, nullptr, user_data);
    const uint64_t index = get_op_index(context, *operation);
    if (!context.debug_operations.empty())
      return callback(level, message, get_op_description(context, index), user_data);
    callback(level, message, text<32>("<operation %llu>", (unsigned long long)index).c_str(), user_data);
  };
  if (const auto* settings = std::get_if<ContextSettings>(&context.settings))
    return send(settings->message_mask, settings->message_callback, settings->message_user_data);
  const GraphOptionsInternal& options = *std::get<const GraphOptionsInternal*>(context.settings);
  send(options.message_mask, options.message_callback, options.message_user_data);
}

bool is_message_level_enabled(const GraphInternal& context, uint32_t level) {
  const auto* settings = std::get_if<ContextSettings>(&context.settings);
  return level &
         (settings ? settings->message_mask : std::get<const GraphOptionsInternal*>(context.settings)->message_mask);
}

void default_context_message_callback(uint32_t level, const char* message, const char* operation, void*) {
  const bool always = level == unsupported || level == error;
  if (!always && !((level == information || level == warning) && get_global_config().parameter_dumps)) return;
  text<256> line("VELT Graph Execute: %s", message);
  if (operation) line.append("; Op Info: %s", operation);
  platform::log(line.append("\n").c_str());
}

}  // namespace velt
