// A serialized graph as text, for people and tools. All write to the caller's stream and never fail.
#pragma once

#include "graph/ir/graph_view.h"

#include <cstdio>

namespace velt {

void dump_ir(const GraphView& graph, std::FILE* out);           // every record
void write_ir_dot(const GraphView& graph, std::FILE* out);      // a drawing, in the dot language
void analyze_ir_size(const GraphView& graph, std::FILE* out);   // what takes how much memory

void print_byte_size(std::FILE* out, uint64_t bytes);               // "1023 B", "1.00 KB", ...

}  // namespace velt
