// The first steps of all public functions that take a serialized graph: check the handle, the format version and the
// records.
#pragma once

#include "foundation/default_fp_environment.h"
#include "foundation/message.h"
#include "foundation/report_exception.h"
#include "graph/ir/graph_view.h"
#include "graph/ir/handle.h"

namespace velt {

// How the error messages of a public function refer to the function.
struct EntryPoint {
  const char* name;
  const char* subject = nullptr;     // beginning of the messages about versions; if null, "VELT " and `name`
  bool uses_decimal_version = false;  // whether messages contain the version as a decimal number, not a hexadecimal one
};

// Whether the graph has the format version of this library. Logs an error if it has another version.
inline bool check_version(velt_graph_t graph, const EntryPoint& caller) {
  const uint32_t version = get_format_version(graph, caller.name);
  if (version == IR::version) return true;
  text<256> message;
  if (caller.subject) message.append("%s", caller.subject);
  else message.append("VELT %s", caller.name);
  if (version == 0) message.append(" passed invalid graph");
  else if (caller.uses_decimal_version) message.append(" passed graph with unsupported ir_version %u", version);
  else message.append(" passed graph with unsupported ir_version %x", version);
  return report_failure<false>(message.c_str());
}

// Which records of a graph are checked, and may be read.
enum class ReadableRecords : uint8_t { all, functions_and_arguments };

// Opens the graph and returns callback(view). If the version is wrong or an exception is thrown, logs an error and
// returns `error_result`. If a record is invalid, `callback` gets an empty view.
template <class Result, class Callback>
Result with_graph_view(velt_graph_t graph, const EntryPoint& caller, Result error_result, Callback&& callback,
                       ReadableRecords readable_records = ReadableRecords::all) try {
  if (!check_version(graph, caller)) return error_result;
  const default_fp_environment fp_environment;
  GraphView view;
  if (readable_records == ReadableRecords::all) init_graph_view(view, graph.data, graph.size);
  else init_argument_view(view, graph.data, graph.size);
  return callback(view);
} catch (const std::exception& exception) {
  report_exception(exception);
  return error_result;
}

// Opens the graph and returns callback(view), for callbacks that only query functions and their arguments. This is much
// faster for large graphs than `with_graph_view`, because other records aren't checked.
template <class Result, class Callback>
Result with_argument_view(velt_graph_t graph, const EntryPoint& caller, Result error_result, Callback&& callback) {
  return with_graph_view(graph, caller, error_result, callback, ReadableRecords::functions_and_arguments);
}

}  // namespace velt
