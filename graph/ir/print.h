// Prints serialized graphs for debugging. The functions ignore errors of the stream.
#pragma once

#include "graph/ir/graph_view.h"

#include <cstdio>

namespace velt {

void dump_ir(const GraphView& graph, std::FILE* out);           // prints all records
void write_ir_dot(const GraphView& graph, std::FILE* out);      // prints the graph in the DOT language of Graphviz
// Prints the size of each section, argument and constant.
void analyze_ir_size(const GraphView& graph, std::FILE* out);

void print_byte_size(std::FILE* out, uint64_t bytes);               // prints a size such as "1023 B" or "1.00 KB"

}  // namespace velt
