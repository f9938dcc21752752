// The first version of the graph interface, <velt/graph_v1.h>. Its functions don't take the sizes of buffers. Each one
// determines the sizes, and calls the current version of the function.
#include "foundation/message.h"
#include "foundation/report_exception.h"
#include "graph/ir/format.h"
#include "graph/ir/lookup.h"
#include "graph/ir/verify.h"
#include "graph/runtime/entry.h"

#include <velt/graph_v1.h>
#include <velt/velt.hpp>

#include <algorithm>
#include <climits>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <vector>

using namespace velt;

namespace {

constexpr size_t options_size = 224;

// Stands for the function of a graph that has a single one. These functions don't support others.
constexpr const char* only_function = nullptr;

velt_graph_compile_options_t make_options_handle(void* options) { return {options, options ? options_size : 0}; }

// Returns the total size that the graph's header states. If the graph is null or invalid, logs an error that begins
// with `message_prefix` and returns -1.
int64_t read_graph_size(const void* graph, const char* message_prefix) {
  // Only read the magic number, the version and the size, because the rest may not exist in other versions.
  constexpr size_t needed_header_bytes = offsetof(IR::SerializedHeader, user_data_offset);
  IR::SerializedHeader header{};
  if (graph) std::memcpy(&header, graph, needed_header_bytes);
  if (header.magic != IR::magic || header.ir_version == 0)
    return report_failure("%s passed invalid graph", message_prefix);
  if (header.ir_version > IR::version)
    return report_failure("%s passed graph with unsupported ir_version %u", message_prefix, header.ir_version);
  return static_cast<int64_t>(header.total_file_size);
}

velt_graph_t make_graph_handle(const void* graph) {
  const int64_t size = VELTGraphGetSize(graph);
  return {graph, size < 0 ? 0 : static_cast<size_t>(size)};
}
// Returns a handle with the minimum size that the called functions require, because the real size of the context is
// unknown.
velt_graph_context_t make_context_handle(void* context) { return {context, sizeof(GraphInternal)}; }

// Returns the number of inputs and outputs of the context's only function. Returns -1 after logging an error if the
// context is null or has several functions.
int64_t count_arguments(void* context, const char* entry_point) {
  const GraphView* graph_view = get_valid_context(make_context_handle(context), entry_point);
  if (!graph_view) return -1;
  const int64_t output_count = num_outputs(*graph_view, only_function);
  if (output_count < 0) return -1;
  return output_count + num_inputs(*graph_view, only_function);
}

// Returns an argument for each pointer. `buffer_size` is the size of every buffer.
std::vector<velt_graph_argument_t> make_arguments(void* const* pointers, size_t count, size_t buffer_size) {
  std::vector<velt_graph_argument_t> arguments;
  for (size_t i = 0; i < count; ++i) arguments.push_back({.data_ptr = pointers[i], .data_ptr_size = buffer_size});
  return arguments;
}
// The size of buffers whose real size is unknown: they count as large enough.
constexpr size_t unlimited_size = SIZE_MAX;

}  // namespace

// --- Compiling ----------------------------------------------------------------------------------------

const void* velt::GraphCompile(VELTTargetSystem target, std::unique_ptr<QEF::IRProgram>&& program, std::string function,
                               const GraphOptions* options) {
  if (target != VELTTargetSystemLocal)
    return report_failure<nullptr>("VELT: Cross compilation is not presently supported\n");
  return GraphCompile(*program, function.c_str(), make_options_handle(const_cast<GraphOptions*>(options))).data;
}

const void* VELTGraphCompileFromFile(VELTTargetSystem target, const char* path, const char* function,
                                     void* custom_options) {
  const velt_graph_compile_options_t options =
      custom_options ? make_options_handle(custom_options) : VELTGraphCompileOptionsMakeDefault();
  VELTGraphCompileOptionsSetTarget(options, target);
  const void* graph = VELTGraphCompileFromFile_v2(path, function, options).data;
  if (!custom_options) VELTGraphCompileOptionsDestroy(options);
  return graph;
}

void* VELTGraphOptionsCreateDefault(void) { return VELTGraphCompileOptionsMakeDefault().data; }
void VELTGraphOptionsSetSingleThread(void* options, bool value) {
  VELTGraphCompileOptionsSetTargetSingleThread(make_options_handle(options), value);
}
void VELTGraphOptionsSetDebugInfo(void* options, bool value) {
  VELTGraphCompileOptionsSetGenerateDebugInfo(make_options_handle(options), value);
}
void VELTGraphOptionsSetPredefinedOptimizations(void* options, uint32_t value) {
  VELTGraphCompileOptionsSetPredefinedOptimizations(make_options_handle(options), value);
}
void VELTGraphOptionsSetOutputPath(void* options, const char* path) {
  VELTGraphCompileOptionsSetOutputPathWithPermissionsAndProtectionClass(make_options_handle(options), path, 0600, -1);
}
void VELTGraphOptionsSetOptimizationPreference(void* options, int32_t value) {
  VELTGraphCompileOptionsSetOptimizationPreference(make_options_handle(options), value);
}
void VELTGraphOptionsSetDownconvertMode(void* options, int32_t value) {
  VELTGraphCompileOptionsSetDownconvertMode(make_options_handle(options), value);
}

// --- Queries ------------------------------------------------------------------------------------------

int64_t VELTGraphGetSize(const void* graph) { return read_graph_size(graph, "VELT GraphGetSize"); }

int VELTGraphGetInputNames(const void* graph, const char* function, uint64_t capacity, const char** names) {
  return VELTGraphGetInputNames_v2(make_graph_handle(graph), function, capacity, names);
}
int VELTGraphGetOutputNames(const void* graph, const char* function, uint64_t capacity, const char** names) {
  return VELTGraphGetOutputNames_v2(make_graph_handle(graph), function, capacity, names);
}
uint64_t VELTGraphGetNumInputs(const void* graph, const char* function) {
  return VELTGraphGetInputCount(make_graph_handle(graph), function);
}
uint64_t VELTGraphGetNumOutputs(const void* graph, const char* function) {
  return VELTGraphGetOutputCount(make_graph_handle(graph), function);
}
int VELTGraphGetTensorDescriptor(const void* graph, const char* function, const char* argument, bool resolve,
                                 VELTNDArrayDescriptor* descriptor) {
  return VELTGraphGetTensorDescriptor_v2(make_graph_handle(graph), function, argument, resolve, descriptor);
}
int64_t VELTGraphGetWorkspaceSize(const void* graph) {
  return VELTGraphGetWorkspaceSize_v2(make_graph_handle(graph), only_function);
}
int64_t VELTGraphGetArgPosition(const void* graph, const char* argument) {
  return VELTGraphGetArgumentPosition(make_graph_handle(graph), only_function, argument);
}

// --- Contexts -----------------------------------------------------------------------------------------

void* VELTGraphContextCreate(const void* graph) { return VELTGraphContextMake(make_graph_handle(graph)).data; }
void VELTGraphContextDestroy(void* context) { VELTGraphContextDestroy_v2(make_context_handle(context)); }

// Returns the size in bytes of the memory that a caller must provide for a context, which executes the graph. Returns
// -1 after logging an error.
int64_t VELTGraphContextGetContextSize(const void* graph) try {
  // The messages of this function have always named the query of the workspace size.
  const int64_t graph_size = read_graph_size(graph, "VELT GraphGetWorkspaceSize");
  if (graph_size < 0) return -1;
  const uint64_t context_byte_size = context_size(graph, static_cast<size_t>(graph_size));
  if (context_byte_size == IR::none) return -1;  // the graph is invalid
  GraphView graph_view;                              // already verified by `context_size`
  init_graph_sections(graph_view, graph, static_cast<size_t>(graph_size));
  // Persistent memory is aligned within the caller's buffer, which may not be aligned itself.
  const bool has_persistent_memory =
      std::ranges::any_of(graph_view.functions, [](const auto& function) { return function.persistent_size != 0; });
  return static_cast<int64_t>(context_byte_size + (has_persistent_memory ? persistent_alignment : 0));
} catch (const std::exception& exception) { return report_exception(exception); }

int VELTGraphContextInitialize(void* buffer, const void* graph) try {
  const int64_t size = read_graph_size(graph, "VELTGraphContextInitialize");
  if (size < 0) return -1;
  if (!buffer) return report_failure("VELTGraphContextInitialize: received NULL instead of a block.");
  return initialize_context(buffer, graph, static_cast<size_t>(size));
} catch (const std::exception& exception) { return report_exception(exception); }

int VELTGraphContextGetTensorDescriptor(void* context, const char* function, const char* argument, bool resolve,
                                        VELTNDArrayDescriptor* descriptor) {
  return VELTGraphContextGetTensorDescriptor_v2(make_context_handle(context), function, argument, resolve, descriptor);
}
int VELTGraphContextSetDynamicShapes(void* context, const char* function, size_t count, velt_graph_shape_t* shapes) {
  return VELTGraphContextSetDynamicShapes_v2(make_context_handle(context), function, count, shapes);
}
// Sets the sizes of the inputs with dynamic shapes. This is the first version of the interface, whose callers don't
// pass the numbers of dimensions. So this function determines them, and calls the current version. `sizes` has an
// element for each input and output, which may be null.
int VELTGraphContextSetDynamicSizes(void* context, uint64_t* const* sizes) try {
  const int64_t count = count_arguments(context, __func__);
  if (count < 0) return -1;
  const GraphView& view = *static_cast<const GraphInternal*>(context);
  const uint64_t first_tensor = find_function(view, only_function)->first_tensor;
  std::vector<velt_graph_shape_t> shapes;
  for (size_t i = 0; i < static_cast<size_t>(count); ++i) {
    const bool has_sizes = sizes[i] != nullptr;          // outputs and static inputs need none
    const auto rank = view.declared_tensors[first_tensor + i].rank;
    shapes.push_back({has_sizes ? rank : 0, sizes[i]});
  }
  return VELTGraphContextSetDynamicShapes_v2(make_context_handle(context), only_function, shapes.size(),
                                             shapes.data());
} catch (const std::exception& exception) { return report_exception(exception); }
int64_t VELTGraphContextGetWorkspaceSize(void* context) {
  return VELTGraphContextGetWorkspaceSize_v2(make_context_handle(context), only_function);
}
int VELTGraphContextGetArgPosition(void* context, const char* argument) {
  const int64_t position = VELTGraphContextGetArgumentPosition(make_context_handle(context), only_function, argument);
  return position == -1 ? INT_MAX : static_cast<int>(position);
}
int VELTGraphContextSetArgType(void* context, VELTGraphArgumentType type) {
  return VELTGraphContextSetArgumentType(make_context_handle(context), type);
}

// Executes the only function of a context. This is the first version of the interface, whose callers don't pass the
// sizes of buffers. So this function determines them, and calls the current version. `pointers` has an element for each
// input and output, and `workspace` is memory for intermediate results, or null.
int VELTGraphContextExecute(void* context, void* const* pointers, void* workspace) try {
  const int64_t count = count_arguments(context, __func__);
  if (count < 0) return -1;
  // Descriptors and tensors state their own sizes.
  const bool has_raw_pointers = static_cast<const GraphInternal*>(context)->settings.argument_type == 0;
  const size_t buffer_size = has_raw_pointers ? unlimited_size : 0;
  const int64_t workspace_size = workspace ? VELTGraphContextGetWorkspaceSize(context) : 0;
  std::vector arguments = make_arguments(pointers, static_cast<size_t>(count), buffer_size);
  return VELTGraphContextExecute_v2(make_context_handle(context), only_function, arguments.size(), arguments.data(),
                                    static_cast<size_t>(workspace_size), workspace);
} catch (const std::exception& exception) { return report_exception(exception); }

int VELTGraphExecute(const void* graph, void* const* pointers, void* workspace) try {
  const velt_graph_t handle = make_graph_handle(graph);
  const uint64_t count = VELTGraphGetArgumentCount(handle, only_function);
  const bool has_failed = count == ~uint64_t{0};
  if (has_failed) return -1;
  const auto workspace_size = static_cast<size_t>(VELTGraphGetWorkspaceSize_v2(handle, only_function));
  std::vector arguments = make_arguments(pointers, count, unlimited_size);
  return VELTGraphExecute_v2(handle, only_function, arguments.size(), arguments.data(), workspace_size, workspace);
} catch (const std::exception& exception) { return report_exception(exception); }
