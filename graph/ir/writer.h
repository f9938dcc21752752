// Writes the serialized graph of a builder.
#pragma once

#include "graph/ir/builder.h"

namespace velt::IR::gen {

struct ImageSize { uint64_t graph = 0, weights = 0; };

class GraphWriter {
 public:
  // The builder must not change any more.
  GraphWriter(Builder& builder, bool debug_info);
  ~GraphWriter();

  // Returns the bytes that `write` needs at most: it needs less if it finds equal constants and stores them once.
  // Returns nullopt if a size doesn't fit into 64 bits.
  std::optional<ImageSize> size() const;

  // Writes the graph, and the constants to `weights` if `builder.separate_weights` is set. Both buffers must have the
  // size above and contain zeros. Returns the bytes that were used, or nullopt if the data of a constant can't be read.
  // The graph is incomplete: its magic number is inverted until `complete_graph` is called.
  std::optional<ImageSize> write(std::byte* graph, std::byte* weights);

 private:
  struct State;
  std::unique_ptr<State> state_;
};

inline void complete_graph(std::byte* graph) { std::memcpy(graph, &magic, sizeof magic); }

}  // namespace velt::IR::gen
