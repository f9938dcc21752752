// The first steps of entry points that take a serialized graph: check the handle, the format version, then the records.
#pragma once

#include "foundation/catch_exceptions.h"
#include "foundation/default_fp_environment.h"
#include "foundation/message.h"
#include "graph/ir/graph_view.h"
#include "graph/ir/handle.h"

namespace velt {

// The public function that was called, for its error messages.
struct EntryPoint {
  const char* name;
  const char* subject = nullptr;     // begins the messages about versions; null stands for "VELT " and `name`
  bool decimal = false;              // whether messages have the version in decimal, not hexadecimal
};

// Whether the graph has exactly the format version of this library. Logs an error if not.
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

// Opens the graph and returns callback(view). Returns `error_result` and logs an error if `check_version` fails or
// memory runs out. If the graph is damaged, the callback gets an empty view.
template <class Result, class Callback>
Result with_graph_view(velt_graph_t graph, const EntryPoint& caller, Result error_result, Callback&& callback,
                       bool arguments_only = false) {
  if (!check_version(graph, caller)) return error_result;
  const default_fp_environment arithmetic;
  const auto open_and_call = [&]() -> Result {
    GraphView view;
    arguments_only ? init_argument_view(view, graph.data, graph.size) : init_graph_view(view, graph.data, graph.size);
    return callback(view);
  };
  return catch_exceptions(open_and_call, [&] { return refuse("VELT: out of memory"), error_result; });
}

// The same for callbacks that only query functions and their arguments, which is much faster for large graphs.
template <class Result, class Callback>
Result with_argument_view(velt_graph_t graph, const EntryPoint& caller, Result error_result, Callback&& callback) {
  return with_graph_view(graph, caller, error_result, callback, true);
}

}  // namespace velt
