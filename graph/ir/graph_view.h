// A verified view of a serialized graph. Everything that reads, queries or prints a graph uses this view and the
// accessors of access.h. A context, `GraphInternal`, is a view with the memory to execute the graph.
#pragma once

#include "graph/ir/format.h"

#include <cstddef>
#include <cstdint>
#include <span>

namespace velt {

enum class ViewStatus : int32_t { valid = 1, invalid = 2, unsupported_version = 3 };

// The spans point into the caller's graph. If the graph has dynamic sizes, a context points `tensors` and `shape_area`
// to its own copies with the current shapes; `declared_tensors` and `declared_shape_area` have the compiled shapes.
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
  uint64_t weights_size_needed;                   // bytes of the data section up to the end of the last constant
  uint8_t streaming, hardware_supported, shape_bounding;
};

// Opens a graph, which needn't be trusted: checks all its records in one linear pass, so that later accesses are safe.
// Doesn't read the data of tensors. `view.status` has the result. The view doesn't own the graph, which must stay
// valid. `allow_incomplete`: accepts an image that the compiler hasn't completed yet.
void init_graph_view(GraphView& view, const void* graph, size_t size, bool allow_incomplete = false);

// Opens a graph for queries of functions and their arguments only: checks nothing else.
void init_argument_view(GraphView& view, const void* graph, size_t size);

// Opens a graph without checking its records. The caller has to check each record that it reads.
void init_graph_sections(GraphView& view, const void* graph, size_t size, bool allow_incomplete = false);

}  // namespace velt
