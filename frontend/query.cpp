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
#include <memory>
#include <optional>
#include <string_view>
#include <utility>

using namespace velt;

namespace {

// The results of queries that have failed.
constexpr int query_failure = -1;
constexpr uint64_t invalid_count = ~uint64_t{0};

// Describes a function that still logs the messages of the interface's first version: those about invalid graphs begin
// with `message_prefix`, and contain the version of the graph as a decimal number.
constexpr EntryPoint first_version_entry_point(const char* name, const char* message_prefix) {
  return {.name = name, .subject = message_prefix, .uses_decimal_version = true};
}

IR::SerializedHeader read_header(velt_graph_t graph) {
  IR::SerializedHeader header;
  std::memcpy(&header, graph.data, sizeof header);
  return header;
}

// Calls visit_argument(position, tensor, name) for each argument of a function. Outputs come before inputs. Returns -1
// if the function doesn't exist.
template <class F>
int for_each_argument(const GraphView& graph, const char* function_name, F&& visit_argument) {
  const IR::SerializedFunction* function = find_function(graph, function_name);
  if (!function) return -1;
  uint64_t position = 0;
  for (const NameEntry& entry : argument_names(graph, *function)) {
    visit_argument(position, graph.tensors[function->first_tensor + position], entry.name.data());
    ++position;
  }
  return 0;
}

// Returns whether the caller passed a pointer for the result. Logs an error if the pointer is null.
bool check_result_pointer(const void* pointer, const char* entry_point) {
  return pointer || report_failure<false>("%s: received NULL instead of a place for the answer.", entry_point);
}

// Whether a context must deduce the current sizes of a function again before a query reads them. This is the case if
// the sizes are unknown. It is also the case if other contexts execute functions of this graph, and any context has
// changed since the last query.
bool must_deduce_sizes(GraphInternal& context, const IR::SerializedFunction& function) {
  const bool has_unknown_sizes = context.function_workspace_sizes[function.index] == IR::none;
  if (has_unknown_sizes) return true;
  if (!context.state->has_replaced_functions) return false;
  const std::pair size_query{&function, context_change_count.load()};
  const auto previous_query = std::exchange(context.state->last_size_query, size_query);
  return previous_query != size_query;
}

// Calls fill_result(context, size_source) for a query of argument sizes, while the context is locked. `size_source`
// tells whether to return the sizes that the model declares or, with `use_current_sizes`, those that follow from the
// current sizes of the inputs.
template <class FillResult>
int fill_with_context_sizes(velt_graph_context_t context, const char* entry_point, const char* function_name,
                            bool use_current_sizes, FillResult&& fill_result) {
  const auto fill_declared_sizes = [&](GraphInternal& locked_context) {
    return fill_result(locked_context, SizeSource::declared);
  };
  const auto fill_current_sizes = [&](GraphInternal& locked_context) {
    const IR::SerializedFunction* function = find_function(locked_context, function_name);
    // This query also deduces the sizes of the arguments. Its result, the size of the workspace, isn't needed here.
    if (function && must_deduce_sizes(locked_context, *function))
      get_function_workspace_size(locked_context, function_name);
    return fill_result(locked_context, SizeSource::current);
  };
  if (!use_current_sizes) return with_locked_context(context, entry_point, fill_declared_sizes);
  // Sizes may depend on functions of other contexts that replace functions of this one.
  return with_locked_context(context, entry_point, fill_current_sizes, LockScope::linked_contexts);
}

// A part of a function's arguments: at most `max_count` ones, beginning with argument `first`.
struct argument_range { uint64_t first, max_count; };

int copy_argument_names(const GraphView& graph, const char* entry_point, const char* function,
                        const argument_range& range, const char** names) {
  if (range.max_count > 0 && !check_result_pointer(names, entry_point)) return -1;
  const auto copy_name = [&](uint64_t position, const IR::SerializedTensor&, const char* name) {
    const bool is_in_range = position >= range.first && position - range.first < range.max_count;
    if (is_in_range) names[position - range.first] = name;
  };
  const int result = for_each_argument(graph, function, copy_name);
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
                                     F&& get_operation_text) try {
  if (!check_graph_handle(graph_handle, entry_point)) return nullptr;
  GraphView graph;
  init_graph_sections(graph, graph_handle.data, graph_handle.size);
  if (graph.status != ViewStatus::valid) return nullptr;
  if (index < graph.operations.size()) return get_operation_text(graph);
  const text<256> message("%s called on invalid op_id", entry_point);
  default_context_message_callback(error, message.c_str(), nullptr, nullptr);
  return nullptr;
} catch (const std::exception& exception) { return report_exception(exception); }

}  // namespace

// --- Functions and arguments --------------------------------------------------------------------------

int64_t VELTGraphGetFunctionCount(velt_graph_t graph) {
  if (!check_version(graph, {"VELTGraphGetFunctionCount"})) return -1;
  return static_cast<int64_t>(read_header(graph).function_count);
}

int VELTGraphGetFunctionNames(velt_graph_t graph, uint64_t capacity, const char** names) {
  return with_argument_view(graph, {"VELTGraphGetFunctionNames"}, query_failure, [&](const GraphView& view) {
    if (view.status != ViewStatus::valid) return -1;
    if (capacity > 0 && !check_result_pointer(names, "VELTGraphGetFunctionNames")) return -1;
    for (const NameEntry& entry : function_names(view))
      if (entry.id < capacity) names[entry.id] = entry.name.data();
    return 0;
  });
}

int VELTGraphGetArgumentNames(velt_graph_t graph, const char* function, uint64_t capacity, const char** names) {
  return with_argument_view(graph, {"VELTGraphGetArgumentNames"}, query_failure, [&](const GraphView& view) {
    return copy_argument_names(view, "VELTGraphGetArgumentNames", function, {.first = 0, .max_count = capacity}, names);
  });
}

int VELTGraphGetOutputNames_v2(velt_graph_t graph, const char* function, uint64_t capacity, const char** names) {
  return with_argument_view(graph, {"VELTGraphGetOutputNames"}, query_failure, [&](const GraphView& view) {
    const IR::SerializedFunction* function_record = find_function(view, function);
    const uint64_t output_count = function_record ? function_record->output_count : 0;
    const argument_range outputs = {.first = 0, .max_count = std::min(capacity, output_count)};
    return copy_argument_names(view, "VELTGraphGetOutputNames", function, outputs, names);
  });
}

int VELTGraphGetInputNames_v2(velt_graph_t graph, const char* function, uint64_t capacity, const char** names) {
  return with_argument_view(graph, {"VELTGraphGetInputNames"}, query_failure, [&](const GraphView& view) {
    const IR::SerializedFunction* function_record = find_function(view, function);
    const uint64_t output_count = function_record ? function_record->output_count : 0;
    const argument_range inputs = {.first = output_count, .max_count = capacity};
    return copy_argument_names(view, "VELTGraphGetInputNames", function, inputs, names);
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
    if (output_count < 0) return invalid_count;
    return static_cast<uint64_t>(output_count + num_inputs(view, function));
  });
}

int VELTGraphGetArgumentIntents(velt_graph_t graph, const char* function, uint64_t capacity, int32_t* intents) {
  return with_argument_view(graph, {"VELTGraphGetArgumentIntents"}, query_failure, [&](const GraphView& view) {
    if (capacity > 0 && !check_result_pointer(intents, "VELTGraphGetArgumentIntents")) return -1;
    return for_each_argument(view, function, [&](uint64_t i, const IR::SerializedTensor& tensor, const char*) {
      if (i < capacity) intents[i] = argument_intent(tensor.id.storage());
    });
  });
}

// Returns the interleave factors of all arguments of a function. An interleaved argument stores several adjacent
// elements along a dimension together, and the factor of the dimension is their number. For each interleaved argument,
// stores a pointer to its factors, and their number in `ranks`. For other arguments, only stores a null pointer.
// `capacity` is the number of elements of both arrays.
int VELTGraphGetArgumentInterleaveFactors(velt_graph_t graph, const char* function, uint64_t capacity,
                                          const uint16_t** factors, uint64_t* ranks) {
  constexpr char entry_point[] = "VELTGraphGetArgumentInterleaveFactors";
  const EntryPoint caller = {.name = entry_point, .subject = entry_point};
  return with_argument_view(graph, caller, query_failure, [&](const GraphView& view) {
    if (capacity > 0 && !check_result_pointer(factors, entry_point)) return -1;
    if (capacity > 0 && !check_result_pointer(ranks, entry_point)) return -1;
    return for_each_argument(view, function, [&](uint64_t i, const IR::SerializedTensor& tensor, const char*) {
      if (i >= capacity) return;
      factors[i] = get_tensor_interleave_factors(view, tensor);
      const bool is_interleaved = factors[i] != nullptr;
      if (is_interleaved) ranks[i] = tensor.rank;
    });
  });
}

// Returns the position of an argument among the outputs and inputs of a function. Returns -1 after logging an error if
// the function or the argument doesn't exist.
int64_t VELTGraphGetArgumentPosition(velt_graph_t graph, const char* function, const char* argument) {
  const EntryPoint entry_point =
      first_version_entry_point("VELTGraphGetArgumentPosition", "VELT GraphGetArgPosition");
  return with_argument_view(graph, entry_point, int64_t{-1}, [&](const GraphView& view) -> int64_t {
    const IR::SerializedFunction* function_record = find_function(view, function);
    if (!function_record) return report_failure("VELT GraphGetArgPosition: Function '%s' not found", function);
    int64_t position = 0;
    for (const NameEntry& entry : argument_names(view, *function_record)) {
      if (argument && std::string_view(entry.name.data()) == argument) return position;
      ++position;
    }
    return report_failure("VELT GraphGetArgPosition: Argument '%s' not found", argument);
  });
}

int VELTGraphGetTensorDescriptor_v2(velt_graph_t graph, const char* function, const char* argument, bool resolve,
                                    VELTNDArrayDescriptor* descriptor) {
  constexpr char entry_point[] = "VELTGraphGetTensorDescriptor";
  if (!check_result_pointer(descriptor, entry_point)) return -1;
  const SizeSource sizes = resolve ? SizeSource::with_defaults : SizeSource::declared;
  return with_argument_view(graph, {entry_point}, query_failure, [&](const GraphView& view) {
    return fill_argument_descriptor(view, function, argument, sizes, entry_point, *descriptor);
  });
}

int VELTGraphGetTensor(velt_graph_t graph, const char* function, const char* argument, bool resolve,
                       VELTTensor* tensor) {
  constexpr char entry_point[] = "VELTGraphGetTensor";
  if (!check_result_pointer(tensor, entry_point)) return -1;
  const SizeSource sizes = resolve ? SizeSource::with_defaults : SizeSource::declared;
  return with_argument_view(graph, {entry_point}, query_failure, [&](const GraphView& view) {
    return fill_argument_tensor(view, function, argument, sizes, entry_point, *tensor);
  });
}

int VELTGraphTensorFillStrides(velt_graph_t graph, const char* function, const char* argument, VELTTensor* tensor) {
  constexpr char entry_point[] = "VELTGraphTensorFillStrides";
  if (!check_result_pointer(tensor, entry_point)) return -1;
  return with_argument_view(graph, {entry_point}, query_failure, [&](const GraphView& view) {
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
  const EntryPoint entry_point = first_version_entry_point("VELTGraphGetWorkspaceSize", "VELT GraphGetWorkspaceSize");
  return with_graph_view(graph, entry_point, int64_t{-1}, [&](const GraphView& view) -> int64_t {
    TemporaryContext context(view);                  // keeps the sizes that the query needs
    const IR::SerializedFunction* function_record = find_function(view, function);
    if (!function_record || !uses_dynamic_sizes(context, *function_record))
      return get_function_workspace_size(context, function);
    return report_error(context,
                        "VELT IR describes a graph with dynamic sizes, VELTGraphContextGetWorkspaceSize() must be used "
                        "instead of VELTGraphGetWorkspaceSize().");
  });
}

// --- User data and versions ---------------------------------------------------------------------------

// Returns a text in the user data section, or an empty string if it isn't completely inside the section.
static std::string_view get_user_data_text(std::string_view section, uint64_t offset, uint64_t length) {
  const bool is_inside = offset <= section.size() && length <= section.size() - offset;
  return is_inside ? section.substr(offset, length) : std::string_view();
}

// Returns the value that a key has in the user data section, or nullopt if there is none. The section begins with
// `record_count` records, which refer to the keys and values after them.
static std::optional<std::string_view> find_user_data(std::string_view section, uint64_t record_count,
                                                      std::string_view requested_key) {
  const uint64_t max_record_count = section.size() / sizeof(IR::SerializedUserData);
  for (uint64_t i = 0; i < std::min(record_count, max_record_count); ++i) {
    IR::SerializedUserData record;
    std::memcpy(&record, section.data() + i * sizeof record, sizeof record);
    if (get_user_data_text(section, record.key_offset, record.key_size) == requested_key)
      return get_user_data_text(section, record.value_offset, record.value_size);
  }
  return std::nullopt;
}

// Returns the data that the creator of the graph has stored in it under this key, or under "__default" if `key` is
// null. Returns an empty result if there is none.
velt_data_t VELTGraphGetUserData(velt_graph_t graph, const char* key) {
  constexpr char entry_point[] = "VELTGraphGetUserData";
  const std::string_view requested_key = key ? key : "__default";
  if (get_format_version(graph, entry_point) == 0) {
    report_failure("VELT %s passed invalid graph", entry_point);
    return {};
  }
  // User data can be read from graphs of any version, because only the header and the user data section are accessed.
  const IR::SerializedHeader header = read_header(graph);
  if (header.user_data_offset > graph.size) return {};
  const std::string_view graph_bytes(static_cast<const char*>(graph.data), graph.size);
  const std::string_view section = graph_bytes.substr(header.user_data_offset);
  if (const auto value = find_user_data(section, header.user_data_count, requested_key))
    return {value->data(), value->size()};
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
  const auto get_description = [&](const GraphView& view) -> const char* {
    if (!view.debug_operations.empty()) {
      // The section has two offsets for each operation. The first one is that of the description.
      const auto* offsets = reinterpret_cast<const uint64_t*>(view.debug_operations.data());
      const bool is_valid_offset = offsets[2 * operation] < view.debug_strings.size();
      if (!is_valid_offset) return nullptr;
    }
    return get_op_description(view, operation);
  };
  return call_if_operation_exists(graph, "VELTGraphGetDebugString", operation, get_description);
}

// --- Text ---------------------------------------------------------------------------------------------

void VELTGraphDumpIR_v2(velt_graph_t graph, FILE* out) {
  if (!check_result_pointer(out, "VELTGraphDumpIR")) return;
  with_graph_view(graph, {"VELTGraphDumpIR"}, 0, [&](const GraphView& view) {
    dump_ir(view, out);
    return 0;
  });
}

void VELTGraphIRtoDot_v2(velt_graph_t graph, FILE* out) {
  if (!check_result_pointer(out, "VELTGraphIRtoDot")) return;
  with_graph_view(graph, {"VELTGraphIRtoDot"}, 0, [&](const GraphView& view) {
    write_ir_dot(view, out);
    return 0;
  });
}

void VELTGraphAnalyzeIRSize(velt_graph_t graph, FILE* out) try {
  const default_fp_environment fp_environment;
  if (!check_result_pointer(out, "VELTGraphAnalyzeIRSize")) return;
  if (!check_version(graph, {"VELTGraphAnalyzeIRSize"})) return;
  // Analyze the graph in a context, because a context sets dynamic dimensions to their default sizes.
  const velt_graph_context_t handle =
      VELTGraphContextMakeWithLogging(graph, default_context_message_callback, nullptr);
  if (!handle.data) return;
  const std::unique_ptr<GraphInternal, decltype(&free_context)> context(static_cast<GraphInternal*>(handle.data),
                                                                        free_context);
  analyze_ir_size(*context, out);
} catch (const std::exception& exception) { report_exception(exception); }
