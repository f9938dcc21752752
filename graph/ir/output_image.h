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

// Output to a file mostly goes to a new one, which replaces the file at its path in `commit_outputs`. Until then nobody
// sees the new file, and the destructor deletes it. Errors are reported to the message callback of the options.
class OutputImage {
 public:
  virtual ~OutputImage() = default;
  virtual std::span<std::byte> bytes() const = 0;          // zeros at first
  virtual bool trim(uint64_t size) = 0;                    // reduces the size to the bytes that are used
  virtual bool is_file() const = 0;

  virtual bool create() { return true; }  // makes `bytes` writable; a file that is written in place loses its content

  // The steps of `commit_outputs`.
  virtual bool sync() { return true; }
  virtual bool publish() { return true; }
  virtual bool remove_previous_file() { return true; }
  virtual bool is_in_place() const { return true; }

  // Passes the bytes to the caller, who releases them: a graph in memory with `free`, everything else with `munmap`.
  virtual std::span<std::byte> release() = 0;

  std::byte* data() const { return bytes().data(); }
  uint64_t size() const { return bytes().size(); }
};

// Writes the graph of a builder to the outputs in the options: memory, files, or both. `weights` is null if the graph
// contains them. `graph` is null if an error was reported. The graph is incomplete until `commit_outputs` sets its
// magic number. The options must outlive the outputs.
struct Outputs { std::unique_ptr<OutputImage> graph, weights; };
Outputs write_outputs(gen::Builder& builder, const GraphOptionsInternal& options);

// The last step of a compilation: writes the outputs to disk, completes the graph, and replaces the old files. If this
// fails, the old graph stays, unless there is a weights file. In that case the old graph is removed first, so that no
// graph is ever used with the weights of another compilation.
bool commit_outputs(OutputImage& graph, OutputImage* weights);

}  // namespace velt::IR
