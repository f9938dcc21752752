// The first steps of all public functions that take a serialized graph: check the handle, the format version and the
// records.
#pragma once

#include "foundation/catch_exceptions.h"
#include "foundation/default_fp_environment.h"
#include "foundation/message.h"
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
  text<256> message(caller.subject ? "%s" : "VELT %s", caller.subject ? caller.subject : caller.name);
  if (version == 0) message.append(" passed invalid graph");
  else
    message.append(caller.uses_decimal_version ? " passed graph with unsupported ir_version %u"
                                               : " passed graph with unsupported ir_version %x",
                   version);
  return report_failure<false>(message.c_str());
}

// Opens the graph and returns callback(view). If the version is wrong or memory is exhausted, logs an error and returns
// `error_result`. If a record is invalid, `callback` gets an empty view.
template <class Result, class Callback>
Result with_graph_view(velt_graph_t graph, const EntryPoint& caller, Result error_result, Callback&& callback,
                       bool arguments_only = false) {
  if (!check_version(graph, caller)) return error_result;
  const default_fp_environment fp_environment;
  const auto open_and_call = [&]() -> Result {
    GraphView view;
    arguments_only ? init_argument_view(view, graph.data, graph.size) : init_graph_view(view, graph.data, graph.size);
    return callback(view);
  };
  return catch_exceptions(open_and_call, [&] { return report_failure("VELT: out of memory"), error_result; });
}

// Opens the graph and returns callback(view), for callbacks that only query functions and their arguments. This is much
// faster for large graphs than `with_graph_view`, because other records aren't checked.
template <class Result, class Callback>
Result with_argument_view(velt_graph_t graph, const EntryPoint& caller, Result error_result, Callback&& callback) {
  return with_graph_view(graph, caller, error_result, callback, true);
}

}  // namespace velt
