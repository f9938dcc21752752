// The first look at a graph that a caller hands over.
#pragma once

#include <velt/graph.h>

#include <cstdint>

namespace velt {

// False, after a message under the entry point's name, when the graph is NULL or shorter than its header.
bool check_graph_handle(velt_graph_t graph, const char* entry_point);

// The format version of a graph that passes the check above; 0 for anything else.
uint32_t get_format_version(velt_graph_t graph, const char* entry_point);

}  // namespace velt
