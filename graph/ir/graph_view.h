// A verified view of a serialized graph. Whatever reads, queries or prints one does so through this and the accessors
// of access.h; what runs one has a context around it, `GraphInternal`.
#pragma once

#include "graph/ir/format.h"

#include <cstddef>
#include <cstdint>
#include <span>

namespace velt {

enum class ViewStatus : int32_t { valid = 1, invalid = 2, unsupported_version = 3 };

// Sections point into the caller's graph. `tensors` and `shape_area` lead to copies in a context whose graph leaves
// sizes open: they hold the current shapes, the declared_ ones what was compiled.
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
  uint64_t weights_size_needed;                   // where the last constant ends in the data section
  uint8_t streaming, hardware_supported, shape_bounding;
};

// Fills `view` from a graph that may come from anybody. One linear pass over the records makes every later
// access safe; tensor data is not touched. `status` tells the outcome. The compiler also opens images that
// are not sealed yet. A view owns nothing.
void init_graph_view(GraphView& view, const void* graph, size_t size, bool allow_incomplete = false);

// The same for a caller that only asks for functions and their arguments: nothing else is checked.
void init_argument_view(GraphView& view, const void* graph, size_t size);

// The same without the pass over the records: for a caller that reads one record and checks it itself.
void init_graph_sections(GraphView& view, const void* graph, size_t size, bool allow_incomplete = false);

}  // namespace velt
