// How entry points that take a serialized graph begin: the handle is checked, then the format version, then all of it.
#pragma once

#include "foundation/guarded.h"
#include "foundation/message.h"
#include "foundation/usual_arithmetic.h"
#include "graph/ir/graph_view.h"
#include "graph/ir/handle.h"

namespace velt {

// Who asks, for messages.
struct EntryPoint {
  const char* name;
  const char* subject = nullptr;     // what "passed invalid graph" is said of; "VELT " and the name where it is null
  bool decimal = false;              // how versions are written
};

// Whether the graph has exactly this library's format version; else false after messages.
inline bool check_version(velt_graph_t graph, const EntryPoint& caller) {
  const uint32_t version = get_format_version(graph, caller.name);
  if (version == IR::version) return true;
  text<256> message(caller.subject ? "%s" : "VELT %s", caller.subject ? caller.subject : caller.name);
  if (version == 0) message.append(" passed invalid graph");
  else
    message.append(caller.decimal ? " passed graph with unsupported ir_version %u"
                                  : " passed graph with unsupported ir_version %x",
                   version);
  return refuse<false>(message.c_str());
}

// Answers work(view), or `failure` after messages, also without memory. In a graph that turns out to be damaged nothing
// is found.
template <class Result, class Callback>
Result with_graph_view(velt_graph_t graph, const EntryPoint& caller, Result error_result, Callback&& callback,
                       bool arguments_only = false) {
  if (!check_version(graph, caller)) return error_result;
  const usual_arithmetic arithmetic;
  const auto open_and_call = [&]() -> Result {
    GraphView view;
    arguments_only ? init_argument_view(view, graph.data, graph.size) : init_graph_view(view, graph.data, graph.size);
    return callback(view);
  };
  return guarded(open_and_call, [&] { return refuse("VELT: out of memory"), error_result; });
}

// The same for questions about functions and their arguments.
template <class Result, class Callback>
Result with_argument_view(velt_graph_t graph, const EntryPoint& caller, Result error_result, Callback&& callback) {
  return with_graph_view(graph, caller, error_result, callback, true);
}

}  // namespace velt
