// The memory or files into which a compilation writes the graph and, if they are separate, its weights.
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

// The memory or file for a graph or its weights. Usually, a file is written under a temporary name, and
// `commit_outputs` replaces the file at the final path. If `commit_outputs` isn't called, the destructor deletes the
// temporary file. Errors are reported to the message callback of the options.
class OutputBuffer {
 public:
  virtual ~OutputBuffer() = default;
  virtual std::span<std::byte> bytes() const = 0;          // initially zeros
  virtual bool trim(uint64_t size) = 0;                    // reduces the size to the number of bytes that were used
  virtual bool is_file() const = 0;

  // Makes the memory that `bytes` returns writable. A file that is written in place loses its old content.
  virtual bool make_writable() { return true; }

  // `commit_outputs` calls the following functions.
  virtual bool sync() { return true; }
  virtual bool publish() { return true; }
  virtual bool remove_previous_file() { return true; }
  virtual bool is_written_in_place() const { return true; }

  // Passes the ownership of the memory to the caller. The caller releases a graph in memory with `free`, and all other
  // outputs with `munmap`.
  virtual std::span<std::byte> release() = 0;

  std::byte* data() const { return bytes().data(); }
  uint64_t size() const { return bytes().size(); }
};

// Writes the graph of a builder to memory or to files, as set in the options. `weights` is null if the graph contains
// the weights. `graph` is null if an error was reported. The graph can't be used until `commit_outputs` marks it as
// complete. The options must outlive the outputs.
struct Outputs { std::unique_ptr<OutputBuffer> graph, weights; };
Outputs write_outputs(gen::Builder& builder, const GraphOptionsInternal& options);

// The last step of a compilation: writes the outputs to disk, marks the graph as complete, and replaces the old files.
//
// If this fails, the old graph usually stays. But if there is a weights file, the old graph is removed first, so that
// no graph is ever used with the weights of another compilation.
bool commit_outputs(OutputBuffer& graph, OutputBuffer* weights);

}  // namespace velt::IR
