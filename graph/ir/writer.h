// Writes the graph that a `Builder` describes, in the serialized format.
#pragma once

#include "graph/ir/builder.h"

namespace velt::IR::gen {

struct OutputSizes { uint64_t graph = 0, weights = 0; };

class GraphWriter {
 public:
  // Assigns ids to all tensors. The builder must not change any more.
  GraphWriter(Builder& builder, bool debug_info);
  ~GraphWriter();

  // Returns the maximum size of the graph and of separate weights, in bytes. `write` needs less if it finds constants
  // with equal bytes. Returns nullopt if a size doesn't fit into 64 bits.
  std::optional<OutputSizes> compute_max_size() const;

  // Writes the graph. Writes the constants to `weights` if `builder.separate_weights` is set, otherwise into the graph.
  // Both buffers must have the size that `compute_max_size` returns, and contain zeros. Returns the number of bytes
  // that were used, or nullopt if the data of a constant can't be read.
  //
  // The graph is incomplete until `mark_graph_complete` is called: its magic number is inverted.
  std::optional<OutputSizes> write(std::byte* graph, std::byte* weights);

 private:
  struct State;
  std::unique_ptr<State> state_;
};

inline void mark_graph_complete(std::byte* graph) { std::memcpy(graph, &magic, sizeof magic); }

}  // namespace velt::IR::gen
