// The memory or file that a serialized graph, or separate weights, are written into.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

namespace velt {
class GraphOptionsInternal;
}

namespace velt::IR {

namespace gen { class Builder; }

// A file output is a new file that takes its path's place in `commit_outputs`; until then nobody sees it, and
// destroying the object drops it. Failures are reported to the options' message callback.
class OutputImage {
 public:
  virtual ~OutputImage() = default;
  virtual std::span<std::byte> bytes() const = 0;          // zero at first
  virtual bool trim(uint64_t size) = 0;                    // when less is used than was asked for
  virtual bool is_file() const = 0;

  virtual bool create() { return true; }                   // `bytes` are there; what a file in place held is gone

  // The steps of `commit_outputs`.
  virtual bool sync() { return true; }
  virtual bool publish() { return true; }
  virtual bool remove_previous_file() { return true; }
  virtual bool is_in_place() const { return true; }

  // The bytes are the caller's from here on: `free` releases a graph made in memory, `munmap` everything else.
  virtual std::span<std::byte> release() = 0;

  std::byte* data() const { return bytes().data(); }
  uint64_t size() const { return bytes().size(); }
};

// Writes a filled builder to the outputs that the options name: memory, files, or both. `weights` is null unless
// the builder keeps them apart; `graph` is null after a message. The graph still lacks its magic. The options must
// outlive the outputs.
struct Outputs { std::unique_ptr<OutputImage> graph, weights; };
Outputs write_outputs(gen::Builder& builder, const GraphOptionsInternal& options);

// The last step of a compilation: makes the outputs durable, the graph valid, and both visible. The old graph
// stays when it fails; with a weights file beside it, a graph never meets weights of another compilation.
bool commit_outputs(OutputImage& graph, OutputImage* weights);

}  // namespace velt::IR
