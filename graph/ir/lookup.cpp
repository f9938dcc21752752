/*
 * Turns function and argument names into records, tensor indices and counts, and back, by walking
 * the packed name sections of a graph from the front. A search by name takes linear time, and the
 * first match wins. The queries that take a function name go through `find_function`, so a null or
 * empty name selects the function of a graph that has just one. Returned names point into the
 * graph's own memory and are valid only as long as it is.
 */
#include "graph/ir/lookup.h"

#include "foundation/message.h"

namespace velt {

// The section stores no end marker that the iteration would notice: it must have one entry per
// function.
NameEntries function_names(const GraphView& graph) { return {graph.function_names.data(), graph.functions.size()}; }

// The offset counts bytes from the start of the section, not entries.
[[gnu::hot]] NameEntries argument_names(const GraphView& graph, const IR::SerializedFunction& function) {
  return {graph.argument_names.data() + function.argument_name_offset, function.output_count + function.input_count};
}

// Returns the function with this name, or null. If `name` is null or empty, returns the only function of the graph. If
// there are several, logs an error and returns null.
[[gnu::hot]] const IR::SerializedFunction* find_function(const GraphView& graph, const char* name) {
  const bool has_name = name && *name;
  if (!has_name) {
    if (graph.functions.size() == 1) return &graph.functions[0];
    platform::log("VELT Graph: Function name must be supplied if multiple functions present");
    return nullptr;
  }
  const std::string_view wanted_name = name;
  // The names are in the order of the functions.
  const IR::SerializedFunction* function = graph.functions.data();
  // `function` advances in step with the entries, so the position decides and `entry.id` is
  // ignored.
  for (const NameEntry& entry : function_names(graph)) {
    if (entry.name == wanted_name) return function;
    ++function;
  }
  return nullptr;
}

const char* get_function_name(const GraphView& graph, const IR::SerializedFunction& function) {
  for (const NameEntry& entry : function_names(graph))
    if (entry.id == function.index) return entry.name.data();
  return "";
}

const char* get_argument_name(const GraphView& graph, const IR::SerializedFunction& function, IR::TensorId tensor) {
  // Arguments are matched by position. With `first_tensor` 10 and two outputs, tensor 12 has the
  // third name, that of the first input.
  uint64_t index = function.first_tensor;
  for (const NameEntry& entry : argument_names(graph, function)) {
    if (index == tensor.index()) return entry.name.data();
    ++index;
  }
  return nullptr;
}

uint64_t get_tensor_id_from_name(const GraphView& graph, const char* name, const char* function_name) {
  const IR::SerializedFunction* function = find_function(graph, function_name);
  if (!function)
    return report_failure<IR::none>("VELT Graph: get_tensor_id_from_name: function '%s' not found", function_name);
  // This check must precede the loop, since comparing a `string_view` with a null pointer is
  // undefined.
  if (!name) return report_failure<IR::none>("VELT Graph: get_tensor_id_from_name: called with NULL name argument");
  // The entry's id is a whole tensor id word, from which `index()` takes the index.
  for (const NameEntry& entry : argument_names(graph, *function))
    if (entry.name == name) return IR::TensorId{entry.id}.index();
  return IR::none;
}

namespace {

// `count_member` selects the field to read, and `caller` only appears in the error message.
int64_t get_argument_count(const GraphView& graph, const char* function_name, const char* caller,
                           uint64_t IR::SerializedFunction::*count_member) {
  if (const IR::SerializedFunction* function = find_function(graph, function_name))
    return static_cast<int64_t>(function->*count_member);
  return report_failure("VELT Graph: %s: function '%s' not found", caller, function_name);
}

}  // namespace

int64_t num_inputs(const GraphView& graph, const char* function_name) {
  return get_argument_count(graph, function_name, "num_inputs", &IR::SerializedFunction::input_count);
}
int64_t num_outputs(const GraphView& graph, const char* function_name) {
  return get_argument_count(graph, function_name, "num_outputs", &IR::SerializedFunction::output_count);
}

}  // namespace velt
