// The public functions that return properties of a serialized graph: <velt/graph.h>.
#include "foundation/config.h"
#include "graph/ir/access.h"
#include "graph/ir/argument_query.h"
#include "graph/ir/kernel_info.h"
#include "graph/ir/lookup.h"
#include "graph/ir/print.h"
#include "graph/ir/version_check.h"
#include "graph/runtime/context_state.h"
#include "graph/runtime/entry.h"
#include "graph/runtime/workspace.h"

#include <velt/context.h>

#include <algorithm>
#include <cstring>
#include <string_view>
#include <utility>

using namespace velt;

namespace {

constexpr uint64_t invalid_count = ~uint64_t{0};

IR::SerializedHeader read_header(velt_graph_t graph) {
  IR::SerializedHeader header;
  std::memcpy(&header, graph.data, sizeof header);
  return header;
}

// Calls visit_argument(i, tensor, name) for up to `capacity` arguments of a function, starting with argument
// `first_argument`, for which i is 0. Returns -1 if the function doesn't exist.
template <class F>
int for_each_argument(const GraphView& graph, const char* function_name, uint64_t first_argument, uint64_t capacity,
                      F&& visit_argument) {
  const IR::SerializedFunction* function = find_function(graph, function_name);
  if (!function) return -1;
  uint64_t position = 0;
  for (const NameEntry& entry : argument_names(graph, *function)) {
    if (position >= first_argument && position - first_argument < capacity)
      visit_argument(position - first_argument, graph.tensors[function->first_tensor + position], entry.name.data());
    ++position;
  }
  return 0;
}

// Returns whether the caller passed a pointer for the result. Logs an error if the pointer is null.
bool check_result_pointer(const void* pointer, const char* entry_point) {
  return pointer || report_failure<false>("%s: received NULL instead of a place for the answer.", entry_point);
}

// Calls fill_result(context, size_source), which reads either the declared sizes of the arguments or, with
// `use_current_sizes`, their current sizes. Current sizes are deduced first if they are unknown. They are also deduced
// again if other contexts execute functions of this graph, and any context has changed since the last query.
template <class FillResult>
int fill_with_context_sizes(velt_graph_context_t context, const char* entry_point, const char* function,
                            bool use_current_sizes, FillResult&& fill_result) {
  if (!use_current_sizes)
    return with_locked_context(context, entry_point,
                               [&](auto& locked_context) { return fill_result(locked_context, SizeSource::declared); });
  const auto fill_current_sizes = [&](GraphInternal& locked_context) {
    const auto is_other_context = [&](const GraphInternal* executing_context) {
      return executing_context != &locked_context;
    };
    const IR::SerializedFunction* function_record = find_function(locked_context, function);
    const std::pair size_query{function_record, context_change_count.load()};
    if (function_record && (locked_context.function_workspace_sizes[function_record->index] == IR::none ||
                            (std::ranges::any_of(locked_context.function_contexts, is_other_context) &&
                             std::exchange(locked_context.state->last_size_query, size_query) != size_query)))
      get_function_workspace_size(locked_context, function);
    return fill_result(locked_context, SizeSource::current);
  };
  return with_locked_context(context, entry_point, fill_current_sizes, LockScope::linked_contexts);
}

int copy_argument_names(const GraphView& graph, const char* entry_point, const char* function, uint64_t first_argument,
                        uint64_t capacity, const char** names) {
  if (capacity && !check_result_pointer(names, entry_point)) return -1;
  const int result = for_each_argument(graph, function, first_argument, capacity,
                                       [&](uint64_t i, auto&, const char* name) { names[i] = name; });
  if (result != 0) report_failure("VELT %s: function named '%s' not found", entry_point, function);
  return result;
}

int32_t argument_intent(IR::Storage storage) {
  switch (storage) {
    case IR::Storage::user_input: return VELTGraphArgumentIntentInput;
    case IR::Storage::user_in_out: return VELTGraphArgumentIntentInputOutput;
    case IR::Storage::user_output: return VELTGraphArgumentIntentOutput;
    default: return 0;                 // function arguments have no other storage
  }
}

// Returns get_operation_text(graph), or null if the graph has no operation `index`. Callers query the operations one by
// one, so the graph isn't verified: only what a query reads is checked.
template <class F>
const char* call_if_operation_exists(velt_graph_t graph_handle, const char* entry_point, uint64_t index,
                                     F&& get_operation_text) {
  if (!check_graph_handle(graph_handle, entry_point)) return nullptr;
  GraphView graph;
  init_graph_sections(graph, graph_handle.data, graph_handle.size);
  if (graph.status != ViewStatus::valid) return nullptr;
  if (index < graph.operations.size()) return catch_exceptions([&] { return get_operation_text(graph); });
  const text<256> message("%s called on invalid op_id", entry_point);
  default_context_message_callback(error, message.c_str(), nullptr, nullptr);
  return nullptr;
}

}  // namespace

// --- Functions and arguments --------------------------------------------------------------------------

int64_t VELTGraphGetFunctionCount(velt_graph_t graph) {
  if (!check_version(graph, {"VELTGraphGetFunctionCount"})) return -1;
  return static_cast<int64_t>(read_header(graph).function_count);
}

int VELTGraphGetFunctionNames(velt_graph_t graph, uint64_t capacity, const char** names) {
  return with_argument_view(graph, {"VELTGraphGetFunctionNames"}, -1, [&](const GraphView& view) {
    if (view.status != ViewStatus::valid || (capacity && !check_result_pointer(names, "VELTGraphGetFunctionNames")))
      return -1;
    for (const NameEntry& entry : function_names(view))
      if (entry.id < capacity) names[entry.id] = entry.name.data();
    return 0;
  });
}

int VELTGraphGetArgumentNames(velt_graph_t graph, const char* function, uint64_t capacity, const char** names) {
  return with_argument_view(graph, {"VELTGraphGetArgumentNames"}, -1, [&](const GraphView& view) {
    return copy_argument_names(view, "VELTGraphGetArgumentNames", function, 0, capacity, names);
  });
}

int VELTGraphGetOutputNames_v2(velt_graph_t graph, const char* function, uint64_t capacity, const char** names) {
  return with_argument_view(graph, {"VELTGraphGetOutputNames"}, -1, [&](const GraphView& view) {
    const IR::SerializedFunction* function_record = find_function(view, function);
    return copy_argument_names(view, "VELTGraphGetOutputNames", function, 0,
                               function_record ? std::min(capacity, function_record->output_count) : 0, names);
  });
}

int VELTGraphGetInputNames_v2(velt_graph_t graph, const char* function, uint64_t capacity, const char** names) {
  return with_argument_view(graph, {"VELTGraphGetInputNames"}, -1, [&](const GraphView& view) {
    const IR::SerializedFunction* function_record = find_function(view, function);
    return copy_argument_names(view, "VELTGraphGetInputNames", function,
                               function_record ? function_record->output_count : 0, capacity, names);
  });
}

uint64_t VELTGraphGetInputCount(velt_graph_t graph, const char* function) {
  return with_argument_view(graph, {"VELTGraphGetInputCount"}, invalid_count,
                            [&](const GraphView& view) { return static_cast<uint64_t>(num_inputs(view, function)); });
}

uint64_t VELTGraphGetOutputCount(velt_graph_t graph, const char* function) {
  return with_argument_view(graph, {"VELTGraphGetOutputCount"}, invalid_count,
                            [&](const GraphView& view) { return static_cast<uint64_t>(num_outputs(view, function)); });
}

uint64_t VELTGraphGetArgumentCount(velt_graph_t graph, const char* function) {
  return with_argument_view(graph, {"VELTGraphGetArgumentCount"}, invalid_count, [&](const GraphView& view) {
    const int64_t output_count = num_outputs(view, function);
    return output_count < 0 ? invalid_count : static_cast<uint64_t>(output_count + num_inputs(view, function));
  });
}

int VELTGraphGetArgumentIntents(velt_graph_t graph, const char* function, uint64_t capacity, int32_t* intents) {
  return with_argument_view(graph, {"VELTGraphGetArgumentIntents"}, -1, [&](const GraphView& view) {
    if (capacity && !check_result_pointer(intents, "VELTGraphGetArgumentIntents")) return -1;
    return for_each_argument(view, function, 0, capacity,
                             [&](uint64_t i, const IR::SerializedTensor& tensor, const char*) {
                               intents[i] = argument_intent(tensor.id.storage());
                             });
  });
}

int VELTGraphGetArgumentInterleaveFactors(velt_graph_t graph, const char* function, uint64_t capacity,
                                          const uint16_t** factors, uint64_t* ranks) {
  constexpr char entry_point[] = "VELTGraphGetArgumentInterleaveFactors";
  return with_argument_view(graph, {.name = entry_point, .subject = entry_point}, -1, [&](const GraphView& view) {
    if (capacity && !(check_result_pointer(factors, entry_point) && check_result_pointer(ranks, entry_point)))
      return -1;
    return for_each_argument(view, function, 0, capacity,
                             [&](uint64_t i, const IR::SerializedTensor& tensor, const char*) {
                               factors[i] = get_tensor_interleave_factors(view, tensor);
                               if (factors[i]) ranks[i] = tensor.rank;
                             });
  });
}

int64_t VELTGraphGetArgumentPosition(velt_graph_t graph, const char* function, const char* argument) {
  const EntryPoint entry_point{
      .name = "VELTGraphGetArgumentPosition", .subject = "VELT GraphGetArgPosition", .uses_decimal_version = true};
  return with_argument_view(graph, entry_point, int64_t{-1}, [&](const GraphView& view) -> int64_t {
    int64_t position = -1;
    const auto find_position = [&](uint64_t i, auto&, const char* name) {
      if (position < 0 && argument && std::string_view(name) == argument) position = static_cast<int64_t>(i);
    };
    if (for_each_argument(view, function, 0, invalid_count, find_position) != 0)
      return report_failure("VELT GraphGetArgPosition: Function '%s' not found", function);
    if (position >= 0) return position;
    return report_failure("VELT GraphGetArgPosition: Argument '%s' not found", argument);
  });
}

int VELTGraphGetTensorDescriptor_v2(velt_graph_t graph, const char* function, const char* argument, bool resolve,
                                    VELTNDArrayDescriptor* descriptor) {
  constexpr char entry_point[] = "VELTGraphGetTensorDescriptor";
  if (!check_result_pointer(descriptor, entry_point)) return -1;
  return with_argument_view(graph, {entry_point}, -1, [&](const GraphView& view) {
    return fill_argument_descriptor(
        view, function, argument, resolve ? SizeSource::with_defaults : SizeSource::declared, entry_point, *descriptor);
  });
}

int VELTGraphGetTensor(velt_graph_t graph, const char* function, const char* argument, bool resolve,
                       VELTTensor* tensor) {
  constexpr char entry_point[] = "VELTGraphGetTensor";
  if (!check_result_pointer(tensor, entry_point)) return -1;
  return with_argument_view(graph, {entry_point}, -1, [&](const GraphView& view) {
    return fill_argument_tensor(view, function, argument, resolve ? SizeSource::with_defaults : SizeSource::declared,
                                entry_point, *tensor);
  });
}

int VELTGraphTensorFillStrides(velt_graph_t graph, const char* function, const char* argument, VELTTensor* tensor) {
  constexpr char entry_point[] = "VELTGraphTensorFillStrides";
  if (!check_result_pointer(tensor, entry_point)) return -1;
  return with_argument_view(graph, {entry_point}, -1, [&](const GraphView& view) {
    return fill_argument_strides(view, function, argument, entry_point, *tensor);
  });
}

int VELTGraphContextGetTensorDescriptor_v2(velt_graph_context_t context, const char* function, const char* argument,
                                           bool resolve, VELTNDArrayDescriptor* descriptor) {
  constexpr char entry_point[] = "VELTGraphContextGetTensorDescriptor";
  if (!check_result_pointer(descriptor, entry_point)) return -1;
  return fill_with_context_sizes(context, entry_point, function, resolve, [&](const GraphView& view, SizeSource sizes) {
    return fill_argument_descriptor(view, function, argument, sizes, entry_point, *descriptor);
  });
}

int VELTGraphContextGetTensor(velt_graph_context_t context, const char* function, const char* argument, bool resolve,
                              VELTTensor* tensor) {
  constexpr char entry_point[] = "VELTGraphContextGetTensor";
  if (!check_result_pointer(tensor, entry_point)) return -1;
  return fill_with_context_sizes(context, entry_point, function, resolve, [&](const GraphView& view, SizeSource sizes) {
    return fill_argument_tensor(view, function, argument, sizes, entry_point, *tensor);
  });
}

int64_t VELTGraphGetWorkspaceSize_v2(velt_graph_t graph, const char* function) {
  const EntryPoint entry_point{
      .name = "VELTGraphGetWorkspaceSize", .subject = "VELT GraphGetWorkspaceSize", .uses_decimal_version = true};
  return with_graph_view(graph, entry_point, int64_t{-1}, [&](const GraphView& view) -> int64_t {
    TemporaryContext context(view);
    const IR::SerializedFunction* function_record = find_function(view, function);
    if (!function_record || !function_record->has_dynamic_sizes())
      return get_function_workspace_size(context, function);
    return report_error(context,
                        "VELT IR describes a graph with dynamic sizes, VELTGraphContextGetWorkspaceSize() must be used "
                        "instead of VELTGraphGetWorkspaceSize().");
  });
}

// --- User data and versions ---------------------------------------------------------------------------

velt_data_t VELTGraphGetUserData(velt_graph_t graph, const char* key) {
  constexpr char entry_point[] = "VELTGraphGetUserData";
  const std::string_view requested_key = key ? key : "__default";
  if (get_format_version(graph, entry_point) == 0)
    return report_failure("VELT %s passed invalid graph", entry_point), velt_data_t{};
  // User data can be read from graphs of any version, because only the header and the user data section are accessed.
  const IR::SerializedHeader header = read_header(graph);
  if (header.user_data_offset > graph.size) return {};
  const auto* user_data_section = static_cast<const char*>(graph.data) + header.user_data_offset;
  const uint64_t section_size = graph.size - header.user_data_offset;
  const auto get_text = [&](uint64_t offset, uint64_t length) {
    const bool is_inside = offset <= section_size && length <= section_size - offset;
    return is_inside ? std::string_view(user_data_section + offset, length) : std::string_view();
  };
  for (uint64_t i = 0; i < std::min(header.user_data_count, section_size / sizeof(IR::SerializedUserData)); ++i) {
    IR::SerializedUserData user_data_record;
    std::memcpy(&user_data_record, user_data_section + i * sizeof user_data_record, sizeof user_data_record);
    if (get_text(user_data_record.key_offset, user_data_record.key_size) != requested_key) continue;
    const std::string_view value = get_text(user_data_record.value_offset, user_data_record.value_size);
    return {value.data(), value.size()};
  }
  if (get_global_config().verbose)
    platform::log(
        text<256>("Key %.*s not found in user data.", int(requested_key.size()), requested_key.data()).c_str());
  return {};
}

const char* VELTGraphGetPackageVersion(void) { return IR::package_version; }

// --- Operations ---------------------------------------------------------------------------------------

uint64_t VELTGraphGetOperationCount(velt_graph_t graph) {
  constexpr char entry_point[] = "VELTGraphGetOperationCount";
  if (!check_version(graph, {.name = entry_point, .subject = entry_point, .uses_decimal_version = true}))
    return invalid_count;
  return read_header(graph).operation_count;
}

uint64_t VELTGraphGetPerformanceDataSize(velt_graph_t graph) {
  const uint64_t operation_count = VELTGraphGetOperationCount(graph);
  return operation_count == invalid_count ? invalid_count : operation_count * sizeof(PerformanceRecord);
}

const char* VELTGraphGetOperationTypeName(velt_graph_t graph, const void*, uint64_t operation) {
  return call_if_operation_exists(graph, "VELTGraphGetOperationTypeName", operation, [&](const GraphView& view) {
    return get_kernel_name(view.operations[operation].kernel_id);
  });
}

const char* VELTGraphGetDebugString(velt_graph_t graph, const void*, uint64_t operation) {
  return call_if_operation_exists(
      graph, "VELTGraphGetDebugString", operation, [&](const GraphView& view) -> const char* {
        if (view.debug_operations.empty()) return get_op_description(view, operation);
        const auto* offsets = reinterpret_cast<const uint64_t*>(view.debug_operations.data());
        return offsets[2 * operation] < view.debug_strings.size() ? get_op_description(view, operation) : nullptr;
      });
}

// --- Text ---------------------------------------------------------------------------------------------

void VELTGraphDumpIR_v2(velt_graph_t graph, FILE* out) {
  if (!check_result_pointer(out, "VELTGraphDumpIR")) return;
  with_graph_view(graph, {"VELTGraphDumpIR"}, 0, [&](const GraphView& view) { return dump_ir(view, out), 0; });
}

void VELTGraphIRtoDot_v2(velt_graph_t graph, FILE* out) {
  if (!check_result_pointer(out, "VELTGraphIRtoDot")) return;
  with_graph_view(graph, {"VELTGraphIRtoDot"}, 0, [&](const GraphView& view) { return write_ir_dot(view, out), 0; });
}

void VELTGraphAnalyzeIRSize(velt_graph_t graph, FILE* out) {
  const default_fp_environment fp_environment;
  if (!check_result_pointer(out, "VELTGraphAnalyzeIRSize") || !check_version(graph, {"VELTGraphAnalyzeIRSize"})) return;
  // Analyze the graph in a context, because a context sets dynamic dimensions to their default sizes.
  const velt_graph_context_t context =
      VELTGraphContextMakeWithLogging(graph, default_context_message_callback, nullptr);
  if (!context.data) return;
  analyze_ir_size(*static_cast<const GraphInternal*>(context.data), out);
  VELTGraphContextDestroy_v2(context);
}
