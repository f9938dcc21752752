// Checks of graph handles that callers pass to the C interface.
#pragma once

#include <velt/graph.h>

#include <cstdint>

namespace velt {

// Returns false and logs an error if the graph is null or shorter than its header.
bool check_graph_handle(velt_graph_t graph, const char* entry_point);

// Returns the format version of a graph, or 0 if its handle or magic number is invalid.
uint32_t get_format_version(velt_graph_t graph, const char* entry_point);

}  // namespace velt
