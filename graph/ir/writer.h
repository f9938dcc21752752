// From a filled builder to the bytes of a serialized graph.
#pragma once

#include "graph/ir/builder.h"

namespace velt::IR::gen {

struct ImageSize { uint64_t graph = 0, weights = 0; };

class GraphWriter {
 public:
  // The builder stays as it is from now on.
  GraphWriter(Builder& builder, bool debug_info);
  ~GraphWriter();

  // What `write` needs at most; it needs less when constants are stored once that occur more often. Nothing when the
  // size does not fit into 64 bits.
  std::optional<ImageSize> size() const;

  // Writes the graph, and with `builder.separate_weights` the constants into `weights`, into zeroed memory of that
  // size. Answers the bytes used; nothing when the data of a constant could not be produced. Instead of its magic the
  // graph carries the complement: `complete_graph` makes it valid.
  std::optional<ImageSize> write(std::byte* graph, std::byte* weights);

 private:
  struct State;
  std::unique_ptr<State> state_;
};

inline void complete_graph(std::byte* graph) { std::memcpy(graph, &magic, sizeof magic); }

}  // namespace velt::IR::gen
