// The execution context: one block that begins with `GraphInternal` and continues with its arrays. It points
// into itself and is never moved.
#pragma once

#include "graph/ir/graph_view.h"

namespace velt {

inline constexpr size_t page_size = 4096;

// Bytes of the block that a context of this graph needs; `IR::none` for a graph that cannot be opened.
uint64_t context_size(const void* graph, size_t size);

// Lays out a context in a block of that size. 0, or -1 for a graph that cannot be opened.
int initialize_context(void* block, const void* graph, size_t size);

// A context in memory of its own, and its size; null when there is none to be had.
GraphInternal* make_context(const GraphInternal& view, uint64_t* size);

// Whether the allocator gave outputs that the caller may still read.
bool gives_outputs(const GraphInternal& context, const Allocator& allocator);
// Leaves the block when it is the caller's.
void free_context(GraphInternal* context) noexcept;

// Releases what a context owns beside its block.
void destroy_graph_view(GraphInternal& context) noexcept;

// A context's own settings. A graph that the compiler runs has none: std::bad_variant_access.
inline ContextSettings& own_settings(GraphInternal& context) { return std::get<ContextSettings>(context.settings); }
inline const ContextSettings& own_settings(const GraphInternal& context) {
  return std::get<ContextSettings>(context.settings);
}

}  // namespace velt
