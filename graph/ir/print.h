// Prints serialized graphs, for people and tools. The functions write to the caller's stream and never fail.
#pragma once

#include "graph/ir/graph_view.h"

#include <cstdio>

namespace velt {

void dump_ir(const GraphView& graph, std::FILE* out);           // all records
void write_ir_dot(const GraphView& graph, std::FILE* out);      // a drawing of the graph in the DOT language
void analyze_ir_size(const GraphView& graph, std::FILE* out);   // memory of each section, argument and constant

void print_byte_size(std::FILE* out, uint64_t bytes);               // "1023 B", "1.00 KB", ...

}  // namespace velt
