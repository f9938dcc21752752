// A view of a serialized graph that was verified. All code that reads, queries or prints a graph uses this view and the
// accessors in access.h. An execution context (`GraphInternal`) is derived from it, and adds the memory to execute the
// graph.
#pragma once

#include "graph/ir/format.h"

#include <cstddef>
#include <cstdint>
#include <span>

namespace velt {

enum class ViewStatus : int32_t { valid = 1, invalid = 2, unsupported_version = 3 };

// The spans point into the serialized graph, which the caller owns, except in contexts:
// - If the context plans memory itself (see `GraphInternal::writable_tensors`), `tensors` and `shape_area` point to
//   copies with the current shapes. `declared_tensors` and `declared_shape_area` always point into the graph.
// - If the caller has set separate weights, `data_section` points to them.
struct GraphView {
  uint32_t ir_version;
  ViewStatus status;
  const std::byte* graph;
  uint64_t graph_size;
  std::span<const IR::SerializedSubgraph> subgraphs;
  std::span<const IR::SerializedFunction> functions;
  std::span<const uint32_t> function_attributes;
  std::span<const std::byte> function_names, argument_names;
  std::span<const IR::SerializedOperationV3> operations;
  std::span<const std::byte> operand_lists;
  std::span<const IR::SerializedTensor> tensors, declared_tensors;
  std::span<const IR::SerializedShapeHint> shape_hints;
  std::span<const std::byte> shape_area, declared_shape_area;
  std::span<const std::byte> operation_params, layout_info, data_section, user_data;
  std::span<const std::byte> debug_operations, debug_tensor_names, debug_strings;
  uint64_t shape_workspace_size;
  uint64_t weights_size_needed;                   // minimum size of `data_section` in bytes
  uint8_t streaming, hardware_supported, shape_bounding;
};

// Opens a serialized graph, and sets `view.status` to the result. The graph needn't be trusted: all records are checked
// in one linear pass, so that later accesses are safe. The data of tensors isn't read. The view doesn't own the graph,
// which must stay valid. `allow_incomplete` also accepts a graph that the compiler hasn't completed yet.
void init_graph_view(GraphView& view, const void* graph, size_t size, bool allow_incomplete = false);

// Opens a graph only for queries of functions and their arguments. Doesn't check the other records, so they must not be
// read.
void init_argument_view(GraphView& view, const void* graph, size_t size);

// Opens a graph without checking its records. The caller must check each record before reading it.
void init_graph_sections(GraphView& view, const void* graph, size_t size, bool allow_incomplete = false);

}  // namespace velt
